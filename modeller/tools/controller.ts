/// The one way in which the page drives the tools: it hands over presses, moves, keys, typed values and Escape, and the
/// controller gives them to the tool in hand, with snapping, picking and the axis lock that all tools share.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { edgeBetween, type Def } from '../geometry/def';
import { type Item, selVerts } from '../geometry/selection';
import { add, apply, applyDir, distance, dot, mmul, scale, sub, unit, type Vec3 } from '../geometry/vec';
import type { Model } from '../model/model';
import { parseValue, type TypedValue } from '../units/typed-value';
import { lookupOf } from '../units/variables';
import { type Axes, infer, type Lock, rayAt, type Snap, type SnapKind, type SnapOptions } from '../view/infer';
import { sectionCorners } from '../view/overlay';
import { closest, isSamePath, isWithin, type PickScene } from '../view/scene';
import type { Context, CopyMade, Pointer, Tile, Tool, ToolDesk, ToolHost } from './tool';

/**
 * Keeps one tool in hand and stands between it and the host. `down`, `move` and `up` add the count
 * of clicks and whether the pointer was dragged, then call the tool through `safe`, which turns an
 * error into a message. In return tools use `snap` and `pickAt` to read the view and `step` to
 * change the model. The axis lock and the points to be in line with live here and end with each
 * change of tool, while settings such as the paint colour last.
 */
const TWICE = 450; // ms between the clicks of a double click
const DRAG = 5; // px that make a drag
const PICK = 7; // px beside an edge that still pick it
const LAMP = 10; // px around one
const TOUCH = { pick: 14, snap: 22 }; // px, for fingers
const REST = 350; // ms on a point that make it one to be in line with
const MOST_REFS = 3;

/// Beside everything.
const AWAY: Pointer = { x: -1e4, y: -1e4, time: 0, shift: false, ctrl: false, alt: false, dragging: false, count: 0, dragged: false };

/**
 * Handed to the constructor, so that this code needs no tool class by itself; `makeTool` has this
 * form.
 */
export type ToolMaker = (desk: ToolDesk, name: string) => Tool;

export class Tools implements ToolDesk {
  name = '';
  /**
   * Unset only until the constructor has called `set`, which therefore asks with `?.` before it
   * cancels the old one.
   */
  tool!: Tool;
  lock: Lock | null = null;
  /**
   * The edge last snapped to. ArrowDown locks parallel to it, and `snap` passes its direction on.
   */
  refEdge: { a: Vec3; b: Vec3 } | null = null;
  refs: Vec3[] = [];
  paintColor = '#c0392b';
  picture: Tile | null = null;
  bending: string | null = null;
  placing = '';
  fit = false;
  lamp: ToolDesk['lamp'] = 'spot';
  brush: ToolDesk['brush'] = { kind: 'pull', radius: 0, strength: 0.5 };
  sides = { circle: 24, polygon: 6, arc: 12 };
  lastCopy: CopyMade | null = null;
  collide = false;
  snapping = true;
  rotAxis: ToolDesk['rotAxis'] = 'auto';
  touch = false;
  /**
   * Null while nothing is pressed. `drop` clears it too, so the release that follows reaches no
   * tool.
   */
  private downAt: { x: number; y: number } | null = null;
  private lastDown: { x: number; y: number; time: number } | null = null;
  private clicks = 0;
  private over: Pointer | null = null; // where the pointer was last
  private resting: { p: Vec3; since: number } | null = null;

  constructor(
    readonly host: ToolHost,
    private readonly make: ToolMaker,
  ) {
    this.set('select');
  }

  set(name: string): Tool {
    // The old tool is cancelled while its lock still stands; the new one is made after the lock
    // and the points are cleared.
    this.tool?.cancel();
    [this.name, this.lock, this.refs, this.resting] = [name, null, [], null];
    this.tool = this.make(this, name);
    this.host.toolSet(name);
    this.idle();
    // A tool with grips shows them at once: a move far beside everything draws them with none
    // under the pointer.
    if (this.tool.gripped) this.safe(() => this.tool.move(AWAY));
    return this.tool;
  }

