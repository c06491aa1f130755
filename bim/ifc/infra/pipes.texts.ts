/*
 * Message texts for pipe problems; readPipes puts the element's name into {name}.
 */
import { texts } from '../../../base/texts';

export default texts({
  'pipes.bore': '{name} is not round, so its bore is not known.',
  'pipes.body': '{name} has no straight body that can be read as a pipe.',
});
