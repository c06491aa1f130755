/*
 * Checks how surfaces and faces written as small IFC texts become parameters, loops and meshes.
 * Each group parses its text into a context and addresses entities by their number in it, so a
 * renumbered entity must be renumbered in the cases too. The first groups call the parameter and
 * loop functions directly; the later ones go through whole items. Meshes are mostly judged by
 * area, volume and normals, so another way of triangulating the same shape still passes.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../context';
import { ifcFile } from '../fixture';
import { itemMesh } from '../items';
import { cross, len, sub, type Vec3 } from '../math';
import { Mesh } from '../mesh';
import { addFace, arcBetween, band, faceLoops, invAt, metric, planarFace, toUV } from './faces';
import { surfaceOf, type Surface } from './surfaces';

const context = (lines: string): GeoCtx => new GeoCtx(ifcFile(lines));

/**
 * The spline has degree 1 in u and 2 in v, with full multiplicity at both end knots, so it starts
 * and ends on its outer control points. The open profile from (1,0,0) to (3,0,4) serves both the
 * revolution and the extrusion.
 */
const SURFACES = `
#1=IFCCARTESIANPOINT((0.,0.,0.));
#2=IFCAXIS2PLACEMENT3D(#1,$,$);
#3=IFCCYLINDRICALSURFACE(#2,2.);
#4=IFCSPHERICALSURFACE(#2,2.);
#5=IFCTOROIDALSURFACE(#2,5.,1.);
#6=IFCCARTESIANPOINT((1.,0.,0.));
#7=IFCCARTESIANPOINT((3.,0.,4.));
#8=IFCPOLYLINE((#6,#7));
#9=IFCARBITRARYOPENPROFILEDEF(.CURVE.,$,#8);
#10=IFCAXIS1PLACEMENT(#1,$);
#11=IFCSURFACEOFREVOLUTION(#9,#2,#10);
#12=IFCDIRECTION((0.,1.,0.));
#13=IFCSURFACEOFLINEAREXTRUSION(#9,#2,#12,6.);
#20=IFCCARTESIANPOINT((0.,0.,0.)); #21=IFCCARTESIANPOINT((0.,2.,1.)); #22=IFCCARTESIANPOINT((0.,4.,0.));
#23=IFCCARTESIANPOINT((3.,0.,0.)); #24=IFCCARTESIANPOINT((3.,2.,3.)); #25=IFCCARTESIANPOINT((3.,4.,0.));
#26=IFCBSPLINESURFACEWITHKNOTS(1,2,((#20,#21,#22),(#23,#24,#25)),.UNSPECIFIED.,.F.,.F.,.F.,(2,2),(3,3),(0.,1.),(0.,1.),.UNSPECIFIED.);
`;

