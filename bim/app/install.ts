/// Puts the application together when the first file comes: the stage with the 3D view, the panels, the
/// rooms' features, and the workspace round them all.

import { Refusal } from '../../base/refusal';
import type { ImporterEntry } from '../../shell/addons/api';
import { fileKinds } from '../../shell/addons/file-kinds';
import { busy } from '../../shell/busy/busy';
import type { Commands } from '../../shell/commands/commands';
import type { Host } from '../../shell/files/host';
import type { HostFile } from '../../shell/files/host-file';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { createRibbon, type Ribbon } from '../../shell/workspace/ribbon-content';
import { soon } from '../../shell/workspace/soon';
import { createStage } from '../../shell/workspace/stage';
import { mountWorkspaces } from '../../shell/workspace/wj-workspace';
import { readLevels } from '../model/levels';
import { nextTurn } from '../ifc/api';
import * as engine from '../ifc/engine';
import { IfcEditor } from '../model/editor';
import { IfcModel } from '../model/ifc-model';
import { newBuildingOp } from '../edit/buildings/building-op';
import { joinAddons } from '../addons/model-side';
import { takenBySite } from '../site/site-files';
import { isCloud } from '../clouds/kinds';
import { drawingKind } from '../dwg/read-drawing';
import { Viewer3D } from '../view3d/viewer';
import { underlayLevelsBelow } from '../views/records/plan-views';
import { addReadyMade } from '../views/records/schemes';
import { lineIndex } from '../write/line-index';
import { ModelWriter } from '../write/writer';
import { mountUndoHook } from '../write/undo-report';
import { createActions } from './actions-ui';
import { createAdapter, runTool } from './adapter';
import { installPageFunctions } from './assistant/page-functions';
import type { Copy } from '../../shell/autosave/autosave';
import type { Copies } from './autosave/install';
import { keepCopies, recoverModel } from './autosave/model-copies';
import { openAgain, watchFiles } from './changed-files-ui';
import { type Core, createCore } from './context';
import { addCorner } from './corner-ui';
import { closeModels, installCoreCommands } from './core-commands';
import { installRightClick } from '../core/context-menu';
import { openedFrom } from '../core/opened-from';
import { createFederation } from './federation';
import { keepFitted } from './fitted';
import { createHistory } from './history-ui';
import { layersBeside, withoutLayers } from './ifcx-layers';
import { installInfraFile } from './infra-file';
import { createModelPanel } from './model-panel-ui';
import { installFirstStep } from './new/first-step-ui';
import { newBuilding } from '../write/new-building';
import type { BuildingChoice } from './new/new-building-ui';
import { installNotes, openIfcModel } from './open-ifc';
import { type OfficeStandard, titleBlock } from '../core/office/standard';
import { standardFor } from '../core/office/store';
import { createPropertiesPanel } from './properties-ui';
import { readAhead } from './read-ahead';
import { ribbonPlan } from './ribbon-plan';
import { loadRooms } from './rooms';
import { keepEdits, unsaved } from './saving';
import type { HalvynContext, HalvynEvents, ModelEntry } from '../core/state';
import { readStyle } from './style/work-style';
import { mountFederationWire } from './team-models';
import { mountTemplates } from './templates/install';
import { createUnitChoice } from './unit-choice-ui';
import { wordsOf } from '../core/words-of';
import './app.css';

/**
 * What the start page holds once the application is there. It runs one of the methods that open
 * something, then asks `isOpen` whether the start screen has to go, and `said` for a message that
 * would otherwise be lost with the workspace.
 */
export interface Application {
  stage: HTMLElement; // where the models are seen
  /// Opens files one after the other.
  open(files: HostFile[]): Promise<void>;
  /// Opens a recovery copy. False when it is not open afterwards.
  recover(copy: Copy): Promise<boolean>;
  /// Puts a new building in the place of what is open, which the person was asked about.
  create(building: BuildingChoice): Promise<void>;
  /**
   * Asked before and after each piece of work, so it has to be true for drawings and clouds too,
   * not only for IFC models.
   */
  isOpen(): boolean;
  /// What stands on the status line, for the start screen when nothing is open after all.
  said(): Core['said'];
}

