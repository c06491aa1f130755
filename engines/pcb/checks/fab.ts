/// The manufacturing check: the board against what a board maker can make.

import type { Point } from '../geometry/plane';
import type { Board, CopperObject } from '../board/board';
import { between, gap, toPrimitive } from '../board/copper';
import { msg } from '../messages';
import { problem, type Problem, type Severity } from '../problem';
import { cleanNumbers, type CodeProblem } from './clean';
import { closeCopper, closeHoles, copperAtHoles, measured, placeOf, ringOf, toEdge, TOLERANCE } from './measure';

/// The maker's limits in millimetres; `maxAspect` is the board's thickness over the drill's diameter.
export const EXAMPLE_CAPABILITY = {
  minClearance: 0.15, // copper to copper
  minTrack: 0.15,
  minDrill: 0.25,
  minAnnular: 0.13, // copper around a drilled hole
  holeToHole: 0.25, // edge to edge
  holeToCopper: 0.2, // hole edge to foreign copper
  edgeClearance: 0.3, // copper to the board's edge
  minMaskWeb: 0.1, // solder mask between two openings
  maskMargin: 0.05, // mask opening beyond the pad, on each side
  minCopperGap: 0.1, // within one net's copper
  maxAspect: 8,
};

export type Limits = typeof EXAMPLE_CAPABILITY;
export type CapabilityKey = keyof Limits;
export const CAPABILITY_KEYS = Object.keys(EXAMPLE_CAPABILITY) as CapabilityKey[];

export interface Capability extends Limits {
  example: boolean; // until every limit is the person's own
  own: number;
}

export function cleanCapability(input: unknown): { cap: Capability; problems: CodeProblem[] } {
  const { values, own, problems } = cleanNumbers(input, EXAMPLE_CAPABILITY, 'fab.cap');
  return { cap: { ...values, example: own < CAPABILITY_KEYS.length, own }, problems };
}

export interface FabCheck {
  problems: Problem[];
  counts: Partial<Record<CapabilityKey, number>>; // findings by limit
  checked: { holes: number; pads: number; tracks: number; pairs: number };
  cap: Capability;
}

const WARNINGS: readonly CapabilityKey[] = ['minMaskWeb', 'minCopperGap']; // such a board can be made, with a flaw

export function fabCheck(board: Board, capability: unknown = {}): FabCheck {
  const { cap } = cleanCapability(capability);
  const [items, drills] = [measured(board), board.drills()];
  const problems: Problem[] = [];
  const counts: FabCheck['counts'] = {};
  const ofKind = (kind: string) => items.filter((item) => item.kind === kind).length;
  const checked = { holes: drills.length, pads: ofKind('pad'), tracks: ofKind('track'), pairs: 0 };

  const test = (key: CapabilityKey, found: number, objects: string[], at: Point, layer?: string) => {
    const fails = key === 'maxAspect' ? found > cap[key] + TOLERANCE : found < cap[key] - TOLERANCE;
    if (!fails) return;
    counts[key] = (counts[key] ?? 0) + 1;
    const severity: Severity = WARNINGS.includes(key) ? 'warning' : 'error';
    const facts = { objects, found, req: cap[key], at: at.map(thousandths), ...(layer && { layer }) };
    problems.push(problem(`fab.${key}`, msg(`vadizavir.m.fab.${key}`, { a: objects[0], b: objects[1], found: thousandths(found), req: cap[key] }), { severity, ...facts }));
  };

  for (const { drill, id, x, y } of drills) {
    test('minDrill', drill, [id], [x, y]);
    test('maxAspect', board.thickness / drill, [id], [x, y]);
  }
  for (const item of items) {
    const at = placeOf(item.prim);
    if (item.kind === 'track') test('minTrack', item.width, [item.id], at, item.layers[0]);
    test('minAnnular', ringOf(item, board), [item.id], at);
    test('edgeClearance', toEdge(board, item.prim), [item.id], at);
  }
  closeHoles(board, cap.holeToHole, (a, b, found) => {
    checked.pairs++;
    test('holeToHole', found, [a.id, b.id], [a.x, a.y]);
  });
  copperAtHoles(board, items, cap.holeToCopper, (hole, copper, found) => test('holeToCopper', found, [hole.id, copper.id], [hole.x, hole.y]));
  closeCopper(items, Math.max(cap.minClearance, cap.minCopperGap, cap.minMaskWeb + 2 * cap.maskMargin), (a, b, layer) => {
    checked.pairs++;
    const [found, ids, at] = [gap(a.prim, b.prim), [a.id, b.id], placeOf(a.prim)];
    if (!a.net || a.net !== b.net) {
      test('minClearance', found, ids, at, layer);
      if (a.kind === 'pad' && b.kind === 'pad' && found > 0) test('minMaskWeb', Math.max(0, found - 2 * cap.maskMargin), ids, at, layer);
    } else if (found > 0 && found < cap.minCopperGap && !filled(between(a.prim, b.prim), a, layer)) test('minCopperGap', found, ids, at, layer);
  });
  return { problems, counts, checked, cap };

  /// Whether other copper of the same net closes the gap.
  function filled(at: Point, { net }: CopperObject, layer: string): boolean {
    return items.some((item) => item.net === net && item.layers.includes(layer) && toPrimitive(at, item.prim) === 0);
  }
}

const thousandths = (value: number): number => Math.round(value * 1000) / 1000;
