import { describe, expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { op } from '../../write/operation';
import { guid, openIfc, savedText } from '../../write/sample-model';
import { IfcEditor } from '../editor';
import { bodyItems, leaves, report, solidTree } from './body';
import { loops, meshToPrism, meshVolume, parseArgs, type Point2, prismLines, simplify } from './prism';
import { profileInfo, profileOf, setProfileSize } from './profile';
import { tessellationOf } from './tessellation';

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
    const id = 100 + at * 10;
    return `#${id}=IFCSHAPEREPRESENTATION($,${ident},'X',(${items}));\n#${id + 1}=IFCPRODUCTDEFINITIONSHAPE($,$,(#${id}));\n#${id + 2}=IFCWALL('${guid(`w${at}`)}',$,'W${at}',$,$,$,#${id + 1},$,$);`;
  }).join('\n');

const open = async (...bodies: Parameters<typeof walls>) => {
  const model = await openIfc(`${SOLIDS}\n${walls(...bodies)}`);
  return { ...model, file: model.api.file(model.mid) };
};

test('products are judged by all that their bodies are made of', async () => {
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
  expect([found.products, found.parametric, found.share]).toEqual([8, 4, 50]);
  expect([leaves(solidTree(file, 15)), leaves(solidTree(file, 4)), leaves(null)]).toEqual([2, 0, 0]);
  expect(bodyItems(file, 102)).toEqual([{ rep: 100, type: 'X', items: [3] }]);
  const empty = report((await open()).file);
  expect([empty.products, empty.share]).toEqual([0, undefined]);
});

