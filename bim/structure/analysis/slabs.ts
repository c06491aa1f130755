/// Slabs as plates of the frame. A slab is lifted to the nodes that stand in it, shares them, and cuts the beams that
/// run along it, so that both bend together. Walls under it hold it up.

import { inside, slabPlates, type FrameNode, type MeshFailure, type Member, type Plate, type Support } from '../../../engines/structure';
import { apply } from '../../ifc/geometry/math';
import type { Part } from './frame';
import type { SlabElement, WallBox } from './read-elements';

export interface SlabPart {
  gid: string;
  name: string;
  from: number; // first plate
  to: number; // beyond the last
}

const MOST = 12_000; // plates of all slabs together, for an answer within seconds
const FINE = 500; // mm
const REACH = 700; // mm between a slab's middle and the nodes of its columns and beams

type Point = readonly [number, number];

interface Building {
  nodes: FrameNode[];
  members: Member[];
  parts: Map<string, Part[]>;
  supports: Support[];
}

const areaOf = (loop: readonly Point[]): number => Math.abs(loop.reduce((sum, [x, y], k) => sum + x * loop[(k + 1) % loop.length][1] - loop[(k + 1) % loop.length][0] * y, 0)) / 2;

export function addSlabs(building: Building, slabs: readonly SlabElement[], walls: readonly WallBox[]): { plates: Plate[]; slabs: SlabPart[]; leftOut: string[] } {
  const plates: Plate[] = [];
  const made: SlabPart[] = [];
  const leftOut: string[] = [];
  const area = slabs.reduce((sum, { outline }) => sum + areaOf(outline), 0);
  const size = Math.max(FINE, Math.sqrt(area / MOST));
  for (const slab of slabs) {
    const { nodes, supports } = building;
    const before = { nodes: nodes.length, plates: plates.length };
    const z = planeOf(slab, nodes);
    const under = walls.filter((wall) => carries(wall, slab));
    const own = nodes.filter((node) => Math.abs(node.z - z) < 1).map(({ x, y }): Point => [x, y]);
    const points = [...own, ...under.flatMap(middleLine)].filter((p) => near(p, slab.outline, size));
    try {
      const { nodeIds } = slabPlates({ nodes, plates }, { id: `slab-${made.length + 1}`, outline: slab.outline, holes: slab.holes, z, t: slab.t, material: slab.material, size, points, from: { ref: slab.gid } });
      const ids = new Set(nodeIds);
      const at = new Map(nodes.map((node) => [node.id, node]));
      const held = [...ids].filter((id) => under.some((wall) => over(wall, at.get(id)!, slab)));
      const shared = nodes.slice(0, before.nodes).some(({ id }) => ids.has(id));
      if (!held.length && !shared) throw new Error('loose');
      const known = new Set(supports.map(({ node }) => node));
      for (const node of held) if (!known.has(node)) supports.push({ node, fix: [true, true, true, false, false, false] });
      splitBeams(building, [...ids].map((id) => at.get(id)!));
    } catch (error) {
      // what can't be meshed, or hangs on nothing, stays out with all its nodes
      if (!(error as Partial<MeshFailure>).code && (error as Error).message !== 'loose') throw error;
      nodes.length = before.nodes;
      plates.length = before.plates;
      leftOut.push(slab.gid);
      continue;
    }
    // the edges moved to the lines of columns and walls; the load stays what it was
    const meshed = plates.slice(before.plates).reduce((sum, plate) => sum + plateArea(plate, nodes), 0);
    const whole = areaOf(slab.outline) - slab.holes.reduce((sum, hole) => sum + areaOf(hole), 0);
    const share = meshed > 0 && whole > 0 ? whole / meshed : 1;
    for (let k = before.plates; k < plates.length; k++) plates[k] = { ...plates[k], share };
    made.push({ gid: slab.gid, name: slab.name, from: before.plates, to: plates.length });
  }
  return { plates, slabs: made, leftOut };
}

const byId = new WeakMap<readonly FrameNode[], { length: number; map: Map<string, FrameNode> }>();
function plateArea({ nodes: ids }: Plate, nodes: readonly FrameNode[]): number {
  let known = byId.get(nodes);
  if (!known || known.length !== nodes.length) byId.set(nodes, (known = { length: nodes.length, map: new Map(nodes.map((node) => [node.id, node])) }));
  return areaOf(ids.map((id): Point => [known.map.get(id)!.x, known.map.get(id)!.y]));
}

