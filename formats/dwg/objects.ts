/// The non-graphic objects of a drawing: dictionaries, styles, plot settings, picture definitions.

import type { Color } from './colors';
import type { ExtendedData, Handle, Point2, Point3, RawRecord } from './model';

/**
 * Shared by each member of DrawingObject. Only the handle is required, so code that follows owner,
 * reactors, extDict or xdata has to allow for their absence.
 */
export interface ObjectCommon {
  handle: Handle;
  owner?: Handle;
  reactors?: Handle[];
  extDict?: Handle;
  xdata?: ExtendedData;
}

export interface Dictionary extends ObjectCommon {
  type: 'DICTIONARY';
  entries: Record<string, Handle>; // in file order
  cloning: number;
  hardOwner: number; // 1 when it owns its entries hard
}

/**
 * Repeats the fields of Dictionary instead of extending it, because the `type` literals differ.
 * Code that wants both kinds has to test for both names.
 */
export interface DictionaryWithDefault extends ObjectCommon {
  type: 'DICTIONARYWDFLT';
  entries: Record<string, Handle>;
  cloning: number;
  hardOwner: number;
  defaultEntry?: Handle;
}

/**
 * `typeof` gives 'object' for a point and for bytes alike; test for Uint8Array first to tell them
 * apart.
 */
export type XRecordValue = string | number | boolean | Point3 | Uint8Array;

export interface XRecord extends ObjectCommon {
  type: 'XRECORD';
  /**
   * Pairs in a list, not a record keyed by code: the same code may come several times, and the
   * order of the pairs counts.
   */
  data: [code: number, value: XRecordValue][];
  cloning: number;
}

export interface ImageDef extends ObjectCommon {
  type: 'IMAGEDEF';
  fileName: string;
  size: Point2; // pixels
  classVersion: number;
  loaded: boolean;
  resUnits: number; // 0 none, 2 centimetres, 5 inches
  pixelSize: Point2; // in resolution units
}

export interface PdfDefinition extends ObjectCommon {
  type: 'PDFDEFINITION';
  file: string;
  page: string;
}

/**
 * The settings without a handle or owner; PlotSettingsObject wraps them under `plot`. Each field
 * is optional, so undefined means not given, which is not the same as 0.
 */
export interface PlotSettings {
  pageSetupName?: string;
  printer?: string;
  flags?: number;
  margins?: { left: number; bottom: number; right: number; top: number }; // mm
  paperWidth?: number; // mm
  paperHeight?: number; // mm
  paperSize?: string;
  origin?: Point2;
  paperUnits?: number; // 0 inches, 1 millimetres, 2 pixels
  /**
   * 1 stands for 90 degrees, 3 for 270.
   */
  rotation?: number; // quarter turns
  plotType?: number;
  windowMin?: Point2;
  windowMax?: Point2;
  viewName?: string;
  realWorldUnits?: number;
  drawingUnits?: number;
  styleSheet?: string;
  scaleType?: number;
  scaleFactor?: number;
  imageOrigin?: Point2;
  shadePlotMode?: number;
  shadePlotRes?: number;
  shadePlotDpi?: number;
}

export interface PlotSettingsObject extends ObjectCommon {
  type: 'PLOTSETTINGS';
  plot: PlotSettings;
}

export interface SpatialFilter extends ObjectCommon {
  type: 'SPATIAL_FILTER';
  points: Point2[];
  extrusion: Point3;
  origin: Point3;
  displayBoundary: boolean;
  /**
   * null keeps a filter without this distance apart from one whose distance is 0. The same holds
   * for the back.
   */
  frontClip: number | null;
  backClip: number | null;
  /**
   * The type does not hold the length, so whoever fills the list has to supply all 12 numbers.
   */
  inverseBlockTransform: number[]; // 12: a 4 × 3 matrix in column order
  clipTransform: number[];
}

/// The draw order of one block: each entity is drawn in the place of its sort handle.
export interface SortEntsTable extends ObjectCommon {
  type: 'SORTENTSTABLE';
  ownerBlock?: Handle;
  entities: Handle[];
  /**
   * Runs beside `entities`: item i belongs to entity i, so both lists must be changed together.
   * With entities A, B and sort handles 9, 5, B is drawn in place 5 and A in place 9, so B comes
   * first.
   */
  sortHandles: Handle[];
}

export interface MLineStyle extends ObjectCommon {
  type: 'MLINESTYLE';
  name: string;
  description: string;
  flags: number;
  fillColor: Color;
  startAngle: number;
  endAngle: number;
  /**
   * The linetype may be given by index or by handle, or be missing; a reader has to look at both
   * fields.
   */
  elements: { offset: number; color: Color; linetypeIndex?: number; ltype?: Handle }[];
}

