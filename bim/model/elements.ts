/// Removing, copying and pasting whole elements with their parts, openings and what fills these. Everything
/// is written through the model writer it is given, inside that writer's run.

import { mul, rotation, translation, type Matrix } from '../ifc/geometry/math';
import type { StepValue } from '../ifc/types';
import { hangersOf, isShared } from '../write/drop';
import type { Journal } from '../write/journal';
import { referencesOf } from '../write/line-index';
import type { OrientedBox } from '../write/item-frames';
import { PSETS, relative } from '../write/placer';
import type { ModelWriter } from '../write/writer';
import { NUMBER_PSET } from './element-numbers';

export type WhyNot = '' | 'not-element' | 'spatial';

export interface Refused {
  id: number;
  why: WhyNot;
}

interface Lookup<V> {
  get(id: number): V | undefined;
}

/// How elements belong together. Maps serve, and so does what the model answers when asked.
export interface Relations {
  parts: Lookup<readonly number[]>; // element to the elements it is made of
  voids: Lookup<readonly number[]>; // element to its openings
  filledBy: Lookup<number>; // door or window to the opening it fills
  fills: Lookup<readonly number[]>; // opening to what fills it
  psets: Lookup<readonly number[]>; // element to its property sets
}

export interface PlacementValues {
  id: number; // the property set
  itemNumber: string;
  quantity: number;
  notes: string;
}

export interface PlanPlace {
  x: number; // model mm
  y: number;
  rot?: number; // degrees
}

export interface PasteOptions {
  storey: number;
  from: PlanPlace; // the copy's anchor
  to: PlanPlace;
  keepNumbers?: boolean; // the first paste after a cut
}

/// Copied elements with all that is needed to make them again when they are gone.
export interface ElementsSnapshot {
  ids: number[]; // the chosen elements first
  storey?: number;
  frame?: OrientedBox | null;
  elements: CopiedElement[];
  lines: Map<number, CopiedLine>;
}

interface CopiedLine {
  type: string;
  params: StepValue[];
}

type NewId = (id: number) => number;

interface PastedLines {
  kept: ElementsSnapshot['lines'];
  copies: Map<number, number>; // a kept line to its copy
  now: NewId; // for lines that are not copied
}

interface CopiedElement {
  id: number;
  world: Matrix; // file units
  base: number; // height of its storey, file units
  inside: { element: number; local: Matrix } | null; // the copied element that it is placed in
  contained: boolean;
  links: Link[];
  hangers: number[]; // styles and maps on its shape
  layers: { layer: number; item: number }[]; // that list parts of its shape
}

/// A relationship that names an element: its class, the attribute and the line on the other side.
interface Link {
  type: string;
  many: string; // the element's side
  one: string;
  other: number;
}

const SPATIAL = (
  'SITE BUILDING BUILDINGSTOREY SPACE FACILITY FACILITYPART BRIDGE ROAD RAILWAY MARINEFACILITY SPATIALZONE EXTERNALSPATIALELEMENT'
)
  .split(' ')
  .map((name) => `IFC${name}`);

/// The relationships that a copy takes over, with the element's side and the other side.
const COPIED = [
  ['IFCRELDEFINESBYTYPE', 'RelatedObjects', 'RelatingType'],
  ['IFCRELDEFINESBYPROPERTIES', 'RelatedObjects', 'RelatingPropertyDefinition'],
  ['IFCRELASSOCIATESMATERIAL', 'RelatedObjects', 'RelatingMaterial'],
  ['IFCRELASSOCIATESCLASSIFICATION', 'RelatedObjects', 'RelatingClassification'],
  ['IFCRELASSOCIATESDOCUMENT', 'RelatedObjects', 'RelatingDocument'],
] as const;

/// Those that hold the copies together, with the whole's side first.
const BONDS = [
  ['IFCRELAGGREGATES', 'RelatingObject', 'RelatedObjects'],
  ['IFCRELNESTS', 'RelatingObject', 'RelatedObjects'],
  ['IFCRELVOIDSELEMENT', 'RelatingBuildingElement', 'RelatedOpeningElement'],
  ['IFCRELFILLSELEMENT', 'RelatingOpeningElement', 'RelatedBuildingElement'],
] as const;

const isBond = (type: string) => BONDS.some(([bond]) => bond === type);

export class IfcElements {
  constructor(readonly w: ModelWriter) {}

