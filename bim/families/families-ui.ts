/// The Families panel: what the model has, each with a picture and its sizes, and everything that can be done with them.

import { inputParams, paramLabel, sizeParams, sizeValues, type FamilyRecipe, type Value, type Values } from '../../engines/family';
import { csvText } from '../../base/csv';
import { openDialog } from '../../shell/dialogs/dialog';
import { menu } from '../../shell/dialogs/menu';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { askText } from '../core/ask-ui';
import type { HalvynContext } from '../core/state';
import { fmtLen, getDisplayUnits } from '../core/units';
import { wordsOf } from '../core/words-of';
import { readMaterials } from '../model/project/materials';
import type { DrawKit } from '../plan/draw/kit';
import type { Operation, OpResult } from '../write/operation';
import type { LibraryItem } from '../write/library-item';
import type { ModelWriter } from '../write/writer';
import { valueControl } from './editor/controls-ui';
import { readFamilyElements } from './family-elements';
import { familyFile, familyLibrary, LIBRARY_ENDING, libraryText, readFamilyLibrary } from './family-files';
import { familyPicture } from './family-mesh';
import { dependentsOf, duplicateFamily, importFamilies, importSizes, newFamily, newSize, removeFamily, removeSizes, renameFamily, renameSize, saveFamily, setFamilyDetail } from './family-ops';
import { DETAIL_CHOICES, elementsOfType, evalCtx, familyDetail, familyFor, familyGroups, sizesOf, type FamilyGroup, type SizeType } from './family-store';
import { foreignFamilies, type ForeignFamily } from './foreign';
import { CATEGORIES, categoryKeyOf, categoryOfClass } from './hosts';
import { takeFamily } from './placing-ui';
import { sizesToCsv } from './size-table';
import { dragToPlace } from '../library/drag-ui';
import { itemOfElement } from '../library/from-model';
import { listOnline, loadOnline } from '../library/online';
import { solidPicture } from '../library/pictures-ui';
import { holdItem } from '../library/placing-ui';
import { starters } from './starters';

const [plusIcon, editIcon, dotsIcon, inIcon, outIcon, cloudIcon, selectIcon] = iconNames('plus', 'pencil', 'dots', 'upload', 'download', 'cloud', 'pointer');
const JSON_FILES = [{ description: 'JSON', extensions: ['.json'] }];
const TABLES = [{ description: 'CSV', extensions: ['.csv', '.tsv', '.txt'] }];

export interface FamiliesPanel {
  element: HTMLElement;
  actions: HTMLElement[];
  /**
   * Does nothing while the element is hidden or no model is open, so call it again once the panel
   * is shown.
   */
  refresh(): void;
  /**
   * `size` is the guid of a size, which then leads the list that the editor gets.
   */
  edit(key: string, size?: string): void;
}

/**
 * Builds the panel once; later redraws replace just the children of `list`. What stays between
 * them is which rows are open, the drawn pictures and the two filter fields, while families, sizes
 * and counts are read from the model anew at each refresh. Changes go through commit, which
 * refreshes after success, so an action need not redraw the list itself.
 */
