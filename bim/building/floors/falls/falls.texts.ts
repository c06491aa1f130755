/*
 * Supplies the wording for floor falls and their drains: labels, click hints and refusals that
 * state the accepted range, such as 0.2 % to 10 % for a fall. The ranges are plain text here, so a
 * limit changed in the checking code needs the same change in its message.
 */
import { texts } from '../../../../base/texts';

export default texts({
  'model.falls': 'Floor falls',
  'model.err.falls.many': 'This floor has too many drains.',
  'model.err.falls.fall': 'Type a fall of 0.2 % to 10 %.',
  'model.err.falls.least': 'Type a least thickness of 1 mm to 500 mm.',
  'model.err.falls.limit': 'Type a limit of 1 mm to 2 m.',
  'model.err.falls.drain': 'A drain must lie on the floor.',
  'falls.dropped.one': 'One drain no longer lies on its floor and was removed.',
  'falls.dropped': '{n} drains no longer lie on their floors and were removed.',
  'falls.tool': 'Drain',
  'falls.drain': 'Drain',
  'falls.point': 'Gully',
  'falls.channel': 'Channel',
  'falls.fall': 'Fall',
  'falls.least': 'At the drain',
  'falls.limit': 'At most',
  'falls.hint': 'Click in a sketched floor. It gets falls towards its drains.',
  'falls.hint.channel': 'Click where the channel begins.',
  'falls.hint.channel2': 'Click where it ends.',
  'falls.nofloor': 'Falls need a sketched floor under them.',
});
