/// Reads a Modelica model of standard library components as a network: parameters, components with their values, and
/// connections between them.

import { msg } from '../messages';
import type { Element } from '../network/elements';
import { Model } from '../network/model';
import { problem, type Problem } from '../problem';
import { evalExpr } from './expression';
import { classKey, splitTop, stripModelica } from './text';

/**
 * How readModelica turns a component of one class into a network element: which connectors become
 * its nodes, and which modifiers become its parameters under what name and sign.
 */
interface ClassRule {
  type: string; // of the element; "" for a class that only ties its connectors together
  pins: string[][]; // the connectors that lie at a, b, a2 and b2; "gnd" is the ground
  values: Record<string, string>; // the element's parameter by the class's
  sign: number; // −1 for a source that the class counts towards its connector
}

/**
 * In `pins` a blank goes on to the next terminal and "=" ties names to the same one:
 * "flange_a=flange_b gnd" becomes [[flange_a, flange_b], [gnd]], so both flanges lie at a, and b
 * is the ground.
 */
const rule = (type: string, pins: string, values: Record<string, string> = {}, sign = 1): ClassRule =>
  ({ type, pins: pins.split(' ').map((names) => names.split('=')), values, sign });

/// By class key; where two libraries share one, the library's name goes in front.
const CLASSES: Readonly<Record<string, ClassRule>> = {
  'Basic.Ground': rule('', 'p=gnd'),
  'Basic.Resistor': rule('R', 'p n', { R: 'R' }),
  'Basic.Conductor': rule('G', 'p n', { G: 'G' }),
  'Basic.Capacitor': rule('C', 'p n', { C: 'C' }),
  'Basic.Inductor': rule('L', 'p n', { L: 'L' }),
  'Basic.RotationalEMF': rule('Motor', 'p n flange gnd', { k: 'k' }),
  'Ideal.IdealTransformer': rule('Transformer', 'p1 n1 p2 n2', { n: 'n' }),
  'Sources.ConstantVoltage': rule('V', 'p n', { V: 'V' }),
  'Sources.SineVoltage': rule('V', 'p n', { offset: 'V', V: 'amp', f: 'freq', freqHz: 'freq', phase: 'phase' }),
  'Sources.ConstantCurrent': rule('I', 'p n', { I: 'I' }),
  'Sources.SineCurrent': rule('I', 'p n', { offset: 'I', I: 'amp', f: 'freq', freqHz: 'freq', phase: 'phase' }),

  'Components.Fixed': rule('', 'flange=gnd'),
  'Components.Damper': rule('Damper', 'flange_a flange_b', { d: 'd' }),
  'Components.Spring': rule('Spring', 'flange_a flange_b', { c: 'k' }),
  'Components.Mass': rule('Mass', 'flange_a=flange_b gnd', { m: 'm' }),
  'Sources.ConstantForce': rule('Force', 'flange gnd', { f_constant: 'F' }, -1),

  'Rotational.Components.Damper': rule('RotationalDamper', 'flange_a flange_b', { d: 'd' }),
  'Rotational.Components.Spring': rule('TorsionSpring', 'flange_a flange_b', { c: 'k' }),
  'Components.Inertia': rule('Inertia', 'flange_a=flange_b gnd', { J: 'J' }),
  'Components.IdealGear': rule('Gear', 'flange_a gnd flange_b gnd', { ratio: 'n' }),
  'Sources.ConstantTorque': rule('Torque', 'flange gnd', { tau_constant: 'T' }, -1),

  'Components.ThermalResistor': rule('ThermalResistor', 'port_a port_b', { R: 'R' }),
  'Components.ThermalConductor': rule('ThermalConductor', 'port_a port_b', { G: 'G' }),
  'Components.HeatCapacitor': rule('ThermalMass', 'port gnd', { C: 'C' }),
  'Sources.FixedTemperature': rule('Temperature', 'port gnd', { T: 'T' }),
  'Sources.FixedHeatFlow': rule('HeatFlow', 'port gnd', { Q_flow: 'Q' }, -1),
};

