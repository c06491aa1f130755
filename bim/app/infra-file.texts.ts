/*
 * Holds the English texts for handing over infrastructure quantities: the command, its tip, why it
 * may be refused, and its failure.
 */
import { texts } from '../../base/texts';

export default texts({
  'qto.infra': 'Quantities file',
  'qto.infra.tip': 'Counts and stated quantities of an infrastructure model, for the take-off application.',
  'qto.infra.only': 'Only IFC 4.3 models have infrastructure quantities.',
  'qto.infra.empty': 'This model has no infrastructure: there is nothing to hand over.',
  'qto.infra.failed': 'The quantities file could not be made: {why}',
});
