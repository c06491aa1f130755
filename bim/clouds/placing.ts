/// Where a cloud stands in the 3D view: on the model by the model's own coordinates, by its place on the map, or
/// centred on it. All matrices lead from the cloud's own offsets into viewer space (metres, Y up) and are worked out
/// in double precision, since clouds lie millions of metres out on the map.

import type { CloudInfo, LoadedCloud } from '../../formats/clouds/cloud';
import { apply, invert, mul, scaling, translation, type Matrix, type Vec3 } from '../ifc/geometry/math';
import { turnMatrix, type Turn } from './turn';

export type PlaceMode = 'own' | 'model' | 'map' | 'center';

/// From the model's axes (Z up) to the viewer's (Y up).
export const YUP: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];

export const METRES: Readonly<Record<string, number>> = { m: 1, cm: 0.01, mm: 0.001, ft: 0.3048, ftUS: 1200 / 3937, in: 0.0254 };

export interface Box {
  min: readonly number[];
  max: readonly number[];
}

/// What placing needs to know of the first visible model.
export interface ModelPlace {
  matrix: Matrix; // from its coordinates in metres into viewer space
  map?: { matrix: Matrix; fileUnitM: number; mapUnitM: number; code: number | null }; // file units to map units
}

export interface Surroundings {
  model: ModelPlace | null;
  box: Box | null; // round the visible models, in viewer space
}

export type Placed = Pick<LoadedCloud, 'origin' | 'min' | 'max' | 'unit' | 'zUnit'>;

const LEAST_MARGIN = 50; // m
const DEGREE = 111_320; // m along the equator

const LARGEST = 2000; // m that a scan without a place on the map may measure before its unit is doubted

/// The unit of a file that states none: a scan of kilometres is one in millimetres.
export function likelyUnit({ kind, crs, code }: Pick<CloudInfo, 'kind' | 'crs' | 'code'>, { min, max }: Pick<Placed, 'min' | 'max'>): string | null {
  if (kind === 'las' || kind === 'e57' || crs || code) return null;
  const size = Math.max(...max.map((high, k) => high - min[k]));
  const far = Math.max(...max.map(Math.abs), ...min.map(Math.abs)); // as map coordinates are
  return size > LARGEST && far < size * 20 ? 'mm' : null;
}

/// Metres that a unit of each coordinate takes.
function unitsOf({ unit, zUnit, min, max }: Placed): Vec3 {
  const z = METRES[zUnit] ?? 1;
  if (unit !== 'deg') return [METRES[unit] ?? 1, METRES[unit] ?? 1, z];
  return [DEGREE * Math.cos((((min[1] + max[1]) / 2) * Math.PI) / 180), DEGREE, z];
}

/// From offsets to metres with the third axis up.
export function baseOf(cloud: Placed, turn: Turn): Matrix {
  const metres = scaling(...unitsOf(cloud));
  const turned = turnMatrix(turn, apply(metres, ...three(cloud.min)), apply(metres, ...three(cloud.max)));
  return mul(turned, mul(metres, translation(...cloud.origin)));
}

/// The middle across and the lowest height of the turned box.
export function centreBottom(cloud: Placed, turn: Turn): Vec3 {
  const { min, max } = boundsThrough(baseOf(cloud, turn), offsetBox(cloud));
  return [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, min[2]];
}

/// The matrix of a mode, or null where the model has no such place.
export function placeMatrix(mode: PlaceMode, cloud: Placed, turn: Turn, { model, box }: Surroundings): Matrix | null {
  const base = baseOf(cloud, turn);
  if (mode === 'map' || mode === 'model') {
    if (!model) return standing(cloud, turn, base);
    if (mode === 'model') return mul(model.matrix, mul(YUP, base));
    const back = model.map && invert(model.map.matrix);
    if (!model.map || !back) return null;
    // files say "foot" of both kinds of feet; far out on the map they are half a metre apart
    const [own, stated] = [METRES[cloud.unit] ?? 1, model.map.mapUnitM];
    const unit = Math.abs(own / stated - 1) < 1e-5 ? own : stated;
    const toModel = mul(scaling(model.map.fileUnitM), mul(back, scaling(1 / unit)));
    return mul(model.matrix, mul(YUP, mul(toModel, base)));
  }
  const stood = standing(cloud, turn, base);
  if (mode === 'own' || !box) return stood;
  return mul(translation((box.min[0] + box.max[0]) / 2, box.min[1], (box.min[2] + box.max[2]) / 2), stood);
}

/// On the viewer's origin, with its middle over it and its lowest point at height 0.
function standing(cloud: Placed, turn: Turn, base: Matrix): Matrix {
  const [x, y, z] = centreBottom(cloud, turn);
  return mul(YUP, mul(translation(-x, -y, -z), base));
}

/// Whether a mode brings the cloud's middle to the models or beside them.
export function near(mode: PlaceMode, cloud: Placed, turn: Turn, around: Surroundings): boolean {
  const matrix = placeMatrix(mode, cloud, turn, around);
  const { box } = around;
  if (!matrix || !box) return false;
  const { min, max } = offsetBox(cloud);
  const middle = apply(matrix, (min[0] + max[0]) / 2, (min[1] + max[1]) / 2, (min[2] + max[2]) / 2);
  const margin = Math.max(LEAST_MARGIN, ...[0, 1, 2].map((k) => box.max[k] - box.min[k]));
  return middle.every((value, k) => value >= box.min[k] - margin && value <= box.max[k] + margin);
}

export interface Choice {
  mode: PlaceMode;
  notes: { key: string; fill?: Record<string, string> }[];
}

/// The mode that fits, while the person has chosen none. `crs` is the cloud's own system.
export function autoPlace(cloud: Placed, turn: Turn, around: Surroundings, crs: { crs?: string; code?: number }): Choice {
  const { model } = around;
  if (!model) return { mode: 'own', notes: [] };
  if (model.map && crs.crs && near('map', cloud, turn, around)) {
    const { code } = model.map;
    const differ = code && crs.code && code !== crs.code;
    return { mode: 'map', notes: differ ? [{ key: 'pc.place.crs_differ', fill: { cloud: `EPSG:${crs.code}`, model: `EPSG:${code}` } }] : [] };
  }
  if (near('model', cloud, turn, around)) return { mode: 'model', notes: [] };
  return { mode: 'center', notes: [{ key: 'pc.place.centered' }] };
}

export const offsetBox = ({ min, max, origin }: Pick<Placed, 'min' | 'max' | 'origin'>): Box => ({
  min: min.map((value, k) => value - origin[k]),
  max: max.map((value, k) => value - origin[k]),
});

/// The box round the eight corners of a box, carried by a matrix.
export function boundsThrough(matrix: Matrix, { min, max }: Box): { min: Vec3; max: Vec3 } {
  const low: Vec3 = [Infinity, Infinity, Infinity];
  const high: Vec3 = [-Infinity, -Infinity, -Infinity];
  for (let corner = 0; corner < 8; corner++) {
    const at = apply(matrix, ...three([0, 1, 2].map((k) => ((corner >> k) & 1 ? max : min)[k])));
    for (let k = 0; k < 3; k++) {
      low[k] = Math.min(low[k], at[k]);
      high[k] = Math.max(high[k], at[k]);
    }
  }
  return { min: low, max: high };
}

const three = (list: readonly number[]): Vec3 => [list[0], list[1], list[2]];
