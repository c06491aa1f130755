/*
 * Checks how a run is interrupted, measured and cut, how a profile turns its corners, and whether
 * the resulting solid is closed. The tests share a few runs and profiles declared between them.
 * The expected numbers are worked out from those dimensions, so changing one means recomputing
 * several results.
 */
import { expect, test } from 'vitest';
import { cleanProfile, startingProfiles, type SweepProfile } from '../../walls/profiles';
import { frames, gapsFor, planOutlines, project, slice, sweepMesh, withoutGaps, type Point3, type SweepRun } from './sweep-geometry';

/**
 * The results below need this first starter to be 15 mm deep and 100 mm high.
 */
const [skirting] = startingProfiles();
const square: SweepRun = { closed: true, pts: [[0, 0, 0], [4000, 0, 0], [4000, 3000, 0], [0, 3000, 0]] };
const line = (...pts: Point3[]): SweepRun => ({ closed: false, pts });

test('doors interrupt a skirting, windows above it do not', () => {
  const walls = [{ guid: 'w', a: [0, 0] as [number, number], b: [5000, 0] as [number, number], t: 200, bulge: 0 }];
  const opening = (kind: 'door' | 'window', sill: number) => ({ kind, wallGuid: 'w', offset: 1000, width: 900, sill, height: 2100 });
  const gaps = (side: 'L' | 'R', sill: number) => gapsFor(walls, [opening('door', sill)], { z0: 0, z1: 100, faceOf: () => side });
  expect(gaps('R', 0)).toEqual([[[1000, -100], [1900, -100]]]);
  // A sill of 100 only touches the top of the band at z1 = 100, so it leaves no gap; a curved wall
  // gives none at all.
  expect([gaps('L', 100), gapsFor([{ ...walls[0], bulge: 0.2 }], [opening('door', 0)], { z0: 0, z1: 100, faceOf: () => 'L' })]).toEqual([[], []]);
});

test('a sloped run is measured along its slope, and sliced without repeating a corner', () => {
  const sloped = line([0, 0, 0], [3000, 0, 4000], [6000, 0, 4000]);
  expect(project(sloped, [1500, 10])).toEqual({ s: 2500, d: 10 });
  expect(slice(sloped, 2500, 5000)).toEqual([[1500, 0, 2000], [3000, 0, 4000]]);
  expect(slice(sloped, 2500, 6000)).toHaveLength(3);
});

test('a gap in a closed run leaves one piece that goes on over the first point', () => {
  const [piece, ...others] = withoutGaps(square, [[[1000, 0], [1900, 0]]]);
  expect(others).toEqual([]);
  expect(piece.pts).toEqual([[1900, 0, 0], [4000, 0, 0], [4000, 3000, 0], [0, 3000, 0], [0, 0, 0], [1000, 0, 0]]);
  // a door in another wall is not in the way
  expect(withoutGaps(square, [[[1000, 500], [1900, 500]]])).toEqual([square]);
});

test('a mitred corner keeps the profile deep on both sides, a sharp one is cut back', () => {
  expect(Math.hypot(...frames(square)[0])).toBeCloseTo(Math.SQRT2, 9);
  const turn = (170 * Math.PI) / 180;
  const sharp = frames(line([0, 0, 0], [1000, 0, 0], [1000 + 1000 * Math.cos(turn), 1000 * Math.sin(turn), 0]))[1];
  // Uncapped, a turn of 170° would give 1 / cos 85°, about 11.5; the floor of 0.12 on the divisor
  // leaves 0.174 / 0.12 = 1.45.
  expect(Math.hypot(...sharp)).toBeCloseTo(1.45, 2);
  const [outline] = planOutlines(skirting, [square]);
  expect(outline).toMatchObject({ closed: true, outer: [[15, 15], [3985, 15], [3985, 2985], [15, 2985]] });
});

const frame: SweepProfile = cleanProfile({ id: 'tube', name: 'Tube', loops: [[[0, 0], [40, 0], [40, 40], [0, 40]], [[10, 10], [30, 10], [30, 30], [10, 30]]] })!;
const ell = line([0, 0, 0], [2000, 0, 0], [2000, 1500, 0]);

// The volume is the section's area times the path of its centre. A left turn of 90° shortens that
// path by twice the centre's offset: 2 * 7.5 = 15 for the skirting. The last tube is centred at
// -40, so its path grows by 80.
test.each([
  ['a closed skirting', skirting, square, {}, 15 * 100 * (14_000 - 4 * 15)],
  ['an open one round a corner', skirting, ell, {}, 15 * 100 * (3500 - 15)],
  ['a mirrored one', skirting, ell, { flip: true }, 15 * 100 * (3500 + 15)],
  ['a tube', frame, ell, {}, (40 * 40 - 20 * 20) * (3500 - 40)],
  ['a mirrored tube that stands off', frame, ell, { flip: true, out: -20, up: 50 }, (40 * 40 - 20 * 20) * (3500 + 80)],
])('the solid of %s is closed and as large as it should be', (_, profile, run, options, volume) => {
  const { tris, points, volume: own } = sweepMesh(profile, [run], options);
  const edges = new Map<string, number>();
  for (let i = 0; i < tris.length; i += 3) {
    const [a, b, c] = tris.slice(i, i + 3);
    for (const [p, q] of [[a, b], [b, c], [c, a]]) edges.set(`${p}>${q}`, (edges.get(`${p}>${q}`) ?? 0) + 1);
  }
  // Each directed edge has to occur once and its reverse once: then no side is open and
  // neighbouring triangles face the same way.
  for (const [edge, count] of edges) expect([count, edges.get(edge.split('>').reverse().join('>'))]).toEqual([1, 1]);
  expect(points.length).toBeGreaterThan(0);
  expect(own / volume).toBeCloseTo(1, 6);
});
