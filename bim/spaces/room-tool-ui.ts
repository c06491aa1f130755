/// Naming and numbering rooms by clicking them. A click also tells how large the room is. A name that stands in the
/// options bar goes to the rooms clicked next; one typed after a click goes to the room just clicked.

import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { fmtArea, fmtVolMm3 } from '../../shell/units/display';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { lenMark } from '../core/units';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { nameImported, nameRoom, placeRoom } from './room-ops';
import { measureRoom, nextRoomNumber } from './room-tools';
import { roomUnder, type RoomHere, type Spaces } from './rooms-here-ui';

const [roomIcon] = iconNames('room');

/**
 * The tool shares three pieces of state: `settings` holds what the bar offers the next click,
 * `nameless` remembers where a late name belongs, and the number counts on after each committed
 * change. `show` previews with the same `roomUnder` lookup that `click` acts on.
 */
export function roomTool(kit: () => DrawKit, spaces: Spaces): DrawExtension {
  const settings = { name: '', number: '' };
  const { t } = kit();
  let nameless: Point | null = null; // where a room was clicked while no name stood in the options bar
  const options = createOptions(kit, () => {
    const { text } = fieldsOf(settings);
    // The room is looked up again from the clicked point on every edit. A name that reaches it
    // does not enter `settings`, so the next click starts without a name again. An empty value, or
    // a point with no room left, goes to `settings` instead.
    const name = (value: string) => {
      const { room } = nameless ? roomUnder(kit(), spaces(), nameless) : {};
      if (room && value) rename(room, { name: value });
      else settings.name = value;
    };
    // `set` has to come after the spread, or the plain setter from `text` would win and a late
    // name would not reach the clicked room.
    return [{ ...text('name', t('room.name'), t('spaces.name.any')), set: name } as OptionField, text('number', t('room.number'), '1')];
  });
  const rename = ({ guid, imported }: Pick<RoomHere, 'guid' | 'imported'>, changes: { name?: string; number?: string }) =>
    kit().commit((imported ? nameImported : nameRoom)(guid, changes), { label: changes.name || t('room'), verb: t('model.verb.changed') });
  const tell = ({ number, name, loop, height }: Pick<RoomHere, 'number' | 'name' | 'loop' | 'height'>) => {
    const { units, status } = kit();
    const { area, perimeter, volume } = measureRoom(loop, height);
    status(t('spaces.room.picked', {
      name: [number, name].filter(Boolean).join(' ') || t('room'),
      area: fmtArea(area, units),
      perimeter: lenMark(perimeter, units),
      volume: fmtVolMm3(volume, units),
    }));
  };

  return spotTool(kit, {
    tool: 'room',
    face: () => ({ label: t('room'), icon: roomIcon, hint: t('spaces.hint.room') }),
    options,
    click(p) {
      const { status, commit, select, kb, level } = kit();
      const { room, loop } = roomUnder(kit(), spaces(), p);
      if (!level || (!room && !loop)) return status(t('spaces.room.open'), true);
      // Blank fields are dropped so that they can't wipe what a room already has: name 'Office'
      // with no number gives only `{ name: 'Office' }`.
      const changes = Object.fromEntries(Object.entries(settings).filter(([, value]) => value));
      // With both fields blank, clicking an existing room commits nothing and only selects and
      // measures it. A closed loop without a room is placed even then.
      const changed = !room || Object.keys(changes).length > 0;
      let id = room?.id;
      if (changed) {
        const done = room ? rename(room, changes) : commit(placeRoom({ storey: level.guid, seed: p, ...changes }), { label: changes.name || t('room'), verb: t('model.verb.placed') });
        if (!done) return undefined;
        id = done.id!;
        // Reached only after a successful commit, so a failed one uses up no number. '009' becomes
        // '010', and a blank number stays blank.
        settings.number = nextRoomNumber(settings.number);
        options.refresh();
      }
      select([kb + id!]);
      nameless = settings.name ? null : p;
      if (nameless) options.element.querySelector<HTMLElement>('[data-option=name] input')?.focus();
      // Later spreads win: blanks and the level's height are defaults, then come the room's own
      // values, then what was just typed, because `room` was read before the commit.
      return tell({ number: '', name: '', height: level.height, ...room, ...(changed ? changes : {}), loop: room?.loop ?? loop! });
    },
    show(overlay, p) {
      const { room, loop } = roomUnder(kit(), spaces(), p);
      const shown = room?.loop ?? loop;
      if (!shown) return;
      overlay.walls.push(shown.poly);
      const name = [settings.number || room?.number, settings.name || room?.name].filter(Boolean).join(' ');
      overlay.hud = { p, text: [name, fmtArea(shown.area, kit().units)].filter(Boolean).join('\n') };
    },
  });
}
