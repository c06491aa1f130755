/// Writes an Information Delivery Specification as a file of version 1.0, and reads values as people type them.

import { document, element, escaped, leaf } from '../../base/xml';
import { INFO, type Cardinality, type EntityNames, type Facet, type IdsDocument, type Specification } from './ids';
import { paramText, readDouble, type IdsValue, type Restriction } from './values';
import { xsdPattern } from './xsd-regex';

/// The schema wants facets in this order.
const ORDER: readonly Facet['kind'][] = ['entity', 'partOf', 'classification', 'attribute', 'property', 'material'];
const VERSIONS = ['IFC2X3', 'IFC4', 'IFC4X3_ADD2'];

const NAMESPACES = {
  xmlns: 'http://standards.buildingsmart.org/IDS',
  'xmlns:xs': 'http://www.w3.org/2001/XMLSchema',
  'xmlns:xsi': 'http://www.w3.org/2001/XMLSchema-instance',
  'xsi:schemaLocation': 'http://standards.buildingsmart.org/IDS http://standards.buildingsmart.org/IDS/1.0/ids.xsd',
};

export const writeIds = ({ info, specifications }: IdsDocument): string =>
  document(
    element('ids', NAMESPACES, [
      element('info', {}, INFO.map((name) => (name === 'title' ? element(name, {}, escaped(info.title)) : leaf(name, info[name])))),
      element('specifications', {}, specifications.map(specification)),
    ]),
  );

function specification({ name, identifier, description, instructions, ifcVersion, cardinality, applicability, requirements }: Specification): string {
  const occurs = { minOccurs: cardinality === 'required' ? '1' : '0', maxOccurs: cardinality === 'prohibited' ? '0' : 'unbounded' };
  const inOrder = (facets: readonly Facet[]) => ORDER.flatMap((kind) => facets.filter((facet) => facet.kind === kind));
  return element(
    'specification',
    { name, ifcVersion: (ifcVersion.length ? ifcVersion : VERSIONS).join(' '), identifier: identifier || null, description: description || null, instructions: instructions || null },
    [
      element('applicability', occurs, inOrder(applicability).map((facet) => facetXml(facet, null))),
      requirements.length ? element('requirements', {}, inOrder(requirements).map((facet) => facetXml(facet, facet.cardinality))) : '',
    ],
  );
}

function facetXml(facet: Facet, cardinality: Cardinality | null): string {
  const { kind } = facet;
  // an element is of a class or it isn't
  const attributes = { cardinality: kind === 'entity' ? null : cardinality, uri: cardinality ? facet.uri : null, instructions: cardinality ? facet.instructions : null };
  const value = (name: string, given: IdsValue | undefined) => (given ? element(name, {}, valueXml(given)) : '');
  const names = ({ name, predefinedType }: EntityNames) => [value('name', name), value('predefinedType', predefinedType)];
  switch (facet.kind) {
    case 'entity':
      return element(kind, attributes, names(facet));
    case 'partOf':
      return element(kind, { relation: facet.relation, ...attributes }, facet.entity ? element('entity', {}, names(facet.entity)) : '');
    case 'classification':
      return element(kind, attributes, [value('value', facet.value), value('system', facet.system)]);
    case 'attribute':
      return element(kind, attributes, [value('name', facet.name), value('value', facet.value)]);
    case 'property':
      return element(kind, { dataType: facet.dataType, ...attributes }, [value('propertySet', facet.propertySet), value('baseName', facet.baseName), value('value', facet.value)]);
    case 'material':
      return element(kind, attributes, value('value', facet.value));
  }
}

const NUMBERS = ['minExclusive', 'minInclusive', 'maxExclusive', 'maxInclusive', 'length', 'minLength', 'maxLength'] as const;

function valueXml(value: IdsValue): string {
  if ('simple' in value) return element('simpleValue', {}, escaped(value.simple));
  const part = (name: string, text: string | number) => element(`xs:${name}`, { value: String(text) });
  return element('xs:restriction', { base: value.base ?? 'xs:string' }, [
    ...(value.enumeration ?? []).map((text) => part('enumeration', text)),
    ...(value.patterns ?? []).map(({ xsd }) => part('pattern', xsd)),
    ...NUMBERS.flatMap((name) => (value[name] === undefined ? [] : [part(name, value[name])])),
  ]);
}

// ---- as typed

/// A value as it stands in a field for editing; `readTyped` reads it again.
export const typedText = (value: IdsValue | undefined): string => (value ? paramText(value, ({ xsd }) => xsd) : '');

const SIGNS: Record<string, 'minExclusive' | 'minInclusive' | 'maxExclusive' | 'maxInclusive'> = { '>': 'minExclusive', '≥': 'minInclusive', '>=': 'minInclusive', '<': 'maxExclusive', '≤': 'maxInclusive', '<=': 'maxInclusive' };
const BOUND = /^(>=|<=|[><≥≤])\s*(\S+)$/;

/// "EI30" is that text, "EI30 | EI60" one of them, "/EI\d+/" a pattern, "≥ 0.9, < 2" a range.
export function readTyped(text: string): IdsValue | undefined {
  const plain = text.trim();
  if (!plain) return undefined;
  if (plain.length > 2 && plain.startsWith('/') && plain.endsWith('/')) return { base: 'xs:string', patterns: plain.slice(1, -1).split('/ | /').map(xsdPattern) };
  const bounds = plain.split(/,\s+|;\s*/).map((part) => BOUND.exec(part.trim()));
  if (bounds.every((bound) => bound && readDouble(bound[2].replace(',', '.')) !== null)) {
    const found: Restriction = { base: 'xs:double' };
    for (const bound of bounds) found[SIGNS[bound![1]]] = readDouble(bound![2].replace(',', '.'))!;
    return found;
  }
  const several = plain.split(/\s\|\s/).map((each) => each.trim()).filter(Boolean);
  return several.length > 1 ? { base: 'xs:string', enumeration: several } : { simple: plain };
}
