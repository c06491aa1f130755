/// The project's material library: a list to look through, and the chosen material to change. Every change is
/// one undo step at once. Others open it to have a material chosen.

import { openDialog } from '../../shell/dialogs/dialog';
import { menu } from '../../shell/dialogs/menu';
import { freshId } from '../../shell/files/host-file';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { rove } from '../../shell/workspace/roving';
import { wordsOf } from '../core/words-of';
import { lengths } from '../core/lengths';
import type { HalvynContext } from '../core/state';
import { nextTurn } from '../ifc/api';
import { op } from '../write/operation';
import { ModelWriter } from '../write/writer';
import { inTurn, keepTyping } from '../core/keep-typing';
import { FILLS, materialBackground, type Fill, type ProjectMaterial } from '../model/project/material';
import { EXTRA_MATERIALS, readMaterials, removeMaterial, saveMaterial, STARTER_MATERIALS } from '../model/project/materials';
import './materials.css';

/**
 * Taken by position, so both lists must keep the same order.
 */
const [addIcon, removeIcon, undoIcon, redoIcon] = iconNames('plus', 'trash', 'arrow-back-up', 'arrow-forward-up');

/**
 * With no options the library opens just for looking and changing: there is no button to use a
 * material, and the first one is shown.
 */
export interface LibraryOptions {
  pick?: boolean; // offers to use the chosen material
  chosen?: string; // id of the one shown first
}

