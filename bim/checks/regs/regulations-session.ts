/// The open model held against the active packs: measured once for each state of the file, beside the person's work.
/// What comes of it goes to the panel, to the problems, to the schedules and to the properties of what is selected.

import { row, ruleBounds, type CheckRow, type Profile, type Rule } from '../../../engines/regulations';
import { runInSlices, runThrough } from '../../../base/slices';
import type { RegulationRow } from '../../../shell/addons/api';
import type { Problem } from '../../../shell/context';
import { lengths } from '../../core/lengths';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { fmtArea, getDisplayUnits } from '../../core/units';
import { writerOf } from '../../core/writer-of';
import { nextTurn } from '../../ifc/api';
import type { Schedule } from '../../plan/schedules/schedules';
import type { RulesProvider } from '../regulations';
import { allRows, MEASURED, measuring, type Facts } from './measuring';
import { packs, readDrawing } from './regulations-store';

export interface PackRow extends CheckRow {
  pack: string; // id
  packName: string;
}

export type RegsSession = ReturnType<typeof regulationsSession>;

export function regulationsSession(app: HalvynContext) {
  const { t } = app;
  // Holds one measurement, for one entry at one version of its file. fits() compares both, so an
  // edit or a switch of model makes it stale without any clearing. The packs are no part of the
  // key, as rowsOf() builds the rows anew from the facts each time.
  let known: { entry: ModelEntry; version: number; facts: Facts } | null = null;
  const listeners = new Set<() => void>();
  const changed = () => listeners.forEach((listener) => listener());
  const words = () => ({ room: t('dc.word.room'), floor: t('dc.word.floor'), stair: t('dc.word.stair'), ramp: t('dc.word.ramp') });

  // ---- in words

  const value = (number: number, unit: string): string => {
    // Serves the units without a formatter of their own: a ratio of 12.004 reads "1:12". Areas
    // come in square metres and go to fmtArea in square millimetres, so 7.5 is passed on as
    // 7,500,000.
    const short = String(Math.round(number * 100) / 100);
    if (unit === 'mm') return lengths.text(Math.round(number));
    if (unit === 'm2') return fmtArea(number * 1e6, getDisplayUnits());
    if (unit === 'deg') return `${short}°`;
    return unit === 'ratio' ? `1:${short}` : unit === 'count' ? short : `${short} ${unit}`;
  };
  const limit = (rule: Rule): string => {
    const { low, high } = ruleBounds(rule);
    // The bounds are tested as text and not as numbers, so a count with a low bound of 0 still
    // reads as having one.
    const [from, to] = [low, high].map((each) => (each === null ? '' : value(each, rule.unit)));
    return from && to ? t('regs.between', { from, to }) : from ? t('regs.least', { value: from }) : t('regs.most', { value: to });
  };
  const found = ({ found: number, rule }: CheckRow): string => (number === null ? '–' : value(number, rule.unit));

  // ---- checking

  const fits = (entry: ModelEntry) => known?.entry === entry && known.version === entry.ifc.api.file(entry.ifc.mid).version;
  // A thing is judged once for each active pack, so two packs with the same rule give two rows,
  // told apart by their pack id.
  const rowsOf = ({ facts }: { facts: Facts }): PackRow[] => packs.profiles().flatMap((profile) => allRows(facts, profile).map((row) => ({ ...row, pack: profile.id, packName: profile.name })));
  /// The rows of the file as it is now; null while there is nothing to test.
  const rowsNow = (): PackRow[] | null => {
    const entry = app.cur();
    if (!entry || !packs.profiles().length) return null;
    // Runs the same measuring as facts() in one go, because schedule() has to answer without
    // waiting. The result is kept, so a facts() call on the same version finds it ready.
    if (!fits(entry)) known = { entry, version: entry.ifc.api.file(entry.ifc.mid).version, facts: runThrough(measuring(entry, words())) };
    return rowsOf(known!);
  };
  /// What the model measures, read in short steps. Null without a model, and when it changed meanwhile.
  const facts = async (): Promise<Facts | null> => {
    const entry = app.cur();
    if (!entry) return null;
    if (fits(entry)) return known!.facts;
    // Taken before the first step and stored with the result, so that facts are never filed under
    // a later version than the one they were read from.
    const { version } = entry.ifc.api.file(entry.ifc.mid);
    let stale = false;
    // Other work can edit or switch the model while this waits for its turn, so both are compared
    // again after each pause.
    const found = await runInSlices(measuring(entry, words()), async () => {
      await nextTurn();
      stale = app.cur() !== entry || entry.ifc.api.file(entry.ifc.mid).version !== version;
      // The throw is only the way out of the run: stale is set by then, and the catch turns it
      // into null. Errors with stale unset go on to the caller.
      if (stale) throw new Error('The model changed.');
    }).catch((error: unknown) => {
      if (stale) return null;
      throw error;
    });
    if (found) known = { entry, version, facts: found };
    return found;
  };
  /// The rows, without holding up the page. Null when the model changed meanwhile: they are asked for again then.
  const measure = async (): Promise<PackRow[] | null> => {
    // An empty list means there is nothing to test, so problems() reports no findings. Null is
    // kept for a measurement that was cut short.
    if (!app.cur() || !packs.profiles().length) return [];
    const found = await facts();
    if (!found) return null;
    const rows = rowsOf({ facts: found });
    // Listeners are told even when the facts were already known. One that calls measure() itself
    // would therefore set itself off again without end; rowsNow() tells nobody.
    changed();
    return rows;
  };
  /// The same for add-ons.
  const plainRows = async (): Promise<RegulationRow[]> =>
    ((await measure()) ?? []).map(({ packName: pack, rule, where, guid, found: number, ok }) => {
      // A side without a bound stays null, and meets keeps the three states of ok: true, false, or
      // null for no verdict. A measurement that was cut short arrives here as an empty list.
      const { low: least, high: most } = ruleBounds(rule);
      return { pack, rule: rule.id, label: rule.label, clause: rule.clause, where, guid, unit: rule.unit, found: number, least, most, meets: ok };
    });
  const lineOf = (guid: string): number | null => {
    const entry = app.cur();
    return entry && guid ? writerOf(entry).productByGuid(guid) : null;
  };
  const provider: RulesProvider = {
    async problems() {
      const rows = await measure();
      // Rows without a verdict are no problem, so the test is for false and not for a falsy value.
      // A null from measure() is passed on as it is.
      return rows && rows.filter(({ ok }) => ok === false).map((row): Problem => ({
        id: [row.pack, row.rule.id, row.guid].join(':'),
        code: row.rule.id,
        severity: 'warning',
        text: t('regs.problem', { where: row.where, label: row.rule.label, found: found(row), need: limit(row.rule), pack: [row.packName, row.rule.clause].filter(Boolean).join(' ') }),
        about: row.guid ? [{ kind: 'element', id: row.guid, label: row.where }] : [],
      }));
    },
    stairLine: (figures) =>
      packs.profiles().flatMap((profile) => profile.list().flatMap((rule) => {
        // No unit is converted: a rule stated in another unit than the measured one is passed
        // over, as is one whose figure isn't given. The stair is still being drawn, so the row has
        // no place or guid to name.
        const judged = rule.unit === MEASURED[rule.id] && rule.id in figures ? row('stair', [], rule, figures[rule.id], '') : null;
        return judged?.ok === false ? [t('regs.st.bad', { label: rule.label, found: found(judged), need: limit(rule) })] : [];
      })),
    schedule(): Schedule | null {
      const rows = rowsNow();
      if (!rows?.length) return null;
      const fails = rows.filter(({ ok }) => ok === false).length;
      // The ids match the rows by position, with an empty list where no product is found, and the
      // total fills as many cells as the head.
      return {
        title: t('regs.title'),
        head: ['where', 'rule', 'clause', 'need', 'found', 'result'].map((name) => t(`regs.col.${name}`)),
        rows: rows.map((row) => [row.where, row.rule.label, [row.packName, row.rule.clause].filter(Boolean).join(' '), limit(row.rule), found(row), result(row)]),
        ids: rows.map(({ guid }) => [lineOf(guid)].filter((id) => id !== null)),
        total: [t('regs.fails', { n: fails }), '', '', '', '', ''],
        note: t('regs.guide'),
      };
    },
  };
  const result = ({ ok }: CheckRow): string => t(`regs.result.${ok === null ? 'none' : ok ? 'meets' : 'fails'}`);

  // ---- the project's choice

  let text = '';
  const follow = () => {
    const entry = app.cur();
    const record = entry ? readDrawing(writerOf(entry)) : null;
    const now = JSON.stringify(record);
    // Without this test setDrawing() would run on every edit and every switch of model, even where
    // the record stayed the same.
    if (now === text) return;
    text = now;
    packs.setDrawing(record);
  };
  follow();
  app.on('edit', follow);
  app.on('active', follow);
  // A change of packs needs no new measurement: the facts stay, and whoever asks next gets rows
  // judged by the new rules.
  packs.onChange(() => {
    changed();
    void app.ST.modelUi?.kit.refresh();
  });

  return {
    provider, facts, rowsNow, measure, plainRows, value, limit, found, result, lineOf,
    // A getter, so that a holder of the session sees the packs as they are at that moment. Copying
    // it into a variable fixes the list.
    get active(): readonly Profile[] {
      return packs.profiles();
    },
    onChange(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
