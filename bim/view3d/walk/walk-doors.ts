/// How doors behave for somebody who walks through the model: which way they move, when they open and close,
/// and when they let the walker pass. Nothing of it reaches the model. Plan positions are [x, z] in viewer
/// space, in metres; a door's left side lies to the left of somebody who looks along its width direction.

import type { IfcModel } from '../../model/ifc-model';
import type { LoadedModel } from '../../model/types';

/// What a door's file says of it.
export interface DoorFacts {
  key: number; // element key
  op: string; // IFC operation type
  hand?: string;
  face?: 1 | -1; // the side it opens to, when the model fixes it: 1 is the left
  locked: boolean;
  axis?: [number, number]; // its own width direction
  pivot?: [number, number];
}

export interface Footprint {
  cx: number;
  cz: number;
  ux: number; // unit, along the width
  uz: number;
  len: number;
  thick: number;
}

export interface WalkDoor extends Omit<DoorFacts, 'axis'>, Footprint {
  y0: number;
  y1: number;
  p: number; // opening progress, 0 to 1
  away: number; // seconds since the walker left
  side: 1 | -1 | null; // from which side the walker came
  want: boolean;
}

export interface Eye {
  x: number;
  y?: number;
  z: number;
  fx: number; // heading in plan
  fz: number;
}

export interface Motion {
  kind: 'swing' | 'double' | 'slide' | 'fade';
  leaves: { angle: number; hx: number; hz: number }[];
  slide: [number, number];
}

export const NEAR = 1.9; // m at which a door starts to open
export const FAR = 2.8; // m beyond which the walker counts as gone
export const HOLD = 1.2; // s that it stays open then
export const DURATION = 0.7; // s for a full opening
export const FACING = 0.3;
export const STEP = 0.05; // s
export const PASS = 0.8; // opening above which a door no longer stops anybody

const WIDE = (88 * Math.PI) / 180;
const MOTIONS: Record<string, [Motion['kind'], 'min' | 'max' | null]> = {
  SINGLE_SWING_LEFT: ['swing', 'min'],
  SINGLE_SWING_RIGHT: ['swing', 'max'],
  DOUBLE_DOOR_SINGLE_SWING: ['double', null],
  DOUBLE_DOOR_DOUBLE_SWING: ['double', null],
  DOUBLE_SWING_LEFT: ['double', null],
  DOUBLE_SWING_RIGHT: ['double', null],
  SLIDING_TO_LEFT: ['slide', 'min'],
  SLIDING_TO_RIGHT: ['slide', 'max'],
  DOUBLE_DOOR_SLIDING: ['slide', 'min'],
};

export function kindOfOperation(op: string): { kind: Motion['kind']; hinge: 'min' | 'max' | null } {
  const name = op.toUpperCase();
  const [kind, hinge] = (Object.hasOwn(MOTIONS, name) && MOTIONS[name]) || (['fade', null] as const);
  return { kind, hinge };
}

/// The rectangle round a door's points in plan. The model's own width direction wins over the tightest fit.
export function footprintOf(points: ArrayLike<number>, axis?: readonly [number, number]): Footprint | null {
  if (points.length < 4) return null;
  const along = (ux: number, uz: number): Footprint => {
    let [a0, a1, b0, b1] = [Infinity, -Infinity, Infinity, -Infinity];
    for (let i = 0; i < points.length; i += 2) {
      const a = points[i] * ux + points[i + 1] * uz;
      const b = points[i] * uz - points[i + 1] * ux;
      a0 = Math.min(a0, a);
      a1 = Math.max(a1, a);
      b0 = Math.min(b0, b);
      b1 = Math.max(b1, b);
    }
    const [a, b] = [(a0 + a1) / 2, (b0 + b1) / 2];
    return { cx: a * ux + b * uz, cz: a * uz - b * ux, ux, uz, len: a1 - a0, thick: b1 - b0 };
  };
  if (axis) return along(axis[0], axis[1]);
  let best: Footprint | null = null;
  for (let degrees = 0; degrees < 180; degrees += 2) {
    const made = along(Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180));
    if (made.len >= made.thick && (!best || made.len * made.thick < best.len * best.thick)) best = made;
  }
  return best;
}