/// Gives the material that the person chose to use, or null.
export async function openMaterialLibrary(app: HalvynContext, { pick = false, chosen = '' }: LibraryOptions = {}): Promise<ProjectMaterial | null> {
  // What the last `read` found in the model. It is replaced as a whole and not changed in place:
  // an edit goes to the model first and comes back from there.
  let materials: ProjectMaterial[] = [];
  // An id and not the material itself, because each `read` makes the list anew.
  let current = chosen;
  // Edits, undo and redo share this one `turn`, and `commit` is called only from inside it. A new
  // way to change the model should go through it too.
  const turn = inTurn();
  const search = h('input', { class: 'input', type: 'search', placeholder: t('mat.search'), 'aria-label': t('mat.search'), oninput: () => draw() });
  const list = h('div', { class: 'list', role: 'listbox', 'aria-label': t('mat.title') });
  const form = h('div', { class: 'material-form' });
  // The id is both the key of the text and the command to execute, so these buttons take the
  // application's own undo and redo.
  const step = (id: string, name: string) => h('button', { type: 'button', class: 'icon-button', 'aria-label': t(id), 'data-tip': t(id), onclick: () => void run(id) }, icon(name, 'small'));
  const [undo, redo] = [step('edit.undo', undoIcon), step('edit.redo', redoIcon)];
  const addButton = h('button', { type: 'button', class: 'button', 'aria-haspopup': 'menu', onclick: () => void addMenu() }, icon(addIcon, 'small'), t('mat.new'));
  const dialog = openDialog({
    title: t('mat.title'),
    size: 'wide',
    class: 'materials',
    content: h('div', { class: 'material-library' }, h('div', { class: 'material-list' }, search, list, addButton), form),
    buttons: [{ id: 'close', label: t(pick ? 'shell.cancel' : 'shell.close'), kind: 'plain' }, ...(pick ? [{ id: 'use', label: t('mat.use') }] : [])],
    note: ' ',
  });
  // The lookup counts on the dialog drawing a note in its footer. Undo and redo are placed right
  // after it.
  const message = dialog.element.querySelector<HTMLElement>('footer > .note')!;
  message.setAttribute('role', 'status');
  message.after(undo, redo);
  const roving = rove(list, '[role="option"]');

  const say = (text: string) => void (message.textContent = text);
  // Takes the editor from `app.cur()` each time. If the chosen id is gone, say after a removal or
  // an undone adding, the first material is chosen, or none when the list is empty. It throws
  // without an open model, which `refresh` catches.
  const read = () => {
    const { api, mid, W } = app.cur()!.editor;
    materials = readMaterials(new ModelWriter(W, api, mid!));
    if (!materials.some(({ id }) => id === current)) current = materials[0]?.id ?? '';
  };
  const commit = async (label: string, verb: string, work: (w: ModelWriter) => void) => {
    // Assumes the worst: this text is shown if `app.edit` comes back without having run the
    // callback. Success empties it, and an error puts its own words there before it is thrown on
    // to `app.edit`.
    let problem = t('busy.wait');
    await nextTurn(); // a field tells of its change before the focus goes on
    await app.edit((editor) => {
      try {
        editor.modelChange(op(work), { label, verb: t(verb) });
        problem = '';
      } catch (error) {
        problem = wordsOf(error);
        throw error;
      }
    });
    refresh();
    say(problem);
  };
  // Writes the whole material, not one field, so callers must pass an up-to-date one. Its name
  // labels the undo step.
  const save = (material: ProjectMaterial, verb = 'mat.verb') => commit(material.name, verb, (w) => void saveMaterial(w, material));
  const run = (id: string) =>
    turn(async () => {
      await app.commands.execute(id);
      // Comes before `refresh`, so that a problem with reading stays in sight.
      say('');
      refresh();
    });
  const add = (material: ProjectMaterial) => {
    // Set before the save, so that the `read` after it finds this id and the form shows the new
    // material. If the save fails, the id isn't in the list and the choice falls back to the
    // first.
    current = material.id;
    return turn(() => save(material, 'mat.verb.added'));
  };

  // ---- the list

  const refresh = () => {
    try {
      read();
    } catch (error) {
      // Emptied, so that no rows or form of an earlier reading are left to edit. `current` stays
      // as it was, and a later reading can find the same material again.
      materials = [];
      say(wordsOf(error));
    }
    draw();
  };
  // Draws from `materials` without reading the model, which is enough for a search.
  const draw = () => {
    const wanted = search.value.trim().toLowerCase();
    // The line break keeps a search from matching across the two texts: for the name Oak in the
    // category Wood, "kw" finds nothing. An empty search finds everything.
    const shown = materials.filter(({ name, category }) => `${name}\n${category}`.toLowerCase().includes(wanted));
    // A Map keeps the order of adding, so a group stands where its first material came. Categories
    // are compared as written: Wood and wood make two groups.
    const groups = new Map<string, ProjectMaterial[]>();
    for (const material of shown) groups.set(material.category, [...(groups.get(material.category) ?? []), material]);
    const rows = [...groups].map(([category, members]) =>
      h('div', { role: 'group', 'aria-label': category || t('mat.category.none') }, h('h3', { 'aria-hidden': 'true' }, category || t('mat.category.none')), members.map(rowOf)),
    );
    list.replaceChildren(...(rows.length ? rows : [h('p', { class: 'empty' }, t('mat.none'))]));
    // The rows are new elements after each drawing, so the arrow keys have to be told of them.
    roving.update();
    undo.disabled = !app.ST.editor?.changes.length;
    redo.disabled = !app.ST.editor?.undone.length;
    drawForm();
  };
  const rowOf = (material: ProjectMaterial) => {
    // Marks the rows in place and doesn't draw the list again. The clicked button stays in the
    // page, keeps the focus and can still get the second click of a double click.
    const choose = () => {
      current = material.id;
      for (const each of list.querySelectorAll('[role="option"]')) each.setAttribute('aria-selected', String(each === row));
      drawForm();
    };
    const row = h(
      'button',
      { type: 'button', class: 'item', role: 'option', 'aria-selected': material.id === current, onclick: choose },
      h('i', { class: 'swatch', style: `background: ${materialBackground(material)}` }),
      h('span', null, material.name),
      h('em', null, lengths.text(material.defaultThickness)),
    );
    // The first click has already made this row the current one, so closing gives this material.
    if (pick) row.ondblclick = () => dialog.close('use');
    return row;
  };

  // ---- the chosen material

  const drawForm = () => {
    // Looked up among all materials, not the found ones: a search that hides the chosen row leaves
    // its form open.
    const material = materials.find(({ id }) => id === current);
    // Has to be called while the old fields are still there; `restore` then works on the new ones.
    const restore = keepTyping(form);
    form.replaceChildren(...(material ? partsOf(material) : []));
    restore();
  };
  const partsOf = (material: ProjectMaterial) => {
    const set = (change: Partial<ProjectMaterial>) =>
      void turn(() => {
        // Starts from the newest reading, not from the `material` that the form was drawn with.
        // Otherwise, after a quick change of name and then notes, the second save would write the
        // old name back. If the material has been removed meanwhile, nothing is saved.
        const now = materials.find(({ id }) => id === material.id);
        return now && save({ ...now, ...change });
      });
    const text = (name: 'name' | 'category' | 'notes', control: HTMLInputElement | HTMLTextAreaElement) => {
      // `onchange` comes when an entry is finished, not at each key, so one entry makes one undo
      // step.
      Object.assign(control, { className: 'input', defaultValue: material[name], onchange: () => set({ [name]: control.value }) });
      return field(name, control);
    };
    const field = (name: string, control: HTMLElement) => {
      // `addNew` finds the name field by this mark.
      control.dataset.field = name;
      return h('label', { class: 'field' }, h('span', null, t(`mat.${name}`)), control);
    };
    const thickness = h('input', {
      defaultValue: lengths.num(material.defaultThickness),
      inputMode: 'decimal',
      // Kept to a thousandth: 12.34567 becomes 12.346. Text that gives no finite number saves
      // nothing, and the stored thickness is shown again.
      onchange: () => {
        const mm = lengths.parse(thickness.value);
        if (Number.isFinite(mm)) return set({ defaultThickness: Math.round(mm * 1000) / 1000 });
        thickness.value = lengths.num(material.defaultThickness);
        say(t('mat.err.thickness'));
      },
    });
    thickness.dataset.field = 'thickness';
    // The key is in lower case, so `fillColor` takes the text `mat.fillcolor`. The form below
    // shows no colour for the fill none, one for solid and both for the others.
    const colour = (name: 'color' | 'fillColor') => field(name.toLowerCase(), h('input', { type: 'color', class: 'input', value: material[name], onchange: (event) => set({ [name]: (event.target as HTMLInputElement).value }) }));
    const fill = h('select', { class: 'select', onchange: () => set({ fill: fill.value as Fill }) }, FILLS.map((each) => h('option', { value: each, selected: each === material.fill }, t(`mat.fill.${each}`))));
    const categories = h('datalist', { id: 'material-categories' }, [...new Set(materials.map(({ category }) => category))].map((value) => h('option', { value })));
    const category = h('input', { maxLength: 100 });
    // The `list` property of an input can only be read, so the link to the datalist is set as an
    // attribute.
    category.setAttribute('list', 'material-categories');
    return [
      h('div', { class: 'sample', style: `background: ${materialBackground(material)}` }),
      text('name', h('input', { maxLength: 100, autocomplete: 'off' })),
      h('div', { class: 'fields' }, text('category', category), h('label', { class: 'field' }, h('span', null, t('mat.thickness')), h('span', { class: 'unit-input' }, thickness, h('i', null, lengths.mark())))),
      h('div', { class: 'fields three' }, field('fill', fill), material.fill !== 'none' && colour('color'), !['none', 'solid'].includes(material.fill) && colour('fillColor')),
      text('notes', h('textarea', { rows: 3, maxLength: 2000 })),
      categories,
      h('button', { type: 'button', class: 'button quiet danger', onclick: () => void turn(() => commit(material.name, 'mat.verb.removed', (w) => removeMaterial(w, material.id))) }, icon(removeIcon, 'small'), t('mat.remove')),
    ];
  };

  const addMenu = () => {
    // A ready material is offered only if neither its id nor its name, in whatever case, is in the
    // project yet.
    const ready = [...STARTER_MATERIALS, ...EXTRA_MATERIALS].filter(({ id, name }) => !materials.some((other) => other.id === id || other.name.toLowerCase() === name.toLowerCase()));
    menu(addButton, '', [
      { label: t('mat.new'), icon: addIcon, action: () => addNew() },
      ...ready.map((material, at) => ({ label: material.name, line: !at, action: () => add(material) })),
    ]);
  };
  const addNew = async () => {
    let name = t('mat.new');
    // Counts up to the first free name: if the plain one and the one with 2 are taken, it ends at
    // 3.
    for (let n = 2; materials.some((other) => other.name.toLowerCase() === name.toLowerCase()); n++) name = `${t('mat.new')} ${n}`;
    // A search left standing could hide the new row, and there would be nothing to scroll to.
    search.value = '';
    await add({ id: `material-${freshId()}`, name, legacyName: name, category: '', defaultThickness: 100, color: '#c8c8c8', fill: 'solid', fillColor: '#808080', notes: '' });
    // Looked up after the wait, because the save has drawn the form anew.
    const field = form.querySelector<HTMLInputElement>('[data-field="name"]');
    field?.focus();
    field?.select();
    list.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  };

  // The first drawing waits until here, as it needs all the functions above.
  refresh();
  const answer = await dialog.closed;
  // Each change is in the model already, so cancelling gives null but takes nothing back.
  return answer === 'use' ? (materials.find(({ id }) => id === current) ?? null) : null;
}
