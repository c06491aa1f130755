/*
 * Checks the geometry of tiles and stretch ceilings on plain outlines, without opening a model.
 * Lines and grids are cut to rings, and films are divided into strips whose widths, seams and
 * corners are compared with worked figures.
 */
import { describe, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { clipSeg, segHitsBox, tileLines } from './ceiling-grid';
import { corners, stretchLayout, stretchSpecOf } from './stretch-ceilings';

const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

describe('tiles', () => {
  test('a line is cut at a hole, and a box is hit inside only', () => {
    expect(clipSeg([-100, 500], [1100, 500], [rect(0, 0, 1000, 1000), rect(400, 400, 600, 600)])).toEqual([[0, 500, 400, 500], [600, 500, 1000, 500]]);
    expect(segHitsBox([0, 0], [100, 100], 40, 40, 60, 60)).toBe(true);
    // The line runs along the box's edge at 40, but the box is drawn in by 0.01 before the test,
    // so touching is no hit.
    expect(segHitsBox([0, 40], [100, 40], 40, 40, 60, 60)).toBe(false);
  });

  test('they start at their origin and turn with it', () => {
    const grid = { pattern: '600x600', gridX: 100, gridY: 100, gridU: null, gridV: null, gridAngle: 0 };
    const xs = tileLines(grid, [rect(0, 0, 1500, 1000)]).filter(([x0, , x1]) => x0 === x1).map(([x]) => x);
    // From the origin at 100 in steps of 600; the next, 1900, is past the edge.
    expect(xs).toEqual([100, 700, 1300]);
    expect(tileLines({ ...grid, gridAngle: 90 }, [rect(0, 0, 1500, 1000)])).toHaveLength(5);
    // A width of 49 is just under the least tile of 50.
    expect(tileLines({ ...grid, pattern: 'custom', gridU: 49, gridV: 600 }, [rect(0, 0, 1500, 1000)])).toEqual([]);
  });
});

describe('stretch ceilings', () => {
  const spec = (filmWidth: number, dir?: 'u' | 'v') => ({ filmWidth, shrink: 0, barLength: 2500, drop: 30, angle: 0, dir });

  // Columns: name, size across the strips, strip widths, number of seams. Each seam is 4000 long,
  // so two give 8000.
  test.each<[string, number, number[], number]>([
    ['5 m of 2 m film', 5000, [2000, 2000, 1000], 2],
    ['6 m of 2 m film', 6000, [2000, 2000, 2000], 2],
    ['less than a strip', 1500, [1500], 0],
  ])('%s', (_, across, widths, seams) => {
    const { strips, seamLength } = stretchLayout(rect(0, 0, 4000, across), [], spec(2000, 'u'));
    expect(strips.map(({ width }) => width)).toEqual(widths);
    expect(seamLength).toBe(seams * 4000);
  });

  test('a seam stops at a column, and bars turn round it', () => {
    const column = rect(1000, 1900, 1200, 2100);
    // The seam at 2000 loses the column's width of 200, leaving 3800.
    expect(stretchLayout(rect(0, 0, 4000, 4000), [column], spec(2000, 'u'))).toMatchObject({ seamLength: 3800, inside: 4, outside: 4 });
    // Seven points, but the one at (2000, 0) lies on a straight edge and counts as neither kind.
    expect(corners([[0, 0], [2000, 0], [4000, 0], [4000, 2000], [2000, 2000], [2000, 4000], [0, 4000]])).toEqual({ inside: 5, outside: 1 });
  });

  test('settings that are no sizes give the usual ones', () => {
    // A film width of 0 gives way to the usual one, while a shrink of 0 is kept.
    expect(stretchSpecOf({ ceilingKind: 'stretch', filmWidth: 0, shrink: 0, direction: 'x' })).toMatchObject({ filmWidth: 3200, shrink: 0 });
    expect(stretchSpecOf({ ceilingKind: '' })).toBeNull();
  });
});
