/// Other programs' files in later schemas and out of ifcXML: nothing in the result is against its schema.

import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { IfcAPI } from '../../bim/ifc/api';
import { asStep } from '../../bim/ifc/forms/as-step';
import { convertIfc } from '../../bim/ifc/forms/convert';
import { run } from '../../bim/ifc/forms/fixups/fixups';
import { buildIfcx, ifcxText } from '../../bim/ifc/forms/ifcx/build';
import { ifcxModelOf } from '../../bim/ifc/forms/ifcx/from-ifc';
import { ifcxmlToStep } from '../../bim/ifc/forms/ifcxml';
import { schemaFaults } from '../../bim/ifc/forms/schema-check';
import { Geometry } from '../../bim/ifc/geometry/products';
import { IfcFile } from '../../bim/ifc/model';
import { dataFolder, hasData } from './data';

/**
 * Puts whole models through schema conversion, ifcXML reading, IFCX and the fix-up recipes. Most
 * results are parsed again as an IfcFile and searched for schema faults. The IFCX test compares
 * what is drawn before and after a round trip, and the last test compares how far each product
 * moved.
 */
const models = join(dataFolder, 'models');
/**
 * The lists are built while the tests are collected, which happens even for a skipped suite, so
 * the folder may be read only if it is there.
 */
const files = (folder: string) => (hasData ? readdirSync(join(models, folder)).map((name) => `${folder}/${name}`) : []);
const read = (name: string) => new Uint8Array(readFileSync(join(models, name)));

describe.skipIf(!hasData)('files of other programs', () => {
  // Files in ifc2x3 run twice, once for each later schema; those in ifc4 run only towards
  // IFC4X3_ADD2.
  test.each([...files('ifc2x3').map((name) => [name, 'IFC4']), ...[...files('ifc2x3'), ...files('ifc4')].map((name) => [name, 'IFC4X3_ADD2'])])('%s becomes %s', (name, target) => {
    const { converted, bytes, schema } = convertIfc(read(name), target);
    expect([converted, schema]).toEqual([true, target]);
    const file = new IfcFile(bytes);
    expect(schemaFaults(file)).toEqual([]);
    expect(file.ofType('IFCELEMENT', true).length).toBeGreaterThan(5);
  });

  test.each(files('ifcxml'))('%s opens', (name) => {
    const { text, issues } = ifcxmlToStep(read(name));
    const file = new IfcFile(new TextEncoder().encode(text));
    expect([issues, schemaFaults(file)]).toEqual([[], []]);
    expect(file.ofType('IFCPRODUCT', true).length).toBeGreaterThan(5);
  });

  test.each(['ifcxml/wall-with-opening-and-window.ifcxml', 'ifcxml/air-terminal-element.ifcxml', 'ifc4/Ifc4_SampleHouse.ifc'])('%s has the same elements and shapes as IFCX', async (name) => {
    const open = async (bytes: Uint8Array) => {
      const api = await new IfcAPI().Init();
      return { api, mid: api.OpenModel((await asStep(bytes)).bytes) };
    };
    // Describes each drawn product in one line of id, class, volume and colours. The lines are
    // sorted, so the order of records in a file doesn't matter.
    const contents = ({ api, mid }: Awaited<ReturnType<typeof open>>) => {
      const geo = api.geometry(mid);
      // The length unit is cubed to get m³: in a file in millimetres, 1e9 becomes 1.
      const volume = (id: number) => geo.pieces(id).reduce((sum, { geomId, matrix }) => sum + geo.mesh(geomId)!.copy().transform(matrix).volume, 0) * geo.g.lengthUnit ** 3;
      const colours = (id: number) => [...new Set(geo.pieces(id).map(({ color }) => Object.values(color).map((part) => part.toFixed(2)).join()))].sort().join(' ');
      // Openings and other feature elements are left out, and so is a product without pieces.
      const ids = api.file(mid).ofType('IFCPRODUCT', true).filter((id) => !geo.g.is(id, 'IFCFEATUREELEMENT') && geo.pieces(id).length);
      // A class that differs only by STANDARDCASE counts as the same, so IFCWALLSTANDARDCASE
      // equals IFCWALL.
      return ids.map((id) => `${String(geo.g.a(id, 'GlobalId'))} ${geo.g.t(id)!.replace('STANDARDCASE', '')} ${volume(id).toFixed(3)} ${colours(id)}`).sort();
    };
    const first = await open(read(name));
    const copy = await open(new TextEncoder().encode(ifcxText(buildIfcx(await ifcxModelOf(first.api, first.mid)))));
    expect(contents(first).length).toBeGreaterThan(0);
    expect(contents(copy)).toEqual(contents(first));
  });

  test.each([
    ['keep-only', { classes: 'Wall' }],
    ['change-unit', { unit: 'ft' }],
    ['split-storeys', {}],
  ])('the fix-up %s leaves them whole', (recipe, inputs) => {
    for (const name of [...files('ifc2x3'), ...files('ifc4')]) {
      const { ok, files: made } = run(recipe, [{ name, bytes: read(name) }], inputs);
      // A recipe may decline a file; then there is no result to check and the loop goes on.
      if (ok) for (const { bytes } of made) expect(schemaFaults(new IfcFile(bytes))).toEqual([]);
    }
  });

  test('the fix-up move-origin moves everything that has a shape or a place on a curve alike', () => {
    for (const name of [...files('ifc2x3'), ...files('ifc4'), ...files('ifc4x3')]) {
      const [made] = run('move-origin', [{ name, bytes: read(name) }], { axes: 'xyz' }).files;
      if (!made) continue;
      const [before, after] = [read(name), made.bytes].map((bytes) => new Geometry(new IfcFile(bytes)).g);
      const originOf = (g: typeof before, id: number) => g.placement(g.r(id, 'ObjectPlacement')).slice(12, 15);
      // The ids come from the file before the change and are used in the one after it, so the
      // recipe has to keep them.
      const placed = before.f.ofType('IFCPRODUCT', true).filter((id) => before.r(id, 'Representation') || before.t(before.r(id, 'ObjectPlacement')) === 'IFCLINEARPLACEMENT');
      // Moves are compared in whole centimetres, so that rounding in the coordinates doesn't tell
      // products apart: 0.1234 m and 0.1229 m both give 12.
      const moves = placed.map((id) => originOf(after, id).map((v, k) => Math.round((v - originOf(before, id)[k]) * before.lengthUnit * 100)).join());
      // One distinct move means that all went alike. The name is compared along with it only to
      // show up in the message when a file fails.
      expect([name, new Set(moves).size]).toEqual([name, 1]);
    }
  });
});
