/*
 * Runs the IFCX code from layers to files. The first groups work on small hand-written nodes:
 * loading imports, resolving inheritance and checking values against schemas. One shared room is
 * then composed, mapped to a model and written out as IFC4 and as IFCX. The last tests start from
 * IFC text instead, send it through IFCX and back to STEP, and check the matrix inverse on its
 * own.
 */
import { describe, expect, it } from 'vitest';
import { IfcAPI } from '../../api';
import { Geometry } from '../../geometry/products';
import { IfcFile } from '../../model';
import { schemaFaults } from '../schema-check';
import { buildIfcx, ifcxText } from './build';
import { compose, expand, loadLayers, resolveNode } from './compose';
import { parseIfcx, type DataNode, type IfcxFile, type Json } from './file';
import { ifcxModelOf, rigidInverse } from './from-ifc';
import { modelOf } from './model';
import { CLASS, COLOUR, MESH, OPACITY, TRANSFORM } from './names';
import { ifcxToStep } from './open';
import { ifcxModelToIfc4 } from './to-ifc4';
import { validateNode } from './validate';

/**
 * A layer with no schemas; the imports are given by address alone.
 */
const file = (data: DataNode[], imports: string[] = []): IfcxFile => ({ imports: imports.map((uri) => ({ uri })), schemas: {}, data });
const treeOf = (data: DataNode[]) => compose([{ uri: '', file: file(data) }]);
const cls = (code: string) => ({ [CLASS]: { code } });
/**
 * A pure shift. Matrices are rows here, with the shift in the last one.
 */
const at = (x: number, y: number, z: number): Json => ({ transform: [[1, 0, 0, 0], [0, 1, 0, 0], [0, 0, 1, 0], [x, y, z, 1]] });
/**
 * Four points and four triangles, twelve indices in all. There are no face vertex counts, so the
 * reader has to assume triangles.
 */
const tetra: Json = { points: [[0, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]], faceVertexIndices: [0, 2, 1, 0, 1, 3, 1, 2, 3, 2, 0, 3] };

describe('layers', () => {
  it('come deepest import first, each address once, eight deep', async () => {
    // Layer n imports layer n + 1, up to f12, so the chain is longer than the limit of eight.
    const chain = (n: number) => JSON.stringify(file([], n < 12 ? [`f${n + 1}`] : []));
    const { layers, issues } = await loadLayers(file([], ['f1']), { resolve: async (uri) => chain(Number(uri.slice(1))) });
    // The root has the empty address and comes last, after all that it builds on. f9 is refused
    // without being read, so there is one warning and f10 never turns up.
    expect(layers.map(({ uri }) => uri)).toEqual(['f8', 'f7', 'f6', 'f5', 'f4', 'f3', 'f2', 'f1', '']);
    expect(issues).toEqual([{ level: 'warning', code: 'ifcx.imp.deep', vars: { uri: 'f9' } }]);
  });

  it('survive imports that are missing, broken or import each other', async () => {
    // a and b import each other, "bad" is no valid JSON, and "gone" has no text, so the resolver
    // returns undefined for it.
    const texts: Record<string, string> = { a: JSON.stringify(file([], ['b'])), b: JSON.stringify(file([], ['a'])), bad: '{' };
    const root: IfcxFile = { ...file([], ['a', 'bad', 'gone', 'a']), schemas: {} };
    // A checksum brings a notice but does not keep the layer out: a is still among the layers
    // below.
    root.imports[0].integrity = 'x';
    const { layers, issues } = await loadLayers(root, { resolve: async (uri) => texts[uri] });
    // a is imported twice by the root and once by b, yet stands here once.
    expect(layers.map(({ uri }) => uri)).toEqual(['b', 'a', '']);
    expect(issues.map(({ code, vars }) => [code, vars.uri])).toEqual([['ifcx.imp.integrity', 'a'], ['ifcx.imp.bad', 'bad'], ['ifcx.imp.missing', 'gone']]);
  });
});

