/*
 * Runs small STEP files through the conversions and compares the DATA section that comes out
 * character for character, so spacing and the spelling of numbers count too. `text` wraps data
 * lines in a header, and `carried` converts them and demands a result without errors or schema
 * faults; the tables feed it pairs of before and after. The last tests go through
 * `exportInSchema`, `convertForSave` and `tidyForExport`, which add the choice of schema and the
 * tidying.
 */
import { describe, expect, it } from 'vitest';
import { IfcFile } from '../model';
import { choicesFor, convertForSave, convertIfc, exportInSchema } from './convert';
import { schemaFaults } from './schema-check';
import { tidyForExport } from './tidy';

const text = (schema: string, data: string) => `ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('${schema}'));\nENDSEC;\nDATA;\n${data}ENDSEC;\nEND-ISO-10303-21;\n`;
const bytes = (schema: string, data: string) => new TextEncoder().encode(text(schema, data));
/**
 * The header has an `ENDSEC;` of its own, so the text is cut at `DATA;` first. Data lines in a
 * test must not contain either word.
 */
const dataOf = (file: Uint8Array | string) => (typeof file === 'string' ? file : new TextDecoder().decode(file)).split('DATA;\n')[1].split('ENDSEC;')[0];

/// What becomes of the lines, in the given schema. Nothing in the result may be against it.
function carried(schema: string, target: string, data: string): string {
  const { converted, bytes: out, problems } = convertIfc(bytes(schema, data), target);
  // Warnings may pass, since an attribute can be lost or a count rounded in a good conversion.
  expect(problems.filter(({ severity }) => severity === 'error')).toEqual([]);
  expect(converted).toBe(true);
  expect(schemaFaults(new IfcFile(out))).toEqual([]);
  return dataOf(out);
}

describe('IFC2X3 to IFC4', () => {
  it('leaves alone what reads the same, and gives new attributes a place', () => {
    // The odd space and `1.E0` would not survive a rewritten line, so equality shows that the
    // lines were carried over untouched.
    const same = "#1=IFCCARTESIANPOINT((0.0, 1.E0));\n#2=IFCPROPERTYSINGLEVALUE('a',$,IFCLABEL('x'),$);\n";
    expect(carried('IFC2X3', 'IFC4', same)).toBe(same);
    expect(carried('IFC2X3', 'IFC4', "#3=IFCPERSON('id','Family',$,$,$,$,$,$);\n#4=IFCORGANIZATION('o','Org',$,$,$);\n#5=IFCPERSONANDORGANIZATION(#3,#4,$);\n#6=IFCAPPLICATION(#4,'1','App','a');\n#7=IFCOWNERHISTORY(#5,#6,$,.ADDED.,$,$,$,0);\n#8=IFCWALL('w',#7,'Wall',$,$,$,$,'tag');\n")).toContain("#8=IFCWALL('w',#7,'Wall',$,$,$,$,'tag',$);\n");
  });

  // An item without an equivalent moves its name into the attribute before it and becomes
  // USERDEFINED. In the dates case, day 7, month 3, year 24 gives `0024-03-07`: the year is
  // padded, not taken for 2024. Lines #1 to #4 vanish because their values now stand inside #5,
  // and the link to #6 turns round, so that #6 names #5.
  it.each([
    ['a renamed attribute', "#1=IFCBUILDINGELEMENTPROXY('p',$,$,$,$,$,$,$,.ELEMENT.);\n", "#1=IFCBUILDINGELEMENTPROXY('p',$,$,$,$,$,$,$,.ELEMENT.);\n"],
    ['an item with an equivalent', "#1=IFCSPACEHEATERTYPE('h',$,$,$,$,$,$,$,$,.PANELRADIATOR.);\n", "#1=IFCSPACEHEATERTYPE('h',$,$,$,$,$,$,$,$,.RADIATOR.);\n"],
    ['an item without one', "#1=IFCSPACEHEATERTYPE('h',$,$,$,$,$,$,$,$,.UNITHEATER.);\n", "#1=IFCSPACEHEATERTYPE('h',$,$,$,$,$,$,$,'UNITHEATER',.USERDEFINED.);\n"],
    ['a dropped class', "#1=IFCEQUIPMENTELEMENT('e',$,$,$,'old',$,$,'t');\n", "#1=IFCBUILDINGELEMENTPROXY('e',$,$,$,'EquipmentElement',$,$,'t',$);\n"],
    [
      'dates and file formats',
      "#1=IFCCALENDARDATE(7,3,24);\n#2=IFCLOCALTIME(9,$,$,$,$);\n#3=IFCDATEANDTIME(#1,#2);\n#4=IFCDOCUMENTELECTRONICFORMAT('.pdf','application','pdf');\n#5=IFCDOCUMENTINFORMATION('d','Doc',$,(#6),$,$,$,$,$,$,#3,#1,#4,#1,$,$,$);\n#6=IFCDOCUMENTREFERENCE($,'r','Ref');\n",
      "#5=IFCDOCUMENTINFORMATION('d','Doc',$,$,$,$,$,$,$,$,'0024-03-07T09:00:00','0024-03-07T00:00:00','application/pdf','0024-03-07',$,$,$);\n#6=IFCDOCUMENTREFERENCE($,'r','Ref',$,#5);\n",
    ],
  ])('carries over %s', (_, before, after) => expect(carried('IFC2X3', 'IFC4', before)).toBe(after));

  it('leaves a line that does not read as it is, and says so', () => {
    // The inner parenthesis is never closed. Such a line is reported but doesn't stop the
    // conversion.
    const torn = "#1=IFCWALL('w',$,'Wall',$,$,(,$,$);\n";
    const { converted, bytes: out, problems } = convertIfc(bytes('IFC2X3', torn), 'IFC4');
    expect([converted, dataOf(out), problems.map(({ code }) => code)]).toEqual([true, torn, ['convert.unread']]);
  });

  it('refuses a class that IFC4 has no place for, and names it', () => {
    const { converted, problems } = convertIfc(bytes('IFC2X3', "#9=IFCSOUNDVALUE('s',$,$,$,$,1.,$);\n"), 'IFC4');
    expect(converted).toBe(false);
    expect(problems[0].text).toContain('IFCSOUNDVALUE');
  });
});

