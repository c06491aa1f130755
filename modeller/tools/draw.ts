/// The tools that draw edges: line, rectangle, circle and polygon, arc. Until the click the shape is only a line over
/// the view; then it is drawn into the open group as one step. A value typed right after it makes the shape anew.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { arcPoints, drawCurve, newCurve, ringPoints } from '../geometry/curves';
import type { Def } from '../geometry/def';
import { addEdge, addPolygon, candidatePlanes, reface } from '../geometry/regions';
import { add, cross, distance, dot, EPS, length, mix, scale, sub, unit, type Vec3 } from '../geometry/vec';
import type { Step } from '../model/model';
import type { TypedValue } from '../units/typed-value';
import { basePlane, rayAt, type Snap } from '../view/infer';
import { rayPlane } from '../view/scene';
import { type Pointer, Tool } from './tool';

/// A tool that goes on at each click, and also where a drag is let go.
export abstract class ClickTool extends Tool {
  override lockable = true;
  protected abstract pickPoint(at: Pointer): void;

  /**
   * With a press and a release both able to pick, click-move-click and press-drag-release run
   * through the same pickPoint. A still click picks once, on the press.
   */
  override down(at: Pointer): void {
    this.at = at;
    this.pickPoint(at);
  }
  override up(at: Pointer): void {
    // The busy test matters when the press began nothing or already finished the shape: the
    // release must not then start a new one.
    if (at.dragged && this.busy) this.pickPoint(at);
  }

  /// The step just made, while it is the newest and the same group is open.
  protected made: { step: Step; path: string } | null = null;
  protected remember(step: Step | null): void {
    // The open path is kept as joined text, so two paths compare by content and not by array
    // identity. A null step forgets the previous shape, so a typed value cannot change something
    // older.
    this.made = step && { step, path: this.h.path.join() };
  }
  protected again(work: (def: Def) => unknown): boolean {
    const { made } = this;
    if (!made || made.path !== this.h.path.join()) return false;
    const { id } = this.T.ctx().def;
    // The definition is looked up by id in the model handed to the callback instead of being
    // captured outside it, so the work lands on the model that is being amended.
    const done = this.h.model.amendLast(made.step, (model) => work(model.def(id)!), [id]);
    this.h.changed();
    return done;
  }
}

export class LineTool extends ClickTool {
  override vcbLabel = t('m3d.vcb.length');
  private p0: Vec3 | null = null;
  private cur: Snap | null = null;
  private drawn: { from: Vec3; step: Step | null }[] = []; // since the first click
  override get hint(): string {
    return t(this.p0 ? 'm3d.tool.line_next' : 'm3d.tool.line_start');
  }

  override move(at: Pointer): void {
    this.at = at;
    const snap = this.T.snap(at, this.p0 ? { from: this.p0 } : {});
    this.cur = snap;
    if (!this.p0) return this.show(snap);
    this.h.vcb(this.vcbLabel, this.fmt(distance(this.p0, snap.p)));
    this.show(snap, { shapes: [{ points: [this.p0, snap.p], kind: snap.lines?.[0]?.kind }], tip: this.fmt(distance(this.p0, snap.p)) });
  }

  protected override pickPoint(at: Pointer): void {
    const snap = this.T.snap(at, this.p0 ? { from: this.p0 } : {});
    this.draw(snap.p);
  }

  /**
   * Each point becomes the start of the next line. The first call has no start, so it only sets p0
   * and busy; later calls draw from the old p0 to p.
   */
  private draw(p: Vec3): void {
    const from = this.p0;
    // A pick on the start itself would make an edge without length, so it changes nothing and the
    // chain goes on waiting.
    if (from && distance(from, p) <= EPS) return;
    this.T.lock = null;
    this.p0 = p;
    this.busy = true;
    if (from) {
      // Comparing the newest step before and after shows whether the edit left a step of its own.
      // If it did not, null is stored, and stepBack then moves the start back without undoing
      // anything.
      const before = this.h.model.lastStep;
      const [a, b, hint] = [this.T.local(from), this.T.local(p), this.T.localDir(this.T.towardEye(from))];
      const closed = this.T.step(t('m3d.undo.line'), (def) => {
        const faces = def.faces.size;
        addEdge(def, a, b, { hint });
        // More faces than before means that the line closed an outline or split a face, for
        // example from one face to two.
        return def.faces.size > faces;
      });
      const { lastStep } = this.h.model;
      this.drawn.push({ from, step: lastStep === before ? null : lastStep });
      // a line that closes a face has arrived
      if (closed !== false) this.cancel();
    }
    this.h.overlay(null);
    this.refresh();
  }

