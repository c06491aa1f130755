/// A small XML reader: elements by their local names, with their texts in document order. It takes no document
/// type's entities, so a file can't make it grow. An engine stands alone, so each that needs this file holds the
/// same copy.

export interface XmlNode {
  name: string; // without its namespace prefix
  attrs: Readonly<Record<string, string>>;
  /**
   * The same node objects also stand in `parts`, so a change to one shows in both lists.
   */
  children: XmlNode[];
  parts: (string | XmlNode)[]; // texts and child elements as they follow each other
}

/**
 * Reaching a limit is allowed and only passing it throws. The depth also bounds the recursion of
 * `plainText`.
 */
export const XML_LIMITS = { bytes: 50 * 2 ** 20, depth: 200, nodes: 2_000_000 } as const;

export class XmlError extends Error {
  override readonly name = 'XmlError';

  /**
   * `line` counts from 1 and is given for malformed text; the errors about limits leave it null.
   */
  constructor(
    readonly code: 'malformed' | 'bytes' | 'depth' | 'nodes',
    message: string,
    readonly line: number | null = null,
  ) {
    super(message);
  }
}

interface Open {
  node: XmlNode;
  tag: string; // with its prefix, as the end tag repeats it
}

/**
 * A name runs until one of these signs. Other characters pass, so names are taken more loosely
 * than XML defines them.
 */
const NO_NAME = new Set([...' \t\r\n<>/=&"\'!?'].map((sign) => sign.charCodeAt(0)));

/// The root element. Throws `XmlError`.
export function parseXml(text: string): XmlNode {
  // A UTF-16 unit takes at most three bytes in UTF-8. Up to 17,476,266 units therefore surely fit,
  // more than 52,428,800 surely don't, and only between the two is the text encoded to count its
  // bytes.
  if (text.length > XML_LIMITS.bytes || (text.length * 3 > XML_LIMITS.bytes && new TextEncoder().encode(text).length > XML_LIMITS.bytes)) {
    throw new XmlError('bytes', `More than ${XML_LIMITS.bytes} bytes.`);
  }
  // A nameless node stands in as the root's parent. While `open` holds nothing else, the reader is
  // outside the root element.
  const document: XmlNode = { name: '', attrs: {}, children: [], parts: [] };
  const open: Open[] = [{ node: document, tag: '' }];
  let nodes = 0;
  let at = text.startsWith('\ufeff') ? 1 : 0;
  while (at < text.length) {
    const next = text.indexOf('<', at);
    // Line ends are unified before references are decoded, so a carriage return written as `&#13;`
    // survives.
    if (next !== at) add(decode(lines(text.slice(at, next < 0 ? text.length : next))));
    if (next < 0) break;
    at = next + 1;
    if (text.startsWith('!--', at)) {
      at += 3;
      upTo('-->');
    } else if (text.startsWith('![CDATA[', at)) {
      at += 8;
      // Character data keeps its ampersands as they are: it goes through `lines` but not through
      // `decode`.
      add(lines(upTo(']]>')));
    } else if (text[at] === '?') {
      upTo('?>');
    } else if (text[at] === '!') {
      passDoctype();
    } else if (text[at] === '/') {
      at++;
      const tag = name();
      space();
      // The order counts: a stray end tag takes the nameless node off `open`, whose empty tag
      // equals no name, and `fail` then ends the reading. The comparison uses the prefix too, so
      // `</b:x>` doesn't close `<a:x>`.
      if (!tag || open.pop()?.tag !== tag || text[at++] !== '>') fail(`</${tag}> closes no element.`);
    } else {
      element();
    }
  }
  if (open.length > 1) fail(`<${open.at(-1)!.tag}> is not closed.`);
  return document.children[0] ?? fail('There is no element.');

  function fail(what: string): never {
    // The line is counted only here, from the text before `at`, so reading keeps no running count.
    throw new XmlError('malformed', what, text.slice(0, at).split('\n').length);
  }

  /// The name that begins here, or an empty text.
  function name(): string {
    const from = at;
    while (at < text.length && !NO_NAME.has(text.charCodeAt(at))) at++;
    return text.slice(from, at);
  }

  /// Passes over white space and says whether there was any.
  function space(): boolean {
    const from = at;
    // Behind the end of the text `charCodeAt` gives NaN, which fails each comparison and ends the
    // loop.
    for (let code = text.charCodeAt(at); code === 32 || (code >= 9 && code <= 13); code = text.charCodeAt(at)) at++;
    return at > from;
  }

  /// Moves behind the next `end` and gives what stood before it.
  function upTo(end: string): string {
    const from = at;
    const found = text.indexOf(end, from);
    // `at` has not moved yet, so the error names the line where the search began and not the last
    // one.
    if (found < 0) fail(`"${end}" is missing.`);
    at = found + end.length;
    return text.slice(from, found);
  }

  function add(part: string): void {
    // Texts are not joined: `a<!-- -->b` leaves two strings in a row.
    if (open.length > 1) open[open.length - 1].node.parts.push(part);
    else if (part.trim()) fail('Text outside the root element.');
  }

  function element(): void {
    const tag = name();
    if (!tag) fail('A "<" that begins nothing.');
    if (open.length === 1 && document.children.length) fail('A second root element.');
    // `open` counts the nameless node too: with 200 elements open its length is 201, and the next
    // one is refused, even if it would close itself.
    if (open.length > XML_LIMITS.depth) throw new XmlError('depth', `Elements nested deeper than ${XML_LIMITS.depth}.`);
    if (++nodes > XML_LIMITS.nodes) throw new XmlError('nodes', `More than ${XML_LIMITS.nodes} elements.`);
    // Without a colon `indexOf` gives -1 and the slice starts at 0, keeping the whole tag.
    // `attributes()` runs within this literal and leaves `at` on what should be "/" or ">".
    const node: XmlNode = { name: tag.slice(tag.indexOf(':') + 1), attrs: attributes(), children: [], parts: [] };
    const parent = open[open.length - 1].node;
    parent.children.push(node);
    parent.parts.push(node);
    if (text[at] === '/') at++;
    else open.push({ node, tag });
    if (text[at++] !== '>') fail(`<${tag}> does not end.`);
  }

  function attributes(): Record<string, string> {
    const attrs: Record<string, string> = {};
    // White space must precede each attribute. In `<a b="1"c="2">` the loop stops before `c`, and
    // `element` then fails for want of ">".
    while (space()) {
      const key = name();
      if (!key) break;
      space();
      if (text[at++] !== '=') fail(`"${key}" has no value.`);
      space();
      const quote = text[at++];
      if (quote !== '"' && quote !== "'") fail(`The value of "${key}" stands in no quotes.`);
      const value = upTo(quote);
      // `hasOwn` finds repeated keys without tripping over inherited ones such as `constructor`.
      // The "<" is looked for before decoding, so `&lt;` stays allowed.
      if (Object.hasOwn(attrs, key) || value.includes('<')) fail(`The value of "${key}" is not well formed.`);
      // Raw tabs and line breaks become spaces first; one written as `&#10;` is decoded afterwards
      // and stays a line break.
      attrs[key] = decode(lines(value).replace(/[\t\n]/g, ' '));
    }
    return attrs;
  }

  function passDoctype(): void {
    if (document.children.length) fail('A declaration inside the document.');
    // `depth` counts square brackets, since a ">" within them ends only an inner declaration: in
    // `<!DOCTYPE a [<!ENTITY b "c">]>` the first ">" is passed at depth 1. Comments and quoted
    // texts are skipped whole because they may hold brackets themselves.
    for (let depth = 0; at < text.length; at++) {
      if (text.startsWith('<!--', at)) {
        upTo('-->');
        // `upTo` already stands behind the comment, and the loop's own step would skip one
        // character more.
        at--;
      } else if (text[at] === '"' || text[at] === "'") {
        upTo(text[at++]);
        at--;
      } else if (text[at] === '[') depth++;
      else if (text[at] === ']') depth--;
      else if (text[at] === '>' && depth === 0) return void at++;
    }
    fail('The document type does not end.');
  }
}

