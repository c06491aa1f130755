/// How a linked model is drawn. A look that was stored or sent is made safe field by field.

export const LINK_STYLES = ['asis', 'pale', 'color', 'pen'] as const;
/**
 * These names are also the keys of the stored table, so renaming one would drop the widths that
 * were saved under it.
 */
export const LINK_KINDS = ['wall', 'slab', 'column', 'door', 'stair', 'service', 'other'] as const;

export type LinkKind = (typeof LINK_KINDS)[number];

export interface LineWidths {
  cut: number; // mm on paper
  view: number; // of what is seen beyond the cut
}

export interface LinkLook {
  show: boolean;
  style: (typeof LINK_STYLES)[number];
  color: string; // "#rrggbb"
  pen: number; // mm on paper
  seeThrough: number; // per cent
  weights: 'table' | 'model';
  table: Partial<Record<LinkKind, LineWidths>>;
}

const AS_IS = { color: '#555555', pen: 0.25 };

export const LINK_ID = /^link-\d+$/;

/**
 * `typeof` says "object" for null and for arrays too, so both are ruled out by hand.
 */
export const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * Null comes back only if the whole value is no record. A bad field falls back to its default and
 * leaves the others as they are.
 */
export function cleanLook(raw: unknown): LinkLook | null {
  if (!isRecord(raw)) return null;
  const { color, seeThrough } = raw;
  // NaN passes the type check but fails the range check below, and so ends as 0.
  const share = typeof seeThrough === 'number' ? Math.round(seeThrough) : 0;
  return {
    show: raw.show !== false,
    style: LINK_STYLES.find((style) => style === raw.style) ?? 'asis',
    color: typeof color === 'string' && /^#[0-9a-f]{6}$/i.test(color) ? color.toLowerCase() : AS_IS.color,
    pen: width(raw.pen) ?? AS_IS.pen,
    seeThrough: share >= 0 && share <= 100 ? share : 0,
    weights: raw.weights === 'table' ? 'table' : 'model',
    table: cleanTable(raw.table),
  };
}

export function cleanTable(raw: unknown): LinkLook['table'] {
  const table: LinkLook['table'] = {};
  // Going through the known kinds rather than the given keys leaves unknown ones out.
  for (const kind of isRecord(raw) ? LINK_KINDS : []) {
    const entry = (raw as Record<string, unknown>)[kind];
    // A bare width counts for both: 0.5 gives a cut and a view of 0.5.
    const [cut, view] = isRecord(entry) ? [width(entry.cut), width(entry.view)] : [width(entry), undefined];
    const either = cut ?? view;
    if (either !== undefined) table[kind] = { cut: either, view: view ?? either };
  }
  return table;
}

function width(value: unknown): number | undefined {
  const mm = typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value) : NaN;
  // NaN fails both comparisons. The range is checked before rounding to hundredths, so 0.123
  // becomes 0.12 and 0.04 is refused, not raised.
  return mm >= 0.05 && mm <= 2 ? Math.round(mm * 100) / 100 : undefined;
}
