/// How far a building is turned against its model's axes: the direction that most of its walls' faces have.

import type { LoadedModel, ModelBatch } from '../../model/types';

const MOST = 60_000; // triangles looked at; of larger models every so many
const STEP = 0.5; // degrees
const PLAIN = 0.3; // share of the faces that must agree; else the building has no direction

const known = new WeakMap<readonly ModelBatch[], { revision: unknown; turn: number }>();

/// Degrees anticlockwise in plan, between -45 and 45. It is found anew for another revision of the model.
export function buildingTurn({ batches, classOf, keyBase }: Pick<LoadedModel, 'batches' | 'classOf' | 'keyBase'>, revision: unknown): number {
  let found = known.get(batches);
  if (found?.revision !== revision) {
    const turn = turnOf(batches, (key) => /^IfcWall|^IfcCurtainWall/.test(classOf.get(key - keyBase) ?? ''));
    known.set(batches, (found = { revision, turn }));
  }
  return found!.turn;
}

export function turnOf(batches: readonly Pick<ModelBatch, 'positions' | 'indices' | 'elems'>[], isWall: (key: number) => boolean): number {
  const bins = new Float64Array(90 / STEP);
  const each = Math.max(1, Math.ceil(batches.reduce((sum, { indices }) => sum + indices.length / 3, 0) / MOST));
  const faces: [degrees: number, area: number][] = [];
  for (const { positions: p, indices, elems } of batches) {
    elems.ids.forEach((key, run) => {
      if (!isWall(key)) return;
      for (let tri = elems.t0[run], end = tri + elems.tn[run]; tri < end; tri += each) {
        const [a, b, c] = [indices[tri * 3] * 3, indices[tri * 3 + 1] * 3, indices[tri * 3 + 2] * 3];
        const [ux, uy, uz] = [p[b] - p[a], p[b + 1] - p[a + 1], p[b + 2] - p[a + 2]];
        const [vx, vy, vz] = [p[c] - p[a], p[c + 1] - p[a + 1], p[c + 2] - p[a + 2]];
        const [x, y, z] = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
        const level = Math.hypot(x, z);
        if (!level || Math.abs(y) > level * 0.05) continue; // not upright
        const degrees = (((Math.atan2(-z, x) * 180) / Math.PI) % 90 + 90) % 90;
        bins[Math.floor(degrees / STEP) % bins.length] += level;
        faces.push([degrees, level]);
      }
    });
  }
  const all = bins.reduce((sum, area) => sum + area, 0);
  const best = bins.indexOf(Math.max(...bins));
  const middle = (best + 0.5) * STEP;
  const away = (degrees: number) => ((degrees - middle + 135) % 90) - 45;
  const near = faces.filter(([degrees]) => Math.abs(away(degrees)) <= 2 * STEP);
  const area = near.reduce((sum, [, each]) => sum + each, 0);
  if (!all || area / all < PLAIN) return 0;
  const turn = middle + near.reduce((sum, [degrees, each]) => sum + away(degrees) * each, 0) / area;
  return turn > 45 ? turn - 90 : turn;
}
