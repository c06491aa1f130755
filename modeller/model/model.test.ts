/*
 * Drives the model through its history and compares states as JSON text, so a difference in what
 * toJSON writes counts as a failure. Most cases start from one box made in two steps, a flat
 * square and a push built from preview frames. From there they undo, redo, amend, abort, fail or
 * reload, then check the text, the step count or the solid's volume.
 */
import { expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { deleteSel, transformSel } from '../geometry/selection';
import { pushPull, solidInfo } from '../geometry/surface';
import { translation, type Vec3 } from '../geometry/vec';
import { Model } from './model';

const SQUARE: Vec3[] = [[0, 0, 0], [2, 0, 0], [2, 2, 0], [0, 2, 0]];
const text = (model: Model) => JSON.stringify(model.toJSON());

function withBox(): Model {
  const model = new Model();
  model.change('rectangle', ({ root }) => addPolygon(root, SQUARE, [0, 0, 1]), ['root']);
  model.begin();
  // A frame starts again from the state at begin, so the depths don't add up: the last one leaves
  // 1, not 0.1 + 0.2 + … + 1 = 5.5.
  for (let i = 1; i <= 10; i++) model.preview(({ root }) => pushPull(root, [...root.faces.keys()][0], i / 10), ['root']);
  model.commit('push');
  return model;
}

test('undo and redo give every state back, and what did not change keeps its object', () => {
  const model = withBox();
  const box = model.change('group', (m) => m.group(m.root, [...m.root.faces.keys()].map((id) => ({ t: 'f' as const, id })), 'component', 'Box'));
  const def = [...model.defs.values()][1];
  expect(solidInfo(def)).toMatchObject({ closed: true, faces: 6 });
  expect([model.root.verts.size, model.root.insts.size]).toEqual([0, 1]);
  model.change('move', ({ root }) => transformSel(root, [box], translation([5, 0, 0])), ['root']);
  const states = [text(model)];
  while (model.undo()) states.push(text(model));
  // Four steps (rectangle, push, group, move) and the state before the first.
  expect(states).toHaveLength(5);
  // Undo gathered the states newest first; reversed, they match the order of redo. The last redo
  // has nothing left and changes nothing.
  for (const state of states.reverse()) {
    expect(text(model)).toBe(state);
    model.redo();
  }
  // Fetched anew, since undoing the group step dropped the definition and redo built another
  // object from its text.
  const kept = model.defs.get(def.id);
  model.undo();
  expect(model.defs.get(def.id)).toBe(kept);
});

test('a preview leaves nothing behind, and its last frame is the step', () => {
  const model = withBox();
  expect(model.undoStack.map(({ label }) => label)).toEqual(['rectangle', 'push']);
  expect(solidInfo(model.root).volume).toBeCloseTo(4);
  const before = text(model);
  model.begin();
  // The new definition isn't among the ids noted at begin, so the next revert deletes it.
  model.preview((m) => m.newDef('group') && pushPull(m.root, [...m.root.faces.keys()][0], 3), ['root']);
  expect(model.preview(() => { throw new Error('no'); }, ['root'])).toBeUndefined();
  model.abort();
  expect(text(model)).toBe(before);
});

test('the step just made can be made again another way, until the next one', () => {
  const model = withBox();
  const step = model.lastStep;
  const again = (d: number) => model.amendLast(step, ({ root }) => pushPull(root, [...root.faces.keys()][0], d), ['root']);
  expect([again(0.3), again(3)]).toEqual([true, true]);
  // Amending starts from the flat square: 2 × 2 × 3 = 12, with nothing left of the 0.3.
  expect(solidInfo(model.root).volume).toBeCloseTo(12);
  expect(model.undoStack).toHaveLength(2);
  model.change('draw', ({ root }) => addPolygon(root, SQUARE.map(([x, y]) => [x + 9, y, 0])), ['root']);
  expect(again(1)).toBe(false);
});

test('a change that fails leaves the document as it was', () => {
  const model = withBox();
  const before = text(model);
  // The faces go before the throw, so restoring must rebuild the root and not take its cached text
  // as current.
  expect(() => model.change('x', ({ root }) => { root.faces.clear(); throw new Error('no'); }, ['root'])).toThrow('no');
  expect(text(model)).toBe(before);
});

test('a stored document comes back the same; a damaged one is refused whole', () => {
  const model = withBox();
  const json = JSON.parse(text(model));
  const other = new Model();
  other.load(json);
  expect(text(other)).toBe(text(model));
  const loop = structuredClone(json);
  // A definition placed within itself, which a walk would never finish.
  loop.defs.push({ ...json.defs[0], id: 'd9', insts: [[900, { def: 'd9', m: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1] }]] });
  const torn = structuredClone(json);
  torn.defs[0].verts.pop();
  for (const bad of [loop, torn, {}, null, { defs: [] }]) expect(() => other.load(bad)).toThrow();
  expect(text(other)).toBe(text(model));
});

test('a group that was emptied goes when it is closed, and comes back with what was in it', () => {
  const model = withBox();
  const { id } = model.change('group', (m) => m.group(m.root, [...m.root.faces.keys()].map((face) => ({ t: 'f' as const, id: face })), 'group'));
  // Looked up by path at each call, because history may put another object in the definition's
  // place.
  const own = () => model.context([id])!.def;
  model.dropEmpty(own());
  expect(model.root.insts.size).toBe(1);
  const whole = text(model);
  model.change('delete', () => deleteSel(own(), [...own().edges.keys()].map((edge) => ({ t: 'e', id: edge }))), [own().id]);
  model.dropEmpty(own());
  const empty = text(model);
  // Dropping the group rewrites the end of the delete step and adds none, so one undo brings back
  // both group and contents.
  expect([model.defs.size, model.undoStack.length]).toEqual([1, 4]);
  model.undo();
  expect(text(model)).toBe(whole);
  model.redo();
  expect(text(model)).toBe(empty);
});
