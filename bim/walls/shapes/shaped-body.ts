/// The body of a wall with a shape: its outline is cut where its top or base changes slope, along the edges of
/// the roof or floor that it is attached to and at the points of its profile lines, and becomes one closed mesh.

import { flatPoly } from '../../../base/arcs';
import { along, anticlockwise, clipConvex, clipHalf, isConvex, mix, polygonArea, subtractConvex, withoutRepeats, type Point } from '../../../base/plane';
import { ownSet, shapeKey } from '../../write/own-sets';
import { triangulate } from '../../ifc/geometry/faces/triangulate';
import type { ModelWriter } from '../../write/writer';
import type { Outline } from '../outlines';
import { profileAt } from '../shape';
import type { ProfilePoint, Wall } from '../wall';
import { axisCurve, bodyFits, dress, writeBody } from '../wall-body';
import { toLocal, wallGeom, type WallGeom } from '../wall-geometry';
import { WALL_PSET } from '../wall-model';
import { cellMesh, type Cell, type CellMesh, type Height } from './cell-mesh';
import { attachedSurfaces } from './heights';
import type { SurfaceCache, WallSurface } from './surfaces';

/// Pieces below this are left out.
const LEAST_AREA = 0.01; // mm²
/// How far the straight pieces of a curved wall's sloping top run.
const ARC_PIECE = 250; // mm

/// Writes the body of a shaped wall. False when it is as it should be.
export function writeShapedBody(w: ModelWriter, wall: Wall, outline: Outline, cache: SurfaceCache): boolean {
  const { cells, plain } = wallCells(w, wall, outline, cache);
  if (plain || !cells.length) {
    if (bodyFits(w, wall, outline)) return false;
    writeBody(w, wall, outline);
    return true;
  }
  const { positions, indices } = shapedMesh(wall, cells);
  const key = shapeKey(positions, indices.length);
  const [item] = w.bodyItemsOf(wall.id);
  if (ownSet(w, wall.id, WALL_PSET)?.text('ShapeKey') === key && w.file.type(item ?? 0) !== 'IFCEXTRUDEDAREASOLID') return false;
  const { type, items } = w.bodyItems({ type: 'mesh', positions: positions.flat(), indices });
  dress(w, wall.id, items);
  w.setShape(wall.id, [w.rep('axis', 'Axis', 'Curve2D', [axisCurve(w, wall)]), w.rep('body', 'Body', type, items)]);
  w.upsertPset(wall.id, WALL_PSET, [['ShapeKey', 'IFCIDENTIFIER', key]]);
  return true;
}

/// The mesh in the wall's own axes, leaning where the wall does.
export function shapedMesh(wall: Wall, cells: readonly Cell[]): CellMesh {
  const { positions, indices } = cellMesh(cells);
  const slant = wall.shape?.slant;
  const geom = wallGeom(wall);
  const [tanL, tanR] = slant ? [slant[0], slant[1] ?? slant[0]].map((angle) => Math.tan((angle * Math.PI) / 180)) : [0, 0];
  const feet = new Map<string, number>();
  for (const [x, y, z] of positions) feet.set(`${x} ${y}`, Math.min(z, feet.get(`${x} ${y}`) ?? Infinity));
  const leaning = ([x, y, z]: [number, number, number]): Point => {
    if (!slant) return [x, y];
    const { s, off } = geom.param([x, y]);
    const f = Math.min(1, Math.max(-1, off / (wall.t / 2)));
    const by = ((tanL * (1 + f) + tanR * (1 - f)) / 2) * (z - (feet.get(`${x} ${y}`) ?? 0));
    return geom.arc ? geom.at(s, off + by) : along([x, y], geom.normal(s), by);
  };
  const plan = toLocal(wall, positions.map(leaning));
  return { positions: positions.map(([, , z], i) => [plan[i][0], plan[i][1], z]), indices };
}

