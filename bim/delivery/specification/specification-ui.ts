/// The specification as a window: facts out of the model, and a place to write beside each.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { formatLocale } from '../../../shell/texts/i18n';
import { commit } from '../../core/commit';
import { lengths } from '../../core/lengths';
import { printPage } from '../../core/print-page';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { readyIndex } from '../../inspect/index/entry-index';
import { GROUPS, readTexts, saveTexts, type Section, sectionsOf, specificationMarkdown } from './specification';
import '../delivery.css';

export async function openSpecification(app: HalvynContext): Promise<void> {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return;
  await readyIndex(entry);
  const number = new Intl.NumberFormat(formatLocale(), { maximumFractionDigits: 1 });
  const texts = readTexts(writerOf(entry));
  const sections = sectionsOf(entry, texts, { t, length: lengths.text, number: (value) => number.format(value) });
  const typed = new Map<string, string>();
  const now = () => sections.map((section): Section => ({ ...section, text: typed.get(section.id) ?? section.text }));
  const one = (section: Section) => {
    const { id, title, facts, text } = section;
    const words = h('textarea', { class: 'input', rows: text ? Math.min(8, text.split('\n').length + 1) : 1, value: text, placeholder: t('spec.write'), 'aria-label': t('spec.of', { name: title }) });
    words.oninput = () => {
      typed.set(id, words.value);
      words.rows = Math.min(8, words.value.split('\n').length + 1);
    };
    return h('section', null, h('div', null, h('h4', null, title), facts.map((fact) => h('p', { class: 'muted' }, fact))), words);
  };
  const group = (name: string, own: readonly Section[]) => own.length > 0 && [h('h3', null, t(`spec.group.${name}`)), own.map(one)];
  const download = async () => {
    const name = `${entry.name.replace(/\.ifc$/i, '')} ${t('spec.file')}.md`;
    await app.host.download(specificationMarkdown(now(), { t, title: `${t('spec.title')} · ${entry.name.replace(/\.ifc$/i, '')}` }), name, 'text/markdown;charset=utf-8');
  };
  const print = () =>
    printPage(`${t('spec.title')} · ${entry.name}`, h('table', null, now().filter(({ inUse }) => inUse).map(({ title, facts, text }) => h('tr', null, h('th', null, title), h('td', null, facts.join('; ')), h('td', null, text)))));
  const answer = await openDialog({
    title: t('spec.title'),
    size: 'wide',
    content: sections.length
      ? h('div', { class: 'specification' }, h('div', { class: 'line' }, h('button', { type: 'button', class: 'button small', onclick: () => void download() }, t('spec.save')), h('button', { type: 'button', class: 'button small', onclick: print }, t('appr.print'))), GROUPS.map((name) => group(name, sections.filter((each) => each.inUse && each.group === name))), group('unused', sections.filter(({ inUse }) => !inUse)))
      : h('p', null, t('spec.empty')),
    buttons: sections.length ? [{ id: 'save', label: t('sched.save') }] : [],
  }).closed;
  if (answer !== 'save' || !typed.size) return;
  const { problem } = await commit(app, saveTexts({ ...texts, ...Object.fromEntries(typed) }), { label: t('spec.title'), verb: 'model.verb.changed' });
  if (problem) app.status(problem, true);
}
