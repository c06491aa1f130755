/// What a storey's runs are made of: straight pieces, bends, tees, reducers and valves, with their true lengths. Runs
/// are laid out together, because an end that lands on another run gives that one a tee. Each fitting claims a
/// stretch of the leg that it stands on; straight pieces fill what is left, and a leg with too little left refuses.

import { add, cross, dot, mul, sub, unit, type Vector } from '../../../base/plane-frame';
import { refuse, Refusal } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { getDisplayUnits, lenMark } from '../../core/units';
import { bendR, legsOf, legWds, reachOf, runVertices, sectionOf, type Leg, type Run, type RunSection, type ValveRecord } from './run';
import { joins } from './systems';
import { products } from './valves';

interface Straight {
  a: Vector;
  b: Vector;
  d: Vector;
  wd: Vector;
}

export type Part =
  | (Straight & { kind: 'segment' })
  | (Straight & { kind: 'reducer'; from: RunSection; to: RunSection })
  | (Straight & { kind: 'valve'; valve: ValveRecord })
  | { kind: 'bend'; p0: Vector; p1: Vector; d1: Vector; d2: Vector; center: Vector; n: Vector; R: number; th: number; wd: Vector }
  | { kind: 'tee'; at: Vector; d: Vector; m: number; bd: Vector; mb: number; wd: Vector; bwd: Vector; branch: RunSection };

export interface PortPlace {
  p: Vector;
  out: Vector;
  flow: 'SINK' | 'SOURCE';
  name?: string; // else its number
}

export interface RunLayout {
  parts: Part[];
  legs: Leg[];
  wds: Vector[];
  sec: RunSection;
}

export interface Fitted {
  kind: 'bend' | 'tee' | 'reducer' | 'valve';
  at: Vector;
  valve?: ValveRecord;
}

export interface ShortLeg {
  run: string; // GlobalId
  leg: number;
  fits: Fitted[];
  have: number;
  need: number;
  length: number;
  a: Vector;
  b: Vector;
}

export type Layout = { runs: Map<string, RunLayout>; error?: undefined } | { error: string; detail?: ShortLeg };

const SLIGHT = 0.01; // radians that a pipe takes without a bend
const LEAST = 0.5; // mm; a shorter straight piece is left out
const MEETING = 1; // mm between ends that meet
const FLATTEST = Math.sin((15 * Math.PI) / 180); // between a branch and its run

const opposite = (v: Vector): Vector => mul(v, -1);
const apart = (a: Vector, b: Vector) => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
const angle = (a: Vector, b: Vector) => Math.acos(Math.min(1, Math.max(-1, dot(a, b))));

/// A stretch of a leg that a fitting takes up. Its part stands on the leg where it is given.
interface Claim {
  from: number;
  to: number;
  fit: Fitted;
  part?: Part;
}

interface Laid extends RunLayout {
  run: Run;
  claims: Claim[][]; // by leg
}

interface End {
  of: Laid;
  e: 0 | 1;
  p: Vector;
  in: Vector; // unit, into the run
}

export function mepLayout(runs: readonly Run[]): Layout {
  const laid = runs.flatMap((run): Laid[] => {
    const sec = sectionOf(run);
    const legs = legsOf(runVertices(run));
    return sec && legs.length ? [{ run, sec, legs, wds: legWds(legs), parts: [], claims: legs.map(() => []) }] : [];
  });
  for (const one of laid) corners(one);
  joints(laid);
  try {
    for (const one of laid) fill(one);
  } catch (error) {
    if (error instanceof Short) return { error: 'mep.err.short', detail: error.detail };
    throw error;
  }
  return { runs: new Map(laid.map(({ run, parts, legs, wds, sec }) => [run.guid, { parts, legs, wds, sec }])) };
}

class Short extends Error {
  constructor(readonly detail: ShortLeg) {
    super('short');
  }
}

