/// Questions to a model's spatial structure.

import type { SpatialNode } from '../../ifc/types';

/// The first node of a type, parents before children.
export function findType(tree: SpatialNode | undefined, type: string): SpatialNode | undefined {
  const open = tree ? [tree] : [];
  for (let node = open.pop(); node; node = open.pop()) {
    if (node.type.toUpperCase() === type) return node;
    for (let at = node.children.length - 1; at >= 0; at--) open.push(node.children[at]);
  }
  return undefined;
}

/// The building that each storey stands in, by line numbers.
export function buildingsOf(tree: SpatialNode | undefined): Map<number, number> {
  const found = new Map<number, number>();
  const open: { node: SpatialNode; building?: number }[] = tree ? [{ node: tree }] : [];
  for (let next = open.pop(); next; next = open.pop()) {
    const { node } = next;
    const type = node.type.toUpperCase();
    if (type === 'IFCBUILDINGSTOREY') {
      if (next.building !== undefined) found.set(node.expressID, next.building);
      continue;
    }
    const building = type === 'IFCBUILDING' ? node.expressID : next.building;
    for (const child of node.children) open.push({ node: child, building });
  }
  return found;
}
