/// The exploded view: how far storeys, roof and outer walls move, and batches cut apart so that they can.
/// Lengths are metres, up is y, as in the 3D view.

import type { Box } from '../../model/bounds';
import type { ElementRuns, ModelBatch } from '../../model/types';

export const MAX_PCT = 100;

export interface ExplodeSpec {
  pct: number; // of the full spread; 0 is off
  gap: number; // between two storeys at full spread
  wallOut: number; // of the outer walls at full spread
  walls: boolean; // whether they move
  services: boolean; // whether the building services are shown alone
}

export interface ExplodeStorey {
  id: number;
  elevation?: number;
}

export type Part = '' | 'roof' | 'x-' | 'x+' | 'z-' | 'z+';
type Corner = [number, number, number];

const GROUND = -0.01;
const STOREY = 0.5; // elevations closer than this are one storey
const [LEAST_GAP, MOST_GAP, GAP] = [1, 20, 3];
const FLAT = 1; // thickest outer wall
const EDGE = 0.75; // how far inside the footprint one may stand
const MOST_OUT = 50;

const WALLS = new Set(['IfcWall', 'IfcWallStandardCase', 'IfcWallElementedCase', 'IfcCurtainWall']);
/// What goes out with them.
const OUTER = new Set([...WALLS, 'IfcWindow', 'IfcWindowStandardCase', 'IfcDoor', 'IfcDoorStandardCase', 'IfcPlate', 'IfcPlateStandardCase', 'IfcMember', 'IfcMemberStandardCase', 'IfcCovering', 'IfcShadingDevice']);

const within = (value: unknown, low: number, high: number, usual: number): number => {
  const number = Number(value);
  return value !== null && Number.isFinite(number) ? Math.min(high, Math.max(low, number)) : usual;
};

export function normSpec(spec: Partial<ExplodeSpec> | null | undefined): ExplodeSpec {
  const { pct, gap, wallOut, walls, services } = spec ?? {};
  return {
    pct: Math.round(within(pct, 0, MAX_PCT, 0) * 10) / 10,
    gap: within(gap, 0, MOST_OUT, GAP),
    wallOut: within(wallOut, 0, MOST_OUT, 2),
    walls: !!walls,
    services: !!services,
  };
}

/// Whole steps up from the ground floor, by storey.
export function storeySteps(storeys: readonly ExplodeStorey[]): Map<number, number> {
  const sorted = storeys.map(({ id, elevation = 0 }) => ({ id, elevation })).sort((a, b) => a.elevation - b.elevation);
  const ground = sorted.findIndex(({ elevation }) => elevation >= GROUND);
  const base = ground < 0 ? sorted.length - 1 : ground;
  return new Map(sorted.map(({ id }, at) => [id, at - base]));
}

/// The usual height of a storey.
export function defaultGap(storeys: readonly ExplodeStorey[]): number {
  const sorted = storeys.flatMap(({ elevation }) => (elevation !== undefined && Number.isFinite(elevation) ? [elevation] : [])).sort((a, b) => a - b);
  const heights = sorted.slice(1).map((elevation, at) => elevation - sorted[at]).filter((height) => height > STOREY).sort((a, b) => a - b);
  if (!heights.length) return GAP;
  return Math.round(Math.min(MOST_GAP, Math.max(LEAST_GAP, heights[heights.length >> 1])) * 1000) / 1000;
}

export function explodeOffset(step: number | null | undefined, part: Part, topStep: number, spec: Partial<ExplodeSpec>): Corner {
  const { pct, gap, wallOut, walls } = normSpec(spec);
  const share = pct / 100;
  if (!share) return [0, 0, 0];
  const up = part === 'roof' ? topStep + 1 : Number.isFinite(step) ? step! : 0;
  const out = walls ? wallOut * share : 0;
  const along = (axis: string) => (out && part.startsWith(axis) ? (part.endsWith('-') ? -out : out) : 0);
  return [along('x'), up * gap * share, along('z')];
}

