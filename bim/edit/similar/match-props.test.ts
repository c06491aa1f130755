/*
 * Runs matching on a sample building with levels at 0, 3000 and 6000 and reads the outcome back
 * from the model. Walls come first, then openings in one of them, then columns. The steps share
 * one building, so each starts from what the earlier ones left, and their order matters.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { placeColumns } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { placeOpening } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import type { Operation, OpResult } from '../../write/operation';
import { guid } from '../../write/sample-model';
import { matchOp, sourceFor, type MatchSource, type MatchTarget } from './match-props';

test('types, tops and sizes go over to others of the kind, tops to the level above their own', async () => {
  const house = await openBuilding([0, 3000, 6000]);
  const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
  const draw = (level: number, typeKey: string, b: Point, top: object) => run(drawWalls({ storey: guid(`level${level}`), typeKey, segs: [{ a: [b[0] - 3000, b[1]], b }], ...top }));
  const walls = () => readWalls(house.w()).map((wall) => ({ ...wall, kind: 'wall' }));
  draw(0, 'generic-300', [3000, 0], { topLevel: guid('level1') });
  draw(0, 'generic-200', [3000, 4000], { height: 2000 });
  draw(1, 'generic-200', [3000, 0], { height: 2000 });
  // The casts take for granted that the element is one sourceFor does not refuse.
  const source = (element: object) => sourceFor({ ...element }, house.levels()) as MatchSource;
  const match = (from: MatchSource, fields: string[], targets: readonly object[]) => run(matchOp(from, fields, targets as MatchTarget[], house.levels()));
  match(source(walls()[0]), ['type', 'top'], walls());
  // The source is bound one level up, so the second wall on level 0 gets level 1 and the wall on
  // level 1 gets level 2.
  expect(walls().map(({ typeKey, topLevel }) => [typeKey, topLevel])).toEqual([1, 1, 2].map((level) => ['generic-300', guid(`level${level}`)]));
  // With up at 0 the top counts as unbound, so the height of 2400 is written and the offset of 50
  // is not. The first wall is no target and stays at 3000.
  match({ ...source(walls()[0]), values: { up: 0, height: 2400, topOffset: 50 } }, ['top'], walls().slice(1));
  expect(walls().map(({ height }) => height)).toEqual([3000, 2400, 2400]);

  const [wall] = walls();
  for (const [offset, width] of [[100, 800], [1500, 1000]]) run(placeOpening({ wall: wall.guid, typeKey: 'door-single', offset, width, height: 2000, sill: 0 }));
  const [first, second] = readOpenings(house.w());
  match(source(second), ['size'], [first]);
  // Only the size goes over: the width turns from 800 to 1000, while the offset stays 100.
  expect(readOpenings(house.w())[0]).toMatchObject({ width: 1000, offset: 100 });

  run(placeColumns({ storey: guid('level0'), points: [[0, 9000]], shape: 'round', width: 400, topLevel: guid('level1') }));
  run(placeColumns({ storey: guid('level1'), points: [[0, 9000]] }));
  const columns = () => readColumns(house.w()).map((column) => ({ ...column, kind: 'column' }));
  match(source(columns()[0]), ['section', 'top'], columns());
  // The second column stands on level 1, so the same one step up binds it to level 2.
  expect(columns()[1]).toMatchObject({ shape: 'round', width: 400, topLevel: guid('level2') });
});
