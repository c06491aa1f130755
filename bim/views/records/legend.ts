/// Keynote legends: the numbered list on a sheet that explains the keys of a drawing.

import { line, naturally } from '../../write/rows';

export const LEGEND_KINDS = ['classification', 'layer'] as const;
export type LegendKind = (typeof LEGEND_KINDS)[number];
export const MAX_LEGEND = 500;

/// What a model offers: a classification's system and code, or the name of a layer.
export interface LegendOffer {
  kind: string; // any but "classification" is a layer
  key: string;
  code?: string;
  text?: string;
  count?: number; // of elements that carry it
}

export interface LegendEntry {
  n: number; // from 1
  kind: LegendKind;
  key: string;
  text: string;
  count: number;
}

export interface LegendOptions {
  notes?: ReadonlyMap<string, string>; // the person's own words, by key in small letters
  skip?(kind: LegendKind, key: string): boolean;
  max?: number;
}

const LONGEST = { key: 80, code: 40, text: 500 };

export function buildLegend(offers: readonly LegendOffer[], { notes = new Map(), skip = () => false, max = MAX_LEGEND }: LegendOptions = {}): LegendEntry[] {
  const found = new Map<string, Omit<LegendEntry, 'n'>>();
  for (const offer of offers) {
    const kind = offer.kind === 'classification' ? 'classification' : 'layer';
    const key = line(offer.key, LONGEST.key);
    const name = `${kind} ${key.toLowerCase()}`;
    if (!key || found.has(name) || skip(kind, key)) continue;
    const text = notes.get(key.toLowerCase()) ?? notes.get(line(offer.code, LONGEST.code).toLowerCase()) ?? offer.text;
    found.set(name, { kind, key, text: line(text, LONGEST.text) || key, count: Math.max(0, Math.round(offer.count ?? 0)) || 0 });
  }
  return [...found.values()]
    .sort((a, b) => LEGEND_KINDS.indexOf(a.kind) - LEGEND_KINDS.indexOf(b.kind) || naturally(a.key, b.key))
    .slice(0, max)
    .map((entry, i) => ({ n: i + 1, ...entry }));
}
