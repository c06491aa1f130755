/// Scripts in Python and Lua that draw and change the model. Scripts that the person kept are commands of their own.

import type { HalvynApi, Undo } from '../../shell/addons/api';
import { scriptStore, type StoredScript } from './folders';
import type { ScriptsPanel } from './panel-ui';
import { keepList } from './runtimes';

export function activate(api: HalvynApi): void {
  const { t, storage } = api;
  const store = scriptStore({ get: () => storage.get('scripts'), set: (list) => storage.set('scripts', list) });
  let panel: Promise<ScriptsPanel> | null = null;
  const show = async (): Promise<ScriptsPanel> => {
    const shown = await (panel ??= import('./panel-ui').then(({ makePanel }) => makePanel(api, store, offer)));
    shown.show();
    return shown;
  };
  api.commands.add('open', show, { label: t('open'), tip: t('tip'), icon: 'file-code' });

  const offered: Undo[] = [];
  const offer = () => {
    for (const undo of offered.splice(0)) undo();
    const start = (script: StoredScript) => async () => (await show()).runStored(script);
    for (const script of store.list()) offered.push(api.commands.add(`run-${script.id}`, start(script), { label: script.name, tip: t('scripts.run', { name: script.name }), icon: 'player-play' }));
  };
  offer();

  // "Save for offline" keeps the interpreter, too
  let off = false;
  api.onDeactivate(() => (off = true));
  void import('./python-files').then(({ pythonFiles }) => !off && api.onDeactivate(keepList(pythonFiles())));
}
