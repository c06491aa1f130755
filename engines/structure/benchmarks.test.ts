/// The solver against published answers, each with its source and the error that is allowed.

import { expect, test } from 'vitest';
import { diagram, FIX, memberExtremes, modal, RELEASES, solveFrame, type FrameModel, type Load, type Member, type Plate, type ResultSet, type Six, type Support } from './index';

/**
 * Forces are in newtons and lengths in millimetres, so E is in N/mm² and moments come out in N·mm.
 * Some models below bring a material of their own and with it other units.
 */
const E = 210_000;
const section = { id: 's', name: '', A: 1e4, Iy: 2e8, Iz: 5e7, J: 1e6 };
/**
 * G follows from E / (2 · (1 + nu)), which is E / 2.6 for nu = 0.3. A model that changes E or nu
 * has to change G with them.
 */
const steel = { id: 'm', E, G: E / 2.6, nu: 0.3, rho: 7850 };

/**
 * Nodes are named by their position in the list, in members as well as in the keys of supports.
 */
interface Given {
  nodes: readonly (readonly [number, number, number])[];
  members?: readonly (readonly [number, number, Partial<Member>?])[];
  supports: Readonly<Record<number, Six>>;
  loads: readonly Load[];
  more?: Partial<FrameModel>;
}

/**
 * Ids are the positions written as strings, which is why loads name node '1' or member '0'. What
 * stands in `more` replaces whole lists: a bench that gives sections must give each one its
 * members use.
 */
const frame = ({ nodes, members = [], supports, loads, more }: Given): FrameModel => ({
  name: '',
  nodes: nodes.map(([x, y, z], at) => ({ id: `${at}`, x, y, z })),
  members: members.map(([i, j, rest], at) => ({ id: `${at}`, i: `${i}`, j: `${j}`, section: 's', material: 'm', ...rest })),
  sections: [section],
  materials: [steel],
  supports: Object.entries(supports).map(([node, fix]): Support => ({ node, fix })),
  cases: [{ id: 'c', name: '', kind: 'live', selfWeight: 0, loads }],
  combos: [],
  ...more,
});

/**
 * Solves the one case and throws if there is no answer, so a failed solution can't pass for a
 * number.
 */
function solved(given: Given, secondOrder = false) {
  const solution = solveFrame(frame(given), { secondOrder });
  if (!solution.ok) throw new Error(`${solution.error.code}: ${solution.error.message}`);
  const set = solution.results['case:c'];
  // u holds six values for each node, three movements and then three rotations: at(1, 2) reads
  // u[8], the Z movement of node 1. In `moment`, x runs from 0 to 1 along the member and is
  // rounded to one of n steps, so 0.5 reads entry 20 of 40.
  return { set, prep: solution.prep, at: (node: number, c: number) => set.u[6 * node + c], moment: (member: number, x: number, n = 40) => diagram(solution.prep, set, member, n).My[Math.round(x * n)] };
}

/**
 * Loads and reactions must cancel in each component. The bound scales with the largest load, so at
 * least one component has to be other than zero, or even a perfect balance fails.
 */
const balanced = ({ applied, reacted }: ResultSet) => {
  const largest = Math.max(...applied.map(Math.abs));
  applied.forEach((value, k) => expect(Math.abs(value + reacted[k])).toBeLessThan(1e-6 * largest));
};

const P = 1000;
const w = 10;
const L = 6000;
const H = 4000;
/**
 * The fourth entry holds the twist about X. Without it a beam along X on two such supports could
 * spin freely about its own axis, and the equations would have no single answer.
 */
