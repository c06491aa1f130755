/// The pages of a PDF become the levels of a building in one step.

import { expect, test } from 'vitest';
import { hand } from '../hand';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';

/**
 * 72 points are 25.4 mm of paper, so a wall of 8000 mm is 80 mm on the sheet, or about 226.8
 * points.
 */
const MM = 72 / 25.4 / 100; // points at 1:100

/**
 * Takes exactly two points, as there is one `l` at the end. The replacement puts `m` behind the
 * first pair: (0, 0, 2000, 0) becomes `0.000 0.000 m 56.693 0.000 l S`.
 */
const line = (...mm: number[]) => `${mm.map((value) => (value * MM).toFixed(3)).join(' ').replace(/^(\S+ \S+) /, '$1 m ')} l S`;
const box = (x0: number, y0: number, x1: number, y1: number) => [line(x0, y0, x1, y0), line(x1, y0, x1, y1), line(x1, y1, x0, y1), line(x0, y1, x0, y0)];
/**
 * The place is in millimetres of the building, the size in points. The text goes in unescaped, so
 * it must not hold a backslash or an unpaired bracket.
 */
const text = (s: string, x: number, y: number, size: number) => `BT /F1 ${size} Tf ${x * MM} ${y * MM} Td (${s}) Tj ET`;

/// A house of 8 by 6 m with a door, where it lies on its sheet.
function plan(x: number, y: number, title: string, wall = true): string {
  // Numbers alternate between x and y, so even positions are moved by `x` and odd ones by `y`.
  const at = (from: readonly number[]) => line(...from.map((value, i) => value + (i % 2 ? y : x)));
  // The door's swing as 12 chords of a quarter circle of radius 900 round the hinge at (2000,
  // 300), from (2900, 300) to (2000, 1200), where the drawn leaf ends.
  const swing = Array.from({ length: 12 }, (_, i) => [i, i + 1].flatMap((k) => [2000 + 900 * Math.cos((k / 12) * (Math.PI / 2)), 300 + 900 * Math.sin((k / 12) * (Math.PI / 2))]));
  // Outer walls are two faces 300 mm apart. With `wall`, a partition of 100 mm stands between 4000
  // and 4100, and the inner face of the upper wall is broken where it meets it. The room's name
  // moves with the house, while the title and the scale keep their places on the sheet.
  return [
    ...[[0, 0, 2000, 0], [2900, 0, 8000, 0], [300, 300, 2000, 300], [2900, 300, 7700, 300], [2000, 0, 2000, 300], [2900, 0, 2900, 300], [2000, 300, 2000, 1200], ...swing].map(at),
    ...[[8000, 0, 8000, 6000], [8000, 6000, 0, 6000], [0, 6000, 0, 0], [7700, 300, 7700, 5700], [300, 5700, 300, 300]].map(at),
    ...(wall ? [[7700, 5700, 4100, 5700], [4000, 5700, 300, 5700], [4000, 300, 4000, 5700], [4100, 300, 4100, 5700]] : [[7700, 5700, 300, 5700]]).map(at),
    text('Hall', x + 1500, y + 3000, 9),
    text(title, 1000, 1000, 12),
    text('1 : 100', 9000, 1000, 8),
  ].join('\n');
}

/**
 * Objects are numbered by their place in the list: catalogue, page tree and font are 1 to 3, then
 * page `i` is 4 + 2i and its content 5 + 2i. Anything inserted before the pages shifts these
 * references. No cross-reference table is written, so a reader has to find the objects by going
 * through the file. `content.length` counts characters, which equals bytes only for ASCII text.
 */
function pdf(pages: readonly string[]): Buffer {
  const objects = ['<</Type/Catalog/Pages 2 0 R>>', `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, i) => `${4 + i * 2} 0 R`).join(' ')}]>>`, '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'];
  pages.forEach((content, i) => objects.push(`<</Type/Page/Parent 2 0 R/MediaBox[0 0 842 595]/Resources<</Font<</F1 3 0 R>>>>/Contents ${5 + i * 2} 0 R>>`, `<</Length ${content.length}>>stream\n${content}\nendstream`));
  return Buffer.from(`%PDF-1.4\n${objects.map((each, i) => `${i + 1} 0 obj\n${each}\nendobj\n`).join('')}trailer<</Root 1 0 R>>\n%%EOF`);
}

