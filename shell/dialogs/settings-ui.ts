/// The settings dialog. It stays in the page, closed, so that others can append their sections: to
/// [data-settings-pane="general"] what holds for the whole suite, to "app" what is the application's own.
/// "wj-settings-reset" on the dialog takes every section back to its defaults. The add-on list stands in
/// [data-addons-set], whose page is offered once its `hidden` is taken away.

import { dispose, type Dispose } from '../../base/dispose';
import { icon, iconNames } from '../icons/icon';
import { h, type Child } from '../look/h';
import type { Space } from '../look/space';
import { t } from '../texts/i18n';
import { currentLanguage, keepLanguage, languages } from '../texts/kept-language';
import { offerUsualUnits, onUnitsChange, read, setOn, write } from '../units/preferences';
import { optionText, UNIT_KINDS, unitName, unitsOf, type UnitKind } from '../units/table';
import { ask, frame, show } from './dialog';
import { AUTOSAVE, changeSettings, chooseSpace, chosenSpace, followSettings, readSettings, SCALES, type Settings } from './settings';
import './settings.css';

export interface SettingsDialog {
  element: HTMLDialogElement;
  open(page?: string): void;
  /// Adds a page of its own; the element is where its sections go. It hears "wj-settings-page" whenever
  /// the person turns to it.
  addPage(id: string, label: string, symbol: string, ...content: Child[]): HTMLElement;
  dispose: Dispose;
}

export function mountSettings(app: string, name: string): SettingsDialog {
  const tabs = h('div', { class: 'pages', role: 'tablist', 'aria-label': t('settings.pages'), 'aria-orientation': 'vertical' });
  const panes = h('div', { class: 'content' });
  const reset = h('button', { type: 'button', class: 'button quiet' }, t('settings.reset'));
  const done = h('button', { type: 'submit', class: 'button' }, t('shell.close'));
  const element = frame(t('settings.title'), ['wide', 'settings'], tabs, panes, h('footer', null, reset, h('span', { class: 'grow' }), done));
  element.dataset.appSettings = '';
  element.dataset.appName = name;
  document.body.append(element);

  const pages = new Map<string, { tab: HTMLButtonElement; pane: HTMLElement }>();
  const choose = (id: string) => {
    for (const [other, { tab, pane }] of pages) {
      tab.setAttribute('aria-selected', String(other === id));
      tab.tabIndex = other === id ? 0 : -1;
      pane.classList.toggle('shown', other === id);
    }
    pages.get(id)?.pane.dispatchEvent(new Event('wj-settings-page'));
    panes.scrollTop = 0;
  };
  const addPage = (id: string, label: string, symbol: string, ...content: Child[]) => {
    const ids = { tab: `settings-tab-${id}`, pane: `settings-page-${id}` };
    const tab = h(
      'button',
      { type: 'button', role: 'tab', id: ids.tab, 'aria-controls': ids.pane, onclick: () => choose(id) },
      icon(symbol),
      label,
    );
    const pane = h('div', { class: 'page', role: 'tabpanel', id: ids.pane, 'aria-labelledby': ids.tab }, content);
    pages.set(id, { tab, pane });
    tabs.append(tab);
    panes.append(pane);
    if (pages.size === 1) choose(id);
    return pane;
  };
  tabs.onkeydown = (event) => {
    const offered = [...pages].filter(([, { tab }]) => !tab.hidden);
    const at = offered.findIndex(([, { tab }]) => tab === document.activeElement);
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (at < 0 || !step) return;
    event.preventDefault();
    const [id, { tab }] = offered[(at + step + offered.length) % offered.length];
    choose(id);
    tab.focus();
  };

  // each redraws its controls from what is stored, when the dialog opens and after a reset
  const redraw: (() => void)[] = [];
  const change = (settings: Settings) => changeSettings(app, settings);

  const general = addPage('general', t('settings.general'), 'adjustments-horizontal', appearance(change, app, redraw), longWork(change, app, redraw));
  general.dataset.settingsPane = 'general';
  const own = addPage('app', name, 'building', autosave(change, app, redraw));
  own.dataset.settingsPane = 'app';
  addPage('units', t('settings.units'), 'ruler-2', units(redraw));
  const addons = h(
    'div',
    { hidden: true, 'data-addons-set': '' },
    h('div', { 'data-addons-list': '' }),
    h('p', { class: 'muted', 'data-addons-none': '' }, t('settings.addons.none')),
    h('div', { 'data-addons-dev': '' }),
  );
  addPage('addons', t('settings.addons'), 'puzzle', addons);
  const { tab: addonsTab } = pages.get('addons')!;
  const offerAddons = () => void (addonsTab.hidden = addons.hidden);
  offerAddons();
  new MutationObserver(offerAddons).observe(addons, { attributeFilter: ['hidden'] }); // they may come while the dialog is open

  done.onclick = () => element.close();
  reset.onclick = async () => {
    const answer = await ask(t('settings.reset'), t('settings.reset.ask', { app: name }), [
      { id: 'cancel', label: t('shell.cancel') },
      { id: 'reset', label: t('settings.reset.go') },
    ]);
    if (answer === 'reset') element.dispatchEvent(new CustomEvent('wj-settings-reset'));
  };
  element.addEventListener('wj-settings-reset', () => {
    chooseSpace(null);
    change({ ui: undefined, density: undefined, sound: undefined, cube: undefined, asDelay: undefined, asMax: undefined });
    write({ on: {}, star: {} });
    offerUsualUnits();
    for (const draw of redraw) draw();
  });

  const open = (page?: string) => {
    for (const draw of redraw) draw();
    if (page && pages.has(page)) choose(page);
    show(element);
    tabs.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
  };
  offerUsualUnits();
  const unfollow = followSettings(app);
  const unlisten = onUnitsChange(() => element.open && redraw.forEach((draw) => draw()));
  return { element, open, addPage, dispose: dispose(() => element.remove(), unfollow, unlisten) };
}