describe('surfaces', () => {
  const g = context(SURFACES);
  const surface = (id: number): Surface => surfaceOf(g, id)!;

  it.each([
    ['a cylinder', 3, 0.7, 1.5],
    ['a sphere', 4, 0.7, 0.4],
    ['a torus', 5, 0.7, 2],
    ['a surface of revolution', 11, 0.7, 2],
    ['a surface of linear extrusion', 13, 1.2, 2],
    ['a spline surface', 26, 0.3, 0.8],
  ])('find the parameters of a point on %s again', (_, id, u, v) => {
    const S = surface(id);
    // No earlier pair is passed, so the inverse has to find the parameters from the point alone.
    const [a, b] = S.inv(S.at(u, v));
    expect(a).toBeCloseTo(u, 5);
    expect(b).toBeCloseTo(v, 5);
  });

  // At u = 1 only the second row of control points counts: y is 2/2 + 4/4 = 2 and z is 3/2 = 1.5.
  it('evaluate a spline as its control points say', () => {
    // at the middle of v the parabola has weights 1/4, 1/2, 1/4
    surface(26).at(1, 0.5).forEach((v, k) => expect(v).toBeCloseTo([3, 2, 1.5][k], 9));
  });

  it('run on past a seam and keep the angle at a pole', () => {
    // The last point lies at 371°, which is 11° again, one degree beyond the start. Taken by
    // itself it would seem 1° away from the first point; carried on from 340° it must come out
    // 361° away.
    const ring = [10, 120, 230, 340, 371].map((deg): Vec3 => [2 * Math.cos((deg * Math.PI) / 180), 2 * Math.sin((deg * Math.PI) / 180), 0]);
    const { uv } = toUV(surface(3), ring);
    expect(((uv[4][0] - uv[0][0]) * 180) / Math.PI).toBeCloseTo(361, 6);
    // At the sphere's pole every angle gives the same point, so the angle of the point before is
    // kept. Without one, direction 0 is reported as free.
    expect(invAt(surface(4), [0, 0, 2], [1.3, 1]).q[0]).toBe(1.3);
    expect(invAt(surface(4), [0, 0, 2]).free).toEqual([0]);
    // a loop that starts at the pole takes its angle from the next point
    expect(toUV(surface(4), [[0, 0, 2], [0, 2, 0], [2, 0, 0]]).uv[0][0]).toBeCloseTo(Math.PI / 2, 9);
  });

  it('join two circles into one loop round and back', () => {
    // Four points a quarter turn apart, with the first not repeated at the end, as loops are
    // passed to the parameter plane.
    const circle = (z: number): Vec3[] => [0, 1, 2, 3].map((k) => [2 * Math.cos((k * Math.PI) / 2), 2 * Math.sin((k * Math.PI) / 2), z]);
    const S = surface(3);
    const { uv, p } = band(toUV(S, circle(0)), toUV(S, circle(3)), S);
    // Each circle's four points plus its first one again: 5 + 5.
    expect(p).toHaveLength(10);
    // Angles counted in quarter turns. Both circles run the same way, so the second must be
    // reversed: the first goes 0 to 4 and the second falls by 4.
    const quarters = uv.map((at) => Math.round((at[0] * 2) / Math.PI));
    expect(quarters.slice(0, 5)).toEqual([0, 1, 2, 3, 4]);
    expect(quarters.slice(5).map((k) => k - quarters[5])).toEqual([0, -1, -2, -3, -4]);
    // The second loop may start only at the turn nearest to the first one's end, else the cut
    // across would wind round the cylinder.
    expect(Math.abs(quarters[5] - 4)).toBeLessThan(2);
    // One radian on a radius of 2 is 2 long, while height is already a length.
    expect(metric(S, uv)).toEqual([2, 1]);
  });
});

// the unit square on x = 0 as a cube's face sees it: about −x, on a plane whose normal is +x
const SQUARE = `
#1=IFCCARTESIANPOINT((0.,0.,0.)); #2=IFCCARTESIANPOINT((0.,0.,1.)); #3=IFCCARTESIANPOINT((0.,1.,1.)); #4=IFCCARTESIANPOINT((0.,1.,0.));
#5=IFCPOLYLOOP((#1,#2,#3,#4));
#6=IFCDIRECTION((1.,0.,0.));
#7=IFCAXIS2PLACEMENT3D(#1,#6,$);
#8=IFCPLANE(#7);
#10=IFCFACEOUTERBOUND(#5,.T.); #11=IFCFACEOUTERBOUND(#5,.F.); #12=IFCFACEBOUND(#5,.T.);
#20=IFCFACESURFACE((#10),#8,.F.); #21=IFCFACESURFACE((#11),#8,.T.); #22=IFCFACE((#12));
#30=IFCCARTESIANPOINT((0.,.2,.2)); #31=IFCCARTESIANPOINT((0.,.8,.2)); #32=IFCCARTESIANPOINT((0.,.8,.8));
#33=IFCPOLYLOOP((#30,#31,#32)); #34=IFCFACEBOUND(#33,.T.); #35=IFCFACE((#34,#10));
`;

