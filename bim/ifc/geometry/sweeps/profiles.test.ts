/*
 * Checks profile outlines against areas worked out by hand. Each row of the table is put into a
 * small IFC text along with the shared curves, swept 3 units along z by `extruded`, and the mesh
 * is tested for closed edges and for a volume of area times 3. The tests after that call
 * `profileShapes`, `roundCorners`, `flat` and `orient` directly, for what a volume would not show:
 * where points lie, which way rings run, and what happens to odd input.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../context';
import { ifcFile } from '../fixture';
import { area2 } from '../math';
import type { Mesh } from '../mesh';
import { flat, orient, profileShapes, roundCorners } from './profiles';
import { extruded } from './sweeps';

const { PI } = Math;

/// The area that `n` fillets of radius r add in right-angled corners (or take from them).
const fillets = (n: number, r: number): number => n * r * r * (1 - PI / 4);

/// Whether every edge of the mesh is shared by two triangles that run it both ways.
function isClosed(mesh: Mesh): boolean {
  // Edges are matched by vertex index below, so triangles that meet must use the same index for
  // the same place.
  const { pos, idx } = mesh.welded(1e-9);
  const edges = new Map<string, number>();
  for (let i = 0; i < idx.length; i += 3) {
    for (let k = 0; k < 3; k++) {
      const [a, b] = [idx[i + k], idx[i + ((k + 1) % 3)]];
      // A run from a to b adds 1 to "a b" and takes 1 from "b a"; a neighbour running b to a
      // cancels both. An edge with one triangle, or with two that run it the same way, is left
      // with a sum other than 0.
      edges.set(`${a} ${b}`, (edges.get(`${a} ${b}`) ?? 0) + 1);
      edges.set(`${b} ${a}`, (edges.get(`${b} ${a}`) ?? 0) - 1);
    }
  }
  // `every` is true of an empty list, so a mesh without points has to be ruled out first.
  return pos.length > 0 && [...edges.values()].every((n) => n === 0);
}

// Lengths in metres. Each profile with the area its measures give by formula.
const PROFILES: [name: string, line: string, area: number][] = [
  ['rectangle', "IFCRECTANGLEPROFILEDEF(.AREA.,$,$,0.3,0.5)", 0.15],
  ['rounded rectangle', "IFCROUNDEDRECTANGLEPROFILEDEF(.AREA.,$,$,0.3,0.5,0.05)", 0.15 - fillets(4, 0.05)],
  ['fully rounded rectangle', "IFCROUNDEDRECTANGLEPROFILEDEF(.AREA.,$,$,0.3,0.5,0.15)", 0.15 - fillets(4, 0.15)],
  ['hollow rectangle', "IFCRECTANGLEHOLLOWPROFILEDEF(.AREA.,$,$,0.3,0.5,0.01,0.01,0.02)", 0.15 - fillets(4, 0.02) - 0.28 * 0.48 + fillets(4, 0.01)],
  ['circle', "IFCCIRCLEPROFILEDEF(.AREA.,$,$,0.25)", PI * 0.25 ** 2],
  ['hollow circle', "IFCCIRCLEHOLLOWPROFILEDEF(.AREA.,$,$,0.25,0.02)", PI * (0.25 ** 2 - 0.23 ** 2)],
  ['ellipse', "IFCELLIPSEPROFILEDEF(.AREA.,$,$,0.4,0.2)", PI * 0.4 * 0.2],
  ['trapezium', "IFCTRAPEZIUMPROFILEDEF(.AREA.,$,$,0.6,0.2,0.3,-0.1)", 0.4 * 0.3],
  ['I', "IFCISHAPEPROFILEDEF(.AREA.,$,$,0.2,0.4,0.01,0.016,0.02,$,$)", 0.2 * 0.016 * 2 + 0.368 * 0.01 + fillets(4, 0.02)],
  ['I with sloped flanges', "IFCISHAPEPROFILEDEF(.AREA.,$,$,0.2,0.4,0.01,0.016,$,$,0.1)", 0.2 * 0.016 * 2 + 0.368 * 0.01],
  [
    'I with unlike flanges',
    "IFCASYMMETRICISHAPEPROFILEDEF(.AREA.,$,$,0.3,0.4,0.01,0.02,0.02,0.2,0.01,0.01,$,$,$,$)",
    0.3 * 0.02 + 0.2 * 0.01 + 0.37 * 0.01 + fillets(2, 0.02) + fillets(2, 0.01),
  ],
  ['L', "IFCLSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.1,0.01,0.01,0.005,$)", 0.2 * 0.01 + 0.09 * 0.01 + fillets(1, 0.01) - fillets(2, 0.005)],
  ['L of equal legs', "IFCLSHAPEPROFILEDEF(.AREA.,$,$,0.2,$,0.01,$,$,$)", 0.2 * 0.01 + 0.19 * 0.01],
  ['T', "IFCTSHAPEPROFILEDEF(.AREA.,$,$,0.3,0.2,0.01,0.02,0.01,$,$,$,$)", 0.2 * 0.02 + 0.28 * 0.01 + fillets(2, 0.01)],
  ['U', "IFCUSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.08,0.01,0.012,0.01,$,$)", 0.08 * 0.012 * 2 + 0.176 * 0.01 + fillets(2, 0.01)],
  ['U with sloped flanges', "IFCUSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.08,0.01,0.012,$,$,0.08)", 0.08 * 0.012 * 2 + 0.176 * 0.01],
  ['C with lips', "IFCCSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.08,0.002,0.02,$)", 0.2 * 0.002 + 2 * 0.078 * 0.002 + 2 * 0.018 * 0.002],
  [
    'C, cold formed',
    "IFCCSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.08,0.002,0.02,0.003)",
    0.2 * 0.002 + 2 * 0.078 * 0.002 + 2 * 0.018 * 0.002 + fillets(4, 0.003) - fillets(4, 0.005),
  ],
  ['C without lips', "IFCCSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.08,0.002,0.002,$)", 0.2 * 0.002 + 2 * 0.078 * 0.002],
  ['Z', "IFCZSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.08,0.01,0.012,0.01,$)", 0.08 * 0.012 * 2 + 0.176 * 0.01 + fillets(2, 0.01)],
  ['arbitrary, clockwise', 'IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#20)', 2],
  ['with voids', 'IFCARBITRARYPROFILEDEFWITHVOIDS(.AREA.,$,#20,(#21))', 2 - PI * 0.01],
  ['centre line', 'IFCCENTERLINEPROFILEDEF(.AREA.,$,#22,0.1)', 0.1 * 3],
  ['composite', 'IFCCOMPOSITEPROFILEDEF(.AREA.,$,(#30,#31),$)', 0.01 + PI * 0.01],
  ['derived', 'IFCDERIVEDPROFILEDEF(.AREA.,$,#30,#32,$)', 0.04],
  ['mirrored', 'IFCMIRROREDPROFILEDEF(.AREA.,$,#33,*,$)', 0.2 * 0.01 + 0.09 * 0.01],
];

/**
 * #20 goes up first, so it is a clockwise 2 by 1 rectangle, and it repeats its first point. #22 is
 * 3 long with one right-angled bend. #32 doubles lengths, which makes the 0.01 of #30 into 0.04.
 * The ids #10 to #12 are left free for the tests.
 */
