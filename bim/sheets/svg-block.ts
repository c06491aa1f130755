/// Title blocks drawn in another program: an SVG file whose texts hold field codes in double braces. It is read as data,
/// into lines, areas and texts; nothing of its markup reaches the page.

import type { Point } from '../../base/plane';
import type { DrawItem, PagePoint } from '../../formats/pdf/draw-list';
import { childrenOf, parseXml, type XmlNode } from '../../base/xml';
import type { Room } from './title-block';

/**
 * Turns an SVG drawing into a title block for a sheet and writes designer shapes back out as SVG.
 * Parsing walks the element tree once, handing the matrix and the look down from parent to child,
 * and collects flat shapes in the design's own units, y downwards. Field codes stay in the texts
 * at that stage; they are filled in only when the design is laid on a paper, where it is also
 * scaled, centred and turned to y upwards. A rectangle with the id "drawing-area" is the link
 * between both directions: the designer writes it, and the reader takes it as the room for views.
 */
export interface SvgBlock {
  place: 'svg';
  svg: string;
}

export type DesignShape =
  | { t: 'line'; pts: Point[]; w: number; g: number }
  | { t: 'fill'; polys: Point[][]; g: number }
  | { t: 'text'; s: string; x: number; y: number; size: number; align: 'left' | 'center' | 'right'; bold: boolean; g: number }; // size in points at the design's own size

/// A design in its own units, y downwards.
export interface TitleDesign {
  w: number;
  h: number;
  shapes: DesignShape[];
  /**
   * Absent when the drawing marks no area; the room is then the paper less its margin.
   */
  area?: [x0: number, y0: number, x1: number, y1: number]; // where views may go
}

/**
 * Limits on what one drawing may cost: a longer text is refused whole, while shapes past the count
 * are left out and the rest is kept.
 */
const MOST = { characters: 400_000, shapes: 5000, points: 2000 };
/**
 * Points in a millimetre: a text of 3.5 units counts as 3.5 mm and is stored as about 9.92 points.
 */
const POINTS = 72 / 25.4;

// Colours and transforms

const NAMED: Readonly<Record<string, number | null>> = {
  none: null, transparent: null, black: 0, white: 1, gray: 0.5, grey: 0.5, silver: 0.75, dimgray: 0.41, dimgrey: 0.41, darkgray: 0.66, darkgrey: 0.66,
  lightgray: 0.83, lightgrey: 0.83, red: 0.3, green: 0.29, blue: 0.11, navy: 0.06, maroon: 0.15, currentcolor: 0,
};

/// How light a colour is, 0 to 1; null for none, nothing for what isn't understood.
export function grey(colour: string | undefined): number | null | undefined {
  // A missing colour becomes the empty text, matches nothing below and gives undefined, which lets
  // the caller inherit. That is why null (paint nothing) and undefined (not stated) must stay
  // apart.
  const text = (colour ?? '').trim().toLowerCase();
  if (Object.hasOwn(NAMED, text)) return NAMED[text];
  const short = /^#([0-9a-f])([0-9a-f])([0-9a-f])$/.exec(text);
  const long = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/.exec(text);
  const plain = /^rgb\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*\)$/.exec(text);
  const parts = short ? short.slice(1).map((digit) => parseInt(digit + digit, 16)) : long ? long.slice(1).map((part) => parseInt(part, 16)) : plain?.slice(1).map(Number);
  if (!parts) return undefined;
  const [r, g, b] = parts.map((part) => Math.min(255, part));
  // Weighted by how bright each channel looks, then rounded to hundredths: "#f00" gives 255, 0, 0
  // and so 0.299, kept as 0.3.
  return Math.round(((0.299 * r + 0.587 * g + 0.114 * b) / 255) * 100) / 100;
}

export type Affine = readonly [a: number, b: number, c: number, d: number, e: number, f: number];
const UNCHANGED: Affine = [1, 0, 0, 1, 0, 0];

/**
 * The second matrix acts on a point first, then the first one. With translate(10,0) and scale(2)
 * in that order, the point 1,0 goes to 2,0 and then to 12,0.
 */
const after = ([a, b, c, d, e, f]: Affine, [p, q, r, s, t, u]: Affine): Affine => [a * p + c * q, b * p + d * q, a * r + c * s, b * r + d * s, a * t + c * u + e, b * t + d * u + f];
const apply = ([a, b, c, d, e, f]: Affine, [x, y]: Point): Point => [a * x + c * y + e, b * x + d * y + f];

