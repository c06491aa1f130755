/// The records that readers of walls receive. They are snapshots, read anew in every writer run and never
/// written back whole. Lengths are millimetres; plan points are those of the wall's storey; left and right are
/// seen from the wall's start `a` to its end `b`, and offsets from the axis are positive to the left.

import type { Side } from '../plan/geometry/space-geometry';
import type { Point } from '../../base/plane';

export type { Side };
export type End = 'a' | 'b';

/// Which line of the wall the person draws.
export type LocationLine = 'center' | 'exterior' | 'interior' | 'left' | 'right' | 'coreCenter' | 'coreExterior' | 'coreInterior';

/// Where on a wall a join sits: at its end a, at its end b, or along its body.
export type Place = 'start' | 'end' | 'mid';
/// A corner, a wall ending on another's body, two walls that cross.
export type JoinKind = 'L' | 'T' | 'X';
export type JoinStyle = 'mitre' | 'butt';

/// What a wall looks like in plan: all that its outline follows from.
export interface WallPlan {
  a: Point;
  b: Point;
  bulge?: number; // of the axis from a to b; 0 when straight
  t: number; // thickness; of a tapered wall the mean
  ts?: number; // tapered walls only: thickness at a
  te?: number; // and at b
  fix?: Side; // and the face that stays straight
}

export interface WallJoin {
  other: string; // GlobalId
  pos: Place;
  otherPos: Place;
  kind: JoinKind;
  style: JoinStyle;
  through: string | null; // GlobalId of the wall that runs through; null for a mitre
}

export interface WallLayer {
  t: number; // 0 for a membrane
  core?: boolean; // part of the structural core
  kind: 'material' | 'cavity';
  materialId?: string; // a material of the project
  mat?: string; // a starter material's key
  ventilation?: string; // cavities only
  function?: string;
  priority?: number; // which layer runs through where walls meet; the function's when absent
}

/// A layer recipe: the starter types and the project's own assemblies.
export interface WallType {
  key: string;
  name: string;
  exterior: boolean;
  layers: readonly WallLayer[]; // from the exterior face inwards
  custom?: boolean; // an assembly of the project
  lod?: unknown;
  mayVary?: boolean;
  version: 1;
}

/// A height at a station along the wall, both in mm, from its start and its base.
export type ProfilePoint = [s: number, z: number];

export interface WallShape {
  profile: {
    top: ProfilePoint[] | null;
    bottom: ProfilePoint[] | null;
    lean?: ProfilePoint[] | null; // how much the top rises towards the left face, in mm per mm, under a roof that slopes across the wall
  } | null;
  slant: number[] | null; // degrees: one lean for both faces, or the left face's and the right face's
  attachTop: string; // GlobalId of a roof, floor or ceiling; empty when not attached
  attachBase: string;
}

export interface HalfWall {
  run?: string; // shared by the walls that were drawn at once
  bounds: boolean; // whether it closes rooms
  cap?: boolean;
  capThickness?: number;
  capOverhang?: number;
}

export interface Wall extends WallPlan {
  id: number;
  guid: string;
  storey: number;
  name: string;
  mark: string;
  bulge: number;
  len: number; // of the axis, along the arc
  typeKey: string;
  typeName: string;
  assembly?: WallType;
  extSide: Side;
  justification: LocationLine;
  joinOff?: { a: boolean; b: boolean }; // ends kept free of joins
  joins?: WallJoin[];
  baseOffset: number; // above the storey
  topLevel: string; // GlobalId of the storey that the top is bound to, or empty
  topOffset: number;
  fixedHeight: number; // 0 when none was asked for
  height: number;
  lp: number; // the wall's IfcLocalPlacement
  shape?: WallShape;
  holes?: WallOpening[]; // only in the model snapshot
  half?: HalfWall;
  lining?: string; // GlobalId of the room whose walls it covers
  referenceIssue?: string;
  foreign?: true; // made by another program and never changed here: its body stays as it is
}

export type HeadKind = 'flat' | 'arch' | 'halfround' | 'rounded' | 'circle';

export interface Head {
  kind: HeadKind;
  rise?: number; // of an arch
  radius?: number; // of rounded corners
}

export interface Reveal {
  finish: string;
  depth: number | null; // null for the full depth
}

export interface Lintel {
  height: number;
  bearing: number; // on each side beyond the opening
  material: string;
  guid: string; // of its element; empty before one is made
}

/// A hole in a wall with neither door nor window.
export interface WallOpening {
  id: number;
  guid: string;
  wall: number;
  wallGuid: string;
  storey: number;
  offset: number; // along the wall to the near side
  width: number;
  height: number;
  sill: number; // above the storey
  lp: number;
  kind: string;
  head: Head | null;
  reveal: Reveal | null;
  lintel: Lintel | null;
  through: number | null; // the wall thickness that the cut was made for
}

/// The settings that a type of door or window has beyond its size.
export interface OpeningDetail {
  barsAcross?: number;
  barsUp?: number;
  barWidth?: number;
  pivot?: number;
  wings?: number;
  blades?: number;
  pitch?: number;
  fill?: 'glass' | 'solid';
  panels?: number;
  track?: number;
}

export interface LibraryRecord {
  typeId: number;
  kind: 'door' | 'window';
  name: string;
  key: string;
  frame: { turn: 0 | 90; dx: number; dy: number; dz: number; width: number; depth: number; height: number; stretch: readonly string[] };
}

/// A door or window in a wall.
export interface Opening {
  id: number;
  guid: string;
  openingId: number; // the opening element that it fills
  wall: number;
  wallGuid: string;
  storey: number;
  kind: 'door' | 'window';
  typeKey: string;
  typeName: string;
  typeId: number | null;
  name: string;
  mark: string;
  offset: number; // of its start edge along the axis
  width: number;
  height: number;
  sill: number; // above the storey
  face: Side;
  hand: End; // the jamb with the hinges
  turn?: 'hinges' | 'slides' | 'folds'; // what its hand changes; absent when it has none
  style: string; // id of the opening style that it follows, or empty
  detail: OpeningDetail | null;
  shade: Record<string, unknown> | null;
  project: Record<string, unknown> | null;
  family: string;
  values: Record<string, unknown>;
  instance: Record<string, unknown>;
  sizeName: string;
  library: LibraryRecord | null;
  head?: Head;
  foreign?: true; // made by another program and never changed here
}

/// A recess in one face of a wall.
export interface Niche {
  id: number;
  guid: string;
  wall: number;
  wallGuid: string;
  storey: number;
  offset: number;
  width: number;
  height: number;
  sill: number;
  depth: number; // from the face
  face: Side;
  foreign: boolean; // made by another program
  cutZ?: number; // the plan's cut height above the storey, set where it is drawn
}
