/// The modeller's document: definitions joined by placements, what is kept beside them, and the history.
///
/// Every edit goes through the history: `change` for one step, or `begin`, any number of `preview` frames and `commit`
/// for one that follows the pointer. A copy of the document is one text for each definition; a definition that didn't
/// change keeps its text and its object, and with them every geometry that a view built of it.

import { Refusal } from '../../base/refusal';
import { Def, type DefKind, type Placement } from '../geometry/def';
import { type Mesh, MeshError } from '../geometry/mesh';
import { latticeOf } from '../geometry/lattice';
import { MeshDef } from '../geometry/mesh-def';
import { modsOf } from '../geometry/modifiers';
import { curveInfo } from '../geometry/curves';
import { copySel, deleteSel, faceWithEdges, type Item, signature } from '../geometry/selection';
import { add, apply, applyDir, cross, distance, dot, EPS, ident, IDENT, invert, length, type Matrix, mmul, scale, sub, unit, type Vec3 } from '../geometry/vec';
import type { SavedCamera } from '../../shell/view/camera';
import { cleanVariables, type Variable } from '../units/variables';
import type { ModelImage } from './images';
import { settleDims } from './dimensions';
import { type Beams, cleanBeams, cleanLight, type Light } from './lights';
import { cleanFolders, type Folder, keepLocked, lockState, type LockState } from './folders';
import { gcMeshes } from './mesh-edit';
import { addSection, applyVis, captureVis, cleanBox, cleanSection, movedVis, readSections, readVis, type Section, type SectionBox, type SectionPlane, type Visibility } from './visibility';
import { cleanSectionStyles, dropDangling, type SectionStyle } from './section-styles';
import { cleanStoreys, type Storey } from './storeys';
import { cleanSun, type SunTime } from './sun';
import { cleanText, defFrom, defToJSON, isColor, isMatrix, isPoint, type MeshRef, snapJSON, standing, type StoredDef } from './stored';

export interface Tag {
  name: string;
  hidden?: true;
  secStyle?: number;
}

/// A dimension's end: a corner that it follows, and the point where that was last.
export interface DimEnd {
  p: Vec3;
  path?: number[];
  v?: number;
}
export interface Dim {
  a: DimEnd;
  b: DimEnd;
  off: Vec3;
  text?: string; // words that point at `a` from `off` away, in place of a length
  round?: { kind: 'rad' | 'dia'; path: number[]; curve: string }; // measures a curve about `a`; `b` was a point of it
  corner?: DimEnd; // measures the angle there between the ways to `a` and `b`
  move?: 'a' | 'b' | 'both'; // what goes when a length is typed; the second end when nothing is said
}

/// A circle, a polygon or an arc in the world.
export interface Round {
  c: Vec3;
  r: number;
  n: Vec3;
}

/// A line to measure from, or a point when it has no direction.
export interface Guide {
  p: Vec3;
  d?: Vec3;
}

export interface Scene {
  name: string;
  cam: SavedCamera;
  vis: Visibility;
}

export interface Snap {
  head: string;
  parts: [id: string, text: string][];
}
export interface Step {
  label: string;
  b: Snap;
  a: Snap;
}

const DEEPEST = 32;
export const LONGEST_TEXT = 200;
const MAX_UNDO = 200;

export type Visit = (def: Def, m: Matrix, path: readonly number[], color: string | undefined) => unknown;

interface Preview {
  ids: Set<string>;
  start: Map<string, string>; // definitions that frames edit, as they were
  head: string;
  nextId: number;
  locked: LockState | null;
}

export class Model {
  defs = new Map<string, Def>();
  tags: Tag[] = [];
  dims = new Map<number, Dim>();
  guides = new Map<number, Guide>();
  scenes: Scene[] = [];
  sections = new Map<number, SectionPlane>();
  activeSection: number | null = null;
  sectionView = { cuts: true, planes: true }; // whether the active one cuts, and whether they are shown
  sectionBox: SectionBox | null = null;
  sun: SunTime | null = null;
  storeys: Storey[] = [];
  lights = new Map<number, Light>();
  beams: Beams | null = null; // null: they aren't shown
  sectionStyles: SectionStyle[] = [];
  axesM: Matrix | null = null; // of the drawing axes, when they aren't the world's
  variables: Variable[] = [];
  folders: Folder[] = [];
  meshes = new Map<string, Mesh>(); // by uid: those that a definition or a step names
  images = new Map<string, ModelImage>(); // beside the document and its history
  nextId = 1;
  version = 0;
  dirty = false;
  undoStack: Step[] = [];
  redoStack: Step[] = [];
  private texts = new WeakMap<Def, { rev: number; text: string }>();
  private open: Preview | null = null;
  private looked = false; // the model was shown otherwise than its steps left it

