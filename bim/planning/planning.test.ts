/*
 * Puts small plans through the planning functions and compares the results with literal days,
 * names and states. Tables, predecessor texts and MSPDI are written and read again, IFC text is
 * opened as a model in both schemas, and tasks are matched to elements through a bare object that
 * serves as the index. Days are whole numbers, one more being the next day, so dates go through
 * the day helper, while tests that need no calendar use plain numbers such as 10. That helper is
 * all the tests share.
 */
import { describe, expect, test } from 'vitest';
import { openIfc } from '../write/sample-model';
import { planDates } from './dates';
import { dayText, parseDay } from './days';
import { groupsOf, inGroup, matchTasks, statusAt } from './matching';
import { readMspdi, writeMspdi } from './mspdi';
import { readPlanIfc } from './plan-ifc';
import { progressAt, siteCsv } from './site';
import { newTask, parsePreds, predsText, readTasks, storeyTasks, writeTasks } from './tasks';

/**
 * The exclamation mark only quiets the type checker: a literal that is no valid day would pass on
 * undefined instead of failing here.
 */
const day = (text: string) => parseDay(text)!;

test('only days that a calendar has are days', () => {
  // 2024 is a leap year and 2023 is not, so 29 February passes only once. Spaces around a day are
  // allowed, but month and day need two digits.
  expect(['2024-02-29', ' 2026-09-22 ', '2023-02-29', '2024-2-9', '2024-13-01', ''].map((text) => parseDay(text) !== undefined)).toEqual([true, true, false, false, false, false]);
  expect(dayText(day('2010-09-22'))).toBe('2010-09-22');
});

describe('task tables', () => {
  test('lines of one task are joined, with and without a UID', () => {
    const { tasks, errors } = readTasks('\ufeffTask;Start;Finish;Field;Value\nWalls;2026-01-05;2026-01-09;Storey;"Level\n1"\nWalls;2026-01-05;2026-01-09;Storey;Level 2\nWalls;2026-02-02;2026-02-06;;\nRoof;2026-02-30;2026-03-01;;\n');
    // Rows join when name, start and finish agree. The Walls of February have other days and
    // become a second task, without rows because their Field is empty.
    expect(tasks.map(({ name, rows }) => [name, rows.map(({ value, line }) => [value, line])])).toEqual([['Walls', [['Level\n1', 2], ['Level 2', 4]]], ['Walls', []]]);
    // 30 February does not exist, so Roof is reported with its line in the text and left out of
    // the tasks.
    expect(errors).toEqual([{ line: 6, message: 'start', value: '2026-02-30', task: 'Roof' }]);
  });

  test('what is written reads back, also tasks without a UID and storeys that look like formulas', () => {
    const span = { start: day('2026-01-05'), finish: day('2026-01-09') };
    // Both tasks have the same name and days and no UID, which on reading would join them into
    // one. The leading =, - and + must also survive, as must the comma in the stage.
    const tasks = [
      newTask({ name: '=Walls', ...span, rows: [{ field: 'Storey', value: '-1' }, { field: 'Storey', value: '+1 north' }], needs: [{ name: 'Crane', n: 2 }] }),
      newTask({ name: '=Walls', ...span, preds: [{ uid: '7', type: 'SS', lag: -2 }, { uid: '8', type: 'FS', lag: 0 }], stage: 'A, B' }),
    ];
    const { tasks: read, errors } = readTasks(writeTasks(tasks));
    expect(errors).toEqual([]);
    // The rows read carry a line number, which is taken off before comparing. The tasks come back
    // with the UIDs 1 and 2, which keep them apart, while predecessors 7 and 8 stay as given
    // although no task here has those UIDs.
    expect(read.map(({ rows, ...task }) => ({ ...task, rows: rows.map(({ field, value }) => ({ field, value })) }))).toEqual(tasks.map((task, i) => ({ ...task, uid: String(i + 1) })));
  });

  test('predecessors are read as they are written', () => {
    // A missing type means FS, small letters are accepted, the d may be left out, and a lag of
    // zero is not written.
    expect(predsText(parsePreds('12; 14 ss -2d|3FF+1').preds)).toBe('12FS|14SS-2d|3FF+1d');
    expect(parsePreds('a b|:').bad).toEqual(['a b', ':']);
  });

  test('the first plan gives each storey a week', () => {
    // 5 January 2026 is a Monday. A storey without a name is skipped and uses up no week, so Upper
    // starts on the very next Monday.
    expect(storeyTasks(['Ground', '', 'Upper'], day('2026-01-05')).map(({ name, start, finish }) => [name, dayText(start), dayText(finish)])).toEqual([['Ground', '2026-01-05', '2026-01-09'], ['Upper', '2026-01-12', '2026-01-16']]);
  });
});

