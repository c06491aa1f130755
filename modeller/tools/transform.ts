/// Move, rotate and scale. They work on the selection, or on what is under the pointer when nothing is selected. With
/// Ctrl they leave the original and make a copy; "3x" or "/3" typed after that makes a row of copies.

import { t } from '../../shell/texts/i18n';
import type { Def } from '../geometry/def';
import { copySel, faceWithEdges, type Item, selVerts, signature, transformSel } from '../geometry/selection';
import { add, apply, cross, distance, dot, EPS, invert, length, type Matrix, mmul, rotation, scale, scaling, sub, translation, unit, type Vec3 } from '../geometry/vec';
import type { TypedValue } from '../units/typed-value';
import { basePlane, rayAt, type Snap } from '../view/infer';
import { Collider, cornersOf } from '../view/collide';
import { isSamePath, isWithin, type PickScene, type Placed, rayPlane } from '../view/scene';
import { sidesOf } from './controller';
import { ClickTool } from './draw';
import { standHere } from './place';
import type { CopyMade, Pointer, ToolDesk } from './tool';

/**
 * A gesture begins when a click or startAt fixes its starting point and start() opens an edit in
 * the model. Pointer moves are then turned into a matrix for preview(), and the subclass's
 * finish() ends either in commit() or, when nothing changed, in cancel() followed by leave().
 * Typed values take the same road through the subclass's apply or grow step and finish(). A
 * committed copy is left in the desk's lastCopy, from which copyRow() can later make a row. The
 * base class resets busy, scene and copy, while subclasses clear their own points.
 */
abstract class TransformTool extends ClickTool {
  /**
   * Set by start() and cleared by leave() and cancel(), so it tells whether an edit is open. The
   * busy flag can't tell that, as rotating and scaling set it a click earlier.
   */
  protected scene: PickScene | null = null;
  protected copy = false;
  /**
   * What the latest preview left in the definition. After a copy, commit() makes it the new
   * selection.
   */
  protected result: Item[] = [];

  /// What can be moved of the selection.
  protected movable(): Item[] {
    return this.h.sel.filter(({ t: kind }) => kind === 'e' || kind === 'f' || kind === 'i');
  }

  /// Selects what is under the pointer when nothing is selected.
  protected ensure(at: Pointer): boolean {
    // An existing selection wins, and the pointer isn't asked at all.
    if (this.movable().length) return true;
    const item = this.T.pickAt(at);
    if (!item || !'efi'.includes(item.t)) {
      this.h.print(t('m3d.tool.select_something_to_move_first_or'));
      return false;
    }
    // A face brings its edges into the selection.
    this.h.setSel(item.t === 'f' ? faceWithEdges(this.T.ctx().def, item.id) : [item]);
    return true;
  }

  /**
   * Opens the edit that preview() works in. It has to be closed again, by commit() or by the abort
   * in cancel().
   */
  protected start(): void {
    this.scene = this.h.scene();
    this.h.model.begin();
    this.busy = true;
  }

  /// What travels along is nothing to snap to.
  protected skip(): (placed: Placed, kind: 'e' | 'f', id: number) => boolean {
    const { def } = this.T.ctx();
    const { path } = this.h;
    const items = this.movable();
    // The ids are gathered when skip() is called, so the returned test reflects the selection of
    // that moment.
    const of = (kind: Item['t']) => new Set(items.filter((item) => item.t === kind).map(({ id }) => id));
    const [edges, faces, placements] = [of('e'), of('f'), of('i')];
    // The sides of a moving face travel with it even if they weren't selected themselves.
    for (const face of faces) for (const edge of sidesOf(def, face)) edges.add(edge);
    return (placed, kind, id) => {
      // A copy leaves the original where it is, so that may be snapped to. The flag is read at
      // each call because Ctrl can flip it in the middle of a gesture.
      if (this.copy) return false;
      if (isSamePath(placed.path, path)) return (kind === 'e' ? edges : faces).has(id);
      // The entry at path.length is the placement directly inside the open group. If that one
      // moves, whatever lies deeper in it moves too.
      return isWithin(placed.path, path) && placements.has(placed.path[path.length]);
    };
  }

