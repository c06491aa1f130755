/// Walking through the model. The camera becomes an eye above the floor: keys move it, dragging looks round,
/// walls stop it, stairs lift it, and doors open for it. Frames are drawn only while somebody or something
/// moves.

import { EdgesGeometry, Group, LineBasicMaterial, LineSegments, Matrix4, Mesh, Vector3 } from 'three';
import { isTextEntry } from '../../../shell/commands/commands';
import { eachRun } from '../../model/bounds';
import type { ModelBatch } from '../../model/types';
import { HIDDEN, type States } from '../../model/visibility';
import { doorParts } from './door-leaves';
import { type BatchMesh, showBatch, showLines } from '../layers';
import { SectionStage } from '../section/sectioning';
import { buildDoor, type DoorFacts, doorState, type Eye, facing, footprintOf, leafMatrix, levelWith, motionOf, PASS, planDistance, type WalkDoor } from './walk-doors';

export interface WalkOptions {
  height: number; // of the eye above the floor, m
}

interface DoorProxy {
  open: number;
  parts: { leaf: number; object: Group }[];
  solid: Mesh[]; // what stops the walker while the door is shut
}

interface Walk {
  eye: Vector3;
  floor: number; // height of the floor under the feet
  height: number;
  yaw: number; // radians, 0 looks north (-Z)
  pitch: number;
  fall: number; // m/s
  before: { near: number; fov: number };
}

const PACE = 1.6; // m/s
const RUN = 2.4; // times as fast with Shift
const BODY = 0.28; // m, the walker's radius
const STEP_UP = 0.45; // m
const GRAVITY = 9.81;
const AHEAD = 3; // m to the orbit target after a walk
const LEVEL = 0.94; // cosine of the slope up to which a surface is a floor: ramps are, roofs aren't
const PUSH = { reach: 1.5, facing: 0.34 };
/// Inside a room the orbit's narrow view shows only a wall.
export const WALK_LENS = { near: 0.05, fov: 60 }; // m, degrees
const KEYS: Record<string, [forward: number, right: number]> = {
  KeyW: [1, 0], ArrowUp: [1, 0], KeyS: [-1, 0], ArrowDown: [-1, 0], KeyA: [0, -1], ArrowLeft: [0, -1], KeyD: [0, 1], ArrowRight: [0, 1],
};

export class WalkStage extends SectionStage {
  /// Set while a floor to start on is being picked; called with the point, or nothing when it was no floor.
  walkPick: ((point: Vector3 | null) => void) | null = null;
  walkDoorList?: () => DoorFacts[];
  onWalkNote?: (kind: 'locked') => void;
  walkDoors: { doors: WalkDoor[]; proxies: DoorProxy[]; keys: ReadonlySet<number>; manual: Set<number> } | null = null;

  private walk: Walk | null = null;
  private readonly held = new Set<string>();
  private walkFrame = 0;
  private walkLast = 0;
  private readonly doorGroup = new Group();
  private readonly doorEdges = this.clipped(new LineBasicMaterial({ transparent: true, opacity: 0.7, depthWrite: false }));

  constructor(host: HTMLElement) {
    super(host);
    this.scene.add(this.doorGroup);
  }

  override dispose(): void {
    cancelAnimationFrame(this.walkFrame);
    this.hearKeys(false);
    this.clearWalkDoors();
    this.doorEdges.dispose();
    super.dispose();
  }

  override applyTheme(): void {
    super.applyTheme();
    this.doorEdges.color.copy(this.colors.edge);
  }

  get walking(): boolean {
    return !!this.walk;
  }

  /// Where the walker stands and looks, or nothing.
  get walkEye(): Eye | null {
    return this.walk && this.eyeOf(this.walk);
  }

