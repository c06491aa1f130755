/*
 * Builds a tiny project by hand and compares the whole tree with its expected keys and counts. The
 * version that works in slices must give the same tree as the one that runs through.
 */
import { expect, test } from 'vitest';
import type { SpatialNode } from '../ifc/types';
import { buildTree, buildTreeInSlices, type TreeNode } from './tree';
import type { LoadedModel } from './types';

const node = (expressID: number, type: string, ...children: SpatialNode[]): SpatialNode => ({ expressID, type, children });
const classes: [number, string][] = [[4, 'IfcWall'], [5, 'IfcWall'], [6, 'IfcStair'], [7, 'IfcStairFlight'], [9, 'IfcSlab']];
/**
 * Keys are 100 plus the line id. The stair, 106, has no triangles but still counts as an element.
 */
const drawn = { elems: { ids: [104, 105, 107, 109] } } as unknown as LoadedModel['batches'][number];
const model: LoadedModel = { modelID: 0, keyBase: 100, storeys: [], storeyOf: new Map(), batches: [drawn], classOf: new Map(classes), types: [] };
const storey = node(3, 'IFCBUILDINGSTOREY', node(4, 'IFCWALL'), node(6, 'IFCSTAIR', node(7, 'IFCSTAIRFLIGHT')), node(5, 'IFCWALL'));
const structure = node(1, 'IFCPROJECT', node(2, 'IFCBUILDING', storey));
const isSpatial = (type: string) => /PROJECT|BUILDING/.test(type);

/**
 * Leaves out `parent`, which points back up and would make the output endless.
 */
const told = ({ key, size, kids }: TreeNode): unknown => (kids.length ? [key, size, kids.map(told)] : [key, size]);

test('elements stand in groups by class, counted all the way up; what no storey holds is loose', async () => {
  const tree = buildTree(model, structure, isSpatial);
  // The flight hangs directly under its stair without a group, and both count, giving 2; with two
  // walls the storey holds 4.
  expect(told(tree.root!)).toEqual([101, 4, [[102, 4, [[103, 4, [
    ['103/IfcStair', 2, [[106, 2, [[107, 1]]]]],
    ['103/IfcWall', 2, [[104, 1], [105, 1]]],
  ]]]]]]);
  expect(told(tree.loose!)).toEqual(['100/loose', 1, [[109, 1]]]);
  expect(await buildTreeInSlices(async () => {}, model, structure, isSpatial)).toEqual(tree);
});
