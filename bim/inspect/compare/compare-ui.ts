/// The Changes panel: compares two open versions of a model, colours what differs in the 3D view, and lists it.

import { dispose, type Dispose } from '../../../base/dispose';
import { busy } from '../../../shell/busy/busy';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { colourSpace, onSpaceChange } from '../../../shell/look/space';
import { lengths } from '../../core/lengths';
import { watchSight } from '../../core/watch-sight';
import { nameOfLine } from '../../core/names';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { nextTurn } from '../../ifc/api';
import { CATEGORICAL } from '../colors/palette';
import { indexOf, readyIndex } from '../index/entry-index';
import { shownFieldName, shownValue } from '../index/fields-ui';
import type { Field } from '../../model/index/property-index';
import { showOnly } from '../show-only';
import { type CompareWord, compareCsv, compareInSlices, type Comparison, compareWords, type Side } from './compare';
import './compare.css';

/**
 * The choice of models and the result live in the shared state. cmpRes and cmpPair are set
 * together and dropped together, because the keys in a result can only be read with the models
 * they came from.
 */
declare module '../../core/state' {
  interface State {
    cmpOld?: ModelEntry | null;
    cmpNew?: ModelEntry | null;
    cmpRes?: Comparison | null; // of the last run
    cmpPair?: [old: ModelEntry, now: ModelEntry] | null;
  }
}

/**
 * Limits the list in the panel, not the download, which is written from the whole result.
 */
const MOST_ROWS = 500; // drawn
const WORDS: CompareWord[] = ['change', 'element', 'what', 'before', 'after', 'added', 'removed', 'changed', 'reshaped', 'moved'];
const [endIcon, copyIcon, downloadIcon] = iconNames('eye', 'copy', 'download');

export interface ComparePanel {
  element: HTMLElement;
  actions: HTMLElement[];
  runCompare(): Promise<void>;
  paintCompare(): void;
  compareWordsText(): string;
  compareDownload(): Promise<void>;
  dispose: Dispose;
}

