/// What a file says about its elements, read once and kept up to date: the one table behind every property
/// index of that file. Property sets are kept once, however many elements share them.
///
/// The table notices writes by the file's version and looks only at the lines that changed since. From each
/// it goes up to the elements that the line speaks of, so an edit costs what it touches.

import { runInSlices, runThrough } from '../../../base/slices';
import type { IfcFile, WrittenLine } from '../../ifc/model';
import type { StepValue } from '../../ifc/types';
import { lineIndex } from '../../write/line-index';
import { attributes, scannedLine } from './attributes';
import { materialName } from './material-name';
import { type IndexValue, indexText, indexValue, refsOf, type ValueKind } from './values';

export interface PropertyField {
  id: string; // "p:", the set's name, a point and the property's name
  group: string; // the set
  label: string; // the property
}

/// Which properties a set has, in their order. Most sets of a file were made alike and share one layout.
export class Layout {
  uses = 0; // by elements
  private readonly longer = new Map<string, Layout>();

  constructor(
    readonly fields: readonly PropertyField[] = [],
    readonly kinds: readonly ValueKind[] = [],
    readonly places: ReadonlyMap<string, number> = new Map(), // field id to its place
  ) {}

  with(field: PropertyField, kind: ValueKind): Layout {
    const key = `${kind} ${field.id}`;
    let next = this.longer.get(key);
    if (!next) {
      next = new Layout([...this.fields, field], [...this.kinds, kind], new Map([...this.places, [field.id, this.fields.length]]));
      this.longer.set(key, next);
    }
    return next;
  }

  /// This layout and all that begin with it.
  all(): Layout[] {
    const found: Layout[] = [this];
    for (const layout of found) found.push(...layout.longer.values());
    return found;
  }
}

export interface ElementRow {
  cls: string; // "IfcWall"
  space: boolean;
  name?: string;
  guid?: string;
  objtype?: string;
  tag?: string;
  type?: string;
  material?: string;
  sets: readonly PropertySet[]; // its own first, the last of them before the others, then those of its type
}

export interface PropertySet {
  layout: Layout;
  values: readonly IndexValue[];
  empty: ReadonlySet<string> | null; // fields that it names without a value, which hide those of later sets
}

interface TypeObject {
  name?: string;
  material?: string;
  sets: PropertySet[];
}

const tables = new WeakMap<IfcFile, ElementTable>();

export function elementTable(file: IfcFile): ElementTable {
  let table = tables.get(file);
  if (!table) tables.set(file, (table = new ElementTable(file)));
  return table;
}

const preparing = new WeakMap<IfcFile, Promise<void>>();

/// Builds a file's table in slices, once for all who ask. A caller that cannot wait finishes it in between.
/// Reading lines leaves much to clear away, and a slice must leave time for that.
export function prepareElementTable(file: IfcFile, giveBack: () => Promise<unknown>, sliceMs = 5): Promise<void> {
  let running = preparing.get(file);
  if (!running) preparing.set(file, (running = prepare(file, giveBack, sliceMs)));
  return running;
}

async function prepare(file: IfcFile, giveBack: () => Promise<unknown>, sliceMs: number): Promise<void> {
  for (const relation of RELATIONS) await file.inverseAsync(relation, 'RelatedObjects', { yieldFn: giveBack, sliceMs });
  await runInSlices(elementTable(file).pending(), giveBack, sliceMs);
}

const RELATIONS = ['IFCRELDEFINESBYPROPERTIES', 'IFCRELDEFINESBYTYPE', 'IFCRELASSOCIATESMATERIAL'] as const;

/// Lines that only say something through those that refer to them.
const PART = /^IFC(PROPERTY|COMPLEXPROPERTY|QUANTITY|PHYSICAL|ELEMENTQUANTITY|MATERIAL)/;

export class ElementTable {
  private readonly fields = new Map<string, PropertyField>();
  private readonly layouts = new Layout();
  private readonly rows = new Map<number, ElementRow>();
  private readonly sets = new Map<number, PropertySet | null>();
  private readonly types = new Map<number, TypeObject>();
  private readonly materials = new Map<number, string | undefined>();
  private readonly targets = new Map<number, number[]>(); // what a relation relates its objects to
  private readonly building: Iterator<void>;
  private built = false;

  // the file as it was when the table last looked
  private version: number;
  private readonly edits: Map<number, WrittenLine>;
  private readonly gone: Set<number>;

  private readonly followers = new Set<(changed: ReadonlySet<number>) => void>();

  constructor(private readonly file: IfcFile) {
    this.version = file.version;
    this.edits = new Map(file.edits);
    this.gone = new Set(file.gone);
    this.building = this.build();
  }

