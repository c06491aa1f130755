/// Reads the alignments of an IFC 4.3 file into the suite's alignment model, in project units and map
/// coordinates. The layouts nested in an alignment give its segments; its curve, where it has one, gives the
/// densified line.

import type { Translate } from '../../../base/texts';
import { GeoCtx, type GeoReference } from '../geometry/context';
import { curveStations, integrated } from '../geometry/curves/alignment';
import { apply, type Matrix } from '../geometry/math';
import type { IfcFile } from '../model';
import {
  headingAt,
  heightAt,
  type AlignmentModel,
  type Cant,
  type Design,
  type HorizontalKind,
  type HorizontalSegment,
  type Pi,
  type PolyPoint,
  type Pvi,
  type VerticalKind,
  type VerticalSegment,
} from './alignment-model';
import texts from './alignment.texts';
import { linearOf } from './read43';

export type ProjectUnit = 'm' | 'ft';
const METRES: Record<ProjectUnit, number> = { m: 1, ft: 0.3048 };

type Property = number | string | boolean | undefined;

/// Property values by object, set name and property name.
export interface PropertyIndex {
  get(object: number): Map<string, Map<string, Property>> | undefined;
}

export interface ReadFrame {
  file: IfcFile;
  g: GeoCtx;
  props: PropertyIndex;
  nested: Map<number, number[]>; // what an object is made of, in order
  raw: string; // the file's schema name, upper case
  fileUnit: number; // metres per file unit
  pu: ProjectUnit;
  k: number; // project units per file unit
  geo: GeoReference | undefined;
  rot: number;
  sc: number;
  LEN: number; // a file length in project units, the map's scale applied
  toProject(x: number, y: number, z: number): [number, number, number];
}

/// The property index of a file. An object's sets are read when they are first asked for: a big file has
/// far more than its alignments need.
export function props(file: IfcFile, g: GeoCtx): PropertyIndex {
  const relations = file.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects');
  const known = new Map<number, Map<string, Map<string, Property>>>();
  const valueOf = (property: number): Property => {
    const value = g.a(property, 'NominalValue');
    if (value === null || typeof value !== 'object' || !('typed' in value)) return undefined;
    return g.enm(value) !== undefined ? g.enm(value) === 'T' : (g.num(value) ?? g.str(value) ?? g.bool(value));
  };
  return {
    get(object) {
      const kept = known.get(object);
      if (kept) return kept;
      const sets = new Map<string, Map<string, Property>>();
      for (const relation of relations.get(object) ?? []) {
        const set = g.r(relation, 'RelatingPropertyDefinition');
        if (g.t(set) !== 'IFCPROPERTYSET') continue;
        const values = g.refs(g.a(set, 'HasProperties')).filter((p) => g.t(p) === 'IFCPROPERTYSINGLEVALUE');
        sets.set(g.str(g.a(set, 'Name')) ?? '', new Map(values.map((p) => [g.str(g.a(p, 'Name')) ?? '', valueOf(p)])));
      }
      if (!sets.size) return undefined;
      known.set(object, sets);
      return sets;
    },
  };
}

/// Without a stated project unit, a file in metres is read in metres and any other in feet.
export function readFrame(file: IfcFile, units?: ProjectUnit): ReadFrame {
  const g = new GeoCtx(file);
  const fileUnit = g.lengthUnit;
  const pu = units ?? (Math.abs(fileUnit - 1) <= 1e-9 ? 'm' : 'ft');
  const k = fileUnit / METRES[pu];
  const geo = g.georef;
  const sc = geo?.scale || 1;
  const index = props(file, g);
  const site = index.get(g.firstOf('IFCSITE') ?? -1)?.get('Orvane_Site');
  const origin = ['OriginEasting', 'OriginNorthing'].map((name) => {
    const value = site?.get(name);
    return typeof value === 'number' && Number.isFinite(value) ? value : 0;
  });
  const nested = new Map<number, number[]>();
  for (const relation of file.ofType('IFCRELNESTS', true)) {
    const whole = g.r(relation, 'RelatingObject');
    if (whole !== undefined) nested.set(whole, [...(nested.get(whole) ?? []), ...g.refs(g.a(relation, 'RelatedObjects'))]);
  }
  return {
    file,
    g,
    props: index,
    nested,
    raw: file.fileSchema.toUpperCase(),
    fileUnit,
    pu,
    k,
    geo,
    rot: geo?.rotation ?? 0,
    sc,
    LEN: sc * k,
    toProject(x, y, z) {
      const p = geo ? apply(geo.matrix, x, y, z) : [x + origin[0], y + origin[1], z];
      return [p[0] * k, p[1] * k, p[2] * k];
    },
  };
}