/// `colorOff` ends a colouring that is on, so that its colours don't mix with these.
export function createComparePanel(app: HalvynContext, colorOff: () => void): ComparePanel {
  const { ST, t } = app;
  // True while the colours in the viewer are this panel's own. It keeps unpaint from clearing
  // colours that something else has set.
  let painted = false;
  // The first three colours are used, in the order removed, added, changed. It is a function so
  // that a switch between the light and dark palettes counts at the next call.
  const colors = () => CATEGORICAL[colourSpace() === 'model' ? 'dark' : 'light'];

  // The matrix is read from the viewer when the comparison starts, and the index includes spaces,
  // as do the later lookups of names and fields.
  const sideOf = async (entry: ModelEntry): Promise<Side> => ({ ix: await readyIndex(entry, { spaces: true }), model: entry.model, matrix: ST.viewer.modelMatrix(entry.mi) });
  // Compares the two chosen models, stores the result, then colours and lists it. It stops with a
  // message if one is not chosen or both are the same.
  const runCompare = async () => {
    const { cmpOld: old, cmpNew: now } = ST;
    if (!old || !now || old === now) return app.status(t('cmp.same.file'), true);
    colorOff();
    const result = await busy({ title: t('cmp.running') }, async () => compareInSlices(await sideOf(old), await sideOf(now), nextTurn));
    ST.cmpRes = result;
    // Both the result and its pair must be in place before draw, which finds names and labels
    // through the pair. The pair also keeps the result tied to its models when the choice changes
    // later.
    ST.cmpPair = [old, now];
    paintCompare();
    draw();
    app.status(t('cmp.done', { added: result.added.length, removed: result.removed.length, changed: result.changed.length }), false, true);
  };
  // Colours the stored result without comparing again, so it can be called whenever the colours
  // have to come back. Without a result it does nothing.
  const paintCompare = () => {
    const { cmpRes: result } = ST;
    if (!result) return;
    const [removed, added, changed] = colors();
    const map = new Map<number, string>();
    for (const key of result.removed) map.set(key, removed);
    for (const key of result.added) map.set(key, added);
    // A changed element has a key in each model; the one in the newer model is coloured.
    for (const { b } of result.changed) map.set(b, changed);
    painted = map.size > 0;
    ST.viewer.setColors(map);
    // Limits the view to the elements that differ. If nothing differs, null is passed and the
    // limit is lifted.
    showOnly(app, map.size ? map.keys() : null, { ghost: true });
  };
  const unpaint = () => {
    if (painted) {
      ST.viewer.setColors(null);
      showOnly(app, null);
    }
    painted = false;
  };
  // Takes the colours off and drops the result, but leaves the two chosen models as they are.
  const forget = () => {
    unpaint();
    ST.cmpRes = ST.cmpPair = null;
  };

  // ---- what the result is called

  const entryOf = (side: 'a' | 'b') => ST.cmpPair![side === 'a' ? 0 : 1];
  const name = (side: 'a' | 'b', key: number) => {
    const entry = entryOf(side);
    const id = key - entry.model.keyBase;
    return nameOfLine(entry, id) || `#${id}`;
  };
  // The pair is ordered old, then new, so for a field that both have the later entry replaces the
  // earlier one. An id that neither knows is shown as it is.
  const labels = () => {
    const fields = new Map<string, Field>();
    // the newer model's own labels count
    for (const entry of ST.cmpPair ?? []) for (const field of indexOf(entry, { spaces: true }).fields) fields.set(field.id, field);
    return (id: string) => (fields.has(id) ? shownFieldName(fields.get(id)!) : id);
  };
  const say = {
    added: (values: object) => t('cmp.say.added', { ...values }),
    removed: (values: object) => t('cmp.say.removed', { ...values }),
    // The distance is multiplied by 1000 for lengths.text, as in the list of the panel: 0.25 goes
    // in as 250.
    moved: ({ d, ...values }: Record<string, unknown>) => t('cmp.say.moved.u', { ...values, d: lengths.text(Number(d) * 1000) }),
    reshaped: (values: object) => t('cmp.say.reshaped', { ...values }),
    prop: (values: object) => t('cmp.say.prop', { ...values }),
  };
  // Gives the result as plain text: a heading with the counts, then a line for each difference. If
  // compareWords returns fewer lines than its total, say 80 of 100, a last line tells of the other
  // 20. Without a result the text is empty.
  const compareWordsText = () => {
    const { cmpRes: result, cmpPair: pair } = ST;
    if (!result || !pair) return '';
    const { lines, total } = compareWords(result, { name, label: labels(), say });
    const head = t('cmp.say.head', { old: pair[0].name, new: pair[1].name, added: result.added.length, removed: result.removed.length, changed: result.changed.length });
    return [head, ...lines.map((line) => `- ${line}`), ...(total > lines.length ? [t('cmp.more', { n: total - lines.length })] : [])].join('\n');
  };
  const compareDownload = async () => {
    const { cmpRes: result, cmpPair: pair } = ST;
    if (!result || !pair) return;
    const words = Object.fromEntries(WORDS.map((word) => [word, t(word === 'moved' ? 'cmp.moved.word' : `cmp.${word}`)])) as Record<CompareWord, string>;
    const guid = (side: 'a' | 'b', key: number) => String(indexOf(entryOf(side), { spaces: true }).value('guid', key - entryOf(side).model.keyBase) ?? '');
    const file = t('cmp.file', { model: pair[1].name.replace(/\.ifc$/i, '') });
    const text = compareCsv(result, { name, guid, label: labels(), words });
    // The byte order mark in front lets spreadsheet programs recognise the text as UTF-8; without
    // it, letters beyond ASCII may come out wrong.
    const saved = await app.host.download(`\ufeff${text}`, file, 'text/csv;charset=utf-8');
    // The message needs the name that the download gave back, so nothing is reported when there is
    // none.
    if (saved) app.status(t('qto.downloaded', { name: saved }), false, true);
  };

  // ---- the panel

  const tool = (symbol: string, label: string, run: () => unknown) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => void app.guard(run) }, icon(symbol, 'small'));
  const copy = tool(copyIcon, t('cmp.copy'), async () => {
    await navigator.clipboard.writeText(compareWordsText());
    app.status(t('cmp.copied'), false, true);
  });
  const download = tool(downloadIcon, t('cmp.download'), compareDownload);
  const end = tool(endIcon, t('cmp.end'), () => {
    forget();
    draw();
  });
  const choice = (which: 'cmpOld' | 'cmpNew') => {
    const label = t(which === 'cmpOld' ? 'cmp.old' : 'cmp.new');
    const select = h('select', { class: 'select', 'aria-label': label, 'data-tip': label });
    // A choice is only stored here; the list and the colours keep showing the last result until
    // the comparison is run.
    select.onchange = () => (ST[which] = app.models[Number(select.value)] ?? null);
    return select;
  };
  const [old, now] = [choice('cmpOld'), choice('cmpNew')];
  const run = h('button', { type: 'button', class: 'button small primary', onclick: () => void app.guard(runCompare) }, t('cmp.run'));
  const bar = h('div', { class: 'quantities-bar' }, old, now, run);
  const rows = h('ul', { class: 'changes', 'aria-label': t('cmp.title') });
  const empty = h('div', { class: 'empty' });
  const element = h('div', { class: 'compare' }, rows, empty);

  // Keeps the chosen models while they are open, and otherwise picks others. The older one is
  // settled first, since the newer one must differ from it. With A, B and C open, A and B are
  // chosen; when A closes, B becomes the older and C the newer.
  const fillChoices = () => {
    const { models } = app;
    if (!ST.cmpOld || !models.includes(ST.cmpOld)) ST.cmpOld = models[0] ?? null;
    if (!ST.cmpNew || !models.includes(ST.cmpNew) || ST.cmpNew === ST.cmpOld) ST.cmpNew = models.find((entry) => entry !== ST.cmpOld) ?? null;
    for (const [select, chosen] of [[old, ST.cmpOld], [now, ST.cmpNew]] as const) {
      // The value of an option is its place in app.models, so the options have to be filled again
      // when that list changes.
      select.replaceChildren(...models.map((entry, at) => h('option', { value: String(at), selected: entry === chosen }, entry.name)));
    }
    bar.hidden = models.length < 2;
  };
  // The order of the words must match that of colors(), so that the dot has the colour of the
  // element in the view. A click selects the element and brings it into view.
  const row = (word: 'added' | 'removed' | 'changed', side: 'a' | 'b', key: number, rest: string) =>
    h(
      'li',
      null,
      h(
        'button',
        { type: 'button', class: 'item', onclick: () => app.select([key], { frame: true }) },
        h('i', { class: 'dot', style: `background: ${colors()[['removed', 'added', 'changed'].indexOf(word)]}` }),
        h('span', { class: 'word muted' }, t(`cmp.${word}`)),
        h('span', null, name(side, key)),
        h('span', { class: 'muted', title: rest }, rest),
      ),
    );
  // Shows either the list or the empty state. The latter has three texts: fewer than two models
  // open, compared without differences, or ready to compare.
  const draw = () => {
    const { cmpRes: result, cmpPair: pair } = ST;
    const n = result && pair ? result.added.length + result.removed.length + result.changed.length : 0;
    for (const button of [end, copy, download]) button.hidden = !n;
    rows.hidden = !n;
    empty.hidden = !!n;
    const single = app.models.length < 2;
    empty.replaceChildren(
      icon('arrows-diff'),
      h('p', null, t(single ? 'cmp.empty' : result ? 'cmp.none' : 'cmp.ready')),
      ...(single ? [h('button', { type: 'button', class: 'button', onclick: () => void app.commands.execute('file.open') }, t('models.add'))] : []),
    );
    const shared = result?.duplicates?.length ?? 0;
    if (shared) empty.append(h('p', { class: 'muted' }, t('cmp.duplicates', { n: shared })));
    // The code below needs a result and its pair, which labels and name read.
    if (!n || !result) return;
    const label = labels();
    // Only a value that is undefined becomes a dash; zero and empty text go to shownValue like the
    // others.
    const value = (field: string, each: string | number | undefined) => (each === undefined ? '—' : shownValue(field, each));
    const what = ({ moved, reshaped, props }: Comparison['changed'][number]) =>
      [
        ...(moved ? [`${t('cmp.moved.word')}: ${lengths.text(moved * 1000)}`] : []),
        ...(reshaped ? [t('cmp.reshaped')] : []),
        ...props.map(({ field, before, after }) => `${label(field)}: ${value(field, before)} → ${value(field, after)}`),
      ].join(' · ');
    // Each row is a function, so that no elements are built for rows beyond the limit.
    const all = [
      ...result.removed.map((key) => () => row('removed', 'a', key, '')),
      ...result.added.map((key) => () => row('added', 'b', key, '')),
      ...result.changed.map((change) => () => row('changed', 'b', change.b, what(change))),
    ];
    if (shared) all.unshift(() => h('li', { class: 'muted more' }, t('cmp.duplicates', { n: shared })));
    // With 620 entries, 500 are drawn and a last line tells of 120 more. The note on duplicates
    // stands first and counts as an entry.
    rows.replaceChildren(...all.slice(0, MOST_ROWS).map((make) => make()), ...(all.length > MOST_ROWS ? [h('li', { class: 'muted more' }, t('cmp.more', { n: all.length - MOST_ROWS }))] : []));
  };
  fillChoices();
  draw();
  return {
    element,
    actions: [bar, end, copy, download],
    runCompare,
    paintCompare,
    compareWordsText,
    compareDownload,
    dispose: dispose(
      app.on('models', (models) => {
        // A result is dropped as soon as one of its models closes, before anything is drawn,
        // because its names are looked up in those models.
        if (ST.cmpPair?.some((entry) => !models.includes(entry))) forget();
        fillChoices();
        draw();
      }),
      // the colours mean nothing without the list beside them
      watchSight(element, () => {
        // Nothing to do if the colours are on already or there is no result. Otherwise another
        // colouring is ended first, as before a new comparison.
        if (painted || !ST.cmpRes) return;
        colorOff();
        paintCompare();
      }, unpaint),
      onSpaceChange(() => {
        // The view is coloured again only if it was coloured, but the list is always redrawn,
        // since its dots take their colours from the same palette.
        if (painted) paintCompare();
        draw();
      }),
    ),
  };
}

/**
 * Creates the panel and registers it with its command and the two places in the ribbon. The
 * returned function undoes all of this together.
 */
export function installCompare(app: HalvynContext, colorOff: () => void): Dispose {
  const panel = createComparePanel(app, colorOff);
  return dispose(
    panel.dispose,
    app.palettes.add({ id: 'changes', label: 'cmp.title', icon: 'arrows-diff', side: 'bottom', with: 'problems', element: panel.element, actions: panel.actions }),
    app.commands.add({
      id: 'model.compare',
      label: 'cmp.open',
      tip: 'cmp.open.tip',
      icon: 'arrows-diff',
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      // The command just brings up the panel; comparing starts with the button in it.
      run: () => app.ST.workspace?.reveal('changes'),
    }),
    app.ribbon.add({ id: 'model.compare', group: 'check' }),
    app.ribbon.add({ id: 'model.compare', group: 'models' }),
  );
}
