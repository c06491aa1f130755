/// Servitudes: strips along a path and areas on which nothing may be built, such as a right of way. Each is an annotation
/// of the site, like the building lines beside which it is kept.

import { along, anticlockwise, centroidOf, distance, dot, inPolygon, left, perimeterOf, polygonArea, segmentDistance, sub, unit, type Point, type Polygon } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { op } from '../../write/operation';
import { choice, fieldRows, flag, label, length, ownSet, points, readFields, text } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { addToSite, markedWith } from '../terrain/marked';
import { siteMap } from '../terrain/ground-body';
import { PASSES, runsThrough } from './building-line';
import { ensureSite, fromSite, LINE_PSET, moved } from './plot';

export const SERVITUDE_KINDS = ['servitude', 'way', 'mains', 'drain', 'sight', 'nature'] as const;
export type ServitudeKind = (typeof SERVITUDE_KINDS)[number];
export const SERVITUDE = 'servitude'; // of a constraint, beside building lines

const FIELDS = {
  constraint: text('Kind'),
  shape: choice('Shape', 'strip', 'area'),
  points: points('Path'),
  closed: flag('Closed'),
  width: length('Width', 0),
  kind: choice('ServitudeKind', ...SERVITUDE_KINDS),
  reference: label('Reference'),
  derived: flag('Derived'),
};

export interface Servitude {
  id: number;
  guid: string;
  name: string;
  kind: ServitudeKind;
  reference: string; // of the deed
  shape: 'strip' | 'area';
  points: Point[]; // the path of a strip, the ring of an area
  width: number; // of a strip
  poly: Point[]; // what it covers
}

const MOST_WIDTH = 1e6; // mm
const SHORTEST = 10;
const SHARPEST = 0.2; // a corner of a strip reaches out to five times its half width at most

/// A path moved sideways to its left, with mitred corners.
function beside(path: Polygon, by: number): Point[] {
  return path.map((p, i) => {
    const way = (k: number) => unit(sub(path[k + 1], path[k])) ?? ([0, 0] as Point);
    const into = way(Math.max(0, i - 1));
    const out = way(Math.min(path.length - 2, i));
    const middle = unit(left([into[0] + out[0], into[1] + out[1]]));
    return middle ? along(p, middle, by / Math.max(SHARPEST, dot(middle, left(into)))) : along(p, left(into), by);
  });
}

export const stripAlong = (path: Polygon, width: number): Point[] => anticlockwise([...beside(path, width / 2), ...beside(path, -width / 2).reverse()]);

/// Whether two outlines share some ground; outlines that touch do not.
export function overlap(a: Polygon, b: Polygon): boolean {
  const deep = (ring: Polygon, p: Point) => inPolygon(ring, p) && ring.every((q, i) => segmentDistance(p, q, ring[(i + 1) % ring.length]) > PASSES);
  const middle = centroidOf(a);
  return runsThrough(a, [...b, b[0]]) || runsThrough(b, [...a, a[0]]) || (deep(a, middle) && deep(b, middle));
}

export function readServitudes(w: ModelWriter): Servitude[] {
  return markedWith(w, LINE_PSET, 'IFCANNOTATION').flatMap((id) => {
    const set = ownSet(w, id, LINE_PSET);
    if (!set) return [];
    const { constraint, shape, kind, reference, width, points: path } = readFields(set, FIELDS);
    if (constraint !== SERVITUDE || path.length < (shape === 'area' ? 3 : 2)) return [];
    const there = moved(fromSite(w), path);
    return [{ id, guid: w.guidOf(id) ?? '', name: w.read.str(w.read.a(id, 'Name')) ?? '', kind, reference, shape, width, points: there, poly: shape === 'area' ? there : stripAlong(there, width) }];
  });
}

type Drawn = Pick<Servitude, 'shape' | 'points' | 'width' | 'kind' | 'reference'>;

function writeServitude(w: ModelWriter, id: number, { shape, points: path, width, kind, reference }: Drawn): void {
  const area = shape === 'area';
  if (area ? path.length < 3 || Math.abs(polygonArea(path)) < 1e4 : path.length < 2 || perimeterOf(path) < 2 * SHORTEST) refuse('servitude.err.short');
  if (!area && !(width > 0 && width <= MOST_WIDTH)) refuse('servitude.err.width');
  const own = moved(siteMap(w), path);
  w.setShape(id, [w.rep('annotation', 'Annotation', 'GeometricCurveSet', [w.make('IFCGEOMETRICCURVESET', [w.H(w.polyline2(area ? own : stripAlong(own, width), true))])])]);
  w.upsertPset(id, LINE_PSET, fieldRows(w, FIELDS, { constraint: SERVITUDE, shape, points: own, closed: area, width: area ? 0 : width, kind, reference: reference.trim(), derived: false }));
}

/// A path that comes back to its first point is an area.
export const placeServitude = ({ points: drawn, width, kind }: { points: readonly Point[]; width: number; kind: ServitudeKind }) =>
  op((w) => {
    ensureSite(w);
    const area = drawn.length > 3 && distance(drawn[0], drawn[drawn.length - 1]) < 0.5;
    const { id } = addToSite(w, { className: 'IFCANNOTATION', name: t(`servitude.${kind}`), objectType: 'Servitude', predefined: 'USERDEFINED' });
    writeServitude(w, id, { shape: area ? 'area' : 'strip', points: area ? drawn.slice(0, -1) : [...drawn], width, kind, reference: '' });
    return { id, ids: [id] };
  });

export type ServitudeChange = Partial<Pick<Servitude, 'points' | 'width' | 'kind' | 'reference'>>;

export const changeServitude = (guid: string, change: ServitudeChange) =>
  op((w) => {
    const known = readServitudes(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    writeServitude(w, known.id, { ...known, ...change });
    // a name that only says the kind goes with it
    if (change.kind && known.name === t(`servitude.${known.kind}`)) w.write({ ...w.touch(known.id), Name: w.L(t(`servitude.${change.kind}`)) });
    return { id: known.id, ids: [known.id] };
  });

export function moveServitudesIn(w: ModelWriter, ids: ReadonlySet<number>, to: (p: Point) => Point): void {
  for (const each of readServitudes(w)) if (ids.has(each.id)) writeServitude(w, each.id, { ...each, points: each.points.map(to) });
}

export const removeServitudes = (guids: readonly string[]) =>
  op((w) => {
    const gone = readServitudes(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });
