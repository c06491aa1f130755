/// Takes the camera through the saved views or along a walk, and records new walks. While it plays, the person's own
/// hand on the camera ends a tour; a walk holds the camera until it ends or is stopped.

import { Vector3 } from 'three';
import type { Translate } from '../../../base/texts';
import { between, closeTo, place as placeAt, poseOf } from '../pose';
import { decodeLook, DEFAULT_TIME, encodeLook } from '../look/looks3d';
import type { Viewer3D } from '../viewer';
import { WALK_LENS } from '../walk/walking';
import { fromIfcDir, fromIfcPoint, toIfcDir, toIfcPoint, type ModelFrame } from './model-frame';
import type { Narrator } from './narrator';
import type { Saved } from './records';
import { MAX_WALK, viewAt, type SavedView, type Sight, type Vec, type Walk, type WalkPoint } from './walks';

export interface PlayerHost {
  viewer(): Viewer3D;
  frameC(): ModelFrame;
  status(text: string, isError?: boolean, finished?: boolean): void;
  t: Translate;
  narrator: Narrator;
  /**
   * Ends the person's own walking, not a replay.
   */
  stopWalk(): void;
  state(): Saved;
  save(next: Saved, name: string): Promise<boolean>;
  /// What plays or records changed.
  changed(): void;
}

export interface Play {
  /**
   * The loops look at this between frames; setting it ends them without a further call.
   */
  stopped: boolean;
  walk?: Walk; // the one that is replayed; a tour has none
}

export interface Player {
  readonly play: Play | null;
  readonly recording: boolean;
  capture(): Omit<SavedView, 'name'>;
  /**
   * `along` is the distance from the camera to the point it turns about; without `fov` the lens
   * stays as it is.
   */
  place(pos: Vec, dir: Vec, along: number, fov?: number): void;
  /**
   * Resolves to true on arrival, and to false when the person took the camera or the play was
   * stopped on the way.
   */
  goTo(view: Omit<SavedView, 'name'>, ms: number): Promise<boolean>;
  playViews(): Promise<void>;
  playWalk(walk: Walk): Promise<void>;
  toggleRecord(): Promise<void>;
  stop(): void;
}

const FLIGHT = 1200; // ms between two views of a tour
const REST = 1500; // ms at each
const EVERY = 250; // ms between two points of a walk
const AHEAD = 3; // m to the orbit target after a walk

