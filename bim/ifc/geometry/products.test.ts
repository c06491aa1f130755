/*
 * Builds small IFC files as text, opens them with Geometry and checks what would be drawn:
 * volumes, places, shared meshes, chosen representations and shading. Most checks go through a
 * helper that takes a product's pieces, rounds each mesh to 32 bits and only then applies the
 * piece's matrix, so a loss of precision shows up as a wrong number. The expected figures are
 * worked out by hand from the sizes in the text. The boolean kernel is state shared by the tests:
 * it is set before the first one and put back after each.
 */
import Module from 'manifold-3d';
import { afterEach, beforeAll, describe, expect, it } from 'vitest';
import { setBooleanKernel } from './booleans';
import { ifcFile } from './fixture';
import { apply, mul, type Matrix } from './math';
import type { Mesh } from './mesh';
import { Geometry } from './products';

type Kernel = Awaited<ReturnType<typeof Module>>;
let kernel: Kernel;
beforeAll(async () => {
  // Manifold is WebAssembly, so its module has to be loaded and set up before its classes can be
  // used.
  kernel = await Module();
  kernel.setup();
  setBooleanKernel(kernel);
});
// One test takes the kernel away; without this, those after it would run without a kernel too.
afterEach(() => setBooleanKernel(kernel));

/// The meshes of a product in world coordinates, as they leave the kernel: through 32-bit floats.
function drawn(geo: Geometry, pid: number): Mesh[] {
  return geo.pieces(pid).map((piece) => {
    // Several pieces may point to one stored mesh, and Geometry hands it out again later, so
    // rounding and moving are done to a copy.
    const mesh = geo.mesh(piece.geomId)!.copy();
    // Rounding has to come before the matrix. Near 5,000,000 neighbouring 32-bit floats are 0.5
    // apart, more than the wall's 0.2 of thickness, while within 2 of a mesh's centre the error
    // stays below a millionth.
    mesh.pos.set(Float32Array.from(mesh.pos));
    return mesh.transform(piece.matrix);
  });
}
const volumeOf = (geo: Geometry, pid: number): number => drawn(geo, pid).reduce((sum, mesh) => sum + mesh.volume, 0);

/**
 * Numbers below 10 belong to these lines and the files built on them start at 10; the streamed
 * test relies on that when it renumbers a wall.
 */
const COMMON = `
#1=IFCCARTESIANPOINT((0.,0.,0.)); #2=IFCAXIS2PLACEMENT3D(#1,$,$); #3=IFCDIRECTION((0.,0.,1.)); #4=IFCDIRECTION((1.,0.,0.));
#5=IFCCARTESIANPOINT((0.,0.)); #6=IFCDIRECTION((0.,1.,0.));
`;

/// A wall 4 × 0.2 × 3 along x, turned by 30 degrees about `at`, its profile centred; a door of 1 × 2.1 that
/// goes exactly through it; and a roof whose plane rises by 1 in 4 along the wall from 2 m at its start.
/// Above the door's head, at x = 2 to 3, the roof is at 2.5 m and more.
const wall = (at: string, clip = '$', item = 20): string => `${COMMON}
#10=IFCCARTESIANPOINT((${at})); #11=IFCDIRECTION((0.86602540378443865,0.5,0.)); #12=IFCAXIS2PLACEMENT3D(#10,#3,#11); #13=IFCLOCALPLACEMENT($,#12);
#14=IFCCARTESIANPOINT((2.,0.)); #15=IFCAXIS2PLACEMENT2D(#14,$); #16=IFCRECTANGLEPROFILEDEF(.AREA.,$,#15,4.,.2);
#20=IFCEXTRUDEDAREASOLID(#16,#2,#3,3.);
#21=IFCCARTESIANPOINT((0.,0.,2.)); #22=IFCDIRECTION((-.24253562503633297,0.,.97014250014533188)); #23=IFCAXIS2PLACEMENT3D(#21,#22,$); #24=IFCPLANE(#23);
#25=IFCHALFSPACESOLID(#24,.F.);
#26=IFCCARTESIANPOINT((-1.,-1.)); #27=IFCCARTESIANPOINT((2.,-1.)); #28=IFCCARTESIANPOINT((2.,1.)); #29=IFCCARTESIANPOINT((-1.,1.));
#30=IFCPOLYLINE((#26,#27,#28,#29,#26)); #31=IFCPOLYGONALBOUNDEDHALFSPACE(#24,.F.,#2,#30);
#32=IFCBOOLEANCLIPPINGRESULT(.DIFFERENCE.,#20,${clip});
#40=IFCSHAPEREPRESENTATION($,'Body','SweptSolid',(#${item})); #41=IFCPRODUCTDEFINITIONSHAPE($,$,(#40));
#42=IFCWALL('a',$,$,$,$,#13,#41,$,$);
#50=IFCCARTESIANPOINT((2.5,0.,0.)); #51=IFCAXIS2PLACEMENT3D(#50,$,$); #52=IFCLOCALPLACEMENT(#13,#51);
#53=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,1.,.2); #54=IFCEXTRUDEDAREASOLID(#53,#2,#3,2.1);
#55=IFCSHAPEREPRESENTATION($,'Body','SweptSolid',(#54)); #56=IFCPRODUCTDEFINITIONSHAPE($,$,(#55));
#57=IFCOPENINGELEMENT('b',$,$,$,$,#52,#56,$,$); #58=IFCRELVOIDSELEMENT('c',$,$,$,#42,#57);
`;
const NEAR = '0.,0.,0.';
const FAR = '5000000.,4000000.,120.';

