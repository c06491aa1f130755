/*
 * Runs the solids code against a small STEP model built from text, and its string helpers against
 * plain strings. Tests that need a file open their own copy, made of one shared block of solids
 * plus walls whose bodies point into that block. A test therefore states a case just by listing
 * item references, and its expectations follow from the wall's position in the call. The prism
 * writer and the parameter parser need no model.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { Prism } from '../../../base/prism';
import * as IfcEngine from '../../ifc/engine';
import { op } from '../../write/operation';
import { guid, openIfc, savedText } from '../../write/sample-model';
import { IfcEditor } from '../editor';
import { bodyItems, leaves, report, solidTree } from './body';
import { parseArgs, prismLines } from './prism-lines';
import { profileInfo, profileOf, setProfileSize } from './profile';
import { tessellationOf } from './tessellation';

/**
 * The solids nest: #15 leads through #14 and #8 down to #3, and #12 reaches the same #3 through
 * the map #10 and its representation #11.
 */
const SOLIDS = `
#1=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,200.,300.);
#2=IFCDIRECTION((0.,0.,1.));
#3=IFCEXTRUDEDAREASOLID(#1,$,#2,3000.);
#4=IFCTRIANGULATEDFACESET(#5,$,$,((1,2,3)),$);
#5=IFCCARTESIANPOINTLIST3D(((0.,0.,0.),(1.,0.,0.),(0.,1.,0.)));
#6=IFCFACETEDBREP($);
#7=IFCHALFSPACESOLID($,.F.);
#8=IFCBOOLEANCLIPPINGRESULT(.DIFFERENCE.,#3,#7);
#9=IFCPOLYLINE(());
#10=IFCREPRESENTATIONMAP($,#11);
#11=IFCSHAPEREPRESENTATION($,'Body','SweptSolid',(#3));
#12=IFCMAPPEDITEM(#10,$);
#13=IFCBLOCK($,1.,1.,1.);
#14=IFCBOOLEANRESULT(.UNION.,#8,#13);
#15=IFCCSGSOLID(#14);
#16=IFCCIRCLEPROFILEDEF(.AREA.,$,$,50.);
#17=IFCEXTRUDEDAREASOLID(#16,$,#2,100.);
#18=IFCTRIANGULATEDFACESET(#19,$,$,((1,2,3)),(5,6,7));
#19=IFCCARTESIANPOINTLIST3D(((0.,0.,0.)));`;

/// A wall for each list of body items.
const walls = (...bodies: (string | [ident: string, items: string])[]) =>
  bodies.map((body, at) => {
    const [ident, items] = typeof body === 'string' ? ["'Body'", body] : body;
    // Ten ids per wall keep its three lines clear of the next wall's and of the solids, which end
    // at #19; the second wall takes #110 to #112.
    const id = 100 + at * 10;
    return `#${id}=IFCSHAPEREPRESENTATION($,${ident},'X',(${items}));\n#${id + 1}=IFCPRODUCTDEFINITIONSHAPE($,$,(#${id}));\n#${id + 2}=IFCWALL('${guid(`w${at}`)}',$,'W${at}',$,$,$,#${id + 1},$,$);`;
  }).join('\n');

const open = async (...bodies: Parameters<typeof walls>) => {
  const model = await openIfc(`${SOLIDS}\n${walls(...bodies)}`);
  return { ...model, file: model.api.file(model.mid) };
};

test('products are judged by all that their bodies are made of', async () => {
  // The wall at position 7 has only an axis, so W7 is missing below. W8 gives no identifier at all
  // and still counts as having a body.
  const { file } = await open('#3', '#3,#4', '#4', '#4,#6', '#12', '#8', '#15', ["'Axis'", '#9'], ['$', '#9']);
  const found = report(file);
  expect(found.items.map(({ name, kinds, kind }) => [name, kinds.join(), kind])).toEqual([
    ['W0', 'extrusion', 'parametric'],
    ['W1', 'extrusion,tessellated', 'mixed'],
    ['W2', 'tessellated', 'tessellated'],
    ['W3', 'tessellated,brep', 'brep'],
    ['W4', 'extrusion', 'parametric'],
    ['W5', 'boolean', 'parametric'],
    ['W6', 'csg', 'parametric'],
    ['W8', 'other', 'other'],
  ]);
  // W0, W4, W5 and W6 are parametric, 4 of 8 products, hence 50; the mixed W1 does not count
  // towards them.
  expect([found.products, found.parametric, found.share]).toEqual([8, 4, 50]);
  expect([leaves(solidTree(file, 15)), leaves(solidTree(file, 4)), leaves(null)]).toEqual([2, 0, 0]);
  expect(bodyItems(file, 102)).toEqual([{ rep: 100, type: 'X', items: [3] }]);
  // Without products there is nothing to divide by, so the share is undefined and not 0.
  const empty = report((await open()).file);
  expect([empty.products, empty.share]).toEqual([0, undefined]);
});

