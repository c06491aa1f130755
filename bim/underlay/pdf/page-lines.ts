/// What a PDF page draws, as lines and texts on the page as it is shown: in points, from its lower left corner, y
/// upwards. Curves are lines already. The outlines of filled areas count as lines, since many plans have their walls as
/// areas; white ones only cover something.

export type Affine = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

/// Lines that are drawn alike.
export interface PageGroup {
  layer: string; // empty outside the page's layers
  color: string; // "#rrggbb"
  width: number; // points, 0 for the outline of an area
  dashed: boolean;
  segs: number[]; // four numbers each
}

export interface PageText {
  s: string;
  x: number; // where it begins, on its base line
  y: number;
  h: number;
  w: number;
  rot: number; // radians
}

export interface PageLines {
  w: number; // points
  h: number;
  groups: PageGroup[];
  texts: PageText[];
  left: number; // lines beyond those that a page may have
}

export const MOST_LINES = 400_000;
const WHITE = '#ffffff';

/// From the page's own space to the page as it is shown.
export function viewMatrix([x0, y0, x1, y1]: readonly [number, number, number, number], rotation = 0): Affine {
  const [w, h] = [x1 - x0, y1 - y0];
  switch (((rotation % 360) + 360) % 360) {
    case 90:
      return [0, -1, 1, 0, -y0, w + x0];
    case 180:
      return [-1, 0, 0, -1, w + x0, h + y0];
    case 270:
      return [0, 1, -1, 0, h + y0, -x0];
    default:
      return [1, 0, 0, 1, -x0, -y0];
  }
}

/// A colour as the reader gives it, or null for what is none.
export function colorOf(given: unknown): string | null {
  if (typeof given === 'string') return /^#[0-9a-f]{6}$/i.test(given) ? given.toLowerCase() : null;
  if (!given || typeof given !== 'object') return null;
  const parts = [...(given as ArrayLike<unknown> & Iterable<unknown>)];
  if (parts.length === 1) return colorOf(parts[0]);
  const rgb = parts.slice(0, 3).map(Number);
  if (rgb.length < 3 || !rgb.every(Number.isFinite)) return null;
  return `#${rgb.map((value) => Math.max(0, Math.min(255, Math.round(value))).toString(16).padStart(2, '0')).join('')}`;
}

const times = ([a, b, c, d, e, f]: Affine, [g, h, i, j, k, l]: Affine): Affine => [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f];

interface Given {
  view: Affine;
  size: { width: number; height: number };
  /// The name of a layer's group, or null when it is not shown.
  layer(group: { id?: string }): string | null;
  texts: readonly { str: string; transform: readonly number[]; width: number; height: number }[];
}

interface Pen {
  at: Affine;
  stroke: string;
  fill: string;
  width: number;
  dashed: boolean;
}