describe('a wall with a door under a roof', () => {
  // the roof takes (1 + 0) / 2 · 4 · 0.2 over the whole wall, and (1 + 0.5) / 2 · 2 · 0.2 over its first half
  it.each([
    ['uncut', '$', 20, 2.4 - 0.42],
    ['under the whole roof', '#25', 32, 2.4 - 0.42 - 0.4],
    ['under half of it', '#31', 32, 2.4 - 0.42 - 0.3],
  ])('%s has the volume that is left, near the origin and at 5,000 km', (_, clip, item, volume) => {
    for (const at of [NEAR, FAR]) {
      const geo = new Geometry(ifcFile(wall(at, clip, item)));
      // Five places allow an error of 0.000005, which holds at the far place only if the vertices
      // were not rounded at map coordinates.
      expect(volumeOf(geo, 42)).toBeCloseTo(volume, 5);
      expect(geo.g.notes).toEqual([]);
    }
  });

  it('shows the hole without a boolean kernel too', () => {
    // The cut then has to come from code that does without the kernel, and must reach the same
    // volume: 2.4 less 0.42 for the door and 0.4 for the roof.
    setBooleanKernel(undefined);
    const geo = new Geometry(ifcFile(wall(NEAR, '#25', 32)));
    expect(volumeOf(geo, 42)).toBeCloseTo(2.4 - 0.42 - 0.4, 5);
  });

  it('keeps its vertices near its own origin, wherever it stands', () => {
    const geo = new Geometry(ifcFile(wall(FAR)));
    const [piece] = geo.pieces(42);
    // The wall is 4 long, so about its own centre no coordinate goes beyond 2.
    expect(Math.max(...geo.mesh(piece.geomId)!.pos.map(Math.abs))).toBeLessThan(2.01);
    // The centre is at (2, 0, 1.5) in the wall's frame, so this point is (0, -0.1, 0) there.
    // Turned by 30 degrees it becomes (0.1 · sin 30°, -0.1 · cos 30°, 0), hence the 0.05 in x.
    const corner = apply(piece.matrix, -2, -0.1, -1.5); // the wall's start, near side, bottom
    expect(corner[0]).toBeCloseTo(5_000_000 + 0.05, 6);
    expect(corner[1]).toBeCloseTo(4_000_000 - 0.1 * Math.cos(Math.PI / 6), 6);
    expect(corner[2]).toBeCloseTo(120, 6);
  });

  it('follows an edit of its opening', () => {
    const file = ifcFile(wall(NEAR));
    const geo = new Geometry(file);
    // This first question also fills the cache, so the second shows that an edit empties it.
    expect(volumeOf(geo, 42)).toBeCloseTo(2.4 - 0.42, 5);
    // The opening's height goes from 2.1 to 1, so it takes 1 · 0.2 · 1 = 0.2.
    file.set(54, 'IFCEXTRUDEDAREASOLID', [{ ref: 53 }, { ref: 2 }, { ref: 3 }, 1]);
    expect(volumeOf(geo, 42)).toBeCloseTo(2.4 - 0.2, 5);
  });

  it('is gone, with a note, when the opening swallows it', () => {
    // The opening becomes 20 × 2 × 9 about x = 2.5. It reaches from -7.5 to 12.5 along a wall that
    // runs from 0 to 4, and is thicker and higher than it.
    const geo = new Geometry(ifcFile(wall(NEAR).replace('#$,1.,.2)', '').replace('$,$,1.,.2)', '$,$,20.,2.)').replace('#3,2.1)', '#3,9.)')));
    expect(geo.pieces(42)).toEqual([]);
    expect(geo.g.notes).toEqual(['An element lies wholly inside its own openings and is cut away (as the file says)']);
  });
});