/// The pieces of a wall with their heights, and whether these are those of a wall without a shape.
export function wallCells(w: ModelWriter, wall: Wall, outline: Outline, cache: SurfaceCache): { cells: Cell[]; plain: boolean } {
  const { profile, slant } = wall.shape ?? {};
  const [topLine, baseLine] = [profile?.top ?? null, profile?.bottom ?? null];
  const attached = attachedSurfaces(w, wall, cache);
  const geom = wallGeom(wall);
  const rings = outline.bulged ? [flatPoly(outline.bulged)] : (outline.pieces ?? [outline]);
  const pieces = rings.flatMap((ring) => convexPieces(anticlockwise(ring)));

  const leanLine = (topLine && profile?.lean) || null;
  const lines = [topLine, baseLine, leanLine].filter((line) => line !== null);
  let cells = pieces.map((poly): Cell => ({ poly, base: () => 0, top: () => wall.height }));
  if (lines.length) {
    const stations = stationsOf(geom, lines);
    cells = cells.flatMap(({ poly }) => betweenStations(geom, poly, stations).map(({ poly, from, to }): Cell => {
      const height = (line: readonly ProfilePoint[] | null, usual: number): Height => {
        if (!line) return () => usual;
        // level before the first and after the last point
        const [z0, z1] = [profileAt(line, Number.isFinite(from) ? from : to)!, profileAt(line, Number.isFinite(to) ? to : from)!];
        if (!Number.isFinite(from) || !Number.isFinite(to) || z0 === z1) return () => (Number.isFinite(from) ? z0 : z1);
        return (p) => z0 + ((z1 - z0) * (geom.param(p).s - from)) / (to - from);
      };
      const [top, lean] = [height(topLine, wall.height), leanLine && height(leanLine, 0)];
      return { poly, base: height(baseLine, 0), top: lean ? (p) => top(p) + lean(p) * geom.param(p).off : top };
    }));
  }
  let covered = false;
  const attach = (surface: WallSurface | null, apply: (cell: Cell, z: Height) => Cell[]): void => {
    if (!surface) return;
    cells = cells.flatMap((cell) => {
      let rest: (readonly Point[])[] = [cell.poly];
      const under: Cell[] = [];
      for (const { poly, z } of surface.faces) {
        const face = anticlockwise(poly);
        rest = rest.flatMap((part) => {
          const inside = clipConvex(part, face);
          if (Math.abs(polygonArea(inside)) < LEAST_AREA) return [part];
          covered = true;
          under.push(...apply({ ...cell, poly: inside }, z));
          return subtractConvex(part, face).filter((each) => polygonArea(each) > LEAST_AREA);
        });
      }
      return [...under, ...rest.map((poly) => ({ ...cell, poly }))];
    });
  };
  // without a line of its own, the wall goes to the surface, else to the nearer of both
  attach(attached.top, (cell, z) => {
    if (!topLine) return [{ ...cell, top: z }];
    const [lower, higher] = divide(cell.poly, (p) => z(p) - cell.top(p));
    return [...lower.map((poly) => ({ ...cell, poly, top: z })), ...higher.map((poly) => ({ ...cell, poly }))];
  });
  attach(attached.base, (cell, z) => {
    if (!baseLine) return [{ ...cell, base: z }];
    const [lower, higher] = divide(cell.poly, (p) => z(p) - cell.base(p));
    return [...lower.map((poly) => ({ ...cell, poly })), ...higher.map((poly) => ({ ...cell, poly, base: z }))];
  });
  // there is no wall where its top lies below its base
  const standing = cells.flatMap((cell) => divide(cell.poly, (p) => cell.top(p) - cell.base(p))[1].map((poly) => ({ ...cell, poly })));
  return { cells: standing, plain: !covered && !lines.length && !slant };
}

function convexPieces(ring: readonly Point[]): Point[][] {
  if (isConvex(ring)) return [[...ring]];
  const triangles = triangulate(ring);
  return Array.from({ length: triangles.length / 3 }, (_, i) => triangles.slice(3 * i, 3 * i + 3).map((corner) => ring[corner]));
}

function stationsOf({ L, arc }: WallGeom, lines: readonly (readonly ProfilePoint[])[]): number[] {
  const stations = lines.flat().map(([s]) => Math.min(L, Math.max(0, s)));
  const count = arc ? Math.ceil(L / ARC_PIECE) : 0;
  for (let i = 0; i <= count; i++) if (arc) stations.push((L * i) / count);
  return stations.sort((p, q) => p - q).filter((s, i, all) => i === 0 || s - all[i - 1] > 0.1);
}

function betweenStations(geom: WallGeom, poly: readonly Point[], stations: readonly number[]): { poly: Point[]; from: number; to: number }[] {
  const limits = [-Infinity, ...stations, Infinity];
  return limits.slice(1).flatMap((to, i) => {
    const from = limits[i];
    let part = [...poly];
    // what lies beyond a station is to the right of the line across the wall there
    const cut = (s: number, keep: 1 | -1) => (part = Number.isFinite(s) && part.length ? clipHalf(part, geom.at(s), along(geom.at(s), geom.normal(s), 1), keep) : part);
    cut(from, -1);
    cut(to, 1);
    return part.length >= 3 && polygonArea(part) > LEAST_AREA ? [{ poly: part, from, to }] : [];
  });
}

/// A convex polygon where a height difference is negative, and where it is not.
function divide(poly: readonly Point[], difference: Height): [below: Point[][], above: Point[][]] {
  const values = poly.map(difference);
  const side = (keep: 1 | -1): Point[][] => {
    const part = poly.flatMap((p, i): Point[] => {
      const next = (i + 1) % poly.length;
      const [a, b] = [values[i] * keep, values[next] * keep];
      const kept: Point[] = a >= 0 ? [p] : [];
      if (a * b < 0) kept.push(mix(p, poly[next], a / (a - b)));
      return kept;
    });
    const clean = withoutRepeats(part);
    return clean.length >= 3 && polygonArea(clean) > LEAST_AREA ? [clean] : [];
  };
  if (values.every((value) => Math.abs(value) < 1e-6)) return [[], [[...poly]]];
  return [side(-1), side(1)];
}
