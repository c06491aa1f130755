/// The model tree: the spatial structure, and under each spatial node its elements in groups by class.
/// Elements that no spatial node holds stand in one loose group of their own.

import { runInSlices, runThrough, type Steps } from '../../base/slices';
import type { SpatialNode } from '../ifc/types';
import type { LoadedModel } from './types';

export interface TreeNode {
  kind: 'spatial' | 'group' | 'element';
  id?: number; // express id; a group has none
  key: number | string; // element key, or a group's own key
  cls: string; // class name; for a group that of its elements
  kids: TreeNode[];
  parent?: TreeNode;
  geo: boolean; // has triangles of its own
  size: number; // elements at or under the node
  loose?: boolean;
}

export interface ModelTree {
  root?: TreeNode;
  loose?: TreeNode;
  byKey: Map<number | string, TreeNode>;
}

/// What the tree asks of the 3D view's visibility state.
export interface Shown {
  hidden: { has(key: number): boolean };
  /// Whether an element is hidden or isolated away.
  isHidden(key: number): boolean;
}

type TreeSource = [model: LoadedModel, structure: SpatialNode | undefined, isSpatial: (cls: string) => boolean];

export const buildTree = (...source: TreeSource): ModelTree => runThrough(build(...source));
export const buildTreeInSlices = (giveBack: () => Promise<unknown>, ...source: TreeSource): Promise<ModelTree> => runInSlices(build(...source), giveBack, 8);

function* build(...[model, structure, isSpatial]: TreeSource): Steps<ModelTree> {
  const byKey = new Map<number | string, TreeNode>();
  const drawn = new Set<number>();
  for (const batch of model.batches) {
    for (const key of batch.elems.ids) drawn.add(key);
    yield;
  }

  const node = (from: SpatialNode, parent: TreeNode | undefined): TreeNode => {
    const key = model.keyBase + from.expressID;
    const cls = model.classOf.get(from.expressID) ?? from.type;
    const made: TreeNode = { kind: isSpatial(from.type) ? 'spatial' : 'element', id: from.expressID, key, cls, kids: [], parent, geo: drawn.has(key), size: 0 };
    byKey.set(key, made);
    return made;
  };

  // without recursion: assemblies of other programs can be nested deeply
  const grow = function* (top: SpatialNode): Generator<void, TreeNode> {
    const root = node(top, undefined);
    const order: TreeNode[] = [root];
    const open: { from: SpatialNode; to: TreeNode }[] = [{ from: top, to: root }];
    while (open.length) {
      yield;
      const { from, to } = open.pop()!;
      const groups = new Map<string, TreeNode>();
      for (const child of from.children) {
        if (byKey.has(model.keyBase + child.expressID)) continue;
        const made = node(child, to);
        order.push(made);
        open.push({ from: child, to: made });
        if (made.kind === 'spatial' || to.kind === 'element') {
          to.kids.push(made);
          continue;
        }
        let group = groups.get(made.cls);
        if (!group) {
          group = { kind: 'group', key: `${to.key}/${made.cls}`, cls: made.cls, kids: [], parent: to, geo: false, size: 0 };
          groups.set(made.cls, group);
          byKey.set(group.key, group);
        }
        made.parent = group;
        group.kids.push(made);
      }
      to.kids.push(...[...groups.values()].sort((a, b) => (a.cls < b.cls ? -1 : 1)));
    }
    // what lies under a node comes after it
    for (const one of order.reverse()) {
      if (one.kind === 'element') one.size++;
      const { parent } = one;
      if (!parent) continue;
      parent.size += one.size;
      if (parent.kind === 'group' && parent.parent) parent.parent.size += one.size;
    }
    return root;
  };

  const root = structure && (yield* grow(structure));
  const rest: TreeNode[] = [];
  for (const [id, cls] of model.classOf) {
    yield;
    const key = model.keyBase + id;
    if (byKey.has(key) || !drawn.has(key)) continue;
    const one: TreeNode = { kind: 'element', id, key, cls, kids: [], geo: true, size: 1 };
    byKey.set(key, one);
    rest.push(one);
  }
  if (!rest.length) return { root, byKey };
  const loose: TreeNode = { kind: 'group', key: `${model.keyBase}/loose`, cls: '', kids: rest, geo: false, size: rest.length, loose: true };
  for (const one of rest) one.parent = loose;
  byKey.set(loose.key, loose);
  return { root, loose, byKey };
}

/// The keys of everything with triangles at or under a node, the node itself first.
export function leaves(node: TreeNode): number[] {
  const keys: number[] = [];
  walk(node, (one) => {
    if (one.geo) keys.push(one.key as number);
    return true;
  });
  return keys;
}

export function checkState(node: TreeNode, vis: Shown): 'on' | 'off' | 'mixed' {
  let on = false;
  let off = false;
  walk(node, (one) => {
    if (one.geo) {
      if (vis.hidden.has(one.key as number)) off = true;
      else on = true;
    }
    return !(on && off);
  });
  return off ? (on ? 'mixed' : 'off') : 'on';
}

export function shown(vis: Shown, key: number): boolean {
  return !vis.isHidden(key);
}

/// The nodes from the top down to a key's node, or an empty list when the tree has no such key.
export function pathTo(tree: ModelTree, key: number | string): TreeNode[] {
  const path: TreeNode[] = [];
  for (let at = tree.byKey.get(key); at; at = at.parent) path.push(at);
  return path.reverse();
}

/// Depth first, in order; ends early when `visit` gives false.
function walk(top: TreeNode, visit: (node: TreeNode) => boolean): void {
  const open = [top];
  while (open.length) {
    const node = open.pop()!;
    if (!visit(node)) return;
    for (let i = node.kids.length - 1; i >= 0; i--) open.push(node.kids[i]);
  }
}
