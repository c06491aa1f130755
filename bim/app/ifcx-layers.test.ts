import { expect, test } from 'vitest';
import { hostFile } from '../../shell/files/host-file';
import { layersBeside, withoutLayers } from './ifcx-layers';

const file = (name: string, imports: string[], path: string | null = null) =>
  hostFile({ name, path, file: new File([JSON.stringify({ header: {}, imports: imports.map((uri) => ({ uri })), schemas: {}, data: [] })], name) });

test('a layer that another file imports is no model of its own', async () => {
  const [base, fire, ifc] = [file('base.ifcx', []), file('fire.ifcx', ['./base.ifcx']), file('a.ifc', [])];
  expect(await withoutLayers([base, fire, ifc])).toEqual([fire, ifc]);
  // Two files that import each other would both drop out, so both stay.
  const [left, right] = [file('l.ifcx', ['r.ifcx']), file('r.ifcx', ['l.ifcx'])];
  expect(await withoutLayers([left, right])).toEqual([left, right]);
  expect(await layersBeside(fire, [base, fire])!('./base.ifcx')).toBe(await base.text());
});

test('imports are read from the same folder only', async () => {
  const asked: string[] = [];
  const desktop = { readFile: async (path: string) => (asked.push(path), new TextEncoder().encode('{}')) };
  const find = layersBeside(file('fire.ifcx', [], '/home/me/fire.ifcx'), [], desktop)!;
  expect(await find('base.ifcx')).toBe('{}');
  // Each of these would lead out of the folder, and none may reach `readFile`, as the list of
  // asked paths shows.
  for (const uri of ['../secret', '..', '/etc/passwd', 'a/b.ifcx', 'C:\\x', 'https://example.org/x.ifcx']) expect(await find(uri)).toBeNull();
  expect(asked).toEqual(['/home/me/base.ifcx']);
  expect(layersBeside(file('fire.ifcx', []))).toBeUndefined();
});
