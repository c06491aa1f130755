/// The bodies of doors and windows, built of solids in the opening's own frame. A frame sits flush with the face
/// that the opening faces.

import type { Point } from '../../../base/plane';
import type { Opening, OpeningDetail } from '../wall';
import { barSolids, louvre, PANELS, TRACK_BEYOND, WINGS } from './kinds';
import type { OpeningType } from './opening-types';
import { projectSolids } from './projecting';
import { GLASS, WDEPTH, WFRAME, type Solid, type StyleKey } from './solids';

type Sized = Pick<Opening, 'width' | 'height' | 'face'> & Partial<Pick<Opening, 'hand' | 'detail' | 'project'>>;

const LEAF = 40; // mm thick
const GAP = 4;

/**
 * Corners go x0, y0, z0, x1, y1, z1: x along the opening's width from 0, y across the wall with 0
 * midway between its faces, z up from the opening's bottom. The first three are meant to be the
 * lower ones.
 */
const box = (style: StyleKey, ...corners: [number, number, number, number, number, number]): Solid => ({ box: corners, style });

/**
 * Only a window gives way to its projection, and only if that yields solids; otherwise the panes
 * stay in the wall. Bars are added last because they are worked out from the finished parts.
 */
export function openingParts(type: OpeningType, opening: Sized, t: number): Solid[] {
  if (type.kind !== 'window') return withBars(doorParts(type, opening, t), type, opening);
  // a window that stands out has its panes there, and none in the wall
  const standsOut = !!opening.project && projectSolids(opening.project, opening, t).length > 0;
  return standsOut ? [] : withBars(windowParts(type, opening, t), type, opening);
}

const withBars = (parts: Solid[], type: OpeningType, { detail }: Sized): Solid[] => [...parts, ...barSolids(parts, type, detail)];

/// Where a frame lies across the wall, and the side that it faces.
function frameDepth(face: Opening['face'], t: number): { s: 1 | -1; y0: number; y1: number } {
  // A wall thinner than WDEPTH is filled by the frame from face to face. Any face but 'right'
  // counts as the positive y side, and s carries that sign on to the parts that must be mirrored.
  const d = Math.min(WDEPTH, t);
  return face === 'right' ? { s: -1, y0: -t / 2, y1: -t / 2 + d } : { s: 1, y0: t / 2 - d, y1: t / 2 };
}

export function windowParts(type: OpeningType, { width: W, height: H, face, detail }: Sized, t: number): Solid[] {
  // The cap of a sixth keeps small windows open: at a width of 240 the frame is at most 40 a side,
  // which leaves 160 or more between.
  const f = Math.min(WFRAME, W / 6, H / 6);
  const { s, y0, y1 } = frameDepth(face, t);
  const parts = [
    box('frame', 0, y0, 0, f, y1, H),
    box('frame', W - f, y0, 0, W, y1, H),
    box('frame', f, y0, 0, W - f, y1, f),
    box('frame', f, y0, H - f, W - f, y1, H),
  ];
  // Rail and stile are set back by 15 % of the depth on both sides, so their faces don't coincide
  // with the frame's: a frame from 0 to 100 holds them from 15 to 85.
  const [in0, in1, middle] = [y0 + 0.15 * (y1 - y0), y1 - 0.15 * (y1 - y0), (y0 + y1) / 2];
  if (type.rail) parts.push(box('frame', f, in0, H / 2 - f / 2, W - f, in1, H / 2 + f / 2));
  if (type.stile) parts.push(box('frame', W / 2 - f / 2, in0, f, W / 2 + f / 2, in1, H - f));
  if (type.louvred) louvre(parts, f, W - f, f, H - f, middle, 0.8 * (y1 - y0), s, detail);
  else parts.push(box('glass', f, middle - GLASS / 2, f, W - f, middle + GLASS / 2, H - f));
  if (type.well) parts.push(...wellParts(W, H, t, s));
  return parts;
}

