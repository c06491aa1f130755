/// Stairs, ramps and railings.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { railingPicture, railingSection, railingsHere, railingTool } from './railings/railing-tool-ui';
import { rampPicture, rampSection, rampsHere, rampTool } from './ramps/ramp-tool-ui';
import { stairPicture, stairsSeen } from './stair-picture-ui';
import { stairSection } from './stair-section-ui';
import { stairSketchTool } from './stair-sketch-ui';
import { stairTool } from './stair-tool-ui';

/**
 * Returns nothing when the app has no model UI, so a caller must allow for a missing Dispose.
 */
export function install(app: HalvynContext): Dispose | void {
  const ui = app.ST.modelUi;
  if (!ui) return;
  // A function and not a value, so that tools built once still read the kit of the moment they
  // run.
  const kit = () => ui.kit;
  // Each of these readers feeds both a picture and the properties section, so plan and properties
  // show the same elements.
  const ramps = rampsHere(kit);
  const railings = railingsHere(kit);
  const stairs = stairsSeen(kit);
  ui.extend(rampPicture(kit, ramps));
  ui.extend(stairPicture(app, kit, stairs));
  ui.extend(railingPicture(kit, railings));
  // The leading byte order mark lets spreadsheets recognise UTF-8. With `House.ifc` open, the name
  // `Stairs` gives `House stairs.csv`. A model must be open here.
  const save = (text: string, name: string) => void app.guard(() => app.host.download(`\ufeff${text}`, `${app.cur()!.name.replace(/\.ifc$/i, '')} ${name.toLowerCase()}.csv`, 'text/csv;charset=utf-8'));
  // The section asks stairs, then ramps, then railings, and goes on at null. railingSection gives
  // null unless all picked ids are railings.
  return dispose(
    addTool(app, kit, stairTool(kit), { tool: 'stair', id: 'stair.draw', label: 'res.stair', icon: 'stair', group: 'building' }),
    addTool(app, kit, stairSketchTool(kit), { tool: 'stairsketch', id: 'stair.sketch', label: 'stair.sketch', tip: 'stair.sketch.tip', icon: 'scribble', group: 'building', more: true }),
    addTool(app, kit, rampTool(kit), { tool: 'ramp', id: 'ramp.draw', label: 'model.ramp', icon: 'ramp', group: 'building' }),
    addTool(app, kit, railingTool(kit), { tool: 'railing', id: 'railing.draw', label: 'res.rail', icon: 'railing', group: 'building' }),
    drawnSection(app, kit, 'stairs', (ids) => stairSection(kit(), stairs().map(({ stair }) => stair), ids, save) ?? rampSection(kit(), ramps(), ids) ?? railingSection(kit(), railings(), ids)),
  );
}
