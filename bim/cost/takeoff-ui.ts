/// Hands the take-off over to the suite's take-off application, as the page's root element names it. Where it names none,
/// the take-off is saved as a file.

import { sendHandoff } from '../../shell/files/handoff';
import type { HalvynContext } from '../core/state';
import { getDisplayUnits, isMetric } from '../core/units';
import { readMethodSetting } from '../model/measuring/setting';
import { ModelWriter } from '../write/writer';
import { readCostSettings } from './settings';
import { buildTakeoff } from './takeoff';

export async function handTakeoff(app: HalvynContext): Promise<void> {
  const { t, status, host } = app;
  const entry = app.cur();
  if (!entry) return;
  const w = new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid);
  const { rows, currency } = readCostSettings(w);
  const project = entry.name.replace(/\.ifc$/i, '');
  const takeoff = buildTakeoff(w, { project, metric: isMetric(getDisplayUnits()), made: new Date(), method: readMethodSetting(w).method?.name ?? '', currency, prices: rows });
  if (!takeoff.items.length) return status(t('takeoff.empty'), true);
  const name = `${project}.takeoff.json`;
  const text = JSON.stringify(takeoff, null, 1);
  const { takeoffUrl, takeoffApp } = document.documentElement.dataset;
  if (!takeoffUrl || !takeoffApp) {
    if (await host.download(text, name, 'application/json')) status(t('takeoff.saved', { name, n: takeoff.items.length }), false, true);
    return;
  }
  try {
    // the other page waits five seconds for the file, so it opens when everything is worked out
    await sendHandoff(takeoffUrl, new File([text], name, { type: 'application/json' }), 'halvyn', { project, items: takeoff.items.length });
    status(t('takeoff.done', { app: takeoffApp, n: takeoff.items.length }), false, true);
  } catch (error) {
    console.error(error);
    status(t((error as { code?: unknown }).code === 'blocked' ? 'handoff.blocked' : 'handoff.failed'), true);
  }
}
