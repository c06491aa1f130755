/// How doors, windows and niches look in plan, in plan millimetres.

import { along, angleOf, cross, left, sub, unit, type Point } from '../../../base/plane';
import { facesAt } from '../taper';
import type { Niche, Opening, Wall, WallPlan } from '../wall';
import { wallGeom } from '../wall-geometry';
import { WINGS } from './kinds';
import { handKind, openingType } from './opening-types';
import { projectPlan } from './projecting';

export type Line4 = [x0: number, y0: number, x1: number, y1: number];

export interface OpeningSymbol {
  lines: Line4[];
  thin: Line4[];
  dashed: Line4[];
  arcs: { c: Point; r: number; a0: number; a1: number }[]; // drawn from a0 towards a1, radians
  poly: Point[]; // for picking and filling
}

const empty = (poly: Point[]): OpeningSymbol => ({ lines: [], thin: [], dashed: [], arcs: [], poly });
const line = (p: Point, q: Point): Line4 => [...p, ...q];

/// Plan points from the opening's own frame, and the wall's faces in it.
function frameOf(wall: WallPlan, offset: number, width: number): { at: (x: number, y: number) => Point; yl: number; yr: number } {
  // The frame is straight even where the wall is curved: M lies on the wall at the opening's
  // middle, T is its direction there, and x is measured from that middle. For a width of 900, x =
  // 0 lies 450 before M and x = 900 lies 450 after it.
  const g = wallGeom(wall);
  const middle = offset + width / 2;
  const [T, M] = [g.tan(middle), g.at(middle)];
  const { yl, yr } = facesAt(wall, middle, g.L);
  return { at: (x, y) => along(along(M, T, x - width / 2), left(T), y), yl, yr };
}