  startWalk(point: Vector3 | readonly number[], { height }: WalkOptions): void {
    this.stopWalk();
    const floor = point instanceof Vector3 ? point.clone() : new Vector3().fromArray(point);
    const ahead = this.controls.target.clone().sub(this.camera.position);
    const { near, fov } = this.camera;
    this.walk = {
      eye: floor.clone().setY(floor.y + height),
      floor: floor.y,
      height,
      yaw: Math.atan2(-ahead.x, -ahead.z),
      pitch: 0,
      fall: 0,
      before: { near, fov },
    };
    Object.assign(this.camera, WALK_LENS);
    this.camera.updateProjectionMatrix();
    this.controls.enabled = false;
    this.hearKeys(true);
    this.putOutDoors();
    this.applyWalk();
    this.walkLoop();
    this.canvas.focus({ preventScroll: true });
  }

  setEyeHeight(height: number): void {
    if (!this.walk) return;
    this.walk.height = height;
    this.walkLoop();
  }

  /// Gives the orbiting camera back, where the walker stood.
  stopWalk(): void {
    this.walkPick = null;
    const { walk } = this;
    if (!walk) return;
    this.controls.target.copy(walk.eye).addScaledVector(this.walkForward(true), AHEAD);
    Object.assign(this.camera, walk.before);
    this.camera.updateProjectionMatrix();
    this.clearWalkDoors();
    this.walk = null;
    this.hearKeys(false);
    this.controls.enabled = true;
    this.controls.update();
  }

  protected override standsOpen(key: number): boolean {
    return this.walkDoors?.keys.has(key) ?? false;
  }

  protected override get walkTakes(): boolean {
    return !!this.walk || !!this.walkPick;
  }

  protected override walkLook(dx: number, dy: number): void {
    const { walk } = this;
    if (!walk) return;
    const turn = ((this.camera.fov * Math.PI) / 180 / (this.canvas.clientHeight || 1)) * 1.3;
    walk.yaw += dx * turn;
    walk.pitch = Math.max(-1.4, Math.min(1.4, walk.pitch + dy * turn));
    this.applyWalk();
  }

  protected override walkTap(x: number, y: number): void {
    if (!this.walkPick) return;
    this.camera.updateMatrixWorld();
    const found = this.cast(this.rayAt(x, y).ray);
    this.walkPick(found && Math.abs(this.normalOf(found.mesh, found.tri).y) > LEVEL ? found.point : null);
  }

  walkForward(pitched: boolean): Vector3 {
    const { yaw, pitch } = this.walk ?? { yaw: 0, pitch: 0 };
    const level = pitched ? Math.cos(pitch) : 1;
    return new Vector3(-Math.sin(yaw) * level, pitched ? Math.sin(pitch) : 0, -Math.cos(yaw) * level);
  }

  private eyeOf({ eye }: Walk): Eye {
    const ahead = this.walkForward(false);
    return { x: eye.x, y: eye.y, z: eye.z, fx: ahead.x, fz: ahead.z };
  }

  private applyWalk(): void {
    const { walk, camera } = this;
    if (!walk) return;
    camera.position.copy(walk.eye);
    camera.rotation.set(walk.pitch, walk.yaw, 0, 'YXZ');
    camera.updateMatrixWorld();
    this.controls.target.copy(walk.eye).add(this.walkForward(true));
    this.render();
  }

  /// The keys walk wherever the focus is: a button that was pressed on the way must not turn W into another tool.
  private hearKeys(on: boolean): void {
    this.held.clear();
    for (const name of ['keydown', 'keyup', 'blur'] as const) {
      if (on) addEventListener(name, this.heard, true);
      else removeEventListener(name, this.heard, true);
    }
  }
  private readonly heard = (event: Event) => {
    if (event instanceof KeyboardEvent) this.walkKey(event, event.type === 'keydown');
    else if (event.target === window) this.held.clear();
  };

  private walkKey(event: KeyboardEvent, down: boolean): void {
    const { canvas } = this;
    const at = event.target;
    const elsewhere = at instanceof Element && at !== canvas && at !== document.body;
    // lists and bars move with the arrows themselves
    if (down && elsewhere && (isTextEntry(at) || !!at.closest('dialog, [role="menu"]') || event.code.startsWith('Arrow'))) return;
    const code = event.key === 'Shift' ? 'Shift' : event.code;
    if (!down) {
      // one that was pressed in a field belongs to the field
      if (!this.held.delete(code)) return;
    } else {
      if (event.ctrlKey || event.metaKey || event.altKey) return;
      if (code !== 'KeyF' && code !== 'Shift' && !Object.hasOwn(KEYS, code)) return;
      if (code === 'KeyF' && !event.repeat) this.pushDoor();
      this.held.add(code);
    }
    event.preventDefault();
    event.stopPropagation();
    this.walkLoop();
  }

