/// The 3D view in the application, on real files. The folder that PAGES names is tested instead of the last build.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../corpus/data';
import { openApp, type AppPage, showPanel } from './harness';

/**
 * Spread into the options of openApp. Without the variable the object is empty and leaves the
 * default of openApp alone.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};
/**
 * Lies in the data folder, which may be absent, so tests that open it run only if hasData is true.
 */
const duplex = join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc');

/// The page with the file open, all edge lines drawn and the 3D view alone on the stage.
async function openModel(): Promise<AppPage> {
  const app = await openApp({
    ...pages,
    files: [duplex],
    size: [1200, 800],
    // An init script runs before the scripts of the page, so the watch is already going when the
    // viewer comes into being.
    prepare: (page) =>
      page.addInitScript(() => {
        // Looks every 5 ms until the first layer is there and keeps the latest preview count on
        // the html element. The preview is passing, and a test that asked for it after loading
        // would come too late.
        const watch = () => {
          const viewer = globalThis.halvynApp?.ST.viewer;
          if (viewer?.preview && viewer.previewCount) document.documentElement.dataset.preview = String(viewer.previewCount);
          if (!viewer?.layers.size) setTimeout(watch, 5);
        };
        watch();
      }),
  });
  // Not being busy is not enough: edge lines become ready on their own, and pictures or picks
  // taken earlier would vary from run to run.
  await app.page.waitForFunction(() => !globalThis.halvynApp?.ST.busy && [...(globalThis.halvynApp?.ST.viewer.layers.values() ?? [])].some((layer) => layer.edgesReady));
  await app.page.evaluate(() => halvynApp.stage.show('3d'));
  // what the file holds is told over the view
  const told = app.page.locator('.receipt button').first();
  // The receipt need not appear. Running out of the 8 seconds becomes false instead of an error,
  // and the test goes on.
  if (await told.waitFor({ timeout: 8000 }).then(() => true, () => false)) await told.click();
  await app.page.waitForTimeout(300);
  return app;
}

test.runIf(hasData)('a file shows while it opens, and a click finds what can be seen, with picking trees and without', async () => {
  const { page, look } = await openModel();
  // If no preview was ever seen the attribute is missing, Number gives NaN, and the comparison
  // fails as it should.
  expect(Number(await page.evaluate(() => document.documentElement.dataset.preview))).toBeGreaterThan(0);
  await look('view3d');

  // the wall in front is ghosted: a click on it selects what stands behind
  const picked = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { left, top, width, height } = viewer.canvas.getBoundingClientRect();
    // The centres of 20 by 20 equal cells over the canvas. For i = 21 both column and row are 1,
    // which gives 1.5 / 20, or 7.5 % from the left and from the top.
    const grid = Array.from({ length: 400 }, (_, i) => [left + (width * ((i % 20) + 0.5)) / 20, top + (height * (Math.floor(i / 20) + 0.5)) / 20]);
    // One key for each grid point, with 0 where nothing is hit, so two runs can be compared point
    // by point.
    const all = () => grid.map(([x, y]) => viewer.hitAt(x, y)?.id ?? 0);
    const front = all().find((id) => id)!;
    // The first grid point at which the front object was hit. It is handed back so that the real
    // mouse click below goes to the very same spot.
    const place = grid[all().indexOf(front)];
    const others = viewer.allKeys().filter((key) => key !== front);
    // Everything but the front object is isolated, which leaves that object visible as a ghost
    // that picking must pass through.
    viewer.vis.isolate(others, { ghost: true });
    viewer.applyVisibility();
    const withTrees = all();
    // Without its tree a mesh has to be searched the plain way. The grid is then asked again, and
    // both ways must agree at all 400 points, misses included.
    for (const mesh of viewer.meshes) mesh.userData.fullTree = undefined;
    return { front, place, withTrees, without: all() };
  });
  expect(picked.withTrees).not.toContain(picked.front);
  expect(picked.without).toEqual(picked.withTrees);
  // The checks above ask the viewer directly; this click takes the whole way through the pointer
  // events to the selection.
  await page.mouse.click(picked.place[0], picked.place[1]);
  const selected = await page.evaluate(() => halvynApp.ST.viewer.selected);
  expect(selected).not.toBe(picked.front);
});

