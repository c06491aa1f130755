/// The window of a shared folder: its documents with what can be done to each now, and the files beside them.

import { busy } from '../../../shell/busy/busy';
import { openDialog } from '../../../shell/dialogs/dialog';
import { menu, type MenuItem } from '../../../shell/dialogs/menu';
import { desktopFolder } from '../../../shell/files/host-folder';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { askLines } from '../../core/ask-ui';
import type { HalvynContext } from '../../core/state';
import { vaultFolder, type VaultFolder } from './folder';
import type { Doc, Lock, VaultEvent } from './log';
import { type Result, type Scan, Vault } from './vault';
import '../live.css';

const [moreIcon] = iconNames('dots');
const NAME = 'orvane.name';
const FOLDER = 'halvyn.vault';
const MOST = 200; // files listed beside the documents
const OPENS = ['ifc', 'dwg', 'dxf'];

let vault: Vault | null = null;

export async function openVault(app: HalvynContext): Promise<void> {
  const { t, host } = app;
  let scan: Scan | null = null;
  let isVault = false;
  const user = h('input', { class: 'input', type: 'text', value: localStorage.getItem(NAME) ?? '', maxLength: 80, autocomplete: 'name', 'aria-label': t('live.name') });
  const body = h('div', { class: 'stack' });
  const error = h('p', { class: 'live-problem', role: 'alert' });
  const dialog = openDialog({ title: t('vault.title'), size: 'wide', class: 'vault', content: h('div', { class: 'stack' }, h('label', { class: 'line' }, h('span', null, t('live.name')), user), error, body), buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }] });

  const when = (iso: string) => {
    const time = new Date(iso);
    return Number.isNaN(time.getTime()) ? iso : time.toLocaleString(formatLocale(), { dateStyle: 'medium', timeStyle: 'short' });
  };
  const failed = (reason: unknown) => {
    const { code, message } = reason as { code?: string; message?: string };
    error.textContent = code === 'busy' ? t('vault.err.busy') : t('vault.err.read', { why: message ?? String(reason) });
  };

  const open = async (folder: VaultFolder) => {
    vault = new Vault(folder, { user: user.value, machine: navigator.platform });
    scan = null;
    await refresh();
  };
  const refresh = async () => {
    try {
      isVault = !!vault && (await vault.load());
      draw();
      if (vault && isVault) scan = await vault.scan();
    } catch (reason) {
      failed(reason);
    }
    draw();
  };
  const pick = async () => {
    const folder = await host.pickFolder(true, 'orvane-vault', t('vault.pick'));
    const shared = folder && vaultFolder(folder, host.desktop);
    if (!shared) return;
    if (folder.path) localStorage.setItem(FOLDER, folder.path);
    await open(shared);
  };
  /// Runs one change and says what came of it.
  const run = async (change: (each: Vault) => Promise<Result<object>>) => {
    error.textContent = '';
    localStorage.setItem(NAME, user.value.trim());
    vault = new Vault(vault!.folder, { user: user.value, machine: navigator.platform });
    try {
      const result = await change(vault);
      if (!result.ok) error.textContent = t(`vault.err.${result.code}`, { user: result.lock?.user ?? '' });
      if (!result.ok && result.code === 'no_user') user.focus();
    } catch (reason) {
      failed(reason);
    }
    await refresh();
  };
  /// Asks for a note, and does nothing when the person thinks better of it.
  const noted = async (title: string, label: string, yes: string, change: (each: Vault, note: string) => Promise<Result<object>>) => {
    const note = h('textarea', { class: 'input', rows: 3, maxLength: 500, 'aria-label': label });
    const answer = await openDialog({ title, size: 'small', content: h('label', { class: 'stack' }, h('span', null, label), note), buttons: [{ id: 'yes', label: yes }] }).closed;
    if (answer) await run((each) => change(each, note.value));
  };

  const button = (label: string, action: () => unknown, kind = '') => h('button', { type: 'button', class: `button small ${kind}`, onclick: () => void action() }, label);

  const actions = (doc: Doc): MenuItem[] => {
    const { id, path, state, lock } = doc;
    const mine = !!lock && !!vault?.isMine(lock);
    const todo = (name: string, action: () => unknown, line = false): MenuItem => ({ label: t(`vault.do.${name}`), action, line });
    const list: (MenuItem | false)[] = [
      mine && todo('checkin', () => noted(path, t('vault.note'), t('vault.do.checkin'), (each, note) => each.checkIn(id, { note }))),
      mine && todo('keep', () => run((each) => each.checkIn(id, { keep: true }))),
      mine && todo('undo', () => run((each) => each.undoCheckOut(id, { revert: true }))),
      !lock && state === 'wip' && todo('checkout', () => run((each) => each.checkOut(id))),
      !lock && state === 'released' && todo('revision', () => run((each) => each.checkOut(id, { newRevision: true }))),
      !lock && state === 'wip' && todo('submit', () => run((each) => each.submit(id))),
      state === 'review' && todo('approve', () => run((each) => each.approve(id))),
      state === 'review' && todo('reject', () => noted(path, t('vault.reason'), t('vault.do.reject'), (each, reason) => each.reject(id, reason))),
      !lock && state === 'released' && todo('obsolete', () => run((each) => each.obsolete(id))),
      !!lock && !mine && todo('break', () => noted(path, t('vault.reason'), t('vault.do.break'), (each, reason) => each.breakLock(id, reason))),
      OPENS.includes(doc.kind) && todo('open', () => show(doc), true),
      state === 'wip' && (!lock || mine) && todo('rename', async () => {
        const to = (await askLines({ title: path, lede: t('vault.path'), label: t('vault.path'), value: path, cancel: t('shell.cancel'), yes: t('vault.do.rename') })).trim();
        if (to && to !== path) await run((each) => each.rename(id, to));
      }),
      ...(mine ? doc.revs.slice(0, -1).map(({ rev }): MenuItem => ({ label: t('vault.do.restore', { rev }), action: () => run((each) => each.restore(id, rev)) })).slice(-5) : []),
      ['dwg', 'dxf'].includes(doc.kind) && todo('references', () => references(doc)),
      todo('history', () => history(doc)),
    ];
    return list.filter((item) => item !== false);
  };
  const show = async (doc: Doc) => {
    const file = await vault?.folder.file?.(doc.path);
    if (!file) return;
    dialog.close();
    await host.deliver([file]);
  };
  const history = (doc: Doc) => {
    const words = (event: VaultEvent) => t(`vault.event.${event.type === 'checkin' && event.same ? 'same' : event.type}`, { rev: String(event.rev ?? ''), to: String(event.to ?? '') });
    const rows = vault!.history(doc.id).reverse().map((event) => h('tr', null, h('td', null, when(event.at)), h('td', null, event.user), h('td', null, words(event)), h('td', null, String(event.note || event.reason || ''))));
    openDialog({ title: doc.path, content: h('table', { class: 'table' }, h('tbody', null, rows)), buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }] });
  };
  const references = async (doc: Doc) => {
    const { referencesOf } = await import('./references');
    const { uses, usedBy } = await busy({ title: t('vault.ref.reading') }, () => referencesOf(vault!, doc));
    const row = (name: string, to: Doc | null) => h('tr', null, h('td', { title: name }, to?.path ?? name), h('td', null, to?.rev ?? ''), h('td', null, to ? t(`vault.state.${to.state}`) : t('vault.ref.none')));
    const list = (title: string, rows: HTMLElement[]) => (rows.length ? [h('h3', null, t(title)), h('table', { class: 'table' }, h('tbody', null, rows))] : []);
    const lists = [...list('vault.ref.uses', uses.map((each) => row(each.text, each.doc))), ...list('vault.ref.usedby', usedBy.map((each) => row(each.path, each)))];
    openDialog({ title: doc.path, content: h('div', { class: 'stack' }, lists.length ? lists : h('p', null, t('vault.ref.empty'))), buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }] });
  };
  const rules = async () => {
    const { settings } = vault!.state;
    const field = (value: string) => h('input', { class: 'input', type: 'text', value });
    const [approvers, admins, skip] = [field(settings.approvers.join(', ')), field(settings.admins.join(', ')), field(settings.revSkip)];
    const author = h('input', { type: 'checkbox', checked: settings.approverNotAuthor });
    const row = (label: string, input: HTMLElement) => h('label', { class: 'stack' }, h('span', null, t(label)), input);
    const answer = await openDialog({
      title: t('vault.settings'),
      content: h('div', { class: 'stack' }, row('vault.set.approvers', approvers), h('label', { class: 'line' }, author, h('span', null, t('vault.set.author'))), row('vault.set.admins', admins), row('vault.set.skip', skip)),
      buttons: [{ id: 'save', label: t('vault.save') }],
    }).closed;
    const names = ({ value }: HTMLInputElement) => value.split(',').map((name) => name.trim()).filter(Boolean);
    if (answer) await run((each) => each.setSettings({ approvers: names(approvers), admins: names(admins), revSkip: skip.value, approverNotAuthor: author.checked }));
  };

  const lockText = (lock: Lock) => (vault!.isMine(lock) ? t('vault.lock.mine') : t('vault.lock.by', { user: lock.user, at: when(lock.at) }));
  const rowOf = (doc: Doc) => {
    const items = actions(doc);
    const [first] = items;
    const hint = scan?.missing.includes(doc.id) ? 'vault.missing' : scan?.modified.includes(doc.id) ? 'vault.modified' : '';
    const more = h('button', { type: 'button', class: 'icon-button', 'aria-haspopup': 'menu', 'aria-label': t('vault.more', { name: doc.path }), onclick: () => void menu(more, doc.path, items) }, icon(moreIcon, 'small'));
    return h(
      'tr',
      null,
      h('td', { title: doc.path }, doc.path),
      h('td', null, doc.rev),
      h('td', null, t(`vault.state.${doc.state}`), hint && h('span', { class: 'muted' }, ` · ${t(hint)}`)),
      h('td', null, doc.lock ? lockText(doc.lock) : ''),
      h('td', { class: 'number' }, h('span', { class: 'line' }, first.action !== undefined && items.length > 1 && button(first.label, first.action), more)),
    );
  };

  const draw = () => {
    if (!vault) return body.replaceChildren(h('p', null, t('vault.about')), button(t('vault.pick'), pick, 'primary'));
    const place = h('div', { class: 'line' }, h('b', { class: 'grow' }, vault.folder.label), isVault && button(t('vault.settings'), rules), button(t('vault.change'), pick));
    const { label } = vault.folder;
    if (!isVault) return body.replaceChildren(place, h('p', null, t('vault.new', { folder: label })), button(t('vault.start'), () => run((each) => each.init(label)), 'primary'));
    const { docs, problems } = vault;
    const others = scan?.untracked.slice(0, MOST) ?? [];
    const addAll = async () => {
      for (const path of others) await run((each) => each.add(path));
    };
    body.replaceChildren(
      place,
      ...(vault.folder.exclusive ? [] : [h('p', { class: 'muted' }, t('vault.besteffort'))]),
      ...(problems.length ? [h('p', { class: 'live-problem' }, t('vault.problems', { n: problems.length }))] : []),
      docs.length
        ? h('table', { class: 'table' }, h('thead', null, h('tr', null, ['doc', 'rev', 'state', 'lock'].map((name) => h('th', null, t(`vault.col.${name}`))), h('th'))), h('tbody', null, docs.map(rowOf)))
        : h('p', { class: 'muted' }, t('vault.empty')),
      ...(others.length
        ? [
            h('div', { class: 'line' }, h('h3', { class: 'grow' }, t('vault.untracked')), others.length > 1 && button(t('vault.addall', { n: others.length }), addAll)),
            h('ul', { class: 'live-people' }, others.map((path) => h('li', null, h('span', { class: 'grow' }, path), button(t('vault.add'), () => run((each) => each.add(path)))))),
          ]
        : []),
    );
  };

  const kept = localStorage.getItem(FOLDER);
  draw();
  if (vault) await refresh();
  else if (kept && host.desktop?.createFile && (await host.desktop.exists?.(kept))) await open(vaultFolder(desktopFolder(kept, host.desktop), host.desktop)!);
}
