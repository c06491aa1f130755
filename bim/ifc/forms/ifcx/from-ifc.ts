/// The building of an open IFC model as the record that IFCX files are written from. Shapes come from the
/// engine as the viewer gets them and are turned back into metres with Z up.

import type { IfcAPI } from '../../api';
import type { GeoCtx } from '../../geometry/context';
import { mul } from '../../geometry/math';
import { unitScales, type UnitScales } from '../../infra/read43';
import type { IfcFile } from '../../model';
import type { SpatialNode, StepValue } from '../../types';
import { uuidOf } from '../id-text';
import type { Classification, Described, IfcxBuilding, IfcxModel, IfcxSite, IfcxStorey, PlacedMesh, PropertyValue, ValueSet } from './model';
import { IDENTITY, inverse, moved, times, type Rows } from './rows';

/// The inverse of a column-major matrix that turns, moves and scales alike in all directions.
export function rigidInverse(m: ArrayLike<number>): number[] {
  // For a matrix that scales by s, the inverse of the turning part is its transpose divided by s
  // squared. The first column alone gives s, which is why the scale must be alike in all
  // directions. A zero column counts as 1, so nothing is divided by 0.
  const s2 = m[0] * m[0] + m[1] * m[1] + m[2] * m[2] || 1;
  const r = [m[0], m[4], m[8], 0, m[1], m[5], m[9], 0, m[2], m[6], m[10], 0].map((one) => one / s2);
  // The old shift has to go through the new turning part and change its sign. For a quarter turn
  // about Z with scale 2 and shift (5, 6, 7), s2 is 4 and the new shift comes out as (-3, 2.5,
  // -3.5).
  const back = [0, 1, 2].map((k) => -(r[k] * m[12] + r[k + 4] * m[13] + r[k + 8] * m[14]));
  return [...r, ...back, 1];
}

/**
 * The shapes must be gathered before the tree is walked, since the walk looks them up by id and
 * would find none. A model without a spatial tree gives the placeholder project and no sites.
 */
export async function ifcxModelOf(api: IfcAPI, mid: number): Promise<IfcxModel> {
  const reading = new Reading(api, mid);
  await reading.shape();
  const tree = await api.properties.getSpatialStructure(mid);
  if (tree) reading.visit(tree, {});
  return reading.model;
}

/**
 * What a node of the tree stands under. It is handed down and replaced by new objects, not
 * changed, so that one branch can't affect its siblings.
 */
interface Place {
  site?: IfcxSite;
  building?: IfcxBuilding;
  storey?: IfcxStorey;
  host?: string;
}

const nameless = (id: string, name: string, ifcClass: string): Described => ({ id, key: name, name, nameSource: 'key', ifcClass, extra: {}, raw: [] });

/**
 * The constructor indexes the relations once, shape() fills the meshes, and visit() then builds
 * the model by looking things up in both.
 */
class Reading {
  readonly model: IfcxModel = { project: nameless('project', 'Project', 'IfcProject'), sites: [], elements: 0, rawNodes: 0 };
  private readonly file: IfcFile;
  /**
   * By the id of the thing that has the shape. Sites, buildings and storeys are looked up here as
   * well as elements.
   */
  private readonly shapes = new Map<number, PlacedMesh[]>();
  private readonly g: GeoCtx;
  private readonly scales: UnitScales;
  /**
   * Holds sets of types next to those of occurrences, under their own ids; said() joins the two.
   */
  private readonly sets: Map<number, Sets>;
  /**
   * Leads from a thing to the relations that give it a type, not to the type itself. The type is
   * read from the first relation's RelatingType.
   */
  private readonly types: Map<number, number[]>;
  private readonly materials: Map<number, string>;
  private readonly classes: Map<number, Classification[]>;

  constructor(
    private readonly api: IfcAPI,
    private readonly mid: number,
  ) {
    this.file = api.file(mid);
    this.g = api.geometry(mid).g;
    this.scales = unitScales(this.g);
    this.sets = setsOf(this.g, this.scales);
    this.types = this.file.inverse('IFCRELDEFINESBYTYPE', 'RelatedObjects');
    this.materials = materialsOf(this.file);
    this.classes = classesOf(this.file);
  }

