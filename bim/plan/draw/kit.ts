/// What the plan editor and its tools say to each other. A tool module calls `modelUi.extend` with its hooks
/// and gets the kit, through which it reads the plan, draws its previews and commits its changes. Points are
/// plan millimetres of the storey shown, keys are element keys.

import type { Point } from '../../../base/plane';
import type { DisplayUnit } from '../../../shell/units/display';
import type { Level } from '../../model/levels';
import type { DerivedElements } from '../../spaces/derive';
import type { StoreyLoops } from '../../walls/loops/storey-loops';
import type { Matrix } from '../../ifc/geometry/math';
import type { EditorChange, IfcEditor, Maker } from '../../model/editor';
import type { Outline } from '../../walls/outlines';
import type { MeasureLine } from '../../walls/square';
import type { Opening, Wall, WallType } from '../../walls/wall';
import type { Journal } from '../../write/journal';
import type { Operation, OpResult } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { PlanView } from '../canvas/plan-view';
import type { PlanScene, SceneSymbol } from '../scene/scene';
import type { ViewRange } from '../scene/view-range';
import type { Schedules } from '../schedules/schedules';
import type { ModelSnapshot } from '../../building/plan/snapshot';
import type { SnapContext, SnapResult } from '../snap/snap';
import type { Tracker } from '../snap/tracker';
import type { LibraryEntry } from '../../walls/tools/library-openings';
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
  data: ModelSnapshot | null;
  readonly loops: StoreyLoops | null; // of the storey shown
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
  wallFrom: MeasureLine; // where lengths of walls are measured
  dims: boolean; // every wall shows its dimensions, not only the picked one
  outlines: Map<string, Outline>; // of the storey's walls, by GlobalId
  reselect: (() => Iterable<number>) | null; // gives what to pick once the views follow
}

export interface CommitMeta {
  label?: string;
  verb?: string;
  select?: Iterable<number>; // element keys to pick once the change is in
  by?: Maker;
  onError?: (error: unknown, text: string) => void;
}

/// What `overlay` hooks add to: all that is drawn over the plan while a tool works.
export interface OverlayRecord {
  lines: number[][]; // segments of four numbers
  dashed: number[][];
  points: Point[];
  grips: { p: Point; kind?: 'end' | 'side' | 'arrow'; hot?: boolean }[];
  walls: Point[][]; // outlines of what is about to be made
  symbols: SceneSymbol[];
  dims: { a: Point; b: Point; text: string; offPx?: number; at?: number; hot?: boolean }[];
  bad?: boolean; // the preview can't be placed here
  snap?: Pick<SnapResult, 'p' | 'kind' | 'crossing'>;
  hud?: { p: Point; text: string }; // a readout beside the pointer
}

export interface PickedItem {
  kind: string;
  guid: string;
  label: string;
}

export interface PickedRecord {
  walls: string[]; // GlobalIds
  openings: string[]; // of doors and windows
  derived: { kind: string; guid: string }[];
  ext: { x: DrawExtension; it: PickedItem }[];
  count: number;
  label: string; // the element's name when one is picked
}

/// How a tool presents itself in the options bar.
export interface ToolFace {
  label: string; // words
  icon?: string;
  hint?: string; // what to do next; keys stand in square brackets
  options?: HTMLElement;
}

export interface DrawExtension {
  tools: string[];
  draftingViews?: boolean; // it also works in drafting views
  face?(tool: string): ToolFace;
  refresh?(): void; // after every new snapshot
  viewRange?(level: number, kind: 'plan' | 'rcp', callout: string): ViewRange | null | undefined;
  scene?(scene: PlanScene): void; // adds to the scene being built, or marks its items
  ownKeys?(keys: Set<number>, keyBase: number): void; // elements that it draws itself
  snapCtx?(context: SnapContext): void;
  overlay?(overlay: OverlayRecord): void;
  toolChanged?(tool: string): void;
  /// True takes the drag: `up` then ends it.
  down?(p: Point, event: MouseEvent): boolean | void;
  move?(p: Point, event: MouseEvent): void;
  up?(p: Point, event: MouseEvent, end: { moved: number; cancel: boolean }): void;
  click?(p: Point, event: MouseEvent): void;
  dbl?(): void;
  key?(event: KeyboardEvent, key: string): boolean | void;
  escape?(): boolean | void; // true when it ended a step
  typed?(character: string): boolean | void;
  selectClick?(p: Point, event: MouseEvent): boolean | void;
  pick?(key: number): PickedItem | null | undefined;
  remove?(items: PickedItem[]): Operation;
  settled?(): void; // the views follow a change
  warm?(): void; // in idle time after a model opened
  /// Rows of the properties panel: of elements that are all its own, giving the title, or under those of a wall, a
  /// door or window, or a room.
  props?(items: PickedItem[], kit: PropsKit): { title: string } | null | undefined;
  wallProps?(wall: Wall, kit: PropsKit): void;
  openingProps?(opening: Opening, kit: PropsKit): void;
  roomProps?(room: DerivedElements['spaces'][number], kit: PropsKit): void;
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
  readonly wallsHere: readonly Wall[];
  readonly viewRange: ViewRange;
  readonly tracker: Tracker;
  readonly round: number; // step to which free lengths are rounded, mm
  readonly annoKey: string;

  /// Writes one change, at once. Nothing when it was refused.
  commit<R extends OpResult & { journal: Journal }>(operation: (editor: IfcEditor) => R, meta?: CommitMeta): R | null;
  mergeJournals(a: Journal, b: Journal): Journal;
  status(text: string, isError?: boolean): void;
  writer(): ModelWriter; // a fresh one, for reading
  t(key: string, values?: Record<string, unknown>): string;
  select(keys: Iterable<number>): void;
  selectedKeys(): number[];
  pickedElements(): PickedRecord;

  projectWallType(key: string): WallType | null;
  wallsOn(level: number): readonly Wall[];
  openingsIn(wall: Wall): readonly Opening[];
  loopsOf(level: number): StoreyLoops | null;
  storeyMatrix(level: number): Matrix | null;
  sceneFor(level: number, kind?: 'plan' | 'rcp', callout?: string): Promise<PlanScene>;
  buildScene(): void;
  refresh(): Promise<void>;
  /// Reads the model where the plan was never shown yet.
  prepareWorkspace(): Promise<void>;
  renderProps(): void; // the properties panel, again
  drawOverlay(): void;
  redrawOverlay(): void;
  setTool(name: string): void;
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
  /// For moving a wall: neither it nor what is joined to it catches.
  snapBeside(p: Point, event: Pick<MouseEvent, 'shiftKey'>, wall: Wall): SnapResult;
  /// The underside of the ceiling over a point of the model's plan, above the storey; null without one.
  ceilingZ(storey: number, x: number, y: number): number | null;
  schedules(): Schedules | null;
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
  /// Takes a door or window of the library into its tool. False for items of other kinds.
  placeLibrary(entry: LibraryEntry): boolean;
  ceilingZ: DrawKit['ceilingZ'];
  ensure3d(): void;
  need3d(): void;
  wallsPicked(): string[];
  pickedElements(): PickedRecord;
  edit(command: string): boolean;
  readonly kit: DrawKit;
}

export type { EditorChange };

declare module '../../core/state' {
  interface State {
    modelUi?: ModelUi;
  }
}
