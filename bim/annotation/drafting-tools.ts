/// The tools that work in drafting views, and the commands that take them in hand.

import { iconNames } from '../../shell/icons/icon';

/// What draws and arranges drafting items.
export const TOOLS = ['dline', 'darc', 'dcircle', 'dpoly', 'drect', 'dhatch', 'dmask', 'dmove', 'dpsave', 'dpiece'] as const;
export const NOTE_TOOLS = ['text', 'dim', 'spot'] as const;
/// What needs the model's walls.
export const WALL_NOTE_TOOLS = ['chain', 'dimAngle'] as const;
export const MARK_TOOLS = ['mark', 'tagAll', 'tagLike'] as const;
/**
 * The order matters, because the icons below are matched to it by index. A tool put in the middle
 * needs its icon at the same place, or all later tools show the wrong one.
 */
export const DRAFTING_TOOLS = [...TOOLS, ...NOTE_TOOLS, 'guide', ...WALL_NOTE_TOOLS, ...MARK_TOOLS, 'symbol'] as const;
/**
 * Widened to plain strings, so that `includes` takes the name of a tool of any kind. Text, single
 * dimensions, spots and guides are not in it.
 */
export const MODEL_TOOLS: readonly string[] = [...WALL_NOTE_TOOLS, ...MARK_TOOLS, 'symbol'];
export type DraftingTool = (typeof DRAFTING_TOOLS)[number];

/**
 * Ten icons for `TOOLS`, then ten for the rest in the order of `DRAFTING_TOOLS`: 'line-dashed' is
 * the fourteenth here as 'guide' is there.
 */
const icons = iconNames(
  ...['line', 'vector-spline', 'circle', 'timeline', 'rectangle', 'texture', 'eraser', 'arrows-move', 'package-import', 'package'],
  ...['letter-t', 'dimensions', 'arrow-bar-to-down', 'line-dashed', 'ruler-measure', 'angle', 'tag-starred', 'tags', 'color-picker', 'icons'],
);
/**
 * The cast promises an icon for each tool, but the compiler doesn't compare the two lengths, so
 * both lists must grow together.
 */
export const ICONS = Object.fromEntries(icons.map((icon, i) => [DRAFTING_TOOLS[i], icon])) as Record<DraftingTool, string>;

/**
 * Ties a tool to its command and its place in the ribbon. Not every tool has one: 'tagLike' is
 * missing from the list below.
 */
export interface DraftingCommand {
  tool: DraftingTool;
  id: string;
  keys?: string;
  group: string; // of the ribbon
  big?: boolean;
  more?: boolean; // behind the group's name
}

/**
 * Named like the field, so that the commands of this group can use the shorthand.
 */
const group = 'drafting';

/// In the order of the ribbon.
export const DRAFTING_COMMANDS: readonly DraftingCommand[] = [
  { tool: 'dline', id: 'drafting.line', group, big: true, keys: 'L' },
  { tool: 'dpoly', id: 'drafting.polyline', group },
  { tool: 'drect', id: 'drafting.rectangle', group },
  { tool: 'dcircle', id: 'drafting.circle', group },
  { tool: 'darc', id: 'drafting.arc', group },
  { tool: 'dhatch', id: 'drafting.hatch', group, keys: 'H' },
  { tool: 'dmask', id: 'drafting.mask', group },
  { tool: 'dmove', id: 'drafting.move', group, more: true },
  { tool: 'dpiece', id: 'drafting.piece', group, more: true },
  { tool: 'dpsave', id: 'drafting.save-piece', group, more: true },
  { tool: 'guide', id: 'drafting.guide', group },
  { tool: 'symbol', id: 'note.symbol', group: 'notes' },
  { tool: 'text', id: 'note.text', group: 'notes', big: true, keys: 'T' },
  { tool: 'dim', id: 'note.dimension', group: 'dimensions', big: true, keys: 'Shift+D' },
  { tool: 'mark', id: 'note.tag', group: 'notes', big: true },
  { tool: 'tagAll', id: 'note.tag-all', group: 'notes' },
  { tool: 'chain', id: 'note.chain', group: 'dimensions', big: true },
  { tool: 'dimAngle', id: 'note.angle', group: 'dimensions' },
  { tool: 'spot', id: 'note.level', group: 'dimensions' },
];
