/// Select: a click picks, Shift adds and takes away, a drag to the right takes what lies wholly in the box, one to the
/// left also what it crosses. Twice on a face takes its edges along, three times all that hangs together; twice on a
/// group opens it. Also the tools that only move the camera.

import { t } from '../../shell/texts/i18n';
import { connected, faceWithEdges, type Item, signature } from '../geometry/selection';
import { add, apply, type Matrix, mmul, sub, type Vec3 } from '../geometry/vec';
import { divideCurve, divideEdge } from '../geometry/curves';
import { setEdgeLength } from '../model/dimensions';
import type { TypedValue } from '../units/typed-value';
import { closest, rayPlane } from '../view/scene';
import { wholeCurves } from './edit';
import { lampAt } from './light';
import { editText, endOf, offAt, sizeDim } from './mark';
import { copyRow } from './transform';
import { type Pointer, Tool } from './tool';

const END = 8; // px beside the end of a text's line that take it

/**
 * The press records what lies under it, the first real movement decides between carrying that
 * thing and drawing a box, and the release either commits the carried change or works out a
 * selection. Only a carried thing opens a change in the model, and carried tells whether one is
 * open.
 */
export class SelectTool extends Tool {
  override vcbLabel = t('m3d.vcb.length');
  private start: Pointer | null = null;
  private dim: number | null = null; // under the press
  private end = false; // its end, and not its words
  private plane: { id: number; from: Vec3 } | null = null; // of a section, and where it was taken
  private lamp: number | null = null;
  private carried = false;
  override get hint(): string {
    return t('m3d.tool.click_to_select_drag_left_to');
  }

  /**
   * Only notes what was hit; nothing is changed or selected yet, because the same press may turn
   * out to be a click, a box or a carry.
   */
  override down(at: Pointer): void {
    this.start = at;
    const item = this.T.pickAt(at);
    this.dim = item?.t === 'd' ? item.id : null;
    this.lamp = item?.t === 'l' ? item.id : null;
    const dim = item?.t === 'd' ? this.h.model.dims.get(item.id) : undefined;
    const on = dim?.text ? this.h.cam.project(this.h.model.endAt(dim.a)) : null;
    // Only a dimension with text has an end to take, and only within 8 pixels of where that end is
    // projected. A press elsewhere on it moves the words.
    this.end = !!on && Math.hypot(on[0] - at.x, on[1] - at.y) < END;
    const plane = item?.t === 's' && this.h.model.sections.get(item.id);
    // The point where the ray meets the plane is kept as the origin for measuring the drag. If the
    // ray misses the plane, nothing is taken and a drag draws a box.
    const from = plane && rayPlane(this.h.cam.ray(at.x, at.y), plane.p, plane.n)?.p;
    this.plane = from ? { id: item!.id, from } : null;
  }

  /// A dimension's line, its words or what they point at go with the pointer.
  private carry(id: number, at: Pointer): void {
    const { model } = this.h;
    // The change is opened once, on the first movement; later moves only renew its preview.
    // Selecting the dimension here shows what is being carried.
    if (!this.carried) {
      model.begin();
      this.h.setSel([{ t: 'd', id }]);
    }
    [this.busy, this.carried] = [true, true];
    const dim = model.dims.get(id);
    if (!dim) return;
    if (this.end) {
      const snap = this.T.snap(at);
      const a = endOf(snap);
      const words = model.dimLine(dim).from;
      // The words stay where they are while the end moves, so the offset is worked out again from
      // the new end. With words at x = 5, an end moved from 1 to 2 changes the offset from 4 to 3.
      // Both a and b get the new end.
      model.preview((now) => now.dims.set(id, { ...dim, a, b: a, off: sub(words, a.p) }), []);
      this.h.overlay({ snap });
      return this.h.changed();
    }
    const off = offAt(this.T, at, dim);
    model.preview((now) => now.dims.set(id, { ...dim, off }), []);
    this.h.changed();
  }

  /// A lamp hangs where the pointer is.
  private hang(id: number, at: Pointer): void {
    const { model } = this.h;
    if (!this.carried) {
      model.begin();
      this.h.setSel([{ t: 'l', id }]);
    }
    [this.busy, this.carried] = [true, true];
    const snap = this.T.snap(at);
    model.preview((now) => now.lights.set(id, { ...now.lights.get(id)!, ...lampAt(this.T, snap) }), []);
    this.show(snap);
    this.h.changed();
  }