/**
 * What the start page lends to the application. The host and the commands are the same objects
 * that the start screen uses, so commands added here join those that are there already.
 */
export interface ApplicationParts {
  root: HTMLElement;
  host: Host;
  commands: Commands;
  copies: Promise<Copies | null>; // nothing when they could not be loaded
  emptied(): void; // the last document closed without the page being loaded anew
}

/**
 * The order counts. The core comes first, then the federation, which fills in what the core lacks,
 * then the panels and features, and the workspace last, when the ribbon and the palettes have
 * their content. The rooms are loaded before anything is put into the page: if that fails, `root`
 * is untouched and the start page can ask again.
 */
export async function installApplication({ root, host, commands, copies, emptied }: ApplicationParts): Promise<Application> {
  const installRooms = await loadRooms();
  const element = h('div', { class: 'halvyn' });
  root.append(element);
  const stage = createStage();
  element.append(stage.element); // it needs a size before the 3D view takes it
  const viewer = new Viewer3D(stage.view3d);
  const ribbon = createRibbon(ribbonPlan);
  // `openIfc` speaks of `app` and `events`, which are taken out of the core only after this call.
  // That works because it runs when a file is opened, not while the core is made.
  const core = createCore({
    root: element,
    host,
    commands,
    stage,
    ribbon,
    viewer,
    async openIfc(bytes, source) {
      const { instead } = source;
      // Clearing what was open marks the core as replacing, from the moment `instead` is really
      // called. Without `instead` this stays undefined, and the new model comes beside the others.
      const replace = instead && (() => ((core.replacing = true), instead()));
      let entry: ModelEntry | null;
      try {
        entry = await openIfcModel(app, bytes, { ...source, instead: replace });
        if (!entry) return null;
        // the first model is the one to work on; further ones come beside it
        if (!app.cur() && !entry.link) {
          // Only for the first model that is not a link. The levels are read before the model is
          // mirrored into the state, and the turn between lets the page breathe.
          readLevels(new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid)); // everybody will ask for them
          await nextTurn();
          core.mirror(entry);
        }
      } finally {
        // Also after a failure or a model that was not opened; otherwise the core would go on as
        // if it were replacing something.
        core.replacing = false;
      }
      // Tells the features of the new model, the active one before the list. The wait for a turn
      // comes first, so the promise already stands in `core.settling` when the last line takes it
      // away.
      const tell = async () => {
        await nextTurn();
        await events.emitGently('active', app.cur());
        await events.emitGently('models', app.models);
        core.settling = null;
      };
      // The promise is kept in the core, so that others can wait for it too, and the caller gets
      // the entry only when the listeners were told.
      await (core.settling = tell());
      return entry;
    },
  });
  const { app, events } = core;
  const { ST } = app;

  // The copies load on their own, and nobody waits for them here. When they could not be loaded,
  // the answer is null and the models go without.
  void copies.then((each) => each && keepCopies(app, each.autosave));
  // The documents of all models are closed as part of closing the models.
  const closeAll = () => closeModels(core, () => Promise.all(app.models.map((entry) => entry.asDoc?.close())));
  const federation = createFederation(core, { keepEdits: (entry) => keepEdits(core, entry), closeDocument: (entry) => entry.asDoc?.close(), closeAll });
  // The core was made before the federation, so its ways to close and to activate a model are put
  // in here. The panels below get the same `setActive`.
  app.closeModel = (entry) => federation.removeModel(entry);
  core.setActive = app.activate = federation.setActive;
  watchFiles(core, federation);
  const model = createModelPanel(core, federation);
  const properties = createPropertiesPanel(app, core.sections, federation.setActive);
  // The selected one is in the state before the event goes out, so listeners that look there find
  // the new one.
  viewer.onPick = () => {
    ST.selected = viewer.selected;
    void events.emit('selection', { keys: viewer.selection });
  };
  addCorner(stage.view3d, { view: viewer });
  // With several models open, only the active one goes. The last one goes by way of `closeAll`, as
  // there is nothing left to activate.
  const closeOne = () => (app.models.length > 1 ? federation.removeModel(app.cur()!) : closeAll());
  installCoreCommands(core, { one: closeOne, all: closeAll });
  // There is a 3D view to choose only while a model is open. In the split layout it counts as the
  // current one; beside a plan that stands alone it does not.
  app.views.add({
    list: () => (app.models.length ? [{ key: '3d', name: t('ws.view.3d'), kind: '3d' }] : []),
    show: () => stage.show('3d'),
    current: () => (stage.layout === 'plan' ? null : '3d'),
  });

  let beside = false; // what is opened now comes beside what is open, whatever that is
  const addModel = async () => {
    // Holds only while the command runs. `finally` takes it back after a failure as well, so the
    // next ordinary opening can take the sample's place again.
    beside = true;
    await commands.execute('file.open').finally(() => (beside = false));
  };
  const add = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('models.add'), 'data-tip': t('models.add'), onclick: () => void addModel() }, icon('plus', 'small'));
  app.palettes.add({ id: 'model', label: 'panel.model', icon: 'stack-2', side: 'left', element: model.element, actions: [add] });
  app.palettes.add({ id: 'panel', label: 'panel.properties', icon: 'list-details', side: 'right', element: properties.element });
  commands.add({
    id: 'models.activate',
    label: 'models.activate',
    icon: 'building',
    keyOnly: true,
    why: () => (viewer.selection.size ? '' : t('app.why.noselection')),
    run() {
      // The keys are copied before another model becomes active, so the same elements can be
      // selected afterwards, whatever the change did to the selection. The first key decides which
      // model that is.
      const keys = [...viewer.selection];
      federation.setActive(app.entryOf(keys[0]));
      app.select(keys);
    },
  });
  // The modules are loaded when somebody asks for them. The function that comes back looks up the
  // running session at each call, so a session that begins or ends later is noticed.
  ST.headsetPeople = async () => {
    const [{ presenceOf }, { running }] = await Promise.all([import('./headset-people'), import('../live/together-ui')]);
    return () => presenceOf(app, running());
  };
  // The features put their tools into the ribbon here and in the lines below. That has to be done
  // before the workspace is mounted, because the tabs without tools are left out at that moment.
  await installRooms(app);
  installNotes(app);
  installInfraFile(app);
  installRightClick(app);
  mountFederationWire(app);
  keepFitted(app);
  installFirstStep(core);
  const templates = mountTemplates(app);
  commands.add({
    id: 'project.record',
    label: 'records.title',
    tip: 'records.tip',
    icon: 'notebook',
    why: () => (app.cur() ? '' : t('app.why.nomodel')),
    run: async () => (await import('./project-record-ui')).editProjectRecord(app),
  });
  ribbon.add({ id: 'project.record', group: 'project' });
  commands.add({ id: 'project.office', label: 'office.title', tip: 'office.tip', icon: 'building-community', run: async () => (await import('./office/office-ui')).openOfficeStandard(app) });
  ribbon.add({ id: 'project.office', group: 'project' });
  commands.add({
    id: 'export.ifcx',
    label: 'export.ifcx',
    tip: 'export.ifcx.tip',
    icon: 'file-code',
    why: () => (app.cur() ? '' : t('app.why.nomodel')),
    run: () => app.guard(async () => (await import('./export-ifcx')).exportIfcx(app)),
  });
  ribbon.add({ id: 'export.ifcx', group: 'export' });
  const emitViewMode = (mode: HalvynEvents['viewMode']) => void events.emit('viewMode', mode);
  // The stage tells of changes that leave the layout as it is. The last layout is remembered, so
  // that only a real change goes out as an event: `split` as `both`, `plan` as `plan`, `3d` as
  // `model`.
  let panes = stage.layout;
  stage.onChange(() => {
    if (stage.layout === panes) return;
    panes = stage.layout;
    emitViewMode(({ split: 'both', plan: 'plan', '3d': 'model' } as const)[panes]);
  });
  // Whether a model was active at the last event. The layout is chosen only on the way from none
  // to one: opening A sets it, going on to B leaves it to the person, and closing everything and
  // opening C sets it again.
  let opened = false;
  app.on('active', (entry) => {
    // without storeys there is no plan to show
    if (entry && !opened) stage.show(entry.model.storeys.length ? readStyle().values.views : '3d');
    opened = !!entry;
  });
  app.palettes.add({ id: 'actions', label: 'panel.actions', icon: 'bolt', side: 'right', element: createActions(app), with: 'panel' });
  app.palettes.add({ id: 'history', label: 'panel.history', icon: 'history', side: 'right', element: createHistory(app), with: 'panel' });
  app.palettes.add({ id: 'lists', label: 'panel.lists', icon: 'list-check', side: 'left', element: model.lists, with: 'model' });

  ST.workspace = mountWorkspaces(createAdapter(core), core.listViews, (id, block) => runTool(core, id, block), {
    root: element,
    app: 'halvyn',
    icon: 'building',
    stage,
    ribbon: withoutEmptyTabs(ribbon),
    palettes: core.palettes,
    commands,
    problems: app.problems,
    // A problem can be about several elements. Those that `keyOf` does not find fall out of the
    // list, and the others are selected and framed.
    showProblem: (about) => app.select(about.flatMap(({ id }) => keyOf(app, id) ?? []), { frame: true }),
    quick: ['edit.undo', 'edit.redo', 'file.save'],
    corner: ['live.share', 'app.settings', 'help'].filter((id) => commands.get(id)),
  });
  ST.workspace.context.places.status.after(createUnitChoice());
  // The hook reads the changes of whichever editor is active at the time. Another active model
  // settles its steps, and each edit is passed on by its kind: done, undone or redone.
  const steps = mountUndoHook({ changes: () => ST.editor?.changes ?? [], undoOne: () => commands.execute('edit.undo'), win: window });
  app.on('active', () => steps.settle());
  app.on('edit', ({ how }) => ({ done: steps.settle, undone: steps.undone, redone: steps.redone })[how]());
  // A selection or a save refreshes the workspace at once, unlike the events below, which share
  // one refresh.
  for (const event of ['selection', 'saved'] as const) app.on(event, () => ST.workspace?.refresh());
  const redraw = soon(() => ST.workspace?.refresh()); // these come in a row
  for (const event of ['active', 'models', 'visibility'] as const) app.on(event, redraw);
  // Preventing the event makes the browser ask before the page goes. It is not asked when
  // `ST.leaving` is set or when no model has unsaved edits.
  addEventListener('beforeunload', (event) => {
    if (!ST.leaving && app.models.some(unsaved)) event.preventDefault();
  });

  /// The sample house was only looked at: the person's own model takes its place.
  const overSample = () => (app.models.length && app.models.every(isSample) ? federation.clear : undefined);

  // The start page listens to this object as soon as the installation is done, so it has to be set
  // before the application is handed back.
  globalThis.halvynApp = app;
  void import('./assistant/install').then(({ joinAssistants }) => joinAssistants(core));
  installPageFunctions(app);
  joinAddons(app, async (by) => (await import('./assistant/model-tools')).ownTools(core, by));
  return {
    stage: stage.element,
    // Each file goes to the first that takes it: the site, the drawings, the clouds, a model that
    // has it open already, an importer of an add-on, and last the IFC reader. The files wait for
    // each other, so the first model is active before the second comes beside it.
    async open(files) {
      for (const file of await withoutLayers(files)) {
        if (await takenBySite(file)) continue;
        await app.guard(async () => {
          const drawing = drawingKind(file.name);
          try {
            if (drawing) await (await import('../dwg/drawing-window-ui')).openDrawing(app, file, drawing, emptied);
            else if (isCloud(file.name)) await (await import('../clouds/open-cloud-ui')).openCloud(app, await file.file(), emptied);
            else {
              // A file that is open already does not become a second model: its model is made
              // active, and `openAgain` deals with the file.
              const known = await openedFrom(file, app.models);
              if (known) {
                federation.setActive(known);
                return openAgain(core, known);
              }
              // The application's own forms never go to an add-on: `a.ifc`, `a.ifczip`, `a.ifcxml`
              // and `a.ifcx` all match. Any other ending is looked up among the importers, and
              // without one the file is still tried as IFC.
              const importer = /\.ifc(zip|xml|x)?$/i.test(file.name) ? undefined : fileKinds.importerOf(file.name);
              if (importer) return await openImported(app, file, importer, beside ? undefined : overSample());
              const bytes = await readAhead(app, file);
              // All files of this opening go along, because an IFCX file may import one of them as
              // a layer. With `beside` set nothing is replaced, not even the sample.
              const entry = await app.openIfc(bytes, { name: file.name, file, layers: layersBeside(file, files, host.desktop), instead: beside ? undefined : overSample() });
              if (!entry) viewer.previewEnd(); // what its beginning has shown
            }
          } catch (error) {
            // The beginning of the file may be on show already, and it must not stay when the rest
            // fails.
            viewer.previewEnd();
            await host.recent.refused(file); // it would only fail again
            // A refusal has its own words for the person, and so do errors of drawings. Others get
            // the file's name round them, with the first error kept as the cause.
            if (drawing || error instanceof Refusal) throw error;
            throw new Error(t('open.failed', { file: file.name, why: wordsOf(error) }), { cause: error });
          }
        });
      }
    },
    // There are three ways: beside what is open, by a method that makes the file itself, or as a
    // new file from levels or a template. Only the first leaves the open models where they are.
    async create(building) {
      if (building.kind === 'beside') return addBeside(app, building);
      if (building.kind === 'method') {
        const { method, name, wallType } = building;
        // The method calls this when it has the bytes, so the question about unsaved edits comes
        // only then. The answer is null when the person keeps what is open or the opening failed.
        const open = async (bytes: Uint8Array) => {
          let made: ModelEntry | null = null;
          await app.guard(async () => {
            if (await keepEdits(core)) made = await app.openIfc(bytes, { name: `${name}.ifc`, instead: app.models.length ? federation.clear : undefined });
          });
          return made;
        };
        return void (await method.start({ name, wallType, open }));
      }
      await app.guard(async () => {
        // Comes before anything is made: if the person wants to keep the edits, the rest does not
        // run.
        if (!(await keepEdits(core))) return;
        ST.workspace?.showTab('build'); // walls come next
        // A template is built by its own code. Otherwise the building is written as text, with the
        // office's title block fields in it.
        const bytes = building.kind === 'template' ? await templates.build(building.template, building.name) : new TextEncoder().encode(newBuilding({ ...building, fields: fieldsOf(standardFor(null).standard) }));
        const whole = await withArrangements(bytes);
        // The arrangements are in the bytes before they are opened, so the new model has no edit
        // yet. What was open is cleared only if there was something.
        if (!(await app.openIfc(whole, { name: `${building.name}.ifc`, instead: app.models.length ? federation.clear : undefined }))) return;
        dispatchEvent(new Event('wj-doc-new'));
        // Only a building from levels brings a wall type, which the wall tool then begins with.
        if (building.kind === 'levels' && ST.wallSettings) ST.wallSettings.typeKey = building.wallType;
        app.status(t('new.done', { name: building.name }), false, true);
      });
    },
    isOpen: () => app.models.length > 0 || ST.mode === 'dwg' || !!ST.pc?.has(),
    said: () => core.said,
    // `open` is set as soon as there is an entry. A failure in the steps after it is told, but the
    // answer stays true, since the copy is open.
    async recover(copy) {
      let open = false;
      await app.guard(async () => {
        try {
          const entry = await recoverModel(app, (await copies)!.autosave, copy, overSample());
          open = !!entry;
          // it is what the person wants to go on with, and to save
          federation.setActive(entry);
          // The same file may be open from before. That model goes, unless it has unsaved edits,
          // which would be lost.
          const older = entry?.file && (await openedFrom(entry.file, app.models.filter((other) => other !== entry && !unsaved(other))));
          if (older) await federation.removeModel(older);
          if (entry) app.status(t('copies.recovered', { file: entry.name }), false, true);
        } catch (error) {
          throw new Error(t('copies.failed', { why: wordsOf(error) }), { cause: error });
        }
      });
      return open;
    },
  };
}

