/// The entities of a drawing. Points of planar entities (texts, inserts, circles, arcs, 2D polylines,
/// solids, hatches, dimension insertion points) lie in the plane system of their `extrusion`; the others
/// are in world coordinates. An absent `extrusion` is (0, 0, 1), an absent `thickness` 0.

import type { Color } from './colors';
import type { ExtendedData, Handle, Point2, Point3, RawRecord } from './model';
import type { TableContent } from './objects';

export interface EntityCommon {
  handle: Handle;
  owner?: Handle; // its block record; an attribute's INSERT
  layer: string; // by name; '0' when the file names none
  linetype?: string; // by name; absent is by layer
  ltscale?: number; // 1 when absent
  color?: Color; // absent is by layer
  transparency?: number; // as stored: the high byte 0 by layer, 1 by block, 3 with the opacity in the low byte
  colorBook?: Handle; // the object that names its colour
  lineweight?: number; // hundredths of a millimetre; -1 by layer (also when absent), -2 by block, -3 default
  material?: Handle; // absent is by layer, as is the plot style
  plotstyle?: Handle;
  shadow?: number; // 0 casts and receives, 1 casts, 2 receives, 3 ignores
  invisible?: boolean;
  reactors?: Handle[];
  extDict?: Handle;
  xdata?: ExtendedData;
}

interface Thick {
  thickness?: number;
  extrusion?: Point3;
}

export interface Line extends EntityCommon, Thick {
  type: 'LINE';
  start: Point3;
  end: Point3;
}

export interface PointEntity extends EntityCommon, Thick {
  type: 'POINT';
  position: Point3;
  xAngle?: number;
}

export interface Circle extends EntityCommon, Thick {
  type: 'CIRCLE';
  center: Point3;
  radius: number;
}

/// Runs counter-clockwise from its start angle to its end angle.
export interface Arc extends EntityCommon, Thick {
  type: 'ARC';
  center: Point3;
  radius: number;
  startAngle: number;
  endAngle: number;
}

export interface Ellipse extends EntityCommon {
  type: 'ELLIPSE';
  center: Point3;
  majorAxis: Point3; // from the centre to the end of the major axis, world coordinates
  ratio: number; // minor over major
  startAngle: number; // parameters, 0 and 2π for a whole ellipse
  endAngle: number;
  extrusion?: Point3;
}

export interface RayOrXline extends EntityCommon {
  type: 'RAY' | 'XLINE';
  point: Point3;
  vector: Point3;
}

export interface TextFields extends Thick {
  insert: Point3;
  align: Point3; // equals `insert` when the file gives none
  elevation: number;
  height: number;
  rotation: number;
  widthFactor?: number; // 1 when absent
  oblique?: number;
  value: string;
  style?: string;
  generation?: number; // 2 backwards, 4 upside down
  hAlign: number; // 0 left, 1 centre, 2 right, 3 aligned, 4 middle, 5 fit
  vAlign: number; // 0 baseline, 1 bottom, 2 middle, 3 top
}

export interface TextEntity extends EntityCommon, TextFields {
  type: 'TEXT';
}

export interface AttributeFields extends TextFields {
  tag: string;
  fieldLength?: number;
  flags: number; // 1 invisible, 2 constant, 4 verify, 8 preset
  lockPosition?: boolean;
  attType?: number; // 1 one line; 2 and up a multi-line attribute, which has `mtext`
  mtext?: Partial<MTextFields>;
  storedTag?: string; // the single-line tag and text that R2007 to R2013 keep beside the multi-line ones
  storedValue?: string;
}

export interface Attrib extends EntityCommon, AttributeFields {
  type: 'ATTRIB';
}

export interface AttDef extends EntityCommon, AttributeFields {
  type: 'ATTDEF';
  prompt: string;
}

export interface MTextFields {
  insert: Point3;
  xAxis?: Point3; // direction of the text's x axis, world
  rotation?: number; // used only when `xAxis` is absent
  height: number; // of the characters
  width: number; // of the reference rectangle
  rectHeight?: number;
  attach: number; // 1 to 9: top left, top centre, top right, middle left … bottom right
  direction?: number; // drawing direction
  value: string; // with its format codes
  lineSpacingStyle?: number;
  lineSpacing?: number; // factor, 1 when absent
  style?: string;
  extrusion?: Point3;
  extents?: Point2; // width and height of the text itself, as it was last drawn
}

