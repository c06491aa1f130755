/// The design rule check: the board's copper, holes and parts against the board's own rules.

import { Grid } from '../geometry/grid';
import { areaOf, boxOf, overlap } from '../geometry/plane';
import type { Board, CopperObject, Part } from '../board/board';
import { connectivity } from '../board/connectivity';
import { gap, type Primitive } from '../board/copper';
import { partHeight } from '../board/height';
import { keepsOut } from '../board/pours';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { closeCopper, closeHoles, copperAtHoles, measured, placeOf, ringOf, toEdge, TOLERANCE } from './measure';

export interface DrcOptions {
  /**
   * These are the keys of `CHECKS`, not the reported codes: `hole-copper` comes from `holes`. An
   * unknown name runs nothing and raises no error.
   */
  only?: readonly string[]; // the rules to check, else all
  involving?: ReadonlySet<string>; // ids of copper objects: only what one of them takes part in
}

interface Subject {
  board: Board;
  items: CopperObject[];
  /**
   * True for everything when the run isn't narrowed. `report` asks again, so a check calls this
   * only to save itself the measuring.
   */
  concerns(...ids: string[]): boolean;
  report(code: string, objects: string[], facts: Record<string, unknown>): void;
  /// Reports what falls short of a rule.
  short(code: string, objects: string[], found: number, req: number, facts: Record<string, unknown>): void;
}

/**
 * The copper is measured once and shared by the checks, which add to one list in the order of
 * `CHECKS`.
 */
export function drc(board: Board, { only, involving }: DrcOptions = {}): { problems: Problem[] } {
  const problems: Problem[] = [];
  const concerns = (...ids: string[]) => !involving || ids.some((id) => involving.has(id));
  const report: Subject['report'] = (code, objects, facts) => {
    if (!concerns(...objects)) return;
    const severity = code === 'courtyard' ? 'warning' : 'error';
    problems.push(problem(`drc.${code}`, msg(`vadizavir.m.drc.${code}`, { a: objects[0], b: objects[1], ...facts }), { severity, objects, ...facts }));
  };
  const short: Subject['short'] = (code, objects, found, req, facts) => {
    // The unrounded distance decides, and rounding is for display only. With 0.2 required, 0.19995
    // passes and 0.1998 is reported. An infinite distance always passes.
    if (found < req - TOLERANCE) report(code, objects, { found: Math.round(found * 1e4) / 1e4, req, ...facts });
  };
  const subject: Subject = { board, items: measured(board), concerns, report, short };
  for (const [name, check] of Object.entries(CHECKS)) if (!only || only.includes(name)) check(subject);
  return { problems };
}

const CHECKS: Record<string, (subject: Subject) => void> = {
  clearance({ board, items, concerns, short }) {
    const { clearance } = board.rules;
    // A pair that shares several layers is visited once, with the first shared layer, so it gives
    // one finding at most.
    closeCopper(items, clearance, (a, b, layer) => {
      // The test for a non-empty net matters: without it, two pieces that both lack a net would
      // pass as connected.
      if ((a.net && a.net === b.net) || !concerns(a.id, b.id)) return;
      short('clearance', [a.id, b.id], gap(a.prim, b.prim), clearance, { layer, at: placeOf(a.prim) });
    });
  },
  holes({ board, items, short }) {
    const { holeToHole, holeToCopper } = board.rules;
    // Nets play no part here, so two vias of one net are reported as well.
    closeHoles(board, holeToHole, (a, b, found) => short('holes', [a.id, b.id], found, holeToHole, { at: [a.x, a.y] }));
    copperAtHoles(board, items, holeToCopper, (hole, copper, found) => short('hole-copper', [hole.id, copper.id], found, holeToCopper, { at: [hole.x, hole.y] }));
  },
  edge({ board, items, concerns, short }) {
    // Asking `concerns` first avoids walking the outline and every cutout for copper that would be
    // dropped anyway.
    for (const { id, prim } of items) if (concerns(id)) short('edge', [id], toEdge(board, prim), board.rules.edgeClearance, { at: placeOf(prim) });
  },
  width({ board, items, short }) {
    for (const item of items) {
      if (item.kind === 'track') short('width', [item.id], item.width, board.rules.minTrack, { layer: item.layers[0], at: placeOf(item.prim) });
    }
  },
  annular({ board, items, short }) {
    // No test of the kind is needed, since `ringOf` gives infinity for tracks and unplated pads. A
    // 0.6 via drilled 0.5 leaves 0.05.
    for (const item of items) short('annular', [item.id], ringOf(item, board), board.rules.minAnnular, { at: placeOf(item.prim) });
  },
  keepout({ board, items, concerns, report }) {
    for (const keepout of board.keepouts) {
      if (keepout.kind === 'place') {
        // A keepout with no height, or 0, bars parts of any height. With 3, a part of exactly 3 mm
        // may stay.
        const taller = (part: Part) => !keepout.height || partHeight(part).h > keepout.height + TOLERANCE;
        for (const part of board.parts) {
          const here = keepout.side === 'both' || keepout.side === part.side;
          if (here && taller(part) && overlap(board.courtyardWorld(part), keepout.poly)) report('keepout', [part.ref, keepout.id], { at: [part.x, part.y] });
        }
        // A `place` keepout bars parts only; without this step, vias in it would be tested as
        // well.
        continue;
      }
      const area: Primitive = { k: 'poly', pts: keepout.poly, r: 0 };
      for (const { id, kind, layers, prim } of items) {
        // `route` bars all measured copper, any other kind just vias. A track may therefore cross
        // a `via` keepout, though the via at its end is reported.
        const meant = concerns(id) && (keepout.kind === 'route' || kind === 'via') && layers.some((layer) => keepsOut(board, keepout, layer));
        // Copper that only touches the area counts as inside, unlike courtyards, which have to
        // overlap.
        if (meant && gap(prim, area) < TOLERANCE) report('keepout', [id, keepout.id], { at: placeOf(prim) });
      }
    }
  },
  courtyard({ board, report }) {
    const yards = board.parts.map((part) => board.courtyardWorld(part));
    // `yards` runs parallel to `board.parts`, so the same index fits both; filtering one alone
    // would pair parts with wrong courtyards.
    Grid.of(yards.map(boxOf), 10).pairs((i, j) => {
      const [a, b] = [board.parts[i], board.parts[j]];
      // Parts on opposite sides may lie over each other, and a courtyard without area can't
      // collide.
      if (a.side !== b.side || !areaOf(yards[i]) || !areaOf(yards[j])) return;
      if (overlap(yards[i], yards[j])) report('courtyard', [a.ref, b.ref], { at: [a.x, a.y] });
    });
  },
  open({ board, report }) {
    // Each net gives one finding, however many islands it has: with three, `islands` is 3 and the
    // first object of the first two is named.
    for (const { net, groups } of connectivity(board).unconnected) report('open', groups.slice(0, 2).map(([id]) => id), { net, islands: groups.length });
  },
};

/**
 * Taken from the table, so a check added there is listed here and can be picked through `only`.
 */
export const RULES: readonly string[] = Object.keys(CHECKS);