  protected preview(m: Matrix): void {
    const { def } = this.T.ctx();
    const items = this.movable();
    const { copy } = this;
    // The definition is looked up by id in the model that the callback receives. When the preview
    // yields nothing, the result before it stays.
    this.result = this.h.model.preview((model) => transformed(model.def(def.id)!, items, [m], copy), [def.id]) ?? this.result;
    this.h.changed();
  }

  /**
   * Closes the edit as one undo step. For a copy it also stores the sources and the numbers in
   * `made`, from which a row can be worked out; without a copy it forgets the earlier one, so "3x"
   * can't reach back past a plain move.
   */
  protected commit(label: string, made: Omit<CopyMade, 'src' | 'sel' | 'made'>): void {
    // Read before setSel() below, since movable() looks at the selection and would then give the
    // copies instead of the originals.
    const src = this.movable();
    this.remember(this.h.model.commit(this.copy ? t('m3d.undo.copy') : label));
    if (this.copy) {
      this.h.setSel(this.result);
      this.T.lastCopy = { ...made, src, sel: signature(this.result), made: this.made };
      this.h.print(t('m3d.tool.copied_type_3x_for_more_copies'));
    } else this.T.lastCopy = null;
    // Comes last because leave() resets the copy flag that is tested above.
    this.leave();
  }

  /**
   * Puts the tool back to idle and drops the axis lock. A modal run hands over to the select tool,
   * otherwise this tool stays ready for another go.
   */
  protected leave(): void {
    [this.busy, this.scene, this.copy, this.T.lock] = [false, null, false, null];
    this.h.overlay(null);
    this.h.changed();
    if (this.modal) this.T.set('select');
    else this.refresh();
  }

  override cancel(): void {
    // Aborts only when start() has run. A rotation with just its centre chosen is busy but has no
    // edit to abort.
    if (this.busy && this.scene) this.h.model.abort();
    [this.busy, this.scene, this.copy] = [false, null, false];
    this.h.vcb(this.vcbLabel, '');
  }

  /**
   * Ctrl works as a toggle on key down, so it needn't be held. Outside a gesture the key is left
   * to others.
   */
  override key(key: string, down: boolean): boolean {
    if (key !== 'Control' || !down || !this.busy) return false;
    this.copy = !this.copy;
    this.relock();
    this.refresh();
    return true;
  }

  protected row(value: TypedValue): boolean {
    return copyRow(this.T, value);
  }
}

/// The copy just made, as a row: "3x" goes on from it, "/3" fills the way to it. False when there is none.
export function copyRow(desk: ToolDesk, value: TypedValue): boolean {
  const { lastCopy, host } = desk;
  // The sources are ids in the group where the copy was made, so a row is refused once another
  // group is open.
  if (!lastCopy?.made || (value.kind !== 'array' && value.kind !== 'divide') || lastCopy.made.path !== host.path.join()) return false;
  // With a copy 300 away, "3x" puts copies at 300, 600 and 900, while "/3" puts them at 100, 200
  // and 300.
  const part = value.kind === 'divide' ? 1 / value.n : 1;
  const { def, inv } = desk.ctx();
  // The stored way, centre and axis are in the world, so they are brought into the open group's
  // axes before the matrix is made.
  const step = (i: number): Matrix => {
    if (lastCopy.delta) return translation(scale(desk.localDir(lastCopy.delta), i * part));
    const { c, n, a } = lastCopy.rot!;
    // A copy turned by 30° gives 30°, 60° and 90° for "3x", and 10°, 20° and 30° for "/3".
    return rotation(unit(desk.localDir(n)), a * i * part, apply(inv, c));
  };
  const steps = Array.from({ length: value.n }, (_, i) => step(i + 1));
  let made: Item[] = [];
  // The copy's own step is redone from the sources. The list of steps already holds the place of
  // that first copy for "3x", so adding to it would put two in one spot.
  const done = host.model.amendLast(lastCopy.made.step, (model) => (made = transformed(model.def(def.id)!, lastCopy.src, steps, true)), [def.id]);
  host.changed();
  // On failure the selection and lastCopy stay as they were.
  if (!done) return false;
  host.setSel(made);
  // Delta, angle and sources stay those of the first copy, so typing "5x" after "3x" counts from
  // the same distance again.
  desk.lastCopy = { ...lastCopy, sel: signature(made) };
  return true;
}

