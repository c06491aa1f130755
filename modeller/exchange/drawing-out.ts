/// The model as a CAD drawing in three dimensions, in millimetres: each group a block, its faces 3D faces, its tag the layer
/// of the insert.

import { type Color, nearestAci } from '../../formats/dwg/colors';
import { cleanName } from '../../formats/dwg/cad-out';
import { type Block, type DrawingModel, type Entity, type Layer, newModel, type Point3 } from '../../formats/dwg/model';
import { type Def, edgeBetween, faceTris, pointOf } from '../geometry/def';
import { plainPaint } from '../geometry/paint';
import { apply, cross, dot, IDENT, length, type Matrix, mmul, scale, unit, type Vec3 } from '../geometry/vec';
import type { Model } from '../model/model';

const MM = 1000;

export interface InsertAt {
  ins: Vec3; // in the axes that go by `n`
  scale: Vec3;
  rot: number; // radians
  n: Vec3;
}

/// A placement as drawings know it; null for one that shears or flattens, which they don't.
export function insertOf(m: Matrix, k: number): InsertAt | null {
  // The matrix holds its axes in columns: x at 0 to 2, y at 4 to 6, z at 8 to 10, and the move at
  // 12 to 14.
  const axes = [0, 4, 8].map((i): Vec3 => [m[i], m[i + 1], m[i + 2]]);
  const sizes = axes.map(length);
  // An axis with no length would be divided by zero below, and a flat placement has no normal to
  // give.
  if (!sizes.every((size) => size > 1e-12)) return null;
  const [x, y, z] = axes.map((axis, i) => scale(axis, 1 / sizes[i]));
  // The axes have length 1 by now, so their products are the cosines between them; anything but
  // right angles is a shear.
  if ([dot(x, y), dot(y, z), dot(z, x)].some((value) => Math.abs(value) > 1e-9)) return null;
  // A mirrored placement turns its normal round and takes a negative z scale. For a mirror in x, n
  // is [0, 0, -1] and u is [-1, 0, 0], so x lies along u, the rotation is 0 and the scale is 1, 1,
  // -1.
  const mirrored = dot(cross(x, y), z) < 0;
  const n = mirrored ? scale(z, -1) : z;
  const [u, v] = axesFor(n);
  const at = scale([m[12], m[13], m[14]], k);
  // The point is told along u, v and n, not along the axes of the world, and the rotation is the
  // angle from u to the placement's x.
  return { ins: [dot(at, u), dot(at, v), dot(at, n)], scale: [sizes[0], sizes[1], mirrored ? -sizes[2] : sizes[2]], rot: Math.atan2(dot(x, v), dot(x, u)), n };
}

/// The axes that drawings take for a direction (the reference calls it the arbitrary axis algorithm).
function axesFor(n: Vec3): [Vec3, Vec3] {
  // Near the world's z, a cross product with z would have almost no length, so y is taken there.
  // Readers work out the same axes from the normal alone, so the limit of 1/64 must stay as it is.
  const x = unit(cross(Math.abs(n[0]) < 1 / 64 && Math.abs(n[1]) < 1 / 64 ? [0, 1, 0] : [0, 0, 1], n));
  return [x, cross(n, x)];
}

/**
 * Gives the exact colour together with the nearest one of the numbered palette, or undefined where
 * there is no plain colour.
 */
const colourOf = (paint: string | undefined): Color | undefined => {
  const plain = plainPaint(paint);
  const rgb = plain ? Number.parseInt(plain.slice(1), 16) : undefined;
  return rgb === undefined ? undefined : { index: nearestAci(rgb), rgb };
};
/**
 * Index 0 means "by block": unpainted parts of a group take the colour of the insert that places
 * it.
 */
const BY_BLOCK: Color = { index: 0 };

