/// Builds a roof over any outline. The eaves move inwards at the pace that their slope gives, as the roof rises;
/// where edges vanish or the outline falls into parts, ridges, hips and valleys meet. What an edge sweeps between
/// two such heights is a piece of its face. Gables are edges that stay where they are.

import {
  add, along, cross, distance, dot, left, meetLines, mul, nearestOn, mix, polygonArea, sub, unit, type Point, type Polygon,
} from '../../base/plane';
import { overlay } from '../../base/overlay';
import { isConvex, type RoofFace, type RoofPlan } from './roof-geometry';

/// The slope of pitched edges up to a height above the eaves; the last one goes on.
export interface SlopeBand {
  to: number; // mm
  slope: number; // rise per run
}

export interface PlannedEdge {
  /// The slope from the eave up; nothing for a gable.
  bands: readonly SlopeBand[] | null;
  overhang: number; // mm
}

export interface BuiltRoof extends RoofPlan {
  eave: Point[]; // the outline with its overhangs
  pieces: RoofFace[]; // as `faces`, but cut where heights change; all convex
}

interface Corner {
  edge: number; // the outline's edge that starts here
  p: Point;
}

const SAME = 0.02; // mm: corners closer than this have met
const FLAT = 1e-9;

/// The plan of a roof over an outline that runs anticlockwise, or null when the edges give none: gables all
/// round, or an overhang that turns a corner inside out.
export function roofPlan(outline: Polygon, edges: readonly PlannedEdge[], ov: number, s: number): BuiltRoof | null {
  const directions = outline.map((a, i) => unit(sub(outline[(i + 1) % outline.length], a)));
  if (outline.length < 3 || directions.some((u) => !u) || !edges.some(({ bands }) => bands)) return null;
  const u = directions as Point[];
  const n = u.map(left);
  const eave = outline.map((p, i) => {
    const before = (i + outline.length - 1) % outline.length;
    const [a, b] = [before, i].map((k) => along(p, n[k], -edges[k].overhang));
    return meetLines(a, u[before], b, u[i]) ?? b;
  });
  if (eave.some((p, i) => dot(sub(eave[(i + 1) % eave.length], p), u[i]) <= 0)) return null;

  const pieces: RoofFace[] = [];
  const heights = [...new Set(edges.flatMap(({ bands }) => (bands ?? []).map(({ to }) => to)))].filter(Number.isFinite).sort((p, q) => p - q);
  const paceOf = (edge: number, height: number): number => {
    const band = edges[edge].bands?.find(({ to }) => height < to - FLAT) ?? edges[edge].bands?.at(-1);
    return band ? 1 / band.slope : 0;
  };
  const rise = (ring: Corner[], from: number): void => {
    for (let rounds = 0; ring.length >= 3 && rounds < 8 * outline.length + 64; rounds++) {
      const paces = ring.map(({ edge }) => paceOf(edge, from));
      if (!paces.some((pace) => pace > 0)) return;
      const moves = ring.map((_, k) => cornerMove(ring, k, n, paces));
      const until = heights.find((height) => height > from + FLAT) ?? Infinity;
      const by = Math.min(until - from, nextMeeting(ring, moves, paces, u, n));
      if (!Number.isFinite(by)) return;
      const next = ring.map(({ edge, p }, k): Corner => ({ edge, p: along(p, moves[k], by) }));
      ring.forEach(({ edge, p }, k) => {
        const k1 = (k + 1) % ring.length;
        const poly = withoutTwins([p, ring[k1].p, next[k1].p, next[k].p]);
        if (paces[k] > 0 && poly.length >= 3 && Math.abs(polygonArea(poly)) > 1) {
          pieces.push({ poly, o: p, n: n[edge], slope: 1 / paces[k], edge, rect: true, eaveAt: from });
        }
      });
      from += by;
      const rings = untangle(next, u, (edge) => paceOf(edge, from));
      if (rings.length !== 1) {
        for (const each of rings) rise(each, from);
        return;
      }
      [ring] = rings;
    }
  };
  rise(eave.map((p, edge) => ({ edge, p })), 0);
  if (!pieces.length) return null;

  // heights count from the eave line over the walls, the overhang hangs below it
  const drop = ov * s;
  const placed = pieces.map((piece): RoofFace => {
    const first = edges[piece.edge].bands![0].slope;
    if (piece.slope !== first || piece.eaveAt! > heights[0]) return { ...piece, eaveAt: piece.eaveAt! - drop };
    return { poly: piece.poly, o: along(eave[piece.edge], piece.n, ov), n: piece.n, slope: piece.slope, edge: piece.edge };
  });
  return { faces: mergedFaces(placed), pieces: placed, ov, s, eave };
}

/// How a corner moves for each mm of height: it stays on both of its edges.
function cornerMove(ring: readonly Corner[], k: number, n: readonly Point[], paces: readonly number[]): Point {
  const before = (k + ring.length - 1) % ring.length;
  const [a, b] = [n[ring[before].edge], n[ring[k].edge]];
  const turn = cross(a, b);
  if (Math.abs(turn) < FLAT) return mul(b, Math.max(paces[before], paces[k]));
  // a·m = pace of the first, b·m = pace of the second
  return [(paces[before] * b[1] - paces[k] * a[1]) / turn, (a[0] * paces[k] - b[0] * paces[before]) / turn];
}

