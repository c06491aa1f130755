/// Offset, eraser, paint and tape.

import { nearestOn, type Point } from '../../base/plane';
import { t } from '../../shell/texts/i18n';
import { curveEdges, newCurve } from '../geometry/curves';
import { type Def, edgeBetween, faceNormal, frame, pointOf, to2 } from '../geometry/def';
import { addPolygon } from '../geometry/regions';
import { imagePaint, readPicture, type Row, tiled } from '../geometry/paint';
import { connected, deleteSel, type Item, signature } from '../geometry/selection';
import { offsetFacePts } from '../geometry/surface';
import { add, apply, distance, EPS, length, sub, unit, type Vec3 } from '../geometry/vec';
import type { Step } from '../model/model';
import type { TypedValue } from '../units/typed-value';
import { rayAt, type Snap } from '../view/infer';
import { isSamePath, isWithin, rayPlane, worldNormal } from '../view/scene';
import { ClickTool } from './draw';
import { type Pointer, Tool } from './tool';

/// Draws a face's border again at a distance, inside or outside.
export class OffsetTool extends ClickTool {
  override vcbLabel = t('m3d.vcb.distance');
  /**
   * Distances are taken in the plane of the face and the snap is asked without a lock, so locking
   * an axis has no use here.
   */
  override lockable = false;
  private face: number | null = null;
  private loop = 0;
  private d = 0;
  /**
   * The side that was drawn on is stored as a sign, since a length typed later says only how far,
   * not inside or outside.
   */
  private again2: { face: number; loop: number; sign: number } | null = null;
  override get hint(): string {
    return t(this.face === null ? 'm3d.tool.offset_start' : 'm3d.tool.offset_end');
  }

  private faceAt(at: Pointer): number | null {
    const hit = this.h.scene().hit(rayAt(this.h.cam, at.x, at.y));
    // Only a face lying directly in the open group counts; one inside a nested group has a longer
    // path and gives null.
    return hit && isSamePath(hit.placed.path, this.h.path) ? hit.id : null;
  }

  /// How far the pointer is from the nearest side of the face: below zero inside it.
  private measure(at: Pointer): void {
    const { def, m, inv } = this.T.ctx();
    const face = def.faces.get(this.face!);
    if (!face) return;
    const n = worldNormal({ def, m, inv, path: this.h.path }, this.face!);
    const on = apply(m, pointOf(def, face.loops[0][0]));
    const snap = this.T.snap(at, { lock: null, plane: { p: on, n } });
    // Only point snaps are taken as they are; for the rest the pointer's own place on the plane is
    // used, so the distance follows the hand instead of sticking to edges.
    const flat = ['end', 'mid', 'center'].includes(snap.kind) ? snap.p : rayPlane(rayAt(this.h.cam, at.x, at.y), on, n)?.p;
    if (!flat) return;
    const own = frame(faceNormal(def, face));
    // The point goes back to local coordinates, because the corners it is measured against are
    // local too; both are then flattened in the same frame.
    const p = to2(own, apply(inv, flat));
    let best = Infinity;
    let inside = false;
    face.loops.forEach((loop, i) => {
      const poly = loop.map((v) => to2(own, pointOf(def, v)));
      poly.forEach((a, k) => {
        const b = poly[(k + 1) % poly.length];
        const s = nearestOn(p, a, b);
        const q: Point = [a[0] + (b[0] - a[0]) * s, a[1] + (b[1] - a[1]) * s];
        const away = Math.hypot(p[0] - q[0], p[1] - q[1]);
        if (away < best) [best, this.loop] = [away, i];
        // Each side crossed to the right of the point flips inside. In a square from 0 to 10, the
        // point (2, 5) crosses only the side at x 10, so it is inside and d is -2. Running over
        // all loops makes a hole count as outside. Level sides fail the first test, which prevents
        // a division by zero.
        if (a[1] > p[1] !== b[1] > p[1] && p[0] < ((b[0] - a[0]) * (p[1] - a[1])) / (b[1] - a[1]) + a[0]) inside = !inside;
      });
    });
    this.d = inside ? -best : best;
  }

