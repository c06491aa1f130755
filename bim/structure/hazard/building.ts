/// The model's storeys as floors on springs, and its rooms with the doors and windows that water comes in by.

import { frameBuilding, shearBuilding, type BadBuilding, type FloodDoor, type FloodRoom, type StoreyModel, type WindStorey } from '../../../engines/structure';
import { inPolygon, type Point } from '../../../base/plane';
import { readLevels } from '../../model/levels';
import { doorsAndWindows } from '../../spaces/level-rooms';
import { namedRooms } from '../../walls/loops/named-rooms';
import { storeyLoops } from '../../walls/loops/storey-loops';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';
import { frameOfElements } from '../analysis/frame';
import { readingFrame } from '../analysis/read-elements';
import { defaultAnalysis, readAnalysis, type DefaultNames } from '../analysis/settings';

/**
 * Turns the building model, which is in millimetres, into the metre-based input of the hazard
 * engines. Wind and quake need storeys with masses and stiffness, which come either from walls and
 * levels through hazardStoreys and hazardBuilding, or from the structural frame through
 * hazardFrameBuilding. Both routes end in the same HazardBuilding shape, so callers can treat them
 * alike once they have checked ok. Flooding takes a separate path, in which floodScene lists rooms
 * and the openings that join them by index.
 */
export interface HazardStorey {
  name: string;
  z: number; // m above ±0, of its floor
  h: number;
  x: number; // width along X
  y: number;
  area: number; // m²
}

/**
 * The engine's floors and these storeys go by the same index, lowest first.
 */
export type HazardBuilding = StoreyModel & { storeys: HazardStorey[] };

/// Storeys with walls, from the lowest up.
export function hazardStoreys(w: ModelWriter): HazardStorey[] {
  const levels = readLevels(w);
  return levels.flatMap((level, at): HazardStorey[] => {
    const ends = readWalls(w, level.id).flatMap(({ a, b }) => [a, b]);
    // Fewer than two walls make no storey. This also keeps the extremes below from running over an
    // empty list, which would give infinities.
    if (ends.length < 4) return [];
    const wide = (axis: 0 | 1) => (Math.max(...ends.map((p) => p[axis])) - Math.min(...ends.map((p) => p[axis]))) / 1000;
    // Levels less than half a metre up are passed over: with levels at 0, 300 and 3000, the lowest
    // is 3 m high. The topmost falls back to its own height.
    const next = levels.slice(at + 1).find(({ elevation }) => elevation > level.elevation + 500);
    const rooms = storeyLoops(w, level.id).rooms.reduce((sum, { area }) => sum + area / 1e6, 0);
    // Without closed rooms the rectangle around the walls stands in for the area.
    return [{ name: level.name, z: level.elevation / 1000, h: (next ? next.elevation - level.elevation : level.height) / 1000, x: wide(0), y: wide(1), area: rooms || wide(0) * wide(1) }];
  });
}

/// As heavy as its floors are large, and as stiff as its first period says; about 0.05 · H^0.75 s when that isn't known.
export function hazardBuilding(storeys: readonly HazardStorey[], { mass, T1 }: { mass: number; T1: number }): HazardBuilding | BadBuilding {
  const height = storeys.reduce((sum, { h }) => sum + h, 0);
  const m = storeys.map(({ area }) => area * mass);
  // A trial run with unit stiffness. Frequency grows with the square root of stiffness, so one
  // trial is enough to scale from.
  const plain = shearBuilding(m, m.map(() => 1));
  if (!plain.ok) return plain;
  // Three storeys of 3 m give 0.05 · 9^0.75, about 0.26 s. Zero and NaN both lead here.
  const period = T1 > 0 ? T1 : 0.05 * height ** 0.75;
  // Wanted frequency over trial frequency, squared. A period of 0.5 s asks for 12.57 rad/s; had
  // the trial given 0.02, k would be about 395,000. All storeys get the same k.
  const k = ((2 * Math.PI) / period / plain.modes[0].omega) ** 2;
  const found = shearBuilding(m, m.map(() => k));
  return found.ok ? { ...found, storeys: [...storeys] } : found;
}

