/// Puts an IFCX file together: its imports as layers below it, one node for each path over all layers, what
/// nodes inherit, and the tree that comes of their children.

import { isRecord, parseIfcx, type AttributeSchema, type IfcxFile, type IfcxIssue, type JsonRecord } from './file';
import { CORE_SCHEMAS, TRANSFORM } from './names';
import { IDENTITY, times, type Rows } from './rows';

const MOST_DEEP = 8;
/**
 * A node occurs once for each way that leads to it, so a small file can grow without measure: 21
 * levels that each name the next node twice already make 2,097,152 occurrences at the bottom.
 */
export const MAX_OCCURRENCES = 2_000_000;

export interface Layer {
  uri: string;
  file: IfcxFile;
}

export interface LoadOptions {
  resolve?: (uri: string) => Promise<string | null | undefined>; // the text behind an address
  extra?: readonly { uri: string; text: string }[];
  maxDepth?: number;
}

/// The layers of a file, the deepest import first.
export async function loadLayers(root: IfcxFile, { resolve, extra = [], maxDepth = MOST_DEEP }: LoadOptions = {}): Promise<{ layers: Layer[]; issues: IfcxIssue[] }> {
  const layers: Layer[] = [];
  const issues: IfcxIssue[] = [];
  const seen = new Set<string>();
  // Visits the imports before it adds the file itself, so a file lies above what it imports. If
  // the root imports a and b, and a imports c, the layers are c, a, b, root.
  const visit = async (uri: string, file: IfcxFile, depth: number): Promise<void> => {
    for (const one of file.imports) {
      if (seen.has(one.uri)) continue;
      // Marked before loading, so that files importing each other come to an end. An address is
      // loaded and reported once, at the first place that names it.
      seen.add(one.uri);
      const tell = (level: IfcxIssue['level'], code: IfcxIssue['code'], why?: string) => issues.push({ level, code, vars: { uri: one.uri, ...(why === undefined ? {} : { why }) } });
      if (one.integrity) tell('info', 'ifcx.imp.integrity');
      if (depth >= maxDepth) {
        tell('warning', 'ifcx.imp.deep');
        continue;
      }
      // No resolver, a rejected promise and an empty text all end as a missing import, and the
      // other layers still load.
      const text = await resolve?.(one.uri).catch(() => null);
      if (!text) {
        tell('warning', 'ifcx.imp.missing');
        continue;
      }
      let imported: IfcxFile;
      try {
        imported = parseIfcx(text);
      } catch (error) {
        // A code such as "json" is preferred to the message.
        tell('warning', 'ifcx.imp.bad', error instanceof Error ? ((error as { code?: string }).code ?? error.message) : String(error));
        continue;
      }
      await visit(one.uri, imported, depth + 1);
    }
    layers.push({ uri, file });
  };
  await visit('', root, 0);
  // These come after the root and so override it, the last one most. Their text is parsed outside
  // any try: one that can't be read fails the whole call, unlike an import.
  for (const { uri, text } of extra) await visit(uri, parseIfcx(text), 0);
  return { layers, issues };
}

/**
 * A node as the layers state it, with nulls still in place as deletions to be applied later.
 */
export interface ComposedNode {
  path: string;
  attributes: JsonRecord;
  children: Record<string, string | null>;
  inherits: Record<string, string | null>;
}

export interface ResolvedNode {
  path: string;
  attributes: JsonRecord;
  children: Record<string, string>;
  own: ComposedNode;
}

/**
 * The map resolved is a store that resolveNode fills, and issues grows as the tree is used. A node
 * changed after it was resolved would go on giving its old result.
 */
export interface Composed {
  nodes: Map<string, ComposedNode>;
  schemas: Record<string, AttributeSchema>;
  issues: IfcxIssue[];
  resolved: Map<string, ResolvedNode>;
}

/**
 * Names from a file become keys here, and without a prototype none of them can meet a built-in
 * member.
 */
const empty = <T>(): Record<string, T> => Object.create(null) as Record<string, T>;

/// One node for each path; what a later layer says holds.
export function compose(layers: readonly Layer[]): Composed {
  const nodes = new Map<string, ComposedNode>();
  const schemas = Object.assign(empty<AttributeSchema>(), CORE_SCHEMAS);
  for (const { file } of layers) {
    Object.assign(schemas, file.schemas);
    for (const { path, attributes, children, inherits } of file.data) {
      let node = nodes.get(path);
      // The node keeps the place of its first mention, which later decides the order of the roots.
      if (!node) nodes.set(path, (node = { path, attributes: empty(), children: empty(), inherits: empty() }));
      // Merging is by key: a later value replaces the earlier one whole, even when both are
      // objects.
      Object.assign(node.attributes, attributes);
      Object.assign(node.children, children);
      Object.assign(node.inherits, inherits);
    }
  }
  return { nodes, schemas, issues: [], resolved: new Map() };
}

