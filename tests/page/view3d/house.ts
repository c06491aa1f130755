/// Models without a file: a small house to look at, and any number of boxes to measure with. Both come as
/// the pieces that the geometry workers would send, in metres with Y up.

import { type BufferGeometry, BoxGeometry, ExtrudeGeometry, IcosahedronGeometry, Matrix4, Path, Shape } from 'three';
import { BatchBuilder } from '../../../bim/model/batches';
import { KEY_SPAN, type LoadedModel } from '../../../bim/model/types';
import type { Piece, Rgba } from '../../../bim/ifc/meshes';

/**
 * Colours are red, green, blue and opacity, each as a fraction of one. Only the glass is
 * see-through, at 0.35.
 */
const PLASTER: Rgba = [0.9, 0.87, 0.8, 1];
const ROOF: Rgba = [0.62, 0.63, 0.62, 1];
const WOOD: Rgba = [0.78, 0.6, 0.4, 1];
const STONE: Rgba = [0.82, 0.8, 0.76, 1];
const FRAME: Rgba = [0.25, 0.27, 0.3, 1];
const GLASS: Rgba = [0.6, 0.78, 0.82, 0.35];
const LEAF: Rgba = [0.62, 0.72, 0.52, 1];
const SOFA: Rgba = [0.5, 0.58, 0.66, 1];

/**
 * Both maps are keyed by the same element id that a piece carries, and several pieces may share
 * one id. A storey of -1 means that the element stands on none.
 */
export interface Made {
  pieces: Piece[];
  classOf: Map<number, string>;
  storeyOf: Map<number, number>;
}

/**
 * Gathers the elements of one model. An id has to come from element() first, and all pieces of
 * that element have to be added before the next element() call, because add() takes the index from
 * the number of elements so far.
 */
class Maker {
  readonly made: Made = { pieces: [], classOf: new Map(), storeyOf: new Map() };
  id = 100;

  /**
   * The id is raised before it is used, so the first element gets 101. That keeps element ids
   * clear of the storey id 10.
   */
  element(cls: string, storey = 10): number {
    this.made.classOf.set(++this.id, cls);
    this.made.storeyOf.set(this.id, storey);
    return this.id;
  }

  /**
   * Bakes the placement into the geometry that is handed in, normals included, so a caller must
   * not use that geometry again for another place.
   */
  add(id: number, color: Rgba, geometry: BufferGeometry, place = new Matrix4(), pass: 0 | 1 = 0): void {
    geometry.applyMatrix4(place);
    const { position, normal } = geometry.attributes;
    // Extruded shapes and the ball of leaves come without an index: their vertices already stand
    // in triangle order, so counting 0, 1, 2 … gives the same triangles.
    const index = geometry.index?.array ?? Uint32Array.from({ length: position.count }, (_, i) => i);
    // The arrays are copied into the types that a piece needs. The total stays 0 here, since the
    // number of elements is known only when the whole house is made.
    this.made.pieces.push({
      id,
      color,
      pos: new Float32Array(position.array),
      nrm: new Float32Array(normal.array),
      idx: new Uint32Array(index),
      pass,
      index: this.made.classOf.size - 1,
      total: 0,
    });
  }

  /**
   * Takes two opposite corners, the lower one first on each axis, since the differences serve as
   * sizes. BoxGeometry is centred on the origin, so it is moved to the midpoint: a slab from y
   * -0.25 to 0 is 0.25 high and moves to -0.125.
   */
  box(id: number, color: Rgba, x0: number, y0: number, z0: number, x1: number, y1: number, z1: number, pass: 0 | 1 = 0): void {
    const geometry = new BoxGeometry(x1 - x0, y1 - y0, z1 - z0);
    this.add(id, color, geometry, new Matrix4().makeTranslation((x0 + x1) / 2, (y0 + y1) / 2, (z0 + z1) / 2), pass);
  }

