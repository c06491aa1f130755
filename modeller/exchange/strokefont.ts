/// A font of single strokes: texts become lines that can be cut, pushed or plotted. A glyph stands on y = 0 and its
/// capitals are 9 high; x runs from 0 at its left. Letters with accents are put together from their parts.

import type { Point } from '../../base/plane';

type Line = Point[];
/**
 * The width leaves out the gap to the next glyph. Strokes may reach beyond it: the bar of Ł starts
 * at x = -0.8.
 */
type Glyph = readonly [width: number, lines: readonly Line[]];

/// The points of an elliptical arc, from one angle to another in degrees.
export function E(cx: number, cy: number, rx: number, ry: number, a0: number, a1: number): Line {
  // Steps are 15 degrees at most, and there are at least two: a full circle gets 24 steps and 25
  // points. The absolute value lets an arc also run clockwise, when a1 is less than a0.
  const n = Math.max(2, Math.ceil(Math.abs(a1 - a0) / 15));
  return Array.from({ length: n + 1 }, (_, i) => {
    const a = ((a0 + ((a1 - a0) * i) / n) * Math.PI) / 180;
    return [cx + rx * Math.cos(a), cy + ry * Math.sin(a)];
  });
}

const ring = (cx: number, cy: number, rx: number, ry: number): Line => E(cx, cy, rx, ry, 0, 360);
/**
 * A square of 0.6 with its lower left corner at (x, y), closed by repeating that corner.
 */
const dot = (x: number, y: number): Line => [[x, y], [x + 0.6, y], [x + 0.6, y + 0.6], [x, y + 0.6], [x, y]];
/**
 * Joins runs without lifting the pen, so a straight stroke appears between the end of one and the
 * start of the next. The 2 relies on this: its diagonal is nothing but the step from the arc to
 * the base line.
 */
const cat = (...runs: Line[]): Line => runs.flat();
/**
 * Scales before it moves, and makes new points, since the lines passed in belong to glyphs that
 * other characters share.
 */
const scaleY = (lines: readonly Line[], s: number, dy = 0): Line[] => lines.map((line) => line.map(([x, y]): Point => [x, y * s + dy]));
const shift = (lines: readonly Line[], dx: number, dy = 0): Line[] => lines.map((line) => line.map(([x, y]): Point => [x + dx, y + dy]));

/// Polylines as people write them: "0,0 3,9 6,0 | 1,3 5,3".
const L = (text: string): Line[] => text.split('|').map((line) => line.trim().split(/\s+/).map((point) => point.split(',').map(Number) as Point));

/**
 * In glyph units, so `textStrokes` scales it together with the widths.
 */
const GAP = 2; // between glyphs
const BOX: Glyph = [5, L('0,0 5,0 5,9 0,9 0,0')]; // for a character that is missing
/**
 * Both arcs meet at (3, 4.5): 6.75 - 2.25 from above and 2.25 + 2.25 from below. Changing one
 * alone would put a kink in the stroke.
 */
const S = cat(E(3, 6.75, 3, 2.25, 20, 270), E(3, 2.25, 3, 2.25, 90, -160));
/**
 * The round part of many small letters, 5 wide and 6 high; stems at x = 0 or x = 5 touch its
 * sides.
 */
const bowl = ring(2.5, 3, 2.5, 3);
/**
 * Rises from a stem at x to y = 6 and comes down at x + 2r. With r = 2.3 it spans 4.6, the width
 * of h and n.
 */
const arch = (x: number, r: number): Line => [...E(x + r, 6 - r, r, r, 180, 0), [x + 2 * r, 0]];
/**
 * Also makes the 9, turned half round by (5.5 - x, 9 - y), so a change here alters both digits.
 */
const six = [ring(2.75, 2.9, 2.75, 2.9), E(5, 2.9, 5, 6.1, 180, 95)];

/**
 * Capitals reach 9, small letters 6, and descenders such as those of p and g go down to -3. `L`
 * gives a list of lines while `cat` wants single ones, hence the [0] after many calls. The first
 * line of i and j must stay the stem, because `composed` keeps just that one under an accent.
 */
