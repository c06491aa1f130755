/// Placed items with their connectors and joins in a model. All places are in the model's own axes.

import { op } from '../write/operation';
import { PSETS, turnOf } from '../write/placer';
import type { ModelWriter } from '../write/writer';
import { addJoin, aliveJoins, cleanConnectors, joinsFromText, joinsToText, pull, takenSet, type Connector, type End, type Join, type Joinable, type Pull, type Spot } from './joins';

const JOINS = 'Orvane_Joins';

export interface Block extends Joinable {
  id: number;
  name: string;
  storey: number | null;
  stored: Join[];
}
export interface Blocks {
  items: Block[];
  joins: Join[]; // that hold
}

const parsed = (text: unknown): unknown => {
  try {
    return JSON.parse(typeof text === 'string' ? text : '');
  } catch {
    return null;
  }
};

/// The placed items that have connectors, of one storey or of all.
export function readBlocks(w: ModelWriter, storey?: number): Blocks {
  const items = w.placements().flatMap((placement): Block[] => {
    if (storey !== undefined && placement.storey !== storey) return [];
    const sets = w.psetsOf(placement.id);
    const connectors = cleanConnectors(parsed(sets[PSETS.library]?.props.Connectors?.value));
    if (!connectors.length) return [];
    const { id, guid, name, x, y, z, rot } = placement;
    return [{ id, item: guid, name, storey: placement.storey, placement: { x, y, z, rot }, connectors, stored: joinsFromText(sets[JOINS]?.props.Joins?.value) }];
  });
  return { items, joins: aliveJoins(items) };
}

export interface BlockPull extends Pull {
  targetName: string;
}

/// What pulls an item that is being placed or moved. While it moves, its own joins hold nothing.
export function pullFor({ items, joins }: Blocks, { guid = '#new', connectors, storey, at }: { guid?: string; connectors: readonly Connector[]; storey?: number; at: Spot }, reach: number): BlockPull | null {
  const others = items.filter((each) => storey === undefined || each.storey === storey);
  const taken = takenSet(joins.filter(({ a, b }) => a.item !== guid && b.item !== guid));
  const found = pull({ item: guid, connectors, placement: at }, others, reach, taken);
  return found && { ...found, targetName: items.find(({ item }) => item === found.to.item)?.name ?? '' };
}

function writeJoins(w: ModelWriter, { items }: Blocks, joins: readonly Join[]): void {
  for (const { id, item, stored } of items) {
    const own = joins.filter(({ a, b }) => a.item === item || b.item === item);
    const text = joinsToText(own);
    if (text !== joinsToText(stored)) w.upsertPset(id, JOINS, [['Joins', 'IFCTEXT', text]]);
  }
}

export function joinIn(w: ModelWriter, pairs: readonly { a: End; b: End }[]): void {
  const state = readBlocks(w);
  let joins: readonly Join[] = state.joins;
  for (const { a, b } of pairs) ({ joins } = addJoin(joins, a, b));
  writeJoins(w, state, joins);
}

/// Joins items whose connectors meet. What can't be joined is passed over.
export const joinOp = (pairs: readonly { a: End; b: End }[]) => op((w) => (joinIn(w, pairs), { id: null, ids: [] }));

/// Where a placed item stands.
export function spotOf(w: ModelWriter, id: number): Spot {
  const matrix = w.read.placement(w.read.r(id, 'ObjectPlacement'));
  return { x: matrix[12] * w.unitMm, y: matrix[13] * w.unitMm, rot: turnOf(matrix) };
}
