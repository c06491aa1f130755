/// Turns a drawing model into what the 2D view paints: one space for the model and one for each sheet, each with
/// batches of flat lines, filled rings and placed texts. Everything that takes thought happens here, once.

import type { Entity, EntityType, Viewport } from '../../formats/dwg/entities';
import type { Block, DrawingModel, Layout } from '../../formats/dwg/model';
import type { PlotSettings } from '../../formats/dwg/objects';
import { type Affine, applyX, applyY, IDENTITY, multiply } from './affine';
import { displayColor } from './colours';
import { type Batch, type Bounds, type CompiledDrawing, type DrawingLayer, emptyBounds, type Fill, grow, noBounds, type SheetViewport, type Space } from './compiled';
import { inDrawOrder, type ModelParts, modelParts, planOf, shownAs } from './model-parts';
import { DRAW, type DrawContext, type Drawing, type Paint } from './rules';

const DEFAULT_WEIGHT = 0.25; // mm
const BATCH = 20_000; // coordinates, so that what lies outside the window can be left out
/**
 * Budget shared by the model and its sheets: `placed` draws it down and `entity` checks it. The
 * check comes before an entity is drawn, so the one that crosses the limit is still finished.
 */
const MOST = 60_000_000; // coordinates of a drawing
const MOST_COVERS = 200;
const DEEPEST = 32; // blocks inside blocks

/**
 * Used when a rule never asked for a batch: both lists are empty, so the loop in `entity` ends at
 * once. It is shared, so nothing may be pushed to it.
 */
const NO_TEXTS: Pick<Batch, 'texts' | 'textOf'> = { texts: [], textOf: [] };

interface Compiling {
  model: DrawingModel;
  parts: ModelParts;
  layers: Map<string, DrawingLayer>;
  pictures: Map<string, { ref: string; name: string; uses: number }>;
  notes: Set<string>;
  prims: number;
  left: number; // coordinates that may still come
}

/**
 * One job runs through the spaces, the model first, so sheets get what the model leaves of the
 * coordinate budget. Layers, pictures and notes are read only after the last space, because
 * compiling adds to them.
 */
export function compileDrawing(model: DrawingModel): CompiledDrawing {
  const parts = modelParts(model);
  const layers = new Map(model.tables.layers.map((layer): [string, DrawingLayer] => [layer.name, { name: layer.name, color: displayColor(layer.color), off: layer.off || layer.frozen }]));
  const job: Compiling = { model, parts, layers, pictures: new Map(), notes: new Set(), prims: 0, left: MOST };
  const spaces: Space[] = [compileSpace(job, 'model', 'Model', parts.space)];
  for (const { block, layout } of sheets(model, parts)) {
    // The prefix keeps a sheet's key apart from 'model', which `compileSpace` tests to tell the
    // two kinds. An empty handle falls through to the block's record or name.
    const key = `sheet:${layout?.handle || block.record || block.name}`;
    // Without a layout the block's name serves: "*Paper_Space0" becomes "Paper Space0".
    spaces.push(compileSpace(job, key, layout?.name ?? block.name.replace(/^\*/, '').replace('_', ' '), block, layout));
  }
  return { spaces, layers: [...layers.values()].sort((a, b) => a.name.localeCompare(b.name)), pictures: [...job.pictures.values()], prims: job.prims, notes: [...job.notes] };
}

/// The sheets in the order of their tabs. Files before R2000 have paper space without a layout.
function sheets({ layouts, blocks }: DrawingModel, { byRecord, space }: ModelParts): { block: Block; layout?: Layout }[] {
  const found: { block: Block; layout?: Layout }[] = [];
  for (const layout of layouts) {
    const block = byRecord.get(layout.blockRecord);
    // A layout that points to the model's own block is left out, since that block is compiled
    // already.
    if (block && block !== space) found.push({ block, layout });
  }
  if (found.length) return found;
  // A paper space that holds nothing but viewports is not listed here.
  return blocks.filter(({ name, entities }) => /^\*paper_space/i.test(name) && entities.some(({ type }) => type !== 'VIEWPORT')).map((block) => ({ block }));
}

/**
 * The order matters: `finish` needs the entities drawn, and `paperOf` may fall back on the bounds
 * that they have grown. A null block gives an empty space.
 */
