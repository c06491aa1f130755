/// Draw lists as CAD drawings: model space at true size, and sheets on which viewports show it at scale. Lists are in
/// millimetres on paper; each is put into a space so many times larger.

import { rgbOf, type DrawItem, type DrawnDimension, type PagePoint } from '../pdf/draw-list';
import { uncovered } from '../pdf/uncovered';
import { nearestAci, type Color } from './colors';
import type { Dimension, Entity, EntityCommon, Hatch } from './entities';
import { newModel, type Block, type DimStyle, type DrawingModel, type Layer, type Layout, type Linetype, type PlotSettings, type Point3 } from './model';

/// How a list lies in a space.
export interface CadPlace {
  times: number; // paper to the space: 50 for model space at 1 : 50, 1 for a sheet
  x: number; // mm in the space where the list's origin lies
  y: number;
}

export interface CadViewport {
  box: readonly [x0: number, y0: number, x1: number, y1: number]; // mm on the sheet
  ratio: number;
  at: readonly [x: number, y: number]; // mm in model space that its middle shows
}

export interface CadSheet {
  name: string;
  w: number; // mm
  h: number;
  items: readonly DrawItem[];
  viewports: readonly CadViewport[];
  setup?: string; // name of its page setup
  styleSheet?: string; // of its plot styles
  plot?: PlotSettings; // in place of what follows from its size
}

export interface CadOptions {
  metric?: boolean; // in millimetres, else in inches
  ratio?: number; // the scale that dashes are made for where somebody draws on
  nameOf?: (layer: string) => string;
  plots?: { named: readonly PlotSettings[]; space?: PlotSettings }; // page setups by name, and that of model space
}

const CAPITAL = (25.4 / 72) * 0.718; // mm that a point of text size makes capitals high
const TONE = 0.85; // lighter areas only hide what lies under them
/// The widths that drawings know, in hundredths of a millimetre.
const WIDTHS = [0, 5, 9, 13, 15, 18, 20, 25, 30, 35, 40, 50, 53, 60, 70, 80, 90, 100, 106, 120, 140, 158, 200, 211];
export const lineweightOf = (mm: number): number => WIDTHS.reduce((best, each) => (Math.abs(each - mm * 100) < Math.abs(best - mm * 100) ? each : best));

export class CadOut {
  readonly counts: Record<string, number> = {}; // what a drawing does not take
  private readonly space: Entity[] = [];
  private readonly sheets: CadSheet[] = [];
  private readonly onSheets: Entity[][] = [];
  private readonly linetypes = new Map<string, Linetype>();
  private readonly dims: Pick<Block, 'name' | 'entities'>[] = [];
  private readonly dimstyles = new Map<string, DimStyle>();
  private readonly layers = new Map<string, Map<number, number>>(); // lines of each width, by layer
  private readonly unit: number; // drawing units for a millimetre
  private readonly ratio: number;
  private readonly nameOf: (layer: string) => string;
  private readonly plots: CadOptions['plots'];

  constructor({ metric = true, ratio = 100, nameOf = (layer) => layer, plots }: CadOptions = {}) {
    this.unit = metric ? 1 : 1 / 25.4;
    this.ratio = ratio;
    this.nameOf = nameOf;
    this.plots = plots;
  }

  /// Puts a list into model space.
  draw(items: readonly DrawItem[], place: CadPlace, layer = '0'): void {
    this.put(this.space, items, place, layer);
  }

  sheet(sheet: CadSheet, layer = '0'): void {
    const entities: Entity[] = [];
    this.put(entities, sheet.items, { times: 1, x: 0, y: 0 }, layer);
    this.sheets.push(sheet);
    this.onSheets.push(entities);
  }

  private put(to: Entity[], items: readonly DrawItem[], place: CadPlace, layer: string): void {
    const shown = uncovered(items);
    for (let i = 0; i < shown.length; i++) {
      const { dim, layer: own = layer } = shown[i];
      let end = i + 1;
      while (dim && shown[end]?.dim === dim) end++;
      const entities = shown.slice(i, end).flatMap((item) => this.entitiesOf(item, place, own));
      const made = dim && this.dimensionOf(dim, entities, place, own);
      to.push(...(made ? [made] : entities));
      i = end - 1;
    }
  }

