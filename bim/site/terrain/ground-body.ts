/// Bodies of ground in the file. A small one is one closed set of triangles. The ground of a large site is laid in tiles
/// with a rim round them, which close together: after a change only the tiles are written that it touched.

import { borderOf, undersideOf, type Edge, type Surface } from '../../../engines/terrain';
import { apply, I4, invert, type Matrix } from '../../ifc/geometry/math';
import type { StepValue } from '../../ifc/types';
import { ownSet } from '../../write/own-sets';
import { perFile } from '../../write/readings';
import { scaleT, type ModelWriter } from '../../write/writer';
import { siteOf, TERRAIN_PSET } from './marked';

const GRASS = [0.7, 0.75, 0.58] as const;
const GRASS_STYLE = 'Grass (Orvane)';
const EARTH = [0.62, 0.53, 0.43] as const;
const WHOLE = 4000; // triangles up to which the ground is in one piece
const TILE = 2000; // triangles of a tile, about

/// From the world into the site's axes, in millimetres.
export function siteMap(w: ModelWriter): Matrix {
  const site = siteOf(w);
  const place = site === null ? undefined : w.read.r(site, 'ObjectPlacement');
  return (place === undefined ? null : invert(scaleT(w.read.placement(place), w.unitMm))) ?? I4;
}

/// Writes triangles as they stand, corners from 0. Such lists are long, and go into the file as they are.
export function faceSet(w: ModelWriter, points: StepValue[], faces: readonly (readonly number[])[], closed: boolean): number {
  const line = (type: string, values: Record<string, StepValue>) => w.add(type, w.file.schema.entity(type)!.attrs.map(({ name }) => values[name] ?? null));
  const ref = line('IFCCARTESIANPOINTLIST3D', { CoordList: points });
  return line('IFCTRIANGULATEDFACESET', { Coordinates: { ref }, Closed: { enum: closed ? 'T' : 'F' }, CoordIndex: faces.map(([a, b, c]) => [a + 1, b + 1, c + 1]) });
}

const cornerOf = (w: ModelWriter) => {
  const toSite = siteMap(w);
  return (x: number, y: number, z: number): number[] => apply(toSite, x, y, z).map((mm) => w.round(w.u(mm), 3));
};

/// A surface as a body with an underside: at one height, or everywhere as far below as it is thick.
export function closedBody(w: ModelWriter, surface: Surface, base: number, lift = 0, thickness?: number): number {
  const { pos, idx } = surface.toMesh();
  const count = pos.length / 3;
  const corner = cornerOf(w);
  const top: number[][] = [];
  const bottom: number[][] = [];
  for (let i = 0; i < pos.length; i += 3) {
    const z = pos[i + 2] + lift;
    top.push(corner(pos[i], pos[i + 1], z));
    bottom.push(corner(pos[i], pos[i + 1], thickness === undefined ? base : z - thickness));
  }
  const open = new Map<number, Edge>();
  const faces: number[][] = []; // the upper ones first
  const under: number[][] = [];
  for (let i = 0; i < idx.length; i += 3) {
    const [a, b, c] = [idx[i], idx[i + 1], idx[i + 2]];
    faces.push([a, b, c]);
    under.push([a + count, c + count, b + count]);
    for (const [p, q] of [[a, b], [b, c], [c, a]] as const) if (!open.delete(q * count + p)) open.set(p * count + q, [p, q]);
  }
  for (const face of under) faces.push(face);
  for (const [a, b] of open.values()) faces.push([b, a, a + count], [b, a + count, b + count]);
  return faceSet(w, [...top, ...bottom], faces, true);
}

/// Gives an element a triangulated body, in its colour when it has none yet.
export function setGroundBody(w: ModelWriter, id: number, body: number, name: string, colour: readonly number[]): void {
  w.setShape(id, [w.rep('body', 'Body', 'Tessellation', [body])]);
  if (!w.styledOf(body).length) w.styleItem(body, w.surfaceStyle(`${name} (Orvane)`, colour));
}

/// Grass above, earth at the sides, unless a person gave the ground another look.
function showEarth(w: ModelWriter, body: number, upper: number): void {
  const styles = w.styledOf(body).flatMap((styled) => w.read.refs(w.read.a(styled, 'Styles')));
  if (!styles.some((style) => w.read.str(w.read.a(style, 'Name')) === GRASS_STYLE)) return;
  const faces = w.read.a(body, 'CoordIndex');
  const Colours = w.H(w.makeNamed('IFCCOLOURRGBLIST', { ColourList: [[...GRASS], [...EARTH]] }));
  w.makeNamed('IFCINDEXEDCOLOURMAP', { MappedTo: w.H(body), Colours, ColourIndex: Array.from({ length: Array.isArray(faces) ? faces.length : 0 }, (_, i) => (i < upper ? 1 : 2)) });
}

