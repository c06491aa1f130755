/// Writes where a model stands on the map: one step, in the classes that IFC has for it or, in an IFC2X3 file, in
/// the property sets that take their place. True north and the site's latitude and longitude follow, so that a file
/// never says two things of one place.

import { apply, type Vec, type Vec3 } from '../../ifc/geometry/math';
import { op } from '../../write/operation';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';
import { lonLatOf } from '../systems/crs';
import { isLinear, METRES_PER, type CrsUnit, type LinearUnit, type SystemRecord } from '../systems/system';
import { projectedCrsFields, trueNorth, type ProjectedCrs } from './crs-georef';
import { CONVERSION_PSET, PROJECTED_PSET, readConversion, SYSTEM_PSET, UNIT_NAMES, type ConversionRecord } from './georef-model';
import { conversionMatrix } from './ifc-geo';

export interface MapPlace {
  crs: SystemRecord;
  conv: ConversionRecord;
  survey: Vec3; // the model point whose coordinates are known, in mm
}

export const placeOnMapOp = ({ crs, conv, survey }: MapPlace) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    const fields = projectedCrsFields(crs);
    const found = readConversion(w.api, w.mid);
    if (w.v4) writeLines(w, fields, conv);
    else writeSets(w, found?.holder ?? project, fields, conv);
    const [x, y, z] = survey.map((mm) => w.round(w.u(mm)));
    w.upsertPset(project, SYSTEM_PSET, [
      ['Code', 'IFCINTEGER', crs.code ?? 0],
      ['Name', 'IFCLABEL', crs.name],
      ['Proj4', 'IFCTEXT', crs.proj4],
      ['Unit', 'IFCLABEL', crs.unit],
      ['SurveyPoint', 'IFCTEXT', `${x},${y},${z}`],
    ]);
    const north = trueNorth(conv, crs);
    if (north) writeNorth(w, north);
    writeSite(w, crs, conv);
    return { id: project, ids: [] };
  });

// ---- IFC4 and later

function writeLines(w: ModelWriter, { unit, ...fields }: ProjectedCrs, conv: ConversionRecord): void {
  const all = w.index.ofType('IFCMAPCONVERSION').concat(w.index.ofType('IFCMAPCONVERSIONSCALED'));
  const target = { ...Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, w.L(value)])), MapUnit: w.H(mapUnit(w, unit)) };
  const { factors: _, ...values } = conv;
  const projected = (line: number) => {
    const crs = w.read.r(line, 'TargetCRS');
    return crs !== undefined && w.file.type(crs) === 'IFCPROJECTEDCRS' ? [crs] : [];
  };
  // a model has one place: another kind of operation would say a second one
  const others = w.index.ofType('IFCRIGIDOPERATION');
  const targets = new Set([...all, ...others].flatMap(projected));
  for (const line of others) w.remove(line);
  for (const crs of targets) w.write({ ...w.touch(crs), ...target });
  // a file may state a conversion for each of its contexts
  for (const line of all) w.write({ ...w.touch(line), ...values });
  if (all.length) return;
  const [crs = w.makeNamed('IFCPROJECTEDCRS', target)] = targets;
  w.makeNamed('IFCMAPCONVERSION', { SourceCRS: w.H(w.ctxOf('model')), TargetCRS: w.H(crs), ...values });
}

/// The line of a length unit, found or made.
export function mapUnit(w: ModelWriter, unit: CrsUnit): number {
  const wanted = (isLinear(unit) ? METRES_PER[unit] : 1) * 1000;
  const sizeOf = (id: number) => (w.read.unitFactor(id, 'METRE') ?? NaN) * 1000;
  const lengths = ['IFCSIUNIT', 'IFCCONVERSIONBASEDUNIT'].map((type) => w.index.ofType(type).filter((id) => w.read.enm(w.read.a(id, 'UnitType')) === 'LENGTHUNIT'));
  const found = lengths.flat().find((id) => Math.abs(sizeOf(id) - wanted) < 1e-9 * wanted);
  if (found !== undefined) return found;
  const metre = lengths[0].findLast((id) => !w.read.enm(w.read.a(id, 'Prefix')) && sizeOf(id) === 1000) ?? w.make('IFCSIUNIT', w.derived, w.E('LENGTHUNIT'), null, w.E('METRE'));
  if (!isLinear(unit) || unit === 'm') return metre;
  const dimensions = w.make('IFCDIMENSIONALEXPONENTS', 1, 0, 0, 0, 0, 0, 0);
  const measure = w.make('IFCMEASUREWITHUNIT', w.T('IFCLENGTHMEASURE', METRES_PER[unit]), w.H(metre));
  return w.make('IFCCONVERSIONBASEDUNIT', w.H(dimensions), w.E('LENGTHUNIT'), w.L(UNIT_NAMES[unit as LinearUnit]), w.H(measure));
}

// ---- IFC2X3

function writeSets(w: ModelWriter, holder: number, { unit, ...fields }: ProjectedCrs, conv: ConversionRecord): void {
  const { factors: _, ...values } = conv;
  const known = w.readPset(holder, PROJECTED_PSET);
  // a value that the new system lacks must not stay behind
  const rows: Row[] = Object.entries(fields).map(([name, value]) => [name, 'IFCLABEL', value ?? (known?.[name] ? '' : null)]);
  w.upsertPset(holder, CONVERSION_PSET, Object.entries(values).map(([name, value]): Row => [name, 'IFCREAL', value]));
  w.upsertPset(holder, PROJECTED_PSET, [...rows, ['MapUnit', 'IFCLABEL', UNIT_NAMES[unit as LinearUnit]]]);
}

// ---- what follows

function writeNorth(w: ModelWriter, north: readonly [number, number]): void {
  let made: number | undefined;
  // not the sub-contexts: theirs is derived
  for (const context of w.index.ofType('IFCGEOMETRICREPRESENTATIONCONTEXT')) {
    const old = w.read.r(context, 'TrueNorth');
    const [x, y] = w.read.dir(old) ?? [0, 1];
    if (Math.abs(Math.atan2(x * north[1] - y * north[0], x * north[0] + y * north[1])) < 1e-9) continue;
    made ??= w.make('IFCDIRECTION', [...north]);
    w.write({ ...w.touch(context), TrueNorth: w.H(made) });
    if (old !== undefined) w.dropTree(old);
  }
}

function writeSite(w: ModelWriter, crs: SystemRecord, conv: ConversionRecord): void {
  const [site] = w.index.ofType('IFCSITE');
  if (site === undefined || !isLinear(crs.unit)) return;
  const place = w.read.placement(w.read.r(site, 'ObjectPlacement'));
  const unitScale = w.unitMm / 1000 / METRES_PER[crs.unit];
  const [e, n, h] = apply(conversionMatrix(conv, unitScale), place[12], place[13], place[14]);
  let lonlat: Vec;
  try {
    lonlat = lonLatOf(crs, [e, n]);
  } catch {
    return;
  }
  w.write({ ...w.touch(site), RefLatitude: compound(lonlat[1]), RefLongitude: compound(lonlat[0]), RefElevation: w.round(h / unitScale) });
}

/// Degrees as IFC counts them: degrees, minutes, seconds and millionths, all with the same sign.
export function compound(degrees: number): number[] {
  const sign = degrees < 0 ? -1 : 1;
  const millionths = Math.round(Math.abs(degrees) * 3600e6);
  const seconds = Math.floor(millionths / 1e6);
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60, millionths % 1e6].map((part) => sign * part || 0);
}
