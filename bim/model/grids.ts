/// The model's grids. The application keeps one of its own, whose lines stand in the world's plan and so serve
/// every storey; grids of other programs are read, at the place that their own placement gives, and left alone.

import { distance, sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { apply, invert, type Matrix } from '../ifc/geometry/math';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { readLevels } from './levels';
import { choice, fieldRows, flag, label, ownSet, readFields } from '../write/own-sets';
import { t } from '../../shell/texts/i18n';
import { familyFor, freeTag, type GridAxis } from './grid-lines';

export const BUBBLES = ['both', 'start', 'end', 'none'] as const;
export type Bubbles = (typeof BUBBLES)[number];

export interface PlacedAxis extends GridAxis {
  id: number; // of its IfcGridAxis
}

export interface Grid {
  id: number;
  own: boolean;
  axes: PlacedAxis[];
  bubbles: Bubbles; // beyond which ends the plan shows them
  dims: boolean;
}

const GRID_PSET = 'Orvane_Grid';
const FIELDS = {
  bubbles: choice('Bubbles', ...BUBBLES),
  dims: flag('Dimensions'),
  /// A letter for each axis, in the order of the lists: IFC wants axes in both directions, also of a grid that
  /// has only one family.
  families: label('Families'),
};
const LISTS = ['UAxes', 'VAxes', 'WAxes'] as const;
const SHORTEST = 10; // mm

/// The points of an axis curve in mm: those of a polyline, or the ends of another straight curve.
export function curvePoints(w: ModelWriter, curve: number): number[][] | null {
  const points = w.read.curve(curve);
  if (points.length < 2 || (w.file.type(curve) !== 'IFCPOLYLINE' && points.length > 2)) return null;
  return points.map((point) => point.map((value) => value * w.unitMm));
}

export function readGrids(w: ModelWriter): Grid[] {
  return w.index.ofType('IFCGRID').map((id) => {
    const set = ownSet(w, id, GRID_PSET);
    const { bubbles, dims, families } = set ? readFields(set, FIELDS) : { bubbles: 'both' as const, dims: false, families: '' };
    // other programs measure their axes from the grid's placement
    const place = set ? null : w.read.placement(w.read.r(id, 'ObjectPlacement'));
    const axes = LISTS.flatMap((list) => w.read.refs(w.read.a(id, list)).map((axis) => ({ axis, list })));
    return {
      id,
      own: set !== null,
      bubbles,
      dims,
      axes: axes.flatMap(({ axis, list }, i): PlacedAxis[] => {
        const points = curvePoints(w, w.read.r(axis, 'AxisCurve') ?? 0);
        if (!points) return [];
        const [a, b] = [points[0], points[points.length - 1]].map((p) => inWorld(p, place, w.unitMm));
        const forwards = w.read.bool(w.read.a(axis, 'SameSense'), true);
        const fam = families[i] === 'u' || families[i] === 'v' ? families[i] : list === 'VAxes' ? 'v' : 'u';
        const tag = w.read.str(w.read.a(axis, 'AxisTag')) ?? '';
        return [{ id: axis, tag, fam, a: forwards ? a : b, b: forwards ? b : a }];
      }),
    };
  });
}

function inWorld([x, y, z = 0]: number[], place: Matrix | null, unitMm: number): Point {
  if (!place) return [x, y];
  const [wx, wy] = apply(place, x / unitMm, y / unitMm, z / unitMm);
  return [wx * unitMm, wy * unitMm];
}

const ownGrid = (w: ModelWriter): Grid | null => readGrids(w).find(({ own }) => own) ?? null;

/// The same grids with their lines in a storey's plan.
export function toPlan(w: ModelWriter, storey: number, grids: readonly Grid[]): Grid[] {
  const map = mapThrough(invert(w.storeyWorld(storey)));
  return grids.map((grid) => ({ ...grid, axes: grid.axes.map((axis) => ({ ...axis, a: map(axis.a), b: map(axis.b) })) }));
}

const mapThrough = (matrix: Matrix | undefined) => ([x, y]: Point): Point => (matrix ? (apply(matrix, x, y, 0).slice(0, 2) as Point) : [x, y]);

/// From a storey's plan to the world's; a storey that is not in the model changes nothing.
function toWorld(w: ModelWriter, storey: string | number | null | undefined): (p: Point) => Point {
  const id = typeof storey === 'string' ? w.byGuid(storey) : storey;
  return mapThrough(id === null || id === undefined ? undefined : w.storeyWorld(id));
}

// Writing

type NewAxis = Pick<GridAxis, 'a' | 'b' | 'tag' | 'fam'> & { id?: number };

/// Lines of other programs' grids are left alone.
export const isOwnAxis = (w: ModelWriter, id: number): boolean => !!ownGrid(w)?.axes.some((axis) => axis.id === id);

/// Writes the own grid with these axes and gives its id. Axes that stay keep their lines, since placements of
/// other programs may hang on them.
export function writeGrid(w: ModelWriter, grid: Grid | null, axes: readonly NewAxis[], bubbles: Bubbles = grid?.bubbles ?? 'both', dims = grid?.dims ?? false): number {
  const lines = axes.map((axis) => writeAxis(w, grid?.axes.find(({ id }) => id === axis.id), axis));
  const u = lines.filter((_, i) => axes[i].fam === 'u');
  const v = lines.filter((_, i) => axes[i].fam === 'v');
  let families = 'u'.repeat(u.length) + 'v'.repeat(v.length);
  // IFC asks for an axis in both lists
  if (!v.length && u.length > 1) v.push(u.pop()!);
  if (!u.length && v.length > 1) u.push(v.shift()!);
  const lists = { UAxes: u.map((id) => w.H(id)), VAxes: v.map((id) => w.H(id)), WAxes: null };
  let id = grid?.id;
  if (id === undefined) {
    const guid = w.gid();
    const placement = w.placeAt(null, 0, 0, 0);
    id = w.makeNamed('IFCGRID', { GlobalId: guid, OwnerHistory: w.ownerHistory(), Name: w.L(t('model.grid')), ObjectPlacement: w.H(placement), ...lists });
    w.noteGuid(guid, id);
    const [lowest] = readLevels(w);
    if (lowest) w.contain(id, lowest.id);
  } else w.write({ ...w.touch(id), ...lists });
  const kept = new Set(lines);
  for (const axis of grid?.axes ?? []) if (!kept.has(axis.id)) w.dropTree(axis.id);

  const curves = lines.map((line) => w.H(w.read.r(line, 'AxisCurve')!));
  w.setShape(id, [w.rep('foot', 'FootPrint', 'GeometricCurveSet', [w.make('IFCGEOMETRICCURVESET', curves)])]);
  w.upsertPset(id, GRID_PSET, fieldRows(w, FIELDS, { bubbles, dims, families }));
  return id;
}

function writeAxis(w: ModelWriter, old: PlacedAxis | undefined, { tag, a, b }: NewAxis): number {
  if (!old) return w.make('IFCGRIDAXIS', w.L(tag), w.H(w.polyline2([a, b])), true);
  const moved = Math.max(distance(old.a, a), distance(old.b, b)) > 1e-6;
  if (moved || old.tag !== tag) {
    const curve = w.read.r(old.id, 'AxisCurve');
    w.write({ ...w.touch(old.id), AxisTag: w.L(tag), ...(moved ? { AxisCurve: w.H(w.polyline2([a, b])), SameSense: true } : {}) });
    if (moved && curve !== undefined) w.dropTree(curve);
  }
  return old.id;
}

// Changes

/// What holds elements to grid lines puts itself here: it is told inside the run after lines moved or went.
export const gridFollowers: {
  moved?: (w: ModelWriter, oldTag: string, newTag: string) => void;
  removed?: (w: ModelWriter, tags: readonly string[]) => void;
} = {};

export interface NewGridLine {
  a: Point;
  b: Point;
  tag?: string;
  fam?: 'u' | 'v';
}

const result = (id: number) => ({ id, ids: [id] });
const isShort = ({ a, b }: Pick<GridAxis, 'a' | 'b'>) => !(distance(a, b) >= SHORTEST);

/// A free tag where the wanted one is empty or taken.
const tagFor = (axes: readonly GridAxis[], wanted: string | undefined, fam: 'u' | 'v') => {
  const tag = wanted?.trim() ?? '';
  return !tag || axes.some((axis) => axis.tag === tag) ? freeTag(axes, fam) : tag;
};

/// Adds lines to the own grid. The points are in a storey's plan, or in the world's without one.
export const placeGrid = ({ storey, axes }: { storey?: string | null; axes: readonly NewGridLine[] }) =>
  op((w) => {
    const grid = ownGrid(w);
    const map = toWorld(w, storey);
    const all: NewAxis[] = [...(grid?.axes ?? [])];
    for (const line of axes) {
      const [a, b] = [map(line.a), map(line.b)];
      const fam = line.fam ?? familyFor(all, a, b);
      if (isShort({ a, b })) refuse('model.err.grid.short');
      all.push({ a, b, fam, tag: tagFor(all, line.tag, fam) });
    }
    return result(writeGrid(w, grid, all));
  });

/// Replaces some lines by others inside a run, and gives the tags made. Lines that are too short are left out.
export function mergeGridAxesIn(w: ModelWriter, storey: number, { remove = [], add = [] }: { remove?: readonly string[]; add?: readonly NewGridLine[] }): string[] {
  const grid = ownGrid(w);
  const all: NewAxis[] = (grid?.axes ?? []).filter(({ tag }) => !remove.includes(tag));
  const map = toWorld(w, storey);
  const made: string[] = [];
  for (const line of add) {
    const fam = line.fam ?? 'u';
    const axis = { a: map(line.a), b: map(line.b), fam, tag: tagFor(all, line.tag, fam) };
    if (isShort(axis)) continue;
    all.push(axis);
    made.push(axis.tag);
  }
  if (all.length) writeGrid(w, grid, all);
  else if (grid) dropGrid(w, grid);
  return made;
}

export interface GridAxisChange {
  tag?: string;
  a?: Point;
  b?: Point;
  storey?: string; // whose plan the ends are in
}

export function changeGridAxisIn(w: ModelWriter, tag: string, change: GridAxisChange): { id: number; ids: number[] } {
  const grid = ownGrid(w) ?? refuse('model.err.grid.none');
  const old = grid.axes.find((axis) => axis.tag === tag) ?? refuse('model.err.grid.none');
  const named = change.tag === undefined ? tag : change.tag.trim();
  if (!named || grid.axes.some((axis) => axis !== old && axis.tag === named)) refuse('model.err.grid.tag');
  const map = toWorld(w, change.storey);
  const axis = { ...old, tag: named, a: change.a ? map(change.a) : old.a, b: change.b ? map(change.b) : old.b };
  if (isShort(axis)) refuse('model.err.grid.short');
  const id = writeGrid(w, grid, grid.axes.map((each) => (each === old ? axis : each)));
  gridFollowers.moved?.(w, tag, named);
  return result(id);
}

export const changeGridAxis = (tag: string, change: GridAxisChange) => op((w) => changeGridAxisIn(w, tag, change));

/// Shifts lines, or adds shifted copies of them.
export const moveGridAxes = (moves: readonly { tag: string; d: Point }[], { storey, copy = false }: { storey?: string | null; copy?: boolean } = {}) =>
  op((w) => {
    const grid = ownGrid(w) ?? refuse('model.err.grid.none');
    const map = toWorld(w, storey);
    const axes: NewAxis[] = [...grid.axes];
    for (const { tag, d } of moves) {
      const at = axes.findIndex((axis) => axis.tag === tag);
      if (at < 0) refuse('model.err.grid.none');
      const by = sub(map(d), map([0, 0]));
      const { id, ...axis } = axes[at];
      const shifted = { ...axis, a: [axis.a[0] + by[0], axis.a[1] + by[1]] as Point, b: [axis.b[0] + by[0], axis.b[1] + by[1]] as Point };
      if (copy) axes.push({ ...shifted, tag: freeTag(axes, axis.fam) });
      else axes[at] = { ...shifted, id };
    }
    const made = writeGrid(w, grid, axes);
    if (!copy) for (const { tag } of moves) gridFollowers.moved?.(w, tag, tag);
    return result(made);
  });

/// Removes lines, and the grid with its last one.
export const removeGridAxes = (tags: readonly string[]) =>
  op((w) => {
    const grid = ownGrid(w) ?? refuse('model.err.grid.none');
    gridFollowers.removed?.(w, tags);
    const left = grid.axes.filter(({ tag }) => !tags.includes(tag));
    if (left.length) return result(writeGrid(w, grid, left));
    dropGrid(w, grid);
    return { id: null, ids: [] };
  });

function dropGrid(w: ModelWriter, grid: Grid): void {
  w.dropProduct([grid.id]);
  for (const { id } of grid.axes) if (w.file.has(id)) w.dropTree(id);
}

export const changeGrid = ({ bubbles, dims }: { bubbles?: string; dims?: boolean }) =>
  op((w) => {
    const grid = ownGrid(w) ?? refuse('model.err.grid.none');
    const shown = BUBBLES.find((each) => each === bubbles) ?? grid.bubbles;
    w.upsertPset(grid.id, GRID_PSET, fieldRows(w, FIELDS, { bubbles: shown, dims: dims ?? grid.dims }));
    return result(grid.id);
  });
