/// A model's map conversion as its file states it, and the lines and property sets that state it.
///
/// IFC4 and later have classes for it. In an IFC2X3 file it stands in two property sets of the project, under the
/// names that other programs use for it too.

import type { IfcAPI } from '../../ifc/api';
import type { Vec3 } from '../../ifc/geometry/math';
import type { StepValue } from '../../ifc/types';
import type { Plain } from '../../write/lines';
import { ModelWriter } from '../../write/writer';
import { isCrsUnit, METRES_PER, type StoredSystem } from '../systems/system';

export const CONVERSION_PSET = 'ePSet_MapConversion';
export const PROJECTED_PSET = 'ePSet_ProjectedCRS';
/// The system that was chosen for the model, with its definition: a name alone says too little about an own one.
export const SYSTEM_PSET = 'Orvane_CoordinateSystem';

/// The attributes of IfcMapConversion.
export interface ConversionRecord {
  Eastings: number; // of the model's origin, in map units
  Northings: number;
  OrthogonalHeight: number;
  XAxisAbscissa: number; // the direction of the model's x axis on the grid
  XAxisOrdinate: number;
  Scale: number; // map units per file unit
  factors?: [number, number, number]; // IFC 4.3 may stretch the axes apart
}

export interface ModelConversion {
  kind: 'ifc4' | 'pset';
  conv: ConversionRecord;
  fields: Record<string, Plain>; // of the projected system, by attribute name
  line?: number; // the IfcMapConversion
  holder?: number; // what has the property sets
}

/// Null when the model has no conversion, or one whose numbers are missing.
export function readConversion(api: IfcAPI, mid: number): ModelConversion | null {
  const w = new ModelWriter(null, api, mid);
  return conversionLine(w) ?? conversionPset(w);
}

function conversionLine(w: ModelWriter): ModelConversion | null {
  if (!w.v4) return null;
  const { read } = w;
  for (const line of w.index.ofType('IFCMAPCONVERSION').concat(w.index.ofType('IFCMAPCONVERSIONSCALED'))) {
    const number = (name: string, fallback: number) => read.n(line, name, fallback);
    const stated = statedConversion(number);
    if (!stated) continue;
    const factors: [number, number, number] = [number('FactorX', 1), number('FactorY', 1), number('FactorZ', 1)];
    return {
      kind: 'ifc4',
      line,
      conv: { ...stated, ...(factors.some((each) => each !== 1) && { factors }) },
      fields: fieldsOf(w, read.r(line, 'TargetCRS')),
    };
  }
  // moved onto the map, neither turned nor scaled; one in degrees is no place on a grid
  for (const line of w.index.ofType('IFCRIGIDOPERATION')) {
    const first = read.a(line, 'FirstCoordinate');
    if (typeof first !== 'object' || !first || !('typed' in first) || first.typed !== 'IFCLENGTHMEASURE') continue;
    const [Eastings, Northings, OrthogonalHeight] = ['FirstCoordinate', 'SecondCoordinate', 'Height'].map((name) => read.n(line, name, 0));
    return { kind: 'ifc4', line, conv: { Eastings, Northings, OrthogonalHeight, XAxisAbscissa: 1, XAxisOrdinate: 0, Scale: 1 }, fields: fieldsOf(w, read.r(line, 'TargetCRS')) };
  }
  return null;
}

/// The values that attributes and property sets state alike. Without a place there is no conversion.
function statedConversion(number: (name: string, fallback: number) => number) {
  const [Eastings, Northings] = [number('Eastings', NaN), number('Northings', NaN)];
  if (!Number.isFinite(Eastings) || !Number.isFinite(Northings)) return null;
  return {
    Eastings,
    Northings,
    OrthogonalHeight: number('OrthogonalHeight', 0),
    XAxisAbscissa: number('XAxisAbscissa', 1),
    XAxisOrdinate: number('XAxisOrdinate', 0),
    Scale: Math.abs(number('Scale', 1)) || 1,
  };
}

