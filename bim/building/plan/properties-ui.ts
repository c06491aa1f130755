/// What the properties panel says of walls, doors, windows, floors and rooms, and what tools add to the one that is
/// picked. Several picked ones are changed together, in one step.

import { loopAt } from '../../../base/loops';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { changeFloors, type FloorChanges, type LoopFloor } from '../../floors/loop-floors';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { propsKit, rowsElement, type PropsKit } from '../../plan/draw/props-kit';
import { changeAll, rowsFor } from '../../plan/tools/rows-ui';
import { changeDerived } from '../../spaces/derived-ops';
import type { Room } from '../../spaces/spaces';
import { changeOpenings } from '../../walls/openings/opening-ops';
import type { OpeningChanges } from '../../walls/openings/opening-writer';
import { openingSections } from '../../walls/tools/opening-properties-ui';
import { wallSections } from '../../walls/tools/wall-properties-ui';

/**
 * Tries one kind after another: walls, openings, a single room, floors, and last the elements that
 * an extension draws. What no branch takes gives null. Both `kit` and `extensions` are functions,
 * called anew for each pick, so nothing is held from an earlier one.
 */
export function planSections(app: HalvynContext, kit: () => DrawKit, extensions: () => readonly DrawExtension[]): (picked: Picked) => SectionContent[] | null {
  const { t } = app;

  return ({ entry, ids, keys }) => {
    const { S, openingsIn } = kit();
    if (!S.data || entry !== app.cur() || ids.length > 200) return null;
    const wanted = new Set(ids);
    const name = () => app.nameOf(keys[0]);

    /// What tools add to the one element that is picked.
    const added = (build: (each: DrawExtension, rows: PropsKit) => void, more?: Partial<PropsKit>): SectionContent[] => {
      if (ids.length !== 1) return [];
      const rows = propsKit(kit(), keys, name(), more);
      for (const each of extensions()) build(each, rows);
      return rows.rows.length ? [{ id: 'plan-added', title: t('plan.added'), element: rowsElement(rows.rows) }] : [];
    };

    const walls = S.data.walls.filter(({ id }) => wanted.has(id));
    // The counts agree only when each picked id was found among the walls. With a wall and a door
    // picked it is 1 against 2, here and for the openings below, so neither branch takes them.
    if (walls.length === ids.length) return [...wallSections(app, kit(), walls, name()), ...added((each, rows) => each.wallProps?.(walls[0], rows))];
    const openings = S.data.walls.flatMap((wall) => openingsIn(wall).filter(({ id }) => wanted.has(id)));
    if (openings.length === ids.length) {
      // Changes the first opening alone. That is enough, because `added` passes it on only when a
      // single element is picked.
      const run = (changes: OpeningChanges) => void changeAll(kit(), openings, name(), changeOpenings([openings[0].guid], changes));
      return [...openingSections(kit(), openings), ...added((each, rows) => each.openingProps?.(openings[0], rows), { run })];
    }
    const { spaces, floors } = S.data.derived;
    const rooms = spaces.filter(({ id }) => wanted.has(id));
    if (rooms.length === 1 && ids.length === 1) {
      const [room] = rooms;
      // The step is named by the new name, else the old one, else the word for a room and its
      // number: for an unnamed room whose number goes from 3 to 12, the label ends in 12.
      const rows = rowsFor<Room, { number?: string; name?: string }>(kit(), rooms, (changes) =>
        changeAll(kit(), rooms, changes.name || room.name || `${t('room')} ${changes.number ?? room.number}`, changeDerived(room.guid, changes)));
      // The loops of the storey are asked for only when an extension has `roomProps`. Without
      // them, or for a room on no storey, `loop` is undefined, and `roomProps` has to cope with
      // that.
      const loops = room.storey !== null && extensions().some(({ roomProps }) => roomProps) ? kit().loopsOf(room.storey) : null;
      const loop = loops ? loopAt(loops.rooms, room.seed) : undefined;
      const own = [rows.text('room.number', ({ number }) => number, (number) => ({ number })), rows.text('room.name', (one) => one.name, (text) => ({ name: text }))];
      return [{ id: 'Orvane_Space', title: t('room'), rows: own }, ...added((each, more) => each.roomProps?.(room, more), { loop })];
    }
    const slabs = floors.filter(({ id }) => wanted.has(id));
    if (slabs.length && slabs.length === ids.length) {
      const rows = rowsFor<LoopFloor, FloorChanges>(kit(), slabs, (changes) => changeAll(kit(), slabs, t('floor'), changeFloors(slabs.map(({ guid }) => guid), changes)));
      return [{
        id: 'Orvane_RoomFloor',
        title: t('plan.size'),
        rows: [
          rows.length('floor.thickness', ({ thickness }) => thickness, (thickness) => ({ thickness })),
          rows.length('floor.offset', ({ offset }) => offset, (offset) => ({ offset }), -Infinity),
        ],
      }];
    }
    const { ext, count } = kit().pickedElements();
    const [owner] = ext;
    // One extension fills the panel for all that is picked, so every element has to come from the
    // same `x`. Two of one and one of another give null.
    if (!owner?.x.props || ext.length !== count || ext.some(({ x }) => x !== owner.x)) return null;
    const rows = propsKit(kit(), keys, owner.it.label);
    const filled = owner.x.props(ext.map(({ it }) => it), rows);
    return filled ? [{ id: 'plan-added', title: filled.title, element: rowsElement(rows.rows) }] : null;
  };
}

