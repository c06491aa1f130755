/*
 * Checks swept solids by properties of the finished mesh rather than by stored vertices. Each row
 * of the table completes a shared set of IFC entities with one solid, builds its mesh and tests
 * that it is closed, that its normals agree with its triangles, and that its volume matches a
 * value worked out by hand. The remaining cases call the path, frame and quadrilateral helpers
 * directly, at corners and inputs where they switch to a limit or a fallback.
 */
import { describe, expect, it } from 'vitest';
import { GeoCtx } from '../context';
import { ifcFile } from '../fixture';
import { dot, len, norm, sub, type Vec3 } from '../math';
import { Mesh } from '../mesh';
import { extrudeShapes, filletPath, frames, place, quad, sweepRings, sweptSolid } from './sweeps';

/// Open edges of a mesh, and corners whose normal looks away from the face they belong to.
function faults(mesh: Mesh): { open: number; turned: number } {
  const { pos, idx, nrm } = mesh;
  const size = len(sub(mesh.bounds!.max, mesh.bounds!.min));
  // Skins and caps put separate vertices at the same places, so the edges between them only pair
  // up once vertices are merged by position.
  const w = mesh.welded(size * 1e-7);
  const edges = new Map<string, number>();
  for (let i = 0; i < w.idx.length; i += 3) {
    for (let k = 0; k < 3; k++) {
      const [a, b] = [w.idx[i + k], w.idx[i + ((k + 1) % 3)]];
      // Neighbours with the same winding run their shared edge in opposite directions, so the two
      // counts cancel to zero. An edge with one triangle leaves +1 and -1 and so counts twice in
      // `open`; two triangles running it the same way leave 2 and -2.
      edges.set(`${a} ${b}`, (edges.get(`${a} ${b}`) ?? 0) + 1);
      edges.set(`${b} ${a}`, (edges.get(`${b} ${a}`) ?? 0) - 1);
    }
  }
  const at = (from: ArrayLike<number>, v: number): Vec3 => [from[v * 3], from[v * 3 + 1], from[v * 3 + 2]];
  let turned = 0;
  for (let i = 0; i < idx.length; i += 3) {
    const [a, b, c] = [0, 1, 2].map((k) => at(pos, idx[i + k]));
    const [u, v] = [sub(b, a), sub(c, a)];
    const n: Vec3 = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
    // The cross product's length is twice the triangle's area, hence the squared size; slivers
    // have no dependable direction.
    if (len(n) < size * size * 1e-12) continue;
    // Rounded normals lean away from the flat triangle, so about 45 degrees is allowed. A zero
    // normal counts as turned.
    for (let k = 0; k < 3; k++) if (dot(norm(n), at(nrm, idx[i + k])) < 0.7) turned++;
  }
  return { open: [...edges.values()].filter((n) => n !== 0).length, turned };
}

/**
 * Axis #12 lies 2 from the unit square's centre and #14 runs along its edge. Path #17 goes 5 up
 * and 5 sideways, 10 in all.
 */
const BASE = `
#1=IFCCARTESIANPOINT((0.,0.,0.)); #2=IFCDIRECTION((0.,0.,1.)); #3=IFCDIRECTION((0.,0.,-1.)); #4=IFCDIRECTION((0.,1.,0.)); #5=IFCDIRECTION((0.,0.6,0.8));
#6=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,1.,1.); #7=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,2.,2.);
#8=IFCCIRCLEPROFILEDEF(.AREA.,$,$,0.2); #9=IFCCIRCLEPROFILEDEF(.AREA.,$,$,0.1);
#10=IFCRECTANGLEHOLLOWPROFILEDEF(.AREA.,$,$,1.,1.,0.1,$,$);
#11=IFCCARTESIANPOINT((-2.,0.,0.)); #12=IFCAXIS1PLACEMENT(#11,#4); #13=IFCCARTESIANPOINT((-0.5,0.,0.)); #14=IFCAXIS1PLACEMENT(#13,#4);
#15=IFCCARTESIANPOINT((0.,0.,5.)); #16=IFCCARTESIANPOINT((0.,5.,5.)); #17=IFCPOLYLINE((#1,#15,#16)); #18=IFCPOLYLINE((#1,#15));
#19=IFCAXIS2PLACEMENT3D(#15,$,$); #20=IFCPLANE(#21); #21=IFCAXIS2PLACEMENT3D(#1,#22,$); #22=IFCDIRECTION((1.,0.,0.));`;
const { PI } = Math;

