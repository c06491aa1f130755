/// What the IFC engine brings to the application by itself: work on files that are not open, and what a model
/// says of infrastructure.

import { dispose, type Dispose } from '../../base/dispose';
import { lenMark } from '../../shell/units/display';
import { displayUnit } from '../core/lengths';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../core/state';
import { alongAlignment } from '../ifc/infra/read43';

export function install(app: HalvynContext): Dispose {
  const { commands, ribbon, host, t } = app;
  let panel: Promise<{ open(): void }> | undefined;
  const fixUps = async () => {
    panel ??= import('../ifc/forms/fixups/fixups-ui').then(({ createFixups }) => createFixups(host));
    try {
      (await panel).open();
    } catch (error) {
      panel = undefined; // what did not load is asked for again the next time
      throw error;
    }
  };
  return dispose(
    commands.add({ id: 'file.fixups', label: 'ifcfix.title', tip: 'ifcfix.tip', icon: 'file-settings', run: fixUps }),
    ribbon.add({ id: 'file.fixups', group: 'import' }),
    commands.add({
      id: 'model.infra',
      label: 'infra.open',
      tip: 'infra.open.tip',
      icon: 'road',
      why: () => (app.cur() ? '' : t('app.why.nomodel')),
      run: async () => (await import('./infra-ui')).openInfrastructure(app),
    }),
    ribbon.add({ id: 'model.infra', group: 'quantities' }),
    app.properties.section({ id: 'alignment', order: 25, content: (picked) => stationOf(app, picked) }),
  );
}

/// Where the selected element stands along an alignment, if it does.
function stationOf({ t }: HalvynContext, { entry, ids }: Picked): SectionContent | null {
  const at = ids.length === 1 ? alongAlignment(entry.ifc.api.file(entry.ifc.mid), ids[0]) : undefined;
  if (!at) return null;
  const length = (key: string, metres: number): PropertyRow => ({ label: t(key), value: lenMark(Math.abs(metres) * 1000, displayUnit()) });
  const rows = [length('infra.along.distance', at.distance)];
  if (at.alignment) rows.unshift({ label: t('infra.alignment'), value: at.alignment });
  if (at.lateral) rows.push(length(at.lateral > 0 ? 'infra.along.left' : 'infra.along.right', at.lateral));
  if (at.vertical) rows.push(length(at.vertical > 0 ? 'infra.along.up' : 'infra.along.down', at.vertical));
  return { id: 'alignment', title: t('infra.along'), rows };
}
