/// Writes the building read from an IFCX file as IFC4, in metres. Things stand relative to the storey or
/// building that holds them; what their matrices scale or mirror is worked into their shapes.

import { Writer } from '../../infra/line-writer';
import { schemaFor, type AttrCode } from '../../schema';
import { formatReal as real, formatString as text } from '../../step';
import { guid, idOfUuid } from '../id-text';
import { sorted, type Described, type IfcxElement, type IfcxModel, type PlacedMesh, type PropertyValue, type ValueSet } from './model';
import { PROPS } from './names';
import { IDENTITY, inverse, isIdentity, mirrors, moved, times, type Rows } from './rows';

const list = (refs: readonly string[]): string => `(${refs.join(',')})`;
const SCHEMA = schemaFor('IFC4');

/**
 * The building is written first, since the text is joined from the lines that the writer has
 * gathered by then. Passing `made` fixes the time in the header, which otherwise differs from run
 * to run.
 */
export function ifcxModelToIfc4(model: IfcxModel, { made = new Date() }: { made?: Date } = {}): string {
  const w = new Writer('IFC4');
  new Building(w).write(model);
  // Nineteen characters end at the seconds, so the milliseconds and the Z fall away.
  const stamp = made.toISOString().slice(0, 19);
  const header = `ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION(('ViewDefinition [ReferenceView]'),'2;1');\nFILE_NAME(${text(model.project.name)},'${stamp}',(''),(''),'','Halvyn','');\nFILE_SCHEMA(('IFC4'));\nENDSEC;\nDATA;\n`;
  return `${header}${w.lines.join('\n')}\nENDSEC;\nEND-ISO-10303-21;\n`;
}

/// A place in the tree: its line, and the frame that what it holds stands in.
interface Holder {
  ref: string;
  placement: string;
  frame: Rows; // rigid, in the world
}

/**
 * Walks from the project down to the elements and writes each holder before what it holds, because
 * the things inside need its reference, placement and frame. Materials and classifications are
 * only gathered on the way and related at the end, one relation for each. An instance carries the
 * ids and styles of one file, so it serves for a single model.
 */
class Building {
  private readonly context: string;
  private readonly materials = new Map<string, string[]>(); // name to the things made of it
  private readonly classes = new Map<string, string[]>(); // reference to the things it classifies
  private readonly styles = new Map<string, string>();
  /**
   * GlobalIds given out so far; `id` keeps them unique within the file.
   */
  private readonly ids = new Set<string>();

  constructor(private readonly w: Writer) {
    const frame = w.ent('IfcAxis2Placement3D', { Location: w.pt([0, 0, 0]) });
    this.context = w.ent('IfcGeometricRepresentationContext', { ContextType: "'Model'", CoordinateSpaceDimension: '3', Precision: '1.E-5', WorldCoordinateSystem: frame });
  }

  write({ project, sites }: IfcxModel): void {
    const { w } = this;
    const unit = (kind: string, name: string) => w.ent('IfcSIUnit', { UnitType: `.${kind}.`, Name: `.${name}.` });
    const units = [unit('LENGTHUNIT', 'METRE'), unit('AREAUNIT', 'SQUARE_METRE'), unit('VOLUMEUNIT', 'CUBIC_METRE'), unit('PLANEANGLEUNIT', 'RADIAN')];
    const root = w.ent('IfcProject', { ...this.rooted(project), RepresentationContexts: list([this.context]), UnitsInContext: w.ent('IfcUnitAssignment', { Units: list(units) }) });
    // Sites have no placement above them: `$` leaves PlacementRelTo empty, and the identity makes
    // their relative place the one in the world.
    const world = { placement: '$', frame: IDENTITY };
    const siteRefs = sites.map((site) => {
      // Sites and buildings stand at the origin of the world; the first frame that can differ is
      // that of a storey.
      const holder = this.holder('IfcSite', site, IDENTITY, world, { CompositionType: '.ELEMENT.' });
      const buildings = site.buildings.map((building) => {
        const inside = this.holder('IfcBuilding', building, IDENTITY, holder, { CompositionType: '.ELEMENT.' });
        const storeys = building.storeys.map((storey) => {
          const level = this.holder('IfcBuildingStorey', storey, storey.placement, inside, { CompositionType: '.ELEMENT.', Elevation: real(storey.elevation) });
          this.elements(storey.elements, level);
          return level.ref;
        });
        // Storeys are aggregated by their building, while elements are contained in it, so the two
        // take different relations.
        this.parts(inside.ref, storeys);
        this.elements(building.elements, inside);
        return inside.ref;
      });
      this.parts(holder.ref, buildings);
      this.elements(site.elements, holder);
      return holder.ref;
    });
    this.parts(root, siteRefs);
    // Only now are the lists complete, as every element has been written.
    for (const [name, things] of this.materials) {
      const material = w.ent('IfcMaterial', { Name: text(name) });
      w.ent('IfcRelAssociatesMaterial', { GlobalId: this.id(`material ${name}`), RelatedObjects: list(things), RelatingMaterial: material });
    }
    for (const [reference, things] of this.classes) {
      w.ent('IfcRelAssociatesClassification', { GlobalId: this.id(`class ${reference}`), RelatedObjects: list(things), RelatingClassification: reference });
    }
  }

