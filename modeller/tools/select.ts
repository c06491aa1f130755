/// Select: a click picks, Shift adds and takes away, a drag to the right takes what lies wholly in the box, one to the
/// left also what it crosses. Twice on a face takes its edges along, three times all that hangs together; twice on a
/// group opens it. Also the tools that only move the camera.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { connected, faceWithEdges, type Item, signature } from '../geometry/selection';
import type { Def } from '../geometry/def';
import { add, apply, distance, dot, EPS, type Matrix, scale, sub, unit, type Vec3 } from '../geometry/vec';
import { curveInfo, divideEdge } from '../geometry/curves';
import { setCurveRadius } from '../geometry/splines';
import { mmul } from '../geometry/vec';
import type { TypedValue } from '../units/typed-value';
import { wholeCurves } from './edit';
import { editText, offAt } from './mark';
import { type Pointer, Tool } from './tool';
import { transformSel } from '../geometry/selection';
import { translation } from '../geometry/vec';

export class SelectTool extends Tool {
  private start: Pointer | null = null;
  private dim: number | null = null; // under the press
  private carried = false;
  override get hint(): string {
    return t('m3d.tool.click_to_select_drag_left_to');
  }

  override down(at: Pointer): void {
    this.start = at;
    const item = this.T.pickAt(at);
    this.dim = item?.t === 'd' ? item.id : null;
  }

  /// A dimension's line, or its words, go with the pointer.
  private carry(id: number, at: Pointer): void {
    const { model } = this.h;
    if (!this.carried) {
      model.begin();
      this.h.setSel([{ t: 'd', id }]);
    }
    [this.busy, this.carried] = [true, true];
    const dim = model.dims.get(id);
    if (!dim) return;
    const off = offAt(this.T, at, dim);
    model.preview((now) => now.dims.set(id, { ...dim, off }), []);
    this.h.changed();
  }

  override move(at: Pointer): void {
    const { start } = this;
    if (start && at.dragging) {
      if (!at.dragged) return;
      if (this.dim !== null) return this.carry(this.dim, at);
      this.busy = true;
      return this.h.overlay({ rect: { x0: start.x, y0: start.y, x1: at.x, y1: at.y, crossing: at.x < start.x } });
    }
    const item = this.T.pickAt(at);
    this.h.overlay(item ? { hover: wholeCurves(this.T.ctx().def, [item]) } : null);
  }

