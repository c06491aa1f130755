/// Other programs' files in later schemas and out of ifcXML: nothing in the result is against its schema.

import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { convertIfc } from '../../bim/ifc/forms/convert';
import { run } from '../../bim/ifc/forms/fixups/fixups';
import { ifcxmlToStep } from '../../bim/ifc/forms/ifcxml';
import { schemaFaults } from '../../bim/ifc/forms/schema-check';
import { IfcFile } from '../../bim/ifc/model';
import { dataFolder, hasData } from './data';

const models = join(dataFolder, 'models');
const files = (folder: string) => (hasData ? readdirSync(join(models, folder)).map((name) => `${folder}/${name}`) : []);
const read = (name: string) => new Uint8Array(readFileSync(join(models, name)));

describe.skipIf(!hasData)('files of other programs', () => {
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

  test.each([
    ['keep-only', { classes: 'Wall' }],
    ['change-unit', { unit: 'ft' }],
    ['split-storeys', {}],
  ])('the fix-up %s leaves them whole', (recipe, inputs) => {
    for (const name of [...files('ifc2x3'), ...files('ifc4')]) {
      const { ok, files: made } = run(recipe, [{ name, bytes: read(name) }], inputs);
      if (ok) for (const { bytes } of made) expect(schemaFaults(new IfcFile(bytes))).toEqual([]);
    }
  });
});