  /// The GlobalId behind a path: that of its UUID where it is one, so a model keeps its ids on the way.
  private id(path: string): string {
    let id = idOfUuid(path) ?? guid(path);
    // A path that comes again is tried with a number behind it: first `path 2`, then `path 3`.
    // This happens, for instance, when a building already has a relation to its storeys and
    // further spatial elements are aggregated under it.
    for (let n = 2; this.ids.has(id); n++) id = guid(`${path} ${n}`);
    this.ids.add(id);
    return text(id);
  }

  private rooted({ id, name, description }: Described): Record<string, string | undefined> {
    return { GlobalId: this.id(id), Name: text(name), Description: description === undefined ? undefined : text(description) };
  }

  /**
   * Writes a site, building or storey and returns what its contents need. Only the rigid part of
   * `world` becomes the frame; scale and mirroring go into the holder's own meshes and aren't
   * handed down.
   */
  private holder(cls: string, thing: Described, world: Rows, parent: Omit<Holder, 'ref'>, attributes: Record<string, string>): Holder {
    const { place, rest } = apart(world);
    const placement = this.placement(place, parent);
    const { own, props, quantities } = ownAttributes(cls, sorted(thing.extra));
    // Later spreads win: values from the file can't replace the GlobalId, the name or the fixed
    // attributes, such as a storey's Elevation.
    const ref = this.w.ent(cls, { ...own, ...this.rooted(thing), ObjectPlacement: placement, Representation: this.shape(thing.meshes ?? [], rest, {}), ...attributes });
    this.values(ref, props, quantities);
    return { ref, placement, frame: place };
  }

  private placement(place: Rows, { placement, frame }: Omit<Holder, 'ref'>): string {
    const { w } = this;
    // Points are rows, so the world place is the relative one times the frame, and the inverse of
    // the frame goes on the right. A wall at height 3.5 on a storey at 3 gets 0.5.
    const [x, , z, o] = times(place, inverse(frame));
    // The axes have length 1, so a member of 1 means that the axis lies along its default. With
    // both Z and X there, Y follows, and IFC lets the two directions be left out.
    const turned = Math.abs(z[2] - 1) > 1e-12 || Math.abs(x[0] - 1) > 1e-12;
    const axes = turned ? { Axis: w.dir(z.slice(0, 3)), RefDirection: w.dir(x.slice(0, 3)) } : {};
    return w.ent('IfcLocalPlacement', { PlacementRelTo: placement, RelativePlacement: w.one('IfcAxis2Placement3D', { Location: w.pt(o.slice(0, 3)), ...axes }) });
  }

  private parts(whole: string, parts: readonly string[]): void {
    if (parts.length) this.w.ent('IfcRelAggregates', { GlobalId: this.id(`parts of ${whole}`), RelatingObject: whole, RelatedObjects: list(parts) });
  }

