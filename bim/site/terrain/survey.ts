/// What files of surveyors and engineers give for a ground: points, breaklines, triangles, in the file's own
/// coordinates. Nothing here knows the model.

import type { GroundPoint } from '../../../engines/terrain';
import { IfcAPI } from '../../ifc/api';
import { apply } from '../../ifc/geometry/math';
import { tessellationOf } from '../../model/solids/tessellation';
import { ModelWriter } from '../../write/writer';
import type { DrawingModel } from '../../../formats/dwg/model';
import { mtextLines } from '../../../shell/drawing/writing';
import { parsePoints } from './point-table';

/**
 * The corners in faces are indices into pts, counted from 0, so whoever removes points must
 * renumber the faces.
 */
export interface SurveySurface {
  name: string;
  pts: GroundPoint[];
  faces: number[]; // three a triangle; empty where the points say it all
  lines: GroundPoint[][]; // breaklines
}

export interface Survey extends SurveySurface {
  source: string;
  unitMm: number | null; // null where the file doesn't say
  code: number | null; // EPSG
}

/**
 * Each reader keeps to this limit in its own way: a table is cut off, a grid is thinned out, and a
 * mesh of an IFC file that would exceed it is left out whole.
 */
const MAX_POINTS = 2_000_000;

export const POINT_FILES = ['.csv', '.txt', '.xyz', '.pts', '.pnezd'];

export function surveyFromText(name: string, text: string): Survey {
  // The ending decides the order of the columns where it is telling; for other names the parser
  // finds it out from the text.
  const format = /\.(xyz|pts)$/i.test(name) ? 'XYZ' : /\.pnezd$/i.test(name) ? 'PNEZD' : 'auto';
  return { name, pts: parsePoints(text, format).slice(0, MAX_POINTS), faces: [], lines: [], source: 'points', unitMm: null, code: null };
}

/**
 * Millimetres per unit, by the INSUNITS code of the drawing. Code 21 is the US survey foot, 1200 /
 * 3937 m. A code that isn't listed leaves the unit unknown.
 */
const DRAWING_UNITS: Readonly<Record<number, number>> = { 1: 25.4, 2: 304.8, 4: 1, 5: 10, 6: 1000, 21: 1_200_000 / 3937 };

/// The contours and spot heights of a drawing. What lies at height 0 is no contour.
export function drawingContours(model: Pick<DrawingModel, 'blocks'>): { lines: GroundPoint[][]; points: GroundPoint[] } {
  const found: { lines: GroundPoint[][]; points: GroundPoint[] } = { lines: [], points: [] };
  const space = model.blocks.find(({ name }) => name.toLowerCase() === '*model_space');
  for (const entity of space?.entities ?? []) {
    let line: GroundPoint[] = [];
    if (entity.type === 'LWPOLYLINE' || entity.type === 'POLYLINE_2D') {
      const { elevation: z } = entity;
      if (!z) continue;
      const vertices = entity.vertices as readonly { x: number; y: number }[];
      line = vertices.map(({ x, y }) => ({ x, y, z }));
      // The first corner is repeated at the end, so that the closing side is part of the breakline
      // too.
      if (isClosed(entity) && line.length) line.push(line[0]);
    } else if (entity.type === 'POLYLINE_3D') {
      line = (entity.vertices as readonly { x: number; y: number; z?: number }[]).map(({ x, y, z = 0 }) => ({ x, y, z }));
      // Heights that are missing count as 0, and a line with nothing but zeros is dropped. One
      // corner with a height is enough to keep the line, its zeros included.
      if (!line.some(({ z }) => z)) continue;
      if (isClosed(entity) && line.length) line.push(line[0]);
    } else if (entity.type === 'LINE') {
      if (entity.start.z || entity.end.z) line = [entity.start, entity.end].map(({ x, y, z }) => ({ x, y, z }));
    } else if (entity.type === 'POINT' && entity.position.z) found.points.push({ ...entity.position });
    // A single corner makes no line. For points and other entities the line is still empty here.
    if (line.length > 1) found.lines.push(line);
  }
  return found;
}

const PREFIX = 'level|lvl|elev(?:ation)?|el|rl|gl|ffl|fl|h[oö]he|ok|uk|h|z';
/**
 * Anchored at both ends, so a text with anything besides the height is rejected. The decimal mark
 * may be a point or a comma. A trailing unit is accepted but not converted.
 */
