/*
 * Holds the catalogue texts of the start guard's card. The guard carries the same English wording
 * as its fallback, so both places must change together.
 */
import { texts } from '../base/texts';

export default texts({
  'start.failed': 'Halvyn could not start',
  'start.failed.files': {
    one: 'This file did not load:',
    other: 'These files did not load:',
  },
  'start.failed.more': 'and {n} more',
  'start.failed.unknown': 'The page loaded, but its program stopped:',
  'start.failed.hint': 'Reload the page. If that does not help, the installation is incomplete, or a browser extension or the network keeps these files back.',
  'start.failed.reload': 'Reload',
});
