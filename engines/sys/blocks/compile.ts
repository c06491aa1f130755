/// Puts a diagram in the order in which its blocks can be worked out: each after those whose values it needs at once.

import { records } from '../lists';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { isBlockId, type Diagram } from './diagram';
import { continuousOf, discreteOf, type Continuous, type Discrete } from './dynamics';
import { BLOCKS, CAPS, fits, inputsOf, typeOfBlock, type Params } from './table';

/**
 * After compile, each place in inputs refers to the sorted list, so a block that needs a value at
 * once finds its source earlier in that list. A block with memory may point to a later one.
 */
export interface CompiledBlock {
  id: string;
  type: string;
  params: Params;
  inputs: number[]; // the places of the blocks that feed it; −1 for an open input, which reads 0
  disc?: Discrete;
  cont?: Continuous;
}

export interface Compiled {
  ok: boolean;
  problems: Problem[];
  blocks: CompiledBlock[]; // in order
}

/**
 * Blocks are checked first, then wires, then the order. Any error among blocks or wires ends it
 * before sorting, so the sort only sees complete blocks; on failure the list of blocks is empty.
 */
export function compile(d: Diagram): Compiled {
  const problems: Problem[] = [];
  const report = (code: string, ids: readonly string[], fills: Record<string, unknown> = {}, severity: 'error' | 'warning' = 'error') =>
    void problems.push(problem(code, severity, msg(`blockdiagram.m.compile.${code}`, { id: ids[0], ...fills }), ids.map((id) => ({ kind: 'block', id }))));

  const blocks: CompiledBlock[] = [];
  const places = new Map<string, number>();
  const drawn = records(d.blocks);
  for (const { id, type, params: given } of drawn.slice(0, CAPS.blocks)) {
    const kind = typeOfBlock(type);
    if (!kind || !isBlockId(id) || places.has(id)) {
      // An unknown type is reported before a bad id, and a bad id before a repeated one, so each
      // refused block yields one problem.
      report(!kind ? 'type' : isBlockId(id) ? 'twice' : 'id', [String(id).slice(0, 40)], { type });
      continue;
    }
    // Given values override the defaults, and a missing or null params leaves them all in place.
    const params = { ...kind.params, ...given };
    const wrong = Object.keys(kind.params).filter((name) => !fits(kind, name, params[name]));
    for (const name of wrong) report('param', [id], { name });
    // The number of inputs can depend on the parameters, so with a wrong one it isn't worked out
    // and the block gets none.
    const block: CompiledBlock = { id, type, params, inputs: new Array<number>(wrong.length ? 0 : inputsOf(kind, params)).fill(-1) };
    if (kind.memory && !wrong.length) {
      const form = kind.memory === 'disc' ? discreteOf(type, params) : continuousOf(type, params);
      // A string here is the code of a problem, such as 'improper'.
      if (typeof form === 'string') report(form, [id]);
      else if ('b' in form) block.disc = form;
      else block.cont = form;
    }
    // push returns the new length, so one less is the block's place.
    places.set(id, blocks.push(block) - 1);
  }
  if (drawn.length > CAPS.blocks) report('blocks', [], { max: CAPS.blocks });

  for (const { from, to, port } of records(d.wires)) {
    const [source, target] = [places.get(from), places.get(to)];
    if (source === undefined || target === undefined || BLOCKS[blocks[source].type].group === 'sink') report('wire', [to], { from, to });
    else if (Number.isInteger(port) && port in blocks[target].inputs) blocks[target].inputs[port] = source;
    else if (!problems.length) report('wire', [to], { from, to });
  }
  if (problems.length) return { ok: false, problems, blocks: [] };
  for (const { id, inputs } of blocks) if (inputs.includes(-1)) report('open', [id], {}, 'warning');

  const { order, loop } = sorted(blocks);
  if (loop.length) report('loop', loop.map((place) => blocks[place].id), { list: loop.slice(0, 5).map((place) => blocks[place].id).join(', ') });
  // Translates places as drawn into places in order: with order [2, 0, 1], source 2 becomes 0. An
  // open input, −1, isn't in the map and stays −1.
  const moved = new Map(order.map((place, i) => [place, i]));
  const inOrder = order.map((place) => ({ ...blocks[place], inputs: blocks[place].inputs.map((source) => moved.get(source) ?? -1) }));
  return { ok: !loop.length, problems, blocks: loop.length ? [] : inOrder };
}

/// Whether a block's value depends on its inputs of the same moment.
export const isDirect = ({ disc, cont }: CompiledBlock): boolean => (disc ? disc.b[0] !== 0 : cont ? cont.d !== 0 : true);

/// The blocks in order, or those that wait for each other.
function sorted(blocks: readonly CompiledBlock[]): { order: number[]; loop: number[] } {
  // A set, so that a source wired to two inputs of a block counts once, just as it is counted down
  // once below. Blocks that don't need their inputs at once wait for nothing, which is what lets a
  // loop close.
  const needs = blocks.map((block) => (isDirect(block) ? new Set(block.inputs.filter((source) => source >= 0)) : new Set<number>()));
  const feeds = blocks.map((): number[] => []);
  needs.forEach((sources, place) => sources.forEach((source) => feeds[source].push(place)));
  const waiting = needs.map((sources) => sources.size);
  const order = blocks.flatMap((_, place) => (waiting[place] ? [] : [place]));
  // The list grows while it is walked, and the blocks added are visited too. A block enters when
  // the last source it waits for has been placed.
  for (const place of order) for (const next of feeds[place]) if (--waiting[next] === 0) order.push(next);

  // of the blocks that are left, walk back from any one until a block comes up again
  const left = waiting.findIndex(Boolean);
  const path: number[] = [];
  // A block that is left has at least one source that is left too, so the walk can't run out and
  // must meet itself. When none is left, it starts at −1 and is skipped.
  for (let at = left; at >= 0; at = [...needs[at]].find((source) => waiting[source]) ?? -1) {
    // Cuts off the way into the loop and turns the rest to the direction of the signals: the path
    // 3, 1, 2 meeting 1 again gives 2, 1.
    if (path.includes(at)) return { order, loop: path.slice(path.indexOf(at)).reverse() };
    path.push(at);
  }
  return { order, loop: [] };
}
