/// The bars of slabs: what the moments of their plates ask for in each layer and direction, twisting included (Wood and
/// Armer), against the bars that are there, and columns that punch through. EN 1992-1-1 or ACI 318-19.

import { leastSteel, strengths } from './concrete-en';
import type { FrameModel } from './model';
import { SLAB_LAYERS, type SlabLayer, type SlabSettings } from './slab-settings';
import { punchingOf, type Punching } from './punching';
import type { Solution } from './solve';
import { setsFor } from './steel/check';
import type { Design } from './steel/settings';

export interface LayerResult {
  m: number; // largest moment, N·mm/mm
  need: number; // mm²/m
  has: number;
  ratio: number;
  set: string; // key of the result; empty where the least reinforcement governs
}

export interface SlabDesign {
  ref: string;
  util: number;
  layers: Record<SlabLayer, LayerResult>;
  punch: Punching | null; // where it rests on columns alone
}

export type SlabAnswer = { ok: true; slabs: SlabDesign[]; plates: number; combos: number; util: number } | { ok: false; error: 'no-code' | 'no-combos' | 'no-plates' | 'not-solved' };

/// Moments that bars along x and y have to take; sagging is positive.
export function woodArmer(mx: number, my: number, mxy: number): Record<SlabLayer, number> {
  const face = (x: number, y: number): [number, number] => {
    const t = Math.abs(mxy);
    if (x + t < 0 && y + t < 0) return [0, 0];
    if (x + t < 0) return [0, Math.max(0, y + (x ? (t * t) / Math.abs(x) : 0))];
    if (y + t < 0) return [Math.max(0, x + (y ? (t * t) / Math.abs(y) : 0)), 0];
    return [x + t, y + t];
  };
  const [bottomX, bottomY] = face(mx, my);
  const [topX, topY] = face(-mx, -my);
  return { bottomX, bottomY, topX, topY };
}

/// Steel for a moment on one mm of slab, mm²/mm; infinite when the concrete is crushed first.
export function barsFor(m: number, d: number, { fc, fy }: Pick<SlabSettings, 'fc' | 'fy'>, code: Design['code']): number {
  const [c, s] = code === 'en' ? [strengths({ fc, fy }).fcd, strengths({ fc, fy }).fyd] : [0.9 * 0.85 * fc, 0.9 * fy];
  const inside = d * d - (2 * m) / c;
  const a = inside < 0 ? Infinity : d - Math.sqrt(inside);
  return a > (code === 'en' ? 0.8 * 0.45 : 0.32) * d ? Infinity : (c * a) / s;
}

export function designSlabs(model: FrameModel, sol: Solution, design: Design, settings: SlabSettings): SlabAnswer {
  if (design.code === 'none') return { ok: false, error: 'no-code' };
  if (!sol.ok) return { ok: false, error: 'not-solved' };
  const plates = sol.prep.plates.flatMap(({ id, t, ax }, at) => {
    const ref = model.plates?.find((each) => each.id === id)?.from?.ref;
    return ref && Math.abs(ax.ez[2]) > 0.7 ? [{ at, t, ref }] : [];
  });
  if (!plates.length) return { ok: false, error: 'no-plates' };
  const { strength } = setsFor(model, sol.results);
  if (!strength.length) return { ok: false, error: 'no-combos' };
  const found = new Map<string, SlabDesign>();
  for (const { at, t, ref } of plates) {
    const h = settings.h || t;
    const depths = { bottomX: 0, bottomY: 0, topX: 0, topY: 0 };
    for (const [x, y] of [['bottomX', 'bottomY'], ['topX', 'topY']] as const) {
      depths[x] = h - settings.cover - settings[x].d / 2;
      depths[y] = h - settings.cover - settings[x].d - settings[y].d / 2;
    }
    const slab = found.get(ref) ?? { ref, util: 0, layers: Object.fromEntries(SLAB_LAYERS.map((layer) => [layer, { m: 0, need: 0, has: (1000 * Math.PI * settings[layer].d ** 2) / 4 / settings[layer].s, ratio: 0, set: '' }])) as SlabDesign['layers'], punch: null };
    found.set(ref, slab);
    const take = (layer: SlabLayer, m: number, need: number, set: string) => {
      const own = slab.layers[layer];
      own.m = Math.max(own.m, m);
      if (need <= own.need) return;
      Object.assign(own, { need, ratio: need / own.has, set });
      slab.util = Math.max(slab.util, own.ratio);
    };
    for (const [key, { plates: results }] of strength) {
      const [mx, my, mxy] = [3, 4, 5].map((k) => -results![8 * at + k]);
      const moments = woodArmer(mx, my, mxy);
      for (const layer of SLAB_LAYERS) if (moments[layer] > 0) take(layer, moments[layer], 1000 * barsFor(moments[layer], depths[layer], settings, design.code), key);
    }
    // the least is asked for where a face is pulled: below everywhere, above over supports
    for (const layer of SLAB_LAYERS) {
      const least = design.code === 'en' ? leastSteel(1000, depths[layer], settings) : 0.0018 * 1000 * h;
      if (layer.startsWith('bottom') || slab.layers[layer].m > 0) take(layer, 0, least, '');
    }
  }
  for (const [ref, punch] of punchingOf(model, sol, strength, design.code, settings)) {
    const slab = found.get(ref);
    if (slab) Object.assign(slab, { punch, util: Math.max(slab.util, punch.ratio) });
  }
  const slabs = [...found.values()];
  return { ok: true, slabs, plates: plates.length, combos: strength.length, util: Math.max(...slabs.map(({ util }) => util)) };
}
