/// Land patterns by name. Families are worked out from their pitch and pin count, so "SOIC-14" or "HDR-2x5" need
/// no entry of their own. Pin 1 stands at the top left, the others follow counter-clockwise.

import { boxCorners, boxOf, grownBox, type Box, type Point } from '../geometry/plane';
import type { Footprint, Pad } from './board';

/// The footprint of a name in any case of letters, or null when no family has it.
export function footprint(name: string): Footprint | null {
  // Families are tried in order, and the first maker that returns a pattern wins. A name may match
  // and still be refused: "SOIC-7" reaches `twoRows`, which returns null for an odd count, so the
  // loop runs on and ends in null. Letters are raised just for matching; the footprint keeps the
  // name's own spelling, trimmed.
  for (const [pattern, make] of FAMILIES) {
    const found = pattern.exec(name.trim().toUpperCase());
    const made = found && make(...found.slice(1));
    if (made) return finish(name.trim(), made);
  }
  return null;
}

/**
 * What a maker hands to `finish`: pads and body around the part's own origin. Pin 1 has to be the
 * first pad, since `finish` places the mark beside `pads[0]`.
 */
interface Pattern {
  pads: Pad[];
  body: Box;
  height: number; // of a usual body
  polar?: boolean; // pin 1 is marked
}

type Maker = (...parts: string[]) => Pattern | null;

// body length and width, pads' distance between centres, pad size, body height
const CHIPS: Record<string, [length: number, width: number, span: number, w: number, h: number, height: number]> = {
  '0201': [0.6, 0.3, 0.56, 0.32, 0.36, 0.3],
  '0402': [1, 0.5, 1, 0.6, 0.65, 0.4],
  '0603': [1.6, 0.8, 1.6, 0.85, 0.95, 0.5],
  '0805': [2, 1.25, 1.9, 1, 1.45, 0.6],
  '1206': [3.2, 1.6, 3, 1.15, 1.8, 0.7],
  '1210': [3.2, 2.5, 3, 1.15, 2.7, 1.2],
  '2010': [5, 2.5, 4.8, 1.2, 2.65, 0.7],
  '2512': [6.3, 3.2, 6.1, 1.3, 3.4, 0.7],
};

/**
 * Pad 1 lies left, pad 2 right, half the span from the middle: for 0805 the centres are at x =
 * -0.95 and 0.95. Four digits that are not in the table give null.
 */
const chip = (code: string, polar: boolean): Pattern | null => {
  const size = CHIPS[code];
  if (!size) return null;
  const [length, width, span, w, h, height] = size;
  return { pads: [-1, 1].map((side, i) => surface(`${i + 1}`, (side * span) / 2, 0, w, h)), body: centred(length, width), height, polar };
};

/**
 * Makers receive the captured groups as text, so counts go through `Number`. Each entry wraps its
 * calls in a function because `centred`, `surface` and `through` are constants set further down;
 * calling them while this table is built would throw.
 */
