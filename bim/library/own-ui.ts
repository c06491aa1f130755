/// The person's own pieces in the Library panel: kept from models, and brought in from files.

import { menu } from '../../shell/dialogs/menu';
import type { HostFile } from '../../shell/files/host-file';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { noLevels, startBuilding } from '../core/start-building';
import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { entryOf } from '../walls/tools/library-openings';
import { convexHull, entityPoints } from '../write/library-item';
import { chooseItems } from './choose-items-ui';
import { dragToPlace } from './drag-ui';
import { itemFiles } from './item-files';
import { objFiles } from './obj-items';
import { itemPicture } from './item-picture-ui';
import { dropItem, keepItems, ownItems, type OwnItem } from './own-items';
import type { HeldItem } from './placed';
import { holdItem } from './placing-ui';
import { bodyOf } from './solids';
import { swapPlaced } from './swap-ui';

/**
 * Makes the cards for the person's own items and brings new ones in from files. What is read from
 * a file is kept in the browser's store first; then the cards are built anew and the panel is told
 * through the callback. A click, a drag or a freshly read single item all end in the same
 * function, which decides whether the item replaces a placed one, goes to the model's own tool or
 * is held for placing.
 */
const [moreIcon] = iconNames('dots');
const STAND_IN = 900; // mm: how high something stands of which only the plan is known

/// Something of which only the plan is known stands as high as its outline is told to.
function standing(held: HeldItem): HeldItem {
  // The height is taken out of the meta, so an item that has got its body no longer carries it.
  const { item, meta: { standInHeight: h, ...meta } } = held;
  if (item.body || !h) return held;
  // Labels are left out, as their points would widen the outline. Fewer than three corners enclose
  // no area, and the item then stays without a body.
  const outline = convexHull(item.plan.entities.filter(({ type }) => type !== 'text').flatMap(entityPoints));
  return outline.length < 3 ? held : { ...held, meta, item: { ...item, body: bodyOf([{ outline, z: 0, h }]) } };
}

export interface OwnCards {
  cards(): { name: string; element: HTMLElement }[];
  reload(): Promise<void>;
  fromFile(): Promise<void>;
  /// Takes an item into the hand of the tool that places its kind, or swaps.
  take(held: HeldItem): Promise<void>;
}

/**
 * The callback runs after each reload, when the new cards can already be fetched.
 */
export function ownCards(app: HalvynContext, kit: () => DrawKit, changed: () => void): OwnCards {
  const { t, ST } = app;
  let cards: { name: string; element: HTMLElement }[] = [];

  const take = async (given: HeldItem) => {
    const held = standing(given);
    // A building is started only where there are no levels yet. Words that come back say what is
    // missing, and end the attempt.
    const missing = noLevels(app) ? await startBuilding(app) : '';
    if (missing) return app.status(missing, true);
    // A chosen swap target comes before any placing, for doors and windows too.
    if (ST.swapTarget) return swapPlaced(app, kit(), ST.swapTarget, held);
    // doors and windows go into walls
    const { library, sha256, sourceFile, stretch } = held.meta;
    // Whatever the model's tool doesn't take is held in the hand instead.
    if (!ST.modelUi!.placeLibrary({ item: held.item, library, sha256, sourceFile, stretch })) holdItem(app, kit, held);
  };
  // Characters that file names can't hold become a space: "Shelf 60/80" is saved as "Shelf 60
  // 80.json".
  const save = ({ held: { item, meta } }: OwnItem) =>
    app.host.download(`${JSON.stringify({ ...item, ...(meta.stretch?.length ? { stretch: meta.stretch } : {}) }, null, 1)}\n`, `${item.name.replace(/[\\/:*?"<>|]+/g, ' ').trim()}.json`, 'application/json');
  const card = (own: OwnItem) => {
    const { held, id } = own;
    const { name } = held.item;
    const element = h('button', { type: 'button', class: 'library-card', 'data-item': id, onclick: () => void take(held) }, itemPicture(held), h('span', null, name));
    dragToPlace(element, kit, () => take(held), () => app.status(t('lib.drop.where'), true));
    const label = t('library.own.more', { name });
    const more = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(moreIcon, 'small'));
    more.onclick = () =>
      menu(more, '', [
        { label: t('library.own.save'), action: () => void app.guard(async () => void (await save(own))) },
        { label: t('library.own.drop'), line: true, action: () => void app.guard(async () => void (await dropItem(id), await reload())) },
      ]);
    return { name, element: h('div', { class: 'library-own' }, element, more) };
  };
  // The old cards stay until the store has answered; if it fails, they remain and the panel isn't
  // told.
  const reload = async () => {
    cards = (await ownItems()).map(card);
    changed();
  };

  const readers = [...itemFiles, objFiles];
  const fromFile = async () => {
    const extensions = ['.json', ...readers.flatMap((reader) => reader.extensions)];
    // not as work of the application: some browsers never tell that nothing was chosen
    const [file] = await app.host.openFile([{ description: t('model.lib.files'), extensions }]);
    if (file) await app.guard(() => read(file));
  };
  const read = async (file: HostFile) => {
    // The name is put in lower case first, so endings in capitals match too. The first reader that
    // knows the ending wins.
    const reader = readers.find((each) => each.extensions.some((ending) => file.name.toLowerCase().endsWith(ending)));
    if (reader) {
      const { items, notes } = await reader.read(file);
      if (!items.length) return app.status(t('library.bring.none', { file: file.name }), true);
      // A file can hold many items, so the person picks; picking none keeps nothing and says
      // nothing.
      const chosen = await chooseItems(file.name, items, notes);
      if (!chosen.length) return;
      await keepItems(chosen);
      await reload();
      return app.status(t('library.kept', { n: chosen.length, name: chosen[0].item.name }), false, true);
    }
    // A file that no reader claims is read as the text of a single item.
    const entry = entryOf(await file.text(), file.name);
    if (!entry) return app.status(t('model.lib.notitem', { file: file.name }), true);
    const { item, library, sha256, sourceFile, stretch } = entry;
    // The height is only noted here. The body is made from it at each taking, so the stored item
    // still has just its plan.
    const held: HeldItem = { item, meta: { library, sha256, sourceFile, stretch, ...(item.body ? {} : { standInHeight: STAND_IN }) }, free: true };
    // it can be placed also where nothing may be kept
    await keepItems([held]).then(reload, (error: unknown) => console.warn('The item was not kept.', error));
    // Runs after the attempt to keep it, so that the new card is already there when placing
    // begins.
    await take(held);
  };
  void reload().catch(() => undefined); // a browser without storage keeps nothing
  return { cards: () => cards, reload, fromFile, take };
}
