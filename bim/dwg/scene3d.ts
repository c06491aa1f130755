/// Turns a drawing model into a 3D scene: lines, faces and texts where they stand in space, with everything that
/// has a thickness drawn out. Block references are resolved; coordinates are in drawing units.

import { ShapeUtils, Vector2 } from 'three';
import type { Attrib, AttDef, Entity, MTextFields, MultiLeader, SplineFields, TextFields } from '../../formats/dwg/entities';
import type { Block, DrawingModel, Point3 } from '../../formats/dwg/model';
import { arcPoints, bulgePoints, bulgePolyline, ellipsePoints, evenWidth, sidesOf, splineCurve } from '../../shell/drawing/curves';
import { hatchRings, patternLines } from '../../shell/drawing/hatching';
import { blockOf, copies, type ModelParts, modelParts, ocsAxes, shownAs } from '../../shell/drawing/model-parts';
import { faceEdges } from '../../shell/drawing/rules';
import { frameRound, mtextLines, plainText, wrap } from '../../shell/drawing/writing';

/// An affine transform, row by row: three entries for rotation and scale, then the translation.
export type Matrix3 = readonly number[];

const IDENTITY: Matrix3 = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0];
/**
 * Each point costs three, so this is room for four million points. It is checked before an entity
 * starts, not within it, so the last one may run over.
 */
const MOST = 12_000_000; // coordinates
const DEEPEST = 32; // blocks inside blocks

/// Applies `b` first.
export function mul3(a: Matrix3, b: Matrix3): Matrix3 {
  const out: number[] = [];
  // Both matrices are taken to have a fourth row of 0, 0, 0, 1, which is why only the last column
  // adds `a`'s own translation. With `a` moving x by 5 and `b` doubling it, x becomes 2x + 5.
  for (let r = 0; r < 12; r += 4) for (let c = 0; c < 4; c++) out.push(a[r] * b[c] + a[r + 1] * b[4 + c] + a[r + 2] * b[8 + c] + (c === 3 ? a[r + 3] : 0));
  return out;
}

/// From the plane system of an extrusion direction to the world.
export function ocsMatrix(extrusion: Point3 = { x: 0, y: 0, z: 1 }): Matrix3 {
  const axes = ocsAxes(extrusion);
  // An extrusion without usable axes is treated like the plain upward one: the coordinates stay as
  // they are.
  if (!axes || (!axes.n.x && !axes.n.y && axes.n.z === 1)) return IDENTITY;
  const { x, y, n } = axes;
  // The axes stand in the columns, so a point (1, 0, 0) of the plane lands on the plane's x axis
  // in the world.
  return [x.x, y.x, n.x, 0, x.y, y.y, n.y, 0, x.z, y.z, n.z, 0];
}

export interface Scene3d {
  lines: Map<string, Shapes>; // ends of segments: x0, y0, z0, x1, y1, z1 …
  faces: Map<string, Shapes>; // corners of triangles
  texts: TextLine[];
  entities: readonly Entity[]; // of the model space: what runs and texts count in
}

/// What has one colour and one layer.
export interface Shapes extends Paint {
  points: number[];
  /**
   * Kept in rising order of `from`, which counts points and not numbers: a run that starts at 4
   * has its first x at `points[12]`.
   */
  runs: Run[];
}

/// The points from one place on belong to one entity, up to the next run.
export type Run = readonly [from: number, entity: number];

/// One line of a text where it stands in space.
export interface TextLine {
  s: string;
  at: Point3; // start of its baseline, before it is aligned
  u: Point3; // a step of one text height along the baseline, with the width factor
  v: Point3; // and one upwards
  ha: number; // 0 left, 1 centre, 2 right
  va: number; // 0 baseline, 1 bottom, 2 middle, 3 top
  paint: Paint;
  entity: number;
}

export interface Paint {
  layer: string;
  color: string;
}

/**
 * `current` has to be set before each entity of the model space, since everything drawn below it,
 * through blocks at any depth, is booked under that index. The null says that there is no
 * reference to inherit a colour or layer from.
 */
export function compileScene(model: DrawingModel): Scene3d {
  const parts = modelParts(model);
  const compiler = new SceneCompiler(parts, model);
  compiler.scene.entities.forEach((entity, i) => {
    compiler.current = i;
    compiler.entity(entity, IDENTITY, null);
  });
  return compiler.scene;
}

