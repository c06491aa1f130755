import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { readLevels } from '../../bim/building/levels';
import { syncSpaces } from '../../bim/building/rederive';
import { settle } from '../../bim/building/settle';
import { readGrids } from '../../bim/building/structure/grids';
import { IfcAPI } from '../../bim/ifc/api';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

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
      expect([...w.file.edits.values()].map(({ type }) => type)).toEqual([]);
      expect(w.file.gone.size).toBe(0);
    },
  );
});
