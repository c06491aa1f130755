/// Lines of a drawing that lie on one line and touch or overlap become one, element by element: meshes are full of
/// edges in pieces.

import type { Seg } from './triangles';

const OFF = 0.2; // mm between lines that are one
const ANGLE = Math.PI / 30_000; // between directions that are one; level and upright lines keep theirs exactly
const GAP = 1; // mm

interface Placed {
  line: Seg;
  angle: number; // of its direction, 0 to π
  off: number; // of the line from the origin
  from: number; // along it
  to: number;
  key: number;
}

export function mergeCollinear(lines: readonly Seg[]): Seg[] {
  const placed = lines.map((line): Placed => {
    const [x0, y0, x1, y1, key] = line;
    let angle = Math.atan2(y1 - y0, x1 - x0);
    if (angle < -ANGLE / 2) angle += Math.PI;
    if (angle >= Math.PI - ANGLE / 2) angle -= Math.PI;
    // rounded, so that nearly parallel lines are measured along the same direction
    angle = Math.round(angle / ANGLE) * ANGLE;
    const [c, s] = [Math.cos(angle), Math.sin(angle)];
    const [p, q] = [x0 * c + y0 * s, x1 * c + y1 * s];
    return { line, angle, off: ((y0 + y1) * c - (x0 + x1) * s) / 2, from: Math.min(p, q), to: Math.max(p, q), key };
  });
  placed.sort((a, b) => a.key - b.key || a.angle - b.angle || a.off - b.off);

  const merged: Seg[] = [];
  for (let start = 0; start < placed.length; ) {
    const { key, angle } = placed[start];
    let end = start + 1;
    while (end < placed.length && placed[end].key === key && placed[end].angle === angle && placed[end].off - placed[end - 1].off <= OFF) end++;
    const one = placed.slice(start, end).sort((a, b) => a.from - b.from);
    const [c, s] = [Math.cos(angle), Math.sin(angle)];
    for (let i = 0; i < one.length; ) {
      const { line, from, off } = one[i];
      let { to } = one[i];
      let next = i + 1;
      for (; next < one.length && one[next].from <= to + GAP; next++) to = Math.max(to, one[next].to);
      merged.push(next === i + 1 ? line : [from * c - off * s, from * s + off * c, to * c - off * s, to * s + off * c, key]);
      i = next;
    }
    start = end;
  }
  return merged;
}
