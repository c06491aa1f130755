/// What routing a dense two-layer board of 100 parts and 300 connections takes, against the minute a person will wait,
/// and how the work of pours and checks grows with the board.

import { randomFrom } from '../base/random';
import { Board, drc, fillPours, footprint, place, route } from '../engines/pcb';

const MINUTE = 60_000; // ms

export default function boards(): Record<string, number> {
  const board = crowded(1);
  const [placing] = timed(() => place(board));
  const [routing, { routed, failed }] = timed(() => route(board));
  const broken = drc(board).problems.filter(({ id }) => id !== 'pcb:drc.open' && id !== 'pcb:drc.courtyard').length;
  const [small, large] = [poured(200), poured(800)].map((each) => Math.min(...[0, 1, 2].map(() => timed(() => fillPours(each))[0])));
  return {
    'placing 100 parts, against a minute': placing / MINUTE,
    'routing 300 connections, against a minute': routing / MINUTE,
    'nets neither routed nor reported, of all': (board.nets.size - routed.length - failed.length) / board.nets.size,
    'nets reported as open, of all': failed.length / board.nets.size,
    'rule errors among the tracks': broken,
    'filling a zone around 800 pads, against 200': large / small,
  };
}

function timed<T>(work: () => T): [ms: number, result: T] {
  const start = performance.now();
  const result = work();
  return [performance.now() - start, result];
}

/// Chips, connectors and small parts on 100 by 80 mm, most of them wired to a few neighbours.
function crowded(seed: number): Board {
  const random = randomFrom(seed);
  const pick = (count: number) => Math.floor(random() * count);
  const kinds = [['QFP-32', 4], ['SOIC-16', 12], ['SOIC-8', 10], ['HDR-1x6', 4], ['R0805', 35], ['C0805', 35]] as const;
  const names = kinds.flatMap(([name, count]) => Array<string>(count).fill(name));
  const free = names.map((name) => footprint(name)!.pads.map(({ num }) => num));
  const nets = names.map((): Record<string, string> => ({}));
  const join = (part: number, net: string) => {
    nets[part][free[part].splice(pick(free[part].length), 1)[0]] = net;
  };
  let connections = -2;
  for (const supply of ['GND', 'VCC']) {
    names.forEach((name, i) => {
      if (free[i].length <= 2 && !(supply === 'GND' && name === 'C0805')) return;
      join(i, supply);
      connections++;
    });
  }
  const spot = names.map(() => random()); // parts near each other on this line are wired together
  for (; connections < 300; connections++) {
    const open = names.flatMap((_, i) => (free[i].length ? [i] : []));
    const from = open[pick(open.length)];
    const near = open.filter((i) => i !== from).sort((a, b) => Math.abs(spot[a] - spot[from]) - Math.abs(spot[b] - spot[from]));
    for (const part of [from, near[Math.floor(random() ** 2 * Math.min(12, near.length))]]) join(part, `N${connections}`);
  }
  const board = new Board({ outline: [[0, 0], [100, 0], [100, 80], [0, 80]] });
  names.forEach((name, i) => board.addPart(`P${i + 1}`, footprint(name)!, { padNets: nets[i] }));
  return board;
}

/// A zone around pads of other nets, on a board that grows with their number.
function poured(count: number): Board {
  const side = Math.ceil(Math.sqrt(count)) * 3 + 3;
  const board = new Board({ outline: [[0, 0], [side, 0], [side, side], [0, side]] });
  for (let i = 0; i < count; i++) {
    const columns = Math.ceil(Math.sqrt(count));
    board.addVia(`N${i}`, 3 + (i % columns) * 3, 3 + Math.floor(i / columns) * 3, 0.8, 1.6);
  }
  board.zones.push({ net: 'GND', layer: 'F.Cu', poly: board.outline, clearance: 0.2 });
  return board;
}
