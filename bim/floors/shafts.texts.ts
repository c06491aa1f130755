/*
 * Gives the wording that the shaft and opening tools show through `t`, and the message with which
 * `checkPoints` refuses an outline.
 */
import { texts } from '../../base/texts';

export default texts({
  'spaces.shaft': 'Shaft',
  'spaces.vopening': 'Vertical opening',
  'spaces.err.outline': 'Draw at least three corners, and no edges that cross.',
  'spaces.tool.vopening': 'Opening',
  'shaft.from': 'From',
  'shaft.to': 'To',
  'shaft.host': 'In',
  'shaft.host.floor': 'Floor',
  'shaft.host.ceiling': 'Ceiling',
  'shaft.host.roof': 'Roof',
  'shaft.nohost': 'There is nothing of this kind here to cut.',
});
