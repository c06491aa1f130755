/*
 * Holds the family made from a sketched stair against the layout of the stair itself. The shape is
 * checked by evaluating the family alone, with no model behind it. The last case runs in a sample
 * building, because the opening in the floor above comes from changes to the model.
 */
import { expect, test } from 'vitest';
import { polygonArea } from '../../base/plane';
import { boundsOf, evaluateFamily } from '../../engines/family';
import { stairLayout } from '../stairs/stair-layout';
import { openBuilding } from '../building/sample-building';
import { placeDrawnFloor } from '../floors/floor-ops';
import type { SketchedStair } from '../stairs/stair-sketch';
import { STAIR_DEFAULTS } from '../stairs/stairs';
import { ownSet } from '../write/own-sets';
import { guid } from '../write/sample-model';
import { importFamily, placeFamily, resizeFamilyElements } from './family-ops';
import { stairFamily, stairFamilyPlace } from './stair-family';
import './stair-wells';

/**
 * A complete sketch with fixed measures, so that a case names just what it varies.
 */
const sketched = (more: Partial<SketchedStair>): SketchedStair => ({ ...STAIR_DEFAULTS, start: [0, 0], angle: 0, width: 1000, riserMax: 180, tread: 270, gap: 100, split: 5, height: 2800, railings: 'none', ...more });

// Three kinds, two turns and two ways of building make 12 cases, and both heights are tried in
// each.
test.each((['straight', 'l', 'u'] as const).flatMap((kind) => (['left', 'right'] as const).flatMap((turn) => ['solid', 'strings'].map((built) => ({ kind, turn, built })))))('$kind to the $turn, $built: it takes up what the stair itself does, at other heights too', (shape) => {
  const stair = sketched(shape);
  const family = stairFamily(stair, 'f1', 'Stair');
  // The family is made once from a stair 2800 high. At 3100 it must therefore follow its Height
  // parameter rather than repeat what was sketched.
  for (const height of [2800, 3100]) {
    const layout = stairLayout({ ...STAIR_DEFAULTS, ...stair }, height);
    if ('error' in layout) throw new Error(layout.error);
    const ev = evaluateFamily(family, { Height: height }, { wallThickness: 200, detail: 'fine', family: () => null });
    expect(ev.error).toBeFalsy();
    const [x0, y0, z0, x1, y1, z1] = boundsOf(ev)!;
    const points = layout.outline.flat();
    const [xs, ys] = [0, 1].map((axis) => points.map((p) => p[axis]));
    const beyond = stair.built === 'solid' ? 0.5 : 31; // treads reach over the ones below
    // The four sides of the bounding box against those of the layout's outline, in mm.
    const off = [x0 - Math.min(...xs), y0 - Math.min(...ys), x1 - Math.max(...xs), y1 - Math.max(...ys)];
    for (const each of off) expect(Math.abs(each)).toBeLessThanOrEqual(beyond);
    expect(z0).toBeCloseTo(0);
    // The top lies one riser below the full height, since the last step up is onto the floor
    // above.
    expect(Math.abs(z1 - (height - layout.riser))).toBeLessThan(stair.built === 'solid' ? 0.1 : 41);
  }
});

test('it stands where it was sketched, turned the way that the first flight goes', () => {
  // Angles come back between 0 and 360: -90 becomes 270, and 450 becomes 90.
  expect([-90, 0, 450].map((angle) => stairFamilyPlace({ start: [100, 200], angle }))).toEqual([270, 0, 90].map((rot) => ({ x: 100, y: 200, rot })));
});

test('the floor above opens over it, and follows its width', async () => {
  const house = await openBuilding([0, 2800]);
  const run = (operation: Parameters<typeof house.editor.modelChange>[0]) => house.editor.modelChange(operation, { label: 'x' });
  // A floor of 10 by 5 m on the upper level, large enough for the whole well to lie within it.
  run(placeDrawnFloor({ storey: guid('level1'), points: [[-2000, -2000], [8000, -2000], [8000, 3000], [-2000, 3000]] } as never));
  const stair = sketched({ kind: 'l', turn: 'right' });
  run(importFamily(stairFamily(stair, 'f1', 'Stair')));
  run(placeFamily({ storey: guid('level0'), family: 'f1', ...stairFamilyPlace(stair) }));
  // Areas come in mm². Dividing by 1e4, rounding and dividing by 100 gives m² with two decimals,
  // so 2500000 becomes 2.5.
  const wells = () => house.w().index.ofType('IFCOPENINGELEMENT').map((id) => Math.round(polygonArea(ownSet(house.w(), id, 'Orvane_FamilyStairCut')!.points('Points')) / 1e4) / 100);
  const [before] = wells();
  expect(before).toBeGreaterThan(2);
  run(resizeFamilyElements([house.w().guidOf(house.w().index.ofType('IFCSTAIR')[0])!], { Width: 1200 }));
  // The well must change with the stair and not be joined by a second one. The width grows by a
  // fifth, from 1000 to 1200, and the area has to grow by more than 15 percent.
  expect(wells()).toHaveLength(1);
  expect(wells()[0]).toBeGreaterThan(before * 1.15);
});
