/// Which elements of a model are worked on elsewhere, and what came back. The book lies in the store that the
/// applications share, under the model's project.

import { meshToPrism } from '../../../base/prism';
import { Refusal } from '../../../base/refusal';
import { compareMeshes, encodeMesh, type Comparison, meshHash } from '../../../formats/partlink/mesh';
import { type PartPackage, type PartRef, type ReadUpdate, readUpdate } from '../../../formats/partlink/update';
import { freshId } from '../../../shell/files/host-file';
import type { PartStore } from '../../../shell/files/part-links';
import { recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { meshOfElement } from './part-ops';

export interface PartRecord {
  link: string;
  guid: string;
  name: string;
  cls: string; // IFC class
  hash: string; // of the shape that was sent, or taken last
  rev: number; // taken or declined last; 0 before the first
  app: string; // that it last came from
  state: 'sent' | 'changed' | 'taken' | 'kept'; // "changed" while a newer shape waits for the person's word
}

export interface Changed {
  record: PartRecord;
  update: ReadUpdate;
  comparison: Comparison | null; // null when the element is gone
  stale: boolean; // the element was changed here, too
}

const bookKey = (w: ModelWriter): string => w.guidOf(w.index.ofType('IFCPROJECT')[0]) ?? '';

const STATES = ['sent', 'changed', 'taken', 'kept'] as const;

export async function readBook(store: PartStore, w: ModelWriter): Promise<Map<string, PartRecord>> {
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const kept = recordOf(await store.get('book', bookKey(w)));
  return new Map(
    Object.entries(kept).flatMap(([link, raw]): [string, PartRecord][] => {
      const { guid, name, cls, hash, rev, app, state } = recordOf(raw);
      if (!text(guid)) return [];
      return [[link, { link, guid: text(guid), name: text(name), cls: text(cls), hash: text(hash), rev: Number(rev) || 0, app: text(app), state: STATES.find((each) => each === state) ?? 'sent' }]];
    }),
  );
}

async function keep(store: PartStore, w: ModelWriter, record: PartRecord): Promise<void> {
  const book = await readBook(store, w);
  await store.put('book', bookKey(w), Object.fromEntries(book.set(record.link, record)));
}

/// An element as the other application gets it.
export function packPart(w: ModelWriter, id: number, about: Pick<PartRef, 'link' | 'name' | 'ifcClass' | 'file'>): PartPackage {
  const mesh = meshOfElement(w, id);
  const prism = meshToPrism(mesh.positions, mesh.indices);
  return { source: { ...about, globalId: w.guidOf(id) ?? '', hash: meshHash(mesh), rev: 0, ...(prism && { prism }) }, mesh: encodeMesh(mesh), context: [] };
}

/// Puts a part where the other application finds it. `link` is the one it had before, or a new one.
export async function sendPart(store: PartStore, w: ModelWriter, { source, ...part }: PartPackage): Promise<void> {
  const before = (await readBook(store, w)).get(source.link);
  // what still waits for an answer goes on waiting
  const pending = before?.state === 'changed' ? recordOf(await store.get('pending', source.link)) : {};
  const waiting = Number(pending.rev) || 0;
  await store.put('package', source.link, { ...part, source: { ...source, rev: Math.max(before?.rev ?? 0, waiting) } });
  const { link, globalId, name, ifcClass, hash } = source;
  await keep(store, w, { link, guid: globalId, name, cls: ifcClass, hash, rev: before?.rev ?? 0, app: before?.app ?? '', state: waiting ? 'changed' : 'sent' });
}

/// The link of an element: each keeps the one that it was first sent with.
export async function linkFor(store: PartStore, w: ModelWriter, guid: string): Promise<string> {
  return [...(await readBook(store, w)).values()].find((record) => record.guid === guid)?.link ?? freshId();
}

/// Takes what came back for this model out of the post. What can't be read is told to `refused`; an update of a newer
/// version stays for an application that understands it.
export async function takeUpdates(store: PartStore, w: ModelWriter, refused: (error: Refusal, link: string) => void): Promise<void> {
  const book = await readBook(store, w);
  for (const link of book.size ? await store.keys('update') : []) {
    const record = book.get(link);
    if (!record) continue; // of another model
    const raw = await store.get('update', link);
    let update: ReadUpdate | null = null;
    try {
      update = readUpdate(raw);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      refused(error, link);
      if (error.key === 'partlink.err.version') continue;
    }
    if (update && update.rev > record.rev) {
      await store.put('pending', link, raw);
      await keep(store, w, { ...record, app: update.from.app, state: 'changed' });
    }
    await store.take('update', link, raw);
  }
}

/// What waits for the person's word, beside the element as it is now.
export async function changedPart(store: PartStore, w: ModelWriter, record: PartRecord): Promise<Changed> {
  const update = readUpdate(await store.get('pending', record.link));
  const [id] = w.index.withGuid(record.guid);
  const now = id === undefined ? null : meshOfElement(w, id);
  return { record, update, comparison: now && compareMeshes(now, update.mesh), stale: !!now && meshHash(now) !== record.hash };
}

/// The person has taken a shape, or keeps their own.
export async function settle(store: PartStore, w: ModelWriter, { record, update }: Changed, taken: boolean): Promise<void> {
  const [id] = taken ? w.index.withGuid(record.guid) : [];
  // as it was built: its triangles may be others than those that came
  const hash = id === undefined ? record.hash : meshHash(meshOfElement(w, id));
  await keep(store, w, { ...record, rev: update.rev, state: taken ? 'taken' : 'kept', hash });
  await store.delete('pending', record.link);
}