  /// Takes what is selected in hand at once, about its middle: it follows the pointer until the next click.
  grab(name: string): void {
    // Without a box around the selection, or before the pointer has been anywhere, nothing is
    // taken in hand.
    const box = this.selBox();
    const { over } = this;
    if (!box || !over) return;
    const tool = this.set(name);
    // When the tool can't start, or fails in doing so, select comes back. Keys held at this moment
    // don't count for the tool.
    if (!this.safe(() => tool.startAt(scale(add(box.min, box.max), 0.5), { ...over, ctrl: false, alt: false, shift: false }))) return void this.set('select');
    tool.modal = true;
    this.host.tip(tool.hint);
  }

  /// The box around the selection in the world.
  selBox(): { min: Vec3; max: Vec3 } | null {
    const { def, m } = this.ctx();
    const { model, sel } = this.host;
    const points: Vec3[] = [...selVerts(def, sel)].map((v) => apply(m, def.verts.get(v)!));
    for (const { t: kind, id } of sel) {
      const inst = kind === 'i' ? def.insts.get(id) : undefined;
      const own = inst && model.def(inst.def);
      // The placement's matrix goes in first, so that the box comes out in the world and its two
      // corners can join the other points.
      const box = own && model.bbox(own, mmul(m, inst.m));
      if (box) points.push(box.min, box.max);
      const guide = kind === 'g' ? model.guides.get(id) : undefined;
      if (guide) points.push(guide.p);
    }
    if (!points.length) return null;
    const end = (pick: (...values: number[]) => number) => [0, 1, 2].map((i) => points.reduce((found, p) => pick(found, p[i]), points[0][i])) as unknown as Vec3;
    return { min: end(Math.min), max: end(Math.max) };
  }

  private idle(): void {
    this.host.overlay(null);
    this.host.vcb(this.tool.vcbLabel, '');
    this.host.tip(this.tool.hint);
  }

  // ---- events

  down(at: Omit<Pointer, 'count' | 'dragged' | 'dragging'>): void {
    const before = this.lastDown;
    // Measured from the press before, not from the first, so a third quick press counts as 3.
    const again = before && at.time - before.time < TWICE && Math.hypot(at.x - before.x, at.y - before.y) < DRAG;
    this.clicks = again ? this.clicks + 1 : 1;
    this.lastDown = { x: at.x, y: at.y, time: at.time };
    this.downAt = { x: at.x, y: at.y };
    this.safe(() => this.tool.down({ ...at, count: this.clicks, dragged: false, dragging: true }));
  }

  move(at: Omit<Pointer, 'count' | 'dragged'>): void {
    const from = this.downAt;
    // Goes by where the pointer is now, not by how far it has been: back within 5 px of the press
    // it is no drag any more.
    const dragged = !!from && Math.hypot(at.x - from.x, at.y - from.y) >= DRAG;
    this.over = { ...at, count: this.clicks, dragged };
    this.safe(() => this.tool.move(this.over!));
  }

  up(at: Omit<Pointer, 'count' | 'dragged' | 'dragging'>): void {
    const from = this.downAt;
    if (!from) return;
    this.downAt = null;
    const dragged = Math.hypot(at.x - from.x, at.y - from.y) >= DRAG;
    this.safe(() => this.tool.up({ ...at, count: this.clicks, dragged, dragging: false }));
  }

