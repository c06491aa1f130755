/// The assistants' page of the settings: whether outside assistants may connect, and what they may do.
/// The control surface is handed in; so is what keeps the choices. Its folder section goes into the
/// element with `data-assistant-folders`.

import type { Dispose } from '../../base/dispose';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { settingsSection, type SettingsDialog } from './settings-ui';

const LEVELS = ['read', 'suggest', 'edit', 'save', 'export'] as const;
export type AssistantLevel = (typeof LEVELS)[number];

export interface AssistantControl {
  readonly enabled: boolean;
  readonly groups: readonly string[];
  configure(change: { enabled?: boolean; groups?: AssistantLevel[] }): void;
  on(event: 'change', handler: () => void): Dispose | void;
}

export interface AssistantPage {
  /// Where the section of the assistants' folders is drawn.
  folders: HTMLElement;
}

export function mountAssistantSettings(settings: SettingsDialog, control: AssistantControl, save: () => void): AssistantPage {
  const app = settings.element.dataset.appName;
  const configure = (change: Parameters<AssistantControl['configure']>[0]) => {
    control.configure(change);
    save();
    draw();
  };
  const enabled = h('input', { type: 'checkbox', role: 'switch', class: 'switch', onchange: () => configure({ enabled: enabled.checked }) });
  const boxes = LEVELS.map((level) => h('input', { type: 'checkbox', value: level, onchange: () => configure({ groups: LEVELS.filter((_, at) => boxes[at].checked) }) }));
  const may = h(
    'fieldset',
    { class: 'stack bare' },
    h('legend', null, t('settings.assistants.may')),
    LEVELS.map((level, at) => h('label', { class: 'field check' }, boxes[at], h('span', null, t(`settings.assistants.${level}`)))),
  );
  const folders = h('div', { 'data-assistant-folders': '' });
  settings.addPage(
    'assistants',
    t('settings.assistants'),
    'robot',
    settingsSection(
      t('settings.assistants'),
      h('p', { class: 'muted' }, t('settings.assistants.about', { app })),
      h('label', { class: 'field check' }, enabled, h('span', null, t('settings.assistants.on'))),
      may,
    ),
    folders,
  );

  /// A level that a higher one brings along is on and can't be taken away alone.
  const draw = () => {
    enabled.checked = control.enabled;
    may.disabled = !control.enabled;
    const granted = new Set(control.groups);
    const implied = { read: granted.has('suggest') || granted.has('edit'), suggest: granted.has('edit') } as Record<string, boolean>;
    for (const box of boxes) {
      box.checked = granted.has(box.value) || !!implied[box.value];
      box.disabled = !!implied[box.value];
    }
  };
  control.on('change', draw);
  settings.element.addEventListener('wj-settings-reset', () => configure({ enabled: false, groups: ['read'] }));
  draw();
  return { folders };
}
