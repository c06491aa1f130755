/// The one road by which the application, its tools and its add-ons change an open model. A writer is made
/// for one change or one read and costs next to nothing. Lengths are millimetres and angles degrees, except
/// in property rows and in `point2` and `point3`, which take file units.

import type { Matrix } from '../ifc/geometry/math';
import type { LineObject, LineValue, ValueRecord } from '../ifc/types';
import { dropRooted, dropTrees } from './drop';
import type { Journal } from './journal';
import type { XY } from './library-item';
import type { Row } from './line-writer';
import { refOf, refsOf, val, type Plain } from './lines';
import { IfcPlacer, relative } from './placer';

/// The classes that the building tools make and find by GlobalId.
export const GUID_CLASSES = new Set(
  (
    'PROJECT SITE BUILDING BUILDINGSTOREY SPACE WALL WALLSTANDARDCASE WALLELEMENTEDCASE DOOR DOORSTANDARDCASE WINDOW WINDOWSTANDARDCASE ' +
    'OPENINGELEMENT OPENINGSTANDARDCASE SLAB SLABSTANDARDCASE SLABELEMENTEDCASE ROOF COVERING CURTAINWALL PLATE PLATESTANDARDCASE MEMBER ' +
    'MEMBERSTANDARDCASE BEAM BEAMSTANDARDCASE COLUMN COLUMNSTANDARDCASE FOOTING PILE STAIR STAIRFLIGHT RAMP RAMPFLIGHT RAILING CHIMNEY ' +
    'SHADINGDEVICE ELEMENTASSEMBLY BUILDINGELEMENTPART DISCRETEACCESSORY FASTENER MECHANICALFASTENER REINFORCINGBAR GRID ANNOTATION GROUP ' +
    'SYSTEM DISTRIBUTIONSYSTEM ZONE GEOGRAPHICELEMENT CIVILELEMENT PIPESEGMENT PIPEFITTING DUCTSEGMENT DUCTFITTING CABLESEGMENT ' +
    'CABLECARRIERSEGMENT CABLECARRIERFITTING FLOWSEGMENT FLOWFITTING FLOWCONTROLLER VALVE DISTRIBUTIONPORT VIRTUALELEMENT PROJECTIONELEMENT ' +
    'WALLTYPE SLABTYPE ROOFTYPE COVERINGTYPE DOORTYPE DOORSTYLE WINDOWTYPE WINDOWSTYLE BEAMTYPE COLUMNTYPE MEMBERTYPE'
  )
    .split(' ')
    .map((name) => `IFC${name}`),
);

/// The name of the style that a painted material gives a body ends so.
const PAINTED = ' (Orvane)';

export type QuantityKind = 'length' | 'area' | 'volume' | 'count';

/// One quantity in mm, mm², mm³ or as a count.
export type QuantityRow = readonly [name: string, kind: QuantityKind, value: number];

const QUANTITY: Record<QuantityKind, { className: string; value: string; unit: string; power: number }> = {
  length: { className: 'IFCQUANTITYLENGTH', value: 'LengthValue', unit: 'LENGTHUNIT', power: 1 },
  area: { className: 'IFCQUANTITYAREA', value: 'AreaValue', unit: 'AREAUNIT', power: 2 },
  volume: { className: 'IFCQUANTITYVOLUME', value: 'VolumeValue', unit: 'VOLUMEUNIT', power: 3 },
  count: { className: 'IFCQUANTITYCOUNT', value: 'CountValue', unit: '', power: 0 },
};

/// What an element's openings are and what fills them.
export interface HostIndex {
  voids: ReadonlyMap<number, number[]>; // element to its openings
  voidHost: ReadonlyMap<number, number>; // opening to its element
  fills: ReadonlyMap<number, number[]>; // opening to the doors and windows in it
  filledBy: ReadonlyMap<number, number>; // door or window to its opening
}

export interface NamedSet {
  def: number;
  rel: number;
  line: LineObject;
}

export type Point3 = readonly [number, number, number];

export class ModelWriter extends IfcPlacer {
  /// The elements that the run has told of with `noteGuid`.
  readonly made = new Map<string, number>();

