/*
 * Holds the wording for access hatches: the element's name, two refusals, the tool's hint and the
 * ladder's label.
 */
import { texts } from '../../base/texts';

export default texts({
  'model.hatch': 'Access hatch',
  'model.err.hatch.size': 'A hatch is 150 mm to 3 m wide and long.',
  'model.err.hatch.host': 'There is no floor or ceiling here that holds the whole hatch.',
  'hatch.hint': 'Click where the hatch is to be. [Space] turns it.',
  'hatch.ladder': 'Ladder',
});