const pinnedX: Six = [true, true, true, true, false, false];
const slide: Six = [false, true, true, true, false, false];
/// A portal in the x–z plane with unlike columns and beam would need two sections; its k is I_beam/I_column · h/l.
const portal = (foot: Six, loads: readonly Load[]): Given => ({ nodes: [[0, 0, 0], [0, 0, H], [L, 0, H], [L, 0, 0]], members: [[0, 1], [1, 2], [3, 2]], supports: { 0: foot, 3: foot, 1: [false, true, false, false, false, false] }, loads, more: { sections: [{ ...section, A: 1e9 }, { ...section, id: 's' }].slice(0, 1) } });
const k = H / L;
const down = (member: string): Load => ({ type: 'udl', member, dir: 'Z', w: -w });

interface Bench {
  name: string;
  source: string;
  run(): number;
  expected: number;
  /**
   * Being relative, it needs an expected value other than zero.
   */
  error: number; // allowed, as a part of the expected value
}

const ROARK = 'Young and Budynas, Roark’s Formulas for Stress and Strain, 7th ed.';
const KLEINLOGEL = 'Kleinlogel, Rigid Frame Formulas';
const GERE = 'Timoshenko and Gere, Theory of Elastic Stability, 2nd ed.';
const PLATES = 'Timoshenko and Woinowsky-Krieger, Theory of Plates and Shells, 2nd ed.';

/**
 * 4.2e13 N·mm². Bending in the x–z plane goes with Iy, since the loads here mostly act along Z.
 */
const EI = E * section.Iy;

