/// The bill: like parts of the model on one line each, with what they add up to. What has no price yet stands among the
/// others, so that nobody takes a part for the whole.

import { norm } from '../quantities/measured/match';
import type { MeasuredPart } from '../quantities/measured/elements';
import { type CostResult, chapterParts, type PricedLine, quantityFor, type Unpriced } from './calc';
import { cleanPriceRow, idOf, type PriceRow, type Unit, UNITS } from './prices';

export const GROUPINGS = ['kind', 'chapter', 'storey'] as const;
export type Grouping = (typeof GROUPINGS)[number];

export interface BillLine {
  key: string;
  group: string;
  label: string; // "Casement window 1000 × 1200", "Sand-lime brick"
  cls: string;
  piece: boolean; // bought as a whole
  unit: Unit | '';
  qty: number; // in the unit
  row: PriceRow | null;
  cents: number | null; // null: without a price
  ids: number[];
  offers: Unit[]; // units in which it can be measured
}

/// IFC2X3 tells plain walls and members from others by a class of their own, which says nothing of what they cost.
const kindOf = (cls: string) => cls.replace(/(STANDARDCASE|ELEMENTEDCASE)$/, '');
const METRIC: Unit[] = ['item', 'm2', 'm3', 'm', 'kg'];

export function billOf({ lines, unpriced }: Pick<CostResult, 'lines' | 'unpriced'>, rows: readonly PriceRow[], by: Grouping): BillLine[] {
  const known = new Map(rows.map((row) => [row.id, row]));
  const bill = new Map<string, BillLine & { seen: Set<number> }>();
  const put = (part: Pick<PricedLine, 'id' | 'cls' | 'label' | 'material' | 'storey'>, row: PriceRow | null, unit: Unit | '', qty: number, cents: number | null, offers: Unit[]) => {
    const piece = !part.material;
    const label = part.material || part.label;
    const group = by === 'storey' ? part.storey : by === 'chapter' ? (row?.chapter ?? '') : kindOf(part.cls);
    const key = [group, label, row?.id ?? '', unit].join('\n');
    let line = bill.get(key);
    if (!line) bill.set(key, (line = { key, group, label, cls: part.cls, piece, unit, qty: 0, row, cents: cents === null ? null : 0, ids: [], offers, seen: new Set() }));
    line.qty += qty;
    if (cents !== null) line.cents = (line.cents ?? 0) + cents;
    if (!line.seen.has(part.id)) line.ids.push(part.id);
    line.seen.add(part.id);
  };
  for (const line of lines) {
    const row = known.get(line.price) ?? null;
    put(line, row, line.unit, line.qty ?? 0, line.cents, line.unit ? [line.unit] : []);
  }
  for (const line of unpriced) {
    const offers = offersOf(line.part);
    const unit = line.why === 'noprice' ? (offers[0] ?? 'item') : '';
    put(line, line.why === 'noqty' ? rowFor(line, rows) : null, unit, unit ? (quantityFor(line.part, { unit, density: null }) ?? 0) : 0, null, offers);
  }
  const order = new Intl.Collator(undefined, { numeric: true });
  return [...bill.values()].map(({ seen: _, ...line }) => line).sort((a, b) => Number(!a.group) - Number(!b.group) || order.compare(a.group, b.group) || Number(b.piece) - Number(a.piece) || order.compare(a.label, b.label));
}

const rowFor = ({ material, label }: Unpriced, rows: readonly PriceRow[]) => rows.find(({ match }) => match.some((keyword) => norm(material || label).includes(keyword))) ?? null;

/// Pieces are counted; of others, faces are priced by area and the rest by volume.
function offersOf(part: MeasuredPart): Unit[] {
  const measured = METRIC.filter((unit) => part[UNITS[unit].of] !== undefined);
  return part.count === undefined ? measured.filter((unit) => unit !== 'item') : measured;
}

/// The price table after a price was typed for one line of the bill. A row that prices other lines too keeps its price
/// for them: the line gets a row of its own, whose longer keyword wins.
export function withPrice(rows: readonly PriceRow[], bill: readonly BillLine[], line: BillLine, price: number, unit: Unit): PriceRow[] {
  const keyword = norm(line.label);
  const { row } = line;
  const alone = row && !bill.some((other) => other.row?.id === row.id && norm(other.label) !== keyword);
  if (row && (alone || row.match.includes(keyword))) {
    // what people type is the whole price; the share of labour stays as long as it fits
    const lab = Math.min(row.lab, price);
    return rows.map((each) => (each.id === row.id ? { ...each, mat: price - lab, lab, unit } : each));
  }
  const made = cleanPriceRow({ id: idOf(line.label, new Set(rows.map(({ id }) => id))), match: [keyword], classes: line.piece ? [line.cls] : [], unit, mat: price, lab: 0, name: line.label, waste: row?.waste, density: row?.density, chapter: row?.chapter }).row;
  return made ? [...rows, made] : [...rows];
}

/// What a chapter and those above it come to, for headings.
export const chapterTitle = (chapter: string): string => {
  const { code, title } = chapterParts(chapter);
  return [code, title].filter(Boolean).join(' ');
};
