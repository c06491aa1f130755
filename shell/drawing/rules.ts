/// How each type of entity is drawn in plan. A rule gets the transform of everything that places the entity and
/// adds its primitives to the batch that it is given; what it cannot draw it notes as skipped.

import type { Dimension, Entity, Leader, MLeaderContext, MLine, MTextFields, MultiLeader, PolylineVertex, Tolerance, Wire } from '../../formats/dwg/entities';
import type { Color } from '../../formats/dwg/colors';
import type { Point2, Point3 } from '../../formats/dwg/model';
import { type Affine, applyX, applyY, multiply, rotation, scaling, translation } from './affine';
import { type Batch, type Bounds, type Fill, type PlacedPicture } from './compiled';
import { arcPoints, bulgePoints, bulgePolyline, evenWidth, sidesOf, splinePoints } from './curves';
import { hatchRings, patternLines } from './hatching';
import { displayColor, mix } from './colours';
import { blockOf, copies, insertTransform, type ModelParts, ocsAxes } from './model-parts';
import { mtext, place, text, turnOf } from './placing';
import { frameRound } from './writing';

/**
 * What a rule may ask of its surroundings. Rules for nested content call back into block and
 * entity with the transform already multiplied, so a rule never has to know how deep it is.
 */
export interface DrawContext {
  parts: ModelParts;
  bounds: Bounds;
  /// Draws the entities of a block under a transform, with the painting properties of the entity that places it.
  block(record: NonNullable<ReturnType<typeof blockOf>>, m: Affine, paint: Paint): void;
  entity(entity: Entity, m: Affine, paint: Paint): void;
  skip(note: string): void;
  picture(picture: PlacedPicture): void;
  /// Lines without an end are drawn last, as far as the drawing reaches.
  endless(point: Point2, vector: Point2, both: boolean, m: Affine, batch: Batch): void;
  /// What comes after this covers what came before.
  cover(): void;
  inBlock: boolean;
  arrowSize(dimstyle: string | undefined): number;
  textSize(dimstyle: string | undefined): number;
}

/// The painting properties that an entity carries, or passes on to the block that it places.
export interface Paint {
  layer: string;
  /**
   * Besides plain colours this holds words such as 'ground', which cover sets for the length of
   * one fill.
   */
  color: string;
  weight: number; // mm
  dashes: readonly number[];
}

export interface Drawing {
  ctx: DrawContext;
  m: Affine;
  paint: Paint;
  batch: () => Batch;
  /// One polyline in the entity's own coordinates.
  line: (points: readonly number[]) => void;
  /**
   * Rings are flat lists of x, y, x, y. A hatch passes false for a full surface, 'lines' when its
   * strokes are drawn as well and 'tone' when there are none to draw.
   */
  fill: (rings: readonly (readonly number[])[], pattern?: Fill['pattern']) => void;
}

/**
 * Picks the members of a union whose own type includes the given one. A member with the type 'A' |
 * 'B' is found under either key, which Extract with a single name would miss.
 */
type Typed<All, Type> = All extends { type: infer Own } ? (Type extends Own ? All : never) : never;

/**
 * The rules by entity type. The table is partial, so a caller must expect no rule for some types.
 */
