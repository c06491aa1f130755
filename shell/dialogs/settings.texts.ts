/*
 * Supplies the English wording of the settings as one record of dotted keys, which passes through
 * `texts` and leaves as the default export. The second part of a key groups related lines, so
 * `settings.autosave.delay` and `settings.autosave.max` stand with the recovery copies. The record
 * is built once, when the module loads.
 */
import { texts } from '../../base/texts';

/**
 * Names in braces, such as `{app}` and `{unit}`, are places for values and must keep their
 * spelling in a rewording. The labels of the two recovery times break off before a number, as in
 * "Copy after a pause of", 5, "s", so a new wording has to lead up to a number in the same way.
 */
export default texts({
  'settings.title': 'Settings',
  'settings.pages': 'Settings pages',
  'settings.reset': 'Reset settings',
  'settings.reset.ask': 'This takes all settings of {app} back to their defaults. Your files are not touched.',
  'settings.reset.go': 'Reset',

  'settings.general': 'General',
  'settings.look': 'Appearance',
  'settings.space': 'Colours',
  'settings.space.system': 'System',
  'settings.space.paper': 'Paper',
  'settings.space.model': 'Model',
  'settings.scale': 'Interface size',
  'settings.density': 'Rows',
  'settings.density.comfortable': 'Comfortable',
  'settings.density.compact': 'Compact',
  'settings.cube': 'View cube',
  'settings.cube.top': 'Above',
  'settings.cube.bottom': 'Below',
  'settings.language': 'Language',
  'settings.language.reload': 'The page starts in this language the next time.',
  'settings.language.failed': 'This language could not be read. Is the page still connected?',
  'settings.work': 'Long work',
  'settings.sound': 'Play a tone when long work ends',

  'settings.autosave': 'Recovery copies',
  'settings.autosave.about': 'Edits that are not saved yet are copied, so that a crash loses little.',
  'settings.autosave.delay': 'Copy after a pause of',
  'settings.autosave.max': 'At the latest after',
  'settings.seconds': 's',

  'settings.units': 'Units',
  'settings.units.about': 'Lists offer the units that are on. The starred one comes first wherever nothing else is set.',
  'settings.units.star': 'Use {unit} by default',

  'settings.assistants': 'Assistants',
  'settings.assistants.about': 'An assistant is an outside program that you connect to {app}. It can do only what is on here.',
  'settings.assistants.on': 'Let assistants connect',
  'settings.assistants.may': 'They may',
  'settings.assistants.read': 'Read the model',
  'settings.assistants.suggest': 'Suggest changes, which you accept or refuse',
  'settings.assistants.edit': 'Change the model; every change can be undone',
  'settings.assistants.save': 'Save files',
  'settings.assistants.export': 'Export files',

  'settings.keys': 'Keyboard',

  'settings.addons': 'Add-ons',
  'settings.addons.none': 'No add-ons are installed.',
});
