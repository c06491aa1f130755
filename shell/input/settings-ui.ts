/// The page "Mouse" of the settings dialog.

import type { Dispose } from '../../base/dispose';
import type { Commands } from '../commands/commands';
import { settingsSection, type SettingsDialog } from '../dialogs/settings-ui';
import { iconNames } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { changeInput, inputSettings, resetInput, type Button, type InputSettings } from './profile';
import './settings.css';

/**
 * The page is given only a name, so the literal has to stand inside `iconNames(...)`: the build
 * searches the sources for that call to take the drawing in.
 */
const [mousePicture] = iconNames('mouse');

/// Resetting the settings also gives the commands their own keys back. `follows` names the settings that the application
/// goes by.
export function installInputSettings({ element, addPage }: SettingsDialog, commands: Commands, follows: readonly (keyof InputSettings)[] = ['turn', 'pan', 'speed', 'wheelZooms', 'dragPicks']): Dispose {
  // `data-input` holds the name of the setting, by which `show` finds the control again. A choice
  // is stored at once, and `changeInput` merges the one field into the others.
  const choice = (label: string, field: 'turn' | 'pan', buttons: Button[]) => {
    const select = h('select', { class: 'select', 'data-input': field, onchange: () => changeInput({ [field]: select.value }) }, buttons.map((button) => new Option(t(`input.${button}`), button)));
    return h('label', { class: 'field row' }, h('span', null, label), select);
  };
  const toggle = (label: string, field: 'wheelZooms' | 'dragPicks') => {
    const box = h('input', { type: 'checkbox', role: 'switch', class: 'switch', 'data-input': field, onchange: () => changeInput({ [field]: box.checked }) });
    return h('label', { class: 'field check' }, box, h('span', null, label));
  };
  // The limits are those that `cleanInput` accepts; a speed outside them would fall back to 1.
  // `oninput` stores while the slider still moves.
  const speed = h('input', { type: 'range', min: '0.5', max: '2', step: '0.25', 'data-input': 'speed', oninput: () => changeInput({ speed: speed.valueAsNumber }) });
  // The Record type demands a control for every setting, so a new one can't be forgotten here. All
  // are built, but only those in `follows` get onto the page, in its order.
  const controls: Record<keyof InputSettings, HTMLElement> = {
    turn: choice(t('input.turn'), 'turn', ['left', 'middle', 'right']),
    pan: choice(t('input.pan'), 'pan', ['middle', 'right']),
    speed: h('label', { class: 'field row' }, h('span', null, t('input.speed')), speed),
    wheelZooms: toggle(t('input.wheel'), 'wheelZooms'),
    dragPicks: toggle(t('input.drag'), 'dragPicks'),
  };
  const mouse = settingsSection(t('input.mouse'), ...follows.map((field) => controls[field]));
  addPage('input', t('input.page'), mousePicture, mouse);

  // Brings the controls in line with the settings. Values set by script fire no change or input
  // event, so nothing is written back.
  const show = () => {
    const settings = inputSettings();
    for (const control of mouse.querySelectorAll<HTMLInputElement | HTMLSelectElement>('[data-input]')) {
      const value = settings[control.dataset.input as keyof InputSettings];
      if (control instanceof HTMLInputElement && control.type === 'checkbox') control.checked = value === true;
      else control.value = String(value);
    }
  };
  // `resetInput` changes the stored settings but not the controls, hence `show` at the end. It
  // also resets settings that `follows` leaves out.
  const reset = () => {
    resetInput();
    for (const id of commands.ids()) if (commands.hasOwnKeys(id)) commands.setKeys(id, null);
    show();
  };
  show();
  element.addEventListener('wj-settings-reset', reset);
  return () => element.removeEventListener('wj-settings-reset', reset);
}
