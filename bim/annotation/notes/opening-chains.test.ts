/// Each side of a building is dimensioned with its doors and windows.

import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import type { Point } from '../../../base/plane';
import { placeCurtain } from '../../walls/curtain/curtain-ops';
import { wallCurtain } from '../../walls/curtain/layout';
import { storeyLoops } from '../../walls/loops/storey-loops';
import type { Operation } from '../../write/operation';
import { buildingOutlines } from '../../walls/enclosing';
import { placeOpening } from '../../walls/openings/opening-ops';
import { drawWalls } from '../../walls/wall-ops';
import { readWallDimensions, saveWallDimensions, type ReadDimension } from '../../walls/dimensions';
import { readWalls } from '../../walls/wall-model';
import { guid } from '../../write/sample-model';
import { openingChains, outsideRows } from './opening-chains';
import { piecesOf, readPlanAnnos, savePlanAnnos, type AnnoSpec } from './plan-annos';
import { planContext } from './plan-context';

// The side is 8000 between axes and 8200 between outer corners. The doors stand at 1000 to 2000
// and, counted from the second wall's start at 4000, at 6000 to 7000. That leaves 1100 before the
// first, 4000 between them and 1100 after the second. The corner where the two walls meet at 4000
// makes no break.
test('a chain runs from corner to corner past all openings of a side, also where two walls make it', async () => {
  const house = await openBuilding([0]);
  house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [4000, 0] }, { a: [4000, 0], b: [8000, 0] }, { a: [8000, 0], b: [8000, 5000] }, { a: [8000, 5000], b: [0, 5000] }, { a: [0, 5000], b: [0, 0] }] }));
  const walls = readWalls(house.w());
  const open = (at: number, offset: number) => house.editor.modelChange(placeOpening({ typeKey: 'door-single', wall: walls[at].guid, offset, width: 1000, height: 2000, sill: 0 }));
  open(0, 1000);
  open(1, 2000);
  const context = planContext(house.w(), house.levels()[0].id);
  const chains = openingChains(context, buildingOutlines(context.wallsHere), { view: 'plan:a', level: guid('level0') }, 500);
  // The other three sides have no opening and get no chain.
  expect(chains.map(({ side }) => side)).toEqual(['south']);
  const pieces = piecesOf(chains[0].spec, context);
  expect(pieces.map(({ value }) => Math.round(value))).toEqual([1100, 1000, 4000, 1000, 1100]);
  // The outer face is 100 from the axis at y 0, and the chain is asked for 500 beyond it: 600 for
  // each piece, so all stand in one line.
  expect(pieces.map(({ a, off }) => Math.round(Math.abs(a[1]) + Math.abs(off)))).toEqual([600, 600, 600, 600, 600]);
});

// The west wall is drawn from y 4900 down to 100, between walls that run past it. Its door, 1000
// from the start, reaches from y 3900 to 2900. Measured from the outer corners at 5100 and -100,
// this gives 1200, 1000 and 3000, where the wall's own ends would give 1000 and 2800.
test('a chain goes on to the outer corners where its wall ends at the walls beside it', async () => {
  const house = await openBuilding([0]);
  house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 4900], b: [0, 100] }, { a: [-100, 0], b: [8100, 0] }, { a: [8000, 100], b: [8000, 4900] }, { a: [8100, 5000], b: [-100, 5000] }] }));
  const [west] = readWalls(house.w());
  house.editor.modelChange(placeOpening({ typeKey: 'door-single', wall: west.guid, offset: 1000, width: 1000, height: 2000, sill: 0 }));
  const context = planContext(house.w(), house.levels()[0].id);
  const [{ spec }] = openingChains(context, buildingOutlines(context.wallsHere), { view: 'plan:a', level: guid('level0') }, 500);
  expect(piecesOf(spec, context).map(({ value }) => Math.round(value))).toEqual([1200, 1000, 3000]);
});

test('a door into the garage beside the house is not on its outside', async () => {
  const house = await openBuilding([0]);
  const corners: Point[] = [[0, 0], [8000, 0], [8000, 6000], [0, 6000], [0, 0]];
  const garage: Point[] = [[8100, 1000], [12_000, 1000], [12_000, 5000], [8100, 5000]];
  // Pairs each corner with the one before it. The house repeats its first corner and closes with
  // four walls. The garage does not, so it has three and is open towards the house.
  const segs = [corners, garage].flatMap((line) => line.slice(1).map((b, i) => ({ a: line[i], b })));
  house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs }));
  const [, east] = readWalls(house.w());
  const open = (offset: number) => house.editor.modelChange(placeOpening({ typeKey: 'door-single', wall: east.guid, offset, width: 600, height: 2000, sill: 0 }));
  const sides = () => {
    const context = planContext(house.w(), house.levels()[0].id);
    return openingChains(context, buildingOutlines(context.wallsHere), { view: 'plan:a', level: guid('level0') }, 500).map(({ side }) => side);
  };
  // From y 2500 to 3100 the door lies between the garage's walls at 1000 and 5000, so the east
  // side counts as having no opening outside.
  open(2500);
  expect(sides()).toEqual([]);
  // The second door, from y 200 to 800, lies clear of the garage and gives the side its chain. The
  // first door is still there.
  open(200);
  expect(sides()).toEqual(['east']);
});

