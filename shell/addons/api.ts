/// The add-on API: all that an add-on may lean on, as types. An add-on is a folder with a manifest, "addon.json",
/// and a module that exports `activate`. It gets one API object, through which it reads and changes the open model
/// and brings panels, commands, checks, files and tools. What it registers goes when it is switched off.
///
/// Lengths are millimetres, angles degrees, areas mm². The page for authors, docs/addons.md, is made from this file.

/// What "addon.json" says.
export interface AddonManifest {
  /// Names the add-on everywhere: lower-case letters, digits, "-" and ".", up to 40 characters.
  id: string;
  /// What people call it, up to 80 characters.
  name: string;
  /// A text such as "1.2.0". Another version asks again for what the person allowed.
  version: string;
  /// The module that exports `activate`, as a path inside the add-on: "main.js".
  entry: string;
  /// The lowest version of this API that it works with.
  api: number;
  /// The applications that it is for, such as "halvyn". Left out: all of them.
  apps?: string[];
  /// One sentence for the list in Settings.
  description?: string;
  /// "off" keeps an add-on that comes with the application switched off until the person wants it.
  default?: 'on' | 'off';
  /// What it asks for beyond the usual: "wizard" (ways to begin a building).
  permissions?: string[];
  /// A module whose default export is its `HelpDocument`. Translations lie beside it: "help.de.js".
  help?: string;
  /// The id of the add-on that this one is a variant of. It goes with that one.
  variantOf?: string;
}

/// What the entry module exports.
export interface AddonModule<Api extends AddonApi = AddonApi> {
  activate(api: Api): unknown;
  /// Called before everything that was registered is taken back.
  deactivate?(api: Api): unknown;
}

/// Takes back what a call registered. It may be called more than once.
export type Undo = () => void;

/// What every application of the suite offers.
export interface AddonApi {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly app: AppInfo;
  /// A text of the add-on's own "lang/en.json" in the person's language. A key without a text comes back as it is.
  t(key: string, values?: Record<string, unknown>): string;
  /// The address of a file of the add-on, or null when it has none of that name.
  url(path: string): string | null;
  /// A line on the browser's console, for developers.
  log(message: string, ...values: unknown[]): void;
  /// A line on the application's status line.
  status(text: string, isError?: boolean): void;
  /// Puts a page into the application's help.
  help(page: HelpDocument): void;
  /// Runs when the add-on is switched off.
  onDeactivate(run: () => void): void;
  readonly storage: AddonStorage;
  readonly ui: AddonUi;
  readonly files: AddonFiles;
  readonly rules: AddonRules;
  readonly model: AddonModel;
  readonly problems: AddonProblems;
  readonly tools: AddonTools;
  readonly jobs: AddonJobs;
}

export interface AppInfo {
  /// "halvyn"
  readonly id: string;
  /// The version of this API that the application has.
  readonly api: number;
  /// Language tag of the page's texts.
  readonly locale: string;
}

/// Small things that the add-on remembers in this browser, as JSON.
export interface AddonStorage {
  get(key: string, missing?: unknown): unknown;
  /// False when the browser did not keep it.
  set(key: string, value: unknown): boolean;
  remove(key: string): void;
}

/// A help page: a title and plain paragraphs, in sections.
export interface HelpDocument {
  title: string;
  intro?: string;
  sections?: { title: string; text: string }[];
}

// ---- what people see

/// Panels, settings and buttons.
export interface AddonUi {
  /// A section of the Settings. Null on a page without them.
  settingsSection(section: SettingsSection): HTMLElement | null;
  /// A tab beside the Properties.
  panelTab(tab: PanelPart): PanelHandle;
  /// A section of the add-ons' own panel, which several add-ons share.
  panelSection(section: PanelPart): PanelHandle;
  /// Buttons in the Add-ons tab of the ribbon.
  toolbarGroup(group: ToolbarGroup): Undo;
  /// Runs long work under a card with its progress. It fails as the work fails.
  busy<T>(title: string, work: (job: BusyJob) => T | Promise<T>, options?: { cancel?: boolean }): Promise<T>;
}

