/// The editor of floor, roof and ceiling types. A type is saved for all that have it, or as a new one, which the
/// picked elements take.

import { refuse } from '../../base/refusal';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { wordsOf } from '../core/words-of';
import { readMaterials } from '../model/project/materials';
import type { DrawKit } from '../plan/draw/kit';
import { selectInput } from '../plan/draw/fields';
import { lenMark } from '../core/units';
import { ELEMENT_KINDS, elementTypes, typeTotal, type ElementKind, type ElementType } from './element-types';
import { createLayers } from './layers-ui';
import { newTypes } from './type-field-ui';
import { saveElementType, typedElements } from './type-ops';

/**
 * Resolves when the dialog is closed. `kind`, `source` and `fresh` are the state that the fields,
 * the texts and `save` share.
 */
export async function openElementTypes(kit: DrawKit, wanted?: ElementKind): Promise<void> {
  const { t, units, writer, kb } = kit;
  // Kept as long as the dialog is open. `save` compares its file with the one in force by then.
  const w = writer();
  const all = typedElements(w);
  const picked = all.filter(({ id }) => kit.selectedKeys().includes(kb + id));
  // The kind asked for wins, then that of the first picked element, then floors.
  let kind = wanted ?? picked[0]?.kind ?? 'floor';
  // Has no value until `start` has run; `tell`, `newName` and `drawFields` all read it.
  let source: ElementType;
  let fresh = false; // saved as a new type

  const types = () => elementTypes(w, kind);
  const chosen = () => picked.filter((one) => one.kind === kind);
  const name = h('input', { class: 'input', autocomplete: 'off', maxLength: 100 });
  const effects = h('p', { class: 'muted' });
  const problem = h('p', { class: 'muted', role: 'alert' });
  // `tell` is wrapped in a function because it is declared further down; naming it here directly
  // would throw. The layers of all kinds go into the materials, since the kind can be switched
  // while this editor stays.
  const layers = createLayers(readMaterials(w, ELEMENT_KINDS.flatMap((each) => elementTypes(w, each).flatMap((type) => type.layers as never[]))), () => tell(), () => (problem.textContent = t('model.err.length')));

  // Counts up from 2 until the name is free within the kind: with 'Slab' and 'Slab 2' there, a
  // copy of 'Slab' becomes 'Slab 3'.
  const newName = () => {
    const taken = new Set(types().map((type) => type.name));
    for (let n = 2; ; n++) if (!taken.has(`${source.name} ${n}`)) return `${source.name} ${n}`;
  };
  // Says how many elements a save would touch: those that have the type, or for a new one the
  // picked ones of this kind. It also clears the last problem, so it runs after each edit.
  const tell = () => {
    const n = fresh ? chosen().length : all.filter(({ typeKey }) => typeKey === source.key).length;
    effects.textContent = `${lenMark(typeTotal({ layers: layers.layers }), units)}. ${t(!fresh ? 'eltype.effects.all' : n ? 'eltype.effects.new' : 'eltype.effects.next', { n })}`;
    problem.textContent = '';
  };
  const open = (type: ElementType) => {
    source = type;
    name.value = fresh ? newName() : type.name;
    layers.open(type.layers);
    tell();
  };
  const fields = h('div', { class: 'types-fields' });
  const field = (label: string, control: HTMLElement) => h('label', null, h('span', null, t(label)), control);
  const drawFields = () => {
    const list = types();
    fields.replaceChildren(
      field('eltype.for', selectInput(ELEMENT_KINDS.map((each) => [each, t(`eltype.of.${each}`)]), kind, 'et-kind', (value) => {
        // The types belong to a kind, so another kind starts over with a type of its own. Whether
        // to save as new stays as chosen.
        kind = value as ElementKind;
        start();
      })),
      field('eltype.type', selectInput(list.map((type) => [type.key, type.name]), source.key, 'et-type', (key) => open(list.find((type) => type.key === key)!))),
      field('assembly.save', selectInput([['all', t('eltype.save.all')], ['new', t('assembly.save.new')]], fresh ? 'new' : 'all', 'et-scope', (value) => {
        // Switching the scope sets the name again, and what was typed there is replaced.
        fresh = value === 'new';
        name.value = fresh ? newName() : source.name;
        tell();
      })),
      field('assembly.name', name),
    );
  };
  // Prefers the type of the first picked element, then the one chosen for new elements, then the
  // first of the list. `open` goes first because `drawFields` reads the source that it sets.
  const start = () => {
    const key = chosen()[0]?.typeKey || newTypes[kind];
    open(types().find((type) => type.key === key) ?? types()[0]);
    drawFields();
  };
  const save = (): boolean => {
    // A new type gets a random key behind its kind, and `starter` is left out of what is written.
    const { starter: _, ...type } = { ...source, key: fresh ? `${kind}-${crypto.randomUUID()}` : source.key, name: name.value.trim(), layers: layers.layers };
    // The check runs inside the operation, so that its refusal reaches `onError` and is shown in
    // the dialog.
    const done = kit.commit((editor) => {
      if (writer().file !== w.file) refuse('assembly.changed');
      return saveElementType(type, fresh ? chosen().map(({ guid }) => guid) : [])(editor);
    }, { label: type.name, verb: t('model.verb.changed'), onError: (error) => void (problem.textContent = wordsOf(error)) });
    // With nothing picked to take it, the new type becomes the choice for the next elements of its
    // kind.
    if (done && fresh && !chosen().length) newTypes[kind] = type.key;
    return !!done;
  };

  start();
  await openDialog({
    title: t('eltype.title'),
    size: 'wide',
    class: 'types-dialog',
    content: [fields, layers.element, effects, problem],
    buttons: [{ id: 'cancel', label: t('shell.cancel'), kind: 'plain' }, { id: 'save', label: t('assembly.go') }],
    // A failed save gives false, which keeps the dialog open with the problem in view.
    accept: (button) => button !== 'save' || save(),
  }).closed;
}
