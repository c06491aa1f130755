/*
 * Runs the found-elements table through filtering, sorting, pasting, editing and remembered
 * columns. Most tests use hand-made values or rows and need no model. The test of edits opens
 * small IFC texts in editors, builds one table over two models, applies edits, then builds a new
 * table to see what the model really holds.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { openSample } from '../../model/index/sample';
import { IfcEditor } from '../../model/editor';
import { applyEdits, buildTable, exportTable, fillDown, filterRows, matches, pasteEdits, pickColumns, readColumns, sortRows, withColumns, type Row } from './find-table';

/**
 * Pads to the 22 characters of an IFC GlobalId.
 */
const guid = (name: string) => name.padEnd(22, '0');
/**
 * Only door a has the property set, so a fire rating on door b can come only from an edit.
 */
const DATA = `#1=IFCPROJECT('${guid('p')}',$,'P',$,$,$,$,$,$);
  #2=IFCDOOR('${guid('a')}',$,'A',$,$,$,$,'1',2.,1.,$,$,$);
  #3=IFCDOOR('${guid('b')}',$,'B',$,$,$,$,'2',2.,1.,$,$,$);
  #4=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('EI30'),$);
  #5=IFCPROPERTYSET('${guid('set')}',$,'Pset_DoorCommon',$,(#4));
  #6=IFCRELDEFINESBYPROPERTIES('${guid('rel')}',$,$,$,(#2),#5);`;
const FIRE = 'Pset_DoorCommon.FireRating';
const meta = { label: 'x', verb: 'y' };

async function editorOf(data = DATA): Promise<IfcEditor> {
  const { ifc } = await openSample(data);
  return new IfcEditor(IfcEngine, ifc);
}

test.each([
  ['900', '< 5', false],
  ['oak', '<5', false],
  ['2.5', '= 2.50', true],
  ['Oak', '!oak', false],
  ['Elm', '!oak', true],
  ['10', '>= 10', true],
  ['2.4', '< 2,5', true],
  ['Oak door', ' DOOR ', true],
  ['anything', ' ', true],
])('the value %s under the filter %s: %s', (value, query, passes) => expect(matches(value, query)).toBe(passes));

test('sorting puts numbers in their order and what is empty last', () => {
  // The empty value stays last both ways because only the order of two filled cells is reversed.
  const rows = [10, 9, '', 100].map((value, at): Row => ({ guid: String(at), v: { n: value } }));
  const order = (down: boolean) => sortRows(rows, { id: 'n', down }).map(({ v }) => v.n);
  expect(order(false)).toEqual([9, 10, 100, '']);
  expect(order(true)).toEqual([100, 10, 9, '']);
  // 10 and 100 pass; the empty cell is no number and fails. The blank filter is dropped before its
  // missing column matters.
  expect(filterRows(rows, { n: '>9', gone: ' ' })).toHaveLength(2);
});

test('a pasted block stays inside the table and its limits', () => {
  const rows = ['a', 'b'].map((name): Row => ({ guid: name, v: {} }));
  // Starting in the last column, 2 falls beside the table and 4 below it.
  expect(pasteEdits(rows, ['x', 'y'], [0, 1], '1\t2\r\n3\r\n4\r\n')).toEqual([
    { guid: 'a', colId: 'y', value: '1' },
    { guid: 'b', colId: 'y', value: '3' },
  ]);
  const many = Array.from({ length: 5001 }, (_, at): Row => ({ guid: String(at), v: {} }));
  // There are rows enough for all 5001 lines, so the cut comes from reading the block.
  expect(pasteEdits(many, ['x'], [0, 0], 'v\n'.repeat(5001))).toHaveLength(5000);
});

test('edits are one step, name what they leave out, and never bring older values back', async () => {
  const editor = await editorOf();
  const other = await editorOf(DATA.replaceAll(guid('a'), guid('z')));
  const table = buildTable(editor, [guid('a'), guid('b')], { foreign: [{ editor: other, guids: [guid('z')], name: 'other', link: true }] });
  expect(pickColumns(table)).toEqual(['Name', 'Tag', 'Class', 'Type', 'Storey', FIRE]);
  const foreign = `m:other:${guid('z')}`;
  expect(exportTable(table, table.rows, ['Name', 'gone']).rows).toEqual([[guid('a'), 'A'], [guid('b'), 'B'], ['', 'A']]);

  editor.setAttribute(2, 'Name', 'Newer'); // after the table was read
  // Filling down copies EI30 to b and the linked row. For a, the later EI60 replaces "no" and is
  // trimmed. Without the linked row and Class, three cells remain.
  const edits = [
    ...fillDown(table.rows, FIRE, 0, 2),
    { guid: guid('a'), colId: FIRE, value: 'no' },
    { guid: guid('a'), colId: FIRE, value: ' EI60 ' },
    { guid: guid('b'), colId: 'Name', value: 'B2' },
    { guid: guid('b'), colId: 'Class', value: 'IfcWall' },
  ];
  const before = editor.changes.length;
  const result = applyEdits(editor, table, edits, meta);
  expect(result).toMatchObject({ changed: 3, same: 0, skipped: [{ guid: foreign, reason: 'linked' }, { column: 'Class', reason: 'readonly' }] });
  expect(editor.changes.length).toBe(before + 1);
  const now = buildTable(editor, [guid('a'), guid('b')]);
  expect(now.rows.map(({ v }) => [v.Name, v[FIRE]])).toEqual([['Newer', 'EI60'], ['B2', 'EI30']]);
  editor.undo();
  expect(buildTable(editor, [guid('b')]).rows[0].v).toMatchObject({ Name: 'B' });
});

test('columns are remembered by the search’s name', () => {
  // The number, the empty id and the entry that is no list are dropped.
  const memory = withColumns('{"Doors":["Name",3,""],"bad":1}', 'x'.repeat(90), ['Tag']);
  expect(memory).toEqual({ Doors: ['Name'], ['x'.repeat(80)]: ['Tag'] });
  expect(readColumns('nothing')).toEqual({});
});