  /// A wall along x (or z), from its outline in the wall's own plane, with openings [from, sill, to, head].
  wall(color: Rgba, outline: [number, number][], openings: [number, number, number, number][], thick: number, place: Matrix4): number {
    // The wall's own piece is added before any door or window is registered, which keeps its index
    // right.
    const id = this.element('IfcWall');
    const shape = new Shape();
    outline.forEach(([x, y], i) => (i ? shape.lineTo(x, y) : shape.moveTo(x, y)));
    for (const [x0, y0, x1, y1] of openings) {
      // The hole runs clockwise, against the counterclockwise outlines that house() passes in.
      shape.holes.push(new Path().moveTo(x0, y0).lineTo(x0, y1).lineTo(x1, y1).lineTo(x1, y0).closePath());
    }
    this.add(id, color, new ExtrudeGeometry(shape, { depth: thick, bevelEnabled: false }), place);
    for (const [x0, y0, x1, y1] of openings) {
      // The height of the sill alone decides: an opening that starts at 0 becomes a door, while
      // one that starts at 0.35 is still a window.
      const door = y0 < 0.1;
      const part = this.element(door ? 'IfcDoor' : 'IfcWindow');
      // One bar of the frame, given by two corners in the wall's plane. Its middle lies 0.16
      // behind the outer face, so in a wall 0.3 thick it fills the depth from 0.10 to 0.18.
      const bar = (a: number, b: number, c: number, d: number) => {
        const g = new BoxGeometry(c - a, d - b, 0.08).translate((a + c) / 2, (b + d) / 2, thick - 0.16);
        this.add(part, FRAME, g, place);
      };
      const f = 0.06;
      // The two uprights take the full height and the bars across fit between them, so that no
      // faces overlap. A door gets no bar at the floor.
      bar(x0, y0, x0 + f, y1);
      bar(x1 - f, y0, x1, y1);
      bar(x0 + f, y1 - f, x1 - f, y1);
      if (!door) bar(x0 + f, y0, x1 - f, y0 + f);
      // The pane is smaller by the frame on each side: an opening of 1.5 × 1.4 leaves 1.38 × 1.28.
      const pane = new BoxGeometry(x1 - x0 - 2 * f, y1 - y0 - 2 * f, door ? 0.05 : 0.02);
      this.add(part, door ? WOOD : GLASS, pane.translate((x0 + x1) / 2, (y0 + y1) / 2, thick - 0.16), place);
    }
    return id;
  }
}

