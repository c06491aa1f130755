/// Push and pull: a click on a face takes it, it follows the pointer along its normal, a second click or a typed length
/// lets it go. A length typed after that gives the same push another length.

import { t } from '../../shell/texts/i18n';
import { faceNormal } from '../geometry/def';
import { pushPull } from '../geometry/surface';
import { applyDir, dot, EPS, scale, sub, type Vec3 } from '../geometry/vec';
import type { TypedValue } from '../units/typed-value';
import { Collider, cornersOf, type Takes } from '../view/collide';
import { isSamePath, type PickScene, worldNormal } from '../view/scene';
import { ClickTool } from './draw';
import type { Pointer } from './tool';

const SOON = 500; // ms

interface Held {
  face: number;
  n: Vec3; // in the world
  p0: Vec3;
  k: number; // what a metre along n is in the group
  scene: PickScene; // as it was at the start
  against: Collider[]; // what stops it, pushed in and pulled out
}

export class PushTool extends ClickTool {
  override lockable = false;
  override vcbLabel = t('m3d.vcb.distance');
  private held: Held | null = null;
  private d = 0;
  private note = ''; // what stopped it
  private last: { d: number } | null = null;
  private settled = -Infinity; // ms, when a click last let a face go
  private amend: { held: Held; sign: number } | null = null;
  override get hint(): string {
    return t(this.held ? 'm3d.tool.push_end' : this.amend ? 'm3d.tool.push_again' : 'm3d.tool.push_start');
  }

  override move(at: Pointer): void {
    this.at = at;
    const { held } = this;
    if (!held) {
      const item = this.T.pickAt(at);
      const face = item?.t === 'f' ? item : this.faceUnder(at);
      return this.h.overlay(face ? { hover: [face] } : null);
    }
    const { path } = this.h;
    const snap = this.T.snap(at, { scene: held.scene, from: held.p0, lock: { kind: 'plane', dir: held.n }, skip: (placed, kind, id) => kind === 'f' && id === held.face && isSamePath(placed.path, path) });
    this.apply(dot(sub(snap.p, held.p0), held.n));
    // only a point elsewhere is worth a marker: the face itself shows where it is
    const level = ['end', 'mid', 'center', 'edge', 'face', 'origin'].includes(snap.kind) && Math.abs(this.d) > EPS;
    this.h.overlay({ snap: level ? snap : null, tip: this.fmt(Math.abs(this.d)), note: this.note });
  }

  /// The face of the open group under the pointer, also right beside an edge.
  private faceUnder(at: Pointer): { t: 'f'; id: number } | null {
    const { path, cam } = this.h;
    const hit = this.h.scene().hit(cam.ray(at.x, at.y));
    return hit && isSamePath(hit.placed.path, path) ? { t: 'f', id: hit.id } : null;
  }

  protected override pickPoint(at: Pointer): void {
    const again = at.count === 2;
    if (this.held && !(again && this.last && Math.abs(this.d) <= EPS)) {
      this.move(at);
      this.settled = at.time;
      return this.finish();
    }
    // the second click of a double click that let a face go
    if (again && at.time - this.settled < SOON) return;
    if (this.held) this.cancel();
    const face = this.faceUnder(at);
    if (!face) return this.noFace(at, 'm3d.tool.push_pull_works_on_a_face');
    if (again && this.last) return this.repeat(face.id);
    const scene = this.h.scene();
    const hit = scene.hit(this.h.cam.ray(at.x, at.y))!;
    const n = worldNormal(hit.placed, face.id);
    this.held = { face: face.id, n, p0: hit.p, k: this.factor(face.id, n), scene, against: [] };
    this.h.model.begin();
    [this.busy, this.d] = [true, 0];
    this.h.print('');
    this.refresh();
  }

  /// What a metre along the face's normal is in the group, measured along the face's own normal there.
  private factor(id: number, n: Vec3): number {
    const { def, inv } = this.T.ctx();
    const face = def.faces.get(id);
    const k = face ? Math.abs(dot(applyDir(inv, n), faceNormal(def, face))) : 1;
    return k > 0 && Number.isFinite(k) ? k : 1;
  }

  /// A face pulled out stops at all that it doesn't hang on; pushed in, it goes through its own solid.
  private free(held: Held, asked: number): number {
    const out = asked > 0;
    const { path } = this.h;
    const own = held.scene.placed.find((placed) => isSamePath(placed.path, path));
    const corners = new Set(own && cornersOf(own.def, 'f', held.face));
    const moves: Takes = (placed, kind, id) => placed === own && (kind === 'f' ? id === held.face : cornersOf(placed.def, kind, id).every((v) => corners.has(v)));
    const hangs: Takes = (placed, kind, id) => placed === own && (!out || cornersOf(placed.def, kind, id).some((v) => corners.has(v)));
    const against = (held.against[Number(out)] ??= new Collider(held.scene, moves, hangs));
    const { delta, by } = against.clamp(scale(held.n, asked));
    this.note = this.stoppedBy(by);
    return dot(delta, held.n);
  }

  private apply(asked: number): void {
    const { face, k } = this.held!;
    this.note = '';
    const d = this.T.collide ? this.free(this.held!, asked) : asked;
    const { id } = this.T.ctx().def;
    this.d = d;
    const pushed = this.h.model.preview((model) => pushPull(model.def(id)!, face, d * k), [id]);
    if (pushed?.ok) this.d = pushed.distance / k;
    this.h.changed();
    this.h.vcb(this.vcbLabel, this.fmt(Math.abs(this.d)));
  }

  private finish(): void {
    const { held, d } = this;
    if (!held) return;
    if (Math.abs(d) <= EPS) {
      // a press that wasn't dragged only takes the face
      this.cancel();
    } else {
      const step = this.h.model.commit(t('m3d.undo.push_pull'));
      this.last = { d };
      this.remember(step);
      this.amend = step && { held, sign: Math.sign(d) || 1 };
      [this.held, this.busy] = [null, false];
    }
    this.h.overlay(null);
    this.h.changed();
    this.refresh();
  }

  private repeat(face: number): void {
    const { d } = this.last!;
    const hit = this.T.ctx();
    const k = this.factor(face, worldNormal({ ...hit, path: this.h.path }, face));
    this.T.step(t('m3d.undo.push_pull'), (def) => pushPull(def, face, d * k));
  }

  override value(value: TypedValue): boolean {
    if (value.kind !== 'len') return false;
    if (this.held) {
      if (Math.abs(value.v) <= EPS) return false;
      this.apply(value.v * (Math.sign(this.d) || 1));
      this.sayStopped();
      this.finish();
      return true;
    }
    const { amend } = this;
    if (!amend || Math.abs(value.v) <= EPS) return false;
    this.note = '';
    const wanted = this.T.collide ? this.free(amend.held, amend.sign * value.v) : amend.sign * value.v;
    let went = 0;
    const done = this.again((def) => {
      const pushed = pushPull(def, amend.held.face, wanted * amend.held.k);
      if (!pushed.ok) throw new Error('The face can’t be pushed that far.');
      went = pushed.distance / amend.held.k;
    });
    if (!done) return false;
    this.last = { d: went };
    this.sayStopped(went);
    this.h.vcb(this.vcbLabel, this.fmt(Math.abs(went)));
    return true;
  }

  private sayStopped(d = this.d): void {
    if (this.note) this.h.print(t('m3d.tool.stopped_at', { d: this.fmt(Math.abs(d)), why: this.note }));
  }

  override cancel(): void {
    if (this.held) this.h.model.abort();
    [this.held, this.busy, this.d] = [null, false, 0];
  }
}

