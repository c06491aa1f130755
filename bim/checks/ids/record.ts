/// Which IDS a model is held against. The model keeps its name and the digest of its text, and the whole text when the
/// person wants that; all texts seen here are kept in this browser, by digest.

import { refuse } from '../../../base/refusal';
import { sha256 } from '../../../base/sha256';
import { openDatabase, transact } from '../../../shell/files/database';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';

export interface IdsRef {
  name: string; // of the file
  hash: string;
  title: string;
  version: string;
  text?: string;
}

const PSET = 'Orvane_Ids';
const NAME = 200;

export const digest = (text: string): string => sha256(new TextEncoder().encode(text));

export function cleanIdsRef(given: Record<string, unknown> | null): IdsRef | null {
  const text = (name: string, longest = NAME) => (typeof given?.[name] === 'string' ? given[name].slice(0, longest) : '');
  const [hash, embedded] = [text('Hash'), text('Text', Infinity)];
  if (!/^[0-9a-f]{64}$/.test(hash)) return null;
  return { name: text('Name'), hash, title: text('Title'), version: text('Version'), ...(embedded.trim() && { text: embedded }) };
}

export function readIdsRef(w: ModelWriter): IdsRef | null {
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined ? null : cleanIdsRef(w.readPset(project, PSET));
}

/// Null makes the model forget it. Texts that are not given are emptied, or the old ones would stay.
export const idsRefOp = (ref: IdsRef | null) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('views.err.noproject');
    w.upsertPset(project, PSET, [
      ['Name', 'IFCLABEL', ref?.name ?? ''],
      ['Hash', 'IFCLABEL', ref?.hash ?? ''],
      ['Title', 'IFCLABEL', ref?.title ?? ''],
      ['Version', 'IFCLABEL', ref?.version ?? ''],
      ['Text', 'IFCTEXT', ref?.text ?? ''],
    ]);
    return { id: project, ids: [] };
  });

// ---- the texts

const kept = new Map<string, string>(); // for the life of the tab

async function store<T>(mode: IDBTransactionMode, work: (texts: IDBObjectStore) => IDBRequest<T> | void): Promise<T | undefined> {
  const database = await openDatabase('wj-ids', ['texts']);
  try {
    return await transact(database, 'texts', mode, work);
  } finally {
    database.close();
  }
}

/// Keeps a text under its own digest. Where the browser keeps nothing, the tab does.
export async function putText(text: string): Promise<void> {
  const hash = digest(text);
  kept.set(hash, text);
  await store('readwrite', (texts) => void texts.put(text, hash)).catch(() => {});
}

export async function getText(hash: string): Promise<string | null> {
  const known = kept.get(hash);
  if (known !== undefined) return known;
  const found: unknown = await store('readonly', (texts) => texts.get(hash) as IDBRequest<unknown>).catch(() => null);
  if (typeof found !== 'string') return null;
  kept.set(hash, found);
  return found;
}
