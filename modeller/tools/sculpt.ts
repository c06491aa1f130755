/// Kneading: a brush on the surface of a mesh. A drawn group becomes a mesh, fine enough for the brush, when it is first
/// touched.

import { t } from '../../shell/texts/i18n';
import type { MeshDef } from '../geometry/mesh-def';
import { below, dab, drag, type Held, hitMesh, within } from '../geometry/sculpt';
import { add, apply, applyDir, cross, det3, distance, invert, length, type Matrix, mmul, sub, unit, type Vec3 } from '../geometry/vec';
import { ensureMesh, meshStroke, type Stroke } from '../model/mesh-edit';
import type { TypedValue } from '../units/typed-value';
import { rayAt } from '../view/infer';
import { rayPlane, worldNormal } from '../view/scene';
import { type Pointer, Tool } from './tool';

const FINE = 12_000; // triangles of a group that is about to be kneaded
/**
 * With a radius of 0.5 a dab falls every 0.1 along the stroke, so neighbouring dabs overlap well
 * and leave no separate dents.
 */
const APART = 0.2; // of the radius, from one dab to the next
const LARGER = 1.25; // a step of the brush's size

/**
 * The mesh under the brush with the matrices to go between it and the world. Hits and normals are
 * turned into the mesh's own coordinates with inv before they reach the geometry functions, and
 * results for the overlay come back through m.
 */
interface Touched {
  def: MeshDef;
  m: Matrix; // of the mesh in the world
  inv: Matrix;
  size: number; // of a metre in the mesh, in the world
}

export class SculptTool extends Tool {
  override vcbLabel = t('m3d.vcb.radius');
  /**
   * Everything one stroke needs from press to release, and null between strokes. For a grab, held
   * keeps the points taken at the press and from is where that was in the world; for the other
   * brushes last is the place of the latest dab, in the mesh.
   */
  private on: (Touched & { stroke: Stroke; last: Vec3; held: Held[] | null; from: Vec3; way(v: Vec3): Vec3; felt: boolean; tris: { at: string; tri: ReturnType<MeshDef['mesh']['triangulate']> } }) | null = null;
  override get hint(): string {
    return t('m3d.tool.sculpt');
  }

  /// Half a metre, or what suits a small model.
  private get radius(): number {
    // A brush radius of zero counts as not chosen. The fallback is an eighth of the model's
    // diagonal, at most half a metre: a diagonal of 2 gives 0.25, one of 4 or more gives 0.5.
    const box = this.h.model.box();
    return this.T.brush.radius || (box ? Math.min(0.5, distance(box.min, box.max) / 8) : 0.5);
  }

  private ring(p: Vec3, n: Vec3): void {
    // The helper axis must not be parallel to n, or the cross product would vanish and unit would
    // have no direction to give. So a normal close to z is crossed with x instead.
    const u = unit(cross(Math.abs(n[2]) < 0.9 ? [0, 0, 1] : [1, 0, 0], n));
    const v = cross(n, u);
    const { radius } = this;
    const circle = Array.from({ length: 40 }, (_, i) => add(add(p, u, Math.cos((i * Math.PI) / 20) * radius), v, Math.sin((i * Math.PI) / 20) * radius));
    this.h.overlay({ shapes: [{ points: circle, closed: true, kind: 'axis-z' }] });
  }

  /// The placement of the open group under the pointer.
  private under(at: Pointer): { id: number | undefined; p: Vec3; n: Vec3; face: number } | null {
    const { path } = this.h;
    // Accepts whatever lies at or below the open path. The id that follows that path names the
    // instance to knead, and it is undefined when the hit belongs to the open group itself.
    const hit = this.h.scene().hit(rayAt(this.h.cam, at.x, at.y), (placed) => path.every((id, i) => placed.path[i] === id));
    return hit && { id: hit.placed.path[path.length], p: hit.p, n: worldNormal(hit.placed, hit.id), face: hit.id - 1 };
  }

  override move(at: Pointer): void {
    this.at = at;
    const { on } = this;
    // a button that was let go elsewhere
    if (on && !at.dragging) return this.up();
    if (on) return this.go(at, on);
    const found = this.under(at);
    if (found) this.ring(found.p, found.n);
    else this.h.overlay(null);
    this.h.vcb(this.vcbLabel, this.fmt(this.radius));
  }

