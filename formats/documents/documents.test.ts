/*
 * Follows documents from Markdown to blocks and on to pages and word-processor files. The first
 * tests fix what the blocks look like and that escaped values come back unchanged. The others feed
 * the results of blocksOf to docPages and docx, so a change in the blocks can show up in them as
 * well.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { unzipSync } from 'fflate';
import { describe, expect, it } from 'vitest';
import { parseXml } from '../../base/xml';
import { TrueType } from '../pdf/fonts/truetype';
import { docx } from './docx';
import { blocksOf, cells, mdEscape, mdTable, plainText, runsOf } from './markdown';
import { docPages } from './pages';

const font = new TrueType(new Uint8Array(readFileSync(createRequire(import.meta.url).resolve('dejavu-fonts-ttf/ttf/DejaVuSans.ttf'))));
/**
 * Has one of most kinds of block, and a bar behind a backslash that must not split its cell. The
 * test of the word-processor file uses it again.
 */
const text = `# Title

A **bold** and _quiet_ word, \`code\`
on two lines.

- one
- two

1. first

| Room | Area |
| --- | --: |
| Kitchen \\| bar | 15 |

---`;

describe('Markdown', () => {
  it('becomes blocks', () => {
    expect(blocksOf(text)).toEqual([
      { t: 'h', level: 1, runs: [{ s: 'Title' }] },
      { t: 'p', runs: [{ s: 'A ' }, { s: 'bold', b: true }, { s: ' and ' }, { s: 'quiet', i: true }, { s: ' word, ' }, { s: 'code', code: true }, { s: ' on two lines.' }] },
      { t: 'ul', items: [[{ s: 'one' }], [{ s: 'two' }]] },
      { t: 'ol', items: [[{ s: 'first' }]] },
      { t: 'table', head: [[{ s: 'Room' }], [{ s: 'Area' }]], rows: [[[{ s: 'Kitchen | bar' }], [{ s: '15' }]]], align: ['', 'r'] },
      { t: 'hr' },
    ]);
    // The backslash stays in the cell at this stage; runsOf takes it away later. An empty last
    // cell counts too.
    expect([cells('| a | b\\|c |'), cells('| a | |')]).toEqual([['a', 'b\\|c'], ['a', '']]);
  });

  // Each value would mean something in Markdown if it weren't escaped: a table bar, bold, a
  // heading, a list, italics or code.
  it.each(['a|b', '**x**', '# no', '1. no', '- no', 'C:\\a_b_c', '`', '12.5 m²'])('can’t be made by a value: %s', (value) => {
    expect(plainText(runsOf(mdEscape(value)))).toBe(value);
    expect(blocksOf(mdEscape(value))).toMatchObject([{ t: 'p' }]);
    // The value goes in as it is, since mdTable does the escaping itself.
    expect(blocksOf(mdTable(['h'], [[value]]))).toMatchObject([{ t: 'table', rows: [[[{ s: value }]]] }]);
  });
});

describe('pages', () => {
  it('break between lines, repeat the head of a table, and count themselves', () => {
    const rows = Array.from({ length: 90 }, (_, i) => [`Row ${i + 1}`, String(i)]);
    const pages = docPages(blocksOf(`# List\n\n${mdTable(['Name', 'Number'], rows)}`));
    const said = pages.map(({ items }) => items.flatMap((item) => (item.t === 'text' ? [item.s] : [])));
    expect(said.length).toBeGreaterThan(1);
    expect(said.every((page, i) => page.includes('Name') && page.includes(`${i + 1} / ${said.length}`))).toBe(true);
    // No row may be lost, doubled or moved where a page ends.
    expect(said.flat().filter((each) => each.startsWith('Row '))).toEqual(rows.map(([name]) => name));
    for (const { items } of pages) for (const item of items) if (item.t === 'text') expect(item.y).toBeGreaterThan(10);
  });

  it('put Arabic at the right, joined, with its numbers the right way round', () => {
    const [{ items }] = docPages(blocksOf('غرفة 12'), { fonts: [font] });
    const [line] = items;
    // The text is already in the order in which it is seen from left to right, so the number, last
    // in reading, stands first.
    expect(line).toMatchObject({ t: 'text', visual: true, s: expect.stringMatching(/^12 /) });
    expect(line.t === 'text' && line.x).toBeGreaterThan(160);
  });
});

it('a word-processor file holds well-formed parts, with texts as they are', () => {
  const parts = unzipSync(docx(blocksOf(`${text}\n\n<b>&"غرفة"`), { title: 'A & B' }));
  for (const [name, bytes] of Object.entries(parts)) expect(() => parseXml(new TextDecoder().decode(bytes)), name).not.toThrow();
  const xml = new TextDecoder().decode(parts['word/document.xml']);
  expect(xml).toContain('&lt;b&gt;&amp;');
  // One row for the head and one for the kitchen. The pattern doesn't match the w:trPr within the
  // head's row.
  expect(xml.match(/<w:tr>/g)).toHaveLength(2);
});
