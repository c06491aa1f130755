/*
 * Runs the network engine from its public index against results worked out by hand. Models are
 * built either element by element or from Modelica text, then solved at rest or over time, and
 * node values are compared with closed formulas. Failures are checked by their codes and exact
 * words, so a changed message or a changed order of problems breaks a test. The expression reader,
 * the text stripper and the linear solver are also tried on their own.
 */
import { expect, test } from 'vitest';
import { evalExpr, Model, operatingPoint, readModelica, runNetwork, solveLinear, splitTop, stripModelica, type Element } from '../index';

/**
 * Faulty elements don't throw here; they surface as problems when the model is solved.
 */
const network = (...elements: Element[]) => elements.reduce((model, element) => model.add(element), new Model());

// A `b` left out means the ground. The divider gives 10 · 2000 / 5000 = 4. In the fall the mass
// takes no force at rest, so drag alone balances it: 0.25 · v² = 784 at v = 56.
test.each<[string, Model, string, number]>([
  ['a divider', network({ type: 'V', a: 'in', V: 10 }, { type: 'R', a: 'in', b: 'out', R: 3000 }, { type: 'R', a: 'out', b: 0, R: 2000 }), 'out', 4],
  ['current into a resistor', network({ type: 'R', a: '1', b: 'gnd', R: 5 }, { type: 'I', a: 'gnd', b: '1', I: 2 }), '1', 10],
  // 5 V behind 1 kΩ: Is·(e^(v/Vt) − 1) = (5 − v) / 1000 has its solution at 0.69249 V
  ['a diode', network({ type: 'V', a: 'in', V: 5 }, { type: 'R', a: 'in', b: 'd', R: 1000 }, { type: 'D', a: 'd' }), 'd', 0.69249],
  // a 12 V motor of 2 Ω and k 0.1 turns a damper: ω = k·V / (k² + R·d)
  ['a motor', network({ type: 'V', a: 'v', V: 12 }, { type: 'R', a: 'v', b: 'm', R: 2 }, { type: 'Motor', a: 'm', a2: 'shaft', k: 0.1 }, { type: 'RotationalDamper', a: 'shaft', d: 1e-3 }), 'shaft', 100],
  // 10 bar on 0.001 m² push 1000 N into a damper
  ['a cylinder', network({ type: 'Pressure', a: 'p', p: 1e6 }, { type: 'Cylinder', a: 'p', a2: 'rod', A: 1e-3 }, { type: 'Damper', a: 'rod', d: 500 }), 'rod', 2],
  ['a fall with drag', network({ type: 'Mass', a: 'm', m: 80 }, { type: 'Force', b: 'm', F: 784 }, { type: 'Drag', a: 'm', c: 0.25 }), 'm', 56],
])('%s comes to rest', (_, model, node, value) => {
  // `ok` is compared along with the value, so a failed solution shows as such and not just as NaN.
  const { ok, v } = operatingPoint(model);
  expect([ok, v(node)]).toEqual([true, expect.closeTo(value, 4)]);
});

test('a spring, a mass and a damper swing as the formula says', () => {
  const model = network({ type: 'Mass', a: 'm', m: 2, ic: 1 }, { id: 's', type: 'Spring', a: 'm', k: 50 }, { type: 'Damper', a: 'm', d: 2 });
  const { ok, t, v, i } = runNetwork(model, { tEnd: 3, dt: 1e-3 });
  // Fade is d / 2m = 2 / 4, and the undamped turn squared is k / m = 50 / 2 = 25, less the fade
  // squared.
  const [fade, turn] = [0.5, Math.sqrt(25 - 0.25)];
  const worst = v('m').reduce((most, speed, n) => Math.max(most, Math.abs(speed - Math.exp(-fade * t[n]) * (Math.cos(turn * t[n]) - (fade / turn) * Math.sin(turn * t[n])))), 0);
  // 3 s in steps of 1 ms are 3000 steps, and the start is a state too.
  expect([ok, t.length, worst < 1e-3]).toEqual([true, 3001, true]);
  expect(i('s')[0]).toBe(0);
});

test('a network without a solution says why', () => {
  const codes = (model: Model) => operatingPoint(model).problems.map(({ code, text, about }) => [code, text, about.length]);
  // A current source fixes no voltage, so its node counts as floating even with the source's other
  // end on the ground.
  expect(codes(network({ type: 'I', a: '1', I: 1 }))).toEqual([['floating', 'Nothing ties these nodes to the ground: 1.', 1]]);
  // Only x reaches the ground. The chain a–b–c–d–e hangs free: the text names three nodes and
  // counts the rest, while `about` lists all five.
  const far = network({ type: 'R', a: 'x', R: 1 }, ...['a', 'b', 'c', 'd'].map((a, i, all) => ({ type: 'R', a, b: all[i + 1] ?? 'e', R: 1 })));
  expect(codes(far)).toEqual([['floating', 'Nothing ties these nodes to the ground: a, b, c and 2 more.', 5]]);
  // Both sources set the voltage of one node, which makes two equal rows in the matrix. The node
  // is tied to the ground, so the answer is "singular" and not "floating".
  expect(codes(network({ type: 'V', a: '1', V: 1 }, { type: 'V', a: '1', V: 2 }))[0].slice(0, 3)).toEqual(['singular', expect.stringContaining('rest'), 1]);
  // What `add` refuses comes first, then what `compile` finds, whatever the order of the elements.
  // Neither refused element is kept, so the last resistor is R3 and not R5.
  const faults = network({ type: 'R', a: 'n', R: 1 }, { type: 'ThermalResistor', a: 'n', R: 1 }, { type: 'Warp' }, { id: 'R1', type: 'R', R: 1 }, { type: 'R', R: 0 });
  expect(codes(faults)).toEqual([
    ['build.0', 'Warp3: there is no element of the type "Warp".', 0],
    ['build.1', 'Two elements have the id "R1".', 0],
    ['build.2', 'ThermalResistor2: the node "n" is electrical, but this element is thermal.', 0],
    ['build.3', 'R3: "0" is no value for R.', 0],
  ]);
  // Elimination leaves a pivot of about 1e-14 in the first, below 1e-13 of the largest figure, so
  // it counts as singular. The second has a zero on its diagonal and needs its rows swapped.
  expect([solveLinear([[1, 1], [1, 1 + 1e-14]], [1, 1]), solveLinear([[0, 2], [4, 0]], [2, 4])]).toEqual([null, [1, 1]]);
});

