/// Hatches. The order of their groups tells what they mean: the same codes come again in every boundary, edge
/// and pattern line.

import type { Hatch, HatchEdge, HatchGradient, HatchLoop } from '../dwg/entities';
import { soundLines } from '../dwg/hatch-lines';
import type { Fields } from './entities';
import { Cursor, type Groups, handle, real } from './groups';

/**
 * A cursor returns angles as they stand in the file, in degrees, so they are converted here.
 */
const DEGREE = Math.PI / 180;

/**
 * Reads in file order with one cursor that loop(), edge() and splineEdge() move on. A value is
 * taken only if its code comes next, so moving a statement or a property of a literal can lose
 * values.
 */
export function hatch(groups: Groups): Fields<Hatch> {
  const at = new Cursor(groups);
  at.skipTo(10);
  const elevation = at.point(10).z;
  const extrusion = at.code === 210 ? at.point(210) : { x: 0, y: 0, z: 1 };
  const pattern = at.text(2);
  const solid = at.num(70) !== 0;
  while (at.code === 63) at.at++; // the colour behind the pattern
  const associative = at.num(71) !== 0;
  // The count is read first, then the loops. The list also ends early when the groups run out.
  const loops = at.list(at.num(91), () => loop(at));
  const made: Fields<Hatch> = { pattern, solid, patternType: 0, style: 0, elevation, extrusion, loops, associative };
  // Finds the way back if the loops left groups unread. Without a code 75 the cursor goes to the
  // end and the remaining values get their defaults.
  at.skipTo(75);
  made.style = at.num(75);
  made.patternType = at.num(76);
  if (!solid) {
    made.angle = at.num(52) * DEGREE;
    made.scale = at.num(41, 1);
    made.double = at.num(77) !== 0;
    const lines = at.list(at.num(78), () => {
      const angle = at.num(53) * DEGREE;
      const base = { x: at.num(43), y: at.num(44) };
      const offset = { x: at.num(45), y: at.num(46) };
      return { angle, base, offset, dashes: at.list(at.num(79), () => at.num(49)) };
    });
    made.lines = soundLines(lines, loops);
  }
  if (at.code === 47) made.pixelSize = at.num(47);
  const seeds = at.num(98);
  if (seeds) made.seeds = at.list(seeds, () => at.point2(10));
  // Gradient values are searched by code, but only from here on, so that groups of the boundaries
  // can't be taken for them.
  const gradient = groups.slice(Math.min(at.at, groups.size));
  if (gradient.int(450)) made.gradient = gradientOf(gradient);
  return made;
}

function loop(at: Cursor): HatchLoop {
  // When no further loop begins, the cursor is at the end, which also stops the list in hatch().
  if (at.code !== 92 && !at.skipTo(92)) return { flags: 0, edges: [] };
  const flags = at.num(92);
  const made: HatchLoop = { flags };
  // Bit 2 means the loop is one polyline; else it is a list of edges.
  if (flags & 2) {
    const bulged = at.num(72) !== 0;
    const closed = at.num(73) !== 0;
    const vertices = at.list(at.num(93), () => ({ ...at.point2(10), bulge: at.num(42) }));
    made.polyline = { vertices: bulged ? vertices : vertices.map(({ x, y }) => ({ x, y, bulge: 0 })), closed };
  } else made.edges = at.list(at.num(93), () => edge(at));
  const boundary = at.list(at.num(97), () => handle(at.text(330)));
  if (boundary.length) made.boundary = boundary;
  return made;
}

function edge(at: Cursor): HatchEdge {
  // Types 2, 3 and 4 are arc, ellipse and spline; anything else is read as a line.
  const type = at.num(72);
  if (type === 2) {
    return { type: 'arc', center: at.point2(10), radius: at.num(40), startAngle: at.num(50) * DEGREE, endAngle: at.num(51) * DEGREE, ccw: at.num(73, 1) !== 0 };
  }
  if (type === 3) {
    const shape = { center: at.point2(10), majorAxis: at.point2(11), ratio: at.num(40, 1) };
    return { type: 'ellipse', ...shape, startAngle: at.num(50) * DEGREE, endAngle: at.num(51) * DEGREE, ccw: at.num(73, 1) !== 0 };
  }
  if (type === 4) return splineEdge(at);
  return { type: 'line', start: at.point2(10), end: at.point2(11) };
}

function splineEdge(at: Cursor): HatchEdge {
  const degree = at.num(94, 3);
  const rational = at.num(73) !== 0;
  const periodic = at.num(74) !== 0;
  const [knots, points] = [at.num(95), at.num(96)];
  const made: HatchEdge & { type: 'spline' } = { type: 'spline', degree, periodic, knots: at.list(knots, () => at.num(40)), control: [], fit: [] };
  const weights: number[] = [];
  made.control = at.list(points, () => {
    const point = at.point2(10);
    // The weight is taken even if the spline is not rational. Left in place, it would keep the
    // next point from being read.
    if (at.code === 42) weights.push(at.num(42));
    return point;
  });
  if (rational) made.weights = weights;
  // code 97 counts the fit points here, and behind the last edge the entities of the boundary
  if (at.code === 97 && at.at + 1 < at.groups.size && at.groups.code(at.at + 1) === 11) {
    // Here the 97 is followed by a point. One followed by 72 or 97 counts no fit points and is
    // stepped over below; one followed by 330 stays for loop(), as the count of boundary handles.
    made.fit = at.list(at.num(97), () => at.point2(11));
    made.startTangent = at.point2(12);
    made.endTangent = at.point2(13);
  } else if (at.code === 97 && at.groups.size > at.at + 1 && [72, 97].includes(at.groups.code(at.at + 1))) at.at++; // no fit points
  return made;
}

function gradientOf(groups: Groups): HatchGradient {
  // Values and colours are paired by position. A colour without a value gets its index: 0 for the
  // first, 1 for the second.
  const values = groups.all(463).map(real);
  const colors = groups.all(421).map((text) => ({ rgb: Number.parseInt(text, 10) & 0xffffff }));
  return {
    name: groups.text(470),
    angle: groups.num(460),
    shift: groups.num(461),
    single: groups.int(452) !== 0,
    tint: groups.num(462),
    colors: colors.map((color, i) => ({ value: values[i] ?? i, color })),
  };
}
