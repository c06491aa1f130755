/*
 * Names shafts and vertical openings, and words the refusal of a bad outline.
 */
import { texts } from '../../../base/texts';

export default texts({
  'spaces.shaft': 'Shaft',
  'spaces.vopening': 'Vertical opening',
  'spaces.err.outline': 'Draw at least three corners, and no edges that cross.',
});
