/// What lies under the pointer, and what the person does with it: picking, long presses, and handing the
/// pointer to a tool that measures or places. A pick is what can be seen: it looks through ghosted elements
/// and never finds what the section cuts away.

import { BufferAttribute, BufferGeometry, Matrix4, type Raycaster, Vector3 } from 'three';
import type { MeshBVH } from 'three-mesh-bvh';
import type { LoadedModel, ModelBatch } from '../model/types';
import { SOLID } from '../model/visibility';
import { LookStage } from './appearance';
import { BvhWorkers, TREE_OPTIONS } from './pick/bvh-workers';
import { flatFace, outlineOf } from './pick/faces';
import type { BatchMesh, ModelLayer } from './layers';
import { type Point3, snapTo } from './measure/measure';
import { type Marks, Overlay } from './overlay';
import { hitBatch } from './pick/ray-batch';

export interface Hit {
  id: number; // element key
  point: Point3;
}

export interface MeasureFace {
  normal: Point3;
  tris: number[]; // nine numbers a triangle
  area: number; // m²
}

export interface MeasureHit {
  key: number | null;
  point: Point3;
  snap: string; // text key "measure.snap." and this names it
  face: MeasureFace | null;
}

/// A tool that takes over the pointer.
export interface PointerTool {
  move(x: number, y: number, event: PointerEvent): void;
  click(x: number, y: number, event: PointerEvent): void;
}

export interface PlacingTool {
  move(point: Point3 | null, event: PointerEvent): void;
}

export interface PickInfo {
  added: boolean; // toggled in the selection instead of replacing it
  key: number | null;
  long?: true; // by a long press
}

interface Found {
  mesh: BatchMesh;
  tri: number; // in the batch's own index
  t: number;
  point: Vector3;
}

const LONG_MS = 550;
const SLACK = { mouse: 4, touch: 10 }; // px a press may move and still be one
const BUZZ = 15; // ms
const LATE = 150; // ms after which the answer to a hovering pointer is of no use

export class PickStage extends LookStage {
  measuring: PointerTool | null = null;
  placing: PlacingTool | null = null;
  placeY = 0;
  /// Snaps a page point to an open point cloud.
  cloudSnap: ((x: number, y: number) => Point3 | null) | null = null;

  onPick?: (selection: ReadonlySet<number>, info: PickInfo) => void;

  private readonly overlay = new Overlay();
  private readonly workers = new BvhWorkers();
  private readonly pageTrees: { mesh: BatchMesh; wanted: () => boolean }[] = [];
  private pageTimer: ReturnType<typeof setTimeout> | undefined;
  private builder: typeof MeshBVH | null = null;

  private readonly fingers = new Set<number>();
  private press: { x: number; y: number; lx: number; ly: number } | null = null;
  private over: { x: number; y: number } | null = null; // where the pointer rests or passes
  private hoverFrame = 0;
  private lateHovers = 0; // in a row
  private longTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(host: HTMLElement) {
    super(host);
    this.scene.add(this.overlay.group);
    const { canvas } = this;
    canvas.addEventListener('pointerdown', (event) => this.pressed(event));
    canvas.addEventListener('pointermove', (event) => this.moved(event));
    canvas.addEventListener('pointerup', (event) => this.lifted(event));
    canvas.addEventListener('pointerleave', () => this.hoverSoon(null));
    this.controls.addEventListener('start', () => this.hoverSoon(null));
    canvas.addEventListener('pointercancel', (event) => {
      this.fingers.delete(event.pointerId);
      this.forgetPress();
    });
  }

  override dispose(): void {
    this.forgetPress();
    clearTimeout(this.pageTimer);
    cancelAnimationFrame(this.hoverFrame);
    this.workers.dispose();
    this.overlay.dispose();
    super.dispose();
  }

  override applyTheme(): void {
    super.applyTheme();
    this.overlay.paint(this.colors.pick, this.colors.bg);
  }

  /// Draws measuring marks over the model until the next call.
  setMeasureOverlay(marks: Marks): void {
    this.overlay.show(marks);
    this.render();
  }

  /// Outlines what is being placed, by the eight corners of its box, or takes the outline away.
  setGhost(corners: readonly (readonly number[])[] | null): void {
    this.overlay.showGhost(corners);
    this.render();
  }