export interface MText extends EntityCommon, MTextFields {
  type: 'MTEXT';
  background?: { flags: number; scale: number; color?: Color; transparency: number };
  columns?: { type: number; count: number; width: number; gutter: number; autoHeight: boolean; reversed: boolean; heights: number[] };
}

export interface InsertFields {
  block: string; // by name; find the block by `blockRecord` first, names of anonymous blocks repeat
  blockRecord?: Handle;
  insert: Point3;
  scale: Point3;
  rotation: number;
  extrusion?: Point3;
  attribs: Attrib[];
}

export interface Insert extends EntityCommon, InsertFields {
  type: 'INSERT';
}

export interface MInsert extends EntityCommon, InsertFields {
  type: 'MINSERT';
  cols: number;
  rows: number;
  colSpacing: number;
  rowSpacing: number;
}

export interface PolylineVertex extends Point3 {
  handle?: Handle;
  flags: number;
  bulge?: number;
  startWidth?: number;
  endWidth?: number;
  tangent?: number;
}

interface PolylineCommon extends EntityCommon {
  flags: number;
  closed: boolean; // in a mesh, in its m direction
  curveType?: number; // 0 none, 5 quadratic, 6 cubic, 8 Bézier
  vertices: PolylineVertex[];
}

export interface Polyline2d extends PolylineCommon, Thick {
  type: 'POLYLINE_2D';
  elevation: number; // also every vertex's z
  startWidth?: number;
  endWidth?: number;
}

export interface Polyline3d extends PolylineCommon {
  type: 'POLYLINE_3D';
}

/// Vertices row by row, `m` × `n` of them; flag 32 closes the n direction.
export interface PolylineMesh extends PolylineCommon {
  type: 'POLYLINE_MESH';
  m: number;
  n: number;
  mDensity?: number;
  nDensity?: number;
}

export interface PolylineFaces extends PolylineCommon {
  type: 'POLYLINE_PFACE';
  numVertices: number;
  numFaces: number;
  faces: [number, number, number, number][]; // vertices counted from 1, 0 none, negative hides the edge that starts there
}

export interface LwPolyline extends EntityCommon, Thick {
  type: 'LWPOLYLINE';
  flags: number; // the file's own word, which differs between DWG and DXF: read the next two
  closed: boolean;
  plinegen: boolean; // the linetype runs on through the vertices
  constantWidth: number;
  elevation: number;
  vertices: LwVertex[];
}

export interface LwVertex extends Point2 {
  bulge?: number; // tangent of a quarter of the arc's angle, positive counter-clockwise
  startWidth?: number;
  endWidth?: number;
  id?: number;
}

export interface SplineFields {
  degree: number;
  knots: number[];
  control: Point3[];
  weights?: number[]; // one per control point, absent when not rational
  fit: Point3[];
}

export interface Spline extends EntityCommon, SplineFields {
  type: 'SPLINE';
  flags?: number; // as DXF has them: 1 closed, 2 periodic, 4 rational, 8 planar, 16 linear
  fitTolerance?: number;
  knotTolerance?: number;
  controlTolerance?: number;
  startTangent?: Point3;
  endTangent?: Point3;
  knotParameter?: number;
}

/// The outline runs 1, 2, 4, 3; a triangle repeats its third corner.
export interface SolidFill extends EntityCommon, Thick {
  type: 'SOLID' | 'TRACE';
  points: Point3[];
  elevation: number;
}

export interface Face3d extends EntityCommon {
  type: '3DFACE';
  points: Point3[]; // four corners; a triangle repeats its third
  invisibleEdges: number; // bit 1 hides the first edge … bit 8 the fourth
}

export interface Hatch extends EntityCommon {
  type: 'HATCH';
  pattern: string; // 'SOLID' for a solid fill
  solid: boolean;
  patternType: number; // 0 user-defined, 1 predefined, 2 custom
  style: number; // 0 normal, 1 outer, 2 ignore
  elevation: number;
  extrusion?: Point3;
  loops: HatchLoop[];
  associative?: boolean;
  angle?: number;
  scale?: number; // of the pattern, or its spacing
  double?: boolean;
  lines?: HatchLine[];
  pixelSize?: number;
  seeds?: Point2[];
  gradient?: HatchGradient;
}

export interface HatchLine {
  angle: number;
  base: Point2;
  offset: Point2;
  dashes: number[];
}

export interface HatchGradient {
  name: string;
  angle: number;
  shift: number;
  single: boolean;
  tint: number;
  colors: { value: number; color: Color }[];
}

