/// Cables on their way through trays and conduits: the shortest way for each, how full that makes the carriers, and the
/// list that an electrician cuts by. Ways are measured in metres in the graph and in millimetres in routes.

export interface Cable {
  tag: string;
  circuit?: string;
  type?: string;
  size?: string;
  odMm: number;
  n?: number; // such cables side by side
  from: string;
  to: string;
  /**
   * When this has entries, the search for a way is skipped and the ends aren't looked up.
   */
  fixedRuns?: readonly string[]; // carriers that it must follow
}

export interface CarrierSegment {
  id: string;
  a: string;
  b: string;
  length: number; // m
  /**
   * Segments may share a run; their lengths are then added up under its name.
   */
  run: string;
}

export interface CarrierGraph {
  segs: readonly CarrierSegment[];
  nodeOf: ReadonlyMap<string, string>; // name of a cable's end to its node
}

/**
 * The length is that of the way alone, before slack and ends. 'ends' means that an end has no
 * node, 'gap' that both have one but nothing joins them.
 */
export type CableRoute = { found: true; lengthMm: number; runs: { run: string; mm: number }[]; segs: string[] } | { found: false; why: 'ends' | 'gap' };

export interface Limits {
  one: number; // per cent of a conduit that a single cable may fill
  two: number;
  many: number;
}

/// As the US electrical code has them for conduits; trays are usually planned so.
export const FILL_DEFAULTS: { conduit: Limits; tray: number } = { conduit: { one: 53, two: 31, many: 40 }, tray: 40 };

/**
 * Keeps rounding errors from failing a carrier that is filled exactly to its limit.
 */
const SLACK = 1e-9;
/**
 * A missing, zero or negative n counts as one cable, and fractions are rounded: 2.4 gives 2. The
 * area and the layer width below use the same rule, so that they agree with this count.
 */
const countOf = (cables: readonly Cable[]) => cables.reduce((sum, { n = 1 }) => sum + Math.max(1, Math.round(n)), 0);
const areaOf = (cables: readonly Cable[]) => cables.reduce((sum, { odMm, n = 1 }) => sum + (Math.max(1, Math.round(n)) * Math.PI * odMm ** 2) / 4, 0);
const widest = (cables: readonly Cable[]) => cables.reduce((most, { odMm }) => Math.max(most, odMm), 0);

export interface ConduitFill {
  areaMm2: number;
  usedMm2: number;
  pct: number;
  count: number;
  limitPct: number;
  ok: boolean;
  free: number;
  tooWide: boolean;
}

/**
 * The number of cables picks the limit, then both the filled share and the widest cable must pass.
 * One 15 mm cable in a 20.9 mm conduit fills 176.7 of 343 mm², 51.5 %, and passes under 53; two of
 * them would have to stay under 31. An empty conduit is always ok.
 */
export function conduitFill({ idMm, cables, limits = FILL_DEFAULTS.conduit }: { idMm: number; cables: readonly Cable[]; limits?: Limits }): ConduitFill {
  const [areaMm2, usedMm2, count] = [(Math.PI * idMm ** 2) / 4, areaOf(cables), countOf(cables)];
  // A bore of 0 would divide by zero. The 0 % given instead passes the limit, so it is the width
  // test that turns cables away there.
  const pct = areaMm2 ? (usedMm2 / areaMm2) * 100 : 0;
  const limitPct = count > 2 ? limits.many : count === 2 ? limits.two : limits.one;
  const tooWide = widest(cables) > idMm;
  // What is free is in mm² up to the limit, not up to the full bore, and goes negative when the
  // conduit is overfilled.
  return { areaMm2, usedMm2, pct, count, limitPct, ok: !count || (pct <= limitPct + SLACK && !tooWide), free: (areaMm2 * limitPct) / 100 - usedMm2, tooWide };
}

export interface TrayFill {
  mode: 'area' | 'layer';
  count: number;
  pct: number;
  limitPct: number;
  ok: boolean;
  tooDeep: boolean;
  sumOdMm?: number;
}

/**
 * As a layer, the diameters side by side are held against the width and maxPct plays no part. By
 * area, the cables' circles are held against the cross-section: four of 20 mm in 80 × 50 mm take
 * 1257 of 4000 mm², 31.4 %. In both modes a cable thicker than the depth fails.
 */
export function trayFill({ widthMm, depthMm, cables, mode = 'area', maxPct = FILL_DEFAULTS.tray }: { widthMm: number; depthMm: number; cables: readonly Cable[]; mode?: 'area' | 'layer'; maxPct?: number }): TrayFill {
  const count = countOf(cables);
  const tooDeep = widest(cables) > depthMm + SLACK;
  if (mode === 'layer') {
    const sumOdMm = cables.reduce((sum, { odMm, n = 1 }) => sum + odMm * Math.max(1, Math.round(n)), 0);
    return { mode, count, sumOdMm, pct: (sumOdMm / widthMm) * 100, limitPct: 100, ok: sumOdMm <= widthMm + SLACK && !tooDeep, tooDeep };
  }
  const pct = (areaOf(cables) / (widthMm * depthMm)) * 100;
  return { mode, count, pct, limitPct: maxPct, ok: pct <= maxPct + SLACK && !tooDeep, tooDeep };
}

