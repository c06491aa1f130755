/// Drawings read whole, against the same drawing as another program wrote it in DXF.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { dynamicBlocks } from '../../formats/dwg/dynamic-blocks';
import type { Entity } from '../../formats/dwg/entities';
import type { DrawingModel } from '../../formats/dwg/model';
import { readDwg } from '../../formats/dwg/read';
import { dataFolder, hasData } from './data';

const read = (name: string) => readDwg(new Uint8Array(readFileSync(join(dataFolder, 'dwg', name))));

/**
 * A list and not a map, because a code may come several times in one record and the order counts,
 * as with the knots of a spline.
 */
type Groups = (readonly [code: number, value: string])[];

/// The entities of a DXF text, by handle: each its type and its groups behind the common ones.
function dxfEntities(): Map<string, { type: string; common: Groups; own: Groups }> {
  // DXF text puts a group code on one line and its value on the next, so the lines are taken in
  // pairs. Number ignores the blanks that pad the codes.
  const lines = readFileSync(join(dataFolder, 'dwg', 'sample_AC1032_ascii.dxf'), 'utf8').split(/\r?\n/);
  const found = new Map<string, { type: string; common: Groups; own: Groups }>();
  let record: { type: string; common: Groups; own: Groups } | null = null;
  // Tells whether the record has got past its common part. It starts anew with each record.
  let inside = false;
  // The condition asks for a whole pair, so a single line left over at the end is passed over.
  for (let i = 0; i + 1 < lines.length; i += 2) {
    const [code, value] = [Number(lines[i]), lines[i + 1]];
    if (code === 0) {
      record = { type: value, common: [], own: [] };
      inside = false;
    } else if (record) {
      // The first group 5 in the common part is the handle. This has to be asked before the group
      // is pushed below, or the record would find its own handle there and never be listed.
      // Records without such a group stay out of the map.
      if (code === 5 && !record.common.some(([own]) => own === 5) && !inside) found.set(value, record); // sort tables list more
      // Set before the push, so each marker goes with the part it opens. For a line, AcDbEntity
      // lands in the common groups and AcDbLine in its own. That is how the tests tell entities
      // from other records: the first 100 in the common part is AcDbEntity.
      if (code === 100) inside = value !== 'AcDbEntity';
      (inside ? record.own : record.common).push([code, value]);
    }
  }
  return found;
}

/**
 * The first group of that code counts; a missing one gives 0, so it suits only fields for which 0
 * is the right default.
 */
const number = (groups: Groups, code: number) => Number(groups.find(([own]) => own === code)?.[1] ?? 0);
const text = (groups: Groups, code: number) => groups.find(([own]) => own === code)?.[1];
/**
 * DXF keeps y and z at the code of x plus 10 and plus 20: point 11 is read from 11, 21 and 31. A
 * missing z becomes 0.
 */
const point = (groups: Groups, code: number) => ({ x: number(groups, code), y: number(groups, code + 10), z: number(groups, code + 20) });

/// What some types have in DXF, by the model's field names.
const SHOWN: Record<string, (own: Groups) => object> = {
  LINE: (own) => ({ start: point(own, 10), end: point(own, 11) }),
  CIRCLE: (own) => ({ center: point(own, 10), radius: number(own, 40) }),
  // DXF gives the angles of an arc in degrees and the model has radians: 90 becomes about 1.5708.
  // The end angle of an ellipse is in radians in both and is not converted.
  ARC: (own) => ({ center: point(own, 10), startAngle: (number(own, 50) * Math.PI) / 180 }),
  TEXT: (own) => ({ insert: point(own, 10), height: number(own, 40), value: text(own, 1) }),
  MTEXT: (own) => ({ insert: point(own, 10), height: number(own, 40), attach: number(own, 71) }),
  ELLIPSE: (own) => ({ majorAxis: point(own, 11), ratio: number(own, 40), endAngle: number(own, 42) }),
  '3DFACE': (own) => ({ points: [10, 11, 12, 13].map((code) => point(own, code)) }),
  // Each knot is a group 40 of its own, so all of them are collected in file order, where number
  // would give just the first.
  SPLINE: (own) => ({ degree: number(own, 71), knots: own.filter(([code]) => code === 40).map(([, value]) => Number(value)) }),
  DIMENSION: (own) => ({ defPoint: point(own, 10), textMid: point(own, 11), measurement: number(own, 42), dimstyle: text(own, 3) }),
  IMAGE: (own) => ({ insert: point(own, 10), u: point(own, 11), def: text(own, 340), fade: number(own, 283) }),
  VIEWPORT: (own) => ({ center: point(own, 10), viewTarget: point(own, 17), viewHeight: number(own, 45), status: number(own, 90) }),
};

/**
 * Rebuilds a value with each number in it replaced by a matcher that allows a difference below
 * 0.0000005, at any depth. Strings, null and undefined stay as they are and must match exactly.
 */
const near = (value: unknown): unknown => {
  if (typeof value === 'number') return expect.closeTo(value, 6);
  if (Array.isArray(value)) return value.map(near);
  return value && typeof value === 'object' ? Object.fromEntries(Object.entries(value).map(([key, own]) => [key, near(own)])) : value;
};

const entitiesOf = (model: DrawingModel): Entity[] => model.blocks.flatMap((block) => block.entities);

