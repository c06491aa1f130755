/// What documents for a client say of the project beyond its schedules: areas, the answer to the brief, massing options,
/// costs, and what changed since the drawings last went out.

import { formatLocale } from '../../../shell/texts/i18n';
import { readOptionSets } from '../../building/massing/mass-options';
import { classLabel } from '../../core/class-names';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { fmtArea, getDisplayUnits } from '../../core/units';
import { writerOf } from '../../core/writer-of';
import { billOf } from '../../cost/bill';
import { costOf } from '../../cost/total';
import { nextTurn } from '../../ifc/api';
import { readLevels } from '../../model/levels';
import { readHistory, unpackPrints, type Prints } from '../../sheets/history';
import { keptPrints } from '../../sheets/issue';
import { allPrints } from '../../sheets/element-prints';
import type { DocTable } from '../../sheets/documents/offered';
import { answer, readBrief } from '../brief/brief';
import { drawnRooms } from '../brief/drawn-rooms';

type Say = HalvynContext['t'];
/**
 * A string is a sentence, a DocTable a table, and null means that the project has nothing to say
 * here. Some fields have to wait, so callers must await the result.
 */
type Field = (app: HalvynContext, entry: ModelEntry) => Promise<string | DocTable | null> | string | DocTable | null;

/// The number alone: its unit stands in the head of the column, so that spreadsheets can count on.
const area = (m2: number) => fmtArea(m2 * 1e6, getDisplayUnits()).split(' ')[0];
/**
 * A column filled through area has to be named here, or its head lacks the unit that area strips
 * from the numbers.
 */
const AREAS = ['area', 'drawn', 'footprint', 'gross'];
/**
 * The unit is taken from a formatted zero: if that reads "0 m²", the second part goes behind the
 * column's text after a comma.
 */
const heads = (t: Say, ...names: string[]) => names.map((name) => [t(`pack.col.${name}`), AREAS.includes(name) && fmtArea(0, getDisplayUnits()).split(' ')[1]].filter(Boolean).join(', '));

/// The rooms of each level, from the lowest up, and of all.
const areas: Field = (app, entry) => {
  const { t } = app;
  const w = writerOf(entry);
  const rooms = drawnRooms(app);
  const names = new Map(readLevels(w).map(({ id, name }) => [id, name]));
  // A Map keeps its order of insertion, so rows follow readLevels, and rooms without a known level
  // come last under null.
  const levels = new Map([...names.keys(), null].map((id): [number | null, { n: number; m2: number }] => [id, { n: 0, m2: 0 }]));
  for (const room of rooms) {
    const storey = w.storeyOfId(room.id);
    // A storey that readLevels doesn't list falls back to the null entry, so no room is lost from
    // the rows.
    const level = levels.get(storey) ?? levels.get(null)!;
    level.n++;
    level.m2 += room.area;
  }
  const rows = [...levels].filter(([, { n }]) => n).map(([id, { n, m2 }]) => [(id !== null && names.get(id)) || '–', String(n), area(m2)]);
  // The total adds the areas as measured, not the rounded numbers printed above it, so the two can
  // differ in the last digit.
  return rows.length ? { head: heads(t, 'level', 'rooms', 'area'), rows: [...rows, [t('pack.total'), String(rooms.length), area(rooms.reduce((sum, room) => sum + room.area, 0))]], right: [false, true, true] } : null;
};

const brief: Field = (app, entry) => {
  const { t } = app;
  const { rows } = answer(readBrief(writerOf(entry)), drawnRooms(app));
  // A dash tells that no room was drawn for the request, which a zero would leave open.
  return rows.length ? { head: heads(t, 'asked', 'rooms', 'area', 'drawn', 'result'), rows: rows.map((row) => [row.name, String(row.count), area(row.asked), row.drawn.length ? area(row.area_drawn) : '–', t(`brief.status.${row.status}`)]), right: [false, true, true, true, false] } : null;
};

const options: Field = ({ t }, entry) => {
  const rows = readOptionSets(writerOf(entry)).flatMap(({ set, options: all }) => all.map((each) => [set, each.option, String(each.floors), area(each.footprint_m2), area(each.gross_m2), each.current ? t('pack.chosen') : '']));
  return rows.length ? { head: heads(t, 'set', 'option', 'floors', 'footprint', 'gross', 'result'), rows, right: [false, false, true, true, true, false] } : null;
};