/// A spline's points: straight through its fit points, else the curve of its control points.
export function spline3(spline: Partial<SplineFields> & { fitPoints?: Point3[]; controlPoints?: Point3[] }): Point3[] {
  // Takes the fields under either pair of names. A single fit point makes no line, so the control
  // points are used then.
  const [fit, control] = [spline.fit ?? spline.fitPoints ?? [], spline.control ?? spline.controlPoints ?? []];
  return fit.length > 1 ? fit : splineCurve({ ...spline, fit: [], control });
}

type Points = readonly Point3[];

class SceneCompiler {
  readonly scene: Scene3d;
  current = 0; // the entity of the model space that is drawn, with all that is in it
  /**
   * The blocks being drawn right now, outermost first. It stops a block from drawing itself again,
   * and an empty path means that an entity stands directly in the model space.
   */
  private readonly path: Block[] = [];
  private left = MOST;

  constructor(
    private readonly parts: ModelParts,
    private readonly model: DrawingModel,
  ) {
    this.scene = { lines: new Map(), faces: new Map(), texts: [], entities: parts.space?.entities ?? [] };
  }

  /**
   * All lines and faces end up here: the points are transformed to the world and appended to the
   * shapes of their colour and layer. The caller has to pass pairs for lines and triples for
   * faces, as nothing here checks it.
   */
  private put(list: Map<string, Shapes>, paint: Paint, m: Matrix3, points: Points): void {
    const key = `${paint.color} ${paint.layer}`;
    let shapes = list.get(key);
    if (!shapes) list.set(key, (shapes = { ...paint, points: [], runs: [] }));
    const { points: numbers, runs } = shapes;
    // A new run starts only when the entity changes, so the many pieces of one block reference
    // share one. It must be noted before the points are added, or it would start behind them.
    if (runs.at(-1)?.[1] !== this.current) runs.push([numbers.length / 3, this.current]);
    this.left -= points.length * 3;
    for (const { x, y, z } of points) numbers.push(m[0] * x + m[1] * y + m[2] * z + m[3], m[4] * x + m[5] * y + m[6] * z + m[7], m[8] * x + m[9] * y + m[10] * z + m[11]);
  }
  private line(paint: Paint, m: Matrix3, points: Points): void {
    const ends: Point3[] = [];
    // Inner points are written twice, because the list holds separate segments: four points give
    // three segments and six ends.
    for (let i = 1; i < points.length; i++) ends.push(points[i - 1], points[i]);
    this.put(this.scene.lines, paint, m, ends);
  }
  /**
   * The corners must go round the shape, as the two triangles share the diagonal from `a` to `c`.
   * A triangle is passed with its last corner twice, which leaves the second half without area;
   * points after the fourth are ignored.
   */
  private quad(paint: Paint, m: Matrix3, [a, b, c, d]: Points): void {
    this.put(this.scene.faces, paint, m, [a, b, c, a, c, d]);
  }

  /// An outline, drawn out by a vector when there is one: sides, upright edges at some of its points, and for a
  /// round outline the two ends.
  private emit(paint: Paint, m: Matrix3, outline: Points, by: Point3 | null, upright: readonly number[] = [], center?: Point3): void {
    this.line(paint, m, outline);
    if (!by) return;
    // `by` is in the same system as the outline and is added before `m` is applied, so a scaled or
    // tilted block scales and tilts the thickness as well.
    const moved = ({ x, y, z }: Point3): Point3 => ({ x: x + by.x, y: y + by.y, z: z + by.z });
    const top = outline.map(moved);
    this.line(paint, m, top);
    for (let i = 0; i + 1 < outline.length; i++) {
      this.quad(paint, m, [outline[i], outline[i + 1], top[i + 1], top[i]]);
      // One slice of each end, fanned from the centre. The two slices run in opposite directions,
      // so that they face away from each other.
      if (center) this.put(this.scene.faces, paint, m, [center, outline[i + 1], outline[i], moved(center), top[i], top[i + 1]]);
    }
    for (const i of upright) this.line(paint, m, [outline[i], top[i]]);
  }

