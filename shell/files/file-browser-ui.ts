/// The open, save and folder dialogs of the desktop host. A page gets no system dialog that tells paths,
/// so this one shows the folders that the host lists. Everything can be done from the keyboard: arrows and
/// first letters choose, Enter opens, Backspace goes up, and a path can be typed.

import type { DirEntry, FileKind, OrvaneDesktop, Place } from '../../base/desktop';
import { ask, openDialog } from '../dialogs/dialog';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { catalog, t } from '../texts/i18n';
import './file-browser.css';
import {
  joinPath,
  parentOf,
  recentFolders,
  rememberFolder,
  shownEntries,
  sizeText,
  stepsTo,
  typedPath,
  withEnding,
  type SortKey,
} from './file-browser';

export interface BrowseOptions {
  kind: 'open' | 'save' | 'folder';
  title?: string;
  types?: FileKind[];
  several?: boolean;
  name?: string; // suggested, when saving
  beside?: string; // path of the file whose folder is shown first
}

/**
 * The names are taken by position, so an icon added to the call needs its variable at the same
 * place.
 */
const [home, desk, documents, downloads, store, drive] = iconNames('home', 'device-desktop', 'file-text', 'download', 'archive', 'server');
const PLACE_ICONS: Record<Place['kind'], string> = { home, desktop: desk, documents, downloads, store, drive };

const TYPING_PAUSE = 700; // ms after which a letter begins a new search

