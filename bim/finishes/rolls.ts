/// Wallpaper from rolls: the strips that cover a wall, and how they are cut. A strip over a door or under a window is a
/// short piece; each piece begins where the pattern does, so that neighbours match. Lengths are millimetres.

import { recordOf } from '../write/rows';

export const MATCHES = ['none', 'straight', 'offset'] as const; // offset: each second strip half a repeat lower

export interface Roll {
  width: number;
  length: number;
  repeat: number; // of the pattern; 0 for none
  match: (typeof MATCHES)[number];
  trim: number; // more than the wall is high, to cut away
}

export const ROLL_DEFAULTS: Roll = { width: 530, length: 10_050, repeat: 0, match: 'none', trim: 100 };

export function cleanRoll(raw: unknown): Roll | null {
  const { width, length, repeat = 0, match = 'none', trim = 0 } = recordOf(raw);
  const within = (value: unknown, least: number, most: number): value is number => typeof value === 'number' && value >= least && value <= most;
  const how = MATCHES.find((each) => each === match);
  return within(width, 1, 100_000) && within(length, 1, 1e8) && within(repeat, 0, 100_000) && within(trim, 0, 100_000) && how ? { width, length, repeat, match: how, trim } : null;
}

export interface Strip {
  wall: string; // GlobalId
  side: number; // of the room, from 1
  at: number; // from the start of the side
  length: number; // to cut
  second: boolean; // every other one, for patterns that are offset
}

interface PaperedSide {
  wall: string;
  long: number;
  height: number;
  holes: readonly { s0: number; s1: number; v0: number; v1: number }[];
}

const LEAST = 1; // mm

/// The strips of the sides of a room. One goes on round the corner from side to side, as it is hung.
export function stripsOf(sides: readonly PaperedSide[], { width, trim }: Pick<Roll, 'width' | 'trim'>): Strip[] {
  const strips: Strip[] = [];
  let n = 0;
  for (const [i, { wall, long, height, holes }] of sides.entries()) {
    for (let at = 0; at < long - LEAST; at += width, n++) {
      const to = Math.min(long, at + width);
      // only what takes the whole width saves paper
      const across = holes.filter(({ s0, s1 }) => s0 <= at + LEAST && s1 >= to - LEAST).sort((a, b) => a.v0 - b.v0);
      let from = 0;
      for (const { v0, v1 } of [...across, { v0: height, v1: height }]) {
        if (v0 - from > LEAST) strips.push({ wall, side: i + 1, at, length: v0 - from + trim, second: n % 2 === 1 });
        from = Math.max(from, v1);
      }
    }
  }
  return strips;
}

export interface Cut<S> {
  strip: S;
  roll: number; // from 1
  from: number; // on the roll
}

/// Cuts the strips in the order in which they are hung, each from the first roll that still has it.
export function cutPlan<S extends Pick<Strip, 'length' | 'second'>>(strips: readonly S[], { length, repeat, match }: Pick<Roll, 'length' | 'repeat' | 'match'>): { rolls: number; cuts: Cut<S>[] } {
  const used: number[] = []; // of each roll
  const cuts = strips.map((strip): Cut<S> => {
    const begin = (end: number) => {
      if (!repeat || match === 'none') return end;
      const shift = match === 'offset' && strip.second ? repeat / 2 : 0;
      return Math.ceil((end - shift) / repeat - 1e-9) * repeat + shift;
    };
    let at = used.findIndex((end) => begin(end) + strip.length <= length + 1e-6);
    if (at < 0) at = used.push(0) - 1;
    const from = begin(used[at]);
    used[at] = from + strip.length;
    return { strip, roll: at + 1, from };
  });
  // a wall that is higher than a roll is long takes more of them
  return { rolls: used.reduce((sum, end) => sum + Math.max(1, Math.ceil(end / length - 1e-9)), 0), cuts };
}
