/// Colour looks: the whole model in one colour ("white"), or each kind of element in its own ("pastel"). A
/// look with changed colours is kept as a scheme of the format "halvyn-color-scheme".

import type { ElementIndex } from '../index/entry-index';
import { ELEMENT_KINDS, type ElementKind, isGlass, kindOfClass } from './kinds';
import { colorsOf, type Legend, type LegendRow } from './legend';
import { cleanColor, PASTEL, type Theme, WHITE } from './palette';

export type Look = 'white' | 'pastel';

/**
 * The look decides which of the two optional parts is used: "white" for the one colour, "kinds"
 * for the pastel colours.
 */
export interface LookScheme {
  format: string;
  version: 1;
  look: Look;
  keepGlass: boolean; // glass keeps its own see-through look; white only
  white?: string;
  kinds?: { kind: ElementKind; color: string }[]; // all, in their order
}

export const LOOK_FORMAT = 'halvyn-color-scheme';

/**
 * Any look but "white" gives pastel, and any theme but "dark" gives light. The option for glass
 * has no effect on pastel, which colours windows and curtain walls too.
 */
export function lookBy(index: ElementIndex, look: string, { theme = 'light' as Theme, keepGlass = true } = {}): Legend {
  const shade: Theme = theme === 'dark' ? 'dark' : 'light';
  if (look === 'white') return build(index, 'white', () => WHITE[shade], keepGlass);
  return build(index, 'pastel', (kind) => PASTEL[kind][shade], false);
}

/**
 * A scheme holds one colour per kind and no theme, so whatever it leaves out is filled from the
 * light palette.
 */
export function applyLookScheme(index: ElementIndex, { look, white, kinds = [], keepGlass }: LookScheme): Legend {
  const colors = new Map(kinds.map(({ kind, color }) => [kind, color]));
  const colorOf = (kind: ElementKind) => (look === 'white' ? (white ?? WHITE.light) : (colors.get(kind) ?? PASTEL[kind].light));
  return { ...build(index, look, colorOf, look === 'white' && keepGlass), scheme: true, missing: false, unmatched: 0 };
}

/**
 * Sorts the elements into rows by their class. Both callers pass keepGlass as true for the white
 * look alone.
 */
function build(index: ElementIndex, look: Look, colorOf: (kind: ElementKind) => string, keepGlass: boolean): Legend {
  const row = (label: string, value: string, color: string, kind?: string): LegendRow => ({ label, value, kind, color, keys: [], count: 0 });
  const white = look === 'white' ? row('white', 'all', colorOf('other')) : null;
  const rows = new Map(ELEMENT_KINDS.map((kind) => [kind, row(kind, kind, colorOf(kind), kind)]));
  for (const [id, cls] of index.values('cls')) {
    // Glass that is skipped here gets into no row, so it has no entry in colorOf and lookFill
    // returns nothing for it.
    if (keepGlass && isGlass(String(cls))) continue;
    (white ?? rows.get(kindOfClass(String(cls)))!).keys.push(index.keyBase + id);
  }
  // The white row stays even without elements, while pastel kinds that the model lacks are
  // dropped. The map was filled in the order of ELEMENT_KINDS, which gives the legend its order.
  const all = white ? [white] : [...rows.values()].filter(({ keys }) => keys.length);
  for (const each of all) each.count = each.keys.length;
  return { kind: 'category', look, keepGlass, legend: all, colorOf: colorsOf(all) };
}

/**
 * Takes the colours from the legend rows, not from colorOf, so a colour changed in a row is what
 * gets kept. Kinds without a row get their light pastel, which makes the list complete for other
 * models.
 */
export function lookSchemeOf({ look = 'pastel', keepGlass, legend }: Legend): LookScheme {
  const scheme = { format: LOOK_FORMAT, version: 1 as const, look, keepGlass: !!keepGlass };
  if (look === 'white') return { ...scheme, white: legend[0]?.color ?? WHITE.light };
  const colors = new Map(legend.map((row) => [row.kind, row.color]));
  return { ...scheme, kinds: ELEMENT_KINDS.map((kind) => ({ kind, color: colors.get(kind) ?? PASTEL[kind].light })) };
}

/**
 * "look" means that the value names no known look, "rows" that its colours can't be used: a bad
 * white, or kinds that are no list.
 */
export type ReadLook = { ok: true; scheme: LookScheme } | { ok: false; error: 'look' | 'rows' };

/// Reads a scheme from a file's parsed text, whatever that holds.
export function readLookScheme(value: unknown): ReadLook {
  const given = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>;
  const { look } = given;
  if (look !== 'white' && look !== 'pastel') return { ok: false, error: 'look' };
  // Glass keeps its look unless the file says false outright; a missing entry counts as true.
  const scheme = { format: String(given.format ?? LOOK_FORMAT), version: 1 as const, look, keepGlass: given.keepGlass !== false } satisfies LookScheme;
  if (look === 'white') {
    const white = cleanColor(given.white);
    return white ? { ok: true, scheme: { ...scheme, white } } : { ok: false, error: 'rows' };
  }
  if (!Array.isArray(given.kinds)) return { ok: false, error: 'rows' };
  const rows = given.kinds as (Record<string, unknown> | null)[];
  // Going through the known kinds puts them in order and drops unknown ones. The first row of a
  // kind counts, and a missing or malformed colour becomes the light pastel instead of failing the
  // whole file.
  const kinds = ELEMENT_KINDS.map((kind) => ({ kind, color: cleanColor(rows.find((row) => row?.kind === kind)?.color) ?? PASTEL[kind].light }));
  return { ok: true, scheme: { ...scheme, kinds } };
}

/// The colour that a look gives an element, or nothing for one that keeps its own.
export function lookFill(legend: Legend | null | undefined, key: number): string | undefined {
  // Only legends of a look answer here; a legend by value or by room number has no look and gives
  // nothing.
  return legend?.look ? legend.colorOf.get(key) : undefined;
}

export type FacePoint = readonly [x: number, y: number, depth: number]; // depth grows away from the eye

export interface LookGroup {
  key: number; // of its first triangle
  color: string;
  polys: [x: number, y: number][][];
}

/// The coloured faces of a plan, elevation or section, the nearest last.
export function lookFaces(view: { faces?: readonly { key: number; tri: readonly (readonly FacePoint[])[] }[] }, legend: Legend | null | undefined): LookGroup[] {
  const triangles = (view.faces ?? []).flatMap(({ key, tri }) => {
    const color = lookFill(legend, key);
    if (!color) return [];
    // The mean depth of the three corners stands for the whole triangle: corners at 1, 2 and 6
    // sort as 3.
    return tri.map((points) => ({ key, color, points, depth: (points[0][2] + points[1][2] + points[2][2]) / 3 }));
  });
  const groups: LookGroup[] = [];
  for (const { key, color, points } of triangles.sort((a, b) => b.depth - a.depth)) {
    // Only neighbours in the depth order are joined. Joining all triangles of one colour would
    // move some past others that must cover them or be covered. A group can therefore hold several
    // elements, and its key names just the first.
    if (groups.at(-1)?.color !== color) groups.push({ key, color, polys: [] });
    groups.at(-1)!.polys.push(points.map(([x, y]) => [x, y]));
  }
  return groups;
}
