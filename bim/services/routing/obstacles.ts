/// What stands in a storey as boxes in its plan. An element is taken apart by the squares of a grid that it reaches into,
/// so that a slanting wall or a roof blocks no more than it fills.

import type { Box3 } from '../../../engines/route';
import { apply, type Matrix } from '../../ifc/geometry/math';
import type { LoadedModel } from '../../model/types';

/// Bearing parts, floors and other services.
const SOLID = /^Ifc(Beam|Column|Member|Slab|Roof|Footing|Pile|Stair|Ramp|Plate|Tank|Boiler|Chiller|Pump|Fan|UnitaryEquipment|AirTerminal|SpaceHeater|SanitaryTerminal|ElectricAppliance|(Pipe|Duct|CableCarrier|Flow)(Segment|Fitting))/;
/// For drains, which lie below the floor.
export const WITHOUT_FLOORS = new RegExp(SOLID.source.replace('Slab|', ''));
/// Openings can be made in these.
const CROSSABLE = /^Ifc(Wall|CurtainWall|Covering)/;

const SQUARE = 500; // mm

export interface Obstacles {
  solid: Box3[];
  crossable: Box3[];
}

export function obstaclesIn({ batches, classOf, keyBase }: Pick<LoadedModel, 'batches' | 'classOf' | 'keyBase'>, toPlan: Matrix, { min, max }: Box3, skip: ReadonlySet<number> = new Set(), solid = SOLID): Obstacles {
  const found: Obstacles = { solid: [], crossable: [] };
  for (const { space, positions: p, indices, elems } of batches) {
    if (space) continue;
    elems.ids.forEach((key, run) => {
      const cls = classOf.get(key - keyBase) ?? '';
      const into = solid.test(cls) ? found.solid : CROSSABLE.test(cls) ? found.crossable : null;
      if (!into || skip.has(key - keyBase)) return;
      const squares = new Map<string, Box3>();
      for (let i = 3 * elems.t0[run]; i < 3 * (elems.t0[run] + elems.tn[run]); i += 3) {
        const corners = [0, 1, 2].map((k) => {
          const at = 3 * indices[i + k];
          return apply(toPlan, p[at], p[at + 1], p[at + 2]);
        });
        if ([0, 1, 2].some((axis) => Math.max(...corners.map((c) => c[axis])) < min[axis] || Math.min(...corners.map((c) => c[axis])) > max[axis])) continue;
        spread(corners, squares);
      }
      into.push(...squares.values());
    });
  }
  return found;
}

type P = readonly number[];

/// Adds a triangle to the squares that it lies in, halved until it is small.
function spread(triangle: readonly P[], squares: Map<string, Box3>): void {
  const open = [triangle];
  for (let t = open.pop(); t; t = open.pop()) {
    const sides = [0, 1, 2].map((i) => Math.hypot(t[i][0] - t[(i + 1) % 3][0], t[i][1] - t[(i + 1) % 3][1]));
    const longest = sides.indexOf(Math.max(...sides));
    if (sides[longest] > SQUARE) {
      const [a, b, c] = [t[longest], t[(longest + 1) % 3], t[(longest + 2) % 3]];
      const middle = a.map((value, i) => (value + b[i]) / 2);
      open.push([a, middle, c], [middle, b, c]);
      continue;
    }
    const centre = [0, 1].map((axis) => Math.floor((t[0][axis] + t[1][axis] + t[2][axis]) / 3 / SQUARE));
    const key = centre.join();
    const box = squares.get(key) ?? { min: [Infinity, Infinity, Infinity], max: [-Infinity, -Infinity, -Infinity] };
    for (const corner of t) {
      for (const axis of [0, 1, 2] as const) {
        box.min[axis] = Math.min(box.min[axis], corner[axis]);
        box.max[axis] = Math.max(box.max[axis], corner[axis]);
      }
    }
    squares.set(key, box);
  }
}
