/// Air conditioning units whose refrigerant connections follow from their capacity: indoors on the wall, in the ceiling and
/// in ducts, and outdoors.

import { ACR_SIZES } from '../../../engines/flow';
import { add, type Vector } from '../../../base/plane-frame';
import { pipeRow } from '../runs/run';
import { back, box, circle, cyl, ductPort, line, pipePort, rect, stubs, X, Y, type EquipmentPort } from '../equipment/built';
import { addKinds, fits, num, str, type Field, type IfcNames, type Kind, type Values } from '../equipment/kinds';
import { tubesFor } from './line-sets';

/**
 * Builds split and multi-unit air conditioning equipment whose refrigerant ports get their tubes
 * from the unit's capacity. A kind's build reads its values, checks with fits that the parts have
 * room, places the ports and then returns solids and a plan round them. Tubes left on "auto" are
 * looked up by refPort through tubesFor, which reads the table held for the model read last. The
 * same values can therefore give other tube sizes after another model, or a changed table, has
 * been read.
 */
const TUBES = ['auto', ...ACR_SIZES];
const lines = (kw: number): Field[] => [['capacity', 'kw', kw], ['liquidline', TUBES, 'auto'], ['gasline', TUBES, 'auto']];
const DRAIN: Field = ['drain', 'nps', '3/4'];

const UNIT = (word: string): IfcNames => ['IFCUNITARYEQUIPMENT', 'IFCUNITARYEQUIPMENTTYPE', word, 'IFCENERGYCONVERSIONDEVICE', 'IFCUNITARYEQUIPMENTTYPE', word === 'SPLITSYSTEM' ? 'SPLITSYSTEM' : 'NOTDEFINED'];

/// A connection of a refrigerant line. Its tube is the unit's own, or what its capacity needs.
function refPort(values: Values, name: 'ref-liquid' | 'ref-gas' | 'ref-hpgas', direction: 'in' | 'out', at: Vector, axis: Vector): EquipmentPort {
  // Both kinds of gas port, ref-gas and ref-hpgas, share the gasline value and the system refg.
  const liquid = name === 'ref-liquid';
  const given = str(values, liquid ? 'liquidline' : 'gasline');
  // A given size wins over the table. On "auto", a 7 kW unit under TYPICAL falls in the row up to
  // 16 kW and gets 3/8 for liquid and 5/8 for gas.
  const tube = given === 'auto' ? tubesFor(num(values, 'capacity'))[liquid ? 'liquid' : 'gas'] : given;
  // The table's diameter is in inches and a port's size in mm. A tube that pipeRow doesn't find
  // gives a size of 0 instead of an error.
  return { name, kind: 'pipe', system: liquid ? 'refl' : 'refg', direction, shape: 'round', size: (pipeRow('acr', 'ACR', tube)?.od ?? 0) * 25.4, nominal: tube, at, axis };
}

/// Liquid comes in and gas goes out while a unit cools; water drips away.
const indoorPorts = (values: Values, at: Vector, step: Vector, axis: Vector, drain: Vector): EquipmentPort[] => [
  refPort(values, 'ref-liquid', 'in', at, axis),
  refPort(values, 'ref-gas', 'out', add(at, step), axis),
  pipePort('drain', 'cond', 'out', str(values, 'drain'), drain, axis),
];

const wall: Kind = {
  fields: [['length', 'len', 850], ['depth', 'len', 210], ['height', 'len', 300], ...lines(3.5), DRAIN],
  cls: UNIT('SPLITSYSTEM'),
  build(values) {
    const [L, D, H] = ['length', 'depth', 'height'].map((key) => num(values, key));
    // The least depth leaves room for the three connections in a row: at 180 mm the drain, 140 mm
    // from the rear, is still 40 mm short of the front.
    fits(D >= 180 && H >= 150 && L >= 400);
    const x = L / 2 + 75;
    // Measured from the rear, liquid sits at 40 mm, gas at 90 and the drain at 140. The drain is
    // lower than the tubes, at 35 mm against 60.
    const ports = indoorPorts(values, [x, -D / 2 + 40, 60], [0, 50, 0], X, [x, -D / 2 + 140, 35]);
    return {
      w: L + 75, d: D, h: H,
      solids: [box(-L / 2, -D / 2, 0, L / 2, D / 2, H), box(-L / 2 + 20, D / 2 - 10, 20, L / 2 - 20, D / 2, 90), ...stubs(ports)],
      plan: [rect(-L / 2, -D / 2, L / 2, D / 2), line([-L / 2 + 20, D / 2 - 30], [L / 2 - 20, D / 2 - 30])],
      ports,
    };
  },
};

const cassette: Kind = {
  fields: [['panel', 'len', 950], ['body', 'len', 840], ['height', 'len', 250], ...lines(7), DRAIN],
  cls: UNIT('SPLITSYSTEM'),
  build(values) {
    const [P, B, H] = ['panel', 'body', 'height'].map((key) => num(values, key));
    // The panel has to cover the body that it hides. The least height keeps the tubes, 70 mm under
    // the top, at 80 mm or more and so above the 30 mm panel.
    fits(B <= P && H >= 150 && B >= 500);
    const x = B / 2 + 75;
    const ports = indoorPorts(values, [x, -B / 4, H - 70], [0, 60, 0], X, [x, B / 4, H - 50]);
    return {
      w: P, d: P, h: H, hangs: true,
      solids: [box(-P / 2, -P / 2, 0, P / 2, P / 2, 30), box(-B / 2, -B / 2, 30, B / 2, B / 2, H), ...stubs(ports)],
      plan: [rect(-P / 2, -P / 2, P / 2, P / 2), rect(-0.3 * P, -0.3 * P, 0.3 * P, 0.3 * P)],
      ports,
    };
  },
};