export function compileSpace(job: Compiling, key: string, name: string, block: Block | null, layout?: Layout): Space {
  const kind = key === 'model' ? 'model' : 'paper';
  const space: Space = { key, name, kind, bounds: noBounds(), viewports: [], batches: [], images: [], entities: [] };
  const compiler = new SpaceCompiler(job, space);
  const drawn = block ? inDrawOrder(job.parts, block) : [];
  const [entities, views] = kind === 'paper' ? splitViewports(drawn) : [drawn, []];
  for (const entity of entities) compiler.top(entity);
  compiler.finish();
  for (const view of views) {
    const placed = sheetViewport(view);
    if (placed) space.viewports.push(placed);
  }
  if (kind === 'paper') Object.assign(space, paperOf(layout, space.bounds));
  return space;
}

/// The first viewport of a sheet is the sheet itself; neither it nor one that is switched off shows the model.
function splitViewports(entities: readonly Entity[]): [readonly Entity[], Viewport[]] {
  const views = entities.filter((entity): entity is Viewport => entity.type === 'VIEWPORT');
  const sheet = views.find(({ id }) => id === 1) ?? views[0];
  // Only the sheet's own viewport leaves the entity list. The others stay in it and are drawn as
  // entities too, besides becoming windows on the model; a missing status counts as switched on.
  return [entities.filter((entity) => entity !== sheet), views.filter((view) => view !== sheet && !((view.status ?? 0) & 0x20000))];
}

/// The view centre counts in the view's own coordinates: about the target, turned by the twist.
export function sheetViewport({ center, width, height, viewCenter, viewHeight, twist = 0, viewTarget, viewDirection, frozenLayers = [] }: Viewport): SheetViewport | null {
  // `vpMatrix` divides by the view height, so zero must not get through. The negated comparisons
  // turn away NaN as well.
  if (!viewHeight || !(width > 0) || !(height > 0)) return null;
  if (viewDirection && Math.abs(viewDirection.x) + Math.abs(viewDirection.y) > 1e-6 * Math.abs(viewDirection.z)) return null; // not a plan
  const { x = 0, y = 0 } = viewCenter ?? {};
  const [c, s] = [Math.cos(twist), Math.sin(twist)];
  // Turns the view centre back by the twist, the opposite of the turn in `vpMatrix`. With a twist
  // of 90° a centre of (1, 0) gives the target plus (0, -1), which that matrix turns into the
  // paper's x direction again.
  return { cx: center.x, cy: center.y, w: width, h: height, viewHeight, twist, vx: (viewTarget?.x ?? 0) + x * c + y * s, vy: (viewTarget?.y ?? 0) - x * s + y * c, hidden: new Set(frozenLayers) };
}

/// The paper's rectangle in the sheet's units. The lower left corner of what can be printed is the sheet's origin.
function paperOf(layout: Layout | undefined, drawn: Bounds): Pick<Space, 'paper' | 'paperUnit'> {
  const plot = layout?.plot;
  // Without a paper size the sheet is as large as what is drawn on it; with nothing drawn either,
  // both fields stay unset. The bounds are copied so that paper and drawing do not share one
  // object.
  if (!plot?.paperWidth || !plot.paperHeight) return emptyBounds(drawn) ? {} : { paper: { ...drawn }, paperUnit: 'mm' };
  const inches = plot.paperUnits === 0;
  // sizes are in millimetres also where the sheet counts in inches; a sheet drawn larger than its paper is reduced in plotting
  const perUnit = (inches ? 25.4 : 1) * plotScale(plot);
  // Rotation counts quarter turns, so the odd ones swap width and height.
  const turned = (plot.rotation ?? 0) % 2 === 1;
  const [w, h] = turned ? [plot.paperHeight, plot.paperWidth] : [plot.paperWidth, plot.paperHeight];
  const { left = 0, bottom = 0, right = 0, top = 0 } = plot.margins ?? {};
  // The margins at the left and bottom of the turned sheet, picked by quarter turn. A rotation
  // outside 0 to 3 takes the unturned pair.
  const [x, y] = [[left, bottom], [bottom, right], [right, top], [top, left]][plot.rotation ?? 0] ?? [left, bottom];
  const { x: ox = 0, y: oy = 0 } = plot.origin ?? {};
  // With inches, scale 1 and no plot origin, a left margin of 6.35 mm puts the paper's edge at
  // -0.25; a width of 279.4 mm is 11 in, so the right edge lies at 10.75.
  const [minX, minY] = [-(x + ox) / perUnit, -(y + oy) / perUnit];
  return { paper: { minX, minY, maxX: minX + w / perUnit, maxY: minY + h / perUnit }, paperUnit: inches ? 'in' : 'mm' };
}

const STANDARD_SCALE = 16; // flag: the scale is one of the program's list, not the person's own