test.runIf(hasData)('a section box goes round a wall, follows its grips, grows by a cell, and a click finds only what is left', async () => {
  const { page, look } = await openModel();
  const wall = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { classOf, keyBase } = halvynApp.cur()!.model;
    // Classes are listed by the id within the model, while the viewer wants keys that hold across
    // models, hence the added keyBase. The pattern has no end mark, so subtypes such as
    // IfcWallStandardCase count too.
    const walls = [...classOf].filter(([, cls]) => /^IfcWall/.test(cls)).map(([id]) => keyBase + id);
    // Extent in x times height, as y points up in the scene. A wall along z counts with little
    // more than its thickness, so a broad wall along x wins. Without bounds the size is 0 and the
    // wall sorts last.
    const size = (key: number) => {
      const box = viewer.keyBounds([key]);
      return box ? (box.max[0] - box.min[0]) * (box.max[1] - box.min[1]) : 0;
    };
    const largest = walls.sort((a, b) => size(b) - size(a))[0];
    // The shortcut that follows builds its box round the selection, so this must come first.
    halvynApp.select([largest]);
    return largest;
  });
  await page.keyboard.press('Shift+X');
  await page.waitForFunction(() => halvynApp.ST.cut?.cells?.length === 1);

  // The grip is kept in the coordinates of the file. It goes through the scene to screen pixels
  // for the mouse, and the box is noted as it was before the drag.
  const grip = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const face = viewer.grips!.findIndex(({ id }) => id === 'x1');
    return { at: viewer.project(viewer.ifcPoint(viewer.grips![face].p))!, box: halvynApp.ST.cut!.box! };
  });
  await page.mouse.move(grip.at.x, grip.at.y);
  await page.mouse.down();
  await page.mouse.move(grip.at.x - 150, grip.at.y - 20, { steps: 5 });
  // a finger that the system takes away has no place any more; the box stays where it was dragged to
  await page.evaluate(() => halvynApp.ST.viewer.canvas.dispatchEvent(new PointerEvent('pointercancel', { pointerId: 1 })));
  // The release arrives after the cancelled pointer has ended the drag. The box is read only now,
  // so a jump caused by either event would be seen.
  await page.mouse.up();
  const dragged = await page.evaluate(() => halvynApp.ST.cut!.box!);
  expect(dragged.max[0]).toBeLessThan(grip.box.max[0] - 0.2);
  // Puts the old upper x back into the dragged box. If the rest then equals the first box, the
  // grip moved its own face and no other.
  expect({ ...dragged, max: [grip.box.max[0], dragged.max[1], dragged.max[2]] }).toEqual(grip.box);

  await page.getByRole('button', { name: 'Size and planes of the box' }).click();
  await page.getByRole('button', { name: 'Add a cell' }).click();
  await look('view3d-section');
  const found = await page.evaluate((key) => {
    const { viewer, cut } = halvynApp.ST;
    const { left, top, width, height } = viewer.canvas.getBoundingClientRect();
    // Rays through the centres of 30 by 30 cells; points that hit nothing are dropped.
    const hits = Array.from({ length: 900 }, (_, i) => viewer.hitAt(left + (width * ((i % 30) + 0.5)) / 30, top + (height * (Math.floor(i / 30) + 0.5)) / 30)).filter((hit) => hit);
    const caps = viewer.caps.group.children.filter((child) => child.userData.cap).length;
    // cutAway counts hits at points that the section does not keep. It must be 0, or a click could
    // select what is no longer visible.
    return { cells: cut!.cells!.length, hits: hits.length, wall: hits.some((hit) => hit!.id === key), cutAway: hits.filter((hit) => !viewer.keeps(hit!.point)).length, caps };
  }, wall);
  expect(found).toMatchObject({ cells: 2, wall: true, cutAway: 0 });
  // At least one cut face must have been closed with a cap.
  expect(found.caps).toBeGreaterThan(0);

  await page.getByRole('tab', { name: 'Views', exact: true }).first().click();
  await page.getByRole('button', { name: 'End the section' }).click();
  // Waits until the tool no longer shows as pressed, which proves that the section ended and not
  // just that the button was found.
  await page.locator('[data-tool="view.section"][aria-pressed="false"]').waitFor();
});

