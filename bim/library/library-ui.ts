/// The Library panel: pictures of what can be placed, by kind or by name, and items from files. While something is
/// being swapped, a choice takes its place.

import { menu } from '../../shell/dialogs/menu';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { classLabel } from '../core/class-names';
import { noLevels, startBuilding } from '../core/start-building';
import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { ownCards } from './own-ui';
import { fmtLen, getDisplayUnits, lenMark } from '../core/units';
import { INCH, isMetric, type DisplayUnit } from '../../shell/units/display';
import { onUnitsChange } from '../../shell/units/preferences';
import { bodyBox } from '../write/library-item';
import { CATEGORIES, facesOf, heldOf, itemOf, MODELS, modelName, type Category, type Model, type Size } from './furniture';
import { dragToPlace } from './drag-ui';
import { otherCards, type OtherCards } from './other-cards';
import { solidPicture, type Pictured } from './pictures-ui';
import type { HeldItem } from './placed';
import { holdItem, type ItemSizes } from './placing-ui';
import { compareSides, describeItem, describePlaced } from './swap-check';
import { swapPlaced } from './swap-ui';
import { symbolCards } from './symbol-cards-ui';

/**
 * The names are taken apart by position, so their order has to follow that of the arguments.
 */
const [fileIcon, swapIcon, onlineIcon, moreIcon] = iconNames('file-import', 'replace', 'cloud', 'dots');

const OWN = 'own'; // the kind of what the person keeps

/// A model as its picture shows it, from the front and a little from the right.
function picturedOf(model: Model): Pictured | null {
  // A model that names no first size is pictured in the one at index 0.
  const size = model.sizes[model.first ?? 0];
  const { body } = itemOf(model, size);
  const box = bodyBox(body);
  if (body?.type !== 'mesh' || !box) return null;
  const { colours, of } = facesOf(model, size);
  // One mesh for each colour, all on the same positions. Three indices in a row make a triangle,
  // so index 7 belongs to triangle 2, and the colour number in of[2] decides which mesh gets it.
  const meshes = colours.map((rgb, colour) => ({ pos: body.positions, idx: body.indices.filter((_, i) => of[Math.floor(i / 3)] === colour), rgb, alpha: 1, solid: true }));
  // The box is given as its low corner and then its high one, hence the sums.
  return { meshes, box: [box.x, box.y, box.z ?? 0, box.x + box.w, box.y + box.d, (box.z ?? 0) + box.h], from: { yaw: -30, pitch: 26 } };
}

/// Where things are measured in feet, they come in whole inches.
const sizeIn = (size: Size, units: DisplayUnit): Size => {
  // 600 mm is 23.6 inches, which becomes 24 and so 609.6 mm.
  const whole = (mm: number) => Math.round(mm / INCH) * INCH;
  return isMetric(units) ? size : [whole(size[0]), whole(size[1]), whole(size[2])];
};

export interface LibraryPanel {
  element: HTMLElement;
  /**
   * These buttons are not part of the element; whoever shows the panel has to put them somewhere.
   */
  actions: HTMLElement[];
  focus(): void;
  /**
   * To be called when the swap target is set from outside, since nothing here watches it.
   */
  refresh(): void;
  /// Shows what the person keeps as it is by now.
  reload(): Promise<void>;
}

/**
 * Builds the panel once and keeps its elements. Typing or choosing a kind runs draw, which puts
 * existing cards into the list; a click on a model's card runs take, which either swaps or hands
 * the item over for placing.
 */
