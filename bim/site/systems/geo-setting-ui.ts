/// The choice of that system among the settings. The catalogue is loaded only for systems beside the quick picks.

import type { Dispose } from '../../../base/dispose';
import { settingsSection } from '../../../shell/dialogs/settings-ui';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { keepGeoCrs, onGeoCrs, readGeoCrs } from './geo-setting';

const OTHER = 'other';

/// Shows the setting's system in the list, with an option of its own when it is none of the quick picks.
export async function syncGeoOption(select: HTMLSelectElement): Promise<void> {
  const value = readGeoCrs();
  for (const added of select.querySelectorAll('[data-added]')) added.remove();
  if (![...select.options].some((option) => option.value === value)) {
    const text = value.startsWith('my:') ? t('set.geo.mine', { name: '…' }) : `EPSG:${value}`;
    const option = h('option', { value, 'data-added': '' }, text);
    select.add(option, select.options.length - 1);
    select.value = value;
    try {
      const [{ loadCatalog }, { systemFor }] = await Promise.all([import('./crs'), import('./crs-pick')]);
      await loadCatalog();
      const system = systemFor(value);
      if (system) option.text = value.startsWith('my:') ? t('set.geo.mine', { name: system.name }) : t('set.geo.other', { name: system.name, code: value });
    } catch {
      // the number says it as well
    }
  }
  select.value = readGeoCrs();
}

export function addGeoSetting(): Dispose {
  const dialog = document.querySelector('dialog[data-app-settings]');
  const page = dialog?.querySelector('[data-settings-pane="app"]');
  if (!dialog || !page) return () => {};
  const quick = [['file', t('set.geo.file')], ['4326', t('set.geo.wgs')], [OTHER, t('set.geo.choose')]];
  const select = h('select', { class: 'select' }, quick.map(([value, text]) => h('option', { value }, text)));
  select.onchange = async () => {
    if (select.value !== OTHER) return keepGeoCrs(select.value);
    const [{ pickSystem }, { addMine }] = await Promise.all([import('./crs-pick-ui'), import('./crs-pick')]);
    const picked = await pickSystem();
    if (picked) keepGeoCrs(picked.crs.code ? String(picked.crs.code) : `my:${addMine(undefined, picked.crs).id}`);
    else void syncGeoOption(select);
  };
  const section = settingsSection(t('set.geo'), h('label', { class: 'field row' }, h('span', null, t('set.geo.shown')), select, h('small', null, t('set.geo.about'))));
  page.append(section);
  const reset = () => keepGeoCrs('file');
  const sync = () => void syncGeoOption(select);
  const off = onGeoCrs(sync);
  dialog.addEventListener('wj-settings-reset', reset);
  // its name is looked up when somebody is about to read it
  page.addEventListener('wj-settings-page', sync);
  select.value = readGeoCrs();
  if (!select.value) page.addEventListener('pointerenter', sync, { once: true });
  return () => {
    off();
    dialog.removeEventListener('wj-settings-reset', reset);
    page.removeEventListener('wj-settings-page', sync);
    section.remove();
  };
}