const frames: Bench[] = [
  {
    name: 'cantilever of HEB200, 3 m, 1 kN at its tip', source: `${ROARK}, table 8.1 case 1a`, error: 1e-3, expected: 0.7522,
    // P·L³/(3·EI) with this Iy is 2.7e13 / 3.588e13 ≈ 0.7524 mm, within a thousandth of the
    // rounded 0.7522. The sign is turned because the tip moves down.
    run: () => -solved({ nodes: [[0, 0, 0], [3000, 0, 0]], members: [[0, 1]], supports: { 0: FIX.fixed }, loads: [{ type: 'node', node: '1', F: [0, 0, -P] }], more: { sections: [{ ...section, Iy: 5.696e7 }] } }).at(1, 2),
  },
  {
    name: 'simple beam, uniform load, deflection', source: `${ROARK}, table 8.1 case 2e`, error: 1e-9, expected: (5 * w * L ** 4) / (384 * EI),
    run: () => {
      const { prep, set } = solved({ nodes: [[0, 0, 0], [L, 0, 0]], members: [[0, 1]], supports: { 0: pinnedX, 1: slide }, loads: [down('0')] });
      return memberExtremes(prep, set, 0).defl.value;
    },
  },
  {
    name: 'propped beam, moment at the held end', source: `${ROARK}, table 8.1 case 2c`, error: 1e-9, expected: -(w * L * L) / 8,
    // Negative at the held end, where the top is in tension: −10 · 6000² / 8 = −4.5e7 N·mm.
    run: () => solved({ nodes: [[0, 0, 0], [L, 0, 0]], members: [[0, 1]], supports: { 0: FIX.fixed, 1: slide }, loads: [down('0')] }).moment(0, 0),
  },
  {
    name: 'beam held at both ends under a triangular load, larger end moment', source: `${ROARK}, table 8.1 case 2d`, error: 1e-9, expected: -(w * L * L) / 20,
    // The load grows from 0 at the start to w at the end, so the larger moment is read at x = 1.
    // The other end would give w·L²/30.
    run: () => solved({ nodes: [[0, 0, 0], [L, 0, 0]], members: [[0, 1]], supports: { 0: FIX.fixed, 1: FIX.fixed }, loads: [{ type: 'udl', member: '0', dir: 'Z', w: 0, w2: -w }] }).moment(0, 1),
  },
  {
    name: 'portal with pinned feet, uniform load, corner moment', source: `${KLEINLOGEL}, frame 38`, error: 1e-4, expected: -(w * L * L) / (4 * (2 * k + 3)),
    run: () => solved(portal([true, true, true, false, false, true], [down('1')])).moment(1, 0),
  },
  {
    name: 'portal with fixed feet, uniform load, corner moment', source: `${KLEINLOGEL}, frame 42`, error: 1e-4, expected: -(w * L * L) / (6 * (k + 2)),
    run: () => solved(portal(FIX.fixed, [down('1')])).moment(1, 0),
  },
  {
    name: 'portal with fixed feet, force at the top, moment at the foot', source: `${KLEINLOGEL}, frame 42`, error: 1e-4, expected: ((P * H) / 2) * ((3 * k + 1) / (6 * k + 1)),
    // With k = 2/3 the last factor is 3/5, so the foot takes 2e6 · 0.6 = 1.2e6 N·mm. Only the size
    // is compared, as the sign depends on which way the frame leans.
    run: () => Math.abs(solved(portal(FIX.fixed, [{ type: 'node', node: '1', F: [P] }])).moment(0, 0)),
  },
  {
    name: 'bracket in plan, bent and twisted by a force at its end', source: `${ROARK}, tables 8.1 and 10.1, one arm after the other`, error: 1e-9,
    expected: (P * L ** 3) / (3 * EI) + (P * H ** 3) / (3 * EI) + (P * H * H * L) / (steel.G * section.J),
    // The first arm bends by 1.7 mm and the second by 0.5 mm, but the first also twists, which
    // adds about 1189 mm at the end of the second. The result therefore mostly checks G·J.
    run: () => -solved({ nodes: [[0, 0, 0], [L, 0, 0], [L, H, 0]], members: [[0, 1], [1, 2]], supports: { 0: FIX.fixed }, loads: [{ type: 'node', node: '2', F: [0, 0, -P] }] }).at(2, 2),
  },
  {
    name: 'truss of three bars, force in the middle one', source: 'Timoshenko, Strength of Materials, part I, art. 7', error: 1e-9, expected: P / (1 + 2 * Math.SQRT1_2 ** 3),
    run: () => {
      const bar = { rel: { i: RELEASES.truss, j: RELEASES.pinned } };
      // Node 3 hangs from the three bars and is held along Y only, since they all lie in the x–z
      // plane and can't hold it there themselves.
      const { set } = solved({ nodes: [[-H, 0, H], [0, 0, H], [H, 0, H], [0, 0, 0]], members: [[0, 3, bar], [1, 3, bar], [2, 3, bar]], supports: { 0: FIX.fixed, 1: FIX.fixed, 2: FIX.fixed, 3: [false, true, false, false, false, false] }, loads: [{ type: 'node', node: '3', F: [0, 0, -P] }] });
      // Each member has twelve end values, six for each end, so 18 is the axial force at the lower
      // end of the middle bar. It should be 1000 / 1.7071 ≈ 586 N.
      return set.ends[12 + 6];
    },
  },
  {
    name: 'beam under thrust and uniform load, deflection in the middle', source: `${GERE}, eq. 1-13`, error: 2e-3,
    expected: (() => {
      // u is π/2 times the root of the load ratio, and √0.64 = 0.8. The thrust then makes the
      // deflection about 2.78 times as large, from 4.02 mm to 11.2 mm.
      const u = 0.4 * Math.PI; // P = 0.64 of the critical load
      return (((5 * w * L ** 4) / (384 * EI)) * 12 * (2 / Math.cos(u) - 2 - u * u)) / (5 * u ** 4);
    })(),
    run: () => {
      const thrust = 0.64 * ((Math.PI ** 2 * EI) / L ** 2);
      // Node 1 must stay free along X, or the support would take the thrust and the beam would
      // feel none of it. The final `true` asks for the second order, without which thrust and
      // bending don't meet.
      const { prep, set } = solved({ nodes: [[0, 0, 0], [L, 0, 0]], members: [[0, 1]], supports: { 0: [true, true, true, true, false, true], 1: [false, true, true, true, false, true] }, loads: [down('0'), { type: 'node', node: '1', F: [-thrust] }] }, true);
      return memberExtremes(prep, set, 0).defl.value;
    },
  },
  ...([['held at one end', 0.25, FIX.fixed, [false, true, false, true, false, true]], ['pinned at both ends', 1, [true, true, true, true, false, true], [false, true, true, true, false, true]],
    ['held and pinned', 2.0457, FIX.fixed, [false, true, true, true, false, true]], ['held at both ends', 4, FIX.fixed, [false, true, true, true, true, true]]] as const).map(
    ([name, factor, foot, head]): Bench => ({ name: `critical load of a column ${name}`, source: `${GERE}, art. 2.1 and 2.2`, error: 0.01, expected: factor, run: () => critical(foot as unknown as Six, head as unknown as Six) }),
  ),
];

