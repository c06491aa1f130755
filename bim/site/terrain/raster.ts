/// Heights from GeoTIFF files: of a large raster the part round the building, thinned to what a ground can carry. Pictures
/// are no heights. Rows run from north to south; a value stands in the middle of its cell.

import type { GroundPoint } from '../../../engines/terrain';
import { refuse } from '../../../base/refusal';
import { METRES_PER, type LinearUnit } from '../systems/system';
import type { Survey } from './survey';

const MOST_NODES = 1_000_000;
const MOST_CELLS = 400_000_000; // of one window

/// What is used of the reader's image.
export interface TiffImage {
  getWidth(): number;
  getHeight(): number;
  getSamplesPerPixel(): number;
  getOrigin(): number[];
  getResolution(): number[];
  getGeoKeys(): Record<string, unknown> | null;
  getGDALNoData(): number | null;
  fileDirectory: { getValue(tag: string): unknown; loadValue(tag: string): Promise<unknown> };
  readRasters(options: { window: number[]; width: number; height: number; samples: number[]; resampleMethod: 'nearest'; signal?: AbortSignal }): Promise<ArrayLike<unknown>>;
}

const numbers = (value: unknown): number[] => (value === null || value === undefined ? [] : typeof value === 'number' ? [value] : Array.from(value as ArrayLike<number>, Number));

/// A picture has several bands or colours, or one of small whole numbers.
export function isPicture(image: Pick<TiffImage, 'getSamplesPerPixel' | 'fileDirectory'>): boolean {
  const tag = (name: string) => numbers(image.fileDirectory.getValue(name));
  const bits = Math.max(...tag('BitsPerSample'), 0) || 8;
  const real = Math.max(...tag('SampleFormat'), 1) === 3;
  return image.getSamplesPerPixel() > 1 || [2, 3, 6].includes(tag('PhotometricInterpretation')[0] ?? 1) || (bits <= 8 && !real);
}

/// Scale, offset and unit of the stored heights, from the metadata that many programs write beside them.
export function heightMetadata(text: string): { scale: number; offset: number; unit: LinearUnit | null } {
  const found = { scale: 1, offset: 0, unit: null as LinearUnit | null };
  for (const [, attributes, value] of text.slice(0, 1_000_000).matchAll(/<Item\s([^>]*)>([^<]*)<\/Item>/g)) {
    const said = (name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(attributes)?.[1];
    if ((said('sample') ?? '0') !== '0') continue;
    const role = said('role')?.toLowerCase();
    if (role === 'unittype') found.unit = unitFromName(value);
    else if ((role === 'scale' || role === 'offset') && value.trim() && Number.isFinite(Number(value))) found[role] = Number(value);
  }
  return found;
}

export function unitFromName(text: string): LinearUnit | null {
  const name = text.trim().toLowerCase().replace(/[_ ]+/g, ' ');
  if (/^(m|met(er|re)s?|9001)$/.test(name)) return 'm';
  if (/^((us )?survey (foot|feet)|us-ft|ftus|us ft|us foot|foot us|9003)$/.test(name)) return 'ftUS';
  return /^(ft|foot|feet|(international|intl) foot|9002)$/.test(name) ? 'ft' : null;
}

/// The EPSG code that the file's keys name, or null where it has none or one of its own.
export function codeOf(keys: Record<string, unknown> | null): number | null {
  const { GTModelTypeGeoKey: model, GeographicTypeGeoKey: geographic, ProjectedCSTypeGeoKey: projected } = keys ?? {};
  const code = Number(model === 2 ? geographic : (projected ?? (model === 1 ? NaN : geographic)));
  return Number.isInteger(code) && code > 0 && code !== 32_767 ? code : null;
}

/// Without a height: cells at the value for "none", also where it was written more exactly than the cells are.
export function cleanHeight(value: unknown, none: number | null): number {
  const height = Number(value);
  if (!Number.isFinite(height) || (none !== null && (height === none || height === Math.fround(none)))) return NaN;
  return height;
}

export type Box = readonly [x0: number, y0: number, x1: number, y1: number];

/// `wanted` gives the part to read in the raster's own system, or null for all of it.
export async function surveyFromRaster(name: string, image: TiffImage, wanted: (code: number | null) => Promise<Box | null>, signal?: AbortSignal): Promise<Survey> {
  if (isPicture(image)) refuse('res.err.picture', { name });
  const keys = image.getGeoKeys();
  const code = codeOf(keys);
  const [width, height] = [image.getWidth(), image.getHeight()];
  const [x, y] = image.getOrigin();
  const [dx, dy] = image.getResolution(); // dy is negative
  const half = keys?.GTRasterTypeGeoKey === 2 ? 0 : 0.5; // points stand on their corner
  const box = await wanted(code);
  const clamp = (value: number, most: number) => Math.min(most, Math.max(0, Math.round(value)));
  const columns = box ? [(box[0] - x) / dx, (box[2] - x) / dx].sort((a, b) => a - b) : [0, width];
  const rows = box ? [(box[1] - y) / dy, (box[3] - y) / dy].sort((a, b) => a - b) : [0, height];
  const window = [clamp(columns[0], width), clamp(rows[0], height), clamp(columns[1], width), clamp(rows[1], height)];
  const [across, down] = [window[2] - window[0], window[3] - window[1]];
  if (across < 2 || down < 2) refuse('res.err.rasteraway', { name });
  if (across * down > MOST_CELLS) refuse('res.err.rasterbig', { name });

  const step = Math.max(1, Math.ceil(Math.sqrt((across * down) / MOST_NODES)));
  const [nx, ny] = [Math.floor(across / step), Math.floor(down / step)];
  const [values] = (await image.readRasters({ window, width: nx, height: ny, samples: [0], resampleMethod: 'nearest', signal })) as ArrayLike<ArrayLike<number>> & Iterable<ArrayLike<number>>;
  const { scale, offset, unit } = heightMetadata(String((await image.fileDirectory.loadValue('GDAL_METADATA')) ?? ''));
  const units: Readonly<Record<number, LinearUnit>> = { 9001: 'm', 9002: 'ft', 9003: 'ftUS' };
  const plan = units[Number(keys?.ProjLinearUnitsGeoKey)] ?? 'm';
  const up = METRES_PER[unit ?? units[Number(keys?.VerticalUnitsGeoKey)] ?? plan] / METRES_PER[plan];
  const none = image.getGDALNoData();
  const pts: GroundPoint[] = [];
  for (let row = 0; row < ny; row++) {
    for (let column = 0; column < nx; column++) {
      const z = cleanHeight(values[row * nx + column], none);
      if (Number.isNaN(z)) continue;
      // the cell that the reader takes for this node
      const [c, r] = [Math.min(across - 1, Math.round((column * across) / nx)), Math.min(down - 1, Math.round((row * down) / ny))];
      pts.push({ x: x + (window[0] + c + half) * dx, y: y + (window[1] + r + half) * dy, z: (z * scale + offset) * up });
    }
  }
  return { name, pts, faces: [], lines: [], source: 'grid', unitMm: METRES_PER[plan] * 1000, code };
}