  key(key: string, down = true): boolean {
    const { tool } = this;
    if (down && tool.lockable) {
      const axes = this.axes();
      const ref = this.refEdge;
      const asked: Record<string, Lock | undefined> = {
        ArrowRight: { kind: 'axis-x', dir: axes.x },
        ArrowLeft: { kind: 'axis-y', dir: axes.y },
        ArrowUp: { kind: 'axis-z', dir: axes.z },
        ArrowDown: ref ? { kind: 'parallel', dir: unit(sub(ref.b, ref.a)) } : undefined,
      };
      const lock = asked[key];
      if (lock) {
        // The same arrow again lets go, and another one replaces the lock. ArrowDown without a
        // reference edge goes on to the tool.
        this.lock = this.lock?.kind === lock.kind ? null : lock;
        tool.relock();
        return true;
      }
      // Shift holds the direction in which the tool is drawing already, and leaves a lock set by
      // an arrow alone.
      if (key === 'Shift' && !this.lock && tool.lastDir && tool.busy) {
        this.lock = { kind: tool.lastKind, dir: tool.lastDir, shift: true };
        tool.relock();
        return true;
      }
    }
    // Only a lock made by Shift ends when the key is let go; those of the arrows stay.
    if (!down && key === 'Shift' && this.lock?.shift) {
      this.lock = null;
      tool.relock();
      return true;
    }
    return this.safe(() => tool.key(key, down)) ?? false;
  }

  /// A text typed into the value box. True when something took it.
  value(text: string): boolean {
    const typed = text.trim();
    try {
      // The tool sees the bare text first, for forms that `parseValue` would not read. After that
      // only an explicit false from `value` means that it was not taken.
      if (this.tool.rawValue(typed)) return true;
      const value = this.read(typed);
      if (value && value.kind !== 'error' && this.tool.value(value, typed) !== false) return true;
      this.host.print(!value ? t('m3d.tool.type_a_length') : value.kind === 'error' ? value.message : t('m3d.tool.no_value_here'), 'bad');
    } catch (error) {
      this.failed(error);
    }
    return false;
  }

  read(text: string): TypedValue | null {
    const { model, units } = this.host;
    return parseValue(text, units, lookupOf(model.variables, units));
  }

  escape(): boolean {
    const { tool } = this;
    // Escape goes back in stages: a step of the tool's own, then the lock, then all that is under
    // way. With an idle tool the lock goes too, but the answer is false.
    if (this.safe(() => tool.escapeStep())) return true;
    if (this.lock) {
      this.lock = null;
      tool.relock();
      if (tool.busy) return true;
    }
    if (!tool.busy) return false;
    tool.cancel();
    if (tool.modal) this.set('select');
    this.idle();
    this.host.changed();
    return true;
  }

  /// Undo while something is under way takes back that, and no step before it. False when nothing is.
  back(): boolean {
    const { tool } = this;
    if (!tool.busy) return false;
    // A tool that can't take back a single step, or fails in it, loses all that is under way.
    if (!this.safe(() => tool.stepBack())) {
      this.drop();
      if (tool.modal) this.set('select');
    }
    this.host.changed();
    return true;
  }

  /// Drops what is under way, for a document that changes under the tool.
  drop(): void {
    if (this.tool.busy) this.tool.cancel();
    [this.downAt, this.lock, this.refs] = [null, null, []];
    this.idle();
  }

  // ---- what tools share

  ctx(): Context {
    // When the open path leads to nothing in the model any more, the root is opened in its place.
    const found = this.host.model.context(this.host.path);
    if (found) return found;
    this.host.setPath([]);
    return this.host.model.context([])!;
  }

  axes(): Axes {
    // The drawing axes hold only while no group is open; inside one its own axes count, and no
    // origin is given.
    const own = this.host.path.length ? null : this.host.model.axesM;
    const m = own ?? this.ctx().m;
    return { ...(own && { o: apply(own, [0, 0, 0]) }), x: unit(applyDir(m, [1, 0, 0])), y: unit(applyDir(m, [0, 1, 0])), z: unit(applyDir(m, [0, 0, 1])) };
  }

  local = (p: Vec3): Vec3 => apply(this.ctx().inv, p);
  localDir = (v: Vec3): Vec3 => applyDir(this.ctx().inv, v);
  towardEye(p: Vec3): Vec3 {
    const { cam } = this.host;
    // In a parallel view the eye lies in one direction from everywhere.
    return cam.persp ? unit(sub(cam.eye, p)) : cam.axes().z;
  }

