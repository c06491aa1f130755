/// Pipes and ducts of the model handed to the calculations, with what stands at their ends.

import { checkDucts, checkGas, checkPipes, FIXTURES, lengthOf, MM, smoothness, type AirPiece, type DemandCurve, type DuctResult, type GasKind, type GasPiece, type GasResult, type PipeResult, type WaterPiece } from '../../../engines/flow';
import type { ModelWriter } from '../../write/writer';
import { setRunSizes, type SizeChange } from '../runs/run-ops';
import { pipeForFlow, pipeRows } from '../runs/run';
import { DUCT_SYSTEMS } from '../runs/systems';
import { readLoads } from './loads';
import { readNetwork, sourcesOf, type NetEnd, type Network } from './network-in-model';

/// What goes round in a circuit: there heights don't count.
const CLOSED = ['hhw', 'chw', 'cond', 'hwr'];

/**
 * The outcome of a calculation that could run. The source is the end it started from, and sources
 * are those that could be chosen instead. Proposals are only suggestions until they go through
 * applyProposals.
 */
export interface CheckOf<R> {
  ok: true;
  network: Network;
  source: NetEnd;
  sources: NetEnd[];
  res: R;
  assumed: string[]; // keys of ends whose load nobody has said
  proposals: SizeChange[];
}
/**
 * Test ok first: a failure carries just the key of the text that says why.
 */
export type Checked<R> = CheckOf<R> | { ok: false; key: string };

export interface PipeOptions {
  vmax: number; // m/s
  availKpa: number;
  minKpa: number;
}

/**
 * An empty name also falls back to the label of the run's section.
 */
export const labelOf = ({ connection, run }: NetEnd): string => connection?.name || run.sec.label;

/**
 * An end with a fixture is a load whatever its direction; an open end, with no connection, is not.
 */
const isLoad = ({ connection }: NetEnd) => !!connection && (connection.direction === 'in' || !!connection.fixture);

/// Where a network is fed, from the source that was chosen or the first.
function beginning(network: Network, source: string): { ok: true; sources: NetEnd[]; from: NetEnd } | { ok: false; key: string } {
  if (!network.runs.length) return { ok: false, key: 'mepc.none' };
  const sources = sourcesOf(network);
  // A chosen key that is no longer among the sources quietly gives way to the first one.
  const from = sources.find(({ key }) => key === source) ?? sources[0];
  return from ? { ok: true, sources, from } : { ok: false, key: 'mepc.nosource' };
}

/**
 * Reads the network, finds its source, turns the other fed ends into loads and hands all to
 * checkPipes. Flows go in as m³/s and bores as m. The model is not changed.
 */
export function calcPipes(w: ModelWriter, { system, source = '', curve, opts }: { system: string; source?: string; curve?: DemandCurve; opts: PipeOptions }): Checked<PipeResult> {
  const network = readNetwork(w, 'pipe', system);
  const begun = beginning(network, source);
  if (!begun.ok) return begun;
  const { sources, from } = begun;
  const assumed: string[] = [];
  const loads = network.ends.filter((end) => end !== from && isLoad(end)).map((end) => {
    const { owner, fixture } = end.connection!;
    const own = readLoads(w, owner);
    const usual = fixture && Object.hasOwn(FIXTURES, fixture) ? FIXTURES[fixture][system === 'hw' ? 'wsfuHot' : 'wsfu'] : 0;
    // Units said on the element win. A stated flow then stands alone, without the fixture's usual
    // units, so that demand isn't counted twice: 0.3 L/s gives 0 units and 0.0003 m³/s. The usual
    // units serve only when neither is said.
    const units = own.fixtureUnits ?? (own.flowLps === undefined ? usual : 0);
    // The fixture's usual units count as known; only an end left with neither flow nor units is
    // reported, and it takes part with zero.
    if (own.flowLps === undefined && !units) assumed.push(end.key);
    return { key: end.key, label: labelOf(end), node: end.node, units, flow: (own.flowLps ?? 0) * 1e-3 };
  });
  if (!loads.length) return { ok: false, key: 'mepc.noloads' };
  const pieces = network.pieces.map((piece): WaterPiece & { run: typeof piece.run } => ({ ...piece, bore: (piece.run.sec.id ?? piece.run.sec.w) / 1000, C: smoothness(piece.run.run.mat) }));
  const res = checkPipes(pieces, { root: from.node, loads, curve, closed: CLOSED.includes(system), ...opts });
  return { ok: true, network, source: from, sources, res, assumed, proposals: pipeProposals(network, res, opts.vmax) };
}

