/// The window in which a family is made: the family as it will stand at the left, what it is made of at the right.
/// Nothing changes in the model before it is saved.

import { ask, openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { evaluateFamily, paramLabel, setName, sizeParams, type EditResult, type EvalContext, type FamilyRecipe, type Said, type Value } from '../../../engines/family';
import { t } from '../../../shell/texts/i18n';
import { lengthInput, selectInput } from '../../plan/draw/fields';
import { readyToCut } from '../family-mesh';
import type { FamilyEdits } from '../family-ops';
import { saidText } from '../family-store';
import { marked } from './controls-ui';
import { FamilyEditing, type EditedSize } from './editor';
import { createPreview, type GripMode } from './preview-ui';
import { sketch } from './sketch-ui';
import { nameList, panels, TABS, type Tab, type TabHost } from './tabs-ui';
import './editor.css';

const [undoIcon, redoIcon] = iconNames('arrow-back-up', 'arrow-forward-up');
/**
 * Both ends are allowed: 50 and 1000 are taken, 1200 is refused.
 */
const WALL = [50, 1000] as const; // mm, of the preview's wall

/**
 * What the opener hands over. The editor gives its result back through onSave alone, and onClose
 * follows however the window was closed.
 */
export interface EditorOptions {
  recipe: FamilyRecipe; // a copy, the editor's from now on
  /**
   * May be empty; FamilyEditing then makes one nameless size from the recipe's own values.
   */
  sizes: readonly EditedSize[];
  ctx: EvalContext;
  wall?: number;
  materials: TabHost['materials'];
  families: TabHost['families'];
  inside: readonly string[];
  /// Gives why it was not stored, or an empty text.
  onSave(recipe: FamilyRecipe, edits: FamilyEdits): string;
  onClose(): void;
}

/**
 * Builds the window around one FamilyEditing, which holds the state. Changes go into it first,
 * then rebuild draws the controls and preview.refresh the picture. The functions refer to each
 * other and to constants declared further down, so none of them may run before the calls at the
 * end.
 */
export function openFamilyEditor({ recipe, sizes, ctx, wall, materials, families, inside, onSave, onClose }: EditorOptions): void {
  const editing = new FamilyEditing(recipe, sizes, ctx);
  // Without a thickness, or with 0, the 200 mm of FamilyEditing stay.
  if (wall) editing.wall = wall;
  const tabs = TABS.filter((tab) => tab !== 'ports' || recipe.host !== 'wall');
  let tab: Tab = 'params';
  // One object shared with the panels through the host and read by the preview at each call.
  // Change its fields, don't replace it.
  const selected = { solid: recipe.solids[0]?.id ?? '', part: '' };

  const note = h('p', { class: 'fam-said', role: 'status' });
  const say = (problem: Said | null) => {
    note.textContent = problem ? saidText(problem) : '';
  };
  const refused = () => {
    note.textContent = t('model.err.length');
  };
  const finished = () => {
    rebuild();
    preview.refresh();
  };
  // During a drag only the size row is drawn anew, except on the params tab, where the whole panel
  // is rebuilt.
  const preview = createPreview({ editing, label: t('fam.ed.preview'), solid: () => selected.solid, say, dragged: () => (tab === 'params' ? rebuild() : rebuildSize()), finished });

  /// One step of the editor; false when it was refused.
  const take = (result: EditResult, renamed?: readonly [string, string], keep = false): boolean => {
    // A refused result leaves the recipe and the undo list as they were.
    const refusal = editing.take(result, renamed);
    say(refusal);
    // Happens after a refusal too, so that the boxes drop what was typed and show what holds. With
    // keep the panel stays as it is, which the sketch can ask for.
    if (!keep) rebuild();
    if (!refusal) preview.refresh();
    return !refusal;
  };
  // Tries the values on the family before storing them. If the evaluation gives an error, it is
  // shown, no undo step arises and the rebuild goes back to the stored values.
  const setValue = (key: string, value: Value) => {
    const values = { ...editing.values, [key]: value };
    const { error } = evaluateFamily(editing.recipe, values, editing.context());
    say(error);
    if (!error) editing.setValues(values);
    rebuild();
    if (!error) preview.refresh(true);
  };

  const name = marked(h('input', { class: 'input', value: recipe.name, maxLength: 80, autocomplete: 'off', 'aria-label': t('fam.name') }), 'family');
  name.addEventListener('change', () => void take(setName(editing.recipe, name.value)));
  const step = (label: string, drawing: string, keys: string, run: () => boolean) => {
    // Shared by the button and the keyboard. Where there is nothing to undo or redo, run gives
    // false and nothing is drawn.
    const go = () => {
      if (!run()) return;
      say(null);
      rebuild();
      preview.refresh();
    };
    const button = h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: go }, icon(drawing));
    button.dataset.tipKeys = keys;
    return { button, go };
  };
  const undo = step(t('fam.ed.undo'), undoIcon, 'Ctrl+Z', () => editing.undo());
  const redo = step(t('fam.ed.redo'), redoIcon, 'Ctrl+Y', () => editing.redo());
  const modes: readonly GripMode[] = ['size', 'solid', 'hotspot'];
  // Setting a select's value from code fires no change event, so the places that switch the mode
  // themselves set preview.mode and mode.value together.
  const mode = selectInput(modes.map((each) => [each, t(`fam.ed.mode.${each}`)]), 'size', 'fam', (value) => {
    preview.mode = value as GripMode;
    preview.refresh();
  });
  mode.setAttribute('aria-label', t('fam.ed.mode'));

  const tabRow = h('div', { class: 'fam-tabs', role: 'tablist' });
  const panel = h('div', { class: 'fam-panel', role: 'tabpanel' });
  const sizeRow = h('div', { class: 'fam-size' });

  const rebuildSize = () => {
    const { now } = editing;
    // A size without a name is described by its first three size parameters, for instance "Width
    // 900, Height 2100".
    const label = (size: EditedSize) => size.name || sizeParams(editing.recipe).slice(0, 3).map((param) => `${paramLabel(param)} ${String(size.values[param.key])}`).join(', ');
    const choose = selectInput(now.sizes.map((size, i) => [String(i), label(size)]), String(now.at), 'fam', (value) => {
      // Showing another size is no undo step and doesn't count as a change to be saved.
      editing.show(Number(value));
      rebuild();
      preview.refresh(true);
    });
    marked(choose, 'size').setAttribute('aria-label', t('fam.ed.size'));
    const thick = () =>
      h('label', null, h('span', null, t('fam.ed.wall')), lengthInput(editing.wall, 'famwall', (mm) => {
        // The thickness belongs to the preview, not to the family, so it gets no undo step. After
        // a refused number the rebuild puts the old one back into the box.
        if (mm >= WALL[0] && mm <= WALL[1]) editing.wall = mm;
        else refused();
        rebuild();
        preview.refresh();
      }, { refused }));
    sizeRow.replaceChildren(h('label', null, h('span', null, t('fam.ed.size')), choose), ...(recipe.host === 'wall' ? [thick()] : []));
  };

  const host: TabHost = {
    editing, take, setValue, say, refused, materials, families, inside, selected,
    rebuild: () => {
      // who picks a solid wants to size it
      if (tab === 'solids' && preview.mode === 'size') preview.mode = mode.value = 'solid' as GripMode;
      rebuild();
      preview.refresh();
    },
    // Passes keep on to take and leaves the rename out, since a sketch renames no parameter.
    sketch: (id) => sketch({ editing, label: t('fam.ed.sketch'), take: (result, keep) => take(result, undefined, keep), say, redraw: () => preview.refresh(), finished }, id),
  };

  // Guards against rebuild being called from within itself, as can happen when moving the focus
  // sets off a handler. Such calls only set again, and however many there were, one more round
  // follows at the end.
  let building = false;
  let again = false;
  const rebuild = (): void => {
    if (building) return void (again = true);
    building = true;
    // Read before anything is replaced, because the focused control may be thrown away with its
    // panel. The marker is what finds its successor.
    const focused = (document.activeElement as HTMLElement | null)?.closest<HTMLElement>('[data-role]')?.dataset.role;
    name.value = editing.recipe.name;
    undo.button.disabled = !editing.canUndo;
    redo.button.disabled = !editing.canRedo;
    tabRow.replaceChildren(
      ...tabs.map((each) =>
        h('button', { type: 'button', role: 'tab', 'aria-selected': each === tab, 'data-tab': each, onclick: () => {
          tab = each;
          preview.mode = mode.value = (each === 'grips' ? 'hotspot' : each === 'solids' ? 'solid' : 'size') as GripMode;
          rebuild();
          preview.refresh();
          // The rebuild has replaced the clicked button, and the tabs carry no data-role, so the
          // focus is given to the new one here.
          tabRow.querySelector<HTMLElement>(`[data-tab="${each}"]`)?.focus();
        } }, t(`fam.ed.tab.${each}`)),
      ),
    );
    // Replacing the content can lose the scroll position, so it is kept and put back.
    const top = panel.scrollTop;
    panel.replaceChildren(nameList(editing.recipe), h('div', { class: 'stack' }, panels[tab](host)));
    panel.scrollTop = top;
    rebuildSize();
    // Compares the markers as plain strings instead of building a selector, so a marker may
    // contain quotes or brackets.
    const back = focused === undefined ? null : [...dialog.element.querySelectorAll<HTMLElement>('[data-role]')].find((element) => element.dataset.role === focused);
    if (back && back !== document.activeElement) back.focus();
    building = false;
    if (!again) return;
    again = false;
    rebuild();
  };

  const save = (): boolean => {
    // Nothing to store, also after undoing back to the first step: the window may close without a
    // call of onSave.
    if (!editing.changed) return true;
    // The renames go along so that the receiver can follow a parameter from its old key to the new
    // one. Of the sizes only the altered ones are sent.
    const problem = onSave(editing.recipe, { renamed: editing.now.renamed, sizes: editing.changedSizes() });
    note.textContent = problem;
    return !problem;
  };
  const dialog = openDialog({
    title: t('fam.ed.title'),
    class: 'fam-editor',
    content: [
      h('div', { class: 'fam-left' }, h('div', { class: 'fam-bar' }, name, undo.button, redo.button, mode), preview.element, sizeRow),
      h('div', { class: 'fam-right' }, tabRow, panel, note),
    ],
    buttons: [{ id: '', label: t('shell.cancel'), kind: 'plain' }, { id: 'save', label: t('fam.ed.save') }],
    accept: async (button) => (button === 'save' ? save() : leave()),
  });

  /// Asks before changes are lost.
  const leave = async (): Promise<boolean> => {
    if (!editing.changed) return true;
    // Only the answer 'drop' gives up the changes; any other way out of the question keeps the
    // editor open.
    return (await ask(t('fam.ed.leave.title'), t('fam.ed.leave'), [{ id: '', label: t('fam.ed.leave.stay'), kind: 'plain' }, { id: 'drop', label: t('fam.ed.leave.drop'), kind: 'danger' }])) === 'drop';
  };
  // The question is answered later, but an event can only be stopped at once. So it is always
  // stopped when there are changes, and the window is closed by hand after a yes.
  const guarded = (event: Event) => {
    if (!editing.changed) return;
    event.preventDefault();
    event.stopPropagation();
    void leave().then((yes) => yes && dialog.close());
  };
  dialog.element.addEventListener('cancel', guarded);
  // Listening in the capture phase puts this ahead of the button's ordinary click handlers, which
  // stopPropagation then holds back.
  dialog.element.querySelector('header > .icon-button')?.addEventListener('click', guarded, true);

  // the window's own steps, never the model's
  const keys = (event: KeyboardEvent) => {
    const key = event.key.toLowerCase();
    if (!(event.ctrlKey || event.metaKey) || (key !== 'z' && key !== 'y')) return;
    // Stopped before the check for typing, so that the shortcut doesn't reach the model's undo
    // even from a text box. There the default action is left alone, and the browser undoes the
    // typing itself.
    event.stopPropagation();
    const typing = (event.target as Element).matches('input:not([type="checkbox"]), textarea, select');
    if (typing) return;
    event.preventDefault();
    // Ctrl+Shift+Z repeats a step as well as Ctrl+Y.
    if (key === 'y' || event.shiftKey) redo.go();
    else undo.go();
  };
  addEventListener('keydown', keys, true);
  void dialog.closed.then(() => {
    // Needs the same function and the same capture flag as when it was added, or the listener
    // would outlive the window.
    removeEventListener('keydown', keys, true);
    onClose();
  });

  // The first drawing has to wait until here, as rebuild reads both preview and dialog.
  rebuild();
  preview.refresh(true);
  // The preview is drawn once more when cutting is ready, unless the window was closed in the
  // meantime.
  void readyToCut().then(() => dialog.element.isConnected && preview.refresh());
}
