/*
 * Builds one house with nearly every kind of element, once for each of three IFC schemas, and
 * checks the result twice. First, every line written must have the attributes its schema demands.
 * Then the file is saved and opened in a fresh engine, where bringing everything up to date must
 * change nothing. The steps build on each other: walls come before what is found from a seed
 * point, and rooms before tags and trims.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { drawWalls } from '../walls/wall-ops';
import * as IfcEngine from '../ifc/engine';
import { ModelWriter } from '../write/writer';
import { placeCeilings } from '../floors/ceilings/place-ceilings';
import { placeFloor } from '../floors/place-floor';
import { setFalls } from '../floors/falls/falls';
import { readDrawnFloors } from '../floors/drawn-floors';
import { placeFloorArea } from '../floors/floor-areas';
import { addFloorOpening, placeDrawnFloor } from '../floors/floor-ops';
import { placeHatch } from '../floors/hatches';
import { placeShaft } from '../floors/shafts';
import { syncSpaces } from '../model/following';
import { regenAll } from './regen-all';
import { startingProfiles } from '../walls/profiles';
import { placeRamp } from '../stairs/ramps/ramps';
import { placeRoof } from '../roofs/roofs';
import { addSweep } from './sweeps/sweeps';
import { readDerived } from '../spaces/derive';
import { drawBounds, placeArea, placeTags } from '../spaces/room-ops';
import { openBuilding } from './sample-building';
import { placeBeams } from '../structure/beams';
import { placeColumns } from '../structure/column-ops';
import { placeFootings } from '../structure/footings';
import { gridLayout } from '../model/grid-lines';
import { placeGrid } from '../model/grids';

const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

test.each(['IFC2X3', 'IFC4', 'IFC4X3_ADD2'])('everything that can be built is whole in %s, and reads the same once saved', async (schema) => {
  // The file counts in metres while the calls use millimetres, so the second half also shows that
  // converted sizes come back without drift.
  const house = await openBuilding([0, 3000], { schema, unit: '$' });
  // A short name that keeps the editor's own signature. Every step is a separate model change.
  const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
  const [{ guid: storey }, { guid: above }] = house.levels();
  const corners = rect(0, 0, 8000, 6000);
  // Each corner is joined to the next, and the remainder leads the last one back to the first, so
  // the walls close. Rooms, floor and roof below need that closed ring.
  commit(drawWalls({ storey, segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), typeKey: 'generic-200', topLevel: above }));
  // Divides the house at half its length. This line is what makes two rooms out of one ring of
  // walls.
  commit(drawBounds({ storey, lines: [{ a: [4000, 0], b: [4000, 6000] }] }));
  commit(placeFloor({ storey, seed: [1000, 1000], mode: 'building', typeKey: 'floor-screed' }));
  commit(placeCeilings({ storey, height: 2500, typeKey: 'ceiling-board' }));
  commit(placeRoof({ storey, seed: [1000, 1000], preset: 'gable-short', typeKey: 'roof-tiled' }));
  commit(placeDrawnFloor({ storey: above, points: rect(0, 0, 8000, 6000) }));
  // The guid is known only once the floor is in the model, so it is read back here. The opening
  // and the falls are then laid on that same floor.
  const [{ guid }] = readDrawnFloors(house.w());
  commit(addFloorOpening(guid, rect(1000, 1000, 2000, 2000)));
  commit(setFalls(guid, { drains: [{ kind: 'point', at: [5000, 3000] }] }));
  commit(placeFloorArea({ storey: above, points: rect(3000, 4000, 5000, 5000), step: -50, thickness: 100 }));
  commit(placeHatch({ storey, kind: 'ceiling', x: 2000, y: 3000, width: 600, length: 800, rot: 0, ladder: true }));
  commit(placeShaft({ storey, points: rect(6000, 1000, 7000, 2000), topOffset: 3000 }));
  commit(placeGrid({ storey, axes: gridLayout({ u: { count: 2 } }) }));
  commit(placeColumns({ storey, points: [[4000, 3000]], shape: 'steel', section: 'HSS4x4x1/4', topLevel: above }));
  commit(placeBeams({ storey, segs: [{ a: [0, 3000], b: [8000, 3000] }, { a: [0, 0], b: [4000, 0], bulge: 0.3 }], shape: 'steel', section: 'IPE300' }));
  commit(placeFootings({ storey, points: [[4000, 3000]], kind: 'pilecap', piles: 5, lowerColumns: true }));
  commit(placeRamp({ storey, start: [-20_000, -3000], topLevel: above, kind: 'drive' }));
  commit(placeRamp({ storey, start: [0, -9000], shape: 'curved', radius: 5000, rise: 600 }));
  commit(placeArea({ storey, seed: [1000, 1000] }));
  // Read after the last step that can alter the rooms, so that tags and the trim get guids that
  // are in force.
  const { spaces } = readDerived(house.w());
  commit(placeTags(spaces.map((room) => ({ target: room.guid, lines: 'both' }))));
  expect(spaces).toHaveLength(2);
  commit(addSweep({ mode: 'room', host: spaces[0].guid, profile: startingProfiles()[0] }));

  const { file } = house.w();
  const lacking = new Set<string>();
  // Goes through the lines that were written or changed since the file was opened, not through the
  // whole file.
  for (const [, { type, params }] of file.edits) {
    // Attributes and parameters are matched by position, so the index of one is the index of the
    // other. An attribute is lacking when the schema does not call it optional and its value is
    // null or undefined.
    file.schema.entity(type)?.attrs.forEach(({ name, t }, i) => {
      // the sample has nobody who could own anything
      if (!t.opt && name !== 'OwnerHistory' && (params[i] === null || params[i] === undefined)) lacking.add(`${type}.${name}`);
    });
  }
  // The set holds each type and attribute once, so a failure lists all that is lacking in a single
  // run.
  expect([...lacking]).toEqual([]);
  // saved and opened again, everything is found to be as it should be
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  // Only the saved bytes pass into the second engine; nothing remembered by the first can hide a
  // difference.
  const mid = api.OpenModel(file.save());
  new ModelWriter(IfcEngine, api, mid).run((w) => {
    regenAll(w);
    syncSpaces(w);
  });
  // Both passes may write only where the model differs from what they work out. Comparing the
  // types, and not just a count, makes a failure name what was rewritten.
  expect([...api.file(mid).edits.values()].map(({ type }) => type)).toEqual([]);
});
