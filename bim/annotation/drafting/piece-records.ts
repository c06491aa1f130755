/// Drafting pieces: a detail drawn once, kept in the project under a name and placed many times. A piece never holds
/// another one.

import { add, sub, turned, type Point, type Polygon } from '../../../base/plane';
import { finite, line, listOf, readRows, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { arcPoints } from './arcs';
import type { DraftingSpec, Placement } from './items';

/**
 * Angles are in degrees. There is no view, level or guid here, as these come from the place where
 * the item is drawn.
 */
export type PlainItem =
  | { kind: 'lines'; pts: Point[]; closed: boolean }
  | { kind: 'arc'; center: Point; radius: number; a0: number; a1: number }
  | { kind: 'circle'; center: Point; radius: number; a0: number; a1: number }
  | { kind: 'hatch'; pts: Point[]; holes: Point[][]; pattern: string; scale: number }
  | { kind: 'mask'; pts: Point[]; holes: Point[][]; edge: boolean };

export interface DraftingPiece {
  id: string;
  name: string;
  base: Point; // which comes to lie where the piece is placed
  items: PlainItem[];
}

export const PIECE_PSET = 'Orvane_DraftingPieces';
export const MAX_PIECES = 500;
export const MAX_ITEMS = 2000;
export const IS_PIECE_ID = /^piece-\d+$/;

/**
 * Numbers only: ['1', 2] gives null, and [1, 2, 3] gives [1, 2].
 */
export const pointOf = (value: unknown): Point | null => {
  const [x, y] = listOf(value);
  return Number.isFinite(x) && Number.isFinite(y) ? [x as number, y as number] : null;
};
const pointsOf = (value: unknown): Point[] => listOf(value).flatMap((each) => (pointOf(each) ? [pointOf(each)!] : []));

/// An item of a piece as it can be used, or null when it is none.
export function cleanItem(value: unknown): PlainItem | null {
  const raw = recordOf(value);
  const { kind } = raw;
  if (kind === 'arc' || kind === 'circle') {
    const center = pointOf(raw.center);
    const radius = finite(raw.radius, 0);
    // A circle gets 0 to 360 whatever was stored. An arc without its end angle is refused, while a
    // missing start counts as 0.
    const a1 = kind === 'circle' ? 360 : finite(raw.a1, null);
    return center && radius > 0 && a1 !== null ? { kind, center, radius, a0: kind === 'circle' ? 0 : finite(raw.a0, 0), a1 } : null;
  }
  // Unusable points have been left out by now, so the length checks below count only good ones.
  const pts = pointsOf(raw.pts);
  if (kind === 'lines') return pts.length > 1 ? { kind, pts, closed: raw.closed === true } : null;
  // Every other kind ends here, a placed piece too, which keeps pieces from holding one another.
  if ((kind !== 'hatch' && kind !== 'mask') || pts.length < 3) return null;
  const holes = listOf(raw.holes).map(pointsOf).filter((hole) => hole.length > 2);
  // An edge is drawn unless it is exactly false, whereas lines are closed only if exactly true.
  if (kind === 'mask') return { kind, pts, holes, edge: raw.edge !== false };
  const scale = finite(raw.scale, 1);
  return { kind, pts, holes, pattern: typeof raw.pattern === 'string' ? raw.pattern : 'diagonal', scale: scale > 0 ? scale : 1 };
}

/**
 * Sorting by number puts piece-2 before piece-10; as text it would come after.
 */
const numberOf = (id: string) => Number(id.slice(id.indexOf('-') + 1));

export function readPieces(w: ModelWriter): DraftingPiece[] {
  const pieces: DraftingPiece[] = [];
  for (const [id, row] of readRows(w, PIECE_PSET)) {
    const [name, base] = [line(row.name), pointOf(row.base)];
    if (!IS_PIECE_ID.test(id) || !name || !base) continue;
    // Cut to the limit before cleaning, so unusable items count towards it as well.
    pieces.push({ id, name, base, items: listOf(row.items).slice(0, MAX_ITEMS).flatMap((item) => cleanItem(item) ?? []) });
    // Counts usable pieces in the order of the rows, before sorting, so those kept needn't have
    // the lowest numbers.
    if (pieces.length >= MAX_PIECES) break;
  }
  return pieces.sort((a, b) => numberOf(a.id) - numberOf(b.id));
}

/// The items of a piece where it is placed. A mirrored one is mirrored about the upright line through its base.
export function expandPiece({ base, items }: Pick<DraftingPiece, 'base' | 'items'>, { x, y, angle, mirror }: Placement): PlainItem[] {
  const turn = (angle * Math.PI) / 180;
  const pt = (p: Point): Point => {
    // The order matters: base to the origin, mirror, turn, then place. With base (100, 0),
    // mirrored, angle 180 and placed at (1000, 1000), the point (150, 0) goes through (50, 0),
    // (-50, 0) and (50, 0) to (1050, 1000).
    const [u, v] = sub(p, base);
    return add(turned([mirror ? -u : u, v], turn), [x, y]);
  };
  return items.map((item): PlainItem => {
    if (item.kind === 'arc') {
      // Mirroring reverses the sweep, so the old end becomes the start: 0 to 90, mirrored and
      // turned by 30, gives 120 to 210. The second remainder is there because `%` keeps the sign:
      // -120 becomes 240. The end may pass 360, which keeps the sweep intact.
      const a0 = ((((mirror ? 180 - item.a1 : item.a0) + angle) % 360) + 360) % 360;
      return { ...item, center: pt(item.center), a0, a1: a0 + item.a1 - item.a0 };
    }
    if (item.kind === 'circle') return { ...item, center: pt(item.center) };
    const pts = item.pts.map(pt);
    // Pattern and scale are carried over as they are, so hatch lines keep their direction when the
    // piece is turned.
    return item.kind === 'lines' ? { ...item, pts } : { ...item, pts, holes: item.holes.map((hole) => hole.map(pt)) };
  });
}

/// The items as polylines, as the file shows a placed piece.
export function curves(items: readonly PlainItem[], arc = arcPoints): Point[][] {
  const round = (ring: Polygon): Point[] => [...ring, ring[0]];
  return items.flatMap((item) => {
    if (item.kind === 'arc' || item.kind === 'circle') return [arc(item.center, item.radius, item.a0, item.a1)];
    if (item.kind === 'lines') return [item.closed ? round(item.pts) : item.pts];
    // A hatch gives its outline and holes, without the strokes.
    return [item.pts, ...item.holes].map(round);
  });
}

export function placedCurves(w: ModelWriter, spec: Extract<DraftingSpec, { kind: 'piece' }>): Point[][] {
  const piece = readPieces(w).find(({ id }) => id === spec.piece);
  return piece ? curves(expandPiece(piece, spec)) : [];
}