// Powers group from the right, 2^(3^2), and bind tighter than a sign in front; minus groups from
// the left, 6 − 1 − 1. The pi handed in is the one that counts.
test.each([
  ['2^3^2', 512],
  ['-2^2', -4],
  ['2^-1 * (1 + .5e1)', 3],
  ['pi', 3],
  ['R0*(1+alpha*dT) / 2 - 1 - 1', 4],
])('%s is %d', (text, value) => expect(evalExpr(text, { pi: 3, R0: 10, alpha: 0.1, dT: 2 })).toBeCloseTo(value, 12));

// The first is a typographic minus, not a hyphen. "constructor" is a name that every plain object
// inherits, so a lookup must not find it there.
test.each([
  ['−5', 'unexpected −'],
  ['10µ', 'unexpected µ'],
  ['1 2', 'unexpected 2'],
  ['(1', 'missing )'],
  ['2*', 'The expression ends too early.'],
  ['constructor', 'There is no value named "constructor".'],
])('%s is refused', (text, words) => expect(() => evalExpr(text)).toThrow(words));

test('Modelica text is stripped from left to right', () => {
  // Each removed piece leaves one blank, and the line break after a line comment stays. The
  // bracket inside the annotation's string must not count, or the text after it would be lost.
  expect(stripModelica('a "say \\"/*\\" now" b // one "quote\nc /* two "quotes */ d annotation(x="(", y=(1)); e')).toBe('a   b  \nc   d  ; e');
  expect(splitTop('f(a, b), c')).toEqual(['f(a, b)', ' c']);
  // A last piece of nothing but blanks is dropped.
  expect(splitTop('a={1, 2}, ')).toEqual(['a={1, 2}']);
});

test('a Modelica model becomes a network', () => {
  // R0 uses k before k is declared, and R9 has no value; neither is a problem. The lone quote in
  // the first comment must not open a string.
  const { ok, name, model, nodes, problems } = readModelica(`within Tests; // a 12" rack
    model Divider "two resistors, \\"in series\\""
      parameter Modelica.Units.SI.Resistance R0(min = 0) = 2*k, R9;
      parameter Real k = 500;
      Modelica.Electrical.Analog.Sources.ConstantVoltage source(V = 12) annotation (Placement(transformation(extent = {{-10, -10}, {10, 10}})));
      Modelica.Electrical.Analog.Basic.Resistor R1(final R = R0, T_ref = 300), R2(R = R0/2);
      Modelica.Electrical.Analog.Basic.Ground ground;
    equation
      connect(source.p, R1.p) annotation (Line(points = {{0, 0}}));
      connect(R1.n, R2.p);
      connect(R2.n, source.n);
      connect(ground.p, source.n);
    end Divider;`);
  expect([ok, name, problems]).toEqual([true, 'Divider', []]);
  // Two connections lead from here to the ground, through source.n.
  expect(nodes['R2.n']).toBe('gnd');
  const { v, i } = operatingPoint(model);
  // R1 is 2 · 500 = 1000 Ω and R2 half of it, so 12 V drive 12 / 1500 = 8 mA, and R2 has 4 V.
  expect([v(nodes['R2.p']), i('R1')]).toEqual([expect.closeTo(4), expect.closeTo(8e-3)]);

  // At rest the inertia takes no torque, so the damper alone holds the 6 N·m: 6 / 2 = 3 rad/s.
  const turned = readModelica(`model T Modelica.Mechanics.Rotational.Components.Damper d(d = 2); Modelica.Mechanics.Rotational.Sources.ConstantTorque t(tau_constant = 6);
    Modelica.Mechanics.Rotational.Components.Fixed f; Modelica.Mechanics.Rotational.Components.Inertia j(J = 1);
    equation connect(t.flange, j.flange_a); connect(j.flange_b, d.flange_a); connect(d.flange_b, f.flange); end T;`);
  expect(operatingPoint(turned.model).v(turned.nodes['t.flange'])).toBeCloseTo(3);
  const broken = readModelica('model B Modelica.Electrical.Analog.Basic.Resistor R1(R = gone); Modelica.Blocks.Gain g; equation x = 1; end B;');
  // Statements that can't be read are reported before values that can't be worked out, though R1
  // stands first in the text.
  expect(broken.problems.map(({ text }) => text)).toEqual(['This is not read here: Modelica.Blocks.Gain g', 'This is not read here: x = 1', 'R1.R: There is no value named "gone".']);
});
