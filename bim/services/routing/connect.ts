/// Picked equipment joined by runs: which connection is led to which, the ways between them, and the runs with their sizes.

import { ductForFlow } from '../../../engines/flow';
import type { Box3, RouteAsk, Routed, RouteEnd } from '../../../engines/route';
import { sub, type Vector } from '../../../base/plane-frame';
import { KIT_LENGTH } from '../cooling/branch-kit';
import type { Connector } from '../runs/drawn-line';
import { mepLayout } from '../runs/layout';
import { dnOf, pipeRow, pipeRows, sectionOf, type Run, type RunFields, type RunSection } from '../runs/run';
import { runDefaults } from '../runs/run-ops';
import { RUN_DEFAULTS, type RunSpec } from '../runs/store';
import { DEFAULT_CLASS, PIPE_SYSTEMS } from '../runs/systems';
import { refrigerantRuns, type RefrigerantNetwork } from './branch-kits';

export interface Job {
  source: Connector;
  ends: Connector[];
  trunk?: Vector[]; // of a run that is there: the ends branch off from it
}

export interface Piece {
  id: number;
  kind: string; // of equipment, or empty for a fixture or another program's element
  ports: Connector[]; // free ones
}

/// What others are served by, the first of these that is picked.
const SERVES = ['ahu', 'boiler', 'chiller-air', 'chiller-water', 'heatpump-aw', 'heater', 'vrf-outdoor', 'split-outdoor', 'gas-meter', 'manifold', 'fan', 'tank', 'pump', 'terminal-box', 'fancoil', 'split-ducted'];
const rank = ({ kind, ports }: Piece) => (SERVES.includes(kind) ? SERVES.indexOf(kind) : SERVES.length + (ports.length ? 0 : 1));
const OUTLET = /^(flow|return)-(\d+)$/;

const apart = (a: Connector, b: Connector) => Math.abs(a.p[0] - b.p[0]) + Math.abs(a.p[1] - b.p[1]) + Math.abs(a.p[2] - b.p[2]);

/// Leads each connection of the piece that serves to those of the others for the same system. A manifold gives every piece
/// a pair of outlets of its own; what is served by something greater is joined by its main connections. What the first one
/// doesn't carry, such as a boiler's gas, comes from the next.
export function jobsOf(pieces: readonly Piece[]): Job[] {
  const sorted = [...pieces].sort((a, b) => rank(a) - rank(b));
  const [first, ...others] = sorted;
  if (!first) return [];
  const fits = (a: Connector, b: Connector) => a.kind === b.kind && a.system === b.system && a.direction !== b.direction;
  const name = ({ end }: Connector) => end?.port ?? '';
  if (first.kind === 'manifold') {
    const pairs = [...new Set(first.ports.flatMap((port) => OUTLET.exec(name(port))?.[2] ?? []))].map((n) => first.ports.filter((port) => OUTLET.exec(name(port))?.[2] === n)).filter((pair) => pair.length === 2);
    const free = [...pairs];
    return others.flatMap((piece): Job[] => {
      const wanted = piece.ports.filter((port) => !OUTLET.test(name(port)) && first.ports.some((one) => OUTLET.test(name(one)) && fits(one, port)));
      if (!wanted.length || !free.length) return [];
      const pair = free.splice(free.indexOf([...free].sort((a, b) => apart(a[0], wanted[0]) - apart(b[0], wanted[0]))[0]), 1)[0];
      return wanted.flatMap((port): Job[] => {
        const outlet = pair.find((one) => fits(one, port));
        return outlet ? [{ source: outlet, ends: [port] }] : [];
      });
    });
  }
  const used = new Set<Connector>();
  const served = new Set<string>();
  const key = ({ kind, system }: Connector) => `${kind} ${system}`;
  return sorted.flatMap((from) => {
    // boilers beside each other don't heat each other
    const other = sorted.filter((piece) => piece !== from && piece.kind !== from.kind);
    const to = other.length ? other : sorted.filter((piece) => piece !== from);
    const jobs = from.ports.filter((source) => !served.has(key(source)) && !OUTLET.test(name(source))).flatMap((source): Job[] => {
      const ends = to.flatMap((piece) => {
        const port = piece.ports.find((one) => !used.has(one) && !OUTLET.test(name(one)) && fits(source, one));
        return port ? [port] : [];
      });
      // one meter serves all boilers, not one boiler the meter
      const alike = sorted.filter((piece) => piece !== from && other.length && piece.kind === from.kind && piece.ports.some((one) => one.direction === source.direction && key(one) === key(source)));
      if (alike.length && ends.length < 2) return [];
      for (const end of ends) used.add(end);
      return ends.length ? [{ source, ends }] : [];
    });
    for (const { source } of jobs) served.add(key(source));
    return jobs;
  });
}

