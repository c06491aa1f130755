/*
 * Holds small IFC models, written out as text, against IDS facets and a whole IDS document, and
 * compares the outcomes with fixed expectations. The first two tests open a file, wrap it in a
 * Model and put facets to it one at a time through facetMatch, with element 30 or 10 as the
 * subject. The last one reads an XML document with readIds and drives IdsChecker over the house
 * three times, with an edit before the third run. The checker has to be the same object
 * throughout, since the test is about what it remembers between runs.
 */
import { expect, test } from 'vitest';
import { runThrough } from '../../../base/slices';
import { readIds, type Facet } from '../../../formats/ids/ids';
import type { IdsValue } from '../../../formats/ids/values';
import { xsdPattern } from '../../../formats/ids/xsd-regex';
import * as IfcEngine from '../../ifc/engine';
import { op } from '../../write/operation';
import { guid, HOUSE, openIfc } from '../../write/sample-model';
import { Model } from './access';
import { facetMatch, IdsChecker } from './check';

const is = (simple: string): IdsValue => ({ simple });
/**
 * `more` is spread last, so a case can add a data type or a value and can also replace the default
 * cardinality, as asked('optional') does.
 */
const prop = (set: string, name: string, more: object = {}): Facet => ({ kind: 'property', propertySet: is(set), baseName: is(name), cardinality: 'required', ...more });

/// Metres for lengths, millimetres for areas' own unit; a wall (30) with most of what a facet may ask for, its type (70),
/// a fan of IFC2X3 kind and a loop of parts.
const DATA = `${HOUSE}
#70=IFCWALLTYPE('${guid('wallType')}',$,'T',$,$,(#71),$,$,$,.SOLIDWALL.);
#71=IFCPROPERTYSET('${guid('typeSet')}',$,'Pset_A',$,(#72,#73));
#72=IFCPROPERTYSINGLEVALUE('Load',$,IFCBOOLEAN(.T.),$);
#73=IFCPROPERTYSINGLEVALUE('Fire',$,IFCLABEL('EI30'),$);
#74=IFCRELDEFINESBYTYPE('${guid('byType')}',$,$,$,(#30),#70);
#75=IFCPROPERTYSET('${guid('ownSet')}',$,'Pset_A',$,(#76,#77,#78,#79,#80,#81));
#76=IFCPROPERTYSINGLEVALUE('Fire',$,IFCLABEL('EI60'),$);
#77=IFCPROPERTYSINGLEVALUE('Width',$,IFCPOSITIVELENGTHMEASURE(240.),#88);
#78=IFCPROPERTYSINGLEVALUE('Empty',$,IFCLABEL(''),$);
#79=IFCPROPERTYENUMERATEDVALUE('Kind',$,(IFCLABEL('x'),IFCLABEL('y')),$);
#80=IFCPROPERTYREFERENCEVALUE('Ref',$,$,#1);
#81=IFCPROPERTYSINGLEVALUE('Maybe',$,IFCLOGICAL(.U.),$);
#82=IFCRELDEFINESBYPROPERTIES('${guid('own')}',$,$,$,(#30),#75);
#83=IFCELEMENTQUANTITY('${guid('qto')}',$,'Qto_A',$,$,(#84));
#84=IFCQUANTITYLENGTH('Length',$,$,5.,$);
#85=IFCRELDEFINESBYPROPERTIES('${guid('qtoRel')}',$,$,$,(#30),#83);
#86=IFCCLASSIFICATION('csi','1998',$,'Uniformat',$,$,$);
#87=IFCCLASSIFICATIONREFERENCE($,'B20','Walls',#86,$,$);
#88=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#89=IFCCLASSIFICATIONREFERENCE($,'B2010','Outer walls',#87,$,$);
#90=IFCRELASSOCIATESCLASSIFICATION('${guid('code')}',$,$,$,(#70),#89);
#91=IFCMATERIAL('Brick',$,'masonry');
#92=IFCMATERIALLAYER(#91,0.1,$,'Core',$,$,$);
#93=IFCMATERIALLAYERSET((#92),'Outer',$);
#94=IFCMATERIALLAYERSETUSAGE(#93,.AXIS2.,.POSITIVE.,0.,$);
#95=IFCRELASSOCIATESMATERIAL('${guid('material')}',$,$,$,(#30),#94);
#96=IFCGROUP('${guid('groupA')}',$,'A',$,$);
#97=IFCGROUP('${guid('groupB')}',$,'B',$,'Load');
#98=IFCRELASSIGNSTOGROUP('${guid('inA')}',$,$,$,(#30,#97),$,#96);
#99=IFCRELASSIGNSTOGROUP('${guid('inB')}',$,$,$,(#30,#96),$,#97);`;