  async shape(): Promise<void> {
    const { api, mid } = this;
    // Takes the engine's coordinates back to those of the file: first the coordination matrix is
    // undone, then Y up becomes Z up.
    const toWorld = mul(Y_UP_TO_Z_UP, rigidInverse(api.GetCoordinationMatrix(mid)));
    await api.streamAsync(mid, null, ({ expressID, geometries }) => {
      // World to the thing's own frame. Meshes are stored relative to their owner, so that its
      // placement can be applied later without counting twice.
      const home = inverse(this.world(expressID));
      const meshes = Array.from({ length: geometries.size() }, (_, i): PlacedMesh => {
        const { color, flatTransformation, geometryExpressID } = geometries.get(i);
        const data = api.GetGeometry(mid, geometryExpressID);
        const vertices = data.GetVertexData();
        const indices = data.GetIndexData();
        // These are rows, where the left matrix acts first: engine to world, then world to the
        // owner's frame.
        const matrix = times(rowsOf(mul(toWorld, flatTransformation)), home);
        // a thousandth of a millimetre is exact enough, and keeps the text short
        const points = Array.from({ length: vertices.length / 6 }, (__, v) => moved(vertices.subarray(v * 6, v * 6 + 3), matrix).map((one) => Math.round(one * 1e6) / 1e6));
        const faces = Array.from({ length: indices.length / 3 }, (__, f) => [...indices.subarray(f * 3, f * 3 + 3)]);
        // The points have already been moved into the owner's frame, so the matrix has nothing
        // left to do. The fourth part of the colour is the opacity.
        return { points, faces, matrix: IDENTITY, color: [color.x, color.y, color.z], opacity: color.w };
      });
      this.shapes.set(expressID, meshes);
    });
  }

  /**
   * Depth first: a parent is entered into the model before its children, which get the place that
   * take() returns for it.
   */
  visit(node: SpatialNode, place: Place): void {
    const inside = this.take(node.expressID, node.type, place);
    for (const child of node.children) this.visit(child, inside);
  }

  /**
   * Enters one thing into the model and returns the place for its children. Whatever is no
   * project, site, building or storey becomes an element.
   */
  private take(id: number, type: string, place: Place): Place {
    const { model } = this;
    switch (type) {
      case 'IFCPROJECT':
        model.project = this.described(id);
        return place;
      case 'IFCSITE': {
        // A site has no placement field, so its meshes carry the world matrix themselves.
        const site: IfcxSite = { ...this.described(id), ...this.said(id), ...this.shapeOf(id, this.world(id)), buildings: [], elements: [] };
        model.sites.push(site);
        // Starts afresh: a building, storey or host from further up doesn't reach into this site.
        return { site };
      }
      case 'IFCBUILDING': {
        const building: IfcxBuilding = { ...this.described(id), ...this.said(id), ...this.shapeOf(id, this.world(id)), storeys: [], elements: [] };
        const site = this.site(place);
        site.buildings.push(building);
        return { site, building };
      }
      case 'IFCBUILDINGSTOREY': {
        // A storey that stands under no building leaves the switch here and is entered as an
        // element below.
        if (!place.building) break;
        const placement = this.world(id);
        // A storey does have a placement, so its meshes keep the identity. The elevation is the Z
        // of the shift, in the last row, and not the Elevation attribute.
        const storey: IfcxStorey = { ...this.described(id), ...this.said(id), ...this.shapeOf(id, IDENTITY), elevation: placement[3][2], placement, elements: [] };
        place.building.storeys.push(storey);
        return { ...place, storey };
      }
    }
    const described = this.described(id);
    // 0 serves as the id when there is no type.
    const typeObject = refOf(this.file.attr(this.types.get(id)?.[0] ?? 0, 'RelatingType')) ?? 0;
    // A material given to the thing itself goes before the one of its type. Classifications below
    // are different: those of both are kept, the type's first.
    const material = this.materials.get(id) ?? this.materials.get(typeObject);
    // Goes to the nearest level that there is. A wall that is contained directly in a site lands
    // in the elements of that site.
    (place.storey ?? place.building ?? this.site(place)).elements.push({
      ...described,
      ...(place.host ? { host: place.host } : {}),
      placement: this.world(id),
      ...this.said(id),
      classifications: [...(this.classes.get(typeObject) ?? []), ...(this.classes.get(id) ?? [])],
      ...(material ? { material } : {}),
      meshes: this.shapes.get(id) ?? [],
    });
    model.elements++;
    // Parts of an element stay in the same storey's list, flat, and point to it by host.
    return { ...place, host: described.id };
  }

