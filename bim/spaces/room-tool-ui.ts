/// Naming and numbering rooms by clicking them. A click also tells how large the room is.

import { iconNames } from '../../shell/icons/icon';
import { fmtArea, fmtVolMm3 } from '../../shell/units/display';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { lenMark } from '../core/units';
import { createOptions, fieldsOf } from '../plan/tools/options-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { nameRoom, placeRoom } from './room-ops';
import { measureRoom, nextRoomNumber } from './room-tools';
import { roomUnder, type RoomHere, type Spaces } from './rooms-here-ui';

const [roomIcon] = iconNames('room');

export function roomTool(kit: () => DrawKit, spaces: Spaces): DrawExtension {
  const settings = { name: '', number: '' };
  const { t } = kit();
  const options = createOptions(kit, () => {
    const { text } = fieldsOf(settings);
    return [text('name', t('room.name'), t('spaces.name.any')), text('number', t('room.number'), '1')];
  });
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
      const changes = Object.fromEntries(Object.entries(settings).filter(([, value]) => value));
      const changed = !room || (!room.imported && Object.keys(changes).length > 0);
      let id = room?.id;
      if (changed) {
        const operation = room ? nameRoom(room.guid, changes) : placeRoom({ storey: level.guid, seed: p, ...changes });
        const done = commit(operation, { label: changes.name || t('room'), verb: t(room ? 'model.verb.changed' : 'model.verb.placed') });
        if (!done) return undefined;
        id = done.id!;
        settings.number = nextRoomNumber(settings.number);
        options.refresh();
      }
      select([kb + id!]);
      if (room?.imported && Object.keys(changes).length) return status(t('spaces.room.imported'), true);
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
