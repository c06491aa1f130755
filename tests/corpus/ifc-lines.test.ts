/// Lines of other programs' files: untouched records keep their bytes, and what is read writes back the same.

import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { IfcAPI } from '../../bim/ifc/api';
import { IfcFile } from '../../bim/ifc/model';
import { formatValue } from '../../bim/ifc/step';
import { dataFolder, hasData } from './data';

/**
 * Checks that saving and rewriting leave the content of records alone. The first test changes the
 * project's name and compares the other records byte for byte; the second sends every record
 * through GetLine and WriteLine; the third counts what differs after one edit. Each works on a
 * file that it opens itself, so no edit reaches another test.
 */
const models = join(dataFolder, 'models');
const files = hasData ? readdirSync(models, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.ifc')).sort() : [];
const read = (name: string) => new Uint8Array(readFileSync(join(models, name)));

/// Every record's own bytes from its keyword to its ";", by id.
function records({ bytes, ix }: IfcFile): Map<number, string> {
  // This decoding gives one character to each byte, so the byte offsets of the index fit the text
  // as well. With UTF-8 they would shift after the first longer character.
  const text = new TextDecoder('latin1').decode(bytes);
  return new Map(Array.from(ix.ids, (id, i) => [id, `${ix.names[ix.types[i]]}${text.slice(ix.starts[i], ix.ends[i] + 1)}`]));
}

describe.skipIf(!hasData)('files of other programs', () => {
  test.each(files)('%s saves every untouched record as it was', (name) => {
    const file = new IfcFile(read(name));
    expect(file.errors).toEqual([]);
    expect(file.schema.guessed).toBeUndefined();
    expect(file.ix.count).toBeGreaterThan(10);
    const before = records(file);

    const [project] = file.ofType('IFCPROJECT');
    // The parameters are copied before the change; index 2 is the Name, after GlobalId and
    // OwnerHistory.
    const params = [...file.params(project)!];
    params[2] = 'Renamed';
    file.set(project, 'IFCPROJECT', params);
    const after = records(new IfcFile(file.save()));
    expect([...after.keys()]).toEqual([...before.keys()]);
    expect([...after].filter(([id, text]) => before.get(id) !== text).map(([id]) => id)).toEqual([project]);
    expect(after.get(project)).toContain("'Renamed'");
  });

  test.each(files)('%s reads as line objects that write back the same values', (name) => {
    const api = new IfcAPI();
    const mid = api.OpenModel(read(name));
    const file = api.file(mid);
    const text = (id: number) => `#${id}=${file.type(id)}${formatValue(file.params(id))}`;
    const changed: string[] = [];
    // The text is taken before the record is written back, as WriteLine replaces what file.params
    // gives afterwards.
    for (const id of file.ix.ids) {
      const before = text(id);
      api.WriteLine(mid, api.GetLine(mid, id)!);
      if (before !== text(id)) changed.push(`${before} -> ${text(id)}`);
    }
    // Five differences are enough for a message; a fault in a common class would otherwise list
    // thousands.
    expect(changed.slice(0, 5)).toEqual([]);
  });

  test.each(files.filter((name) => /House|Duplex|timber/.test(name)))('%s differs by one record and the time stamp after one wall got a new name', (name) => {
    // The stamp follows the number of edits: 2030-01-01 with none and 2030-01-02 after one. That
    // makes the header differ for certain, whatever the clock says.
    const text = (file: IfcFile) => new TextDecoder('latin1').decode(file.save({ stamp: `2030-01-0${file.edits.size + 1}T00:00:00` })).split(';\n');
    const file = new IfcFile(read(name));
    const before = text(file);
    const id = file.ofType('IFCBUILDINGELEMENT', true)[0];
    // The position of Name comes from the schema instead of being written out.
    const at = file.schema.entity('IFCROOT')!.index.Name;
    file.set(id, file.type(id)!, file.params(id)!.with(at, 'Renamed'));
    const after = text(file);
    expect(after.length).toBe(before.length);
    const changed = after.filter((record, i) => record !== before[i]);
    // The header precedes the data, so FILE_NAME comes first. A third changed record would fail
    // the comparison.
    expect(changed).toEqual([expect.stringMatching(/^FILE_NAME/), expect.stringMatching(new RegExp(`^#${id}=.*'Renamed'`))]);
  });
});
