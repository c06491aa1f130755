/// Makes the elevations of rooms: of those that are selected, or of the one that is clicked.

import { loopAt } from '../../../base/loops';
import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { levelPair } from '../../spaces/derive';
import { roomsHere } from '../../spaces/rooms-here-ui';
import { spaceHeight } from '../../spaces/spaces';
import { placeInteriorViews, type ShownRoom } from './interior-views';

/// The rooms of the storey shown that are selected, or the one at a point.
function chosenRooms(kit: DrawKit, at?: Point): ShownRoom[] {
  const { S, kb, level, selectedKeys, spacesHere } = kit;
  if (!level) return [];
  const picked = new Set(selectedKeys());
  const levels = levelPair(S.levels, level.id);
  return roomsHere(kit, spacesHere()).flatMap(({ id, number, name, seed, loop }): ShownRoom[] => {
    // A given point decides alone, and the selection is then ignored.
    if (at ? !loopAt([{ ...loop, centroid: at }], at) : !picked.has(kb + id)) return [];
    const own = S.loops && loopAt(S.loops.rooms, seed);
    // The height comes from the loop found at the room's seed. Without loops, or with none at that
    // spot, the storey's height stands in.
    const height = own ? spaceHeight(levels, own, S.loops!, S.data?.derived.ceilings ?? []).h : level.height;
    return [{ level: level.guid, name: name || t('interior.room', { number }), poly: loop.poly, height }];
  });
}

export function makeInteriorViews({ status }: HalvynContext, kit: DrawKit, open: (key: string) => unknown, at?: Point): void {
  const rooms = chosenRooms(kit, at);
  if (!rooms.length) return status(t('interior.none'), true);
  // All rooms go into one commit, so their views are made as one change. If nothing was made, the
  // tool stays as it is and no view opens.
  const made = kit.commit(placeInteriorViews(rooms), { label: t('interior.views'), verb: t('model.verb.made') });
  if (!made) return;
  kit.setTool('select');
  status(t('interior.made', { n: made.sections.length }), false, true);
  // Opens a single view however many were made: two rooms give eight, and the first room's north
  // wall is shown.
  open(`section:${made.sections[0]}`);
}
