/// ReqIF 1.2, in which requirement tools exchange their models. Every item is an object of one type, whose
/// attributes carry the item's fields; links are relations, and the tree of items is a specification. What the
/// tree can't show (a parent that is missing or goes round, a tree deeper than readers take) stands in an attribute.

import { oneOf } from './lists';
import { clean, KINDS, LIMITS, LINK_TYPES, msg, OUTCOMES, problem, STATUSES, timeOf } from './model';
import type { Item, Trace, TraceData } from './model';
import type { Problem } from './problem';
import { esc, kid, kids, parseXml, plainText, XmlError, type XmlNode } from './shared/xml';

const NAMESPACE = 'http://www.omg.org/spec/ReqIF/20110401/reqif.xsd';

/// Which item field an attribute holds, by the long names that tools give it. The first is the one written.
const FIELD_NAMES = {
  title: ['ReqIF.Name', 'ReqIF.ChapterName', 'Name', 'Title', 'Chapter Name'],
  text: ['ReqIF.Text', 'Text', 'Description', 'ReqIF.Description'],
  id: ['ReqIF.ForeignID', 'Object Identifier', 'ID'],
  status: ['Status', 'ReqIF.Status'],
  kind: ['Kind', 'ReqIF.Kind'],
  parent: ['Trace.Parent'],
  results: ['Trace.Results'],
} as const;
type Field = keyof typeof FIELD_NAMES;
const FIELDS = Object.keys(FIELD_NAMES) as Field[];
const FIELD_OF = new Map<string, Field>(FIELDS.flatMap((field) => FIELD_NAMES[field].map((name) => [name, field] as const)));

/// An item's own attributes keep their names; one that would be read as a field gets this in front.
const OWN = 'Attribute.';
const outerName = (name: string) => (FIELD_OF.has(name) || name.startsWith(OWN) ? OWN + name : name);

const DEEPEST = 80; // levels of the tree; each takes two of the file

export interface ReqifOptions {
  title?: string;
  at?: string | number | Date | null; // when the file is made; now, when left out
}

