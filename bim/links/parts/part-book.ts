/// Which elements of a model are worked on elsewhere, and what came back. The book lies in the store that the
/// applications share, under the model's project.

import { Refusal } from '../../../base/refusal';
import { compareMeshes, encodeMesh, type Comparison, meshHash } from '../../../formats/partlink/mesh';
import { type PartPackage, type ReadUpdate, readUpdate } from '../../../formats/partlink/update';
import { freshId } from '../../../shell/files/host-file';
import type { PartStore } from '../../../shell/files/part-links';
import type { ModelWriter } from '../../write/writer';
import { meshOfElement } from './part-ops';

export interface PartRecord {
  link: string;
  guid: string;
  name: string;
  hash: string; // of the shape that was sent
  rev: number; // taken or declined last; 0 before the first
  changed?: boolean; // a newer shape waits for the person's word
}

export interface Changed {
  record: PartRecord;
  update: ReadUpdate;
  comparison: Comparison | null; // null when the element is gone
  stale: boolean; // the element was changed here, too
}

const bookKey = (w: ModelWriter): string => w.guidOf(w.index.ofType('IFCPROJECT')[0]) ?? '';

export async function readBook(store: PartStore, w: ModelWriter): Promise<Record<string, PartRecord>> {
  return ((await store.get('book', bookKey(w))) ?? {}) as Record<string, PartRecord>;
}

const keep = async (store: PartStore, w: ModelWriter, record: PartRecord) => store.put('book', bookKey(w), { ...(await readBook(store, w)), [record.link]: record });

/// An element as the other application gets it. Each time it is sent it has a link of its own.
export function packPart(w: ModelWriter, id: number, name: string, file: string): PartPackage {
  const mesh = meshOfElement(w, id);
  return { link: freshId(), name, file, hash: meshHash(mesh), mesh: encodeMesh(mesh) };
}

export async function sendPart(store: PartStore, w: ModelWriter, id: number, part: PartPackage): Promise<void> {
  await store.put('package', part.link, part);
  await keep(store, w, { link: part.link, guid: w.guidOf(id) ?? '', name: part.name, hash: part.hash, rev: 0 });
}

/// Takes what came back for this model out of the post, and gives all that waits for an answer. What can't be read is
/// told to `refused`; an update of a newer version stays for an application that understands it.
export async function takeUpdates(store: PartStore, w: ModelWriter, refused: (error: Refusal) => void): Promise<Changed[]> {
  const book = await readBook(store, w);
  for (const link of await store.keys('update')) {
    const record = book[link];
    if (!record) continue; // of another model
    const raw = await store.get('update', link);
    try {
      const { rev } = readUpdate(raw);
      if (rev > record.rev) {
        await store.put('pending', link, raw);
        await keep(store, w, { ...record, changed: true });
      }
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      refused(error);
      if (error.key === 'partlink.err.version') continue;
    }
    await store.take('update', link, raw);
  }
  const changed = Object.values(await readBook(store, w)).filter((record) => record.changed);
  return Promise.all(
    changed.map(async (record) => {
      const update = readUpdate(await store.get('pending', record.link));
      const [id] = w.index.withGuid(record.guid);
      const now = id === undefined ? null : meshOfElement(w, id);
      return { record, update, comparison: now && compareMeshes(now, update.mesh), stale: !!now && meshHash(now) !== record.hash };
    }),
  );
}

/// The person has taken a shape, or keeps their own.
export async function settle(store: PartStore, w: ModelWriter, { record, update }: Changed, taken: boolean): Promise<void> {
  await keep(store, w, { ...record, rev: update.rev, changed: false, ...(taken && { hash: update.hash }) });
  await store.delete('pending', record.link);
}
