/*
 * Runs the link without its interface: packages and requests are made, read back and refused, then
 * taken into a sample building and compared with what was changed there. The model tests share one
 * path: makePackage cleans the data, received marks conflicts in the book, takePackage turns both
 * into one operation, and the editor applies it. As the book lives in the model, it is read anew
 * after each change. Positions are metres on a national grid in the package and millimetres from
 * the link's origin in the model.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { changePlot, readPlot } from '../limits/plot';
import { changeRegion, readRegions, removeRegions } from '../terrain/regions';
import { readTerrain } from '../terrain/terrain';
import { diff, readBook, received, writeBook } from './book';
import { b64, cleanObject, decodeMesh, encodeMesh, fnv64, makePackage, packageText, readPackage, unb64 } from './package';
import { makeChange, readChange } from './change';
import { coordinatesOf, frameOf } from './frame';
import { readRoads } from './roads';
import { hereIn, wantedOf } from './standing';
import { takePackage } from './take-package';

// Fixed values, because a hash that differed between the applications would make unchanged objects
// look changed. The euro sign covers text beyond ASCII, where the result depends on how characters
// become bytes.
test.each([['', 'cbf29ce484222325'], ['abc', 'e71fa2190541574b'], ['€', '09868007b60c6251']])('the hash of "%s" is the same in both applications', (text, hash) => expect(fnv64(text)).toBe(hash));

test('bytes and meshes travel as text, and damaged ones are refused', () => {
  // 7 and 256 share no factor, so the pattern runs through all byte values.
  const bytes = Uint8Array.from({ length: 30_000 }, (_, i) => (i * 7) % 256);
  expect(unb64(b64(bytes))).toEqual(bytes);
  const mesh = encodeMesh([0, 0, 1.5, 10, 0, 2, 0, 10, 3], [0, 1, 2]);
  const { pos, idx } = decodeMesh(mesh);
  expect([[...pos], [...idx]]).toEqual([[0, 0, 1.5, 10, 0, 2, 0, 10, 3], [0, 1, 2]]);
  expect(decodeMesh({ n: 0, pos: '', idx: '' }).pos).toHaveLength(0);
  // In turn: a count of 2 for three points, text cut by one character, a triangle naming point 3
  // where the last is 2, and a coordinate that is no number.
  for (const bad of [{ ...mesh, n: 2 }, { ...mesh, pos: mesh.pos.slice(1) }, { ...mesh, idx: encodeMesh([], [0, 1, 3]).idx }, encodeMesh([0, 0, NaN], [])]) expect(() => decodeMesh(bad)).toThrow('sl.err.mesh');
  // The text is unreadable too, yet the error is about size: the count is checked before anything
  // is decoded.
  expect(() => decodeMesh({ n: 4, pos: '!', idx: '' }, { maxPoints: 3 })).toThrow('sl.err.toobig');
});

/// A slope of 100 × 100 m round the origin of a national grid.
const spec = (rev: number, lift = 0, more: unknown[] = []) => {
  const [x, y, z] = [350_000, 5_600_000, 120];
  const ring = (from: number, to: number) => [[x + from, y + from], [x + to, y + from], [x + to, y + to], [x + from, y + to]];
  // The corners lie at 116, 120, 124 and 120 m, and `lift` raises all four.
  const mesh = encodeMesh([x - 50, y - 50, z - 4 + lift, x + 50, y - 50, z + lift, x + 50, y + 50, z + 4 + lift, x - 50, y + 50, z + lift], [0, 1, 2, 0, 2, 3]);
  // The road ignores `lift`, so a lifted revision changes the ground alone.
  const road = encodeMesh([x - 40, y - 40, z, x - 30, y - 40, z, x - 30, y + 40, z], [0, 1, 2]);
  return {
    link: 'meadow-7', rev, from: 'ferrowen', units: 'm', origin: { x, y, z },
    objects: [
      { id: 'ground:main', kind: 'ground', owner: 'halvyn', name: 'Ground', data: { mesh } },
      { id: 'plot:1', kind: 'plot', name: 'Plot 7', data: { boundary: ring(-20, 20) } },
      { id: 'road:1', kind: 'road', name: 'Carriageway', data: { alignment: 'A1', road: 'Mill Lane', mesh: road } },
      ...more,
    ],
  } as const;
};
const lawn = { id: 'region:1', kind: 'region', name: 'Lawn', data: { use: 'lawn', depth: 0.2, boundary: [[350_005, 5_600_005], [350_015, 5_600_005], [350_015, 5_600_015]] } };

test('a package is cleaned, owned by the right application, and refused when it can be no other', () => {
  const pkg = makePackage(spec(1));
  // The ground claims 'halvyn' as its owner and the others name none; all three come out as the
  // sender's.
  expect(pkg.objects.map(({ owner }) => owner)).toEqual(['ferrowen', 'ferrowen', 'ferrowen']);
  expect(readPackage(packageText(pkg))).toEqual(pkg);
  // The part of the id before the colon has to be the kind.
  expect(() => cleanObject({ id: 'road:1', kind: 'ground' })).toThrow('sl.err.object');
  expect(() => makePackage({ ...spec(1), rev: 1.5 })).toThrow('sl.err.rev');
  expect(() => makePackage(spec(1, 0, [lawn, lawn]))).toThrow('sl.err.dup');
  expect(() => readPackage(packageText({ ...pkg, version: 2 }))).toThrow('sl.err.version');
  expect(() => readPackage('{')).toThrow('sl.err.format');
});

test('the site comes into the model at the link’s origin and follows the next revision as one step', async () => {
  const { editor, w } = await openBuilding([0]);
  // Book and writer are fetched for each package, since the one before has changed the model.
  const take = (given: ReturnType<typeof spec>) => editor.modelChange(takePackage(w(), readBook(w()), makePackage(given)).operation);
  take(spec(1, 0, [lawn]));
  const ground = readTerrain(w())!;
  // This model has no place on the map, so the origin becomes its zero: (349,950 − 350,000) m
  // gives −50,000 mm, and (116 − 120) m gives −4000 mm. The offset is in millimetres, while the
  // datum keeps the package's metres.
  expect([ground.pts.slice(0, 3), ground.datum, ground.offset, ground.unit]).toEqual([[-50_000, -50_000, -4000], 120, [350_000_000, 5_600_000_000], 'm']);
  expect(readPlot(w())!.points[0].map(Math.round)).toEqual([-20_000, -20_000]);
  expect([readRegions(w()).map(({ linkId, source }) => [linkId, source]), readRoads(w()).length, w().index.ofType('IFCGROUP').length]).toEqual([[['region:1', 'link']], 1, 1]);
  const book = readBook(w());
  expect([book.meta.link, book.meta.rev, book.rows.length]).toEqual(['meadow-7', 1, 4]);
  // A higher revision with the same content is no change.
  expect(diff(book, makePackage(spec(2, 0, [lawn])))).toMatchObject({ added: [], changed: [], removed: [] });

  // The ground is a metre higher and the lawn is left out.
  const next = makePackage(spec(2, 1));
  expect(diff(book, next)).toMatchObject({ added: [], changed: ['ground:main'], removed: ['region:1'], same: ['plot:1', 'road:1'] });
  take(spec(2, 1));
  // The same guid shows that the ground was changed in place and not replaced. Its first height
  // goes from −4000 to −3000.
  expect([readTerrain(w())!.guid, readTerrain(w())!.pts[2], readRegions(w())]).toEqual([ground.guid, -3000, []]);
  // what was removed there isn't told of again
  expect(diff(readBook(w()), next).removed).toEqual([]);
  // One undo brings back ground, lawn and book together. A book left at revision 2 would no longer
  // match the model.
  editor.undo();
  expect([readTerrain(w())!.pts[2], readRegions(w()).length, readBook(w()).meta.rev]).toEqual([-4000, 1, 1]);
});

test('a request is read with what may be asked for, and refused with anything else', () => {
  const asked = makeChange({ link: 'meadow-7', id: 'region:1', baseHash: 'ab', from: 'halvyn', set: { use: 'x'.repeat(60), depth: 0.3, boundary: [[0, 0], [1, 'a'], [1, 1]] } });
  // The use is cut from 60 to 40 characters, and the point with a letter is dropped, which leaves
  // three.
  expect(asked.set).toEqual({ use: 'x'.repeat(40), depth: 0.3, boundary: [[0, 0], [1, 1]] });
  // The time survives as well, because readChange hands it on as `now`.
  expect(readChange(JSON.stringify(asked))).toEqual(asked);
  // Each case spoils a valid request in one place and names the end of the expected error. A
  // ground can't be asked for at all, and a region not for its name.
  for (const [bad, why] of [
    [{ set: {} }, 'empty'], [{ set: { depth: true } }, 'value'], [{ set: { depth: NaN } }, 'value'], [{ set: { name: 'a' } }, 'notallowed'],
    [{ id: 'ground:1', set: { mesh: 1 } }, 'notallowed'], [{ link: 'a b' }, 'link'], [{ from: 'me' }, 'from'], [{ version: 2 }, 'version'], [{ format: '' }, 'format'],
  ] as const) expect(() => readChange({ ...asked, ...bad })).toThrow(`sl.err.${why}`);
  expect(() => readChange('{')).toThrow('sl.err.format');
});

test('what was changed on both sides waits for a person, who keeps it and asks the other side for it', async () => {
  const { editor, w } = await openBuilding([0]);
  editor.modelChange(takePackage(w(), readBook(w()), makePackage(spec(1, 0, [lawn]))).operation);
  const frame = () => frameOf(w(), coordinatesOf(readBook(w())));
  const here = () => hereIn(w(), frame());
  // Only compares; nothing is written to the model until takePackage runs.
  const seen = (pkg: ReturnType<typeof makePackage>) => received(readBook(w()), pkg, here());
  const states = (book: ReturnType<typeof readBook>) => Object.fromEntries(book.rows.map(({ id, state }) => [id, state]));

  // Moves the upper edge from 20,000 to 23,000 mm and leaves the lower one.
  const outline = readPlot(w())!.points.map(([x, y]): [number, number] => [x, y > 0 ? y + 3000 : y]);
  editor.modelChange(changePlot({ points: outline }));
  const moved = spec(2, 1, [lawn]);
  // only the ground is news: nothing is in conflict
  expect(states(seen(makePackage(moved)))).toMatchObject({ 'plot:1': 'taken', 'ground:main': 'taken' });

  // There the same edge went to 25 m from the origin, against 23 m here.
  const plot = { id: 'plot:1', kind: 'plot', name: 'Plot 7', data: { boundary: [[349_980, 5_599_980], [350_020, 5_599_980], [350_020, 5_600_025], [349_980, 5_600_025]] } };
  const both = makePackage({ ...moved, objects: makePackage(moved).objects.map((each) => (each.id === 'plot:1' ? plot : each)) });
  const book = seen(both);
  expect(states(book)).toMatchObject({ 'plot:1': 'conflict', 'region:1': 'taken' });
  // All of the package is taken except the plot, which the person keeps.
  editor.modelChange(takePackage(w(), book, both, { ours: new Set(['plot:1']) }).operation);
  expect([readPlot(w())!.points[2].map(Math.round), readTerrain(w())!.pts[2]]).toEqual([[20_000, 23_000], -3000]);

  // what was kept can be asked for, against the plot as it is there now
  const row = readBook(w()).rows.find(({ id }) => id === 'plot:1')!;
  // The row holds the hash of their new plot although ours was kept, so a request is based on what
  // the other side has now.
  expect([row.state, row.hash]).toEqual(['taken', both.objects[1].hash]);
  const set = wantedOf(w(), row, here(), frame())!;
  // Back in package coordinates: 23,000 mm is 23 m, added to 5,600,000.
  expect(set).toEqual({ boundary: [[349_980, 5_599_980], [350_020, 5_599_980], [350_020, 5_600_023], [349_980, 5_600_023]] });
  const at = '2026-02-01T10:00:00.000Z';
  // Marks the row as asked by hand, as ask() does in the application.
  const rows = readBook(w()).rows.map((each) => (each.id === 'plot:1' ? { ...each, asked: at } : each));
  editor.modelChange(writeBook({ ...readBook(w()), rows }));

  // refused, it is in conflict again; accepted, both sides agree
  const answer = (said: 'accepted' | 'refused', given: unknown) => makePackage({ ...moved, rev: 3, objects: makePackage(moved).objects.map((each) => (each.id === 'plot:1' ? given : each)), replies: [{ id: 'plot:1', at, answer: said, note: 'The lane needs it.' }] });
  expect(seen(answer('refused', plot)).rows.find(({ id }) => id === 'plot:1')).toMatchObject({ state: 'conflict', refusal: 'The lane needs it.' });
  // The other side sends exactly the outline that was asked for.
  const agreed = answer('accepted', { ...plot, data: set });
  expect(states(seen(agreed))['plot:1']).toBe('taken');
  editor.modelChange(takePackage(w(), seen(agreed), agreed).operation);
  // Taking the accepted answer clears the request, and with both sides equal nothing is left to
  // ask for.
  expect(readBook(w()).rows.find(({ id }) => id === 'plot:1')).toMatchObject({ state: 'taken', asked: '' });
  expect(wantedOf(w(), readBook(w()).rows.find(({ id }) => id === 'plot:1')!, here(), frame())).toBeNull();
});

test('what was removed here comes back only when a person wants the other side’s', async () => {
  const { editor, w } = await openBuilding([0]);
  editor.modelChange(takePackage(w(), readBook(w()), makePackage(spec(1, 0, [lawn]))).operation);
  editor.modelChange(changeRegion(readRegions(w())[0].guid, { depth: 300 }));
  const frame = frameOf(w(), coordinatesOf(readBook(w())));
  const row = () => readBook(w()).rows.find(({ id }) => id === 'region:1')!;
  // Only the depth differs from what was taken, so it alone is asked for: 300 mm is 0.3 in the
  // package's metres.
  expect(wantedOf(w(), row(), hereIn(w(), frame), frame)).toEqual({ depth: 0.3 });
  editor.modelChange(removeRegions([readRegions(w())[0].guid]));
  // A removed region has no values left to ask for.
  expect(wantedOf(w(), row(), hereIn(w(), frame), frame)).toBeNull();
  // The lawn becomes sand there after it was removed here, so both sides have changed it.
  const sand = makePackage(spec(2, 0, [{ ...lawn, data: { ...lawn.data, use: 'sand' } }]));
  const book = received(readBook(w()), sand, hereIn(w(), frame));
  expect(book.rows.filter(({ state }) => state === 'conflict').map(({ id }) => id)).toEqual(['region:1']);
  editor.modelChange(takePackage(w(), book, sand, { ours: new Set(['region:1']) }).operation);
  expect(readRegions(w())).toEqual([]);
  // Back to the state before the package, so that the same conflict can be settled the other way.
  editor.undo();
  // Without `ours` a conflict goes to the other side, and the region returns as sand.
  editor.modelChange(takePackage(w(), book, sand).operation);
  expect(readRegions(w()).map(({ kind }) => kind)).toEqual(['sand']);
});
