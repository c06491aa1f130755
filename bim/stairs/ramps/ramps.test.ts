/*
 * Checks ramps from bare numbers up to a whole building. The first tests lay out shapes under one
 * fixed rule set, then alter them with reshapeRamp and dragRamp, which return only the changes, to
 * be merged over the old ramp. The mesh test measures the triangles of one laid-out piece. The
 * last test shares one building through all its steps, so each commit builds on the one before and
 * their order matters.
 */
import { describe, expect, test } from 'vitest';
import { distance, type Point } from '../../../base/plane';
import { placeDrawnFloor } from '../../floors/floor-ops';
import { quantity } from '../../write/quantities';
import { openBuilding } from '../../building/sample-building';
import { changeLevel } from '../../building/level-changes';
import { stripMesh } from './ramp-body';
import { dragRamp, heightAt, rampGripPoints, rampLayout, reshapeRamp, type Ramped, type RampLayout, type RampShape } from './ramp-layout';
import { RULE_SETS } from './ramp-rules';
import { changeRamp, placeRamp, RAMP_DEFAULTS, readRamps, removeRamps, xformRampIn } from './ramps';

const intl = RULE_SETS[1].values; // flights of 500, landings of 1200
const shape = (changes: Partial<RampShape> = {}): RampShape => ({ ...RAMP_DEFAULTS, start: [0, 0], ...changes });
/**
 * A refused shape throws its error key here, so a test that expects a layout fails with the
 * reason.
 */
const layoutOf = (changes: Partial<RampShape>, rise: number): RampLayout => {
  const layout = rampLayout(shape(changes), rise, intl);
  if ('error' in layout) throw new Error(layout.error);
  return layout;
};

describe('layout', () => {
  // Two flights would climb 600 each, past the 500 allowed, so there are three of 400. Slope is
  // run per unit of rise: 400 × 12 = 4800, and 3 × 4800 + 2 × 1200 = 16,800.
  test('a rise of 1200 takes three flights with two landings', () => {
    const { pieces, run, slope, steep } = layoutOf({}, 1200);
    expect(pieces.map(({ s0, s1, z0, z1 }) => [s1 - s0, z1 - z0])).toEqual([[4800, 400], [1200, 0], [4800, 400], [1200, 0], [4800, 400]]);
    expect([run, slope, steep]).toEqual([16_800, 12, false]);
  });

  test.each([
    ['a given length is steeper than the rules', { mode: 'length', length: 3000 } as const, 500, 3000, 6, true],
    ['a drive has no landings', { kind: 'drive', slope: 8 } as const, 1200, 9600, 8, false],
    ['a curve by its angle', { shape: 'curved', radius: 6000, mode: 'angle', sweep: 90 } as const, 500, 3000 * Math.PI, 6 * Math.PI, false],
  ])('%s', (_, changes, rise, run, slope, steep) => {
    const layout = layoutOf(changes, rise);
    // The drive runs 1200 × 8 = 9600. A quarter turn at radius 6000 runs 6000 × π / 2 = 3000π
    // along its middle.
    expect(layout.run).toBeCloseTo(run, 6);
    // Rounded on both sides because toEqual compares numbers exactly, and the curve's slope is
    // 3000π / 500.
    expect([Number(layout.slope.toFixed(6)), layout.steep]).toEqual([Number(slope.toFixed(6)), steep]);
    expect(heightAt(layout, layout.run / 2)).toBeCloseTo(rise / 2, 6);
  });

  test('a way up to a car park may turn tightly where it is gentle', () => expect(layoutOf({ shape: 'curved', kind: 'drive', radius: 6000, width: 3500, slope: 8 }, 3000).run).toBe(24_000));

  // Errors come back as values, not exceptions. At the default width of 1200 a radius of 600 puts
  // the inner edge on the centre itself; 2000 leaves 1400 inside and is refused under another key.
  test.each([
    ['model.err.ramp.rise', {}, 0],
    ['model.err.ramp.radius', { shape: 'curved', radius: 600 }, 500],
    ['model.err.ramp.inner', { shape: 'curved', radius: 2000 }, 500],
  ] as const)('%s', (error, changes, rise) => expect(rampLayout(shape(changes), rise, intl)).toEqual({ error }));
});

