/// Binary decision diagrams: a fault tree as a chain of questions "did this event occur?", each asked at most once
/// on any way down. The exact probability, each event's weight and the smallest cut sets can then be read off in
/// one pass, however often an event repeats. (R. Bryant, 1986; cut sets after A. Rauzy, 1993.)

/// A function of events. False and true are the first two nodes.
export type Node = number;
export const FALSE: Node = 0;
export const TRUE: Node = 1;

const BITS = 2 ** 19; // nodes of one diagram: two of them and an event still make one exact number
const DEEPEST = 2500; // calls within each other

/// The tree has no diagram of a size worth working on.
export class TooLarge extends Error {}

export class Diagram {
  /// Of each node: its event, and the nodes that follow when the event did not and did occur. Those stand before it.
  readonly #event: number[] = [Infinity, Infinity];
  readonly #low: Node[] = [0, 1];
  readonly #high: Node[] = [0, 1];
  readonly #known = new Map<number, Node>();
  readonly #memo = { and: new Map<number, Node>(), or: new Map<number, Node>(), without: new Map<number, Node>(), least: new Map<number, Node>() };
  #depth = 0;

  get size(): number {
    return this.#event.length;
  }

  event(index: number): Node {
    return this.#node(index, FALSE, TRUE);
  }

  and(a: Node, b: Node): Node {
    if (a === FALSE || b === FALSE) return FALSE;
    if (a === TRUE || a === b) return b;
    return b === TRUE ? a : this.#both('and', Math.min(a, b), Math.max(a, b));
  }

  or(a: Node, b: Node): Node {
    if (a === TRUE || b === TRUE) return TRUE;
    if (a === FALSE || a === b) return b;
    return b === FALSE ? a : this.#both('or', Math.min(a, b), Math.max(a, b));
  }

  /// At least `k` of the inputs.
  atLeast(k: number, inputs: readonly Node[]): Node {
    // from the last input on: found[j] is "at least j of those seen", which holds less and less as j grows
    let found = [TRUE, ...new Array<Node>(k).fill(FALSE)];
    for (const input of inputs.toReversed()) found = found.map((more, j) => (j ? this.or(this.and(input, found[j - 1]), more) : TRUE));
    return found[k];
  }

  /// The probability of a node's function, from those of the events.
  probability(root: Node, p: readonly number[]): number {
    return this.#probabilities(root, p)[root];
  }