  /// A section plane goes along its normal.
  private push({ id, from }: { id: number; from: Vec3 }, at: Pointer): void {
    const { model } = this.h;
    if (!this.carried) {
      model.begin();
      this.h.setSel([{ t: 's', id }]);
    }
    [this.busy, this.carried] = [true, true];
    model.preview((now) => {
      const plane = now.sections.get(id)!;
      const near = closest(this.h.cam.ray(at.x, at.y), from, plane.n);
      // near.s is the whole distance from the point taken at the press, so it has to be added to
      // the plane as it was at the start of the change, not to an already moved one. If closest
      // finds no point, the plane is left alone.
      if (near) now.sections.set(id, { ...plane, p: add(plane.p, plane.n, near.s) });
    }, []);
    this.h.changed();
  }

  override move(at: Pointer): void {
    const { start } = this;
    if (start && at.dragging) {
      // A held button that hasn't moved far enough to count as a drag does nothing yet, so a
      // slightly shaky click still picks.
      if (!at.dragged) return;
      // What was under the press goes before the box. At most one of these three is set, because
      // one pick fills them all.
      if (this.dim !== null) return this.carry(this.dim, at);
      if (this.plane) return this.push(this.plane, at);
      if (this.lamp !== null) return this.hang(this.lamp, at);
      this.busy = true;
      // A pointer left of its start makes a crossing box, the same test that within uses on
      // release, so the drawn box tells which rule will apply.
      return this.h.overlay({ rect: { x0: start.x, y0: start.y, x1: at.x, y1: at.y, crossing: at.x < start.x } });
    }
    const item = this.T.pickAt(at);
    this.h.overlay(item ? { hover: wholeCurves(this.T.ctx().def, [item]) } : null);
  }

  override up(at: Pointer): void {
    const { start } = this;
    if (this.carried) {
      // The name of the step is chosen before cancel clears the plane and the lamp. carried has to
      // be false by then too, or cancel would abort the model's change right after its commit.
      this.h.model.commit(t(this.plane ? 'm3d.undo.section' : this.lamp !== null ? 'm3d.undo.light' : 'm3d.undo.dim_moved'));
      this.carried = false;
      this.cancel();
      return this.h.changed();
    }
    // Clears the state of the press first; the start that the box still needs was copied above.
    this.cancel();
    this.h.overlay(null);
    if (!start) return;
    if (at.dragged) return this.combine(this.within(start, at), at);
    const item = this.T.pickAt(at);
    const { def } = this.T.ctx();
    // Only a plain click steps out, by one level. With Shift or Ctrl a click on nothing leaves the
    // group open and goes on to combine, which then changes nothing.
    if (!item && this.h.path.length && !at.shift && !at.ctrl) {
      // a click beside an open group closes it
      this.h.setPath(this.h.path.slice(0, -1));
      return this.h.setSel([]);
    }
    if (item?.t === 'd' && at.count === 2 && this.h.model.dims.get(item.id)?.text) {
      this.h.setSel([item]);
      return void editText(this.T, item.id);
    }
    if (item?.t === 's' && at.count === 2) {
      // The right side is worked out before either assignment, so the test still sees the section
      // that was active before. Twice on the active section while it cuts turns cutting off; on
      // another one it makes that active and turns cutting on.
      this.T.step(t('m3d.undo.section'), (_, model) => ([model.activeSection, model.sectionView] = [item.id, { ...model.sectionView, cuts: !(model.section && model.activeSection === item.id) }]));
      return this.h.setSel([item]);
    }
    if (item?.t === 'i' && at.count === 2) {
      this.h.setPath([...this.h.path, item.id]);
      return this.h.setSel([]);
    }
    // Has to come after the group's double click but ahead of the tests for two clicks, which look
    // for a count of exactly two.
    if (item && at.count === 3 && item.t !== 'i') return this.combine(connected(def, [item]), at);
    if (item && at.count === 2) {
      // Shift is dropped because the first click has already toggled the face, and toggling again
      // would take it out. Without Ctrl the face and its edges replace the selection, with Ctrl
      // they are added.
      if (item.t === 'f') return this.combine(faceWithEdges(def, item.id), { ...at, shift: false });
      if (item.t === 'e') {
        const edge = def.edges.get(item.id);
        // Twice on a piece of a spline hands that curve to the curve tool. The curve is set before
        // the switch so that it is already known when the tool changes.
        if (edge?.curve && def.splines.has(edge.curve)) {
          this.T.bending = edge.curve;
          return void this.T.set('curve');
        }
        // Finds the faces with a side between the edge's two corners. Both pairs are sorted before
        // comparing, since a loop may run along the edge either way: 7 to 3 and 3 to 7 both read
        // as "3,7".
        const beside = [...def.faces].filter(([, { loops }]) => edge && loops.some((loop) => loop.some((v, i) => [v, loop[(i + 1) % loop.length]].sort().join() === [edge.a, edge.b].sort().join())));
        return this.combine([item, ...beside.map(([id]): Item => ({ t: 'f', id }))], at);
      }
    }
    this.combine(item ? [item] : [], at);
  }

