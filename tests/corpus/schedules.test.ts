/// The schedules and the bill of another program's house against a count of our own over the lines of its file.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import { snapshotModel } from '../../bim/building/plan/snapshot';
import { calcCost } from '../../bim/cost/calc';
import { shortName } from '../../bim/core/names';
import { cleanPriceRow } from '../../bim/cost/prices';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { IfcModel } from '../../bim/model/ifc-model';
import { propertyIndex } from '../../bim/model/index/property-index';
import { unitsOfModel } from '../../bim/model/length-unit';
import { wallFaces } from '../../bim/quantities/layers';
import { readElements } from '../../bim/quantities/measured/elements';
import { importedSchedules, type Schedules } from '../../bim/quantities/schedules';
import { dataFolder, hasData } from './data';

/**
 * The arguments are kept as raw text in the order of the file, counted from 0, so the numbers used
 * below are the attribute positions of the IFC schema.
 */
interface Line {
  type: string;
  args: string[];
}

/// The lines of the file, read without any of the application's code.
function linesOf(text: string): Map<number, Line> {
  const lines = new Map<number, Line>();
  // Matches an entity that stands whole on one line: #12=IFCDOOR('a',$,(#3,#4)); gives the id 12
  // and the arguments 'a' with its quotes, $ and (#3,#4).
  for (const [, id, type, rest] of text.matchAll(/^#(\d+)\s*=\s*([A-Z0-9]+)\((.*)\);\s*$/gm)) {
    const args: string[] = [];
    let [depth, quoted, from] = [0, false, 0];
    // Runs one step past the end, where the letter is undefined, so that the last argument is
    // added too although no comma follows it.
    for (let at = 0; at <= rest.length; at++) {
      const letter = rest[at];
      // A quote inside a text is written twice, which switches this off and on again, so commas
      // and brackets after it still count as text.
      if (letter === "'") quoted = !quoted;
      else if (quoted) continue;
      else if (letter === '(') depth++;
      else if (letter === ')') depth--;
      else if ((letter === ',' && !depth) || letter === undefined) {
        args.push(rest.slice(from, at).trim());
        from = at + 1;
      }
    }
    lines.set(Number(id), { type, args });
  }
  return lines;
}
/**
 * An argument that is missing or holds no reference gives an empty list, so the chains of look-ups
 * below can run through optional attributes.
 */
const refs = (text = '') => [...text.matchAll(/#(\d+)/g)].map(([, id]) => Number(id));
const word = (text = '') => text.replace(/^'|'$/g, '');

describe.runIf(hasData)('the house of another program', () => {
  let lines: Map<number, Line>;
  let schedules: Schedules;
  let elements: ReturnType<typeof readElements>;
  const ofType = (pattern: RegExp) => [...lines].filter(([, { type }]) => pattern.test(type));
  /// From each related line to what relates it.
  const related = (type: RegExp, from: number, to: number) => new Map(ofType(type).flatMap(([, { args }]) => refs(args[from]).map((id) => [id, refs(args[to])[0]] as const)));

  beforeAll(async () => {
    const bytes = new Uint8Array(readFileSync(join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc')));
    // A single-byte decoding, which cannot fail on any byte; the patterns need no more than the
    // ASCII part.
    lines = linesOf(new TextDecoder('latin1').decode(bytes));
    const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
    const model = await ifc.load(bytes);
    const { api, mid } = ifc;
    const faces = wallFaces(snapshotModel(new IfcEditor(IfcEngine, ifc)));
    schedules = importedSchedules({ api, mid, model, index: propertyIndex(IfcEngine, api, mid, model, { spaces: true }), units: unitsOfModel(api, mid), skip: new Set(), faces, fmtLen: (mm) => String(Math.round(mm)), fmtArea: (mm2) => (mm2 / 1e6).toFixed(2) });
    elements = readElements({ api, mid, model });
  }, 120_000);

  test('has as many doors and windows of each size on each storey', () => {
    const storeys = related(/^IFCRELCONTAINEDINSPATIALSTRUCTURE$/, 4, 5);
    // Width, height and storey name in one text, the sizes turned from metres into millimetres:
    // 0.915 becomes 915. Sorting makes the order irrelevant, while two equal doors still count as
    // two.
    const own = (type: RegExp) => ofType(type).map(([id, { args }]) => [args[9], args[8]].map((size) => String(Math.round(Number(size) * 1000))).concat(word(lines.get(storeys.get(id)!)?.args[2])).join(' ')).sort();
    const shown = (key: 'doors' | 'windows') => schedules[key]!.rows.map((row) => [row[2], row[3], row[4]].join(' ')).sort();
    expect(shown('doors')).toEqual(own(/^IFCDOOR$/));
    expect(shown('windows')).toEqual(own(/^IFCWINDOW$/));
    // A fixed number, so that two lists that are both empty do not pass as equal.
    expect(shown('doors')).toHaveLength(14);
  });

  /// A number that a line's property sets state.
  const stated = (name: string) => {
    const found = new Map<number, number>();
    for (const [, { args }] of ofType(/^IFCRELDEFINESBYPROPERTIES$/)) {
      // From the relation to its property set, and from there to the properties the set lists.
      const properties = refs(lines.get(refs(args[5])[0])?.args[4]).map((id) => lines.get(id)!);
      const value = properties.find(({ type, args: own }) => type === 'IFCPROPERTYSINGLEVALUE' && own[0] === `'${name}'`)?.args[2];
      // The value is wrapped in its measure type: IFCLENGTHMEASURE(3.5) gives 3.5, which is noted
      // for each element the relation names.
      if (value) for (const id of refs(args[4])) found.set(id, Number(/\(([^)]*)\)/.exec(value)![1]));
    }
    return found;
  };

  // Follows the polyline to its points and turns (1.,2.) into the pair 1 and 2.
  const pointsOf = (line: number) => refs(lines.get(line)!.args[0]).map((id) => lines.get(id)!.args[0].replace(/[()]/g, '').split(',').map(Number));
  /// The items of one of an element's shapes.
  const shapeOf = (element: Line, name: string) => refs(lines.get(refs(element.args[6])[0])?.args[2]).map((id) => lines.get(id)!).filter(({ args }) => args[1] === `'${name}'`).flatMap(({ args }) => refs(args[3]));

  test('has rooms of the areas that their outlines enclose', () => {
    const shown = new Map(schedules.rooms!.rows.map((row) => [`${row[0]} ${row[1]}`, Number(row[3])]));
    expect(shown.size).toBe(21);
    let compared = 0;
    for (const [, line] of ofType(/^IFCSPACE$/)) {
      const body = lines.get(shapeOf(line, 'Body')[0])!;
      // The z axis of the placement in which the profile is extruded. When it points straight
      // down, the profile lies flat and its area is that of the floor.
      const axis = lines.get(refs(lines.get(refs(body.args[1])[0])?.args[1])[0])?.args[0];
      // the others have no outline in plan of their own
      if (body.type !== 'IFCEXTRUDEDAREASOLID' || !/^\(-?0\.,-?0\.,-?1\.\)$/.test(axis ?? '')) continue;
      const profile = lines.get(refs(body.args[0])[0])!;
      const outline = profile.type.startsWith('IFCRECTANGLE') ? [] : pointsOf(refs(profile.args[2])[0]);
      // A rectangle states its two sides. Other outlines are summed corner by corner: (0,0),
      // (4,0), (4,3), (0,3) give 24, halved 12. The sign depends on the direction of the outline,
      // so the comparison takes the absolute value. A repeated closing point adds nothing.
      const area = !outline.length ? Number(profile.args[3]) * Number(profile.args[4]) : outline.reduce((sum, [x, y], i) => sum + x * outline[(i + 1) % outline.length][1] - y * outline[(i + 1) % outline.length][0], 0) / 2;
      const name = `${word(line.args[2])} ${word(line.args[7])}`;
      // A room that has no row gives NaN here, which fails as well.
      expect(Math.abs(shown.get(name)! - Math.abs(area)), name).toBeLessThan(0.02);
      compared++;
    }
    // Makes sure the condition above does not quietly skip more rooms than the nine of 21 that it
    // should.
    expect(compared).toBe(12);
  });

  test('has walls of each type with their number, thickness, length and area', () => {
    const types = related(/^IFCRELDEFINESBYTYPE$/, 4, 5);
    const materials = related(/^IFCRELASSOCIATESMATERIAL$/, 4, 5);
    const [lengths, areas] = [stated('Length'), stated('Area')];
    const own = new Map<string, number[]>();
    for (const [id, { args }] of ofType(/^IFCWALL(STANDARDCASE)?$/)) {
      // A wall without a type relation is looked up under -1, which finds nothing, and goes by its
      // own object type.
      const name = shortName(word(lines.get(types.get(id) ?? -1)?.args[2] ?? args[4]));
      // From the material relation through the layer set usage and the layer set to the layers,
      // whose thicknesses are added up.
      const layers = refs(lines.get(refs(lines.get(materials.get(id)!)!.args[0])[0])!.args[0]);
      const thickness = layers.reduce((sum, layer) => sum + Number(lines.get(layer)!.args[1]), 0);
      const axis = shapeOf({ type: '', args }, 'Axis')[0];
      const points = axis ? pointsOf(axis) : [];
      // Since the first point is cut off, points[i] is the one before [x, y], and each step adds
      // one segment. Without an axis the length is 0.
      const along = points.slice(1).reduce((sum, [x, y], i) => sum + Math.hypot(x - points[i][0], y - points[i][1]), 0);
      const [n = 0, , length = 0, area = 0] = own.get(name) ?? [];
      // A stated length goes before the one measured along the axis. One wall without a stated
      // area turns the sum of its whole type into NaN, which marks it as unknown.
      own.set(name, [n + 1, thickness, length + (lengths.get(id) ?? along), area + (areas.get(id) ?? NaN)]);
    }
    // Brings the columns into the order of own: number, thickness, length, area, with millimetres
    // turned into metres.
    const shown = schedules.walls!.rows.map((row) => [row[0], Number(row[2]), Number(row[1]) / 1000, Number(row[3]) / 1000, Number(row[6])] as const);
    expect(shown.map(([name]) => name).sort()).toEqual([...own.keys()].sort());
    for (const [name, ...numbers] of shown) {
      // where the file leaves an area out, it is measured
      const known = own.get(name)!.filter((value) => !Number.isNaN(value));
      known.forEach((value, at) => expect(numbers[at], `${name} ${at}`).toBeCloseTo(value, 1));
    }
  });

  test('costs what its doors, windows and slabs come to', () => {
    const price = (id: string, match: string, unit: string, mat: number, classes = '') => cleanPriceRow({ id, match, unit, mat, classes }).row!;
    const rows = [price('door', 'flush|glass|opening|single|double|m', 'item', 400, 'IFCDOOR'), price('window', 'm|fixed', 'item', 600, 'IFCWINDOW')];
    const { total, lines: priced } = calcCost(elements, rows, []);
    // One line for each of the 14 doors and 24 windows; elements that no price row matches add
    // none.
    expect(priced).toHaveLength(14 + 24);
    // The total is in hundredths of the price unit: 5600 for the doors and 14400 for the windows
    // make 20000, so 2000000.
    expect(total).toBe(100 * (14 * 400 + 24 * 600));
  });
});
