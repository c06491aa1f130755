/// The online side of the Library panel: what the library service, outside feeds and the person's own shelf there offer,
/// with the details of one item and what can be done with it.

import { changelogNewestFirst, changelogToMarkdown, CHANGE_KINDS, type ChangeKind } from '../../formats/documents/changelog';
import { Refusal } from '../../base/refusal';
import { openDialog } from '../../shell/dialogs/dialog';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { heardToken, libraryBase, libraryPlaces, libraryToken, setLibraryPlaces, signIn, signOut } from '../core/library-service';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import { itemAsVariant, ITEM_CLASSES, variantList, type LibraryItem } from '../write/library-item';
import { dragToPlace } from './drag-ui';
import { isPlaceable, itemKinds } from './item-kinds';
import { itemPicture } from './item-picture-ui';
import { licenseLabel } from './licenses';
import { changesOf, feedName, feeds, fileOwn, listOnline, loadOnline, membersOf, removeOwn, type OnlineEntry, type OnlineItem } from './online';
import { keepItems } from './own-items';
import type { HeldItem } from './placed';

const [boxIcon, backIcon, gearIcon] = iconNames('package', 'arrow-left', 'settings');
const TYPING = 350; // ms after a key before the service is asked
/**
 * Stands as an option value beside the feed addresses in the source select, though it is no
 * address: base() turns it into the service's own address, and load() sends it as the `mine` flag.
 */
const MINE = 'mine';

export interface OnlineTakes {
  /**
   * Gets the item with the chosen variant from the detail view, or the plain item from a card.
   * Callers here wait for the promise, so a rejection ends up as text in the status line.
   */
  take(held: HeldItem): Promise<void>;
  /// Says what would change if it took the place of something.
  compare(held: HeldItem): void;
  kept(): Promise<void>; // something joined the person's own pieces
}

/**
 * Builds the panel around one `results` element that the list, a kit's members, one item's details
 * and the messages take turns filling. `entries`, `total` and `page` keep what was last listed, so
 * going back from an item redraws it without asking again. `load` and `detail` share the counter
 * `run`, so whichever began last owns `results`. Nothing is requested while building; the caller
 * starts the first list through the returned `load`.
 */
