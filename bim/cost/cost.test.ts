/*
 * Checks the costs from single cents up to a whole plan written to IFC and read again. The first
 * tests build elements, rows and tasks by hand through four small helpers, so the expected sums
 * can be worked out on paper. The later ones open a sample building and change it through the
 * editor, to see what settings and files keep. The helpers assert that their input is valid, so a
 * mistyped date or row shows up as a failure in the test that uses it.
 */
import { describe, expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import * as IfcEngine from '../ifc/engine';
import { schemaFaults } from '../ifc/forms/schema-check';
import { parseDay } from '../planning/days';
import { matchTasks, type MatchedTask } from '../planning/matching';
import { readPlanIfc } from '../planning/plan-ifc';
import { newTask } from '../planning/tasks';
import { propertyIndex } from '../model/index/property-index';
import type { MeasuredElement } from '../quantities/measured/elements';
import { readElements } from '../quantities/measured/elements';
import { placeOpening } from '../walls/openings/opening-ops';
import { readWalls } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import { guid, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { calcCost, cashFlow, chapterParts, priceItems, valueAt } from './calc';
import { shareCents } from './money';
import { planFile } from './plan-file';
import { cleanPriceRow, fromTakeoff, priceCsv, type PriceRow, readPriceCsv, readPriceJson } from './prices';
import { costPlan, readCostSettings, setCostSettings } from './settings';
import { cleanTimeLine, priceTime, type TimeLine } from './time-lines';
import { compareVersions, makeVersion, readVersions, versionsJson } from './versions';

const day = (text: string) => parseDay(text)!;
/**
 * Goes through cleanPriceRow like real input, so a test may give classes or keywords as text and
 * leave out the rest. Without other values it is a row for brick by volume.
 */
const row = (given: Partial<Record<keyof PriceRow, unknown>>): PriceRow => cleanPriceRow({ id: 'x', match: ['brick'], unit: 'm3', ...given }).row!;
const element = (id: number, parts: MeasuredElement['parts'], more: Partial<MeasuredElement> = {}): MeasuredElement => ({ id, guid: `g${id}`, name: 'Wall', label: 'Wall', cls: 'IFCWALL', storey: '', parts, ...more });
/**
 * The keys are set directly, without matching; they equal the element ids as long as keyBase is 0.
 */
const task = (start: string, finish: string, keys: number[], more: Partial<MatchedTask> = {}): MatchedTask => ({ ...newTask({ name: start, start: day(start), finish: day(finish) }), keys, unmatched: [], ...more });

// Shares are whole cents that add up to the total, and what is left over goes to the earlier ones:
// 10 over three is 4, 3, 3. A weight of 0 gets nothing, and where all weights are 0 nothing is
// shared out.
test.each([
  [10, [1, 1, 1], [4, 3, 3]], [5, [1, 0, 1], [3, 0, 2]], [7, [0, 0], [0, 0]], [10_000, [1, 1, 1], [3334, 3333, 3333]], [1, [0.1, 0.1, 0.1], [1, 0, 0]],
])('%i cents over %j', (total, weights, shares) => expect(shareCents(total, weights)).toEqual(shares));

describe('parts of the model', () => {
  test.each([
    ['waste raises the material alone', { unit: 'm2', mat: 2, lab: 3, waste: 0.1 }, { area: 10 }, 5200],
    ['square feet', { unit: 'sf', mat: 1 }, { area: 9.290304 }, 10_000],
    ['weight by density', { unit: 'kg', mat: 1, density: 2000 }, { volume: 0.5 }, 100_000],
    ['pieces count one', { unit: 'item', mat: 4 }, {}, 400],
  ])('%s', (_, price, part, cents) => expect(priceItems([element(1, [{ material: 'Brick', ...part }])], [row(price)]).total).toBe(cents));

  test('the longest keyword prices a part, and what has no price or quantity is told', () => {
    // "Clay bricks, red" fits both a and b, and the longer keyword of b must win.
    const rows = [row({ id: 'a', mat: 1 }), row({ id: 'b', match: 'clay brick', mat: 2 }), row({ id: 'c', match: 'glass', unit: 'm2', classes: 'IFCWINDOW' })];
    // Fibreglass contains the keyword glass but not as a word of its own, and the pane of glass
    // sits in a wall while its row is for windows: neither may take row c. The last brick finds
    // row a but has no volume.
    const { lines, unpriced } = priceItems([element(1, [{ material: 'Clay bricks, red', volume: 1 }, { material: 'Fibreglass', volume: 1 }, { material: 'Glass', area: 1 }]), element(2, [{ material: 'Brick' }])], rows);
    expect(lines.map(({ price }) => price)).toEqual(['b']);
    expect(unpriced.map(({ material, why, need }) => [material, why, need])).toEqual([['Fibreglass', 'noprice', undefined], ['Glass', 'noprice', undefined], ['Brick', 'noqty', 'volume']]);
  });
});

describe('over time', () => {
  // At 1 per m³ the first costs 101 cents, an odd number on purpose, so that halving it shows the
  // rounding.
  const items = [element(1, [{ material: 'Brick', volume: 1.01 }]), element(2, [{ material: 'Brick', volume: 3 }])];

  test('an element that two tasks build is parted between them', () => {
    // Each task gets 50.5 cents, rounded to 51, which makes 102. No task builds element 2, so its
    // 300 stay unscheduled.
    const { scheduled, unscheduled, grand } = calcCost(items, [row({ mat: 1 })], [task('2026-01-05', '2026-01-06', [1]), task('2026-01-12', '2026-01-13', [1])]);
    expect([scheduled, unscheduled, grand]).toEqual([102, 300, 402]);
  });

  test('months add up to the whole, with what runs by time', () => {
    const time = [cleanTimeLine({ name: 'Crane', rate: 1000, per: 'month' }).row!];
    // 4.01 m³ at 100 are 40100 cents over 31 days, 17 of them in January.
    const { months, grand, timeTotal } = calcCost(items, [row({ mat: 100 })], [task('2026-01-15', '2026-02-14', [1, 2])], { time });
    // A monthly rate is parted by the days of the month it falls in: 17 of 31 in January and 14 of
    // 28 in February.
    expect(timeTotal).toBe(Math.round(((17 / 31 + 14 / 28) * 1000) * 100));
    // 40100 over 31 days is 1293 a day with 17 cents left, which go to the first 17 days. January
    // so gets 17 × 1294 = 21998 and February 14 × 1293 = 18102.
    expect(months.map(({ month, model }) => [month, model])).toEqual([['2026-01', 21998], ['2026-02', 18102]]);
    expect(months.at(-1)!.sum).toBe(grand);
  });

  // Monday 5 to Wednesday 14 January is ten days, eight of them workdays. A weekly 7 is 1 a day. A
  // line that names a missing task reports it but still runs over the task that was found; one
  // whose stage has no tasks costs 0.
  test.each([
    [{ per: 'week', rate: 7 }, 1000, ''],
    [{ per: 'workday', rate: 1 }, 800, ''],
    [{ per: 'day', rate: 1, tasks: ['2026-01-05', 'Roof'] }, 1000, 'missing'],
    [{ per: 'day', rate: 1, stage: 'Roof' }, 0, 'notasks'],
  ])('a line of %j over ten days', (given, cents, problem) => {
    const [line] = priceTime([cleanTimeLine({ name: 'Site', ...given }).row as TimeLine], [task('2026-01-05', '2026-01-14', [])]);
    expect([line.cents, line.problem, line.days.reduce((sum, each) => sum + each.cents, 0)]).toEqual([cents, problem, cents]);
  });

  test('weeks begin on Monday, and a task counts as built the day after its last', () => {
    const tasks = [{ start: day('2026-01-07'), finish: day('2026-01-13'), cents: 700 }];
    // 100 cents a day: Wednesday to Sunday make 500, Monday and Tuesday 200. The label is the
    // Monday, while from is the first day that has a cost.
    expect(cashFlow(tasks, { per: 'week' }).points.map(({ label, from, cents }) => [label, from, cents])).toEqual([['2026-01-05', day('2026-01-07'), 500], ['2026-01-12', day('2026-01-12'), 200]]);
    // On the last day everything is planned to be spent, yet the task still counts as running.
    expect(valueAt(tasks, day('2026-01-13'), 'even')).toEqual({ planned: 700, built: 0, running: 700, remaining: 0 });
    expect(valueAt(tasks, day('2026-01-14'), 'even').built).toBe(700);
  });
});

test.each([
  ['Masonry', '', 'Masonry', []], ['Masonry walls', 'Masonry', 'walls', ['Masonry']], ['B12', 'B12', '', ['B12']], ['1.2.3.4 Steel', '', '1.2.3.4 Steel', []],
  ['03.20-10  Formwork', '03.20-10', 'Formwork', ['03', '03.20', '03.20-10']],
])('the chapter of %s', (text, code, title, levels) => expect(chapterParts(text)).toEqual({ code, title, levels }));

describe('price tables', () => {
  // Values that are hard on a CSV: two keywords in one field, a chapter that begins with an equals
  // sign, a name with a comma and quotes.
  const rows = [row({ id: 'b1', match: 'clay brick|brick', classes: 'IfcWall', density: 1800, mat: 12.5, lab: 7, waste: 0.05, chapter: '=04 Masonry', name: 'Brick, "red"' }), row({ id: 'b2', match: 'door', unit: 'item' })];

  test('a table reads back as it was written', () => {
    expect(readPriceCsv(priceCsv(rows))).toEqual({ rows, errors: [], currency: '' });
    expect(readPriceCsv('Unit, MATCH ,ID\nm2,brick,b\nm2,stone,b\nm9,x,c\n')).toMatchObject({ rows: [{ id: 'b', match: ['brick'] }], errors: [{ line: 3, code: 'duplicate' }, { line: 4, code: 'unit' }] });
    expect([readPriceCsv('id,match\n1,2').errors, readPriceJson('{}').errors, readPriceJson('{').errors].map(([{ code }]) => code)).toEqual(['header', 'format', 'json']);
  });

  test('rates of a take-off', () => {
    // The rates of this format are in ten-thousandths: 25,000 becomes 2.5 and a waste of 500
    // becomes 0.05. Two items of the same name must get different ids, hence brick-2, and an item
    // without a name is reported under its key.
    const { rows: read, skipped } = fromTakeoff(JSON.stringify({ items: { a: { name: 'Brick', type: 'area', mat: 25_000, waste: 500 }, b: { name: 'Brick', type: 'count', lab: 10_000 }, c: { type: 'volume', mat: 1 } } }));
    expect(read.map(({ id, unit, mat, lab, waste }) => [id, unit, mat, lab, waste])).toEqual([['brick', 'sf', 2.5, 0, 0.05], ['brick-2', 'item', 0, 1, 0]]);
    expect(skipped).toEqual([{ name: 'c', code: 'norate' }]);
  });
});

test('versions are compared month by month, never across currencies', () => {
  const result = { months: [{ month: '2026-01', model: 100, time: 0, cents: 100, sum: 100 }], unscheduled: 5, grand: 105 };
  const first = makeVersion(result, { name: 'A', currency: 'EUR', taken: [] });
  // The id follows the highest one taken, v3, and not the number of versions, so an id in use
  // isn't given out again.
  const second = makeVersion({ ...result, months: [], grand: 5 }, { name: 'B', currency: 'EUR', taken: [first, { ...first, id: 'v3' }] });
  expect(second.id).toBe('v4');
  // A month that only the earlier version has stays in the table with 0 against 100. The row
  // without a month holds what is unscheduled.
  expect(compareVersions(first, second)).toEqual({ rows: [{ month: '2026-01', cents: 0, before: 100, diff: -100 }, { month: '', cents: 5, before: 5, diff: 0 }, { month: 'total', cents: 5, before: 105, diff: -100 }] });
  // Amounts in two currencies can't be subtracted, so the result names the currencies and has no
  // rows.
  expect(compareVersions(first, { ...second, currency: 'CHF' })).toEqual({ from: 'EUR', to: 'CHF' });
  expect(readVersions(versionsJson([first, second], 'v4'))).toEqual({ list: [first, second], baseline: 'v4' });
  expect(() => versionsJson([first, first])).toThrow('cost5d.err.duplicate');
});

test('settings that can not be read are never written over', async () => {
  const { editor, w } = await openBuilding([0]);
  const [project] = w().index.ofType('IFCPROJECT');
  // The table's JSON breaks off in the middle, while the currency beside it is sound.
  w().run((run) => void run.upsertPset(project, 'Orvane_Cost', [['Table', 'IFCTEXT', '{"rows":'], ['Currency', 'IFCLABEL', 'CHF']]));
  expect(readCostSettings(w())).toMatchObject({ rows: [], currency: 'CHF' });
  // Reading gave an empty table, and saving new rows over it would destroy what may still be
  // recovered. The currency is stored apart and can be changed all the same.
  expect(() => editor.modelChange(setCostSettings({ rows: [row({})] }))).toThrow('cost5d.err.damaged');
  editor.modelChange(setCostSettings({ currency: 'USD' }));
  expect(readCostSettings(w()).currency).toBe('USD');
});

test.each(['IFC2X3', 'IFC4', 'IFC4X3_ADD2'])('a plan in %s comes to the same totals when it is opened again', async (schema) => {
  const { editor, w } = await openBuilding([0, 3000], { schema });
  editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', topLevel: guid('level1'), segs: [{ a: [0, 0], b: [5000, 0] }, { a: [5000, 0], b: [5000, 4000] }] }));
  const walls = readWalls(w());
  editor.modelChange(placeOpening({ wall: walls[0].guid, typeKey: 'window-fixed', offset: 1000, width: 1000, height: 1200, sill: 900 }));
  const rows = [row({ id: 'wall', match: 'brick', unit: 'm2', mat: 80, lab: 33.33 }), row({ id: 'window', match: 'window', unit: 'item', mat: 399.99 })];
  const time = [cleanTimeLine({ name: 'Crane', rate: 500, per: 'week', stage: 'Shell' }).row!];

  // Matches and prices a model from its file alone, so that the original and the opened copy take
  // exactly the same path. The keyBase of 1000 must be the same for matching and pricing; a base
  // other than 0 also shows where it was forgotten.
  const priceOf = (from: ModelWriter, prices: readonly PriceRow[], lines: readonly TimeLine[], tasks: Parameters<typeof matchTasks>[1]) => {
    const { api, mid } = from;
    const model = { modelID: mid, keyBase: 1000, storeys: [], storeyOf: new Map(), batches: [], classOf: new Map(), types: [] };
    const matched = matchTasks(propertyIndex(null, api, mid, model), tasks);
    return { matched, result: calcCost(readElements({ api, mid }), prices, matched, { keyBase: 1000, time: lines, fixed: costPlan(from).fixed }) };
  };
  const link = (value: string) => [{ field: 'GlobalId', value }];
  // The tasks run from 26 January to 13 February, which makes two months, and the crane follows
  // the first alone, as it asks for the stage Shell.
  const { matched, result } = priceOf(w(), rows, time, [
    newTask({ uid: '1', name: 'First', start: day('2026-01-26'), finish: day('2026-02-06'), stage: 'Shell', package: 'Walls', rows: link(walls[0].guid) }),
    newTask({ uid: '2', name: 'Second', start: day('2026-02-09'), finish: day('2026-02-13'), package: 'Walls', rows: link(walls[1].guid), preds: [{ uid: '1', type: 'FS', lag: 2 }] }),
  ]);
  expect(result.months).toHaveLength(2);
  const before = savedText(w());
  // The plan is written into the saved bytes of the model and not into the open one. guidOf takes
  // the 1000 off again to get from a key to the element.
  const { bytes, costItems, tasks } = planFile(IfcEngine, editor.api, editor.api.file(editor.mid!).save(), { result, rows, time, tasks: matched, guidOf: (key) => w().guidOf(key - 1000)!, currency: 'CHF' });
  // The open model's text must be the same as before the export.
  expect([costItems, tasks, savedText(w())]).toEqual([4, 2, before]);

  const mid = editor.api.OpenModel(bytes);
  const copy = new ModelWriter(IfcEngine, editor.api, mid);
  expect(schemaFaults(copy.file).filter(({ text }) => !text.includes('OwnerHistory'))).toEqual([]); // the sample has none
  const plan = costPlan(copy);
  const file = readPlanIfc(editor.api, mid);
  expect(file.tasks.map(({ name, stage, package: pack, preds }) => [name, stage, pack, preds.length])).toEqual([['First', 'Shell', 'Walls', 0], ['Second', '', 'Walls', 1]]);
  expect([plan.shownIn, file.currency]).toEqual(['CHF', 'CHF']);
  // Prices, time lines and tasks all come from the copy here; nothing is carried over from the
  // first calculation.
  const again = priceOf(copy, plan.rows, plan.time, file.tasks).result;
  expect([again.grand, again.months]).toEqual([result.grand, result.months]);
  // and another program's prices: the items alone give the same
  const fixed = calcCost(readElements({ api: editor.api, mid }), [], [], { fixed: file.items });
  // The row list has to be empty, or the fixed prices would not count. No time lines are given, so
  // the model's total is compared and not the grand total.
  expect(fixed.total).toBe(result.total);
});
