/// Test access: where a flying probe or a test fixture can touch each net.

import { distance, inPolygon, toBoundary, type Point } from '../geometry/plane';
import type { Board, CopperObject, Side } from '../board/board';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { csv } from '../shared/csv';
import { cleanNumbers, type CodeProblem } from './clean';
import { toEdge } from './measure';

export const EXAMPLE_PROBE = {
  target: 0.5, // smallest side of the copper that is touched
  spacing: 1.27, // between the probes of a fixture
  edge: 1, // from a point to the board's edge
  body: 0.3, // from a point to the part bodies around it
};
export const PROBE_KEYS = Object.keys(EXAMPLE_PROBE) as (keyof typeof EXAMPLE_PROBE)[];

export type Probe = typeof EXAMPLE_PROBE & {
  sides: Side | 'both';
  tentedVias: boolean; // vias under the solder mask can't be touched
  mode: 'flying' | 'fixture';
  example: boolean;
};

export function cleanProbe(input: unknown): { probe: Probe; problems: CodeProblem[] } {
  const { values, own, problems } = cleanNumbers(input, EXAMPLE_PROBE, 'probe.value');
  const { sides, tentedVias, mode } = (typeof input === 'object' && input !== null ? input : {}) as Record<string, unknown>;
  const side = (['top', 'bottom', 'both'] as const).find((known) => known === sides);
  const tented = typeof tentedVias === 'boolean' ? tentedVias : undefined;
  const count = own + Number(side !== undefined) + Number(tented !== undefined);
  const probe: Probe = { ...values, sides: side ?? 'both', tentedVias: tented ?? true, mode: mode === 'fixture' ? 'fixture' : 'flying', example: count < PROBE_KEYS.length };
  return { probe, problems };
}

export interface TestPoint {
  net: string;
  x: number;
  y: number;
  side: Side;
  kind: 'pad' | 'via';
  ref: string;
  pad: string;
}

export interface TestAccess {
  points: TestPoint[]; // one for each net that can be touched
  missing: string[];
  problems: Problem[];
  probe: Probe;
}

/// Chooses a point for every net with pads: pins with holes first, then vias, then surface pads. The probes of a
/// fixture stand all at once, so they also keep their spacing.
export function testAccess(board: Board, settings: unknown = {}): TestAccess {
  const { probe } = cleanProbe(settings);
  const yards = board.parts.map((part) => ({ part, poly: board.courtyardWorld(part) }));
  const byNet = new Map<string, TestPoint[]>();
  for (const item of board.items()) {
    const known = byNet.get(item.net);
    if (item.kind === 'pad' && item.net) byNet.set(item.net, [...(known ?? []), ...reachable(item)]);
    if (item.kind === 'via' && known) known.push(...reachable(item));
  }

  const points: TestPoint[] = [];
  const missing: string[] = [];
  for (const [net, choice] of byNet) {
    const free = (at: TestPoint) => probe.mode === 'flying' || points.every((other) => other.side !== at.side || distance([other.x, other.y], [at.x, at.y]) >= probe.spacing);
    const found = choice.sort((a, b) => rank(a) - rank(b)).find(free);
    if (found) points.push(found);
    else missing.push(net);
  }
  const problems = missing.map((net) => problem('probe.missing', msg('vadizavir.m.probe.missing', { net }), { severity: 'warning', net }));
  return { points, missing, problems, probe };

  function reachable(item: CopperObject & { kind: 'pad' | 'via' }): TestPoint[] {
    const [at, size]: [Point, number] = item.kind === 'pad' ? [[item.pad.x, item.pad.y], Math.min(item.pad.w, item.pad.h)] : viaAt(item.via);
    if (size < probe.target || (item.kind === 'via' && probe.tentedVias) || toEdge(board, item.prim) < probe.edge) return [];
    return (['top', 'bottom'] as const)
      .filter((side) => (probe.sides === 'both' || probe.sides === side) && item.layers.includes(side === 'top' ? board.layers[0] : board.layers[board.copper - 1]))
      .filter((side) => !yards.some(({ part, poly }) => part.side === side && covers(part.ref, poly)))
      .map((side) => ({ net: item.net, x: at[0], y: at[1], side, kind: item.kind, ref: item.kind === 'pad' ? item.ref : '', pad: item.kind === 'pad' ? item.num : '' }));

    /// A part covers its own pins with holes, but not its surface pads, which stand out from under it.
    function covers(ref: string, poly: Point[]): boolean {
      if (item.kind === 'pad' && item.ref === ref) return item.pad.drill > 0;
      return inPolygon(poly, at) || toBoundary(at, poly) < probe.body;
    }
  }

  function viaAt(index: number): [Point, number] {
    const { x, y, dia } = board.vias[index];
    return [[x, y], dia];
  }

  function rank({ kind, ref, pad }: TestPoint): number {
    if (kind === 'via') return 1;
    return board.part(ref)?.pads.some(({ num, drill }) => num === pad && drill) ? 0 : 2;
  }
}

export const ACCESS_COLUMNS = ['net', 'x', 'y', 'side', 'kind', 'ref', 'pad'];

export function accessCsv(points: readonly TestPoint[], head: readonly string[] = ACCESS_COLUMNS): string {
  return csv([head, ...points.map(({ net, x, y, side, kind, ref, pad }) => [net, x.toFixed(4), y.toFixed(4), side, kind, ref, pad])]);
}
