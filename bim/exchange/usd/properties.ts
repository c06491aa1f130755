/// The property sets and quantities of elements, as the attributes that they become. A set is read once,
/// however many elements share it, and its attributes are then shared too.

import { attributeSpec, identifier, type Spec } from '../../../formats/usd/layer';
import { type Scalar, V, type Value } from '../../../formats/usd/values';
import type { IfcFile } from '../../ifc/model';
import type { StepValue } from '../../ifc/types';
import { attributes } from '../../model/index/attributes';
import { indexText, refsOf } from '../../model/index/values';
import { siUnits, typed } from './typed';

export interface Attribute {
  name: string;
  spec: Spec;
}

/// What a property is called. There is one record for each, by which it is known again.
interface Name {
  plain: string; // "ifc:Pset_WallCommon:FireRating"
  displayName?: Value; // where the model's own words had to change
  members: Map<string, Name>; // of a set or a complex property
}

const OWN = /^Orvane_/; // sets in which the suite keeps its own data
const QUANTITY = /^(Length|Area|Volume|Weight|Count|Time|Number)Value$/;
const KINDS: Record<string, string> = { Length: 'LENGTH', Area: 'AREA', Volume: 'VOLUME', Weight: 'WEIGHT', Count: 'IFCCOUNTMEASURE' };
const DEEPEST = 5; // properties within properties

export class ElementProperties {
  private readonly units;
  private readonly sets = new Map<number, { name: Name; spec: Spec }[]>();
  private readonly names = new Map<string, Name>(); // of sets
  private readonly targets = new Map<number, number[]>(); // what a relation relates its objects to
  private readonly about = new Map<string, Value>();

  constructor(private readonly file: IfcFile) {
    this.units = siUnits(file);
  }

  /// What an element says itself, then what its type says beside that.
  of(id: number): Attribute[] {
    const own = this.related('IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition', id);
    const [type] = this.related('IFCRELDEFINESBYTYPE', 'RelatingType', id);
    const sets = type === undefined ? own : [...own, ...this.typeSets(type)];
    const found = new Map<string, Name>();
    const attributes: Attribute[] = [];
    for (const set of sets) {
      let known = this.sets.get(set);
      if (!known) this.sets.set(set, (known = this.read(set)));
      for (const { name, spec } of known) {
        // different words can become the same name
        let own = name.plain;
        for (let n = 1; found.has(own) && found.get(own) !== name; n++) own = `${name.plain}_${n}`;
        if (found.has(own)) continue;
        found.set(own, name);
        attributes.push({ name: own, spec });
      }
    }
    return attributes;
  }

  private typeSets(type: number): number[] {
    let sets = this.targets.get(type);
    if (!sets) this.targets.set(type, (sets = refsOf(attributes(this.file, type)('HasPropertySets'))));
    return sets;
  }

  private related(relation: string, attribute: string, id: number): number[] {
    return (this.file.inverse(relation, 'RelatedObjects').get(id) ?? []).flatMap((each) => {
      let targets = this.targets.get(each);
      if (!targets) this.targets.set(each, (targets = refsOf(attributes(this.file, each)(attribute))));
      return targets;
    });
  }

  private read(set: number): { name: Name; spec: Spec }[] {
    const value = attributes(this.file, set);
    const title = indexText(value('Name')) ?? '';
    let name = this.names.get(title);
    if (!name) {
      const plain = OWN.test(title) ? `orvane:${identifier(title.replace(OWN, ''))}` : `ifc:${identifier(title)}`;
      this.names.set(title, (name = { plain, members: new Map() }));
    }
    return refsOf(value('HasProperties') ?? value('Quantities')).flatMap((each) => this.property(each, name));
  }

  private nameIn({ plain, members }: Name, own: string): Name {
    let name = members.get(own);
    if (!name) {
      const valid = identifier(own);
      members.set(own, (name = { plain: `${plain}:${valid}`, ...(valid !== own && { displayName: V('string', own) }), members: new Map() }));
    }
    return name;
  }

  private property(id: number, within: Name, depth = 1): { name: Name; spec: Spec }[] {
    const { file } = this;
    const value = attributes(file, id);
    const own = indexText(value('Name'));
    if (!own) return [];
    const name = this.nameIn(within, own);
    const members = refsOf(value('HasProperties') ?? value('HasQuantities'));
    if (members.length) return depth < DEEPEST ? members.flatMap((each) => this.property(each, name, depth + 1)) : [];

    const quantity = Object.keys(file.schema.entity(file.type(id) ?? '')?.index ?? {}).find((each) => QUANTITY.test(each));
    const listed = value('EnumerationValues') ?? value('ListValues');
    const held = plain(quantity ? value(quantity) : (listed ?? value('NominalValue') ?? between(value('LowerBoundValue'), value('UpperBoundValue'))));
    const enumerated = value('EnumerationValues') !== null;
    const made = typed({
      // an enumeration mostly holds a single choice
      value: enumerated && Array.isArray(held.value) && held.value.length === 1 ? held.value[0] : held.value,
      type: quantity ? KINDS[quantity.slice(0, -'Value'.length)] : held.type,
      enumerated,
    }, this.units);
    if (!made) return [];
    const spec = attributeSpec(made.type, made.value, { custom: true, uniform: true });
    if (made.ifcType || made.unit) spec.fields.customData = this.dictionary(made.ifcType, made.unit);
    if (name.displayName) spec.fields.displayName = name.displayName;
    return [{ name, spec }];
  }

  private dictionary(ifcType = '', unit = ''): Value {
    const key = `${ifcType} ${unit}`;
    let value = this.about.get(key);
    if (!value) {
      const rows = [['ifcType', ifcType], ['unit', unit]].filter(([, text]) => text);
      this.about.set(key, (value = V('dictionary', new Map(rows.map(([name, text]) => [name, V('string', text)])))));
    }
    return value;
  }
}

/// A value without its wrapping, and as what it was declared.
function plain(value: StepValue): { value: Scalar | Scalar[] | null; type?: string } {
  if (Array.isArray(value)) {
    const items = value.map(plain);
    return { value: items.flatMap((each) => each.value ?? []), type: items[0]?.type };
  }
  if (typeof value !== 'object' || value === null) return { value };
  if ('typed' in value) return { value: plain(value.value).value, type: value.typed };
  return { value: 'enum' in value ? value.enum : null };
}

function between(low: StepValue, high: StepValue): StepValue {
  const ends = [low, high].map((each) => indexText(each));
  return ends.some(Boolean) ? ends.join(' – ') : null;
}