/// Flags: 1 external, 2 polyline, 16 outermost.
export interface HatchLoop {
  flags: number;
  polyline?: { vertices: { x: number; y: number; bulge?: number }[]; closed: boolean };
  edges?: HatchEdge[];
  boundary?: Handle[]; // the entities that the loop was made from
}

/// An edge with `ccw` false keeps the angles that the file gives for a clockwise edge.
export type HatchEdge =
  | { type: 'line'; start: Point2; end: Point2 }
  | { type: 'arc'; center: Point2; radius: number; startAngle: number; endAngle: number; ccw: boolean }
  | { type: 'ellipse'; center: Point2; majorAxis: Point2; ratio: number; startAngle: number; endAngle: number; ccw: boolean }
  | ({ type: 'spline'; periodic?: boolean; startTangent?: Point2; endTangent?: Point2 } & Omit<SplineFields, 'control' | 'fit'> & { control: Point2[]; fit: Point2[] });

export interface Dimension extends EntityCommon {
  type:
    | 'DIMENSION_LINEAR'
    | 'DIMENSION_ALIGNED'
    | 'DIMENSION_ANG2LN'
    | 'DIMENSION_DIAMETER'
    | 'DIMENSION_RADIUS'
    | 'DIMENSION_ANG3PT'
    | 'DIMENSION_ORDINATE'
    | 'ARC_DIMENSION';
  dimType: number; // 0 to 6 in the order above, 8 for ARC_DIMENSION
  flags1?: number; // as stored; tells among other things whether the user placed the text
  block?: string; // the anonymous block that draws it
  blockRecord?: Handle;
  dimstyle?: string;
  text: string; // empty when the measured value is shown
  textMid: Point3; // its z is the elevation
  insert?: Point3; // of clones
  elevation: number;
  extrusion?: Point3;
  textRotation?: number;
  horizDir?: number;
  insScale?: Point3;
  insRotation?: number;
  attach?: number;
  lineSpacingStyle?: number;
  lineSpacing?: number;
  measurement?: number;
  flipArrow1?: boolean;
  flipArrow2?: boolean;
  defPoint?: Point3;
  xline1?: Point3; // extension line origins, or the points of the angle's lines
  xline2?: Point3;
  center?: Point3; // the angle's vertex, or the arc's centre
  arcPoint?: Point3; // on the dimension arc of DIMENSION_ANG2LN
  leaderLen?: number;
  angle?: number; // rotation of a linear dimension
  obliqueAngle?: number; // of its extension lines
  ordinateX?: boolean; // an ordinate dimension measures along x
  isPartial?: boolean;
  arcStart?: number;
  arcEnd?: number;
  hasLeader?: boolean;
  leader1?: Point3;
  leader2?: Point3;
}

export interface Leader extends EntityCommon {
  type: 'LEADER';
  vertices: Point3[];
  annotType: number; // 0 text, 1 tolerance, 2 block reference, 3 none
  pathType: number; // 0 straight, 1 spline
  origin?: Point3;
  extrusion?: Point3;
  xDirection?: Point3;
  blockOffset?: Point3;
  endPointProj?: Point3;
  dimgap?: number;
  boxHeight?: number;
  boxWidth?: number;
  hookLineOnX?: boolean;
  arrowhead: boolean;
  annotation?: Handle;
  dimstyle?: string;
}

export interface Tolerance extends EntityCommon {
  type: 'TOLERANCE';
  insert: Point3;
  xDirection: Point3;
  extrusion?: Point3;
  height?: number;
  dimgap?: number;
  value: string;
  dimstyle?: string;
}

export interface ShapeEntity extends EntityCommon, Thick {
  type: 'SHAPE';
  insert: Point3;
  scale: number;
  rotation: number;
  widthFactor: number;
  oblique: number;
  shape: number; // its number in the shape file
  style?: string;
}

export interface MLine extends EntityCommon {
  type: 'MLINE';
  scale: number;
  justification: number; // 0 top, 1 zero, 2 bottom
  base: Point3;
  extrusion?: Point3;
  closed: boolean;
  lines: number; // of the style
  vertices: { point: Point3; direction: Point3; miter: Point3; lines: { segments: number[]; fill: number[] }[] }[];
  style?: Handle; // its MLINESTYLE
}

