/// The elements that shafts, hatches and vertical openings go through: floors, ceilings and roofs of our own.
/// Slabs of other programs are left whole.

import type { Polygon } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { ceilingLoop, readCeilings } from './ceilings/ceilings';
import { readLevels, type Level } from '../model/levels';
import { faceHeight } from '../roofs/roof-geometry';
import { placedRoof, readRoofs } from '../roofs/roofs';
import { loopReader, type StoreyLoops } from '../walls/loops/storey-loops';
import { readDrawnFloors } from './drawn-floors';
import { floorLoop, readLoopFloors } from './loop-floors';

export interface HostTarget {
  id: number; // the element that takes the void
  poly?: Polygon; // its own part of the outline
  cos: number; // of its slope; 1 when flat
}

export interface Host {
  id: number;
  guid: string;
  kind: 'floor' | 'drawnfloor' | 'ceiling' | 'roof';
  storey: number;
  frame: number; // the level whose plan its placement uses
  outline: { poly: Polygon; holes: readonly Polygon[] }; // in the storey's plan
  z0: number; // mm in the world
  z1: number;
  zRel: [underside: number, top: number]; // relative to its placement
  lp: number | null;
  thickness: number;
  targets: HostTarget[];
}

export function hostsOf(w: ModelWriter, levels: readonly Level[] = readLevels(w), loopsOf: (storey: number) => StoreyLoops = loopReader(w, levels)): Host[] {
  const found: Host[] = [];
  const add = (
    element: { id: number; guid: string; storey: number | null },
    kind: Host['kind'],
    outline: Host['outline'] | undefined,
    [underside, top]: [number, number],
  ) => {
    const level = levels.find(({ id }) => id === element.storey);
    if (!level || !outline || outline.poly.length < 3) return;
    found.push({
      id: element.id,
      guid: element.guid,
      kind,
      storey: level.id,
      frame: level.id,
      outline,
      z0: level.elevation + underside,
      z1: level.elevation + top,
      zRel: [underside, top],
      lp: w.read.r(element.id, 'ObjectPlacement') ?? null,
      thickness: top - underside,
      targets: [{ id: element.id, cos: 1 }],
    });
  };
  for (const floor of readLoopFloors(w)) {
    const loop = floor.storey === null ? undefined : floorLoop(floor, loopsOf(floor.storey));
    add(floor, 'floor', loop, [floor.offset - floor.thickness, floor.offset]);
  }
  for (const floor of readDrawnFloors(w)) {
    const outline = { poly: floor.points, holes: floor.openings.map(({ points }) => points) };
    add(floor, 'drawnfloor', outline, [floor.offset - floor.thickness, floor.offset]);
  }
  for (const ceiling of readCeilings(w)) {
    const loop = ceiling.storey === null ? undefined : ceilingLoop(ceiling, ceiling.mode === 'outline' ? { rooms: [] } : loopsOf(ceiling.storey));
    add(ceiling, 'ceiling', loop, [ceiling.height, ceiling.height + ceiling.thickness]);
  }
  for (const roof of readRoofs(w)) {
    const placed = placedRoof(roof, levels, loopsOf);
    const level = levels.find(({ id }) => id === roof.storey);
    if (!placed || !level) continue;
    const { plan, wallsLv, plate } = placed;
    // the eaves hang lowest; the highest corner of a face is on the ridge
    const heights = plan.pieces.flatMap((face) => face.poly.map((p) => faceHeight(plan, face, p)));
    const base = wallsLv.elevation + plate;
    const [z0, z1] = [base + Math.min(...heights) - 2 * roof.thickness, base + Math.max(...heights)];
    found.push({
      id: roof.id,
      guid: roof.guid,
      kind: 'roof',
      storey: wallsLv.id,
      frame: level.id,
      outline: { poly: plan.eave, holes: [] },
      z0,
      z1,
      zRel: [z0 - level.elevation, z1 - level.elevation],
      lp: w.read.r(roof.id, 'ObjectPlacement') ?? null,
      thickness: roof.thickness,
      targets: [{ id: roof.id, cos: 1 / Math.hypot(1, plan.s) }],
    });
  }
  return found;
}
