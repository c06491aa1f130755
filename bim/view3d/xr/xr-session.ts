/// Standing in the model with a headset. The scene stays where it is: the person's room, with head, hands and menu in
/// it, is a group that is moved through the model.

import {
  BufferGeometry,
  Group,
  Line,
  LineBasicMaterial,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Plane,
  Ray,
  Raycaster,
  RingGeometry,
  SphereGeometry,
  SRGBColorSpace,
  Vector3,
  WebGLRenderTarget,
  type XRTargetRaySpace,
} from 'three';
import type { Translate } from '../../../base/texts';
import type { ModelBatch } from '../../model/types';
import type { Viewer3D } from '../viewer';
import { targetPicture } from '../target-picture';
import { moveRig, type Rig, rigMatrix, sectionPlane, startRig, tableRig, turnRig, yawOf } from './xr-core';
import { packPresence, XR_MODES, type XrMode } from './xr-presence';
import { XrMarks } from './xr-marks';
import { XrMenu } from './xr-menu';
import { XrPeople, type XrPresence } from './xr-people';

export interface XrSupport {
  vr: boolean;
  reason: 'insecure' | 'none' | 'unsupported' | null;
}

export interface XrHandle {
  readonly rig: Rig;
  readonly status: string; // as the menu tells it
  readonly people: number; // others who are seen
  /// The middle of a menu button in the room, or nothing when there is no such button.
  buttonAt(name: string): Vector3 | null;
  leave(): void;
}

interface Hand {
  controller: XRTargetRaySpace;
  cursor: Mesh;
  source: XRInputSource | null;
  button: string | null; // that the trigger was pressed on
  aiming: boolean;
  resting: boolean; // the stick came back to its middle since it last did something
}

interface Surface {
  point: Vector3;
  normal: Vector3;
  corners: Vector3[]; // of the triangle there
  floor: boolean; // a person can stand there
}
type Aim = { menu: string | null; point: Vector3 } | Surface;

/// An issue as the person saw it, in viewer space.
export interface XrIssue {
  title: string;
  description: string;
  camera: PerspectiveCamera;
  point: Vector3;
  snapshot: HTMLCanvasElement | null;
}

export interface XrOptions {
  t: Translate;
  addIssue(issue: XrIssue): Promise<void>;
  format(metres: number): string;
  /// The live session that runs, if any.
  presence(): XrPresence | null;
  ended(): void;
}

const RAY = 3; // m
const FAR = 200; // m
const LEVEL = 0.94; // cosine of the slope up to which a surface is a floor
const TURN = 30; // degrees for one push of the stick
const PUSHED = 0.7; // of the stick's way
const RESTS = 0.3;
const SNAP = 0.05; // m in the room, to a corner
const AHEAD = 3; // m to what the view on the page turns about
const SEND = 100; // ms between two words to the others
const PICTURE = { width: 960, height: 600, fov: 60 }; // of an issue
const PLAN = { up: 0.9, height: 1.2 }; // least upward part of a floor's normal; m over it that a plan is cut

export async function xrSupport(): Promise<XrSupport> {
  const { xr } = navigator;
  if (!xr) return { vr: false, reason: isSecureContext ? 'none' : 'insecure' };
  const vr = await xr.isSessionSupported('immersive-vr').catch(() => false);
  return { vr, reason: vr ? null : 'unsupported' };
}

