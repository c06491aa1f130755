/*
 * Builds small IFC files as text, sends them through the fix-up recipes and checks the files,
 * codes and report lines that come back. `house` makes the bytes, `run`, `plan` or `runSet` take
 * them, and `opened` parses outputs and holds them against their schema before a test asks for
 * single values. Expectations name lines by the ids that `house` writes, such as 20 for the wall
 * profile or 300 for the third storey, so renumbering there breaks tests here. Each call of
 * `house` encodes fresh bytes, so the tests share no state.
 */
import { describe, expect, it } from 'vitest';
import { IfcFile } from '../../model';
import { schemaFaults } from '../schema-check';
import { english, guidFrom, parseSet, plan, run, runSet, type FixFile } from './fixups';
import { glob, lengthUnit, pickStoreys, textOf } from './select';

/// Three storeys with a wall each; the walls share a type and a style, the first has a door in it.
const house = (name: string, { origin = '0.,0.,0.', unit = '.MILLI.' } = {}): FixFile => {
  // Storey n takes its ids from n * 100. For n = 2 the storey is #200 at elevation 3000, its
  // placement #201, its wall #203 and the wall's solid #207. Only storey 1 also lists the door
  // #150 as contained.
  const storeys = [1, 2, 3].map((n) => {
    const id = n * 100;
    return `#${id}=IFCBUILDINGSTOREY('storey${n}',$,'Level ${n}',$,$,#${id + 1},$,$,.ELEMENT.,${(n - 1) * 3000}.);
#${id + 1}=IFCLOCALPLACEMENT(#11,#12);
#${id + 2}=IFCRELCONTAINEDINSPATIALSTRUCTURE('in${n}',#4,$,$,(#${id + 3}${n === 1 ? ',#150' : ''}),#${id});
#${id + 3}=IFCWALL('wall${n}',$,'Wall ${n}',$,$,#${id + 4},#${id + 5},$,$);
#${id + 4}=IFCLOCALPLACEMENT(#${id + 1},#12);
#${id + 5}=IFCPRODUCTDEFINITIONSHAPE($,$,(#${id + 6}));
#${id + 6}=IFCSHAPEREPRESENTATION(#8,'Body','SweptSolid',(#${id + 7}));
#${id + 7}=IFCEXTRUDEDAREASOLID(#20,#12,#21,2500.);
#${id + 8}=IFCSTYLEDITEM(#${id + 7},(#22),$);
`;
  });
  // Storey placements hang on #11, so `origin` shifts the whole model through one point. `unit` is
  // the prefix of the metre: with `$` the same numbers are plain metres. Walls 1 and 2 carry the
  // set #40 and wall 3 the set #44, and both sets list property #41; the tests for property
  // filters and for removing sets depend on that sharing.
  const data = `#4=IFCOWNERHISTORY(#5,#6,$,.ADDED.,$,$,$,0);
#5=IFCPERSONANDORGANIZATION(#50,#51,$);
#6=IFCAPPLICATION(#51,'1','App','app');
#50=IFCPERSON('p',$,$,$,$,$,$,$);
#51=IFCORGANIZATION($,'Org',$,$,$);
#1=IFCPROJECT('project',#4,'P',$,$,$,$,(#8),#2);
#2=IFCUNITASSIGNMENT((#3));
#3=IFCSIUNIT(*,.LENGTHUNIT.,${unit},.METRE.);
#8=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-5,#12,$);
#9=IFCCARTESIANPOINT((0.,0.,0.));
#10=IFCSITE('site',$,'Site',$,$,#11,$,$,.ELEMENT.,$,$,$,$,$);
#11=IFCLOCALPLACEMENT($,#13);
#12=IFCAXIS2PLACEMENT3D(#9,$,$);
#13=IFCAXIS2PLACEMENT3D(#14,$,$);
#14=IFCCARTESIANPOINT((${origin}));
#15=IFCRELAGGREGATES('a1',#4,$,$,#1,(#10));
#16=IFCRELAGGREGATES('a2',#4,$,$,#10,(#100,#200,#300));
#20=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,4000.,200.);
#21=IFCDIRECTION((0.,0.,1.));
#22=IFCSURFACESTYLE('white',.BOTH.,(#23));
#23=IFCSURFACESTYLESHADING(#24,$);
#24=IFCCOLOURRGB($,1.,1.,1.);
#30=IFCWALLTYPE('type',#4,'Type',$,$,$,$,$,$,.STANDARD.);
#32=IFCDOORTYPE('doors',#4,'Doors',$,$,$,$,$,$,.DOOR.,.SINGLE_SWING_LEFT.,$,$);
#33=IFCRELDEFINESBYTYPE('u',#4,$,$,(#150),#32);
#31=IFCRELDEFINESBYTYPE('t',#4,$,$,(#103,#203,#303),#30);
#40=IFCPROPERTYSET('set',$,'Pset_WallCommon',$,(#41,#42));
#41=IFCPROPERTYSINGLEVALUE('IsExternal',$,IFCBOOLEAN(.T.),$);
#42=IFCPROPERTYSINGLEVALUE('Length',$,IFCLENGTHMEASURE(4000.),$);
#43=IFCRELDEFINESBYPROPERTIES('d',#4,$,$,(#103,#203),#40);
#44=IFCPROPERTYSET('other',$,'Own',$,(#41));
#45=IFCRELDEFINESBYPROPERTIES('e',#4,$,$,(#303),#44);
#150=IFCDOOR('door',$,'Door 1',$,$,#151,$,$,2100.,900.,$,$,$);
#151=IFCLOCALPLACEMENT(#101,#12);
#152=IFCOPENINGELEMENT('hole',$,$,$,$,#151,$,$,$);
#153=IFCRELVOIDSELEMENT('v',#4,$,$,#103,#152);
#154=IFCRELFILLSELEMENT('f',#4,$,$,#152,#150);
${storeys.join('')}`;
  // The description holds two entries, so the header test can tell which one is replaced and which
  // one stays.
  return { name, bytes: new TextEncoder().encode(`ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION(('ViewDefinition [X]','old'),'2;1');\nFILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('IFC4'));\nENDSEC;\nDATA;\n${data}ENDSEC;\nEND-ISO-10303-21;\n`) };
};

