/*
 * Feeds small ifcXML documents to `ifcxmlToStep` and holds the STEP text and the reported issues
 * against what is expected. Most tests go through `document`, which puts the root element around a
 * fragment, and `data`, which cuts the result into entity lines. Expected numbers such as #2 are
 * part of the test, since they show the order in which entities are written. The last test brings
 * its own root and reads the text back through `IfcFile`, so it doesn't hang on that order.
 */
import { expect, it } from 'vitest';
import { IfcFile } from '../model';
import { ifcxmlToStep } from './ifcxml';

/**
 * The header closes with ENDSEC too, so the text is cut at DATA first. Line n of the result is
 * entity #n+1.
 */
const data = (xml: string) => {
  const { text, issues } = ifcxmlToStep(xml);
  return { lines: text.split('DATA;\n')[1].split('\nENDSEC;')[0].split('\n'), issues };
};
/**
 * The content goes in as it is, so special characters must be escaped by the test. The `xsi`
 * prefix is declared here for the fragments that use `xsi:type`.
 */
const document = (content: string) => `<?xml version="1.0"?><ifc:ifcXML xmlns:ifc="http://www.buildingsmart-tech.org/ifcXML/IFC4/Add2" xmlns:xsi="x">${content}</ifc:ifcXML>`;

// The owner history stands last but becomes #2, since numbers follow the first reference and the
// wall needs it. Its attributes come out in the order of the schema, with `$` for what isn't
// given. A wrapper of an unknown type leaves the bare value `'y'` and raises no issue.
it('reads values, references and typed elements', () => {
  const { lines, issues } = data(
    document(`<IfcWall id="w" GlobalId="0123456789abcdefABCDEF" Name="It's &lt;1&gt;" PredefinedType="not defined"><OwnerHistory ref="o"/>
      <ObjectPlacement><RelativePlacement><IfcAxis2Placement3D><Location Coordinates="0 1.5 2"/></IfcAxis2Placement3D></RelativePlacement></ObjectPlacement></IfcWall>
      <IfcPropertySingleValue Name="a"><NominalValue><IfcLabel-wrapper>x</IfcLabel-wrapper></NominalValue></IfcPropertySingleValue>
      <IfcPropertySingleValue Name="b"><NominalValue><IfcLogical-wrapper>unknown</IfcLogical-wrapper></NominalValue></IfcPropertySingleValue>
      <IfcPropertySingleValue Name="c"><NominalValue><IfcStrange-wrapper>y</IfcStrange-wrapper></NominalValue></IfcPropertySingleValue>
      <IfcOwnerHistory id="o" CreationDate="5" ChangeAction="added"/>`),
  );
  expect(issues).toEqual([]);
  expect(lines).toEqual([
    "#1=IFCWALL('0123456789abcdefABCDEF',#2,'It''s <1>',$,$,#3,$,$,.NOT_DEFINED.);",
    '#2=IFCOWNERHISTORY($,$,$,.ADDED.,$,$,$,5);',
    '#3=IFCLOCALPLACEMENT($,#4);',
    '#4=IFCAXIS2PLACEMENT3D(#5,$,$);',
    '#5=IFCCARTESIANPOINT((0.,1.5,2.));',
    "#6=IFCPROPERTYSINGLEVALUE('a',$,IFCLABEL('x'),$);",
    "#7=IFCPROPERTYSINGLEVALUE('b',$,IFCLOGICAL(.U.),$);",
    "#8=IFCPROPERTYSINGLEVALUE('c',$,'y',$);",
  ]);
});

// The whole output is compared, so a second copy of the point list would fail the test.
it('writes what stands inside a line once, also when it names its type', () => {
  const { lines } = data(document('<IfcIndexedPolyCurve><Points xsi:type="IfcCartesianPointList2D" CoordList="0 0 1 0"/></IfcIndexedPolyCurve>'));
  expect(lines).toEqual(['#1=IFCINDEXEDPOLYCURVE(#2,$,$);', '#2=IFCCARTESIANPOINTLIST2D(((0.,0.),(1.,0.)));']);
});

// The material is defined later, inside an element that the wall has no attribute for, and must
// still become #2 for the list that refers to it. Only that line is checked.
it('finds a line that others refer to wherever it stands', () => {
  const { lines } = data(document('<IfcMaterialList><Materials><IfcMaterial ref="m"/></Materials></IfcMaterialList><IfcWall GlobalId="0123456789abcdefABCDEF"><Stuff><IfcMaterial id="m" Name="Oak"/></Stuff></IfcWall>'));
  expect(lines).toContain("#2=IFCMATERIAL('Oak',$,$);");
});