  override down(at: Pointer): void {
    this.at = at;
    const found = this.under(at);
    if (!found) return;
    if (found.id === undefined) return this.h.print(t('m3d.mesh.pick_a_group'));
    const { def: holder, m: above } = this.T.ctx();
    const { model } = this.h;
    const inst = holder.insts.get(found.id)!;
    if (model.def(inst.def)?.kind !== 'mesh') {
      // Turning the group into a mesh is an undo step of its own, done before the stroke begins,
      // so undoing the stroke leaves the mesh in place.
      const made = this.T.step(t('m3d.undo.to_mesh'), (now) => ensureMesh(model, now, found.id!, FINE).id);
      if (!made) return;
      this.h.print(t('m3d.tool.is_a_mesh_now'));
    }
    const placed = this.T.ctx().def.insts.get(found.id)!;
    const def = model.def(placed.def) as MeshDef;
    const m = mmul(above, placed.m);
    // The cube root of the determinant is the mean scale. A group scaled by 2 on each axis has
    // determinant 8 and size 2, so a brush of 0.5 in the world is 0.25 in the mesh. The absolute
    // value keeps a mirrored group's size positive.
    const [inv, size] = [invert(m), Math.cbrt(Math.abs(det3(m)))];
    const p = apply(inv, found.p);
    const n = unit(applyDir(inv, found.n));
    const there = below(def, found.face, p, n);
    // A grab chooses its points once, here, and moves the same ones until release. The other
    // brushes find theirs anew at each dab, and the first dab falls at the press, so a click
    // without a drag works too.
    const held = this.T.brush.kind === 'grab' ? within(def.mesh, there.p, this.radius / size, there.n) : null;
    this.on = { def, m, inv, size, stroke: meshStroke(model, def.id), last: p, held, from: found.p, way: there.way, felt: !!held?.length, tris: { at: '', tri: { n: 0, tri: new Int32Array() } } };
    this.busy = true;
    if (!held) this.press(this.on, there.p, there.n, at);
    this.h.changed();
  }

  private press(on: NonNullable<SculptTool['on']>, p: Vec3, n: Vec3, at: Pointer): void {
    const { kind, strength } = this.T.brush;
    const { size, stroke } = on;
    const felt = stroke.dab((mesh) => dab(mesh, n, { kind: at.shift ? 'smooth' : kind, p, radius: this.radius / size, strength, inward: at.ctrl }));
    on.felt ||= felt === true;
  }

  private go(at: Pointer, on: NonNullable<SculptTool['on']>): void {
    const ray = rayAt(this.h.cam, at.x, at.y);
    const { def, inv, m, stroke, held, from, tris } = on;
    // The way is measured from the press and not from the previous move, so held points are placed
    // by the whole drag each time and small errors don't add up.
    if (held) {
      // along with the pointer, as far from the eye as it was taken
      const to = rayPlane(ray, from, this.h.cam.axes().z)?.p;
      if (!to) return;
      const way = on.way(applyDir(inv, sub(to, from)));
      stroke.dab((mesh) => drag(mesh, held, way));
      this.ring(to, this.h.cam.axes().z);
      return this.h.changed();
    }
    const { shown } = def;
    // Triangulating is only repeated when one of these three values changes; otherwise the
    // triangles of the previous move serve again for the hit test.
    const key = `${shown.uid} ${shown.topo} ${shown.liveTopo}`;
    if (tris.at !== key) Object.assign(tris, { at: key, tri: shown.triangulate() });
    const hit = hitMesh(shown, tris.tri, apply(inv, ray.o), applyDir(inv, ray.d));
    if (!hit) return;
    const n = unit(applyDir(m, hit.n));
    const way = sub(hit.p, on.last);
    const step = (this.radius / on.size) * APART;
    // Dabs are spaced by distance and not by pointer events. With a step of 0.1 and a way of 0.35
    // there are three, at 0.1, 0.2 and 0.3. A way of zero gives no dabs, so the division by its
    // length is never reached. The cap of 40 bounds the work of one move.
    const count = Math.min(40, Math.floor(length(way) / step));
    for (let i = 1; i <= count; i++) {
      const there = below(def, hit.face, add(on.last, way, (i * step) / length(way)), hit.n);
      this.press(on, there.p, there.n, at);
    }
    // Moves on to the last dab and not to the pointer, so the remaining 0.05 of the example counts
    // towards the next move. Without this, slow strokes would leave no dabs at all.
    if (count) on.last = add(on.last, way, (count * step) / length(way));
    this.ring(apply(m, hit.p), n);
    this.h.changed();
  }

  override up(): void {
    const { on } = this;
    // Leaves early without a stroke, since move also calls this when it finds the button released.
    if (!on) return;
    [this.on, this.busy] = [null, false];
    on.stroke.end(t('m3d.undo.sculpt'));
    if (!on.felt) this.h.print(t('m3d.tool.sculpt_coarse'));
    this.h.changed();
  }

  override cancel(): void {
    this.on?.stroke.cancel();
    [this.on, this.busy] = [null, false];
  }

  /**
   * The radius is read at each dab, so a change during a stroke applies from the next dab on.
   * Points already held by a grab stay as they were chosen.
   */
  private resize(radius: number): void {
    this.T.brush.radius = radius;
    this.h.vcb(this.vcbLabel, this.fmt(radius));
    this.relock();
  }

  override key(key: string, down: boolean): boolean {
    if (!down || (key !== '[' && key !== ']')) return false;
    // The two keys undo each other: 0.5 grows to 0.625 and shrinks back to 0.5.
    this.resize(this.radius * (key === ']' ? LARGER : 1 / LARGER));
    return true;
  }

  override value(value: TypedValue): boolean {
    if (value.kind !== 'len' || value.v <= 0) return false;
    this.resize(value.v);
    return true;
  }
}
