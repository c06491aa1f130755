/// A model as an IDS check sees it: classes, predefined types, attributes, property sets, classifications, materials
/// and parents of its lines, numbers in SI units. What it reads is noted in `seen`, so that a check can be repeated for
/// those elements only whose lines have changed.

import { isPresent, type IfcValue } from '../../../formats/ids/values';
import type { IfcFile } from '../../ifc/model';
import { schemaOf, type AttrCode } from '../../ifc/schema';
import type { StepValue } from '../../ifc/types';
import type { GeoCtx } from '../../ifc/geometry/context';
import { lineIndex } from '../../write/line-index';

/**
 * `type` is empty where the file gives the value without one; such a number isn't converted.
 */
export interface TypedValue {
  type: string; // IFC type, upper case
  value: IfcValue | null;
}

/**
 * Complex and reference properties have no values here, so `kind` is what tells them from a simple
 * property left empty.
 */
export interface Property {
  name: string;
  kind: 'simple' | 'complex' | 'reference';
  values: TypedValue[]; // those of a table, a list or a range one by one
}

/**
 * Sets of the same name are merged; `id` is then that of the last one read, which is the element's
 * own before its type's.
 */
export interface PropertySet {
  id: number;
  props: Map<string, Property>;
}

/**
 * `user` is filled for USERDEFINED alone, and stays null there too if no text says what is meant.
 */
export interface Predefined {
  value: string;
  user: string | null;
}

export interface Classification {
  system: string;
  values: string[]; // its code, then those of the classes above it
}

/// A number in a unit is (x + offset) · factor + add in SI.
interface Conversion {
  factor: number;
  /**
   * Added before the factor, as for Fahrenheit: (32 + 459.67) · 5/9 = 273.15.
   */
  offset: number;
  /**
   * Added after the factor, for degrees Celsius: 20 becomes 293.15.
   */
  add: number;
}

/**
 * Numbers of these types stay as they are, even where the name ends in MEASURE and would lead to a
 * unit.
 */
const UNITLESS = new Set('IFCCOUNTMEASURE IFCCONTEXTDEPENDENTMEASURE IFCDESCRIPTIVEMEASURE IFCMONETARYMEASURE IFCNORMALISEDRATIOMEASURE IFCNUMERICMEASURE IFCPARAMETERVALUE IFCPOSITIVERATIOMEASURE IFCRATIOMEASURE IFCCOMPOUNDPLANEANGLEMEASURE IFCPHMEASURE IFCREAL IFCINTEGER'.split(' '));
/// Measures that share the unit of another, or whose unit is called otherwise.
const UNIT_OF: Record<string, string> = {
  IFCPOSITIVELENGTHMEASURE: 'LENGTHUNIT',
  IFCNONNEGATIVELENGTHMEASURE: 'LENGTHUNIT',
  IFCPOSITIVEPLANEANGLEMEASURE: 'PLANEANGLEUNIT',
  IFCTEMPERATURERATEOFCHANGEMEASURE: 'TEMPERATURERATEOFCHANGEUNIT',
};
const KELVIN = 273.15;

/**
 * For each relation, the attribute that holds the part and the one that holds what it belongs to.
 * A door leads to its opening by one relation and the opening to its wall by another, so that
 * takes two steps.
 */
const PARENTS: Record<string, readonly [many: string, one: string]> = {
  IFCRELAGGREGATES: ['RelatedObjects', 'RelatingObject'],
  IFCRELNESTS: ['RelatedObjects', 'RelatingObject'],
  IFCRELCONTAINEDINSPATIALSTRUCTURE: ['RelatedElements', 'RelatingStructure'],
  IFCRELFILLSELEMENT: ['RelatedBuildingElement', 'RelatingOpeningElement'],
  IFCRELVOIDSELEMENT: ['RelatedOpeningElement', 'RelatingBuildingElement'],
  IFCRELASSIGNSTOGROUP: ['RelatedObjects', 'RelatingGroup'],
};

/**
 * Reads go through `attr` and `related`, which do the noting. Classes, the schema and the lines of
 * units are read past them and leave no trace in `seen`.
 */
export class Model {
  /**
   * Null turns the noting off; with a set in place, ids are added to it and none are taken out.
   */
  seen: Set<number> | null = null;
  private readonly context: GeoCtx;
  /**
   * Null until a number first needs the project's units, then kept for the life of this object.
   */
  private units: Map<string, Conversion> | null = null;

  /// Serves one state of the file.
  constructor(readonly file: IfcFile) {
    this.context = lineIndex(file).read;
  }

