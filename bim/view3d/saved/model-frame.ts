/// From the viewer's space into a model's IFC coordinates in metres, and back.

import { Matrix4, Vector3 } from 'three';
import type { ModelEntry } from '../../core/state';
import type { Viewer3D } from '../viewer';
import type { Vec } from './walks';

/// Takes IFC coordinates into the viewer's space.
export type ModelFrame = Matrix4;

/// From IFC axes, Z up, to those of a scene, Y up.
export const UPRIGHT: Readonly<Matrix4> = new Matrix4().set(1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1);

export function modelFrame(viewer: Pick<Viewer3D, 'modelMatrix'>, { ifc, mi }: ModelEntry): ModelFrame {
  const placed = viewer.modelMatrix(mi);
  const frame = new Matrix4().fromArray([...ifc.api.GetCoordinationMatrix(ifc.mid)]).multiply(UPRIGHT);
  return placed ? frame.premultiply(new Matrix4().fromArray(placed)) : frame;
}

const point = (matrix: Matrix4, at: Vec | Vector3): Vec => vector(at).applyMatrix4(matrix).toArray();
const direction = (matrix: Matrix4, way: Vec | Vector3): Vec => vector(way).transformDirection(matrix).toArray();
const vector = (value: Vec | Vector3) => (value instanceof Vector3 ? value.clone() : new Vector3(...value));

export const fromIfcPoint = (frame: ModelFrame, at: Vec): Vec => point(frame, at);
export const toIfcPoint = (frame: ModelFrame, at: Vec | Vector3): Vec => point(frame.clone().invert(), at);
export const fromIfcDir = (frame: ModelFrame, way: Vec): Vec => direction(frame, way);
export const toIfcDir = (frame: ModelFrame, way: Vec | Vector3): Vec => direction(frame.clone().invert(), way);
