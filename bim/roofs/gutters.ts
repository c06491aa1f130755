/// Gutters along the eaves of a roof: which edges have one, how each falls towards its outlets, and where the
/// downpipes stand. Places are in the plan of the roof.

import { add, along, anticlockwise, distance, mul, nearestOn, unit, sub, type Point } from '../../base/plane';
import type { BuiltRoof } from './roof-plan';

export const PROFILES = ['half', 'box'] as const;
export const PIPES = ['round', 'square'] as const;

export interface Gutters {
  on: true;
  profile: (typeof PROFILES)[number];
  width: number; // mm
  fall: number; // per length
  pipe: (typeof PIPES)[number];
  pipeSize: number; // mm
  to: string; // where the water goes
  edges: number[] | 'all'; // places in the outline
  outlets: { edge: number; t: number }[]; // `t` from 0 to 1 along the eaves; with none, each run has one at its end
  dry?: true; // unless somebody took the last one away
}

export const GUTTER_DEFAULTS: Gutters = { on: true, profile: 'half', width: 125, fall: 0.002, pipe: 'round', pipeSize: 80, to: 'ground', edges: 'all', outlets: [] };
export const FASCIA = 38.1; // mm, the board that a gutter hangs on
export const SHEET = 3; // mm thick
const LEAST = 300; // mm of eaves
const MOST_OUTLETS = 64;

const isEdge = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 999;

/// Usable settings from a record or its text; null where a roof has none.
export function cleanGutters(raw: unknown): Gutters | null {
  let given = raw;
  if (typeof given === 'string') {
    try {
      given = JSON.parse(given);
    } catch {
      return null;
    }
  }
  if (typeof given !== 'object' || given === null || Array.isArray(given)) return null;
  const set = given as Record<string, unknown>;
  if (set.on === false) return null;
  const number = (name: 'width' | 'fall' | 'pipeSize', least: number, most: number) => {
    const value = typeof set[name] === 'string' && !set[name] ? NaN : Number(set[name] ?? NaN);
    return value >= least && value <= most ? value : GUTTER_DEFAULTS[name];
  };
  const { to, edges, outlets } = set;
  return {
    on: true,
    profile: PROFILES.find((each) => each === set.profile) ?? GUTTER_DEFAULTS.profile,
    width: number('width', 50, 400),
    fall: number('fall', 0, 0.05),
    pipe: PIPES.find((each) => each === set.pipe) ?? GUTTER_DEFAULTS.pipe,
    pipeSize: number('pipeSize', 40, 250),
    to: typeof to === 'string' && to.trim() && to.length < 80 ? to : GUTTER_DEFAULTS.to,
    edges: Array.isArray(edges) ? [...new Set(edges.filter(isEdge))] : 'all',
    outlets: (Array.isArray(outlets) ? outlets : []).flatMap((outlet: unknown) => {
      const { edge, t } = (outlet ?? {}) as Record<string, unknown>;
      return isEdge(edge) && typeof t === 'number' && t >= 0 && t <= 1 ? [{ edge, t: Math.round(t * 1e4) / 1e4 }] : [];
    }).slice(0, MOST_OUTLETS),
    ...(set.dry === true && Array.isArray(outlets) && !outlets.length && { dry: true as const }),
  };
}

export interface Eave {
  edge: number;
  a: Point;
  b: Point;
  len: number;
}

export interface GutterRun extends Eave {
  out: Point; // away from the roof
  u: Point; // from a to b
  fallMm: number;
}

type Eaves = Pick<BuiltRoof, 'eave' | 'faces'>;

/// All eaves that are long enough for a gutter.
export const eaveList = ({ eave, faces }: Eaves): Eave[] =>
  eave.flatMap((a, edge): Eave[] => {
    const b = eave[(edge + 1) % eave.length];
    const len = distance(a, b);
    return len >= LEAST && faces.some((face) => face.edge === edge) ? [{ edge, a, b, len }] : [];
  });

export const hasGutter = ({ edges }: Pick<Gutters, 'edges'>, edge: number): boolean => edges === 'all' || edges.includes(edge);

export const gutterRuns = (plan: Eaves, set: Gutters): GutterRun[] =>
  eaveList(plan).filter(({ edge }) => hasGutter(set, edge)).map((eave): GutterRun => {
    const u = unit(sub(eave.b, eave.a))!;
    // outlines run anticlockwise
    return { ...eave, u, out: [u[1], -u[0]], fallMm: set.fall * eave.len };
  });

