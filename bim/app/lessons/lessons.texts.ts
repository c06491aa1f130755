/*
 * Hands `texts` one table of wording: the first lesson, a label for the keyboard shortcuts and an
 * error message.
 */
import { texts } from '../../../base/texts';

/**
 * `lessonsOf` puts the step keys together from a step id and a hint number counted from 1, so
 * searching for a full key finds no use there.
 */
export default texts({
  'lesson.first': 'Lesson: your first model',
  'lesson.first.title': 'Your first model',
  'lesson.first.intro': 'Four steps from nothing to a saved building.',
  'lesson.first.badge': 'First model',
  'lesson.first.open': 'Start a building',
  'lesson.first.open.h1': 'Press New building and then Create. An opened file does as well.',
  'lesson.first.wall': 'Draw a wall',
  'lesson.first.wall.h1': 'Choose Wall in the Build tab, then click where it begins and where it ends.',
  'lesson.first.wall.h2': 'A typed number is its length. Esc ends the wall.',
  'lesson.first.door': 'Put a door in it',
  'lesson.first.door.h1': 'Choose Door and point at the wall.',
  'lesson.first.save': 'Save the model',
  'lesson.first.save.h1': 'Press Ctrl and S.',
  'help.keys': 'Keyboard shortcuts',
  'shell.err.long': '{name} has grown too long to be kept in the model. The last version that fitted is still there.',
});