// Element 30 is the subject throughout. Its own Pset_A comes before that of its type: Fire reads
// EI60 and not the type's EI30, while Load, which its own set lacks, is still found on the type.
// The classification also reaches the wall through its type #70.
test('each facet with its restrictions and cardinalities', async () => {
  const { api, mid } = await openIfc(DATA);
  const model = new Model(api.file(mid));
  const pattern = (xsd: string): IdsValue => ({ patterns: [xsdPattern(xsd)] });
  const asked = (cardinality: 'optional' | 'prohibited') => ({ cardinality });
  const entity = (name: string, type?: string): Facet => ({ kind: 'entity', name: is(name), ...(type && { predefinedType: is(type) }), cardinality: 'required' });
  const attribute = (name: string, value?: IdsValue, cardinality: Facet['cardinality'] = 'required'): Facet => ({ kind: 'attribute', name: is(name), ...(value && { value }), cardinality });
  const code = (system?: string, value?: string, cardinality: Facet['cardinality'] = 'required'): Facet => ({ kind: 'classification', ...(system && { system: is(system) }), ...(value && { value: is(value) }), cardinality });
  const material = (value?: string, cardinality: Facet['cardinality'] = 'required'): Facet => ({ kind: 'material', ...(value && { value: is(value) }), cardinality });
  // Groups #96 and #97 hold each other as well as the wall, so a walk up the relations has to stop
  // at a group it has already met. The IFCZONE case expects both groups, each named once.
  const partOf = (relation?: string, name?: string, type?: string, cardinality: Facet['cardinality'] = 'required'): Facet => ({ kind: 'partOf', ...(relation && { relation }), ...(name && { entity: { name: is(name), ...(type && { predefinedType: is(type) }) } }), cardinality });
  // Each expectation is 'ok', or the failure code followed by what was found. Width is stored as
  // 240 millimetres and compared in metres, so 0.24 passes minInclusive 0.24 and fails
  // minExclusive 0.24. Code B20 passes because #89 (B2010) refers up to #87 (B20). The set pattern
  // 'Pset_.*' is expected to give novalue where 'Pset_.' passes, so one matching set with the
  // property is not enough. A prohibited Fire of EI30 is fine for a wall that has EI60.
  const cases: [Facet, string][] = [
    [entity('IFCWALL'), 'ok'], [entity('IfcWall'), 'ok'], [entity('IFCELEMENT'), 'entity IFCWALL'], [entity('IFCWALL', 'SOLIDWALL'), 'ok'], [entity('IFCWALL', 'PARTITIONING'), 'predefined IFCWALL [SOLIDWALL]'],
    [attribute('Name'), 'ok'], [attribute('Name', pattern('[A-C]')), 'ok'], [attribute('Name', is('x')), 'value A'], [attribute('Nome'), 'invalid'], [attribute('Nome', undefined, 'optional'), 'ok'], [attribute('Description'), 'novalue'], [attribute('Name', undefined, 'prohibited'), 'prohibited A'],
    [prop('Pset_A', 'Fire'), 'ok'], [prop('Pset_A', 'Fire', { value: is('EI60') }), 'ok'], [prop('Pset_A', 'Fire', { value: is('EI30') }), 'value EI60'], [prop('Pset_A', 'Load', { value: is('true') }), 'ok'],
    [prop('Pset_A', 'Fire', { dataType: 'IFCTEXT' }), 'datatype IFCLABEL'], [prop('Pset_A', 'Empty'), 'novalue'], [prop('Pset_A', 'Empty', asked('optional')), 'ok'], [prop('Pset_A', 'None'), 'novalue'], [prop('Pset_B', 'None', asked('optional')), 'ok'],
    [prop('Pset_A', 'Fire', asked('prohibited')), 'prohibited Fire'], [prop('Pset_A', 'Fire', { ...asked('prohibited'), value: is('EI30') }), 'ok'], [prop('Pset_A', 'Kind', { value: is('y') }), 'ok'], [prop('Pset_A', 'Ref'), 'value Ref'], [prop('Pset_A', 'Maybe'), 'novalue'],
    [prop('Pset_A', 'Width', { dataType: 'IFCPOSITIVELENGTHMEASURE', value: { minInclusive: 0.24, maxExclusive: 0.25 } }), 'ok'], [prop('Pset_A', 'Width', { value: { minExclusive: 0.24 } }), 'value 0.24'], [prop('Qto_A', 'Length', { value: is('5') }), 'ok'],
    [{ ...prop('', 'Fire'), propertySet: pattern('Pset_.*') } as Facet, 'novalue'], [{ ...prop('', 'Fire'), propertySet: pattern('Pset_.') } as Facet, 'ok'],
    [code(), 'ok'], [code('Uniformat', 'B2010'), 'ok'], [code('Uniformat', 'B20'), 'ok'], [code('Uniformat', 'C'), 'value Uniformat B2010'], [code('DIN'), 'value Uniformat B2010'], [code(undefined, undefined, 'prohibited'), 'prohibited Uniformat B2010'],
    [material(), 'ok'], [material('Brick'), 'ok'], [material('masonry'), 'ok'], [material('Steel'), 'value Brick, Outer, Core, masonry'], [material('Steel', 'prohibited'), 'ok'],
    [partOf('IFCRELCONTAINEDINSPATIALSTRUCTURE'), 'ok'], [partOf(undefined, 'IFCPROJECT'), 'ok'], [partOf('IFCRELASSIGNSTOGROUP', 'IFCGROUP'), 'ok'], [partOf('IFCRELASSIGNSTOGROUP', 'IFCZONE'), 'entity IFCGROUP, IFCGROUP'], [partOf('IFCRELNESTS'), 'novalue'], [partOf('IFCRELNESTS', undefined, undefined, 'optional'), 'ok'], [partOf('IFCRELAGGREGATES IFCRELCONTAINEDINSPATIALSTRUCTURE', 'IFCSITE', undefined, 'prohibited'), 'ok'],
    [{ kind: 'odd' } as unknown as Facet, 'invalid'],
  ];
  for (const [facet, expected] of cases) {
    const outcome = facetMatch(model, 30, facet);
    // The facet stands on both sides so that a mismatch prints which case it was. filter(Boolean)
    // drops the empty string that join gives for an empty list: novalue with [] becomes 'novalue'
    // without a trailing space, while value with ['A'] becomes 'value A'.
    expect([facet, outcome.ok ? 'ok' : [outcome.code, outcome.found.join(', ')].filter(Boolean).join(' ')]).toEqual([facet, expected]);
  }
});

