/// The project's classification systems in a dialog, with the tables of codes that the person has of them.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { packFromCsv, type System, SYSTEMS } from './classify';
import { readProjectClassification, setProjectClassification } from './classify-model';
import { proposedPane } from './proposed-ui';
import { codeTables, keepPack, ownPacks } from './tables';

/**
 * Opens the dialog with two tabs: the project's systems with their code tables, and the codes
 * proposed for its elements. Ticks gather in `chosen` and reach the project in one commit, on OK.
 * Loading or removing a table and deciding on a proposal take effect at once, so Cancel doesn't
 * take them back.
 */
const [loadIcon, removeIcon] = iconNames('table-import', 'trash');
/**
 * Checked before the text is read, so a file above 20 million bytes is never loaded into memory.
 */
const LARGEST = 20e6; // bytes of a table's file

export async function openSystems(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return app.status(t('app.why.nomodel'), true);
  const record = readProjectClassification(writerOf(entry));
  // Lives outside `draw`, so ticks not yet saved survive the redraw that follows a loaded or
  // removed table.
  const chosen = new Set(record.systems);
  const error = h('p', { class: 'bad', role: 'alert' });

  const picker = h('input', { type: 'file', accept: '.csv,.txt,.tsv,text/csv', hidden: true });
  const load = (system: System) => {
    // All systems share one file input; setting the handler just before the click ties the file to
    // the system whose button was pressed.
    picker.onchange = async () => {
      const [file] = picker.files ?? [];
      // Emptied so that picking the same file again still fires a change. The file has to be taken
      // out first, because this clears `files` too.
      picker.value = '';
      if (!file) return;
      // The edition is the file name without its last extension: `codes.v2.csv` gives `codes.v2`.
      const pack = file.size > LARGEST ? null : packFromCsv(await file.text(), { id: `own-${system.id}`, system: system.id, edition: file.name.replace(/\.\w+$/, '') });
      error.textContent = !pack ? t('classify.table.bad', { system: system.name, example: system.example }) : keepPack(system.id, pack) ? '' : t('classify.table.full');
      draw();
    };
    picker.click();
  };
  const tool = (drawing: string, label: string, run: () => void) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(drawing, 'small'));
  const list = h('ul', { class: 'classify-systems' });
  const draw = () => {
    // Fetched anew for each drawing, since `keepPack` throws the old index away; one kept from
    // before would show old counts.
    const tables = codeTables();
    list.replaceChildren(
      ...SYSTEMS.map((system) => {
        const { id, name } = system;
        const box = h('input', { type: 'checkbox', checked: chosen.has(id) });
        box.onchange = () => void (box.checked ? chosen.add(id) : chosen.delete(id));
        return h(
          'li',
          null,
          h('label', null, box, name),
          h('span', { class: 'muted', title: ownPacks().find((pack) => pack.system === id)?.edition ?? '' }, t('classify.codes', { n: tables.count(id) })),
          tool(loadIcon, t('classify.table.load', { system: name }), () => load(system)),
          tables.has(id) && tool(removeIcon, t('classify.table.remove', { system: name }), () => (keepPack(id, null), draw())),
        );
      }),
    );
  };
  draw();
  const columns = h('input', { type: 'checkbox', checked: record.schedules });
  const systems = h('div', { class: 'stack' }, h('p', null, t('classify.systems.lead')), list, h('label', { class: 'field check' }, columns, h('span', null, t('classify.schedules'))));
  const count = h('span', { class: 'badge' });
  // `proposedPane` calls this once while it is being built, so `count` must be made before it, and
  // `count.hidden` is already right when the first tab is picked below.
  const proposed = proposedPane(app, (n) => {
    count.textContent = String(n);
    count.hidden = !n;
  });
  const panes = [systems, proposed];
  // `show` is declared after this line, which works because it is only called on a click.
  const tabs = [t('classify.systems'), t('classify.proposed')].map((name, at) => h('button', { type: 'button', role: 'tab', onclick: () => show(at) }, name, at === 1 && count));
  const show = (shown: number) => {
    panes.forEach((pane, at) => (pane.hidden = at !== shown));
    tabs.forEach((tab, at) => tab.setAttribute('aria-selected', String(at === shown)));
  };
  // Starts on the proposals when some are waiting, else on the systems.
  show(count.hidden ? 0 : 1);
  await openDialog({
    title: t('classify.title'),
    content: h('div', { class: 'stack' }, h('div', { class: 'tabs', role: 'tablist', 'aria-label': t('classify.title') }, tabs), panes, error, picker),
    buttons: [{ id: '', label: t('shell.cancel'), kind: 'plain' }, { id: 'keep', label: t('shell.ok') }],
    async accept(answer) {
      if (!answer) return true;
      // Filtering `SYSTEMS` keeps its order whatever the order of the ticks, and drops an id that
      // it doesn't list.
      const used = SYSTEMS.filter(({ id }) => chosen.has(id));
      const editions = Object.fromEntries(used.flatMap(({ id }) => ownPacks().filter((pack) => pack.system === id && pack.edition).map((pack) => [id, pack.edition])));
      // Editions are merged, not replaced: a loaded table overrides the edition of its system,
      // while those recorded for other systems stay, even for systems no longer ticked.
      const next = { ...record, systems: used.map(({ id }) => id), schedules: columns.checked, editions: { ...record.editions, ...editions } };
      const { problem } = await commit(app, setProjectClassification(next), { label: t('classify.project.label'), verb: 'model.verb.changed' });
      error.textContent = problem;
      // The problem is written into the dialog first; the refresh and the message of success are
      // for a commit that went through.
      if (problem) return false;
      app.properties.refresh();
      app.status(used.length ? t('classify.project.done', { names: used.map(({ name }) => name).join(', ') }) : t('classify.project.done.none'), false, true);
      return true;
    },
  }).closed;
}
