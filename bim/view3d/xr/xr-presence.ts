/// Where somebody with a headset is, as it travels to the others of a live session, and how it is read there. Places
/// are in millimetres in the axes of the shared model, since each window may have laid its own view elsewhere.

import { Matrix4, Quaternion, Vector3 } from 'three';
import type { Rig } from './xr-core';

export const XR_MODES = ['teleport', 'measure', 'section', 'issue'] as const;
export type XrMode = (typeof XR_MODES)[number];

type Pose = number[]; // x, y, z, then a unit quaternion

/// The member "xr" of a person's presence.
export interface XrMember {
  v: 1;
  h: Pose; // head
  l: Pose | null; // controllers
  r: Pose | null;
  s: number; // the model's scale in their room
  m: XrMode;
  t: boolean; // the model is on a table
  p: number[] | null; // what they point at
}

export interface Placed {
  p: Vector3; // m
  q: Quaternion;
}

export interface PeerPose {
  head: Placed;
  left: Placed | null;
  right: Placed | null;
  scale: number;
  mode: XrMode;
  table: boolean;
  pointer: Vector3 | null;
}

const FARTHEST = 1e10; // mm

export function poseOut(pose: Matrix4, out: Matrix4): Pose {
  const [p, q] = [new Vector3(), new Quaternion()];
  out.clone().multiply(pose).decompose(p, q, new Vector3());
  return [...p.toArray().map((value) => Math.round(value * 1000)), ...q.toArray().map((value) => Math.round(value * 1e5) / 1e5)];
}

/// `out` takes the person's room to the shared model.
export function packPresence({ head, left, right, rig, mode, pointer }: { head: Matrix4; left: Matrix4 | null; right: Matrix4 | null; rig: Rig; mode: XrMode; pointer: Vector3 | null }, out: Matrix4): XrMember {
  return {
    v: 1,
    h: poseOut(head, out),
    l: left && poseOut(left, out),
    r: right && poseOut(right, out),
    s: Math.round(rig.scale * 1000) / 1000,
    m: mode,
    t: !!rig.table,
    p: pointer && pointer.clone().applyMatrix4(out).toArray().map((value) => Math.round(value * 1000)),
  };
}

const isNumbers = (value: unknown, count: number): value is number[] => Array.isArray(value) && value.length === count && value.every((each) => Number.isFinite(each));

const placed = (value: unknown): Placed | null => (isNumbers(value, 7) ? { p: new Vector3().fromArray(value).divideScalar(1000), q: new Quaternion().fromArray(value, 3).normalize() } : null);

/// What somebody else sent, cleaned. Null when they wear no headset.
export function cleanPeer(presence: unknown): PeerPose | null {
  const member = (presence as { xr?: unknown } | null | undefined)?.xr;
  if (!member || typeof member !== 'object') return null;
  const { v, h, l, r, s, m, t, p } = member as Record<string, unknown>;
  const head = placed(h);
  if (v !== 1 || !head) return null;
  return {
    head,
    left: placed(l),
    right: placed(r),
    scale: Number.isFinite(s) ? Math.min(1, Math.max(1e-4, s as number)) : 1,
    mode: XR_MODES.find((each) => each === m) ?? 'teleport',
    table: t === true,
    pointer: isNumbers(p, 3) && p.every((value) => Math.abs(value) < FARTHEST) ? new Vector3().fromArray(p).divideScalar(1000) : null,
  };
}