/// The alignments of a file that state a layout or a curve.
export function readAlignments(file: IfcFile, options: { units?: ProjectUnit; t?: Translate } = {}): AlignmentModel[] {
  if (!file.schema.has('IFCALIGNMENT')) return [];
  const frame = readFrame(file, options.units);
  return file
    .ofType('IFCALIGNMENT', true)
    .map((id) => readAlignment(frame, id, options.t))
    .filter((model) => model.h.length > 0 || model.poly.length > 1);
}

function readAlignment(frame: ReadFrame, id: number, t: Translate | undefined): AlignmentModel {
  const { g, LEN } = frame;
  const start = startStation(frame, id);
  const horizontal = layout(frame, id, 'IFCALIGNMENTHORIZONTAL');
  const h = readHorizontal(frame, horizontal, g.placement(g.r(horizontal, 'ObjectPlacement') ?? g.r(id, 'ObjectPlacement')), start);
  const profile = designOf(frame, layout(frame, id, 'IFCALIGNMENTVERTICAL')).map((d) => ({
    kind: (g.enm(g.a(d, 'PredefinedType')) ?? 'CONSTANTGRADIENT') as VerticalKind,
    d0: g.n(d, 'StartDistAlong', 0) * LEN,
    len: g.n(d, 'HorizontalLength', 0) * LEN,
    z0: frame.toProject(0, 0, g.n(d, 'StartHeight', 0))[2],
    g0: g.n(d, 'StartGradient', 0),
    g1: g.n(d, 'EndGradient', 0),
  }));
  const v = profile
    .filter((s) => s.len > NOTHING)
    .sort((a, b) => a.d0 - b.d0)
    .map(({ d0, ...rest }): VerticalSegment => ({ ...rest, sta: start + d0 }));
  const { pvis, notes } = layoutToPvis(profile, start, t);
  const poly = polyOf(frame, id, start) ?? densified(h, v);
  const length = h.reduce((sum, s) => sum + s.len, 0) || (poly.length ? poly[poly.length - 1].sta - start : 0);
  const design = designRecord(frame, id);
  return {
    name: g.str(g.a(id, 'Name')) ?? '',
    start,
    end: start + length,
    length,
    h,
    v: v.length ? v : null,
    pis: pisOf(h),
    pvis,
    poly,
    superEvents: superEvents(frame, id, start),
    cant: readCant(frame, layout(frame, id, 'IFCALIGNMENTCANT'), start),
    ...(design && { design }),
    ...(notes.length && { notes }),
  };
}

const NOTHING = 1e-9; // segments no longer than this only mark an end

/// The layout of a class nested in an alignment; several profiles may share the alignment above them.
function layout({ g, nested, file }: ReadFrame, id: number, type: string): number | undefined {
  const own = (nested.get(id) ?? []).find((part) => g.t(part) === type);
  if (own !== undefined) return own;
  const above = g.r(file.inverse('IFCRELAGGREGATES', 'RelatedObjects').get(id)?.[0], 'RelatingObject');
  return g.t(above) === 'IFCALIGNMENT' ? (nested.get(above ?? -1) ?? []).find((part) => g.t(part) === type) : undefined;
}