/// The items under a matrix, or a copy of them under each.
function transformed(def: Def, items: Item[], steps: readonly Matrix[], copy: boolean): Item[] {
  return steps.flatMap((m) => {
    // Faces bring their edges, and two neighbouring faces bring the shared edge twice. Duplicates
    // are dropped by kind and id, or that edge would be copied twice.
    const moved = copy ? copySel(def, items.flatMap((item) => (item.t === 'f' ? faceWithEdges(def, item.id) : [item])).filter((item, i, all) => all.findIndex((other) => other.t === item.t && other.id === item.id) === i)) : items;
    transformSel(def, moved, m);
    // Items whose ids are no longer in the definition after the transform are left out, so the
    // selection doesn't name what is gone.
    return moved.filter(({ t: kind, id }) => (kind === 'e' ? def.edges : kind === 'f' ? def.faces : def.insts).has(id));
  });
}

/**
 * The first click sets p0 and the second finishes. The delta outlives the gesture on purpose of
 * value(), which can repeat the finished move with another length.
 */
export class MoveTool extends TransformTool {
  override vcbLabel = t('m3d.vcb.distance');
  /**
   * Start of the move in the world; null while no move is under way.
   */
  private p0: Vec3 | null = null;
  private delta: Vec3 = [0, 0, 0];
  /**
   * Built on first need and kept for one gesture; the next first click drops it.
   */
  private against: Collider | null = null;
  private note = ''; // what stopped it
  private standing: { def: Def; back: Matrix } | null = null; // a lone component that stands on faces
  override get hint(): string {
    return t(this.p0 ? (this.copy ? 'm3d.tool.move_end_copy' : 'm3d.tool.move_end') : 'm3d.tool.move_start');
  }

  override move(at: Pointer): void {
    this.at = at;
    if (!this.p0) {
      // Only with nothing selected is the item under the pointer lit up, as that is when a click
      // would take it.
      const item = this.movable().length ? null : this.T.pickAt(at);
      return this.show(this.T.snap(at), { hover: item ? [item] : [] });
    }
    const snap = this.T.snap(at, { scene: this.scene!, from: this.p0, skip: this.skip() });
    // With an axis lock the component isn't stood on faces, so the plain way applies.
    const stand = this.standing && !this.T.lock && standHere(this.T, this.standing.def, snap);
    // Multiplying by `back` cancels the placement that the component has now, so that what is left
    // is the place found by standHere().
    this.apply(sub(snap.p, this.p0), stand ? mmul(stand, this.standing!.back) : null);
    this.show(snap, { tip: this.fmt(length(this.delta)), note: this.note, ...(!snap.lines?.length && { shapes: [{ points: [this.p0, snap.p], kind: 'plane' }] }) });
  }

  /**
   * Takes a way in the world and previews it. The collider may shorten it, so this.delta can
   * differ from what was asked; copies and components being stood on a face aren't clamped.
   */
  private apply(asked: Vec3, stood: Matrix | null = null): void {
    const { delta, by } = this.T.collide && !this.copy && !stood ? this.collider().clamp(asked) : { delta: asked, by: undefined };
    this.note = this.stoppedBy(by);
    this.delta = delta;
    this.preview(stood ?? translation(this.T.localDir(delta)));
    this.h.vcb(this.vcbLabel, this.fmt(length(delta)));
  }

  protected override pickPoint(at: Pointer): void {
    if (this.p0) {
      // Brings the preview to the click itself, which may lie elsewhere than the last pointer
      // move.
      this.move(at);
      return this.finish();
    }
    if (!this.ensure(at)) return;
    this.p0 = this.T.snap(at).p;
    // Ctrl or Alt held at the first click starts as a copy; Ctrl can still flip that later.
    this.copy = at.ctrl || at.alt;
    [this.delta, this.against] = [[0, 0, 0], null];
    const [item, ...others] = this.movable();
    // Only a single placement on its own can stand on faces; with anything else selected the whole
    // moves as it is.
    const inst = item.t === 'i' && !others.length ? this.T.ctx().def.insts.get(item.id) : undefined;
    const def = inst && this.h.model.def(inst.def);
    this.standing = def?.stands ? { def, back: invert(inst!.m) } : null;
    this.start();
    this.refresh();
  }

  override startAt(_c: Vec3, at: Pointer): boolean {
    this.pickPoint(at);
    // False when there was nothing to take hold of, as pickPoint() then leaves p0 empty.
    return !!this.p0;
  }