/// Each kind of element with what it costs. What has no price yet is said, so that nobody takes a part for the whole.
const costs: Field = async ({ t }, entry) => {
  const { result, rows: prices, currency } = await costOf(entry);
  // Without a priced sum there is no table, even if there are unpriced elements.
  if (!result.grand) return null;
  const format = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 0 });
  const kinds = new Map<string, number>();
  // Groups of the same kind are added up, and those without cost get no row.
  for (const { group, cents } of billOf(result, prices, 'kind')) if (cents) kinds.set(group, (kinds.get(group) ?? 0) + cents);
  // What the kinds don't account for gets its own row, so that the rows add up to the total. With
  // a grand total of 100000 cents and kinds of 60000 and 25000, the others are 15000.
  const others = result.grand - [...kinds.values()].reduce((sum, cents) => sum + cents, 0);
  // Null cents mark the row that counts unpriced elements. Ids are made distinct first, so an
  // element with several unpriced entries counts once.
  const rows: [what: string, cents: number | null][] = [
    ...[...kinds].map(([cls, cents]): [string, number] => [classLabel(cls, 2), cents]),
    ...(others ? [[t('pack.others'), others] as [string, number]] : []),
    [t('pack.total'), result.grand],
    ...(result.unpriced.length ? [[t('pack.unpriced', { n: new Set(result.unpriced.map(({ id }) => id)).size }), null] as [string, null]] : []),
  ];
  // rows are for reading and plain is for reckoning: 123456 cents are shown as 1235 in the local
  // format but passed on as 1234.56.
  return {
    head: [t('pack.col.kind'), `${t('pack.col.cost')}, ${currency}`],
    rows: rows.map(([what, cents]) => [what, cents === null ? '–' : format.format(cents / 100)]),
    plain: rows.map(([what, cents]) => [what, cents === null ? '' : cents / 100]),
    right: [false, true],
  };
};

/// Since the last issue that remembers what the model was like.
const changes: Field = async ({ t }, entry) => {
  const w = writerOf(entry);
  // Searches from the end and skips issues without kept prints. The stage field takes the last
  // issue regardless, so the two may name different ones.
  const last = readHistory(w).issues.findLast(({ id }) => keptPrints(w, id));
  if (!last) return null;
  const rows = changedKinds(unpackPrints(keptPrints(w, last.id)), await allPrints(w, nextTurn));
  const what = [last.code, last.name, last.date].filter(Boolean).join(', ');
  // No change is still an answer, given as a sentence; null is kept for when there is no issue to
  // compare with.
  if (!rows.length) return t('pack.nochange', { issue: what });
  return { head: [t('pack.since', { issue: what }), ...heads(t, 'changed', 'added', 'removed')], rows: rows.map(({ cls, counts }) => [classLabel(cls, 2), ...counts.map(String)]), right: [false, true, true, true] };
};

/**
 * Elements are matched by guid. One that differs in p, g or both counts as changed once; s is not
 * compared.
 */
export function changedKinds(then: Prints, now: Prints): { cls: string; counts: [changed: number, added: number, removed: number] }[] {
  const kinds = new Map<string, [number, number, number]>();
  const count = (cls: string, at: 0 | 1 | 2) => {
    if (!kinds.has(cls)) kinds.set(cls, [0, 0, 0]);
    kinds.get(cls)![at]++;
  };
  for (const [guid, { p, g, c }] of now) {
    const before = then.get(guid);
    if (!before) count(c, 1);
    else if (before.p !== p || before.g !== g) count(c, 0);
  }
  // What is gone can only be counted under the kind it had then.
  for (const [guid, { c }] of then) if (!now.has(guid)) count(c, 2);
  return [...kinds].map(([cls, counts]) => ({ cls, counts })).sort((a, b) => a.cls.localeCompare(b.cls));
}

/// The stage that the drawings last went out for.
const stage: Field = ({ t }, entry) => {
  // An issue without a stage is described by its purpose instead.
  const last = readHistory(writerOf(entry)).issues.at(-1);
  return last ? t('pack.stage', { stage: last.stage || t(`issued.purpose.${last.purpose}`), issue: [last.code, last.name].filter(Boolean).join(' '), date: last.date || '–' }) : null;
};

export const FIELDS: Readonly<Record<string, Field>> = { areas, brief, options, costs, changes, stage };