  override value(value: TypedValue): boolean {
    if (!this.p0 || !this.cur || value.kind !== 'len') return false;
    if (Math.abs(value.v) <= EPS) return false;
    // The pointer gives the direction and the typed value the distance. The sign is kept, so -2
    // ends on the far side of the start from the pointer.
    this.draw(add(this.p0, this.wayTo(sub(this.cur.p, this.p0)), value.v));
    return true;
  }

  /**
   * Takes back one line of the current chain. After points A, B and C the list holds the starts A
   * and B; one call undoes B to C and makes B the start again.
   */
  override stepBack(): boolean {
    const { model } = this.h;
    const last = this.drawn.pop();
    // Undo acts on the newest step of the model, so it is refused when something else was done
    // since this line; otherwise that other work would be undone instead.
    if (!last || (last.step && last.step !== model.lastStep)) return false;
    if (last.step) model.undo();
    this.p0 = last.from;
    this.relock();
    return true;
  }

  override cancel(): void {
    // Emptying drawn also ends what stepBack may reach: lines of a finished chain are left to the
    // ordinary undo.
    [this.busy, this.p0, this.cur, this.drawn] = [false, null, null, []];
    this.h.vcb(this.vcbLabel, '');
  }
}

/// The two directions in a plane along which people draw: level and upward, or along the axes.
function planeDirections(n: Vec3, x: Vec3, z: Vec3): { u: Vec3; v: Vec3 } {
  const level = cross(z, n);
  // On a level plane z and n are parallel and their cross product vanishes, so the x axis,
  // flattened into the plane, serves as u instead.
  const u = length(level) > 1e-6 ? unit(level) : unit(sub(x, scale(n, dot(x, n))));
  return { u, v: cross(n, u) };
}

export abstract class PlaneTool extends ClickTool {
  protected p0: Vec3 | null = null;
  protected n: Vec3 = [0, 0, 1];
  private own: Vec3 = [0, 0, 1]; // of the face or ground that it began on

  protected begin(snap: Snap): void {
    const { host } = this.T;
    const axes = this.T.axes();
    // The face under the snap counts only if the snapped point lies in its plane; a snap to
    // something in front of or behind the face would give a wrong normal.
    const on = snap.face && Math.abs(dot(sub(snap.p, snap.face.p), snap.face.n)) < 1e-6 ? snap.face.n : null;
    this.p0 = snap.p;
    this.own = on ?? basePlane(host.cam, axes, snap.p).n;
    // A lock sets the plane for now, but own keeps the unlocked normal, so that releasing the lock
    // while drawing has something to return to.
    this.n = this.T.lock?.dir ?? this.own;
    this.busy = true;
    this.refresh();
  }

  /// Where the pointer is on the plane; a lock turns the plane, and a point beside it may too. What begins on the border
  /// of two faces lies on that to which the pointer goes.
  protected onPlane(at: Pointer): Snap {
    const p0 = this.p0!;
    const { lock } = this.T;
    const over = lock ? null : this.h.scene().hit(rayAt(this.h.cam, at.x, at.y));
    // The face under the pointer takes over only if its plane passes through the start point; any
    // other face is ignored and the plane it began on holds.
    this.n = lock ? lock.dir : over && Math.abs(dot(sub(p0, over.p), over.n)) < 1e-6 ? over.n : this.own;
    const snap = this.T.snap(at, { lock: null, plane: { p: p0, n: this.n } });
    const way = sub(snap.p, p0);
    if (Math.abs(dot(way, this.n)) <= 1e-6) return snap;
    if (!lock && ['end', 'mid', 'center', 'edge'].includes(snap.kind)) {
      const { x, y, z } = this.T.axes();
      // Looks for an axis square to the way from start to snap, trying z first so that a level
      // plane wins. With plain axes and a way of (3, 0, 2), z fails and y fits, so the plane
      // stands upright and the snapped point is kept exactly.
      const other = [z, y, x].find((axis) => Math.abs(dot(way, axis)) <= 1e-6);
      if (other) {
        this.n = other;
        return snap;
      }
    }
    // Otherwise the point must be brought into the plane. A loose snap goes where the pointer's
    // ray meets it; a snap to real geometry is dropped squarely, so with n (0, 0, 1) a way of (3,
    // 1, 2) loses its 2.
    const flat = ['face', 'plane'].includes(snap.kind) ? rayPlane(rayAt(this.h.cam, at.x, at.y), p0, this.n)?.p : null;
    return { ...snap, p: flat ?? sub(snap.p, scale(this.n, dot(way, this.n))), kind: flat ? 'plane' : snap.kind };
  }

