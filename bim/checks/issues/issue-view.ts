/// The views of issues: taken from the 3D view, and brought back into it.

import { type PerspectiveCamera, Plane, Vector3 } from 'three';
import { newGuid, type BcfCamera, type BcfTopic, type BcfViewpoint } from '../../../formats/bcf/bcf';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { applySection, sectionOff } from '../../view3d/section/section-cut';
import { fromIfcDir, fromIfcPoint, modelFrame, toIfcDir, toIfcPoint } from '../../view3d/saved/model-frame';

const PICTURE = { width: 960, height: 600, quality: 0.85 };
const REACH = 5; // m to what the camera turns about, when no element says it better
const FARTHEST = 1e4; // m
const LENS = { least: 5, most: 120 }; // degrees

/// The elements of some GlobalIds in whatever model they are.
export const keysOfGuids = (app: HalvynContext, guids: readonly string[]): number[] =>
  app.models.flatMap((entry) => {
    const w = writerOf(entry);
    return guids.flatMap((guid) => {
      const id = w.productByGuid(guid);
      return id === null ? [] : [entry.model.keyBase + id];
    });
  });

const guidsOfKeys = (app: HalvynContext, keys: Iterable<number>): string[] =>
  [...keys].flatMap((key) => {
    const entry = app.entryOf(key);
    return (entry && writerOf(entry).guidOf(key - entry.model.keyBase)) ?? [];
  });

// ---- taking

function cameraNow(app: HalvynContext, entry: ModelEntry, camera = app.ST.viewer.camera): BcfCamera {
  const frame = modelFrame(app.ST.viewer, entry);
  camera.updateMatrixWorld();
  return {
    kind: 'perspective',
    viewPoint: toIfcPoint(frame, camera.position),
    direction: toIfcDir(frame, camera.getWorldDirection(new Vector3())),
    up: toIfcDir(frame, new Vector3(0, 1, 0).applyQuaternion(camera.quaternion)),
    fov: camera.fov,
  };
}

/// The 3D view as it is drawn now, as a JPEG.
function pictureNow({ ST: { viewer } }: HalvynContext): Uint8Array | null {
  const { canvas } = viewer;
  if (canvas.width < 2 || canvas.height < 2) return null;
  viewer.draw(true); // its pixels are gone after the frame
  const picture = document.createElement('canvas');
  const scale = Math.min(1, PICTURE.width / canvas.width, PICTURE.height / canvas.height);
  [picture.width, picture.height] = [canvas.width * scale, canvas.height * scale].map(Math.round);
  picture.getContext('2d')?.drawImage(canvas, 0, 0, picture.width, picture.height);
  return coded(picture);
}

function coded(picture: HTMLCanvasElement): Uint8Array | null {
  const [, text = ''] = picture.toDataURL('image/jpeg', PICTURE.quality).split(',');
  return text ? Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0)) : null;
}

/// What the person sees: camera, selection, what is hidden, and the section. `from` is for a view that is not the page's.
export function viewNow(app: HalvynContext, entry: ModelEntry, from?: { camera: PerspectiveCamera; picture: HTMLCanvasElement | null }): BcfViewpoint {
  const { viewer } = app.ST;
  const { hidden, only, ghost } = viewer.vis.toJSON();
  const isolated = only && !ghost;
  const frame = modelFrame(viewer, entry);
  const { section } = viewer;
  const planes = section instanceof Plane ? [section] : Array.isArray(section) ? section : [];
  return {
    guid: newGuid(),
    camera: cameraNow(app, entry, from?.camera),
    selection: guidsOfKeys(app, viewer.selection),
    visibility: { defaultVisible: !isolated, exceptions: guidsOfKeys(app, isolated ? only : hidden) },
    // BCF names the side that is cut away
    clipping: planes.map((plane) => ({ location: toIfcPoint(frame, plane.coplanarPoint(new Vector3())), direction: toIfcDir(frame, plane.normal.clone().negate()) })),
    snapshot: from ? from.picture && coded(from.picture) : pictureNow(app),
  };
}

/// Runs a function with the whole model in sight, without colours and section, and gives the person's view back.
export function whileFraming<T>(app: HalvynContext, run: () => T): T {
  const { ST } = app;
  const { viewer } = ST;
  const { camera, controls, colorMap } = viewer;
  const [position, target, quaternion] = [camera.position.clone(), controls.target.clone(), camera.quaternion.clone()];
  const { near, far } = camera;
  const visibility = viewer.vis.toJSON();
  const selection = [...viewer.selection];
  const cut = ST.cut;
  viewer.vis.showAll();
  viewer.applyVisibility(false);
  if (colorMap) viewer.setColors(null);
  if (cut) viewer.setSection(null);
  try {
    return run();
  } finally {
    viewer.vis.load(visibility);
    viewer.applyVisibility(false);
    if (colorMap) viewer.setColors(colorMap);
    if (cut) applySection(ST);
    viewer.select(selection);
    camera.position.copy(position);
    camera.quaternion.copy(quaternion);
    controls.target.copy(target);
    [camera.near, camera.far] = [near, far];
    camera.updateProjectionMatrix();
    controls.update();
    viewer.render();
  }
}

