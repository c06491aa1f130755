/// The link with the civil engineers' site design: packages come as files or through the store that both applications
/// share. The first is taken at once; later ones wait in a bar until a person updates, unless the model takes them by
/// itself.

import { dispose, type Dispose } from '../../../base/dispose';
import { openDialog } from '../../../shell/dialogs/dialog';
import type { HostFile } from '../../../shell/files/host-file';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { commit } from '../../core/commit';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { newBuilding, stackLevels } from '../../write/new-building';
import { placeOnMapOp } from '../georef/place-op';
import { SITE_LINK, siteFiles } from '../site-files';
import { reprojectionOf } from '../terrain/ground-file-ui';
import { groundHere } from '../terrain/ground-here-ui';
import { readTerrain } from '../terrain/terrain';
import { diff, readBook, writeBook } from './book';
import { readPackage, UNITS, type SitePackage } from './package';
import { roadPicture } from './roads-ui';
import { keepPackage, waitingPackage } from './store';
import { takePackage } from './take-package';
import './link.css';

const [linkIcon, closeIcon] = iconNames('mountain', 'x');

export function installSiteLink(app: HalvynContext): Dispose {
  const { t } = app;
  const waiting = new WeakMap<ModelEntry, SitePackage>();
  const bar = h('div', { class: 'floating site-link-bar', role: 'status', hidden: true });
  app.stage.element.append(bar);

  const showBar = () => {
    const entry = app.cur();
    const pkg = entry && waiting.get(entry);
    bar.hidden = !pkg;
    if (!entry || !pkg) return bar.replaceChildren();
    const w = writerOf(entry);
    const book = readBook(w);
    const { added, changed, removed } = diff(book, pkg);
    const auto = h('input', { type: 'checkbox', checked: book.meta.auto });
    auto.onchange = () => void setAuto(entry, auto.checked);
    const lost = changed.some((id) => id.startsWith('ground:')) && readTerrain(w)?.brush;
    bar.replaceChildren(
      icon(linkIcon),
      h('span', null, t('sl.b.bar', { app: t('sl.b.civil'), changed: changed.length, added: added.length, removed: removed.length }), lost && h('small', { class: 'warn' }, t('sl.b.shaping'))),
      h('button', { type: 'button', class: 'button primary small', onclick: () => void update(entry) }, t('sl.b.update')),
      h('button', { type: 'button', class: 'button small', onclick: () => card() }, t('sl.b.show')),
      h('label', null, auto, t('sl.b.auto')),
      h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('sl.b.later'), 'data-tip': t('sl.b.later'), onclick: () => void (bar.hidden = true) }, icon(closeIcon, 'small')),
    );
  };

  /// Takes what waits, as one undo step.
  const update = async (entry: ModelEntry) => {
    const pkg = waiting.get(entry);
    if (!pkg || entry !== app.cur()) return;
    try {
      const w = writerOf(entry);
      const { operation, left } = takePackage(w, readBook(w), pkg, await reprojectionOf(w, { code: pkg.crs?.code ?? null }));
      const { problem } = await commit(app, operation, { label: t('sl.b.undo', { app: t('sl.b.civil') }), verb: 'model.verb.changed' });
      if (problem) return app.status(problem, true);
      waiting.delete(entry);
      showBar();
      const done = t('sl.b.done', { app: t('sl.b.civil'), rev: pkg.rev });
      app.status(left.length ? `${done} ${t('sl.b.left', { n: left.length, names: left.slice(0, 3).join(', ') })}` : done, false, true);
    } catch (error) {
      app.status(wordsOf(error), true); // of a package that holds what can't be read
    }
  };

  const setAuto = async (entry: ModelEntry, on: boolean) => {
    const book = readBook(writerOf(entry));
    const { problem } = await commit(app, writeBook({ ...book, meta: { ...book.meta, auto: on } }), { label: t('sl.b.undo.auto'), verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    else if (on) await update(entry);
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
    const { byCode, crsFromEntry, loadCatalog, METRES_PER } = await import('../systems/crs');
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
    const book = readBook(w);
    if (book.meta.link && book.meta.link !== pkg.link) return app.status(t('sl.err.otherlink'), true);
    const { added, changed, removed } = diff(book, pkg);
    const old = !!book.meta.link && pkg.rev <= book.meta.rev;
    if (old || !(added.length + changed.length + removed.length)) {
      if (fresh) app.status(t(old ? 'sl.b.old' : 'sl.b.same', { rev: book.meta.rev }));
      return;
    }
    waiting.set(entry, pkg);
    // what was shaped here would be lost, which only a person can want
    const shaped = changed.some((id) => id.startsWith('ground:')) && !!readTerrain(w)?.brush;
    if (!shaped && (!book.rows.length || fresh || book.meta.auto)) await update(entry);
    else showBar();
    if (made) app.commands.execute('view.fit');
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

  const card = () => {
    const entry = app.cur();
    const book = entry && readBook(writerOf(entry));
    const pkg = entry && waiting.get(entry);
    const fresh = new Map(book && pkg ? Object.entries(diff(book, pkg)).flatMap(([state, ids]: [string, string[]]) => ids.map((id) => [id, state] as const)) : []);
    const row = (id: string, name: string, state: string) => h('tr', null, h('td', null, name || id), h('td', null, t(`sl.kind.${id.split(':')[0]}`)), h('td', null, t(`sl.state.${state}`)));
    const rows = [
      ...(book?.rows ?? []).map(({ id, name, state }) => row(id, name, fresh.get(id) && fresh.get(id) !== 'same' ? fresh.get(id)! : state)),
      ...(pkg?.objects ?? []).filter(({ id }) => fresh.get(id) === 'added').map(({ id, name }) => row(id, name, 'added')),
    ];
    const content = book?.meta.link
      ? [h('p', null, t('sl.b.taken', { app: t('sl.b.civil'), rev: book.meta.rev })), h('table', { class: 'table' }, h('thead', null, h('tr', null, ['name', 'kind', 'state'].map((each) => h('th', null, t(`sl.col.${each}`))))), h('tbody', null, rows))]
      : [h('p', null, t('sl.b.none'))];
    const dialog = openDialog({
      title: t('sl.b.title'),
      content: h('div', { class: 'site-link-card' }, content),
      buttons: [{ id: 'close', label: t('sl.b.close'), kind: 'plain' }, { id: 'open', label: t('sl.b.open'), kind: pkg ? 'plain' : 'primary' }, ...(pkg ? [{ id: 'update', label: t('sl.b.update') }] : [])],
    });
    void dialog.closed.then((answer) => {
      if (answer === 'open') void openPackage();
      if (answer === 'update' && entry) void update(entry);
    });
  };

  const follow = () => {
    showBar();
    void refresh();
  };
  addEventListener('focus', refresh);
  const files = { ending: SITE_LINK, take: receive };
  siteFiles.push(files);
  const ui = app.ST.modelUi;
  ui?.extend(roadPicture(() => ui.kit, groundHere(() => ui.kit)));
  return dispose(
    () => removeEventListener('focus', refresh),
    () => bar.remove(),
    () => void siteFiles.splice(siteFiles.indexOf(files), 1),
    app.on('active', follow),
    app.on('edit', ({ how }) => void (how !== 'done' && showBar())),
    app.commands.add({ id: 'site.link', label: 'sl.b.title', tip: 'sl.b.tip', icon: 'link', run: card }),
    app.ribbon.add({ id: 'site.link', group: 'ground' }),
  );
}
