/// Library items in the model. An item's geometry is written once, as the representation maps of a type;
/// each placement is an occurrence that shows them, with its own place, property sets and storey.

import { t } from '../../shell/texts/i18n';
import { refuse } from '../../base/refusal';
import { apply, invert, mul, type Matrix } from '../ifc/geometry/math';
import type { LineObject, LineValue } from '../ifc/types';
import { dropTrees } from './drop';
import type { Journal } from './journal';
import { highestNumber } from './highest';
import { classesFor, enumeration, isPredefinedType, KNOWN_OCC, type ItemClasses } from './item-classes';
import { boxMesh, connectedParts, frameRows, fromViewer, isClosed, libraryFrame, orientedBox, type LibraryFrame, type OrientedBox, type WallFace } from './item-frames';
import {
  arcSample, bodyBox, decodeElec, elecText, ellipseSample, itemAsVariant, itemHash, loopPoints, planBounds, plumbSize, polyPoints, variantOf,
  type Body, type LibraryItem, type Plan, type PlanEntity, type XY,
} from './library-item';
import { referencesOf } from './line-index';
import { LineWriter, type Row } from './line-writer';
import { ids, refOf, refsOf, val, type Plain } from './lines';

export const PSETS = {
  library: 'Orvane_LibraryItem',
  equipment: 'Orvane_Equipment',
  source: 'Orvane_SourceAttributes',
  placement: 'Orvane_Placement',
} as const;

/// Keeps the library frame of a door or window type.
export const FRAME_PSET = 'Orvane_LibraryFrame';

export interface ItemVariant {
  id: string;
  name?: string;
  values?: Record<string, unknown>;
}

export interface PlaceOptions {
  storey: number; // express id
  x: number; // model mm, in the model's own axes
  y: number;
  z?: number; // mm above the storey
  rot?: number; // degrees, counter-clockwise
  itemNumber?: string;
  quantity?: number;
  notes?: string;
}

/// Where an item came from, and how its type is made.
export interface ItemOptions {
  library?: string; // "bestwyn", a feed's address, "file", "orvane-generic"
  sha256?: string;
  sourceFile?: string;
  variant?: ItemVariant | null;
  stretch?: readonly string[]; // axes
  standInHeight?: number; // mm: a placeholder body for an item without one
  purchase?: unknown;
}

export interface Placed {
  id: number;
  typeId: number;
  typeCreated: boolean;
  cls: ItemClasses;
  journal: Journal;
}

export interface Swapped {
  id: number;
  typeId: number;
  journal: Journal;
  classChanged?: { from: string; to: string };
  purchase: 'none' | 'kept' | 'replaced';
}

export interface SetProperty {
  id: number;
  value: Plain;
}
export interface ObjectSet {
  id: number;
  rel: number; // the relation, or the type that lists the set
  props: Record<string, SetProperty>;
}

export interface Placement {
  id: number;
  guid: string;
  name: string;
  storey: number | null;
  x: number; // model mm, in the model's own axes
  y: number;
  z: number; // mm above the storey
  rot: number; // degrees
  itemNumber: string;
  quantity: number;
  notes: string;
  equipment: Record<string, Plain>; // lengths in file units
  // by which the item's type is found again
  uuid: string;
  version: number;
  variant: string;
  sha256: string;
}

export interface EquipmentRow {
  no: string;
  qty: number;
  category: string;
  mfr: string;
  model: string;
  elecText: string;
  plumbText: string;
  remark: string;
  elRemark: string;
  plRemark: string;
  sheets: string[]; // "storey:120"
  places: { id: number; sheets: string[] }[];
}

export interface StoreyInfo {
  id: number;
  name: string;
  elevation: number; // mm
}

/// The purchase data of placed items belongs to the purchase feature, which puts its reader here.
export const purchaseData: {
  /// The property set that an item's source attributes or the caller's own data give, or null.
  read: (item: LibraryItem, purchase: unknown) => { set: string; rows: Row[] } | null;
  set: string | null; // its name
} = { read: () => null, set: null };

const DEFINES = 'IFCRELDEFINESBYPROPERTIES';

export class IfcPlacer extends LineWriter {
  // Placing

  place(item: LibraryItem, options: PlaceOptions & ItemOptions): Placed {
    const { result, journal } = this.change(() => {
      const read = withVariant(item, options);
      const { id: typeId, created } = this.typeFor(read.item, read.options);
      const cls = classesFor(read.item, this.schema, this.file.schema);
      const id = this.occurrence(cls.occ, read.item, typeId, options);
      this.addItemPsets(id, read.item, read.options);
      return { id, typeId, typeCreated: created, cls };
    });
    return { ...result, journal };
  }

  /// Another occurrence with the type and the library data of a placed element.
  placeLike(sourceId: number, options: PlaceOptions): { id: number; typeId: number | null; journal: Journal } {
    const { result, journal } = this.change(() => {
      const source = this.api.GetLine(this.mid, sourceId);
      if (!source) refuse('place.err.gone');
      const typeId = this.typeOf(sourceId);
      const shape = typeId === null ? null : this.shapeFor(typeId);
      const entity = this.file.schema.entity(this.file.type(sourceId) ?? '');
      const own: Record<string, LineValue> = {
        ...source,
        GlobalId: this.guid(),
        OwnerHistory: this.ownerHistory(),
        Tag: null,
        ObjectPlacement: this.H(this.localPlacement(this.storeyLine(options.storey), options)),
        // an element without a type shares the source's shape
        Representation: shape === null ? source.Representation : this.H(shape),
      };
      const id = this.makeNamed(entity?.upper ?? '', own);
      if (typeId !== null) this.relateType(id, typeId);
      this.contain(id, options.storey);
      this.relate(id, this.placementPset(options));
      for (const [name, set] of Object.entries(this.psetsOf(sourceId))) {
        if (!this.isItemSet(name)) continue;
        this.relate(id, this.copySet(set.id));
      }
      return { id, typeId };
    });
    return { ...result, journal };
  }

