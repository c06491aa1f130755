/// Answers the shared workspace for Halvyn: what is open, which tool is in hand, what a command is called
/// and whether it can run.

import { iconNames } from '../../shell/icons/icon';
import { has, t } from '../../shell/texts/i18n';
import type { WorkspaceAdapter, WorkspaceContext } from '../../shell/workspace/types';
import type { Core } from './context';
import { KEY_SPAN } from '../model/types';
import { shortClass } from '../core/class-names';
import { noLevels, startBuilding } from '../core/start-building';
import { stepText } from './step-text';
import { readWalls } from '../walls/wall-model';
import { ModelWriter } from '../write/writer';
import { unsaved } from './saving';
import type { HalvynContext } from '../core/state';
import { toolboxOf } from './toolbox';
import { wallSelection } from './wall-selection';

/**
 * Answers the workspace's questions from the app state and carries its requests back. `state`
 * takes a snapshot that the workspace hands back to `options`, while `tool` and `can` describe
 * single commands by id. Running a tool goes through `runTool`, which may begin a building first;
 * `can` has to agree with it about which commands do that, so both ask `draws`. The adapter keeps
 * three things between calls: the last snapshot, the pane last known to be in use and the
 * workspace's context, which is there once `entered` has been called.
 */
const [wallIcon] = iconNames('wall');

/// What can be done while a drawing stands before the model.
const BESIDE_DRAWING = /^(file\.(open|new|folder|sample)|app\..*|help)$/;

/// Whether a command puts a drawing tool in hand. Picked while nothing is open, it begins a new building first.
function draws({ commands, ribbon }: HalvynContext, id: string): boolean {
  // The groups of the build tab count, without 'modify'. If there is no such tab the list is
  // empty, and no command is taken for a drawing tool.
  const build = ribbon.tabs.find((tab) => tab.id === 'build')?.groups.filter((group) => group.id !== 'modify') ?? [];
  return !!commands.get(id)?.pressed && build.some(({ tools, more }) => more.includes(id) || tools.some((tool) => tool.id === id));
}

/**
 * Waits for an opening to end before it looks at the levels, since they may come with that
 * opening. `startBuilding` gives a text when no building was begun; the text is shown and the
 * command does not run.
 */
export async function runTool(core: Core, id: string, block: string): Promise<void> {
  const { app } = core;
  if (core.settling) await core.settled();
  const why = noLevels(app) && draws(app, id) ? await startBuilding(app) : '';
  if (why) return app.status(why);
  await app.commands.execute(id, { block });
}

