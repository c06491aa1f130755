/// Dimensions and tags hold on to their elements: to the pieces of a wall that was cut, and no longer than these are there.

import { afterEach, beforeEach, expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { divideWall, rejoinPieces } from '../../walls/cut-ops';
import { placeOpening, removeFromWalls } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { wallHolders } from '../../walls/dimensions';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import type { Operation, OpResult } from '../../write/operation';
import { guid } from '../../write/sample-model';
import './lost-elements';
import { readPlanAnnos, retieAnnos, savePlanAnnos } from './plan-annos';
import { planContext } from './plan-context';
import { refPoint } from './references';

// The array is shared by the whole module, so each push needs its pop, or the next test would run
// with the same holder listed twice. With the holder in the list, the wall operations below can
// carry references over to other walls.
beforeEach(() => void wallHolders.push(retieAnnos));
afterEach(() => void wallHolders.pop());

// Stations are shares of the wall's length: on 6000 mm, 0, 0.4 and 1 lie at 0, 2400 and 6000, and
// the tag's 0.9 at 5400. These places must not move while the references change from the one wall
// to its pieces and back.
test('a dimension along a wall and a tag on it stay when the wall is divided, and when it is one again', async () => {
  const house = await openBuilding([0]);
  const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
  const level = guid('level0');
  run(drawWalls({ storey: level, typeKey: 'generic-200', height: 3000, segs: [{ a: [0, 0], b: [6000, 0] }] }));
  const [{ guid: wall }] = readWalls(house.w());
  const on = (station: number) => ({ k: 'w', wall, reference: 'center', station });
  const view = `plan:${level}`;
  run(savePlanAnnos([
    { kind: 'dim', view, level, refs: [on(0), on(0.4), on(1)], axis: 'aligned', offset: 500 },
    { kind: 'mark', view, level, of: 'wall', ref: on(0.9), offset: [0, 400] },
  ]));
  const read = () => readPlanAnnos(house.w()).flatMap((anno) => (anno.issue ? [] : [anno]));
  // Reads the model and builds the context anew on each call, so it sees the walls as they are
  // after the last operation. A tag has one `ref` where a dimension has `refs`, hence the default.
  // Comparing x is enough because the wall runs along the x axis, and a reference that finds no
  // point becomes NaN and fails the comparison.
  const held = () => {
    const w = house.w();
    const context = planContext(w, w.byGuid(level)!);
    return read().map(({ ref, refs = [ref!] }) => refs.map((each) => Math.round(refPoint(each, context)?.p[0] ?? Number.NaN)));
  };
  const before = [[0, 2400, 6000], [5400]];
  expect(held()).toEqual(before);
  // Three equal pieces are 2000 long, so the tag at 5400 falls on the last one, from 4000 to 6000.
  const { pieces } = run(divideWall(wall, { mode: 'count', n: 3 }));
  expect(held()).toEqual(before);
  expect(read()[1].ref!.wall).toBe(pieces[2]);
  run(rejoinPieces(pieces));
  expect(held()).toEqual(before);
  expect(read()[1].ref!.wall).toBe(wall);
});

// Covers both rules for loss: a tag goes when its element is gone, a chain only when fewer than
// two of its references are left. A text stays in either case.
test('a deleted door takes its tag along, and a chain goes with its wall', async () => {
  const house = await openBuilding([0]);
  const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
  const level = guid('level0');
  run(drawWalls({ storey: level, typeKey: 'generic-200', height: 3000, segs: [{ a: [0, 0], b: [6000, 0] }] }));
  const [{ guid: wall }] = readWalls(house.w());
  run(placeOpening({ wall, typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 }));
  const [{ guid: open }] = readOpenings(house.w());
  const end = (station: number) => ({ k: 'w', wall, reference: 'center', station });
  const common = { view: `plan:${level}`, level };
  run(savePlanAnnos([
    { kind: 'chain', ...common, refs: [end(0), { k: 'o', open, edge: 's', reference: 'center' }, end(1)], axis: 'aligned', offset: 500 },
    { kind: 'mark', ...common, of: 'door', ref: { k: 'o', open }, offset: [0, 400] },
    { kind: 'mark', ...common, of: 'door', ref: { k: 'o', open: 'of another program' }, offset: [0, 400] },
    { kind: 'text', ...common, p: [0, 0], text: 'Door', ref: { k: 'o', open, edge: 's', reference: 'center' } },
  ]));
  // Sorted, so that the order in which annotations are read does not matter.
  const kinds = () => readPlanAnnos(house.w()).map(({ kind }) => kind).sort();
  expect(kinds()).toEqual(['chain', 'mark', 'mark', 'text']);
  // The chain loses one of its three references and keeps both ends, so it stays. Of the two tags,
  // the one whose element was never in the model remains.
  run(removeFromWalls({ openings: [open] }));
  expect(kinds()).toEqual(['chain', 'mark', 'text']);
  // One undo brings back the tag together with the door: both went in the same step.
  house.editor.undo();
  expect(kinds()).toEqual(['chain', 'mark', 'mark', 'text']);
  run(removeFromWalls({ walls: [wall] }));
  expect(kinds()).toEqual(['mark', 'text']);
});