  /// Gives a placed element another item. Its place, number, notes and GlobalId stay.
  swap(id: number, item: LibraryItem, options: ItemOptions & { oldName?: string } = {}): Swapped {
    const { result, journal } = this.change(() => {
      const read = withVariant(item, options);
      const { id: typeId } = this.typeFor(read.item, read.options);
      const cls = classesFor(read.item, this.schema, this.file.schema);
      const line = this.touch(id);
      const from = this.file.type(id) ?? '';
      const oldShape = refOf(line.Representation);
      const shape = this.shapeFor(typeId);
      // its own name stays when the person gave it one
      const oldName = val(line.Name);
      const renamed = oldName !== null && oldName !== (options.oldName ?? val(line.ObjectType));
      const changes: Record<string, LineValue> = {
        Name: renamed ? line.Name : this.L(read.item.name),
        Description: this.X(read.item.description || null),
        ObjectType: this.L(read.item.name),
        Representation: shape === null ? null : this.H(shape),
      };
      if (from === cls.occ) {
        this.write(Object.assign(line, changes));
      } else {
        const { GlobalId, OwnerHistory, ObjectPlacement, Tag } = line;
        this.writeAs(id, cls.occ, { GlobalId, OwnerHistory, ObjectPlacement, Tag, ...changes }, this.occExtra(cls.occ, read.item));
      }
      if (oldShape !== null) dropTrees(this, [oldShape]);

      this.unrelateType(id);
      this.relateType(id, typeId);
      const old = this.psetsOf(id);
      const given = purchaseData.read(read.item, read.options.purchase);
      const had = purchaseData.set !== null && purchaseData.set in old;
      for (const [name, set] of Object.entries(old)) {
        if (this.isItemSet(name) && (name !== purchaseData.set || given)) this.unrelate(id, set);
      }
      this.addItemPsets(id, read.item, read.options);
      const purchase: Swapped['purchase'] = !had ? 'none' : given ? 'replaced' : 'kept';
      const names = [from, cls.occ].map((type) => this.file.schema.entity(type)?.name ?? type);
      return { id, typeId, purchase, ...(from === cls.occ ? {} : { classChanged: { from: names[0], to: names[1] } }) };
    });
    return { ...result, journal };
  }

  private occurrence(occ: string, item: LibraryItem, typeId: number, options: PlaceOptions): number {
    const placement = this.localPlacement(this.storeyLine(options.storey), options);
    const shape = this.shapeFor(typeId);
    const id = this.make(
      occ,
      this.guid(),
      this.ownerHistory(),
      this.L(item.name),
      this.X(item.description || null),
      this.L(item.name),
      this.H(placement),
      shape === null ? null : this.H(shape),
      null,
      ...this.occExtra(occ, item),
    );
    this.relateType(id, typeId);
    this.contain(id, options.storey);
    this.relate(id, this.placementPset(options));
    return id;
  }

  /// Writes an element as another class under its own id. `extra` holds the attributes after Tag.
  writeAs(id: number, className: string, named: Record<string, LineValue>, extra: LineValue[] = []): void {
    const schema = this.file.schema.entity(className);
    if (!schema) refuse('place.err.write', { what: className });
    const values = schema.attrs.map(({ name }, i) => named[name] ?? extra[i - 8] ?? null);
    const line = this.api.CreateIfcEntity(this.mid, this.api.GetTypeCodeFromName(className), ...values);
    line.expressID = id;
    this.write(line);
  }

  // Types and shapes

  /// The type of an item, made once for each item, version and variant.
  typeFor(item: LibraryItem, options: ItemOptions = {}): { id: number; created: boolean } {
    const key = libraryKey(item, options);
    const cls = classesFor(item, this.schema, this.file.schema);
    // the key stands in the type's tag, which IFC means for article numbers
    const [known] = this.index.withText(cls.type, 'Tag', key);
    if (known !== undefined) return { id: known, created: false };

    const maps: number[] = [];
    const body = item.body ?? (options.standInHeight ? standIn(item, options.standInHeight) : null);
    const { body: bodyContext, foot } = this.contexts();
    if (body) {
      const { type, items } = this.bodyItems(body);
      maps.push(this.map(bodyContext, 'Body', type, items));
    }
    const lines = this.footprintItems(item.plan);
    if (lines.length) maps.push(this.map(foot, 'FootPrint', 'GeometricCurveSet', lines));

    const sets: number[] = [];
    const frame = /^IFC(DOOR|WINDOW)(TYPE|STYLE)$/.test(cls.type) ? libraryFrame(body) : null;
    if (frame) {
      sets.push(this.pset(PSETS.library, this.libraryProps(item, options)));
      sets.push(this.pset(FRAME_PSET, frameRows(frame, options.stretch)));
    }
    const id = this.makeNamed(cls.type, {
      ...this.typeDefaults(cls.type, item),
      GlobalId: this.guid(),
      OwnerHistory: this.ownerHistory(),
      Name: this.L(item.name),
      Description: this.X(item.description || null),
      HasPropertySets: sets.length ? sets.map((set) => this.H(set)) : null,
      RepresentationMaps: maps.length ? maps.map((map) => this.H(map)) : null,
      Tag: this.L(key),
    });
    return { id, created: true };
  }