export const DRAW: { [Type in Entity['type']]?: (entity: Typed<Entity, Type>, drawing: Drawing) => void } = {
  LINE: ({ start, end }, { line }) => line([start.x, start.y, end.x, end.y]),
  POINT: ({ position: { x, y } }, { line }) => line([x, y, x, y]),
  CIRCLE: ({ center, radius }, { line }) => line(arcPoints(center.x, center.y, radius, 0, 0)),
  ARC: ({ center, radius, startAngle, endAngle }, { line }) => line(arcPoints(center.x, center.y, radius, startAngle, endAngle)),
  ELLIPSE({ center, majorAxis: u, ratio, startAngle, endAngle, extrusion = { x: 0, y: 0, z: 1 } }, { line }) {
    // its axes are in world coordinates, the minor one square to the major and to the extrusion
    const { x, y, z } = ocsAxes(extrusion)?.n ?? { x: 0, y: 0, z: 1 };
    // The cross product of the extrusion and the major axis, shortened by the ratio. With
    // extrusion (0, 0, 1), major axis (4, 0, 0) and ratio 0.5 it is (0, 2); a reversed extrusion
    // gives (0, -2) and the curve runs the other way round.
    const v = [(y * u.z - z * u.y) * ratio, (z * u.x - x * u.z) * ratio];
    // The angles are taken on a unit circle, and only then do the axes stretch it. They are
    // therefore parameters of the ellipse, not angles measured on the finished curve.
    line(through([u.x, u.y, v[0], v[1], center.x, center.y], arcPoints(0, 0, 1, startAngle, endAngle)));
  },
  SPLINE: (spline, { line }) => line(splinePoints(spline)),
  RAY: ({ point, vector }, { ctx, m, batch }) => ctx.endless(point, vector, false, m, batch()),
  XLINE: ({ point, vector }, { ctx, m, batch }) => ctx.endless(point, vector, true, m, batch()),

  LWPOLYLINE({ vertices, closed, constantWidth }, { line, fill }) {
    line(bulgePolyline(vertices, closed));
    wideLines(vertices, closed, constantWidth, fill);
  },
  POLYLINE_2D(entity, { line, fill }) {
    const shown = entity.vertices.filter(({ flags }) => !(flags & 16)); // without the frame of a spline
    line(bulgePolyline(shown, entity.closed));
    // No constant width is passed, so only the widths at the vertices count here.
    wideLines(shown, entity.closed, 0, fill);
  },
  POLYLINE_3D({ vertices, closed }, { line }) {
    const shown = vertices.filter(({ flags }) => !(flags & 16));
    // The first vertex is repeated to close the path. The length check keeps an empty list from
    // adding an undefined point, on which flat would throw.
    line(flat(closed && shown.length ? [...shown, shown[0]] : shown));
  },
  POLYLINE_PFACE({ vertices, faces }, { line }) {
    for (const [from, to] of faceEdges(vertices, faces)) line([from.x, from.y, to.x, to.y]);
  },
  POLYLINE_MESH({ vertices, m, n, flags }, { ctx, line }) {
    // Vertices lie row by row, (i, j) at i * n + j. A mesh of 3 by 4 needs 12; with fewer, the
    // runs below would read past the end.
    if (m < 1 || n < 1 || vertices.length < m * n) return ctx.skip('POLYLINE_MESH (damaged)');
    const run = (count: number, at: (k: number) => PolylineVertex, closed: boolean) => {
      const points = Array.from({ length: count }, (_, k) => at(k));
      // With two points, closing would only draw the same edge again.
      line(flat(closed && count > 2 ? [...points, points[0]] : points));
    };
    // Bit 32 closes the runs along n, bit 1 those along m in the next loop.
    for (let i = 0; i < m; i++) run(n, (j) => vertices[i * n + j], (flags & 32) !== 0);
    for (let j = 0; j < n; j++) run(m, (i) => vertices[i * n + j], (flags & 1) !== 0);
  },

  SOLID: filled,
  TRACE: filled,
  '3DFACE'({ points, invisibleEdges }, { line }) {
    points.forEach((from, i) => {
      const to = points[(i + 1) % points.length];
      // Bit i hides the edge that starts at point i: 5 hides the first and the third. Edges
      // without length in plan are left out too, such as the one from a repeated corner or a
      // vertical one.
      if (!(invisibleEdges & (1 << i)) && (from.x !== to.x || from.y !== to.y)) line([from.x, from.y, to.x, to.y]);
    });
  },
  HATCH(hatch, { paint, line, fill }) {
    const rings = hatchRings(hatch);
    if (!rings.length) return;
    // Must come before the fill, which takes its colour from paint. A gradient that yields no
    // colour keeps the one of the entity.
    if (hatch.gradient) paint.color = middleColor(hatch.gradient.colors) ?? paint.color;
    // Three outcomes: undefined for a solid or gradient surface, a list of strokes for a pattern,
    // null where there are no pattern lines to follow. An empty list still counts as strokes.
    const strokes = hatch.solid || hatch.gradient ? undefined : hatch.lines?.length ? patternLines(hatch, rings) : null;
    fill(rings, strokes === undefined ? false : strokes ? 'lines' : 'tone');
    for (const stroke of strokes ?? []) line(stroke);
  },
  WIPEOUT({ insert, u, v, size, clip, clipType }, drawing) {
    // its boundary is counted in pixels from the middle of the first one, downwards
    const corners = clipType === 1 && clip.length === 2 ? [clip[0], { x: clip[1].x, y: clip[0].y }, clip[1], { x: clip[0].x, y: clip[1].y }] : clip;
    // Pixel centres are whole numbers, so the outer corner is at -0.5, -0.5. With a height of 10
    // that gives right 0 and up 10, the top left corner, as insert is the bottom left one.
    const ring = corners.flatMap(({ x, y }) => {
      const [right, up] = [x + 0.5, size.y - y - 0.5];
      return [insert.x + u.x * right + v.x * up, insert.y + u.y * right + v.y * up];
    });
    cover(ring, drawing);
  },
  IMAGE({ def, insert: p, u, v, size }, { ctx, m, paint }) {
    const picture = ctx.parts.pictures.get(def ?? '');
    if (!picture || !size?.x || !size.y || !u || !v || !p) return ctx.skip('IMAGE (no picture file named)');
    // Pixel rows run down while v points up, so v is negated and the origin moved to the top left.
    // With p at 0, v (0, 2) and a height of 100, row 0 lies at y 200 and row 100 at y 0.
    const pixels = multiply(m, [u.x, u.y, -v.x, -v.y, p.x + size.y * v.x, p.y + size.y * v.y]);
    ctx.picture({ m: pixels, w: size.x, h: size.y, ref: picture.fileName, layer: paint.layer });
  },

  TEXT: (entity, { ctx, m, batch }) => void text(entity, m, batch(), ctx.bounds),
  ATTRIB: attribute,
  ATTDEF(entity, drawing) {
    // in a block it is the pattern of the attributes that each reference has; only a constant one shows itself
    if (!drawing.ctx.inBlock || entity.flags & 2) attribute(entity, drawing);
  },
  MTEXT(entity, drawing) {
    const { flags = 0, scale = 1 } = entity.background ?? {};
    // The mask has to come before the text, or it would hide it. The scale counts in text heights:
    // height 2 and scale 1.5 leave a gap of 1. Without a background both flags are off and nothing
    // is drawn.
    frameText(entity, entity.height * (scale - 1), { mask: (flags & 3) !== 0, frame: (flags & 16) !== 0 }, drawing);
    mtext(entity, drawing.m, drawing.batch(), drawing.ctx.bounds);
  },
  TOLERANCE: tolerance,

  INSERT: reference,
  MINSERT: reference,
  ACAD_TABLE(entity, { ctx, m, paint }) {
    const block = blockOf(ctx.parts, entity);
    if (!block) return ctx.skip('ACAD_TABLE');
    const { insert, scale } = entity;
    // The table is scaled first, then turned, then moved. A scale of 0 counts as 1, since it would
    // flatten the table to nothing.
    const placed = multiply(multiply(translation(insert?.x ?? 0, insert?.y ?? 0), rotation(entity.rotation || 0)), scaling(scale?.x || 1, scale?.y || 1));
    ctx.block(block, multiply(m, placed), paint);
  },
  DIMENSION_LINEAR: dimension,
  DIMENSION_ALIGNED: dimension,
  DIMENSION_ANG2LN: dimension,
  DIMENSION_DIAMETER: dimension,
  DIMENSION_RADIUS: dimension,
  DIMENSION_ANG3PT: dimension,
  DIMENSION_ORDINATE: dimension,
  ARC_DIMENSION: dimension,
  LEADER: leader,
  MULTILEADER: multileader,
  MLINE: multiline,

  VIEWPORT({ center, width, height }, { line }) {
    const [x0, y0, x1, y1] = [center.x - width / 2, center.y - height / 2, center.x + width / 2, center.y + height / 2];
    line([x0, y0, x1, y0, x1, y1, x0, y1, x0, y0]);
  },
  '3DSOLID': wires,
  REGION: wires,
  BODY: wires,
  SURFACE: wires,
  PLANESURFACE: wires,
  EXTRUDEDSURFACE: wires,
  LOFTEDSURFACE: wires,
  REVOLVEDSURFACE: wires,
  SWEPTSURFACE: wires,
  NURBSURFACE: wires,
};

