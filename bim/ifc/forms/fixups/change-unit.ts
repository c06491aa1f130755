/// Writes a file in another length unit. Every length that the schema declares is rescaled, not only the
/// unit's label; lengths that name a unit of their own keep it.

import { GeoCtx } from '../../geometry/context';
import { unitScales } from '../../infra/read43';
import { IfcFile } from '../../model';
import type { AttrCode } from '../../schema';
import { DERIVED } from '../../step';
import type { StepValue } from '../../types';
import { dropWithOrphans } from './keep';
import { refusal, stemOf, unchanged, type Line, type Prepare } from './recipes';
import { lengthUnit, METRES, nameOf, refOf, textOf, type UnitKey } from './select';

/**
 * Work goes in two steps: `rescaled` only reads the file and returns new parameters by line id,
 * and `setUnit` writes them and swaps the unit line. The factor is taken from the unit the file
 * still states, so it must be known before `setUnit` runs. `changeUnit` plans from the map and
 * writes later, `toUnit` does both at once, and `otherMeasures` leaves the writing to its caller.
 */
const LENGTHS = new Set(['IFCLENGTHMEASURE', 'IFCPOSITIVELENGTHMEASURE', 'IFCNONNEGATIVELENGTHMEASURE']);
const ANGLES = new Set(['IFCPLANEANGLEMEASURE', 'IFCPOSITIVEPLANEANGLEMEASURE']);
const PARAMETERS = new Set(['IFCPARAMETERVALUE']);
const OTHERS = { angle: ANGLES, area: new Set(['IFCAREAMEASURE']), volume: new Set(['IFCVOLUMEMEASURE']), mass: new Set(['IFCMASSMEASURE']) };
/**
 * Compared with the ratio of two units: 0.0174532925 against 0.017453292519943 differs by about
 * 1e-9, so both count as the same degree.
 */
const ALIKE = 1e-6; // files round the degree as they like

export const changeUnit: Prepare = (files, { unit }) => {
  const file = new IfcFile(files[0].bytes);
  const now = lengthUnit(file);
  if (!now) return refusal({ code: 'fixup.unit.missing' });
  const to = unit as UnitKey;
  if (now.key === to) return unchanged({ code: 'fixup.unit.same', unit });
  // Old unit over new one, both in metres: from millimetres to metres the factor is 0.001 / 1, and
  // 2500 becomes 2.5.
  const changed = rescaled(file, now.scale / METRES[to]);
  // A storey at elevation 0 is not in `changed`, so the example shows one whose number really
  // moves.
  const [storey] = file.ofType('IFCBUILDINGSTOREY').filter((id) => changed.has(id));
  const elevation = (params: readonly StepValue[] | null | undefined) => textOf(params?.[file.schema.entity('IFCBUILDINGSTOREY')!.index.Elevation]);
  const from = now.key ?? (textOf(file.attr(now.unit, 'Name')) || `${now.scale} m`);
  const line: Line = { code: 'fixup.unit.change', from, to, n: changed.size };
  return {
    plan: {
      ok: true,
      lines: [line],
      examples: storey ? [{ code: 'fixup.unit.example', name: nameOf(file, storey), from: elevation(file.params(storey)), to: elevation(changed.get(storey)) }] : [],
    },
    // The file is first altered here; until then the plan has only read it.
    write: () => {
      setUnit(file, to, changed);
      return [{ name: `${stemOf(files)}-change-unit.ifc`, bytes: file.save() }];
    },
  };
};

/// Puts a file into another length unit, where it states one.
export function toUnit(file: IfcFile, to: UnitKey): void {
  const now = lengthUnit(file);
  if (now && now.key !== to) setUnit(file, to, rescaled(file, now.scale / METRES[to]));
}

/// Lines whose angles, areas, volumes or masses read otherwise in the units of another file, one kind after the
/// other: a line may have several.
export function* otherMeasures(file: IfcFile, like: IfcFile): Generator<Map<number, StepValue[]>> {
  const [own, wanted] = [file, like].map((one) => {
    const g = new GeoCtx(one);
    return { ...unitScales(g), angle: g.angleUnit };
  });
  for (const kind of ['angle', 'area', 'volume', 'mass'] as const) {
    const factor = own[kind] / wanted[kind];
    // Each map holds whole parameter lists, read when the caller asks for the next one. The caller
    // has to write a map before going on, or a later one would bring back old values in a line
    // that has several kinds.
    if (Math.abs(factor - 1) > ALIKE) yield rescaled(file, factor, OTHERS[kind]);
  }
}

function setUnit(file: IfcFile, to: UnitKey, changed: ReadonlyMap<number, StepValue[]>): void {
  for (const [id, params] of changed) file.set(id, file.type(id)!, params);
  // Callers have already found a length unit, which the assertion relies on.
  const { unit, assignment } = lengthUnit(file)!;
  const made = unitLine(file, to);
  const params = file.params(assignment)!;
  const units = params[0];
  if (Array.isArray(units)) file.set(assignment, file.type(assignment)!, params.with(0, units.map((one) => (refOf(one) === unit ? { ref: made } : one))));
  // Asked only after the assignment has let go of the old unit. Values that name this unit as
  // their own were not rescaled and still need its line.
  if (!file.refIndex().has(unit)) dropWithOrphans(file, [unit]);
}

