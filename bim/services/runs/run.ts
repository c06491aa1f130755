/// A run: a pipe, duct, tray or conduit drawn as a line of corners on one storey. Lengths are millimetres and points
/// stand in the storey's plan, z above the storey. The corners are kept as drawn; the fall is laid over them.

import { add, cross, dot, mul, sub, unit, type Vector } from '../../../base/plane-frame';
import type { Point } from '../../../base/plane';
import { bendRadius, brPipeSize, brSizesFor, MM, pipeForFlow as forFlow, pipeSize, sizesFor, type DuctShape, type PipeSize, type Units } from '../../../engines/flow';
import { isCarrier, type RunKind } from './systems';

export type RunEnd = { eq: string; port: string } | null; // GlobalId of the equipment and the name of its port

export interface ValveRecord {
  s: number; // along the run's fallen centre line
  kind: string;
  fam?: string;
  kpa?: number; // a regulator's outlet
}

export interface Instrument {
  s: number;
  tag: string;
  kind: string;
  loc: string;
}

/// What is kept of a run in the file.
export interface RunFields {
  kind: RunKind;
  system: string;
  mat: string;
  cls: string;
  size: string;
  shape: DuctShape;
  w: number;
  h: number;
  flex: boolean;
  insulation: number;
  slope: number; // fall per length in plan
  flow: number; // L/s
  points: Vector[];
  ends: [RunEnd, RunEnd];
  valves: ValveRecord[];
  instruments: Instrument[];
  instrumentsSet: boolean;
}

export interface Run extends RunFields {
  id: number; // of the assembly
  guid: string;
  storey: number;
  parts: number[];
  keys: string[]; // what each part was last written from
}

export interface RunSection {
  kind: RunKind;
  round: boolean;
  shape: DuctShape;
  flex?: boolean;
  od: number | null;
  wall?: number;
  id?: number;
  nps?: number;
  w: number;
  h: number;
  R?: number; // bend radius of a pipe
  label: string;
  p?: PipeSize;
}

// Sizes

/// Where else pipe sizes come from: specifications of the model.
export interface PipeSource {
  sizes(mat: string): string[] | null;
  size(mat: string, size: string): PipeSize | null;
  materials(): readonly (readonly [mat: string, name: string])[];
  usual(system: string): { mat: string; insulation: number } | null; // what new pipes of a system are made of
}
export const pipeSources: PipeSource[] = [];

const MATERIALS = ['copper', 'steel', 'pvc', 'pex', 'pvc-sold', 'pvc-esg', 'acr'] as const;

/// What pipes are made of, with the project's own specifications.
export const pipeMaterials = (t: (key: string) => string): (readonly [mat: string, label: string])[] => [...MATERIALS.map((mat) => [mat, t(`mep.mat.${mat}`)] as const), ...pipeSources.flatMap((source) => source.materials())];

export function pipeRow(mat: string, cls: string, size: string): PipeSize | null {
  for (const source of pipeSources) {
    const found = source.size(mat, size);
    if (found) return found;
  }
  return brPipeSize(mat, cls, size) ?? pipeSize(mat, cls, size);
}

/// A size's nominal diameter in mm, by which sizes are ordered.
export const dnOf = ({ dn, nps }: PipeSize) => dn ?? nps * MM;

/// The sizes that a material and class come in, the smallest first.
export function pipeRows(mat: string, cls: string): PipeSize[] {
  const special = pipeSources.flatMap((source) => source.sizes(mat) ?? []);
  const names = special.length ? special : [...brSizesFor(mat, cls), ...sizesFor(mat, cls)];
  return names.flatMap((size) => pipeRow(mat, cls, size) ?? []).sort((a, b) => dnOf(a) - dnOf(b));
}

export const pipeForFlow = (mat: string, cls: string, q: number, vmax: number, u: Units = 'in') => forFlow(pipeRows(mat, cls), q, vmax, u);

export const pipeLabel = ({ label, size }: PipeSize): string => label ?? `${size}"`;

type Sized = Pick<RunFields, 'kind' | 'system' | 'mat' | 'cls' | 'size' | 'shape' | 'w' | 'h' | 'flex'>;

/// A run's cross-section, or null when its size does not exist.
export function sectionOf(run: Sized): RunSection | null {
  if (run.kind === 'pipe') {
    const p = pipeRow(run.mat, run.cls, run.size);
    if (!p) return null;
    const od = p.od * MM;
    return { kind: 'pipe', round: true, shape: 'round', od, wall: p.wall * MM, id: p.id * MM, nps: p.nps, w: od, h: od, R: bendRadius(p) * MM, label: pipeLabel(p), p };
  }
  const { shape, w } = run;
  const round = shape === 'round';
  const h = round ? w : run.h;
  const carrier = isCarrier(run.system);
  if (!['rect', 'round', 'oval'].includes(shape) || !(Math.min(w, h) >= (carrier ? 10 : 50)) || (shape === 'oval' && !(w > h))) return null;
  const flex = round && run.flex && !carrier;
  const label = round ? `Ø${Math.round(w)}${flex ? ' flex' : ''}` : `${Math.round(w)}×${Math.round(h)}`;
  return { kind: 'duct', round, shape, ...(flex && { flex }), od: round ? w : null, w, h, label };
}