  /// The element under a page point.
  hitAt(x: number, y: number, caster?: Raycaster): Hit | null {
    this.camera.updateMatrixWorld();
    const found = this.cast(this.rayAt(x, y, caster).ray);
    return found && { id: found.mesh.userData.batch.triIds[found.tri], point: found.point.toArray() };
  }

  /// The first solid, kept triangle that a ray meets.
  protected cast({ origin, direction }: { origin: Vector3; direction: Vector3 }, far = Infinity, meshes = this.meshes): Found | null {
    let best: Found | null = null;
    const o = new Vector3();
    const d = new Vector3();
    const inverse = new Matrix4();
    const nearest = () => best?.t ?? far;
    for (const mesh of meshes) {
      const { geometry, userData } = mesh;
      if (!userData.nSolid || !mesh.visible || !mesh.parent?.visible) continue;
      inverse.copy(mesh.matrixWorld).invert();
      o.copy(origin).applyMatrix4(inverse);
      // not made unit, so that distances along it hold in viewer space
      d.copy(direction).add(origin).applyMatrix4(inverse).sub(o);
      if (!meetsBox(geometry, o, d, nearest())) continue;
      const { triIds } = userData.batch;
      const hit = hitBatch(userData, o, d, nearest(), (tri, t) => {
        return this.vis.state(triIds[tri]) === SOLID && !this.standsOpen(triIds[tri]) && this.keeps(direction.clone().multiplyScalar(t).add(origin));
      });
      if (hit) best = { mesh, tri: hit.tri, t: hit.t, point: direction.clone().multiplyScalar(hit.t).add(origin) };
    }
    return best;
  }

  protected override pointAt(x: number, y: number): Vector3 | null {
    return this.cast(this.rayAt(x, y).ray)?.point ?? null;
  }

  /// The page point of the middle of an element.
  screenOf(key: number): { x: number; y: number } | null {
    const box = this.keyBounds([key]);
    if (!box) return null;
    this.camera.updateMatrixWorld();
    return this.project(box.min.map((low, axis) => (low + box.max[axis]) / 2));
  }

  /// What a measurement would take under a page point: a corner or an edge of the face there, else the
  /// point on the face itself.
  measureAt(x: number, y: number): MeasureHit | null {
    this.camera.updateMatrixWorld();
    const cloud = this.cloudSnap?.(x, y);
    if (cloud) return { key: null, point: cloud, snap: 'cloud', face: null };
    const found = this.cast(this.rayAt(x, y).ray);
    if (!found) return null;
    const face = this.faceOf(found);
    const outline = outlineOf(face.tris);
    const points = Array.from({ length: outline.length / 3 }, (_, i) => outline.slice(i * 3, i * 3 + 3) as Point3);
    const kept = points.filter((point) => this.keeps(point));
    const snapped = snapTo(kept, outline, { x, y }, (point) => this.project(point));
    return {
      key: found.mesh.userData.batch.triIds[found.tri],
      point: snapped?.point ?? found.point.toArray(),
      snap: snapped?.kind ?? 'face',
      face,
    };
  }

  /// The side to which a triangle looks.
  protected outwards({ mesh, tri }: Found): Vector3 {
    const { positions, indices } = mesh.userData.batch;
    const [a, b, c] = [0, 1, 2].map((k) => new Vector3().fromArray(positions, indices[tri * 3 + k] * 3).applyMatrix4(mesh.matrixWorld));
    return b.sub(a).cross(c.sub(a));
  }

  protected lastFace: { batch: ModelBatch; tris: Set<number>; face: MeasureFace } | null = null;

  private faceOf({ mesh, tri }: Found): MeasureFace {
    const { batch } = mesh.userData;
    if (this.lastFace?.batch === batch && this.lastFace.tris.has(tri)) return this.lastFace.face;
    const { t0, tn } = batch.elems;
    const run = t0.findIndex((first, at) => tri >= first && tri < first + tn[at]);
    const flat = flatFace(batch, tri, run);
    const tris: number[] = [];
    const corner = new Vector3();
    for (const t of flat.tris) {
      for (let k = 0; k < 3; k++) {
        corner.fromArray(batch.positions, batch.indices[t * 3 + k] * 3).applyMatrix4(mesh.matrixWorld);
        tris.push(corner.x, corner.y, corner.z);
      }
    }
    const normal = new Vector3().fromArray(flat.normal).transformDirection(mesh.matrixWorld).toArray();
    const face = { normal, tris, area: flat.area };
    this.lastFace = { batch, tris: new Set(flat.tris), face };
    return face;
  }

