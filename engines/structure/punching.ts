/// Columns that push through the slab they carry: EN 1992-1-1, 6.4, and ACI 318-19, 22.6. Slabs on beams are left out,
/// and so is steel against punching.

import { strengths } from './concrete-en';
import type { FrameModel, FrameSection } from './model';
import type { ResultSet, Solution } from './solve';
import type { SlabSettings } from './slab-settings';
import type { DesignCode } from './steel/settings';

export interface Punching {
  ratio: number;
  column: string; // the drawn element
  V: number; // N
  set: string;
}

export interface Push {
  V: number;
  b: number; // of the column
  h: number;
  part: number; // of the slab that lies round it: 1 inside, a half at an edge, a quarter at a corner
  d: number;
  rho: number; // steel above it, both ways
}

export function enPunching({ V, b, h, part, d, rho }: Push, { fc, fy }: Pick<SlabSettings, 'fc' | 'fy'>): number {
  const beta = part > 0.8 ? 1.15 : part > 0.4 ? 1.4 : 1.5; // figure 6.21N
  const u1 = part * (2 * (b + h) + 4 * Math.PI * d);
  const u0 = part * 2 * (b + h);
  const k = Math.min(2, 1 + Math.sqrt(200 / d));
  const vRd = Math.max(0.12 * k * Math.cbrt(100 * Math.min(0.02, rho) * fc), 0.035 * k ** 1.5 * Math.sqrt(fc));
  const most = 0.4 * 0.6 * (1 - fc / 250) * strengths({ fc, fy }).fcd;
  return Math.max((beta * V) / (u1 * d) / vRd, (beta * V) / (u0 * d) / most);
}

export function aciPunching({ V, b, h, part, d }: Push, { fc, lambda }: Pick<SlabSettings, 'fc' | 'lambda'>): number {
  const b0 = part * (2 * (b + h) + 4 * d);
  const alpha = part > 0.8 ? 40 : part > 0.4 ? 30 : 20;
  const root = lambda * Math.min(Math.sqrt(fc), 8.3) * Math.min(1, Math.sqrt(2 / (1 + 0.004 * d)));
  const vc = Math.min(0.33, 0.17 * (1 + (2 * Math.min(b, h)) / Math.max(b, h)), 0.083 * (2 + (alpha * d) / b0)) * root;
  // moments between slab and column, as the European values have them
  return ((part > 0.8 ? 1.15 : part > 0.4 ? 1.4 : 1.5) * V) / (b0 * d) / (0.75 * vc);
}

const sizeOf = ({ A, Iy, Iz, shape }: FrameSection): [b: number, h: number] => (shape?.kind === 'I' ? [shape.bf, shape.d] : shape?.kind === 'RHS' ? [shape.b, shape.h] : shape ? [shape.D, shape.D] : [Math.sqrt((12 * Iz) / A), Math.sqrt((12 * Iy) / A)]);

/// The worst column under each slab.
export function punchingOf(model: FrameModel, { prep }: Extract<Solution, { ok: true }>, strength: readonly (readonly [string, ResultSet])[], code: DesignCode, settings: SlabSettings): Map<string, Punching> {
  const slabs = new Map<number, { ref: string; t: number; angle: number }>(); // by node
  const refs = new Map((model.plates ?? []).map(({ id, from }) => [id, from?.ref]));
  for (const { id, nodes, t, ax: { xy, ez } } of prep.plates) {
    const ref = refs.get(id);
    if (!ref || Math.abs(ez[2]) < 0.7) continue;
    nodes.forEach((node, k) => {
      const [p, a, b] = [xy[k], xy[(k + 1) % 4], xy[(k + 3) % 4]];
      const turn = Math.abs(Math.atan2((a[0] - p[0]) * (b[1] - p[1]) - (a[1] - p[1]) * (b[0] - p[0]), (a[0] - p[0]) * (b[0] - p[0]) + (a[1] - p[1]) * (b[1] - p[1])));
      const there = slabs.get(node) ?? { ref, t, angle: 0 };
      slabs.set(node, { ...there, angle: there.angle + turn });
    });
  }
  const ending = new Map<number, { at: number; end: 0 | 1; upright: boolean }[]>();
  prep.mem.forEach(({ i, j, ax }, at) => [i, j].forEach((node, end) => slabs.has(node) && ending.set(node, [...(ending.get(node) ?? []), { at, end: end as 0 | 1, upright: Math.abs(ax.ex[2]) > 0.7 }])));
  const sections = new Map(model.sections.map((section) => [section.id, section]));
  const worst = new Map<string, Punching>();
  for (const [node, ends] of ending) {
    if (ends.some(({ upright }) => !upright)) continue; // a beam carries the slab
    const below = ends.find(({ at }) => Math.min(prep.P[prep.mem[at].i][2], prep.P[prep.mem[at].j][2]) < prep.P[node][2] - 1);
    if (!below) continue;
    const { ref, t, angle } = slabs.get(node)!;
    const [b, h] = sizeOf(sections.get(model.members[below.at].section)!);
    const thick = settings.h || t;
    const { topX, topY, cover } = settings;
    const d = thick - cover - (topX.d + topY.d) / 2;
    const area = ({ d: bar, s }: { d: number; s: number }) => (Math.PI * bar * bar) / 4 / s / d;
    const push = { b, h, d, part: angle / (2 * Math.PI), rho: Math.sqrt(area(topX) * area(topY)) };
    for (const [set, { ends: forces }] of strength) {
      // what the column below takes more than the one above it
      const V = ends.reduce((sum, { at, end }) => {
        const pressed = (end ? -1 : 1) * forces[12 * at + 6 * end];
        return sum + (at === below.at ? pressed : -pressed);
      }, 0);
      if (!(V > 0)) continue;
      const ratio = code === 'en' ? enPunching({ ...push, V }, settings) : aciPunching({ ...push, V }, settings);
      if (ratio > (worst.get(ref)?.ratio ?? 0)) worst.set(ref, { ratio, column: model.members[below.at].from?.ref ?? model.members[below.at].id, V, set });
    }
  }
  return worst;
}