export function createFamiliesPanel(app: HalvynContext, kit: () => DrawKit): FamiliesPanel {
  const { t } = app;
  // rowOf and foreignRow share this set. It sits outside the rows because refresh builds those
  // anew, and they would otherwise close each time.
  const open = new Set<string>(); // families whose sizes are shown
  const pictures = new Map<string, HTMLCanvasElement>();

  /// One undo step. It gives what the operation gave, or says why not.
  const commit = <R extends OpResult>(operation: Operation<R>, label: string, verb: string, problem?: (text: string) => void): R | null => {
    // `onError` goes along just when the caller has its own place to show the words; otherwise the
    // failure is left to the kit's commit. The result is falsy when nothing was done, and callers
    // use that to skip their follow-up.
    const done = kit().commit(operation, { label, verb: t(verb), ...(problem && { onError: (error: unknown) => problem(wordsOf(error)) }) });
    if (done) refresh();
    return done as R | null;
  };

  const picture = (w: ModelWriter, family: FamilyRecipe, values: Values): HTMLCanvasElement => {
    // The key holds all that changes the drawing: another revision, other values or another detail
    // level gives a new key and so a new picture, while a refresh without such a change reuses the
    // canvas.
    const key = JSON.stringify([family.key, family.revision, values, familyDetail(w)]);
    const canvas = pictures.get(key) ?? solidPicture(() => familyPicture(family, values, evalCtx(w)));
    // The test comes before the set, so the map is emptied once it holds 201 pictures and starts
    // again with the current one. Canvases already standing in rows are not touched; they are just
    // drawn anew when next asked for.
    if (pictures.size > 200) pictures.clear();
    pictures.set(key, canvas);
    return canvas;
  };

  // The counts in the rows come from the model, so the list is drawn again after takeFamily has
  // finished.
  const take = async (key: string, size?: string) => {
    await takeFamily(app, kit, key, size);
    refresh();
  };

  // Hands back the card it was given, so that the call can stand inside the h() that builds a row.
  const draggable = (key: string, card: HTMLElement, size?: string) => {
    dragToPlace(card, kit, () => take(key, size), () => app.status(t('lib.drop.where'), true));
    return card;
  };

  const edit = (key: string, size?: string) => {
    const w = kit().writer();
    const recipe = familyFor(w, key);
    if (!recipe) return;
    const all = sizesOf(w, key);
    // The asked size moves to the front and the others keep their order: with A, B, C and B asked
    // for, the editor gets B, A, C.
    const sizes = size ? [...all.filter(({ guid }) => guid === size), ...all.filter(({ guid }) => guid !== size)] : all;
    const inside = dependentsOf(w, key);
    // What the editor may offer besides this family: readable recipes with host 'none', without
    // the family itself and without those that dependentsOf names. A family that came to contain
    // itself would be a ring, and saving one is refused.
    const families = [...familyGroups(w).values()].flatMap(({ key: other, name, fam }) => (fam && other !== key && fam.host === 'none' && !inside.includes(other) ? [{ key: other, name, recipe: fam }] : []));
    // The editor's code is loaded when it is first opened. It works on a clone of the recipe, so
    // what is typed there reaches the model through onSave alone, and closing without saving
    // leaves the recipe as it was.
    void import('./editor/editor-ui').then(({ openFamilyEditor }) =>
      openFamilyEditor({
        recipe: structuredClone(recipe),
        sizes: sizes.map(({ guid, name, values }) => ({ guid, name, values })),
        ctx: evalCtx(w),
        materials: materialsOf(w),
        families,
        inside,
        // Gives '' when the save went through and the words of the refusal otherwise. This relies
        // on commit calling its problem function before it returns.
        onSave(edited, edits) {
          let problem = '';
          commit(saveFamily(edited, edits), edited.name, 'model.verb.changed', (text) => void (problem = text));
          return problem;
        },
        onClose: refresh,
      }),
    );
  };

  const create = () => {
    const name = h('input', { class: 'input', value: t('fam.new.name'), maxLength: 80, autocomplete: 'off', autofocus: true });
    const kind = h('select', { class: 'select' }, CATEGORIES.map(({ key }) => new Option(t(`fam.cat.${key}`), key)));
    const error = h('p', { class: 'bad', role: 'alert' });
    openDialog({
      title: t('fam.new'),
      size: 'small',
      content: h('div', { class: 'stack' }, h('label', { class: 'field' }, h('span', null, t('fam.name')), name), h('label', { class: 'field' }, h('span', null, t('fam.category')), kind), error),
      buttons: [{ id: 'make', label: t('fam.new.make') }],
      // A refusal puts its words in the dialog's own error line and gives false; a family that was
      // made gives true.
      accept() {
        const made = commit(newFamily({ name: name.value, category: kind.value }), name.value.trim(), 'model.verb.made', (text) => void (error.textContent = text));
        if (made) {
          // commit has already redrawn the list by now, so the row shows as open at the next
          // refresh, which closing the editor brings.
          open.add(made.key);
          // Put off to a microtask so that accept returns to this dialog before the editor starts
          // to open.
          queueMicrotask(() => edit(made.key));
        }
        return !!made;
      },
    });
  };

  const addSize = (family: FamilyRecipe, from: Values) => {
    // A copy of its own, because the fields below write into it. `from` belongs to an existing
    // size and must stay as it is.
    const values: Record<string, Value> = { ...sizeValues(family, from) };
    const w = kit().writer();
    const error = h('p', { class: 'bad', role: 'alert' });
    const name = h('input', { class: 'input', maxLength: 80, autocomplete: 'off', placeholder: t('fam.size.auto') });
    // Each control writes its accepted value into the shared `values` and clears the error. A
    // refused entry sets just the error, so `values` keeps the last accepted one, and that is what
    // accept would save.
    const fields = sizeParams(family).map((param) =>
      h('label', { class: 'field' }, h('span', null, paramLabel(param)), valueControl(param, values[param.key], { marker: param.key, materials: materialsOf(w), refused: () => void (error.textContent = t('model.err.length')) }, (value) => {
        values[param.key] = value;
        error.textContent = '';
      })),
    );
    openDialog({
      title: t('fam.size.new.title', { name: family.name }),
      size: 'small',
      content: h('div', { class: 'stack' }, fields, h('label', { class: 'field' }, h('span', null, t('fam.size.name')), name), error),
      buttons: [{ id: 'make', label: t('fam.size.make') }],
      accept: () => !!commit(newSize(family.key, { name: name.value, values }), family.name, 'model.verb.changed', (text) => void (error.textContent = text)),
    });
  };

  // Serves families and sizes alike: the caller hands in a function that makes the operation once
  // the new name is known.
  const rename = (title: string, value: string, operation: (name: string) => Operation) =>
    askText({
      title, label: t('fam.name'), value, longest: 80, cancel: t('shell.cancel'), yes: t('fam.rename'),
      take(text) {
        let problem = text ? '' : t('fam.err.name');
        // An unchanged name ends without a commit and so leaves no empty undo step; an empty one
        // was already answered with an error above.
        if (text && text !== value) commit(operation(text), text, 'model.verb.renamed', (why) => void (problem = why));
        return problem;
      },
    });

  /// The text of a file that the person chooses. It is read before anything changes: what is busy takes no change.
  const chosenText = async (kinds: typeof TABLES): Promise<{ name: string; text: string } | null> => {
    // The cast keeps the type wide. With a plain null TypeScript would narrow the variable to
    // null, as it doesn't follow the assignment inside the callback.
    let chosen = null as { name: string; text: string } | null;
    await app.guard(async () => {
      // An empty choice leaves `file` undefined, and the caller then gets null and stops without a
      // message.
      const [file] = await app.host.openFile(kinds);
      if (file) chosen = { name: file.name, text: await file.text() };
    });
    return chosen;
  };
  const fromTable = async (family: FamilyRecipe) => {
    const file = await chosenText(TABLES);
    if (!file) return;
    // Rows that match an existing size are skipped and counted: with a size of Width 100 in the
    // model, a table with the widths 400 and 100 gives added 1 and skipped 1.
    const done = commit(importSizes(family.key, file.text), file.name, 'model.verb.changed', (why) => app.status(why, true));
    if (done) app.status(t('fam.csv.done', { n: done.added, skipped: done.skipped }), false, true);
  };
  const download = (text: string, name: string, type: string) => app.host.download(text, fileName(name), type);

  const familyMenu = (button: Element, { key, name, fam }: FamilyGroup, sizes: readonly SizeType[]) => {
    // rowOf draws no menu button for a family without a recipe; the test also narrows `fam` for
    // the actions below.
    if (!fam) return;
    menu(button, '', [
      { label: t('fam.size.new'), action: () => addSize(fam, sizes[0]?.values ?? {}) },
      { label: t('fam.csv.in'), action: () => fromTable(fam) },
      { label: t('fam.csv.out'), action: () => app.guard(() => download(sizesToCsv(fam, sizes), `${name}.csv`, 'text/csv')) },
      { label: t('fam.rename'), line: true, action: () => rename(t('fam.rename.title', { name }), name, (text) => renameFamily(key, text)) },
      { label: t('fam.dup'), action: () => commit(duplicateFamily(key, { name: t('fam.dup.name', { name }) }), name, 'model.verb.made') },
      { label: t('fam.file.out'), action: () => app.guard(() => download(`${JSON.stringify(familyFile(kit().writer(), key), null, 2)}\n`, `${name}.wjfamily.json`, 'application/json')) },
      { label: t('fam.delete'), line: true, action: () => commit(removeFamily(key), name, 'model.verb.deleted') },
    ]);
  };
  const sizeMenu = (button: Element, { key, name }: FamilyGroup, size: SizeType) =>
    menu(button, '', [
      { label: t('fam.size.edit'), action: () => edit(key, size.guid) },
      { label: t('fam.rename'), action: () => rename(t('fam.rename.title', { name: size.name }), size.name, (text) => renameSize(size.guid, text)) },
      { label: t('fam.size.delete'), line: true, action: () => commit(removeSizes([size.guid]), `${name} ${size.name}`, 'model.verb.deleted') },
    ]);

  const words = h('input', { class: 'input', type: 'search', placeholder: t('fam.search'), 'aria-label': t('fam.search'), oninput: () => refresh() });
  const kinds = h('select', { class: 'select', 'aria-label': t('fam.category'), onchange: () => refresh() }, new Option(t('fam.all'), ''), CATEGORIES.map(({ key }) => new Option(t(`fam.cat.${key}`), key)));
  // Just this element is refilled by refresh. The search field and the category choice stay
  // outside it, so typing keeps its focus while the results change.
  const list = h('div', { class: 'fam-results' });

  // The click event is passed on because the menus need the pressed button, its currentTarget, to
  // open at.
  const small = (label: string, drawing: string, run: (event: MouseEvent) => unknown) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: run }, icon(drawing, 'small'));
  const rowOf = (w: ModelWriter, group: FamilyGroup): HTMLElement => {
    const { key, name, fam, errors } = group;
    const sizes = sizesOf(w, key);
    // Lines up with `sizes` by index: counts[i] is shown beside size i, and the sum goes in the
    // head.
    const counts = sizes.map(({ id }) => elementsOfType(w, id).length);
    const placed = counts.reduce((sum, n) => sum + n, 0);
    // Without a readable recipe there is nothing to draw, place or edit, so the row gives just the
    // name and the number of errors.
    if (!fam) return h('div', { class: 'fam-item' }, h('b', null, name), h('span', { class: 'bad' }, t('fam.unread', { why: errors.length })));
    const shown = open.has(key);
    const toggle = () => {
      // Set.delete tells whether the key was there, so one line toggles: an open row is closed,
      // and a closed one gets false and is added.
      if (!open.delete(key)) open.add(key);
      refresh();
    };
    // The first size stands for the family in the picture; with no sizes the recipe is drawn from
    // an empty set of values.
    const head = h('button', { type: 'button', class: 'fam-head', 'aria-expanded': shown, onclick: toggle }, picture(w, fam, sizes[0]?.values ?? {}), h('span', null, h('b', null, name), h('small', null, `${t(`fam.cat.${categoryKeyOf(fam)}`)} · ${t('fam.sizes', { n: sizes.length })}${placed ? ` · ${t('fam.placed', { n: placed })}` : ''}`)));
    const rows = sizes.map((size, i) =>
      h('li', null,
        draggable(key, h('button', { type: 'button', class: 'fam-place', 'data-tip': `${t('fam.place.tip')}\n${valuesText(fam, size.values, t)}`, onclick: () => void take(key, size.guid) }, icon(plusIcon, 'small'), h('span', null, size.name), counts[i] > 0 && h('small', null, String(counts[i]))), size.guid),
        small(t('fam.size.more', { name: size.name }), dotsIcon, (event) => sizeMenu(event.currentTarget as Element, group, size)),
      ),
    );
    return h('div', { class: 'fam-item', 'data-family': key },
      h('div', { class: 'fam-line' }, head, small(t('fam.edit', { name }), editIcon, () => edit(key)), small(t('fam.more', { name }), dotsIcon, (event) => familyMenu(event.currentTarget as Element, group, sizes))),
      shown && h('ul', null, rows, h('li', null, h('button', { type: 'button', class: 'button small quiet', onclick: () => addSize(fam, sizes[0]?.values ?? {}) }, t('fam.size.new')))),
    );
  };

  /// Things of another program: another one like them is placed as a library item.
  const foreignRow = ({ key, name, cls, sizes }: ForeignFamily): HTMLElement => {
    const shown = open.has(key);
    const toggle = () => {
      if (!open.delete(key)) open.add(key);
      refresh();
    };
    const placed = sizes.reduce((sum, { elements }) => sum + elements.length, 0);
    // `id` is an element of the size whose like is wanted. The model UI is asked first through
    // placeLibrary; if it does not take the item, holdItem takes it up with the kit instead.
    const like = (id: number) => {
      const held = itemOfElement(kit().writer(), id);
      const { item, meta: { library, sha256, sourceFile, stretch } } = held;
      if (!app.ST.modelUi!.placeLibrary({ item, library, sha256, sourceFile, stretch })) holdItem(app, kit, held);
    };
    // The app's selection counts ids from the kit's `kb`, while the model's readers give bare ids,
    // so the offset is added here.
    const select = (elements: readonly number[]) => app.select(elements.map((id) => kit().kb + id), { frame: true });
    return h('div', { class: 'fam-item foreign' },
      h('div', { class: 'fam-line' },
        h('button', { type: 'button', class: 'fam-head', 'aria-expanded': shown, onclick: toggle }, h('span', null, h('b', null, name), h('small', null, `${t(`fam.cat.${categoryOfClass(cls)}`)} · ${t('fam.sizes', { n: sizes.length })} · ${t('fam.placed', { n: placed })}`))),
        small(t('fam.foreign.select', { name }), selectIcon, () => select(sizes.flatMap(({ elements }) => elements)))),
      shown && h('ul', null, sizes.map((size) => h('li', null,
        h('button', { type: 'button', class: 'fam-place', 'data-tip': t('fam.foreign.like'), onclick: () => app.guard(() => like(size.elements[0])) }, icon(plusIcon, 'small'), h('span', null, size.name), h('small', null, String(size.elements.length))),
        small(t('fam.foreign.select', { name: size.name }), selectIcon, () => select(size.elements))))));
  };

  const fits = (name: string, category: string) => {
    const text = `${name} ${t(`fam.cat.${category}`)}`.toLocaleLowerCase();
    // Every typed word must occur somewhere in the name or the translated category, in any order.
    // An empty search splits into one empty word, which each text includes, so it lets everything
    // through; a trailing space does no harm for the same reason.
    return (!kinds.value || kinds.value === category) && words.value.toLocaleLowerCase().split(/\s+/).every((word) => text.includes(word));
  };
  const refresh = () => {
    // Building the rows reads the model and draws pictures, so a hidden panel skips it.
    if (!element.checkVisibility() || !app.cur()) return;
    const w = kit().writer();
    // Kept unfiltered, since two later steps ask about the whole model: whether a starter's name
    // is taken, and whether there are any families at all.
    const groups = [...familyGroups(w).values()];
    // A family without a recipe has no category to read, so it is filed under 'generic' and can
    // still be found.
    const own = groups.filter(({ name, fam }) => fits(name, fam ? categoryKeyOf(fam) : 'generic')).sort((a, b) => a.name.localeCompare(b.name));
    // A starter disappears as soon as the model has a family of exactly its name, even when the
    // filter hides that family.
    const ready = starters().filter((family) => fits(family.name, categoryKeyOf(family)) && !groups.some(({ name }) => name === family.name));
    const others = foreignFamilies(w).filter(({ name, cls }) => fits(name, categoryOfClass(cls))).sort((a, b) => a.name.localeCompare(b.name));
    const cards = ready.map((family) => draggable(family.key, h('button', { type: 'button', class: 'library-card', onclick: () => void take(family.key) }, picture(w, family, {}), h('span', null, family.name))));
    list.replaceChildren(
      ...(groups.length ? own.map((group) => rowOf(w, group)) : [h('div', { class: 'empty' }, icon('components'), h('p', null, t('fam.empty')), h('button', { type: 'button', class: 'button primary', onclick: create }, t('fam.new')))]),
      ...(others.length ? [h('h3', null, t('fam.foreign')), ...others.map(foreignRow)] : []),
      ...(cards.length ? [h('h3', null, t('fam.ready')), h('div', { class: 'library-cards' }, cards)] : []),
    );
  };

  const bringIn = async () => {
    const file = await chosenText(JSON_FILES);
    if (!file) return;
    let raw: unknown;
    try {
      raw = JSON.parse(file.text);
    } catch {
      return app.status(t('fam.err.notlibrary'), true);
    }
    const library = readFamilyLibrary(raw);
    // A file may also hold one family instead of a library. That is tried just when the reader
    // says it is no library at all; a library with a bad entry fails with another key and is
    // reported.
    const single = !library.ok && library.key === 'fam.err.notlibrary' && typeof raw === 'object' && raw !== null && (raw as FamilyRecipe).format === 'orvane-family';
    if (!library.ok && !single) return app.status(t(library.key), true);
    const recipes = library.ok ? library.list : [raw];
    const done = commit(importFamilies(recipes), file.name, 'model.verb.added', (why) => app.status(why, true));
    if (done) app.status(t('fam.import.done', { n: done.keys.length }), false, true);
  };
  /// Families that the library service offers.
  const fromLibrary = async () => {
    const { entries } = await listOnline({ kind: 'family', per: 100 });
    if (!entries.length) return app.status(t('fam.lib.none'), true);
    const boxes = entries.map(() => h('input', { type: 'checkbox' }));
    const error = h('p', { class: 'bad', role: 'alert' });
    openDialog({
      title: t('fam.lib.title'),
      size: 'small',
      content: h('div', { class: 'stack' }, h('div', { class: 'stack fam-offered' }, entries.map(({ name, maker }, i) => h('label', { class: 'field check' }, boxes[i], h('span', null, [name, maker].filter(Boolean).join(' · '))))), error),
      buttons: [{ id: 'add', label: t('fam.item.add') }],
      async accept() {
        try {
          // One download that fails rejects them all, so nothing is imported halfway. Boxes and
          // entries share their index.
          const loaded = await Promise.all(entries.filter((_, i) => boxes[i].checked).map((entry) => loadOnline(entry)));
          // With nothing ticked the dialog is simply accepted, and the model stays unchanged.
          if (!loaded.length) return true;
          const done = commit(importFamilies(loaded.map(({ item }) => item.family)), loaded[0].item.name, 'model.verb.added', (why) => void (error.textContent = why));
          if (done) app.status(t('fam.import.done', { n: done.keys.length }), false, true);
          return !!done;
        } catch (problem) {
          error.textContent = wordsOf(problem);
          return false;
        }
      },
    });
  };
  const saveAll = async () => {
    // "House.IFC" becomes "House". A model without a name gives '', and the file then takes the
    // translated fallback name below.
    const name = (app.cur()?.name ?? '').replace(/\.ifc$/i, '');
    const library = familyLibrary(kit().writer(), name);
    if (!library.families.length) return app.status(t('fam.err.nolibrary'), true);
    await download(libraryText(library), `${library.name || t('fam.savelib.name')}${LIBRARY_ENDING}`, 'application/json');
    app.status(t('fam.savelib.done', { n: library.families.length }), false, true);
  };
  /// How many of each stand in the model, as a table.
  const saveList = async () => {
    const rows = new Map<string, [string, string, string, number]>();
    for (const { category, family, size } of readFamilyElements(kit().writer())) {
      // The list follows the category choice of the panel, but not the search words.
      if (kinds.value && kinds.value !== category) continue;
      // As JSON the three parts stay apart: 'a' with 'bc' and 'ab' with 'c' would run together if
      // they were just joined.
      const key = JSON.stringify([category, family, size]);
      const row = rows.get(key) ?? [t(`fam.cat.${category}`), familyFor(kit().writer(), family)?.name ?? '', size, 0];
      // A new row starts at 0, so its first element makes it 1. Three elements of one size end as
      // one row with 3.
      row[3]++;
      rows.set(key, row);
    }
    if (!rows.size) return app.status(t('fam.list.none'), true);
    await download(`${t('fam.sched.head')}\r\n${csvText([...rows.values()])}`, `${t('fam.list.title')}.csv`, 'text/csv');
  };
  const more = (event: MouseEvent) => {
    // Read when the menu opens, so the check mark stands at the level that holds now.
    const detail = familyDetail(kit().writer());
    menu(event.currentTarget as Element, '', [
      { label: t('fam.import'), icon: inIcon, action: bringIn },
      { label: t('fam.lib'), icon: cloudIcon, action: () => app.guard(fromLibrary) },
      { label: t('fam.savelib'), icon: outIcon, action: () => app.guard(saveAll) },
      { label: t('fam.list.save'), icon: outIcon, action: () => app.guard(saveList) },
      ...DETAIL_CHOICES.map((level, i) => ({ label: t(`fam.detail.${level}`), line: !i, checked: level === detail, action: () => commit(setFamilyDetail(level), t('fam.detail'), 'model.verb.changed') })),
    ]);
  };

  const action = (label: string, drawing: string, run: (event: MouseEvent) => unknown) => h('button', { type: 'button', class: 'icon-button', 'aria-label': label, 'data-tip': label, onclick: run }, icon(drawing));
  const element = h('div', { class: 'fam-browser' }, h('div', { class: 'library-search' }, words, kinds), list);
  // Waits until the caller has the element and could put it in the page; before that it isn't
  // visible and refresh would return at once.
  queueMicrotask(refresh);
  return { element, actions: [action(t('fam.new'), plusIcon, create), action(t('fam.panel.more'), dotsIcon, more)], refresh, edit };
}

