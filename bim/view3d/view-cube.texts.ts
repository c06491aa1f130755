/*
 * Labels of the view cube; its side keys are composed from side names at run time.
 */
import { texts } from '../../base/texts';

export default texts({
  'view3d.cube': 'Standard views',
  'view3d.home': 'Whole model',
  'view3d.iso': 'Perspective',
  'view3d.top': 'Top',
  'view3d.bottom': 'Bottom',
  'view3d.front': 'Front',
  'view3d.back': 'Back',
  'view3d.left': 'Left',
  'view3d.right': 'Right',
});
