/*
 * Checks the arm model against results found some other way: numbers from MuJoCo, formulas worked
 * out by hand, and slopes taken by small steps. One URDF text, `ARM`, feeds the tests of dynamics,
 * energy, Jacobian and MJCF output, while `planar` and `robotFromDH` build simpler arms whose
 * answers can be written down. Where several answers are right, as with joint angles or the axis
 * of a half turn, the tests compare the pose or rotation that results instead. The last tests
 * cover faulty input, which `Robot` reports and leaves out but `readUrdf` refuses by throwing.
 */
import { expect, test } from 'vitest';
import {
  axisAngle, energy, ikPlanar2, inverseDynamics, massMatrix, poseError, quatOfR, readUrdf, Robot, robotFromDH, rotvec, singularValues, solveIk, writeMjcf, type JointGiven, type Vec,
} from './index';

/**
 * Gives matchers instead of numbers, so that `toEqual` can compare whole or nested arrays with a
 * tolerance. Ten digits allow a difference of 5e-11.
 */
const close = (values: readonly number[], digits = 10) => values.map((value) => expect.closeTo(value, digits));

/**
 * The tree branches at "a": `j2` carries "b" and the tool, `j3` carries "side". The fixed joint
 * `f` has no coordinate, so each configuration has three numbers. Tilted origins and an axis that
 * isn't of length 1 make sure that no frame can be mixed up unnoticed, and two meshes share the
 * file name base.stl for the MJCF test.
 */
const ARM = `<?xml version="1.0"?><robot name="arm &amp; co"><link name="base"/>
  <link name="a"><inertial><origin xyz="0.1 0.02 0.3" rpy="0.1 0.2 0.3"/><mass value="2"/><inertia ixx="0.02" iyy="0.03" izz="0.025" ixy="0.001" ixz="-0.002" iyz="0.0005"/></inertial>
    <visual><geometry><mesh filename="package://arm/visual/base.stl"/></geometry></visual>
    <collision><origin xyz="0 0 0.1"/><geometry><mesh filename="package://arm/collision/base.stl" scale="1 1 2"/></geometry></collision></link>
  <link name="b"><inertial><origin xyz="0.2 0 0"/><mass value="1.5"/><inertia ixx="0.01" iyy="0.012" izz="0.014"/></inertial></link>
  <link name="tool"><inertial><origin xyz="0 0 0.05"/><mass value="0.5"/><inertia ixx="0.001" iyy="0.001" izz="0.001"/></inertial></link>
  <link name="side"><inertial><mass value="0.7"/><inertia ixx="0.001" iyy="0.002" izz="0.0015"/></inertial>
    <visual><geometry><box size="0.2 0.4 1"/></geometry></visual><collision><geometry><cylinder radius="0.1" length="0.6"/></geometry></collision></link>
  <joint name="j1" type="revolute"><parent link="base"/><child link="a"/><origin xyz="0 0 0.4" rpy="0.3 -0.2 0.1"/><axis xyz="0 1 1"/><limit lower="-2" upper="2"/><dynamics damping="0.3"/></joint>
  <joint name="j2" type="prismatic"><parent link="a"/><child link="b"/><origin xyz="0.1 0 0.4" rpy="1 0 0"/><axis xyz="1 0 0.5"/><limit lower="0" upper="0.5"/></joint>
  <joint name="f" type="fixed"><parent link="b"/><child link="tool"/><origin xyz="0.3 0 0" rpy="0 1.5707963 0"/></joint>
  <joint name="j3" type="continuous"><parent link="a"/><child link="side"/><origin xyz="0 0.3 0"/><axis xyz="0 0 1"/></joint>
</robot>`;

test('an arm from a URDF file moves as in MuJoCo', () => {
  const robot = readUrdf(ARM);
  const [q, qd] = [[0.7, 0.25, -1.1], [1.3, -0.4, 2.2]];
  expect([robot.name, robot.problems, robot.names, robot.limits[2]]).toEqual(['arm & co', [], ['j1', 'j2', 'j3'], { lower: -Infinity, upper: Infinity }]);
  // qfrc_bias of the same arm, written by writeMjcf and loaded with mujoco-js 0.0.7, under gravity 1 -2 -9
  const bias = inverseDynamics(robot, q, qd, [0, 0, 0], { gravity: [1, -2, -9], damping: false });
  expect(bias).toEqual(close([-5.384991094712083, -3.1589751059412254, -0.0003415897306138227]));
  const damped = inverseDynamics(robot, q, qd, [0, 0, 0], { gravity: [1, -2, -9] });
  // Both calls differ in damping alone, so what is left for `j1` is its damping of 0.3 times its
  // speed of 1.3.
  expect(damped[0] - bias[0]).toBeCloseTo(0.3 * 1.3);
});

