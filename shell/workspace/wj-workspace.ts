/// The shared workspace: title bar, ribbon or toolbox, options, views, palettes and status bar round an
/// application's stage. It knows nothing of what the application edits. An adapter answers what to show and
/// whether a tool can run; `refresh` asks it everything again.
///
/// Layouts differ in what the workspace takes over. In the application's own one the application's elements
/// stand where it put them; the other two borrow its stage and panels and give them back on leaving.

import { dispose, type Dispose } from '../../base/dispose';
import { keysLabel } from '../commands/keys';
import { words } from '../commands/words';
import type { Commands } from '../commands/commands';
import { dialogIsOpen } from '../dialogs/dialog';
import { menu } from '../dialogs/menu';
import { mountMessages, say } from '../dialogs/message';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { createProblemsFlag, createProblemsPanel } from '../problems/panel';
import type { Problems } from '../problems/problems';
import { t } from '../texts/i18n';
import { keepArrangement, readArrangement, type LayoutName } from './arrangement';
import { aboutOf, openCommandSearch, ribbonPlaces, type Found } from './command-search';
import { createDock, type Dock } from './docks';
import { createLender } from './lending';
import { createOptionsBar } from './options-bar';
import { createRibbonView } from './ribbon';
import type { Ribbon } from './ribbon-content';
import { rove } from './roving';
import { soon } from './soon';
import type { Stage } from './stage';
import { createTools, type ToolButton } from './tools';
import { createToolbox } from './toolbox';
import type { Dispatch, ListViews, Palette, WorkspaceAdapter, WorkspaceContext, WorkspaceState } from './types';
import { createViewTabs } from './view-tabs';
import './workspace.css';

/// What the application brings besides its adapter.
export interface WorkspacePage {
  root: HTMLElement; // the workspace fills it
  app: string; // names the arrangement that is kept
  icon: string; // the application's mark
  stage: Stage;
  ribbon: Ribbon;
  palettes: Palette[];
  commands: Commands;
  problems: Problems;
  /// Brings what a problem is about before the person.
  showProblem(about: { kind: string; id: string | number; label?: string }[]): unknown;
  quick?: string[]; // commands beside the file's name
  corner?: string[]; // commands at the right end of the title bar
  toggles?: string[]; // drawing aids in the status bar
  /// The application's own arrangement of its stage and panels. Without it there is no such layout.
  own?: HTMLElement;
}

export interface Workspace {
  /// Asks the adapter everything again.
  refresh(): void;
  readonly active: boolean; // a layout with palettes is on
  readonly state: WorkspaceState; // the adapter's last answer
  readonly context: WorkspaceContext;
  /// Whether the person has saved the open document here, for lessons that ask for it.
  readonly saved: boolean;
  readonly layout: LayoutName;
  setLayout(layout: LayoutName): void;
  /// Palettes of features that come later than the workspace: last, or next to one that is there.
  addPalette(palette: Palette, nextTo?: string): Dispose;
  /// Brings a tab of the ribbon to the front.
  showTab(tab: string): void;
  /// Brings a palette before the person and gives its inside.
  reveal(palette: string): HTMLElement | null;
  /// Shows a tool pressed wherever it stands.
  setPressed(id: string, on: boolean): void;
  dispose: Dispose;
}

iconNames('search', 'layout-dashboard');

const NARROW = 88; // rem; below it palettes lie over the stage

/**
 * Builds bars, tools and views once, and from then on only moves them. `build` puts the parts of
 * one layout together and `leave` takes them apart, so each change of layout or palettes is a
 * `leave` followed by a `build`. `refresh` brings contents up to date, `arrange` measures after
 * sizes changed.
 */
