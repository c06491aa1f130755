/// XML as a tree of nodes that can be written back as they came, and the pieces to write new ones.

import { SaxesParser } from 'saxes';

export interface XmlNode {
  name: string; // without its prefix
  q: string; // as written
  attrs: Record<string, string>; // by local name
  qattrs: Record<string, string>; // as written
  children: XmlNode[];
  text: string;
}

const local = (name: string) => name.slice(name.indexOf(':') + 1);

/// The root element. Throws for what is no XML.
export function parseXml(text: string): XmlNode {
  const parser = new SaxesParser();
  const open: XmlNode[] = [];
  let root: XmlNode | null = null;
  parser.on('error', (error) => {
    throw error;
  });
  parser.on('opentag', ({ name, attributes }) => {
    const qattrs = attributes as Record<string, string>;
    const node: XmlNode = { name: local(name), q: name, attrs: Object.fromEntries(Object.entries(qattrs).map(([key, value]) => [local(key), value])), qattrs: { ...qattrs }, children: [], text: '' };
    open.at(-1)?.children.push(node);
    root ??= node;
    open.push(node);
  });
  parser.on('closetag', () => void open.pop());
  const add = (piece: string) => {
    const node = open.at(-1);
    if (node) node.text += piece;
  };
  parser.on('text', add);
  parser.on('cdata', add);
  parser.write(text.replace(/^\uFEFF/, '')).close();
  if (!root) throw new Error('There is no element in it.');
  return root;
}

export const childrenOf = (node: XmlNode | undefined, name: string): XmlNode[] => node?.children.filter((each) => each.name === name) ?? [];
export const childOf = (node: XmlNode | undefined, name: string): XmlNode | undefined => node?.children.find((each) => each.name === name);
export const textOf = (node: XmlNode | undefined, name: string): string => childOf(node, name)?.text.trim() ?? '';

// ---- writing

// XML has no way to write most control characters
const NOT_XML = /[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu;
const MARKS: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', '\r': '&#13;' };

export const escaped = (text: unknown): string => String(text).replace(NOT_XML, '').replace(/[&<>"\r]/g, (mark) => MARKS[mark]);

type Content = string | readonly string[];

export function element(name: string, attributes: Record<string, string | null | undefined>, content: Content = ''): string {
  const given = Object.entries(attributes).flatMap(([key, value]) => (value === null || value === undefined ? [] : [` ${key}="${escaped(value).replace(/[\n\t]/g, (each) => `&#${each.charCodeAt(0)};`)}"`]));
  const inside = typeof content === 'string' ? content : content.join('');
  return inside ? `<${name}${given.join('')}>${inside}</${name}>` : `<${name}${given.join('')}/>`;
}

/// An element with a text, or nothing when there is none.
export const leaf = (name: string, text: unknown): string => (text === undefined || text === null || text === '' ? '' : element(name, {}, escaped(text)));

export const document = (root: string): string => `<?xml version="1.0" encoding="UTF-8"?>\n${root}\n`;

const VALID = /^[\p{L}_][\p{L}\p{N}_.:-]*$/u;

/// A node as it came.
export function writeNode(node: XmlNode): string {
  const name = VALID.test(node.q) ? node.q : node.name;
  const attributes = Object.keys(node.qattrs).length ? node.qattrs : node.attrs;
  const text = node.children.length || !node.text.trim() ? node.text.trim() : node.text;
  return element(name, Object.fromEntries(Object.entries(attributes).filter(([key]) => VALID.test(key))), [...node.children.map(writeNode), escaped(text)]);
}