export function hazardFrameBuilding(w: ModelWriter, { mass, dir, names }: { mass: number; dir: 'x' | 'y'; names: DefaultNames }): HazardBuilding | BadBuilding {
  const steps = readingFrame(w);
  let step = steps.next();
  // Runs the reading through in one go. The result is the generator's return value, which a
  // for...of loop would drop.
  while (!step.done) step = steps.next();
  const { elements, walls, slabs } = step.value;
  // The slabs setting comes last so that it overrides the one in the stored analysis.
  const { model } = frameOfElements(elements, { ...(readAnalysis(w, names) ?? defaultAnalysis(names)), slabs: false }, { name: '', walls, slabs });
  if (!model.members.length) return { ok: false, reason: 'noframe' };
  const found = frameBuilding(model, { dir, addKgM2: mass });
  if (!found.ok) return found;
  const wide = (nodes: typeof model.nodes, axis: 'x' | 'y') => (Math.max(...nodes.map((node) => node[axis])) - Math.min(...nodes.map((node) => node[axis]))) / 1000;
  return {
    ...found,
    storeys: found.floors.map(({ z, h, area }, at) => {
      // Nodes within 150 mm of the floor's height count as its own and give its width.
      const own = model.nodes.filter((node) => Math.abs(node.z - z) <= 150);
      // The engine's z is the top of the storey, in millimetres; taking off h gives its foot, as
      // in hazardStoreys.
      return { name: `F${at + 1}`, z: z / 1000 - h, h, x: wide(own, 'x'), y: wide(own, 'y'), area };
    }),
  };
}

/// The wind meets the walls of each storey at its middle.
export const windStoreys = (storeys: readonly HazardStorey[], dir: 'x' | 'y'): WindStorey[] => {
  const ground = Math.min(...storeys.map(({ z }) => z));
  // Heights count from the lowest storey's foot, so two storeys of 3 m are met at 1.5 and 4.5 m.
  // Wind along X presses on the width along Y.
  return storeys.map(({ z, h, x, y }) => ({ z: z - ground + h / 2, h, width: dir === 'x' ? y : x }));
};

const WALL = 600; // mm, thicker than any wall
/**
 * Eight directions over half a turn, 22.5° apart; the other half comes from looking both ways
 * along each.
 */
const AROUND = Array.from({ length: 8 }, (_, k): Point => [Math.cos((k * Math.PI) / 8), Math.sin((k * Math.PI) / 8)]);

export function floodScene(w: ModelWriter): { rooms: FloodRoom[]; doors: FloodDoor[] } {
  const rooms: FloodRoom[] = [];
  const doors: FloodDoor[] = [];
  for (const { id, elevation, name: storey } of readLevels(w)) {
    // Rooms of all storeys share one list, so an index within this storey needs this offset.
    // Outside is -1.
    const first = rooms.length;
    const loops = storeyLoops(w, id).rooms;
    const names = namedRooms(w, id);
    loops.forEach(({ poly, area }, at) => rooms.push({ name: names.find(({ seed }) => inPolygon(poly, seed))?.name || `${storey} ${at + 1}`, floor: elevation / 1000, area: area / 1e6 }));
    const roomAt = (p: Point) => {
      const at = loops.findIndex(({ poly }) => inPolygon(poly, p));
      return at < 0 ? -1 : first + at;
    };
    const { doors: ways, windows } = doorsAndWindows(w, id);
    for (const { x, y, w: width, sill = 0 } of [...ways.map((door) => ({ ...door, sill: 0 })), ...windows]) {
      // Directions that see the same room on both sides, or outside on both, say nothing about
      // what the opening joins.
      const sides = AROUND.map(([dx, dy]) => [1, -1].map((side) => roomAt([x + side * WALL * dx, y + side * WALL * dy]))).filter(([a, b]) => a !== b);
      // square to the wall both sides are the farthest in: the pair that most directions see
      const count = (pair: readonly number[]) => sides.filter((each) => [...each].sort().join() === [...pair].sort().join()).length;
      const [best] = sides.sort((a, b) => count(b) - count(a));
      // An opening that no direction sees two places through is left out. Sills are absolute: 900
      // mm on a floor at 3000 mm gives 3.9 m.
      if (best) doors.push({ rooms: best as [number, number], sill: elevation / 1000 + sill / 1000, width: width / 1000 });
    }
  }
  return { rooms, doors };
}