  /// The elements by line number, as the file has them now.
  current(): ReadonlyMap<number, ElementRow> {
    runThrough(this.pending());
    if (this.file.version !== this.version) this.catchUp();
    return this.rows;
  }

  /// The properties that some element has, with the kinds of their values and how many elements have them.
  properties(): Map<PropertyField, { kinds: Set<ValueKind>; uses: number }> {
    this.current();
    const found = new Map<PropertyField, { kinds: Set<ValueKind>; uses: number }>();
    for (const { uses, fields, kinds } of this.layouts.all()) {
      if (!uses) continue;
      for (const [at, field] of fields.entries()) {
        const known = found.get(field);
        found.set(field, { kinds: (known?.kinds ?? new Set()).add(kinds[at]), uses: (known?.uses ?? 0) + uses });
      }
    }
    return found;
  }

  /// Builds what is missing, step by step. Several may do so by turns.
  *pending(): Generator<void, void> {
    while (!this.built) {
      this.built = this.building.next().done === true;
      yield;
    }
  }

  /// Tells which elements an edit changed, whenever the table has caught up with one.
  follow(listener: (changed: ReadonlySet<number>) => void): void {
    this.followers.add(listener);
  }

  private *build(): Generator<void> {
    for (const top of ['IFCELEMENT', 'IFCSPACE']) {
      for (const [at, id] of this.file.ofType(top, true).entries()) {
        if (at % 8 === 7) yield;
        this.renew(id);
      }
    }
    this.targets.clear();
  }

  // ---- following edits

  private catchUp(): void {
    const { file, edits, gone } = this;
    const written = lineIndex(file).changedSince(this.version) ?? new Set([...edits.keys(), ...file.edits.keys(), ...gone, ...file.gone]);
    const open: number[] = [];
    for (const id of written) {
      const [was, is] = [edits.get(id), file.edits.get(id)];
      if (was === is && gone.has(id) === file.gone.has(id)) continue;
      open.push(id);
      // a relation that changed also speaks of what it related before
      const before = was ?? scannedLine(file, id);
      if (before && isRelation(before.type)) open.push(...refsOf(before.params[file.schema.entity(before.type)!.index.RelatedObjects]));
      if (is) edits.set(id, is);
      else edits.delete(id);
      if (file.gone.has(id)) gone.add(id);
      else gone.delete(id);
    }
    this.version = file.version;

    const elements = this.above(open);
    this.targets.clear();
    for (const id of elements) this.renew(id);
    for (const listener of this.followers) listener(elements);
  }

  /// The elements that some lines speak of. What was kept of the lines on the way is forgotten.
  private above(open: number[]): Set<number> {
    const { file } = this;
    const index = lineIndex(file);
    const elements = new Set<number>();
    const seen = new Set<number>();
    while (open.length) {
      const id = open.pop()!;
      if (seen.has(id)) continue;
      seen.add(id);
      const type = file.type(id) ?? scannedLine(file, id)?.type ?? '';
      if (this.rows.has(id) || isElement(file, type)) elements.add(id);
      else if (isRelation(type)) open.push(...refsOf(file.attr(id, 'RelatedObjects')));
      else if (PART.test(type) || this.types.has(id) || this.sets.has(id) || file.schema.isA(type, 'IFCTYPEOBJECT')) {
        this.sets.delete(id);
        this.types.delete(id);
        this.materials.delete(id);
        open.push(...index.users(id));
      }
    }
    return elements;
  }

  /// Reads an element again, or forgets it when it is gone.
  private renew(id: number): void {
    const old = this.rows.get(id);
    const type = this.file.type(id);
    const row = type && isElement(this.file, type) ? this.read(id, type) : undefined;
    for (const { layout } of row?.sets ?? []) layout.uses++;
    for (const { layout } of old?.sets ?? []) layout.uses--;
    if (row) this.rows.set(id, row);
    else this.rows.delete(id);
  }

  // ---- reading

  private read(id: number, type: string): ElementRow {
    const { file } = this;
    const [typeId] = this.related('IFCRELDEFINESBYTYPE', 'RelatingType', id);
    const typed = typeId === undefined ? undefined : this.typeObject(typeId);
    const own = this.related('IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition', id).flatMap((set) => this.propertySet(set) ?? []).reverse();
    const value = attributes(file, id);
    return {
      cls: file.schema.entity(type)!.name,
      space: type === 'IFCSPACE',
      name: indexText(value('Name')),
      guid: indexText(value('GlobalId')),
      objtype: indexText(value('ObjectType')),
      tag: indexText(value('Tag')),
      type: typed?.name,
      material: this.material(id) ?? typed?.material,
      sets: typed?.sets.length ? [...own, ...typed.sets] : own,
    };
  }

