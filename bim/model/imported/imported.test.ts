/*
 * Each test opens a small IFC text, the shared HOUSE with extra lines appended, and checks what
 * the readers of relations make of it. Element numbers such as #30, the host, and #43, the door in
 * it, come from HOUSE, so the appended lines start at #60 to keep clear of them. The merging tests
 * need no file and work on hand-made schedules.
 */
import { describe, expect, test } from 'vitest';
import { guid, HOUSE, openIfc } from '../../write/sample-model';
import { orvaneIds } from './own-elements';
import { areaUnitMm2, hostsOf, quantityIndex, typeNames } from './relations';
import { mergeSchedules, type Schedule } from '../../quantities/schedules';

/**
 * The set's number comes before its objects: defines(62, 60, 30, 43) writes relation #62, which
 * gives set #60 to #30 and #43.
 */
const defines = (id: number, set: number, ...objects: number[]) => `#${id}=IFCRELDEFINESBYPROPERTIES('${guid(`d${id}`)}',$,$,$,(${objects.map((each) => `#${each}`).join()}),#${set});`;
/**
 * The sets share property #50, since the search for own elements goes by a set's name alone.
 */
const pset = (id: number, name: string) => `#${id}=IFCPROPERTYSET('${guid(`s${id}`)}',$,'${name}',$,(#50));`;

test('what carries a set of the suite is its own, but for the doors of a dome', async () => {
  // #30 counts through the dome set because it is no door or window, #43 drops out as a door, and
  // #35 counts through its wall set.
  const { api, mid } = await openIfc([HOUSE, pset(60, 'Orvane_Dome'), pset(61, 'Orvane_Wall'), defines(62, 60, 30, 43), defines(63, 61, 35)].join('\n'));
  expect([...orvaneIds(api, mid)].sort()).toEqual([30, 35]);
  // A second set that isn't the dome's makes the same door an own element.
  const both = await openIfc([HOUSE, pset(60, 'Orvane_Dome'), pset(61, 'Orvane_Opening'), defines(62, 60, 43), defines(63, 61, 43)].join('\n'));
  expect([...orvaneIds(both.api, both.mid)]).toEqual([43]);
  // Orvane_Pin is one of the marks that any element may carry, so it proves nothing about who drew
  // #30.
  for (const text of [HOUSE, [HOUSE, pset(60, 'Orvane_Pin'), defines(62, 60, 30)].join('\n')]) {
    const foreign = await openIfc(text);
    expect(orvaneIds(foreign.api, foreign.mid).size).toBe(0);
  }
});

test.each([
  ['IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.)', 1e6],
  ['IFCSIUNIT(*,.AREAUNIT.,.CENTI.,.SQUARE_METRE.)', 100],
  ['IFCCONVERSIONBASEDUNIT($,.AREAUNIT.,\'SQUARE FOOT\',#90)', 92903.04],
  ['IFCCONVERSIONBASEDUNIT($,.AREAUNIT.,\'SQUARE FOOT\',#999)', 92903.04],
  // the factor counts square millimetres
  ['IFCCONVERSIONBASEDUNIT($,.AREAUNIT.,\'ARE\',#91)', 1e8],
  ['IFCSIUNIT(*,.VOLUMEUNIT.,$,.CUBIC_METRE.)', 1e6],
])('%s is %d mm²', async (unit, mm2) => {
  // Lines #90 to #93 are there for each case, but only the conversion units refer to them.
  // 0.09290304 m² times 1e6 gives 92903.04; the missing #999 leaves only the name to tell a foot.
  const { api, mid } = await openIfc(`${HOUSE.replace('IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.)', unit)}
#90=IFCMEASUREWITHUNIT(IFCAREAMEASURE(0.09290304),#92);
#91=IFCMEASUREWITHUNIT(IFCAREAMEASURE(100000000.),#93);
#92=IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.);
#93=IFCSIUNIT(*,.AREAUNIT.,.MILLI.,.SQUARE_METRE.);`);
  expect(areaUnitMm2(api, mid)).toBeCloseTo(mm2, 5);
});

test('quantities, types and hosts come from the relations', async () => {
  const { api, mid } = await openIfc(`${HOUSE}
#60=IFCQUANTITYAREA('NetArea',$,$,1.,$);
#61=IFCQUANTITYAREA('NetArea',$,$,2.,$);
#62=IFCQUANTITYLENGTH('Length',$,$,3.,$);
#63=IFCELEMENTQUANTITY('${guid('q1')}',$,'A',$,$,(#60,#61));
#64=IFCELEMENTQUANTITY('${guid('q2')}',$,'B',$,$,(#61,#62));
${defines(65, 63, 30)}
${defines(66, 64, 30)}
#67=IFCDOORTYPE('${guid('type')}',$,'Oak door',$,$,$,$,$,$,.DOOR.,.NOTDEFINED.,$,$);
#68=IFCRELDEFINESBYTYPE('${guid('typed')}',$,$,$,(#43),#67);`);
  // NetArea stays 1 although #61 states 2, both later in the same set and again in the second
  // relation. That relation still adds Length.
  expect({ ...quantityIndex(api, mid).get(30) }).toEqual({ NetArea: 1, Length: 3 });
  expect([...typeNames(api, mid)]).toEqual([[43, 'Oak door']]);
  // The door's host comes from HOUSE's own opening relations; nothing above adds one.
  expect([...hostsOf(api, mid)]).toEqual([[43, 30]]);
});

describe('merging', () => {
  const schedule = (rows: string[][], nums: number[][], total: string[]): Schedule => ({ title: 'S', head: [], rows, nums, ids: rows.map((_, at) => [at]), total });
  // A function, so that each call gives fresh objects to compare with after a merge.
  const drawn = () => ({
    doors: schedule([['D1'], ['D2'], ['D3']], [[], [], []], ['3']),
    walls: schedule([['W']], [[1, 10, 20, 30, 40]], []),
    rooms: schedule([['R']], [[7]], ['7']),
  });

  test('the file’s rows come below the drawn ones, and the totals take them in', () => {
    const before = drawn();
    const imported = { doors: schedule([['X'], ['Y']], [[], []], []), walls: schedule([['V']], [[2, 1, 1, NaN, 1]], []), rooms: schedule([], [], []) };
    const merged = mergeSchedules(before, imported, { t: (key, values) => (values ? `${key} ${values.n}` : key), fmtLen: (mm) => `${mm} mm`, fmtArea: (mm2) => `${mm2} mm²` })!;
    expect(merged.doors).toMatchObject({ imported: 2, total: ['model.sch.count 5'], rows: [['D1'], ['D2'], ['D3'], ['X'], ['Y']] });
    // The sums are 1+2, 10+1, 30 with NaN left out, 40+1 and 20+1: the third number of a row is
    // totalled last.
    expect(merged.walls!.total).toEqual(['model.sch.total', '', '3', '11 mm', '30 mm²', '41 mm²', '21 mm²']);
    expect(merged.rooms).toBe(before.rooms);
    // Merging must leave the drawn schedules as they were.
    expect(before).toEqual(drawn());
  });

  test('one side alone stays as it is', () => {
    const before = drawn();
    expect(mergeSchedules(before, null)).toBe(before);
    // Without drawn schedules there is nothing to merge into, even if the file has some.
    expect(mergeSchedules(null, before)).toBeNull();
  });
});