export interface GroundDepth {
  base: number; // height of the underside
  thickness?: number; // instead, below every point
}

// ---- tiles

interface Grid {
  x: number; // mm in the world
  y: number;
  size: number;
  wide: number; // tiles in a row
}

/// How the ground's body was laid last.
interface Laid extends GroundDepth {
  surface: Surface;
  grid: Grid;
  items: number[]; // the rim, then the tiles
  tiles: number[]; // the number of each tile in the grid
  border: Edge[];
  rim: Set<number>; // its vertices
}

/// By the lines that a body consists of, as each is written once. Undoing brings back older ones.
const bodies = perFile(() => [] as Laid[]);
const KEPT = 3;

const same = (a: readonly number[], b: readonly number[]) => a.length === b.length && a.every((each, i) => each === b[i]);

/// Lays the finished ground; `before` is the one that the file has, where anybody knows it.
export function layGround(w: ModelWriter, id: number, surface: Surface, depth: GroundDepth, before: Surface | null): void {
  if (surface.nT <= WHOLE) {
    const body = closedBody(w, surface, depth.base, 0, depth.thickness);
    setGroundBody(w, id, body, 'Grass', GRASS);
    showEarth(w, body, surface.nT);
    return;
  }
  const items = w.bodyItemsOf(id);
  const known = bodies(w.file).find((each) => same(each.items, items)) ?? (before && recalled(w, id, items, before, depth));
  const unlike = known && known.thickness === depth.thickness ? surface.unlike(known.surface) : null;
  const laid = known && unlike && unlike.size < surface.nT / 4 ? patched(w, id, known, surface, depth, unlike) : laidWhole(w, id, surface, depth);
  const all = bodies(w.file);
  all.unshift(laid);
  all.length = Math.min(all.length, KEPT);
}

const gridOver = (surface: Surface): Grid => {
  const { minX, minY, maxX, maxY } = surface.stats().bounds;
  const size = Math.ceil(Math.sqrt(((maxX - minX) * (maxY - minY) * TILE) / surface.nT)) || 1;
  return { x: Math.floor(minX), y: Math.floor(minY), size, wide: Math.floor((maxX - minX) / size) + 2 };
};

function tileOf({ x, y, size, wide }: Grid, { X, Y, tris, ox, oy }: Surface, t: number): number {
  const [a, b, c] = [tris[3 * t], tris[3 * t + 1], tris[3 * t + 2]];
  return Math.floor(((Y[a] + Y[b] + Y[c]) / 3 + oy - y) / size) * wide + Math.floor(((X[a] + X[b] + X[c]) / 3 + ox - x) / size);
}

/// One tile's triangles, with their underside where the ground is of one thickness.
function writeTile(w: ModelWriter, surface: Surface, triangles: readonly number[], { thickness }: GroundDepth): number {
  const corner = cornerOf(w);
  const local = new Map<number, number>();
  const points: number[][] = [];
  const faces = triangles.map((t) =>
    [0, 1, 2].map((i) => {
      const v = surface.tris[3 * t + i];
      let at = local.get(v);
      if (at === undefined) {
        local.set(v, (at = points.length));
        points.push(corner(...surface.corner(v)));
      }
      return at;
    }),
  );
  if (thickness === undefined) return faceSet(w, points, faces, false);
  const count = points.length;
  for (const v of local.keys()) {
    const [x, y, z] = surface.corner(v);
    points.push(corner(x, y, z - thickness));
  }
  return faceSet(w, points, [...faces, ...faces.map(([a, b, c]) => [a + count, c + count, b + count])], false);
}

/// The sides of the ground, and its underside where that is flat.
function writeRim(w: ModelWriter, surface: Surface, border: readonly Edge[], { base, thickness }: GroundDepth): number {
  const corner = cornerOf(w);
  const numbers = [...new Set(border.flat())];
  const local = new Map(numbers.map((v, i) => [v, i]));
  const count = numbers.length;
  const points = [0, 1].flatMap((below) =>
    numbers.map((v) => {
      const [x, y, z] = surface.corner(v);
      return corner(x, y, !below ? z : thickness === undefined ? base : z - thickness);
    }),
  );
  const sides = border.flatMap(([from, to]) => {
    const [a, b] = [local.get(from)!, local.get(to)!];
    return [[b, a, a + count], [b, a + count, b + count]];
  });
  const under = thickness === undefined ? undersideOf(surface, border).map((face) => face.map((v) => local.get(v)! + count)) : [];
  return faceSet(w, points, [...sides, ...under], false);
}

