/// Writes a building as an IFCX file: one node for each thing, placed relative to the node that holds it.
/// Nodes that a read kept as they were go back as they were.

import type { AttributeSchema, DataNode, IfcxFile, Json, JsonRecord, QuantityKind, ValueSchema } from './file';
import { CLASS, classUri, COLOUR, CORE_SCHEMAS, MATERIAL, MESH, OPACITY, PROPERTY, PROPS, QUANTITY, TRANSFORM } from './names';
import type { Described, IfcxElement, IfcxModel, PlacedMesh, PropertyValue, RawNode, ValueSet } from './model';
import { IDENTITY, inverse, isIdentity, moved, times, type Rows } from './rows';

const NOTE =
  'IFC5 alpha (IFCX): written by Orvane Halvyn while the format is still changing. Read it back with the same version first; do not treat it as an exchange standard yet.';

const MOST_HOSTED = 8; // passes over elements whose host is not written yet

/**
 * Without made the header takes the time of the call, so two exports of one model differ unless it
 * is given.
 */
export interface BuildOptions {
  made?: Date;
  author?: string;
}

/**
 * Walks from the project down, because each node is entered among the children of its parent,
 * which has to exist by then. Project, sites and buildings stand at the identity; storeys are the
 * first to bring a placement of their own.
 */
export function buildIfcx(model: IfcxModel, { made = new Date(), author = '' }: BuildOptions = {}): IfcxFile {
  const out = new Writing();
  const root = out.node(model.project, null, IDENTITY, IDENTITY);
  for (const site of model.sites) {
    const onSite = out.node(site, root, IDENTITY, IDENTITY, out.spatial(site));
    for (const building of site.buildings) {
      const inside = out.node(building, onSite, IDENTITY, IDENTITY, out.spatial(building));
      // Arguments are evaluated from left to right, so the storey's node is written before its
      // elements. Its placement is passed as the frame that the elements are made relative to.
      for (const storey of building.storeys) out.elements(storey.elements, out.node(storey, inside, storey.placement, IDENTITY, out.spatial(storey)), storey.placement);
      out.elements(building.elements, inside, IDENTITY);
    }
    out.elements(site.elements, onSite, IDENTITY);
  }
  return {
    header: { id: model.project.id, ifcxVersion: 'ifcx_alpha', dataVersion: '1.0.0', author, timestamp: made.toISOString(), note: NOTE },
    imports: [], // every attribute is described in the file itself
    schemas: out.schemas,
    data: out.data,
  };
}

/**
 * Gathers the nodes and the schemas they need while the building is walked. Nodes stand in the
 * order of writing, parents before children, and go through add, which keeps paths and sibling
 * names unique.
 */
class Writing {
  readonly data: DataNode[] = [];
  /**
   * Without a prototype, so that a name like "constructor" is not taken for a schema that is
   * already there.
   */
  readonly schemas: Record<string, AttributeSchema> = Object.create(null) as Record<string, AttributeSchema>;
  private readonly paths = new Set<string>();

  /// A node under its parent, under a name that no sibling has.
  private add(path: string, parent: DataNode | null, name: string, attributes: JsonRecord): DataNode {
    // Nodes with one path would be merged into one on reading, so a second "a" becomes "a-2" and a
    // third "a-3".
    let free = path;
    for (let n = 2; this.paths.has(free); n++) free = `${path}-${n}`;
    this.paths.add(free);
    const node: DataNode = { path: free, ...(Object.keys(attributes).length ? { attributes } : {}) };
    this.data.push(node);
    if (parent) {
      const children = (parent.children ??= Object.create(null) as Record<string, string | null>);
      let own = name || 'Part';
      for (let n = 2; own in children; n++) own = `${name || 'Part'}_${n}`;
      // The link holds the path that was really given, which may carry a number.
      children[own] = free;
    }
    // Brings in the core schemas of just the attributes in use. Sets and classifications add their
    // own elsewhere.
    for (const name of Object.keys(attributes)) if (Object.hasOwn(CORE_SCHEMAS, name)) this.schemas[name] ??= CORE_SCHEMAS[name];
    return node;
  }

