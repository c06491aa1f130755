/*
 * Checks roof plans in two ways. Small outlines have heights and line counts that can be worked
 * out by hand; 150 generated buildings are tested for properties that any roof must have, namely
 * full cover, convex faces and a closed mesh. A plan takes one PlannedEdge per side, in the order
 * of the outline, where side i runs from corner i to the next. The choice of gable sides by
 * presetEdges is tested apart from that.
 */
import { describe, expect, test } from 'vitest';
import { polygonArea, turned, type Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { presetEdges } from './roof-edges';
import { heightAt, isConvex, ridgeLines } from './roof-geometry';
import { roofPlan, type PlannedEdge } from './roof-plan';
import { roofMesh } from './roof-solid';

/**
 * Runs anticlockwise from the origin, so sides 0 and 2 have length w, and sides 1 and 3 length h.
 */
const rect = (w: number, h: number): Point[] => [[0, 0], [w, 0], [w, h], [0, h]];
const pitched = (slope = 1, overhang = 0): PlannedEdge => ({ bands: [{ to: Infinity, slope }], overhang });
const gable = (overhang = 0): PlannedEdge => ({ bands: null, overhang });
const area = (faces: readonly { poly: Point[] }[]) => faces.reduce((sum, { poly }) => sum + polygonArea(poly), 0);

describe('the plan of a roof', () => {
  test('a hip roof has its ridge over the middle, half as high as it is wide', () => {
    const plan = roofPlan(rect(10_000, 6000), Array(4).fill(pitched()), 0, 1)!;
    expect(plan.faces).toHaveLength(4);
    // Four hips and the ridge.
    expect(ridgeLines(plan.faces)).toHaveLength(5);
    expect(heightAt(plan, [5000, 3000])).toBeCloseTo(3000, 6);
    // The nearest side is the short one, 1000 away, and at a slope of 1 that gives a height of
    // 1000.
    expect(heightAt(plan, [1000, 3000])).toBeCloseTo(1000, 6);
    expect(heightAt(plan, [11_000, 3000])).toBeUndefined();
  });

  test('gables carry the ridge to the end, and an overhang hangs below the eaves', () => {
    const plan = roofPlan(rect(10_000, 6000), [pitched(0.5, 400), gable(200), pitched(0.5, 400), gable(200)], 400, 0.5)!;
    expect(plan.faces).toHaveLength(2);
    // The ridge runs past both gables by their overhang of 200.
    expect(ridgeLines(plan.faces).map((line) => line.map(Math.round))).toEqual([[-200, 3000, 10_200, 3000]]);
    expect(heightAt(plan, [5000, 0.001])).toBeCloseTo(0, 2);
    // Outside the wall the slope goes on downwards: 399 * 0.5 is 199.5 below the eaves.
    expect(heightAt(plan, [5000, -399])).toBeCloseTo(-199.5, 2);
    expect(heightAt(plan, [-100, 3000])).toBeCloseTo(1500, 2);
  });

  test('a break in the slope lies at its height all round', () => {
    // The limit of a band is a height: at slope 2 the 2000 is reached 1000 in from the side. The
    // middle lies 3000 further in and gains 0.5 * 3000, which makes 3500.
    const mansard: PlannedEdge = { bands: [{ to: 2000, slope: 2 }, { to: Infinity, slope: 0.5 }], overhang: 0 };
    const plan = roofPlan(rect(10_000, 8000), Array(4).fill(mansard), 0, 2)!;
    expect(plan.faces).toHaveLength(8);
    expect(heightAt(plan, [5000, 1000])).toBeCloseTo(2000, 6);
    expect(heightAt(plan, [5000, 4000])).toBeCloseTo(2000 + 0.5 * 3000, 6);
  });

  test('a ridge stays one line where the faces beside it meet at other places', () => {
    const outline: Point[] = [[0, 0], [12_000, 0], [12_000, 7000], [7000, 7000], [7000, 11_000], [0, 11_000]];
    const plan = roofPlan(outline, outline.map((_, i) => (i === 1 ? gable() : pitched(i ? 0.5 : 1))), 0, 0.5)!;
    // three hips, the valley, the ridges of both wings and the hip that joins them
    expect(ridgeLines(plan.faces)).toHaveLength(7);
  });

  test('gables all round make no roof', () => expect(roofPlan(rect(1000, 1000), Array(4).fill(gable()), 0, 1)).toBeNull());

  test('any building is covered once, without gaps', () => {
    // A fixed seed, so that a failing building turns up again; its outline is given as the
    // message.
    const random = randomFrom(7);
    for (let round = 0; round < 150; round++) {
      const outline = randomBuilding(random);
      const slopes = outline.map(() => (random() < 0.3 ? 0.6 : 0.4));
      // Every third round mixes slopes of 0.6 and 0.4, while the others use 0.5 all round.
      const plan = roofPlan(outline, slopes.map((slope) => pitched(round % 3 ? 0.5 : slope, 300)), 300, 0.5);
      if (!plan) throw new Error(`no roof over ${JSON.stringify(outline)}`);
      const whole = polygonArea(plan.eave);
      const where = JSON.stringify(outline);
      // A gap makes the sum too small and an overlap too large, measured against the outline with
      // its overhang.
      expect(Math.abs(area(plan.pieces) - whole) / whole, where).toBeLessThan(1e-4);
      expect(Math.abs(area(plan.faces) - whole) / whole, where).toBeLessThan(1e-4);
      for (const { poly } of plan.faces) expect(isConvex(poly), where).toBe(true);
      expect(openEdges(roofMesh(plan, 250).indices), where).toBe(0);
    }
  });
});

// The last column lists the sides that end a wing. For the L these are side 1, at x = 12000, and
// side 4, at y = 10000.
test.each([
  ['an L', [[0, 0], [12_000, 0], [12_000, 5000], [6000, 5000], [6000, 10_000], [0, 10_000]], [1, 4]],
  ['a T', [[0, 0], [14_000, 0], [14_000, 6000], [9000, 6000], [9000, 11_000], [5000, 11_000], [5000, 6000], [0, 6000]], [1, 4, 7]],
  ['a U', [[0, 0], [14_000, 0], [14_000, 9000], [10_000, 9000], [10_000, 4000], [4000, 4000], [4000, 9000], [0, 9000]], [2, 6]],
] as [string, Point[], number[]][])('gables on the short sides end the wings of %s, whichever way it runs', (_, outline, ends) => {
  const gablesOf = (each: Point[]) => [...presetEdges(each, [], 'gable-short')!.keys()].map((key) => Number(key.slice(1)));
  expect(gablesOf(outline)).toEqual(ends);
  // Reversing n corners turns side i into side n - 2 - i; the extra n keeps the remainder from
  // going negative. For the L, 1 and 4 become 3 and 0, hence the sorting.
  expect(gablesOf(outline.toReversed())).toEqual(ends.map((i) => (2 * outline.length - 2 - i) % outline.length).sort((a, b) => a - b));
});

/// How many edges of triangles have no partner that runs the other way.
function openEdges(indices: readonly number[]): number {
  // Adds 1 for an edge that runs from the lower to the higher index and takes 1 away for the other
  // way. In a closed mesh with consistent winding the sums are 0; what is left over is open.
  const open = new Map<string, number>();
  indices.forEach((a, i) => {
    // The third corner of a triangle joins back to its first.
    const b = indices[i % 3 === 2 ? i - 2 : i + 1];
    const [key, step] = a < b ? [`${a},${b}`, 1] : [`${b},${a}`, -1];
    open.set(key, (open.get(key) ?? 0) + step);
  });
  return [...open.values()].filter(Boolean).length;
}

/// A house of a main part with wings at its sides, turned anyhow. Many of its edges line up or are equally long.
function randomBuilding(random: () => number): Point[] {
  // Multiples of 500 up to 4000; so coarse a grid is what makes edges line up or match in length.
  const step = () => 500 * Math.ceil(random() * 8);
  const [w, h] = [16_000 + step(), 8000 + step()];
  const points: Point[] = [];
  // Adds the start of a side and, for about two in three, a wing or a recess. The end is left to
  // the next side, so no corner comes twice.
  const side = (a: Point, b: Point): void => {
    points.push(a);
    if (random() < 0.35) return;
    const long = Math.hypot(b[0] - a[0], b[1] - a[1]);
    const u: Point = [(b[0] - a[0]) / long, (b[1] - a[1]) / long];
    // A positive depth is a wing of up to 3000 outwards, a negative one a recess of up to 1500
    // inwards.
    const [from, deep] = [1000 + step() / 2, (random() < 0.5 ? 1 : -0.5) * (1000 + step() / 2)];
    // Stops at least 1000 before the next corner.
    const to = Math.min(long - 1000, from + 1500 + step() / 2);
    // s runs along the side; out is to its right, which is outwards on an anticlockwise outline.
    const at = (s: number, out: number): Point => [a[0] + u[0] * s + u[1] * out, a[1] + u[1] * s - u[0] * out];
    points.push(at(from, 0), at(from, deep), at(to, deep), at(to, 0));
  };
  const corners = rect(w, h);
  corners.forEach((corner, i) => side(corner, corners[(i + 1) % 4]));
  const angle = random() < 0.5 ? 0 : random() * 6;
  return points.map((p) => turned(p, angle));
}