  /// A dimension that can be moved and stretched. What draws it stands in a block of its own. One without its figure, as
  /// at the edge of a crop, stays lines.
  private dimensionOf({ a, b, line, text, height }: DrawnDimension, entities: Entity[], { times, x, y }: CadPlace, layer: string): Dimension | null {
    const figure = entities.find((each) => each.type === 'TEXT');
    if (!figure) return null;
    const at = ([px, py]: PagePoint): Point3 => ({ x: (px * times + x) * this.unit, y: (py * times + y) * this.unit, z: 0 });
    const [xline1, xline2] = [at(a), at(b)];
    const measurement = Math.hypot(xline2.x - xline1.x, xline2.y - xline1.y);
    const block = `*D${this.dims.length + 1}`;
    this.dims.push({ name: block, entities });
    return {
      type: 'DIMENSION_ALIGNED', handle: '', layer: this.named(layer), dimType: 1, flags1: 0, block, dimstyle: this.dimstyleOf(times, height, figure.value),
      text: isMeasured(figure.value, measurement, this.unit === 1) ? '' : figure.value, textMid: at(text), elevation: 0, attach: 5, measurement, defPoint: at(line), xline1, xline2, obliqueAngle: 0,
    };
  }

  /// One for each scale, size and way of writing, so that a dimension that is changed looks as before.
  private dimstyleOf(times: number, height: number, figure: string): string {
    const metric = this.unit === 1;
    const [, places = ''] = /^\d+[.,](\d+)$/.exec(figure) ?? [];
    const mm = (paper: number) => paper * this.unit;
    const vars = {
      DIMSCALE: times, DIMTXT: mm(Math.round(height * 100) / 100), DIMASZ: 0, DIMTSZ: mm(0.9), DIMEXO: mm(1), DIMEXE: mm(1), DIMGAP: mm(0.7), DIMTIH: 0, DIMTOH: 0, DIMTAD: 1,
      // figures in metres stand in a drawing of millimetres
      DIMLFAC: metric && places ? 0.001 : 1, DIMZIN: metric ? 0 : 3, DIMDEC: metric ? places.length : 4, DIMLUNIT: metric ? 2 : 4,
    };
    const key = JSON.stringify(vars);
    const known = this.dimstyles.get(key);
    if (known) return known.name;
    const like = `1-${Math.round(times)}`;
    const n = [...this.dimstyles.values()].filter(({ name }) => name.split(' ')[0] === like).length;
    const made = { handle: '', name: n ? `${like} ${n + 1}` : like, flags: 0, vars };
    this.dimstyles.set(key, made);
    return made.name;
  }

  private count(what: string): [] {
    this.counts[what] = (this.counts[what] ?? 0) + 1;
    return [];
  }

  private entitiesOf(item: DrawItem, { times, x: ox, y: oy }: CadPlace, layer: string): Entity[] {
    const k = this.unit;
    const at = ([x, y]: PagePoint): Point3 => ({ x: (x * times + ox) * k, y: (y * times + oy) * k, z: 0 });
    const common = (colour: Color | undefined, dash?: readonly number[]): EntityCommon => ({
      handle: '',
      layer: this.named(layer),
      ...(colour && { color: colour }),
      ...(dash?.length && { linetype: this.linetypeOf(dash), ...(times !== this.ratio && { ltscale: times / this.ratio }) }),
    });
    if (item.t === 'image') return this.count('pictures');
    if (item.t === 'text') {
      const hAlign = { left: 0, center: 1, right: 2 }[item.align ?? 'center'];
      const insert = at([item.x, item.y]);
      if (!item.s.trim() || !finite(insert) || !(item.size > 0)) return [];
      return [{ type: 'TEXT', ...common(greyOf(item.g)), insert, align: insert, elevation: 0, height: item.size * CAPITAL * times * k, rotation: item.rot ?? 0, widthFactor: 1, value: item.s, style: item.bold ? 'Bold' : 'Standard', hAlign, vAlign: 0 }];
    }
    if (item.t === 'fill') {
      const loops = item.polys.map((ring) => ring.map(at).filter(finite)).filter((ring) => ring.length > 2);
      if (!loops.length) return [];
      if (!item.hatch && !item.color && (item.g ?? 0) >= TONE) return this.count('white');
      return [hatchOf(common(colourOf(item.color) ?? greyOf(item.g)), loops, k, item.hatch && { cross: item.hatch.cross, gap: item.hatch.gap * times * k })];
    }
    const closed = item.pts.length > 3 && near(item.pts[0], item.pts[item.pts.length - 1]);
    const points = (closed ? item.pts.slice(0, -1) : item.pts).map(at).filter(finite);
    if (points.length < 2) return [];
    const width = lineweightOf(item.w);
    const widths = this.layers.get(this.named(layer))!;
    widths.set(width, (widths.get(width) ?? 0) + 1);
    const own = { ...common(colourOf(item.color) ?? greyOf(item.g), item.dash), lineweight: width };
    if (points.length === 2) return [{ type: 'LINE', ...own, start: points[0], end: points[1] }];
    const round = roundOf(points, closed);
    if (round) return [{ ...own, ...round }];
    return [{ type: 'LWPOLYLINE', ...own, flags: closed ? 1 : 0, closed, plinegen: false, constantWidth: 0, elevation: 0, vertices: points.map(({ x, y }) => ({ x, y, bulge: 0 })) }];
  }

