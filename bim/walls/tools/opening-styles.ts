/// The style that picked doors and windows follow, and the project's styles in a dialog.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawKit } from '../../plan/draw/kit';
import type { Operation } from '../../write/operation';
import { fieldsOf, type KindField } from '../openings/kinds';
import { DOOR_TYPES, openingType, openingTypeName, WINDOW_TYPES } from '../openings/opening-types';
import { changeOpening } from '../openings/opening-ops';
import { copyOpeningStyle, deleteOpeningStyle, editOpeningStyle, followStyle, importOpeningStyles, readOpeningStyles, saveOpeningStyle, stylesIn, type OpeningStyle } from '../openings/styles';
import { openingPicture } from './opening-picture';
import './opening-styles.css';

const STYLES_FILE = { description: 'JSON', extensions: ['.json'] };
/**
 * The names are taken in the order they are asked for, so both lists must stay in step.
 */
const [copyIcon, deleteIcon] = iconNames('copy', 'trash');

/**
 * The returned function runs for each selection and answers null where the sections don't apply.
 * It calls `kit()` anew each time, so it works with the kit of that moment.
 */
export function openingStyleSection(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent[] | null {
  const { t } = app;
  return ({ entry, ids, keys }) => {
    const { S, openingsIn, writer, commit } = kit();
    if (entry !== app.cur() || !ids.length || !S.data) return null;
    const wanted = new Set(ids);
    const openings = S.data.openings.filter(({ id }) => wanted.has(id));
    const [first] = openings;
    // Fewer openings than ids means that something else is picked too. Then, as with mixed kinds
    // or a foreign opening, there is no section at all.
    if (!first || openings.length < ids.length || openings.some(({ kind, foreign }) => kind !== first.kind || foreign)) return null;
    // `keys` goes along as the selection, so that the same openings are named as picked after the
    // change.
    const change = (operation: Operation, verb = 'model.verb.changed') => commit(operation, { label: t(`ostyle.${first.kind}`), verb: t(verb), select: keys });
    const styles = readOpeningStyles(writer()).filter(({ kind }) => kind === first.kind);
    // Openings that all follow no style count as the same too, and then show the choice for none.
    const same = openings.every(({ style }) => style === first.style);
    // Only null stops the saving. A name that was emptied and confirmed still goes on to
    // `saveOpeningStyle`.
    const save = async () => {
      const name = await ask(t('ostyle.save'), t('ostyle.name'), first.typeName, t('ostyle.save.go'));
      if (name !== null) change(saveOpeningStyle(first.guid, name));
    };
    // The section starts folded when the first opening follows no style. If the styles differ, the
    // value is empty and `mixed` tells this apart from following none.
    const style: SectionContent = {
      id: 'opening-style',
      title: t('ostyle.title'),
      folded: !first.style,
      rows: [{
        label: t('ostyle.follows'),
        value: same ? first.style : '',
        mixed: !same,
        choices: [{ value: '', label: t('ostyle.none') }, ...styles.map(({ id, name }) => ({ value: id, label: name }))],
        // The choice for none has an empty value, so `followStyle` gets an empty id when the
        // openings are to stop following a style.
        edit: (id) => change(followStyle(openings.map(({ guid }) => guid), id)),
      }],
      element: h('div', { class: 'opening-style-buttons' },
        openings.length === 1 && h('button', { type: 'button', class: 'button small', onclick: () => void save() }, t('ostyle.save')),
        h('button', { type: 'button', class: 'button small', onclick: () => void openStyles(app, kit) }, t('ostyle.all'))),
    };
    const type = openingType(first.typeKey);
    const wall = S.data.walls.find(({ guid }) => guid === first.wallGuid);
    // The picture draws one opening by its type and the thickness of its wall, so it needs exactly
    // one opening, a known type and a wall that is found. In the other cases the style section
    // stands alone.
    if (openings.length > 1 || !type || !wall || first.library || !openingsIn(wall).length) return [style];
    // A zone fixes both the face and the hand, and both go into one operation, so a pick is a
    // single change.
    const turn = openingPicture(first, type, wall.t, ({ face, hand }) => change(changeOpening(first.guid, { face, hand })));
    return [{ id: 'opening-turn', title: t('opv.title'), element: turn }, style];
  };
}

/// Asks for a line of text; null when the dialog was left.
async function ask(title: string, label: string, start: string, go: string): Promise<string | null> {
  const input = h('input', { class: 'input', value: start, maxLength: 60, autocomplete: 'off' });
  const dialog = openDialog({ title, size: 'small', content: h('label', { class: 'field' }, h('span', null, label), input), buttons: [{ id: 'ok', label: go }] });
  // The name offered is selected, so typing replaces it.
  input.select();
  // `closed` gives the id of the button that was used. Anything but `ok` counts as leaving, while
  // an empty text confirmed with `ok` comes back as an empty string, not as null.
  return (await dialog.closed) === 'ok' ? input.value : null;
}

async function confirmDelete({ name }: OpeningStyle, n: number, t: HalvynContext['t']): Promise<boolean> {
  const dialog = openDialog({ title: t('ostyle.delete'), size: 'small', content: h('p', null, t('ostyle.delete.q', { name, n })), buttons: [{ id: 'delete', label: t('ostyle.delete'), kind: 'danger' }] });
  // Leaving the dialog in another way than by its delete button means no.
  return (await dialog.closed) === 'delete';
}

/// A control for one of the settings that the kind of a style has.
function numberInput({ k, kind, start, min = 0, max = Infinity, options = [], label }: KindField, given: number | string | undefined, set: (value: number | string) => unknown, { t, status }: HalvynContext): HTMLElement {
  // Only a missing setting takes the start value: a given 0 or empty string is kept.
  const value = given ?? start;
  const refused = () => status(t('model.err.length'), true);
  if (kind === 'choice') {
    // Texts that start with `okind.` are keys to translate. Others are shown as they are.
    const choices = options.map(([each, text]) => [each, text.startsWith('okind.') ? t(text) : text] as const);
    // A select gives strings, so where the start value is a number the choice is turned back into
    // one, and the setting keeps its kind of value.
    return optionField(t(label), selectInput(choices, String(value), `ostyle-${k}`, (next) => set(typeof start === 'number' ? Number(next) : next)));
  }
  // A minimum of 0 is split in two: zero is allowed by itself, and other lengths start at 1. With
  // `min` 0 this gives least 1 and zero true; with `min` 50, least 50 and zero false.
  if (kind === 'len') return optionField(t(label), lengthInput(Number(value), `ostyle-${k}`, set, { least: min || 1, zero: !min, refused }));
  const input = h('input', { value: String(value), inputMode: 'numeric', autocomplete: 'off', size: 3 });
  input.addEventListener('change', () => {
    // `Number('')` is 0, which would pass where the minimum is 0. A blank is therefore made NaN,
    // and the next line refuses it.
    const count = input.value.trim() ? Number(input.value) : Number.NaN;
    if (Number.isInteger(count) && count >= min && count <= max) return set(count);
    // A refused entry, such as 2.5 or a count above `max`, gives way to the value that the control
    // was built with.
    input.value = String(value);
    return refused();
  });
  return optionField(t(label), h('span', { class: 'unit-input' }, input));
}

/// The project's styles, each with its sizes and the number of doors or windows that follow it.
export function openStyles(app: HalvynContext, kit: () => DrawKit): Promise<unknown> {
  const { t, status, host, cur } = app;
  const list = h('div', { class: 'opening-styles-list', role: 'table' });
  // Every change in this dialog goes through here. The list is built again after the commit, so
  // names, sizes and counts come from the project and not from what was typed.
  const write = (operation: Operation, label: string) => {
    kit().commit(operation, { label, verb: t('model.verb.changed') });
    fill();
  };
  // `uses` was counted when the row was built. As each write builds the rows again, the question
  // names the count that the list shows.
  const remove = async (style: OpeningStyle, uses: number) => {
    if (await confirmDelete(style, uses, t)) write(deleteOpeningStyle(style.id), style.name);
  };
  // Gives one element, or two when the type has settings of its own, which is why `fill` flattens
  // the rows.
  const row = (style: OpeningStyle, uses: number): HTMLElement[] => {
    const { id, name, kind, typeKey, detail } = style;
    // Only the properties that changed are handed over, so each field can write without knowing
    // the others.
    const edit = (changes: Parameters<typeof editOpeningStyle>[1]) => write(editOpeningStyle(id, changes), name);
    const named = h('input', { class: 'input', value: name, maxLength: 60, ariaLabel: t('ostyle.name') });
    // `change` fires when the field is left or Enter is pressed, not at each letter. That matters
    // because writing replaces the whole row, with the field in it.
    named.addEventListener('change', () => edit({ name: named.value }));
    const types = (kind === 'door' ? DOOR_TYPES : WINDOW_TYPES).map((type) => [type.key, openingTypeName(type)] as const);
    const sizeInput = (key: 'width' | 'height' | 'sill') => {
      // Doors have no sill field, but the empty cell keeps the columns after it in line with the
      // head.
      if (key === 'sill' && kind === 'door') return h('span');
      const field = lengthInput(style[key], `ostyle-${key}`, (mm) => edit({ [key]: mm }), { least: 100, zero: key === 'sill', refused: () => status(t('model.err.length'), true) });
      const input = field.querySelector('input')!;
      input.placeholder = t('ostyle.size.none');
      input.ariaLabel = t(`opening.${key}`);
      // an emptied field leaves the size to each opening
      input.addEventListener('change', (event) => {
        if (input.value.trim()) return;
        // This listener is set for the capture phase to come before the one that reads a length.
        // Stopping the event here keeps that one from refusing the blank.
        event.stopImmediatePropagation();
        edit({ [key]: null });
      }, { capture: true });
      return field;
    };
    const button = (label: string, picture: string, run: () => unknown) => h('button', { type: 'button', class: 'button quiet small', title: label, ariaLabel: label, onclick: run }, icon(picture));
    // The settings depend on the type, so `typeKey` has to be one that `openingType` knows.
    // Choosing another type writes and so builds the row again with the settings of the new one.
    const kinds = fieldsOf(openingType(typeKey)!).map((field) => numberInput(field, detail[field.k], (value) => edit({ detail: { [field.k]: value } }), app));
    const main = h('div', { role: 'row' },
      named, selectInput(types, typeKey, 'ostyle-type', (key) => edit({ typeKey: key })), sizeInput('width'), sizeInput('height'), sizeInput('sill'), h('span', { class: 'uses' }, t('ostyle.uses', { n: uses })),
      h('span', null, button(t('ostyle.copy'), copyIcon, () => write(copyOpeningStyle(id), name)), button(t('ostyle.delete'), deleteIcon, () => remove(style, uses))));
    return [main, ...(kinds.length ? [h('div', { class: 'kinds' }, ...kinds)] : [])];
  };
  // Reads the openings and styles anew on each call and swaps the children of `list`. The element
  // itself stays, so the open dialog shows the new rows without being opened again.
  const fill = () => {
    const openings = kit().S.data?.openings ?? [];
    const styles = readOpeningStyles(kit().writer());
    list.replaceChildren(
      ...(styles.length
        ? [
            h('div', { role: 'row', class: 'head' }, ...['ostyle.name', 'opening.type', 'opening.width', 'opening.height', 'opening.sill'].map((key) => h('span', null, t(key))), h('span'), h('span')),
            ...styles.flatMap((style) => row(style, openings.filter((each) => each.style === style.id).length)),
          ]
        : [h('p', null, t('ostyle.empty'))]),
    );
  };
  /// Styles of another project, which it saved to a file.
  const take = async () => {
    // When no file is chosen, `file` is undefined and the import ends without a message.
    const [file] = await host.openFile([STYLES_FILE]);
    if (!file) return;
    const given = stylesIn(await file.text());
    if (!given.length) return status(t('ostyle.import.none'), true);
    // Styles count as known by kind and name without regard to case: `door Oak` matches `door
    // oak`, but a window named Oak does not.
    const own = new Set(readOpeningStyles(kit().writer()).map(({ kind, name }) => `${kind} ${name.toLowerCase()}`));
    const known = given.filter(({ kind, name }) => own.has(`${kind} ${name.toLowerCase()}`)).length;
    // The question is asked only if at least one name is known. Without a clash there is nothing
    // to replace, so `both` is taken at once.
    const answer = known
      ? await openDialog({
          title: t('ostyle.import'), size: 'small', content: h('p', null, t('ostyle.import.known', { n: known })),
          buttons: [{ id: 'both', label: t('ostyle.import.both'), kind: 'plain' }, { id: 'replace', label: t('ostyle.import.replace') }],
        }).closed
      : 'both';
    // If the dialog was left, `answer` is neither of the two, and nothing is written.
    if (answer === 'both' || answer === 'replace') write(importOpeningStyles(given, answer), t('ostyle.all'));
  };
  const give = () => {
    // The ids are left out, so the file holds what the styles are and not how this project refers
    // to them.
    const styles = readOpeningStyles(kit().writer()).map(({ id: _, ...style }) => style);
    if (!styles.length) return status(t('ostyle.empty'), true);
    // `House.ifc` is saved as `House styles.json`. Without a name, or with nothing before the
    // ending, it becomes `project styles.json`.
    return host.download(JSON.stringify({ styles }, null, 1), `${(cur()?.name ?? '').replace(/\.ifc$/i, '') || 'project'} styles.json`, 'application/json');
  };
  const files = h('div', { class: 'opening-style-buttons' },
    h('button', { type: 'button', class: 'button small', onclick: () => void take() }, t('ostyle.import')),
    h('button', { type: 'button', class: 'button small', onclick: () => void give() }, t('ostyle.export')));
  // The list has to be filled once by hand, since otherwise only a write fills it.
  fill();
  return openDialog({ title: t('ostyle.all'), size: 'wide', content: [list, files], buttons: [{ id: 'close', label: t('shell.close'), kind: 'plain' }] }).closed;
}