/// Leads the free connections of pieces to a run that carries what they need.
export function trunkJob({ kind, system, shape, w, h, size, mat, points, id, guid }: Run, pieces: readonly Piece[]): Job[] {
  const ends = pieces.flatMap(({ ports }) => ports.filter((port) => port.kind === kind && port.system === system && !OUTLET.test(port.end?.port ?? ''))).sort((a, b) => b.size - a.size);
  if (!ends.length) return [];
  const source: Connector = { mark: [points[0][0], points[0][1]], p: points[0], axis: [1, 0, 0], kind, system, shape, size: w, h, nominal: size, mat, direction: 'out', owner: id, end: { eq: guid, port: '' }, label: '' };
  return [{ source, ends, trunk: points }];
}

export interface Rooms {
  obstacles: Box3[];
  crossable: Box3[];
  open?: Box3[]; // where pipes are in the way
  low: number;
  high: number; // mm above the storey, of what is overhead
}

type Sized = Omit<RunFields, 'points' | 'ends' | 'valves' | 'instruments' | 'instrumentsSet'>;

/// A run of a connection's own size. `over` is the room above one that faces up: where a bend of sheet metal has too
/// little of it, the duct is a flexible one.
function sizeFrom({ kind, system, nominal, size, shape, h, mat }: Connector, over = Infinity): Sized {
  const base: Sized = { ...RUN_DEFAULTS, kind, system };
  if (kind === 'duct') return { ...base, mat: '', shape: shape === 'round' ? 'round' : 'rect', w: size, h: h ?? size, flex: shape === 'round' && over < 1.5 * size + DUCT_ROOM };
  const usual = { ...base, ...runDefaults('pipe', system), slope: 0, ...(mat && { mat, cls: DEFAULT_CLASS[mat] ?? '' }) };
  const rows = pipeRows(usual.mat, usual.cls);
  const dn = pipeRow('steel', '40', nominal ?? '')?.dn ?? size;
  return { ...usual, size: (rows.find((row) => row.size === nominal) ?? rows.find((row) => dnOf(row) >= dn - 0.5) ?? rows.at(-1))?.size ?? usual.size };
}

const RATE = 0.8; // Pa/m
const [PIPE_ROOM, DUCT_ROOM] = [30, 50]; // mm of straight run beside a bend, and to what stands around

const facesUp = ({ axis }: Connector) => axis[2] > 0.9;
/// The height at which ducts to what hangs in the ceiling run, or null.
const trunkAt = ({ source, ends }: Job, high: number): number | null => (source.kind === 'duct' && ends.some(facesUp) ? high - (sectionOf(sizeFrom(source))?.h ?? 0) / 2 - DUCT_ROOM : null);
const endSize = (port: Connector, trunk: number | null): Sized => sizeFrom(port, trunk !== null && facesUp(port) ? trunk - port.p[2] : Infinity);

const bendOf = (sec: RunSection) => sec.R ?? (sec.round ? (sec.flex ? 1 : 1.5) * sec.w : Math.max(sec.w, sec.h));
const riseOf = (sec: RunSection) => sec.R ?? (sec.round ? (sec.flex ? 1 : 1.5) * sec.w : sec.h);

const OVERHEAD = 1800; // mm: pipes between pieces that hang higher run up there, too
const BELOW: Box3 = { min: [-1e9, -1e9, -1e9], max: [1e9, 1e9, OVERHEAD] };

const PAIRS: Record<string, string> = { refg: 'refl', refl: 'refg', hwr: 'hhw' };

/// What the search has to know of all jobs. The second line between the same pieces keeps to the first: refrigerant goes
/// and comes in a pair, and so does heating water.
export const asksFor = (jobs: readonly Job[], rooms: Rooms): RouteAsk[] =>
  jobs.map((job, i) => {
    const owners = ({ source, ends }: Job) => [source, ...ends].map(({ owner }) => owner).sort().join();
    const first = jobs.findIndex((other, k) => k < i && other.source.kind === 'pipe' && owners(other) === owners(job) && (other.source.system === job.source.system || PAIRS[job.source.system] === other.source.system));
    return { ...askFor(job, rooms), ...(first >= 0 && { beside: first }) };
  });

