/// While a conflict is being settled, the plan shows the other side's outline beside the one that was drawn here.

import { apply, I4, invert } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { writerOf } from '../../core/writer-of';
import { coordinatesOf, frameOf } from './frame';
import type { SiteLink } from './link-ui';

export const theirsPicture = (kit: () => DrawKit, open: () => SiteLink | null): DrawExtension => ({
  tools: [],
  overlay(overlay) {
    const link = open();
    const { level } = kit();
    if (!link?.news || !level) return;
    const { book, news, entry } = link;
    const w = writerOf(entry);
    const frame = frameOf(w, coordinatesOf(book, news.pkg), news.reproject);
    const toPlan = invert(w.storeyWorld(level.id)) ?? I4;
    for (const { id, kind, data } of news.pkg.objects) {
      // Regions and plots are the kinds with a boundary to draw, and an outline shows only while
      // its row in the book is in conflict.
      if ((kind !== 'plot' && kind !== 'region') || !book.rows.some((row) => row.id === id && row.state === 'conflict')) continue;
      const ring = frame.flat(data.boundary).map(([x, y]) => apply(toPlan, x, y, 0));
      // Each corner is joined to the next as x, y, x, y, without the height. The remainder closes
      // the ring: of four corners, the last (3) is joined to (3 + 1) % 4 = 0.
      overlay.dashed.push(...ring.map(([x, y], i) => [x, y, ...ring[(i + 1) % ring.length].slice(0, 2)]));
    }
  },
});
