/// The Office standard dialog: text heights, the title block and the drawing layers that an office wants in every
/// project. It is kept for the office, or as this project's own copy.

import { openDialog } from '../../../shell/dialogs/dialog';
import { rowList } from '../../../shell/dialogs/row-list';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { PAPERS } from '../../write/first-sheet';
import { paperName } from '../new/paper-name';
import type { HalvynContext } from '../../core/state';
import { keepShared } from '../../core/office/shared';
import { ANNOTATION_KINDS, cleanStandard, describe, HEIGHT, isHeight, type OfficeStandard } from '../../core/office/standard';
import { keepInProject, standardFor } from '../../core/office/store';
import './office.css';

const [importIcon, exportIcon] = iconNames('file-import', 'file-export');
/**
 * Written into an exported file and demanded of an imported one, so changing it makes files
 * exported before unreadable here.
 */
const FORMAT = 'orvane-office';

/**
 * `more` is spread last and so wins over the defaults, as the 250 characters of a block value do
 * over 120.
 */
const input = (label: string, value = '', more: Record<string, unknown> = {}) => h('input', { class: 'input', 'aria-label': label, placeholder: label, value, maxLength: 120, autocomplete: 'off', ...more });

/**
 * Builds the fields from a standard once. Edits live only in the page until `read` collects them,
 * and the standard given is not changed.
 */
function createForm(standard: OfficeStandard) {
  const name = input(t('office.name'), standard.name, { autofocus: true });
  const heights = ANNOTATION_KINDS.map((kind) => ({ kind, field: h('input', { class: 'input', inputMode: 'decimal', autocomplete: 'off', value: String(standard.annotation.heights[kind] ?? '') }) }));
  // A blank field means that no height is set. A decimal comma is accepted, so "2,5" gives 2.5;
  // other text gives NaN, which is not undefined and therefore still goes through `isHeight`.
  const heightOf = (text: string) => (text.trim() ? Number(text.replace(',', '.')) : undefined);
  const { paper, fields } = standard.titleBlock;
  const papers = h('select', { class: 'select' }, h('option', { value: '' }, t('office.paper.none')), Object.keys(PAPERS).map((key) => h('option', { value: key, selected: key === paper }, paperName(key))));
  const block = rowList(t('office.block'), fields, ({ key, label, value }) => {
    const [title, text] = [input(t('office.block.label'), label), input(t('office.block.value'), value, { maxLength: 250 })];
    // A field that came with a key keeps it, even under a new label. A new field gets one from its
    // label: "Drawn by:" becomes "drawn_by_" and then "drawn_by". The key begins with a letter
    // from a to z, so "2nd check" gives "nd_check", and a label without such letters gives no key
    // and no row.
    const keyOf = () => key ?? title.value.toLowerCase().replace(/[^a-z\d]+/g, '_').replace(/^[^a-z]+|_+$/g, '').slice(0, 32);
    return { cells: [title, text], read: () => (keyOf() ? { key: keyOf(), label: title.value, value: text.value } : null) };
  });
  const layers = rowList(t('office.layers'), standard.drawingLayers, ({ name: layer, color, purpose }) => {
    const [title, use] = [input(t('office.layer.name'), layer), input(t('office.layer.purpose'), purpose)];
    // A colour input can't be empty, so a layer without a colour shows a middle grey.
    const colour = h('input', { type: 'color', class: 'office-colour', 'aria-label': t('office.layer.colour'), value: color || '#808080' });
    return { cells: [colour, title, use], read: () => (title.value.trim() ? { name: title.value, color: colour.value, purpose: use.value } : null) };
  });
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, label), control);
  const part = (label: string, ...content: HTMLElement[]) => h('section', { class: 'stack' }, h('h3', null, t(label)), content);
  return {
    element: h(
      'div',
      { class: 'stack' },
      field(t('office.name'), name),
      part('office.heights', h('div', { class: 'office-heights' }, heights.map(({ kind, field: own }) => field(t(`office.height.${kind}`), own)))),
      part('office.block', field(t('office.paper'), papers), block.element),
      part('office.layers', layers.element),
    ),
    /// The first height that is no height gets the focus.
    heightsFit(): boolean {
      // A blank height passes, since an office need not set one for each kind.
      const wrong = heights.find(({ field: own }) => {
        const height = heightOf(own.value);
        return height !== undefined && !isHeight(height);
      });
      wrong?.field.focus();
      wrong?.field.select();
      return !wrong;
    },
    /// Templates and schedules are kept as they came.
    read: (): OfficeStandard =>
      cleanStandard({
        ...standard,
        name: name.value,
        annotation: { heights: Object.fromEntries(heights.map(({ kind, field: own }) => [kind, heightOf(own.value)])) },
        titleBlock: { paper: papers.value, fields: block.read() },
        drawingLayers: layers.read(),
      }),
  };
}

