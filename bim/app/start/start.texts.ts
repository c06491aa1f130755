/*
 * Holds the English words of the start screen; `home.models` describes the file kinds when a file
 * is chosen.
 */
import { texts } from '../../../base/texts';

export default texts({
  'home.title': 'Open a model or start a building',
  'home.how': 'Drop IFC, DWG, DXF or point cloud files anywhere on this page.',
  'home.new': 'New building',
  'home.sample': 'Sample house',
  'home.sample.about': 'Sample house, ready to edit',
  'home.models': 'Building models',
});
