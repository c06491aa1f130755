/// Files of other programs that say where they stand: read as they are meant, and moved without touching the rest.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { IfcAPI } from '../../bim/ifc/api';
import { fileToMap, readGeoref } from '../../bim/site/georef/ifc-geo';
import { makeConversion, isFailed } from '../../bim/site/georef/crs-georef';
import { placeOnMapOp } from '../../bim/site/georef/place-op';
import { byCode, crsFromEntry, loadCatalog, lonLatOf } from '../../bim/site/systems/crs';
import { georefSystem } from '../../bim/site/systems/crs-pick';
import { dataFolder, hasData } from './data';

/**
 * Checks that files which state a map position are read at the right spot and scale, and that
 * giving a file such a position rewrites few of its records. This helper opens a model by its path
 * below the models folder and returns the api with the model's id, which the tests need together.
 * The coordinate systems are loaded once, before the tests. The first test only reads; the second
 * saves the file before and after the change and compares the lines.
 */
async function open(file: string) {
  const api = new IfcAPI();
  await api.Init({ booleanKernel: false });
  return { api, mid: api.OpenModel(new Uint8Array(await readFile(join(dataFolder, 'models', file)))) };
}

beforeAll(loadCatalog);

// the same spot in two systems; the site of one of them states it in degrees as well
test.skipIf(!hasData).each([
  ['ifc4x3/geographic-referencing-utm.ifc', 25832, 3],
  ['ifc4x3/geographic-referencing-gk.ifc', 31467, 5],
])('%s stands where its site is, at its true size', async (file, code, near) => {
  const { api, mid } = await open(file);
  const georef = readGeoref(api, mid);
  if (georef?.kind !== 'map') throw new Error('not on a map');
  const system = georefSystem(georef)!;
  expect(system.code).toBe(code);
  const [lon, lat] = lonLatOf(system, [georef.matrix[12], georef.matrix[13]]);
  // Degrees become metres with the lengths of one degree near latitude 49.1: about 72900 m
  // eastwards and 111200 m northwards. A latitude that is off by 0.00001 counts as 1.1 m.
  const metres = Math.hypot((lon - 8.4336798) * 72900, (lat - 49.0955511) * 111200);
  expect(metres).toBeLessThan(near);
  // Two points 1000 file units apart have to land 1 apart on the map, which shows that the scale
  // is applied once.
  const [a, b] = [0, 1000].map((x) => fileToMap(georef, [x, 0, 0]));
  expect(Math.hypot(b[0] - a[0], b[1] - a[1])).toBeCloseTo(1, 6);
});

test.skipIf(!hasData)('a house of another program gets a place, and every other line stays', async () => {
  const { api, mid } = await open('ifc2x3/Ifc2x3_Duplex_Architecture.ifc');
  const before = new TextDecoder().decode(api.file(mid).save()).split('\n');
  const crs = crsFromEntry(byCode(32619)!);
  const made = makeConversion({ crs, eastings: 330000, northings: 4690000, fileUnitM: 1 });
  if (isFailed(made)) throw new Error(made.error.text);
  placeOnMapOp({ crs, conv: made.conv, survey: [0, 0, 0] })({ W: null, api, mid });
  const after = new Set(new TextDecoder().decode(api.file(mid).save()).split('\n'));
  // Finds old lines that are missing afterwards, so a rewritten record shows up and an added one
  // doesn't. FILE_NAME is left out as it changes with the time of saving.
  const gone = before.filter((line) => !after.has(line) && !line.startsWith('FILE_NAME'));
  expect(gone.map((line) => /=\s*(\w+)/.exec(line)?.[1]).sort()).toEqual(['IFCGEOMETRICREPRESENTATIONCONTEXT', 'IFCGEOMETRICREPRESENTATIONCONTEXT', 'IFCSITE']);
  expect(readGeoref(api, mid)).toMatchObject({ kind: 'map', crs: { code: 32619 }, mapUnitM: 1 });
});
