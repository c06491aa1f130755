/// The start screen: open, begin, go on. It knows no file format and no storage; the application that mounts it
/// hands in its own words and what its buttons do, and a button without an action isn't shown.

import { dispose, type Dispose } from '../../base/dispose';
import { sizeText } from '../files/file-browser';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { formatLocale, t } from '../texts/i18n';
import { dayText, folderText, type RecentFile } from './start';
import './start.css';

/// What an application shows of itself.
export interface StartLook {
  name: string;
  mark: string; // icon
  title: string;
  how: string;
  create: { icon: string; label: string };
  sample?: { icon: string; label: string; about: string; pictures: Record<string, string> }; // file name to address, one for each colour space
}

export interface StartActions<F extends RecentFile> {
  open(): unknown;
  /// Files dropped on the page. The data is gone after the event, so it is read at once.
  drop(data: DataTransfer): unknown;
  create?: () => unknown;
  sample?: () => unknown;
  /**
   * Rows appear in the order that list gives. Without this member the section stays empty, its
   * heading included.
   */
  recent?: { list(): Promise<F[]>; open(file: F): unknown; forget(file: F): unknown };
  tools?: () => unknown; // to the workspace with nothing open
  other?: { name: string; icon: string; run(): unknown }; // another application of the suite
  settings?: () => unknown;
  help?: () => unknown;
}

export interface StartScreen {
  element: HTMLElement;
  /// A place under the buttons for what needs the person first, such as copies to recover.
  notices: HTMLElement;
  /// Asks for the actions and the recent files again.
  refresh(): Promise<void>;
  dispose: Dispose;
}

/**
 * Builds the fixed frame once and leaves buttons, tools, sample and recent files to refresh.
 * Actions are passed as a function, which is called at each refresh and again at each drop, so the
 * application may offer different ones over time.
 */
export function mountStart<F extends RecentFile>(place: HTMLElement, look: StartLook, actions: () => StartActions<F>): StartScreen {
  const tools = h('div', { class: 'line' });
  const buttons = h('div', { class: 'actions' });
  const notices = h('div', { class: 'notices' });
  const recent = h('div');
  const picture = h('figure', { hidden: true });
  const lead = h('div', null, h('h1', null, look.title), h('p', { class: 'how' }, look.how), buttons, notices, recent);
  const bar = h('header', { class: 'bar' }, h('span', { class: 'mark' }, icon(look.mark)), h('span', { class: 'name' }, look.name), tools);
  const element = h('div', { class: 'start' }, bar, h('main', null, lead, picture));
  // Both the shell's flag and an Android user agent are needed for this class.
  if (window.__wjShellFlags?.mobile === true && /Android/.test(navigator.userAgent)) element.classList.add('spl-flat');

  const refresh = async () => {
    // The action tools is renamed to empty here, because tools already names the element in the
    // bar that is filled below.
    const { open, create, sample, tools: empty, other, settings, help, recent: files } = actions();
    // The helpers return an array with one button, or an empty one when there is no action; flat
    // then drops the empty ones, so no gap is left.
    buttons.replaceChildren(
      ...[
        button('folder-open', t('home.open'), open, 'primary'),
        button(look.create.icon, look.create.label, create),
        look.sample ? button(look.sample.icon, look.sample.label, sample) : [],
      ].flat(),
    );
    tools.replaceChildren(...[words('tools', t('home.tools'), t('home.tools.tip'), empty), other ? words(other.icon, other.name, t('home.other', { name: other.name }), other.run) : [], tool('settings', t('home.settings'), settings), tool('help-circle', t('home.help'), help)].flat());
    showSample(picture, look.sample, sample);
    // Everything above is already in place before this wait, so a slow list doesn't hold up the
    // buttons. The rows of the last refresh stay until the new ones are ready.
    const list = files && (await files.list());
    recent.replaceChildren(...(files && list ? [h('h2', null, t('home.recent')), recentList(list, files, refresh)] : []));
  };
  place.append(element);
  const undrop = takeDrops(element, (data) => actions().drop(data));
  // Not awaited: the caller gets the screen at once, and the recent files follow.
  void refresh();
  // The drop listeners sit on the window, so removing the element alone would leave them running.
  return { element, notices, refresh, dispose: dispose(() => element.remove(), undrop) };
}

iconNames('folder-open', 'tools', 'settings', 'help-circle');

const button = (symbol: string, label: string, run?: () => unknown, kind = '') =>
  run ? [h('button', { type: 'button', class: `button large ${kind}`, onclick: () => void run() }, icon(symbol), label)] : [];

/**
 * The label is visible here, so the tip can say something more; in tool below the icon stands
 * alone and its label serves as both tip and accessible name.
 */
