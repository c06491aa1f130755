/// What a painter and a carpenter order: litres of paint as the fewest cans, and casings of doors and windows with their
/// cut pieces.

export const CAN_SIZES = 12; // at most in a list
/**
 * These stand in for fields that a coat leaves out, and their cans for a sum without a coat.
 */
export const COAT_DEFAULTS: Coat = { coats: 2, primer: false, cover: 10, primerCover: 12, waste: 5, cans: [1, 2.5, 5, 10] };

export interface Coat {
  coats: number;
  primer: boolean;
  cover: number; // m² for a litre, of one coat
  primerCover: number;
  waste: number; // percent
  cans: number[]; // litres
}

/// Coat settings, or null when one of them is out of range.
export function cleanCoat(raw: unknown): Coat | null {
  // Anything that is not an object counts as empty and gives the defaults. A key that is present
  // but undefined overrides its default and is refused below.
  const given = { ...COAT_DEFAULTS, ...(typeof raw === 'object' && raw !== null ? (raw as Partial<Record<keyof Coat, unknown>>) : {}) };
  const within = (value: unknown, above: number, most: number) => typeof value === 'number' && value > above && value <= most;
  const { coats, primer, cover, primerCover, waste, cans } = given;
  // The lower bound is exclusive, so waste starts just under zero: 0 passes and every negative
  // number fails. NaN fails each comparison.
  if (!Number.isInteger(coats) || !within(coats, 0, 20) || !within(cover, 0, 1000) || !within(primerCover, 0, 1000) || !within(waste, -Number.MIN_VALUE, 100)) return null;
  // The list is measured before duplicates are dropped, so thirteen entries are refused even when
  // some are equal.
  if (!Array.isArray(cans) || !cans.length || cans.length > CAN_SIZES || !cans.every((can) => typeof can === 'number' && can >= 0.05 && can <= 10_000)) return null;
  return { coats: coats as number, primer: primer === true, cover: cover as number, primerCover: primerCover as number, waste: waste as number, cans: [...new Set(cans as number[])].sort((a, b) => a - b) };
}

export interface Can {
  size: number;
  count: number;
}

/**
 * This bounds the search. Twelve cans spread over twelve sizes already make about 1.35 million
 * mixes.
 */
const TRIED = 12; // cans whose sizes are chosen, all others are of the largest

/// The fewest cans that hold some litres, and of these the ones that leave least over.
export function fewestCans(litres: number, sizes: readonly number[]): Can[] {
  const known = [...new Set(sizes.filter((size) => size > 0))].sort((a, b) => b - a);
  if (!(litres > 1e-9) || !known.length) return [];
  const slack = 1e-9 * Math.max(1, litres);
  // The largest size alone sets the number of cans, and the search then only looks for the mix of
  // that many with the least left over. For 12 litres in cans of 1, 2.5, 5 and 10 that is two
  // cans: 10 + 1 is too little, so 10 + 2.5 wins. The slack keeps a rounding error in a sum from
  // costing one more can.
  const n = Math.max(1, Math.ceil((litres - slack) / known[0]));
  const chosen = Math.min(n, TRIED);
  // Cans beyond the tried ones are fixed at the largest size. 205 litres need 21 cans of at most
  // 10: nine are fixed, and the other twelve must hold 115.
  const need = litres - (n - chosen) * known[0];
  let best: { counts: number[]; total: number } | null = null;
  const share = (at: number, left: number, total: number, counts: number[]) => {
    // The last size takes whatever cans remain, so each mix has exactly the chosen number. Larger
    // sizes are tried first and a tie does not replace the best, so the mix with more large cans
    // stays.
    if (at === known.length - 1) {
      const whole = total + left * known[at];
      if (whole + slack >= need && (!best || whole < best.total - slack)) best = { counts: [...counts, left], total: whole };
      return;
    }
    for (let count = left; count >= 0; count--) share(at + 1, left - count, total + count * known[at], [...counts, count]);
  };
  share(0, chosen, 0, []);
  const { counts } = best ?? { counts: [chosen] };
  return known.map((size, i) => ({ size, count: (counts[i] ?? 0) + (i ? 0 : n - chosen) })).filter(({ count }) => count > 0);
}

export interface Paint {
  area: number; // mm²
  litres: number;
  primer: number;
}

export function paintOf(area: number, { coats, primer, cover, primerCover, waste }: Coat): Paint {
  // Waste enlarges the painted surface, while the returned area stays net. With the defaults 20 m²
  // count as 21, which take 21 * 2 / 10 = 4.2 litres. Primer is one coat.
  const m2 = (area / 1e6) * (1 + waste / 100);
  return { area, litres: (m2 * coats) / cover, primer: primer ? m2 / primerCover : 0 };
}

