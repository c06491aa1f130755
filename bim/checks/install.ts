/// Regulations are asked again after every new state of the model.

import type { HalvynContext } from '../core/state';
import { installClashes } from './clashes/install';
import { regsSource } from './regulations';

export function install(app: HalvynContext): void {
  const ui = app.ST.modelUi;
  ui?.extend({ tools: [], refresh: regsSource(app, () => ui.kit) });
  installClashes(app);
}