/// A file that an add-on reads. The model it makes has no file yet.
async function openImported(app: HalvynContext, file: HostFile, { read }: ImporterEntry, instead: (() => Promise<void>) | undefined): Promise<void> {
  // Only the last ending is changed: `site.v2.obj` becomes `site.v2.ifc`.
  const name = `${file.name.replace(/\.\w+$/, '')}.ifc`;
  const bytes = await busy({ title: t('open.importing', { file: file.name }) }, async () => read({ name: file.name, bytes: new Uint8Array(await (await file.file()).arrayBuffer()) }));
  // An importer that gives nothing back opens nothing, and what was open stays.
  if (bytes) await app.openIfc(bytes, { name, instead });
}

/**
 * Has to be the name that the start page gives to the sample, as `isSample` compares the two.
 */
const SAMPLE = 'sample-house.ifc';

/// The sample house as it came.
const isSample = (entry: ModelEntry) => entry.name === SAMPLE && !entry.file?.path && !entry.file?.handle && !unsaved(entry);

/// What an office writes into the title block of every sheet.
const fieldsOf = (standard: OfficeStandard) => Object.fromEntries(titleBlock(standard).fields.map(({ key, value }) => [key, value]));

/// The ready-made arrangements of views belong to a new file: as a step of its own there would be something to
/// undo and to save before the person did anything.
async function withArrangements(bytes: Uint8Array): Promise<Uint8Array> {
  // A model of its own that is never shown. It is closed in the end whatever happens, and if a
  // step fails, the building opens with the bytes as they came.
  const model = await IfcModel.create(engine, undefined, { booleanKernel: false });
  try {
    model.modelID = model.api.OpenModel(bytes);
    const editor = new IfcEditor(engine, model);
    editor.modelChange(addReadyMade());
    editor.modelChange(underlayLevelsBelow());
    return editor.save();
  } catch (error) {
    console.warn('A new building begins without arrangements of its views.', error);
    return bytes;
  } finally {
    model.close();
  }
}

