/// A signal-flow diagram as a person draws it, and the rules of drawing.

import { msg } from '../messages';
import { BLOCKS, CAPS, inputsOf, typeOfBlock, type Param, type Params } from './table';

export interface Block {
  id: string;
  type: string;
  params: Params;
  pos: [x: number, y: number]; // on the canvas
}

export interface Wire {
  from: string;
  to: string;
  port: number; // which input, from 0
}

export interface Diagram {
  blocks: Block[];
  wires: Wire[];
}

/// Ids also name variables in generated code.
export const isBlockId = (id: unknown): id is string => typeof id === 'string' && /^[A-Za-z]\w{0,30}$/.test(id);

const refuse = (key: string, fills: Record<string, unknown> = {}): never => {
  throw new Error(msg(`blockdiagram.m.blocks.${key}`, fills));
};

/// Adds a block and gives its id. Throws in words, and changes nothing, when the block can't join.
export function addBlock(
  d: Diagram, type: string, params: Readonly<Record<string, Param>> = {}, pos: readonly unknown[] | null = null, id: string | null = null,
): string {
  const kind = typeOfBlock(type) ?? refuse('unknown_block_type', { type });
  if (d.blocks.length >= CAPS.blocks) refuse('too_many_blocks');
  const taken = new Set(d.blocks.map((block) => block.id));
  const k = d.blocks.length;
  let next = k + 1;
  while (taken.has(`b${next}`)) next++;
  const name = id ?? `b${next}`;
  if (!isBlockId(name) || taken.has(name)) refuse('bad_or_repeated_block_id', { id: name });
  const place = (value: unknown) => Number(value) || 0;
  d.blocks.push({ id: name, type, params: { ...kind.params, ...params }, pos: pos ? [place(pos[0]), place(pos[1])] : [40 + 30 * k, 40 + 20 * k] });
  return name;
}

/// Wires an output to an input, in place of the wire that fed it before.
export function connect(d: Diagram, from: string, to: string, port = 0): void {
  const [source, target] = [from, to].map((id) => d.blocks.find((block) => block.id === id));
  if (!source || !target) return refuse('connect_no_such_block');
  if (BLOCKS[source.type].group === 'sink') refuse('connect_has_no_output', { from });
  if (!(Number.isInteger(port) && port >= 0 && port < inputsOf(BLOCKS[target.type], target.params))) {
    refuse('connect_has_no_input', { to, port: port + 1 });
  }
  d.wires = [...d.wires.filter((wire) => wire.to !== to || wire.port !== port), { from, to, port }];
}

export interface Timing {
  continuous: boolean;
  discrete: boolean;
  rates: number[]; // sample times in s, the shortest first
}

export function kindOf(d: Diagram): Timing {
  const memories = d.blocks.map(({ type, params }) => ({ memory: typeOfBlock(type)?.memory, Ts: Number(params.Ts) }));
  const discrete = memories.filter(({ memory }) => memory === 'disc');
  return {
    continuous: memories.some(({ memory }) => memory === 'cont'),
    discrete: discrete.length > 0,
    rates: [...new Set(discrete.map(({ Ts }) => Ts))].sort((a, b) => a - b),
  };
}
