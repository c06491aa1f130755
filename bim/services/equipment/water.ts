/// Equipment that heats, stores and shares out water, and what burns gas for it.

import type { Vector } from '../../../base/plane-frame';
import { back, box, circle, cyl, ductPort, pipeOd, pipePort, rect, stubs, UP, X, Y, type EquipmentPort, type Solid } from './built';
import { addKinds, fits, num, str, type IfcNames, type Kind } from './kinds';

/**
 * The inlet and outlet lie on one axis along x, so the pump sits in a straight pipe.
 */
const pump: Kind = {
  fields: [['size', 'nps', '1-1/4'], ['system', 'sys:pipe', 'hhw']],
  cls: ['IFCPUMP', 'IFCPUMPTYPE', 'CIRCULATOR', 'IFCFLOWMOVINGDEVICE', 'IFCPUMPTYPE', 'CIRCULATOR'],
  build(values) {
    const [size, system] = [str(values, 'size'), str(values, 'system')];
    const od = pipeOd(size);
    const L = Math.max(300, 6 * od);
    // The axis has to stay higher than 0.9 * R, or the base box would have no height. An od of 100
    // gives z 160 and R 100, which leaves a base of 70 mm.
    const z = Math.max(150, 1.6 * od);
    const R = Math.max(od, 80);
    // The width takes in the 50 mm of pipe at each end, since the ports lie at the tips of those
    // pipes.
    return {
      w: L + 100, d: 2 * R, h: z + 3.5 * R,
      solids: [
        box(-L / 2, -R, 0, L / 2, R, z - 0.9 * R),
        cyl([0, 0, z - 0.9 * R], [0, 0, z + R], R),
        cyl([0, 0, z + R], [0, 0, z + 3.5 * R], 0.7 * R),
        cyl([-L / 2 - 50, 0, z], [0, 0, z], od / 2),
        cyl([0, 0, z], [L / 2 + 50, 0, z], od / 2),
      ],
      plan: [rect(-L / 2 - 50, -R, L / 2 + 50, R), circle(0, 0, R)],
      ports: [pipePort('in', system, 'in', size, [-L / 2 - 50, 0, z], back(X)), pipePort('out', system, 'out', size, [L / 2 + 50, 0, z], X)],
    };
  },
};

const boiler: Kind = {
  fields: [['length', 'len', 600], ['width', 'len', 500], ['height', 'len', 900], ['size', 'nps', '1'], ['gas', 'nps', '3/4'], ['flue', 'len', 125]],
  cls: ['IFCBOILER', 'IFCBOILERTYPE', 'WATER', 'IFCENERGYCONVERSIONDEVICE', 'IFCBOILERTYPE', 'WATER'],
  build(values) {
    const [L, W, H, flue] = [num(values, 'length'), num(values, 'width'), num(values, 'height'), num(values, 'flue')];
    const [size, gas] = [str(values, 'size'), str(values, 'gas')];
    // This leaves at least 50 mm of casing on each side of the flue: the usual 125 needs a length
    // and width of 225 or more.
    fits(flue + 100 <= Math.min(L, W));
    const side = W / 2 + 75;
    // Supply and return share one x, one above the other, and gas is on the opposite half: at 150
    // and -150 for a length of 600. The flue port lies at H + 150, where the flue's cylinder ends.
    const ports = [
      pipePort('supply', 'hhw', 'out', size, [L / 4, side, H - 200], Y),
      pipePort('return', 'hhw', 'in', size, [L / 4, side, 300], Y),
      pipePort('gas', 'gas', 'in', gas, [-L / 4, side, 200], Y),
      ductPort('flue', 'exhaust', 'out', [0, 0, H + 150], UP, flue),
    ];
    return { w: L, d: W, h: H + 150, solids: [box(-L / 2, -W / 2, 0, L / 2, W / 2, H), cyl([0, 0, H], [0, 0, H + 150], flue / 2), ...stubs(ports)], plan: [rect(-L / 2, -W / 2, L / 2, W / 2)], ports, rear: 300 };
  },
};

const FLUE = 100; // mm, of a gas-fired water heater
/**
 * Serves both the hot water return and the gas connection, so a change here alters both.
 */
const RETURN = '1/2';

/**
 * The fuel decides the IFC class, the ports and the height, so `cls` is a function here and not a
 * fixed list.
 */