  private named(layer: string): string {
    const name = cleanName(this.nameOf(layer)) || '0';
    if (!this.layers.has(name)) this.layers.set(name, new Map());
    return name;
  }

  private linetypeOf(dash: readonly number[]): string {
    const lengths = (dash.length % 2 ? [...dash, ...dash] : dash).map((length, i) => (i % 2 ? -length : length) * this.unit);
    const key = lengths.join();
    let known = this.linetypes.get(key);
    if (!known) {
      const elements = lengths.map((length) => ({ length, shape: 0, offset: { x: 0, y: 0 }, scale: 1, rotation: 0, flags: 0 }));
      known = { handle: '', name: `DASH${this.linetypes.size + 1}`, flags: 0, description: dash.map((length) => Math.round(length * 100) / 100).join(' '), patternLength: lengths.reduce((sum, each) => sum + Math.abs(each), 0), alignment: 65, elements };
      this.linetypes.set(key, known);
    }
    return known.name;
  }

  /// The drawing. Lines of a layer's usual width take it from the layer.
  model(version = 'AC1024'): DrawingModel {
    const model = newModel(version);
    const usual = new Map<string, number>();
    for (const [name, widths] of this.layers) usual.set(name, [...widths].sort((a, b) => b[1] - a[1])[0]?.[0] ?? -3);
    const byLayer = (entity: Entity): Entity => (entity.lineweight === usual.get(entity.layer) ? { ...entity, lineweight: -1 } : entity);
    const block = (name: string, record: string, entities: Entity[]): Block => ({ name, handle: '', record, base: { x: 0, y: 0, z: 0 }, flags: 0, xrefPath: '', description: '', entities });
    const records = this.sheets.map((_, i) => (0x100 + i).toString(16).toUpperCase());
    model.tables.layers = [...usual].map(([name, lineweight]): Layer => ({ handle: '', name, flags: 0, color: { index: 7 }, off: false, frozen: false, frozenInNewViewports: false, locked: false, plot: true, lineweight, linetypeName: 'Continuous' }));
    // frames of viewports are no part of a print
    if (this.sheets.length) model.tables.layers.push({ handle: '', name: PORTS, flags: 0, color: { index: 8 }, off: false, frozen: false, frozenInNewViewports: false, locked: false, plot: false, lineweight: -3, linetypeName: 'Continuous' });
    model.tables.linetypes = [...this.linetypes.values()];
    const style = (name: string, font: string) => ({ handle: '', name, flags: 0, height: 0, widthFactor: 1, oblique: 0, generation: 0, lastHeight: 2.5 * this.unit, font, bigFont: '', shapeFile: false });
    model.tables.styles = [style('Standard', 'arial.ttf'), style('Bold', 'arialbd.ttf')];
    model.tables.dimstyles = [...this.dimstyles.values()];
    model.blocks = [block('*Model_Space', 'F0', this.space.map(byLayer)), ...this.sheets.map((sheet, i) => block(i ? `*Paper_Space${i - 1}` : '*Paper_Space', records[i], [...this.portsOf(sheet), ...this.onSheets[i].map(byLayer)])), ...this.dims.map(({ name, entities }, i) => ({ ...block(name, (0x10000 + i).toString(16).toUpperCase(), entities.map(byLayer)), flags: 1 }))];
    model.layouts = [{ handle: '', name: 'Model', tabOrder: 0, plot: this.plots?.space ?? { flags: 1024 }, blockRecord: 'F0' }, ...this.sheets.map((sheet, i) => layoutOf(sheet, i + 1, records[i]))];
    model.objects = (this.plots?.named ?? []).map((plot) => ({ type: 'PLOTSETTINGS', handle: '', plot }));
    const metric = this.unit === 1;
    // new dimensions begin like those that are there
    const [first] = this.dimstyles.values();
    model.header = { ...(first && { ...first.vars, DIMSTYLE: first.name }), INSUNITS: metric ? 4 : 1, MEASUREMENT: metric ? 1 : 0, LUNITS: metric ? 2 : 4, LTSCALE: this.ratio, PSLTSCALE: 0, LWDISPLAY: 1 };
    for (const { entities } of model.blocks) for (const { type } of entities) model.report.counts[type] = (model.report.counts[type] ?? 0) + 1;
    return model;
  }

