/*
 * Holds the English words for saving, closing and the question about unsaved changes. Names in
 * braces are filled in by the caller; where there is `one` and `other`, the number `n` decides.
 */
import { texts } from '../../base/texts';

export default texts({
  'file.save': 'Save',
  'file.saveas': 'Save as',
  'file.close': 'Close model',
  'save.done': '{file} is saved.',
  'save.downloaded': '{file} was downloaded.',
  'save.why.saved': 'Everything is saved.',
  'keep.title': { one: 'Save the changes to {file}?', other: 'Save the changes to {n} models?' },
  'keep.text': { one: 'Without saving, what you changed since the last save is lost.', other: 'Without saving, what you changed in {files} is lost.' },
  'keep.goon': 'Go on editing',
  'keep.drop': 'Don’t save',
  'keep.save': { one: 'Save', other: 'Save all' },
  'close.going': 'Closing…',
});