/// `codes` names the reader's drawing operations.
export function pageLines({ fnArray, argsArray }: { fnArray: readonly number[]; argsArray: readonly unknown[] }, codes: Readonly<Record<string, number>>, { view, size, layer, texts }: Given): PageLines {
  const groups = new Map<string, PageGroup>();
  let pen: Pen = { at: view, stroke: '#000000', fill: '#000000', width: 1, dashed: false };
  const pens: Pen[] = [];
  const marked: (string | null)[] = []; // the layers that are open, null for hidden ones
  let [count, left] = [0, 0];
  const set = (changes: Partial<Pen>) => (pen = { ...pen, ...changes });
  const strokes = new Set([codes.stroke, codes.closeStroke, codes.fillStroke, codes.eoFillStroke, codes.closeFillStroke, codes.closeEOFillStroke]);
  const closes = new Set([codes.closeStroke, codes.closeFillStroke, codes.closeEOFillStroke]);
  const fills = new Set([codes.fill, codes.eoFill]);

  const path = (paint: number, data: ArrayLike<number>) => {
    const stroked = strokes.has(paint);
    if (marked.includes(null) || (!stroked && !fills.has(paint)) || (!stroked && pen.fill === WHITE)) return;
    const { at } = pen;
    const width = stroked ? Math.round(pen.width * Math.sqrt(Math.abs(at[0] * at[3] - at[1] * at[2])) * 1000) / 1000 : 0;
    const [name, color, dashed] = [marked.findLast((each) => each) ?? '', stroked ? pen.stroke : pen.fill, stroked && pen.dashed];
    const key = [name, color, width, dashed].join('|');
    let group = groups.get(key);
    if (!group) groups.set(key, (group = { layer: name, color, width, dashed, segs: [] }));
    trace(data, at, !stroked || closes.has(paint), (x0, y0, x1, y1) => {
      if (count >= MOST_LINES) return void left++;
      count++;
      group.segs.push(x0, y0, x1, y1);
    });
  };

  fnArray.forEach((code, i) => {
    const args = (argsArray[i] ?? []) as unknown[];
    if (code === codes.save) pens.push(pen);
    else if (code === codes.restore) pen = pens.pop() ?? pen;
    else if (code === codes.transform) set({ at: times(pen.at, args as unknown as Affine) });
    else if (code === codes.paintFormXObjectBegin) {
      pens.push(pen);
      if (args[0]) set({ at: times(pen.at, [...(args[0] as ArrayLike<number> & Iterable<number>)] as unknown as Affine) });
    } else if (code === codes.paintFormXObjectEnd) pen = pens.pop() ?? pen;
    else if (code === codes.setLineWidth) set({ width: Number(args[0]) || 0 });
    else if (code === codes.setDash) set({ dashed: !!(args[0] as ArrayLike<number> | undefined)?.length });
    else if (code === codes.setStrokeRGBColor) set({ stroke: colorOf(args) ?? pen.stroke });
    else if (code === codes.setFillRGBColor) set({ fill: colorOf(args) ?? pen.fill });
    else if (code === codes.beginMarkedContent) marked.push('');
    else if (code === codes.beginMarkedContentProps) marked.push(args[0] === 'OC' ? layer((args[1] ?? {}) as { id?: string }) : '');
    else if (code === codes.endMarkedContent) marked.pop();
    else if (code === codes.constructPath) {
      const [data] = (args[1] ?? []) as (ArrayLike<number> | null)[];
      if (data) path(Number(args[0]), data);
    }
  });
  return { w: size.width, h: size.height, groups: [...groups.values()].filter(({ segs }) => segs.length), texts: textsOf(texts, view), left };
}

const STEPS = 12; // lines in place of a curve

/// Gives the lines of a path, whose parts are numbered: to a place, line, curve, simple curve, back to its start.
function trace(data: ArrayLike<number>, [a, b, c, d, e, f]: Affine, close: boolean, line: (x0: number, y0: number, x1: number, y1: number) => void): void {
  let [x, y, startX, startY] = [0, 0, 0, 0];
  const to = (nx: number, ny: number) => {
    if (nx !== x || ny !== y) line(a * x + c * y + e, b * x + d * y + f, a * nx + c * ny + e, b * nx + d * ny + f);
    [x, y] = [nx, ny];
  };
  const curve = (x1: number, y1: number, x2: number, y2: number, x3: number, y3: number) => {
    const [x0, y0] = [x, y];
    for (let i = 1; i <= STEPS; i++) {
      const t = i / STEPS;
      const [k0, k1, k2, k3] = [(1 - t) ** 3, 3 * t * (1 - t) ** 2, 3 * t * t * (1 - t), t ** 3];
      to(k0 * x0 + k1 * x1 + k2 * x2 + k3 * x3, k0 * y0 + k1 * y1 + k2 * y2 + k3 * y3);
    }
  };
  for (let i = 0; i < data.length; ) {
    const kind = data[i++];
    if (kind === 0) {
      if (close) to(startX, startY);
      [x, y] = [data[i], data[i + 1]];
      [startX, startY] = [x, y];
      i += 2;
    } else if (kind === 1) {
      to(data[i], data[i + 1]);
      i += 2;
    } else if (kind === 2) {
      curve(data[i], data[i + 1], data[i + 2], data[i + 3], data[i + 4], data[i + 5]);
      i += 6;
    } else if (kind === 3) {
      const [cx, cy, ex, ey] = [data[i], data[i + 1], data[i + 2], data[i + 3]];
      curve(x + ((cx - x) * 2) / 3, y + ((cy - y) * 2) / 3, ex + ((cx - ex) * 2) / 3, ey + ((cy - ey) * 2) / 3, ex, ey);
      i += 4;
    } else to(startX, startY);
  }
  if (close) to(startX, startY);
}

/// Texts with a white edge are drawn twice in one place, and count once.
function textsOf(given: Given['texts'], view: Affine): PageText[] {
  const found = new Map<string, PageText>();
  for (const { str, transform, width } of given) {
    if (!str.trim()) continue;
    const [a, b, c, d, x, y] = times(view, transform as unknown as Affine);
    const text = { s: str, x, y, h: Math.hypot(c, d), w: width, rot: Math.atan2(b, a) };
    found.set([str, Math.round(x), Math.round(y)].join('|'), text);
  }
  return [...found.values()];
}