/// How large a unit of the sheet is on paper.
function plotScale({ flags = 0, scaleFactor = 1, realWorldUnits = 1, drawingUnits = 1 }: PlotSettings): number {
  // Plotting 1 mm for 2 drawing units gives 0.5, so paper 297 mm wide spans 594 units of the
  // sheet.
  const scale = flags & STANDARD_SCALE ? scaleFactor : realWorldUnits / drawingUnits;
  // `paperOf` divides by the result, so zero, negative, NaN and infinite scales count as 1.
  return scale > 1e-9 && scale < 1e9 ? scale : 1;
}

/**
 * Compiles one space: `top` for each entity in drawing order, then `finish` once. `entity` works
 * out paint and transform and hands them to the type's rule, which answers through `line`, `fill`,
 * `batch` or the context's methods; `block` leads back into `entity` for nested content.
 */
class SpaceCompiler implements DrawContext {
  readonly parts: ModelParts;
  /**
   * The space's own bounds, except while something on a layer that is off is drawn; then `hidden`
   * takes its place.
   */
  bounds: Bounds;
  inBlock = false;
  /**
   * Batches that still take primitives, by paint. `cover` empties the map, but the batches stay in
   * the space.
   */
  private readonly open = new Map<string, Batch>();
  /**
   * Coordinates per batch from lines and fills; texts are not counted.
   */
  private readonly sizes = new Map<Batch, number>();
  /**
   * The blocks being drawn, outermost first, by which `block` notices one that contains itself.
   */
  private readonly path: Block[] = [];
  /**
   * A block may be placed many times, so its drawing order is worked out once.
   */
  private readonly ordered = new Map<Block, readonly Entity[]>();
  /**
   * Draws that need the finished bounds; `finish` runs them.
   */
  private readonly later: (() => void)[] = [];
  private readonly hidden = noBounds(); // takes what layers that are off would add
  /**
   * Only `top` moves this on, so whatever a block reference draws belongs to the reference's index
   * in `space.entities`.
   */
  private current = 0; // the entity that primitives belong to
  /**
   * Also the stage given to new batches.
   */
  private covers = 0;

  constructor(
    private readonly job: Compiling,
    private readonly space: Space,
  ) {
    this.parts = job.parts;
    this.bounds = space.bounds;
  }

  top(entity: Entity): void {
    this.current = this.space.entities.push(entity) - 1;
    this.entity(entity, IDENTITY, null);
  }

  /**
   * Endless lines come first so that the batch bounds take them in. Those bounds cover lines and
   * fills but not texts, which is why the view tests texts one by one.
   */
  finish(): void {
    for (const draw of this.later) draw();
    for (const batch of this.space.batches) {
      for (const points of [...batch.lines, ...batch.fills.flatMap(({ rings }) => rings)]) for (let i = 0; i + 1 < points.length; i += 2) grow(batch.bounds, points[i], points[i + 1]);
    }
  }

  entity(entity: Entity, m: Affine, from: Paint | null): void {
    if (entity.invisible) return;
    const rule = DRAW[entity.type] as ((entity: Entity, drawing: Drawing) => void) | undefined;
    if (!rule) return this.skip(entity.type === 'UNKNOWN' ? (entity.dxfName ?? entity.type) : entity.type);
    // From here on entities are dropped, and the set of notes keeps the remark to a single entry.
    if (this.job.left <= 0) return this.skip('the rest (too large)');
    const paint = this.paintOf(entity, from);
    const plane = planeOf(entity);
    // The plane of the extrusion applies first, then the placement in the space.
    const own = plane === IDENTITY ? m : multiply(m, plane);
    const { bounds } = this;
    // Layers that are off are still compiled, as the view can show them later, but they must not
    // stretch the bounds. Entities of a block drawn meanwhile inherit the swap, even on visible
    // layers.
    if (this.isOff(paint.layer)) this.bounds = this.hidden;
    let used: Batch | null = null;
    // Fetched on demand, so that a rule that draws nothing leaves no empty batch behind.
    const batch = () => (used = this.batch(paint));
    rule(entity, {
      ctx: this,
      m: own,
      paint,
      batch,
      line: (points) => this.line(batch(), points, own),
      fill: (rings, pattern) => this.fill(batch(), rings, pattern ?? false, own),
    });
    // Rules push texts without naming their entity. This brings `textOf` level: with three texts
    // and one owner, the current index is pushed twice.
    for (let { texts, textOf } = used ?? NO_TEXTS; textOf.length < texts.length; ) textOf.push(this.current);
    this.bounds = bounds;
  }

