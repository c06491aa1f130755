/*
 * Checks reading fire ratings into minutes, and turning filters into element keys. The ratings are
 * a plain table of texts and results, with no model behind them. The filters run on the small
 * model written out below, and the keys they expect are its line numbers, such as 10 for the front
 * door.
 */
import { expect, test } from 'vitest';
import { openSample } from '../../model/index/sample';
import { filterRules, findKeys, parseFireRating } from './find-tools';
import { propertyIndex } from '../../model/index/property-index';

test.each([
  ['2 hours', 120], ['1,5 h', 90], ['90 min', 90], ['90-minute', 90], ['3/4 hr', 45], ['1 1/2 hr', 90], ['1 h 30 min', 90], ['2hr', 120], ['EI 60', 60], ['REI120', 120], ['EI2 30', 30], ['EI2-30', 30],
  ['R 90', 90], ['2', 120], ['1/2', 30], ['60', 60], ['0', 0], ['N/A', null], ['–', null], ['yes', null], ['Brick 90', null],
])('“%s” is %s minutes', (text, minutes) => {
  // Null stands for no rating, which is not the same as the 0 minutes of “0”.
  expect(parseFireRating(text)?.minutes ?? null).toBe(minutes);
});

/**
 * The back door is in no storey. Sets A and B share one property, but A belongs to the front door
 * and B to the wall, which tells a search by set from one by name alone.
 */
const DATA = `#1=IFCPROJECT('0000000000000000000001',$,'P',$,$,$,$,$,$);
#2=IFCBUILDINGSTOREY('0000000000000000000002',$,'One',$,$,$,$,$,.ELEMENT.,0.);
#3=IFCRELAGGREGATES('0000000000000000000003',$,$,$,#1,(#2));
#10=IFCDOOR('0000000000000000000010',$,'Front',$,$,$,$,$,$,$,$,$,$);
#11=IFCDOOR('0000000000000000000011',$,'Back',$,$,$,$,$,$,$,$,$,$);
#12=IFCWALL('0000000000000000000012',$,'Front wall',$,$,$,$,$,$);
#13=IFCRELCONTAINEDINSPATIALSTRUCTURE('0000000000000000000013',$,$,$,(#10,#12),#2);
#20=IFCPROPERTYSINGLEVALUE('FireRating',$,IFCLABEL('EI 30'),$);
#21=IFCPROPERTYSET('0000000000000000000021',$,'A',$,(#20));
#22=IFCPROPERTYSET('0000000000000000000022',$,'B',$,(#20));
#23=IFCRELDEFINESBYPROPERTIES('0000000000000000000023',$,$,$,(#10),#21);
#24=IFCRELDEFINESBYPROPERTIES('0000000000000000000024',$,$,$,(#12),#22);`;

test('filters find what fits all of them, or any', async () => {
  const { ifc, model } = await openSample(DATA);
  const index = propertyIndex(null, ifc.api, ifc.mid, model);
  const find = (filters: Parameters<typeof findKeys>[1]) => findKeys(index, filters);
  expect(find({ class: 'Door' })).toEqual([10, 11]);
  expect(find({ class: 'IfcDoor', storey: 'one' })).toEqual([10]);
  // The class gives 10 and 11, the storey 10 and 12; door 10 comes once.
  expect(find({ class: 'IfcDoor', storey: 'one', mode: 'any' })).toEqual([10, 11, 12]);
  expect(find({ property: { name: 'firerating', equals: 'EI 30' } })).toEqual([10, 12]); // in either set
  expect(find({ property: { name: 'FireRating', set: 'b' } })).toEqual([12]);
  expect(find({ property: { name: 'Unknown' } })).toEqual([]);
  // A mode alone is no filter, hence null, where a filter that fits nothing gives an empty list.
  expect([find({ mode: 'any' }), filterRules(index, {})]).toEqual([null, null]);
});