  /// Why an element can't be removed or copied; empty when it can.
  whyNot(id: number): WhyNot {
    const { file, read } = this.w;
    const type = file.type(id);
    if (!type || this.w.guidOf(id) === null) return 'not-element';
    if (type === 'IFCPROJECT' || SPATIAL.some((spatial) => file.schema.has(spatial) && read.is(id, spatial))) return 'spatial';
    return file.schema.entity(type)?.index.ObjectPlacement === undefined ? 'not-element' : '';
  }

  /// How the elements of the model belong together, answered as it is asked.
  relations(): Relations {
    const { w } = this;
    const other = (id: number, type: string, mine: string, its: string) =>
      w.relationsOf(id, type, mine).flatMap((relation) => referencesOf([w.read.a(relation, its) ?? null]));
    return {
      parts: { get: (id) => BONDS.slice(0, 2).flatMap(([type, one, many]) => other(id, type, one, many)) },
      voids: { get: (id) => other(id, BONDS[2][0], BONDS[2][1], BONDS[2][2]) },
      filledBy: { get: (id) => other(id, BONDS[3][0], BONDS[3][2], BONDS[3][1])[0] },
      fills: { get: (id) => other(id, BONDS[3][0], BONDS[3][1], BONDS[3][2]) },
      psets: { get: (id) => w.defs(id).map(({ def }) => def) },
    };
  }

  /// Elements with all their parts and openings; on request also the openings that would be left empty.
  expand(ids: Iterable<number>, relations: Relations, { withFilledOpenings = false } = {}): Set<number> {
    const all = new Set(ids);
    // a set grows while it is walked
    for (const id of all) {
      for (const part of relations.parts.get(id) ?? []) all.add(part);
      for (const opening of relations.voids.get(id) ?? []) all.add(opening);
    }
    if (withFilledOpenings) {
      for (const id of [...all]) {
        const opening = relations.filledBy.get(id);
        if (opening !== undefined && (relations.fills.get(opening) ?? []).every((filling) => all.has(filling))) all.add(opening);
      }
    }
    return all;
  }

  /// The same with the doors and windows in the openings, which stand and fall with them.
  private withFillings(ids: Iterable<number>, relations: Relations): Set<number> {
    let all = this.expand(ids, relations);
    for (let size = 0; size !== all.size; ) {
      size = all.size;
      const fillings = [...all].flatMap((id) => relations.fills.get(id) ?? []);
      all = this.expand([...all, ...fillings], relations);
    }
    return all;
  }

  private sort(ids: Iterable<number>): { usable: number[]; refused: Refused[] } {
    const asked = [...new Set(ids)].map((id) => ({ id, why: this.whyNot(id) }));
    return { usable: asked.filter(({ why }) => !why).map(({ id }) => id), refused: asked.filter(({ why }) => why) };
  }

  remove(ids: Iterable<number>): { removed: number[]; refused: Refused[]; journal: Journal } {
    const { usable, refused } = this.sort(ids);
    return this.w.run((w) => {
      const relations = this.relations();
      const removed = [...this.expand(this.withFillings(usable, relations), relations, { withFilledOpenings: true })];
      w.dropProduct(removed);
      return { removed, refused };
    });
  }

  snapshot(ids: Iterable<number>): ElementsSnapshot {
    const { w } = this;
    const { usable } = this.sort(ids);
    const all = [...this.withFillings(usable, this.relations())];
    const lines = new Map<number, CopiedLine>();
    const copied = new Set(all);
    const elements = all.map((id) => this.copyElement(id, copied, lines));
    const storey = usable.length ? w.storeyOfId(usable[0]) : null;
    return { ids: all, elements, lines, ...(storey === null ? {} : { storey }) };
  }

  private copyElement(id: number, copied: ReadonlySet<number>, lines: Map<number, CopiedLine>): CopiedElement {
    const { w } = this;
    const hangers: number[] = [];
    const layers: CopiedElement['layers'] = [];
    this.keep(id, lines, (line) => {
      for (const hanger of hangersOf(w, line)) hangers.push(hanger);
      for (const layer of this.layersOf(line)) layers.push({ layer, item: line });
    });
    for (const hanger of hangers) this.keep(hanger, lines);

    const links: Link[] = [];
    for (const [type, many, one] of COPIED) {
      for (const relation of w.relationsOf(id, type, many)) {
        for (const other of referencesOf([w.read.a(relation, one) ?? null])) {
          this.keep(other, lines);
          links.push({ type, many, one, other });
        }
      }
    }
    for (const [type, one, many] of BONDS) {
      for (const relation of w.relationsOf(id, type, many)) {
        const other = w.read.r(relation, one);
        if (other !== undefined && copied.has(other)) links.push({ type, many, one, other });
      }
    }

    const placement = w.read.r(id, 'ObjectPlacement');
    const world = w.read.placement(placement);
    const parent = w.read.r(placement, 'PlacementRelTo');
    const host = links.find(({ other }) => copied.has(other) && w.read.r(other, 'ObjectPlacement') === parent)?.other;
    const inside = host === undefined ? null : { element: host, local: relative(w.read.placement(parent), world) };
    const storey = w.storeyOfId(id);
    const base = storey === null ? 0 : w.read.placement(w.read.r(storey, 'ObjectPlacement'))[14];
    return { id, world, base, inside, contained: w.containerOf(id) !== null, links, hangers, layers };
  }

