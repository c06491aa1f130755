/*
 * Checks wall pictures through what they draw, in two ways. The first test compares drawn areas,
 * with a door in the cut and with none, on a straight and a curved wall. The second makes sixty
 * random edits to one long-lived instance, and after each compares its outlines with a full join
 * and counts the scene records that stayed the same objects.
 */
import { expect, test } from 'vitest';
import { polygonArea, type Point } from '../../../base/plane';
import { randomFrom } from '../../../base/random';
import type { Wall } from '../wall';
import { outlinesOf } from '../outlines';
import { WallPictures } from './wall-pictures';

/**
 * Compares in thousandths of a millimetre, which absorbs float noise, and a missing outline
 * becomes an empty list.
 */
const rounded = (polygon: readonly Point[] = []) => polygon.map((p) => p.map((value) => Math.round(value * 1000)));
let count = 0;
const wall = (a: Point, b: Point, more: Partial<Wall> = {}): Wall => ({
  id: ++count, guid: `w${count}`, storey: 1, name: '', mark: '', a, b, bulge: 0, len: Math.hypot(b[0] - a[0], b[1] - a[1]), t: 200, typeKey: '', typeName: '', extSide: 'left',
  justification: 'center', baseOffset: 0, topLevel: '', topOffset: 0, fixedHeight: 0, height: 2700, lp: 0, ...more,
});
/**
 * Areas are taken without sign, so the direction in which a piece runs doesn't matter.
 */
const area = (pictures: WallPictures, holes = {}, cut = 1200) =>
  pictures.draw(0, cut, () => [{ offset: 1000, width: 900, height: 2100, sill: 0, ...holes }]).flatMap(({ pieces }) => pieces).reduce((sum, piece) => sum + Math.abs(polygonArea(piece)), 0);

test('a wall stands open where a door is, as long as the cut passes through it', () => {
  for (const bulge of [0, 0.3]) {
    const pictures = new WallPictures();
    const one = wall([0, 0], [4000, 0], { bulge });
    pictures.update([one]);
    // A cut at 2500 passes over the door's head at 2100 but still under the wall's top at 2700.
    // The tolerance of -4 digits below allows 5000 mm² on 180000.
    const whole = area(pictures, {}, 2500);
    // on a curve the gap's faces are as long as their arcs, so the mean is the width on the axis
    expect(whole - area(pictures)).toBeCloseTo(900 * 200, -4);
    expect(area(pictures, { sill: 1300 })).toBe(whole);
  }
});

test('after changes the outlines are those of all walls joined anew, and walls far away keep their records', () => {
  // A fixed seed gives the same edits in each run, so a failure can be repeated.
  const random = randomFrom(11);
  const free = new Set<string>();
  // These are 288 places, while at most 120 + 60 are ever taken, so `make` can't run out.
  for (let i = 0; i < 12; i++) for (let j = 0; j < 12; j++) free.add(`${i},${j},0`).add(`${i},${j},1`);
  /// A wall between two neighbouring corners of a grid where none stands yet.
  const make = () => {
    const place = [...free][Math.floor(random() * free.size)];
    free.delete(place);
    const [i, j, upright] = place.split(',').map(Number);
    return wall([i * 3000, j * 3000], upright ? [i * 3000, j * 3000 + 3000] : [i * 3000 + 3000, j * 3000], { t: 100 + Math.floor(random() * 3) * 100 });
  };
  let walls = Array.from({ length: 120 }, make);
  const pictures = new WallPictures();
  pictures.update(walls);
  let kept = 0;
  for (let i = 0; i < 60; i++) {
    const before = pictures.draw(0, 1200, () => []);
    const at = Math.floor(random() * walls.length);
    // A changed wall is a new object with its old guid, and 360 is a thickness that `make` never
    // gives.
    if (random() < 0.3) walls = walls.filter((_, j) => j !== at);
    else if (random() < 0.5) walls = [...walls, make()];
    else walls = walls.with(at, { ...walls[at], t: 360 });
    // One edit stays far below a quarter of the walls, so this takes the path that joins only the
    // neighbourhood.
    pictures.update(walls);
    const whole = outlinesOf(walls);
    expect(new Set(pictures.outlines.keys())).toEqual(new Set(whole.keys()));
    for (const [guid, outline] of whole) expect(rounded(pictures.outlines.get(guid)), `${i} ${guid}`).toEqual(rounded(outline));
    // The set compares by identity: a record redrawn with equal content doesn't count as kept.
    const now = new Set(pictures.draw(0, 1200, () => []));
    kept += before.filter((record) => now.has(record)).length / before.length;
  }
  expect(kept / 60).toBeGreaterThan(0.5);
});