  /// Runs one change. A throw takes back everything it wrote and goes on unchanged.
  run<R extends object>(write: (w: this) => R): R & { journal: Journal };
  run(write: (w: this) => void): { journal: Journal };
  run(write: (w: this) => object | void): { journal: Journal } {
    const { result, journal } = this.change(() => write(this));
    return { ...(result || {}), journal };
  }

  // Finding

  /// The line of an element of the classes that the tools make, or null.
  byGuid(guid: string | null | undefined): number | null {
    if (!guid) return null;
    const noted = this.made.get(guid);
    if (noted !== undefined && this.file.has(noted)) return noted;
    return this.index.withGuid(guid).findLast((id) => GUID_CLASSES.has(this.file.type(id) ?? '')) ?? null;
  }

  /// The same over every product, other programs' too.
  productByGuid(guid: string | null | undefined): number | null {
    if (!guid) return null;
    return this.byGuid(guid) ?? this.index.withGuid(guid).findLast((id) => this.read.is(id, 'IFCPRODUCT')) ?? null;
  }

  /// Tells of a line made in this run: `byGuid` finds it whatever its class, and the operation's result names it.
  noteGuid(guid: ValueRecord | string, id: number): void {
    this.made.set(String(val(guid)), id);
  }

  guidOf(id: number): string | null {
    return this.read.str(this.read.a(id, 'GlobalId')) ?? null;
  }

  hostIndex(): HostIndex {
    return this.index.derive('hosts', ['IFCRELVOIDSELEMENT', 'IFCRELFILLSELEMENT'], () => {
      const pairs = (className: string, one: string, other: string) => {
        const lists = new Map<number, number[]>();
        const back = new Map<number, number>();
        for (const relation of this.index.ofType(className).sort((a, b) => a - b)) {
          const [from, to] = [this.read.r(relation, one), this.read.r(relation, other)];
          if (from === undefined || to === undefined) continue;
          lists.set(from, [...(lists.get(from) ?? []), to]);
          back.set(to, from);
        }
        return [lists, back] as const;
      };
      const [voids, voidHost] = pairs('IFCRELVOIDSELEMENT', 'RelatingBuildingElement', 'RelatedOpeningElement');
      const [fills, filledBy] = pairs('IFCRELFILLSELEMENT', 'RelatingOpeningElement', 'RelatedBuildingElement');
      return { voids, voidHost, fills, filledBy };
    });
  }

  /// The storey that contains each element; with an id, the storey of that one.
  storeyOf(): ReadonlyMap<number, number>;
  storeyOf(id: number): number | null;
  storeyOf(id?: number): ReadonlyMap<number, number> | number | null {
    if (id !== undefined) return this.storeyOfId(id);
    const classes = ['IFCRELCONTAINEDINSPATIALSTRUCTURE', 'IFCRELAGGREGATES', 'IFCBUILDINGSTOREY'];
    return this.index.derive('storeyOf', classes, () => {
      const found = new Map<number, number>();
      for (const relation of this.index.ofType(classes[0])) {
        const storey = this.storeyAbove(this.read.r(relation, 'RelatingStructure') ?? null);
        if (storey === null) continue;
        for (const element of this.read.refs(this.read.a(relation, 'RelatedElements'))) found.set(element, storey);
      }
      return found;
    });
  }

  /// The storey of an element. A part stands with its whole, an opening with its element, a door with its opening.
  storeyOfId(id: number): number | null {
    const above = [
      ['IFCRELAGGREGATES', 'RelatedObjects', 'RelatingObject'],
      ['IFCRELNESTS', 'RelatedObjects', 'RelatingObject'],
      ['IFCRELVOIDSELEMENT', 'RelatedOpeningElement', 'RelatingBuildingElement'],
      ['IFCRELFILLSELEMENT', 'RelatedBuildingElement', 'RelatingOpeningElement'],
    ];
    const seen = new Set<number>();
    for (let at: number | undefined = id; at !== undefined && !seen.has(at); ) {
      seen.add(at);
      const storey = this.storeyAbove(this.read.is(at, 'IFCSPATIALSTRUCTUREELEMENT') ? at : this.containerOf(at));
      if (storey !== null) return storey;
      const here: number = at;
      at = above.flatMap(([type, many, one]) => this.relationsOf(here, type, many).map((relation) => this.read.r(relation, one)))[0];
    }
    return null;
  }