  /**
   * The last rectangle or ring of the subclasses is left alone on purpose of use: a value typed
   * after drawing is worked out from it.
   */
  override cancel(): void {
    [this.busy, this.p0] = [false, null];
    this.h.vcb(this.vcbLabel, '');
  }

  /// The start, before the first click.
  protected hover(at: Pointer): void {
    this.at = at;
    const { lock } = this.T;
    // Here a lock means the normal of the coming plane and not a line to move along, so it is kept
    // out of the snap and shown as a tip.
    this.show(this.T.snap(at, { lock: null }), lock ? { tip: t(`m3d.snap.${lock.kind}`) } : {});
  }
}

/**
 * Sizes are held at zero or above, and the side of the start on which the rectangle lies is
 * carried by u and v. Typed sizes thereby stay in the quarter where the pointer was.
 */
interface Rect {
  p0: Vec3;
  u: Vec3; // with the sign of the width
  v: Vec3;
  w: number;
  h: number;
}

export class RectTool extends PlaneTool {
  override vcbLabel = t('m3d.vcb.dimensions');
  private rect: Rect | null = null;
  override get hint(): string {
    const sides = /^(ft|in)/.test(this.h.units) ? '12\'; 9\'' : '4m; 3m';
    return t(this.p0 ? 'm3d.tool.rect_end' : this.made ? 'm3d.tool.rect_again' : 'm3d.tool.rect_start', { sides });
  }

  override move(at: Pointer): void {
    if (!this.p0) return this.hover(at);
    this.at = at;
    const snap = this.onPlane(at);
    const { x, z } = this.T.axes();
    const { u, v } = planeDirections(this.n, x, z);
    const way = sub(snap.p, this.p0);
    let [w, h] = [dot(way, u), dot(way, v)];
    const size = Math.max(Math.abs(w), Math.abs(h));
    // Sides that differ by less than six pixels on screen become equal. This happens only for
    // loose snaps, since a snap to an end or edge must not be pulled off its point.
    const square = ['plane', 'face'].includes(snap.kind) && size > 0 && Math.abs(Math.abs(w) - Math.abs(h)) < 6 * this.h.cam.pixelSize(snap.p);
    if (square) [w, h] = [size * Math.sign(w), size * Math.sign(h)];
    // Math.sign gives 0 for a side of no width, which would wipe out the direction; falling back
    // to 1 keeps u and v usable for sizes typed before the pointer moves.
    this.rect = { p0: this.p0, u: scale(u, Math.sign(w) || 1), v: scale(v, Math.sign(h) || 1), w: Math.abs(w), h: Math.abs(h) };
    const words = `${this.fmt(this.rect.w)} × ${this.fmt(this.rect.h)}`;
    this.h.vcb(this.vcbLabel, `${this.fmt(this.rect.w)}; ${this.fmt(this.rect.h)}`);
    const points = corners(this.rect);
    this.show({ ...snap, p: points[2], ...(square && { kind: 'square' as const }) }, { shapes: [{ points, closed: true }], tip: words });
  }

  protected override pickPoint(at: Pointer): void {
    if (!this.p0) {
      this.begin(this.T.snap(at, { lock: null }));
      // Running move at once replaces the rect left from the last drawing with one at the new
      // start.
      return this.move(at);
    }
    this.move(at);
    // While either side is still zero the click is passed over and the tool goes on waiting for
    // the opposite corner.
    if (this.rect && this.rect.w > EPS && this.rect.h > EPS) this.draw(this.rect);
  }

