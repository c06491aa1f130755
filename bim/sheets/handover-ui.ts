/// The handover documents in a dialog: the list, a form for one of them, and the package.

import { zipSync } from 'fflate';
import { writeXlsx } from '../../formats/xlsx/write';
import { busy } from '../../shell/busy/busy';
import type { HostFile } from '../../shell/files/host-file';
import { openDialog } from '../../shell/dialogs/dialog';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { keepFile, keptFile, MAX_FILE } from '../core/kept-files';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import type { ProjectViews } from '../views/project-views';
import { readProjectInfo } from '../model/project/info';
import { cadReader } from '../underlay/cad-reader';
import type { Operation } from '../write/operation';
import { creditsInDrawing, creditsInFile, creditsOf, creditsTable, mergeCredits, type Credit } from './credits';
import { today } from './desk';
import { creditsHead } from './documents/source';
import { addHandoverOp, editHandoverOp, HANDOVER_KINDS, handoverPackage, handoverRows, isLoaded, missingKinds, readHandover, removeHandoverOp, type HandoverDoc, type HandoverKind, type HandoverWords, type StoredDoc } from './handover';
import { safeName } from './print-names';
import './sheets.css';

const [bin, warn, clip] = iconNames('trash', 'alert-triangle', 'paperclip');
const NEW: HandoverDoc = { kind: 'completion', title: '', date: '', issuer: '', reference: '', location: '', file: null };

/// The credits of a model or a drawing; null when it can't be read.
async function creditsIn(name: string, bytes: Uint8Array): Promise<Credit[] | null> {
  const kind = /\.(dwg|dxf)$/i.exec(name)?.[1].toLowerCase();
  if (!kind) return creditsInFile(name, bytes);
  try {
    return creditsInDrawing(name, await cadReader.read!({ name, bytes: async () => bytes } as HostFile, kind as 'dwg' | 'dxf'));
  } catch {
    return null;
  }
}