export function createPlayer(host: PlayerHost): Player {
  const { t, status, narrator } = host;
  let play: Play | null = null;
  let recording: { start: number; points: WalkPoint[]; timer: ReturnType<typeof setInterval> } | null = null;
  let released: Promise<unknown> = Promise.resolve(); // once the last replay has given the camera back
  const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));

  // Only one play counts at a time: the one before is marked as stopped, and its loop sees that on
  // its own object although `play` already holds the new one.
  const begin = (walk?: Walk): Play => {
    stop();
    play = { stopped: false, walk };
    host.changed();
    return play;
  };
  /// Whether it played to its end.
  const finish = (played: Play): boolean => {
    // Another play may have begun while this one ran out. Then `play` belongs to that one and must
    // not be cleared here.
    const whole = play === played && !played.stopped;
    if (play === played) play = null;
    host.changed();
    return whole;
  };
  // Takes effect at once for the buttons, but a running replay gives the camera back only when its
  // loop next wakes; `released` tells when.
  const stop = () => {
    if (!play) return;
    play.stopped = true;
    play = null;
    host.changed();
  };

  const sight = (): Sight => {
    const viewer = host.viewer();
    const { camera, controls } = viewer;
    // In a walk the orbit target doesn't tell where the person looks, so the viewer is asked for
    // the direction.
    const way = viewer.walking ? viewer.walkForward(true) : controls.target.clone().sub(camera.position);
    // A target that lies on the camera gives no direction, and normalizing it would leave a zero
    // vector.
    if (way.lengthSq() <= 1e-12) way.set(0, 0, -1);
    return { pos: toIfcPoint(host.frameC(), camera.position), dir: toIfcDir(host.frameC(), way.normalize()) };
  };

  const place: Player['place'] = (pos, dir, along, fov) => {
    const viewer = host.viewer();
    const { camera, controls } = viewer;
    camera.position.fromArray(fromIfcPoint(host.frameC(), pos));
    if (fov) {
      camera.fov = fov;
      camera.updateProjectionMatrix();
    }
    // The camera's position has to be set before this, since the target is counted from it:
    // direction times `along`, plus the position.
    controls.target.fromArray(fromIfcDir(host.frameC(), dir)).multiplyScalar(along).add(camera.position);
    controls.update();
    viewer.render();
  };

  /// How far ahead the middle of the model lies, so that the person then turns about it.
  const reach = ({ pos, dir }: Sight): number => {
    // The way to the middle is projected on the line of sight. A middle 12 m ahead gives 12; one
    // behind the camera gives a negative number and so AHEAD, 3.
    const away = host.viewer().box.getCenter(new Vector3()).sub(new Vector3(...fromIfcPoint(host.frameC(), pos)));
    return Math.max(AHEAD, away.dot(new Vector3(...fromIfcDir(host.frameC(), dir))) || 0);
  };

  // The wireframe is a display mode of the viewer and goes before the look, so both fit in one
  // text that can be compared and saved.
  const lookOf = ({ look, displayMode, time }: Viewer3D) => encodeLook({ look: displayMode === 'wireframe' ? 'wireframe' : look, time });
  /// Gives the view the look and the hour that it was saved with.
  const dress = (text: string) => {
    const viewer = host.viewer();
    // Views of a tour often share their look; nothing is set again when it already fits.
    if (lookOf(viewer) === text) return;
    const { look, time } = decodeLook(text) ?? { look: 'shaded', time: DEFAULT_TIME };
    // As long as the display mode is wireframe, `lookOf` reports that whatever look is set, so it
    // is left first.
    if (viewer.displayMode === 'wireframe') viewer.setDisplayMode('edges');
    viewer.setLook(look);
    viewer.setTime(time);
  };

  const goTo: Player['goTo'] = async (view, ms) => {
    // A walk that was just stopped still has to put its lens and controls back. Starting earlier
    // would take the walk's lens for the person's own, and the replay's last step would then move
    // the target during the flight.
    await released;
    const viewer = host.viewer();
    dress(view.look ?? '');
    const { camera, controls } = viewer;
    const along = reach(view);
    const from = poseOf(camera, controls.target);
    const lens = camera.fov;
    // The camera is put at the goal first, only to read the pose there; the loop then starts again
    // from `from`. With reduced motion, or when both poses are nearly the same, it simply stays.
    place(view.pos, view.dir, along, view.fov);
    const to = poseOf(camera, controls.target);
    if (matchMedia('(prefers-reduced-motion: reduce)').matches || closeTo(from, to)) return true;
    let taken = false; // by the person
    const take = () => (taken = true);
    controls.addEventListener('start', take);
    // The play is held from the start, as `stop` sets `play` to null. A single view that was
    // clicked has none, and then only the person's hand ends the flight.
    const flown = play;
    const start = performance.now();
    for (let part = 0; part < 1 && !taken && !flown?.stopped; ) {
      part = Math.min(1, (performance.now() - start) / ms);
      // Slow at both ends: after a quarter of the time 0.0625 * 2.5, about 0.16 of the way, is
      // done, and after half of it 0.5.
      const eased = part * part * (3 - 2 * part);
      const pose = between(from, to, eased);
      camera.fov = lens + (view.fov - lens) * eased;
      camera.updateProjectionMatrix();
      placeAt(camera, pose);
      controls.target.copy(pose.target);
      viewer.render();
      await frame();
    }
    controls.removeEventListener('start', take);
    return !taken && !flown?.stopped;
  };

  const playViews = async () => {
    const { views } = host.state();
    if (views.length < 2) return status(t('views.tour.few'), true);
    host.stopWalk();
    const played = begin();
    status(t('views.tour.playing'));
    for (const view of views) {
      if (played.stopped || !(await goTo(view, FLIGHT))) {
        // Marks a tour that the person's hand ended, so that `finish` doesn't report it as done.
        played.stopped = true;
        break;
      }
      // The rest is waited for in frames and not with one long timer, so a stop is noticed at the
      // next frame.
      for (const end = performance.now() + REST; performance.now() < end && !played.stopped; ) await frame();
    }
    if (finish(played)) status(t('views.tour.done'), false, true);
  };

  const playWalk = async (walk: Walk) => {
    host.stopWalk();
    const played = begin(walk);
    // Replays stand in a row: each begins after the one before has run its `finally`. Otherwise
    // the second would save the walk's lens as the one to give back.
    const replayed = released.then(() => replay(played, walk));
    // A replay that failed must not keep later walks and flights from starting, so the row goes on
    // after an error.
    released = replayed.catch(() => {});
    await replayed;
    if (finish(played)) status(t('views.walk.done'), false, true);
  };

  /// Takes the camera along a walk and gives it back as it was.
  const replay = async (played: Play, walk: Walk) => {
    // It may have been stopped while it waited its turn; the camera hasn't been touched yet.
    if (played.stopped) return;
    const viewer = host.viewer();
    const { camera, controls } = viewer;
    // Has to be read before WALK_LENS is put on the camera below.
    const lens = { near: camera.near, fov: camera.fov };
    const duration = walk.pts[walk.pts.length - 1].t;
    // The person can't turn the camera during a walk, which is why nothing here listens for the
    // controls' start as `goTo` does.
    controls.enabled = false;
    Object.assign(camera, WALK_LENS);
    camera.updateProjectionMatrix();
    narrator.stop();
    status(t('views.walk.playing', { name: walk.name }));
    const start = performance.now();
    const model = host.frameC();
    let before = start;
    let way = new Vector3();
    try {
      for (let seconds = 0; seconds < duration && !played.stopped; ) {
        const now = await frame();
        // A frame's timestamp can lie a little before the `performance.now()` taken above, which
        // would make the first time negative.
        seconds = Math.max(0, now - start) / 1000;
        const at = viewAt(walk, seconds);
        const [pos, dir] = [fromIfcPoint(model, at.pos), fromIfcDir(model, at.dir)];
        narrator.tick(walk, seconds, duration);
        // The doors get the seconds since the last frame, not those since the start.
        viewer.playDoorsAt(pos, dir, Math.max(0, now - before) / 1000);
        before = now;
        way = new Vector3(...dir);
        camera.position.fromArray(pos);
        controls.target.copy(camera.position).add(way);
        controls.update();
        viewer.render();
      }
    } finally {
      // Reached at the end, after a stop and after an error alike; without it the controls would
      // stay off and the walk's lens would stay on.
      viewer.clearWalkDoors();
      narrator.stop();
      Object.assign(camera, lens);
      camera.updateProjectionMatrix();
      controls.enabled = true;
      // During the walk the target was only one unit ahead. It moves to AHEAD along the last
      // direction, so the person turns about a point at some distance.
      controls.target.copy(camera.position).addScaledVector(way, AHEAD);
      controls.update();
      viewer.render();
    }
  };

  const toggleRecord = async () => {
    const viewer = host.viewer();
    if (!recording) {
      if (!viewer.walking) return status(t('views.walk.first'), true);
      // The timer calls `take` through an arrow because the constant is set only further down;
      // handing it over directly would throw here.
      const started = { start: performance.now(), points: [] as WalkPoint[], timer: setInterval(() => take(), EVERY) };
      recording = started;
      const take = () => {
        // Leaving the walk ends the recording and saves it, and no point is taken from the camera
        // outside the walk.
        if (!viewer.walking) return void toggleRecord();
        started.points.push({ t: (performance.now() - started.start) / 1000, ...sight() });
        // A full walk is saved by itself. At one point every 250 ms, this limit also sets the
        // longest time.
        if (started.points.length >= MAX_WALK) void toggleRecord();
      };
      // The first point is taken at once, near second 0, instead of after the first interval.
      // `recording` must be set by now, since `take` may end it.
      take();
      status(t('views.walk.recording'));
      return host.changed();
    }
    const { points, timer } = recording;
    clearInterval(timer);
    // Cleared before anything is awaited, so a second press during the save starts a new recording
    // and doesn't save this one twice.
    recording = null;
    host.changed();
    if (points.length < 2) return status(t('views.walk.short'), true);
    // Read now and not when the recording began, so views and walks that changed meanwhile are
    // kept.
    const { views, walks } = host.state();
    const name = t('views.walk.default', { n: walks.length + 1 });
    if (await host.save({ views, walks: [...walks, { name, pts: points }] }, name)) {
      status(t('views.walk.saved', { name, s: Math.round(points[points.length - 1].t) }), false, true);
    }
    host.changed();
  };

  return {
    get play() {
      return play;
    },
    get recording() {
      return !!recording;
    },
    capture: () => ({ ...sight(), fov: host.viewer().camera.fov, look: lookOf(host.viewer()) }),
    place,
    goTo,
    playViews,
    playWalk,
    toggleRecord,
    stop,
  };
}