  /**
   * The hub of the compiler: blocks call it again for their contents. `m` leads from the system
   * that the entity is stored in to the world, and `from` is the paint of the reference around it,
   * which `shownAs` gets to settle the entity's layer and colour.
   */
  entity(entity: Entity, m: Matrix3, from: Paint | null): void {
    if (entity.invisible || this.left <= 0) return;
    const { name: layer, color } = shownAs(this.parts, entity, from);
    const paint = { layer, color };
    const up = (thickness = 0): Point3 | null => (thickness ? { x: 0, y: 0, z: thickness } : null);
    // For entities whose points lie in the plane of their extrusion. Those with world coordinates
    // must be drawn with `m` instead, or they would be turned twice.
    const own = 'extrusion' in entity ? mul3(m, ocsMatrix(entity.extrusion)) : m;
    switch (entity.type) {
      case 'LINE': {
        // The ends of a line are not in the plane of its extrusion; only the thickness follows
        // that direction. So the vector is worked out here and drawn with `m`, while circles and
        // arcs use `own` and go straight up.
        const n = ocsAxes(entity.extrusion ?? { x: 0, y: 0, z: 1 })?.n ?? { x: 0, y: 0, z: 1 };
        const t = entity.thickness ?? 0;
        return this.emit(paint, m, [entity.start, entity.end], t ? { x: n.x * t, y: n.y * t, z: n.z * t } : null, [0, 1]);
      }
      case 'CIRCLE':
        return this.emit(paint, own, solid(arcPoints(entity.center.x, entity.center.y, entity.radius, 0, 0), entity.center.z), up(entity.thickness), [], entity.center);
      case 'ARC': {
        const points = solid(arcPoints(entity.center.x, entity.center.y, entity.radius, entity.startAngle, entity.endAngle), entity.center.z);
        return this.emit(paint, own, points, up(entity.thickness), [0, points.length - 1]);
      }
      case 'ELLIPSE': {
        const { center, majorAxis: u, ratio, startAngle, endAngle, extrusion } = entity;
        const n = (extrusion && ocsAxes(extrusion)?.n) ?? { x: 0, y: 0, z: 1 };
        // The minor axis before the ratio: the normal crossed with the major axis, so just as
        // long. For a major axis (4, 0, 0), an upward normal and a ratio of 0.5, the unit circle's
        // point (0, 1) lands 2 above the centre.
        const v = { x: n.y * u.z - n.z * u.y, y: n.z * u.x - n.x * u.z, z: n.x * u.y - n.y * u.x };
        const round = ellipsePoints({ x: 0, y: 0 }, { x: 1, y: 0 }, 1, startAngle, endAngle);
        return this.line(paint, m, solid(round, 0).map(({ x, y }) => ({ x: center.x + u.x * x + v.x * y * ratio, y: center.y + u.y * x + v.y * y * ratio, z: center.z + u.z * x + v.z * y * ratio })));
      }
      case 'SPLINE':
        return this.line(paint, m, spline3(entity));
      case 'LWPOLYLINE':
      case 'POLYLINE_2D':
        return this.polyline(entity, own, paint);
      case 'POLYLINE_3D': {
        const shown = entity.vertices.filter(({ flags }) => !(flags & 16));
        return this.line(paint, m, entity.closed && shown.length ? [...shown, shown[0]] : shown);
      }
      case 'POLYLINE_MESH':
        return this.mesh(entity, m, paint);
      case 'POLYLINE_PFACE':
        for (const face of entity.faces) {
          // Indices count from 1, a negative one names the same vertex as its positive, and 0
          // stands for no corner. So 1, -3, 4, 0 takes the vertices at 0, 2 and 3, a triangle
          // whose last corner is then repeated for `quad`. A face with an index beyond the
          // vertices is left out.
          const corners = face.filter(Boolean).map((index) => entity.vertices[Math.abs(index) - 1]);
          if (corners.length > 2 && corners.every(Boolean)) this.quad(paint, m, [corners[0], corners[1], corners[2], corners[3] ?? corners[2]]);
        }
        for (const edge of faceEdges(entity.vertices, entity.faces)) this.line(paint, m, edge);
        return;
      case '3DFACE': {
        const corners = [0, 1, 2, 3].map((i) => entity.points[i] ?? entity.points[entity.points.length - 1]);
        this.quad(paint, m, corners);
        // Bit i hides the edge from corner i to the next: a value of 5 leaves only the second and
        // the fourth edge. The surface is there in either case.
        corners.forEach((corner, i) => !(entity.invisibleEdges & (1 << i)) && this.line(paint, m, [corner, corners[(i + 1) % 4]]));
        return;
      }
      case 'SOLID':
      case 'TRACE': {
        const [a, b, c, d = c] = entity.points;
        // The stored points run in a zigzag, so the last two change places to go round the shape.
        // With three points `d` is `c`, and the outline closes as a triangle.
        const outline = [a, b, d, c, a];
        this.quad(paint, own, outline);
        // `emit` adds only walls and edges here, as it gets no centre; the upper surface has to be
        // put separately.
        if (entity.thickness) this.quad(paint, own, outline.map((point) => ({ ...point, z: point.z + entity.thickness! })));
        return this.emit(paint, own, outline, up(entity.thickness), [0, 1, 2, 3]);
      }
      case 'HATCH':
        return this.hatch(entity, own, paint);
      case 'TEXT':
        return this.text(entity, own, paint);
      case 'ATTRIB':
        return this.attribute(entity, m, own, paint);
      case 'ATTDEF':
        // in a block it is the pattern of the attributes that each reference has; only a constant one shows itself
        if (!this.path.length || entity.flags & 2) this.attribute(entity, m, own, paint);
        return;
      case 'MTEXT':
        return this.paragraph(entity, m, paint);
      case 'IMAGE': {
        const { insert: p, u, v, size } = entity; // its frame; the picture itself lies on the sheets
        // `u` and `v` are the steps for one unit of `size`, so the corner opposite the insertion
        // point is reached by `size.x` steps of `u` and `size.y` of `v`.
        const corner = (x: number, y: number): Point3 => ({ x: p.x + u.x * x + v.x * y, y: p.y + u.y * x + v.y * y, z: p.z + u.z * x + v.z * y });
        return this.line(paint, m, [corner(0, 0), corner(size.x, 0), corner(size.x, size.y), corner(0, size.y), corner(0, 0)]);
      }
      case 'INSERT':
      case 'MINSERT': {
        const block = blockOf(this.parts, entity);
        // One pass for each offset that `copies` gives, all with the same block. A reference whose
        // block cannot be found draws nothing but its attributes.
        for (const offset of block ? copies(entity) : []) this.block(block!, mul3(own, placed(entity, offset)), paint);
        // Attributes carry their own places and extrusions, so they get `m` and not the matrix of
        // the block, which would move them a second time.
        for (const attrib of entity.attribs) this.entity(attrib, m, paint);
        return;
      }
      case 'ACAD_TABLE': {
        const block = blockOf(this.parts, entity);
        if (block) this.block(block, mul3(own, placed(entity)), paint);
        return;
      }
      case 'LEADER':
        if (entity.arrowhead) this.arrow(paint, m, entity.vertices, this.arrowSize(entity.dimstyle));
        return this.line(paint, m, entity.vertices);
      case 'MULTILEADER':
        return this.multileader(entity, m, paint);
      case 'MLINE':
        for (let k = 0; k < entity.lines; k++) {
          const path = entity.vertices.map(({ point, miter, lines }) => {
            // Each line of the set runs beside the vertices, shifted along the miter by its first
            // value there; a vertex without one keeps the line on the path.
            const away = lines[k]?.segments[0] ?? 0;
            return { x: point.x + miter.x * away, y: point.y + miter.y * away, z: point.z + miter.z * away };
          });
          this.line(paint, m, entity.closed && path.length ? [...path, path[0]] : path);
        }
        return;
      case '3DSOLID':
      case 'REGION':
      case 'BODY':
      case 'SURFACE':
      case 'PLANESURFACE':
      case 'EXTRUDEDSURFACE':
      case 'LOFTEDSURFACE':
      case 'REVOLVEDSURFACE':
      case 'SWEPTSURFACE':
      case 'NURBSURFACE':
        for (const { points, transform } of entity.wireframe?.wires ?? []) {
          const { xAxis: a, yAxis: b, zAxis: c, translation: t, scale: k = 1 } = transform ?? {};
          // The axes become columns, each times the scale. Unless all three axes and the
          // translation are there, the wire is drawn as if it had no transform.
          this.line(paint, a && b && c && t ? mul3(m, [a.x * k, b.x * k, c.x * k, t.x, a.y * k, b.y * k, c.y * k, t.y, a.z * k, b.z * k, c.z * k, t.z]) : m, points);
        }
        return;
      default:
        // Dimensions are shown by the block that holds their finished picture, moved by the
        // insertion point in x and y. Without such a block nothing is drawn, and other unknown
        // types are passed over.
        if ('dimType' in entity) {
          const block = blockOf(this.parts, entity);
          const { x = 0, y = 0 } = entity.insert ?? {};
          if (block) this.block(block, mul3(m, [1, 0, 0, x, 0, 1, 0, y, 0, 0, 1, 0]), paint);
        }
    }
  }

