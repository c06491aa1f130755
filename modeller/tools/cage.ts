/// Shaping a mesh by the points of a cage around it. Shift adds points to those that move together.

import { t } from '../../shell/texts/i18n';
import { cageAround, cageLines, cagePoints, type Lattice, pullCage } from '../geometry/lattice';
import { MeshDef } from '../geometry/mesh-def';
import { add, apply, applyDir, distance, invert, length, type Matrix, mmul, scale, sub, unit, type Vec3 } from '../geometry/vec';
import { BENDABLE, ensureMesh, meshStroke, type Stroke } from '../model/mesh-edit';
import type { Step } from '../model/model';
import type { TypedValue } from '../units/typed-value';
import { rayAt } from '../view/infer';
import { closest, rayPlane } from '../view/scene';
import { type Pointer, Tool } from './tool';

/**
 * Lets a mesh be shaped by dragging the points of a lattice around it. A press on a point starts a
 * drag; a press elsewhere puts a cage around the clicked group or selects one that has its cage
 * already. While dragging, `move` writes each new lattice into one stroke, which `up` ends as a
 * step and remembers, so that `value` can set the length of that pull afterwards. Each event asks
 * `target` again for the mesh and its cage, as both can change in between.
 */
const NEAR = 11; // px
const POINTS = 3; // along each side of a new cage

interface Target {
  def: MeshDef;
  m: Matrix; // of the mesh in the world
  cage: Lattice;
}

export class CageTool extends Tool {
  override gripped = true;
  override lockable = true;
  override vcbLabel = t('m3d.vcb.distance');
  /**
   * Indexes into `cagePoints`, so they mean something only for the cage they were picked on.
   */
  private readonly picked = new Set<number>();
  private of = ''; // the mesh whose points were picked
  /**
   * `from` and `way` are in the world. `cage` is the lattice as it was at the press, from which
   * each move starts.
   */
  private drag: { stroke: Stroke; from: Vec3; cage: Lattice; way: Vec3 } | null = null;
  /**
   * Here `way` has length 1 and lies in the mesh's own axes, unlike that of `drag`.
   */
  private last: { step: Step; id: string; cage: Lattice; points: number[]; way: Vec3 } | null = null;
  override get hint(): string {
    return t(this.target() ? 'm3d.tool.cage_pull' : 'm3d.tool.cage_start');
  }

  /// The selected mesh, when it stands in a cage.
  private target(): Target | null {
    const { sel, model } = this.h;
    const { def: holder, m } = this.T.ctx();
    const inst = sel.length === 1 && sel[0].t === 'i' ? holder.insts.get(sel[0].id) : undefined;
    const def = inst && model.def(inst.def);
    if (!(def instanceof MeshDef) || !def.lattice) return null;
    // Another mesh, or another number of points, makes the picked indexes void. Compared before
    // `of` takes the new value.
    if (this.of !== `${def.id} ${def.lattice.n}`) this.picked.clear();
    this.of = `${def.id} ${def.lattice.n}`;
    return { def, m: mmul(m, inst!.m), cage: def.lattice };
  }

  private draw(target: Target | null, hot = -1): void {
    if (!target) return this.h.overlay(null);
    const points = cagePoints(target.cage).map((p) => apply(target.m, p));
    const lines = cageLines(target.cage).map(([a, b]) => ({ points: [points[a], points[b]], kind: 'guide' }));
    this.h.overlay({ shapes: [...lines, ...points.map((p, i) => ({ points: [p], kind: i === hot || this.picked.has(i) ? 'grip-hot' : 'grip' }))] });
  }

  /// The point of the cage under the pointer, of several the nearest to the eye.
  private under({ cage, m }: Target, at: Pointer): number {
    const { cam } = this.h;
    // Of the points within reach on the screen the one nearest to the eye wins, even if another is
    // closer to the pointer.
    let [best, away] = [-1, Infinity];
    cagePoints(cage).forEach((p, i) => {
      const on = cam.project(apply(m, p));
      const far = distance(cam.eye, apply(m, p));
      if (on && Math.hypot(on[0] - at.x, on[1] - at.y) < NEAR && far < away) [best, away] = [i, far];
    });
    return best;
  }

