/*
 * English texts for the classification section and for the dialog that checks a saved copy.
 */
import { texts } from '../../../base/texts';

/**
 * The keys trip.before to trip.added are put together from the names of the counts, so they must
 * change with them. In trip.different, n chooses between the two forms.
 */
export default texts({
  'class.codes': 'Classification',
  'class.codes.none': 'Code',
  'trip.open': 'Check a saved copy',
  'trip.open.tip': 'Saves the model in memory, opens the copy, and compares every property.',
  'trip.schema': 'Saved as',
  'trip.run': 'Check',
  'trip.running': 'Saving and reading a copy',
  'trip.same': 'All {n} values are the same in the copy.',
  'trip.different': { one: '{n} of {all} values is not the same in the copy.', other: '{n} of {all} values are not the same in the copy.' },
  'trip.refused': 'The model can’t be saved so: {why}',
  'trip.download': 'Download as CSV',
  'trip.file': '{model} round trip.csv',
  'trip.group': 'Property set',
  'trip.label': 'Property',
  'trip.before': 'Values',
  'trip.kept': 'Kept',
  'trip.changed': 'Changed',
  'trip.lost': 'Lost',
  'trip.added': 'Added',
  'trip.all': 'Show all properties',
});