function through(m: Affine, points: readonly number[]): number[] {
  // Even places are x and look ahead for their y, odd ones are y and look back. Both read the
  // untransformed list, so a new x never leaks into the y beside it.
  return points.map((value, i) => (i % 2 ? applyY(m, points[i - 1], value) : applyX(m, value, points[i + 1])));
}

const flat = (points: readonly Point2[]): number[] => points.flatMap(({ x, y }) => [x, y]);

function filled({ points }: { points: readonly Point3[] }, { fill }: Drawing): void {
  const [a, b, c, d = c] = points;
  // The last two corners are swapped because they are stored in zigzag order: (0,0), (1,0), (0,1),
  // (1,1) becomes a ring through (0,0), (1,0), (1,1), (0,1). A missing fourth corner repeats the
  // third, which makes a triangle.
  fill([flat([a, b, d, c].filter(Boolean))]);
}

/// A gradient shows as the colour between its ends.
function middleColor(colors: readonly { color: Color }[]): string | null {
  // Ends that display as 'ink' take no part in the mix. If none is left the result is null; a
  // single one is mixed with itself.
  const shown = colors.map(({ color }) => displayColor(color)).filter((color) => color !== 'ink');
  return shown.length ? mix(shown[0], shown[shown.length - 1], 0.5) : null;
}

