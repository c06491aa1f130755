/// Puts the start screen before an application in which nothing is open. New building and Sample house
/// are commands that other features bring; their buttons come and go with them.

import { dispose } from '../../../base/dispose';
import type { Commands } from '../../../shell/commands/commands';
import { say } from '../../../shell/dialogs/message';
import type { Host } from '../../../shell/files/host';
import type { HostFile } from '../../../shell/files/host-file';
import { t } from '../../../shell/texts/i18n';
import { CLOUD_TYPES } from '../../clouds/kinds';
import { mountStart, type StartScreen } from './start-ui';

export interface StartParts {
  root: HTMLElement;
  host: Host;
  commands: Commands;
  settings: () => void;
}

export function installStart({ root, host, commands, settings }: StartParts): StartScreen {
  const models = [{ description: t('home.models'), extensions: ['.ifc', '.ifczip', '.ifcxml', '.ifcx', '.dwg', '.dxf', ...CLOUD_TYPES] }];
  const hand = async (files: HostFile[]) => {
    if (files.length && !host.openHandlers.length) say(t('home.refused', { name: files[0].name }), 'bad');
    else await host.deliver(files);
    await start.refresh();
  };
  const byCommand = (id: string) => (commands.get(id) ? () => commands.execute(id) : undefined);
  const removeOpen = commands.add({
    id: 'file.open',
    label: 'home.open',
    icon: 'folder-open',
    keys: 'Ctrl+O',
    run: async () => hand(await host.openFile(models, true)),
  });
  const start = mountStart(root, () => ({
    open: () => commands.execute('file.open'),
    drop: async (data) => hand(await host.fromDrop(data)),
    newBuilding: byCommand('file.new'),
    sampleHouse: byCommand('file.sample'),
    recent: host.caps.recentReopen
      ? {
          list: () => host.recent.list(),
          open: async (entry) => hand([await host.recent.open(entry)]),
          forget: (entry) => host.recent.refused(entry),
        }
      : undefined,
    tools: byCommand('app.tools'),
    settings,
    help: byCommand('help'),
  }));
  const unlisten = commands.onChange(() => void start.refresh());
  return { ...start, dispose: dispose(start.dispose, unlisten, removeOpen) };
}