  /// Its sets, and what its class has attributes for, such as a door's width or a room's long name.
  private said(id: number): Sets {
    const { file } = this;
    // Type and occurrence are asked by the same id lookup as in take(); the attributes come first,
    // then the sets of both.
    const type = refOf(file.attr(this.types.get(id)?.[0] ?? 0, 'RelatingType')) ?? 0;
    const values: Record<string, PropertyValue> = {};
    for (const { name, t } of file.schema.entity(file.type(id)!)?.attrs ?? []) {
      // Lists are left out here, and references fall out further down, because plain() gives
      // undefined for them.
      if (t.agg || ELSEWHERE.has(name)) continue;
      // Just enumerations fall back to the type, and just when the thing states nothing. A door
      // without an OperationType gets SINGLE_SWING_LEFT from its door type.
      const stated = file.attr(id, name) ?? (t.base === 'e' ? file.attr(type, name) : null);
      // The declared type of the attribute decides the unit. In a file in millimetres an
      // OverallWidth of 900 becomes 0.9.
      const kind = MEASURED[t.tname ?? ''];
      const item = t.base === 'e' ? this.g.enm(stated) : undefined;
      const value = item ?? inSi(plain(stated), kind && this.scales[kind]);
      if (value !== undefined && value !== 'NOTDEFINED') values[name] = value;
    }
    const typeName = textOf(file.attr(type, 'Name'));
    if (typeName) values.TypeName = typeName;
    const [own, common] = [this.sets.get(id), this.sets.get(type)];
    const props = withType(own?.props, common?.props);
    // The attributes go in front as the set with the empty name, and that set is missing when
    // there are none.
    return { props: Object.keys(values).length ? [{ name: '', values }, ...props] : props, quantities: withType(own?.quantities, common?.quantities) };
  }

  /**
   * Copies the meshes with another matrix. Without a shape the result is empty, so that spreading
   * it adds no meshes field.
   */
  private shapeOf(id: number, matrix: Rows): { meshes?: PlacedMesh[] } {
    const meshes = this.shapes.get(id)?.map((mesh) => ({ ...mesh, matrix }));
    return meshes ? { meshes } : {};
  }

  /**
   * For things outside any site: the first site of the model takes them, and one is made up if
   * there is none yet.
   */
  private site({ site }: Place): IfcxSite {
    if (site) return site;
    const { sites } = this.model;
    if (!sites.length) sites.push({ ...nameless('site', 'Site', 'IfcSite'), buildings: [], elements: [] });
    return sites[0];
  }

  private described(id: number): Described {
    const { file } = this;
    const ifcClass = file.schema.entity(file.type(id)!)?.name ?? 'IfcBuildingElementProxy';
    const name = textOf(file.attr(id, 'Name'));
    const description = textOf(file.attr(id, 'Description'));
    // The id comes from the GlobalId; where that gives no UUID, the line number in the file keeps
    // the id distinct.
    const path = uuidOf(textOf(file.attr(id, 'GlobalId')) ?? '') ?? `line-${id}`;
    // An empty name counts as none. An unnamed IfcWall is then called Wall, and nameSource says
    // that the name was not stated.
    return { ...nameless(path, name || ifcClass.replace(/^Ifc/, ''), ifcClass), nameSource: name ? 'prop' : 'key', ...(description ? { description } : {}) };
  }

  /// A thing's placement in metres.
  private world(id: number): Rows {
    const placement = refOf(this.file.attr(id, 'ObjectPlacement'));
    // A thing without a placement stands at the origin of the world.
    if (placement === undefined) return IDENTITY;
    const { lengthUnit } = this.api.geometry(this.mid).g;
    // Positions 12 to 14 of the column-major matrix are the shift, which is in file units; the
    // turning part has no unit and stays. A shift of 5000 mm becomes 5.
    return rowsOf(this.api.GetWorldTransformMatrix(this.mid, placement).map((one, i) => (i >= 12 && i < 15 ? one * lengthUnit : one)));
  }
}

/**
 * Column-major, and turns (x, y, z) into (x, -z, y): the point (1, 2, 3) becomes (1, -3, 2).
 */
const Y_UP_TO_Z_UP = [1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1];
/**
 * Each column becomes a row, so the shift ends up in the fourth row, where placement[3] is read.
 */
const rowsOf = (m: ArrayLike<number>): Rows => [0, 4, 8, 12].map((at) => [m[at], m[at + 1], m[at + 2], m[at + 3]]);

