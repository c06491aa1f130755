/// Regulations are asked again after every new state of the model.

import type { HalvynContext } from '../core/state';
import { installAudit } from './audit/install';
import { installClashes } from './clashes/install';
import { installDesign } from './design/install';
import { regsSource } from './regulations';

export function install(app: HalvynContext): void {
  const ui = app.ST.modelUi;
  ui?.extend({ tools: [], refresh: regsSource(app, () => ui.kit) });
  installClashes(app);
  installDesign(app);
  installAudit(app);
}
