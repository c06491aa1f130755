/*
 * Labels a card that can't cancel, and one being cancelled.
 */
import { texts } from '../../base/texts';

export default texts({
  'busy.hide': 'Hide',
  'busy.cancelling': 'Cancelling…',
});
