/// Information Delivery Specifications, the form in which clients say what a model must hold. Read from version 1.0 and
/// 0.9: each specification says which elements it is about and what it asks of them.

import { refuse } from '../../base/refusal';
import { childOf, childrenOf, parseXml, textOf, type XmlNode } from '../../base/xml';
import { paramText, readDouble, type IdsValue, type Restriction } from './values';
import { xsdPattern } from './xsd-regex';

export type Cardinality = 'required' | 'optional' | 'prohibited';

export interface EntityNames {
  name: IdsValue; // of an IFC class
  predefinedType?: IdsValue;
}

interface Asked {
  cardinality: Cardinality;
  instructions?: string;
  uri?: string;
}

export type EntityFacet = Asked & EntityNames & { kind: 'entity' };
export type AttributeFacet = Asked & { kind: 'attribute'; name: IdsValue; value?: IdsValue };
export type PropertyFacet = Asked & { kind: 'property'; propertySet: IdsValue; baseName: IdsValue; dataType?: string; value?: IdsValue };
export type ClassificationFacet = Asked & { kind: 'classification'; system?: IdsValue; value?: IdsValue };
export type MaterialFacet = Asked & { kind: 'material'; value?: IdsValue };
export type PartOfFacet = Asked & { kind: 'partOf'; relation?: string; entity?: EntityNames };
export type Facet = EntityFacet | AttributeFacet | PropertyFacet | ClassificationFacet | MaterialFacet | PartOfFacet;

export interface Specification {
  index: number;
  name: string;
  identifier: string;
  description: string;
  instructions: string;
  ifcVersion: string[]; // upper case; empty for any
  cardinality: Cardinality; // whether elements that it is about must, may or mustn't be there
  applicability: Facet[];
  requirements: Facet[];
}

/// Its texts stand in this order in a file.
export const INFO = ['title', 'copyright', 'version', 'description', 'author', 'date', 'purpose', 'milestone'] as const;
export type IdsInfo = Record<(typeof INFO)[number], string>;

export interface IdsDocument {
  info: IdsInfo;
  specifications: Specification[];
}

const CARDINALITIES: readonly string[] = ['required', 'optional', 'prohibited'] satisfies Cardinality[];

/// How often something is asked for, from the attributes of its element.
export function cardinalityOf({ cardinality, use, minOccurs, maxOccurs }: Readonly<Record<string, string | undefined>>): Cardinality {
  // An unknown word here isn't an error; the other attributes decide then.
  if (cardinality !== undefined && CARDINALITIES.includes(cardinality)) return cardinality as Cardinality;
  if (use !== undefined) return use === 'prohibited' || use === 'optional' ? use : 'required';
  // The upper limit goes first, because something prohibited has 0 for both and would otherwise
  // pass as optional.
  return maxOccurs === '0' ? 'prohibited' : minOccurs === '0' ? 'optional' : 'required';
}

// ---- reading

const MOST_BYTES = 50e6;

export function readIds(text: string): IdsDocument {
  // Checked before parsing, so that an overlong text costs no such work. refuse must not return,
  // as the code after it counts on that.
  if (text.length > MOST_BYTES) refuse('ids.err.large');
  let root: XmlNode;
  try {
    root = parseXml(text);
  } catch (error) {
    // The return shows the type check that root is set from here on.
    return refuse('ids.err.xml', { why: error instanceof Error ? error.message : String(error) });
  }
  // Names come without their namespace prefix, so ids:ids passes as ids.
  if (root.name !== 'ids' || !childOf(root, 'specifications')) refuse('ids.err.notids');
  const info = childOf(root, 'info');
  return {
    info: Object.fromEntries(INFO.map((name) => [name, textOf(info, name)])) as IdsInfo,
    specifications: childrenOf(childOf(root, 'specifications'), 'specification').map((node, index): Specification => {
      const { attrs } = node;
      // Kept for two uses: its children are the facets, and in version 1.0 its attributes say how
      // often. With 0 and unbounded there the specification is optional, with neither attribute it
      // is required.
      const applicability = childOf(node, 'applicability');
      // A missing attribute becomes an empty text. The versions are split at blanks, so "IFC2X3
      // IFC4" gives two entries and an empty text none.
      return {
        index,
        name: attrs.name ?? '',
        identifier: attrs.identifier ?? '',
        description: attrs.description ?? '',
        instructions: attrs.instructions ?? '',
        ifcVersion: (attrs.ifcVersion ?? '').toUpperCase().split(/\s+/).filter(Boolean),
        // version 0.9 has it on the specification
        cardinality: cardinalityOf('minOccurs' in attrs || 'maxOccurs' in attrs ? attrs : (applicability?.attrs ?? {})),
        applicability: facetsOf(applicability),
        requirements: facetsOf(childOf(node, 'requirements')),
      };
    }),
  };
}

/**
 * A missing element gives an empty list, and flatMap drops the children that facetOf doesn't know.
 */
const facetsOf = (node: XmlNode | undefined): Facet[] => (node?.children ?? []).flatMap((each) => facetOf(each) ?? []);