test.runIf(hasData)('batches drawn in a row look as they do drawn one by one, also ghosted, coloured and hidden', async () => {
  const { page } = await openModel();
  const differing = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const gl = viewer.renderer.getContext();
    // The pixels are read in the same task as the drawing, because a WebGL buffer may be emptied
    // once the browser has shown it. The bracket form reaches a member that TypeScript would
    // otherwise refuse.
    const picture = () => {
      viewer['renewShadows']();
      viewer.draw(true);
      const pixels = new Uint8Array(gl.drawingBufferWidth * gl.drawingBufferHeight * 4);
      gl.readPixels(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
      return pixels;
    };
    const compare = () => {
      picture(); // what is new is set up
      const row = picture();
      // without its batch, an object is drawn by the renderer alone
      const objects = [...viewer.meshes, ...viewer.edges];
      // The original objects are kept and each mesh gets a changed copy, so putting them back
      // after the second picture restores the batches exactly.
      const data = objects.map((object) => object.userData);
      for (const object of objects) object.userData = { ...object.userData, batch: undefined, batches: undefined } as never;
      const alone = picture();
      objects.forEach((object, at) => (object.userData = data[at] as never));
      // More than 20 different byte values show that the picture is not blank, since two blank
      // ones would agree as well. A difference of 1 in a channel is let pass as rounding; anything
      // larger is counted.
      return { shown: new Set(row).size > 20, differ: row.reduce((sum, value, at) => sum + Number(Math.abs(value - alone[at]) > 1), 0) };
    };
    const keys = viewer.allKeys();
    const found = [compare()];
    // Every ninth key is hidden and every fifth coloured. Both sets hold the keys at 0, 45, 90 and
    // so on, so hidden objects with a colour are covered too.
    viewer.vis.hide(keys.filter((_, at) => at % 9 === 0));
    viewer.applyVisibility();
    viewer.setColors(new Map(keys.filter((_, at) => at % 5 === 0).map((key) => [key, '#c04020'])));
    found.push(compare());
    // The colours of the round before are not cleared here, so ghosts, colours and a selection are
    // drawn together.
    viewer.vis.isolate(keys.filter((_, at) => at % 3 === 0), { ghost: true });
    viewer.applyVisibility();
    viewer.select(keys.slice(0, 20));
    found.push(compare());
    return found;
  });
  // One result for each round: plain, then hidden and coloured, then ghosted and selected.
  expect(differing).toEqual(Array(3).fill({ shown: true, differ: 0 }));
});