  override move(at: Pointer): void {
    this.at = at;
    const target = this.target();
    // The button is no longer down though no `up` has come, so the drag ends here as if it had.
    if (this.drag && !at.dragging) return this.up();
    if (!this.drag || !target) return this.draw(target, target ? this.under(target, at) : -1);
    const { from, stroke, cage } = this.drag;
    const ray = rayAt(this.h.cam, at.x, at.y);
    const { lock } = this.T;
    // With a lock the point slides along a line through its start; without one it moves in the
    // plane through its start that faces the view. Where neither gives a point, the cage stays as
    // it is.
    const along = lock && closest(ray, from, lock.dir);
    const to = lock ? along && add(from, lock.dir, along.s) : rayPlane(ray, from, this.h.cam.axes().z)?.p;
    if (!to) return;
    const way = (this.drag.way = sub(to, from));
    // Pulled from the cage at the press by the whole way since then: moves to 2 and then to 3 give
    // 3, not 5. The way is turned into the mesh's axes, in which the cage is kept.
    stroke.dab((_, def) => (def.lattice = pullCage(cage, this.picked, applyDir(invert(target.m), way))));
    this.draw(this.target());
    this.h.vcb(this.vcbLabel, this.fmt(length(way)));
    this.h.changed();
  }

  override down(at: Pointer): void {
    this.at = at;
    const target = this.target();
    const point = target ? this.under(target, at) : -1;
    if (!target || point < 0) return this.take(at);
    if (at.shift) {
      if (!this.picked.delete(point)) this.picked.add(point);
      return this.draw(target);
    }
    // A press on a point already picked keeps the others, so that all of them move together.
    if (!this.picked.has(point)) {
      this.picked.clear();
      this.picked.add(point);
    }
    this.drag = { stroke: meshStroke(this.h.model, target.def.id), from: apply(target.m, cagePoints(target.cage)[point]), cage: target.cage, way: [0, 0, 0] };
    this.busy = true;
  }

  /// Puts a cage around what was clicked.
  private take(at: Pointer): void {
    const item = this.T.pickAt(at);
    const inst = item?.t === 'i' && this.T.ctx().def.insts.get(item.id);
    if (!inst) return this.h.print(t('m3d.mesh.pick_a_group'));
    const { model } = this.h;
    const def = model.def(inst.def);
    if (!(def instanceof MeshDef && def.lattice)) {
      const done = this.T.step(t('m3d.undo.cage'), (holder) => {
        const mesh = ensureMesh(model, holder, item.id, BENDABLE);
        mesh.lattice = cageAround(mesh.shown.bounds()!, POINTS);
        mesh.renew();
        return true;
      });
      // Undefined after a refusal, which `step` has shown already; the selection then stays.
      if (!done) return;
    }
    // `target` goes by the selection, so this must come before the cage is drawn.
    this.h.setSel([item]);
    this.refresh();
    this.draw(this.target());
    this.h.changed();
  }

  override up(): void {
    const { drag } = this;
    const target = this.target();
    if (!drag) return;
    [this.drag, this.busy, this.T.lock] = [null, false, null];
    drag.stroke.end(t('m3d.undo.cage'));
    const step = this.h.model.lastStep;
    // A press without a pull leaves the earlier `last` alone, as a way of no length has no
    // direction.
    if (step && target && length(drag.way) > 0) this.last = { step, id: target.def.id, cage: drag.cage, points: [...this.picked], way: unit(applyDir(invert(target.m), drag.way)) };
    this.draw(this.target());
    this.h.changed();
  }

  /// How far the points went that were moved last.
  override value(value: TypedValue): boolean {
    const { last } = this;
    const target = this.target();
    if (value.kind !== 'len' || !last || !target) return false;
    // The typed length is one in the world. In a mesh placed at twice its size the unit way
    // measures 2 there, so a typed 3 gives 1.5 in the mesh's axes.
    const way = scale(last.way, value.v / length(applyDir(target.m, last.way)));
    const done = this.h.model.amendLast(last.step, (model) => {
      const def = model.def(last.id) as MeshDef;
      // Starts from the cage before the pull, so a second typed value replaces the first and
      // doesn't add to it.
      def.lattice = pullCage(last.cage, last.points, way);
      def.renew();
    }, [last.id]);
    if (done) {
      this.draw(this.target());
      this.h.changed();
    }
    return done;
  }

  override cancel(): void {
    this.drag?.stroke.cancel();
    [this.drag, this.busy] = [null, false];
  }
}