/// A wedge-like block used by maps: twice as it is, once mirrored, once stretched, once inside another map.
const MAPPED = `${COMMON}
#10=IFCCARTESIANPOINT((0.,0.)); #11=IFCCARTESIANPOINT((2.,0.)); #12=IFCCARTESIANPOINT((0.,1.)); #13=IFCPOLYLINE((#10,#11,#12,#10));
#14=IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#13); #15=IFCEXTRUDEDAREASOLID(#14,#2,#3,1.);
#16=IFCSHAPEREPRESENTATION($,'Body','SweptSolid',(#15)); #17=IFCREPRESENTATIONMAP(#2,#16);
#20=IFCCARTESIANPOINT((10.,0.,0.)); #21=IFCDIRECTION((0.,-1.,0.)); #22=IFCDIRECTION((-1.,0.,0.));
#23=IFCCARTESIANTRANSFORMATIONOPERATOR3D($,$,#20,$,$);
#24=IFCCARTESIANTRANSFORMATIONOPERATOR3D($,$,#20,2.,$);
#25=IFCCARTESIANTRANSFORMATIONOPERATOR3D($,#21,#20,$,$);
#26=IFCCARTESIANTRANSFORMATIONOPERATOR3DNONUNIFORM($,$,#20,1.,$,3.,1.);
#30=IFCMAPPEDITEM(#17,#23); #31=IFCMAPPEDITEM(#17,#24); #32=IFCMAPPEDITEM(#17,#25); #33=IFCMAPPEDITEM(#17,#26);
#34=IFCSHAPEREPRESENTATION($,'Body','MappedRepresentation',(#30)); #35=IFCREPRESENTATIONMAP(#2,#34); #36=IFCMAPPEDITEM(#35,#24);
#40=IFCLOCALPLACEMENT($,#2);
${[30, 31, 32, 33, 36]
  .map((item, i) => {
    const at = 50 + i * 5;
    return `#${at}=IFCSHAPEREPRESENTATION($,'Body','MappedRepresentation',(#${item})); #${at + 1}=IFCPRODUCTDEFINITIONSHAPE($,$,(#${at})); #${at + 2}=IFCFURNISHINGELEMENT('${i}',$,$,$,$,#40,#${at + 1},$);`;
  })
  .join('\n')}
