/// The editing tools round the plan editor.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { steps } from '../model/following';
import { installBuildings } from './buildings/add-building-ui';
import { installClipboard } from './clipboard/install';
import { syncCutters } from './cutters/cutter-sync';
import { installCutters } from './cutters/cutters-ui';
import { installExplode } from './explode/install';
import { groupStep } from './groups/group-sync';
import { installGroups } from './groups/groups-ui';
import { installLevels } from './levels/install';
import { installLines } from './lines/install';
import { installModify } from './modify/install';
import { installPlacing } from './modify/placing-ui';
import { markMade } from '../model/design-options';
import { installOptions } from './options/options-ui';
import { installSimilar } from './similar/install';
import { installWorkPlanes } from './workplane/install';
import './edit.css';

/**
 * Needs `modelUi` to be set beforehand and throws before anything is installed when it is not.
 */
export function install(app: HalvynContext): Dispose {
  const { modelUi } = app.ST;
  if (!modelUi) throw new Error('The editing tools need the plan editor.');
  // A function instead of a value: the tools ask for the kit when they work, so they get the one
  // that `modelUi` holds at that moment and not the one from the time of installing.
  const kit = () => modelUi.kit;
  // Has to come first, because the clipboard, the groups and the buildings below are handed its
  // `start`.
  const placing = installPlacing(app, kit);
  // `markMade` runs on the same writer before the groups are brought up to date; what the step
  // returns is the answer of `groupStep` alone.
  steps.groups = (w) => {
    markMade(w);
    return groupStep(w);
  };
  steps.cutters = syncCutters;
  return dispose(
    placing.dispose,
    installLines(app, kit),
    installModify(app, kit),
    installClipboard(app, kit, placing.start),
    installLevels(app, kit),
    installSimilar(app, kit),
    installGroups(app, kit, placing.start),
    installBuildings(app, kit, placing.start),
    installOptions(app, kit),
    installCutters(app, kit),
    installWorkPlanes(app, kit),
    installExplode(app, kit),
  );
}
