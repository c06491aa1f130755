/// What the shared workspace and an application say to each other. The workspace draws and arranges; it
/// asks the application, through an adapter, for everything that it shows.

/// What the workspace shows of the application, given by the adapter's `state`.
export interface WorkspaceState {
  document?: unknown; // absent while nothing is open
  name: string;
  dirty: boolean; // unsaved edits
  busy: boolean;
  selection: readonly unknown[];
  other?: boolean; // another kind of file is shown instead of the document
  tool?: string; // the tool in hand, "select" when none
  toolLabel?: string;
  kinds?: string[]; // kinds of what is selected
  mode?: string;
  /// Keys of the views on the stage, the one in use first. Without it the view opened last counts.
  views?: string[];
}

export interface ToolRecord {
  label: string;
  icon: string;
  built?: boolean; // whether something exists that runs it here
  tip?: string; // what it does, in a sentence
  pressed?: boolean; // for tools that stay on
  changed?: number; // things behind it that wait for the person
}

export interface OptionsRecord {
  title: string;
  text: string; // a hint; keys stand in square brackets: "[Esc] ends the wall."
  cls?: string; // classes of the bar, joined by blanks
  icon?: string;
}

export interface ToolboxGroup {
  id: string;
  label: string;
  tools: string[];
  more?: string[]; // behind the group's More button
}

export interface ViewRecord {
  key: string; // "plan:", "rcp:", "elevation:" or "section:" and an id, or the 3D view's own
  name: string;
  kind: string;
}

/// Which views have tabs: those the person opened, or all that the application lists.
export type TabMode = 'open' | 'all';

/// Places of the workspace for the application's own fields. They are made once and never drawn anew, so
/// that what is lent to them keeps its state. Fields take the class `ws-field`: a label and its control.
export interface WorkspacePlaces {
  defaults: HTMLElement; // options bar: what a new element starts from, such as its type
  options: HTMLElement; // options bar: the fields of the tool in hand
  units: HTMLElement; // options bar: the mark of the units in which lengths are typed
  toolOptions: HTMLElement; // options bar: filled by the workspace with the adapter's `toolOptions`
  detail: HTMLSelectElement; // view bar: shown as soon as it has choices
  scale: HTMLSelectElement;
  viewBar: HTMLElement;
  status: HTMLElement; // status bar, at its end: coordinates, units
}

/// What the application can do with the layout that it has just entered.
export interface WorkspaceContext {
  has(part: 'palettes' | 'ribbon' | 'toolbox'): boolean;
  /// The layout follows the application's own views instead of keeping tabs of its own.
  readonly tracks: boolean;
  /// Shows a view.
  open(key: string, alone?: boolean): void;
  readonly view: string; // key of the current view, or empty
  readonly tabs: TabMode;
  readonly places: WorkspacePlaces;
  /// A palette's inside, into which the application puts its elements; null when the layout has none.
  palette(name: string): HTMLElement | null;
}

/// Where a tool stands: "ribbon", "toolbox", "title", "status", "menu", "keys". Only "options" is fixed.
export type Block = string;

export interface WorkspaceAdapter {
  state(): WorkspaceState;
  toolbox(): ToolboxGroup[];
  tool(id: string, block: Block): ToolRecord;
  can(id: string, block: Block): { enabled: boolean; reason: string };
  options(state: WorkspaceState): OptionsRecord;
  /// The element with the running tool's options. The workspace puts it in the options bar and gives it back.
  toolOptions(block: Block): HTMLElement | null | undefined;
  /// True when it ended something; else the workspace clears the selection.
  escape(): boolean;
  /// Called after a layout is built, and with a context that has nothing when the panels go back.
  entered(context: WorkspaceContext): void;
  /// Brings a view to the stage, where another one may stand beside it unless it is to be alone.
  showView?(key: string, alone?: boolean): void;
  /// Ends the tool in hand, for tools that `escape` leaves running.
  workspaceCancel?(finished: boolean): void;
  /// Starts typed input with a character while a tool runs. True when the tool takes it.
  workspaceTyped?(character: string): boolean | void;
}

export type ListViews = () => ViewRecord[];
export type Dispatch = (id: string, block: Block) => unknown;

/// A panel of the application that the workspace puts beside the stage.
export interface Palette {
  id: string; // "model", "views", "panel" for the properties
  label: string; // text key
  side: 'left' | 'right' | 'bottom';
  icon?: string;
  /// Shares the place of another palette; tabs below switch between them.
  with?: string;
  tall?: boolean; // below the stage it opens higher than others, unless the person chose a height
  guest?: boolean; // its tab stands behind the others, and only while it is in front: a command brings it
  /// An element that the application already has. It goes back to its place with the layout.
  element?: HTMLElement;
  actions?: HTMLElement[]; // small buttons in the heading
}