  /// The first solid surface on the walker's way. A door that is nearly open is none.
  walkRay(from: Vector3, direction: Vector3, far: number): { point: Vector3; mesh: BatchMesh | Mesh; normal: Vector3; tri?: number } | null {
    const found = this.cast({ origin: from, direction }, far, this.meshes.filter((mesh) => !mesh.userData.space));
    let best: ReturnType<WalkStage['walkRay']> = found && { point: found.point, mesh: found.mesh, normal: this.normalOf(found.mesh, found.tri), tri: found.tri };
    if (!this.walkDoors) return best;
    const caster = this.rayAt(0, 0);
    caster.set(from, direction);
    caster.near = 0;
    caster.far = found?.t ?? far;
    const shut = this.walkDoors.proxies.filter((proxy) => proxy.open <= PASS).flatMap((proxy) => proxy.solid);
    for (const hit of caster.intersectObjects(shut, false)) {
      if (!this.keeps(hit.point)) continue;
      best = { point: hit.point, mesh: hit.object as Mesh, normal: hit.face!.normal.clone().transformDirection(hit.object.matrixWorld) };
      break;
    }
    return best;
  }

  private normalOf(mesh: BatchMesh, tri: number): Vector3 {
    const { positions, indices } = mesh.userData.batch;
    const [a, b, c] = [0, 1, 2].map((k) => new Vector3().fromArray(positions, indices[tri * 3 + k] * 3));
    return b.sub(a).cross(c.sub(a)).transformDirection(mesh.matrixWorld);
  }

  walkLoop(): void {
    this.walkFrame ||= requestAnimationFrame((now) => {
      this.walkFrame = 0;
      const dt = this.walkLast ? Math.min((now - this.walkLast) / 1000, 0.05) : 0.016;
      this.walkLast = now;
      const doors = this.moveDoors(dt);
      const walker = this.walkStep(dt);
      this.applyWalk();
      if (this.walk && (doors || walker)) this.walkLoop();
      else this.walkLast = 0;
    });
  }

  /// Moves the walker on. False when it rests.
  private walkStep(dt: number): boolean {
    const { walk } = this;
    if (!walk) return false;
    const ahead = this.walkForward(false);
    const way = new Vector3();
    for (const key of this.held) {
      const [forward, right] = KEYS[key] ?? [0, 0];
      way.addScaledVector(ahead, forward).addScaledVector(new Vector3(-ahead.z, 0, ahead.x), right);
    }
    const moving = way.lengthSq() > 0;
    if (moving) this.slideAlong(walk, way.setLength(PACE * (this.held.has('Shift') ? RUN : 1) * dt));

    // the floor under the feet: up a step at once, down by falling
    const knee = walk.eye.clone().setY(walk.floor + STEP_UP + 0.05);
    const ground = this.walkRay(knee, new Vector3(0, -1, 0), 60);
    const under = ground?.point.y ?? walk.floor;
    const before = walk.floor;
    if (under >= walk.floor) {
      walk.fall = 0;
      walk.floor = under;
    } else {
      walk.fall += GRAVITY * dt;
      walk.floor = Math.max(under, walk.floor - walk.fall * dt);
    }
    // the eye follows softly, so that stairs don't shake it
    const target = walk.floor + walk.height;
    const rise = target - walk.eye.y;
    walk.eye.y = Math.abs(rise) < 0.002 ? target : walk.eye.y + rise * Math.min(1, dt * 12);
    return moving || walk.eye.y !== target || walk.floor !== before;
  }

