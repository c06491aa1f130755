import { texts } from '../../base/texts';

export default texts({
  'model.level.name': 'Level {n}',
  'new.level.below': 'Basement {n}',
  'model.floor': 'Floor',
  'model.ceiling': 'Ceiling',
  'model.roof': 'Roof',
  'model.err.nolevel': 'This level is not in the model any more.',
  'model.err.nobuilding': 'This file has no building that a level could be added to.',
  'model.err.nobuilding2': 'There is no closed building outline here.',
  'model.err.noroom': 'There is no closed room here.',
  'model.err.gone': 'This element is not in the model any more.',
  'model.err.length': 'Type a length, such as 1200 or 4\'-6".',
  'model.err.ce.shape': 'This outline is no usable ceiling. Draw at least three corners, and no edges that cross.',
});