export interface ImageEntity extends EntityCommon {
  type: 'IMAGE' | 'WIPEOUT';
  classVersion: number;
  insert: Point3; // lower left corner
  u: Point3; // one pixel along a row
  v: Point3; // one pixel along a column
  size: Point2; // pixels
  displayFlags: number;
  clipping: boolean;
  brightness: number; // 0 to 100, as contrast and fade
  contrast: number;
  fade: number;
  clipMode?: boolean;
  clipType: number; // 1 rectangle, 2 polygon
  clip: Point2[]; // pixel coordinates
  def?: Handle;
  defReactor?: Handle;
}

export interface PdfUnderlay extends EntityCommon {
  type: 'PDFUNDERLAY';
  normal: Point3;
  insertion: Point3;
  rotation: number;
  scale: Point3;
  flags: number;
  contrast: number; // 20 to 100
  fade: number; // 0 to 80
  clip: Point2[];
  def?: Handle;
}

export interface Viewport extends EntityCommon {
  type: 'VIEWPORT';
  center: Point3; // paper space
  width: number;
  height: number;
  viewTarget?: Point3;
  viewDirection?: Point3;
  twist?: number;
  viewHeight?: number; // model space height shown
  viewCenter?: Point2; // in view coordinates
  lensLength?: number;
  frontClip?: number;
  backClip?: number;
  viewMode?: number;
  circleZoom?: number;
  snapAngle?: number;
  snapBase?: Point2;
  snapSpacing?: Point2;
  gridSpacing?: Point2;
  status?: number;
  frozenLayers?: string[]; // by name
  clipBoundary?: Handle;
  id?: number; // DXF and R12 files number them; the sheet itself is 1
}

export interface Ole2Frame extends EntityCommon {
  type: 'OLE2FRAME';
  flags: number;
  mode?: number;
  dataLength: number;
  data?: Uint8Array; // when its length is 1 to 64,000,000
}

export interface Light extends EntityCommon {
  type: 'LIGHT';
  lightVersion: number;
  name: string;
  lightType: number; // 1 distant, 2 point, 3 spot
  status: boolean;
  lightColor: Color;
  plotGlyph: boolean;
  intensity: number;
  position: Point3;
  target: Point3;
  attenuationType: number;
  useAttenuationLimits: boolean;
  attenuationStart: number;
  attenuationEnd: number;
  hotspot: number;
  falloff: number;
  castShadows: boolean;
  shadowType: number;
  shadowMapSize: number;
  shadowMapSoftness: number;
}

export interface TableEntity extends EntityCommon {
  type: 'ACAD_TABLE';
  insert: Point3;
  scale: Point3;
  rotation: number;
  extrusion?: Point3;
  horizDir?: Point3;
  block: string; // the anonymous block that draws it
  blockRecord?: Handle;
  table?: TableContent;
}

/// The kernel data of a solid, untouched: SAT text, or SAB bytes in base64.
export interface AcisData {
  format: 'sat' | 'sab';
  version: number;
  data: string;
}

export interface Wire {
  type: number;
  selectionMarker: number;
  color: number;
  acisIndex: number;
  points: Point3[];
  transform?: {
    xAxis: Point3;
    yAxis: Point3;
    zAxis: Point3;
    translation: Point3;
    scale: number;
    hasRotation: boolean;
    hasReflection: boolean;
    hasShear: boolean;
  };
}

export interface Wireframe {
  point?: Point3;
  isolines: number;
  isolinesPresent: boolean;
  wires: Wire[];
}

export interface Silhouette {
  viewportId: number;
  target: Point3;
  direction: Point3;
  up: Point3;
  perspective: boolean;
  wiresPresent: boolean;
  wires: Wire[];
}

export interface AcisFields {
  acis?: AcisData;
  acisEmpty?: boolean;
  wireframe?: Wireframe;
  silhouettes?: Silhouette[];
  history?: Handle;
  hasRevisionGuid?: boolean;
  revisionGuid?: string; // in braces
}

export interface AcisSolid extends EntityCommon, AcisFields {
  type: '3DSOLID' | 'REGION' | 'BODY';
}

export interface Surface extends EntityCommon, AcisFields {
  type: 'SURFACE' | 'PLANESURFACE' | 'EXTRUDEDSURFACE' | 'LOFTEDSURFACE' | 'REVOLVEDSURFACE' | 'SWEPTSURFACE' | 'NURBSURFACE';
  uIsolines: number;
  vIsolines: number;
  fields: Record<string, SurfaceValue>; // of its class, by name
}

/// A matrix has 16 numbers. A mark of embedded entity data comes with the undecoded rest of the record.
export type SurfaceValue = number | boolean | Point3 | number[] | { value: number; raw: RawRecord };

