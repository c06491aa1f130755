/*
 * Builds small IFC texts in memory, meshes their items and compares volumes, bounds, areas,
 * colours and notes with values worked out by hand. The boolean kernel is shared by all tests: it
 * is loaded once before them, and some boolean cases take it away to see what happens without it.
 * The files and some contexts are made while the tests are being collected, before the kernel
 * exists, so meshes are only asked for inside the tests.
 */
import Module from 'manifold-3d';
import { afterEach, beforeAll, describe, expect, it } from 'vitest';
import { setBooleanKernel } from './booleans';
import { GeoCtx } from './context';
import { ifcFile } from './fixture';
import { itemMesh } from './items';
import { Geometry } from './products';

type Kernel = Awaited<ReturnType<typeof Module>>;
let kernel: Kernel;
beforeAll(async () => {
  kernel = await Module();
  // The library needs this call before its classes can be used.
  kernel.setup();
  setBooleanKernel(kernel);
});
// An expectation that fails while the kernel is unset ends its test there, so it is put back here
// and not in the test itself.
afterEach(() => setBooleanKernel(kernel));

/**
 * Takes numbers 1 to 3, so files that begin with it number their own lines from 10.
 */
const ORIGIN = '#1=IFCCARTESIANPOINT((0.,0.,0.)); #2=IFCAXIS2PLACEMENT3D(#1,$,$); #3=IFCDIRECTION((0.,0.,1.));';

describe('primitives', () => {
  const g = new GeoCtx(
    ifcFile(`${ORIGIN}
#10=IFCBLOCK(#2,2.,3.,4.); #11=IFCRECTANGULARPYRAMID(#2,2.,3.,4.); #12=IFCRIGHTCIRCULARCYLINDER(#2,4.,2.);
#13=IFCRIGHTCIRCULARCONE(#2,4.,2.); #14=IFCSPHERE(#2,2.); #15=IFCCSGSOLID(#10);`),
  );
  // Radius 2 and height 4 give π·2²·4 = 16π for the cylinder and a third of that for the cone;
  // likewise the pyramid has a third of the block's 24.
  it.each([
    ['a block stands with its corner at the origin', 10, 24, [0, 0, 0], [2, 3, 4]],
    ['a pyramid too', 11, 8, [0, 0, 0], [2, 3, 4]],
    ['a cylinder about its axis', 12, 16 * Math.PI, [-2, -2, 0], [2, 2, 4]],
    ['a cone too', 13, (16 * Math.PI) / 3, [-2, -2, 0], [2, 2, 4]],
    ['a sphere about its centre', 14, (32 * Math.PI) / 3, [-2, -2, -2], [2, 2, 2]],
    ['a solid is what its tree says', 15, 24, [0, 0, 0], [2, 3, 4]],
  ])('%s', (_, id, volume, min, max) => {
    const mesh = itemMesh(g, id)!;
    // Flat facets only come near a round solid's volume, hence a relative tolerance. The bounds
    // below are strict, so a round mesh needs corners where the circle crosses the axes.
    expect(Math.abs(mesh.volume / volume - 1)).toBeLessThan(0.005);
    mesh.bounds!.min.forEach((v, k) => expect(v).toBeCloseTo(min[k], 6));
    mesh.bounds!.max.forEach((v, k) => expect(v).toBeCloseTo(max[k], 6));
  });
});

