/// What the analysis says of each drawn element: the extremes over its members, with distances from its own start.

import { ACTIONS, memberExtremes, type Extremes, type FrameCheck, type MemberCheck, type ResultSet } from '../../../engines/structure';
import type { FrameRecord } from './frame';
import type { Solved } from './session';
import { slabMoment } from './shapes';

/**
 * Gathers the raw numbers of a solution into one answer for each drawn element, slab or support.
 * An element may be split into several members, so their extremes are moved to distances from the
 * element's start and then merged pairwise. Slabs, reactions and member checks are reduced in the
 * same spirit, each from the solution's arrays by index. Nothing here writes to the solution.
 */
export interface PartResult extends Extremes {
  pieces: number;
}

/// Empty when there is no such result.
export function partResults({ parts }: Pick<FrameRecord, 'parts'>, { prep, results }: Solved, key: string): Map<string, PartResult> {
  const set = results[key];
  if (!set) return new Map();
  return new Map([...parts].flatMap(([gid, own]): [string, PartResult][] => {
    // `s0` is where the member starts along the element: an extreme 500 mm into a member that
    // starts at 3000 is reported at 3500. An element without members gives null and is left out of
    // the map.
    const merged = own.reduce<Extremes | null>((all, { k, s0 }) => merge(all, shifted(memberExtremes(prep, set, k), s0)), null);
    return merged ? [[gid, { ...merged, pieces: own.length }]] : [];
  }));
}

function shifted(found: Extremes, by: number): Extremes {
  // A copy is changed, so the extremes that were passed in keep their own distances.
  const out = { ...found, defl: { ...found.defl, x: found.defl.x + by } };
  for (const action of ACTIONS) out[action] = { ...found[action], xMax: found[action].xMax + by, xMin: found[action].xMin + by };
  return out;
}

function merge(all: Extremes | null, next: Extremes): Extremes {
  if (!all) return next;
  const out = { ...all, defl: next.defl.value > all.defl.value ? next.defl : all.defl };
  for (const action of ACTIONS) {
    const [a, b] = [all[action], next[action]];
    // Value and place travel together. On equal values the earlier member keeps its place.
    const [high, low] = [b.max > a.max ? b : a, b.min < a.min ? b : a];
    // Worked out from the merged ends: a maximum of 40 and a minimum of -70 give 70.
    out[action] = { max: high.max, xMax: high.xMax, min: low.min, xMin: low.xMin, abs: Math.max(Math.abs(high.max), Math.abs(low.min)) };
  }
  return out;
}

export interface SlabRow {
  gid: string;
  move: number; // mm, largest
  mx: [sag: number, hog: number]; // kNm/m
  my: [sag: number, hog: number];
}

export function slabRows({ slabs }: Pick<FrameRecord, 'slabs'>, { prep }: Solved, set: ResultSet): SlabRow[] {
  return slabs.map(({ gid, from, to }) => {
    const row: SlabRow = { gid, move: 0, mx: [0, 0], my: [0, 0] };
    // The plates of a slab are a run of indices, with `to` itself outside it.
    for (let at = from; at < to; at++) {
      // Six values per node; the third is the movement along Z.
      for (const node of prep.plates[at].nodes) row.move = Math.max(row.move, Math.abs(set.u[6 * node + 2]));
      for (const way of ['mx', 'my'] as const) {
        const value = slabMoment(set, at, way);
        // Both ends start at zero, so a slab that only sags reports a hog of 0. Values of 12, -5
        // and 8 give 12 and -5.
        row[way] = [Math.max(row[way][0], value), Math.min(row[way][1], value)];
      }
    }
    return row;
  });
}

export interface ReactionRow {
  node: string;
  near: string; // GlobalId of an element that ends there
  R: number[]; // N and N·mm
}

export function reactionRows({ model }: Pick<FrameRecord, 'model'>, { prep }: Solved, { reactions }: ResultSet): ReactionRow[] {
  return model.supports.flatMap(({ node }) => {
    const at = prep.idx.get(node);
    const near = model.members.find(({ i, j }) => i === node || j === node);
    // A support whose node has no index is skipped. The six reactions are copied out of the shared
    // array.
    return at === undefined ? [] : [{ node, near: near?.from?.ref ?? '', R: Array.from(reactions.subarray(6 * at, 6 * at + 6)) }];
  });
}

/// The check of each drawn element: that of its worst member; one that isn't checked where none is.
export function checksOf({ parts }: Pick<FrameRecord, 'parts'>, { members }: FrameCheck): Map<string, MemberCheck> {
  return new Map([...parts].flatMap(([gid, own]) => {
    const all = own.map(({ k }) => members[k]);
    // A member without a utilisation counts as -1, so it stands for the element only when none of
    // the others has one.
    const worst = all.reduce<MemberCheck | undefined>((best, each) => (!best || (each.util ?? -1) > (best.util ?? -1) ? each : best), undefined);
    return worst ? [[gid, worst] as const] : [];
  }));
}
