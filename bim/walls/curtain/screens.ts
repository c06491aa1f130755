/// Curtain walls as lines in the plan, whoever made them: they close rooms and buildings like any wall.

import { cross, distance, dot, left, meetLines, sub, unit, type Point } from '../../../base/plane';
import { elementsOf } from '../../write/elements';
import { kept } from '../../write/kept';
import { apply, invert, mul } from '../../ifc/geometry/math';
import { scaleT, type ModelWriter } from '../../write/writer';
import { readingOf } from '../../write/readings';
import type { Wall } from '../wall';

/// What is thicker, or reaches no higher, is no screen.
const THICKEST = 600; // mm
/**
 * Measured from the storey's own level. It has to lie between bottom and top: a screen from 1300
 * to 3000 is dropped just like one from 0 to 1100.
 */
const LOWEST = 1200;
/// A screen that ends this near the face of a wall meets it.
const NEAR = 100; // mm
/**
 * The curtain wall itself counts as the first. Parts beyond this number add nothing to the strip.
 */
const MOST_PARTS = 500;

/// The straight curtain walls of a storey as wall records, from end to end of their frames.
export function readScreens(w: ModelWriter, storey: number): Wall[] {
  if (!w.index.ofType('IFCCURTAINWALL').length) return [];
  return elementsOf(w, 'IFCCURTAINWALL', storey).flatMap((id) => screenOf(w, id) ?? []);
}

/**
 * The body may hang on the curtain wall or on its parts, so both are looked at. Only direct parts
 * are found, not parts of parts.
 */
const partsOf = (w: ModelWriter, id: number): number[] =>
  [id, ...w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatingObject').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')))].slice(0, MOST_PARTS);

const screenOf = kept<Wall | null>(readScreen, (w, id) => {
  // Taken from the same function that readScreen uses, so both work on the same shortened list.
  // Parts without a placement add none.
  const parts = partsOf(w, id);
  return readingOf(w, parts.flatMap((part) => w.read.r(part, 'ObjectPlacement') ?? []), 2, parts);
});