  constructor() {
    this.reset();
  }

  get root(): Def {
    return this.defs.get('root')!;
  }

  reset(): void {
    this.defs = new Map([['root', new Def('root')]]);
    [this.tags, this.scenes, this.variables, this.folders, this.sectionBox, this.sun, this.nextId] = [[], [], [], [], null, null, 1];
    [this.sections, this.activeSection, this.sectionView] = [new Map(), null, { cuts: true, planes: true }];
    [this.sectionStyles, this.axesM, this.lights, this.beams, this.storeys] = [[], null, new Map(), null, []];
    this.dims = new Map();
    this.guides = new Map();
    this.meshes = new Map();
    [this.undoStack, this.redoStack, this.open, this.dirty, this.looked] = [[], [], null, false, false];
    this.version++;
  }

  /// The plane that cuts the view.
  get section(): Section | null {
    return (this.sectionView.cuts && this.sections.get(this.activeSection ?? -1)) || null;
  }
  /// The box outside which nothing is shown.
  get cutBox(): SectionBox | null {
    return this.sectionBox?.off ? null : this.sectionBox;
  }

  // ---- the tree

  def(id: string): Def | undefined {
    return this.defs.get(id);
  }

  newDef(kind: DefKind, name = ''): Def {
    while (this.defs.has(`d${this.nextId}`)) this.nextId++;
    const def = new Def(`d${this.nextId++}`, kind, name);
    this.defs.set(def.id, def);
    return def;
  }

  uniqueName(base: string): string {
    const taken = new Set([...this.defs.values()].map(({ name }) => name));
    if (!taken.has(base)) return base;
    let n = 1;
    while (taken.has(`${base} #${n}`)) n++;
    return `${base} #${n}`;
  }

  placementAt(path: readonly number[]): { inst: Placement; holder: Def } | null {
    let holder = this.root;
    for (const [i, id] of path.entries()) {
      const inst = holder.insts.get(id);
      if (!inst) return null;
      if (i === path.length - 1) return { inst, holder };
      const next = this.defs.get(inst.def);
      if (!next) return null;
      holder = next;
    }
    return null;
  }

  /// The definition that is open at a path, and where it stands in the world.
  context(path: readonly number[]): { def: Def; m: Matrix; inv: Matrix } | null {
    let [def, m]: [Def | undefined, Matrix] = [this.root, IDENT];
    for (const id of path) {
      const inst: Placement | undefined = def?.insts.get(id);
      if (!inst) return null;
      m = mmul(m, inst.m);
      def = this.defs.get(inst.def);
    }
    return def ? { def, m, inv: invert(m) } : null;
  }

  walk(visit: Visit, def: Def = this.root, m: Matrix = IDENT, path: readonly number[] = [], depth = 0, color?: string, hidden?: ReadonlySet<string>): void {
    if (depth > DEEPEST || visit(def, m, path, color) === false) return;
    for (const [id, inst] of def.insts) {
      const next = this.defs.get(inst.def);
      if (!next || (hidden && (inst.hidden || (inst.tag && hidden.has(inst.tag))))) continue;
      this.walk(visit, next, m === IDENT ? inst.m : mmul(m, inst.m), [...path, id], depth + 1, inst.color ?? color, hidden);
    }
  }

  walkShown(visit: Visit): void {
    this.walk(visit, this.root, IDENT, [], 0, undefined, new Set(this.tags.filter((tag) => tag.hidden).map(({ name }) => name)));
  }

