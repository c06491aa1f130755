/// Friction in ducts and pipes, and the sizes that follow from a flow. Darcy's friction factor is meant throughout.

import { nominal, type PipeSize } from './pipe-tables';

export type Units = 'in' | 'mm'; // cfm, in. w.g./100 ft, in, fpm · L/s, Pa/m, mm, m/s
export type DuctShape = 'round' | 'rect' | 'oval';

const AIR = { density: 1.2, viscosity: 1.81e-5 }; // kg/m³, Pa·s, at 20 °C
export const WATER = { density: 998.2, viscosity: 1.002e-3 };

const CFM = 0.3048 ** 3 / 60; // m³/s
export const GPM = 3.785411784e-3 / 60; // US gallons a minute in m³/s
const INCH = 0.0254;
const RATE_IN = 249.08891 / 30.48; // in. w.g. per 100 ft in Pa/m
const FPM = 0.3048 / 60; // m/s

/// Absolute roughness in metres.
export const ROUGHNESS: Record<string, number> = { galv: 9e-5, flex: 9e-4, aluminium: 3e-5, lined: 9e-4, concrete: 3e-3 };

/// The round sizes that are made, the least width of the other shapes and the step between widths.
export const ROUND_IN = [3, 4, 5, 6, 7, 8, 9, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30, 32, 34, 36, 40, 44, 48, 54, 60];
export const ROUND_MM = [80, 100, 125, 150, 160, 180, 200, 224, 250, 280, 315, 355, 400, 450, 500, 560, 630, 710, 800, 900, 1000, 1120, 1250, 1400, 1600, 1800, 2000];
const STEP: Record<Units, { step: number; least: number }> = { in: { step: 2, least: 4 }, mm: { step: 50, least: 100 } };

export function colebrook(Re: number, rel: number): number {
  if (!(Re > 0)) return NaN;
  if (Re < 2300) return 64 / Re;
  let f = 0.25 / Math.log10(rel / 3.7 + 5.74 / Re ** 0.9) ** 2; // Swamee and Jain
  for (let i = 0; i < 60; i++) {
    const x = -2 * Math.log10(rel / 3.7 + 2.51 / (Re * Math.sqrt(f)));
    const g = 1 / x ** 2;
    const done = Math.abs(g - f) < 1e-14;
    f = g;
    if (done) break;
  }
  return f;
}

export interface Friction {
  rate: number; // Pa/m
  V: number; // m/s
  Re: number;
  f: number;
}

/// The loss of a flow (m³/s) in a round duct or pipe of a diameter (m).
export function roundLoss(Q: number, D: number, eps: number, { density, viscosity } = AIR): Friction {
  const V = Q / ((Math.PI * D ** 2) / 4);
  const Re = (density * V * D) / viscosity;
  const f = colebrook(Re, eps / D);
  return { rate: ((f / D) * density * V ** 2) / 2, V, Re, f };
}

/// The least round diameter (m) that loses no more than a rate (Pa/m).
export function diameterFor(Q: number, rate: number, eps = ROUGHNESS.galv): number {
  if (!(Q > 0) || !(rate > 0)) return NaN;
  let [from, to] = [0.01, 5];
  if (roundLoss(Q, to, eps).rate > rate) return NaN;
  for (let i = 0; i < 200; i++) {
    const middle = Math.sqrt(from * to);
    if (roundLoss(Q, middle, eps).rate > rate) from = middle;
    else to = middle;
  }
  return to;
}

/// The round diameter that loses as much at the same flow (Huebscher; Heyt and Diaz for ovals).
export const deRect = (a: number, b: number) => (1.3 * (a * b) ** 0.625) / (a + b) ** 0.25;
export const deOval = (a: number, b: number) => (1.55 * ovalArea(a, b) ** 0.625) / (Math.PI * b + 2 * (a - b)) ** 0.25;
const ovalArea = (a: number, b: number) => (Math.PI * b ** 2) / 4 + b * (a - b);

const areaOf = (shape: DuctShape, w: number, h: number) => (shape === 'round' ? (Math.PI * w ** 2) / 4 : shape === 'oval' ? ovalArea(w, h) : w * h);
const deOf = (shape: DuctShape, w: number, h: number) => (shape === 'round' ? w : shape === 'oval' ? deOval(w, h) : deRect(w, h));

