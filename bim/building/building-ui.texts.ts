/*
 * Holds the wording for levels, for drawing the outline of a building and for its number fields,
 * looked up by key.
 */
import { texts } from '../../base/texts';

/**
 * Names in braces, such as {least} or {names}, are places for values. They have to stay as they
 * are when a text is reworded, or the value no longer finds its place.
 */
export default texts({
  'model.verb.added': 'added',
  'building.err.number': 'Type a number from {least} to {most}.',
  'building.hint.outline': 'Click the first corner.',
  'building.hint.corner': 'Click the next corner, or type a length. [Backspace] takes the last one back.',
  'building.hint.close': 'Click the first corner or press [Enter] to close the outline.',
  'building.hint.rect': 'Click a corner.',
  'building.hint.rect2': 'Click the opposite corner, or type both sides: 4000;2500.',

  'levels.title': 'Levels',
  'levels.same': '{n} storeys lie at one height: {names}. Their plans show the same; give them their heights under Levels.',
  'levels.nobuilding': 'Beside the buildings',
  'level.name': 'Name',
  'level.elevation': 'Elevation',
  'level.height': 'Height',
  'level.add': 'Add on top',
  'level.insert': 'Insert above',
  'level.below': 'Add below',
  'level.below.made': 'Level below',
  'level.delete': 'Delete level',
  'level.why.top': 'This is the highest level. Add one on top.',
});
