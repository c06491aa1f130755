/// The packs of this page: the person's own and their usual choice in this browser, and what the open project chose for
/// itself, kept in its file.

import { keepPins, packStore, type DrawingChoice } from '../../../engines/regulations';
import { regsLibrary } from './library';
import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { parsed, recordOf } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';

const PSET = 'Orvane_Regulations';
/**
 * Written into each record and required when one is read. With a new version number here,
 * readDrawing() gives null for the records already in files.
 */
const FORMAT = { format: 'wj-regs-drawing', version: 1 };
const KEYS = { own: 'halvyn.regs.own', mode: 'halvyn.regs.mode', on: 'halvyn.regs.on' };

export const packs = packStore();
export const library = regsLibrary();

export const takeLibrary = (): void => packs.setLibraryPacks(library.installedPacks());

const stored = (key: string): unknown => {
  try {
    // A missing key, broken JSON and barred storage all come out as null, so callers need just one
    // fallback.
    return JSON.parse(localStorage.getItem(key) ?? 'null');
  } catch {
    return null;
  }
};

export function loadChoice(): void {
  takeLibrary();
  const [own, on] = [stored(KEYS.own), stored(KEYS.on)];
  packs.setOwnPacks(Array.isArray(own) ? own : []);
  packs.setMode(stored(KEYS.mode));
  // A stored empty list is passed on as it is; only a missing or malformed one becomes null.
  packs.setActivePacks(Array.isArray(on) ? (on as string[]) : null);
  library.onExternalChange(takeLibrary);
  if (library.regionCodes().length) void library.refreshInstalled().then(({ updated }) => updated.length && takeLibrary());
}

/// False when the browser has no room.
export function keepChoice(): boolean {
  // The writes go one by one, so false can also mean that the earlier ones were kept.
  try {
    localStorage.setItem(KEYS.own, JSON.stringify(packs.ownPacks()));
    localStorage.setItem(KEYS.mode, JSON.stringify(packs.mode));
    localStorage.setItem(KEYS.on, JSON.stringify(packs.listedIds()));
    return true;
  } catch {
    return false;
  }
}

const textIn = (w: ModelWriter): string => {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = project === undefined ? null : w.readPset(project, PSET)?.Record;
  return typeof text === 'string' ? text : '';
};

const readable = (record: Record<string, unknown>) => record.format === FORMAT.format && record.version === FORMAT.version;

/// The project's own choice with the versions it was made with, or null.
export function readDrawing(w: ModelWriter): (Record<string, unknown> & { versions?: unknown }) | null {
  const record = recordOf(parsed(textIn(w)));
  return readable(record) ? record : null;
}

export const drawingOp = (choice: DrawingChoice | null, repin: readonly string[] = []) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('views.err.noproject');
    const before = textIn(w);
    // The text 'null' is what this operation writes for no choice, so it counts as nothing stored.
    // Any other text that readDrawing() doesn't recognise, such as a record of another version,
    // leads to the refusal.
    if (before && before !== 'null' && !readDrawing(w)) refuse('regs.err.foreign');
    // The earlier versions have to be read here, before the upsert below replaces the record that
    // holds them.
    const versions = choice ? keepPins(readDrawing(w)?.versions, choice.packs, packs.listPacks(), repin) : {};
    // Dropping the choice keeps the property and writes 'null' into it. The versions come last in
    // the object, so they win over a field of that name in the choice.
    w.upsertPset(project, PSET, [['Record', 'IFCTEXT', choice ? JSON.stringify({ ...FORMAT, ...choice, versions }) : 'null']]);
    return { id: project, ids: [] };
  });
