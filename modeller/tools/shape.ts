/// Freehand lines, faces taken along a line, and angles measured with a guide.

import { t } from '../../shell/texts/i18n';
import { drawCurve, newCurve } from '../geometry/curves';
import { bordersOf, chainOf, followPath, type Path, pathOf, standsAlone } from '../geometry/follow';
import { addPolygon, candidatePlanes, reface } from '../geometry/regions';
import { deleteSel, faceWithEdges, type Item } from '../geometry/selection';
import { add, applyDir, cross, distance, dot, EPS, ident, length, rotation, scale, sub, unit, type Vec3 } from '../geometry/vec';
import type { TypedValue } from '../units/typed-value';
import { basePlane, rayAt } from '../view/infer';
import { isSamePath, rayPlane } from '../view/scene';
import { ClickTool, PlaneTool } from './draw';
import { type Pointer, Tool } from './tool';

const CLOSE = 10; // px from its start at which a line closes
const STEP = 3; // px between the points that are kept of a stroke

/// The row without the points that lie on the way between others.
function straightened(points: Vec3[], tolerance: number): Vec3[] {
  // Keeps the two ends and looks for the point farthest from the line between them. If that is
  // within the tolerance, all between goes; otherwise the row is split there and both halves are
  // treated alike. With a tolerance of 0.1, the corner of (0,0), (2,0), (2,2) lies about 1.41 off
  // the diagonal and stays.
  if (points.length < 3) return points;
  const [a, b] = [points[0], points.at(-1)!];
  const way = sub(b, a);
  const span = dot(way, way);
  let [far, most] = [0, tolerance];
  for (let i = 1; i < points.length - 1; i++) {
    // Held between 0 and 1 so that distance is taken to the stretch itself and not to the line
    // beyond it. A closed stroke starts and ends at the same point, which makes span zero;
    // distances are then taken from that point.
    const along = span ? Math.max(0, Math.min(1, dot(sub(points[i], a), way) / span)) : 0;
    const off = distance(points[i], add(a, way, along));
    if (off > most) [far, most] = [i, off];
  }
  // Index 0 can stand for "none" because the search starts at 1. The split point ends the first
  // half and begins the second, so one of the two is dropped.
  return far ? [...straightened(points.slice(0, far + 1), tolerance).slice(0, -1), ...straightened(points.slice(far), tolerance)] : [a, b];
}

/**
 * A stroke can be drawn with the button held or between two clicks. Its points are kept in world
 * coordinates on the plane found at the start, and only turned into edges when it ends.
 */
export class FreehandTool extends PlaneTool {
  private stroke: Vec3[] = [];
  override vcbLabel = '';
  override get hint(): string {
    return t(this.p0 ? 'm3d.tool.freehand_end' : 'm3d.tool.freehand_start');
  }

  private closes(): boolean {
    const { stroke } = this;
    // The limit is in pixels, so how near is near enough depends on the zoom. A stroke needs at
    // least four points, or it would count as closed right after it began.
    return stroke.length > 3 && distance(stroke[0], stroke.at(-1)!) < CLOSE * this.h.cam.pixelSize(stroke[0]);
  }

  override move(at: Pointer): void {
    if (!this.p0) return this.hover(at);
    this.at = at;
    const p = rayPlane(rayAt(this.h.cam, at.x, at.y), this.p0, this.n)?.p;
    // Thins the stroke as it is drawn. The last point always exists, since pickPoint puts the
    // start into the row before any move gets here.
    if (p && distance(p, this.stroke.at(-1)!) > STEP * this.h.cam.pixelSize(p)) this.stroke.push(p);
    this.h.overlay({ shapes: [{ points: this.stroke, closed: this.closes() }] });
  }

  /// A stroke that is let go where it began was no click.
  override up(at: Pointer): void {
    // The release of the first click finds a stroke of one point and no drag, so it is ignored and
    // the stroke goes on to the next click.
    if (this.busy && (at.dragged || this.stroke.length > 3)) this.pickPoint(at);
  }

