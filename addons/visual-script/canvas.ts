/// How the canvas of a node graph is looked at, and how values stand on its nodes.

/// A place (cx, cy) of the canvas is shown at (x + cx·s, y + cy·s).
export interface View {
  x: number; // pixels
  y: number;
  s: number;
}

const [SMALLEST, LARGEST] = [0.3, 2];

/// The view with another zoom, in which the place under the pointer stays where it is.
export function zoomed({ x, y, s }: View, factor: number, [px, py]: readonly [number, number]): View {
  const to = Math.max(SMALLEST, Math.min(LARGEST, s * factor));
  return { x: px - ((px - x) * to) / s, y: py - ((py - y) * to) / s, s: to };
}

/// The view that shows a box of the canvas whole, no larger than it is. One that would get smaller than `least` shows its
/// beginning instead.
export function fitted({ x0, y0, x1, y1 }: { x0: number; y0: number; x1: number; y1: number }, [width, height]: readonly [number, number], least = SMALLEST, margin = 16): View {
  const s = Math.max(least, Math.min(1, (width - 2 * margin) / Math.max(1, x1 - x0), (height - 2 * margin) / Math.max(1, y1 - y0)));
  const start = (from: number, to: number, room: number) => Math.max(margin, (room - (to - from) * s) / 2) - from * s;
  return { x: start(x0, x1, width), y: start(y0, y1, height), s };
}

export type Box = readonly [x0: number, y0: number, x1: number, y1: number];
const GAP = 20;

/// The place nearest to the wanted one where a box of a size covers no other.
export function freePlace([x, y]: readonly [number, number], [width, height]: readonly [number, number], boxes: readonly Box[]): [number, number] {
  const free = ([px, py]: readonly [number, number]) => boxes.every(([x0, y0, x1, y1]) => px >= x1 + GAP || px + width + GAP <= x0 || py >= y1 + GAP || py + height + GAP <= y0);
  const columns = [x, ...boxes.flatMap(([x0, , x1]) => [x1 + GAP, x0 - GAP - width])];
  const rows = [y, ...boxes.flatMap(([, y0, , y1]) => [y1 + GAP, y0 - GAP - height])];
  const places = columns.flatMap((px) => rows.map((py): [number, number] => [px, py])).filter(free);
  return places.sort((a, b) => Math.hypot(a[0] - x, a[1] - y) - Math.hypot(b[0] - x, b[1] - y))[0] ?? [x, y];
}

/// The view moved as little as shows a box of the canvas.
export function showing({ x, y, s }: View, [x0, y0, x1, y1]: Box, [width, height]: readonly [number, number]): View {
  const shift = (from: number, to: number, room: number) => (from < GAP ? GAP - from : Math.min(0, Math.max(GAP - from, room - GAP - to)));
  return { x: x + shift(x + x0 * s, x + x1 * s, width), y: y + shift(y + y0 * s, y + y1 * s, height), s };
}

/// A value in a few letters.
export function short(value: unknown, within = 0): string {
  if (value === undefined || value === null) return '—';
  if (typeof value === 'number') return String(Math.round(value * 1000) / 1000);
  if (typeof value === 'string') return value.length > 24 ? `${value.slice(0, 22)}…` : value;
  if (typeof value === 'boolean') return value ? '✓' : '✗';
  if (!Array.isArray(value)) return '{…}';
  if (within >= 2) return `[${value.length}]`;
  const items = value.slice(0, 6).map((item) => short(item, within + 1));
  return `[${items.join(', ')}${value.length > 6 ? `, … (${value.length})` : ''}]`;
}