/// What the search has to know of one job.
export function askFor(job: Job, rooms: Rooms): RouteAsk {
  const { source, ends } = job;
  const trunk = trunkAt(job, rooms.high);
  const own = sectionOf(sizeFrom(source))!;
  const room = own.kind === 'pipe' ? PIPE_ROOM : DUCT_ROOM;
  const sections = new Map(ends.map((port) => [port, sectionOf(endSize(port, trunk))!]));
  const half = Math.max(...[own, ...sections.values()].map((sec) => Math.max(sec.w, sec.h))) / 2;
  const end = (port: Connector, sec: RunSection): RouteEnd => {
    const least = (Math.abs(port.axis[2]) > 0.9 ? riseOf : bendOf)(sec) + room;
    // straight up to the height of the line that it comes from
    const up = trunk !== null && facesUp(port) ? trunk - port.p[2] : 0;
    return { p: [port.p[0], port.p[1], port.p[2]], axis: [port.axis[0], port.axis[1], port.axis[2]], lead: Math.max(least, up) };
  };
  const high = rooms.high - own.h / 2 - room;
  const depth = Math.min(...(job.trunk ?? [source.p]).map(([, , z]) => z));
  const falls = PIPE_SYSTEMS[source.system]?.drain === true && ends.every(({ p }) => p[2] >= depth);
  const overhead = ends.every(({ p }) => p[2] > OVERHEAD);
  return {
    ...(job.trunk && { trunk: job.trunk.map(([x, y, z]): [number, number, number] => [x, y, z]) }),
    source: end(source, own), ends: ends.map((port) => end(port, sections.get(port)!)),
    obstacles: rooms.obstacles, crossable: rooms.crossable,
    half, clear: half + room,
    // a branch kit takes more room than a bend
    leg: kitted(job) ? [KIT_LENGTH / 2 + 2 * bendOf(own) + room, KIT_LENGTH / 2 + 2 * riseOf(own) + room] : [2 * bendOf(own) + room, 2 * riseOf(own) + room],
    ...(kitted(job) && { apart: KIT_LENGTH + 2 * room }),
    low: job.trunk ? Math.min(rooms.low, depth) : rooms.low, high,
    ...(falls && { falls }),
    ...(own.kind === 'pipe' && { whole: true, open: [...(rooms.open ?? []), ...(overhead ? [BELOW] : [])], ...(job.trunk ? { prefer: depth } : overhead && { prefer: Math.min(high, Math.max(...ends.map(({ p }) => p[2]))) }) }),
    ...(own.kind === 'duct' && { prefer: trunk ?? Math.min(high, Math.max(rooms.low, source.p[2])) }),
  };
}

/// How much lower air terminals have to hang for the bends over them; 0 where there is room.
export function tooHigh(jobs: readonly Job[], rooms: Rooms): number {
  return Math.max(0, ...jobs.flatMap((job) => {
    const { ends, high } = askFor(job, rooms);
    return ends.flatMap(({ p, axis, lead }) => (axis[2] > 0.9 ? [p[2] + lead - high] : []));
  }));
}

/// Refrigerant parts in kits, not in tees.
export const kitted = ({ source, ends, trunk }: Job): boolean => !trunk && ends.length > 1 && /^ref[lg]$/.test(source.system);

export const refrigerantFor = (job: Job, { lines }: Routed, storey: string, kwOf: (end: Connector) => number, guid: () => string): RefrigerantNetwork =>
  refrigerantRuns({ source: job.source, ends: job.ends, sized: sizeFrom(job.source), storey, lines, kwOf, guid });

/// The runs of a routed network. Where ducts carry less after a branch they get smaller, unless their legs are too short
/// for the reducers. `airflow` says what each end takes, in L/s.
export function runsFor(job: Job, { lines }: Routed, rooms: Pick<Rooms, 'high'>, storey: string, airflow: (end: Connector) => number): RunSpec[] {
  const trunk = trunkAt(job, rooms.high);
  const stepped = specs(job, lines, trunk, storey, airflow, true);
  return job.source.kind === 'duct' && !buildable(stepped) ? specs(job, lines, trunk, storey, airflow, false) : stepped;
}