/// A titled group of settings, for others to append to a pane.
export function settingsSection(title: string, ...content: Child[]): HTMLElement {
  return h('section', { class: 'stack' }, h('h3', null, title), content);
}

iconNames('adjustments-horizontal', 'building', 'ruler-2', 'puzzle', 'robot', 'keyboard');

type Change = (settings: Settings) => void;

function appearance(change: Change, app: string, redraw: (() => void)[]): HTMLElement {
  const space = oneOf(
    t('settings.space'),
    [
      ['', t('settings.space.system'), 'device-desktop'],
      ['paper', t('settings.space.paper'), 'sun'],
      ['model', t('settings.space.model'), 'moon'],
    ],
    (value) => chooseSpace((value || null) as Space | null),
  );
  const density = oneOf(
    t('settings.density'),
    [
      ['comfortable', t('settings.density.comfortable')],
      ['compact', t('settings.density.compact')],
    ],
    (value) => change({ density: value as Settings['density'] }),
  );
  const cube = oneOf(
    t('settings.cube'),
    [
      ['', t('settings.cube.top')],
      ['bottom', t('settings.cube.bottom')],
    ],
    (value) => change({ cube: (value || undefined) as Settings['cube'] }),
  );
  const scale = h(
    'select',
    { class: 'select', onchange: () => change({ ui: Number(scale.value) }) },
    SCALES.map((value) => new Option(`${Math.round(value * 100)} %`, String(value))),
  );
  redraw.push(() => {
    const { ui = 1, density: rows = 'comfortable', cube: corner = '' } = readSettings(app);
    cube.set(corner);
    space.set(chosenSpace() ?? '');
    density.set(rows);
    if (!SCALES.includes(ui)) scale.add(new Option(`${Math.round(ui * 100)} %`, String(ui)));
    scale.value = String(ui);
  });
  return settingsSection(
    t('settings.look'),
    space.element,
    density.element,
    h('label', { class: 'field row' }, h('span', null, t('settings.scale')), scale),
    cube.element,
    language(),
  );
}

iconNames('device-desktop', 'sun', 'moon');

/// Only when the build brings more than one.
function language(): HTMLElement | null {
  const tags = Object.keys(languages());
  if (!tags.length) return null;
  const nameOf = (tag: string) => new Intl.DisplayNames([tag], { type: 'language' }).of(tag) ?? tag;
  const said = h('small', { role: 'status' });
  const select = h(
    'select',
    {
      class: 'select',
      onchange: async () => {
        said.textContent = t((await keepLanguage(select.value)) ? 'settings.language.reload' : 'settings.language.failed');
      },
    },
    ['en', ...tags].map((tag) => new Option(nameOf(tag), tag, false, tag === currentLanguage())),
  );
  return h('label', { class: 'field row' }, h('span', null, t('settings.language')), select, said);
}

