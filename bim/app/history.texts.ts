/*
 * Holds the English texts of the history and of undo and redo, with names in braces as places for
 * values.
 */
import { texts } from '../../base/texts';

export default texts({
  'panel.history': 'History',
  'history.what': '{what} {verb}',
  'history.by': '{who}: {what}',
  'history.step': 'Change ({kind})',
  'history.opened': 'As it was opened',
  'history.none': 'Every change stands here, and a click goes back to it.',
  'edit.undo.what': 'Undo: {what}',
  'edit.redo.what': 'Redo: {what}',
});
