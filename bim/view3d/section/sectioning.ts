/// The 3D section in the viewer: what is cut away, the caps on the cuts, and the grips on the edited box.
/// Section boxes live in a space of their own: IFC axes in metres from the model's lowest corner, in a frame
/// that can be turned about the vertical to stand square to the building.

import { Box3, BufferAttribute, BufferGeometry, LineBasicMaterial, LineSegments, Matrix4, Plane, Points, type Ray, Vector3 } from 'three';
import { eachRun } from '../../model/bounds';
import type { LoadedModel, ModelBatch } from '../../model/types';
import { Caps } from './caps';
import type { ModelLayer } from '../layers';
import { dotMaterial } from '../materials';
import { snapTo, type Point3 } from '../measure/measure';
import { PickStage, type MeasureHit } from '../picking';
import { type BoxGrip, cellPlanes, type Plane as CutPlane, type SectionBox, type SectionCell, unionSpec, type Vec } from './section';

export type SectionAxis = 'top' | 'front' | 'side';

/// One plane across an axis, or a volume of cells.
export type SectionSpec = { axis: SectionAxis; offset: number | null; flip?: boolean } | { cells: SectionCell[] };

export type GripPhase = 'start' | 'move' | 'end';

/// The kept region grows by this, since a box fitted to the model lies exactly on its outer faces.
const CLIP_EPS = 5e-4; // m

const AROUND = 5; // m round the pointer in which the lines of a cut catch
const UP = new Vector3(0, 1, 0);
const REACH = { mouse: 9, touch: 16 }; // px to a grip
const AXES: Record<SectionAxis, number> = { top: 2, front: 1, side: 0 };

export class SectionStage extends PickStage {
  sectionTurn = 0; // radians
  capsOn = true;
  grips: BoxGrip[] | null = null;

  /// The person drags a grip of the section box.
  onGrip?: (phase: GripPhase, grip: number, event: PointerEvent) => void;

  readonly caps = new Caps((material, spec) => this.clipped(material, spec));
  readonly sectionFrame = new LineSegments(new BufferGeometry(), new LineBasicMaterial({ transparent: true, opacity: 0.7 }));
  private readonly gripDots = new Points(new BufferGeometry(), dotMaterial());
  private turnedBox: { key: string; box: Box3 } | null = null;
  private gripping = false;

  constructor(host: HTMLElement) {
    super(host);
    for (const object of [this.sectionFrame, this.gripDots]) {
      object.visible = false;
      object.frustumCulled = false;
    }
    this.gripDots.renderOrder = 10;
    this.scene.add(this.caps.group, this.sectionFrame, this.gripDots);
    this.canvas.addEventListener('pointerdown', (event) => this.takeGrip(event), { capture: true });
  }

  override dispose(): void {
    this.caps.dispose();
    for (const object of [this.sectionFrame, this.gripDots]) {
      object.geometry.dispose();
      object.material.dispose();
    }
    super.dispose();
  }

  /// Cuts the models, or shows them whole again.
  setSection(spec: SectionSpec | null): void {
    const before = this.clipSpec;
    const cuts = spec ? this.planesOf(spec) : [];
    const planes = cuts.flat().map((cut) => this.viewerPlane(cut));
    if (!spec) {
      this.section = null;
    } else if ('axis' in spec) {
      this.section = planes[0];
    } else if (cuts.length === 1) {
      this.section = planes;
    } else {
      let next = 0;
      this.section = { planes, groups: cuts.map((group) => group.map(() => next++)) };
    }
    const groups = this.groups();
    this.clipSpec = groups.length > 1 ? unionSpec(groups) : null;
    if (this.clipSpec || before) this.renewMaterials();
    this.setClip(planes);
  }

  /// Puts planes on every clipped material.
  setClip(planes: readonly Plane[]): void {
    this.clip.length = 0;
    for (const plane of planes) this.clip.push(new Plane(plane.normal.clone(), plane.constant + CLIP_EPS));
    this.renderer.clippingPlanes = [];
    this.updateCaps();
    // a new shadow at every step of a drag would cost more than the cut itself
    if (!this.gripping) this.renewShadows();
  }

