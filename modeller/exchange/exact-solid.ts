/// Finds the exact solid that a mesh is: a prism, or a prism from which others are cut. The prism is the shape's outline as
/// seen along one of its edges; what it has too much is cut away, piece by piece. A wall with a niche is an upright prism
/// and a block. A shape that isn't made like that has none.

import type { Manifold, ManifoldToplevel } from 'manifold-3d';
import { polygonArea, type Point } from '../../base/plane';
import { meshToPrism, type Point3, type Prism } from '../../base/prism';
import type { Mesh } from '../../formats/partlink/mesh';
import type { PartSolid, SolidStep } from '../../formats/partlink/solid';
import { cross, dot, length, sub, unit, type Vec3 } from '../geometry/vec';

const MOST_CUTS = 24;
const WAYS = 4; // directions that are tried
const NOTHING = 1e-6; // share of the volume that rounding leaves over
const SAME = 1e-4; // share by which the pieces may miss the whole
const CLOSE = 0.005; // mm
const FINE = 1000; // steps in a millimetre to which corners are rounded

export function exactSolid(mesh: Mesh, kernel: ManifoldToplevel): PartSolid | null {
  const whole = meshToPrism(mesh.positions, mesh.indices);
  if (whole) return { kind: 'csg', steps: [{ op: 'base', ...rounded(whole) }] };
  let best: SolidStep[] | null = null;
  for (const n of mainWays(mesh)) {
    const steps = seenAlong(mesh, n, kernel);
    if (steps && (!best || steps.length < best.length)) best = steps;
  }
  return best && { kind: 'csg', steps: best };
}

/// The directions in which most of the surface looks, the upright one first.
function mainWays({ positions, indices }: Mesh): Vec3[] {
  const found: { n: Vec3; area: number }[] = [];
  const corner = (at: number): Vec3 => [positions[indices[at] * 3], positions[indices[at] * 3 + 1], positions[indices[at] * 3 + 2]];
  for (let at = 0; at < indices.length; at += 3) {
    const [a, b, c] = [corner(at), corner(at + 1), corner(at + 2)];
    const normal = cross(sub(b, a), sub(c, a));
    const area = length(normal);
    if (!area) continue;
    const n = unit(normal);
    const same = found.find((other) => Math.abs(dot(other.n, n)) > 1 - 1e-9);
    if (same) same.area += area;
    else if (found.length < 200) found.push({ n, area });
  }
  const upright = ({ n }: { n: Vec3 }) => Number(Math.abs(n[2]) > 1 - 1e-9);
  return found.sort((a, b) => upright(b) - upright(a) || b.area - a.area).slice(0, WAYS).map(({ n }) => n);
}

function seenAlong({ positions, indices }: Mesh, n: Vec3, kernel: ManifoldToplevel): SolidStep[] | null {
  const x = unit(cross(Math.abs(n[0]) < 0.9 ? [1, 0, 0] : [0, 1, 0], n));
  const y = cross(n, x);
  const from: Vec3 = [positions[0], positions[1], positions[2]]; // the kernel calculates with short numbers
  const turned = new Float32Array(positions.length);
  for (const [axis, way] of [x, y, n].entries()) {
    const along = Array.from({ length: positions.length / 3 }, (_, i) => dot(sub([positions[i * 3], positions[i * 3 + 1], positions[i * 3 + 2]], from), way));
    levelled(along).forEach((value, i) => (turned[i * 3 + axis] = value));
  }
  const back = ([u, v, w]: Point3): Point3 => [0, 1, 2].map((axis) => u * x[axis] + v * y[axis] + w * n[axis]) as Point3;
  const placed = (prism: Prism): Prism => ({ ...prism, origin: back(prism.origin).map((value, axis) => value + from[axis]) as Point3, n: back(prism.n), x: back(prism.x) });

  const made: { delete(): void }[] = [];
  const keep = <T extends { delete(): void }>(each: T): T => (made.push(each), each);
  try {
    const body = keep(new kernel.Manifold(new kernel.Mesh({ numProp: 3, vertProperties: turned, triVerts: indices })));
    if (body.status() !== 'NoError') return null;
    const loops = keep(body.project()).toPolygons().map((loop) => loop.map(([u, v]): Point => [u, v]));
    const outer = loops.filter((loop) => polygonArea(loop) > 0);
    if (outer.length !== 1) return null;
    const { min, max } = body.boundingBox();
    const base: Prism = { outer: outer[0], holes: loops.filter((loop) => polygonArea(loop) < 0), origin: [0, 0, min[2]], n: [0, 0, 1], x: [1, 0, 0], depth: max[2] - min[2] };
    const block = keep(keep(kernel.Manifold.extrude(loops, base.depth)).translate(0, 0, min[2]));
    const volume = block.volume();
    const pieces = keep(block.subtract(body)).decompose().map(keep).filter((piece) => piece.volume() > volume * NOTHING);
    if (!pieces.length || pieces.length > MOST_CUTS) return null;
    const cuts = pieces.map(prismOf);
    const left = pieces.reduce((rest, piece) => rest - piece.volume(), volume);
    if (!cuts.every((cut) => cut !== null) || Math.abs(left - body.volume()) > volume * SAME) return null;
    return [base, ...(cuts as Prism[])].map((prism, i): SolidStep => ({ op: i ? 'cut' : 'base', ...rounded(placed(prism)) }));
  } catch {
    return null; // not a closed body
  } finally {
    for (const each of made) each.delete();
  }
}

/// Values that only rounding tells apart become one, so that what lies in one plane does so for the kernel too.
function levelled(values: readonly number[]): number[] {
  const level = new Map<number, number>();
  let last = -Infinity;
  for (const value of values.toSorted((a, b) => a - b)) level.set(value, (last = value - last > CLOSE ? value : last));
  return values.map((value) => level.get(value)!);
}

function prismOf(piece: Manifold): Prism | null {
  const { vertProperties, numProp, triVerts } = piece.getMesh();
  const positions = Array.from({ length: (vertProperties.length / numProp) * 3 }, (_, i) => vertProperties[Math.floor(i / 3) * numProp + (i % 3)]);
  return meshToPrism(positions, triVerts);
}

const round = (value: number) => Math.round(value * FINE) / FINE;
const rounded = ({ outer, holes, origin, n, x, depth }: Prism): Prism => {
  const loop = (points: readonly Point[]) => points.map(([u, v]): Point => [round(u), round(v)]);
  return { outer: loop(outer), holes: holes.map(loop), origin: origin.map(round) as Point3, n, x, depth: round(depth) };
};
