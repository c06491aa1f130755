/// Brings project folders to the start screen and the File tab: opened by a command or a drop, remembered where
/// the browser lets a page keep a folder.

import { busy } from '../../../shell/busy/busy';
import { say } from '../../../shell/dialogs/message';
import type { Host } from '../../../shell/files/host';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale, t } from '../../../shell/texts/i18n';
import { type Count, dropEntries, type FolderListing, fromDesktop, fromDropEntries, fromHandle, fromInput } from './listing';
import { wordsOf } from '../../core/words-of';
import { forgetFolder, recentFolders, rememberFolder, reopenFolder } from './recent-folders';

/// Called after a folder was opened.
const listeners = new Set<() => void>();

/// Lets the person choose a folder, and a model in it.
export async function openFolder(host: Host): Promise<void> {
  if (!host.desktop?.openFolderDialog && !host.win?.showDirectoryPicker) {
    const listing = fromInput(await folderInput());
    return listing ? show(host, listing.name, async () => listing) : undefined;
  }
  const folder = await host.pickFolder(false, 'halvyn-project');
  if (folder) await show(host, folder.name, (count) => (folder.handle ? fromHandle(folder.handle, count) : fromDesktop(folder.path!, host.desktop!, count)));
}

/// The browser's own way for those without a folder picker: the files come at once, and the folder can't be kept.
function folderInput(): Promise<File[]> {
  const input = h('input', { type: 'file', webkitdirectory: true, hidden: true });
  return new Promise((done) => {
    const end = () => {
      input.remove();
      done([...(input.files ?? [])]);
    };
    for (const event of ['change', 'cancel']) input.addEventListener(event, end, { once: true });
    document.body.append(input);
    input.click();
  });
}

async function show(host: Host, name: string, read: (count: Count) => Promise<FolderListing | null>): Promise<void> {
  try {
    const listing = await busy({ title: t('folder.reading', { name }), sound: false }, ({ progress }) => read((n) => progress(null, t('folder.files', { n, count: n.toLocaleString(formatLocale()) }))));
    if (!listing) return say(t(host.desktop ? 'folder.recent.gone' : 'folder.recent.denied', { name }), 'bad');
    await rememberFolder(listing);
    for (const listener of listeners) listener();
    const { showFolder } = await import('./folder-ui');
    const file = await showFolder(listing, host.desktop);
    if (file) await host.deliver([file]);
  } catch (error) {
    say(wordsOf(error), 'bad');
  }
}

/// Takes dropped folders, and lists the remembered ones on the start screen.
export function installFolders(host: Host, start: HTMLElement): void {
  // a dropped folder is no file, so it is taken before the files are
  addEventListener(
    'drop',
    (event) => {
      const { entries, handles } = dropEntries(event.dataTransfer);
      const folder = entries.find((entry) => entry.isDirectory);
      if (!folder) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      dispatchEvent(new DragEvent('dragleave'));
      void show(host, folder.name, async (count) => {
        const handle = (await Promise.all(handles)).find((each) => each?.kind === 'directory');
        return handle ? fromHandle(handle as FileSystemDirectoryHandle, count) : fromDropEntries(entries, count);
      });
    },
    { capture: true },
  );

  const section = h('section', { class: 'folders-recent', hidden: true });
  start.querySelector('.notices')?.parentElement?.append(section);
  const draw = async () => {
    const list = (await recentFolders()).filter(({ path }) => !path || host.desktop);
    section.hidden = !list.length;
    section.replaceChildren(
      h('h2', null, t('folder.recent')),
      h(
        'ul',
        null,
        list.map((entry, at) => {
          const forget = t('folder.recent.forget', { name: entry.name });
          return h(
            'li',
            null,
            h('button', { type: 'button', class: 'item', 'aria-label': t('folder.recent.reopen', { name: entry.name }), onclick: () => void show(host, entry.name, (count) => (entry.path && host.desktop ? fromDesktop(entry.path, host.desktop, count) : reopenFolder(entry, (handle) => fromHandle(handle, count)))) }, icon('folder'), h('span', null, entry.name, entry.path && h('small', null, entry.path))),
            h('button', { type: 'button', class: 'icon-button small', 'aria-label': forget, 'data-tip': forget, onclick: () => void forgetFolder(at).then(draw) }, icon('x', 'small')),
          );
        }),
      ),
    );
  };
  listeners.add(() => void draw());
  void draw();
}