  snap(at: Pointer, { scene, ...options }: Partial<SnapOptions> & { scene?: PickScene } = {}): Snap {
    const ref = this.refEdge;
    // The options of the caller come last and so win over what is shared, such as the lock or the
    // radius for fingers.
    const snap = infer(scene ?? this.host.scene(), this.host.cam, at.x, at.y, { axes: this.axes(), lock: this.lock, refs: this.refs, parallel: ref ? unit(sub(ref.b, ref.a)) : null, free: !this.snapping, ...(this.touch && { radius: TOUCH.snap }), ...options });
    this.rest(snap, at.time);
    return snap;
  }

  /// A point or an edge on which the pointer rests becomes one to be in line with.
  private rest({ p, kind, edge }: Snap, time: number): void {
    const before = this.resting;
    // Judged at the next event: a corner reached at 1000 ms becomes a reference if one comes at
    // 1350 or later. The newest stands first, and the oldest of more than three falls out.
    if (before && time - before.since >= REST && !this.refs.some((ref) => distance(ref, before.p) < 1e-9)) this.refs = [before.p, ...this.refs].slice(0, MOST_REFS);
    if (POINTS.has(kind)) {
      // The time is kept while the point stays the same; otherwise each small move would start the
      // rest anew.
      if (!before || distance(before.p, p) > 1e-9) this.resting = { p, since: time };
    } else this.resting = null;
    if (kind === 'edge' && edge) this.refEdge = { a: edge.a, b: edge.b };
  }

  /// The item of the open group that a click means: an edge near the pointer, else the face or the object under it.
  pickAt(at: Pointer, scene = this.host.scene()): Item | null {
    const { cam, model, path } = this.host;
    const ray = rayAt(cam, at.x, at.y);
    const vp = cam.viewProj();
    const inside = (p: readonly number[]) => isWithin(p, path);
    const hit = scene.hit(ray, (placed) => inside(placed.path));
    // How wide the reach in pixels is at a depth. With `tan` 0.5, a view 1000 px high, a depth of
    // 10 and 7 + 1 px, that is 10 * 0.5 * 0.002 * 8 = 0.08. It only narrows the search; `offer`
    // measures on the screen.
    const slack = (d: number) => (cam.persp ? d : cam.distance) * cam.tan * (2 / cam.h) * ((this.touch ? TOUCH.pick : PICK) + 1);
    let best: { item: Item; away: number } | null = null;
    const pick = this.touch ? TOUCH.pick : PICK;
    const offer = (item: Item, p: Vec3, reach = pick) => {
      const on = cam.project(p, vp);
      if (!on || !scene.keeps(p)) return;
      const away = Math.hypot(on[0] - at.x, on[1] - at.y);
      // The slack lets the edges of the very face that was hit pass, though rounding may put them
      // slightly behind it.
      const behind = hit && dot(sub(p, ray.o), ray.d) > hit.t * (1 + 2e-3) + 1e-4;
      if (!behind && away <= reach && away < (best?.away ?? Infinity)) best = { item, away };
    };
    scene.edgesNear(ray, slack, ({ id, a, b, placed, unseen }) => {
      if (!inside(placed.path)) return;
      const near = closest(ray, a, sub(b, a));
      const own = isSamePath(placed.path, path);
      // Edges that are not seen can be picked only in the open group itself.
      if (unseen && !own) return;
      // An edge deeper down stands for the object just below the open group: with [4] open, one in
      // [4, 9, 2] gives 9. The nearest point is held between the ends of the edge.
      offer(own ? { t: 'e', id } : { t: 'i', id: placed.path[path.length] }, near ? add(a, sub(b, a), Math.max(0, Math.min(1, near.s))) : a);
    }, this.host.softDashed);
    // Lamps, dimensions, section planes and guides can be picked only while no group is open. A
    // lamp within reach is returned at once, before an edge found above.
    if (!path.length) {
      for (const [id, { p }] of model.lights) {
        const on = cam.project(p, vp);
        const behind = hit && dot(sub(p, ray.o), ray.d) > hit.t + 0.1;
        if (on && !behind && Math.hypot(on[0] - at.x, on[1] - at.y) < LAMP) return { t: 'l', id };
      }
      for (const [id, dim] of model.dims) {
        const { a, from, to: far } = model.dimLine(dim);
        const to = dim.text ? a : far;
        // words are as good to click as their line
        const words = dim.text ? cam.project(from, vp) : null;
        // Reckons half the width of the words from their count of letters: four give 5 + 4 * 3.5 =
        // 19 px to each side.
        if (words && Math.abs(at.y - words[1]) < 9 && Math.abs(at.x - words[0]) < 5 + dim.text!.length * 3.5) return { t: 'd', id };
        const near = closest(ray, from, sub(to, from));
        if (near) offer({ t: 'd', id }, add(from, sub(to, from), Math.max(0, Math.min(1, near.s))));
      }
      // Planes are picked by their borders while they are shown, and only where no face lies under
      // the pointer.
      for (const [id, plane] of model.sectionView.planes ? model.sections : []) {
        const corners = sectionCorners(model.box(), plane);
        for (const [i, a] of corners.entries()) {
          const way = sub(corners[(i + 1) % 4], a);
          const near = closest(ray, a, way);
          const p = near && add(a, way, Math.max(0, Math.min(1, near.s)));
          const on = p && cam.project(p, vp);
          if (on && Math.hypot(on[0] - at.x, on[1] - at.y) < PICK && !hit) return { t: 's', id };
        }
      }
      for (const [id, { p, d }] of model.guides) {
        // A guide with a direction is endless, so the nearest point is not held between ends; one
        // without is a single point.
        const near = d && closest(ray, p, d);
        offer({ t: 'g', id }, near ? add(p, d, near.s) : p, pick - 1);
      }
    }
    // The cast is needed because TypeScript doesn't follow what `offer` assigns to `best`.
    if (best) return (best as { item: Item }).item;
    if (!hit) return null;
    return isSamePath(hit.placed.path, path) ? { t: 'f', id: hit.id } : { t: 'i', id: hit.placed.path[path.length] };
  }