test('a profile is resized in place, and the edit can be undone', async () => {
  const model = await open('#3');
  const { file } = model;
  expect(profileInfo(file, 1)).toEqual({ id: 1, cls: 'IFCRECTANGLEPROFILEDEF', shape: 'rectangle', xDim: 200, yDim: 300 });
  expect(profileInfo(file, 999)).toBeNull();
  const before = savedText(model);
  // A rectangle needs both sides above zero, a radius alone leaves its sides at the default 0, and
  // #6 has no swept profile to resize.
  expect([setProfileSize(file, 3, { xDim: 100, yDim: 0 }), setProfileSize(file, 3, { radius: 5 }), setProfileSize(file, 6, { radius: 5 })]).toEqual([false, false, false]);
  expect(savedText(model)).toBe(before);

  const editor = new IfcEditor(IfcEngine, { api: model.api, modelID: model.mid });
  editor.modelChange(op((w) => {
    // The line to remember is that of the profile, #16, and not of the solid #17, because the
    // resize rewrites the profile. It has to come before the resize, or undo would lack the old
    // radius.
    w.remember(profileOf(w.file, 17)!);
    setProfileSize(w.file, 17, { radius: 75 });
  }));
  expect(savedText(model)).toContain('#16=IFCCIRCLEPROFILEDEF(.AREA.,$,$,75.);');
  editor.undo();
  expect(savedText(model)).toBe(before);
});

test('a face set gives its mesh, through its point numbers where it has them', async () => {
  const { file } = await open();
  expect(tessellationOf(file, 4)).toEqual({ positions: [0, 0, 0, 1, 0, 0, 0, 1, 0], indices: [0, 1, 2] });
  // Corner 1 looks up the first point number, 5, and becomes index 4 counted from zero. The
  // indices are not checked against the positions, of which #19 holds a single point.
  expect(tessellationOf(file, 18)?.indices).toEqual([4, 5, 6]);
  expect(tessellationOf(file, 3)).toBeNull();
});

test('a prism with a hole is written with the outline first', () => {
  // The loop is left open, since the writer repeats the first point itself.
  const square = (at: number, size: number): Point[] => [[at, at], [at + size, at], [at + size, at + size], [at, at + size]];
  const lines: string[] = [];
  const prism = { outer: square(0, 4), holes: [square(1, 1)], origin: [0, 0, 0], n: [0, 0, 1], x: [1, 0, 0], depth: 2 } satisfies Prism;
  // `push` returns the new length, which serves as the statement's number counted from 1. The
  // solid must be the last statement added.
  expect(prismLines((statement) => `#${lines.push(statement)}`, prism)).toBe(`#${lines.length}`);
  // The outer loop takes #1 to #4 for its points and #5 for its line, so the hole starts at #6 and
  // its line is #10.
  expect(lines.filter((line) => line.startsWith('IFCPOLYLINE'))).toEqual(['IFCPOLYLINE((#1,#2,#3,#4,#1))', 'IFCPOLYLINE((#6,#7,#8,#9,#6))']);
  expect(lines).toContain('IFCARBITRARYPROFILEDEFWITHVOIDS(.AREA.,$,#5,(#10))');
});

test('parameters of simple statements are read, others refused', () => {
  expect(parseArgs('#12,$, .T. ,(1.,2.)')).toEqual([{ ref: 12 }, null, { enum: 'T' }, [1, 2]]);
  expect(parseArgs('(),-1.5E-3')).toEqual([[], -0.0015]);
  // A number is read up to the next comma or closing bracket and must convert as a whole, which
  // refuses `1 2` and the typed measure. `1.,` fails on the empty value after its comma, `(1.` on
  // the missing bracket.
  for (const text of ["'a'", 'IFCLENGTHMEASURE(2.)', '1.,', '(1.', '1 2', '#x']) expect(() => parseArgs(text), text).toThrow('args');
});