export interface GeoData extends ObjectCommon {
  type: 'GEODATA';
  classVersion?: number;
  host?: Handle;
  coordType: number;
  designPoint: Point3;
  referencePoint: Point3;
  unitScaleH: number;
  unitsH: number;
  unitScaleV: number;
  unitsV: number;
  up: Point3;
  north: Point2;
  scaleMethod: number;
  userScale: number;
  seaLevel: boolean;
  seaElevation: number;
  projRadius: number;
  csDef: string;
  geoRss: string;
  obsFrom: string;
  obsTo: string;
  obsCoverage: string;
  /**
   * Each mesh point ties a place in one coordinate system to the same place in the other.
   */
  meshPoints: { source: Point2; dest: Point2 }[];
  /**
   * Each triangle names its corners by their index in `meshPoints`, so removing or moving a point
   * there breaks the faces.
   */
  meshFaces: [number, number, number][];
}

export interface Group extends ObjectCommon {
  type: 'GROUP';
  name: string; // its description; the group's name is its key in the group dictionary
  unnamed: boolean;
  selectable: boolean;
  entities: Handle[];
}

export interface MLeaderStyle extends ObjectCommon {
  type: 'MLEADERSTYLE';
  classVersion?: number;
  contentType: number;
  drawMLeaderOrder: number;
  drawLeaderOrder: number;
  maxPoints: number;
  firstSegmentAngle: number;
  secondSegmentAngle: number;
  leaderType: number;
  lineColor: Color;
  linetype?: Handle;
  lineweight: number;
  landingEnabled: boolean;
  landingGap: number;
  doglegEnabled: boolean;
  landingDistance: number;
  description: string;
  arrowhead?: Handle;
  arrowheadSize: number;
  defaultText: string;
  textStyle?: Handle;
  textLeft: number;
  textRight: number;
  textAngleType: number;
  textAlignType: number;
  textColor: Color;
  textHeight: number;
  textFrame: boolean;
  textAlwaysLeft: boolean;
  alignSpace: number;
  block?: Handle;
  blockColor: Color;
  blockScale: Point3;
  blockScaleEnabled: boolean;
  blockRotation: number;
  blockRotationEnabled: boolean;
  blockConnection: number;
  scaleFactor: number;
  changed: boolean;
  annotative: boolean;
  breakSize: number;
  /**
   * This field and the three after it may be missing; undefined must not be taken for 0 or false.
   */
  attachmentDirection?: number;
  topAttachment?: number;
  bottomAttachment?: number;
  textExtended?: boolean;
}

/// A value of a table cell or field: data type 4 is a text in `value`, 512 a value held as `text`.
export interface CellValue {
  dataType: number;
  flags?: number;
  /**
   * `dataType` has to be read before this: the union alone does not tell a text from a formatted
   * number, and a Point2 differs from a Point3 only by its lack of `z`.
   */
  value?: number | string | Point2 | Point3;
  bytes?: Uint8Array;
  id?: Handle;
  unitType?: number;
  format?: string;
  text?: string;
}

/**
 * The resolved form, as CellContent holds it: children are whole fields, so a field is a tree that
 * can be walked without looking up handles.
 */
export interface Field {
  handle: Handle;
  evaluatorId: string;
  code: string;
  format?: string;
  evalOptions: number;
  filingOptions: number;
  state: number;
  evalStatus: number;
  evalError: number;
  evalMessage?: string;
  value: CellValue;
  valueString: string;
  childValues?: { key: string; value: CellValue }[];
  children?: Field[];
  objects?: Handle[];
}

/**
 * The stored form of Field. Its children are handles to be looked up among the objects, and since
 * an interface cannot change the type of a field it extends, `children` is left out of Field
 * first. The handle comes from ObjectCommon.
 */
export interface FieldObject extends ObjectCommon, Omit<Field, 'children' | 'handle'> {
  type: 'FIELD';
  children?: Handle[];
}

export type Side = 'top' | 'right' | 'bottom' | 'left';

export interface Border {
  overrides?: number;
  type?: number;
  color?: Color;
  lineweight?: number;
  visible?: boolean;
  doubleSpacing?: number;
  linetype?: string;
}

/**
 * A side that is missing sets nothing, and a side that is there may still set only some of its
 * fields, such as the lineweight alone.
 */
export type Borders = Partial<Record<Side, Border>>;

export interface ContentFormat {
  overrides: number;
  propertyFlags: number;
  dataType: number;
  unitType: number;
  format: string;
  rotation: number;
  blockScale: number;
  align: number;
  color: Color;
  textStyle?: string;
  textHeight: number;
}

export interface CellStyle {
  type: number;
  id?: number;
  styleClass?: number;
  name?: string;
  overrides?: number;
  mergeFlags?: number;
  background?: Color;
  contentLayout?: number;
  content?: ContentFormat;
  /**
   * Margins come as a whole: when the object is there, it has all six numbers.
   */
  margins?: { vertical: number; horizontal: number; bottom: number; right: number; hSpacing: number; vSpacing: number };
  borders?: Borders;
}

/// What a cell, a row, a column or a whole table sets itself, against its cell style.
export interface CellOverrides extends Partial<Omit<CellStyle, 'content' | 'borders'>> {
  /**
   * Separate from `background`, which holds only the colour, so a colour can be kept while it is
   * not shown.
   */
  fill?: boolean; // the background shows
  /**
   * Partial, where CellStyle wants the full format, so that a cell can set its text height and
   * leave the rest to its style.
   */
  content?: Partial<ContentFormat>;
  borders?: Borders;
}