export interface PaintSum extends Paint {
  cans: Can[];
  primerCans: Can[];
}

export function sumPaint(rows: readonly { paint?: Paint | null }[], { coat }: { coat?: Coat | null } = {}): PaintSum | null {
  const all = rows.flatMap(({ paint }) => paint ?? []);
  if (!all.length) return null;
  const sum = (key: keyof Paint) => all.reduce((total, each) => total + each[key], 0);
  const { cans } = coat ?? COAT_DEFAULTS;
  // Litres are added up before cans are chosen, so rooms share them: two rooms of 6 litres take 10
  // + 2.5, where each alone would take a can of 10.
  return { area: sum('area'), litres: sum('litres'), primer: sum('primer'), cans: fewestCans(sum('litres'), cans), primerCans: fewestCans(sum('primer'), cans) };
}

// Casings

export const CASING_DEFAULTS = { width: 70, stock: 2400, frame: 100, windows: false };
export type CasingSettings = typeof CASING_DEFAULTS;

/**
 * Null means no casings at all. Unlike a coat, a size out of range falls back to its default here
 * and does not refuse the rest.
 */
export function cleanCasings(raw: unknown): CasingSettings | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const given = raw as Partial<Record<keyof CasingSettings, unknown>>;
  const size = (key: 'width' | 'stock' | 'frame') => (typeof given[key] === 'number' && given[key] > 0 && given[key] <= 100_000 ? given[key] : CASING_DEFAULTS[key]);
  return { width: size('width'), stock: size('stock'), frame: size('frame'), windows: given.windows === true };
}

export interface CasingInput {
  id: number;
  kind: 'door' | 'window';
  mark: string;
  storey: number;
  width: number;
  height: number;
  wall: number; // thickness at the opening
  exterior: boolean;
  frame?: number;
}

export interface CasingRow extends Pick<CasingInput, 'id' | 'kind'> {
  sides: number;
  length: number;
  cuts: number[];
  jamb: { length: number; width: number } | null;
}

export interface Casings {
  rows: CasingRow[];
  cuts: number[];
  length: number;
  pieces: number; // stock lengths to buy
  jambLength: number;
}

export function casingsOf(openings: readonly CasingInput[], raw: unknown): Casings {
  const settings = cleanCasings(raw);
  if (!settings) return { rows: [], cuts: [], length: 0, pieces: 0, jambLength: 0 };
  const { width: W, frame, stock, windows } = settings;
  const rows = openings.filter(({ kind, width, height }) => (kind === 'door' || windows) && width > 0 && height > 0).map((one): CasingRow => {
    const sides = one.exterior ? 1 : 2;
    // The jamb lining covers what the frame leaves of the wall's thickness; half a millimetre or
    // less gets none.
    const deep = one.wall - (one.frame && one.frame > 0 ? one.frame : frame);
    // The length follows the middle of the casing, while the cuts reach its outer corners. A door
    // of 900 by 2100 with casings 70 wide has 5240 a side, cut as 2170, 2170 and 1040.
    return {
      id: one.id, kind: one.kind, sides,
      length: sides * (2 * one.height + one.width + 2 * W),
      cuts: Array.from({ length: sides }, () => [one.height + W, one.height + W, one.width + 2 * W]).flat(),
      jamb: deep > 0.5 ? { length: 2 * one.height + one.width, width: deep } : null,
    };
  });
  const cuts = rows.flatMap((row) => row.cuts);
  // All cuts are packed together, so an offcut from one opening can serve another.
  return { rows, cuts, length: rows.reduce((sum, { length }) => sum + length, 0), pieces: stockPieces(cuts, stock), jambLength: rows.reduce((sum, { jamb }) => sum + (jamb?.length ?? 0), 0) };
}

/// Stock lengths for some pieces, the longest cut first. A piece that is longer than one is put together.
export function stockPieces(cuts: readonly number[], stock: number): number {
  // What is still free on each stock length already begun. Stock must be above zero, which the
  // cleaned settings ensure.
  const left: number[] = [];
  let whole = 0;
  for (const cut of [...cuts].sort((a, b) => b - a)) {
    // A cut of 5000 from stock of 2400 uses up two whole lengths, and only its remaining 200 looks
    // for an offcut.
    whole += Math.floor(cut / stock);
    const rest = cut % stock;
    if (rest < 0.1) continue;
    // The first offcut that is long enough is taken. Both sides of a door with cuts of 2170, 2170
    // and 1040 need five lengths of 2400: one for each long cut, and a fifth that holds both short
    // ones.
    const at = left.findIndex((free) => free >= rest);
    if (at < 0) left.push(stock - rest);
    else left[at] -= rest;
  }
  return whole + left.length;
}
