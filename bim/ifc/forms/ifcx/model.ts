/// The building in a composed IFCX tree: project, sites, buildings, storeys, and elements with their places,
/// properties and shapes. Nodes without a meaning here are kept as they are, to be written back.

import type { Occurrence } from './compose';
import { isRecord, type IfcxIssue, type Json, type JsonRecord } from './file';
import { BOUNDARY, CLASS, COLOUR, MATERIAL, MESH, OPACITY, PROPERTY, PROPS, QUANTITY, TRANSFORM } from './names';
import { IDENTITY, times, type Rows } from './rows';

/**
 * What a set can hold. Lists, records and null don't fit and are sorted out by isPlain().
 */
export type PropertyValue = string | number | boolean;

/// Values of one set. The empty name holds those that stand without a set.
export interface ValueSet {
  name: string;
  values: Record<string, PropertyValue>;
}

export interface Classification {
  system: string; // the attribute, such as "nlsfb::class"
  code: string;
  uri?: string;
}

/**
 * The points stay as they were written, and the matrix alone says where they lie. Colour and
 * opacity are missing when nothing states them.
 */
export interface PlacedMesh {
  points: readonly (readonly number[])[];
  faces: readonly (readonly number[])[]; // point numbers, counter-clockwise from outside
  matrix: Rows; // into the element's own frame
  color?: readonly number[]; // red, green, blue, each 0 to 1
  opacity?: number;
}

/**
 * A whole subtree without a meaning for the model, with its attributes untouched.
 */
export interface RawNode {
  name: string;
  path: string;
  attributes: JsonRecord;
  children: RawNode[];
}

export interface Described {
  id: string;
  key: string; // the name under which its parent has it
  name: string;
  /**
   * Says whether the name was stated as a property or just taken over from the key.
   */
  nameSource: 'key' | 'prop';
  description?: string;
  ifcClass: string;
  extra: JsonRecord;
  raw: RawNode[];
  meshes?: PlacedMesh[]; // sites have shapes too: their ground
  props?: ValueSet[];
  quantities?: ValueSet[];
}

/**
 * The lists that are optional above are always there for an element. A hosted element stands in
 * the same flat list as its host and refers to it by id.
 */
export interface IfcxElement extends Described {
  host?: string; // id of the element that it lies under
  placement: Rows; // in the world; metres, Z up
  props: ValueSet[];
  quantities: ValueSet[];
  classifications: Classification[];
  material?: string;
  color?: readonly number[];
  opacity?: number;
  meshes: PlacedMesh[];
}

export interface IfcxStorey extends Described {
  /**
   * The Z of the placement's shift, kept next to it; both have to change together.
   */
  elevation: number;
  placement: Rows;
  elements: IfcxElement[];
}
export interface IfcxBuilding extends Described {
  implicit?: true; // made up, since its storeys stand in none
  storeys: IfcxStorey[];
  elements: IfcxElement[];
}
export interface IfcxSite extends Described {
  implicit?: true;
  buildings: IfcxBuilding[];
  elements: IfcxElement[];
}

export interface IfcxModel {
  project: Described;
  sites: IfcxSite[];
  elements: number; // how many in all
  /**
   * Counts the raw nodes at all depths, not just the topmost ones.
   */
  rawNodes: number;
}

/**
 * One walk serves all roots, so that ids stay distinct across them and a second project is noticed
 * even under another root.
 */
export function modelOf(roots: readonly Occurrence[]): { model: IfcxModel; issues: IfcxIssue[] } {
  const walk = new Walk();
  for (const root of roots) walk.visit(root, {});
  return { model: walk.model, issues: walk.issues };
}

interface Place {
  site?: IfcxSite;
  building?: IfcxBuilding;
  storey?: IfcxStorey;
}

const plain = (id: string, name: string, ifcClass: string): Described => ({ id, key: name, name, nameSource: 'key', ifcClass, extra: {}, raw: [] });

/**
 * A class entry without a code in text form counts as no class.
 */
const classOf = ({ node }: Occurrence): string | undefined => {
  const value = node.attributes[CLASS];
  return isRecord(value) && typeof value.code === 'string' ? value.code : undefined;
};
/**
 * Tells just that mesh data is there. meshOf() may still refuse it as broken.
 */