export function buildDoor({ axis, ...facts }: DoorFacts, footprint: Footprint | null, y0: number, y1: number): WalkDoor | null {
  if (!footprint || !(footprint.len > 0)) return null;
  const turned = axis && footprint.ux * axis[0] + footprint.uz * axis[1] < 0 ? -1 : 1;
  return { ...facts, ...footprint, ux: footprint.ux * turned, uz: footprint.uz * turned, y0, y1, p: 0, away: 0, side: null, want: false };
}

/// How a door moves: away from whoever comes, unless the model says to which side.
export function motionOf(door: WalkDoor): Motion {
  const { cx, cz, ux, uz, len } = door;
  const { kind, hinge } = kindOfOperation(door.op);
  const half = len / 2;
  // somebody on the right side pushes it to the left
  const left = door.face ?? -(door.side ?? -1);
  const leaf = (end: 'min' | 'max') => {
    const sign = end === 'min' ? -1 : 1;
    return { angle: -sign * left * WIDE, hx: cx + ux * half * sign, hz: cz + uz * half * sign };
  };
  const leaves = kind === 'double' ? [leaf('min'), leaf('max')] : kind === 'swing' ? [leaf(hinge ?? 'min')] : [];
  const way = (hinge === 'max' ? 1 : -1) * len * 0.95;
  return { kind, leaves, slide: kind === 'slide' ? [ux * way, uz * way] : [0, 0] };
}

/// The 4 × 4 matrix, column by column, that moves a leaf at an opening.
export function leafMatrix(door: WalkDoor, motion: Motion, leaf: number, open: number): number[] {
  const matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  if (!(open > 0)) return matrix;
  if (motion.kind === 'slide') {
    matrix[12] = motion.slide[0] * open;
    matrix[14] = motion.slide[1] * open;
  } else if (motion.kind === 'fade') {
    if (open <= 0.5) return matrix;
    const small = 1e-6;
    const middle = [door.cx, (door.y0 + door.y1) / 2, door.cz];
    for (let axis = 0; axis < 3; axis++) {
      matrix[axis * 5] = small;
      matrix[12 + axis] = middle[axis] * (1 - small);
    }
  } else {
    const { angle, hx, hz } = motion.leaves[leaf] ?? motion.leaves[0];
    const c = Math.cos(angle * open);
    const s = Math.sin(angle * open);
    matrix[0] = matrix[10] = c;
    matrix[2] = -s;
    matrix[8] = s;
    matrix[12] = hx - (c * hx + s * hz);
    matrix[14] = hz - (-s * hx + c * hz);
  }
  return matrix;
}

/// Whether the eye is on the door's storey.
export function levelWith(door: WalkDoor, y: number | undefined): boolean {
  return y === undefined || (y >= door.y0 - 0.6 && y <= door.y1 + 1.2);
}

/// From the eye to the door's closed leaf, in plan.
export function planDistance(door: WalkDoor, eye: Pick<Eye, 'x' | 'z'>): number {
  const dx = eye.x - door.cx;
  const dz = eye.z - door.cz;
  const along = Math.max(-door.len / 2, Math.min(door.len / 2, dx * door.ux + dz * door.uz));
  return Math.hypot(dx - along * door.ux, dz - along * door.uz);
}

/// The cosine between the walker's heading and the way to the door's centre.
export function facing(door: WalkDoor, { x, z, fx, fz }: Eye): number {
  const dx = door.cx - x;
  const dz = door.cz - z;
  return (dx * fx + dz * fz) / (Math.hypot(dx, dz) * Math.hypot(fx, fz) || 1);
}

export interface DoorOptions {
  auto?: boolean; // doors open by themselves
  manual?: Set<number>; // keys of doors that were pushed
}

/// Moves every door on by `dt` seconds and gives their openings, 0 to 1.
export function doorState(doors: WalkDoor[], eye: Eye, dt: number, { auto = true, manual }: DoorOptions = {}): number[] {
  return doors.map((door) => {
    if (door.locked) {
      Object.assign(door, { p: 0, want: false });
      return 0;
    }
    const near = levelWith(door, eye.y) ? planDistance(door, eye) : Infinity;
    const pushed = manual?.has(door.key) ?? false;
    door.away = near > FAR ? door.away + dt : 0;
    if (!door.want && near < NEAR && (pushed || (auto && facing(door, eye) > FACING))) {
      door.want = true;
      if (door.p === 0 && !door.face) {
        const left = (door.cx - eye.x) * door.uz - (door.cz - eye.z) * door.ux;
        door.side = left > 0 ? -1 : 1;
      }
    }
    if (door.want && near > FAR && door.away >= HOLD) {
      door.want = false;
      manual?.delete(door.key);
    }
    door.p = Math.min(1, Math.max(0, door.p + (door.want ? dt : -dt) / DURATION));
    if (door.p === 0) door.side = null;
    return door.p * door.p * (3 - 2 * door.p);
  });
}