describe('boolean results', () => {
  // The blocks span 0 to 2 and 1 to 3 on every axis and share a unit cube: 8 − 1 = 7, 8 + 8 − 1 =
  // 15, and 1. In #25 the half-space takes the 4 below z = 1, and the upper 4 loses the shared
  // cube, leaving 3.
  const file = ifcFile(`${ORIGIN}
#10=IFCBLOCK(#2,2.,2.,2.); #11=IFCCARTESIANPOINT((1.,1.,1.)); #12=IFCAXIS2PLACEMENT3D(#11,$,$); #13=IFCBLOCK(#12,2.,2.,2.);
#14=IFCPLANE(#12); #15=IFCHALFSPACESOLID(#14,.T.); #16=IFCSPHERE(#12,.9);
#20=IFCBOOLEANRESULT(.DIFFERENCE.,#10,#13); #21=IFCBOOLEANRESULT(.UNION.,#10,#13); #22=IFCBOOLEANRESULT(.INTERSECTION.,#10,#13);
#23=IFCBOOLEANRESULT(.DIFFERENCE.,#10,#15); #24=IFCBOOLEANRESULT(.INTERSECTION.,#10,#15); #25=IFCBOOLEANRESULT(.DIFFERENCE.,#20,#15);`);
  const missing = 'Booleans are not cut (no boolean engine loaded)';
  it.each([
    ['a difference', 20, 7, 8, [missing]],
    ['a union, its operands only joined without a kernel', 21, 15, 16, []],
    ['an intersection', 22, 1, 8, [missing]],
    // the plane z = 1 looks up, away from the half-space below it
    ['a half-space taken off', 23, 4, 4, []],
    ['any other operation with a half-space', 24, 8, 8, ['Only differences with half-spaces are cut']],
    // the half-space comes first, and what is left of the block is then cut through
    ['a result of results', 25, 3, 3, []],
  ])('%s', (_, id, volume, withoutKernel, notes) => {
    const g = new GeoCtx(file);
    expect(itemMesh(g, id)!.volume).toBeCloseTo(volume, 4);
    // The table lists the notes of the run without a kernel; with one, only the missing engine
    // goes unmentioned.
    expect(g.notes).toEqual(notes.filter((note) => note !== missing));
    setBooleanKernel(undefined);
    // A fresh context, since notes gather in it and those of the first run would be counted again.
    const plain = new GeoCtx(file);
    expect(itemMesh(plain, id)!.volume).toBeCloseTo(withoutKernel, 4);
    expect(plain.notes).toEqual(notes);
  });
});

/// A cube's points and its six faces as an item of polygons states them, the last with a square hole.
const POINTS = '((0.,0.,0.),(2.,0.,0.),(2.,2.,0.),(0.,2.,0.),(0.,0.,2.),(2.,0.,2.),(2.,2.,2.),(0.,2.,2.),(.5,.5,2.),(1.5,.5,2.),(1.5,1.5,2.),(.5,1.5,2.))';
/**
 * Indexes count from 1, and each face runs counter-clockwise seen from outside.
 */
const FACES = [[1, 4, 3, 2], [1, 2, 6, 5], [2, 3, 7, 6], [3, 4, 8, 7], [4, 1, 5, 8], [5, 6, 7, 8]];

describe('face sets', () => {
  const polygons = FACES.map((face, i) => `#${20 + i}=IFCINDEXEDPOLYGONALFACE((${face.join()}));`).join(' ');
  const triangles = FACES.flatMap(([a, b, c, d]) => [`(${a},${b},${c})`, `(${a},${c},${d})`]).join();
  // The table of #34 swaps points 1 with 4, 2 with 3, 5 with 8 and 6 with 7, which mirrors the
  // cube in y and so reverses every face.
  const lines = `${ORIGIN} #10=IFCCARTESIANPOINTLIST3D(${POINTS}); ${polygons}
#30=IFCINDEXEDPOLYGONALFACEWITHVOIDS((5,6,7,8),((9,10,11,12)));
#31=IFCPOLYGONALFACESET(#10,.T.,(#20,#21,#22,#23,#24,#25),$); #32=IFCPOLYGONALFACESET(#10,.F.,(#30),$);
#33=IFCTRIANGULATEDFACESET(#10,$,.T.,(${triangles}),$);
#34=IFCPOLYGONALFACESET(#10,$,(#20,#21,#22,#23,#24,#25),(4,3,2,1,8,7,6,5));
#40=IFCCOLOURRGBLIST(((1.,0.,0.),(0.,1.,0.))); #41=IFCINDEXEDCOLOURMAP(#31,.5,#40,(1,2,2,2,2,2));
#50=IFCSHAPEREPRESENTATION($,'Body','Tessellation',(#31)); #51=IFCPRODUCTDEFINITIONSHAPE($,$,(#50)); #52=IFCLOCALPLACEMENT($,#2);
#53=IFCFURNITURE('a',$,$,$,$,#52,#51,$,$);`;
  const g = new GeoCtx(ifcFile(lines));

  it('close cubes of polygons and of triangles, also through an index table that turns them inside out', () => {
    for (const id of [31, 33, 34]) expect(itemMesh(g, id)!.volume).toBeCloseTo(8, 9);
  });

  it('leave the holes of a face open', () => {
    const { pos, idx } = itemMesh(g, 32)!;
    // The sheet lies flat at z = 2, so x and y suffice: 2·2 less the hole's 1·1 is 3.
    let area = 0;
    for (let k = 0; k < idx.length; k += 3) {
      const [a, b, c] = [idx[k] * 3, idx[k + 1] * 3, idx[k + 2] * 3];
      area += Math.abs((pos[b] - pos[a]) * (pos[c + 1] - pos[a + 1]) - (pos[c] - pos[a]) * (pos[b + 1] - pos[a + 1])) / 2;
    }
    expect(area).toBeCloseTo(3, 9);
  });

  it('come apart by the colours of their faces', () => {
    const geo = new Geometry(ifcFile(lines));
    const pieces = geo.pieces(53);
    // The first face has colour 1 and the other five colour 2; at two triangles a face that is 6
    // and 30 indexes.
    expect(pieces.map((piece) => [piece.color, geo.mesh(piece.geomId)!.indexCount])).toEqual([
      [{ x: 1, y: 0, z: 0, w: 0.5 }, 6],
      [{ x: 0, y: 1, z: 0, w: 0.5 }, 30],
    ]);
  });
});