  /// What moves, against all that stands. What hangs on it stretches along.
  private collider(): Collider {
    if (this.against) return this.against;
    const { path } = this.h;
    const own = this.scene!.placed.find((placed) => isSamePath(placed.path, path));
    // Corners of the moving items in the open group. A neighbour that shares one changes shape
    // with them: when the top of a box moves, its side walls do.
    const corners = own ? selVerts(own.def, this.movable()) : new Set<number>();
    return (this.against = new Collider(this.scene!, this.skip(), (placed, kind, id) => placed === own && cornersOf(placed.def, kind, id).some((v) => corners.has(v))));
  }

  private finish(): void {
    // A move of no length makes no undo step. cancel() goes first because leave() clears the scene
    // by which it knows that there is an edit to abort.
    if (length(this.delta) <= EPS) {
      this.cancel();
      return this.leave();
    }
    this.p0 = null;
    this.commit(t('m3d.undo.move'), { delta: this.delta });
  }

  /**
   * During a move a length sets the distance and finishes. Afterwards a length redoes the move,
   * and other kinds of value are tried as a row of copies.
   */
  override value(value: TypedValue): boolean {
    if (this.p0) {
      if (value.kind !== 'len' || Math.abs(value.v) <= EPS) return false;
      // A negative length goes the opposite way.
      this.apply(scale(this.wayTo(this.delta), value.v));
      // The collider may have cut the typed length short, so the distance actually reached is
      // told.
      if (this.note) this.h.print(t('m3d.tool.stopped_at', { d: this.fmt(length(this.delta)), why: this.note }));
      this.finish();
      return true;
    }
    if (value.kind !== 'len') return this.row(value);
    // the same move with another length
    const way = unit(this.delta);
    // Without an earlier move there is no direction to repeat.
    if (!length(this.delta) || Math.abs(value.v) <= EPS) return false;
    const { lastCopy } = this.T;
    // After a copy the selection holds the copies, so the originals come from lastCopy.
    const items = lastCopy?.src ?? this.movable();
    const delta = scale(way, value.v);
    let made: Item[] = [];
    // The matrix carries the whole new distance, not the difference: after a move of 300, typing
    // 500 passes 500 along the same way. The stored delta changes only once this succeeds.
    if (!this.again((def) => (made = transformed(def, items, [translation(this.T.localDir(delta))], !!lastCopy)))) return false;
    this.delta = delta;
    if (lastCopy) {
      this.h.setSel(made);
      this.T.lastCopy = { ...lastCopy, delta, sel: signature(made) };
    }
    this.h.vcb(this.vcbLabel, this.fmt(Math.abs(value.v)));
    return true;
  }

  override cancel(): void {
    super.cancel();
    this.p0 = null;
  }
}

const TURN_STEP = Math.PI / 12; // angles that the pointer is drawn to

/**
 * Three steps in order: the centre with its axis, a reference direction, then the angle. The
 * model's edit opens only with the reference, since before that there is nothing to preview.
 */
export class RotateTool extends TransformTool {
  override vcbLabel = t('m3d.vcb.angle');
  private c: Vec3 | null = null;
  /**
   * Unit direction from the centre that counts as angle zero.
   */
  private ref: Vec3 | null = null;
  private n: Vec3 = [0, 0, 1];
  /**
   * In radians, signed about n.
   */
  private angle = 0;
  private first: Vec3 | null = null; // of the two points that an axis runs through
  override get hint(): string {
    const { rotAxis } = this.T;
    if (!this.c && rotAxis !== 'auto') return t(rotAxis === 'edge' ? 'm3d.tool.rotate_axis_edge' : 'm3d.tool.rotate_axis_two');
    return t(this.ref ? 'm3d.tool.click_to_set_the_angle_or' : this.c ? 'm3d.tool.click_a_point_to_start_the' : 'm3d.tool.click_the_centre_of_rotation_on');
  }

  /// The plane to turn in: an axis that is locked, the face under the pointer, or the ground.
  private axisAt(snap: Snap): Vec3 {
    return this.T.lock?.dir ?? snap.face?.n ?? basePlane(this.h.cam, this.T.axes(), snap.p).n;
  }