/// The sizes that keep pipes within the speed.
function pipeProposals({ runs }: Network, { segs }: PipeResult, vmax: number): SizeChange[] {
  return runs.flatMap(({ run }): SizeChange[] => {
    // Segment ids begin with the guid of their run, up to the colon.
    const own = segs.filter(({ id }) => id.split(':')[0] === run.guid);
    if (!own.some(({ fast }) => fast)) return [];
    // A run has one size, so its largest segment flow decides, turned from m³/s to L/s: 0.0012
    // becomes 1.2.
    const found = pipeForFlow(run.mat, run.cls, Math.max(...own.map(({ flow }) => flow)) * 1000, vmax, 'mm');
    return found && found.size !== run.size ? [{ guid: run.guid, size: found.size }] : [];
  });
}

export interface GasOptions {
  gas: GasKind;
  supplyKpa: number;
  minKpa: number; // at appliances that don't say
}

const USUAL_INPUT = 24; // kW of an appliance that doesn't say

/**
 * Checks the gas network as it is, then tries larger pipes on paper to find proposals. The result
 * returned is that of the present sizes.
 */
export function calcGas(w: ModelWriter, { source = '', opts }: { source?: string; opts: GasOptions }): Checked<GasResult> {
  const network = readNetwork(w, 'pipe', 'gas');
  const begun = beginning(network, source);
  if (!begun.ok) return begun;
  const { sources, from } = begun;
  const assumed: string[] = [];
  const loads = network.ends.filter((end) => end !== from && isLoad(end)).map((end) => {
    const own = readLoads(w, end.connection!.owner);
    // Zero counts as not said, here and for the least inlet pressure below.
    if (!own.gasInputKw) assumed.push(end.key);
    return { key: end.key, label: labelOf(end), node: end.node, kw: own.gasInputKw || USUAL_INPUT, minKpa: own.minInletKpa || opts.minKpa };
  });
  if (!loads.length) return { ok: false, key: 'mepc.nogas' };
  // A delivery pressure said on the source goes before the one in the options.
  const supplyKpa = (from.connection && readLoads(w, from.connection.owner).deliveryKpa) || opts.supplyKpa;
  // Bores in m by run. Every check reads this map anew, so changing an entry is all it takes to
  // try a larger pipe.
  const bores = new Map(network.runs.map(({ run, sec }) => [run.guid, (sec.id ?? sec.w) / 1000]));
  const check = () =>
    checkGas(
      network.pieces.map((piece): GasPiece => {
        const { run, from: begin, verts } = piece;
        const end = begin + lengthOf(verts) * 1000;
        // The range is half open, so a regulator on a joint falls to the later piece alone: with
        // pieces 0–4000 and 4000–10000 mm, one at 4000 lies at 0 in the second.
        return { ...piece, bore: bores.get(run.run.guid)!, regulators: run.run.valves.filter(({ kind, s, kpa }) => kind === 'regulator' && kpa && s >= begin && s < end).map(({ s, kpa }) => ({ at: s - begin, kpa: kpa! })) };
      }),
      { root: from.node, loads, supplyKpa, gas: opts.gas },
    );
  const res = check();
  // the run that loses most gets its next size until every appliance has enough
  const sizes = new Map<string, string>();
  // Appliances that aren't reached don't keep this going, as no size would help them. The 100
  // steps bound the search.
  for (let now = res, steps = 0; steps < 100 && now.loads.some(({ short, reached }) => short && reached); steps++, now = check()) {
    const lost = new Map<string, number>();
    for (const { id, from: a, to } of now.segs) lost.set(id.split(':')[0], (lost.get(id.split(':')[0]) ?? 0) + a - to);
    const bigger = network.runs.flatMap(({ run }) => {
      // Takes the first row with a larger bore, so rows must rise in size. The margin of 1e-6 m
      // keeps rounding from offering the present size again.
      const next = pipeRows(run.mat, run.cls).map((row) => ({ size: row.size, bore: (row.id * MM) / 1000 })).find(({ bore }) => bore > bores.get(run.guid)! + 1e-6);
      return next ? [{ run, next, lost: lost.get(run.guid) ?? 0 }] : [];
    }).sort((a, b) => b.lost - a.lost)[0];
    // Ends when no run has a larger size left or the best candidate loses nothing. Sizes found so
    // far are still proposed, though some appliance may remain short.
    if (!bigger?.lost) break;
    bores.set(bigger.run.guid, bigger.next.bore);
    sizes.set(bigger.run.guid, bigger.next.size);
  }
  return { ok: true, network, source: from, sources, res, assumed, proposals: [...sizes].map(([guid, size]) => ({ guid, size })) };
}