  /**
   * Corners and hint are turned into local coordinates here, ahead of the edit, so the returned
   * function only needs a definition and can serve both the first drawing and its amendment.
   */
  private work({ ...rect }: Rect): (def: Def) => unknown {
    const points = corners(rect).map(this.T.local);
    const hint = this.T.localDir(this.T.towardEye(rect.p0));
    return (def) => addPolygon(def, points, hint);
  }

  private draw(rect: Rect): void {
    const before = this.h.model.lastStep;
    this.T.step(t('m3d.undo.rectangle'), this.work(rect));
    const step = this.h.model.lastStep;
    this.T.lock = null;
    this.cancel();
    // The order counts: cancel blanks the value box, so the sizes are written after it, and
    // remember comes before refresh because the hint depends on made.
    this.rect = rect;
    this.remember(step === before ? null : step);
    this.h.overlay(null);
    this.h.vcb(this.vcbLabel, `${this.fmt(rect.w)}; ${this.fmt(rect.h)}`);
    this.refresh();
  }

  override rawValue(text: string): boolean {
    // The semicolon is tried first, then a times sign, then the comma. In "2,5; 3" the comma
    // therefore stays inside the first part.
    const parts = text.includes(';') ? text.split(';') : /[x×*]/i.test(text) ? text.split(/\s*[x×*]\s*/i) : text.split(',');
    if (parts.length !== 2) return false;
    if (!this.rect) throw new Refusal('m3d.tool.no_value_here');
    const sizes = parts.map((part) => {
      const value = part.trim() ? this.T.read(part) : null;
      return value?.kind === 'len' ? value.v : null;
    });
    // an empty part keeps its side
    const [w, h] = sizes.map((size, i) => size ?? (parts[i].trim() ? NaN : [this.rect!.w, this.rect!.h][i]));
    if (Number.isNaN(w + h)) return false;
    if (Math.abs(w) <= EPS || Math.abs(h) <= EPS) throw new Refusal('m3d.tool.type_a_length_above_zero');
    const { rect } = this;
    // A negative size turns its direction round: -3 for the width gives w 3 and a reversed u, so
    // the rectangle lies on the other side of the start.
    const next: Rect = { ...rect, w: Math.abs(w), h: Math.abs(h), u: scale(rect.u, Math.sign(w)), v: scale(rect.v, Math.sign(h)) };
    if (this.p0) {
      this.draw(next);
      return true;
    }
    // The kept rectangle is replaced only after the amendment worked, so a refusal leaves it
    // matching what was drawn.
    if (!this.again(this.work(next))) throw new Refusal('m3d.tool.no_value_here');
    this.rect = next;
    this.h.vcb(this.vcbLabel, `${this.fmt(next.w)}; ${this.fmt(next.h)}`);
    return true;
  }

  /// One length is that of the first side.
  override value(value: TypedValue, text: string): boolean {
    return value.kind === 'len' && this.rawValue(`${text};`);
  }
}

/**
 * The order goes round the border, and index 2 is the corner opposite the start; the preview in
 * move relies on that.
 */
const corners = ({ p0, u, v, w, h }: Rect): Vec3[] => [p0, add(p0, u, w), add(add(p0, u, w), v, h), add(p0, v, h)];

export class CircleTool extends PlaneTool {
  override vcbLabel = t('m3d.vcb.radius');
  private ring: { c: Vec3; n: Vec3; to: Vec3 } | null = null;
  /**
   * One class serves both tools. The result picks the side count in T.sides, the kind of curve and
   * the undo label.
   */
  private get kind(): 'circle' | 'polygon' {
    return this.name === 'polygon' ? 'polygon' : 'circle';
  }
  override get hint(): string {
    return t(this.p0 ? 'm3d.tool.circle_radius' : 'm3d.tool.circle_centre', { n: this.T.sides[this.kind] });
  }

