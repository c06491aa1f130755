import { expect, test } from 'vitest';
import type { Cell } from '../../../base/csv';
import { writeXlsx } from '../../../formats/xlsx/write';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { IfcEditor } from '../../model/editor';
import { typed } from '../../model/cell-values';
import { applyChanges, planChanges } from './changes';
import { elementsTable, kindsOf, readPropsTable, tableToCsv, tableToXlsx, type PropsTable } from './table';

/// Wall A is of a type that says more; wall B has a number that needs all its digits.
const TYPED = `${HOUSE}
#60=IFCPROPERTYSINGLEVALUE('Acoustic',$,IFCLABEL('R50'),$);
#61=IFCPROPERTYSET('${guid('typeset')}',$,'Pset_Type',$,(#60));
#62=IFCWALLTYPE('${guid('type')}',$,'Brick wall',$,$,(#61),$,$,$,.STANDARD.);
#63=IFCRELDEFINESBYTYPE('${guid('typed')}',$,$,$,(#30,#35),#62);
#64=IFCPROPERTYSINGLEVALUE('U',$,IFCTHERMALTRANSMITTANCEMEASURE(0.1234567890123),$);
#65=IFCPROPERTYSINGLEVALUE('Layers',$,IFCCOUNTMEASURE(3),$);
#66=IFCPROPERTYSINGLEVALUE('External',$,IFCBOOLEAN(.T.),$);
#67=IFCPROPERTYSINGLEVALUE('Note',$,IFCTEXT('=1+1'),$);
#68=IFCPROPERTYSET('${guid('more')}',$,'More',$,(#64,#65,#66,#67));
#69=IFCRELDEFINESBYPROPERTIES('${guid('mores')}',$,$,$,(#35),#68);`;

/**
 * The functions returned work anew at each call, so after an edit they show the edited model,
 * while a table taken earlier stays as it was.
 */
async function open(data = TYPED) {
  const opened = await openIfc(data);
  const editor = new IfcEditor(IfcEngine, { api: opened.api, modelID: opened.mid });
  const walls = () => elementsTable(editor, kindsOf(editor).find(({ cls }) => cls === 'IfcWall')!.guids);
  return { editor, walls, text: () => savedText(opened), w: () => new ModelWriter(null, opened.api, opened.mid) };
}

/// Changes cells as a person would in a spreadsheet.
function edited(table: PropsTable, changes: [row: number, title: string, cell: Cell][]): PropsTable {
  // The rows are copied but the head is shared with the table given. A title that isn't in the
  // head gives index -1, and its cell is then lost without an error.
  const rows = table.rows.map((row) => [...row]);
  for (const [row, title, cell] of changes) rows[row][table.head.indexOf(title)] = cell;
  return { ...table, rows };
}

test('what the model has, by kind', async () => {
  const { editor } = await open(HOUSE);
  expect(kindsOf(editor)).toEqual([{ cls: 'IfcWall', guids: [guid('wallA'), guid('wallB')] }, { cls: 'IfcDoor', guids: [guid('door')] }]);
});

test.each(['xlsx', 'csv'])('an untouched %s changes nothing, two changed cells are two changes and one undo step', async (kind) => {
  const { editor, walls, text, w } = await open();
  const table = walls();
  const through = async (each: PropsTable) => {
    const bytes = kind === 'xlsx' ? await tableToXlsx(each) : new TextEncoder().encode(tableToCsv(each));
    return planChanges(editor, await readPropsTable(bytes, `walls.${kind}`));
  };
  // Wall B's U of 0.1234567890123 goes out with nine digits, as 0.123456789, and must still count
  // as unchanged. The text "=1+1" has to come back as text too.
  expect(await through(table)).toMatchObject({ changes: [], skipped: [] });

  const before = text();
  const plan = await through(edited(table, [[0, 'Pset_WallCommon.FireRating', 'F90'], [1, 'Name', 'Garden wall']]));
  expect(plan.changes.map(({ guid: element, column, old, value }) => [element, column, old, value])).toEqual([
    [guid('wallA'), 'Pset_WallCommon.FireRating', 'F30', 'F90'],
    [guid('wallB'), 'Name', 'B', 'Garden wall'],
  ]);
  expect(applyChanges(editor, plan)).toMatchObject({ values: 2, elements: 2 });
  // the set is shared: the other wall keeps its value
  expect([30, 35].map((id) => w().readPset(id, 'Pset_WallCommon')!.FireRating)).toEqual(['F90', 'F30']);
  expect(editor.changes).toHaveLength(1);
  editor.undo();
  expect(text()).toBe(before);
  editor.redo();
  expect(w().guidOf(35)).toBe(guid('wallB'));
  expect(w().readPset(30, 'Pset_WallCommon')!.FireRating).toBe('F90');
});