  override up(at: Pointer): void {
    const { start } = this;
    if (this.carried) {
      this.h.model.commit(t('m3d.undo.dim_moved'));
      this.carried = false;
      this.cancel();
      return this.h.changed();
    }
    this.cancel();
    this.h.overlay(null);
    if (!start) return;
    if (at.dragged) return this.combine(this.within(start, at), at);
    const item = this.T.pickAt(at);
    const { def } = this.T.ctx();
    if (!item && this.h.path.length && !at.shift && !at.ctrl) {
      // a click beside an open group closes it
      this.h.setPath(this.h.path.slice(0, -1));
      return this.h.setSel([]);
    }
    if (item?.t === 'd' && at.count === 2 && this.h.model.dims.get(item.id)?.text) {
      this.h.setSel([item]);
      return void editText(this.T, item.id);
    }
    if (item?.t === 'i' && at.count === 2) {
      this.h.setPath([...this.h.path, item.id]);
      return this.h.setSel([]);
    }
    if (item && at.count === 3 && item.t !== 'i') return this.combine(connected(def, [item]), at);
    if (item && at.count === 2) {
      if (item.t === 'f') return this.combine(faceWithEdges(def, item.id), { ...at, shift: false });
      if (item.t === 'e') {
        const edge = def.edges.get(item.id);
        if (edge?.curve && def.splines.has(edge.curve)) {
          this.T.bending = edge.curve;
          return void this.T.set('curve');
        }
        const beside = [...def.faces].filter(([, { loops }]) => edge && loops.some((loop) => loop.some((v, i) => [v, loop[(i + 1) % loop.length]].sort().join() === [edge.a, edge.b].sort().join())));
        return this.combine([item, ...beside.map(([id]): Item => ({ t: 'f', id }))], at);
      }
    }
    this.combine(item ? [item] : [], at);
  }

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
    const crossing = b.x < a.x;
    const [x0, x1, y0, y1] = [Math.min(a.x, b.x), Math.max(a.x, b.x), Math.min(a.y, b.y), Math.max(a.y, b.y)];
    const vp = cam.viewProj();
    const on = (p: Vec3, at: Matrix) => cam.project(apply(at, p), vp);
    const inside = (p: readonly number[] | null) => !!p && p[0] >= x0 && p[0] <= x1 && p[1] >= y0 && p[1] <= y1;
    const line = (p: Vec3, q: Vec3, at: Matrix) => {
      const [A, B] = [on(p, at), on(q, at)];
      return crossing ? !!A && !!B && segRect(A, B, x0, y0, x1, y1) : inside(A) && inside(B);
    };
    const found: Item[] = [];
    const corner = (v: number) => def.verts.get(v)!;
    for (const [id, edge] of def.edges) if (!edge.soft && !edge.hidden && line(corner(edge.a), corner(edge.b), m)) found.push({ t: 'e', id });
    for (const [id, { loops, hidden }] of def.faces) {
      const sides = loops.flatMap((loop) => loop.map((v, i) => line(corner(v), corner(loop[(i + 1) % loop.length]), m)));
      if (!hidden && (crossing ? sides.some(Boolean) : sides.every(Boolean))) found.push({ t: 'f', id });
    }
    for (const [id, inst] of def.insts) {
      const own = model.def(inst.def);
      if (!own || inst.hidden) continue;
      const sides: boolean[] = [];
      model.walk((each, at) => {
        for (const edge of each.edges.values()) sides.push(line(each.verts.get(edge.a)!, each.verts.get(edge.b)!, at));
      }, own, mmul(m, inst.m));
      if (sides.length && (crossing ? sides.some(Boolean) : sides.every(Boolean))) found.push({ t: 'i', id });
    }
    if (!this.h.path.length) for (const [id, { p, d }] of model.guides) if (!d && inside(cam.project(p, vp))) found.push({ t: 'g', id });
    return found;
  }

  /// A length for the one selected edge, or "/3" to cut it into parts.
  override value(value: TypedValue): boolean {
    const edges = this.h.sel;
    if (edges.length === 1 && edges[0].t === 'd' && value.kind === 'len') return this.setDimension(edges[0].id, value.v);
    if (edges.length !== 1 || edges[0].t !== 'e') return false;
    const { id } = edges[0];
    const { def } = this.T.ctx();
    const edge = def.edges.get(id)!;
    if (value.kind === 'divide') {
      const made = this.T.step(t('m3d.undo.divide'), (now) => divideEdge(now, id, value.n));
      if (made) this.h.setSel(made.map((each) => ({ t: 'e', id: each })));
      this.h.print(t('m3d.tool.divided', { n: value.n }), 'done');
      return true;
    }
    if (value.kind !== 'len') return false;
    if (value.v <= EPS) {
      this.h.print(t('m3d.tool.type_a_length_above_zero'), 'bad');
      return true;
    }
    const [a, b] = [def.verts.get(edge.a)!, def.verts.get(edge.b)!];
    const way = unit(sub(b, a));
    const by = value.v - distance(a, b);
    this.T.step(t('m3d.tool.edge_length'), (now) => stretch(now, edge.b, way, by));
    this.h.print(t('m3d.tool.edge_set', { len: this.fmt(value.v) }), 'done');
    return true;
  }

  /// A dimension between two corners of one group moves its second one, with all beyond.
  private setDimension(id: number, asked: number): boolean {
    const { model } = this.h;
    const dim = model.dims.get(id);
    if (!dim || dim.text) return false;
    if (dim.corner) {
      this.h.print(t('m3d.model.dim_angle_only'), 'bad');
      return true;
    }
    if (dim.round) {
      const { path, curve, kind } = dim.round;
      const [round, held] = [model.roundAt(dim.round), model.context(path)];
      if (!round || !held) throw new Refusal('m3d.model.dim_curve_gone');
      const wanted = kind === 'dia' ? asked / 2 : asked;
      const own = curveInfo(held.def, curve)!.radius;
      model.change(t('m3d.undo.radius'), (now) => setCurveRadius(now.def(held.def.id)!, curve, (own * wanted) / round.r), [held.def.id]);
      this.h.changed();
      this.h.print(t('m3d.tool.dim_set', { len: this.fmt(model.dimLine(dim).length) }), 'done');
      return true;
    }
    const { a, b } = dim;
    const open = model.context(b.path ?? []);
    const [from, to] = [open?.def.verts.get(a.v ?? -1), open?.def.verts.get(b.v ?? -1)];
    if (asked <= EPS) this.h.print(t('m3d.tool.type_a_length_above_zero'), 'bad');
    else if (!open || !from || !to || (a.path ?? []).join() !== (b.path ?? []).join()) this.h.print(t('m3d.tool.dim_held'), 'bad');
    else {
      // the length is one of the world, and the group may be scaled
      const factor = distance(from, to) / model.dimLine(dim).length;
      model.change(t('m3d.undo.dimension'), (now) => stretch(now.def(open.def.id)!, b.v!, unit(sub(to, from)), asked * factor - distance(from, to)), [open.def.id]);
      this.h.changed();
      this.h.print(t('m3d.tool.dim_set', { len: this.fmt(model.dimLine(model.dims.get(id)!).length) }), 'done');
    }
    return true;
  }

  override cancel(): void {
    if (this.carried) this.h.model.abort();
    [this.busy, this.start, this.dim, this.carried] = [false, null, null, false];
  }
}