test('in IFC2X3 the type tells which class of today an element is; temperatures and derived units come into SI', async () => {
  const { api, mid } = await openIfc(`
#1=IFCPROJECT('${guid('project')}',$,'P',$,$,$,$,$,#2);
#2=IFCUNITASSIGNMENT((#3,#4,#5));
#3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#4=IFCSIUNIT(*,.THERMODYNAMICTEMPERATUREUNIT.,$,.DEGREE_CELSIUS.);
#5=IFCDERIVEDUNIT((#6,#7),.LINEARVELOCITYUNIT.,$);
#6=IFCDERIVEDUNITELEMENT(#3,1);
#7=IFCDERIVEDUNITELEMENT(#8,-1);
#8=IFCSIUNIT(*,.TIMEUNIT.,$,.SECOND.);
#10=IFCFLOWMOVINGDEVICE('${guid('fan')}',$,'F',$,$,$,$,$);
#11=IFCFANTYPE('${guid('fanType')}',$,'F',$,$,$,$,$,$,.PROPELLORAXIAL.);
#12=IFCRELDEFINESBYTYPE('${guid('rel')}',$,$,$,(#10),#11);`, 'IFC2X3');
  const model = new Model(api.file(mid));
  // Element 10 is an IFCFLOWMOVINGDEVICE in the file. Its type #11, an IFCFANTYPE, makes it count
  // as IFCFAN and also supplies the predefined type, so the failing outcome names IFCFAN and not
  // the class in the file.
  const entity = (type: string) => facetMatch(model, 10, { kind: 'entity', name: is('IFCFAN'), predefinedType: is(type), cardinality: 'required' });
  expect([entity('PROPELLORAXIAL'), entity('VANEAXIAL')]).toEqual([{ ok: true }, { ok: false, code: 'predefined', found: ['IFCFAN [PROPELLORAXIAL]'] }]);
  // 20 °C becomes 20 + 273.15 = 293.15. The velocity unit is millimetre to the power 1 times
  // second to the power -1, so 20 becomes 20 × 0.001 = 0.02. No area unit is assigned, and the
  // millimetres of the length unit are not squared to make one: 20 stays 20, as does the ratio.
  expect(['IFCTHERMODYNAMICTEMPERATUREMEASURE', 'IFCLINEARVELOCITYMEASURE', 'IFCAREAMEASURE', 'IFCRATIOMEASURE'].map((type) => model.toSI(20, type))).toEqual([293.15, 0.02, 20, 20]);
});