  updateCaps(): void {
    if (this.capsOn && this.clip.length) this.caps.build(this.clip, this.groups(), this.meshes, this.vis, this.colors);
    else this.caps.clear();
    this.render();
  }

  setCaps(on: boolean): void {
    this.capsOn = on;
    this.updateCaps();
  }

  /// On a filled cut, what is measured lies in the cut: its outlines catch, and nothing behind them.
  override measureAt(x: number, y: number): MeasureHit | null {
    this.camera.updateMatrixWorld();
    const { ray } = this.rayAt(x, y);
    const cut = this.capsOn ? this.entry(ray) : null;
    const behind = cut && this.cast(ray);
    // what is seen from within is solid where the section cuts it
    if (!cut || !behind || this.outwards(behind).dot(ray.direction) <= 0) return super.measureAt(x, y);
    const edges = this.caps.linesIn(cut.plane).filter((_, at, all) => near(all, at - (at % 6), cut.point));
    const ends = Array.from({ length: edges.length / 3 }, (_, i) => edges.slice(i * 3, i * 3 + 3) as Point3).filter((point) => this.keeps(point));
    const snapped = snapTo(ends, edges, { x, y }, (point) => this.project(point));
    return { key: behind.mesh.userData.batch.triIds[behind.tri], point: snapped?.point ?? cut.point.toArray(), snap: snapped?.kind ?? 'face', face: null };
  }

  /// Where a ray first comes through a cutting plane into what the section keeps.
  private entry(ray: Ray): { plane: Plane; point: Vector3 } | null {
    let first: { plane: Plane; point: Vector3; t: number } | null = null;
    for (const group of this.groups()) {
      for (const index of group) {
        const plane = this.clip[index];
        const t = ray.direction.dot(plane.normal) > 0 ? ray.distanceToPlane(plane) : null;
        if (t === null || (first && t >= first.t)) continue;
        const point = ray.at(t, new Vector3());
        if (group.every((other) => other === index || this.clip[other].distanceToPoint(point) >= 0)) first = { plane, point, t };
      }
    }
    return first;
  }

  private groups(): number[][] {
    const { section } = this;
    if (!section) return [];
    if (section instanceof Plane) return [[0]];
    return Array.isArray(section) ? [section.map((_, index) => index)] : section.groups;
  }

  private renewMaterials(): void {
    for (const object of [...this.meshes, ...this.edges, ...this.markers, ...this.markerLines]) {
      for (const material of object.material) material.needsUpdate = true;
    }
    this.lit.renew();
    this.under.renew();
    this.shadowMaterial.needsUpdate = true;
  }

  private planesOf(spec: SectionSpec): CutPlane[][] {
    if ('cells' in spec) return spec.cells.map(cellPlanes);
    const axis = AXES[spec.axis];
    const [low, high] = this.sectionRange(spec.axis);
    const p: Vec = [0, 0, 0];
    p[axis] = spec.offset ?? (low + high) / 2;
    const n: Vec = [0, 0, 0];
    // "front" keeps what lies behind it, the others what lies below them
    n[axis] = (spec.axis === 'front') !== !!spec.flip ? -1 : 1;
    return [[{ n, p }]];
  }

  private viewerPlane({ n, p }: CutPlane): Plane {
    const normal = this.fromTurned(new Vector3(n[0], n[2], -n[1])).negate();
    return new Plane().setFromNormalAndCoplanarPoint(normal, this.ifcPoint(p));
  }

  setSectionTurn(turn: number): void {
    this.sectionTurn = turn;
  }

  /// A point of viewer space in the section's turned frame.
  toTurned(point: Vector3): Vector3 {
    return point.clone().applyAxisAngle(UP, -this.sectionTurn);
  }
  /// A direction, likewise.
  unturnDir(direction: Vector3): Vector3 {
    return this.toTurned(direction);
  }
  private fromTurned(point: Vector3): Vector3 {
    return point.clone().applyAxisAngle(UP, this.sectionTurn);
  }

