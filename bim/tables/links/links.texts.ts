/*
 * Hands texts() one table of English wording for linked models, from refusals to column heads, and
 * exports what it gives back.
 */
import { texts } from '../../../base/texts';

/**
 * Keys are what other code asks for: install.ts names links.title and links.tip for its command,
 * so renaming a key means changing its users too. {file} is a slot and must keep its spelling in
 * both messages that hold it.
 */
export default texts({
  'model.err.link.noproject': 'The file has no project that could hold links.',
  'model.err.link.none': 'The model has no such link.',
  'model.err.look.value': 'This is no look of a linked model.',

  'links.title': 'Linked files',
  'links.tip': 'Shows other IFC files, such as the structure or the neighbouring house, in place',
  'links.empty': 'Link the IFC file of the structure, the services or a neighbouring house to see it here in place. It stays a file of its own and is only read.',
  'links.col.file': 'File',
  'links.col.place': 'Placed',
  'links.col.state': 'State',
  'links.mode.file': 'By the files’ own origin',
  'links.mode.map': 'By the map',
  'links.mode.points': 'By two points',
  'links.loaded': 'Shown',
  'links.missing': 'Not open',
  'links.refresh': 'Read it again',
  'links.choose': 'Choose the file',
  'links.remove': 'Remove the link',
  'links.add': 'Link a file…',
  'links.done': '{file} is linked.',
  'links.read': '{file} was read again.',
  'links.err.map': 'Both files need a place on the map for this.',
  'links.verb.linked': 'linked',
  'links.verb.placed': 'placed',
  'links.verb.removed': 'no longer linked',
});
