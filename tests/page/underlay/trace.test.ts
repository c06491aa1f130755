/// The printed plan of a house is laid under the plan as line work, aligned by pairs of places, drawn on, and is still
/// there when the model is opened again.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { hand } from '../hand';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';
import { given } from '../sheets/given';
import { CORNERS, OUTSIDE, twoLevels } from './two-levels';

/**
 * The tests below depend on the first one having run: picked out alone, they fail on the null
 * here.
 */
let printed: { pdf: Buffer; dxf: Buffer; original: Standing } | null = null; // by the first test, for the others

async function layPlan(page: Page, name: string, bytes: Buffer): Promise<void> {
  await hand(page, name, bytes);
  await command(page, 'Plan to trace', 'File');
}

/// Where the picture lies, read from the file.
const placed = (page: Page) =>
  page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    // Takes the first picture found, so a test has to remove one before it lays and measures
    // another.
    const [id] = w.index.withText('IFCANNOTATION', 'ObjectType', 'Orvane_Picture');
    const set = id === undefined ? null : w.readPset(id, 'Orvane_Picture');
    return set && { x: Number(set.X), y: Number(set.Y), k: Number(set.MmPerPx), w: Number(set.Width), h: Number(set.Height), angle: Number(set.Angle) };
  });

/// What stands on the level shown: walls and openings by their places, rooms by their names.
const standing = (page: Page) =>
  page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const here = kit.wallsHere;
    const round = (value: number) => Math.round(value);
    const at = new Map(here.map((wall) => [wall.id, wall]));
    // The ends of a wall are sorted by x and then y, so a wall drawn from the other end gives the
    // same five numbers: both ends and the thickness.
    return {
      walls: here.map(({ a, b, t }) => [...[a, b].sort((p, q) => Math.round(p[0] - q[0]) || p[1] - q[1]).flat(), t].map(round)),
      openings: kit.S.data!.openings.flatMap(({ wall, kind, offset, width, face, hand }) => {
        // `at` holds just the walls of the level shown, so openings in walls of other levels drop
        // out here.
        const host = at.get(wall);
        if (!host) return [];
        // The middle of the opening as a share of the wall's length. With a wall from [0, 0] to
        // [4000, 0], an offset of 1000 and a width of 900, it is 1450 / 4000 = 0.3625, which puts
        // the opening at [1450, 0] in the plan.
        const k = (offset + width / 2) / Math.hypot(host.b[0] - host.a[0], host.b[1] - host.a[1]);
        return [{ kind, at: [0, 1].map((axis) => round(host.a[axis] + (host.b[axis] - host.a[axis]) * k)), width: round(width), ...(kind === 'door' && { face, hand }) }];
      }),
      rooms: kit.pv.scene.rooms.map(({ label }) => label[0]).sort(),
    };
  });
type Standing = Awaited<ReturnType<typeof standing>>;

/// As much as in the original, each thing no further away than that, wherever the plan lies.
function alike(found: Standing, original: Standing, mm: number): void {
  // The lowest x and the lowest y of all wall ends. The difference between the two corners is the
  // shift by which the originals are moved before they are compared.
  const corner = ({ walls }: Standing) => [0, 1].map((axis) => Math.min(...walls.flatMap((wall) => [wall[axis], wall[axis + 2]])));
  const [[x, y], [ox, oy]] = [corner(found), corner(original)];
  // The largest difference in a single number, not a distance: [0, 0] against [3, 4] gives 4.
  const off = (a: readonly number[], b: readonly number[]) => Math.max(...a.map((value, i) => Math.abs(value - b[i])));
  // Counts come first because the loops below go through the original only, and would not notice
  // an extra wall or opening.
  expect([found.walls.length, found.openings.map(({ kind }) => kind).sort(), found.rooms]).toEqual([original.walls.length, original.openings.map(({ kind }) => kind).sort(), original.rooms]);
  // Each original wall is moved and held against its nearest match. With a shift of 500 in x, a
  // wall from 0 to 4000 is looked for from 500 to 4500; its thickness is compared unmoved.
  for (const [x0, y0, x1, y1, t] of original.walls) expect(Math.min(...found.walls.map((wall) => off(wall, [x0 + x - ox, y0 + y - oy, x1 + x - ox, y1 + y - oy, t])))).toBeLessThanOrEqual(mm);
  for (const { at, width, ...same } of original.openings) {
    // The twin is found by place and width alone; its kind, and for doors the face and hand, are
    // compared next. Without a twin the check fails on undefined.
    const twin = found.openings.find((each) => off([...each.at, each.width], [at[0] + x - ox, at[1] + y - oy, width]) <= mm);
    expect(twin).toMatchObject(same);
  }
}

