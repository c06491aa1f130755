/*
 * Holds the English texts of the cutters under the keys that the code asks for. Two serve the
 * model code as well: `model.cutter` names a cutter added without a name, and `model.err.small` is
 * the refusal of sizes not above 0.
 */
import { texts } from '../../../base/texts';

export default texts({
  'model.cutter': 'Cutter',
  'cutter.shape.box': 'Box',
  'cutter.shape.cylinder': 'Cylinder',
  'cutter.shape.outline': 'Outline',
  'cutter.above': 'Above the floor',
  'cutter.only': 'Only what is selected',
  'cutter.hint': 'Click where it goes; it opens all that it touches. [Space] turns it.',
  'cutter.turn.x': 'Tilt about x',
  'cutter.turn.y': 'Tilt about y',
  'cutter.turn.z': 'Turn in plan',
  'cutter.cuts': 'Cuts',
  'cutter.cuts.all': 'all that it touches',
  'cutter.cuts.some': 'chosen elements',
  'cutter.openings': 'Openings made',
  'cutter.failed': 'Not cut',
  'cutter.failed.tip': 'Curved walls can’t be cut.',
  'model.err.small': 'Sizes must be above 0.',
});