  override move(at: Pointer): void {
    if (!this.p0) return this.hover(at);
    this.at = at;
    const snap = this.onPlane(at);
    const to = sub(snap.p, this.p0);
    const r = length(to);
    this.ring = { c: this.p0, n: this.n, to };
    this.h.vcb(this.vcbLabel, this.fmt(r));
    this.show(snap, { shapes: [{ points: this.points(this.ring), closed: true }, { points: [this.p0, snap.p], kind: 'plane' }], tip: this.fmt(r) });
  }

  private points({ c, n, to }: { c: Vec3; n: Vec3; to: Vec3 }): Vec3[] {
    // Without a radius there is no direction for the first corner, so the centre alone stands in
    // for the ring.
    return length(to) > EPS ? ringPoints(c, n, to, this.T.sides[this.kind]) : [c];
  }

  protected override pickPoint(at: Pointer): void {
    if (!this.p0) {
      this.begin(this.T.snap(at, { lock: null }));
      return this.move(at);
    }
    this.move(at);
    if (this.ring && length(this.ring.to) > EPS) this.draw();
  }

  private work(): (def: Def) => unknown {
    // The ring and side count are read when work is called, so a caller that changes either must
    // do so first.
    const ring = this.ring!;
    const points = this.points(ring).map(this.T.local);
    const hint = this.T.localDir(this.T.towardEye(ring.c));
    return (def) => addPolygon(def, points, hint, newCurve(def, this.kind));
  }

  private draw(): void {
    const before = this.h.model.lastStep;
    this.T.step(t(this.kind === 'circle' ? 'm3d.undo.circle' : 'm3d.undo.polygon'), this.work());
    const step = this.h.model.lastStep;
    const r = length(this.ring!.to);
    this.T.lock = null;
    this.cancel();
    this.remember(step === before ? null : step);
    this.h.overlay(null);
    this.h.vcb(this.vcbLabel, this.fmt(r));
    this.refresh();
  }

  override rawValue(text: string): boolean {
    const [, digits] = /^(\d+)\s*s$/i.exec(text) ?? [];
    if (!digits) return false;
    // The count is held between 3 and 500, so "2s" gives 3. While drawing the preview follows;
    // afterwards the ring just made is amended from its stored centre and radius.
    this.T.sides[this.kind] = Math.max(3, Math.min(500, Number(digits)));
    if (this.p0) this.relock();
    else if (this.ring) this.again(this.work());
    this.refresh();
    return true;
  }

  override value(value: TypedValue): boolean {
    // The comparison is written so that NaN fails too. Negative radii are declined here, although
    // the rectangle accepts negative sizes.
    if (value.kind !== 'len' || !(value.v > EPS) || !this.ring) return false;
    const before = this.ring;
    // a radius typed before the pointer moved goes along the first direction of the plane
    const way = length(before.to) > EPS ? unit(before.to) : planeDirections(before.n, this.T.axes().x, this.T.axes().z).u;
    this.ring = { ...before, to: scale(way, value.v) };
    if (this.p0) {
      this.draw();
      return true;
    }
    if (this.again(this.work())) {
      this.h.vcb(this.vcbLabel, this.fmt(value.v));
      return true;
    }
    // Nothing could be amended, so the earlier ring comes back and goes on describing the circle
    // that was drawn.
    this.ring = before;
    return false;
  }
}

export class ArcTool extends ClickTool {
  override vcbLabel = t('m3d.vcb.length');
  private a: Vec3 | null = null;
  private b: Vec3 | null = null;
  private n: Vec3 = [0, 0, 1];
  private height = 0;
  private out: Vec3 = [0, 0, 1];
  private end: Vec3 | null = null; // of the chord, as the pointer has it
  override get hint(): string {
    return t(this.b ? 'm3d.tool.arc_bulge' : this.a ? 'm3d.tool.arc_end' : 'm3d.tool.arc_start');
  }

