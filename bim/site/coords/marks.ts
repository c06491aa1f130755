/// Where a model's coordinates come from, and what they are at a point: the marks and the lines of the readouts.

import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { coordNumber, crsUnitNote, isMetric, lenMark, unitMark, type DisplayUnit } from '../../../shell/units/display';
import { apply, invert, type Matrix, type Vec3 } from '../../ifc/geometry/math';
import type { Marker } from '../../plan/canvas/marks';
import type { Level } from '../../model/levels';
import { ModelWriter } from '../../write/writer';
import type { ModelEntry } from '../../core/state';
import { readSurveyPoint } from '../georef/georef-model';
import { dms, fileToMap, readGeoref, type GeorefRecord } from '../georef/ifc-geo';

export interface Markers {
  origin: Vec3; // file millimetres, Z up
  survey: { at: Vec3; georef: GeorefRecord } | null;
  same: boolean; // one mark serves for both
  georef: GeorefRecord | null;
  unitMm: number; // millimetres per file unit
}

const NEAR = 1; // mm

/// The survey point is the one whose map coordinates were given or, for a model that is on no map, the one that the
/// site's longitude and latitude describe.
export function readMarkers({ ifc: { api, mid }, editor }: ModelEntry): Markers {
  const w = new ModelWriter(editor.W, api, mid);
  const { unitMm } = w;
  const georef = readGeoref(api, mid);
  const own = georef && (georef.kind === 'map' ? readSurveyPoint(w) : georef.origin);
  const at = own?.map((each) => each * unitMm) as Vec3 | undefined;
  return { origin: [0, 0, 0], survey: at ? { at, georef: georef! } : null, same: !at || Math.hypot(...at) < NEAR, georef, unitMm };
}

/// What the survey point's mark says of where it is.
export function surveyWhere({ survey, unitMm }: Markers, units: DisplayUnit): string {
  if (!survey) return '';
  const { georef, at } = survey;
  return georef.kind === 'map' ? mapText(georef, at, unitMm, units) : `${dms(georef.lat, 'lat')}, ${dms(georef.lon, 'lon')}`;
}

export const planToFile = (matrix: Matrix, [x, y]: Point): Vec3 => apply(matrix, x, y, 0);

export function fileToPlan(matrix: Matrix, [x, y, z]: Vec3): Point | null {
  const back = invert(matrix);
  if (!back) return null;
  const at = apply(back, x, y, z);
  return [at[0], at[1]];
}

export function planMarkers(marks: Markers, matrix: Matrix): Marker[] {
  const marker = (at: Vec3, kind: Marker['kind']) => {
    const p = fileToPlan(matrix, at);
    return p ? [{ p, kind, label: t(`coords.${kind}`) }] : [];
  };
  if (marks.same) return marker(marks.origin, marks.survey ? 'both' : 'origin');
  return [...marker(marks.origin, 'origin'), ...marker(marks.survey!.at, 'survey')];
}

/// The storey that a height belongs to: the highest one that isn't above it.
export function levelFor(levels: readonly Level[], z: number): Level | null {
  const sorted = levels.toSorted((a, b) => a.elevation - b.elevation);
  return sorted.findLast(({ elevation }) => elevation <= z + NEAR) ?? sorted[0] ?? null;
}

export const levelLine = ({ name, elevation }: Level, units: DisplayUnit): string => t('coords.level.plan', { level: name, h: lenMark(elevation, units) });

/// Lines of x, y and, with a height, z.
export function readout([x, y, z]: readonly number[], units: DisplayUnit): string {
  const named = [x, y, z].flatMap((value, at) => (value === undefined ? [] : [`${'XYZ'[at]} ${coordNumber(value, units)}`]));
  return `${named.join('  ')} ${unitMark(units === 'ftin' ? 'ftdec' : units)}`;
}

const OWN_UNIT: Readonly<Record<string, string>> = { 'us-ft': 'coords.unit.ftus', ft: 'coords.unit.ft', m: 'coords.unit.m' };

/// Easting and northing of a point in file millimetres: in metres for people who work metric, else in feet. Feet are
/// those of the map, as the two kinds lie a few feet apart over the length of a state.
export function mapText(georef: GeorefRecord, at: readonly number[], unitMm: number, units: DisplayUnit): string {
  if (georef.kind !== 'map') return '';
  const metric = isMetric(units);
  const survey = Math.abs(georef.mapUnitM - 1200 / 3937) < 1e-9;
  const [e, n] = fileToMap(georef, at.map((mm) => mm / unitMm)).map((m) => (m / (metric ? 1 : survey ? georef.mapUnitM : 0.3048)).toFixed(3));
  const note = crsUnitNote(metric ? 'm' : 'ft', survey ? 'us-ft' : Math.abs(georef.mapUnitM - 0.3048) < 1e-9 ? 'ft' : 'm');
  return `${t('coords.map', { e, n, unit: metric ? 'm' : 'ft' })}${note && OWN_UNIT[note] ? ` (${t(OWN_UNIT[note])})` : ''}`;
}
