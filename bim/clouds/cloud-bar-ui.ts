/// The cloud's bar at the top of the 3D view, and the panel below it with its settings. It keeps nothing of its own:
/// the controller fills it with `show`.

import type { CloudInfo, LoadedCloud } from '../../formats/clouds/cloud';
import { classified, type ColorMode } from '../../formats/clouds/display';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { formatLocale, t } from '../../shell/texts/i18n';
import { fmtLen, getDisplayUnits, lenMark, parseLen } from '../core/units';
import { METRES, type PlaceMode } from './placing';
import { BUDGETS, MODES, type CloudPreferences } from './preferences';
import { turnControls } from './turn-ui';
import type { Turn } from './turn';
import './clouds.css';

export type SliceAxis = 'top' | 'front' | 'side';

export interface Slice {
  axis: SliceAxis;
  at: number; // m, in viewer space
  /**
   * The lowest and highest coordinate of the cloud's box along the axis. The slider runs between
   * the two, and its tip measures `at` from the first.
   */
  range: readonly [number, number];
}

export interface BarState {
  info: CloudInfo;
  cloud: LoadedCloud;
  preferences: CloudPreferences;
  /**
   * `possible` lists the modes that can be worked out at the moment. `show` hides and disables the
   * other options, so the list has to be made anew when models or units change.
   */
  place: { mode: PlaceMode; possible: PlaceMode[] };
  turn: Turn;
  slice: Slice | null;
  notes: string[];
  places: boolean; // its points have a longitude and latitude
}

export interface BarActions {
  close(): void;
  frame(): void;
  locate(): void;
  prefer(change: Partial<CloudPreferences>): void;
  place(mode: PlaceMode): void;
  unit(unit: string): void;
  turn(turn: Turn): void;
  slice(axis: SliceAxis | null): void;
  sliceAt(at: number): void;
  cropping(on: boolean): void; // its panel is open
}

/// What stands below the bar.
export type PanelName = 'crop' | 'settings';

export interface CloudBar {
  readonly open: PanelName | null;
  toggle(panel: PanelName | null): void;
  show(state: BarState): void;
  dispose(): void;
}

const ICONS = iconNames('grain', 'crop', 'adjustments-horizontal', 'maximize', 'map-pin', 'x');
const AXES = ['top', 'front', 'side'] as const;
const UNITS = Object.keys(METRES);

const short = (n: number) => n.toLocaleString(formatLocale(), { notation: 'compact', maximumFractionDigits: 1 });

/**
 * `act.cropping` is already called before this returns, by the `toggle(null)` at the end. What
 * that action works with must therefore exist before the bar is made.
 */