// The line

const SAME = 0.5; // mm within which two corners count once

/// The corners with the fall applied.
export function runVertices({ points, slope }: Pick<RunFields, 'points' | 'slope'>): Vector[] {
  const verts: Vector[] = [];
  let fall = 0;
  for (const [i, p] of points.entries()) {
    const before = points[i - 1];
    if (before) fall += (slope || 0) * Math.hypot(p[0] - before[0], p[1] - before[1]);
    const v: Vector = [p[0], p[1], (p[2] || 0) - fall];
    const last = verts.at(-1);
    if (!last || Math.hypot(...sub(v, last)) > SAME) verts.push(v);
  }
  return verts;
}

export interface Leg {
  a: Vector;
  b: Vector;
  d: Vector;
  long: number;
  from: number; // along the run
}

export function legsOf(verts: readonly Vector[]): Leg[] {
  let from = 0;
  return verts.slice(1).map((b, i) => {
    const a = verts[i];
    const long = Math.hypot(...sub(b, a));
    const leg = { a, b, d: mul(sub(b, a), 1 / long), long, from };
    from += long;
    return leg;
  });
}

export const lengthOfRun = (run: Pick<RunFields, 'points' | 'slope'>): number => legsOf(runVertices(run)).reduce((sum, { long }) => sum + long, 0);

export interface AlongRun {
  s: number;
  d: number; // off the run in plan
  at: Vector;
  leg: number;
}

/// Where a point of the plan lies along a run.
export function along(run: Pick<RunFields, 'points' | 'slope'>, [x, y]: Point | Vector): AlongRun | null {
  let best: AlongRun | null = null;
  for (const [leg, { a, d, long, from }] of legsOf(runVertices(run)).entries()) {
    const flat = d[0] ** 2 + d[1] ** 2; // of a leg that climbs, only the plan counts
    const t = flat < 1e-12 ? 0 : Math.min(long, Math.max(0, ((x - a[0]) * d[0] + (y - a[1]) * d[1]) / flat));
    const at = add(a, mul(d, t));
    const off = Math.hypot(x - at[0], y - at[1]);
    if (!best || off < best.d) best = { s: from + t, d: off, at, leg };
  }
  return best;
}

const LEVEL = 0.9;
const isLevel = ({ d }: Pick<Leg, 'd'>) => Math.abs(d[2]) < LEVEL;

/// The side along which each leg's width lies. A riser keeps that of the leg before it.
export function legWds(legs: readonly Pick<Leg, 'd'>[]): Vector[] {
  const first = legs.find(isLevel);
  const across = ({ d }: Pick<Leg, 'd'>): Vector => unit([-d[1], d[0], 0])!;
  let running: Vector = first ? across(first) : [1, 0, 0];
  return legs.map((leg) => {
    if (isLevel(leg)) running = across(leg);
    return running;
  });
}

/// The radius on which a bend turns, on its centre line.
export function bendR(sec: Pick<RunSection, 'kind' | 'R' | 'flex' | 'round' | 'w' | 'h'>, d1: Vector, d2: Vector, wd?: Vector): number {
  if (sec.kind === 'pipe') return sec.R!;
  if (sec.round) return (sec.flex ? 1 : 1.5) * sec.w;
  const axis = unit(cross(d1, d2)) ?? [0, 0, 1];
  if (!wd) return Math.abs(axis[2]) > 0.7 ? sec.w : sec.h;
  return Math.abs(dot(axis, wd)) > 0.7 ? sec.h : sec.w;
}

/// How far a section reaches from its centre line towards a direction.
export function reachOf(sec: Pick<RunSection, 'round' | 'w' | 'h'>, wd: Vector, d: Vector, to: Vector): number {
  if (sec.round) return sec.w / 2;
  return (Math.abs(dot(to, wd)) * sec.w + Math.abs(dot(to, cross(d, wd))) * sec.h) / 2;
}

// Instruments

export const INST_LOCS = ['field', 'panel', 'board', 'hidden'];

/// A clean list of instruments from any input.
export function okInstruments(input: unknown): Instrument[] {
  if (!Array.isArray(input)) return [];
  const tags = new Set<string>();
  const found = input.slice(0, 200).flatMap((each: unknown): Instrument[] => {
    if (typeof each !== 'object' || each === null) return [];
    const { s, tag, kind, loc } = each as Record<string, unknown>;
    // eslint-disable-next-line no-control-regex
    const name = String(tag ?? '').replace(/[\u0000-\u001f\u007f]/g, '').trim().slice(0, 24);
    const letters = String(kind ?? '').toUpperCase().replace(/[^A-Z]/g, '').slice(0, 8);
    const at = typeof s === 'number' ? Math.round(s * 1000) / 1000 : NaN;
    if (!name || !letters || tags.has(name) || !(at >= 0 && at <= 1e8)) return [];
    tags.add(name);
    return [{ s: at, tag: name, kind: letters, loc: INST_LOCS.find((one) => one === loc) ?? 'field' }];
  });
  return found.sort((a, b) => a.s - b.s);
}