  override move(at: Pointer): void {
    this.at = at;
    if (!this.a || !this.b) {
      const snap = this.T.snap(at, this.a ? { from: this.a } : {});
      this.end = snap.p;
      if (!this.a) return this.show(snap);
      this.h.vcb(this.vcbLabel, this.fmt(distance(this.a, snap.p)));
      return this.show(snap, { shapes: [{ points: [this.a, snap.p] }], tip: this.fmt(distance(this.a, snap.p)) });
    }
    const middle = mix(this.a, this.b, 0.5);
    const snap = this.T.snap(at, { plane: { p: middle, n: this.n }, lock: null });
    // Square to the chord and in the plane. With n (0, 0, 1) and a chord from (0, 0, 0) to (4, 0,
    // 0) this is (0, 1, 0), so a pointer at (2, 1.5, 0) gives a height of 1.5.
    const side = unit(cross(this.n, sub(this.b, this.a)));
    this.height = dot(sub(snap.p, middle), side);
    const half = distance(this.a, this.b) / 2;
    const round = Math.abs(Math.abs(this.height) - half) < 6 * this.h.cam.pixelSize(middle);
    // A bulge within six pixels of half the chord becomes exactly half, which makes a half circle;
    // the sign keeps it on the pointer's side.
    if (round) this.height = half * Math.sign(this.height);
    this.out = side;
    this.h.vcb(t('m3d.vcb.bulge'), this.fmt(Math.abs(this.height)));
    this.show(null, { shapes: [{ points: this.points() }], tip: round ? t('m3d.snap.half') : this.fmt(Math.abs(this.height)) });
  }

  private points(): Vec3[] {
    return arcPoints(this.a!, this.b!, this.out, this.height, this.T.sides.arc);
  }

  protected override pickPoint(at: Pointer): void {
    // Moving first brings end or height up to this very click, which may come without a move event
    // before it.
    this.move(at);
    if (!this.a) {
      const snap = this.T.snap(at);
      this.a = snap.p;
      this.n = snap.face?.n ?? basePlane(this.h.cam, this.T.axes(), snap.p).n;
      this.busy = true;
    } else if (!this.b) this.chord(this.end!);
    else if (Math.abs(this.height) > EPS) this.draw();
    this.refresh();
  }

  private chord(b: Vec3): void {
    const a = this.a!;
    if (distance(a, b) <= EPS) return;
    const way = unit(sub(b, a));
    // on the plane that it began on, else upright through both ends
    if (Math.abs(dot(way, this.n)) > 1e-6) {
      const { x, z } = this.T.axes();
      const upright = cross(way, z);
      // A chord straight up has no single upright plane, as the cross product is zero; the x axis
      // then serves as normal.
      this.n = length(upright) > 1e-6 ? unit(upright) : x;
    }
    [this.b, this.T.lock] = [b, null];
    this.refresh();
  }

  private draw(): void {
    const points = this.points().map(this.T.local);
    const hint = this.T.localDir(this.T.towardEye(this.a!));
    this.T.step(t('m3d.undo.arc'), (def) => {
      const fresh = new Set<number>();
      // The whole curve goes in before any plane is refaced, so faces are sought with all its
      // edges present.
      const ids = drawCurve(def, points, 'arc', fresh);
      for (const plane of candidatePlanes(def, ids)) reface(def, plane, { newEdges: fresh, hint });
    });
    this.cancel();
    this.h.overlay(null);
    this.refresh();
  }

  override rawValue(text: string): boolean {
    const [, digits] = /^(\d+)\s*s$/i.exec(text) ?? [];
    if (!digits) return false;
    this.T.sides.arc = Math.max(2, Math.min(500, Number(digits)));
    if (this.b) this.relock();
    return true;
  }

  override value(value: TypedValue): boolean {
    if (value.kind !== 'len' || Math.abs(value.v) <= EPS || !this.a) return false;
    if (this.b) {
      // The typed bulge stays on the side where the pointer has it: at a height of -0.7, typing 2
      // gives -2, and typing -2 crosses to the other side.
      this.height = value.v * (Math.sign(this.height) || 1);
      // Before the chord is set, a typed length fixes its end instead, along the line to the
      // pointer.
      this.draw();
    } else if (this.end && distance(this.end, this.a) > EPS) this.chord(add(this.a, unit(sub(this.end, this.a)), value.v));
    else return false;
    return true;
  }

  override cancel(): void {
    [this.busy, this.a, this.b, this.end, this.height] = [false, null, null, null, 0];
    this.h.vcb(this.vcbLabel, '');
  }
}