const ducted: Kind = {
  fields: [['length', 'len', 700], ['width', 'len', 1000], ['height', 'len', 300], ['supplyW', 'len', 800], ['supplyH', 'len', 200], ['returnW', 'len', 800], ['returnH', 'len', 200], ...lines(10), DRAIN],
  cls: UNIT('SPLITSYSTEM'),
  build(values) {
    const [L, W, H, sw, sh, rw, rh] = ['length', 'width', 'height', 'supplyW', 'supplyH', 'returnW', 'returnH'].map((key) => num(values, key));
    fits(Math.max(sw, rw) <= W + 200 && Math.max(sh, rh) + 40 <= H && L >= 500);
    const z = H / 2;
    // Ducts take the two ends and the pipes one long side, so the step from liquid to gas runs
    // along x here. The least length of 500 mm keeps the gas line, at L / 4 + 70 = 195 mm, within
    // the half length of 250.
    const ports = [
      ductPort('supply', 'supply', 'out', [L / 2 + 50, 0, z], X, sw, sh),
      ductPort('return', 'return', 'in', [-L / 2 - 50, 0, z], back(X), rw, rh),
      ...indoorPorts(values, [L / 4, -W / 2 - 75, 80], [70, 0, 0], back(Y), [-L / 4, -W / 2 - 75, 40]),
    ];
    return {
      w: L + 100, d: W, h: H, hangs: true,
      solids: [box(-L / 2, -W / 2, 0, L / 2, W / 2, H), box(L / 2, -sw / 2, z - sh / 2, L / 2 + 50, sw / 2, z + sh / 2), box(-L / 2 - 50, -rw / 2, z - rh / 2, -L / 2, rw / 2, z + rh / 2), ...stubs(ports)],
      plan: [rect(-L / 2, -W / 2, L / 2, W / 2)],
      ports,
    };
  },
};

const outdoor: Kind = {
  fields: [['width', 'len', 850], ['depth', 'len', 320], ['height', 'len', 700], ...lines(3.5)],
  cls: UNIT('SPLITSYSTEM'),
  build(values) {
    const [W, D, H] = ['width', 'depth', 'height'].map((key) => num(values, key));
    fits(W >= 400 && D >= 200 && H >= 300);
    const r = 0.35 * Math.min(H, W);
    // Directions mirror those of indoorPorts: liquid that leaves here enters the indoor unit, and
    // gas comes back.
    const ports = [refPort(values, 'ref-liquid', 'out', [W / 2 + 75, D / 4, 100], X), refPort(values, 'ref-gas', 'in', [W / 2 + 75, D / 4, 180], X)];
    return {
      w: W + 75, d: D + 20, h: H,
      solids: [box(-W / 2, -D / 2, 0, W / 2, D / 2, H), cyl([-W / 6, -D / 2, H / 2], [-W / 6, -D / 2 - 20, H / 2], r), ...stubs(ports)],
      plan: [rect(-W / 2, -D / 2, W / 2, D / 2), line([-W / 6 - r, -D / 2 - 20], [-W / 6 + r, -D / 2 - 20])],
      ports,
    };
  },
};

/**
 * The default capacity falls right on a limit of TYPICAL, and tubesFor counts a limit as within
 * its row: 28 kW gives 3/8 and 7/8.
 */
const vrf: Kind = {
  fields: [['width', 'len', 930], ['depth', 'len', 770], ['height', 'len', 1680], ['mode', ['heatpump', 'heatrecovery'], 'heatpump'], ...lines(28)],
  cls: UNIT('NOTDEFINED'),
  build(values) {
    const [W, D, H] = ['width', 'depth', 'height'].map((key) => num(values, key));
    fits(W >= 600 && D >= 400 && H >= 800);
    const r = 0.4 * Math.min(W, D);
    // 75 mm before the front face, the length of the stubs that lead back to it.
    const front = (x: number): Vector => [x, -D / 2 - 75, 200];
    // Heat recovery adds a third line, high-pressure gas, on the other side of the liquid line.
    // The lines stand 120 mm apart: at a width of 930 mm they are at 112.5, 232.5 and 352.5. The
    // least width of 600 mm keeps the outermost at 270, inside the half width of 300.
    const ports = [
      refPort(values, 'ref-liquid', 'out', front(W / 4), back(Y)),
      refPort(values, 'ref-gas', 'in', front(W / 4 + 120), back(Y)),
      ...(values.mode === 'heatrecovery' ? [refPort(values, 'ref-hpgas', 'out', front(W / 4 - 120), back(Y))] : []),
    ];
    return { w: W, d: D + 75, h: H + 80, solids: [box(-W / 2, -D / 2, 0, W / 2, D / 2, H), cyl([0, 0, H], [0, 0, H + 80], r), ...stubs(ports)], plan: [rect(-W / 2, -D / 2, W / 2, D / 2), circle(0, 0, r)], ports };
  },
};

addKinds({ 'split-wall': wall, 'split-cassette': cassette, 'split-ducted': ducted, 'split-outdoor': outdoor, 'vrf-outdoor': vrf });