  /// Moves as far as nothing solid is in the way, and along it for the rest.
  private slideAlong(walk: Walk, way: Vector3): void {
    for (let turn = 0; turn < 2; turn++) {
      const length = way.length();
      if (length < 1e-5) return;
      const direction = way.clone().divideScalar(length);
      let wall: { normal: Vector3 } | null = null;
      let free = length;
      for (const height of [STEP_UP + 0.05, 1.1, walk.height]) {
        const hit = this.walkRay(walk.eye.clone().setY(walk.floor + height), direction, length + BODY);
        const room = hit ? hit.point.clone().setY(0).distanceTo(walk.eye.clone().setY(0)) - BODY : Infinity;
        if (room >= free) continue;
        free = Math.max(0, room);
        wall = hit;
      }
      walk.eye.addScaledVector(direction, free);
      if (!wall) return;
      const normal = wall.normal.setY(0).normalize();
      way.setLength(length - free).addScaledVector(normal, -way.dot(normal));
    }
  }

  /// The doors as the triangles drawn now show them, and the runs that draw each.
  measureDoors(found: DoorFacts[]): { doors: WalkDoor[]; runs: Map<number, { mesh: BatchMesh; run: number }[]> } | null {
    if (!found.length) return null;
    const wanted = new Set(found.map((facts) => facts.key));
    const runs = new Map<number, { mesh: BatchMesh; run: number }[]>();
    const points = new Map<number, { plan: number[]; y0: number; y1: number }>();
    const corner = new Vector3();
    for (const mesh of this.meshes) {
      mesh.updateWorldMatrix(true, false);
      const { positions, elems } = mesh.userData.batch;
      eachRun(elems.ids, wanted, (run, key) => {
        const list = runs.get(key) ?? [];
        list.push({ mesh, run });
        runs.set(key, list);
        const all = points.get(key) ?? { plan: [], y0: Infinity, y1: -Infinity };
        points.set(key, all);
        for (let at = elems.v0[run] * 3, end = at + elems.vn[run] * 3; at < end; at += 3) {
          corner.fromArray(positions, at).applyMatrix4(mesh.matrixWorld);
          all.plan.push(corner.x, corner.z);
          all.y0 = Math.min(all.y0, corner.y);
          all.y1 = Math.max(all.y1, corner.y);
        }
      });
    }
    const doors = found.flatMap((facts) => {
      const all = points.get(facts.key);
      const door = all && buildDoor(facts, footprintOf(all.plan, facts.axis), all.y0, all.y1);
      return door ? [door] : [];
    });
    return { doors, runs };
  }

  /// The F key: opens the door ahead.
  pushDoor(): void {
    const { walk, walkDoors } = this;
    if (!walk || !walkDoors) return;
    const eye = this.eyeOf(walk);
    let best: WalkDoor | null = null;
    let nearest = PUSH.reach;
    for (const door of walkDoors.doors) {
      if (!levelWith(door, eye.y) || facing(door, eye) <= PUSH.facing) continue;
      const far = planDistance(door, eye);
      if (far >= nearest) continue;
      nearest = far;
      best = door;
    }
    if (!best) return;
    if (best.locked) return this.onWalkNote?.('locked');
    walkDoors.manual.add(best.key);
    this.walkLoop();
  }

  /// Puts moving doors in place of the batches' own.
  private putOutDoors(): void {
    const measured = this.measureDoors((this.walkDoorList?.() ?? []).filter(({ key }) => !this.vis.isHidden(key)));
    if (!measured) {
      this.walkDoors = { doors: [], proxies: [], keys: new Set(), manual: new Set() };
      return;
    }
    const proxies = measured.doors.map((door): DoorProxy => {
      const leaves = motionOf(door).leaves.length;
      const parts = new Map<number, Group>();
      const solid: Mesh[] = [];
      for (const { mesh, run } of measured.runs.get(door.key) ?? []) {
        if (!mesh.visible || !mesh.parent?.visible) continue;
        for (const { leaf, geometry } of doorParts(mesh.userData.batch, run, mesh.matrixWorld, door, leaves)) {
          const group = parts.get(leaf) ?? new Group();
          parts.set(leaf, group);
          group.matrixAutoUpdate = false;
          const part = new Mesh(geometry, mesh.material[0]);
          part.renderOrder = mesh.renderOrder;
          part.castShadow = mesh.castShadow;
          part.receiveShadow = true;
          group.add(part);
          if (leaf >= 0) solid.push(part);
          if (this.displayMode === 'shaded' || !this.edges[0]) continue;
          const edges = new EdgesGeometry(geometry, 30);
          const lines = new LineSegments(edges, this.doorEdges);
          lines.renderOrder = 1;
          group.add(lines);
        }
      }
      if (parts.size) this.doorGroup.add(...parts.values());
      return { open: 0, solid, parts: [...parts].map(([leaf, object]) => ({ leaf, object })) };
    });
    this.walkDoors = { doors: measured.doors, proxies, keys: new Set(measured.doors.map((door) => door.key)), manual: new Set() };
    this.doorGroup.updateMatrixWorld(true);
    this.showDoors(false);
  }

