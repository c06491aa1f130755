/// Pictures of views for outside assistants: which view a request in words means, and the part of it that is wanted. What
/// they get wrong they are told in plain English, with what to ask for instead.

export interface Region {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export interface NamedView {
  name: string;
  ref: string;
  title: string;
  number?: string;
}

export const VIEW_KINDS = ['level', 'section', 'elevation', 'sheet'] as const;
export type ViewKind = (typeof VIEW_KINDS)[number];
export type ViewNames = Readonly<Record<`${ViewKind}s`, readonly NamedView[]>>;
export type ViewRequest = Partial<Record<ViewKind, unknown>>;

export function cleanRegion(given: unknown): Region | null {
  if (given === null || given === undefined) return null;
  if (!Array.isArray(given) || given.length !== 4 || !given.every((value) => typeof value === 'number' && Number.isFinite(value))) throw new Error("region is [x1, y1, x2, y2]: four numbers, in the view's own units.");
  const [x1, y1, x2, y2] = given as number[];
  const region = { x0: Math.min(x1, x2), y0: Math.min(y1, y2), x1: Math.max(x1, x2), y1: Math.max(y1, y2) };
  if (!(region.x1 > region.x0) || !(region.y1 > region.y0)) throw new Error('region has no area: give two different corners.');
  return region;
}

/// The one that is called so, or the only one whose name holds the text.
export function matchName(list: readonly NamedView[], asked: string): NamedView | null {
  const text = asked.trim().toLowerCase();
  if (!text) return null;
  const words = ({ name, title, number = '' }: NamedView) => [name, title, number].map((each) => each.toLowerCase());
  const exact = list.find((each) => [...words(each), each.ref.toLowerCase()].includes(text));
  const partial = list.filter((each) => words(each).some((word) => word.includes(text)));
  return exact ?? (partial.length === 1 ? partial[0] : null);
}

const MOST_NAMES = 60;
const listed = (list: readonly NamedView[]) => list.slice(0, MOST_NAMES).map(({ name }) => name).join(', ');

export function resolveView(view: ViewRequest, names: ViewNames, onScreen: string | null): { kind: ViewKind; entry: NamedView } {
  const given = VIEW_KINDS.filter((kind) => view[kind] !== undefined && view[kind] !== null && view[kind] !== '');
  if (given.length > 1) throw new Error(`Name one view: level, section, elevation or sheet (got ${given.join(' and ')}).`);
  const [kind] = given;
  if (!kind) {
    const entry = names.levels.find(({ ref }) => ref === onScreen);
    if (!entry) throw new Error(`No plan is on screen: say which view (level, section, elevation or sheet). Names: ${listed(VIEW_KINDS.flatMap((each) => names[`${each}s`]))}.`);
    return { kind: 'level', entry };
  }
  const asked = String(view[kind]);
  const entry = matchName(names[`${kind}s`], asked);
  if (!entry) throw new Error(`No ${kind} called ${JSON.stringify(asked)}. The ${kind}s that exist: ${listed(names[`${kind}s`])}.`);
  return { kind, entry };
}

/// A drawn page cut to a part of it, in mm from its lower left corner, as a picture of so many pixels.
export function cropSvg(svg: string, paperH: number, { x0, y0, x1, y1 }: Region, w: number, h: number): string {
  const box = [x0, paperH - y1, x1 - x0, y1 - y0].map((value) => Math.round(value * 1000) / 1000).join(' ');
  const FRAME = /width="[^"]*" height="[^"]*" viewBox="[^"]*"/;
  if (!FRAME.test(svg)) throw new Error('The drawing came back in a shape this picture does not know.');
  return svg.replace(FRAME, `width="${w}" height="${h}" viewBox="${box}"`);
}
