/// Makes the context that all features share: the central state, the list of open models, the one guarded
/// way in which the person's actions run, and the events by which features keep in step.

import { partsOf } from '../core/parts';
import { Refusal } from '../../base/refusal';
import { type MessageKind, saysSomething, say } from '../../shell/dialogs/message';
import type { Commands } from '../../shell/commands/commands';
import type { Host } from '../../shell/files/host';
import { createProblems, publishProblems } from '../../shell/problems/problems';
import { t } from '../../shell/texts/i18n';
import type { Ribbon } from '../../shell/workspace/ribbon-content';
import { soon } from '../../shell/workspace/soon';
import type { Stage } from '../../shell/workspace/stage';
import type { Palette, ViewRecord } from '../../shell/workspace/types';
import { KEY_SPAN } from '../model/types';
import type { Viewer3D } from '../view3d/viewer';
import { createEvents, type Events } from './events';
import { followEdit } from './follow';
import { nameOfKey } from '../core/names';
import { stepText } from './step-text';
import { readInUnitsOf } from './units-in-force';
import { wordsOf } from '../core/words-of';
import type { HalvynContext, HalvynEvents, ModelEntry, PropertySection, State, Tool, Views } from '../core/state';

export { wordsOf };

/// The context, and what only the application itself may do with it.
export interface Core {
  app: HalvynContext;
  events: Events<HalvynEvents>;
  sections: PropertySection[]; // in their order
  palettes: Palette[];
  viewSources: Parameters<Views['add']>[0][];
  listViews(): ViewRecord[];
  said: { text: string; kind: MessageKind } | null; // last on the status line
  /// While an opened model only reaches the panels, one after the other: what the person asks for now waits.
  settling: Promise<void> | null;
  settled(): Promise<void>;
  /// While one model takes the place of another: the title and the view tabs stay as they are until it is there.
  replacing: boolean;
  /// Reads a model from its file again, in the place of what is open of it. What was changed here is lost.
  loadAnew?(entry: ModelEntry): Promise<void>;
  setActive?(entry: ModelEntry): void;
  /// Puts an entry's fields into the state, or empties them.
  mirror(entry: ModelEntry | null): void;
}

export interface CoreParts {
  root: HTMLElement;
  host: Host;
  commands: Commands;
  stage: Stage;
  ribbon: Ribbon;
  viewer: Viewer3D;
  openIfc: HalvynContext['openIfc'];
}

const PATIENCE = 2000; // ms that an action waits for the one before it

