/*
 * Supplies the display words for four kinds of services, keyed for lookup.
 */
import { texts } from '../../base/texts';

export default texts({
  'services.pipe': 'Pipes',
  'services.duct': 'Ducts',
  'services.cablecarrier': 'Cable trays',
  'services.cable': 'Cables',
});
