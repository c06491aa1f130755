/// What the modify tools work on: the picked elements in the order in which they were picked, with their outlines and
/// boxes in the plan, and which of them are pinned.

import type { Box, Point } from '../../../base/plane';
import type { DrawKit, OverlayRecord } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import { pinnedGuidsIn } from '../../model/pins';
import type { Boxed } from '../transform/align';
import { wholeOf } from '../../model/moving/placed';
import { outermost } from '../transform/transform-ops';
import { boxOfGhost, ghostsIn, type Ghost } from './ghosts';

/**
 * The answers are worked out afresh from the selection on each call; `now` holds the costlier part
 * for reuse. `boxed` leaves out elements without a box in the plan, so its entries can't be
 * matched to `guids` by position.
 */
export interface Picks {
  guids(): string[];
  any(): boolean;
  gridTags(): string[]; // of picked grid lines
  boxed(): Boxed[]; // in the axes of the page, as far as the plan shows them
  ghosts(): ReadonlyMap<number, Ghost>; // with what stands in them
  drawPins(overlay: OverlayRecord): void;
}

/**
 * The first three fields say what the rest was worked out from. `ids` are ids in the file, while
 * `ghosts` goes by key, which is `kb` plus id: with a `kb` of 1000, id 42 has its ghost under
 * 1042.
 */
interface Known {
  keys: string;
  version: number;
  scene: PlanScene;
  ids: number[];
  wholes: Map<number, number[]>;
  ghosts: Map<number, Ghost>;
}

const MARK = 6; // px

export function createPicks(kit: () => DrawKit): Picks {
  let known: Known | null = null;
  let pins: { version: number; guids: Set<string> } | null = null;

  const now = (): Known => {
    const { pv, kb, selectedKeys } = kit();
    const keys = selectedKeys();
    const w = kit().writer();
    const name = keys.join();
    // The scene is compared as an object, so a rebuilt scene counts as new. The joined keys keep
    // their order, so the same elements picked in another order are worked out again.
    if (known?.keys === name && known.version === w.file.version && known.scene === pv.scene) return known;
    // Ids without a GlobalId are dropped here, which is what allows the `!` after `guidOf` in
    // `guids` and `boxed`.
    const ids = outermost(w, keys.map((key) => key - kb)).filter((id) => w.guidOf(id) !== null);
    const wholes = new Map(ids.map((id) => [id, wholeOf(w, [id])]));
    const all = new Set([...wholes.values()].flat().map((id) => kb + id));
    for (const key of keys) all.add(key); // grid lines have no GlobalId
    known = { keys: name, version: w.file.version, scene: pv.scene, ids, wholes, ghosts: ghostsIn(pv.scene, all) };
    return known;
  };
  // Looks up the ghost of the element alone, not of the rest of its whole, so an element that the
  // plan draws only through its parts gives null.
  const boxOf = (id: number, place?: (p: Point) => Point): Box | null => {
    const { ghosts } = now();
    const own = ghosts.get(kit().kb + id);
    return own ? boxOfGhost(own, place) : null;
  };

  return {
    guids: () => now().ids.map((id) => kit().writer().guidOf(id)!),
    any: () => kit().selectedKeys().length > 0,
    gridTags: () => kit().pickedElements().ext.flatMap(({ it }) => (it.kind === 'grid' ? [it.guid] : [])),
    boxed: () =>
      now().ids.flatMap((id) => {
        const box = boxOf(id, kit().pv.toPage);
        return box ? [{ guid: kit().writer().guidOf(id)!, box }] : [];
      }),
    ghosts: () => (kit().ed ? now().ghosts : new Map()),
    drawPins(overlay) {
      const { S, pv, ed } = kit();
      if (!ed || !S.data || !kit().selectedKeys().length) return;
      const w = kit().writer();
      // Pins depend on the file and not on the selection, so they are kept apart from `known` and
      // outlast a new pick.
      if (pins?.version !== w.file.version) pins = { version: w.file.version, guids: pinnedGuidsIn(w) };
      if (!pins.guids.size) return;
      const r = pv.pxToMm(MARK);
      for (const id of now().ids) {
        const box = pins.guids.has(w.guidOf(id) ?? '') ? boxOf(id) : null;
        if (!box) continue;
        const [x, y]: Point = [(box.x0 + box.x1) / 2, box.y1 + pv.pxToMm(8)];
        // A diamond of four lines on a stem, each line given as two points. With a mark of 6 px
        // the stem begins 4 px beyond `y1`, and the diamond reaches from 14 to 26 px.
        overlay.lines.push([x, y + r, x + r, y + 2 * r, x + r, y + 2 * r, x, y + 3 * r, x, y + 3 * r, x - r, y + 2 * r, x - r, y + 2 * r, x, y + r], [x, y + r, x, y - pv.pxToMm(4)]);
      }
    },
  };
}
