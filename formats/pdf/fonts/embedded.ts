/// TrueType fonts in a PDF, beside the one that every reader has: which of them writes which characters, and the part of
/// each that the file needs.

import { zlibSync } from 'fflate';
import { num, type PdfObject } from '../file';
import { textWidth, winAnsi } from '../text';
import { hasRtl } from './bidi';
import type { TrueType } from './truetype';

export const FONT_KINDS = ['latin', 'rtl', 'thai', 'cjk'] as const;
export type FontKind = (typeof FONT_KINDS)[number];

const inside = (code: number, ranges: readonly (readonly [number, number])[]) => ranges.some(([from, to]) => code >= from && code <= to);
const CJK = [[0x1100, 0x11ff], [0x3000, 0x30ff], [0x3400, 0x9fff], [0xac00, 0xd7af], [0xf900, 0xfaff], [0xff00, 0xffef]] as const;

/// The kinds of fonts that a text needs besides the usual one.
export function fontKinds(text: string): FontKind[] {
  const found = new Set<FontKind>();
  for (const char of text.normalize('NFC')) {
    const code = char.codePointAt(0)!;
    if (code < 0x7f || !winAnsi(char).missing) continue;
    if (hasRtl(char)) found.add('rtl');
    else if (inside(code, [[0x0e00, 0x0e7f]])) found.add('thai');
    else if (inside(code, CJK)) found.add('cjk');
    else found.add(code <= 0x052f || inside(code, [[0x1e00, 0x20cf]]) ? 'latin' : 'rtl');
  }
  return FONT_KINDS.filter((kind) => found.has(kind));
}

/// One font of a file being written, with the glyphs that it has shown so far. Their numbers in the file are their places
/// in that list; the first is the sign for what is missing.
export class FontUse {
  private readonly order = [0];
  private readonly codes = new Map<number, number>();
  private readonly says = new Map<number, string>();

  constructor(
    readonly font: TrueType,
    readonly name: string, // in the pages' resources
  ) {}

  get used(): boolean {
    return this.order.length > 1;
  }
  has(char: string): boolean {
    return this.font.glyph(char.codePointAt(0)!) !== 0;
  }
  width(text: string, size: number): number {
    return ([...text].reduce((sum, char) => sum + this.font.advance(this.font.glyph(char.codePointAt(0)!)), 0) / this.font.unitsPerEm) * size;
  }
  encode(text: string): string {
    return [...text]
      .map((char) => {
        const glyph = this.font.glyph(char.codePointAt(0)!);
        let code = this.codes.get(glyph);
        if (code === undefined) {
          this.codes.set(glyph, (code = this.order.push(glyph) - 1));
          this.says.set(code, char.normalize('NFKC')); // joined forms are found as the letters that they stand for
        }
        return hex4(code);
      })
      .join('');
  }

  /// The font's objects, the first of which the pages name.
  objects(first: number): PdfObject[] {
    const { font, order } = this;
    const name = `${tag(order)}+Document`;
    const k = 1000 / font.unitsPerEm;
    const [x0, y0, x1, y1] = font.box.map((value) => num(value * k));
    const file = font.subset(order, name.replace('+', ''));
    const pairs = [...this.says].map(([code, text]) => `<${hex4(code)}> <${[...Array(text.length).keys()].map((i) => hex4(text.charCodeAt(i))).join('')}>`);
    const blocks = Array.from({ length: Math.ceil(pairs.length / 100) }, (_, i) => pairs.slice(i * 100, i * 100 + 100)).map((block) => `${block.length} beginbfchar\n${block.join('\n')}\nendbfchar`);
    const cmap = `/CIDInit /ProcSet findresource begin 12 dict begin begincmap /CMapName /Unicode def /CMapType 2 def\n1 begincodespacerange <0000> <FFFF> endcodespacerange\n${blocks.join('\n')}\nendcmap CMapName currentdict /CMap defineresource pop end end`;
    return [
      { text: `<< /Type /Font /Subtype /Type0 /BaseFont /${name} /Encoding /Identity-H /DescendantFonts [${first + 1} 0 R] /ToUnicode ${first + 4} 0 R >>` },
      { text: `<< /Type /Font /Subtype /CIDFontType2 /BaseFont /${name} /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> /FontDescriptor ${first + 2} 0 R /CIDToGIDMap /Identity /W [0 [${order.map((glyph) => num(font.advance(glyph) * k)).join(' ')}]] >>` },
      { text: `<< /Type /FontDescriptor /FontName /${name} /Flags 4 /FontBBox [${[x0, y0, x1, y1].join(' ')}] /ItalicAngle 0 /Ascent ${num(font.ascent * k)} /Descent ${num(font.descent * k)} /CapHeight ${num(font.ascent * k)} /StemV 80 /FontFile2 ${first + 3} 0 R >>` },
      { text: `/Filter /FlateDecode /Length1 ${file.length}`, stream: zlibSync(file) },
      { text: '', stream: new TextEncoder().encode(cmap) },
    ];
  }
}

const hex4 = (value: number): string => value.toString(16).toUpperCase().padStart(4, '0');

/// Six letters that tell subsets of one font apart.
function tag(order: readonly number[]): string {
  let value = order.reduce((sum, glyph) => (sum * 31 + glyph) % 308_915_776, 7);
  return Array.from({ length: 6 }, () => {
    const letter = String.fromCharCode(65 + (value % 26));
    value = Math.floor(value / 26);
    return letter;
  }).join('');
}

export interface Segment {
  text: string;
  use: FontUse | null; // null for the usual font
}

/// The text in parts of one font each: the usual one where it can, else the first that has the sign.
export function segments(text: string, uses: readonly FontUse[], bold = false): Segment[] {
  const parts: Segment[] = [];
  const inOrder = [...uses.filter(({ font }) => font.bold === bold), ...uses.filter(({ font }) => font.bold !== bold)];
  for (const char of text.normalize('NFC')) {
    const use = winAnsi(char).missing ? (inOrder.find((each) => each.has(char)) ?? null) : null;
    const last = parts.at(-1);
    if (last?.use === use) last.text += char;
    else parts.push({ text: char, use });
  }
  return parts;
}

export const segmentWidth = ({ text, use }: Segment, size: number, bold = false): number => (use ? use.width(text, size) : textWidth(text, size, bold));
