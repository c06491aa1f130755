/// What draws needs a building with levels. Picked while there is none, it begins one first: a new model, or a
/// building in the open one.

import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from './state';

export const noModel = ({ cur }: Pick<HalvynContext, 'cur'>): boolean => !cur();

/// Whether nothing could be drawn on: no model is open, or one without levels.
export const noLevels = ({ cur }: Pick<HalvynContext, 'cur'>): boolean => !cur()?.model.storeys.length;

/// Opens the New building dialog. Gives an empty text once there are levels to draw on, else why there are none.
export async function startBuilding(app: Pick<HalvynContext, 'cur' | 'commands'>): Promise<string> {
  if (!app.commands.get('file.new')) return t('input.why.model');
  await app.commands.execute('file.new');
  return noModel(app) ? t('input.why.nostart') : noLevels(app) ? t('ws.why.nolevels') : '';
}
