/// What the layers of walls, floors, roofs and ceilings add up to: every layer of every type with its net area
/// and volume, and the totals of each material.

import { loopAt, type PlanLoops } from '../../base/loops';
import type { Translate } from '../../base/texts';
import { readDrawnFloors } from '../floors/drawn-floors';
import { quantity } from '../write/quantities';
import { elementType, type ElementKind } from '../assemblies/element-types';
import type { ModelSnapshot } from '../building/plan/snapshot';
import type { ProfilePoint, Wall, WallType } from '../walls/wall';
import { typeName, wallType } from '../walls/wall-types';
import type { ModelWriter } from '../write/writer';
import type { Schedule } from './schedules';
import { type Layer, normalizeLayer } from '../model/project/layers';
import type { ProjectMaterial } from '../model/project/material';
import { EXTRA_MATERIALS, materialOf, readMaterials, STARTER_MATERIALS } from '../model/project/materials';

export interface LayerRow {
  element: 'wall' | ElementKind;
  typeName: string;
  lod?: unknown; // the type's level of development
  index: number; // place in the type, from 0
  layers: number; // of the type
  material: string;
  materialId?: string;
  function: string;
  thickness: number; // mm
  count: number; // elements
  area: number; // mm², net
  volume: number; // mm³
  kind: Layer['kind'];
  ids: number[];
}

/// The measurement method in force.
export interface Measure {
  line: string; // a sentence that names it
  /// The net area of a face with holes; without it all holes are taken off.
  net?: (gross: number, holes: readonly number[]) => number;
}

/// A floor, roof or ceiling with its type and its area.
interface Covered {
  kind: ElementKind;
  id: number;
  type: WallType;
  area: number; // mm², net
}

export interface LayerInputs {
  covered: Covered[];
  materials: ProjectMaterial[];
  /// The type of a wall that has no layers of its own.
  wallType?: (key: string) => WallType | null;
}

type LoopsOf = (storey: number) => Pick<PlanLoops, 'rooms'> | null;

/// What the layer quantities need of the model beside its snapshot.
export function layerInputs(w: ModelWriter, { derived }: Pick<ModelSnapshot, 'derived'>, loopsOf: LoopsOf): LayerInputs {
  const types = new Map<string, WallType | null>();
  const typeOf = (kind: ElementKind, key: string) => {
    if (!types.has(key)) types.set(key, elementType(kind, key, w));
    return types.get(key);
  };
  const covered: Covered[] = [];
  const add = (kind: ElementKind, set: string, elements: readonly { id: number; typeKey: string; storey: number | null; seed?: [number, number]; area?: number }[]) => {
    for (const { id, typeKey, storey, seed, area: drawn } of elements) {
      const type = typeKey ? typeOf(kind, typeKey) : null;
      if (!type) continue;
      const room = () => (storey !== null && seed ? loopAt(loopsOf(storey)?.rooms ?? [], seed)?.area : undefined);
      covered.push({ kind, id, type, area: quantity(w, id, set, 'NetArea', 'area') ?? drawn ?? room() ?? 0 });
    }
  };
  add('floor', 'Qto_SlabBaseQuantities', derived.floors);
  add('floor', 'Qto_SlabBaseQuantities', readDrawnFloors(w));
  add('roof', 'Qto_RoofBaseQuantities', derived.roofs);
  add('ceiling', 'Qto_CoveringBaseQuantities', derived.ceilings);
  let materials: ProjectMaterial[] = [];
  try {
    materials = readMaterials(w);
  } catch {
    // layers then show the names that they hold themselves
  }
  const walls = new Map<string, WallType | null>();
  const ofWalls = (key: string) => {
    if (!walls.has(key)) walls.set(key, wallType(key, w));
    return walls.get(key)!;
  };
  return { covered, materials, wallType: ofWalls };
}

export interface LayerOptions extends LayerInputs {
  measure?: Measure | null;
  countBy?: (ids: readonly number[]) => number; // how the elements of a row are counted
  t?: Translate;
}

