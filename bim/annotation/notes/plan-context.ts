/// What references of notes and dimensions are found in: the elements of one storey by their GlobalIds. All of
/// it is read when something asks for it.

import { BoxGrid } from '../../../base/box-grid';
import { add, along, cross, dot, inPolygon, left, meetLines, sub, turned, unit, type Point } from '../../../base/plane';
import type { DisplayUnit } from '../../../shell/units/display';
import { hostsOf, type Host } from '../../floors/hosts';
import { readGrids, toPlan } from '../../model/grids';
import { readLevels, type Level } from '../../model/levels';
import type { ProjectMaterial } from '../../model/project/material';
import { readMaterials } from '../../model/project/materials';
import { readColumns, type Column } from '../../structure/columns';
import { readScreens } from '../../walls/curtain/screens';
import { referencePoint } from '../../walls/dimensions';
import { readOpenings } from '../../walls/openings/opening-records';
import { faceStop, hostOf } from '../../walls/square';
import type { LocationLine, Opening, Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { readWalls } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';

export interface GridLine {
  tag: string;
  a: Point;
  b: Point;
}

/// A duct, a pipe or a piece of equipment, as its tag sees it.
export interface ServiceHere {
  id: number;
  parts: readonly number[]; // what a click may pick in its place
  guid: string;
  of: 'duct' | 'pipe' | 'equipment';
  type: string; // those of one type say the same
  line: readonly Point[]; // in the plan; one point for equipment
  turn: number; // of equipment, degrees
  thick: number; // mm across
  says(what: string, units: DisplayUnit): string;
}
/// Who keeps them tells of those of a storey.
export const servicesOf: ((w: ModelWriter, storey: number) => readonly ServiceHere[])[] = [];

export interface PlanContext {
  storey: number | null;
  readonly wallsHere: readonly Wall[]; // of the storey
  readonly walls: ReadonlyMap<string, Wall>;
  readonly glass: readonly Wall[]; // its curtain walls
  readonly openings: ReadonlyMap<string, Opening>;
  readonly columns: ReadonlyMap<string, Column>;
  readonly services: ReadonlyMap<string, ServiceHere>;
  readonly grids: readonly GridLine[];
  readonly levels: readonly Level[];
  readonly materials: readonly ProjectMaterial[];
  /// A property of an element by its name or by "Set.Property", as text; empty where it has none.
  propOf(id: number, path: string): string;
  /// How high one stands at a point, in the world.
  floorAt(p: Point): number;
}

/// `known` are the records that somebody keeps up to date already.
export function planContext(w: ModelWriter, storey: number, known?: { walls: readonly Wall[]; openings: readonly Opening[] }): PlanContext {
  let wallsHere: readonly Wall[] | null = null;
  let walls: Map<string, Wall> | null = null;
  let glass: Wall[] | null = null;
  let openings: Map<string, Opening> | null = null;
  let columns: Map<string, Column> | null = null;
  let services: Map<string, ServiceHere> | null = null;
  let grids: GridLine[] | null = null;
  let materials: ProjectMaterial[] | null = null;
  let floors: Host[] | null = null;
  return {
    storey,
    get wallsHere() {
      return (wallsHere ??= known ? known.walls.filter((wall) => wall.storey === storey) : readWalls(w, storey));
    },
    get walls() {
      return (walls ??= new Map(this.wallsHere.map((wall) => [wall.guid, wall])));
    },
    get glass() {
      return (glass ??= readScreens(w, storey));
    },
    get openings() {
      const all = () => known?.openings.filter((each) => each.storey === storey) ?? readOpenings(w, storey, this.wallsHere);
      return (openings ??= new Map(all().map((opening) => [opening.guid, opening])));
    },
    get columns() {
      return (columns ??= new Map(readColumns(w, storey).map((column) => [column.guid, column])));
    },
    get services() {
      return (services ??= new Map(servicesOf.flatMap((read) => read(w, storey)).map((service) => [service.guid, service])));
    },
    get grids() {
      return (grids ??= toPlan(w, storey, readGrids(w)).flatMap(({ axes }) => axes.map(({ tag, a, b }) => ({ tag, a, b }))));
    },
    get levels() {
      return readLevels(w);
    },
    get materials() {
      return (materials ??= readMaterials(w));
    },
    propOf(id, path) {
      const parted = path.indexOf('.', 1);
      const value = parted < 0 ? Object.values(w.psetsOf(id)).find(({ props }) => Object.hasOwn(props, path))?.props[path].value : w.readPset(id, path.slice(0, parted))?.[path.slice(parted + 1)];
      return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
    },
    floorAt(p) {
      floors ??= hostsOf(w).filter((host) => host.storey === storey && (host.kind === 'floor' || host.kind === 'drawnfloor'));
      const under = floors.filter(({ outline: { poly, holes } }) => inPolygon(poly, p) && !holes.some((hole) => inPolygon(hole, p)));
      return under.length ? Math.max(...under.map(({ z1 }) => z1)) : (readLevels(w).find(({ id }) => id === storey)?.elevation ?? 0);
    },
  };
}

/// For views without the model.
export const NOTHING: PlanContext = { storey: null, wallsHere: [], walls: new Map(), glass: [], openings: new Map(), columns: new Map(), services: new Map(), grids: [], levels: [], materials: [], propOf: () => '', floorAt: () => 0 };

// Places on elements

// A plan has thousands of references to ends of walls, and each asks what stands there.
const grids = new WeakMap<readonly Wall[], BoxGrid>();

function wallsAt(walls: readonly Wall[], [x, y]: Point, reach: number): Wall[] {
  let grid = grids.get(walls);
  if (!grid) {
    const boxes = walls.flatMap(({ a, b, t }) => [Math.min(a[0], b[0]) - t, Math.min(a[1], b[1]) - t, Math.max(a[0], b[0]) + t, Math.max(a[1], b[1]) + t]);
    grids.set(walls, (grid = new BoxGrid(Float64Array.from(boxes))));
  }
  const found: number[] = [];
  grid.near(x - reach, y - reach, x + reach, y + reach, (i) => found.push(i));
  return found.sort((i, j) => i - j).map((i) => walls[i]);
}

/// A point of a wall's line. At its very ends a face stops where it is seen to stop: at the corner with the wall that it
/// meets, so that a dimension says what can be measured on the building.
export function wallPoint({ wallsHere }: PlanContext, wall: Wall, reference: LocationLine, station: number): Point | null {
  const at = referencePoint({ wall: wall.guid, reference, station }, [wall]);
  if (!at || wall.bulge || (station !== 0 && station !== 1) || (reference !== 'exterior' && reference !== 'interior')) return at;
  const u = unit(sub(wall.b, wall.a))!;
  const end = station ? 'b' : 'a';
  const there = wallsAt(wallsHere, wall[end], wall.t);
  const host = hostOf(there, wall[end], wall.guid);
  const by = host ? hostFace(wall, host, end) : faceStop(there, wall, end, reference === 'exterior' ? 'outside' : 'inside') - (station ? wall.len : 0);
  return Number.isFinite(by) ? along(at, u, by) : at;
}

/// How far beyond a wall's end the face of the wall lies on which it ends.
function hostFace(wall: Wall, host: Wall, end: 'a' | 'b'): number {
  const [u, v] = [unit(sub(wall.b, wall.a)), unit(sub(host.b, host.a))];
  if (!u || !v || Math.abs(cross(u, v)) < 0.2) return 0;
  const from = end === 'a' ? wall.b : wall.a;
  const side = cross(v, sub(from, host.a)) > 0 ? 1 : -1;
  const met = meetLines(wall[end], u, along(host.a, left(v), (side * host.t) / 2), v);
  return met ? dot(sub(met, wall[end]), u) : 0;
}

export function openingPoint({ walls }: PlanContext, opening: Opening, edge: unknown, reference: LocationLine): Point | null {
  const wall = walls.get(opening.wallGuid);
  if (!wall) return null;
  const s = opening.offset + (edge === 'e' ? opening.width : 0);
  return referencePoint({ wall: wall.guid, reference, station: Math.min(1, Math.max(0, s / wallGeom(wall).L)) }, [wall]);
}

/// A column's centre and four points of its outline: the corners, or of a round one those furthest along its axes.
export function columnPoints({ at, angle, shape, width, depth }: Pick<Column, 'at' | 'angle' | 'shape' | 'width' | 'depth'>): Point[] {
  const [x, y] = [width / 2, (depth || width) / 2];
  const around: Point[] = shape === 'round' ? [[x, 0], [0, x], [-x, 0], [0, -x]] : [[-x, -y], [x, -y], [x, y], [-x, y]];
  return [at, ...around.map((p) => add(at, turned(p, (angle * Math.PI) / 180)))];
}
