/*
 * Nests one group in another, names styles through a tag and on a placement, and reads back which
 * one holds at each path, also after saving, loading and deleting.
 */
import { expect, test } from 'vitest';
import { Model } from './model';
import { addStyle, cleanSectionStyles, deleteStyle, editStyle, styleAt } from './section-styles';

test('groups and tags name how they are cut, until the style goes', () => {
  const model = new Model();
  const [one, two] = [addStyle(model, { name: 'Concrete', fill: '#888888' }), addStyle(model)];
  const outer = model.newDef('group');
  const inner = model.newDef('group');
  const m = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  model.root.insts.set(1, { def: outer.id, m, tag: 'Walls' });
  outer.insts.set(2, { def: inner.id, m });
  model.tags = [{ name: 'Walls', secStyle: one.id }];
  // The inner group names nothing, so it takes the style of the tag on the group around it.
  expect([styleAt(model, []), styleAt(model, [1])?.name, styleAt(model, [1, 2])?.name]).toEqual([null, 'Concrete', 'Concrete']);
  outer.insts.get(2)!.secStyle = two.id;
  // A fill that isn't accepted leaves the old one, and the weight is capped at 12.
  editStyle(model, two.id, { name: 'Wood', fill: 'brown', weight: 99 });
  expect(styleAt(model, [1, 2])).toMatchObject({ name: 'Wood', fill: '#4b5866', weight: 12 });
  const other = new Model();
  other.load(model.toJSON());
  expect([other.sectionStyles, other.tags, styleAt(other, [1, 2])?.name]).toEqual([model.sectionStyles, model.tags, 'Wood']);
  deleteStyle(model, two.id);
  // The freed id 2 is given out again, which is why the placement must have let go of it.
  expect([outer.insts.get(2)!.secStyle, addStyle(model).id]).toEqual([undefined, 2]);
  expect(cleanSectionStyles([{ id: 3 }, { id: 3, name: 'x' }, { id: 0 }, null]).map(({ id, name }) => [id, name])).toEqual([[3, 'Cut 1']]);
});
