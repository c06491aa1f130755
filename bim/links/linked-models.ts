/// The linked files of the active model, as far as they are open. They are read-only models beside it; what an edit,
/// an undo or another placement does to the list of links, happens to them as well.

import { dispose, type Dispose } from '../../base/dispose';
import { pathFile, hostFile, type HostFile } from '../../shell/files/host-file';
import type { HalvynContext, ModelEntry } from '../core/state';
import { invert, mul, type Matrix } from '../ifc/geometry/math';
import { viewerToModel } from '../plan/scene/storey-plans';
import { readGeoref } from '../site/georef/ifc-geo';
import { writerOf } from '../core/writer-of';
import type { ModelWriter } from '../write/writer';
import { type LinkLooks, lookFor, readLinkLooks, seeThroughOf } from './link-looks';
import { mapMatrix, readLinks, type Georeference, type ModelLink } from './model-links';

/// Where a linked model stands in the 3D view, by its link's matrix.
export const inScene = (host: ModelWriter, link: ModelWriter, m: Matrix): Matrix => mul(invert(viewerToModel(host))!, mul(m, viewerToModel(link)));

export interface LinkedModels {
  list(): ModelLink[];
  /// What links look like in single views.
  looks(): LinkLooks;
  /// The open model of a link, if its file was read.
  loaded(id: string): ModelEntry | null;
  /// Reads a link's file, or the file that it was read from before once more. False when there is none to read.
  read(id: string, file?: HostFile): Promise<boolean>;
  /// Where a file stands by the map positions of both models, or null when one has none.
  byMap(id: string): Matrix | null;
  /// Runs whenever a linked model was read and put in its place.
  onPlaced(run: () => void): void;
  dispose: Dispose;
}

interface Link {
  host: ModelEntry;
  id: string;
  name: string; // another link may get the identifier of a removed one
  file: HostFile;
  entry: ModelEntry | null; // null as well when the person closed it
  failed?: string; // stamp of a state of the file that did not open
  removed?: boolean; // taken out of the model, which an undo may take back
}

const WATCH = 2000; // ms between two looks whether a file has changed