export interface CellContent {
  value?: CellValue['value'];
  data?: CellValue; // the value as stored
  field?: Field;
  block?: Handle; // block record
  attributes?: { attdef?: Handle; text: string; index: number }[];
  format?: ContentFormat;
}

export interface TableCell extends CellContent {
  /**
   * The first content lies in the cell itself, the others here. Code that walks the contents of a
   * cell has to visit both.
   */
  more?: CellContent[]; // further contents of the same cell
  blockScale?: number;
  autoFit?: boolean;
  rotation?: number;
  state?: number; // flags: locked, linked and so on
  tooltip?: string;
  styleId?: number; // of the table style's cell styles
  overrides?: CellOverrides;
}

/**
 * Counted in rows and columns of the table, not in drawing units.
 */
export interface CellRange {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

export interface TableContent {
  style?: Handle; // TABLESTYLE
  name?: string;
  description?: string;
  columns: { width: number; name?: string; styleId?: number; overrides?: CellOverrides }[];
  rows: { height: number; styleId?: number; overrides?: CellOverrides }[];
  /**
   * `cells[r][c]` goes with `rows[r]` and `columns[c]`, so inserting a row or column means
   * changing two lists in step.
   */
  cells: TableCell[][]; // by row
  merged: CellRange[];
  overrides?: CellOverrides & { flow?: number; titleSuppressed?: boolean; headerSuppressed?: boolean };
  breaks?: TableBreaks;
}

/// How a long table is cut into pieces that stand beside each other.
export interface TableBreaks {
  options: number;
  flow: number;
  spacing: number;
  heights: { position: Point3; height: number; flags: number }[];
  /**
   * One entry for each piece: where it stands, and the rows it runs from and to.
   */
  rows: { position: Point3; first: number; last: number }[];
}

/// The style of one kind of row.
export interface RowStyle {
  textStyle?: string;
  textHeight: number;
  align: number;
  color: Color;
  background: Color;
  fill: boolean;
  dataType?: number;
  unitType?: number;
  format?: string;
  /**
   * A side may be missing, but one that is there has all three fields, unlike a Border. The two
   * inside lines exist because the style covers a whole row and not one cell.
   */
  borders: Partial<Record<'top' | 'insideHorizontal' | 'bottom' | 'left' | 'insideVertical' | 'right', { lineweight: number; visible: boolean; color: Color }>>;
}

/**
 * Holds two layouts, both optional: `rows` with the margins and flags beside it, or `table` with
 * `cellStyles`. A reader has to test which one is there.
 */
export interface TableStyle extends ObjectCommon {
  type: 'TABLESTYLE';
  name?: string;
  description: string;
  // up to R2007
  flow?: number;
  flags?: number;
  hMargin?: number;
  vMargin?: number;
  titleSuppressed?: boolean;
  headerSuppressed?: boolean;
  /**
   * The three kinds of row come together or not at all.
   */
  rows?: { data: RowStyle; title: RowStyle; header: RowStyle };
  // from R2010
  table?: CellStyle;
  cellStyles?: CellStyle[];
}

export interface CellStyleMap extends ObjectCommon {
  type: 'CELLSTYLEMAP';
  cellStyles: CellStyle[];
}

export interface TableContentObject extends ObjectCommon {
  type: 'TABLECONTENT';
  content: TableContent;
}

export interface TableGeometry extends ObjectCommon {
  type: 'TABLEGEOMETRY';
  rows: number;
  cols: number;
  /**
   * One flat list, unlike the nested `cells` of TableContent; `rows` and `cols` give its shape.
   */
  cells: {
    flags: number;
    widthWithGap: number;
    heightWithGap: number;
    unknown?: Handle;
    contents: { topLeft: Point3; center: Point3; contentWidth: number; contentHeight: number; width: number; height: number; unknown: number }[];
  }[];
}

/// Any other object, carried as it stood in the file. `dxfName` tells its class.
export interface OtherObject extends ObjectCommon {
  type: 'UNKNOWN' | 'ACAD_PROXY_OBJECT';
  raw?: RawRecord;
  /**
   * Required where `dxfName` is not, so the number is what remains when no class name is known.
   */
  typeNum: number;
  dxfName?: string;
}

/**
 * Each member has its own `type` literals, so a switch on `type` narrows to the right interface. A
 * new kind of object has to be added here to be accepted as a DrawingObject.
 */
export type DrawingObject =
  | Dictionary
  | DictionaryWithDefault
  | XRecord
  | ImageDef
  | PdfDefinition
  | PlotSettingsObject
  | SpatialFilter
  | SortEntsTable
  | MLineStyle
  | GeoData
  | Group
  | MLeaderStyle
  | FieldObject
  | TableStyle
  | CellStyleMap
  | TableContentObject
  | TableGeometry
  | OtherObject;
