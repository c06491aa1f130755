/// The engine interface: the one way in which the application reads and writes IFC models. One engine holds
/// several open models, each under an id of its own. Lines come as objects with their attributes by name.

import { runInSlices } from '../../base/slices';
import { setBooleanKernel } from './geometry/booleans';
import { mul, scaling } from './geometry/math';
import { Geometry } from './geometry/products';
import { ENUM, INTEGER, REAL, REF, STRING, UNKNOWN } from './kinds';
import { IfcFile, type WrittenLine } from './model';
import { piecesOf } from './pieces';
import { nameOfCode, parseAttrCode, schemaOf, typeCode, type AttrCode, type Schema } from './schema';
import { DERIVED } from './step';
import type { Colour, FlatMesh, GeometryData, Handle, LineObject, LineScalar, LineValue, SpatialNode, StepValue, ValueRecord, Vector } from './types';

export interface ModelSettings {
  COORDINATE_TO_ORIGIN?: boolean;
  COORDINATION_MATRIX?: ArrayLike<number>;
}

/// A ready kernel of the kind that `loadBooleanKernel` gives.
export type BooleanKernel = NonNullable<Parameters<typeof setBooleanKernel>[0]>;

/**
 * `C` and `geo` are filled on first use, by `GetCoordinationMatrix` and `geometry`, so a model
 * that is only read and written as lines builds no shapes.
 */
interface OpenModel {
  file: IfcFile;
  toOrigin: boolean;
  C?: number[]; // coordination matrix, column-major
  geo?: Geometry;
}

export interface HeaderLine {
  ID: number;
  type: string;
  arguments: LineValue[];
}

const IDENTITY = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
/**
 * Column-major as well, so each group of four is a column: a point (x, y, z) becomes (x, z, -y).
 */
const Z_UP_TO_Y_UP = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];
/**
 * Flattening calls itself once per reference, so this bounds the stack on long chains; references
 * at this depth stay handles.
 */
const DEEPEST_FLATTEN = 64;
/**
 * For values whose attribute isn't known: with base `S` they are read and written by what they say
 * of themselves.
 */
const NOTHING: AttrCode = { agg: 0, base: 'S', opt: true };

const vector = <T>(items: readonly T[]): Vector<T> => ({ size: () => items.length, get: (index) => items[index] });

export class IfcAPI {
  readonly models = new Map<number, OpenModel>();
  booleans = false;
  /**
   * It only counts up, so the id of a closed model never comes to mean another one.
   * `PrepareInverses` relies on that when it looks for its model after a pause.
   */
  private nextModel = 0;

  readonly properties = {
    /// In slices, as a large model has very many elements.
    getSpatialStructure: async (mid: number, _withProperties = false): Promise<SpatialNode | undefined> => {
      const file = this.file(mid);
      // The indexes are asked for in slices first, for the same relations that `spatialStructure`
      // then asks for in one go through `inverse`.
      for (const [relation, whole] of CONTAINING) await file.inverseAsync(relation, whole, { yieldFn: nextTurn });
      return runInSlices(spatialStructure(file), nextTurn);
    },
  };

  /// Engines load no runtime files of their own, so there is no path to set.
  SetWasmPath(_path: string, _absolute?: boolean): void {}

  async Init(options: { booleanKernel?: BooleanKernel | false } = {}): Promise<this> {
    let kernel = options.booleanKernel;
    // Only a missing option loads the kernel; `false` goes without one. When `loadBooleanKernel`
    // rejects, the engine still starts, and `booleans` tells callers that there is no kernel.
    if (kernel === undefined) {
      const { loadBooleanKernel } = await import('../../base/boolean-kernel');
      kernel = await loadBooleanKernel().catch(() => undefined);
    }
    if (kernel) setBooleanKernel(kernel);
    this.booleans = !!kernel;
    return this;
  }

  OpenModel(bytes: Uint8Array, settings?: ModelSettings): number {
    return this.AdoptModel(new IfcFile(bytes), settings);
  }