  private multileader({ context, leaderType, arrowheadSize: size, textFrame }: MultiLeader, m: Matrix3, paint: Paint): void {
    const { leaders, text, block: shown, textHeight, arrowheadSize, landingGap } = context;
    // A leader type of 0 drops the lines and arrowheads, while the text or block below is still
    // drawn.
    for (const { point, hasPoint, hasDogleg, dogleg, landingDistance: far, lines: own } of leaderType ? leaders : []) {
      for (const { points } of own) {
        // The path runs from the arrow's tip to the landing point. `arrow` reads its first two
        // points as tip and direction, so the landing must stay at the end.
        const path = hasPoint ? [...points, point] : points;
        this.line(paint, m, path);
        this.arrow(paint, m, path, arrowheadSize || size);
      }
      if (hasDogleg) this.line(paint, m, [point, { x: point.x + dogleg.x * far, y: point.y + dogleg.y * far, z: point.z + dogleg.z * far }]);
    }
    if (text) {
      const { value, location: insert, direction: xAxis, normal: extrusion, rotation, width, alignment, lineSpacing } = text;
      const shownText = { value, insert, xAxis, extrusion, rotation, width, lineSpacing, height: textHeight, attach: alignment || 1 };
      this.paragraph(shownText, m, paint);
      const frame = textFrame ? frameRound(shownText, landingGap) : [];
      // The frame is given in the plane of the text, so it needs the same insertion point,
      // direction and rotation as the paragraph to fit round it.
      this.line(paint, mul3(m, textPlane(insert, extrusion, xAxis, rotation)), frame.map(([x, y]) => ({ x, y, z: 0 })));
    }
    const block = shown && blockOf(this.parts, { blockRecord: shown.block });
    if (shown && block) this.block(block, mul3(mul3(m, ocsMatrix(shown.normal)), placed({ ...shown, insert: shown.location })), paint);
  }