/// The files a run gives. None may hold a line that its schema does not allow.
function opened(files: readonly FixFile[]): Record<string, IfcFile> {
  // The result is keyed by file name, so two outputs of the same name would leave one entry.
  const models = Object.fromEntries(files.map(({ name, bytes }) => [name, new IfcFile(bytes)]));
  for (const model of Object.values(models)) expect([model.errors, schemaFaults(model)]).toEqual([[], []]);
  return models;
}
/**
 * The `true` takes subclasses along, so asking for IFCBUILDINGELEMENT finds walls and doors.
 */
const names = (file: IfcFile, type: string) => file.ofType(type, true).map((id) => textOf(file.attr(id, 'Name')));
const guids = (file: IfcFile) => file.ofType('IFCROOT', true).map((id) => textOf(file.attr(id, 'GlobalId')));

it('reads patterns as people write them', () => {
  // Matching ignores case and outer blanks, `?` stands for exactly one character, and text between
  // slashes is a regular expression. `/[/` does not compile as one, so it has to match as plain
  // text instead of throwing.
  const cases: [string, string, boolean][] = [
    ['Level ?', 'level 1', true],
    ['Level ?', 'Level 10', false],
    [' *.ifc ', 'a.IFC', true],
    ['/^L\\d+$/', 'l12', true],
    ['/[/', '/[/', true],
  ];
  for (const [pattern, text, fits] of cases) expect([pattern, glob(pattern)(text)]).toEqual([pattern, fits]);
  // A regular expression with the g flag remembers where its last match ended, so a second test of
  // the same text could fail. Both calls must give true.
  const global = glob('/a/g');
  expect([global('a'), global('a')]).toEqual([true, true]);
  const file = new IfcFile(house('a.ifc').bytes);
  // A storey can be picked by bare number, by name or by pattern. One that does not exist gives an
  // empty list, which `keepOnly` turns into a refusal.
  expect([pickStoreys(file, '2'), pickStoreys(file, 'level 3'), pickStoreys(file, 'Level*').length, pickStoreys(file, '4')]).toEqual([[200], [300], 3, []]);
});

