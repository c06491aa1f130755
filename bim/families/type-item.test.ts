/*
 * Sends a wall type from one building to another by way of JSON text, as a saved file would, and
 * checks that it arrives under its given name. An item that is not a layered type must be refused.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { saveWallAssembly } from '../walls/wall-ops';
import { cleanItem } from '../write/library-item';
import { importTypePack, typeChoices } from './type-pack';
import { typeFromLibraryItem, typeToLibraryItem } from './type-item';

test('a single type travels as a library item, with its materials', async () => {
  const { editor, w } = await openBuilding([0]);
  editor.modelChange(saveWallAssembly({ version: 1, key: 'wall-mine', name: 'Mine', exterior: true, layers: [{ kind: 'material', mat: 'Brick', t: 115, function: 'structure', core: true }, { kind: 'cavity', t: 40, function: 'cavity', core: false }] } as never));
  const text = JSON.stringify(typeToLibraryItem(w(), 'wall-mine', { name: 'From A' }));
  const other = await openBuilding([0]);
  const { summary } = other.editor.modelChange(importTypePack(typeFromLibraryItem(cleanItem(JSON.parse(text)))));
  expect(summary.added).toEqual(['From A']);
  // The thickness is the sum of both layers, the cavity included: 115 + 40 = 155.
  expect(typeChoices(other.w()).find(({ name }) => name === 'From A')).toMatchObject({ kind: 'wall', thickness: 155 });
  // The kind is 'equipment' and there are no layers, so the item is refused before its recipe is
  // looked at.
  expect(() => typeFromLibraryItem(cleanItem({ name: 'Chair', kind: 'equipment' }))).toThrow('typepack.err.notype');
});