export function createLibraryPanel(app: HalvynContext, kit: () => DrawKit): LibraryPanel {
  const { t, ST } = app;
  const chosen = new Map<string, number>(); // the size of a model that was placed last

  // Goes through the same rounding as the size texts, so what is placed has the size that was
  // shown.
  const held = (model: Model, size: Size): HeldItem => heldOf(model, sizeIn(size, getDisplayUnits()));
  const sizeText = (size: Size) => {
    const units = getDisplayUnits();
    const [w, d, z] = sizeIn(size, units);
    return `${fmtLen(w, units)} × ${fmtLen(d, units)} × ${lenMark(z, units)}`;
  };
  const take = async (model: Model) => {
    // A model without levels gets its building first. The text that comes back is the reason why
    // that failed, and an empty one lets the choice go on.
    const missing = noLevels(app) ? await startBuilding(app) : '';
    if (missing) return app.status(missing, true);
    const at = chosen.get(model.key) ?? model.first ?? 0;
    const first = held(model, model.sizes[at]);
    // A swap is done at once in the size chosen last; the list of sizes below is for placing only.
    if (ST.swapTarget) return swapPlaced(app, kit(), ST.swapTarget, first);
    const sizes: ItemSizes = {
      choices: model.sizes.map((size, i) => [String(i), sizeText(size)]),
      value: String(at),
      // The value is the index of a size as text, as in the choices above. It is remembered, so
      // the next take of this model starts from it.
      take(value) {
        chosen.set(model.key, Number(value));
        return held(model, model.sizes[Number(value)]);
      },
    };
    holdItem(app, kit, first, sizes);
  };
  // draw is declared further down, so it is wrapped: the name is looked up when a change calls it,
  // not now.
  const own = ownCards(app, kit, () => draw());

  /// What would change if an item took the place of the one that is being swapped.
  const differs = h('ul', { class: 'library-differs', hidden: true });
  // Does nothing unless something is being swapped and the model still has a product of that guid.
  const compare = (held: HeldItem) => {
    const { writer, units } = kit();
    const id = ST.swapTarget ? writer().productByGuid(ST.swapTarget.guid) : null;
    if (id === null) return;
    const diffs = compareSides(describePlaced(writer(), id), describeItem(held.item));
    const lines = diffs.map(({ what, name, from, to, level }) => {
      // Numbers are lengths and are shown in display units, 0 included. Of the texts only a class
      // gets a label, and an empty one becomes a dash.
      const said = (value: string | number) => (typeof value === 'number' ? lenMark(value, units) : (value && what === 'class' ? classLabel(value) : value) || '–');
      return h('li', { class: level === 'stop' ? 'bad' : '' }, t(`swapcheck.${what}`, { name: what === 'size' ? t(`swapcheck.dim.${name}`) : name, from: said(from), to: said(to) }));
    });
    differs.replaceChildren(h('li', null, h('b', null, held.item.name)), ...(lines.length ? lines : [h('li', null, t('swapcheck.same'))]));
    differs.hidden = false;
  };

  const card = (model: Model): HTMLElement => {
    const name = modelName(model);
    const element = h('button', { type: 'button', class: 'library-card', 'data-item': model.key, 'data-tip': `${name}\n${model.sizes.map(sizeText).join('\n')}`, onclick: () => void take(model) }, solidPicture(() => picturedOf(model)), h('span', null, name));
    // The target is looked up at each call, since cards outlive a swap. The size compared is the
    // one that a click would take.
    const look = () => void (ST.swapTarget && compare(held(model, model.sizes[chosen.get(model.key) ?? model.first ?? 0])));
    element.addEventListener('pointerenter', look);
    // Brings the comparison to those who go through the cards by keyboard.
    element.addEventListener('focus', look);
    dragToPlace(element, kit, () => take(model), () => app.status(t('lib.drop.where'), true));
    return element;
  };
  // Each card is made once and then moved in and out of the list, so its picture and listeners
  // stay with it.
  const cards = new Map(MODELS.map((model) => [model, card(model)]));

  const words = h('input', { class: 'input', type: 'search', placeholder: t('library.search'), 'aria-label': t('library.search'), oninput: () => draw() });
  // The empty value stands for all kinds. The array is kept because the options are put together
  // again when other sources arrive.
  const ownKinds = [new Option(t('library.all'), ''), new Option(t('library.own'), OWN), ...CATEGORIES.map((each) => new Option(t(`library.cat.${each}`), each))];
  const kinds = h('select', { class: 'select', 'aria-label': t('library.kind'), onchange: () => draw() }, ownKinds);
  const list = h('div', { class: 'library-list' });
  // One slot for each source, so their order in the list doesn't depend on which loads first.
  const others: OtherCards[][] = [];
  const swapping = h('div', { class: 'notice library-swap', hidden: true });
  const draw = () => {
    // An empty field splits into one empty word, which the filter drops; with no words left,
    // everything fits.
    const asked = words.value.toLocaleLowerCase().split(/\s+/).filter(Boolean);
    const fits = (model: Model) => {
      // The category is searched too, so its name finds all its models. Every word must occur, in
      // whatever order.
      const text = `${modelName(model)} ${t(`library.cat.${model.category}`)}`.toLocaleLowerCase();
      return (!kinds.value || model.category === kinds.value) && asked.every((word) => text.includes(word));
    };
    const found = MODELS.filter(fits);
    // A category without a match leaves no heading behind.
    const group = (category: Category) => {
      const own = found.filter((model) => model.category === category);
      return own.length ? [h('h3', null, t(`library.cat.${category}`)), h('div', { class: 'library-cards' }, own.map((model) => cards.get(model)!))] : [];
    };
    // These cards are left out while something is being swapped.
    const beside = others.flat().flatMap(({ id, title, cards: own }) => {
      const shown = own.filter(({ name }) => (!kinds.value || kinds.value === id) && asked.every((word) => `${name} ${title}`.toLocaleLowerCase().includes(word)));
      return shown.length && !ST.swapTarget ? [h('h3', null, title), h('div', { class: 'library-cards' }, shown.map(({ element }) => element))] : [];
    });
    // What the person keeps is asked for anew at each draw and is searched by name alone.
    const mine = !kinds.value || kinds.value === OWN ? own.cards().filter(({ name }) => asked.every((word) => name.toLocaleLowerCase().includes(word))) : [];
    const first = mine.length ? [h('h3', null, t('library.own')), h('div', { class: 'library-cards' }, mine.map(({ element }) => element))] : [];
    list.replaceChildren(...(found.length || beside.length || mine.length ? [...first, ...CATEGORIES.flatMap(group), ...beside] : [h('div', { class: 'empty' }, icon('armchair'), h('p', null, t('lib.empty.nomatch')))]));
  };
  // Brings the notice in line with the swap target. The comparison is hidden, as it may tell of an
  // earlier target.
  const refresh = () => {
    const target = ST.swapTarget;
    swapping.hidden = !target;
    differs.hidden = true;
    const stop = () => {
      ST.swapTarget = null;
      refresh();
    };
    if (target) swapping.replaceChildren(icon(swapIcon), h('div', null, h('b', null, t('swapcheck.title', { name: target.name })), h('span', null, t('library.swap.hint'))), h('button', { type: 'button', class: 'button small', onclick: stop }, t('shell.cancel')));
  };
  // Sizes are worked out when a card is taken, so after a change of units only the tips, which
  // hold finished text, need renewal.
  onUnitsChange(() => {
    for (const [model, element] of cards) element.dataset.tip = `${modelName(model)}\n${model.sizes.map(sizeText).join('\n')}`;
  });
  // A source may answer at once or later; Promise.resolve takes both. The list is usable meanwhile
  // and is drawn again as each one arrives.
  for (const [i, source] of [...otherCards, () => symbolCards(app, () => draw())].entries()) {
    others[i] = [];
    void Promise.resolve(source(app, kit)).then((more) => {
      others[i] = more;
      // The options of the sources are made anew, which would lose a choice among them, so the
      // value is noted and set again.
      const chosen = kinds.value;
      kinds.replaceChildren(...ownKinds, ...others.flat().map(({ id, title }) => new Option(title, id)));
      kinds.value = chosen;
      draw();
    });
  }
  draw();
  refresh();

  const here = h('div', null, h('div', { class: 'library-search' }, words, kinds), list);
  const there = h('div', { hidden: true });
  // Stays null until the online part is first opened, and then holds that one load for good.
  let online: Promise<{ focus(): void }> | null = null;
  const toggle = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('lib.online'), 'data-tip': `${t('lib.online')}\n${t('lib.online.tip')}`, 'aria-pressed': 'false' }, icon(onlineIcon));
  toggle.onclick = async () => {
    // Just one of the two parts is visible, and the button counts as pressed while the online one
    // is.
    there.hidden = !there.hidden;
    here.hidden = !there.hidden;
    toggle.setAttribute('aria-pressed', String(here.hidden));
    // The promise is stored before it settles, so a second click during the load adds no second
    // panel.
    online ??= import('./online-ui').then(({ onlineLibrary }) => {
      const made = onlineLibrary(app, kit, { take: own.take, compare, kept: own.reload });
      there.append(made.element);
      void made.load();
      return made;
    });
    if (here.hidden) (await online).focus();
  };
  const more = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('lib.placed'), 'data-tip': t('lib.placed') }, icon(moreIcon));
  more.onclick = () => {
    if (!app.cur()) return app.status(t('app.why.nomodel'), true);
    // Loading starts as the menu opens, and both entries wait for the same promise.
    const origins = import('./origins-ui');
    menu(more, '', [
      { label: `${t('lib.credits')} …`, action: () => void origins.then(({ showCredits }) => showCredits(app, kit())) },
      { label: `${t('lib.updates')} …`, action: () => void origins.then(({ checkUpdates }) => checkUpdates(app, kit())) },
    ]);
  };
  return {
    element: h('div', { class: 'library' }, swapping, here, there, differs),
    actions: [toggle, more, h('button', { type: 'button', class: 'icon-button', 'aria-label': t('library.file'), 'data-tip': t('library.file'), onclick: () => void own.fromFile() }, icon(fileIcon))],
    focus: () => words.focus(),
    refresh,
    reload: own.reload,
  };
}
