/// The part links of all open models: what is elsewhere, what came back, and what to do with it.

import { Refusal } from '../../../base/refusal';
import { sizeOf } from '../../../formats/partlink/mesh';
import type { PartStore } from '../../../shell/files/part-links';
import { formatLocale } from '../../../shell/texts/i18n';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { type Changed, changedPart, type PartRecord, readBook, settle, takeUpdates } from './part-book';
import { bodyForm, builtAsSent, replaceBodyOp } from './part-ops';

export interface LinkRow {
  entry: ModelEntry;
  record: PartRecord;
  label: string; // the state in words
  changed: Changed | null; // what waits for the person's word
  change: string; // what it would do, in words
}

export interface PartLinks {
  /// Takes what came back for any open model, and gives the number of elements that wait for an answer.
  refresh(): Promise<number>;
  list(): Promise<LinkRow[]>;
  /// The person takes the new shape, or keeps theirs. False when it was refused; the reason is told.
  answer(row: LinkRow, taken: boolean): Promise<boolean>;
}

export function partLinks(app: HalvynContext, store: PartStore): PartLinks {
  const { t } = app;
  const entries = () => app.models.filter((entry) => !entry.link);

  const size = (values: number[]) => values.map((mm) => Math.round(mm).toLocaleString(formatLocale())).join(' × ');
  const summary = ({ comparison, stale }: Changed): string => {
    if (!comparison) return t('partlink.err.gone');
    if (comparison.same) return t('partlink.same');
    const { before, after, percent } = comparison;
    const pct = percent === null ? '' : ` (${percent < 0 ? '' : '+'}${percent.toLocaleString(formatLocale(), { minimumFractionDigits: 1, maximumFractionDigits: 1 })} %)`;
    return [t('partlink.change', { a: size(sizeOf(before)), b: size(sizeOf(after)), pct }), stale ? t('partlink.stale') : ''].join(' ').trim();
  };
  const rowOf = async (entry: ModelEntry, record: PartRecord): Promise<LinkRow> => {
    const row = { entry, record, label: t(`partlink.state.${record.state}`), changed: null, change: '' };
    if (record.state !== 'changed') return row;
    try {
      const changed = await changedPart(store, writerOf(entry), record);
      return { ...row, changed, change: summary(changed) };
    } catch (error) {
      return { ...row, change: wordsOf(error) };
    }
  };

  /// Gives the element the new shape as one undo step: exactly, or by its triangles where the model builds another
  /// shape from that.
  const take = async ({ entry, record: { link, guid, name } }: LinkRow, { update }: Changed): Promise<boolean> => {
    if (entry !== app.cur()) app.activate?.(entry);
    let done = false;
    await app.edit((editor) => {
      const exact = bodyForm(update);
      for (const form of exact.as === 'mesh' ? [exact] : [exact, { as: 'mesh' } as const]) {
        editor.modelChange(replaceBodyOp(guid, update.mesh, { link, rev: update.rev, app: update.from.app }, form), { label: name, verb: t('partlink.verb') });
        if (builtAsSent(writerOf(entry), guid, update.mesh)) return void (done = true);
        const made = editor.undo();
        if (made) editor.forget(made);
      }
      throw new Refusal('partlink.err.ruled', { name });
    });
    return done;
  };

  const told = new Set<string>(); // links whose update waits for a newer version of this page

  return {
    async refresh() {
      let changed = 0;
      for (const entry of entries()) {
        const w = writerOf(entry);
        await takeUpdates(store, w, (error, link) => {
          if (error.key === 'partlink.err.version' && told.has(link)) return;
          told.add(link);
          app.status(wordsOf(error), true);
        });
        changed += [...(await readBook(store, w)).values()].filter(({ state }) => state === 'changed').length;
      }
      return changed;
    },
    async list() {
      const rows: LinkRow[] = [];
      for (const entry of entries()) for (const record of (await readBook(store, writerOf(entry))).values()) rows.push(await rowOf(entry, record));
      return rows;
    },
    async answer(row, taken) {
      const { changed, entry } = row;
      if (!changed || (taken && !(await take(row, changed)))) return false;
      await settle(store, writerOf(entry), changed, taken);
      return true;
    },
  };
}
