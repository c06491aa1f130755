/*
 * Hands the wording for commands to `texts`: reasons why one can't run, and the list where keys
 * are changed. Names in braces must match the values that callers pass to `t`.
 */
import { texts } from '../../base/texts';

export default texts({
  'ws.why.off': 'This is not available right now.',
  'ws.why.nothere': 'This is not part of what is open now.',
  'ws.why.notbuilt': 'This is not part of the application.',

  'keys.search': 'Search commands or keys',
  'keys.none': 'No command has this name or these keys.',
  'keys.change': 'Change the keys of {name}',
  'keys.add': 'Set keys',
  'keys.press': 'Press the new keys…',
  'keys.hint': 'Click the keys of a command and press the new ones. Backspace leaves the command without keys, Esc keeps the old ones.',
  'keys.taken': '{keys} belonged to {name}, which has no keys now.',
  'keys.reset': 'Reset',
});
