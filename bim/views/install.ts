/// The project's views in the application: the Views palette, tabs for elevations, sections and callouts, the window in
/// which drawings open, and the plan editor's tools that make and change views.

import { dispose, type Dispose } from '../../base/dispose';
import type { Point } from '../../base/plane';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { nextTurn } from '../ifc/api';
import { askText } from '../core/ask-ui';
import { createBrowser } from './browser/browser-ui';
import { runner } from './browser/folders-ui';
import { changeProjected } from './drawings/change-projected';
import { createDrawingWindow, type DrawingWindow } from './drawings/drawing-ui';
import { openPriorities } from './drawings/priorities-ui';
import { splitKey } from './keys';
import { openViews, type OpenViews } from './open-views-ui';
import { drawOverPlan, viewTools, type ViewTools } from './plans/view-tools-ui';
import { createRangeUi } from './plans/range-ui';
import { createViewBar } from './plans/view-bar-ui';
import { createOnSheet } from './browser/on-sheet-ui';
import { keepLooks } from './keep-looks';
import { ProjectViews } from './project-views';
import { addReadyMade } from './records/schemes';
import { readTrueNorth, setTrueNorth } from '../plan/scene/true-north';
import { sectionTools, type SectionTools } from './sections/section-tools-ui';
import './views.css';

/**
 * Builds the palette, the drawing window and the commands for views at once, and hooks into the
 * plan editor later, in `join`, on the first 'active' event that finds one. Until then `kit()`
 * gives undefined and `tools` and `sections` are unset, so what needs them asks at the moment of
 * use. An edit or another active model runs `changed`, which settles the open views, renders the
 * browser and calls `sync` to bring the bar and the marks in line with the view shown. The
 * disposer returned gathers those of the parts and commands.
 */
const ROOM_VIEWS = 'roomviews'; // the tool that asks for a room

