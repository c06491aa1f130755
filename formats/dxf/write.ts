/// Writes a drawing model as DXF text: the plain entities that drawings of buildings consist of, on their layers, with
/// sheets and the viewports on them. Records of other types are left out and counted.

import type { Color } from '../dwg/colors';
import type { Dimension, Entity, Hatch } from '../dwg/entities';
import type { Block, DimStyle, DrawingModel, Layout, Point2, Point3 } from '../dwg/model';
import type { PlotSettings } from '../dwg/objects';

export interface WrittenDxf {
  text: string;
  /**
   * Stays empty when every entity was written.
   */
  skipped: Record<string, number>; // entities that were not written, by type
}

/**
 * The kind of value decides how it is written: numbers are formatted by their group code, strings
 * go out as text. Handles are therefore passed as strings.
 */
type Value = string | number;

/**
 * Angles in the model are in radians, those in the file in degrees.
 */
const DEGREES = 180 / Math.PI;
/**
 * Must stay in step with the cases in own: a type listed here without a case there would be
 * written with its common groups only.
 */
const DRAWN = new Set(['LINE', 'LWPOLYLINE', 'CIRCLE', 'ARC', 'TEXT', 'HATCH', 'VIEWPORT', 'INSERT', 'POINT', '3DFACE', 'MTEXT', 'DIMENSION_ALIGNED', 'DIMENSION_LINEAR']);

/// The dimension variables that are written, with their groups.
const DIM_CODES = { DIMSCALE: 40, DIMASZ: 41, DIMEXO: 42, DIMEXE: 44, DIMTXT: 140, DIMTSZ: 142, DIMLFAC: 144, DIMGAP: 147, DIMTIH: 73, DIMTOH: 74, DIMTAD: 77, DIMZIN: 78, DIMDEC: 271, DIMLUNIT: 277 } as const;

/**
 * Every call gets a fresh writer, since lines, handles and counts pile up in it.
 */
export function modelDxf(model: DrawingModel): WrittenDxf {
  return new DxfOut(model).write();
}

/**
 * Holds the state of one run and is good for a single write. Methods append to lines in the order
 * of the file and draw their handles from one counter, so each handle is given out once.
 */
class DxfOut {
  private readonly lines: string[] = [];
  private readonly skipped: Record<string, number> = {};
  /**
   * Has to stand above root and plotStyle: field initialisers run in order, and both of them
   * already draw from this counter.
   */
  private last = 0;
  private readonly root = this.handle(); // the dictionary that all others hang from
  private readonly plotStyle = this.handle(); // "Normal", which every layer names
  private readonly records = new Map<Block, string>(); // handles of block records
  private readonly layouts = new Map<Layout, string>();

  constructor(private readonly model: DrawingModel) {}

  private handle(): string {
    // Handles are hexadecimal and begin at 10, because the first call gives 1 + 15 = 16.
    return (++this.last + 15).toString(16).toUpperCase();
  }

  /// Groups, each a code with its value. A text can't run on over its line.
  private put(...groups: (readonly [code: number, value: Value])[]): void {
    for (const [code, value] of groups) this.lines.push(String(code), typeof value === 'number' ? numberText(code, value) : lineText(value));
  }
  /**
   * The coordinates of a point lie ten codes apart: 10 gives 10, 20 and 30, and 210 gives 210, 220
   * and 230. With flat the third is left out, for points that are two-dimensional in the format.
   */
  private point(code: number, { x, y, z }: Point2 & Partial<Point3>, flat = false): void {
    this.put([code, x], [code + 10, y]);
    if (!flat) this.put([code + 20, z ?? 0]);
  }
  private section(name: string, fill: () => void): void {
    this.put([0, 'SECTION'], [2, name]);
    fill();
    this.put([0, 'ENDSEC']);
  }

