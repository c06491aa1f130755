/// Puts the application together when the first file comes: the stage with the 3D view, the panels, the
/// rooms' features, and the workspace round them all.

import type { Commands } from '../../shell/commands/commands';
import type { Host } from '../../shell/files/host';
import type { HostFile } from '../../shell/files/host-file';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { createRibbon, type Ribbon } from '../../shell/workspace/ribbon-content';
import { createStage } from '../../shell/workspace/stage';
import { mountWorkspaces } from '../../shell/workspace/wj-workspace';
import { mountViewCube } from '../view3d/view-cube-ui';
import { Viewer3D } from '../view3d/viewer';
import { createAdapter } from './adapter';
import type { Copy } from './autosave/autosave';
import type { Copies } from './autosave/install';
import { keepCopies, recoverModel } from './autosave/model-copies';
import { createCore, wordsOf } from './context';
import { closeModels, installCoreCommands, installDelete } from './core-commands';
import { createFederation } from './federation';
import { createModelPanel } from './model-panel-ui';
import { openIfcModel } from './open-ifc';
import { createPropertiesPanel } from './properties-ui';
import { ribbonPlan } from './ribbon-plan';
import { loadRooms } from './rooms';
import { keepEdits, unsaved } from './saving';
import type { HalvynContext } from './state';
import './app.css';

export interface Application {
  /// Opens files one after the other. False when nothing is open afterwards.
  open(files: HostFile[]): Promise<boolean>;
  /// Opens a recovery copy. False when it is not open afterwards.
  recover(copy: Copy): Promise<boolean>;
}

export interface ApplicationParts {
  root: HTMLElement;
  host: Host;
  commands: Commands;
  copies: Promise<Copies>;
}

export async function installApplication({ root, host, commands, copies }: ApplicationParts): Promise<Application> {
  const installRooms = await loadRooms();
  const element = h('div', { class: 'halvyn' });
  root.append(element);
  const stage = createStage();
  element.append(stage.element); // it needs a size before the 3D view takes it
  const viewer = new Viewer3D(stage.view3d);
  const ribbon = createRibbon(ribbonPlan);
  const core = createCore({
    root: element,
    host,
    commands,
    stage,
    ribbon,
    viewer,
    async openIfc(bytes, source) {
      const entry = await openIfcModel(app, bytes, source);
      if (!entry) return null;
      // the first model is the one to work on; further ones come beside it
      if (!app.cur() && !entry.link) core.mirror(entry);
      await events.emit('active', app.cur());
      await events.emit('models', app.models);
      return entry;
    },
  });
  const { app, events } = core;
  const { ST } = app;

  void copies.then(({ autosave }) => keepCopies(app, autosave));
  const closeAll = () => closeModels(core, () => Promise.all(app.models.map((entry) => entry.asDoc?.close())));
  const federation = createFederation(core, { keepEdits: (entry) => keepEdits(core, entry), closeDocument: (entry) => entry.asDoc?.close(), closeAll });
  const model = createModelPanel(core, federation);
  const properties = createPropertiesPanel(app, core.sections, federation.setActive);
  viewer.onPick = () => {
    ST.selected = viewer.selected;
    void events.emit('selection', { keys: viewer.selection });
  };
  mountViewCube(viewer, stage.view3d, t);
  installCoreCommands(core, closeAll);
  app.views.add({
    list: () => (app.models.length ? [{ key: '3d', name: t('ws.view.3d'), kind: '3d' }] : []),
    show: () => stage.show('3d'),
    current: () => (stage.layout === 'plan' ? null : '3d'),
  });

  const add = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('models.add'), 'data-tip': t('models.add'), onclick: () => void commands.execute('file.open') }, icon('plus', 'small'));
  app.palettes.add({ id: 'model', label: 'panel.model', icon: 'stack-2', side: 'left', element: model.element, actions: [add] });
  app.palettes.add({ id: 'panel', label: 'panel.properties', icon: 'list-details', side: 'right', element: properties.element });
  await installRooms(app);
  installDelete(core);
  app.palettes.add({ id: 'lists', label: 'panel.lists', icon: 'list-check', side: 'left', element: model.lists, with: 'views' });

  ST.workspace = mountWorkspaces(createAdapter(core), core.listViews, (id, block) => commands.execute(id, { block }), {
    root: element,
    app: 'halvyn',
    icon: 'building',
    stage,
    ribbon: withoutEmptyTabs(ribbon),
    palettes: core.palettes,
    commands,
    problems: app.problems,
    showProblem: (about) => app.select(about.map(({ id }) => Number(id)).filter(Number.isFinite), { frame: true }),
    quick: ['edit.undo', 'edit.redo', 'file.save'],
    corner: ['app.settings', 'help'].filter((id) => commands.get(id)),
  });
  for (const event of ['selection', 'active', 'models', 'saved', 'visibility'] as const) app.on(event, () => ST.workspace?.refresh());
  addEventListener('beforeunload', (event) => {
    if (!ST.leaving && app.models.some(unsaved)) event.preventDefault();
  });

  globalThis.halvynApp = app;
  return {
    async open(files) {
      for (const file of files) {
        await app.guard(async () => {
          try {
            await app.openIfc(await file.bytes(), { name: file.name, file });
          } catch (error) {
            throw new Error(t('open.failed', { file: file.name, why: wordsOf(error) }), { cause: error });
          }
        });
      }
      return app.models.length > 0;
    },
    async recover(copy) {
      let open = false;
      await app.guard(async () => {
        try {
          open = await recoverModel(app, (await copies).autosave, copy);
        } catch (error) {
          throw new Error(t('copies.failed', { why: wordsOf(error) }), { cause: error });
        }
      });
      return open;
    },
  };
}

/// A tab in which no feature has put anything would be a door to an empty room.
function withoutEmptyTabs(ribbon: Ribbon): Ribbon {
  const used = ribbon.tabs.filter((tab) => tab.groups.some((group) => group.tools.length || group.more.length));
  return { ...ribbon, tabs: used };
}

declare global {
  /// The running application, for its page tests and for a look at it from the browser's console.
  var halvynApp: HalvynContext;
}