  /// The first viewport of a sheet is the sheet itself.
  private portsOf({ w, h, viewports }: CadSheet): Entity[] {
    const k = this.unit;
    const port = (id: number, [x0, y0, x1, y1]: CadViewport['box'], height: number, [x, y]: readonly [number, number]): Entity => ({
      type: 'VIEWPORT', handle: '', layer: PORTS, id, center: { x: ((x0 + x1) / 2) * k, y: ((y0 + y1) / 2) * k, z: 0 }, width: (x1 - x0) * k, height: (y1 - y0) * k,
      viewHeight: height * k, viewCenter: { x: x * k, y: y * k }, viewTarget: { x: 0, y: 0, z: 0 }, viewDirection: { x: 0, y: 0, z: 1 }, lensLength: 50, status: id === 1 ? 0x8020 : 0xc060, // its scale is locked
    });
    return [port(1, [0, 0, w, h], h, [w / 2, h / 2]), ...viewports.map(({ box, ratio, at }, i) => port(i + 2, box, (box[3] - box[1]) * ratio, at))];
  }
}

const PORTS = 'Viewports';

/// Whether a figure is the length itself: "4500", "4.50" or `14'-9 1/8"`.
function isMeasured(figure: string, length: number, metric: boolean): boolean {
  if (metric) {
    const [, places = ''] = /^\d+(?:[.,](\d+))?$/.exec(figure) ?? [];
    return Math.abs(Number(figure.replace(',', '.')) - (places ? length / 1000 : length)) <= 0.51 / 10 ** places.length;
  }
  const [, feet = '0', inches = '0', over = '0', under = '1'] = /^(?:(\d+)['′]\s*-?\s*)?(?:(\d+)?(?:\s*(\d+)\/(\d+))?\s*["″])?$/.exec(figure) ?? [];
  return Math.abs(Number(feet) * 12 + Number(inches) + Number(over) / Number(under) - length) <= 1 / 16;
}

const layoutOf = ({ name, w, h, setup = '', styleSheet = '', plot }: CadSheet, tabOrder: number, blockRecord: string): Layout => ({
  handle: '',
  name,
  tabOrder,
  blockRecord,
  // turned a quarter where the sheet stands: papers are listed lying
  plot: plot ?? {
    pageSetupName: setup, printer: 'none_device', paperSize: `${Math.round(w)} x ${Math.round(h)}`, paperWidth: w, paperHeight: h, paperUnits: 1, margins: { left: 0, bottom: 0, right: 0, top: 0 },
    plotType: 5, scaleType: 16, scaleFactor: 1, realWorldUnits: 1, drawingUnits: 1, rotation: 0, styleSheet, flags: 0x2b0,
  },
});

export const cleanName = (text: string): string => text.replace(/[<>/\\":;?*|=`,\p{Cc}]+/gu, '_').trim().slice(0, 200);

const finite = ({ x, y }: Point3) => Number.isFinite(x) && Number.isFinite(y);
const near = (p: PagePoint, q: PagePoint) => Math.abs(p[0] - q[0]) < 1e-6 && Math.abs(p[1] - q[1]) < 1e-6;

function colourOf(color: string | undefined): Color | undefined {
  const parts = rgbOf(color);
  if (!parts) return undefined;
  const rgb = parts.reduce((sum, part) => sum * 256 + Math.round(part * 255), 0);
  return rgb ? { index: nearestAci(rgb), rgb } : undefined;
}

/// Black takes the layer's colour, which is the paper's ink.
const greyOf = (g = 0): Color | undefined => (g > 0.005 ? colourOf(`#${Math.round(Math.min(1, g) * 255).toString(16).padStart(2, '0').repeat(3)}`) : undefined);

/// Programs know both patterns by name; between their lines lies an eighth of an inch.
const EIGHTH = 1 / 8;

function hatchOf(common: EntityCommon, loops: readonly Point3[][], unit: number, lines?: { cross: boolean; gap: number }): Hatch {
  const angles = lines ? [Math.PI / 4, ...(lines.cross ? [(Math.PI * 3) / 4] : [])] : [];
  const gap = lines?.gap ?? 1;
  return {
    type: 'HATCH', ...common, pattern: lines ? (lines.cross ? 'ANSI37' : 'ANSI31') : 'SOLID', solid: !lines, patternType: 1, style: 0, elevation: 0, associative: false,
    loops: loops.map((ring) => ({ flags: 3, polyline: { closed: true, vertices: ring.map(({ x, y }) => ({ x, y })) } })),
    ...(lines && { angle: 0, scale: gap / (EIGHTH * 25.4 * unit), double: false, lines: angles.map((angle) => ({ angle, base: { x: 0, y: 0 }, offset: { x: -Math.sin(angle) * gap, y: Math.cos(angle) * gap }, dashes: [] })) }),
  };
}

const LEAST_CORNERS = 6;

/// The circle or arc that a line of many short pieces stands for, so that it can be snapped to and edited as one.
function roundOf(points: readonly Point3[], closed: boolean): { type: 'CIRCLE'; center: Point3; radius: number } | { type: 'ARC'; center: Point3; radius: number; startAngle: number; endAngle: number } | null {
  if (points.length < LEAST_CORNERS) return null;
  const [a, b, c] = [points[0], points[Math.floor(points.length / 3)], points[Math.floor((2 * points.length) / 3)]];
  const turn = 2 * (a.x * (b.y - c.y) + b.x * (c.y - a.y) + c.x * (a.y - b.y));
  if (Math.abs(turn) < 1e-9) return null;
  const [aa, bb, cc] = [a, b, c].map(({ x, y }) => x * x + y * y);
  const center: Point3 = { x: (aa * (b.y - c.y) + bb * (c.y - a.y) + cc * (a.y - b.y)) / turn, y: (aa * (c.x - b.x) + bb * (a.x - c.x) + cc * (b.x - a.x)) / turn, z: 0 };
  const radius = Math.hypot(a.x - center.x, a.y - center.y);
  const tolerance = radius * 1e-5 + 1e-9;
  if (points.some(({ x, y }) => Math.abs(Math.hypot(x - center.x, y - center.y) - radius) > tolerance)) return null;
  // evenly round, else it is an outline whose corners happen to lie on a circle
  const step = Math.hypot(points[1].x - a.x, points[1].y - a.y);
  if (step > radius * 0.6 || points.some((p, i) => i > 0 && Math.abs(Math.hypot(p.x - points[i - 1].x, p.y - points[i - 1].y) - step) > step * 0.01)) return null;
  if (closed) return { type: 'CIRCLE', center, radius };
  const angle = ({ x, y }: Point3) => Math.atan2(y - center.y, x - center.x);
  const ends = [angle(a), angle(points[points.length - 1])];
  const anticlockwise = (points[1].x - a.x) * (center.y - a.y) - (points[1].y - a.y) * (center.x - a.x) > 0;
  const [startAngle, endAngle] = (anticlockwise ? ends : [ends[1], ends[0]]).map((each) => (each < 0 ? each + 2 * Math.PI : each));
  return { type: 'ARC', center, radius, startAngle, endAngle };
}