/// The chosen paths, or none when the person cancelled.
export async function browseFiles(desktop: OrvaneDesktop, options: BrowseOptions): Promise<string[]> {
  const { kind, types = [], several = false } = options;
  const locale = catalog().locale;
  const places = (await desktop.places?.()) ?? [];
  // Typed paths are resolved with this folder, and it is the last one tried at the start. Without
  // a home among the places the first place serves, and without places the root does.
  const homeFolder = places.find((each) => each.kind === 'home')?.path ?? places[0]?.path ?? '/';

  let folder = '';
  let listed: DirEntry[] | null = []; // null when the folder can't be read
  // Row n of the list on the page is `shown[n]`. draw() replaces both together, and mark(),
  // moveTo() and the mouse handlers rely on that.
  let shown: DirEntry[] = [];
  const chosen = new Set<string>(); // names
  let current = -1; // row that the keys are at
  // A plain or Ctrl choice moves it, a Shift choice leaves it. Repeated Shift steps therefore grow
  // or shrink the range from the same row.
  let anchor = 0; // where a range begins
  let sort: SortKey = 'name';
  let descending = false;
  let result: string[] = [];
  const history: string[] = [];
  let place = -1; // in the history

  // ---- parts

  const button = (symbol: SVGElement, label: string, keys: string, action: () => unknown) =>
    h(
      'button',
      { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, 'data-tip-keys': keys || null, onclick: () => void action() },
      symbol,
    );
  // `step` is a constant that is set further down, so it may only be named inside a function here.
  // goUp and makeFolder are declared functions and can be handed over directly.
  const back = button(icon('arrow-left'), t('files.back'), 'Alt+←', () => step(-1));
  const forward = button(icon('arrow-right'), t('files.forward'), 'Alt+→', () => step(1));
  const up = button(icon('arrow-up'), t('files.up'), 'Alt+↑', goUp);
  const path = h('nav', { class: 'path', 'aria-label': t('files.path') });
  const newFolder = desktop.makeDir && kind !== 'open' && button(icon('folder-plus'), t('files.newfolder'), '', makeFolder);
  const sidebar = h('nav', { class: 'places', 'aria-label': t('files.places') });
  const heads = (['name', 'modified', 'size'] as const).map((key) =>
    h('button', { type: 'button', class: key, onclick: () => sortBy(key) }, t(`files.${key}`)),
  );
  const list = h('div', { class: 'rows', role: 'listbox', tabIndex: 0, 'aria-label': t('files.list'), 'aria-multiselectable': several });
  const note = h('p', { class: 'empty', role: 'status' });
  const name = h('input', { class: 'input', type: 'text', value: options.name ?? '', spellcheck: false, autocomplete: 'off' });
  // whoever types the ending too, before the one that stands there, means it once
  name.addEventListener('input', () => {
    const at = name.selectionStart ?? 0;
    const [before, after] = [name.value.slice(0, at), name.value.slice(at)];
    // With the caret before ".dwg" in "plan.dwg", typing ".dwg" makes "plan.dwg.dwg". The part
    // before the caret then ends with the part after it, and only "plan.dwg" is kept.
    if (/^\.\w+$/.test(after) && before.toLowerCase().endsWith(after.toLowerCase())) name.value = before;
  });
  // An option's value is its index in `types`, and the empty value stands for all files, which
  // only the open dialog offers. extensions() reads the value back.
  const type = h(
    'select',
    { class: 'select', 'aria-label': t('files.type'), onchange: () => retype() },
    types.map(({ description, extensions }, index) =>
      h('option', { value: String(index) }, `${description || extensions[0].slice(1).toUpperCase()} (${extensions.join(', ')})`),
    ),
    kind === 'open' && h('option', { value: '' }, t('files.type.all')),
  );
  // The select is left out when saving with a single type, yet it still exists with that type
  // selected. extensions() thus finds the ending for the name.
  const foot = h(
    'div',
    { class: 'foot' },
    kind === 'save' && h('label', { class: 'name' }, h('span', null, t('files.name')), name),
    kind !== 'folder' && (kind === 'open' || types.length > 1) && type,
  );

  const dialog = openDialog({
    title: options.title || t(`files.${kind}.title`),
    size: 'wide',
    class: 'file-browser',
    content: [
      h('div', { class: 'way' }, back, forward, up, path, newFolder),
      h('div', { class: 'body' }, sidebar, h('div', { class: 'listing' }, h('div', { class: 'heads' }, heads), list, note)),
      foot.childElementCount > 0 && foot,
    ],
    buttons: [
      { id: 'cancel', label: t('shell.cancel') },
      { id: 'go', label: t(kind === 'save' ? 'files.save' : 'files.open') },
    ],
    accept: async (pressed) => pressed === 'cancel' || accept(),
  });
  // Looked up once the dialog stands, because mark() changes its label and state, and open()
  // clicks it for Enter and double click.
  const go = dialog.element.querySelector<HTMLButtonElement>('footer > .primary')!;

  // ---- folders

  const extensions = () => (type.value === '' ? [] : (types[Number(type.value)]?.extensions ?? []));

  // Sets the folder and draws the path before the host has answered, then fills the list.
  // `remember` is false when moving within the history, which must then stay as it is.
  async function visit(to: string, remember = true): Promise<void> {
    folder = to;
    if (remember) {
      // Folders ahead of the present one are dropped. In a history of A, B, C with the person back
      // at A, going to D leaves A, D and sets `place` to 1.
      history.splice(++place, Infinity, to);
    }
    drawPath();
    drawPlaces();
    // A folder that can't be read gives null instead of an error, and draw() then shows a note in
    // place of rows.
    const entries = await desktop.listDir!(to).catch(() => null);
    if (folder !== to) return; // the person has gone on meanwhile
    listed = entries;
    draw();
    list.scrollTop = 0;
  }

  const step = (by: number) => {
    // Either end of the history gives undefined, so the keys do nothing there even though they
    // don't look at the state of the buttons.
    if (history[place + by] === undefined) return;
    place += by;
    void visit(history[place], false);
  };

  async function goUp(): Promise<void> {
    // The name is taken before visit() changes `folder`, so that the row of the folder just left
    // can be made current in its parent.
    const from = stepsTo(folder).at(-1)!.name;
    const parent = parentOf(folder);
    if (!parent) return;
    await visit(parent);
    moveTo(shown.findIndex((entry) => entry.name === from));
  }

  async function makeFolder(): Promise<void> {
    const field = h('input', { class: 'input', type: 'text', value: t('files.newfolder'), 'aria-label': t('files.newfolder.name') });
    const fault = h('small');
    const frame = h('label', { class: 'field' }, h('span', null, t('files.newfolder.name')), field, fault);
    const { closed } = openDialog({
      title: t('files.newfolder'),
      size: 'small',
      content: frame,
      buttons: [
        { id: 'cancel', label: t('shell.cancel') },
        { id: 'go', label: t('shell.ok') },
      ],
      // A failure of the host is shown under the field and keeps the dialog open, so another name
      // can be tried.
      accept: async (pressed) => {
        if (pressed === 'cancel') return true;
        try {
          await desktop.makeDir!(joinPath(folder, field.value.trim()));
          return true;
        } catch (error) {
          frame.classList.add('bad');
          fault.textContent = error instanceof Error ? error.message : String(error);
          return false;
        }
      },
    });
    // The field keeps its text after the dialog has closed, so the new folder's path is built from
    // it once more.
    if ((await closed) === 'go') await visit(joinPath(folder, field.value.trim()));
  }

  // ---- choosing

  function moveTo(row: number, range = false, add = false): void {
    if (!shown.length) return;
    // Rows out of range are moved to the nearest end, so callers may pass -1 or Infinity. In a
    // list of 10 rows these become 0 and 9.
    current = Math.max(0, Math.min(row, shown.length - 1));
    const { name: rowName, dir } = shown[current];
    if (several && range) {
      chosen.clear();
      // The range may run upwards: with the anchor at 4 and the current row at 2 it covers rows 2
      // to 4. Folders within it are passed over.
      const [from, to] = anchor < current ? [anchor, current] : [current, anchor];
      for (const entry of shown.slice(from, to + 1)) if (!entry.dir) chosen.add(entry.name);
    } else if (several && add && !dir) {
      // `delete` is false when the name was not chosen, so one line both takes a file out and puts
      // it in.
      if (!chosen.delete(rowName)) chosen.add(rowName);
      anchor = current;
    } else {
      // A folder clicked with Ctrl also comes here and replaces the choice instead of joining it.
      chosen.clear();
      chosen.add(rowName);
      anchor = current;
    }
    // Choosing a file offers its name for saving, while a folder leaves the typed name alone.
    if (kind === 'save' && !dir) name.value = rowName;
    mark();
    list.children[current]?.scrollIntoView({ block: 'nearest' });
  }

  // Brings the rows and the main button in line with `chosen` and `current`. It must run after
  // each change of either, as moveTo() and draw() do.
  function mark(): void {
    [...list.children].forEach((row, index) => {
      row.setAttribute('aria-selected', String(chosen.has(shown[index].name)));
    });
    // The focus stays on the list itself, so the current row is announced by its id.
    const row = list.children[current];
    if (row) list.setAttribute('aria-activedescendant', row.id);
    else list.removeAttribute('aria-activedescendant');
    if (kind === 'folder') {
      // With no folder chosen, the button names the folder being shown, which is also what
      // accept() then takes.
      const target = chosen.size ? [...chosen][0] : stepsTo(folder).at(-1)!.name;
      go.textContent = t('files.choose', { name: target });
    }
    // Opening needs a choice, while the other kinds need a folder that could be read. The
    // attribute alone stops no click, so accept() tests for an empty choice again.
    const ready = kind === 'open' ? chosen.size > 0 : listed !== null;
    go.setAttribute('aria-disabled', String(!ready));
  }

  /// Takes what is chosen. False when the dialog goes on, in another folder or with a question.
  async function accept(): Promise<boolean> {
    if (kind === 'save') return acceptName();
    // Filtering the rows gives the paths in the order of the list, not in the order they were
    // chosen.
    const entries = shown.filter((entry) => chosen.has(entry.name));
    if (kind === 'folder') {
      if (!listed) return false;
      return finish([entries.length ? joinPath(folder, entries[0].name) : folder]);
    }
    if (!entries.length) return false;
    // Accepting a folder in the open dialog goes into it, and false keeps the dialog there.
    if (entries[0].dir) {
      await visit(joinPath(folder, entries[0].name));
      return false;
    }
    return finish(entries.map((entry) => joinPath(folder, entry.name)));
  }

  async function acceptName(): Promise<boolean> {
    if (!name.value.trim()) {
      name.focus();
      return false;
    }
    const wanted = typedPath(name.value, folder, homeFolder);
    // If the typed text can be listed, it is a folder: the dialog goes there and the suggested
    // name comes back into the field. This is tested before an ending is added, which would change
    // the path.
    if (await desktop.listDir!(wanted).catch(() => null)) {
      name.value = options.name ?? '';
      await visit(wanted);
      return false;
    }
    const file = withEnding(wanted, extensions());
    // A host without `exists` gives undefined here, and no question is asked.
    if (await desktop.exists?.(file)) {
      const answer = await ask(t('files.overwrite.title'), t('files.overwrite', { name: stepsTo(file).at(-1)!.name }), [
        { id: 'go', label: t('files.overwrite.go'), kind: 'danger' },
        { id: 'cancel', label: t('shell.cancel') }, // a second Enter must not replace the file
      ]);
      if (answer !== 'go') return false;
    }
    return finish([file]);
  }

  // Sets what browseFiles() returns once the dialog has closed. Cancelling never comes here, so
  // the result stays empty then.
  function finish(paths: string[]): true {
    result = paths;
    rememberFolder(kind === 'folder' ? paths[0] : (parentOf(paths[0]) ?? folder));
    return true;
  }

  function retype(): void {
    if (kind === 'save' && name.value) {
      // The old ending is looked for among all types, since the select already holds the new one.
      // "plan.dwg" is cut to "plan" before the new ending is added.
      const old = types.flatMap((each) => each.extensions).find((ending) => name.value.toLowerCase().endsWith(ending));
      name.value = withEnding(old ? name.value.slice(0, -old.length) : name.value, extensions());
    }
    draw();
  }

  function sortBy(key: SortKey): void {
    // The same column again turns the order round. A new column starts ascending for names, and
    // descending for dates and sizes, so the newest or largest come first.
    descending = sort === key ? !descending : key !== 'name';
    sort = key;
    draw();
  }

  // ---- drawing

  function draw(): void {
    // Rebuilds the rows from `listed` without asking the host again, which is why sorting and
    // changing the type are immediate. Both drop the choice, since the row numbers no longer hold.
    shown = shownEntries(listed ?? [], { extensions: extensions(), foldersOnly: kind === 'folder', sort, descending });
    chosen.clear();
    current = -1;
    const dates = new Intl.DateTimeFormat(locale, { dateStyle: 'medium' });
    list.replaceChildren(
      ...shown.map(({ name: rowName, dir, size, modified }, index) =>
        h(
          'div',
          { class: 'item', role: 'option', id: `file-row-${index}` },
          dir ? icon('folder') : icon('file'),
          h('span', null, rowName),
          h('em', { class: 'modified' }, modified ? dates.format(modified) : ''),
          h('em', { class: 'size' }, size === undefined ? '' : sizeText(size, locale)),
        ),
      ),
    );
    heads.forEach((head) => {
      const on = head.classList.contains(sort);
      head.replaceChildren(...[head.textContent!, on ? descending ? icon('chevron-down', 'small') : icon('chevron-up', 'small') : ''].filter(Boolean));
      head.setAttribute('aria-pressed', String(on));
    });
    note.textContent = shown.length ? '' : emptyText();
    note.hidden = shown.length > 0;
    mark();
  }

  function emptyText(): string {
    if (!listed) return t('files.unreadable');
    // A folder with nothing but names that begin with a dot counts as empty. Past this line there
    // are other entries, and only the filter has hidden them.
    if (!listed.some((entry) => !entry.name.startsWith('.'))) return t('files.empty');
    return kind === 'folder' ? t('files.empty.folder') : t('files.empty.type');
  }

  function drawPath(): void {
    const steps = stepsTo(folder);
    // No chevron follows a root called "/", which already looks like a separator. For the steps
    // "/", "srv" and "plans" only "plans" has one before it.
    path.replaceChildren(
      ...steps.flatMap((each, index) => [
        ...(index > 1 || (index === 1 && steps[0].name !== '/') ? [icon('chevron-right', 'small')] : []),
        h(
          'button',
          { type: 'button', 'aria-current': index === steps.length - 1 ? 'page' : null, onclick: () => void visit(each.path) },
          each.name,
        ),
      ]),
      h('button', { type: 'button', class: 'edit', 'aria-label': t('files.edit'), 'data-tip': t('files.edit'), 'data-tip-keys': 'Ctrl+L', onclick: () => editPath() }),
    );
    // A long path is scrolled to its end, so that the present folder is in sight.
    path.scrollLeft = path.scrollWidth;
    back.ariaDisabled = String(place <= 0);
    forward.ariaDisabled = String(place >= history.length - 1);
    up.ariaDisabled = String(steps.length < 2);
  }

  function editPath(text = folder): void {
    const field = h('input', { class: 'input', type: 'text', value: text, spellcheck: false, 'aria-label': t('files.path') });
    path.replaceChildren(field);
    field.focus();
    // The present path is selected so that typing replaces it. A "/" or "~" that opened the field
    // is not, or the next letter would overwrite it.
    if (text === folder) field.select();
    field.onblur = drawPath;
    field.onkeydown = async (event) => {
      if (event.key !== 'Enter' && event.key !== 'Escape') return;
      event.preventDefault(); // neither closes the dialog
      event.stopPropagation();
      // Both keys see to the path themselves, so a later blur must not draw it again.
      field.onblur = null;
      if (event.key === 'Escape') drawPath();
      else await goTo(typedPath(field.value, folder, homeFolder));
      list.focus();
    };
  }

  /// A typed path is a folder to show or a file to take.
  async function goTo(typed: string): Promise<void> {
    const isFolder = await desktop.listDir!(typed).catch(() => null);
    const parent = parentOf(typed);
    // What can't be listed is taken for a file, and its parent is shown instead. Without a parent
    // the path itself is visited.
    await visit(isFolder || !parent ? typed : parent);
    if (!isFolder) moveTo(shown.findIndex((entry) => joinPath(folder, entry.name) === typed));
  }

  function drawPlaces(): void {
    const row = (to: string, label: string, symbol: SVGElement) =>
      h(
        'button',
        { type: 'button', class: 'item', 'aria-current': to === folder ? 'true' : null, 'data-tip': to, onclick: () => void visit(to) },
        symbol,
        h('span', null, label),
      );
    // Folders that already stand among the places are not listed twice.
    const recent = recentFolders().filter((to) => !places.some((known) => known.path === to));
    sidebar.replaceChildren(
      ...places.map((known) =>
        row(known.path, known.kind === 'drive' && known.path !== '/' ? known.path : t(`files.place.${known.kind}`), icon(PLACE_ICONS[known.kind])),
      ),
      ...(recent.length ? [h('h3', null, t('files.recent'))] : []),
      ...recent.map((to) => row(to, stepsTo(to).at(-1)!.name, icon('folder'))),
    );
  }

  // ---- mouse and keys

  const rowOf = (event: Event) => [...list.children].indexOf((event.target as Element).closest('.item')!);
  list.onclick = (event) => {
    // A click beside the rows finds no item and gives -1, which leaves the choice as it was.
    const row = rowOf(event);
    if (row >= 0) moveTo(row, event.shiftKey, event.ctrlKey || event.metaKey);
  };
  list.ondblclick = (event) => {
    if (rowOf(event) >= 0) open();
  };
  // Works on the current row, which the first click of a double click has already set. With no
  // current row the button is still pressed when saving or choosing a folder, as neither needs a
  // row.
  const open = () => {
    const entry = shown[current];
    if (entry?.dir) void visit(joinPath(folder, entry.name));
    else if (entry || kind !== 'open') go.click();
  };

  let typed = '';
  let typedAt = 0;
  const search = (letter: string) => {
    const now = performance.now();
    typed = now - typedAt > TYPING_PAUSE ? letter : typed + letter;
    typedAt = now;
    const wanted = typed.toLocaleLowerCase();
    // A single letter starts below the current row, so pressing it again after the pause goes to
    // the next match. Further letters start at the row itself, which stays current while it still
    // fits.
    const from = typed.length === 1 ? current + 1 : Math.max(current, 0);
    // The search wraps round: from row 3 of 5 it looks at 3, 4, 0, 1, 2.
    const order = shown.map((_, index) => (from + index) % shown.length);
    const found = order.find((index) => shown[index].name.toLocaleLowerCase().startsWith(wanted));
    if (found !== undefined) moveTo(found);
  };

  list.onkeydown = (event) => {
    const { key } = event;
    // A page is the number of rows that fit, less one, so that one row stays in sight. A height of
    // 400 with rows of 32 gives 11, and an empty list divides by 1.
    const page = Math.max(1, Math.floor(list.clientHeight / ((list.firstElementChild as HTMLElement)?.offsetHeight || 1)) - 1);
    const to = { ArrowDown: current + 1, ArrowUp: current - 1, PageDown: current + page, PageUp: current - page, Home: 0, End: Infinity }[key];
    const plain = !event.ctrlKey && !event.metaKey && !event.altKey;
    // Arrows with Alt are left alone here, so that they reach the dialog's own handler below.
    if (to !== undefined && !event.altKey) moveTo(to, event.shiftKey);
    else if (key === 'Enter') open();
    else if (key === 'Backspace') void goUp();
    else if (key === 'a' && (event.ctrlKey || event.metaKey) && several) {
      // Selecting all is a range from the first row to the last, so folders are left out here too.
      anchor = 0;
      moveTo(Infinity, true);
    } else if (plain && (key === '/' || key === '~')) editPath(key);
    else if (plain && key.length === 1 && (key !== ' ' || typed)) search(key);
    else return;
    // Reached only for keys that were used. It keeps arrows from scrolling the list, and a "/"
    // from being typed a second time into the path field that has just taken the focus.
    event.preventDefault();
  };
  // Listens on the whole dialog, so these keys also work while the focus is in the name field or
  // on a button.
  dialog.element.addEventListener('keydown', (event) => {
    const jump = event.altKey && { ArrowLeft: () => step(-1), ArrowRight: () => step(1), ArrowUp: goUp }[event.key];
    if (jump) void jump();
    else if (event.key.toLowerCase() === 'l' && (event.ctrlKey || event.metaKey)) editPath();
    else return;
    event.preventDefault();
  });

  // ---- start

  const documentFolder = places.find((each) => each.kind === 'documents')?.path;
  // Tried in this order until one can be read: the folder of the given file, the latest one used,
  // the documents, the home folder.
  const candidates = [options.beside && parentOf(options.beside), recentFolders()[0], documentFolder, homeFolder].filter((to) => !!to);
  for (const to of candidates as string[]) {
    await visit(to);
    if (listed) break;
    // A folder that failed is taken out of the history, or Back would lead to it.
    history.length = 0;
    place = -1;
  }
  if (kind === 'save') {
    name.focus();
    const dot = name.value.lastIndexOf('.');
    // Selects the name without its ending: in "plan.dwg" the first four characters. With no dot,
    // or only one at the very start, the whole text is selected.
    name.setSelectionRange(0, dot > 0 ? dot : name.value.length);
  } else {
    list.focus();
  }
  await dialog.closed;
  return result;
}