test('an element is built the day after the last of its tasks, and in progress between two of them', () => {
  // The names differ in case and in a space at the end, yet elements 1 and 2 must both match
  // Ground.
  const index = { keyBase: 100, fields: [{ id: 'storey', label: 'storey' }], values: () => new Map([[1, 'Ground'], [2, 'ground '], [3, 'Upper']]) };
  const task = (start: number, finish: number, value: string) => newTask({ name: value, start, finish, stage: 'Shell', package: value, rows: [{ field: 'Storey', value }, { field: 'Colour', value: 'red' }] });
  const tasks = matchTasks(index, [task(10, 12, 'GROUND'), task(20, 22, 'Ground'), task(11, 11, 'Upper')]);
  expect(tasks[0].unmatched).toMatchObject([{ field: 'Colour', unknownField: true }]);
  // Ground has tasks on days 10 to 12 and 20 to 22. On day 15 it is between them and still in
  // progress, on day 22 its last task is still running, and only day 23 finds it built. Upper has
  // just day 11, so it is built from day 12.
  expect([9, 10, 12, 15, 22, 23].map((at) => [...statusAt(tasks, at).values()].join())).toEqual([
    'waiting,waiting,waiting', 'progress,progress,waiting', 'progress,progress,built', 'progress,progress,built', 'progress,progress,built', 'built,built,built',
  ]);
  // Packages are told apart by case, unlike storeys. They come here by their start, 10, 11 and 20,
  // and not in the order of the list.
  expect(groupsOf(tasks).map(({ kind, name, tasks: n }) => [kind, name, n])).toEqual([['stage', 'Shell', 3], ['package', 'GROUND', 1], ['package', 'Upper', 1], ['package', 'Ground', 1]]);
  expect(inGroup(tasks, groupsOf(tasks)[2].key)).toHaveLength(1);
});

test('a plan is read from either form of IFC', async () => {
  // The double dollar marks the end of the wall's attributes, where the two schemas differ. Each
  // model below replaces it before opening.
  const common = `#1=IFCPROJECT('p',$,'P',$,$,$,$,$,$);\n#2=IFCWALL('w',$,'Wall',$,$,$,$,$$);`;
  // The scheduled start and finish are empty here: the task time has only an early start and a
  // duration, and the days must come from these.
  const late = await openIfc(`${common.replace('$$', '$,$')}
#10=IFCTASK('t0',$,'Shell',$,$,$,$,$,$,.F.,$,$,$);
#11=IFCTASKTIME($,$,$,$,'P3D',$,$,'2026-01-05T08:00:00',$,$,$,$,$,$,$,$,$,$,$,$);
#12=IFCTASK('t1',$,'Walls',$,$,'7',$,$,$,.F.,$,#11,$);
#13=IFCRELNESTS('r',$,$,$,#10,(#12));
#14=IFCRELASSIGNSTOPROCESS('s',$,$,$,(#2),$,#12,$);
#20=IFCCOSTVALUE($,$,IFCMONETARYMEASURE(2.),$,$,$,$,$,$,$);
#21=IFCCOSTVALUE($,$,IFCMONETARYMEASURE(3.),$,$,$,$,$,$,$);
#22=IFCCOSTVALUE($,$,$,$,$,$,$,$,.MULTIPLY.,(#20,#21));
#23=IFCCOSTITEM('c',$,'Bricks',$,$,$,$,(#22),$);
#24=IFCCOSTITEM('d',$,'Chapter',$,$,$,$,(#22),$);
#25=IFCRELNESTS('e',$,$,$,#24,(#23));
#26=IFCRELASSIGNSTOCONTROL('f',$,$,$,(#2),$,#23);
#27=IFCMONETARYUNIT('EUR');`);
  // Three days from 5 January end on the 7th, as the first day counts. Shell has no time of its
  // own and becomes the stage of Walls. The cost is 2 × 3 = 6, and Chapter, which holds Bricks, is
  // left out, or the same sum would be there twice.
  expect(readPlanIfc(late.api, late.mid)).toEqual({
    hasSchedule: true, currency: 'EUR', items: [{ id: 'c', name: 'Bricks', amount: 6, guids: ['w'] }],
    tasks: [newTask({ uid: '7', name: 'Walls', start: day('2026-01-05'), finish: day('2026-01-07'), stage: 'Shell', rows: [{ field: 'GlobalId', value: 'w' }] })],
  });
  // In IFC2X3 a date is an entity of day, month and year, the times hang on the task through a
  // relation, and the wall is the product to which the task is assigned.
  const early = await openIfc(`${common.replace(',$$', '')}
#10=IFCTASK('t1',$,'Walls',$,$,'7',$,$,.F.,$);
#11=IFCCALENDARDATE(5,1,2026);
#12=IFCCALENDARDATE(7,1,2026);
#13=IFCSCHEDULETIMECONTROL('k',$,$,$,$,$,$,$,#11,$,$,$,#12,$,$,$,$,$,$,$,$,$,$);
#14=IFCRELASSIGNSTASKS('s',$,$,$,(#10),$,$,#13);
#15=IFCRELASSIGNSTOPRODUCT('q',$,$,$,(#10),$,#2);
#20=IFCCOSTVALUE($,$,IFCMONETARYMEASURE(6.),$,$,$,'Total',$);
#23=IFCCOSTITEM('c',$,'Bricks',$,$);
#24=IFCRELASSOCIATESAPPLIEDVALUE('v',$,$,$,(#23),#20);`, 'IFC2X3');
  expect(readPlanIfc(early.api, early.mid)).toMatchObject({ tasks: [{ name: 'Walls', start: day('2026-01-05'), finish: day('2026-01-07'), rows: [{ value: 'w' }] }], items: [{ amount: 6, guids: [] }] });
});