export interface SettingsSection {
  id: string;
  /// The add-on's name when left out.
  title?: string;
  /// Fills the section.
  render?(element: HTMLElement): void;
  /// The person takes all settings back to their defaults.
  reset?(): void;
  /// "global": it holds in every application of the suite.
  scope?: 'global' | 'app';
}

export interface PanelPart {
  id: string;
  title: string;
  /// Of a tab: it stands below the views, where it is wide, and not beside the Properties.
  below?: boolean;
  /// Fills it, once.
  render(element: HTMLElement): void;
}

export interface PanelHandle {
  readonly element: HTMLElement;
  /// Brings it before the person.
  show(): void;
  remove: Undo;
}

export interface ToolbarGroup {
  id: string;
  label: string;
  tools: { id: string; label: string; icon?: string; tip?: string; run(): unknown }[];
}

export interface BusyJob {
  /// Aborted when the person cancels.
  readonly signal: AbortSignal;
  /// How far the work is, from 0 to 1, and in words what it does now.
  progress(part: number | null, doing?: string): void;
}

// ---- files, regulations, problems

/// Kinds of files that the application can open and write with the add-on's help.
export interface AddonFiles {
  importer(importer: Importer): ImporterEntry;
  exporter(exporter: Exporter): ExporterEntry;
}

export interface Importer {
  id: string;
  label?: string;
  /// "dxf" or ["dxf", "dwg"]
  extensions: string | string[];
  /// Gives the IFC file that is opened in its place, or nothing when the add-on did all there was to do.
  read(file: { name: string; bytes: Uint8Array }): Uint8Array | void | Promise<Uint8Array | void>;
}

export interface Exporter {
  id: string;
  label?: string;
  extension: string;
  /// Media type of the file.
  mime?: string;
  /// Gives the file's content. `name` is the open document's.
  write(document: { name: string }): Uint8Array | string | Promise<Uint8Array | string>;
}

export interface ImporterEntry {
  readonly id: string;
  readonly addon: string;
  readonly label: string;
  readonly extensions: readonly string[];
  readonly read: Importer['read'];
}

export interface ExporterEntry {
  readonly id: string;
  readonly addon: string;
  readonly label: string;
  readonly extension: string;
  readonly mime: string;
  readonly write: Exporter['write'];
}

/// The one provider of building regulations. A later one takes the place of an earlier one.
export interface AddonRules {
  provide(provider: object): Undo;
}

/// The application's list of everything that is wrong or worth a look.
export interface AddonProblems {
  available(): boolean;
  source(source: { id: string; kind?: string; label?: string }): ProblemList;
}

export interface ProblemList {
  /// Takes the place of what it said before.
  set(problems: AddonProblem[]): void;
  remove: Undo;
}

export interface AddonProblem {
  id?: string;
  /// Names the kind of problem: "door.narrow".
  code: string;
  severity: 'error' | 'warning' | 'info' | 'note';
  text: string;
  /// What it is about, by GlobalId.
  about?: { kind: string; id: string | number; label?: string }[];
}

// ---- assistants and long work

/// Tools for outside assistants. They reach them once the person allows it, in Settings › Add-ons.
export interface AddonTools {
  add(tool: AddonTool): Undo;
  /// Whether the person allows it for this version.
  granted(): boolean;
}

export interface AddonTool {
  /// Lower-case letters, digits and "_", a letter first.
  name: string;
  title?: string;
  /// What it does and when to use it, for the assistant.
  description: string;
  /// The permission that it needs of the person.
  group: 'read' | 'edit' | 'save' | 'export';
  inputSchema?: object;
  outputSchema?: object;
  kind?: 'check';
  /// Names of tools that this one usually follows.
  after?: string[];
  run(args: Record<string, unknown>): unknown;
}

/// Long calculations beside the page. The job is an exported function of a module of the add-on.
export interface AddonJobs {
  run(module: string, name: string, args?: unknown, options?: JobOptions): Promise<unknown>;
}