  write(): WrittenDxf {
    const { blocks, layouts } = this.model;
    // Block records and layouts get their handles before anything is written, because tables,
    // entities and objects refer to one another in both directions.
    for (const block of blocks) this.records.set(block, this.handle());
    for (const layout of layouts) this.layouts.set(layout, this.handle());
    this.section('CLASSES', () => {});
    this.section('TABLES', () => this.tables());
    this.section('BLOCKS', () => blocks.forEach((block) => this.block(block)));
    this.section('ENTITIES', () => {
      for (const block of blocks) if (isSpace(block)) for (const entity of block.entities) this.entity(entity, this.records.get(block)!, isSheet(block));
    });
    this.section('OBJECTS', () => this.objects());
    // Takes out all that was written and leaves lines empty, so that the header, made last, can be
    // put in front.
    const rest = this.lines.splice(0);
    // the header says which handle comes next
    this.section('HEADER', () => this.header());
    // The empty last item ends the text with a line break after EOF.
    const text = [...this.lines, ...rest, '0', 'EOF', ''].join('\r\n');
    return { text, skipped: this.skipped };
  }

  private header(): void {
    const { version, header } = this.model;
    const { min, max } = this.extents();
    // The handle drawn here is the highest of the file, since all sections but this one are
    // finished and the header draws no more. That makes it a valid seed for new handles.
    this.put([9, '$ACADVER'], [1, version || 'AC1024'], [9, '$DWGCODEPAGE'], [3, 'ANSI_1252'], [9, '$HANDSEED'], [5, this.handle()], [9, '$EXTMIN']);
    this.point(10, min);
    this.put([9, '$EXTMAX']);
    this.point(10, max);
    for (const [name, code] of [['INSUNITS', 70], ['MEASUREMENT', 70], ['LUNITS', 70], ['LTSCALE', 40], ['PSLTSCALE', 70], ['LWDISPLAY', 290]] as const) {
      const value = header[name];
      // A variable that the model lacks is left out instead of being written as 0.
      if (typeof value === 'number') this.put([9, `$${name}`], [code, value]);
    }
    // The header gives variables by kind of value, not by their code in a dimension style: whole
    // numbers under 70, others under 40. DIMTAD (77) and DIMDEC (271) thus go under 70, while
    // DIMSCALE (40) and DIMTXT (140) go under 40.
    for (const [name, code] of Object.entries(DIM_CODES)) if (typeof header[name] === 'number') this.put([9, `$${name}`], [code >= 70 && (code < 140 || code > 147) ? 70 : 40, header[name]]);
    if (typeof header.DIMSTYLE === 'string') this.put([9, '$DIMSTYLE'], [2, header.DIMSTYLE]);
  }

  /**
   * A rough box around model space, used for the header and the first view. An arc counts as its
   * full circle, a text as its insertion point, a polyline by its vertices without bulges; other
   * types don't count.
   */
  private extents(): { min: Point2; max: Point2 } {
    // The reversed infinities let the first point set both corners.
    const [min, max] = [{ x: Infinity, y: Infinity }, { x: -Infinity, y: -Infinity }];
    const grow = ({ x, y }: Point2, by = 0) => {
      Object.assign(min, { x: Math.min(min.x, x - by), y: Math.min(min.y, y - by) });
      Object.assign(max, { x: Math.max(max.x, x + by), y: Math.max(max.y, y + by) });
    };
    for (const entity of this.model.blocks.find(({ name }) => /^\*model_space$/i.test(name))?.entities ?? []) {
      if (entity.type === 'LINE') [entity.start, entity.end].forEach((p) => grow(p));
      else if (entity.type === 'LWPOLYLINE') entity.vertices.forEach((p) => grow(p));
      else if (entity.type === 'CIRCLE' || entity.type === 'ARC') grow(entity.center, entity.radius);
      else if (entity.type === 'TEXT') grow(entity.insert);
    }
    // If nothing was counted, min is still Infinity and the comparison fails; a unit square then
    // keeps infinite numbers out of the view and the header.
    return min.x <= max.x ? { min, max } : { min: { x: 0, y: 0 }, max: { x: 1, y: 1 } };
  }

  // Tables

