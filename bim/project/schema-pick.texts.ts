/*
 * Holds the English texts for saving a copy in a picked IFC version, under the keys that `t` looks
 * up; `{name}` is filled with the saved file's name.
 */
import { texts } from '../../base/texts';

export default texts({
  'version.command': 'Save a copy',
  'version.tip': 'Saves a copy as IFC, also in a later version of the standard.',
  'version.title': 'Save a copy',
  'version.how': 'The open model stays as it is, in its own version.',
  'version.pick': 'IFC version',
  'version.own': 'as now',
  'version.save': 'Save copy',
  'version.loses': 'The copy says less than the model. Press Save copy again to write it.',
  'version.refused': 'The model can’t be saved in this version.',
  'version.done': '{name} is saved.',
});
