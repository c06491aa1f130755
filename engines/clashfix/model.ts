/// What clash fixing works with: copies of the elements near the clashes, in millimetres with z up, and the changes
/// that are proposed to them.

export type Vec3 = readonly [x: number, y: number, z: number];
export type Box = readonly [x0: number, y0: number, z0: number, x1: number, y1: number, z1: number];

export interface Section {
  w: number; // mm
  h: number;
  round?: boolean;
}

/// A block of an element's body: its middle, three unit vectors at right angles and how far it reaches along each.
export interface Block {
  at: Vec3;
  axes: readonly [Vec3, Vec3, Vec3];
  half: Vec3; // mm
}

export interface FixElement {
  id: string;
  name?: string;
  kind: string; // class name
  box?: Box;
  turn?: Block; // a closer fit than `box`, for what stands at an angle
  path?: readonly Vec3[]; // of a run, leg by leg
  section?: Section;
  slope?: number;
  fixedEnds?: readonly [boolean, boolean];
  loadBearing?: boolean; // absent when nobody knows
  group?: string; // parts of one thing never clash
}

export interface FixModel {
  elements: readonly FixElement[];
  allowed?: ReadonlySet<string>; // pair keys
}

export interface FixClash {
  id: string;
  a: string;
  b: string;
  depth: number; // mm
  point: Vec3;
}

export const OPS = ['shift', 'crossover', 'resize', 'move_column', 'move_wall', 'opening'] as const;
export type Op = (typeof OPS)[number];

export type Action =
  | { op: 'shift' | 'move_column' | 'move_wall'; element: string; by: Vec3 }
  | { op: 'crossover'; element: string; leg: number; from: number; to: number; dz: number } // mm along the leg
  | { op: 'resize'; element: string; w: number; h: number }
  | { op: 'opening'; element: string; around: string; gap: number }; // made to the measure of what goes through

export interface Title {
  key: string;
  vars: Record<string, unknown>;
}

export interface Proposal {
  id?: string;
  clash: string;
  discipline?: string;
  by?: 'rules' | 'assistant';
  client?: string | null;
  title?: Title;
  why?: string;
  actions: readonly Action[];
}

export interface Refused {
  code: string;
  element: string | null;
  vars: Record<string, unknown>;
}

export interface Verdict {
  ok: boolean;
  score: number; // lower is better
  resolved: boolean;
  newClashes: number;
  breaks: number;
  added: number; // mm
  moved: number; // mm
  fittings: number;
  cost: number;
  alsoResolved: string[]; // clash ids
  refused?: Refused[];
}

export type Judged = Omit<Proposal, 'id' | 'by' | 'title'> & Verdict & { id: string; by: 'rules' | 'assistant'; title: Title };

export const pairKey = (a: string, b: string): string => (a < b ? `${a}|${b}` : `${b}|${a}`);