/// Must be called while the browser still remembers the person's click.
export async function startXR(viewer: Viewer3D, { t, format, addIssue, presence, ended }: XrOptions): Promise<XrHandle> {
  const session = await navigator.xr!.requestSession('immersive-vr', { requiredFeatures: ['local-floor'] });
  const { renderer, scene } = viewer;
  const { xr } = renderer;
  viewer.draw(true); // what is still on its way to the graphics card
  viewer.immersed = true;

  const room = new Group();
  room.matrixAutoUpdate = false;
  const head = new PerspectiveCamera(70, 1, 0.05, 2000);
  const menu = new XrMenu(viewer.colors);
  const marks = new XrMarks(viewer.colors);
  const people = new XrPeople(viewer.colors);
  const paint = new MeshBasicMaterial({ color: viewer.colors.pick, depthTest: false, depthWrite: false, transparent: true });
  const line = new LineBasicMaterial({ color: viewer.colors.pick, transparent: true });
  const beam = new BufferGeometry().setFromPoints([new Vector3(), new Vector3(0, 0, -RAY)]);
  const ball = new SphereGeometry(0.012, 12, 8);
  const landing = new Mesh(new RingGeometry(0.2, 0.26, 40).rotateX(-Math.PI / 2), paint);
  landing.renderOrder = 101;
  landing.visible = false;
  const pointers = new Group().add(landing);
  room.add(head, menu.panel);
  scene.add(room, pointers, marks.group, people.group);

  const groundLevel = () => (viewer.box.isEmpty() ? 0 : viewer.box.min.y);
  const floorUnder = (eye: Vector3) => viewer.walkRay(eye, new Vector3(0, -1, 0), 1e5)?.point.y ?? groundLevel();
  const { camera, controls } = viewer;
  const before = { eye: camera.position.clone(), turn: camera.quaternion.clone(), target: controls.target.clone() };
  let rig = startRig({ eye: viewer.camera.position, target: viewer.controls.target }, floorUnder);
  let standing: Rig | null = null; // while the model is on the table
  let mode: XrMode = 'teleport';
  let status = t('xr.status.teleport');

  const place = (next: Rig) => {
    rig = next;
    room.matrix.copy(rigMatrix(rig)).invert();
    room.updateMatrixWorld(true);
  };
  // the renderer keeps `head` where the headset is in the room
  const headYaw = () => yawOf(new Vector3(0, 0, -1).applyQuaternion(head.quaternion));

  function press(name: string): void {
    if (name === 'leave') return leave();
    const chosen = XR_MODES.find((each) => each === name);
    if (chosen) {
      mode = chosen;
      // on the table there is nowhere to go
      if (chosen === 'teleport' && standing) return press('table');
      status = t(`xr.status.${chosen}`);
    } else if (name === 'clear') {
      marks.clear();
      viewer.setSection(null);
      status = t('xr.cleared');
    } else if (standing) {
      place(standing);
      standing = null;
      mode = 'teleport';
      status = t('xr.room.on');
    } else {
      standing = rig;
      place(tableRig(viewer.box, head.position, headYaw()));
      if (mode === 'teleport') mode = 'measure';
      status = t('xr.table.on');
    }
  }

  function aim({ controller }: Hand): Aim | null {
    const caster = new Raycaster();
    const origin = controller.getWorldPosition(new Vector3());
    // a controller's own forward is -Z
    const direction = controller.getWorldDirection(new Vector3()).negate();
    caster.set(origin, direction);
    const [onMenu] = caster.intersectObject(menu.panel, false);
    if (onMenu?.uv) return { menu: menu.at(onMenu.uv.x, onMenu.uv.y), point: onMenu.point };
    const found = viewer.walkRay(origin, direction, FAR);
    if (found) {
      const { batch } = found.mesh.userData as { batch?: ModelBatch };
      const { tri } = found;
      const corners = batch && tri !== undefined ? [0, 1, 2].map((k) => new Vector3().fromArray(batch.positions, batch.indices[tri * 3 + k] * 3).applyMatrix4(found.mesh.matrixWorld)) : [];
      return { point: found.point, normal: found.normal, corners, floor: direction.y < 0 && Math.abs(found.normal.y) > LEVEL };
    }
    const up = new Vector3(0, 1, 0);
    const ground = new Ray(origin, direction).intersectPlane(new Plane(up, -groundLevel()), new Vector3());
    return ground && direction.y < 0 && ground.distanceTo(origin) < FAR ? { point: ground, normal: up, corners: [], floor: true } : null;
  }

  function land(hand: Hand): void {
    hand.aiming = false;
    const aimed = aim(hand);
    if (standing || !aimed || 'menu' in aimed) return;
    if (aimed.floor) place(moveRig(rig, head.position, aimed.point));
    status = t(aimed.floor ? 'xr.status.teleport' : 'xr.nofloor');
  }

  function measure({ point, corners }: Surface): void {
    const near = corners.filter((corner) => corner.distanceTo(point) <= SNAP / rig.scale).sort((a, b) => a.distanceTo(point) - b.distanceTo(point));
    const length = marks.measure(near[0] ?? point, format);
    status = length === null ? t('xr.measure.first') : t('xr.measured', { d: length });
  }

  /// A floor seen from above gives a plan; any other surface is opened towards the person.
  function cut({ point, normal }: Surface): void {
    const eye = head.getWorldPosition(new Vector3());
    const plan = normal.y > PLAN.up && eye.y > point.y;
    const plane = plan ? new Plane(new Vector3(0, -1, 0), point.y + PLAN.height) : sectionPlane(point, normal, eye, 0.01 / rig.scale);
    viewer.setSection(null); // a cut by several boxes has materials of its own
    viewer.section = plane;
    viewer.setClip([plane]);
    status = t(plan ? 'xr.section.plan' : 'xr.section.on');
  }

  /// The model with its marks, without what the person holds.
  function picture(camera: PerspectiveCamera): HTMLCanvasElement | null {
    const { width, height } = PICTURE;
    const target = new WebGLRenderTarget(width, height, { samples: 4, stencilBuffer: true, colorSpace: SRGBColorSpace });
    room.visible = pointers.visible = false;
    try {
      viewer.drawFrom(camera, target);
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      canvas.getContext('2d')!.putImageData(targetPicture(renderer, target), 0, 0);
      return canvas;
    } catch (error) {
      console.warn('The issue has no picture', error);
      return null;
    } finally {
      room.visible = pointers.visible = true;
      target.dispose();
    }
  }

  let issues = 0;
  function raise({ point }: Surface): void {
    const n = ++issues;
    marks.pin(point, t('xr.issue.tag', { n }));
    marks.keepSize(rig.scale);
    const camera = new PerspectiveCamera(PICTURE.fov, PICTURE.width / PICTURE.height, 0.05, 2000);
    head.matrixWorld.decompose(camera.position, camera.quaternion, new Vector3());
    const where = point.toArray().map(format).join(', ');
    const issue = { title: t('xr.issue.title', { n }), description: t('xr.issue.desc', { where }), camera, point, snapshot: picture(camera) };
    addIssue(issue).catch((error: unknown) => console.warn('The issue was not kept', error));
    status = t('xr.issue.placed', { n });
  }

  const acts = { measure, section: cut, issue: raise };

  /// Sideways turns the person, forward aims and lets go of it to teleport.
  function stick(hand: Hand): void {
    const axes = hand.source?.gamepad?.axes ?? [];
    const [x, y] = axes.length > 2 ? axes.slice(2) : axes;
    if (Math.hypot(x ?? 0, y ?? 0) < RESTS) {
      if (!hand.resting && hand.aiming) land(hand);
      hand.resting = true;
    } else if (hand.resting && Math.abs(x) > PUSHED) {
      hand.resting = false;
      // the model turns the other way
      place(turnRig(rig, head.position, x > 0 ? TURN : -TURN));
    } else if (hand.resting && y < -PUSHED) {
      hand.resting = false;
      hand.aiming = mode === 'teleport';
    }
  }

  const hands = [0, 1].map((slot): Hand => {
    const controller = xr.getController(slot);
    const cursor = new Mesh(ball, paint);
    cursor.renderOrder = 102;
    cursor.visible = false;
    pointers.add(cursor);
    controller.add(new Line(beam, line));
    room.add(controller);
    return { controller, cursor, source: null, button: null, aiming: false, resting: true };
  });

  /// On the back of the left hand. A hand can't point at itself: with one controller alone the menu stands in the room.
  function placeMenu(): void {
    const { panel } = menu;
    const held = hands.filter(({ source }) => source);
    const owner = held.length > 1 ? (held.find(({ source }) => source!.handedness === 'left') ?? held.find(({ source }) => source!.handedness !== 'right')) : null;
    if (owner) {
      owner.controller.add(panel);
      panel.position.set(0, 0.06, -0.1);
      panel.rotation.set(-Math.PI / 3, 0, 0);
    } else {
      room.add(panel);
      panel.position.set(-0.35, 1.15, -0.6);
      panel.rotation.set(-0.4, 0.5, 0, 'YXZ');
    }
  }

  const undo = hands.map((hand) => {
    const { controller } = hand;
    const connected = ({ data }: { data: XRInputSource }) => {
      hand.source = data;
      placeMenu();
    };
    const disconnected = () => {
      hand.source = null;
      hand.aiming = false;
      placeMenu();
    };
    const pressed = () => {
      const aimed = aim(hand);
      const onMenu = !!aimed && 'menu' in aimed;
      hand.button = onMenu ? aimed.menu : null;
      hand.aiming = mode === 'teleport' && !onMenu; // where it points when the trigger is let go
    };
    const released = () => {
      const { button } = hand;
      hand.button = null;
      if (hand.aiming) return land(hand);
      const aimed = aim(hand);
      if (!aimed) return;
      if ('menu' in aimed) {
        if (button && aimed.menu === button) press(button);
      } else if (!button && mode !== 'teleport') acts[mode](aimed);
    };
    controller.addEventListener('connected', connected);
    controller.addEventListener('disconnected', disconnected);
    controller.addEventListener('selectstart', pressed);
    controller.addEventListener('selectend', released);
    return () => {
      controller.removeEventListener('connected', connected);
      controller.removeEventListener('disconnected', disconnected);
      controller.removeEventListener('selectstart', pressed);
      controller.removeEventListener('selectend', released);
      controller.clear();
      controller.removeFromParent();
    };
  });

  /// A session that has just ended takes nothing any more.
  function tell(member: Parameters<XrPresence['send']>[0]): void {
    try {
      presence()?.send(member);
    } catch {}
  }

  /// The resting view goes where the head is, so that people at screens see it there and can follow it.
  function leadView(): void {
    head.matrixWorld.decompose(camera.position, camera.quaternion, new Vector3());
    controls.target.set(0, 0, -AHEAD).applyQuaternion(camera.quaternion).add(camera.position);
  }

  let others = 0;
  let sent = -Infinity;
  function tellOthers(pointer: Vector3 | null): void {
    const shared = presence();
    const now = performance.now();
    if (!shared || now - sent < SEND) return;
    sent = now;
    const hand = (side: string) => hands.find(({ source }) => source?.handedness === side)?.controller.matrix ?? null;
    const out = shared.frame().clone().invert().multiply(room.matrix);
    const inRoom = pointer && room.worldToLocal(pointer.clone());
    tell(packPresence({ head: head.matrix, left: hand('left'), right: hand('right'), rig, mode, pointer: inRoom }, out));
  }

  function frame(): void {
    landing.visible = false;
    let pointed: Vector3 | null = null;
    let hovered: string | null = null;
    for (const hand of hands) {
      const { controller, cursor, source } = hand;
      if (source) stick(hand);
      const aimed = source && controller.visible ? aim(hand) : null;
      cursor.visible = !!aimed;
      if (!aimed) continue;
      cursor.position.copy(aimed.point);
      cursor.scale.setScalar(1 / rig.scale);
      if ('menu' in aimed) {
        hovered = aimed.menu ?? hovered;
        continue;
      }
      pointed ??= aimed.point;
      if (hand.aiming && aimed.floor && !standing) {
        landing.visible = true;
        landing.position.copy(aimed.point);
      }
    }
    marks.keepSize(rig.scale);
    others = people.show(presence(), !!standing);
    tellOthers(pointed);
    const buttons = [
      ...XR_MODES.map((name) => ({ name, text: t(`xr.menu.${name}`), active: name === mode })),
      { name: 'table', text: t(standing ? 'xr.menu.room' : 'xr.menu.table'), active: !!standing },
      { name: 'clear', text: t('xr.menu.clear'), active: false },
      { name: 'leave', text: t('xr.menu.leave'), active: false },
    ];
    menu.show(buttons, hovered, status);
    viewer.drawImmersed(head);
    leadView();
  }

  function leave(): void {
    void session.end().catch(() => {}); // it has ended already
  }

  function over(): void {
    xr.removeEventListener('sessionend', over);
    renderer.setAnimationLoop(null);
    for (const each of undo) each();
    menu.dispose();
    marks.dispose();
    people.dispose();
    tell(null);
    room.removeFromParent();
    pointers.removeFromParent();
    for (const each of [paint, line, beam, ball, landing.geometry]) each.dispose();
    camera.position.copy(before.eye);
    camera.quaternion.copy(before.turn);
    controls.target.copy(before.target);
    viewer.immersed = false;
    viewer.resize();
    ended();
  }

  place(rig);
  placeMenu();
  xr.setReferenceSpaceType('local-floor');
  xr.addEventListener('sessionend', over);
  xr.setAnimationLoop(frame);
  try {
    await xr.setSession(session);
  } catch (error) {
    leave();
    throw error;
  }
  return {
    get rig() {
      return rig;
    },
    get people() {
      return others;
    },
    get status() {
      return status;
    },
    buttonAt: (name) => {
      const middle = menu.middleOf(name);
      return middle && room.worldToLocal(menu.panel.localToWorld(middle));
    },
    leave,
  };
}