export function openingSymbol(opening: Opening, wall: WallPlan): OpeningSymbol {
  const { width: W, face, hand } = opening;
  const { at, yl, yr } = frameOf(wall, opening.offset, W);
  // Along the right face and back along the left one, so the corners follow each other round the
  // opening.
  const symbol = empty([at(0, yr), at(W, yr), at(W, yl), at(0, yl)]);
  const type = openingType(opening.typeKey);
  symbol.lines.push(line(at(0, yr), at(0, yl)), line(at(W, yr), at(W, yl)));
  // s points out of the wall on the front side: front + s * d lies before the wall, front - s * d
  // within it.
  const s = face === 'right' ? -1 : 1;
  const front = face === 'right' ? yr : yl;
  const middle = (yl + yr) / 2;

  if (opening.kind === 'window' && opening.project) {
    const plan = projectPlan(opening.project, opening, yl - yr);
    const place = ([x, y]: Point): Point => at(x, front + s * y);
    const lines = (pairs: readonly [Point, Point][]) => pairs.map(([p, q]) => line(place(p), place(q)));
    // A projection without an outline falls through to the plain window below.
    if (plan.outline.length) {
      symbol.lines.push(...lines(plan.outline));
      symbol.thin.push(...lines(plan.glass), ...lines(plan.seat));
      return symbol;
    }
  }
  if (opening.kind === 'window') {
    symbol.lines.push(line(at(0, yl), at(W, yl)), line(at(0, yr), at(W, yr)));
    // The pane lies half of 115 behind the front face, or at the wall's middle where the wall is
    // thinner. With faces at 100 and -100 and the front on the left it is at 42.5, its two lines
    // at 34.5 and 50.5.
    const pane = front - (s * Math.min(115, yl - yr)) / 2;
    symbol.thin.push(line(at(0, pane - 8), at(W, pane - 8)), line(at(0, pane + 8), at(W, pane + 8)));
    if (type?.stile) symbol.thin.push(line(at(W / 2, pane - 30), at(W / 2, pane + 30)));
    return symbol;
  }

  /// A leaf that stands open, with the way of its free edge.
  const swing = (hinge: number, closed: number) => {
    const [pivot, edge, open] = [at(hinge, front), at(closed, front), at(hinge, front + s * Math.abs(closed - hinge))];
    symbol.lines.push(line(pivot, open));
    // The arc must run anticlockwise over a quarter turn, so it starts at whichever of the closed
    // and open edges comes first that way. In the opening's frame, a hinge at 0 opening to the
    // left gives 0 to 90 degrees, and one opening to the right -90 to 0.
    const [from, to] = [sub(edge, pivot), sub(open, pivot)];
    const a0 = angleOf(cross(from, to) > 0 ? from : to);
    symbol.arcs.push({ c: pivot, r: Math.abs(closed - hinge), a0, a1: a0 + Math.PI / 2 });
  };
  // The hinge side, or the side a leaf slides to, is near; hand b puts it at the opening's far
  // end.
  const [near, far] = hand === 'b' ? [W, 0] : [0, W];
  if (type?.garage) {
    const inside = s > 0 ? yr : yl;
    symbol.thin.push(line(at(0, inside), at(W, inside)));
    // The dashed outline reaches as far behind the wall as the opening is high: from an inside
    // face at -100, a height of 2100 leads to -2200.
    const depth = inside - s * opening.height;
    symbol.dashed.push(line(at(0, inside), at(0, depth)), line(at(0, depth), at(W, depth)), line(at(W, depth), at(W, inside)));
  } else if (type?.revolving) {
    const c = at(W / 2, middle);
    symbol.arcs.push({ c, r: W / 2, a0: 0, a1: 2 * Math.PI });
    const wings = opening.detail?.wings ?? WINGS;
    for (let i = 0; i < wings; i++) {
      // The first wing stands at 45 degrees, so four wings come to 45, 135, 225 and 315 and none
      // lies along the wall.
      const turn = Math.PI / 4 + (i * 2 * Math.PI) / wings;
      symbol.lines.push(line(c, at(W / 2 + (W / 2) * Math.cos(turn), middle + (W / 2) * Math.sin(turn))));
    }
  } else if (type && handKind(type) === 'slides') {
    const half = W / 2;
    // The two leaves overlap by 60 at the middle: at a width of 1800 they run from 0 to 930 and
    // from 870 to 1800.
    if (type.slide) symbol.lines.push(line(at(0, middle - 20), at(half + 30, middle - 20)), line(at(half - 30, middle + 20), at(W, middle + 20)));
    else {
      // where the leaf goes: into the wall, or along its face
      const y = type.barn ? front + s * 30 : middle;
      symbol.lines.push(line(at(0, y), at(W, y)));
      symbol.dashed.push(line(at(near, y), at(near === 0 ? -W : 2 * W, y)));
    }
  } else if (type?.bifold) {
    // The quarter is negative for hand b, hence the absolute value for the depth. From 0 to 1600
    // it is 400: the points lie at 0, 200, 400, 600 and 800, the odd ones 360 before the front.
    const quarter = (far - near) / 4;
    const fold = [0, 1, 2, 3, 4].map((i) => at(near + (i * quarter) / 2, front + (i % 2 ? s * Math.abs(quarter) * 0.9 : 0)));
    for (let i = 1; i < fold.length; i++) symbol.lines.push(line(fold[i - 1], fold[i]));
  } else if (type?.leaves === 2) {
    swing(0, W / 2);
    swing(W, W / 2);
  } else if (type?.sidelites) {
    // At a width of 1800, 0.55 of it would be 990, so the leaf gets 950 and stands between 425 and
    // 1375.
    const wide = Math.min(950, 0.55 * W);
    const [a, b] = [(W - wide) / 2, (W + wide) / 2];
    swing(hand === 'b' ? b : a, hand === 'b' ? a : b);
    symbol.thin.push(line(at(0, middle), at(a, middle)), line(at(b, middle), at(W, middle)));
  } else swing(near, far);
  return symbol;
}

/// A niche: its mouth in the cut wall, or dashed where the plan is not cut through it.
export function nicheSymbol(niche: Niche, wall: Wall): OpeningSymbol {
  const u = unit(sub(wall.b, wall.a)) ?? [1, 0];
  const at = (x: number, y: number): Point => along(along(wall.a, u, x), left(u), y);
  const [x0, x1] = [niche.offset, niche.offset + niche.width];
  const { yl, yr } = facesAt(wall, (x0 + x1) / 2);
  // The depth is counted from the niche's face into the wall, so its sign changes with the side.
  const [front, back] = niche.face === 'left' ? [yl, yl - niche.depth] : [yr, yr + niche.depth];
  const poly = [at(x0, back), at(x1, back), at(x1, front), at(x0, front)];
  const symbol = empty(poly);
  // NaN fails both comparisons below, so a niche without a cut height is drawn dashed. A cut
  // exactly at its sill or its top still counts as through it.
  const cut = niche.cutZ ?? Number.NaN;
  if (cut >= niche.sill && cut <= niche.sill + niche.height) symbol.thin.push(line(at(x0, front), at(x1, front)));
  else symbol.dashed.push(...poly.map((p, i) => line(p, poly[(i + 1) % 4])));
  return symbol;
}
