/// Wexlan's start: the start screen, and what the page needs before anything is open. The view and its tools are loaded
/// when the first model is opened or begun.

import { applyKeptLanguage } from '../../shell/texts/kept-language';
import { PARAMETER } from '../../formats/partlink/update';
import { Autosave, type Copy } from '../../shell/autosave/autosave';
import { offerCopies } from '../../shell/autosave/offer-ui';
import { databaseStore } from '../../shell/autosave/store';
import { createCommands } from '../../shell/commands/commands';
import { installDialogs } from '../../shell/dialogs/install';
import { mountMessages, say } from '../../shell/dialogs/message';
import { getHost } from '../../shell/files/host';
import type { HostFile } from '../../shell/files/host-file';
import { installFiles } from '../../shell/files/install';
import { iconNames } from '../../shell/icons/icon';
import { installOffline } from '../../shell/offline/install';
import { mountStart } from '../../shell/start/start-ui';
import { t } from '../../shell/texts/i18n';
import type { Studio } from './studio-ui';
import './wexlan.css';

/**
 * Readies the page before a model is open: commands, settings, the start screen, recovery copies
 * and the ways by which files come in. Work that needs the view goes through `inStudio`, which
 * imports the studio at its first use, puts the start screen away while the work runs, and brings
 * it back when no model is open afterwards. The loaded studio and the line for messages are shared
 * by these paths for as long as the page lives.
 */
const [cube] = iconNames('cube');
iconNames('file-plus', 'folder-open', 'building');

export function init(): void {
  // Must come before the first `t()`: the start screen is handed finished strings, not keys.
  applyKeptLanguage();
  installFiles();
  const host = getHost('wexlan');
  const commands = createCommands('wexlan');
  const { settings } = installDialogs('wexlan', 'Wexlan', commands, ['speed', 'wheelZooms']);
  installOffline(settings, host);
  const root = document.getElementById('wexlan') ?? document.body;
  const types = [{ description: 'Wexlan', extensions: ['.wexlan'] }];

  commands.add({ id: 'app.settings', label: 'home.settings', icon: 'settings', run: () => settings.open() });
  commands.add({ id: 'help', label: 'home.help', icon: 'help-circle', keys: 'F1', run: () => settings.open('keys') });
  commands.add({ id: 'file.new', label: 'wexlan.new', icon: 'file-plus', keys: 'Ctrl+Alt+N', run: () => inStudio((studio) => studio.create()) });
  commands.add({ id: 'file.open', label: 'home.open', icon: 'folder-open', keys: 'Ctrl+O', run: async () => host.deliver(await host.openFile(types)) });

  const start = mountStart(root, { name: 'Wexlan', mark: cube, title: t('wexlan.home.title'), how: t('wexlan.home.how'), create: { icon: 'file-plus', label: t('wexlan.new') } }, () => ({
    open: () => commands.execute('file.open'),
    drop: async (data) => host.deliver(await host.fromDrop(data)),
    create: () => commands.execute('file.new'),
    recent: host.caps.recentReopen ? { list: () => host.recent.list(), open: async (entry) => host.deliver([await host.recent.open(entry)]), forget: (entry) => host.recent.refused(entry) } : undefined,
    other: { name: 'Halvyn', icon: 'building', run: () => globalThis.open('./', '_blank') },
    settings: () => settings.open(),
    help: () => commands.execute('help'),
  }));

  // Made inside `then`, so a throw from the store or the locks becomes a rejected promise and
  // doesn't stop `init` halfway. It also runs after the `let` lines below, which `inStudio` reads.
  const autosave: Promise<Autosave | null> = Promise.resolve().then(() => {
    const made = new Autosave({
      app: 'wexlan',
      store: databaseStore(),
      locks: navigator.locks,
      onError: (code, error) => console.warn(`Recovery copy: ${code}`, error),
      say: (code) => say(t(`shell.autosave.err.${code}`), 'bad'),
    });
    made.start();
    // `inStudio` gives undefined when the work failed, so only a plain true counts as recovered.
    // The offer isn't awaited: `autosave` resolves while the copies are still on show.
    void offerCopies(made, { place: start.notices, onRecover: async (copy: Copy) => (await inStudio((studio) => studio.recover(copy))) === true }).catch((error: unknown) => console.warn('Recovery copies can’t be read.', error));
    return made;
  });

  // Holds the promise, not the studio, so two calls in quick succession share one load.
  let studio: Promise<Studio> | null = null;
  let messages: (() => void) | null = null; // the workspace has a line of its own
  const show = (open: boolean) => {
    // Takes down the line mounted before, so showing the start screen twice in a row doesn't leave
    // two.
    messages?.();
    messages = open ? null : mountMessages();
    start.element.classList.toggle('away', open);
    if (!open) void start.refresh();
  };
  const load = async (): Promise<Studio> => {
    const { mountStudio } = await import('./studio-ui');
    const made = mountStudio({ root, host, commands, autosave, closed: () => show(false) });
    // Comes after the import and the mount: when either fails, the shortcuts of the start screen
    // still work.
    removeEventListener('keydown', press); // the workspace has keys of its own
    return made;
  };
  /// Gives the page to the studio while it works, and for good when a model is open then.
  async function inStudio<T>(work: (studio: Studio) => Promise<T>): Promise<T | undefined> {
    try {
      const open = await (studio ??= load());
      show(true);
      const result = await work(open);
      // An open that was cancelled leaves no model, and the start screen comes back.
      show(open.isOpen());
      return result;
    } catch (error) {
      // A failed load must not be kept, or each later call would await the same rejected promise.
      studio = null;
      show(false);
      console.error(error);
      say(error instanceof Error ? error.message : String(error), 'bad');
      return undefined;
    }
  }
  function press(event: KeyboardEvent): void {
    const id = commands.shortcutCommand(event);
    if (!id) return;
    // Keeps the browser from its own use of the keys, such as its file dialog at Ctrl+O.
    event.preventDefault();
    void commands.execute(id);
  }
  addEventListener('keydown', press);
  // Set before the launch is wired and its files are delivered, so that a receiver stands when
  // they come.
  host.onOpenFiles((files: HostFile[]) => inStudio((each) => each.open(files)));
  host.wireLaunch();
  void host.launchFiles().then((files) => host.deliver(files));
  const part = new URLSearchParams(location.search).get(PARAMETER);
  if (part) void inStudio((each) => each.part(part));
}