/// 9 × 6.3 m, one storey under a gabled roof; the entrance looks south (towards +z).
export function house(): Made {
  const make = new Maker();
  // Width along x, depth along z, height of the walls and their thickness.
  const [w, d, h, t] = [9, 6.3, 2.7, 0.3];
  // The top of the slab lies at y = 0, which is the floor that the walls and furniture stand on.
  // The two slabs outside begin at d + 0.36, one centimetre clear of its edge.
  make.box(make.element('IfcSlab'), STONE, -0.35, -0.25, -0.35, w + 0.35, 0, d + 0.35);
  make.box(make.element('IfcSlab'), STONE, 2.1, -0.25, d + 0.36, 4.4, -0.12, d + 1.4);
  make.box(make.element('IfcSlab'), WOOD, 4.5, -0.25, d + 0.36, 8.6, -0.08, d + 2.4);

  const flat = (length: number): [number, number][] => [[0, 0], [length, 0], [length, h], [0, h]];
  // The end walls start and stop one wall thickness in, so they fit between the long walls instead
  // of running through them. Their sides reach 2.9 and the ridge 5.25.
  const gable: [number, number][] = [[t, 0], [d - t, 0], [d - t, h + 0.2], [d / 2, h + 2.55], [t, h + 0.2]];
  // Each outer wall is placed so that its extrusion runs outwards, because wall() measures the
  // depth of frames from the far face. The back wall is therefore turned by half a turn and starts
  // at x = w, and its openings count from that end.
  make.wall(PLASTER, flat(w), [[0.9, 0.9, 2.4, 2.3], [3.2, 0, 4.15, 2.2], [5, 0.35, 7.7, 2.4]], t, new Matrix4().makeTranslation(0, 0, d - t));
  make.wall(PLASTER, flat(w), [[1.2, 0.9, 2.8, 2.3], [6, 0.9, 7.6, 2.3]], t, new Matrix4().makeRotationY(Math.PI).setPosition(w, 0, t));
  make.wall(PLASTER, gable, [[1.4, 0.9, 2.4, 2.2], [3.9, 0.9, 4.9, 2.2]], t, new Matrix4().makeRotationY(Math.PI / 2).setPosition(w - t, 0, d));
  make.wall(PLASTER, gable, [[2.2, 0.9, 4.1, 2.2]], t, new Matrix4().makeRotationY(-Math.PI / 2).setPosition(t, 0, 0));
  make.box(make.element('IfcWall'), PLASTER, 4.4, 0, t, 4.5, h, d - t);
  make.box(make.element('IfcWall'), PLASTER, t, 0, 3, 4.4, h, 3.1);

  const roof = make.element('IfcRoof', -1);
  const over = 0.7;
  // The same pitch as the gable, 2.35 over 2.85 or about 0.82, so the roof follows the end walls.
  // The 0.02 in top() holds it just above them and keeps the faces from flickering.
  const slope = (2.55 - 0.2) / (d / 2 - t);
  const top = (z: number) => h + 2.55 + 0.02 - Math.abs(z - d / 2) * slope;
  const profile = new Shape();
  // The underside goes from one eave over the ridge to the other, then the upper side comes back
  // 0.26 higher. Here the first number is z, not x.
  const line: [number, number][] = [[-over, top(-over)], [d / 2, top(d / 2)], [d + over, top(d + over)], [d + over, top(d + over) + 0.26], [d / 2, top(d / 2) + 0.26], [-over, top(-over) + 0.26]];
  line.forEach(([z, y], i) => (i ? profile.lineTo(z, y) : profile.moveTo(z, y)));
  // The turn makes the profile's x run along z and its depth run towards -x, so it starts at the
  // far overhang, x = 9.7, and ends at -0.7.
  make.add(roof, ROOF, new ExtrudeGeometry(profile, { depth: w + 2 * over, bevelEnabled: false }), new Matrix4().makeRotationY(-Math.PI / 2).setPosition(w + over, 0, 0));

  const sofa = make.element('IfcFurniture');
  make.box(sofa, SOFA, 5.4, 0, 1, 7.6, 0.42, 1.9);
  make.box(sofa, SOFA, 5.4, 0.42, 0.8, 7.6, 0.85, 1.05);
  const table = make.element('IfcFurniture');
  make.box(table, WOOD, 5.9, 0.4, 2.6, 7.1, 0.45, 3.4);
  for (const [x, z] of [[6, 2.7], [6.95, 2.7], [6, 3.25], [6.95, 3.25]]) make.box(table, WOOD, x, 0, z, x + 0.06, 0.4, z + 0.06);
  const tree = make.element('IfcGeographicElement', -1);
  make.box(tree, WOOD, -2.4, -0.25, 4.4, -2.2, 1.7, 4.6);
  make.add(tree, LEAF, new IcosahedronGeometry(1.25, 3), new Matrix4().makeTranslation(-2.3, 2.6, 4.5));
  // The room is the only piece in pass 1; everything else in the house goes into pass 0.
  make.box(make.element('IfcSpace'), STONE, 4.5, 0, t, w - t, 2.6, d - t, 1);
  // Only now is the number of elements final, so it is written into the pieces afterwards.
  for (const piece of make.made.pieces) piece.total = make.made.classOf.size;
  return make.made;
}

