/// Which drawings of a vault show each other. A drawing names the files that it links, as they lay on the computer where
/// it was saved.

import { linkedDrawings } from '../../dwg/linked';
import { readDrawingModel } from '../../../shell/drawing/read/read-drawing';
import { type Doc, samePath } from './log';
import type { Vault } from './vault';

export interface Reference {
  text: string; // as the drawing has it
  doc: Doc | null; // null when the vault has no such document
}

/// The place in the folder that a reference leads to; nothing for one that begins elsewhere, or leads out.
export function resolveRef(from: string, reference: string): string | null {
  const text = reference.trim().replaceAll('\\', '/');
  if (!text || /^([a-z]:|\/|[a-z][\w+.-]*:\/\/)/i.test(text)) return null;
  const names = from.split('/').slice(0, -1);
  for (const name of text.split('/')) {
    if (!name || name === '.') continue;
    if (name !== '..') names.push(name);
    else if (names.pop() === undefined) return null;
  }
  return names.join('/') || null;
}

const lastName = (path: string): string => path.split(/[\\/]/).at(-1)!;

/// A file from another computer is known by its name, where only one document has that.
export function targetOf(docs: readonly Doc[], from: string, reference: string): Doc | null {
  const path = resolveRef(from, reference);
  const exact = path === null ? undefined : docs.find((doc) => samePath(doc.path, path));
  if (exact) return exact;
  const named = docs.filter((doc) => samePath(lastName(doc.path), lastName(reference)));
  return named.length === 1 ? named[0] : null;
}

const isDrawing = ({ kind }: Doc): boolean => kind === 'dwg' || kind === 'dxf';
const known = new Map<string, string[]>(); // by the hash of a document's contents

async function referencesIn({ folder }: Vault, doc: Doc): Promise<string[]> {
  const before = known.get(doc.sha);
  if (before) return before;
  const bytes = await folder.read(doc.path);
  if (!bytes) return [];
  const found = await readDrawingModel(bytes, doc.kind as 'dwg' | 'dxf').then((model) => linkedDrawings(model).map(({ name, xrefPath }) => xrefPath || `${name}.dwg`)).catch(() => []);
  known.set(doc.sha, found);
  return found;
}

/// The drawings that one shows, and those that show it. One that can't be read shows nothing.
export async function referencesOf(vault: Vault, of: Doc): Promise<{ uses: Reference[]; usedBy: Doc[] }> {
  const { docs } = vault;
  const usedBy: Doc[] = [];
  let uses: Reference[] = [];
  for (const doc of docs.filter(isDrawing)) {
    const found = (await referencesIn(vault, doc)).map((text): Reference => ({ text, doc: targetOf(docs, doc.path, text) }));
    if (doc.id === of.id) uses = found;
    else if (found.some((reference) => reference.doc?.id === of.id)) usedBy.push(doc);
  }
  return { uses, usedBy };
}
