/*
 * Checks the pane geometry by worked cases: panes and gaps against the whole area, layouts
 * recognised again from their corners, and stored values brought into range.
 */
import { expect, test } from 'vitest';
import { cleanPanes, cornersOf, dividers, GAP, LAYOUTS, layoutFromCorners, paneRects } from './panes';

test.each(LAYOUTS)('the panes of "%s" and their gaps fill the area', (layout) => {
  const rects = paneRects(layout, 0.3, 0.6, 1000, 500);
  const area = rects.reduce((sum, { w, h }) => sum + w * h, 0);
  const gaps = dividers(layout, 0.3, 0.6, 1000, 500).reduce((sum, { len }) => sum + len * GAP, 0);
  // where two dividers cross or meet, their gaps share a little square
  expect(Math.abs(area + gaps - 500_000)).toBeLessThanOrEqual(GAP * GAP);
  // In 2 by 2 pixels the split lands at 1 and half a gap is 2, so a left pane would be -1 wide
  // without the floor of 1.
  expect(paneRects(layout, 0.3, 0.6, 2, 2).every(({ w, h }) => w >= 1 && h >= 1)).toBe(true);
});

test('corners are recognised in any order, and only when they fit', () => {
  const corners = cornersOf('4', 0.3, 0.6);
  const mixed = [corners[2], corners[0], corners[3], corners[1]];
  // `order` gives for each pane of the layout its index in the given list: pane 0 was put at 1,
  // pane 1 at 3.
  expect(layoutFromCorners(mixed)).toEqual({ layout: '4', fx: 0.3, fy: 0.6, order: [1, 3, 0, 2] });
  // Only the first entry moves, and its x1 sets the split: 0.305 is within 0.01 of the others'
  // 0.3, 0.32 is not.
  const moved = (by: number) => mixed.map((each, at) => (at ? each : { ...each, x1: each.x1 + by }));
  expect(layoutFromCorners(moved(0.005))?.layout).toBe('4');
  expect(layoutFromCorners(moved(0.02))).toBeNull();
  expect(layoutFromCorners(cornersOf('2h', 0.5, 0.4))).toMatchObject({ layout: '2h', fx: 0.5 });
  expect([layoutFromCorners([corners[0]]), layoutFromCorners([corners[0], { ...corners[1], x1: corners[1].x0 }])]).toEqual([null, null]);
});

test('a stored pane set is made safe', () => {
  const view = { cx: 1, cy: 2, h: 3, tw: 0, sheet: 'A'.repeat(300) };
  // '3l' has three panes, so active 4 falls back to 0 and the fourth view is cut off.
  const set = cleanPanes({ layout: '3l', fx: 'x', fy: 5, active: 4, list: [view, { ...view, tw: 150 }, { ...view, h: 0 }, view] });
  expect(set).toMatchObject({ layout: '3l', fx: 0.5, active: 0 });
  expect(set!.fy).toBeLessThan(1);
  expect(set!.list).toEqual([{ cx: 1, cy: 2, h: 3, sheet: 'A'.repeat(255) }, { cx: 1, cy: 2, h: 3, sheet: 'A'.repeat(255) }, null]);
  expect([cleanPanes({ layout: 'single' }), cleanPanes({ layout: '9' }), cleanPanes(null)]).toEqual([null, null, null]);
});
