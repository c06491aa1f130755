/// The Permit panel: an authority's list with the sheet that shows each item, the person's own answers, and the package
/// that is handed in.

import { zipSync } from 'fflate';
import { dispose, type Dispose } from '../../../base/dispose';
import { busy } from '../../../shell/busy/busy';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { soon } from '../../../shell/workspace/soon';
import { commit } from '../../core/commit';
import { keepTyping } from '../../core/keep-typing';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { readBuildingLines, readPlot } from '../../site/limits/plot';
import { readServitudes } from '../../site/limits/servitudes';
import { readSheets } from '../../views/records/sheets';
import type { RegsSession } from '../regs/regulations-session';
import { packs } from '../regs/regulations-store';
import { regsReport } from '../regs/report';
import { answered, type ChecklistPack, type ChecklistRow, checklistCsv, checklistMarkdown, cleanState, type Counts, hintText, isUnverified, modelFacts, readState, resolveChecklist, saveStateOp, type State, summary } from './checklist';
import { advice, commentsCsv, formatLines, formatMarkdown, packageFiles, problemComments, problemsFor, processMarkdown, processRows } from './submission';
import './permit.css';

const [packageIcon, emptyIcon] = iconNames('package', 'clipboard-check');
/**
 * Class names without their "Ifc", which `now` puts in front. The keys have to be those of
 * `Counts`.
 */
const CLASSES: Record<keyof Counts, string> = { doors: 'Door', windows: 'Window', rooms: 'Space', walls: 'Wall' };

/**
 * Builds the panel once and draws it before returning. Each change goes through the model: a
 * choice is committed, and `draw` reads everything back, so the panel holds no answers of its own.
 * The caller has to call `dispose`, or the listeners and the problem source stay.
 */