/// The text of a ReqIF file with the model's current items.
export function writeReqif(spec: Trace, { title = '', at = null }: ReqifOptions = {}): string {
  const time = timeOf(at);
  const take = identifiers();
  const ids = new Map(spec.live.map(({ id }) => [id, take(id)]));
  const attrNames = [...new Set(spec.live.flatMap(({ attrs }) => Object.keys(attrs)))];
  const titles = [...FIELDS.map((field): string => FIELD_NAMES[field][0]), ...attrNames.map(outerName)];
  const definitions = new Map(titles.map((name) => [name, take('_a-1')])); // short, since every value repeats it
  const [text, objectType, specificationType] = ['_text', '_item', '_specification-type'].map(take);
  const relationTypes = new Map(LINK_TYPES.map((type) => [type, take(`_${type}`)]));

  const open = (tag: string, identifier: string, longName?: string) =>
    `<${tag} IDENTIFIER="${identifier}" LAST-CHANGE="${time}"${longName === undefined ? '' : ` LONG-NAME="${attribute(longName)}"`}`;
  const typed = (kind: string, identifier: string) => `<TYPE><${kind}-REF>${identifier}</${kind}-REF></TYPE>`;

  const tree = treeOf(spec);
  const out = [
    '<?xml version="1.0" encoding="UTF-8"?>',
    `<REQ-IF xmlns="${NAMESPACE}">`,
    `<THE-HEADER><REQ-IF-HEADER IDENTIFIER="${take('_header')}">`,
    `<CREATION-TIME>${time}</CREATION-TIME><REQ-IF-TOOL-ID>Orvane</REQ-IF-TOOL-ID>`,
    '<REQ-IF-VERSION>1.0</REQ-IF-VERSION>', // of the exchange schema, whose namespace 1.2 keeps
    `<SOURCE-TOOL-ID>Orvane</SOURCE-TOOL-ID><TITLE>${esc(clean(title, LIMITS.title))}</TITLE>`,
    '</REQ-IF-HEADER></THE-HEADER>',
    '<CORE-CONTENT><REQ-IF-CONTENT>',
    `<DATATYPES>${open('DATATYPE-DEFINITION-STRING', text, 'Text')} MAX-LENGTH="${LIMITS.text}"/></DATATYPES>`,
    '<SPEC-TYPES>',
    `${open('SPEC-OBJECT-TYPE', objectType, 'Item')}><SPEC-ATTRIBUTES>`,
    ...[...definitions].map(([name, identifier]) =>
      `${open('ATTRIBUTE-DEFINITION-STRING', identifier, name)}>${typed('DATATYPE-DEFINITION-STRING', text)}</ATTRIBUTE-DEFINITION-STRING>`),
    '</SPEC-ATTRIBUTES></SPEC-OBJECT-TYPE>',
    ...[...relationTypes].map(([type, identifier]) => `${open('SPEC-RELATION-TYPE', identifier, type)}/>`),
    `${open('SPECIFICATION-TYPE', specificationType, 'Specification')}/>`,
    '</SPEC-TYPES>',
    '<SPEC-OBJECTS>',
  ];

  for (const item of spec.live) {
    const results = spec.results.get(item.id) ?? [];
    const fields: Record<Field, string> = {
      title: item.title,
      text: item.text,
      id: item.id,
      status: item.status ?? '',
      kind: item.kind,
      parent: tree.lost.has(item.id) ? (item.parent ?? '') : '',
      results: results.map((result) => `${result.at} ${result.outcome}`).join('\n'),
    };
    const values = [
      ...FIELDS.filter((field) => fields[field] || field === 'title').map((field) => [FIELD_NAMES[field][0], fields[field]]),
      ...Object.entries(item.attrs).map(([name, value]) => [outerName(name), value]),
    ];
    out.push(`${open('SPEC-OBJECT', ids.get(item.id)!)}><VALUES>`);
    for (const [name, value] of values) {
      const definition = `<DEFINITION><ATTRIBUTE-DEFINITION-STRING-REF>${definitions.get(name)}</ATTRIBUTE-DEFINITION-STRING-REF></DEFINITION>`;
      out.push(`<ATTRIBUTE-VALUE-STRING THE-VALUE="${attribute(value)}">${definition}</ATTRIBUTE-VALUE-STRING>`);
    }
    out.push(`</VALUES>${typed('SPEC-OBJECT-TYPE', objectType)}</SPEC-OBJECT>`);
  }
  out.push('</SPEC-OBJECTS>', '<SPEC-RELATIONS>');
  for (const { from, to, type } of spec.links) {
    const [source, target] = [ids.get(from), ids.get(to)];
    if (!source || !target) continue; // a relation needs both its objects
    const ends = `<SOURCE><SPEC-OBJECT-REF>${source}</SPEC-OBJECT-REF></SOURCE><TARGET><SPEC-OBJECT-REF>${target}</SPEC-OBJECT-REF></TARGET>`;
    out.push(`${open('SPEC-RELATION', take('_r-1'))}>${typed('SPEC-RELATION-TYPE', relationTypes.get(type)!)}${ends}</SPEC-RELATION>`);
  }
  out.push('</SPEC-RELATIONS>', '<SPECIFICATIONS>');
  out.push(`${open('SPECIFICATION', take('_specification'), clean(title, LIMITS.title) || 'Items')}>${typed('SPECIFICATION-TYPE', specificationType)}`);
  const place = (items: readonly Item[]) => {
    if (!items.length) return;
    out.push('<CHILDREN>');
    for (const { id } of items) {
      out.push(`${open('SPEC-HIERARCHY', take('_p-1'))}><OBJECT><SPEC-OBJECT-REF>${ids.get(id)}</SPEC-OBJECT-REF></OBJECT>`);
      place(tree.under.get(id) ?? []);
      out.push('</SPEC-HIERARCHY>');
    }
    out.push('</CHILDREN>');
  };
  place(tree.roots);
  out.push('</SPECIFICATION></SPECIFICATIONS>', '</REQ-IF-CONTENT></CORE-CONTENT>', '</REQ-IF>', '');
  return out.join('\n');
}