  private storeyAbove(part: number | null): number | null {
    const seen = new Set<number>();
    for (let at = part; at !== null && !seen.has(at); ) {
      if (this.file.type(at) === 'IFCBUILDINGSTOREY') return at;
      seen.add(at);
      const [relation] = this.relationsOf(at, 'IFCRELAGGREGATES', 'RelatedObjects');
      at = relation === undefined ? null : (this.read.r(relation, 'RelatingObject') ?? null);
    }
    return null;
  }

  // Shapes and styles

  /// Gives a product a new shape of the given representations. The old one goes with what only it uses; a
  /// painted material stays on the new body.
  setShape(product: number, representations: readonly number[]): void {
    const painted = this.paintStyleOf(product);
    const line = this.touch(product);
    const old = refOf(line.Representation);
    line.Representation = this.H(this.make('IFCPRODUCTDEFINITIONSHAPE', null, null, representations.map((id) => this.H(id))));
    this.write(line);
    if (old !== null) this.dropTree(old);
    if (painted === null || !this.file.has(painted)) return;
    for (const item of this.bodyItemsOf(product)) if (!this.styledOf(item).length) this.styleItem(item, painted);
  }

  /// Deletes a line with everything under it that only it uses. A line that something still refers to stays,
  /// so the line to drop must have been let go of first.
  dropTree(id: number): void {
    dropTrees(this, [id]);
  }

  /// Deletes elements, types, ports, groups or property sets with what only they own, their openings too, and
  /// takes them out of the relations that name them.
  dropProduct(ids: readonly number[]): void {
    dropRooted(this, ids);
  }

  bodyItemsOf(product: number): number[] {
    const shapes = this.read.refs(this.read.a(this.read.r(product, 'Representation'), 'Representations'));
    const bodies = shapes.filter((id) => this.read.str(this.read.a(id, 'RepresentationIdentifier'))?.toLowerCase() === 'body');
    return (bodies.length ? bodies : shapes).flatMap((id) => this.read.refs(this.read.a(id, 'Items')));
  }

  styledOf(item: number): number[] {
    return this.relationsOf(item, 'IFCSTYLEDITEM', 'Item');
  }

  /// The style that a painted material gives a product's body, or null.
  paintStyleOf(product: number): number | null {
    const styles = this.bodyItemsOf(product)
      .flatMap((item) => this.styledOf(item))
      .flatMap((styled) => this.read.refs(this.read.a(styled, 'Styles')))
      .map((id) => (this.file.type(id) === 'IFCPRESENTATIONSTYLEASSIGNMENT' ? this.read.refs(this.read.a(id, 'Styles'))[0] : id));
    return styles.find((id) => id !== undefined && this.read.str(this.read.a(id, 'Name'))?.endsWith(PAINTED)) ?? null;
  }

  /// The surface style of a name, found or made. Colour and transparency run from 0 to 1.
  surfaceStyle(name: string, [r, g, b]: readonly number[], transparency = 0): number {
    const [known] = this.index.withText('IFCSURFACESTYLE', 'Name', name);
    if (known !== undefined) return known;
    const colour = this.H(this.make('IFCCOLOURRGB', null, r, g, b));
    const shading = this.make('IFCSURFACESTYLESHADING', colour, ...(this.v4 ? [transparency] : []));
    return this.make('IFCSURFACESTYLE', this.L(name), this.E('BOTH'), [this.H(shading)]);
  }

  styleItem(item: number, style: number): number {
    const assigned = () => this.index.users(style).find((id) => this.file.type(id) === 'IFCPRESENTATIONSTYLEASSIGNMENT' && this.read.refs(this.read.a(id, 'Styles')).length === 1);
    const given = this.v4 ? style : (assigned() ?? this.make('IFCPRESENTATIONSTYLEASSIGNMENT', [this.H(style)]));
    return this.make('IFCSTYLEDITEM', this.H(item), [this.H(given)], null);
  }

