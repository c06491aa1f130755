/*
 * Words for the offer of recovery copies and for warnings when copying fails. The offer's rows
 * look them up by key and fill the braces by name, so keys and placeholders must match the calls
 * there.
 */
import { texts } from '../../base/texts';

/**
 * A copy whose meta.changes is 3 takes the counted line with n = 3; zero or no number takes the
 * plain one.
 */
export default texts({
  'copies.title': 'Work that was not saved',
  'copies.name': '{name} was not saved',
  'copies.unnamed': 'A new model',
  'copies.about': 'Copied {when}, {size}',
  'copies.about.changes': { one: 'Copied {when}, {n} change, {size}', other: 'Copied {when}, {n} changes, {size}' },
  'copies.overtaken': 'The file itself was saved later, by somebody else.',
  'copies.recover': 'Recover',
  'copies.discard': 'Discard',
  'copies.recover.name': 'Recover {name}',
  'copies.discard.name': 'Discard the copy of {name}',
  'copies.discard.ask': 'Discard the copy of {name}?',
  'copies.discard.lost': 'What was done since the last time it was saved is then lost.',
  'copies.recovered': '{file} is back. Save it to keep it.',
  'copies.later': 'Ask me again at the next start',
  'copies.failed': 'The copy could not be opened. It is kept: {why}',
  'shell.autosave.err.quota': 'There is no room left for recovery copies. Save your work now.',
  'shell.autosave.err.unavailable': 'This browser keeps no recovery copies. Save your work often.',
  'shell.autosave.err.write': 'A recovery copy could not be written. Save your work now.',
});
