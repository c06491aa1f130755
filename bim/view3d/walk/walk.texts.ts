/*
 * Holds the wording of the walk, which walk-ui.ts looks up by key.
 */
import { texts } from '../../../base/texts';

/**
 * Square brackets mark keys to press; walk-ui.ts strips them for the status line but leaves them
 * in the tool's hint.
 */
export default texts({
  'walk.title': 'Walk',
  'walk.height': 'Eye height',
  'walk.badheight': 'Type an eye height between 0 and 10 m.',
  'walk.pick': 'Click the floor where you want to stand. [Esc] ends the walk.',
  'walk.nofloor': 'That is no floor. Click a level surface.',
  'walk.on': '[W] [A] [S] [D] or the arrows walk, [Shift] runs, dragging looks round, [F] opens a door, [Esc] ends the walk.',
  'walk.on.touch': 'Drag to look round. [Esc] ends the walk.',
  'walk.locked': 'This door is locked.',
});