test.runIf(hasData)('closing a model gives back its memory', async () => {
  const { page, context } = await openModel();
  // The DevTools protocol gives access to the garbage collector and the heap size; it needs a
  // Chromium browser.
  const session = await context.newCDPSession(page);
  const heap = async () => {
    // Collects first, so that only what is still referenced counts. The result is in MiB.
    await session.send('HeapProfiler.collectGarbage');
    return (await session.send('Runtime.getHeapUsage')).usedSize / 2 ** 20;
  };
  const again = (times: number) =>
    page.evaluate(async (count) => {
      const { viewer } = halvynApp.ST;
      const { model } = halvynApp.cur()!;
      for (let i = 0; i < count; i++) {
        viewer.removeModel(0);
        const layer = viewer.setModel(model);
        // Each round waits for edges and picking data. Removing the model earlier would skip part
        // of what has to be given back.
        while (!layer.edgesReady || viewer.hitsPending) await new Promise((resolve) => setTimeout(resolve, 20));
        viewer.draw();
      }
      // The renderer's own counts of geometries and textures, which the JavaScript heap size does
      // not show.
      return { ...viewer.renderer.info.memory };
    }, times);
  // Two rounds come before the measuring, so whatever is set up once and kept does not look like a
  // leak.
  const first = await again(2);
  const before = await heap();
  // Ten more rounds must leave the same counts, and the heap may grow by less than 5 MiB in total,
  // which is under 0.5 MiB a round.
  expect(await again(10)).toEqual(first);
  expect((await heap()) - before).toBeLessThan(5);
});

