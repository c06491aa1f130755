/*
 * Checks room names and areas on a sample model loaded through the engine, and the shortening of
 * names on plain strings.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import * as engine from '../ifc/engine';
import { IfcModel } from '../model/ifc-model';
import { areaOfRoom, nameOfLine, shortName } from './names';
import type { ModelEntry } from './state';

it('a room is called by its number and name, and tells its area; a wall has a name only', async () => {
  const text = readFileSync(new URL('../app/sample/sample-house.ifc', import.meta.url), 'utf8');
  const ifc = await IfcModel.create(engine, undefined, { booleanKernel: false });
  const model = await ifc.load(new TextEncoder().encode(text));
  // The cast hides that only these two fields are set; a helper reading another one finds
  // undefined.
  const entry = { ifc, model } as ModelEntry;
  const idsOf = (cls: string) => [...model.classOf].flatMap(([id, each]) => (each === cls ? [id] : []));
  const rooms = idsOf('IfcSpace').map((id) => `${nameOfLine(entry, id)}, ${areaOfRoom(entry, id)}`);
  expect(rooms).toContain('1 Living room, 19.16 m²');
  expect(areaOfRoom(entry, idsOf('IfcWall')[0])).toBe('');
});

// Only three or more parts ending in bare digits are shortened, with repeats dropped; "Door 12:30"
// has two.
it.each([
  ['M_Single-Flush:0762 x 2032mm:0762 x 2032mm:204034', 'M_Single-Flush 0762 x 2032mm'],
  ['Basic Wall:Interior:138', 'Basic Wall Interior'],
  ['Door 12:30', 'Door 12:30'],
])('%s is called %s', (name, short) => expect(shortName(name)).toBe(short));