  private points(): Vec3[] | null {
    const { def, m } = this.T.ctx();
    try {
      return offsetFacePts(def, this.face!, this.d)[this.loop].map((p) => apply(m, p));
    } catch {
      // A distance at which no offset can be built is an ordinary state while moving: the outline
      // disappears from the preview and the number stays.
      return null;
    }
  }

  override move(at: Pointer): void {
    this.at = at;
    if (this.face === null) {
      const id = this.faceAt(at);
      return this.h.overlay(id === null ? null : { hover: [{ t: 'f', id }] });
    }
    this.measure(at);
    const points = this.points();
    this.h.vcb(this.vcbLabel, this.fmt(Math.abs(this.d)));
    this.h.overlay({ shapes: points ? [{ points, closed: true }] : [], tip: this.fmt(Math.abs(this.d)) });
  }

  protected override pickPoint(at: Pointer): void {
    if (this.face !== null) {
      // Measures once more at the click itself, so that d and loop belong to this point and not to
      // the last move.
      this.move(at);
      return this.draw();
    }
    this.face = this.faceAt(at);
    if (this.face === null) return this.noFace(at, 'm3d.tool.offset_works_on_a_face');
    // Starting from zero means that a click without any movement draws nothing, since draw passes
    // over distances that small.
    [this.busy, this.d] = [true, 0];
    this.refresh();
  }

  private work(face: number, loop: number, d: number): (def: Def) => unknown {
    return (def) => {
      // The points and the corners are read before addPolygon alters the definition, as that may
      // change the very face they come from.
      const points = offsetFacePts(def, face, d)[loop];
      const corners = def.faces.get(face)!.loops[loop];
      // Collects the curve of each side. A straight side, or one whose edge is not found, puts
      // undefined into the set, so a mixed border has more than one entry.
      const curves = new Set(corners.map((v, i) => def.edges.get(edgeBetween(def, v, corners[(i + 1) % corners.length]) ?? -1)?.curve));
      const [curve] = curves;
      // Only a border that is one curve all round is offset as a curve, of the kind named before
      // the colon: "circle:7" gives "circle". A border of straight sides has the single entry
      // undefined and stays plain.
      addPolygon(def, points, undefined, curves.size === 1 && curve ? newCurve(def, curve.split(':')[0]) : undefined);
    };
  }

  private draw(): void {
    // Taken out first because cancel sets face back to null before the end of this method.
    const { face, loop, d } = this;
    if (face === null || Math.abs(d) <= EPS) return;
    const before = this.h.model.lastStep;
    this.T.step(t('m3d.undo.offset'), this.work(face, loop, d));
    // If the edit left no new step, the earlier memory stands untouched and is not tied to an
    // offset that was not made.
    if (this.h.model.lastStep !== before) {
      this.remember(this.h.model.lastStep);
      this.again2 = { face, loop, sign: Math.sign(d) };
    }
    this.cancel();
    this.h.overlay(null);
    this.refresh();
  }

  override value(value: TypedValue): boolean {
    if (value.kind !== 'len' || Math.abs(value.v) <= EPS) return false;
    if (this.face !== null) {
      // Without a side from the pointer the offset goes inside. With d at -0.5, typing 2 gives -2,
      // and a negative value goes to the opposite side.
      this.d = value.v * (Math.sign(this.d) || -1);
      this.draw();
      return true;
    }
    const before = this.again2;
    // After drawing, the stored sign takes the place of the pointer, and again declines if another
    // step came in between.
    return !!before && this.again(this.work(before.face, before.loop, before.sign * value.v));
  }

  override cancel(): void {
    [this.busy, this.face] = [false, null];
    this.h.vcb(this.vcbLabel, '');
  }
}

