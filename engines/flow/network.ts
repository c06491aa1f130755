/// Networks of pipes or ducts as trees seen from their source: what flows through each piece, and the way to each
/// end. Points are [x, y, z]; a piece that would close a loop is left out and told.

export type Point3 = readonly [x: number, y: number, z: number];

export interface Piece {
  id: string; // of its run, optionally followed by a colon and more
  a: string; // node keys
  b: string;
  verts: readonly Point3[]; // from a to b
  dz: number; // height change from a to b
  bends: readonly number[]; // degrees turned at its corners
}

export interface Tree<P extends Piece = Piece> {
  root: string;
  order: string[]; // piece ids, breadth first
  segOf: Map<string, P>; // turned so that `a` is nearer the root
  parent: Map<string, string>; // node to the piece that reaches it
  children: Map<string, string[]>; // node to the pieces that leave it
  cycles: string[];
  unreached: string[];
}

const length = (a: Point3, b: Point3) => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);

/// Where a polyline comes nearest to a point: the way along it, and how far off.
export function project(verts: readonly Point3[], p: Point3): { s: number; d: number } {
  let best = { s: 0, d: Infinity };
  let walked = 0;
  for (let i = 1; i < verts.length; i++) {
    const [a, b] = [verts[i - 1], verts[i]];
    const v = [b[0] - a[0], b[1] - a[1], (b[2] || 0) - (a[2] || 0)];
    const square = v[0] ** 2 + v[1] ** 2 + v[2] ** 2;
    const along = (p[0] - a[0]) * v[0] + (p[1] - a[1]) * v[1] + ((p[2] || 0) - (a[2] || 0)) * v[2];
    const u = square ? Math.min(1, Math.max(0, along / square)) : 0;
    const d = Math.hypot(p[0] - a[0] - u * v[0], p[1] - a[1] - u * v[1], (p[2] || 0) - (a[2] || 0) - u * v[2]);
    const long = Math.sqrt(square);
    if (d < best.d) best = { s: walked + u * long, d };
    walked += long;
  }
  return best;
}

export function at(verts: readonly Point3[], s: number): Point3 {
  let walked = 0;
  for (let i = 1; i < verts.length; i++) {
    const [a, b] = [verts[i - 1], verts[i]];
    const long = length(a, b);
    if (walked + long >= s || i === verts.length - 1) {
      const u = long ? Math.min(1, Math.max(0, (s - walked) / long)) : 0;
      return [a[0] + u * (b[0] - a[0]), a[1] + u * (b[1] - a[1]), a[2] + u * (b[2] - a[2])];
    }
    walked += long;
  }
  return [...verts[0]];
}

/// The degrees by which a way turns at its middle point: 0 is straight on.
export function turn(a: Point3, b: Point3, c: Point3): number {
  const [one, other] = [length(a, b), length(b, c)];
  if (!one || !other) return 0;
  const dot = (b[0] - a[0]) * (c[0] - b[0]) + (b[1] - a[1]) * (c[1] - b[1]) + (b[2] - a[2]) * (c[2] - b[2]);
  return (Math.acos(Math.min(1, Math.max(-1, dot / one / other))) * 180) / Math.PI;
}

export function buildTree<P extends Piece>(pieces: readonly P[], root: string): Tree<P> {
  const touching = new Map<string, P[]>();
  for (const piece of pieces) {
    for (const node of new Set([piece.a, piece.b])) {
      const there = touching.get(node);
      if (there) there.push(piece);
      else touching.set(node, [piece]);
    }
  }
  const tree: Tree<P> = { root, order: [], segOf: new Map(), parent: new Map(), children: new Map(), cycles: [], unreached: [] };
  const used = new Set<P>();
  const reached = new Set([root]);
  for (const node of reached) {
    for (const piece of touching.get(node) ?? []) {
      if (used.has(piece)) continue;
      used.add(piece);
      const far = piece.a === node ? piece.b : piece.a;
      if (reached.has(far)) {
        tree.cycles.push(piece.id);
        continue;
      }
      reached.add(far); // a set grows while it is walked
      const turned = piece.a === node ? piece : { ...piece, a: node, b: far, verts: piece.verts.toReversed(), dz: -piece.dz, bends: piece.bends.toReversed() };
      tree.segOf.set(piece.id, turned);
      tree.parent.set(far, piece.id);
      tree.order.push(piece.id);
      tree.children.set(node, [...(tree.children.get(node) ?? []), piece.id]);
    }
  }
  tree.unreached = pieces.filter((piece) => !used.has(piece)).map(({ id }) => id);
  return tree;
}

/// What flows through each piece: all the loads beyond it.
export function accumulate({ order, segOf, children }: Tree, loadAt: ReadonlyMap<string, number>): Map<string, number> {
  const through = new Map<string, number>();
  for (const id of order.toReversed()) {
    const { b } = segOf.get(id)!;
    through.set(id, (children.get(b) ?? []).reduce((sum, next) => sum + through.get(next)!, loadAt.get(b) ?? 0));
  }
  return through;
}

/// The pieces from the root to a node, in order.
export function pathTo({ parent, segOf }: Tree, node: string): string[] {
  const path: string[] = [];
  for (let id = parent.get(node); id !== undefined; id = parent.get(segOf.get(id)!.a)) path.push(id);
  return path.reverse();
}
