/// Marks on a sheet: revision clouds with their tags, the table of revisions, scale bars and north arrows. Lengths are
/// millimetres on the paper.

import { along, anticlockwise, cross, distance, left, mix, sub, turned, unit, type Point } from '../../base/plane';
import type { DrawItem, PagePoint } from '../../formats/pdf/draw-list';
import type { Cloud } from '../views/records/sheet-parts';
import type { IssueHistory } from './history';

/**
 * Narrows the draw list's union to the item with that `t`, so a list of fills and lines can be
 * typed more tightly than `DrawItem`.
 */
type Mark<T extends DrawItem['t']> = Extract<DrawItem, { t: T }>;

// Clouds

const CHORD = 6;
const SWELL = 0.35; // how far an arc of a cloud stands out, by its chord

/// Those that the sheet shows: of its newest revision and since then, of a revision by its letter, all or none.
export const visibleClouds = (clouds: readonly Cloud[], show: string, current: string): Cloud[] =>
  clouds.filter(({ rev }) => show === 'all' || (show !== 'none' && (show === 'current' ? !rev || rev === current : rev === show)));

/// The outline as a chain of arcs that swell outwards, each over a chord of about that length.
export function cloudArcs(points: readonly Point[], chord: number): PagePoint[] {
  // Anticlockwise order puts the inside on the left of each edge. The arcs count on this: with the
  // other order they would swell inwards.
  const ring = anticlockwise(points);
  const chain: PagePoint[] = [];
  ring.forEach((p, i) => {
    const q = ring[(i + 1) % ring.length];
    const long = distance(p, q);
    const d = unit(sub(q, p));
    // Two equal points in a row have no direction between them, so that edge adds nothing.
    if (!d) return;
    // A whole number of equal chords per edge, so that arcs meet at the corners: with chord 6, an
    // edge of 18 gets 3 chords of 6, one of 10 gets 2 of 5, and one of 2 still gets 1.
    const n = Math.max(1, Math.round(long / chord));
    const inner = left(d);
    const [c, s] = [long / n, (long / n) * SWELL];
    // Radius from chord c and rise s: c²/(8s) + s/2. For c = 6, s is 2.1 and r about 3.19; half
    // the opening angle is then about 70°. The centre lies r - s, about 1.09, inside the chord's
    // middle.
    const r = (c * c) / 8 / s + s / 2;
    const half = Math.asin(Math.min(1, c / 2 / r));
    for (let k = 0; k < n; k++) {
      const middle = along(mix(p, q, (k + 0.5) / n), inner, r - s);
      // Eight steps run from -half to three quarters of +half. The end itself is left out because
      // the next arc starts on that point.
      for (let step = 0; step < 8; step++) {
        const [x, y] = turned([-inner[0] * r, -inner[1] * r], -half + (step / 4) * half);
        chain.push([middle[0] + x, middle[1] + y]);
      }
    }
  });
  // The first point is repeated to close the line. An outline without a usable edge gives an empty
  // chain, which `cloudItems` relies on.
  return chain.length ? [...chain, chain[0]] : [];
}

export function cloudItems(clouds: readonly Cloud[], { show = 'current', current = '', chord = CHORD }: { show?: string; current?: string; chord?: number } = {}): DrawItem[] {
  return visibleClouds(clouds, show, current).flatMap(({ id, points, rev }): DrawItem[] => {
    const pts = cloudArcs(points, chord);
    // Must come before the tag: the largest of no points would be -Infinity.
    if (!pts.length) return [];
    const look = { g: 0, layer: 'REVCLOUD' };
    // The tag's middle lies 9 mm right of and above the outline's bounds at the usual chord. A
    // lone chord can be almost 9 long and swell about 3.15, which still stays short of the tag's
    // left corner at 5.
    const [x, y] = [Math.max(...points.map((p) => p[0])) + 1.5 * chord, Math.max(...points.map((p) => p[1])) + 1.5 * chord];
    const tag: PagePoint[] = [[x - 4, y - 3.5], [x + 4, y - 3.5], [x, y + 3.5]];
    return [
      { t: 'line', pts, w: 0.35, ...look, cloud: id },
      { t: 'fill', polys: [tag], ...look, g: 1 },
      { t: 'line', pts: [...tag, tag[0]], w: 0.35, ...look },
      { t: 'text', s: rev || '-', x, y: y - 2.7, size: 7, bold: true, layer: 'REVCLOUD' },
    ];
  });
}

