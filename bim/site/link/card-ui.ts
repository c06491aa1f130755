/// The card of the site link: every linked object with how it stands on both sides. What both sides changed is settled
/// here, and what was changed here is asked for. The page stays usable beside it.

import type { Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { dayText } from '../../../shell/texts/dates';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { diff, touched, type BookRow } from './book';
import type { SiteChange } from './change';
import type { SiteLink } from './link-ui';
import { canAsk, hereIn, kindOf } from './standing';
import { sentChange } from './store';

const [closeIcon, saveIcon] = iconNames('x', 'download');

/**
 * The card holds no link state of its own. It reads through now() and hands every change back
 * through these calls. A null from ask means that no request came about.
 */
export interface LinkActions {
  now(): SiteLink | null;
  update(entry: ModelEntry): Promise<unknown>;
  ask(id: string): Promise<SiteChange | null>;
  setAuto(entry: ModelEntry, on: boolean): Promise<unknown>;
  openPackage(): Promise<unknown>;
  /**
   * Called after opening and after closing, so that the bar, which hides while the card is open,
   * can follow.
   */
  toggled(): void;
}

export interface LinkCard {
  open(): void;
  isOpen(): boolean;
  refresh(): void;
  dispose: Dispose;
}

/**
 * The element is built once and stays out of the page until open() appends it. Being connected is
 * the only sign of being open, and fill() rebuilds the body from now() each time.
 */
export function linkCard(app: HalvynContext, { now, update, ask, setAuto, openPackage, toggled }: LinkActions): LinkCard {
  const { t } = app;
  const civil = t('sl.b.civil');
  const body = h('div', { class: 'body' });
  const close = () => {
    // Removal comes first, because both calls below ask isOpen(): the bar may come back, and the
    // overlay drops what it draws only beside an open card.
    element.remove();
    toggled();
    app.ST.modelUi?.kit.redrawOverlay();
  };
  const element = h(
    'section',
    { class: 'floating site-link-card', role: 'region', 'aria-label': t('sl.b.title'), tabIndex: -1 },
    h('header', null, h('h2', null, t('sl.b.title')), h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sl.b.close'), 'data-tip': t('sl.b.close'), onclick: close }, icon(closeIcon, 'small'))),
    body,
  );
  element.onkeydown = (event) => {
    if (event.key !== 'Escape') return;
    // One press closes the card and doesn't reach handlers further up.
    event.stopPropagation();
    close();
  };

  // Finds the stored request by link, sender and object. Where the store has none, a message takes
  // the place of the file. The request for 'plot:1' is saved as plot-1.wjsitechange.json, since
  // some systems forbid a colon in file names.
  const save = async ({ meta }: SiteLink['book'], id: string) => {
    const change = await sentChange({ link: meta.link, from: 'halvyn', id });
    if (!change) return app.status(t('sl.b.ask.gone'), true);
    await app.guard(() => app.host.download(JSON.stringify(change), `${id.replace(':', '-')}.wjsitechange.json`, 'application/json'));
    return undefined;
  };

  const fill = () => {
    const link = now();
    if (!link?.book.meta.link) {
      body.replaceChildren(h('p', { class: 'muted' }, t('sl.b.none')), h('footer', null, h('button', { type: 'button', class: 'button primary', onclick: () => void openPackage() }, t('sl.b.open'))));
      return;
    }
    const { entry, book, news } = link;
    const here = hereIn(writerOf(entry), null);
    // Turns the lists of the diff round into a lookup by id: { changed: ['ground:main'] } gives
    // 'ground:main' → 'changed'. Without news it is empty.
    const fresh = new Map(news ? Object.entries(diff(book, news.pkg)).flatMap(([state, ids]: [string, string[]]) => ids.map((id) => [id, state] as const)) : []);

    const settle = (id: string) => {
      const button = (theirs: boolean) =>
        h('button', { type: 'button', 'aria-pressed': String(news!.theirs.has(id) === theirs), onclick() {
          // The set belongs to the waiting package, not to the card, so a choice outlives the
          // redraw and update() reads it. An id that isn't in it counts as ours, which is why
          // "ours" is pressed at first.
          news!.theirs[theirs ? 'add' : 'delete'](id);
          fill();
        } }, theirs ? t('sl.b.theirs', { app: civil }) : t('sl.b.ours'));
      return h('div', { class: 'segments', role: 'group', 'aria-label': t('sl.b.which') }, button(false), button(true));
    };
    const line = (row: Pick<BookRow, 'id' | 'name'>, state: string, control?: HTMLElement | false) => {
      // Null means that the model has no such object. Its name is then plain text, as there is
      // nothing to select.
      const found = here.element(row.id);
      const name = row.name || row.id;
      return h(
        'li', null,
        found === null ? h('span', null, name) : h('button', { type: 'button', class: 'name', 'data-tip': t('sl.b.find'), onclick: () => app.select([entry.model.keyBase + found], { frame: true }) }, name),
        h('small', { class: 'muted' }, `${t(`sl.kind.${kindOf(row.id)}`)} · ${state}`),
        control,
      );
    };
    // The first match wins, so the order is a ranking: conflict, news, removed there, asked,
    // touched, taken. An object changed here and already asked for shows the day of the request
    // and no second ask button.
    const known = (row: BookRow) => {
      const news_ = fresh.get(row.id);
      if (row.state === 'conflict') return line(row, row.refusal !== null ? t('sl.b.refused', { app: civil, note: row.refusal }) : t('sl.state.conflict', { app: civil }), news ? settle(row.id) : askFor(row));
      if (news_ && news_ !== 'same') return line(row, t(`sl.state.${news_}`));
      if (row.state === 'removed-there') return line(row, t('sl.state.removed-there'));
      if (row.asked) return line(row, t('sl.state.asked', { day: dayText(row.asked) }), h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sl.b.ask.save'), 'data-tip': t('sl.b.ask.save'), onclick: () => void save(book, row.id) }, icon(saveIcon, 'small')));
      if (touched(row, here).length) return line(row, t(here.element(row.id) === null ? 'sl.state.gone' : 'sl.state.touched'), askFor(row));
      return line(row, t('sl.state.taken'));
    };
    // Declared after known(), which uses it. That works because known() first runs when the list
    // is built below.
    const askFor = (row: BookRow) => canAsk(row, here) && h('button', { type: 'button', class: 'button small', 'data-tip': t('sl.b.ask.tip', { app: civil }), onclick: () => void ask(row.id) }, t('sl.b.ask', { app: civil }));

    const auto = h('input', { type: 'checkbox', checked: book.meta.auto });
    auto.onchange = () => void setAuto(entry, auto.checked);
    // Read before the old list is replaced; the first filling has no list and starts at the top.
    const { scrollTop } = body.querySelector('ul') ?? { scrollTop: 0 };
    // Objects that the news add have no row in the book yet, so they are appended from the
    // package.
    const list = h('ul', null, book.rows.map(known), news?.pkg.objects.filter(({ id }) => fresh.get(id) === 'added').map((each) => line(each, t('sl.state.added'))));
    const outlined = !!news && book.rows.some(({ id, state }) => state === 'conflict' && ['plot', 'region'].includes(kindOf(id)));
    body.replaceChildren(
      h('p', { class: 'muted' }, t('sl.b.taken', { app: civil, rev: book.meta.rev }), news && ` ${t('sl.b.news', { rev: news.pkg.rev })}`),
      list,
      outlined ? h('small', { class: 'muted' }, t('sl.b.dashed', { app: civil })) : '',
      h('label', null, auto, t('sl.b.auto')),
      h(
        'footer', null,
        h('button', { type: 'button', class: 'button', onclick: () => void openPackage() }, t('sl.b.open')),
        news && h('button', { type: 'button', class: 'button primary', onclick: () => void update(entry) }, t('sl.b.update')),
      ),
    );
    // Only a list that is in the page can scroll, so this has to follow replaceChildren.
    list.scrollTop = scrollTop;
    app.ST.modelUi?.kit.redrawOverlay();
  };

  return {
    open() {
      // Appended first, so that the overlay redrawn by fill() already finds the card open. The
      // focus lets Escape reach the card at once.
      app.stage.element.append(element);
      fill();
      element.focus({ preventScroll: true });
      toggled();
    },
    isOpen: () => element.isConnected,
    refresh: () => element.isConnected && fill(),
    dispose: () => element.remove(),
  };
}