test('saved views play as a tour; a walk is recorded, narrated, and played again with its words', async () => {
  const { page, look } = await openApp({
    ...pages,
    path: '?sample=house',
    desktop: false,
    // a computer that speaks
    prepare: (opened) =>
      opened.addInitScript(() => {
        // Stands in for the speech of the browser and writes down what would be said, by which
        // voice. One voice spells its language with an underscore, so the choice has to cope with
        // both spellings.
        const said: string[] = [];
        const voices = [{ lang: 'en-US', localService: true }, { lang: 'en_GB', localService: false }];
        const speak = ({ text, voice }: { text: string; voice: { lang: string } }) => said.push(`${voice.lang}: ${text}`);
        // Defined anew rather than assigned, because the browser offers speechSynthesis as a
        // read-only property.
        Object.defineProperty(globalThis, 'speechSynthesis', { value: { getVoices: () => voices, cancel() {}, speak } });
        Object.defineProperty(globalThis, 'SpeechSynthesisUtterance', { value: class { constructor(readonly text: string) {} } });
        Object.assign(globalThis, { said });
      }),
  });
  await page.waitForFunction(() => !globalThis.halvynApp?.ST.busy && [...(globalThis.halvynApp?.ST.viewer.layers.values() ?? [])].some((layer) => layer.edgesReady));
  await page.evaluate(() => halvynApp.stage.show('3d'));
  const panel = page.locator('.saved-views');
  const button = (name: string) => page.locator('.saved-actions').getByRole('button', { name, exact: true });
  const told = (text: string) => page.getByText(text, { exact: true }).first().waitFor();
  // Rounded to hundredths, so that positions reached by a flight can be compared for equality.
  const eye = () => page.evaluate(() => halvynApp.ST.viewer.camera.position.toArray().map((value) => Math.round(value * 100) / 100));

  await showPanel(page, 'Saved views');
  await button('Save this view').click();
  await panel.getByRole('button', { name: 'View 1', exact: true }).waitFor();
  const first = await eye();
  // With a single view saved there is nothing to play, and the user is told so.
  await button('Play all views').click();
  await told('Save at least two views to play them.');
  await page.evaluate(() => halvynApp.ST.viewer.view('back'));
  await button('Save this view').click();
  await panel.getByRole('button', { name: 'View 2', exact: true }).waitFor();
  const second = await eye();
  // Goes back to the first view before playing, so that ending at the second one is the work of
  // the tour.
  await panel.getByRole('button', { name: 'View 1', exact: true }).click();
  await expect.poll(eye).toEqual(first);
  await button('Play all views').click();
  await told('All saved views shown.');
  expect(await eye()).toEqual(second);

  // from the terrace towards the house
  await panel.getByRole('button', { name: 'View 1', exact: true }).click();
  const terrace = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { classOf, keyBase } = halvynApp.cur()!.model;
    const boxes = [...classOf].flatMap(([id, cls]) => (cls === 'IfcSlab' ? [viewer.keyBounds([keyBase + id])!] : []));
    // The slab that reaches furthest in the direction of z is the terrace. The point returned lies
    // on its top, in the middle of its width and 0.6 m in from the front edge.
    const { min, max } = boxes.sort((a, b) => b.max[2] - a.max[2])[0];
    // Not awaited: the command still needs the click on the floor that is made after this call
    // returns.
    void halvynApp.commands.execute('view.walk');
    return viewer.project([(min[0] + max[0]) / 2, max[1], max[2] - 0.6])!;
  });
  await page.mouse.click(terrace.x, terrace.y);
  await page.waitForFunction(() => halvynApp.ST.viewer.walking);
  // the button keeps the focus, and the keys go on walking
  await page.getByRole('tab', { name: 'Views', exact: true }).first().click();
  await page.locator('[data-tool="views.record"]').click();
  await page.keyboard.down('w');
  await page.waitForTimeout(1500);
  await page.keyboard.up('w');
  // Taken after the key is let go and before recording stops, as the place where the played walk
  // has to end.
  const end = await eye();
  await button('Stop recording').click();
  await panel.getByRole('button', { name: 'Play Walk 1' }).waitFor();
  // Leaves the walk, so that playing starts from the ordinary view and not from within it.
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'More for Walk 1' }).click();
  await page.getByRole('menuitem', { name: 'Narration' }).click();
  // Each line is a start time followed by the sentence to be spoken and shown then.
  await page.getByLabel(/^One line for each sentence/).fill('0:00 This is the terrace.');
  await page.getByLabel('Language (en-GB)').fill('en-GB');
  await page.getByRole('button', { name: 'Save', exact: true }).last().click();
  // An open dialog would catch the click on the play button.
  await page.waitForFunction(() => !document.querySelector('dialog[open]'));
  await panel.getByRole('button', { name: 'Play Walk 1' }).click();
  await page.locator('.walk-subtitle', { hasText: 'This is the terrace.' }).waitFor();
  await look('view3d-walk');
  await told('The walk is over.');
  // Asking for en-GB found the voice named en_GB, although the other one is local and comes first.
  // The sentence was spoken once.
  expect(await page.evaluate(() => (globalThis as unknown as { said: string[] }).said)).toEqual(['en_GB: This is the terrace.']);
  // Straight-line distance between the two end points, in metres. Some play is allowed, as a
  // replay need not stop on the very same frame.
  expect(Math.hypot(...(await eye()).map((value, axis) => value - end[axis]))).toBeLessThan(0.3);
  // Orbit controls and field of view show the mode: true and 36 outside a walk, false and 60 while
  // one plays.
  const camera = () => page.evaluate(() => [halvynApp.ST.viewer.controls.enabled, halvynApp.ST.viewer.camera.fov]);
  expect(await camera()).toEqual([true, 36]);

  // a saved view that is chosen while a walk plays is seen as it was saved
  const ahead = () => page.evaluate(() => halvynApp.ST.viewer.camera.getWorldDirection(halvynApp.ST.viewer.camera.position.clone()).toArray().map((value) => Math.round(value * 100)));
  await panel.getByRole('button', { name: 'View 1', exact: true }).click();
  await expect.poll(eye).toEqual(first);
  const looked = await ahead();
  await panel.getByRole('button', { name: 'Play Walk 1' }).click();
  // Waits until the walk has really taken over the camera; otherwise the checks below would pass
  // without any interruption.
  await expect.poll(camera).toEqual([false, 60]);
  await panel.getByRole('button', { name: 'View 1', exact: true }).click();
  await expect.poll(camera).toEqual([true, 36]);
  await expect.poll(eye).toEqual(first);
  // Position alone would not show a view that kept the direction of the walk, so the direction is
  // compared as well.
  await expect.poll(ahead).toEqual(looked);
});

