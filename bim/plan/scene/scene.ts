/// The picture of one storey: what the plan canvas draws, and what plan export, sheets and underlays read.
/// Lengths are plan millimetres in the storey's own axes. Records are never changed in place: one that looks
/// different is a new record, by which the canvas knows what to draw anew.

import type { PathPoint } from '../../../base/arcs';
import type { Box, Point, Polygon } from '../../../base/plane';
import type { ProjectMaterial } from '../../model/project/material';

/// A pen that a view gives an item in place of the drawing's own.
export interface ScenePen {
  w: number; // px; 0 for the drawing's own width
  dash: 'solid' | 'dashed' | 'dotted' | 'dashdot';
  color: string; // a style token or "#rrggbb"; empty for the drawing's own colour
}

/// How an item is subdued or drawn by the view's settings.
export interface Marks {
  ht?: boolean; // halftone
  pale?: boolean; // of a linked model
  seeAlpha?: number; // opacity of a see-through fill, 0 to 1
  faded?: boolean;
  phase?: string;
  pen?: ScenePen;
}

/// What paths are traced with: the canvas' own path, or a hand that draws into one.
export type Tracer = Pick<Path2D, 'moveTo' | 'lineTo' | 'closePath' | 'arc'>;

/// A hand that draws the scene's lines in place of a ruler. It goes over them once or twice.
export interface SceneHand {
  name: string; // equal for hands that draw alike
  passes: readonly { wMul: number; alpha: number }[];
  /// Points come relative to an origin, as the canvas keeps them.
  tracer(path: Path2D, pass: number, ox: number, oy: number): Tracer;
  /// One outline round all that touch.
  outline(polygons: readonly (readonly Point[])[]): Point[][];
}

/// The layers of a cut wall and the lines between them.
export interface WallDrawing {
  layers: readonly { fill: ProjectMaterial['fill']; color: string; fillColor: string; polys: Polygon[]; hatch: number[] }[];
  boundaries: readonly { paths: Point[][]; membrane?: boolean }[];
}

/// A wall cut on this storey.
export interface SceneWall extends Marks {
  guid: string;
  key: number;
  poly: Point[]; // its joined outline
  bulged?: PathPoint[]; // the same with arcs
  pieces: Point[][]; // what of it is cut, without its openings
  a: Point;
  b: Point;
  t: number;
  z0: number; // base above the storey
  typeKey?: string;
  bulge?: number; // of its axis
  /// Its build-up within pieces of it, for close views.
  layers?(materials: readonly ProjectMaterial[], pieces: readonly Polygon[]): WallDrawing;
}

/// An element from its mesh. `segs` is flat, four numbers a segment.
export interface SceneLines extends Marks {
  key: number;
  segs: number[];
  loops?: number[][]; // closed outlines of what is cut, flat, the last point repeating the first
  inner?: number[]; // lines between the layers of what is cut
  centre?: Point; // of what is placed by its middle, such as a column
  fine?: boolean; // no part of the building's fabric: drawn with thin lines
  box?: Box;
}

export interface SceneArc {
  c: Point;
  r: number;
  a0: number; // radians, anticlockwise to a1
  a1: number;
}

/// A drawn symbol. `lines` and `thin` are lists of flat segment lists.
export interface SceneSymbol extends Marks {
  key: number | string;
  guid?: string;
  opening?: 'door' | 'window';
  lines?: number[][];
  thin?: number[][];
  dashed?: number[][];
  arcs?: SceneArc[];
  fills?: Point[][]; // covered with the sheet's colour first
  poly?: Point[]; // where it can be picked
  roof?: boolean; // overhead, drawn dashed
  ground?: boolean; // of the site, which a view isn't fitted to
  color?: string; // a style token
  pickLines?: number[][];
  texts?: { at: Point; text: string; size: number }[]; // about their middle, `size` in plan mm
  mark?: string;
  callout?: string;
}

export interface SceneRoom {
  key: number | string;
  poly: Point[];
  holes?: Point[][];
  at: Point;
  label: string[]; // the name first
  callout?: string;
  tag?: boolean; // a label that stands for itself, not the room
}

export interface SceneDimension {
  key: number | string;
  a: Point;
  b: Point;
  text: string;
  anno?: boolean; // drawn by a person, not the model's own
  size?: number; // mm in the plan, the height of its figures; those of the page when absent
  wall?: string; // GlobalId of the wall whose length it is
  overall?: boolean; // the whole wall's
  offPx?: number; // how far off it stands, in screen pixels
  at?: number; // where along it the text stands, 0 to 1; the middle when absent
  row?: number; // how many texts higher than usual it stands; -1 under the line
  from?: string;
  pen?: ScenePen;
}

/// What a person drew on the view. Whoever adds such items draws them too, in one of the canvas's `layers`.
export interface SceneDrafting {
  key: number | string;
  lines: number[][]; // flat segment lists
  closed?: boolean;
  pen?: ScenePen;
  area?: { key: number | string; rings: Point[][] }; // where it covers what lies under it
}

export interface SceneGrid {
  tag: string;
  a: Point;
  b: Point;
  bubbles?: 'both' | 'start' | 'end' | 'none';
  sel?: boolean;
  key: number;
}

export interface PlanScene {
  walls: SceneWall[];
  wallEdges: number[]; // one outline round all walls shown, as segments; empty when walls have their own
  through: SceneWall[]; // of other storeys
  cut: SceneLines[];
  below: SceneLines[];
  above: SceneLines[];
  symbols: SceneSymbol[];
  rooms: SceneRoom[];
  dims: SceneDimension[];
  annos: { key: number | string; pick: number[] }[];
  drafting: SceneDrafting[];
  grids: SceneGrid[];
  crop: readonly [x0: number, y0: number, x1: number, y1: number] | null;
  cutZ: number; // above the storey
  scale: number; // 1 : scale
  detail: 'coarse' | 'medium' | 'fine'; // walls show their layers in all but coarse ones
  materials: readonly ProjectMaterial[];
  turn: number; // of the view on the page, degrees
  emptyBounds?: Box;
  draftingView?: boolean;
  annoOnly?: boolean;
  cloud?: { xy: Float32Array; n: number };
  north?: Point;
  underlay?: { segs: number[]; level: number };
  hand?: SceneHand;
}

export function emptyScene(): PlanScene {
  return {
    walls: [], wallEdges: [], through: [], cut: [], below: [], above: [], symbols: [], rooms: [], dims: [], annos: [], drafting: [], grids: [],
    crop: null, cutZ: 1200, scale: 100, detail: 'fine', materials: [], turn: 0,
  };
}
