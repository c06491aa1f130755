/// The block in which a person brings a table: from a file or pasted, with what was read of it and what is wrong.

import { el } from '../lib/elements';
import { parseOwn, type Format, type Kept, type OwnDataStore, type OwnProblem, type Parsed } from './store';

/**
 * 2 MiB, compared with the size of a chosen file before its text is read.
 */
const MOST = 2 * 1024 * 1024;
type Words = (key: string, values?: Record<string, unknown>) => string;

export interface OwnDataBlock {
  element: HTMLElement;
  unmount(): void;
}

export function problemText({ line, message, code, about = '' }: OwnProblem, t: Words): string {
  const key = `owndata.p.${code}`;
  const worded = code ? t(key, { about, message }) : message;
  // A lookup that gives back its own key is taken as having no wording for this code, and then the
  // problem's own message is shown.
  const said = worded === key ? message : worded;
  return line > 0 ? t('owndata.problem', { line, message: said }) : t('owndata.problem.noline', { message: said });
}

/// `use` takes a kept table into the project.
export function mountOwnData({ format, label, store, t, use, onChange }: { format: Format; label: string; store: OwnDataStore; t: Words; use(kept: Kept): void; onChange?(): void }): OwnDataBlock {
  // What the keep button would store. It is set only while the table last shown was read without
  // failure, and a table that fails clears it.
  let pending: { parsed: Parsed; fileName: string } | null = null;
  let dead = false;
  const field = (key: string, control: HTMLElement) => el('label', { className: 'field' }, el('span', {}, t(key)), control);
  const [name, title, edition, note] = ['name', 'title', 'edition', 'note'].map(() => el('input', { maxlength: 200 }));
  const file = el('input', { type: 'file', accept: '.csv,.txt', hidden: true, onchange: () => void choose() });
  // The whole text is read again at each input, so the result keeps up with the typing. Emptying
  // the box clears the result and what could be kept.
  const pasted = el('textarea', { rows: 4, spellcheck: 'false', placeholder: t(`owndata.eg.${format}`), 'aria-label': t('owndata.paste'), oninput: () => (pasted.value.trim() ? readText(pasted.value, '') : show(null, '')) });
  pasted.style.cssText = 'width: 100%; height: auto; resize: vertical';
  const result = el('div', { className: 'stack' });
  const where = el('p', { className: 'muted' });
  const list = el('div', { className: 'stack' });
  const status = el('p', { role: 'status' });
  const say = (text: string, tone = '') => {
    status.textContent = text;
    status.style.color = tone && `var(--${tone})`;
  };
  const keepButton = el('button', { type: 'button', className: 'button small', disabled: true, onclick: () => void keep() }, t('owndata.keep'));

  // The name in the table goes first, then the file's name without its last ending, so
  // "cables.v2.csv" gives "cables.v2". Pasted text has no file name and ends up with the label.
  const nameOf = (parsed: Parsed, fileName: string) => parsed.name || fileName.replace(/\.[^.]*$/, '') || label;

  function show(parsed: Parsed | null, fileName: string): void {
    pending = parsed?.ok ? { parsed, fileName } : null;
    keepButton.disabled = !pending;
    if (!parsed) return result.replaceChildren();
    result.replaceChildren(
      ...(parsed.ok ? [el('p', { 'data-od-read': true }, t('owndata.read.ok', { name: nameOf(parsed, fileName) }))] : []),
      ...parsed.summary.map((line) => el('p', { className: 'muted', 'data-od-summary': true }, line)),
      ...(parsed.problems.length ? [el('p', {}, t('owndata.problems', { n: parsed.problems.length })), el('ul', { 'data-od-problems': true }, parsed.problems.map((each) => el('li', { 'data-od-problem': each.line }, problemText(each, t))))] : []),
    );
    // Only an empty field gets a suggestion. readText empties it beforehand, so a name from the
    // previous table doesn't stick to the next one.
    if (pending && !name.value) name.value = nameOf(parsed, fileName);
    return undefined;
  }

  function readText(text: string, fileName: string): void {
    const parsed = parseOwn(format, text, t);
    // A failed reading without a reason gets a general one, since the status below words the first
    // problem and needs it to exist.
    if (!parsed.ok && !parsed.problems.length) parsed.problems = [{ line: 0, message: t('owndata.err.parse') }];
    name.value = '';
    show(parsed, fileName);
    if (parsed.ok) say('');
    else say(t('owndata.badfile', { why: problemText(parsed.problems[0], t) }), 'bad');
  }

  async function choose(): Promise<void> {
    const chosen = file.files?.[0];
    if (!chosen) return;
    // With the value cleared, choosing the same file again fires a change event once more.
    // `chosen` still holds the file.
    file.value = '';
    if (chosen.size > MOST) {
      const problem: OwnProblem = { line: 0, code: 'size', message: t('owndata.err.size') };
      // Showing a failed table also drops an earlier good one, so the keep button can't store
      // something that is no longer on display.
      show({ ok: false, format, name: '', summary: [], problems: [problem], text: '' }, chosen.name);
      return say(t('owndata.badfile', { why: problemText(problem, t) }), 'bad');
    }
    readText(await chosen.text(), chosen.name);
  }

  async function keep(): Promise<void> {
    if (!pending) return;
    const { parsed, fileName } = pending;
    const shown = name.value.trim() || nameOf(parsed, fileName);
    // Off during the wait, so that a second click doesn't store the table twice.
    keepButton.disabled = true;
    try {
      const { where: place, fellBack } = await store.keep(format, parsed, { name: shown, sourceName: fileName, source: { title: title.value, edition: edition.value, note: note.value } });
      // Given up only once the store has taken the table. After an error it is still there, and
      // the button comes back for another try.
      pending = null;
      // Names the place that the store reports for this table, preceded by a remark if it had to
      // fall back.
      say([fellBack && t('owndata.fellback'), t('owndata.kept', { name: shown, where: t(`owndata.where.${place}`) })].filter(Boolean).join(' '), 'good');
      result.replaceChildren();
      pasted.value = name.value = '';
      // The list is redrawn before the caller hears of the change, so both show the new table.
      await refresh();
      onChange?.();
    } catch (error) {
      say(errorText(error), 'bad');
      keepButton.disabled = !pending;
    }
  }

  // The error's message is itself looked up as a wording key.
  const errorText = (error: unknown) => t(error instanceof Error ? error.message : String(error));
  const place = () => {
    where.dataset.odWhere = store.where();
    where.textContent = [t(`owndata.where.${store.where()}`), store.note() && t(`owndata.note.${store.note()}`)].filter(Boolean).join(' ');
  };

  async function refresh(): Promise<void> {
    if (dead) return;
    place();
    // A list that can't be had counts as empty; the status line tells why.
    const kept = await store.list(format).catch((error: unknown): Kept[] => {
      say(errorText(error), 'bad');
      return [];
    });
    // The block may have been unmounted during the wait, so this is asked again before anything is
    // drawn.
    if (dead) return;
    place(); // a refused sign-in is known only now
    // The rows are built anew each time, and removing a table runs refresh again once the store is
    // done.
    list.replaceChildren(
      ...(kept.length
        ? kept.map((each) =>
            el(
              'div',
              { className: 'line' },
              el('span', { title: [each.source.title, each.source.edition, each.source.note].filter(Boolean).join(', ') }, each.name),
              el('button', { type: 'button', className: 'button small', 'aria-label': `${t('owndata.use')}: ${each.name}`, onclick: () => use(each) }, t('owndata.use')),
              el('button', { type: 'button', className: 'button small quiet', 'aria-label': `${t('owndata.remove')}: ${each.name}`, onclick: () => void store.remove(each.id).then(refresh) }, t('owndata.remove')),
            ),
          )
        : [el('p', { className: 'muted', 'data-od-none': true }, t('owndata.none'))]),
    );
  }

  // Runs up to its first wait at once, so the place is already written when the element is
  // returned; the kept tables follow later.
  void refresh();
  const element = el(
    'details',
    {},
    el('summary', {}, label),
    el('div', { className: 'stack' }, list, pasted, el('div', { className: 'line' }, el('button', { type: 'button', className: 'button small', onclick: () => file.click() }, t('owndata.file')), file), result, field('owndata.name', name), field('owndata.title', title), field('owndata.edition', edition), field('owndata.note', note), el('div', { className: 'line' }, keepButton), status, where),
  );
  // Unmounting leaves the element where it is and doesn't stop a store call under way. It only
  // keeps refresh from drawing again.
  return { element, unmount: () => void (dead = true) };
}
