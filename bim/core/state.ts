/// Halvyn's central state, and the seam through which every feature joins the application.
///
/// A room exports `install(app: HalvynContext): Dispose` from its `install.ts`, and `bim/app/rooms.ts` calls
/// it when the first model opens. There it registers what it brings:
///
///   app.commands.add({ id: 'wall.draw', label: 'wall.draw', icon: 'wall', run: … })   what can be done
///   app.ribbon.add({ id: 'wall.draw', group: 'walls', big: true })    where it stands (groups: ribbon-plan.ts)
///   app.properties.section({ id: 'wall.size', order: 10, content: (picked) => … })   rows for a selection
///   app.palettes.add({ id: 'library', label: 'library.title', side: 'right', with: 'panel', element })
///   app.views.add({ list: () => plans(), show: (key) => … })          tabs above the stage
///   app.problems.source({ id: 'halvyn.rooms', run: () => … })         what is wrong
///   app.on('edit', ({ entry }) => …)                                   after every change, undo and redo
///
/// A change of the model is one call, which is also one undo step:
///
///   await app.edit((editor) => editor.modelChange((e) => …, { label, verb }));
///
/// A tool that draws takes the pointer and the options bar with `app.take({ id, … })` and ends itself with
/// `app.take(null)`. A feature that keeps a field in the state declares it itself, beside its code:
///
///   declare module '../core/state' {
///     interface State { measuring?: Measuring }
///   }

import type { Dispose } from '../../base/dispose';
import type { Commands } from '../../shell/commands/commands';
import type { AppContext } from '../../shell/context';
import type { Host } from '../../shell/files/host';
import type { HostFile } from '../../shell/files/host-file';
import type { Problems } from '../../shell/problems/problems';
import type { Ribbon } from '../../shell/workspace/ribbon-content';
import type { Stage } from '../../shell/workspace/stage';
import type { Palette, ViewRecord } from '../../shell/workspace/types';
import type { Workspace } from '../../shell/workspace/wj-workspace';
import type { EditorChange, IfcEditor } from '../model/editor';
import type { IfcModel } from '../model/ifc-model';
import type { ModelTree } from '../model/tree';
import type { LoadedModel } from '../model/types';
import type { Resolve } from '../ifc/forms/as-step';
import type { Touched } from '../model/touched';

/// One open model. `mi` is the lowest index that no other open entry holds; it never changes while the
/// model is open, because every element key is built on it.
export interface ModelEntry {
  mi: number;
  name: string;
  size: number; // bytes
  savedAt?: string; // since it was opened
  tag: string; // identity of the opened model, by which copied elements know where they come from
  ifc: IfcModel;
  model: LoadedModel;
  editor: IfcEditor;
  link?: boolean; // a read-only linked model, never active
  visible?: boolean; // false when hidden in the models list
  file?: HostFile | null; // where a save goes
  recovered?: boolean; // brought back from a copy and not saved since
}

/// Where the bytes of a model come from.
export interface OpenSource {
  name: string;
  file?: HostFile | null;
  recovered?: boolean;
  link?: boolean;
  layers?: Resolve; // finds what an IFCX file imports
  /// Hears of the model before anybody can work on it.
  begun?: (entry: ModelEntry) => void;
  /// Clears away what the model takes the place of. Called when it is read, so that nothing is lost when it isn't.
  instead?: () => Promise<void>;
}

/// Rooms add the fields that they keep: the 3D view, the plan editor.
export interface State {
  mode: 'ifc' | 'dwg' | null; // what kind of document is shown
  active: ModelEntry | null;
  // copied from the active entry, for the many readers that only know one model
  ifc: IfcModel | null;
  model: LoadedModel | null;
  editor: IfcEditor | null;
  ifcName: string;
  modelTag: string;
  busy: boolean; // a guarded action runs
  leaving: boolean; // the page is about to be replaced
  selected: number | null; // element key
  pickToken: number; // raised whenever the selection is reset, so that late answers are dropped
  tree: ModelTree | null; // of the active model
  workspace: Workspace | null;
}

