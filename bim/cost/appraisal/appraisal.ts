/// Whether a design pays: its floor areas by use, what building them costs, what they are sold or let for, and what is
/// left for the land. Money is in whole units of one currency, areas are in m².

import { csvText, readCsvCell } from '../../../base/csv';
import { csvRecords } from '../../../base/csv-records';
import { readOptionSets } from '../../building/massing/mass-options';
import { readAreas } from '../../spaces/areas';
import type { ModelWriter } from '../../write/writer';

export const LIMIT = { figure: 1e12, uses: 100 };

// Areas by use

export interface UseArea {
  use: string;
  gross: number;
  net: number;
  derived: boolean; // one of the two was worked out from the other
}

export interface Source {
  id: string; // "opt:" with the option's GlobalId, or "model"
  name: string; // of an option; the model has none
  current: boolean;
  areas: UseArea[];
}

export const cleanUse = (text: unknown): string => String(text ?? '').replace(/[\p{Cc}\s]+/gu, ' ').trim().slice(0, 60).trim();
export const useKey = (use: string): string => cleanUse(use).toLocaleLowerCase();

/// One row for each use; the first spelling stays.
export function mergeAreas(rows: readonly UseArea[]): UseArea[] {
  const found = new Map<string, UseArea>();
  for (const { use, gross, net, derived } of rows) {
    const row = found.get(useKey(use)) ?? { use, gross: 0, net: 0, derived: false };
    found.set(useKey(use), row);
    row.gross += Math.max(0, gross);
    row.net += Math.max(0, net);
    row.derived ||= derived;
  }
  return [...found.values()];
}

interface AreaOptions {
  share: number; // of the gross area that can be let, 0 when nobody said
  fallback: string; // for what names no use
}

/// What was drawn as rentable is net, every other drawn area gross. Without drawn areas all rooms together are one use:
/// nobody sells a kitchen.
export function modelAreas({ areas, rooms }: { areas: readonly { scheme: string; type: string; name: string; area: number }[]; rooms: readonly { area: number }[] }, { share, fallback }: AreaOptions): UseArea[] {
  const measured = mergeAreas(areas.filter(({ area }) => area > 0).map(({ scheme, type, name, area }) => ({ use: cleanUse(type) || cleanUse(name) || fallback, gross: scheme === 'rentable' ? 0 : area, net: scheme === 'rentable' ? area : 0, derived: false })));
  const known = measured.length ? measured : mergeAreas(rooms.filter(({ area }) => area > 0).map(({ area }) => ({ use: fallback, gross: 0, net: area, derived: false })));
  return known.map(({ use, gross, net }) => ({ use, gross: gross || (share ? net / share : 0), net: net || gross * share, derived: !(gross && net) }));
}

export function readSources(w: ModelWriter, rooms: readonly { area: number }[], options: AreaOptions): Source[] {
  const sets = readOptionSets(w);
  const found = sets.flatMap(({ set, options: masses }) =>
    masses.map(({ guid, option, current, gross_m2: gross, use }): Source => ({ id: `opt:${guid}`, name: sets.length > 1 ? `${set} · ${option}` : option, current, areas: [{ use: cleanUse(use) || options.fallback, gross, net: gross * options.share, derived: true }] })),
  );
  const areas = modelAreas({ areas: readAreas(w).map(({ area, ...each }) => ({ ...each, area: area / 1e6 })), rooms }, options);
  return areas.length ? [...found, { id: 'model', name: '', current: false, areas }] : found;
}

// Figures

/// Null for an empty text, NaN for what is no figure.
export function parseFigure(text: string): number | null {
  const plain = text.replace(/[\s\u00a0\u202f']/g, '');
  if (!plain) return null;
  const dotted = /^\d{1,3}(,\d{3})+(\.\d+)?$/.test(plain) ? plain.replaceAll(',', '') : plain.replace(/^(\d+),(\d*)$/, '$1.$2');
  const value = /^(\d+\.?\d*|\.\d+)$/.test(dotted) ? Number(dotted) : NaN;
  return value <= LIMIT.figure ? value : NaN;
}

export const RATES = ['build', 'sale', 'rent', 'yield'] as const; // per m² gross, net, net a year; per cent
export const DEAL = ['land', 'fees', 'spare', 'interest', 'months', 'profit'] as const; // money, per cent of building, the same, per cent a year, time, per cent of all costs
export type Rates = Partial<Record<(typeof RATES)[number], number | null>>;
export type Deal = Partial<Record<(typeof DEAL)[number], number | null>>;

export const RESULTS = ['value', 'building', 'fees', 'spare', 'land', 'interest', 'cost', 'profit', 'margin', 'residual'] as const;
export type Result = Record<(typeof RESULTS)[number], number | null>;

/// What is sold counts by its price, what is let by its rent over the yield. Land is paid for from the first day, the
/// building half of the time on average.
export function appraise(areas: readonly UseArea[], rates: Readonly<Record<string, Rates>>, deal: Deal): Result {
  let [value, building] = [0, 0];
  for (const { use, gross, net } of areas) {
    const rate = rates[useKey(use)] ?? {};
    building += gross * (rate.build ?? 0);
    value += rate.sale ? net * rate.sale : rate.rent && rate.yield ? (net * rate.rent) / (rate.yield / 100) : 0;
  }
  const part = (name: keyof Deal) => (deal[name] ?? 0) / 100;
  const [fees, spare, land] = [building * part('fees'), building * part('spare'), deal.land ?? 0];
  const time = part('interest') * ((deal.months ?? 0) / 12);
  const works = building + fees + spare;
  const interest = land * time + (works * time) / 2;
  const cost = works + land + interest;
  const profit = value - cost;
  // what the land may cost when the wanted profit is left
  const residual = (value / (1 + part('profit')) - works * (1 + time / 2)) / (1 + time);
  return { value, building, fees, spare, land, interest, cost, profit, margin: cost > 0 ? (profit / cost) * 100 : null, residual: value > 0 ? residual : null };
}

// Files

const COLUMNS = ['use', ...RATES] as const;

export const ratesToCsv = (rates: Readonly<Record<string, Rates>>, names: Readonly<Record<string, string>> = {}): string =>
  csvText([COLUMNS, ...Object.entries(rates).map(([key, rate]) => [names[key] ?? key, ...RATES.map((name) => rate[name] ?? '')])]);

/// Null when the text holds no rates.
export function ratesFromCsv(text: string): { rates: Map<string, Rates>; bad: number } | null {
  const [line] = text.split(/\r?\n|\r/, 1);
  const [head, ...records] = csvRecords(text, line.includes(';') && !line.includes(',') ? ';' : ',', LIMIT.uses + 1);
  const titles = head?.cells.map((cell) => cell.trim().toLowerCase()) ?? [];
  if (!titles.includes('use') || !RATES.some((name) => titles.includes(name))) return null;
  const rates = new Map<string, Rates>();
  let bad = 0;
  for (const { cells } of records) {
    const use = cleanUse(readCsvCell(cells[titles.indexOf('use')] ?? ''));
    if (!use) continue;
    const rate: Rates = {};
    for (const name of RATES) {
      const figure = parseFigure(cells[titles.indexOf(name)] ?? '');
      if (Number.isNaN(figure)) bad++;
      rate[name] = Number.isNaN(figure) ? null : figure;
    }
    rates.set(useKey(use), rate);
  }
  return { rates, bad };
}
