/*
 * Gives the English wording of the coordinate setting; {name} and {code} are filled in at the
 * call, as in "WGS 84 / UTM zone 32N (EPSG:32632)".
 */
import { texts } from '../../../base/texts';

export default texts({
  'set.geo': 'Map coordinates',
  'set.geo.shown': 'Also shown in',
  'set.geo.about': 'Beside the model’s own coordinate system, while coordinates are shown',
  'set.geo.file': 'Nothing else',
  'set.geo.wgs': 'Latitude and longitude (WGS 84)',
  'set.geo.mine': '{name} (my own)',
  'set.geo.other': '{name} (EPSG:{code})',
  'set.geo.choose': 'Another system…',
});