export function createPermitPanel(app: HalvynContext, session: RegsSession): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t } = app;
  const source = app.problems.source({ id: 'halvyn.permit', kind: 'submission', label: t('permit.title') });

  // Packs without a submission list, or with an empty one, are left out. Writing `submission` out
  // again gives the type the certainty that it is there.
  const listed = (): ChecklistPack[] => (packs.on ? packs.listPacks() : []).flatMap((pack) => (pack.submission?.items.length ? [{ ...pack, submission: pack.submission }] : []));
  /// The chosen list with its rows, as the model is now.
  const now = () => {
    // Without an open model there is nothing to read, and null tells `draw` and `download` so.
    const entry = app.cur();
    if (!entry) return null;
    const w = writerOf(entry);
    const { pack: chosen, state: stored } = readState(w);
    // The model may name a pack that isn't listed here. `pack` is null then while `chosen` stays,
    // which lets `draw` say which one is gone, and the stored answers remain untouched.
    const pack = listed().find(({ id }) => id === chosen) ?? null;
    if (!pack) return { entry, chosen, pack, rows: [], state: { links: {}, supplied: {}, na: {} }, sheets: [] };
    const state = cleanState(stored, pack);
    const classes = [...entry.model.classOf.values()];
    // A class counts by how its name begins, so IfcWallStandardCase is among the walls.
    const counts = Object.fromEntries(Object.entries(CLASSES).map(([name, cls]) => [name, classes.filter((each) => each.startsWith(`Ifc${cls}`)).length])) as Counts;
    const facts = modelFacts({ sheets: readSheets(w), counts, site: { outline: !!readPlot(w), buildingLines: readBuildingLines(w).length, servitudes: readServitudes(w).length } });
    return { entry, chosen, pack, state, sheets: facts.sheets, rows: resolveChecklist(pack, facts, state) };
  };

  // Draws also after a refusal. Otherwise the select would go on showing a choice that the model
  // doesn't have.
  const save = async (pack: string, state: State, label: string) => {
    const { problem } = await commit(app, saveStateOp({ pack, state }), { label, verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    draw();
  };
  // Answers carry over to another pack where it has items of the same id, and the rest are dropped
  // from the model. The empty choice clears them all.
  const choosePack = (id: string) => {
    const pack = listed().find((each) => each.id === id);
    const entry = app.cur();
    if (entry) void save(id, pack ? cleanState(readState(writerOf(entry)).state, pack) : { links: {}, supplied: {}, na: {} }, pack?.name ?? t('permit.title'));
  };

  const download = () =>
    app.guard(async () => {
      // Reads the model again instead of using the drawn rows, so the checklist and the IFC file
      // in the package come from the present state.
      const shown = now();
      if (!shown?.pack) return;
      const { entry, pack, rows } = shown;
      // Takes off the last extension only: "house.v2.ifc" becomes "house.v2".
      const name = entry.name.replace(/\.\w+$/, '');
      try {
        const bytes = await busy({ title: t('permit.package') }, async () => {
          const { store } = app.problems;
          // The map goes from a source's id to its label; a source without a label, or one no
          // longer listed, is named by its id.
          const labels = new Map(store.sources().map(({ id, label }) => [id, label ?? id]));
          const comments = problemComments(store.list({ accepted: 'show' }), t, (id) => labels.get(id) ?? id);
          const results = await session.measure();
          // Without measured results the package is made all the same, with no report in it.
          const report = results?.length ? (await regsReport(session, results, entry.name, t)).bytes : undefined;
          // The Swedish locale writes a date as year-month-day, here in local time, where
          // `toISOString` would give the day in UTC.
          const cover = [`# ${t('permit.cover', { name })}`, '', new Date().toLocaleDateString('sv'), '', checklistMarkdown(pack, rows, t), formatMarkdown(pack, t), processMarkdown(pack, t), t('regs.guide'), ''].join('\n');
          const files = packageFiles({ cover, comments: commentsCsv(comments, t), checklist: checklistCsv(pack, rows, t), reportPdf: report, ifc: { name: `${name}.ifc`, data: entry.editor.save() } });
          // The names become the keys of an object, so two files of one name would leave only the
          // later one. Level 1 is the fastest that still compresses, at the price of a larger
          // file.
          return zipSync(Object.fromEntries(files.map((file) => [file.name, file.data])), { level: 1 });
        });
        const file = await app.host.download(bytes, t('permit.package.file', { name }), 'application/zip');
        // Success is only told when the host gives back a file.
        if (file) app.status(t('permit.package.done', { file }), false, true);
      } catch (error) {
        app.status(wordsOf(error), true);
      }
    });

  const element = h('div', { class: 'permit' });
  // One item with its status, its reasons and the select for the person's answer.
  const row = (item: ChecklistRow, state: State, pack: ChecklistPack, sheets: readonly { id: string; number: string; title: string }[]) => {
    // The same precedence as in `resolveChecklist`, so that select and badge agree. A link to a
    // sheet that is gone matches no option; the browser then shows the first, the automatic one,
    // and the hint explains it.
    const value = state.supplied[item.id] ? 'supplied' : state.na[item.id] ? 'na' : (state.links[item.id] ?? '');
    const choice = h(
      'select',
      { class: 'select', 'aria-label': t('permit.answer', { item: item.title }), 'data-field': `permit.${item.id}` },
      [['', t('permit.auto')], ['supplied', t('permit.cl.status.supplied')], ['na', t('permit.cl.status.na')], ...sheets.map(({ id, number, title }) => [id, [number, title].filter(Boolean).join(' ') || id])].map(([id, label]) => h('option', { value: id, selected: id === value }, label)),
    );
    // `answered` works on the state that was read for this drawing, and the result is saved whole.
    choice.onchange = () => void save(pack.id, answered(state, item.id, choice.value), item.title);
    const said = item.status === 'linked' ? item.by.map(({ label }) => label).join('; ') : '';
    const hint = hintText(item, t);
    return h(
      'li',
      null,
      h('div', { class: 'line' }, h('b', { title: item.detail }, item.title), h('span', { class: `badge${item.status === 'missing' ? ' bad' : item.status === 'na' ? '' : ' good'}` }, t(`permit.cl.status.${item.status}`))),
      ...([[item.clause, item.when === 'always' ? '' : item.when].filter(Boolean).join(' · '), said, hint].filter(Boolean).map((text) => h('small', { class: 'muted' }, text))),
      choice,
    );
  };
  /// How the authority takes it, and the steps of the permit.
  const open = new Set<string>();
  // Each drawing makes the section anew, so `open` remembers by name which ones were unfolded. The
  // name is also the end of the text key.
  const fold = (name: string, content: Node[]) => {
    const details = h('details', { class: 'section', open: open.has(name) }, h('summary', null, t(`permit.${name}`)), content);
    details.ontoggle = () => void open[details.open ? 'add' : 'delete'](name);
    return details;
  };
  const note = (text: string) => h('small', { class: 'muted' }, text);
  // A section without content is left out, heading included, and a pack that says nothing of
  // either adds nothing to the panel.
  const handingIn = (pack: ChecklistPack) => {
    const lines = formatLines(pack, t);
    const rows = processRows(pack, t);
    return [
      ...(lines.length ? [fold('format', lines.map(([label, value]) => h('div', { class: 'property' }, h('span', null, label), h('span', null, value))))] : []),
      ...(rows.length ? [fold('process', [h('ol', null, rows.map(({ title, who, lines: said }) => h('li', null, h('b', null, title), who && note(who), said.map(note)))), note(t('permit.sub.process.note'))])] : []),
    ];
  };
  // Replaces the whole content from the model's present state. `keepTyping` has to run before the
  // old elements go and `back` once the new ones are in place, on both ways out.
  const draw = () => {
    const back = keepTyping(element);
    const shown = now();
    const all = listed();
    packageButton.disabled = !shown?.pack;
    // Set before the early return below, so that the problems of a former list vanish when no pack
    // is in use any more.
    source.set(shown?.pack ? problemsFor(advice(shown.pack, shown.rows, shown), t) : []);
    // A chosen pack that is gone still gets past this while packs are on, even if none is listed.
    // The person then sees the warning and can choose "none".
    if (!shown || !packs.on || (!all.length && !shown.chosen)) {
      element.replaceChildren(h('div', { class: 'empty' }, icon(emptyIcon), h('p', null, t(packs.on ? 'permit.empty' : 'regs.off')), packs.on && h('button', { type: 'button', class: 'button', disabled: !shown, onclick: () => app.ST.workspace?.reveal('regs') }, t('permit.regs'))));
      return back();
    }
    const { pack, chosen, rows, state, sheets } = shown;
    const choice = h('select', { class: 'select', 'aria-label': t('permit.list'), 'data-field': 'permit.list' }, h('option', { value: '' }, t('permit.list.none')), all.map(({ id, name }) => h('option', { value: id, selected: id === chosen }, name)));
    choice.onchange = () => choosePack(choice.value);
    element.replaceChildren(
      choice,
      ...(chosen && !pack ? [h('p', { class: 'warn' }, t('permit.gone', { id: chosen }))] : []),
      ...(pack ? [h('p', { class: 'muted' }, t('permit.counts', summary(rows)))] : []),
      ...(pack && isUnverified(pack) ? [h('p', { class: 'muted' }, t('permit.cl.unverified'))] : []),
      ...(pack ? [h('ul', { 'aria-label': t('permit.title') }, rows.map((each) => row(each, state, pack, sheets))), ...handingIn(pack)] : []),
    );
    back();
  };
  // Has to exist before the first `draw`, which sets its `disabled`.
  const packageButton = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('permit.package'), 'data-tip': t('permit.package'), onclick: () => void download() }, icon(packageIcon, 'small'));
  const later = soon(draw);
  draw();
  // Edits, a change of the active model and a change of the packs can each alter the rows, so all
  // three lead to a new drawing.
  return { element, actions: [packageButton], dispose: dispose(() => source.dispose(), packs.onChange(later), app.on('edit', later), app.on('active', later)) };
}