function longWork(change: Change, app: string, redraw: (() => void)[]): HTMLElement {
  const sound = h('input', { type: 'checkbox', role: 'switch', class: 'switch', onchange: () => change({ sound: sound.checked ? undefined : false }) });
  redraw.push(() => (sound.checked = readSettings(app).sound !== false));
  return settingsSection(t('settings.work'), h('label', { class: 'field check' }, sound, h('span', null, t('settings.sound'))));
}

function autosave(change: Change, app: string, redraw: (() => void)[]): HTMLElement {
  const seconds = (label: string, field: 'asDelay' | 'asMax', usual: number) => {
    const input = h('input', { type: 'number', min: String(AUTOSAVE.least), max: String(AUTOSAVE.most), step: '1' });
    input.onchange = () => {
      const value = input.valueAsNumber;
      change({ [field]: Number.isFinite(value) ? Math.min(AUTOSAVE.most, Math.max(AUTOSAVE.least, value)) : undefined });
      draw();
    };
    const draw = () => (input.value = String(readSettings(app)[field] ?? usual));
    redraw.push(draw);
    return h('label', { class: 'field row' }, h('span', null, label), h('span', { class: 'unit-input' }, input, h('i', null, t('settings.seconds'))));
  };
  return settingsSection(
    t('settings.autosave'),
    h('p', { class: 'muted' }, t('settings.autosave.about')),
    seconds(t('settings.autosave.delay'), 'asDelay', AUTOSAVE.delay),
    seconds(t('settings.autosave.max'), 'asMax', AUTOSAVE.max),
  );
}

function units(redraw: (() => void)[]): HTMLElement {
  const star = (kind: UnitKind, id: string, now: boolean) => {
    const { on, star: stars } = read();
    if (now) delete stars[kind];
    else stars[kind] = id;
    write({ on: now || on[kind]?.includes(id) ? on : { ...on, [kind]: [...(on[kind] ?? []), id] }, star: stars });
  };
  const groups = h('div', { class: 'unit-kinds' });
  redraw.push(() => {
    const focused = groups.contains(document.activeElement) ? document.activeElement?.id : null;
    const { on, star: stars } = read();
    groups.replaceChildren(
      ...UNIT_KINDS.map((kind) =>
        settingsSection(
          t(`unit.kind.${kind}`),
          unitsOf(kind).map(({ id }) => {
            const starred = stars[kind] === id;
            const label = t('settings.units.star', { unit: unitName(id) });
            return h(
              'div',
              { class: 'unit' },
              h(
                'label',
                { class: 'field check' },
                h('input', { type: 'checkbox', id: `unit-${id}`, checked: on[kind]?.includes(id) ?? false, onchange: (event) => setOn(id, (event.target as HTMLInputElement).checked) }),
                h('span', null, optionText(id)),
              ),
              h(
                'button',
                { type: 'button', id: `star-${id}`, class: 'icon-button small', 'aria-pressed': starred, 'aria-label': label, 'data-tip': label, onclick: () => star(kind, id, starred) },
                icon('star', 'small'),
              ),
            );
          }),
        ),
      ),
    );
    if (focused) document.getElementById(focused)?.focus();
  });
  return h('div', { class: 'stack' }, h('p', { class: 'muted' }, t('settings.units.about')), groups);
}

/// A row of choices of which one holds.
function oneOf(label: string, options: [value: string, label: string, symbol?: string][], pick: (value: string) => void) {
  const name = `choice-${++choicesMade}`;
  const inputs = options.map(([value]) => h('input', { type: 'radio', name, value, onchange: () => pick(value) }));
  const element = h(
    'div',
    { class: 'field row', role: 'radiogroup', 'aria-label': label },
    h('span', null, label),
    h(
      'div',
      { class: 'segments' },
      options.map(([, text, symbol], at) => h('label', null, inputs[at], symbol && icon(symbol, 'small'), text)),
    ),
  );
  return {
    element,
    set(value: string) {
      for (const input of inputs) input.checked = input.value === value;
    },
  };
}

let choicesMade = 0;