test('energy changes by the work that the joints do', () => {
  const robot = readUrdf(ARM);
  const [q, qd, qdd] = [[0.3, 0.1, 0.5], [0.8, -0.5, 1.1], [2, 1, -3]];
  // Damping is off because it turns work into heat, which `energy` doesn't count.
  const tau = inverseDynamics(robot, q, qd, qdd, { damping: false });
  const h = 1e-5;
  // Follows the motion for a short time `t` with constant acceleration. Taking the slope from `h`
  // before to `h` after cancels the error of first order in `h`.
  const at = (t: number) => energy(robot, q.map((value, i) => value + qd[i] * t + (qdd[i] * t * t) / 2), qd.map((value, i) => value + qdd[i] * t)).total;
  expect((at(h) - at(-h)) / (2 * h)).toBeCloseTo(tau.reduce((power, force, i) => power + force * qd[i], 0), 6);
  // a wrench from outside takes over what the joints would do: τ = −Jᵀ·f
  const wrenches = { tool: { force: [1, 2, 3] as Vec, torque: [0.1, 0, -0.2] as Vec } };
  // The wrench lists force before torque, just as the Jacobian has three rows of velocity before
  // three of turning. Without a local point, both refer to the tool's origin.
  const J = robot.jacobian(q, 'tool');
  const helped = inverseDynamics(robot, q, qd, qdd, { damping: false, wrenches });
  expect(tau.map((force, i) => force - helped[i])).toEqual(close(q.map((_, i) => [1, 2, 3, 0.1, 0, -0.2].reduce((sum, f, row) => sum + f * J[row][i], 0))));
});

/**
 * In the standard convention a link's frame sits at its far end, so the middle of the rod is at
 * −a/2. The inertia is left at zero, which makes each rod a point mass.
 */
const planar = (lengths: number[]) => robotFromDH(lengths.map((a) => ({ a, mass: 1, com: [-a / 2, 0, 0] as Vec })));

test('the mass matrix of two rods', () => {
  // with point masses at the middles: M₂₂ = m·l²/4, M₁₂ = M₂₂ + m·l²/2·cos q₂, M₁₁ = m·l²·(3/2 + cos q₂)
  const M = massMatrix(planar([1, 1]), [0.4, 1]);
  expect(M.flat()).toEqual(close([1.5 + Math.cos(1), 0.25 + 0.5 * Math.cos(1), 0.25 + 0.5 * Math.cos(1), 0.25]));
});

test('both conventions of Denavit and Hartenberg', () => {
  // Craig's first three joints of a PUMA 560 and the same arm in the standard form reach the same wrist
  const [a2, d3] = [0.4318, 0.15];
  // The modified form applies `a` and `alpha` before a row's motion, the standard form after it.
  // That is why −π/2 and `a2` stand one row later here than in the standard table.
  const modified = robotFromDH([{}, { alpha: -Math.PI / 2 }, { a: a2, d: d3 }], { convention: 'modified' });
  const standard = robotFromDH([{ alpha: -Math.PI / 2 }, { a: a2 }, { d: d3 }]);
  const q = [0.3, -0.7, 1.2];
  const [c1, s1] = [Math.cos(0.3), Math.sin(0.3)];
  // The third angle is missing because `d3` lies along the third axis, so turning about it leaves
  // the wrist where it is.
  const wrist = [c1 * a2 * Math.cos(0.7) - s1 * d3, s1 * a2 * Math.cos(0.7) + c1 * d3, a2 * Math.sin(0.7)];
  for (const robot of [modified, standard]) expect(robot.pose(q, 'link3').p).toEqual(close(wrist));
  const slide = robotFromDH([{ type: 'prismatic', d: 0.2, theta: Math.PI / 2, a: 1 }, { type: 'fixed', d: 3 }]);
  // The slide moves 0.2 + 0.5 = 0.7 along z and the fixed row adds 3, which gives 3.7. Its `theta`
  // of a quarter turn points the length of 1 along y.
  expect([slide.dof, slide.pose([0.5], 'link2').p]).toEqual([1, close([0, 1, 3.7])]);
});

