/// Where a camera that never rolls stands and looks, and what lies between two such places.

import { type PerspectiveCamera, Vector3 } from 'three';

export interface Pose {
  target: Vector3;
  distance: number;
  round: number; // radians
  steep: number;
}

/**
 * Undoes place for a camera without roll that looks at target. A positive steep looks down; the
 * clamp keeps rounding just past 1 from giving NaN.
 */
export function poseOf(camera: PerspectiveCamera, target: Vector3): Pose {
  const ahead = new Vector3(0, 0, -1).applyQuaternion(camera.quaternion);
  const side = new Vector3(1, 0, 0).applyQuaternion(camera.quaternion);
  return {
    target: target.clone(),
    distance: camera.position.distanceTo(target),
    round: Math.atan2(-side.z, side.x), // holds when looking straight down, too
    steep: Math.asin(Math.max(-1, Math.min(1, -ahead.y))),
  };
}

/**
 * Turns the shorter way: from 3 to -3 the difference of -6 becomes about 0.28, so round ends near
 * 3.28, unwrapped.
 */
export function between(a: Pose, b: Pose, f: number): Pose {
  const turn = Math.atan2(Math.sin(b.round - a.round), Math.cos(b.round - a.round));
  return {
    target: a.target.clone().lerp(b.target, f),
    distance: a.distance + (b.distance - a.distance) * f,
    round: a.round + turn * f,
    steep: a.steep + (b.steep - a.steep) * f,
  };
}

/**
 * The half-angle sine ignores full turns, so 3.28 matches -3; the allowed shift grows with b's
 * distance.
 */
export function closeTo(a: Pose, b: Pose): boolean {
  const turn = Math.abs(Math.sin((b.round - a.round) / 2)) + Math.abs(b.steep - a.steep);
  return turn < 1e-3 && a.target.distanceTo(b.target) + Math.abs(a.distance - b.distance) < 1e-3 * b.distance;
}

export function place(camera: PerspectiveCamera, { target, distance, round, steep }: Pose): void {
  // Rotation comes first, since the next line reads the quaternion that three derives from it.
  camera.rotation.set(-steep, round, 0, 'YXZ');
  camera.position.set(0, 0, distance).applyQuaternion(camera.quaternion).add(target);
  camera.updateMatrixWorld();
}
