/*
 * Holds the wording of the question that `resolveUnit` asks about a file's lengths.
 */
import { texts } from '../../base/texts';

/**
 * `resolveUnit` fills in `{file}` and `{unit}` by these names, so they must match.
 */
export default texts({
  'importunits.title': 'Which unit are the lengths in?',
  'importunits.none': '{file} does not say which unit its lengths are in. The wrong one makes the model too large or too small.',
  'importunits.stated': '{file} says that its lengths are in this unit: {unit}. Choose another one if the sizes are wrong.',
  'importunits.means': 'a length of 1 is 1 {unit}',
  'importunits.go': 'Open',
  'importunits.said': 'Length unit: {unit}.',
});
