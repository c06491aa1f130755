/*
 * Gives the wording of the editor's refusals and of some step labels, by key.
 */
import { texts } from '../../base/texts';

/**
 * Names in braces must match the values that the editor passes to `t`.
 */
export default texts({
  'ifcedit.err.closed': 'No model is open for editing.',
  'ifcedit.err.yesno': 'Type yes or no.',
  'ifcedit.err.number': 'Type a number.',
  'ifcedit.err.whole': 'Type a whole number.',
  'ifcedit.err.list': 'A value with several parts can only be read here.',
  'ifcedit.err.property': 'This property is no longer in the model.',
  'ifcedit.change.item': '{label} {item}',
  'ifcedit.copy.label': 'Copy of #{id}',
  'ifcedit.pasted': 'Pasted',
});
