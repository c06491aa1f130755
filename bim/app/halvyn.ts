/// Halvyn's start: what the page needs before anything is open. Everything about models is loaded when the
/// first file comes.

import { createCommands } from '../../shell/commands/commands';
import { installDialogs } from '../../shell/dialogs/install';
import { say } from '../../shell/dialogs/message';
import { getHost } from '../../shell/files/host';
import type { HostFile } from '../../shell/files/host-file';
import { installFiles } from '../../shell/files/install';
import { preload, t } from '../../shell/texts/i18n';
import { applyKeptLanguage } from '../../shell/texts/kept-language';
import type { Application } from './install';
import { installStart } from './start/install';

export function init(): void {
  applyKeptLanguage();
  installFiles();
  const host = getHost('halvyn');
  const commands = createCommands('halvyn');
  const { settings } = installDialogs('halvyn', 'Halvyn', commands);
  const root = document.getElementById('halvyn') ?? document.body;
  const start = installStart({ root, host, commands, settings: () => settings.open() });
  commands.add({ id: 'app.settings', label: 'home.settings', icon: 'settings', run: () => settings.open() });

  let application: Promise<Application> | null = null;
  const load = async () => {
    say(t('open.loading'));
    const [{ installApplication }] = await Promise.all([import('./install'), preload()]);
    // the workspace has keys of its own
    removeEventListener('keydown', press);
    return installApplication({ root, host, commands });
  };
  const open = async (files: HostFile[]) => {
    application ??= load();
    // a part that did not load is asked for again the next time
    application.catch(() => (application = null));
    const app = await application;
    start.element.hidden = true;
    start.element.hidden = await app.open(files);
  };

  const press = (event: KeyboardEvent) => {
    const id = commands.shortcutCommand(event);
    if (!id) return;
    event.preventDefault();
    void commands.execute(id);
  };
  addEventListener('keydown', press);
  host.onOpenFiles(open);
  host.wireLaunch();
  void host.launchFiles().then((files) => host.deliver(files));
  void preload(); // the texts that the start didn't need
}
