/// What it takes to buy an element: a price, how long it takes to come, who sells it and where it is offered.

import { refuse } from '../../base/refusal';
import { cleanCurrency } from '../cost/money';
import { dropSet } from '../model/project/info';
import { parseDay } from '../planning/days';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';

/**
 * Reading, writing and the search in purchaseLines all go by this name, so elements stored under
 * another one would no longer be found.
 */
export const PURCHASE_PSET = 'Orvane_Purchase';

/// The fields in their order, each with its longest text.
export const PURCHASE_FIELDS = { price: 20, currency: 3, leadDays: 10, supplier: 120, article: 80, link: 500, quoted: 10, note: 300 } as const;
export type PurchaseField = keyof typeof PURCHASE_FIELDS;
export type Purchase = Partial<Record<PurchaseField, string>>;
/**
 * The names under which the fields are stored in the set; renaming one cuts off values already
 * saved.
 */
const NAMES: Record<PurchaseField, string> = { price: 'UnitPrice', currency: 'Currency', leadDays: 'LeadDays', supplier: 'Supplier', article: 'Article', link: 'Link', quoted: 'Quoted', note: 'Note' };

/// Whatever stands round the number, also "kr. 99", "Rs. 1,500" and "1.250.000".
export function parsePrice(text: string): number | null {
  // A point or comma right after a letter belongs to the abbreviation and goes first. Otherwise
  // "kr. 99" would leave ".99".
  let plain = text.replace(/(\p{L})\s*[.,]/gu, '$1').replace(/[^\d.,-]/g, '');
  const [point, comma] = [plain.lastIndexOf('.'), plain.lastIndexOf(',')];
  // With both signs the later one is the decimal sign: "1.234,50" and "1,234.50" both give
  // 1234.50. A lone comma is decimal only before one or two final digits, so "12,5" is 12.5 and
  // "1,500" is 1500.
  if (point >= 0 && comma >= 0) plain = point > comma ? plain.replaceAll(',', '') : plain.replaceAll('.', '').replace(',', '.');
  else if (comma >= 0) plain = /^-?\d*,\d{1,2}$/.test(plain) ? plain.replace(',', '.') : plain.replaceAll(',', '');
  else if (/^-?\d{1,3}(\.\d{3}){2,}$/.test(plain)) plain = plain.replaceAll('.', '');
  else plain = plain.replace(/\.(?=.*\.)/g, '');
  // The test for a digit is needed because Number turns an empty text into 0, which would pass as
  // a price.
  const price = /\d/.test(plain) ? Number(plain) : NaN;
  // NaN fails both comparisons and so gives null, as do negative prices. Zero is allowed.
  return price >= 0 && price < 1e12 ? Math.round(price * 100) / 100 : null;
}

/**
 * A number without a unit counts as days; a month is taken as 30.
 */
const DAYS: [RegExp, number][] = [[/^(|d|days?)$/, 1], [/^(w|wks?|weeks?)$/, 7], [/^(m|mo|months?)$/, 30]];

/// "2 weeks" as 14 days.
export function parseLeadDays(text: string): number | null {
  // Text that doesn't match leaves number undefined and ends as null. "1,5 weeks" becomes 1.5
  // times 7, or 10.5, and is rounded to 11.
  const [, number, unit = ''] = /^\s*(\d+(?:[.,]\d+)?)\s*([a-z]*)\s*$/i.exec(text) ?? [];
  const factor = DAYS.find(([words]) => words.test(unit.toLowerCase()))?.[1];
  const days = number && factor ? Number(number.replace(',', '.')) * factor : NaN;
  return days >= 0 && days <= 3650 ? Math.round(days) : null;
}

/**
 * Null means unreadable. Fields not listed here are kept as typed. Prices get two decimals, so
 * "99" and "99,00" are stored alike and can share a line in purchaseLines.
 */
