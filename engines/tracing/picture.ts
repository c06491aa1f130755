/// Makes lines of a scanned plan. The sheet is set straight first. Level and upright strokes are measured from their
/// rows of ink, which gives their middle finer than a pixel; what is round or slanting is thinned to its middle line.
/// Areas of ink, as solid walls are, count by their outlines.

import { findArcs, type Arc } from './arcs';
import { distance, type Point } from './plane';
import { strokesOf, thinned, tracedLines, type Bitmap } from './ink';

/// A picture in grey: a byte for each pixel, row by row from the top.
export interface Picture {
  w: number;
  h: number;
  grey: Uint8Array;
}

export interface PictureOptions {
  deskew?: 'auto' | number | false; // degrees
  specks?: number; // largest number of pixels of what is no ink
  thick?: number; // pixels from which ink is an area
}

export interface PictureLines {
  segs: number[]; // pixels of the picture as it was given, y downwards
  arcs: Arc[];
  skew: { deg: number; confidence: number; applied: number }; // by which the sheet is turned, counter-clockwise as seen
}

const SURE = 1.6; // confidence from which a sheet has long lines
const STRAIGHT = 0.15; // degrees

export function pictureLines(picture: Picture, { deskew = 'auto', specks = 8, thick = 8 }: PictureOptions = {}): PictureLines {
  const first = inked(picture);
  const found = skewOf(first);
  const applied = typeof deskew === 'number' ? deskew : deskew === 'auto' && Math.abs(found.deg) > STRAIGHT && found.confidence > SURE ? found.deg : 0;
  const ink = applied ? inked(turned(picture, applied)) : first;
  if (specks > 0) clearSpecks(ink, specks);
  outlineAreas(ink, Math.max(3, Math.round(thick)));

  const shortest = Math.max(12, Math.round(thick * 1.5));
  const level = strokesOf(ink, shortest);
  const upright = strokesOf(transposed(ink), shortest).map(([a, b, c, d]) => [b, a, d, c]);
  const traced = tracedLines(thinned(ink));
  const { arcs, used } = findArcs(traced, 2.5);
  const segs: number[] = [];
  // a piece of an arc that happens to run level is no line
  const round = ([x0, y0, x1, y1]: readonly number[]) => Math.hypot(x1 - x0, y1 - y0) < 120 && arcs.some(({ c, r }) => [[x0, y0], [x1, y1], [(x0 + x1) / 2, (y0 + y1) / 2]].every((p) => Math.abs(distance(p as Point, c) - r) < 3));
  for (const stroke of [...level, ...upright]) if (!round(stroke)) segs.push(...stroke);
  for (let i = 0; i < traced.length; i += 4) {
    const [x, y] = [Math.abs(traced[i + 2] - traced[i]), Math.abs(traced[i + 3] - traced[i + 1])];
    if (!used[i >> 2] && Math.min(x, y) > 0.06 * Math.max(x, y)) segs.push(traced[i], traced[i + 1], traced[i + 2], traced[i + 3]);
  }
  const back = (list: readonly number[]) => turnedBack(list, picture, applied);
  const point = (p: Point) => back(p) as Point;
  return { segs: back(segs), arcs: arcs.map(({ c, ends: [from, to], ...arc }) => ({ ...arc, c: point(c), ends: [point(from), point(to)] })), skew: { ...found, applied } };
}

/// Tells ink from paper where their shades differ most.
function inked({ w, h, grey }: Picture): Bitmap {
  const counts = new Float64Array(256);
  for (const value of grey) counts[value]++;
  let whole = 0;
  for (let value = 0; value < 256; value++) whole += value * counts[value];
  let [below, dark, best, limit, paper, black] = [0, 0, 0, 127, 255, 0];
  for (let value = 0; value < 255; value++) {
    below += counts[value];
    dark += value * counts[value];
    const above = grey.length - below;
    if (!below || !above) continue;
    const [own, other] = [dark / below, (whole - dark) / above];
    const spread = below * above * (own - other) ** 2;
    if (spread > best) [best, limit, black, paper] = [spread, value, own, other];
  }
  const ink = new Uint8Array(w * h);
  if (!best) return { w, h, ink };
  // a thin line is paler than a thick one, but darker than the paper at both its sides
  const step = FAINT * (paper - black);
  const thin = (i: number, by: number) => grey[i] <= grey[i - by] && grey[i] <= grey[i + by] && Math.min(grey[i - 2 * by], grey[i + 2 * by]) - grey[i] >= step;
  for (let y = 0, i = 0; y < h; y++) {
    for (let x = 0; x < w; x++, i++) {
      const inside = x > 1 && x < w - 2 && y > 1 && y < h - 2;
      if (grey[i] <= limit || (inside && grey[i] <= paper - step && (thin(i, 1) || thin(i, w)))) ink[i] = 1;
    }
  }
  return { w, h, ink };
}

const FAINT = 0.2; // of the whole contrast
const WIDEST = 5; // degrees that a sheet may be turned

