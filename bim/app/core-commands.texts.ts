/*
 * Gives the core commands and toolboxes their English words, looked up by key through t. A key
 * must match the labels and calls that use it, and {what} is filled with the text of the step.
 */
import { texts } from '../../base/texts';

export default texts({
  'edit.undo': 'Undo',
  'edit.redo': 'Redo',
  'edit.undo.none': 'There is nothing to undo.',
  'edit.redo.none': 'There is nothing to redo.',
  'edit.undone': 'Undone: {what}',
  'edit.redone': 'Done again: {what}',
  'select.clear': 'Clear selection',
  'select.all': 'Select all',
  'view.fit': 'Whole model',
  'view.zoom': 'Zoom to selection',
  'show.hide': 'Hide',
  'show.isolate': 'Show only this',
  'show.ghost': 'Fade the rest',
  'show.all': 'Show everything',
  'show.all.none': 'Nothing is hidden.',
  'show.rooms': 'Rooms',
  'show.rooms.none': 'This model has no rooms.',

  'toolbox.file': 'File',
  'toolbox.build': 'Build',
  'toolbox.modify': 'Modify',
  'toolbox.view': 'View',
});