  AdoptModel(file: IfcFile, settings: ModelSettings = {}): number {
    const id = this.nextModel++;
    const given = settings.COORDINATION_MATRIX && Array.from(settings.COORDINATION_MATRIX);
    // All or nothing: a matrix with another length or an entry that isn't finite is ignored, and
    // `GetCoordinationMatrix` later finds one itself. `Array.from` has made a copy, so the caller
    // may go on changing its own.
    const C = given?.length === 16 && given.every(Number.isFinite) ? given : undefined;
    this.models.set(id, { file, toOrigin: settings.COORDINATE_TO_ORIGIN === true, C });
    return id;
  }

  CloseModel(mid: number): void {
    // Throws for a model that isn't open, so closing twice is an error.
    this.open(mid);
    this.models.delete(mid);
  }

  private open(mid: number): OpenModel {
    const model = this.models.get(mid);
    if (!model) throw new Error(`No model ${mid} is open`);
    return model;
  }

  file(mid: number): IfcFile {
    return this.open(mid).file;
  }

  /// The model's geometry. It drops what an edit made stale by itself.
  geometry(mid: number): Geometry {
    const model = this.open(mid);
    return (model.geo ??= new Geometry(model.file));
  }

  GetModelSchema(mid: number): string {
    return this.file(mid).fileSchema;
  }

  GetHeaderLine(mid: number, type: number | string): HeaderLine | null {
    const keyword = typeof type === 'number' ? nameOfCode(type) : type;
    const { raw } = this.file(mid).header;
    // Header lines have no ids in the file, so their place among the header's keywords serves as
    // one, counted from 1.
    const at = Object.keys(raw).indexOf(keyword ?? '');
    return at < 0 ? null : { ID: at + 1, type: keyword!, arguments: raw[keyword!].map(headerValue) };
  }

  GetLine(mid: number, id: number, flatten = false): LineObject | null {
    // A new reader for each call: the objects that it remembers are shared within one flattened
    // result, never between two reads.
    return new LineReader(this.file(mid), flatten).line(id, 0);
  }

  GetLineType(mid: number, id: number): number {
    return typeCode(this.file(mid).type(id) ?? '');
  }

  GetLineIDsWithType(mid: number, type: number, inherited = false): Vector<number> {
    const name = nameOfCode(type);
    return vector(name ? this.file(mid).ofType(name, inherited) : []);
  }

  GetTypeCodeFromName(name: string): number {
    return typeCode(name);
  }

  GetNameFromTypeCode(code: number): string | null {
    return nameOfCode(code);
  }

  /// A new line object, written by `WriteLine` or with the line that refers to it.
  CreateIfcEntity(mid: number, type: number, ...values: LineValue[]): LineObject {
    const { schema } = this.file(mid);
    const entity = schema.entity(nameOfCode(type) ?? '');
    if (!entity) throw new Error(`Unknown IFC entity code ${type} in ${schema.name}`);
    const line = new (lineClass(entity.name))();
    // Marks a line that isn't in the file yet; `WriteLine` gives it an id.
    line.expressID = -1;
    line.type = type;
    // Values go by position in the order of the schema. Attributes without a value become null,
    // and values beyond the last attribute are dropped.
    entity.attrs.forEach((attr, i) => (line[attr.name] = values[i] ?? null));
    return line;
  }

  CreateIfcType(mid: number, type: number, value: LineScalar | LineScalar[]): ValueRecord {
    const name = nameOfCode(type);
    if (!name) throw new Error(`Unknown IFC type code ${type}`);
    return typedApi(this.file(mid).schema, name, value as StepValue);
  }

  /// Writes the line and every new line object in it. When one of them can't be written, none is.
  WriteLine(mid: number, line: LineObject): number {
    return new LineWriting(this.file(mid)).write(line);
  }

  DeleteLine(mid: number, id: number): void {
    this.file(mid).remove(id);
  }

  GetCoordinationMatrix(mid: number): number[] {
    const model = this.open(mid);
    // Kept once found: all meshes of a model must be moved by the same matrix, also after the
    // element that it came from is edited or deleted.
    return (model.C ??= model.toOrigin ? this.firstToOrigin(mid) : [...IDENTITY]);
  }

