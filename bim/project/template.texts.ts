/*
 * Holds the English texts for beginning a new project from the open model; `{file}` is filled with
 * the name of the saved file.
 */
import { texts } from '../../base/texts';

export default texts({
  'new.err.name': 'Give the new model a name.',
  'tmpl.new': 'New from this model',
  'tmpl.new.tip': 'Begins another project with all that this one holds.',
  'tmpl.title': 'New project from this model',
  'tmpl.how': 'The new file holds everything that this one does. Project, site and buildings get identities of their own.',
  'tmpl.name': 'Name of the new project',
  'tmpl.save': 'Save new file',
  'tmpl.done': '{file} is saved. Open it to go on with it.',
});