const FONT: Readonly<Record<string, Glyph>> = {
  ' ': [3, []],
  '!': [0.6, [...L('0.3,9 0.3,2.4'), dot(0, 0)]],
  '"': [2, L('0,9 0,6.5 | 2,9 2,6.5')],
  '#': [6, L('1.4,0 2.4,9 | 3.9,0 4.9,9 | 0,3 5.6,3 | 0.4,6 6,6')],
  $: [6, [S, ...L('3,10.2 3,-1.2')]],
  '%': [7, [ring(1.5, 7.2, 1.5, 1.8), ring(5.5, 1.8, 1.5, 1.8), ...L('6.2,9 0.8,0')]],
  '&': [6.4, [cat(L('6.2,0 1.4,6')[0], E(2.8, 7.3, 1.7, 1.7, 215, -45), E(2.5, 2.3, 2.5, 2.3, 125, 290), L('6.2,3.8')[0])]],
  "'": [0, L('0,9 0,6.5')],
  '(': [2, [E(4, 4, 4, 6, 125, 235)]],
  ')': [2, [E(-2, 4, 4, 6, 55, -55)]],
  '*': [4, L('2,9 2,5 | 0.3,8 3.7,6 | 0.3,6 3.7,8')],
  '+': [5, L('2.5,1.5 2.5,6.5 | 0,4 5,4')],
  ',': [0.8, L('0.6,0.6 0.6,0 0,-1.5')],
  '-': [4, L('0,4 4,4')],
  '.': [0.6, [dot(0, 0)]],
  '/': [4.5, L('0,-1 4.5,10')],
  0: [5.5, [ring(2.75, 4.5, 2.75, 4.5)]],
  1: [2.5, L('0,7 2.5,9 2.5,0')],
  2: [5.5, [cat(E(2.75, 6.4, 2.65, 2.6, 165, -35), L('0,0 5.5,0')[0])]],
  3: [5.2, [cat(E(2.5, 6.8, 2.3, 2.2, 150, -90), E(2.5, 2.3, 2.7, 2.3, 90, -150))]],
  4: [5.8, L('4.2,0 4.2,9 0,2.8 5.8,2.8')],
  5: [5.5, [cat(L('5,9 0.8,9')[0], E(2.7, 2.9, 2.8, 2.9, 140, -150))]],
  6: [5.5, six],
  7: [5.5, L('0,9 5.5,9 2,0')],
  8: [5.5, [ring(2.75, 6.85, 2.3, 2.15), ring(2.75, 2.35, 2.75, 2.35)]],
  9: [5.5, six.map((line) => line.map(([x, y]): Point => [5.5 - x, 9 - y]))],
  ':': [0.6, [dot(0, 0), dot(0, 4.5)]],
  ';': [0.8, [...L('0.6,0.6 0.6,0 0,-1.5'), dot(0.2, 4.5)]],
  '<': [5, L('5,7 0,4 5,1')],
  '=': [5, L('0,5.2 5,5.2 | 0,2.8 5,2.8')],
  '>': [5, L('0,7 5,4 0,1')],
  '?': [4.6, [cat(E(2.3, 6.7, 2.3, 2.3, 165, -60), L('2.3,3.6 2.3,2.4')[0]), dot(2, 0)]],
  '@': [8, [ring(4, 3.6, 1.6, 1.9), cat(L('5.6,5.5 5.6,2.6')[0], E(6.8, 2.9, 1.2, 1.2, 195, 360), E(4, 4, 4, 4.6, 0, 310))]],
  A: [6, L('0,0 3,9 6,0 | 1,3 5,3')],
  B: [6, [cat(L('0,0 0,9')[0], E(3.4, 6.8, 2.1, 2.2, 90, -90), L('0,4.6')[0]), cat(L('3.4,4.6')[0], E(3.6, 2.3, 2.4, 2.3, 90, -90), L('0,0')[0])]],
  C: [6, [E(3.3, 4.5, 3.3, 4.5, 45, 315)]],
  D: [6, [cat(L('0,0 0,9')[0], E(2, 4.5, 4, 4.5, 90, -90), L('0,0')[0])]],
  E: [5.2, L('5.2,9 0,9 0,0 5.2,0 | 0,4.6 4.4,4.6')],
  F: [5.2, L('5.2,9 0,9 0,0 | 0,4.6 4.4,4.6')],
  G: [6.4, [cat(E(3.2, 4.5, 3.2, 4.5, 45, 345), L('6.3,4.2 3.8,4.2')[0])]],
  H: [6, L('0,0 0,9 | 6,0 6,9 | 0,4.6 6,4.6')],
  I: [0, L('0,0 0,9')],
  J: [4, [cat(L('4,9')[0], E(2, 2.2, 2, 2.2, 0, -180))]],
  K: [5.8, L('0,0 0,9 | 5.6,9 0,3.4 | 2,5.4 5.8,0')],
  L: [5, L('0,9 0,0 5,0')],
  M: [7, L('0,0 0,9 3.5,2.5 7,9 7,0')],
  N: [6, L('0,0 0,9 6,0 6,9')],
  O: [6.4, [ring(3.2, 4.5, 3.2, 4.5)]],
  P: [5.8, [cat(L('0,0 0,9')[0], E(3.4, 6.6, 2.4, 2.4, 90, -90), L('0,4.2')[0])]],
  Q: [6.4, [ring(3.2, 4.5, 3.2, 4.5), ...L('3.8,2.6 6.4,-0.6')]],
  R: [6, [cat(L('0,0 0,9')[0], E(3.4, 6.6, 2.4, 2.4, 90, -90), L('0,4.2')[0]), ...L('3.2,4.2 6,0')]],
  S: [6, [S]],
  T: [6, L('0,9 6,9 | 3,9 3,0')],
  U: [6, [cat(L('0,9')[0], E(3, 3, 3, 3, 180, 360), L('6,9')[0])]],
  V: [6, L('0,9 3,0 6,9')],
  W: [8.4, L('0,9 2.1,0 4.2,9 6.3,0 8.4,9')],
  X: [6, L('0,0 6,9 | 0,9 6,0')],
  Y: [6, L('0,9 3,4.4 6,9 | 3,4.4 3,0')],
  Z: [6, L('0,9 6,9 0,0 6,0')],
  '[': [2, L('2,10 0,10 0,-2 2,-2')],
  '\\': [4.5, L('0,10 4.5,-1')],
  ']': [2, L('0,10 2,10 2,-2 0,-2')],
  '^': [4, L('0,6.5 2,9 4,6.5')],
  _: [5, L('0,-1.5 5,-1.5')],
  '`': [1.5, L('0,9 1.5,7.4')],
  a: [5, [bowl, ...L('5,6 5,0')]],
  b: [5, [bowl, ...L('0,9 0,0')]],
  c: [4.6, [E(2.5, 3, 2.5, 3, 45, 315)]],
  d: [5, [bowl, ...L('5,9 5,0')]],
  e: [5, [cat(L('0,3 5,3')[0], E(2.5, 3, 2.5, 3, 0, 315))]],
  f: [3.2, [cat(L('1.1,0')[0], E(2.9, 7.2, 1.8, 1.8, 180, 75)), ...L('0,6 3,6')]],
  g: [5, [bowl, cat(L('5,6')[0], E(2.5, -0.7, 2.5, 2.3, 0, -150))]],
  h: [4.6, [...L('0,0 0,9'), arch(0, 2.3)]],
  i: [0.6, [...L('0.3,0 0.3,6'), dot(0, 7.6)]],
  j: [1.6, [cat(L('1.3,6')[0], E(0, -1.3, 1.3, 1.7, 0, -90)), dot(1, 7.6)]],
  k: [4.4, L('0,0 0,9 | 4.1,6 0,2 | 1.5,3.46 4.4,0')],
  l: [0, L('0,0 0,9')],
  m: [7.6, [...L('0,0 0,6'), arch(0, 1.9), arch(3.8, 1.9)]],
  n: [4.6, [...L('0,0 0,6'), arch(0, 2.3)]],
  o: [5, [bowl]],
  p: [5, [bowl, ...L('0,6 0,-3')]],
  q: [5, [bowl, ...L('5,6 5,-3')]],
  r: [3.2, [...L('0,0 0,6'), E(2.4, 3.6, 2.4, 2.4, 180, 70)]],
  s: [4.4, [cat(E(2.2, 4.55, 2.1, 1.45, 25, 270), E(2.2, 1.55, 2.2, 1.55, 90, -155))]],
  t: [3.2, [cat(L('1.1,8.4')[0], E(2.7, 1.6, 1.6, 1.6, 180, 290)), ...L('0,6 3,6')]],
  u: [4.6, [cat(L('0,6')[0], E(2.3, 2.3, 2.3, 2.3, 180, 360)), ...L('4.6,6 4.6,0')]],
  v: [4.8, L('0,6 2.4,0 4.8,6')],
  w: [7, L('0,6 1.75,0 3.5,6 5.25,0 7,6')],
  x: [4.6, L('0,0 4.6,6 | 0,6 4.6,0')],
  y: [4.8, L('0,6 2.4,0 | 4.8,6 1.2,-3')],
  z: [4.6, L('0,6 4.6,6 0,0 4.6,0')],
  '{': [2.6, L('2.6,10 1.3,9 1.3,5 0,4 1.3,3 1.3,-1 2.6,-2')],
  '|': [0, L('0,10 0,-2')],
  '}': [2.6, L('0,10 1.3,9 1.3,5 2.6,4 1.3,3 1.3,-1 0,-2')],
  '~': [5, [cat(E(1.25, 4, 1.25, 1, 180, 0), E(3.75, 4, 1.25, 1, 180, 360))]],
  '°': [2.4, [ring(1.2, 7.8, 1.2, 1.2)]],
  '±': [5, L('2.5,2.5 2.5,7.5 | 0,5 5,5 | 0,0.8 5,0.8')],
  µ: [4.6, [cat(L('0,6')[0], E(2.3, 2.3, 2.3, 2.3, 180, 360)), ...L('4.6,6 4.6,0 | 0,2.3 0,-3')]],
  Ø: [6.4, [ring(3.2, 4.5, 3.2, 4.5), ...L('0.2,-0.6 6.2,9.6')]],
  ø: [5, [bowl, ...L('0.2,-0.6 4.8,6.6')]],
  Æ: [8.4, L('0,0 3.6,9 8.4,9 | 1.2,3 4,3 | 4,9 4,0 8.4,0 | 4,4.6 7.6,4.6')],
  æ: [9, [ring(2.3, 3, 2.3, 3), cat(L('4.6,3 9,3')[0], E(6.8, 3, 2.2, 3, 0, 315)), ...L('4.6,6 4.6,0')]],
  Œ: [9, [cat(L('4.6,9')[0], E(3.2, 4.5, 3.2, 4.5, 90, 270), L('4.6,0')[0]), ...L('9,9 4.6,9 4.6,0 9,0 | 4.6,4.6 8.2,4.6')]],
  œ: [9.4, [bowl, cat(L('5,3 9.4,3')[0], E(7.2, 3, 2.2, 3, 0, 315))]],
  ß: [4.8, [cat(L('0,0')[0], E(2.2, 6.8, 2.2, 2.2, 180, -50), L('2.2,4.9')[0], E(2.4, 2.45, 2.4, 2.45, 90, -115))]],
  Ł: [5, L('0,9 0,0 5,0 | -0.8,3.6 2.4,5.8')],
  ł: [1.6, L('0.8,0 0.8,9 | 0,3.8 1.6,5')],
  Đ: [6, [cat(L('0,0 0,9')[0], E(2, 4.5, 4, 4.5, 90, -90), L('0,0')[0]), ...L('-0.8,4.6 2.6,4.6')]],
  đ: [5.8, [bowl, ...L('5,9 5,0 | 3.4,7.6 5.8,7.6')]],
  ı: [0, L('0,0 0,6')],
  Þ: [5.6, [cat(L('0,2.2')[0], E(3.3, 4.5, 2.3, 2.3, -90, 90), L('0,6.8')[0]), ...L('0,0 0,9')]],
  þ: [5, [bowl, ...L('0,9 0,-3')]],
  ð: [5, [bowl, cat(E(-1, 3, 6, 5.6, 0, 68)), ...L('1,6.6 3.6,8.6')]],
  '×': [4.4, L('0,1.8 4.4,6.2 | 0,6.2 4.4,1.8')],
  '÷': [5, [...L('0,4 5,4'), dot(2.2, 6), dot(2.2, 1.4)]],
  '·': [0.6, [dot(0, 3.7)]],
  '…': [5, [dot(0, 0), dot(2.2, 0), dot(4.4, 0)]],
  '–': [5, L('0,4 5,4')],
  '—': [8, L('0,4 8,4')],
  '€': [6.4, [E(4, 4.5, 3.2, 4.5, 45, 315), ...L('0,5.4 4.6,5.4 | 0,3.6 4.6,3.6')]],
  '£': [5.4, [cat(L('5.4,0 0,0')[0], E(0.4, 2, 1.1, 2, -60, 60), E(3.3, 6.9, 2.1, 2.1, 190, 25)), ...L('0,4.2 4,4.2')]],
  '§': [4.4, [cat(E(2.2, 8, 1.8, 1.4, 20, 270), E(2.2, 5, 2.2, 1.6, 90, -60)), cat(E(2.2, 3.9, 2.2, 1.6, 120, 270), E(2.2, 0.9, 1.8, 1.4, 90, -160))]],
};

