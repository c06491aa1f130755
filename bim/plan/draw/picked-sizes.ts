/// The sizes of the element that is picked, drawn beside it: its length and width along its own longest line.

import { angleOf, dot, left, type Point } from '../../../base/plane';
import type { PlanScene } from '../scene/scene';
import { lenMark } from '../units/lengths';
import type { DrawExtension, DrawKit, OverlayRecord } from './kit';

const OFF = 18; // px beside the element
const LEAST = 14; // px; shorter sides get no figure

export interface Rectangle {
  o: Point; // a corner
  u: Point; // unit vector along it
  length: number;
  width: number;
}

/// The rectangle round some lines that lies along the longest of them.
export function rectangleOf(lists: readonly (readonly number[])[]): Rectangle | null {
  let longest = 0;
  let u: Point = [1, 0];
  for (const segs of lists) {
    for (let i = 0; i + 3 < segs.length; i += 4) {
      const [dx, dy] = [segs[i + 2] - segs[i], segs[i + 3] - segs[i + 1]];
      const length = Math.hypot(dx, dy);
      if (length > longest + 1e-6) [longest, u] = [length, [dx / length, dy / length]];
    }
  }
  if (!longest) return null;
  // read from the left or from below, whichever way the line was drawn
  const angle = angleOf(u);
  if (angle <= -Math.PI / 2 + 1e-6 || angle > Math.PI / 2 + 1e-6) u = [-u[0], -u[1]];
  const n = left(u);
  let [s0, s1, t0, t1] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const segs of lists) {
    for (let i = 0; i + 1 < segs.length; i += 2) {
      const [s, t] = [dot([segs[i], segs[i + 1]], u), dot([segs[i], segs[i + 1]], n)];
      [s0, s1, t0, t1] = [Math.min(s0, s), Math.max(s1, s), Math.min(t0, t), Math.max(t1, t)];
    }
  }
  return { o: [u[0] * s0 + n[0] * t0, u[1] * s0 + n[1] * t0], u, length: s1 - s0, width: t1 - t0 };
}

const linesOf = (scene: PlanScene, key: number): number[][] => [
  ...scene.cut.filter((each) => each.key === key).map(({ segs }) => segs),
  ...scene.below.filter((each) => each.key === key).map(({ segs }) => segs),
];

export function pickedSizes(kit: () => DrawKit): DrawExtension {
  let known: { scene: PlanScene; key: number; rectangle: Rectangle | null } | null = null;
  return {
    tools: [],
    overlay(overlay: OverlayRecord) {
      const { S, pv, selectedKeys, units } = kit();
      const keys = selectedKeys();
      if (S.tool !== 'select' || S.drag || keys.length !== 1) return;
      const { scene } = pv;
      if (known?.scene !== scene || known.key !== keys[0]) known = { scene, key: keys[0], rectangle: rectangleOf(linesOf(scene, keys[0])) };
      const { rectangle } = known;
      if (!rectangle) return;
      const { o, u, length, width } = rectangle;
      const n = left(u);
      const along: Point = [o[0] + u[0] * length, o[1] + u[1] * length];
      const across: Point = [o[0] + n[0] * width, o[1] + n[1] * width];
      const far: Point = [along[0] + n[0] * width, along[1] + n[1] * width];
      // on the sides that look away from the rest of the drawing
      const page = pv.bounds();
      const middle = page ? pv.fromPage([(page.x0 + page.x1) / 2, (page.y0 + page.y1) / 2]) : o;
      const [s, t] = [dot([middle[0] - o[0], middle[1] - o[1]], u), dot([middle[0] - o[0], middle[1] - o[1]], n)];
      const [below, before] = [t > width / 2, s > length / 2];
      const lengthLine = below ? { a: o, b: along, offPx: -OFF } : { a: across, b: far, offPx: OFF };
      const widthLine = before ? { a: o, b: across, offPx: OFF } : { a: along, b: far, offPx: -OFF };
      if (length * pv.scale >= LEAST) overlay.dims.push({ ...lengthLine, text: lenMark(length, units) });
      if (width * pv.scale >= LEAST) overlay.dims.push({ ...widthLine, text: lenMark(width, units) });
    },
  };
}
