/*
 * Tries the font code from single functions up to whole files. The early cases check font kinds,
 * Arabic joining and reordering on short strings, then a subset is cut from a real font and parsed
 * again. The last two write pages through toPdf, which brings segmentation, encoding and embedding
 * together. What the first of them writes is also read by outside programs where the machine has
 * them.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { toPdf } from '../pages';
import { shaped } from './arabic';
import { reorderByLevel, visualLine } from './bidi';
import { fontKinds } from './embedded';
import { checksum, components, sfnt, tableOffset, TrueType } from './truetype';

/**
 * Resolved as a module from this file, so the working directory of the test run doesn't matter.
 */
const file = (name: string) => new Uint8Array(readFileSync(createRequire(import.meta.url).resolve(`dejavu-fonts-ttf/ttf/${name}.ttf`)));
/**
 * Parsed once and shared by the tests, which works because a TrueType never writes to its own
 * tables.
 */
const [plain, bold] = [new TrueType(file('DejaVuSans')), new TrueType(file('DejaVuSans-Bold'))];

// The kinds come in the order of FONT_KINDS, whatever their order in the text. The ß is beyond
// ASCII but the usual font has it, so it asks for nothing.
it.each([['Straße', []], ['غرفة', ['rtl']], ['ห้อง', ['thai']], ['거실', ['cjk']], ['Κουζίνα غرفة 居室', ['latin', 'rtl', 'cjk']]])('"%s" needs %j', (text, kinds) => expect(fontKinds(text)).toEqual(kinds));

describe('text that runs to the left', () => {
  it('joins Arabic letters, lam and alef as one, and nothing twice', () => {
    expect([...shaped('بيت')].map((char) => char.codePointAt(0)!.toString(16))).toEqual(['fe91', 'fef4', 'fe96']);
    // Seen is initial (feb1 + 2). Lam and alef become one final sign (fefb + 1). Alef doesn't
    // reach over to the next letter, so meem stays isolated.
    expect([...shaped('سلام')].map((char) => char.codePointAt(0)!.toString(16))).toEqual(['feb3', 'fefc', 'fee1']);
    // Joined forms lie outside the range that shaped() looks for, so a second pass returns its
    // input.
    expect(shaped(shaped('سلام'))).toBe(shaped('سلام'));
    // The letter before makes this one final (fe8f + 1) but isn't part of the result.
    expect(shaped('ب', 'ب')).toBe('ﺐ');
  });

  it('stands in its order on paper, with numbers the right way round and brackets mirrored', () => {
    expect(visualLine('חדר 12')).toMatchObject({ text: '12 רדח', rtl: true });
    // The opening bracket moves to the right end and is mirrored there, so the pair still encloses
    // the word.
    expect(visualLine('(חדר)', { dir: 'rtl' }).text).toBe('(רדח)');
    expect(visualLine('Room חדר', {}).text).toBe('Room רדח');
    expect(visualLine('A-101')).toEqual({ text: 'A-101', rtl: false, pieces: [{ text: 'A-101', level: 0 }] });
    // Level 2 turns DE round first, giving ABCEDFG; level 1 then turns BCEDF round, giving
    // AFDECBG.
    const items = [...'ABCDEFG'].map((name, i) => ({ name, level: [0, 1, 1, 2, 2, 1, 0][i] }));
    expect(reorderByLevel(items).map(({ name }) => name).join('')).toBe('AFDECBG');
  });
});