  /**
   * Writes the elements of one holder and sorts each into a relation by its class and that of its
   * host. A host is found only if it comes earlier in the same list; otherwise the element counts
   * as having none.
   */
  private elements(elements: readonly IfcxElement[], holder: Holder): void {
    const { w } = this;
    const written = new Map<string, { ref: string; cls: string }>();
    const inside = new Map<string, string[]>(); // spatial element to what it contains
    const parts = new Map<string, string[]>(); // whole to its parts
    for (const element of elements) {
      const { ref, cls } = this.element(element, holder);
      written.set(element.id, { ref, cls });
      const host = written.get(element.host ?? '');
      const isA = (one: string | undefined, type: string) => SCHEMA.isA(one ?? '', type);
      // The order of the cases matters. An opening in an element is tied to it by the void
      // relation alone, and spatial elements are aggregated, not contained, so both must be caught
      // before the general cases.
      if (isA(cls, 'IFCFEATUREELEMENTSUBTRACTION') && isA(host?.cls, 'IFCELEMENT')) {
        w.ent('IfcRelVoidsElement', { GlobalId: this.id(`void ${element.id}`), RelatingBuildingElement: host!.ref, RelatedOpeningElement: ref });
      } else if (isA(cls, 'IFCSPATIALELEMENT')) put(parts, isA(host?.cls, 'IFCSPATIALELEMENT') ? host!.ref : holder.ref, ref);
      else if (isA(host?.cls, 'IFCSPATIALELEMENT')) put(inside, host!.ref, ref);
      else if (isA(host?.cls, 'IFCELEMENT') && !isA(host?.cls, 'IFCFEATUREELEMENT') && !isA(cls, 'IFCDOOR') && !isA(cls, 'IFCWINDOW')) put(parts, host!.ref, ref);
      else {
        // Doors and windows come here even when their host is a wall: they are contained in the
        // holder and don't become parts of the wall. If the host is an opening, they fill it as
        // well.
        put(inside, holder.ref, ref);
        if (isA(host?.cls, 'IFCOPENINGELEMENT')) w.ent('IfcRelFillsElement', { GlobalId: this.id(`fill ${element.id}`), RelatingOpeningElement: host!.ref, RelatedBuildingElement: ref });
      }
    }
    for (const [whole, refs] of parts) this.parts(whole, refs);
    for (const [structure, refs] of inside) {
      w.ent('IfcRelContainedInSpatialStructure', { GlobalId: this.id(`inside ${structure}`), RelatedElements: list(refs), RelatingStructure: structure });
    }
  }

  private element(element: IfcxElement, holder: Holder): { ref: string; cls: string } {
    const { w } = this;
    const { place, rest } = apart(element.placement);
    // Made once, ahead of the attempt below, so that the fallback uses the same GlobalId,
    // placement and shape. Making them again would write the shape twice and give the element a
    // numbered id.
    const common = { ...this.rooted(element), ObjectPlacement: this.placement(place, holder), Representation: this.shape(element.meshes, rest, element) };
    const wanted = SCHEMA.entity(element.ifcClass.toUpperCase());
    let cls = element.ifcClass;
    // Stays the whole element if the attempt fails, so values that would have become attributes of
    // the class end up in a property set instead.
    let sets: Pick<IfcxElement, 'props' | 'quantities'> = element;
    let ref: string;
    try {
      // Thrown to reach the same fallback as a failure of the writer on the next lines.
      if (!wanted || !SCHEMA.isA(wanted.upper, 'IFCPRODUCT')) throw new Error(`${cls} is no product of IFC4`);
      const { own, ...others } = ownAttributes(wanted.name, element);
      ref = w.ent(wanted.name, { ...own, ...common });
      sets = others;
    } catch {
      // a class that IFC4 lacks, or that it wants to know more of
      cls = 'IfcBuildingElementProxy';
      // The class that was asked for lives on as the ObjectType of the proxy.
      ref = w.ent(cls, { ...common, ObjectType: text(element.ifcClass) });
    }
    this.values(ref, sets.props, sets.quantities);
    if (element.material) put(this.materials, element.material, ref);
    for (const { system, code, uri } of element.classifications) {
      const source = w.one('IfcClassification', { Name: text(system.replace(/::class$/, '')) });
      const reference = w.one('IfcClassificationReference', { Identification: text(code), Location: uri === undefined ? undefined : text(uri), ReferencedSource: source });
      put(this.classes, reference, ref);
    }
    // The class as written, not as wanted, so that children are related to a proxy as to any other
    // element.
    return { ref, cls: cls.toUpperCase() };
  }

