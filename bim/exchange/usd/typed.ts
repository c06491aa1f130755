/// Property values of the model as attributes of the scene: measures in SI units, with what they were declared
/// as beside them.

import type { Plain, TypeName } from '../../../formats/usd/values';
import { GeoCtx } from '../../ifc/geometry/context';
import type { IfcFile } from '../../ifc/model';

/// One of the file's own units of each kind.
export interface SiUnits {
  length: number; // m
  area: number; // m²
  volume: number; // m³
}

export interface PropertyValue {
  value: Plain | null | undefined;
  type?: string; // as declared, "IFCLENGTHMEASURE"; for a quantity LENGTH, AREA, VOLUME or WEIGHT
  enumerated?: boolean;
}

export interface Typed {
  type: TypeName;
  value: Plain;
  ifcType?: string;
  unit?: string;
}

/// A file that states no unit of area or volume means the square and the cube of its length.
export function siUnits(file: IfcFile): SiUnits {
  const ctx = new GeoCtx(file);
  const units = ctx.assignedUnits();
  const factor = (kind: string, base: string) => {
    const unit = units.find((each) => ctx.enm(ctx.a(each, 'UnitType')) === kind);
    return unit === undefined ? undefined : ctx.unitFactor(unit, base);
  };
  const length = factor('LENGTHUNIT', 'METRE') ?? 1;
  return { length, area: factor('AREAUNIT', 'SQUARE_METRE') ?? length ** 2, volume: factor('VOLUMEUNIT', 'CUBIC_METRE') ?? length ** 3 };
}

const LENGTH = /^(LENGTH|IFC(POSITIVE|NONNEGATIVE)?LENGTHMEASURE)$/;
const TRUE = /^\.?T(RUE)?\.?$/i;

export function siValue(type: string, value: number, units: SiUnits): { value: number; unit: string } | null {
  if (!Number.isFinite(value)) return null;
  if (LENGTH.test(type)) return { value: exact(value * units.length), unit: 'm' };
  if (type === 'AREA' || type === 'IFCAREAMEASURE') return { value: exact(value * units.area), unit: 'm2' };
  if (type === 'VOLUME' || type === 'IFCVOLUMEMEASURE') return { value: exact(value * units.volume), unit: 'm3' };
  return type === 'WEIGHT' || type === 'IFCMASSMEASURE' ? { value, unit: 'kg' } : null;
}

/// Without the last digit, in which a product of decimals is off: 2.1, not 2.1000000000000001.
const exact = (value: number) => Number(value.toPrecision(15));

/// What a property becomes, or nothing when it says nothing.
export function typed({ value, type, enumerated }: PropertyValue, units: SiUnits): Typed | null {
  const ifcType = type?.toUpperCase();
  const as = (name: TypeName, plain: Plain, unit?: string): Typed => ({ type: name, value: plain, ...(ifcType && { ifcType }), ...(unit && { unit }) });
  if (value === undefined || value === null || value === '') return null;
  if (typeof value === 'object') {
    const list = Array.from(value as ArrayLike<string | number | boolean>);
    if (!list.length) return null;
    return list.every((each) => typeof each === 'number') ? as('double[]', list) : as(enumerated ? 'token[]' : 'string[]', list.map(String));
  }
  if (typeof value === 'boolean') return as('bool', value);
  if (typeof value === 'number') {
    const si = siValue(ifcType ?? '', value, units);
    if (si) return as('double', si.value, si.unit);
    const whole = (ifcType === 'IFCINTEGER' || ifcType === 'IFCCOUNTMEASURE') && value === (value | 0);
    return as(whole ? 'int' : 'double', value);
  }
  if (ifcType === 'IFCLOGICAL' && (value === 'UNKNOWN' || value === 'U')) return null;
  if (ifcType === 'IFCBOOLEAN' || ifcType === 'IFCLOGICAL') return as('bool', TRUE.test(value));
  return as(enumerated ? 'token' : 'string', value);
}
