/// The window of a shared folder: its documents with what can be done to each now, and the files beside them.

import { ask, openDialog } from '../../../shell/dialogs/dialog';
import { menu, type MenuItem } from '../../../shell/dialogs/menu';
import { lastPart } from '../../../shell/files/host-file';
import { desktopFolder } from '../../../shell/files/host-folder';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { momentText } from '../../../shell/texts/dates';
import { askLines } from '../../core/ask-ui';
import type { HalvynContext } from '../../core/state';
import { baseOf, CloudError, cloudFolder, type CloudFolder, cloudFolders } from './cloud';
import { openDocument } from './document-ui';
import { vaultFolder, type VaultFolder } from './folder';
import { indexLinks } from './index-links';
import { ASME_SKIP, type Doc, type Lock } from './log';
import { type Result, type Scan, Vault } from './vault';
import '../live.css';

const [moreIcon] = iconNames('dots');
const NAME = 'orvane.name';
const FOLDER = 'halvyn.vault';
const SERVER = 'halvyn.documents';
const SERVER_KEY = 'halvyn.documents.key';
/**
 * Limits only what is listed: adding all of them at once still takes those that are not shown.
 */
const MOST = 200; // files listed beside the documents
const TOGETHER = 50; // files added in one change
const OPENS = ['ifc', 'dwg', 'dxf'];

/**
 * Outlives the window, so opening it again goes on with the same folder. It is replaced when
 * another folder is opened, and by each change.
 */
let vault: Vault | null = null;

/**
 * Shows the window and keeps it current. Clicks lead to run, which makes one change and then calls
 * refresh; refresh loads the vault and scans the folder, and draw builds the body anew from both.
 * The name and the error line stand outside the body, so redrawing leaves them as they are.
 */