/// The height at which most nodes of the frame stand in the slab, or its own middle.
function planeOf({ outline, z }: SlabElement, nodes: readonly FrameNode[]): number {
  const heights = new Map<number, number>();
  for (const node of nodes) {
    if (Math.abs(node.z - z) > REACH || !near([node.x, node.y], outline, 100)) continue;
    const height = Math.round(node.z);
    heights.set(height, (heights.get(height) ?? 0) + 1);
  }
  const [best] = [...heights].sort((a, b) => b[1] - a[1] || Math.abs(a[0] - z) - Math.abs(b[0] - z));
  return best ? best[0] : z;
}

/// Inside an outline, or not far beside it.
function near([x, y]: Point, outline: readonly Point[], reach: number): boolean {
  if (inside([x, y], outline)) return true;
  return outline.some(([ax, ay], k) => {
    const [bx, by] = outline[(k + 1) % outline.length];
    const long = (bx - ax) ** 2 + (by - ay) ** 2;
    const t = long ? Math.min(1, Math.max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / long)) : 0;
    return Math.hypot(x - ax - t * (bx - ax), y - ay - t * (by - ay)) <= reach / 4;
  });
}

// ---- walls

/// It comes from below and reaches the slab.
function carries({ toWall, min, max }: WallBox, { outline: [[x, y]], z, t }: SlabElement): boolean {
  const bottom = apply(toWall, x, y, z - t / 2)[2];
  return min[2] < bottom - 500 && max[2] > bottom - 50 && max[2] < bottom + t + 1500;
}

function over({ toWall, min, max }: WallBox, { x, y }: FrameNode, { z }: SlabElement): boolean {
  const p = apply(toWall, x, y, z);
  return p[0] >= min[0] - 1 && p[0] <= max[0] + 1 && p[1] >= min[1] - 1 && p[1] <= max[1] + 1;
}

/// The ends of a wall's middle line in plan: nodes along it stand on the wall.
function middleLine({ toWall, min, max }: WallBox): Point[] {
  const lengthwise = max[0] - min[0] >= max[1] - min[1];
  const middle = lengthwise ? (min[1] + max[1]) / 2 : (min[0] + max[0]) / 2;
  const ends = lengthwise ? [[min[0], middle], [max[0], middle]] : [[middle, min[1]], [middle, max[1]]];
  // the wall's axes are the rows of its matrix
  const m = toWall;
  return ends.map(([u, v]): Point => {
    const [dx, dy, dz] = [u - m[12], v - m[13], min[2] - m[14]];
    return [m[0] * dx + m[1] * dy + m[2] * dz, m[4] * dx + m[5] * dy + m[6] * dz];
  });
}

// ---- beams

/// Cuts the members that run through these nodes.
function splitBeams({ nodes, members, parts }: Building, through: readonly FrameNode[]): void {
  const at = new Map(nodes.map((node) => [node.id, node]));
  const level = new Map<number, FrameNode[]>();
  for (const node of through) level.set(Math.round(node.z), [...(level.get(Math.round(node.z)) ?? []), node]);
  const next: Member[] = [];
  for (const own of parts.values()) {
    const pieces: Part[] = [];
    for (const { k, s0, s1 } of own) {
      const member = members[k];
      const [a, b] = [at.get(member.i)!, at.get(member.j)!];
      const d = [b.x - a.x, b.y - a.y, b.z - a.z];
      const long = Math.hypot(...d);
      const flat = Math.abs(d[2]) < 1;
      const cuts = (flat ? (level.get(Math.round(a.z)) ?? []) : []).flatMap((node) => {
        const t = ((node.x - a.x) * d[0] + (node.y - a.y) * d[1]) / long ** 2;
        const off = Math.hypot(node.x - a.x - t * d[0], node.y - a.y - t * d[1]);
        return off <= 1 && t * long > 1 && (1 - t) * long > 1 ? [{ id: node.id, t }] : [];
      });
      const stops = [{ id: member.i, t: 0 }, ...cuts.sort((p, q) => p.t - q.t), { id: member.j, t: 1 }];
      for (let n = 0; n + 1 < stops.length; n++) {
        const none = [false, false, false, false, false, false] as const;
        const rel = member.rel && { i: n ? none : member.rel.i, j: n + 2 < stops.length ? none : member.rel.j };
        const { rel: _, ...rest } = member;
        pieces.push({ k: next.length, s0: s0 + stops[n].t * (s1 - s0), s1: s0 + stops[n + 1].t * (s1 - s0) });
        next.push({ ...rest, id: stops.length > 2 ? `${member.id}/${n + 1}` : member.id, i: stops[n].id, j: stops[n + 1].id, ...(rel ? { rel } : {}) });
      }
    }
    own.splice(0, own.length, ...pieces);
  }
  members.splice(0, members.length, ...next);
}