function bend(p: Vector, d1: Vector, d2: Vector, R: number, wd: Vector): { part: Extract<Part, { kind: 'bend' }>; T: number } {
  const th = Math.min(angle(d1, d2), Math.PI * 0.995); // a way straight back never fits
  const T = R * Math.tan(th / 2);
  const n = unit(sub(d2, mul(d1, dot(d1, d2)))) ?? wd;
  const p0 = sub(p, mul(d1, T));
  return { T, part: { kind: 'bend', p0, p1: add(p, mul(d2, T)), d1, d2, center: add(p0, mul(n, R)), n, R, th, wd } };
}

function corners({ sec, legs, wds, claims }: Laid): void {
  for (let i = 1; i < legs.length; i++) {
    const [one, next] = [legs[i - 1], legs[i]];
    if (angle(one.d, next.d) < SLIGHT) continue;
    const { part, T } = bend(next.a, one.d, next.d, bendR(sec, one.d, next.d, wds[i - 1]), wds[i - 1]);
    const fit: Fitted = { kind: 'bend', at: next.a };
    claims[i - 1].push({ from: one.long - T, to: one.long, fit, part });
    claims[i].push({ from: 0, to: T, fit });
  }
}

// Where runs meet

function joints(laid: readonly Laid[]): void {
  const ends = laid.flatMap((of): End[] => {
    const last = of.legs[of.legs.length - 1];
    return [
      ...(of.run.ends[0] ? [] : [{ of, e: 0 as const, p: of.legs[0].a, in: of.legs[0].d }]),
      ...(of.run.ends[1] ? [] : [{ of, e: 1 as const, p: last.b, in: opposite(last.d) }]),
    ];
  });
  const near = finder(ends, ({ p }) => [p, p], MEETING);
  const onLegs = finder(laid.flatMap((of) => of.legs.map((leg, i) => ({ of, leg, i }))), ({ of, leg }) => [leg.a, leg.b, Math.max(of.sec.w, of.sec.h) / 2], MEETING);
  const done = new Set<End>();
  for (const end of ends) {
    if (done.has(end)) continue;
    const meeting = near(end.p).filter((other) => !done.has(other) && apart(other.p, end.p) <= MEETING && joins(end.of.run, other.of.run));
    for (const each of meeting) done.add(each);
    if (meeting.length === 2) meet(meeting[0], meeting[1]);
    else if (meeting.length > 2) fork(meeting);
    else {
      const hosts = onLegs(end.p).filter(({ of }) => of !== end.of && joins(end.of.run, of.run));
      let best: { host: (typeof hosts)[number]; s: number; off: number } | null = null;
      for (const host of hosts) {
        const { leg, of, i } = host;
        const s = Math.min(leg.long, Math.max(0, dot(sub(end.p, leg.a), leg.d)));
        const foot = add(leg.a, mul(leg.d, s));
        if (!touches(of, i, end.p, foot)) continue;
        const off = apart(foot, end.p);
        if (!best || off < best.off) best = { host, s, off };
      }
      if (best) branch(end, best.host.of, best.host.i, best.s);
    }
  }
}

/// Whether a point lies on a leg or within its section.
export function touches({ sec, legs, wds }: Pick<RunLayout, 'sec' | 'legs' | 'wds'>, i: number, p: Vector, foot: Vector, tolerance = MEETING): boolean {
  const off = sub(p, foot);
  if (Math.hypot(...off) <= tolerance) return true;
  const x = Math.abs(dot(off, wds[i]));
  const y = Math.abs(dot(off, cross(legs[i].d, wds[i])));
  return sec.round ? Math.hypot(x, y) <= sec.w / 2 + 1 : x <= sec.w / 2 + 1 && y <= sec.h / 2 + 1;
}

const legAt = ({ of, e }: End) => (e ? of.legs.length - 1 : 0);
const wdAt = (end: End) => end.of.wds[legAt(end)];
const sizeOf = ({ sec }: Laid) => sec.w * sec.h;
const alike = (a: RunSection, b: RunSection) => a.round === b.round && a.shape === b.shape && Math.abs(a.w - b.w) < 0.1 && Math.abs(a.h - b.h) < 0.1;

