/// Text for the fonts that every PDF reader has. They know one byte per character, by the WinAnsi code
/// page; what it lacks is drawn as "?" and counted, so that whoever prints can be told.

/// The characters of the codes 0x80 to 0x9F, where the code page leaves Unicode; a blank is no character.
const HIGH = new Map([...'€ ‚ƒ„…†‡ˆ‰Š‹Œ Ž  ‘’“”•–—˜™š›œ žŸ'].map((char, i) => [char, 0x80 + i]));
HIGH.delete(' ');

/// Characters without a code, and one that reads the same: feet and inches, minus, diameter, narrow blanks.
const NEAR = new Map(
  Object.entries({
    '′': "'", '″': '"', '−': '-', '‐': '-', '‑': '-', '‒': '–', '―': '—', '⁄': '/', '∕': '/', '∙': '·', '⋅': '·',
    '⌀': 'Ø', '∅': 'Ø', 'μ': 'µ', '●': '•', '\u2007': ' ', '\u2009': ' ', '\u200a': ' ', '\u202f': ' ',
  }),
);

const MISSING = 0x3f; // "?"

/// Advance widths of Helvetica for the codes 0x20 to 0x7E and 0x80 to 0xFF, in thousandths of the text
/// size, from the font's published metrics.
const LOW_WIDTHS = [
  278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556, 556, 556, 556, 556, 556,
  556, 556, 278, 278, 584, 584, 584, 556, 1015, 667, 667, 722, 722, 667, 611, 778, 722, 278, 500, 667, 556, 833, 722, 778,
  667, 778, 722, 667, 611, 722, 667, 944, 667, 667, 611, 278, 278, 278, 469, 556, 333, 556, 556, 500, 556, 556, 278, 556,
  556, 222, 222, 500, 222, 833, 556, 556, 556, 556, 333, 500, 278, 556, 500, 722, 500, 500, 500, 334, 260, 334, 584,
];
const HIGH_WIDTHS = [
  556, 350, 222, 556, 333, 1000, 556, 556, 333, 1000, 667, 333, 1000, 350, 611, 350, 350, 222, 222, 333, 333, 350, 556, 1000,
  333, 1000, 500, 333, 944, 350, 500, 667, 278, 333, 556, 556, 556, 556, 260, 556, 333, 737, 370, 556, 584, 333, 737, 333,
  400, 584, 333, 333, 333, 556, 537, 278, 333, 333, 365, 556, 834, 834, 834, 611, 667, 667, 667, 667, 667, 667, 1000, 722,
  667, 667, 667, 667, 278, 278, 278, 278, 722, 722, 778, 778, 778, 778, 778, 584, 778, 722, 722, 722, 722, 667, 667, 611,
  556, 556, 556, 556, 556, 556, 889, 500, 556, 556, 556, 556, 278, 278, 278, 278, 556, 556, 556, 556, 556, 556, 556, 584,
  611, 556, 556, 556, 556, 500, 556, 500,
];

/// The text as the body of a PDF string, without its parentheses, and how many characters had no glyph.
export function winAnsi(s: string): { str: string; missing: number } {
  let str = '';
  let missing = 0;
  for (const char of s.normalize('NFC')) {
    const code = codeOf(char);
    if (code === null) missing++;
    str += written(code ?? MISSING);
  }
  return { str, missing };
}

/// The text as a whole PDF string.
export const lit = (s: string): string => `(${winAnsi(s).str})`;

/// Signs as wide as they are high, which other fonts draw, and marks of Thai, which stand on the letter before them.
const WIDE = [[0x1100, 0x11ff], [0x3000, 0x30ff], [0x3400, 0x9fff], [0xac00, 0xd7af], [0xf900, 0xfaff], [0xff00, 0xffef]] as const;
const ON_TOP = [[0x0e31, 0x0e31], [0x0e34, 0x0e3a], [0x0e47, 0x0e4e]] as const;
const among = (code: number, ranges: readonly (readonly [number, number])[]) => ranges.some(([from, to]) => code >= from && code <= to);

/// How far the text runs at a height, in the height's unit. Bold is taken as a twentieth wider.
export function textWidth(s: string, h: number, bold = false): number {
  let width = 0;
  for (const char of s.normalize('NFC')) {
    const own = codeOf(char);
    const point = char.codePointAt(0)!;
    if (own === null && among(point, ON_TOP)) continue;
    if (own === null && among(point, WIDE)) {
      width += 1000;
      continue;
    }
    const code = own ?? MISSING;
    width += (code < 0x80 ? LOW_WIDTHS[code - 0x20] : HIGH_WIDTHS[code - 0x80]) ?? 0;
  }
  return (width / 1000) * h * (bold ? 1.05 : 1);
}

function codeOf(char: string): number | null {
  const near = NEAR.get(char) ?? char;
  const high = HIGH.get(near);
  if (high !== undefined) return high;
  const code = near.codePointAt(0) ?? 0;
  return (code >= 0x20 && code <= 0x7e) || (code >= 0xa0 && code <= 0xff) ? code : null;
}

function written(code: number): string {
  const char = String.fromCharCode(code);
  if (code > 0x7e) return `\\${code.toString(8)}`;
  return char === '(' || char === ')' || char === '\\' ? `\\${char}` : char;
}