function readScreen(w: ModelWriter, id: number): Wall | null {
  const storey = w.storeyOfId(id);
  // Leads from the model's axes into those of the storey, so that heights count from its level and
  // x and y are its plan.
  const back = storey === null ? undefined : invert(w.storeyWorld(storey));
  if (!back || storey === null) return null;
  const geometry = w.api.geometry(w.mid);
  const corners = partsOf(w, id).flatMap((part) => geometry.pieces(part)).flatMap(({ geomId, matrix }) => {
    const mesh = geometry.mesh(geomId);
    const place = mul(back, scaleT(matrix, w.unitMm));
    return mesh ? Array.from({ length: mesh.pos.length / 3 }, (_, i) => apply(place, mesh.pos[3 * i] * w.unitMm, mesh.pos[3 * i + 1] * w.unitMm, mesh.pos[3 * i + 2] * w.unitMm)) : [];
  });
  if (!corners.length) return null;
  const heights = corners.map(([, , z]) => z);
  // Reduced rather than spread into one call, since a mesh can have more corners than a call takes
  // arguments.
  const [low, high] = [heights.reduce((p, q) => Math.min(p, q)), heights.reduce((p, q) => Math.max(p, q))];
  const strip = narrowest(corners.map(([x, y]): Point => [x, y]));
  // The strip must also be at least twice as long as it is thick: one 1000 long may be 500 thick
  // at most. A curved system fails here once its bow makes the strip too thick.
  if (!strip || low > LOWEST || high < LOWEST || strip.t > Math.min(THICKEST, distance(strip.a, strip.b) / 2)) return null;
  const text = (attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
  return {
    ...strip, id, guid: text('GlobalId'), storey, name: text('Name'), mark: '', typeKey: '', typeName: '', lp: w.read.r(id, 'ObjectPlacement') ?? 0, bulge: 0,
    len: distance(strip.a, strip.b), extSide: 'left', justification: 'center', baseOffset: low, topLevel: '', topOffset: 0, fixedHeight: high - low, height: high - low, foreign: true,
  };
}

/// The narrowest strip that holds some points. One of its sides runs along their hull.
function narrowest(points: readonly Point[]): { a: Point; b: Point; t: number } | null {
  // For a box of 6000 by 150, the long sides give a strip 150 thick and the short ones 6000, so a
  // long one wins. Of equal strips the first stays, which settles which end is a.
  const hull = hullOf(points);
  let best: { a: Point; b: Point; t: number } | null = null;
  hull.forEach((p, i) => {
    const u = unit(sub(hull[(i + 1) % hull.length], p));
    if (!u) return;
    const [s, off] = [hull.map((q) => dot(sub(q, p), u)), hull.map((q) => cross(u, sub(q, p)))];
    const [s0, s1, y0, y1] = [Math.min(...s), Math.max(...s), Math.min(...off), Math.max(...off)];
    if (best && y1 - y0 >= best.t) return;
    const n = left(u);
    // A point on the middle line of the strip, halfway between its two sides.
    const at = (station: number): Point => [p[0] + u[0] * station + (n[0] * (y0 + y1)) / 2, p[1] + u[1] * station + (n[1] * (y0 + y1)) / 2];
    best = { a: at(s0), b: at(s1), t: y1 - y0 };
  });
  return best;
}

/**
 * Builds the lower and the upper chain from points sorted by x, which together run anticlockwise.
 * A point that makes no left turn is popped, so points along a straight side go too.
 */
function hullOf(points: readonly Point[]): Point[] {
  const sorted = points.toSorted((p, q) => p[0] - q[0] || p[1] - q[1]);
  const half = (list: readonly Point[]): Point[] => {
    const chain: Point[] = [];
    for (const p of list) {
      while (chain.length > 1 && cross(sub(chain[chain.length - 1], chain[chain.length - 2]), sub(p, chain[chain.length - 1])) <= 1e-6) chain.pop();
      chain.push(p);
    }
    // The last point is where the other chain begins, so it is left out here.
    return chain.slice(0, -1);
  };
  // The reversal changes the sorted array in place, which works because the first chain is
  // finished by then.
  return [...half(sorted), ...half(sorted.reverse())];
}

/// Screens whose ends reach the lines of the walls and screens that they meet.
export function joinedScreens(screens: readonly Wall[], walls: readonly Wall[]): Wall[] {
  return screens.map((screen) => {
    const ends = { a: screen.a, b: screen.b };
    for (const end of ['a', 'b'] as const) {
      // Points from the other end out through this one.
      const out = unit(sub(screen[end], screen[end === 'a' ? 'b' : 'a']));
      let nearest = Infinity;
      // Compares with the screens as they were read, not as already moved, so the result does not
      // hang on their order.
      for (const other of [...walls, ...screens]) {
        const d = unit(sub(other.b, other.a));
        // Skipped are the screen itself, curved walls and those less than about 6 degrees from
        // parallel, whose meeting point could be far away.
        const at = other === screen || other.bulge || !d || !out || Math.abs(cross(out, d)) < 0.1 ? null : meetLines(screen[end], out, other.a, d);
        if (!at || !d) continue;
        const reach = other.t / 2 + NEAR;
        const s = dot(sub(at, other.a), d);
        const away = distance(at, screen[end]);
        // The way is measured along the screen, so a slanting one may go further: with a reach of
        // 200, it may be 400 at 30 degrees. The end may move outwards or back.
        if (away > reach / Math.abs(cross(out!, d)) || away >= nearest || s < -reach || s > other.len + reach) continue;
        [nearest, ends[end]] = [away, at];
      }
    }
    return { ...screen, ...ends, len: distance(ends.a, ends.b) };
  });
}

/// For the outline of a building, a screen in line with a wall counts as that wall going on: the roof over both has
/// straight eaves.
export function inLine(screens: readonly Wall[], walls: readonly Wall[]): Wall[] {
  return screens.map((screen) => {
    const u = unit(sub(screen.b, screen.a));
    for (const wall of u ? walls : []) {
      const d = unit(sub(wall.b, wall.a));
      // Allows about half a degree between the two directions.
      if (wall.bulge || !d || Math.abs(cross(u!, d)) > 0.01) continue;
      const off = cross(d, sub(screen.a, wall.a));
      const [s, t] = [dot(sub(screen.a, wall.a), d), dot(sub(screen.b, wall.a), d)];
      // The smallest gap between an end of the screen and an end of the wall, measured along the
      // wall.
      const apart = Math.min(...[s, t].map((each) => Math.min(Math.abs(each), Math.abs(each - wall.len))));
      if (Math.abs(off) > (wall.t + screen.t) / 2 || apart > NEAR) continue;
      const onto = (station: number): Point => [wall.a[0] + d[0] * station, wall.a[1] + d[1] * station];
      // Closes small gaps and overlaps: beside a wall 6000 long, an end at 6040 goes to 6000,
      // while one at 6200 stays.
      const snapped = (station: number) => (Math.abs(station) <= NEAR ? 0 : Math.abs(station - wall.len) <= NEAR ? wall.len : station);
      // The first wall that fits decides. The screen takes its line and thickness, so that their
      // faces run on without a step.
      return { ...screen, a: onto(snapped(s)), b: onto(snapped(t)), t: wall.t, len: Math.abs(snapped(t) - snapped(s)) };
    }
    return screen;
  });
}
