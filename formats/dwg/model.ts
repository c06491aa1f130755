/// The drawing model: one CAD drawing as plain data, the same whether it came from a DWG or a DXF file.
/// References between records are handle texts (upper-case hexadecimal without leading zeros), or the
/// target's name where it is a named table record, so the model has no cycles and can be copied freely.
/// Lengths are in drawing units as the file stores them, angles in radians. The entities are in
/// `entities.ts`, the non-graphic objects in `objects.ts`, the colour table in `colors.ts`.

import type { Color } from './colors';
import type { Entity } from './entities';
import type { DrawingObject, PlotSettings } from './objects';

export type { Color } from './colors';
export type * from './entities';
export type * from './objects';

/// A handle as upper-case hexadecimal text without leading zeros; the null handle is absent or ''.
export type Handle = string;

export interface Point2 {
  x: number;
  y: number;
}

export interface Point3 extends Point2 {
  z: number;
}

/// Extended data of one application: (group code, value) pairs in file order. 1000, 1001 and 1003 are
/// texts, 1002 is '{' or '}', 1004 bytes as hexadecimal text, 1005 a handle, 1010 to 1013 points,
/// 1040 to 1042 numbers, 1070 and 1071 integers.
export type ExtendedData = Record<string, [code: number, value: string | number | Point3][]>;

/// A record that the model does not decode, as it stood in its DWG file.
export interface RawRecord {
  ver: number; // version number of the file it was read from: 12, 14, 15, 18, 21, 24, 27 or 32
  n: number; // data bits
  data: string; // the data bits in base64, most significant bit first
  h?: [code: number, handle: Handle][]; // its handle references, resolved to absolute handles
  gfx?: string; // an entity's graphics bytes in base64
  ds?: 1; // part of its data lay in the file's data storage section
}

/// Numbers, texts, handles, colours, points, or dates in days of the Julian calendar.
export type HeaderValue = number | string | Color | Point2 | Point3;

export interface DrawingModel {
  version: string; // 'AC1015' …; for the writer, the version to write
  maintenance: number;
  codepage: string;
  header: Record<string, HeaderValue>; // by name without the leading '$'
  classes: ClassRecord[];
  tables: Tables;
  blocks: Block[]; // model space and paper spaces among them
  layouts: Layout[];
  objects: DrawingObject[];
  report: Report;
}

export interface Report {
  counts: Record<string, number>; // entities read, by type
  notes: string[]; // what was repaired, assumed or left out, in the user's language
  unknown: Record<string, number>; // records that were not decoded, by type
}

export interface ClassRecord {
  num: number; // 500 and up
  proxy: number; // proxy flags
  app: string;
  cpp: string; // class name
  dxf: string; // record name in DXF
  entity: boolean; // instances are entities
  count: number;
}

export interface Tables {
  layers: Layer[];
  linetypes: Linetype[];
  styles: TextStyle[];
  dimstyles: DimStyle[];
  views: View[];
  ucs: Ucs[];
  vports: Vport[];
  appids: TableRecord[];
  blockRecords: BlockRecord[];
}

/// `flags` are the DXF bits of group 70: 16 xref-dependent, 32 xref resolved, 64 referenced, and each
/// table's own.
export interface TableRecord {
  handle: Handle;
  name: string;
  flags: number;
  owner?: Handle;
  reactors?: Handle[];
  extDict?: Handle;
  xdata?: ExtendedData;
}

/// Own flags: 1 frozen, 4 locked.
export interface Layer extends TableRecord {
  color: Color; // its index is always positive
  off: boolean;
  frozen: boolean;
  frozenInNewViewports: boolean;
  locked: boolean;
  plot: boolean;
  lineweight: number; // hundredths of a millimetre, -3 the default
  linetype?: Handle;
  linetypeName?: string;
  plotstyle?: Handle;
  material?: Handle;
}