  /// Moves the centre of the first element that has a shape to the origin: far from it, floats are coarse.
  private firstToOrigin(mid: number): number[] {
    const geo = this.geometry(mid);
    for (const pid of geo.products()) {
      // Only the first piece of a product is looked at. If it has no mesh or no bounds, the next
      // product is tried, and a model without any shape gets the identity.
      const piece = piecesOf(geo, pid)[0];
      const bounds = piece && geo.mesh(piece.geomId)?.bounds;
      if (!bounds) continue;
      const m = mul(this.yUpMetres(geo), piece.matrix);
      const [x, y, z] = [0, 1, 2].map((axis) => (bounds.min[axis] + bounds.max[axis]) / 2);
      const at = (row: number) => m[row] * x + m[row + 4] * y + m[row + 8] * z + m[row + 12];
      // The centre was taken through the same axes and units as the meshes, so its negative is the
      // shift, in the last column. A centre at (100, 5, -20) gives -100, -5 and 20.
      return [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -at(0), -at(1), -at(2), 1];
    }
    return [...IDENTITY];
  }

  private yUpMetres(geo: Geometry): number[] {
    return mul(Z_UP_TO_Y_UP, scaling(geo.g.lengthUnit));
  }

  GetWorldTransformMatrix(mid: number, placement: number): number[] {
    return [...this.geometry(mid).g.placement(placement)];
  }

  GetFlatMesh(mid: number, pid: number): FlatMesh {
    const geo = this.geometry(mid);
    // Read from right to left: a piece's own matrix places it in the model, then units become
    // metres and z turns into y, and the coordination shift comes last, since it is measured in
    // that final space.
    const toWorld = mul(this.GetCoordinationMatrix(mid), this.yUpMetres(geo));
    const placed = piecesOf(geo, pid).map((piece) => ({
      color: { ...piece.color } satisfies Colour,
      flatTransformation: mul(toWorld, piece.matrix),
      geometryExpressID: piece.geomId,
    }));
    return { expressID: pid, geometries: vector(placed), delete() {} };
  }

  GetGeometry(mid: number, geomId: number): GeometryData {
    // A geometry without a mesh gives empty arrays, so callers need no check for null.
    const { vertices, indices } = this.geometry(mid).mesh(geomId)?.interleaved() ?? { vertices: new Float32Array(), indices: new Uint32Array() };
    return {
      GetVertexData: () => vertices,
      GetVertexDataSize: () => vertices.length,
      GetIndexData: () => indices,
      GetIndexDataSize: () => indices.length,
      delete() {},
    };
  }

  GetVertexArray(data: Float32Array, _size?: number): Float32Array {
    return data;
  }
  GetIndexArray(data: Uint32Array, _size?: number): Uint32Array {
    return data;
  }

  stream(mid: number, types: readonly number[] | null | undefined, visit: (mesh: FlatMesh, index: number, total: number) => void): void {
    const ids = this.productIds(mid, types);
    let index = 0;
    for (const pid of ids) {
      const mesh = this.GetFlatMesh(mid, pid);
      // `index` counts the meshes delivered and `total` the products asked for, those without a
      // shape included. With 10 products of which 7 have shapes, the last call gets 6 and 10.
      if (mesh.geometries.size()) visit(mesh, index++, ids.length);
    }
  }

  /// The same, giving the page back between slices. With `release`, meshes that only one product uses go
  /// again as soon as it was delivered.
  async streamAsync(
    mid: number,
    types: readonly number[] | null | undefined,
    visit: (mesh: FlatMesh, index: number, total: number) => void,
    { sliceMs = 12, release = true }: { sliceMs?: number; release?: boolean } = {},
  ): Promise<void> {
    const ids = this.productIds(mid, types);
    const geo = this.geometry(mid);
    // Kept so that the setting of an outer caller comes back at the end, whatever `release` says
    // here.
    const tracked = geo.tracking;
    if (release) geo.tracking = true;
    let slice = performance.now();
    let index = 0;
    try {
      for (const pid of ids) {
        const mesh = this.GetFlatMesh(mid, pid);
        if (mesh.geometries.size()) visit(mesh, index++, ids.length);
        if (release) geo.sweep();
        // The time is checked after each product, so one slow product can make a slice longer than
        // `sliceMs`, and many quick ones share a slice. If the model closes during the pause, the
        // next `GetFlatMesh` throws and the promise rejects.
        if (performance.now() - slice < sliceMs) continue;
        await nextTurn();
        slice = performance.now();
      }
    } finally {
      // Runs also when `visit` throws or the model was closed meanwhile; `geo` is held here and
      // needs no open model.
      geo.tracking = tracked;
      if (release) geo.sweep();
    }
  }