/// An edge of a circle or an arc stands for all of it.
export function wholeCurves(def: Def, items: readonly Item[]): Item[] {
  const all = items.flatMap((item): Item[] => {
    const curve = item.t === 'e' && def.edges.get(item.id)?.curve;
    return curve ? curveEdges(def, curve).map((id) => ({ t: 'e', id })) : [item];
  });
  // Two edges of one circle each expand to the whole circle, so equal signatures are folded into
  // one item.
  return [...new Map(all.map((item) => [signature([item]), item])).values()];
}

/// Deletes items of the open group, with guides and dimensions.
export function deleteItems(T: Tool['T'], items: readonly Item[], label = t('m3d.undo.erase')): void {
  T.step(label, (def, model) => {
    for (const { t: kind, id } of items) {
      if (kind === 'g') model.guides.delete(id);
      if (kind === 'd') model.dims.delete(id);
      if (kind === 's') model.sections.delete(id);
      if (kind === 'l') model.lights.delete(id);
    }
    deleteSel(def, items);
    // Comes last, so that it works on the model with the items already gone.
    model.purge();
  });
}

export class EraseTool extends Tool {
  private taken: Item[] = [];
  override get hint(): string {
    return t('m3d.tool.erase');
  }

  private take(at: Pointer): void {
    const item = this.T.pickAt(at);
    // Faces are passed over, so sweeping across a surface collects just the edges and other things
    // met on the way.
    if (!item || item.t === 'f') return;
    // The pointer meets the same edge many times in a drag, so items already taken are compared by
    // signature and not added twice.
    for (const each of wholeCurves(this.T.ctx().def, [item])) if (!this.taken.some((other) => signature([other]) === signature([each]))) this.taken.push(each);
  }

  override down(at: Pointer): void {
    // A press only starts collecting. The model stays unchanged until the release, and cancel can
    // therefore drop the whole sweep.
    [this.busy, this.taken] = [true, []];
    this.take(at);
    this.h.overlay({ hover: this.taken });
  }
  override move(at: Pointer): void {
    if (this.busy && at.dragging) {
      this.take(at);
      return this.h.overlay({ hover: this.taken });
    }
    const item = this.T.pickAt(at);
    this.h.overlay(item && item.t !== 'f' ? { hover: wholeCurves(this.T.ctx().def, [item]) } : null);
  }
  override up(at: Pointer): void {
    // The list is held here because cancel puts an empty one in its place.
    const { taken } = this;
    this.cancel();
    this.h.overlay(null);
    if (!taken.length) return;
    if (!at.ctrl && !at.shift) return deleteItems(this.T, taken);
    this.T.step(t(at.ctrl ? 'm3d.undo.soften' : 'm3d.undo.hide'), (def) => {
      for (const { t: kind, id } of taken) {
        // Softening and hiding apply to edges alone; anything else in the sweep is left as it is.
        // With both keys held, Ctrl decides.
        const edge = kind === 'e' && def.edges.get(id);
        if (edge && at.ctrl) edge.soft = true;
        else if (edge) edge.hidden = true;
      }
    });
  }
  override cancel(): void {
    [this.busy, this.taken] = [false, []];
  }
}

export class PaintTool extends Tool {
  /**
   * Keeps what a width typed afterwards needs: the step to amend, the faces, and the definition by
   * id.
   */
  private last: { step: Step | null; faces: number[]; def: string } | null = null;
  override vcbLabel = this.T.picture ? t('m3d.vcb.width') : '';
  override get hint(): string {
    return t(this.T.picture ? 'm3d.tool.paint_picture' : 'm3d.tool.paint');
  }

  private under(at: Pointer): Item | null {
    const hit = this.h.scene().hit(rayAt(this.h.cam, at.x, at.y), (placed) => isWithin(placed.path, this.h.path));
    if (!hit) return null;
    // For a face deeper down, the group directly inside the open one is meant. With the open path
    // [4] and a hit at [4, 9, 2], that is 9.
    return isSamePath(hit.placed.path, this.h.path) ? { t: 'f', id: hit.id } : { t: 'i', id: hit.placed.path[this.h.path.length] };
  }

  override move(at: Pointer): void {
    const item = this.under(at);
    this.h.overlay(item ? { hover: [item] } : null);
  }

