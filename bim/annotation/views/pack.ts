/// Drafting views and details on their way into another project. What means something only in its own project stays
/// behind: marks and levels of the model, and pens of single elements and types. Placed pieces go along taken apart.

import { refuse } from '../../../base/refusal';
import { cleanScale, DEFAULT_SCALE, draftingKey, freeName, readDraftingViews } from '../../views/records/draft-records';
import { readViewHands, readViewPens, setPensIn, type PenOverride } from '../../views/looks/pens';
import { setHandIn, type Hand } from '../../views/records/hands';
import { line } from '../../write/rows';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { readDrafting, specOf, type DraftingSpec } from '../drafting/items';
import { expandPiece, readPieces, type DraftingPiece } from '../drafting/piece-records';
import { savePieceIn } from '../drafting/pieces';
import { readPlanAnnos, type AnnoContent } from '../notes/plan-annos';
import { fill, gather, inView, make } from './drafting-views';

export interface ViewPack {
  name: string;
  scale: number;
  items: DraftingSpec[];
  annos: AnnoContent[];
  skipped: number; // that mean nothing without their model
  pens: PenOverride[];
  hand: Hand | null;
}

export function packViews(w: ModelWriter, ids: readonly string[]): ViewPack[] {
  const [views, pieces, pens, hands] = [readDraftingViews(w), readPieces(w), readViewPens(w), readViewHands(w)];
  return ids.flatMap((id): ViewPack[] => {
    const view = views.find((each) => each.id === id);
    if (!view) return [];
    const key = draftingKey(id);
    const drawn = inView(readDrafting(w), key);
    let lost = 0;
    const items = drawn.flatMap((item): DraftingSpec[] => {
      const spec = specOf(item);
      if (spec.kind !== 'piece') return [spec];
      const piece = pieces.find((each) => each.id === spec.piece);
      if (!piece) lost++;
      return piece ? expandPiece(piece, spec) : [];
    });
    const { annos, skipped } = gather(w, [], inView(readPlanAnnos(w), key));
    return [{ name: view.name, scale: view.scale, items, annos, skipped: skipped + lost, pens: (pens.get(key) ?? []).filter(({ scope }) => scope.by === 'category'), hand: hands.get(key) ?? null }];
  });
}

/// Adds views and pieces, each under a name that is free. A piece that is here already stays the only one.
export function addPacked({ views, pieces = [] }: { views: readonly ViewPack[]; pieces?: readonly Omit<DraftingPiece, 'id'>[] }, { level }: { level: string }) {
  const given = structuredClone({ views, pieces });
  return op((w) => {
    if (!given.views.length && !given.pieces.length) refuse('model.err.dv.nothing');
    const made = given.views.map((pack) => {
      const name = freeName(readDraftingViews(w).map((view) => view.name), line(pack.name) || 'Detail');
      const { view } = make(w, { name, scale: cleanScale(pack.scale) ?? DEFAULT_SCALE, level });
      fill(w, { id: view, level }, pack);
      const key = draftingKey(view);
      if (pack.pens.length) setPensIn(w, key, pack.pens);
      if (pack.hand) setHandIn(w, key, pack.hand);
      return { id: view, name, from: pack.name };
    });
    let added = 0;
    for (const piece of given.pieces) {
      const here = readPieces(w);
      const same = ({ base, items }: Pick<DraftingPiece, 'base' | 'items'>) => JSON.stringify([base, items]);
      if (here.some((each) => same(each) === same(piece))) continue;
      savePieceIn(w, { ...piece, name: freeName(here.map(({ name }) => name), piece.name) });
      added++;
    }
    return { id: null, ids: [], views: made, pieces: added };
  });
}