  // Materials

  material(name: string): number {
    const [known] = this.index.withText('IFCMATERIAL', 'Name', name);
    return known ?? this.makeNamed('IFCMATERIAL', { Name: this.L(name) });
  }

  /// An object's material association, or null.
  materialRel(id: number): { rel: number; def: number } | null {
    for (const rel of this.relationsOf(id, 'IFCRELASSOCIATESMATERIAL', 'RelatedObjects')) {
      const def = this.read.r(rel, 'RelatingMaterial');
      if (def !== undefined) return { rel, def };
    }
    return null;
  }

  /// Relates a material or material set to an object, in place of the one it has. It gives the relation.
  associateMaterial(id: number, definition: number): number {
    const old = this.materialRel(id);
    if (old?.def === definition) return old.rel;
    if (old) this.takeFrom(old.rel, 'RelatedObjects', id);
    return this.relateMaterial(id, definition);
  }

  private relateMaterial(id: number, definition: number): number {
    return this.makeNamed('IFCRELASSOCIATESMATERIAL', {
      GlobalId: this.guid(),
      OwnerHistory: this.ownerHistory(),
      RelatedObjects: [this.H(id)],
      RelatingMaterial: this.H(definition),
    });
  }

  /// Objects that share a relation to their material each get one of their own. It comes before giving many of them
  /// another: taking them out one by one would have all of them read again each time.
  partMaterials(ids: readonly number[]): void {
    const kept = new Set<number>(); // relations that one of the objects stays in
    const others = new Map<number, { def: number; ids: number[] }>();
    for (const id of ids) {
      const material = this.materialRel(id);
      if (!material) continue;
      const { rel, def } = material;
      const parted = others.get(rel) ?? { def, ids: [] };
      if (kept.has(rel)) {
        parted.ids.push(id);
        others.set(rel, parted);
      }
      kept.add(rel);
    }
    for (const [rel, { def, ids: parted }] of others) {
      this.strike(rel, 'RelatedObjects', ...parted);
      for (const id of parted) this.relateMaterial(id, def);
    }
  }

  // Property and quantity sets

  /// An object's property or quantity set of a name, or null.
  defNamed(id: number, name: string): NamedSet | null {
    const found = this.defs(id).findLast(({ def }) => this.psetName(def) === name);
    const line = found && this.api.GetLine(this.mid, found.def);
    return line ? { ...found, line } : null;
  }

  /// An object's sets of a name, those of one class when asked. Other programs write several, each with some
  /// of the properties.
  defsNamed(id: number, name: string, className?: 'IFCPROPERTYSET' | 'IFCELEMENTQUANTITY'): number[] {
    return this.defs(id).flatMap(({ def }) => (this.psetName(def) === name && (!className || this.file.type(def) === className) ? [def] : []));
  }

  /// The values of an object's property sets of a name by property name, or null when it has no such set.
  readPset(id: number, name: string): Record<string, Plain> | null {
    const found = this.defsNamed(id, name);
    if (!found.length) return null;
    return Object.fromEntries(found.flatMap((def) => Object.entries(this.propsOf(def)).map(([prop, { value }]) => [prop, value])));
  }

  relateDef(id: number, set: number): number {
    return this.relate(id, set);
  }

  /// An object's set of a name as its own, or null when it has none.
  own(id: number, name: string): NamedSet | null {
    const found = this.defNamed(id, name);
    return found && this.ownSet(id, found.def);
  }

