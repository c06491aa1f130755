/// Wexlan as a person drives it: points of the model become places on the screen.

import type { Page } from 'playwright-core';
import type { Vec3 } from '../../../shell/view/camera';
import { openApp, type AppOptions, type AppPage } from '../harness';

/**
 * Points are in metres with z up, and become pixels at the moment of the call. A place asked for
 * with at is out of date once the camera has moved.
 */
export interface Wexlan extends AppPage {
  /// Moves to a point of the model and clicks it.
  click(p: Vec3, options?: { button?: 'left' | 'right'; clickCount?: number; modifiers?: ('Control' | 'Shift')[] }): Promise<void>;
  move(p: Vec3): Promise<void>;
  at(p: Vec3): Promise<{ x: number; y: number }>;
  /// Types a value as people do: without a click into a field.
  type(text: string): Promise<void>;
  /// A block from its corner on the ground, with sides like "4m;3m" and a height.
  block(corner: [x: number, y: number], sides: string, height: string): Promise<void>;
  /**
   * The volume is null as long as the faces don't close. The text is the whole model as JSON, for
   * comparing two states exactly.
   */
  info(): Promise<{ closed: boolean; volume: number | null; faces: number; steps: number; text: string }>;
}

/// Wexlan with an empty model.
export async function newModel(options?: AppOptions): Promise<Wexlan> {
  // The caller's options come last and win over the path given here.
  const app = await openApp({ path: 'wexlan.html', ...options });
  await app.page.waitForSelector('[data-vq-start="ok"]');
  await app.page.getByRole('button', { name: 'New model' }).click();
  await app.page.waitForFunction(() => !!globalThis.wexlanApp);
  return driven(app);
}

/**
 * Adds the driving methods to a page that already runs Wexlan; globalThis.wexlanApp must be there
 * before a point is used.
 */
export function driven(app: AppPage): Wexlan {
  const { page } = app;
  const at = (p: Vec3) => place(page, p);
  const move = async (p: Vec3) => {
    const { x, y } = await at(p);
    // Comes from a few pixels beside the point, so that the pointer moves even if it was there
    // already.
    await page.mouse.move(x - 3, y - 2);
    await page.mouse.move(x, y);
  };
  const click: Wexlan['click'] = async (p, { button, clickCount, modifiers = [] } = {}) => {
    await move(p);
    const { x, y } = await at(p);
    // The modifiers are held for the click alone, not for the way to it.
    for (const key of modifiers) await page.keyboard.down(key);
    await page.mouse.click(x, y, { button, clickCount });
    for (const key of modifiers) await page.keyboard.up(key);
  };
  const type = async (text: string) => {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };
  return {
    ...app,
    at,
    move,
    click,
    type,
    // The two moves only show the way, and the typed values set the size. The second click lands
    // 0.1 m inside the corner, so both sides must be longer than that to hit the new face.
    async block([x, y], sides, height) {
      await page.keyboard.press('r');
      await click([x, y, 0]);
      await move([x + 1, y + 1, 0]);
      await type(sides);
      await page.keyboard.press('p');
      await click([x + 0.1, y + 0.1, 0]);
      await move([x + 0.1, y + 0.1, 0.5]);
      await type(height);
    },
    info: () =>
      page.evaluate(() => {
        const { model } = globalThis.wexlanApp!;
        const { root } = model;
        const sides = new Map<string, number>();
        let volume = 0;
        for (const { loops } of root.faces.values()) {
          for (const loop of loops) {
            loop.forEach((v, i) => {
              // The smaller corner comes first, so a side from 5 to 2 and one from 2 to 5 both
              // count under "2,5".
              const key = [v, loop[(i + 1) % loop.length]].sort((a, b) => a - b).join();
              sides.set(key, (sides.get(key) ?? 0) + 1);
              // the cone of each side over its loop's first corner, seen from the origin
              const [a, b, c] = [loop[0], v, loop[(i + 1) % loop.length]].map((each) => root.verts.get(each)!);
              // The sign follows the direction of the loop, so one that runs the other way takes
              // volume off. In a cube of 1 m with a corner at the origin, the three faces away
              // from it give 1/3 each, the others 0: together 1.
              volume += (a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) + a[2] * (b[0] * c[1] - b[1] * c[0])) / 6;
            });
          }
        }
        // Closed means that exactly two faces meet at each side. The size is asked first because
        // every() is true for an empty list.
        const closed = root.faces.size > 0 && [...sides.values()].every((n) => n === 2);
        // An open surface gets no number, since its sum would depend on where the origin lies.
        // Rounding to six places lets tests compare with plain numbers.
        return { closed, volume: closed ? Math.round(volume * 1e6) / 1e6 : null, faces: root.faces.size, steps: model.undoStack.length, text: JSON.stringify(model.toJSON()) };
      }),
  };
}

/**
 * The camera gives a place within the canvas, and the mouse needs one within the page, so the
 * canvas's own corner is added. A point behind the eye fails here, instead of sending the pointer
 * somewhere wrong.
 */
async function place(page: Page, p: Vec3): Promise<{ x: number; y: number }> {
  return page.evaluate((point) => {
    const { view } = globalThis.wexlanApp!;
    const on = view.cam.project(point as unknown as Vec3);
    const box = view.canvas.getBoundingClientRect();
    if (!on) throw new Error('That point is behind the eye.');
    return { x: box.left + on[0], y: box.top + on[1] };
  }, p as unknown as number[]);
}
