/// What a piece of equipment is made of, in millimetres in its own frame: x along it, y across, z up, standing on
/// z = 0 at the point where it is placed. Everything follows from its kind and a few values.

import type { Vector } from '../../../base/plane-frame';
import type { DuctShape } from '../../../engines/flow';
import type { MeshBody, PlanEntity } from '../../write/library-item';
import { pipeRow } from '../runs/run';
import type { RunKind } from '../runs/systems';

export type Solid = { t: 'box'; a: Vector; b: Vector } | { t: 'cyl'; p0: Vector; p1: Vector; r: number };

export interface EquipmentPort {
  name: string; // unique within the piece
  kind: RunKind;
  system: string;
  direction: 'in' | 'out';
  shape: DuctShape;
  size: number; // outside diameter of a pipe; diameter or width of a duct
  h?: number; // height of a rectangular duct
  nominal?: string; // size of a pipe as the tables name it
  at: Vector;
  axis: Vector; // unit, out of the piece
}

export interface Built {
  w: number;
  d: number;
  h: number;
  solids: Solid[];
  plan: PlanEntity[];
  ports: EquipmentPort[];
  z0?: number; // of its lowest point, when that isn't 0
  mesh?: Omit<MeshBody, 'type'>; // in place of the solids
  back?: true; // its back, y = 0, goes to a wall
  rear?: number; // mm that its pipes, on the +y side, need to a wall
  hangs?: true; // it hangs from the ceiling
}

export const box = (x0: number, y0: number, z0: number, x1: number, y1: number, z1: number): Solid => ({
  t: 'box',
  a: [Math.min(x0, x1), Math.min(y0, y1), Math.min(z0, z1)],
  b: [Math.max(x0, x1), Math.max(y0, y1), Math.max(z0, z1)],
});

export const cyl = (p0: Vector, p1: Vector, r: number): Solid => ({ t: 'cyl', p0, p1, r });

export const rect = (x0: number, y0: number, x1: number, y1: number): PlanEntity => ({ type: 'poly', layer: '0', color: null, closed: true, pts: [[x0, y0], [x1, y0], [x1, y1], [x0, y1]] });

export const line = (...pts: [number, number][]): PlanEntity => ({ type: 'poly', layer: '0', color: null, closed: false, pts });

export const circle = (x: number, y: number, r: number): PlanEntity => ({ type: 'circle', layer: '0', color: null, x, y, r });

/// The outside diameter of steel pipe.
export const pipeOd = (size: string): number => (pipeRow('steel', '40', size)?.od ?? 0) * 25.4;

type Way = 'in' | 'out';

export const pipePort = (name: string, system: string, direction: Way, nominal: string, at: Vector, axis: Vector): EquipmentPort => ({
  name, kind: 'pipe', system, direction, shape: 'round', size: pipeOd(nominal), nominal, at, axis,
});

export const ductPort = (name: string, system: string, direction: Way, at: Vector, axis: Vector, size: number, h?: number): EquipmentPort => ({
  name, kind: 'duct', system, direction, shape: h === undefined ? 'round' : 'rect', size, ...(h !== undefined && { h }), at, axis,
});

export const X: Vector = [1, 0, 0];
export const Y: Vector = [0, 1, 0];
export const UP: Vector = [0, 0, 1];
export const back = (v: Vector): Vector => [-v[0] || 0, -v[1] || 0, -v[2] || 0];

/// A short pipe behind each of some ports, back into the piece.
export const stubs = (ports: readonly EquipmentPort[], long = 75): Solid[] =>
  ports.filter(({ kind }) => kind === 'pipe').map(({ at, axis, size }) => cyl([at[0] - axis[0] * long, at[1] - axis[1] * long, at[2] - axis[2] * long], at, size / 2));