  override down(at: Pointer): void {
    const item = this.under(at);
    if (!item) return;
    const { def } = this.T.ctx();
    const thing = item.t === 'f' ? def.faces.get(item.id) : def.insts.get(item.id);
    const { picture } = this.T;
    if (at.alt) {
      const found = readPicture(thing?.color);
      // A row tells how much of the picture passes per unit of length, so the size is one over its
      // length: (0.5, 0, 0) gives 2.
      const size = (row: Row) => 1 / Math.hypot(row[0], row[1], row[2]);
      this.T.picture = found && { id: found.id, width: size(found.u), height: size(found.v), avg: found.avg };
      // Picking something unpainted stores the empty text, which later takes paint off instead of
      // putting it on.
      if (!found) this.T.paintColor = thing?.color ?? '';
      return this.h.toolSet(this.name);
    }
    if (picture && item.t !== 'f') return this.h.print(t('m3d.tool.pictures_lie_on_faces'));
    const color = this.T.paintColor || undefined;
    // Clicking on a selected item paints the whole selection; clicking elsewhere leaves the
    // selection out and paints the one item.
    const selected = this.h.sel.some((each) => signature([each]) === signature([item])) ? this.h.sel : [item];
    // Ctrl comes before Shift. Shift takes the faces of equal colour, and since undefined equals
    // undefined, an unpainted face gathers all unpainted ones.
    const whole = at.ctrl ? connected(def, [item]) : at.shift && item.t === 'f' ? [...def.faces].filter(([, face]) => face.color === thing?.color).map(([id]): Item => ({ t: 'f', id })) : selected;
    if (picture) {
      const faces = whole.flatMap((each) => (each.t === 'f' ? [each.id] : []));
      const before = this.h.model.lastStep;
      this.T.step(t('m3d.undo.paint'), (now) => this.cover(now, faces));
      const step = this.h.model.lastStep;
      this.last = step === before ? null : { step, faces, def: def.id };
      return this.h.vcb(this.vcbLabel, this.fmt(picture.width));
    }
    this.T.step(t('m3d.undo.paint'), (now) => {
      for (const { t: kind, id } of whole) {
        // A selection may also hold edges or guides, which take no paint and are skipped.
        const each = kind === 'f' ? now.faces.get(id) : kind === 'i' ? now.insts.get(id) : null;
        if (!each) continue;
        if (color) each.color = color;
        else delete each.color;
      }
    });
  }

  private cover(def: Def, faces: readonly number[]): void {
    // The picture is read at the time of the call, so value can set the new size first and then
    // run this again over the same faces.
    const { id, width, height, avg } = this.T.picture!;
    for (const each of faces) {
      const face = def.faces.get(each);
      if (!face) continue;
      // Tiling is worked out per face from its normal, because one pair of directions would not
      // suit faces that point different ways.
      const { u, v } = tiled(faceNormal(def, face), width, height);
      face.color = imagePaint(id, u, v, avg);
    }
  }

  /// Another width for the picture, also on the faces that were just painted.
  override value(value: TypedValue): boolean {
    const { picture } = this.T;
    if (!picture || value.kind !== 'len' || value.v <= EPS) return false;
    // The height follows in proportion: a picture of 2 by 1 with 3 typed becomes 3 by 1.5. The new
    // size also holds for faces painted later.
    this.T.picture = { ...picture, width: value.v, height: (value.v * picture.height) / picture.width };
    const { last } = this;
    if (last) this.h.model.amendLast(last.step, (model) => this.cover(model.def(last.def)!, last.faces), [last.def]);
    this.h.vcb(this.vcbLabel, this.fmt(value.v));
    this.h.changed();
    return true;
  }
}

/// Measures, and leaves a guide: a parallel line from an edge, a point from anywhere else.
export class TapeTool extends ClickTool {
  override vcbLabel = t('m3d.vcb.length');
  private from: Snap | null = null;
  private cur: Vec3 | null = null;
  private guides = true;
  private last: { from: Snap; way: Vec3 } | null = null;
  override get hint(): string {
    return `${t(this.from ? 'm3d.tool.tape_end' : 'm3d.tool.tape_start')} ${t(this.guides ? 'm3d.tool.tape_guides' : 'm3d.tool.tape_only')}`;
  }

