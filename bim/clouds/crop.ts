/// The crop box of a cloud: a box that turns about the vertical, of which either only the inside is shown or only
/// the outside. Its numbers are metres along the model's axes, Z up. It is kept by cloud file in the project, so that
/// it comes back with the same cloud and model; without a model it is kept in the browser.

import { apply, invert, mul, rotation, translation, type Matrix, type Vec3 } from '../ifc/geometry/math';
import { parsed, rowTexts, writeRows } from '../write/rows';
import { op, refuse, type OpResult, type Operation } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import type { LayerCrop } from './layer';
import { stemOf } from './turn';

export interface Crop {
  on: boolean;
  hideInside: boolean;
  center: Vec3;
  size: Vec3;
  angle: number; // degrees about the vertical, from 0 to 360
}

export const LEAST_SIZE = 0.05; // m
export const NO_CROP: Crop = { on: true, hideInside: false, center: [0, 0, 0], size: [10, 10, 3], angle: 0 };
export const CROP_PSET = 'Orvane_CloudCrop';
const REMOVED = 'none';
const KEY = 'halvyn.clouds.crops';
const KEEP = 50;
const LONGEST_NAME = 200;

export function normalizeCrop(crop: { [K in keyof Crop]?: unknown } | null | undefined): Crop {
  const three = (value: unknown, missing: Vec3): Vec3 =>
    missing.map((other, k) => {
      const given = Array.isArray(value) ? value[k] : undefined;
      return typeof given === 'number' && Number.isFinite(given) ? given : other;
    }) as Vec3;
  const { on, hideInside, center, size, angle } = crop ?? {};
  const turn = typeof angle === 'number' && Number.isFinite(angle) ? angle % 360 : 0;
  return {
    on: !!on,
    hideInside: !!hideInside,
    center: three(center, NO_CROP.center),
    size: three(size, NO_CROP.size).map((value) => Math.max(Math.abs(value), LEAST_SIZE)) as Vec3,
    angle: turn < 0 ? turn + 360 : turn,
  };
}

export function sameCrop(a: Crop | null, b: Crop | null): boolean {
  if (!a || !b) return a === b;
  const numbers = ({ center, size, angle }: Crop) => [...center, ...size, angle];
  const others = numbers(b);
  return a.on === b.on && a.hideInside === b.hideInside && numbers(a).every((value, at) => Math.abs(value - others[at]) < 1e-6);
}

/// Whether a point of the model's axes stays visible.
export function keeps(crop: Crop, point: readonly number[]): boolean {
  if (!crop.on) return true;
  const at = apply(intoBox(crop), point[0], point[1], point[2]);
  return at.every((value, k) => Math.abs(value) <= crop.size[k] / 2) !== crop.hideInside;
}

/// From the model's axes to the box's own, its middle at 0.
export const intoBox = ({ center, angle }: Crop): Matrix => mul(rotation([0, 0, 1], (-angle * Math.PI) / 180), translation(-center[0], -center[1], -center[2]));

/// As the cloud's layer takes it; `frame` leads from the model's axes into viewer space.
export function layerCrop(crop: Crop | null, frame: Matrix): LayerCrop | null {
  const back = invert(frame);
  return crop?.on && back ? { toBox: mul(intoBox(crop), back), half: crop.size.map((value) => value / 2), hide: crop.hideInside } : null;
}

interface Bounds {
  min: readonly number[];
  max: readonly number[];
}

/// The box round boxes, without those that aren't whole.
export function unionBounds(list: Iterable<Partial<Bounds> | null | undefined>): Bounds | null {
  const whole = [...list].filter((box): box is Bounds => [box?.min, box?.max].every((corner) => corner?.length === 3 && corner.every(Number.isFinite)));
  if (!whole.length) return null;
  return { min: [0, 1, 2].map((k) => Math.min(...whole.map(({ min }) => min[k]))), max: [0, 1, 2].map((k) => Math.max(...whole.map(({ max }) => max[k]))) };
}

/// A box round bounds, `margin` metres away from them.
export function cropAround({ min, max }: Bounds, margin: number, hideInside = false): Crop {
  return normalizeCrop({ on: true, hideInside, center: min.map((low, k) => (low + max[k]) / 2), size: min.map((low, k) => max[k] - low + 2 * margin) });
}

/// One face moved to `s` along its axis, measured from the box's middle. It stops before the opposite one.
export function moveFace(crop: Crop, axis: 0 | 1 | 2, side: 1 | -1, s: number): Crop {
  const box = normalizeCrop(crop);
  const half = box.size[axis] / 2;
  const low = side > 0 ? -half : Math.min(s, half - LEAST_SIZE);
  const high = side > 0 ? Math.max(s, LEAST_SIZE - half) : half;
  const turn = (box.angle * Math.PI) / 180;
  const way = [[Math.cos(turn), Math.sin(turn), 0], [-Math.sin(turn), Math.cos(turn), 0], [0, 0, 1]][axis];
  const middle = (low + high) / 2;
  return normalizeCrop({ ...box, size: box.size.map((value, k) => (k === axis ? high - low : value)), center: box.center.map((value, k) => value + way[k] * middle) });
}

// ---- keeping it

/// The kept box, null where the person took it away, or undefined where nothing is kept.
export function readCloudCrop(w: ModelWriter, fileName: string): Crop | null | undefined {
  const name = nameOf(fileName);
  if (!name) return undefined;
  try {
    const text = rowTexts(w, CROP_PSET).get(name)?.trim();
    if (text === REMOVED) return null;
    const value = parsed(text ?? '');
    return typeof value === 'object' && value !== null ? normalizeCrop(value) : undefined;
  } catch {
    return undefined;
  }
}

export function setCloudCrop(fileName: string, crop: Crop | null): Operation<OpResult> {
  return op((w) => {
    const name = nameOf(fileName);
    if (!name || !w.index.ofType('IFCPROJECT').length) refuse('pc.crop.err.project');
    return writeRows(w, CROP_PSET, [[name, crop ? normalizeCrop(crop) : REMOVED]]);
  });
}

const nameOf = (fileName: string) => stemOf(fileName).slice(0, LONGEST_NAME);

export function loadCrop(fileName: string): Crop | null {
  const value = kept()[stemOf(fileName)];
  return value ? normalizeCrop(value) : null;
}

export function saveCrop(fileName: string, crop: Crop | null): void {
  const { [stemOf(fileName)]: _, ...others } = kept();
  const all = Object.entries(crop ? { ...others, [stemOf(fileName)]: crop } : others);
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(all.slice(-KEEP))));
  } catch {
    // it then lasts for this visit
  }
}

function kept(): Record<string, Crop> {
  try {
    const value: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, Crop>) : {};
  } catch {
    return {};
  }
}
