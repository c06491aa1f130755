/*
 * Checks how a set of drawings is laid out with small made-up cells and walls, so that the
 * expected scales, sheet numbers and cut positions can be worked out by hand. Cells draw nothing,
 * because layout reads only their bounds. The layouts share one room in mm of paper, while bounds
 * and walls are in mm of the building.
 */
import { expect, it } from 'vitest';
import type { DrawingCell } from './compose';
import { coverOf, layOut, numbered, sectionCuts } from './drawing-set';

const cell = (w: number, h: number, more: Partial<DrawingCell> = {}): DrawingCell => ({ title: '', bounds: { x0: 0, y0: 0, x1: w, y1: h }, draw: () => [], ...more });
const view = (ref: string, w: number, h: number) => ({ kind: 'elevation', ref, cell: cell(w, h) });
const A3 = [10, 10, 350, 287] as const;

// At 1:50 the first two would be 300 mm high in a room of 277, so the whole kind goes to 1:100.
// There a and b take 120 mm each, and c with its 250 no longer fits beside them.
it('gives all views of a kind one scale, and as few sheets as hold them', () => {
  const sheets = layOut('elevations', [view('a', 12_000, 15_000), view('b', 12_000, 15_000), view('c', 25_000, 15_000)], A3, 'mm', 50);
  expect(sheets.map(({ views }) => views.map(({ ref, ratio }) => `${ref} ${ratio}`))).toEqual([['a 100', 'b 100'], ['c 100']]);
  // a small house is drawn no larger than plans are
  expect(layOut('elevations', [view('a', 3000, 3000)], A3, 'mm', 50)[0].views[0].ratio).toBe(50);
});

// At 1:50 each view is 280 by 180 mm, too large to share a sheet, so two numbers are needed.
it('numbers sheets by their kind and passes over numbers that are taken', () => {
  const made = layOut('elevations', [view('a', 14_000, 9000), view('b', 14_000, 9000)], A3, 'mm', 50);
  expect(numbered(made, ['A-201']).map(({ number }) => number)).toEqual(['A-202', 'A-203']);
});

it('cuts through the stair and beside the walls', () => {
  const wall = (id: number, ax: number, ay: number, bx: number, by: number) => ({ id, a: [ax, ay] as [number, number], b: [bx, by] as [number, number], t: 200, bulge: 0 });
  const walls = [wall(1, 0, 0, 10_000, 0), wall(2, 10_000, 0, 10_000, 8000), wall(3, 10_000, 8000, 0, 8000), wall(4, 0, 8000, 0, 0), wall(5, 0, 4000, 10_000, 4000)];
  const [along, across] = sectionCuts('level', { walls, openings: [], stairs: [{ x0: 6000, x1: 7000, y0: 1000, y1: 3800 }] }, 1350);
  expect(along.a[1]).toBe(along.b[1]);
  // Wall 5 runs along y = 4000, and a cut within 350 mm of its axis (half its thickness plus 250)
  // loses worth.
  expect(Math.abs(along.a[1] - 4000)).toBeGreaterThan(300);
  expect(across.a[0]).toBeGreaterThan(6100);
  expect(across.a[0]).toBeLessThan(6900);
  expect([across.a[1] < 0, across.b[1] > 8000]).toEqual([true, true]);
  expect(sectionCuts('level', { walls: [], openings: [], stairs: [] }, 1350)).toEqual([]);
});

it('leaves the list of drawings its room on the cover, however long it is', () => {
  for (const sheets of [4, 40]) {
    const { views, marks } = coverOf(A3, cell(10_000, 10_000), sheets);
    const [{ y, ratio }] = views;
    // A view is placed by its centre, so this is its lower edge, which must clear the top of the
    // list.
    expect(y - 5000 / ratio).toBeGreaterThan(marks![1].y!);
    expect(marks![1].x).toBeGreaterThan(A3[0]);
  }
});

it('packs details at scales of their own', () => {
  const detail = (ref: string, size: number, ratio: number) => ({ ...view(ref, size, size), kind: 'drafting', ratio });
  const sheets = layOut('details', [detail('a', 500, 5), detail('b', 1000, 10), detail('c', 1000, 5), detail('d', 5000, 5)], A3, 'mm', 50);
  // At its own 1:5, c is 200 mm wide and finds no room beside two details of 100. At 1:5, d would
  // be 1000 mm, more than a sheet, so it is drawn smaller.
  expect(sheets.map(({ views }) => views.map(({ ref, ratio }) => `${ref} ${ratio}`))).toEqual([['a 5', 'b 10'], ['c 5'], ['d 25']]);
});
