/// Halvyn's start: what the page needs before anything is open. The model's own features are loaded when
/// a model comes.

import { createCommands } from '../../shell/commands/commands';
import { installDialogs } from '../../shell/dialogs/install';
import { getHost } from '../../shell/files/host';
import { installFiles } from '../../shell/files/install';
import { preload } from '../../shell/texts/i18n';
import { applyKeptLanguage } from '../../shell/texts/kept-language';
import { installStart } from './start/install';

export function init(): void {
  applyKeptLanguage();
  installFiles();
  const host = getHost('halvyn');
  const commands = createCommands('halvyn');
  const { settings } = installDialogs('halvyn', 'Halvyn', commands);
  const root = document.getElementById('halvyn') ?? document.body;
  installStart({ root, host, commands, settings: () => settings.open() });
  addEventListener('keydown', (event) => {
    const id = commands.shortcutCommand(event);
    if (!id) return;
    event.preventDefault();
    void commands.execute(id);
  });
  host.wireLaunch();
  void host.launchFiles().then((files) => host.deliver(files));
  void preload(); // the texts that the start didn't need
}