describe('another shape', () => {
  // Half a circle runs π times its radius, so this run must give a radius of 1000.
  const straight: Ramped = { ...shape({ start: [1000, 500], angle: 30 }), runUsed: 1000 * Math.PI, riseUsed: 262 };

  test('a straight ramp becomes half a circle to its left, and straight again', () => {
    const curved = reshapeRamp(straight, 'curved')!;
    expect(curved).toMatchObject({ shape: 'curved', angle: -60, dir: 'ccw', mode: 'slope', slope: 12 });
    expect(curved.radius).toBeCloseTo(1000, 6);
    // A curved ramp keeps its centre in start, and angle points from there to the foot, hence 30 −
    // 90 = −60. The centre lies 1000 to the left of the foot, which at 30 degrees is −500 across
    // and 866.0254 up.
    expect(distance(curved.start!, [1000 - 500, 500 + 866.0254])).toBeLessThan(0.001);
    const back = reshapeRamp({ ...straight, ...curved }, 'straight')!;
    expect([Math.round(back.start![0]), Math.round(back.start![1]), back.angle, back.length]).toEqual([1000, 500, 30, straight.runUsed]);
    expect(reshapeRamp(straight, 'straight')).toBeNull();
  });

  // The stored slope is still the default 12, but the ramp really has 6000 / 300 = 20.
  test('a ramp set by its length takes along the gradient that it has', () =>
    expect(reshapeRamp({ ...straight, mode: 'length', length: 6000, runUsed: 6000, riseUsed: 300 }, 'curved')!.slope).toBe(20));

  test('a ramp set by its length keeps it with its landings', () => {
    const given = { ...shape(), mode: 'length' as const, length: 13_200 };
    const layout = layoutOf(given, 1000);
    const ramp: Ramped = { ...given, runUsed: layout.run, riseUsed: 1000 };
    expect(layout.pieces.length).toBeGreaterThan(1);
    // The flights' own gradient is handed over, since the 13,200 includes a landing. Run over rise
    // would give 13.2, and the landing would then be added a second time.
    expect(layoutOf({ ...given, ...reshapeRamp(ramp, 'curved', layout.slope) }, 1000).run).toBeCloseTo(13_200, 6);
  });

  test('a dragged grip leaves the other end where it is', () => {
    const ramp: Ramped = { ...shape(), runUsed: 6000, riseUsed: 500 };
    const layout = layoutOf({}, 500);
    const next = { ...ramp, ...dragRamp(ramp, layout, 'foot', [0, 3000], [0, 0]) };
    const { foot, top } = rampGripPoints(layoutOf(next, 500));
    expect(foot).toEqual([0, 3000]);
    expect(distance(top, [6000, 0])).toBeLessThan(1e-6);
    // Ten millimetres from the foot is too short for a ramp, so the length stops at 300.
    expect(dragRamp(ramp, layout, 'top', [10, 0], [0, 0]).length).toBe(300);
  });
});

test('the mesh of a curved strip is closed and looks outwards', () => {
  // A rise of 400 fits in one flight, so the first piece is the whole quarter turn.
  const layout = layoutOf({ shape: 'curved', radius: 6000, mode: 'angle', sweep: 90 }, 400);
  const { positions, indices } = stripMesh(layout, layout.pieces[0], { from: -600, to: 600, low: -150, high: 0 });
  const edges = new Set<string>();
  let volume = 0;
  const at = (i: number) => positions.slice(3 * i, 3 * i + 3);
  for (let i = 0; i < indices.length; i += 3) {
    const [a, b, c] = indices.slice(i, i + 3);
    for (const [p, q] of [[a, b], [b, c], [c, a]]) edges.add(`${p}>${q}`);
    const [[ax, ay, az], [bx, by, bz], [cx, cy, cz]] = [at(a), at(b), at(c)];
    // Each triangle forms a tetrahedron with the origin. Their signed volumes add up to that of
    // the solid, positive only if the faces turn outwards.
    volume += (ax * (by * cz - bz * cy) - ay * (bx * cz - bz * cx) + az * (bx * cy - by * cx)) / 6;
  }
  // In a closed mesh with consistent faces, each edge is walked once in either direction. Edges
  // are named by vertex index, so neighbouring faces must share their vertices.
  for (const edge of edges) expect(edges.has(edge.split('>').toReversed().join('>'))).toBe(true);
  // a quarter of a ring 1200 wide, 150 thick
  expect(volume / (3000 * Math.PI * 1200 * 150)).toBeCloseTo(1, 2);
});

test('the floor above opens over a ramp, follows it, and closes when it goes', async () => {
  const house = await openBuilding([0, 3000]);
  const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
  const [ground, first] = house.levels();
  const far: Point[] = [[-60_000, -60_000], [60_000, -60_000], [60_000, 60_000], [-60_000, 60_000]];
  commit(placeDrawnFloor({ storey: first.guid, points: far }));
  const cuts = () => house.w().index.ofType('IFCOPENINGELEMENT').length;
  commit(placeRamp({ storey: ground.guid, start: [0, 0], topLevel: first.guid, kind: 'drive', slope: 8 }));
  const [{ guid }] = readRamps(house.w());
  expect([cuts(), house.w().index.ofType('IFCRAMPFLIGHT').length]).toEqual([1, 1]);
  // Reads the run, not the breadth: 3000 of rise × 8 = 24,000.
  const width = () => readRamps(house.w())[0].runUsed;
  expect(width()).toBe(24_000);

  const [before] = house.w().index.ofType('IFCOPENINGELEMENT');
  commit(changeRamp(guid, reshapeRamp(readRamps(house.w())[0], 'curved')!));
  expect(cuts()).toBe(1);
  // The count stays at one, but the opening is a new element, so an id held from before the change
  // no longer serves.
  expect(house.w().index.ofType('IFCOPENINGELEMENT')[0]).not.toBe(before);

  commit(changeLevel(first.guid, { elevation: 3500 }));
  expect(readRamps(house.w())[0].riseUsed).toBe(3500);
  // Mirrors the ramp in the y axis. A mirror swaps left and right, so the ccw curve must come out
  // as cw.
  house.w().run((w) => void xformRampIn(w, guid, { pt: ([x, y]) => [-x, y], ang: (angle) => 180 - angle, flip: true }));
  expect(readRamps(house.w())[0].dir).toBe('cw');

  commit(removeRamps([guid]));
  expect([cuts(), house.w().index.ofType('IFCRAMPFLIGHT').length, house.w().index.ofType('IFCRAMP').length]).toEqual([0, 0, 0]);
  // With the opening gone, the floor's net area is its full square again.
  expect(quantity(house.w(), house.w().index.ofType('IFCSLAB')[0], 'Qto_SlabBaseQuantities', 'NetArea', 'area')).toBe(120_000 ** 2);
});