const words = (symbol: string, label: string, tip: string, run?: () => unknown) =>
  run ? [h('button', { type: 'button', class: 'button quiet', 'data-tip': tip, onclick: () => void run() }, icon(symbol, 'small'), label)] : [];

const tool = (symbol: string, label: string, run?: () => unknown) =>
  run
    ? [h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: () => void run() }, icon(symbol))]
    : [];

function recentList<F extends RecentFile>(list: F[], files: NonNullable<StartActions<F>['recent']>, refresh: () => unknown): HTMLElement {
  if (!list.length) return h('p', { class: 'muted' }, t('home.recent.none'));
  const locale = formatLocale();
  // Taken once, so that all rows are measured against the same moment.
  const now = Date.now();
  const forget = async (file: F) => {
    // The entry must be gone before refresh asks for the list again, or its row would come back.
    await files.forget(file);
    await refresh();
  };
  // The two buttons of a row are siblings, so a click on forget doesn't also open the file. A size
  // of null leaves its place empty, while the time must be valid, since toISOString throws on an
  // invalid date.
  return h(
    'ul',
    { class: 'recent' },
    list.map((file) => {
      const label = t('home.recent.forget', { name: file.name });
      return h(
        'li',
        null,
        h(
          'button',
          { type: 'button', class: 'file', onclick: () => void files.open(file) },
          icon(symbolOf(file.name)),
          h('span', null, h('b', null, file.name), h('span', null, folderText(file.path))),
          h('span', null, file.size === null ? '' : sizeText(file.size, locale)),
          h('time', { dateTime: new Date(file.at).toISOString() }, dayText(file.at, now, locale)),
        ),
        h('button', { type: 'button', class: 'icon-button small forget', 'aria-label': label, 'data-tip': label, onclick: () => void forget(file) }, icon('x', 'small')),
      );
    }),
  );
}

iconNames('building', 'file-vector', 'file', 'cube');

/**
 * Judges by the ending alone, in either case: "A.IFCZIP" gets the building, and an ending not
 * listed here gets the plain file.
 */
function symbolOf(name: string): string {
  if (/\.(ifc|ifczip|ifcxml|ifcx)$/i.test(name)) return 'building';
  if (/\.wexlan$/i.test(name)) return 'cube';
  return /\.(dwg|dxf)$/i.test(name) ? 'file-vector' : 'file';
}

function showSample(figure: HTMLElement, sample: StartLook['sample'], open?: () => unknown): void {
  const files = Object.entries(sample?.pictures ?? {});
  // Finds the picture whose file name carries the space, as "house-paper.png" does for paper, and
  // otherwise takes the first one.
  const pictureOf = (space: string) => (files.find(([name]) => name.includes(`-${space}.`)) ?? files[0])?.[1];
  // Shown only with both an action and at least one picture. When hidden, the figure keeps its
  // former content, which the next showing replaces.
  figure.hidden = !open || !files.length;
  if (!sample || figure.hidden) return;
  figure.replaceChildren(
    h(
      'button',
      { type: 'button', 'aria-label': sample.label, onclick: () => void open?.() },
      ['paper', 'model'].map((space) => h('img', { class: space, loading: 'lazy', src: pictureOf(space), alt: '' })),
    ),
    h('figcaption', null, sample.about),
  );
}

/// Takes files dropped anywhere on the page. Other dragged things, such as text, go their own way.
function takeDrops(element: HTMLElement, take: (data: DataTransfer) => unknown): Dispose {
  // One signal serves the three listeners, so a single abort takes them all off.
  const stop = new AbortController();
  const { signal } = stop;
  const sign = h('div', { class: 'drop', hidden: true }, icon('file-download', 'large'), t('home.drop'));
  element.append(sign);
  // While something is still being dragged the files can't be read, but their presence shows in
  // the types.
  const withFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') ?? false;
  const over = (event: DragEvent) => {
    if (!withFiles(event)) return;
    // A page refuses drops by default; without this the drop event would not come.
    event.preventDefault();
    sign.hidden = false;
  };
  const leave = (event: DragEvent) => {
    // This event also fires between elements of the page, with the element entered as
    // relatedTarget. Only null means that the pointer left the window, so the sign doesn't
    // flicker.
    if (event.relatedTarget === null) sign.hidden = true;
  };
  const drop = (event: DragEvent) => {
    if (!withFiles(event) || !event.dataTransfer) return;
    // Keeps the browser from opening the file itself in place of the page.
    event.preventDefault();
    sign.hidden = true;
    void take(event.dataTransfer);
  };
  addEventListener('dragover', over, { signal });
  addEventListener('dragleave', leave, { signal });
  addEventListener('drop', drop, { signal });
  return () => stop.abort();
}
