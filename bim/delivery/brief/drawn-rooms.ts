/// The rooms of the open model as the room schedule has them, whoever drew them.

import type { HalvynContext } from '../../core/state';
import type { DrawnRoom } from './brief';

export function drawnRooms({ ST }: Pick<HalvynContext, 'ST'>): DrawnRoom[] {
  const rooms = ST.modelUi?.kit.schedules()?.rooms;
  // its first column is the number, its second the name
  return rooms ? rooms.rows.map((row, at) => ({ id: rooms.ids[at][0], name: row[1] || row[0], area: (Number(rooms.nums?.[at][0]) || 0) / 1e6 })) : [];
}
