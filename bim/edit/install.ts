/// The editing tools round the plan editor.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';
import { installClipboard } from './clipboard/install';
import { installLevels } from './levels/install';
import { installModify } from './modify/install';
import './edit.css';

export function install(app: HalvynContext): Dispose {
  const { modelUi } = app.ST;
  if (!modelUi) throw new Error('The editing tools need the plan editor.');
  const kit = () => modelUi.kit;
  return dispose(installModify(app, kit), installClipboard(app, kit), installLevels(app, kit));
}