/// The design parameters of a layout's segments, in order.
function designOf({ g, nested }: ReadFrame, id: number | undefined): number[] {
  return (nested.get(id ?? -1) ?? []).map((segment) => g.r(segment, 'DesignParameters')).filter((d) => d !== undefined);
}

function readHorizontal(frame: ReadFrame, id: number | undefined, placement: Matrix, start: number): HorizontalSegment[] {
  const { g, LEN, rot } = frame;
  const turn = rot + Math.atan2(placement[1], placement[0]);
  let sta = start;
  const out: HorizontalSegment[] = [];
  for (const d of designOf(frame, id)) {
    const len = g.n(d, 'SegmentLength', 0) * LEN;
    if (len <= NOTHING) continue;
    const [px, py, pz = 0] = g.point(g.r(d, 'StartPoint'));
    const [x, y] = frame.toProject(...apply(placement, px, py, pz));
    const kind = (g.enm(g.a(d, 'PredefinedType')) ?? 'LINE') as HorizontalKind;
    const [r0, r1] = [g.n(d, 'StartRadiusOfCurvature', 0) * LEN, g.n(d, 'EndRadiusOfCurvature', 0) * LEN];
    const segment: HorizontalSegment = { kind, x, y, dir: g.n(d, 'StartDirection', 0) * g.angleUnit + turn, r0, r1, len, sta };
    if (kind !== 'LINE' && kind !== 'CIRCULARARC') {
      const [k0, k1] = [r0 ? 1 / r0 : 0, r1 ? 1 / r1 : 0];
      if (k0 !== k1) segment.Lp = Math.abs((k0 * len) / (k1 - k0));
    }
    out.push(segment);
    sta += len;
  }
  return out;
}

/// The station at the alignment's start: a referent states one somewhere along it.
function startStation({ g, nested, props: index, k, LEN }: ReadFrame, id: number): number {
  for (const part of nested.get(id) ?? []) {
    if (g.t(part) !== 'IFCREFERENT') continue;
    const station = index.get(part)?.get('Pset_Stationing')?.get('Station');
    if (typeof station !== 'number') continue;
    return station * k - (linearOf(g, g.r(part, 'ObjectPlacement'))?.distance ?? 0) * LEN;
  }
  return 0;
}

function superEvents({ g, nested, props: index, LEN }: ReadFrame, id: number, start: number): AlignmentModel['superEvents'] {
  const out: AlignmentModel['superEvents'] = [];
  for (const part of nested.get(id) ?? []) {
    if (g.t(part) !== 'IFCREFERENT' || g.enm(g.a(part, 'PredefinedType')) !== 'SUPERELEVATIONEVENT') continue;
    const slope = index.get(part)?.get('Pset_Superelevation')?.get('Superelevation');
    const distance = linearOf(g, g.r(part, 'ObjectPlacement'))?.distance;
    if (distance !== undefined) out.push({ sta: start + distance * LEN, slope: typeof slope === 'number' ? slope : 0 });
  }
  return out.sort((a, b) => a.sta - b.sta);
}

function readCant(frame: ReadFrame, id: number | undefined, start: number): Cant | null {
  const { g, LEN, fileUnit } = frame;
  const mm = fileUnit * 1000;
  const segments = designOf(frame, id)
    .map((d) => {
      const [left0, right0] = [g.n(d, 'StartCantLeft', 0) * mm, g.n(d, 'StartCantRight', 0) * mm];
      return {
        kind: g.enm(g.a(d, 'PredefinedType')) ?? 'CONSTANTCANT',
        start: g.n(d, 'StartDistAlong', 0) * LEN,
        length: g.n(d, 'HorizontalLength', 0) * LEN,
        left0,
        left1: g.n(d, 'EndCantLeft', left0 / mm) * mm,
        right0,
        right1: g.n(d, 'EndCantRight', right0 / mm) * mm,
      };
    })
    .filter((s) => s.length > NOTHING);
  if (!segments.length) return null;
  const curves = segments
    .filter((s) => s.kind === 'CONSTANTCANT' && s.left0 !== s.right0)
    .map((s) => ({ sc: start + s.start, cs: start + s.start + s.length, cant: Math.abs(s.right0 - s.left0) }));
  return { gauge: g.n(id, 'RailHeadDistance', 0) * mm, segments, curves };
}

