/*
 * Checks the way of a shape from another application into the model: the form in which its body is
 * written, when an element still counts as built as sent, and how the book of links takes in,
 * compares and settles what came back. Each test opens the sample house anew and works on wallA,
 * element 30, or wallB, element 35. Operations run on the handle, and w() makes a new writer for
 * each reading. What travels between the applications goes through a store in memory.
 */
import { expect, test } from 'vitest';
import { loadBooleanKernel } from '../../../base/boolean-kernel';
import { type Mesh, meshStats } from '../../../formats/partlink/mesh';
import { cleanSolid } from '../../../formats/partlink/solid';
import { makeUpdate, VERSION } from '../../../formats/partlink/update';
import type { PartKind, PartStore } from '../../../shell/files/part-links';
import * as W from '../../ifc/engine';
import { setBooleanKernel } from '../../ifc/geometry/booleans';
import { guid, HOUSE, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { changedPart, linkFor, packPart, readBook, sendPart, settle, takeUpdates } from './part-book';
import { bodyForm, builtAsSent, meshOfElement, replaceBodyOp } from './part-ops';

const WALL = guid('wallA');

/// The store that the applications share, in memory: only what JSON can say survives.
function store(): PartStore {
  const kept = new Map<string, string>();
  // The space parts kind from key: "update other" is cut after 7 characters by keys() and gives
  // "other".
  const at = (kind: PartKind, key: string) => `${kind} ${key}`;
  return {
    put: async (kind, key, value) => void kept.set(at(kind, key), JSON.stringify(value)),
    // A missing entry becomes the text null, and so the value null.
    get: async (kind, key) => JSON.parse(kept.get(at(kind, key)) ?? 'null'),
    delete: async (kind, key) => void kept.delete(at(kind, key)),
    keys: async (kind) => [...kept.keys()].filter((key) => key.startsWith(`${kind} `)).map((key) => key.slice(kind.length + 1)),
    async take(kind, key, known) {
      // Deletes if the entry still reads as the caller knows it, and tells whether it did. Texts
      // are compared, so the order of properties counts. Nothing can come between comparing and
      // deleting, as there is no await.
      return kept.get(at(kind, key)) === JSON.stringify(known) && kept.delete(at(kind, key));
    },
  };
}

async function model() {
  const opened = await openIfc(HOUSE);
  const handle = { W, ...opened };
  return { ...opened, handle, w: () => new ModelWriter(W, opened.api, opened.mid) };
}

/**
 * Lengths are in millimetres here, while the file written below has metres.
 */
const frame = { origin: [0, 0, 0], n: [0, 0, 1], x: [1, 0, 0], depth: 3000 };
const block = { ...frame, op: 'base', outer: [[0, 0], [4000, 0], [4000, 200], [0, 200]], holes: [] };
/**
 * The hole runs through the full height, in the middle of the 200, with 50 left on both sides.
 */
const pipe = { ...frame, op: 'cut', circle: { c: [1000, 100], r: 50 } };
/**
 * Stretches the third coordinate of each point: with k at 1.5, a top at 3000 goes to 4500 and a
 * bottom at 0 stays.
 */
const box = ({ positions, indices }: Mesh, k: number): Mesh => ({ positions: positions.map((value, i) => (i % 3 === 2 ? value * k : value)), indices });

test('an exact shape is written as it came, in the units of the file', async () => {
  setBooleanKernel(await loadBooleanKernel());
  const { api, mid, handle, w } = await model();
  const solid = cleanSolid({ kind: 'csg', steps: [block, pipe] })!;
  const mesh = meshOfElement(w(), 30);
  // replaceBodyOp gives back an operation; the model changes when that is called with the handle.
  replaceBodyOp(WALL, mesh, { link: 'a', rev: 2, app: 'Yosquin' }, bodyForm({ solid, mesh }))(handle);
  const text = savedText({ api, mid });
  expect(text).toMatch(/IFCBOOLEANRESULT\(\.DIFFERENCE\.,#\d+,#\d+\)/);
  // The radius of 50 mm has become 0.05.
  expect(text).toMatch(/IFCCIRCLEPROFILEDEF\(\.AREA\.,\$,#\d+,0\.05\)/);
  expect(text).toMatch(/IFCSHAPEREPRESENTATION\(#\d+,'Body','CSG',/);
  expect(text).toMatch(/IFCSTYLEDITEM\(#\d+,\(#38\),\$\)/); // its colour
  const { volume } = meshStats(meshOfElement(w(), 30));
  const round = Math.PI * 50 ** 2;
  // Volume over height is the area of the section: 800000 less about 7854 for the hole. The error
  // is measured against the hole, so about 393 is allowed for its facets, and a hole left out
  // would give 1 and fail.
  expect(Math.abs(volume / 3000 - (4000 * 200 - round)) / round).toBeLessThan(0.05);
});

// The last row has no solid, so its form has to be found from the mesh alone.
test.each([
  ['a solid of one step', cleanSolid({ kind: 'csg', steps: [block] }), 'prism'],
  ['one of two', cleanSolid({ kind: 'csg', steps: [block, pipe] }), 'csg'],
  ['a mesh that is a prism', null, 'prism'],
])('%s is written as %s', async (_, solid, as) => {
  const { w } = await model();
  expect(bodyForm({ solid, mesh: meshOfElement(w(), 30) }).as).toBe(as);
});

test('an element whose body has no name does not keep its old one', async () => {
  // The dollar sign is an unset value in IFC. Before a comma it has no special meaning in a
  // JavaScript replacement, either.
  const { api, mid } = await openIfc(HOUSE.replace("IFCSHAPEREPRESENTATION(#3,'Body','SweptSolid',(#31))", "IFCSHAPEREPRESENTATION(#3,$,'SweptSolid',(#31))"));
  const w = () => new ModelWriter(W, api, mid);
  const higher = box(meshOfElement(w(), 35), 2);
  replaceBodyOp(guid('wallB'), higher, { link: 'a', rev: 1, app: 'Wexlan' }, bodyForm({ solid: null, mesh: higher }))({ W, api, mid });
  expect(builtAsSent(w(), guid('wallB'), higher)).toBe(true);
});

// At a height of 3000 these are 0, 0.3 and 18 mm more; the tolerance lies between the last two.
test.each([[1, true], [1.0001, true], [1.006, false]])('an element that is %s times as high as what was sent: %s', async (k, same) => {
  const { w } = await model();
  expect(builtAsSent(w(), WALL, box(meshOfElement(w(), 30), k))).toBe(same);
});

test('what came back waits for an answer, and the next one is told from it', async () => {
  const { w, handle } = await model();
  const posts = store();
  // Keys of the messages that takeUpdates reports, in their order.
  const told: string[] = [];
  const take = () => takeUpdates(posts, w(), ({ key }) => told.push(key));
  const link = await linkFor(posts, w(), WALL);
  const part = packPart(w(), 30, { link, name: 'A', ifcClass: 'IfcWall', file: 'a.ifc' });
  await sendPart(posts, w(), part);
  const higher = box(meshOfElement(w(), 30), 1.5);
  await posts.put('update', link, makeUpdate({ link, rev: 1, mesh: higher, from: { app: 'Wexlan' } }));
  // Its link is in no record of this model's book, so it has to stay in the store through all that
  // follows.
  await posts.put('update', 'other', makeUpdate({ link: 'f'.repeat(32), rev: 1, mesh: higher }));
  await take();
  const record = (await readBook(posts, w())).get(link)!;
  expect([record.state, record.app, await posts.keys('update')]).toEqual(['changed', 'Wexlan', ['other']]);

  // the same element sent again keeps its link, and what waits
  expect(await linkFor(posts, w(), WALL)).toBe(link);
  await sendPart(posts, w(), part);
  expect((await posts.get('package', link)) as object).toMatchObject({ source: { rev: 1 } });
  const changed = await changedPart(posts, w(), (await readBook(posts, w())).get(link)!);
  // Not stale, as the wall here is still what was sent; 1.5 times the height makes 50 percent.
  expect([changed.stale, Math.round(changed.comparison!.percent!)]).toEqual([false, 50]);

  // The model changes first, then the record is settled as taken.
  replaceBodyOp(WALL, higher, { link, rev: 1, app: 'Wexlan' }, bodyForm(changed.update))(handle);
  await settle(posts, w(), changed, true);
  // Revision 1 once more: it was answered already and must not ask again.
  await posts.put('update', link, makeUpdate({ link, rev: 1, mesh: higher }));
  await take();
  expect((await readBook(posts, w())).get(link)).toMatchObject({ state: 'taken', rev: 1 });
  await posts.put('update', link, makeUpdate({ link, rev: 2, mesh: higher }));
  await take();
  // The wall differs from what was first sent, but equals what was taken. Not being stale shows
  // that the comparison now starts from there.
  expect((await changedPart(posts, w(), (await readBook(posts, w())).get(link)!)).stale).toBe(false);

  // a newer version of the record waits for an application that reads it, a damaged one goes
  await posts.put('update', link, { ...makeUpdate({ link, rev: 3, mesh: higher }), version: VERSION + 1 });
  await take();
  expect(await posts.keys('update')).toContain(link);
  // The store keeps this as a JSON string, so it is read back without trouble as the text "{" and
  // is refused for not being an update.
  await posts.put('update', link, '{');
  await take();
  expect([told, await posts.keys('update')]).toEqual([['partlink.err.version', 'partlink.err.format'], ['other']]);
});
