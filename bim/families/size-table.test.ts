/*
 * Checks the way from sizes to a table and back, and what becomes of tables written elsewhere. A
 * single small family serves all cases: it has two parameters with the same label, a yes/no, a
 * text and one instance parameter. Single cells go through `cellValue`, whole tables through
 * `sizesToCsv` and `sizesFromCsv`.
 */
import { expect, test } from 'vitest';
import { readFamily, type FamilyRecipe, type FamilySize, type ParamKind } from '../../engines/family';
import { cellValue, sizesFromCsv, sizesToCsv } from './size-table';

const family = readFamily({
  format: 'orvane-family', version: 1, key: 'k1', name: 'Door', ifc: {},
  params: [
    { key: 'Width', kind: 'length', value: 900, label: 'Size' }, { key: 'Height', kind: 'length', value: 2100, label: 'Size' }, { key: 'Glazed', kind: 'yesno', value: 0 },
    { key: 'Code', kind: 'text', value: 'A' }, { key: 'Swing', kind: 'angle', value: 90, instance: true },
  ],
  solids: [{ id: 's1', op: 'box', x0: 0, y0: 0, z0: 0, x1: 'Width', y1: 40, z1: 'Height' }],
}).family as FamilyRecipe;

/**
 * The default of 7 is unlike any value in the cells, so a 7 in a result shows that a blank cell
 * fell back to it.
 */
const read = (kind: ParamKind, text: string) => cellValue({ kind, value: 7 }, text);

test('cells are read as people write them', () => {
  for (const text of ['900', '900mm', '900 mm', '90cm', '0,9m']) expect([text, read('length', text)]).toEqual([text, { value: 900 }]);
  // 3 ft are 3 × 304.8 = 914.4 mm.
  expect([read('length', '3ft'), read('length', ''), read('length', 'wide')]).toEqual([{ value: 914.4 }, { value: 7 }, { bad: 'fam.err.csvvalue' }]);
  expect(['Ja', ' TRUE ', 'sí', '', 'maybe'].map((text) => read('yesno', text))).toEqual([{ value: 1 }, { value: 1 }, { value: 1 }, { value: 0 }, { bad: 'fam.err.csvvalue' }]);
});

test('a table comes back as it went, also with labels that two parameters share', () => {
  const sizes: FamilySize[] = [{ name: '=SUM(A1)', values: { Width: 800, Height: 2000, Glazed: 1, Code: '-x, "y"' } }, { name: 'Plain', values: { Width: 905.5 } }];
  const text = sizesToCsv(family, sizes);
  // Text that begins with = or - gets an apostrophe in front, so that a spreadsheet does not run
  // it as a formula. Swing belongs to the instance and stays blank. Plain gets its missing Height
  // from the default.
  expect(text.split('\r\n')).toEqual(['\ufeffName,Width,Height,Glazed,Code,Swing', "'=SUM(A1),800,2000,Yes,\"'-x, \"\"y\"\"\",", 'Plain,905.5,2100,No,A,', '']);
  const back = sizesFromCsv(family, text);
  expect([back.errors, back.notes]).toEqual([[], []]);
  expect(back.sizes).toEqual([sizes[0], { name: 'Plain', values: { Width: 905.5, Height: 2100, Glazed: 0, Code: 'A' } }]);
});

test('what is wrong in a table is said with its row', () => {
  // The heading is row 1, so B stands in row 3 and C in row 4. The 5 of C can be read, but `check`
  // refuses it.
  const { errors, notes, sizes } = sizesFromCsv(family, 'Name;Width;Colour\nA;1m;red\nB;wide;\nC;5;\n', { check: ({ Width }) => (Number(Width) < 10 ? { key: 'fam.err.noshape' } : null) });
  expect(errors).toMatchObject([{ key: 'fam.err.csvvalue', fill: { row: 3, column: 'Size', value: 'wide' } }, { key: 'fam.err.csvrow', fill: { row: 4, why: { key: 'fam.err.noshape' } } }]);
  // A is still in the sizes although the table has errors, and the unknown column is a note rather
  // than an error.
  expect([notes, sizes.map(({ values }) => values.Width)]).toEqual([[{ key: 'fam.csv.column', fill: { name: 'Colour' } }], [1000]]);
  expect(sizesFromCsv(family, `Name\n${'A\n'.repeat(1001)}`).errors[0].key).toBe('fam.err.csvrows');
});

test('a type catalogue of another program gives the sizes', () => {
  // 30 takes the inches of its column and becomes 762 mm. 1.2 m brings its own unit and becomes
  // 1200. The blank Height and Code of the second row take their defaults.
  const { sizes, errors, notes } = sizesFromCsv(family, ',Width##length##inches,Height##length##millimeters,Code##other##,Cost##currency##\nSmall,30,2000,B,12\n"Big, wide",1.2 m,2100,,\n');
  expect([errors, notes]).toEqual([[], [{ key: 'fam.csv.column', fill: { name: 'Cost' } }]]);
  expect(sizes.map(({ name, values }) => [name, values.Width, values.Height, values.Code])).toEqual([['Small', 762, 2000, 'B'], ['Big, wide', 1200, 2100, 'A']]);
});