/// Characters that look like others.
const ALIKE: Readonly<Record<string, string>> = { Ð: 'Đ', '⌀': 'Ø', '∅': 'Ø', 'μ': 'µ', '′': "'", '″': '"', '‘': "'", '’': "'", '‚': ',', '“': '"', '”': '"', '„': '"', '−': '-', '‐': '-', '‑': '-', '•': '·', '²': '2', '³': '3', '¹': '1' };
/**
 * Looked up only after `ALIKE` has given a digit, so a character needs an entry in both.
 */
const RAISED = new Set('²³¹');

/// Accents, drawn about x = 0 above y = 0. Over a capital they stand higher.
const ABOVE: Readonly<Record<string, readonly Line[]>> = {
  '\u0300': L('-1,1.6 0.4,0'),
  '\u0301': L('1,1.6 -0.4,0'),
  '\u0302': L('-1.4,0 0,1.6 1.4,0'),
  '\u0303': [cat(E(-0.8, 0.6, 0.8, 0.6, 180, 0), E(0.8, 0.6, 0.8, 0.6, 180, 360))],
  '\u0304': L('-1.3,0.7 1.3,0.7'),
  '\u0306': [E(0, 1.5, 1.3, 1.4, 180, 360)],
  '\u0307': [dot(-0.3, 0.4)],
  '\u0308': [dot(-1.5, 0.4), dot(0.9, 0.4)],
  '\u030A': [ring(0, 0.9, 0.9, 0.9)],
  '\u030B': L('-0.4,1.6 -1.2,0 | 1.4,1.6 0.6,0'),
  '\u030C': L('-1.4,1.6 0,0 1.4,1.6'),
};
/**
 * Marks that hang from the base line; unlike those above, they are not raised for the height of
 * the letter.
 */