function designRecord({ props: index }: ReadFrame, id: number): Design | undefined {
  const set = index.get(id)?.get('Orvane_Alignment');
  const speed = set?.get('DesignSpeedValue');
  const cls = set?.get('DesignClass');
  const hasSpeed = typeof speed === 'number' && Number.isFinite(speed);
  const hasClass = typeof cls === 'string' && cls !== '';
  if (!hasSpeed && !hasClass) return undefined;
  return { ...(hasSpeed && { speed }), unit: set?.get('DesignSpeedUnit') === 'mph' ? 'mph' : 'km/h', ...(hasClass && { cls }) };
}

/// The densified line from the alignment's own curve; of several, the one with heights.
function polyOf({ g, toProject, LEN }: ReadFrame, id: number, start: number): PolyPoint[] | undefined {
  const items = g.refs(g.a(g.r(id, 'Representation'), 'Representations')).flatMap((rep) => g.refs(g.a(rep, 'Items')));
  const curves = items.filter((item) => g.is(item, 'IFCCURVE'));
  let curve: number | undefined = curves.find((item) => g.r(item, 'BaseCurve') !== undefined) ?? curves[0];
  // a reference curve follows the rails' middle: the alignment itself lies below it
  if (g.t(curve) === 'IFCSEGMENTEDREFERENCECURVE') curve = g.r(curve, 'BaseCurve');
  const { pts, dist } = curveStations(g, curve);
  if (pts.length < 2) return undefined;
  const placement = g.placement(g.r(id, 'ObjectPlacement'));
  return pts.map((p, i) => {
    const [x, y, z] = toProject(...apply(placement, p[0], p[1], p[2]));
    return { x, y, z, sta: start + dist[i] * LEN };
  });
}

/// The densified line reckoned from the segments, for files that state no curve: a point every 2 units or
/// so, and one wherever a segment or a gradient begins.
export function densified(h: readonly HorizontalSegment[], v: readonly VerticalSegment[]): PolyPoint[] {
  const out: PolyPoint[] = [];
  const bends = v.some((s) => s.kind !== 'CONSTANTGRADIENT');
  for (const segment of h) {
    const { kind, x, y, len, sta } = segment;
    const at = integrated((s) => headingAt(segment, s));
    const n = kind === 'LINE' && !bends ? 1 : Math.min(400, Math.max(2, Math.ceil(len / 2)));
    const stops = Array.from({ length: n + 1 }, (_, i) => (len * i) / n);
    const breaks = v.map((s) => s.sta - sta).filter((d) => d > 0 && d < len);
    for (const s of [...stops, ...breaks].sort((a, b) => a - b)) {
      if (out.length && sta + s - out[out.length - 1].sta <= NOTHING) continue;
      const [dx, dy] = at(s);
      out.push({ x: x + dx, y: y + dy, z: levelAt(v, sta + s), sta: sta + s });
    }
  }
  return out;
}

function levelAt(v: readonly VerticalSegment[], sta: number): number {
  const segment = v.find((s) => sta <= s.sta + s.len) ?? v[v.length - 1];
  return segment ? heightAt(segment, sta - segment.sta) : 0;
}