/// Where the second order finds no answer any more, in parts of π²·EI/L².
function critical(foot: Six, head: Six): number {
  // Bisection. The bracket must hold the answer, and the largest factor expected above is 4. Low
  // is a load that was solved or 0, high is one that buckled or the first bound.
  let [low, high] = [0, 8];
  while (high - low > 1e-4 * high) {
    const middle = (low + high) / 2;
    const force = (middle * Math.PI ** 2 * EI) / L ** 2;
    // Iz is ten times Iy, so the column gives way in the x–z plane, where the factors under test
    // apply, and not sideways first.
    const solution = solveFrame(frame({ nodes: [[0, 0, 0], [L, 0, 0]], members: [[0, 1]], supports: { 0: foot, 1: head }, loads: [{ type: 'node', node: '1', F: [-force] }], more: { sections: [{ ...section, Iz: 10 * section.Iy }] } }), { secondOrder: true });
    // Only 'buckled' lowers the upper bound. Any other error is thrown, since a faulty model would
    // otherwise look like a very weak column.
    if (solution.ok) low = middle;
    else if (solution.error.code === 'buckled') high = middle;
    else throw new Error(solution.error.message);
  }
  return low;
}

/// A mesh over a patch whose points are given by two numbers from 0 to 1.
function mesh(n: number, m: number, at: (s: number, t: number) => readonly [number, number, number], t: number) {
  // Nodes run along s first and then row by row along t, so the node in column c of row r is r ·
  // (n + 1) + c. The benches count on this order when they pick nodes.
  const nodes = Array.from({ length: (n + 1) * (m + 1) }, (_, k) => at((k % (n + 1)) / n, Math.floor(k / (n + 1)) / m));
  const plates = Array.from({ length: n * m }, (_, k): Plate => {
    // A row has one node more than it has plates. For n = 16, plate 17 is the second in the second
    // row: first is 18, and its corners in order round it are 18, 19, 36 and 35.
    const first = Math.floor(k / n) * (n + 1) + (k % n);
    return { id: `${k}`, nodes: [`${first}`, `${first + 1}`, `${first + n + 2}`, `${first + n + 1}`], t, material: 'm' };
  });
  // Gives the indices of nodes whose s and t fit. Comparing with 0 and 1 exactly is fine, because
  // the first and last columns divide to just these values.
  const edge = (pick: (s: number, t: number) => boolean) => nodes.flatMap((_, k) => (pick((k % (n + 1)) / n, Math.floor(k / (n + 1)) / m) ? [k] : []));
  return { nodes, plates, edge };
}

/**
 * `fix` has a digit for each of the six freedoms, and '1' holds it. What a node already has in
 * `into` stays held, so nested calls add up whatever their order; `into` itself is changed and
 * returned.
 */
const held = (nodes: readonly number[], fix: string, into: Record<number, Six> = {}) => {
  for (const at of nodes) into[at] = [...fix].map((each, c) => each === '1' || !!into[at]?.[c]) as unknown as Six;
  return into;
};