test('the Jacobian is the slope of the pose', () => {
  const robot = readUrdf(ARM);
  const [q, local]: [number[], Vec] = [[0.3, 0.2, 0.9], [0.1, -0.2, 0.3]];
  const J = robot.jacobian(q, 'tool', local);
  q.forEach((value, i) => {
    const target = robot.pose(q.with(i, value + 1e-6), 'tool');
    // `poseError` compares the point `local` of the link with `target.p`, so the target has to be
    // that same point in the shifted pose, p + R·local, and not the link's origin.
    const p = [0, 1, 2].map((row) => target.p[row] + target.R.slice(3 * row, 3 * row + 3).reduce((sum, r, k) => sum + r * local[k], 0)) as unknown as Vec;
    poseError(robot, q, 'tool', { p, R: target.R }, local).forEach((change, row) => expect(change / 1e-6).toBeCloseTo(J[row][i], 4));
  });
});

test('a pose is singular where an arm loses a way to move', () => {
  const codes = (robot: Robot, q: number[], link: string) => robot.checkConfig(q, link).map(({ code, about }) => `${code} ${about[0].id}`);
  // With the second angle at 0 the arm is stretched out, and both joints move its tip in the same
  // direction.
  expect([codes(planar([1, 1]), [0.3, 0], 'link2'), codes(planar([1, 1]), [0.3, 1], 'link2')]).toEqual([['singular link2'], []]);
  // three joints in a plane never leave it, which is no fault of any one pose
  expect([codes(planar([1, 1, 1]), [0.3, 1, 0.4], 'link3'), codes(planar([1, 1, 1]), [0.3, 0, 0], 'link3')]).toEqual([[], ['singular link3']]);
  // `checkConfig` looks for singular poses only up to six coordinates, so even this stretched arm
  // of seven gets no warning.
  expect(codes(planar([1, 1, 1, 1, 1, 1, 1]), [0, 0, 0, 0, 0, 0, 0], 'link7')).toEqual([]);
  const limited = robotFromDH([{ a: 1, limit: { lower: -1, upper: 1 } }]);
  // Limits have a tolerance of 1e-9: 1e-10 beyond passes, 1e-8 beyond is reported.
  expect([codes(limited, [1 + 1e-10], ''), codes(limited, [1 + 1e-8], '')]).toEqual([[], ['limit joint1']]);
});

test('two links reach a point in two ways, or not at all', () => {
  // At full reach both solutions fall together but are still given as two; beyond it the list is
  // empty.
  expect([ikPlanar2(1, 1, 2, 0), ikPlanar2(1, 1, 2.1, 0)]).toEqual([[{ q1: 0, q2: 0 }, { q1: 0, q2: 0 }], []]);
  // With the tip on the base, any `q1` will do, so only `q2` is compared.
  expect(ikPlanar2(1, 1, 0, 0).map(({ q2 }) => q2)).toEqual([Math.PI, -Math.PI]);
  for (const { q1, q2 } of ikPlanar2(1, 0.7, 0.5, 0.9)) {
    expect([Math.cos(q1) + 0.7 * Math.cos(q1 + q2), Math.sin(q1) + 0.7 * Math.sin(q1 + q2)]).toEqual(close([0.5, 0.9]));
  }
});

test('an arm finds its way to a pose within its limits', () => {
  const rows = [{ d: 0.4, alpha: Math.PI / 2 }, { a: 0.5 }, { a: 0.1, alpha: Math.PI / 2 }, { d: 0.5, alpha: -Math.PI / 2 }, { alpha: Math.PI / 2 }, { d: 0.1 }];
  const robot = robotFromDH(rows.map((row) => ({ ...row, limit: { lower: -2.5, upper: 2.5 } })));
  const goal = [0.5, 0.7, -0.4, 0.3, 0.9, -1];
  // The goal only serves to make a target that can be reached. The solver may find other angles
  // for it, so the pose is compared below, not `q`.
  const target = robot.pose(goal, 'link6');
  const { ok, q } = solveIk(robot, 'link6', target, { start: [0.2, 0.5, 0, 0, 0.5, 0] });
  expect([ok, robot.checkConfig(q)]).toEqual([true, []]);
  expect(robot.pose(q, 'link6').p).toEqual(close(target.p, 7));
  // Beyond its first link the arm is at most 0.5 + 0.1 + 0.5 + 0.1 = 1.2 long, and the target is
  // about 3.03 from there, so at least 1.8 must remain.
  const far = solveIk(robot, 'link6', { p: [3, 0, 0] });
  expect([far.ok, far.problems[0].code, far.error > 1.5]).toEqual([false, 'unreached', true]);
  const bound = robotFromDH([{ a: 1, limit: { lower: 0, upper: 0.5 } }, { a: 1 }]);
  // The angles (π/2, −π/2) reach this point too, but the first joint's upper limit of 0.5 rules
  // them out.
  expect(solveIk(bound, 'link2', { p: [1, 1, 0] }).q).toEqual(close([0, Math.PI / 2], 6));
});