const inSI = (u: Units) => (u === 'in' ? { flow: CFM, rate: RATE_IN, size: INCH, speed: FPM } : { flow: 1e-3, rate: 1, size: 1e-3, speed: 1 });
const roughness = (mat: string) => (Object.hasOwn(ROUGHNESS, mat) ? ROUGHNESS[mat] : ROUGHNESS.galv);

export interface DuctAsk {
  q: number;
  rate: number;
  shape?: DuctShape;
  h?: number | null;
  u?: Units;
  mat?: string;
  maxAspect?: number;
}

export interface SizedDuct {
  shape: DuctShape;
  w: number;
  h: number;
  d: number; // the round diameter that the rate needs
  de: number;
  V: number;
  rate: number;
  aspect: number;
  note: 'aspect' | null;
}

const MOST_STEPS = 400;

export function sizeSection({ q, rate, shape = 'round', h = null, u = 'in', mat = 'galv', maxAspect = 4 }: DuctAsk): SizedDuct | null {
  const unit = inSI(u);
  const eps = roughness(mat);
  const d = diameterFor(q * unit.flow, rate * unit.rate, eps) / unit.size;
  if (!(d > 0)) return null;
  let w: number | undefined;
  let high = h ?? 0;
  if (shape === 'round') {
    high = w = (u === 'in' ? ROUND_IN : ROUND_MM).find((size) => size >= d - 1e-9) ?? 0;
    if (!w) return null;
  } else {
    if (!(high > 0)) return null;
    const { step, least } = STEP[u];
    w = shape === 'oval' ? Math.max(high, least) : least;
    for (let i = 0; deOf(shape, w, high) < d - 1e-9; i++, w += step) if (i >= MOST_STEPS) return null;
  }
  const de = deOf(shape, w, high);
  const Q = q * unit.flow;
  const V = Q / (areaOf(shape, w, high) * unit.size ** 2);
  const aspect = shape === 'round' ? 1 : Math.max(w, high) / Math.min(w, high);
  return {
    shape, w, h: high, d, de,
    V: V / unit.speed,
    rate: roundLoss(Q, de * unit.size, eps).rate / unit.rate,
    aspect,
    note: aspect > maxAspect ? 'aspect' : null,
  };
}

export function sectionLoss({ q, shape, w, h, u = 'in', mat = 'galv' }: { q: number; shape: DuctShape; w: number; h: number; u?: Units; mat?: string }) {
  const unit = inSI(u);
  const de = deOf(shape, w, h);
  const { rate, Re, f } = roundLoss(q * unit.flow, de * unit.size, roughness(mat));
  return { rate: rate / unit.rate, V: (q * unit.flow) / (areaOf(shape, w, h) * unit.size ** 2) / unit.speed, Re, f, de };
}

/// A duct for a flow as the drawing tool asks for it. A flexible one is round and rougher.
export function ductForFlow({ q, rate, flex = false, shape, h, u = 'mm' }: DuctAsk & { flex?: boolean }): { w: number; h: number; v: number; note: 'aspect' | null } | null {
  const found = sizeSection({ q, rate, shape: flex ? 'round' : shape, h, u, mat: flex ? 'flex' : 'galv' });
  return found && { w: found.w, h: found.h, v: found.V, note: found.note };
}

/// The smallest of some pipes that carries a flow within a speed. Flow and speed are gal/min and ft/s, or L/s and m/s.
export function pipeForFlow(rows: readonly PipeSize[], q: number, vmax: number, u: Units = 'in'): { size: string; v: number; id: number } | null {
  const Q = q * (u === 'in' ? GPM : 1e-3);
  const speed = u === 'in' ? 0.3048 : 1;
  if (!(Q > 0) || !(vmax > 0)) return null;
  const rising = [...rows].sort((a, b) => (a.metric ? a.nps : nominal(a.size)) - (b.metric ? b.nps : nominal(b.size)));
  for (const { size, id } of rising) {
    const V = Q / ((Math.PI * (id * INCH) ** 2) / 4);
    if (V <= vmax * speed + 1e-12) return { size, v: V / speed, id: id * 25.4 };
  }
  return null;
}