function squarePlate(edges: string, load: 'even' | 'point'): number {
  const [a, t, n] = [4000, 20, 16];
  const { nodes, plates, edge } = mesh(n, n, (x, y) => [a * x, a * y, 0], t);
  // '111001' leaves the edge free to turn about X and Y, a simple support, while '111111' clamps
  // it. The last digit holds the turning about the plate's normal.
  const supports = held(edge((x, y) => x === 0 || x === 1 || y === 0 || y === 1), edges);
  // Half the rows times n + 1, plus half a row: 8 · 17 + 8 = 144. n has to be even for a node to
  // lie there.
  const middle = (n / 2) * (n + 2);
  // The plate's bending stiffness, with 0.09 for nu²: 1.68e9 / 10.92 ≈ 1.54e8 N·mm.
  const D = (E * t ** 3) / (12 * (1 - 0.09));
  const loads: Load[] = load === 'even' ? plates.map(({ id }) => ({ type: 'area', plate: id, dir: 'Z', p: -0.005 })) : [{ type: 'node', node: `${middle}`, F: [0, 0, -P] }];
  const { at, set } = solved({ nodes, supports, loads, more: { plates } });
  balanced(set);
  // Turns the deflection into the tables' coefficient, which has no unit. For the even load q·a⁴/D
  // is 8320 mm, so 0.00406 stands for about 33.8 mm.
  return (-at(middle, 2) * D) / (load === 'even' ? 0.005 * a ** 4 : P * a ** 2);
}

/**
 * The same steel in newtons and metres, for a model whose lengths and pressures are in metres and
 * pascals.
 */
