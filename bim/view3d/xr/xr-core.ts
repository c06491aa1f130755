/// Where the model stands in the room of somebody who wears a headset. The room is measured in metres from the
/// floor where the person started, Y up, forward along -Z; the model in viewer space. A yaw turns about the vertical:
/// 0 faces -Z, and a positive one turns -Z toward -X.

import { type Box3, Matrix4, Plane, Vector3 } from 'three';

export interface Rig {
  at: Vector3; // the point of the model that is pinned in the room
  anchor: Vector3; // where in the room it stands
  yaw: number; // radians
  scale: number; // 1 is full size
  table?: true; // a small model on a table
}

/// Takes a point of the model to the room.
export function rigMatrix({ at, anchor, yaw, scale }: Rig): Matrix4 {
  return new Matrix4()
    .makeTranslation(anchor)
    .multiply(new Matrix4().makeRotationY(yaw))
    .multiply(new Matrix4().makeScale(scale, scale, scale))
    .multiply(new Matrix4().makeTranslation(-at.x, -at.y, -at.z));
}

export function yawOf(direction: Vector3): number {
  return Math.atan2(-direction.x, -direction.z);
}

/// The person stands at full size on the floor under the camera, and looks where it looked.
export function startRig({ eye, target }: { eye: Vector3; target: Vector3 }, floorUnder: (eye: Vector3) => number): Rig {
  return { at: eye.clone().setY(floorUnder(eye)), anchor: new Vector3(), yaw: -yawOf(target.clone().sub(eye)), scale: 1 };
}

/// Turns the model about the person, so that whoever walked off the middle of the room stays where they are.
export function turnRig(rig: Rig, head: Vector3, degrees: number): Rig {
  const anchor = head.clone().setY(rig.anchor.y);
  return { ...rig, at: anchor.clone().applyMatrix4(rigMatrix(rig).invert()), anchor, yaw: rig.yaw + (degrees * Math.PI) / 180 };
}

/// Puts the person's feet on a point of the model.
export function moveRig(rig: Rig, head: Vector3, floor: Vector3): Rig {
  return { ...rig, at: floor.clone(), anchor: new Vector3(head.x, 0, head.z) };
}

/// A small model on a table ahead of the person.
export function tableRig(bounds: Box3, head: Vector3, yaw: number, { size = 1, height = 0.75, ahead = 0.7 } = {}): Rig {
  const extent = bounds.getSize(new Vector3());
  return {
    at: bounds.getCenter(new Vector3()).setY(bounds.min.y),
    anchor: new Vector3(head.x - Math.sin(yaw) * ahead, height, head.z - Math.cos(yaw) * ahead),
    yaw,
    scale: Math.min(1, size / Math.max(extent.x, extent.z, 1e-6)),
    table: true,
  };
}

/// The plane that opens the model towards the eye at a surface, `depth` behind it. It keeps the side that it faces.
export function sectionPlane(hit: Vector3, normal: Vector3, eye: Vector3, depth = 0.01): Plane {
  const inwards = normal.clone().normalize();
  if (inwards.dot(eye.clone().sub(hit)) > 0) inwards.negate();
  return new Plane().setFromNormalAndCoplanarPoint(inwards, hit.clone().addScaledVector(inwards, depth));
}