  private arrowSize(style: string | undefined): number {
    const vars = this.model.tables.dimstyles.find(({ name }) => name === style)?.vars;
    // An unknown style gives 0.18, and a scale of 0 or none counts as 1. A size of 2.5 with a
    // scale of 50 gives 125.
    return Number(vars?.DIMASZ ?? 0.18) * (Number(vars?.DIMSCALE) || 1);
  }

  /// An arrowhead with its tip at the first point, flat as the drawing lies.
  private arrow(paint: Paint, m: Matrix3, [tip, from]: Points, size: number): void {
    const length = tip && from ? Math.hypot(from.x - tip.x, from.y - tip.y) : 0;
    // Written with a negation so that a size or length that is not a number is turned away too,
    // along with a leader that has no second point.
    if (!(length > 0) || !(size > 0)) return;
    const [dx, dy] = [((from.x - tip.x) / length) * size, ((from.y - tip.y) / length) * size];
    // The base is a third of the length. For a tip at the origin, a size of 3 and a next point at
    // (9, 0), the other corners are (3, 0.5) and (3, -0.5).
    this.put(this.scene.faces, paint, m, [tip, { x: tip.x + dx - dy / 6, y: tip.y + dy + dx / 6, z: tip.z }, { x: tip.x + dx + dy / 6, y: tip.y + dy - dx / 6, z: tip.z }]);
  }

  private block(block: Block, m: Matrix3, paint: Paint): void {
    // A block that contains itself, directly or through others, is skipped at its second turn;
    // without this the recursion would go on until the coordinates run out or the stack does.
    if (this.path.includes(block) || this.path.length >= DEEPEST) return;
    const { x, y, z } = block.base;
    // The base point is taken off first, so that it comes to lie on the insertion point of the
    // reference.
    const placed = mul3(m, [1, 0, 0, -x, 0, 1, 0, -y, 0, 0, 1, -z]);
    // Push and pop have to stay paired around the contents: a block left on the path would be
    // missing from all later references to it.
    this.path.push(block);
    for (const entity of block.entities) this.entity(entity, placed, paint);
    this.path.pop();
  }

  private polyline(entity: Extract<Entity, { type: 'LWPOLYLINE' | 'POLYLINE_2D' }>, m: Matrix3, paint: Paint): void {
    const { closed, thickness = 0, elevation = 0 } = entity;
    const constant = 'constantWidth' in entity ? entity.constantWidth : 0;
    const vertices = entity.vertices.filter((vertex) => !('flags' in vertex && vertex.flags & 16));
    const outline = solid(bulgePolyline(vertices, closed), elevation);
    const upright: number[] = [];
    let at = 0;
    const width = evenWidth(vertices, constant);
    // With one width all along, the whole polyline becomes a single surface between two sides.
    // Otherwise each segment is handled by itself below.
    if (width > 0 && vertices.length > 1) {
      const [left, right] = sidesOf(bulgePolyline(vertices, closed), width).map((side) => solid(side, elevation));
      return this.wide(left, right, !closed, thickness, m, paint);
    }
    vertices.forEach((from, i) => {
      upright.push(at);
      const to = vertices[i + 1] ?? (closed ? vertices[0] : undefined);
      if (!to) return;
      const arc = bulgePoints(from, to, from.bulge ?? 0);
      // Keeps `at` on the place of the next vertex in the outline. `arc` holds the x and y of the
      // points between two vertices, so 14 numbers are 7 points, and the next vertex comes 8
      // places on.
      at += 1 + arc.length / 2;
      // A segment's own widths go before the constant one. An end width of 0 beside a start width
      // is meant as a point: 4 and 0 give a taper from 4 to 0, even with a constant width of 1.
      const [start, end] = [from.startWidth || constant, from.endWidth || (from.startWidth ? 0 : constant)];
      if (start > 0 || end > 0) this.band([from.x, from.y, ...arc, to.x, to.y], start, end, elevation, thickness, m, paint);
    });
    this.emit(paint, m, outline, thickness ? { x: 0, y: 0, z: thickness } : null, upright.filter((i) => i < outline.length));
  }