const TILES = 'Tiles'; // the grid, then the number of each tile in it
const noteTiles = (w: ModelWriter, id: number, { x, y, size, wide }: Grid, tiles: readonly number[]) => w.upsertPset(id, TERRAIN_PSET, [[TILES, 'IFCTEXT', [x, y, size, wide, ...tiles].join(' ')]]);

function laidWhole(w: ModelWriter, id: number, surface: Surface, depth: GroundDepth): Laid {
  const grid = gridOver(surface);
  const byTile = new Map<number, number[]>();
  for (let t = 0; t < surface.nT; t++) {
    const tile = tileOf(grid, surface, t);
    const own = byTile.get(tile);
    if (own) own.push(t);
    else byTile.set(tile, [t]);
  }
  const border = borderOf(surface);
  const items = [writeRim(w, surface, border, depth), ...[...byTile.values()].map((triangles) => writeTile(w, surface, triangles, depth))];
  w.setShape(id, [w.rep('body', 'Body', 'Tessellation', items)]);
  const [rim, ...tops] = items;
  if (!w.styledOf(rim).length) w.styleItem(rim, w.surfaceStyle('Earth (Orvane)', EARTH));
  for (const item of tops) if (!w.styledOf(item).length) w.styleItem(item, w.surfaceStyle(GRASS_STYLE, GRASS));
  const tiles = [...byTile.keys()];
  noteTiles(w, id, grid, tiles);
  return { ...depth, surface, grid, items, tiles, border, rim: new Set(border.flat()) };
}

/// The body as an earlier session left it.
function recalled(w: ModelWriter, id: number, items: number[], surface: Surface, depth: GroundDepth): Laid | null {
  const [x, y, size, wide, ...tiles] = (ownSet(w, id, TERRAIN_PSET)?.text(TILES) ?? '').split(' ').map(Number);
  if (!(size > 0) || tiles.length + 1 !== items.length) return null;
  const border = borderOf(surface);
  return { base: NaN, thickness: depth.thickness, surface, grid: { x, y, size, wide }, items, tiles, border, rim: new Set(border.flat()) };
}

/// Writes the tiles anew that have other triangles now, and the rim where the change reaches it.
function patched(w: ModelWriter, id: number, known: Laid, surface: Surface, depth: GroundDepth, unlike: ReadonlySet<number>): Laid {
  const { grid } = known;
  const touched = new Set<number>();
  let atRim = known.base !== depth.base && depth.thickness === undefined;
  for (const t of unlike) {
    for (const each of [known.surface, surface]) {
      if (t >= each.nT) continue;
      touched.add(tileOf(grid, each, t));
      atRim ||= [0, 1, 2].some((i) => known.rim.has(each.tris[3 * t + i]));
    }
  }
  const border = atRim ? borderOf(surface) : known.border;
  const items = [...known.items];
  const tiles = [...known.tiles];
  const gone: number[] = [];
  const put = (at: number, item: number | null) => {
    const old = items[at];
    if (item !== null) {
      const like = old ?? items[1];
      for (const style of w.styledOf(like).flatMap((styled) => w.read.refs(w.read.a(styled, 'Styles')))) w.styleItem(item, style);
      items[at] = item;
    }
    if (old !== undefined) gone.push(old);
  };
  const empty: number[] = [];
  for (const tile of touched) {
    const [i, j] = [tile % grid.wide, Math.floor(tile / grid.wide)];
    const [x, y] = [grid.x + i * grid.size, grid.y + j * grid.size];
    const triangles = surface.trianglesIn(x, y, x + grid.size, y + grid.size).filter((t) => tileOf(grid, surface, t) === tile);
    let at = tiles.indexOf(tile);
    if (at < 0 && triangles.length) at = tiles.push(tile) - 1;
    if (at < 0) continue;
    put(at + 1, triangles.length ? writeTile(w, surface, triangles, depth) : null);
    if (!triangles.length) empty.push(at);
  }
  if (atRim) put(0, writeRim(w, surface, border, depth));
  for (const at of empty.sort((a, b) => b - a)) {
    tiles.splice(at, 1);
    items.splice(at + 1, 1);
  }
  const [rep] = w.index.users(known.items[0]).filter((user) => w.file.type(user) === 'IFCSHAPEREPRESENTATION');
  const place = w.file.schema.entity('IFCSHAPEREPRESENTATION')!.index.Items;
  w.rewrite(rep, w.file.params(rep)!.with(place, items.map((ref) => ({ ref }))));
  for (const item of gone) w.dropTree(item);
  if (!same(tiles, known.tiles)) noteTiles(w, id, grid, tiles);
  return { ...depth, surface, grid, items, tiles, border, rim: atRim ? new Set(border.flat()) : known.rim };
}
