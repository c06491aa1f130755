/*
 * Runs the building code on IFC files from other programs: where a grid stands, whether looking
 * for rooms leaves the file alone, and whether a separator splits a room. Each test opens its file
 * into a ModelWriter of its own and reads the outcome back through it. Without the data folder the
 * whole group is skipped.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { labelPoint } from '../../base/loops';
import { boxOf, type Point } from '../../base/plane';
import { readLevels } from '../../bim/model/levels';
import { syncSpaces } from '../../bim/model/following';
import { drawBounds, placeRoom } from '../../bim/spaces/room-ops';
import { readRooms } from '../../bim/spaces/spaces';
import { storeyLoops } from '../../bim/walls/loops/storey-loops';
import { settle } from '../../bim/building/settle';
import { readGrids } from '../../bim/model/grids';
import { IfcAPI } from '../../bim/ifc/api';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

/**
 * Each call starts its own engine, so edits made in one test can't show up in another.
 */
async function open(name: string): Promise<ModelWriter> {
  const api = new IfcAPI();
  await api.Init({ booleanKernel: false });
  return new ModelWriter(null, api, api.OpenModel(readFileSync(`${dataFolder}models/${name}`)));
}

describe.runIf(hasData)('files of other programs', () => {
  test('a grid stands where its own placement puts it', async () => {
    const w = await open('ifc4x3/grid-placement.ifc');
    const [grid] = readGrids(w);
    expect(grid).toMatchObject({ own: false, axes: { length: 10 } });
    const axis = (tag: string) => grid.axes.find((each) => each.tag === tag)!;
    // the file places the grid at (-17000, 16000); axis 5 starts at the grid's origin
    expect(axis('5').a).toEqual([-17000, 16000]);
    // the first column stands on the crossing of E and 1
    const [column] = w.index.ofType('IFCCOLUMN');
    const place = w.read.placement(w.read.r(column, 'ObjectPlacement'));
    // Elements 12 and 13 of the matrix are its shift in x and y, in the file's unit; unitMm brings
    // them to the millimetres of the axes. E lends the x and 1 the y.
    expect([place[12], place[13]].map((value) => value * w.unitMm)).toEqual([axis('E').a[0], axis('1').a[1]]);
  });

  test.each(['ifc2x3/Ifc2x3_Duplex_Architecture.ifc', 'ifc2x3/timber-roof-structure.ifc', 'ifc4/Ifc4_SampleHouse.ifc'])(
    'finding the rooms of %s writes nothing',
    async (name) => {
      const w = await open(name);
      w.run(() => {
        settle(w, readLevels(w).map(({ id }) => id));
        syncSpaces(w);
      });
      // Comparing the types instead of a count makes a failure name what was written.
      expect([...w.file.edits.values()].map(({ type }) => type)).toEqual([]);
      expect(w.file.gone.size).toBe(0);
    },
  );

  test('a separator divides a room between walls of another program', async () => {
    const w = await open('ifc2x3/Ifc2x3_Duplex_Architecture.ifc');
    const [{ id, guid }] = readLevels(w); // the only one without rooms
    const [{ poly, holes }] = storeyLoops(w, id).rooms;
    const seed = labelPoint(poly, holes);
    const { x0, y0, x1, y1 } = boxOf(poly);
    // The line runs through the seed across the shorter side and 100 past the box at both ends, so
    // it surely reaches the outline. A box from (0, 0) to (4000, 3000) with its seed at (2000,
    // 1500) is cut from (2000, -100) to (2000, 3100).
    const ends: [Point, Point] = x1 - x0 > y1 - y0 ? [[seed[0], y0 - 100], [seed[0], y1 + 100]] : [[x0 - 100, seed[1]], [x1 + 100, seed[1]]];
    // The operations get the writer's own api and model id, so w sees what they write.
    const editor = { W: null, api: w.api, mid: w.mid };
    placeRoom({ storey: guid, seed, name: 'Store' })(editor);
    expect(readRooms(w, id)).toHaveLength(1);
    drawBounds({ storey: guid, lines: [{ a: ends[0], b: ends[1] }] })(editor);
    // The second room comes from the separator alone; placeRoom ran once.
    expect(readRooms(w, id)).toHaveLength(2);
  });
});