describe('swept solids', () => {
  // Turned solids follow area times the path of the centroid: a quarter turn at distance 2 gives
  // PI / 2 * 2 * 1 = PI. Tapers use depth / 3 * (A + B + sqrt(A * B)), so 1 + 4 + 2 for areas 1
  // and 4 over depth 3.
  it.each<[string, string, number]>([
    ['an extrusion', 'IFCEXTRUDEDAREASOLID(#6,#19,#2,3.)', 3],
    ['an extrusion downward', 'IFCEXTRUDEDAREASOLID(#10,$,#3,3.)', 3 * 0.36],
    ['a slanted extrusion', 'IFCEXTRUDEDAREASOLID(#6,$,#5,3.)', 3 * 0.8],
    ['a tapered extrusion', 'IFCEXTRUDEDAREASOLIDTAPERED(#6,$,#2,3.,#7)', 1 + 4 + 2],
    ['a tapered round column', 'IFCEXTRUDEDAREASOLIDTAPERED(#8,$,#2,3.,#9)', PI * (0.04 + 0.01 + 0.02)],
    ['a taper between unlike profiles, drawn straight', 'IFCEXTRUDEDAREASOLIDTAPERED(#6,$,#2,3.,#9)', 3],
    ['a quarter turn', `IFCREVOLVEDAREASOLID(#6,$,#12,${PI / 2})`, PI],
    ['a quarter turn the other way', `IFCREVOLVEDAREASOLID(#6,$,#12,${-PI / 2})`, PI],
    ['a ring', `IFCREVOLVEDAREASOLID(#10,$,#12,${2 * PI})`, 4 * PI * 0.36],
    ['a cylinder turned about its edge', `IFCREVOLVEDAREASOLID(#6,#19,#14,${2 * PI})`, PI],
    ['a piece of cake', `IFCREVOLVEDAREASOLID(#6,$,#14,1.)`, 0.5],
    ['a bar', 'IFCSWEPTDISKSOLID(#18,0.2,$,$,$)', 5 * PI * 0.04],
    ['a pipe round a corner', 'IFCSWEPTDISKSOLID(#17,0.2,0.1,$,$)', 10 * PI * 0.03],
    ['a bar with an inner radius as large as its own', 'IFCSWEPTDISKSOLID(#18,0.2,0.2,$,$)', 5 * PI * 0.04],
    ['a bent bar', 'IFCSWEPTDISKSOLIDPOLYGONAL(#17,0.2,$,$,$,1.)', (8 + PI / 2) * PI * 0.04],
    ['a profile along a path', 'IFCFIXEDREFERENCESWEPTAREASOLID(#10,$,#17,$,$,#22)', 10 * 0.36],
    ['a profile on a surface', 'IFCSURFACECURVESWEPTAREASOLID(#6,$,#17,IFCPARAMETERVALUE(0.),IFCPARAMETERVALUE(1.),#20)', 5],
    ['sections along a spine', 'IFCSECTIONEDSPINE($,(#6,#7,#7),(#21,#30,#31))', 3 * (7 / 3) + 4],
  ])('%s is closed, faces outward and has its volume', (_name, line, volume) => {
    const g = new GeoCtx(
      ifcFile(`${BASE} #30=IFCAXIS2PLACEMENT3D(#32,#22,$); #31=IFCAXIS2PLACEMENT3D(#33,#22,$); #32=IFCCARTESIANPOINT((3.,0.,0.)); #33=IFCCARTESIANPOINT((4.,0.,0.)); #40=${line};`),
    );
    const mesh = sweptSolid(g, 40)!;
    expect(faults(mesh)).toEqual({ open: 0, turned: 0 });
    // Polygons fall short of their circles: 36 segments enclose about 0.995 of the area. The
    // volume is signed, so an inside-out mesh fails here too.
    expect(mesh.volume / volume).toBeGreaterThan(0.99);
    expect(mesh.volume / volume).toBeLessThan(1.01);
  });

  it('keeps the thickness of walls through a mitred corner, and stretches no more than four times', () => {
    const [, corner] = frames([[0, 0, 0], [5, 0, 0], [5, 5, 0]]);
    expect(corner.mit).toBeCloseTo(Math.SQRT2, 12);
    // The offset (0.707, -0.707) grows by the square root of 2 to (1, -1), which keeps it 1 away
    // from both segments.
    const [p] = place({ ...corner, n: [0, 0, 1], b: [corner.t[1], -corner.t[0], 0] }, [[0, 1]]);
    expect(p.map((v) => Math.round(v * 1e9) / 1e9)).toEqual([6, -1, 0]);
    expect(frames([[0, 0, 0], [5, 0, 0], [0, 0.1, 0]])[1].mit).toBe(4);
    // On an exact reversal the two directions sum to zero, and the frame takes the leaving one.
    expect(frames([[0, 0, 0], [5, 0, 0], [0, 0, 0]])[1].t).toEqual([-1, 0, 0]);
    expect(sweepRings([[0, 0, 0]], []).isEmpty).toBe(true);
  });

  it('rounds corners as far as the segments allow', () => {
    const path: Vec3[] = [[0, 0, 0], [1, 0, 0], [1, 9, 0]];
    const bent = filletPath(path, 5);
    // The corner wants 5 along each segment but gets 0.999 of the first one's length 1, so the arc
    // starts at x = 0.001.
    expect(bent[1][0]).toBeCloseTo(0.001, 9);
    // two corners that share a short segment both fit on it
    const hook = filletPath([[0, 0, 0], [9, 0, 0], [9, 1, 0], [0, 1, 0]], 5).map((p) => p[1]);
    // Each corner gets 0.4995 of the segment of length 1, so y never runs backwards between the
    // arcs.
    expect(hook).toEqual([...hook].sort((a, b) => a - b));
  });

  it('gives nothing for open shapes and no depth', () => {
    expect(extrudeShapes([{ outer: [[0, 0], [1, 0], [1, 1]], holes: [], open: true }], [0, 0, 1], 3).isEmpty).toBe(true);
    expect(extrudeShapes([{ outer: [[0, 0], [1, 0], [1, 1]], holes: [] }], [0, 0, 1], 0).isEmpty).toBe(true);
  });

  it('a quadrilateral faces the side from which it runs counter-clockwise', () => {
    const mesh = new Mesh();
    quad(mesh, [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]]);
    // The diagonals (1, 1, 0) and (-1, 1, 0) have the cross product (0, 0, 2), which normalises to
    // +z.
    expect(mesh.nrm[2]).toBe(1);
    expect(mesh.idx).toHaveLength(6);
  });
});
