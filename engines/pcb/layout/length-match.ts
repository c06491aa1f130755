/// Nets whose routed lengths must agree, as those of a bus, with closer limits between the halves of a pair.

import { distance } from '../geometry/plane';
import type { Board } from '../board/board';
import { connectivity } from '../board/connectivity';
import { isRecord } from '../board/read';
import type { CodeProblem } from '../checks/clean';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export interface LengthGroup {
  name: string;
  nets: string[];
  match: { tolerance?: number; toleranceDelay?: number; ref: string }; // mm, ps, and the net that the others follow
  pairs: [string, string][];
  pairSkew: { mm?: number; ps?: number };
  min?: number; // mm
  max?: number;
  example: boolean;
}

export function cleanGroup(input: unknown): { group: LengthGroup; problems: CodeProblem[] } {
  const raw = isRecord(input) ? input : {};
  const [match, skew] = [raw.match, raw.pairSkew].map((value) => (isRecord(value) ? value : {}));
  const problems: CodeProblem[] = [];
  const limit = (value: unknown, key: string): number | undefined => {
    if (value === undefined || value === null || (typeof value === 'string' && !value.trim())) return undefined;
    const read = typeof value === 'number' || typeof value === 'string' ? Number(value) : NaN;
    if (read >= 0 && read < Infinity) return read;
    if (!problems.some((each) => each.key === key)) problems.push({ code: 'group.number', key });
    return undefined;
  };
  const name = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
  const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  const pairs = list(raw.pairs).map((pair): [string, string] => [name(list(pair)[0]), name(list(pair)[1])]);
  const group: LengthGroup = {
    name: name(raw.name).slice(0, 60) || 'group',
    nets: [...new Set(list(raw.nets).map(name))].filter(Boolean),
    match: { tolerance: limit(match.tolerance, 'tolerance'), toleranceDelay: limit(match.toleranceDelay, 'toleranceDelay'), ref: name(match.ref) },
    pairs: pairs.filter(([a, b]) => a && b && a !== b),
    pairSkew: { mm: limit(skew.mm, 'pairSkew'), ps: limit(skew.ps, 'pairSkew') },
    min: limit(raw.min, 'min'),
    max: limit(raw.max, 'max'),
    example: raw.example === true,
  };
  return { group, problems };
}

export interface NetLength {
  net: string;
  length: number; // mm of track
  vias: number;
}

/// The routed length of every net: its tracks, and the way through the board at each of its vias.
export function allLengths(board: Board): NetLength[] {
  const lengths = new Map([...board.nets].map((net) => [net, { net, length: 0, vias: 0 }]));
  const of = (net: string): NetLength => {
    const known = lengths.get(net) ?? { net, length: 0, vias: 0 };
    if (net) lengths.set(net, known);
    return known;
  };
  for (const { net, pts } of board.tracks) of(net).length += pts.reduce((sum, p, i) => sum + (i ? distance(pts[i - 1], p) : 0), 0);
  for (const { net } of board.vias) {
    of(net).length += board.thickness;
    of(net).vias++;
  }
  return [...lengths.values()];
}

const LIGHT = 0.299792458; // mm/ps

export interface GroupCheck {
  name: string;
  nets: { net: string; length: number; delay: number; off: number }[]; // ps; mm from the net that the others follow
}

/// Holds every group against its limits. `epsEff` is the effective permittivity around the tracks.
export function checkGroups(board: Board, groups: readonly unknown[], { epsEff = 3.2 }: { epsEff?: number } = {}): { groups: GroupCheck[]; problems: Problem[] } {
  const lengths = new Map(allLengths(board).map(({ net, length }) => [net, length]));
  const open = new Set(connectivity(board).unconnected.map(({ net }) => net));
  const perMm = Math.sqrt(epsEff) / LIGHT;
  const problems: Problem[] = [];
  const checked = groups.map((input): GroupCheck => {
    const { group, problems: unread } = cleanGroup(input);
    const { name, match, pairs, pairSkew, min = 0, max = Infinity } = group;
    for (const { key = '' } of unread) problems.push(problem('length.limit', msg('vadizavir.m.length.limit', { name, key }), { key: name, limit: key }));
    const report = (code: string, net: string, found: number, req: number) =>
      problems.push(problem(`length.${code}`, msg(`vadizavir.m.length.${code}`, { name, net, found: round(found), req: round(req) }), { key: name, net, found: round(found), req }));
    const missing = (net: string): boolean => {
      const without = !lengths.has(net) || open.has(net);
      if (without) problems.push(problem('length.open', msg('vadizavir.m.length.open', { name, net }), { severity: lengths.has(net) ? 'error' : 'warning', key: name, net }));
      return without;
    };
    /// What two lengths differ by more than allowed, in the unit of the limit that is broken.
    const compare = (code: string, net: string, off: number, mm?: number, ps?: number) => {
      if (mm !== undefined && off > mm + 1e-6) report(code, net, off, mm);
      else if (ps !== undefined && off * perMm > ps + 1e-6) report(`${code}-delay`, net, off * perMm, ps);
    };

    const nets = group.nets.filter((net) => !missing(net)).map((net) => ({ net, length: lengths.get(net)! }));
    // the net that is followed need not be in the group
    const { ref } = match;
    const known = !ref || lengths.has(ref);
    if (!known) problems.push(problem('length.ref', msg('vadizavir.m.length.ref', { name, net: ref }), { key: name, net: ref }));
    const followed = ref && known && (group.nets.includes(ref) ? !open.has(ref) : !missing(ref)) ? lengths.get(ref) : undefined;
    // without a net to follow, the longest sets the measure: tracks can only be made longer
    const measure = followed ?? Math.max(0, ...nets.map(({ length }) => length));
    for (const { net, length } of nets) {
      compare('match', net, Math.abs(length - measure), match.tolerance, match.toleranceDelay);
      if (length < min - 1e-6) report('short', net, length, min);
      if (length > max + 1e-6) report('long', net, length, max);
    }
    for (const [a, b] of pairs) {
      const [one, other] = [lengths.get(a), lengths.get(b)];
      if (one !== undefined && other !== undefined) compare('pair', `${a}, ${b}`, Math.abs(one - other), pairSkew.mm, pairSkew.ps);
    }
    return { name, nets: nets.map(({ net, length }) => ({ net, length, delay: length * perMm, off: length - measure })) };
  });
  return { groups: checked, problems };
}

const round = (value: number): number => Math.round(value * 1000) / 1000;
