/// The elements of a model with what can be measured of them, material by material. Prices and footprints of materials
/// are worked out from these.

import { materialsOf, type MaterialPart } from '../../core/element-data';
import type { IfcAPI } from '../../ifc/api';
import { elementTable, type ElementRow } from '../../model/index/element-table';
import { unitsOfModel } from '../../model/length-unit';
import type { LoadedModel } from '../../model/types';
import { lineIndex } from '../../write/line-index';
import { type ShapeSize, shapeSizes } from './shapes';

export interface MeasuredPart {
  material: string;
  volume?: number; // m³
  area?: number; // m²
  length?: number; // m
  mass?: number; // kg
  count?: number;
}

export interface MeasuredElement {
  id: number;
  guid: string;
  name: string; // with its size, where elements are told apart by it
  label: string; // what like elements are called alike
  cls: string; // "IFCWALL"
  storey: string;
  parts: MeasuredPart[];
}

/// What is bought as a whole, whatever it is made of.
const PIECES = /^IFC(DOOR|WINDOW|FURNI|SYSTEMFURNI|.*(TERMINAL|FIXTURE|APPLIANCE|CONTROLLER|VALVE|PUMP|FAN|BOILER|CHILLER|SENSOR|ALARM|OUTLET|SWITCH|BOARD|TANK|UNIT)|FLOW(MOVING|STORAGE|TREATMENT)|ENERGYCONVERSION|TRANSPORT|BUILDINGELEMENTPROXY|ELECTRIC)/;
const SIZED = /^IFC(DOOR|WINDOW)/;
const FLAT = /^IFC(SLAB|ROOF|COVERING|PLATE|FOOTING|STAIRFLIGHT|RAMP|PAVEMENT)/;
const NO_ELEMENT = /^IFC(OPENING|VOIDING|PROJECTION|VIRTUAL|SURFACEFEATURE|GRID|ANNOTATION|SITE|BUILDING$|BUILDINGSTOREY|SPATIAL|PROXY|PORT|DISTRIBUTIONPORT)/;

/// Names under which quantities are stated, the net ones first.
const STATED = {
  volume: ['NetVolume', 'GrossVolume', 'Volume'],
  area: ['NetSideArea', 'NetArea', 'NetSurfaceArea', 'GrossSideArea', 'GrossArea', 'Area', 'OuterSurfaceArea', 'GrossSurfaceArea'],
  length: ['Length', 'NetLength', 'GrossLength'],
  mass: ['NetWeight', 'GrossWeight', 'Weight'],
} as const;