/// The sides and the back of a window well, which holds the ground off a window below it.
function wellParts(W: number, H: number, t: number, s: 1 | -1): Solid[] {
  const { x0, x1, near, far, bottom, top, gauge } = { x0: -150, x1: W + 150, near: t / 2, far: t / 2 + 600, bottom: -200, top: H, gauge: 5 };
  // With s at -1 the distances change order, 150 to 750 becoming -150 to -750, so the lower one is
  // picked again for the box.
  const part = (a: number, b: number, from: number, to: number) =>
    box('frame', a, Math.min(s * from, s * to), bottom, b, Math.max(s * from, s * to), top);
  // The sides run on past the back by its gauge and the back fits between them, so the corners
  // close without overlap.
  return [part(x0 - gauge, x0, near, far + gauge), part(x1, x1 + gauge, near, far + gauge), part(x0, x1, far, far + gauge)];
}

/**
 * Revolving and garage doors return before any frame is made. Among the others the first flag that
 * matches decides how the leaves hang, so the order of the branches matters for a type with
 * several flags.
 */
export function doorParts(type: OpeningType, opening: Sized, t: number): Solid[] {
  const { width: W, height: H, face, detail } = opening;
  const { s, y0, y1 } = frameDepth(face, t);
  if (type.revolving) return revolvingParts(W, H, detail);
  if (type.garage) return garageParts(W, H, s, t, detail);
  const f = Math.min(45, W / 10);
  const parts = [box('frame', 0, y0, 0, f, y1, H), box('frame', W - f, y0, 0, W, y1, H), box('frame', f, y0, H - f, W - f, y1, H)];
  // At a width of 1000 the frame takes 45 and the gap 4 on each side, so the leaf runs from 49 to
  // 951.
  const [x0, x1, top] = [f + GAP, W - f - GAP, H - f - GAP];
  // the leaf closes flush with the face, or hangs where it slides
  const flush = s > 0 ? y1 - LEAF : y0;
  const middle = (y0 + y1) / 2 - LEAF / 2;
  const leaf = (from: number, to: number, y = flush) => parts.push(...leafParts(type, from, to, top, y, s, detail));

  if (type.barn) leaf(-50, W + 50, s > 0 ? t / 2 + 10 : -t / 2 - 10 - LEAF);
  else if (type.pocket || type.pivot) leaf(x0, x1, middle);
  else if (type.slide) {
    // The two leaves overlap by 60 at the middle and run in separate planes, 4 apart: one ends 2
    // before the middle of the frame's depth, the other starts 2 after it.
    const half = (x0 + x1) / 2;
    leaf(x0, half + 30, middle - LEAF / 2 - 2);
    leaf(half - 30, x1, middle + LEAF / 2 + 2);
  } else if (type.bifold) {
    const quarter = (x1 - x0) / 4;
    for (let i = 0; i < 4; i++) leaf(x0 + i * quarter + 1, x0 + (i + 1) * quarter - 1);
  } else if (type.leaves === 2) {
    leaf(x0, W / 2 - GAP / 2);
    leaf(W / 2 + GAP / 2, x1);
  } else if (type.sidelites) {
    // A door 2000 wide gets 950 for its leaf, from 525 to 1475; one of 1500 gets 55 %, which is
    // 825. The sidelites share the rest equally.
    const wide = Math.min(950, 0.55 * W);
    const [a, b] = [(W - wide) / 2, (W + wide) / 2];
    leaf(a + GAP, b - GAP);
    // The left sidelite is told by its start at f. Each post stands on the side towards the leaf,
    // and the glass fills what is left up to the outer frame.
    for (const [from, to] of [[f, a], [b, W - f]]) {
      parts.push(box('frame', from === f ? to - f : from, y0, 0, from === f ? to : from + f, y1, H - f));
      parts.push(box('glass', from === f ? from : from + f, (y0 + y1 - GLASS) / 2, 0, from === f ? to - f : to, (y0 + y1 + GLASS) / 2, H - f));
    }
  } else leaf(x0, x1);
  return parts;
}