export interface JobOptions {
  /// Ends the job.
  signal?: AbortSignal;
  progress?(part: number, detail: unknown): void;
}

/// What a job gets beside its arguments.
export interface JobContext {
  cancelled(): boolean;
  /// How far it is, from 0 to 1.
  progress(part: number, detail?: unknown): void;
}

// ---- the model

/// An element by its GlobalId, or by its line number in the file. Line numbers change when the file is written anew.
export type ElementId = string | number;

/// The open document.
export interface AddonModel {
  /// Null while nothing is open.
  current(): { name: string } | null;
  /// Looks something up. The writer can't write here.
  read<T>(look: (w: ModelReader) => T): T;
  /// Changes the model as one undo step of that name. All of it stays, or nothing when the function throws. The function
  /// runs again when the person redoes the step, so it finds what it needs in the model each time.
  write<T>(label: string, change: (w: ModelWriter) => T): Promise<{ value: T; guids: string[] }>;
  /// Hears of every edit, undo, redo and change of the document, with the reason.
  onChange(listener: (why: string) => void): Undo;
  /// Shows bodies in the 3D view that are no part of the model, and gives how many. They replace those of the group.
  addBodies(group: string, bodies: Body[], options?: { visible?: boolean }): number;
  removeBodies(group: string): void;
  /// Hides elements or shows them again, and gives how many changed.
  setVisible(ids: ElementId[] | string, visible: boolean): number;
}

/// Triangles in the model's own millimetres, z upwards.
export interface Body {
  positions: ArrayLike<number>;
  indices: ArrayLike<number>;
  /// "#rrggbb"
  color?: string;
  /// 0 to 1
  opacity?: number;
}

/// A property: its name, its IFC type and its value, such as ["FireRating", "IFCLABEL", "REI 60"].
export type PropertyRow = readonly [name: string, type: string, value: string | number | boolean | null | undefined];
/// A quantity in mm, mm², mm³ or as a count.
export type QuantityRow = readonly [name: string, kind: 'length' | 'area' | 'volume' | 'count', value: number];
export type PlainValue = string | number | boolean | null | PlainValue[];

/// Looks into the lines of the open model. Elements are named by their line numbers here, which hold until it returns.
export interface ModelReader {
  /// IFC4 or later.
  readonly v4: boolean;
  /// The line of an element, or null.
  productByGuid(guid: string): number | null;
  guidOf(id: number): string | null;
  /// The line of the storey that an element stands on, or null.
  storeyOf(id: number): number | null;
  /// The line of an element's type, or null.
  typeOf(id: number): number | null;
  /// The values of a property set, or null when there is none. Lengths come in the file's own unit.
  readPset(id: number, name: string): Record<string, PlainValue> | null;
  /// Millimetres in one of the file's length units.
  readonly unitMm: number;
  readonly index: { ofType(className: string): number[] };
  readonly read: { a(id: number | undefined, attribute: string): unknown; str(value: unknown): string | undefined; refs(value: unknown): number[] };
}

/// Changes the open model, line by line. Used inside `model.write` only.
export interface ModelWriter extends ModelReader {
  /// Writes properties into a set of the element's own, which is made when it lacks one.
  upsertPset(id: number, name: string, rows: readonly PropertyRow[]): number;
  upsertQto(id: number, name: string, rows: readonly QuantityRow[]): number;
  /// A material by its name, found or made.
  material(name: string): number;
  associateMaterial(id: number, material: number): number;
  /// Deletes elements with all that only they own.
  dropProduct(ids: readonly number[]): void;
}

// ---- Halvyn

/// What Halvyn offers beyond the shared part.
export interface HalvynApi extends AddonApi {
  readonly model: HalvynModel;
  readonly drafting: HalvynDrafting;
  readonly edit: HalvynEdit;
  readonly commands: HalvynCommands;
  readonly props: HalvynProps;
  readonly wizard: HalvynWizard;
  readonly defaults: HalvynDefaults;
  readonly guards: HalvynGuards;
  readonly draw: HalvynDraw;
  readonly planPick: HalvynPlanPick;
  readonly mep: HalvynMep;
  readonly fixtures: HalvynFixtures;
  readonly elec: HalvynElec;
  readonly analysis: HalvynAnalysis;
  readonly designChecks: HalvynDesignChecks;
  readonly regulations: HalvynRegulations;
}

