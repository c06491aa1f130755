/*
 * Draws a closed room of four walls in a fresh building, reads them back from the model and asks
 * facesSeen and faceAt what stands at a place of a view. Each case overrides some fields of one
 * frame that looks along +y. The answer is checked as wall index, face, station and the same place
 * carried back through onView.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import type { ViewFrame } from '../views/drawings/view-frame';
import { readWalls } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import { guid } from '../write/sample-model';
import { faceAt, facesSeen, onView } from './faces-seen';

test('the face in front is found, whichever way its wall runs; a section sees what lies behind its line', async () => {
  const { editor, w } = await openBuilding([0, 3000]);
  const corners: Point[] = [[0, 0], [5000, 0], [5000, 4000], [0, 4000]];
  editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  const walls = readWalls(w());
  const south = { kind: 'elevation', key: '', dir: [0, 1], right: [1, 0], o: [0, 0], base: 0, storey: null, depth: 0, line: null } as ViewFrame;
  const at = (frame: Partial<ViewFrame>, p: Point) => {
    const found = faceAt(facesSeen({ ...south, ...frame }, walls, () => 0), p);
    return found && [walls.findIndex((wall) => wall === found.face.wall), found.face.face, Math.round(found.s), onView(found.face, [found.s, found.v]).map(Math.round)];
  };
  expect(at({}, [1000, 500])).toEqual([0, 'right', 1000, [1000, 500]]);
  // the room's far wall from inside
  const section = { o: [0, 2000] as Point, line: {} as ViewFrame['line'] };
  // Wall 2 runs from x 5000 to 0, against the view, so x 1000 is station (1000 - 5000) / -1 =
  // 4000.
  expect(at(section, [1000, 500])).toEqual([2, 'left', 4000, [1000, 500]]);
  // The view now ends at y 2000 + 1000 = 3000, short of the wall at 4000.
  expect(at({ ...section, depth: 1000 }, [1000, 500])).toBeNull();
  expect(at({ dir: [0, -1], right: [-1, 0] }, [-1000, 500])).toEqual([2, 'right', 4000, [-1000, 500]]);
  expect(at({}, [1000, 3200])).toBeNull();
});
