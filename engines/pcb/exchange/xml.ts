/// The little of XML that exchange files need: writing elements and reading a document as a tree.

export interface XmlElement {
  name: string; // without its prefix
  attributes: Record<string, string>; // by their names without prefix
  children: XmlElement[];
  text: string;
}

const SIGNS: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };

export const escapeXml = (text: string): string => text.replace(/[&<>"']/g, (sign) => SIGNS[sign]).replace(/[^\t\n\r\x20-\uffff]/g, '');

/// One element; content that is already XML stands as it is.
export function element(name: string, attributes: Readonly<Record<string, string | number | undefined>> = {}, content = ''): string {
  const list = Object.entries(attributes).filter(([, value]) => value !== undefined).map(([key, value]) => ` ${key}="${escapeXml(String(value))}"`);
  return content ? `<${name}${list.join('')}>${content}</${name}>` : `<${name}${list.join('')}/>`;
}

/// The root element; null when the text is not well formed. Entities of a document type are not read.
export function readXml(input: string): XmlElement | null {
  const root: XmlElement = { name: '', attributes: {}, children: [], text: '' };
  const open = [root];
  const pattern = /<!--[\s\S]*?-->|<!\[CDATA\[([\s\S]*?)\]\]>|<[?!][^>]*>|<\/\s*([^\s>]+)\s*>|<([^\s/>]+)((?:\s+[^\s=]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>|([^<]+)|</g;
  for (const [whole, data, closed, opened, attributes, single, text] of input.replace(/^\uFEFF/, '').matchAll(pattern)) {
    const here = open[open.length - 1];
    if (data !== undefined) here.text += data;
    else if (text !== undefined) here.text += unescapeXml(text);
    else if (closed !== undefined) {
      if (open.length < 2 || here.name !== local(closed)) return null;
      open.pop();
    } else if (opened !== undefined) {
      const made: XmlElement = { name: local(opened), attributes: {}, children: [], text: '' };
      for (const [, key, first, second] of attributes.matchAll(/([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g)) made.attributes[local(key)] = unescapeXml(first ?? second);
      here.children.push(made);
      if (!single) open.push(made);
    } else if (whole === '<') return null;
  }
  return open.length === 1 && root.children.length === 1 ? root.children[0] : null;
}

const local = (name: string): string => name.slice(name.indexOf(':') + 1);

function unescapeXml(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (whole, hex?: string, decimal?: string, name?: string) => {
    if (name) return Object.entries(SIGNS).find(([, code]) => code === `&${name};`)?.[0] ?? whole;
    const code = hex ? parseInt(hex, 16) : Number(decimal);
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : '';
  });
}