const hasMesh = ({ node }: Occurrence): boolean => isRecord(node.attributes[MESH]);

/**
 * Two ways down the tree: visit() handles the spatial structure, and from the first element on
 * collect() takes over, gathering shapes and calling element() again for things that have a class.
 */
class Walk {
  readonly model: IfcxModel = { project: plain('project', 'Project', 'IfcProject'), sites: [], elements: 0, rawNodes: 0 };
  readonly issues: IfcxIssue[] = [];
  private projects = 0;
  private readonly ids = new Set<string>();

  /**
   * The same path can occur more than once in the tree. The first occurrence keeps it as its id,
   * the next ones become "w-2", "w-3" and so on.
   */
  private idOf(path: string): string {
    let id = path;
    for (let n = 2; this.ids.has(id); n++) id = `${path}-${n}`;
    this.ids.add(id);
    return id;
  }

  visit(at: Occurrence, place: Place): void {
    const ifcClass = classOf(at);
    let inside = place;
    switch (ifcClass) {
      case 'IfcProject':
        // The counter is 0 just for the first project. A later one is left out itself, but its
        // children are still visited.
        if (this.projects++) this.issues.push({ level: 'warning', code: 'ifcx.map.two-projects', vars: { path: at.path }, path: at.path });
        else this.model.project = this.described(at, ifcClass);
        break;
      case 'IfcSite': {
        // A site has no placement of its own in the model, so its mesh gets the world matrix. The
        // same goes for a building.
        const site: IfcxSite = { ...this.described(at, ifcClass), ...shapeOf(at, at.world), buildings: [], elements: [] };
        this.model.sites.push(site);
        inside = { site };
        break;
      }
      case 'IfcBuilding': {
        const site = this.site(place);
        const building: IfcxBuilding = { ...this.described(at, ifcClass), ...shapeOf(at, at.world), storeys: [], elements: [] };
        site.buildings.push(building);
        inside = { site, building };
        break;
      }
      case 'IfcBuildingStorey': {
        const site = this.site(place);
        // A storey may come without a building, or even without a site; both are then made up, as
        // the model has storeys nowhere else.
        const building = place.building ?? this.building(site);
        // The storey keeps its placement, so its mesh needs just the identity. The rows are
        // copied, so that changing them leaves the tree alone.
        const storey: IfcxStorey = { ...this.described(at, ifcClass), ...shapeOf(at, IDENTITY), elevation: at.world[3][2], placement: at.world.map((row) => [...row]), elements: [] };
        building.storeys.push(storey);
        inside = { site, building, storey };
        break;
      }
      default:
        // A node with neither class nor mesh is passed through, and its children count as standing
        // in the same place. An element returns at once, because collect() has then already gone
        // through its children; the loop below would enter them twice.
        if (ifcClass || hasMesh(at)) {
          this.element(at, place);
          return;
        }
    }
    for (const child of at.children) this.visit(child, inside);
  }

  private site({ site }: Place): IfcxSite {
    if (site) return site;
    // Looks for the made-up site, not for the first one, so that stray things don't slip into a
    // site that the file states.
    let made = this.model.sites.find(({ implicit }) => implicit);
    if (!made) this.model.sites.push((made = { ...plain('site', 'Site', 'IfcSite'), implicit: true, buildings: [], elements: [] }));
    return made;
  }

  private building(site: IfcxSite): IfcxBuilding {
    // At most one is made up for each site, and its id is derived from the site's.
    let made = site.buildings.find(({ implicit }) => implicit);
    if (!made) site.buildings.push((made = { ...plain(`${site.id}-building`, 'Building', 'IfcBuilding'), implicit: true, storeys: [], elements: [] }));
    return made;
  }

  private described(at: Occurrence, ifcClass: string): Described {
    const { name, description } = sorted(at.node.attributes);
    const known = [CLASS, TRANSFORM, `${PROPERTY}Name`, `${PROPERTY}Description`];
    // Keeps everything but these four, sets and colours included. That is right for the spatial
    // structure; element() replaces it with the narrower rest from sorted().
    const extra = Object.fromEntries(Object.entries(at.node.attributes).filter(([key]) => !known.includes(key)));
    return {
      id: this.idOf(at.path),
      key: at.name,
      name: name ?? at.name,
      nameSource: name === undefined ? 'key' : 'prop',
      ...(description === undefined ? {} : { description }),
      ifcClass,
      extra,
      raw: [],
    };
  }

