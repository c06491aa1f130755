/// Chillers and heat pumps: sized by their capacity, with what schedules ask of them in a property set.

import type { Vector } from '../../../base/plane-frame';
import type { Row } from '../../write/line-writer';
import { back, box, circle, cyl, pipePort, rect, stubs, X, type EquipmentPort } from '../equipment/built';
import { addKinds, num, str, type Field, type IfcNames, type Kind, type Values } from '../equipment/kinds';

/**
 * Describes water chillers and heat pumps whose casing, ports and property set all follow from a
 * capacity in kW. A kind's build turns the values into solids, a plan and pipe ports, while its
 * psets function writes the figures that plantInfo derives from the same values. PLANT holds the
 * yields behind those figures, so its keys have to agree with the names given to psets and
 * addKinds. The kinds are registered when the module loads.
 */
const PLANT_PSET = 'Orvane_PlantEquipment';
const SUPPLY = ['230V', '400V'];

/// Usual yields: heat or cold for each unit of electricity; °C between flow and return.
const PLANT: Record<string, { mode: 'cooling' | 'heating'; cop: number; spread: number }> = {
  'chiller-air': { mode: 'cooling', cop: 3.1, spread: 6 },
  'chiller-water': { mode: 'cooling', cop: 5.2, spread: 6 },
  'heatpump-aw': { mode: 'heating', cop: 3.5, spread: 5 },
};
const HEAT = 4.187; // kJ/(kg K), of water

/// The room that service and air need round a machine, mm.
export function clearancesOf(kind: string, values: Values): { sides: number; ends: number; top: number } {
  if (kind === 'chiller-air') return { sides: 1500, ends: 1500, top: 3000 }; // free air in, nothing over the fans
  // Pulling a tube takes as much room as the machine is long. A length that is missing, zero or no
  // number counts as 3000 mm, the default of the field.
  if (kind === 'chiller-water') return { sides: 1000, ends: Math.round(Number(values.length) || 3000), top: 1000 }; // its tubes are pulled out at one end
  return { sides: 600, ends: 1000, top: 1500 };
}

export interface PlantInfo {
  kind: string;
  mode: string;
  kw: number;
  basis: 'Heating' | 'Cooling';
  supply: string;
  inputKw: number;
  flowLps: number;
  clear: ReturnType<typeof clearancesOf>;
}

export function plantInfo(kind: string, values: Values): PlantInfo | null {
  // An own-key test keeps inherited names such as "toString" from passing as a kind; what PLANT
  // doesn't list gives null.
  if (!Object.hasOwn(PLANT, kind)) return null;
  const { mode, cop, spread } = PLANT[kind];
  const kw = Number(values.capacity);
  // For an air-cooled chiller of 150 kW the input is 150 / 3.1 = 48.4 kW, and the flow is 150 /
  // 4.187 / 6 = 5.97 l/s, taking a litre of water as one kilogram.
  return {
    kind, mode, kw, basis: mode === 'heating' ? 'Heating' : 'Cooling', supply: str(values, 'supply'),
    inputKw: Math.round((kw / cop) * 10) / 10, flowLps: Math.round((kw / HEAT / spread) * 100) / 100, clear: clearancesOf(kind, values),
  };
}

const psets = (kind: string): Kind['psets'] => (values, w) => {
  // The assertion holds as long as psets is called with a key of PLANT; with another name
  // plantInfo returns null and this line throws.
  const { kw, basis, supply, inputKw, flowLps, clear } = plantInfo(kind, values)!;
  const length = (name: string, mm: number): Row => [name, 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(mm))];
  return [[PLANT_PSET, [
    ['CapacityKw', 'IFCREAL', kw], ['Basis', 'IFCLABEL', basis], ['Supply', 'IFCLABEL', supply], ['InputKw', 'IFCREAL', inputKw], ['FlowLps', 'IFCREAL', flowLps],
    length('ClearSides', clear.sides), length('ClearEnds', clear.ends), length('ClearTop', clear.top),
  ]]];
};

/// The pipe that carries the water of a capacity at about 1.5 m/s.
const SIZES: [kw: number, size: string][] = [[15, '1'], [25, '1-1/4'], [40, '1-1/2'], [80, '2'], [130, '2-1/2'], [220, '3'], [420, '4'], [1000, '6'], [2000, '8']];
/**
 * The first limit that reaches the capacity wins, so SIZES must stay in ascending order. 150 kW
 * passes 130 and stops at 220, which gives a 3 inch pipe; above 2000 kW it is 10 inch.
 */
const sizeFor = (kw: number) => SIZES.find(([most]) => kw <= most)?.[1] ?? '10';

/**
 * Both pipes carry the same water and so share a size, with the return 350 mm above the supply.
 * The prefix keeps port names unique on a machine that has two pairs.
 */
