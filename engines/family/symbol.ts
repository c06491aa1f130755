/// The plan symbol of an evaluated family as what a plan draws.

import type { SymbolKind } from './recipe';
import type { Vec2 } from './solids';

export interface EvSymbolPart {
  id: string;
  kind: SymbolKind;
  n: Readonly<Record<string, number>>; // the numbers of its kind
  pts: Vec2[];
  closed: boolean;
  pen: number; // 0 for none of its own
  zmin: number | null; // the heights that it stands for
  zmax: number | null;
  rot: number; // degrees
  fill: string;
  text: string;
}

/// "cut" where the plan cuts through the heights that a part stands for, "above" where all of it is higher.
export type Rule = 'cut' | 'below' | 'above';
export type SymbolItem = { rule: Rule; pen: number } & (
  | { kind: 'line'; pts: Vec2[] }
  | { kind: 'ring'; pts: Vec2[]; fill: string }
  | { kind: 'text'; at: Vec2; h: number; rot: number; text: string }
);

export function ruleOf({ zmin, zmax }: Pick<EvSymbolPart, 'zmin' | 'zmax'>, cutZ: number): Rule {
  if (zmin !== null && zmin > cutZ) return 'above';
  return zmax !== null && zmax > cutZ ? 'cut' : 'below';
}

const RADIANS = Math.PI / 180;

function arc(cx: number, cy: number, r: number, a0: number, a1: number): Vec2[] {
  const n = Math.max(2, Math.ceil(Math.abs(a1 - a0) / 10));
  return Array.from({ length: n + 1 }, (_, i): Vec2 => {
    const angle = (a0 + ((a1 - a0) * i) / n) * RADIANS;
    return [cx + Math.abs(r) * Math.cos(angle), cy + Math.abs(r) * Math.sin(angle)];
  });
}

export function symbolGeometry(parts: readonly EvSymbolPart[], cutZ: number): SymbolItem[] {
  return parts.map((part): SymbolItem => {
    const { kind, n, pen, fill, rot, text } = part;
    const head = { rule: ruleOf(part, cutZ), pen };
    if (kind === 'text') return { ...head, kind: 'text', at: [n.x, n.y], h: n.h, rot, text };
    const turned = (pts: Vec2[]): Vec2[] => turnedAbout(pts, rot);
    if (kind === 'line') return { ...head, kind: 'line', pts: turned([[n.x0, n.y0], [n.x1, n.y1]]) };
    if (kind === 'arc') return { ...head, kind: 'line', pts: turned(arc(n.cx, n.cy, n.r, n.a0, n.a1)) };
    if (kind === 'poly' && !part.closed) return { ...head, kind: 'line', pts: turned(part.pts) };
    const ring: Vec2[] = kind === 'rect' ? [[n.x0, n.y0], [n.x1, n.y0], [n.x1, n.y1], [n.x0, n.y1]] : kind === 'circle' ? arc(n.cx, n.cy, n.r, 0, 360).slice(0, -1) : part.pts;
    return { ...head, kind: 'ring', fill, pts: turned(ring) };
  });
}

/// Points turned about the middle of their box.
function turnedAbout(pts: Vec2[], angle: number): Vec2[] {
  if (!(angle % 360) || !pts.length) return pts;
  const middle = [0, 1].map((i) => (Math.min(...pts.map((p) => p[i])) + Math.max(...pts.map((p) => p[i]))) / 2);
  const [cos, sin] = [Math.cos(angle * RADIANS), Math.sin(angle * RADIANS)];
  return pts.map(([x, y]): Vec2 => {
    const [dx, dy] = [x - middle[0], y - middle[1]];
    return [middle[0] + dx * cos - dy * sin, middle[1] + dx * sin + dy * cos];
  });
}