  private layersOf(id: number): number[] {
    const type = this.w.file.type(id) ?? '';
    const listed = type === 'IFCSHAPEREPRESENTATION' || this.w.file.schema.isA(type, 'IFCREPRESENTATIONITEM');
    return listed ? this.w.index.users(id).filter((user) => this.w.file.type(user)?.startsWith('IFCPRESENTATIONLAYER')) : [];
  }

  /// Keeps a line with everything under it that a copy needs lines of its own for.
  private keep(id: number, lines: Map<number, CopiedLine>, visit?: (id: number) => void): void {
    const { file } = this.w;
    const open = [id];
    for (let at = open.pop(); at !== undefined; at = open.pop()) {
      const type = file.type(at);
      const params = file.readable(at);
      if (!type || !params || lines.has(at) || (at !== id && !this.isOwn(type)) || (at === id && !visit && !this.isOwn(type))) continue;
      lines.set(at, { type, params });
      visit?.(at);
      open.push(...referencesOf(params));
    }
  }

  private isOwn(type: string): boolean {
    const { schema } = this.w.file;
    if (schema.isA(type, 'IFCOBJECTPLACEMENT')) return false;
    if (/^IFCMATERIAL(LAYER|PROFILE)SETUSAGE/.test(type)) return true;
    return !isShared(type) && (!schema.isA(type, 'IFCROOT') || schema.isA(type, 'IFCPROPERTYSETDEFINITION'));
  }

  /// Makes the copied elements again, moved and turned with the anchor, at their height above the new storey.
  /// `now` gives the present number of a line that the copy names, when steps before it were done again.
  paste(snapshot: ElementsSnapshot, { storey, from, to, keepNumbers = false }: PasteOptions, now: NewId = (id) => id): { ids: number[]; journal: Journal } {
    return this.w.run((w) => {
      const made = new Map<number, number>(); // element to its copy
      const copies = new Map<number, number>(); // any line to its copy
      const standing: number[] = []; // in the storey itself, which takes them all at once: its list may be long
      const ground = w.read.r(storey, 'ObjectPlacement');
      const move = this.moveOf(from, to);
      for (const element of inOrder(snapshot.elements)) {
        const { inside, world, base } = element;
        const host = inside && made.get(inside.element);
        const parent = host ? w.read.r(host, 'ObjectPlacement') : ground;
        const onGround = w.read.placement(ground);
        const there = mul(translation(0, 0, onGround[14] - base), mul(move, world));
        const axis = this.axis(host ? inside.local : relative(onGround, there));
        const placement = w.make('IFCLOCALPLACEMENT', parent === undefined ? null : w.H(parent), w.H(axis));

        const lines = { kept: snapshot.lines, copies, now };
        const id = this.pasteLine(element.id, lines, placement);
        made.set(element.id, id);
        for (const hanger of element.hangers) this.pasteLine(hanger, lines);
        for (const { layer, item } of element.layers) {
          if (w.file.has(now(layer))) w.append(now(layer), 'AssignedItems', copies.get(item) ?? now(item));
        }
        for (const link of element.links) this.pasteLink(id, link, { lines, made, keepNumbers });
        // a part that leaves its whole behind stands in the storey itself
        const alone = !element.links.some(({ type, other }) => made.has(other) && isBond(type));
        const thing = w.read.is(id, 'IFCELEMENT') && !w.read.is(id, 'IFCFEATUREELEMENT');
        if (element.contained || (alone && thing)) standing.push(id);
      }
      w.containAll(standing, storey);
      return { ids: snapshot.ids.flatMap((id) => made.get(id) ?? []) };
    });
  }

  private moveOf(from: PlanPlace, to: PlanPlace): Matrix {
    const { w } = this;
    const turn = (((to.rot ?? 0) - (from.rot ?? 0)) * Math.PI) / 180;
    const back = translation(-w.u(from.x), -w.u(from.y), 0);
    return mul(translation(w.u(to.x), w.u(to.y), 0), mul(rotation([0, 0, 1], turn), back));
  }

