/// A circuit sheet as a board netlist. The symbols of chips carry no supply pins, so a rule puts their supply pads
/// on the sheet's supply nets; it never makes up a net.

import { footprint } from '../board/footprints';
import type { Netlist, NetlistPart } from './netlist';

export interface CircuitSymbol {
  id: string;
  tag: string;
  type: string; // "R", "OPAMP", ...
  pins: readonly { id: string }[];
  attrs: Readonly<Record<string, unknown>>;
}

export interface CircuitNetlist {
  netlist: Netlist;
  placeholders: string[]; // tags of parts whose footprint only stands in for a real one
  unconnected: string[]; // pins that share their net with no other pin
  supply: { open: string[]; unknown: string[] }; // supply pads on no net; chips whose supply pads are not known
  packages: Record<string, string>; // the package that a person picked, by tag
  left: string[]; // tags of symbols that are no parts
}

/// Whole names of positive supply nets: VCC, VDD, V+, VPLUS, +5V, +3V3, +3.3V.
export const POSITIVE_SUPPLY = /^(?:VCC|VDD|V\+|VPLUS|\+\d+(?:\.\d+)?V\d*)$/i;
const NEGATIVE_SUPPLY = /^(?:VEE|V-|VMINUS|-\d+(?:\.\d+)?V\d*)$/i;
const GROUND = /^(?:GND|0)$/i;

interface Package {
  footprint: string;
  pads: Record<string, string>; // pad number by the symbol's pin id
  supply?: { plus: string; ground?: string; minus?: string };
  standIn?: true;
}

const two = (name: string, a: string, b: string, standIn?: true): Package => ({ footprint: name, pads: { [a]: '1', [b]: '2' }, ...(standIn && { standIn }) });
const gate = (pads: Record<string, string>): Package => ({ footprint: 'SOIC-14', pads, supply: { plus: '14', ground: '7' } });
const twoInputs = gate({ a: '1', b: '2', out: '3', y: '3' });

const PACKAGES: Record<string, Package> = {
  R: two('R0805', 'a', 'b'),
  C: two('C0805', 'a', 'b'),
  L: two('L1210', 'a', 'b', true),
  D: two('SOD-123', 'k', 'a'),
  LED: two('LED0805', 'k', 'a'),
  ZENER: two('SOD-123', 'k', 'a'),
  NPN: { footprint: 'SOT-23', pads: { b: '1', e: '2', c: '3' } },
  PNP: { footprint: 'SOT-23', pads: { b: '1', e: '2', c: '3' } },
  NMOS: { footprint: 'SOT-23', pads: { g: '1', s: '2', d: '3' } },
  PMOS: { footprint: 'SOT-23', pads: { g: '1', s: '2', d: '3' } },
  OPAMP: { footprint: 'SOIC-8', pads: { n: '2', p: '3', out: '6' }, supply: { plus: '7', minus: '4' } },
  AND: twoInputs,
  NAND: twoInputs,
  OR: twoInputs,
  XOR: twoInputs,
  NOR: gate({ out: '1', y: '1', a: '2', b: '3' }),
  NOT: gate({ a: '1', in: '1', out: '2', y: '2' }),
  BAT: two('HDR-1x2', 'p', 'n', true),
  SW: two('HDR-1x2', 'a', 'b', true),
  PUSH: two('HDR-1x2', 'a', 'b', true),
  LAMP: two('HDR-1x2', 'a', 'b', true),
  FUSE: two('F1206', 'a', 'b', true),
  BUZZER: two('HDR-1x2', 'p', 'n', true),
};

/// Symbols that drive, measure or mark the circuit but are not soldered.
const NO_PARTS = new Set(['V', 'VAC', 'VPULSE', 'I', 'IAC', 'IPULSE', 'GND', 'SCOPE', 'PLOT', 'JUNCTION', 'LSW', 'CLOCK', 'LABEL', 'PROBE']);
/// Chips with supply pads that differ from maker to maker.
const UNKNOWN_SUPPLY = /^(?:DFF|JKFF|TFF|SRFF|FLIPFLOP|COUNTER|DISPLAY|SEG7|SHIFT)/;