const BELOW: Readonly<Record<string, readonly Line[]>> = {
  '\u0323': [dot(-0.3, -1.6)],
  '\u0326': L('0.2,-0.8 -0.4,-2.4'),
  '\u0327': [cat(L('0,0 0,-0.8')[0], E(0, -1.6, 0.9, 0.8, 90, -140))],
  '\u0328': [E(0.8, -1, 0.9, 1, 90, 290)],
};

/**
 * Holds null as well, so a character that can't be composed is tried only once.
 */
const accented = new Map<string, Glyph | null>();

/**
 * Looks for a drawn glyph first, then for a lookalike, and composes one from letter and accents
 * last. Null means that none of these worked.
 */
function glyphOf(character: string): Glyph | null {
  const own = FONT[character];
  if (own) return own;
  const alike = ALIKE[character];
  // Raised digits are 0.6 as wide and 0.55 as high, then lifted: 9 * 0.55 + 4.05 = 9, so their
  // tops stay level with the capitals. Every target in `ALIKE` must have a glyph in `FONT`, as
  // this isn't checked here.
  if (alike) return RAISED.has(character) ? [FONT[alike][0] * 0.6, FONT[alike][1].map((line) => line.map(([x, y]): Point => [x * 0.6, y * 0.55 + 4.05]))] : FONT[alike];
  if (!accented.has(character)) accented.set(character, composed(character));
  return accented.get(character)!;
}