  private table(name: string, count: number, fill: (table: string) => void): void {
    // The table's handle is passed to fill, because each record has to name its table as owner.
    // The count must agree with the number of records that fill writes.
    const own = this.handle();
    this.put([0, 'TABLE'], [2, name], [5, own], [330, '0'], [100, 'AcDbSymbolTable'], [70, count]);
    fill(own);
    this.put([0, 'ENDTAB']);
  }
  private record(type: string, table: string, subclass: string, name: string, flags: number, own = this.handle()): void {
    // Dimension styles carry their handle in group 105, other records in 5. The default for own
    // draws a new handle at each call.
    this.put([0, type], [type === 'DIMSTYLE' ? 105 : 5, own], [330, table], [100, 'AcDbSymbolTableRecord'], [100, subclass], [2, name], [70, flags]);
  }

  private tables(): void {
    const { layers, linetypes, styles } = this.model.tables;
    const { min, max } = this.extents();
    const [w, h] = [max.x - min.x, max.y - min.y];
    this.table('VPORT', 1, (table) => {
      this.record('VPORT', table, 'AcDbViewportTableRecord', '*Active', 0);
      this.point(10, { x: 0, y: 0 }, true);
      this.point(11, { x: 1, y: 1 }, true);
      this.point(12, { x: (min.x + max.x) / 2, y: (min.y + max.y) / 2 }, true);
      this.point(13, { x: 0, y: 0 }, true);
      this.point(14, { x: 1, y: 1 }, true);
      this.point(15, { x: 1, y: 1 }, true);
      this.point(16, { x: 0, y: 0, z: 1 });
      this.point(17, { x: 0, y: 0, z: 0 });
      // The view is made high enough for the extents at an aspect of 1.5, at least 1, with 5% to
      // spare. Extents of 6000 by 200 give max(200, 4000, 1) × 1.05 = 4200.
      this.put([40, Math.max(h, w / 1.5, 1) * 1.05], [41, 1.5], [42, 50], [43, 0], [44, 0], [50, 0], [51, 0], [71, 0], [72, 1000], [73, 1], [74, 3], [75, 0], [76, 0], [77, 0], [78, 0]);
    });
    // The three standard linetypes are written below in any case, so those of the model are
    // filtered out lest they appear twice; hence also the + 3 in the count.
    const known = linetypes.filter(({ name }) => !/^(byblock|bylayer|continuous)$/i.test(name));
    this.table('LTYPE', known.length + 3, (table) => {
      for (const [name, description] of [['ByBlock', ''], ['ByLayer', ''], ['Continuous', 'Solid line']]) {
        this.record('LTYPE', table, 'AcDbLinetypeTableRecord', name, 0);
        this.put([3, description], [72, 65], [73, 0], [40, 0]);
      }
      for (const { name, description, patternLength, elements } of known) {
        this.record('LTYPE', table, 'AcDbLinetypeTableRecord', name, 0);
        this.put([3, description || name], [72, 65], [73, elements.length], [40, patternLength]);
        // Flags of 0 after each length mark a plain dash or gap.
        for (const { length } of elements) this.put([49, length], [74, 0]);
      }
    });
    // Layer 0 must exist: the begin and end of blocks lie on it, and so do entities without a
    // layer.
    const zero = { name: '0', color: { index: 7 } as Color, off: false, frozen: false, locked: false, plot: true, lineweight: -3, linetypeName: 'Continuous' };
    const all = layers.some(({ name }) => name === '0') ? layers : [zero, ...layers];
    this.table('LAYER', all.length, (table) => {
      for (const { name, color, off, frozen, locked, plot, lineweight, linetypeName = 'Continuous' } of all) {
        this.record('LAYER', table, 'AcDbLayerTableRecord', name, (frozen ? 1 : 0) + (locked ? 4 : 0));
        // A negative colour switches the layer off. Index 0 is replaced by 7, as 0 could not carry
        // the sign: a layer that is off with index 0 gets -7.
        this.put([62, (color.index || 7) * (off ? -1 : 1)]);
        // Only the lower 24 bits, red, green and blue, belong in this group.
        if (color.rgb !== undefined) this.put([420, color.rgb & 0xffffff]);
        this.put([6, linetypeName]);
        // A layer without this group counts as plotted, so only the exception is written.
        if (!plot) this.put([290, 0]);
        // Points at the placeholder object that objects() writes under the name "Normal".
        this.put([370, lineweight], [390, this.plotStyle]);
      }
    });
    // Texts without a style name "Standard", so the table must have it. The name is compared
    // without regard to case, to avoid a second entry beside "STANDARD".
    const fonts = styles.some(({ name }) => /^standard$/i.test(name)) ? styles : [{ name: 'Standard', flags: 0, height: 0, widthFactor: 1, oblique: 0, generation: 0, lastHeight: 2.5, font: 'arial.ttf', bigFont: '' }, ...styles];
    this.table('STYLE', fonts.length, (table) => {
      for (const style of fonts) {
        // Keeps bit 1 for shape files and bit 4 for vertical text and drops the rest.
        this.record('STYLE', table, 'AcDbTextStyleTableRecord', style.name, style.flags & 5);
        // A width factor or last height of 0 is replaced too, not only a missing one.
        this.put([40, style.height], [41, style.widthFactor || 1], [50, style.oblique * DEGREES], [71, style.generation], [42, style.lastHeight || 2.5], [3, style.font || 'txt'], [4, style.bigFont]);
      }
    });
    this.table('VIEW', 0, () => {});
    this.table('UCS', 0, () => {});
    this.table('APPID', 1, (table) => this.record('APPID', table, 'AcDbRegAppTableRecord', 'ACAD', 0));
    // Written without table(), because this table needs a subclass of its own between the count
    // and the first record.
    const dims = this.handle();
    const styled = this.model.tables.dimstyles;
    // Dimensions without a style fall back to "Standard", so it is added when the model has none.
    const dimstyles = styled.some(({ name }) => /^standard$/i.test(name)) ? styled : [{ name: 'Standard', vars: {} as DimStyle['vars'] }, ...styled];
    this.put([0, 'TABLE'], [2, 'DIMSTYLE'], [5, dims], [330, '0'], [100, 'AcDbSymbolTable'], [70, dimstyles.length], [100, 'AcDbDimStyleTable'], [71, 0]);
    for (const { name, vars } of dimstyles) {
      this.record('DIMSTYLE', dims, 'AcDbDimStyleTableRecord', name, 0);
      // Here the codes are used as they stand in DIM_CODES, unlike in the header.
      for (const [variable, code] of Object.entries(DIM_CODES)) if (typeof vars[variable] === 'number') this.put([code, vars[variable]]);
    }
    this.put([0, 'ENDTAB']);
    this.table('BLOCK_RECORD', this.records.size, (table) => {
      // Uses the handles given out at the start of write, which blocks and entities name as their
      // owner.
      for (const [block, own] of this.records) {
        // A block that belongs to a sheet or to model space points at its layout, and the layout
        // points back at it in objects(); for other blocks the handle is 0.
        const layout = this.model.layouts.find(({ blockRecord }) => blockRecord === block.record);
        this.put([0, 'BLOCK_RECORD'], [5, own], [330, table], [100, 'AcDbSymbolTableRecord'], [100, 'AcDbBlockTableRecord'], [2, block.name], [340, layout ? this.layouts.get(layout)! : '0']);
        // Group 70 is the insertion unit here, not flags. All blocks take the unit of the drawing,
        // or 0 if the header has no number for it.
        this.put([70, Number(this.model.header.INSUNITS) || 0], [280, 1], [281, 0]);
      }
    });
  }