  static present = isPresent;

  get schemaName(): string {
    return this.file.schemaName;
  }

  type(id: number): string | undefined {
    return this.file.type(id);
  }

  private attr(id: number, name: string): StepValue | undefined {
    // Noted even if the attribute turns out to be empty, because a value entered there later would
    // change the result.
    this.seen?.add(id);
    return this.file.attr(id, name);
  }
  private ref(id: number, name: string): number | undefined {
    return this.context.ref(this.attr(id, name));
  }
  private refs(id: number, name: string): number[] {
    return this.context.refs(this.attr(id, name));
  }
  /**
   * A missing text becomes '', so callers can't tell it from an empty one.
   */
  private text(id: number, name: string): string {
    return this.context.str(this.attr(id, name)) ?? '';
  }
  private related(relation: string, attribute: string, id: number): readonly number[] {
    this.seen?.add(id);
    // Not every schema has each relation, so one that is unknown counts as no relation. The
    // element is noted here, the relations themselves once their attributes are read.
    return this.file.schema.has(relation) ? (this.file.inverse(relation, attribute).get(id) ?? []) : [];
  }

  guidOf(id: number): string {
    return this.text(id, 'GlobalId');
  }

  typeOf(id: number): number | undefined {
    // The first relation counts if there are several.
    const [relation] = this.related('IFCRELDEFINESBYTYPE', 'RelatedObjects', id);
    return relation === undefined ? undefined : this.ref(relation, 'RelatingType');
  }

  /// In IFC2X3 a fan is a moving device of the type "fan"; from IFC4 on it is a class of its own.
  occurrenceClassFromType(id: number): string | null {
    const type = this.typeOf(id);
    // IFCFANTYPE becomes IFCFAN, IFCDOORSTYLE becomes IFCDOOR.
    const own = type === undefined ? '' : (this.type(type) ?? '').replace(/(TYPE|STYLE)$/, '');
    // Looked up in IFC4 whatever the schema of the file, since that is where the class of its own
    // exists.
    return own && schemaOf('IFC4').has(own) ? own : null;
  }

  predefined(id: number): Predefined | null {
    const type = this.typeOf(id);
    const given = type === undefined ? null : this.ownPredefined(type);
    // The type goes first, but NOTDEFINED there says nothing and leaves the word to the element.
    return given && given.value !== 'NOTDEFINED' ? given : this.ownPredefined(id);
  }

  private ownPredefined(id: number): Predefined | null {
    const value = this.context.enm(this.attr(id, 'PredefinedType'));
    if (!value) return null;
    // The text is in an attribute that depends on the kind of line: ElementType, ProcessType or
    // ResourceType on types, ObjectType on occurrences. The first that isn't empty is taken.
    const user = value === 'USERDEFINED' ? ['ElementType', 'ProcessType', 'ResourceType', 'ObjectType'].map((name) => this.text(id, name)).find(Boolean) : null;
    return { value, user: user ?? null };
  }

  // ---- attributes

  attrNames(id: number): string[] {
    return this.file.schema.entity(this.type(id) ?? '')?.attrs.map(({ name }) => name) ?? [];
  }

  attrValue(id: number, name: string): IfcValue | null {
    const entity = this.file.schema.entity(this.type(id) ?? '');
    const place = entity?.index[name];
    if (!entity || place === undefined) return null;
    const { t } = entity.attrs[place];
    const value = this.valueOf(this.attr(id, name) ?? null, t);
    // Real numbers are converted by the attribute's declared type: with millimetres as the
    // project's unit, a length of 2500 is given as 2.5.
    return value?.kind === 'real' && t.tname ? { kind: 'real', v: this.toSI(value.v, t.tname) } : value;
  }

  /**
   * Turns a value of the file into one that can be compared. `code` is the declared type, needed
   * where the file's notation is ambiguous: whole numbers against reals, and T or F against an
   * enumeration.
   */
  private valueOf(value: StepValue, code: Pick<AttrCode, 'base'>): IfcValue | null {
    if (value === null) return null;
    // Empty entries drop out of a list, so its length may be less than in the file.
    if (Array.isArray(value)) return { kind: 'list', v: value.flatMap((each) => this.valueOf(each, code) ?? []) };
    if (typeof value === 'string') return { kind: 'string', v: value };
    if (typeof value === 'number') return { kind: code.base === 'i' ? 'integer' : 'real', v: value };
    if (typeof value === 'boolean') return { kind: 'boolean', v: value };
    if ('derived' in value) return { kind: 'derived' };
    if ('ref' in value) return { kind: 'ref', v: value.ref };
    // A value that names its type goes by that one, not by what the attribute declares.
    if ('typed' in value) return this.valueOf(value.value, { base: this.baseOf(value.typed) });
    if (!('enum' in value)) return { kind: 'other' };
    const truth = { T: true, F: false, U: 'unknown' as const }[value.enum];
    if (code.base === 'e' || truth === undefined) return { kind: 'enum', v: value.enum };
    // T is true as a boolean or a logical, depending on the declared type. U has no boolean form
    // and stays a logical "unknown".
    return code.base === 'b' && truth !== 'unknown' ? { kind: 'boolean', v: truth } : { kind: 'logical', v: truth };
  }