/// The "transform" of an SVG element as one matrix. What isn't understood is passed over.
export function transformOf(text: string | undefined): Affine {
  let matrix = UNCHANGED;
  for (const [, name, inside] of (text ?? '').matchAll(/(\w+)\s*\(([^)]*)\)/g)) {
    const args = inside.split(/[\s,]+/).filter(Boolean).map(Number);
    // One bad number drops this one function of the list; those before and after it still count.
    if (!args.every(Number.isFinite)) continue;
    // Missing numbers count as zero, so translate(5) moves along x only and rotate(30) turns about
    // the origin.
    const [x = 0, y = 0, z = 0] = args;
    if (name === 'translate') matrix = after(matrix, [1, 0, 0, 1, x, y]);
    else if (name === 'scale') matrix = after(matrix, [args[0] ?? 1, 0, 0, args[1] ?? args[0] ?? 1, 0, 0]);
    else if (name === 'matrix' && args.length === 6) matrix = after(matrix, args as unknown as Affine);
    else if (name === 'rotate') {
      const [cos, sin] = [Math.cos((x * Math.PI) / 180), Math.sin((x * Math.PI) / 180)];
      const turn: Affine = [cos, sin, -sin, cos, 0, 0];
      // With a centre given, the centre is moved to the origin, turned there and moved back. For
      // rotate(90 10 0) the point 11,0 goes to 1,0, then 0,1, then 10,1.
      matrix = after(matrix, args.length > 2 ? after(after([1, 0, 0, 1, y, z], turn), [1, 0, 0, 1, -y, -z]) : turn);
    }
  }
  return matrix;
}

// Reading

interface Look {
  /**
   * Null paints nothing; a number is the grey from 0 to 1.
   */
  fill: number | null;
  stroke: number | null;
  width: number;
  size: number;
  bold: boolean;
  anchor: string;
}

/// The design, or nothing when the text is no SVG that draws something.
export function parseTitleSvg(text: string): TitleDesign | null {
  if (text.length > MOST.characters) return null;
  let root: XmlNode;
  try {
    root = parseXml(text);
  } catch {
    return null;
  }
  if (root.name !== 'svg') return null;
  // A missing or unreadable viewBox leaves zeros or NaN here. Both are falsy, so the next line
  // falls back to the width and height of the element.
  const [vx = 0, vy = 0, vw = 0, vh = 0] = (root.attrs.viewBox ?? '').split(/[\s,]+/).map(Number);
  const [w, h] = [vw || lengthOf(root.attrs.width), vh || lengthOf(root.attrs.height)];
  // NaN fails these comparisons too, so a size that can't be read ends here and can't reach the
  // division by w and h when the design is laid on a paper.
  if (!(w > 0 && h > 0 && w < 1e5 && h < 1e5)) return null;
  const design: TitleDesign = { w, h, shapes: [] };
  // What SVG assumes when nothing is stated: black fill, no stroke, a stroke width of 1. Every
  // element inherits from this.
  const look: Look = { fill: 0, stroke: null, width: 1, size: 16, bold: false, anchor: 'start' };
  // The matrix moves the corner of the viewBox to 0,0, so all shapes count from the design's top
  // left corner. The root goes through the same reading as its children, so its own fill or stroke
  // is inherited as well.
  read(root, [1, 0, 0, 1, -vx || 0, -vy || 0], look, design);
  return design.shapes.length || design.area ? design : null;
}

const MILLIMETRES: Readonly<Record<string, number>> = { mm: 1, cm: 10, in: 25.4, pt: 25.4 / 72 };

function lengthOf(text: string | undefined): number {
  // Text that isn't a plain number with an optional unit, such as "100%", gives NaN. An unknown
  // unit counts as 1.
  const [, number, unit = ''] = /^\s*([\d.]+)\s*(\w*)\s*$/.exec(text ?? '') ?? [];
  return Number(number ?? NaN) * (MILLIMETRES[unit] ?? 1);
}