  block(block: Block, m: Affine, paint: Paint): void {
    // Without this a block that contains itself would recurse without end. Nesting beyond the
    // limit stops here too and leaves the same note.
    if (this.path.includes(block) || this.path.length >= DEEPEST) return this.skip(`INSERT (${block.name} holds itself)`);
    // Restored rather than set to false, since the block may itself lie inside another.
    const before = this.inBlock;
    this.inBlock = true;
    this.path.push(block);
    let entities = this.ordered.get(block);
    if (!entities) this.ordered.set(block, (entities = inDrawOrder(this.parts, block)));
    for (const entity of entities) this.entity(entity, m, paint);
    this.path.pop();
    this.inBlock = before;
  }

  skip(note: string): void {
    this.job.notes.add(note);
  }

  picture(picture: Space['images'][number]): void {
    const { m, w, h, ref } = picture;
    this.space.images.push(picture);
    // The four corners are transformed one by one, because the matrix may turn the picture.
    for (const [x, y] of [[0, 0], [w, 0], [w, h], [0, h]]) grow(this.bounds, applyX(m, x, y), applyY(m, x, y));
    const { pictures } = this.job;
    // One record for each reference across the spaces; "plans/a.png" is listed as "a.png".
    const record = pictures.get(ref) ?? { ref, name: ref.split(/[\\/]/).pop() ?? ref, uses: 0 };
    record.uses++;
    pictures.set(ref, record);
    this.job.prims++;
  }

  endless(point: { x: number; y: number }, vector: { x: number; y: number }, both: boolean, m: Affine, batch: Batch): void {
    // Taken now, because both fields have moved on by the time `finish` runs the closure.
    const { bounds, current } = this;
    this.later.push(() => {
      const { minX, minY, maxX, maxY } = emptyBounds(bounds) ? { minX: -1, minY: -1, maxX: 1, maxY: 1 } : bounds;
      const [x, y] = [applyX(m, point.x, point.y), applyY(m, point.x, point.y)];
      // The difference of two transformed points, in which the shift of the matrix cancels out.
      const [dx, dy] = [applyX(m, point.x + vector.x, point.y + vector.y) - x, applyY(m, point.x + vector.x, point.y + vector.y) - y];
      const length = Math.hypot(dx, dy);
      if (!length) return;
      // The diagonal plus the way to the centre always leads out of the bounds. For a box of 30 by
      // 40 with the point at its corner that is 50 + 25; with a vector of length 5 the factor is
      // 15.
      const reach = (Math.hypot(maxX - minX, maxY - minY) + Math.hypot((minX + maxX) / 2 - x, (minY + maxY) / 2 - y)) / length;
      this.current = current;
      const back = both ? -reach : 0;
      // Pushed directly, not through `placed`, which would grow the bounds that the other endless
      // lines measure by.
      batch.lines.push([x + dx * back, y + dy * back, x + dx * reach, y + dy * reach]);
      batch.lineOf.push(current);
      this.job.prims++;
    });
  }

  /**
   * What follows must not join a batch from before the cover, so the open ones are forgotten and
   * new ones get a higher stage. Past the limit no further stages begin.
   */
  cover(): void {
    if (this.covers >= MOST_COVERS) return;
    this.covers++;
    this.open.clear();
  }

  /**
   * The style's size times its overall scale, where a scale of 0 counts as 1: an arrow of 2.5 at
   * scale 10 measures 25.
   */
  arrowSize(style: string | undefined): number {
    return this.dimVar(style, 'DIMASZ', 0.18) * (this.dimVar(style, 'DIMSCALE', 1) || 1);
  }
  textSize(style: string | undefined): number {
    return this.dimVar(style, 'DIMTXT', 0.18) * (this.dimVar(style, 'DIMSCALE', 1) || 1);
  }
  private dimVar(style: string | undefined, name: string, missing: number): number {
    const value = this.job.model.tables.dimstyles.find((each) => each.name === style)?.vars[name];
    return typeof value === 'number' ? value : missing;
  }

  private isOff(layer: string): boolean {
    return this.job.layers.get(layer)?.off ?? false;
  }