/// Moves a corner along a direction with all that hangs on it there or beyond, so that a box stays a box.
function stretch(def: Def, v: number, way: Vec3, by: number): void {
  const b = def.verts.get(v)!;
  const there = new Set([...def.verts].filter(([, p]) => dot(sub(p, b), way) > -EPS).map(([each]) => each));
  const near = [...def.edges].find(([, edge]) => edge.a === v || edge.b === v);
  const items = (near ? connected(def, [{ t: 'e', id: near[0] }]) : []).filter((item) => {
    const each = item.t === 'e' && def.edges.get(item.id);
    return each && there.has(each.a) && there.has(each.b);
  });
  if (items.length) transformSel(def, items, translation(scale(way, by)));
  else def.verts.set(v, add(b, way, by));
}

/// Whether a part of a line lies in a rectangle (Liang and Barsky).
export function segRect(A: readonly number[], B: readonly number[], x0: number, y0: number, x1: number, y1: number): boolean {
  const [dx, dy] = [B[0] - A[0], B[1] - A[1]];
  let [from, to] = [0, 1];
  for (const [p, q] of [[-dx, A[0] - x0], [dx, x1 - A[0]], [-dy, A[1] - y0], [dy, y1 - A[1]]]) {
    if (p === 0) {
      if (q < 0) return false;
      continue;
    }
    const r = q / p;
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

export class CamTool extends Tool {
  private last: Pointer | null = null;
  private press: Pointer | null = null;
  private pivot: Vec3 | null = null;
  override get hint(): string {
    return t(this.name === 'orbit' ? 'm3d.tool.drag_to_orbit_middle_drag_orbits' : this.name === 'pan' ? 'm3d.tool.drag_to_pan_shift_middle_drag' : 'm3d.tool.drag_up_and_down_to_zoom');
  }

  override down(at: Pointer): void {
    [this.last, this.press] = [at, at];
    this.pivot = this.h.scene().hit(this.h.cam.ray(at.x, at.y))?.p ?? null;
  }
  override move(at: Pointer): void {
    const { last, press, pivot } = this;
    if (!last || !press || !at.dragging) return;
    const [dx, dy] = [at.x - last.x, at.y - last.y];
    const { cam } = this.h;
    if (this.name === 'zoom') cam.zoomAt(Math.exp(0.01 * dy), press.x, press.y);
    else if (this.name === 'pan' || at.shift) cam.pan(dx, dy, pivot);
    else cam.orbit(dx, dy, pivot);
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