const LEVEL = new RegExp(String.raw`^(?:(${PREFIX})\s*[.:=]?\s*)?([+\u2212-])?\s*(\d{1,7})(?:[.,](\d{1,6}))?\s*(?:m|ft|'|\u2019)?$`, 'i');

/// The height that a text of a survey states: "12.50", "+ 4,0 m", "RL 103". A bare whole number may be a point's number.
export function levelFromText(value: string, { minDecimals = 1 } = {}): number | null {
  const text = value.replace(/%%[dpcuo]/gi, '').replace(/[\s{}]+/g, ' ').trim();
  // Long texts are not even tried. Without a match the empty list leaves all parts undefined, and
  // the next line returns null.
  const [, prefix, sign, whole, part = ''] = (text.length <= 40 && LEVEL.exec(text)) || [];
  if (!whole || (!prefix && part.length < minDecimals)) return null;
  const level = Number(`${whole}.${part || 0}`);
  // Any sign but a plus is a minus, the typographic one included: "-3,25 m" gives 3 and 25, then
  // 3.25, then -3.25.
  return sign && sign !== '+' ? -level : level;
}

/// Heights that a survey only writes beside its points, as texts or as the attributes of its marks.
export function spotTexts({ blocks }: Pick<DrawingModel, 'blocks'>): GroundPoint[] {
  const space = blocks.find(({ name }) => name.toLowerCase() === '*model_space');
  return (space?.entities ?? []).flatMap((entity): GroundPoint[] => {
    const texts = entity.type === 'TEXT' ? [entity.value] : entity.type === 'MTEXT' ? [mtextLines(entity.value).join(' ')] : entity.type === 'INSERT' ? entity.attribs.map(({ value }) => value) : [];
    const at = 'insert' in entity ? (entity.insert as { x: number; y: number }) : null;
    // The first text that states a height wins. The comparison is with null, since a written
    // height of 0.00 is valid, unlike the zeros of drawn points.
    const z = texts.map((text) => levelFromText(text ?? '')).find((level) => level !== null);
    return at && z !== undefined && z !== null ? [{ x: at.x, y: at.y, z }] : [];
  });
}

/**
 * A "closed" property decides wherever there is one, even if it is false; the lowest bit of the
 * flags is asked only without it.
 */
const isClosed = (entity: object): boolean => ('closed' in entity && !!entity.closed) || ('flags' in entity && typeof entity.flags === 'number' && !('closed' in entity) && (entity.flags & 1) === 1);

export function surveyFromDrawing(name: string, model: DrawingModel): Survey {
  const { lines, points } = drawingContours(model);
  // Texts are the last resort. One contour or one point with a height is enough to leave them
  // unread.
  const pts = lines.length || points.length ? points : spotTexts(model);
  return { name, pts, faces: [], lines, source: 'drawing', unitMm: DRAWING_UNITS[Number(model.header.INSUNITS)] ?? null, code: null };
}

/// A grid of heights: a header of sizes, then rows from the north down.
export function surveyFromGrid(name: string, text: string): Survey {
  const header: Record<string, number> = {};
  const lines = text.split(/\r?\n/);
  let at = 0;
  // The header ends at the first line that isn't a name and one value. Rows of numbers don't begin
  // with a letter, so "at" then stands on the first row.
  for (let found = /^\s*([a-z_]+)\s+(\S+)\s*$/i.exec(lines[0] ?? ''); found; found = /^\s*([a-z_]+)\s+(\S+)\s*$/i.exec(lines[++at] ?? '')) header[found[1].toLowerCase()] = Number(found[2]);
  const { ncols = 0, nrows = 0, nodata_value: none = -9999 } = header;
  const dx = header.cellsize ?? header.dx ?? 1;
  const dy = header.cellsize ?? header.dy ?? 1;
  // A corner is moved by half a cell, because heights belong to the centres: a corner at 100 with
  // cells of 10 starts at 105.
  const left = header.xllcenter ?? (header.xllcorner ?? 0) + dx / 2;
  const low = header.yllcenter ?? (header.yllcorner ?? 0) + dy / 2;
  // Line breaks are ignored from here on; a height is found by row * ncols + column alone.
  const values = lines.slice(at).join(' ').trim().split(/\s+/);
  // Thins both directions alike. A grid of 4000 by 4000 has 8 times the limit, the root is 2.83,
  // and every third row and column is kept: 1334 by 1334 points.
  const step = Math.max(1, Math.ceil(Math.sqrt((ncols * nrows) / MAX_POINTS)));
  const pts: GroundPoint[] = [];
  for (let row = 0; row < nrows; row += step) {
    for (let column = 0; column < ncols; column += step) {
      const z = Number(values[row * ncols + column] ?? NaN);
      if (Number.isFinite(z) && z !== none) pts.push({ x: left + column * dx, y: low + (nrows - 1 - row) * dy, z });
    }
  }
  return { name, pts, faces: [], lines: [], source: 'grid', unitMm: null, code: null };
}