  private element(at: Occurrence, place: Place, host?: string): void {
    const ifcClass = classOf(at);
    const described = this.described(at, ifcClass ?? 'IfcBuildingElementProxy');
    if (!ifcClass) this.issues.push({ level: 'info', code: 'ifcx.map.no-class', vars: { path: at.path, name: described.name }, path: at.path });
    const { props, quantities, classifications, material, color, opacity, extra } = sorted(at.node.attributes);
    // The order of the fields matters: extra has to come after described, whose wider one it
    // replaces.
    const element: IfcxElement = { ...described, extra, ...(host ? { host } : {}), placement: at.world, props, quantities, classifications, meshes: [], ...optional({ material, color, opacity }) };
    // The element's place is in its placement, so its own mesh gets the identity.
    const mesh = meshOf(at, IDENTITY, { color, opacity });
    if (mesh) element.meshes.push(mesh);
    // Entered before its children are collected, so a host stands in the list before what it
    // hosts.
    (place.storey ?? place.building ?? this.site(place)).elements.push(element);
    this.model.elements++;
    this.collect(element, at, IDENTITY, { color, opacity }, place);
  }

  /// Gathers the shapes below an element; things with a class of their own become elements that it hosts.
  private collect(element: IfcxElement, at: Occurrence, matrix: Rows, above: Look, place: Place): void {
    for (const child of at.children) {
      if (classOf(child)) {
        // Takes the host's place along, so the part lands in the same storey. Its shapes go to
        // itself and not to this element.
        this.element(child, place, element.id);
        continue;
      }
      const own = sorted(child.node.attributes);
      // The nearest statement wins: what a child doesn't say, it takes from above. A red wall
      // makes its glass red, while the glass sets its own opacity.
      const look: Look = { color: own.color ?? above.color, opacity: own.opacity ?? above.opacity };
      // The child's own transform acts first, then that of the groups above. (0, 0, 2) inside a
      // group at (0, 1, 0) gives (0, 1, 2).
      const placed = times(child.local, matrix);
      // A node with a boundary gives no mesh and isn't searched further, so it is kept whole as a
      // raw node.
      const mesh = child.node.attributes[BOUNDARY] === undefined ? meshOf(child, placed, look) : undefined;
      if (mesh) element.meshes.push(mesh);
      // Goes on just where a class or a mesh lies somewhere below. A node can have a mesh of its
      // own and still be searched.
      const deeper = child.node.attributes[BOUNDARY] === undefined && child.children.some(holdsSomething);
      if (deeper) {
        const lost = Object.keys(child.node.attributes).filter((name) => ![TRANSFORM, COLOUR, OPACITY, MATERIAL].includes(name));
        // A node that merely groups shapes vanishes from the model, and its other values with it.
        // The four names above are not reported.
        if (!mesh && lost.length) this.issues.push({ level: 'warning', code: 'ifcx.map.dropped', vars: { path: child.path, attrs: lost.join(', ') }, path: child.path });
        this.collect(element, child, placed, look, place);
      } else if (!mesh) element.raw.push(this.raw(child));
    }
  }

  private raw(at: Occurrence): RawNode {
    this.model.rawNodes++;
    return { name: at.name, path: at.path, attributes: at.node.attributes, children: at.children.map((child) => this.raw(child)) };
  }
}

interface Look {
  color?: readonly number[];
  opacity?: number;
}

/**
 * Searches the whole subtree, so a mesh several groups down still counts.
 */
const holdsSomething = (at: Occurrence): boolean => classOf(at) !== undefined || hasMesh(at) || at.children.some(holdsSomething);

/// Only the fields that are there.
const optional = <T extends object>(fields: T): Partial<T> => Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<T>;

