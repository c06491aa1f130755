/// What the plan editor and its tools say to each other. A tool module calls `modelUi.extend` with its hooks
/// and gets the kit, through which it reads the plan, draws its previews and commits its changes. Points are
/// plan millimetres of the storey shown, keys are element keys.

import type { Point } from '../../../base/plane';
import type { DisplayUnit } from '../../../shell/units/display';
import type { Level } from '../../model/levels';
import type { Matrix } from '../../ifc/geometry/math';
import type { EditorChange, IfcEditor, Maker } from '../../model/editor';
import type { ModelEntry } from '../../core/state';
import type { Touched } from '../../model/touched';
import type { Journal } from '../../write/journal';
import type { Operation, OpResult } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { PlanView } from '../canvas/plan-view';
import type { PlanScene, SceneSymbol } from '../scene/scene';
import type { ViewRange } from '../scene/view-range';
import type { Schedules } from '../schedules/schedules';
import type { SnapContext, SnapResult } from '../snap/snap';
import type { Tracker } from '../snap/tracker';
import type { SnapLine } from '../snap/segments';
import type { Aid } from './plan-status';
import type { PropsKit } from './props-kit';

/// The plan editor's state. Tools read it and set only what is theirs; features declare further fields through
/// interface merging.
export interface DrawState {
  on: boolean;
  layout: 'split' | 'plan'; // the 3D view alone is the plan editor switched off
  tool: string; // "select" when none is in hand
  level: number; // line id of the storey shown, 0 before one is
  kind: 'plan' | 'rcp';
  callout: string; // id of the callout, view copy or drafting view shown
  levels: readonly Level[]; // of the model, from the lowest up
  planM: Matrix | null; // its place in the world, mm
  cut: Pick<PlanScene, 'cut' | 'below' | 'above'>;
  units: DisplayUnit;
  busy: boolean; // a change is being written
  reloading: boolean; // the views follow one
  chain: Point[]; // of the wall being drawn
  last: Point | null; // the last plan point handled
  raw: Point | null;
  hover: unknown;
  drag: unknown;
  reselect: (() => Iterable<number>) | null; // gives what to pick once the views follow
}

export interface CommitMeta {
  label?: string;
  verb?: string;
  select?: Iterable<number>; // element keys to pick once the change is in
  by?: Maker;
  look?: boolean; // it only says how things are shown: nobody is asked whether to save it
  onError?: (error: unknown, text: string) => void;
}

/// What `overlay` hooks add to: all that is drawn over the plan while a tool works.
export interface OverlayRecord {
  lines: number[][]; // segments of four numbers
  dashed: number[][];
  points: Point[];
  grips: { p: Point; kind?: 'end' | 'side' | 'arrow'; hot?: boolean; label?: string }[];
  walls: Point[][]; // outlines of what is about to be made
  symbols: SceneSymbol[];
  dims: { a: Point; b: Point; text: string; offPx?: number; at?: number; hot?: boolean; size?: number }[];
  bad?: boolean; // the preview can't be placed here
  snap?: Pick<SnapResult, 'p' | 'kind' | 'crossing'>;
  hud?: { p: Point; text: string }; // a readout beside the pointer
}

export interface PickedItem {
  kind: string;
  guid: string;
  label: string;
}

/// How a tool presents itself in the options bar.
export interface ToolFace {
  label: string; // words
  icon?: string;
  hint?: string; // what to do next; keys stand in square brackets
  options?: HTMLElement;
}

/// The view that a scene is made of.
export interface SceneView {
  level: Level;
  range: ViewRange;
}

export interface DrawExtension {
  tools: string[];
  /// What it adds to the kit. Its types are told by interface merging.
  members?: object;
  /// Another model is in front, or none; nothing of it is read yet.
  turned?(entry: ModelEntry | null): void;
  /// Reads the model, or what an edit touched of it; the levels are known. A promise says when all is there.
  readModel?(touched?: Touched, change?: EditorChange): Promise<unknown> | void;
  draftingViews?: boolean; // it also works in drafting views
  kind?: 'plan' | 'rcp'; // the only kind of plan that it works in; it ends with it
  face?(tool: string): ToolFace;
  refresh?(): void; // after every new snapshot
  viewRange?(level: number, kind: 'plan' | 'rcp', callout: string): ViewRange | null | undefined;
  scene?(scene: PlanScene, view?: SceneView): void; // adds to the scene being built, or marks its items
  /// Completes when all that it adds to the scene of the view is worked out: paper can't wait for what comes later.
  whole?(): Promise<unknown>;
  ownKeys?(keys: Set<number>, keyBase: number, view: SceneView): void; // elements that it draws itself
  hides?(gone: Set<number | string>): void; // adds the keys of what disappears with the elements that a view hides
  catches?(): readonly SnapLine[]; // what else than the drawn lines catches the pointer, while the scene stands
  catchesDrawn?(): readonly (readonly number[])[]; // the same for very many lines: flat lists of four numbers each
  aid?: Aid; // a switch in the status bar
  snapCtx?(context: SnapContext): void;
  overlay?(overlay: OverlayRecord): void;
  toolChanged?(tool: string): void;
  /// True takes the drag: `up` then ends it.
  down?(p: Point, event: MouseEvent): boolean | void;
  move?(p: Point, event: MouseEvent): void;
  up?(p: Point, event: MouseEvent, end: { moved: number; cancel: boolean }): void;
  click?(p: Point, event: MouseEvent): void;
  /// Whether the next click is the first corner of a box, which a drag may draw as well.
  boxes?(tool: string): boolean;
  dbl?(): void;
  key?(event: KeyboardEvent, key: string): boolean | void;
  escape?(): boolean | void; // true when it ended a step
  typed?(character: string): boolean | void;
  letter?(letter: string): boolean; // true when it answers what the tool asks
  selectClick?(p: Point, event: MouseEvent): boolean | void;
  pick?(key: number): PickedItem | null | undefined;
  remove?(items: PickedItem[]): Operation;
  settled?(): void; // the views follow a change
  /// In idle time after a model opened. What it gives is done later, each in a pause of its own.
  warm?(): (() => unknown)[] | void;
  /// Rows of the properties panel for elements that are all its own, giving the title. Rooms add hooks for rows under
  /// those of their elements.
  props?(items: PickedItem[], kit: PropsKit): { title: string } | null | undefined;
  rclick?(key: number): string[]; // command ids for its context menu
  [question: string]: unknown; // what others ask through `ask`
}

