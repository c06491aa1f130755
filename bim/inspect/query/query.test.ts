/*
 * Runs queries from text to rows against a small house written out as IFC, so the parser, the
 * model's context and the run are tested together. One context is built at the start and shared by
 * the tests that read; those that change a project open their own. Tables of cases cover answers
 * and errors with their exact place, and smaller tests take on kinds, aggregates, word distance
 * and saved reports. The last ones check that the order of clauses has no effect and that several
 * models answer as one.
 */
import { describe, expect, test } from 'vitest';
import { Refusal } from '../../../base/refusal';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { IfcEditor } from '../../model/editor';
import { propertyIndex } from '../../model/index/property-index';
import { openSample } from '../../model/index/sample';
import { queryContext } from './context';
import { parse } from './parse';
import { cleanReports, MAX_REPORTS, readReports, saveReportsOp } from './reports';
import { aggregate, run } from './run';
import { together } from './together';
import { completions, kindOf, leven } from './words';

/// The house in millimetres with areas in square feet: a window in wall B, two rooms with areas, one bounded
/// by wall A, and a door that fills an opening of nothing.
const ROOMS = HOUSE.replace('.LENGTHUNIT.,$', '.LENGTHUNIT.,.MILLI.').replace("IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.)", "IFCCONVERSIONBASEDUNIT(#60,.AREAUNIT.,'SQUARE FOOT',#61)") + `
#60=IFCDIMENSIONALEXPONENTS(2,0,0,0,0,0,0);
#61=IFCMEASUREWITHUNIT(IFCAREAMEASURE(0.09290304),#62);
#62=IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.);
#63=IFCOPENINGELEMENT('${guid('opening2')}',$,'O2',$,$,#40,$,$,.OPENING.);
#64=IFCWINDOW('${guid('window')}',$,'W 10',$,$,#42,$,$,1200.,1500.,.WINDOW.,.NOTDEFINED.,$);
#65=IFCRELVOIDSELEMENT('${guid('voids2')}',$,$,$,#35,#63);
#66=IFCRELFILLSELEMENT('${guid('fills2')}',$,$,$,#63,#64);
#67=IFCOPENINGELEMENT('${guid('opening3')}',$,'O3',$,$,#40,$,$,.OPENING.);
#68=IFCDOOR('${guid('door2')}',$,'Loose',$,$,#42,$,$,2000.,800.,.DOOR.,.NOTDEFINED.,$);
#69=IFCRELFILLSELEMENT('${guid('fills3')}',$,$,$,#67,#68);
#70=IFCSPACE('${guid('kitchen')}',$,'R1',$,$,$,$,'Kitchen',.ELEMENT.,.INTERNAL.,$);
#71=IFCSPACE('${guid('bath')}',$,'R2',$,$,$,$,'Bath',.ELEMENT.,.INTERNAL.,$);
#72=IFCRELAGGREGATES('${guid('rooms')}',$,$,$,#12,(#70,#71));
#73=IFCQUANTITYAREA('NetFloorArea',$,$,100.,$);
#74=IFCELEMENTQUANTITY('${guid('quantities')}',$,'Qto_SpaceBaseQuantities',$,$,(#73));
#75=IFCRELDEFINESBYPROPERTIES('${guid('measures')}',$,$,$,(#70),#74);
#76=IFCRELSPACEBOUNDARY('${guid('bounds')}',$,$,$,#70,#30,$,.PHYSICAL.,.INTERNAL.);
#77=IFCRELCONTAINEDINSPATIALSTRUCTURE('${guid('contains2')}',$,$,$,(#64,#68),#12);
#78=IFCPROPERTYSINGLEVALUE('Width',$,IFCLENGTHMEASURE(240.),$);
#79=IFCPROPERTYSET('${guid('sizes')}',$,'Dimensions',$,(#78));
#80=IFCRELDEFINESBYPROPERTIES('${guid('sized')}',$,$,$,(#30),#79);`;

/**
 * Builds the index with spaces, which the cases about rooms rely on.
 */
async function open(data = ROOMS) {
  const { ifc, model } = await openSample(data);
  const context = queryContext(ifc.api, ifc.mid, propertyIndex(IfcEngine, ifc.api, ifc.mid, model, { spaces: true }));
  return { ifc, context };
}

const { context } = await open();
/**
 * Returns the error in place of the rows, so a case that fails unexpectedly shows its code in the
 * comparison.
 */
const rows = (query: string) => {
  const result = run(query, context);
  return result.ok ? result.rows : result.error;
};

