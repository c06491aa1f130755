/// The dialog of framing panels: what is framed, how each panel looks, its cut list, and what to buy. What is wrong
/// with a panel stands in the list of problems.

import { csvText, type Cell } from '../../../base/csv';
import { dispose, type Dispose } from '../../../base/dispose';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { fmtLen, isMetric, parseLen, unitMark } from '../../core/units';
import { LUMBER } from './lumber';
import { nestPanels } from './nesting';
import { cutList, type Panel, type PanelSettings } from './panel';
import { builtPanels, panelHosts, type BuiltPanel, type PanelHost } from './panel-hosts';
import { panelsPdf } from './panels-pdf';
import { panelProblems, readPanels, savePanels, type StoredPanel } from './stored-panels';
import './panels.css';

/**
 * The SVG parts must be made in this namespace, as the browser draws nothing for a "rect" made as
 * a plain HTML element.
 */
const SVG = 'http://www.w3.org/2000/svg';
const KINDS = ['wall', 'floor', 'roof'] as const;
/**
 * What all hosts of one kind share while the dialog is open; the id and the host are added when
 * the result is put together.
 */
type Settings = Omit<StoredPanel, 'id' | 'host'>;

/// Metric sizes, and the inch size by its place in the list.
const STARTS = { wall: { size: '45×145', inches: 1, spacing: 400 }, floor: { size: '45×220', inches: 3, spacing: 400 }, roof: { size: '45×195', inches: 2, spacing: 600 } };
/**
 * The place in the inch list is read without a check, so LUMBER.nominal needs at least four sizes,
 * in the order that STARTS counts on.
 */
const startSettings = (kind: PanelSettings['kind'], metric: boolean): Settings => {
  const { size, inches, spacing } = STARTS[kind];
  // The factor turns round metric spacings into whole inches: 400 becomes 406.4 mm, which is 16
  // inches, and 600 becomes 609.6 mm, which is 24.
  const sized = metric ? { material: 'timber', size, spacing } : { material: 'nominal', size: LUMBER.nominal[inches].name, spacing: spacing * 1.016 };
  return { kind, ...sized, rim: true, blocking: true };
};

/// Everything that is framed in a model, storey by storey.
function builtIn(kit: DrawKit, stored: readonly StoredPanel[]): BuiltPanel[] {
  // With nothing stored the hosts are not looked up at all. The problem source relies on this too,
  // as it passes an empty list when there is no model to read.
  if (!stored.length) return [];
  const hosts = new Map(named(kit, panelHosts(kit.writer())).map((host) => [host.guid, host]));
  // A stored panel whose host is no longer among the hosts gives no panels here, but its record
  // stays in the store.
  return stored.flatMap((settings) => {
    const host = hosts.get(settings.host);
    return host ? builtPanels(host, settings) : [];
  });
}

/// Those of one level with the same name, or none, are numbered.
function named({ t }: DrawKit, hosts: readonly PanelHost[]): PanelHost[] {
  const plain = hosts.map((host) => ({ ...host, name: host.name || t(`frm.one.${host.kind}`) }));
  // The storey is part of the key, so equal names on two levels do not make each other numbered.
  const key = ({ storey, name }: PanelHost) => `${storey} ${name}`;
  const groups = new Map<string, PanelHost[]>();
  for (const host of plain) groups.set(key(host), [...(groups.get(key(host)) ?? []), host]);
  // Hosts of one name come out side by side, at the place of the first: A, B, A becomes A 1, A 2,
  // B.
  return [...groups.values()].flatMap((same) => (same.length > 1 ? same.map((host, i) => ({ ...host, name: `${host.name} ${i + 1}` })) : same));
}

/**
 * Each panel gets a row with its name, the headings, its cut list and an empty row; the bars to
 * buy follow once, for all panels together.
 */