const READ: Partial<Record<PurchaseField, (text: string) => string | null>> = {
  price: (text) => parsePrice(text)?.toFixed(2) ?? null,
  leadDays: (text) => parseLeadDays(text)?.toString() ?? null,
  currency: (text) => cleanCurrency(text) || null,
  link: (text) => (/^https?:\/\/[^\s<>"]+$/i.test(text) ? text : null),
  quoted: (text) => (parseDay(text) === undefined ? null : text),
};

/// A field that can't be read is left out and named; the others stay.
export function cleanPurchase(raw: Readonly<Record<string, unknown>>): { purchase: Purchase; errors: { field: PurchaseField; key: string }[] } {
  const purchase: Purchase = {};
  const errors: { field: PurchaseField; key: string }[] = [];
  for (const [name, most] of Object.entries(PURCHASE_FIELDS) as [PurchaseField, number][]) {
    const read = READ[name];
    // Fields with a reader may be 20 characters longer before they are read, which leaves room for
    // words round the number. A link is stored as typed, so it gets no such allowance.
    const text = String(raw[name] ?? '').trim().slice(0, read && name !== 'link' ? most + 20 : most);
    // Blank fields are neither set nor reported, so setPurchase has to see to clearing them
    // itself.
    if (!text) continue;
    const value = read ? read(text) : text;
    if (value === null) errors.push({ field: name, key: `purchase.err.${name}` });
    else purchase[name] = value;
  }
  return { purchase, errors };
}

export function readPurchase(w: ModelWriter, id: number): Purchase | null {
  const set = w.readPset(id, PURCHASE_PSET);
  if (!set) return null;
  // Stored values go through the same cleaning as typed ones. Those that can't be read are dropped
  // silently, and a set with nothing usable counts as no purchase.
  const { purchase } = cleanPurchase(Object.fromEntries(Object.entries(NAMES).map(([field, name]) => [field, set[name]])));
  return Object.keys(purchase).length ? purchase : null;
}

/// Writes what was typed into some fields; empty texts clear them.
export const setPurchase = (guids: readonly string[], changes: Purchase) =>
  op((w) => {
    const { purchase, errors: [error] } = cleanPurchase(changes);
    // One unreadable field refuses the whole change before anything is written.
    if (error) refuse(error.key);
    // Repeated guids are taken once and those no longer in the model are skipped; it is refused
    // only if none remain.
    const ids = [...new Set(guids)].flatMap((guid) => w.productByGuid(guid) ?? []);
    if (!ids.length) refuse('model.err.gone');
    for (const id of ids) {
      // The order matters: stored values, then blanks for the fields being changed, then their
      // cleaned values. Without the blanks, a cleared price would keep its old value, since
      // cleanPurchase leaves empty fields out.
      const next = { ...readPurchase(w, id), ...Object.fromEntries(Object.keys(changes).map((name) => [name, ''])), ...purchase };
      // When no field has text left the set itself goes; otherwise only the changed fields are
      // written.
      if (!Object.values(next).some(Boolean)) dropSet(w, id, PURCHASE_PSET);
      else w.upsertPset(id, PURCHASE_PSET, (Object.keys(changes) as PurchaseField[]).map((name) => [NAMES[name], 'IFCTEXT', next[name] ?? '']));
    }
    return { id: ids[0], ids };
  });

export interface PurchaseLine {
  name: string;
  purchase: Purchase;
  ids: number[];
  total: number | null;
}

/// Like elements with one offer on one line.
export function purchaseLines(w: ModelWriter, nameOf: (id: number) => string): { lines: PurchaseLine[]; totals: Map<string, number>; lead: number; missing: number } {
  const lines = new Map<string, PurchaseLine>();
  for (const set of w.index.withText('IFCPROPERTYSET', 'Name', PURCHASE_PSET)) {
    for (const relation of w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition')) {
      for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) {
        const purchase = readPurchase(w, id);
        if (!purchase) continue;
        const name = nameOf(id);
        // cleanPurchase fills fields in a fixed order, so equal offers give equal JSON.
        const key = JSON.stringify([name, purchase]);
        const line = lines.get(key);
        if (line) line.ids.push(id);
        else lines.set(key, { name, purchase, ids: [id], total: null });
      }
    }
  }
  const totals = new Map<string, number>();
  const all = [...lines.values()].map((line) => {
    // Without a price the total stays null and the line counts as missing. A price of "0.00" is a
    // text and passes, with a total of 0.
    if (!line.purchase.price) return line;
    // Rounded in cents, so that three at 19.99 give 59.97 without a binary remainder.
    const total = Math.round(Number(line.purchase.price) * 100 * line.ids.length) / 100;
    const currency = line.purchase.currency ?? '';
    // Currencies are never added together; each has its own sum.
    totals.set(currency, Math.round(((totals.get(currency) ?? 0) + total) * 100) / 100);
    return { ...line, total };
  });
  // lead is the longest time, not the sum: lines of 14 and 30 days give 30. missing counts lines,
  // not elements.
  return { lines: all, totals, lead: all.reduce((most, { purchase }) => Math.max(most, Number(purchase.leadDays ?? 0)), 0), missing: all.filter(({ total }) => total === null).length };
}
