/*
 * Holds the English sentences of the writing report, keyed by message. `note` asks `msg` first and
 * turns to these entries only when it gets the bare key back, then lets `worded` put the fills in.
 */
import { texts } from '../../../base/texts';

/**
 * `note` takes its key type from this object, so a key renamed here must change at its callers
 * too. The names in braces must match the fills passed.
 */
export default texts({
  'wjdwg.write.left': { one: 'One object was left out: {what}.', other: '{n} objects were left out: {what}.' },
  'wjdwg.write.sealed': { one: 'One object can be shown but not edited in this version: {what}.', other: '{n} objects can be shown but not edited in this version: {what}.' },
  'wjdwg.write.settings': {
    one: '{n} setting or style that this version does not know was left out.',
    other: '{n} settings and styles that this version does not know were left out.',
  },
  'wjdwg.write.loose': { one: '{n} object that belongs to nothing in this drawing was left out.', other: '{n} objects that belong to nothing in this drawing were left out.' },
  'wjdwg.write.renamed': { one: '{n} block has another name in the file.', other: '{n} blocks have other names in the file.' },
  'wjdwg.write.own_version': '{what} (kept only when the drawing is written in its own version)',
  'wjdwg.write.stored': { one: '{n} object lost data that drawings keep apart from it.', other: '{n} objects lost data that drawings keep apart from them.' },
  'wjdwg.write.multilines': { one: '{n} multiline style has the standard two lines in the file.', other: '{n} multiline styles have the standard two lines in the file.' },
});