  protected override pickPoint(at: Pointer): void {
    if (!this.p0) {
      this.begin(this.T.snap(at, { lock: null }));
      this.stroke = [this.p0!];
      return;
    }
    this.move(at);
    const closed = this.closes();
    // For a closed stroke the start is added at the end, so the leg back to it is straightened as
    // well; it is taken off again below, because a polygon closes by itself.
    const kept = straightened(closed ? [...this.stroke, this.stroke[0]] : this.stroke, 1.2 * this.h.cam.pixelSize(this.p0));
    const points = (closed ? kept.slice(0, -1) : kept).map(this.T.local);
    // Taken before cancel, which ends the stroke and empties its points.
    const hint = this.T.localDir(this.T.towardEye(this.p0));
    this.cancel();
    this.T.lock = null;
    // A closed line needs three points to enclose anything, an open one two. Less than that leaves
    // no step to undo.
    if (points.length > (closed ? 2 : 1)) {
      this.T.step(t('m3d.undo.freehand'), (def) => {
        if (closed) return void addPolygon(def, points, hint, newCurve(def, 'freehand'));
        const fresh = new Set<number>();
        const ids = drawCurve(def, points, 'freehand', fresh);
        // An open line can still cut or close faces together with edges already there, so the
        // faces are worked out again in each plane the new edges may lie in. It has to follow
        // drawCurve, which is given the set of new edges.
        for (const plane of candidatePlanes(def, ids)) reface(def, plane, { newEdges: fresh, hint });
      });
    }
    this.h.overlay(null);
    this.refresh();
  }

  override cancel(): void {
    super.cancel();
    this.stroke = [];
  }
}

/// Takes a face along the selected edges, or along those that are clicked after it.
export class FollowTool extends Tool {
  private face: number | null = null;
  private get selected(): number[] {
    const { def } = this.T.ctx();
    const edges = this.h.sel.filter((item) => item.t === 'e');
    // Selected edges win. Without any, the borders of the first selected face serve as the path,
    // and with neither the list is empty.
    return (edges.length ? edges : this.h.sel.filter((item) => item.t === 'f').slice(0, 1)).flatMap((item) => bordersOf(def, item));
  }
  override get hint(): string {
    return t(this.face !== null ? 'm3d.tool.follow_path' : this.selected.length ? 'm3d.tool.follow_selected' : 'm3d.tool.follow_start');
  }

  private faceAt(at: Pointer): number | null {
    return this.h.scene().hit(rayAt(this.h.cam, at.x, at.y), (placed) => isSamePath(placed.path, this.h.path))?.id ?? null;
  }
  /// The edges that a click on something would go along.
  private alongAt(at: Pointer): number[] {
    const item = this.T.pickAt(at);
    // The face being taken can't be its own path, so pointing at it gives nothing.
    if (!item || (item.t === 'f' && item.id === this.face)) return [];
    const { def } = this.T.ctx();
    return item.t === 'e' ? chainOf(def, item.id, this.face!) : bordersOf(def, item);
  }

  override move(at: Pointer): void {
    this.at = at;
    if (this.face === null) {
      const face = this.faceAt(at);
      return this.h.overlay(face === null ? null : { hover: [{ t: 'f', id: face }] });
    }
    this.h.overlay({ hover: [{ t: 'f', id: this.face }, ...this.alongAt(at).map((id): Item => ({ t: 'e', id }))] });
  }