function ruleOf(name: string): ClassRule | null {
  // The longer key has to be tried first: a rotational damper would otherwise match
  // "Components.Damper", which is the rule for the translational one.
  const key = [3, 2].map((parts) => classKey(name, parts)).find((each) => Object.hasOwn(CLASSES, each));
  return key === undefined ? null : CLASSES[key];
}

/**
 * Problems don't empty the model: `ok` is false as soon as one is reported, but the elements that
 * could be read are still in it.
 */
export interface ModelicaModel {
  ok: boolean;
  name: string;
  model: Model;
  nodes: Record<string, string>; // the network's node at each connector, by names such as "R1.p"
  problems: Problem[];
}

export function readModelica(text: string): ModelicaModel {
  const problems: Problem[] = [];
  // The code serves twice, in the problem's own code and in the message key, so a new one also
  // needs its text in MESSAGES.
  const report = (code: string, fills: Record<string, unknown>, id?: string) =>
    void problems.push(problem(`modelica-${code}`, 'error', msg(`blockdiagram.m.modelica.${code}`, fills), id === undefined ? [] : [{ kind: 'element', id }]));
  const model = new Model();
  // The back-reference \1 asks for an "end" with the model's own name, so the "end" of something
  // nested does not close the body. Without a match the defaults leave `name` empty.
  const [, name = '', body = ''] = /\b(?:model|class)\s+([A-Za-z_]\w*)\b([^]*)\bend\s+\1\b/.exec(stripModelica(text)) ?? [];
  if (!name) {
    report('no_model', {});
    return { ok: false, name, model, nodes: {}, problems };
  }

  const constants: [name: string, value: string][] = [];
  const components: { id: string; rule: ClassRule; changes: string }[] = [];
  const nets = new Nets();
  for (const piece of body.split(';')) {
    // Section words have no semicolon of their own and so cling to the next statement, as in
    // "equation connect(R1.n, C1.p)".
    const statement = piece.trim().replace(/^(?:(?:public|protected|initial|equation)\b\s*)+/, '');
    const joined = /^connect\s*\(\s*([\w.]+)\s*,\s*([\w.]+)\s*\)$/.exec(statement);
    // "parameter Real R0 = 100" gives fixed "parameter", type "Real" and rest "R0 = 100". With a
    // blank before its bracket, a connect statement fits this pattern too, which is why `joined`
    // is tested first below.
    const [, fixed, type = '', rest = ''] = /^(?:(parameter|constant)\s+)?([A-Za-z_][\w.]*)\s+([^]+)$/.exec(statement) ?? [];
    const found = ruleOf(type);
    if (joined) nets.join(joined[1], joined[2]);
    else if (fixed) constants.push(...splitTop(rest).map(declared).flatMap(({ id, value }) => (value === undefined ? [] : [[id, value] as [string, string]])));
    else if (found) components.push(...splitTop(rest).map(declared).map(({ id, changes }) => ({ id, rule: found, changes })));
    else if (statement) report('statement', { text: statement.replace(/\s+/g, ' ').slice(0, 60) });
  }

  // Has to wait until the whole body is read, as a component may use a parameter that is declared
  // after it.
  const vars = valuesOf(constants, (id, why) => report('value', { id, why }, id));
  // These ties must be complete before the next loop asks for nodes, because a later join can
  // change the name that `of` returns.
  for (const { id, rule: { pins } } of components) {
    for (const [first, ...others] of pins) for (const other of others) nets.join(`${id}.${first}`, other === 'gnd' ? 'gnd' : `${id}.${other}`);
  }
  for (const { id, rule: { type, pins, values, sign }, changes } of components) {
    // Grounds and fixed flanges have done their work through the joins above and add no element.
    if (!type) continue;
    // The first name of a group is enough, since the others were joined to it. Classes with two
    // terminals leave a2 and b2 undefined.
    const [a, b, a2, b2] = pins.map(([pin]) => (pin === 'gnd' ? 'gnd' : nets.of(`${id}.${pin}`)));
    const element: Element = { id, type, a, b, a2, b2 };
    for (const change of splitTop(changes).map(declared)) {
      // Modifiers without a counterpart in the rule are passed over without a problem being
      // reported.
      if (!Object.hasOwn(values, change.id) || change.value === undefined) continue;
      try {
        // With sign −1, f_constant = 5 is stored as F = -5. If the expression fails, the parameter
        // stays unset, and the element is still added.
        element[values[change.id]] = sign * evalExpr(change.value, vars);
      } catch (error) {
        report('value', { id: `${id}.${change.id}`, why: error instanceof Error ? error.message : String(error) }, id);
      }
    }
    // a sine without an offset swings around nothing
    if ('offset' in values) element[values.offset] ??= 0;
    model.add(element);
  }
  // Lists tied connectors as well, so both flanges of an inertia appear, with the same node.
  const pinned = components.flatMap(({ id, rule: { pins } }) => pins.flat().filter((pin) => pin !== 'gnd').map((pin) => `${id}.${pin}`));
  return { ok: !problems.length, name, model, nodes: Object.fromEntries(pinned.map((pin) => [pin, nets.of(pin)])), problems };
}

