/// Other programs tell by a door's own axes where it opens to, so these have to agree with what was drawn.

import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { Geometry } from '../../ifc/geometry/products';
import { readSwing } from '../../plan/scene/door-swings';
import { guid } from '../../write/sample-model';
import { readWalls } from '../wall-model';
import { drawWalls } from '../wall-ops';
import { changeOpenings, placeOpening } from './opening-ops';

/// A door 1 m from the west end of a wall, which runs one way or the other.
async function door(typeKey: string, [a, b]: [Point, Point], face: 'left' | 'right', hand: 'a' | 'b') {
  const { editor, w } = await openBuilding([0]);
  // The wall runs along y = 0 from x = 0 to x = 4000, or back.
  editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a, b }] }));
  const [wall] = readWalls(w());
  // The offset counts from the wall's start, so it depends on which way the wall runs. From the
  // west the door covers 1000 to 1900; from the east it starts at 4000 - 2100 = 1900 and ends at
  // 1000, which is the same stretch.
  const offset = b[0] > a[0] ? 1000 : 2100;
  editor.modelChange(placeOpening({ typeKey, wall: wall.guid, offset, width: 900, height: 2100, sill: 0, face, hand }));
  return { editor, w, id: w().index.ofType('IFCDOOR')[0] };
}

const [west, east]: Point[] = [[0, 0], [4000, 0]];

test.each(['door-single', 'door-double', 'door-glazed', 'door-sliding'])('%s opens north or south in its own axes, too, and looks the same whichever way its wall runs', async (typeKey) => {
  const shapeOf = ({ w, id }: Awaited<ReturnType<typeof door>>) => {
    const geo = new Geometry(w().file);
    return geo.pieces(id).flatMap((piece) => {
      const { pos } = geo.mesh(piece.geomId)!.copy().transform(piece.matrix);
      return Array.from({ length: pos.length / 3 }, (_, i) => [...pos.subarray(i * 3, i * 3 + 3)].map((value) => Math.round(value * 1000) || 0).join());
    }).sort();
  };
  // Running a wall the other way swaps its left with its right and its end a with its end b. Both
  // calls therefore ask for the same door in space.
  const upright = await door(typeKey, [west, east], 'left', 'a');
  const turned = await door(typeKey, [east, west], 'right', 'b');
  // Sets, since a corner may be repeated a different number of times in each mesh.
  expect([...new Set(shapeOf(turned))]).toEqual([...new Set(shapeOf(upright))]);
  // The y part of the door's own y axis: 1 when it points north, -1 when it points south.
  const north = ({ w, id }: typeof upright) => Math.round(w().read.placement(w().read.r(id, 'ObjectPlacement'))[5]);
  expect([north(upright), north(turned)]).toEqual([1, 1]);
  expect(readSwing(turned.w(), turned.id)?.hinges).toBe(readSwing(upright.w(), upright.id)?.hinges);

  // This comes last because it changes the model that the comparisons above read.
  upright.editor.modelChange(changeOpenings([upright.w().guidOf(upright.id)!], { face: 'right' }));
  expect(north(upright)).toBe(-1);
});
