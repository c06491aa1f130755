/*
 * Gathers wording for the model tree, the filter lists and the list of open models into one table,
 * which goes through `texts` and is exported. Messages are found by key, and braces such as {name}
 * or {n} mark where a value goes in.
 */
import { texts } from '../../base/texts';

/**
 * Where a count decides the wording, an entry has a `one` and an `other` form instead of a single
 * text.
 */
export default texts({
  'tree.loose': 'Not in a storey',
  'tree.check': 'Show {name}',
  'tree.more': 'Show {n} more of {total}',
  'tree.empty': 'The parts of an open model stand here.',
  'tree.nothing': '{name} has nothing that could be selected.',
  'tree.picked': { one: '{n} element of {name} selected', other: '{n} elements of {name} selected' },
  'tree.select': 'Select',
  'tree.zoom': 'Zoom to it',
  'tree.hide': 'Hide',
  'tree.show': 'Show',
  'tree.only': 'Show only this',

  'storeys.title': 'Storeys',
  'storey.none': 'Not in a storey',
  'classes.title': 'Classes',
  'weld.classrow': 'Weld markers',
  'panel.lists': 'Filter',

  'models.title': 'Open models',
  'models.add': 'Add a model',
  'models.active': 'The active model: edits and panels work on it',
  'models.activate': 'Make it the active model',
  'models.link': 'A linked model, for reading only',
  'models.hide': 'Hide {file}',
  'models.show': 'Show {file}',
  'models.remove': 'Close {file}',
  'fed.active': '{file} is the active model.',
  'fed.removed': '{file} is closed.',
});
