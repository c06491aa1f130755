import { texts } from '../../../base/texts';

export default texts({
  'model.err.link.noproject': 'The file has no project that could hold links.',
  'model.err.link.none': 'The model has no such link.',
  'model.err.look.value': 'This is no look of a linked model.',
});