/**
 * Each specification ends differently: the walls lack the property, no roof exists although one is
 * required by default, maxOccurs 0 makes a door itself the failure, and the last one is for
 * another schema and is skipped.
 */
const ASKS = `<ids><info><title>T</title></info><specifications>
<specification name="Walls" ifcVersion="IFC4"><applicability><entity><name><simpleValue>IFCWALL</simpleValue></name></entity></applicability>
<requirements><property><propertySet><simpleValue>Pset_WallCommon</simpleValue></propertySet><baseName><simpleValue>AcousticRating</simpleValue></baseName></property></requirements></specification>
<specification name="Roofs" ifcVersion="IFC4"><applicability><entity><name><simpleValue>IFCROOF</simpleValue></name></entity></applicability></specification>
<specification name="No doors" ifcVersion="IFC4"><applicability minOccurs="0" maxOccurs="0"><entity><name><simpleValue>IFCDOOR</simpleValue></name></entity></applicability></specification>
<specification name="Later" ifcVersion="IFC4X3_ADD2"><applicability><entity><name><simpleValue>IFCWALL</simpleValue></name></entity></applicability></specification>
</specifications></ids>`;

test('a document is checked, and after an edit only what changed is looked at again', async () => {
  const { api, mid } = await openIfc(HOUSE);
  const checker = new IdsChecker(api.file(mid), readIds(ASKS));
  // runThrough takes the checker's generator to its end in one go, and judged is read after that.
  // It counts for the latest run alone, which is why 3 can be followed by 0.
  const run = () => {
    const { specs, counts } = runThrough(checker.run());
    return [specs.map(({ status, applicable, failures }) => `${status} ${applicable} ${failures.length}`).join(', '), counts.pass, checker.judged];
  };
  // The 3 judgements are two walls and one door. The second run, with no edit in between, must
  // give the same answers with nothing judged again.
  expect(run()).toEqual(['fail 2 2, fail 0 0, fail 1 1, skipped 0 0', 0, 3]);
  expect(run()).toEqual(['fail 2 2, fail 0 0, fail 1 1, skipped 0 0', 0, 0]);
  const editor = { W: IfcEngine, api, mid };
  // The operation goes straight to the engine and nothing here tells the checker of it, so the
  // next run has to notice the change by itself.
  op((w) => {
    w.upsertPset(30, 'Pset_WallCommon', [['AcousticRating', 'IFCLABEL', '52 dB']]);
  })(editor);
  const [said, , judged] = run();
  expect(said).toBe('fail 2 1, fail 0 0, fail 1 1, skipped 0 0');
  // An upper bound, not an exact count: wall 30 has to be judged again, and one more element may
  // be. The other wall still lacks the property, which leaves 1 failure of 2.
  expect(judged).toBeLessThanOrEqual(2);
});