  /// The axis that a click chooses, once it does.
  private axisBy(snap: Snap): Vec3 | null {
    const { rotAxis } = this.T;
    if (rotAxis === 'auto') return this.axisAt(snap);
    if (rotAxis === 'edge') {
      if (!snap.edge) this.h.print(t('m3d.tool.rotate_axis_edge'));
      return snap.edge ? unit(sub(snap.edge.b, snap.edge.a)) : null;
    }
    const { first } = this;
    if (first && distance(first, snap.p) > EPS) return unit(sub(snap.p, first));
    this.first = snap.p;
    return null;
  }

  /// About the middle of the selection and the locked axis, from where the pointer is.
  override startAt(c: Vec3, at: Pointer): boolean {
    const { x, z } = this.T.axes();
    // Both are set before onPlane() runs, as it reads them.
    [this.c, this.n] = [c, this.T.lock?.dir ?? z];
    const way = sub(this.onPlane(at).p, c);
    // With the pointer on the centre there is no direction to take, so the x axis serves as zero.
    this.ref = length(way) > EPS ? unit(way) : x;
    this.angle = 0;
    this.start();
    return true;
  }

  private onPlane(at: Pointer): { snap: Snap; p: Vec3 } {
    const c = this.c!;
    const snap = this.T.snap(at, { scene: this.scene ?? this.h.scene(), skip: this.skip(), lock: null, plane: { p: c, n: this.n } });
    // Snaps to real geometry keep their own point, even off the plane. For other kinds the
    // pointer's ray is cut with the plane, and the snapped point is used if the ray misses it.
    const point = ['end', 'mid', 'center', 'edge', 'guidept', 'guide'].includes(snap.kind);
    const p = point ? snap.p : (rayPlane(rayAt(this.h.cam, at.x, at.y), c, this.n)?.p ?? snap.p);
    // Takes away the part along the axis. With the centre at the origin and n = [0, 0, 1], the
    // point [3, 4, 5] becomes [3, 4, 0].
    return { snap: point ? snap : { ...snap, p, kind: 'plane' }, p: sub(p, scale(this.n, dot(sub(p, c), this.n))) };
  }

  override move(at: Pointer): void {
    this.at = at;
    if (!this.c) {
      const snap = this.T.snap(at, { lock: null });
      if (this.T.rotAxis === 'edge') return this.show(snap, { shapes: snap.edge ? [{ points: [snap.edge.a, snap.edge.b] }] : [] });
      if (this.T.rotAxis === 'two') return this.show(snap, { shapes: this.first ? [{ points: [this.first, snap.p] }] : [] });
      return this.show(snap, { protractor: { p: snap.p, n: this.axisAt(snap) } });
    }
    const { snap, p } = this.onPlane(at);
    const way = sub(p, this.c);
    if (!this.ref) return this.show(snap, { protractor: { p: this.c, n: this.n, zero: length(way) > EPS ? unit(way) : undefined }, shapes: [{ points: [this.c, p], kind: 'plane' }] });
    // On the centre there is no angle, so the last one stays.
    if (length(way) <= EPS) return;
    // Signed angle from -180° to 180°; the length of `way` cancels out. With n along z, ref along
    // x and the pointer along y, atan2 gets a positive value and 0, which is 90°.
    let angle = Math.atan2(dot(cross(this.ref, way), this.n), dot(this.ref, way));
    const near = Math.round(angle / TURN_STEP) * TURN_STEP;
    // Steps are 15° and 0.035 is about 2°, so 44° becomes 45° while 42° stays. A snap to geometry
    // keeps its exact angle.
    if (snap.kind === 'plane' && Math.abs(angle - near) < 0.035) angle = near;
    this.apply(angle);
    this.show(snap, { protractor: { p: this.c, n: this.n, zero: this.ref }, shapes: [{ points: [this.c, p], kind: 'plane' }], tip: `${((angle * 180) / Math.PI).toFixed(1)}°` });
  }

  private apply(angle: number): void {
    this.angle = angle;
    // Axis and centre go into the group's axes; the axis is made a unit again after that change.
    this.preview(rotation(unit(this.T.localDir(this.n)), angle, this.T.local(this.c!)));
    this.h.vcb(this.vcbLabel, `${((angle * 180) / Math.PI).toFixed(1)}°`);
  }