/// The triangulated surfaces of an IFC file, without their undersides. Points are millimetres.
export function readIfcSurfaces(api: IfcAPI, bytes: Uint8Array): SurveySurface[] {
  const mid = api.OpenModel(bytes);
  try {
    return surfacesFromModel(new ModelWriter(null, api, mid));
  } finally {
    // The model is closed even if reading failed. An error in closing is swallowed, so that it
    // doesn't replace the result or the first error.
    try {
      api.CloseModel(mid);
    } catch {
      // it goes with the page
    }
  }
}

const GROUND = ['IFCGEOGRAPHICELEMENT', 'IFCSITE', 'IFCCIVILELEMENT', 'IFCEARTHWORKSELEMENT', 'IFCEARTHWORKSCUT', 'IFCEARTHWORKSFILL', 'IFCBUILDINGELEMENTPROXY', 'IFCSLAB'];

function surfacesFromModel(w: ModelWriter): SurveySurface[] {
  const { read } = w;
  // Counts over all elements together. After a mesh that is too large, a smaller one may still
  // fit.
  let count = 0;
  return GROUND.flatMap((type) => w.index.ofType(type)).flatMap((id) => {
    const place = read.placement(read.r(id, 'ObjectPlacement'));
    const surface: SurveySurface = { name: read.str(read.a(id, 'Name')) || `#${id}`, pts: [], faces: [], lines: [] };
    const shapes = read.refs(read.a(read.r(id, 'Representation'), 'Representations'));
    for (const item of shapes.flatMap((shape) => read.refs(read.a(shape, 'Items')))) {
      const mesh = tessellationOf(w.file, item);
      if (!mesh || count + mesh.positions.length / 3 > MAX_POINTS) continue;
      count += mesh.positions.length / 3;
      // Several meshes can share one surface, so the indices of each are shifted by the points
      // already there.
      const first = surface.pts.length;
      for (let i = 0; i < mesh.positions.length; i += 3) {
        const [x, y, z] = apply(place, mesh.positions[i], mesh.positions[i + 1], mesh.positions[i + 2]);
        surface.pts.push({ x: x * w.unitMm, y: y * w.unitMm, z: z * w.unitMm });
      }
      for (let i = 0; i + 2 < mesh.indices.length; i += 3) {
        const corners = [0, 1, 2].map((k) => first + mesh.indices[i + k]);
        if (looksUp(corners.map((v) => surface.pts[v]))) surface.faces.push(...corners);
      }
    }
    // Elements without a single triangle that looks up are left out.
    return surface.faces.length ? [surface] : [];
  });
}

function looksUp([a, b, c]: readonly (GroundPoint | undefined)[]): boolean {
  if (!a || !b || !c) return false;
  const [ux, uy, uz, vx, vy, vz] = [b.x - a.x, b.y - a.y, b.z - a.z, c.x - a.x, c.y - a.y, c.z - a.z];
  const n = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
  // The normal must point upwards by more than a hundredth of its length. That drops undersides,
  // upright sides and triangles without area, for which both sides are 0. Corners that run
  // counter-clockwise seen from above look up.
  return n[2] > 0.01 * Math.hypot(...n);
}

export const ifcTerrainSpec = ({ pts, faces }: SurveySurface, more: object = {}) => ({ points: pts.flatMap(({ x, y, z }) => [x, y, z]), faces, source: 'ifc', ...more });
