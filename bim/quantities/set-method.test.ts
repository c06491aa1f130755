/*
 * Runs wall and opening operations on a sample building and checks that the net side area a wall
 * states follows the project's measuring method. The first test reads the saved text, where the
 * area and the name of the method must change together, and goes back and forth with undo and
 * redo. The second reads the quantity from the model and looks at walls that meet. Both rely on
 * walls being measured again after a change of method as well as after a change of geometry.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { builtinMethods, openingsMethod, readMethodFile } from '../model/measuring/methods';
import { addWallOpening, placeOpening } from '../walls/openings/opening-ops';
import { readWalls } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import type { Operation, OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import { quantity } from '../write/quantities';
import { setMethod } from './set-method';

test('a wall states its side by the method of the project, and says which', async () => {
  const { editor, w } = await openBuilding([0], { unit: '$' });
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', height: 2500, segs: [{ a: [0, 0], b: [5000, 0] }] }));
  const [{ guid: wall }] = readWalls(w());
  run(placeOpening({ wall, typeKey: 'window-fixed', offset: 1000, width: 1000, height: 1000, sill: 900 }));
  run(addWallOpening({ wall, offset: 3000, width: 200, height: 200, sill: 2000 }));

  const stated = () => {
    const file = savedText(w());
    // The captured field keeps its quotes, which is why the expected names below have them too.
    const set = /#\d+=IFCELEMENTQUANTITY\('[^']+',[^,]*,'Qto_WallBaseQuantities',\$,([^,]*),/.exec(file)?.[1];
    return [/'NetSideArea',\$,\$,([\d.]+)/.exec(file)?.[1], set];
  };
  // 5 × 2.5 m is 12.5 m²; the window takes off 1 m² and the small opening 0.2 × 0.2 = 0.04 m².
  expect(stated()).toEqual(['11.46', "'BaseQuantities'"]);
  const before = savedText(w());
  const { method } = readMethodFile(JSON.stringify(openingsMethod({ id: 'office', name: 'Office', minArea: 0.5, clause: '3.1' })));
  run(setMethod(method!));
  // The small opening is below the 0.5 m² limit and stays in, so only the window is taken off.
  expect(stated()).toEqual(['11.5', "'office'"]);
  // The circle has π × 0.375² ≈ 0.44 m², below the limit. Its bounding square of 0.56 m² would be
  // above it and would lower the result.
  run(addWallOpening({ wall, offset: 4000, width: 750, height: 750, sill: 1000, head: { kind: 'circle' } }));
  expect(stated()[0]).toBe('11.5'); // a round opening counts with its true area
  editor.undo();
  editor.undo();
  expect(savedText(w())).toBe(before);
  // Brings back the method but not the round opening, so the built-in method gives the first
  // result again.
  editor.redo();
  run(setMethod(builtinMethods()[0]));
  expect(stated()).toEqual(['11.46', "'BaseQuantities'"]);
});

test('walls are measured between each other where the method says so', async () => {
  const { editor, w } = await openBuilding([0]);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  const walls = (segs: { a: [number, number]; b: [number, number] }[]) => run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', height: 2500, segs }));
  walls([{ a: [0, 0], b: [5000, 0] }, { a: [5000, 0], b: [5000, 4000] }]);
  run(setMethod(openingsMethod({ id: 'own', name: 'Own', minArea: 0, clause: 'x', clear: true })));
  const sides = () => readWalls(w()).map(({ id }) => quantity(w(), id, 'Qto_WallBaseQuantities', 'NetSideArea', 'area')! / 1e6);
  // Each wall loses 0.1 m at the shared corner: 4.9 × 2.5 = 12.25 and 3.9 × 2.5 = 9.75.
  expect(sides()).toEqual([12.25, 9.75]);
  walls([{ a: [0, -2000], b: [0, 2000] }]);
  // The new wall runs across the start of the first one, which is left with 4.8 × 2.5 = 12 m². The
  // second doesn't touch it and keeps its area.
  expect(sides().slice(0, 2)).toEqual([12, 9.75]);
});
