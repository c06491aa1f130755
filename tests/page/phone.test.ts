/// The model in a real room, through a phone that a program plays: where it is held, what it points at, and the floor
/// that it finds.

import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { XRDevice } from 'iwer';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { command, openApp } from './harness';

declare global {
  var phone: XRDevice;
}

const emulator = readFileSync(createRequire(import.meta.url).resolve('iwer/build/iwer.min.js'), 'utf8');

/// An Android phone whose room has a floor and nothing else.
async function phoneOf(page: Page, features: string[] = []): Promise<void> {
  await page.addInitScript(emulator);
  await page.addInitScript((more) => {
    const { XRDevice, XRSession } = (globalThis as unknown as { IWER: typeof import('iwer') }).IWER;
    globalThis.phone = new XRDevice({
      name: 'Phone',
      controllerConfig: undefined,
      supportedSessionModes: ['inline', 'immersive-ar'],
      supportedFeatures: ['viewer', 'local', 'hit-test', 'dom-overlay', ...more],
      supportedFrameRates: [30],
      isSystemKeyboardSupported: false,
      internalNominalFrameRate: 30,
      environmentBlendModes: { 'immersive-ar': 'alpha-blend' },
      interactionMode: 'screen-space',
      userAgent: 'Mozilla/5.0 (Linux; Android 14; Pixel 8) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0.0.0 Mobile Safari/537.36',
    } as unknown as ConstructorParameters<typeof XRDevice>[0], { fovy: 1.1, ipd: 0 });
    phone.installRuntime({ forceInstall: true });
    Object.defineProperty(XRSession.prototype, 'domOverlayState', { value: { type: 'screen' } });
    const environmentCanvas = document.createElement('canvas');
    class Room {
      environmentCanvas = environmentCanvas;
      trackedPlanes = new Set();
      trackedMeshes = new Set();
      render() {}
      /// Where a ray along -Z of a matrix meets the floor.
      computeHitTestResults(ray: Float32Array) {
        const far = ray[13] / ray[9];
        return far > 0 ? [Float32Array.of(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, ray[12] - far * ray[8], 0, ray[14] - far * ray[10], 1)] : [];
      }
    }
    phone.installSEM(Room as never);
    // its picture is as large as the window, which takes seconds to draw without a graphics card
    const small = () => (globalThis.halvynApp?.ST.viewer?.immersed ? 200 : document.documentElement.clientWidth);
    Object.defineProperty(window, 'innerWidth', { get: small });
  }, features);
}

interface Spot {
  x: number;
  z: number;
}

/// Holds the phone at a place 1.6 m over the floor and points it somewhere.
async function hold(page: Page, at: Spot, to: Spot & { y: number }): Promise<void> {
  await page.evaluate(
    async ({ at, to }) => {
      const { camera, renderer } = halvynApp.ST.viewer;
      const way = camera.position.clone().set(to.x - at.x, to.y - 1.6, to.z - at.z).normalize();
      const turn = camera.quaternion.clone().setFromUnitVectors(way.clone().set(0, 0, -1), way);
      phone.position.set(at.x, 1.6, at.z);
      phone.quaternion.set(turn.x, turn.y, turn.z, turn.w);
      for (let i = 0; i < 3; i++) await new Promise((resolve) => renderer.xr.getSession()!.requestAnimationFrame(resolve));
    },
    { at, to },
  );
}
const pointAt = (page: Page, spot: Spot) => hold(page, { x: 0, z: 0 }, { ...spot, y: 0 });

/// Ends the camera's picture. The next one counts the room from where the phone is then.
async function leave(page: Page, at: Spot, ahead: Spot): Promise<void> {
  await hold(page, at, { ...ahead, y: 1.6 });
  await page.getByRole('button', { name: 'Leave' }).click();
  await page.getByText('The camera is off.').waitFor();
}

/// Chooses two corners of the terrace in the 3D view, each a little missed, and gives them.
async function choose(page: Page): Promise<number[][]> {
  const corners = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { classOf, keyBase } = halvynApp.cur()!.model;
    const slabs = [...classOf].flatMap(([id, cls]) => (cls === 'IfcSlab' ? [viewer.keyBounds([keyBase + id])!] : []));
    const { min, max } = slabs.sort((a, b) => b.max[2] - a.max[2])[0];
    return [min, max].map(([x]) => ({ at: [x, max[1], max[2]], on: viewer.project([x, max[1], max[2]])! }));
  });
  const [left, right] = corners.map(({ on }) => on);
  // with a finger, beside the terrace
  const finger = await page.context().newCDPSession(page);
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: left.x - 6, y: left.y + 2 }] });
  await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await page.mouse.click(right.x, right.y - 3);
  return corners.map(({ at }) => at);
}