export interface DrawKit {
  readonly S: DrawState;
  readonly ed: IfcEditor | null;
  readonly pv: PlanView;
  readonly kb: number; // key base of the open model
  readonly units: DisplayUnit;
  readonly level: Level | null;
  readonly levelAbove: Level | null;
  readonly viewRange: ViewRange;
  readonly tracker: Tracker;
  readonly round: number; // step to which free lengths are rounded, mm
  readonly annoKey: string;

  /// Writes one change, at once. Nothing when it was refused.
  commit<R extends OpResult & { journal: Journal }>(operation: (editor: IfcEditor) => R, meta?: CommitMeta): R | null;
  /// Shows what somebody else wrote into the model. The person draws on meanwhile.
  follow(change: EditorChange): Promise<void>;
  mergeJournals(a: Journal, b: Journal): Journal;
  status(text: string, isError?: boolean): void;
  writer(): ModelWriter; // a fresh one, for reading
  t(key: string, values?: Record<string, unknown>): string;
  select(keys: Iterable<number>): void;
  selectedKeys(): number[];

  storeyMatrix(level: number): Matrix | null;
  /// `scale` makes marks and texts as large as that scale needs them, in place of the view's own. With annotations only
  /// switched on, the scene still has all, unless it is asked for as shown.
  sceneFor(level: number, kind?: 'plan' | 'rcp', callout?: string, scale?: number, asShown?: boolean): Promise<PlanScene>;
  buildScene(): void;
  readonly unfinished: boolean; // parts of the plan shown are still to come, and may bring all of it into sight
  cameLater(): void; // a part of the model that took longer was read
  refresh(): Promise<void>;
  /// Reads the model where the plan was never shown yet.
  prepareWorkspace(): Promise<void>;
  renderProps(): void; // the properties panel, again
  drawOverlay(): void;
  redrawOverlay(): void;
  setTool(name: string): void;
  /// Takes a tool that must be loaded first: what is clicked meanwhile is meant for it.
  bring(take: () => Promise<unknown>): Promise<void>;
  /// Why a tool can't be taken now, or an empty text: views of drawings only have no model to draw in.
  whyTool(name: string): string;
  /// The hint or the options of the tool in hand changed.
  faceChanged(): void;
  undo(): void; // the newest step, as the person would
  showKind(level: number, kind?: 'plan' | 'rcp', callout?: string): void;
  fitPlan(): void;

  snapCtx(): SnapContext;
  snapAt(p: Point, event: Pick<MouseEvent, 'shiftKey'>, trackBase?: Point): SnapResult;
  snapFrom(p: Point, event: Pick<MouseEvent, 'shiftKey'>, from: Point): SnapResult;
  /// Only these lines catch.
  snapTo(p: Point, event: Pick<MouseEvent, 'shiftKey'>, lines: readonly SnapLine[]): SnapResult;
  schedules(): Schedules; // the tables that tools have
  ask(question: string, ...args: unknown[]): unknown;
}

/// The plan editor as the rest of the application sees it.
export interface ModelUi {
  extend(extension: DrawExtension): DrawKit;
  show(on: boolean): void;
  readonly level: number;
  planPoint(clientX: number, clientY: number): Point | null;
  planRect(): DOMRect;
  /// The outline of a library item dragged over the plan; nothing removes it.
  setDropGhost(ghost?: { at: Point; poly?: Point[]; text: string } | null): void;
  redrawOverlay(): void;
  ensure3d(): void;
  need3d(): void;
  readonly kit: DrawKit;
  readonly extensions: readonly DrawExtension[]; // as they came
}

export type { EditorChange };

declare module '../../core/state' {
  interface State {
    modelUi?: ModelUi;
  }
}