/// The points of intersection of a horizontal layout. Each arc has one, with the transitions beside it; two
/// arcs that follow one another without a straight point between them have one each.
export function pisOf(h: readonly HorizontalSegment[]): Pi[] {
  if (!h.length) return [];
  const end = (s: HorizontalSegment): { x: number; y: number; dir: number } => {
    const [dx, dy] = integrated((d) => headingAt(s, d))(s.len);
    return { x: s.x + dx, y: s.y + dy, dir: headingAt(s, s.len) };
  };
  const out: Pi[] = [{ x: h[0].x, y: h[0].y, r: 0, ls1: 0, ls2: 0 }];
  let curve: HorizontalSegment[] = [];
  const close = (): void => {
    if (!curve.length) return;
    const a = curve[0];
    const b = end(curve[curve.length - 1]);
    const arc = curve.findIndex((s) => s.kind === 'CIRCULARARC');
    const peak = arc < 0 ? curve.findIndex((s) => s.r1 !== 0) : arc;
    const sum = (list: HorizontalSegment[]): number => list.reduce((total, s) => total + s.len, 0);
    const [ls1, ls2] = arc < 0 ? [sum(curve.slice(0, peak + 1)), sum(curve.slice(peak + 1))] : [sum(curve.slice(0, arc)), sum(curve.slice(arc + 1))];
    const det = Math.sin(b.dir - a.dir);
    const along = Math.abs(det) < 1e-9 ? 0 : ((b.x - a.x) * Math.sin(b.dir) - (b.y - a.y) * Math.cos(b.dir)) / det;
    const r = Math.abs(arc < 0 ? (curve[peak]?.r1 ?? 0) : curve[arc].r0);
    out.push({ x: a.x + along * Math.cos(a.dir), y: a.y + along * Math.sin(a.dir), r, ls1, ls2 });
    curve = [];
  };
  for (const s of h) {
    const before = curve[curve.length - 1];
    const turns = Math.sign(s.r0 || s.r1);
    // a new curve begins where the line is straight, turns the other way or comes to a second arc
    const straight = before !== undefined && before.r1 === 0 && s.r0 === 0;
    const other = before !== undefined && turns !== Math.sign(before.r0 || before.r1);
    const second = s.kind === 'CIRCULARARC' && curve.some((c) => c.kind === 'CIRCULARARC');
    if (s.kind === 'LINE' || straight || other || second) close();
    if (s.kind !== 'LINE') curve.push(s);
  }
  close();
  const last = end(h[h.length - 1]);
  out.push({ x: last.x, y: last.y, r: 0, ls1: 0, ls2: 0 });
  return out;
}

/// A vertical segment as a layout states it: distances from the alignment's start.
export interface LayoutSegment {
  kind: VerticalKind;
  d0: number;
  len: number;
  z0: number;
  g0: number;
  g1: number;
}

/// The points of vertical intersection of a layout, with notes on curves that are carried as parabolas.
export function layoutToPvis(
  segments: readonly LayoutSegment[],
  start = 0,
  t: Translate = (key) => texts[key as keyof typeof texts] ?? key,
): { pvis: Pvi[]; notes: string[] } {
  const pvis: Pvi[] = [];
  const notes = new Set<string>();
  const used = segments.filter((s) => s.len > NOTHING).sort((a, b) => a.d0 - b.d0);
  if (!used.length) return { pvis, notes: [] };
  pvis.push({ sta: start + used[0].d0, z: used[0].z0, L: 0 });
  used.forEach(({ kind, d0, len, z0, g0 }, i) => {
    if (kind === 'CIRCULARARC') notes.add(t('ifc.in.al.vcircle'));
    if (kind === 'CLOTHOID') notes.add(t('ifc.in.al.vclothoid'));
    const next = used[i + 1];
    if (kind !== 'CONSTANTGRADIENT') pvis.push({ sta: start + d0 + len / 2, z: z0 + (g0 * len) / 2, L: len });
    else if (next?.kind === 'CONSTANTGRADIENT' && Math.abs(next.g0 - g0) > 1e-12) pvis.push({ sta: start + d0 + len, z: z0 + g0 * len, L: 0 });
  });
  const { kind, d0, len, z0, g0, g1 } = used[used.length - 1];
  pvis.push({ sta: start + d0 + len, z: z0 + (kind === 'CONSTANTGRADIENT' ? g0 : (g0 + g1) / 2) * len, L: 0 });
  return { pvis, notes: [...notes] };
}