describe('keeping a part', () => {
  // Several inputs must all hold, so `Wall` with `Level 2` leaves one wall. In the property case
  // wall 3 drops out although it has the same IsExternal property, because its set is called Own;
  // the door drops out because it has no set.
  it.each([
    [{ storey: '1' }, ['Wall 1', 'Door 1']],
    [{ classes: 'Wall', storey: 'Level 2' }, ['Wall 2']],
    [{ name: '*3' }, ['Wall 3']],
    [{ property: 'Pset_*.IsExternal=true' }, ['Wall 1', 'Wall 2']],
  ])('by %j takes along what belongs to it, and nothing else', (inputs, kept) => {
    const [file] = Object.values(opened(run('keep-only', [house('a.ifc')], inputs).files));
    expect(names(file, 'IFCBUILDINGELEMENT').sort()).toEqual([...kept].sort());
    // Each wall has one solid and one styled item and the door has neither, so both counts equal
    // the number of walls. The wall type stays in every case, the door type only together with the
    // door.
    const walls = kept.filter((name) => name.startsWith('Wall')).length;
    expect([file.ofType('IFCEXTRUDEDAREASOLID').length, file.ofType('IFCSTYLEDITEM').length, file.ofType('IFCTYPEOBJECT', true).length]).toEqual([walls, walls, kept.includes('Door 1') ? 2 : 1]);
    // The last character of a name is its storey number: Wall 1 and Door 1 give one storey, not
    // two. Storeys left without elements must be gone.
    expect(file.ofType('IFCBUILDINGSTOREY').length).toBe(new Set(kept.map((name) => name.at(-1))).size);
  });

  // Property #41 is listed by both sets and #42 only by the one removed, so IsExternal stays and
  // Length goes.
  it('removes sets with their properties, but not one that another set lists', () => {
    const [file] = Object.values(opened(run('remove-sets', [house('a.ifc')], { pattern: 'pset_*' }).files));
    expect([names(file, 'IFCPROPERTYSET'), names(file, 'IFCPROPERTYSINGLEVALUE')]).toEqual([['Own'], ['IsExternal']]);
  });
});

it('changes every length, and leaves those that name their unit', () => {
  const { files } = run('change-unit', [house('a.ifc')], { unit: 'ft' });
  const [file] = Object.values(opened(files));
  expect(lengthUnit(file)).toMatchObject({ key: 'ft', scale: 0.3048 });
  // 4000 mm are 4 m, and 4 / 0.3048 is about 13.12335 ft. The same figure is expected below for
  // the length inside a property value, which is typed and not a plain attribute.
  expect(file.attr(20, 'XDim')).toBeCloseTo(4 / 0.3048, 12);
  expect(file.attr(300, 'Elevation')).toBeCloseTo(6 / 0.3048, 12);
  expect(textOf(file.attr(42, 'NominalValue'))).toMatch(/^13\.12335/);
  // The way back starts from the converted file, so rounding in the written numbers would show
  // here.
  const [back] = Object.values(opened(run('change-unit', files, { unit: 'mm' }).files));
  expect(back.attr(20, 'XDim')).toBeCloseTo(4000, 9);
  // The house is in millimetres already, so the run succeeds with `none` and gives no file.
  expect(run('change-unit', [house('a.ifc')], { unit: 'mm' })).toMatchObject({ ok: true, none: true, files: [] });
});

it('moves a model to the origin and keeps its place on the map', () => {
  // The origin is in millimetres, so x is 2600000.5 m. The report moves it by whole metres,
  // 2600000, and 500 mm stay in the placement.
  const far = house('far.ifc', { origin: '2600000500.,1200000000.,400000.' });
  const { files, report } = run('move-origin', [far], { axes: 'xyz', crs: 'EPSG:2056' });
  const [file] = Object.values(opened(files));
  const [placement] = file.ofType('IFCMAPCONVERSION');
  const moved = ['Eastings', 'Northings', 'OrthogonalHeight'].map((name) => Number(file.attr(placement, name)));
  // Follows the placement to its point and adds the offsets of the map conversion. The sum must
  // give the old coordinates again, whatever share each part holds.
  const place = (id: number) => (file.attr((file.attr((file.attr(id, 'RelativePlacement') as { ref: number }).ref, 'Location') as { ref: number }).ref, 'Coordinates') as number[]).map((v, i) => v + moved[i]);
  expect(place(11)).toEqual([2600000500, 1200000000, 400000]);
  expect(report.lines.map(english)).toEqual(['The model moves by -2600000, -1200000, -401 m, so that it stands at the origin.', 'Its place on the map is kept (EPSG:2056).']);
  // A second run on the result must find nothing left to move.
  expect(run('move-origin', files, { axes: 'xyz' }).none).toBe(true);
});