  protected override pickPoint(at: Pointer): void {
    if (!this.c) {
      if (!this.ensure(at)) return;
      const snap = this.T.snap(at, { lock: null });
      const axis = this.axisBy(snap);
      // The axis still lacks an edge or its second point, so the tool waits for another click.
      if (!axis) return this.refresh();
      this.n = axis;
      // An axis through two points turns about the first of them.
      this.c = this.first ?? snap.p;
      this.first = null;
      // The locked direction is now held in n, and a lock left on would still steer later steps.
      this.T.lock = null;
      // Busy before start() has run: the scene is still null, so cancel() won't abort an edit that
      // was never begun.
      this.busy = true;
      return this.refresh();
    }
    if (!this.ref) {
      const way = sub(this.onPlane(at).p, this.c);
      // A click on the centre gives no direction and is ignored.
      if (length(way) <= EPS) return;
      this.ref = unit(way);
      this.copy = at.ctrl || at.alt;
      this.angle = 0;
      this.start();
      return this.refresh();
    }
    this.move(at);
    this.finish();
  }

  /**
   * The numbers for lastCopy are gathered before the points are cleared, and an angle of
   * practically nothing aborts instead of leaving an undo step.
   */
  private finish(): void {
    const made = { rot: { c: this.c!, n: this.n, a: this.angle } };
    const turned = Math.abs(this.angle) > 1e-9;
    if (!turned) this.cancel();
    [this.c, this.ref] = [null, null];
    if (turned) this.commit(t('m3d.undo.rotate'), made);
    else this.leave();
  }

  /**
   * The typed angle follows the side that the pointer has begun on: at -20°, typing 30 gives -30°
   * and typing -30 gives 30°. Between centre and reference nothing is accepted.
   */
  override value(value: TypedValue): boolean {
    if (!this.ref) return !this.c && this.row(value);
    // A bare number may arrive as a length with its plain number in `num`; one typed with a unit
    // has none and is refused.
    const degrees = value.kind === 'num' ? value.v : value.kind === 'len' ? value.num : undefined;
    if (degrees === undefined) return false;
    // against the clock for who looks at the front; a turn that was begun goes on its way
    this.apply((degrees * Math.PI * (Math.sign(this.angle) || 1)) / 180);
    this.finish();
    return true;
  }

  override cancel(): void {
    super.cancel();
    [this.c, this.ref, this.first] = [null, null, null];
  }
}

/**
 * Works in two ways. A grip stretches the box away from its anchor along the axes in its mask; a
 * base point, set by Ctrl and click or by startAt(), grows everything evenly by the ratio of two
 * distances. finish() serves both.
 */
export class ScaleTool extends TransformTool {
  override gripped = true;
  override vcbLabel = t('m3d.vcb.scale');
  private grip: { mask: [boolean, boolean, boolean]; p: Vec3; anchor: Vec3 } | null = null; // in the world; the anchor stays put
  private factors: [number, number, number] = [1, 1, 1];
  private base: Vec3 | null = null; // stays put while all grows about it
  private ref: Vec3 | null = null; // where the pointer means the size that it has
  override get hint(): string {
    if (this.base) return t(this.ref ? 'm3d.tool.scale_set' : 'm3d.tool.click_a_reference_point_its_distance');
    return t(this.grip ? 'm3d.tool.move_to_resize_click_to_finish' : this.movable().length ? 'm3d.tool.drag_or_click_a_grip_on' : 'm3d.tool.scale_start');
  }

  /// The selection's box in the group's axes.
  private box(): { min: Vec3; max: Vec3 } | null {
    const { def } = this.T.ctx();
    const points: Vec3[] = [];
    for (const { t: kind, id } of this.movable()) {
      const edge = kind === 'e' && def.edges.get(id);
      if (edge) points.push(def.verts.get(edge.a)!, def.verts.get(edge.b)!);
      if (kind === 'f') for (const v of def.faces.get(id)?.loops.flat() ?? []) points.push(def.verts.get(v)!);
      const inst = kind === 'i' && def.insts.get(id);
      const own = inst && this.h.model.def(inst.def);
      const box = own && this.h.model.bbox(own, inst.m);
      if (box) points.push(box.min, box.max);
    }
    if (!points.length) return null;
    const at = (pick: (...values: number[]) => number) => [0, 1, 2].map((i) => points.reduce((found, p) => pick(found, p[i]), points[0][i])) as unknown as Vec3;
    return { min: at(Math.min), max: at(Math.max) };
  }