function facetOf(node: XmlNode): Facet | null {
  const { name, attrs } = node;
  // Instructions and uri are left out when absent or empty, so the field doesn't exist instead of
  // holding undefined.
  const asked: Asked = { cardinality: cardinalityOf(attrs), ...(attrs.instructions && { instructions: attrs.instructions }), ...(attrs.uri && { uri: attrs.uri }) };
  const value = (child: string) => valueOf(childOf(node, child));
  const given = <K extends string>(key: K, found: IdsValue | undefined) => (found ? ({ [key]: found } as Record<K, IdsValue>) : {});
  // Takes the place of a name that the file leaves out, since the types demand one. propertySet
  // and baseName can share this one object, so it mustn't be changed later.
  const any: IdsValue = {};
  switch (name) {
    case 'entity':
      return { kind: name, ...entityOf(node), ...asked };
    case 'attribute':
      return { kind: name, name: value('name') ?? any, ...given('value', value('value')), ...asked };
    case 'property': {
      // Three spellings of the attribute are taken, and the first one present wins. Upper case
      // makes IfcLabel and IFCLABEL the same.
      const dataType = attrs.dataType ?? attrs.datatype ?? attrs.measure;
      return { kind: name, propertySet: value('propertySet') ?? any, baseName: value('baseName') ?? value('name') ?? any, ...(dataType && { dataType: dataType.toUpperCase() }), ...given('value', value('value')), ...asked };
    }
    case 'classification':
      return { kind: name, ...given('system', value('system')), ...given('value', value('value')), ...asked };
    case 'material':
      return { kind: name, ...given('value', value('value')), ...asked };
    case 'partOf': {
      const entity = childOf(node, 'entity');
      return { kind: name, ...(attrs.relation && { relation: attrs.relation.toUpperCase() }), ...(entity && { entity: entityOf(entity) }), ...asked };
    }
    default:
      return null; // a description, or something of a later version
  }
}

function entityOf(node: XmlNode): EntityNames {
  const predefinedType = valueOf(childOf(node, 'predefinedType'));
  return { name: valueOf(childOf(node, 'name')) ?? {}, ...(predefinedType && { predefinedType }) };
}

const BOUNDS = ['minExclusive', 'minInclusive', 'maxExclusive', 'maxInclusive', 'length', 'minLength', 'maxLength'] as const;

/**
 * Looks for a simple value, then a restriction, then text right in the element. Undefined means
 * that nothing was asked: the element is missing, or has neither of the two and no text.
 */
function valueOf(node: XmlNode | undefined): IdsValue | undefined {
  if (!node) return undefined;
  const simple = childOf(node, 'simpleValue');
  if (simple) return { simple: simple.text };
  const restriction = childOf(node, 'restriction');
  if (!restriction) return node.text.trim() ? { simple: node.text.trim() } : undefined;
  const all = (name: string) => childrenOf(restriction, name).map(({ attrs }) => attrs.value ?? '');
  const [enumeration, patterns] = [all('enumeration'), all('pattern')];
  const found: Restriction = { base: restriction.attrs.base ?? 'xs:string' };
  if (enumeration.length) found.enumeration = enumeration;
  // A pattern that can't be read makes xsdPattern throw, outside the try of readIds, so the whole
  // file fails with that error and not as bad XML.
  if (patterns.length) found.patterns = patterns.map(xsdPattern);
  for (const name of BOUNDS) {
    // Of a repeated bound the first counts. The test against null lets a bound of 0 through, which
    // a plain truth test would lose.
    const number = readDouble(all(name)[0] ?? '');
    if (number !== null) found[name] = number;
  }
  return found;
}

// ---- in words

const entityText = ({ name, predefinedType }: EntityNames): string => paramText(name) + (predefinedType ? ` [${paramText(predefinedType)}]` : '');

/**
 * Tells a facet in one line, such as Pset_DoorCommon.FireRating (IFCLABEL) = /EI[0-9]+/. A data
 * type or value that is absent takes its brackets or equals sign with it.
 */
export function facetText(facet: Facet): string {
  const equals = (value: IdsValue | undefined) => (value ? ` = ${paramText(value)}` : '');
  switch (facet.kind) {
    case 'entity':
      return entityText(facet);
    case 'attribute':
      return paramText(facet.name) + equals(facet.value);
    case 'property':
      return `${paramText(facet.propertySet)}.${paramText(facet.baseName)}${facet.dataType ? ` (${facet.dataType})` : ''}${equals(facet.value)}`;
    case 'classification':
      // Without a system a star takes its place, so a bare value B20 reads "* B20" and isn't taken
      // for a system.
      return (facet.system ? paramText(facet.system) : '*') + (facet.value ? ` ${paramText(facet.value)}` : '');
    case 'material':
      return facet.value ? paramText(facet.value) : '*';
    case 'partOf':
      // Filtering first keeps a stray blank out when just the relation or just the entity is
      // given.
      return [facet.relation, facet.entity && entityText(facet.entity)].filter(Boolean).join(' ');
  }
}