describe('a node', () => {
  // x comes from a, y from b as the later heir, and z from the node itself. A child set to null
  // takes away the inherited one of that name, so door goes and window stays.
  it('takes what it inherits, the later over the earlier, its own over all', () => {
    const tree = treeOf([
      { path: 'a', attributes: { x: 1, y: 1, z: 1 }, children: { door: 'd', window: 'w' } },
      { path: 'b', attributes: { y: 2, z: 2 } },
      { path: 'n', attributes: { z: 3 }, children: { door: null }, inherits: { one: 'a', two: 'b', three: 'gone' } },
    ]);
    expect(resolveNode(tree, 'n')).toMatchObject({ attributes: { x: 1, y: 2, z: 3 } });
    expect(Object.keys(resolveNode(tree, 'n')!.children)).toEqual(['window']);
    // The node has been resolved twice by now, but its missing ancestor is reported once.
    expect([tree.issues.map(({ code }) => code), resolveNode(tree, 'gone')]).toEqual([['ifcx.cmp.inherit-missing'], null]);
  });

  // The cut costs nothing else: n keeps its own attribute, and each loop is reported once.
  it('that inherits or contains itself is cut there', () => {
    const tree = treeOf([{ path: 'n', attributes: { x: 1 }, inherits: { me: 'n' } }, { path: 'root', children: { a: 'loop' } }, { path: 'loop', children: { again: 'loop' } }]);
    expect(resolveNode(tree, 'n')?.attributes).toEqual({ x: 1 });
    expect(expand(tree)).toHaveLength(1);
    expect(tree.issues.map(({ code }) => code)).toEqual(['ifcx.cmp.inherit-cycle', 'ifcx.cmp.child-cycle']);
  });

  it('is held against the schemas', () => {
    // One attribute with a required w and an optional d. None of the values below has a d, and it
    // is never reported.
    const schemas = { size: { value: { dataType: 'Object' as const, objectRestrictions: { values: { w: { dataType: 'Real' as const }, d: { dataType: 'Real' as const, optional: true } } } } } };
    const codes = (value: Json) => validateNode({ size: value }, schemas, 'p').map(({ code, where }) => [code, where]);
    // The null value is refused as a whole, so its issue names no inner field.
    expect([codes({ w: 1 }), codes({ w: 'x' }), codes({}), codes(null)]).toEqual([[], [['ifcx.val.type', 'w']], [['ifcx.val.missing', 'w']], [['ifcx.val.null', undefined]]]);
    // Every JavaScript object inherits a toString, so a careless lookup in the schemas would find
    // one. The name has to count as unknown.
    expect(validateNode({ toString: 1 }, schemas, 'p')[0].code).toBe('ifcx.val.unknown');
  });
});

/**
 * Has no building on purpose of the implicit one, a group (g) between the wall and its shapes, a
 * node without shape or class (r), and a shape without a class (t). The transforms add up: the
 * storey lies at Z 3, and the wall at X 5 within it.
 */
const room: DataNode[] = [
  { path: 'p', attributes: cls('IfcProject'), children: { Site: 's' } },
  { path: 's', attributes: cls('IfcSite'), children: { Ground: 'l' } },
  { path: 'l', attributes: { ...cls('IfcBuildingStorey'), [TRANSFORM]: at(0, 0, 3) }, children: { Wall: 'w', Thing: 't' } },
  { path: 'w', attributes: { ...cls('IfcWall'), [TRANSFORM]: at(5, 0, 0), [COLOUR]: [1, 0, 0], 'bsi::ifc::prop::Pset_WallCommon': { IsExternal: true }, 'bsi::ifc::prop::Height': 2.5, 'nlsfb::class': { code: '21.1' } }, children: { Group: 'g', Note: 'r' } },
  { path: 'g', attributes: { [TRANSFORM]: at(0, 1, 0), Lost: 1 }, children: { Body: 'm', Glass: 'm2' } },
  { path: 'm', attributes: { [MESH]: tetra, [TRANSFORM]: at(0, 0, 2) } },
  { path: 'm2', attributes: { [MESH]: tetra, [OPACITY]: 0.5 } },
  { path: 'r', attributes: { note: 'kept' } },
  { path: 't', attributes: { [MESH]: tetra, [COLOUR]: [1, 0, 0] } },
];

