/// Documents in a dialog: the templates, the text of one, and its pages as they will be printed.

import { docx } from '../../../formats/documents/docx';
import { blocksOf } from '../../../formats/documents/markdown';
import { docPages } from '../../../formats/documents/pages';
import type { DrawList } from '../../../formats/pdf/draw-list';
import { toPdf } from '../../../formats/pdf/pages';
import { toSvg } from '../../../formats/pdf/svg';
import { busy } from '../../../shell/busy/busy';
import { openDialog } from '../../../shell/dialogs/dialog';
import { fontsFor } from '../../../shell/files/pdf-fonts';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { isMetric } from '../../../shell/units/display';
import { displayUnit } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import type { DrawKit } from '../../plan/draw/kit';
import type { ProjectViews } from '../../views/project-views';
import type { Operation } from '../../write/operation';
import type { SheetDesk } from '../desk';
import { safeName } from '../print-names';
import { readSheetOrder, sheetOrder } from '../sheet-sets';
import { libraryTemplate, libraryTemplates, type OfferedTemplate } from './library';
import { offeredTemplates } from './offered';
import { packOf } from './pack';
import { deleteTemplate, readTemplates, saveTemplate, type DocTemplate } from './records';
import { docSource } from './source';
import { fillTemplate, type Filled } from './template';
import '../sheets.css';

const BUILTIN = ['report', 'rooms', 'openings', 'drawings'] as const;
const PAPER = { metric: [210, 297], imperial: [215.9, 279.4] } as const;
const PAUSE = 400; // ms after typing
/**
 * Limits only the preview; saved files get every page.
 */
const MOST_SHOWN = 40; // pages
const [plus, cloud] = iconNames('plus', 'cloud-download');

/**
 * Builds the dialog around a few shared variables. The name and text inputs hold the document
 * being worked on, and preview, saving and keeping read them afresh; `chosen` only tells which
 * template they came from. Picking fills the inputs, redraws the list and starts a preview.
 */