/// A node with all that it inherits.
export function resolveNode(tree: Composed, path: string, chain: readonly string[] = []): ResolvedNode | null {
  // Each node is worked out once, so one that many others inherit from costs nothing more and its
  // issues aren't reported again.
  const known = tree.resolved.get(path);
  if (known) return known;
  const own = tree.nodes.get(path);
  if (!own) return null;
  // The chain holds the paths being resolved right now. Coming back to one of them gives its own
  // attributes alone and doesn't store them, as the full result is still being made further up.
  if (chain.includes(path)) {
    tree.issues.push({ level: 'warning', code: 'ifcx.cmp.inherit-cycle', vars: { path }, path });
    return { path, attributes: own.attributes, children: empty(), own };
  }
  const attributes = empty<JsonRecord[string]>();
  const children = empty<string>();
  for (const target of Object.values(own.inherits)) {
    // A later layer has taken this inheritance away.
    if (target === null) continue;
    const inherited = resolveNode(tree, target, [...chain, path]);
    if (!inherited) {
      tree.issues.push({ level: 'warning', code: 'ifcx.cmp.inherit-missing', vars: { path, target }, path });
      continue;
    }
    Object.assign(attributes, inherited.attributes);
    Object.assign(children, inherited.children);
  }
  // Own attributes come last and win over inherited ones; among those, the later entry of inherits
  // wins.
  Object.assign(attributes, own.attributes);
  for (const [name, child] of Object.entries(own.children)) {
    // The null has done its work once the inherited child is gone, so resolved children hold only
    // paths.
    if (child === null) delete children[name];
    else children[name] = child;
  }
  const node = { path, attributes, children, own };
  tree.resolved.set(path, node);
  return node;
}

/// A node's own matrix, or undefined when it has none.
export function transformOf({ attributes }: Pick<ResolvedNode, 'attributes'>): Rows | undefined {
  const value = attributes[TRANSFORM];
  const rows = isRecord(value) ? value.transform : undefined;
  // Anything but four rows of four finite numbers counts as no matrix, and expand then puts the
  // node where its parent is.
  const whole = Array.isArray(rows) && rows.length === 4 && rows.every((row) => Array.isArray(row) && row.length === 4 && row.every((one) => Number.isFinite(one)));
  return whole ? (rows as unknown as Rows) : undefined;
}

/// One place where a node occurs in the tree.
export interface Occurrence {
  path: string;
  name: string;
  node: ResolvedNode;
  local: Rows;
  world: Rows;
  children: Occurrence[];
}

/// The tree below the nodes that no other node has as a child or inherits from.
export function expand(tree: Composed): Occurrence[] {
  // Nodes that only hold each other are all in this set, so such a ring has no root and doesn't
  // show up in the tree.
  const used = new Set<string>();
  for (const { children, inherits } of tree.nodes.values()) for (const target of [...Object.values(children), ...Object.values(inherits)]) if (target !== null) used.add(target);
  const roots: Occurrence[] = [];
  let count = 0;
  const occurrence = (path: string, name: string, parent: Rows): Occurrence | null => {
    const node = resolveNode(tree, path);
    if (!node) return null;
    count++;
    const local = transformOf(node) ?? IDENTITY;
    // Local times parent, the counterpart of the division by the parent's placement on writing.
    return { path, name, node, local, world: times(local, parent), children: [] };
  };
  // A stack of its own instead of recursion, so that a deep tree can't exhaust the call stack. The
  // paths above each entry serve to find rings.
  const open: { at: Occurrence; above: readonly string[] }[] = [];
  for (const path of tree.nodes.keys()) {
    const root = used.has(path) ? null : occurrence(path, path, IDENTITY);
    if (root) roots.push(root);
  }
  // Reversed, since pop takes from the end; the tree is then walked in the order of the file.
  for (const root of roots.toReversed()) open.push({ at: root, above: [] });
  while (open.length) {
    const { at, above } = open.pop()!;
    const inside = [...above, at.path];
    const children = Object.entries(at.node.children);
    // Checked before the children are made, so the count never passes the limit here. The tree
    // built so far is returned, with this node and those still open left without children.
    if (count + children.length > MAX_OCCURRENCES) {
      tree.issues.push({ level: 'error', code: 'ifcx.cmp.limit', vars: { n: MAX_OCCURRENCES } });
      return roots;
    }
    for (const [name, path] of children) {
      const child = inside.includes(path) ? null : occurrence(path, name, at.world);
      // Only a path that is its own ancestor is refused; the same node may occur in many other
      // places.
      if (child) at.children.push(child);
      else tree.issues.push({ level: 'warning', code: inside.includes(path) ? 'ifcx.cmp.child-cycle' : 'ifcx.cmp.child-missing', vars: { path: at.path, target: path }, path: at.path });
    }
    for (const child of at.children.toReversed()) open.push({ at: child, above: inside });
  }
  return roots;
}
