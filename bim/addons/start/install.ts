/// Starts the add-ons of a Halvyn page, behind its first screen. Their tools go to assistants when those are let in.

import { openHelp } from '../../../shell/addons/help-ui';
import { AddonLoader, type BuiltInAddon } from '../../../shell/addons/loader';
import { mountAddonSettings } from '../../../shell/addons/settings-ui';
import { packageStore } from '../../../shell/addons/store';
import type { Host } from '../../../shell/files/host';
import { boot } from '../../../shell/texts/i18n';
import { makeHalvynApi } from '../halvyn-api';
import { ADDONS_CHANGED } from '../join';
import { panelSection, panelTab } from '../panels-ui';

export async function startAddons(host: Host, builtIn: BuiltInAddon[], assistants: Promise<unknown>): Promise<void> {
  const loader = new AddonLoader({
    app: 'halvyn',
    locale: boot().locale,
    builtIn,
    packages: packageStore('halvyn'),
    makeApi: (own, each) => makeHalvynApi(own, each, { panelTab, panelSection }),
    showHelp: openHelp,
    // the desktop host has no service worker
    ...(host.desktop && { env: () => null }),
  });
  globalThis.wjAddons = { loader };
  loader.on(() => dispatchEvent(new Event(ADDONS_CHANGED)));
  void assistants.then(() => {
    const add = host.control?.add;
    if (add) loader.toolHub.connect({ add });
  });
  mountAddonSettings(loader, host);
  await loader.start();
}
