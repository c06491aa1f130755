/// The length unit that an IFC file states for its project. A file without one is read in metres, and the
/// person is asked before it opens.

import type { IfcAPI } from '../ifc/api';
import { GeoCtx } from '../ifc/geometry/context';
import { IfcFile } from '../ifc/model';
import { DERIVED } from '../ifc/step';
import type { StepValue } from '../ifc/types';

const MARK = '.LENGTHUNIT.';
const PIECE = 4 * 1024 * 1024; // bytes looked through at once; units mostly stand in the first ones

export const hasLengthUnit = (bytes: Uint8Array): boolean => some(bytes, (text) => text.includes(MARK));

/// Whether there is any IFC record at all.
export const hasRecords = (bytes: Uint8Array): boolean => some(bytes, (text) => /#\d+\s*=\s*\(?\s*IFC/i.test(text));

function some(bytes: Uint8Array, test: (text: string) => boolean): boolean {
  const latin = new TextDecoder('latin1');
  for (let at = 0; at < bytes.length; at += PIECE) {
    // each piece reaches a little into the next, so that nothing is cut in two
    if (test(latin.decode(bytes.slice(at, at + PIECE + 64)))) return true;
  }
  return false;
}

const PREFIX: Record<string, string | null> = { mm: 'MILLI', cm: 'CENTI', m: null };
const CONVERSION: Record<string, [name: string, metres: number]> = { in: ['INCH', 0.0254], ft: ['FOOT', 0.3048] };

/// The same file with a length unit on its project. Fails when it has no project to hold one.
export function stateLengthUnit(bytes: Uint8Array, unit: string): Uint8Array {
  const file = new IfcFile(bytes);
  const [project] = file.ofType('IFCPROJECT');
  const params = project === undefined ? null : file.readable(project);
  if (!params) throw new Error('The file has no project that could state a unit.');
  const add = (type: string, values: StepValue[]): StepValue => ({ ref: file.set(file.maxId + 1, type, values) });
  const si = (prefix: string | null) => add('IFCSIUNIT', [DERIVED, { enum: 'LENGTHUNIT' }, prefix ? { enum: prefix } : null, { enum: 'METRE' }]);

  const conversion = CONVERSION[unit];
  let length: StepValue;
  if (conversion) {
    const factor = add('IFCMEASUREWITHUNIT', [{ typed: 'IFCLENGTHMEASURE', value: conversion[1] }, si(null)]);
    const dimensions = add('IFCDIMENSIONALEXPONENTS', [1, 0, 0, 0, 0, 0, 0]);
    length = add('IFCCONVERSIONBASEDUNIT', [dimensions, { enum: 'LENGTHUNIT' }, conversion[0], factor]);
  } else length = si(PREFIX[unit] ?? null);

  const at = file.schema.entity('IFCPROJECT')!.attrs.findIndex((attribute) => attribute.name === 'UnitsInContext');
  const assigned = params[at];
  const assignment = assigned !== null && typeof assigned === 'object' && 'ref' in assigned ? assigned.ref : null;
  const units = assignment === null ? null : file.readable(assignment)?.[0];
  if (assignment !== null && Array.isArray(units)) file.set(assignment, 'IFCUNITASSIGNMENT', [[...units, length]]);
  else file.set(project, 'IFCPROJECT', params.with(at, add('IFCUNITASSIGNMENT', [[length]])));
  return file.save();
}

/// What an open model says of its lengths: whether it states a unit, and how many millimetres that is.
export function lengthUnitOf(api: IfcAPI, mid: number): { stated: boolean; mm: number } {
  const metres = assigned(api, mid, 'LENGTHUNIT', 'METRE');
  return { stated: metres !== undefined, mm: (metres ?? 1) * 1000 };
}

export interface FileUnits {
  length: number; // mm
  area: number; // m²
  volume: number; // m³
}

/// One of the file's own units of each kind, in ours.
export function unitsOfModel(api: IfcAPI, mid: number): FileUnits {
  return {
    length: lengthUnitOf(api, mid).mm,
    area: assigned(api, mid, 'AREAUNIT', 'SQUARE_METRE') ?? 1,
    volume: assigned(api, mid, 'VOLUMEUNIT', 'CUBIC_METRE') ?? 1,
  };
}

function assigned(api: IfcAPI, mid: number, kind: string, base: string): number | undefined {
  const ctx = new GeoCtx(api.file(mid));
  const units = ctx.assignedUnits();
  const unit = units.find((each) => ctx.enm(ctx.a(each, 'UnitType')) === kind);
  return unit === undefined ? undefined : (ctx.unitFactor(unit, base) ?? 1);
}
