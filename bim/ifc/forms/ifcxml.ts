/// Reads ifcXML into STEP text, which opens like any other file. The documents differ much in what they leave
/// out: the schema tables say what an element without a type must be, and relations that stand inside the
/// thing they belong to get their reference back to it. Two dialects are read: simple values as XML
/// attributes, and values as elements with "type" and "value", where a reference is the bare id of a line.

import { SaxesParser } from 'saxes';
import { IfcFile } from '../model';
import { parseAttrCode, schemaFor, type AttrCode, type Attribute, type Schema } from '../schema';
import { DERIVED, formatString } from '../step';
import type { StepValue } from '../types';
import { guid, idOfUuid } from './id-text';
import { INVERSES } from './inverse-attributes';

/**
 * One element of the parsed document. Only the tag loses its prefix; attribute names keep theirs,
 * so a lookup has to ask for "xsi:type" in full. The text gathers what stands directly in the
 * element, not in its children, and is trimmed when the element closes.
 */
export interface XmlNode {
  tag: string; // without its namespace
  attrs: Record<string, string>;
  children: XmlNode[];
  text: string;
}

/**
 * Something that item had to leave empty: "reference" for an id that no element defines, "unknown"
 * for an element whose class could not be worked out. The line is still written, with null in that
 * place.
 */
export interface XmlIssue {
  code: 'unknown' | 'reference';
  attribute: string;
  entity: string; // upper case, of the line that has the attribute
}

/**
 * Malformed XML throws out of this call, whereas what item cannot resolve comes back as issues
 * beside the text.
 */
export function ifcxmlToStep(document: string | Uint8Array): { text: string; issues: XmlIssue[] } {
  const root = parse(typeof document === 'string' ? document : decode(document));
  return new Reader(root).read();
}

/**
 * The first byte tells the two UTF-16 orders apart, since their XML declaration cannot be matched
 * as plain letters. Otherwise the encoding named in the first 200 bytes counts, read as latin1
 * because that maps any byte to a character, and then UTF-8.
 */