export interface Linetype extends TableRecord {
  description: string;
  patternLength: number;
  alignment: number; // 65, the letter A
  elements: LinetypeElement[];
}

export interface LinetypeElement {
  length: number; // negative a gap, 0 a dot
  shape: number; // shape number, or the place of its text in the linetype's text area
  offset: Point2;
  scale: number;
  rotation: number;
  flags: number; // 1 rotation absolute, 2 a text, 4 a shape
  text?: string;
  style?: Handle; // the text style whose font has the text or shape
}

/// Own flags: 1 a shape file, 4 vertical text.
export interface TextStyle extends TableRecord {
  height: number; // 0 when each text has its own
  widthFactor: number;
  oblique: number;
  generation: number; // 2 backwards, 4 upside down
  lastHeight: number;
  font: string;
  bigFont: string;
  shapeFile: boolean;
}

export interface DimStyle extends TableRecord {
  vars: Record<string, HeaderValue>; // dimension variables by name; styles, linetypes and blocks by their names
}

export interface View extends TableRecord {
  height: number;
  width: number;
  center: Point2;
  target: Point3;
  direction: Point3;
  twist: number;
  lensLength: number;
  frontClip: number;
  backClip: number;
  viewMode: number;
  renderMode?: number;
  useDefaultLights?: boolean;
  defaultLightingType?: number;
  brightness?: number;
  contrast?: number;
  ambientColor?: Color;
  paperSpace: boolean;
  associatedUcs?: boolean;
  ucsOrigin?: Point3;
  ucsXAxis?: Point3;
  ucsYAxis?: Point3;
  ucsElevation?: number;
  ucsOrthoType?: number;
  cameraPlottable?: boolean;
}

export interface Ucs extends TableRecord {
  origin: Point3;
  xAxis: Point3;
  yAxis: Point3;
  elevation?: number;
}

export interface Vport extends TableRecord {
  center: Point2; // of the view
  viewHeight: number;
  aspect: number; // width over height
  target: Point3;
  direction: Point3;
  twist: number;
  lens: number;
  viewMode: number;
  lowerLeft: Point2; // the pane's corners in the window, 0 to 1
  upperRight: Point2;
  grid: Point2; // spacings
  snap: Point2;
}

export interface BlockRecord extends TableRecord {
  anonymous: boolean;
  hasAttribs: boolean;
  isXref: boolean;
  isOverlaid: boolean;
  loaded: boolean;
  base?: Point3;
  xrefPath?: string;
  description?: string;
  preview?: Uint8Array;
  insertUnits?: number;
  explodable?: boolean;
  scalable?: boolean;
  layout?: Handle; // the layout that a space belongs to
}

export interface Block {
  name: string; // '*Model_Space', '*Paper_Space…', '*D…', '*U…', '*T…' in any letter case; not unique
  handle: Handle; // of its BLOCK record
  record: Handle; // of its block record: the way to find a block
  base: Point3;
  flags: number; // 1 anonymous, 2 attributes, 4 xref, 8 overlaid, 16 xref-dependent, 32 resolved, 64 referenced
  xrefPath: string;
  description: string;
  entities: Entity[]; // in drawing order
  endHandle?: Handle; // of its ENDBLK record
}

export interface Layout {
  handle: Handle;
  name: string; // 'Model', or the sheet's name
  tabOrder: number;
  plot: PlotSettings;
  blockRecord: Handle; // of its space
}

/// An empty drawing; every call gives fresh lists and records.
export function newModel(version = 'AC1015'): DrawingModel {
  return {
    version,
    maintenance: 0,
    codepage: 'ANSI_1252',
    header: {},
    classes: [],
    tables: { layers: [], linetypes: [], styles: [], dimstyles: [], views: [], ucs: [], vports: [], appids: [], blockRecords: [] },
    blocks: [],
    layouts: [],
    objects: [],
    report: { counts: {}, notes: [], unknown: {} },
  };
}
