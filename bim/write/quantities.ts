/// Reads the quantities that elements carry, from the file's own units.

import type { ModelWriter } from './writer';

const VALUE = { length: 'LengthValue', area: 'AreaValue', volume: 'VolumeValue', count: 'CountValue' } as const;

/// A quantity in mm, mm², mm³ or as a count; undefined where the element has none of that name.
export function quantity(w: ModelWriter, id: number, set: string, name: string, kind: keyof typeof VALUE): number | undefined {
  const { read } = w;
  const found = w.defs(id).findLast(({ def }) => read.str(read.a(def, 'Name')) === set);
  const line = read.refs(read.a(found?.def, 'Quantities')).find((each) => read.str(read.a(each, 'Name')) === name);
  const value = read.n(line, VALUE[kind]);
  return value === undefined ? undefined : value * unitOf(w, kind);
}

const UNIT_CLASSES = ['IFCPROJECT', 'IFCUNITASSIGNMENT', 'IFCSIUNIT', 'IFCCONVERSIONBASEDUNIT', 'IFCMEASUREWITHUNIT'];

/// One of the file's units in mm, mm² or mm³.
export function unitOf(w: ModelWriter, kind: keyof typeof VALUE): number {
  if (kind === 'count') return 1;
  if (kind === 'length') return w.unitMm;
  // files may measure lengths in millimetres and areas in square metres
  const [type, power] = kind === 'area' ? ['AREAUNIT', 2] : ['VOLUMEUNIT', 3];
  return w.index.derive(`unit of ${kind}`, UNIT_CLASSES, () => {
    const { read } = w;
    const units = read.refs(read.a(read.r(w.index.ofType('IFCPROJECT')[0], 'UnitsInContext'), 'Units'));
    const factor = read.unitFactor(units.find((id) => read.enm(read.a(id, 'UnitType')) === type));
    return factor === undefined ? w.unitMm ** power : factor * 1000 ** power;
  });
}
