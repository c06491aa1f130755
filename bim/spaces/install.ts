/// Rooms, the lines that divide them, areas and tags, with their tools.

import { dispose, type Dispose } from '../../base/dispose';
import { officeTextHeight } from '../core/office/store';
import type { HalvynContext } from '../core/state';
import { ownedElements } from '../plan/tools/owned-ui';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { areaTool } from './area-tool-ui';
import { boundaryTool, separatorTool, type AreaSettings } from './boundary-tools-ui';
import { roomTool } from './room-tool-ui';
import { roomProps } from './room-properties-ui';
import { spacesHere, type Spaces } from './rooms-here-ui';
import { roomKinds, roomsPicture } from './rooms-picture-ui';
import { TAG_PAPER } from './tag-text';
import { likeTool, newTagSettings, tagGrips, tagTool } from './tag-tools-ui';

/**
 * Gives a type to the member that install adds to the kit through extend; the name and the type
 * here must match what is passed there.
 */
declare module '../plan/draw/kit' {
  interface DrawKit {
    spacesHere: Spaces; // the rooms, areas and tags of the storey shown
  }
}

/**
 * Does nothing where the app has no model interface. Otherwise it extends the kit first and then
 * registers the section, tools and ribbon entries, whose undoing is gathered in the one Dispose
 * returned.
 */
export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  // Asked for anew at each use, so the tools work with the kit that ui holds at that moment.
  const kit = () => ui.kit;
  const { extend } = ui;
  // The picture, the grips, the tools and the properties all get this one reader.
  const spaces = spacesHere(kit);
  // The area tool and the boundary tool hold the same object, so a scheme set through it by one
  // applies to the other.
  const scheme: AreaSettings = { scheme: 'gross' };
  /// Of a new tag's text on paper, by the office's standard where it says.
  const height = () => officeTextHeight(app.cur(), 'tag') ?? TAG_PAPER;
  // Shared in the same way by the room tag and area tag tools.
  const tags = newTagSettings();
  const group = 'rooms';
  extend(roomsPicture(kit, spaces));
  extend(tagGrips(kit, spaces));
  extend({ ...ownedElements(kit, roomKinds), members: { spacesHere: spaces } });
  // The kit and the text height are fetched at each call of the section. The ribbon entries at the
  // end reuse the ids of tools added before them.
  return dispose(
    drawnSection(app, kit, 'rooms', (ids) => roomProps(app, kit(), spaces, ids, height())),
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
