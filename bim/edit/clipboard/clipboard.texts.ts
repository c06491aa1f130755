/*
 * Holds the words that copying and pasting show: names of commands, hints at the pointer, results,
 * and reasons why something can't be done. Code asks for them by key and passes the values for the
 * names in braces. Some keys are put together while running, such as 'edit.paste.' with 'inplace',
 * so a search for the whole key doesn't find each use.
 */
import { texts } from '../../../base/texts';

/**
 * Entries with `one` and `other` go by the number n: 1 gives "1 element cut.", 3 gives "3 elements
 * cut." The names in braces must stay those that the callers pass.
 */
export default texts({
  'edit.paste': 'Paste',
  'edit.cut': 'Cut',
  'edit.copy': 'Copy',
  'edit.duplicate': 'Duplicate',
  'edit.paste-in-place': 'Paste in place',
  'edit.copy-text': 'Copy properties as text',
  'edit.copy-table': 'Copy properties as a table',

  'edit.paste.hint': 'Click where the copy goes. [Space] turns it, [Esc] ends.',
  'edit.duplicate.hint': 'Click where the copy goes, or press [Enter] to put it beside. [Space] turns it, [Esc] ends.',
  'edit.many': { one: '{n} element', other: '{n} elements' },
  'edit.verb.pasted': 'pasted',
  'edit.paste.done': { one: '{n} element pasted.', other: '{n} elements pasted.' },
  'edit.paste.inplace': { one: '{n} element pasted in place.', other: '{n} elements pasted in place.' },
  'edit.pasted.item': '{name} pasted as item {no}.',
  'edit.copy.done': { one: '{n} element copied.', other: '{n} elements copied.' },
  'edit.cut.done': { one: '{n} element cut.', other: '{n} elements cut.' },

  'edit.why.noclip': 'Copy something first.',
  'edit.why.nocopy': 'Elements that stand on a storey can be copied. Select some.',
  'edit.why.onlytext': 'Only the text of this element was copied.',
  'edit.why.gone': 'What was copied is no longer at hand. Copy it again.',
  'edit.why.othermodel': 'The copied elements belong to {file} and can only be pasted there.',

  'clip.name.libitem': 'Library item',
  'clip.unnamed': 'No name',
  'clip.err.gone': 'What was copied is no longer at hand. Copy it again.',
  'clip.err.nowall': 'Doors and windows go into a wall. Click on one.',

  'clip.text.head': '{cls} {name}',
  'clip.text.row': '{label}: {value}',
  'clip.text.description': 'Description',
  'clip.text.done': 'Text copied.',
  'clip.text.title': 'Copy the text',
  'clip.text.hint': 'The browser doesn’t let this page use the clipboard. Press Ctrl+C to copy the marked text.',
  'clip.text.label': 'Text to copy',
  'prop.copy.element': 'Element',
  'prop.copy.class': 'Class',
  'prop.objtype': 'Object type',
  'prop.desc': 'Description',
});