// The house's own door D keeps its bare sizes of 0.9 and 2.1, which now count as millimetres. That
// is why `height >= 900mm` finds Loose with 2 m but not D with 0.0021 m, and why the heights of
// the doors add up to 2.0021. The area of 100 square feet comes out as 9.290304.
test.each([
  ['select name, wall.name from doors join walls on host', [['D', 'A']]],
  ['select name, width, wall.name from windows join walls on host', [['W 10', 1.5, 'B']]],
  ['select width from walls where name = A', [[0.24]]], // from a set of the program's own
  ['from walls join doors on contains select wall.name, door.name', [['A', 'D']]],
  ['select name, room.longname from walls join rooms on room', [['A', 'Kitchen']]],
  ['select name, wall2.name from walls join walls on level', [['A', 'B'], ['B', 'A']]],
  ['select longname, area from rooms order by longname desc', [['Kitchen', 9.290304], ['Bath', '']]],
  ['select name from elements where type is empty and material = BRICK', [['A'], ['B']]],
  ['select name from walls where not has FireRating or Pset_WallCommon.FireRating starts F3', [['A'], ['B']]],
  ['select name from doors where height >= 900mm', [['D'], ['Loose']].slice(1)],
  ['select name from elements where name contains "w 1"', [['W 10']]],
  ['select name from elements where level = Ground and (class = IfcDoor or class = IfcWindow) and name != D', [['W 10'], ['Loose']]],
  ['select class, count, sum height from elements group by class order by count desc, class', [['IfcDoor', 2, 2.0021], ['IfcWall', 2, 0], ['IfcWindow', 1, 1.2]]],
  ['select count from curtainwalls', [[0]]],
  ['select count(*), max(name) from doors', [[2, 'Loose']]],
  ['select name from elements order by name limit 2', [['A'], ['B']]],
  ['select "Pset_WallCommon.FireRating" from IfcWall limit 1', [['F30']]],
])('%s', (query, expected) => expect(rows(query)).toEqual(expected));

// The columns are: query, code, column, word and, where a near match exists, the candidates.
// Something missing at the end is reported behind the last visible character: `from walls where
// name = ` has 23 without its last blank, which makes column 24.
test.each([
  ['', 'nothing', 1, ''],
  ['selct name', 'clause', 1, 'selct', ['select']],
  ['select name from wals', 'kind', 18, 'wals', ['wall']],
  ['select name,\n from walls', 'name', 2, 'from'],
  ['from doors join walls on hosts', 'relation', 26, 'hosts', ['host', 'contains', 'level', 'type', 'room']],
  ['from walls where name', 'compare', 22, ''],
  ['from walls where name = ', 'value', 24, ''],
  ['from walls where name = "A', 'quote', 25, '"A'],
  ['from walls where (name = A', 'close', 27, ''],
  ['from walls limit 0', 'limit', 18, '0'],
  ['from walls from doors', 'again', 12, 'from'],
  ['select door.name from walls', 'qualifier', 8, 'door'],
  ['select FireRatin from walls', 'column', 8, 'FireRatin', ['FireRating']],
  ['select room.area from walls join rooms on room', 'column', 8, 'area', ['name', 'longname']],
  ['select name from walls order by count', 'group', 33, 'count'],
  ['select name # from walls', 'sign', 13, '#'],
])('%j fails with %s', (query, code, column, word, candidates?: string[]) => {
  expect(rows(query)).toEqual({ code, line: query.includes('\n') ? 2 : 1, column, word, ...(candidates && { candidates }) });
});

test('lengths and areas come in metres, with the elements behind each row', () => {
  const result = run('select class, avg width from doors group by class', context);
  // The widths are 0.0009 and 0.8 m, so the mean is 0.40045. A group's row carries the ids of both
  // doors.
  expect(result).toMatchObject({ columns: [{ label: 'class', unit: '' }, { label: 'avg width', unit: 'm' }], rows: [['IfcDoor', 0.40045]], ids: [[43, 68]], total: 1 });
  // `maxRows` cuts the rows that are returned but not the total. The `limit` option does lower the
  // total, here from the 4 of the query to 3.
  expect(run('from elements', context, { maxRows: 2 })).toMatchObject({ total: 5, rows: { length: 2 } });
  expect(run('from elements limit 4', context, { limit: 3 })).toMatchObject({ total: 3 });
});

// With 2000 walls on one level and no wall joined to itself, there would be 2000 × 1999 =
// 3,998,000 rows.
test('a join that multiplies beyond measure is refused, not run', () => {
  const ids = Array.from({ length: 2000 }, (_, at) => at + 1);
  const ix = { ids, fields: [], values: (field: string) => new Map(ids.map((id) => [id, field === 'cls' ? 'IfcWall' : 'Ground'])) };
  expect(run('from walls join walls on level', { ...context, ix })).toMatchObject({ ok: false, error: { code: 'many' } });
});

test.each([
  ['walls', 'wall'],
  ['Wall', 'wall'],
  ['PROXIES', 'proxy'],
  ['furniture', 'furnishing'],
  ['ifcwallstandardcase', 'ifcwallstandardcase'],
  ['glass', undefined],
])('%s is the kind %s', (word, kind) => expect(kindOf(word)?.word).toBe(kind));

