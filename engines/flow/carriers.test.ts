/*
 * Runs the cable and air functions on small inputs whose results can be worked out by hand. Routes
 * go straight into the cutting list, so a wrong way shows up there as a wrong length or note. The
 * fill and air checks sit often at a limit, such as an empty conduit, a tray filled to its exact
 * width or a point on a room's edge.
 */
import { expect, test } from 'vitest';
import { airNeed, conduitFill, insideRoom, routeCables, scheduleRows, terminalsIn, trayFill, type Cable } from '.';

const cable = (tag: string, more: Partial<Cable> = {}): Cable => ({ tag, odMm: 20, from: 'board', to: 'pump', ...more });

test('cables take the shortest way, and are cut with slack and ends', () => {
  const seg = (id: string, a: string, b: string, length: number) => ({ id, a, b, length, run: id });
  const graph = { segs: [seg('direct', 'A', 'C', 25), seg('one', 'A', 'B', 12), seg('two', 'B', 'C', 8), seg('far', 'X', 'Y', 1)], nodeOf: new Map([['board', 'A'], ['pump', 'C'], ['island', 'X']]) };
  const cables = [cable('a'), cable('b', { to: 'island' }), cable('c', { to: 'nowhere' }), cable('d', { to: 'nowhere', fixedRuns: ['direct'] })];
  const rows = scheduleRows(cables, routeCables(graph, cables));
  // By B the way is 12 + 8 = 20 m, shorter than the direct 25 m, and 20 × 1.1 + 2 = 24. The last
  // cable has a fixed run, so its unknown end doesn't matter: 25 × 1.1 + 2 = 29.5.
  expect(rows.map(({ lengthM, carriers, note }) => [lengthM, carriers, note])).toEqual([[24, 'one two', ''], [0, '', 'no continuous route'], [0, '', 'end not on a carrier'], [29.5, 'direct', '']]);
});

test('carriers say how full they are', () => {
  // 3 cables of 6 mm in a 20.9 mm conduit: 84.8 of 343 mm²
  expect(conduitFill({ idMm: 20.9, cables: [cable('a', { odMm: 6, n: 3 })] })).toMatchObject({ count: 3, limitPct: 40, ok: true, pct: expect.closeTo(24.7, 1) as number });
  expect(conduitFill({ idMm: 20.9, cables: [cable('a', { odMm: 21 })] })).toMatchObject({ ok: false, tooWide: true });
  // Without a bore the percentage is 0 in both cases; the second fails because its cable is wider
  // than the conduit.
  expect([conduitFill({ idMm: 0, cables: [] }).ok, conduitFill({ idMm: 0, cables: [cable('a')] }).ok]).toEqual([true, false]);
  expect(trayFill({ widthMm: 80, depthMm: 50, mode: 'layer', cables: [cable('a'), cable('b'), cable('c', { n: 2 })] })).toMatchObject({ sumOdMm: 80, ok: true });
});

test('rooms need air by their volume or their people', () => {
  expect(airNeed({ areaM2: 20, volumeM3: 50, people: 0 }, { mode: 'ach', ach: 2 }).lps).toBeCloseTo(27.8, 1);
  expect(airNeed({ areaM2: 30, volumeM3: 0, people: 0 }, { mode: 'people', areaPerPersonM2: 10, perPersonLps: 10, perM2Lps: 1 }).lps).toBe(60);
  const room = { id: 'r', level: 1, areaM2: 1, volumeM3: 1, people: 0, poly: [[0, 0], [1000, 0], [1000, 1000], [0, 1000]] as [number, number][] };
  expect(insideRoom([1000, 500], room.poly)).toBe(true);
  const terminal = (id: string, x: number, system: string, level = 1) => ({ id, p: [x, 500] as [number, number], level, lps: 10, system });
  // The return terminal adds to neither sum and isn't outside either; the one on level 2 is
  // outside despite its matching position.
  const { rooms, outside } = terminalsIn([room], [terminal('a', 500, 'supply'), terminal('b', 500, 'return'), terminal('c', 500, 'supply', 2), terminal('d', 500, 'exhaust')]);
  expect([rooms.get('r'), outside]).toEqual([{ supply: 10, exhaust: 10, ids: ['a', 'd'] }, ['c']]);
});