  #probabilities(root: Node, p: readonly number[]): Float64Array {
    const of = new Float64Array(Math.max(root, TRUE) + 1);
    of[TRUE] = 1;
    for (let i = 2; i <= root; i++) {
      const q = p[this.#event[i]];
      of[i] = q * of[this.#high[i]] + (1 - q) * of[this.#low[i]];
    }
    return of;
  }

  /// How much the probability changes with that of each event.
  slopes(root: Node, p: readonly number[]): number[] {
    const of = this.#probabilities(root, p);
    const reached = new Float64Array(of.length);
    reached[root] = 1;
    const slopes = p.map(() => 0);
    for (let i = root; i > TRUE; i--) {
      if (reached[i] === 0) continue;
      const [event, low, high] = [this.#event[i], this.#low[i], this.#high[i]];
      slopes[event] += reached[i] * (of[high] - of[low]);
      reached[high] += reached[i] * p[event];
      reached[low] += reached[i] * (1 - p[event]);
    }
    return slopes;
  }

  /// The smallest sets of events that make the function true, the most probable first and at most `max` of them.
  cutSets(root: Node, p: readonly number[], max: number): { sets: number[][]; all: boolean } {
    const start = this.#least(root);
    const best = new Float64Array(start + 2); // the most probable way from a node to true
    best[TRUE] = 1;
    for (let i = 2; i <= start; i++) best[i] = Math.max(best[this.#low[i]], p[this.#event[i]] * best[this.#high[i]]);

    const sets: number[][] = [];
    const open = new Heap<Way>((a, b) => b.bound - a.bound || a.events.length - b.events.length);
    const go = (node: Node, events: number[], sure: number) => node !== FALSE && open.push({ node, events, sure, bound: sure * best[node] });
    go(start, [], 1);
    for (let way = open.pop(); way; way = open.pop()) {
      const { node, events, sure } = way;
      if (node === TRUE) {
        if (sets.length === max) return { sets, all: false };
        sets.push(events);
      } else {
        go(this.#low[node], events, sure);
        go(this.#high[node], [...events, this.#event[node]], sure * p[this.#event[node]]);
      }
    }
    return { sets, all: true };
  }

  /// The sets of a function, each kept only when no smaller one lies within it. Here a node's low way means "not in the set".
  #least(f: Node): Node {
    if (f <= TRUE) return f;
    return this.#once('least', f, () => {
      const low = this.#least(this.#low[f]);
      return this.#member(this.#event[f], low, this.#without(this.#least(this.#high[f]), this.#low[f]));
    });
  }

  /// The sets of `f` that don't already make `g` true.
  #without(f: Node, g: Node): Node {
    if (g === FALSE || f === FALSE) return f;
    if (g === TRUE) return FALSE;
    if (f === TRUE) return TRUE; // the empty set makes no function true but TRUE itself
    return this.#once('without', f * BITS + g, () => {
      const [a, b] = [this.#event[f], this.#event[g]];
      if (a > b) return this.#without(f, this.#low[g]);
      const [low, high] = a < b ? [g, g] : [this.#low[g], this.#high[g]];
      return this.#member(a, this.#without(this.#low[f], low), this.#without(this.#high[f], high));
    });
  }

  #both(name: 'and' | 'or', a: Node, b: Node): Node {
    return this.#once(name, a * BITS + b, () => {
      const event = Math.min(this.#event[a], this.#event[b]);
      const split = (node: Node) => (this.#event[node] === event ? [this.#low[node], this.#high[node]] : [node, node]);
      const [[aLow, aHigh], [bLow, bHigh]] = [split(a), split(b)];
      return this.#node(event, this[name](aLow, bLow), this[name](aHigh, bHigh));
    });
  }

  #once(name: 'and' | 'or' | 'without' | 'least', key: number, work: () => Node): Node {
    const known = this.#memo[name].get(key);
    if (known !== undefined) return known;
    if (++this.#depth > DEEPEST) throw new TooLarge();
    const node = work();
    this.#depth--;
    this.#memo[name].set(key, node);
    return node;
  }

  /// Without a difference between its ways, an event isn't worth asking about.
  #node(event: number, low: Node, high: Node): Node {
    return low === high ? low : this.#make(event, low, high);
  }

  /// In a family of sets it is enough that no set has the event.
  #member(event: number, low: Node, high: Node): Node {
    return high === FALSE ? low : this.#make(event, low, high);
  }

  #make(event: number, low: Node, high: Node): Node {
    const key = (event * BITS + low) * BITS + high;
    const known = this.#known.get(key);
    if (known !== undefined) return known;
    const node = this.#event.push(event) - 1;
    if (node >= BITS || event >= 2 ** 15) throw new TooLarge();
    this.#low.push(low);
    this.#high.push(high);
    this.#known.set(key, node);
    return node;
  }
}

interface Way {
  node: Node;
  events: number[];
  sure: number; // the probability of the events so far
  bound: number; // of the best set that it can still become
}

class Heap<T> {
  readonly #list: T[] = [];

  constructor(readonly order: (a: T, b: T) => number) {}

  push(entry: T): void {
    const list = this.#list;
    let at = list.push(entry) - 1;
    while (at > 0) {
      const above = (at - 1) >> 1;
      if (this.order(list[above], entry) <= 0) break;
      list[at] = list[above];
      at = above;
    }
    list[at] = entry;
  }

  pop(): T | undefined {
    const list = this.#list;
    const first = list[0];
    const last = list.pop();
    if (last === undefined || !list.length) return first;
    let at = 0;
    for (;;) {
      let below = 2 * at + 1;
      if (below + 1 < list.length && this.order(list[below + 1], list[below]) < 0) below++;
      if (below >= list.length || this.order(last, list[below]) <= 0) break;
      list[at] = list[below];
      at = below;
    }
    list[at] = last;
    return first;
  }
}