const fieldsOf = ({ read }: ModelWriter, crs: number | undefined) =>
  crs === undefined ? {} : Object.fromEntries(CRS_FIELDS.map((name) => [name, text(read.a(crs, name))]));

const CRS_FIELDS = ['Name', 'Description', 'GeodeticDatum', 'VerticalDatum', 'MapProjection', 'MapZone'];
const text = (value: StepValue | undefined): string | null => (typeof value === 'string' ? value : null);

function conversionPset(w: ModelWriter): ModelConversion | null {
  // other programs put the sets at the site
  for (const holder of [...w.index.ofType('IFCPROJECT'), ...w.index.ofType('IFCSITE')]) {
    const set = w.readPset(holder, CONVERSION_PSET);
    const number = (name: string, fallback: number) => {
      const value = numeric(set?.[name]);
      return Number.isFinite(value) ? value : fallback;
    };
    const conv = statedConversion(number);
    if (conv) return { kind: 'pset', holder, conv, fields: w.readPset(holder, PROJECTED_PSET) ?? {} };
  }
  return null;
}

const numeric = (value: Plain | undefined): number =>
  typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value) : NaN;

/// Systems that are never in feet, by what files say of them.
const METRIC = /\bUTM|\bEPSG\W*(258|269|326|327)\d\d\b/i;

/// Metres per unit of the map that a conversion leads to. One that names no unit means the file's own, as the standard
/// has it. Files in millimetres mostly mean metres all the same, unless their coordinates are longer than any grid;
/// files in feet do so where their scale or their system says it.
export function mapUnitOf(w: ModelWriter, { line, fields, conv }: ModelConversion): number {
  const named = line === undefined ? unitNamed(fields.MapUnit) : w.read.unitFactor(w.read.r(w.read.r(line, 'TargetCRS'), 'MapUnit'), 'METRE');
  if (named !== undefined) return named;
  const own = w.unitMm / 1000;
  const feet = Math.abs(own / METRES_PER.ft - 1) < 1e-5 && Math.abs(conv.Scale - 1) < 0.05 && !METRIC.test(Object.values(fields).join(' '));
  return feet || Math.max(Math.abs(conv.Eastings), Math.abs(conv.Northings)) > 1e8 ? own : 1;
}

export const UNIT_NAMES = { m: 'metre', ft: 'foot', ftUS: 'US survey foot' } as const;

/// Metres of a unit by its name, as programs write it.
function unitNamed(name: Plain | undefined): number | undefined {
  const text = String(name ?? '').trim();
  if (/survey|\bus[-_ ]?f(oo|ee)?t|\bf(oo|ee)?t[-_ ]?us/i.test(text)) return METRES_PER.ftUS;
  if (/^(international )?f(oo|ee)?t$/i.test(text)) return METRES_PER.ft;
  return /^m(et(re|er)s?)?$/i.test(text) ? 1 : undefined;
}

/// The model point whose map coordinates were given, in file units. It is the origin unless the person said another.
export function readSurveyPoint(w: ModelWriter): Vec3 {
  const [project] = w.index.ofType('IFCPROJECT');
  const set = project === undefined ? null : w.readPset(project, SYSTEM_PSET);
  const [x, y, z] = String(set?.SurveyPoint ?? '').split(',').map(Number);
  return [x, y, z].every(Number.isFinite) ? [x, y, z] : [0, 0, 0];
}

/// The system chosen for a model, or null.
export function readModelCrs(w: ModelWriter): StoredSystem | null {
  const [project] = w.index.ofType('IFCPROJECT');
  const set = project === undefined ? null : w.readPset(project, SYSTEM_PSET);
  if (typeof set?.Proj4 !== 'string' || !isCrsUnit(set.Unit)) return null;
  return { Code: (set.Code as string | number | null) || null, Name: String(set.Name ?? ''), Proj4: set.Proj4, Unit: set.Unit };
}
