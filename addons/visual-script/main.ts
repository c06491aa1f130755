/// Nodes that are wired together and draw in the model, for who would rather not write scripts.

import type { HalvynApi, PanelHandle } from '../../shell/addons/api';

export function activate(api: HalvynApi): void {
  const { t } = api;
  let editor: Promise<PanelHandle> | null = null;
  const show = async () => (await (editor ??= import('./editor-ui').then(({ makeEditor }) => makeEditor(api)))).show();
  api.commands.add('open', show, { label: t('title'), tip: t('tip'), icon: 'schema' });
}