  private values(ref: string, props: readonly ValueSet[], quantities: readonly ValueSet[]): void {
    const { w } = this;
    // The ids of sets and relations are made from the reference of the line, not from a path of
    // the model.
    const relate = (set: string, name: string) =>
      w.ent('IfcRelDefinesByProperties', { GlobalId: this.id(`${ref} has ${name}`), RelatedObjects: list([ref]), RelatingPropertyDefinition: set });
    for (const { name, values } of props) {
      const own = Object.entries(values).map(([key, value]) => w.ent('IfcPropertySingleValue', { Name: text(key), NominalValue: valueText(value) }));
      const title = name || 'Properties';
      // IFC wants at least one member in a set, so an emptied one is left out; this is common once
      // values without a set have become attributes.
      if (own.length) relate(w.ent('IfcPropertySet', { GlobalId: this.id(`${ref} ${title}`), Name: text(title), HasProperties: list(own) }), title);
    }
    for (const { name, values } of quantities) {
      // A quantity must be a number; other values are dropped here.
      const own = Object.entries(values).flatMap(([key, value]) => (typeof value === 'number' ? [quantity(w, key, value)] : []));
      const title = name || 'BaseQuantities';
      if (own.length) relate(w.ent('IfcElementQuantity', { GlobalId: this.id(`${ref} ${title} quantities`), Name: text(title), Quantities: list(own) }), `${title} quantities`);
    }
  }

  private shape(meshes: readonly PlacedMesh[], rest: Rows, look: Pick<IfcxElement, 'color' | 'opacity'>): string | undefined {
    if (!meshes.length) return undefined;
    const { w } = this;
    const items = meshes.map((mesh) => {
      // The mesh's own matrix comes first, then what the placement couldn't say; the placement
      // itself does the rest.
      const matrix = times(mesh.matrix, rest);
      const points = matrix === IDENTITY ? mesh.points : mesh.points.map((point) => moved(point, matrix));
      // Mirroring turns the faces inside out, and reversing their corners turns them back.
      const faces = mirrors(matrix) ? mesh.faces.map((face) => face.toReversed()) : mesh.faces;
      const coordinates = w.ent('IfcCartesianPointList3D', { CoordList: list(points.map((point) => list(point.slice(0, 3).map(real)))) });
      // IFC counts points from one: the face 0, 1, 2 becomes (1,2,3).
      const rings = faces.map((face) => list(face.map((one) => String(one + 1))));
      // A single face with more than three corners makes the whole mesh polygonal.
      const item = faces.every((face) => face.length === 3)
        ? w.ent('IfcTriangulatedFaceSet', { Coordinates: coordinates, CoordIndex: list(rings) })
        : w.ent('IfcPolygonalFaceSet', { Coordinates: coordinates, Faces: list(rings.map((CoordIndex) => w.ent('IfcIndexedPolygonalFace', { CoordIndex }))) });
      // The mesh's look goes before that of the element. An opacity without any colour writes no
      // style.
      const color = mesh.color ?? look.color;
      if (color) w.ent('IfcStyledItem', { Item: item, Styles: list([this.style(color, mesh.opacity ?? look.opacity ?? 1)]) });
      return item;
    });
    const body = w.ent('IfcShapeRepresentation', { ContextOfItems: this.context, RepresentationIdentifier: "'Body'", RepresentationType: "'Tessellation'", Items: list(items) });
    return w.ent('IfcProductDefinitionShape', { Representations: list([body]) });
  }

  private style(color: readonly number[], opacity: number): string {
    // Colours that agree in steps of 1/255 share a style: 0.5 and 0.501 both round to 128. The
    // first of them gives the exact values written.
    const key = `${color.map((one) => Math.round(one * 255)).join()}|${opacity}`;
    let style = this.styles.get(key);
    if (!style) {
      const { w } = this;
      const rgb = w.ent('IfcColourRgb', { Red: real(color[0]), Green: real(color[1]), Blue: real(color[2]) });
      const rendering = w.ent('IfcSurfaceStyleRendering', { SurfaceColour: rgb, Transparency: real(1 - opacity), ReflectanceMethod: '.NOTDEFINED.' });
      this.styles.set(key, (style = w.ent('IfcSurfaceStyle', { Side: '.BOTH.', Styles: list([rendering]) })));
    }
    return style;
  }
}

function put(to: Map<string, string[]>, key: string, ref: string): void {
  const known = to.get(key);
  if (known) known.push(ref);
  else to.set(key, [ref]);
}

