/// Meshes as files of other programs tell of them: nodes that stand within each other and show shapes. A node or a shape
/// that is used several times is one object. What a reader can't keep it leaves out, and notes.

/// What faces are painted with.
export interface Look {
  colour?: string; // "#rrggbb"
  picture?: { name: string; bytes: Uint8Array | null }; // no bytes: it lies elsewhere, or is damaged
}

/// A part of a shape that has one look.
export interface Piece {
  points: ArrayLike<number>; // x, y, z of each
  triangles: ArrayLike<number>; // three points each, counter-clockwise seen from the front
  polygons?: number[][][]; // loops of points, the outer one first
  lines?: number[]; // two points each
  places?: ArrayLike<number>; // x, y of each point in the picture, from its lower left corner
  look?: Look;
}

export interface Shape {
  name: string;
  pieces: Piece[];
}

export interface SceneNode {
  name: string;
  m: number[]; // 16 numbers, column by column
  shapes: Shape[];
  nodes: SceneNode[];
}

/// Something that was left out, as a text and what it is filled with.
export interface Note {
  key: string;
  fill: Record<string, unknown> & { n: number };
}

export interface MeshScene {
  nodes: SceneNode[];
  metres: number | null; // in a unit of the file; null when it doesn't say
  up: 'x' | 'y' | 'z';
  notes: Note[];
  geometries: number; // read
}

export const DEEPEST = 64; // levels of nodes

/// Notes the same thing once, with how often it was met.
export function noteOn(notes: Note[], key: string, fill: Record<string, unknown> = {}): void {
  const text = JSON.stringify(fill);
  const there = notes.find((note) => note.key === key && JSON.stringify({ ...note.fill, n: undefined }) === text);
  if (there) there.fill.n++;
  else notes.push({ key, fill: { ...fill, n: 1 } });
}