const metre = { E: 210e9, nu: 0.3, G: 210e9 / 2.6 };
const shells: Bench[] = [
  { name: 'simply supported square plate, even load', source: `${PLATES}, table 8`, error: 0.02, expected: 0.00406, run: () => squarePlate('111001', 'even') },
  { name: 'clamped square plate, even load', source: `${PLATES}, table 35`, error: 0.02, expected: 0.00126, run: () => squarePlate('111111', 'even') },
  { name: 'simply supported square plate, force in the middle', source: `${PLATES}, table 23`, error: 0.02, expected: 0.0116, run: () => squarePlate('111001', 'point') },
  {
    name: 'skew plate, principal stress below its middle, MPa', source: 'NAFEMS, The Standard NAFEMS Benchmarks, LE6', error: 0.03, expected: 0.802,
    run: () => {
      const n = 24;
      const angle = Math.PI / 6;
      const { nodes, plates, edge } = mesh(n, n, (x, y) => [x + y * Math.cos(angle), y * Math.sin(angle), 0], 0.01);
      // Each node is held in the plane and against turning about Z, which leaves pure bending. The
      // edges are held along Z only and may turn, so they are simple supports.
      const supports = held([0], '110001', held(edge((x, y) => x === 0 || x === 1 || y === 0 || y === 1), '001000', held(edge(() => true), '110001')));
      const { set } = solved({ nodes, supports, loads: plates.map(({ id }) => ({ type: 'area', plate: id, dir: 'Z', p: -700 })), more: { plates, materials: [{ ...steel, ...metre }] } });
      // the middle is a node: the mean of the four plates round it
      const round = [n / 2 - 1, n / 2].flatMap((row) => [n / 2 - 1, n / 2].map((column) => row * n + column));
      // Each plate has eight results, of which entries 3 to 5 are the moments mx, my and mxy. For
      // n = 24 the four plates are 275, 276, 299 and 300.
      const [x, y, xy] = [3, 4, 5].map((c) => round.reduce((sum, plate) => sum - set.plates![8 * plate + c], 0) / 4);
      // The larger principal moment, times 6/t² for the stress at the surface, then from Pa to
      // MPa. With t = 0.01 the factor is 60 000, so 0.802 MPa belongs to about 13.4 N·m/m.
      return ((x + y) / 2 + Math.hypot((x - y) / 2, xy)) * (6 / 0.01 ** 2) * 1e-6;
    },
  },
  {
    name: 'tapered membrane, movement of its end', source: 'Cook, J. Struct. Div. ASCE 100 (1974)', error: 0.02, expected: 23.96,
    run: () => {
      const n = 16;
      // The left side runs from 0 to 44 and the right one from 44 to 60, at x = 48.
      const { nodes, plates, edge } = mesh(n, n, (x, y) => [48 * x, 44 * x + y * (44 - 28 * x), 0], 1);
      // '001110' on each node takes away the bending, so only the movement in the plane is solved.
      const supports = held(edge((x) => x === 0), '111111', held(edge(() => true), '001110'));
      // A total force of 1 spread evenly: the two end nodes carry half a share, and 15/16 + 2 ·
      // 0.5/16 = 1. It relies on `edge` listing the nodes from bottom to top.
      const loads = edge((x) => x === 1).map((at, k): Load => ({ type: 'node', node: `${at}`, F: [0, (k === 0 || k === n ? 0.5 : 1) / n] }));
      return solved({ nodes, supports, loads, more: { plates, materials: [{ ...steel, E: 1, nu: 1 / 3, G: 3 / 8 }] } }).at((n + 1) * (n / 2) + n, 1);
    },
  },
  {
    name: 'cylindrical roof under its weight, movement of its free edge', source: 'MacNeal and Harder, Finite Elements in Analysis and Design 1 (1985): Scordelis–Lo roof', error: 0.02, expected: 0.3024,
    run: () => {
      const n = 20;
      // A quarter of the roof: from the crown at x = 0 over 40° to the free edge, and from the
      // middle at y = 0 to the end wall at y = 1.
      const { nodes, plates, edge } = mesh(n, n, (x, y) => [25 * Math.sin((x * 40 * Math.PI) / 180), 25 * y, 25 * Math.cos((x * 40 * Math.PI) / 180)], 0.25);
      // The first two sets are planes of symmetry: no movement across the plane and no turning
      // about the axes in it. The end wall holds X and Z but lets the shell slide along Y.
      const supports = held(edge((x) => x === 0), '100011', held(edge((_, y) => y === 0), '010101', held(edge((_, y) => y === 1), '101000')));
      const { at } = solved({ nodes, supports, loads: plates.map(({ id }) => ({ type: 'area', plate: id, dir: 'Z', p: -90 })), more: { plates, materials: [{ ...steel, E: 4.32e8, nu: 0, G: 2.16e8 }] } });
      // Node n ends the first row, so it is on the free edge at the middle of the length.
      return -at(n, 2);
    },
  },
  {
    name: 'pinched hemisphere with a hole, movement under the force', source: 'MacNeal and Harder, Finite Elements in Analysis and Design 1 (1985)', error: 0.03, expected: 0.094,
    run: () => {
      const n = 24;
      const { nodes, plates, edge } = mesh(n, n, (x, y) => {
        // a goes a quarter round and b rises from the equator to 72°, which leaves the hole at the
        // top.
        const [a, b] = [(x * Math.PI) / 2, (y * 72 * Math.PI) / 180];
        return [10 * Math.cos(b) * Math.cos(a), 10 * Math.cos(b) * Math.sin(a), 10 * Math.sin(b)];
      }, 0.04);
      // The two cut sides are planes of symmetry, which still let the shell drift along Z. Holding
      // one equator node there stops that without straining the shell.
      const supports = held([n / 2], '001000', held(edge((x) => x === 0), '010101', held(edge((x) => x === 1), '100011')));
      // One force pulls outwards along X and the other pushes inwards along Y. Both act on a plane
      // of symmetry, so each is the half that this quarter carries.
      const loads: Load[] = [{ type: 'node', node: '0', F: [1] }, { type: 'node', node: `${n}`, F: [0, -1] }];
      return solved({ nodes, supports, loads, more: { plates, materials: [{ ...steel, E: 6.825e7, nu: 0.3, G: 6.825e7 / 2.6 }] } }).at(0, 0);
    },
  },
];

const BLEVINS = 'Blevins, Formulas for Natural Frequency and Mode Shape';
const FV = 'NAFEMS, The Standard NAFEMS Benchmarks';
/**
 * n counts from 1, and just as many modes are asked for as are needed to read the last.
 */
