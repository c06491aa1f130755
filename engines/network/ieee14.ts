/// The IEEE 14-bus test case, a part of the American Midwest in 1962, in the columns of the IEEE Common Data Format.

import type { Branch, Bus, PowerSystem } from './power';

/**
 * A code without an entry here becomes 'pq' in `readCdf`: bus 4 carries a 0 and ends up as 'pq'.
 */
const BUS_KINDS: Record<string, Bus['kind']> = { 3: 'slack', 2: 'pv' };

/// number, name, area, zone, type, final V, angle, load MW, MVAR, generation MW, MVAR, base kV, desired V, max, min, G, B
const TEXT = ` 08/19/93 UW ARCHIVE           100.0  1962 W IEEE 14 Bus Test Case
BUS DATA FOLLOWS                            14 ITEMS
   1 Bus_1_HV 1 1 3 1.060    0.0   0.0   0.0 232.4 -16.9 0 1.060 0 0 0 0
   2 Bus_2_HV 1 1 2 1.045  -4.98  21.7  12.7  40.0  42.4 0 1.045 50 -40 0 0
   3 Bus_3_HV 1 1 2 1.010 -12.72  94.2  19.0   0.0  23.4 0 1.010 40 0 0 0
   4 Bus_4_HV 1 1 0 1.019 -10.33  47.8  -3.9   0.0   0.0 0 0 0 0 0 0
   5 Bus_5_HV 1 1 0 1.020  -8.78   7.6   1.6   0.0   0.0 0 0 0 0 0 0
   6 Bus_6_LV 1 1 2 1.070 -14.22  11.2   7.5   0.0  12.2 0 1.070 24 -6 0 0
   7 Bus_7_ZV 1 1 0 1.062 -13.37   0.0   0.0   0.0   0.0 0 0 0 0 0 0
   8 Bus_8_TV 1 1 2 1.090 -13.36   0.0   0.0   0.0  17.4 0 1.090 24 -6 0 0
   9 Bus_9_LV 1 1 0 1.056 -14.94  29.5  16.6   0.0   0.0 0 0 0 0 0 0.19
  10 Bus_10_LV 1 1 0 1.051 -15.10  9.0   5.8   0.0   0.0 0 0 0 0 0 0
  11 Bus_11_LV 1 1 0 1.057 -14.79  3.5   1.8   0.0   0.0 0 0 0 0 0 0
  12 Bus_12_LV 1 1 0 1.055 -15.07  6.1   1.6   0.0   0.0 0 0 0 0 0 0
  13 Bus_13_LV 1 1 0 1.050 -15.16 13.5   5.8   0.0   0.0 0 0 0 0 0 0
  14 Bus_14_LV 1 1 0 1.036 -16.04 14.9   5.0   0.0   0.0 0 0 0 0 0 0
-999
BRANCH DATA FOLLOWS                         20 ITEMS
   1 2 1 1 1 0 0.01938 0.05917 0.0528 0 0 0 0 0 0
   1 5 1 1 1 0 0.05403 0.22304 0.0492 0 0 0 0 0 0
   2 3 1 1 1 0 0.04699 0.19797 0.0438 0 0 0 0 0 0
   2 4 1 1 1 0 0.05811 0.17632 0.0340 0 0 0 0 0 0
   2 5 1 1 1 0 0.05695 0.17388 0.0346 0 0 0 0 0 0
   3 4 1 1 1 0 0.06701 0.17103 0.0128 0 0 0 0 0 0
   4 5 1 1 1 0 0.01335 0.04211 0.0 0 0 0 0 0 0
   4 7 1 1 1 0 0.0 0.20912 0.0 0 0 0 0 0 0.978
   4 9 1 1 1 0 0.0 0.55618 0.0 0 0 0 0 0 0.969
   5 6 1 1 1 0 0.0 0.25202 0.0 0 0 0 0 0 0.932
   6 11 1 1 1 0 0.09498 0.19890 0.0 0 0 0 0 0 0
   6 12 1 1 1 0 0.12291 0.25581 0.0 0 0 0 0 0 0
   6 13 1 1 1 0 0.06615 0.13027 0.0 0 0 0 0 0 0
   7 8 1 1 1 0 0.0 0.17615 0.0 0 0 0 0 0 0
   7 9 1 1 1 0 0.0 0.11001 0.0 0 0 0 0 0 0
   9 10 1 1 1 0 0.03181 0.08450 0.0 0 0 0 0 0 0
   9 14 1 1 1 0 0.12711 0.27038 0.0 0 0 0 0 0 0
  10 11 1 1 1 0 0.08205 0.19207 0.0 0 0 0 0 0 0
  12 13 1 1 1 0 0.22092 0.19988 0.0 0 0 0 0 0 0
  13 14 1 1 1 0 0.17093 0.34802 0.0 0 0 0 0 0 0
-999
END OF DATA`;

/// Reads a text of that format whose cells are parted by blanks (names without any).
export function readCdf(text: string): PowerSystem {
  const lines = text.split(/\r?\n/);
  // Takes the number that stands just before a four-digit year, here 100.0 before 1962. A first
  // line without such a pair gives 100. Loads and generation below are divided by it.
  const MVA = Number(/\s(\d+(?:\.\d+)?)\s+\d{4}\s/.exec(lines[0])?.[1] ?? 100);
  const section = (title: string) => {
    // `findIndex` gives -1 for a missing title, so `from` becomes 0 and the section comes back
    // empty. Otherwise the + 1 steps over the title line itself.
    const from = lines.findIndex((line) => line.startsWith(title)) + 1;
    const end = lines.findIndex((line, at) => at >= from && line.trim() === '-999');
    // Without a closing -999 the rows run to the end of the text. The trim has to come before the
    // split, because leading blanks would yield an empty first cell and push the columns one place
    // on.
    return from ? lines.slice(from, end < 0 ? undefined : end).map((line) => line.trim().split(/\s+/)) : [];
  };
  const buses = section('BUS DATA').map((cells): Bus => {
    // Bus 2 reads 21.7, 12.7 and 40.0 and keeps 0.217, 0.127 and 0.4.
    const [Pd, Qd, Pg] = cells.slice(7, 10).map((each) => Number(each) / MVA);
    const kV = Number(cells[11]);
    const V = Number(cells[12]);
    // `kV` and `V` are left out unless above 0; without `kV`, `fault` gives per-unit values but no
    // amperes. G and B are taken undivided, so the 0.19 of bus 9 counts as per unit already.
    return { id: cells[0], kind: BUS_KINDS[cells[4]] ?? 'pq', Pd, Qd, Pg, Gs: Number(cells[15]), Bs: Number(cells[16]), ...(kV > 0 && { kV }), ...(V > 0 && { V }) };
  });
  const branches = section('BRANCH DATA').map((cells): Branch => {
    const [from, to] = cells;
    const [r, x, b] = cells.slice(6, 9).map(Number);
    // A ratio of 0 becomes 1, because `branchY` divides by the square of the tap. The rows above
    // end with that cell, so their shift falls back to 0.
    return { id: `${from}-${to}`, from, to, r, x, b, tap: Number(cells[14]) || 1, shift: Number(cells[15] ?? 0) };
  });
  return { MVA, f: 60, buses, branches };
}

/**
 * Parses anew at each call, so a caller may change its system without touching another's.
 */
export const ieee14 = (): PowerSystem => readCdf(TEXT);