const heater: Kind = {
  fields: [['diameter', 'len', 500], ['height', 'len', 1400], ['size', 'nps', '3/4'], ['fuel', ['gas', 'electric'], 'electric']],
  cls: ({ fuel }): IfcNames =>
    fuel === 'gas'
      ? ['IFCBOILER', 'IFCBOILERTYPE', 'WATER', 'IFCENERGYCONVERSIONDEVICE', 'IFCBOILERTYPE', 'WATER']
      : ['IFCELECTRICAPPLIANCE', 'IFCELECTRICAPPLIANCETYPE', 'FREESTANDINGWATERHEATER', 'IFCFLOWTERMINAL', 'IFCELECTRICAPPLIANCETYPE', 'WATERHEATER'],
  build(values) {
    const [D, H, size, gas] = [num(values, 'diameter'), num(values, 'height'), str(values, 'size'), values.fuel === 'gas'];
    // Cold and hot stand a quarter of the diameter either side of the centre, at -125 and 125 for
    // 500, which leaves the middle of the top for the flue of a gas heater.
    const ports = [
      pipePort('cold-in', 'cw', 'in', size, [-D / 4, 0, H + 75], UP),
      pipePort('hot-out', 'hw', 'out', size, [D / 4, 0, H + 75], UP),
      pipePort('hot-return', 'hwr', 'in', RETURN, [0, D / 2 + 75, 400], Y),
      ...(gas ? [ductPort('flue', 'exhaust', 'out', [0, 0, H + 150], UP, FLUE), pipePort('gas', 'gas', 'in', RETURN, [0, -D / 2 - 75, 250], back(Y))] : []),
    ];
    // The height reaches the highest port: for a tank of 1400 that is 1550 with a flue and 1475
    // without.
    return {
      w: D, d: D, h: H + (gas ? 150 : 75),
      solids: [cyl([0, 0, 0], [0, 0, H], D / 2), ...stubs(ports), ...(gas ? [cyl([0, 0, H], [0, 0, H + 150], FLUE / 2)] : [])],
      plan: [circle(0, 0, D / 2)],
      ports,
    };
  },
};

const tank: Kind = {
  fields: [['diameter', 'len', 800], ['height', 'len', 1600], ['size', 'nps', '1-1/4'], ['system', 'sys:pipe', 'hhw']],
  cls: ['IFCTANK', 'IFCTANKTYPE', 'STORAGE', 'IFCFLOWSTORAGEDEVICE', 'IFCTANKTYPE', 'PREFORMED'],
  build(values) {
    const [D, H, size, system] = [num(values, 'diameter'), num(values, 'height'), str(values, 'size'), str(values, 'system')];
    const od = pipeOd(size);
    // The pipe may take up at most a third of the diameter: an od of 40 needs a tank of 120 or
    // more.
    fits(3 * od <= D);
    const ports = [pipePort('inlet', system, 'in', size, [0, 0, H + 75], UP), pipePort('outlet', system, 'out', size, [0, -D / 2 - 75, 2 * od], back(Y))];
    return { w: D, d: D, h: H + 75, solids: [cyl([0, 0, 0], [0, 0, H], D / 2), ...stubs(ports)], plan: [circle(0, 0, D / 2)], ports };
  },
};

/**
 * Radiators and convectors differ only in their predefined type: `word` is the one for IFC4,
 * `word2` the one for IFC2X3.
 */
const HEATER = (word: string, word2: string): IfcNames => ['IFCSPACEHEATER', 'IFCSPACEHEATERTYPE', word, 'IFCENERGYCONVERSIONDEVICE', 'IFCSPACEHEATERTYPE', word2];
/**
 * The gap between y = 0 and the radiator's body; it counts towards the depth, so a body of 100
 * takes up 130.
 */
const OFF_WALL = 30; // mm

/// Water flows in at the top of one end and out at the bottom of the other.
const radiator: Kind = {
  fields: [['length', 'len', 1000], ['height', 'len', 600], ['depth', 'len', 100], ['size', 'nps', '1/2'], ['system', 'sys:pipe', 'hhw']],
  cls: HEATER('RADIATOR', 'PANELRADIATOR'),
  build(values) {
    const [L, H, D, size, system] = [num(values, 'length'), num(values, 'height'), num(values, 'depth'), str(values, 'size'), str(values, 'system')];
    const od = pipeOd(size);
    fits(2 * od <= H && od <= D);
    const y = OFF_WALL + D / 2;
    // The pipe axes keep this distance from the bottom and the top. With a height of 600 and an od
    // of 21 it is 40, so the flow enters at 560 and the return leaves at 40.
    const low = Math.max(40, od);
    const ports = [pipePort('flow', system, 'in', size, [-L / 2 - 40, y, H - low], back(X)), pipePort('return', system, 'out', size, [L / 2 + 40, y, low], X)];
    // The 40 given to `stubs` matches the 40 mm by which the ports stand off the ends, and `w`
    // counts it twice.
    return { w: L + 80, d: D + OFF_WALL, h: H, solids: [box(-L / 2, OFF_WALL, 0, L / 2, OFF_WALL + D, H), ...stubs(ports, 40)], plan: [rect(-L / 2, OFF_WALL, L / 2, OFF_WALL + D)], ports, back: true };
  },
};

