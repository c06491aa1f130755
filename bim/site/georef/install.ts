/// The commands that give a model its place on the map. Their dialogs, and the projections with them, are loaded when
/// they are first opened.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';

export function installPosition(app: HalvynContext): Dispose {
  const { commands, ribbon, ST } = app;
  const why = () => (app.cur() ? '' : app.t('app.why.nomodel'));
  const load = async () => {
    const [{ mountCrsModel }, { pointTool }] = await Promise.all([import('./crs-model-ui'), import('./point-tool-ui')]);
    const modelUi = ST.modelUi!;
    const tool = pointTool(() => modelUi.kit);
    modelUi.extend(tool);
    return mountCrsModel(app, tool.start);
  };
  let dialogs: ReturnType<typeof load> | null = null;
  const ready = () =>
    (dialogs ??= load().catch((error: unknown) => {
      dialogs = null; // the next time may go better
      throw error;
    }));
  return dispose(
    commands.add({ id: 'site.position', label: 'georef.title', tip: 'georef.tip', icon: 'map-pin', why, run: async () => (await ready()).openModelCrs() }),
    ribbon.add({ id: 'site.position', group: 'site', big: true }),
    commands.add({ id: 'site.origin', label: 'georef.origin', tip: 'georef.origin.tip', icon: 'map-pin-plus', why, run: async () => (await ready()).openMapOrigin() }),
    ribbon.add({ id: 'site.origin', group: 'site', more: true }),
  );
}