  private productIds(mid: number, types: readonly number[] | null | undefined): number[] {
    const geo = this.geometry(mid);
    // Called for its effect: the matrix is settled before the first mesh is delivered. It comes
    // from the products as a whole, so a filter by `types` doesn't change where the origin lies.
    this.GetCoordinationMatrix(mid);
    return geo.products(types ? { types: types.map((type) => nameOfCode(type) ?? ''), exclude: [] } : {});
  }

  /// Builds the indexes that the property panel reads, so that the first click on a large model finds them.
  async PrepareInverses(mid: number, { yieldFn = nextTurn, sliceMs = 12 }: { yieldFn?: () => Promise<unknown>; sliceMs?: number } = {}): Promise<boolean> {
    for (const [relation, attribute] of PREPARED) {
      // Looked up before and after the pause, as the model may close during either wait. A closed
      // model ends the work with false instead of an error.
      if (!this.models.has(mid)) return false;
      await yieldFn();
      const model = this.models.get(mid);
      if (!model) return false;
      await model.file.inverseAsync(relation, attribute, { yieldFn, sliceMs });
    }
    // The model may also have closed while the last index was being built.
    return this.models.has(mid);
  }
}

const PREPARED = [
  ['IFCRELDEFINESBYPROPERTIES', 'RelatedObjects'],
  ['IFCRELDEFINESBYTYPE', 'RelatedObjects'],
  ['IFCRELASSOCIATESCLASSIFICATION', 'RelatedObjects'],
  ['IFCRELASSIGNSTOGROUP', 'RelatedObjects'],
  ['IFCRELAGGREGATES', 'RelatingObject'],
  ['IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure'],
] as const;

/// Gives the thread back and goes on at once: a message to oneself isn't held back as a timer is.
export function nextTurn(): Promise<void> {
  return new Promise((resolve) => {
    if (typeof MessageChannel === 'undefined') {
      setTimeout(resolve, 0);
      return;
    }
    const channel = new MessageChannel();
    channel.port1.onmessage = () => {
      // Each turn makes a channel of its own, and an open port with a listener can keep a Node
      // process running, so it closes after its one message.
      channel.port1.close();
      resolve();
    };
    channel.port2.postMessage(null);
  });
}

type LineClass = new () => LineObject;
const classes = new Map<string, LineClass>();

/// Line objects are of a class named as the schema spells the entity; readers go by that name.
function lineClass(name: string): LineClass {
  // One class per entity name for all models, so two walls share their class even when they come
  // from different files.
  let made = classes.get(name);
  if (!made) {
    made = class {} as LineClass;
    // The `name` of a class can't be assigned, only defined.
    Object.defineProperty(made, 'name', { value: name });
    classes.set(name, made);
  }
  return made;
}

class LineReader {
  private readonly made = new Map<number, LineObject>();
  constructor(
    private readonly file: IfcFile,
    private readonly flatten: boolean,
  ) {}

  line(id: number, depth: number): LineObject | null {
    const known = this.made.get(id);
    if (known) return known;
    const { file } = this;
    const type = file.type(id);
    const params = type ? file.readable(id) : null;
    if (!type || !params) return null;
    const entity = file.schema.entity(type);
    const line = new (lineClass(entity?.name ?? type))();
    line.expressID = id;
    line.type = typeCode(type);
    // Remembered before its attributes are read: a line that leads back to itself then finds this
    // unfinished object instead of recursing without end. Lines reached on several ways also
    // become one object.
    if (this.flatten) this.made.set(id, line);
    if (entity) entity.attrs.forEach((attr, i) => (line[attr.name] = this.value(params[i] ?? null, attr.t, attr.t.agg, depth)));
    else params.forEach((value, i) => (line[`Arg${i}`] = this.value(value, NOTHING, 0, depth)));
    return line;
  }

