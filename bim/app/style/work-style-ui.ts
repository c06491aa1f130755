/// The working style in the settings: a preset, and each choice that it makes.

import { settingsSection } from '../../../shell/dialogs/settings-ui';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { PRESETS, readStyle, setOne, setPreset, STYLE_EVENT, type StyleValues } from './work-style';

const SWITCHES: Exclude<keyof StyleValues, 'views'>[] = ['snap', 'straight', 'track', 'lengths', 'grid'];

export function createStyleForm(): HTMLElement {
  const hint = h('p', { class: 'muted' });
  const presets = [...Object.keys(PRESETS), 'custom'].map((name) => {
    const input = h('input', { type: 'radio', name: 'work-style', value: name, onchange: () => (name === 'custom' ? undefined : setPreset(name)) });
    return { name, input, element: h('label', null, input, t(`style.preset.${name}`)) };
  });
  const views = h('select', { class: 'select', onchange: () => setOne('views', views.value) }, (['split', 'plan', '3d'] as const).map((value) => h('option', { value }, t(`style.views.${value}`))));
  const switches = SWITCHES.map((name) => {
    const input = h('input', { type: 'checkbox', role: 'switch', class: 'switch', onchange: () => setOne(name, input.checked) });
    return { name, input, element: h('label', { class: 'field check' }, input, h('span', null, t(`style.${name}`))) };
  });
  const show = () => {
    const { preset, values } = readStyle();
    for (const { name, input } of presets) input.checked = name === preset;
    for (const { name, input } of switches) input.checked = values[name];
    views.value = values.views;
    hint.textContent = t(`ws9.hint.${preset}`);
  };
  addEventListener(STYLE_EVENT, show);
  addEventListener('storage', ({ key }) => key?.startsWith('halvyn.') !== false && show());
  show();
  return settingsSection(
    t('style.title'),
    h('div', { class: 'segments', role: 'radiogroup', 'aria-label': t('style.title') }, presets.map(({ element }) => element)),
    hint,
    h('label', { class: 'field row' }, h('span', null, t('style.views')), views),
    ...switches.map(({ element }) => element),
  );
}