  /// The models' bounds in the section's frame.
  secBox(): Box3 {
    if (!this.sectionTurn) return this.box;
    const key = [...this.box.min, ...this.box.max, this.sectionTurn, this.meshes.length].join();
    if (this.turnedBox?.key === key) return this.turnedBox.box;
    const box = new Box3();
    const point = new Vector3();
    for (const mesh of this.meshes) {
      if (!mesh.visible && !mesh.parent?.visible) continue;
      const { positions } = mesh.userData.batch;
      const matrix = new Matrix4().makeRotationAxis(UP, -this.sectionTurn).multiply(mesh.matrixWorld);
      for (let at = 0; at < positions.length; at += 3) box.expandByPoint(point.fromArray(positions, at).applyMatrix4(matrix));
    }
    this.turnedBox = { key, box: box.isEmpty() ? this.box.clone() : box };
    return this.turnedBox.box;
  }

  /// A point of section box space in viewer space.
  ifcPoint(p: readonly number[]): Vector3 {
    const { min, max } = this.secBox();
    return this.fromTurned(new Vector3(p[0] + min.x, p[2] + min.y, max.z - p[1]));
  }

  /// The lowest corner that section box space is measured from, along its own axes.
  sectionOrigin(): Vec {
    const { min, max } = this.secBox();
    return [min.x, -max.z, min.y];
  }

  /// A point of the view in section box space.
  toIfc(point: Vector3): Vec {
    const { min, max } = this.secBox();
    const { x, y, z } = this.toTurned(point);
    return [x - min.x, max.z - z, y - min.y];
  }

  sizeIfc(): Vec {
    const box = this.secBox();
    if (box.isEmpty()) return [0, 0, 0];
    const { x, y, z } = box.getSize(new Vector3());
    return [x, z, y];
  }

  sectionRange(axis: SectionAxis): [number, number] {
    return [0, this.sizeIfc()[AXES[axis]]];
  }

  /// The pointer's ray and the camera's looking direction, in section box space.
  rayIfc(x: number, y: number): { o: Vec; d: Vec; view: Vec } {
    this.camera.updateMatrixWorld();
    const { origin, direction } = this.rayAt(x, y).ray;
    const carry = (way: Vector3): Vec => {
      const turned = this.unturnDir(way);
      return [turned.x, -turned.z, turned.y];
    };
    return { o: this.toIfc(origin), d: carry(direction), view: carry(this.camera.getWorldDirection(new Vector3())) };
  }

  /// A box round elements with a margin, within the model.
  boxAround(keys: Iterable<number>, margin: number): SectionBox | null {
    const wanted = new Set(keys);
    const box = new Box3();
    if (this.sectionTurn) {
      // boxes of boxes would grow with the turn, so the corners are taken themselves
      this.eachPoint(wanted, (point) => box.expandByPoint(point.fromArray(this.toIfc(point))));
    } else {
      const bounds = this.keyBounds(wanted);
      for (const corner of bounds ? [bounds.min, bounds.max] : []) {
        box.expandByPoint(new Vector3().fromArray(this.toIfc(new Vector3().fromArray(corner))));
      }
    }
    if (box.isEmpty()) return null;
    const size = new Vector3().fromArray(this.sizeIfc());
    box.expandByScalar(margin);
    return { min: box.min.max(new Vector3()).toArray(), max: box.max.min(size).toArray() };
  }

  private eachPoint(keys: ReadonlySet<number>, visit: (point: Vector3) => void): void {
    const point = new Vector3();
    for (const mesh of [...this.meshes, ...this.markers]) {
      const { positions, elems } = mesh.userData.batch;
      eachRun(elems.ids, keys, (run) => {
        for (let at = elems.v0[run] * 3, end = at + elems.vn[run] * 3; at < end; at += 3) {
          visit(point.fromArray(positions, at).applyMatrix4(mesh.matrixWorld));
        }
      });
    }
  }