/**
 * Pairs of id and name for the material fields. If the materials can't be read the list is empty,
 * so the editor and the size dialog still open.
 */
const materialsOf = (w: ModelWriter): (readonly [string, string])[] => {
  try {
    return readMaterials(w).map(({ id, name }) => [id, name] as const);
  } catch {
    return []; // said where the library is edited
  }
};

/**
 * Each run of characters that file systems refuse becomes one space: "Desk 1600/800.csv" is saved
 * as "Desk 1600 800.csv".
 */
const fileName = (name: string): string => name.replace(/[\\/:*?"<>|]+/g, ' ').trim();

/// A size in words: "Width 900, Glazed yes".
function valuesText(family: FamilyRecipe, values: Values, t: HalvynContext['t']): string {
  const units = getDisplayUnits();
  // Parameters keep the recipe's order, and those without an entry in `values` are left out. The
  // test is for the key, so a value of 0 or false is still shown.
  return inputParams(family)
    .filter(({ key }) => key in values)
    .map((param) => {
      const value = values[param.key];
      // Lengths follow the display units, yes/no and fill values are translated, and an angle of
      // 30 reads "30°". Other kinds are shown as they are.
      const shown = param.kind === 'length' ? fmtLen(Number(value), units) : param.kind === 'yesno' ? t(value ? 'fam.yes' : 'fam.no') : param.kind === 'angle' ? `${value}°` : param.kind === 'fill' ? t(`fam.fill.${value}`) : String(value);
      return `${paramLabel(param)} ${shown}`;
    })
    .join(', ');
}

/// Adds a family of the library to the project.
export function addFamilyItem(app: HalvynContext, kit: () => DrawKit, item: LibraryItem): void {
  // Commits without the panel, so no list is refreshed here, and without an onError, so a refusal
  // is left to the kit.
  const done = kit().commit(importFamilies([item.family]), { label: item.name, verb: app.t('model.verb.added') });
  if (done) app.status(app.t('fam.import.done', { n: done.keys.length }), false, true);
}
