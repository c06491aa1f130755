/// The model in the real room, seen through a phone. The person finds two points of it there, one after the other, and
/// then sees it at its true size. As with a headset the scene stays where it is, and the room is moved through it.

import { Group, Matrix4, Mesh, MeshBasicMaterial, PerspectiveCamera, Quaternion, RingGeometry, SphereGeometry, Vector3 } from 'three';
import type { Translate } from '../../../base/texts';
import type { Viewer3D } from '../viewer';
import { type AlignmentRecord, alignmentMatrix, alignPoints, lensPlanes, loadAlignment, recheck, saveAlignment } from './ar-alignment';
import { yawOf } from './xr-core';

export type ArStep = 'align1' | 'align2' | 'aligned' | 'recheck';

/// A point of the model that can be found in the room.
export interface ArPoint {
  at: Vector3; // in the model's own axes, Y up
  name: string; // words
}

/// What a later session needs to find the model where it was.
export interface ArKept {
  alignment: AlignmentRecord;
  anchor?: { id: string; at: number[] }; // what the phone knows the room by, where it can
}

export interface ArHandle {
  readonly step: ArStep;
  readonly lens: boolean;
  /// Takes what the middle of the phone's picture points at.
  place(): void;
  again(): void;
  check(): void;
  setLens(on: boolean): void;
  leave(): void;
}

export interface ArOptions {
  t: Translate;
  format(metres: number): string;
  overlay: HTMLElement; // shown over the picture
  up: Matrix4; // viewer space to the model's own axes, Y up
  points: readonly [ArPoint, ArPoint];
  kept: ArKept | null;
  init: XRSessionInit;
  saveAlignment?(kept: ArKept): void;
  /// The section of the view on the page.
  applySection(): void;
  changed(message: string, shown: { step: ArStep; lens: boolean }): void;
  ended(): void;
}

const ROOM = 3; // layer of what belongs to the room; the model's is 0, and 1 and 2 are the eyes'
const SPOT = [0.05, 0.07]; // m, the ring that shows what is pointed at
const MARK = 0.025; // m

