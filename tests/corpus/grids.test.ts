import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { readGrids } from '../../bim/building/structure/grids';
import { IfcAPI } from '../../bim/ifc/api';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

test.runIf(hasData)('a grid of another program stands where its own placement puts it', async () => {
  const api = new IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(readFileSync(`${dataFolder}models/ifc4x3/grid-placement.ifc`));
  const w = new ModelWriter(null, api, mid);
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