export interface Drainage {
  outlets: number[]; // mm along the run
  pieces: { s0: number; s1: number; high: number; outlet: number | null }[];
}

export function runDrainage({ edge, len }: Pick<GutterRun, 'edge' | 'len'>, set: Pick<Gutters, 'outlets' | 'dry'>): Drainage {
  const all = set.outlets.length || set.dry ? set.outlets.filter((outlet) => outlet.edge === edge).map(({ t }) => t * len) : [len];
  const outlets = all.sort((a, b) => a - b).filter((s, i, sorted) => i === 0 || s - sorted[i - 1] > 50);
  if (!outlets.length) return { outlets, pieces: [{ s0: 0, s1: len, high: 0, outlet: null }] };
  const cuts = [0, ...outlets.slice(1).map((s, i) => (outlets[i] + s) / 2), len];
  const pieces = outlets.flatMap((outlet, i) => [
    { s0: cuts[i], s1: outlet, high: cuts[i], outlet },
    { s0: outlet, s1: cuts[i + 1], high: cuts[i + 1], outlet },
  ]);
  return { outlets, pieces: pieces.filter(({ s0, s1 }) => s1 - s0 > 20) };
}

/// How far the middle of a gutter lies out from the eaves.
export const middleOut = ({ width }: Pick<Gutters, 'width'>): number => FASCIA + width / 2;

export interface Outlet {
  edge: number;
  s: number; // mm along the run
  c: Point; // middle of the downpipe
  run: GutterRun;
}

export const outletPoints = (plan: Eaves, set: Gutters): Outlet[] =>
  gutterRuns(plan, set).flatMap((run) =>
    runDrainage(run, set).outlets.map((at): Outlet => {
      const free = set.pipeSize / 2 + 10;
      const s = Math.max(free, Math.min(run.len - free, at));
      return { edge: run.edge, s, c: along(along(run.a, run.u, s), run.out, middleOut(set)), run };
    }));

/// The place on a gutter nearest to a point, or null when none is within reach.
export function nearestGutter(plan: Eaves, set: Gutters, p: Point, reach = 800): { edge: number; t: number; at: Point; dist: number } | null {
  let best: ReturnType<typeof nearestGutter> = null;
  for (const { edge, a, b, out, u, len } of gutterRuns(plan, set)) {
    const [from, to] = [a, b].map((end) => along(end, out, middleOut(set)));
    const t = nearestOn(p, from, to);
    const at = along(from, u, t * len);
    const dist = distance(p, at);
    if (dist <= reach && dist < (best?.dist ?? Infinity)) best = { edge, t: Math.round(t * 1e4) / 1e4, at, dist };
  }
  return best;
}

/// The gutter's section: x from its inner rim outwards, y up from its rims.
export function channel({ profile, width: W }: Pick<Gutters, 'profile' | 'width'>): Point[] {
  if (profile === 'box') {
    const H = 0.8 * W;
    return [[0, 0], [0, -H], [W, -H], [W, 0], [W - SHEET, 0], [W - SHEET, -H + SHEET], [SHEET, -H + SHEET], [SHEET, 0]];
  }
  const round = (r: number): Point[] => Array.from({ length: 13 }, (_, i) => add([W / 2, 0], mul([-Math.cos((i * Math.PI) / 12), -Math.sin((i * Math.PI) / 12)], r)));
  return [...round(W / 2), ...round(W / 2 - SHEET).reverse()];
}

/// The outer half of a section closed over its top, as the end of a gutter is.
export const endPlate = (section: readonly Point[]): Point[] => anticlockwise(section.slice(0, section.length / 2));

/// The settings for an outline whose edges have changed their places: `before` and `now` are their lasting names.
export function movedEdges(set: Gutters, before: readonly string[], now: readonly string[]): Gutters {
  const places = before.map((key) => now.indexOf(key));
  const place = (edge: number) => places[edge] ?? edge;
  return {
    ...set,
    edges: set.edges === 'all' ? 'all' : [...new Set(set.edges.map(place))].filter((edge) => edge >= 0),
    outlets: set.outlets.map((outlet) => ({ ...outlet, edge: place(outlet.edge) })).filter(({ edge }) => edge >= 0),
  };
}
