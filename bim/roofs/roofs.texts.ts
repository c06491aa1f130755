/*
 * Gives the roof tool's wordings by key: the hint for placing one, its forms, its presets for the
 * ends and the names of its measures. The ridge text has a place for a height.
 */
import { texts } from '../../base/texts';

export default texts({
  'roof.hint': 'Click inside the building that it is to cover.',
  'roof.form': 'Form',
  'roof.form.pitch': 'Pitched',
  'roof.form.mansard': 'Mansard',
  'roof.form.barrel': 'Barrel',
  'roof.ends': 'Ends',
  'roof.preset.hip': 'Hipped',
  'roof.preset.gable-short': 'Gables on short sides',
  'roof.preset.gable-long': 'Gables on long sides',
  'roof.preset.shed': 'One slope',
  'roof.pitch': 'Pitch',
  'roof.lower': 'Lower pitch',
  'roof.upper': 'Upper pitch',
  'roof.break': 'Break at',
  'roof.rise': 'Rise',
  'roof.overhang': 'Overhang',
  'roof.close': 'Walls up to it',
  'roof.plate': 'Eaves above the level',
  'roof.top': 'Ridge +{height}',
});
