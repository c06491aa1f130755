/*
 * Supplies the wording for placing ceilings and setting out their tiles. The two counted messages
 * have a `one` and an `other` form, and just the second carries `{n}`.
 */
import { texts } from '../../../base/texts';

export default texts({
  'ceiling.hint': 'Click a room.',
  'ceiling.mode.room': 'One room',
  'ceiling.mode.corners': 'Own outline',
  'ceiling.mode.rect': 'Rectangle',
  'ceiling.height': 'Height',
  'ceiling.fill': 'In all rooms',
  'ceiling.filled': { one: 'One ceiling placed.', other: '{n} ceilings placed.' },
  'ceiling.skipped': { one: 'One room had one already.', other: '{n} rooms had one already.' },
  'ceiling.grid': 'Ceiling tiles',
  'ceiling.grid.hint': 'Click where the corner of a tile is to be.',
  'ceiling.grid.none': 'There is no ceiling here.',
  'ceiling.tiles': 'Tiles',
  'ceiling.custom': 'Own size',
});
