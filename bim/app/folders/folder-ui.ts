/// A project folder: its models with their backups, and what else lies in it. Choosing a model opens it.

import { openDialog } from '../../../shell/dialogs/dialog';
import { sizeText } from '../../../shell/files/file-browser';
import type { HostFile } from '../../../shell/files/host-file';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale, t } from '../../../shell/texts/i18n';
import type { OrvaneDesktop } from '../../../base/desktop';
import { groupModels, type ModelGroup } from './groups';
import { type FileStatus, type LinkState, scanModel } from './scan';
import type { FolderFile, FolderListing } from './listing';
import './folders.css';

const [model, drawing] = iconNames('building', 'file-vector');
/**
 * Tested against the ext of a group, which groupModels gives in lower case and without its dot, so
 * no i flag is needed. Endings it groups that neither pattern knows, such as rvt or pln, are
 * listed with a disabled row.
 */
const IFC = /^(ifc|ifczip|ifcxml|ifcx)$/;
const DRAWING = /^(dwg|dxf)$/;

/// Shows a folder, and gives the file that was chosen in it, or nothing.
export async function showFolder({ name, files }: FolderListing, desktop?: OrvaneDesktop): Promise<HostFile | null> {
  const locale = formatLocale();
  const groups = groupModels(files);
  const sizes = files.map(({ file }) => file.size);
  // One file of unknown size makes the total null and drops it from the facts, since a sum of the
  // others would be too low.
  const total = sizes.every((size) => size !== null) ? sizes.reduce((sum, size) => sum + size!, 0) : null;
  // Counts groups, not files: a model with three backups is one, and so is a group of backups
  // whose model is gone.
  const [ifc, drawings] = [IFC, DRAWING].map((kind) => groups.filter(({ ext }) => kind.test(ext)).length);
  const facts = [
    t('folder.files', { n: files.length, count: files.length.toLocaleString(locale) }),
    total === null ? '' : sizeText(total, locale),
    t('folder.models', { n: ifc, count: ifc.toLocaleString(locale) }),
    drawings ? t('folder.drawings', { n: drawings, count: drawings.toLocaleString(locale) }) : '',
  ].filter(Boolean);

  // Keyed by path. row fills it while the dialog's content is built, so it is complete before say
  // walks through it.
  const places = new Map<string, HTMLElement>(); // for what is said of each model
  let chosen: HostFile | null = null;
  const choose = (file: HostFile) => {
    // Set before the dialog closes, because showFolder returns chosen as soon as dialog.closed is
    // through.
    chosen = file;
    dialog.close('open');
  };
  const row = ({ file, path }: FolderFile, label: string, symbol: string, opens: boolean, under = '') => {
    const says = h('span', { class: 'says' });
    // Backups get a place too and are scanned like their models. Other endings get none, as
    // scanModel looks for plain text that ifczip, for one, does not hold.
    if (/\.ifc$/i.test(path)) places.set(path, says);
    return h(
      'button',
      { type: 'button', class: 'item folder-file', disabled: !opens, title: opens ? path : t('folder.other'), onclick: () => choose(file) },
      icon(symbol),
      h('span', null, label, under && h('small', null, under)),
      says,
      h('em', null, file.size === null ? '' : sizeText(file.size, locale)),
      h('em', { class: 'when' }, file.lastModified ? new Intl.DateTimeFormat(locale, { dateStyle: 'medium' }).format(file.lastModified) : ''),
    );
  };
  const group = ({ main, backups, dir, ext, name: own }: ModelGroup) => {
    const opens = IFC.test(ext) || DRAWING.test(ext);
    const symbol = IFC.test(ext) ? model : drawing;
    const older = backups.map(({ file, number }) => row(file, t('folder.backup', { number: Number(number) }), symbol, opens));
    // Without a main file the heading is a plain div that can't be chosen, but the backups below
    // it still can.
    return h(
      'li',
      null,
      main ? row(main, own, symbol, opens, dir.replaceAll('/', ' / ')) : h('div', { class: 'item' }, icon(symbol), h('span', null, own, h('small', null, dir))),
      older.length > 0 && h('details', { class: 'backups' }, h('summary', null, t('folder.role.backups', { n: older.length, count: older.length })), older),
    );
  };
  const problems = h('span');
  const dialog = openDialog({
    title: name,
    size: 'wide',
    class: 'folder',
    content: [
      h('p', { class: 'muted' }, facts.join(' · '), problems),
      groups.length ? h('ul', { class: 'folder-list' }, groups.map(group)) : h('div', { class: 'empty' }, icon('folder'), h('p', null, t('folder.hint'))),
    ],
    buttons: [{ id: 'cancel', label: t('shell.cancel'), kind: 'plain' }],
  });
  // Not awaited, so a model can be chosen while the others are still being scanned.
  void say(files, places, problems, () => dialog.element.open, desktop);
  await dialog.closed;
  return chosen;
}

const TONE: Readonly<Record<FileStatus | LinkState, string>> = { ok: 'good', truncated: 'bad', error: 'bad', found: 'good', found_by_name: 'warn', library: '', missing: 'bad' };

/// Looks at one model after the other, and says beside each what it is like, what it links and who links it.
async function say(files: readonly FolderFile[], places: ReadonlyMap<string, HTMLElement>, problems: HTMLElement, open: () => boolean, desktop?: OrvaneDesktop): Promise<void> {
  // From the path of a linked file to the names of the models that link it.
  const linkedBy = new Map<string, string[]>();
  let wrong = 0;
  const badge = (tone: string, text: string, tip?: string) => h('span', { class: `badge ${tone}`, 'data-tip': tip }, text);
  for (const [path, place] of places) {
    // Asked before each scan, so closing the dialog stops the work after the model in hand.
    if (!open()) return;
    const { status, links } = await scanModel(files.find((each) => each.path === path)!, files, desktop);
    const missing = links.filter(({ state }) => state === 'missing');
    // Each missing link counts, and so does a file that is not whole: one sound model with two
    // missing links gives 2, a truncated one gives 1. A link found by name only is not counted.
    wrong += missing.length + Number(status !== 'ok');
    if (status !== 'ok') place.append(badge(TONE[status], t(`folder.status.${status}`)));
    for (const state of ['found', 'found_by_name', 'library', 'missing'] as const) {
      const some = links.filter((link) => link.state === state);
      if (some.length) place.append(badge(TONE[state], t(`folder.link.${state}`, { n: some.length }), some.map(({ name }) => name).join(', ')));
    }
    // Links that are missing or lead to a library have no path and are passed over.
    for (const { path: to } of links) if (to) linkedBy.set(to, [...(linkedBy.get(to) ?? []), path.split('/').at(-1)!]);
  }
  // Waits for the whole loop, since a later model may link an earlier one. A linked file without a
  // place, such as an ifczip, gets no badge.
  for (const [path, models] of linkedBy) places.get(path)?.append(badge('', t('folder.role.linked', { models: models.join(', ') })));
  problems.textContent = ` · ${wrong ? t('folder.problems', { n: wrong }) : t('folder.problems.none')}`;
}
