/// Structural analysis: a building of 5,000 members under ten combinations, a slab of 20,000 plates, and how the time of
/// each grows with its size.

import { FIX, solveFrame, type FrameModel, type Member, type Plate } from '../engines/structure';
import { timed } from './tools/timed';

/**
 * Generates frames and slabs of two sizes each, solves them and reports the large ones in seconds
 * and as a multiple of the small ones. Both generators return a complete model on the same section
 * and material, so one measuring function serves all four. The models are built before the clock
 * starts, and only the solver is timed.
 */
export default function structureSpeeds(): Record<string, number> {
  const measure = (model: FrameModel) =>
    timed(() => {
      // A model that fails to solve stops the benchmark; otherwise an early return with an error
      // would pass for a fast solution.
      const solution = solveFrame(model);
      if (!solution.ok) throw new Error(solution.error.message);
    }, 2);
  const [few, many] = [building(8, 6), building(12, 10)].map(measure);
  const [small, large] = [slab(70), slab(141)].map(measure);
  return {
    'seconds for ten combinations of a frame of 4,800 members': many / 1000,
    'a frame of 4,800 members against one of 1,320 (3.6 times as many)': many / few,
    'seconds for a slab of 19,881 plates': large / 1000,
    'a slab of 19,881 plates against one of 4,900 (4 times as many)': large / small,
  };
}

const base = {
  name: '',
  sections: [{ id: 's', name: '', A: 1e4, Iy: 2e8, Iz: 5e7, J: 1e6 }],
  materials: [{ id: 'm', E: 210_000, G: 81_000, nu: 0.3, rho: 7850 }],
};

function building(bays: number, storeys: number): FrameModel {
  const wide = bays + 1;
  const id = (x: number, y: number, z: number) => `${x} ${y} ${z}`;
  // The index counts x first, then y, then z: with 8 bays a level has 81 nodes, so k = 100 becomes
  // x 1, y 2, z 1.
  const nodes = Array.from({ length: wide * wide * (storeys + 1) }, (_, k) => [k % wide, Math.floor(k / wide) % wide, Math.floor(k / wide / wide)]);
  const member = (i: string, j: string): Member => ({ id: `${i}-${j}`, i, j, section: 's', material: 'm' });
  // Each node makes the members that end at it: a column from below and a beam from either lower
  // neighbour. So none is made twice, and the ground level, z = 0, gets no beams.
  const members = nodes.flatMap(([x, y, z]) => [
    ...(z ? [member(id(x, y, z - 1), id(x, y, z))] : []),
    ...(z && x ? [member(id(x - 1, y, z), id(x, y, z))] : []),
    ...(z && y ? [member(id(x, y - 1, z), id(x, y, z))] : []),
  ]);
  // Only the first case carries self-weight, and only the third loads along X. Across the ten
  // combinations the dead factor rises from 1 to 1.9 and the wind factor from 0 to 0.9, so they
  // all differ.
  return {
    ...base,
    nodes: nodes.map(([x, y, z]) => ({ id: id(x, y, z), x: x * 6000, y: y * 6000, z: z * 3500 })),
    members,
    supports: nodes.filter(([, , z]) => !z).map(([x, y]) => ({ node: id(x, y, 0), fix: FIX.fixed })),
    cases: ['dead', 'live', 'wind'].map((kind, at) => ({ id: kind, name: kind, kind, selfWeight: at ? 0 : 1, loads: members.map((each) => ({ type: 'udl' as const, member: each.id, dir: at === 2 ? ('X' as const) : ('Z' as const), w: -5 })) })),
    combos: Array.from({ length: 10 }, (_, k) => ({ id: `${k}`, name: `${k}`, factors: [{ case: 'dead', f: 1 + k / 10 }, { case: 'live', f: 1.5 }, { case: 'wind', f: k / 10 }] })),
  };
}

function slab(n: number): FrameModel {
  const wide = n + 1;
  const nodes = Array.from({ length: wide * wide }, (_, k) => [k % wide, Math.floor(k / wide)]);
  const plates = Array.from({ length: n * n }, (_, k): Plate => {
    // A row has one node more than plates, hence the two widths. With n = 70, plate 75 is in row
    // 1, column 5, so it starts at node 76 and goes round by 77, 148 and 147. The ids must match
    // the node order below.
    const first = Math.floor(k / n) * wide + (k % n);
    return { id: `${k}`, nodes: [`${first}`, `${first + 1}`, `${first + wide + 1}`, `${first + wide}`], t: 200, material: 'm' };
  });
  return {
    ...base,
    nodes: nodes.map(([x, y], k) => ({ id: `${k}`, x: x * 250, y: y * 250, z: 0 })),
    members: [],
    plates,
    supports: nodes.flatMap(([x, y], k) => (x % 20 || y % 20 ? [] : [{ node: `${k}`, fix: FIX.fixed }])),
    cases: [{ id: 'dead', name: '', kind: 'dead', selfWeight: 1, loads: [] }],
    combos: [],
  };
}