/// One more building in the open model, as one undo step.
async function addBeside(app: HalvynContext, { name, levels, at, walls }: Extract<BuildingChoice, { kind: 'beside' }>): Promise<void> {
  // Kept outside the edit, because the new elements can only be looked for when the edit is over
  // and their shapes are drawn.
  let storeys = new Set<number>();
  await app.edit((editor) => {
    const made = editor.modelChange(newBuildingOp({ name, levels, at, content: walls }), { label: name, verb: t('model.verb.drew') });
    storeys = new Set(made.storeys.map(({ id }) => id));
    app.status(t('building.new.done', { name: made.name }), false, true);
  });
  // Takes the shapes on the new storeys but not the spaces. Without walls there may be none, and
  // then the selection stays as it was.
  const drawn = (app.ST.model?.batches ?? []).filter(({ storey, space }) => storeys.has(storey) && !space).flatMap(({ elems }) => [...elems.ids]);
  if (drawn.length) app.select(drawn, { frame: true });
}

/// The element that a problem is about, by its key or its GlobalId.
function keyOf(app: HalvynContext, id: string | number): number | undefined {
  if (typeof id === 'number' || /^\d{1,10}$/.test(id)) return Number(id);
  const entry = app.cur();
  const [line] = entry ? lineIndex(entry.ifc.api.file(entry.ifc.mid)).withGuid(id) : [];
  return entry && line !== undefined ? entry.model.keyBase + line : undefined;
}

/// A tab in which no feature has put anything would be a door to an empty room. Add-ons come and go at any time.
function withoutEmptyTabs(ribbon: Ribbon): Ribbon {
  // A tab stays if one of its groups has a tool, be it among those under `more`. The tab for
  // add-ons stays even when empty, since this is worked out once, while the workspace is mounted.
  // The ribbon that was given is not changed.
  const used = ribbon.tabs.filter((tab) => tab.id === 'addons' || tab.groups.some((group) => group.tools.length || group.more.length));
  return { ...ribbon, tabs: used };
}

declare global {
  /// The running application, for its page tests and for a look at it from the browser's console.
  var halvynApp: HalvynContext;
}