/// The convex hull, anticlockwise, with at most so many corners: those that stand out least go first.
export function hull(points: readonly Point[], max = 24): Point[] {
  // A point with NaN or an infinite coordinate would upset the sorting, and repeated points
  // collapse by their coordinates.
  const unique = new Map(points.filter((p) => p.every(Number.isFinite)).map((p) => [p.join(), p]));
  const sorted = [...unique.values()].sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  // Fewer than three points come back as they are, so a caller may get a point, a pair or nothing
  // instead of a polygon.
  if (sorted.length < 3) return sorted;
  const turn = (a: Point, b: Point, c: Point) => cross(sub(b, a), sub(c, a));
  // One side of the hull over sorted points: a corner is dropped while it turns right or lies
  // straight on, so only left turns stay. The last point is left off because the other side begins
  // with it.
  const chain = (all: readonly Point[]) => {
    const kept: Point[] = [];
    for (const p of all) {
      while (kept.length > 1 && turn(kept[kept.length - 2], kept[kept.length - 1], p) <= 0) kept.pop();
      kept.push(p);
    }
    return kept.slice(0, -1);
  };
  const ring = [...chain(sorted), ...chain(sorted.toReversed())];
  while (ring.length > max) {
    // Twice the area of the triangle that a corner makes with its two neighbours; `i ||
    // ring.length` wraps the first corner round to the last. Areas are measured anew after each
    // removal since the neighbours change. A ring cut down this way may no longer enclose every
    // point.
    const areas = ring.map((p, i) => Math.abs(turn(ring[(i || ring.length) - 1], p, ring[(i + 1) % ring.length])));
    ring.splice(areas.indexOf(Math.min(...areas)), 1);
  }
  return ring;
}

// Revisions

export interface RevisionRow {
  rev: string;
  date: string;
  issued: string;
  text: string;
}

const LONGEST = 200;

/// What the history says of one sheet, the newest first, or last for "bottom".
export function revisionRows(issues: IssueHistory['issues'], sheetId: string, clouds: readonly Cloud[], { order = 'top', max = 8 }: { order?: string; max?: number } = {}): RevisionRow[] {
  const rows = issues.flatMap(({ sheets, date, name, purpose }): RevisionRow[] => {
    const entry = sheets.find(({ id }) => id === sheetId);
    // An issue gives a row only if it holds the sheet and the sheet changed in it.
    if (!entry || entry.state === 'unchanged') return [];
    // Notes of the clouds with this revision stand in when the entry has no change text of its
    // own.
    const notes = clouds.flatMap(({ rev, note }) => (rev === entry.rev && note ? [note] : []));
    return [{ rev: entry.rev, date, issued: name || purpose, text: (entry.change || notes.join('; ')).slice(0, LONGEST) }];
  });
  // Takes rows from the end, so the issues must come oldest first. At least one is asked for, as
  // `slice(-0)` would keep them all.
  const kept = rows.slice(-Math.max(1, max));
  return order === 'bottom' ? kept : kept.reverse();
}

const ROW = 6;

export function revisionTable(rows: readonly RevisionRow[], { x, y, width = 66, words }: { x: number; y: number; width?: number; words(key: 'title' | 'rev' | 'date' | 'text'): string }): { items: DrawItem[]; height: number; width: number } {
  // Columns of 10 and 20 mm, and the rest for the text: 36 at the usual width.
  const edges = [x, x + 10, x + 30, x + width];
  const top = y - 7;
  const items: DrawItem[] = [{ t: 'text', s: words('title'), x, y: y - 3.5, size: 8.5, align: 'left', bold: true }];
  const line = (pts: PagePoint[], w: number) => items.push({ t: 'line', pts, w, g: 0 });
  line([[x, top], [x + width, top]], 0.35);
  // The headings are row 0, so with no revisions the table still has one line. A row without text
  // shows what it was issued for.
  const lines = [[words('rev'), words('date'), words('text')], ...rows.map(({ rev, date, issued, text }) => [rev, date, text || issued])];
  lines.forEach((cells, i) => {
    const bottom = top - (i + 1) * ROW;
    cells.forEach((text, at) => {
      // Room is estimated at 1.5 mm a character after 2 mm of margins: 5, 12 and 22 characters at
      // the usual width. A longer text loses its end to an ellipsis that counts as one of them.
      const most = Math.max(2, Math.floor((edges[at + 1] - edges[at] - 2) / 1.5));
      const s = text.length > most ? `${text.slice(0, most - 1)}…` : text;
      if (s) items.push({ t: 'text', s, x: edges[at] + 1, y: bottom + 1.8, size: 7, align: 'left', ...(!i && { bold: true }) });
    });
    line([[x, bottom], [x + width, bottom]], i === lines.length - 1 ? 0.35 : 0.1);
  });
  const bottom = top - lines.length * ROW;
  for (const edge of edges) line([[edge, top], [edge, bottom]], 0.25);
  // Height counts from `y`, with the title: three revisions take 7 + 4 × 6 = 31 mm.
  return { items, height: y - bottom, width };
}