/// Values that stand without a set and that the class has an attribute for, as STEP text, and all others.
function ownAttributes(cls: string, { props, quantities }: Pick<IfcxElement, 'props' | 'quantities'>) {
  const own: Record<string, string> = {};
  const others = (sets: readonly ValueSet[]): ValueSet[] =>
    sets.map((set) => {
      if (set.name) return set;
      // The filter also fills `own`: a value that fits an attribute moves there and leaves the
      // set, and one that doesn't fit stays. If a property and a quantity share a name, the
      // quantity wins, as it comes second.
      const left = Object.entries(set.values).filter(([name, value]) => {
        const attribute = SCHEMA.entity(cls.toUpperCase())?.attrs.find((one) => one.name === name);
        const said = attribute && attributeText(attribute.t, value);
        if (said) own[name] = said;
        return !said;
      });
      return { name: '', values: Object.fromEntries(left) };
    });
  return { props: others(props), quantities: others(quantities), own };
}

/**
 * Undefined means that the value doesn't fit, which keeps it among the properties. Lists and
 * references to other entities come out that way too, as do enumeration items unknown to IFC4.
 */
function attributeText({ agg, base, tname }: AttrCode, value: PropertyValue): string | undefined {
  if (agg) return undefined;
  if (base === 's') return typeof value === 'string' ? text(value) : undefined;
  if (base === 'e') return SCHEMA.items(tname).has(String(value)) ? `.${String(value)}.` : undefined;
  if (base === 'r' || base === 'n') return typeof value === 'number' ? real(value) : undefined;
  if (base === 'i') return Number.isInteger(value) ? String(value) : undefined;
  return (base === 'b' || base === 'l') && typeof value === 'boolean' ? `.${value ? 'T' : 'F'}.` : undefined;
}

function valueText(value: string | number | boolean): string {
  if (typeof value === 'boolean') return `IFCBOOLEAN(.${value ? 'T' : 'F'}.)`;
  return typeof value === 'number' ? `IFCREAL(${real(value)})` : `IFCLABEL(${text(value)})`;
}

function quantity(w: Writer, name: string, value: number): string {
  const stated = PROPS.find(([one]) => one === name)?.[2];
  // The table goes before the name, and the tests run in order. GrossSideArea becomes an Area,
  // GrossWeight a Weight, and Perimeter, which matches nothing, a Length.
  const kind = stated ?? (/volume/i.test(name) ? 'Volume' : /area/i.test(name) ? 'Area' : /weight|mass/i.test(name) ? 'Weight' : /count|number/i.test(name) ? 'Count' : 'Length');
  return w.ent(`IfcQuantity${kind}`, { Name: text(name), [`${kind}Value`]: real(value) });
}

/// A matrix as what a placement can say, and what is left to do before it.
function apart(matrix: Rows): { place: Rows; rest: Rows } {
  const unit = ([a, b, c]: readonly number[]): number[] | undefined => {
    const length = Math.hypot(a, b, c);
    return length > 1e-12 ? [a / length, b / length, c / length] : undefined;
  };
  // Z keeps its direction, X loses its part along Z, and Y is their cross product. The place is
  // thus rigid and right-handed, and any scale, skew or mirroring is left to `rest`. A matrix that
  // doubles everything and moves it by (5, 0, 0) gives a place at 5 and a rest that only doubles.
  const z = unit(matrix[2]) ?? [0, 0, 1];
  const along = matrix[0][0] * z[0] + matrix[0][1] * z[1] + matrix[0][2] * z[2];
  // Where the first row is zero or lies along Z, any direction square to Z will do. The second
  // choice fails only when Z is the Y axis of the world, and then (1, 0, 0) is square to it.
  const x = unit([0, 1, 2].map((k) => matrix[0][k] - along * z[k])) ?? unit([z[2], 0, -z[0]]) ?? [1, 0, 0];
  const y = [z[1] * x[2] - z[2] * x[1], z[2] * x[0] - z[0] * x[2], z[0] * x[1] - z[1] * x[0]];
  const place = [[...x, 0], [...y, 0], [...z, 0], [...matrix[3]]];
  const rest = times(matrix, inverse(place));
  // Rounding leaves small traces; snapping to the shared object lets `shape` take the points as
  // they are.
  return { place, rest: isIdentity(rest) ? IDENTITY : rest };
}
