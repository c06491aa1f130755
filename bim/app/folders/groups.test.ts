/*
 * Checks groupModels on bare paths with empty files, since only the names matter to it.
 */
import { expect, it } from 'vitest';
import { fromFile } from '../../../shell/files/host-file';
import { groupModels } from './groups';

// HOUSE.0002 joins House because keys ignore case, Site has a backup but no main, and notes.txt is
// dropped.
it('models are listed once, their backups below them from the newest back', () => {
  const files = ['b/House.ifc', 'b/House.0009.ifc', 'b/House.0010.ifc', 'b/HOUSE.0002.ifc', 'a/Site.100.IFC', 'b/notes.txt', 'Plan 2024.dwg'].map((path) => ({ path, file: fromFile(new File([], path)) }));
  const groups = groupModels(files).map(({ dir, name, main, backups }) => [dir, name, !!main, backups.map(({ number }) => number)]);
  expect(groups).toEqual([
    ['', 'Plan 2024.dwg', true, []],
    ['a', 'Site.IFC', false, ['100']],
    ['b', 'House.ifc', true, ['0010', '0009', '0002']],
  ]);
});