it('joins files in one project, with the storeys they share', () => {
  // The third house has no prefix, so its lengths are metres and have to become millimetres like
  // those of the first file.
  const { files } = run('merge', [house('a.ifc'), house('b.ifc'), house('c.ifc', { unit: '$' })], { convert: 'yes' });
  const [file] = Object.values(opened(files));
  expect(files[0].name).toBe('a-merged.ifc');
  // Storeys are joined although converting puts the third file's Level 2 at 3000000 mm against
  // 3000 in the others. Walls are not joined: three files with three each make nine.
  expect([names(file, 'IFCPROJECT'), names(file, 'IFCBUILDINGSTOREY'), names(file, 'IFCWALL').length]).toEqual([['P'], ['Level 1', 'Level 2', 'Level 3'], 9]);
  // All three houses start with the same GlobalIds, so the copies need new ones to stay unique.
  expect(new Set(guids(file)).size).toBe(guids(file).length);
  expect(file.ofType('IFCRECTANGLEPROFILEDEF').map((id) => file.attr(id, 'XDim'))).toEqual([4000, 4000, 4000000]);
  expect(run('merge', [house('a.ifc'), house('c.ifc', { unit: '$' })]).refused?.code).toBe('fixup.merge.unit');
});

it('merges files that measure angles and areas in other units', () => {
  // With `units` empty the file names neither an angle nor an area unit, and its numbers then
  // count as radians and square metres.
  const turned = (name: string, units: string, angle: string): FixFile => {
    const bytes = new TextEncoder().encode(`DATA;
#1=IFCPROJECT('${name}',$,$,$,$,$,$,$,#2);
#2=IFCUNITASSIGNMENT((#3${units ? ',#4,#5' : ''}));
#3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
${units}#10=IFCREVOLVEDAREASOLID($,$,$,${angle});
#11=IFCTRIMMEDCURVE(#12,(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(${angle})),.T.,.PARAMETER.);
#12=IFCCIRCLE($,5.);
#13=IFCQUANTITYAREA('A',$,$,2.,$);
ENDSEC;`);
    return { name: `${name}.ifc`, bytes };
  };
  const degrees = "#4=IFCCONVERSIONBASEDUNIT($,.PLANEANGLEUNIT.,'DEGREE',$);\n#5=IFCSIUNIT(*,.AREAUNIT.,.MILLI.,.SQUARE_METRE.);\n";
  const files = [turned('a', degrees, '90.'), turned('b', '', '0.5')];
  // The lengths agree here, so the angle and area units alone must be enough for a refusal when
  // `convert` is not given.
  expect(run('merge', files).refused?.code).toBe('fixup.merge.unit');
  const file = new IfcFile(run('merge', files, { convert: 'yes' }).files[0].bytes);
  // 0.5 rad is 0.5 * 180 / π = 28.64788975654116 degrees, here with 15 significant digits.
  // `toEqual` allows no tolerance, so the written number must be rounded the same way.
  const half = 28.6478897565412;
  expect(file.ofType('IFCREVOLVEDAREASOLID').map((id) => file.attr(id, 'Angle'))).toEqual([90, half]);
  // The trim parameter on a circle is an angle, so it is converted like the angle of the solid.
  expect(file.ofType('IFCTRIMMEDCURVE').map((id) => textOf(file.attr(id, 'Trim2')))).toEqual(['90', String(half)]);
  // 2 square metres are 2 * 1000 * 1000 square millimetres; the first file's 2 is in that unit
  // already.
  expect(file.ofType('IFCQUANTITYAREA').map((id) => file.attr(id, 'AreaValue'))).toEqual([2, 2e6]);
});

