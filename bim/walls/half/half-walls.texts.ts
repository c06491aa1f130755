/*
 * Gives the English wording for the keys that the half wall tool, its properties and the naming of
 * new caps look up.
 */
import { texts } from '../../../base/texts';

export default texts({
  'model.hw': 'Half wall',
  'tip.wall.half': 'Draws walls of part height, with a cap on top.',
  'model.hw.hint': 'Click where the half wall begins.',
  'model.hw.hint2': 'Click the next corner. [Esc] ends the run.',
  'model.hw.bounds': 'Closes rooms',
  'model.hw.cap': 'Cap',
  'model.hw.capname': 'Wall cap',
  'model.hw.capthickness': 'Cap thickness',
  'model.hw.overhang': 'Cap overhang',
});
