/// The shapes in which IFC data travels: parameters as a STEP file writes them, lines as the engine
/// interface gives them, and meshes as the geometry kernel hands them out. Types only.

/// One parameter of a STEP record. `null` is `$`; `*` is always the one shared `DERIVED` record.
export type StepValue =
  | null
  | number
  | string
  | boolean // written by the engine's own interface only, as .T. and .F.
  | Derived
  | StepBinary
  | StepRef
  | StepEnum
  | StepTyped
  | StepValue[];

export interface Derived {
  readonly derived: true;
}
export interface StepBinary {
  bin: string; // the characters between the quotes
}
export interface StepRef {
  ref: number; // express id
}
export interface StepEnum {
  enum: string; // without its dots; booleans and logicals are T, F and U
}
export interface StepTyped {
  typed: string; // upper-case type keyword
  value: StepValue;
}

/// Value kinds of the engine interface.
export type ValueKind = 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10;

/// A reference to another line: kind 5 (REF).
export interface Handle {
  type: 5;
  value: number; // express id
}

/// A text, number, enumeration or truth value with the IFC type it was declared as.
export interface ValueRecord {
  type: number; // a ValueKind
  name?: string; // the declared type, upper case
  value?: LineScalar | LineScalar[];
  derived?: true;
}
export type LineScalar = string | number | boolean | null | undefined;

/// An attribute of a line object. With `flatten`, references arrive as the lines themselves.
export type LineValue = null | undefined | string | number | boolean | Handle | ValueRecord | LineObject | LineValue[];

/// A line as `GetLine` gives it: its class is named as the schema spells the entity, and every explicit
/// attribute is a field, in STEP order.
export interface LineObject {
  expressID: number; // -1 until a new line is written
  type: number; // type code
  [attribute: string]: LineValue;
}

/// What lists of the engine interface come as.
export interface Vector<T> {
  size(): number;
  get(index: number): T;
}

export interface Colour {
  x: number; // red, 0 to 1
  y: number;
  z: number;
  w: number; // opacity
}

export interface PlacedGeometry {
  color: Colour;
  flatTransformation: number[]; // 16 numbers, column-major: file units and Z up into metres and Y up
  geometryExpressID: number;
}

export interface FlatMesh {
  expressID: number;
  geometries: Vector<PlacedGeometry>;
  delete(): void;
}

/// One mesh, in the file's length unit and its own frame.
export interface GeometryData {
  GetVertexData(): Float32Array; // x, y, z, nx, ny, nz per vertex
  GetVertexDataSize(): number;
  GetIndexData(): Uint32Array;
  GetIndexDataSize(): number;
  delete(): void;
}

/// A node of the spatial structure: the project at the root, elements as leaves.
export interface SpatialNode {
  expressID: number;
  type: string; // upper-case keyword
  children: SpatialNode[];
}
