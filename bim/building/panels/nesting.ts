/// Which stock lengths to buy, and what to cut from each. Lengths are millimetres.

import { cutList, type Panel } from './panel';

export interface BarPiece {
  mark: string;
  profile: string;
  material: string;
  length: number;
  count: number;
}

export interface NestingSettings {
  stock: readonly number[];
  kerf: number; // of the saw
  trim: number; // cut off each bar's end first
  keep: number; // shorter offcuts are waste
}

export interface Bar {
  stock: number;
  cuts: { mark: string; length: number }[];
  drop: number;
}

export interface Nesting {
  groups: { profile: string; material: string; bars: Bar[] }[];
  bought: number; // mm
  waste: number;
}

export const STOCK: readonly number[] = [2400, 3000, 3600, 4800, 6000];
export const NESTING: NestingSettings = { stock: STOCK, kerf: 3, trim: 0, keep: 600 };

/// The longest pieces first, each into the fullest bar that still has room for it; at last every bar becomes the
/// shortest stock that holds its cuts. A piece longer than all stock gets a bar of its own length, to be ordered so.
export function nestBars(pieces: readonly BarPiece[], given: Partial<NestingSettings> = {}): Nesting {
  const { stock, kerf, trim, keep } = { ...NESTING, ...given };
  const lengths = [...stock].sort((a, b) => a - b);
  const longest = lengths.at(-1) ?? 0;
  const groups = new Map<string, Nesting['groups'][number] & { pieces: Bar['cuts'] }>();
  for (const { mark, profile, material, length, count } of pieces) {
    const key = `${material} ${profile}`;
    if (!groups.has(key)) groups.set(key, { profile, material, bars: [], pieces: [] });
    groups.get(key)!.pieces.push(...Array.from({ length: count }, () => ({ mark, length })));
  }
  const nested = [...groups.values()].map(({ pieces: own, profile, material }) => {
    const bars: { cuts: Bar['cuts']; used: number }[] = [];
    for (const piece of own.toSorted((a, b) => b.length - a.length)) {
      const fits = bars.filter(({ used }) => used + kerf + piece.length <= longest).sort((a, b) => b.used - a.used)[0];
      if (fits) {
        fits.cuts.push(piece);
        fits.used += kerf + piece.length;
      } else bars.push({ cuts: [piece], used: trim + piece.length });
    }
    return {
      profile,
      material,
      bars: bars.map(({ cuts, used }): Bar => {
        const bar = lengths.find((length) => length >= used) ?? used;
        return { stock: bar, cuts, drop: bar - used };
      }),
    };
  });
  const bars = nested.flatMap((group) => group.bars);
  return {
    groups: nested,
    bought: bars.reduce((sum, bar) => sum + bar.stock, 0),
    waste: bars.reduce((sum, { drop }) => sum + (drop < keep ? drop : 0), 0),
  };
}

export const nestPanels = (panels: readonly Panel[], settings: Partial<NestingSettings> = {}): Nesting =>
  nestBars(panels.flatMap((panel) => cutList(panel).map(({ mark, size, length, count }) => ({ mark, profile: size, material: panel.spec.material, length, count }))), settings);