const FAMILIES: [RegExp, Maker][] = [
  [/^[RCLF]?(\d{4})$/, (code) => chip(code, false)],
  [/^(?:D|LED)(\d{4})$/, (code) => chip(code, true)],
  [/^SOIC-(\d+)$/, (n) => twoRows(Number(n), 1.27, 5.4, 1.55, 0.6, 3.9, 1.75)],
  [/^T?SSOP-(\d+)$/, (n) => twoRows(Number(n), 0.65, 5.8, 1.4, 0.4, 4.4, 1.2)],
  [/^[TL]?QFP-(\d+)$/, (n) => fourRows(Number(n))],
  [/^DIP-(\d+)$/, (n) => inLine(Number(n))],
  [/^HDR-(\d+)X(\d+)$/, (rows, columns) => header(Number(rows), Number(columns))],
  [/^SOT-23(?:-3)?$/, () => ({ pads: [surface('1', -1, 0.95, 1.1, 0.6), surface('2', -1, -0.95, 1.1, 0.6), surface('3', 1, 0, 1.1, 0.6)], body: centred(1.3, 2.9), height: 1.1 })],
  [/^SOT-23-([56])$/, (n) => {
    // Pins 4 to 6 climb the right side, so pin 5 is the middle one at y = 0. For five pins it is
    // dropped and pin 6, at the top right, becomes 5.
    const six = twoRows(6, 0.95, 2.4, 1.1, 0.6, 1.6, 1.1);
    // five pins lack the middle one on the right
    if (six && n === '5') six.pads = six.pads.filter(({ num }) => num !== '5').map((pad) => (pad.num === '6' ? { ...pad, num: '5' } : pad));
    return six;
  }],
  [/^SOT-223$/, () => ({
    pads: [...[2.3, 0, -2.3].map((y, i) => surface(`${i + 1}`, -3.1, y, 2, 1.3)), surface('4', 3.1, 0, 2, 3.6)],
    body: centred(3.5, 6.5), height: 1.7,
  })],
  [/^SOD-123$/, () => ({ pads: [surface('1', -1.65, 0, 0.95, 1.2), surface('2', 1.65, 0, 0.95, 1.2)], body: centred(2.7, 1.6), height: 1.2, polar: true })],
  [/^SMA$/, () => ({ pads: [surface('1', -2, 0, 2.4, 1.8), surface('2', 2, 0, 2.4, 1.8)], body: centred(4.4, 2.7), height: 2.3, polar: true })],
  [/^TO-92$/, () => ({ pads: [1, 0, -1].map((at, i) => through(`${i + 1}`, 0, at * 2.54, 0.8, 1.5)), body: [-2, -2.6, 2, 2.6], height: 5, polar: true })],
  [/^TO-220$/, () => ({ pads: [1, 0, -1].map((at, i) => through(`${i + 1}`, 0, at * 2.54, 1.1, 1.8)), body: [-2, -5.2, 2.9, 5.2], height: 16, polar: true })],
];

const centred = (w: number, h: number): Box => [-w / 2, -h / 2, w / 2, h / 2];
/**
 * `rot` is left out when it is 0, because spreading 0 adds no key.
 */
const surface = (num: string, x: number, y: number, w: number, h: number, rot = 0): Pad => ({ num, shape: 'rect', x, y, w, h, ...(rot && { rot }) });
const through = (num: string, x: number, y: number, drill: number, size: number): Pad => ({ num, shape: num === '1' ? 'rect' : 'circle', x, y, w: size, h: size, drill });

function twoRows(n: number, pitch: number, span: number, w: number, h: number, bodyWidth: number, height: number): Pattern | null {
  if (n < 4 || n > 64 || n % 2) return null;
  const half = n / 2;
  const pads = Array.from({ length: n }, (_, i) => {
    // Rows count from the top. The left side runs down and the right side back up: with 8 pins,
    // pin 4 (i = 3) and pin 5 (i = 4) both get row 3, at y = -1.905 for a pitch of 1.27.
    const row = i < half ? i : n - 1 - i;
    return surface(`${i + 1}`, i < half ? -span / 2 : span / 2, ((half - 1) / 2 - row) * pitch, w, h);
  });
  return { pads, body: centred(bodyWidth, (half - 1) * pitch + 1), height, polar: true };
}

// body size and pitch by pin count
const FLAT_PACKS: Record<number, [body: number, pitch: number]> = { 32: [7, 0.8], 44: [10, 0.8], 48: [7, 0.5], 64: [10, 0.5], 80: [12, 0.5], 100: [14, 0.5], 144: [20, 0.5] };

function fourRows(n: number): Pattern | null {
  const size = FLAT_PACKS[n];
  if (!size) return null;
  const [body, pitch] = size;
  // Pins per side, distance of the pad centres from the middle, and pad width. QFP-32 gives 8, 7 /
  // 2 + 0.7 = 4.2 and 0.5.
  const [each, far, wide] = [n / 4, body / 2 + 0.7, pitch > 0.6 ? 0.5 : 0.3];
  const pads = Array.from({ length: n }, (_, i) => {
    const at = ((each - 1) / 2 - (i % each)) * pitch;
    // The sides in pin order: left downwards, bottom to the right, right upwards, top to the left.
    // `at` falls from positive to negative along a side, hence the changing signs.
    const [x, y] = [[-far, at], [-at, -far], [far, -at], [at, far]][Math.floor(i / each)];
    return surface(`${i + 1}`, x, y, 1.5, wide, Math.floor(i / each) % 2 ? 90 : 0);
  });
  return { pads, body: centred(body, body), height: 1.2, polar: true };
}

