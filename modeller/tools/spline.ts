/// Smooth curves: each click is a point that the curve goes through. A double click on a finished curve shows its points
/// again, to drag.

import { t } from '../../shell/texts/i18n';
import { curveEdges } from '../geometry/curves';
import { addSpline, editSpline, smoothPts, SPLINE_SEGS, splineRefusal } from '../geometry/splines';
import { apply, distance, type Vec3 } from '../geometry/vec';
import { basePlane } from '../view/infer';
import { type Pointer, Tool, type ToolDesk } from './tool';

const NEAR = 11; // px

/**
 * The constructor settles which of two jobs this tool does. Without a curve to bend, clicks gather
 * world points until finish() makes them one step. With one, a press takes hold of a point, move()
 * previews the curve through it, and up() commits.
 */
export class SplineTool extends Tool {
  override lockable = true;
  override vcbLabel = t('wexlan.info.sides');
  private pts: Vec3[] = []; // in the world while drawn, in the open group while bent
  private bent: string | null;
  /**
   * Index into pts of the point being dragged, -1 for none. It is set only while bending; up() and
   * cancel() read it to know whether a change of the model is open.
   */
  private held = -1;
  private segs = SPLINE_SEGS;
  override get hint(): string {
    return t(this.bent ? 'm3d.tool.curve_bend' : this.pts.length ? 'm3d.tool.curve_next' : 'm3d.tool.curve_start');
  }

  constructor(T: ToolDesk, name: string) {
    super(T, name);
    // Taken from the desk and cleared at once, so that the next tool made from it starts a new
    // curve.
    this.bent = T.bending;
    T.bending = null;
    const spline = this.bent && T.ctx().def.splines.get(this.bent);
    // A copy, since a drag replaces entries of this list.
    if (spline) this.pts = [...spline.pts];
  }

  private near(p: Vec3, at: Pointer): boolean {
    const on = this.h.cam.project(p);
    return !!on && Math.hypot(on[0] - at.x, on[1] - at.y) < NEAR;
  }

  private grips(hot = -1): { points: Vec3[]; kind: string }[] {
    const { m } = this.T.ctx();
    return this.pts.map((p, i) => ({ points: [apply(m, p)], kind: i === hot ? 'grip-hot' : 'grip' }));
  }

  override move(at: Pointer): void {
    this.at = at;
    const { bent, pts } = this;
    if (bent) {
      const { m, def } = this.T.ctx();
      // With no point held this only lights the one under the pointer; findIndex gives -1 when
      // there is none, and then no grip is hot.
      if (this.held < 0) return this.h.overlay({ shapes: this.grips(pts.findIndex((p) => this.near(apply(m, p), at))) });
      const from = apply(m, pts[this.held]);
      // The plane runs through the point itself. The curve's own edges are skipped, or the point
      // would catch on the line that it is dragging along.
      const snap = this.T.snap(at, { from, plane: { p: from, n: basePlane(this.h.cam, this.T.axes(), from).n }, skip: (placed, kind, id) => kind === 'e' && placed.def.edges.get(id)?.curve === bent });
      pts[this.held] = this.T.local(snap.p);
      this.h.model.preview((model) => editSpline(model.def(def.id)!, bent, pts), [def.id]);
      this.show(snap, { shapes: this.grips(this.held) });
      return this.h.changed();
    }
    const snap = this.T.snap(at, pts.length ? { from: pts.at(-1) } : {});
    // Closing takes three points. The pointer's own point is then left out of the preview, as the
    // first one stands in for it.
    const closes = pts.length > 2 && this.near(pts[0], at);
    const shown = smoothPts(closes ? pts : [...pts, snap.p], closes, this.segs);
    this.show(snap, { shapes: pts.length ? [{ points: shown, closed: closes }, ...pts.map((p) => ({ points: [p], kind: 'grip' }))] : [] });
  }

  override down(at: Pointer): void {
    const { bent, pts } = this;
    if (bent) {
      const { m, def } = this.T.ctx();
      this.held = pts.findIndex((p) => this.near(apply(m, p), at));
      if (this.held < 0) return void this.T.set('select');
      const why = splineRefusal(def, bent);
      // A refusal comes before begin(), and the point is let go, so the release finds nothing to
      // commit.
      if (why) {
        this.held = -1;
        return this.h.print(t(why), 'bad');
      }
      this.h.model.begin();
      this.busy = true;
      return;
    }
    // The first click of the pair has already added its point, so the second one just ends the
    // curve.
    if (at.count > 1 && pts.length > 1) return this.finish(false);
    if (pts.length > 2 && this.near(pts[0], at)) return this.finish(true);
    const { p } = this.T.snap(at, pts.length ? { from: pts.at(-1) } : {});
    // A click on the spot of the last point adds nothing.
    if (!pts.length || distance(p, pts.at(-1)!) > 1e-6) pts.push(p);
    this.T.lock = null;
    this.busy = true;
    this.refresh();
  }

  override up(): void {
    if (this.held < 0) return;
    this.h.model.commit(t('m3d.undo.curve_bent'));
    [this.held, this.busy] = [-1, false];
    this.h.overlay({ shapes: this.grips() });
    this.h.changed();
  }

  private finish(closed: boolean): void {
    // Drawn points are in the world; the definition wants them in the open group. Points and hint
    // are worked out before cancel() empties the list, which also happens when the step is
    // refused.
    const pts = this.pts.map(this.T.local);
    const hint = this.T.localDir(this.T.towardEye(this.pts[0]));
    const { segs } = this;
    const curve = this.T.step(t('m3d.undo.curve'), (def) => addSpline(def, pts, { closed, segs, hint }));
    this.cancel();
    this.h.overlay(null);
    if (curve) this.h.setSel(curveEdges(this.T.ctx().def, curve).map((id) => ({ t: 'e', id })));
    this.refresh();
  }

  override key(key: string, down: boolean): boolean {
    if (!down || this.bent || key !== 'Enter' || this.pts.length < 2) return false;
    this.finish(false);
    return true;
  }

  /// "12s": as many edges from one point to the next.
  override rawValue(text: string): boolean {
    const found = /^(\d{1,2})s$/i.exec(text);
    // No match gives NaN and "0s" gives 0; both are turned down. "12s" gives 12, while three
    // digits don't match.
    const segs = Number(found?.[1]);
    if (!segs) return false;
    this.segs = segs;
    const { bent, pts } = this;
    if (bent) this.T.step(t('m3d.undo.curve_bent'), (def) => editSpline(def, bent, pts, { segs }));
    this.relock();
    return true;
  }

  override escapeStep(): boolean {
    if (this.bent || this.pts.length < 2) return false;
    this.pts.pop();
    this.relock();
    return true;
  }

  override cancel(): void {
    // Aborted before the points are read again, so that they come from the definition without the
    // drag.
    if (this.held >= 0) this.h.model.abort();
    [this.held, this.busy] = [-1, false];
    if (!this.bent) this.pts = [];
    else this.pts = [...(this.T.ctx().def.splines.get(this.bent)?.pts ?? [])];
  }
}