  // Blocks and entities

  private block(block: Block): void {
    const owner = this.records.get(block)!;
    // Numbered paper spaces, such as "*Paper_Space0", hold the sheets that aren't shown. Their
    // entities need the paper mark as well, although they are written inside the block.
    const paper = isSheet(block) || /^\*paper_space\d/i.test(block.name);
    // Begin and end of a block are entities of their own: each takes a new handle, and both belong
    // to the block record.
    const head = (type: string) => {
      this.put([0, type], [5, this.handle()], [330, owner], [100, 'AcDbEntity']);
      if (paper) this.put([67, 1]);
      this.put([8, '0'], [100, type === 'BLOCK' ? 'AcDbBlockBegin' : 'AcDbBlockEnd']);
    };
    head('BLOCK');
    this.put([2, block.name], [70, block.flags]);
    this.point(10, block.base);
    this.put([3, block.name], [1, '']);
    // what stands in model space and on the sheet shown comes in a section of its own
    if (!isSpace(block)) for (const entity of block.entities) this.entity(entity, owner, paper);
    head('ENDBLK');
  }

  private entity(entity: Entity, owner: string, paper: boolean): void {
    // The test comes before any output, so a skipped entity takes no handle and leaves no
    // half-written record behind.
    if (!DRAWN.has(entity.type)) {
      this.skipped[entity.type] = (this.skipped[entity.type] ?? 0) + 1;
      return;
    }
    const { layer, linetype, color, lineweight, ltscale } = entity;
    // Both kinds of dimension share one type name; the subclasses written in dimension() tell them
    // apart.
    this.put([0, entity.type.startsWith('DIMENSION') ? 'DIMENSION' : entity.type], [5, this.handle()], [330, owner], [100, 'AcDbEntity']);
    if (paper) this.put([67, 1]);
    this.put([8, layer || '0']);
    if (linetype) this.put([6, linetype]);
    // 256 means "by layer", which is what a missing group says already. Index 0, "by block", does
    // have to be written.
    if (color?.index !== undefined && color.index !== 256) this.put([62, color.index]);
    if (color?.rgb !== undefined) this.put([420, color.rgb & 0xffffff]);
    // -1 is "by layer" again and can be left out.
    if (lineweight !== undefined && lineweight !== -1) this.put([370, lineweight]);
    if (ltscale && ltscale > 0 && ltscale !== 1) this.put([48, ltscale]);
    this.own(entity);
  }