  /// Shows grips on the edited box, with its frame.
  setGrips(grips: BoxGrip[] | null): void {
    this.grips = grips;
    const boxed = !!grips?.some(({ kind }) => kind === 'corner'); // else they are an element's own
    this.gripDots.visible = !!grips;
    this.sectionFrame.visible = boxed;
    if (grips) {
      const points = grips.map((grip) => this.ifcPoint(grip.p));
      const sizes = grips.map((grip) => (grip.kind === 'face' ? 13 : 8));
      this.gripDots.geometry.setFromPoints(points);
      this.gripDots.geometry.setAttribute('dotSize', new BufferAttribute(Float32Array.from(sizes), 1));
      if (!boxed) return this.render();
      const corner = new Map(grips.filter((grip) => grip.kind === 'corner').map((grip, at) => [at, this.ifcPoint(grip.p)]));
      const edges = [0, 1, 2, 3, 4, 5, 6, 7].flatMap((a) => [1, 2, 4].filter((bit) => !(a & bit)).flatMap((bit) => [a, a | bit]));
      this.sectionFrame.geometry.setFromPoints(edges.map((at) => corner.get(at)!));
    }
    this.render();
  }

  /// The grip nearest a page point, or -1.
  gripAt(x: number, y: number, tolerance = REACH.mouse): number {
    const lead = { corner: 0, edge: 0.5, face: 1 };
    let best = -1;
    let nearest = tolerance + 1;
    this.grips?.forEach((grip, index) => {
      const at = this.project(this.ifcPoint(grip.p));
      if (!at) return;
      const score = Math.hypot(at.x - x, at.y - y) + lead[grip.kind];
      if (score > tolerance + 1 || score >= nearest) return;
      nearest = score;
      best = index;
    });
    return best;
  }

  /// A press on a grip drags it; no turning of the view starts.
  private takeGrip(event: PointerEvent): void {
    if (event.button !== 0 || !this.grips || !this.onGrip || this.walkTakes || this.measuring || this.placing) return;
    const grip = this.gripAt(event.clientX, event.clientY, event.pointerType === 'touch' ? REACH.touch : REACH.mouse);
    if (grip < 0) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { canvas } = this;
    let last = event;
    const follow = (next: PointerEvent) => {
      if (next.pointerId !== event.pointerId) return;
      next.stopImmediatePropagation();
      // a cancelled pointer has no place any more
      if (next.type !== 'pointercancel') last = next;
      if (next.type === 'pointermove') return this.onGrip?.('move', grip, next);
      for (const name of ['pointermove', 'pointerup', 'pointercancel'] as const) canvas.removeEventListener(name, follow, true);
      this.gripping = false;
      this.onGrip?.('end', grip, last);
      this.renewShadows();
    };
    canvas.setPointerCapture(event.pointerId);
    for (const name of ['pointermove', 'pointerup', 'pointercancel'] as const) canvas.addEventListener(name, follow, true);
    this.gripping = true;
    this.onGrip('start', grip, event);
  }

  override applyTheme(): void {
    super.applyTheme();
    this.caps.paint(this.colors);
    this.sectionFrame.material.color.copy(this.colors.pick);
    this.gripDots.material.color.copy(this.colors.pick);
  }

  override setModel(model: LoadedModel, mi?: number, markers?: ModelBatch[]): ModelLayer {
    const layer = super.setModel(model, mi, markers);
    if (this.clip.length) this.updateCaps();
    return layer;
  }

  override removeModel(mi: number): void {
    super.removeModel(mi);
    if (this.clip.length) this.updateCaps();
  }

  protected override applyDisplayMode(): void {
    super.applyDisplayMode();
    if (this.clip.length) this.updateCaps();
  }

  override applyVisibility(draw = true): void {
    super.applyVisibility(draw);
    if (this.clip.length) this.updateCaps();
  }
}

/// Whether one end of the segment that begins at a place of a list lies round a point.
const near = (segments: readonly number[], at: number, { x, y, z }: Vector3): boolean =>
  [at, at + 3].some((end) => Math.max(Math.abs(segments[end] - x), Math.abs(segments[end + 1] - y), Math.abs(segments[end + 2] - z)) < AROUND);