/// Hides what was drawn before within a ring, in the colour of the sheet.
function cover(ring: readonly number[], { ctx, paint, fill }: Drawing): void {
  // Fewer than three points enclose nothing, so no cover is started for them.
  if (ring.length < 6) return;
  // Has to precede the fill, which must land among what comes after.
  ctx.cover();
  const { color } = paint;
  paint.color = 'ground';
  fill([ring]);
  // The paint object is shared with the rest of the rule: without this, a text that follows its
  // mask would take the colour of the sheet too.
  paint.color = color;
}

/// The mask behind a text and the frame round it, so far off its letters.
function frameText(text: Partial<MTextFields>, gap: number, { mask = false, frame = false }: { mask?: boolean; frame?: boolean }, drawing: Drawing): void {
  if (!text.insert || !(mask || frame)) return;
  const { insert, xAxis, rotation: turn = 0 } = text;
  const placed = multiply(translation(insert.x, insert.y), rotation(turnOf(xAxis, turn)));
  // The ring is found in the text's own axes and then turned and moved with it, so it stays
  // parallel to slanted text.
  const ring = frameRound(text, gap).flatMap(([x, y]) => [applyX(placed, x, y), applyY(placed, x, y)]);
  // Mask before frame, or the mask would hide the frame's line.
  if (mask) cover(ring, drawing);
  if (frame && ring.length) drawing.line(ring);
}

function attribute(entity: Extract<Entity, { type: 'ATTRIB' | 'ATTDEF' }>, { ctx, m, batch }: Drawing): void {
  // Bit 1 marks an attribute that is not shown.
  if (entity.flags & 1) return;
  if (entity.mtext?.value && entity.mtext.insert) mtext(entity.mtext, m, batch(), ctx.bounds);
  else text(entity, m, batch(), ctx.bounds);
}

/// The visible edges of a polyface mesh, each once.
export function faceEdges(vertices: readonly PolylineVertex[], faces: readonly (readonly number[])[]): [PolylineVertex, PolylineVertex][] {
  const drawn = new Set<string>();
  const edges: [PolylineVertex, PolylineVertex][] = [];
  for (const face of faces) {
    // Zeros only fill up the list of a face with fewer corners. Numbers count from 1, and a
    // negative one hides the edge that starts there: [1, -2, 3, 0] draws 1 to 2 and 3 to 1, but
    // not 2 to 3.
    const indices = face.filter(Boolean);
    indices.forEach((index, i) => {
      const [a, b] = [Math.abs(index), Math.abs(indices[(i + 1) % indices.length])];
      // The smaller number goes first, so that 2 to 5 in one face and 5 to 2 in its neighbour give
      // the same key.
      const key = a < b ? `${a} ${b}` : `${b} ${a}`;
      // A hidden edge is not recorded as drawn, so another face that shows it can still add it.
      // Numbers without a vertex are passed over.
      if (index < 0 || drawn.has(key) || !vertices[a - 1] || !vertices[b - 1]) return;
      drawn.add(key);
      edges.push([vertices[a - 1], vertices[b - 1]]);
    });
  }
  return edges;
}