  /// True while picking trees of the shown models are on their way.
  get hitsPending(): boolean {
    return this.meshes.some(({ userData }) => userData.treeWant && !userData.fullTree);
  }

  override setModel(model: LoadedModel, mi?: number, markers?: ModelBatch[]): ModelLayer {
    const layer = super.setModel(model, mi, markers);
    void this.prepareHits(layer);
    return layer;
  }

  override replaceBatches(...change: Parameters<LookStage['replaceBatches']>): ModelBatch[] {
    const batches = super.replaceBatches(...change);
    const layer = this.layers.get(change[0]);
    if (layer) void this.prepareHits(layer);
    return batches;
  }

  override disposeLayer(layer: ModelLayer): void {
    super.disposeLayer(layer);
    this.lastFace = null;
    this.workers.prune();
  }

  /// Asks a picking tree for each batch of a layer. Without the builder, picking stays as it is.
  async prepareHits(layer: ModelLayer): Promise<void> {
    try {
      this.builder ??= (await import('three-mesh-bvh')).MeshBVH;
    } catch {
      return;
    }
    // the model's first frame comes before its trees
    await new Promise((resolve) => setTimeout(resolve));
    if (this.layers.get(layer.mi) !== layer) return;
    for (const mesh of layer.meshes) this.treeFor(mesh);
  }

  /// Asks for a tree over all triangles of a batch, hidden ones too: hits are sorted out by what is shown,
  /// so that no hiding ever asks for another tree.
  treeFor(mesh: BatchMesh): void {
    const { userData } = mesh;
    const { batch } = userData;
    if (!this.builder || !batch.indices.length || userData.fullTree || userData.dead || userData.treeWant === batch.indices) return;
    userData.treeWant = batch.indices;
    const wanted = () => !userData.dead && userData.treeWant === batch.indices;
    this.workers.add({
      positions: batch.positions,
      index: batch.indices,
      groups: [],
      wanted,
      done: ({ roots, indirectBuffer }) => {
        const serialized = { version: 1, roots, index: batch.indices, indirectBuffer };
        this.treeArrived(mesh, this.builder!.deserialize(serialized, geometryOf(batch), { setIndex: false }));
      },
      failed: () => this.treeOnPage(mesh, wanted),
    });
  }

  /// Queues a tree to be built on the page, one batch between frames.
  treeOnPage(mesh: BatchMesh, wanted: () => boolean): void {
    this.pageTrees.push({ mesh, wanted });
    this.pageTimer ??= setTimeout(() => this.buildOnPage());
  }

  private buildOnPage(): void {
    this.pageTimer = undefined;
    const job = this.pageTrees.shift();
    if (job?.wanted() && this.builder) {
      try {
        this.treeArrived(job.mesh, new this.builder(geometryOf(job.mesh.userData.batch), TREE_OPTIONS));
      } catch {
        job.mesh.userData.treeWant = undefined;
      }
    }
    if (this.pageTrees.length) this.pageTimer = setTimeout(() => this.buildOnPage());
  }

  treeArrived(mesh: BatchMesh, tree: MeshBVH): void {
    mesh.userData.fullTree = tree;
  }

  /// Doors that a walker moves are drawn apart from their batches.
  protected standsOpen(_key: number): boolean {
    return false;
  }

  /// The floors above take the pointer while the person walks.
  protected get walkTakes(): boolean {
    return false;
  }
  protected walkLook(_dx: number, _dy: number): void {}
  protected walkTap(_x: number, _y: number): void {}