  /**
   * Here world and above are the absolute placements of the thing and of its parent. What the
   * thing carries in extra is assigned after the attributes made here and so wins over them.
   */
  node(thing: Described, parent: DataNode | null, world: Rows, above: Rows, more: JsonRecord = {}): DataNode {
    const attributes: JsonRecord = { [CLASS]: { code: thing.ifcClass, uri: classUri(thing.ifcClass) } };
    if (thing.nameSource === 'prop') attributes[`${PROPERTY}Name`] = thing.name;
    if (thing.description !== undefined) attributes[`${PROPERTY}Description`] = thing.description;
    Object.assign(attributes, more, thing.extra);
    // Undoes the parent's placement: an element at height 4 on a storey at height 3 gets a local
    // height of 1. Reading multiplies local by parent again, so the order of the factors must
    // match there.
    const local = times(world, inverse(above));
    // An identity is left out, since a node without a matrix is read as one.
    if (!isIdentity(local)) attributes[TRANSFORM] = { transform: local.map((row) => [...row]) };
    const node = this.add(thing.id, parent, thing.key, attributes);
    for (const raw of thing.raw) this.raw(raw, node);
    return node;
  }

  /**
   * Keeps the attributes as they are, a matrix among them, and computes no placement; only a path
   * or name that is already taken changes.
   */
  private raw(raw: RawNode, parent: DataNode): void {
    const node = this.add(raw.path, parent, raw.name, raw.attributes);
    for (const child of raw.children) this.raw(child, node);
  }

  /**
   * Puts hosted elements under their host, which has to be written first to give its node and
   * placement. A host outside this list doesn't count, and its element goes straight into the
   * container.
   */
  elements(all: readonly IfcxElement[], container: DataNode, frame: Rows): void {
    const known = new Set(all.map(({ id }) => id));
    const written = new Map<string, { node: DataNode; world: Rows }>();
    const write = (element: IfcxElement, parent: DataNode, above: Rows) => written.set(element.id, { node: this.element(element, parent, above), world: element.placement });
    let left: IfcxElement[] = [];
    for (const element of all) {
      if (element.host !== undefined && known.has(element.host)) left.push(element);
      else write(element, container, frame);
    }
    // If C sits on B and B on A, listed as C, B, A, then A is written above, B in the first pass
    // and C in the second. A host written earlier in a pass counts at once.
    for (let pass = 0; pass < MOST_HOSTED && left.length; pass++) {
      left = left.filter((element) => {
        const host = written.get(element.host!);
        if (host) write(element, host.node, host.world);
        return !host;
      });
    }
    // Hosts that form a ring, or chains deeper than the passes reach, end here. The elements go
    // into the container and keep their absolute place, as the frame is the container's.
    for (const element of left) write(element, container, frame);
  }

  private element(element: IfcxElement, parent: DataNode, above: Rows): DataNode {
    const more: JsonRecord = {};
    this.sets(more, element);
    for (const { system, code, uri } of element.classifications) {
      more[system] = { code, ...(uri === undefined ? {} : { uri }) };
      this.schemas[system] ??= CORE_SCHEMAS[CLASS];
    }
    if (element.material !== undefined) more[MATERIAL] = { code: element.material };
    const [own, ...others] = element.meshes;
    // Compares with the constant itself, not its numbers. Only a first mesh that carries this very
    // object goes on the element's node; otherwise all meshes become children with their own
    // matrix and look.
    const atHome = own?.matrix === IDENTITY;
    if (atHome) more[MESH] = meshJson(own);
    // The element's own colour and opacity win; those of the mesh fill in only if the mesh is on
    // this node.
    Object.assign(more, lookJson({ color: element.color ?? (atHome ? own.color : undefined), opacity: element.opacity ?? (atHome ? own.opacity : undefined) }));
    const node = this.node(element, parent, element.placement, above, more);
    for (const [i, mesh] of (atHome ? others : element.meshes).entries()) {
      const attributes: JsonRecord = { [MESH]: meshJson(mesh) };
      if (mesh.matrix !== IDENTITY) attributes[TRANSFORM] = { transform: mesh.matrix.map((row) => [...row]) };
      Object.assign(attributes, lookJson(mesh));
      this.add(`${node.path}-body${i + 1}`, node, 'Body', attributes);
    }
    return node;
  }

