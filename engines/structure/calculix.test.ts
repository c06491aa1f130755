/// The same models in CalculiX 2.20, which was run on them once.

import { expect, test } from 'vitest';
import { FIX, rectangleJ, solveFrame } from './index';
import { blockOfSolids, solveSolids } from './solids';

test('a frame with a sloping beam moves as with 36 elements B32R', () => {
  const pts = [[0, 0], [0, 3000], [4000, 3500], [4000, 0]];
  // 60⁴/12 = 1.08e6 mm⁴, the same about both axes of the square.
  const I = 60 ** 4 / 12;
  const sol = solveFrame({
    name: '', nodes: pts.map(([x, z], k) => ({ id: `${k}`, x, y: 0, z })), members: [0, 1, 2].map((k) => ({ id: `${k}`, i: `${k}`, j: `${k + 1}`, section: 's', material: 'm' })),
    sections: [{ id: 's', name: '', A: 3600, Iy: I, Iz: I, J: rectangleJ(60, 60) }], materials: [{ id: 'm', E: 210_000, G: 105_000, rho: 7850 }], supports: ['0', '3'].map((node) => ({ node, fix: FIX.fixed })),
    cases: [{ id: 'c', name: '', kind: 'live', selfWeight: 0, loads: [{ type: 'node', node: '1', F: [2000, 0, 0, 0, 0, 0] }, { type: 'node', node: '2', F: [0, 0, -5000, 0, 0, 0] }] }], combos: [],
  });
  // u[6] is the X movement of node 1. A precision of 2.9 allows 10^−2.9 / 2, about 0.06 %. A
  // failed solution leaves `false`, which can't pass as a number.
  expect(sol.ok && sol.results['case:c'].u[6] / 18.63659).toBeCloseTo(1, 2.9);
});

test('a block of solids moves as with 36 elements C3D10', () => {
  const { nodes, solids } = blockOfSolids([400, 100, 80], [3, 2, 1], 210_000, 0.3);
  // The corner farthest from the held face, found by its exact coordinates.
  const tip = nodes.findIndex(([x, y, z]) => x === 400 && y === 100 && z === 80);
  // Nodes at x = 0 are held in the three directions; elsewhere x is not zero and the node stays
  // free.
  const found = solveSolids({ nodes, solids, fix: nodes.flatMap(([x], node) => (x ? [] : [{ node, dofs: [0, 1, 2] as const }])), loads: { nodal: [{ node: tip, F: [0, 1000, -3000] }] } });
  // Solids have three movements for each node, not six. Each must agree within 5e-8.
  expect(found.ok && Array.from(found.u.subarray(3 * tip, 3 * tip + 3))).toEqual([7.635715e-3, 1.93845e-2, -7.386737e-2].map((value) => expect.closeTo(value, 7)));
});
