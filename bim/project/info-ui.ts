/// The dialog for project information. Every change is one undo step at once; afterwards the dialog shows what
/// the model says. Fields move by dragging, and by keys through their menus.

import { ask, openDialog, type Dialog } from '../../shell/dialogs/dialog';
import { menu, type MenuItem } from '../../shell/dialogs/menu';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { wordsOf } from '../core/words-of';
import type { HalvynContext } from '../core/state';
import { nextTurn } from '../ifc/api';
import { ModelWriter } from '../write/writer';
import type { IfcEditor } from '../model/editor';
import { clearValuesOp, INFO_KINDS, isCore, limitOf, LIMITS, readProjectInfo, saveInfoOp, type InfoField, type InfoGroup, type InfoKind, type ProjectInfo } from '../model/project/info';
import { addField, infoCsv, moveField, readInfoCsv, readValue, removeField, stepField, withValue } from './info-table';
import { inTurn, keepTyping, onNewValue } from '../core/keep-typing';
import './info.css';

/**
 * Shows the project information as groups of fields and writes each edit to the model. `info` is
 * the state that all parts share: `read` fills it from the model, `render` draws it, and the
 * functions of the info table work out a changed copy of it. `commit` saves such a copy through
 * `change`, which then reads and draws again, so the screen follows the model and not the edit.
 * Edits, undo and redo all pass through `turn`.
 */
const [undoIcon, redoIcon, addIcon, moreIcon, gripIcon] = iconNames('arrow-back-up', 'arrow-forward-up', 'plus', 'dots', 'grip-vertical');

const CSV = { description: 'CSV', extensions: ['.csv', '.txt'] };
const MOST_BYTES = 5e6; // of a table