  /// One set of an object as its own. A set or a property line that others use too is copied first, so that
  /// writing into it changes nothing elsewhere.
  ownSet(id: number, def: number): NamedSet {
    const rel = this.defs(id).find((each) => each.def === def)!.rel;
    const givers = this.index.users(def).filter((user) => this.file.type(user) === 'IFCRELDEFINESBYPROPERTIES' || this.read.is(user, 'IFCTYPEOBJECT'));
    const related = rel === id ? null : this.read.a(rel, 'RelatedObjects');
    const shared = givers.length > 1 || (Array.isArray(related) && related.length > 1);
    if (shared) {
      const copy = this.copySet(def);
      // a relation may give several sets at once; the object keeps the others
      const others = this.defs(id).filter((other) => other.rel === rel && other.def !== def);
      this.unrelate(id, { id: def, rel });
      if (rel !== id) for (const other of others) this.relate(id, other.def);
      return { def: copy, rel: this.relate(id, copy), line: this.lineOf(copy) };
    }
    const line = this.lineOf(def);
    const list = listOf(line);
    const lines = refsOf(line[list]);
    const own = lines.map((each) => (this.index.someUser(each, (user) => user !== def) ? this.copyLine(each) : each));
    if (own.some((each, i) => each !== lines[i])) {
      const set = this.touch(def);
      set[list] = own.map((each) => this.H(each));
      this.write(set);
    }
    return { def, rel, line: this.lineOf(def) };
  }

  /// Takes an object's sets of a name off it. What others share stays theirs.
  dropPset(id: number, name: string): void {
    for (const { def, rel } of this.defs(id)) if (this.psetName(def) === name) this.unrelate(id, { id: def, rel });
  }

  private lineOf(id: number): LineObject {
    const line = this.api.GetLine(this.mid, id);
    if (!line) throw new Error(`There is no line #${id}.`);
    return line;
  }

  /// Sets values in an object's own property set of a name and gives the set. What is missing is made, what
  /// is equal already is left alone, and so is a property whose row has no value.
  upsertPset(id: number, name: string, rows: readonly Row[]): number {
    const sets = this.defsNamed(id, name, 'IFCPROPERTYSET');
    if (!sets.length) {
      const set = this.pset(name, rows);
      this.relate(id, set);
      return set;
    }
    const given = rows.filter(([, , value]) => value !== null && value !== undefined);
    const parts = sets.map((def) => ({ def, lines: this.linesByName(this.lineOf(def)), rows: [] as Row[] }));
    for (const row of given) {
      // of several sets of the name, those that have the property
      const having = parts.filter(({ lines }) => lines.has(row[0]));
      for (const { rows: own } of having.length ? having : parts.slice(-1)) own.push(row);
    }
    return parts.map((part) => this.setRows(id, part))[parts.length - 1];
  }

  private setRows(id: number, { def, lines: before, rows }: { def: number; lines: Map<string, LineObject>; rows: Row[] }): number {
    const differs = ([, type, value]: Row, line: LineObject | undefined) => {
      const current = line?.NominalValue;
      return val(current) !== value || (typeof current === 'object' && current !== null && 'name' in current && current.name) !== type;
    };
    if (!rows.some((row) => differs(row, before.get(row[0])))) return def;

    const own = this.ownSet(id, def);
    const lines = this.linesByName(own.line);
    const added: Row[] = [];
    for (const row of rows) {
      const [prop, type, value] = row;
      const line = lines.get(prop);
      if (!line) added.push(row);
      else if (differs(row, line)) this.setValue(line, this.T(type, value));
    }
    if (added.length) {
      const set = this.touch(own.def);
      set.HasProperties = [...asList(set.HasProperties), ...this.propLines(added)];
      this.write(set);
    }
    return own.def;
  }

  /// Writes one value into a property line of any class that can hold it; another becomes a single value.
  private setValue({ expressID }: LineObject, value: ValueRecord): void {
    const line = this.touch(expressID);
    if ('NominalValue' in line) this.write({ ...line, NominalValue: value });
    else if ('EnumerationValues' in line) this.write({ ...line, EnumerationValues: [value] });
    else this.writeAs(expressID, 'IFCPROPERTYSINGLEVALUE', { Name: line.Name, NominalValue: value });
  }

  private linesByName(set: LineObject): Map<string, LineObject> {
    const found = new Map<string, LineObject>();
    for (const id of refsOf(set[listOf(set)])) {
      const line = this.api.GetLine(this.mid, id);
      if (line) found.set(String(val(line.Name) ?? ''), line);
    }
    return found;
  }