/// The angle at which the ink falls into the fewest rows. Rows and columns are counted together.
function skewOf({ w, h, ink }: Bitmap): { deg: number; confidence: number } {
  const xs: number[] = [];
  const ys: number[] = [];
  // the upper edges of ink say where level lines are, its left edges where upright ones are
  const MOST = 150_000;
  const step = Math.max(1, Math.floor(ink.reduce((sum, value) => sum + value, 0) / MOST));
  let count = 0;
  for (let y = 1; y < h; y++) {
    for (let x = 1; x < w; x++) {
      const i = y * w + x;
      if (!ink[i] || count++ % step) continue;
      if (!ink[i - w]) xs.push(x, y);
      if (!ink[i - 1]) ys.push(x, y);
    }
  }
  const size = Math.ceil(Math.hypot(w, h)) * 2 + 2;
  const rows = new Float64Array(size);
  const score = (deg: number): number => {
    const [c, s] = [Math.cos((deg * Math.PI) / 180), Math.sin((deg * Math.PI) / 180)];
    let sum = 0;
    for (const [list, upright] of [[xs, false], [ys, true]] as const) {
      rows.fill(0);
      for (let i = 0; i < list.length; i += 2) rows[Math.round((upright ? list[i] * c - list[i + 1] * s : list[i] * s + list[i + 1] * c) + size / 2)]++;
      for (const value of rows) sum += value * value;
    }
    return sum;
  };
  let [best, most, sum, tried] = [0, 0, 0, 0];
  const search = (from: number, to: number, by: number) => {
    for (let deg = from; deg <= to + 1e-9; deg += by) {
      const value = score(deg);
      if (value > most) [best, most] = [deg, value];
      if (by > 0.1) [sum, tried] = [sum + value, tried + 1];
    }
  };
  search(-WIDEST, WIDEST, 0.2);
  search(best - 0.2, best + 0.2, 0.04);
  search(best - 0.04, best + 0.04, 0.01);
  return { deg: Math.round(best * 100) / 100, confidence: sum ? (most * tried) / sum : 0 };
}

/// Turns the picture back by so many degrees about its middle. Uncovered corners are white.
function turned({ w, h, grey }: Picture, deg: number): Picture {
  const made = new Uint8Array(w * h).fill(255);
  const [c, s] = [Math.cos((deg * Math.PI) / 180), Math.sin((deg * Math.PI) / 180)];
  for (let y = 0, i = 0; y < h; y++) {
    for (let x = 0; x < w; x++, i++) {
      const [u, v] = [x - w / 2, y - h / 2];
      const [fx, fy] = [u * c + v * s + w / 2, -u * s + v * c + h / 2];
      const [x0, y0] = [Math.floor(fx), Math.floor(fy)];
      if (x0 < 0 || y0 < 0 || x0 + 1 >= w || y0 + 1 >= h) continue;
      const [dx, dy, at] = [fx - x0, fy - y0, y0 * w + x0];
      made[i] = (grey[at] * (1 - dx) + grey[at + 1] * dx) * (1 - dy) + (grey[at + w] * (1 - dx) + grey[at + w + 1] * dx) * dy;
    }
  }
  return { w, h, grey: made };
}

function turnedBack(segs: readonly number[], { w, h }: Picture, deg: number): number[] {
  const [c, s] = [Math.cos((deg * Math.PI) / 180), Math.sin((deg * Math.PI) / 180)];
  const back: number[] = [];
  for (let i = 0; i < segs.length; i += 2) {
    const [u, v] = [segs[i] - w / 2, segs[i + 1] - h / 2];
    back.push(u * c + v * s + w / 2, -u * s + v * c + h / 2);
  }
  return back;
}

function transposed({ w, h, ink }: Bitmap): Bitmap {
  const made = new Uint8Array(w * h);
  for (let y = 0; y < h; y++) for (let x = 0; x < w; x++) made[x * h + y] = ink[y * w + x];
  return { w: h, h: w, ink: made };
}

function clearSpecks({ w, h, ink }: Bitmap, most: number): void {
  const seen = new Uint8Array(w * h);
  const stack: number[] = [];
  for (let start = 0; start < ink.length; start++) {
    if (!ink[start] || seen[start]) continue;
    const own = [start];
    let count = 0;
    stack.push(start);
    seen[start] = 1;
    while (stack.length) {
      const i = stack.pop()!;
      count++;
      const x = i % w;
      for (let dy = -w; dy <= w; dy += w) {
        for (let dx = -1; dx <= 1; dx++) {
          const j = i + dy + dx;
          if (j < 0 || j >= ink.length || !ink[j] || seen[j] || x + dx < 0 || x + dx >= w) continue;
          seen[j] = 1;
          stack.push(j);
          if (own.length <= most) own.push(j);
        }
      }
    }
    if (count <= most) for (const i of own) ink[i] = 0;
  }
}

/// Where a square of so many pixels fits into the ink, only the edge of that ink stays.
function outlineAreas(bitmap: Bitmap, size: number): void {
  const { w, h, ink } = bitmap;
  const core = spread({ w, h, ink: spread(bitmap, size, true) }, size, false);
  const edge = (i: number) => !ink[i - 1] || !ink[i + 1] || !ink[i - w] || !ink[i + w];
  const inside: number[] = [];
  for (let y = 1; y < h - 1; y++) for (let x = 1, i = y * w + 1; x < w - 1; x++, i++) if (core[i] && !edge(i)) inside.push(i);
  for (const i of inside) ink[i] = 0;
}

/// Ink where a square that begins at the pixel is all ink; or, the other way round, where one that ends there has any.
function spread({ w, h, ink }: Bitmap, size: number, all: boolean): Uint8Array {
  const pass = (from: Uint8Array, lines: number, length: number, next: number, line: number): Uint8Array => {
    const made = new Uint8Array(from.length);
    for (let k = 0; k < lines; k++) {
      let sum = 0;
      for (let n = 0; n < length; n++) {
        const i = k * line + n * next;
        sum += from[i] - (n >= size ? from[i - size * next] : 0);
        if (all ? sum === size : sum > 0) made[all ? i - (size - 1) * next : i] = 1;
      }
    }
    return made;
  };
  return pass(pass(ink, h, w, 1, w), w, h, w, 1);
}