const pair = (system: string, kw: number, at: Vector, axis: Vector, name = ''): EquipmentPort[] => [
  pipePort(`${name}supply`, system, 'out', sizeFor(kw), at, axis),
  pipePort(`${name}return`, system, 'in', sizeFor(kw), [at[0], at[1], at[2] + 350], axis),
];

const fields = (kw: number, ...more: Field[]): Field[] => [['capacity', 'kw', kw], ['supply', SUPPLY, '400V'], ...more];

const airChiller: Kind = {
  fields: fields(150),
  cls: ['IFCCHILLER', 'IFCCHILLERTYPE', 'AIRCOOLED', 'IFCENERGYCONVERSIONDEVICE', 'IFCCHILLERTYPE', 'AIRCOOLED'] satisfies IfcNames,
  psets: psets('chiller-air'),
  build(values) {
    const kw = num(values, 'capacity');
    // Fans stand in two rows, with one place along the machine for every 80 kW begun and at least
    // one. 150 kW gives 2 places, so 4 fans and a casing of 1200 * 2 + 600 = 3000 mm.
    const fans = Math.max(1, Math.ceil(kw / 80));
    const [L, W, H] = [1200 * fans + 600, 2200, 2300];
    // The ports lie 75 mm off the casing because stubs draws pipes of that length back from them;
    // w grows by the same 75.
    const ports = pair('chw', kw, [-L / 2 - 75, 0, 400], back(X));
    return {
      w: L + 75, d: W, h: H + 100, ports,
      solids: [box(-L / 2, -W / 2, 0, L / 2, W / 2, H), ...Array.from({ length: fans }, (_, i) => [-1, 1].map((side) => cyl([-L / 2 + 900 + 1200 * i, (side * W) / 4, H], [-L / 2 + 900 + 1200 * i, (side * W) / 4, H + 100], 420))).flat(), ...stubs(ports)],
      plan: [rect(-L / 2, -W / 2, L / 2, W / 2), ...Array.from({ length: fans }, (_, i) => [-1, 1].map((side) => circle(-L / 2 + 900 + 1200 * i, (side * W) / 4, 420))).flat()],
    };
  },
};

const waterChiller: Kind = {
  fields: fields(400, ['length', 'len', 3000]),
  cls: ['IFCCHILLER', 'IFCCHILLERTYPE', 'WATERCOOLED', 'IFCENERGYCONVERSIONDEVICE', 'IFCCHILLERTYPE', 'WATERCOOLED'],
  psets: psets('chiller-water'),
  build(values) {
    const [kw, L] = [num(values, 'capacity'), num(values, 'length')];
    // The radius of both vessels grows with capacity up to 500 mm, which is reached at 1280 kW;
    // 400 kW gives 280 mm.
    const r = Math.min(500, 180 + kw / 4);
    // The condenser side also carries off the heat of the compressor's work, taken here as a fifth
    // more. At 400 kW it is sized for 480 kW and gets 6 inch pipes, where the chilled water has 4
    // inch.
    const ports = [...pair('chw', kw, [-L / 2 - 75, -r - 50, 300], back(X)), ...pair('cond', kw * 1.2, [-L / 2 - 75, r + 50, 300], back(X), 'condenser-')];
    return {
      w: L + 75, d: 4 * r + 100, h: 4 * r,
      solids: [-1, 1].map((side) => cyl([-L / 2, side * (r + 50), r + 100], [L / 2, side * (r + 50), r + 100], r)).concat(box(-L / 4, -r, 2 * r, L / 4, r, 4 * r), stubs(ports)),
      plan: [rect(-L / 2, -2 * r - 50, L / 2, 2 * r + 50)],
      ports,
    };
  },
};

const heatPump: Kind = {
  fields: fields(12),
  cls: ['IFCUNITARYEQUIPMENT', 'IFCUNITARYEQUIPMENTTYPE', 'NOTDEFINED', 'IFCENERGYCONVERSIONDEVICE', 'IFCUNITARYEQUIPMENTTYPE', 'NOTDEFINED'],
  psets: psets('heatpump-aw'),
  build(values) {
    const kw = num(values, 'capacity');
    // Up to 20 kW the casing has one fixed size. Above that its width grows by 20 mm for each kW
    // and stops growing at 100 kW: 50 kW gives 2500 mm, and 3500 mm is the widest.
    const [W, D, H] = kw <= 20 ? [1100, 450, 900] : [1500 + 20 * Math.min(100, kw), 1000, 1700];
    const ports = pair('hhw', kw, [W / 2 + 75, 0, 150], X);
    return { w: W + 75, d: D + 20, h: H, solids: [box(-W / 2, -D / 2, 0, W / 2, D / 2, H), cyl([-W / 8, -D / 2, H / 2], [-W / 8, -D / 2 - 20, H / 2], 0.38 * Math.min(W, H)), ...stubs(ports)], plan: [rect(-W / 2, -D / 2, W / 2, D / 2)], ports };
  },
};

addKinds({ 'chiller-air': airChiller, 'chiller-water': waterChiller, 'heatpump-aw': heatPump });
