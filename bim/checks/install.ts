/// Regulations are asked again after every new state of the model.

import type { HalvynContext } from '../core/state';
import { regsSource } from './regulations';

export function install(app: HalvynContext): void {
  const ui = app.ST.modelUi;
  ui?.extend({ tools: [], refresh: regsSource(app, () => ui.kit) });
}