/// The side of the building that a thin box lies on.
export function sideOf(min: readonly number[], max: readonly number[], footprint: Box): Part {
  for (const [axis, name] of [[0, 'x'], [2, 'z']] as const) {
    if (max[axis] - min[axis] > FLAT) continue;
    if (min[axis] - footprint.min[axis] < EDGE) return `${name}-`;
    if (footprint.max[axis] - max[axis] < EDGE) return `${name}+`;
  }
  return '';
}

/// The corners of the box round one element of a batch.
export function runBox({ positions, elems }: Pick<ModelBatch, 'positions' | 'elems'>, run: number): [min: Corner, max: Corner] {
  const min: Corner = [Infinity, Infinity, Infinity];
  const max: Corner = [-Infinity, -Infinity, -Infinity];
  const end = (elems.v0[run] + elems.vn[run]) * 3;
  for (let i = elems.v0[run] * 3; i < end; i++) {
    const axis = i % 3;
    if (positions[i] < min[axis]) min[axis] = positions[i];
    if (positions[i] > max[axis]) max[axis] = positions[i];
  }
  return [min, max];
}

export interface PartBatch extends ModelBatch {
  part: Part;
}

/// The batches, those with elements that move by themselves cut into one for each part.
export function splitForExplode(batches: readonly ModelBatch[], classOf: ReadonlyMap<number, string>, keyBase: number): (ModelBatch | PartBatch)[] {
  const runs = (batch: ModelBatch) => (batch.space ? [] : [...batch.elems.ids]);
  const classAt = (key: number) => classOf.get(key - keyBase) ?? '';
  const footprint: Box = { min: [Infinity, Infinity, Infinity], max: [-Infinity, -Infinity, -Infinity] };
  for (const batch of batches) {
    runs(batch).forEach((key, run) => {
      if (!WALLS.has(classAt(key))) return;
      const [min, max] = runBox(batch, run);
      footprint.min = footprint.min.map((low, axis) => Math.min(low, min[axis])) as Corner;
      footprint.max = footprint.max.map((high, axis) => Math.max(high, max[axis])) as Corner;
    });
  }
  const walled = footprint.min[0] <= footprint.max[0];
  return batches.flatMap((batch) => {
    const parts = runs(batch).map((key, run): Part => {
      const name = classAt(key);
      if (name === 'IfcRoof') return 'roof';
      return walled && OUTER.has(name) ? sideOf(...runBox(batch, run), footprint) : '';
    });
    return parts.some(Boolean) ? cut(batch, parts) : [batch];
  });
}

/// One batch for each part, with corners of its own.
function cut(batch: ModelBatch, parts: readonly Part[]): PartBatch[] {
  const { positions, normals, indices, elems } = batch;
  return [...new Set(parts)].map((part) => {
    const own = parts.flatMap((each, run) => (each === part ? [run] : []));
    const sum = (lengths: Uint32Array) => own.reduce((all, run) => all + lengths[run], 0);
    const [vertices, triangles] = [sum(elems.vn), sum(elems.tn)];
    const made = {
      positions: new Float32Array(vertices * 3),
      normals: new Float32Array(vertices * 3),
      indices: new Uint32Array(triangles * 3),
      triIds: new Uint32Array(triangles),
    };
    const runs: ElementRuns = { ids: new Uint32Array(own.length), t0: new Uint32Array(own.length), tn: new Uint32Array(own.length), v0: new Uint32Array(own.length), vn: new Uint32Array(own.length) };
    let [v, t] = [0, 0];
    own.forEach((run, at) => {
      const [id, t0, tn, v0, vn] = [elems.ids[run], elems.t0[run], elems.tn[run], elems.v0[run], elems.vn[run]];
      made.positions.set(positions.subarray(v0 * 3, (v0 + vn) * 3), v * 3);
      made.normals.set(normals.subarray(v0 * 3, (v0 + vn) * 3), v * 3);
      for (let i = 0; i < tn * 3; i++) made.indices[t * 3 + i] = indices[t0 * 3 + i] - v0 + v;
      made.triIds.fill(id, t, t + tn);
      for (const [name, value] of Object.entries({ ids: id, t0: t, tn, v0: v, vn })) runs[name as keyof ElementRuns][at] = value;
      v += vn;
      t += tn;
    });
    return { ...batch, ...made, elems: runs, part };
  });
}
