/// The storeys of a frame: where its floors lie, what they weigh, how a force spreads over one, and how far each moves
/// against the one below.

import type { FrameModel, Load, Member } from './model';
import { pressing } from './modes';
import { Fault, prepare, type Prepared, type ResultSet } from './solve';
import { expandTotals } from './totals';

export interface Floor {
  id: string;
  name: string;
  z: number; // mm
  nodes: string[];
}

const STEP = 500; // mm: beams nearer to each other than this are of one floor

const lowest = (values: readonly number[]): number => values.reduce((a, b) => Math.min(a, b), Infinity);
const highest = (values: readonly number[]): number => values.reduce((a, b) => Math.max(a, b), -Infinity);

export function baseOf({ nodes, supports }: Pick<FrameModel, 'nodes' | 'supports'>): number {
  const held = new Set(supports.map(({ node }) => node));
  return lowest(nodes.flatMap(({ id, z }) => (held.has(id) ? [z] : [])));
}

/// Floors lie where level members or plates do, from the lowest up.
export function suggestFloors(model: Pick<FrameModel, 'nodes' | 'members' | 'supports' | 'plates'>, carries: (member: Member) => boolean = () => true): Floor[] {
  const base = baseOf(model);
  if (!Number.isFinite(base)) return [];
  const nodes = new Map(model.nodes.map((node) => [node.id, node]));
  const level = [
    ...model.members.filter(carries).map(({ i, j }) => [i, j]),
    ...(model.plates ?? []).map((plate) => [...new Set(plate.nodes)]),
  ].flatMap((ids) => {
    const at = ids.flatMap((id) => nodes.get(id) ?? []);
    if (at.length < 2) return [];
    const [low, high] = [lowest(at.map(({ z }) => z)), highest(at.map(({ z }) => z))];
    const long = Math.hypot(at[1].x - at[0].x, at[1].y - at[0].y);
    return high - low <= 1 + 0.01 * long && high - base > STEP ? [{ z: (low + high) / 2, ids }] : [];
  }).sort((a, b) => a.z - b.z);
  const found: { z: number; ids: Set<string> }[] = [];
  for (const { z, ids } of level) {
    const last = found.at(-1);
    if (last && z - last.z < STEP) ids.forEach((id) => last.ids.add(id));
    else found.push({ z, ids: new Set(ids) });
  }
  return found.map(({ z, ids }, at) => ({ id: `F${at + 1}`, name: `F${at + 1}`, z: Math.round(z * 10) / 10, nodes: [...ids] }));
}

export interface FloorWeights {
  floors: number[]; // N
  ground: number; // what goes into the ground at once
  nodes: Map<string, number>;
}

/// Every node hands its weight to the nearest floor, or to the ground. Null when the frame can't be put together.
export function floorWeights(model: FrameModel, floors: readonly Floor[], masses: readonly { case: string; f: number }[]): FloorWeights | null {
  let down: Float64Array;
  try {
    const frame = prepare(expandTotals(model));
    down = pressing(frame, masses.flatMap(({ case: id, f }) => model.cases.flatMap((c) => (c.id === id ? [{ c, f }] : []))));
  } catch (error) {
    if (error instanceof Fault) return null;
    throw error;
  }
  const levels = [baseOf(model), ...floors.map(({ z }) => z)];
  const sums = levels.map(() => 0);
  model.nodes.forEach(({ z }, at) => {
    const nearest = levels.reduce((best, level, k) => (Math.abs(level - z) < Math.abs(levels[best] - z) ? k : best), 0);
    sums[nearest] += down[at];
  });
  return { floors: sums.slice(1), ground: sums[0], nodes: new Map(model.nodes.map(({ id }, at) => [id, down[at]])) };
}

type Place = FrameModel['nodes'][number];

/// A force shared by the nodes of a floor, by their weights, so that it acts as one force at `at` across its direction:
/// `off` mm beside the middle of the weights, or at a place.
export function spread(nodes: readonly Place[], weightOf: (id: string) => number, dir: 'X' | 'Y', F: number, at: { off: number } | { place: number }): Load[] {
  const across = (node: Place) => (dir === 'X' ? node.y : node.x);
  const given = nodes.map(({ id }) => Math.max(0, weightOf(id)));
  const weights = given.some(Boolean) ? given : nodes.map(() => 1);
  const sum = weights.reduce((a, b) => a + b, 0);
  const middle = nodes.reduce((all, node, k) => all + weights[k] * across(node), 0) / sum;
  const variance = nodes.reduce((all, node, k) => all + weights[k] * (across(node) - middle) ** 2, 0) / sum;
  const off = 'off' in at ? at.off : at.place - middle;
  return nodes.flatMap((node, k): Load[] => {
    const part = (F * weights[k] * (1 + (variance > 1 ? (off * (across(node) - middle)) / variance : 0))) / sum;
    return part ? [{ type: 'node', node: node.id, F: dir === 'X' ? [part, 0, 0, 0, 0, 0] : [0, part, 0, 0, 0, 0] }] : [];
  });
}

export interface StoryDrift {
  id: string;
  name: string;
  h: number; // mm
  maxX: { value: number; node: string };
  maxY: { value: number; node: string };
}

/// The largest movement of each floor against what lies straight below it, or against the mean of the floor below.
export function storyDrifts(model: FrameModel, floors: readonly Floor[], { idx }: Pick<Prepared, 'idx'>, { u }: Pick<ResultSet, 'u'>): StoryDrift[] {
  const nodes = new Map(model.nodes.map((node) => [node.id, node]));
  const CELL = 20;
  const key = (x: number, y: number) => `${x} ${y}`;
  const cellOf = ({ x, y }: Place) => [Math.round(x / CELL), Math.round(y / CELL)];
  const move = (id: string, c: 0 | 1) => u[6 * idx.get(id)! + c];
  let below = { z: baseOf(model), nodes: model.supports.map(({ node }) => node) };
  return floors.map(({ id, name, z, nodes: own }) => {
    const under = new Map(below.nodes.flatMap((node) => (nodes.has(node) ? [[key(...(cellOf(nodes.get(node)!) as [number, number])), node] as const] : [])));
    const mean = ([0, 1] as const).map((c) => below.nodes.reduce((sum, node) => sum + move(node, c), 0) / below.nodes.length);
    const pairs = own.map((node) => {
      const [x, y] = cellOf(nodes.get(node)!);
      for (let dx = -1; dx <= 1; dx++) for (let dy = -1; dy <= 1; dy++) if (under.has(key(x + dx, y + dy))) return { node, foot: under.get(key(x + dx, y + dy)) };
      return { node, foot: undefined };
    });
    const counted = pairs.some(({ foot }) => foot) ? pairs.filter(({ foot }) => foot) : pairs;
    const largest = (c: 0 | 1) => counted.reduce((best, { node, foot }) => {
      const value = move(node, c) - (foot ? move(foot, c) : mean[c]);
      return Math.abs(value) > Math.abs(best.value) ? { value, node } : best;
    }, { value: 0, node: own[0] });
    const drift = { id, name, h: z - below.z, maxX: largest(0), maxY: largest(1) };
    below = { z, nodes: own };
    return drift;
  });
}