describe('the building', () => {
  // Mapped once and shared by the tests of this group, which therefore must not change it.
  const { model, issues } = modelOf(expand(treeOf(room)));
  const storey = model.sites[0].buildings[0].storeys[0];

  it('has its elements in their places, and keeps what it does not know', () => {
    expect([model.sites[0].buildings[0].name, model.sites[0].buildings[0].implicit, storey.elevation]).toEqual(['Building', true, 3]);
    const [wall, thing] = storey.elements;
    // The wall's world place is (5, 0, 0) plus the storey's (0, 0, 3). Its first mesh lies at (0,
    // 0, 2) within the group at (0, 1, 0), so at (0, 1, 2) in the wall's frame; the second has
    // just the group's shift.
    expect([wall.placement[3], wall.meshes.map(({ matrix }) => matrix[3]), wall.raw.map(({ name }) => name)]).toEqual([[5, 0, 3, 1], [[0, 1, 2, 1], [0, 1, 0, 1]], ['Note']]);
    // Height is written as a property but is a number of a known quantity, so it lands in the
    // quantities, in the set without a name.
    expect([wall.props, wall.quantities, wall.classifications[0].code]).toEqual([[{ name: 'Pset_WallCommon', values: { IsExternal: true } }], [{ name: '', values: { Height: 2.5 } }], '21.1']);
    expect(thing.ifcClass).toBe('IfcBuildingElementProxy');
    // Lost stands on the group, which has no place in the model, so it is reported. The issues
    // follow the order of the tree: wall first, then thing.
    expect(issues.map(({ code, vars }) => [code, vars.attrs ?? vars.name])).toEqual([['ifcx.map.dropped', 'Lost'], ['ifcx.map.no-class', 'Thing']]);
  });

  it('becomes IFC4 that fits its schema, with shared styles', () => {
    const out = new IfcFile(new TextEncoder().encode(ifcxModelToIfc4(model)));
    expect(schemaFaults(out)).toEqual([]);
    // Three shapes share two styles: opaque red serves the wall's body and the thing, and red at
    // half opacity the glass, which takes its colour from the wall. The thing is a proxy and so
    // not counted as a wall.
    expect(['IFCWALL', 'IFCTRIANGULATEDFACESET', 'IFCSURFACESTYLE', 'IFCPROPERTYSET', 'IFCQUANTITYLENGTH'].map((type) => out.ofType(type).length)).toEqual([1, 3, 2, 1, 1]);
    // Transparency is the opposite of opacity: 1 becomes 0, and 0.5 stays 0.5.
    expect(out.ofType('IFCSURFACESTYLERENDERING').map((id) => out.attr(id, 'Transparency'))).toEqual([0, 0.5]);
  });

  it('writes as a file that reads back the same', async () => {
    const text = ifcxText(buildIfcx(model));
    const again = modelOf(expand(compose([{ uri: '', file: parseIfcx(text) }])));
    // Compares what should survive the writing; of meshes and raw nodes just the number.
    const elements = (of: typeof model) => of.sites[0].buildings[0].storeys[0].elements.map(({ name, placement, meshes, props, raw }) => ({ name, at: placement[3], meshes: meshes.length, props, raw: raw.length }));
    expect(elements(again.model)).toEqual(elements(model));
    expect((await ifcxToStep(text)).issues.filter(({ level }) => level === 'error')).toEqual([]);
  });
});

