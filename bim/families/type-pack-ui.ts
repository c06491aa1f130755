/// Taking types along to another project, and bringing them in from one.

import { refuse } from '../../base/refusal';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { lenMark } from '../core/units';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import { selectInput } from '../plan/draw/fields';
import { cleanItem, FORMAT, type LibraryItem } from '../write/library-item';
import { parsed, recordOf } from '../write/rows';
import { familyGroups } from './family-store';
import { CONFLICTS, importTypePack, makeTypePack, packToIfc, readTypePack, typeChoices, type Conflict, type PackSummary, type TypePack } from './type-pack';
import { typeFromLibraryItem, typeToLibraryItem, TYPE_ENDING } from './type-item';

const FILES = [{ description: 'IFC', extensions: ['.ifc', '.json'] }];
/**
 * Each run of characters that file systems refuse becomes one space, and only the ends are
 * trimmed: 'Ext. 24/14' becomes 'Ext. 24 14'.
 */
const fileName = (name: string) => name.replace(/[\\/:*?"<>|]+/g, ' ').trim();

/**
 * Lists the types and families of the model with a box each, and saves the ticked ones either as
 * one IFC pack or, for a single type, as a library item.
 */
export function openSaveTypes(app: HalvynContext, kit: () => DrawKit): void {
  const { t } = app;
  const w = kit().writer();
  const { units } = kit();
  // Holds types and families in one map. Types stand under their bare key and families under
  // 'family ' plus theirs, and `accept` tells them apart by that prefix alone.
  const checks = new Map<string, HTMLInputElement>();
  const row = (key: string, name: string, beside: string) => {
    const box = h('input', { type: 'checkbox' });
    checks.set(key, box);
    return h('label', null, box, h('span', null, name), h('small', null, beside));
  };
  const types = typeChoices(w);
  // Groups without a `fam` have no recipe to pack and get no row.
  const families = [...familyGroups(w).values()].filter(({ fam }) => fam);
  const groups = (['wall', 'floor', 'roof', 'ceiling'] as const).flatMap((kind) => [
    h('h3', null, t(`typepack.of.${kind}`)),
    ...types.filter((type) => type.kind === kind).map(({ key, name, thickness }) => row(key, name, lenMark(thickness, units))),
  ]);
  const usual = (app.cur()?.name ?? '').replace(/\.ifc$/i, '');
  const name = h('input', { class: 'input', value: usual, maxLength: 80, autocomplete: 'off' });
  const error = h('p', { class: 'bad', role: 'alert' });
  openDialog({
    title: t('typepack.save'),
    content: h('div', { class: 'stack' },
      h('p', null, t('typepack.save.about')),
      h('label', { class: 'field' }, h('span', null, t('typepack.name')), name),
      h('div', { class: 'pack-list' }, groups, families.length > 0 && [h('h3', null, t('fam.title')), ...families.map(({ key, name: own }) => row(`family ${key}`, own, ''))]),
      error),
    buttons: [{ id: 'item', label: t('typepack.item') }, { id: 'save', label: t('typepack.save.go') }],
    async accept(button) {
      const chosen = [...checks].filter(([, box]) => box.checked).map(([key]) => key);
      // Refusals and failed downloads both end in the catch below, which shows the words in the
      // dialog and answers false.
      try {
        if (button === 'item') {
          const [key] = chosen;
          // The count is tested first, because with nothing ticked `key` is undefined and
          // `startsWith` would fail on it.
          if (chosen.length !== 1 || key.startsWith('family ')) refuse('typepack.item.err.one');
          // The field starts with the project's name, which says nothing about a single type. Left
          // untouched, it is passed as empty.
          const item = typeToLibraryItem(w, key, { name: name.value === usual ? '' : name.value }); // else by its own name
          await app.host.download(`${JSON.stringify(item, null, 1)}\n`, `${fileName(item.name)}${TYPE_ENDING}`, 'application/json');
          app.status(t('typepack.item.saved', { name: item.name }), false, true);
          return true;
        }
        // The 7 is the length of 'family ' with its space, so the keys reach `makeTypePack` as the
        // model knows them.
        const pack = makeTypePack(w, { keys: chosen.filter((key) => !key.startsWith('family ')), families: chosen.filter((key) => key.startsWith('family ')).map((key) => key.slice(7)), name: name.value });
        await app.host.download(packToIfc(pack), `${fileName(pack.name)}.ifc`, 'application/x-step');
        app.status(t('typepack.saved', { n: pack.types.length + pack.families.length }), false, true);
        return true;
      } catch (problem) {
        error.textContent = wordsOf(problem);
        return false;
      }
    },
  });
}

/**
 * Reads the chosen file into a pack first and opens the dialog only when there is something in it
 * to choose from. The model is not changed before `accept`.
 */
export async function openBringTypes(app: HalvynContext, kit: () => DrawKit): Promise<void> {
  const { t } = app;
  const [file] = await app.host.openFile(FILES);
  // No file means that the choice was called off, so it ends without a message.
  if (!file) return;
  // The ending decides how the file is read: '.json' as the text of one library item, anything
  // else as the bytes of an IFC file.
  const pack = file.name.toLowerCase().endsWith('.json') ? itemPack(await file.text(), file.name) : readTypePack(new Uint8Array(await file.bytes()), file.name);
  const { types, families } = pack;
  if (!types.length && !families.length) return app.status(t('typepack.err.empty', { file: file.name }), true);
  const { units } = kit();
  // The boxes are kept by the type or family object itself, not by key or name, so two entries of
  // the same name each have their own. `accept` must look them up with the same objects.
  const boxes = new Map<unknown, HTMLInputElement>();
  const row = (of: unknown, name: string, beside: string) => {
    const box = h('input', { type: 'checkbox', checked: true });
    boxes.set(of, box);
    return h('label', null, box, h('span', null, name), h('small', null, beside));
  };
  const rows = [
    ...types.map((type) => row(type, [type.recipe.name, ...type.codes].join(' · '), `${lenMark(type.thickness, units)} · ${t('typepack.layers', { n: type.recipe.layers.length })}`)),
    ...families.map((family) => row(family, family.name, t('fam.sizes', { n: family.sizes?.length ?? 0 }))),
  ];
  // The select field writes its choice here and `accept` reads it when the dialog is confirmed, so
  // the last choice counts.
  let conflict: Conflict = 'copy';
  const error = h('p', { class: 'bad', role: 'alert' });
  openDialog({
    title: t('typepack.bring'),
    content: h('div', { class: 'stack' },
      h('p', null, t('typepack.found', { file: file.name })),
      h('div', { class: 'pack-list' }, rows),
      types.some(({ guessed }) => guessed) && h('p', { class: 'muted' }, t('typepack.guessed')),
      h('label', { class: 'field' }, h('span', null, t('typepack.conflict')), selectInput(CONFLICTS.map((each) => [each, t(`typepack.conflict.${each}`)]), conflict, 'conflict', (value) => void (conflict = value as Conflict))),
      error),
    buttons: [{ id: 'add', label: t('typepack.bring.go') }],
    accept() {
      // Only types and families are narrowed down to the ticked ones. The materials stay those of
      // the whole pack.
      const chosen = { ...pack, types: types.filter((type) => boxes.get(type)!.checked), families: families.filter((family) => boxes.get(family)!.checked) };
      if (!chosen.types.length && !chosen.families.length) {
        error.textContent = t('typepack.err.nothing');
        return false;
      }
      // When the commit gives nothing back, `onError` has the place to put the reason, and the
      // false answer below goes with it.
      const done = kit().commit(importTypePack(chosen, { conflict }), { label: pack.name, verb: t('model.verb.added'), onError: (problem) => void (error.textContent = wordsOf(problem)) });
      if (done) app.status(told(done.summary, t), false, true);
      return !!done;
    },
  });
}

/// A single type that was saved as a library item.
function itemPack(text: string, file: string): TypePack {
  const raw = parsed(text);
  // Checked on the raw data, before `cleanItem` makes an item of it, so that JSON of another kind
  // is refused with the file's name.
  if (recordOf(raw).format !== FORMAT) refuse('typepack.err.empty', { file });
  return typeFromLibraryItem(cleanItem(raw));
}

/// "3 added, 1 there already."
function told({ added, copied, replaced, skipped, families }: PackSummary, t: HalvynContext['t']): string {
  // Families count as added, and parts with a zero are left out. Two types and one family added
  // with one type skipped give 3 and 1.
  const counts = { added: added.length + families.length, copied: copied.length, replaced: replaced.length, skipped: skipped.length };
  return `${Object.entries(counts).filter(([, n]) => n).map(([what, n]) => t(`typepack.did.${what}`, { n })).join(', ')}.`;
}

/// Adds a type of the library to the project.
export function addTypeItem(app: HalvynContext, kit: () => DrawKit, item: LibraryItem): void {
  const pack = typeFromLibraryItem(item);
  const done = kit().commit(importTypePack(pack), { label: item.name, verb: app.t('model.verb.added') });
  // Without a given conflict a differing type of the same key is copied, so the message names the
  // copy, such as 'From A (2)'. With no copy made, the list starts with the item's own name.
  if (done) app.status(app.t('typepack.item.added', { name: [...done.summary.copied, item.name][0] }), false, true);
}
