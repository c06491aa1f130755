/// Puts the start screen before an application in which nothing is open. New building and Sample house
/// are commands that other features bring; their buttons come and go with them.

import { fileKinds } from '../../../shell/addons/file-kinds';
import { dispose } from '../../../base/dispose';
import type { Commands } from '../../../shell/commands/commands';
import { say } from '../../../shell/dialogs/message';
import type { Host } from '../../../shell/files/host';
import type { HostFile } from '../../../shell/files/host-file';
import { iconNames } from '../../../shell/icons/icon';
import { t } from '../../../shell/texts/i18n';
import { CLOUD_TYPES } from '../../clouds/kinds';
import { mountStart, type StartScreen } from '../../../shell/start/start-ui';
import { soon } from '../../../shell/workspace/soon';
import './lesson.css';

// pictures of the sample house, one for each colour space
const pictures = import.meta.glob<string>('./sample-house-*.{webp,png}', { eager: true, query: '?url', import: 'default' });

const [building, newBuilding, home, cube] = iconNames('building', 'new-building', 'home', 'cube');

/// While the person chooses a file, what will read it gets going.
async function practise(): Promise<void> {
  try {
    const [{ prepareIfc }, sample] = await Promise.all([import('../../ifc/worker/open-async'), fetch(new URL('../sample/sample-house.ifc', import.meta.url))]);
    if (sample.ok) prepareIfc(new Uint8Array(await sample.arrayBuffer()));
  } catch {
    // it starts with the file then
  }
}

export interface StartParts {
  root: HTMLElement;
  host: Host;
  commands: Commands;
  settings: () => void;
  choosing?: () => Promise<unknown>; // the person looks for a file: what opens it can be loaded
}

export function installStart({ root, host, commands, settings, choosing }: StartParts): StartScreen {
  const models = () => [{ description: t('home.models'), extensions: ['.ifc', '.ifczip', '.zip', '.ifcxml', '.ifcx', '.dwg', '.dxf', '.json', ...CLOUD_TYPES, ...fileKinds.importers().flatMap(({ extensions }) => extensions.map((ending) => `.${ending}`))] }];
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
    run: async () => {
      void choosing?.().then(practise, () => {});
      await hand(await host.openFile(models(), true));
    },
  });
  const look = {
    name: 'Halvyn',
    mark: building,
    title: t('home.title'),
    how: t('home.how'),
    create: { icon: newBuilding, label: t('home.new') },
    sample: { icon: home, label: t('home.sample'), about: t('home.sample.about'), pictures },
  };
  const start = mountStart(root, look, () => ({
    open: () => commands.execute('file.open'),
    drop: async (data) => hand(await host.fromDrop(data)),
    create: byCommand('file.new'),
    sample: byCommand('file.sample'),
    recent: host.caps.recentReopen
      ? {
          list: () => host.recent.list(),
          open: async (entry) => hand([await host.recent.open(entry)]),
          forget: (entry) => host.recent.refused(entry),
        }
      : undefined,
    tools: byCommand('app.tools'),
    other: { name: 'Wexlan', icon: cube, run: () => globalThis.open('./wexlan.html', '_blank') },
    settings,
    help: byCommand('help'),
  }));
  // hundreds of commands come at once, mostly while a file opens; who shows the screen again has it refreshed
  const unlisten = commands.onChange(soon(() => start.element.classList.contains('away') || void start.refresh()));
  return { ...start, dispose: dispose(start.dispose, unlisten, removeOpen) };
}