export async function openVault(app: HalvynContext): Promise<void> {
  const { t, host } = app;
  // What the last scan found; null until there is one. Rows take their hints from it and the list
  // of other files its paths, so both are blank at first.
  let scan: Scan | null = null;
  let isVault = false;
  const user = h('input', { class: 'input', type: 'text', value: localStorage.getItem(NAME) ?? '', maxLength: 80, autocomplete: 'name', 'aria-label': t('live.name') });
  const body = h('div', { class: 'stack' });
  const error = h('p', { class: 'live-problem', role: 'alert' });
  const dialog = openDialog({ title: t('vault.title'), size: 'wide', class: 'vault', content: h('div', { class: 'stack' }, h('label', { class: 'line' }, h('span', null, t('live.name')), user), error, body), buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }] });

  // Status 0 stands for a server that gave no answer, which is what pickCloud passes for any error
  // that is not a CloudError.
  const answerOf = (status: number) => (status === 401 || status === 403 ? t('vault.cloud.signin') : status ? t('vault.cloud.err', { status }) : t('vault.cloud.away'));
  // The kind of error decides the text: first a document server's answer, then a folder that is
  // busy, and otherwise the sentence named by the second argument with the error's own message in
  // it.
  const failed = (reason: unknown, what = 'vault.err.read') => {
    const { code, message } = reason as { code?: string; message?: string };
    error.textContent = reason instanceof CloudError ? answerOf(reason.status) : code === 'busy' ? t('vault.err.busy') : t(what, { why: message ?? String(reason) });
  };

  // A function, so that each new Vault gets the name as it stands in the field at that moment.
  const who = () => ({ user: user.value, machine: navigator.platform, indexer: indexLinks });
  // The scan belongs to the folder before this one. Kept, it would offer that folder's files for
  // adding here.
  const open = async (folder: VaultFolder) => {
    vault = new Vault(folder, who());
    scan = null;
    await refresh();
  };
  // Draws twice: the documents as soon as the log is loaded, then again with what the scan found.
  // If either step fails, the error is shown and the last draw uses what was known until then.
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
  // Nothing picked changes nothing, and a folder that cannot serve as a vault leaves the one that
  // is open in place. The path is remembered only where the host gives one.
  const pick = async () => {
    const folder = await host.pickFolder(true, 'orvane-vault', t('vault.pick'));
    if (!folder) return;
    const shared = vaultFolder(folder, host.desktop);
    error.textContent = shared ? '' : t('vault.err.folder');
    if (!shared) return;
    if (folder.path) localStorage.setItem(FOLDER, folder.path);
    await open(shared);
  };
  /// A folder of a document server, whose address and key the person types once.
  const pickCloud = async () => {
    error.textContent = '';
    const field = (value: string, type: string) => h('input', { class: 'input', type, value, spellcheck: false, autocomplete: 'off' });
    const [base, key] = [field(localStorage.getItem(SERVER) ?? '', 'text'), field(sessionStorage.getItem(SERVER_KEY) ?? '', 'password')];
    const problem = h('p', { class: 'live-problem', role: 'alert' });
    let found: CloudFolder[] = [];
    const row = (label: string, input: HTMLElement) => h('label', { class: 'stack' }, h('span', null, t(label)), input);
    const asked = openDialog({
      title: t('vault.cloud'),
      size: 'small',
      content: h('div', { class: 'stack' }, h('p', null, t('vault.cloud.about')), row('vault.cloud.base', base), row('vault.cloud.key', key), problem),
      buttons: [{ id: 'ask', label: t('vault.cloud.ask') }],
      // Tries the address and the key by asking for the folders. Only a list with at least one
      // folder counts as accepted; otherwise the reason appears beside the fields.
      async accept() {
        try {
          found = await cloudFolders({ base: baseOf(base.value), key: key.value.trim() });
          problem.textContent = found.length ? '' : t('vault.cloud.none');
          return found.length > 0;
        } catch (reason) {
          problem.textContent = answerOf(reason instanceof CloudError ? reason.status : 0);
          return false;
        }
      },
    });
    // Address and key are stored below this line, so a pair that was given up or never worked is
    // not remembered.
    if (!(await asked.closed)) return;
    const place = { base: baseOf(base.value), key: key.value.trim() };
    localStorage.setItem(SERVER, place.base);
    sessionStorage.setItem(SERVER_KEY, place.key); // for as long as this tab is open
    const choose = openDialog({
      title: t('vault.cloud'),
      size: 'small',
      content: h('ul', { class: 'live-people' }, found.map((folder) => h('li', null, h('span', { class: 'grow' }, [folder.workspace, folder.name].filter(Boolean).join(' / ')), button(t('vault.cloud.use'), () => choose.close(folder.uuid))))),
      buttons: [{ id: '', label: t('shell.cancel'), kind: 'plain' }],
    });
    const chosen = await choose.closed;
    // Leaving the second dialog without a choice matches no folder, and whatever was open stays
    // open.
    const folder = found.find(({ uuid }) => uuid === chosen);
    if (folder) await open(cloudFolder(place, folder));
  };
  /// Where no drive holds the files, they are fetched and brought back by hand.
  const saveCopy = async ({ path }: Doc) => {
    const bytes = await vault!.folder.read(path);
    if (bytes) await host.download(bytes, lastPart(path), 'application/octet-stream');
  };
  const bringBack = async ({ path }: Doc) => {
    // Offers only files with the document's own ending: "plans/ground.dwg" asks for ".dwg".
    const [file] = await host.openFile([{ extensions: [path.slice(path.lastIndexOf('.'))] }]);
    if (!file) return;
    try {
      // Replaces the file in the folder and writes no event: the revision stays as it is until
      // somebody checks in. The refresh below scans again, so that the row can show the
      // difference.
      await vault!.folder.write(path, await file.bytes());
    } catch (reason) {
      failed(reason, 'vault.err.write');
    }
    await refresh();
  };
  /// Runs one change and says what came of it.
  const run = async (change: (each: Vault) => Promise<Result<object>>) => {
    error.textContent = '';
    localStorage.setItem(NAME, user.value.trim());
    // A Vault gets its user when it is made, so the name typed since then needs a new one on the
    // same folder.
    vault = new Vault(vault!.folder, who());
    body.inert = true; // what it offers may be over in a moment
    try {
      const result = await change(vault);
      // The code picks the sentence: "no_user" shows vault.err.no_user, and the line below puts
      // the cursor into the name field. Where a lock is in the way, its holder is named.
      if (!result.ok) error.textContent = t(`vault.err.${result.code}`, { user: result.lock?.user ?? '' });
      if (!result.ok && result.code === 'no_user') user.focus();
    } catch (reason) {
      failed(reason, 'vault.err.write');
    }
    // Before the body is released, so that nobody clicks on a row from before the change. Errors
    // of loading and scanning are caught in there and do not leave the body inert.
    await refresh();
    body.inert = false;
  };
  // A comparison that fails counts as a changed file, so the person is asked before anything could
  // be overwritten.
  const compare = (doc: Doc) => vault!.compare(doc).catch(() => 'modified');
  /// What the person has changed in the file since would be lost, so they are asked. A file that is gone comes back.
  const giveBack = async (doc: Doc) => {
    const now = await compare(doc);
    // Asked only for a modified file. "keep" gives back the lock and leaves the file, "drop" also
    // reverts the file, and cancelling does nothing at all. A missing file is reverted without a
    // question.
    const answer = now === 'modified' && (await ask(doc.path, t('vault.undo.ask'), [{ id: '', label: t('shell.cancel') }, { id: 'keep', label: t('vault.undo.keep') }, { id: 'drop', label: t('vault.undo.drop'), kind: 'danger' }]));
    if (now !== 'modified' || answer) await run((each) => each.undoCheckOut(doc.id, { revert: answer === 'drop' || now === 'missing' }));
  };
  const putBack = async (doc: Doc, rev: string) => {
    const sure = (await compare(doc)) !== 'modified' || (await ask(doc.path, t('vault.restore.ask', { rev }), [{ id: '', label: t('shell.cancel') }, { id: 'yes', label: t('vault.do.restore', { rev }), kind: 'danger' }]));
    if (sure) await run((each) => each.restore(doc.id, rev));
  };
  /// Asks for a note, and does nothing when the person thinks better of it.
  const noted = async (title: string, label: string, yes: string, change: (each: Vault, note: string) => Promise<Result<object>>) => {
    const note = h('textarea', { class: 'input', rows: 3, maxLength: 500, 'aria-label': label });
    const answer = await openDialog({ title, size: 'small', content: h('label', { class: 'stack' }, h('span', null, label), note), buttons: [{ id: 'yes', label: yes }] }).closed;
    if (answer) await run((each) => change(each, note.value));
  };

  // after the first click of a double one, something else may stand there
  const button = (label: string, action: () => unknown, kind = '') => h('button', { type: 'button', class: `button small ${kind}`, onclick: ({ detail }: MouseEvent) => void (detail > 1 || action()) }, label);

  // Restoring an old revision is offered only to the holder of the lock; for anybody else the
  // details get null in place of the action.
  const details = (doc: Doc) => openDocument(app, vault!, doc, doc.lock && vault!.isMine(doc.lock) ? (rev) => putBack(doc, rev) : null);
  // What can be done now, by state and lock. The order matters, because rowOf makes the first
  // entry the button of the row: a free document in work gets the check-out, one of mine the
  // check-in. The details are there in every case, so the list is never empty.
  const actions = (doc: Doc): MenuItem[] => {
    const { id, path, state, lock } = doc;
    const mine = !!lock && !!vault?.isMine(lock);
    const todo = (name: string, action: () => unknown, line = false): MenuItem => ({ label: t(`vault.do.${name}`), action, line });
    const list: (MenuItem | false)[] = [
      mine && todo('checkin', () => noted(path, t('vault.note'), t('vault.do.checkin'), (each, note) => each.checkIn(id, { note }))),
      mine && todo('keep', () => run((each) => each.checkIn(id, { keep: true }))),
      mine && todo('undo', () => giveBack(doc)),
      !lock && state === 'wip' && todo('checkout', () => run((each) => each.checkOut(id))),
      !lock && state === 'released' && todo('revision', () => run((each) => each.checkOut(id, { newRevision: true }))),
      !lock && state === 'wip' && todo('submit', () => run((each) => each.submit(id))),
      state === 'review' && todo('approve', () => run((each) => each.approve(id))),
      state === 'review' && todo('reject', () => noted(path, t('vault.reason'), t('vault.do.reject'), (each, reason) => each.reject(id, reason))),
      !lock && state === 'released' && todo('obsolete', () => noted(path, t('vault.reason'), t('vault.do.obsolete'), (each, reason) => each.obsolete(id, reason))),
      !!lock && !mine && todo('break', () => noted(path, t('vault.reason'), t('vault.do.break'), (each, reason) => each.breakLock(id, reason))),
      OPENS.includes(doc.kind) && todo('open', () => show(doc), true),
      !!vault?.folder.remote && todo('copy', () => saveCopy(doc)),
      !!vault?.folder.remote && mine && todo('bring', () => bringBack(doc)),
      state === 'wip' && (!lock || mine) && todo('rename', async () => {
        // An answer that is empty or the same path again makes no event.
        const to = (await askLines({ title: path, lede: t('vault.path'), label: t('vault.path'), value: path, cancel: t('shell.cancel'), yes: t('vault.do.rename') })).trim();
        if (to && to !== path) await run((each) => each.rename(id, to));
      }),
      todo('details', () => details(doc)),
    ];
    return list.filter((item) => item !== false);
  };
  const show = async (doc: Doc) => {
    const file = await vault?.folder.file?.(doc.path);
    if (!file) return;
    dialog.close();
    await host.deliver([file]);
    // what somebody takes out of the vault is what they want to work on, also beside other models
    const entry = app.models.find((each) => each.file === file);
    if (entry) app.activate?.(entry);
  };
  // Edits the settings as they were last loaded. What is typed here need not be tidy, since
  // cleanSettings puts it in order when the event is applied: "io q" becomes "IOQ", and an empty
  // number of days becomes 14.
  const rules = async () => {
    const { settings } = vault!.state;
    const field = (value: string) => h('input', { class: 'input', type: 'text', value });
    const [approvers, admins, skip] = [field(settings.approvers.join(', ')), field(settings.admins.join(', ')), field(settings.revSkip)];
    const stale = h('input', { class: 'input short', type: 'number', min: '1', max: '3650', value: String(settings.staleLockDays) });
    const usual = h('button', { type: 'button', class: 'button small quiet', onclick: () => (skip.value = ASME_SKIP) }, t('vault.set.asme'));
    const author = h('input', { type: 'checkbox', checked: settings.approverNotAuthor });
    const row = (label: string, input: HTMLElement) => h('label', { class: 'stack' }, h('span', null, t(label)), input);
    const answer = await openDialog({
      title: t('vault.settings'),
      content: h('div', { class: 'stack' }, row('vault.set.approvers', approvers), h('label', { class: 'line' }, author, h('span', null, t('vault.set.author'))), row('vault.set.admins', admins), row('vault.set.skip', h('span', { class: 'line' }, skip, usual)), row('vault.set.stale', stale)),
      buttons: [{ id: 'save', label: t('vault.save') }],
    }).closed;
    // "Ann, , Bob" gives two names. An empty field gives an empty list, which for approvers means
    // everybody.
    const names = ({ value }: HTMLInputElement) => value.split(',').map((name) => name.trim()).filter(Boolean);
    if (answer) await run((each) => each.setSettings({ approvers: names(approvers), admins: names(admins), revSkip: skip.value, approverNotAuthor: author.checked, staleLockDays: stale.valueAsNumber }));
  };

  const lockText = (lock: Lock) => {
    // Whole days, rounded down: with the usual limit of 14, a lock of 13.9 days has no badge and
    // one of 14.0 has. A time that cannot be parsed gives NaN, which is not over any limit, so no
    // badge either.
    const days = Math.floor((Date.now() - Date.parse(lock.at)) / 86_400_000);
    const old = days >= vault!.state.settings.staleLockDays && h('span', { class: 'badge warn' }, t('vault.lock.old', { n: days }));
    return [h('span', { title: lock.note }, vault!.isMine(lock) ? t('vault.lock.mine') : t('vault.lock.by', { user: lock.user, at: momentText(lock.at) })), old];
  };
  const rowOf = (doc: Doc) => {
    const items = actions(doc);
    const [first] = items;
    // A file that is gone counts before one that was changed; without a scan there is no hint.
    const hint = scan?.missing.includes(doc.id) ? 'vault.missing' : scan?.modified.includes(doc.id) ? 'vault.modified' : '';
    const more = h('button', { type: 'button', class: 'icon-button', 'aria-haspopup': 'menu', 'aria-label': t('vault.more', { name: doc.path }), onclick: () => void menu(more, doc.path, items) }, icon(moreIcon, 'small'));
    return h(
      'tr',
      null,
      h('td', { title: doc.path }, h('button', { type: 'button', class: 'button small quiet', 'data-tip': t('vault.do.details'), onclick: () => details(doc) }, doc.path)),
      h('td', null, doc.rev),
      h('td', null, t(`vault.state.${doc.state}`), hint && h('span', { class: 'muted' }, ` · ${t(hint)}`)),
      h('td', null, doc.lock ? lockText(doc.lock) : ''),
      h('td', { class: 'number' }, h('span', { class: 'line' }, first.action !== undefined && items.length > 1 && button(first.label, first.action), more)),
    );
  };

  // Three views: no folder chosen yet, a folder without a vault, which can be started there, and
  // the vault itself. Each replaces the whole body, so nothing inside it keeps its state from one
  // draw to the next.
  const draw = () => {
    if (!vault) return body.replaceChildren(h('p', null, t('vault.about')), h('div', { class: 'line' }, button(t('vault.pick'), pick, 'primary'), button(t('vault.cloud.go'), pickCloud)));
    const place = h('div', { class: 'line' }, h('b', { class: 'grow' }, vault.folder.label), isVault && button(t('vault.settings'), rules), button(t('vault.change'), pick), button(t('vault.cloud.go'), pickCloud));
    const { label } = vault.folder;
    if (!isVault) return body.replaceChildren(place, h('p', null, t('vault.new', { folder: label })), button(t('vault.start'), () => run((each) => each.init(label)), 'primary'));
    const { docs, problems } = vault;
    // With 230 files, 200 are listed, a line below says that 30 more are there, and the button for
    // all adds 230.
    const all = scan?.untracked ?? [];
    const others = all.slice(0, MOST);
    const adding = h('span', { class: 'muted', role: 'status' });
    // Goes through the files in changes of 50, so 230 take five. It stops at the first refusal or
    // when the window is closed, and what was added until then stays. The body is inert meanwhile,
    // which also holds back the refresh on focus; a redraw would take the progress text off the
    // page.
    const addAll = () =>
      run(async (each) => {
        let last: Result<object> = { ok: true };
        // others get their turn between
        for (let done = 0; done < all.length && last.ok && dialog.element.open; done += TOGETHER) {
          adding.textContent = t('vault.adding', { n: done, all: all.length });
          last = await each.addAll(all.slice(done, done + TOGETHER));
        }
        // The last result stands for the whole: either all went through, or it is the refusal that
        // ended the loop, which run then shows.
        return last;
      });
    body.replaceChildren(
      place,
      ...(vault.folder.exclusive ? [] : [h('p', { class: 'muted' }, t('vault.besteffort'))]),
      ...(problems.length ? [h('p', { class: 'live-problem' }, t('vault.problems', { n: problems.length, lines: problems.slice(0, 10).map(({ line }) => line).join(', ') }))] : []),
      docs.length
        ? h('table', { class: 'table folds' }, h('thead', null, h('tr', null, ['doc', 'rev', 'state', 'lock'].map((name) => h('th', null, t(`vault.col.${name}`))), h('th'))), h('tbody', null, docs.map(rowOf)))
        : h('p', { class: 'muted' }, t('vault.empty')),
      ...(others.length
        ? [
            h('div', { class: 'line' }, h('h3', { class: 'grow' }, t('vault.untracked')), adding, all.length > 1 && button(t('vault.addall', { n: all.length }), addAll)),
            h('ul', { class: 'live-people' }, others.map((path) => h('li', null, h('span', { class: 'grow' }, path), button(t('vault.add'), () => run((each) => each.add(path)))))),
            h('p', { class: 'muted', hidden: all.length === others.length }, t('vault.more.files', { n: all.length - others.length })),
          ]
        : []),
    );
  };

  // others, and other programs, have gone on meanwhile
  const stop = new AbortController();
  // Not while a change is running, since run refreshes by itself when it is done.
  addEventListener('focus', () => void (vault && !body.inert && refresh()), { signal: stop.signal });
  // Takes the listener away with the window; otherwise each opening would leave one more that
  // refreshes a closed window.
  void dialog.closed.then(() => stop.abort());

  // A folder from an earlier session is opened by itself only if none is open, the desktop can
  // create files and the path still exists. Otherwise the first view stays, with its buttons for
  // choosing one.
  const kept = localStorage.getItem(FOLDER);
  draw();
  if (vault) await refresh();
  else if (kept && host.desktop?.createFile && (await host.desktop.exists?.(kept))) await open(vaultFolder(desktopFolder(kept, host.desktop), host.desktop)!);
}