export function layerQuantities(snap: Pick<ModelSnapshot, 'walls' | 'openings'>, { covered, materials, wallType: typeOf, measure, countBy = (ids) => ids.length, t = (key) => key }: LayerOptions): LayerRow[] {
  const library = [...materials, ...STARTER_MATERIALS, ...EXTRA_MATERIALS];
  const rows = new Map<string, LayerRow>();
  const put = (element: LayerRow['element'], type: WallType, id: number, area: (middle: number) => number, stretch = 1) => {
    const total = type.layers.reduce((sum, layer) => sum + layer.t, 0);
    let from = 0;
    for (const [index, given] of type.layers.entries()) {
      const layer = normalizeLayer(given);
      const key = `${element} ${type.key} ${index}`;
      let row = rows.get(key);
      if (!row) {
        const material = layer.kind === 'material' ? materialOf(layer, library) : undefined;
        const name = layer.kind === 'cavity' ? t('layers.air') : (material?.name ?? layer.mat);
        row = { element, typeName: typeName(type), lod: type.lod, index, layers: type.layers.length, material: name, materialId: material?.id ?? layer.materialId, function: layer.kind === 'cavity' ? 'cavity' : layer.function, thickness: layer.t, count: 0, area: 0, volume: 0, kind: layer.kind, ids: [] };
        rows.set(key, row);
      }
      const face = area(from + layer.t / 2 - total / 2);
      row.ids.push(id);
      row.area += face;
      row.volume += face * layer.t * stretch;
      from += layer.t;
    }
  };

  const faces = wallFaces(snap);
  for (const wall of snap.walls) {
    const type = wall.assembly ?? (wall.typeKey ? typeOf?.(wall.typeKey) : null);
    if (!type) continue;
    const { face, cut } = faces.get(wall.id)!;
    const total = type.layers.reduce((sum, { t: thick }) => sum + thick, 0);
    // the layers of a tapered wall share its mean thickness
    const stretch = wall.ts !== undefined && wall.te !== undefined && total ? (wall.ts + wall.te) / 2 / total : 1;
    const net = (gross: number) => Math.max(0, measure?.net ? measure.net(gross, cut) : cut.reduce((left, hole) => left - hole, gross));
    put('wall', type, wall.id, (middle) => net(face * curveShare(wall, middle)), stretch);
  }
  for (const { kind, id, type, area } of covered) put(kind, type, id, () => area);
  return [...rows.values()].map((row) => ({ ...row, count: countBy(row.ids) }));
}

export interface WallFace {
  wall: Wall;
  face: number; // mm², with its holes
  cut: readonly number[]; // mm² of each hole, doors and windows among them
}

/// What can be measured of walls, by their line ids.
export function wallFaces({ walls, openings }: Pick<ModelSnapshot, 'walls' | 'openings'>): Map<number, WallFace> {
  const faces = new Map(walls.map((wall) => [wall.id, { wall, face: faceArea(wall), cut: (wall.holes ?? []).map(({ width, height }) => width * height) }]));
  for (const { wall, width, height } of openings) faces.get(wall)?.cut.push(width * height);
  return faces;
}

/// One side of a wall along its axis, under a top and over a bottom that may rise and fall.
function faceArea({ len, height, shape }: Wall): number {
  const { top, bottom } = shape?.profile ?? { top: null, bottom: null };
  const under = (points: readonly ProfilePoint[] | null, flat: number) =>
    points?.length ? points.slice(1).reduce((sum, [s, z], at) => sum + ((s - points[at][0]) * (z + points[at][1])) / 2, 0) : flat;
  return under(top, len * height) - under(bottom, 0);
}

/// How much longer or shorter than its axis a curved wall is at a layer; layers count from the exterior face.
function curveShare({ bulge, len, extSide }: Wall, fromExterior: number): number {
  if (!bulge) return 1;
  const radius = len / (4 * Math.atan(Math.abs(bulge)));
  const toLeft = extSide === 'left' ? -fromExterior : fromExterior;
  // an arc that turns left has its centre at the left
  return (radius - Math.sign(bulge) * toLeft) / radius;
}

