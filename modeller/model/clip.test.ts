/*
 * Takes components through the clipboard, with `makeClip` on one model and `pasteClip` on another
 * or the same. `chairs` builds what is copied, `paste` puts it in as one undoable step, and
 * `counts` lists the definitions that result. The last table gives `clipDefs` records that it has
 * to refuse, each with the end of its message key.
 */
import { expect, test } from 'vitest';
import { type Def } from '../geometry/def';
import { Mesh } from '../geometry/mesh';
import { addPolygon } from '../geometry/regions';
import type { Item } from '../geometry/selection';
import { ident, translation } from '../geometry/vec';
import { clipDefs, makeClip, pasteClip } from './clip';
import { newMeshDef } from './mesh-edit';
import { Model } from './model';

/// A component of a seat and a kneaded cushion, placed twice.
function chairs(): { model: Model; chair: Def; sel: Item[] } {
  const model = new Model();
  const chair = model.newDef('component', 'Chair');
  addPolygon(chair, [[0, 0, 0], [1, 0, 0], [1, 1, 0]], [0, 0, 1]);
  model.images.set('t2p', { name: 'wood', mime: 'image/png', data: 'abc', avg: '#804020' });
  for (const face of chair.faces.values()) face.color = 'img:t2p;#804020;1 0 0 0 0 1 0 0';
  const cushion = newMeshDef(model, Mesh.fromLists([[0, 0, 1], [1, 0, 1], [0, 1, 1]], [[0, 1, 2]]), 'Cushion');
  chair.insts.set(chair.next++, { def: cushion.id, m: ident(), tag: 'Soft' });
  const sel = [0, 3].map((x): Item => {
    const id = model.root.next++;
    // The folder is there to show that a paste from another window leaves it behind.
    model.root.insts.set(id, { def: chair.id, m: translation([x, 0, 0]), folder: 'f1' });
    return { t: 'i', id };
  });
  return { model, chair, sel };
}
/**
 * The clip goes through JSON because it travels as text. `names` has to be the same map in both
 * pastes if the second is to find what the first one made; by default each paste starts with an
 * empty one.
 */
const paste = (model: Model, clip: unknown, names = new Map<string, string>(), holder = model.root) => model.change('Paste', () => pasteClip(model, holder, JSON.parse(JSON.stringify(clip)), names, true));
const counts = (model: Model) => [...model.defs.values()].filter(({ id }) => id !== 'root').map(({ name, insts }) => [name, insts.size]);

test('a copy comes into another model with all it needs, and again without doubling it', () => {
  const { model, sel } = chairs();
  const clip = makeClip(model, model.root, sel);
  const other = new Model();
  // Same name but another shape, so it can't stand in for the copied chair, which comes in as
  // "Chair #1".
  addPolygon(other.newDef('component', 'Chair'), [[0, 0, 0], [2, 0, 0], [2, 2, 0]], [0, 0, 1]);
  other.newDef('component', 'Table');
  other.images.set('t2p', { name: 'another', mime: 'image/png', data: 'xyz' });
  const names = new Map<string, string>();
  expect(paste(other, clip, names)).toHaveLength(2);
  paste(other, clip, names);
  // The cushion comes before the chair because a definition's placements are settled before it is
  // stored itself. The second paste finds both by their content and adds none.
  expect(counts(other)).toEqual([['Chair', 0], ['Table', 0], ['Cushion', 0], ['Chair #1', 1]]);
  expect([...other.root.insts.values()].map(({ folder, m }) => [folder, m[12]])).toEqual([[undefined, 0], [undefined, 3], [undefined, 0], [undefined, 3]]);
  expect(other.tags).toEqual([{ name: 'Soft' }]);
  const [pasted] = other.root.insts.values();
  // the same id means another picture there
  expect([...other.def(pasted.def)!.faces.values()][0].color).toMatch(/^img:t2px;/);
  other.undo();
  other.undo();
  // Two pastes were two steps. What is left is the root, the other chair and the table.
  expect([other.defs.size, other.root.insts.size]).toEqual([3, 0]);
});

test('a component that is pasted into itself gets a copy, not itself', () => {
  const { model, chair, sel } = chairs();
  paste(model, makeClip(model, model.root, sel.slice(0, 1)), new Map(), chair);
  const [, inner] = chair.insts.values();
  expect([inner.def === chair.id, model.def(inner.def)!.insts.size]).toEqual([false, 1]);
  let visits = 0;
  model.walk(() => ++visits);
  // The root is one visit. Each of the two chairs adds four: itself, its cushion, the pasted copy
  // and the cushion in that copy, so 1 + 2 × 4 = 9.
  expect(visits).toBe(9);
});

/**
 * A definition that is empty but well formed, so that a case below fails for the one thing it
 * changes.
 */
const top = { id: 'clip', kind: 'group', name: '', next: 1, verts: [], edges: [], faces: [], insts: [] };
const place = (def: string) => [1, { def, m: ident() }];
// The last case is small as text, but each of its 31 groups places the one before it twice, so the
// topmost would show the first 2^30 times. The limit on definitions is passed by just one, with
// 10,001 against 10,000.
test.each<[string, unknown, string]>([
  ['some text', null, 'the_clipboard_does_not_hold_a'],
  ['a later version', { format: 'wexlan-clip', version: 2, top, defs: [] }, 'the_clipboard_does_not_hold_a'],
  ['nothing copied', { format: 'wexlan-clip', version: 1, defs: [] }, 'the_clipboard_does_not_hold_a'],
  ['too many definitions', { format: 'wexlan-clip', version: 1, top, defs: Array(10_001).fill(top) }, 'the_copy_is_too_big'],
  ['a definition without a name', { format: 'wexlan-clip', version: 1, top, defs: [{ ...top, id: 7 }] }, 'a_definition_id_is_wrong'],
  ['a broken mesh', { format: 'wexlan-clip', version: 1, top, defs: [{ id: 'd1', kind: 'mesh', mesh: {} }] }, 'a_mesh_is_wrong'],
  ['a group within itself', { format: 'wexlan-clip', version: 1, top, defs: [{ ...top, id: 'd1', insts: [place('d1')] }] }, 'damaged'],
  ['groups twice within the next', { format: 'wexlan-clip', version: 1, top, defs: Array.from({ length: 31 }, (_, i) => ({ ...top, id: `d${i}`, insts: i ? [place(`d${i - 1}`), [2, { def: `d${i - 1}`, m: ident() }]] : [] })) }, 'damaged'],
])('%s is refused', (_, clip, key) => expect(() => clipDefs(clip)).toThrow(`m3d.model.${key}`));
