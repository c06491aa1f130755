/*
 * Feeds small draw lists to the writers and compares exact output, from single characters, widths
 * and numbers up to PDF operators and SVG markup. PDF bytes are decoded to text, and `contents`
 * cuts the streams out by their stated length and unpacks them where needed, so that packed and
 * plain files can be compared. Lists are in millimetres with y upwards, texts sized in points; the
 * PDF comes out in points, the SVG in millimetres with y downwards. The stubbed global is the one
 * state the tests share, so it is put back after each.
 */
import { unzlibSync } from 'fflate';
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { DrawItem, DrawList } from './draw-list';
import { num } from './file';
import { toPdf, setPdf } from './pages';
import { toSvg } from './svg';
import { textWidth, winAnsi } from './text';

/**
 * Gives one character for each byte, so an index into the decoded text is also a byte offset;
 * `contents` and the test of the object table depend on that.
 */
const latin = new TextDecoder('latin1');
const page = (...items: DrawItem[]): DrawList => ({ w: 420, h: 297, items });

/// What each page draws, unpacked where it is packed.
function contents(bytes: Uint8Array): string[] {
  const file = latin.decode(bytes);
  return [...file.matchAll(/<< ([^\n]*)\/Length (\d+) >>\nstream\n/g)].map((match) => {
    const start = match.index + match[0].length;
    const stream = bytes.subarray(start, start + Number(match[2]));
    return latin.decode(match[1]?.includes('FlateDecode') ? unzlibSync(stream) : stream);
  });
}

afterEach(() => vi.unstubAllGlobals());

describe('texts', () => {
  it.each([
    ['café', 'caf\\351', 0],
    ['cafe\u0301', 'caf\\351', 0],
    ['— 5 m²', '\\227 5 m\\262', 0],
    ['‘a’ “b” €', '\\221a\\222 \\223b\\224 \\200', 0],
    ['6′ 2″', '6\' 2"', 0],
    ['(a\\b)', '\\(a\\\\b\\)', 0],
    ['a\tb', 'a?b', 1],
    ['漢𝄞', '??', 2],
  ])('%j is written %j', (text, str, missing) => {
    // Counted after composing and by code point: "e" with a separate accent is one known
    // character, and the clef, two UTF-16 units, is one missing one.
    expect(winAnsi(text)).toEqual({ str, missing });
  });

  it.each([
    ['A', false, 6.67],
    ['A', true, 7.0035],
    ['—', false, 10],
    ['°', false, 4],
    ['ì', false, 2.78],
    ['é', false, 5.56],
    ['漢', false, 10],
    ['~', false, 5.84],
    ['ÿ', false, 5],
  ])('%s (bold %s) is %d wide at height 10', (text, bold, width) => {
    // "A" is 667 thousandths, so 6.67 at height 10, and 7.0035 with the twentieth for bold. 漢
    // counts as a full 10, not as the 5.56 of the "?" written for it.
    expect(textWidth(text, 10, bold)).toBeCloseTo(width, 9);
  });
});

// PDF numbers know neither exponents nor NaN, so such values become 0. Four decimals are kept, and
// a tiny negative must not leave "-0".
it.each([
  [NaN, '0'], [Infinity, '0'], [1e30, '0'], [0.00004, '0'], [-0.00004, '0'], [1.23456, '1.2346'], [-3, '-3'], [10, '10'], [2.5, '2.5'],
])('the number %d is written %s', (value, text) => expect(num(value)).toBe(text));