  /**
   * A solid box gets 26 grips: 27 sign combinations less the middle. One that is flat in z keeps
   * only those with sz = 0, which leaves 8.
   */
  private grips(): { mask: [boolean, boolean, boolean]; p: Vec3; anchor: Vec3 }[] {
    const box = this.box();
    if (!box) return [];
    const { m } = this.T.ctx();
    const flat = box.min.map((value, i) => box.max[i] - value <= EPS);
    const found = [];
    for (const sx of [-1, 0, 1]) {
      for (const sy of [-1, 0, 1]) {
        for (const sz of [-1, 0, 1]) {
          const signs = [sx, sy, sz];
          // a grip in the middle of nothing, or on the side that a flat thing hasn't
          if (!signs.some(Boolean) || signs.some((sign, i) => sign && flat[i])) continue;
          // k = 1 is the grip and k = -1 the opposite side. From 0 to 100 with sign 1 these are
          // 100 and 0; with sign 0 both are 50.
          const at = (k: number) => signs.map((sign, i) => (box.min[i] + box.max[i]) / 2 + (k * sign * (box.max[i] - box.min[i])) / 2) as unknown as Vec3;
          // Axes with sign 0 are masked out, so a corner scales three axes, an edge two and a side
          // one.
          found.push({ mask: signs.map(Boolean) as [boolean, boolean, boolean], p: apply(m, at(1)), anchor: apply(m, at(-1)) });
        }
      }
    }
    return found;
  }

  private near(at: Pointer): { mask: [boolean, boolean, boolean]; p: Vec3; anchor: Vec3 } | null {
    const away = (p: Vec3) => {
      const on = this.h.cam.project(p);
      // A grip that can't be projected is infinitely far, so it never counts as near.
      return on ? Math.hypot(on[0] - at.x, on[1] - at.y) : Infinity;
    };
    const grips = this.grips();
    const best = grips.sort((a, b) => away(a.p) - away(b.p))[0];
    // Reach is 14 in the pointer's own units; without any grips `best` is undefined and the answer
    // is null.
    return best && away(best.p) < 14 ? best : null;
  }

  override move(at: Pointer): void {
    this.at = at;
    const { grip, base, ref } = this;
    if (base) {
      // Snapping is on the plane through the base that faces the viewer. Before start() there is
      // no kept scene, so a current one is fetched.
      const snap = this.T.snap(at, { scene: this.scene ?? this.h.scene(), lock: null, plane: { p: base, n: this.h.cam.axes().z }, skip: this.skip() });
      // With the reference 50 from the base and the pointer at 75, the factor is 1.5.
      const f = ref ? distance(snap.p, base) / distance(ref, base) : 1;
      if (ref && f > 1e-4) this.grow(f);
      return this.h.overlay({ snap, shapes: [{ points: [base, snap.p], kind: 'plane' }], tip: ref ? `× ${short(f)}` : '' });
    }
    if (!grip) {
      const near = this.near(at);
      const item = this.movable().length ? null : this.T.pickAt(at);
      const marks = this.grips().map(({ p }) => ({ points: [p], kind: near && distance(near.p, p) < 1e-9 ? 'grip-hot' : 'grip' }));
      return this.h.overlay({ shapes: marks, hover: item ? [item] : [], ...(near && { lines: [{ a: near.p, b: near.anchor, kind: 'plane' }] }) });
    }
    const way = sub(grip.p, grip.anchor);
    const whole = length(way);
    const snap = this.T.snap(at, { scene: this.scene!, from: grip.anchor, lock: { kind: 'plane', dir: unit(way) }, skip: this.skip() });
    // Only the part along the line from anchor to grip counts. With a grip 100 from its anchor,
    // 150 gives 1.5, and 50 beyond the anchor gives -0.5, which mirrors.
    const f = dot(sub(snap.p, grip.anchor), unit(way)) / whole;
    // A factor near zero would flatten the selection, so the last preview stays.
    if (Math.abs(f) < 1e-4) return;
    this.apply(grip.mask.map((on) => (on ? f : 1)) as [number, number, number]);
    this.h.overlay({ snap: ['end', 'mid', 'edge', 'center'].includes(snap.kind) ? snap : null, lines: [{ a: grip.anchor, b: snap.p, kind: 'plane' }], tip: `× ${short(f)}` });
  }

