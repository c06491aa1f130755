/*
 * Checks folders, their locks and their repair on loading, and then what scenes capture and give
 * back of the view. Each test starts with a fresh model whose one triangle has been put into a
 * group, and `id` is that group's placement in the root. The last test sets `look`, which changes
 * what is shown, against `change`, which records a step that can be undone.
 */
import { beforeEach, expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { copySel, transformSel } from '../geometry/selection';
import { translation } from '../geometry/vec';
import { addFolder, cleanFolders, deleteFolder, putIn } from './folders';
import { Model } from './model';
import { addSection, applyVis, captureVis } from './visibility';

let model: Model;
let id: number;
/**
 * Looks the placement up at each call, so it reads what the model holds at that moment.
 */
const inst = () => model.root.insts.get(id)!;
beforeEach(() => {
  model = new Model();
  addPolygon(model.root, [[0, 0, 0], [1, 0, 0], [1, 1, 0]]);
  id = model.group(model.root, [...model.root.faces.keys()].map((face) => ({ t: 'f', id: face })), 'group').id;
});

test('folders have names and ids of their own, and what a deleted one held moves up', () => {
  // Names are compared without regard to case, so "doors" becomes "doors 2". A folder made without
  // a name is called "Folder".
  const [a, b, c] = [addFolder(model, 'Doors'), addFolder(model, 'doors'), addFolder(model)];
  expect([a, b, c].map((each) => [each.id, each.name])).toEqual([['F1', 'Doors'], ['F2', 'doors 2'], ['F3', 'Folder']]);
  const inner = addFolder(model, 'In', a.id);
  putIn(model.root, inst(), inner.id);
  deleteFolder(model, inner.id);
  // What the inner folder held goes to its parent; once that is deleted too, the group lies in no
  // folder.
  expect(inst().folder).toBe(a.id);
  deleteFolder(model, a.id);
  expect([inst().folder, model.folders.map((each) => each.id)]).toEqual([undefined, ['F2', 'F3']]);
  expect(() => addFolder(model, '', 'F9')).toThrow('m3d.folder.gone');
});

test('what lies in a locked folder stays as it is, in steps and in previews', () => {
  const outer = addFolder(model, 'Site');
  putIn(model.root, inst(), addFolder(model, 'House', outer.id).id);
  // The lock is on the outer folder while the group lies in the inner one, so the refusals below
  // show that a lock reaches down.
  model.folders = model.folders.map((each) => (each.id === outer.id ? { ...each, locked: true } : each));
  const move = ({ root }: Model) => transformSel(root, [{ t: 'i', id }], translation([1, 0, 0]));
  const before = JSON.stringify(model.toJSON());
  expect(() => model.change('move', move, ['root'])).toThrow('m3d.folder.locked');
  expect(() => model.change('delete', ({ root }) => root.insts.delete(id), ['root'])).toThrow('m3d.folder.locked');
  model.begin();
  expect(() => model.preview(move, ['root'])).toThrow('m3d.folder.locked');
  // The refused preview left nothing to record, so `commit` gives null and the model is as it was.
  expect(model.commit('move')).toBeNull();
  expect(JSON.stringify(model.toJSON())).toBe(before);
  // Takes the lock off every folder, after which the same move goes through.
  model.change('unlock', (m) => (m.folders = m.folders.map(({ locked: _, ...each }) => each)));
  model.change('move', move, ['root']);
  expect(inst().m[12]).toBe(1);
});

test('a file’s folders are repaired', () => {
  // F1 and F2 name each other as parents, and the circle is broken by clearing F1's. The second
  // F2, the id "x" and the blank name are dropped. F4 loses a parent that doesn't exist but keeps
  // its lock.
  const raw = [{ id: 'F1', name: 'A', parent: 'F2' }, { id: 'F2', name: 'B', parent: 'F1' }, { id: 'F2', name: 'C' }, { id: 'x', name: 'D' }, { id: 'F3', name: ' ' }, { id: 'F4', name: 'E', parent: 'F9', locked: true }];
  expect(cleanFolders(raw)).toEqual([{ id: 'F1', name: 'A' }, { id: 'F2', name: 'B', parent: 'F1' }, { id: 'F4', name: 'E', locked: true }]);
  // No folder F7 exists, so loading clears the reference and keeps the group.
  inst().folder = 'F7';
  const other = new Model();
  other.load(model.toJSON());
  expect(other.root.insts.get(id)?.folder).toBeUndefined();
});

test('a scene gives back what was hidden and how the view was cut', () => {
  model.tags = [{ name: 'Walls', hidden: true }];
  inst().hidden = true;
  model.sectionBox = { min: [0, 0, 0], max: [1, 1, 1] };
  const vis = captureVis(model);
  delete inst().hidden;
  // Sets everything differently from what was captured: the group is shown, the tag's name has
  // other capitals, a second tag is hidden and the box is gone.
  [model.tags, model.sectionBox] = [[{ name: 'walls' }, { name: 'Roof', hidden: true }], null];
  const whole = { ...vis, box: null };
  const plane = addSection(model, [0, 0, 0], [0, 0, 2]);
  const cut = captureVis(model);
  applyVis(model, vis);
  // The tag is found despite its capitals, and Roof is shown because the captured state didn't
  // hide it.
  expect([inst().hidden, model.tags, model.sectionBox, model.section]).toEqual([true, [{ name: 'walls', hidden: true }, { name: 'Roof' }], vis.box, null]);
  expect(captureVis(model).hidden).toEqual([[id]]);
  applyVis(model, cut);
  const box = () => model.sectionBox as typeof vis.box;
  // This scene was captured without a box, so the present one is switched off but not thrown away.
  // The plane's normal, given as 2 long, was brought to length 1.
  expect([model.section?.n, box()?.off, model.cutBox]).toEqual([[0, 0, 1], true, null]);
  applyVis(model, whole);
  // With no plane active, the section itself still exists under its name.
  expect([model.section, model.sections.get(plane)?.name, box()?.max]).toEqual([null, 'Section 1', [1, 1, 1]]);
  // files had one plane, and scenes held it themselves
  const { sections: _, ...older } = model.toJSON();
  model.load({ ...older, section: { p: [0, 0, 1], n: [0, 0, 1] }, scenes: [{ name: 'Old', cam: { eye: [1, 1, 1], target: [0, 0, 0] }, vis: { section: { p: [0, 0, 1], n: [0, 0, 1] } } }] });
  // The model and the old scene held the same plane, so one section is made and the scene refers
  // to it by id.
  expect([model.sections.size, model.section?.p, model.scenes[0].vis.section]).toEqual([1, [0, 0, 1], model.activeSection]);
});

test('what is only shown otherwise is no step, and stays when steps before it are undone', () => {
  const copy = model.change('copy', ({ root }) => copySel(root, [{ t: 'i', id }])[0].id);
  model.change('hide', () => (inst().hidden = true));
  model.change('name', () => (inst().name = 'Wall'));
  const hidden = () => captureVis(model).hidden.flat();
  // Hides the copy and shows the group again in one go; the stack keeps its three steps.
  model.look({ ...captureVis(model), hidden: [[copy]] });
  expect(model.undoStack).toHaveLength(3);
  model.undo();
  expect([inst().name, hidden()]).toEqual([undefined, [copy]]);
  model.undo(); // the group is shown already
  expect(hidden()).toEqual([copy]);
  // Redoing the second step hides the group again and leaves the copy hidden.
  model.redo();
  expect(hidden()).toEqual([id, copy]);
});
