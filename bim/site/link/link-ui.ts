/// The link with the civil engineers' site design: packages come as files or through the store that both applications
/// share. The first is taken at once; later ones wait in a bar until a person updates, unless the model takes them by
/// itself. What was changed on both sides a person settles first, in the card of the link.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HostFile } from '../../../shell/files/host-file';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { newBuilding, stackLevels } from '../../write/new-building';
import { SITE_LINK, siteFiles } from '../site-files';
import { reprojectionOf } from '../terrain/ground-file-ui';
import { groundHere } from '../terrain/ground-here-ui';
import type { Reproject } from '../terrain/make-ground';
import { diff, readBook, received, writeBook, type SiteBook } from './book';
import { linkCard } from './card-ui';
import { makeChange, type SiteChange } from './change';
import { coordinatesOf, frameOf } from './frame';
import { readPackage, UNITS, type SitePackage } from './package';
import { roadPicture } from './roads-ui';
import { hereIn, wantedOf } from './standing';
import { keepBook, keepChange, keepPackage, waitingPackage } from './store';
import { takePackage } from './take-package';
import { theirsPicture } from './theirs-ui';
import './link.css';

const [linkIcon, closeIcon] = iconNames('mountain', 'x');

/// A package that a person hasn't taken yet.
export interface News {
  pkg: SitePackage;
  reproject: Reproject | null;
  theirs: Set<string>; // of what is in conflict, what shall become as it is there
  later?: boolean; // the bar was put away
}

/// What the card shows and does.
export interface SiteLink {
  entry: ModelEntry;
  book: SiteBook; // with the conflicts that the news bring
  news: News | null;
}