export interface DoorTimeline {
  moving: number[]; // indices of the doors that open at some time
  at(door: number, time: number): { open: number; side: WalkDoor['side'] };
}

/// The openings of all doors along a recorded walk, worked out ahead.
export function doorTimeline(doors: readonly WalkDoor[], eyeAt: (time: number) => Eye, length: number, options: DoorOptions = {}): DoorTimeline {
  const steps = Math.max(0, Math.ceil(length / STEP - 1e-9));
  const copies = doors.map((door): WalkDoor => ({ ...door, p: 0, away: 0, side: null, want: false }));
  const manual = options.manual && new Set(options.manual);
  const tracks = copies.map(() => [{ open: 0, side: null as WalkDoor['side'] }]);
  for (let step = 1; step <= steps; step++) {
    const opens = doorState(copies, eyeAt(Math.min(step * STEP, length)), STEP, { ...options, manual });
    opens.forEach((open, at) => tracks[at].push({ open, side: copies[at].side }));
  }
  const moving = tracks.flatMap((track, at) => (track.some(({ open }) => open > 0) ? [at] : []));
  return {
    moving,
    at: (door, time) => (moving.includes(door) ? tracks[door][Math.min(steps, Math.max(0, Math.round(time / STEP)))] : { open: 0, side: null }),
  };
}

/// What the files of the open models say of their doors.
export function readAllDoors(models: readonly { ifc: IfcModel; model: LoadedModel }[]): DoorFacts[] {
  return models.flatMap(({ ifc, model }) => {
    const { api, mid } = ifc;
    const file = api.file(mid);
    const types = file.inverse('IFCRELDEFINESBYTYPE', 'RelatedObjects');
    const sets = file.inverse('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects');
    const ref = (id: number, name: string): number | undefined => {
      const value = file.attr(id, name);
      return value && typeof value === 'object' && 'ref' in value ? value.ref : undefined;
    };
    const word = (id: number | undefined, name: string): string => {
      const value = id === undefined ? undefined : file.attr(id, name);
      return value && typeof value === 'object' && 'enum' in value ? value.enum : '';
    };
    const locked = (id: number) =>
      [...(sets.get(id) ?? [])].some((relation) => {
        const list = file.attr(ref(relation, 'RelatingPropertyDefinition') ?? 0, 'HasProperties');
        return (Array.isArray(list) ? list : []).some((each) => {
          if (!each || typeof each !== 'object' || !('ref' in each) || !/^(is)?locked$/i.test(String(file.attr(each.ref, 'Name')))) return false;
          const value = file.attr(each.ref, 'NominalValue');
          const inner = value && typeof value === 'object' && 'typed' in value ? value.value : value;
          return !!inner && typeof inner === 'object' && 'enum' in inner && inner.enum === 'T';
        });
      });
    const facts: DoorFacts[] = [];
    for (const [id, cls] of model.classOf) {
      if (!/^IfcDoor(StandardCase)?$/.test(cls) || !file.has(id)) continue;
      const type = ref([...(types.get(id) ?? [])][0] ?? 0, 'RelatingType');
      const own = word(id, 'OperationType');
      const op = own && own !== 'NOTDEFINED' ? own : word(type, 'OperationType') || own;
      const placement = ref(id, 'ObjectPlacement');
      const m = placement === undefined ? undefined : api.GetWorldTransformMatrix(mid, placement);
      const length = m ? Math.hypot(m[0], m[1]) : 0;
      facts.push({
        key: model.keyBase + id,
        op,
        locked: locked(id),
        // a swing door opens towards its own +Y, which lies to the left of its width
        face: /SWING/.test(op) && length ? 1 : undefined,
        axis: m && length ? [m[0] / length, -m[1] / length] : undefined,
      });
    }
    return facts;
  });
}
