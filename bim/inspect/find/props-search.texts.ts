/*
 * Holds the default text for the properties panel's search box.
 */
import { texts } from '../../../base/texts';

export default texts({
  'props.search': 'Search the properties',
});
