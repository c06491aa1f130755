/// What a file says of its elements beside their properties: its area unit, stated quantities, the names of
/// types, and the walls that doors and windows sit in. A file that lacks it gives an empty answer.

import type { IfcAPI } from '../../ifc/api';
import type { IfcFile } from '../../ifc/model';
import { lineIndex } from '../../write/line-index';
import { attributes } from '../index/attributes';
import { indexText, indexValue, refOf, refsOf } from '../index/values';

const SQUARE_METRE = 1e6; // mm²
const SQUARE_FOOT = 92903.04; // mm²

/// Square millimetres in one of the file's area units.
export function areaUnitMm2(api: IfcAPI, mid: number): number {
  try {
    const { read } = lineIndex(api.file(mid));
    const assignment = read.r(read.firstOf('IFCPROJECT'), 'UnitsInContext') ?? read.firstOf('IFCUNITASSIGNMENT');
    const unit = read.refs(read.a(assignment, 'Units')).find((id) => read.enm(read.a(id, 'UnitType')) === 'AREAUNIT');
    const conversion = read.r(unit, 'ConversionFactor');
    const named = read.t(unit)?.startsWith('IFCCONVERSIONBASEDUNIT');
    if (named && !(read.n(conversion, 'ValueComponent', 0) > 0)) return /foot|feet/i.test(read.str(read.a(unit, 'Name')) ?? '') ? SQUARE_FOOT : SQUARE_METRE;
    return (read.unitFactor(unit) ?? 1) * SQUARE_METRE;
  } catch {
    return SQUARE_METRE;
  }
}

/// Element to its stated quantities by name, in the file's units.
export type QuantityIndex = Map<number, Record<string, number>>;

const VALUES = ['LengthValue', 'AreaValue', 'VolumeValue', 'CountValue', 'WeightValue'];

export function quantityIndex(api: IfcAPI, mid: number): QuantityIndex {
  const file = api.file(mid);
  const index: QuantityIndex = new Map();
  const sets = new Map(file.ofType('IFCELEMENTQUANTITY').map((id) => [id, quantitiesOf(file, id)]));
  if (!sets.size) return index;
  for (const relation of file.ofType('IFCRELDEFINESBYPROPERTIES')) {
    const value = attributes(file, relation);
    for (const set of refsOf(value('RelatingPropertyDefinition'))) {
      const quantities = sets.get(set);
      // what an earlier relation gave stands
      if (quantities) for (const id of refsOf(value('RelatedObjects'))) index.set(id, { ...quantities, ...index.get(id) });
    }
  }
  return index;
}

function quantitiesOf(file: IfcFile, set: number): Record<string, number> {
  const found: Record<string, number> = Object.create(null);
  for (const quantity of refsOf(attributes(file, set)('Quantities'))) {
    const value = attributes(file, quantity);
    const name = indexText(value('Name'));
    const stated = VALUES.map((each) => indexValue(value(each))).find((each) => each !== undefined);
    if (name && typeof stated === 'number' && !(name in found)) found[name] = stated;
  }
  return found;
}

/// Element to the name of its type; a later relation counts.
export function typeNames(api: IfcAPI, mid: number): Map<number, string> {
  const file = api.file(mid);
  const related = lineIndex(file).derive('types and their elements', ['IFCRELDEFINESBYTYPE'], () =>
    file.ofType('IFCRELDEFINESBYTYPE').map((relation) => {
      const value = attributes(file, relation);
      return { type: refOf(value('RelatingType')), ids: refsOf(value('RelatedObjects')) };
    }),
  );
  const names = new Map<number, string>();
  for (const { type, ids } of related) {
    const name = type === undefined ? undefined : indexText(attributes(file, type)('Name'));
    if (name) for (const id of ids) names.set(id, name);
  }
  return names;
}

/// Door or window to the element whose opening it fills.
export function hostsOf(api: IfcAPI, mid: number): Map<number, number> {
  const file = api.file(mid);
  return lineIndex(file).derive('walls of doors and windows', ['IFCRELVOIDSELEMENT', 'IFCRELFILLSELEMENT'], () => findHosts(file));
}

function findHosts(file: IfcFile): Map<number, number> {
  const cut = new Map<number, number>(); // opening to the element it is in
  for (const relation of file.ofType('IFCRELVOIDSELEMENT')) {
    const value = attributes(file, relation);
    const [opening, host] = [refOf(value('RelatedOpeningElement')), refOf(value('RelatingBuildingElement'))];
    if (opening !== undefined && host !== undefined) cut.set(opening, host);
  }
  const hosts = new Map<number, number>();
  for (const relation of file.ofType('IFCRELFILLSELEMENT')) {
    const value = attributes(file, relation);
    const filling = refOf(value('RelatedBuildingElement'));
    const host = cut.get(refOf(value('RelatingOpeningElement')) ?? -1);
    if (filling !== undefined && host !== undefined) hosts.set(filling, host);
  }
  return hosts;
}