describe('pages', () => {
  it('measure true: five metres at 1:50 are 100 mm on the paper', async () => {
    const { bytes } = await toPdf(page({ t: 'line', pts: [[0, 0], [5000 / 50, 0]], w: 0.35 }), { compress: false });
    expect(contents(bytes)[0]).toContain('0 0 m 283.4646 0 l S'); // 100 / 25.4 × 72
    expect(latin.decode(bytes)).toContain('/MediaBox [0 0 1190.5512 841.8898]');
  });

  it('come one for each list, every object where the table says', async () => {
    const { bytes, missing } = await toPdf([page({ t: 'text', s: 'Plan 漢', x: 10, y: 10, size: 9 }), page()], { title: 'Häuser' });
    const file = latin.decode(bytes);
    expect(missing).toBe(1);
    expect(file).toContain('/Count 2');
    // The title is UTF-16 in hex behind the byte order mark FEFF, so "ä" is 00E4.
    expect(file).toContain('<FEFF004800E4007500730065 0072>'.replace(' ', ''));
    const table = Number(/startxref\n(\d+)/.exec(file)?.[1]);
    expect(file.slice(table, table + 4)).toBe('xref');
    const starts = [...file.slice(table).matchAll(/^(\d{10}) 00000 n $/gm)].map((row) => Number(row[1]));
    // The count comes first, since the loop below would pass on an empty list. Row i belongs to
    // object i + 1, because the free entry, marked "f", doesn't match the pattern.
    expect(starts).toHaveLength(9);
    starts.forEach((start, i) => expect(file.slice(start).startsWith(`${i + 1} 0 obj\n`)).toBe(true));
  });

  it('say the same packed at once, packed by the platform and plain', async () => {
    const list = page({ t: 'fill', polys: [[[0, 0], [9, 0], [9, 9]]], color: '#ff0000' }, { t: 'text', s: 'é', x: 1, y: 1, size: 7, g: 0.5 });
    const plain = await toPdf(list, { compress: false });
    const packed = await toPdf(list);
    // Shows that packing took place; otherwise the comparisons below would prove nothing.
    expect(latin.decode(packed.bytes)).toContain('/FlateDecode');
    expect(contents(packed.bytes)).toEqual(contents(plain.bytes));
    expect(contents(setPdf([list]).bytes)).toEqual(contents(plain.bytes));
    // Without the platform's packer `toPdf` still delivers, but unpacked, byte for byte the plain
    // file.
    vi.stubGlobal('CompressionStream', undefined);
    expect((await toPdf(list)).bytes).toEqual(plain.bytes);
  });

  it('set a text by its end and its turn', async () => {
    const text = { t: 'text', s: 'AA', x: 0, y: 0, size: 10, align: 'right', rot: Math.PI / 2 } as const;
    const { bytes } = await toPdf(page(text), { compress: false });
    // Two "A" at size 10 run 13.34 points. Aligned right, the text starts that far before its
    // point, and the quarter turn makes this a shift in y.
    expect(contents(bytes)[0]).toContain('BT /F1 10 Tf 0 1 -1 0 0 -13.34 Tm (AA) Tj ET');
  });

  it('show a picture where its corners are, written once for all pages', async () => {
    const picture: DrawItem = { t: 'image', jpeg: Uint8Array.of(0xff, 0xd8, 0xff, 0xd9), px: [20, 10], corners: [[10, 10], [30, 10], [10, 20]], clip: [0, 0, 25, 25] };
    const { bytes } = await toPdf([page(picture), page(picture)], { compress: false });
    const file = latin.decode(bytes);
    // The clip must come before the picture, and q and Q keep both from what follows. 25 mm are
    // 70.8661 points; the picture is 20 by 10 mm, so 56.6929 by 28.3465.
    expect(contents(bytes)[0]).toContain('q 0 0 70.8661 70.8661 re W n 56.6929 0 0 28.3465 28.3465 28.3465 cm /I0 Do Q');
    expect(file.match(/\/Subtype \/Image/g)).toHaveLength(1);
    expect(file.match(/\/XObject << \/I0 10 0 R >>/g)).toHaveLength(2);
    // a pixel of the upper left corner lies 20 mm above the page's lower edge
    expect(toSvg(page(picture))).toContain('transform="matrix(1 0 0 1 10 277)" href="data:image/jpeg;base64,/9j/2Q=="');
  });

  it('leave out what would make a reader stumble', async () => {
    const items: DrawItem[] = [
      { t: 'line', pts: [[1, 1]], w: 1 },
      { t: 'line', pts: [[NaN, 0], [1, 0]], w: 0.1, dash: [0, 0], color: 'red; x' },
      { t: 'fill', polys: [[[0, 0], [1, 1]]] },
    ];
    const [content] = contents((await toPdf(page(...items), { compress: false })).bytes);
    // One item of three remains: a single point and a ring of two points draw nothing. In the line
    // left over NaN becomes 0, the dash of zeros is dropped and the unreadable colour turns black.
    expect(content?.split('\n').slice(1)).toEqual(['0.2835 w', '1 J', '0 G', '0 0 m 2.8346 0 l S']);
  });
});

it('the markup of a page carries no markup of its texts and colours', () => {
  const svg = toSvg(
    page(
      { t: 'text', s: '<img onerror="x">&', x: 10, y: 97, size: 72, align: 'left' },
      { t: 'line', pts: [[0, 297], [10, 0]], w: 0.25, color: '"/><script>' },
    ),
  );
  expect(svg).toContain('translate(10 200)" font-size="25.4" text-anchor="start" fill="#000000">&#60;img onerror=&#34;x&#34;&#62;&#38;</text>');
  expect(svg).toContain('<path d="M0 0L10 297" fill="none" stroke="#000000" stroke-width="0.25"/>');
  // The word stands in the colour alone, which is replaced as a whole and not escaped, so no trace
  // of it may remain.
  expect(svg).not.toContain('script');
});