/// "R1(R = 2*R0)" or "final R0 = 100" taken apart.
function declared(text: string): { id: string; changes: string; value?: string } {
  const [, id = '', rest = ''] = /^\s*(?:(?:final|each)\s+)*([A-Za-z_]\w*)\s*([^]*)$/.exec(text) ?? [];
  let end = 0; // of the brackets right behind the name
  // Counts depth so that inner brackets don't end the list early. For "R1(R = 2*R0)" `end` becomes
  // 10, just behind the last bracket, and `changes` is "R = 2*R0"; for "R0 = 100" it stays 0 and
  // `changes` is empty.
  for (let depth = 0; rest.startsWith('(') && end < rest.length; ) {
    if (rest[end] === '(') depth++;
    else if (rest[end] === ')') depth--;
    end++;
    if (!depth) break;
  }
  const [, value] = /^\s*=([^]*)$/.exec(rest.slice(end)) ?? [];
  return { id, changes: rest.slice(1, Math.max(end - 1, 1)), value };
}

/// Parameters may name each other in any order, so they are worked out in rounds until none is left or none gives way.
function valuesOf(constants: readonly [string, string][], fail: (id: string, why: string) => void): Record<string, number> {
  const vars: Record<string, number> = {};
  let open = constants;
  for (;;) {
    const left: { id: string; text: string; why: string }[] = [];
    for (const [id, text] of open) {
      try {
        // Stored at once, so later entries of the same round can use it. With a = 2*b and b = 3,
        // the first round finds b and the second a = 6.
        vars[id] = evalExpr(text, vars);
      } catch (error) {
        left.push({ id, text, why: error instanceof Error ? error.message : String(error) });
      }
    }
    // No progress, as with a = b and b = a, or nothing left to do, when both lengths are 0.
    // Otherwise the list has become shorter, so the loop ends.
    if (left.length === open.length) {
      for (const { id, why } of left) fail(id, why);
      return vars;
    }
    open = left.map(({ id, text }) => [id, text]);
  }
}

/// Connectors that lie on one node.
class Nets {
  /**
   * Links a connector to another on the same node; one without an entry stands for its node and
   * gives it its name.
   */
  readonly #above = new Map<string, string>();

  of(pin: string): string {
    let at = pin;
    for (let next = this.#above.get(at); next !== undefined; next = this.#above.get(at)) at = next;
    return at;
  }

  join(a: string, b: string): void {
    const [x, y] = [this.of(a), this.of(b)];
    // Links only the ends of the two chains, and never one to itself, so `of` can't run in a
    // circle. The swap keeps "gnd" at the end of its chain, so a grounded node is always called
    // "gnd".
    if (x !== y) this.#above.set(...((x === 'gnd' ? [y, x] : [x, y]) as [string, string]));
  }
}