export function install(app: HalvynContext): Dispose {
  const { ST } = app;
  const views = (ST.views = new ProjectViews(app));
  const kit = () => ST.modelUi?.kit;
  const run = runner(app, kit);
  let editing = false; // in elevations
  // The callback uses `drawing` and `sync`, which get their values only after this call, so the
  // window must not run it while it is being created.
  const drawing = createDrawingWindow(app, views, () => kit()!, () => {
    sync();
    if (editing || !drawing.key) return;
    // Set before the import, so that further calls while the module loads do not join it a second
    // time.
    editing = true;
    void import('./elevations/parts-ui').then(({ joinElevations }) => joinElevations(app, views, () => kit()!, drawing));
  });
  ST.drawing = drawing;
  const opened = (ST.openViews = openViews(app, views, kit, drawing));
  const bar = createViewBar(app, views, kit, opened);
  const range = createRangeUi(app, views, run);
  let tools: ViewTools | undefined;
  let sections: SectionTools | undefined;
  const settle = changeProjected(views, run);
  /// Crops an elevation or section, which is opened for it.
  const cropUpright = (key: string) => {
    opened.openByKey(key);
    drawing.startCrop((crop) => {
      const refusal = settle(key, { crop });
      if (refusal) app.status(refusal, true);
    });
  };
  const browser = createBrowser(app, views, opened, run, () => tools, range, { crop: cropUpright, change: settle });
  const onSheet = createOnSheet(app, views, opened, browser.showSheet);
  app.palettes.add({ id: 'views', label: 'model.pb.title', side: 'left', icon: 'layout-list', element: browser.element, actions: browser.actions });
  globalThis.halvynViews = {
    get state() {
      return views.now;
    },
  };

  /// The plan editor is there when the first model opens.
  const join = () => {
    // Reached at each 'active' event, but the work is done once: a second pass would wrap
    // `showKind` and `setTool` again.
    if (tools || !ST.modelUi) return;
    const editor = () => ST.modelUi!.kit;
    app.views.add({ list: opened.further, show: opened.openByKey });
    tools = viewTools(app, views, editor, opened.openByKey);
    sections = sectionTools(app, views, editor, opened.openByKey);
    ST.modelUi.extend(sections);
    ST.modelUi.extend(tools);
    ST.modelUi.extend({
      tools: [ROOM_VIEWS],
      face: () => ({ label: t('interior.views'), icon: 'elevation', hint: t('interior.hint') }),
      click: (p) => void roomViews(p),
      rclick: (key) => (isRoom(key) ? ['room.elevations'] : []),
    });
    // what is drawn on a linked copy belongs to its source
    Object.defineProperty(editor(), 'annoKey', { configurable: true, get: () => tools!.viewKey() });
    const { pv } = editor();
    pv.overlays.unshift((ctx, view, colours) => drawOverPlan(ctx, view, colours, views, opened.shown() ?? ''));
    pv.element.addEventListener('dblclick', (event) => {
      const key = editor().S.tool === 'select' ? pv.hit(event.clientX, event.clientY) : null;
      const line = views.now.sections.find(({ id }) => editor().kb + id === key);
      if (line) opened.openByKey(`section:${line.guid}`);
      else if (typeof key === 'string' && splitKey(key)?.kind === 'callout') opened.openByKey(key);
    });
    // whoever shows a plan, or draws in it, takes away what lies over it
    const { showKind, setTool } = editor();
    // Replaces the editor's own method but still calls it. The drawing closes first, and `sync`
    // comes last, so that it sees the plan as the view shown.
    editor().showKind = (...view) => {
      drawing.close();
      showKind(...view);
      sync();
    };
    // The order matters. Select with an elevation tool active only drops that tool. Any other tool
    // is offered to the drawing first; one that it does not take closes it and goes to the plan.
    // Plain select leaves the drawing open.
    editor().setTool = (name) => {
      // some of them work in elevations just as well
      if (name === 'select' && app.tool?.id.startsWith('elevation.')) return app.take(null);
      if (name !== 'select' && drawing.take(name)) return;
      if (name !== 'select') drawing.close();
      setTool(name);
    };
  };

  const isRoom = (key: number) => {
    // Without a model both are undefined and the answer is false. Keys are line ids shifted by
    // `keyBase`: with a base of 1000, key 1042 asks for the class of element 42.
    const { classOf, keyBase } = app.cur()?.model ?? {};
    return !!classOf && classOf.get(key - keyBase!) === 'IfcSpace';
  };

  const roomViews = async (at?: Point) => (await import('./sections/interior-views-ui')).makeInteriorViews(app, kit()!, opened.openByKey, at);

  let shown: string | null = null;
  /// Another view shows, or its settings changed.
  const sync = () => {
    const now = opened.shown();
    bar.sync();
    onSheet.renderOnSheet();
    // What stands above runs even if the same view stays, as its settings may have changed; the
    // mark in the browser moves only with the key.
    if (now === shown) return;
    shown = now;
    browser.mark();
  };
  const changed = () => {
    opened.settle();
    browser.render();
    sync();
  };

  // Gives two disposers, to be spread into the list below. Running the command while its tool is
  // in use goes back to select.
  const tool = (name: string, id: string, label: string, icon: string, big = false) => [
    app.commands.add({
      id,
      label,
      icon,
      run: () => kit()?.setTool(kit()?.S.tool === name ? 'select' : name),
      pressed: () => kit()?.S.tool === name,
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
    }),
    app.ribbon.add({ id, group: 'views', big }),
  ];
  const onLine = (id: string, label: string, icon: string, act: (found: NonNullable<SectionTools['clicked']>) => void) =>
    app.commands.add({ id, label, icon, keyOnly: true, run: () => sections?.clicked && act(sections.clicked), why: () => (sections?.clicked ? '' : t('app.why.noselection')) });
  const inView = (id: string, icon: string | undefined, setting: Parameters<ViewTools['display']>[1]) =>
    app.commands.add({ id, label: id, icon, keyOnly: true, run: () => tools?.display([...ST.viewer.selection], setting), why: () => (ST.viewer.selection.size ? '' : t('app.why.noselection')) });
  /// The sizes over the 3D view are loaded when something is first picked.
  let sizes: Dispose | null = null;
  let asked = false;
  const showSizes = () => {
    // Without an editor `asked` stays false, so a later selection tries again; once it is true the
    // module is not asked for a second time.
    if (asked || !ST.viewer.selection.size || !kit()) return;
    asked = true;
    void import('./elevations/sizes-3d-ui').then(({ sizesIn3D }) => (sizes = sizesIn3D(app, () => kit()!)));
  };
  // The timeout lets the current event run to its end before the project is read. The function has
  // a name because removing the listener needs the same one.
  const newDocument = () => setTimeout(() => offerSchemes(views, run, browser.render));
  addEventListener('wj-doc-new', newDocument);

  return dispose(
    ...tool('section', 'section.place', 'res.sec.line', 'section', true),
    ...tool('elevation', 'elevation.place', 'res.sec.marker', 'elevation'),
    ...tool('callout', 'view.callout', 'model.co', 'capture'),
    app.commands.add({
      id: 'room.elevations', label: 'interior.views', tip: 'interior.tip', icon: 'elevation',
      // A room in the selection gets its views at once; otherwise the tool that asks for one is
      // taken, or put down if it is in use.
      run: () => ([...ST.viewer.selection].some(isRoom) ? roomViews() : kit()!.setTool(kit()!.S.tool === ROOM_VIEWS ? 'select' : ROOM_VIEWS)),
      pressed: () => kit()?.S.tool === ROOM_VIEWS,
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'room.elevations', group: 'views', more: true }),
    app.commands.add({
      id: 'view.crop',
      label: 'model.pv.crop',
      icon: 'crop',
      run: () => {
        if (drawing.key) return cropUpright(drawing.key);
        const S = kit()?.S;
        const level = views.now.levels.find(({ id }) => id === S?.level);
        // In a plan the crop goes to the level, or to the view copy shown if its mode is 'own';
        // `copy` stays undefined for any other callout.
        if (S && level) tools?.startCrop({ level: level.guid, kind: S.kind, copy: views.now.copies.find(({ id, mode }) => id === S.callout && mode === 'own')?.id });
      },
      // An open drawing can be cropped whatever the plan shows, so a callout there is a reason
      // against it only with no drawing open.
      why: () => (!app.cur() ? t('app.why.nomodel') : !drawing.key && views.now.callouts.some(({ id }) => id === kit()?.S.callout) ? t('model.pv.crop.callout') : ''),
    }),
    app.ribbon.add({ id: 'view.crop', group: 'views' }),
    app.commands.add({
      id: 'section.priorities',
      label: 'cutpri.title',
      icon: 'layers-subtract',
      // `drawing.key` is asked again when a priority is changed, as the drawing may have closed by
      // then; null stands for no refusal.
      run: () => openPriorities(app, views, run, drawing.key, (cutPriority) => (drawing.key ? settle(drawing.key, { cutPriority }) : null)),
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'section.priorities', group: 'section' }),
    app.commands.add({ id: 'view.north', label: 'model.north', icon: 'compass', run: () => askNorth(app, views, run), why: () => (app.cur() ? '' : t('app.why.nomodel')) }),
    app.ribbon.add({ id: 'view.north', group: 'site' }),
    app.commands.add({ id: 'view.parent', label: 'model.co.back', icon: 'corner-left-up', run: opened.backToParent, why: () => (/^(callout|drafting):/.test(opened.shown() ?? '') ? '' : t('model.co.back.why')) }),
    app.ribbon.add({ id: 'view.parent', group: 'views' }),
    onLine('section.open', 'res.sec.open', 'section', ({ line }) => opened.openByKey(`section:${line.guid}`)),
    onLine('section.addjog', 'res.sec.addjog', 'arrow-zig-zag', ({ line, at }) => sections!.jogDo(line, 'add', { at: at ?? undefined })),
    onLine('section.removejogs', 'res.sec.removejogs', 'line', ({ line }) => sections!.jogDo(line, 'remove')),
    inView('view.halftone', 'contrast', { halftone: true, seeThrough: 0 }),
    inView('view.seethrough', 'square-half', { halftone: false, seeThrough: 70 }),
    inView('view.hidehere', 'eye-off', 'hidden'),
    inView('view.asusual', undefined, null),
    app.properties.section({ id: 'section', order: 10, content: (picked) => sections?.properties(picked) }),
    app.views.add({
      list: opened.list,
      show: opened.openByKey,
      current: () => {
        const now = opened.shown();
        return now?.startsWith('plan:') ? null : now; // the plan editor tells of its own
      },
    }),
    app.on('active', async (entry) => {
      join();
      if (entry) await nextTurn();
      // Another model may have become active during the wait; its own event then does the update,
      // and this one does nothing.
      if (app.cur() === entry) changed();
    }),
    app.on('edit', changed),
    app.on('selection', showSizes),
    () => sizes?.(),
    app.stage.onChange(() => queueMicrotask(sync)),
    keepLooks(app, views, run),
    drawing.dispose,
    () => removeEventListener('wj-doc-new', newDocument),
  );
}