  /// What an entity is painted with: its own properties, its layer's, or those of the reference that places it.
  private paintOf(entity: Entity, from: Paint | null): Paint {
    const { linetypes } = this.parts;
    const { name, layer, color: shown } = shownAs(this.parts, entity, from);
    // A layer that the table lacks is added, so that it appears in the drawing's list.
    if (!this.job.layers.has(name)) this.job.layers.set(name, { name, color: 'ink', off: false });
    let weight = entity.lineweight ?? -1;
    if (weight === -1) weight = layer?.lineweight ?? -3;
    const linetype = entity.linetype ?? layer?.linetypeName ?? '';
    const dashes = linetype.toLowerCase() === 'byblock' ? (from?.dashes ?? []) : dashesOf(linetypes.get(linetype.toLowerCase()), (entity.ltscale ?? 1) * this.ltscale);
    // -1 was resolved to the layer above, -2 takes the weight of the reference, and other negative
    // values mean the default. The rest are hundredths of a millimetre: 35 becomes 0.35.
    return { layer: name, color: shown, weight: weight === -2 ? (from?.weight ?? DEFAULT_WEIGHT) : weight < 0 ? DEFAULT_WEIGHT : weight / 100, dashes };
  }

  private get ltscale(): number {
    return Number(this.job.model.header.LTSCALE) || 1;
  }

  private batch({ layer, color, weight, dashes }: Paint): Batch {
    const key = `${layer}\n${color}\n${weight}\n${dashes.join()}`;
    let batch = this.open.get(key);
    // Size is tested before adding, so a batch can pass the limit by its last primitive. Its
    // successor takes over the key, while the full one keeps its place in the space.
    if (!batch || (this.sizes.get(batch) ?? 0) > BATCH) {
      batch = { layer, color, weight, dashes, stage: this.covers, bounds: noBounds(), lines: [], lineOf: [], fills: [], fillOf: [], texts: [], textOf: [] };
      this.open.set(key, batch);
      this.space.batches.push(batch);
    }
    return batch;
  }

  private line(batch: Batch, points: readonly number[], m: Affine): void {
    if (points.length < 4) return;
    batch.lines.push(this.placed(batch, points, m));
    batch.lineOf.push(this.current);
    this.job.prims++;
  }

  private fill(batch: Batch, rings: readonly (readonly number[])[], pattern: Fill['pattern'], m: Affine): void {
    batch.fills.push({ rings: rings.map((ring) => this.placed(batch, ring, m)), pattern });
    batch.fillOf.push(this.current);
    this.job.prims++;
  }

  /**
   * Lines and fills pass through here, which keeps bounds, batch size and budget in step with the
   * points.
   */
  private placed(batch: Batch, points: readonly number[], m: Affine): number[] {
    const made = new Array<number>(points.length);
    for (let i = 0; i + 1 < points.length; i += 2) {
      made[i] = applyX(m, points[i], points[i + 1]);
      made[i + 1] = applyY(m, points[i], points[i + 1]);
      grow(this.bounds, made[i], made[i + 1]);
    }
    this.sizes.set(batch, (this.sizes.get(batch) ?? 0) + points.length);
    this.job.left -= points.length;
    return made;
  }
}

/// Types whose coordinates count in the plane of their extrusion. References and dimensions see to it themselves.
const PLANAR = new Set<EntityType>(['CIRCLE', 'ARC', 'TEXT', 'ATTRIB', 'ATTDEF', 'LWPOLYLINE', 'POLYLINE_2D', 'SOLID', 'TRACE', 'HATCH', 'SHAPE']);

function planeOf(entity: Entity): Affine {
  if (!PLANAR.has(entity.type) || !('extrusion' in entity)) return IDENTITY;
  // The height along the extrusion: the entity's own elevation, else the z of its centre, else 0.
  const elevation = 'elevation' in entity ? entity.elevation : 'center' in entity ? (entity.center as { z?: number }).z : 0;
  return planOf(entity.extrusion, elevation);
}

/// Strokes and gaps in turn, in drawing units; a dot is a stroke without length.
function dashesOf(linetype: { elements: { length: number }[] } | undefined, scale: number): readonly number[] {
  const lengths = (linetype?.elements ?? []).map(({ length }) => length * scale);
  // Without a gap the line is solid, which an empty list stands for.
  if (!lengths.some((length) => length < 0)) return [];
  const dashes: number[] = [];
  for (const length of lengths) {
    const gap = length < 0;
    // Strokes belong at even places and gaps at odd ones. Neighbours of one kind are added up, and
    // a leading gap gets a stroke of 0 before it: 5, -2, -3, 4 becomes 5, 5, 4.
    if (gap === (dashes.length % 2 === 1)) dashes.push(Math.abs(length));
    else if (dashes.length) dashes[dashes.length - 1] += Math.abs(length);
    else dashes.push(0, Math.abs(length));
  }
  // A canvas repeats an odd list to make it even, which would swap strokes and gaps in the second
  // round; a closing gap of 0 prevents that.
  return dashes.length % 2 ? [...dashes, 0] : dashes;
}
