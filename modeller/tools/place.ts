/// Places a component again: it follows the pointer, stands on the faces that it may stand on, and each click leaves one.

import { t } from '../../shell/texts/i18n';
import type { Def } from '../geometry/def';
import { faceOk, fitSize, frameOn, standMatrix } from '../geometry/stands-on';
import { apply, dot, mmul, scale, sub, translation, unit, type Vec3 } from '../geometry/vec';
import type { Model } from '../model/model';
import { holds } from '../model/outline';
import { fittedCopy } from '../model/resize';
import type { Snap } from '../view/infer';
import { previewOf } from '../view/place-preview';
import { boxLines, type PickScene, shapeOf } from '../view/scene';
import { type Pointer, Tool, type ToolDesk } from './tool';

/// The face under the pointer as the open group sees it, when a definition may stand there.
function ground(T: ToolDesk, { stands }: Def, { face }: Snap): { n: Vec3; up: Vec3; side: Vec3 } | null {
  if (!stands || !face) return null;
  const axes = T.axes();
  // its side towards the eye
  const n = dot(face.n, sub(T.host.cam.eye, face.p)) < 0 ? scale(face.n, -1) : face.n;
  if (!faceOk(stands.on, n, axes.z)) return null;
  const local = (v: Vec3) => unit(T.localDir(v));
  return { n: local(n), up: local(axes.z), side: local(axes.x) };
}

/// Where a definition stands on the face under the pointer, as a matrix of the open group; null when it may not there.
export function standHere(T: ToolDesk, def: Def, snap: Snap, at = T.local(snap.p)): number[] | null {
  const box = T.host.model.bbox(def);
  const found = ground(T, def, snap);
  return found && box && standMatrix(box, def.stands!, found.n, found.up, found.side, at);
}

/// The size in which a definition fills the face under the pointer, and the middle of that.
function fitHere(T: ToolDesk, def: Def, snap: Snap): ReturnType<typeof fitSize> {
  const box = T.host.model.bbox(def);
  const found = ground(T, def, snap);
  if (!found || !box) return null;
  const { placed, id, p } = snap.face!;
  const tris = shapeOf(placed.def).tris.filter(({ face }) => face === id).map(({ points }) => points.map((each) => T.local(apply(placed.m, each))));
  return fitSize(box, def.stands!, frameOn(found.n, found.up, def.stands!.back, found.side), tris, T.local(p));
}

/// The components that can be placed in an open group: none that holds it.
export function placeable(model: Model, open: Def): Def[] {
  return [...model.defs.values()].filter((def) => (def.kind === 'component' || def.kind === 'mesh') && !model.def(def.fits ?? '') && !holds(model, def, open)).sort((a, b) => a.name.localeCompare(b.name));
}

export class PlaceTool extends Tool {
  private scene: PickScene | null = null;
  private look: { id: string; as: ReturnType<typeof previewOf> } | null = null; // of the component in hand
  override get hint(): string {
    return t(this.def ? 'm3d.tool.place' : 'm3d.tool.place_none');
  }

  private get def(): Def | undefined {
    const able = placeable(this.h.model, this.T.ctx().def);
    return able.find(({ id }) => id === this.T.placing) ?? able[0];
  }

  override move(at: Pointer): void {
    this.at = at;
    const { def } = this;
    if (!def) return;
    if (!this.scene) {
      this.scene = this.h.scene();
      this.h.model.begin();
      this.busy = true;
    }
    const snap = this.T.snap(at, { scene: this.scene, lock: null });
    if (this.look?.id !== def.id) this.look = { id: def.id, as: previewOf(this.h.model, def) };
    if (this.look.as === 'whole') {
      const fitted = this.put(def, snap);
      this.show(snap, { tip: fitted ? undefined : t('m3d.tool.place_no_fit') });
    } else {
      const m = mmul(this.T.ctx().m, standHere(this.T, def, snap) ?? this.upright(def, snap.p));
      this.show(snap, this.look.as === 'lines' ? { ghost: { def, m } } : { lines: boxLines(this.h.model.bbox(def), m).map(([a, b]) => ({ a, b, kind: 'plane' })) });
    }
    this.h.changed();
  }

  /// Places it in the open preview. False when it was to fill its face and can't.
  private put(def: Def, snap: Snap): boolean {
    const { id } = this.T.ctx().def;
    const place = (model: Model, own: Def, m: number[]) => {
      const holder = model.def(id)!;
      holder.insts.set(holder.next++, { def: own.id, m });
      return true;
    };
    const fit = this.T.fit ? fitHere(this.T, def, snap) : null;
    const fitted = fit && this.h.model.preview((model) => {
      const own = fittedCopy(model, def, fit.size);
      return own && place(model, own, standHere(this.T, own, snap, fit.centre)!);
    }, [id]);
    if (!fitted) this.h.model.preview((model) => place(model, def, standHere(this.T, def, snap) ?? this.upright(def, snap.p)), [id]);
    return !!fitted || !this.T.fit || !def.stands || !snap.face;
  }

  /// With the middle of its underside on a point, and its own axes.
  private upright(def: Def, p: Vec3): number[] {
    const { min, max } = this.h.model.bbox(def) ?? { min: [0, 0, 0], max: [0, 0, 0] };
    return translation(sub(this.T.local(p), [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, min[2]]));
  }

  override down(at: Pointer): void {
    this.move(at);
    const { def } = this;
    if (!this.busy || !def) return;
    if (this.look?.as !== 'whole') this.put(def, this.T.snap(at, { scene: this.scene!, lock: null }));
    const { id } = this.T.ctx().def;
    this.h.model.commit(t('m3d.undo.place'));
    [this.scene, this.busy] = [null, false];
    const last = Math.max(...this.h.model.def(id)!.insts.keys());
    this.h.setSel([{ t: 'i', id: last }]);
    this.h.changed();
  }

  override cancel(): void {
    if (this.busy) this.h.model.abort();
    [this.scene, this.busy] = [null, false];
  }
}