  /// A wide segment as a surface, and as a body when it has a thickness.
  private band(path: readonly number[], start: number, end: number, z: number, thickness: number, m: Matrix3, paint: Paint): void {
    const sides = bandSides(path, start, end);
    const [left, right] = ([0, 1] as const).map((side) => sides.map((both) => ({ x: both[side][0], y: both[side][1], z })));
    this.wide(left, right, true, thickness, m, paint);
  }

  /// The surface between two sides, and a body when it has a thickness.
  private wide(left: Points, right: Points, ends: boolean, thickness: number, m: Matrix3, paint: Paint): void {
    // Without a thickness there is one surface; with one there are two, at the bottom and at the
    // top. The sides drawn below by `emit` close the body between them.
    for (const up of thickness ? [0, thickness] : [0]) {
      const at = (point: Point3) => ({ ...point, z: point.z + up });
      for (let i = 0; i + 1 < left.length; i++) this.quad(paint, m, [left[i], left[i + 1], right[i + 1], right[i]].map(at));
    }
    const by = thickness ? { x: 0, y: 0, z: thickness } : null;
    const last = left.length - 1;
    const corners = left.length < 12 ? left.map((_, i) => i) : [0, last]; // of a curve only the ends
    for (const side of [left, right]) this.emit(paint, m, side, by, corners);
    // A closed polyline has no open ends, so its caller passes false; a single band is always
    // closed off at both.
    if (ends) for (const i of [0, last]) this.emit(paint, m, [left[i], right[i]], by);
  }

  private mesh({ vertices, m: rows, n: columns, flags }: Extract<Entity, { type: 'POLYLINE_MESH' }>, m: Matrix3, paint: Paint): void {
    if (rows < 1 || columns < 1 || vertices.length < rows * columns) return;
    const at = (i: number, j: number) => vertices[(i % rows) * columns + (j % columns)];
    // A closed direction gets one step more, and the remainder in `at` leads it back to the start:
    // with 4 closed rows, `i` reaches 4, which is row 0 again. Flag 1 closes the rows and flag 32
    // the columns, each only from three upwards.
    const [lastRow, lastColumn] = [flags & 1 && rows > 2 ? rows : rows - 1, flags & 32 && columns > 2 ? columns : columns - 1];
    for (let i = 0; i <= lastRow; i++) {
      for (let j = 0; j <= lastColumn; j++) {
        if (i < lastRow) this.line(paint, m, [at(i, j), at(i + 1, j)]);
        if (j < lastColumn) this.line(paint, m, [at(i, j), at(i, j + 1)]);
        if (i < lastRow && j < lastColumn) this.quad(paint, m, [at(i, j), at(i, j + 1), at(i + 1, j + 1), at(i + 1, j)]);
      }
    }
  }

  private hatch(entity: Extract<Entity, { type: 'HATCH' }>, m: Matrix3, paint: Paint): void {
    const rings = hatchRings(entity);
    const z = entity.elevation;
    if (!entity.solid && !entity.gradient) {
      // Where no pattern lines can be given, the outlines of the hatch are drawn in their place.
      for (const stroke of patternLines(entity, rings) ?? rings) this.line(paint, m, solid(stroke, z));
      return;
    }
    for (const { outer, holes } of nested(rings)) {
      // The triangles come as indices into the outer ring followed by its holes, so this list must
      // keep that very order.
      const all = [outer, ...holes].flat();
      for (const corners of ShapeUtils.triangulateShape(outer, holes)) this.put(this.scene.faces, paint, m, corners.map((i) => ({ x: all[i].x, y: all[i].y, z })));
    }
  }