export function onlineLibrary(app: HalvynContext, kit: () => DrawKit, { take, compare, kept }: OnlineTakes) {
  const { t } = app;
  const locale = document.documentElement.lang || 'en';
  // An empty choice and the person's own shelf both live on the service; any other option value is
  // itself the address of a feed.
  const base = () => (source.value === MINE || !source.value ? libraryBase() : source.value);
  let itemClass = '';
  let entries: OnlineEntry[] = [];
  let total = 0;
  let page = 1;
  let run = 0; // only the last question's answer counts
  // While this is set, draw() shows it in place of `entries` and offers no further pages. load()
  // clears it, so a new search leaves the kit.
  let members: { of: string; entries: OnlineEntry[] } | null = null; // of a quick kit

  // Handed to the list and item requests, to be called when the token is refused. The sources are
  // rebuilt because the own shelf is offered only while a token is held.
  const signedOut = () => {
    app.status(t('lib.signin_ended'), true);
    fillSources();
  };
  const words = h('input', { class: 'input', type: 'search', placeholder: t('library.search'), 'aria-label': t('library.search') });
  let typing = 0;
  words.addEventListener('input', () => {
    clearTimeout(typing);
    // Each key restarts the wait, so a quickly typed word leads to one request. load() and
    // detail() clear the same timer, or a late search would replace what they show.
    typing = window.setTimeout(() => void load(), TYPING);
  });
  const source = h('select', { class: 'select', 'aria-label': t('lib.source'), onchange: () => void load() });
  const fillSources = () => {
    // Read before the options are replaced, as the select loses its choice with them. It is set
    // again below if still offered and otherwise falls back to the service, as when the own shelf
    // disappears after signing out. Setting a value in code fires no change event, so callers that
    // need a new list call load() themselves.
    const now = source.value;
    source.replaceChildren(new Option(t('lib.source.service'), ''), ...(libraryToken() ? [new Option(t('lib.source.mine'), MINE)] : []), ...feeds().map((feed) => new Option(feedName(feed), feed)));
    source.value = [...source.options].some(({ value }) => value === now) ? now : '';
  };
  const classes = h('div', { class: 'segments', role: 'group', 'aria-label': t('library.kind') }, ['', ...ITEM_CLASSES].map((each) =>
    h('button', {
      type: 'button', 'aria-pressed': each === '', onclick(event: MouseEvent) {
        // The first button stands for all classes with an empty string, which listOnline leaves
        // out of the query.
        itemClass = each;
        for (const button of classes.children) button.setAttribute('aria-pressed', String(button === event.currentTarget));
        void load();
      },
    }, t(`lib.class.${each || 'all'}`))));
  const results = h('div', { class: 'library-list' });

  // what comes without a picture is drawn once it is in sight
  const seen = new IntersectionObserver((all) => {
    for (const { isIntersecting, target } of all) {
      if (!isIntersecting) continue;
      // Stops watching before the item is asked for, so scrolling back and forth does not load it
      // twice. If loading fails, the box symbol simply stays.
      seen.unobserve(target);
      const entry = unseen.get(target);
      if (entry) void loadOnline(entry, locale).then((held) => target.replaceWith(itemPicture(held)), () => undefined);
    }
  });
  // Leads from a symbol to its row when it comes into sight. Weak keys let rows go together with
  // cards that have been replaced.
  const unseen = new WeakMap<Element, OnlineEntry>();
  const pictureOf = (entry: OnlineEntry): Element => {
    const { preview } = entry;
    // Shows the box symbol and, for entries that can be placed, queues it to be replaced by a
    // drawing. That drawing needs the whole item, hence the wait until it is visible.
    const plain = () => {
      const picture = h('span', { class: 'library-symbol' }, icon(boxIcon));
      if (isPlaceable(entry)) {
        unseen.set(picture, entry);
        seen.observe(picture);
      }
      return picture;
    };
    if (!preview) return plain();
    // Asks for the picture without credentials and under the cross-origin rules. A server that
    // does not permit this causes the same error event as a missing picture, and the symbol takes
    // over.
    const picture = h('img', { src: preview, alt: '', loading: 'lazy', width: 72, height: 72, crossOrigin: 'anonymous' });
    picture.addEventListener('error', () => picture.replaceWith(plain()));
    return picture;
  };
  // Takes an item straight from its card, without a variant. The row holds only list data, so the
  // whole item is loaded first, and its fresh record decides whether it was withdrawn.
  const quickly = async (entry: OnlineEntry) => {
    const held = await loadOnline(entry, locale, { signedOut });
    if (held.withdrawn) return app.status(t('lib.withdrawn', { name: entry.name }), true);
    await take(held);
  };
  const cardOf = (entry: OnlineEntry) => {
    const card = h('button', { type: 'button', class: 'library-card', 'data-item': entry.uuid, 'data-tip': [entry.name, entry.maker, entry.model].filter(Boolean).join('\n'), onclick: () => void detail(entry) }, pictureOf(entry), h('span', null, entry.name));
    if (isPlaceable(entry)) dragToPlace(card, kit, () => quickly(entry).catch((error: unknown) => app.status(wordsOf(error), true)), () => app.status(t('lib.drop.where'), true));
    return card;
  };

  const say = (text: string, ...more: HTMLElement[]) => results.replaceChildren(h('div', { class: 'empty' }, icon(boxIcon), h('p', null, text), ...more));
  const emptyText = () => {
    // Search words and class come first, because an empty result under a filter does not mean that
    // the source itself is empty.
    if (words.value.trim() || itemClass) return t('lib.empty.nomatch');
    return t(source.value === MINE ? 'lib.empty.mine' : source.value ? 'lib.empty.feed' : 'lib.empty.library');
  };
  const draw = () => {
    const shown = members?.entries ?? entries;
    if (!shown.length) return say(emptyText());
    // The label counts everything still to come, not the size of the next page. With a total of 60
    // and pages of 24, it says 36, then 12, and then the button is gone.
    const more = !members && entries.length < total && h('button', { type: 'button', class: 'button small quiet', onclick: () => void load(page + 1) }, t('lib.more', { n: total - entries.length }));
    results.replaceChildren(
      ...(members ? [h('div', { class: 'line library-back' }, backButton(() => ((members = null), draw())), h('b', null, members.of))] : []),
      h('div', { class: 'library-cards' }, shown.map(cardOf)),
      ...(more ? [h('div', { class: 'empty' }, more)] : []),
    );
  };
  const backButton = (back: () => void) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('lib.back'), 'data-tip': t('lib.back'), onclick: back }, icon(backIcon, 'small'));

  const load = async (next = 1) => {
    clearTimeout(typing);
    // Takes a number that is compared again once the answer arrives. If this is question 4 and an
    // item is opened as 5 meanwhile, answer 4 finds `run` at 5 and is dropped, as is its error.
    const own = ++run;
    members = null;
    // Only a new list clears the view; when a further page is asked for, the present cards stay
    // until it arrives.
    if (next === 1) results.replaceChildren(h('div', { class: 'empty', role: 'status' }, h('p', null, t('lib.loading'))));
    try {
      const found = await listOnline({ base: base(), search: words.value.trim(), itemClass, mine: source.value === MINE, page: next, locale }, { signedOut });
      if (own !== run) return;
      // The three change together and only after success, so a failed page leaves `page` and the
      // rows as they were.
      [entries, total, page] = [next === 1 ? found.entries : [...entries, ...found.entries], found.total, next];
      draw();
    } catch (error) {
      if (own !== run) return;
      // A 404 from the usual service address, with no other address entered and no feed or own
      // shelf chosen, gets its own text. Other failures are put in their own words; both offer the
      // address dialog.
      const nowhere = error instanceof Refusal && error.fill?.status === 404 && !libraryPlaces().service && !source.value;
      say(nowhere ? t('lib.nowhere') : wordsOf(error), h('button', { type: 'button', class: 'button small', onclick: addresses }, t('lib.addresses')));
    }
  };

  // One item

  const detail = async (entry: OnlineEntry) => {
    clearTimeout(typing);
    const own = ++run;
    // Raises the counter first, so that an item still loading cannot replace the list when it
    // arrives.
    const back = () => {
      run++;
      draw();
    };
    // Built once and put back with the answer or the error, so the way back works while loading
    // and after a failure.
    const head = h('div', { class: 'line library-back' }, backButton(back), h('b', null, entry.name));
    results.replaceChildren(head, h('div', { class: 'empty', role: 'status' }, h('p', null, t('lib.loading'))));
    try {
      const held = await loadOnline(entry, locale, { signedOut });
      if (own === run) results.replaceChildren(head, ...shown(entry, held));
    } catch (error) {
      if (own === run) results.replaceChildren(head, h('p', { class: 'notice bad library-detail', role: 'alert' }, wordsOf(error)));
    }
  };

  // Builds the detail view and, for something placeable, reports it to compare() at once, before
  // any variant is chosen. `chosen` changes with the select, which is why the buttons get a
  // function that reads it and not the item itself.
  function shown(entry: OnlineEntry, held: OnlineItem): HTMLElement[] {
    const { item } = held;
    let chosen: HeldItem = held;
    // An item with neither a body nor plan entities has nothing to draw, so the picture from its
    // row is used.
    const picture = h('div', { class: 'library-shown' }, item.body || item.plan.entities.length ? itemPicture(held) : pictureOf(entry));
    if (isPlaceable(item)) compare(held);
    const variants = variantList(item);
    const choose = h('select', {
      class: 'select',
      onchange() {
        const row = variants.find(({ id }) => id === choose.value);
        // Derives each variant from the item as loaded, not from the variant chosen before, so
        // choices do not pile up. The empty option matches no row and brings back `held`.
        chosen = row ? { ...held, item: itemAsVariant(item, row.id, { named: true }), meta: { ...held.meta, variant: { id: row.id, name: row.name, values: row.values } } } : held;
        picture.replaceChildren(itemPicture(chosen));
        compare(chosen);
      },
    }, new Option(t('lib.variant.none'), ''), variants.map(({ id, name }) => new Option(name ?? id, id)));
    // Starting `run` inside a promise sends both a direct throw and a later rejection to the same
    // status message.
    const button = (label: string, run: () => unknown, primary = false) => h('button', { type: 'button', class: `button small${primary ? ' primary' : ''}`, onclick: () => void Promise.resolve().then(run).catch((error: unknown) => app.status(wordsOf(error), true)) }, label);
    // Rows without a value are dropped. The license comes from the item's name for it, then its
    // id, then the list row.
    const facts = [[t('lib.maker'), [item.maker, item.model].filter(Boolean).join(' ')], [t('credits.license'), licenseLabel(item.license?.name ?? item.license?.id ?? entry.license)], [t('lib.version'), String(held.version)]].filter(([, value]) => value);
    return [
      h('div', { class: 'library-detail stack' },
        picture,
        item.description ? h('p', null, item.description) : null,
        h('dl', null, facts.flatMap(([name, value]) => [h('dt', null, name), h('dd', null, value)])),
        variants.length > 0 && h('label', { class: 'field' }, h('span', null, t('lib.variant')), choose),
        held.withdrawn ? h('p', { class: 'bad' }, t('lib.withdrawn', { name: item.name })) : h('div', { class: 'line' }, actions(entry, held, () => chosen, button)),
        changes(item),
        entry.mine && filing(entry)),
    ];
  }

  // Picks the buttons by the first case that fits: placing and keeping, opening a quick kit, or
  // whatever the other item kinds offer. Withdrawn items never get here, as shown() puts a notice
  // in place of the buttons.
  function actions(entry: OnlineEntry, held: OnlineItem, chosen: () => HeldItem, button: (label: string, run: () => unknown, primary?: boolean) => HTMLElement): HTMLElement[] {
    const { item } = held;
    if (isPlaceable(item)) {
      const keep = async () => {
        // The piece is stored before kept() is told, so whoever refreshes on that call can already
        // find it.
        await keepItems([chosen()]);
        await kept();
        app.status(t('library.kept', { n: 1, name: chosen().item.name }), false, true);
      };
      return [button(t('lib.place'), () => take(chosen()), true), button(t('library.keep'), keep)];
    }
    if (item.kit?.type === 'quick-kit') {
      const open = () => {
        // Members take over the kit's base, so opening one asks the same service or feed that gave
        // the kit.
        members = { of: item.name, entries: membersOf(item, entry.base, t('clip.name.libitem')) };
        draw();
      };
      return [button(t('lib.kit.items.show'), open, true)];
    }
    return itemKinds.filter(({ fits }) => fits(item)).map(({ label, take: use }) => button(t(label), () => use(app, kit, item), true));
  }

  function changes(item: LibraryItem): HTMLElement | null {
    const log = changelogNewestFirst(changesOf(item));
    if (!log.length) return null;
    // Characters that file systems refuse become spaces, a run of them just one: "A/B*" turns into
    // "A B " and, trimmed, gives "A B changes.md".
    const save = () => void app.host.download(changelogToMarkdown(log), `${item.name.replace(/[\\/:*?"<>|]+/g, ' ').trim()} changes.md`, 'text/markdown');
    return h('details', null, h('summary', null, t('lib.changes')),
      log.map((entry) => [h('h4', null, [entry.version, entry.date].filter(Boolean).join(' · ')), h('ul', null, (Object.keys(CHANGE_KINDS) as ChangeKind[]).flatMap((kind) => (entry[kind] ?? []).map((line) => h('li', null, t(`lib.changes.${kind}`, { line })))))]),
      h('button', { type: 'button', class: 'button small quiet', onclick: save }, t('lib.changes.save')));
  }

  function filing(entry: OnlineEntry): HTMLElement {
    // Suggests the folders of the rows loaded so far, without empty ones and each once: "Office",
    // "", "Office" gives a single suggestion.
    const known = h('datalist', { id: 'library-folders' }, [...new Set(entries.flatMap(({ folder }) => folder || []))].map((folder) => new Option(folder)));
    const folder = h('input', { class: 'input', value: entry.folder, maxLength: 80, placeholder: t('lib.mine.folder.hint') });
    // Set as an attribute because the `list` property of an input is read-only.
    folder.setAttribute('list', known.id);
    const tags = h('input', { class: 'input', value: entry.tags.join(', '), maxLength: 400, placeholder: t('lib.mine.tags.hint') });
    const file = h('button', {
      type: 'button', class: 'button small',
      async onclick() {
        file.disabled = true;
        try {
          // Writes the service's answer into the row itself, the same object that the list holds,
          // so reopening the item shows the new folder and tags without another request. The
          // fields then show what was stored, which may differ from what was typed.
          Object.assign(entry, await fileOwn(entry, folder.value, tags.value));
          [folder.value, tags.value] = [entry.folder, entry.tags.join(', ')];
          app.status(t('lib.mine.filed', { name: entry.name }), false, true);
        } catch (error) {
          app.status(wordsOf(error), true);
        } finally {
          file.disabled = false;
        }
      },
    }, t('lib.mine.file'));
    const remove = async () => {
      const { closed } = openDialog({ title: t('lib.mine.remove'), size: 'small', content: h('p', null, t('lib.mine.remove.confirm', { name: entry.name })), buttons: [{ id: 'cancel', label: t('shell.cancel') }, { id: 'remove', label: t('lib.mine.remove') }] });
      if ((await closed) !== 'remove') return;
      // Reached only through the remove button; any other way of closing the dialog ends above.
      // The list is loaded again afterwards, since the open details belong to an item that is
      // gone.
      await removeOwn(entry);
      app.status(t('lib.mine.removed'), false, true);
      await load();
    };
    return h('div', { class: 'stack' }, known, h('label', { class: 'field' }, h('span', null, t('lib.mine.folder')), folder), h('label', { class: 'field' }, h('span', null, t('lib.mine.tags')), tags), h('div', { class: 'line' }, file, h('button', { type: 'button', class: 'button small quiet', onclick: () => app.guard(remove) }, t('lib.mine.remove'))));
  }

  // Where to look

  const addresses = () => {
    const places = libraryPlaces();
    const service = h('input', { class: 'input', type: 'url', value: places.service, placeholder: t('lib.addresses.usual'), autocomplete: 'off' });
    // Filled with the present token, so saving without touching it keeps the person signed in,
    // while emptying it signs them out.
    const key = h('input', { class: 'input', type: 'password', value: libraryToken()?.token ?? '', autocomplete: 'off' });
    const more = h('textarea', { class: 'input', rows: 3, value: places.feeds.join('\n') });
    const error = h('p', { class: 'bad', role: 'alert' });
    openDialog({
      title: t('lib.addresses'),
      size: 'small',
      content: h('div', { class: 'stack' },
        h('label', { class: 'field' }, h('span', null, t('lib.addresses.service')), service),
        h('label', { class: 'field' }, h('span', null, t('lib.addresses.key')), key),
        h('label', { class: 'field' }, h('span', null, t('lib.addresses.feeds')), more),
        error),
      buttons: [{ id: 'save', label: t('shell.ok') }],
      // Stores the addresses first and the key second; each refusal writes its reason into the
      // error line and returns false. Only when both are accepted are the sources rebuilt and the
      // list loaded from the new place.
      accept() {
        if (!setLibraryPlaces({ service: service.value, feeds: more.value.split('\n') })) {
          error.textContent = t('lib.addresses.err');
          return false;
        }
        if (!key.value.trim()) signOut();
        else if (!signIn(key.value.trim())) {
          error.textContent = t('lib.addresses.key.err');
          return false;
        }
        fillSources();
        void load();
        return true;
      },
    });
  };
  addEventListener('message', (event) => {
    // Windows receive messages of many kinds; heardToken() returns true only for a well-formed
    // token from the page's own origin, and the rest is ignored. The listener is never removed, so
    // each call of onlineLibrary adds one.
    if (!heardToken(event)) return;
    app.status(t('lib.signed_in'), false, true);
    fillSources();
    void load();
  });

  fillSources();
  const gear = h('button', { type: 'button', class: 'icon-button', 'aria-label': t('lib.addresses'), 'data-tip': t('lib.addresses'), onclick: addresses }, icon(gearIcon));
  return {
    element: h('div', { class: 'library-online' }, h('div', { class: 'library-search' }, words, source), h('div', { class: 'line library-classes' }, classes, gear), results),
    load,
    focus: () => words.focus(),
  };
}
