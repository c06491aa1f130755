/// The outlines of picked elements as the plan shows them, to be drawn again where a tool would put them.

import { boxOf, distance, ringOf, type Box, type Point } from '../../../base/plane';
import type { OverlayRecord } from '../../plan/draw/kit';
import type { PlanScene, SceneArc } from '../../plan/scene/scene';
import type { Motion } from '../../model/moving/motions';

export interface Ghost {
  segs: number[][]; // flat, four numbers a segment
  arcs: SceneArc[];
  axis?: { a: Point; b: Point; t: number }; // of a wall: a scale keeps its thickness
}

/// What the plan draws of some elements, by key. Elements that it doesn't show are missing.
export function ghostsIn(scene: PlanScene, keys: ReadonlySet<number>): Map<number, Ghost> {
  const found = new Map<number, Ghost>();
  const ghost = (key: number | string): Ghost | null => {
    if (typeof key !== 'number' || !keys.has(key)) return null;
    let own = found.get(key);
    if (!own) found.set(key, (own = { segs: [], arcs: [] }));
    return own;
  };
  for (const { key, poly, pieces, a, b, t, bulge } of [...scene.walls, ...scene.through]) {
    const own = ghost(key);
    if (!own) continue;
    own.segs.push(...(pieces.length ? pieces : [poly]).map(ringOf));
    if (!bulge) own.axis = { a, b, t };
  }
  for (const { key, segs } of [...scene.cut, ...scene.below]) ghost(key)?.segs.push(segs);
  for (const { key, lines = [], thin = [], dashed = [], arcs = [] } of scene.symbols) {
    const own = ghost(key);
    own?.segs.push(...lines, ...thin, ...dashed);
    own?.arcs.push(...arcs);
  }
  for (const { key, a, b } of scene.grids) ghost(key)?.segs.push([...a, ...b]);
  for (const { key, lines } of scene.drafting) ghost(key)?.segs.push(...lines);
  for (const { key, pick } of scene.annos) ghost(key)?.segs.push(pick);
  return found;
}

/// The box round an outline, in the plan's axes or in those that `place` leads to.
export function boxOfGhost({ segs, arcs }: Ghost, place?: (p: Point) => Point): Box | null {
  const points = segs.flatMap((list) => Array.from({ length: list.length / 2 }, (_, i): Point => [list[2 * i], list[2 * i + 1]]));
  for (const { c, r, a0, a1 } of points.length ? [] : arcs) for (const angle of [a0, a1]) points.push([c[0] + r * Math.cos(angle), c[1] + r * Math.sin(angle)]);
  return points.length ? boxOf(place ? points.map(place) : points) : null;
}

const MOST = 40_000; // segments that are drawn at every move of the pointer

/// Adds the elements to an overlay as each motion leaves them.
export function drawGhosts(overlay: OverlayRecord, ghosts: Iterable<Ghost>, motions: readonly Motion[]): void {
  const all = [...ghosts];
  const count = all.reduce((sum, { segs }) => sum + segs.reduce((one, list) => one + (list.length >> 2), 0), 0);
  const whole = count * motions.length <= MOST;
  for (const motion of motions) {
    for (const ghost of all) {
      const { segs, arcs } = whole ? ghost : { segs: boxSegs(ghost), arcs: [] };
      const own = motion.k === 1 ? motion : keepingSize(ghost, motion);
      overlay.symbols.push({ key: '', lines: segs.map((list) => through(list, own.pt)), arcs: arcs.map((arc) => movedArc(arc, own)) });
    }
  }
}

function boxSegs(ghost: Ghost): number[][] {
  const box = boxOfGhost(ghost);
  return box ? [ringOf([[box.x0, box.y0], [box.x1, box.y0], [box.x1, box.y1], [box.x0, box.y1]])] : [];
}

function through(list: readonly number[], pt: Motion['pt']): number[] {
  const out = new Array<number>(list.length);
  for (let i = 0; i + 1 < list.length; i += 2) [out[i], out[i + 1]] = pt([list[i], list[i + 1]]);
  return out;
}

function movedArc({ c, r, a0, a1 }: SceneArc, { pt, ang, flip }: Motion): SceneArc {
  const turned = (angle: number) => (ang((angle * 180) / Math.PI) * Math.PI) / 180;
  return { c: pt(c), r, ...(flip ? { a0: turned(a1), a1: turned(a0) } : { a0: turned(a0), a1: turned(a1) }) };
}

/// Scaled things go apart but stay as large as they are; a wall gets longer, not thicker.
function keepingSize(ghost: Ghost, motion: Motion): Motion {
  const { axis } = ghost;
  const box = axis ? null : boxOfGhost(ghost);
  const from: Point = axis ? axis.a : box ? [(box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2] : [0, 0];
  const to = motion.pt(from);
  const u = axis && distance(axis.a, axis.b) > 0 ? ([(axis.b[0] - axis.a[0]) / distance(axis.a, axis.b), (axis.b[1] - axis.a[1]) / distance(axis.a, axis.b)] as Point) : null;
  return {
    ...motion,
    pt([x, y]) {
      const d: Point = [x - from[0], y - from[1]];
      const more = u ? (d[0] * u[0] + d[1] * u[1]) * (motion.k - 1) : 0;
      return [to[0] + d[0] + (u ? u[0] * more : 0), to[1] + d[1] + (u ? u[1] * more : 0)];
    },
  };
}
