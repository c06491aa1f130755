/// How the model lies in a real room: two points of it are found there, which gives a turn about the vertical and a
/// move. All in metres, Y up; the model in its own axes, the room in those of the phone.

import { Matrix4, Plane, Vector3 } from 'three';

const FORMAT = 'orvane-ar-alignment';
export const LEAST = 0.5; // m between two points that say how the model is turned
const KEEP = 0.05; // m off that nobody sees
const MOVE = 0.5; // m off from where a move no longer mends it

export interface Alignment {
  yaw: number; // radians
  tx: number;
  ty: number;
  tz: number;
  residual: number; // by how much the two points miss
}

/// As it is stored.
export interface AlignmentRecord extends Alignment {
  format: typeof FORMAT;
  day: string; // 2026-05-31
}

type Pair = readonly [Vector3, Vector3];

export const tooClose = ([a, b]: Pair): boolean => Math.hypot(b.x - a.x, b.z - a.z) < LEAST;

/// Lays the middle between two points of the model on the middle between the same two in the room. Null when either two
/// are too close together.
export function alignPoints(model: Pair, room: Pair): Alignment | null {
  if (tooClose(model) || tooClose(room)) return null;
  const [from, to] = [model, room].map(([a, b]) => ({ middle: a.clone().lerp(b, 0.5), way: b.clone().sub(a) }));
  const yaw = Math.atan2(to.way.z, to.way.x) - Math.atan2(from.way.z, from.way.x);
  const laid = turned(from.middle, yaw);
  return {
    yaw,
    tx: to.middle.x - laid.x,
    ty: to.middle.y - from.middle.y,
    tz: to.middle.z - laid.z,
    residual: Math.abs(Math.hypot(to.way.x, to.way.z) - Math.hypot(from.way.x, from.way.z)) / 2,
  };
}

/// Takes the model's own axes to the room.
export function alignmentMatrix({ yaw, tx, ty, tz }: Alignment): Matrix4 {
  return new Matrix4().makeTranslation(tx, ty, tz).multiply(new Matrix4().makeRotationY(-yaw));
}

export function saveAlignment({ yaw, tx, ty = 0, tz, residual }: Omit<Alignment, 'ty'> & { ty?: number }, day = new Date().toISOString().slice(0, 10)): AlignmentRecord {
  if (![yaw, tx, ty, tz, residual].every(Number.isFinite)) throw Object.assign(new Error('An alignment needs finite numbers'), { code: 'bad' });
  return { format: FORMAT, yaw, tx, ty, tz, residual, day };
}

export interface LoadedAlignment extends AlignmentRecord {
  /// Takes a point of the model to its place in the plan of the room; its height stays.
  apply(point: Vector3): Vector3;
}

/// What was stored, if it is an alignment.
export function loadAlignment(stored: unknown): LoadedAlignment | null {
  const { format, yaw, tx, ty, tz, residual, day } = (stored ?? {}) as Partial<AlignmentRecord>;
  if (format !== FORMAT || !isNumber(yaw) || !isNumber(tx) || !isNumber(tz)) return null;
  return {
    ...{ format, yaw, tx, ty: isNumber(ty) ? ty : 0, tz, residual: isNumber(residual) ? residual : 0, day: String(day ?? '') },
    apply: (point) => turned(point, yaw).add(new Vector3(tx, 0, tz)),
  };
}

export interface Recheck {
  ok: boolean;
  offset: number; // m in plan
  adjust: { x: number; z: number } | null;
  advice: 'no-saved' | 'keep' | 'move' | 'again';
}

/// Compares where a point of the model should be in the room with where the person finds it.
export function recheck(stored: unknown, model: Vector3, room: Vector3): Recheck {
  const found = loadAlignment(stored)?.apply(model);
  if (!found) return { ok: false, offset: 0, adjust: null, advice: 'no-saved' };
  const [x, z] = [room.x - found.x, room.z - found.z];
  const offset = Math.hypot(x, z);
  if (offset < KEEP) return { ok: true, offset, adjust: { x: 0, z: 0 }, advice: 'keep' };
  return offset < MOVE ? { ok: true, offset, adjust: { x, z }, advice: 'move' } : { ok: false, offset, adjust: null, advice: 'again' };
}

/// The box that is seen through the phone, as planes that keep what lies inside. Null when the phone points straight up
/// or down, and so nowhere.
export function lensPlanes(phone: Matrix4): Plane[] | null {
  const ahead = new Vector3(0, 0, -1).transformDirection(phone).setY(0);
  if (ahead.length() < 1e-3) return null;
  ahead.normalize();
  const right = new Vector3(-ahead.z, 0, ahead.x);
  const up = new Vector3(0, 1, 0);
  const eye = new Vector3().setFromMatrixPosition(phone);
  const keep = (way: Vector3, from: number, to: number) => [
    new Plane().setFromNormalAndCoplanarPoint(way, eye.clone().addScaledVector(way, from)),
    new Plane().setFromNormalAndCoplanarPoint(way.clone().negate(), eye.clone().addScaledVector(way, to)),
  ];
  return [...keep(right, -0.7, 0.7), ...keep(ahead, 0.4, 3.4), ...keep(up, -1.1, 0.5)];
}

function turned({ x, y, z }: Vector3, yaw: number): Vector3 {
  const [cos, sin] = [Math.cos(yaw), Math.sin(yaw)];
  return new Vector3(x * cos - z * sin, y, x * sin + z * cos);
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);
