/// Each side of a building is dimensioned with its doors and windows.

import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { buildingOutlines } from '../../walls/enclosing';
import { placeOpening } from '../../walls/openings/opening-ops';
import { drawWalls } from '../../walls/wall-ops';
import { readWalls } from '../../walls/wall-model';
import { guid } from '../../write/sample-model';
import { openingChains } from './opening-chains';
import { piecesOf } from './plan-annos';
import { planContext } from './plan-context';

test('a chain runs from corner to corner past all openings of a side, also where two walls make it', async () => {
  const house = await openBuilding([0]);
  house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [4000, 0] }, { a: [4000, 0], b: [8000, 0] }, { a: [8000, 0], b: [8000, 5000] }, { a: [8000, 5000], b: [0, 5000] }, { a: [0, 5000], b: [0, 0] }] }));
  const walls = readWalls(house.w());
  const open = (at: number, offset: number) => house.editor.modelChange(placeOpening({ typeKey: 'door-single', wall: walls[at].guid, offset, width: 1000, height: 2000, sill: 0 }));
  open(0, 1000);
  open(1, 2000);
  const context = planContext(house.w(), house.levels()[0].id);
  const chains = openingChains(context, buildingOutlines(context.wallsHere), { view: 'plan:a', level: guid('level0') }, 500);
  expect(chains.map(({ side }) => side)).toEqual(['south']);
  const pieces = piecesOf(chains[0].spec, context);
  expect(pieces.map(({ value }) => Math.round(value))).toEqual([1100, 1000, 4000, 1000, 1100]);
  expect(pieces.map(({ a, off }) => Math.round(Math.abs(a[1]) + Math.abs(off)))).toEqual([600, 600, 600, 600, 600]);
});