describe('flat faces', () => {
  const g = context(SQUARE);
  it.each([
    ['SameSense false leaves the loop as it runs', 20, -1],
    ['Orientation false turns it round', 21, 1],
    ['without an outer bound the first bound is the outline', 22, -1],
  ])('%s', (_, face, x) => {
    const mesh = new Mesh();
    planarFace(g, face, mesh);
    // Two triangles for the square; the sign of x in the normal then tells which way the loop was
    // taken.
    expect(mesh.indexCount).toBe(6);
    expect([...mesh.nrm.slice(0, 3)]).toEqual([x, 0, 0]);
  });

  it('finds the outer bound wherever it stands, and cuts the others out', () => {
    // The triangle stands first in the face's bounds, so four points here mean that the bound's
    // type was followed and not its place.
    expect(faceLoops(g, 35).outer).toHaveLength(4);
    const mesh = new Mesh();
    addFace(g, 35, mesh);
    const { pos, idx } = mesh;
    let area = 0;
    for (let k = 0; k < idx.length; k += 3) {
      const [a, b, c] = [idx[k] * 3, idx[k + 1] * 3, idx[k + 2] * 3];
      // The face lies on x = 0, so y and z give its true area. Each triangle counts as positive,
      // so overlapping ones would raise the sum instead of cancelling out.
      area += Math.abs((pos[b + 1] - pos[a + 1]) * (pos[c + 2] - pos[a + 2]) - (pos[c + 1] - pos[a + 1]) * (pos[b + 2] - pos[a + 2])) / 2;
    }
    // The hole is half of a square with sides of 0.6: 0.36 / 2 = 0.18.
    expect(area).toBeCloseTo(1 - 0.18, 9);
  });
});

it('cuts the part between two points out of a closed curve, or goes once round', () => {
  const ring: Vec3[] = [[1, 0, 0], [0, 1, 0], [-1, 0, 0], [0, -1, 0], [1, 0, 0]];
  // The start is off the curve and snaps to the nearest point, index 3. From there to index 1 it
  // is (1 − 3 + 4) % 4 = 2 steps, over the ring's end, where the repeated point must appear once.
  expect(arcBetween(ring, [0, -1.1, 0], [0, 1, 0])).toEqual([[0, -1, 0], [1, 0, 0], [0, 1, 0]]);
  expect(arcBetween(ring, [0, 1, 0], [0, 1, 0])).toEqual([[0, 1, 0], [-1, 0, 0], [0, -1, 0], [1, 0, 0], [0, 1, 0]]);
});

/// A can: a cylinder's face between two circles without a seam, and two flat ends. `dome` puts a half sphere
/// on top instead of the upper end.
const can = (dome: boolean): string => `
#1=IFCCARTESIANPOINT((0.,0.,0.)); #2=IFCAXIS2PLACEMENT3D(#1,$,$); #3=IFCCIRCLE(#2,2.);
#4=IFCCARTESIANPOINT((0.,0.,3.)); #5=IFCAXIS2PLACEMENT3D(#4,$,$); #6=IFCCIRCLE(#5,2.);
#7=IFCCARTESIANPOINT((2.,0.,0.)); #8=IFCVERTEXPOINT(#7); #9=IFCCARTESIANPOINT((2.,0.,3.)); #10=IFCVERTEXPOINT(#9);
#11=IFCEDGECURVE(#8,#8,#3,.T.); #12=IFCEDGECURVE(#10,#10,#6,.T.);
#13=IFCORIENTEDEDGE(*,*,#11,.T.); #14=IFCORIENTEDEDGE(*,*,#11,.F.); #15=IFCORIENTEDEDGE(*,*,#12,.T.); #16=IFCORIENTEDEDGE(*,*,#12,.F.);
#17=IFCEDGELOOP((#13)); #18=IFCEDGELOOP((#14)); #19=IFCEDGELOOP((#15)); #20=IFCEDGELOOP((#16));
#21=IFCFACEOUTERBOUND(#17,.T.); #22=IFCFACEOUTERBOUND(#18,.T.); #23=IFCFACEOUTERBOUND(#19,.T.); #24=IFCFACEBOUND(#20,.T.);
#25=IFCCYLINDRICALSURFACE(#2,2.); #26=IFCPLANE(#2); #27=IFCPLANE(#5); #28=IFCSPHERICALSURFACE(#5,2.);
#30=IFCADVANCEDFACE((#21,#24),#25,.T.); #31=IFCADVANCEDFACE((#22),#26,.F.); #32=IFCADVANCEDFACE((#23),${dome ? '#28' : '#27'},.T.);
#40=IFCCLOSEDSHELL((#30,#31,#32)); #41=IFCADVANCEDBREP(#40);
`;

