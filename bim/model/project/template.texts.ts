/*
 * Holds the wording for starting a new project from the open model, including the refusal of an
 * empty name; {file} stands for the saved file's name.
 */
import { texts } from '../../../base/texts';

export default texts({
  'new.err.name': 'Give the new model a name.',
  'tmpl.new': 'New from this model',
  'tmpl.new.tip': 'Begin another project with the storeys, types and settings of this one',
  'tmpl.title': 'New project from this model',
  'tmpl.how': 'The new file holds everything that this one does. Project, site and buildings get identities of their own.',
  'tmpl.name': 'Name of the new project',
  'tmpl.save': 'Save new file',
  'tmpl.done': '{file} is saved. Open it to go on with it.',
});