/// How much of an end's leg is taken already.
function taken(end: End): number {
  const leg = end.of.legs[legAt(end)];
  const held = end.of.claims[legAt(end)].filter(({ from, to }) => (end.e ? to >= leg.long - 1e-6 : from <= 1e-6));
  return held.reduce((most, { from, to }) => Math.max(most, end.e ? leg.long - from : to), 0);
}

function claimEnd(end: End, reach: number, fit: Fitted, part?: Part): void {
  const at = legAt(end);
  const { long } = end.of.legs[at];
  const start = taken(end);
  end.of.claims[at].push(end.e ? { from: long - start - reach, to: long - start, fit, part } : { from: start, to: start + reach, fit, part });
}

/// The larger of two runs has the fitting between them; of equal ones always the same, whichever was drawn first.
const firstOf = (a: End, b: End): [End, End] => {
  const more = sizeOf(a.of) - sizeOf(b.of) || (a.of.run.guid < b.of.run.guid ? 1 : -1);
  return more > 0 ? [a, b] : [b, a];
};

function meet(one: End, two: End): void {
  const [own, other] = firstOf(one, two);
  const p = own.p;
  if (angle(opposite(own.in), other.in) >= SLIGHT) {
    const [d1, d2] = own.e ? [opposite(own.in), other.in] : [opposite(other.in), own.in];
    const { part, T } = bend(p, d1, d2, bendR(own.of.sec, d1, d2, wdAt(own)), wdAt(own));
    const fit: Fitted = { kind: 'bend', at: p };
    claimEnd(own, T, fit, part);
    claimEnd(other, T, fit);
  }
  reduce(other, own.of.sec);
}

/// A reducer at a run's end, from another section to its own.
function reduce(end: End, from: RunSection): void {
  const { sec } = end.of;
  if (alike(from, sec)) return;
  const long = reducerLength(from, sec);
  const a = add(end.p, mul(end.in, taken(end)));
  const b = add(a, mul(end.in, long));
  const found: Extract<Part, { kind: 'reducer' }> = { kind: 'reducer', a, b, d: end.in, wd: wdAt(end), from, to: sec };
  claimEnd(end, long, { kind: 'reducer', at: a }, endPart(found, wdAt(end), end.e));
}

const reducerLength = (a: RunSection, b: RunSection) => Math.max(a.kind === 'pipe' ? 50 : 150, Math.abs(a.w - b.w), Math.abs(a.h - b.h));

/// A fitting found at a run's end, seen along the run.
export function endPart<P extends Extract<Part, { kind: 'bend' | 'reducer' }>>(f: P, wd: Vector, e: 0 | 1): P {
  if (f.kind === 'bend') return { ...f, wd };
  // what is found runs from the other run inwards
  return e ? { ...f, a: f.b, b: f.a, d: opposite(f.d), from: f.to, to: f.from, wd } : { ...f, wd };
}

/// Three ends at one place: two go through and the third branches off. Others stay open.
function fork(ends: readonly End[]): void {
  let through: [End, End] | null = null;
  let straightest = -Math.cos((10 * Math.PI) / 180);
  for (const [i, a] of ends.entries()) {
    for (const b of ends.slice(i + 1)) {
      const way = dot(a.in, b.in);
      if (way < straightest) [through, straightest] = [[a, b], way];
    }
  }
  if (!through) return meet(ends[0], ends[1]);
  const [own, other] = firstOf(...through);
  const [third] = ends.filter((end) => end !== own && end !== other).sort((a, b) => Math.abs(dot(a.in, own.in)) - Math.abs(dot(b.in, own.in)));
  const d = own.e ? opposite(own.in) : own.in;
  const tee = teeOf(third, { sec: own.of.sec, wd: wdAt(own), d }, own.p);
  if (!tee) return meet(own, other);
  const fit: Fitted = { kind: 'tee', at: own.p };
  claimEnd(own, tee.m, fit, tee);
  claimEnd(other, tee.m, fit);
  reduce(other, own.of.sec);
}