describe('advanced breps', () => {
  // The side has two loops that each run round, which are joined into a band; the dome has one,
  // which is closed through the pole. A half sphere of radius 2 adds 16π/3.
  it.each([
    ['a cylinder without a seam', false, Math.PI * 4 * 3],
    ['a dome over a single circle', true, Math.PI * 4 * 3 + (Math.PI * 16) / 3],
  ])('close %s', (_, dome, volume) => {
    const mesh = itemMesh(context(can(dome)), 41)!;
    expect(mesh.volume / volume).toBeGreaterThan(0.985);
    // Both solids are convex and their vertices lie on them, so flat triangles can only lose
    // volume. A ratio of 1 or more would mean doubled or misplaced faces.
    expect(mesh.volume / volume).toBeLessThan(1);
    // every normal looks away from the axis or along it
    const { pos, nrm } = mesh;
    // Measured from (0, 0, 1.5), a point inside on the axis. A zero normal, as a pole could yield,
    // fails as well.
    for (let k = 0; k < pos.length; k += 3) {
      expect(pos[k] * nrm[k] + pos[k + 1] * nrm[k + 1] + (pos[k + 2] - 1.5) * nrm[k + 2]).toBeGreaterThan(0);
    }
  });
});

describe('surfaces that are items by themselves', () => {
  // a square metre with a hole in plane coordinates, on a plane that stands upright; a quarter of a cylinder
  // bounded in its own parameters; a stretch of the plane
  const g = context(`
#1=IFCCARTESIANPOINT((5.,0.,0.)); #2=IFCDIRECTION((1.,0.,0.)); #3=IFCDIRECTION((0.,1.,0.)); #4=IFCAXIS2PLACEMENT3D(#1,#2,#3); #5=IFCPLANE(#4);
#6=IFCCARTESIANPOINT((0.,0.)); #7=IFCCARTESIANPOINT((1.,0.)); #8=IFCCARTESIANPOINT((1.,1.)); #9=IFCCARTESIANPOINT((0.,1.)); #10=IFCPOLYLINE((#6,#7,#8,#9,#6));
#11=IFCCARTESIANPOINT((0.25,0.25)); #12=IFCCARTESIANPOINT((0.75,0.25)); #13=IFCCARTESIANPOINT((0.75,0.75)); #14=IFCCARTESIANPOINT((0.25,0.75)); #15=IFCPOLYLINE((#11,#12,#13,#14,#11));
#20=IFCCURVEBOUNDEDPLANE(#5,#10,(#15));
#21=IFCRECTANGULARTRIMMEDSURFACE(#5,1.,1.,3.,2.,.T.,.T.);
#30=IFCCYLINDRICALSURFACE(#4,2.); #31=IFCCARTESIANPOINT((1.5707963267949,0.)); #32=IFCCARTESIANPOINT((1.5707963267949,3.)); #33=IFCCARTESIANPOINT((0.,3.)); #34=IFCPOLYLINE((#6,#31,#32,#33,#6));
#35=IFCPCURVE(#30,#34); #36=IFCCOMPOSITECURVESEGMENT(.CONTINUOUS.,.T.,#35); #37=IFCOUTERBOUNDARYCURVE((#36),.F.); #38=IFCCURVEBOUNDEDSURFACE(#30,(#37),.F.);`);

  // The expected areas are 1 − 0.25 for the square with its hole, (3 − 1) · (2 − 1) for the
  // stretch, and radius 2 · π/2 · height 3 for the quarter cylinder.
  it.each([
    ['a plane between curves', 20, 0.75],
    ['a stretch of a plane', 21, 2],
    ['a cylinder between curves in its parameters', 38, 3 * Math.PI],
  ])('draw %s', (_, id, size) => {
    const { pos, idx } = itemMesh(g, id)!;
    const at = (v: number): Vec3 => [pos[v * 3], pos[v * 3 + 1], pos[v * 3 + 2]];
    let area = 0;
    // Half the cross product's length is a triangle's area however it is turned in space.
    for (let k = 0; k < idx.length; k += 3) area += len(cross(sub(at(idx[k + 1]), at(idx[k])), sub(at(idx[k + 2]), at(idx[k])))) / 2;
    // Two digits allow 0.5 % of error, which leaves room for the chords on the cylinder.
    expect(area / size).toBeCloseTo(1, 2);
    expect(g.notes).toEqual([]);
  });
});