export function createAdapter(core: Core): WorkspaceAdapter {
  const { app, viewSources } = core;
  const { ST, commands } = app;
  let context: WorkspaceContext | null = null;
  let used = app.stage.used;
  for (const pane of [app.stage.plan, app.stage.view3d]) {
    // Listens in the capture phase, so it hears the press even if something inside the pane stops
    // it from bubbling. The workspace is refreshed when the pane in use has changed, not at each
    // press.
    pane.addEventListener('pointerdown', () => {
      if (app.stage.used === used) return;
      used = app.stage.used;
      ST.workspace?.refresh();
    }, true);
  }
  // True when the key and the pane in use are both 3D or both not. With the plan in use, '3d'
  // gives false and a plan key true; `state` sorts the views by this, those in use first.
  const inUse = (key: string) => (key === '3d') === (app.stage.used === '3d');

  /// The selected walls, when nothing else is selected and the wall tools can change them. Those of one storey only:
  /// the walls of a whole large model take too long to read between two clicks.
  const wallsPicked = ({ selection, kinds = [] }: ReturnType<WorkspaceAdapter['state']>) => {
    const entry = app.cur();
    if (!entry || !selection.length || !kinds.every((kind) => kind.startsWith('wall'))) return null;
    const storeys = new Set(Array.from(ST.viewer.selection, (key) => entry.model.storeyOf.get(key - entry.model.keyBase)));
    const [storey] = storeys;
    // Comes before `readWalls`, which is the slow part. A key without a storey puts undefined in
    // the set, so a selection that mixes such a key with a proper storey is refused too.
    if (storeys.size > 1 || storey === undefined) return null;
    const found = wallSelection(readWalls(new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid), storey), ST.viewer.selection, entry.model.keyBase, app.tool?.id);
    return found.supported ? found : null;
  };

  let last: ReturnType<WorkspaceAdapter['state']> | null = null;
  return {
    state() {
      // While `core.replacing` is set, the former snapshot is given again, so the workspace
      // doesn't see the state between two models. Before the first snapshot there is none to
      // repeat, and one is made.
      if (core.replacing && last) return last;
      const { active } = ST;
      const other = ST.mode === 'dwg';
      const keys = [...ST.viewer.selection];
      // The remainder is the element's id within its model. That holds as long as each model's key
      // base is a multiple of KEY_SPAN; elsewhere the base is subtracted.
      const kinds = new Set(keys.map((key) => shortClass(app.entryOf(key)?.model.classOf.get(key % KEY_SPAN) ?? '').toLowerCase()));
      return (last = {
        document: other ? undefined : active?.editor,
        name: other ? (ST.lastDwg?.file.name ?? '') : (active?.name ?? t('ws.noifc')),
        other,
        dirty: !other && !!active && unsaved(active), // the list of open models marks the others
        busy: ST.busy,
        selection: keys,
        kinds: [...kinds].filter(Boolean),
        tool: app.tool?.id ?? 'select',
        toolLabel: app.tool?.label ?? '',
        mode: other ? 'dwg' : !active ? '' : app.stage.layout === '3d' ? '3d' : 'plan',
        views: active ? viewSources.map((source) => source.current?.()).filter((key) => typeof key === 'string').sort((a, b) => Number(inUse(b)) - Number(inUse(a))) : [],
      });
    },
    toolbox: () => toolboxOf(app.ribbon.tabs),
    tool(id) {
      const command = commands.get(id);
      if (!command) return { label: id, icon: 'point', built: false };
      // Undo and redo name the step that they would act on, the last one of its list. With an
      // empty list the ordinary tip is used.
      const step = id === 'edit.undo' ? ST.editor?.changes.at(-1) : id === 'edit.redo' ? ST.editor?.undone.at(-1) : undefined;
      const about = command.tip ?? (has(`tip.${id}`) ? `tip.${id}` : ''); // tips/tool-tips.texts.ts
      const tip = step ? t(`${id}.what`, { what: stepText(step) }) : about && t(about);
      return { label: t(command.label), icon: command.icon ?? 'point', tip, built: true, pressed: command.pressed?.(), changed: command.changed?.() };
    },
    can(id) {
      // while an opening ends, keys and clicks wait for it; only then can it be said what they can do
      if (core.settling) return { enabled: true, reason: '' };
      if (ST.mode === 'dwg' && !BESIDE_DRAWING.test(id)) return { enabled: false, reason: t('ws.opt.other') };
      // A drawing tool is offered even without levels, because `runTool` begins a building for it.
      // `commands.describe` is not asked in this case.
      if (noLevels(app) && draws(app, id)) return { enabled: !ST.busy, reason: ST.busy ? t('busy.wait') : '' };
      return commands.describe(id);
    },
    // The order sets what wins: a drawing in front, then the tool in hand, then selected walls,
    // then the general hint. While the app is busy the walls are not read.
    options(state) {
      if (state.other) return { title: 'ws.modify', icon: 'pointer', text: 'ws.opt.other' };
      if (app.tool) return { title: app.tool.label, icon: app.tool.icon, text: app.tool.hint ?? '', cls: 'ws-placing' };
      const walls = state.busy ? null : wallsPicked(state);
      if (walls) return { title: t('ws.modify.walls', { n: walls.count }), icon: wallIcon, text: walls.sameType ? 'ws.opt.wall' : 'ws.opt.selected', cls: 'ws-wall-options' };
      const text = state.busy ? 'ws.opt.busy' : state.selection.length ? 'ws.opt.selected' : state.document && !ST.model?.classOf.size ? 'ws.opt.empty' : state.document ? 'ws.opt.select' : 'ws.opt.open';
      return { title: 'ws.modify', icon: 'pointer', text };
    },
    toolOptions: () => app.tool?.options ?? null,
    // Returns true when it has put a tool down, and false when there was no tool or the context
    // lacks 'palettes', so that the caller can tell whether the key was used.
    escape() {
      if (!app.tool || !context?.has('palettes')) return false;
      app.take(null);
      return true;
    },
    entered(next) {
      context = next;
    },
    showView(key, alone) {
      // Both are set together. If `used` kept its old value, the next press in that pane would
      // look like a change and refresh the workspace once more.
      used = app.stage.used = key === '3d' ? '3d' : 'plan';
      for (const source of viewSources) {
        // The first source that lists the key shows it and ends the search. A key that no source
        // lists shows nothing, though the pane in use has been set by then.
        if (!source.list().some((view) => view.key === key)) continue;
        source.show(key);
        if (alone && key !== '3d') app.stage.show('plan');
        return;
      }
    },
    workspaceCancel: () => app.take(null),
    workspaceTyped: (character) => app.tool?.typed?.(character) ?? false,
  };
}
