/// The tools that draw walls, doors and windows, with their grips.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import type { ModelUi } from '../../plan/draw/kit';
import { addTool } from '../../plan/tools/tool-command-ui';
import { boxTool } from './box-tool';
import { entryOf } from './library-openings';
import { openingGrips } from './opening-grips';
import { openingSettings, openingTool } from './opening-tool';
import { pickedSizes } from './picked-sizes';
import { splitTool } from './split-tool';
import { wallGrips } from './wall-grips';
import { readWallChoices } from './wall-settings';
import { wallTool, type WallSettings } from './wall-tool';

/**
 * Registers the wall, door, window, split and stretch tools through addTool, and hands the picked
 * sizes and both sets of grips to the same ui. They receive the kit as a function, so whoever
 * calls it gets the ui.kit of that moment. One file picker serves the door and the window tool.
 * The returned Dispose is made from the results of the addTool calls.
 */
export function installDrawing(app: HalvynContext, ui: ModelUi): Dispose {
  const kit = () => ui.kit;
  // Gives null both when no file is chosen and when the file holds no item. Only the second case
  // shows a message, so cancelling stays silent.
  const pickItem = async () => {
    const [file] = await app.host.openFile([{ description: app.t('model.lib.files'), extensions: ['.json'] }]);
    const entry = file && entryOf(await file.text(), file.name);
    if (file && !entry) app.status(app.t('model.lib.notitem', { file: file.name }), true);
    return entry ?? null;
  };
  // One object is put into app.ST and passed to the wall tool, so change its fields in place; a
  // new object in app.ST would not reach the tool.
  const settings: WallSettings = { typeKey: '', reference: 'outside', side: 'left', top: 'level', height: 0, baseOffset: 0 };
  app.ST.wallSettings = settings;
  // Only an exact true counts as placed; whatever else the kit answers becomes false.
  ui.placeLibrary = (entry) => kit().ask('placeLibrary', entry) === true;
  ui.extend(pickedSizes(kit));
  const stop = dispose(
    addTool(app, kit, wallTool(kit, settings), { tool: 'wall', id: 'wall.draw', label: 'wall', icon: 'wall', group: 'walls', keys: 'W', big: true }),
    addTool(app, kit, openingTool(kit, 'door', openingSettings('door'), pickItem), { tool: 'door', id: 'door.place', label: 'door', icon: 'door', group: 'walls', keys: 'D' }),
    addTool(app, kit, openingTool(kit, 'window', openingSettings('window'), pickItem), { tool: 'window', id: 'window.place', label: 'window', icon: 'window', group: 'walls', keys: 'N' }),
    addTool(app, kit, splitTool(kit, { free: readWallChoices().split === 'free' }), { tool: 'wsplit', id: 'modify.split', label: 'walls.tool.split', icon: 'arrow-bar-both', group: 'modify', keys: 'S' }),
    addTool(app, kit, boxTool(kit), { tool: 'wbox', id: 'wall.stretch', keys: 'Shift+W', label: 'walls.tool.box', icon: 'resize', group: 'modify' }),
  );
  ui.extend(wallGrips(kit));
  ui.extend(openingGrips(kit));
  return stop;
}