/// Must be called while the browser still remembers the person's tap.
export async function startAR(viewer: Viewer3D, options: ArOptions): Promise<ArHandle> {
  const { t, format, points, kept, changed, ended } = options;
  const session = await navigator.xr!.requestSession('immersive-ar', { ...options.init, domOverlay: { root: options.overlay } });
  if (!session.domOverlayState) {
    await session.end();
    throw new Error('This device shows no buttons over its picture');
  }
  const { renderer, scene } = viewer;
  const { xr } = renderer;
  viewer.draw(true); // what is still on its way to the graphics card
  viewer.immersed = true;

  const room = new Group();
  room.matrixAutoUpdate = false;
  const head = new PerspectiveCamera(70, 1, 0.05, 2000);
  const paint = new MeshBasicMaterial({ color: viewer.colors.pick, depthTest: false, depthWrite: false, transparent: true });
  const spot = new Mesh(new RingGeometry(SPOT[0], SPOT[1], 40).rotateX(-Math.PI / 2), paint);
  spot.matrixAutoUpdate = false;
  const ball = new SphereGeometry(MARK, 16, 10);
  const marks = new Group();
  marks.matrixAutoUpdate = false;
  room.add(head, spot, marks);
  scene.add(room);
  const ground = scene.getObjectByName('ground')!; // the room has its own
  ground.visible = false;

  let step: ArStep = 'align1';
  let alignment = loadAlignment(kept?.alignment);
  let first = new Vector3(); // where the first point is in the room
  let hit: Vector3 | null = null;
  let lens = false;

  // The phone's idea of the room moves a little as it learns more, and begins anew with each session. What is counted
  // from an anchor moves with it.
  const drift = new Matrix4();
  let anchor: XRAnchor | null = null;
  let anchored = new Vector3();
  let anchorWanted = false;

  function layModel(): void {
    const shown = !!alignment && (step === 'aligned' || step === 'recheck');
    head.layers.set(ROOM);
    if (shown) head.layers.enable(0);
    marks.matrix.copy(drift);
    if (alignment) room.matrix.copy(alignmentMatrix(alignment).premultiply(drift).multiply(options.up)).invert();
    room.updateMatrixWorld(true);
  }

  function tell(extra = ''): void {
    const [a, b] = points;
    const text = {
      align1: () => t('ar.step1', { where: a.name }),
      align2: () => t('ar.step2', { where: b.name }),
      recheck: () => t('ar.step.recheck', { where: a.name }),
      aligned: () => t('ar.aligned', { m: format(alignment!.residual) }),
    }[step]();
    changed([extra, text, t('ar.note')].filter(Boolean).join(' '), { step, lens });
  }

  function goTo(next: ArStep, extra?: string): void {
    step = next;
    layModel();
    tell(extra);
  }

  function mark(at: Vector3): void {
    const dot = new Mesh(ball, paint);
    dot.position.copy(at);
    dot.layers.set(ROOM);
    marks.add(dot);
  }

  function save(): void {
    const record = saveAlignment(alignment!);
    const keep = (id?: string) => options.saveAlignment?.({ alignment: record, ...(id && { anchor: { id, at: anchored.toArray() } }) });
    keep();
    // not every phone remembers its anchors
    anchor?.requestPersistentHandle?.().then(keep, () => {});
  }

  function again(extra?: string): void {
    marks.clear();
    anchor?.delete();
    anchor = null;
    anchored = new Vector3();
    anchorWanted = false;
    drift.identity();
    goTo('align1', extra);
  }

  function align(second: Vector3): void {
    const made = alignPoints([points[0].at, points[1].at], [first, second]);
    if (!made) return again(t('ar.close'));
    alignment = loadAlignment(saveAlignment(made));
    mark(second);
    save();
    anchored = first.clone();
    anchorWanted = true;
    goTo('aligned', t('ar.lined', { m: format(made.residual) }));
  }

  function compare(found: Vector3): void {
    const { offset, adjust, advice } = recheck(alignment, points[0].at, found);
    const text = t(`ar.re.${advice}`, { m: format(offset) });
    if (advice === 'again' || !adjust) return again(text);
    if (advice === 'move') {
      alignment = loadAlignment({ ...alignment!, tx: alignment!.tx + adjust.x, tz: alignment!.tz + adjust.z });
      save();
    }
    goTo('aligned', text);
  }

  function place(): void {
    if (!hit) return tell(t('ar.nohit'));
    const at = hit.clone().applyMatrix4(drift.clone().invert());
    if (step === 'align1') {
      first = at;
      mark(at);
      goTo('align2');
    } else if (step === 'align2') {
      align(at);
    } else if (step === 'recheck') {
      compare(at);
    }
  }

  function setLens(on: boolean): void {
    lens = on;
    if (on) viewer.setSection(null);
    else options.applySection();
    tell();
  }

  function follow(frame: XRFrame, space: XRReferenceSpace): void {
    if (anchorWanted) {
      anchorWanted = false;
      const wanted = anchored;
      const { x, y, z } = wanted;
      // a phone without anchors goes on without
      frame.createAnchor?.(new XRRigidTransform({ x, y, z }), space)?.then((made) => {
        if (anchored !== wanted) return made.delete(); // it was lined up anew meanwhile
        anchor = made;
        save();
      }, () => {});
    }
    const pose = anchor && frame.getPose(anchor.anchorSpace, space);
    if (!pose) return;
    const [place, turn] = [new Vector3(), new Quaternion()];
    new Matrix4().fromArray(pose.transform.matrix).decompose(place, turn, new Vector3());
    const yaw = yawOf(new Vector3(0, 0, -1).applyQuaternion(turn));
    drift.makeTranslation(place).multiply(new Matrix4().makeRotationY(yaw)).multiply(new Matrix4().makeTranslation(anchored.clone().negate()));
    layModel();
  }

  let rays: XRHitTestSource | undefined;
  function frame(_time: number, shown?: XRFrame): void {
    const space = xr.getReferenceSpace();
    if (!shown || !space) return;
    follow(shown, space);
    const [found] = rays ? shown.getHitTestResults(rays) : [];
    const pose = found?.getPose(space);
    hit = pose ? new Vector3().setFromMatrixPosition(spot.matrix.fromArray(pose.transform.matrix)) : null;
    spot.visible = !!hit && step !== 'aligned';
    const phone = lens && shown.getViewerPose(space);
    const box = phone && lensPlanes(new Matrix4().fromArray(phone.transform.matrix));
    if (box) viewer.clip.splice(0, Infinity, ...box.map((plane) => plane.applyMatrix4(room.matrix)));
    viewer.drawImmersed(head);
  }

  function leave(): void {
    void session.end().catch(() => {}); // it has ended already
  }

  function over(): void {
    xr.removeEventListener('sessionend', over);
    renderer.setAnimationLoop(null);
    rays?.cancel();
    room.removeFromParent();
    for (const each of [paint, ball, spot.geometry]) each.dispose();
    ground.visible = !viewer.box.isEmpty();
    viewer.immersed = false;
    viewer.resize();
    ended();
  }

  spot.layers.set(ROOM);
  xr.setReferenceSpaceType('local');
  xr.addEventListener('sessionend', over);
  xr.setAnimationLoop(frame);
  try {
    await xr.setSession(session);
    rays = await session.requestHitTestSource!({ space: await session.requestReferenceSpace('viewer') });
    if (kept?.anchor) {
      anchor = (await session.restorePersistentAnchor?.(kept.anchor.id).catch(() => null)) ?? null;
      anchored.fromArray(kept.anchor.at);
    }
  } catch (error) {
    leave();
    throw error;
  }
  // without an anchor the room may have another beginning than last time
  if (alignment) goTo(anchor ? 'aligned' : 'recheck', t('ar.kept', { day: alignment.day }));
  else goTo('align1');
  return {
    get step() {
      return step;
    },
    get lens() {
      return lens;
    },
    place,
    again: () => again(),
    check: () => goTo('recheck'),
    setLens,
    leave,
  };
}