const lines = (text: string) => (text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text);

const NAMED: Readonly<Record<string, string>> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

function decode(text: string): string {
  if (!text.includes('&')) return text;
  // One pass only, so `&amp;lt;` becomes `&lt;` and not "<". Unknown entities stay as written.
  return text.replace(/&(?:(lt|gt|amp|quot|apos)|#x([0-9a-fA-F]{1,6})|#(\d{1,7}));/g, (_, name, hex, decimal) => {
    if (name) return NAMED[name];
    const code = hex ? parseInt(hex, 16) : Number(decimal);
    // Zero, surrogates and other codes outside these ranges are dropped. The upper bound also
    // keeps `fromCodePoint` from throwing.
    const allowed = code === 9 || code === 10 || code === 13 || (code >= 0x20 && code <= 0xd7ff) || (code >= 0xe000 && code <= 0xfffd);
    return allowed || (code >= 0x10000 && code <= 0x10ffff) ? String.fromCodePoint(code) : '';
  });
}

/// The child elements with this local name.
export function kids(node: XmlNode | null | undefined, name: string): XmlNode[] {
  return node?.children.filter((child) => child.name === name) ?? [];
}

/**
 * Null goes in and comes out, so calls can be nested without a check between them.
 */
export function kid(node: XmlNode | null | undefined, name: string): XmlNode | null {
  return node?.children.find((child) => child.name === name) ?? null;
}

const BLOCKS = new Set(['div', 'p', 'br', 'li', 'tr', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);

/// What a reader sees of an XHTML fragment.
export function plainText(node: XmlNode): string {
  const pieces: string[] = [];
  const walk = ({ name, parts }: XmlNode) => {
    for (const part of parts) {
      if (typeof part !== 'string') walk(part);
      else if (part) pieces.push(part.replace(/\s+/g, ' '));
    }
    // The break follows the content, and a block adds none right after another:
    // `<div><p>a</p><p>b</p></div>` gives "a", a break, "b", a break. Each `br` counts, so two of
    // them leave an empty line.
    if (name === 'br' || (BLOCKS.has(name) && pieces.at(-1) !== '\n')) pieces.push('\n');
  };
  walk(node);
  return pieces.join('').replace(/[ \t]*\n[ \t]*/g, '\n').replace(/\n{3,}/g, '\n\n').trim();
}

const SIGNS: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/// A text as it may stand in an element or in double quotes.
export function esc(text: unknown): string {
  // Apostrophes stay, so the result doesn't fit single quotes. Null and undefined give an empty
  // text, but 0 gives "0".
  return text === undefined || text === null ? '' : String(text).replace(/[&<>"]/g, (sign) => SIGNS[sign]);
}