  private baseOf(type: string): string {
    // Leading brackets mark lists; the letter after them is the base. An unknown or empty type
    // counts as 'S', under which a number is read as real.
    return this.file.schema.typeCode(type)?.replace(/^\[+/, '')[0] ?? 'S';
  }

  // ---- property sets

  /// Those of its type count where the element has no own property of the name.
  psets(id: number): Map<string, PropertySet> {
    const found = new Map<string, PropertySet>();
    const type = this.typeOf(id);
    // A type holds its sets directly, an element gets them by relations. Both ways are read below,
    // so `id` may be a type itself.
    const given = type === undefined ? [] : this.refs(type, 'HasPropertySets');
    const own = this.related('IFCRELDEFINESBYPROPERTIES', 'RelatedObjects', id).flatMap((relation) => {
      const value = this.attr(relation, 'RelatingPropertyDefinition') ?? null;
      // from IFC4 on, one relation may give several sets
      return this.context.ref(value) ?? (typeof value === 'object' && value !== null && 'typed' in value ? this.context.refs(value.value) : []);
    });
    // Later sets overwrite earlier ones property by property, so the type's must come first. If
    // the type gives A = 1 and B = 2 and the element gives A = 3 in a set of the same name, the
    // result is A = 3 and B = 2.
    for (const set of [...given, ...this.refs(id, 'HasPropertySets'), ...own]) {
      const name = this.text(set, 'Name');
      const props = found.get(name)?.props ?? new Map<string, Property>();
      for (const property of this.propertiesOf(set)) props.set(property.name, property);
      found.set(name, { id: set, props });
    }
    return found;
  }

  private propertiesOf(set: number): Property[] {
    // Property sets use the one attribute, quantity sets the other; the one that a class lacks
    // adds nothing.
    const lines = [...this.refs(set, 'HasProperties'), ...this.refs(set, 'Quantities')];
    // An ordinary set without lines ends here as empty, so that its own attributes aren't taken
    // for properties.
    if (lines.length || this.type(set) === 'IFCPROPERTYSET' || this.type(set) === 'IFCELEMENTQUANTITY') return lines.map((line) => this.propertyOf(line));
    // sets of fixed properties, such as the lining of a door, have them as attributes
    const entity = this.file.schema.entity(this.type(set) ?? '');
    // The first four attributes are those of IfcRoot: GlobalId, OwnerHistory, Name and
    // Description. One without a value is kept as a property with the value null.
    return (entity?.attrs.slice(4) ?? []).map(({ name, t }) => ({ name, kind: 'simple', values: [{ type: t.tname ?? '', value: this.attrValue(set, name) }] }));
  }

  private propertyOf(line: number): Property {
    const name = this.text(line, 'Name');
    const unit = this.ref(line, 'Unit');
    // Missing values are left out rather than kept as null, so an empty property has no values at
    // all.
    const simple = (values: readonly (StepValue | undefined)[], by = unit): Property => ({ name, kind: 'simple', values: values.flatMap((value) => (value === null || value === undefined ? [] : [this.typed(value, by)])) });
    const list = (attribute: string): StepValue[] => {
      const value = this.attr(line, attribute);
      return Array.isArray(value) ? value : [];
    };
    switch (this.type(line)) {
      case 'IFCPROPERTYSINGLEVALUE':
        return simple([this.attr(line, 'NominalValue')]);
      case 'IFCPROPERTYENUMERATEDVALUE':
        return simple(list('EnumerationValues'));
      case 'IFCPROPERTYLISTVALUE':
        return simple(list('ListValues'));
      case 'IFCPROPERTYBOUNDEDVALUE':
        // As missing bounds drop out, the position of a value doesn't tell which bound it is.
        return simple(['SetPointValue', 'LowerBoundValue', 'UpperBoundValue'].map((each) => this.attr(line, each)));
      case 'IFCPROPERTYTABLEVALUE':
        // The two columns have units of their own, so each is converted by itself before they are
        // joined.
        return { name, kind: 'simple', values: [...simple(list('DefiningValues'), this.ref(line, 'DefiningUnit')).values, ...simple(list('DefinedValues'), this.ref(line, 'DefinedUnit')).values] };
      case 'IFCPROPERTYREFERENCEVALUE':
        return { name, kind: 'reference', values: [] };
      case 'IFCCOMPLEXPROPERTY':
      case 'IFCPHYSICALCOMPLEXQUANTITY':
        return { name, kind: 'complex', values: [] };
      default: {
        // a quantity has one value, named after its kind: "AreaValue"
        const value = this.file.schema.entity(this.type(line) ?? '')?.attrs.find((attribute) => attribute.name.endsWith('Value'));
        const number = value && this.context.num(this.attr(line, value.name));
        const type = value?.t.tname ?? '';
        // Quantities are plain numbers in the file, so the type comes from the schema. The
        // quantity's own unit goes before the project's.
        return { name, kind: 'simple', values: number === undefined ? [] : [{ type, value: { kind: value?.t.base === 'i' ? 'integer' : 'real', v: this.toSI(number, type, unit) } }] };
      }
    }
  }

  private typed(value: StepValue, unit: number | undefined): TypedValue {
    const type = value !== null && typeof value === 'object' && 'typed' in value ? value.typed : '';
    const plain = this.valueOf(value, { base: this.baseOf(type) });
    // IFCLENGTHMEASURE(2500.) becomes 2.5 where the unit is the millimetre. Integers, texts and
    // truth values pass unchanged.
    return { type, value: plain?.kind === 'real' ? { kind: 'real', v: this.toSI(plain.v, type, unit) } : plain };
  }

  // ---- what is associated

  classifications(id: number): Classification[] {
    const own = this.ownClassifications(id);
    const type = this.typeOf(id);
    const systems = new Set(own.map(({ system }) => system));
    // Goes by system: what the type has in a system is dropped once the element has a
    // classification there, and kept for the other systems.
    return type === undefined ? own : [...own, ...this.ownClassifications(type).filter(({ system }) => !systems.has(system))];
  }

  private ownClassifications(id: number): Classification[] {
    return this.related('IFCRELASSOCIATESCLASSIFICATION', 'RelatedObjects', id).flatMap((relation) => {
      const given = this.ref(relation, 'RelatingClassification');
      if (given === undefined) return [];
      const values: string[] = [];
      const walked = new Set<number>();
      let at: number | undefined = given;
      // Climbs from the reference to the classes above it until a line of another class is
      // reached, which is the system. For a code A.1.2 below A.1 and A the values are these three
      // in that order. `walked` ends the climb if references form a circle.
      while (at !== undefined && !walked.has(at) && this.type(at) === 'IFCCLASSIFICATIONREFERENCE') {
        walked.add(at);
        // IFC4 calls the code Identification, IFC2X3 ItemReference.
        const code = this.text(at, 'Identification') || this.text(at, 'ItemReference');
        if (code) values.push(code);
        at = this.ref(at, 'ReferencedSource');
      }
      return [{ system: at === undefined ? '' : this.text(at, 'Name'), values }];
    });
  }

  materials(id: number): { has: boolean; names: string[] } {
    const own = this.ownMaterials(id);
    // The type's materials serve as a whole or not at all: with one of its own, the element gets
    // nothing from its type.
    const type = own.has ? undefined : this.typeOf(id);
    return type === undefined ? own : this.ownMaterials(type);
  }

  private ownMaterials(id: number): { has: boolean; names: string[] } {
    const names = new Set<string>();
    const walked = new Set<number>();
    // Follows layer sets, profile sets, constituents and lists down to the materials, gathering
    // names and categories on the way. A usage, for instance, leads by ForLayerSet to the set, by
    // MaterialLayers to the layers and by Material to the material. A line reached twice is read
    // once, which also ends circles.
    const visit = (line: number | undefined) => {
      if (line === undefined || walked.has(line)) return;
      walked.add(line);
      for (const name of ['Name', 'Category', 'LayerSetName']) if (this.text(line, name)) names.add(this.text(line, name));
      for (const name of ['Material', 'ForLayerSet', 'ForProfileSet']) visit(this.ref(line, name));
      for (const name of ['Materials', 'MaterialLayers', 'MaterialProfiles', 'MaterialConstituents']) this.refs(line, name).forEach(visit);
    };
    const relations = this.related('IFCRELASSOCIATESMATERIAL', 'RelatedObjects', id);
    for (const relation of relations) visit(this.ref(relation, 'RelatingMaterial'));
    // `has` can be true with no names, when a material is there but has none.
    return { has: walked.size > 0, names: [...names] };
  }

  /// What it is a part of, by the relations named or by any. An element may belong to several groups.
  parents(id: number, relation?: string): number[] {
    // Several relations may be given, separated by spaces; one that isn't in PARENTS yields
    // nothing.
    const wanted = relation ? relation.split(/\s+/) : Object.keys(PARENTS);
    return wanted.flatMap((name) => {
      const ends = PARENTS[name];
      // Goes up one step, so for the whole chain the caller has to ask again with the ids
      // returned.
      return ends ? this.related(name, ends[0], id).flatMap((each) => this.ref(each, ends[1]) ?? []) : [];
    });
  }

  // ---- units

  /// A number of a measure in SI; `unit` is the line of a property's own unit.
  toSI(x: number, type: string, unit?: number): number {
    if (!type || UNITLESS.has(type) || !type.endsWith('MEASURE') || !Number.isFinite(x)) return x;
    // The unit's name follows from the measure's: IFCAREAMEASURE gives AREAUNIT.
    const named = UNIT_OF[type] ?? type.replace(/^IFC/, '').replace(/MEASURE$/, 'UNIT');
    // A property's own unit goes first. Where it has none, or one that can't be converted, the
    // project's unit of that kind is used.
    const by = (unit === undefined ? null : this.conversion(unit)) ?? this.projectUnits().get(named);
    // With no unit known the number is returned as it is.
    return by ? (x + by.offset) * by.factor + by.add : x;
  }

  projectUnits(): ReadonlyMap<string, Conversion> {
    if (this.units) return this.units;
    this.units = new Map();
    const { file, context } = this;
    // The first project that has units decides.
    const assignment = file.ofType('IFCPROJECT', true).map((id) => context.r(id, 'UnitsInContext')).find((id) => id !== undefined);
    for (const unit of assignment === undefined ? [] : context.refs(file.attr(assignment, 'Units'))) {
      const kind = context.enm(file.attr(unit, 'UnitType'));
      // The first convertible unit of a kind counts. USERDEFINED is passed over, as it names no
      // kind that a measure could look up.
      if (!kind || kind === 'USERDEFINED' || this.units.has(kind)) continue;
      const by = this.conversion(unit);
      if (by) this.units.set(kind, by);
    }
    return this.units;
  }

  /**
   * Null means that the unit can't be converted, and callers then fall back on another or leave
   * the number alone. `depth` counts how far derived units are nested.
   */
  private conversion(unit: number, depth = 0): Conversion | null {
    const { context, file } = this;
    const plain = (factor: number | undefined) => (factor === undefined ? null : { factor, offset: 0, add: 0 });
    const named = context.enm(file.attr(unit, 'Name'));
    switch (file.type(unit)) {
      case 'IFCSIUNIT':
        // Celsius differs from kelvin by its zero point, which a factor alone can't express.
        return named === 'DEGREE_CELSIUS' ? { factor: 1, offset: 0, add: KELVIN } : plain(context.unitFactor(unit));
      case 'IFCCONVERSIONBASEDUNITWITHOFFSET':
      case 'IFCCONVERSIONBASEDUNIT': {
        const factor = context.unitFactor(unit, context.enm(file.attr(unit, 'UnitType')) === 'PLANEANGLEUNIT' ? 'RADIAN' : undefined);
        // Without an offset in the line it is 0, so both classes can share this branch.
        return factor === undefined ? null : { factor, offset: context.num(file.attr(unit, 'ConversionOffset'), 0), add: 0 };
      }
      case 'IFCDERIVEDUNIT': {
        // Stops derived units that contain each other in a circle.
        if (depth > 4) return null;
        let factor = 1;
        for (const element of context.refs(file.attr(unit, 'Elements'))) {
          const part = context.r(element, 'Unit');
          // a difference of temperatures has no zero point
          const by = part === undefined ? null : this.conversion(part, depth + 1);
          if (!by) return null;
          // Kilometres per hour: 1000 to the power 1 times 3600 to the power -1 gives about 0.278.
          // A missing exponent counts as 1, and one part that can't be converted makes the whole
          // unit null.
          factor *= by.factor ** context.num(file.attr(element, 'Exponent'), 1);
        }
        return plain(factor);
      }
      default:
        return null;
    }
  }
}