test.runIf(hasData)('a door opens for whoever walks at it and lets them through; the walk plays again, and its opening can be measured', async () => {
  const { page, look } = await openModel();
  // a door with a floor before and behind it, seen from three metres away
  const door = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { classOf, keyBase } = halvynApp.cur()!.model;
    const doors = [...classOf].flatMap(([id, cls]) => (cls === 'IfcDoor' ? [keyBase + id] : []));
    // A clone supplies vectors of the right class inside the page and leaves the camera where it
    // is.
    const at = viewer.camera.position.clone();
    const ray = (from: number[], way: number[], far: number) => viewer.walkRay(at.clone().fromArray(from), at.clone().fromArray(way), far);
    for (const key of doors) {
      const { min, max } = viewer.keyBounds([key])!;
      // The longer horizontal side of the box is the width of the door. Axis 0 is x and 2 is z, so
      // 2 minus one gives the other; y, axis 1, points up.
      const along = max[0] - min[0] > max[2] - min[2] ? 0 : 2; // axis of its width
      const across = 2 - along;
      const [low, width] = [min[1], max[along] - min[along]];
      for (const side of [-1, 1]) {
        // A point on the middle line through the door, so many metres out on the chosen side and
        // so high above its lower edge. A negative distance lies behind the door.
        const place = (far: number, up: number) => [0, 1, 2].map((axis) => (axis === 1 ? low + up : (min[axis] + max[axis]) / 2 + (axis === across ? far * side : 0)));
        // Rays downwards from 1 m up must meet a floor within 0.1 m of the door's lower edge, at
        // two places before it and two behind. A ray that meets nothing counts as height 9.
        const floored = [3, 1.5, -1, -2].every((far) => Math.abs((ray(place(far, 1), [0, -1, 0], 2)?.point.y ?? 9) - low) < 0.1);
        // Looks from 3 m away towards the door. The ray is 2.6 long and ends 0.4 m before the
        // middle, so the door itself does not count as an obstacle. The inner call to place only
        // supplies an array of three.
        const clear = !ray(place(3, 1.2), place(-side, 0).map((_, axis) => (axis === across ? -side : 0)), 2.6);
        if (!floored || !clear) continue;
        viewer.camera.position.fromArray(place(3.4, 1.2));
        viewer.controls.target.fromArray(place(1.2, 0));
        viewer.controls.update();
        // Drawn before projecting, so that the screen position belongs to the new camera. The
        // start lies 1.9 m before the door and just above the floor, to be clicked there.
        viewer.draw();
        return { key, along, across, side, width, min, max, start: viewer.project(place(1.9, 0.001))! };
      }
    }
    return null;
  });
  expect(door).not.toBeNull();
  const { key, along, across, side, width, min, max, start } = door!;
  await showPanel(page, 'Saved views');
  const button = (name: string) => page.locator('.saved-actions').getByRole('button', { name, exact: true });
  await page.evaluate(() => void halvynApp.commands.execute('view.walk'));
  await page.mouse.click(start.x, start.y);
  await page.waitForFunction(() => halvynApp.ST.viewer.walking);
  const before = await page.evaluate(() => halvynApp.ST.viewer.walkEye!);
  await button('Record a walk').click();
  await page.keyboard.down('w');
  const middle = (min[across] + max[across]) / 2;
  // Proxies and doors share their index. Other doors count as 0, so only the chosen one can
  // satisfy this, once it is more than 0.3 open.
  await expect.poll(() => page.evaluate((id) => Math.max(...halvynApp.ST.viewer.walkDoors!.proxies.map(({ open }, i) => (halvynApp.ST.viewer.walkDoors!.doors[i].key === id ? open : 0))), key)).toBeGreaterThan(0.3);
  await look('view3d-door');
  // Signed distance from the middle of the door: positive on the side of the start, negative once
  // through. With side -1, an eye 2 m out at -2 gives 2.
  const beyond = () => page.evaluate(([axis, at, way]) => (halvynApp.ST.viewer.camera.position.getComponent(axis) - at) * way, [across, middle, side]);
  await expect.poll(beyond).toBeLessThan(-0.5);
  await page.keyboard.up('w');
  await button('Stop recording').click();
  await page.locator('.saved-views').getByRole('button', { name: 'Play Walk 1' }).waitFor();
  await page.keyboard.press('Escape');
  await page.locator('.saved-views').getByRole('button', { name: 'Play Walk 1' }).click();
  // The replay must first be back before the door. Without this step the check after the end could
  // pass on the position left by the live walk.
  await expect.poll(beyond).toBeGreaterThan(0.5);
  await page.getByText('The walk is over.', { exact: true }).first().waitFor();
  expect(await beyond()).toBeLessThan(0);
  // Eye height is 1.6 m above the lower edge of the door; zero digits allow a deviation below 0.5.
  expect(before.y).toBeCloseTo(min[1] + 1.6, 0);

  // back before the door, from its lower corner to the other one
  const corners = await page.evaluate(
    ([axis, cross, way, low, high]) => {
      const { viewer } = halvynApp.ST;
      // Built again here because code run in the page cannot see helpers from the other call. Only
      // the numbers passed as arguments reach it.
      const place = (far: number, up: number, aside = 0) => [0, 1, 2].map((each) => (each === 1 ? low[1] + up : (low[each] + high[each]) / 2 + (each === cross ? far * way : aside)));
      viewer.camera.position.fromArray(place(3.4, 1.5));
      viewer.controls.target.fromArray(place(0, 1));
      viewer.controls.update();
      viewer.draw();
      void axis;
      void halvynApp.commands.execute('view.measure');
      // Takes a point 0.05 m above the lower edge, in the middle of the wall's depth, and moves it
      // along the width to the low and then the high end of the box.
      return [low, high].map((end) => viewer.project(place(0, 0.05, 0).map((value, each) => (each === axis ? end[axis] : value)))!);
    },
    [along, across, side, min, max] as [number, number, number, readonly number[], readonly number[]],
  );
  for (const { x, y } of corners) {
    await page.mouse.move(x, y);
    await page.mouse.click(x, y);
  }
  await look('view3d-opening');
  // Other kinds of measurement become 0, so a wrong kind fails the comparison with the width
  // instead of being overlooked.
  const measured = await page.evaluate(() => halvynApp.ST.meas!.items.map((item) => (item.kind === 'distance' ? item.value : 0)));
  expect(measured).toHaveLength(1);
  // The clicks may catch the frame or an edge close by rather than the corner of the box, hence
  // 0.25 m of play.
  expect(Math.abs(measured[0] - width)).toBeLessThan(0.25);
});