/// Text or a block with leaders that follow it. What it shows is in the context; the other fields say what its
/// style was overridden with.
export interface MultiLeader extends EntityCommon {
  type: 'MULTILEADER';
  context: MLeaderContext;
  style?: Handle;
  overrideFlags: number;
  leaderType: number; // 0 none, 1 straight, 2 spline
  lineColor: Color;
  lineLinetype?: Handle;
  lineWeight: number;
  landingEnabled: boolean;
  doglegEnabled: boolean;
  landingDistance: number;
  arrowhead?: Handle; // its block record
  arrowheadSize: number;
  contentType: number; // 0 none, 1 block, 2 text, 3 tolerance
  textStyle?: Handle;
  textLeft: number;
  textRight: number;
  textAngleType: number;
  textAlignType: number;
  textColor: Color;
  textFrame: boolean;
  blockContent?: Handle; // its block record
  blockColor: Color;
  blockScale: Point3;
  blockRotation: number;
  blockConnection: number;
  annotative: boolean;
  arrowheads?: { isDefault: boolean; block?: Handle }[];
  blockLabels?: { attdef?: Handle; text: string; index: number; width: number }[];
  negativeText?: boolean;
  ipeAlignment?: number;
  justification?: number;
  scaleFactor?: number;
  attachmentDirection?: number; // 0 horizontal, 1 vertical
  topAttachment?: number;
  bottomAttachment?: number;
  textExtended?: boolean;
  classVersion?: number;
}

export interface MLeaderContext {
  leaders: MLeaderRoot[];
  scale: number;
  contentBase: Point3;
  textHeight: number;
  arrowheadSize: number;
  landingGap: number;
  textLeft: number;
  textRight: number;
  textAlignType: number;
  attachmentType: number;
  text?: MLeaderText;
  block?: MLeaderBlock;
  base: Point3;
  baseDirection: Point3;
  baseVertical: Point3;
  normalReversed: boolean;
  topAttachment?: number;
  bottomAttachment?: number;
}

export interface MLeaderRoot {
  hasPoint: boolean;
  hasDogleg: boolean;
  point: Point3; // where the landing ends
  dogleg: Point3; // its direction
  breaks: { start: Point3; end: Point3 }[];
  index: number;
  landingDistance: number;
  attachmentDirection?: number;
  lines: MLeaderLine[];
}

export interface MLeaderLine {
  points: Point3[];
  breaks: { segment: number; pairs: { start: Point3; end: Point3 }[] }[];
  index: number;
  type?: number;
  color?: Color;
  linetype?: Handle;
  lineweight?: number;
  arrowSize?: number;
  arrowhead?: Handle;
  overrideFlags?: number;
}

export interface MLeaderText {
  value: string;
  normal: Point3;
  style?: Handle;
  location: Point3;
  direction: Point3;
  rotation: number;
  width: number;
  height: number;
  lineSpacing: number;
  lineSpacingStyle: number;
  color: Color;
  alignment: number;
  flow: number;
  background: { color: Color; scale: number; transparency: number; fill: boolean; mask: boolean };
  columnType: number;
  heightAutomatic: boolean;
  columnWidth: number;
  columnGutter: number;
  columnReversed: boolean;
  columnSizes: number[];
  wordBreak: boolean;
}

export interface MLeaderBlock {
  block?: Handle; // block record
  normal: Point3;
  location: Point3;
  scale: Point3;
  rotation: number;
  color: Color;
  transform: number[]; // 16, row by row
}

/// An entity that the model does not decode.
export interface UnknownEntity extends EntityCommon {
  type: 'UNKNOWN' | 'ACAD_PROXY_ENTITY';
  raw?: RawRecord;
  typeNum: number;
  dxfName?: string;
}

export type Polyline = Polyline2d | Polyline3d | PolylineMesh | PolylineFaces;

export type Entity =
  | Line
  | PointEntity
  | Circle
  | Arc
  | Ellipse
  | RayOrXline
  | TextEntity
  | Attrib
  | AttDef
  | MText
  | Insert
  | MInsert
  | Polyline
  | LwPolyline
  | Spline
  | SolidFill
  | Face3d
  | Hatch
  | Dimension
  | Leader
  | Tolerance
  | ShapeEntity
  | MLine
  | ImageEntity
  | PdfUnderlay
  | Viewport
  | Ole2Frame
  | Light
  | TableEntity
  | AcisSolid
  | Surface
  | MultiLeader
  | UnknownEntity;

export type EntityType = Entity['type'];