function inLine(n: number): Pattern | null {
  if (n < 4 || n > 64 || n % 2) return null;
  // Above 20 pins the rows stand 15.24 apart instead of 7.62, so DIP-20 is still narrow and DIP-22
  // is wide.
  const [half, span] = [n / 2, n > 20 ? 15.24 : 7.62];
  const pads = Array.from({ length: n }, (_, i) => {
    const row = i < half ? i : n - 1 - i;
    return through(`${i + 1}`, i < half ? -span / 2 : span / 2, ((half - 1) / 2 - row) * 2.54, 0.8, 1.6);
  });
  return { pads, body: centred(span - 1.2, half * 2.54), height: 4, polar: true };
}

/// Pins in columns, numbered row by row as on a ribbon connector.
function header(rows: number, columns: number): Pattern | null {
  if (!rows || !columns || rows > 4 || columns > 50) return null;
  // `rows` counts the pins side by side in x. In HDR-2x5, pin 1 is at (-1.27, 5.08), pin 2 beside
  // it at (1.27, 5.08), and pin 3 below pin 1.
  const pads = Array.from({ length: rows * columns }, (_, i) =>
    through(`${i + 1}`, ((i % rows) - (rows - 1) / 2) * 2.54, ((columns - 1) / 2 - Math.floor(i / rows)) * 2.54, 1, 1.7),
  );
  return { pads, body: centred(rows * 2.54, columns * 2.54), height: 8.5, polar: true };
}

const LEGEND_GAP = 0.2; // between legend and pads

function finish(name: string, { pads, body, height, polar }: Pattern): Footprint {
  const boxes = pads.map((pad): Box => {
    // Swapping the sides is exact for the quarter turns made here; any other angle would need a
    // real rotation.
    const [w, h] = pad.rot ? [pad.h, pad.w] : [pad.w, pad.h];
    return [pad.x - w / 2, pad.y - h / 2, pad.x + w / 2, pad.y + h / 2];
  });
  // For 0805 the pads reach farther than the body, to 1.45 and 0.725, so the courtyard is [-1.7,
  // -0.975, 1.7, 0.975]. Rounding to three decimals removes floating-point residue.
  const courtyard = grownBox(boxOf([body, ...boxes].flatMap(boxCorners)), 0.25).map((value) => Math.round(value * 1000) / 1000) as Box;
  const silk = clear(body, boxes.map((box) => grownBox(box, LEGEND_GAP)));
  if (polar) silk.push(mark(Math.min(body[0], boxes[0][0]), pads[0].y));
  return { name, pads, courtyard, silk, height };
}

/// The body's outline where no pad is in the way.
function clear(body: Box, pads: readonly Box[]): Point[][] {
  const corners = boxCorners(body);
  return corners.flatMap((from, i) => {
    const to = corners[(i + 1) % 4];
    const axis = i % 2; // along x, then along y
    const [low, high, level] = [Math.min(from[axis], to[axis]), Math.max(from[axis], to[axis]), from[1 - axis]];
    let free: [number, number][] = [[low, high]];
    for (const pad of pads) {
      // Indices 1 - axis and 3 - axis are the pad's low and high edge across this side. A pad that
      // merely touches the line does not cut it.
      if (pad[1 - axis] >= level || pad[3 - axis] <= level) continue;
      // Each free stretch splits into what lies before the pad and what lies after. On the long
      // sides of 0805, from -1 to 1, the grown pads leave -0.25 to 0.25. The length filter also
      // drops the negative stretches that arise when a pad lies past an end.
      free = free.flatMap(([a, b]): [number, number][] => [[a, Math.min(b, pad[axis])], [Math.max(a, pad[axis + 2]), b]]).filter(([a, b]) => b - a > 0.1);
    }
    return free.map(([a, b]): Point[] => (axis ? [[level, a], [level, b]] : [[a, level], [b, level]]));
  });
}

/// A small triangle to the left of pin 1.
function mark(left: number, y: number): Point[] {
  const x = left - LEGEND_GAP;
  // The tip points at pin 1, and the first point is repeated to close the line.
  return [[x, y], [x - 0.4, y + 0.25], [x - 0.4, y - 0.25], [x, y]];
}
