/// The specification as a window: facts out of the model, and a place to write beside each.

import { openDialog } from '../../../shell/dialogs/dialog';
import { rowList } from '../../../shell/dialogs/row-list';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { commit } from '../../core/commit';
import { lengths } from '../../core/lengths';
import { printPage } from '../../core/print-page';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { readSheets } from '../../views/records/sheets';
import { readyIndex } from '../../inspect/index/entry-index';
import { cleanDetail, type Detail, readDetails, strangeSizes } from './details';
import { detailText, GROUPS, readTexts, saveSpecification, type Section, sectionsOf, specificationMarkdown } from './specification';
import '../delivery.css';

/**
 * Reads the stored words and details once, keeps all edits in `typed` and `lists` while the window
 * is open, and writes to the model in one commit after it closes. Until then the model stays as it
 * was, so `texts` and `details` can serve as the state to compare and merge with.
 */
export async function openSpecification(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  await readyIndex(entry);
  const number = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 1 });
  const texts = readTexts(writerOf(entry));
  const sections = sectionsOf(entry, texts, { t, length: lengths.text, number: (value) => number.format(value) });
  // Holds just the sections whose text was edited, by section id. Its size later tells whether
  // there are words to save.
  const typed = new Map<string, string>();
  const w = writerOf(entry);
  const [details, sheets] = [readDetails(w), readSheets(w)];
  const lists = new Map<string, () => Detail[]>(); // of the sections whose details were opened
  // Lays the lists that were opened over the stored details. Sections that were never opened keep
  // what was read, so saving one list does not lose the others.
  const detailsNow = (): Record<string, readonly Detail[]> => ({ ...details, ...Object.fromEntries([...lists].map(([id, read]) => [id, read()])) });
  const detailsOf = (id: string, title: string) => {
    const own = details[id] ?? [];
    const place = h('details', { class: 'spec-details' }, h('summary', { class: 'muted' }, own.length ? `${t('spec.details')}: ${own.map((each) => detailText(each, sheets)).join('; ')}` : t('spec.details.add')));
    // The toggle event comes on closing as well as on opening. The check keeps the rows from being
    // built twice, which would put a second list under the first and forget what was typed there.
    place.ontoggle = () => {
      if (lists.has(id)) return;
      const rows = rowList<Detail>(`${t('spec.details')}: ${title}`, own.length ? own : [{} as Detail], (given) => {
        const field = (name: 'title' | 'ref' | 'note') => h('input', { class: 'input', value: given[name] ?? '', placeholder: t(`spec.detail.${name}`), 'aria-label': t(`spec.detail.${name}`) });
        const [name, ref, note] = [field('title'), field('ref'), field('note')];
        // A detail can name a sheet that the model no longer has. Its id then becomes an extra,
        // selected option; without it the select would fall back to another choice and reading the
        // row would lose the reference.
        const gone = given.sheet && !sheets.some((sheet) => sheet.id === given.sheet) ? [given.sheet] : [];
        const sheet = h('select', { class: 'select', 'aria-label': t('spec.detail.sheet') }, h('option', { value: '' }, t('spec.detail.elsewhere')), sheets.map((each) => h('option', { value: each.id, selected: each.id === given.sheet }, [each.number, each.title].filter(Boolean).join(' ') || each.id)), gone.map((each) => h('option', { value: each, selected: true }, t('spec.detail.gone'))));
        return { cells: [name, sheet, ref, note], read: () => cleanDetail({ ...(given.id && { id: given.id }), title: name.value, ref: ref.value, sheet: sheet.value, note: note.value }) };
      });
      // From here on `detailsNow` takes this section from the rows and no longer from the stored
      // details.
      lists.set(id, rows.read);
      place.append(rows.element);
    };
    return place;
  };
  // The `??` matters: a text that was emptied is '' in `typed` and must win over the stored one.
  const now = () => sections.map((section): Section => ({ ...section, text: typed.get(section.id) ?? section.text }));
  const one = (section: Section) => {
    const { id, title, facts, text } = section;
    // One row more than the text has lines, up to eight: three lines give 4 rows, ten give 8. An
    // empty text starts with a single row.
    const words = h('textarea', { class: 'input', rows: text ? Math.min(8, text.split('\n').length + 1) : 1, value: text, placeholder: t('spec.write'), 'aria-label': t('spec.of', { name: title }) });
    const strange = h('p', { class: 'muted' });
    const compare = () => {
      // Sections that are not in use have no facts to compare with, so nothing is reported there.
      const sizes = section.inUse ? strangeSizes(words.value, facts) : [];
      strange.textContent = sizes.length ? t('spec.strange', { sizes: sizes.join(', ') }) : '';
      strange.hidden = !sizes.length;
    };
    // Stored words are compared at once, so the hint stands there before anything is typed.
    compare();
    words.oninput = () => {
      typed.set(id, words.value);
      compare();
      words.rows = Math.min(8, words.value.split('\n').length + 1);
    };
    return h('section', null, h('div', null, h('h4', null, title), facts.map((fact) => h('p', { class: 'muted' }, fact))), h('div', { class: 'stack' }, words, strange, section.inUse && detailsOf(id, title)));
  };
  // A group without sections gives false instead of a heading with nothing under it.
  const group = (name: string, own: readonly Section[]) => own.length > 0 && [h('h3', null, t(`spec.group.${name}`)), own.map(one)];
  const download = async () => {
    // The ending goes whatever its case, so "House.IFC" and "House.ifc" both begin the file name
    // with "House".
    const name = `${entry.name.replace(/\.ifc$/i, '')} ${t('spec.file')}.md`;
    await app.host.download(specificationMarkdown(now(), { t, details: detailsNow(), sheets, title: `${t('spec.title')} · ${entry.name.replace(/\.ifc$/i, '')}` }), name, 'text/markdown;charset=utf-8');
  };
  // Like the download, the print takes the words and details as they stand in the window, saved or
  // not. Sections that are not in use are left out here.
  const print = () =>
    printPage(`${t('spec.title')} · ${entry.name}`, h('table', null, now().filter(({ inUse }) => inUse).map(({ id, title, facts, text }) => h('tr', null, h('th', null, title), h('td', null, facts.join('; ')), h('td', null, text, (detailsNow()[id] ?? []).map((each) => h('p', null, detailText(each, sheets))))))));
  const answer = await openDialog({
    title: t('spec.title'),
    size: 'wide',
    content: sections.length
      ? h('div', { class: 'specification' }, h('div', { class: 'line' }, h('button', { type: 'button', class: 'button small', onclick: () => void download() }, t('spec.save')), h('button', { type: 'button', class: 'button small', onclick: print }, t('appr.print'))), GROUPS.map((name) => group(name, sections.filter((each) => each.inUse && each.group === name))), group('unused', sections.filter(({ inUse }) => !inUse)))
      : h('p', null, t('spec.empty')),
    buttons: sections.length ? [{ id: 'save', label: t('sched.save') }] : [],
  }).closed;
  // Compared as JSON text, so a changed order of details counts as a change too.
  const changed = lists.size > 0 && JSON.stringify(detailsNow()) !== JSON.stringify(details);
  if (answer !== 'save' || (!typed.size && !changed)) return;
  // All texts are passed on, not just the edited ones, because the document is written as a whole.
  // An emptied text goes in as '' and is dropped by `cleanTexts`. Without a change the details are
  // undefined and stay untouched.
  const { problem } = await commit(app, saveSpecification({ ...texts, ...Object.fromEntries(typed) }, changed ? detailsNow() : undefined), { label: t('spec.title'), verb: 'model.verb.changed' });
  if (problem) app.status(problem, true);
}
