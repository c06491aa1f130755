/*
 * Gives the wording for the tool that joins picked equipment, fixtures, pipes and ducts, and for
 * the settings on where its runs may go. Callers look a sentence up by its key, so the keys have
 * to stay as they are.
 */
import { texts } from '../../../base/texts';

/**
 * The names in braces are slots that get a value when the text is shown. Entries with `one` and
 * `other` hold a singular and a plural form.
 */
export default texts({
  'mep.connect': 'Connect',
  'mep.connect.tip': 'Joins the picked equipment and fixtures with pipes and ducts, round beams and other services. A pipe or duct that is picked with them is what they are joined to.',
  'mep.connect.running': 'Looking for ways…',
  'mep.connect.pick': 'Pick two pieces or more first, such as an air handler and its diffusers, or fixtures and a pipe.',
  'mep.connect.nofit': 'None of these have free connections for the same system.',
  'mep.connect.noway': 'There is no way between them. Make room, or take smaller connections.',
  'mep.connect.low': 'Ducts need more room over the air terminals. Hang them {by} lower.',
  'mep.connect.done': { one: '{n} run drawn.', other: '{n} runs drawn.' },
  'mep.connect.missed': { one: '{n} connection couldn’t be reached.', other: '{n} connections couldn’t be reached.' },
  'mep.route': 'Where runs go',
  'mep.route.tip': 'What Connect keeps to: headroom, ceilings and rooms.',
  'mep.route.head': 'Headroom below them',
  'mep.route.keepCeil': 'Over the ceilings',
  'mep.route.inside': 'Only through rooms and the walls between them',
});
