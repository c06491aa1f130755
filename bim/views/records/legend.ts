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

// Keynote files: a key and its text on each line, as offices keep them

export const MAX_NOTES = 20_000;
const HEADER = { key: /^(keynote|key|code|number|no\.?|id)$/i, text: /^(text|note|description|title|name|keynote)$/i };

export interface KeynoteFile {
  notes: Map<string, string>; // by key in small letters
  rows: number;
  bad: number; // lines without a key or a text
}

/// Cells are parted by tabs, by commas or semicolons after a quoted one, else at the first comma or semicolon.
export function parseKeynoteFile(file: string): KeynoteFile {
  const found: KeynoteFile = { notes: new Map(), rows: 0, bad: 0 };
  for (const [i, row] of file.replace(/^\uFEFF/, '').split(/\r\n|\r|\n/).entries()) {
    if (!row.trim()) continue;
    const [first, ...rest] = cellsOf(row);
    const [key, text] = [line(first, LONGEST.code), line(rest.join(' '), LONGEST.text)];
    if (!i && HEADER.key.test(key) && HEADER.text.test(text)) continue;
    if (!key || !text) {
      found.bad++;
      continue;
    }
    found.notes.set(key.toLowerCase(), text);
    if (++found.rows >= MAX_NOTES) break;
  }
  return found;
}

function cellsOf(row: string): string[] {
  if (row.includes('\t')) return row.split('\t');
  if (row.trimStart().startsWith('"')) return [...row.matchAll(/"((?:[^"]|"")*)"|[^,;]+/g)].map(([whole, quoted]) => quoted?.replaceAll('""', '"') ?? whole).filter((cell) => cell.trim());
  const at = row.search(/[,;]/);
  return at < 0 ? [row] : [row.slice(0, at), row.slice(at + 1)];
}

/// The words of a keynote file where it has a legend's keys, or their codes.
export const withNotes = (legend: readonly LegendEntry[], notes: KeynoteFile['notes']): LegendEntry[] =>
  legend.map((entry) => ({ ...entry, text: notes.get(entry.key.toLowerCase()) ?? notes.get((entry.key.split(' ').at(-1) ?? '').toLowerCase()) ?? entry.text }));

// A legend as text, a line for each entry

export const legendText = (legend: readonly LegendEntry[]): string => legend.map(({ n, text }) => `${n}\t${text}`).join('\n');

/// The legend as somebody left it: entries keep their numbers, stand in the order of their lines, and go with them.
export function legendFromText(text: string, legend: readonly LegendEntry[]): LegendEntry[] {
  const entries = new Map(legend.map((entry) => [entry.n, entry]));
  return text.split(/\r\n|\r|\n/).flatMap((row) => {
    const [, n, words = ''] = /^\s*(\d{1,3})[ \t]+(.*)$/.exec(row) ?? [];
    const entry = n === undefined ? undefined : entries.get(Number(n));
    if (!entry) return [];
    entries.delete(entry.n);
    return [{ ...entry, text: line(words, LONGEST.text) || entry.key }];
  });
}
