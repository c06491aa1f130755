/*
 * Holds the wording for groups: command labels, notices, the reasons why a command can't run, and
 * the refusals. The labels have the same keys as the commands, so renaming a command means
 * renaming its text.
 */
import { texts } from '../../../base/texts';

/**
 * `group.made` has two forms, for one element and for more; `group.verb.apart` completes the
 * message of a step.
 */
export default texts({
  'group': 'Group',
  'group.make': 'Group',
  'group.place': 'Place again',
  'group.select': 'Select group',
  'group.add': 'Add to group',
  'group.apart': 'Take group apart',
  'group.delete': 'Delete group',
  'group.made': { one: 'Group of {n} element made. What changes in one of its copies changes in all.', other: 'Group of {n} elements made. What changes in one of its copies changes in all.' },
  'group.place.hint': 'Click where the group’s lower left corner goes. [Esc] ends.',
  'group.verb.apart': 'taken apart',
  'group.elements': 'Elements',
  'group.instances': 'Copies',
  'group.instances.tip': 'What changes in one copy of the group changes in all of them.',
  'group.why.none': 'Select an element of a group first.',
  'group.why.several': 'Select elements of one group.',
  'group.why.add': 'Select the elements to add as well.',
  'spaces.group.name': 'Group {n}',
  'spaces.err.group.empty': 'Select elements that can be grouped.',
  'spaces.err.group.taken': 'One of these elements is in a group already.',
});