  /// What the relations of one class relate an object to.
  private related(relation: (typeof RELATIONS)[number], attribute: string, id: number): number[] {
    const found = this.file.inverse(relation, 'RelatedObjects').get(id);
    if (!found) return [];
    return found.flatMap((each) => {
      let targets = this.targets.get(each);
      if (!targets) this.targets.set(each, (targets = refsOf(attributes(this.file, each)(attribute))));
      return targets;
    });
  }

  private typeObject(id: number): TypeObject {
    let type = this.types.get(id);
    if (!type) {
      const value = attributes(this.file, id);
      const sets = refsOf(value('HasPropertySets')).flatMap((set) => this.propertySet(set) ?? []);
      this.types.set(id, (type = { name: indexText(value('Name')), material: this.material(id), sets }));
    }
    return type;
  }

  private material(id: number): string | undefined {
    const [definition] = this.related('IFCRELASSOCIATESMATERIAL', 'RelatingMaterial', id);
    if (definition === undefined) return undefined;
    if (!this.materials.has(definition)) this.materials.set(definition, materialName(this.file, definition));
    return this.materials.get(definition);
  }

  private propertySet(id: number): PropertySet | null {
    let set = this.sets.get(id);
    if (set === undefined) this.sets.set(id, (set = this.readSet(id)));
    return set;
  }

  private readSet(id: number): PropertySet | null {
    const type = this.file.type(id);
    const members = type === 'IFCPROPERTYSET' ? 'HasProperties' : type === 'IFCELEMENTQUANTITY' ? 'Quantities' : null;
    if (!members) return null;
    const value = attributes(this.file, id);
    const group = indexText(value('Name')) ?? 'Properties';
    const found = new Map<string, { value: IndexValue; kind: ValueKind }>();
    const empty = new Set<string>();
    for (const property of refsOf(value(members))) {
      const read = attributes(this.file, property);
      const label = indexText(read('Name'));
      if (label === undefined) continue;
      // the last of a name counts, as for edits
      const held = propertyValue(read);
      if (held) {
        found.set(label, held);
        empty.delete(this.field(group, label).id);
      } else {
        found.delete(label);
        empty.add(this.field(group, label).id);
      }
    }
    let layout = this.layouts;
    for (const [label, { kind }] of found) layout = layout.with(this.field(group, label), kind);
    return { layout, values: [...found.values()].map((each) => each.value), empty: empty.size ? empty : null };
  }

  private field(group: string, label: string): PropertyField {
    const id = `p:${group}.${label}`;
    let field = this.fields.get(id);
    if (!field) this.fields.set(id, (field = { id, group, label }));
    return field;
  }
}

const isRelation = (type: string): boolean => (RELATIONS as readonly string[]).includes(type) || type === 'IFCRELOVERRIDESPROPERTIES';

/// Elements and spaces; openings are holes, not things.
function isElement({ schema }: IfcFile, type: string): boolean {
  return (schema.isA(type, 'IFCELEMENT') || schema.isA(type, 'IFCSPACE')) && !schema.isA(type, 'IFCFEATUREELEMENTSUBTRACTION');
}

const QUANTITIES: [attribute: string, kind: ValueKind][] = [
  ['LengthValue', 'length'],
  ['AreaValue', 'area'],
  ['VolumeValue', 'volume'],
  ['CountValue', 'number'],
  ['WeightValue', 'number'],
  ['TimeValue', 'number'],
  ['NumberValue', 'number'],
];

/// The value of a property or quantity, and what kind of value it is.
function propertyValue(read: (attribute: string) => StepValue): { value: IndexValue; kind: ValueKind } | null {
  const nominal = read('NominalValue');
  const single = indexValue(nominal);
  if (single !== undefined) return { value: single, kind: typeof single === 'string' ? 'text' : measure(nominal) };
  for (const [attribute, kind] of QUANTITIES) {
    const value = indexValue(read(attribute));
    if (value !== undefined) return { value, kind: typeof value === 'string' ? 'text' : kind };
  }
  const listed = indexValue(read('EnumerationValues')) ?? indexValue(read('ListValues'));
  return listed === undefined ? null : { value: listed, kind: typeof listed === 'string' ? 'text' : 'number' };
}

function measure(value: StepValue): ValueKind {
  const type = typeof value === 'object' && value !== null && 'typed' in value ? value.typed : '';
  if (/^IFC(POSITIVE|NONNEGATIVE)?LENGTHMEASURE$/.test(type)) return 'length';
  return type === 'IFCAREAMEASURE' ? 'area' : type === 'IFCVOLUMEMEASURE' ? 'volume' : 'number';
}
