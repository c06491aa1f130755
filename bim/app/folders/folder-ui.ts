/// A project folder: its models with their backups, and what else lies in it. Choosing a model opens it.

import { openDialog } from '../../../shell/dialogs/dialog';
import { sizeText } from '../../../shell/files/file-browser';
import type { HostFile } from '../../../shell/files/host-file';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale, t } from '../../../shell/texts/i18n';
import { groupModels, type ModelGroup } from './groups';
import type { FolderFile, FolderListing } from './listing';
import './folders.css';

const [model, drawing] = iconNames('building', 'file-vector');
const IFC = /^(ifc|ifczip|ifcxml|ifcx)$/;
const DRAWING = /^(dwg|dxf)$/;

/// Shows a folder, and gives the file that was chosen in it, or nothing.
export async function showFolder({ name, files }: FolderListing): Promise<HostFile | null> {
  const locale = formatLocale();
  const groups = groupModels(files);
  const sizes = files.map(({ file }) => file.size);
  const total = sizes.every((size) => size !== null) ? sizes.reduce((sum, size) => sum + size!, 0) : null;
  const [ifc, drawings] = [IFC, DRAWING].map((kind) => groups.filter(({ ext }) => kind.test(ext)).length);
  const facts = [
    t('folder.files', { n: files.length, count: files.length.toLocaleString(locale) }),
    total === null ? '' : sizeText(total, locale),
    t('folder.models', { n: ifc, count: ifc.toLocaleString(locale) }),
    drawings ? t('folder.drawings', { n: drawings, count: drawings.toLocaleString(locale) }) : '',
  ].filter(Boolean);

  let chosen: HostFile | null = null;
  const choose = (file: HostFile) => {
    chosen = file;
    dialog.close('open');
  };
  const row = ({ file, path }: FolderFile, label: string, symbol: string, opens: boolean, under = '') => {
    const status = h('span', { class: 'badge', hidden: true });
    if (opens) void statusOf(file).then((cut) => cut && Object.assign(status, { hidden: false, className: 'badge bad', textContent: t('folder.status.truncated') }));
    return h(
      'button',
      { type: 'button', class: 'item folder-file', disabled: !opens, title: opens ? path : t('folder.other'), onclick: () => choose(file) },
      icon(symbol),
      h('span', null, label, under && h('small', null, under)),
      status,
      h('em', null, file.size === null ? '' : sizeText(file.size, locale)),
      h('em', { class: 'when' }, file.lastModified ? new Intl.DateTimeFormat(locale, { dateStyle: 'medium' }).format(file.lastModified) : ''),
    );
  };
  const group = ({ main, backups, dir, ext, name: own }: ModelGroup) => {
    const opens = IFC.test(ext) || DRAWING.test(ext);
    const symbol = IFC.test(ext) ? model : drawing;
    const older = backups.map(({ file, number }) => row(file, t('folder.backup', { number: Number(number) }), symbol, opens));
    return h(
      'li',
      null,
      main ? row(main, own, symbol, opens, dir.replaceAll('/', ' / ')) : h('div', { class: 'item' }, icon(symbol), h('span', null, own, h('small', null, dir))),
      older.length > 0 && h('details', { class: 'backups' }, h('summary', null, t('folder.role.backups', { n: older.length, count: older.length })), older),
    );
  };
  const dialog = openDialog({
    title: name,
    size: 'wide',
    class: 'folder',
    content: [
      h('p', { class: 'muted' }, facts.join(' · ')),
      groups.length ? h('ul', { class: 'folder-list' }, groups.map(group)) : h('div', { class: 'empty' }, icon('folder'), h('p', null, t('folder.hint'))),
    ],
    buttons: [{ id: 'cancel', label: t('shell.cancel'), kind: 'plain' }],
  });
  await dialog.closed;
  return chosen;
}

/// Whether a file ends before its end mark: a copy that was interrupted. Only a file that is here already is
/// looked at.
async function statusOf(file: HostFile): Promise<boolean> {
  if (file.path || !/\.ifc$/i.test(file.name)) return false;
  const blob = await file.file().catch(() => null);
  if (!blob || blob.size < 100) return false;
  return !(await blob.slice(-200).text()).includes('END-ISO-10303-21');
}