/// Boxes in a block of storeys, some colours, one element each.
export function boxes(count: number): Made {
  const made: Made = { pieces: [], classOf: new Map(), storeyOf: new Map() };
  // The smallest cube that holds them all: 50000 boxes need a side of 37, and the top layers may
  // stay unfilled.
  const side = Math.ceil(Math.cbrt(count));
  const cube = new BoxGeometry(0.7, 0.7, 0.7);
  const colors = [PLASTER, STONE, WOOD, SOFA];
  for (let i = 0; i < count; i++) {
    // Fills x first, then z, then the height. With a side of 10, box 234 stands at x 4, layer 2, z
    // 3.
    const place = [i % side, Math.floor(i / side / side), Math.floor(i / side) % side];
    const pos = new Float32Array(cube.attributes.position.array);
    // Positions lie flat as x, y, z, so k % 3 picks the axis. Boxes of 0.7 on a grid of 1 leave
    // gaps of 0.3.
    for (let k = 0; k < pos.length; k++) pos[k] += place[k % 3];
    made.classOf.set(i + 100, 'IfcBuildingElementProxy');
    // Four layers make a storey: layers 0 to 3 belong to storey 10, layers 4 to 7 to storey 11.
    made.storeyOf.set(i + 100, 10 + Math.floor(place[1] / 4));
    // The colours go round in the order 0, 3, 2, 1. Moving a box leaves its normals as they are,
    // so all pieces share one normal array, and nobody may write to it.
    made.pieces.push({
      id: i + 100,
      color: colors[(i * 7) % 4],
      pos,
      nrm: cube.attributes.normal.array as Float32Array,
      idx: Uint32Array.from(cube.index!.array),
      pass: 0,
      index: i,
      total: count,
    });
  }
  return made;
}

/// The same model many times side by side, on a storey of its own each.
export function repeat(made: Made, times: number, step: [number, number]): Made {
  const all: Made = { pieces: [], classOf: new Map(), storeyOf: new Map() };
  // One more than the highest id, so that the ids of two copies cannot meet. With a highest id of
  // 120, element 101 in copy 2 becomes 101 + 2 × 121 = 343.
  const span = Math.max(...made.classOf.keys()) + 1;
  const row = Math.ceil(Math.sqrt(times));
  for (let copy = 0; copy < times; copy++) {
    // Copies fill a square row by row: with 100 copies and a step of 17 by 16, copy 23 moves by 51
    // in x and 32 in z.
    const by = [(copy % row) * step[0], 0, Math.floor(copy / row) * step[1]];
    for (const [id, cls] of made.classOf) all.classOf.set(id + copy * span, cls);
    // A negative storey is kept as it is; shifted, it would turn into the id of a storey that does
    // not exist.
    for (const [id, storey] of made.storeyOf) all.storeyOf.set(id + copy * span, storey < 0 ? storey : storey + copy * span);
    // Only the positions are new arrays. Normals and indices are shared with the original pieces,
    // as a move does not change them.
    for (const piece of made.pieces) all.pieces.push({ ...piece, id: piece.id + copy * span, pos: piece.pos.map((value, i) => value + by[i % 3]) });
  }
  return all;
}

/**
 * Turns the pieces into what the viewer loads. The number mi sets the range of keys, so models
 * shown together need different ones. Storeys come from the values in storeyOf without the
 * negative ones, all at elevation 0.
 */
export function modelOf({ pieces, classOf, storeyOf }: Made, mi = 0): LoadedModel {
  const builder = new BatchBuilder(mi * KEY_SPAN, storeyOf);
  for (const piece of pieces) builder.add(piece);
  return {
    modelID: mi,
    keyBase: mi * KEY_SPAN,
    storeys: [...new Set(storeyOf.values())].filter((id) => id > 0).map((id) => ({ id, name: `Level ${id}`, elevation: 0 })),
    storeyOf,
    batches: builder.finish(),
    classOf,
    types: [],
  };
}