  /**
   * Without a key the found items replace the selection, so a click on nothing empties it. Shift
   * toggles each item, Ctrl adds, and both together take away. Items are compared by signature,
   * because each pick makes new objects that wouldn't be equal themselves. Curves are completed
   * first, so their pieces come and go together.
   */
  private combine(found: Item[], at: Pointer): void {
    const whole = wholeCurves(this.T.ctx().def, found);
    const now = new Map(this.h.sel.map((item) => [signature([item]), item]));
    if (!at.shift && !at.ctrl) return this.h.setSel(whole);
    for (const item of whole) {
      const key = signature([item]);
      const take = at.shift && at.ctrl ? false : at.ctrl || !now.has(key);
      if (take) now.set(key, item);
      else now.delete(key);
    }
    this.h.setSel([...now.values()]);
  }

  private within(a: Pointer, b: Pointer): Item[] {
    const { def, m } = this.T.ctx();
    const { cam, model } = this.h;
    // The direction is read before the corners are sorted, as the sorted rectangle no longer tells
    // which way it was drawn.
    const crossing = b.x < a.x;
    const [x0, x1, y0, y1] = [Math.min(a.x, b.x), Math.max(a.x, b.x), Math.min(a.y, b.y), Math.max(a.y, b.y)];
    const vp = cam.viewProj();
    const on = (p: Vec3, at: Matrix) => cam.project(apply(at, p), vp);
    const inside = (p: readonly number[] | null) => !!p && p[0] >= x0 && p[0] <= x1 && p[1] >= y0 && p[1] <= y1;
    const line = (p: Vec3, q: Vec3, at: Matrix) => {
      const [A, B] = [on(p, at), on(q, at)];
      // A crossing box takes a line if any part of it lies inside, even when both ends are
      // outside. The other kind needs both ends inside. A corner that can't be projected counts as
      // outside in either case.
      return crossing ? !!A && !!B && segRect(A, B, x0, y0, x1, y1) : inside(A) && inside(B);
    };
    const found: Item[] = [];
    const corner = (v: number) => def.verts.get(v)!;
    // Soft and hidden edges can only be boxed while they are shown dashed.
    for (const [id, edge] of def.edges) if (((!edge.soft && !edge.hidden) || this.h.softDashed) && line(corner(edge.a), corner(edge.b), m)) found.push({ t: 'e', id });
    for (const [id, { loops, hidden }] of def.faces) {
      const sides = loops.flatMap((loop) => loop.map((v, i) => line(corner(v), corner(loop[(i + 1) % loop.length]), m)));
      // A face is judged by its sides alone, so a crossing box drawn wholly within a large face,
      // touching none of its sides, doesn't take it.
      if (!hidden && (crossing ? sides.some(Boolean) : sides.every(Boolean))) found.push({ t: 'f', id });
    }
    for (const [id, inst] of def.insts) {
      const own = model.def(inst.def);
      if (!own || inst.hidden) continue;
      const sides: boolean[] = [];
      // Walks all that is nested in the instance, each part with its own placement, so a group is
      // judged by the edges of its whole content.
      model.walk((each, at) => {
        for (const edge of each.edges.values()) sides.push(line(each.verts.get(edge.a)!, each.verts.get(edge.b)!, at));
      }, own, mmul(m, inst.m));
      // The length is tested because every() is true for an empty list: a group without edges
      // would otherwise be taken by any box drawn to the right.
      if (sides.length && (crossing ? sides.some(Boolean) : sides.every(Boolean))) found.push({ t: 'i', id });
    }
    // Guides are looked at only when no group is open, and only guide points; one with a direction
    // is a line without ends and can't lie in a box.
    if (!this.h.path.length) for (const [id, { p, d }] of model.guides) if (!d && inside(cam.project(p, vp))) found.push({ t: 'g', id });
    return found;
  }

