/// What the readers of point clouds have in common: what a file's header tells, the cloud in memory, and the
/// limits of both. Coordinates are the file's own; a cloud keeps its points as small offsets from an origin, so
/// that 32 bits carry them to a fraction of a millimetre wherever on the map they lie.

import type { RecordLayout } from './las-record';

export type CloudKind = 'las' | 'e57' | 'ply' | 'pcd' | 'ptx' | 'xyz';

/// A file as the readers take it: a page's `File`, or anything with its name, size and slices.
export interface CloudFile {
  readonly name: string;
  readonly size: number; // bytes
  slice(start: number, end: number): { arrayBuffer(): Promise<ArrayBuffer> };
}

/// Something to say beside a cloud: a text key and its values.
export interface CloudNote {
  key: string;
  fill?: Record<string, string | number>;
}

export interface CloudInfo {
  name: string;
  size: number; // bytes
  kind: CloudKind;
  count: number; // points, as the header states them or as they are estimated
  estimate: boolean;
  cut?: boolean; // the header states more points than the file can hold
  color: boolean;
  intensity: boolean;
  classes: boolean;
  unit: string; // of the plan coordinates: "m", "ft", "ftUS"
  zUnit: string; // of the heights
  unstated?: ('unit' | 'zUnit')[]; // where the file doesn't say, and metres are only likely
  notes: CloudNote[];
  crs?: string; // the coordinate reference system that the file states: its name, or its WKT
  code?: number; // its EPSG number
  las?: LasPlace;
}

export interface LasPlace extends RecordLayout {
  start: number; // byte where the point data begin
  vlrs: number; // byte where the variable length records begin
  compressed: boolean;
  box?: { min: number[]; max: number[] }; // round all points, as the header states it
}

export interface LoadedCloud {
  n: number; // points kept
  read: number; // points in the file
  origin: [number, number, number];
  /// Three a point, less `origin`. The points stand in a mixed order: the first thousand of them are spread over
  /// the whole cloud as all of them are.
  pos: Float32Array;
  min: number[]; // of all points, kept or not
  max: number[];
  rgb?: Uint8Array; // three a point
  inten?: Uint16Array;
  cls?: Uint8Array;
  classes?: [code: number, points: number][]; // of all points, by code
  unit: string;
  zUnit: string;
  notes: CloudNote[];
}

export interface LoadOptions {
  budget?: number; // points to keep at most; 2,000,000 when absent
  signal?: AbortSignal;
  progress?: (fraction: number) => void;
}

export const LIMITS = {
  fileBytes: 16 * 1024 ** 3,
  e57Bytes: 8 * 1024 ** 3,
  budget: 20_000_000,
};

const FARTHEST = 1e11; // units; the largest map coordinates are some 10,000 km, in millimetres at most

/// Whether three numbers are a place. A damaged file also has endless and absurdly large ones.
export const isPlace = (x: number, y: number, z: number): boolean => Math.abs(x) + Math.abs(y) + Math.abs(z) < FARTHEST;

/// The box round all points that were read.
export class Bounds {
  readonly min = [Infinity, Infinity, Infinity];
  readonly max = [-Infinity, -Infinity, -Infinity];
  n = 0;

  add(x: number, y: number, z: number): void {
    const { min, max } = this;
    this.n++;
    if (x < min[0]) min[0] = x;
    if (x > max[0]) max[0] = x;
    if (y < min[1]) min[1] = y;
    if (y > max[1]) max[1] = y;
    if (z < min[2]) min[2] = z;
    if (z > max[2]) max[2] = z;
  }
}
