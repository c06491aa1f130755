/// The folders that assistants may use, as a section of the settings.

import { iconNames, icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { settingsSection } from '../../../shell/dialogs/settings-ui';
import { t } from '../../../shell/texts/i18n';
import type { Host } from '../../../shell/files/host';
import type { AssistantControl } from '../../core/assistant/control';
import { cleanFolders, MOST_FOLDERS, saveAssistantPrefs } from '../../core/assistant/prefs';
import { redraw } from './redraw';

const [folderIcon, addIcon, removeIcon] = iconNames('folder', 'plus', 'x');

/// Draws the section into an element. Gives a function that draws it again.
export function mountAssistantFolders(host: Host, control: AssistantControl, container: HTMLElement): () => void {
  // Adding, removing and resetting all go through here, so the stored list and the control's are
  // the same cleaned one. It does not draw; that follows from the control's change event.
  const keep = (folders: string[]) => {
    const clean = cleanFolders(folders);
    saveAssistantPrefs(host.app, { enabled: control.enabled, groups: [...control.groups], folders: clean });
    control.configure({ folders: clean });
  };
  const add = async () => {
    // Without a desktop, a folder dialog or a chosen path, nothing is added.
    const path = await host.desktop?.openFolderDialog?.({ title: t('assistant.folders.pick') });
    // The list is read after the dialog has closed, so changes made while it was open are kept.
    if (path) keep([...control.folders, path]);
  };
  const row = (path: string) => {
    const label = t('assistant.folders.remove', { path });
    const remove = () => keep(control.folders.filter((other) => other !== path));
    return h('li', { class: 'item' }, icon(folderIcon), h('span', { title: path }, path), h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: remove }, icon(removeIcon, 'small')));
  };
  const draw = () => {
    const { folders } = control;
    // At the limit the button is disabled and its title says why.
    const full = folders.length >= MOST_FOLDERS;
    redraw(
      container,
      settingsSection(
        t('assistant.folders'),
        h('p', { class: 'muted' }, t('assistant.folders.about')),
        folders.length ? h('ul', { class: 'assistant-folders' }, folders.map(row)) : h('p', { class: 'muted' }, t('assistant.folders.none')),
        h('div', null, h('button', { type: 'button', class: 'button', disabled: full, title: full ? t('assistant.folders.full', { n: MOST_FOLDERS }) : null, onclick: () => void add() }, icon(addIcon, 'small'), t('assistant.folders.add'))),
      ),
    );
  };
  // The dialog is looked up once, so the container must already be inside it when this is called;
  // otherwise a reset would leave the folders as they are.
  container.closest('dialog')?.addEventListener('wj-settings-reset', () => keep([]));
  control.on('change', draw);
  draw();
  return draw;
}
