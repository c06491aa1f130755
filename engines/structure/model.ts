/// The frame as the analysis sees it: nodes joined by straight members, plates, supports and loads. Lengths are mm,
/// forces N, moments N·mm, areas mm², second moments mm⁴, densities kg/m³. Z is up.

export type Vec3 = readonly [number, number, number];
/// Six yes-or-no values of a node (ux, uy, uz, rx, ry, rz) or of a member's end in the member's own axes.
export type Six = readonly [boolean, boolean, boolean, boolean, boolean, boolean];
/// Small letters are the member's own axes, capitals those of the model.
export type Direction = 'X' | 'Y' | 'Z' | 'x' | 'y' | 'z';

export interface FrameNode {
  id: string;
  x: number;
  y: number;
  z: number;
}

export interface Member {
  id: string;
  i: string; // nodes
  j: string;
  section: string;
  material: string;
  rel?: { i: Six; j: Six }; // true: the end doesn't hand this action on
  roll?: number; // degrees about the member's axis
  from?: { ref: string }; // the drawn element
  tie?: true; // one of two braces that cross: pressed it gives way, and the other one pulls for both
  light?: true; // a purlin or wall rail: it holds others sideways and carries no floor
}

export type SectionShape =
  | { kind: 'I'; d: number; bf: number; tw: number; tf: number; r: number }
  | { kind: 'RHS'; h: number; b: number; t: number; ro: number; hot: boolean }
  | { kind: 'CHS'; D: number; t: number; hot: boolean };

/// A channel or an angle.
export interface OpenShape {
  kind: 'C' | 'L';
  t: number; // of its thickest wall
  ey: number; // from the middle to the farthest edge, square to the strong axis
  ez: number;
  Av: number;
  flange: number; // width over thickness of what stands out
  web: number; // and of what is held on both sides
}

export interface FrameSection {
  id: string;
  name: string;
  A: number;
  Iy: number; // bends in the x–z plane: the strong axis of an I-shape
  Iz: number;
  J: number;
  roll?: number; // degrees from the drawn axes to the principal ones
  shape?: SectionShape;
  open?: OpenShape; // where it has no other shape
}

export interface FrameMaterial {
  id: string;
  name?: string;
  E: number; // N/mm²
  G: number;
  nu?: number;
  rho: number;
}

export interface Support {
  node: string;
  fix: Six;
  k?: readonly number[]; // springs, N/mm and N·mm per radian, in the same order
}

export type Load =
  | { type: 'node'; node: string; F: readonly number[] }
  | { type: 'point'; member: string; dir: Direction; P: number; a: number }
  | { type: 'udl'; member: string; dir: Direction; w: number; w2?: number; a?: number; b?: number }
  | { type: 'area'; plate: string; dir: Direction; p: number } // N/mm² along the direction
  | { type: 'settle'; node: string; dir: 'X' | 'Y' | 'Z'; by: number } // a support that moves, mm
  | TotalLoad;

/// A force shared over several members.
export interface TotalLoad {
  type: 'total';
  members: readonly string[];
  dir: Direction;
  F: number;
  share: 'equal' | 'length';
}

export interface LoadCase {
  id: string;
  name: string;
  kind: string; // "dead", "live", "snow", "wind", …
  selfWeight: number; // factor on the frame's own weight
  loads: readonly Load[];
}

export interface Combination {
  id: string;
  name: string;
  factors: readonly { case: string; f: number }[];
  limit?: string; // set on generated ones
}

export interface Plate {
  id: string;
  nodes: readonly [string, string, string, string];
  t: number;
  material: string;
  from?: { ref: string };
  share?: number; // how much more floor hangs on it than it covers; 1 when absent
}

/// A floor that is rigid in its own plane.
export interface Diaphragm {
  id: string;
  nodes: readonly string[];
}

export interface FrameModel {
  name: string;
  nodes: readonly FrameNode[];
  members: readonly Member[];
  sections: readonly FrameSection[];
  materials: readonly FrameMaterial[];
  supports: readonly Support[];
  cases: readonly LoadCase[];
  combos: readonly Combination[];
  plates?: readonly Plate[];
  diaphragms?: readonly Diaphragm[];
}

const six = (text: string): Six => [...text].map((each) => each === '1') as unknown as Six;

export const RELEASES = { rigid: six('000000'), pinned: six('000011'), truss: six('000111') } as const;
export const FIX = { fixed: six('111111'), pinned: six('111000'), roller: six('001000') } as const;

export interface Axes {
  L: number;
  ex: Vec3; // from end i to end j
  ey: Vec3;
  ez: Vec3; // as near to the vertical as the member lets it be
}

const cross = (a: Vec3, b: Vec3): Vec3 => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];

export function axesOf(pi: Vec3, pj: Vec3, rollDeg = 0): Axes {
  const d: Vec3 = [pj[0] - pi[0], pj[1] - pi[1], pj[2] - pi[2]];
  const L = Math.hypot(...d);
  const ex: Vec3 = L ? [d[0] / L, d[1] / L, d[2] / L] : [1, 0, 0];
  let ez: Vec3 = [1, 0, 0];
  if (Math.abs(ex[2]) <= 0.999999) {
    const up: Vec3 = [-ex[2] * ex[0], -ex[2] * ex[1], 1 - ex[2] * ex[2]];
    const long = Math.hypot(...up);
    ez = [up[0] / long, up[1] / long, up[2] / long];
  } else {
    // square to an axis that may lean by a hair
    const along = ex[0];
    const flat: Vec3 = [1 - along * ex[0], -along * ex[1], -along * ex[2]];
    const long = Math.hypot(...flat);
    ez = [flat[0] / long, flat[1] / long, flat[2] / long];
  }
  const ey = cross(ez, ex);
  if (!rollDeg) return { L, ex, ey, ez };
  const [c, s] = [Math.cos((rollDeg * Math.PI) / 180), Math.sin((rollDeg * Math.PI) / 180)];
  const mix = (p: number, q: number): Vec3 => [p * ey[0] + q * ez[0], p * ey[1] + q * ez[1], p * ey[2] + q * ez[2]];
  return { L, ex, ey: mix(c, s), ez: mix(-s, c) };
}

export const place = ({ x, y, z }: FrameNode): Vec3 => [x, y, z];

export const nodeIndex = ({ nodes }: Pick<FrameModel, 'nodes'>): Map<string, number> => new Map(nodes.map(({ id }, at) => [id, at]));

/// A member's length and principal axes; null when one of its nodes is missing.
export function memberAxes(model: FrameModel, { i, j, roll = 0, section }: Member, nodes: ReadonlyMap<string, FrameNode>): Axes | null {
  const [from, to] = [nodes.get(i), nodes.get(j)];
  if (!from || !to) return null;
  const own = model.sections.find(({ id }) => id === section)?.roll ?? 0;
  return axesOf(place(from), place(to), roll + own);
}
