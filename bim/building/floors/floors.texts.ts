/*
 * Supplies the names of floor kinds and the refusals for floor outlines, openings and raised or
 * sunk areas. The step range of 1 mm to 10 m is plain text here and must match the check that
 * refuses.
 */
import { texts } from '../../../base/texts';

export default texts({
  'model.fl.floor': 'Floor',
  'model.fl.landing': 'Landing',
  'model.fl.roof': 'Flat roof',
  'model.fl.opening': 'Floor opening',
  'model.fa.raised': 'Raised floor area',
  'model.fa.sunk': 'Sunk floor area',
  'model.err.fl.none': 'This floor is not in the model any more.',
  'model.err.fl.corners': 'A floor needs at least three corners.',
  'model.err.fl.shape': 'This outline crosses itself, or one of its edges has no length.',
  'model.err.fl.small': 'This outline is too small.',
  'model.err.fl.hole': 'An opening must lie inside its floor and clear of the other openings.',
  'model.err.fa.step': 'Type a step of 1 mm to 10 m.',
  'model.err.fa.nohost': 'A raised or sunk area must lie inside a floor of this level.',
});