  /// Sets quantities in an object's own quantity set of a name, in the file's units, and gives the set.
  upsertQto(id: number, name: string, rows: readonly QuantityRow[]): number {
    const quantities = rows.map(([quantity, kind, value]) => ({ quantity, ...QUANTITY[kind], amount: this.round(value / this.unitOf(kind)) }));
    const make = (each: (typeof quantities)[number]) =>
      this.H(this.makeNamed(each.className, { Name: this.L(each.quantity), [each.value]: each.amount }));

    const found = this.defsNamed(id, name, 'IFCELEMENTQUANTITY').at(-1);
    if (found === undefined) {
      const set = this.makeNamed('IFCELEMENTQUANTITY', {
        GlobalId: this.guid(),
        OwnerHistory: this.ownerHistory(),
        Name: this.L(name),
        Quantities: quantities.map(make),
      });
      this.relate(id, set);
      return set;
    }
    const same = (each: (typeof quantities)[number], line: LineObject | undefined) => line !== undefined && val(line[each.value]) === each.amount;
    const before = this.linesByName(this.lineOf(found));
    if (quantities.every((each) => same(each, before.get(each.quantity)))) return found;

    const own = this.ownSet(id, found);
    const lines = this.linesByName(own.line);
    const added: LineValue[] = [];
    for (const each of quantities) {
      const line = lines.get(each.quantity);
      if (!line) added.push(make(each));
      else if (!same(each, line)) {
        if (this.file.type(line.expressID) === each.className) this.write({ ...this.touch(line.expressID), [each.value]: each.amount });
        else this.writeAs(line.expressID, each.className, { Name: line.Name, [each.value]: each.amount });
      }
    }
    if (added.length) {
      const set = this.touch(own.def);
      set.Quantities = [...asList(set.Quantities), ...added];
      this.write(set);
    }
    return own.def;
  }

  /// One of the file's units for a kind of quantity, in millimetres, square or cubic millimetres. Files may
  /// measure lengths in millimetres and areas in square metres.
  private unitOf(kind: QuantityKind): number {
    const { unit, power } = QUANTITY[kind];
    if (power < 2) return this.unitMm ** power;
    const assignment = this.read.r(this.index.ofType('IFCPROJECT')[0], 'UnitsInContext');
    const units = this.read.refs(this.read.a(assignment, 'Units'));
    const stated = units.find((id) => this.read.enm(this.read.a(id, 'UnitType')) === unit);
    const factor = this.read.unitFactor(stated);
    return factor === undefined ? this.unitMm ** power : factor * 1000 ** power;
  }

  // Placements

  /// A storey's place in the world in millimetres; element 14 is its elevation.
  storeyWorld(storey: number): Matrix {
    return scaleT(this.read.placement(this.read.r(storey, 'ObjectPlacement')), this.unitMm);
  }

  placeAt(relativeTo: number | null, x: number, y: number, z: number, angle = 0): number {
    return this.make('IFCLOCALPLACEMENT', relativeTo === null ? null : this.H(relativeTo), this.H(this.axis3(x, y, z, angle)));
  }

  movePlacement(placement: number, x: number, y: number, z: number, angle = 0): void {
    const line = this.touch(placement);
    const old = refOf(line.RelativePlacement);
    line.RelativePlacement = this.H(this.axis3(x, y, z, angle));
    this.write(line);
    if (old !== null) this.dropTree(old);
  }

  /// The second placement relative to the first, in millimetres.
  relMatrix(from: number, to: number): Matrix {
    return scaleT(relative(this.read.placement(from), this.read.placement(to)), this.unitMm);
  }

  relWorldZ(placement: number): number {
    return this.read.placement(placement)[14] * this.unitMm;
  }

  // Geometry in millimetres

  point2mm(x: number, y: number): number {
    return this.point2(this.u(x), this.u(y));
  }

  private point3mm([x, y, z]: Point3): number {
    return this.point3(this.u(x), this.u(y), this.u(z));
  }