  /**
   * Writes the groups special to each type after the common ones. The subclass markers must come
   * before the groups that belong to them.
   */
  private own(entity: Entity): void {
    switch (entity.type) {
      case 'LINE':
        this.put([100, 'AcDbLine']);
        this.point(10, entity.start);
        this.point(11, entity.end);
        break;
      case '3DFACE':
        this.put([100, 'AcDbFace']);
        // The corners take the codes 10, 11, 12 and so on, each with its y and z ten and twenty
        // above.
        entity.points.forEach((p, i) => this.point(10 + i, p));
        if (entity.invisibleEdges) this.put([70, entity.invisibleEdges]);
        break;
      case 'POINT':
        this.put([100, 'AcDbPoint']);
        this.point(10, entity.position);
        break;
      case 'CIRCLE':
      case 'ARC':
        this.put([100, 'AcDbCircle']);
        this.point(10, entity.center);
        this.put([40, entity.radius]);
        // An arc is a circle with a second subclass that adds the two angles.
        if (entity.type === 'ARC') this.put([100, 'AcDbArc'], [50, entity.startAngle * DEGREES], [51, entity.endAngle * DEGREES]);
        break;
      case 'LWPOLYLINE':
        // The number of vertices comes ahead of them. Bit 1 closes the line, and bit 128 runs the
        // linetype on through the vertices, so both together give 129.
        this.put([100, 'AcDbPolyline'], [90, entity.vertices.length], [70, (entity.closed ? 1 : 0) + (entity.plinegen ? 128 : 0)], [43, entity.constantWidth], [38, entity.elevation]);
        for (const vertex of entity.vertices) {
          this.point(10, vertex, true);
          // The bulge follows its own vertex; a vertex without one starts a straight segment.
          if (vertex.bulge) this.put([42, vertex.bulge]);
        }
        break;
      case 'TEXT': {
        // Only text that isn't left-aligned on its baseline is placed by the second point, so only
        // then is it written.
        const moved = entity.hAlign !== 0 || entity.vAlign !== 0;
        this.put([100, 'AcDbText']);
        this.point(10, entity.insert);
        this.put([40, entity.height], [1, entity.value], [50, entity.rotation * DEGREES], [41, entity.widthFactor ?? 1], [7, entity.style ?? 'Standard'], [72, entity.hAlign]);
        if (moved) this.point(11, entity.align);
        // The format repeats the subclass of texts before the vertical alignment.
        this.put([100, 'AcDbText'], [73, entity.vAlign]);
        break;
      }
      case 'MTEXT':
        this.put([100, 'AcDbMText']);
        this.point(10, entity.insert);
        // Line breaks become \P here, since put would turn them into spaces and merge the
        // paragraphs.
        this.put([40, entity.height], [41, entity.width], [71, entity.attach], [72, 5], [1, entity.value.replace(/\r?\n/g, '\\P')], [7, entity.style ?? 'Standard'], [50, (entity.rotation ?? 0) * DEGREES]);
        break;
      case 'INSERT':
        this.put([100, 'AcDbBlockReference'], [2, entity.block]);
        this.point(10, entity.insert);
        this.put([41, entity.scale.x], [42, entity.scale.y], [43, entity.scale.z], [50, entity.rotation * DEGREES]);
        // Without this group the direction is the z axis, so it is needed only for inserts that
        // are tilted or mirrored.
        if (entity.extrusion && entity.extrusion.z !== 1) this.point(210, entity.extrusion);
        break;
      case 'HATCH':
        this.hatch(entity);
        break;
      case 'DIMENSION_ALIGNED':
      case 'DIMENSION_LINEAR':
        this.dimension(entity);
        break;
      case 'VIEWPORT': {
        // A port without a view of its own shows its own area of paper at full size. Otherwise
        // height to viewHeight is the scale: 60 to 3000 is 1 : 50.
        const { center, width, height, id = 1, viewCenter = center, viewHeight = height } = entity;
        this.put([100, 'AcDbViewport']);
        this.point(10, center);
        this.put([40, width], [41, height], [68, id], [69, id]);
        this.point(12, viewCenter, true);
        this.point(13, { x: 0, y: 0 }, true);
        this.point(14, { x: 10, y: 10 }, true);
        this.point(15, { x: 10, y: 10 }, true);
        this.point(16, entity.viewDirection ?? { x: 0, y: 0, z: 1 });
        this.point(17, entity.viewTarget ?? { x: 0, y: 0, z: 0 });
        this.put([42, entity.lensLength ?? 50], [43, 0], [44, 0], [45, viewHeight], [50, 0], [51, (entity.twist ?? 0) * DEGREES], [72, 1000], [90, entity.status ?? 0x8060], [1, ''], [281, 0], [71, 1], [74, 0]);
        this.point(110, { x: 0, y: 0 });
        this.point(111, { x: 1, y: 0 });
        this.point(112, { x: 0, y: 1 });
        this.put([79, 0], [146, 0]);
      }
    }
  }