test('a value of the type becomes the element’s own, and a new property takes the type that others have', async () => {
  const { editor, walls, w } = await open();
  // Wall A has neither set itself: Acoustic comes from its type, and More belongs to wall B alone.
  // So the types of the two new properties can only come from wall B's values.
  const plan = planChanges(editor, edited(walls(), [[0, 'Pset_Type.Acoustic', 'R55'], [0, 'More.Layers', 4], [0, 'More.External', 'NO']]));
  expect(plan.changes.map(({ column, value, note, type }) => [column, value, note, type])).toEqual([
    ['More.External', false, 'added', 'IFCBOOLEAN'],
    ['More.Layers', 4, 'added', 'IFCCOUNTMEASURE'],
    ['Pset_Type.Acoustic', 'R55', 'type', 'IFCLABEL'],
  ]);
  applyChanges(editor, plan);
  expect(w().readPset(30, 'Pset_Type')).toEqual({ Acoustic: 'R55' });
  expect(w().readPset(62, 'Pset_Type')).toEqual({ Acoustic: 'R50' });
  expect(w().readPset(30, 'More')).toEqual({ External: false, Layers: 4 });
});

test('cells that can’t be taken are told, and the others are taken', async () => {
  const { editor, walls } = await open();
  const table = edited(walls(), [
    [0, 'Storey', 'Attic'],
    [0, 'Pset_WallCommon.Status', 'GONE'],
    [1, 'More.Layers', 2.5],
    [1, 'More.External', 'maybe'],
    [1, 'More.U', 'thin'],
    [1, 'Tag', 'x'.repeat(256)],
    [1, 'Description', 'fine'],
  ]);
  table.head.push('My own notes');
  table.rows[0].push('call Ada');
  // An unknown GlobalId and an empty one give a single noelement entry between them. Its column is
  // empty because it stands for a row and not for a cell.
  table.rows.push([guid('none'), 'x'], ['', 'y']);
  const { changes, skipped } = planChanges(editor, table);
  expect(changes.map(({ column }) => column)).toEqual(['Description']);
  expect(skipped.map(({ column, reason }) => `${column} ${reason}`).sort()).toEqual([
    ' noelement',
    'More.External yesno',
    'More.Layers whole',
    'More.U number',
    'My own notes column',
    'Pset_WallCommon.Status readonly',
    'Storey readonly',
    'Tag toolong',
  ]);
});

test('two elements with one GlobalId are never mixed up', async () => {
  // The GlobalIds are now equal, so the table has one row for both walls. Untouched it raises
  // nothing; only a changed cell is refused.
  const { editor, walls } = await open(TYPED.replaceAll(guid('wallB'), guid('wallA')));
  const table = walls();
  expect(planChanges(editor, table)).toMatchObject({ changes: [], skipped: [] });
  expect(planChanges(editor, edited(table, [[0, 'Name', 'C']])).skipped.map(({ reason }) => reason)).toEqual(['twice']);
});

test('tables of other programs', async () => {
  const { editor } = await open();
  const plan = async (text: string) => planChanges(editor, await readPropsTable(new TextEncoder().encode(text), 'a.csv'));
  const id = guid('wallB');
  // Between semicolons the comma is a decimal sign, so 0,25 is 0.25. In the next file commas
  // separate the cells, and the same text is refused even in quotes.
  expect((await plan(`sep=;\nIfcGUID;More.U\n${id};0,25\n`)).changes).toMatchObject([{ value: 0.25 }]);
  expect((await plan(`IfcGUID,More.U\n${id},"0,25"\n`)).skipped).toMatchObject([{ reason: 'number' }]);
  // "Element" is no heading for GlobalIds, so the column is found by a value of 22 characters, and
  // the row above that value becomes the heading.
  expect((await plan(`Element\tName\n${id}\tC\n`)).changes).toMatchObject([{ value: 'C' }]);
  // Each character becomes one byte. A lone 0xFC is not valid UTF-8, so the strict decoding fails
  // and windows-1252 gives the ü.
  const old = Uint8Array.from(`GUID;Name\n${id};T\xfcr\n`, (c) => c.charCodeAt(0));
  expect(planChanges(editor, await readPropsTable(old, 'a.csv')).changes).toMatchObject([{ value: 'Tür' }]);
  // The first sheet has no GlobalIds and is passed over; the second has an empty row above its
  // heading. The number 7 comes out as text, as a name is text.
  const second = await writeXlsx({ sheets: [{ name: 'Cover', rows: [['House']] }, { name: 'Walls', rows: [[], ['Global ID', 'Name'], [id, 7]] }] });
  expect(planChanges(editor, await readPropsTable(second, 'a.xlsx')).changes).toMatchObject([{ value: '7' }]);
  await expect(readPropsTable(new TextEncoder().encode('Name\nA\n'), 'a.csv')).rejects.toMatchObject({ code: 'noguid' });
});

