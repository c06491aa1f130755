/*
 * Registers the English wording for masses and room programmes under the keys by which other code
 * asks for it.
 */
import { texts } from '../../../base/texts';

/**
 * The limits are written out in the sentences, such as 1000 rooms or 200 floors, so a changed
 * limit in the code needs a changed text too.
 */
export default texts({
  'mass.name': 'Option {n}',
  'mass.floor': 'floor',
  'programmass.room': 'Room',
  'programmass.row_skipped': '“{name}” was left out: it needs an area, and a number of rooms up to 1000.',
  'model.err.mass.shape': 'A mass needs an outline with an area, 1 to 200 floors, and floors of 1 m to 20 m.',
  'model.err.mass.none': 'There is no mass to add.',
  'model.err.massopt.name': 'Give the option a name.',
  'model.err.massface.dist': 'Type how far.',
  'model.err.massface.flat': 'The mass would have no height left.',
  'model.err.massface.face': 'This side is not there any more.',
  'model.err.massface.parallel': 'This side can’t move: its neighbours run alongside it.',
  'model.err.massface.shape': 'The outline would cross itself.',
  'model.err.massface.region': 'This part does not lie on the side.',
});
