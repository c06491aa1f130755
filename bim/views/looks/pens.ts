/// A view's own pens: a category, the elements of a type or single elements drawn with another weight, dash or
/// colour in that view only. With them stands the hand that draws the view. A view's record is one text of the
/// project, so each change is one step.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { ScenePen } from '../../plan/scene/scene';
import { splitKey } from '../keys';
import type { Callout } from '../records/callouts';
import { normHand, setHandIn, VIEWPENS_PSET, type Hand } from '../records/hands';
import { listOf, readRows, recordOf, within, writeRows } from '../../write/rows';
import type { Template } from '../records/templates';

export const PEN_DASHES = ['solid', 'dashed', 'dotted', 'dashdot'] as const;
/// Tokens of the plan's style.
export const PEN_COLORS = ['ink', 'ink-3', 'layer-red', 'layer-orange', 'layer-ochre', 'layer-green', 'layer-cyan', 'layer-blue', 'layer-violet', 'layer-magenta'] as const;
export const PEN_CLASSES = [
  'IfcSlab', 'IfcRoof', 'IfcColumn', 'IfcBeam', 'IfcStair', 'IfcRamp', 'IfcRailing', 'IfcFurniture', 'IfcFurnishingElement', 'IfcFlowTerminal', 'IfcLightFixture', 'IfcPipeSegment',
  'IfcDuctSegment', 'IfcSpace',
] as const;
export const PEN_CATEGORIES: readonly string[] = ['wall', 'door', 'window', 'drafting', 'dimension', ...PEN_CLASSES];

/// Later ones name fewer elements and win.
const RANK = { category: 1, type: 2, element: 3 } as const;
const MOST = 500; // overrides a view
const LONGEST = 80; // characters of what an override is for

export interface PenOverride {
  id: string;
  scope: { by: keyof typeof RANK; value: string };
  weight: number | null; // 0.5 to 8; null keeps the drawing's own
  dash: (typeof PEN_DASHES)[number];
  color: string; // one of PEN_COLORS, or empty
}

/// What a pen is asked for.
export interface PenItem {
  kind: string; // "wall", "door", "window", "drafting", "dimension" or another
  cls?: string;
  typeKey?: string;
  guid?: string;
}

/// An override as it can be kept; nothing when it says nothing.
export function cleanOverride(raw: unknown): PenOverride | null {
  const { id, scope, weight, dash, color } = recordOf(raw);
  const { by, value } = recordOf(scope);
  if (typeof by !== 'string' || !Object.hasOwn(RANK, by) || typeof value !== 'string' || !value) return null;
  if (by === 'category' && !PEN_CATEGORIES.includes(value)) return null;
  const clean: PenOverride = {
    id: typeof id === 'string' || typeof id === 'number' ? String(id) : '',
    scope: { by: by as keyof typeof RANK, value: value.slice(0, LONGEST) },
    weight: typeof weight === 'number' && weight > 0 ? within(weight, 0.5, 8) : null,
    dash: PEN_DASHES.find((each) => each === dash) ?? 'solid',
    color: PEN_COLORS.find((each) => each === color) ?? '',
  };
  return clean.weight === null && clean.dash === 'solid' && !clean.color ? null : clean;
}

const hits = ({ scope: { by, value } }: PenOverride, { kind, cls = '', typeKey, guid }: PenItem): boolean => {
  if (by === 'type') return value === typeKey;
  if (by === 'element') return value === guid;
  return value === kind || (value.startsWith('Ifc') && cls.toLowerCase().startsWith(value.toLowerCase()));
};

/// The pen of an item: of what fits best, else of the later one.
export function penFor(overrides: readonly PenOverride[], item: PenItem): ScenePen | null {
  let best: PenOverride | null = null;
  for (const each of overrides) if (hits(each, item) && (!best || RANK[each.scope.by] >= RANK[best.scope.by])) best = each;
  return best && { w: best.weight ?? 0, dash: best.dash, color: best.color };
}

// Records

/// Whether a key names a view that can have pens.
export const isPenView = (key: string): boolean => ['plan', 'rcp', 'callout', 'elevation', 'section', 'drafting'].includes(splitKey(key)?.kind ?? '');

const penRows = (w: ModelWriter) => [...readRows(w, VIEWPENS_PSET)].filter(([key, row]) => isPenView(key) && row.format === 'orvane-viewpens' && Array.isArray(row.pens));

const pensOf = (pens: unknown): PenOverride[] => listOf(pens).slice(0, MOST).flatMap((pen) => cleanOverride(pen) ?? []);

/// By view key. Views without any are left out.
export const readViewPens = (w: ModelWriter): Map<string, PenOverride[]> =>
  new Map(penRows(w).map(([key, { pens }]) => [key, pensOf(pens)] as const).filter(([, pens]) => pens.length));

export const readViewHands = (w: ModelWriter): Map<string, Hand> =>
  new Map(penRows(w).flatMap(([key, row]) => {
    const hand = normHand(row.hand);
    return hand ? [[key, hand] as const] : [];
  }));

/// Stores a view's overrides inside a running change. Its hand stays.
export function setPensIn(w: ModelWriter, key: string, list: readonly unknown[]): { id: number; ids: number[] } {
  if (!isPenView(key)) refuse('model.err.pens.view');
  const pens = pensOf(list);
  const hand = readViewHands(w).get(key);
  return writeRows(w, VIEWPENS_PSET, [[key, pens.length || hand ? { format: 'orvane-viewpens', pens, ...(hand && { hand }) } : null]]);
}

export function setViewPens(key: string, list: readonly unknown[]) {
  const given = structuredClone(list);
  return op((w) => setPensIn(w, key, given));
}

/// Stores the hand that draws a view; nothing for a ruler. Its overrides stay.
export const setViewHand = (key: string, hand: Hand | null) =>
  op((w) => {
    if (!isPenView(key)) refuse('model.err.pens.view');
    setHandIn(w, key, normHand(hand));
    return { id: w.index.ofType('IFCPROJECT')[0], ids: [] };
  });

// Which hand draws a view

export interface HandContext {
  hands: ReadonlyMap<string, Hand>; // by view key
  callouts: readonly Pick<Callout, 'id' | 'parent'>[];
  templates: readonly Pick<Template, 'name' | 'hand'>[];
  templateOf(key: string): string;
  alias(key: string): string;
}

export interface EffectiveHand extends Hand {
  key: string; // of the view that has it
  from: 'own' | 'parent' | 'template';
  template?: string;
}

const MOST_STEPS = 60;

/// A callout without a hand of its own is drawn as the view that it lies in. A template's hand comes before the view's.
export function effectiveHand(key: string, ctx: HandContext, depth = 0): EffectiveHand | null {
  if (!key || depth > MOST_STEPS) return null;
  const at = ctx.alias(key);
  const own = ctx.hands.get(at);
  const callout = ctx.callouts.find(({ id }) => `callout:${id}` === at);
  if (callout && !own) {
    const above = effectiveHand(callout.parent, ctx, depth + 1);
    return above && { ...above, from: above.from === 'template' ? 'template' : 'parent' };
  }
  const name = callout ? '' : ctx.templateOf(at);
  const hand = name ? ctx.templates.find((each) => each.name === name)?.hand : null;
  if (hand) return { ...hand, key: at, from: 'template', template: name };
  return own ? { ...own, key: at, from: 'own' } : null;
}