export function openHandover(app: HalvynContext, views: ProjectViews, kit: DrawKit): void {
  const { t } = app;
  const docs = () => readHandover(views.writer()!);
  const kindName = (kind: HandoverKind) => t(`handover.kind.${kind}`);
  let edited: StoredDoc | null = null;
  let form: HandoverDoc = { ...NEW };
  const status = h('p', { class: 'note', role: 'status' });
  const say = (text: string, bad = false) => {
    status.textContent = text;
    status.classList.toggle('bad', bad);
  };
  const list = h('div', { class: 'stack' });
  const fields = h('div', { class: 'stack' });

  const run = (make: () => Operation<object>, label: string, verb: string): boolean => {
    let refused = '';
    try {
      if (kit.commit(make() as Operation, { label, verb: t(verb), onError: (problem) => (refused = wordsOf(problem)) })) return true;
    } catch (problem) {
      refused = wordsOf(problem);
    }
    say(refused || t('busy.wait'), true);
    return false;
  };
  const button = (label: string, act: () => unknown, kind = '') => h('button', { type: 'button', class: `button ${kind}`, onclick: () => void act() }, label);
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);

  /// A chosen file with its digest; nothing when none was chosen or it is too large.
  const choose = async (): Promise<HandoverDoc['file']> => {
    let chosen: HandoverDoc['file'] = null;
    await app.guard(async () => {
      const [file] = await app.host.openFile();
      if (!file) return;
      if ((file.size ?? 0) > MAX_FILE) return say(t('handover.err.too-big', { mb: MAX_FILE / 1024 / 1024 }), true);
      const bytes = await file.bytes();
      chosen = { name: safeName(file.name), bytes: bytes.length, sha256: keepFile(bytes) };
    });
    return chosen;
  };
  const differs = (before: HandoverDoc['file'], now: { name: string; sha256: string }) =>
    say(!before ? t('handover.attached', { name: now.name }) : before.sha256 === now.sha256 ? t('handover.file.same') : t('handover.file.differs', { name: now.name }));
  const attach = async () => {
    const file = await choose();
    if (!file) return;
    differs(form.file, file);
    form = { ...form, file, location: '', title: form.title || file.name.replace(/\.[^.]*$/, '') };
    fillForm();
  };
  /// After the model was opened without its package.
  const again = async (doc: StoredDoc) => {
    const file = await choose();
    if (!file) return;
    const before = doc.file;
    if (before?.sha256 !== file.sha256 && !run(() => editHandoverOp(doc.rel, { ...doc, file }), doc.title, 'model.verb.changed')) return;
    differs(before, file);
    fill();
  };

  const fillForm = () => {
    const text = (key: 'title' | 'issuer' | 'reference' | 'location', placeholder = '') =>
      field(`handover.f.${key}`, h('input', { class: 'input', value: form[key], placeholder, maxLength: 255, autocomplete: 'off', disabled: key === 'location' && !!form.file, oninput: (event) => void (form[key] = (event.target as HTMLInputElement).value) }));
    const kind = h('select', { class: 'select', onchange: (event) => void (form.kind = (event.target as HTMLSelectElement).value as HandoverKind) }, HANDOVER_KINDS.map((each) => h('option', { value: each, selected: each === form.kind }, kindName(each))));
    const date = h('input', { class: 'input', type: 'date', value: form.date, onchange: (event) => void (form.date = (event.target as HTMLInputElement).value) });
    const keep = () => {
      const doc = { ...form };
      const label = form.title || kindName(form.kind);
      const own = edited;
      if (!run(() => (own ? editHandoverOp(own.rel, doc) : addHandoverOp(doc)), label, own ? 'model.verb.changed' : 'model.verb.added')) return;
      say('');
      begin(null);
    };
    fields.replaceChildren(
      h('div', { class: 'fields' }, field('handover.kind', kind), text('title')),
      h('div', { class: 'fields' }, field('handover.f.date', date), text('issuer'), text('reference'), text('location', t('handover.f.location.tip'))),
      ...(form.file ? [h('p', { class: 'muted' }, icon(clip, 'small'), ` ${form.file.name}`)] : []),
      h('div', { class: 'sheet-acts' }, button(t('handover.attach'), attach), button(t(edited ? 'handover.save' : 'handover.add'), keep, 'primary'), !!edited && button(t('handover.new'), () => begin(null))),
    );
  };
  const begin = (doc: StoredDoc | null) => {
    edited = doc;
    const { rel: _, ...own } = doc ?? { rel: '', ...NEW };
    form = { ...own, location: own.file ? '' : own.location };
    fill();
  };

  const fill = () => {
    const all = docs();
    const missing = missingKinds(all);
    const row = (doc: StoredDoc) =>
      h(
        'li',
        null,
        h('button', { type: 'button', class: 'link', 'aria-pressed': doc.rel === edited?.rel, onclick: () => begin(doc) }, doc.title),
        !!doc.file && !isLoaded(doc) && h('button', { type: 'button', class: 'button small', 'data-tip': t('handover.notloaded'), onclick: () => void again(doc) }, icon(warn, 'small'), t('handover.again')),
        !!doc.file && isLoaded(doc) && icon(clip, 'small'),
        h('em', null, [kindName(doc.kind), doc.date].filter(Boolean).join(' · ')),
        h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('handover.remove'), 'data-tip': t('handover.remove'), onclick: () => void (run(() => removeHandoverOp(doc.rel), doc.title, 'model.verb.deleted') && begin(null)) }, icon(bin, 'small')),
      );
    list.replaceChildren(
      h('ul', { class: 'set-sheets', 'aria-label': t('handover.title') }, all.map(row), !all.length && h('li', { class: 'muted' }, t('handover.empty'))),
      ...(all.length && missing.length ? [h('p', { class: 'muted' }, t('handover.missing', { kinds: missing.map(kindName).join(', ') }))] : []),
    );
    fillForm();
  };

  const savePackage = () =>
    app.guard(async () => {
      const all = docs();
      const name = app.cur()!.name.replace(/\.\w+$/, '');
      const words: HandoverWords = {
        kind: kindName,
        head: [t('handover.kind'), t('handover.f.title'), t('handover.f.date'), t('handover.f.issuer'), t('handover.f.reference'), t('handover.f.location'), t('handover.csv.file'), 'SHA-256'],
        yes: t('handover.csv.yes'),
        no: t('handover.csv.no'),
      };
      // whose work goes along, in the model and in the models among the files
      const files = [...new Map(all.flatMap(({ file }) => (file && /\.(ifc|dwg|dxf)$/i.test(file.name) && keptFile(file.sha256) ? [[file.sha256, file] as const] : []))).values()];
      const members = await Promise.all(files.map(async ({ name: own, sha256 }) => ({ own, credits: await creditsIn(own, keptFile(sha256)!) })));
      const unread = members.filter(({ credits }) => !credits).map(({ own }) => own);
      const credits = creditsTable(mergeCredits([...creditsOf(views.writer()!, app.cur()!.name), ...members.flatMap((member) => member.credits ?? [])]), creditsHead());
      const said = [credits, unread.length && t('credits.unread', { files: unread.join(', ') })].filter(Boolean).join('\n\n');
      const rows = handoverRows(all, { kind: kindName, on: `${today()}T00:00:00`, facility: readProjectInfo(views.writer()!).groups.flatMap(({ fields: own }) => own).find(({ key }) => key === 'project.name')?.value?.toString() });
      const cobie = all.length ? await writeXlsx({ sheets: [{ name: 'Document', rows: [Object.keys(rows[0]), ...rows.map((row) => Object.values(row))], headings: 1, frozen: 1 }] }) : null;
      const extra = {
        ...(said && { 'CREDITS.md': new TextEncoder().encode(`# ${t('credits.title')}\n\n${said}\n`) }),
        ...(cobie && { [`${safeName(name)} COBie documents.xlsx`]: cobie }),
      };
      const index = t('handover.readme', { name, date: today(), list: all.map((doc) => `- ${kindName(doc.kind)}: ${doc.title}`).join('\n') });
      const bytes = await busy({ title: t('handover.title') }, () => zipSync(handoverPackage({ docs: all, name, index, words, extra, ifc: app.cur()!.editor.save() }), { level: 1 }));
      const saved = await app.host.download(new Uint8Array(bytes), `${safeName(name)} handover.zip`, 'application/zip');
      const away = all.filter((doc) => doc.file && !isLoaded(doc)).length;
      if (saved) say(t(away ? 'handover.saved.missing' : 'handover.saved', { name: saved, n: away }), away > 0);
    });

  openDialog({
    title: t('handover.title'),
    size: 'wide',
    content: h('div', { class: 'stack' }, list, fields, status, h('p', { class: 'muted' }, t('handover.package.note'))),
    buttons: [{ id: 'done', label: t('sheet.close'), kind: 'plain' }, { id: 'package', label: t('handover.package') }],
    async accept(answer) {
      if (answer !== 'package') return true;
      await savePackage();
      return false;
    },
  });
  fill();
}