const CURVES = `
#20=IFCPOLYLINE((#23,#24,#25,#26,#23));
#21=IFCCIRCLE(#27,0.1);
#22=IFCPOLYLINE((#23,#26,#25));
#23=IFCCARTESIANPOINT((0.,0.)); #24=IFCCARTESIANPOINT((0.,1.)); #25=IFCCARTESIANPOINT((2.,1.)); #26=IFCCARTESIANPOINT((2.,0.));
#27=IFCAXIS2PLACEMENT2D(#28,$); #28=IFCCARTESIANPOINT((1.,0.5));
#30=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,0.1,0.1);
#31=IFCCIRCLEPROFILEDEF(.AREA.,$,#27,0.1);
#32=IFCCARTESIANTRANSFORMATIONOPERATOR2D($,$,#28,2.);
#33=IFCLSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.1,0.01,$,$,$);`;

describe('a solid of each profile', () => {
  it.each(PROFILES)('%s is closed and has the volume of its formula', (_name, line, area) => {
    const g = new GeoCtx(ifcFile(`${CURVES}\n#10=${line};\n#11=IFCEXTRUDEDAREASOLID(#10,$,#12,3.);\n#12=IFCDIRECTION((0.,0.,1.));`));
    const mesh = extruded(g, 11);
    expect(isClosed(mesh)).toBe(true);
    // Arcs are drawn as chords, so volumes come out slightly off the formula. A circle needs at
    // least 26 segments to stay within this 1%. Dividing by the expected volume keeps the
    // tolerance the same for thin sheets and large profiles.
    expect(mesh.volume / (area * 3)).toBeGreaterThan(0.99);
    expect(mesh.volume / (area * 3)).toBeLessThan(1.01);
    expect(g.notes).toEqual([]);
  });
});