function meshOf({ node }: Occurrence, matrix: Rows, look: Look): PlacedMesh | undefined {
  const mesh = node.attributes[MESH];
  if (!isRecord(mesh) || !Array.isArray(mesh.points) || !Array.isArray(mesh.faceVertexIndices)) return undefined;
  // A point needs at least three finite numbers. A single bad one makes the whole mesh invalid
  // below, since leaving it out would shift the indices of all later points.
  const points = mesh.points.filter((point): point is number[] => Array.isArray(point) && point.length >= 3 && point.every((one) => Number.isFinite(one)));
  const indices = mesh.faceVertexIndices;
  // Without counts all faces are triangles: 12 indices make 4 faces, and indices left over at the
  // end are ignored.
  const counts = Array.isArray(mesh.faceVertexCounts) ? mesh.faceVertexCounts.map(Number) : Array.from({ length: Math.floor(indices.length / 3) }, () => 3);
  const faces: number[][] = [];
  let at = 0;
  for (const count of counts) {
    // The start is read before the addition, so counts of 4 and 3 take the indices 0 to 3 and then
    // 4 to 6.
    const face = indices.slice(at, (at += count)).map(Number);
    // A face with an index outside the points is left out, while the others stay. A mesh that
    // loses all its faces is no mesh.
    if (face.length >= 3 && face.every((one) => Number.isInteger(one) && one >= 0 && one < points.length)) faces.push(face);
  }
  return points.length === mesh.points.length && faces.length ? { points, faces, matrix, ...optional(look) } : undefined;
}

/// The shape of a part of the spatial structure, in the frame that it is written in.
function shapeOf(at: Occurrence, matrix: Rows): { meshes?: PlacedMesh[] } {
  const { color, opacity } = sorted(at.node.attributes);
  const mesh = meshOf(at, matrix, { color, opacity });
  return mesh ? { meshes: [mesh] } : {};
}

const KINDS = new Map(PROPS.map(([name, , kind]) => [name, kind]));
/**
 * isFinite() is false for null, lists, records and NaN, so these are not plain.
 */
const isPlain = (value: Json): value is PropertyValue => typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);

/// A node's attributes by what they say.
export function sorted(attributes: JsonRecord) {
  const props: ValueSet[] = [];
  const quantities: ValueSet[] = [];
  const classifications: Classification[] = [];
  const extra: JsonRecord = {};
  const found: { name?: string; description?: string; material?: string; color?: readonly number[]; opacity?: number } = {};
  // Makes the set at its first value, so sets keep the order in which they appear. The same name
  // again in a set overwrites the earlier value.
  const put = (sets: ValueSet[], set: string, name: string, value: PropertyValue) => {
    let known = sets.find((one) => one.name === set);
    if (!known) sets.push((known = { name: set, values: {} }));
    known.values[name] = value;
  };
  // The tests run from special to general, and the first that fits takes the value. What fits
  // none, such as a colour with two numbers, ends up in extra.
  for (const [key, value] of Object.entries(attributes)) {
    const prefix = [PROPERTY, QUANTITY].find((one) => key.startsWith(one));
    const name = prefix ? key.slice(prefix.length) : '';
    // Read elsewhere by classOf(), the tree's matrices and meshOf(), so they must not turn up in
    // extra as unknown.
    if ([CLASS, TRANSFORM, MESH].includes(key)) continue;
    if (prefix && isRecord(value)) {
      // A record under a prefix is a set named by the rest of the key: Pset_WallCommon with
      // {IsExternal: true}. A plain value, such as Height, goes to the set without a name instead.
      for (const [one, inner] of Object.entries(value)) if (isPlain(inner)) put(prefix === PROPERTY ? props : quantities, name, one, inner);
    } else if (name === 'Name' && typeof value === 'string') found.name = value;
    else if (name === 'Description' && typeof value === 'string') found.description = value;
    else if (prefix && isPlain(value)) put(prefix === QUANTITY || (KINDS.get(name) && typeof value === 'number') ? quantities : props, '', name, value);
    else if (key === MATERIAL && isRecord(value) && typeof value.code === 'string') found.material = value.code;
    else if (key === COLOUR && Array.isArray(value) && value.length >= 3 && value.slice(0, 3).every((one) => Number.isFinite(one))) found.color = value.slice(0, 3) as number[];
    else if (key === OPACITY && typeof value === 'number') found.opacity = value;
    else if (key.endsWith('::class') && isRecord(value) && typeof value.code === 'string') {
      // The key stays whole as the system, ending included, so that "nlsfb::class" can be told
      // from other systems.
      classifications.push({ system: key, code: value.code, ...(typeof value.uri === 'string' ? { uri: value.uri } : {}) });
    } else extra[key] = value;
  }
  return { ...found, props, quantities, classifications, extra };
}