  private dimension({ type, block = '', defPoint, textMid, text, attach = 5, measurement, dimstyle = 'Standard', xline1, xline2, angle = 0 }: Dimension): void {
    const zero = { x: 0, y: 0, z: 0 };
    this.put([100, 'AcDbDimension'], [2, block]);
    this.point(10, defPoint ?? zero);
    this.point(11, textMid);
    // The type is 1 for aligned and 0 for rotated dimensions; 32 says that the block with the
    // drawn picture belongs to this dimension alone. Aligned ones thus get 33, linear ones 32.
    this.put([70, (type === 'DIMENSION_ALIGNED' ? 1 : 0) + 32], [1, text], [71, attach]);
    if (measurement !== undefined) this.put([42, measurement]);
    this.put([3, dimstyle], [100, 'AcDbAlignedDimension']);
    this.point(13, xline1 ?? zero);
    this.point(14, xline2 ?? zero);
    // A linear dimension is written as an aligned one first, then gets its angle and a further
    // subclass.
    if (type === 'DIMENSION_LINEAR') this.put([50, angle * DEGREES], [100, 'AcDbRotatedDimension']);
  }

  private hatch(entity: Hatch): void {
    const { loops, pattern, solid, lines = [], scale = 1, angle = 0, double, patternType, style } = entity;
    this.put([100, 'AcDbHatch']);
    this.point(10, { x: 0, y: 0, z: entity.elevation });
    this.point(210, { x: 0, y: 0, z: 1 });
    // Only loops given as polylines are written, and bit 2 marks them as such. The count in group
    // 91 must therefore be taken from this list and not from loops.
    const drawn = loops.flatMap(({ flags, polyline }) => (polyline ? [{ flags: flags | 2, polyline }] : []));
    this.put([2, pattern], [70, solid ? 1 : 0], [71, 0], [91, drawn.length]);
    for (const { flags, polyline: { vertices, closed } } of drawn) {
      // One bulge in a loop makes every vertex carry one: group 72 announces them for the whole
      // loop, so straight segments write 0.
      const curved = vertices.some(({ bulge }) => bulge);
      this.put([92, flags], [72, curved ? 1 : 0], [73, closed ? 1 : 0], [93, vertices.length]);
      for (const vertex of vertices) {
        this.point(10, vertex, true);
        if (curved) this.put([42, vertex.bulge ?? 0]);
      }
      // No source objects are linked to the loop.
      this.put([97, 0]);
    }
    this.put([75, style], [76, patternType]);
    // Angle, scale and pattern lines belong to patterned hatches only; a solid fill goes straight
    // on to the seed points, of which there are none.
    if (!solid) {
      this.put([52, angle * DEGREES], [41, scale], [77, double ? 1 : 0], [78, lines.length]);
      // The number of dashes comes ahead of them, and 0 stands for an unbroken line.
      for (const { angle: turn, base, offset, dashes } of lines) this.put([53, turn * DEGREES], [43, base.x], [44, base.y], [45, offset.x], [46, offset.y], [79, dashes.length], ...dashes.map((dash) => [49, dash] as const));
    }
    this.put([98, 0]);
  }