  private grow(f: number): void {
    this.factors = [f, f, f];
    this.preview(scaling(f, this.T.local(this.base!)));
    this.h.vcb(this.vcbLabel, short(f));
  }

  /// About the middle of the selection, from where the pointer is.
  override startAt(c: Vec3, at: Pointer): boolean {
    this.base = c;
    const { cam } = this.h;
    const on = rayPlane(cam.ray(at.x, at.y), c, cam.axes().z)?.p ?? c;
    // The reference must not lie on the centre, as its distance is divided by. A pointer right on
    // it is replaced by a point a little way along x.
    this.ref = distance(on, c) > EPS ? on : add(c, this.T.axes().x, 60 * cam.pixelSize(c));
    this.start();
    return true;
  }

  private apply(factors: [number, number, number]): void {
    this.factors = factors;
    this.preview(scaling(factors, this.T.local(this.grip!.anchor)));
    const own = factors.filter((_, i) => this.grip!.mask[i]);
    // One number if the gripped axes share a factor, such as "2" for a side grip; differing ones
    // on a corner show as "2; 1; 0.5".
    this.h.vcb(this.vcbLabel, new Set(own).size === 1 ? short(own[0]) : factors.map(short).join('; '));
  }

  protected override pickPoint(at: Pointer): void {
    if (this.grip) {
      this.move(at);
      return this.finish();
    }
    if (this.base) {
      const { p } = this.T.snap(at, { lock: null, plane: { p: this.base, n: this.h.cam.axes().z } });
      if (this.ref) {
        this.move(at);
        return this.finish();
      }
      if (distance(p, this.base) <= EPS) return;
      this.ref = p;
      this.start();
      return this.refresh();
    }
    // Ctrl passes over the grips, so a base point can be set even where one lies.
    const grip = at.ctrl ? null : this.near(at);
    if (at.ctrl && this.movable().length) {
      this.base = this.T.snap(at, { lock: null }).p;
      this.busy = true;
      return this.refresh();
    }
    if (!grip) {
      // The selection is emptied first, because ensure() would otherwise keep it and not look
      // under the pointer.
      this.h.setSel([]);
      if (this.ensure(at)) this.refresh();
      return this.move(at);
    }
    this.grip = grip;
    this.factors = [1, 1, 1];
    this.start();
    this.refresh();
  }

  /**
   * Factors that are all 1 abort the edit. The abort comes before leave(), which clears the scene
   * that cancel() tests.
   */
  private finish(): void {
    const done = this.factors.some((f) => Math.abs(f - 1) > 1e-9);
    if (!done) this.cancel();
    [this.grip, this.base, this.ref] = [null, null, null];
    if (done) this.commit(t('m3d.undo.scale'), {});
    else this.leave();
  }

  /**
   * Reads one factor, or three parted by ";" when a grip is held. True means that the text was
   * dealt with, which includes a bad one: that is reported and the gesture goes on.
   */
  override rawValue(text: string): boolean {
    if (!this.grip && !this.ref) return false;
    const read = (part: string): number => {
      const value = this.T.read(part);
      // A length with a unit becomes NaN, which fails the test for above zero below.
      return value?.kind === 'num' ? value.v : value?.kind === 'len' ? (value.num ?? NaN) : NaN;
    };
    const parts = text.replace(/^\s*=/, '').split(';').map(read);
    if (!parts.every((f) => f > 0) || (parts.length !== 1 && (parts.length !== 3 || !this.grip))) {
      this.h.print(t('m3d.tool.type_a_factor_above_0_2'), 'bad');
      return true;
    }
    // One factor goes to the gripped axes only: "2" on an x side becomes [2, 1, 1].
    if (!this.grip) this.grow(parts[0]);
    else this.apply(parts.length === 3 ? (parts as [number, number, number]) : (this.grip.mask.map((on) => (on ? parts[0] : 1)) as [number, number, number]));
    this.finish();
    return true;
  }

  override cancel(): void {
    super.cancel();
    [this.grip, this.base, this.ref] = [null, null, null];
  }
}

/**
 * At most four decimals without trailing zeros: 1.5 gives "1.5", 2 gives "2".
 */
const short = (f: number): string => f.toFixed(4).replace(/\.?0+$/, '');