test.each<[Vec, number]>([
  [[1, 0, 0], 0],
  [[0, 0, 1], 0.5],
  [[1, 0, 0], Math.PI],
  [[0, 1, -1], Math.PI],
  [[0, -1, 2], Math.PI],
  [[1, -2, 0], Math.PI],
  [[2, 1, -3], Math.PI - 1e-8],
])('a turn about %o by %d is read back', (axis, angle) => {
  const R = axisAngle(axis, angle);
  const back = rotvec(R);
  // After a half turn the opposite axis is just as right, so the rotation is compared and not the
  // axis.
  expect(axisAngle(back, Math.hypot(...back))).toEqual(close(R, 7));
  expect(Math.hypot(...back)).toBeCloseTo(angle, 7);
  const [w, x, y, z] = quatOfR(R);
  const half = axis.map((value) => (value / Math.hypot(...axis)) * Math.sin(angle / 2));
  // Lines up the sign of the axis with the expected one. Without a turn the sum is 0, and `|| 1`
  // keeps the factor from wiping out the values.
  const sign = Math.sign(x * half[0] + y * half[1] + z * half[2]) || 1;
  expect([w, x * sign, y * sign, z * sign]).toEqual(close([Math.cos(angle / 2), ...half], 7));
});

test('singular values', () => {
  // AᵀA is [[25, 20], [20, 25]] with eigenvalues 45 and 5; the larger root comes first.
  expect(singularValues([[3, 0], [4, 5]])).toEqual(close([Math.sqrt(45), Math.sqrt(5)]));
  expect([singularValues([]), singularValues([[0, 2, 0]])]).toEqual([[], [2]]);
});

test('what is no tree is reported and left out', () => {
  const joint = (name: string, parent: string, child: string, more = {}): JointGiven => ({ name, parent, child, ...more });
  const robot = new Robot({
    joints: [joint('a', 'base', 'x'), joint('a', 'base', 'y'), joint('b', 'z', 'x'), joint('c', 'x', 'base'), joint('d', 'x', 'w', { type: 'ball' }), joint('e', 'x', 'v', { axis: [0, 0, 0] }), joint('g', 'far', 'off')],
  });
  // Each faulty joint is reported once, with the first fault found. Roots come last, as they are
  // sought among the joints that remain: `a` and `g` leave "base" and "far", and the second is
  // reported.
  expect(robot.problems.map(({ code, about }) => `${code} ${about[0].id}`)).toEqual(['twice a', 'parents b', 'loop c', 'type d', 'axis e', 'roots far']);
  expect(robot.dof).toBe(2);
});

test.each([
  ['<robot><joint name="j" type="fixed"><origin xyz="1 2"/></joint></robot>', 'The position of joint "j" needs 3 numbers, not 2.'],
  ['<robot><joint name="j" type="fixed"><origin rpy="1 2 x"/></joint></robot>', 'The rotation of joint "j": "x" is no number.'],
  ['<sdf/>', 'no URDF'],
  ['<robot>\n<link>', 'line 2'],
])('%s is refused', (text, words) => expect(() => readUrdf(text)).toThrow(words));

test('MJCF has short numbers and one name for each mesh', () => {
  const text = writeMjcf(readUrdf(ARM));
  expect(text.match(/<mesh .*/g)).toEqual(['<mesh name="base" file="package://arm/visual/base.stl"/>', '<mesh name="base_2" file="package://arm/collision/base.stl" scale="1 1 2"/>']);
  // `[^c]*` stops at "cylinder" or "contype", so a match can't run from a box or cylinder into a
  // later mesh.
  expect(text.match(/<geom [^c]*mesh="[^"]*"/g)).toEqual(['<geom type="mesh" mesh="base"', '<geom type="mesh" mesh="base_2"']);
  // Box sides are halved, from 0.2, 0.4 and 1. The cylinder below keeps its radius and halves only
  // its height.
  expect(text).toContain('<geom type="box" size="0.1 0.2 0.5" contype="0"');
  expect(text).toContain('<geom type="cylinder" size="0.1 0.3" group="3"/>');
  const slid = new Robot({ joints: [{ name: 'j', parent: 'a', child: 'b', origin: { R: [1, 0, 0, 0, 1, 0, 0, 0, 1], p: [1e-16, 0.1 + 0.2, -1] } }] });
  expect(writeMjcf(slid)).toContain('<body name="b" pos="0 0.3 -1">');
});
