/// Pasting, onto the storey that something came from or another one, as one undo step.

import { numberCreated } from '../../model/element-numbers';
import { storeyId } from '../../write/elements';
import { readLevels } from '../../model/levels';
import type { LibraryItem } from '../../write/library-item';
import { op } from '../../write/operation';
import type { Placement } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { sameStepUp } from '../levels/shifted-levels';
import { numbersFree, type Taken } from '../transform/copies';
import type { Motion } from '../../model/moving/motions';
import { putOnStorey } from '../transform/put-on-storey';
import type { PlacementClip } from './clips';

export interface PasteSpec {
  storey: string; // GlobalId
  motion?: Motion; // from where they stood, in the plan of the storey; without one they go where they were
  keepNumbers?: boolean; // as far as nobody has them
  view?: string; // key of the view in which they are pasted
}

/// What elements take from the view in which they are pasted. Who draws on views adds to it.
export const PASTED: ((w: ModelWriter, ids: readonly number[], view: string) => void)[] = [];

/// `now` gives the copied elements at the time of the paste, and again when it is done anew.
export const pasteTaken = (now: () => Taken, { storey, motion, keepNumbers = false, view }: PasteSpec) =>
  op((w) => {
    const taken = now();
    const to = storeyId(w, storey);
    const levels = readLevels(w);
    // elements of several storeys keep their distance
    // and what stands on the site stays there
    const storeyOf = (from: number) => (w.file.type(from) === 'IFCSITE' ? from : (sameStepUp(levels, from, taken.groups[0].storey, to)?.id ?? to));
    const made = putOnStorey(w, taken, { to, storeyOf, motion, keepNumbers: keepNumbers && numbersFree(w, taken) });
    const ids = taken.ids.flatMap((id) => made.get(id) ?? []);
    if (view) for (const settle of PASTED) settle(w, ids, view);
    return { id: ids[0] ?? null, ids };
  });

export interface PasteAt {
  storey: string; // GlobalId
  x: number; // model mm, in the model's own axes
  y: number;
  rot: number; // degrees
}

/// One more of a placed library item, like the one that was copied.
export const pasteLike = (source: Placement, at: PasteAt, { quantity, notes }: Pick<PlacementClip, 'quantity' | 'notes'>) =>
  op((w) => {
    const itemNumber = w.nextItemNumber();
    // a step that was done again gave the source another line
    const { id } = w.placeLike(w.productByGuid(source.guid) ?? source.id, { ...at, storey: storeyId(w, at.storey), z: source.z, itemNumber, quantity, notes });
    numberCreated(w, { created: [id] });
    return { id, ids: [id], itemNumber };
  });

const STAND_IN = 900; // mm, the height of an item that says nothing of it

/// A placed library item whose source is gone, from the item itself.
export const pasteItem = (item: LibraryItem, at: PasteAt, { quantity, notes, meta, box }: Pick<PlacementClip, 'quantity' | 'notes' | 'meta' | 'box'>) =>
  op((w) => {
    const itemNumber = w.nextItemNumber();
    const height = item.body ? 0 : Math.round(box ? box.z1 - box.z0 : STAND_IN);
    const { id } = w.place(item, {
      ...at, storey: storeyId(w, at.storey), itemNumber, quantity, notes,
      library: meta?.library, sha256: meta?.sha256 ?? '', sourceFile: meta?.sourceFile ?? '', variant: meta?.variant ?? null,
      standInHeight: item.body ? 0 : Math.max(1, height),
    });
    numberCreated(w, { created: [id] });
    return { id, ids: [id], itemNumber };
  });
