/// What is drawn on the model's views, read once for each state of the model, and which of it the view shown has.

import { reading } from '../../plan/tools/reading-ui';
import type { DrawKit } from '../../plan/draw/kit';
import { readPlanAnnos, type AnnoSpec } from '../notes/plan-annos';
import { readDrafting, type DraftingItem } from './items';
import { readPieces, type DraftingPiece } from './piece-records';

export type Anno = AnnoSpec & { id: number; guid: string; storey: number | null };

export interface DrawnHere {
  readonly items: readonly DraftingItem[]; // of all views
  readonly annos: readonly Anno[];
  readonly pieces: readonly DraftingPiece[];
  itemsIn(view: string): readonly DraftingItem[];
  annosIn(view: string): readonly Anno[];
  /// By element key.
  item(key: number): DraftingItem | undefined;
  anno(key: number): Anno | undefined;
}

interface Drawn {
  items: readonly DraftingItem[];
  annos: readonly Anno[];
  pieces: readonly DraftingPiece[];
  itemOf: ReadonlyMap<number, DraftingItem>;
  annoOf: ReadonlyMap<number, Anno>;
}

export function drawnHere(kit: () => DrawKit): DrawnHere {
  // what an edit leaves as it was stays the same record, by which the canvas knows what it has drawn already
  let before = new Map<number, { text: string; record: object }>();
  const keep = <T extends { id: number }>(all: readonly T[], after: typeof before): T[] =>
    all.map((record) => {
      const text = JSON.stringify(record);
      const known = before.get(record.id);
      const kept = known?.text === text ? (known.record as T) : record;
      after.set(record.id, { text, record: kept });
      return kept;
    });
  const none: Drawn = { items: [], annos: [], pieces: [], itemOf: new Map(), annoOf: new Map() };
  const now = reading(kit, (w): Drawn => {
    const after: typeof before = new Map();
    const items = keep(readDrafting(w), after);
    const annos = readPlanAnnos(w).flatMap((anno) => (anno.issue ? [] : [anno]));
    before = after;
    return { items, annos, pieces: readPieces(w), itemOf: new Map(items.map((item) => [item.id, item])), annoOf: new Map(annos.map((anno) => [anno.id, anno])) };
  }, none);
  return {
    get items() {
      return now().items;
    },
    get annos() {
      return now().annos;
    },
    get pieces() {
      return now().pieces;
    },
    itemsIn: (view) => now().items.filter((item) => item.view === view),
    annosIn: (view) => now().annos.filter((anno) => anno.view === view),
    item: (key) => now().itemOf.get(key - kit().kb),
    anno: (key) => now().annoOf.get(key - kit().kb),
  };
}
