/*
 * Registers the wording for moving add-on sections, for add-ons that are absent or switched off,
 * and for import and failure notices, with placeholders in braces.
 */
import { texts } from '../../base/texts';

export default texts({
  'shell.addons.sec.move': 'Move {name}',
  'shell.addons.sec.place': '{name}, section {n} of {total}. Arrow keys move it.',
  'addons.used.off': 'This project was worked on with the add-on “{name}”, which is switched off.',
  'addons.used.missing': 'This project was worked on with the add-on “{name}” {version}, which is not installed.',
  'open.importing': 'Reading {file}',
  'model.err.failed': 'This did not work. {why}',
});
