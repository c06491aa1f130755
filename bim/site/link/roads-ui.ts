/// Linked roads in the plan: the edges of their surfaces.

import type { Point } from '../../../base/plane';
import { apply, I4, invert } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { reading } from '../../plan/tools/reading-ui';
import type { Ground } from '../terrain/ground-here-ui';
import { readRoads } from './roads';

/// The edges that only one triangle has, flat, four numbers each.
function outlineOf(triangles: readonly number[], to: (x: number, y: number) => Point): number[] {
  // Holds each directed edge whose opposite has not come yet. The key is the rounded ends, the
  // value the exact ones.
  const open = new Map<string, number[]>();
  for (let i = 0; i < triangles.length; i += 9) {
    const corners = [0, 3, 6].map((at) => to(triangles[i + at], triangles[i + at + 1]));
    corners.forEach((a, at) => {
      const b = corners[(at + 1) % 3];
      // Rounding lets corners match that differ only by a fraction after the transform.
      const [from, till] = [a, b].map((p) => p.map(Math.round).join());
      // Neighbours of the same winding run a shared edge in opposite directions. If one leaves
      // "0,0 10,0" open, the next looks for it under its own "10,0 0,0" turned round, deletes it
      // and adds nothing. What stays open is the outline.
      if (!open.delete(`${till} ${from}`)) open.set(`${from} ${till}`, [...a, ...b]);
    });
  }
  return [...open.values()].flat();
}

export function roadPicture(kit: () => DrawKit, ground: Ground): DrawExtension {
  const here = reading(
    kit,
    (w, level) => {
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      return readRoads(w).map(({ id }) => ({ id, edges: outlineOf(w.trianglesOf(id), (x, y) => apply(toPlan, x, y, 0).slice(0, 2) as Point) }));
    },
    [],
  );
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { id } of here()) keys.add(keyBase + id);
    },
    scene(scene) {
      if (!ground().shown || kit().S.kind !== 'plan') return;
      // The key must be built as in ownKeys, from the base and the element's id.
      for (const { id, edges } of here()) scene.symbols.push({ key: kit().kb + id, ground: true, lines: [edges], pickLines: [edges] });
    },
  };
}