  // Objects

  private dictionary(own: string, owner: string, entries: readonly (readonly [string, string])[]): void {
    this.put([0, 'DICTIONARY'], [5, own], [330, owner], [100, 'AcDbDictionary'], [281, 1]);
    for (const [name, handle] of entries) this.put([3, name], [350, handle]);
  }

  private objects(): void {
    // All handles are drawn ahead, because the root dictionary names its children before they are
    // written.
    const [groups, layouts, styles] = [this.handle(), this.handle(), this.handle()];
    const named = this.model.objects.flatMap((object) => (object.type === 'PLOTSETTINGS' ? [{ plot: object.plot, own: this.handle() }] : []));
    const setups = this.handle();
    this.dictionary(this.root, '0', [['ACAD_GROUP', groups], ['ACAD_LAYOUT', layouts], ['ACAD_PLOTSETTINGS', setups], ['ACAD_PLOTSTYLENAME', styles]]);
    this.dictionary(setups, this.root, named.map(({ plot, own }) => [plot.pageSetupName ?? '', own]));
    for (const { plot, own } of named) {
      this.put([0, 'PLOTSETTINGS'], [5, own], [330, setups]);
      this.plotSettings(plot);
    }
    this.dictionary(groups, this.root, []);
    this.dictionary(layouts, this.root, [...this.layouts].map(([{ name }, own]) => [name, own]));
    // "Normal" is both the one entry and the default, so a layer's plot style leads to the
    // placeholder below.
    this.put([0, 'ACDBDICTIONARYWDFLT'], [5, styles], [330, this.root], [100, 'AcDbDictionary'], [281, 1], [3, 'Normal'], [350, this.plotStyle], [100, 'AcDbDictionaryWithDefault'], [340, this.plotStyle]);
    this.put([0, 'ACDBPLACEHOLDER'], [5, this.plotStyle], [330, styles]);
    for (const [layout, own] of this.layouts) {
      // A layout finds its block by the handle in the model; the file gets the new handle of the
      // block record, or 0 if no block matches.
      const block = this.model.blocks.find(({ record }) => record === layout.blockRecord);
      this.put([0, 'LAYOUT'], [5, own], [330, layouts]);
      this.plotSettings(layout.plot);
      this.put([100, 'AcDbLayout'], [1, layout.name], [70, 1], [71, layout.tabOrder]);
      this.point(10, { x: 0, y: 0 }, true);
      // The limits are the paper itself, 420 by 297 if the size isn't known.
      this.point(11, { x: layout.plot.paperWidth ?? 420, y: layout.plot.paperHeight ?? 297 }, true);
      this.point(12, { x: 0, y: 0 });
      // A minimum far above the maximum says that no extents have been worked out.
      this.point(14, { x: 1e20, y: 1e20, z: 1e20 });
      this.point(15, { x: -1e20, y: -1e20, z: -1e20 });
      this.put([146, 0]);
      this.point(13, { x: 0, y: 0 });
      this.point(16, { x: 1, y: 0 });
      this.point(17, { x: 0, y: 1 });
      this.put([76, 0], [330, block ? this.records.get(block)! : '0']);
    }
  }