export interface DuctOptions {
  rate: number; // Pa/m
  vmax: number; // m/s
  equipDp: number; // Pa
}

const NECK_SPEED = 2.5; // m/s in a diffuser's neck, where nobody said how much air it gives

/**
 * Works as calcPipes does, but the side that counts as the source depends on the system, and flows
 * stay in L/s.
 */
export function calcDucts(w: ModelWriter, { system, source = '', opts }: { system: string; source?: string; opts: DuctOptions }): Checked<DuctResult> {
  const network = readNetwork(w, 'duct', system);
  if (!network.runs.length) return { ok: false, key: 'mepc.none' };
  // supply air leaves its fan, all other air goes to one
  const towards = system === 'supply' && Object.hasOwn(DUCT_SYSTEMS, system) ? 'out' : 'in';
  // Connections that don't face the way of a source are terminals; open ends are neither.
  const isTerminal = ({ connection }: NetEnd) => !!connection && connection.direction !== towards;
  const sources = sourcesOf(network, towards);
  const from = sources.find(({ key }) => key === source) ?? sources[0];
  if (!from) return { ok: false, key: 'mepc.nosource' };
  const assumed: string[] = [];
  const terminals = network.ends.filter((end) => end !== from && isTerminal(end)).map((end) => {
    const { airflowLps } = readLoads(w, end.connection!.owner);
    const { w: wide, h, round } = end.run.sec;
    if (airflowLps === undefined) assumed.push(end.key);
    // From mm² to m². A round neck of 200 mm has 0.0314 m², which at 2.5 m/s gives 79 L/s.
    const area = (round ? (Math.PI * wide ** 2) / 4 : wide * h) * 1e-6;
    return { key: end.key, label: labelOf(end), node: end.node, flow: airflowLps ?? Math.round(area * NECK_SPEED * 1000) };
  });
  if (!terminals.length) return { ok: false, key: 'mepc.noterminals' };
  const pieces = network.pieces.map((piece): AirPiece => {
    const { shape, w: wide, h, flex } = piece.run.sec;
    return { ...piece, shape, w: wide, h, flex: !!flex };
  });
  const res = checkDucts(pieces, { root: from.node, terminals, ...opts });
  const proposals = network.runs.flatMap(({ run }): SizeChange[] => {
    const sizes = res.segs.filter(({ id, size }) => id.split(':')[0] === run.guid && size).map(({ size }) => size!);
    // One section must serve the whole run, so the segment that needs the largest area decides.
    const [most] = sizes.sort((a, b) => b.w * b.h - a.w * a.h);
    // Proposed when either side must grow, even if the other shrinks: 300 × 300 is offered for a
    // run of 400 × 200.
    return most && (most.w > run.w || most.h > run.h) ? [{ guid: run.guid, w: most.w, h: most.h }] : [];
  });
  return { ok: true, network, source: from, sources, res, assumed, proposals };
}

/**
 * Takes proposals of all three calculations: pipes and gas carry a named size, ducts a width and
 * height.
 */
export const applyProposals = (proposals: readonly SizeChange[]) => setRunSizes(proposals);