/// How much higher an edge vanishes or a corner runs into another edge.
function nextMeeting(ring: readonly Corner[], moves: readonly Point[], paces: readonly number[], u: readonly Point[], n: readonly Point[]): number {
  let soonest = Infinity;
  const count = ring.length;
  for (let k = 0; k < count; k++) {
    const k1 = (k + 1) % count;
    const along = u[ring[k].edge];
    const shrinks = dot(sub(moves[k1], moves[k]), along);
    if (shrinks < -FLAT) soonest = Math.min(soonest, dot(sub(ring[k1].p, ring[k].p), along) / -shrinks);
  }
  for (let k = 0; k < count; k++) {
    const before = (k + count - 1) % count;
    if (cross(u[ring[before].edge], u[ring[k].edge]) >= -FLAT) continue; // only inner corners run into others
    for (let j = 0; j < count; j++) {
      if (j === k || j === before) continue;
      const j1 = (j + 1) % count;
      const normal = n[ring[j].edge];
      const closes = paces[j] - dot(moves[k], normal);
      const off = dot(sub(ring[k].p, ring[j].p), normal);
      if (closes <= FLAT || off < -SAME) continue;
      const at = Math.max(0, off) / closes;
      if (at >= soonest || at < 1e-6) continue;
      const p = add(ring[k].p, mul(moves[k], at));
      const [a, b] = [add(ring[j].p, mul(moves[j], at)), add(ring[j1].p, mul(moves[j1], at))];
      const s = dot(sub(p, a), u[ring[j].edge]);
      if (s >= -SAME && s <= distance(a, b) + SAME) soonest = at;
    }
  }
  return soonest;
}

/// The rings that are left once edges without length, spikes and touching corners are taken care of.
function untangle(ring: Corner[], u: readonly Point[], pace: (edge: number) => number): Corner[][] {
  let kept = ring;
  for (let changed = true; changed && kept.length >= 3; ) {
    changed = false;
    for (let k = 0; k < kept.length && !changed; k++) {
      const k1 = (k + 1) % kept.length;
      const before = (k + kept.length - 1) % kept.length;
      if (distance(kept[k].p, kept[k1].p) < SAME) {
        kept = kept.toSpliced(k, 1);
        changed = true;
      } else if (dot(u[kept[before].edge], u[kept[k].edge]) > 1 - 1e-9) {
        // two eaves that have come into one line go on as one, at the gentler slope
        const edge = pace(kept[before].edge) >= pace(kept[k].edge) ? kept[before].edge : kept[k].edge;
        kept = kept.with(before, { edge, p: kept[before].p }).toSpliced(k, 1);
        changed = true;
      } else if (dot(u[kept[before].edge], u[kept[k].edge]) < -1 + 1e-6) {
        // two edges run back on each other: the shorter one goes
        const shorter = distance(kept[before].p, kept[k].p) < distance(kept[k].p, kept[k1].p);
        kept = shorter ? kept.with(k, { edge: kept[k].edge, p: kept[before].p }).toSpliced(before, 1) : kept.toSpliced(k, 1);
        changed = true;
      }
    }
  }
  if (kept.length < 3 || Math.abs(polygonArea(kept.map(({ p }) => p))) < 1) return [];
  for (let k = 0; k < kept.length; k++) {
    for (let j = 0; j < kept.length; j++) {
      if (j === k || j === (k + kept.length - 1) % kept.length) continue;
      const [{ p }, a, b] = [kept[k], kept[j].p, kept[(j + 1) % kept.length].p];
      if (distance(p, mix(a, b, nearestOn(p, a, b))) > SAME) continue;
      const from = (start: number, end: number) => Array.from({ length: ((end - start + kept.length) % kept.length) + 1 }, (_, i) => kept[(start + i) % kept.length]);
      const first = from(k, j);
      const second = [{ edge: kept[j].edge, p }, ...(distance(p, b) < SAME && (j + 1) % kept.length === k ? [] : from((j + 1) % kept.length, (k + kept.length - 1) % kept.length))];
      return [...untangle(first, u, pace), ...untangle(second, u, pace)];
    }
  }
  return [kept];
}

function withoutTwins(poly: Point[]): Point[] {
  return poly.filter((p, i) => distance(p, poly[(i + 1) % poly.length]) > SAME);
}

/// Pieces of one plane as one face, where that is convex.
function mergedFaces(pieces: readonly RoofFace[]): RoofFace[] {
  const planes = new Map<string, RoofFace[]>();
  for (const piece of pieces) {
    const key = `${piece.edge}:${piece.slope.toFixed(9)}`;
    planes.set(key, [...(planes.get(key) ?? []), piece]);
  }
  return [...planes.values()].flatMap((own) => {
    if (own.length === 1) return own;
    const regions = overlay({ layers: [own.map(({ poly }) => poly)], snap: 0.05 }, (covered) => (covered ? 1 : 0)).filter(({ kind }) => kind === 1);
    if (!regions.every(({ poly, holes }) => !holes.length && isConvex(poly))) return own;
    return regions.map(({ poly }) => ({ ...own[0], poly }));
  });
}