async function begin(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Start', exact: true }).click();
  await page.waitForFunction(() => halvynApp.ST.inRoom);
}

/// How far from the middle of the phone's picture a place of the model is, as a share of half the picture. The phone points at the floor.
const off = (page: Page, at: number[]) =>
  page.evaluate((at) => {
    const { viewer } = halvynApp.ST;
    const seen = viewer.camera.position.clone().fromArray(at).project(viewer.renderer.xr.getCamera());
    return Math.hypot(seen.x, seen.y);
  }, at);

const opened = async (features?: string[]) => {
  const app = await openApp({ path: '?sample=house', desktop: false, size: [412, 860], prepare: (page) => phoneOf(page, features) });
  await app.page.waitForFunction(() => !globalThis.halvynApp?.ST.busy && globalThis.halvynApp?.ST.viewer.layers.size);
  await command(app.page, 'In the room', 'Views');
  return app;
};

const says = (page: Page, text: string) => page.locator('.ar-overlay p', { hasText: text }).waitFor();
async function here(page: Page, spot: Spot): Promise<void> {
  await pointAt(page, spot);
  await page.getByRole('button', { name: 'Here' }).click();
}

/// Two corners in the room, as far apart as in the model, on a line that runs elsewhere.
const spotsFor = ([left, right]: number[][]): [Spot, Spot] => {
  const far = right[0] - left[0];
  return [{ x: -1, z: -1.5 }, { x: -1 + far * 0.8, z: -1.5 - far * 0.6 }];
};

test('a person lines the model up with their room by two points, checks it, and finds it lined up the next time', async () => {
  const { page } = await opened();
  expect(await page.getByRole('button', { name: 'Start', exact: true }).isDisabled()).toBe(true);
  const corners = await choose(page);
  const [first, second] = spotsFor(corners);
  const [left, right] = corners;
  await begin(page);
  await says(page, 'Point the ring at the corner of Floor and tap Here.');
  await here(page, first);
  await says(page, 'Now point it at the corner of Floor.');
  await here(page, second);
  await says(page, 'The model stands in the room, give or take 0 mm.');
  expect(await off(page, right)).toBeLessThan(0.01);
  await pointAt(page, first);
  expect(await off(page, left)).toBeLessThan(0.01);

  // through the lens only what is close ahead is there
  const kept = () => page.evaluate(() => halvynApp.ST.viewer.clip.length);
  await page.getByRole('button', { name: 'Lens' }).click();
  await hold(page, { x: -1.2, z: -3.4 }, { x: -1.8, y: 1.6, z: -4.2 });
  expect(await kept()).toBe(6);
  await page.getByRole('button', { name: 'Lens' }).click();
  expect(await kept()).toBe(0);

  // a small miss is mended
  const moved = { x: first.x - 0.3, z: first.z };
  await page.getByRole('button', { name: 'Check', exact: true }).click();
  await here(page, moved);
  await says(page, 'Moved by 300 mm.');
  expect(await off(page, left)).toBeLessThan(0.01);
  await leave(page, { x: 0, z: 0 }, { x: 0, z: -1 });

  await command(page, 'In the room');
  await begin(page);
  await says(page, 'Lined up on');
  await here(page, moved);
  await says(page, 'It fits.');
  expect(await off(page, left)).toBeLessThan(0.01);
  // and a large one isn't
  await page.getByRole('button', { name: 'Check', exact: true }).click();
  await here(page, second);
  await says(page, 'so find both points again.');
});

test('a phone that knows the room again shows the model where it was, wherever it is switched on', async () => {
  const { page } = await opened(['anchors']);
  const corners = await choose(page);
  const [first, second] = spotsFor(corners);
  await begin(page);
  await here(page, first);
  await here(page, second);
  await page.waitForFunction(() => localStorage.getItem('halvyn.ar')?.includes('anchor'));
  await leave(page, { x: 1, z: 0.5 }, { x: 2, z: -1 });

  await command(page, 'In the room');
  await begin(page);
  await says(page, 'The model stands in the room');
  for (const [at, spot] of [first, second].entries()) {
    await pointAt(page, spot);
    expect(await off(page, corners[at])).toBeLessThan(0.01);
  }
});