/**
 * Returns the id of the line to refer to. An inch or foot needs its metre, factor and exponents
 * written first, since it points at them.
 */
function unitLine(file: IfcFile, key: UnitKey): number {
  const add = (type: string, ...params: StepValue[]): number => file.set(file.maxId + 1, type, params);
  const metric = (prefix: string | null) => add('IFCSIUNIT', DERIVED, { enum: 'LENGTHUNIT' }, prefix ? { enum: prefix } : null, { enum: 'METRE' });
  if (key === 'm') return metric(null);
  if (key === 'mm' || key === 'cm') return metric(key === 'mm' ? 'MILLI' : 'CENTI');
  const factor = add('IFCMEASUREWITHUNIT', { typed: 'IFCLENGTHMEASURE', value: METRES[key] }, { ref: metric(null) });
  const length = add('IFCDIMENSIONALEXPONENTS', 1, 0, 0, 0, 0, 0, 0);
  return add('IFCCONVERSIONBASEDUNIT', { ref: length }, { enum: 'LENGTHUNIT' }, key === 'in' ? 'INCH' : 'FOOT', { ref: factor });
}

/// Every line with lengths, or other `measures`, in the project's unit, multiplied.
function rescaled(file: IfcFile, factor: number, measures: ReadonlySet<string> = LENGTHS): Map<number, StepValue[]> {
  const changed = new Map<number, StepValue[]>();
  // digits that only come of the multiplication are cut off
  const times = (value: number): number => Number((value * factor).toPrecision(15));
  // `counts` tells whether a bare number here is such a measure; inside a typed value its type
  // decides instead, so with factor 0.001 IFCLENGTHMEASURE(2500) becomes 2.5 and a number under
  // another type stays. Whatever doesn't change comes back as the same object, which the
  // comparisons below depend on.
  const scale = (value: StepValue, counts: boolean, typed = measures): StepValue => {
    if (typeof value === 'number') return counts && value !== 0 ? times(value) : value;
    if (Array.isArray(value)) {
      const members = value.map((one) => scale(one, counts, typed));
      return members.some((one, i) => one !== value[i]) ? members : value;
    }
    if (!value || typeof value !== 'object' || !('typed' in value)) return value;
    const inner = scale(value.value, typed.has(value.typed), typed);
    return inner === value.value ? value : { typed: value.typed, value: inner };
  };

  for (const type of file.typesPresent().keys()) {
    const attrs = file.schema.entity(type)?.attrs;
    // a measure with its unit says in what it is measured
    if (!attrs || type === 'IFCMEASUREWITHUNIT') continue;
    // Precision is matched by name as it isn't declared as a length, though it is rescaled like
    // one.
    const bare = attrs.map(({ name, t }) => measures.has(t.tname ?? '') || (measures === LENGTHS && name === 'Precision' && type.startsWith('IFCGEOMETRICREPRESENTATION')));
    const chosen = attrs.map(({ t }) => mayHold(file, t, measures));
    if (!bare.includes(true) && !chosen.includes(true)) continue;
    const ownUnit = attrs.findIndex(({ name }) => name === 'Unit' || name === 'DefinedUnit');
    const map = measures === LENGTHS && type.startsWith('IFCMAPCONVERSION');
    for (const id of file.ofType(type)) {
      const params = file.params(id);
      // A line that names its unit is skipped whole.
      if (!params || (ownUnit >= 0 && params[ownUnit])) continue;
      const out = map ? mapConversion(file, id, params, factor, times) : params.map((value, at) => (bare[at] || chosen[at] ? scale(value, bare[at]) : value));
      if (out.some((value, at) => value !== params[at])) changed.set(id, out);
    }
  }
  // where an arc begins and ends stands as a bare parameter
  for (const id of measures === ANGLES ? file.ofType('IFCTRIMMEDCURVE') : []) {
    // Only on a conic is the parameter an angle, so curves trimmed on anything else keep theirs.
    const params = file.params(id);
    if (params && file.schema.isA(file.type(refOf(params[0]) ?? 0) ?? '', 'IFCCONIC')) changed.set(id, params.map((value) => scale(value, false, PARAMETERS)));
  }
  return changed;
}

function mayHold(file: IfcFile, { base, tname }: AttrCode, measures: ReadonlySet<string>): boolean {
  return base === 'S' && [...measures].some((type) => file.schema.members(tname).has(type));
}

/// Map coordinates stay in the map's unit where it has one; the scale from file to map then changes instead.
function mapConversion(file: IfcFile, id: number, params: StepValue[], factor: number, times: (value: number) => number): StepValue[] {
  const index = file.schema.entity(file.type(id)!)!.index;
  const target = refOf(params[index.TargetCRS]);
  const ownUnit = target !== undefined && refOf(file.attr(target, 'MapUnit')) !== undefined;
  const names = ownUnit ? ['Scale'] : ['Eastings', 'Northings', 'OrthogonalHeight'];
  return params.map((value, at) => {
    if (typeof value !== 'number' || !names.some((name) => index[name] === at)) return value;
    // Scale moves against the lengths: from millimetres to metres 0.001 becomes 1, and a point at
    // 5000 that is now at 5 still lands 5 map units away.
    return ownUnit ? Number((value / factor).toPrecision(15)) : times(value);
  });
}