  /// A length for the one selected edge, or "/3" to cut it, or a curve, into parts.
  override value(value: TypedValue): boolean {
    const edges = this.h.sel;
    if (edges.length === 1 && edges[0].t === 'd' && value.kind === 'len') return sizeDim(this.T, edges[0].id, value.v);
    if (edges.length === 1 && edges[0].t === 's' && value.kind === 'len') {
      const { id } = edges[0];
      return !!this.T.step(t('m3d.undo.section'), (_, model) => {
        const plane = model.sections.get(id)!;
        // The typed length is a distance to move along the normal from where the plane is now, not
        // a position. Typing 2 twice moves it by 4.
        return model.sections.set(id, { ...plane, p: add(plane.p, plane.n, value.v) });
      });
    }
    // A typed value goes to the last copy only while the selection is still the one that copy
    // left. After another selection the same text means a length or a division again.
    if (this.T.lastCopy?.sel === signature(edges) && copyRow(this.T, value)) return true;
    const { def } = this.T.ctx();
    // Gathers the curves of all selected items, where anything but an edge, or an edge without a
    // curve, counts as undefined. Several items pass only if the set holds one real curve; a
    // single edge passes with or without one.
    const curves = new Set(edges.map((item) => (item.t === 'e' ? def.edges.get(item.id)?.curve : undefined)));
    const [curve] = curves;
    if (!edges.length || edges[0].t !== 'e' || (edges.length > 1 && (curves.size > 1 || !curve))) return false;
    const { id } = edges[0];
    if (value.kind === 'divide') {
      // One selected piece is enough to divide its whole curve; only a straight edge is divided by
      // itself. The new parts become the selection.
      const made = this.T.step(t('m3d.undo.divide'), (now) => (curve ? divideCurve(now, curve, value.n) : divideEdge(now, id, value.n)));
      if (made) this.h.setSel(made.map((each) => ({ t: 'e', id: each })));
      this.h.print(t('m3d.tool.divided', { n: value.n }), 'done');
      return true;
    }
    if (value.kind !== 'len' || edges.length > 1) return false;
    const { model, path } = this.h;
    this.T.run(() => {
      model.change(t('m3d.tool.edge_length'), () => setEdgeLength(model, path, id, value.v), [def.id]);
      this.h.print(t('m3d.tool.edge_set', { len: this.fmt(value.v) }), 'done');
    });
    return true;
  }

  override cancel(): void {
    // Aborts only a change that this tool opened; a box or a plain press has none.
    if (this.carried) this.h.model.abort();
    [this.busy, this.start, this.dim, this.plane, this.lamp, this.carried] = [false, null, null, null, null, false];
  }
}

/// Whether a part of a line lies in a rectangle (Liang and Barsky).
export function segRect(A: readonly number[], B: readonly number[], x0: number, y0: number, x1: number, y1: number): boolean {
  // The line is followed from 0 at A to 1 at B, and each side of the rectangle narrows the stretch
  // that can be inside. From (0,5) to (10,5) with x from 4 to 6 and y from 0 to 10, the left side
  // raises from to 0.4 and the right side lowers to to 0.6, so a part lies inside.
  const [dx, dy] = [B[0] - A[0], B[1] - A[1]];
  let [from, to] = [0, 1];
  for (const [p, q] of [[-dx, A[0] - x0], [dx, x1 - A[0]], [-dy, A[1] - y0], [dy, y1 - A[1]]]) {
    // The line runs parallel to this side: it is either wholly outside it, or the side sets no
    // limit. Skipping it also avoids a division by zero, and makes a line of no length work as a
    // point.
    if (p === 0) {
      if (q < 0) return false;
      continue;
    }
    const r = q / p;
    // A negative p means the line enters across this side, so it can only raise the start; a
    // positive one means it leaves and can only lower the end. Once the two pass each other
    // nothing is left inside.
    if (p < 0) {
      if (r > to) return false;
      from = Math.max(from, r);
    } else {
      if (r < from) return false;
      to = Math.min(to, r);
    }
  }
  return true;
}

/**
 * One class for three tools, told apart by their name. It only moves the camera and never opens a
 * change in the model.
 */
export class CamTool extends Tool {
  private last: Pointer | null = null;
  private press: Pointer | null = null;
  private pivot: Vec3 | null = null;
  override get hint(): string {
    return t(this.name === 'orbit' ? 'm3d.tool.drag_to_orbit_middle_drag_orbits' : this.name === 'pan' ? 'm3d.tool.drag_to_pan_shift_middle_drag' : 'm3d.tool.drag_up_and_down_to_zoom');
  }

  override down(at: Pointer): void {
    [this.last, this.press] = [at, at];
    // The pivot is looked up once per press, so the view turns about the same point for the whole
    // drag even when other things come under the pointer. It is null when the press hits nothing.
    this.pivot = this.h.scene().hit(this.h.cam.ray(at.x, at.y))?.p ?? null;
  }
  override move(at: Pointer): void {
    const { last, press, pivot } = this;
    if (!last || !press || !at.dragging) return;
    const [dx, dy] = [at.x - last.x, at.y - last.y];
    const { cam } = this.h;
    // The exponent makes zooming even: 10 pixels one way give a factor of about 1.105, and 10 back
    // undo it exactly, in however many moves they come. The press stays the centre throughout.
    if (this.name === 'zoom') cam.zoomAt(Math.exp(0.01 * dy), press.x, press.y);
    else if (this.name === 'pan' || at.shift) cam.pan(dx, dy, pivot);
    else cam.orbit(dx, dy, pivot);
    // Each move is measured from the one before, so the start has to move along or the same
    // distance would be applied again.
    this.last = at;
    this.h.changed(true);
  }
  override up(): void {
    this.last = null;
  }
  override cancel(): void {
    this.last = null;
  }
}
