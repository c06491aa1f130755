import { texts } from '../../base/texts';

export default texts({
  'shell.addons.sec.move': 'Move {name}',
  'shell.addons.sec.place': '{name}, section {n} of {total}. Arrow keys move it.',
  'open.importing': 'Reading {file}',
  'model.err.failed': 'This did not work. {why}',
});