/// One leaf: plain, or a frame round a pane or blades.
function leafParts(type: OpeningType, x0: number, x1: number, top: number, y: number, s: 1 | -1, detail: OpeningDetail | null | undefined): Solid[] {
  const z0 = 5;
  if (!type.glazed && !type.louvred) return [box('leaf', x0, y, z0, x1, y + LEAF, top)];
  // At most a fifth of the leaf on each side, so a narrow leaf keeps three fifths of its width for
  // the pane or blades.
  const r = Math.min(100, (x1 - x0) / 5);
  const parts = [
    box('leaf', x0, y, z0, x0 + r, y + LEAF, top),
    box('leaf', x1 - r, y, z0, x1, y + LEAF, top),
    box('leaf', x0 + r, y, z0, x1 - r, y + LEAF, z0 + r),
    box('leaf', x0 + r, y, top - r, x1 - r, y + LEAF, top),
  ];
  if (type.louvred) louvre(parts, x0 + r, x1 - r, z0 + r, top - r, y + LEAF / 2, LEAF, s, detail);
  else parts.push(box('glass', x0 + r, y + (LEAF - GLASS) / 2, z0 + r, x1 - r, y + (LEAF + GLASS) / 2, top - r));
  return parts;
}

function revolvingParts(W: number, H: number, detail: OpeningDetail | null | undefined): Solid[] {
  const wings = detail?.wings ?? WINGS;
  const [r, post, rim] = [W / 2, 40, 60];
  // The drum's centre lies midway along the opening and across the wall, at (W / 2, 0), so the
  // thickness of the wall plays no part.
  const around = (radius: number, at: number): Point => [r + radius * Math.cos(at), radius * Math.sin(at)];
  const circle = (radius: number) => Array.from({ length: 32 }, (_, i) => around(radius, (i * Math.PI) / 16));
  const parts: Solid[] = [
    { poly: circle(post), z0: 0, z1: H - 100, style: 'metal' },
    { poly: circle(r), z0: H - 100, z1: H, style: 'frame' },
  ];
  // a quarter of the drum's wall on either side of the way through
  for (const middle of [0, Math.PI]) {
    const arc = Array.from({ length: 9 }, (_, i) => middle - Math.PI / 4 + (i * Math.PI) / 16);
    // The inner arc is walked backwards, so the outline closes round the wall's section instead of
    // crossing itself.
    const poly = [...arc.map((at) => around(r, at)), ...arc.toReversed().map((at) => around(r - rim, at))];
    parts.push({ poly, z0: 0, z1: H - 100, style: 'frame' });
  }
  for (let i = 0; i < wings; i++) {
    const at = Math.PI / 4 + (i * 2 * Math.PI) / wings;
    // Half the glass thickness, square to the wing. Taking it off and adding it at both ends turns
    // the wing's centre line into a thin rectangle.
    const [dx, dy] = [(-Math.sin(at) * GLASS) / 2, (Math.cos(at) * GLASS) / 2];
    // Wings start at the post's surface and stop 10 short of the drum's inner face: at a width of
    // 2000 they reach from 40 to 930.
    const [a, b] = [around(post, at), around(r - rim - 10, at)];
    parts.push({ poly: [[a[0] - dx, a[1] - dy], [b[0] - dx, b[1] - dy], [b[0] + dx, b[1] + dy], [a[0] + dx, a[1] + dy]], z0: 10, z1: H - 110, style: 'glass' });
  }
  return parts;
}

/// Panels that hang inside the wall, away from the face, and the tracks that they run up to.
function garageParts(W: number, H: number, s: 1 | -1, t: number, detail: OpeningDetail | null | undefined): Solid[] {
  const inside = (-s * t) / 2;
  const [y0, y1] = s > 0 ? [inside - LEAF, inside] : [inside, inside + LEAF];
  // Without any detail the door is one plain panel and gets no tracks; a detail that names no
  // number of panels gets PANELS.
  const panels = detail?.panels ?? (detail ? PANELS : 1);
  const parts = Array.from({ length: panels }, (_, i) => box('leaf', -50, y0, (i * H) / panels + (i ? GAP : 0), W + 50, y1, ((i + 1) * H) / panels));
  if (!detail) return parts;
  // Measured from the inner face away from the side that the opening faces: a height of 2100 and a
  // track of 300 give 2400. Depending on s the end lies below or above the start, hence the min
  // and max.
  const end = inside - s * (H + (detail.track ?? TRACK_BEYOND));
  for (const x of [-90, W + 50]) parts.push(box('metal', x, Math.min(inside, end), H, x + 40, Math.max(inside, end), H + 40));
  return parts;
}