function lookOf({ attrs: attributes }: XmlNode, before: Look): Look {
  // Splits "fill:red; stroke:none" into pairs. A part with no colon or more than one doesn't make
  // a pair and is dropped.
  const styled = Object.fromEntries((attributes.style ?? '').split(';').map((part) => part.split(':').map((each) => each.trim())).filter(({ length }) => length === 2) as [string, string][]);
  // A style declaration wins over the attribute of the same name, as in SVG itself.
  const value = (name: string): string | undefined => styled[name] ?? attributes[name];
  const [fill, stroke] = [grey(value('fill')), grey(value('stroke'))];
  const number = (name: string, missing: number) => {
    // parseFloat ignores a unit behind the number, so "2px" is 2. Negative or unreadable values
    // keep the inherited one.
    const given = parseFloat(value(name) ?? '');
    return Number.isFinite(given) && given >= 0 ? given : missing;
  };
  const weight = value('font-weight');
  return {
    fill: fill === undefined ? before.fill : fill,
    stroke: stroke === undefined ? before.stroke : stroke,
    width: number('stroke-width', before.width),
    size: number('font-size', before.size),
    bold: weight === undefined ? before.bold : weight === 'bold' || Number(weight) >= 600,
    anchor: value('text-anchor') ?? before.anchor,
  };
}

/**
 * Elements whose content isn't drawn where it stands. Their children are skipped with them, so a
 * shape inside "defs" never shows up.
 */
const SKIPPED = new Set(['defs', 'clipPath', 'mask', 'symbol', 'style', 'script', 'metadata', 'title', 'desc', 'pattern', 'marker', 'foreignObject']);

/**
 * Adds one element and then its children to the design. Elements it doesn't know, such as groups,
 * draw nothing themselves but still pass on their matrix and look.
 */
function read(node: XmlNode, matrix: Affine, before: Look, design: TitleDesign): void {
  const { name } = node;
  if (SKIPPED.has(name) || design.shapes.length >= MOST.shapes) return;
  const { attrs: attributes } = node;
  const look = lookOf(node, before);
  const here = after(matrix, transformOf(attributes.transform));
  const num = (key: string) => parseFloat(attributes[key] ?? '') || 0;
  // The mean scale of the matrix, from its determinant, for widths and text sizes, which have one
  // number for both axes. scale(2, 8) gives 4, so a stroke of 1 becomes 4.
  const factor = Math.sqrt(Math.abs(here[0] * here[3] - here[1] * here[2]));
  const add = (lines: { pts: Point[]; closed: boolean }[]) => {
    const drawn = lines.filter(({ pts }) => pts.length > 1).map(({ pts, closed }) => ({ closed, pts: pts.map((p) => apply(here, p)) }));
    // One point that isn't finite drops the whole element, not only the line it is on.
    if (!drawn.length || drawn.some(({ pts }) => pts.some((p) => !p.every(Number.isFinite)))) return;
    // The marked element only tells its bounding box and is not drawn, whatever its fill or
    // stroke. If several carry the id, the last with a real width and height counts.
    if (attributes.id === 'drawing-area') {
      const all = drawn.flatMap(({ pts }) => pts);
      const [xs, ys] = [all.map(([x]) => x), all.map(([, y]) => y)];
      const area: TitleDesign['area'] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
      if (area[2] > area[0] && area[3] > area[1]) design.area = area;
      return;
    }
    // A fill needs three points. All rings of one element stay together in a single shape, and the
    // outline is added after it.
    if (look.fill !== null && drawn.some(({ pts }) => pts.length > 2)) design.shapes.push({ t: 'fill', polys: drawn.filter(({ pts }) => pts.length > 2).map(({ pts }) => pts), g: look.fill });
    if (look.stroke !== null && look.width) for (const { pts, closed } of drawn) design.shapes.push({ t: 'line', pts: closed ? [...pts, pts[0]] : pts, w: look.width * factor, g: look.stroke });
  };
  if (name === 'rect') {
    const [x, y, w, h] = ['x', 'y', 'width', 'height'].map(num);
    if (w > 0 && h > 0) add([{ closed: true, pts: [[x, y], [x + w, y], [x + w, y + h], [x, y + h]] }]);
  } else if (name === 'line') add([{ closed: false, pts: [[num('x1'), num('y1')], [num('x2'), num('y2')]] }]);
  else if (name === 'polyline' || name === 'polygon') {
    const values = numbersIn(attributes.points ?? '');
    // Pairs the numbers up; an odd one at the end is ignored.
    add([{ closed: name === 'polygon', pts: Array.from({ length: values.length >> 1 }, (_, i): Point => [values[i * 2], values[i * 2 + 1]]).slice(0, MOST.points) }]);
  } else if (name === 'circle' || name === 'ellipse') {
    const [rx, ry] = name === 'circle' ? [num('r'), num('r')] : [num('rx'), num('ry')];
    // 48 steps of 7.5 degrees make the full turn.
    const turn = (i: number) => (i * Math.PI) / 24;
    if (rx > 0 && ry > 0) add([{ closed: true, pts: Array.from({ length: 48 }, (_, i): Point => [num('cx') + rx * Math.cos(turn(i)), num('cy') + ry * Math.sin(turn(i))]) }]);
  } else if (name === 'path') add(pathLines(attributes.d ?? ''));
  else if (name === 'text') return readText(node, here, look, factor, design);
  for (const child of node.children) read(child, here, look, design);
}

