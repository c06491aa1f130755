/// Surfaces as civil engineers exchange them: LandXML, in which the northing stands before the easting.

import { childOf, childrenOf, element, parseXml, type XmlNode } from '../../../base/xml';
import { METRES_PER } from '../systems/system';
import type { SurveySurface } from './survey';

/**
 * Coordinates stay in the file's own units; multiplying by unitMm gives millimetres.
 */
export interface LandXml {
  surfaces: SurveySurface[];
  unitMm: number;
  code: number | null; // EPSG
}

/// Millimetres of the linear units.
const UNITS: Readonly<Record<string, number>> = {
  millimeter: 1, centimeter: 10, meter: 1000, kilometer: 1e6, foot: 304.8, USSurveyFoot: METRES_PER.ftUS * 1000, inch: 25.4, mile: 1_609_344,
};

/**
 * Blank text gives a single 0 and a word gives NaN. The callers ask for three finite numbers, so
 * neither becomes a point.
 */
const numbersIn = (text: string): number[] => text.trim().split(/\s+/).map(Number);

/// Throws for what is no LandXML.
export function readLandXml(text: string): LandXml {
  const root = parseXml(text);
  if (root.name !== 'LandXML') throw new Error('LandXML');
  const units = childOf(root, 'Units')?.children[0];
  // A missing or unreadable code becomes NaN, which fails the test for being above 0 and ends up
  // as null.
  const code = Number(childOf(root, 'CoordinateSystem')?.attrs.epsgCode);
  const surfaces = childrenOf(root, 'Surfaces').flatMap((group) => childrenOf(group, 'Surface')).flatMap((node) => surfaceOf(node) ?? []);
  // An unknown or missing linear unit counts as metres.
  return { surfaces, unitMm: UNITS[units?.attrs.linearUnit ?? ''] ?? 1000, code: code > 0 ? code : null };
}

/**
 * Takes the finished triangles if there are any, and otherwise the points and breaklines from
 * which a surface can be made. Returns null when there is too little for either.
 */
function surfaceOf(node: XmlNode): SurveySurface | null {
  const name = node.attrs.name ?? '';
  const definition = childOf(node, 'Definition');
  const pts: SurveySurface['pts'] = [];
  // From a point's id to its position in pts, as faces name their corners by id.
  const places = new Map<string, number>();
  for (const each of childrenOf(childOf(definition, 'Pnts'), 'P')) {
    const [y, x, z] = numbersIn(each.text);
    // A point that is skipped here gets no place, so the faces that name it are dropped below as
    // well.
    if (![x, y, z].every(Number.isFinite)) continue;
    // A point without an id is known by its number among the points kept so far, counted from 1.
    places.set(each.attrs.id ?? String(pts.length + 1), pts.length);
    pts.push({ x, y, z });
  }
  const faces = childrenOf(definition, 'Faces').flatMap((group) => childrenOf(group, 'F')).flatMap((face) => {
    // 1 marks a triangle that is only there to fill the hull
    const corners = face.attrs.i === '1' ? [] : face.text.trim().split(/\s+/).map((id) => places.get(id));
    // Hidden faces arrive here with no corners and fall out by the length test.
    return corners.length >= 3 && corners.every((each) => each !== undefined) ? (corners.slice(0, 3) as number[]) : [];
  });
  // With triangles at hand the source data is left unread.
  if (faces.length) return { name, pts, faces, lines: [] };

  const source = childOf(node, 'SourceData');
  const rows = (text: string) => {
    const numbers = numbersIn(text);
    // Splits a flat list into threes, northing first: 200 100 5 becomes x 100, y 200, z 5. Of
    // seven numbers the last is left over and dropped.
    return Array.from({ length: Math.floor(numbers.length / 3) }, (_, i) => ({ x: numbers[3 * i + 1], y: numbers[3 * i], z: numbers[3 * i + 2] })).filter(({ x, y, z }) => [x, y, z].every(Number.isFinite));
  };
  const lists = (group: string, item: string) => childrenOf(childOf(source, group), item).map((each) => rows(childOf(each, 'PntList3D')?.text ?? ''));
  // Points may stand in three places: in the definition, in single DataPoint elements, or in one
  // list directly under DataPoints.
  const points = [...pts, ...lists('DataPoints', 'DataPoint').flat(), ...childrenOf(source, 'DataPoints').flatMap((each) => rows(childOf(each, 'PntList3D')?.text ?? ''))];
  // A breakline needs two points to have a direction.
  const lines = lists('Breaklines', 'Breakline').filter((line) => line.length > 1);
  // Points on breaklines count towards the three that a surface needs.
  return points.length + lines.flat().length > 2 ? { name, pts: points, faces: [], lines } : null;
}

/**
 * Flat arrays: three coordinates to a point and three indices to a triangle, the indices counting
 * points from 0.
 */
export interface WrittenSurface {
  name: string;
  pos: ArrayLike<number>; // x, y, z in mm
  idx: ArrayLike<number>;
}

/// Coordinates are written in metres or feet.
export function landXml(surfaces: readonly WrittenSurface[], { project, unit, now = new Date() }: { project: string; unit: 'm' | 'ft'; now?: Date }): string {
  const factor = unit === 'm' ? 1000 : 304.8;
  // Four decimals of a metre resolve 0.1 mm, and five of a foot are finer still. 1234.5 mm is
  // written as 1.2345 or 4.05020.
  const figure = (mm: number) => (mm / factor).toFixed(unit === 'm' ? 4 : 5);
  // Date and time are in UTC, without fractions of a second. Passing now makes the output
  // repeatable.
  const [date, time] = now.toISOString().slice(0, 19).split('T');
  const metric = { areaUnit: 'squareMeter', linearUnit: 'meter', volumeUnit: 'cubicMeter', temperatureUnit: 'celsius', pressureUnit: 'HPA', angularUnit: 'decimal degrees', directionUnit: 'decimal degrees' };
  const imperial = { areaUnit: 'squareFoot', linearUnit: 'foot', volumeUnit: 'cubicYard', temperatureUnit: 'fahrenheit', pressureUnit: 'inHG', angularUnit: 'decimal degrees', directionUnit: 'decimal degrees' };
  const written = surfaces.map(({ name, pos, idx }) => {
    const points: string[] = [];
    // Writes y before x, the order readLandXml expects. Ids count from 1, so the point that starts
    // at index 3 gets the id 2.
    for (let i = 0; i < pos.length; i += 3) points.push(`<P id="${i / 3 + 1}">${figure(pos[i + 1])} ${figure(pos[i])} ${figure(pos[i + 2])}</P>`);
    const faces: string[] = [];
    // The indices are raised by one to match those ids.
    for (let i = 0; i < idx.length; i += 3) faces.push(`<F>${idx[i] + 1} ${idx[i + 1] + 1} ${idx[i + 2] + 1}</F>`);
    return element('Surface', { name }, element('Definition', { surfType: 'TIN' }, [element('Pnts', {}, points), element('Faces', {}, faces)]));
  });
  const body = [
    element('Units', {}, unit === 'm' ? element('Metric', metric) : element('Imperial', imperial)),
    element('Project', { name: project }),
    element('Application', { name: 'Halvyn' }),
    element('Surfaces', {}, written),
  ];
  return `<?xml version="1.0" encoding="UTF-8"?>\n${element('LandXML', { xmlns: 'http://www.landxml.org/schema/LandXML-1.2', version: '1.2', date, time }, body)}\n`;
}