  bbox(def: Def = this.root, m: Matrix = IDENT): { min: Vec3; max: Vec3 } | null {
    const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
    this.walk((each, at) => {
      // under a brush, a box around the mesh will do
      const bounds = each instanceof MeshDef && each.mesh.recording ? each.shown.bounds() : null;
      for (const v of bounds ? cornersOf(bounds) : each.verts.values()) {
        apply(at, v).forEach((value, i) => {
          min[i] = Math.min(min[i], value);
          max[i] = Math.max(max[i], value);
        });
      }
    }, def, m);
    return min[0] <= max[0] ? { min: min as unknown as Vec3, max: max as unknown as Vec3 } : null;
  }

  private boxAt: { version: number; box: { min: Vec3; max: Vec3 } | null } | null = null;
  /// The whole model's box, worked out once for each state: views ask for it in every frame.
  box(): { min: Vec3; max: Vec3 } | null {
    if (this.boxAt?.version !== this.version) this.boxAt = { version: this.version, box: this.bbox() };
    return this.boxAt.box;
  }

  /// Puts a selection of an open definition into a group or a component of its own. Gives the placement.
  group(holder: Def, sel: readonly Item[], kind: DefKind, name = ''): Item {
    const whole = [...new Map(sel.flatMap((item) => (item.t === 'f' ? faceWithEdges(holder, item.id) : [item])).map((item) => [signature([item]), item])).values()];
    const def = this.newDef(kind, name && this.uniqueName(name));
    // copied within its holder, the selection comes loose from what it touches
    const copies = copySel(holder, whole);
    for (const { t, id } of copies) {
      if (t === 'e') {
        const edge = holder.edges.get(id)!;
        for (const v of [edge.a, edge.b]) def.verts.set(v, holder.verts.get(v)!);
        def.edges.set(id, edge);
      } else if (t === 'f') {
        const face = holder.faces.get(id)!;
        for (const v of face.loops.flat()) def.verts.set(v, holder.verts.get(v)!);
        def.faces.set(id, face);
      } else def.insts.set(id, holder.insts.get(id)!);
    }
    def.next = holder.next;
    deleteSel(holder, copies);
    // only what nothing else hangs on leaves with the group
    const faces = new Set(whole.flatMap(({ t, id }) => (t === 'f' ? [id] : [])));
    for (const id of faces) holder.faces.delete(id);
    const used = new Set([...holder.faces.values()].flatMap(({ loops }) => loops.flatMap((loop) => loop.flatMap((v, i) => [`${v},${loop[(i + 1) % loop.length]}`, `${loop[(i + 1) % loop.length]},${v}`]))));
    deleteSel(holder, whole.filter(({ t, id }) => t !== 'f' && (t !== 'e' || !used.has(`${holder.edges.get(id)?.a},${holder.edges.get(id)?.b}`))));
    const id = holder.next++;
    holder.insts.set(id, { def: def.id, m: ident() });
    return { t: 'i', id };
  }