test('what is dimensioned already makes room for the first window of a side, and takes in the next one', async () => {
  const house = await openBuilding([0]);
  house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [8000, 0] }, { a: [8000, 0], b: [8000, 5000] }, { a: [8000, 5000], b: [0, 5000] }, { a: [0, 5000], b: [0, 0] }] }));
  const [south] = readWalls(house.w());
  const open = (offset: number) => house.editor.modelChange(placeOpening({ typeKey: 'door-single', wall: south.guid, offset, width: 1000, height: 2000, sill: 0 }));
  // One click of the command: reads what is drawn, asks for the rows, and saves them, so that the
  // next call finds them as existing. It answers how many chains and how many wall dimensions were
  // saved.
  const again = () => {
    const w = house.w();
    const context = planContext(w, house.levels()[0].id);
    const { chains, specs } = outsideRows(context, { outlines: buildingOutlines(context.wallsHere), view: 'plan:a', level: guid('level0'), existing: readWallDimensions(w) as ReadDimension[], near: 1000, apart: 700 }, readPlanAnnos(w) as (AnnoSpec & { guid: string })[]);
    if (specs.length) house.editor.modelChange(saveWallDimensions(specs));
    if (chains.length) house.editor.modelChange(savePlanAnnos(chains));
    return [chains.length, specs.length];
  };
  const offsets = () => (readWallDimensions(house.w()) as ReadDimension[]).map(({ side, offset }) => [side, Math.abs(offset)]);
  // With no opening yet, each of the four sides gets its whole length and no chain.
  expect(again()).toEqual([0, 4]);
  open(1000);
  expect(again()).toEqual([1, 1]);
  // The south dimension moved out by `apart`, from 1100 to 1800, to make room for the chain. There
  // are still four, so it was changed in place and not added a second time.
  expect(offsets()).toEqual([['south', 1800], ['east', 1100], ['north', 1100], ['west', 1100]]);
  open(5000);
  expect(again()).toEqual([1, 0]);
  const chains = readPlanAnnos(house.w()) as AnnoSpec[];
  // One chain with five pieces: before, between and after the two doors, and the doors themselves.
  // The first chain was extended, and no second one stands beside it.
  expect(chains.map((each) => piecesOf(each, planContext(house.w(), house.levels()[0].id)).length)).toEqual([5]);
  // Nothing is left to do once everything is dimensioned, so repeating the command must not change
  // the model.
  expect(again()).toEqual([0, 0]);
});

type Line = [a: Point, b: Point];
/**
 * These two sides are plain walls in every case. Only the south and the east change between wall
 * and glass.
 */
const [west, north]: Line[] = [[[0, 5000], [0, 0]], [[8000, 5000], [0, 5000]]];
// Each case gives the walls, the glass and the wanted lengths. The sides' names are there for the
// reader: only the values are compared, in the order written, so that order has to match the order
// of the chains. In the first case the door is at 1000 to 2000 and the glass begins at 5000, which
// gives 1100, 1000 and 3000, then 3100 to the outer corner.
test.each<[string, Line[], Line[], Record<string, number[]>]>([
  ['at its end', [[[0, 0], [5000, 0]], [[8000, 0], [8000, 5000]], north, west], [[[5000, 0], [8000, 0]]], { south: [1100, 1000, 3000, 3100] }],
  ['between walls', [[[0, 0], [3000, 0]], [[6000, 0], [8000, 0]], [[8000, 0], [8000, 5000]], north, west], [[[3000, 0], [6000, 0]]], { south: [1100, 1000, 1000, 3000, 2100], east: [5200], west: [5200] }],
  // no wall ends at that corner: the whole length stands in the chain
  ['round its corner', [[[0, 0], [5000, 0]], north, west], [[[5000, 0], [8000, 0]], [[8000, 0], [8000, 5000]]], { south: [1100, 1000, 3000, 3075, 8175], north: [8175] }],
])('a side with glass %s is measured to its corners, and to where the glass begins', async (_, walls, glass, wanted) => {
  const house = await openBuilding([0]);
  const run = (operation: Operation) => house.editor.modelChange(operation, { label: 'x' });
  // The south wall has to come first in each case, as the door is put into the first wall that is
  // read.
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: walls.map(([a, b]) => ({ a, b })) }));
  for (const [a, b] of glass) run(placeCurtain({ storey: guid('level0'), ...wallCurtain({ a, b, z: 0, height: 3000 })! }));
  run(placeOpening({ typeKey: 'door-single', wall: readWalls(house.w())[0].guid, offset: 1000, width: 1000, height: 2000, sill: 0 }));
  // Here the outlines come from the loops of the storey, where the tests above make them from the
  // walls alone. `drawn` is what the rows are to find as annotations already there. Wall
  // dimensions are read from the model on each call.
  const rows = (drawn: AnnoSpec[] = []) => {
    const [{ id }] = house.levels();
    const { outlines } = storeyLoops(house.w(), id, house.levels());
    const existing = readWallDimensions(house.w()) as ReadDimension[];
    return outsideRows(planContext(house.w(), id), { outlines, view: 'plan:a', level: guid('level0'), existing, near: 1000, apart: 700 }, drawn as (AnnoSpec & { guid: string })[]);
  };
  const { chains, specs } = rows();
  const context = planContext(house.w(), house.levels()[0].id);
  expect(chains.map((chain) => piecesOf(chain, context).map(({ value }) => Math.round(value)))).toEqual(Object.values(wanted));
  // a second click adds nothing
  run(savePlanAnnos(chains));
  if (specs.length) run(saveWallDimensions(specs));
  // An empty list in the pattern matches only an empty list, so one chain or dimension too many
  // would fail here.
  expect(rows(readPlanAnnos(house.w()) as AnnoSpec[])).toMatchObject({ chains: [], specs: [] });
});