// The element names no class, so the count of numbers has to tell. Six would divide into pairs as
// well, and the first case fixes that triples win. The expected text stops short of the line's
// end, leaving further attributes open.
it.each([
  ['six numbers are two points in space', '<Coordinates CoordList="0 0 0 1 0 0"/>', '#2=IFCCARTESIANPOINTLIST3D(((0.,0.,0.),(1.,0.,0.))'],
  ['four are two in the plane', '<Coordinates CoordList="0 0 1 0"/>', '#2=IFCCARTESIANPOINTLIST2D(((0.,0.),(1.,0.))'],
])('tells what an element holds: %s', (_, coordinates, line) => {
  expect(data(document(`<IfcTriangulatedFaceSet CoordIndex="1 2 3">${coordinates}</IfcTriangulatedFaceSet>`)).lines[1]).toContain(line);
});

// Neither Position nor Location names its class, yet both must be found. Where nothing fits, as
// with a SweptArea that has only a Colour, the attribute stays `$` and an issue names it and its
// entity.
it('finds the entity by what the element has, and says when nothing fits', () => {
  const profile = data(document('<IfcRectangleProfileDef XDim="1" YDim="2"><Position><Location Coordinates="0 0"/></Position></IfcRectangleProfileDef>'));
  expect(profile.lines.slice(1)).toEqual(['#2=IFCAXIS2PLACEMENT2D(#3,$);', '#3=IFCCARTESIANPOINT((0.,0.));']);
  const strange = data(document('<IfcExtrudedAreaSolid Depth="1"><SweptArea Colour="red"/></IfcExtrudedAreaSolid>'));
  expect([strange.lines[0], strange.issues]).toEqual(['#1=IFCEXTRUDEDAREASOLID($,$,$,1.);', [{ code: 'unknown', attribute: 'SweptArea', entity: 'IFCEXTRUDEDAREASOLID' }]]);
});

it('cuts rows of a spline surface by its knots, and texture coordinates in pairs', () => {
  // Multiplicities of 2 and 2 add up to 4; less the degree 1 and one more, that leaves 2 points in
  // V. Four weights therefore make two rows of two.
  const surface = '<IfcRationalBSplineSurfaceWithKnots UDegree="1" VDegree="1" VMultiplicities="2 2" WeightsData="1 2 3 4"/>';
  expect(data(document(surface)).lines[0]).toContain('((1.,2.),(3.,4.))');
  expect(data(document('<IfcTextureVertexList TexCoordsList="0 0 1 0 1 1"/>')).lines[0]).toBe('#1=IFCTEXTUREVERTEXLIST(((0.,0.),(1.,0.),(1.,1.)));');
});

// The relations stand inside the project and the site without naming them, so the converter must
// fill in RelatingObject and RelatedObjects itself. Member names begin in lower case here, and
// classes and values stand in `type` and `value`.
it('gives relations inside a thing their reference back, and reads the dialect of typed values', () => {
  const { text, issues } = ifcxmlToStep(`<IfcProject type="IfcProject" globalId="88afcce1-78be-4ba2-9982-01c488ba92bf">
    <name type="IfcLabel" value="P"/>
    <isDecomposedBy type="IfcRelAggregates" globalId="d29e6537-efc7-4f71-936d-2a4a8d438634">
      <relatedObjects><IfcObjectDefinition type="IfcSite" globalId="66eaf36c-fab5-4ee5-9d8c-bcaa2f2d7c7d"><compositionType>ELEMENT</compositionType>
        <isDefinedBy><IfcRelDefinesByProperties type="IfcRelDefinesByProperties"><relatingPropertyDefinition type="IfcPropertySet"><name type="IfcLabel" value="S"/>
          <hasProperties><IfcProperty type="IfcPropertySingleValue"><name type="IfcIdentifier" value="U"/><nominalValue type="IfcReal" value="0.24"/></IfcProperty></hasProperties>
        </relatingPropertyDefinition></IfcRelDefinesByProperties></isDefinedBy></IfcObjectDefinition></relatedObjects>
    </isDecomposedBy></IfcProject>`);
  expect(issues).toEqual([]);
  const file = new IfcFile(new TextEncoder().encode(text));
  const [project, site] = [file.ofType('IFCPROJECT')[0], file.ofType('IFCSITE')[0]];
  // The UUID is expected in the 22 characters of an IFC GlobalId.
  expect(file.attr(project, 'GlobalId')).toBe('28hypXUBvBefc20SI8kfA$');
  expect(file.inverse('IFCRELAGGREGATES', 'RelatingObject').get(project)?.map((id) => file.attr(id, 'RelatedObjects'))).toEqual([[{ ref: site }]]);
  expect(file.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects').has(site)).toBe(true);
  expect(text).toContain("IFCPROPERTYSINGLEVALUE('U',$,IFCREAL(0.24),$)");
});
