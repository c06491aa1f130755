/*
 * Checks the reader and the writer of workbooks against each other and against small archives put
 * together by hand. The round trip shows that the two agree; the handmade archives hold what the
 * writer never produces, such as shared texts, prefixed tags and OpenDocument content. All of it
 * happens in memory, and no test leaves state for another. The rest covers the limit on unpacked
 * size, date arithmetic, column names and the list of contents.
 */
import { strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { dateText, readXlsx } from './read';
import { columnName, writeXlsx } from './write';

test('what is written is read back, cell by cell', async () => {
  const rows = [
    ['GlobalId', 'Width', 'Note'],
    ['0a$', 0.9, ' =1+1 '],
    ['007', -1e-7, 'a\r\nb\t<&>"\u0007_x0041_ 😀'],
    [],
    [true, false, '', null, 1e21],
  ];
  // The slash becomes a space, so both names are alike but for case, and the second gets a number.
  const [first, second] = await readXlsx(await writeXlsx({ title: 'A & B', sheets: [{ name: 'Doors/1', rows, frozen: 2 }, { name: 'doors 1', rows: [['x']] }] }));
  expect(first.name).toBe('Doors 1');
  expect(second).toEqual({ name: 'doors 1 2', rows: [['x']] });
  // Empty texts and nulls are not written, so they come back as gaps, which `toEqual` takes for
  // undefined.
  expect(first.rows).toEqual([rows[0], rows[1], rows[2], [], [true, false, undefined, undefined, 1e21]]);
});

test('the same workbook gives the same bytes', async () => {
  const book = { sheets: [{ name: 'A', rows: [['a']] }] };
  // Zip entries carry a time; this holds because the writer gives them all the same fixed one.
  expect(await writeXlsx(book)).toEqual(await writeXlsx(book));
});

/// As spreadsheet programs write it: shared texts in runs, dates, results of formulas, gaps, prefixes.
const foreign = (sheet: string) =>
  zipSync({
    '_rels/.rels': strToU8('<Relationships><Relationship Id="x" Type="a/b/officeDocument" Target="/xl/book.xml"/></Relationships>'),
    'xl/book.xml': strToU8('<x:workbook xmlns:x="m" xmlns:r="o"><x:sheets><x:sheet name="Doors" r:id="r2"/></x:sheets></x:workbook>'),
    'xl/_rels/book.xml.rels': strToU8(
      '<Relationships><Relationship Id="r1" Type="a/sharedStrings" Target="sharedStrings.xml"/><Relationship Id="r2" Type="a/worksheet" Target="../xl/sheets/one.xml"/><Relationship Id="r3" Type="a/styles" Target="styles.xml"/></Relationships>',
    ),
    'xl/sharedStrings.xml': strToU8('<sst><si><t>plain</t></si><si><r><t>two </t></r><r><rPr/><t>runs</t></r><rPh><t>aside</t></rPh></si></sst>'),
    'xl/styles.xml': strToU8(
      '<styleSheet><numFmts><numFmt numFmtId="164" formatCode="dd/mm/yyyy"/><numFmt numFmtId="165" formatCode="0.00 &quot;days&quot;"/></numFmts><cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="165"/></cellXfs></styleSheet>',
    ),
    'xl/sheets/one.xml': strToU8(`<worksheet><sheetData>${sheet}</sheetData></worksheet>`),
  });

test('workbooks of other programs', async () => {
  // Cells and rows without `r` follow the one before: the cell after B2 is C2, and the second row
  // is row 3.
  const sheet =
    '<row r="2"><c r="B2" t="s"><v>1</v></c><c t="s"><v>0</v></c><c r="AA2" s="1"><v>46024</v></c></row>' +
    '<row><c s="2"><v>1.5</v></c><c t="str"><f>A1&amp;"x"</f><v>ax</v></c><c t="b"><v>1</v></c><c t="e"><v>#REF!</v></c></row>';
  const [{ name, rows }] = await readXlsx(foreign(sheet));
  expect(name).toBe('Doors');
  expect(rows[0]).toEqual([]);
  // AA is 1 * 26 + 1, so index 26. Style 1 points to dd/mm/yyyy only if the `xf` in cellStyleXfs
  // is left out of the count.
  expect([rows[1][1], rows[1][2], rows[1][26]]).toEqual(['two runs', 'plain', '2026-01-02']);
  // 1.5 stays a number, as the letters of "days" stand in quotes in its format.
  expect(rows[2]).toEqual([1.5, 'ax', true, '#REF!']);
});

test('spreadsheets of LibreOffice', async () => {
  // The rows add up to 1,048,576, a full sheet. The last 1,048,573 are empty and never stored, so
  // neither the limit on cells nor memory is touched.
  const cells =
    '<table:table-row table:number-rows-repeated="2"><table:table-cell table:number-columns-repeated="16384"/></table:table-row>' +
    '<table:table-row><table:table-cell table:number-columns-repeated="2"/><table:table-cell office:value-type="float" office:value="1.5"><text:p>1.50</text:p></table:table-cell>' +
    '<table:table-cell office:value-type="string"><office:annotation><text:p>aside</text:p></office:annotation><text:p>two<text:s text:c="2"/><text:span>spaces</text:span></text:p><text:p>lines</text:p></table:table-cell></table:table-row>' +
    '<table:table-row table:number-rows-repeated="1048573"><table:table-cell table:number-columns-repeated="16384"/></table:table-row>';
  const content = `<office:document-content xmlns:office="o" xmlns:table="t" xmlns:text="x"><table:table table:name="Doors">${cells}</table:table></office:document-content>`;
  const [{ name, rows }] = await readXlsx(zipSync({ 'content.xml': strToU8(content) }));
  expect(name).toBe('Doors');
  expect(rows).toEqual([[], [], [undefined, undefined, 1.5, 'two  spaces\nlines']]);
});

test('a file that would unpack into too much is refused, and so is what is no workbook', async () => {
  const large = foreign(`<row><c t="inlineStr"><is><t>${'a'.repeat(1e6)}</t></is></c></row>`);
  expect(large.length).toBeLessThan(1e4);
  // The filter adds up the sizes that the archive states, so the million letters are refused
  // before they are inflated.
  await expect(readXlsx(large, { maxBytes: 1e5 })).rejects.toThrow('too much');
  // With no relationships the reader tries xl/workbook.xml, then content.xml, and finds neither.
  await expect(readXlsx(zipSync({ 'a.xml': strToU8('<a/>') }))).rejects.toThrow('no workbook');
  await expect(readXlsx(strToU8('a,b'))).rejects.toThrow();
});

// Serial 1 lies before 60 and is moved to day 2, 25,567 days before 1970; 61 stays as it is. From
// 1904, 1 becomes 1463. Below 1 only the clock is given.
test.each([
  [1, false, '1900-01-01'],
  [61, false, '1900-03-01'],
  [0.75, false, '18:00:00'],
  [46024.5, false, '2026-01-02T12:00:00'],
  [1, true, '1904-01-02'],
])('day %d (from 1904: %s) is %s', (serial, from1904, text) => expect(dateText(serial, from1904)).toBe(text));

// The pairs sit where a name grows by a letter: 25 to 26, and 701 to 702.
test('columns are named as spreadsheets name them', () => expect([0, 25, 26, 701, 702].map(columnName)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA']));

test('every part is one that the list of contents knows', async () => {
  const files = unzipSync(await writeXlsx({ sheets: [{ name: 'A', rows: [] }, { name: 'B', rows: [] }] }));
  const types = new TextDecoder().decode(files['[Content_Types].xml']);
  // Parts ending in .rels are covered by a default for their extension, and the list doesn't name
  // itself; the others each need their own entry.
  for (const path of Object.keys(files)) if (!path.endsWith('.rels') && !path.startsWith('[')) expect(types).toContain(`PartName="/${path}"`);
});