export function readElements({ api, mid, model }: { api: IfcAPI; mid: number; model?: LoadedModel | null }): MeasuredElement[] {
  const file = api.file(mid);
  const { read } = lineIndex(file);
  const units = unitsOfModel(api, mid);
  const scale = { length: units.length / 1000, area: units.area, volume: units.volume, number: 1, text: 0 };
  const rows = elementTable(file).current();
  const wholes = new Map<number, number>(); // part to what it is part of
  for (const relation of file.ofType('IFCRELAGGREGATES')) {
    const whole = read.r(relation, 'RelatingObject');
    if (whole !== undefined && rows.has(whole)) for (const part of read.refs(read.a(relation, 'RelatedObjects'))) wholes.set(part, whole);
  }
  const withParts = new Set(wholes.values());
  let shapes: ReadonlyMap<number, ShapeSize> | null = null;
  const shapeOf = (id: number) => (model ? (shapes ??= shapeSizes(model.batches)).get(model.keyBase + id) : undefined);
  const storeys = new Map(model?.storeys.map(({ id, name }) => [id, name]));

  const measure = (id: number, row: ElementRow): MeasuredElement => {
    const cls = row.cls.toUpperCase();
    const stated = (kind: keyof typeof STATED): number | undefined => {
      for (const name of STATED[kind]) {
        for (const { layout, values } of row.sets) {
          const at = layout.fields.findIndex(({ label }) => label === name);
          const value = values[at];
          if (typeof value === 'number' && value > 0) return value * (scale[layout.kinds[at]] || 1);
        }
      }
      return undefined;
    };
    const [width, height] = SIZED.test(cls) ? ['OverallWidth', 'OverallHeight'].map((name) => Math.round((read.n(id, name) ?? 0) * units.length)) : [0, 0];
    const size = width && height ? ` ${width} × ${height}` : '';
    const kind = family(row.name) || row.type || row.objtype || row.name || row.cls.slice(3);
    const label = size && !kind.includes(String(width)) ? kind + size : kind;
    const element = { id, guid: row.guid ?? '', name: [row.name, label !== row.name && label].filter(Boolean).join(' '), label, cls, storey: storeys.get(model?.storeyOf.get(id) ?? -1) ?? '' };
    if (PIECES.test(cls)) return { ...element, parts: [{ material: '', count: 1, ...(size ? { area: (width * height) / 1e6 } : {}) }] };

    const type = read.r(file.inverse('IFCRELDEFINESBYTYPE', 'RelatedObjects').get(id)?.[0], 'RelatingType');
    const materials = materialsOf(file, id) ?? (type === undefined ? null : materialsOf(file, type)) ?? [];
    const thickness = materials.reduce((sum, { thickness: own = 0 }) => sum + own, 0) * scale.length;
    const volume = stated('volume') ?? shapeOf(id)?.volume;
    const wall = cls.startsWith('IFCWALL');
    const area = stated('area') ?? (wall ? (volume && thickness ? volume / thickness : shapeOf(id)?.side) : FLAT.test(cls) ? Math.max(shapeOf(id)?.top ?? 0, cls === 'IFCPLATE' ? (shapeOf(id)?.side ?? 0) : 0) || undefined : undefined);
    const whole = { volume, area, length: stated('length'), mass: stated('mass') };
    return { ...element, parts: partsOf(materials, whole, thickness, scale.length) };
  };

  const found: MeasuredElement[] = [];
  for (const [id, row] of rows) {
    if (row.space || NO_ELEMENT.test(row.cls.toUpperCase())) continue;
    const element = measure(id, row);
    const known = element.parts.some(({ volume, area, length, count }) => volume ?? area ?? length ?? count);
    // of a whole and its parts, those count that can be measured, the whole first
    if (withParts.has(id) && !known) continue;
    found.push(element);
  }
  const counted = new Set(found.map(({ id }) => id));
  return found.filter(({ id }) => !counted.has(wholes.get(id) ?? -1));
}

/// "Casement window 900 × 1200" by its kind and its size, which only doors and windows name.
export function kindAndSize(label: string): { kind: string; size: string } {
  const [, kind = label, size = ''] = /^(.*) (\d+ × \d+)$/.exec(label) ?? [];
  return { kind, size };
}

/// "Window:900 x 1200:900 x 1200:145788", as some programs name elements, is one of "Window: 900 x 1200".
function family(name = ''): string {
  const words = name.replace(/(:\d+)+$/, '').split(':').map((word) => word.trim());
  return words.length > 1 ? [...new Set(words)].join(': ') : '';
}

/// A layer has the whole face and its share of the volume.
function partsOf(materials: readonly MaterialPart[], whole: Omit<MeasuredPart, 'material'>, thickness: number, metres: number): MeasuredPart[] {
  const part = (material: string, share = 1): MeasuredPart => {
    const { volume, mass } = whole;
    const sized = { ...whole, volume: volume === undefined ? undefined : volume * share, mass: mass === undefined || share !== 1 ? undefined : mass };
    return { material, ...Object.fromEntries(Object.entries(sized).filter(([, value]) => value !== undefined)) };
  };
  if (materials.length < 2 || !thickness) return [part(materials.map(({ name }) => name).filter(Boolean).join(', '))];
  // air has no price
  return materials.filter((each) => each.thickness && each.name).map(({ name, thickness: own = 0 }) => part(name, (own * metres) / thickness));
}