export function panelsCsv(t: DrawKit['t'], built: readonly BuiltPanel[]): string {
  const heads = (keys: readonly string[]) => keys.map((key) => t(`frm.col.${key}`));
  const rows: Cell[][] = built.flatMap(({ name, panel }) => [
    [name],
    heads(['mark', 'piece', 'size', 'length', 'count', 'total']),
    ...cutList(panel).map(({ mark, kind, size, length, count, total }) => [mark, t(`frm.piece.${kind}`), size, Math.round(length * 10) / 10, count, total]),
    [],
  ]);
  // All panels are nested in one go, so pieces of different panels can share a bar. Flattening the
  // groups would lose the profile, so each bar takes it along.
  const bars = nestPanels(built.map(({ panel }) => panel)).groups.flatMap((group) => group.bars.map((bar) => ({ ...bar, profile: group.profile })));
  return csvText([...rows, [t('frm.stock')], heads(['size', 'stock', 'cuts', 'drop']), ...bars.map(({ profile, stock, cuts, drop }) => [profile, stock, cuts.length, Math.round(drop)])]);
}

/**
 * Pieces are measured from the lower left corner upwards, while SVG counts downwards from the top,
 * so every y is turned over. A piece 2424 high that starts at 38 in a panel of 2500 is drawn from
 * 2500 - 38 - 2424 = 38.
 */
function drawPanel({ pieces, width, height }: Panel, label: string): SVGElement {
  const element = (tag: string, attributes: Record<string, string | number>) => {
    const made = document.createElementNS(SVG, tag);
    for (const [key, value] of Object.entries(attributes)) made.setAttribute(key, String(value));
    return made;
  };
  // Leaves room around the panel, so that outlines on its edge are not cut off. A panel of 3000 by
  // 2500 gets 60 on each side.
  const margin = Math.max(width, height) * 0.02;
  const picture = element('svg', { class: 'panel-picture', viewBox: `${-margin} ${-margin} ${width + 2 * margin} ${height + 2 * margin}`, role: 'img', 'aria-label': label });
  // The letters are measured in the units of the panel, because the viewBox scales them with the
  // pieces. For 3000 by 2500 this is the larger of 65 and 78.
  const size = Math.max(width / 46, height / 32);
  // All rectangles go in before the first mark, as SVG paints in document order and a later piece
  // would cover the letters.
  for (const { x, y, w, h: high } of pieces) picture.append(element('rect', { x, y: height - y - high, width: w, height: high }));
  const written: [x: number, y: number][] = [];
  for (const { x, y, w, h: high, mark } of pieces) {
    const [cx, cy] = [x + w / 2, height - y - high / 2];
    // A mark is left out when the longer side of its piece is under two letter heights, or when
    // its centre is less than one letter height from a mark already written. The first of two
    // close pieces keeps its mark, even if the marks differ.
    const upright = high > w;
    // two plates on one another need one mark
    if (Math.max(w, high) < size * 2 || written.some(([ox, oy]) => Math.hypot(ox - cx, oy - cy) < size)) continue;
    written.push([cx, cy]);
    const text = element('text', { x: cx, y: cy, 'font-size': size, ...(upright ? { transform: `rotate(-90 ${cx} ${cy})` } : {}) });
    text.textContent = mark;
    picture.append(text);
  }
  return picture;
}

/**
 * Reads the hosts and the stored panels once, then works on its own state: `ticked`, `settings`,
 * `current` and `part`. Controls change that state and call `draw`; the model is written at most
 * once, after the dialog has closed.
 */