  private pressed(event: PointerEvent): void {
    this.canvas.focus({ preventScroll: true });
    clearTimeout(this.longTimer);
    const touch = event.pointerType === 'touch';
    if (touch) this.fingers.add(event.pointerId);
    if (this.fingers.size > 1) return this.forgetPress();
    const { clientX: x, clientY: y } = event;
    this.press = { x, y, lx: x, ly: y };
    if (!touch || this.walkTakes || this.measuring || this.placing) return;
    this.longTimer = setTimeout(() => {
      // the lift that follows is no tap
      this.press = null;
      const hit = this.hitAt(x, y);
      if (!hit) return;
      this.toggle(hit.id);
      navigator.vibrate?.(BUZZ);
      this.onPick?.(this.selection, { added: true, key: hit.id, long: true });
    }, LONG_MS);
  }

  private moved(event: PointerEvent): void {
    const { press } = this;
    const { clientX: x, clientY: y } = event;
    if (press && strayed(press, event)) clearTimeout(this.longTimer);
    if (press && this.walkTakes) {
      this.walkLook(x - press.lx, y - press.ly);
      press.lx = x;
      press.ly = y;
      return;
    }
    if (this.measuring) {
      // a drag turns the model and leaves the hover where it was
      if (!press || Math.hypot(x - press.x, y - press.y) <= SLACK.mouse) this.measuring.move(x, y, event);
      return;
    }
    if (!this.placing) return this.hoverSoon(press || event.pointerType === 'touch' ? null : { x, y });
    const hit = this.planeHit(x, y, this.placeY || 0);
    this.placing.move('p' in hit ? hit.p : null, event);
  }

  /// Looks once a frame for what lies under the pointer, and not before that is quick.
  private hoverSoon(at: { x: number; y: number } | null): void {
    this.over = at;
    this.hoverFrame ||= requestAnimationFrame(() => {
      this.hoverFrame = 0;
      const { over } = this;
      const idle = over && this.lateHovers < 3 && !this.moving && !this.walkTakes && !this.measuring && !this.placing && !this.hitsPending;
      const before = this.hovered;
      this.hover(idle ? (this.hitAt(over.x, over.y)?.id ?? null) : null);
      if (this.hovered === before || this.hovered === null) return;
      // a machine that can't keep up shows no hovering at all
      const start = performance.now();
      requestAnimationFrame(() => requestAnimationFrame(() => (this.lateHovers = performance.now() - start > LATE ? this.lateHovers + 1 : 0)));
    });
  }

  private lifted(event: PointerEvent): void {
    this.fingers.delete(event.pointerId);
    const { press } = this;
    this.forgetPress();
    if (!press || event.button !== 0 || strayed(press, event)) return;
    const { clientX: x, clientY: y } = event;
    if (this.measuring) return this.measuring.click(x, y, event);
    if (this.walkTakes) return this.walkTap(x, y);
    if (this.placing) return;
    const key = this.hitAt(x, y)?.id ?? null;
    const added = event.ctrlKey || event.metaKey || event.shiftKey;
    if (!added) this.select(key);
    else if (key !== null) this.toggle(key);
    this.onPick?.(this.selection, { added, key });
  }

  private toggle(key: number): void {
    const keys = new Set(this.selection);
    if (!keys.delete(key)) keys.add(key);
    this.select(keys);
  }

  private forgetPress(): void {
    clearTimeout(this.longTimer);
    this.press = null;
  }
}

function strayed(press: { x: number; y: number }, event: PointerEvent): boolean {
  return Math.hypot(event.clientX - press.x, event.clientY - press.y) > (event.pointerType === 'touch' ? SLACK.touch : SLACK.mouse);
}

/// A geometry that only a tree reads, so it never takes room on the graphics card.
function geometryOf(batch: ModelBatch): BufferGeometry {
  return new BufferGeometry().setAttribute('position', new BufferAttribute(batch.positions, 3)).setIndex(new BufferAttribute(batch.indices, 1));
}

function meetsBox({ boundingBox }: BufferGeometry, o: Vector3, d: Vector3, far: number): boolean {
  if (!boundingBox || boundingBox.isEmpty()) return false;
  let enter = 0;
  let leave = far;
  for (const axis of ['x', 'y', 'z'] as const) {
    const inverse = 1 / (d[axis] || 1e-30);
    const a = (boundingBox.min[axis] - o[axis]) * inverse;
    const b = (boundingBox.max[axis] - o[axis]) * inverse;
    enter = Math.max(enter, Math.min(a, b));
    leave = Math.min(leave, Math.max(a, b));
  }
  return enter <= leave * 1.000001;
}
