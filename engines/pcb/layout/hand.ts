/// Routing by hand: a track of one net, drawn piece by piece and checked against the rules before it is on the board.
/// Nothing is kept here; the drawing tool holds the run that is being drawn.

import { along, distance, onSegment, same, segmentDistance, sub, type Point } from '../geometry/plane';
import { Board, type Track, type Via } from '../board/board';
import { toPrimitive } from '../board/copper';
import { drc } from '../checks/drc';
import type { Problem } from '../problem';

export { openNets } from '../board/connectivity';

/// One straight part of a run.
export interface Piece {
  a: Point;
  b: Point;
  layer: string;
  width: number;
}

export interface Nearby {
  kind: 'pad' | 'via' | 'end';
  id: string;
  net: string;
  layers: string[];
  at: Point; // the middle of a pad or via, or the end of a track
  d: number; // from the asked point to the copper, 0 inside
  rank: number;
}

const HAND_RULES = ['clearance', 'holes', 'edge', 'width', 'annular', 'keepout'];
const TOUCHING = 1e-6;
const SNAP = 0.3;

/// Pads, vias and track ends near a point: those on the layer first, then the nearest.
export function endsNear(board: Board, point: Point, layer: string, tolerance: number): Nearby[] {
  const found: Nearby[] = [];
  for (const item of board.items()) {
    if (item.kind !== 'pad' && item.kind !== 'via') continue;
    const d = toPrimitive(point, item.prim);
    const at: Point = item.kind === 'pad' ? [item.pad.x, item.pad.y] : [board.vias[item.via].x, board.vias[item.via].y];
    if (d <= tolerance) found.push({ kind: item.kind, id: item.id, net: item.net, layers: item.layers, at, d, rank: item.kind === 'pad' ? 0 : 1 });
  }
  board.tracks.forEach((track, i) => {
    for (const at of [track.pts[0], track.pts[track.pts.length - 1]]) {
      const d = Math.max(0, distance(point, at) - track.width / 2);
      if (d <= tolerance) found.push({ kind: 'end', id: `track${i}`, net: track.net, layers: [track.layer], at: [...at], d, rank: 2 });
    }
  });
  const elsewhere = ({ layers }: Nearby) => Number(!layers.includes(layer));
  return found.sort((a, b) => elsewhere(a) - elsewhere(b) || a.d - b.d || a.rank - b.rank || distance(point, a.at) - distance(point, b.at));
}

export type Start = ({ ok: true; layer: string } & Pick<Nearby, 'net' | 'at' | 'kind' | 'id' | 'layers'>) | { ok: false; why: 'nothing' | 'nonet'; id?: string };

export function startAt(board: Board, point: Point, layer = board.layers[0], { tol = SNAP }: { tol?: number } = {}): Start {
  const [found] = endsNear(board, point, layer, tol);
  if (!found) return { ok: false, why: 'nothing' };
  const { net, at, kind, id, layers } = found;
  if (!net) return { ok: false, why: 'nonet', id };
  return { ok: true, net, at, kind, id, layers, layer: layers.includes(layer) ? layer : layers[0] };
}

export type Finish = (Nearby | (Omit<Nearby, 'kind' | 'rank'> & { kind: 'track' })) & { onLayer: boolean };

/// Where a run of a net can end near a point; best on the layer, also on the middle of one of its tracks.
export function endAt(board: Board, point: Point, net: string, layer: string, { tol = SNAP }: { tol?: number } = {}): Finish | null {
  const found = endsNear(board, point, layer, tol).find((each) => each.net === net);
  if (found?.layers.includes(layer)) return { ...found, onLayer: true };
  let nearest: Finish | null = null;
  board.tracks.forEach((track, i) => {
    if (track.net !== net || track.layer !== layer) return;
    eachSegment(track, (a, b) => {
      const at = onSegment(point, a, b);
      const d = Math.max(0, distance(point, at) - track.width / 2);
      if (d <= tol && d < (nearest?.d ?? Infinity)) nearest = { kind: 'track', id: `track${i}`, net, layers: [layer], at, d, onLayer: true };
    });
  });
  return nearest ?? (found ? { ...found, onLayer: false } : null);
}

/// A straight and a slanted leg, the longer one first; or the straight line when asked or when it is one anyway.
export function dogleg(from: Point, to: Point, free = false): Point[] {
  const [dx, dy] = sub(to, from);
  if (distance(from, to) <= TOUCHING) return [from];
  const slanted = Math.min(Math.abs(dx), Math.abs(dy));
  const straight = Math.max(Math.abs(dx), Math.abs(dy)) - slanted;
  if (free || slanted <= TOUCHING || straight <= TOUCHING) return [from, to];
  const sign: Point = [Math.sign(dx), Math.sign(dy)];
  const axis: Point = Math.abs(dx) > Math.abs(dy) ? [sign[0], 0] : [0, sign[1]];
  return [from, straight >= slanted * Math.SQRT2 ? along(from, axis, straight) : along(from, sign, slanted), to];
}