export function createCore({ root, host, commands, stage, ribbon, viewer, openIfc }: CoreParts): Core {
  const events = createEvents<HalvynEvents>();
  const problems = createProblems('halvyn');
  publishProblems(problems);
  const models: ModelEntry[] = [];
  const sections: PropertySection[] = [];
  const palettes: Palette[] = [];
  const viewSources: Core['viewSources'] = [];
  let tool: Tool | null = null;

  const ST: State = {
    viewer,
    mode: null,
    active: null,
    ifc: null,
    model: null,
    editor: null,
    ifcName: '',
    modelTag: '',
    busy: false,
    leaving: false,
    selected: null,
    pickToken: 0,
    tree: null,
    workspace: null,
  };

  let running = Promise.resolve();
  const run = async (task: () => unknown) => {
    try {
      await task();
    } catch (error) {
      app.status(wordsOf(error), true);
      if (!meant(error)) console.error(error);
    } finally {
      ST.busy = false;
      ST.workspace?.refresh();
    }
  };

  const viewsChanged = soon(() => ST.workspace?.refresh());
  const app: HalvynContext = {
    root,
    t,
    ST,
    models,
    host,
    commands,
    problems,
    stage,
    ribbon,
    properties: {
      section(section) {
        sections.push(section);
        sections.sort((a, b) => a.order - b.order);
        return () => void sections.splice(sections.indexOf(section), 1);
      },
      refresh: () => void events.emit('selection', { keys: viewer.selection }),
    },
    palettes: {
      add(palette) {
        if (ST.workspace) throw new Error(`The palette "${palette.id}" comes too late: the places are fixed.`);
        palettes.push(palette);
        return () => {};
      },
    },
    views: {
      add(source) {
        viewSources.push(source);
        viewsChanged();
        return () => {
          viewSources.splice(viewSources.indexOf(source), 1);
          viewsChanged();
        };
      },
    },

    cur: () => ST.active,
    entryOf: (key) => models.find((entry) => entry.mi === Math.floor(key / KEY_SPAN)) ?? null,
    nameOf: (key) => nameOfKey(app, key),
    on: events.on,
    onViewMode: (listener) => events.on('viewMode', listener),
    status(text, isError, finished) {
      core.said = { text, kind: isError ? 'bad' : finished ? 'done' : 'info' };
      say(text, core.said.kind);
    },

    async guard(task) {
      if (core.settling) await core.settled();
      // who works quickly is heard when the last action has ended
      const until = performance.now() + PATIENCE;
      while (ST.busy && performance.now() < until) await Promise.race([running, new Promise((done) => setTimeout(done, until - performance.now()))]);
      if (ST.busy) return app.status(t('busy.wait'));
      ST.busy = true;
      await (running = run(task));
    },

    select(keys, { frame = false } = {}) {
      const all = [...keys];
      viewer.select(all, partsOf(app.entryOf, all));
      if (frame && all.length) viewer.frameKeys(viewer.selectedWhole);
      ST.selected = viewer.selected;
      void events.emit('selection', { keys: viewer.selection });
    },
    get tool() {
      return tool;
    },
    take(next) {
      if (next === tool) return;
      const before = tool;
      tool = next;
      before?.end(false);
      void events.emit('tool', next);
      ST.workspace?.refresh();
    },

    edit: (work) =>
      app.guard(async () => {
        const { editor } = ST;
        if (!editor) throw new Refusal('app.why.nomodel');
        const before = editor.revision;
        say(''); // what was said before is over
        try {
          await work(editor);
        } finally {
          // what was done before a failure is shown, too
          if (editor.revision !== before) await app.afterEdit();
        }
      }),
    async afterEdit(how = 'done', change = ST.editor?.changes.at(-1)) {
      const entry = ST.active;
      if (!entry) return;
      const touched = await followEdit(viewer, entry, change);
      await events.emit('edit', { entry, change, how, touched });
      // a feature that has no words of its own leaves them to the step, so that a slip is seen at once
      if (how === 'done' && change && !saysSomething()) app.status(stepText(change), false, true);
      ST.workspace?.refresh();
    },
    openIfc,
  };

  let listed: ViewRecord[] = [];
  const core: Core = {
    app,
    events,
    said: null,
    settling: null,
    replacing: false,
    async settled() {
      while (core.settling) {
        await core.settling;
        await running; // the action that opened it
      }
    },
    sections,
    palettes,
    viewSources,
    listViews() {
      if (!core.replacing) listed = viewSources.flatMap((source) => source.list()).sort((a, b) => placeOf(a) - placeOf(b));
      return listed;
    },
    mirror(entry) {
      ST.active = entry;
      ST.mode = entry ? 'ifc' : null;
      ST.ifc = entry?.ifc ?? null;
      ST.model = entry?.model ?? null;
      ST.editor = entry?.editor ?? null;
      ST.ifcName = entry?.name ?? '';
      ST.modelTag = entry?.tag ?? '';
      readInUnitsOf(entry);
    },
  };
  return core;
}

const KINDS = ['plan', 'rcp', '3d', 'elevation', 'section', 'sheet'];
const placeOf = ({ kind }: ViewRecord) => (KINDS.indexOf(kind) + KINDS.length + 1) % (KINDS.length + 1);

/// Refusals are meant for the person and no fault of the program.
const meant = (error: unknown) => error instanceof Refusal || (error as { userFacing?: unknown } | null)?.userFacing === true;
