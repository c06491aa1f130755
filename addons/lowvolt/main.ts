/// The low-voltage calculation: a panel that takes the installation of the model, or one that is typed, and works out its
/// fault currents, disconnection times and cables.

import type { HalvynApi } from '../../shell/addons/api';
import { el } from './lib/elements';
import { mountPanel, type PanelOptions } from './lib/panel';
import { ownDataStore } from './owndata/store';

interface Context {
  api: HalvynApi;
  host: Pick<PanelOptions, 'id' | 'actions' | 'notes'>;
  panel: ReturnType<typeof mountPanel> | null;
}

declare global {
  /// For automation of the page, while the add-on is on.
  var wjLowvolt: Context | undefined;
}

export function activate(api: HalvynApi): void {
  const { t, storage } = api;
  const host: Context['host'] = {
    id: api.app.id,
    notes: (text, isError) => api.status(text, isError),
    actions: {
      select(ids) {
        // circuits that only stand here aren't in the model
        if (api.model.current()) api.model.select(api.model.read((w) => ids.filter((id) => w.productByGuid(id) !== null)));
      },
    },
  };
  const context: Context = { api, host, panel: null };
  const tab = api.ui.panelTab({
    id: 'lowvolt',
    title: t('lowvolt.name'),
    render(body) {
      const root = el('div', { 'data-lv-panel': true, className: 'stack' });
      body.append(root);
      context.panel = mountPanel(root, { ...host, t, storage, download, problems: problemsOf(api), ownData: { store: ownDataStore(api) } });
    },
  });
  globalThis.wjLowvolt = context;
  api.onDeactivate(() => {
    try {
      context.panel?.unmount();
    } catch {
      // the tab may be gone already
    }
    if (globalThis.wjLowvolt === context) delete globalThis.wjLowvolt;
  });
  api.commands.add('open', () => tab.show(), { label: t('lowvolt.name'), tip: t('lowvolt.tip'), icon: 'bolt' });
}

function problemsOf(api: HalvynApi): PanelOptions['problems'] {
  try {
    return api.problems.source({ id: 'lowvolt', label: api.t('lowvolt.name') });
  } catch {
    return null; // it works without
  }
}

function download(name: string, text: string, type: string): void {
  const address = URL.createObjectURL(new Blob([text], { type: `${type};charset=utf-8` }));
  el('a', { href: address, download: name }).click();
  setTimeout(() => URL.revokeObjectURL(address), 10_000);
}