export function openDocuments(app: HalvynContext, views: ProjectViews, desk: SheetDesk, kit: DrawKit): void {
  const { t } = app;
  const size = isMetric(displayUnit()) ? PAPER.metric : PAPER.imperial;
  /// Single braces are the texts' own, so that their fields stand in square ones.
  const templateOf = (key: string) => t(key).replaceAll('[[', '{{').replaceAll(']]', '}}');
  const offered = (): DocTemplate[] => [...BUILTIN, ...offeredTemplates].map((id) => ({ id, name: t(`docs.t.${id}`), text: templateOf(`docs.t.${id}.text`) }));
  let chosen: DocTemplate = offered()[0];
  // Number of the latest preview, by which older ones notice that they were overtaken.
  let run = 0;
  let waiting = 0;
  const status = h('p', { class: 'note', role: 'status' });
  const say = (text: string, bad = false) => {
    status.textContent = text;
    status.classList.toggle('bad', bad);
  };
  const list = h('div', { class: 'set-list' });
  const name = h('input', { class: 'input', maxLength: 80, autocomplete: 'off' });
  // Wrapped in a function because `later` is declared further down and doesn't exist yet at this
  // point.
  const text = h('textarea', { class: 'input doc-text', spellcheck: false, rows: 24, oninput: () => later() });
  const pages = h('div', { class: 'doc-pages', role: 'group', 'aria-label': t('docs.title') });
  // Read from the model at each call, so the list is right straight after a template was kept or
  // deleted.
  const own = () => readTemplates(views.writer()!);

  /// The document as it is typed now.
  const filled = async (): Promise<Filled> => fillTemplate(text.value, await docSource(app, views));
  const laidOut = async ({ markdown }: Filled): Promise<DrawList[]> => {
    const blocks = blocksOf(markdown);
    // This first layout only serves to find out which fonts the texts need. The pages that are
    // used come from the second one, with the fonts and the name at the foot.
    const plain = docPages(blocks, { size });
    const fonts = await fontsFor(plain); // only when its texts need them
    return fonts.length ? docPages(blocks, { size, fonts, foot: name.value }) : docPages(blocks, { size, foot: name.value });
  };
  const draw = async () => {
    // Previews overlap, since filling and laying out wait for other work. If number 4 ends after
    // number 5 has begun, it finds that it is no longer the latest and leaves pages and status
    // alone.
    const mine = ++run;
    try {
      const result = await filled();
      const lists = await laidOut(result);
      if (mine !== run) return;
      const [first] = result.warnings;
      say(first ? t(first.key, { name: first.name, end: '{{/}}' }) : '', !!first);
      pages.replaceChildren(
        ...lists.slice(0, MOST_SHOWN).map((page) => {
          // the markup is made of numbers, clean colours and escaped texts
          const svg = new DOMParser().parseFromString(toSvg(page), 'image/svg+xml').documentElement;
          // Without a size of its own the picture can follow the box around it, which has the
          // proportions of the paper.
          svg.removeAttribute('width');
          svg.removeAttribute('height');
          return h('div', { class: 'sheet-page', style: `aspect-ratio: ${size[0]} / ${size[1]}` }, svg as unknown as Node);
        }),
      );
    } catch (error) {
      // The failure of an overtaken preview is dropped, as it speaks of a text that has changed
      // since.
      if (mine === run) say(wordsOf(error), true);
    }
  };
  const later = () => {
    // Every keystroke starts the wait anew, so a burst of typing leads to one preview, 400 ms
    // after its last key.
    clearTimeout(waiting);
    waiting = window.setTimeout(() => void draw(), PAUSE);
  };

  const pick = (template: DocTemplate) => {
    chosen = template;
    // Setting values from code fires no input event, so the preview has to be started by hand
    // below.
    [name.value, text.value] = [template.name, template.text];
    // Comes after `chosen` is set, because the list marks its pressed entry by that id.
    fill();
    void draw();
  };
  let shared: OfferedTemplate[] | null = null; // of the library, once somebody asked
  /// Lists what the library has, or takes one of its templates over.
  const askLibrary = async (uuid = '') => {
    try {
      // With an id the template is fetched and picked; without one the list of the library is
      // fetched and shown.
      if (uuid) pick(await libraryTemplate(uuid));
      else {
        shared = await libraryTemplates();
        fill();
        if (!shared.length) say(t('docs.lib.none'));
      }
    } catch (error) {
      say(wordsOf(error), true);
    }
  };
  // Rebuilds the whole list: the offered templates, the project's own, and the library's once
  // fetched. While the library has given nothing, the button that asks for it stays.
  const fill = () => {
    const item = (template: DocTemplate) => h('button', { type: 'button', class: 'item', 'aria-pressed': template.id === chosen.id, onclick: () => pick(template) }, template.name);
    const kept = own();
    list.replaceChildren(
      ...offered().map(item),
      ...(kept.length ? [h('p', { class: 'muted small' }, t('docs.own')), ...kept.map(item)] : []),
      ...(shared?.length ? [h('p', { class: 'muted small' }, t('docs.lib')), ...shared.map(({ uuid, name: own }) => h('button', { type: 'button', class: 'item', 'aria-pressed': chosen.id === `lib:${uuid}`, onclick: () => void askLibrary(uuid) }, own))] : []),
      ...(shared?.length ? [] : [h('button', { type: 'button', class: 'item muted', onclick: () => void askLibrary() }, icon(cloud, 'small'), t('docs.lib.ask'))]),
      h('button', { type: 'button', class: 'item muted', onclick: () => pick({ id: '', name: t('docs.new'), text: templateOf('docs.new.text') }) }, icon(plus, 'small'), t('docs.new')),
    );
  };
  // Returns what the operation gave, or null after telling why it failed. The reason arrives
  // through onError; if there was none, the text asks to wait.
  const commit = <R extends object>(operation: Operation<R>, verb: string): R | null => {
    let refused = '';
    const done = kit.commit(operation as Operation, { label: t('docs.what', { name: name.value }), verb: t(verb), onError: (problem) => (refused = wordsOf(problem)) });
    desk.sources.carryOver();
    if (!done) say(refused || t('busy.wait'), true);
    return done as R | null;
  };
  // Offered templates, those of the library and a new one are not among the project's own, which
  // decides below between changing and making.
  const isOwn = () => own().some(({ id }) => id === chosen.id);
  const keep = () => {
    // Only an own template passes its id on. Keeping an offered one therefore makes a new template
    // in the project and leaves the offered one as it was.
    const done = commit(saveTemplate({ ...(isOwn() && { id: chosen.id }), name: name.value, text: text.value }), isOwn() ? 'model.verb.changed' : 'model.verb.made');
    if (!done) return;
    // Takes over the id that was given, so that keeping again changes this template instead of
    // making a second one.
    chosen = { id: done.template, name: name.value, text: text.value };
    fill();
    say(t('docs.kept', { name: name.value }));
  };
  const drop = () => {
    // Does nothing for a template that isn't the project's own. After deleting, the first offered
    // one is picked, as the old id no longer stands for anything.
    if (isOwn() && commit(deleteTemplate(chosen.id), 'model.verb.deleted')) pick(offered()[0]);
  };
  const save = (kind: string) =>
    app.guard(async () => {
      const title = name.value.trim() || t('docs.title');
      // Filled again from the text as it is now, since the preview can lag behind the typing.
      const result = await filled();
      let missing = 0;
      let bytes: Uint8Array<ArrayBuffer>;
      // Made from the blocks directly, without laid out pages or fonts, so `missing` stays 0 on
      // this path.
      if (kind === 'docx') bytes = docx(blocksOf(result.markdown), { size, title });
      else {
        const lists = await laidOut(result);
        // Fonts are asked for again with the final pages, because these also carry the name at the
        // foot.
        ({ bytes, missing } = await toPdf(lists, { title, fonts: await fontsFor(lists) }));
      }
      const saved = await app.host.download(bytes, `${safeName(title)}.${kind}`, kind === 'docx' ? 'application/vnd.openxmlformats-officedocument.wordprocessingml.document' : 'application/pdf');
      if (saved) say(t(missing ? 'sheet.printed.missing' : 'sheet.printed', { name: saved, n: missing }), missing > 0);
    });

  /// The document with the drawings, and its tables as files of their own.
  const savePack = () =>
    app.guard(async () => {
      const title = name.value.trim() || t('docs.title');
      try {
        const { bytes, missing } = await busy({ title: t('docs.pack.making'), cancel: true }, async (work) => {
          // One source serves both the text and the tables, so that the files in the pack agree
          // with the document.
          const source = await docSource(app, views);
          const lists = await laidOut(await fillTemplate(text.value, source));
          return packOf({ title, pdf: await toPdf(lists, { title, fonts: await fontsFor(lists) }), tables: source.tables, desk, sheets: sheetOrder(views.now.sheets, readSheetOrder(views.writer()!)), t }, work);
        });
        const saved = await app.host.download(bytes, `${safeName(title)}.zip`, 'application/zip');
        if (saved) say(t(missing ? 'sheet.printed.missing' : 'sheet.printed', { name: saved, n: missing }), missing > 0);
      } catch (error) {
        // Caught inside the guard, so that a failure is told in the dialog's own status line.
        say(wordsOf(error), true);
      }
    });

  const button = (label: string, act: () => unknown) => h('button', { type: 'button', class: 'button small', onclick: () => void act() }, label);
  openDialog({
    title: t('docs.title'),
    size: 'wide',
    class: 'documents',
    content: h(
      'div',
      { class: 'doc-desk' },
      list,
      h(
        'div',
        { class: 'stack' },
        h('label', { class: 'field' }, h('span', null, t('docs.name')), name),
        h('label', { class: 'field' }, h('span', null, t('docs.text')), text),
        h('div', { class: 'sheet-acts' }, button(t('docs.keep'), keep), button(t('docs.delete'), drop)),
        h('p', { class: 'muted small' }, t('docs.help', { fields: '{{project.name}}, {{date}}, {{schedule doors}}', section: '{{#IfcDoor sort name}}', end: '{{/}}' })),
      ),
      h('div', { class: 'stack' }, pages, status),
    ),
    buttons: [{ id: 'done', label: t('sheet.close'), kind: 'plain' }, { id: 'pack', label: t('docs.pack'), kind: 'plain' }, { id: 'docx', label: t('docs.docx'), kind: 'plain' }, { id: 'pdf', label: t('docs.pdf') }],
    async accept(answer) {
      if (answer === 'done') return true;
      // Apart from "pack", the button's id is also the kind of file and its ending. Saving answers
      // false, so that the dialog stays open for more work.
      await (answer === 'pack' ? savePack() : save(answer));
      return false;
    },
  });
  // Has to stand last: it runs `fill` and `draw`, which use variables declared all through this
  // function.
  pick(chosen);
}
