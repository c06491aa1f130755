/*
 * Holds the wording for grid lines, beams, columns and foundation parts, and the messages for grid
 * lines and beam gaps that are not accepted.
 */
import { texts } from '../../../base/texts';

export default texts({
  'model.grid': 'Grid',
  'model.beam': 'Beam',
  'model.col': 'Column',
  'model.footing': 'Footing',
  'model.pilecap': 'Pile cap',
  'model.pile': 'Pile',
  'model.err.grid.short': 'This grid line is too short.',
  'model.err.grid.none': 'This grid line is not in the model any more.',
  'model.err.grid.tag': 'A grid line needs a name that no other one has.',
  'struct.err.beam.gap': 'Type a gap of 0 to 1 m.',
});
