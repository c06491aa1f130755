/// Halvyn's start: what the page needs before anything is open. Everything about models is loaded when the
/// first file comes.

import type { Dispose } from '../../base/dispose';
import { busy } from '../../shell/busy/busy';
import { createCommands } from '../../shell/commands/commands';
import type { BuiltInAddon } from '../../shell/addons/loader';
import { installDialogs } from '../../shell/dialogs/install';
import { menu } from '../../shell/dialogs/menu';
import { mountMessages, say } from '../../shell/dialogs/message';
import { getHost } from '../../shell/files/host';
import { fromFile, type HostFile } from '../../shell/files/host-file';
import { installFiles } from '../../shell/files/install';
import { iconNames } from '../../shell/icons/icon';
import { installOffline } from '../../shell/offline/install';
import { preload, t } from '../../shell/texts/i18n';
import { applyKeptLanguage } from '../../shell/texts/kept-language';
import type { RunningLesson } from '../../shell/workspace/lessons';
import type { Copies } from './autosave/install';
import type { Application } from './install';
import { installStart } from './start/install';

const ADDONS_WAIT = 2000; // ms that a new building waits for them

const [schoolIcon, keyboardIcon, puzzleIcon] = iconNames('school', 'keyboard', 'puzzle');

/// `builtIn` are the add-ons that come with the page.
export function init(builtIn: BuiltInAddon[] = []): void {
  const address = new URLSearchParams(location.search);
  // what the address asks for needs the application, which comes while the start screen is made
  if (['sample', 'handoff', 'live'].some((name) => address.has(name))) import('./install').catch(() => {}); // whoever needs it says so
  applyKeptLanguage();
  installFiles();
  const host = getHost('halvyn');
  const commands = createCommands('halvyn');
  const { settings } = installDialogs('halvyn', 'Halvyn', commands);
  const root = document.getElementById('halvyn') ?? document.body;
  const start = installStart({ root, host, commands, settings: () => settings.open(), choosing: () => import('./install') });
  const own = settings.element.querySelector('[data-settings-pane="app"]');
  own?.addEventListener('wj-settings-page', async () => own.prepend((await import('./style/install')).createStyleForm()), { once: true });
  settings.element.addEventListener('wj-settings-reset', async () => (await import('./style/install')).resetStyle());
  installOffline(settings, host);
  commands.add({ id: 'app.settings', label: 'home.settings', icon: 'settings', run: () => settings.open() });

  commands.add({
    id: 'help',
    label: 'home.help',
    icon: 'help-circle',
    keys: 'F1',
    run: () => {
      const lesson = async () => {
        const [{ startLesson }, { lessonsOf }] = await Promise.all([import('../../shell/workspace/lessons'), import('./lessons/first-model')]);
        running?.stop();
        const [first] = lessonsOf(() => globalThis.halvynApp);
        running = startLesson(first, root);
      };
      // the button may have given the focus away
      const button = [...document.querySelectorAll(`[data-tool="help"], .start .bar [aria-label="${t('home.help')}"]`)].find((each) => each.checkVisibility({ visibilityProperty: true }));
      menu(button ?? document.activeElement ?? root, t('home.help'), [
        { label: t('lesson.first'), icon: schoolIcon, action: lesson },
        { label: t('help.keys'), icon: keyboardIcon, action: () => settings.open('keys') },
        ...(globalThis.wjAddons?.loader.helpPages() ?? []).map((page, at) => ({ ...page, icon: puzzleIcon, line: !at })),
      ]);
    },
  });
  let running: RunningLesson | null = null;

  commands.add({
    id: 'file.new',
    label: 'home.new',
    icon: 'new-building',
    run: async () => {
      const [{ askNewBuilding, officePaper }] = await Promise.all([import('./new/install'), Promise.race([addons, new Promise((done) => setTimeout(done, ADDONS_WAIT))])]);
      const open = globalThis.halvynApp?.cur() ? (await import('./new/beside')).buildingSite(globalThis.halvynApp, t('new.name.default')) : null;
      const building = await askNewBuilding(host, open, officePaper());
      if (building) await inApplication((app) => app.create(building));
    },
  });
  commands.add({
    id: 'file.sample',
    label: 'home.sample',
    icon: 'home',
    run: async () => {
      try {
        const answer = await fetch(new URL('./sample/sample-house.ifc', import.meta.url));
        if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
        await inApplication(async (app) => app.open([fromFile(new File([await answer.blob()], 'sample-house.ifc', { type: 'application/octet-stream' }))]));
      } catch (error) {
        say(t('ui.hint.trysample.fail', { why: error instanceof Error ? error.message : String(error) }), 'bad');
      }
    },
  });
  let tools = false; // the person went to the tools before anything was open
  commands.add({
    id: 'app.tools',
    label: 'home.tools',
    tip: 'home.tools.tip',
    icon: 'tools',
    run: () => {
      tools = true;
      return inApplication(async () => {});
    },
  });
  commands.add({ id: 'file.folder', label: 'file.folder', icon: 'folders', run: async () => (await import('./folders/install')).openFolder(host) });

  let application: Promise<Application> | null = null;
  const load = async (): Promise<Application> => {
    const made = await busy({ title: t('open.loading'), sound: false, atOnce: true }, async () => {
      const [{ installApplication }] = await Promise.all([import('./install'), preload()]);
      return installApplication({ root, host, commands, copies, emptied: () => show(false, null) });
    });
    // the workspace has keys of its own
    removeEventListener('keydown', press);
    // features open models too
    globalThis.halvynApp.on('models', () => made.isOpen() && show(true, null));
    return made;
  };
  /// Gives the page to the application while it works, and for good when something is open then.
  const inApplication = async <T>(work: (app: Application) => Promise<T>): Promise<T | void> => {
    const app = await (application ??= load()).catch((error: unknown) => {
      // a part that did not load is asked for again the next time
      application = null;
      failed(error);
      return null;
    });
    if (!app) return undefined;
    const stage = tools ? app.stage : null;
    show(!stage || app.isOpen(), stage);
    const result = await work(app).catch(failed);
    show(app.isOpen(), stage);
    const said = app.isOpen() || stage ? null : app.said();
    if (said) say(said.text, said.kind);
    return result;
  };
  const failed = (error: unknown) => {
    say(error instanceof Error ? error.message : String(error), 'bad');
    console.error(error);
  };
  let messages: Dispose | null = null; // the workspace has a line of its own, which goes with it
  /// With nothing open, the start screen covers the page, or the stage among the tools.
  const show = (open: boolean, stage: HTMLElement | null) => {
    const within = !open && stage;
    messages?.();
    messages = open || within ? null : mountMessages();
    if (within) within.append(start.element);
    else if (start.element.parentElement !== root) root.prepend(start.element);
    start.element.classList.toggle('within', !!within);
    // the page has one main part
    if (within) start.element.querySelector('main')?.setAttribute('role', 'presentation');
    else start.element.querySelector('main')?.removeAttribute('role');
    // its sign for dropped files stays
    start.element.classList.toggle('away', open);
    if (!open) void start.refresh(); // the recent files may be others now
    void copies.then((each) => each?.toCorner(open));
  };
  // after the start screen is up
  const copies: Promise<Copies | null> = new Promise((resolve) => setTimeout(resolve))
    .then(async () => {
      const [{ installAutosave }, { installFolders }] = await Promise.all([import('./autosave/install'), import('./folders/install')]);
      installFolders(host, start.element);
      return installAutosave(host, start.notices, async (copy) => (await inApplication((app) => app.recover(copy))) === true);
    })
    .catch((error: unknown) => {
      console.error('There are no recovery copies.', error);
      return null;
    });

  const assistants = import('./assistant/install').then(({ installAssistants }) => installAssistants(host, settings));
  /// Add-ons may have a say in new buildings.
  const addons = copies.then(async () => (await import('../addons/start/install')).startAddons(host, builtIn, assistants)).catch((error: unknown) => console.error('The add-ons did not start.', error));

  /// Opens a file for somebody who says what came of it.
  const openOrFail = async (file: HostFile) => {
    let failure = '';
    await inApplication(async (app) => {
      const before = app.said();
      await app.open([file]);
      const said = app.said();
      if (said !== before && said?.kind === 'bad') failure = said.text;
    });
    if (failure) throw new Error(failure);
  };

  const press = (event: KeyboardEvent) => {
    const id = commands.shortcutCommand(event);
    if (!id) return;
    event.preventDefault();
    void commands.execute(id);
  };
  addEventListener('keydown', press);
  host.onOpenFiles((files) => inApplication((app) => app.open(files)));
  host.wireLaunch();
  // a file that another application of the suite hands over
  if (address.has('handoff')) {
    void import('../../shell/files/handoff').then(({ receiveHandoff }) =>
      receiveHandoff(location.search, (file) => openOrFail(fromFile(file)), (text, isError) => say(text, isError ? 'bad' : 'info')).catch(failed),
    );
  }
  // an invite into a shared model
  if (address.has('live')) {
    void inApplication(async () => (await import('../live/install')).joinInvited(globalThis.halvynApp));
  }
  void host.launchFiles().then((files) => host.deliver(files));
  if (address.has('sample')) void commands.execute('file.sample');
  void preload(); // the texts that the start didn't need
}