  private plotSettings(plot: PlotSettings): void {
    // Shared by named page setups and layouts. Whatever the model leaves out gets a default, so
    // the record has the same groups each time.
    const { margins = { left: 0, bottom: 0, right: 0, top: 0 }, origin = { x: 0, y: 0 }, windowMin = { x: 0, y: 0 }, windowMax = { x: 0, y: 0 } } = plot;
    this.put(
      [100, 'AcDbPlotSettings'], [1, plot.pageSetupName ?? ''], [2, plot.printer ?? 'none_device'], [4, plot.paperSize ?? ''], [6, ''],
      [40, margins.left], [41, margins.bottom], [42, margins.right], [43, margins.top], [44, plot.paperWidth ?? 0], [45, plot.paperHeight ?? 0], [46, origin.x], [47, origin.y],
      [48, windowMin.x], [49, windowMin.y], [140, windowMax.x], [141, windowMax.y], [142, plot.realWorldUnits ?? 1], [143, plot.drawingUnits ?? 1],
      [70, plot.flags ?? 688], [72, plot.paperUnits ?? 1], [73, plot.rotation ?? 0], [74, plot.plotType ?? 5], [7, plot.styleSheet ?? ''], [75, plot.scaleType ?? 16], [147, plot.scaleFactor ?? 1], [148, 0], [149, 0],
    );
  }
}

/**
 * Matches the name without a number only, so "*Paper_Space0" isn't taken for the sheet shown.
 */
const isSheet = ({ name }: Block) => /^\*paper_space$/i.test(name);
/**
 * The entities of these blocks go into the ENTITIES section, while block() writes those of the
 * others; both must use this same test, or entities would be lost or doubled.
 */
const isSpace = (block: Block) => isSheet(block) || /^\*model_space$/i.test(block.name);

/**
 * Codes whose values are whole numbers in the format; numbers under other codes are written with a
 * decimal point or an exponent.
 */
const INTEGER = (code: number) => (code >= 60 && code <= 99) || (code >= 170 && code <= 179) || (code >= 270 && code <= 299) || (code >= 370 && code <= 389) || (code >= 420 && code <= 429);

function numberText(code: number, value: number): string {
  if (INTEGER(code)) return String(Math.round(value));
  // NaN and the infinities have no form in the file and become 0.
  const text = String(Number.isFinite(value) ? value : 0);
  // Real values keep a decimal point: 5 under group 40 becomes "5.0", while under group 70 it has
  // gone out as "5" already. Texts such as "0.25" or "1e-7" stay as they are.
  return /^-?\d+$/.test(text) ? `${text}.0` : text;
}

/// A caret begins a control character, and a line break would end the group.
const lineText = (value: string): string => value.replace(/\r\n?|\n/g, ' ').replace(/\p{Cc}/gu, '').replaceAll('^', '^ ');
