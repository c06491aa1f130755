/// Flows in looped pipe networks by the method of Hardy Cross: each loop in turn is corrected until the losses round it
/// add up to nothing.

/// Liquids by Hazen and Williams, gas at low pressure by Renouard, "turbulent" with the plain square law.
export type FluidKind = 'liquid' | 'gas' | 'turbulent';

const EXPONENT: Record<FluidKind, number> = { liquid: 1.852, gas: 1.82, turbulent: 2 };

export interface FluidLink {
  id: string;
  from?: string;
  to?: string;
  /// Loss at a flow of 1. Without it a liquid's follows from the pipe.
  k?: number;
  lengthM?: number;
  diameterM?: number;
  c?: number; // Hazen–Williams; 130 when left out
}

export interface FluidNetwork {
  kind: FluidKind;
  links: FluidLink[];
}

export type Loop = { link: string; dir: 1 | -1 }[];

/// The signed loss at a flow, and how fast it grows there.
export function linkLaw({ k, lengthM = 0, diameterM = 0, c = 130 }: FluidLink, kind: FluidKind): { loss(q: number): number; slope(q: number): number } {
  const n = EXPONENT[kind];
  // Hazen–Williams in SI units: h = 10.67 · L · Q^1.852 / (C^1.852 · d^4.8704), in metres and m³/s
  const own = k ?? (diameterM > 0 ? (10.67 * lengthM) / (c ** 1.852 * diameterM ** 4.8704) : 0);
  return {
    loss: (q) => Math.sign(q) * own * Math.abs(q) ** n,
    slope: (q) => n * own * Math.abs(q) ** (n - 1),
  };
}

export function hardyCross(net: FluidNetwork, loops: readonly Loop[], Q0: Readonly<Record<string, number>>, { tol = 1e-10, maxIter = 500 } = {}): { Q: Record<string, number>; iterations: number; ok: boolean } {
  const laws = new Map(net.links.map((link) => [link.id, linkLaw(link, net.kind)]));
  const Q: Record<string, number> = { ...Q0 };
  for (let sweep = 1; sweep <= maxIter; sweep++) {
    let largest = 0;
    for (const loop of loops) {
      let num = 0;
      let den = 0;
      for (const { link, dir } of loop) {
        const law = laws.get(link)!;
        num += dir * law.loss(Q[link]);
        den += law.slope(Q[link]);
      }
      const correction = num === 0 ? 0 : -num / den;
      for (const { link, dir } of loop) Q[link] += dir * correction;
      largest = Number.isNaN(correction) ? NaN : Math.max(largest, Math.abs(correction));
    }
    if (largest < tol) return { Q, iterations: sweep, ok: true };
  }
  return { Q, iterations: maxIter, ok: false };
}

/// The loops of a network and flows to start from, which give every node what it takes (positive) or brings (negative).
export function findLoops(net: FluidNetwork, demand: Readonly<Record<string, number>>): { loops: Loop[]; Q0: Record<string, number> } {
  const up = new Map<string, { link: FluidLink; node: string; depth: number } | null>(); // towards the root of a tree
  const order: string[] = [];
  const inTree = new Set<string>();
  const ends = new Map<string, FluidLink[]>();
  for (const link of net.links) for (const node of [link.from!, link.to!]) ends.set(node, [...(ends.get(node) ?? []), link]);
  for (const root of ends.keys()) {
    if (up.has(root)) continue;
    up.set(root, null);
    const queue = [root];
    for (let node = queue.shift(); node !== undefined; node = queue.shift()) {
      order.push(node);
      for (const link of ends.get(node)!) {
        const other = link.from === node ? link.to! : link.from!;
        if (up.has(other)) continue;
        up.set(other, { link, node, depth: (up.get(node)?.depth ?? 0) + 1 });
        inTree.add(link.id);
        queue.push(other);
      }
    }
  }
  const Q0: Record<string, number> = Object.fromEntries(net.links.map(({ id }) => [id, 0]));
  const need = new Map(Object.entries(demand));
  for (const node of order.reverse()) {
    const above = up.get(node);
    const flow = need.get(node) ?? 0;
    if (!above) continue;
    Q0[above.link.id] = above.link.to === node ? flow : -flow;
    need.set(above.node, (need.get(above.node) ?? 0) + flow);
  }
  const loops = net.links.flatMap((link): Loop[] => {
    if (inTree.has(link.id)) return [];
    const loop: Loop = [{ link: link.id, dir: 1 }];
    let [a, b] = [link.to!, link.from!]; // back from its end to its start
    const back: Loop = [];
    const climb = (node: string, forth: boolean): string => {
      const { link: own, node: parent } = up.get(node)!;
      const along = forth ? own.from === node : own.to === node;
      (forth ? loop : back).push({ link: own.id, dir: along ? 1 : -1 });
      return parent;
    };
    const depth = (node: string) => up.get(node)?.depth ?? 0;
    while (a !== b) {
      if (depth(a) >= depth(b)) a = climb(a, true);
      else b = climb(b, false);
    }
    return [[...loop, ...back.reverse()]];
  });
  return { loops, Q0 };
}