/// Levels, rooms, walls and the selection.
export interface HalvynModel extends AddonModel {
  /// From the lowest up.
  levels(): Level[];
  /// Line numbers of the selected elements.
  selection(): number[];
  select(ids: ElementId[], also?: ElementId[]): void;
  /// Brings elements into sight.
  frame(ids: ElementId[]): void;
  walls(): { id: number; guid: string }[];
  buildings(): Building[];
  /// The rooms that walls close, level by level.
  roomPlans(): RoomPlan[];
  /// Property sets and quantities of an element.
  properties(id: ElementId): Promise<ElementProperties>;
  /// Makes one undo step of all that the add-on changes while the work runs. When it fails, all of it is taken back.
  steps<T>(label: string, work: () => T | Promise<T>): Promise<T>;
  /// Puts a new element on a level. Only with the writer that `write` hands over.
  addElement(w: ModelWriter, element: NewElement): { id: number; guid: string };
}

export interface Level {
  guid: string;
  name: string;
  elevation: number;
  height: number;
}

export interface Building {
  guid: string;
  name: string;
  /// GlobalIds of its levels.
  storeys: string[];
  origin: [x: number, y: number];
  /// Corners round all its walls.
  hull: [x: number, y: number][];
}

export interface RoomPlan {
  /// GlobalId of its level.
  storey: string;
  storeyName: string;
  /// Its place among the rooms of its level, from 0.
  index: number;
  name: string;
  poly: [x: number, y: number][];
  holes: [x: number, y: number][][];
  area: number;
  z: number;
  doors: { x: number; y: number; w: number; h: number }[];
  windows: { x: number; y: number; w: number; sill: number }[];
  /// GlobalIds
  walls: string[];
}

export interface ElementProperties {
  guid: string;
  /// "IfcWall"
  class: string;
  name: string;
  sets: { name: string; rows: { name: string; value: PlainValue; edit?: true }[] }[];
}

export interface NewElement {
  /// "IfcFurniture"
  class: string;
  name?: string;
  /// GlobalId of its level.
  level: string;
  x: number;
  y: number;
  /// Above the level.
  z?: number;
  /// Degrees, counter-clockwise.
  angle?: number;
  /// Upright prisms, measured from the element's own place.
  body: { outline: [x: number, y: number][]; height: number; from?: number }[];
  material?: string;
}

/// Drawings in plan views that the add-on replaces as a whole.
export interface HalvynDrafting {
  /// Puts items in the place of those that it put under the same tag before.
  put(tag: string, items: object[], options?: { label?: string }): Promise<{ n: number; removed: number }>;
  /// Lays a picture on the plan of a level, by its GlobalId, until it is undone or replaced. `bounds` are the corners that
  /// it covers in the plan. Nothing of it is kept in the model.
  overlay(level: string, picture: { canvas: HTMLCanvasElement | OffscreenCanvas; bounds: [x0: number, y0: number, x1: number, y1: number]; opacity?: number }): Undo;
}

/// Single values, each as one undo step.
export interface HalvynEdit {
  /// False when the element has no such property that can be edited.
  setProperty(id: ElementId, set: string, name: string, value: string | number | boolean): Promise<boolean>;
  /// Name, Description, ObjectType or Tag. False when it was so already.
  setAttribute(id: ElementId, name: string, value: string): Promise<boolean>;
}

/// Commands of the Add-ons tab, which also take keys in Settings › Keys.
export interface HalvynCommands {
  add(name: string, run: (api: HalvynApi) => unknown, options?: { label?: string; icon?: string; tip?: string }): Undo;
}

/// Sections of the Properties panel.
export interface HalvynProps {
  section(section: PropsSection): Undo;
}