function specs({ source, ends }: Job, lines: Routed['lines'], trunk: number | null, storey: string, airflow: (end: Connector) => number, stepped: boolean): RunSpec[] {
  const loads = lines.map(({ end }) => airflow(ends[end]));
  const flowOf = (i: number): number => loads[i] + lines.reduce((sum, { from }, j) => (from?.line === i ? sum + flowOf(j) : sum), 0);
  const spec = (points: Vector[], sized: Sized, flow: number, from: Connector | null, to: Connector | null): RunSpec => ({
    ...sized, storey, points, flow: sized.kind === 'duct' ? Math.round(flow) : 0, ends: [from?.end ?? null, to?.end ?? null],
  });
  return lines.flatMap(({ points, end, from }, i): RunSpec[] => {
    const target = ends[end];
    const begins = from ? null : source;
    const own = from ? endSize(target, trunk) : sizeFrom(source);
    const whole = flowOf(i);
    if (source.kind === 'pipe' || !stepped || from) return [spec(points, own, whole, begins, target)];
    // the line from the fan is parted where branches leave it; what leads to its last end has that one's size
    const last = endSize(target, trunk);
    const cuts = lines.flatMap((line, j) => (line.from?.line === i ? [{ at: line.from.at as Vector, flow: flowOf(j) }] : [])).map((cut) => ({ ...cut, s: stationOf(points, cut.at) })).sort((a, b) => a.s - b.s);
    if (!cuts.length && !alike(own, last)) cuts.push({ at: middleOf(points), flow: 0, s: 0 });
    const found: RunSpec[] = [];
    let [left, sized, line] = [whole, own, [...points] as Vector[]];
    for (const [k, { at, flow }] of cuts.entries()) {
      left -= flow;
      const next = k === cuts.length - 1 ? last : smaller(sized, left);
      if (!next || alike(next, sized)) continue;
      const [before, after] = parted(line, at);
      found.push(spec(before, sized, left + flow, found.length ? null : begins, null));
      [sized, line] = [next, after];
    }
    return [...found, spec(line, sized, left, found.length ? null : begins, target)];
  });
}

const alike = (a: Sized, b: Sized) => a.shape === b.shape && a.w === b.w && a.h === b.h;

/// The middle of the longest level leg.
function middleOf(points: readonly Vector[]): Vector {
  const legs = points.slice(1).map((b, i) => [points[i], b] as const).filter(([a, b]) => Math.abs(a[2] - b[2]) < 1);
  const [a, b] = legs.sort((p, q) => long(...q) - long(...p))[0] ?? [points[0], points[1]];
  return [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2, (a[2] + b[2]) / 2];
}

/// A duct for less air, no higher than wide, when that is worth a reducer.
function smaller(sized: Sized, flow: number): Sized | null {
  if (!(flow > 0)) return null;
  const round = sized.shape === 'round';
  for (let h = sized.h; h >= 100; h -= 50) {
    const found = ductForFlow({ q: flow, rate: RATE, shape: sized.shape, h: round ? null : h, u: 'mm' });
    if (!found) return null;
    if (!round && found.w < h) continue;
    return found.w * found.h < sized.w * sized.h * 0.85 && found.w <= sized.w ? { ...sized, w: found.w, h: round ? found.w : h } : null;
  }
  return null;
}

const long = (a: Vector, b: Vector) => Math.hypot(...sub(b, a));

function stationOf(points: readonly Vector[], p: Vector): number {
  let walked = 0;
  for (let i = 1; i < points.length; i++) {
    const [a, b] = [points[i - 1], points[i]];
    if (Math.abs(long(a, p) + long(p, b) - long(a, b)) < 1) return walked + long(a, p);
    walked += long(a, b);
  }
  return walked;
}

function parted(points: readonly Vector[], p: Vector): [Vector[], Vector[]] {
  const i = points.findIndex((b, k) => k > 0 && Math.abs(long(points[k - 1], p) + long(p, b) - long(points[k - 1], b)) < 1);
  return [[...points.slice(0, i), p], [p, ...points.slice(i)]];
}

/// Whether the fittings of some new runs have room, seen by themselves.
function buildable(runs: readonly RunSpec[]): boolean {
  const all = runs.map((run, i): Run => ({ ...RUN_DEFAULTS, ...run, storey: 0, id: i, guid: `new ${i}`, parts: [], keys: [] }));
  return mepLayout(all).error === undefined;
}