/// The shortest way between two nodes, or null.
export function shortest({ segs }: Pick<CarrierGraph, 'segs'>, from: string, to: string): { segs: string[]; length: number } | null {
  // Each segment is entered under both its nodes, so that it can be walked either way.
  const touching = new Map<string, { seg: CarrierSegment; far: string }[]>();
  for (const seg of segs) for (const [near, far] of [[seg.a, seg.b], [seg.b, seg.a]]) touching.set(near, [...(touching.get(near) ?? []), { seg, far }]);
  // The shortest length known so far to each node, in mm, with the segment and the node it was
  // reached by. The start has no segment, which ends the walk back.
  const best = new Map<string, { length: number; by: CarrierSegment | null; before: string }>([[from, { length: 0, by: null, before: from }]]);
  const open = new Set([from]);
  while (open.size) {
    let near = '';
    // Takes the open node nearest to the start. As long as no length is negative, its own length
    // can't shrink any more.
    for (const node of open) if (!near || best.get(node)!.length < best.get(near)!.length) near = node;
    open.delete(near);
    // Stops when the target is taken up, not when it is first reached: C may be reached directly
    // at 25 m and still drop to 20 m by way of B. Equal ends give an empty way of length 0.
    if (near === to) {
      const way: string[] = [];
      for (let at = best.get(to)!; at.by; at = best.get(at.before)!) way.push(at.by.id);
      return { segs: way.reverse(), length: best.get(to)!.length };
    }
    for (const { seg, far } of touching.get(near) ?? []) {
      const length = best.get(near)!.length + seg.length * 1000;
      // On a tie the way found first stays, and this also keeps the search from turning back or
      // circling.
      if (length >= (best.get(far)?.length ?? Infinity)) continue;
      best.set(far, { length, by: seg, before: near });
      open.add(far);
    }
  }
  return null;
}

/**
 * Results are kept by tag, so of two cables with the same tag the later one's route stands.
 */
export function routeCables(graph: CarrierGraph, cables: readonly Cable[]): Map<string, CableRoute> {
  const own = new Map(graph.segs.map((seg) => [seg.id, seg]));
  const found = new Map<string, CableRoute>();
  for (const { tag, from, to, fixedRuns } of cables) {
    if (fixedRuns?.length) {
      const segs = graph.segs.filter(({ run }) => fixedRuns.includes(run));
      // Runs keep the order in which the cable lists them, and each counts with the full length of
      // its segments.
      const runs = fixedRuns.map((run) => ({ run, mm: segs.filter((seg) => seg.run === run).reduce((sum, { length }) => sum + length * 1000, 0) }));
      found.set(tag, { found: true, lengthMm: runs.reduce((sum, { mm }) => sum + mm, 0), runs, segs: segs.map(({ id }) => id) });
      continue;
    }
    const [a, b] = [from, to].map((name) => graph.nodeOf.get(name));
    const way = a !== undefined && b !== undefined ? shortest(graph, a, b) : null;
    if (!way) {
      found.set(tag, { found: false, why: a === undefined || b === undefined ? 'ends' : 'gap' });
      continue;
    }
    const runs = new Map<string, number>();
    // A Map keeps the order of insertion, so runs appear as the cable first meets them; one that
    // it enters again adds to its earlier entry.
    for (const id of way.segs) runs.set(own.get(id)!.run, (runs.get(own.get(id)!.run) ?? 0) + own.get(id)!.length * 1000);
    found.set(tag, { found: true, lengthMm: way.length, runs: [...runs].map(([run, mm]) => ({ run, mm })), segs: way.segs });
  }
  return found;
}

export interface CableRow extends Required<Omit<Cable, 'fixedRuns'>> {
  lengthM: number;
  carriers: string;
  note: string;
}

/// What to cut: the way with some slack, and an allowance at each end.
export function scheduleRows(cables: readonly Cable[], routes: ReadonlyMap<string, CableRoute>, { slack = 0.1, endsMm = 1000 } = {}): CableRow[] {
  // Every cable gets a row, in the order given, and one without a route has length 0. The length
  // is for a single cable and isn't multiplied by n.
  return cables.map(({ tag, circuit = '', type = '', size = '', odMm, n = 1, from, to }) => {
    const route = routes.get(tag);
    // Slack applies to the way only, not to the ends: 20 000 mm × 1.1 + 2 × 1000 = 24 000 mm, or
    // 24 m.
    const length = route?.found ? (route.lengthMm * (1 + slack) + 2 * endsMm) / 1000 : 0;
    return {
      tag, circuit, type, size, odMm: odMm || 0, n, from, to,
      lengthM: Math.round(length * 10) / 10,
      carriers: route?.found ? route.runs.map(({ run }) => run).join(' ') : '',
      note: !route || route.found ? '' : route.why === 'ends' ? 'end not on a carrier' : 'no continuous route',
    };
  });
}