// Scale bars

export interface ScaleBar {
  total: number; // mm
  step: number; // in the bar's unit
  parts: 4;
  unit: 'm' | 'ft';
  ticks: { mm: number; label: string }[];
}

const NICE = [1, 2, 5];
const LONGEST_BAR = 70;
const hundredths = (value: number) => Math.round(value * 100) / 100;

export function scaleBar(ratio: number, units = 'm'): ScaleBar | null {
  // Written as a negated test so that NaN is turned away too.
  if (!(ratio > 0) || !Number.isFinite(ratio)) return null;
  const imperial = /ft|in/i.test(units);
  const mm = imperial ? 304.8 : 1000;
  // 0.01, 0.02, 0.05 and so on up to 5,000,000, rising, as `findLast` needs to pick the longest
  // that fits. `toPrecision` removes floating point noise.
  const steps = Array.from({ length: 9 }, (_, e) => NICE.map((nice) => Number((nice * 10 ** (e - 2)).toPrecision(3)))).flat();
  // At 1:100 in metres four steps of 1 take 40 mm and steps of 2 would take 80, so 1 is chosen. If
  // even the smallest step is too long it is used all the same, and the bar exceeds 70 mm.
  const step = steps.findLast((each) => ((each * mm) / ratio) * 4 <= LONGEST_BAR) ?? steps[0];
  const part = (step * mm) / ratio;
  const unit = imperial ? 'ft' : 'm';
  // Each tick is rounded from its own product, so rounding errors don't add up. `toFixed` keeps 3
  // × 0.1 from reading 0.30000000000000004, and only the last label carries the unit.
  const ticks = [0, 1, 2, 3, 4].map((i) => ({ mm: hundredths(i * part), label: `${Number((step * i).toFixed(3))}${i === 4 ? ` ${unit}` : ''}` }));
  return { total: hundredths(4 * part), step, parts: 4, unit, ticks };
}

/// The bar from its top left corner.
export function scaleBarItems(bar: ScaleBar | null, { x, y }: { x: number; y: number }): DrawItem[] {
  if (!bar) return [];
  const layer = 'SCALEBAR';
  // The first and third parts are filled and all four outlined. The box hangs down from `y`, while
  // the labels stand above it.
  const parts = [0, 1, 2, 3].flatMap((i): (Mark<'fill'> | Mark<'line'>)[] => {
    const [from, to] = [x + bar.ticks[i].mm, x + bar.ticks[i + 1].mm];
    const box: PagePoint[] = [[from, y], [to, y], [to, y - 1.6], [from, y - 1.6]];
    return [...(i % 2 ? [] : [{ t: 'fill' as const, polys: [box], g: 0, layer }]), { t: 'line', pts: [...box, box[0]], w: 0.25, g: 0, layer }];
  });
  return [...parts, ...bar.ticks.map(({ mm, label }): DrawItem => ({ t: 'text', s: label, x: x + mm, y: y + 1, size: 6.5, layer }))];
}

// North

export interface NorthArrow {
  shaft: Point[]; // in radii round its middle
  head: Point[];
  letter: Point;
}

/// An arrow that points to north, given as a direction on the paper.
export function northArrow(north: Point): NorthArrow {
  // Without a usable direction the arrow points up the paper.
  const d = unit(north) ?? [0, 1];
  // Turns arrow coordinates onto the paper: `forth` runs along north and `across` to its left. For
  // north [0, 1], `at(0.2, 0.32)` is [-0.32, 0.2].
  const at = (forth: number, across: number): Point => [d[0] * forth - d[1] * across, d[1] * forth + d[0] * across];
  // The head is notched at 0.38, and the shaft runs to 0.4 so that no gap shows between them.
  return { shaft: [at(-1, 0), at(0.4, 0)], head: [at(1, 0), at(0.2, 0.32), at(0.38, 0), at(0.2, -0.32)], letter: at(1.45, 0) };
}

export function northItems(arrow: NorthArrow | null, { x, y, r = 6 }: { x: number; y: number; r?: number }): DrawItem[] {
  if (!arrow) return [];
  const at = ([a, b]: Point): PagePoint => [x + a * r, y + b * r];
  const look = { g: 0, layer: 'NORTH' };
  // Only the letter's place turns with north; the text itself gets no rotation.
  const [lx, ly] = at(arrow.letter);
  return [
    { t: 'line', pts: arrow.shaft.map(at), w: 0.35, ...look },
    { t: 'fill', polys: [arrow.head.map(at)], ...look },
    { t: 'text', s: 'N', x: lx, y: ly - 1, size: 7, bold: true, layer: 'NORTH' },
  ];
}