  /// Square to the edge that it began on: a guide beside an edge is as far as it says.
  private square(p: Vec3): Vec3 {
    const { edge, p: from, kind } = this.from!;
    if (kind !== 'edge' || !edge) return p;
    const u = unit(sub(edge.b, edge.a));
    const way = sub(p, from);
    const along = way[0] * u[0] + way[1] * u[1] + way[2] * u[2];
    return add(p, u, -along);
  }

  override move(at: Pointer): void {
    this.at = at;
    const snap = this.T.snap(at, this.from ? { from: this.from.p } : {});
    if (!this.from) return this.show(snap);
    this.cur = this.square(snap.p);
    const d = this.fmt(distance(this.from.p, this.cur));
    this.h.vcb(this.vcbLabel, d);
    this.show(snap, { shapes: [{ points: [this.from.p, this.cur], kind: 'guide' }], tip: d });
  }

  protected override pickPoint(at: Pointer): void {
    if (!this.from) {
      this.from = this.T.snap(at);
      this.busy = true;
      return this.refresh();
    }
    // Brings cur up to the click and squares it to the edge, so the guide stands where the preview
    // showed it.
    this.move(at);
    this.finish(sub(this.cur!, this.from.p));
  }

  private guide(from: Snap, way: Vec3): { p: Vec3; d?: Vec3 } {
    const { edge, kind } = from;
    // Only a start on an edge adds the direction d, which makes the guide a line; without it the
    // guide is a point.
    return { p: add(from.p, way), ...(kind === 'edge' && edge && { d: unit(sub(edge.b, edge.a)) }) };
  }

  private finish(way: Vec3): void {
    const from = this.from!;
    // A second pick on the start measures nothing, so the tool stays busy and waits for another.
    if (length(way) <= EPS) return;
    this.h.print(t('m3d.tool.measured', { len: this.fmt(length(way)) }), 'done');
    // The length is reported in either mode, but only a guide leaves a step and something for a
    // later typed value to change.
    if (this.guides) {
      this.T.step(t('m3d.undo.guide'), (_, model) => model.guides.set(model.nextId++, this.guide(from, way)));
      this.remember(this.h.model.lastStep);
      this.last = { from, way };
    }
    this.cancel();
    this.h.overlay(null);
    this.refresh();
  }

  override key(key: string, down: boolean): boolean {
    // Switches on the press and ignores the release, so the choice stays until Ctrl is pressed
    // again.
    if (key !== 'Control' || !down) return false;
    this.guides = !this.guides;
    this.refresh();
    return true;
  }

  override value(value: TypedValue): boolean {
    if (value.kind !== 'len' || Math.abs(value.v) <= EPS) return false;
    // Keeps the direction and replaces the length: a way of (3, 4, 0) with 10 typed gives (6, 8,
    // 0). A negative value goes the opposite way.
    const sized = (way: Vec3): Vec3 => {
      const u = unit(way);
      return [u[0] * value.v, u[1] * value.v, u[2] * value.v];
    };
    if (this.from) {
      const way = this.cur && sub(this.cur, this.from.p);
      // With no direction from the pointer yet, a length alone cannot place the end, so it is
      // declined.
      if (!way || length(way) <= EPS) return false;
      this.finish(sized(way));
      return true;
    }
    const { last, made } = this;
    if (!last || !made) return false;
    // The list of definitions is empty because guides are kept in the model itself. The view is
    // told of a change only if the amendment succeeded.
    return this.h.model.amendLast(made.step, (model) => model.guides.set(model.nextId++, this.guide(last.from, sized(last.way))), []) && (this.h.changed(), true);
  }

  override cancel(): void {
    [this.busy, this.from, this.cur] = [false, null, null];
    this.h.vcb(this.vcbLabel, '');
  }
}