/**
 * NFD splits a character into its letter and combining marks: é becomes e and U+0301. Without a
 * known letter, without marks, or with even one unknown mark the result is null, rather than a
 * letter lacking an accent.
 */
function composed(character: string): Glyph | null {
  const [letter, ...marks] = character.normalize('NFD');
  const base = FONT[letter];
  if (!base || !marks.length || !marks.every((mark) => ABOVE[mark] ?? BELOW[mark])) return null;
  // Marks below alone change nothing about the letter: į keeps its dot and Ş its full height.
  const over = marks.some((mark) => ABOVE[mark]);
  const small = letter !== letter.toUpperCase();
  // a small i or j gives up its dot, a capital a part of its height
  const dotless = over && (letter === 'i' || letter === 'j') ? base[1].slice(0, 1) : base[1];
  // A capital shrinks from 9 to 7.2, which leaves room for an accent that starts at 7.6; the acute
  // of É then ends at 9.2.
  const own = over && !small ? scaleY(dotless, 0.8) : dotless;
  // Small letters without an ascender are 6 high, so their accents start at 6.9.
  const top = small && !/[bdfhklt]/.test(letter) ? 6.9 : 7.6;
  // Accents are drawn about x = 0 and move to the middle of the letter: 2.5 for an e, which is 5
  // wide. The width stays that of the bare letter, so accents don't change the spacing.
  return [base[0], [...own, ...marks.flatMap((mark) => shift(ABOVE[mark] ?? BELOW[mark], base[0] / 2, ABOVE[mark] ? top : 0))]];
}