/// The surface of a wide polyline: whole where all of it has one width, else segment by segment.
function wideLines(vertices: readonly { x: number; y: number; bulge?: number; startWidth?: number; endWidth?: number }[], closed: boolean, constant: number, fill: Drawing['fill']): void {
  const width = evenWidth(vertices, constant);
  if (width > 0 && vertices.length > 1) {
    const [left, right] = sidesOf(bulgePolyline(vertices, closed), width);
    const back = reversed(right);
    // A closed line becomes two rings that run in opposite directions, with the band between them.
    // An open one becomes a single ring, out along the left side and back along the right.
    return closed ? fill([left, back]) : fill([[...left, ...back]]);
  }
  vertices.forEach((from, i) => {
    const to = vertices[i + 1] ?? (closed ? vertices[0] : undefined);
    // A start width without an end width tapers to a tip: 2 and 0 give 2 to 0, even beside a
    // constant width. The constant steps in for the end only when the start has no width either.
    const [start, end] = [from.startWidth || constant, from.endWidth || (from.startWidth ? 0 : constant)];
    if (!to || !(start > 0 || end > 0)) return;
    const path = [from.x, from.y, ...bulgePoints(from, to, from.bulge ?? 0), to.x, to.y];
    fill([bandOf(path, start, end)]);
  });
}

/**
 * Turns the order of the points round but keeps each x before its y: [1, 2, 3, 4] becomes [3, 4,
 * 1, 2].
 */
const reversed = (points: readonly number[]): number[] => Array.from(points, (_, i) => points[points.length - 2 - i + 2 * (i % 2)]);

/// The outline of a path whose width goes from one value to the other.
export function bandOf(path: readonly number[], startWidth: number, endWidth: number): number[] {
  const count = path.length / 2;
  // Running length up to each point, so that the width changes with the distance covered and not
  // with the number of points, which crowd together in arcs.
  const lengths = [0];
  for (let i = 1; i < count; i++) lengths.push(lengths[i - 1] + Math.hypot(path[i * 2] - path[i * 2 - 2], path[i * 2 + 1] - path[i * 2 - 1]));
  const [left, right]: [number[], number[]] = [[], []];
  for (let i = 0; i < count; i++) {
    // The direction at a point is taken from its neighbours on both sides, which makes the sides
    // meet at a bend. At the ends the point itself stands in for the missing neighbour.
    const [before, after] = [Math.max(0, i - 1) * 2, Math.min(count - 1, i + 1) * 2];
    const [dx, dy] = [path[after] - path[before], path[after + 1] - path[before + 1]];
    // Half the width, divided by the length of (dx, dy) so that it can multiply them directly.
    // From (0, 0) to (10, 0) with widths 2 to 0 it is 0.1 at the start, which puts the sides at y
    // 1 and -1, and 0 at the end. A path without length keeps the start width.
    const half = (startWidth + (endWidth - startWidth) * (lengths[count - 1] ? lengths[i] / lengths[count - 1] : 0)) / 2 / (Math.hypot(dx, dy) || 1);
    left.push(path[i * 2] - dy * half, path[i * 2 + 1] + dx * half);
    // Put in front, so that the right side comes out backwards and the two lists join into one
    // ring.
    right.unshift(path[i * 2] + dy * half, path[i * 2 + 1] - dx * half);
  }
  return [...left, ...right];
}

function reference(entity: Extract<Entity, { type: 'INSERT' | 'MINSERT' }>, { ctx, m, paint }: Drawing): void {
  const block = blockOf(ctx.parts, entity);
  if (block) {
    // One placement of the block for each offset that copies gives. A block that is not found is
    // noted, yet the attributes below are still drawn.
    for (const offset of copies(entity)) ctx.block(block, multiply(m, insertTransform(entity, block.base, offset)), paint);
  } else ctx.skip(entity.type);
  // attributes stand where they are, not inside the block
  for (const attrib of entity.attribs) ctx.entity(attrib, m, paint);
}

