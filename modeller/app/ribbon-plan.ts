/// Where each command stands.

import { iconNames } from '../../shell/icons/icon';
import type { RibbonPlan } from '../../shell/workspace/ribbon-content';
import type { ToolboxGroup } from '../../shell/workspace/types';
import type { ModifierKind } from '../geometry/modifiers';

/**
 * Matched with `TOOLS` by position, so both lists must keep the same length and order: the
 * thirteenth name, 'bucket-droplet', is the icon of the thirteenth tool, 'paint'. A name put into
 * one list alone shifts the icons of the tools after it.
 */
const names = iconNames('pointer', 'line', 'rectangle', 'circle', 'hexagon', 'vector-bezier-arc', 'push-pull', 'arrows-move', 'rotate', 'resize', 'border-outer', 'eraser', 'bucket-droplet', 'ruler-measure', 'dimensions', 'section', 'rotate-3d', 'hand-stop', 'zoom-in', 'scribble', 'route', 'angle', 'text-caption', 'box-align-top', 'brush', 'package-import', 'vector-spline', 'axis-y', 'chart-grid-dots', 'bulb');
const TOOLS = ['select', 'line', 'rect', 'circle', 'polygon', 'arc', 'push', 'move', 'rotate', 'scale', 'offset', 'erase', 'paint', 'tape', 'dim', 'section', 'orbit', 'pan', 'zoom', 'freehand', 'follow', 'protractor', 'text', 'box', 'sculpt', 'place', 'curve', 'axes', 'cage', 'light'];

/**
 * Keyed by the bare tool name, such as 'rect', without the 'tool.' that the plan below puts before
 * it.
 */
export const TOOL_ICONS: Readonly<Record<string, string>> = Object.fromEntries(TOOLS.map((tool, i) => [tool, names[i]]));

/**
 * Taken by position as well, so the variables must stand in the order of the icon names.
 */
const [round, mirror, several, thick, bend, twist, taper] = iconNames('border-corner-rounded', 'flip-horizontal', 'layout-distribute-vertical', 'box-model', 'arrow-bear-right', 'tornado', 'cone');
/**
 * The order of the keys is also the order of the modifiers in the ribbon, because the shape group
 * below is made from them: 'mesh.round', 'mesh.mirror', 'mesh.row' and so on. The type asks for an
 * icon for every `ModifierKind`, so a new kind must be added here, and its command then joins the
 * group by itself.
 */
export const MODIFIER_ICONS: Readonly<Record<ModifierKind, string>> = { round, mirror, row: several, thick, bend, twist, taper };

/**
 * Tabs, their groups and the ids of the commands in them, in the order written. A star at the end
 * of an id is a mark of this plan and no part of the command's name; `toolbox` takes it off.
 * `first` marks the tab whose groups `toolbox` keeps whole, and `more` holds a group's further
 * commands and may be left out.
 */
export const ribbonPlan: RibbonPlan[] = [
  {
    id: 'model',
    label: 'wexlan.tab.model',
    first: true,
    groups: [
      { id: 'select', label: 'wexlan.group.select', tools: ['tool.select*', 'tool.paint', 'tool.erase', 'edit.delete'] },
      { id: 'draw', label: 'wexlan.group.draw', tools: ['tool.line*', 'tool.rect*', 'tool.circle', 'tool.polygon', 'tool.arc', 'tool.curve', 'tool.freehand'] },
      { id: 'change', label: 'wexlan.group.change', tools: ['tool.push*', 'tool.move*', 'tool.rotate', 'tool.scale', 'tool.offset', 'tool.follow'], more: ['tool.grab-move', 'tool.grab-rotate', 'tool.grab-scale', 'tool.snapping'] },
      { id: 'groups', label: 'wexlan.group.groups', tools: ['group.make*', 'group.component', 'tool.place', 'group.explode'], more: ['group.open', 'group.unique', 'group.close'] },
      { id: 'measure', label: 'wexlan.group.measure', tools: ['tool.tape*', 'tool.dim', 'tool.text', 'tool.protractor', 'model.report'], more: ['edit.clear-guides'] },
      { id: 'edit', label: 'wexlan.group.edit', tools: ['edit.hide', 'edit.unhide', 'edit.soften'], more: ['edit.isolate', 'edit.reverse', 'edit.copy', 'edit.cut', 'edit.paste', 'edit.all'] },
    ],
  },
  {
    id: 'mesh',
    label: 'wexlan.tab.mesh',
    groups: [
      { id: 'mesh', label: 'wexlan.group.mesh', tools: ['tool.sculpt*', 'tool.cage*', 'mesh.make', 'mesh.finer', 'mesh.back'] },
      { id: 'shape', label: 'wexlan.group.shape', tools: [...Object.keys(MODIFIER_ICONS).map((kind) => `mesh.${kind}`), 'mesh.settle'] },
    ],
  },
  {
    id: 'view',
    label: 'wexlan.tab.view',
    groups: [
      { id: 'camera', label: 'wexlan.group.camera', tools: ['view.fit*', 'tool.orbit', 'tool.pan', 'tool.zoom', 'view.parallel', 'view.panes', 'view.stereo'] },
      { id: 'standard', label: 'wexlan.group.standard', tools: ['view.top', 'view.front', 'view.right', 'view.back', 'view.left', 'view.iso'] },
      { id: 'cut', label: 'wexlan.panel.sections', tools: ['tool.section*', 'tool.box', 'view.section'] },
      { id: 'light', label: 'wexlan.group.light', tools: ['view.shadows', 'tool.light', 'view.beams'] },
      { id: 'look', label: 'wexlan.group.look', tools: ['view.axes', 'tool.axes', 'view.axes-back', 'view.unseen', 'view.scene', 'view.tag'] },
    ],
  },
  {
    id: 'file',
    label: 'wexlan.tab.file',
    groups: [
      { id: 'file', label: 'wexlan.group.file', tools: ['file.new*', 'file.open*', 'file.import', 'file.save', 'file.saveas', 'file.close'] },
      { id: 'export', label: 'wexlan.group.export', tools: ['export.ifc*', 'export.dwg', 'export.dxf', 'export.stl', 'export.obj', 'export.picture'] },
      { id: 'suite', label: 'wexlan.group.suite', tools: ['app.halvyn*'] },
    ],
  },
];

/// The first tab's groups, and one for each other tab: its first tool, and the others behind it.
export const toolbox = (): ToolboxGroup[] =>
  ribbonPlan.flatMap(({ id, label, first, groups }) => {
    // Works on copies, so the plan keeps its stars. 'tool.select*' becomes 'tool.select', and a
    // group without `more` gets an empty list, which the spread below relies on.
    const own = groups.map((group) => ({ ...group, tools: group.tools.map((tool) => tool.replace('*', '')), more: group.more ?? [] }));
    // The model tab passes its six groups on as they are; with one group for each of the three
    // other tabs the toolbox has nine.
    if (first) return own;
    // Each group's tools are followed by its own `more` before the next group begins. The very
    // first becomes the head, so reordering a tab's first group changes what stands in the
    // toolbox: for the mesh tab it is 'tool.sculpt', with 'tool.cage' and the rest behind it. A
    // tab needs at least one tool, or the head would be undefined.
    const [head, ...others] = own.flatMap(({ tools, more }) => [...tools, ...more]);
    // The prefix keeps a tab's id apart from group ids, since 'mesh' and 'file' are used for both
    // in the plan.
    return [{ id: `tab-${id}`, label, tools: [head], more: others }];
  });