describe('sums over a group', () => {
  // The place of a value serves as the element's id, and each value forms a row of its own in the
  // group.
  const over = (agg: string, ...values: (string | number | undefined)[]) => aggregate(agg, { side: 0, read: (id) => values[id] }, values.map((_, at) => [at]));
  // Empty and missing values are not counted. As soon as a number is among the values, `min`
  // passes over the texts. `avg` reads '2' as a number and skips 'x', so (1 + 2) / 2 = 1.5. The
  // last case is exact on purpose: plain addition gives 0.30000000000000004.
  test.each([
    ['count', [1, undefined, 'a', '', 2], 3],
    ['min', [10, 'A', 2], 2],
    ['min', ['B', 'A'], 'A'],
    ['max', ['B', 'A'], 'B'],
    ['avg', ['B', 'A'], ''],
    ['avg', [1, '2', 'x'], 1.5],
    ['sum', [0.1, 0.2], 0.3],
  ])('%s of %j', (agg, values, result) => expect(over(agg, ...values)).toBe(result));
});

test('what is offered while typing', () => {
  const { kinds, fields, words } = completions(context.ix);
  expect(kinds).toContain('curtainwalls');
  expect(kinds.at(-1)).toBe('elements');
  expect(fields).toContain('Pset_WallCommon.FireRating');
  expect(fields).not.toContain('storey');
  expect(words).toEqual(expect.arrayContaining(['select', 'group by', 'is', 'avg', 'host']));
  // Whatever is offered after `from` must also be understood there.
  for (const word of kinds) expect(kindOf(word)).not.toBeNull();
});

test.each([['', 'abc', 3], ['kitten', 'sitting', 3], ['a', 'a', 0]])('%s and %s are %d letters apart', (a, b, far) => expect(leven(a, b)).toBe(far));

describe('saved reports', () => {
  // Names are trimmed and line breaks turn into blanks. The entry "a" is dropped as a repeat of
  // "A", and entries without a text or of another type are left out. Blanks within quotes have to
  // survive, since they belong to the value compared.
  test.each([
    ['[{"name":" A ","text":"from\\nwalls"},{"name":"a","text":"x"},{"name":"B"},null,5]', [{ name: 'A', text: 'from walls' }]],
    ['{"reports":[{"name":"A","text":"x"}]}', [{ name: 'A', text: 'x' }]],
    ['{"a":1}', []],
    [[{ name: ' A\n B ', text: ' where tag = "a  b" ' }], [{ name: 'A B', text: 'where tag = "a  b"' }]],
    ['no list', []],
  ])('%s', (text, reports) => expect(cleanReports(text)).toEqual(reports));

  test('are kept in the project, as one step', async () => {
    const { ifc } = await open(HOUSE);
    const editor = new IfcEditor(IfcEngine, ifc);
    const read = () => readReports(new ModelWriter(null, ifc.api, ifc.mid));
    const list = [{ name: 'Doors', text: 'from doors' }];
    // The change returns the list it has stored, and a single undo has to take it away again.
    expect(editor.modelChange(saveReportsOp(list)).reports).toEqual(list);
    expect(read()).toEqual(list);
    editor.undo();
    expect(read()).toEqual([]);
    // A list that is too long is cut to the maximum rather than refused.
    expect(cleanReports(Array.from({ length: MAX_REPORTS + 5 }, (_, at) => ({ name: `${at}`, text: 'x' })))).toHaveLength(MAX_REPORTS);
  });

  // The model here is a lone wall with no IFCPROJECT, so there is nothing to keep the reports in.
  test('need a project', async () => {
    const { ifc } = await open("#1=IFCWALL('a',$,$,$,$,$,$,$,$);");
    expect(() => new IfcEditor(IfcEngine, ifc).modelChange(saveReportsOp([]))).toThrow(Refusal);
  });
});

test('a query reads the same however its clauses are ordered', () => {
  const [a, b] = ['select name from walls where name = A', 'from walls where name = A select name'].map(parse);
  // The text and the places in it differ between the two by nature, so they are left out before
  // comparing.
  const without = (parsed: typeof a) => JSON.stringify(parsed, (key, value) => (key === 'text' || key === 'at' ? undefined : value));
  expect(without(a)).toBe(without(b));
});

// The same house is given twice, the second time with its ids moved up by 1,000,000. Rows double,
// joins stay within their own model, and a sum runs over both: 2 × 9.290304 = 18.580608.
test('several models answer as one, each with its own elements behind the rows', () => {
  const both = together([{ context, keyBase: 0 }, { context, keyBase: 1_000_000 }]);
  const answer = (query: string) => {
    const result = run(query, both);
    return result.ok ? { rows: result.rows, ids: result.ids } : result.error;
  };
  const window = run('select name from windows', context);
  const [id] = window.ok ? window.ids[0] : [];
  expect(answer('select name, width, wall.name from windows join walls on host')).toMatchObject({ rows: [['W 10', 1.5, 'B'], ['W 10', 1.5, 'B']] });
  expect(answer('select name from windows')).toMatchObject({ ids: [[id], [1_000_000 + id]] });
  expect(answer('select sum area from rooms')).toMatchObject({ rows: [[18.580608]] });
  expect(answer('select name from walls where not has FireRating or Pset_WallCommon.FireRating starts F3')).toMatchObject({ rows: expect.objectContaining({ length: 2 * (rows('select name from walls where not has FireRating or Pset_WallCommon.FireRating starts F3') as unknown[]).length }) });
});