  clearWalkDoors(): void {
    if (!this.walkDoors) return;
    this.showDoors(true);
    this.walkDoors = null;
    this.doorGroup.traverse((object) => (object as Mesh).geometry?.dispose());
    this.doorGroup.clear();
  }

  /// What is drawn changes under the doors: they are put out anew, as far open as they were.
  private underDoors<T>(change: () => T): T {
    const before = this.walkDoors;
    if (!before) return change();
    this.clearWalkDoors();
    const result = change();
    this.putOutDoors();
    const known = new Map(before.doors.map((door) => [door.key, door]));
    for (const door of this.walkDoors?.doors ?? []) {
      const { p, away, side, want } = known.get(door.key) ?? door;
      Object.assign(door, { p, away, side, want });
    }
    this.moveDoors(0);
    this.walkLoop();
    return result;
  }

  override replaceBatches(...change: Parameters<SectionStage['replaceBatches']>): ModelBatch[] {
    return this.underDoors(() => super.replaceBatches(...change));
  }

  protected override applyDisplayMode(): void {
    this.underDoors(() => super.applyDisplayMode());
  }

  override applyVisibility(draw = true): void {
    this.underDoors(() => super.applyVisibility(draw));
  }

  /// Shows or hides the doors' own triangles, without touching what the person hid.
  private showDoors(shown: boolean): void {
    const keys = this.walkDoors?.keys ?? new Set();
    const states: States = shown
      ? this.vis
      : { plain: false, state: (key) => (keys.has(key) ? HIDDEN : this.vis.state(key)) };
    for (const mesh of this.meshes) showBatch(mesh, states, keys);
    for (const lines of this.edges) showLines(lines, states, keys);
    this.renewShadows();
  }

  /// Lets the doors open for somebody who stands at a place in viewer space and looks along a direction.
  playDoorsAt(pos: readonly number[], dir: readonly number[], dt: number): void {
    if (!this.walkDoors) this.putOutDoors();
    const ahead = new Vector3(dir[0], 0, dir[2]).normalize();
    this.moveDoors(dt, { x: pos[0], y: pos[1], z: pos[2], fx: ahead.x, fz: ahead.z });
  }

  /// Moves the doors on. False when all of them rest.
  private moveDoors(dt: number, eye = this.walk && this.eyeOf(this.walk)): boolean {
    const { walkDoors } = this;
    if (!eye || !walkDoors) return false;
    let moving = false;
    const opens = doorState(walkDoors.doors, eye, dt, { manual: walkDoors.manual });
    walkDoors.doors.forEach((door, at) => {
      const proxy = walkDoors.proxies[at];
      // a door that stays open waits for the walker to be gone long enough
      moving ||= opens[at] !== proxy.open || (door.want && door.away > 0);
      if (opens[at] === proxy.open) return;
      proxy.open = opens[at];
      const motion = motionOf(door);
      for (const { leaf, object } of proxy.parts) {
        if (leaf < 0) continue;
        object.matrix.copy(new Matrix4().fromArray(leafMatrix(door, motion, leaf, proxy.open)));
        object.updateMatrixWorld(true);
      }
    });
    if (moving) this.renewShadows();
    return moving;
  }
}
