/*
 * Hands the English wording for room and area tools to `texts`, under their keys.
 */
import { texts } from '../../../base/texts';

export default texts({
  'spaces.separator': 'Room separator',
  'spaces.areabound': 'Area boundary',
  'spaces.area': 'Area',
  'spaces.roomtag': 'Room tag',
  'spaces.areatag': 'Area tag',
  'spaces.err.short': 'This line is too short. Draw it at least 1 mm long.',
});