  private attribute(entity: Attrib | AttDef, m: Matrix3, own: Matrix3, paint: Paint): void {
    if (entity.flags & 1) return;
    // A paragraph works out its own plane from its extrusion and therefore takes `m`; a plain text
    // lies in the plane that `own` already contains.
    if (entity.mtext?.value && entity.mtext.insert) this.paragraph(entity.mtext, m, paint);
    else this.text(entity, own, paint);
  }

  private text(entity: TextFields, m: Matrix3, paint: Paint): void {
    const s = plainText(entity.value ?? '');
    const { height, rotation = 0, insert, align, hAlign, vAlign, generation = 0, widthFactor = 1 } = entity;
    if (!s.trim() || !(height > 0)) return;
    // The alignment point counts only when an alignment is set and the point is not at 0, 0. For
    // the horizontal values 3 and 5 the text starts at its insertion point instead, as if left
    // aligned.
    const at = hAlign !== 3 && hAlign !== 5 && (hAlign || vAlign) && (align.x || align.y) ? align : insert;
    // A negative width lets the text run backwards from its anchor, which mirrors it.
    const wide = widthFactor * height * (generation & 2 ? -1 : 1);
    this.place({ s, at: { ...at, z: insert.z }, ha: [0, 1, 2, 0, 1, 0][hAlign] ?? 0, va: hAlign === 4 ? 2 : vAlign, paint }, m, rotation, wide, height);
  }

  private paragraph({ value, insert, xAxis, extrusion, rotation = 0, height, width = 0, attach = 1, lineSpacing = 1 }: Partial<MTextFields>, m: Matrix3, paint: Paint): void {
    if (!insert || !(height! > 0)) return;
    const plane = mul3(m, textPlane(insert, extrusion, xAxis, rotation));
    const lines = mtextLines(value ?? '').flatMap((line) => wrap(line, width / height!));
    const gap = height! * 1.667 * (lineSpacing || 1);
    const total = gap * (lines.length - 1);
    // The baseline of the first line, by the row of the attachment: 1 to 3 top, 4 to 6 middle, 7
    // to 9 bottom. Two lines of height 3 are 5.001 apart; in the middle row the baselines are at
    // 1.0005 and -4.0005, so the text reaches equally far above and below the insertion point.
    const first = [-height!, total / 2 - height! / 2, total][Math.floor((attach - 1) / 3)] ?? 0;
    lines.forEach((s, i) => {
      // Blank lines are not placed but still take up their gap, since the index goes on counting.
      if (s.trim()) this.place({ s, at: { x: 0, y: first - gap * i, z: 0 }, ha: (attach - 1) % 3, va: 0, paint }, plane, 0, height!, height!);
    });
  }

  private place(line: Omit<TextLine, 'u' | 'v' | 'entity'>, m: Matrix3, angle: number, wide: number, height: number): void {
    const [c, s] = [Math.cos(angle), Math.sin(angle)];
    // Directions get only rotation and scale. With the translation added, the steps `u` and `v`
    // would point away from the world's origin.
    const turn = (x: number, y: number): Point3 => ({ x: m[0] * x + m[1] * y, y: m[4] * x + m[5] * y, z: m[8] * x + m[9] * y });
    const { x, y, z } = line.at;
    const at = { x: m[0] * x + m[1] * y + m[2] * z + m[3], y: m[4] * x + m[5] * y + m[6] * z + m[7], z: m[8] * x + m[9] * y + m[10] * z + m[11] };
    this.scene.texts.push({ ...line, entity: this.current, at, u: turn(c * wide, s * wide), v: turn(-s * height, c * height) });
  }
}

/// Where a reference puts its block, in the plane system of its extrusion.
function placed({ insert, scale, rotation = 0 }: { insert: Point3; scale?: Point3; rotation?: number }, [dx, dy]: readonly [number, number] = [0, 0]): Matrix3 {
  const [c, s] = [Math.cos(rotation), Math.sin(rotation)];
  // A scale of 0 counts as 1, as it would flatten the block.
  const [x, y, z] = [scale?.x || 1, scale?.y || 1, scale?.z || 1];
  // Scales, then turns, then moves. The offset is added outside the rotation, so it has to come
  // already turned. With a scale of 2, a quarter turn and an insertion at (10, 0), the point (1,
  // 0) goes to (10, 2).
  return [c * x, -s * y, 0, insert.x + dx, s * x, c * y, 0, insert.y + dy, 0, 0, z, insert.z];
}