export interface PropsSection {
  /// The add-on's id, or that id, a point and more.
  key?: string;
  label?: string;
  /// What it says of the selected elements; an empty list hides it.
  fields(ids: readonly number[]): { label: string; value: string; edit?(value: string): unknown }[];
}

/// Packs of building rules, which the application holds the open model against. The person chooses them.
export interface HalvynRegulations {
  /// Brings their panels, problems and schedule, and what the stair tool says of them.
  use(): Undo;
  /// Every rule of the packs that apply, on everything that it is about.
  rows(): Promise<RegulationRow[]>;
}

export interface RegulationRow {
  /// Name of the pack.
  pack: string;
  /// "stair.riser.max"
  rule: string;
  label: string;
  clause: string;
  /// The element and its level, in words.
  where: string;
  guid: string;
  /// "mm", "m2", "deg", "ratio" or "count"
  unit: string;
  /// Null when it could not be measured.
  found: number | null;
  least: number | null;
  most: number | null;
  meets: boolean | null;
}

/// Ways to begin a new building. Needs the permission "wizard".
export interface HalvynWizard {
  provide(method: BuildingMethod): Undo;
}

export interface BuildingMethod {
  id: string;
  name: string;
  summary?: string;
  /// An https address, or a data address of a PNG, JPEG, WebP or SVG picture.
  picture?: string;
  /// It goes on in steps of its own.
  next?: boolean;
  start(building: { name: string; wallType: string; open(ifc: Uint8Array): Promise<unknown> }): unknown;
}

/// The office's default choices.
export interface HalvynDefaults {
  provide(provider: DefaultsProvider): Undo;
  /// The values that the application offers for a choice, or null when any will do.
  options(id: string): { value: string; label: string }[] | null;
  /// The choices of the provider are others now.
  changed(): void;
}

export interface DefaultsProvider {
  get(id: string, context?: { system?: 'metric' | 'imperial' }): unknown;
  has?(id: string, context?: { system?: 'metric' | 'imperial' }): boolean;
  source?(): string;
  office?(): string;
}

/// Questions before something goes.
export interface HalvynGuards {
  /// Asked with the GlobalIds of walls that the person deletes. What it gives is put to the person first.
  delete(guard: (walls: readonly string[]) => { title: string; lines: string[]; yes: string } | null | undefined): Undo;
}

/// The tools with which assistants build, for add-ons: walls, doors, floors and more by their names.
export interface HalvynDraw {
  tools(): Promise<{ name: string; title: string; description: string; group: 'read' | 'edit'; inputSchema: object }[]>;
  /// Gives what the tool answers, or fails with what it refuses. A change is one undo step.
  run(tool: string, args?: Record<string, unknown>): Promise<Record<string, unknown>>;
  /// GlobalIds of the elements that `run` has made and that are still there.
  made(): string[];
  /// Removes elements that `run` has made, as one undo step, and gives how many.
  remove(guids: readonly string[]): Promise<number>;
}

/// Places that the person points at in a plan.
export interface HalvynPlanPick {
  /// The level whose plan is shown, or null.
  current(): { guid: string; elevation: number } | null;
  /// Takes the pointer until `stop` is called or the person ends it. Null when there is no such plan.
  start(session: PickSession): { stop: Undo } | null;
}

/// Points are [x, y] in the level's plan and catch what drawing tools catch.
export interface PickSession {
  /// GlobalId of the level.
  storey: string;
  move(at: [x: number, y: number]): void;
  click(at: [x: number, y: number]): void;
  /// What the person typed and ended with Enter, such as a length.
  typed(text: string): void;
  /// The person ended it.
  cancel(): void;
  /// What is drawn now: lines, a point, a word beside it, and what to do next.
  outline(): { lines?: { pts: [x: number, y: number][] }[]; at?: [x: number, y: number] | null; hud?: string; status?: string };
}

