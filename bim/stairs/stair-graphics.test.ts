/*
 * Checks the plan drawing of stairs on real layouts. Each layout goes through treadList, which
 * sorts the steps by the cutting height, and the resulting entries feed the functions for noses,
 * strings, breaks and front edges. The level of detail is tested apart, from view settings alone.
 */
import { expect, test } from 'vitest';
import { polygonArea, type Point } from '../../base/plane';
import { breakLine, frontEdge, nosing, stairDetailFor, stringers, treadList } from './stair-graphics';
import { STAIR_KINDS, stairLayout, type StairLayout } from './stair-layout';
import { SPIRAL_DEFAULTS, STAIR_DEFAULTS } from './stairs';

const laid = (more = {}) => stairLayout({ ...STAIR_DEFAULTS, start: [0, 0], ...more }, 2880) as StairLayout; // 16 risers of 180

test('the step whose riser the cut crosses is cut, one at its height lies below', () => {
  // Steps 4 to 7 lie at 900, 1080, 1260 and 1440. With the cut at 1200, the third spans 1080 to
  // 1260 and is cut; at 1080 its riser only begins there, so it counts as above.
  const at = (cut: number) => treadList(laid(), cut).slice(4, 8).map((tread) => tread.at);
  expect(at(1080)).toEqual(['below', 'below', 'above', 'above']);
  expect(at(1200)).toEqual(['below', 'below', 'cut', 'above']);
});

test('noses and strings lie inside a straight flight, and wedges have none', () => {
  const flight = treadList(laid(), 1200);
  // The even entries are the x values of both ends: 3 × 270 + 30 = 840.
  expect(nosing(flight[3], flight)!.map(Math.round).filter((_, i) => i % 2 === 0)).toEqual([840, 840]);
  expect(nosing(flight[14], flight)!.map(Math.round).filter((_, i) => i % 2 === 0)).toEqual([14 * 270 + 30, 14 * 270 + 30]);
  expect(stringers(flight).map((line) => Math.round(line[1]))).toEqual([-450, 450]);
  const wedges = treadList(laid({ kind: 'spiral', ...SPIRAL_DEFAULTS }), 1200);
  expect([nosing(wedges[3], wedges), stringers(wedges)]).toEqual([null, []]);
});

test('a break reaches past both sides and jogs with the width', () => {
  const flight = treadList(laid(), 1200);
  const points = breakLine(flight[6], flight).flatMap(([x0, y0, x1, y1]) => [[x0, y0], [x1, y1]]);
  const [xs, ys] = [0, 1].map((axis) => points.map((p) => Math.round(p[axis])));
  // The flight is 1000 wide and the line passes each side by 100. The jog is 8 percent of the
  // width, 80 either way, so 160 in all.
  expect([Math.min(...ys), Math.max(...ys), Math.max(...xs) - Math.min(...xs)]).toEqual([-600, 600, 160]);
});

test.each(STAIR_KINDS.flatMap((kind) => (['left', 'right'] as const).map((turn) => [kind, turn] as const)))('one steps onto each step of a %s stair turning %s from the one before', (kind, turn) => {
  const all = treadList(laid({ kind, turn, ...(kind === 'spiral' && SPIRAL_DEFAULTS) }), 1200);
  for (const [i, { poly }] of all.entries()) {
    const before = all[i - 1]?.poly ?? null;
    const { a, b, n } = frontEdge(poly, before, [0, 0]);
    // Measures from the front edge along its inward normal, allowing 1 mm for rounding.
    const beside = (ring: readonly Point[], side: number) => ring.every((p) => side * ((p[0] - a[0]) * n[0] + (p[1] - a[1]) * n[1]) >= -1);
    expect(polygonArea(poly)).toBeGreaterThan(0);
    expect(beside(poly, 1), `step ${i} lies behind its front edge`).toBe(true);
    if (before && kind !== 'l' && kind !== 'u') expect(beside(before, -1), `the one before ${i} lies before it`).toBe(true);
    // Rules out a wedge's narrow inner end being taken for the front.
    expect(Math.hypot(b[0] - a[0], b[1] - a[1])).toBeGreaterThan(400);
  }
});

test.each([[{ scale: 200 }, 'outline'], [{ scale: 100 }, 'simple'], [{ scale: 50 }, 'full'], [{}, 'scale-now'], [{ scale: 200, stairs: { detail: 'full' } }, 'full']] as const)('%j is drawn %s', (view, detail) =>
  expect(stairDetailFor(view)).toBe(detail));
