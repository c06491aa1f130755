/// The impedance of a track on a layer of a stackup, and the width that gives a wanted one. The nearest copper layers
/// above and below count as planes.

import { traceSection, traceSectionRefined, type FieldResult, type Section, type Slab } from './field';
import { microstrip, striplineThick, type Line } from './formulas';
import { cleanStackup, type StackupLayer } from './stackup';

export interface ImpedanceOptions {
  w: number; // mm
  s?: number; // gap of a pair; 0 for a single track
  refine?: boolean;
  n?: number;
}

export type Impedance =
  | { ok: true; pair: boolean; solver: FieldResult & { z0: number; zdiff: number }; formula: Line | null }
  | { ok: false; code: string };

export function impedance(stackup: unknown, layer: string, { w, s = 0, refine = true, n = 12 }: ImpedanceOptions): Impedance {
  const { layers } = cleanStackup(stackup).stackup;
  const at = layers.findIndex(({ type, name }) => type === 'copper' && name === layer);
  if (at < 0) return { ok: false, code: 'impedance.layer' };
  if (!(w > 0 && w < 1000)) return { ok: false, code: 'impedance.width' };
  if (!(s >= 0 && s < 1000)) return { ok: false, code: 'impedance.gap' };
  const section = sectionOf(layers, at, w, s);
  if (!section) return { ok: false, code: 'impedance.plane' };
  const field = (refine ? traceSectionRefined : traceSection)(section, { n });
  const z0 = (field.single ?? field.odd)!.z0;
  if (!field.converged || !(z0 > 0)) return { ok: false, code: 'impedance.solve' };
  return { ok: true, pair: s > 0, solver: { ...field, z0, zdiff: field.zdiff ?? 2 * z0 }, formula: s > 0 ? null : quick(section, w) };
}

export type WidthResult = { ok: true; w: number; result: Impedance } | { ok: false; code: string; lo?: number; hi?: number; zlo?: number; zhi?: number };

/// Searches on the logarithm of the width, in which the impedance is nearly a straight line.
export function widthFor(stackup: unknown, layer: string, target: number, { s = 0, lo = 0.05, hi = 5, n = 6 }: { s?: number; lo?: number; hi?: number; n?: number } = {}): WidthResult {
  let failure = '';
  const at = (w: number): number => {
    const result = impedance(stackup, layer, { w, s, refine: false, n });
    if (result.ok) return s > 0 ? result.solver.zdiff : result.solver.z0;
    failure ||= result.code;
    return NaN;
  };
  const [zlo, zhi] = [at(lo), at(hi)];
  if (failure) return { ok: false, code: failure };
  if (!(zlo >= target && target >= zhi)) return { ok: false, code: 'impedance.range', lo, hi, zlo, zhi };
  let [la, lb, ga, gb] = [Math.log(lo), Math.log(hi), zlo - target, zhi - target];
  let moved = 0; // which end the last step moved: 1 the low one, -1 the high one
  for (let round = 0; round < 12 && Math.abs(lb - la) > 2e-3 && ga !== gb; round++) {
    const lm = (la * gb - lb * ga) / (gb - ga);
    const gm = at(Math.exp(lm)) - target;
    if (Number.isNaN(gm)) return { ok: false, code: failure };
    if (Math.abs(gm) < 0.02) {
      la = lb = lm;
    } else if (gm > 0) {
      [la, ga] = [lm, gm];
      if (moved === 1) gb /= 2; // else the other end would stay for good
      moved = 1;
    } else {
      [lb, gb] = [lm, gm];
      if (moved === -1) ga /= 2;
      moved = -1;
    }
  }
  const w = Math.round(((Math.exp(la) + Math.exp(lb)) / 2) * 1000) / 1000;
  return { ok: true, w, result: impedance(stackup, layer, { w, s }) };
}

/// The rows between the planes as a section. Solder mask lies over an outer track like a skin.
function sectionOf(layers: readonly StackupLayer[], at: number, w: number, s: number): Section | null {
  const isCopper = ({ type }: StackupLayer) => type === 'copper';
  const above = layers.slice(0, at).findLastIndex(isCopper);
  const below = layers.findIndex((layer, i) => i > at && isCopper(layer));
  if (above < 0 && below < 0) return null;
  const t = layers[at].thickness;
  const trace = { x0: s / 2, x1: s / 2 + w, y0: 0, y1: t };
  if (!s) [trace.x0, trace.x1] = [0, w / 2];

  const planes: Section['planes'] = [];
  const slabs: Slab[] = [];
  const wide = { x0: 0, x1: Infinity };
  /// Stacks rows from the track on; 1 upwards, -1 downwards.
  const stack = (rows: readonly StackupLayer[], sense: 1 | -1, plane: boolean) => {
    let y = sense > 0 ? t : 0;
    for (const { type, thickness, er } of rows) {
      const next = y + sense * thickness;
      if (type === 'mask' && !plane) {
        // on the laminate beside the track, and around the track itself
        const foot = sense > 0 ? 0 : t;
        slabs.push({ ...wide, y0: Math.min(foot, foot + sense * thickness), y1: Math.max(foot, foot + sense * thickness), er });
        slabs.push({ x0: Math.max(0, trace.x0 - thickness), x1: trace.x1 + thickness, y0: Math.min(foot, next), y1: Math.max(foot, next), er });
      } else slabs.push({ ...wide, y0: Math.min(y, next), y1: Math.max(y, next), er });
      y = next;
    }
    if (plane) planes.push({ y });
  };
  const up = layers.slice(above + 1, at).reverse();
  const down = layers.slice(at + 1, below < 0 ? layers.length : below);
  // between two planes the laminate also fills the space beside the track
  if (above >= 0 && below >= 0 && up.length && down.length) slabs.push({ ...wide, y0: 0, y1: t, er: (up[0].er + down[0].er) / 2 });
  stack(up, 1, above >= 0);
  stack(down, -1, below >= 0);
  return { trace, pair: s > 0, slabs, planes };
}

/// A closed formula for comparison, with the mean permittivity and, between planes, the track in the middle.
function quick({ slabs, planes, trace }: Section, w: number): Line {
  const t = trace.y1 - trace.y0;
  const filled = slabs.filter(({ x1, y0, y1 }) => x1 === Infinity && planes.some(({ y }) => (y < 0 ? y0 >= y && y1 <= 0 : y0 >= t && y1 <= y)));
  const height = filled.reduce((sum, { y0, y1 }) => sum + y1 - y0, 0);
  const er = filled.reduce((sum, slab) => sum + slab.er * (slab.y1 - slab.y0), 0) / height;
  return planes.length > 1 ? striplineThick(w, height + t, t, er) : microstrip(w, height, er, t);
}