export function openProjectInfo(app: HalvynContext): Dialog {
  // Replaced as a whole and never changed in place, so `attempt` can tell by identity whether
  // there is anything to save.
  let info: ProjectInfo = { groups: [] };
  const turn = inTurn();
  let focusKey = ''; // field that gets the focus with the next drawing, when no other has it
  const list = h('div', { class: 'info-groups' });
  const step = (id: string, name: string) =>
    h('button', { type: 'button', class: 'icon-button', 'aria-label': t(id), 'data-tip': t(id), onclick: () => void run(id) }, icon(name, 'small'));
  const undo = step('edit.undo', undoIcon);
  const redo = step('edit.redo', redoIcon);
  const more = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('pi.more'), 'data-tip': t('pi.more'), 'aria-haspopup': 'menu', onclick: () => void moreMenu() }, icon(moreIcon, 'small'));
  const tools = h(
    'div',
    { class: 'line info-tools' },
    h('button', { type: 'button', class: 'button', onclick: () => void askField() }, icon(addIcon, 'small'), t('pi.add')),
    h('span', { class: 'grow' }),
    undo,
    redo,
    more,
  );
  const dialog = openDialog({
    title: t('pi.title'),
    content: [tools, list],
    buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }],
    note: ' ',
    size: 'wide',
    class: 'project-info',
  });
  // The `!` relies on the dialog having a note in its footer, which is why a blank `note` is
  // passed above.
  const message = dialog.element.querySelector<HTMLElement>('footer > .note')!;
  message.setAttribute('role', 'status');
  const say = (text: string, bad = false) => {
    message.textContent = text;
    message.classList.toggle('bad', bad);
  };

  const read = () => {
    // Both `!` need an open model with its `mid`; the command that opens this dialog is blocked
    // without a model.
    const { api, mid, W } = app.cur()!.editor;
    info = readProjectInfo(new ModelWriter(W, api, mid!));
  };
  /// Runs a change of the model and shows what the model says then.
  const change = async (work: (editor: IfcEditor) => unknown): Promise<boolean> => {
    // Stands until the edit has run. If `app.edit` never calls the function, this text is what
    // gets shown, and the change counts as failed.
    let problem = t('busy.wait');
    await nextTurn(); // a field tells of its change before the focus goes on
    await app.edit((editor) => {
      try {
        work(editor);
        problem = '';
      } catch (error) {
        problem = wordsOf(error);
        // Passed on so that `app.edit` learns of the failure too; the words for the person are
        // kept before that.
        throw error;
      }
    });
    // Done after a failure as well, so `info` and the fields match the model whether or not the
    // change went in.
    read();
    say(problem, !!problem);
    render();
    return !problem;
  };
  const commit = (next: ProjectInfo, verb: string) => change((editor) => editor.modelChange(saveInfoOp(next), { label: t('pi.label'), verb: t(verb) }));
  /// The same for a table that is worked out first, which may refuse. Without one nothing happens.
  const attempt = (verb: string, work: () => ProjectInfo | null): Promise<void> =>
    turn(async () => {
      try {
        // `work` runs here and not at the caller, so it starts from the `info` that earlier edits
        // have left. Null or the same object means that nothing changes: stepping the last field
        // down gives null and leaves no undo step.
        const changed = work();
        if (changed && changed !== info) await commit(changed, verb);
      } catch (error) {
        // A refusal is only told. Nothing is drawn again, so the fields stay as they are on the
        // screen.
        say(wordsOf(error), true);
      }
    });
  const run = (id: string) =>
    turn(async () => {
      // Undo and redo change the model without going through `change`, so reading and drawing
      // again has to be done here; the message of an earlier edit is cleared with it.
      await app.commands.execute(id);
      read();
      say('');
      render();
    });
  const move = (key: string, group: string, index?: number) => {
    // Set before the change, because the drawing at its end uses the key up.
    focusKey = key;
    return attempt('pi.verb.move', () => moveField(info, key, group, index));
  };
  const stepBy = (key: string, by: -1 | 1) => {
    focusKey = key;
    return attempt('pi.verb.move', () => stepField(info, key, by));
  };

  // ---- drawing

  const render = () => {
    const top = dialog.content.scrollTop;
    // Must come before the old fields are replaced, since focus goes with them; `restore` then
    // works on the new ones. The scroll position is carried over in the same way.
    const restore = keepTyping(list, focusKey);
    focusKey = '';
    list.replaceChildren(...info.groups.map(groupOf));
    dialog.content.scrollTop = top;
    restore();
    // Without an editor both buttons are disabled too, as a missing length counts as nothing to
    // undo.
    undo.disabled = !app.ST.editor?.changes.length;
    redo.disabled = !app.ST.editor?.undone.length;
  };

  const groupOf = (group: InfoGroup) => {
    const { id, name, fields, foreign } = group;
    const section = h('section', { class: foreign ? 'foreign' : '' }, h('h3', null, name, foreign && h('span', { class: 'badge' }, t('pi.foreign'))), h('div', { class: 'info-fields' }, fields.map((field) => fieldOf(group, field))));
    // Foreign groups take no drops, in line with `moveField`, which gives null for them.
    if (!foreign) takeDrops(section, id, fields);
    return section;
  };

  const fieldOf = (group: InfoGroup, field: InfoField) => {
    const { key, name, kind, unread } = field;
    // Core fields and those of foreign groups get no grip and no menu, because moving or removing
    // them is turned down by the table functions anyway.
    const fixed = isCore(key) || group.foreign;
    const id = `info-${key}`;
    const label = h('label', { for: id, 'data-tip': t('pi.key', { key }) }, name);
    if (fixed) return h('div', { class: `info-field ${kind}` }, h('div', { class: 'line' }, label), valueInput(group, field, id));
    const grip = h('span', { class: 'grip', draggable: true, 'aria-hidden': 'true', 'data-tip': t('pi.field.drag') }, icon(gripIcon, 'small'));
    grip.ondragstart = (event) => {
      event.dataTransfer!.setData('text/x-info-field', key);
      event.dataTransfer!.effectAllowed = 'move';
      // `place` is declared further down; this runs only once a drag starts, when it has long been
      // set.
      event.dataTransfer!.setDragImage(place, 0, 0);
    };
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('pi.field.menu', { name }), 'aria-haspopup': 'menu', onclick: () => void fieldMenu(button, group, field) }, icon(moreIcon, 'small'));
    // `data-place` is what a drop looks for. Core fields don't carry it, so a field dropped on one
    // of them goes to the end of the group.
    const place = h(
      'div',
      { class: `info-field ${kind}${unread === undefined ? '' : ' bad'}`, 'data-place': key },
      h('div', { class: 'line' }, grip, label, button),
      valueInput(group, field, id),
      unread !== undefined && h('small', null, field.value === null ? t('pi.unread', { value: unread }) : t('pi.unread.long')),
    );
    return place;
  };

  const valueInput = ({ foreign }: InfoGroup, field: InfoField, id: string): HTMLElement => {
    const { key, kind, value } = field;
    const set = (text: string) => {
      focusKey = key;
      // `readValue` is called inside the function given to `attempt`, so its refusal is caught
      // there and told, such as letters in a number field.
      return attempt('pi.verb.value', () => withValue(info, key, readValue(field, text)));
    };
    if (kind === 'yesno') {
      const choices = [['', t('pi.empty')], ['yes', t('pi.yes')], ['no', t('pi.no')]];
      // Null is tested first, so that an empty field and a stored no stay apart: null gives the
      // empty choice, false gives `no`.
      const now = value === null ? '' : value ? 'yes' : 'no';
      const select = h('select', { id, class: 'select', 'data-field': key }, choices.map(([each, text]) => h('option', { value: each, selected: each === now }, text)));
      select.onchange = () => void set(select.value);
      return select;
    }
    const text = value === null ? '' : String(value);
    const maxLength = limitOf(kind);
    // `data-field` carries the key by which `askField` finds the input of a field it has just
    // added.
    const common = { id, class: 'input', 'data-field': key, defaultValue: text, maxLength, disabled: foreign ?? false };
    // a stored text that is no day can't stand in a date field
    const date = kind === 'date' && (!text || /^\d{4}-\d\d-\d\d$/.test(text));
    // A number is typed into a text input with a decimal keypad. An input of type `number` reports
    // an empty value for what it can't parse, and `readValue` would take that as clearing the
    // field instead of refusing it.
    const input =
      kind === 'longtext'
        ? h('textarea', { ...common, rows: 2 })
        : h('input', { ...common, type: date ? 'date' : kind === 'link' ? 'url' : 'text', inputMode: kind === 'number' ? 'decimal' : '', autocomplete: 'off', spellcheck: false });
    onNewValue(input, () => void set(input.value));
    return input;
  };

  /// Fields dropped on a group stand before the field under the pointer, else last.
  const takeDrops = (section: HTMLElement, group: string, fields: InfoField[]) => {
    // The pointer is mostly over a label or input, so the search climbs from there to the field
    // around it.
    const placeAt = (event: DragEvent) => (event.target as Element).closest<HTMLElement>('[data-place]');
    const mark = (place: Element | null) => {
      // At most one place is marked: the mark goes from all others, and null takes it away
      // everywhere. The section itself can carry it, for a drop at the end.
      for (const each of list.querySelectorAll('.before')) each.classList.toggle('before', each === place);
      place?.classList.add('before');
    };
    section.ondragover = (event) => {
      // While a drag is under way browsers tell only the types of its data, not the content, so
      // the key can't be checked here. Without `preventDefault` the drop wouldn't be allowed.
      if (!event.dataTransfer?.types.includes('text/x-info-field')) return;
      event.preventDefault();
      mark(placeAt(event) ?? section);
    };
    section.ondragleave = () => mark(null);
    section.ondrop = (event) => {
      event.preventDefault();
      mark(null);
      const key = event.dataTransfer?.getData('text/x-info-field') ?? '';
      const before = placeAt(event)?.dataset.place;
      // `moveField` counts places after taking the field out, so the index must be counted the
      // same way. With A, B, C, D and B dropped on D, the rest is A, C, D and the index 2, which
      // gives A, C, B, D; counted with B it would be 3, and B would land behind D.
      const others = fields.filter((field) => field.key !== key);
      // A field dropped on itself stays where it is. A drop beside the fields passes no index,
      // which means last.
      if (before !== key) void move(key, group, before ? others.findIndex((field) => field.key === before) : undefined);
    };
  };

  // ---- menus

  const fieldMenu = (anchor: Element, group: InfoGroup, { key, name }: InfoField) => {
    // Tries the step without saving it, so the menu and the action follow the same rule. The blank
    // blocks the entry without giving a reason.
    const blocked = (by: -1 | 1) => (stepField(info, key, by) ? '' : ' ');
    const others = info.groups.filter((other) => !other.foreign && other.id !== group.id);
    menu(anchor, name, [
      { label: t('pi.field.up'), why: blocked(-1), action: () => stepBy(key, -1) },
      { label: t('pi.field.down'), why: blocked(1), action: () => stepBy(key, 1) },
      ...others.map((other, at): MenuItem => ({ label: t('pi.field.to', { group: other.name }), line: !at, action: () => move(key, other.id) })),
      { label: t('pi.field.remove'), line: true, action: () => attempt('pi.verb.remove', () => removeField(info, key)) },
    ]);
  };

  const moreMenu = () =>
    menu(more, '', [
      { label: t('pi.csv.in'), icon: 'upload', action: () => openCsv() },
      { label: t('pi.csv.out'), icon: 'download', action: () => csvOut() },
      { label: t('pi.clear'), line: true, icon: 'eraser', action: () => clear() },
    ]);

  const clear = async () => {
    const answer = await ask(t('pi.clear.ask'), t('pi.clear.text'), [{ id: 'no', label: t('shell.cancel'), kind: 'plain' }, { id: 'clear', label: t('pi.clear.go'), kind: 'danger' }]);
    // Goes to `change` directly and not through `commit`, because the clearing is an operation on
    // the model itself, with no table worked out first.
    if (answer === 'clear') await turn(() => change((editor) => editor.modelChange(clearValuesOp(), { label: t('pi.label'), verb: t('pi.verb.clear') })));
  };

  const csvOut = async () => {
    // A model named `tower.ifc` gives a file name that starts with `tower`, without the old
    // extension in the middle.
    const name = `${app.cur()!.name.replace(/\.ifc$/i, '')} ${t('pi.csv.file')}.csv`;
    await app.host.download(`\ufeff${infoCsv(info)}`, name, 'text/csv;charset=utf-8').catch((error: unknown) => say(wordsOf(error), true));
  };
  const openCsv = async () => {
    const [file] = await app.host.openFile([CSV]);
    if (file) await csvIn(file);
  };
  const csvIn = async (file: { size: number | null; text(): Promise<string> }) => {
    try {
      if ((file.size ?? 0) > MOST_BYTES) return say(t('pi.err.csv'), true);
      // Rows that can't be taken don't stop the others. With 8 values changed and 2 rows refused,
      // the 8 are saved as one undo step and the message gives that number with the first refusal.
      const { info: next, changed, errors } = readInfoCsv(await file.text(), info);
      const [first] = errors.map(wordsOf);
      if (!changed) return say(first ?? t('pi.csv.none'), !!first);
      // The message comes after the commit, because `change` sets its own and would wipe an
      // earlier one. After a failed commit its problem text is left standing.
      if (await turn(() => commit(next, 'pi.verb.csv'))) say([t('pi.csv.done', { n: changed }), first].filter(Boolean).join(' '), !!first);
    } catch (error) {
      say(wordsOf(error), true);
    }
  };

  const askField = async () => {
    const groups = info.groups.filter((group) => !group.foreign);
    const name = h('input', { class: 'input', maxLength: LIMITS.name, autocomplete: 'off' });
    const group = h('input', { class: 'input', maxLength: LIMITS.name, autocomplete: 'off', value: groups[0].name });
    group.setAttribute('list', 'info-group-names');
    const kind = h('select', { class: 'select' }, INFO_KINDS.map((each) => h('option', { value: each }, t(`pi.kind.${each}`))));
    const problem = h('p', { class: 'info-problem', role: 'status' });
    const field = (label: string, control: HTMLElement, hint?: string) => h('label', { class: 'field' }, h('span', null, t(label)), control, hint && h('small', null, t(hint)));
    let made: { info: ProjectInfo; key: string } | null = null;
    await openDialog({
      title: t('pi.add.title'),
      size: 'small',
      content: h(
        'div',
        { class: 'stack' },
        field('pi.add.name', name),
        field('pi.add.group', group, 'pi.add.group.hint'),
        field('pi.add.kind', kind),
        h('datalist', { id: 'info-group-names' }, groups.map((each) => h('option', { value: each.name }))),
        problem,
      ),
      buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'add', label: t('pi.add.go') }],
      accept(button) {
        if (button !== 'add') return true;
        try {
          // Only works the new table out, so a refusal such as a duplicate name can be shown in
          // this dialog and corrected. The model is written after the dialog has closed.
          made = addField(info, group.value, name.value, kind.value as InfoKind);
          return true;
        } catch (error) {
          problem.textContent = wordsOf(error);
          name.focus();
          return false;
        }
      },
    }).closed;
    // Still null when the dialog was left without adding.
    if (!made) return;
    // The cast is needed because TypeScript doesn't follow the assignment inside `accept` and
    // would take `made` for null here.
    const { info: next, key } = made as { info: ProjectInfo; key: string };
    focusKey = key;
    await turn(() => commit(next, 'pi.verb.add'));
    // The field exists only after the commit has drawn the list again; if that failed there is
    // none, and nothing scrolls.
    list.querySelector(`[data-field="${key}"]`)?.scrollIntoView({ block: 'nearest' });
  };

  // Reading comes first, since `render` draws only what `info` holds, and that starts out empty.
  read();
  render();
  list.querySelector('input')?.focus();
  return dialog;
}