/// Pipes, ducts and the connections of equipment. Points are [x, y, z] in mm in a level's plan, z above the level. Each
/// change is one undo step, and what is refused changes nothing.
export interface HalvynMep {
  runs(): ServiceRun[];
  ports(): ServicePort[];
  /// Draws one run. An end that lies on a free port is connected to it.
  placeRun(run: NewRun): Promise<{ guid: string }>;
  /// Gives up to 500 runs other sizes, by the names that their material comes in, and says how many changes it took. Runs
  /// that the model does not have are skipped.
  setRunSizes(changes: readonly { guid: string; size: string }[]): Promise<{ n: number }>;
  /// Replaces the instruments of pipes, and says of how many. Everything else is skipped.
  setRunInstruments(changes: readonly { guid: string; instruments: readonly RunInstrument[] }[]): Promise<{ n: number }>;
  /// Gives an element 1 to 32 ports, and their line numbers back. Only with the writer that `model.write` hands over.
  addPorts(w: ModelWriter, element: ElementId, ports: readonly NewPort[]): number[];
  /// Places a boiler, a pump, a cooling unit or another kind of equipment. An unknown kind is refused with the list of all.
  placeEquipment(piece: NewEquipment): Promise<Placed>;
  /// Changes or moves equipment. Pipes on its ports go along.
  changeEquipment(guid: string, changes: EquipmentChanges): Promise<{ guid: string }>;
  /// Removes equipment, and says of how much. Everything else is skipped.
  removeEquipment(guids: readonly string[]): Promise<{ n: number }>;
  /// Draws the refrigerant lines between two units or branch kits on one level.
  placeLineSet(a: string, b: string): Promise<{ guids: string[]; created: string[] }>;
}

/// A new element, and all that was made with it, by GlobalIds.
export interface Placed {
  guid: string;
  created: string[];
}

export interface NewEquipment {
  /// "pump", "boiler", "split-outdoor" and so on.
  kind: string;
  /// GlobalId of its level.
  storey: string;
  x: number;
  y: number;
  /// Above the level.
  z?: number;
  /// Degrees, counter-clockwise.
  rot?: number;
  /// Sizes and ratings of the kind, such as { capacity: 5 } in kW. What is left out is as usual.
  values?: Record<string, unknown>;
  tag?: string;
  name?: string;
  /// Names the undo step.
  label?: string;
}

export interface EquipmentChanges {
  values?: Record<string, unknown>;
  x?: number;
  y?: number;
  z?: number;
  rot?: number;
  tag?: string;
  label?: string;
}

/// Sanitary fixtures, lights and appliances that are made from families.
export interface HalvynFixtures {
  /// Keys of the families that `place` takes.
  families(): string[];
  list(): Fixture[];
  place(fixture: NewFixture): Promise<Placed>;
}

export interface Fixture {
  guid: string;
  /// Key of its family.
  family: string;
  /// "wc", "lavatory", "sink" and so on, or null.
  fixture: string | null;
  /// GlobalId of its level.
  storey: string;
  x: number;
  y: number;
  z: number;
  /// Degrees.
  rot: number;
  /// Name of the family's size.
  size: string;
}

export interface NewFixture {
  family: string;
  /// GlobalId of its level.
  storey: string;
  x: number;
  y: number;
  rot?: number;
  /// Choose the size.
  values?: Record<string, string | number>;
  /// Names the undo step.
  label?: string;
}

/// Sockets, switches, lights and boards.
export interface HalvynElec {
  changeDevice(guid: string, changes: DeviceChanges): Promise<{ guid: string }>;
  /// Removes devices, and says how many. Everything else is skipped.
  removeDevices(guids: readonly string[]): Promise<{ n: number }>;
}

export interface DeviceChanges {
  tag?: string;
  circuit?: string;
  /// W
  load?: number;
  /// Of its middle above the level.
  height?: number;
  /// In the level's plan. One on a wall goes to the nearest wall there.
  at?: [x: number, y: number];
  /// Degrees. One on a wall keeps the wall's.
  angle?: number;
  label?: string;
}