test('a profile is resized in place, and the edit can be undone', async () => {
  const model = await open('#3');
  const { file } = model;
  expect(profileInfo(file, 1)).toEqual({ id: 1, cls: 'IFCRECTANGLEPROFILEDEF', shape: 'rectangle', xDim: 200, yDim: 300 });
  expect(profileInfo(file, 999)).toBeNull();
  const before = savedText(model);
  expect([setProfileSize(file, 3, { xDim: 100, yDim: 0 }), setProfileSize(file, 3, { radius: 5 }), setProfileSize(file, 6, { radius: 5 })]).toEqual([false, false, false]);
  expect(savedText(model)).toBe(before);

  const editor = new IfcEditor(IfcEngine, { api: model.api, modelID: model.mid });
  editor.modelChange(op((w) => {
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
  expect(tessellationOf(file, 18)?.indices).toEqual([4, 5, 6]);
  expect(tessellationOf(file, 3)).toBeNull();
});

describe('prisms', () => {
  test.each<[string, [number, number][], number[][] | null]>([
    ['a triangle', [[1, 2], [2, 3], [3, 1]], [[1, 2, 3]]],
    ['a fork', [[1, 2], [2, 3], [3, 1], [1, 4]], null],
    ['a loose end', [[1, 2], [2, 1], [3, 4]], null],
    ['a tail', [[1, 2], [2, 3], [3, 2]], null],
  ])('%s of edges', (_, edges, expected) => expect(loops(edges)).toEqual(expected));

  test('points on a straight run go, corners stay', () => {
    expect(simplify([[0, 0], [5, 0], [10, 0], [10, 10], [0, 10]], 0.001)).toEqual([[0, 0], [10, 0], [10, 10], [0, 10]]);
    expect(simplify([[0, 0], [1, 0], [2, 0]], 1000)).toHaveLength(3);
  });

  /// An upright body over an outline, its caps as fans: right for outlines that their first point sees whole.
  const body = (outline: Point2[], height: number, top: Point2[] = outline) => {
    const n = outline.length;
    const positions = [...outline.flatMap(([x, y]) => [x, y, 0]), ...top.flatMap(([x, y]) => [x, y, height])];
    const indices = outline.flatMap((_, at) => {
      const next = (at + 1) % n;
      const fan = at > 0 && next > 0 ? [0, next, at, n, n + at, n + next] : [];
      return [at, next, n + next, at, n + next, n + at, ...fan];
    });
    return { positions, indices };
  };
  const square: Point2[] = [[0, 0], [1, 0], [1, 1], [0, 1]];

  test('a cube has a volume, also inside out', () => {
    const { positions, indices } = body(square, 1);
    expect([meshVolume(positions, indices), meshVolume(positions, indices.toReversed())]).toEqual([1, -1]);
  });

  const L: Point2[] = [[0, 0], [4, 0], [4, 1], [1, 1], [1, 3], [0, 3]];
  test.each([
    ['an L in metres', L, 3, 1],
    ['the same in millimetres', L, 3, 1000],
    ['one of two centimetres', L, 3, 0.005],
  ])('%s is found again', (_, outline, height, k) => {
    const scaled = outline.map(([x, y]): Point2 => [x * k + 7 * k, y * k]);
    const { positions, indices } = body(scaled, height * k);
    const prism = meshToPrism(positions, indices)!;
    expect(prism.n).toEqual([0, 0, 1]);
    expect(prism.outer).toHaveLength(6);
    expect(prism.depth / k).toBeCloseTo(3, 9);
    // its own profile at its own place gives the same corners
    const y = [prism.n[1] * prism.x[2] - prism.n[2] * prism.x[1], prism.n[2] * prism.x[0] - prism.n[0] * prism.x[2], 0];
    const corners = prism.outer.map(([u, v]) => [0, 1].map((axis) => Number(((prism.origin[axis] + u * prism.x[axis] + v * y[axis]) / k).toFixed(6)) + 0).join());
    expect(corners.sort()).toEqual(outline.map(([u, v]) => `${u + 7},${v}`).sort());
    expect(prism.origin[2] / k).toBeCloseTo(0, 9);
  });

  test('a hole stays a hole', () => {
    const outer = square.map(([x, y]): Point2 => [x * 4, y * 4]);
    const inner = square.map(([x, y]): Point2 => [x + 1, y + 1]);
    const at = (ring: number, corner: number, top: number) => ring * 4 + (corner % 4) + top * 8;
    const positions = [0, 2].flatMap((z) => [...outer, ...inner].flatMap(([x, y]) => [x, y, z]));
    const indices = [0, 1, 2, 3].flatMap((c) => [
      ...[at(0, c, 0), at(0, c + 1, 0), at(0, c + 1, 1), at(0, c, 0), at(0, c + 1, 1), at(0, c, 1)],
      ...[at(1, c, 0), at(1, c + 1, 1), at(1, c + 1, 0), at(1, c, 0), at(1, c, 1), at(1, c + 1, 1)],
      ...[at(0, c, 1), at(0, c + 1, 1), at(1, c + 1, 1), at(0, c, 1), at(1, c + 1, 1), at(1, c, 1)],
      ...[at(0, c, 0), at(1, c + 1, 0), at(0, c + 1, 0), at(0, c, 0), at(1, c, 0), at(1, c + 1, 0)],
    ]);
    const prism = meshToPrism(positions, indices)!;
    expect([prism.outer.length, prism.holes.map((hole) => hole.length), prism.depth]).toEqual([4, [4], expect.closeTo(2, 9)]);
    const lines: string[] = [];
    expect(prismLines((statement) => `#${lines.push(statement)}`, prism)).toBe(`#${lines.length}`);
    expect(lines.filter((line) => line.startsWith('IFCPOLYLINE'))).toEqual(['IFCPOLYLINE((#1,#2,#3,#4,#1))', 'IFCPOLYLINE((#6,#7,#8,#9,#6))']);
    expect(lines).toContain('IFCARBITRARYPROFILEDEFWITHVOIDS(.AREA.,$,#5,(#10))');
  });

  test.each([
    ['a tapered body', body(square, 1, [[0.2, 0], [1, 0], [1, 1], [0, 1]])],
    ['a slightly leaning one', body(square, 1, square.map(([x, y]): Point2 => [x + 0.01, y + 0.02]))],
    ['an open one', { ...body(square, 1), indices: body(square, 1).indices.slice(3) }],
    ['one inside out', { ...body(square, 1), indices: body(square, 1).indices.toReversed() }],
    ['nothing', { positions: [], indices: [] }],
  ])('%s is none', (_, { positions, indices }) => expect(meshToPrism(positions, indices)).toBeNull());
});

test('parameters of simple statements are read, others refused', () => {
  expect(parseArgs('#12,$, .T. ,(1.,2.)')).toEqual([{ ref: 12 }, null, { enum: 'T' }, [1, 2]]);
  expect(parseArgs('(),-1.5E-3')).toEqual([[], -0.0015]);
  for (const text of ["'a'", 'IFCLENGTHMEASURE(2.)', '1.,', '(1.', '1 2', '#x']) expect(() => parseArgs(text), text).toThrow('args');
});