export function modelDrawing(model: Model): DrawingModel {
  const drawing = newModel('AC1024');
  // Layer names, each with whether it is off. It fills up while drawing; layer 0 is there from the
  // start.
  const layers = new Map<string, boolean>([['0', false]]);
  const layerOf = (tag: string | undefined): string => {
    const name = cleanName(tag ?? '') || '0';
    if (!layers.has(name)) layers.set(name, !!model.tags.find((each) => each.name === tag)?.hidden);
    return name;
  };
  const names = new Map<Def, string>();
  const blocks: Block[] = [];
  // The record is counted from the blocks already in the list, so a block must be pushed before
  // the next is made, or two would share a number.
  const block = (name: string, entities: Entity[]): Block => ({ name, handle: '', record: (0xf0 + blocks.length).toString(16).toUpperCase(), base: { x: 0, y: 0, z: 0 }, flags: 0, xrefPath: '', description: '', entities });
  const blockOf = (def: Def): string => {
    const there = names.get(def);
    if (there) return there;
    // Names are compared without regard to case: after "Box", a definition called "box" becomes
    // "box 2".
    const taken = new Set([...names.values()].map((name) => name.toLowerCase()));
    const base = cleanName(def.name) || 'Group';
    let name = base;
    for (let n = 2; taken.has(name.toLowerCase()); n++) name = `${base} ${n}`;
    // The name is set and the block pushed before its contents are drawn, because drawing may come
    // back here for nested groups, which then see the name as taken and get records of their own.
    names.set(def, name);
    const own = block(name, []);
    blocks.push(own);
    draw(def, IDENT, '0', BY_BLOCK, own.entities);
    return name;
  };
  /// Draws a definition into a block, or what a placement shows that no insert can.
  const draw = (def: Def, m: Matrix, layer: string, plain: Color | undefined, into: Entity[]): void => {
    const at = (v: number): Point3 => {
      const [x, y, z] = scale(apply(m, pointOf(def, v)), MM);
      return { x, y, z };
    };
    const common = (color: Color | undefined) => ({ handle: '', layer, ...(color && { color }) });
    // Edges that run round some face, hidden faces included. The faces carry these, so only the
    // others become lines further down.
    const bounded = new Set<number | null>();
    for (const face of def.faces.values()) {
      for (const loop of face.loops) loop.forEach((v, i) => bounded.add(edgeBetween(def, v, loop[(i + 1) % loop.length])));
      if (face.hidden) continue;
      // Only a convex outline of four corners without holes fits one 3D face; the rest goes out in
      // triangles.
      const whole = face.loops.length === 1 && face.loops[0].length === 4 && convex(def, face.loops[0]);
      for (const ring of whole ? [face.loops[0]] : faceTris(def, face)) {
        // The inner sides of triangles have no edge in the definition, so they count as unseen,
        // like soft and hidden ones.
        const seen = (a: number, b: number) => {
          const edge = def.edges.get(edgeBetween(def, a, b) ?? -1);
          return !!edge && !edge.soft && !edge.hidden;
        };
        // a triangle repeats its third corner
        const corners = ring.length === 4 ? ring : [...ring, ring[2]];
        // Bit i hides the side from corner i to the next: with only the side from corner 1 to
        // corner 2 unseen, the value is 2.
        const invisibleEdges = corners.reduce((bits, v, i) => (seen(v, corners[(i + 1) % 4]) ? bits : bits | (1 << i)), 0);
        into.push({ type: '3DFACE', ...common(colourOf(face.color) ?? plain), points: corners.map(at), invisibleEdges });
      }
    }
    for (const [id, { a, b, soft, hidden }] of def.edges) if (!soft && !hidden && !bounded.has(id)) into.push({ type: 'LINE', ...common(plain), start: at(a), end: at(b) });
    for (const inst of def.insts.values()) {
      const own = model.def(inst.def);
      if (!own) continue;
      const placed = mmul(m, inst.m);
      const found = insertOf(placed, MM);
      const color = colourOf(inst.color) ?? plain;
      const on = inst.tag ? layerOf(inst.tag) : layer;
      if (!found) {
        // What no insert can hold is drawn straight into the current block, its points moved by
        // the whole placement, with the layer and colour the insert would have had.
        draw(own, placed, on, color, into);
        continue;
      }
      const [[x, y, z], [sx, sy, sz], [nx, ny, nz]] = [found.ins, found.scale, found.n];
      // A hidden group is still written, but marked invisible. Asking for its block draws the
      // definition the first time and only gives the name after that.
      into.push({ type: 'INSERT', handle: '', layer: on, ...(color && { color }), ...(inst.hidden && { invisible: true }), block: blockOf(own), insert: { x, y, z }, scale: { x: sx, y: sy, z: sz }, rotation: found.rot, extrusion: { x: nx, y: ny, z: nz }, attribs: [] });
    }
  };
  // Model space is pushed first and filled last, since the blocks of groups are added while the
  // root is drawn. The layout below refers to it by its record.
  const space = block('*Model_Space', []);
  blocks.push(space);
  draw(model.root, IDENT, '0', undefined, space.entities);
  drawing.blocks = blocks;
  // Must follow the drawing of the root, which is what collects the layers.
  drawing.tables.layers = [...layers].map(([name, off]): Layer => ({ handle: '', name, flags: 0, color: { index: 7 }, off, frozen: false, frozenInNewViewports: false, locked: false, plot: true, lineweight: -3, linetypeName: 'Continuous' }));
  drawing.tables.styles = [{ handle: '', name: 'Standard', flags: 0, height: 0, widthFactor: 1, oblique: 0, generation: 0, lastHeight: 2.5, font: 'arial.ttf', bigFont: '', shapeFile: false }];
  drawing.layouts = [{ handle: '', name: 'Model', tabOrder: 0, plot: { flags: 1024 }, blockRecord: space.record }];
  drawing.header = { INSUNITS: 4, MEASUREMENT: 1, LUNITS: 2 };
  for (const { entities } of blocks) for (const { type } of entities) drawing.report.counts[type] = (drawing.report.counts[type] ?? 0) + 1;
  return drawing;
}

/// Whether four corners go round one way, so that a face of a drawing can take them all.
function convex(def: Def, loop: readonly number[]): boolean {
  // The normal of the turn at each corner. If one points against the first, the outline has a dent
  // or crosses itself; a straight corner gives 0 and fails as well, so such a face goes out in
  // triangles.
  const turns = loop.map((v, i) => {
    const [a, b, c] = [v, loop[(i + 1) % 4], loop[(i + 2) % 4]].map((each) => pointOf(def, each));
    return cross([b[0] - a[0], b[1] - a[1], b[2] - a[2]], [c[0] - b[0], c[1] - b[1], c[2] - b[2]]);
  });
  return turns.every((turn) => dot(turn, turns[0]) > 0);
}