export function installSiteLink(app: HalvynContext): Dispose {
  const { t } = app;
  const waiting = new WeakMap<ModelEntry, News>();
  const bar = h('div', { class: 'floating site-link-bar', role: 'status', hidden: true });
  app.stage.element.append(bar);

  /// The link of the active model as it stands at this moment.
  const now = (): SiteLink | null => {
    const entry = app.cur();
    if (!entry) return null;
    const w = writerOf(entry);
    const book = readBook(w);
    const news = waiting.get(entry) ?? null;
    return { entry, news, book: news ? received(book, news.pkg, hereIn(w, frameOf(w, coordinatesOf(book, news.pkg), news.reproject))) : book };
  };
  const conflictsOf = ({ rows }: SiteBook) => rows.filter(({ state }) => state === 'conflict');

  const showBar = () => {
    const link = now();
    bar.hidden = !link?.news || !!link.news.later || card.isOpen();
    if (!link?.news || bar.hidden) return bar.replaceChildren();
    const { entry, book, news } = link;
    const { added, changed, removed } = diff(book, news.pkg);
    const conflicts = conflictsOf(book);
    const auto = h('input', { type: 'checkbox', checked: book.meta.auto });
    auto.onchange = () => void setAuto(entry, auto.checked);
    const names = conflicts.slice(0, 3).map(({ id, name }) => name || id).join(', ');
    bar.replaceChildren(
      icon(linkIcon),
      h('span', null, t('sl.b.bar', { app: t('sl.b.civil'), changed: changed.length, added: added.length, removed: removed.length }), conflicts.length > 0 && h('small', null, t('sl.b.conflict', { n: conflicts.length, names }))),
      ...(conflicts.length
        ? [h('button', { type: 'button', class: 'button primary small', onclick: card.open }, t('sl.b.settle'))]
        : [h('button', { type: 'button', class: 'button primary small', onclick: () => void update(entry) }, t('sl.b.update')), h('button', { type: 'button', class: 'button small', onclick: card.open }, t('sl.b.show'))]),
      h('label', null, auto, t('sl.b.auto')),
      h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sl.b.later'), 'data-tip': t('sl.b.later'), onclick: () => void (bar.hidden = news.later = true) }, icon(closeIcon, 'small')),
    );
    return undefined;
  };
  const show = () => {
    showBar();
    card.refresh();
  };

  /// Takes what waits, as one undo step.
  const update = async (entry: ModelEntry) => {
    const link = now();
    if (!link?.news || entry !== link.entry) return;
    const { pkg, reproject, theirs } = link.news;
    try {
      const ours = new Set(conflictsOf(link.book).map(({ id }) => id).filter((id) => !theirs.has(id)));
      const { operation, left } = takePackage(writerOf(entry), link.book, pkg, { reproject, ours });
      const { problem } = await commit(app, operation, { label: t('sl.b.undo', { app: t('sl.b.civil') }), verb: 'model.verb.changed' });
      if (problem) return app.status(problem, true);
      waiting.delete(entry);
      show();
      const done = t('sl.b.done', { app: t('sl.b.civil'), rev: pkg.rev });
      app.status(left.length ? `${done} ${t('sl.b.left', { n: left.length, names: left.slice(0, 3).join(', ') })}` : done, false, true);
      await keepBook(readBook(writerOf(entry))).catch(() => undefined); // the file has it
    } catch (error) {
      app.status(wordsOf(error), true); // of a package that holds what can't be read
    }
  };

  const setAuto = async (entry: ModelEntry, on: boolean) => {
    const book = readBook(writerOf(entry));
    try {
      localStorage.setItem(`halvyn.sitelink.auto.${book.meta.link}`, on ? '1' : '0'); // for the other side; the model has its own
    } catch {
      // a private window
    }
    const { problem } = await commit(app, writeBook({ ...book, meta: { ...book.meta, auto: on } }), { label: t('sl.b.undo.auto'), verb: 'model.verb.changed' });
    if (problem) return app.status(problem, true);
    const link = now();
    if (on && link?.news && !conflictsOf(link.book).length) await update(entry);
    return undefined;
  };

  /// Asks the other side to change an object as it was changed here.
  const ask = async (id: string): Promise<SiteChange | null> => {
    const entry = app.cur();
    if (!entry) return null;
    try {
      const w = writerOf(entry);
      const book = readBook(w);
      const row = book.rows.find((each) => each.id === id);
      const frame = frameOf(w, coordinatesOf(book), (await reprojectionOf(w, { code: book.meta.crs }))?.reproject ?? null);
      const set = row && wantedOf(w, row, hereIn(w, frame), frame);
      if (!set) return null;
      const change = makeChange({ link: book.meta.link, id, baseHash: row.hash, from: 'halvyn', set });
      await keepChange(change);
      const rows = book.rows.map((each) => (each.id === id ? { ...each, state: 'taken' as const, refusal: null, asked: change.at } : each));
      const { problem } = await commit(app, writeBook({ ...book, rows }), { label: t('sl.b.undo.ask'), verb: 'model.verb.changed' });
      app.status(problem || t('sl.b.asked', { app: t('sl.b.civil'), name: row.name || id }), !!problem, !problem);
      return change;
    } catch (error) {
      app.status(t('sl.b.ask.bad', { error: wordsOf(error) }), true);
      return null;
    }
  };

  /// A model to take the first package into, where none is open: one level at the link's origin, on the map where the
  /// package says on which.
  const ensureModel = async (pkg: SitePackage): Promise<ModelEntry | null> => {
    if (app.cur()) return app.cur();
    await app.guard(async () => {
      const name = t('sl.b.model');
      const text = newBuilding({ name, siteName: name, levels: stackLevels(1, 3000, () => t('sl.b.level')), fileName: 'site.ifc' });
      await app.openIfc(new TextEncoder().encode(text), { name: 'site.ifc' });
    });
    const entry = app.cur();
    if (!entry || !pkg.crs) return entry;
    const [{ byCode, crsFromEntry, loadCatalog, METRES_PER }, { placeOnMapOp }] = await Promise.all([import('../systems/crs'), import('../georef/place-op')]);
    await loadCatalog();
    const known = byCode(pkg.crs.code);
    const crs = known && crsFromEntry(known);
    const unit = crs && crs.unit in METRES_PER ? METRES_PER[crs.unit as keyof typeof METRES_PER] * 1000 : 0;
    const { x, y, z } = pkg.origin;
    if (!crs || Math.abs(unit - UNITS[pkg.units]) > 1e-9) return entry;
    await commit(app, placeOnMapOp({ crs, conv: { Eastings: x, Northings: y, OrthogonalHeight: z, XAxisAbscissa: 1, XAxisOrdinate: 0, Scale: 1 / unit }, survey: [0, 0, 0] }), { label: t('georef.title'), verb: 'model.verb.changed' });
    return entry;
  };

  /// `fresh` for one that a person opened, which needs no asking.
  const incoming = async (pkg: SitePackage, fresh = false): Promise<void> => {
    const made = !app.cur();
    const entry = await ensureModel(pkg);
    if (!entry) return app.status(t('sl.b.nomodel'), true);
    const w = writerOf(entry);
    const before = readBook(w);
    const { link, rev } = before.meta;
    if (link && link !== pkg.link) return app.status(t('sl.err.otherlink'), true);
    const old = !!link && pkg.rev <= rev;
    const reproject = (await reprojectionOf(w, { code: pkg.crs?.code ?? null }))?.reproject ?? null;
    if (entry !== app.cur()) return undefined;
    const book = old ? before : received(before, pkg, hereIn(w, frameOf(w, coordinatesOf(before, pkg), reproject)));
    const { added, changed, removed } = diff(book, pkg);
    const conflicts = conflictsOf(book);
    if (old || !(added.length + changed.length + removed.length + conflicts.length)) {
      if (fresh) app.status(t(old ? 'sl.b.old' : 'sl.b.same', { rev }));
      return undefined;
    }
    const last = waiting.get(entry);
    waiting.set(entry, { pkg, reproject, theirs: last?.pkg.rev === pkg.rev ? last.theirs : new Set() });
    // so that the file knows of it when the package is gone
    if (conflicts.length && JSON.stringify(book.rows) !== JSON.stringify(before.rows)) await commit(app, writeBook(book), { label: t('sl.b.title'), verb: 'model.verb.changed' });
    // what was changed here would be lost, which only a person can want
    if (!conflicts.length && (!book.rows.length || fresh || book.meta.auto)) await update(entry);
    else show();
    if (made) app.commands.execute('view.fit');
    return undefined;
  };

  const receive = async (file: HostFile): Promise<void> => {
    try {
      const pkg = readPackage(await file.text());
      await keepPackage(pkg).catch(() => undefined); // the file carries it
      await incoming(pkg, true);
    } catch (error) {
      app.status(t('sl.b.bad', { error: wordsOf(error) }), true);
    }
  };

  let looking = false;
  const refresh = async () => {
    const entry = app.cur();
    if (looking || !entry) return;
    looking = true;
    try {
      const { link } = readBook(writerOf(entry)).meta;
      const pkg = link ? await waitingPackage(link, 'ferrowen') : null;
      if (pkg && entry === app.cur()) await incoming(pkg);
    } finally {
      looking = false;
    }
  };

  const openPackage = async () => {
    const [file] = await app.host.openFile([{ description: t('sl.b.file'), extensions: ['.json'] }]);
    if (file) await receive(file);
  };

  const card = linkCard(app, { now, update, ask, setAuto, openPackage, toggled: showBar });
  const follow = () => {
    show();
    void refresh();
  };
  addEventListener('focus', refresh);
  const files = { ending: SITE_LINK, take: receive };
  siteFiles.push(files);
  const ui = app.ST.modelUi;
  ui?.extend(roadPicture(() => ui.kit, groundHere(() => ui.kit)));
  ui?.extend(theirsPicture(() => ui.kit, () => (card.isOpen() ? now() : null)));
  return dispose(
    () => removeEventListener('focus', refresh),
    () => bar.remove(),
    card.dispose,
    () => void siteFiles.splice(siteFiles.indexOf(files), 1),
    app.on('active', follow),
    app.on('edit', show),
    app.commands.add({ id: 'site.link', label: 'sl.b.title', tip: 'sl.b.tip', icon: 'link', run: card.open }),
    app.ribbon.add({ id: 'site.link', group: 'ground' }),
  );
}