  /// Gives one placement a definition of its own.
  makeUnique(holder: Def, iid: number): string | null {
    const inst = holder.insts.get(iid);
    const source = inst && this.defs.get(inst.def);
    if (!source) return null;
    const copy = this.newDef(source.kind, source.kind === 'group' ? '' : this.uniqueName(source.name.replace(/ ?#\d+$/, '')));
    this.defs.set(copy.id, defFrom({ ...defToJSON(source), id: copy.id, name: copy.name, fits: undefined }));
    inst.def = copy.id;
    return copy.id;
  }

  /// Drops definitions that are placed nowhere, but for the components that others were made from.
  purge(): void {
    for (let before = Infinity; this.defs.size < before; ) {
      before = this.defs.size;
      const used = new Set([...this.defs.values()].flatMap(({ insts }) => [...insts.values()].map(({ def }) => def)));
      for (const id of [...used]) used.add(this.defs.get(id)?.fits ?? id);
      for (const id of [...this.defs.keys()]) if (id !== 'root' && !used.has(id)) this.defs.delete(id);
    }
  }

  /// Where a dimension's end is now. One whose corner is gone stays where that was.
  endAt({ p, path = [], v }: DimEnd): Vec3 {
    const open = v === undefined ? null : this.context(path);
    const at = open && open.def.verts.get(v!);
    return at ? apply(open.m, at) : p;
  }

  /// The curve that a dimension measures, as it is now; null when it is no longer round.
  roundAt({ path, curve }: NonNullable<Dim['round']>): Round | null {
    const open = this.context(path);
    const info = open && curveInfo(open.def, curve);
    if (!info) return null;
    const at = apply(open.m, info.center);
    const side = unit(cross(Math.abs(info.n[2]) < 0.9 ? [0, 0, 1] : [1, 0, 0], info.n));
    return { c: at, r: length(applyDir(open.m, scale(side, info.radius))), n: unit(cross(applyDir(open.m, side), applyDir(open.m, cross(info.n, side)))) };
  }

  /// What a dimension measures (a length, or an angle in radians at a corner), and the ends of its line.
  dimLine({ a, b, off, round, corner }: Dim): { a: Vec3; b: Vec3; from: Vec3; to: Vec3; length: number } {
    if (corner) {
      const o = this.endAt(corner);
      const [u, v] = [a, b].map((end) => unit(sub(this.endAt(end), o)));
      const reach = length(off);
      return { a: o, b: o, from: add(o, u, reach), to: add(o, v, reach), length: Math.acos(Math.max(-1, Math.min(1, dot(u, v)))) };
    }
    if (round) {
      const { c, r } = this.roundAt(round) ?? { c: a.p, r: distance(a.p, b.p) };
      const way = unit(length(off) > 1e-9 ? off : sub(b.p, a.p));
      const from = round.kind === 'dia' ? add(c, way, -r) : c;
      return { a: from, b: add(c, way, r), from, to: add(c, way, Math.max(r, length(off))), length: round.kind === 'dia' ? 2 * r : r };
    }
    const [p, q] = [this.endAt(a), this.endAt(b)];
    const along = (v: Vec3): Vec3 => [v[0] + off[0], v[1] + off[1], v[2] + off[2]];
    return { a: p, b: q, from: along(p), to: along(q), length: distance(p, q) };
  }

  // ---- the file's form

  private headText(nextId = this.nextId): string {
    const { tags, scenes, variables, folders, activeSection, sectionView, sectionBox, sun, sectionStyles, axesM, beams, storeys } = this;
    return JSON.stringify({ nextId, tags, scenes, variables, folders, sections: [...this.sections], activeSection, sectionView, sectionBox, sun, sectionStyles, axesM, beams, storeys, lights: [...this.lights], dims: [...this.dims], guides: [...this.guides] });
  }

  toJSON(): Record<string, unknown> {
    return { ...JSON.parse(this.headText()), defs: [...this.defs.values()].map(defToJSON) };
  }

  /// Reads a stored document. A refusal leaves the present one.
  load(given: unknown): void {
    const record = (typeof given === 'object' && given !== null ? given : {}) as { defs?: unknown };
    if (!Array.isArray(record.defs) || record.defs.length > 100_000) throw new Refusal('m3d.model.damaged');
    const defs = new Map(record.defs.map(defFrom).map((def) => [def.id, def]));
    if (!defs.has('root')) throw new Refusal('m3d.model.damaged');
    refuseEndless(defs);
    this.reset();
    this.defs = defs;
    this.readHead(record);
    const known = new Set(this.folders.map(({ id }) => id));
    for (const def of defs.values()) for (const inst of def.insts.values()) if (inst.folder && !known.has(inst.folder)) delete inst.folder;
    dropDangling(this);
    this.version++;
  }

  private readHead(given: unknown): void {
    const { nextId, tags, scenes, variables, folders, section, sections, activeSection, sectionView, sectionBox, sun, sectionStyles, dims, guides, axesM, lights, beams, storeys } = given as Record<string, unknown>;
    const list = (value: unknown): unknown[] => (Array.isArray(value) ? value.slice(0, 10_000) : []);
    const record = (value: unknown) => (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>;
    this.nextId = Number.isSafeInteger(nextId) ? Math.max(1, nextId as number) : 1;
    this.tags = list(tags).flatMap((tag) => {
      const { hidden, secStyle } = record(tag);
      const name = cleanText(record(tag).name, 80);
      return name ? [{ name, ...(hidden === true && { hidden: true as const }), ...(Number.isSafeInteger(secStyle) && { secStyle: secStyle as number }) }] : [];
    });
    const pairs = (value: unknown) => list(value).flatMap((pair) => (Array.isArray(pair) && Number.isSafeInteger(pair[0]) ? [[pair[0] as number, record(pair[1])] as const] : []));
    this.sections = readSections(pairs(sections));
    this.activeSection = this.sections.has(activeSection as number) ? (activeSection as number) : null;
    this.sectionView = { cuts: record(sectionView).cuts !== false, planes: record(sectionView).planes !== false };
    const planeOf = ({ p, n }: Section): number => {
      const there = [...this.sections].find(([, plane]) => distance(plane.p, p) < EPS && distance(plane.n, n) < EPS);
      return there ? there[0] : addSection(this, p, n);
    };
    const older = cleanSection(section); // files had one plane
    this.scenes = list(scenes).flatMap((scene) => {
      const { name, cam, vis, hiddenTags } = record(scene);
      const { eye, target, fov, persp, up } = record(cam);
      if (!isPoint(eye) || !isPoint(target) || distance(eye, target) < 1e-6) return [];
      const angle = typeof fov === 'number' && fov > 1 && fov < 170 ? fov : 35;
      return [{ name: cleanText(name, 80), cam: { eye, target, fov: angle, persp: persp !== false, ...(isPoint(up) && { up }) }, vis: readVis(vis, hiddenTags, planeOf) }];
    });
    if (older) this.activeSection = planeOf(older);
    this.axesM = isMatrix(axesM) ? axesM : null;
    this.variables = cleanVariables(variables);
    this.folders = cleanFolders(folders);
    this.sectionBox = cleanBox(sectionBox);
    this.sun = cleanSun(sun);
    this.sectionStyles = cleanSectionStyles(sectionStyles);
    this.beams = cleanBeams(beams);
    this.storeys = cleanStoreys(storeys);
    this.lights = new Map(pairs(lights).flatMap(([id, light]) => (cleanLight(light) ? [[id, cleanLight(light)!]] : [])));
    const end = (value: unknown): DimEnd | null => {
      const each = record(value);
      if (!isPoint(each.p)) return null;
      const path = list(each.path).filter((id): id is number => Number.isSafeInteger(id));
      return Number.isSafeInteger(each.v) ? { p: each.p, path, v: each.v as number } : { p: each.p };
    };
    this.dims = new Map(
      pairs(dims).flatMap(([id, dim]) => {
        const [a, b] = [end(dim.a), end(dim.b)];
        const text = cleanText(dim.text, LONGEST_TEXT);
        const corner = end(dim.corner);
        const { kind, path, curve } = record(dim.round);
        const round = (kind === 'rad' || kind === 'dia') && typeof curve === 'string' ? { kind, path: list(path).filter((each): each is number => Number.isSafeInteger(each)), curve: cleanText(curve, 40) } : null;
        const move = dim.move === 'a' || dim.move === 'both' ? dim.move : undefined;
        return a && b && isPoint(dim.off) ? [[id, { a, b, off: dim.off, ...(move && { move }), ...(text && { text }), ...(round && { round: round as Dim['round'] }), ...(corner && { corner }) }]] : [];
      }),
    );
    this.guides = new Map(pairs(guides).flatMap(([id, guide]) => (isPoint(guide.p) ? [[id, { p: guide.p, ...(isPoint(guide.d) && { d: guide.d }) }]] : [])));
  }

  // ---- history

  private defText(def: Def): string {
    const kept = this.texts.get(def);
    if (kept?.rev === def.rev) return kept.text;
    const text = JSON.stringify(snapJSON(def));
    if (def instanceof MeshDef) this.meshes.set(def.mesh.uid, def.mesh);
    this.texts.set(def, { rev: def.rev, text });
    return text;
  }

  snap(): Snap {
    return { head: this.headText(), parts: [...this.defs.values()].map((def) => [def.id, this.defText(def)]) };
  }

  restore({ head, parts }: Snap): void {
    this.defs = new Map(
      parts.map(([id, text]) => {
        const now = this.defs.get(id);
        if (now && this.texts.get(now)?.rev === now.rev && this.texts.get(now)?.text === text) return [id, now];
        return [id, this.fromText(text)];
      }),
    );
    this.readHead(JSON.parse(head));
    this.version++;
  }

  private fromText(text: string): Def {
    const stored = JSON.parse(text) as StoredDef;
    const def = stored.mesh && 'ref' in stored.mesh ? this.meshAt(stored, stored.mesh) : defFrom(stored);
    this.texts.set(def, { rev: def.rev, text });
    return def;
  }

  private meshAt({ id, name, stands, mods, lattice }: StoredDef, { ref, v }: MeshRef): MeshDef {
    const mesh = this.meshes.get(ref);
    try {
      if (!mesh) throw new MeshError('gone');
      mesh.goto(v);
    } catch (error) {
      throw new Refusal(error instanceof MeshError && error.code === 'busy' ? 'm3d.mesh.busy' : 'm3d.mesh.history_lost');
    }
    return standing(new MeshDef(id, name, mesh, { mods: modsOf(mods), lattice: latticeOf(lattice, mesh) }), stands);
  }

  /// One undo step. `scope` names the definitions that `work` edits; without it, it may edit any. A refusal leaves the
  /// document as it was.
  change<T>(label: string, work: (model: Model) => T, scope?: readonly string[]): T {
    this.abort(); // what nobody finished
    const before = this.snap();
    const locked = lockState(this);
    const touched = () => {
      for (const def of this.defs.values()) if (!scope || scope.includes(def.id)) def.rev++;
    };
    try {
      const result = work(this);
      keepLocked(this, locked);
      touched();
      this.push(label, before);
      return result;
    } catch (error) {
      touched();
      this.restore(before);
      throw error;
    }
  }

  /// Shows the model otherwise, which is no step. It stays so when steps are undone that were made before.
  look(vis: Visibility): void {
    this.abort();
    applyVis(this, vis);
    this.looked = true;
    this.version++;
    this.dirty = true;
  }

  /// Goes to one side of a step from the other. Of what is shown, only what the step itself changed follows.
  private travel(from: Snap, to: Snap): void {
    if (!this.looked) return this.restore(to);
    const [now, shown] = [this.snap(), captureVis(this)];
    try {
      this.restore(from);
      const before = captureVis(this);
      this.restore(to);
      applyVis(this, movedVis(shown, before, captureVis(this)));
    } catch (error) {
      this.restore(now);
      throw error;
    }
  }

  /// Takes away a group that nothing is left in, when it is closed. That belongs to the newest step.
  dropEmpty(def: Def): void {
    if (def === this.root || def instanceof MeshDef || def.verts.size || def.insts.size || this.previewing) return;
    for (const holder of this.defs.values()) {
      for (const [id, inst] of holder.insts) {
        if (inst.def !== def.id) continue;
        holder.insts.delete(id);
        holder.rev++;
      }
    }
    this.purge();
    const { lastStep } = this;
    if (lastStep) lastStep.a = this.snap();
    this.version++;
  }

  /// Makes a step of what changed since a copy was taken. False when nothing did.
  push(label: string, before: Snap): boolean {
    settleDims(this);
    const after = this.snap();
    this.version++;
    if (sameSnap(before, after)) return false;
    this.undoStack.push({ label, b: before, a: after });
    if (this.undoStack.length > MAX_UNDO) this.undoStack.shift();
    this.redoStack = [];
    this.dirty = true;
    gcMeshes(this);
    return true;
  }

  get previewing(): boolean {
    return this.open !== null;
  }

  begin(): void {
    if (this.open) this.abort();
    this.open = { ids: new Set(this.defs.keys()), start: new Map(), head: this.headText(), nextId: this.nextId, locked: lockState(this) };
  }

  /// Shows an edit from the preview's start. Gives nothing when it can't be made, and throws what the person should know.
  preview<T>(work: (model: Model) => T, scope: readonly string[]): T | undefined {
    this.revert(scope);
    try {
      const result = work(this);
      keepLocked(this, this.open!.locked);
      for (const id of scope) this.defs.get(id)!.rev++;
      return result;
    } catch (error) {
      this.revert(scope);
      if (error instanceof Refusal && error.key === 'm3d.folder.locked') throw error;
      return undefined;
    } finally {
      this.version++;
    }
  }

  private revert(scope: readonly string[] = []): void {
    const { open } = this;
    if (!open) throw new Error('There is no open preview.');
    for (const id of [...this.defs.keys()]) if (!open.ids.has(id)) this.defs.delete(id);
    for (const id of scope) if (open.ids.has(id) && !open.start.has(id)) open.start.set(id, this.defText(this.defs.get(id)!));
    for (const [id, text] of open.start) this.defs.set(id, this.fromText(text));
    this.readHead(JSON.parse(open.head));
  }

  /// Makes the shown edit a step. Gives it, or null when nothing changed.
  commit(label: string): Step | null {
    const { open } = this;
    if (!open) return null;
    const parts = [...open.ids].map((id): [string, string] => [id, open.start.get(id) ?? this.defText(this.defs.get(id)!)]);
    this.open = null;
    return this.push(label, { head: open.head, parts }) ? this.lastStep : null;
  }

  abort(): void {
    if (!this.open) return;
    this.revert();
    this.open = null;
    this.version++;
  }

  get lastStep(): Step | null {
    return this.undoStack.at(-1) ?? null;
  }

  /// Does the newest step again, from its own start.
  amendLast(step: Step | null, work: (model: Model) => unknown, scope: readonly string[]): boolean {
    if (!step || step !== this.lastStep || this.open) return false;
    const before = this.snap();
    this.travel(step.a, step.b);
    const locked = lockState(this);
    try {
      work(this);
      keepLocked(this, locked);
      for (const id of scope) this.defs.get(id)!.rev++;
    } catch {
      for (const id of scope) this.defs.get(id)!.rev++;
      this.restore(before);
      return false;
    }
    settleDims(this);
    step.a = this.snap();
    this.redoStack = [];
    this.dirty = true;
    this.version++;
    return true;
  }

  /// Makes one step of the newest two, for a value that is set again and again. Null when that is back where it was.
  joinLast(): Step | null {
    const [first, last] = this.undoStack.splice(-2);
    if (!last) throw new Error('There are no two steps to join.');
    if (sameSnap(first.b, last.a)) return null;
    const joined = { ...first, a: last.a };
    this.undoStack.push(joined);
    return joined;
  }

  get canUndo(): boolean {
    return this.undoStack.length > 0;
  }
  get canRedo(): boolean {
    return this.redoStack.length > 0;
  }
  undo(): Step | null {
    return this.step(this.undoStack, this.redoStack, 'b');
  }
  redo(): Step | null {
    return this.step(this.redoStack, this.undoStack, 'a');
  }
  private step(from: Step[], to: Step[], side: 'a' | 'b'): Step | null {
    this.abort();
    const step = from.at(-1);
    if (!step) return null;
    this.travel(step[side === 'a' ? 'b' : 'a'], step[side]);
    from.pop();
    to.push(step);
    this.dirty = true;
    return step;
  }
}

export const cornersOf = ({ min, max }: { min: Vec3; max: Vec3 }): Vec3[] => Array.from({ length: 8 }, (_, i) => [(i & 1 ? max : min)[0], (i & 2 ? max : min)[1], (i & 4 ? max : min)[2]]);

const sameSnap = (a: Snap, b: Snap): boolean => a.head === b.head && a.parts.length === b.parts.length && a.parts.every(([id, text], i) => b.parts[i][0] === id && b.parts[i][1] === text);

const MOST_SHOWN = 10_000_000;

/// A definition that is placed somewhere within itself would never end, and neither would thirty that are each placed
/// twice within the next.
export function refuseEndless(defs: ReadonlyMap<string, Def>): void {
  const shown = new Map<string, number>(); // definitions to be seen in one, 0 while they are counted
  const visit = (id: string, depth: number): number => {
    const known = shown.get(id);
    if (known) return known;
    if (known === 0 || depth > 1000) throw new Refusal('m3d.model.damaged');
    shown.set(id, 0);
    let count = 1;
    for (const { def } of defs.get(id)?.insts.values() ?? []) count += visit(def, depth + 1);
    if (count > MOST_SHOWN) throw new Refusal('m3d.model.damaged');
    shown.set(id, count);
    return count;
  };
  for (const id of defs.keys()) visit(id, 0);
}

export { applyDir, isColor, type Section, type SectionBox };