export function createCloudBar(host: HTMLElement, crop: HTMLElement, act: BarActions): CloudBar {
  let open: PanelName | null = null;
  const tool = (name: (typeof ICONS)[number], label: string, run: () => void) =>
    h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: run }, icon(name));
  const name = h('b');
  const count = h('span', { class: 'count' });
  const locate = tool('map-pin', t('pc.locate'), act.locate);
  // Naming the open panel again closes it, so one button both opens and closes. With 'crop' open,
  // `toggle('settings')` swaps the panels, and `toggle('crop')` or `toggle(null)` leaves none
  // open.
  const toggle = (panel: PanelName | null) => {
    open = panel === open ? null : panel;
    for (const [name, { button, element }] of Object.entries(panels)) {
      element.hidden = name !== open;
      button.setAttribute('aria-expanded', String(name === open));
    }
    // Told on each toggle, not just for the crop panel: going from crop to settings has to take
    // the grips out of the 3D view as well.
    act.cropping(open === 'crop');
  };
  const cropping = tool('crop', t('pc.crop.title'), () => toggle('crop'));
  const details = tool('adjustments-horizontal', t('pc.settings'), () => toggle('settings'));
  const bar = h('div', { class: 'floating cloud-bar', role: 'toolbar', 'aria-label': t('pc.title') }, icon('grain'), name, count, locate, tool('maximize', t('pc.frame'), act.frame), cropping, details, tool('x', t('pc.close'), act.close));

  const row = (label: string, control: HTMLElement) => h('label', { class: 'row' }, h('span', null, label), control);
  const select = <T extends string>(options: readonly T[], label: (value: T) => string, change: (value: T) => void) => {
    const element = h('select', { class: 'select', onchange: () => change(element.value as T) }, options.map((value) => h('option', { value }, label(value))));
    return element;
  };
  const colors = select<ColorMode>(MODES, (mode) => t(`pc.color.${mode}`), (mode) => act.prefer({ mode }));
  // A select holds strings, so budgets travel as text and are turned back into numbers on change.
  // The label counts in millions: 2000000 is shown with n = 2.
  const budget = select(BUDGETS.map(String), (n) => t('pc.budget.n', { n: Number(n) / 1e6 }), (n) => act.prefer({ budget: Number(n) }));
  // The slider is logarithmic, so that halving and doubling take equally long ways: -2 gives a
  // size of 0.25, 0 gives 1 and 2 gives 4. `show` goes back with `Math.log2`.
  const size = h('input', { type: 'range', min: '-2', max: '2', step: '0.1', oninput: () => act.prefer({ size: 2 ** size.valueAsNumber }) });
  const places = select<PlaceMode>(['model', 'map', 'center', 'own'], (mode) => t(`pc.place.${mode}`), act.place);
  const unit = select(UNITS, (each) => t(`pc.unit.${each}`), act.unit);
  const turning = turnControls({ t, onChange: act.turn });
  const notes = h('div', { class: 'notes', role: 'note' });

  const axes = [null, ...AXES].map((axis) => h('button', { type: 'button', onclick: () => act.slice(axis) }, t(`pc.slice.${axis ?? 'off'}`)));
  const at = h('input', { type: 'range', step: 'any', 'aria-label': t('pc.slice.at'), oninput: () => act.sliceAt(at.valueAsNumber) });
  const thick = h('input', { class: 'input', onchange: () => {
    // `parseLen` counts in millimetres, the preferences in metres.
    const metres = parseLen(thick.value, getDisplayUnits()) / 1000;
    // The thickness is held between 0.01 and 10 m: 25 m becomes 10, 2 mm becomes 0.01. Text that
    // gives no positive length, NaN included, sends an empty change. Nothing is altered by it, but
    // the controller still answers with `show`, which can write the kept thickness back into the
    // field.
    act.prefer(metres > 0 ? { thick: Math.min(10, Math.max(0.01, metres)) } : {});
  } });
  const slicing = h('div', { class: 'rows' }, row(t('pc.slice.at'), at), row(t('pc.slice.thick'), thick));

  const placing = h('details', { class: 'section' }, h('summary', null, t('pc.place')), h('div', { class: 'rows' }, notes, row(t('pc.place.mode'), places), row(t('pc.unit'), unit)), turning.el);
  const settings = h(
    'div',
    { class: 'floating cloud-panel settings', role: 'region', 'aria-label': t('pc.settings') },
    h('section', null, row(t('pc.color'), colors), row(t('pc.size'), size), row(t('pc.budget'), budget)),
    h('section', null, h('header', null, h('span', null, t('pc.slice'))), h('div', { class: 'segments', role: 'group', 'aria-label': t('pc.slice') }, axes), slicing),
    placing,
  );
  const panels: Record<PanelName, { button: HTMLElement; element: HTMLElement }> = {
    crop: { button: cropping, element: h('div', { class: 'floating cloud-panel', role: 'region', 'aria-label': t('pc.crop.title') }, crop) },
    settings: { button: details, element: settings },
  };
  const element = h('div', { class: 'cloud-tools' }, bar, panels.crop.element, settings);
  host.append(element);
  // Brings both panels and their buttons into the closed state. It has to come after `panels` is
  // set, because `toggle` reads it.
  toggle(null);

  return {
    get open() {
      return open;
    },
    toggle,
    // Safe to repeat at any time with the full state: it sets values from code, which fires no
    // input or change events, so filling the controls does not call the actions back.
    show({ info, cloud, preferences, place, turn, slice, notes: said, places: placed }) {
      name.textContent = info.name;
      name.dataset.tip = info.name;
      // When the budget left points out, both numbers are given, the shown and the read ones;
      // otherwise the one number says it all.
      count.textContent = cloud.n < cloud.read ? t('pc.n.of', { n: short(cloud.n), all: short(cloud.read) }) : short(cloud.n);
      count.dataset.tip = t('pc.opened', { name: info.name, n: cloud.read, count: cloud.read.toLocaleString(formatLocale()) });
      locate.hidden = !placed;
      // Only modes that depend on data in the file are listed. A mode that is missing here gives
      // undefined, not false, and so stays enabled, as height does.
      const has: Partial<Record<ColorMode, boolean>> = { rgb: !!cloud.rgb, class: classified(cloud), intensity: !!cloud.inten };
      for (const option of colors.options) option.disabled = has[option.value as ColorMode] === false;
      // A preferred mode that this cloud cannot show appears as height, while the preference
      // itself is left alone and counts again for the next cloud that has the data.
      colors.value = has[preferences.mode] === false ? 'height' : preferences.mode;
      budget.value = String(preferences.budget);
      size.valueAsNumber = Math.log2(preferences.size);
      for (const option of places.options) option.hidden = option.disabled = !place.possible.includes(option.value as PlaceMode);
      places.value = place.mode;
      unit.value = cloud.unit;
      unit.disabled = cloud.unit === 'deg';
      turning.show(turn);
      // The section opens by itself when notes appear where none stood before. This must be asked
      // before the notes are replaced; a later `show` with notes still standing leaves a section
      // closed that the person has closed.
      if (said.length && !notes.childElementCount) placing.open = true;
      notes.replaceChildren(...said.map((text) => h('p', null, text)));
      [null, ...AXES].forEach((axis, k) => axes[k].setAttribute('aria-pressed', String(axis === (slice?.axis ?? null))));
      slicing.hidden = !slice;
      if (slice) {
        // The limits go in before the value, since a range input clamps its value to the limits it
        // has at that moment.
        [at.min, at.max] = slice.range.map(String);
        at.valueAsNumber = slice.at;
        // The tip gives the distance from the low end, not the coordinate: with a range from 2 to
        // 5 and `at` 3.2 it reads 1.2 m.
        at.dataset.tip = lenMark((slice.at - slice.range[0]) * 1000, getDisplayUnits());
      }
      // A field with the focus is left as it is, or each refresh would overwrite what is being
      // typed.
      if (thick !== document.activeElement) thick.value = fmtLen(preferences.thick * 1000, getDisplayUnits(), { unit: true });
    },
    dispose: () => element.remove(),
  };
}
