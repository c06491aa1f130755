/// The project's own papers and title blocks: a list with what they are, and forms to make them, from field names, from
/// a drawing of another program, or from the library file of another project.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { getDisplayUnits, lenMark, parseLen } from '../../core/units';
import { deleteFormat, importLibrary, libraryText, readLibrary, saveFormat } from '../formats';
import type { SheetDesk } from '../desk';
import type { PaperSize } from '../papers';
import { openDesigner } from './designer-ui';
import type { Bench } from './parts-ui';

/**
 * Each form builds an operation and hands it to run, which commits it and refreshes the list on
 * success. The list is read from desk.now again at each drawing, so it follows what was committed
 * while the dialog is open.
 */
export function openFormats(app: HalvynContext, desk: SheetDesk, { commit, field }: Pick<Bench, 'commit' | 'field'>, changed: () => void, size: PaperSize): void {
  const { t } = app;
  const units = getDisplayUnits();
  const error = h('p', { class: 'bad', role: 'alert' });
  const told = h('p', { class: 'muted', role: 'status' });
  const list = h('ul', { class: 'sheet-formats' });
  const input = (longest = 80, placeholder = '') => h('input', { class: 'input', maxLength: longest, placeholder, autocomplete: 'off' });

  /// One change of the project; the forms keep what was typed when it is refused.
  const run: Bench['commit'] = (operation, label, verb, done) => {
    const refusal = commit(operation, label, verb, done);
    error.textContent = refusal ?? '';
    // Old news is cleared at every run, so a caller that has something to tell must write it after
    // run has returned.
    told.textContent = '';
    if (!refusal) {
      draw();
      changed();
    }
    // A text means refused and null means done: the forms return early on a text, which is why
    // their fields are emptied only after a success.
    return refusal;
  };
  const draw = () => {
    const { formats, titleBlocks } = desk.now.formats;
    // Papers are told by their size, title blocks by their place and, where they have a fields
    // list, the number of fields. The builtin ones are filtered out last, so they get no delete
    // button here.
    const own = [...formats.map((each) => ({ ...each, said: `${lenMark(each.w, units)} × ${lenMark(each.h, units)}` })), ...titleBlocks.map((each) => ({ ...each, said: [t(`sf.place.${each.place}`), ...('fields' in each ? [t('sf.nfields', { n: each.fields.length })] : [])].join(', ') }))].filter(({ builtin }) => !builtin);
    list.replaceChildren(
      ...own.map(({ id, name, said }) =>
        h(
          'li',
          null,
          h('span', null, `${name} — ${said}`),
          h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('model.pb.delete'), 'data-tip': t('model.pb.delete'), onclick: () => void run(deleteFormat(id), name, 'model.verb.deleted') }, icon('trash', 'small')),
        ),
      ),
      ...(own.length ? [] : [h('li', { class: 'muted' }, t('sf.none'))]),
    );
  };
  const pickFile = (accept: string, take: (text: string, name: string) => void) => {
    const chooser = h('input', { type: 'file', accept, hidden: true });
    chooser.onchange = async () => {
      // When nothing was chosen, file is undefined and take is not called.
      const [file] = chooser.files ?? [];
      if (file) take(await file.text(), file.name);
      // A browser fires no change event when the same file is picked twice in a row. Emptying the
      // value lets a corrected file of the same name be read again.
      chooser.value = '';
    };
    // The chooser is hidden but has to be put into the dialog by the caller; a visible button
    // opens it through click().
    return chooser;
  };
  const button = (label: string, act: () => unknown) => h('button', { type: 'button', class: 'button', onclick: () => void act() }, label);

  // A paper
  const paper = { name: input(), w: input(20), h: input(20), margin: input(20, lenMark(10, units)) };
  const addPaper = () => {
    // The height is called high because h is the element builder in this module.
    const [w, high] = [parseLen(paper.w.value, units), parseLen(paper.h.value, units)];
    // A blank margin is sent as undefined and not parsed. The 10 mm in the field is a placeholder,
    // so it is not sent as a value.
    const margin = paper.margin.value.trim() ? parseLen(paper.margin.value, units) : undefined;
    if (run(saveFormat({ kind: 'format', name: paper.name.value, w, h: high, margin }), paper.name.value.trim(), 'model.verb.made')) return;
    for (const each of Object.values(paper)) each.value = '';
  };

  // A title block
  const block = { name: input(), size: input(20), fields: h('textarea', { class: 'input', rows: 4 }) };
  const place = h('select', { class: 'select' }, ['bottom', 'right'].map((each) => h('option', { value: each }, t(`sf.place.${each}`))));
  const addBlock = () => {
    // One field per line, with a star at the end for large text. "Drawn by*", an empty line and "
    // Scale " give Drawn by as large and Scale as normal; the empty line, or one with a star
    // alone, gives no field.
    const fields = block.fields.value.split('\n').flatMap((line) => {
      const text = line.trim();
      const name = text.replace(/\*$/, '').trim();
      return name ? [{ key: name, label: name, size: text.endsWith('*') ? 'large' : 'normal' }] : [];
    });
    const size = block.size.value.trim() ? parseLen(block.size.value, units) : undefined;
    if (run(saveFormat({ kind: 'titleblock', name: block.name.value, place: place.value, size, fields }), block.name.value.trim(), 'model.verb.made')) return;
    // Place and size stay as they are, ready for the next block.
    block.name.value = block.fields.value = '';
  };
  const drawing = pickFile('.svg,image/svg+xml', (svg, file) => {
    const base = file.replace(/\.svg$/i, '').slice(0, 60);
    // A typed name wins over the file name. Without one, "Frame.SVG" becomes "Frame", cut to 60
    // characters.
    const name = block.name.value.trim() || base;
    if (run(saveFormat({ kind: 'titleblock', name, place: 'svg', svg }), name, 'model.verb.made')) return;
    block.name.value = '';
    told.textContent = t('sf.svg.added', { name: base });
  });

  // A library
  const library = pickFile('.json,application/json', (text) => {
    // The file is read and checked before anything is committed, so an unreadable one leaves the
    // project as it was and just shows the reason.
    const read = readLibrary(text);
    if (!read.ok) {
      error.textContent = t('sf.badfile', { why: t(`sf.badfile.${read.error}`) });
      return;
    }
    // The number told counts what the file held: 2 papers and 3 title blocks give 5.
    if (!run(importLibrary(read), t('sf.manage'), 'model.verb.added')) told.textContent = t('sf.imported', { n: read.formats.length + read.titleBlocks.length });
  });
  // The text is made at the click, so papers made or deleted while the dialog is open are taken
  // into account.
  const keep = () => app.guard(() => app.host.download(libraryText(desk.now.formats), 'sheet-formats.json', 'application/json'));

  draw();
  openDialog({
    title: t('sf.manage'),
    size: 'wide',
    content: h(
      'div',
      { class: 'stack' },
      list,
      error,
      told,
      h(
        'div',
        { class: 'fields' },
        h('fieldset', { class: 'bare stack' }, h('legend', null, t('sf.newpaper')), field(t('sheet.own.name'), paper.name), h('div', { class: 'fields' }, field(t('sf.w'), paper.w), field(t('sf.h'), paper.h)), field(t('sf.margin'), paper.margin), button(t('sf.addpaper'), addPaper)),
        h(
          'fieldset',
          { class: 'bare stack' },
          h('legend', null, t('sf.newblock')),
          field(t('sheet.own.name'), block.name),
          h('div', { class: 'fields' }, field(t('sf.place'), place), field(t('sf.size'), block.size)),
          field(t('sf.fields'), block.fields),
          h('div', { class: 'sheet-acts' }, button(t('sf.addblock'), addBlock), button(t('sf.svg'), () => drawing.click()), button(t('sf.design'), () => openDesigner(app, size, (svg) => run(saveFormat({ kind: 'titleblock', name: block.name.value, place: 'svg', svg }), block.name.value.trim(), 'model.verb.made'), block.name)), drawing),
        ),
      ),
      h('div', { class: 'sheet-acts' }, button(t('sf.import'), () => library.click()), button(t('sf.export'), keep), library),
    ),
    buttons: [{ id: 'done', label: t('sheet.close'), kind: 'plain' }],
  });
}