/// A text in double quotes; a reader would turn its bare line breaks and tabs into blanks.
const attribute = (text: string) => esc(text).replace(/[\t\n\r]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/// Gives identifiers as XML allows them, each only once: what another took ends in the next free number.
function identifiers(): (wanted: string) => string {
  const taken = new Set<string>();
  const last = new Map<string, number>(); // by stem, so that thousands of a kind don't search from 1 again
  return (wanted) => {
    const safe = wanted.replace(/[^A-Za-z0-9_.-]/g, '_').replace(/^(?![A-Za-z_])/, '_');
    let found = safe;
    if (taken.has(safe)) {
      const stem = safe.replace(/-1$/, '');
      let n = last.get(stem) ?? 1;
      do found = `${stem}-${++n}`;
      while (taken.has(found));
      last.set(stem, n);
    }
    taken.add(found);
    return found;
  };
}

/// The items as a tree of at most `DEEPEST` levels, and those whose parent it doesn't show.
function treeOf(spec: Trace): { roots: Item[]; under: Map<string, Item[]>; lost: Set<string> } {
  const roots: Item[] = [];
  const lost = new Set<string>();
  const under = new Map<string, Item[]>();
  const level = new Map<string, number>();
  const grow = (root: Item) => {
    roots.push(root);
    level.set(root.id, 1);
    const queue = [root];
    for (const { id } of queue) {
      const next = level.get(id)! + 1;
      const children = next > DEEPEST ? [] : spec.children(id).filter((child) => !level.has(child.id));
      for (const child of children) level.set(child.id, next);
      under.set(id, children);
      queue.push(...children);
    }
  };
  const shown = (id: string | null) => id !== null && spec.items.get(id)?.retired === false;
  for (const item of spec.live) if (!shown(item.parent)) grow(item);
  for (const item of spec.live) if (!level.has(item.id)) grow(item);
  for (const root of roots) if (root.parent !== null) lost.add(root.id);
  return { roots, under, lost };
}

// ------------------------------------------------------------------------------------------------

export interface ReqifContent extends TraceData {
  ok: boolean;
  problems: Problem[];
}

/// The items, links and results of a ReqIF file, ready for `readTrace`.
export function readReqif(text: string): ReqifContent {
  const content: ReqifContent = { ok: false, items: [], links: [], results: [], problems: [] };
  const refuse = (code: string, fills = {}) => {
    content.problems.push(problem(`reqif-${code}`, 'error', msg(`wjtrace.reqif.${code}`, fills)));
    return content;
  };
  let root: XmlNode;
  try {
    root = parseXml(text);
  } catch (error) {
    if (!(error instanceof XmlError)) throw error;
    return refuse(error.code, { line: error.line });
  }
  const core = kid(kid(root, 'CORE-CONTENT'), 'REQ-IF-CONTENT');
  if (root.name !== 'REQ-IF' || !core) return refuse('other');

  const names = longNames(core);
  const ids = new Map<string, string>(); // from the file's identifiers to the items' own
  const used = new Set<string>();
  for (const object of kids(kid(core, 'SPEC-OBJECTS'), 'SPEC-OBJECT')) {
    const identifier = object.attrs.IDENTIFIER ?? '';
    const { fields, attrs } = valuesOf(object, names);
    // several tools may have counted from 1, so a number taken already gives way to the file's identifier
    const id = [fields.id?.trim(), identifier].find((wanted) => wanted && wanted.length <= LIMITS.id && !used.has(wanted)) ?? free(used);
    used.add(id);
    ids.set(identifier, id);
    const kind = oneOf(KINDS, fields.kind?.trim().toLowerCase());
    const status = oneOf(STATUSES, fields.status?.trim().toLowerCase());
    if (fields.kind && !kind) attrs.Kind = fields.kind;
    if (fields.status && !status) attrs.Status = fields.status;
    content.items.push({
      id,
      kind: kind ?? (fields.kind ? 'other' : 'requirement'),
      title: fields.title ?? (fields.text ?? '').split('\n')[0].slice(0, LIMITS.title),
      text: fields.text ?? '',
      status,
      parent: fields.parent || null,
      attrs,
    });
    for (const line of fields.results?.split('\n') ?? []) {
      const [at, word] = line.split(' ');
      const outcome = oneOf(OUTCOMES, word);
      if (outcome) content.results.push({ test: id, at, outcome });
    }
  }

  const parents = new Map<string, string | null>();
  for (const specification of kids(kid(core, 'SPECIFICATIONS'), 'SPECIFICATION')) placeBelow(specification, null, ids, parents);
  content.items = content.items.map((item) => ({ ...item, parent: parents.get(item.id) ?? item.parent }));

  const lost = { link: 0, retyped: 0 };
  for (const relation of kids(kid(core, 'SPEC-RELATIONS'), 'SPEC-RELATION')) {
    const [from, to] = ['SOURCE', 'TARGET'].map((end) => ids.get(reference(kid(relation, end))));
    if (from === undefined || to === undefined) {
      lost.link++;
      continue;
    }
    const type = oneOf(LINK_TYPES, names.get(reference(kid(relation, 'TYPE')))?.trim().toLowerCase());
    if (!type) lost.retyped++;
    content.links.push({ from, to, type: type ?? 'references' });
  }
  for (const [code, n] of Object.entries(lost)) {
    if (n) content.problems.push(problem(`reqif-${code}`, 'warning', msg(`wjtrace.reqif.${code}`, { n }), [], { found: n }));
  }
  return { ...content, ok: true };
}

/// The identifier inside a ...-REF element.
const reference = (holder: XmlNode | null) => (holder?.children[0] ? plainText(holder.children[0]) : '');

/// The long name of every type, attribute definition and enumerated value.
function longNames(core: XmlNode): Map<string, string> {
  const names = new Map<string, string>();
  const walk = (node: XmlNode) => {
    if (node.attrs.IDENTIFIER) names.set(node.attrs.IDENTIFIER, node.attrs['LONG-NAME'] ?? '');
    node.children.forEach(walk);
  };
  for (const part of ['DATATYPES', 'SPEC-TYPES']) kids(core, part).forEach(walk);
  return names;
}

function valuesOf(object: XmlNode, names: ReadonlyMap<string, string>): { fields: Partial<Record<Field, string>>; attrs: Record<string, string> } {
  const fields: Partial<Record<Field, string>> = {};
  const attrs = new Map<string, string>();
  for (const value of kid(object, 'VALUES')?.children ?? []) {
    const name = names.get(reference(kid(value, 'DEFINITION'))) ?? '';
    const field = FIELD_OF.get(name);
    const text = clean(valueOf(value, names));
    if (field) fields[field] ||= text; // a heading's chapter name and a text's name may both be there
    else if (name && text) attrs.set(name.startsWith(OWN) ? name.slice(OWN.length) : name, text);
  }
  return { fields, attrs: Object.fromEntries(attrs) };
}

function valueOf(value: XmlNode, names: ReadonlyMap<string, string>): string {
  const content = kid(value, 'THE-VALUE');
  if (content) return plainText(content); // XHTML
  const chosen = kid(value, 'VALUES');
  if (chosen) return chosen.children.map((choice) => names.get(plainText(choice)) ?? '').join(', ');
  return value.attrs['THE-VALUE'] ?? '';
}

/// Notes the parents that a specification's tree gives; an object placed twice keeps its first place.
function placeBelow(node: XmlNode, parent: string | null, ids: ReadonlyMap<string, string>, parents: Map<string, string | null>): void {
  for (const place of kids(kid(node, 'CHILDREN'), 'SPEC-HIERARCHY')) {
    const id = ids.get(reference(kid(place, 'OBJECT')));
    if (id !== undefined && !parents.has(id)) parents.set(id, parent);
    placeBelow(place, id ?? parent, ids, parents);
  }
}

function free(used: ReadonlySet<string>): string {
  let n = used.size + 1;
  while (used.has(`item-${n}`)) n++;
  return `item-${n}`;
}