function readText(node: XmlNode, matrix: Affine, look: Look, factor: number, design: TitleDesign): void {
  // Adds one text. A span that gives only its y takes the x of the text around it: with 10,20 on
  // the text and y="30" on the span, it stands at 10,30.
  const put = (from: XmlNode, { fill, size, bold, anchor }: Look, s: string, [x, y]: Point) => {
    const text = s.replace(/\s+/g, ' ').trim();
    const at = apply(matrix, [parseFloat(from.attrs.x ?? '') || x, parseFloat(from.attrs.y ?? '') || y]);
    const align = anchor === 'middle' ? 'center' : anchor === 'end' ? 'right' : 'left';
    if (text && fill !== null && at.every(Number.isFinite)) design.shapes.push({ t: 'text', s: text, x: at[0], y: at[1], size: size * factor * POINTS, align, bold, g: fill });
  };
  const origin: Point = [parseFloat(node.attrs.x ?? '') || 0, parseFloat(node.attrs.y ?? '') || 0];
  const spans = childrenOf(node, 'tspan');
  // parts with places of their own are texts of their own
  if (spans.some(({ attrs }) => attrs.x || attrs.y)) for (const span of spans) put(span, lookOf(span, look), wordsOf(span), origin);
  else put(node, look, wordsOf(node), origin);
}

const wordsOf = ({ text, children }: XmlNode): string => text + children.map(wordsOf).join('');
/**
 * Numbers may touch, as path data allows: "10-5.5.5" reads as 10, -5.5 and 0.5.
 */