function decode(bytes: Uint8Array): string {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 200));
  const utf16 = bytes[0] === 0xff ? 'utf-16le' : bytes[0] === 0xfe ? 'utf-16be' : undefined;
  try {
    return new TextDecoder(utf16 ?? /encoding=["']([\w-]+)["']/i.exec(head)?.[1] ?? 'utf-8').decode(bytes);
  } catch {
    // TextDecoder throws on an encoding label it does not know, and the bytes are then read as
    // UTF-8.
    return new TextDecoder().decode(bytes);
  }
}

/**
 * Builds the tree with a stack of open elements whose last entry is the innermost. The stack
 * starts with a nameless node, so that the root element has a parent like any other and is found
 * as its first child.
 */
function parse(text: string): XmlNode {
  const top: XmlNode = { tag: '', attrs: {}, children: [], text: '' };
  const open = [top];
  const parser = new SaxesParser();
  parser.on('error', (error) => {
    throw error;
  });
  parser.on('opentag', ({ name, attributes }) => {
    const node: XmlNode = { tag: name.slice(name.indexOf(':') + 1), attrs: attributes, children: [], text: '' };
    open[open.length - 1].children.push(node);
    open.push(node);
  });
  const add = (part: string) => (open[open.length - 1].text += part);
  parser.on('text', add);
  parser.on('cdata', add);
  parser.on('closetag', () => {
    const node = open.pop()!;
    // Text arrives in pieces, before and after children and CDATA sections, so it can be trimmed
    // only once the element is complete.
    node.text = node.text.trim();
  });
  parser.write(text).close();
  return top.children[0];
}

/// What an element holds that does not say it, where the schema alone does not tell.
const HINT: Readonly<Record<string, string>> = {
  ObjectPlacement: 'IFCLOCALPLACEMENT',
  PlacementRelTo: 'IFCLOCALPLACEMENT',
  RelativePlacement: 'IFCAXIS2PLACEMENT3D',
  WorldCoordinateSystem: 'IFCAXIS2PLACEMENT3D',
  MappingOrigin: 'IFCAXIS2PLACEMENT3D',
  MappingTarget: 'IFCCARTESIANTRANSFORMATIONOPERATOR3D',
  Representation: 'IFCPRODUCTDEFINITIONSHAPE',
  ContextOfItems: 'IFCGEOMETRICREPRESENTATIONCONTEXT',
  MappedRepresentation: 'IFCSHAPEREPRESENTATION',
};

const lower = (text: string): string => text.toLowerCase();

/**
 * A STEP line in the making. The class is in upper case and the params follow the order of the
 * schema's attributes.
 */
interface Line {
  type: string;
  params: StepValue[];
}

/**
 * Works in passes that depend on their order. The constructor indexes ids and picks the schema;
 * read then makes lines, which pull in nested and referenced ones by recursion; back references
 * follow once the lines exist; and only then is the text written.
 */
class Reader {
  private readonly schema: Schema;
  /**
   * By line number. An entry is set before its params are read, so its presence means "begun", not
   * "complete".
   */
  private readonly lines = new Map<number, Line>();
  /**
   * A number is given at the first mention of an id, which may be a reference long before the line
   * itself. An id can therefore have a number and no entry in lines.
   */
  private readonly numbers = new Map<string, number>(); // id in the document to line number
  /**
   * Elements by their id, complete before the first line is made, so that forward references can
   * be told from dangling ones. Of two elements with the same id the later one stays.
   */
  private readonly defined = new Map<string, XmlNode>();
  private readonly issues: XmlIssue[] = [];
  /// References from relations back to the things they stand in.
  private readonly backs: { relation: number; attribute: string; to: number }[] = [];
  /**
   * The highest number given out. Counting begins at 1, so 0 is free to mean "none" in numberOf.
   */
  private last = 0;

  constructor(private readonly root: XmlNode) {
    const types = new Set<string>();
    const walk = (node: XmlNode) => {
      const id = idOf(node);
      // An element with "ref" only mentions a line that is defined elsewhere, and must not take
      // the place of the definition.
      if (id && node.attrs.ref === undefined) this.defined.set(id, node);
      // Both dialects name classes, one in the tag and one in "type". A tag such as
      // IfcLabel-wrapper does not match, because of its hyphen.
      for (const name of [node.tag, node.attrs.type ?? '']) if (/^ifc\w+$/i.test(name)) types.add(name.toUpperCase());
      for (const child of node.children) walk(child);
    };
    walk(root);
    this.schema = schemaFor(statedSchema(root, types));
  }

  read(): { text: string; issues: XmlIssue[] } {
    const { root } = this;
    const isLine = (node: XmlNode) => this.entityOf(node) !== undefined;
    // lines stand in the root or in one element inside it
    const top = isLine(root) ? [root] : [root, ...root.children.filter((node) => !isLine(node))].flatMap(({ children }) => children.filter(isLine));
    for (const node of top) this.line(node, this.entityOf(node)!);
    // a line may stand where the schema knows no place for it, and still be referred to
    for (const [id, number] of this.numbers) {
      // Making a line can number further ids. A Map also visits entries that are added during the
      // loop, so lines reached only through these leftovers are made too.
      const node = this.defined.get(id);
      const type = node && this.entityOf(node);
      if (type && !this.lines.has(number)) this.line(node, type);
    }
    // This waits until the lines above are made, because putBack needs the params of the relation,
    // and a relation may be referred to before its own line is read.
    for (const { relation, attribute, to } of this.backs) this.putBack(relation, attribute, to);
    // definitions that only say what they declare belong to the project
    const project = [...this.lines].find(([, { type }]) => type === 'IFCPROJECT')?.[0];
    // A RelatingContext that the document states is kept, since putBack fills a single value only
    // where it is null.
    if (project) for (const [id, { type }] of this.lines) if (type === 'IFCRELDECLARES') this.putBack(id, 'RelatingContext', project);

    const header = `ISO-10303-21;HEADER;FILE_NAME(${formatString(headerName(root))},'',(''),(''),'','','');FILE_SCHEMA(('${this.schema.name}'));ENDSEC;DATA;ENDSEC;END-ISO-10303-21;`;
    // The file starts with an empty data section, and its header decides the schema under which
    // the lines are set.
    const file = new IfcFile(new TextEncoder().encode(header));
    // The map is in order of making, which differs from the order of numbers when a line was
    // referred to before it was read.
    for (const [id, { type, params }] of [...this.lines].sort(([a], [b]) => a - b)) file.set(id, type, params);
    return { text: new TextDecoder().decode(file.save()), issues: this.issues };
  }

  /// The entity that an element names, in its type or its tag.
  private entityOf(node: XmlNode): string | undefined {
    // The stated type goes before the tag, as the tag is often an attribute's name:
    // RelatingStructure with xsi:type "ifc:IfcSpace" gives IFCSPACE. A name that is unknown or
    // abstract is passed over for the next one.
    const stated = [node.attrs['xsi:type'], node.attrs.type, node.tag].map((name) => name?.slice(name.indexOf(':') + 1).toUpperCase());
    return stated.find((name) => name && this.schema.entity(name)?.abstract === false);
  }

  private numberOf(id: string): number {
    let number = this.numbers.get(id);
    if (!number) this.numbers.set(id, (number = ++this.last));
    return number;
  }

  /**
   * Has three outcomes that callers must keep apart: undefined when the element is no reference,
   * null when it names an id that nothing defines, and otherwise the reference. Bare text counts
   * only when it is a known id, so ordinary text comes out as undefined rather than as a dangling
   * reference.
   */
  private refOf(node: XmlNode): StepValue | undefined {
    const id = node.attrs.ref ?? node.attrs.href?.replace(/^#/, '') ?? (!node.children.length && this.defined.has(node.text) ? node.text : undefined);
    if (id === undefined) return undefined;
    return this.defined.has(id) ? { ref: this.numberOf(id) } : null;
  }

  /**
   * Makes the line of an element, with the lines nested in it, and gives its number. An element
   * that is met again gives the number it already has.
   */
  private line(node: XmlNode, type: string): number {
    const id = idOf(node);
    const number = id ? this.numberOf(id) : ++this.last;
    if (this.lines.has(number)) return number;
    const line: Line = { type, params: [] };
    // The line is registered before its params are read. Elements that refer to each other in a
    // circle would otherwise recurse without end.
    this.lines.set(number, line);
    const { attrs, derived } = this.schema.entity(type)!;
    // Names are compared in lower case, as documents differ from the schema in how they write
    // them.
    const given = new Map(Object.entries(node.attrs).map(([name, text]) => [lower(name), text]));
    const inside = new Map(node.children.map((child) => [lower(child.tag), child]));
    line.params = attrs.map((attribute): StepValue => {
      const key = lower(attribute.name);
      if (derived.has(attribute.name)) return DERIVED;
      const text = given.get(key);
      const child = inside.get(key);
      let value: StepValue = null;
      if (text !== undefined) value = this.fromAttribute(attribute, text, type, node);
      else if (child) value = this.fromElement(attribute, child, type, node);
      // A UUID is turned into the IFC form, and other text stays as it is. Without a value the id
      // is made from the document's own id, or from the line number if there is none.
      if (attribute.name === 'GlobalId') return idOfUuid(String(value ?? '')) ?? (value || guid(`ifcxml ${id ?? number}`));
      return value;
    });
    const own = new Set(attrs.map(({ name }) => lower(name)));
    // A child that is no attribute of the class may still be an inverse one, holding relations
    // that have to point back at this line.
    for (const child of node.children) if (!own.has(lower(child.tag))) this.relations(child, type, number);
    return number;
  }

  /// Relations that stand inside the thing they belong to, under the name of an inverse attribute.
  private relations(child: XmlNode, type: string, to: number): void {
    const inverse = inverseOf(this.schema, type, child.tag);
    if (!inverse) return;
    const [relation, attribute] = inverse;
    // The child may be the relation itself or a container with several. It counts as the relation
    // when it is a reference or names a fitting class; otherwise its children are taken.
    const isRelation = (node: XmlNode) => this.refOf(node) !== undefined || this.schema.isA(this.entityOf(node) ?? '', relation);
    for (const node of isRelation(child) ? [child] : child.children) {
      const ref = this.refOf(node);
      // An element that names no class takes the one the inverse attribute declares, unless that
      // is abstract and so cannot have lines.
      const entity = this.entityOf(node) ?? (this.schema.entity(relation)?.abstract === false ? relation : undefined);
      // A dangling reference is null here and meets neither branch, so it leaves nothing to put
      // back.
      if (ref && typeof ref === 'object' && 'ref' in ref) this.backs.push({ relation: ref.ref, attribute, to });
      else if (ref === undefined && entity) this.backs.push({ relation: this.line(node, entity), attribute, to });
    }
  }

  /**
   * Writes a reference into a relation without disturbing what the document states. A single value
   * is filled only when null; a list gains the reference once. With #4 in the list, putting back 7
   * gives #4 and #7, and doing so again changes nothing.
   */
  private putBack(relation: number, attribute: string, to: number): void {
    const line = this.lines.get(relation);
    const entity = line && this.schema.entity(line.type);
    const at = entity?.index[attribute];
    if (!line || at === undefined) return;
    const value = line.params[at];
    if (!entity!.attrs[at].t.agg) line.params[at] ??= { ref: to };
    else if (!Array.isArray(value)) line.params[at] = [{ ref: to }];
    else if (!value.some((one) => one && typeof one === 'object' && 'ref' in one && one.ref === to)) value.push({ ref: to });
  }

  /**
   * Reads an attribute written as a child element. A list may be a lone reference, flat text such
   * as "0 0 1", or one child for each member. Members that come out as null are dropped, and a
   * list left without members becomes null.
   */
  private fromElement(attribute: Attribute, child: XmlNode, entity: string, owner: XmlNode): StepValue {
    const { t } = attribute;
    if (!t.agg || child.attrs['xsi:nil'] === 'true') return this.item(child, attribute, entity);
    if (!child.children.length) {
      const ref = this.refOf(child);
      if (ref) return [ref];
      return child.text ? this.fromAttribute(attribute, child.text, entity, owner) : null;
    }
    const members = child.children.map((one) => this.item(one, attribute, entity)).filter((one) => one !== null);
    if (!members.length) return null;
    // Members stand in one flat sequence up to here, and the row length has to be worked out from
    // the attribute and its owner.
    return t.agg > 1 ? inRows(members, rowLength(attribute.name, entity, owner)) : members;
  }

  /// One value of an attribute: a reference, a typed value, a simple one, or a line made of the element.
  item(node: XmlNode, attribute: Attribute, entity: string): StepValue {
    const { name, t } = attribute;
    const ref = this.refOf(node);
    // The issue is noted here because only this place knows the attribute and the class it belongs
    // to.
    if (ref === null) this.issues.push({ code: 'reference', attribute: name, entity });
    if (ref !== undefined) return ref;
    const wrapped = this.wrapped(node);
    if (wrapped !== undefined) return wrapped;
    const typed = node.attrs.type?.toUpperCase();
    if (typed && this.schema.typeCode(typed) !== undefined) {
      const text = node.attrs.value ?? node.text;
      // Only a select needs the type's name to tell its choices apart. Elsewhere the schema fixes
      // the type, and the bare value is written.
      if (t.base !== 'S') return this.scalar(t, text);
      const code = parseAttrCode(this.schema.typeCode(typed)!);
      const value = node.children.length ? node.children.map((one) => this.scalar(code, one.attrs.value ?? one.text)) : this.scalar(code, text);
      // An element with neither value, text nor children is null, but value="" is a stated empty
      // text and stays.
      return value === null || (node.attrs.value === undefined && !node.text && !node.children.length) ? null : { typed, value };
    }
    const stated = this.entityOf(node);
    // A nested entity becomes a line of its own, and the attribute holds a reference to it.
    if (stated) return { ref: this.line(node, stated) };
    const [only] = node.children;
    // an element that only wraps another
    if (node.children.length === 1 && (this.entityOf(only) || this.wrapped(only) !== undefined || this.refOf(only))) return this.item(only, attribute, entity);
    if (t.base !== 'E' && t.base !== 'S') return this.scalar(t, node.attrs.value ?? node.text);
    // Without children or attributes there is nothing to infer a class from, and a guess would put
    // an empty line into the file.
    const inferred = node.children.length || Object.keys(node.attrs).length ? this.infer(node, attribute, entity) : undefined;
    if (inferred) return { ref: this.line(node, inferred) };
    this.issues.push({ code: 'unknown', attribute: name, entity });
    return null;
  }

  /// The value of an element such as IfcLabel-wrapper; undefined for any other element.
  wrapped(node: XmlNode): StepValue | undefined {
    const type = /^(ifc\w+)-wrapper$/i.exec(node.tag)?.[1].toUpperCase();
    if (!type) return undefined;
    const stated = this.schema.typeCode(type);
    // A type that the schema lacks is read as text, and its value goes out bare, since its name
    // would mean nothing there.
    const code = parseAttrCode(stated ?? 's');
    const parts = code.agg ? node.text.split(/\s+/).filter(Boolean) : [node.text];
    // Bases other than numbers, booleans, logicals and enumerations are read as text.
    const values = parts.map((text) => (code.base === 'e' ? { enum: text.toUpperCase() } : this.scalar('rnibl'.includes(code.base) ? code : { ...code, base: 's' }, text)));
    const value = code.agg ? values : values[0];
    return stated === undefined ? value : { typed: type, value };
  }

  scalar({ base }: Pick<AttrCode, 'base'>, text: string): StepValue {
    const trimmed = text.trim();
    switch (base) {
      case 's':
      case 'S':
      case 'E':
        // Texts keep their outer white space; the other kinds are read from the trimmed form.
        return text;
      case 'r':
      case 'n':
      case 'i': {
        const value = Number(trimmed);
        // The test for empty text is needed because Number('') is 0. What is not finite becomes
        // null, and integers are rounded: "2.6" gives 3.
        return trimmed && Number.isFinite(value) ? (base === 'i' ? Math.round(value) : value) : null;
      }
      case 'b':
      case 'l': {
        if (/^(true|1|t)$/i.test(trimmed)) return { enum: 'T' };
        // A logical has a third item, so text that is neither true nor false gives U. A boolean
        // has none and gives F.
        return { enum: base === 'l' && !/^(false|0|f)$/i.test(trimmed) ? 'U' : 'F' };
      }
      case 'e':
        // Items are upper case with underscores in STEP: "half-open" becomes HALF_OPEN.
        return trimmed ? { enum: trimmed.toUpperCase().replace(/[^A-Z0-9_]/g, '_') } : null;
      case 'x':
        return { bin: trimmed };
    }
    return null;
  }

  /// An attribute that is written as an XML attribute. Lists are flat there, lists of lists too.
  fromAttribute({ name, t }: Attribute, text: string, entity: string, owner: XmlNode): StepValue {
    if (!t.agg) {
      if (t.base !== 'E' && t.base !== 'S') return this.scalar(t, text);
      // An attribute can hold an entity or a select only as the id of an element.
      return this.defined.has(text) ? { ref: this.numberOf(text) } : null;
    }
    const parts = text.split(/\s+/).filter(Boolean);
    const members = parts.map((part) => (t.base === 'E' ? (this.defined.has(part) ? { ref: this.numberOf(part) } : null) : this.scalar(t, part))).filter((one) => one !== null);
    // With rows of 3, "1 2 3 4 5 6" becomes [[1,2,3],[4,5,6]].
    return t.agg > 1 ? inRows(members, rowLength(name, entity, owner)) : members;
  }

  /// The entity of an element that does not say it.
  infer(node: XmlNode, { name, t }: Attribute, parent: string): string | undefined {
    const { schema } = this;
    let hint: string | undefined = HINT[name];
    // A profile lies in a plane, so its position has two dimensions.
    if (name === 'Position') hint = schema.isA(parent, 'IFCPROFILEDEF') ? 'IFCAXIS2PLACEMENT2D' : 'IFCAXIS2PLACEMENT3D';
    const coordinates = node.attrs.CoordList;
    if (name === 'Coordinates' && coordinates !== undefined) {
      const count = coordinates.split(/\s+/).filter(Boolean).length;
      // A count that 3 does not divide, such as 8, cannot be triples and is taken as pairs. A
      // count of 6 would fit both and is read as 3D unless the parent says otherwise.
      hint = schema.isA(parent, 'IFCCARTESIANPOINTLIST2D') || count % 3 ? 'IFCCARTESIANPOINTLIST2D' : 'IFCCARTESIANPOINTLIST3D';
    }
    if (name === 'Location' && parent === 'IFCAXIS2PLACEMENT2D') hint = 'IFCCARTESIANPOINT';
    if (hint && schema.has(hint)) return hint;

    // Without a hint, the candidates are the concrete classes under the declared entity, or under
    // the members of the select.
    const within = t.base === 'E' ? [t.tname!] : [...schema.members(t.tname)];
    const allowed = within.flatMap((one) => schema.subtypes(one)).filter((one) => !schema.entity(one)!.abstract);
    if (allowed.length === 1) return allowed[0];
    // Identity, references and namespace attributes say nothing about the class and are left out
    // of the comparison.
    const names = [...Object.keys(node.attrs).filter((key) => !/^(xsi:|xmlns)/.test(key) && !['id', 'href', 'ref'].includes(key)), ...node.children.map(({ tag }) => tag)].map(lower);
    let best: string | undefined;
    for (const one of allowed) {
      const { attrs } = schema.entity(one)!;
      const own = new Set(attrs.map((attr) => lower(attr.name)));
      if (!names.every((key) => own.has(key) || inverseOf(schema, one, key))) continue;
      // Among the classes that know all the names, the one with the fewest attributes wins, as it
      // leaves the least unsaid. A tie keeps the earlier one.
      if (!best || attrs.length < schema.entity(best)!.attrs.length) best = one;
    }
    return best;
  }
}

/**
 * Where there is no "id", globalId takes its place, so references by it resolve too.
 */
const idOf = (node: XmlNode): string | undefined => node.attrs.id ?? node.attrs.globalId;

/**
 * The last row may be short: 7 members in rows of 3 give rows of 3, 3 and 1. The length must be
 * above 0, which rowLength keeps.
 */
const inRows = (members: StepValue[], length: number): StepValue[] =>
  Array.from({ length: Math.ceil(members.length / length) }, (_, row) => members.slice(row * length, (row + 1) * length));

/// How many values a row of a list of lists has, since the document writes them in one.
function rowLength(attribute: string, entity: string, owner: XmlNode): number {
  if (entity === 'IFCCARTESIANPOINTLIST2D' || attribute === 'TexCoordsList') return 2;
  if (attribute !== 'WeightsData' && attribute !== 'ControlPointsList') return 3;
  // a spline surface has as many points across as its knots and degree ask for
  const given = (name: string) => owner.attrs[name] ?? owner.children.find(({ tag }) => lower(tag) === lower(name))?.text ?? '';
  const knots = given('VMultiplicities').split(/\s+/).filter(Boolean).map(Number);
  // Points across are the sum of the multiplicities less the degree less 1: "4 4" with degree 3
  // gives 8 - 3 - 1 = 4.
  const across = knots.reduce((sum, count) => sum + count, 0) - Number(given('VDegree')) - 1;
  // Missing knots and degree give -1, and an unreadable degree gives NaN; both fall back to 3.
  return across > 0 ? across : 3;
}

/**
 * Parsed from INVERSES at the first lookup and then shared by all readers, whatever their schema.
 */
let inverses: Map<string, Map<string, [relation: string, attribute: string]>> | undefined;

/// The relation behind an inverse attribute of an entity or one of its supertypes, whatever its case.
function inverseOf(schema: Schema, type: string, name: string): [relation: string, attribute: string] | undefined {
  inverses ??= new Map(
    INVERSES.split('\n').map((row) => {
      const [entity, own] = row.split('|');
      return [entity.toUpperCase(), new Map(own.split(';').map((one) => {
        // One entry has the form "Inverse=Relation.Attribute", where the last part is the
        // attribute that points back.
        const [key, relation, attribute] = one.split(/[=.]/);
        return [lower(key), [relation.toUpperCase(), attribute]];
      }))];
    }),
  );
  // The search climbs from the class to its supertypes, so the nearest entry wins.
  for (let at = schema.entity(type); at; at = schema.entity(at.parent)) {
    const found = inverses.get(at.upper)?.get(lower(name));
    if (found) return found;
  }
  return undefined;
}

/// The schema that the document's namespaces name, else the first that has all its classes.
function statedSchema(root: XmlNode, types: ReadonlySet<string>): string {
  // In the pattern 4x3 has to stand before 4, or "IFC4X3" would be cut to "IFC4".
  const stated = Object.values(root.attrs).map((text) => /ifc(2x3|4x3|4)/i.exec(text)?.[0]).find(Boolean);
  if (stated) return stated;
  const fits = (key: string) => [...types].every((type) => schemaFor(key).has(type) || schemaFor(key).typeCode(type) !== undefined);
  // The order is a preference for documents that fit several schemas; IFC4 is also the answer when
  // none fits.
  return ['IFC4', 'IFC4X3', 'IFC2X3'].find(fits) ?? 'IFC4';
}

/**
 * The element may have any tag that ends in "header", such as iso_10303_28_header. Without one the
 * name is an empty text.
 */
function headerName(root: XmlNode): string {
  const header = root.children.find(({ tag }) => lower(tag).endsWith('header'));
  return header?.children.find(({ tag }) => lower(tag) === 'name')?.text ?? '';
}
