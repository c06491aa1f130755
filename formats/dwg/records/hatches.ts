/// Hatches: the boundary loops, the pattern, and from R2004 a gradient.

import type { BitReader } from '../bits/reader';
import type { HatchEdge, HatchGradient, HatchLoop } from '../entities';
import { soundLines } from '../hatch-lines';
import type { EntityDecoders } from './decoder';
import { fits, handleTexts, list, type ReadContext } from './record';

/**
 * Reads a hatch in stream order: gradient, plane and pattern name, boundary loops, pattern lines,
 * pixel size, seed points. The loops stand before the parts that depend on them: their flags tell
 * whether a pixel size is stored, and the pattern lines are passed through `soundLines` together
 * with them. Behind each loop stands the number of its source objects. These numbers are collected
 * on the way and used at the end to share out the handles.
 */
export const hatches = {
  HATCH(r, h, _rec, ctx) {
    const gradient = ctx.ver >= 18 ? hatchGradient(r) : undefined;
    const [elevation, extrusion, pattern] = [r.BD(), r.BD3(), r.TV()];
    const [solid, associative] = [r.B() === 1, r.B() === 1];
    const sources: number[] = [];
    const loops = list(r, r.BL(), 6, () => {
      const loop = hatchLoop(r, ctx);
      sources.push(r.BL());
      return loop;
    });
    const [style, patternType] = [r.BS(), r.BS()];
    // A solid hatch has no pattern data in the stream, so nothing may be read for it.
    const lines = solid ? {} : hatchPattern(r, loops);
    // One loop with flag 4 is enough, and the value is stored once for the whole hatch.
    const pixelSize = loops.some((loop) => loop.flags & 4) ? r.BD() : undefined;
    const seeds = list(r, r.BL(), 128, () => r.RD2());
    loops.forEach((loop, i) => {
      // The source handles of all loops form one run. With counts 2, 0, 1 the first loop takes
      // two, the second none and the third the next one, so the loops must be visited in order.
      if (sources[i]) loop.boundary = handleTexts(h.hrefs(sources[i]));
    });
    return { pattern, solid, patternType, style, elevation, extrusion, loops, associative, ...lines, pixelSize, seeds, gradient };
  },
} satisfies EntityDecoders;

/**
 * The fields are there even when the gradient is not in use. They are read in any case, because
 * the elevation follows directly, and dropped when the first number is 0.
 */
function hatchGradient(r: BitReader): HatchGradient | undefined {
  const filled = r.BL();
  r.BL();
  const [angle, shift, single, tint] = [r.BD(), r.BD(), r.BL() !== 0, r.BD()];
  const colors = list(r, r.BL(), 8, () => ({ value: r.BD(), color: r.CMC() }));
  const name = r.TV();
  return filled ? { name, angle, shift, single, tint, colors } : undefined;
}

function hatchPattern(r: BitReader, loops: readonly HatchLoop[]) {
  const [angle, scale, double] = [r.BD(), r.BD(), r.B() === 1];
  // The 12 adds up the fewest bits of a line: 2 for the angle, 4 each for base and offset, 2 for
  // the dash count.
  const lines = list(r, r.BS(), 12, () => ({ angle: r.BD(), base: r.BD2(), offset: r.BD2(), dashes: list(r, r.BS(), 2, () => r.BD()) }));
  return { angle, scale, double, lines: soundLines(lines, loops) };
}

function hatchLoop(r: BitReader, ctx: ReadContext): HatchLoop {
  const flags = r.BL();
  // Bit 2 chooses the form: flags 3 mean a polyline, flags 1 a list of edges.
  if (!(flags & 2)) return { flags, edges: list(r, r.BL(), 8, () => hatchEdge(r, ctx)) };
  const [curved, closed] = [r.B(), r.B() === 1];
  const vertices = list(r, r.BL(), 128, () => {
    const { x, y } = r.RD2();
    return curved ? { x, y, bulge: r.BD() } : { x, y };
  });
  return { flags, polyline: { vertices, closed } };
}

function hatchEdge(r: BitReader, { ver }: ReadContext): HatchEdge {
  const kind = r.RC();
  switch (kind) {
    case 1:
      return { type: 'line', start: r.RD2(), end: r.RD2() };
    case 2:
      return { type: 'arc', center: r.RD2(), radius: r.BD(), startAngle: r.BD(), endAngle: r.BD(), ccw: r.B() === 1 };
    case 3:
      return { type: 'ellipse', center: r.RD2(), majorAxis: r.RD2(), ratio: r.BD(), startAngle: r.BD(), endAngle: r.BD(), ccw: r.B() === 1 };
    case 4:
      return splineEdge(r, ver);
    default:
      // An unknown kind has no known length, so what follows it could not be found.
      return r.overrun(0);
  }
}

function splineEdge(r: BitReader, ver: number): HatchEdge {
  const [degree, rational, periodic] = [r.BL(), r.B(), r.B() === 1];
  // Both counts stand before both arrays, so they are read together ahead of the knots.
  const knotCount = fits(r, r.BL(), 2);
  const points = fits(r, r.BL(), 128);
  const knots = list(r, knotCount, 2, () => r.BD());
  const weights: number[] = [];
  const control = list(r, points, 128, () => {
    const point = r.RD2();
    // Weights are mixed in with the points, one behind each; `weights[i]` belongs to `control[i]`.
    if (rational) weights.push(r.BD());
    return point;
  });
  const edge: HatchEdge & { type: 'spline' } = { type: 'spline', degree, periodic, knots, control, fit: [] };
  if (rational) edge.weights = weights;
  if (ver >= 24) edge.fit = list(r, r.BL(), 128, () => r.RD2());
  // The tangents are stored only where there are fit points.
  if (edge.fit.length) {
    edge.startTangent = r.RD2();
    edge.endTangent = r.RD2();
  }
  return edge;
}