/// `nodeOf` gives the circuit node of a pin reference: the symbol's id, a point and the pin's id.
export function toNetlist(name: string, symbols: readonly CircuitSymbol[], nodeOf: ReadonlyMap<string, string> | Readonly<Record<string, string>>): CircuitNetlist {
  const nodeAt = (pin: string): string => String((nodeOf instanceof Map ? nodeOf.get(pin) : (nodeOf as Record<string, string>)[pin]) ?? '');
  const nets = new Map<string, string[]>();
  const parts: NetlistPart[] = [];
  const result: Omit<CircuitNetlist, 'netlist'> = { placeholders: [], unconnected: [], supply: { open: [], unknown: [] }, packages: {}, left: [] };
  const join = (net: string, pin: string) => nets.set(net, [...(nets.get(net) ?? []), pin]);
  const chips: { tag: string; supply: NonNullable<Package['supply']> }[] = [];

  const taken = new Set<string>();
  for (const symbol of symbols) {
    const nodes = symbol.pins.map(({ id }) => nodeAt(`${symbol.id}.${id}`));
    for (const node of nodes) if (node && !nets.has(node)) nets.set(node, []);
    if (NO_PARTS.has(symbol.type)) {
      if (symbol.tag) result.left.push(symbol.tag);
      continue;
    }
    let ref = symbol.tag || symbol.type;
    for (let n = 2; taken.has(ref); n++) ref = `${symbol.tag || symbol.type}-${n}`;
    taken.add(ref);

    const usual = PACKAGES[symbol.type];
    const picked = text(symbol.attrs.package);
    if (picked) result.packages[ref] = picked;
    const fits = picked && footprint(picked) ? picked : '';
    const name = fits || usual?.footprint || `HDR-1x${Math.max(1, symbol.pins.length)}`;
    // another package than the usual one may have its pads in another order, except for two equal ends
    const known = usual && (!fits || fits === usual.footprint || ['R', 'C', 'L'].includes(symbol.type));
    if (!fits && (picked || !usual || usual.standIn)) result.placeholders.push(ref);
    parts.push({ ref, footprint: name, value: text(symbol.attrs.value), part: text(symbol.attrs.mpn), kind: symbol.type });

    symbol.pins.forEach(({ id }, i) => {
      if (nodes[i]) join(nodes[i], `${ref}:${(known && usual.pads[id]) || i + 1}`);
    });
    if (usual?.supply && known) chips.push({ tag: ref, supply: usual.supply });
    else if (usual?.supply || UNKNOWN_SUPPLY.test(symbol.type)) result.supply.unknown.push(ref);
  }

  const only = (rule: RegExp): string | undefined => {
    const found = [...nets.keys()].filter((net) => rule.test(net));
    return found.length === 1 ? found[0] : undefined;
  };
  const [plus, minus, ground] = [only(POSITIVE_SUPPLY), only(NEGATIVE_SUPPLY), [...nets.keys()].find((net) => GROUND.test(net))];
  for (const { tag, supply } of chips) {
    const wanted: [pad: string | undefined, net: string | undefined][] = [[supply.plus, plus], [supply.ground, ground], [supply.minus, minus ?? ground]];
    for (const [pad, net] of wanted) {
      if (pad && net) join(net, `${tag}:${pad}`);
      else if (pad) result.supply.open.push(`${tag}:${pad}`);
    }
  }

  const joined = [...nets].filter(([, pins]) => pins.length);
  result.unconnected = joined.flatMap(([, pins]) => (pins.length === 1 ? pins : []));
  return { netlist: { name, parts, nets: joined.map(([net, pins]) => ({ name: net, pins })) }, ...result };
}

const text = (value: unknown): string => (typeof value === 'string' ? value : '');
