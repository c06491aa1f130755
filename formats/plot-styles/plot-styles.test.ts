/*
 * Checks plot style tables as pens, as files and in use. Pens are cleaned first, since reading a
 * file gives cleaned values to compare with. Tables are then written and read back, and single
 * pens are applied to a colour and a width.
 */
import { unzlibSync } from 'fflate';
import { describe, expect, it } from 'vitest';
import { penFromValues, readTable, tableText, textOf, writeTable } from './file';
import { applyPen, builtinTable, cleanNamedStyles, cleanPen, DEFAULT_PEN, penOf, type ColourTable, type NamedTable } from './tables';

const red = cleanPen({ color: '#FF0000', screen: 49.6, lw: 0.35, cap: 'round', join: 'bevel' });

// A screen out of range is clamped, but a width over 2.11 mm is dropped to null, which leaves the
// object its own.
it.each([
  [{ color: '#FF0000' }, { color: '#ff0000' }],
  [{ screen: 150 }, { screen: 100 }],
  [{ screen: 49.6 }, { screen: 50 }],
  [{ lw: 3 }, { lw: null }],
  [{ fill: 'solid' }, { fill: null }],
  [null, DEFAULT_PEN],
])('%j is cleaned', (given, want) => expect(cleanPen(given)).toMatchObject(want));

describe('a file', () => {
  const table: ColourTable = { name: 'Office', description: 'Our “pens”', pens: { 1: red, 3: { ...DEFAULT_PEN, lw: 0.33 } } };

  it('has the two lengths and the checksum before its packed text, which starts at byte 60', () => {
    const bytes = writeTable(table);
    // The view starts at byte 48, so the unpacked length is at byte 52 and the packed one at 56,
    // both little-endian.
    const numbers = new DataView(bytes.buffer, 48, 12);
    const packed = bytes.subarray(60);
    expect(numbers.getUint32(8, true)).toBe(packed.length);
    expect(numbers.getUint32(4, true)).toBe(unzlibSync(packed).length);
  });

  it('gives back the pens of colours and of named styles', () => {
    const colours = readTable(writeTable(table), 'Office.ctb') as ColourTable;
    expect(colours).toMatchObject({ name: 'Office', pens: { 1: red, 2: DEFAULT_PEN, 3: { lw: 0.33 } } });
    const named = cleanNamedStyles({ styles: [{ ...red, name: 'Walls' }, { name: 'walls' }, { ...DEFAULT_PEN, name: 'NORMAL', screen: 80 }] }, 'Office')!;
    expect(named.styles.map(({ name }) => name)).toEqual(['NORMAL', 'Walls']);
    const read = readTable(writeTable(named), 'Office.stb') as NamedTable;
    expect(read.styles).toEqual(named.styles);
    expect(penOf(read, 7, 'WALLS')).toMatchObject({ color: '#ff0000' });
    // An unknown style falls back to the first one, which is why cleaning moves "NORMAL" to the
    // front.
    expect(penOf(read, 7, 'Doors')).toMatchObject({ screen: 80 });
  });

  it('is read however it was written: plain, with closed strings, with colours in their own group', () => {
    // Group 0 is colour 1, lineweight=1 takes entry 1 of the list, 0.5 mm, and end_style=2 is
    // "round", at index 2 of CAPS.
    const text = 'aci_table_available=TRUE\nlineweight_table{\n 0=0.0\n 1=0.5\n}\naci_table{\n 0{\n  name="Color_1"\n  color=-16777216\n  lineweight=1\n  end_style=2\n }\n}\n';
    expect((readTable(new TextEncoder().encode(text), 'a.ctb') as ColourTable).pens[1]).toMatchObject({ color: '#000000', lw: 0.5, cap: 'round' });
    expect(textOf(new Uint8Array(700))).toBe('');
    expect(readTable(new TextEncoder().encode('hello'), 'a.ctb')).toBeNull();
  });

  it('writes greys as the grey of each colour', () => {
    const grey = readTable(writeTable(builtinTable('GrayScale')!), 'g.ctb') as ColourTable;
    expect([grey.pens[1].color, grey.pens[7].color]).toEqual(['#4c4c4c', '#000000']);
    // A table without pens still writes all 255 colours, each name twice, ended by a carriage
    // return and no closing quote.
    expect(tableText({ name: '', description: '', pens: {} }).match(/name="Color_\d+\r/g)).toHaveLength(510);
  });
});

// Colours are signed 32-bit numbers in decimal, hence the "| 0". With 0xc2 on top the low 24 bits
// are the colour; with 0xc3 there is none.
it.each([[{ color: '-1' }, null], [{ color: String(0xc3000000 | 0) }, null], [{ color: String(0xc20000ff | 0) }, '#0000ff']])('%j is the colour %s', (values, color) =>
  expect(penFromValues(values, []).color).toBe(color),
);

it('a pen changes colour and width, and fades toward white', () => {
  // Half of black is 255 - 127.5, rounded to 128, or 80 in hex.
  expect(applyPen({ ...DEFAULT_PEN, screen: 50, lw: 0.5 }, '#000000', 0.13)).toEqual({ color: '#808080', lw: 0.5 });
  expect(applyPen(builtinTable('grayscale')!.pens[1], '#ff0000', 0.2)).toEqual({ color: '#4c4c4c', lw: 0.2 });
});
