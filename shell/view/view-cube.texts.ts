/*
 * Gives the view cube its English wording by key: what it says while it is used or moved, and the
 * names of its sides. The edge and corner entries leave places in braces for two and three names.
 */
import { texts } from '../../base/texts';

export default texts({
  'viewcube.label': 'View cube. Arrow keys choose a side, Enter looks from it.',
  'viewcube.move': 'Move the view cube',
  'viewcube.moving': 'Arrow keys move the cube. Enter keeps its place, Escape puts it back.',
  'viewcube.moved': 'The view cube has a new place.',
  'viewcube.edge': '{a}, {b} edge',
  'viewcube.corner': '{a}, {b}, {c} corner',
  'viewcube.top': 'Top',
  'viewcube.bottom': 'Bottom',
  'viewcube.front': 'Front',
  'viewcube.back': 'Back',
  'viewcube.left': 'Left',
  'viewcube.right': 'Right',
  'viewcube.n': 'N',
  'viewcube.e': 'E',
  'viewcube.s': 'S',
  'viewcube.w': 'W',
});