describe.skipIf(!hasData)('reading drawings', () => {
  const versions = ['AC1014', 'AC1015', 'AC1018', 'AC1021', 'AC1024', 'AC1027', 'AC1032'];

  test.each(versions)('%s has what the DXF has', (version) => {
    const model = read(`sample_${version}.dwg`);
    expect(model.report.notes).toEqual([]);
    const dxf: Record<string, number> = {};
    // Cuts the kind off polylines and dimensions, as DXF has one name for all of them:
    // DIMENSION_LINEAR becomes DIMENSION.
    const types = /^(POLYLINE|DIMENSION)_.*|^UNKNOWN$/;
    const entities = dxfEntities();
    // Only records with the entity marker are counted; tables, dictionaries and other objects have
    // handles too.
    for (const { type, common } of entities.values()) if (text(common, 100) === 'AcDbEntity') dxf[type] = (dxf[type] ?? 0) + 1;
    const counts: Record<string, number> = {};
    for (const [type, count] of Object.entries(model.report.counts)) {
      // What the reader counts as unknown is held against the meshes of the DXF. This comes before
      // the replacement, which would turn UNKNOWN into an empty name.
      const name = type === 'UNKNOWN' ? 'MESH' : type.replace(types, '$1');
      // Added up, because several names of the report can end in the same DXF name.
      counts[name] = (counts[name] ?? 0) + count;
    }
    // These are entities with handles in the DXF, but the report does not count them as such.
    for (const held of ['BLOCK', 'ENDBLK', 'SEQEND', 'VERTEX']) delete dxf[held];
    expect(counts).toEqual(dxf);
    // Fixed numbers besides, so that two tallies that are wrong in the same way do not pass.
    expect(counts).toMatchObject({ LINE: 98, MTEXT: 36, INSERT: 14 });
  });

  test('places, sizes, layers and colours are the same', () => {
    const model = read('sample_AC1032.dwg');
    const dxf = dxfEntities();
    let compared = 0;
    for (const entity of entitiesOf(model)) {
      const other = dxf.get(entity.handle);
      if (!other) continue; // table blocks are made anew by each save
      const { common, own, type } = other;
      // A true colour goes before an index. The texts are tested and not the numbers, so an index
      // of "0" counts as given. With neither, the expected colour is empty and asks nothing of the
      // entity.
      const color = text(common, 420) ? { rgb: number(common, 420) } : text(common, 62) ? { index: number(common, 62) } : {};
      // Types without an entry in SHOWN spread nothing, so for them this compares the layer alone.
      const expected = { layer: text(common, 8), ...SHOWN[type]?.(own) };
      if (text(common, 347) !== '97') expect(entity.material, `${type} ${entity.handle}`).toBe(text(common, 347)); // 97 is "by block"
      expect(entity, `${type} ${entity.handle}`).toMatchObject(near(expected) as object);
      expect(entity.color ?? {}, `${type} ${entity.handle}`).toMatchObject(color);
      compared++;
    }
    // Entities without a partner are skipped above, so this makes sure that enough of them were
    // really compared.
    expect(compared).toBeGreaterThan(300);
  });

  test('solids keep their kernel data, wherever the version has it', () => {
    for (const version of versions) {
      const solids = entitiesOf(read(`sample_${version}.dwg`)).flatMap((entity) => (entity.type === '3DSOLID' || entity.type === 'REGION' ? [entity] : []));
      expect(solids.map((solid) => solid.revisionGuid?.slice(0, 9)), version).toEqual(['{1A113328', '{3B0EB882', '{2AFF21BF']);
      // The text form is searched as it is; the other form is held as base64 and has to be decoded
      // first.
      for (const { acis } of solids) expect(acis!.format === 'sat' ? acis!.data : atob(acis!.data), version).toMatch(/body/);
    }
  });

  test('sheets, attributes, tables and dynamic blocks', () => {
    const model = read('sample_AC1032.dwg');
    expect(model.layouts.map(({ name }) => name)).toEqual(['Model', 'Layout1', 'Layout2', 'MyLayout']);
    const blocks = new Set(model.blocks.map((block) => block.record));
    for (const layout of model.layouts) expect(blocks.has(layout.blockRecord)).toBe(true);
    expect(model.header).toMatchObject({ INSUNITS: 1, MEASUREMENT: 0, ACADVER: 'AC1032' });

    const tables = entitiesOf(model).filter((entity) => entity.type === 'ACAD_TABLE');
    expect(tables.map(({ table }) => table?.cells[0][0].value)).toEqual(['Table sample', 'Hello this is a title']);
    const tags = entitiesOf(model).flatMap((entity) => (entity.type === 'INSERT' ? entity.attribs.map(({ tag }) => tag) : []));
    expect(tags).toContain('MULTI_LINE_ATT');

    // The inserts in the shown states add up to the count: 1 + 1 + 2 = 4. ShowAll is a state that
    // no insert is in, so it is missing from shown.
    expect(dynamicBlocks(read('BLOCKVISIBILITYPARAMETER.dwg'))).toEqual([
      {
        name: 'block_visibility_parameter',
        count: 4,
        label: 'Test visibility',
        states: ['VisibilityState0', 'VisibilityState1', 'HideAll', 'ShowAll'],
        shown: [['VisibilityState0', 1], ['HideAll', 1], ['VisibilityState1', 2]],
      },
    ]);
  });
});