describe('a subset', () => {
  it('brings along what its glyphs are made of', () => {
    const glyph = plain.glyph('ő'.codePointAt(0)!);
    expect(components(plain.outline(glyph)).length).toBeGreaterThan(1);
    // The glyph was second in the list, so its number in the small font is 1.
    const small = new TrueType(withCmap(plain.subset([0, glyph], 'Test')));
    const parts = components(small.outline(1));
    expect(parts.every(({ gid }) => small.outline(gid).length > 0)).toBe(true);
    expect(small.advance(1)).toBe(plain.advance(glyph));
    const subset = plain.subset([0, glyph], 'Test');
    expect(checksum(subset, 0, subset.length)).toBe(0xb1b0afba);
  });

  /// A subset has no table of characters: the PDF says which glyph it means.
  const withCmap = (font: Uint8Array) => {
    // Reading from the start of the buffer is right only because sfnt() returns an array that
    // fills a buffer of its own.
    const view = new DataView(font.buffer);
    const tables = Object.fromEntries(['glyf', 'loca', 'hmtx', 'head', 'hhea', 'maxp'].map((tag) => {
      const at = tableOffset(font, tag);
      // tableOffset() gives only the start; the length stands in the directory record with that
      // same offset.
      const record = Array.from({ length: view.getUint16(4) }, (_, i) => 12 + 16 * i).find((each) => view.getUint32(each + 8) === at)!;
      return [tag, font.subarray(at, at + view.getUint32(record + 12))];
    }));
    // Four zero bytes are a character map with no subtables: enough for the constructor, while
    // glyphs are asked for by number.
    return sfnt({ ...tables, cmap: new Uint8Array(4) });
  };
});

it('a page in several scripts can be searched, and holds only the fonts that it uses', async () => {
  const text = (s: string, y: number, more = {}) => ({ t: 'text', s, x: 20, y, size: 12, align: 'left', ...more }) as const;
  const { bytes, missing } = await toPdf({ w: 100, h: 100, items: [text('Living room', 80), text('غرفة المعيشة', 60), text('Κουζίνα 12 m²', 40), text('漢', 20)] }, { fonts: [plain, bold] });
  // Neither DejaVu font has the Chinese character, so it alone is counted.
  expect(missing).toBe(1);
  const folder = mkdtempSync(join(tmpdir(), 'fonts-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, 'a.pdf'), bytes);
  const said = (program: string, ...args: string[]) => {
    try {
      return execFileSync(program, args, { encoding: 'utf8' });
    } catch (error) {
      if ((error as { code?: unknown }).code === 'ENOENT') return null; // the machine lacks it
      throw error;
    }
  };
  const words = said('pdftotext', join(folder, 'a.pdf'), '-');
  // NFKC turns joined forms back into plain letters, and the direction marks that the program may
  // add are dropped. The expected line is folded too, as ² becomes 2.
  if (words !== null) for (const line of ['Living room', 'غرفة المعيشة', 'Κουζίνα 12 m²']) expect(words.normalize('NFKC').replace(/[\u200e\u200f\u202a-\u202e]/g, '')).toContain(line.normalize('NFKC'));
  const fonts = said('pdffonts', join(folder, 'a.pdf'));
  // The three columns say embedded, subset and with a Unicode map. Nothing here is bold, so the
  // bold font shows no glyph and isn't written.
  if (fonts !== null) expect(fonts.match(/yes yes yes/g)).toHaveLength(1);
  const checked = said('qpdf', '--check', join(folder, 'a.pdf'));
  if (checked !== null) expect(checked).toContain('No syntax or stream encoding errors');
});

it('reads fonts made for the web, and writes Thai and Chinese with them', async () => {
  const web = (name: string, part: string) => new TrueType(new Uint8Array(readFileSync(createRequire(import.meta.url).resolve(`@fontsource/noto-sans-${name}/files/noto-sans-${name}-${part}-400-normal.woff`))));
  // Each character goes to the first font in this list that has it, so the scripts of one text may
  // be split among them.
  const fonts = [web('thai', 'thai'), web('sc', 'chinese-simplified'), web('kr', 'korean')];
  const text = (s: string, y: number) => ({ t: 'text', s, x: 10, y, size: 10, align: 'left' }) as const;
  const { bytes, missing } = await toPdf({ w: 100, h: 50, items: [text('ห้องน้ำ', 10), text('浴室 キッチン 거실', 20)] }, { fonts });
  expect(missing).toBe(0);
  expect(bytes.length).toBeLessThan(40_000); // only the signs that it shows
});