export interface SegmentOptions {
  net: string;
  layer: string;
  width?: number;
  free?: boolean;
  pending?: readonly Via[]; // vias of the run that are not on the board yet
}

export function segment(board: Board, from: Point, to: Point, { net, layer, width = board.rules.trackWidth, free = false, pending = [] }: SegmentOptions) {
  const pts = dogleg(from, to, free);
  const pieces = pts.slice(1).map((b, i): Piece => ({ a: pts[i], b, layer, width }));
  const problems = pieces.length ? trial(board, { tracks: [{ net, layer, width, pts }], pending }) : [];
  return { pts, pieces, problems, ok: !problems.length };
}

/// Whether a run needs a via at a point to change its layer, and whether one may stand there.
export function viaCheck(board: Board, point: Point, { net, pending = [] }: { net: string; pending?: readonly Via[] }): { via: Via | null; problems: Problem[]; ok: boolean; needed: boolean } {
  const viaThere = [...board.vias, ...pending].some((via) => via.net === net && same([via.x, via.y], point, TOUCHING));
  const padThere = board.items().some((item) => item.kind === 'pad' && item.net === net && item.pad.plated && distance([item.pad.x, item.pad.y], point) <= item.pad.drill / 2);
  if (viaThere || padThere) return { via: null, problems: [], ok: true, needed: false };
  const via: Via = { net, x: point[0], y: point[1], drill: board.rules.viaDrill, dia: board.rules.viaDia };
  const problems = trial(board, { vias: [via], pending });
  return { via, problems, ok: !problems.length, needed: true };
}

/// The rule check of copper that is not on the board yet.
export function trial(board: Board, { tracks = [], vias = [], pending = [] }: { tracks?: readonly Track[]; vias?: readonly Via[]; pending?: readonly Via[] }): Problem[] {
  const involving = new Set([
    ...tracks.flatMap(({ pts }, i) => pts.slice(1).map((_, k) => `track${board.tracks.length + i}.${k}`)),
    ...vias.map((_, i) => `via${board.vias.length + pending.length + i}`),
  ]);
  if (!involving.size) return [];
  const copy = Object.assign(new Board({ copper: board.copper }), board, { tracks: [...board.tracks, ...tracks], vias: [...board.vias, ...pending, ...vias] });
  return drc(copy, { only: HAND_RULES, involving }).problems;
}

/// Writes a run to the board; pieces that go on from each other become one track.
export function commit(board: Board, { net, pieces, vias = [] }: { net: string; pieces: readonly Piece[]; vias?: readonly Via[] }): { tracks: number; vias: number } {
  const runs: Track[] = [];
  for (const { a, b, layer, width } of pieces) {
    const run = runs.at(-1);
    if (run && run.layer === layer && run.width === width && same(run.pts[run.pts.length - 1], a)) run.pts.push([...b]);
    else runs.push({ net, layer, width, pts: [[...a], [...b]], hand: true });
  }
  board.tracks.push(...runs);
  board.vias.push(...vias.map((via): Via => ({ ...via, net, hand: true })));
  return { tracks: runs.length, vias: vias.length };
}

export interface Picked {
  kind: 'via' | 'track';
  index: number;
  net: string;
  d: number;
}

/// The via or track under a point. A via that holds the point goes before the tracks that end in it.
export function pickAt(board: Board, point: Point, { tol = SNAP }: { tol?: number } = {}): Picked | null {
  let best: Picked | null = null;
  const take = (kind: Picked['kind'], index: number, net: string, far: number) => {
    const d = Math.max(0, far);
    if (d <= tol && d < (best?.d ?? Infinity)) best = { kind, index, net, d };
  };
  board.vias.forEach(({ x, y, dia, net }, i) => take('via', i, net, distance(point, [x, y]) - dia / 2));
  board.tracks.forEach((track, i) => eachSegment(track, (a, b) => take('track', i, track.net, segmentDistance(point, a, b) - track.width / 2)));
  return best;
}

export const removeTrack = (board: Board, index: number): Track | null => board.tracks.splice(index, index in board.tracks ? 1 : 0)[0] ?? null;
export const removeVia = (board: Board, index: number): Via | null => board.vias.splice(index, index in board.vias ? 1 : 0)[0] ?? null;

function eachSegment({ pts }: Track, visit: (a: Point, b: Point) => void): void {
  for (let i = 1; i < pts.length; i++) visit(pts[i - 1], pts[i]);
}
