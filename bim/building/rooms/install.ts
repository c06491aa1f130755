/// Rooms, the lines that divide them, areas and tags, with their tools.

import { dispose, type Dispose } from '../../../base/dispose';
import { officeTextHeight } from '../../core/office/store';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { addTool } from '../../plan/tools/tool-command-ui';
import { areaTool } from '../../spaces/area-tool-ui';
import { boundaryTool, separatorTool, type AreaSettings } from '../../spaces/boundary-tools-ui';
import { roomTool } from '../../spaces/room-tool-ui';
import type { Spaces } from '../../spaces/rooms-here-ui';
import { roomsPicture } from '../../spaces/rooms-picture-ui';
import { TAG_PAPER } from '../../spaces/tag-text';
import { likeTool, newTagSettings, tagGrips, tagTool } from '../../spaces/tag-tools-ui';

/// The height of a new tag's text on paper, by the office's standard where it says.
export const tagHeight = (app: HalvynContext): number => officeTextHeight(app.cur(), 'tag') ?? TAG_PAPER;

/**
 * Puts the pictures and grips of rooms into the plan, then adds the tools. The returned function
 * takes back what is listed in the `dispose` call. `kit` is handed on as a function, not called
 * here.
 */
export function installRooms(app: HalvynContext, kit: () => DrawKit, spaces: Spaces): Dispose {
  // The model's interface must already be set up, or this line throws. `extend` is called apart
  // from its object below, so it can't count on `this`.
  const extend = app.ST.modelUi!.extend;
  // One object goes to both the area tool and the boundary tool, so a scheme set on it by one
  // holds for the other. It starts as gross.
  const scheme: AreaSettings = { scheme: 'gross' };
  // A function and not a number: the office's standard is asked for when the height is needed, so
  // it follows the model that is current then.
  const height = () => tagHeight(app);
  // Shared by the room tag and area tag tools, as the scheme is by the area tools. Two separate
  // objects would let their settings drift apart.
  const tags = newTagSettings();
  const group = 'rooms';
  extend(roomsPicture(kit, spaces));
  extend(tagGrips(kit, spaces));
  // The ribbon entries at the end reuse the ids of three tools added before them, which gives
  // those tools a second place under the notes.
  return dispose(
    addTool(app, kit, roomTool(kit, spaces), { tool: 'room', id: 'room.name', label: 'room', icon: 'room', group, keys: 'R', big: true }),
    addTool(app, kit, separatorTool(kit), { tool: 'roomsep', id: 'room.separator', label: 'spaces.tool.roomsep', icon: 'separator-vertical', group }),
    addTool(app, kit, tagTool(kit, spaces, 'room', tags, height), { tool: 'roomtag', id: 'room.tag', label: 'spaces.tool.roomtag', icon: 'tag', group }),
    addTool(app, kit, areaTool(kit, spaces, scheme), { tool: 'area', id: 'room.area', label: 'spaces.area', icon: 'chart-area-line', group }),
    addTool(app, kit, boundaryTool(kit, spaces, scheme), { tool: 'areabound', id: 'room.area-boundary', label: 'spaces.areabound', icon: 'line-dashed', group, more: true }),
    addTool(app, kit, tagTool(kit, spaces, 'area', tags, height), { tool: 'areatag', id: 'room.area-tag', label: 'spaces.areatag', icon: 'square-letter-a', group, more: true }),
    addTool(app, kit, likeTool(kit, spaces), { tool: 'taglike', id: 'room.tag-like', label: 'spaces.taglike', icon: 'color-picker', group, more: true }),
    // tags are looked for among the notes too
    app.ribbon.add({ id: 'room.tag', group: 'notes', big: true }),
    app.ribbon.add({ id: 'room.area-tag', group: 'notes' }),
    app.ribbon.add({ id: 'room.tag-like', group: 'notes' }),
  );
}
