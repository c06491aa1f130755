/// Settings › General: keeps the application on this device.

import { busy } from '../busy/busy';
import { settingsSection } from '../dialogs/settings-ui';
import { sizeText } from '../files/file-browser';
import { h } from '../look/h';
import { boot, t } from '../texts/i18n';
import { dropOffline, keepOffline, offlineCopy } from './offline';

export function createOfflineForm(): HTMLElement {
  const said = h('p', { class: 'muted', role: 'status' });
  const save = h('button', { type: 'button', class: 'button small' });
  const drop = h('button', { type: 'button', class: 'button small quiet' }, t('offline.drop'));
  // Asks the cache anew each time, so label, button and status line follow what is really kept.
  const draw = async () => {
    const copy = await offlineCopy();
    save.textContent = t(copy ? 'offline.again' : 'offline.save');
    drop.hidden = !copy;
    const { locale } = boot();
    said.textContent = copy ? t('offline.kept', { size: sizeText(copy.bytes, locale), date: new Date(copy.since).toLocaleDateString(locale, { dateStyle: 'medium' }) }) : '';
  };
  save.onclick = async () => {
    save.disabled = true;
    try {
      await busy({ title: t('offline.saving'), cancel: true }, ({ signal, progress }) => keepOffline(signal, progress));
      await draw();
    } catch (error) {
      // Has to run before the message is set, since `draw` writes the same line and would wipe it
      // out. After a cancel the line simply tells of the copy that is still there.
      await draw();
      if ((error as Error).name !== 'AbortError') said.textContent = t('offline.failed');
    } finally {
      save.disabled = false;
    }
  };
  drop.onclick = async () => {
    await dropOffline();
    await draw();
    // With the copy gone `draw` has hidden the button just pressed, so the focus moves to the one
    // that remains.
    save.focus();
  };
  // Not awaited: the form is returned at once, and the save button gets its label when the cache
  // has answered.
  void draw();
  return settingsSection(t('offline.title'), h('p', { class: 'muted' }, t('offline.about')), h('div', { class: 'row' }, save, drop), said);
}