test('a printed plan lies under the model as line work, fits it by three pairs, catches the wall tool and stays', async () => {
  const { page, look, press, click, to } = await draw(await twoLevels());
  const print = async (format: string) => {
    await press('Control+p');
    const dialog = page.getByRole('dialog', { name: /^Print/ });
    // Saving waits until a page of the preview is drawn and no longer marked as waiting.
    await dialog.locator('.print-page:not(.waits) svg').waitFor();
    const file = await given(page, () => dialog.getByRole('button', { name: `Save ${format}` }).click());
    // The dialog must be gone before the next print opens one of the same name.
    await dialog.waitFor({ state: 'detached' });
    return file;
  };
  const dxf = await print('DXF');
  const pdf = await print('PDF');

  const original = await standing(page);
  // Stored before the long part of this test, so a failure further down still leaves the files to
  // the others.
  printed = { pdf, dxf, original };

  await layPlan(page, 'old plan.pdf', pdf);
  const question = page.getByRole('dialog', { name: 'old plan.pdf' });
  await expect.poll(() => question.getByLabel('Scale that it was drawn at').inputValue()).toBe('1 : 50');
  await look('trace-question');
  await question.getByRole('button', { name: 'Lay under the plan' }).click();
  // 25.4 / 72 × 50 / 100 = 0.17639 mm per pixel, which gives 1764 after the multiplication.
  await expect.poll(async () => Math.round(((await placed(page))?.k ?? 0) * 1e4)).toBe(1764); // mm of 1:50 in a hundredth of a point
  await page.getByRole('button', { name: 'Align by pairs of places' }).click();

  // the outer corners on the page, as the print at 1:50 puts them
  const before = (await placed(page))!;
  const half = OUTSIDE / 2;
  // Moves the corners of the wall axes out to the outer faces: a coordinate of 0 goes down by half
  // a thickness, any other goes up. This holds while the building starts at 0 and has no negative
  // corners.
  const outer = CORNERS.map(([x, y]): Point => [x ? x + half : -half, y ? y + half : -half]);
  // The two measures are in points, from the left and from the bottom of the page. Pixel rows
  // count from the top, hence the subtraction from the height.
  const origin: Point = [157.32 * 100, before.h - 107.72 * 100]; // of the lower left one, pixels
  // From a pixel to the plan: the distance from the picture's middle times the scale, with y
  // turned round because rows run downwards. Adding `x + half` and `y + half` steps from the lower
  // left corner to the wanted one, which works because the picture is already at true size and not
  // turned.
  const shown = ([x, y]: Point): Point => [before.x + (origin[0] - before.w / 2) * before.k + x + half, before.y + (before.h / 2 - origin[1]) * before.k + y + half];
  await page.evaluate(() => void halvynApp.ST.modelUi!.kit.pv.fit({ x0: -14_000, y0: -12_000, x1: 20_000, y1: 18_000 }));
  for (const corner of outer.slice(0, 3)) {
    // Each pair is clicked in this order: the place in the picture, then the place where it
    // belongs.
    await click(...shown(corner));
    await click(...corner);
  }
  await look('trace-align');
  await page.getByRole('button', { name: 'Align', exact: true }).click();
  // Waits until the picture has moved, so that `after` is not read from the old placement.
  await expect.poll(async () => Math.abs((await placed(page))!.y - before.y)).toBeGreaterThan(10);
  const after = (await placed(page))!;
  const now: Point = [after.x + (origin[0] - after.w / 2) * after.k, after.y + (after.h / 2 - origin[1]) * after.k];
  // The lower left outer corner belongs at (-half, -half), so adding `half` to both leaves the
  // error of the alignment.
  expect(Math.hypot(now[0] + half, now[1] + half)).toBeLessThan(5);

  // the corner of the page's frame, 10 mm from the paper's edges, where no model is
  const frame: Point = [after.x - after.w / 2 * after.k + 500, after.y + after.h / 2 * after.k - 500];
  const caught = (from: typeof page) => from.evaluate(() => halvynApp.ST.modelUi!.kit.S.chain[0] ?? null);
  await command(page, 'Wall', 'Build');
  // The click misses the frame's corner by about 85 mm on purpose. A start within 5 mm of it can
  // only come from snapping to the line work.
  await click(frame[0] + 60, frame[1] - 60);
  const start = (await caught(page))!;
  expect(Math.hypot(start[0] - frame[0], start[1] - frame[1])).toBeLessThan(5);
  await to(frame[0] + 3000, frame[1]);
  await look('trace-aligned');
  await press('Escape');

  const saved = await page.evaluate(() => {
    const { api, mid } = halvynApp.ST.ifc!;
    return new TextDecoder().decode(api.file(mid).save());
  });
  const folder = await mkdtemp(join(tmpdir(), 'drawing-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, 'kept.ifc'), saved);
  const again = await draw(join(folder, 'kept.ifc'));
  await again.page.evaluate(() => void halvynApp.ST.modelUi!.kit.pv.fit({ x0: -14_000, y0: -12_000, x1: 20_000, y1: 18_000 }));
  await again.tool('Wall');
  // The same miss of 60 mm each way, asked of the snapping directly. It is polled because the line
  // work may come in after the model. `frame` goes in as an argument, since code run in the page
  // can't see the test's variables.
  await expect.poll(() => again.page.evaluate(([x, y]) => halvynApp.ST.modelUi!.kit.snapAt([x + 60, y - 60], { shiftKey: false }).kind, frame)).toBe('end');
});

test('in an empty building the printed plan becomes the same walls, doors, windows and rooms, which one undo takes away', async () => {
  const { page, look, press } = await draw(await emptyHouse());
  await layPlan(page, 'old plan.pdf', printed!.pdf);
  await page.getByRole('dialog', { name: 'old plan.pdf' }).getByRole('button', { name: 'Lay under the plan' }).click();
  await page.getByRole('button', { name: 'Make its walls' }).click();
  await page.getByText('Makes 6 walls, 3 doors and 4 windows').waitFor();
  await look('trace-found');
  await page.getByRole('button', { name: 'Make the walls' }).click();
  await expect.poll(async () => (await standing(page)).rooms.length).toBe(3);
  await look('trace-made');
  // The tolerance is 10 mm for each number; where the plan as a whole lies doesn't matter.
  alike(await standing(page), printed!.original, 10);
  await press('Control+z');
  await expect.poll(async () => (await standing(page)).walls.length).toBe(0);
  // Making the walls is one step and laying the plan another, so the first undo must leave the
  // picture in place.
  expect(await placed(page)).not.toBeNull();

  // The second undo takes the picture itself away, so the DXF starts from the empty building.
  await press('Control+z');
  await layPlan(page, 'old plan.dxf', printed!.dxf);
  await page.getByRole('button', { name: 'Make its walls' }).click();
  await page.getByText('Makes 6 walls, 3 doors and 4 windows').waitFor();
});

test('a scan of it, turned by 1°, faded and with specks, becomes the same walls, doors and windows', async () => {
  const { page, look, press } = await draw(await emptyHouse());
  await layPlan(page, 'old plan.pdf', printed!.pdf);
  const question = page.getByRole('dialog', { name: 'old plan.pdf' });
  await question.getByLabel('Lay it as').selectOption('Picture');
  await question.getByRole('button', { name: 'Lay under the plan' }).click();
  await expect.poll(async () => (await placed(page))?.w).toBeGreaterThan(2000);
  const scan = await page.evaluate(async () => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    const [ref] = w.index.ofType('IFCDOCUMENTREFERENCE');
    // The document reference's `Location` is something `fetch` can read, so the sheet is taken
    // from the model itself.
    const sheet = await createImageBitmap(await (await fetch(w.read.str(w.read.a(ref, 'Location'))!)).blob());
    const canvas = new OffscreenCanvas(sheet.width, sheet.height);
    const ctx = canvas.getContext('2d')!;
    ctx.fillStyle = '#e4e0d8';
    ctx.fillRect(0, 0, sheet.width, sheet.height);
    // Turning about the middle of the sheet needs the origin there first, and the drawing moved
    // back by half its size. The angle of -1° turns it anticlockwise on the canvas.
    ctx.translate(sheet.width / 2, sheet.height / 2);
    ctx.rotate(-Math.PI / 180);
    ctx.globalAlpha = 0.6;
    ctx.drawImage(sheet, -sheet.width / 2, -sheet.height / 2);
    // Puts the origin back, so the specks below are placed in sheet pixels. The opacity of 0.6
    // stays in force for them.
    ctx.setTransform(1, 0, 0, 1, 0, 0);
    ctx.fillStyle = '#222';
    // Multiples of two large primes, cut to the sheet's size, scatter the specks widely and yet
    // identically on every run.
    for (let i = 0; i < 4000; i++) ctx.fillRect((i * 7919) % sheet.width, (i * 104_729) % sheet.height, 1 + (i % 2), 2);
    const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
    // One character for each byte, so the image can leave the page as a string. `latin1` below
    // turns each character back into one byte, where UTF-8 would make two of any above 127.
    return bytes.reduce((text, byte) => text + String.fromCharCode(byte), '');
  });
  // The unturned sheet has to go first, or `placed` could read it in place of the scan.
  await press('Control+z');
  await layPlan(page, 'scan.png', Buffer.from(scan, 'latin1'));
  await page.getByText('Click one end of a line in the picture').waitFor();
  await press('Escape');
  const width = page.getByLabel('Width', { exact: true });
  await width.fill('14850'); // A4 at 1:50
  await width.press('Enter');
  await expect.poll(async () => Math.round(((await placed(page))?.k ?? 0) * ((await placed(page))?.w ?? 0))).toBe(14_850);
  await page.getByRole('button', { name: 'Make its walls' }).click();
  await page.getByText('The sheet was scanned turned by').waitFor();
  await look('trace-scan');
  await page.getByRole('button', { name: 'Make the walls' }).click();
  await expect.poll(async () => (await standing(page)).rooms.length).toBe(3);
  await look('trace-scan-made');
  const { original } = printed!;
  const made = await standing(page);
  // Room names are left out by putting in the original's; only their number was checked above. A
  // scan is allowed 20 mm, twice as much as line work.
  alike({ ...made, rooms: original.rooms }, original, 20);
  // 359° is the same as -1°, the turn that sets the scan straight, and it must be met to within
  // 0.05°.
  expect((await placed(page))!.angle).toBeCloseTo(359, 1);
});