/**
 * Edits the standard in force for the active model and stores it only after the dialog is closed.
 * The answer decides where it goes: to the office's shared copy, into the project as a model
 * change, or, for 'drop', out of the project again.
 */
export async function openOfficeStandard(app: HalvynContext): Promise<void> {
  const entry = app.cur();
  const { standard, from } = standardFor(entry);
  // Loading a file replaces the form, so the code below must read `form` when it runs and not hold
  // on to the first one.
  let form = createForm(standard);
  const place = h('div', null, form.element);
  const said = h('span', { class: 'muted' }, t(`office.from.${from}`));
  // Puts a loaded standard into the dialog with a summary of what it has. Nothing is kept by this;
  // cancelling still leaves the stored standard as it was.
  const show = (next: OfficeStandard) => {
    form = createForm(next);
    place.replaceChildren(form.element);
    said.textContent = describe(next).map(({ text }) => text).join(' · ');
  };
  const load = async () => {
    const [file] = await app.host.openFile([{ description: t('office.title'), extensions: ['.json'] }], false);
    if (!file) return;
    try {
      // Valid JSON may still be null or have another shape, hence the `?.` and the check of the
      // format before the content is used.
      const given = JSON.parse(new TextDecoder().decode(await file.bytes())) as { format?: unknown; standard?: unknown };
      if (given?.format !== FORMAT) throw new Error(t('office.notone', { file: file.name }));
      show(cleanStandard(given.standard));
    } catch (error) {
      // Text that is no JSON gets the same message as a file of another format. Other errors bring
      // their own text.
      app.status(error instanceof SyntaxError ? t('office.notone', { file: file.name }) : String((error as Error).message), true);
    }
  };
  const write = () => {
    // The export takes the form as it stands, with edits that were not kept yet.
    const own = form.read();
    const text = `${JSON.stringify({ format: FORMAT, version: 1, standard: own }, null, 2)}\n`;
    // Characters that file systems refuse become spaces, so "North/South" gives "North
    // South.json". A name with nothing left gives "office.json".
    void app.host.download(text, `${own.name.replace(/[\\/:*?"<>|]+/g, ' ').trim() || 'office'}.json`, 'application/json');
  };
  const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'button small quiet', onclick: () => void run() }, icon(symbol, 'small'), t(label));
  const answer = await openDialog({
    title: t('office.title'),
    class: 'office-standard',
    content: h('div', { class: 'stack' }, h('div', { class: 'line' }, said, h('span', { class: 'office-gap' }), tool(importIcon, 'office.load', load), tool(exportIcon, 'office.write', write)), place),
    buttons: [
      { id: 'cancel', label: t('shell.cancel') },
      ...(entry && from === 'project' ? [{ id: 'drop', label: t('office.drop'), kind: 'plain' as const }] : []),
      ...(entry ? [{ id: 'project', label: t('office.keep.project'), kind: 'plain' as const }] : []),
      { id: 'office', label: t('office.keep') },
    ],
    accept(button) {
      // Cancelling and dropping don't use the form, so a wrong height must not hold them up. The
      // test of `button` comes first because `heightsFit` also moves the focus.
      const fits = button === 'cancel' || button === 'drop' || form.heightsFit();
      said.className = fits ? 'muted' : 'bad';
      if (!fits) said.textContent = t('office.height.wrong', HEIGHT);
      return fits;
    },
  }).closed;
  if (answer === 'office') {
    // `keepShared` can fail, and its result decides between the message of success and the one
    // shown as an error.
    const kept = keepShared(form.read());
    app.status(t(kept ? 'office.kept' : 'office.full'), !kept, kept);
  } else if (answer === 'project' || answer === 'drop') {
    // Null takes the project's own copy away. Both cases go through `app.edit`, as other changes
    // of the model do, and so need an open model; their buttons are offered only with one.
    const own = answer === 'project' ? form.read() : null;
    await app.edit((editor) => editor.modelChange(keepInProject(own), { label: t('office.title'), verb: t('model.verb.changed') }));
    app.status(t(own ? 'office.kept.project' : 'office.dropped'), false, true);
  }
}