  private value(value: StepValue, code: AttrCode, levels: number, depth: number): LineValue {
    if (value === null) return null;
    if (Array.isArray(value)) return value.map((one) => this.value(one, code, levels - 1, depth));
    if (typeof value === 'object' && 'ref' in value) {
      // A reference to a line that is absent or doesn't read stays a handle, so the id isn't lost
      // when the object is written back.
      if (this.flatten && depth < DEEPEST_FLATTEN) return this.line(value.ref, depth + 1) ?? handle(value.ref);
      return handle(value.ref);
    }
    return plainApi(value, code, this.file.schema);
  }
}

const handle = (id: number): Handle => ({ type: REF, value: id });

function plainApi(value: StepValue, { base, tname }: AttrCode, schema: Schema): ValueRecord | null {
  if (value === DERIVED) return { type: UNKNOWN, value: undefined, derived: true };
  if (typeof value === 'number') {
    // A number in an attribute of base `S` has no declared type to be named after, so it is called
    // a real.
    return base === 'i' ? { type: INTEGER, name: tname ?? 'IFCINTEGER', value } : { type: REAL, name: base !== 'S' && tname ? tname : 'IFCREAL', value };
  }
  // Under base `S` a bare string gets no name, and `LineWriting.value` therefore writes it back
  // bare instead of wrapping it in a type.
  if (typeof value === 'string') return tname && base !== 'S' ? { type: STRING, name: tname, value } : { type: STRING, value };
  if (typeof value === 'boolean') return { type: ENUM, name: tname ?? 'IFCBOOLEAN', value };
  if (value && typeof value === 'object') {
    if ('typed' in value) return typedApi(schema, value.typed, value.value);
    if ('bin' in value) return { type: STRING, name: 'IFCBINARY', value: value.bin };
    if ('enum' in value) {
      // Truth values become true, false or undefined. `LineWriting.bare` turns the undefined back
      // into `U`, so an unknown logical survives reading and writing.
      if (base === 'b' || base === 'l') return { type: ENUM, name: tname ?? (base === 'b' ? 'IFCBOOLEAN' : 'IFCLOGICAL'), value: truth(value.enum) };
      return { type: ENUM, value: value.enum };
    }
  }
  return null;
}

const truth = (item: string): boolean | undefined => (item === 'T' ? true : item === 'F' ? false : undefined);

/// The code of a defined type in the file's schema, else in any other.
function codeOfType(schema: Schema, name: string): string {
  // A name that no schema knows is treated as text.
  return schema.typeCode(name) ?? schemaOf('IFC4X3').typeCode(name) ?? schemaOf('IFC4').typeCode(name) ?? schemaOf('IFC2X3').typeCode(name) ?? 's';
}

const KIND_OF_BASE: Record<string, number> = { r: REAL, n: REAL, i: INTEGER, e: ENUM, b: ENUM, l: ENUM };