  step<T>(label: string, work: (def: Def, model: Model) => T): T | undefined {
    const { def } = this.ctx();
    // The definition is looked up by id inside the change. After an error the result is undefined,
    // by which a caller can tell that nothing came of it.
    return this.run(() => this.host.model.change(label, (model) => work(model.def(def.id)!, model), [def.id]));
  }

  /// Runs an edit that is a step of its own.
  run<T>(work: () => T): T | undefined {
    try {
      return work();
    } catch (error) {
      this.failed(error);
      return undefined;
    } finally {
      // Runs after a failure as well, so the host hears of it either way; `safe` leaves this out.
      this.host.changed();
    }
  }

  private failed(error: unknown): void {
    // A refusal carries its own text for the user. Anything else goes to the console, and the user
    // gets a general message.
    if (error instanceof Refusal) return this.host.print(t(error.key, error.fill), 'bad');
    console.error('The tool stopped.', error);
    this.host.print(t('m3d.tool.failed'), 'bad');
  }

  private safe<T>(work: () => T): T | undefined {
    try {
      return work();
    } catch (error) {
      this.failed(error);
      return undefined;
    }
  }
}

/**
 * The kinds of snap on which `rest` lets the pointer come to rest.
 */
const POINTS: ReadonlySet<SnapKind> = new Set(['end', 'mid', 'center', 'origin', 'guidept']);

/// The edges between neighbouring corners of a face.
export function sidesOf(def: Def, face: number): number[] {
  // The remainder joins the last corner to the first. Neighbours without an edge between them add
  // nothing, and an unknown face gives an empty list.
  return (def.faces.get(face)?.loops ?? []).flatMap((loop) => loop.flatMap((v, i) => edgeBetween(def, v, loop[(i + 1) % loop.length]) ?? []));
}
