/*
 * Opens small IFC models written as text and checks what the receipt makes of them. The sample
 * house with the lines of `MORE` behind it is counted once, and most tests read that one result,
 * so none of them may change it. Tests that need other walls or nested shapes open a model of
 * their own. Expected values are the numbers of the entities in the text, so renumbering a line
 * means changing the expectations too.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { guid, HOUSE } from '../../write/sample-model';
import { openSample, type SampleModel } from '../../model/index/sample';
import { bends, groupKey, layeredSet, type Receipt, receipt, receiptCsv, receiptText, representations, rowIds, wordKey } from './receipt';

/// Wall 30 of the house has an opening with door 43 in it. Each of these walls has a centre line.
const MORE = `
#60=IFCSHAPEREPRESENTATION(#3,'Axis','Curve2D',(#23));
#61=IFCCIRCLE(#10,5.);
#62=IFCTRIMMEDCURVE(#61,(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(1.)),.T.,.PARAMETER.);
#63=IFCCOMPOSITECURVESEGMENT(.CONTINUOUS.,.T.,#62);
#64=IFCCOMPOSITECURVE((#63),.F.);
#65=IFCSHAPEREPRESENTATION(#3,'Axis','Curve2D',(#64));
#66=IFCPRODUCTDEFINITIONSHAPE($,$,(#60,#26));
#67=IFCWALL('${guid('straight')}',$,'=Straight',$,$,#28,#66,$,$);
#68=IFCPRODUCTDEFINITIONSHAPE($,$,(#65,#26));
#69=IFCWALLSTANDARDCASE('${guid('curved')}',$,'Curved',$,$,#28,#68,$,$);
#70=IFCFACETEDBREP($);
#71=IFCSHAPEREPRESENTATION(#3,'Body','Brep',(#70));
#72=IFCPRODUCTDEFINITIONSHAPE($,$,(#60,#71));
#73=IFCWALL('${guid('brep')}',$,'Mesh',$,$,#28,#72,$,$);
#74=IFCWALLELEMENTEDCASE('${guid('parts')}',$,'Studs',$,$,#28,$,$,$);
#75=IFCRELAGGREGATES('${guid('studs')}',$,$,$,#74,(#76));
#76=IFCMEMBER('${guid('stud')}',$,'Stud',$,$,#28,$,$,$);
#77=IFCOPENINGELEMENT('${guid('niche')}',$,'Empty',$,$,#40,$,$,.OPENING.);
#78=IFCRELVOIDSELEMENT('${guid('cuts')}',$,$,$,#73,#77);
#79=IFCWINDOW('${guid('loose')}',$,'Leaning on a wall',$,$,$,$,$,1.,1.,.WINDOW.,.NOTDEFINED.,$);
#80=IFCMATERIALLAYER(#56,0.2,$,$,$,$,$);
#81=IFCMATERIALLAYERSET((#80),$,$);
#82=IFCWALLTYPE('${guid('type')}',$,'T',$,$,$,$,$,$,.STANDARD.);
#83=IFCRELDEFINESBYTYPE('${guid('typed')}',$,$,$,(#67,#69),#82);
#84=IFCRELASSOCIATESMATERIAL('${guid('layers')}',$,$,$,(#82),#81);
#85=IFCMATERIALLAYER(#56,0.,$,$,$,$,$);
#86=IFCMATERIALLAYERSET((#85),$,$);
#87=IFCRELASSOCIATESMATERIAL('${guid('thin')}',$,$,$,(#73),#86);
`;

let sample: SampleModel;
let found: Receipt;
// `sample` stays open beside `found`, because the test of curves and layers asks its file
// directly.
beforeAll(async () => {
  sample = await openSample(HOUSE + MORE);
  found = receipt(sample.ifc.api, sample.ifc.mid, sample.model);
});

test('walls are counted by what can be edited of them, and why not', () => {
  const { walls, foreign } = found;
  // 69 and 74 are of subtypes of the wall class and count as walls too.
  expect(walls.ids).toEqual([30, 35, 67, 69, 73, 74]);
  // 67 and 69 share the extruded body 26 and differ in their axis. 73 has a body of another form,
  // and 74 has no representation at all.
  expect(walls.groups).toEqual({ editable: [30, 35, 67, 69], shapeOnly: [73], noShape: [74] });
  // 74 is the whole in a relation to the member 76, hence "parts".
  expect(walls.why).toMatchObject({ notExtruded: [73], parts: [74] });
  // 67 and 69 get their layers through their type 82. Wall 73 has a layer set of its own, but its
  // one layer is 0 thick and doesn't count.
  expect([walls.layered, walls.curved, foreign]).toEqual([[67, 69], [69], true]);
});

test('openings select what fills them, or what they cut', () => {
  const { openings, doors, windows } = found;
  expect(openings.groups).toMatchObject({ filled: [41], empty: [77] });
  // Opening 41 is filled, so it shows door 43. Opening 77 has nothing in it and shows wall 73,
  // which it cuts.
  expect(openings.show).toMatchObject({ filled: [43], empty: [73] });
  // No relation places window 79 in an opening, so it is free whatever its name says.
  expect([doors.groups.inWall, windows.groups.free]).toEqual([[43], [79]]);
  // The last two ask for a word that every object inherits and for a part that doesn't exist; both
  // must give an empty list.
  expect(['walls.all', 'walls.curved', 'walls.parts', 'doors.hostNoShape', 'walls.constructor', 'roofs.all'].map((row) => rowIds(found, row).length)).toEqual([6, 1, 1, 0, 0, 0]);
});

test('a file of the suite’s own walls is not foreign', async () => {
  // The property set is tied to both walls of the house. With 2 own walls out of 2, nothing
  // foreign is left.
  const own = `#90=IFCPROPERTYSET('${guid('set')}',$,'Orvane_Wall',$,(#50));\n#91=IFCRELDEFINESBYPROPERTIES('${guid('own')}',$,$,$,(#30,#35),#90);`;
  const { ifc, model } = await openSample(`${HOUSE}\n${own}`);
  const { foreign, walls } = receipt(ifc.api, ifc.mid, model);
  expect([foreign, walls.groups.editable]).toEqual([false, [30, 35]]);
});

describe('shapes', () => {
  // Each turn takes three numbers from 200 on and points to the next turn; the last one points to
  // the body 26. Three turns use 200 to 208.
  const mapped = (times: number) =>
    Array.from({ length: times }, (_, at) => `#${200 + at * 3}=IFCSHAPEREPRESENTATION(#3,'Body','MappedRepresentation',(#${201 + at * 3}));
#${201 + at * 3}=IFCMAPPEDITEM(#${202 + at * 3},$);
#${202 + at * 3}=IFCREPRESENTATIONMAP(#10,#${at + 1 < times ? 203 + at * 3 : 26});`).join('\n');

  // Three maps are followed down to the solid 25, while a fourth makes the shape count as none.
  test.each([[3, [{ ident: 'Body', type: 'SweptSolid', items: [25] }]], [4, []]])('a shape mapped %d times over', async (times, expected) => {
    const { ifc } = await openSample(`${HOUSE}${mapped(times)}\n#300=IFCPRODUCTDEFINITIONSHAPE($,$,(#200));\n#301=IFCWALL('${guid('mapped')}',$,$,$,$,$,#300,$,$);`);
    expect(representations(ifc.api, ifc.mid, 301)).toEqual(expected);
  });

  test('curves and layers are looked for inside others', () => {
    const { api, mid } = sample.ifc;
    // The composite curve 64 bends only by way of its segment 63, the trimmed curve 62 and the
    // circle 61.
    expect([23, 61, 62, 64].map((curve) => bends(api, mid, curve))).toEqual([false, true, true, true]);
    expect([...layeredSet(api, mid, [67, 73, 30])]).toEqual([67]);
  });
});

test('as text and as table', () => {
  expect([wordKey('hostNoShape'), groupKey('wall', 'shapeOnly'), groupKey('door', undefined)]).toEqual(['host-no-shape', 'rcpt.w.shape-only', '']);
  const text = receiptText(found, (key) => key, { file: 'a.ifc' }).split('\n');
  // "leaning" and "compact" have no walls here and so no line.
  expect(text.slice(0, 8)).toEqual(['rcpt.title — a.ifc', '', 'rcpt.walls: 6', '  rcpt.w.editable: 4', '  rcpt.w.shape-only: 1', '    rcpt.why.not-extruded: 1', '  rcpt.w.no-shape: 1', '    rcpt.why.parts: 1']);
  expect(text.slice(-3)).toEqual(['', 'rcpt.note', '']);
  const rows = receiptCsv(found).split('\r\n');
  expect(rows[0]).toBe('rcpt.csv.id,rcpt.csv.guid,rcpt.csv.name,rcpt.csv.kind,rcpt.csv.group');
  // The name in the model is "=Straight". The apostrophe makes spreadsheets take it as text
  // instead of a formula.
  expect(rows).toContain(`#67,${guid('straight')},'=Straight,rcpt.kind.wall,rcpt.w.editable`);
  // 6 walls, 2 openings, a door and a window, then the head and the empty piece after the last
  // line break.
  expect(rows).toHaveLength(6 + 2 + 1 + 1 + 2);
});