/// A value with the defined type it is declared as. What it holds is unwrapped, lists member by member.
function typedApi(schema: Schema, name: string, value: StepValue): ValueRecord {
  // Leading brackets stand for list levels. `bare` walks lists itself, so only the kind of the
  // members matters here.
  const base = codeOfType(schema, name).replace(/^\[+/, '');
  const bare = (one: StepValue): LineScalar | LineScalar[] => {
    if (one === null || one === undefined) return null;
    if (Array.isArray(one)) return one.map(bare) as LineScalar[];
    if (typeof one === 'object') {
      if ('typed' in one) return bare(one.value);
      if ('enum' in one) return base === 'b' || base === 'l' ? truth(one.enum) : one.enum;
      if ('ref' in one) return handle(one.ref) as unknown as LineScalar; // a set of references keeps them as handles
      if ('bin' in one) return one.bin;
      return null;
    }
    if (base === 'b' || base === 'l') return one === 'T' || one === true ? true : one === 'F' || one === false ? false : undefined;
    // Numbers may come as text, such as `12.5`. The `trim` check keeps blank text out, because
    // `Number('')` is 0.
    if ((base === 'r' || base === 'n' || base === 'i') && typeof one === 'string' && one.trim() && Number.isFinite(Number(one))) return Number(one);
    return one;
  };
  return { type: KIND_OF_BASE[base] ?? STRING, name, value: bare(value) };
}

const isLine = (value: object): value is LineObject => 'expressID' in value;

function holdsLine(value: LineValue | ValueRecord['value']): boolean {
  if (typeof value !== 'object' || value === null) return false;
  // Looks through lists and typed values too. A handle holds just a number, so references to
  // existing lines don't count.
  return Array.isArray(value) ? value.some(holdsLine) : isLine(value) || holdsLine((value as ValueRecord).value);
}

class LineWriting {
  /**
   * Set by `write` only when the line holds others. The direct path never reaches `line`, which is
   * what reads these three.
   */
  private writing!: Map<LineObject, number>;
  private fresh!: LineObject[]; // those that got their id here
  /// Lines as they stood before this call, to go back to when a later one fails.
  private before!: Map<number, { written?: WrittenLine; gone: boolean }>;

  constructor(private readonly file: IfcFile) {}

  write(line: LineObject): number {
    const { keyword, entity } = this.entityOf(line);
    // most lines hold no others: one is written whole, or fails before anything is
    if (!entity.attrs.some((attr) => holdsLine(line[attr.name]))) {
      // All values are converted before the file is touched, and the id is assigned last, so an
      // error here needs no undoing.
      const params = entity.attrs.map((attr) => this.value(line[attr.name], attr.t));
      return (line.expressID = this.file.set(line.expressID > 0 ? line.expressID : this.file.maxId + 1, keyword, params));
    }
    this.writing = new Map();
    this.fresh = [];
    this.before = new Map();
    try {
      return this.line(line);
    } catch (error) {
      // Each id goes back to the state it had: an earlier edit is set again, a deleted line is
      // deleted again, and anything else loses the edit made here.
      for (const [id, { written, gone }] of this.before) {
        if (written) this.file.set(id, written.type, written.params);
        else if (gone) this.file.remove(id);
        else this.file.restore(id);
      }
      for (const made of this.fresh) made.expressID = -1;
      throw error;
    }
  }

  private entityOf(line: LineObject) {
    // A code without a name falls back to the class name, so an object of class `IfcWall` is still
    // written as `IFCWALL`.
    const keyword = nameOfCode(line.type) ?? line.constructor.name.toUpperCase();
    const entity = this.file.schema.entity(keyword);
    if (!entity) throw new Error(`Cannot write a line of unknown type ${keyword}`);
    return { keyword, entity };
  }

  private line(line: LineObject): number {
    const { file } = this;
    const under = this.writing.get(line);
    // A line that is met again, in a cycle or at a second place, is referred to by its id and not
    // written twice.
    if (under !== undefined) return under;
    const { keyword, entity } = this.entityOf(line);
    if (!(line.expressID > 0)) {
      line.expressID = file.maxId + 1;
      this.fresh.push(line);
    }
    const id = line.expressID;
    this.writing.set(line, id);
    // Two objects can carry the same id, so only the first state is kept; a later one would
    // already include this call's own changes.
    if (!this.before.has(id)) this.before.set(id, { written: file.edits.get(id), gone: file.gone.has(id) });
    // reserved first, so that new lines inside this one take the ids after it
    if (!file.has(id)) file.set(id, keyword, []);
    // This writes the nested lines through `value` before the line itself gets its attributes. A
    // new set at 30 with one new property thus refers to 31.
    const params = entity.attrs.map((attr) => this.value(line[attr.name], attr.t));
    return file.set(id, keyword, params);
  }

  private value(value: LineValue, code: AttrCode): StepValue {
    if (value === null || value === undefined) return null;
    if (typeof value === 'boolean' || typeof value === 'number') return value;
    if (typeof value === 'string') return textAt(value, code.base);
    if (Array.isArray(value)) return value.map((one) => this.value(one, code));
    if (isLine(value)) return { ref: this.line(value) };
    if (value.type === REF && typeof value.value === 'number') return { ref: value.value };
    if ((value as ValueRecord).derived) return DERIVED;
    const { name, value: inner } = value as ValueRecord;
    // one schema declares a texture's picture as a truth value
    if (name === 'IFCBINARY' && typeof inner === 'string' && code.base !== 'S') return { bin: inner };
    // Where the attribute has a type of its own, the name is left out of the file; only under base
    // `S` must the value say what it is, as in `IFCLABEL('x')`.
    if (code.base !== 'S' || !name) return this.bare(inner, code.base, value.type);
    const typed = codeOfType(this.file.schema, name);
    return { typed: name, value: this.bare(inner, parseAttrCode(typed).base, value.type) };
  }

  private bare(value: ValueRecord['value'], base: string, kind: number): StepValue {
    if (Array.isArray(value)) return value.map((one) => this.bare(one, base, kind));
    // a logical that is neither true nor false
    if (value === null || value === undefined) return base === 'l' || base === 'b' ? { enum: 'U' } : null;
    // Handles, lines and typed values inside a list take the general way again, so a typed set of
    // references keeps its references.
    if (typeof value === 'object') return this.value(value as LineValue, NOTHING);
    if (typeof value !== 'string') return value;
    // An enumeration item keeps its spelling as read; plain text meant for one goes through
    // `textAt`.
    return kind === ENUM && base !== 's' ? { enum: value } : textAt(value, base);
  }
}

function textAt(text: string, base: string): StepValue {
  // Accepts items with or without their dots and in any case: `.standard.` becomes `STANDARD`.
  if (base === 'e' || base === 'b' || base === 'l') return { enum: text.replace(/^\.|\.$/g, '').toUpperCase() };
  return base === 'x' ? { bin: text } : text;
}

function headerValue(value: StepValue): LineValue {
  if (value === null) return null;
  if (Array.isArray(value)) return value.map(headerValue);
  if (typeof value === 'string') return { type: STRING, value };
  if (typeof value === 'object' && 'enum' in value) return { type: ENUM, value: value.enum };
  return { type: REAL, value: value as number };
}

/// Relations by which things stand in others, with the attributes that name the whole and its parts.
const CONTAINING = [
  ['IFCRELAGGREGATES', 'RelatingObject', 'RelatedObjects'],
  ['IFCRELNESTS', 'RelatingObject', 'RelatedObjects'],
  ['IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure', 'RelatedElements'],
] as const;

/// The project with everything it is decomposed into and everything its spatial elements contain.
function* spatialStructure(file: IfcFile): Generator<void, SpatialNode | undefined> {
  // Only the first project becomes the root; without one there is no tree.
  const [project] = file.ofType('IFCPROJECT', true);
  if (project === undefined) return undefined;
  const relations = CONTAINING.map(([relation, whole, parts]) => ({ of: file.inverse(relation, whole), parts }));
  // Each thing appears once, under the whole that reaches it first, which also ends cycles among
  // the relations.
  const seen = new Set([project]);
  const node = (id: number): SpatialNode => ({ expressID: id, type: file.type(id) ?? '', children: [] });
  const root = node(project);
  const open = [root];
  while (open.length) {
    const at = open.pop()!;
    for (const { of, parts } of relations) {
      for (const relation of of.get(at.expressID) ?? []) {
        for (const member of file.refs(relation, parts)) {
          // Before the check, so that members that are skipped also give `runInSlices` a chance to
          // pause.
          yield;
          // A relation may still name a line that the file no longer has; it gets no node.
          if (seen.has(member) || !file.has(member)) continue;
          seen.add(member);
          const child = node(member);
          at.children.push(child);
          open.push(child);
        }
      }
    }
  }
  return root;
}
