/// Shaped heads of openings: arches, half rounds, rounded corners and round openings, in the opening's own
/// elevation: x from its start edge, y from its bottom, in millimetres.

import { arcOf, pointOfArc, type PathPoint } from '../../../base/arcs';
import { distance, type Point } from '../../../base/plane';
import type { Translate } from '../../../base/texts';
import type { Head, HeadKind, Wall } from '../wall';

export const HEAD_KINDS: readonly HeadKind[] = ['flat', 'arch', 'halfround', 'rounded', 'circle'];
/// The least rise or radius.
export const HEAD_MIN = 5; // mm
/// The greatest angle of one piece when an arc is drawn as a polygon.
export const HEAD_STEP = Math.PI / 24;
const EPS = 1e-6;

type Shaped = Head & { kind: Exclude<HeadKind, 'flat'> };

/// A head from outside, or null when it is flat or unknown.
export function cleanHead(raw: unknown): Shaped | null {
  if (typeof raw !== 'object' || raw === null || !('kind' in raw)) return null;
  const { kind, rise, radius } = raw as { kind: unknown; rise?: unknown; radius?: unknown };
  switch (kind) {
    case 'arch':
      return { kind, rise: Number(rise ?? Number.NaN) };
    case 'rounded':
      return { kind, radius: Number(radius ?? Number.NaN) };
    case 'halfround':
    case 'circle':
      return { kind };
    default:
      return null;
  }
}

/// The height of the head's arc above its springing line.
const riseOf = (head: Shaped, w: number): number => (head.kind === 'halfround' ? w / 2 : (head.rise ?? 0));

/// Why a head does not fit its opening, as a text key, or null.
export function headProblem(raw: Head | null | undefined, w: number, h: number): string | null {
  const head = cleanHead(raw);
  switch (head?.kind) {
    case 'arch': {
      const rise = head.rise ?? Number.NaN;
      if (!(rise >= HEAD_MIN)) return 'wshape.err.risesmall';
      if (rise > w / 2 + EPS) return 'wshape.err.rise';
      return rise > h + EPS ? 'wshape.err.risehigh' : null;
    }
    case 'halfround':
      return w / 2 > h + EPS ? 'wshape.err.halfround' : null;
    case 'rounded': {
      const radius = head.radius ?? Number.NaN;
      if (!(radius >= HEAD_MIN)) return 'wshape.err.radiussmall';
      return radius > Math.min(w, h) / 2 + EPS ? 'wshape.err.radius' : null;
    }
    case 'circle':
      return Math.abs(w - h) > 0.5 ? 'wshape.err.circle' : null;
    default:
      return null;
  }
}

/// The closed outline, anticlockwise, with arcs as bulges.
export function headPath(raw: Head | null | undefined, w: number, h: number): PathPoint[] {
  const head = cleanHead(raw);
  const quarter = Math.tan(Math.PI / 8);
  let path: PathPoint[];
  if (!head) path = [[0, 0], [w, 0], [w, h], [0, h]];
  else if (head.kind === 'circle') path = [[0, h / 2, 1], [w, h / 2, 1]];
  else if (head.kind === 'rounded') {
    const r = head.radius ?? 0;
    path = [[0, 0], [w, 0], [w, h - r, quarter], [w - r, h], [r, h, quarter], [0, h - r]];
  } else {
    const f = riseOf(head, w);
    path = [[0, 0], [w, 0], [w, h - f, (2 * f) / w], [0, h - f]];
  }
  return path.filter(([x, y, bulge], i) => {
    const [nx, ny] = path[(i + 1) % path.length];
    return bulge || distance([x, y], [nx, ny]) > EPS;
  });
}

/// The points of an arc between its ends: always an odd number, so that one lies at its crown.
export function arcBetween(p: Point, q: Point, bulge: number, step = HEAD_STEP): Point[] {
  const arc = arcOf(p, q, bulge);
  if (!arc) return [];
  const n = Math.max(2, 2 * Math.ceil(Math.abs(arc.theta) / (2 * step) - EPS));
  return Array.from({ length: n - 1 }, (_, i) => pointOfArc(arc, arc.a0 + (arc.theta * (i + 1)) / n));
}

/// The outline as a polygon. A diameter stands for both sizes of a round opening.
export function headOutline(kind: HeadKind, w: number, h: number, { rise, radius, dia }: { rise?: number; radius?: number; dia?: number } = {}, step = HEAD_STEP): Point[] {
  const round = kind === 'circle' && dia !== undefined && dia > 0;
  const path = headPath({ kind, rise, radius }, round ? dia : w, round ? dia : h);
  return path.flatMap(([x, y, bulge], i) => {
    const [nx, ny] = path[(i + 1) % path.length];
    return [[x, y] as Point, ...(bulge ? arcBetween([x, y], [nx, ny], bulge, step) : [])];
  });
}