/// What the structural analysis works on.
export interface HalvynAnalysis {
  read(): Promise<{
    /// Load cases, combinations and the rest of what the project keeps, or null.
    settings: Record<string, unknown> | null;
    elements: FrameElement[];
  }>;
}

/// A column, beam or brace between two points of the model, along the middle of its section.
export interface FrameElement {
  gid: string;
  /// "IFCCOLUMN"
  cls: string;
  type: 'beam' | 'column' | 'brace';
  name: string;
  a: readonly [x: number, y: number, z: number];
  b: readonly [x: number, y: number, z: number];
  size: { width: number; depth: number };
  /// Name of its section, or an empty text.
  section: string;
}

/// A pipe or duct, drawn as a line of corners. Trays and conduits are ducts of the systems "tray" and "conduit".
export interface ServiceRun {
  guid: string;
  id: number;
  /// GlobalId of its level.
  storey: string | null;
  kind: 'pipe' | 'duct';
  /// "cw", "hw", "san", "supply" and so on.
  system: string;
  points: [x: number, y: number, z: number][];
  mat: string;
  cls: string;
  size: string;
  /// The section of a duct; null for pipes.
  shape: 'round' | 'rect' | 'oval' | null;
  w: number | null;
  h: number | null;
  flex: boolean;
  /// Thickness, 0 without.
  insulation: number;
  /// Fall per length in plan.
  slope: number;
  /// L/s
  flow: number;
  valves: { s: number; kind: string }[];
  instruments: RunInstrument[];
  /// Line numbers of its pieces.
  parts: number[];
}

export interface RunInstrument {
  /// How far along the run, in mm.
  s: number;
  tag: string;
  /// Its letters, such as "PT".
  kind: string;
  loc?: 'field' | 'panel' | 'board' | 'hidden' | (string & {});
}

export interface NewRun {
  /// GlobalId of its level.
  storey: string;
  kind?: 'pipe' | 'duct';
  system: string;
  points: readonly (readonly number[])[];
  /// Of a pipe. What is left out is what new pipes of the system are made of.
  mat?: string;
  cls?: string;
  size?: string;
  /// Of a duct.
  shape?: 'round' | 'rect' | 'oval';
  w?: number;
  h?: number;
  /// Names the undo step.
  label?: string;
}

export interface ServicePort {
  ownerGuid: string;
  portName: string;
  /// GlobalId of its level.
  storey: string;
  /// "equipment" for everything that is no pipe or duct.
  role: 'equipment' | 'run';
  kind: 'pipe' | 'duct';
  system: string;
  /// The pipe's size by name, or an empty text.
  nominal: string;
  /// Outside diameter of a pipe, or width of a duct.
  size: number;
  /// Whether what flows comes in or goes out.
  flow: 'SINK' | 'SOURCE';
  at: [x: number, y: number, z: number];
  /// Unit direction out of the element.
  out: [x: number, y: number, z: number];
}

export interface NewPort {
  name: string;
  system: string;
  kind?: 'pipe' | 'duct';
  direction?: 'in' | 'out' | 'both';
  /// Outside diameter.
  size?: number;
  nominal?: string;
  /// In the element's own axes.
  x: number;
  y: number;
  z: number;
  /// Out of the element.
  axis: readonly [x: number, y: number, z: number];
}

/// Findings of the add-on's own in the Design panel.
export interface HalvynDesignChecks {
  provide(provider: { check(): { findings: readonly DesignFinding[] } | null | undefined | void }): Undo;
  /// The findings are others now. Changes of the model need no word.
  changed(): void;
}

export interface DesignFinding {
  /// The same as long as it is the same finding.
  id: string;
  /// "act" needs attention, "look" is worth a look, "ok" is well.
  level: 'act' | 'look' | 'ok';
  title: string;
  why: string;
  figures?: string[];
  /// GlobalIds of what it is about.
  guids?: string[];
  /// What it rests on: a clause of a document, a method, or the add-on's own rule.
  basis?: { kind: 'clause' | 'method' | 'ours'; text?: string; doc?: string; clause?: string };
  fix?: { label: string; run(): unknown };
}