`;

describe('mapped items', () => {
  const geo = new Geometry(ifcFile(MAPPED));
  // The block has a triangle with sides 2 and 1 as its base and is 1 high, so its volume is 1.
  // Doubling gives 2³ = 8 and stretching y by 3 gives 3. The nested map first moves by 10, then
  // doubles and moves by 10 again, so it starts at 2 · 10 + 10 = 30.
  it.each([
    ['moved', 52, 1, [10, 0, 0], [12, 1, 1]],
    ['scaled', 57, 8, [10, 0, 0], [14, 2, 2]],
    ['mirrored', 62, 1, [10, -1, 0], [12, 0, 1]],
    ['stretched', 67, 3, [10, 0, 0], [12, 3, 1]],
    ['inside another', 72, 8, [30, 0, 0], [34, 2, 2]],
  ])('%s: right place, size and side out, by a matrix without mirror or stretch', (_, pid, volume, min, max) => {
    const [mesh] = drawn(geo, pid);
    expect(mesh.volume).toBeCloseTo(volume, 5);
    mesh.bounds!.min.forEach((v, k) => expect(v).toBeCloseTo(min[k], 5));
    mesh.bounds!.max.forEach((v, k) => expect(v).toBeCloseTo(max[k], 5));
    const { matrix } = geo.pieces(pid)[0];
    // The transposed 3 × 3 part times itself holds the products of the columns with one another.
    // Equal lengths and right angles leave one value s on the diagonal and zeros beside it; for
    // the doubled block s is 4.
    const gram = mul(transposed(matrix), [...matrix.slice(0, 12), 0, 0, 0, 1]);
    const s = gram[0];
    [s, 0, 0, 0, 0, s, 0, 0, 0, 0, s].forEach((v, k) => expect(gram[k]).toBeCloseTo(v, 9));
    // normals belong to their triangles
    const { pos, nrm, idx } = mesh;
    // The order of a triangle's corners gives one normal and the mesh stores another. If a
    // mirrored use turned one but not the other, their product would be negative.
    for (let k = 0; k < idx.length; k += 3) {
      const [a, b, c] = [idx[k] * 3, idx[k + 1] * 3, idx[k + 2] * 3];
      const u = [0, 1, 2].map((i) => pos[b + i] - pos[a + i]);
      const v = [0, 1, 2].map((i) => pos[c + i] - pos[a + i]);
      const n = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
      expect(n[0] * nrm[a] + n[1] * nrm[a + 1] + n[2] * nrm[a + 2]).toBeGreaterThan(0);
    }
  });

  // Moving and even scaling fit in a piece's matrix, so those uses point to the one mesh kept for
  // the item. A mirror does not fit, so that use gets a baked mesh with an id of its own.
  it('share one mesh wherever a matrix can place it', () => {
    expect(geo.pieces(52)[0].geomId).toBe(geo.pieces(57)[0].geomId);
    expect(geo.pieces(52)[0].geomId).toBe(geo.pieces(72)[0].geomId);
    expect(geo.pieces(52)[0].geomId).not.toBe(geo.pieces(62)[0].geomId);
  });

  it('survive the sweep after a streamed product, its own meshes do not', () => {
    // The wall's lines from 10 up are moved by 100 to keep clear of the block's, so wall 42
    // becomes 142. Its common lines are cut off, as MAPPED has them already.
    const streamed = new Geometry(ifcFile(MAPPED + wall(NEAR).slice(COMMON.length).replace(/#(\d+)/g, (_, id) => `#${+id < 10 ? id : +id + 100}`)));
    // While tracking, meshes made for one product are listed for the next sweep and its pieces are
    // not remembered; meshes of mapped items are not listed.
    streamed.tracking = true;
    const [shared] = streamed.pieces(52);
    const [own] = streamed.pieces(142);
    expect(streamed.mesh(own.geomId)!.isEmpty).toBe(false);
    streamed.sweep();
    expect(streamed.mesh(shared.geomId)!.isEmpty).toBe(false);
    expect(streamed.mesh(own.geomId)).toBeUndefined();
    // Nothing was remembered for the wall, so it is drawn afresh instead of pointing to a mesh
    // that is gone.
    expect(streamed.pieces(142)).toHaveLength(1);
  });
});

/**
 * Matrices are stored column by column with the move in 12 to 14, which is left out here.
 */
const transposed = (m: Matrix): number[] => [m[0], m[4], m[8], 0, m[1], m[5], m[9], 0, m[2], m[6], m[10], 0, 0, 0, 0, 1];