const refOf = (value: StepValue | undefined): number | undefined => (value && typeof value === 'object' && 'ref' in value ? value.ref : undefined);
const refsOf = (value: StepValue | undefined): number[] => (Array.isArray(value) ? value.map(refOf).filter((one) => one !== undefined) : []);
const textOf = (value: StepValue | undefined): string | undefined => (typeof value === 'string' ? value : undefined);

/// A value on its own; those of a list as one text.
function plain(value: StepValue | undefined): PropertyValue | undefined {
  // Entries without a plain value fall out, and an empty list gives undefined instead of an empty
  // text. The labels NEW and OTHER become "NEW, OTHER".
  if (Array.isArray(value)) return value.map(plain).filter((one) => one !== undefined).join(', ') || undefined;
  if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') return value;
  if (!value || typeof value !== 'object') return undefined;
  if ('typed' in value) return plain(value.value);
  // Of the enumeration values just T and F have a meaning here, as booleans. Others, and
  // references, give undefined.
  return 'enum' in value && (value.enum === 'T' || value.enum === 'F') ? value.enum === 'T' : undefined;
}

interface Sets {
  props: ValueSet[];
  quantities: ValueSet[];
}

/// What a quantity or a typed value measures, by its class or type. The file has these in its own units, IFCX in SI.
const MEASURED: Record<string, keyof UnitScales | undefined> = {
  IFCQUANTITYLENGTH: 'length',
  IFCQUANTITYAREA: 'area',
  IFCQUANTITYVOLUME: 'volume',
  IFCQUANTITYWEIGHT: 'mass',
  IFCLENGTHMEASURE: 'length',
  IFCPOSITIVELENGTHMEASURE: 'length',
  IFCNONNEGATIVELENGTHMEASURE: 'length',
  IFCAREAMEASURE: 'area',
  IFCVOLUMEMEASURE: 'volume',
  IFCMASSMEASURE: 'mass',
};

/**
 * Twelve digits cut off the rounding noise of the multiplication. Texts, booleans and numbers with
 * factor 1 pass unchanged.
 */
const inSi = (value: PropertyValue | undefined, factor = 1): PropertyValue | undefined => (typeof value === 'number' && factor !== 1 ? Number((value * factor).toPrecision(12)) : value);

/// Attributes that IFCX has a place of its own for.
const ELSEWHERE = new Set(['GlobalId', 'Name', 'Description', 'CompositionType', 'Elevation']);

function setsOf(g: GeoCtx, scales: UnitScales): Map<number, Sets> {
  const { f: file } = g;
  const found = new Map<number, Sets>();
  // A typed value tells its measure by its own type, a quantity by the class of its line. A unit
  // stated on the line goes before the units of the project.
  const read = (id: number, stated: StepValue | undefined): PropertyValue | undefined => {
    const kind = MEASURED[stated && typeof stated === 'object' && 'typed' in stated ? stated.typed : file.type(id)!];
    return inSi(plain(stated), kind && (g.unitFactor(g.r(id, 'Unit')) ?? scales[kind]));
  };
  const add = (set: number, objects: readonly number[]) => {
    const counted = file.type(set) === 'IFCELEMENTQUANTITY';
    // Other kinds of definitions are passed over, as is the id 0 that stands for a missing
    // reference.
    if (!counted && file.type(set) !== 'IFCPROPERTYSET') return;
    const values: Record<string, PropertyValue> = {};
    for (const id of refsOf(file.attr(set, counted ? 'Quantities' : 'HasProperties'))) {
      const name = textOf(file.attr(id, 'Name'));
      // The value of a quantity has a different attribute name in each class, but is the fourth
      // argument in the simple ones, so it is read by position. A property gives the first that is
      // there of a single value, an enumeration and a list.
      const value = read(id, counted ? file.readable(id)?.[3] : (file.attr(id, 'NominalValue') ?? file.attr(id, 'EnumerationValues') ?? file.attr(id, 'ListValues')));
      if (name && value !== undefined) values[name] = value;
    }
    for (const id of objects) {
      let sets = found.get(id);
      if (!sets) found.set(id, (sets = { props: [], quantities: [] }));
      // All objects of a relation share this one values object, so it must not be written to
      // later. withType() copies where it merges.
      (counted ? sets.quantities : sets.props).push({ name: textOf(file.attr(set, 'Name')) ?? '', values });
    }
  };
  for (const relation of file.ofType('IFCRELDEFINESBYPROPERTIES', true)) add(refOf(file.attr(relation, 'RelatingPropertyDefinition')) ?? 0, refsOf(file.attr(relation, 'RelatedObjects')));
  // Types hold their sets directly, without a relation.
  for (const type of file.ofType('IFCTYPEOBJECT', true)) for (const set of refsOf(file.attr(type, 'HasPropertySets'))) add(set, [type]);
  return found;
}

