/*
 * Holds the English wording of the workspace, from ribbon and toolbox to docks and layouts, and of
 * two smaller areas, lessons and the list of possible actions. It is one flat table from dotted
 * keys to sentences, handed to the texts helper and exported as the default. The start of a key
 * tells the area it belongs to.
 */
import { texts } from '../../base/texts';

/**
 * Two entries, ws.toolbox.more and lesson.badge, carry the slot {name}. Rewording them has to keep
 * it, or the name has no place in the sentence.
 */
export default texts({
  'ws.title': 'Undo and save',
  'ws.unsaved': 'Not saved yet',
  'ws.ribbon': 'Ribbon',
  'ws.ribbon.more': 'More tabs',
  'ws.ribbon.rest': 'More…',
  'ws.toolbox': 'Toolbox',
  'ws.toolbox.more': 'More in {name}',
  'ws.options': 'Options',
  'ws.views': 'Views',
  'ws.views.more': 'Open another view',
  'ws.detail': 'Level of detail',
  'ws.scale': 'Scale',
  'ws.stage': 'Drawing area',
  'ws.stage.split': 'Share of the plan',
  'ws.status': 'Status bar',
  'ws.status.toggles': 'Drawing aids',

  'ws.find': 'Find a command',
  'ws.find.hint': 'What do you want to do?',
  'ws.find.none': 'No command has this name or does this.',
  'ws.find.panel': 'Panel',

  'ws.dock.left': 'Palettes at the left',
  'ws.dock.right': 'Palettes at the right',
  'ws.dock.bottom': 'Lists below the drawing',
  'ws.dock.width': 'Width of the palettes',
  'ws.dock.height': 'Height of the palette',
  'ws.dock.more': 'Further panels',
  'ws.dock.tabs': 'Palettes in this place',
  'ws.dock.pin': 'Keep beside the drawing',
  'ws.dock.unpin': 'Hide while not in use',

  'ws.layout': 'Workspace',
  'ws.layout.ribbon': 'Ribbon and palettes',
  'ws.layout.toolbox': 'Toolbox and palettes',
  'ws.layout.own': "The application's own",
  'ws.layout.reset': 'Put everything back in its place',

  'lesson.badge': 'Done. You have earned “{name}”.',

  'whatcan.empty': 'Select something to see what can be done with it.',
  'whatcan.selected': 'Selected',
  'whatcan.actions': 'What can be done',
});