test('days follow from what tasks wait for, over weekends', () => {
  const task = (uid: string, start: string, finish: string, preds = '') => newTask({ uid, name: uid, start: day(start), finish: day(finish), preds: parsePreds(preds).preds });
  // Task b has three working days, Thursday to Monday. Waiting for a, which ends on Friday the
  // 9th, it moves to Monday the 12th and ends on the 14th. Task d starts one day after a does, on
  // the 9th.
  const planned = planDates([task('a', '2026-01-08', '2026-01-09'), task('b', '2026-01-08', '2026-01-12', 'aFS'), task('c', '2026-01-12', '2026-01-12'), task('d', '2026-01-01', '2026-01-01', 'aSS+1d')])!;
  expect(planned.tasks.map(({ start, finish }) => [dayText(start), dayText(finish)])).toEqual([
    ['2026-01-08', '2026-01-09'], ['2026-01-12', '2026-01-14'], ['2026-01-12', '2026-01-12'], ['2026-01-09', '2026-01-09'],
  ]);
  // The plan ends with b, and b waits for a, so a delay of either moves the end. Tasks c and d end
  // earlier and have room.
  expect([...planned.critical]).toEqual(['a', 'b']);
  // Two tasks that wait for each other have no possible order, and the answer is null instead of a
  // plan.
  expect(planDates([task('a', '2026-01-08', '2026-01-09', 'b'), task('b', '2026-01-08', '2026-01-09', 'a')])).toBeNull();
});

test('the site is behind or ahead by the share of a task that stands', () => {
  // Four elements over the eight days 10 to 17 make two days of work for each.
  const [wall] = matchTasks({ keyBase: 0, fields: [], values: () => new Map([[1, 'a'], [2, 'a'], [3, 'a'], [4, 'a']]) }, [newTask({ name: 'W', start: 10, finish: 17, rows: [{ field: 'Name', value: 'a' }] })]);
  const at = (now: number, built: number) => progressAt([wall], now, (key) => key <= built)[0];
  // Two of four elements are worth four days, so the work stands as planned at the end of day 13.
  // On day 15 that is 2 behind, on day 11 it is 2 ahead, and on day 20 it is 7 behind. Before the
  // start, and once everything stands, there is no difference.
  expect([at(13, 2), at(15, 2), at(11, 2), at(20, 2), at(9, 0), at(20, 4)].map(({ flag, days }) => [flag, days])).toEqual([['', 0], ['behind', 2], ['ahead', 2], ['behind', 7], ['', 0], ['', 0]]);
  const plan = (start: string) => ({ name: 'W', start: day(start), finish: day(start) });
  // Both tasks are called W, so they are paired with the second list in their order. The single
  // progress goes to the first, with days behind as a negative number, and leaves the second row's
  // last cells empty.
  expect(siteCsv([plan('2026-01-05'), plan('2026-01-06')], [plan('2026-01-01'), plan('2026-01-02')], [at(15, 2)]).split('\r\n').slice(1, 3)).toEqual(['W,2026-01-05,2026-01-05,2026-01-01,2026-01-01,started,-2', 'W,2026-01-06,2026-01-06,2026-01-02,2026-01-02,,']);
});

test('a plan for planning programs reads back with its stages and links', () => {
  const span = { start: day('2026-01-05'), finish: day('2026-01-09') };
  const tasks = [newTask({ uid: '7', name: 'A & B', ...span, stage: 'Shell', package: 'Walls' }), newTask({ uid: '9', name: 'Roof', ...span, stage: 'Shell', preds: [{ uid: '7', type: 'SS', lag: 2 }] })];
  // UIDs are numbered anew from 1, and the link must follow: what pointed to 7 now points to 1.
  expect(readMspdi(writeMspdi(tasks)).tasks).toEqual([{ ...tasks[0], uid: '1' }, { ...tasks[1], uid: '2', preds: [{ uid: '1', type: 'SS', lag: 2 }] }]);
});