describe('a set', () => {
  const steps = (...ids: string[]) => ({ name: 's', steps: ids.map((id) => ({ id, inputs: {} })) });

  it('runs a recipe once for every file that the step before made', () => {
    const { ok, files, report } = runSet(steps('split-storeys', 'new-ids'), [house('a.ifc')]);
    expect(ok).toBe(true);
    expect(files.map(({ name }) => name)).toEqual(['a-Level_1-new-ids.ifc', 'a-Level_2-new-ids.ifc', 'a-Level_3-new-ids.ifc']);
    // The split files come from one model and repeat its project and site, so ids must differ
    // across files and not just within each.
    const all = Object.values(opened(files)).flatMap(guids);
    expect(new Set(all).size).toBe(all.length);
    // The second step runs three times but is announced once.
    expect(report.lines.filter(({ code }) => code === 'fixup.set.step')).toHaveLength(2);
  });

  it('says where it was refused, and that nothing changed', () => {
    const files = [house('a.ifc')];
    // The first step succeeds, yet its files are not handed out when the second is refused. `step`
    // counts from 1.
    expect(runSet(steps('new-ids', 'keep-only'), files)).toMatchObject({ ok: false, files: [], refused: { code: 'fixup.keep.nofilter', step: 2, id: 'keep-only' } });
    // A set in which no step changes anything gives back the files it was given, unlike a single
    // `run`, which gives none.
    expect(runSet({ name: '', steps: [{ id: 'change-unit', inputs: { unit: 'mm' } }] }, files)).toMatchObject({ ok: true, none: true, files });
  });

  it('reads only what is a set', () => {
    const text = (steps: unknown) => JSON.stringify({ format: 'wj-ifc-fixup-set', version: 1, name: 'n', steps });
    // Inputs that are missing or are a list become an empty record, and the step itself stays
    // valid.
    expect(parseSet(text([{ id: 'merge' }, { id: 'new-ids', inputs: [1] }]))).toEqual({ name: 'n', steps: [{ id: 'merge', inputs: {} }, { id: 'new-ids', inputs: {} }] });
    // In turn: broken JSON, no format, steps that are no list, an unknown recipe, a step that is
    // no record. One bad step rejects the whole set.
    for (const bad of ['{', '{}', text({}), text([{ id: 'tidy' }]), text([null])]) expect(parseSet(bad)).toEqual({ error: 'fixup.set.bad' });
  });
});

it('refuses in plain codes and never throws for a bad file', () => {
  expect(run('tidy', [house('a.ifc')]).refused).toEqual({ code: 'fixup.unknown', id: 'tidy' });
  expect(plan('new-ids', []).refused).toEqual({ code: 'fixup.nofile' });
  // The first line never closes its outer list and the second has an empty parameter.
  const broken = { name: 'x.ifc', bytes: new TextEncoder().encode("DATA;\n#1=IFCUNITASSIGNMENT((#2);\n#2=IFCWALL('a',);\nENDSEC;") };
  expect(plan('change-unit', [broken]).refused?.code).toBe('fixup.unreadable');
});

it('writes the header anew and nothing else', () => {
  const { files } = run('header-only', [house('a.ifc')], { description: 'Issued', schema: 'IFC4X3_ADD2' });
  // Parsed without `opened`, so the IFC4 lines are not held against the schema that the header now
  // names.
  const [file] = Object.values(files).map(({ bytes }) => new IfcFile(bytes));
  expect([file.header.description?.[0], file.fileSchema]).toEqual([['ViewDefinition [X]', 'Issued'], 'IFC4X3_ADD2']);
});

it('makes the same id from the same text', () => {
  expect(guidFrom('a')).toBe(guidFrom('a'));
  expect(guidFrom('a')).not.toBe(guidFrom('b'));
  // A GlobalId writes 128 bits in 22 characters of 6 bits each, so the first has only 2 bits to
  // carry and stays between 0 and 3.
  expect(guidFrom('wall')).toMatch(/^[0-3][\w$]{21}$/);
});
