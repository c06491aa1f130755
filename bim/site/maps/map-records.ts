/// The map layers of a project, as they are stored with it. A stored list may come from anybody's file: each record is
/// made safe field by field, and one without a usable source is dropped.

import type { SystemRecord } from '../systems/system';
import { isCrsUnit } from '../systems/system';
import { arcgisBase, checkTemplate, checkUrl } from './addresses';
import { clean } from './clean';
import type { Geotransform } from './placing';
import { readGrid } from './tile-grid';

export const MAP_KINDS = ['image', 'xyz', 'wmts', 'wms', 'arcgis'] as const;
export type MapKind = (typeof MAP_KINDS)[number];

export interface MapLayer {
  id: string; // its own in the list
  name: string;
  kind: MapKind;
  url: string; // the tile template, or the service's address; empty for pictures
  layer: string; // as the server calls it
  style: string;
  format: string;
  version: string; // of WMS
  crsCode: number | null; // its coordinate system
  crsName: string;
  crsProj4: string;
  crsUnit: string;
  opacity: number; // 0 to 1
  visible: boolean;
  attribution: string; // must be shown while the layer is
  image: string; // id of the project's picture
  width: number; // pixels that the geotransform counts
  height: number;
  a0: number;
  a1: number;
  a2: number;
  a3: number;
  a4: number;
  a5: number;
  grid: string; // its tile grid, JSON
  set: string; // the WMTS tile matrix set
  template: string; // address of a tile, where a WMTS server has one for each
  subdomains: string; // letters of the servers that share the work
}

const MOST_LAYERS = 100;
const PLAIN = {
  name: '', url: '', layer: '', style: '', format: 'image/png', version: '1.3.0', crsCode: null, crsName: '', crsProj4: '', crsUnit: 'm', opacity: 1, visible: true,
  attribution: '', image: '', width: 0, height: 0, a0: 0, a1: 1, a2: 0, a3: 0, a4: 0, a5: -1, grid: '', set: '', template: '', subdomains: '',
} satisfies Omit<MapLayer, 'id' | 'kind'>;

export const systemFields = ({ code, name, proj4, unit }: SystemRecord): Partial<MapLayer> => ({ crsCode: code, crsName: name, crsProj4: proj4, crsUnit: unit });

/// A whole record of what is known of a layer. The id is the first free one of the list.
export function record(known: Partial<MapLayer> & Pick<MapLayer, 'kind'>, list: readonly MapLayer[]): MapLayer {
  const used = new Set(list.map(({ id }) => id));
  let number = 1;
  while (used.has(`m${number}`)) number++;
  return { ...PLAIN, ...known, name: clean(known.name, 120), attribution: clean(known.attribution, 300), id: `m${number}` };
}

/// Whether a layer needs an outside server.
export const isInternet = ({ kind }: Pick<MapLayer, 'kind'>): boolean => kind !== 'image';

export const geotransformOf = ({ a0, a1, a2, a3, a4, a5 }: MapLayer): Geotransform => [a0, a1, a2, a3, a4, a5];

const passes = (check: (text: string) => unknown, text: string): boolean => {
  try {
    check(text);
    return true;
  } catch {
    return false;
  }
};

/// One stored record, or null when it can't be used. `pictures` tells which pictures the project holds.
export function readMap(stored: unknown, pictures: { has(id: string): boolean } | null): MapLayer | null {
  if (typeof stored !== 'object' || stored === null) return null;
  const from = stored as Record<string, unknown>;
  const kind = MAP_KINDS.find((each) => each === from.kind);
  const id = clean(from.id, 40);
  if (!kind || !id) return null;
  const text = (name: keyof MapLayer, longest: number) => clean(from[name], longest);
  const number = (name: keyof typeof PLAIN): number => (Number.isFinite(from[name]) ? (from[name] as number) : (PLAIN[name] as number));
  const layer: MapLayer = {
    id,
    kind,
    name: text('name', 120),
    url: text('url', 2000),
    layer: text('layer', 500),
    style: text('style', 200),
    format: /^image\/[\w.+-]+(;[\w= .-]*)?$/.test(text('format', 60)) ? text('format', 60) : PLAIN.format,
    version: from.version === '1.1.1' ? '1.1.1' : PLAIN.version,
    crsCode: Number.isInteger(from.crsCode) ? (from.crsCode as number) : null,
    crsName: text('crsName', 200),
    crsProj4: text('crsProj4', 8000),
    crsUnit: isCrsUnit(from.crsUnit) ? from.crsUnit : 'm',
    opacity: Math.min(1, Math.max(0, number('opacity'))),
    visible: from.visible !== false,
    attribution: text('attribution', 300),
    image: text('image', 100),
    width: number('width'),
    height: number('height'),
    a0: number('a0'),
    a1: number('a1'),
    a2: number('a2'),
    a3: number('a3'),
    a4: number('a4'),
    a5: number('a5'),
    grid: typeof from.grid === 'string' && from.grid && passes(readGrid, from.grid) ? from.grid : '',
    set: text('set', 200),
    template: text('template', 2000),
    subdomains: /^[a-z0-9]{1,20}$/i.test(text('subdomains', 20)) ? text('subdomains', 20) : '',
  };
  const usable = {
    image: () => !!layer.image && layer.width >= 1 && layer.height >= 1 && (!pictures || pictures.has(layer.image)),
    xyz: () => passes(checkTemplate, layer.url),
    wmts: () => !!layer.grid && passes(checkUrl, layer.template ? layer.template.replace(/\{\w*\}/g, '0') : layer.url),
    wms: () => !!layer.layer && passes(checkUrl, layer.url),
    arcgis: () => passes(arcgisBase, layer.url),
  };
  return usable[kind]() ? layer : null;
}

/// The stored list in its order. What had to be dropped is told in `notes`, as text keys with their values.
export function readMaps(stored: unknown, notes: { key: string; values: Record<string, unknown> }[] = [], pictures: { has(id: string): boolean } | null = null): MapLayer[] {
  if (!Array.isArray(stored)) return [];
  const layers: MapLayer[] = [];
  const ids = new Set<string>();
  let bad = 0;
  for (const each of stored.slice(0, MOST_LAYERS)) {
    const layer = readMap(each, pictures);
    if (!layer) {
      bad++;
      continue;
    }
    if (ids.has(layer.id)) layer.id = `m${layers.length + 1000}`;
    ids.add(layer.id);
    layers.push(layer);
  }
  if (bad) notes.push({ key: 'basemap.maps.bad', values: { n: bad } });
  return layers;
}