test('a PDF with three plans and an elevation becomes three levels, one over the other, which one undo takes away', async () => {
  const { page, look, press } = await draw(await emptyHouse());
  const house = () =>
    page.evaluate(() => {
      const w = halvynApp.ST.modelUi!.kit.writer();
      const { levels } = halvynApp.ST.modelUi!.kit.S;
      return { levels: levels.map(({ name, elevation }) => `${name} ${elevation}`), walls: w.index.ofType('IFCWALL').length + w.index.ofType('IFCWALLSTANDARDCASE').length, doors: w.index.ofType('IFCDOOR').length, pictures: w.index.withText('IFCANNOTATION', 'ObjectType', 'Orvane_Picture').length };
    });
  const before = await house();
  // An elevation: an outline with a door in it and no wall thickness. It is the third page, for
  // which the dialog must propose no level.
  const front = [...box(3000, 3000, 11_000, 9000), ...box(5000, 3000, 5900, 5100), text('South', 1000, 1000, 12)].join('\n');
  await hand(page, 'house.pdf', pdf([plan(3000, 4000, 'Ground plan'), plan(9000, 6000, 'Upper plan', false), front, plan(5000, 5000, 'Top plan', false)]));
  await command(page, 'Plan to trace', 'File');
  await page.getByRole('button', { name: 'Make the walls of all its plans' }).click();
  const dialog = page.getByRole('dialog', { name: 'Plans of house.pdf' });
  // Four outer walls for each plan and the partition of the ground plan: 5 + 4 + 4 = 13, with one
  // door in each.
  await dialog.getByText('Makes 13 walls, 3 doors and 0 windows on 3 levels.').waitFor();
  await expect.poll(() => dialog.getByLabel('Level of page 3').inputValue()).toBe('');
  await look('plans-of-pdf');
  await dialog.getByRole('button', { name: 'Make the walls' }).click();
  await expect.poll(async () => (await house()).walls).toBe(13);
  const made = await house();
  expect(made).toMatchObject({ doors: 3, pictures: 3 });
  // Three plans add just one level, so the others go onto levels that the building already had.
  expect(made.levels).toHaveLength(before.levels.length + 1);
  // The smallest x of the walls on each level. The houses lie at 3000, 9000 and 5000 on their
  // sheets, so a single value shows that they were moved over one another. A level without walls
  // would give Infinity and fail the check.
  const corners = await page.evaluate(() => halvynApp.ST.modelUi!.kit.S.levels.map(({ id }) => halvynApp.ST.modelUi!.kit.S.data!.walls.filter(({ storey }) => storey === id).map(({ a, b }) => Math.round(Math.min(a[0], b[0])))).map((all) => Math.min(...all)));
  expect(new Set(corners).size).toBe(1);
  await look('plans-made');
  await press('Control+z');
  // Compares names and elevations of levels as well as the counts, so the added level and the
  // pictures must be gone too.
  await expect.poll(house).toEqual(before);
});

test('two plans on one page are two levels', async () => {
  const { page } = await draw(await emptyHouse());
  // The first house ends at x = 10,000 and the second begins at 15,000, so a wide gap parts them.
  // The second page holds only a note and must add nothing.
  await hand(page, 'house.pdf', pdf([[plan(2000, 5000, 'Ground plan'), plan(15_000, 5000, 'Upper plan', false)].join('\n'), text('Notes', 1000, 1000, 12)]));
  await command(page, 'Plan to trace', 'File');
  await page.getByRole('button', { name: 'Make the walls of all its plans' }).click();
  const dialog = page.getByRole('dialog', { name: 'Plans of house.pdf' });
  await dialog.getByText('Makes 9 walls, 2 doors and 0 windows on 2 levels.').waitFor();
  // Both plans come from page 1, so two fields carry the same label.
  expect(await dialog.getByLabel('Level of page 1').count()).toBe(2);
});