/// Whence an element may be seen: over the corners first, then from the sides, in viewer space.
const SIDES = [[0.64, 0.36, 0.86], [-0.64, 0.36, 0.86], [0.64, 0.36, -0.86], [-0.64, 0.36, -0.86], [0, 0.1, 1], [0, 0.1, -1], [1, 0.1, 0], [-1, 0.1, 0]];

/// Frames some elements, from a side on which nothing stands before them. For use in `whileFraming`.
export function framedView(app: HalvynContext, entry: ModelEntry, guids: readonly string[]): BcfViewpoint | null {
  const { viewer } = app.ST;
  const keys = keysOfGuids(app, guids);
  const box = viewer.keyBounds(keys);
  const all = { min: viewer.box.min.toArray(), max: viewer.box.max.toArray() };
  const { camera, controls, canvas } = viewer;
  const wanted = new Set(keys);
  viewer.select(keys);
  const place = canvas.getBoundingClientRect();
  const look = (side: readonly number[]) => {
    const [min, max] = [box ?? all].flatMap((each) => [new Vector3(...each.min), new Vector3(...each.max)]);
    const centre = min.clone().add(max).multiplyScalar(0.5);
    const radius = Math.max(max.distanceTo(min) / 2, 0.5);
    const half = Math.atan(Math.tan((camera.fov * Math.PI) / 360) * Math.min(1, camera.aspect || 1));
    controls.target.copy(centre);
    camera.position.fromArray(side).setLength((radius / Math.sin(half)) * 1.15).add(centre);
    camera.lookAt(centre);
    camera.updateMatrixWorld();
  };
  const free = SIDES.find((side) => {
    look(side);
    const hit = place.width ? viewer.hitAt(place.left + place.width / 2, place.top + place.height / 2) : null;
    return hit !== null && wanted.has(hit.id);
  });
  look(free ?? SIDES[0]);
  return { guid: newGuid(), camera: cameraNow(app, entry), selection: guidsOfKeys(app, keys), visibility: { defaultVisible: true, exceptions: [] }, clipping: [], snapshot: pictureNow(app) };
}

// ---- showing

/// Brings the view of an issue back. It gives how many of its elements are open, or null when there is nothing to see.
export function showIssue(app: HalvynContext, { viewpoints: [view] }: BcfTopic): number | null {
  const { ST } = app;
  const { viewer } = ST;
  const entry = app.cur();
  if (!view || !entry) return null;
  const keys = keysOfGuids(app, view.selection);
  if (!view.camera && !keys.length) return null;
  ST.modelUi?.ensure3d();

  const { defaultVisible, exceptions } = view.visibility;
  const others = keysOfGuids(app, exceptions);
  viewer.vis.showAll();
  // of another building's elements none may be open: then everything stays in sight
  if (defaultVisible) viewer.vis.hide(others);
  else if (others.length) viewer.vis.isolate(others);
  viewer.applyVisibility();

  const frame = modelFrame(viewer, entry);
  if (ST.cut || viewer.section) sectionOff(ST);
  if (view.clipping.length) {
    const planes = view.clipping.map(({ location, direction }) => new Plane().setFromNormalAndCoplanarPoint(new Vector3(...fromIfcDir(frame, direction)).negate(), new Vector3(...fromIfcPoint(frame, location))));
    viewer.section = planes;
    viewer.setClip(planes);
  }

  app.select(keys, { frame: !view.camera });
  if (view.camera) {
    const eye = new Vector3(...fromIfcPoint(frame, view.camera.viewPoint));
    const way = new Vector3(...fromIfcDir(frame, view.camera.direction));
    const box = viewer.keyBounds(keys);
    const at = box && new Vector3(...box.min).add(new Vector3(...box.max)).multiplyScalar(0.5);
    const reach = at ? at.sub(eye).dot(way) : 0;
    viewer.camera.position.copy(eye);
    viewer.controls.target.copy(eye).addScaledVector(way, Math.min(FARTHEST, Math.max(reach, reach > 0 ? 0.5 : REACH)));
    viewer.camera.fov = Math.min(LENS.most, Math.max(LENS.least, view.camera.fov));
    viewer.camera.updateProjectionMatrix();
    viewer.controls.update();
    viewer.render();
  }
  return keys.length;
}

/// Whether something is hidden or cut, as an issue may leave it.
export const viewIsWhole = ({ ST: { viewer } }: HalvynContext): boolean => viewer.vis.plain && !viewer.section;

export function wholeView(app: HalvynContext): void {
  sectionOff(app.ST);
  app.ST.viewer.vis.showAll();
  app.ST.viewer.applyVisibility();
  app.properties.refresh();
}