const numbersIn = (text: string): number[] => (text.match(/[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi) ?? []).map(Number);

/// A path as polylines. Curves become chords.
function pathLines(d: string): { pts: Point[]; closed: boolean }[] {
  const lines: { pts: Point[]; closed: boolean }[] = [];
  let at: Point = [0, 0];
  let start: Point = [0, 0];
  let handle: Point | null = null; // where the last curve came from, for smooth ones
  const to = (p: Point) => {
    // After a closed line the next stroke needs a line of its own, starting where the pen stands.
    if (!lines.length || lines[lines.length - 1].closed) lines.push({ pts: [at], closed: false });
    lines[lines.length - 1].pts.push(p);
    at = p;
  };
  const curve = (p1: Point, p2: Point, p3: Point) => {
    // Kept aside because each chord below moves the pen, while the formula needs the curve's first
    // point throughout.
    const p0 = at;
    for (let i = 1; i <= 12; i++) {
      const [t, s] = [i / 12, 1 - i / 12];
      const mixed = (axis: 0 | 1) => s ** 3 * p0[axis] + 3 * s * s * t * p1[axis] + 3 * s * t * t * p2[axis] + t ** 3 * p3[axis];
      to([mixed(0), mixed(1)]);
    }
    handle = p2;
  };
  const SIZES: Readonly<Record<string, number>> = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, T: 2, A: 7 };
  // The letter e is no command here, so an exponent as in 1e-3 stays within the numbers.
  for (const [, letter, rest] of d.matchAll(/([MLHVCSQTAZ])([^MLHVCSQTAZ]*)/gi)) {
    const kind = letter.toUpperCase();
    const relative = letter !== kind;
    if (kind === 'Z') {
      if (lines.length) lines[lines.length - 1].closed = true;
      // Closing takes the pen back to the start of the line, and relative commands that follow
      // count from there.
      at = start;
      continue;
    }
    const values = numbersIn(rest);
    const size = SIZES[kind];
    // One letter may carry several sets of numbers, each a command of its own. An incomplete set
    // at the end is left out.
    for (let i = 0; i + size <= values.length && lines.length < MOST.points; i += size) {
      // Taken anew for each set, since the pen has moved: "l 5 0 5 0" from 0,0 ends at 10,0.
      const base = relative ? at : ([0, 0] as Point);
      const point = (k: number): Point => [values[i + k] + base[0], values[i + k + 1] + base[1]];
      // The last control point mirrored at the pen: with the pen at 10,0 and the handle at 8,3 it
      // is 12,-3. Without a handle it is the pen itself.
      const smooth: Point = handle ? [2 * at[0] - handle[0], 2 * at[1] - handle[1]] : at;
      const quadratic = (q: Point, end: Point) => {
        const from = at;
        // A quadratic curve is the cubic whose controls lie two thirds of the way to q. Along one
        // axis, from 0 to 60 with q at 30, they are 20 and 40.
        const third = (p: Point): Point => [p[0] + ((q[0] - p[0]) * 2) / 3, p[1] + ((q[1] - p[1]) * 2) / 3];
        curve(third(from), third(end), end);
        // Must come after the curve, which has just stored its cubic control; a following T
        // mirrors q instead.
        handle = q;
      };
      // Only the first pair of an M moves the pen; further pairs draw lines.
      if (kind === 'M' && i === 0) {
        at = start = point(0);
        lines.push({ pts: [at], closed: false });
      } else if (kind === 'M' || kind === 'L') to(point(0));
      else if (kind === 'H') to([values[i] + base[0], at[1]]);
      else if (kind === 'V') to([at[0], values[i] + base[1]]);
      else if (kind === 'C') curve(point(0), point(2), point(4));
      else if (kind === 'S') curve(smooth, point(0), point(2));
      else if (kind === 'Q') quadratic(point(0), point(2));
      else if (kind === 'T') quadratic(smooth, point(0));
      else to(point(5)); // an arc as its chord
      if (!'CSQT'.includes(kind)) handle = null;
    }
  }
  return lines;
}

// Drawing

const ALIAS: Readonly<Record<string, string>> = {
  'sheet-number': 'number', no: 'number', 'sheet-title': 'title', name: 'title', 'sheet-name': 'title', rev: 'revision', drawn: 'drawn-by', author: 'drawn-by', checked: 'checked-by',
  checker: 'checked-by', project: '@project.name', 'project-name': '@project.name', client: '@client.name', address: '@site.address',
};

/// The key of the word between the braces of a field code.
export function fieldKey(word: string): string {
  const text = word.trim();
  if (text.startsWith('@')) return `@${text.slice(1).toLowerCase().replace(/[^a-z0-9.]/g, '').slice(0, 50)}`;
  // "Drawn by:" becomes "drawn-by", and "No." becomes "no", which the aliases turn into "number".
  const key = text.toLowerCase().replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '').slice(0, 30);
  return Object.hasOwn(ALIAS, key) ? ALIAS[key] : key;
}

/// The keys of what a design asks of each sheet; its number, title and scale and the project's facts are known.
export const askedBy = ({ shapes }: TitleDesign): string[] => {
  // Aliases are resolved before the duplicates go, so "rev" and "revision" ask for one value.
  const keys = shapes.flatMap((shape) => (shape.t === 'text' ? [...shape.s.matchAll(/\{\{([^{}]{1,60})\}\}/g)].map(([, word]) => fieldKey(word)) : []));
  return [...new Set(keys)].filter((key) => key && !key.startsWith('@') && !['number', 'title', 'scale'].includes(key));
};

/**
 * A field without a value becomes empty rather than showing its code. The replacement is a
 * function, so a dollar sign in a value stays as it is.
 */
export const filled = (text: string, vals: Readonly<Record<string, string>>): string =>
  text.replace(/\{\{([^{}]{1,60})\}\}/g, (_, word: string) => (Object.hasOwn(vals, fieldKey(word)) ? vals[fieldKey(word)] : ''));

export interface DesignOptions {
  PW: number; // mm
  PH: number;
  margin?: number;
  vals: Readonly<Record<string, string>>;
}

