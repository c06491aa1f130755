/// What elements say of themselves as schedules, beside those that every model has. A table stands there once the model
/// has something for it.

import type { Translate } from '../../base/texts';
import type { ModelEntry } from '../core/state';
import { writerOf } from '../core/writer-of';
import type { Schedule, Schedules } from '../plan/schedules/schedules';
import { phasedElements } from '../views/looks/phases';
import { purchaseLines } from './purchase';
import { readTags, taggedIds, tagValues } from './tags';
import { readRecord, summary, VERIFY_PSET } from './verify';

/**
 * Builds up to four tables, each under a fixed key and only when it has rows. In each of them
 * `ids` runs beside `rows`: the entry at a position lists the elements that the row there stands
 * for, so both must be filtered and ordered alike.
 */
export function deliveryTables(entry: ModelEntry, t: Translate, nameOf: (id: number) => string): Schedules {
  const w = writerOf(entry);
  const { model } = entry;
  const storeys = new Map(model.storeys.map(({ id, name }) => [id, name]));
  // An element without a storey is looked up as -1 and gets an empty cell.
  const level = (id: number) => storeys.get(model.storeyOf.get(id) ?? -1) ?? '';
  const tables: Schedules = {};
  // Pairs titles with roles by position and skips columns without one: ['', 'level'] describes the
  // second column alone, however many follow.
  const about = (head: readonly string[], roles: readonly string[]): Schedule['about'] => head.flatMap((title, at) => (roles[at] ? [{ id: roles[at], title, kind: 'text' as const, role: roles[at] }] : []));

  const tags = readTags(w);
  // Without defined tags the search for tagged elements is spared. Ids that the model has no class
  // for are dropped, as they could not stand as elements in a schedule.
  const tagged = tags.length ? taggedIds(w).filter((id) => model.classOf.has(id)) : [];
  if (tagged.length) {
    const head = [t('dlv.col.element'), t('model.sch.level'), ...tags.map(({ name }) => name)];
    const rows = tagged.map((id) => {
      const values = tagValues(w, id, tags);
      // A missing value gives an empty cell, while false is a value of its own and reads as "no".
      return [nameOf(id), level(id), ...tags.map(({ name }) => { const value = values.get(name); return typeof value === 'boolean' ? t(value ? 'sched.yes' : 'sched.no') : String(value ?? ''); })];
    });
    tables.tags = { title: t('tags.title'), head, rows, ids: tagged.map((id) => [id]), total: [t('model.sch.count', { n: rows.length })], about: about(head, ['', 'level']) };
  }

  const { lines, totals, lead, missing } = purchaseLines(w, nameOf);
  if (lines.length) {
    const head = [t('dlv.col.element'), t('purchase.f.supplier'), t('purchase.f.article'), t('cost5d.col.qty'), t('purchase.f.price'), t('cost5d.total'), t('purchase.f.currency'), t('purchase.f.leadDays')];
    // Head, rows and total have eight cells each and must stay in step when a column is added.
    // Sums in different currencies are not added up but listed, as in "120.00 EUR + 80.00 CHF";
    // the trim takes off the blank left where no currency is given.
    tables.purchase = {
      title: t('purchase.title'), head,
      rows: lines.map(({ name, purchase, ids, total }) => [name, purchase.supplier ?? '', purchase.article ?? '', String(ids.length), purchase.price ?? '', total?.toFixed(2) ?? '', purchase.currency ?? '', purchase.leadDays ?? '']),
      ids: lines.map(({ ids }) => ids),
      total: [t('cost5d.total'), '', '', '', '', [...totals].map(([currency, total]) => `${total.toFixed(2)} ${currency}`.trim()).join(' + '), '', String(lead)],
      ...(missing > 0 && { note: t('purchase.missing', { n: missing }) }),
    };
  }

  // The index is asked first whether a set of that name exists at all. A model without one is then
  // spared reading a record for each of its elements.
  const verified = w.index.withText('IFCPROPERTYSET', 'Name', VERIFY_PSET).length ? [...model.classOf.keys()].flatMap((id) => { const record = readRecord(w, id); return record ? [{ id, record }] : []; }) : [];
  if (verified.length) {
    const head = [t('dlv.col.element'), t('model.sch.level'), t('verify.site'), t('verify.by'), t('verify.on'), t('verify.how'), t('purchase.f.note')];
    const { checked, fieldVerified, unverified } = summary(verified.map(({ record }) => record));
    // The state 'field-verified' has its text under `verify.measured`; other states are their own
    // key. An empty method stays an empty cell, because the `&&` does not look up a text for it.
    tables.verification = {
      title: t('verify.title'), head,
      rows: verified.map(({ id, record }) => [nameOf(id), level(id), t(`verify.${record.state === 'field-verified' ? 'measured' : record.state}`), record.by, record.on, record.method && t(`verify.method.${record.method}`), record.note]),
      ids: verified.map(({ id }) => [id]),
      total: [t('verify.total', { unverified, checked, field: fieldVerified })],
      about: about(head, ['', 'level']),
    };
  }

  // Other phases are passed over, and so are elements that the model has no class for.
  const going = [...phasedElements(w)].flatMap(([id, phase]) => (phase === 'demolish' && model.classOf.has(id) ? [id] : []));
  if (going.length) {
    const head = [t('dlv.col.element'), t('model.sch.level')];
    tables.demolition = { title: t('phase.sch.demolition'), head, rows: going.map((id) => [nameOf(id), level(id)]), ids: going.map((id) => [id]), total: [t('model.sch.count', { n: going.length })], about: about(head, ['', 'level']) };
  }
  return tables;
}