const hz = (given: Given, n: number) => {
  const found = modal(frame(given), { n });
  if (!found.ok) throw new Error(found.error.message);
  return found.rows[n - 1].hz;
};
/**
 * 1e-12 turns kg/m³ into t/mm³, because newtons and millimetres go with tonnes and seconds. The
 * result is 7.85e-5 t/mm, and the simple beam's first mode comes to about 31.9 Hz.
 */
const perMetre = steel.rho * 1e-12 * section.A; // t/mm
const flat: Six = [false, true, false, true, false, true]; // in the x–z plane
/// So that only the swinging in the x–z plane is slow.
const stiff = { sections: [{ ...section, Iz: section.Iy * 100, J: 1e12 }] };
/// Eight arms of 5 m, pinned at their ends.
const cross = (n: number) => {
  const arms = Array.from({ length: 8 }, (_, k) => [5 * Math.cos((k * Math.PI) / 4), 5 * Math.sin((k * Math.PI) / 4), 0] as const);
  // In m⁴ for a square of 125 mm; the factor 1e12 below makes it mm⁴, about 2.03e7.
  const I = 0.125 ** 4 / 12;
  return hz({
    nodes: [[0, 0, 0], ...arms].map(([x, y, z]) => [x * 1000, y * 1000, z * 1000] as const), members: arms.map((_, k) => [0, k + 1] as const),
    supports: { 0: [false, false, true, true, true, false], ...Object.fromEntries(arms.map((_, k) => [k + 1, [true, true, true, true, true, false] as Six])) }, loads: [],
    more: { sections: [{ ...section, A: 125 ** 2, Iy: I * 1e12, Iz: I * 1e12 }], materials: [{ ...steel, E: 200_000, G: 80_000, rho: 8000 }] },
  }, n);
};
/**
 * Holding X, Y and the turning about Z everywhere leaves only the bending modes. The side is 10 m
 * and the thickness 50 mm.
 */
const cantileverPlate = (n: number) => {
  const { nodes, plates, edge } = mesh(16, 16, (x, y) => [10_000 * x, 10_000 * y, 0], 50);
  return hz({ nodes, supports: held(edge((x) => x === 0), '111111', held(edge(() => true), '110001')), loads: [], more: { plates, materials: [{ ...steel, E: 200_000, G: 200_000 / 2.6, rho: 8000 }] } }, n);
};
const modes: Bench[] = [
  { name: 'first mode of a simple beam', source: `${BLEVINS}, table 8-1`, error: 0.001, expected: (Math.PI / (2 * L ** 2)) * Math.sqrt(EI / perMetre), run: () => hz({ nodes: [[0, 0, 0], [L, 0, 0]], members: [[0, 1]], supports: { 0: [true, true, true, true, false, true], 1: [false, true, true, true, false, true] }, loads: [], more: stiff }, 1) },
  { name: 'second mode of a cantilever', source: `${BLEVINS}, table 8-1`, error: 0.002, expected: (4.69409 ** 2 / (2 * Math.PI * L ** 2)) * Math.sqrt(EI / perMetre), run: () => hz({ nodes: [[0, 0, 0], [L, 0, 0]], members: [[0, 1]], supports: { 0: FIX.fixed, 1: flat }, loads: [], more: stiff }, 2) },
  { name: 'pinned double cross, first mode', source: `${FV}, FV2`, error: 0.005, expected: 11.336, run: () => cross(1) },
  { name: 'pinned double cross, second mode', source: `${FV}, FV2`, error: 0.005, expected: 17.709, run: () => cross(2) },
  ...([0.421, 1.029, 2.582, 3.306, 3.753] as const).map((expected, at): Bench => ({ name: `cantilevered thin square plate, mode ${at + 1}`, source: `${FV}, FV16`, error: 0.03, expected, run: () => cantileverPlate(at + 1) })),
];