describe('what is drawn', () => {
  // The shape takes the number given and the product the next one, so 30 makes product 31.
  const product = (id: number, type: string, reps: string, rest: string): string =>
    `#${id}=IFCPRODUCTDEFINITIONSHAPE($,$,(${reps})); #${id + 1}=${type}('${id}',$,$,$,$,#10,#${id},${rest});`;
  const geo = new Geometry(
    ifcFile(`${COMMON}
#10=IFCLOCALPLACEMENT($,#2); #11=IFCBLOCK(#2,1.,1.,1.); #12=IFCCSGSOLID(#11);
#20=IFCSHAPEREPRESENTATION($,'Body','CSG',(#12)); #21=IFCSHAPEREPRESENTATION($,'Box','BoundingBox',(#12));
#22=IFCSHAPEREPRESENTATION($,'Facetation','Surface Model',(#12)); #23=IFCSHAPEREPRESENTATION($,$,'Advanced_Brep',(#12));
#24=IFCSHAPEREPRESENTATION($,'Axis','Curve3D',(#12));
${product(30, 'IFCBEAM', '#24,#22,#20', '$,$')} ${product(32, 'IFCBEAM', '#21,#22,#24', '$,$')} ${product(34, 'IFCBEAM', '#23', '$,$')} ${product(36, 'IFCBEAM', '#24,#21', '$,$')}
${product(40, 'IFCOPENINGELEMENT', '#20', '$,$')} #50=IFCBEAM('x',$,$,$,$,#10,$,$,$);`),
  );

  it.each([
    ['the body alone when there is one', 31, [20]],
    ['else what could be a body by its type', 33, [22]],
    ['also without a name', 35, [23]],
    ['never axes and boxes', 37, []],
  ])('%s', (_, pid, reps) => {
    // Types are compared in capitals without spaces, hyphens or underscores, so 'Surface Model'
    // and 'Advanced_Brep' both count as bodies.
    expect(geo.bodyReps(pid)).toEqual(reps);
  });

  it('leaves out holes and products without a shape, unless holes are asked for', () => {
    // Product 37 is listed although it has only an axis and a box: the question is whether a
    // representation is set, not whether anything can be drawn from it.
    expect(geo.products()).toEqual([31, 33, 35, 37]);
    expect(geo.products({ types: ['IFCOPENINGELEMENT'] })).toEqual([41]);
    // The opening is only a subtype of what is asked for here, so the default exclusion has to be
    // emptied; named outright, as above, it is listed regardless.
    expect(geo.products({ types: ['IFCELEMENT'], exclude: [] })).toEqual([31, 33, 35, 37, 41]);
  });
});

it('pieces of one product round the corners that they share alike, however far apart their middles are', () => {
  // two triangles of a hillside with a side in common, the second one large
  const geo = new Geometry(ifcFile(`${COMMON}
#10=IFCCARTESIANPOINTLIST3D(((0.,0.,0.),(1.1,7.3,.123),(-3.,9.7,.457)),$); #11=IFCTRIANGULATEDFACESET(#10,$,$,((1,2,3)),$);
#12=IFCCARTESIANPOINTLIST3D(((1.1,7.3,.123),(411.3,300.7,1.),(-3.,9.7,.457)),$); #13=IFCTRIANGULATEDFACESET(#12,$,$,((1,2,3)),$);
#14=IFCSHAPEREPRESENTATION($,'Body','Tessellation',(#11,#13)); #15=IFCPRODUCTDEFINITIONSHAPE($,$,(#14)); #16=IFCLOCALPLACEMENT($,#2);
#17=IFCGEOGRAPHICELEMENT('a',$,$,$,$,#16,#15,$,$);`));
  // Corners are compared as text, so they match only if equal to the last digit. That needs one
  // centre for both pieces; with a centre each, the side in common would be rounded in two ways.
  const [near, far] = drawn(geo, 17).map(({ pos }) => Array.from({ length: pos.length / 3 }, (_, i) => pos.slice(3 * i, 3 * i + 3).join()));
  expect(near.filter((corner) => far.includes(corner))).toHaveLength(2);
});

it('the planes of a shallow roof stay flat, while a round thing is shaded as one surface', () => {
  // two planes of 10° with a ridge between them
  const roof = (cls: string) => ifcFile(`${COMMON}
#10=IFCCARTESIANPOINTLIST3D(((0.,0.,0.),(4.,0.,0.),(4.,2.,.35),(0.,2.,.35),(4.,4.,0.),(0.,4.,0.)));
#11=IFCTRIANGULATEDFACESET(#10,$,$,((1,2,3),(1,3,4),(4,3,5),(4,5,6)),$);
#12=IFCSHAPEREPRESENTATION($,'Body','Tessellation',(#11)); #13=IFCPRODUCTDEFINITIONSHAPE($,$,(#12)); #14=IFCLOCALPLACEMENT($,#2);
#20=${cls}('a',$,$,$,$,#14,#13,$,$);`);
  // Counts the vertices whose normal points straight up. Each plane rises 0.35 over 2, so its own
  // normal has a z of about 0.985 and stays below the limit; only a normal averaged across the
  // ridge passes it.
  const upright = (cls: string) => drawn(new Geometry(roof(cls)), 20)[0].nrm.filter((value, i) => i % 3 === 2 && value > 0.999).length;
  expect(upright('IFCROOF')).toBe(0);
  expect(upright('IFCPIPESEGMENT')).toBe(2); // at both ends of the ridge
});