describe('IFC4 to IFC 4.3', () => {
  // 2.5 rounds up to 3, while the `1.5` inside a string stays. The proxy loses `.PRODUCT.`, so its
  // tag moves up one place and a `$` fills the end. With the assignment #2 gone, #3 has to point
  // straight at style #1.
  it.each([
    ['counts that are not whole', "#1=IFCPROPERTYSINGLEVALUE('n',$,IFCCOUNTMEASURE(2.5),$);\n", "#1=IFCPROPERTYSINGLEVALUE('n',$,IFCCOUNTMEASURE(3),$);\n"],
    ['whole counts written as reals', "#1=IFCPROPERTYSINGLEVALUE('n',$,IFCCOUNTMEASURE(4.),$);\n#2=IFCQUANTITYCOUNT('c',$,$,4.,$);\n", "#1=IFCPROPERTYSINGLEVALUE('n',$,IFCCOUNTMEASURE(4),$);\n#2=IFCQUANTITYCOUNT('c',$,$,4,$);\n"],
    ['no whole counts', "#1=IFCQUANTITYCOUNT('1.5' ,$,$, 4,$);\n", "#1=IFCQUANTITYCOUNT('1.5' ,$,$, 4,$);\n"],
    ['dropped classes', "#1=IFCSLABSTANDARDCASE('s',$,$,$,$,$,$,$,.FLOOR.);\n#2=IFCPROXY('p',$,$,$,$,$,$,.PRODUCT.,'t');\n", "#1=IFCSLAB('s',$,$,$,$,$,$,$,.FLOOR.);\n#2=IFCBUILDINGELEMENTPROXY('p',$,$,$,$,$,$,'t',$);\n"],
    ['styles inside assignments', '#1=IFCSURFACESTYLE($,.BOTH.,(#5));\n#2=IFCPRESENTATIONSTYLEASSIGNMENT((#1));\n#3=IFCSTYLEDITEM($,(#2),$);\n#5=IFCSURFACESTYLESHADING(#6,$);\n#6=IFCCOLOURRGB($,1.,0.,0.);\n', '#1=IFCSURFACESTYLE($,.BOTH.,(#5));\n#3=IFCSTYLEDITEM($,(#1),$);\n#5=IFCSURFACESTYLESHADING(#6,$);\n#6=IFCCOLOURRGB($,1.,0.,0.);\n'],
  ])('changes %s', (_, before, after) => expect(carried('IFC4', 'IFC4X3_ADD2', before)).toBe(after));
});

it('converts only upwards, and says what was done', async () => {
  // This unit reads the same in all the schemas, so `n` stays 0 on every path.
  const wall = "#1=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);\n";
  const cases = [
    ['IFC2X3', 'IFC2X3', false, 'IFC2X3'],
    ['IFC2X3', 'IFC4', true, 'IFC4'],
    ['IFC2X3', 'IFC4X3_ADD2', true, 'IFC4X3_ADD2'],
    ['IFC4', 'IFC4', false, 'IFC4'],
    ['IFC4', 'IFC2X3', false, 'IFC4'],
    ['IFC4X3_ADD1', 'IFC4X3_ADD2', true, 'IFC4X3_ADD1'],
  ] as const;
  // Going from IFC4 to IFC2X3 is not `refused`, because the text comes back early without a
  // problem. ADD1 to ADD2 stays within one family: it counts as converted, yet keeps its stated
  // name.
  for (const [from, to, converted, schema] of cases) expect(await exportInSchema(text(from, wall), to)).toMatchObject({ converted, schema, refused: false, n: 0 });
  expect(await exportInSchema(text('IFC2X3', "#9=IFCSOUNDVALUE('s',$,$,$,$,1.,$);\n"))).toMatchObject({ refused: true, errors: 1 });
  expect(choicesFor('IFC4').map(({ key }) => key)).toEqual(['IFC4', 'IFC4X3_ADD2']);
  // Unlike `exportInSchema`, saving reports a step down as a failure.
  expect((await convertForSave(bytes('IFC4X3_ADD2', wall), 'IFC4')).ok).toBe(false);
});

it('takes typed values out of places that want bare ones', () => {
  // Neither `IFCLABEL(` may be touched: one is part of a string, the other is a property value,
  // which needs its type.
  const fine = "#1=IFCPROPERTYSINGLEVALUE('see (IFCLABEL(',$,IFCLABEL('x'),$);\n#2=IFCCARTESIANPOINT( (0.0,0.0) );\n";
  const untouched = bytes('IFC4', fine);
  expect(tidyForExport(untouched).bytes).toBe(untouched);
  const tidied = tidyForExport(bytes('IFC4', `${fine}#3=IFCWALL('w',$,IFCLABEL('It''s'),$,$,$,$,$,$);\n#4=IFCPERSON($,$,$,(IFCLABEL('a'),'b'),$,$,$,$);\n`)).bytes;
  expect(dataOf(tidied)).toBe(`${fine}#3=IFCWALL('w',$,'It''s',$,$,$,$,$,$);\n#4=IFCPERSON($,$,$,('a','b'),$,$,$,$);\n`);
});