const convector: Kind = {
  fields: [['length', 'len', 1200], ['height', 'len', 200], ['depth', 'len', 180], ['size', 'nps', '1/2'], ['system', 'sys:pipe', 'hhw']],
  cls: HEATER('CONVECTOR', 'CONVECTOR'),
  build(values) {
    const [L, H, D, size, system] = [num(values, 'length'), num(values, 'height'), num(values, 'depth'), str(values, 'size'), str(values, 'system')];
    const od = pipeOd(size);
    fits(2 * od <= H && od <= D);
    // Both ports share this height, so the pipe runs level from end to end, unlike the radiator's.
    const z = Math.max(50, 1.5 * od);
    const ports = [pipePort('flow', system, 'in', size, [-L / 2 - 40, D / 2, z], back(X)), pipePort('return', system, 'out', size, [L / 2 + 40, D / 2, z], X)];
    return { w: L + 80, d: D, h: H, solids: [box(-L / 2, 0, 0, L / 2, D, H), box(-L / 2 + 40, 0.2 * D, H, L / 2 - 40, 0.8 * D, H + 8), ...stubs(ports, 40)], plan: [rect(-L / 2, 0, L / 2, D)], ports, back: true };
  },
};

/**
 * "2" to "12", as strings because a field with a list of words is checked against text; `num`
 * turns the choice back into a number.
 */
export const MANIFOLD_OUTLETS = Array.from({ length: 11 }, (_, i) => String(i + 2));

/// A bar for the flow and one for the return, with a pair of outlets for each loop below them.
const manifold: Kind = {
  fields: [['outlets', MANIFOLD_OUTLETS, '6'], ['size', 'nps', '1/2'], ['main', 'nps', '1'], ['pitch', 'len', 50], ['system', 'sys:pipe', 'hhw']],
  cls: ['IFCPIPEFITTING', 'IFCPIPEFITTINGTYPE', 'JUNCTION', 'IFCFLOWFITTING', 'IFCPIPEFITTINGTYPE', 'JUNCTION'],
  build(values) {
    const [n, size, main, pitch, system] = [num(values, 'outlets'), str(values, 'size'), str(values, 'main'), num(values, 'pitch'), str(values, 'system')];
    const [od, md] = [pipeOd(size), pipeOd(main)];
    // Neighbouring outlets keep 10 mm between them. The two bars are 80 mm apart, so main pipes of
    // up to 70 keep 10 mm too, and the outlets of a pair keep 20.
    fits(pitch >= od + 10 && md <= 70 && od + 20 <= 80);
    // The bar runs 80 mm past the outer outlets: six at a pitch of 50 give 410.
    const L = (n - 1) * pitch + 160;
    const [flow, ret, z, low] = [60, 140, 90, -60];
    // The row is centred on x = 0: six outlets at 50 run from -125 to 125. Another outlet
    // therefore shifts all of them by half a pitch.
    const outlets = Array.from({ length: n }, (_, i) => -((n - 1) * pitch) / 2 + i * pitch);
    const bar = (y: number): Solid[] => [cyl([-L / 2, y, z], [L / 2, y, z], 22), cyl([-L / 2 - 60, y, z], [-L / 2, y, z], md / 2)];
    const down: Vector = back(UP);
    // Numbers start at 1, and a loop's flow and return share both number and x. `followPorts`
    // finds ports by name and `portName` reads the number out of it, so the pattern has to stay.
    const ports: EquipmentPort[] = [
      pipePort('main-flow', system, 'in', main, [-L / 2 - 60, flow, z], back(X)),
      pipePort('main-return', system, 'out', main, [-L / 2 - 60, ret, z], back(X)),
      ...outlets.map((x, i) => pipePort(`flow-${i + 1}`, system, 'out', size, [x, flow, low], down)),
      ...outlets.map((x, i) => pipePort(`return-${i + 1}`, system, 'in', size, [x, ret, low], down)),
    ];
    // The height counts from `z0`, below the origin: the bars' top at 90 + 22 = 112, less -60,
    // makes 172.
    return {
      w: L + 60, d: 180, h: 172, z0: low,
      solids: [...bar(flow), ...bar(ret), ...outlets.flatMap((x) => [flow, ret].map((y) => cyl([x, y, z], [x, y, low], od / 2)))],
      plan: [rect(-L / 2 - 60, 0, L / 2, 180)],
      ports,
      back: true,
    };
  },
};

const gasMeter: Kind = {
  fields: [['width', 'len', 400], ['height', 'len', 500], ['depth', 'len', 250], ['size', 'nps', '1']],
  cls: ['IFCFLOWMETER', 'IFCFLOWMETERTYPE', 'GASMETER', 'IFCFLOWCONTROLLER', 'IFCFLOWMETERTYPE', 'GASMETER'],
  build(values) {
    const [W, H, D, size] = [num(values, 'width'), num(values, 'height'), num(values, 'depth'), str(values, 'size')];
    // At least 20 mm of the top remains around the pipe, whose axis is at the middle of the width
    // and depth.
    fits(pipeOd(size) + 40 <= Math.min(W, D));
    const ports = [pipePort('outlet', 'gas', 'out', size, [0, D / 2, H + 75], UP)];
    return { w: W, d: D, h: H + 75, solids: [box(-W / 2, 0, 0, W / 2, D, H), ...stubs(ports)], plan: [rect(-W / 2, 0, W / 2, D)], ports, back: true };
  },
};

// Loading this module is what makes these kinds known; until then `kindOf` refuses them. The keys
// are the names it looks up, and a later kind with the same key would replace the earlier one.
addKinds({ pump, boiler, heater, tank, radiator, convector, manifold, 'gas-meter': gasMeter });