/// An element's own sets, with what only its type says.
function withType(own: readonly ValueSet[] = [], ofType: readonly ValueSet[] = []): ValueSet[] {
  const rest = ofType.filter(({ name }) => !own.some((set) => set.name === name));
  // Sets are matched by name, and inside a set the thing's own value wins. Own Fire {Rating: T60}
  // with the type's {Rating: T30, Smoke: true} gives {Rating: T60, Smoke: true}. Sets that just
  // the type has follow at the end.
  return [...own.map((set) => ({ ...set, values: { ...ofType.find(({ name }) => name === set.name)?.values, ...set.values } })), ...rest];
}

/// The name of the one material that a thing is made of, also where it stands in layers, a profile or a list. A thing
/// of several has none here.
function materialsOf(file: IfcFile): Map<number, string> {
  const found = new Map<number, string>();
  const names = new Map<number, string | undefined>();
  const nameOf = (id: number): string | undefined => {
    // Asked with has(), since undefined is also a result worth remembering: several materials, or
    // none.
    if (!names.has(id)) {
      // Compares names, not ids. Two layers of Oak give Oak; a list of Oak and Glass gives two
      // names and so no material.
      const all = new Set(materialsIn(file, id).map((material) => textOf(file.attr(material, 'Name')) ?? ''));
      names.set(id, all.size === 1 ? [...all][0] : undefined);
    }
    return names.get(id);
  };
  for (const relation of file.ofType('IFCRELASSOCIATESMATERIAL')) {
    const name = nameOf(refOf(file.attr(relation, 'RelatingMaterial')) ?? 0);
    if (name) for (const id of refsOf(file.attr(relation, 'RelatedObjects'))) found.set(id, name);
  }
  return found;
}

/// The codes that things have in classification systems. An attribute is named after each system.
function classesOf(file: IfcFile): Map<number, Classification[]> {
  const found = new Map<number, Classification[]>();
  for (const relation of file.ofType('IFCRELASSOCIATESCLASSIFICATION')) {
    const reference = refOf(file.attr(relation, 'RelatingClassification')) ?? 0;
    // The code is called Identification in IFC4 and ItemReference in IFC2X3. If it is missing or
    // empty, the name of the reference serves.
    const code = textOf(file.attr(reference, 'Identification') ?? file.attr(reference, 'ItemReference')) || textOf(file.attr(reference, 'Name'));
    if (file.type(reference) !== 'IFCCLASSIFICATIONREFERENCE' || !code) continue;
    let source = refOf(file.attr(reference, 'ReferencedSource'));
    // a reference may stand inside another one
    for (let depth = 0; depth < 20 && file.type(source ?? 0) === 'IFCCLASSIFICATIONREFERENCE'; depth++) source = refOf(file.attr(source!, 'ReferencedSource'));
    const uri = textOf(file.attr(reference, 'Location'));
    // The ending "::class" is what sorted() in the model recognises a classification by. The
    // system Uniclass becomes "Uniclass::class".
    const one = { system: `${textOf(file.attr(source ?? 0, 'Name')) || 'classification'}::class`, code, ...(uri && { uri }) };
    for (const id of refsOf(file.attr(relation, 'RelatedObjects'))) found.set(id, [...(found.get(id) ?? []), one]);
  }
  return found;
}

/// The materials that a usage, a set or a list leads to.
function materialsIn(file: IfcFile, id: number): number[] {
  // Goes down through whichever of these attributes the line has, single or list, until it meets
  // materials. A usage leads to its layer set, then to the layers and to their material. Repeats
  // stay in, as nameOf() compares distinct names anyway.
  if (file.type(id) === 'IFCMATERIAL') return [id];
  const inside = ['ForLayerSet', 'ForProfileSet', 'MaterialLayers', 'MaterialProfiles', 'MaterialConstituents', 'Materials', 'Material'];
  return inside.flatMap((name) => {
    const value = file.attr(id, name);
    return [refOf(value) ?? refsOf(value)].flat().flatMap((each) => materialsIn(file, each));
  });
}