export function mountWorkspaces(adapter: WorkspaceAdapter, listViews: ListViews, dispatch: Dispatch, page: WorkspacePage): Workspace {
  const { root, stage, commands, problems } = page;
  // One object for the whole life of the workspace, changed in place. `keep` writes it as it
  // stands, so a change has to be made in it before `keep` is called.
  const kept = readArrangement(page.app);
  let keeping = 0;
  // Waits until 150 ms have passed without another call, so that dragging a splitter ends in one
  // write instead of one for each step.
  const keep = () => {
    clearTimeout(keeping);
    keeping = window.setTimeout(() => keepArrangement(page.app, kept), 150);
  };
  const layouts: LayoutName[] = page.own ? ['ribbon', 'toolbox', 'own'] : ['ribbon', 'toolbox'];
  // A kept layout counts only while it is offered: "own" kept from before, on a page without
  // `own`, becomes "ribbon".
  let layout: LayoutName = layouts.find((name) => name === kept.layout) ?? 'ribbon';
  let state = adapter.state();
  // The workspace's own notion of the current view, which counts only when the adapter's state
  // names no views.
  let view = '';
  // Read before the first `refresh` overwrites it; the names of documents are put in front of it.
  const { title } = document;
  let docks: Dock[] = []; // at the left, at the right, below

  // ---- the parts ----

  let savedDocument: unknown;
  const tools = createTools({
    adapter,
    // Asks the adapter anew, because `state` still holds the answer from before the action. A save
    // that was called off leaves the document dirty and does not count; one that throws never gets
    // to this check and is reported by the tools.
    async dispatch(id, block) {
      await dispatch(id, block);
      const { document: open, dirty } = adapter.state();
      if (id.startsWith('file.save') && !dirty) savedDocument = open;
    },
    // Handed over as a function, since `refresh` replaces the object and a copy taken here would
    // go stale.
    state: () => state,
    keys: (id) => keysLabel(commands.keys(id)[0] ?? ''),
    after: () => refresh(),
    release: () => stage.element.focus({ preventScroll: true }),
  });
  const buttons = (ids: string[] | undefined, block: string, look: 'icon-button' | 'toggle'): ToolButton[] =>
    (ids ?? []).map((id) => tools.button(id, block, look));
  const quick = buttons(page.quick, 'title', 'icon-button');
  const corner = buttons(page.corner, 'title', 'icon-button');
  const toggles = buttons(page.toggles, 'status', 'toggle');

  const ribbon = createRibbonView(page.ribbon, tools, kept.tab, (tab) => {
    kept.tab = tab;
    keep();
  });
  const toolbox = createToolbox(tools);
  const options = createOptionsBar(() => stage.element.focus({ preventScroll: true }));
  // `context` is declared further down, so it may only be touched inside the callback; passing
  // `context.open` itself would fail here. The same holds for `toggleProblems` below.
  const views = createViewTabs((key, alone) => context.open(key, alone));
  const problemsPanel = createProblemsPanel(problems, page.showProblem);
  const flag = createProblemsFlag(problems, () => toggleProblems());

  const name = h('span', { class: 'file-name' });
  const dot = h('span', { class: 'unsaved', role: 'img', 'aria-label': t('ws.unsaved'), 'data-tip': t('ws.unsaved') });
  const layoutButton = h(
    'button',
    { type: 'button', class: 'icon-button', 'aria-haspopup': 'menu', 'aria-label': t('ws.layout'), 'data-tip': t('ws.layout'), onclick: () => layoutMenu() },
    icon('layout-dashboard', 'small'),
  );
  const searchButton = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('ws.find'), 'data-tip': t('ws.find'), onclick: () => commands.execute('commands.find') }, icon('search', 'small'));
  const quickBar = h('div', { class: 'line', role: 'toolbar', 'aria-label': t('ws.title') }, quick.map(({ element }) => element));
  const header = h(
    'header',
    { class: 'title-bar' },
    h('div', { class: 'title-start' }, h('span', { class: 'mark' }, icon(page.icon, 'small')), h('h1', null, name), dot, quickBar),
    ribbon.tabs,
    h('div', { class: 'title-end' }, flag, searchButton, layoutButton, corner.map(({ element }) => element)),
  );
  const centre = h('div', { class: 'ws-centre' });
  const main = h('main', { class: 'ws-main' });
  const messages = h('div', { class: 'messages' });
  const status = h('div', { class: 'ws-status', 'data-ws-status': '' });
  const aids = h('div', { class: 'line', role: 'toolbar', 'aria-label': t('ws.status.toggles') }, toggles.map(({ element }) => element));
  const footer = h('footer', { class: 'status-bar', 'aria-label': t('ws.status') }, options.below, messages, aids, status);
  // Lets scripts focus the stage, as `release` and F6 do, without making it a stop for the Tab
  // key.
  stage.element.tabIndex = -1;
  stage.element.setAttribute('role', 'region');
  stage.element.setAttribute('aria-label', t('ws.stage'));
  rove(quickBar);
  rove(aids);

  // ---- layouts ----

  const lender = createLender();
  // Replaced by a new array on each change, never altered in place. The problems palette is not in
  // it and is added wherever the list is used.
  let brought = page.palettes;
  const problemsPalette: Palette = { id: 'problems', label: 'problems.title', side: 'bottom', element: problemsPanel.element, actions: [problemsPanel.filter] };
  // The adapter gets this same object for every layout. Its members look at `layout`, `state` and
  // `docks` when asked, so one that was held on to answers for the layout that is on now.
  const context: WorkspaceContext = {
    // In the ribbon layout "palettes" and "ribbon" are there and "toolbox" is not; in the
    // application's own one all three are missing.
    has: (part) => layout !== 'own' && (part === 'palettes' || part === layout),
    get tracks() {
      return layout === 'own';
    },
    get view() {
      return state.views?.[0] ?? view;
    },
    get tabs() {
      return layout === 'own' ? 'all' : 'open';
    },
    // A key that is not listed is ignored. `view` is set before the refresh so that the tabs
    // follow even when the adapter has no `showView` and names no views.
    open(key, alone) {
      if (!listViews().some((each) => each.key === key)) return;
      view = key;
      adapter.showView?.(key, alone);
      refresh();
    },
    places: { ...options.places, detail: views.detail, scale: views.scale, viewBar: views.viewBar, status },
    palette: (id) => docks.map((dock) => dock.slot(id)).find(Boolean) ?? null,
  };
  // Given to the adapter on leaving a layout with palettes. `open` and the places still work, as
  // they do not belong to one layout.
  const nothing: WorkspaceContext = { has: () => false, tracks: true, view: '', tabs: 'all', open: context.open, places: context.places, palette: () => null };

  // Expects that no layout is on, so `leave` has to come before it, except at the start. The order
  // matters: docks exist before palettes are lent into them, and the adapter is told once
  // everything stands. The last `refresh` picks up what the adapter answers differently after
  // entering.
  const build = () => {
    const own = layout === 'own';
    root.classList.toggle('ws-active', !own);
    root.dataset.layout = layout;
    ribbon.tabs.hidden = layout !== 'ribbon';

    // in the application's own layout only the list of problems is ours
    const palettes = own ? [problemsPalette] : [...brought, problemsPalette];
    const dock = (side: Palette['side']) =>
      createDock(side, palettes.filter((palette) => palette.side === side), kept[side], () => {
        keep();
        arrange();
      });
    const [left, right, bottom] = [dock('left'), dock('right'), dock('bottom')];
    docks = [left, right, bottom];
    centre.replaceChildren(...(own ? [] : [views.element]), bottom.element);
    if (own && page.own) centre.prepend(page.own);
    else {
      // Lending notes the place to which the stage returns; the next line then puts it above the
      // bottom dock.
      lender.lend(stage.element, centre);
      bottom.element.before(stage.element);
    }
    main.replaceChildren(
      ...(layout === 'ribbon' ? [ribbon.panel] : []),
      ...(layout === 'toolbox' ? [toolbox.element] : []),
      ...(own ? [] : [options.element]),
      left.element,
      centre,
      right.element,
    );
    // The application's own controls stay on the page: commands press them, also while they are out of view.
    if (page.own) page.own.hidden = !own;
    // Filling the centre anew has taken it off the page if it stood there, so it is put back,
    // hidden.
    if (page.own && !own) main.append(page.own);
    // Looks up the slots through `docks`, which therefore must already be those of this layout.
    for (const palette of palettes) if (palette.element) lender.lend(palette.element, context.palette(palette.id)!);

    refresh();
    arrange();
    adapter.entered(context);
    refresh();
  };
  // Must run while `layout` still names the layout that is being left, since that decides whether
  // the adapter is told. Borrowed elements go back before the docks that held them are disposed
  // of. `splice(0)` also empties `docks`, so `context.palette` gives null until the next `build`.
  const leave = () => {
    options.leave();
    if (layout !== 'own') adapter.entered(nothing);
    lender.giveAllBack();
    for (const dock of docks.splice(0)) dock.dispose();
  };
  const setPalettes = (next: Palette[]) => {
    leave();
    brought = next;
    build();
  };
  const setLayout = (next: LayoutName) => {
    if (next === layout || !layouts.includes(next)) return;
    leave();
    layout = kept.layout = next;
    keep();
    build();
  };
  const layoutMenu = () => {
    const choices = layouts.map((each) => ({ label: t(`ws.layout.${each}`), checked: each === layout, action: () => setLayout(each) }));
    const reset = () => {
      leave();
      Object.assign(kept, { plan: undefined, left: {}, right: {}, bottom: { shut: true } });
      keep();
      stage.setShare(50);
      build();
    };
    menu(layoutButton, t('ws.layout'), [...choices, { label: t('ws.layout.reset'), icon: 'refresh', line: true, action: reset }]);
  };
  /// Every command and every panel, in the ribbon's order; a panel that a command of the same name shows stands once.
  const findCommand = () => {
    const places = ribbonPlaces(page.ribbon);
    const order = [...places.keys()];
    // Commands that the ribbon lacks share the last rank, and as sorting is stable they keep the
    // order in which `commands.ids()` gave them.
    const rank = (id: string) => (order.includes(id) ? order.indexOf(id) : order.length);
    const found: Found[] = commands
      .ids()
      .filter((id) => id !== 'commands.find')
      .sort((a, b) => rank(a) - rank(b))
      .map((id) => {
        const record = adapter.tool(id, 'menu');
        const { enabled, reason } = adapter.can(id, 'menu');
        return { id, label: record.label, icon: record.icon, place: places.get(id) ?? '', about: aboutOf(id, record), keys: keysLabel(commands.keys(id)[0] ?? ''), why: enabled ? '' : reason || t('ws.why.off'), run: () => tools.run(id, 'menu') };
      });
    const panels = (layout === 'own' ? [problemsPalette] : [...brought, problemsPalette]).map(
      ({ id, label, icon: sign }): Found => ({ id: `panel:${id}`, label: words(label), icon: sign ?? 'layout-dashboard', place: t('ws.find.panel'), about: '', keys: '', why: '', run: () => docks.some((dock) => dock.reveal(id)) }),
    );
    // Only a command that can run now replaces the panel of the same label; a greyed one leaves
    // the panel in the list, so that it can still be reached.
    openCommandSearch(page.app, [...found, ...panels.filter(({ label }) => !found.some((each) => each.label === label && !each.why))]);
  };
  const toggleProblems = () => {
    const below = docks[2];
    if (below.isShown('problems')) below.close();
    else below.reveal('problems');
  };

  /// After sizes changed: tells the stage how far bars lie over it.
  const arrange = () => {
    const rem = parseFloat(getComputedStyle(document.documentElement).fontSize);
    // With a root font of 16 px the limit is 88 × 16 = 1408 px. A width of 0 means that nothing is
    // laid out yet and does not count as narrow.
    for (const dock of docks) dock.setNarrow(main.clientWidth > 0 && main.clientWidth < NARROW * rem);
    const area = stage.view3d.getBoundingClientRect();
    // Relies on the order left, right, below in `docks`; the box of the bottom one is not used.
    const [left, right] = docks.map(({ element }) => element.querySelector('.dock-body')!.getBoundingClientRect());
    // A left dock that ends at 300 px over a 3D view that begins at 100 px covers 200 px. Where
    // the view begins at 300 px or further right the result is 0, as it is when either has no
    // width.
    const over = (box: DOMRect, px: number) => (box.width && area.width ? Math.round(Math.max(0, px)) : 0);
    const covered = { sl: over(left, left.right - area.left), sr: over(right, area.right - right.left), st: 0, sb: 0, vt: 0, vb: 0 };
    for (const [side, px] of Object.entries(covered)) stage.element.style.setProperty(`--ws-${side}`, `${px}px`);
    flag.setAttribute('aria-expanded', String(docks[2].isShown('problems')));
  };

  // ---- keeping in step ----

  const refresh = () => {
    // Comes first, because the buttons, the toolbox and the context read `state` while they are
    // brought up to date.
    state = adapter.state();
    problems.store.open(state.document ? state.name : '');
    name.textContent = state.name;
    name.title = state.name;
    dot.hidden = !state.dirty;
    // An unsaved "House" on a page titled "Plans" gives "• House – Plans".
    document.title = (state.document || state.other) && state.name ? `${state.dirty ? '• ' : ''}${state.name} – ${title}` : title;
    root.toggleAttribute('data-busy', state.busy);
    for (const button of [...quick, ...corner, ...toggles]) button.update();
    // Title and status bar stay in the application's own layout, so they were updated above; the
    // bars below are not on the page then.
    if (layout === 'own') return;

    if (layout === 'ribbon') ribbon.refresh();
    else toolbox.refresh(adapter.toolbox());
    options.refresh(adapter.options(state), adapter.toolOptions('options'));
    const list = listViews();
    // When the current view is gone from the list, the 3D view takes over, else the first one,
    // else none.
    if (!list.some(({ key }) => key === view)) view = (list.find(({ kind }) => kind === '3d') ?? list[0])?.key ?? '';
    views.refresh(list, state.views ?? (view ? [view] : []), context.tabs);
  };

  // ---- keys ----

  const regions = () =>
    [header, ribbon.panel, toolbox.element, options.element, docks[0].element, views.element, stage.element, docks[2].element, docks[1].element, aids].filter(
      (region) => region.isConnected && region.checkVisibility(),
    );
  const lastFocus = new WeakMap<HTMLElement, HTMLElement>();
  // Goes round at both ends: from the first of five regions backwards, (0 - 1 + 5) % 5 = 4 is the
  // last. With the focus outside all of them it starts at the first, whichever way was asked.
  const goToRegion = (way: number) => {
    // The stage stays in even when nothing inside it takes the focus, as it can be focused itself.
    const all = regions().filter((region) => region === stage.element || focusable(region));
    const at = all.findIndex((region) => region.contains(document.activeElement));
    const next = all[at < 0 ? 0 : (at + way + all.length) % all.length];
    if (!next) return;
    const last = lastFocus.get(next);
    // Bars replace their buttons when they are drawn anew, so the remembered element counts only
    // if it is still visible and in this region.
    const target = last?.isConnected && last.checkVisibility() && next.contains(last) ? last : (focusable(next) ?? next);
    target.focus();
  };
  // Leaves keys alone that an inner element has handled, that compose a character or that belong
  // to an open dialog. The browser's own action is stopped only when there is something to do.
  const press = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing || dialogIsOpen()) return;
    const act = keyAction(event);
    if (!act) return;
    event.preventDefault();
    act();
  };
  // Returns what the key does, or null to leave it to the browser. The order decides: a running
  // tool is offered a digit before it is looked up as a shortcut.
  const keyAction = (event: KeyboardEvent): (() => unknown) | null => {
    if (event.key === 'F6') return () => goToRegion(event.shiftKey ? -1 : 1);
    const running = !!state.tool && state.tool !== 'select';
    const typing = commands.isTextEntry(event.target);
    if (event.key === 'Escape') return typing || document.querySelector('.ribbon :popover-open') ? null : escape;
    // `workspaceTyped` stands last because asking it already hands over the character. What is
    // returned then does nothing and merely makes `press` keep the key from the browser.
    if (running && !typing && !event.ctrlKey && !event.metaKey && !event.altKey && TYPED.test(event.key) && adapter.workspaceTyped?.(event.key)) {
      return () => {};
    }
    const id = commands.shortcutCommand(event, state);
    return id ? () => tools.run(id, 'keys') : null;
  };
  // Does one step for each press: first what the adapter can end, then the tool in hand, and only
  // then the selection.
  const escape = () => {
    if (adapter.escape()) return refresh();
    if (state.tool && state.tool !== 'select' && adapter.workspaceCancel) {
      adapter.workspaceCancel(false);
      return refresh();
    }
    return state.selection.length ? tools.run('clear', 'keys') : undefined;
  };
  const focused = (event: FocusEvent) => {
    const region = regions().find((each) => each.contains(event.target as Node));
    if (region) lastFocus.set(region, event.target as HTMLElement);
  };

  // ---- start ----

  root.classList.add('workspace');
  root.append(header, main, footer);
  // Done before the listener on the stage is added, so restoring the share neither saves it again
  // nor measures docks that do not exist yet.
  if (kept.plan) stage.setShare(kept.plan);
  build();

  say(''); // what the page said before has no place in the new line
  const resized = new ResizeObserver(arrange);
  resized.observe(main);
  const stop = dispose(
    mountMessages(messages),
    commands.add({ id: 'commands.find', label: 'ws.find', icon: 'search', keys: 'Ctrl+K', run: findCommand }),
    page.ribbon.onChange(soon(() => ribbon.rebuild())),
    commands.onChange(soon(() => refresh())),
    stage.onChange(() => {
      // Also called when only layout or stacking changed. A missing `kept.plan` counts as 50, so
      // an untouched stage writes nothing.
      if (stage.share !== (kept.plan ?? 50)) {
        kept.plan = stage.share;
        keep();
      }
      arrange();
    }),
    () => resized.disconnect(),
    () => removeEventListener('keydown', press),
    () => root.removeEventListener('focusin', focused),
  );
  addEventListener('keydown', press);
  root.addEventListener('focusin', focused);

  return {
    refresh,
    showTab: (tab) => ribbon.show(tab),
    get active() {
      return layout !== 'own';
    },
    get state() {
      return state;
    },
    get saved() {
      // Compares the object itself: another document makes it false, while later edits leave it
      // true as long as the adapter hands out the same object.
      return !!state.document && savedDocument === state.document;
    },
    context,
    get layout() {
      return layout;
    },
    setLayout,
    addPalette(palette, nextTo) {
      // With "model" and "views" there, a palette next to "model" lands between them. An unknown
      // or missing `nextTo` gives -1 and puts it last. Adding and removing both build the layout
      // anew.
      const at = brought.findIndex(({ id }) => id === nextTo);
      setPalettes(at < 0 ? [...brought, palette] : brought.toSpliced(at + 1, 0, palette));
      return () => setPalettes(brought.filter((each) => each !== palette));
    },
    reveal(palette) {
      for (const dock of docks) {
        const slot = dock.reveal(palette);
        if (slot) return slot;
      }
      return null;
    },
    setPressed: tools.setPressed,
    dispose() {
      // Goes before the root is emptied, so that the adapter hears of it and borrowed elements
      // return while everything still stands.
      leave();
      stop();
      root.replaceChildren();
      root.classList.remove('workspace', 'ws-active');
    },
  };
}

/// Characters that begin a typed length, point or angle.
const TYPED = /^[\d@'"<.,\-/]$/;

/// Where the focus goes in a region; in a palette to what it holds, not to its heading.
function focusable(region: HTMLElement): HTMLElement | null {
  // Tries the slots of palettes first, in page order; only if none holds anything to focus is the
  // whole region searched, headings included.
  for (const slot of region.querySelectorAll<HTMLElement>('.palette-slot')) {
    const inside = focusable(slot);
    if (inside) return inside;
  }
  const all = region.querySelectorAll<HTMLElement>('button, input, select, textarea, a[href], canvas[tabindex], [tabindex="0"]');
  // The check of `tabIndex` passes over buttons that a roving toolbar has taken out of the Tab
  // order.
  return [...all].find((each) => each.tabIndex >= 0 && !each.matches(':disabled, .splitter') && each.checkVisibility()) ?? null;
}