test.each([...frames, ...shells, ...modes])('$name ($source)', ({ run, expected, error, name }) => {
  const got = run();
  // Relative and with its sign: a result of the right size but the wrong direction misses by 2 and
  // fails.
  const reached = Math.abs(got / expected - 1);
  if (process.env.SHOW_ERRORS) console.log(`${name}: ${got.toPrecision(6)} for ${expected.toPrecision(6)}, ${(100 * reached).toFixed(3)} %`);
  expect(reached, `${got} for ${expected}`).toBeLessThanOrEqual(error);
});

test('effective masses add up, and loads swing along', () => {
  // The load becomes a mass through g: 9806.65e3 N / 9806.65 mm/s² = 1000 t. The column itself
  // weighs about 0.24 t. Its slowest swing is about the weaker axis, so Iz counts below.
  const given: Given = { nodes: [[0, 0, 0], [0, 0, 3000]], members: [[0, 1]], supports: { 0: FIX.fixed }, loads: [{ type: 'node', node: '1', F: [0, 0, -9806.65e3] }] };
  const found = modal(frame(given), { n: 4, masses: [{ case: 'c', f: 1 }] });
  if (!found.ok) throw new Error(found.error.message);
  // a mass of 1000 t on a light column: ω² = 3EI/(h³·m)
  expect(found.rows[0].hz / (Math.sqrt((3 * E * section.Iz) / (3000 ** 3 * 1000)) / (2 * Math.PI))).toBeCloseTo(1, 3);
  // mass[0] is the part that moves along X. The four modes together must gather nearly the whole
  // of it.
  expect(found.rows.reduce((sum, { mass }) => sum + mass[0], 0) / found.total[0]).toBeGreaterThan(0.99);
});

test('a support that settles pulls at the beam over it, and its neighbours push back', () => {
  const [L, by] = [6000, -10];
  const { set, at } = solved({ nodes: [[0, 0, 0], [L, 0, 0], [2 * L, 0, 0]], members: [[0, 1], [1, 2]], supports: { 0: [true, true, true, true, false, false], 1: [false, false, true, false, false, false], 2: FIX.pinned }, loads: [{ type: 'settle', node: '1', dir: 'Z', by }] });
  // From 48·EI·by / (2·L)³ = 6·EI·by / L³, about −11 667 N for 10 mm downwards.
  const P = (6 * E * section.Iy * by) / L ** 3; // a beam of twice the span bends by this much under it
  // Reactions go by six for each node, so 8, 2 and 14 are the Z forces at nodes 1, 0 and 2. The
  // outer supports each take half of P with the opposite sign.
  expect([at(1, 2), set.reactions[8] / P, set.reactions[2] / (-P / 2), set.reactions[14] / (-P / 2)]).toEqual([by, 1, 1, 1].map((value) => expect.closeTo(value, 6)));
  // Nothing presses on the beam from outside, so the vertical reactions must cancel among
  // themselves.
  expect(Math.abs(set.reacted[2])).toBeLessThan(1e-6 * Math.abs(P));
});

test('reactions balance the loads of a leaning frame with hinges', () => {
  // No formula to compare with: slopes, a rolled section, a hinge and loads in local and global
  // directions are mixed, and only the balance of forces and moments is checked.
  const { set } = solved({
    nodes: [[0, 0, 0], [500, 300, 3500], [5000, 800, 4200], [5600, 0, 0]],
    members: [[0, 1], [1, 2, { rel: { i: RELEASES.pinned, j: RELEASES.rigid }, roll: 30 }], [2, 3]],
    supports: { 0: FIX.fixed, 3: FIX.fixed },
    loads: [down('1'), { type: 'point', member: '0', dir: 'y', P: 700, a: 1234 }, { type: 'udl', member: '2', dir: 'X', w: 1, w2: 3, a: 500, b: 2000 }, { type: 'node', node: '2', F: [1, 2, 3, 4e5, 5e5, 6e5] }],
  });
  balanced(set);
});