// ---- as a schedule

export interface LayerScheduleOptions {
  fmtLen: (mm: number) => string;
  fmtArea: (mm2: number) => string;
  t: Translate;
  unit?: string; // mark of the length unit
  metric?: boolean;
  measure?: Measure | null;
}

export function layerSchedule(rows: readonly LayerRow[], { fmtLen, fmtArea, t, unit = '', metric = true, measure }: LayerScheduleOptions): Schedule & { rule: 'layers' } {
  const solid = rows.filter(({ kind }) => kind !== 'cavity').reduce((sum, { volume }) => sum + volume, 0);
  const thickness = t('model.prop.thickness') + (unit && ` (${unit})`);
  return {
    title: t('layers.sch.title'),
    head: [
      ...['layers.sch.element', 'layers.sch.type', 'typeswap.sch.lod', 'layers.sch.layer', 'layers.sch.material', 'layers.sch.function'].map((key) => t(key)),
      thickness,
      ...['layers.sch.count', 'model.sch.netarea', 'layers.sch.volume'].map((key) => t(key)),
    ],
    rows: rows.map((row) => [
      t(`layers.el.${row.element}`),
      row.typeName,
      row.lod ? `LOD ${row.lod}` : '',
      `${row.index + 1} / ${row.layers}`,
      row.material,
      t(`assembly.function.${row.function}`),
      fmtLen(row.thickness),
      String(row.count),
      fmtArea(row.area),
      fmtVolume(row.volume, metric),
    ]),
    nums: rows.map((row) => [row.thickness, row.count, row.area, row.volume]),
    ids: rows.map(({ ids }) => ids),
    total: [t('model.sch.total'), ...Array.from({ length: 8 }, () => ''), fmtVolume(solid, metric)],
    note: [t('layers.sch.note'), measure?.line].filter(Boolean).join(' '),
    rule: 'layers',
  };
}

const CUBIC_FOOT = 28_316_846.592; // mm³

export function fmtVolume(mm3: number, metric = true): string {
  return metric ? `${(mm3 / 1e9).toFixed(3)} m³` : `${(mm3 / CUBIC_FOOT).toFixed(2)} ft³`;
}

export interface MaterialTotal {
  material: string;
  materialId?: string;
  area: number; // mm²
  volume: number; // mm³
  rows: number;
}

export function materialTotals(rows: readonly LayerRow[]): MaterialTotal[] {
  const totals = new Map<string, MaterialTotal>();
  for (const { kind, material, materialId, area, volume } of rows) {
    if (kind === 'cavity') continue;
    const key = materialId ?? material;
    const total = totals.get(key) ?? { material, materialId, area: 0, volume: 0, rows: 0 };
    totals.set(key, total);
    total.area += area;
    total.volume += volume;
    total.rows++;
  }
  return [...totals.values()].sort((a, b) => a.material.localeCompare(b.material));
}

/// The totals of each material as a schedule.
export function materialSchedule(rows: readonly LayerRow[], { fmtArea, t, metric = true }: { fmtArea: (mm2: number) => string; t: Translate; metric?: boolean }): Schedule {
  const totals = materialTotals(rows);
  const madeOf = ({ material, materialId }: MaterialTotal) => rows.filter((row) => row.kind !== 'cavity' && (row.materialId ?? row.material) === (materialId ?? material));
  return {
    title: t('layers.mat.title'),
    head: ['layers.sch.material', 'layers.mat.layers', 'model.sch.netarea', 'layers.sch.volume'].map((key) => t(key)),
    rows: totals.map(({ material, area, volume, rows: layers }) => [material, String(layers), fmtArea(area), fmtVolume(volume, metric)]),
    nums: totals.map(({ area, volume, rows: layers }) => [layers, area, volume]),
    ids: totals.map((total) => [...new Set(madeOf(total).flatMap(({ ids }) => ids))]),
    total: [t('model.sch.total'), '', '', fmtVolume(totals.reduce((sum, { volume }) => sum + volume, 0), metric)],
  };
}