  /// Writes a copy of a kept line with copies of all kept lines under it, and gives its id.
  private pasteLine(id: number, lines: PastedLines, placement?: number): number {
    const { w } = this;
    const { kept, copies, now } = lines;
    const line = kept.get(id);
    const known = copies.get(id);
    if (known !== undefined) return known;
    if (!line) return now(id);
    const { attrs } = w.file.schema.entity(line.type) ?? { attrs: [] };
    const copy = (value: StepValue): StepValue => {
      if (Array.isArray(value)) return value.map(copy);
      if (typeof value !== 'object' || value === null) return value;
      if ('typed' in value) return { ...value, value: copy(value.value) };
      if (!('ref' in value)) return value;
      if (!kept.has(value.ref) && !w.file.has(now(value.ref))) return null; // gone since it was copied
      return { ref: this.pasteLine(value.ref, lines) };
    };
    const params = line.params.map((value, i): StepValue => {
      const name = attrs[i]?.name;
      if (name === 'GlobalId') return String(w.guid().value);
      if (name === 'ObjectPlacement' && placement !== undefined) return { ref: placement };
      return copy(value);
    });
    const made = w.add(line.type, params);
    copies.set(id, made);
    return made;
  }

  private pasteLink(
    id: number,
    { type, many, one, other }: Link,
    { lines, made, keepNumbers }: { lines: PastedLines; made: ReadonlyMap<number, number>; keepNumbers: boolean },
  ): void {
    const { w } = this;
    const bound = made.get(other);
    if (bound !== undefined) {
      // a whole keeps its parts in one relationship, an opening has one for itself
      if (type === 'IFCRELAGGREGATES' || type === 'IFCRELNESTS') w.joinRelation(type, many, id, one, bound);
      else w.makeNamed(type, { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), [one]: w.H(bound), [many]: w.H(id) });
      return;
    }
    if (isBond(type)) return;
    const kept = lines.kept.get(other);
    const name = type === 'IFCRELDEFINESBYPROPERTIES' && typeof kept?.params[2] === 'string' ? kept.params[2] : '';
    if (name === NUMBER_PSET && !keepNumbers) return;
    // numbers and notes belong to one placement; other sets are shared until one of them is changed
    const alone = name === NUMBER_PSET || name === PSETS.placement;
    const live = w.file.has(lines.now(other)) && !alone;
    if (!live && !kept) return;
    const target = live ? lines.now(other) : this.pasteLine(other, alone ? { ...lines, copies: new Map() } : lines);
    w.joinRelation(type, many, id, one, target);
  }

  /// The number, quantity and notes of a placed library item.
  placementPsetOf(id: number, relations: Pick<Relations, 'psets'>): PlacementValues | undefined {
    const set = (relations.psets.get(id) ?? []).find((each) => this.w.psetName(each) === PSETS.placement);
    if (set === undefined) return undefined;
    const { ItemNumber, Quantity, Notes } = this.w.propsOf(set);
    return { id: set, itemNumber: String(ItemNumber?.value ?? ''), quantity: Number(Quantity?.value ?? 1), notes: String(Notes?.value ?? '') };
  }

  /// An axis placement from a matrix in file units.
  axis(matrix: Matrix): number {
    const { w } = this;
    const direction = (at: number) => {
      const column = [matrix[at], matrix[at + 1], matrix[at + 2]];
      const length = Math.hypot(...column) || 1;
      return w.H(w.dir(...column.map((value) => value / length)));
    };
    const location = w.H(w.point3(matrix[12], matrix[13], matrix[14]));
    return w.make('IFCAXIS2PLACEMENT3D', location, direction(8), direction(0));
  }

  relatePset(id: number, set: number): number {
    return this.w.joinRelation('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects', id, 'RelatingPropertyDefinition', set);
  }

  relateMaterial(id: number, material: number): number {
    return this.w.joinRelation('IFCRELASSOCIATESMATERIAL', 'RelatedObjects', id, 'RelatingMaterial', material);
  }
}

/// Elements after those that they hang on.
function inOrder(elements: readonly CopiedElement[]): CopiedElement[] {
  const byId = new Map(elements.map((element) => [element.id, element]));
  const sorted = new Set<CopiedElement>();
  const visit = (element: CopiedElement, above: ReadonlySet<CopiedElement>) => {
    if (sorted.has(element) || above.has(element)) return;
    const chain = new Set([...above, element]);
    for (const { other } of element.links) {
      const host = byId.get(other);
      if (host) visit(host, chain);
    }
    sorted.add(element);
  };
  for (const element of elements) visit(element, new Set());
  return [...sorted];
}