test('a deleted wall leaves the 3D view and its storey, and undo brings it back to both', async () => {
  const { page } = await openApp({ ...pages, path: '?sample=house', desktop: false });
  await page.waitForFunction(() => !globalThis.halvynApp?.ST.busy && [...(globalThis.halvynApp?.ST.viewer.layers.values() ?? [])].some((layer) => layer.edgesReady));
  await page.evaluate(() => halvynApp.stage.show('3d'));
  const wall = await page.evaluate(() => {
    const { classOf, keyBase } = halvynApp.cur()!.model;
    const key = keyBase + [...classOf].find(([, cls]) => cls === 'IfcWall')![0];
    halvynApp.select([key]);
    return key;
  });
  const now = () =>
    page.evaluate((key) => {
      const { viewer } = halvynApp.ST;
      const { model } = halvynApp.cur()!;
      const drawn = (key: number) => viewer.meshes.some(({ userData }) => userData.batch.elems.ids.includes(key));
      // A wall may keep its entry in the edge data, so a run counts as drawn only if its length is
      // above 0. The key minus keyBase is the id within the model. Model and viewer must also
      // agree on the number of batches.
      return { drawn: drawn(key), lines: viewer.edges.some(({ userData }) => userData.edges?.ids.some((id, run) => id === key && userData.edges!.sn[run] > 0)), storey: model.storeyOf.has(key - model.keyBase), same: model.batches.length === viewer.batches.length };
    }, wall);
  const there = { drawn: true, lines: true, storey: true, same: true };
  // Checked before deleting, so that the later change is known to come from the key.
  expect(await now()).toEqual(there);
  await page.keyboard.press('Delete');
  // Polled, because the view may catch up some time after the key press.
  await expect.poll(now).toEqual({ drawn: false, lines: false, storey: false, same: true });
  await page.keyboard.press('Control+z');
  await expect.poll(now).toEqual(there);
});

