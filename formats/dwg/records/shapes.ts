/// Entities that are lines, curves and faces. Each function reads what its type adds to the common fields.

import type { BitReader } from '../bits/reader';
import type { LwVertex, Spline } from '../entities';
import type { Point2, Point3 } from '../model';
import { controlOfFit } from '../splines';
import type { EntityDecoders } from './decoder';
import { fits, list, type HandleReader, type ReadContext, type Rec } from './record';

/**
 * Decodes what lines, arcs, polylines, splines and flat faces add to an entity, with one function
 * for each type name. Values come from the bit reader r in stored order, and JavaScript evaluates
 * literals from left to right, so moving a property in a returned literal changes which bits it
 * receives. Handles come from the separate reader h, and ver selects between layouts. The
 * POLYLINE_ functions return empty vertices and leave the handles of their parts in rec.owned
 * through ownedEntities.
 */
const at = ({ x, y }: Point2, z: number): Point3 => ({ x, y, z });

export const shapes = {
  LINE(r, _h, _rec, { ver }) {
    if (ver < 15) return { start: r.BD3(), end: r.BD3(), thickness: r.BT(), extrusion: r.BE() };
    const flat = r.B();
    // Both x values stand before both y values, with each end value coded against its start value.
    // When flat is set no z is stored, so both become 0 without a read.
    const [x0, x1, y0, y1] = pairs(r, 2);
    const [z0, z1] = flat ? [0, 0] : pairs(r, 1);
    return { start: { x: x0, y: y0, z: z0 }, end: { x: x1, y: y1, z: z1 }, thickness: r.BT(), extrusion: r.BE() };
  },

  POINT: (r) => ({ position: r.BD3(), thickness: r.BT(), extrusion: r.BE(), xAngle: r.BD() }),

  CIRCLE: (r) => ({ center: r.BD3(), radius: r.BD(), thickness: r.BT(), extrusion: r.BE() }),

  ARC: (r) => ({ center: r.BD3(), radius: r.BD(), thickness: r.BT(), extrusion: r.BE(), startAngle: r.BD(), endAngle: r.BD() }),

  ELLIPSE: (r) => ({ center: r.BD3(), majorAxis: r.BD3(), extrusion: r.BD3(), ratio: r.BD(), startAngle: r.BD(), endAngle: r.BD() }),

  RAY: (r) => ({ point: r.BD3(), vector: r.BD3() }),
  XLINE: (r) => ({ point: r.BD3(), vector: r.BD3() }),

  SOLID: filled,
  TRACE: filled,

  '3DFACE'(r, _h, _rec, { ver }) {
    if (ver < 15) return { points: [r.BD3(), r.BD3(), r.BD3(), r.BD3()], invisibleEdges: r.BS() };
    const [plain, flat] = [r.B(), r.B()];
    const points: Point3[] = [{ x: r.RD(), y: r.RD(), z: flat ? 0 : r.RD() }];
    // points[i] is the corner pushed just before, so every corner takes its defaults from its
    // predecessor and not from the first one.
    for (let i = 0; i < 3; i++) points.push(r.DD3(points[i]));
    return { points, invisibleEdges: plain ? 0 : r.BS() };
  },

  LWPOLYLINE(r, _h, _rec, { ver }) {
    // The mask turns a negative 16-bit value into its unsigned form, so -32768 becomes 32768.
    const flags = r.BS() & 0xffff;
    // These four fields are present only when their bit is set, and they are stored in the order
    // 4, 8, 2, 1. With flags 6 the stream holds a width and a thickness, while elevation stays 0
    // and the extrusion is the z axis.
    const constantWidth = flags & 4 ? r.BD() : 0;
    const elevation = flags & 8 ? r.BD() : 0;
    const thickness = flags & 2 ? r.BD() : 0;
    const extrusion = flags & 1 ? r.BD3() : { x: 0, y: 0, z: 1 };
    // The counts of all lists stand together before the first vertex, so they have to be read here
    // and not beside their loops.
    const count = fits(r, r.BL(), 2);
    const bulges = flags & 16 ? fits(r, r.BL(), 2) : 0;
    const ids = ver >= 24 && flags & 1024 ? fits(r, r.BL(), 2) : 0;
    const widths = flags & 32 ? fits(r, r.BL(), 4) : 0;
    const vertices: LwVertex[] = [];
    // x and y carry the last vertex over as the default for the next. The first one has no
    // predecessor and is stored whole, as are all vertices before version 15.
    for (let i = 0, x = 0, y = 0; i < count; i++) {
      const whole = ver < 15 || !i;
      x = whole ? r.RD() : r.DD(x);
      y = whole ? r.RD() : r.DD(y);
      vertices.push({ x, y, bulge: 0, startWidth: 0, endWidth: 0 });
    }
    // lists longer than the vertices are read to their end all the same
    const spare: LwVertex = { x: 0, y: 0 };
    for (let i = 0; i < bulges; i++) (vertices[i] ?? spare).bulge = r.BD();
    for (let i = 0; i < ids; i++) (vertices[i] ?? spare).id = r.BL();
    for (let i = 0; i < widths; i++) {
      const vertex = vertices[i] ?? spare;
      vertex.startWidth = r.BD();
      vertex.endWidth = r.BD();
    }
    // Closed is bit 512 here because bit 1 marks a stored extrusion; the 2D, 3D and mesh polylines
    // below test bit 1 instead.
    return { flags, closed: (flags & 512) !== 0, plinegen: (flags & 256) !== 0, constantWidth, elevation, thickness, extrusion, vertices };
  },

  POLYLINE_2D(r, h, rec, ctx) {
    const flags = r.BS();
    const curveType = r.BS();
    const [startWidth, endWidth, thickness, elevation] = [r.BD(), r.BD(), r.BT(), r.BD()];
    const extrusion = r.BE();
    // Must follow the fields above, since from version 18 the count of owned handles is the next
    // value in r.
    ownedEntities(r, h, rec, ctx);
    return { flags, closed: (flags & 1) !== 0, curveType, startWidth, endWidth, thickness, elevation, extrusion, vertices: [] };
  },

  POLYLINE_3D(r, h, rec, ctx) {
    const curve = r.RC(); // bit 1 quadratic, bit 2 cubic
    const flags = r.RC() | 8;
    ownedEntities(r, h, rec, ctx);
    // Bit 1 wins when both are set: curve 3 gives 5, curve 2 gives 6 and curve 0 gives 0.
    return { flags, closed: (flags & 1) !== 0, curveType: curve & 1 ? 5 : curve & 2 ? 6 : 0, vertices: [] };
  },

  POLYLINE_MESH(r, h, rec, ctx) {
    const flags = r.BS() | 16;
    const [curveType, m, n, mDensity, nDensity] = [r.BS(), r.BS(), r.BS(), r.BS(), r.BS()];
    ownedEntities(r, h, rec, ctx);
    return { flags, closed: (flags & 1) !== 0, curveType, m, n, mDensity, nDensity, vertices: [] };
  },

  POLYLINE_PFACE(r, h, rec, ctx) {
    const [numVertices, numFaces] = [r.BS(), r.BS()];
    ownedEntities(r, h, rec, ctx);
    return { flags: 64, closed: false, numVertices, numFaces, vertices: [], faces: [] };
  },

  SPLINE(r, _h, _rec, { ver }) {
    let scenario = r.BL(); // 1 control points, 2 fit points
    const spline: Omit<Spline, 'handle' | 'layer' | 'type'> = { degree: 3, knots: [], control: [], fit: [] };
    if (ver >= 27) {
      const way = r.BL();
      spline.knotParameter = r.BL();
      if (way & 1) scenario = 2;
      // Tested after way so that it wins: way 1 with knotParameter 15 ends as scenario 1.
      if (spline.knotParameter === 15) scenario = 1;
    }
    spline.degree = r.BL();
    if (scenario === 2) {
      spline.fitTolerance = r.BD();
      spline.startTangent = r.BD3();
      spline.endTangent = r.BD3();
      spline.flags = 8;
      spline.fit = list(r, r.BL(), 6, () => r.BD3());
      // The result of controlOfFit is spread last, so its properties replace the empty ones set at
      // the start.
      return { ...spline, ...controlOfFit(spline.fit, spline.startTangent, spline.endTangent, spline.knotParameter) };
    }
    const [rational, closed, periodic] = [r.B(), r.B(), r.B()];
    // A closed, rational spline that is not periodic gets 1 + 4 + 8 = 13.
    spline.flags = closed | (periodic << 1) | (rational << 2) | 8;
    spline.knotTolerance = r.BD();
    spline.controlTolerance = r.BD();
    const knots = fits(r, r.BL(), 2);
    const points = fits(r, r.BL(), 6);
    const weighted = r.B();
    spline.knots = list(r, knots, 2, () => r.BD());
    const weights: number[] = [];
    // Each weight directly follows its own point, so both are read in one callback and weights[i]
    // belongs to control[i].
    spline.control = list(r, points, 6, () => {
      const point = r.BD3();
      if (weighted) weights.push(r.BD());
      return point;
    });
    if (weighted) spline.weights = weights;
    return spline;
  },

  MLINE(r, h) {
    const [scale, justification, base, extrusion] = [r.BD(), r.RC(), r.BD3(), r.BD3()];
    const closed = r.BS() === 3;
    // Stored once, ahead of the vertices, and used as the length of the inner list of every
    // vertex.
    const lines = r.RC();
    const vertices = list(r, r.BS(), 18, () => ({
      point: r.BD3(),
      direction: r.BD3(),
      miter: r.BD3(),
      lines: list(r, lines, 4, () => ({ segments: list(r, r.BS(), 2, () => r.BD()), fill: list(r, r.BS(), 2, () => r.BD()) })),
    }));
    return { scale, justification, base, extrusion, closed, lines, vertices, style: h.text() };
  },
} satisfies EntityDecoders;

function filled(r: BitReader) {
  const [thickness, elevation] = [r.BT(), r.BD()];
  const points = [r.RD2(), r.RD2(), r.RD2(), r.RD2()].map((point) => at(point, elevation));
  return { thickness, elevation, points, extrusion: r.BE() };
}

/// Coordinates of two points, one axis after the other, the second against the first.
function pairs(r: BitReader, axes: number): number[] {
  const values: number[] = [];
  for (let i = 0; i < axes; i++) {
    const first = r.RD();
    values.push(first, r.DD(first));
  }
  return values;
}

/// The handles of the vertices or attributes that an entity owns, and of the SEQEND behind them.
export function ownedEntities(r: BitReader, h: HandleReader, rec: Rec, { ver }: ReadContext): void {
  if (ver >= 18) rec.owned = { list: h.hrefs(r.BL()) };
  else rec.owned = { first: h.next(), last: h.next() };
  // The handle is dropped but must be consumed, or the next read from h would return it.
  h.next();
}