/// The plane that a paragraph stands in: its origin at the insertion point, its x along the lines.
function textPlane({ x, y, z }: Point3, extrusion: Point3 | undefined, along: Point3 | undefined, rotation: number): Matrix3 {
  const axes = ocsAxes(extrusion ?? { x: 0, y: 0, z: 1 }) ?? ocsAxes({ x: 0, y: 0, z: 1 })!;
  const { n } = axes;
  const [c, s] = [Math.cos(rotation), Math.sin(rotation)];
  const turned = { x: axes.x.x * c + axes.y.x * s, y: axes.x.y * c + axes.y.y * s, z: axes.x.z * c + axes.y.z * s };
  const length = along ? Math.hypot(along.x, along.y, along.z) : 0;
  // A given direction goes before the rotation, which then has no effect; one of almost no length
  // is ignored, as it cannot be normalised.
  const u = length > 1e-9 ? { x: along!.x / length, y: along!.y / length, z: along!.z / length } : turned;
  // Columns again: the direction of the lines, the normal crossed with it, and the normal, then
  // the origin.
  return [u.x, n.y * u.z - n.z * u.y, n.x, x, u.y, n.z * u.x - n.x * u.z, n.y, y, u.z, n.x * u.y - n.y * u.x, n.z, z];
}

const solid = (flat: readonly number[], z: number): Point3[] => Array.from({ length: flat.length / 2 }, (_, i) => ({ x: flat[i * 2], y: flat[i * 2 + 1], z }));

/// Both sides of a path whose width goes from one value to the other.
function bandSides(path: readonly number[], start: number, end: number): [left: [number, number], right: [number, number]][] {
  const count = path.length / 2;
  const lengths = [0];
  for (let i = 1; i < count; i++) lengths.push(lengths[i - 1] + Math.hypot(path[i * 2] - path[i * 2 - 2], path[i * 2 + 1] - path[i * 2 - 1]));
  return lengths.map((length, i) => {
    // The direction at a point is taken from its neighbour before to the one after, so that pieces
    // meet in one shared edge; at either end the point itself stands in for the missing neighbour.
    const [before, after] = [Math.max(0, i - 1) * 2, Math.min(count - 1, i + 1) * 2];
    const [dx, dy] = [path[after] - path[before], path[after + 1] - path[before + 1]];
    // Half the width at this distance along the path, already divided by the length of the
    // direction. On a path from (0, 0) to (10, 0) going from width 2 to 4, the factors are 0.1 and
    // 0.2, and the sides lie 1 and then 2 away.
    const half = (start + (end - start) * (lengths[count - 1] ? length / lengths[count - 1] : 0)) / 2 / (Math.hypot(dx, dy) || 1);
    const [x, y] = [path[i * 2], path[i * 2 + 1]];
    return [[x - dy * half, y + dx * half], [x + dy * half, y - dx * half]];
  });
}

/// Rings as outer ones with their holes, by how many others each lies in.
function nested(rings: readonly number[][]): { outer: Vector2[]; holes: Vector2[][] }[] {
  const shapes = rings.map((ring) => {
    const points = Array.from({ length: ring.length / 2 }, (_, i) => new Vector2(ring[i * 2], ring[i * 2 + 1]));
    // The repeated closing point has to go, because the triangulation counts its corners without
    // it and the indices of the holes would shift.
    if (points.length > 3 && points[0].equals(points[points.length - 1])) points.pop();
    return { points, area: Math.abs(ShapeUtils.area(points)), depth: 0, within: -1 };
  });
  const inside = ([p]: Vector2[], ring: Vector2[]) => {
    let odd = false;
    // Counts the edges crossed to the right of the ring's first point; an odd number means inside.
    // Level edges fail the first test, so the division never meets a zero. One point speaks for
    // the whole ring, which holds as long as rings do not cross.
    for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) if (ring[i].y > p.y !== ring[j].y > p.y && p.x < ((ring[j].x - ring[i].x) * (p.y - ring[i].y)) / (ring[j].y - ring[i].y) + ring[i].x) odd = !odd;
    return odd;
  };
  shapes.forEach((shape, i) => {
    shapes.forEach((other, j) => {
      // Only a larger ring can hold another, so two equal rings do not count as lying in each
      // other. `within` ends up as the smallest ring around this one.
      if (i === j || other.area <= shape.area || !inside(shape.points, other.points)) return;
      shape.depth++;
      if (shape.within < 0 || other.area < shapes[shape.within].area) shape.within = j;
    });
  });
  // Even depths are filled and odd ones are holes. Of three rings inside each other, the outermost
  // gets the second as its hole, and the third is a filled island of its own.
  return shapes.flatMap((shape, i) => (shape.depth % 2 ? [] : [{ outer: shape.points, holes: shapes.filter(({ depth, within }) => depth === shape.depth + 1 && within === i).map(({ points }) => points) }]));
}