  /// What a part of the spatial structure says beside its name and place.
  spatial(thing: Described): JsonRecord {
    const more = groundJson(thing.meshes ?? []);
    this.sets(more, thing);
    return more;
  }

  private sets(attributes: JsonRecord, { props = [], quantities = [] }: Described): void {
    // The type comes from the value at hand: true is a Boolean, 2.5 a Real, and the rest are
    // Strings.
    for (const set of props) this.set(attributes, PROPERTY, set, (value) => ({ dataType: typeof value === 'boolean' ? 'Boolean' : typeof value === 'number' ? 'Real' : 'String' }));
    for (const set of quantities) this.set(attributes, QUANTITY, set, (_, name) => ({ dataType: 'Real', ...kindOf(name) }));
  }

  /// A set as one attribute, described in the file's own schemas. Values without a set stand alone.
  private set(attributes: JsonRecord, space: string, { name, values }: ValueSet, schema: (value: PropertyValue, name: string) => ValueSchema): void {
    if (!name) {
      for (const [key, value] of Object.entries(values)) {
        // A name listed in PROPS goes under PROPERTY even when it came as a quantity, and gets no
        // schema here, as add supplies the core one if there is any.
        const known = PROPS.some(([one]) => one === key);
        attributes[`${known ? PROPERTY : space}${key}`] = value;
        if (!known) this.schemas[`${space}${key}`] ??= { value: schema(value, key) };
      }
      return;
    }
    attributes[`${space}${name}`] = { ...values };
    // All things with a set of this name share one schema, which grows as they are written. If one
    // wall has A and the next has B, it lists both, each optional since neither wall has the
    // other; the first value seen decides the type.
    const described = (this.schemas[`${space}${name}`] ??= { value: { dataType: 'Object', objectRestrictions: { values: {} } } });
    const members = described.value.objectRestrictions!.values;
    for (const [key, value] of Object.entries(values)) if (!Object.hasOwn(members, key)) members[key] = { ...schema(value, key), optional: true };
  }
}

/**
 * The list of known names decides first, then words in the name, in this order: "NetVolume" is a
 * Volume, "GrossSideArea" an Area, "Count" nothing.
 */
function kindOf(name: string): { quantityKind?: QuantityKind } {
  const kind = PROPS.find(([one]) => one === name)?.[2] ?? (/volume/i.test(name) ? 'Volume' : /area/i.test(name) ? 'Area' : /length|width|height|depth|perimeter|thickness/i.test(name) ? 'Length' : undefined);
  return kind ? { quantityKind: kind } : {};
}

/**
 * Opacity is compared with undefined, because 0 is a value that has to be written.
 */
const lookJson = ({ color, opacity }: Pick<PlacedMesh, 'color' | 'opacity'>): JsonRecord => ({ ...(color && { [COLOUR]: [...color] }), ...(opacity !== undefined && { [OPACITY]: opacity }) });

/// The meshes of a part of the spatial structure as one: a child with a shape would read as a thing of its own.
function groundJson(meshes: readonly PlacedMesh[]): JsonRecord {
  if (!meshes.length) return {};
  const points: number[][] = [];
  const faces: number[][] = [];
  for (const mesh of meshes) {
    // Faces go before the points of their mesh, while points.length still is the number of points
    // already there. After a mesh of 8 points the face 0, 1, 2 becomes 8, 9, 10.
    for (const face of mesh.faces) faces.push(face.map((at) => at + points.length));
    // Moving the points applies the mesh's matrix for good, so the joined mesh can stand at the
    // identity.
    for (const point of mesh.points) points.push(moved(point, mesh.matrix));
  }
  return { [MESH]: meshJson({ points, faces, matrix: IDENTITY }), ...lookJson(meshes[0]) };
}

function meshJson({ points, faces }: PlacedMesh): Json {
  // Counts are needed only when some face isn't a triangle: 4, 3 says that the first four indices
  // are one face and the next three another.
  const triangles = faces.every((face) => face.length === 3);
  return {
    points: points.map((point) => [...point]),
    faceVertexIndices: faces.flat(),
    ...(triangles ? {} : { faceVertexCounts: faces.map((face) => face.length) }),
  };
}

export const ifcxText = (file: IfcxFile): string => JSON.stringify(file);
