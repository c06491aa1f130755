/// Graphs of nodes that compute: what comes out of one goes into others by links. A node that gets a list where it takes a
/// single value runs once for each item, as an architect expects who wires a series of widths into one rectangle.

export interface Graph {
  nodes: GraphNode[];
  links: Link[];
}

export interface GraphNode {
  id: string;
  type: string;
  x: number; // on the canvas, in whole units
  y: number;
  v: Record<string, Kept>; // values that were set on the node itself, by input
}

/// From an output to an input.
export interface Link {
  from: string;
  out: string;
  to: string;
  in: string;
}

/// A value that a graph keeps in its file.
export type Kept = number | string | boolean | null | Kept[];

/// How deep the lists are that an input of a kind takes as one value. Lists that are deeper are gone through.
const DEPTHS = { number: 0, text: 0, flag: 0, point: 1, points: 2, any: Infinity };
export type Kind = keyof typeof DEPTHS;

export interface Input {
  key: string;
  kind: Kind;
  default: Kept;
}

export type Values = Record<string, unknown>;

export interface NodeType {
  type: string;
  inputs: readonly Input[];
  outputs: readonly { key: string }[];
  /// Gives the outputs by their keys. It fails with a code or a sentence.
  run(values: Values, context: Context): Values | Promise<Values>;
}

/// What nodes do to the model.
export interface Context {
  draw(tool: string, args: Record<string, unknown>): Promise<Record<string, unknown>>;
}

export interface GraphRun {
  out: Map<string, Values>; // by node
  errors: Map<string, string>; // codes or sentences by node; "upstream" where what it needs has failed
  order: string[];
}

const MOST_RUNS = 5000; // of nodes, in one run of a graph
const [MOST_NODES, MOST_LINKS, MOST_ITEMS, DEEPEST, LONGEST_TEXT] = [500, 5000, 1000, 3, 2000];

/// Runs every node after those that it needs. What fails stops only what needs it. The run as a whole fails with "loop"
/// when links run in a circle.
export async function runGraph(graph: Graph, library: readonly NodeType[] | ReadonlyMap<string, NodeType>, context: Context, onNode?: (id: string, result: { out: Values } | { error: string }) => void): Promise<GraphRun> {
  const sorted = order(graph);
  if (!sorted) throw new Error('loop');
  const types = library instanceof Map ? (library as ReadonlyMap<string, NodeType>) : new Map((library as readonly NodeType[]).map((type) => [type.type, type]));
  const nodes = new Map(graph.nodes.map((node) => [node.id, node]));
  const incoming = new Map<string, Link>(); // the first link into each input
  for (const link of graph.links) if (nodes.has(link.from) && !incoming.has(portOf(link.to, link.in))) incoming.set(portOf(link.to, link.in), link);
  const run: GraphRun = { out: new Map(), errors: new Map(), order: sorted };
  const counter = { runs: 0 };

  for (const id of sorted) {
    const node = nodes.get(id)!;
    try {
      const type = types.get(node.type);
      if (!type) throw new Error('unknown');
      const values: Values = {};
      for (const { key, default: usual } of type.inputs) {
        const link = incoming.get(portOf(id, key));
        if (link && run.errors.has(link.from)) throw new Error('upstream');
        values[key] = link ? run.out.get(link.from)?.[link.out] : Object.hasOwn(node.v, key) ? node.v[key] : usual;
      }
      const out = gather(await laced(type, values, context, counter), type.outputs.map(({ key }) => key));
      run.out.set(id, out);
      onNode?.(id, { out });
    } catch (error) {
      const why = error instanceof Error ? error.message : String(error);
      run.errors.set(id, why);
      onNode?.(id, { error: why });
    }
  }
  return run;
}

const portOf = (node: string, key: string) => `${node}\n${key}`;

type Laced = Values | Laced[];

/// Runs a node once, or once for each item where lists are deeper than its inputs take. Shorter lists repeat their last item.
async function laced(type: NodeType, values: Values, context: Context, counter: { runs: number }): Promise<Laced> {
  const lists = type.inputs.filter(({ key, kind }) => depth(values[key]) > DEPTHS[kind]).map(({ key }) => [key, values[key] as unknown[]] as const);
  if (!lists.length) {
    if (++counter.runs > MOST_RUNS) throw new Error('too-many');
    return type.run(values, context);
  }
  const results: Laced[] = [];
  const count = Math.max(...lists.map(([, list]) => list.length));
  for (let k = 0; k < count; k++) {
    const item = { ...values };
    for (const [key, list] of lists) item[key] = list[Math.min(k, list.length - 1)];
    results.push(await laced(type, item, context, counter));
  }
  return results;
}