/// The circle of an arch or half round: its radius, the height of its centre, and the angle of its arc.
function archOf(head: Shaped, w: number, h: number): { f: number; R: number; cy: number; theta: number } {
  const f = riseOf(head, w);
  const R = ((w * w) / 4 + f * f) / (2 * f);
  return { f, R, cy: h - R, theta: 4 * Math.atan((2 * f) / w) };
}

/// The opening's true area.
export function headArea(raw: Head | null | undefined, w: number, h: number): number {
  const head = cleanHead(raw);
  if (!head) return w * h;
  if (head.kind === 'circle') return (Math.PI * w * w) / 4;
  if (head.kind === 'rounded') return w * h - (2 - Math.PI / 2) * (head.radius ?? 0) ** 2;
  const { f, R, theta } = archOf(head, w, h);
  return w * (h - f) + (R * R * (theta - Math.sin(theta))) / 2;
}

/// The length of the reveal along the sides and the head, without the sill.
export function revealLength(raw: Head | null | undefined, w: number, h: number): number {
  const head = cleanHead(raw);
  if (!head) return 2 * h + w;
  if (head.kind === 'circle') return Math.PI * w;
  if (head.kind === 'rounded') {
    const r = head.radius ?? 0;
    return 2 * (h - r) + (w - 2 * r) + Math.PI * r;
  }
  const { f, R, theta } = archOf(head, w, h);
  return 2 * (h - f) + R * theta;
}

const leg = (r: number, d: number): number => Math.sqrt(Math.max(0, r * r - d * d));

/// From where to where the opening is open at a station, or null beside it.
export function headSpanAt(raw: Head | null | undefined, w: number, h: number, x: number): [bottom: number, top: number] | null {
  if (x < -EPS || x > w + EPS) return null;
  const head = cleanHead(raw);
  if (!head) return [0, h];
  if (head.kind === 'circle') {
    const s = leg(w / 2, x - w / 2);
    return [h / 2 - s, h / 2 + s];
  }
  if (head.kind === 'rounded') {
    const r = head.radius ?? 0;
    return [0, h - r + leg(r, Math.max(0, r - x, x - (w - r)))];
  }
  const { R, cy } = archOf(head, w, h);
  return [0, cy + leg(R, x - w / 2)];
}

/// From where to where the opening is open at a height, or null above and below it.
export function headWidthAt(raw: Head | null | undefined, w: number, h: number, y: number): [left: number, right: number] | null {
  if (y < -EPS || y > h + EPS) return null;
  const head = cleanHead(raw);
  if (!head) return [0, w];
  if (head.kind === 'circle') {
    const s = leg(w / 2, y - h / 2);
    return [w / 2 - s, w / 2 + s];
  }
  if (head.kind === 'rounded') {
    const r = head.radius ?? 0;
    const s = leg(r, y - (h - r));
    return y <= h - r ? [0, w] : [r - s, w - r + s];
  }
  const { f, R, cy } = archOf(head, w, h);
  const s = leg(R, y - cy);
  return y <= h - f ? [0, w] : [w / 2 - s, w / 2 + s];
}

export interface LintelSchedule {
  title: string;
  headings: string[];
  rows: string[][];
  ids: number[][]; // the elements of each row
  total: string[];
  note: string;
}

/// The lintels over the holes of walls, level by level, or null when there are none.
export function lintelSchedule(
  walls: readonly Pick<Wall, 'id' | 'storey' | 'holes'>[],
  levels: readonly { id: number; name: string }[],
  { fmtLen, t }: { fmtLen: (mm: number) => string; t: Translate },
): LintelSchedule | null {
  const found = levels.flatMap((level) =>
    walls
      .filter((wall) => wall.storey === level.id)
      .flatMap((wall) =>
        (wall.holes ?? []).flatMap(({ lintel, head, width }) => {
          if (!lintel) return [];
          const lengths = [width, width + 2 * lintel.bearing, lintel.height, lintel.bearing].map(fmtLen);
          return [{ id: wall.id, cells: [level.name, t(`wshape.head.${head?.kind ?? 'flat'}`), ...lengths, lintel.material || ''] }];
        }),
      ),
  );
  if (!found.length) return null;
  const headings = [
    'model.level', 'wshape.head', 'wshape.sch.opening', 'wshape.sch.length', 'wshape.lintel.height', 'wshape.lintel.bearing', 'wshape.lintel.material',
  ];
  return {
    title: t('wshape.sch.lintels'),
    headings: headings.map((key) => t(key)),
    rows: found.map(({ cells }) => cells),
    ids: found.map(({ id }) => [id]),
    total: [t('model.sch.count', { n: found.length }), '', '', '', '', '', ''],
    note: t('wshape.sch.note'),
  };
}
