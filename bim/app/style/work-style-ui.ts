/// The working style in the settings: a preset, and each choice that it makes.

import { settingsSection } from '../../../shell/dialogs/settings-ui';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { PRESETS, readStyle, setOne, setPreset, STYLE_EVENT, type StyleValues } from './work-style';

/**
 * These names serve as input names, as keys of the style and as endings of the text keys, so they
 * must match in all three. Views is left out because it is a select.
 */
const SWITCHES: Exclude<keyof StyleValues, 'views'>[] = ['snap', 'straight', 'track', 'lengths', 'grid'];

/**
 * Builds the inputs without their state. bindWorkStyle then finds them by name, gives them their
 * handlers and fills in what is stored.
 */
export function createStyleForm(): HTMLElement {
  const presets = [...Object.keys(PRESETS), 'custom'].map((name) => h('label', null, h('input', { type: 'radio', name: 'work-style', value: name }), t(`style.preset.${name}`)));
  const views = h('select', { class: 'select', name: 'views' }, (['split', 'plan', '3d'] as const).map((value) => h('option', { value }, t(`style.views.${value}`))));
  const form = settingsSection(
    t('style.title'),
    h('div', { class: 'segments', role: 'radiogroup', 'aria-label': t('style.title') }, presets),
    h('p', { class: 'muted style-hint' }),
    h('label', { class: 'field row' }, h('span', null, t('style.views')), views),
    ...SWITCHES.map((name) => h('label', { class: 'field check' }, h('input', { type: 'checkbox', role: 'switch', class: 'switch', name }), h('span', null, t(`style.${name}`)))),
  );
  bindWorkStyle(form);
  return form;
}

/**
 * The key is the views select. Binding the same form twice gives back the first show function and
 * adds no second pair of window listeners.
 */
const bound = new WeakMap<Element, () => void>();

/// Keeps the form that stands in an element and the stored style alike. Gives what shows the style again, or
/// nothing without a form.
export function bindWorkStyle(root: Element): (() => void) | null {
  const presets = [...root.querySelectorAll<HTMLInputElement>('[name="work-style"]')];
  const views = root.querySelector<HTMLSelectElement>('[name="views"]');
  const hint = root.querySelector('.style-hint');
  if (!presets.length || !views || !hint) return null;
  const known = bound.get(views);
  if (known) return known;

  // A switch that the form lacks is dropped here and doesn't keep the rest from being bound.
  const switches = SWITCHES.flatMap((name) => root.querySelector<HTMLInputElement>(`input[name="${name}"]`) ?? []);
  // The preset is worked out from the values: with draw chosen, turning the grid off moves the
  // radio to custom. Setting checked or value from code fires no change event, so showing stores
  // nothing.
  const show = () => {
    const { preset, values } = readStyle();
    for (const input of presets) input.checked = input.value === preset;
    for (const input of switches) input.checked = values[input.name as (typeof SWITCHES)[number]];
    views.value = values.views;
    hint.textContent = t(`ws9.hint.${preset}`);
  };
  // "My own" is what comes of single choices, and stores nothing itself
  for (const input of presets) input.onchange = () => (input.value === 'custom' ? undefined : setPreset(input.value));
  for (const input of switches) input.onchange = () => setOne(input.name, input.checked);
  views.onchange = () => setOne('views', views.value);
  addEventListener(STYLE_EVENT, show);
  // Other tabs report their changes this way. When the whole store is cleared the key is null, the
  // comparison sees undefined, and the form is shown again.
  addEventListener('storage', ({ key }) => key?.startsWith('halvyn.') !== false && show());
  bound.set(views, show);
  show();
  return show;
}