test('however the camera is turned, slid and zoomed, a part of the model stays in sight', async () => {
  const { page } = await openApp({ ...pages, path: '?sample=house', desktop: false });
  await page.waitForFunction(() => !globalThis.halvynApp?.ST.busy && globalThis.halvynApp?.ST.viewer.batches.length);
  const lost = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { controls, canvas, box, camera } = viewer;
    const { left, top, width, height } = canvas.getBoundingClientRect();
    // The events below are made by script. Capturing a pointer that the browser does not know as
    // active throws an error, so capturing does nothing here.
    canvas.setPointerCapture = () => {};
    viewer.render = () => {}; // only where the camera stands matters
    // A fixed seed gives the same gestures in each run, so a failure can be repeated. Seed 7 first
    // becomes 7 * 16807 = 117649, which gives about 0.00005. The products stay small enough for
    // exact numbers.
    let seed = 7;
    const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647;
    const place = () => ({ clientX: left + width * random(), clientY: top + height * random(), pointerId: 1, cancelable: true });
    const inSight = () => {
      // From inside the box a part of the model counts as in sight, whichever way the camera
      // looks.
      if (box.containsPoint(camera.position)) return true;
      const { min, max } = box;
      // Rays through 24 by 16 cells, 384 in all; one that meets the box is enough.
      return Array.from({ length: 384 }, (_, i) => viewer.sceneRay(left + (width * ((i % 24) + 0.5)) / 24, top + (height * (Math.floor(i / 24) + 0.5)) / 16)).some(({ o, d }) => {
        // For each axis, the distances along the ray at which it enters and leaves the box. The
        // tiny number replaces a direction of 0 and avoids dividing by it.
        const spans = [0, 1, 2].map((axis) => [min.getComponent(axis), max.getComponent(axis)].map((end) => (end - o[axis]) / (d[axis] || 1e-12)).sort((a, b) => a - b));
        // The ray meets the box if the last entry comes no later than the first exit; starting at
        // 0 leaves out what lies behind the camera. For a box from 0 to 10, a ray from (-5, 5, 5)
        // along x enters at 5 and leaves at 15.
        return Math.max(0, ...spans.map(([near]) => near)) <= Math.min(...spans.map(([, far]) => far));
      });
    };
    let times = 0;
    for (let step = 0; step < 1500; step++) {
      // Starts afresh every 25 steps, so 1500 steps make 60 separate series and one lost camera
      // does not spoil the rest.
      if (step % 25 === 0) viewer.view('iso');
      // Zooming uses two strengths of equal size but not equally often: about 60 % of the turns
      // are -300, so the camera drifts one way over a series.
      if (random() < 0.5) canvas.dispatchEvent(new WheelEvent('wheel', { ...place(), deltaY: random() < 0.6 ? -300 : 300 }));
      else {
        const button = random() < 0.6 ? 0 : 2;
        canvas.dispatchEvent(new PointerEvent('pointerdown', { ...place(), button }));
        // Each move goes to a new random place, so the jumps are much wider than those of a hand.
        for (let move = 0; move < 2; move++) canvas.dispatchEvent(new PointerEvent('pointermove', place()));
        canvas.dispatchEvent(new PointerEvent('pointerup', { ...place(), button }));
        // Clears what the controls remember of the press, so that the next gesture is not taken as
        // a continuation of this one.
        controls['press'] = null;
      }
      if (!inSight()) times++;
    }
    return times;
  });
  expect(lost).toBe(0);
});
