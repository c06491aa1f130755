/// Saving drafting pieces, placing them, and taking them apart again.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { freeName, line, rowTexts, writeRows } from '../../write/rows';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { addDraftingIn, drawAgain, readDrafting, specOf, type DraftingItem, type NewDrafting } from './items';
import { cleanItem, expandPiece, MAX_ITEMS, MAX_PIECES, PIECE_PSET, pointOf, readPieces, type PlainItem } from './piece-records';

/// The chosen items in drawing order, with those of placed pieces as they lie there: what a new piece is made from.
export function plainItems(w: ModelWriter, guids: readonly string[]): PlainItem[] {
  const pieces = readPieces(w);
  return readDrafting(w).filter(({ guid }) => guids.includes(guid)).flatMap((item) => {
    if (item.kind !== 'piece') return cleanItem(specOf(item)) ?? [];
    const piece = pieces.find(({ id }) => id === item.piece);
    return piece ? expandPiece(piece, item) : [];
  });
}

const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

/// Keeps a piece. One of the same name is replaced, and every place where it stands is drawn anew.
export interface SavePiece {
  id?: string;
  name: string;
  base: Point | null;
  items: readonly unknown[];
}

export const savePiece = (spec: SavePiece) => {
  const items = spec.items.slice(0, MAX_ITEMS).flatMap((item) => cleanItem(item) ?? []);
  return op((w) => savePieceIn(w, { ...spec, items }));
};

export function savePieceIn(w: ModelWriter, { items, ...spec }: SavePiece) {
  const [name, base] = [line(spec.name), pointOf(spec.base)];
  if (!name || !base) return refuse('model.err.dr.pname');
  if (!items.length) refuse('model.err.dr.pempty');
  const pieces = readPieces(w);
  const old = pieces.find(({ id }) => id === spec.id) ?? pieces.find((piece) => sameName(piece.name, name));
  if (!old && pieces.length >= MAX_PIECES) refuse('model.err.dr.pname');
  const id = old?.id ?? freeName('piece', rowTexts(w, PIECE_PSET).keys());
  writeRows(w, PIECE_PSET, [[id, { name: old?.name ?? name, base, items }]]);
  for (const item of old ? readDrafting(w) : []) if (item.kind === 'piece' && item.piece === id) drawAgain(w, item.id, specOf(item));
  return { id: null, ids: [], piece: id, replaced: !!old };
}

export interface PlacePiece {
  piece: string;
  view: string;
  level: string; // GlobalId
  at: Point | null;
  angle?: number;
  mirror?: boolean;
}

export const placePiece = ({ piece, view, level, at, angle = 0, mirror = false }: PlacePiece) =>
  op((w) => {
    if (!readPieces(w).some(({ id }) => id === piece)) refuse('model.err.dr.pgone');
    const [x, y] = pointOf(at) ?? refuse('model.err.dr.piece');
    return addDraftingIn(w, { kind: 'piece', piece, view, level, x, y, angle, mirror });
  });

/// Takes placed pieces apart. A copy stands at the same point, neither turned nor mirrored, so that it can be changed
/// and saved again.
export const explodePiece = (guids: readonly string[], { copy = false } = {}) =>
  op((w) => {
    const placed = readDrafting(w).filter(({ guid, kind }) => kind === 'piece' && guids.includes(guid));
    if (!placed.length) refuse('model.err.gone');
    const pieces = readPieces(w);
    const made = new Map<string, number>();
    for (const item of placed) {
      const piece = pieces.find(({ id }) => id === item.piece) ?? refuse('model.err.dr.pgone');
      const place = copy ? { x: item.x, y: item.y, angle: 0, mirror: false } : item;
      for (const plain of expandPiece(piece, place)) for (const [guid, id] of addDraftingIn(w, inView(w, plain, item)).made) made.set(guid, id);
    }
    if (!copy) w.dropProduct(placed.map(({ id }) => id));
    const ids = [...made.values()];
    return { id: ids[0] ?? null, ids, made };
  });

/// A plain item, to be drawn where another one is.
export const inView = (w: ModelWriter, plain: PlainItem, { view, storey }: Pick<DraftingItem, 'view' | 'storey'>): NewDrafting => ({ ...plain, view, level: (storey === null ? null : w.guidOf(storey)) ?? '' });
