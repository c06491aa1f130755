/// Gives a page the shell's dialogs, once, at its start: tips, the message line and the settings.

import { dispose, type Dispose } from '../../base/dispose';
import type { Commands } from '../commands/commands';
import type { InputSettings } from '../input/profile';
import { t } from '../texts/i18n';
import { mountMessages } from './message';
import { mountSettings, type SettingsDialog } from './settings-ui';
import { installTips } from './tips';
import './unit-question';

export interface Dialogs {
  settings: SettingsDialog;
  dispose: Dispose;
}

/// `app` is the id under which settings are kept, `name` what the person calls the application.
/// With its commands, the settings have a page for their keys, and one for the mouse: all of its settings, or those given.
export function installDialogs(app: string, name: string, commands?: Commands, mouse?: readonly (keyof InputSettings)[]): Dialogs {
  const settings = mountSettings(app, name);
  if (commands) {
    const page = settings.addPage('keys', t('settings.keys'), 'keyboard');
    const fill = async () => {
      const { createKeysEditor } = await import('../commands/keys-ui');
      page.append(createKeysEditor(commands).element);
    };
    page.addEventListener('wj-settings-page', () => void fill(), { once: true });
    void import('../input/settings-ui').then(({ installInputSettings }) => installInputSettings(settings, commands, mouse));
  }
  return { settings, dispose: dispose(installTips(), mountMessages(), settings.dispose) };
}