/// The design on a paper, as large as it fits, in the middle.
export function svgTitleItems({ w, h, shapes, area }: TitleDesign, { PW, PH, margin = 10, vals }: DesignOptions): { items: DrawItem[]; room: Room } {
  const s = Math.min(PW / w, PH / h);
  const [ox, oy] = [(PW - w * s) / 2, (PH - h * s) / 2];
  // Turns y upwards. A design of 210 by 140 on paper of 420 by 297 has s = 2 and oy = 8.5, so its
  // top left corner lands at 0, 288.5.
  const at = ([x, y]: Point): PagePoint => [ox + x * s, oy + (h - y) * s];
  const items = shapes.flatMap((shape): DrawItem[] => {
    if (shape.t === 'line') return [{ t: 'line', pts: shape.pts.map(at), w: Math.max(0.1, shape.w * s), g: shape.g }];
    if (shape.t === 'fill') return [{ t: 'fill', polys: shape.polys.map((ring) => ring.map(at)), g: shape.g }];
    const words = filled(shape.s, vals);
    const [x, y] = at([shape.x, shape.y]);
    // A text whose fields all came out empty yields no item.
    return words.trim() ? [{ t: 'text', s: words, x, y, size: shape.size * s, align: shape.align, bold: shape.bold, g: shape.g }] : [];
  });
  // The area's largest y is its lower edge, hence index 3 before index 1 to give left, bottom,
  // right, top.
  const room: Room = area ? [...at([area[0], area[3]]), ...at([area[2], area[1]])] : [margin, margin, PW - margin, PH - margin];
  return { items, room };
}

// Designing

/// What is drawn in the designer, in mm on the paper, y downwards.
export interface DesignerShape {
  k: 'rect' | 'line' | 'area' | 'text';
  x0: number;
  y0: number;
  x1: number; // of a text, as x0
  y1: number;
  w?: number;
  s?: string;
  size?: number; // mm
  bold?: boolean;
}

export const LINE_WIDTH = 0.35;
export const TEXT_SIZE = 3.5;
/**
 * At most two decimals, without trailing zeros: 12.50 is written as 12.5.
 */
const short = (value: number): string => String(Number(value.toFixed(2)));
/**
 * All marks are replaced in one pass, so the ampersand of a new entity isn't escaped again.
 */
const written = (text: string): string => text.replace(/[&<>"]/g, (mark) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' })[mark]!);

/// The shapes as an SVG drawing, one element a line.
export function designSvg(shapes: readonly DesignerShape[], { w, h }: { w: number; h: number }): string {
  const lines = shapes.map(({ k, x0, y0, x1, y1, w: width = LINE_WIDTH, s = '', size = TEXT_SIZE, bold }) => {
    // A shape may run from any corner to the opposite one, but a rect needs its top left corner
    // and positive sizes.
    const box = `x="${short(Math.min(x0, x1))}" y="${short(Math.min(y0, y1))}" width="${short(Math.abs(x1 - x0))}" height="${short(Math.abs(y1 - y0))}"`;
    if (k === 'area') return `<rect id="drawing-area" ${box} fill="none"/>`;
    if (k === 'rect') return `<rect ${box} fill="none" stroke="#000" stroke-width="${short(width)}"/>`;
    if (k === 'line') return `<line x1="${short(x0)}" y1="${short(y0)}" x2="${short(x1)}" y2="${short(y1)}" stroke="#000" stroke-width="${short(width)}"/>`;
    return `<text x="${short(x0)}" y="${short(y0)}" font-size="${short(size)}"${bold ? ' font-weight="bold"' : ''} fill="#000">${written(s)}</text>`;
  });
  // The viewBox repeats the size in mm, so one unit is one mm and the shapes' numbers can be
  // written unchanged.
  return [`<svg xmlns="http://www.w3.org/2000/svg" width="${short(w)}mm" height="${short(h)}mm" viewBox="0 0 ${short(w)} ${short(h)}">`, ...lines, '</svg>', ''].join('\n');
}

/// A title block of this kind as it is kept, or nothing when its drawing can't be read.
export function cleanSvgBlock({ svg }: { svg?: unknown }): SvgBlock | null {
  // Parsing serves only as a test here; the text itself is kept as given and has to be parsed
  // again for drawing.
  return typeof svg === 'string' && parseTitleSvg(svg) ? { place: 'svg', svg } : null;
}