function dimension(entity: Dimension, { ctx, m, paint }: Drawing): void {
  const block = blockOf(ctx.parts, entity);
  // The dimension's picture comes ready made from its block. Nothing is built from its measures,
  // so without a block there is nothing to draw.
  if (!block) return ctx.skip(entity.type);
  const { x = 0, y = 0 } = entity.insert ?? {};
  ctx.block(block, multiply(m, translation(x, y)), paint);
}

/// An arrowhead with its tip at the first point, towards the second.
function arrow(tip: Point2, from: Point2, size: number, fill: Drawing['fill']): void {
  const length = Math.hypot(from.x - tip.x, from.y - tip.y);
  // Written as negations so that NaN stops here as well as zero.
  if (!(length > 0) || !(size > 0)) return;
  const [dx, dy] = [((from.x - tip.x) / length) * size, ((from.y - tip.y) / length) * size];
  // The base is a third of the length. With the tip at (0, 0), the line coming from (10, 0) and
  // size 6, the other corners are (6, 1) and (6, -1).
  fill([[tip.x, tip.y, tip.x + dx - dy / 6, tip.y + dy + dx / 6, tip.x + dx + dy / 6, tip.y + dy - dx / 6]]);
}

const STEEP = Math.sin(Math.PI / 12); // a leader that comes in flatter needs no level end

function leader({ vertices, pathType, arrowhead, dimstyle, annotType, xDirection, hookLineOnX }: Leader, { ctx, line, fill }: Drawing): void {
  if (pathType === 1) line(splinePoints({ fit: vertices, control: [] }));
  else {
    const [from, to] = vertices.slice(-2);
    const { x, y } = xDirection ?? { x: 1, y: 0 };
    // The cross product is the last piece's length times the sine of its angle to the x direction.
    // Against a level direction, (10, 10) gives 10 over a limit of about 3.7 and gets a level end;
    // (10, 1) gives 1 under 2.6 and does not. A single vertex leaves to undefined and ends the
    // test.
    const steep = to && annotType < 2 && Math.abs((to.x - from.x) * y - (to.y - from.y) * x) > STEEP * Math.hypot(to.x - from.x, to.y - from.y);
    const hook = (hookLineOnX ? 1 : -1) * ctx.arrowSize(dimstyle);
    // The extra knee lies one arrow size from the last vertex along the x direction. With the end
    // at (10, 10), size 2 and hookLineOnX off, it is at (8, 10).
    line(flat(steep ? [...vertices.slice(0, -1), { x: to.x + x * hook, y: to.y + y * hook }, to] : vertices));
  }
  if (arrowhead && vertices.length > 1) arrow(vertices[0], vertices[1], ctx.arrowSize(dimstyle), fill);
}

function multileader({ context, leaderType, arrowheadSize, textFrame }: MultiLeader, drawing: Drawing): void {
  const { ctx, m, batch, paint, line, fill } = drawing;
  for (const root of leaderType ? context.leaders : []) {
    for (const { points } of root.lines) {
      // The lines of a root run from their arrow tip to its shared point, when it has one.
      const path = root.hasPoint ? [...points, root.point] : points;
      line(leaderType === 2 ? splinePoints({ fit: path, control: [] }) : flat(path));
      // The size in the context goes first; the entity's own is used when that is 0.
      if (path.length > 1) arrow(path[0], path[1], context.arrowheadSize || arrowheadSize, fill);
    }
    const { point, dogleg, landingDistance } = root;
    if (root.hasDogleg) line([point.x, point.y, point.x + dogleg.x * landingDistance, point.y + dogleg.y * landingDistance]);
  }
  const { text: content, block: shown }: MLeaderContext = context;
  if (content) {
    const { value, location, direction, rotation: turn, width, lineSpacing, alignment } = content;
    // the text hangs from its location, in the column of its alignment
    const shownText = { value, insert: location, xAxis: direction, rotation: turn, width, lineSpacing, attach: alignment || 1, height: context.textHeight };
    const { fill: filled, mask, scale } = content.background;
    frameText(shownText, context.textHeight * (scale - 1), { mask: filled || mask }, drawing);
    // A separate call, since the frame keeps the landing gap from the letters while the mask uses
    // its own scale. Both come before the text, so the mask cannot hide it.
    frameText(shownText, context.landingGap, { frame: textFrame }, drawing);
    mtext(shownText, m, batch(), ctx.bounds);
  }
  const block = shown && blockOf(ctx.parts, { blockRecord: shown.block });
  if (shown && block) {
    const { location: insert, scale, rotation: turn, normal: extrusion } = shown;
    // Placed the same way as an ordinary block reference, from the location, scale, turn and
    // normal of the content.
    ctx.block(block, multiply(m, insertTransform({ insert, scale, rotation: turn, extrusion }, block.base)), paint);
  }
}