/// Asks for the angle from the top of the plans to true north.
function askNorth({ t }: HalvynContext, views: ProjectViews, run: ReturnType<typeof runner>): void {
  // With x before y, atan2 measures from the upward axis towards the right: a north of [0.5,
  // 0.866] is offered as 30, and [0, 1] as 0.
  const [x, y] = readTrueNorth(views.writer()!).north;
  askText({
    title: t('model.north'),
    label: t('model.north.angle'),
    value: String(Math.round(((Math.atan2(x, y) * 180) / Math.PI) * 100) / 100),
    longest: 12,
    cancel: t('model.gp.cancel'),
    yes: t('model.pv.apply'),
    // A decimal comma and a degree sign are accepted: "12,5°" gives 12.5. An empty answer is
    // passed on as NaN, since Number('') would make it an angle of 0.
    take: (text) => run(setTrueNorth(text ? Number(text.replace(',', '.').replace('°', '')) : NaN), t('model.north'), 'model.verb.changed'),
  });
}

/// A new project is offered the ready-made arrangements once. A failure leaves the offer open.
function offerSchemes(views: ProjectViews, run: ReturnType<typeof runner>, render: () => void): void {
  const { schemes, offered, levels } = views.now;
  // A project without levels, or with arrangements of its own, is left alone, and `offered` keeps
  // the offer from being made again.
  if (!levels.length || schemes.length || offered) return;
  run(addReadyMade(), t('model.vs.bar'), 'model.verb.changed');
  render();
}

declare module '../core/state' {
  interface State {
    drawing?: DrawingWindow; // where elevations and sections show
    openViews?: OpenViews;
  }
}

declare global {
  /// The project's views, for panels that only read them.
  var halvynViews: { readonly state: ProjectViews['now'] } | undefined;
}