  /// An axis placement turned about the vertical.
  axis3(x: number, y: number, z: number, angle = 0): number {
    const location = this.H(this.point3mm([x, y, z]));
    if (!(angle % 360)) return this.make('IFCAXIS2PLACEMENT3D', location, null, null);
    const turn = (angle * Math.PI) / 180;
    return this.make('IFCAXIS2PLACEMENT3D', location, this.H(this.dir(0, 0, 1)), this.H(this.dir(Math.cos(turn), Math.sin(turn), 0)));
  }

  axisFrame(origin: Point3, z: Point3, x: Point3): number {
    return this.make('IFCAXIS2PLACEMENT3D', this.H(this.point3mm(origin)), this.H(this.dir(...z)), this.H(this.dir(...x)));
  }

  polyline2(points: readonly XY[], closed = false): number {
    const ids = points.map(([x, y]) => this.H(this.point2mm(x, y)));
    return this.make('IFCPOLYLINE', closed && ids.length ? [...ids, ids[0]] : ids);
  }

  polyline3(points: readonly Point3[]): number {
    return this.make('IFCPOLYLINE', points.map((point) => this.H(this.point3mm(point))));
  }

  profile(outline: readonly XY[], name?: string): number {
    return this.make('IFCARBITRARYCLOSEDPROFILEDEF', this.E('AREA'), this.L(name), this.H(this.polyline2(opened(outline), true)));
  }

  profileVoids(outline: readonly XY[], holes: readonly (readonly XY[])[], name?: string): number {
    if (!holes.length) return this.profile(outline, name);
    const outer = this.H(this.polyline2(opened(outline), true));
    const inner = holes.map((hole) => this.H(this.polyline2(opened(hole), true)));
    return this.make('IFCARBITRARYPROFILEDEFWITHVOIDS', this.E('AREA'), this.L(name), outer, inner);
  }

  extrude(profile: number, base: number, depth: number): number {
    return this.extrudeAt(profile, this.axis3(0, 0, base), depth);
  }

  /// `direction` is given in the axes of the placement.
  extrudeAt(profile: number, placement: number, depth: number, direction: Point3 = [0, 0, 1]): number {
    const length = this.round(this.u(depth));
    return this.make('IFCEXTRUDEDAREASOLID', this.H(profile), this.H(placement), this.H(this.dir(...direction)), length);
  }

  box(x0: number, y0: number, z0: number, x1: number, y1: number, z1: number): number {
    return this.extrude(this.profile([[x0, y0], [x1, y0], [x1, y1], [x0, y1]]), z0, z1 - z0);
  }

  /// A representation context by its key: "body", "foot", "axis", "model" and others by their name.
  ctxOf(key: string): number {
    const contexts = this.contexts();
    const name = key.toLowerCase();
    if (name === 'model') return contexts.model;
    const [identifier, view] = CONTEXTS[name] ?? [key, 'MODEL_VIEW'];
    return contexts.sub(identifier, view);
  }

  rep(context: string, identifier: string, type: string, items: readonly number[]): number {
    return this.make('IFCSHAPEREPRESENTATION', this.H(this.ctxOf(context)), this.L(identifier), this.L(type), items.map((id) => this.H(id)));
  }
}

const CONTEXTS: Record<string, [string, string] | undefined> = {
  body: ['Body', 'MODEL_VIEW'],
  foot: ['FootPrint', 'MODEL_VIEW'],
  footprint: ['FootPrint', 'MODEL_VIEW'],
  axis: ['Axis', 'GRAPH_VIEW'],
  box: ['Box', 'MODEL_VIEW'],
  annotation: ['Annotation', 'PLAN_VIEW'],
};

const listOf = (set: LineObject) => ('Quantities' in set ? 'Quantities' : 'HasProperties');

const asList = (value: LineValue): LineValue[] => (Array.isArray(value) ? value : []);

/// An outline without its first point repeated at the end.
function opened(points: readonly XY[]): readonly XY[] {
  const [first, last] = [points[0], points.at(-1)];
  return points.length > 3 && last && first[0] === last[0] && first[1] === last[1] ? points.slice(0, -1) : points;
}

/// A world matrix in file units with its translation in millimetres.
export function scaleT(matrix: Matrix, unitMm: number): Matrix {
  return matrix.map((value, i) => (i >= 12 && i < 15 ? value * unitMm : value));
}