/// The tee that a run's end needs on another run, or null when it comes too flat. The branch's leg gives way to it.
function teeOf(end: End, host: { sec: RunSection; wd: Vector; d: Vector }, at: Vector): Extract<Part, { kind: 'tee' }> | null {
  const { sec } = end.of;
  const sine = Math.hypot(...cross(end.in, host.d));
  if (sine < FLATTEST) return null;
  const lean = Math.abs(dot(end.in, host.d)) / sine;
  const square = unit(sub(end.in, mul(host.d, dot(end.in, host.d))))!;
  const bwd = wdAt(end);
  const half = reachOf(sec, bwd, end.in, host.d);
  const room = sec.kind === 'pipe' ? Math.max(8, 0.25 * sec.w) : 50;
  const m = half / sine + room + lean * reachOf(host.sec, host.wd, host.d, square);
  const out = reachOf(host.sec, host.wd, host.d, square) / sine + half * lean + room;
  const trim = Math.max(0, out - dot(sub(end.p, at), end.in));
  const port = add(end.p, mul(end.in, trim));
  const mb = apart(port, at);
  claimEnd(end, trim, { kind: 'tee', at });
  return { kind: 'tee', at, d: host.d, m, bd: mul(sub(port, at), 1 / mb), mb, wd: host.wd, bwd, branch: sec };
}

function branch(end: End, host: Laid, i: number, s: number): void {
  const leg = host.legs[i];
  const at = add(leg.a, mul(leg.d, s));
  const part = teeOf(end, { sec: host.sec, wd: host.wds[i], d: leg.d }, at);
  if (part) host.claims[i].push({ from: s - part.m, to: s + part.m, fit: { kind: 'tee', at }, part });
}

// Filling the legs

function fill({ run, sec, legs, wds, parts, claims }: Laid): void {
  const valves = run.valves.map((valve) => {
    const leg = Math.max(0, legs.findLastIndex(({ from }) => from <= valve.s));
    return { valve, leg, at: Math.min(legs[leg].long, valve.s - legs[leg].from), long: valveLength(valve, sec) };
  });
  for (const [i, leg] of legs.entries()) {
    const { a, b, d, long } = leg;
    const wd = wds[i];
    const on = (s: number) => add(a, mul(d, s));
    const short = (all: readonly Claim[], have: number, need: number) =>
      new Short({ run: run.guid, leg: i, fits: [...new Set(all.map(({ fit }) => fit))], have, need, length: long, a, b });
    const held = claims[i].sort((p, q) => p.from + p.to - q.from - q.to);
    // what a corner, a tee and an end need must lie side by side
    const check = () => {
      if (held[0]?.from < -LEAST) throw short([held[0]], held[0].to, held[0].to - held[0].from);
      const last = held.at(-1);
      if (last && last.to > long + LEAST) throw short([last], long - last.from, last.to - last.from);
      held.forEach((claim, n) => {
        const before = held[n - 1];
        if (before && before.to > claim.from + LEAST) throw short([before, claim], claim.to - before.from, claim.to - claim.from + before.to - before.from);
      });
    };
    check();
    // a valve goes where it was put, or as near to it as its neighbours leave room
    for (const { valve, at, long: size } of valves.filter((each) => each.leg === i)) {
      const gaps = [...held, null].map((claim, n) => ({ from: held[n - 1]?.to ?? 0, to: claim?.from ?? long }));
      const places = gaps.filter(({ from, to }) => to - from >= size - 1e-6).map(({ from, to }) => Math.min(to - size / 2, Math.max(from + size / 2, at)));
      const [place] = places.sort((p, q) => Math.abs(p - at) - Math.abs(q - at));
      const fit: Fitted = { kind: 'valve', at: on(at), valve };
      const free = gaps.reduce((sum, { from, to }) => sum + Math.max(0, to - from), 0);
      if (place === undefined) throw short([...held, { from: 0, to: 0, fit }], long, long - free + size);
      const part: Part = { kind: 'valve', a: on(place - size / 2), b: on(place + size / 2), d, wd, valve };
      held.push({ from: place - size / 2, to: place + size / 2, fit, part });
      held.sort((p, q) => p.from - q.from);
    }
    let reached = 0;
    for (const { from, to, part } of [...held, { from: long, to: long, part: undefined }]) {
      if (from - reached > LEAST) parts.push({ kind: 'segment', a: on(reached), b: on(from), d, wd });
      if (part) parts.push(part);
      reached = Math.max(reached, to);
    }
  }
}