async function openPanels(app: HalvynContext, kit: DrawKit): Promise<void> {
  const { t, units, level } = kit;
  const metric = isMetric(units);
  const before = readPanels(kit.writer());
  const hosts = named(kit, panelHosts(kit.writer(), level?.id ?? null));
  // Splits the stored panels in two: those with a host on this level can be changed here, the
  // others, also those whose host is gone, are carried over as they are.
  const here = new Set(hosts.map(({ guid }) => guid));
  const stored = new Map(before.map((panel) => [panel.host, panel]));
  // Worked out once, since nothing in the dialog changes the settings of these panels. They still
  // count in the totals and the saved files.
  const elsewhere = builtIn(kit, before.filter(({ host }) => !here.has(host)));
  // There is one set of settings for each kind, taken from the first stored panel of that kind in
  // the whole model. On closing, every ticked host of this level gets the set of its kind.
  const settings = Object.fromEntries(KINDS.map((kind) => [kind, before.find((panel) => panel.kind === kind) ?? startSettings(kind, metric)])) as Record<(typeof KINDS)[number], Settings>;
  // what is picked in the plan is what the person came to frame
  const picked = hosts.filter(({ id }) => kit.selectedKeys().includes(kit.kb + id));
  // Hosts picked in the plan are ticked from the start, so closing the dialog stores them too.
  const ticked = new Set([...hosts.filter(({ guid }) => stored.has(guid)), ...picked].map(({ guid }) => guid));
  // Stays undefined when the level has no hosts, so nothing may be drawn in that case.
  let current = picked[0] ?? hosts.find(({ guid }) => ticked.has(guid)) ?? hosts[0];
  let part = 0;

  const built = () => [...hosts.filter(({ guid }) => ticked.has(guid)).flatMap((host) => builtPanels(host, settings[host.kind])), ...elsewhere];
  // The id, host and kind come after the spread because settings taken from the store still carry
  // the id and host of the panel they came from. A host that was stored before keeps its id; a new
  // one uses its own guid.
  const result = (): StoredPanel[] => [
    ...before.filter(({ host }) => !here.has(host)),
    ...hosts.filter(({ guid }) => ticked.has(guid)).map((host) => ({ ...settings[host.kind], id: stored.get(host.guid)?.id ?? host.guid, host: host.guid, kind: host.kind })),
  ];

  const list = h('div', { class: 'panel-hosts' });
  const bar = h('div', { class: 'panel-settings' });
  const view = h('div', { class: 'panel-view' });
  const totals = h('p', { class: 'muted', role: 'status' });

  const field = (label: string, control: HTMLElement) => h('label', { class: 'ws-field' }, h('span', null, t(label)), control);
  // Handlers keep the settings they were built with in `own`. This works because each change ends
  // in `draw`, which builds the bar anew.
  const drawBar = () => {
    const own = settings[current.kind];
    const change = (changes: Partial<Settings>) => {
      // A new object is put in place, as the old one may be an entry of `before`, which must stay
      // unchanged for the comparison at the end.
      settings[current.kind] = { ...own, ...changes };
      draw();
    };
    const size = h('select', { class: 'select' }, Object.entries(LUMBER).map(([material, sizes]) => h('optgroup', { label: t(`frm.mat.${material}`) }, sizes.map(({ name }) => h('option', { value: `${material} ${name}` }, name)))));
    // Set after the options are in, because a select takes only a value that one of its options
    // has.
    size.value = `${own.material} ${own.size}`;
    size.onchange = () => {
      // Material and size are joined by one blank, so neither the keys of LUMBER nor its size
      // names may contain one.
      const [material, name] = size.value.split(' ');
      change({ material, size: name });
    };
    const spacing = h('input', { inputMode: 'decimal', autocomplete: 'off', value: fmtLen(own.spacing, units) });
    spacing.onchange = () => {
      const mm = parseLen(spacing.value, units);
      // The bounds are those that reading stored panels applies, where a spacing outside them
      // would drop the whole panel. Other input keeps the old spacing, and the redraw puts it back
      // into the field.
      change({ spacing: mm >= 100 && mm <= 3000 ? mm : own.spacing });
    };
    const flag = (key: 'rim' | 'blocking') => field(`frm.${key}`, h('input', { type: 'checkbox', checked: own[key], onchange: () => change({ [key]: !own[key] }) }));
    bar.replaceChildren(field('frm.size', size), field('frm.spacing', h('span', { class: 'unit-input' }, spacing, h('i', null, metric ? unitMark(units) : ''))), ...(current.kind === 'floor' ? [flag('rim'), flag('blocking')] : []));
  };
  const drawView = () => {
    const panels = builtPanels(current, settings[current.kind]);
    // New settings can leave the host with fewer panels than before, so the chosen one moves back
    // to the last. At least one panel is needed here.
    part = Math.min(part, panels.length - 1);
    const { name, panel } = panels[part];
    // Another panel of the same host changes neither list nor totals, so only the view is drawn
    // again.
    const tabs = panels.map((_, i) => h('button', { type: 'button', 'aria-pressed': i === part, 'aria-label': `${t('frm.panel')} ${i + 1}`, onclick: () => ((part = i), drawView()) }, i + 1));
    view.replaceChildren(
      h('div', { class: 'panel-head' }, h('b', null, current.name), panels.length > 1 && h('div', { class: 'segments' }, tabs)),
      drawPanel(panel, name),
      ...panelProblems(panel, undefined, { name }).map(({ msg }) => h('p', { class: 'muted' }, t(msg.key, msg.vars))),
      h(
        'table',
        { class: 'table' },
        h('thead', null, h('tr', null, ['mark', 'piece', 'size', 'length', 'count', 'total'].map((key, i) => h('th', { class: i > 2 ? 'number' : '' }, t(`frm.col.${key}`))))),
        h('tbody', null, cutList(panel).map(({ mark, kind, size, length, count, total }) => h('tr', null, h('td', null, h('b', null, mark)), h('td', null, t(`frm.piece.${kind}`)), h('td', null, size), [Math.round(length), count, total].map((value) => h('td', { class: 'number' }, value))))),
      ),
    );
  };
  const drawTotals = () => {
    const all = built();
    const { groups, bought, waste } = nestPanels(all.map(({ panel }) => panel));
    const pieces = all.reduce((sum, { panel }) => sum + panel.summary.pieces, 0);
    // Metres are rounded to one decimal: 14200 mm bought gives 142, then 14.2. With no bars bought
    // the waste is divided by 1 instead of 0, which gives 0 % and not NaN.
    totals.textContent = all.length
      ? t('frm.totals', { n: all.length, pieces, bars: groups.reduce((sum, { bars }) => sum + bars.length, 0), metres: Math.round(bought / 100) / 10, waste: Math.round((waste / (bought || 1)) * 100) })
      : t('frm.nothing');
  };
  const drawList = () =>
    list.replaceChildren(
      ...KINDS.flatMap((kind) => {
        const own = hosts.filter((host) => host.kind === kind);
        if (!own.length) return [];
        // The box of a kind is ticked only when all its hosts are. Clicking it then clears them
        // all; in any other state it ticks them all.
        const all = own.every(({ guid }) => ticked.has(guid));
        const box = (checked: boolean, change: () => void, label: string) => h('input', { type: 'checkbox', checked, 'aria-label': label, onchange: () => (change(), draw()) });
        const toggle = (guids: readonly string[], on: boolean) => guids.forEach((guid) => (on ? ticked.add(guid) : ticked.delete(guid)));
        return [
          h('div', { class: 'item panel-kind' }, box(all, () => toggle(own.map(({ guid }) => guid), !all), t(`frm.kind.${kind}`)), h('span', null, t(`frm.kind.${kind}`))),
          ...own.map((host) =>
            h(
              'div',
              { class: 'item', 'aria-current': host === current },
              box(ticked.has(host.guid), () => toggle([host.guid], !ticked.has(host.guid)), host.name),
              h('button', { type: 'button', onclick: () => ((current = host), (part = 0), draw()) }, host.name),
            ),
          ),
        ];
      }),
    );
  const draw = () => {
    // Drawing the list replaces its controls, which would lose the keyboard focus. The place of
    // the focused control is kept and its successor focused; this holds because the hosts, and so
    // the number of controls, stay the same while the dialog is open. Focus elsewhere gives -1 and
    // is left alone.
    const at = [...list.querySelectorAll('input, button')].indexOf(document.activeElement!);
    drawList();
    if (at >= 0) list.querySelectorAll<HTMLElement>('input, button')[at]?.focus();
    drawBar();
    drawView();
    drawTotals();
  };
  const project = app.cur()!.name.replace(/\.ifc$/i, '');
  const save = async (as: 'csv' | 'pdf', data: string | Uint8Array, type: string, n: number) => {
    // The message appears only when the download reports success.
    if (await app.host.download(data, `${project} ${t('frm.file')}.${as}`, type)) app.status(t(`frm.saved.${as}`, { n }), false, true);
  };
  // The byte order mark at the start lets spreadsheet programs see that the text is UTF-8; without
  // it signs such as "×" may come out garbled.
  const saveCsv = (all: readonly BuiltPanel[]) => save('csv', `\ufeff${panelsCsv(t, all)}`, 'text/csv;charset=utf-8', all.length);
  const savePdf = (all: readonly BuiltPanel[]) => {
    const now = new Date();
    // Put together from local parts, because toISOString gives the day in UTC, which can be
    // another one near midnight. Months count from 0.
    const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0')).join('-');
    return save('pdf', panelsPdf(all, { project, date, t }), 'application/pdf', all.length);
  };

  if (hosts.length) draw();
  await openDialog({
    title: t('frm.title'),
    size: 'wide',
    class: 'panels-dialog',
    content: hosts.length ? [h('div', { class: 'panel-side' }, h('p', { class: 'muted' }, t('frm.help')), list), h('div', { class: 'panel-main' }, bar, view, totals)] : h('p', null, t('frm.empty')),
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }, ...(hosts.length ? [{ id: 'pdf', label: t('frm.save.pdf'), kind: 'plain' as const }, { id: 'csv', label: t('frm.save') }] : [])],
    async accept(button) {
      if (button !== 'csv' && button !== 'pdf') return true;
      // The files show the panels as they stand in the dialog, before anything is stored in the
      // model.
      const all = built();
      if (all.length) await app.guard(() => (button === 'csv' ? saveCsv(all) : savePdf(all)));
      else app.status(t('frm.nothing'), true);
      return false;
    },
  }).closed;
  const next = result();
  // The lists are compared as text, so the order of the panels counts as well. Equal text commits
  // nothing.
  if (JSON.stringify(next) !== JSON.stringify(before)) kit.commit(savePanels(next), { label: t('frm.title'), verb: t('model.verb.changed') });
}

/**
 * The kit comes as a function and is asked for at each run, so the problems and the command work
 * with the one in use at that moment.
 */
export function installPanels(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t } = app;
  const source = app.problems.source({
    id: 'halvyn.panels',
    kind: 'engine',
    label: t('panels.title'),
    run() {
      const { ed } = kit();
      // Without an open model or an editor with a model id the list is empty, and the writer is
      // not touched.
      const stored = app.cur() && ed && ed.mid !== null ? readPanels(kit().writer()) : [];
      return builtIn(kit(), stored).flatMap(({ name, host, panel }) =>
        panelProblems(panel, undefined, { name }).map(({ id, code, severity, msg }) => ({ id, code, severity, text: t(msg.key, msg.vars), about: [{ kind: 'element', id: host.guid, label: host.name }] })),
      );
    },
  });
  return dispose(
    source.dispose,
    app.commands.add({ id: 'panels.open', label: 'panels.title', icon: 'border-inner', run: () => void openPanels(app, kit()), why: () => (app.cur() ? '' : t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'panels.open', group: 'structure', more: true }),
    ...(['edit', 'active'] as const).map((event) => app.on(event, () => source.invalidate())),
  );
}