/// What the application tells its features. Listeners run in the order in which they came.
export interface HalvynEvents {
  /// The active model was edited, or an edit undone or done again; the 3D view shows it already. `touched`
  /// names what was drawn anew, so that others need not look at the whole model either.
  edit: { entry: ModelEntry; change: EditorChange | undefined; how: 'done' | 'undone' | 'redone'; touched: Touched };
  /// Other elements are selected. `picked(app)` tells what is known of them.
  selection: { keys: ReadonlySet<number> };
  /// Elements were shown, hidden or isolated.
  visibility: null;
  /// Another model became active, or none is.
  active: ModelEntry | null;
  /// A model was opened, closed, renamed, shown or hidden.
  models: ModelEntry[];
  /// The active model was saved.
  saved: ModelEntry;
  /// The panes of the stage changed.
  viewMode: 'plan' | 'model' | 'both';
  /// The pointer's tool changed.
  tool: Tool | null;
}

/// A tool that holds the pointer until it ends. Its options stand in the options bar.
export interface Tool {
  id: string; // of its command
  label: string; // words
  icon?: string;
  hint?: string; // what to do next; keys stand in square brackets: "[Esc] ends the wall."
  options?: HTMLElement;
  /// Ends it. It must not call `take` itself.
  end(finished: boolean): void;
  /// Starts typed input with a character. True when the tool takes it.
  typed?(character: string): boolean | void;
}

/// The selected elements of one editable model, as property sections get them.
export interface Picked {
  entry: ModelEntry;
  keys: number[]; // element keys
  ids: number[]; // their line numbers
  cls: string; // class that all of them have ("IfcWall"), or empty
}

export interface PropertyRow {
  label: string; // words
  value: string;
  /// The selected elements have different values: the field is empty and says so.
  mixed?: boolean;
  unit?: string; // mark behind the value
  choices?: { value: string; label: string }[];
  /// Writes what was typed or chosen, as one undo step. A row without it can only be read.
  edit?(text: string): unknown;
  tip?: string;
  copy?: string; // text behind a copy button
}

export interface SectionContent {
  id?: string; // names the section in what is remembered of it; its title when absent
  title: string; // words
  rows?: PropertyRow[];
  element?: HTMLElement; // above the rows, for what isn't a row
  folded?: boolean; // until the person opens it
}

export interface PropertySection {
  id: string;
  order: number; // sizes 10, type 20, build-up 30, identity 40, property sets 60, quantities 80
  /// What it says of a selection, or nothing.
  content(picked: Picked): SectionContent | SectionContent[] | null | undefined;
}

export interface Views {
  /// A source of views; `show` brings one of them to the stage.
  add(source: { list(): ViewRecord[]; show(key: string): unknown; current?(): string | null }): Dispose;
}

/// What every feature of Halvyn is installed with.
export interface HalvynContext extends AppContext {
  ST: State;
  models: ModelEntry[];
  host: Host;
  commands: Commands;
  problems: Problems;
  stage: Stage;
  ribbon: Ribbon;
  properties: { section(section: PropertySection): Dispose; refresh(): void };
  palettes: { add(palette: Palette): Dispose }; // while a room is installed; afterwards the places are fixed
  views: Views;

  /// The active entry.
  cur(): ModelEntry | null;
  /// The open entry an element key belongs to.
  entryOf(key: number): ModelEntry | null;
  /// The name that the person knows an element by.
  nameOf(key: number): string;

  /// After an edit the next action of the person waits for the promises that listeners give: give one only
  /// where something in the model still follows, not for a redraw.
  on<K extends keyof HalvynEvents>(event: K, listener: (value: HalvynEvents[K]) => unknown): Dispose;

  /// Hears which panes are shown, each time they change.
  onViewMode(listener: (mode: HalvynEvents['viewMode']) => unknown): Dispose;

  /// Selects elements in all views. `frame` also brings them into sight.
  select(keys: Iterable<number>, options?: { frame?: boolean }): void;
  /// Gives a tool the pointer and ends the one before it.
  take(tool: Tool | null): void;
  readonly tool: Tool | null;

  /// Runs one change of the active model, guarded, and brings everything in step with it.
  edit(work: (editor: IfcEditor) => unknown): Promise<void>;
  /// After a change that was made without `edit`: views, panels, derived elements and autosave follow.
  afterEdit(how?: HalvynEvents['edit']['how'], change?: EditorChange): Promise<void>;
  /// Adds an IFC model from its bytes.
  openIfc(bytes: Uint8Array, source: OpenSource): Promise<ModelEntry | null>;
  /// Makes an entry, which is no link, the active one.
  activate?(entry: ModelEntry): void;
  closeModel?(entry: ModelEntry): Promise<void>;
}
