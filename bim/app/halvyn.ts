/// Halvyn's start: what the page needs before anything is open. Everything about models is loaded when the
/// first file comes.

import { createCommands } from '../../shell/commands/commands';
import { installDialogs } from '../../shell/dialogs/install';
import { say } from '../../shell/dialogs/message';
import { getHost } from '../../shell/files/host';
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
    const made = await installApplication({ root, host, commands, copies });
    // the workspace has keys of its own
    removeEventListener('keydown', press);
    return made;
  };
  /// Gives the page to the application while it works, and for good when something is open then.
  const inApplication = async (work: (app: Application) => Promise<boolean>) => {
    application ??= load();
    try {
      const app = await application;
      show(true);
      const open = await work(app);
      show(open);
      return open;
    } catch (error) {
      // a part that did not load is asked for again the next time
      application = null;
      say(error instanceof Error ? error.message : String(error), 'bad');
      console.error(error);
      return false;
    }
  };
  const show = (open: boolean) => {
    start.element.hidden = open;
    void copies.then((each) => each.toCorner(open));
  };
  // after the start screen is up
  const copies = new Promise((resolve) => setTimeout(resolve)).then(async () => {
    const { installAutosave } = await import('./autosave/install');
    return installAutosave(start.notices, (copy) => inApplication((app) => app.recover(copy)));
  });

  const press = (event: KeyboardEvent) => {
    const id = commands.shortcutCommand(event);
    if (!id) return;
    event.preventDefault();
    void commands.execute(id);
  };
  addEventListener('keydown', press);
  host.onOpenFiles((files) => inApplication((app) => app.open(files)));
  host.wireLaunch();
  void host.launchFiles().then((files) => host.deliver(files));
  void preload(); // the texts that the start didn't need
}