  override down(at: Pointer): void {
    const { def } = this.T.ctx();
    if (this.face === null) {
      const face = this.faceAt(at);
      if (face === null) return this.noFace(at, 'm3d.tool.follow_works_on_a_face');
      const { selected } = this;
      // A path selected beforehand is used at once, with a single click. If the clicked face is
      // itself selected, the selection is no path for it, and the tool waits for a second click
      // instead.
      if (selected.length && !this.h.sel.some((item) => item.t === 'f' && item.id === face)) return this.take(face, pathOf(def, selected));
      [this.face, this.busy] = [face, true];
      // The old selection is cleared so that only what is clicked next serves as the path.
      this.h.setSel([]);
      return this.refresh();
    }
    const along = this.alongAt(at);
    // A click that finds no edges keeps the face, so the user can try again.
    if (along.length) this.take(this.face, pathOf(def, along));
  }

  private take(face: number, path: Path | null): void {
    if (!path) return this.h.print(t('m3d.tool.follow_no_path'), 'bad');
    const made = this.T.step(t('m3d.undo.follow'), (def, model): Item => {
      // The new definition, its placement and the removal of the drawn face belong to one step, so
      // a single undo takes them all back. followPath has to run first, as it still reads the face
      // from def.
      const solid = model.newDef('group');
      followPath(solid, def, face, path);
      // a face drawn for this goes into the solid; one of another body stays
      if (standsAlone(def, face)) deleteSel(def, faceWithEdges(def, face));
      const id = def.next++;
      // Placed without any transformation, because the solid is built from the coordinates of def
      // itself.
      def.insts.set(id, { def: solid.id, m: ident() });
      return { t: 'i', id };
    });
    // When the step fails the tool keeps its state, so a face already chosen can be tried along
    // another path.
    if (!made) return;
    this.cancel();
    this.h.overlay(null);
    this.h.setSel([made]);
    this.refresh();
  }

  override cancel(): void {
    [this.busy, this.face] = [false, null];
  }
}

const DRAWN_TO = Math.PI / 12; // angles that the pointer is drawn to

/// Measures an angle, and leaves a guide along it.
export class ProtractorTool extends ClickTool {
  override vcbLabel = t('m3d.vcb.angle');
  private c: Vec3 | null = null;
  private zero: Vec3 | null = null;
  private n: Vec3 = [0, 0, 1];
  private angle = 0;
  /**
   * The measurement finished last, kept after the tool is reset so that an angle typed afterwards
   * can replace its guide.
   */
  private last: { c: Vec3; n: Vec3; zero: Vec3; sign: number } | null = null;
  override get hint(): string {
    return t(this.zero ? 'm3d.tool.protractor_end' : this.c ? 'm3d.tool.protractor_zero' : 'm3d.tool.protractor_start');
  }

  private wayAt(at: Pointer): { way: Vec3; free: boolean } {
    const snap = this.T.snap(at, { lock: null, plane: { p: this.c!, n: this.n } });
    // On one of these kinds of snap the exact point counts; anywhere else the pointer's own place
    // on the plane is used, and the angle may be drawn to a round one.
    const free = !['end', 'mid', 'center', 'edge', 'guidept', 'guide', 'cross'].includes(snap.kind);
    const p = free ? (rayPlane(rayAt(this.h.cam, at.x, at.y), this.c!, this.n)?.p ?? snap.p) : snap.p;
    const way = sub(p, this.c!);
    // Takes out the part along the normal, since a snapped point may lie off the plane. With n
    // along z, a way of (3, 4, 2) becomes (3, 4, 0).
    return { way: sub(way, scale(this.n, dot(way, this.n))), free };
  }