  /// The values that a type class asks for beyond what every type has.
  typeDefaults(typeClass: string, item: Pick<LibraryItem, 'ifc'>): Record<string, LineValue> {
    const { schema } = this.file;
    const found: Record<string, LineValue> = {};
    for (const attr of schema.entity(typeClass)?.attrs ?? []) {
      if (attr.t.base === 'e' && (isPredefinedType(attr) || !attr.t.opt)) {
        const items = enumeration(schema, attr.t.tname);
        const wanted = isPredefinedType(attr) ? (item.ifc?.predefined ?? '') : '';
        const word = [wanted, 'NOTDEFINED'].find((each) => items.includes(each));
        if (word) found[attr.name] = this.E(word);
      } else if (attr.t.base === 'b' && !attr.t.opt) {
        found[attr.name] = false;
      }
    }
    return found;
  }

  private map(context: number, identifier: string, type: string, items: number[]): number {
    return this.mapOf(this.make('IFCSHAPEREPRESENTATION', this.H(context), this.L(identifier), this.L(type), items.map((id) => this.H(id))));
  }

  /// A representation as a map, which any number of elements can show.
  mapOf(representation: number): number {
    const axis = this.make('IFCAXIS2PLACEMENT3D', this.H(this.point3(0, 0, 0)), null, null);
    return this.make('IFCREPRESENTATIONMAP', this.H(axis), this.H(representation));
  }

  /// A shape that shows the maps of a type, or null for a type without any.
  shapeFor(typeId: number): number | null {
    const maps = this.read.refs(this.read.a(typeId, 'RepresentationMaps'));
    if (!maps.length) return null;
    const shown = maps.map((map) => {
      const mapped = this.read.r(map, 'MappedRepresentation');
      const context = this.read.r(mapped, 'ContextOfItems');
      const item = this.make('IFCMAPPEDITEM', this.H(map), this.H(this.operator()));
      const identifier = this.read.str(this.read.a(mapped, 'RepresentationIdentifier'));
      return this.make(
        'IFCSHAPEREPRESENTATION',
        context === undefined ? null : this.H(context),
        this.L(identifier),
        this.L('MappedRepresentation'),
        [this.H(item)],
      );
    });
    return this.make('IFCPRODUCTDEFINITIONSHAPE', null, null, shown.map((id) => this.H(id)));
  }

  /// A body as representation items, with the representation type they make.
  bodyItems(body: Body): { type: string; items: number[] } {
    if (body.type === 'box') {
      const { x, y, z = 0, w, d, h } = body;
      const corners: XY[] = [[x, y], [x + w, y], [x + w, y + d], [x, y + d], [x, y]];
      const outline = this.make('IFCPOLYLINE', corners.map(([px, py]) => this.H(this.point2(this.u(px), this.u(py)))));
      const profile = this.make('IFCARBITRARYCLOSEDPROFILEDEF', this.E('AREA'), null, this.H(outline));
      const at = this.make('IFCAXIS2PLACEMENT3D', this.H(this.point3(0, 0, this.u(z))), null, null);
      const up = this.dir(0, 0, 1);
      return { type: 'SweptSolid', items: [this.make('IFCEXTRUDEDAREASOLID', this.H(profile), this.H(at), this.H(up), this.round(this.u(h)))] };
    }
    const points = Array.from({ length: body.positions.length / 3 }, (_, i) =>
      body.positions.slice(3 * i, 3 * i + 3).map((value) => this.round(this.u(value))),
    );
    const triangles = Array.from({ length: body.indices.length / 3 }, (_, i) => body.indices.slice(3 * i, 3 * i + 3));
    const closed = isClosed(body.indices);
    if (this.v4) {
      const Coordinates = this.H(this.make('IFCCARTESIANPOINTLIST3D', points));
      const CoordIndex = triangles.map((corners) => corners.map((corner) => corner + 1));
      return { type: 'Tessellation', items: [this.makeNamed('IFCTRIANGULATEDFACESET', { Coordinates, Closed: closed, CoordIndex })] };
    }
    const corners = points.map((point) => this.make('IFCCARTESIANPOINT', point));
    const faces = triangles.map((triangle) => {
      const loop = this.make('IFCPOLYLOOP', triangle.map((corner) => this.H(corners[corner])));
      return this.H(this.make('IFCFACE', [this.H(this.make('IFCFACEOUTERBOUND', this.H(loop), true))]));
    });
    // a closed shell is connected: the seat and the legs of a chair are shells of their own
    if (closed) return { type: 'Brep', items: connectedParts(triangles).map((part) => this.make('IFCFACETEDBREP', this.H(this.make('IFCCLOSEDSHELL', part.map((at) => faces[at]))))) };
    return { type: 'SurfaceModel', items: [this.make('IFCSHELLBASEDSURFACEMODEL', [this.H(this.make('IFCOPENSHELL', faces))])] };
  }

  /// The plan symbol as one curve set, or an empty list when it has no lines.
  footprintItems(plan: Plan | readonly PlanEntity[] | null | undefined): number[] {
    const entities = !plan ? [] : 'entities' in plan ? plan.entities : plan;
    const lines = entities.flatMap(outlines).filter((points) => points.length > 1);
    if (!lines.length) return [];
    const curves = lines.map((points) => {
      return this.H(this.make('IFCPOLYLINE', points.map(([x, y]) => this.H(this.point2(this.u(x), this.u(y))))));
    });
    return [this.make('IFCGEOMETRICCURVESET', curves)];
  }