it('an open model goes out in SI units, with the ground of its site, and comes back with its own attributes', async () => {
  // In millimetres. The site lies at X 5000 and has a triangle as its ground. The wall has two
  // layers of the same material, the door a list of two different ones. The door states a width
  // itself, while its OperationType and the set Fire come from its type.
  const text = `DATA;
#1=IFCPROJECT('p',$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3)); #3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#4=IFCSITE('s',$,'Site',$,$,#5,#20,'Meadow',$,$,$,3000.,$,$); #5=IFCLOCALPLACEMENT($,#6); #6=IFCAXIS2PLACEMENT3D(#7,$,$); #7=IFCCARTESIANPOINT((5000.,0.,0.));
#8=IFCWALL('w',$,'Wall',$,$,$,$,$,$); #9=IFCRELAGGREGATES('a',$,$,$,#1,(#4)); #10=IFCRELCONTAINEDINSPATIALSTRUCTURE('c',$,$,$,(#8,#18),#4); #18=IFCDOOR('o',$,'Door',$,$,$,$,$,$,900.,$,$,$);
#30=IFCDOORTYPE('t',$,'T',$,$,(#32),$,$,$,.DOOR.,.SINGLE_SWING_LEFT.,$,$); #32=IFCPROPERTYSET('x',$,'Fire',$,(#33)); #33=IFCPROPERTYSINGLEVALUE('Rating',$,IFCLABEL('T30'),$); #31=IFCRELDEFINESBYTYPE('u',$,$,$,(#18),#30);
#11=IFCELEMENTQUANTITY('q',$,'Q',$,$,(#12)); #12=IFCQUANTITYLENGTH('Length',$,$,4000.,$); #13=IFCRELDEFINESBYPROPERTIES('d',$,$,$,(#8),#11);
#14=IFCPROPERTYSET('e',$,'E',$,(#15,#16)); #15=IFCPROPERTYSINGLEVALUE('Width',$,IFCLENGTHMEASURE(200.),$); #16=IFCPROPERTYENUMERATEDVALUE('Status',$,(IFCLABEL('NEW'),IFCLABEL('OTHER')),$);
#17=IFCRELDEFINESBYPROPERTIES('f',$,$,$,(#8),#14);
#20=IFCPRODUCTDEFINITIONSHAPE($,$,(#21)); #21=IFCSHAPEREPRESENTATION($,'Body','Tessellation',(#22));
#22=IFCTRIANGULATEDFACESET(#23,$,$,((1,2,3)),$); #23=IFCCARTESIANPOINTLIST3D(((0.,0.,0.),(1000.,0.,0.),(0.,1000.,0.)));
#40=IFCMATERIAL('Oak',$,$); #41=IFCMATERIAL('Glass',$,$); #42=IFCMATERIALLAYER(#40,20.,$,$,$,$,$); #43=IFCMATERIALLAYERSET((#42,#42),$,$); #44=IFCMATERIALLAYERSETUSAGE(#43,.AXIS2.,.POSITIVE.,0.,$);
#45=IFCRELASSOCIATESMATERIAL('m',$,$,$,(#8),#44); #46=IFCMATERIALLIST((#40,#41)); #47=IFCRELASSOCIATESMATERIAL('n',$,$,$,(#18),#46);
#50=IFCCLASSIFICATION($,$,$,'Uniclass',$,$,$); #51=IFCCLASSIFICATIONREFERENCE($,'Ss_25','Walls',#50,$,$); #52=IFCRELASSOCIATESCLASSIFICATION('k',$,$,$,(#8),#51);
ENDSEC;`;
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const model = await ifcxModelOf(api, api.OpenModel(new TextEncoder().encode(text)));
  // Both are contained directly in the site, so no building or storey is involved.
  const [wall, leaf] = model.sites[0].elements;
  // Fire is the last set, because the door's own attributes stand before it.
  expect([wall.material, leaf.material, leaf.props.at(-1)]).toEqual(['Oak', undefined, { name: 'Fire', values: { Rating: 'T30' } }]);
  // 4000 mm and 200 mm arrive as 4 and 0.2. The wall states no attributes of its own, so no set
  // without a name appears.
  expect([wall.quantities, wall.props]).toEqual([[{ name: 'Q', values: { Length: 4 } }], [{ name: 'E', values: { Width: 0.2, Status: 'NEW, OTHER' } }]]);
  const { text: back, issues } = await ifcxToStep(ifcxText(buildIfcx(model)));
  const again = new IfcFile(new TextEncoder().encode(back));
  expect([issues, again.attr(again.ofType('IFCCLASSIFICATIONREFERENCE')[0], 'Identification'), again.attr(again.ofType('IFCCLASSIFICATION')[0], 'Name')]).toEqual([[], 'Ss_25', 'Uniclass']);
  const [site, door] = ['IFCSITE', 'IFCDOOR'].map((type) => again.ofType(type)[0]);
  // 3000 mm of elevation and 900 mm of width return as 3 and 0.9, since the written file is in
  // metres.
  expect([again.attr(site, 'LongName'), again.attr(site, 'RefElevation'), again.attr(door, 'OverallWidth'), again.attr(door, 'OperationType')]).toEqual(['Meadow', 3, 0.9, { enum: 'SINGLE_SWING_LEFT' }]);
  const geometry = new Geometry(again);
  const [ground] = geometry.pieces(site);
  // The triangle spans one metre from the origin of the site, which lies at X 5. A shift applied
  // twice or lost would show here.
  expect(geometry.mesh(ground.geomId)!.copy().transform(ground.matrix).bounds).toEqual({ min: [5, 0, 0], max: [6, 1, 0] });
});

it('turns a coordination matrix back', () => {
  // A quarter turn about Z, scaled by 2 and moved by (5, 6, 7), column-major. It takes (1, 2, 3)
  // to (1, 8, 13), and the inverse has to lead back.
  const m = [0, 2, 0, 0, -2, 0, 0, 0, 0, 0, 2, 0, 5, 6, 7, 1];
  const back = rigidInverse(m);
  const apply = (a: number[], [x, y, z]: number[]) => [0, 1, 2].map((r) => a[r] * x + a[r + 4] * y + a[r + 8] * z + a[r + 12]);
  expect(apply(back, apply(m, [1, 2, 3]))).toEqual([1, 2, 3]);
});