  override move(at: Pointer): void {
    this.at = at;
    if (!this.c) {
      const snap = this.T.snap(at, { lock: null });
      // Until the centre is set the plane follows the pointer: a locked direction goes first, then
      // the face under the snap, then a base plane. After that n stays fixed.
      this.n = this.T.lock?.dir ?? snap.face?.n ?? basePlane(this.h.cam, this.T.axes(), snap.p).n;
      return this.show(snap, { protractor: { p: snap.p, n: this.n } });
    }
    const { way, free } = this.wayAt(at);
    if (length(way) <= EPS) return;
    const { c, n } = this;
    if (!this.zero) return this.h.overlay({ protractor: { p: c, n, zero: unit(way) }, shapes: [{ points: [c, add(c, way)], kind: 'guide' }] });
    // The cross product gives the sine with its sign about n and the dot product the cosine, so
    // the angle runs from minus to plus 180 degrees. Both carry the length of way, which atan2
    // cancels out.
    const exact = Math.atan2(dot(cross(this.zero, way), n), dot(this.zero, way));
    const near = Math.round(exact / DRAWN_TO) * DRAWN_TO;
    // 0.035 is about two degrees: at 44 the angle jumps to 45, at 41 it stays as it is. A snapped
    // point is never rounded.
    this.angle = free && Math.abs(exact - near) < 0.035 ? near : exact;
    const words = degrees(this.angle);
    this.h.vcb(this.vcbLabel, words);
    const to = applyDir(rotation(n, this.angle), this.zero);
    this.h.overlay({ protractor: { p: c, n, zero: this.zero }, shapes: [{ points: [add(c, this.zero, length(way)), c, add(c, to, length(way))], kind: 'guide' }], tip: words });
  }

  protected override pickPoint(at: Pointer): void {
    // Brings the normal and the angle up to date with this very click before they are used.
    this.move(at);
    if (!this.c) {
      this.c = this.T.snap(at, { lock: null }).p;
      [this.busy, this.T.lock] = [true, null];
    } else if (!this.zero) {
      const { way } = this.wayAt(at);
      // A click on the centre gives no direction, so the tool goes on waiting for one.
      if (length(way) > EPS) this.zero = unit(way);
    } else this.finish();
    this.refresh();
  }

  private finish(): void {
    // Copied before cancel clears these fields. The sign remembers the side that was measured to,
    // and an angle of zero counts as positive.
    const last = { c: this.c!, n: this.n, zero: this.zero!, sign: Math.sign(this.angle) || 1 };
    const { angle } = this;
    this.T.step(t('m3d.undo.guide'), (_, model) => model.guides.set(model.nextId++, guide(last, angle)));
    this.remember(this.h.model.lastStep);
    this.h.print(t('m3d.tool.angle_measured', { angle: degrees(angle) }), 'done');
    this.last = last;
    this.cancel();
    this.h.overlay(null);
  }

  override value(value: TypedValue): boolean {
    // A bare number may arrive as a length; its num is then the figure to read as degrees.
    const typed = value.kind === 'num' ? value.v : value.kind === 'len' ? value.num : undefined;
    if (typed === undefined) return false;
    const turned = (sign: number) => (typed * Math.PI * sign) / 180;
    if (this.zero) {
      // The typed size keeps the side the pointer is on: 30 typed while the angle is at -12 gives
      // -30.
      this.angle = turned(Math.sign(this.angle) || 1);
      this.finish();
      this.refresh();
      return true;
    }
    const { last, made } = this;
    // While a new centre is set but has no zero line yet, a typed angle is refused and not applied
    // to the earlier guide.
    if (this.c || !last || !made) return false;
    return this.h.model.amendLast(made.step, (model) => model.guides.set(model.nextId++, guide(last, turned(last.sign))), []) && (this.h.changed(), true);
  }

  override cancel(): void {
    // last is left alone on purpose of the typed correction, which comes after finish has called
    // this.
    [this.busy, this.c, this.zero, this.angle] = [false, null, null, 0];
    this.h.vcb(this.vcbLabel, '');
  }
}

/**
 * Shown without its sign, as the side is visible from the drawing.
 */
const degrees = (angle: number): string => `${((Math.abs(angle) * 180) / Math.PI).toFixed(1)}°`;
/**
 * The guide goes through the centre, along the zero line turned by the angle about n.
 */
const guide = ({ c, n, zero }: { c: Vec3; n: Vec3; zero: Vec3 }, angle: number): { p: Vec3; d: Vec3 } => ({ p: c, d: unit(applyDir(rotation(n, angle), zero)) });