/// One path for each line of the style, through its places on the miters.
function multiline({ vertices, lines, closed }: MLine, { line }: Drawing): void {
  for (let k = 0; k < lines; k++) {
    const path = vertices.map(({ point, miter, lines: own }) => {
      // The first number of a line's segments is its distance along the miter: at point (0, 0)
      // with miter (0, 1), 0.5 gives (0, 0.5). A line with no number there runs through the vertex
      // itself.
      const away = own[k]?.segments[0] ?? 0;
      return { x: point.x + miter.x * away, y: point.y + miter.y * away };
    });
    line(flat(closed && path.length ? [...path, path[0]] : path));
  }
}

/// The signs of tolerance frames, by the letter that their font has them under.
const GDT: Readonly<Record<string, string>> = { a: '∠', b: '⟂', c: '⏥', d: '⌓', e: '○', f: '∥', g: '⌭', h: '↗', i: '⌯', j: '⌖', k: '⌒', l: 'Ⓛ', m: 'Ⓜ', n: '⌀', p: 'Ⓟ', r: '◎', s: 'Ⓢ', t: '⌰', u: '⏤' };

function tolerance({ insert, xDirection, value, dimstyle }: Tolerance, { ctx, m, batch, line }: Drawing): void {
  const h = ctx.textSize(dimstyle);
  const turn = Math.atan2(xDirection.y, xDirection.x);
  const frame = multiply(translation(insert.x, insert.y), rotation(turn));
  const at = (x: number, y: number) => [applyX(frame, x, y), applyY(frame, x, y)];
  value.split(/\^J|\n/).forEach((row, r) => {
    let x = 0;
    // Each row is two text heights tall and starts where the last one ended. With h 2, the first
    // goes from 2 to -2 and the next from -2 to -6.
    const [top, bottom] = [h - r * 2 * h, -h - r * 2 * h];
    for (const cell of row.split('%%v')) {
      // Replaced before the width is counted, so a sign counts as one character and not as its
      // whole font code. A letter outside the table stays as it is.
      const shown = cell.replace(/\{\\Fgdt;(.)\}/g, (_, letter: string) => GDT[letter.toLowerCase()] ?? letter);
      // An empty cell gets no box and takes no width, so the next one moves up to its place.
      if (!shown.trim()) continue;
      // An estimate from the number of characters, not measured: four of them at height 2 give a
      // box 10 wide.
      const width = h * (shown.length + 1);
      line([...at(x, top), ...at(x + width, top), ...at(x + width, bottom), ...at(x, bottom), ...at(x, top)]);
      const [tx, ty] = at(x + width / 2, (top + bottom) / 2);
      place(batch(), ctx.bounds, m, tx, ty, h, turn, shown, 1, 2, false);
      x += width;
    }
  });
}

function wires(entity: { type: string; wireframe?: { wires: readonly Wire[] } }, { ctx, line }: Drawing): void {
  const shown = entity.wireframe?.wires ?? [];
  // Solids and surfaces are shown only by the wires stored with them; without any, the entity is
  // noted as skipped.
  if (!shown.length) return ctx.skip(entity.type);
  for (const { points, transform } of shown) {
    const { xAxis = { x: 1, y: 0 }, yAxis = { x: 0, y: 1 }, zAxis = { x: 0, y: 0 }, translation: t = { x: 0, y: 0 }, scale = 1 } = transform ?? {};
    // Turned by the axes, then scaled, then moved, so the translation is not scaled: x 1 with
    // scale 2 and a shift of 5 gives 7. Only x and y are worked out, but z still counts where the
    // z axis leans in plan.
    line(points.flatMap(({ x, y, z }) => [(x * xAxis.x + y * yAxis.x + z * zAxis.x) * scale + t.x, (x * xAxis.y + y * yAxis.y + z * zAxis.y) * scale + t.y]));
  }
}