describe('profiles', () => {
  it('turn slopes of degrees into radians', () => {
    const units = '#1=IFCPROJECT($,$,$,$,$,$,$,$,#2); #2=IFCUNITASSIGNMENT((#3)); #3=IFCCONVERSIONBASEDUNIT($,.PLANEANGLEUNIT.,\'DEGREE\',$);';
    const g = new GeoCtx(ifcFile(`${units} #10=IFCUSHAPEPROFILEDEF(.AREA.,$,$,0.2,0.08,0.01,0.012,$,$,5.);`));
    // With no radii set the corners come through unrounded, so index 2 is the inner tip of the
    // bottom flange.
    const corner = profileShapes(g, 10)[0].outer[2];
    // The slope pivots at the middle of the free flange, (0.08 - 0.01) / 2 = 0.035 from the tip,
    // so the tip lies about 0.00306 lower, at -0.09106.
    expect(corner[1]).toBeCloseTo(-0.1 + 0.012 - Math.tan((5 * PI) / 180) * 0.035, 12);
  });

  it('stand where their position puts them, wound rightly even when mirrored', () => {
    const g = new GeoCtx(ifcFile(`${CURVES} #34=IFCMIRROREDPROFILEDEF(.AREA.,$,#31,*,$);`));
    const [shape] = profileShapes(g, 34);
    expect(area2(shape.outer)).toBeGreaterThan(0);
    // The circle is moved to x = 1 before it is mirrored, so it spans -1.1 to -0.9.
    expect(Math.min(...shape.outer.map((p) => p[0]))).toBeCloseTo(-1.1, 9);
  });

  it('shrink radii that do not fit, and keep rings clean', () => {
    // Two radii of 9 want 18 of a short edge that has 1, so each shrinks to 0.5 and the ring
    // becomes a square with two half circles, of area 1 + PI / 4.
    const ring = roundCorners([[0, 0], [2, 0], [2, 1], [0, 1]], [9, 9, 9, 9]);
    expect(area2(ring)).toBeGreaterThan(1 + PI / 4 - 0.03);
    // The chords lie inside the arcs, so the area must stay below the exact one.
    expect(area2(ring)).toBeLessThan(1 + PI / 4);
    expect(flat([[0, 0], [0, 0], [1, 0], [1, 1], [0, 0]])).toEqual([[0, 0], [1, 0], [1, 1]]);
    expect(flat([[0, 0], [1, 0]])).toHaveLength(2);
    // Both rings are given the wrong way round, so each has to be reversed.
    const { outer, holes } = orient({ outer: [[0, 0], [0, 9], [9, 9]], holes: [[[1, 5], [2, 5], [2, 6]]] });
    expect([area2(outer) > 0, area2(holes[0]) < 0]).toEqual([true, true]);
  });

  it('draw the crane rails of IFC2X3', () => {
    // A 45 and F 100 of DIN 536, in millimetres: 28.3 and 73.2 cm² in its tables
    const g = new GeoCtx(ifcFile('#10=IFCCRANERAILASHAPEPROFILEDEF(.AREA.,$,$,55.,125.,4.,45.,24.,20.,24.,54.,14.5,11.,8.,$); #11=IFCCRANERAILFSHAPEPROFILEDEF(.AREA.,$,$,80.,100.,4.,44.,41.,70.,26.,24.,$);', 'IFC2X3'));
    const [a, f] = [10, 11].map((id) => profileShapes(g, id)[0].outer);
    // The outline is in square millimetres, so 28.3 cm² is 2830; one digit of closeness allows 5%
    // either way.
    expect(area2(a) / 2830).toBeCloseTo(1, 1);
    expect(Math.max(...a.map((p) => p[0]))).toBe(62.5);
    // This rail gives no base width, so its foot takes the head's 100.
    expect(Math.min(...f.map((p) => p[0]))).toBe(-50);
  });

  it('give a note, not an error, for kinds that are not drawn', () => {
    const g = new GeoCtx(ifcFile('#10=IFCPROFILEDEF(.AREA.,$);'));
    expect(profileShapes(g, 10)).toEqual([]);
    expect(g.notes).toHaveLength(1);
  });
});