describe('faceted breps', () => {
  // Bits 0, 1 and 2 of a corner's number choose high or low for x, y and z. Lines run from `from`
  // to `from + 30`, the shell being the last, so two cubes in one file need starts at least 31
  // apart.
  const cube = (from: number, low: number, high: number): string => {
    const at = [0, 1, 2, 3, 4, 5, 6, 7].map((k) => [k & 1, k & 2, k & 4].map((bit) => (bit ? high : low)));
    const faces = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]];
    return [
      ...at.map((p, k) => `#${from + k}=IFCCARTESIANPOINT((${p.map((v) => v.toFixed(1)).join()}));`),
      ...faces.map((face, i) => {
        const id = from + 10 + i * 3;
        return `#${id}=IFCPOLYLOOP((${face.map((k) => `#${from + k}`).join()})); #${id + 1}=IFCFACEOUTERBOUND(#${id},.T.); #${id + 2}=IFCFACE((#${id + 1}));`;
      }),
      `#${from + 30}=IFCCLOSEDSHELL((${faces.map((_, i) => `#${from + 12 + i * 3}`).join()}));`,
    ].join('\n');
  };
  const lines = `${cube(100, 0, 3)} ${cube(200, 1, 2)} #1=IFCFACETEDBREP(#130); #2=IFCFACETEDBREPWITHVOIDS(#130,(#230));`;

  it('have their hollows taken off', () => {
    const g = new GeoCtx(ifcFile(lines));
    expect(itemMesh(g, 1)!.volume).toBeCloseTo(27, 9);
    // The inner cube's mesh is flipped before it is appended, so its volume of 1 counts against
    // the 27.
    expect(itemMesh(g, 2)!.volume).toBeCloseTo(26, 9);
  });

  it('follow edits of their points, and read numbers however they are spelt', () => {
    // `+.3E1` is 3 again, and the #9 inside the comment must not be taken for a reference.
    const file = ifcFile(lines.replaceAll('(3.0,', '( +.3E1 , ').replaceAll('IFCPOLYLOOP((', 'IFCPOLYLOOP( /* #9 */ ('));
    expect(itemMesh(new GeoCtx(file), 1)!.volume).toBeCloseTo(27, 9);
    // Corners 4 to 7 are the top ones; raising them from 3 to 5 gives 3·3·5 = 45.
    for (const id of [104, 105, 106, 107]) {
      const [p] = file.params(id)!;
      file.set(id, 'IFCCARTESIANPOINT', [[...(p as number[]).slice(0, 2), 5]]);
    }
    expect(itemMesh(new GeoCtx(file), 1)!.volume).toBeCloseTo(45, 9);
  });
});