  /// The contexts that shapes are written in. `sub` finds or makes one by its name.
  contexts(): { model: number; body: number; foot: number; clear: null; sub: (name: string, view: string) => number } {
    const text = (id: number, name: string) => this.read.str(this.read.a(id, name))?.toLowerCase();
    const all = this.index.ofType('IFCGEOMETRICREPRESENTATIONCONTEXT');
    const model = all.find((id) => text(id, 'ContextType') === 'model') ?? all[0];
    if (model === undefined) refuse('place.err.no_context');
    const subContext = 'IFCGEOMETRICREPRESENTATIONSUBCONTEXT';
    const sub = (name: string, view: string): number => {
      const found = this.index.ofType(subContext).find((id) => text(id, 'ContextIdentifier') === name.toLowerCase());
      if (found !== undefined) return found;
      const { derived } = this;
      return this.make(subContext, this.L(name), this.L('Model'), derived, derived, derived, derived, this.H(model), null, this.E(view), null);
    };
    return {
      model,
      clear: null,
      sub,
      get body() {
        return sub('Body', 'MODEL_VIEW');
      },
      get foot() {
        return sub('FootPrint', 'MODEL_VIEW');
      },
    };
  }

  /// The attributes of an occurrence after its Tag.
  occExtra(occ: string, item: Pick<LibraryItem, 'ifc'> & { params?: LibraryItem['params'] }): LineValue[] {
    if (!KNOWN_OCC.has(occ)) return this.schemaExtra(occ, 8, item.ifc?.predefined);
    if (occ === 'IFCDOOR' || occ === 'IFCWINDOW') {
      const size = (value: unknown) => (Number(value) > 0 ? this.T('IFCPOSITIVELENGTHMEASURE', this.round(this.u(Number(value)))) : null);
      const sizes = [size(item.params?.height), size(item.params?.width)];
      return this.v4 ? [...sizes, this.E(occ.slice(3)), this.E('NOTDEFINED'), null] : sizes;
    }
    if (this.v4) return occ === 'IFCFURNISHINGELEMENT' || occ === 'IFCFLOWTERMINAL' ? [] : [this.E('NOTDEFINED')];
    return occ === 'IFCBUILDINGELEMENTPROXY' ? [null] : [];
  }

  /// The attributes of a class after its first ones: the predefined type where the schema has it, else nothing.
  schemaExtra(entity: string, skip: number, predefined?: string): LineValue[] {
    const { schema } = this.file;
    return (schema.entity(entity)?.attrs ?? []).slice(skip).map((attr) => {
      if (!isPredefinedType(attr)) return null;
      const items = enumeration(schema, attr.t.tname);
      const word = [predefined ?? '', 'NOTDEFINED'].find((each) => items.includes(each));
      return word ? this.E(word) : null;
    });
  }

  // Placements

  storeyLine(id: number): LineObject {
    return this.api.GetLine(this.mid, id) ?? refuse('place.err.nolevel');
  }

  /// A placement relative to a storey from a place in the model's own axes.
  localPlacement(storey: LineObject, { x, y, z = 0, rot = 0 }: Pick<PlaceOptions, 'x' | 'y' | 'z' | 'rot'>): number {
    const parent = refOf(storey.ObjectPlacement);
    const world = this.read.placement(parent ?? undefined);
    const inverse = invert(world) ?? world;
    const [px, py] = apply(inverse, this.u(x), this.u(y), world[14]);
    const turn = (rot * Math.PI) / 180;
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
    const location = this.point3(px, py, z ? this.u(z) : 0);
    const x1 = this.dir(inverse[0] * cos + inverse[4] * sin, inverse[1] * cos + inverse[5] * sin, 0);
    const axis = this.make('IFCAXIS2PLACEMENT3D', this.H(location), this.H(this.dir(0, 0, 1)), this.H(x1));
    return this.make('IFCLOCALPLACEMENT', parent === null ? null : this.H(parent), this.H(axis));
  }

  // Relations

  /// The type of an element, or null.
  typeOf(id: number): number | null {
    for (const relation of this.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) {
      const type = this.read.r(relation, 'RelatingType');
      if (type !== undefined) return type;
    }
    return null;
  }

  relateType(id: number, typeId: number): number {
    return this.joinRelation('IFCRELDEFINESBYTYPE', 'RelatedObjects', id, 'RelatingType', typeId);
  }

  /// Puts an element into a storey, or another part of the spatial structure. Each element is contained once.
  contain(id: number, storeyId: number): number {
    return this.joinRelation('IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatedElements', id, 'RelatingStructure', storeyId);
  }

  /// The same for many new elements, in one change of the storey's list.
  containAll(ids: readonly number[], storeyId: number): void {
    const [first, ...others] = ids;
    if (first !== undefined) this.append(this.contain(first, storeyId), 'RelatedElements', ...others);
  }

  /// The relations of a class that name a line in one attribute, in rising order.
  relationsOf(id: number, className: string, attribute: string): number[] {
    const at = this.file.schema.entity(className)?.index[attribute] ?? -1;
    return this.index.usersOf(id, className).filter((user) => {
      const values = this.file.readable(user) ?? [];
      const value = values[at];
      if (!Array.isArray(value)) return this.read.ref(value) === id;
      // lists may be long: what a relation names in no other attribute stands in its list
      return !referencesOf(values.filter((_, i) => i !== at)).includes(id) || value.some((member) => this.read.ref(member) === id);
    });
  }