test('a new property goes beside quantities of the same name, and what drawing tools note stays theirs', async () => {
  // Wall A gets a quantity set and a property set that both hold a Length. Note is added below
  // under the name of the quantity set.
  const { editor, walls, w } = await open(`${HOUSE}
    #60=IFCQUANTITYLENGTH('Length',$,$,4.,$);
    #61=IFCELEMENTQUANTITY('${guid('quantities')}',$,'BaseQuantities',$,$,(#60));
    #62=IFCRELDEFINESBYPROPERTIES('${guid('measures')}',$,$,$,(#30),#61);
    #63=IFCPROPERTYSINGLEVALUE('Length',$,IFCLENGTHMEASURE(4.),$);
    #64=IFCPROPERTYSET('${guid('drawn')}',$,'Orvane_Wall',$,(#63));
    #65=IFCRELDEFINESBYPROPERTIES('${guid('drawns')}',$,$,$,(#30),#64);`);
  expect(walls().head).not.toContain('Orvane_Wall.Length');
  const table = await readPropsTable(new TextEncoder().encode(`GUID,BaseQuantities.Note,Orvane_Wall.Length\n${guid('wallA')},checked,9\n`), 'a.csv');
  const plan = planChanges(editor, table);
  expect(plan.skipped).toMatchObject([{ column: 'Orvane_Wall.Length', reason: 'readonly' }]);
  applyChanges(editor, plan);
  expect(w().readPset(30, 'BaseQuantities')).toEqual({ Note: 'checked' });
  expect(planChanges(editor, table).changes).toEqual([]);
  expect(w().file.attr(61, 'Quantities')).toEqual([{ ref: 60 }]);
});

test('a plan without changes adds no step', async () => {
  const { editor, walls } = await open();
  expect(applyChanges(editor, planChanges(editor, walls()))).toEqual({ values: 0, elements: 0, ids: [], guids: [] });
  expect(editor.changes).toHaveLength(0);
});

// Each row has the IFC type, the cell's text, the file's separator and the result: the value, or
// the reason for refusing it. The long texts mark the limit: 255 characters fit a label, 256 are
// too many for an identifier, and IFCTEXT takes them. 1e999 is Infinity as a JavaScript number and
// is refused.
test.each([
  ['IFCLENGTHMEASURE', '1,5', ';', 1.5],
  ['IFCLENGTHMEASURE', '1,5', ',', 'number'],
  ['IFCLENGTHMEASURE', '1 500', ';', 'number'],
  ['IFCREAL', '.5e-3', '', 0.0005],
  ['IFCREAL', '1.', '', 1],
  ['IFCREAL', '1e999', '', 'number'],
  ['IFCCOUNTMEASURE', '2.5', '', 'whole'],
  ['IFCBOOLEAN', 'YES', '', true],
  ['IFCLOGICAL', '0', '', false],
  ['IFCDESCRIPTIVEMEASURE', 'as built', '', 'as built'],
  ['IFCLABEL', 'x'.repeat(255), '', 'x'.repeat(255)],
  ['IFCIDENTIFIER', 'x'.repeat(256), '', 'toolong'],
  ['IFCTEXT', 'x'.repeat(256), '', 'x'.repeat(256)],
])('%s from %j with %j is %j', (type, text, separator, result) => {
  const { value, reason } = typed(type, text, separator);
  // The fallback must be ?? here: the logical "0" gives false, which || would replace with the
  // reason.
  expect(value ?? reason).toBe(result);
});
