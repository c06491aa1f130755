/*
 * Checks the classification codes of elements and the counts of a round trip on small models
 * written as IFC text. The first test adds chains of references to the sample house and reads them
 * through the index and for one element. The second indexes the house twice, once with edited
 * text, and compares the two without saving anything. The last gives the CSV writer a row made by
 * hand.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE, openIfc } from '../../write/sample-model';
import { propertyIndex } from '../../model/index/property-index';
import { openSample } from '../../model/index/sample';
import { classificationIndex, classificationsOf } from '../../model/classification';
import { roundTrip, roundTripCsv } from './round-trip';

/**
 * relate(70, 62, 30, 35) writes line #70, which ties elements #30 and #35 to source #62.
 */
const relate = (id: number, source: number, ...objects: number[]) => `#${id}=IFCRELASSOCIATESCLASSIFICATION('${guid(`rel${id}`)}',$,$,$,(${objects.map((object) => `#${object}`).join()}),#${source});`;

test('codes come with the system at the end of their sources', async () => {
  // Lines #100 to #111 each point to the next, and #112 points back to #100. From #113 the walk
  // stops at #108, hence "Source 8" below.
  const chain = Array.from({ length: 12 }, (_, at) => `#${100 + at}=IFCCLASSIFICATIONREFERENCE($,$,'Source ${at}',#${101 + at},$,$);`).join('\n');
  const { api, mid } = await openIfc(`${HOUSE}
#60=IFCCLASSIFICATION('Omniclass',$,$,$,$,$,$);
#61=IFCCLASSIFICATIONREFERENCE($,'21-02',$,#60,$,$);
#62=IFCCLASSIFICATIONREFERENCE($,'21-02 10','Exterior walls',#61,$,$);
#63=IFCCLASSIFICATION($,$,$,'Own system',$,$,$);
${chain}
#112=IFCCLASSIFICATIONREFERENCE($,$,'Last',#100,$,$);
#113=IFCCLASSIFICATIONREFERENCE($,'X',$,#100,$,$);
${[relate(70, 62, 30, 35), relate(71, 63, 30), relate(72, 113, 43), relate(73, 999, 30)].join('\n')}`);
  // Relation #73 names a source that is not in the file, and element 30 gets nothing from it.
  const index = classificationIndex(api, mid);
  const walls = { system: 'Omniclass', code: '21-02 10', name: 'Exterior walls' };
  expect([...index]).toEqual([
    [30, [walls, { system: 'Own system', code: '', name: '' }]],
    [35, [walls]],
    // a circle of references ends
    [43, [{ system: 'Source 8', code: 'X', name: '' }]],
  ]);
  // The lookup for one element must agree with the index of all.
  expect(classificationsOf(api.file(mid), 30)).toEqual(index.get(30));
});

test('values that were kept, changed, lost and added are counted for each property', async () => {
  const open = async (text: string) => {
    const { ifc, model } = await openSample(text);
    return propertyIndex(IfcEngine, ifc.api, ifc.mid, model);
  };
  const before = await open(HOUSE);
  // One rating is changed, one property is renamed, and wallB gets another GlobalId, which leaves
  // it without a partner.
  const after = await open(
    HOUSE.replace("IFCLABEL('F30')", "IFCLABEL('F90')")
      .replace("#52=IFCPROPERTYSINGLEVALUE('Width'", "#52=IFCPROPERTYSINGLEVALUE('Thickness'")
      .replace(`'${guid('wallB')}'`, `'${guid('other')}'`),
  );
  const { props } = roundTrip(before, after);
  const row = (label: string) => props.find((each) => (each.label ?? each.field) === label);
  // One of the two ratings differs; the other is lost along with wallB.
  expect(row('FireRating')).toMatchObject({ group: 'Pset_WallCommon', before: 2, kept: 0, changed: 1, lost: 1, added: 0 });
  expect(row('Width')).toMatchObject({ before: 2, lost: 2 });
  // Only one is added, since elements found only in the second model are not counted.
  expect(row('Thickness')).toMatchObject({ before: 0, added: 1 });
  expect(row('name')).toMatchObject({ group: '', before: 3, kept: 2, lost: 1 });
});

test('every cell is guarded, numbers too', () => {
  // A leading = or minus sign gets an apostrophe, a semicolon gets quotes, and a plain 0 stays as
  // it is.
  const row = { group: '=A', label: 'a;b', before: -5, kept: 0, changed: 0, lost: 0, added: 0 };
  expect(roundTripCsv({ props: [row] }, ['Group', 'Name'])).toBe("\ufeffGroup,Name\r\n'=A,\"a;b\",'-5,0,0,0,0\r\n");
});