/**
 * Lines and width are in the unit of `h`; the text starts at x = 0 on the base line y = 0.
 */
export interface Strokes {
  lines: Line[];
  width: number; // up to the last glyph's end
  missing: number; // characters that are drawn as boxes
}

export interface TextForm {
  h?: number; // of the capitals
  wf?: number; // how wide glyphs are for their height
  oblique?: number; // radians to the right
}

/**
 * Sets the text as one row: each character's strokes are scaled, slanted and moved to the pen
 * position x, which then advances.
 */
export function textStrokes(text: string, { h = 1, wf = 1, oblique = 0 }: TextForm = {}): Strokes {
  // Glyph units to the height asked: h = 18 gives 2.
  const s = h / 9;
  // A width factor of 0 counts as 1, as it would press the text into a single upright line.
  const sx = s * (wf || 1);
  const slant = Math.tan(oblique);
  const lines: Line[] = [];
  let [x, missing] = [0, 0];
  // NFC first joins a letter and a loose accent into one character where such a character exists;
  // a mark left alone counts as missing. The loop goes by code points, so a surrogate pair is one
  // character.
  for (const character of text.normalize('NFC')) {
    // Tabs, line breaks and no-break spaces have no glyph and become a plain space, so a line
    // break doesn't start a new row.
    const glyph = glyphOf(character) ?? (/\s/.test(character) ? FONT[' '] : null);
    if (!glyph) missing++;
    const [width, strokes] = glyph ?? BOX;
    // The slant shifts a point by its height: the base line stays in place, and descenders go to
    // the left when the text leans right.
    for (const line of strokes) lines.push(line.map(([px, py]): Point => [x + px * sx + py * s * slant, py * s]));
    x += (width + GAP) * sx;
  }
  // Takes back the gap after the last glyph. For an empty text that would give less than zero,
  // hence the limit.
  return { lines, width: Math.max(0, x - GAP * sx), missing };
}
