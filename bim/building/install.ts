/// What a building is made of beside its walls: levels, rooms, floors, roofs, grids and the structure. The tools
/// plug themselves into the plan editor, which is installed before.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';
import { installLevels } from './levels-ui';
import './building.css';

export function install(app: HalvynContext): Dispose {
  const { modelUi } = app.ST;
  if (!modelUi) throw new Error('The building tools need the plan editor.');
  const kit = () => modelUi.kit;
  return dispose(installLevels(app, kit));
}