/// The face-to-face length of an in-line item.
export const valveLength = ({ kind, fam }: Pick<ValveRecord, 'kind' | 'fam'>, { w, kind: run }: Pick<RunSection, 'w' | 'kind'>): number =>
  products.of(fam)?.L ?? (run === 'duct' ? Math.min(400, Math.max(150, 0.5 * w)) : Math.max(60, (kind === 'strainer' || kind === 'regulator' || kind === 'meter' ? 3 : 2.2) * w));

// For callers

/// Where a part is joined, in the order of its run.
export function portsOf(part: Part): PortPlace[] {
  if (part.kind === 'bend') return [{ p: part.p0, out: opposite(part.d1), flow: 'SINK' }, { p: part.p1, out: part.d2, flow: 'SOURCE' }];
  if (part.kind === 'tee') {
    const { at, d, m, bd, mb } = part;
    return [
      { p: sub(at, mul(d, m)), out: opposite(d), flow: 'SINK' },
      { p: add(at, mul(d, m)), out: d, flow: 'SOURCE' },
      { p: add(at, mul(bd, mb)), out: bd, flow: 'SOURCE' },
    ];
  }
  return [{ p: part.a, out: opposite(part.d), flow: 'SINK' }, { p: part.b, out: part.d, flow: 'SOURCE' }];
}

/// The layout, or a refusal that says which leg is too short for what.
export function planLayout(runs: readonly Run[]): Map<string, RunLayout> {
  const layout = mepLayout(runs);
  return layout.error === undefined ? layout.runs : refuseLayout(layout);
}

export function refuseLayout({ error, detail }: { error: string; detail?: ShortLeg }): never {
  if (error !== 'mep.err.short' || !detail) refuse(error);
  const counts = new Map<string, number>();
  for (const { kind } of detail.fits) counts.set(kind, (counts.get(kind) ?? 0) + 1);
  const shown = (value: number) => lenMark(Math.max(0, Math.round(value)), getDisplayUnits());
  const fits = [...counts].map(([kind, n]) => t(`mep.fit.n.${kind}`, { n })).join(', ');
  throw Object.assign(new Refusal('mep.err.short.at', { leg: detail.leg + 1, fits, have: shown(detail.have), need: shown(detail.need), length: shown(detail.length) }), { detail });
}

/// Finds items by where they are: each lies between two points, and so much about them.
function finder<T>(items: readonly T[], reach: (item: T) => readonly [Vector, Vector, about?: number], slack: number): (p: Vector) => T[] {
  const CELL = 2000; // mm
  const cells = new Map<string, T[]>();
  for (const item of items) {
    const [a, b, about = 0] = reach(item);
    const range = (axis: 0 | 1) => [Math.floor((Math.min(a[axis], b[axis]) - about - slack) / CELL), Math.floor((Math.max(a[axis], b[axis]) + about + slack) / CELL)];
    const [[x0, x1], [y0, y1]] = [range(0), range(1)];
    for (let x = x0; x <= x1; x++) {
      for (let y = y0; y <= y1; y++) {
        const key = `${x},${y}`;
        const there = cells.get(key);
        if (there) there.push(item);
        else cells.set(key, [item]);
      }
    }
  }
  return ([x, y]) => cells.get(`${Math.floor(x / CELL)},${Math.floor(y / CELL)}`) ?? [];
}
