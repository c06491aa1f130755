/*
 * Checks how boards are repeated into a panel: the cleaning of options, how many boards fit a
 * given size, and the finished panel with its files. Sizes and places are written out as plain
 * numbers, so they depend on the defaults for slots, rails and tabs and on the default board of 50
 * by 40 mm.
 */
import { expect, test } from 'vitest';
import { areaOf, type Point } from '../geometry/plane';
import { Board } from '../board/board';
import { exampleEnclosureBoard } from '../body/example';
import { panelEnts } from '../drawing/ents';
import { compareFab } from './compare';
import { cleanPanel, fitPanel, makePanel, PANEL_DEFAULTS, panelFiles } from './panel';

test('panel options are taken within their ranges', () => {
  // '3.4' becomes 3 and an empty gap silently takes its default, while 0 rows and a list for the
  // slot take theirs and are reported.
  expect(cleanPanel({ cols: '3.4', rows: 0, rails: 'left', method: 'score', gap: '', slot: [] })).toEqual({
    opts: { ...PANEL_DEFAULTS, cols: 3, method: 'score' }, problems: [{ code: 'panel.value', key: 'rows' }, { code: 'panel.value', key: 'slot' }],
  });
});

test.each<[object, [number, number], [number, number]]>([
  [{}, [200, 200], [3, 4]],
  [{ method: 'score' }, [200, 200], [4, 4]],
  [{ rails: 'all' }, [200, 200], [3, 4]],
  [{}, [49, 200], [0, 4]],
  [{ rails: 'none' }, [1e5, 1e5], [50, 50]], // a panel takes no more
])('with %o, %o mm hold %o boards', (options, [w, h], [cols, rows]) => {
  // With tabs, three boards and two slots of 2 mm take 154 mm, and a fourth would need 206. Scored
  // boards touch, so four fill the 200 exactly.
  expect(fitPanel(new Board(), w, h, options)).toEqual({ cols, rows, count: cols * rows });
});

/**
 * Forty points, 9 degrees apart, on a circle of radius 20 about 25,20; its box is 40 by 40 and
 * starts at x 5, not at 0.
 */
const round = Array.from({ length: 40 }, (_, i): Point => [25 + 20 * Math.cos((i * Math.PI) / 20), 20 + 20 * Math.sin((i * Math.PI) / 20)]);

test.each<[string, object, Point[] | null, [number, number]]>([
  ['with tabs', {}, null, [122, 96]],
  ['scored', { method: 'score', cols: 3, rails: 'all' }, null, [190, 90]],
  ['without rails', { rails: 'none', rows: 1 }, null, [122, 40]],
  ['of round boards', { rails: 'all' }, round, [96, 96]],
])('a panel %s holds together and its files are whole', (_, options, outline, size) => {
  const board = exampleEnclosureBoard();
  if (outline) board.outline = outline;
  // The zone reaches far past the board, so its copper has to be cut off at each board's edge.
  board.zones.push({ net: 'GND', layer: 'F.Cu', poly: [[-9, -9], [99, -9], [99, 99], [-9, 99]], clearance: 0.3 });
  const made = makePanel(board, options);
  const [x0, y0, x1, y1] = made.panel.extent();
  expect([x0, y0, x1, y1].map((value) => Math.round(value * 1000) / 1000)).toEqual([0, 0, ...size]);
  expect(made.problems).toEqual([]);
  const { files } = panelFiles(made);
  expect(compareFab(made.panel, files)).toMatchObject({ ok: true });
  expect(Object.keys(files).filter((name) => /Scores|Slots/.test(name))).toHaveLength(1);
  expect(new Set(panelEnts(made).map(({ layer }) => layer))).toEqual(new Set(['PCB-PANEL']));
});

test('tabs are as wide as asked, with a row of holes on each board', () => {
  const { panel, routes, instances } = makePanel(new Board(), { cols: 2, rows: 1, rails: 'none', tabsPerEdge: 1 });
  // The second board starts at 52: 50 for the first and 2 for the slot. The slots' ends are round
  // with a radius of 1, so paths ending at 17.5 and 22.5 leave 18.5 to 21.5 standing.
  expect(instances.map(({ outline }) => outline[0])).toEqual([[0, 0], [52, 0]]);
  // one slot between the boards, of 2 mm, with a tab of 3 mm in the middle of 40
  expect(routes.map((pts) => pts.map(([x, y]) => [x, y]))).toEqual([[[51, -1], [51, 17.5]], [[51, 22.5], [51, 41]]]);
  // Four holes 0.8 apart, centred on 20, sit on each board's own edge; the second edge is listed
  // from the top down.
  expect(panel.holes.map(({ x, y, drill }) => [x, Math.round(y * 10) / 10, drill])).toEqual([
    ...[18.8, 19.6, 20.4, 21.2].map((y) => [50, y, 0.5]), ...[21.2, 20.4, 19.6, 18.8].map((y) => [52, y, 0.5]),
  ]);
  // both boards and the tab, whose ends are the round ends of the slots
  expect(Math.abs(areaOf(panel.outline))).toBeCloseTo(2 * 2000 + 2 * 3 + (4 - Math.PI), 0);
});