const depth = (value: unknown): number => (Array.isArray(value) ? 1 + value.reduce<number>((most, item) => Math.max(most, depth(item)), 0) : 0);

/// One record from those of all items: each output holds the list of its values.
const gather = (result: Laced, keys: readonly string[]): Values => {
  if (!Array.isArray(result)) return result;
  const items = result.map((each) => gather(each, keys));
  return Object.fromEntries(keys.map((key) => [key, items.map((item) => item[key])]));
};

/// The nodes, each after those that it needs, or null when links run in a circle.
export function order({ nodes, links }: Graph): string[] | null {
  const waits = new Map(nodes.map(({ id }) => [id, 0])); // links that are still to come
  const after = new Map<string, string[]>();
  for (const { from, to } of links) {
    if (!waits.has(from) || !waits.has(to)) continue;
    waits.set(to, waits.get(to)! + 1);
    if (!after.get(from)?.push(to)) after.set(from, [to]);
  }
  const sorted = nodes.filter(({ id }) => !waits.get(id)).map(({ id }) => id);
  for (const id of sorted) {
    for (const next of after.get(id) ?? []) {
      waits.set(next, waits.get(next)! - 1);
      if (!waits.get(next)) sorted.push(next);
    }
  }
  return sorted.length === waits.size ? sorted : null;
}

/// Links an output to an input, in the place of what came into it before. False, and nothing changes, when links would run
/// in a circle.
export function connect(graph: Graph, from: string, out: string, to: string, input: string): boolean {
  const links = [...graph.links.filter((link) => link.to !== to || link.in !== input), { from, out, to, in: input }];
  if (!order({ nodes: graph.nodes, links })) return false;
  graph.links = links;
  return true;
}

export function nextId({ nodes }: Graph): string {
  const ids = new Set(nodes.map(({ id }) => id));
  let n = nodes.length + 1;
  while (ids.has(`n${n}`)) n++;
  return `n${n}`;
}

/// A graph from a file or the browser's storage, without what can't be used, or null when it is none.
export function readGraph(data: unknown): Graph | null {
  const { nodes, links } = (data ?? {}) as Partial<Record<keyof Graph, unknown>>;
  if (!Array.isArray(nodes) || !Array.isArray(links) || nodes.length > MOST_NODES || links.length > MOST_LINKS) return null;
  const graph: Graph = { nodes: [], links: [] };
  const ids = new Set<string>();
  for (const { id, type, x, y, v } of nodes.map((node) => (node ?? {}) as Partial<Record<keyof GraphNode, unknown>>)) {
    if (!isName(id) || !isName(type) || ids.has(id)) continue;
    ids.add(id);
    const place = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : 0);
    const own = typeof v === 'object' && v !== null && !Array.isArray(v) ? Object.entries(v) : [];
    graph.nodes.push({ id, type, x: place(x), y: place(y), v: Object.fromEntries(own.map(([key, value]) => [key, cleaned(value)])) });
  }
  const taken = new Set<string>();
  for (const { from, out, to, in: input } of links.map((link) => (link ?? {}) as Partial<Record<keyof Link, unknown>>)) {
    if (!isName(from) || !isName(out) || !isName(to) || !isName(input) || !ids.has(from) || !ids.has(to) || taken.has(portOf(to, input))) continue;
    taken.add(portOf(to, input));
    graph.links.push({ from, out, to, in: input });
  }
  return graph;
}

const isName = (value: unknown): value is string => typeof value === 'string' && value !== '' && value.length <= 80;

/// What a graph keeps of a value: null in the place of what it can't hold.
export function cleaned(value: unknown, within = 0): Kept {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value === 'string') return value.slice(0, LONGEST_TEXT);
  if (typeof value === 'boolean') return value;
  if (!Array.isArray(value) || value.length > MOST_ITEMS || within === DEEPEST) return null;
  const items = value.map((item) => cleaned(item, within + 1));
  return items.includes(null) ? null : items;
}