  /// Adds an element to the first relation of a class that stands for the other side, or makes one.
  joinRelation(className: string, many: string, id: number, one: string, other: number): number {
    const [first] = this.relationsOf(other, className, one);
    if (first !== undefined) {
      if (!this.relationsOf(id, className, many).includes(first)) this.append(first, many, id);
      return first;
    }
    return this.makeNamed(className, {
      GlobalId: this.guid(),
      OwnerHistory: this.ownerHistory(),
      [many]: [this.H(id)],
      [one]: this.H(other),
    });
  }

  private unrelateType(id: number): void {
    for (const relation of this.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects')) this.takeFrom(relation, 'RelatedObjects', id);
  }

  /// Takes objects out of a relation's list; a relation that relates nothing more goes.
  takeFrom(relation: number, attribute: string, ...ids: number[]): void {
    if (!this.strike(relation, attribute, ...ids)) this.remove(relation);
  }

  /// Takes a property set out of the list that a type keeps.
  private unlist(typeId: number, set: number): void {
    const type = this.touch(typeId);
    const left = refsOf(type.HasPropertySets).filter((each) => each !== set);
    type.HasPropertySets = left.length ? left.map((each) => this.H(each)) : null;
    this.write(type);
  }

  /// Takes a set off one object. The set itself goes when nothing else has it.
  protected unrelate(id: number, set: { id: number; rel: number }): void {
    if (set.rel === id) this.unlist(id, set.id);
    else this.takeFrom(set.rel, 'RelatedObjects', id);
    dropTrees(this, [set.id]);
  }

  // Property sets

  /// The property definitions of an object, each with the relation that gives it, or the type that lists it.
  defs(id: number): { def: number; rel: number }[] {
    const listed = this.read.refs(this.read.a(id, 'HasPropertySets')).map((def) => ({ def, rel: id }));
    const related = this.relationsOf(id, DEFINES, 'RelatedObjects').flatMap((rel) => {
      const value = this.read.a(rel, 'RelatingPropertyDefinition');
      // from IFC4 on, one relation may relate several sets
      const sets = this.read.ref(value) ?? (typeof value === 'object' && value !== null && 'typed' in value ? this.read.refs(value.value) : []);
      return [sets].flat().map((def) => ({ def, rel }));
    });
    return [...listed, ...related];
  }

  psetName(id: number): string {
    return this.read.str(this.read.a(id, 'Name')) ?? '';
  }

  /// The single values of a property set, by name.
  propsOf(setId: number): Record<string, SetProperty> {
    const found: [string, SetProperty][] = [];
    for (const id of this.read.refs(this.read.a(setId, 'HasProperties'))) {
      const line = this.api.GetLine(this.mid, id);
      if (line) found.push([String(val(line.Name) ?? ''), { id, value: val(line.NominalValue) }]);
    }
    return Object.fromEntries(found);
  }

  /// The property sets on an object by name; of two with one name, the later.
  psetsOf(id: number): Record<string, ObjectSet> {
    return Object.fromEntries(this.defs(id).map(({ def, rel }) => [this.psetName(def), { id: def, rel, props: this.propsOf(def) }]));
  }

  typePsets(typeId: number): Record<string, ObjectSet> {
    return this.psetsOf(typeId);
  }

  /// A new property set of single values, related to nothing yet.
  pset(name: string, rows: readonly Row[]): number {
    return this.make('IFCPROPERTYSET', this.guid(), this.ownerHistory(), this.L(name), null, this.propLines(rows));
  }

  propLines(rows: readonly Row[]): LineValue[] {
    return rows
      .filter(([, , value]) => value !== null && value !== undefined)
      .map(([name, type, value]) => {
        const Name: LineValue = { type: 1, name: 'IFCIDENTIFIER', value: name };
        return this.H(this.make('IFCPROPERTYSINGLEVALUE', Name, null, this.T(type, value), null));
      });
  }

  /// Relates a property definition to an object and gives the relation. A type lists its sets itself.
  relate(id: number, definition: number): number {
    if (this.file.schema.isA(this.file.type(id) ?? '', 'IFCTYPEOBJECT')) {
      this.append(id, 'HasPropertySets', definition);
      return id;
    }
    return this.make(DEFINES, this.guid(), this.ownerHistory(), null, null, [this.H(id)], this.H(definition));
  }

  /// A copy of a property or quantity set with lines of its own, each of its class and with all attributes.
  copySet(setId: number): number {
    const line = this.api.GetLine(this.mid, setId);
    if (!line) throw new Error(`There is no line #${setId} to copy.`);
    const list = 'Quantities' in line ? 'Quantities' : 'HasProperties';
    const copies = refsOf(line[list]).map((id) => this.H(this.copyLine(id)));
    return this.copyLine(setId, { GlobalId: this.guid(), [list]: copies });
  }

  copyLine(id: number, changes: Record<string, LineValue> = {}): number {
    const line = this.api.GetLine(this.mid, id);
    if (!line) throw new Error(`There is no line #${id} to copy.`);
    return this.makeNamed(this.file.type(id) ?? '', { ...line, ...changes });
  }

  addItemPsets(id: number, item: LibraryItem, options: ItemOptions = {}): void {
    this.relate(id, this.pset(PSETS.library, this.libraryProps(item, options)));
    this.relate(id, this.pset(PSETS.equipment, this.equipmentProps(item)));
    const source = Object.entries(item.source_attrs ?? {});
    if (source.length) this.relate(id, this.pset(PSETS.source, source.map(([key, text]): Row => [key, 'IFCTEXT', String(text)])));
    const purchase = purchaseData.read(item, options.purchase);
    if (purchase) this.relate(id, this.pset(purchase.set, purchase.rows));
  }

  private isItemSet(name: string): boolean {
    return name === PSETS.library || name === PSETS.equipment || name === PSETS.source || name === purchaseData.set;
  }

  equipmentProps(item: LibraryItem): Row[] {
    const { params } = item;
    const codes = (kind: string, record: Record<string, unknown> | undefined) =>
      Object.entries(record ?? {})
        .filter(([, value]) => value !== '' && value !== null && value !== undefined)
        .map(([key, value]): Row => [kind + key.charAt(0).toUpperCase() + key.slice(1), 'IFCLABEL', String(value)]);
    const size = (name: string, value: unknown): Row[] =>
      Number(value) > 0 ? [[name, 'IFCPOSITIVELENGTHMEASURE', this.round(this.u(Number(value)))]] : [];
    return [
      ['Name', 'IFCLABEL', item.name],
      ['Maker', 'IFCLABEL', item.maker ?? ''],
      ['Model', 'IFCLABEL', item.model ?? ''],
      ['Category', 'IFCLABEL', item.category ?? ''],
      ...size('Width', params.width),
      ...size('Depth', params.depth),
      ...size('Height', params.height),
      ...(Number(params.weight_kg) > 0 ? [['WeightKg', 'IFCMASSMEASURE', Number(params.weight_kg)] as const] : []),
      ...codes('Elec', params.elec),
      ...codes('Plumb', params.plumb),
      ...(params.remarks ? [['Remarks', 'IFCTEXT', String(params.remarks)] as const] : []),
    ];
  }

  /// Who the item is and where it came from.
  libraryProps(item: LibraryItem, options: ItemOptions = {}): Row[] {
    const license = item.license ?? {};
    const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');
    const rows: [string, string, unknown][] = [
      ['ItemUuid', 'IFCIDENTIFIER', item.uuid ?? ''],
      ['ItemVersion', 'IFCINTEGER', Math.trunc(Number(item.version ?? 0)) || 0],
      ['ItemSha256', 'IFCIDENTIFIER', digestOf(item, options)],
      ['License', 'IFCLABEL', text(license.name ?? license.id)],
      ['Attribution', 'IFCTEXT', text(license.attribution)],
      ['Library', 'IFCLABEL', options.library ?? ''],
      ['SourceFile', 'IFCLABEL', options.sourceFile ?? null],
      ['Variant', 'IFCIDENTIFIER', options.variant?.id ?? null],
      ['VariantName', 'IFCLABEL', options.variant?.name ?? null],
      ['VariantValues', 'IFCTEXT', options.variant?.values ? JSON.stringify(options.variant.values) : null],
      ['Connectors', 'IFCTEXT', item.ports?.length ? JSON.stringify(item.ports) : null],
    ];
    return rows.filter((row): row is [string, string, string | number] => row[2] !== null);
  }

  placementPset({ itemNumber = '', quantity = 1, notes = '' }: Pick<PlaceOptions, 'itemNumber' | 'quantity' | 'notes'>): number {
    return this.pset(PSETS.placement, [
      ['ItemNumber', 'IFCLABEL', String(itemNumber)],
      ['Quantity', 'IFCCOUNTMEASURE', quantity],
      ['Notes', 'IFCTEXT', notes],
    ]);
  }

  // Reading

  info(): { schema: string; unitMm: number; storeys: StoreyInfo[] } {
    const text = (id: number, name: string) => this.read.str(this.read.a(id, name)) || null;
    const storeys = this.index.ofType('IFCBUILDINGSTOREY').map((id) => {
      const placement = this.read.r(id, 'ObjectPlacement');
      const height = placement === undefined ? this.read.n(id, 'Elevation', 0) : this.read.placement(placement)[14];
      const name = text(id, 'Name') ?? text(id, 'LongName') ?? t('place.storey.unnamed', { id });
      return { id, name, elevation: height * this.unitMm };
    });
    return { schema: this.schema, unitMm: this.unitMm, storeys: storeys.sort((a, b) => a.elevation - b.elevation) };
  }

  libraryCredits(): { uuid: string; version: number; license: string; attribution: string }[] {
    return this.index
      .withText('IFCPROPERTYSET', 'Name', PSETS.library)
      .map((id) => {
        const { ItemUuid, ItemVersion, License, Attribution } = this.propsOf(id);
        return {
          uuid: String(ItemUuid?.value ?? ''),
          version: Number(ItemVersion?.value ?? 0) || 0,
          license: String(License?.value ?? ''),
          attribution: String(Attribution?.value ?? ''),
        };
      });
  }

  /// The placed library items.
  placements(): Placement[] {
    const found: Placement[] = [];
    for (const id of this.placedIds()) {
      const sets = this.psetsOf(id);
      const values = (name: string) => sets[name]?.props ?? {};
      const { ItemNumber, Quantity, Notes } = values(PSETS.placement);
      const library = values(PSETS.library);
      const storey = this.containerOf(id);
      const world = this.read.placement(this.read.r(id, 'ObjectPlacement'));
      const base = storey === null ? 0 : this.read.placement(this.read.r(storey, 'ObjectPlacement'))[14];
      found.push({
        id,
        guid: this.read.str(this.read.a(id, 'GlobalId')) ?? '',
        name: this.read.str(this.read.a(id, 'Name')) ?? '',
        storey,
        x: this.round(world[12] * this.unitMm, 3),
        y: this.round(world[13] * this.unitMm, 3),
        z: this.round((world[14] - base) * this.unitMm, 3),
        rot: this.round(turnOf(world), 6),
        itemNumber: String(ItemNumber?.value ?? ''),
        quantity: Number(Quantity?.value ?? 1),
        notes: String(Notes?.value ?? ''),
        equipment: Object.fromEntries(Object.entries(values(PSETS.equipment)).map(([name, { value }]) => [name, value])),
        uuid: String(library.ItemUuid?.value ?? ''),
        version: Number(library.ItemVersion?.value ?? 0) || 0,
        variant: String(library.Variant?.value ?? ''),
        sha256: String(library.ItemSha256?.value ?? ''),
      });
    }
    return found;
  }

  private placedIds(): number[] {
    const placed = new Set<number>();
    for (const set of this.index.withText('IFCPROPERTYSET', 'Name', PSETS.placement)) {
      for (const relation of this.relationsOf(set, DEFINES, 'RelatingPropertyDefinition')) {
        for (const id of this.read.refs(this.read.a(relation, 'RelatedObjects'))) placed.add(id);
      }
    }
    return [...placed].sort((a, b) => a - b);
  }

  /// The part of the spatial structure that an element stands in.
  containerOf(id: number): number | null {
    const [relation] = this.relationsOf(id, 'IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatedElements');
    return relation === undefined ? null : (this.read.r(relation, 'RelatingStructure') ?? null);
  }

  /// One above the highest whole number in use.
  nextItemNumber(): string {
    return String(highestNumber(this, PSETS.placement, 'ItemNumber') + 1);
  }

  /// The placed items as an equipment list whose sheets are the storeys, or null when there are none.
  schedule(): { rows: EquipmentRow[]; tags: number } | null {
    const rows = new Map<string, EquipmentRow>();
    const placements = this.placements();
    for (const { id, storey, itemNumber, quantity, equipment } of placements) {
      const text = (name: string) => String(equipment[name] ?? '');
      const key = JSON.stringify([itemNumber, text('Category'), text('Maker'), text('Model'), text('Name')]);
      let row = rows.get(key);
      if (!row) {
        const codes = Object.keys(equipment).filter((name) => /^(Elec|Plumb)[A-Z]/.test(name));
        const coded = (kind: string, read: (code: string) => string) =>
          codes.filter((name) => name.startsWith(kind) && !name.endsWith('Remarks')).map((name) => read(text(name))).filter((part) => part).join('; ');
        row = {
          no: itemNumber,
          qty: 0,
          category: text('Category'),
          mfr: text('Maker'),
          model: text('Model'),
          elecText: coded('Elec', (code) => (code.includes('~') ? decodeElec(code).map(elecText).join('; ') : code)),
          plumbText: coded('Plumb', (code) => (code.includes('~') ? plumbSize(code) : code)),
          remark: text('Remarks'),
          elRemark: text('ElecRemarks'),
          plRemark: text('PlumbRemarks'),
          sheets: [],
          places: [],
        };
        rows.set(key, row);
      }
      row.qty += quantity;
      const sheet = `storey:${storey ?? ''}`;
      if (!row.sheets.includes(sheet)) row.sheets.push(sheet);
      row.places.push({ id, sheets: [sheet] });
    }
    const inOrder = [...rows.values()].sort((a, b) => a.no.localeCompare(b.no, undefined, { numeric: true }));
    return inOrder.length ? { rows: inOrder, tags: placements.length } : null;
  }

  /// The upright faces of the walls of a storey, or of all of them, from at least half a metre on.
  wallFaces(storey: number | null): WallFace[] {
    const walls = ids(this.api, this.mid, 'IFCWALL', true).filter((id) => storey === null || this.containerOf(id) === storey);
    return walls.flatMap((id) => uprightFaces(this.trianglesOf(id)));
  }

  /// The angle at which most of the walls stand, in degrees from 0 to under 90.
  planRotation(storey: number | null): number {
    const lengths = new Map<number, number>();
    for (const { a, b } of this.wallFaces(storey)) {
      const angle = (Math.atan2(b[1] - a[1], b[0] - a[0]) * 180) / Math.PI;
      const bin = Math.round((((angle % 90) + 90) % 90) * 10) % 900; // tenths of a degree
      lengths.set(bin, (lengths.get(bin) ?? 0) + Math.hypot(b[0] - a[0], b[1] - a[1]));
    }
    let [best, longest] = [0, 0]; // of equal ones the first
    for (const [bin, length] of lengths) if (length > longest) [best, longest] = [bin, length];
    return best / 10;
  }

  /// The box around copied elements, turned like the first, its heights counted from `zBase` (mm).
  elementsFrame(snapshot: { ids: readonly number[] }, { zBase = 0 } = {}): OrientedBox | null {
    const [first] = snapshot.ids;
    if (first === undefined) return null;
    const points: number[] = [];
    for (const id of snapshot.ids) for (const value of this.trianglesOf(id)) points.push(value);
    const rot = turnOf(this.read.placement(this.read.r(first, 'ObjectPlacement')));
    const frame = orientedBox(points, rot);
    return frame && { ...frame, box: { ...frame.box, z0: frame.box.z0 - zBase, z1: frame.box.z1 - zBase } };
  }

  /// The corners of an element's triangles in model millimetres, nine numbers to a triangle.
  trianglesOf(id: number): number[] {
    const C: Matrix = this.api.GetCoordinationMatrix(this.mid);
    const { geometries } = this.api.GetFlatMesh(this.mid, id);
    const found: number[] = [];
    for (let i = 0; i < geometries.size(); i++) {
      const { geometryExpressID, flatTransformation } = geometries.get(i);
      const mesh = this.api.GetGeometry(this.mid, geometryExpressID);
      const vertices = mesh.GetVertexData();
      for (const corner of mesh.GetIndexData()) {
        const at = corner * 6;
        found.push(...fromViewer(C, apply(flatTransformation, vertices[at], vertices[at + 1], vertices[at + 2])));
      }
    }
    return found;
  }
}

/// The item read as the chosen variant, with the options to match.
export function withVariant<O extends ItemOptions>(item: LibraryItem, options: O): { item: LibraryItem; options: O } {
  const row = item.variants ? variantOf(item, options.variant?.id) : null;
  if (!row) return { item, options };
  const variant = { id: row.id, name: row.name, values: row.values ?? {} };
  return { item: itemAsVariant(item, row.id, { named: true }), options: { ...options, variant } };
}

/// The library frame of a door or window type, or null when it is no library type.
export function typeFrame(placer: IfcPlacer, typeId: number): (LibraryFrame & { stretch: string[] }) | null {
  const props = placer.typePsets(typeId)[FRAME_PSET]?.props;
  if (!props) return null;
  const number = (name: string) => Number(props[name]?.value ?? NaN);
  const frame = {
    turn: number('Turn') === 90 ? 90 : 0,
    dx: number('Dx'),
    dy: number('Dy'),
    dz: number('Dz'),
    width: number('Width'),
    depth: number('Depth'),
    height: number('Height'),
    stretch: String(props.Stretch?.value ?? '').split(',').filter((axis) => ['x', 'y', 'z'].includes(axis)),
  };
  const { dx, dy, dz, width, height } = frame;
  return [dx, dy, dz, width, height].every(Number.isFinite) && width > 0 && height > 0 ? frame : null;
}

function digestOf(item: LibraryItem, options: ItemOptions): string {
  return options.sha256 ?? item.provenance?.sha256 ?? itemHash(item);
}

/// What an item's type is found by.
function libraryKey(item: LibraryItem, options: ItemOptions): string {
  const variant = options.variant ? `#${options.variant.id}` : '';
  return (item.uuid ? `${item.uuid}@${item.version ?? 0}` : `sha:${digestOf(item, options)}`) + variant;
}

/// A box over the item's plan for an item without a body.
function standIn(item: LibraryItem, h: number): Body {
  const box = bodyBox(item.body);
  if (box) return boxMesh(box);
  const bounds = planBounds(item.plan) ?? { minX: -300, minY: -300, maxX: 300, maxY: 0 };
  const { minX: x, minY: y } = bounds;
  return { type: 'box', x, y, z: 0, w: Math.max(bounds.maxX - x, 1), d: Math.max(bounds.maxY - y, 1), h };
}

/// The lines that a plan entity draws.
function outlines(entity: PlanEntity): XY[][] {
  const ring = (points: XY[]): XY[] => (points.length > 1 ? [...points, points[0]] : points);
  switch (entity.type) {
    case 'line':
      return [[[entity.x1, entity.y1], [entity.x2, entity.y2]]];
    case 'circle':
      return [arcSample(entity.x, entity.y, entity.r, 0, 360)];
    case 'arc':
      return [arcSample(entity.x, entity.y, entity.r, entity.a0, entity.a1)];
    case 'poly':
      return [entity.closed ? ring(polyPoints(entity.pts, true)) : polyPoints(entity.pts)];
    case 'ellipse':
      return [ellipseSample(entity)];
    case 'hatch':
      return entity.loops.map((loop) => ring(loopPoints(loop)));
    default:
      return [];
  }
}

/// How far a placement is turned about the vertical, in degrees.
export function turnOf(matrix: Matrix): number {
  return (Math.atan2(matrix[1], matrix[0]) * 180) / Math.PI;
}

const FACE_LENGTH = 500; // mm: shorter faces are ends of walls and sides of openings

/// The upright planes of some triangles, each as the longest line it draws in plan.
function uprightFaces(triangles: readonly number[]): WallFace[] {
  const planes = new Map<string, { n: XY; low: number; high: number; at: number }>();
  for (let i = 0; i + 8 < triangles.length; i += 9) {
    const [ax, ay, az, bx, by, bz, cx, cy, cz] = triangles.slice(i, i + 9);
    const nx = (by - ay) * (cz - az) - (bz - az) * (cy - ay);
    const ny = (bz - az) * (cx - ax) - (bx - ax) * (cz - az);
    const nz = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
    const flat = Math.hypot(nx, ny);
    if (flat < 1e-6 || Math.abs(nz) > flat * 1e-3) continue;
    const n: XY = [nx / flat, ny / flat];
    const at = ax * n[0] + ay * n[1];
    const key = `${n[0].toFixed(3)} ${n[1].toFixed(3)} ${Math.round(at)}`;
    const along = [[ax, ay], [bx, by], [cx, cy]].map(([x, y]) => y * n[0] - x * n[1]);
    const plane = planes.get(key) ?? { n, at, low: Infinity, high: -Infinity };
    planes.set(key, { ...plane, low: Math.min(plane.low, ...along), high: Math.max(plane.high, ...along) });
  }
  const point = (n: XY, at: number, along: number): XY => [n[0] * at - n[1] * along, n[1] * at + n[0] * along];
  return [...planes.values()]
    .filter(({ low, high }) => high - low >= FACE_LENGTH)
    .map(({ n, at, low, high }) => ({ a: point(n, at, low), b: point(n, at, high), n }));
}

/// The matrix of a placement relative to another, both in the same units.
export function relative(from: Matrix, to: Matrix): Matrix {
  return mul(invert(from) ?? from, to);
}
