/*
 * Gives the English words for sending an element to Wexlan and for what comes back, by key. Names
 * in braces are filled in on use: part.back with A and Wexlan reads "A came back from Wexlan".
 * Other files name the keys as plain strings, so one renamed here has to be renamed there, too.
 */
import { texts } from '../../../base/texts';

/**
 * In part.size nothing stands between mm and {pct}, so that value has to bring its own space or be
 * empty.
 */
export default texts({
  'part.send': 'Reshape in Wexlan',
  'part.send.tip': 'Opens the selected element in Wexlan, to push and pull it into another shape. It comes back when you return it there.',
  'part.why': 'Select one element, such as a wall or a piece of furniture.',
  'part.sent': '{name} opens in Wexlan.',
  'part.back': '{name} came back from {app}',
  'part.size': '{a} becomes {b} mm{pct}.',
  'part.same': 'Its shape is the same.',
  'part.stale': 'It was changed here as well; that would be lost.',
  'part.gone': 'The element is no longer in the model.',
  'part.take': 'Take the new shape',
  'part.keep': 'Keep mine',
  'part.verb': 'reshaped',
  'part.err.ruled': '{name} gets its shape from its own settings or from what it cuts, and can’t take another one.',

  'partlink.err.notlinkable': 'This can’t be worked on by itself.',
  'partlink.err.gone': 'The element is no longer in the model.',
  'partlink.err.mesh': 'The shape that came back is damaged.',
  'partlink.err.toobig': 'The shape is too large: {n}, at most {max}.',
  'partlink.err.link': 'What came back belongs to no element.',
  'partlink.err.rev': 'What came back has no revision.',
  'partlink.err.empty': 'There is no shape in it.',
  'partlink.err.format': 'What came back is no shape.',
  'partlink.err.version': 'What came back was written by a newer version. Load this page again.',
});
