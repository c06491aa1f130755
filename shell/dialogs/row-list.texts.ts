/*
 * Holds the button words of `rowList`, under the keys it passes to `t`.
 */
import { texts } from '../../base/texts';

export default texts({
  'rows.add': 'Add',
  'rows.remove': 'Remove',
});