export function linkedModels(app: HalvynContext): LinkedModels {
  const { models, ST } = app;
  const links: Link[] = [];
  const hearers: (() => void)[] = [];
  const of = (id: string) => links.find((link) => !link.removed && link.host === app.cur() && link.id === id);
  const list = () => {
    const host = app.cur();
    return host ? readLinks(writerOf(host)) : [];
  };

  const place = (entry: ModelEntry, host: ModelEntry, m: Matrix) => {
    ST.viewer.placeModel(entry.mi, inScene(writerOf(host), writerOf(entry), m));
    ST.modelUi?.kit.buildScene();
  };
  const close = async (link: Link) => {
    const { entry } = link;
    link.entry = null;
    if (!entry || !models.includes(entry)) return;
    await app.closeModel?.(entry);
    ST.modelUi?.kit.buildScene();
  };
  /// The model that was there stays until the new one is open, and so does the file that is watched.
  const open = async (link: Link, m: Matrix, file = link.file, bytes?: Uint8Array) => {
    const entry = await app.openIfc(bytes ?? (await file.bytes()), { name: file.name, file, link: true });
    if (!entry) return false;
    const before = link.entry;
    Object.assign(link, { entry, file, failed: undefined });
    if (before?.visible === false) entry.visible = false;
    if (before && models.includes(before)) await app.closeModel?.(before);
    place(entry, link.host, m);
    show3d();
    for (const run of hearers) run();
    return true;
  };
  const looks = (): LinkLooks => (app.cur() ? readLinkLooks(writerOf(app.cur()!)) : new Map());
  const show3d = () => {
    const known = looks();
    for (const link of list()) {
      const entry = of(link.id)?.entry;
      if (!entry) continue;
      const look = lookFor(link, '3d', known);
      ST.viewer.setModelVisible(entry.mi, look.show && entry.visible !== false);
      ST.viewer.setModelSeeThrough(entry.mi, seeThroughOf(look));
    }
  };

  /// Reads files again that somebody else has written.
  const watch = async () => {
    for (const link of [...links]) {
      if (!link.entry || link.host !== app.cur() || ST.busy) continue;
      const stamp = await app.host.newerStamp(link.file).catch(() => '');
      if (!stamp || stamp === link.failed) continue;
      await app.guard(async () => {
        const file = fresh(link.file);
        const bytes = await file.bytes().catch(() => null);
        // while it is still being written, the next look finds more
        if (!bytes || (/\.ifc$/i.test(file.name) && !isWhole(bytes))) return;
        const record = list().find(({ id }) => id === link.id);
        if (!record) return;
        try {
          await open(link, record.m, file, bytes);
          app.status(app.t('links.read', { file: file.name }), false, true);
        } catch {
          link.failed = stamp;
        }
      });
    }
  };
  const timer = setInterval(() => void watch(), WATCH);

  /// After an edit, an undo or another placement.
  const follow = async () => {
    const host = app.cur();
    if (!links.some((link) => link.host === host)) return;
    show3d();
    const records = new Map(list().map((record) => [record.id, record]));
    for (const link of links.filter((each) => each.host === host)) {
      const record = records.get(link.id);
      const wasRemoved = link.removed;
      link.removed = record?.name !== link.name;
      if (!record || link.removed) await close(link);
      else if (link.entry) place(link.entry, link.host, record.m);
      else if (wasRemoved) await open(link, record.m);
    }
  };

  /// Where a link's file is: at its own place, else beside the model, which may have been moved together with it.
  const placeOf = async (location: string, host: ModelEntry): Promise<string | null> => {
    const beside = host.file?.path?.replace(/[^\\/]+$/, '');
    const places = [...(/^([a-z]:)?[\\/]/i.test(location) ? [location] : []), ...(beside ? [beside + location.replace(/^.*[\\/]/, '')] : [])];
    // a path of another system is none here
    for (const path of places) if (path !== host.file?.path && (await app.host.desktop!.exists?.(path).catch(() => false))) return path;
    return null;
  };
  /// The desktop host finds the files by itself.
  const find = async () => {
    while (ST.busy) await new Promise((resolve) => setTimeout(resolve, 200)); // the model itself is still being opened
    await app.guard(async () => {
      const host = app.cur();
      for (const { id, location } of list()) {
        const path = of(id) || !host ? null : await placeOf(location, host);
        if (path) await self.read(id, pathFile(path, app.host.desktop!)).catch(() => false);
      }
    });
  };

  /// Hands a link to the model that was read again from the file of the one that held it.
  const inherit = (link: Link): boolean => {
    const next = app.cur();
    const record = next?.name === link.host.name && !of(link.id) && list().find(({ id, name }) => id === link.id && name === link.name);
    if (!next || !record) return false;
    link.host = next;
    if (link.entry) place(link.entry, next, record.m);
    return true;
  };

  const self: LinkedModels = {
    list,
    looks,
    loaded: (id) => of(id)?.entry ?? null,
    async read(id, file) {
      const host = app.cur();
      const record = list().find((each) => each.id === id);
      const known = of(id);
      const from = file ?? (known && fresh(known.file));
      if (!host || !record || !from) return false;
      const link = known ?? { host, id, name: record.name, file: from, entry: null };
      if (!known) links.push(link);
      try {
        return await open(link, record.m, from);
      } finally {
        if (!known && !link.entry) links.splice(links.indexOf(link), 1);
      }
    },
    byMap(id) {
      const [host, link] = [app.cur(), of(id)?.entry];
      if (!host || !link) return null;
      const [w, other] = [writerOf(host), writerOf(link)];
      return mapMatrix(positionOf(w), positionOf(other), w.unitMm, other.unitMm);
    },
    onPlaced: (run) => void hearers.push(run),
    dispose: dispose(
      () => clearInterval(timer),
      app.on('edit', follow),
      app.on('active', (entry) => {
        if (entry && app.host.desktop) void find();
      }),
      app.on('models', async () => {
        // the person closed a linked model, or the one that links it
        for (const link of [...links]) {
          if (link.entry && !models.includes(link.entry)) link.entry = null;
          if (models.includes(link.host) || inherit(link)) continue;
          links.splice(links.indexOf(link), 1);
          await close(link);
        }
        if (links.length) show3d(); // the list shows and hides models, too
      }),
    ),
  };
  return self;
}

/// A file that was read keeps its content, so that it is asked for anew.
const fresh = (file: HostFile, desktop = globalThis.orvaneDesktop): HostFile =>
  file.handle ? hostFile({ name: file.name, handle: file.handle }) : file.path && desktop ? pathFile(file.path, desktop) : file;

function positionOf({ api, mid }: ModelWriter): Georeference | null {
  const found = readGeoref(api, mid);
  return found?.kind === 'map' ? found : null;
}

/// A STEP file ends with its own last words.
const isWhole = (bytes: Uint8Array): boolean => new TextDecoder('latin1').decode(bytes.subarray(-200)).includes('END-ISO-10303-21');
