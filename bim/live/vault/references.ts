/// What the documents of a vault have to do with each other: a drawing shows others, an assembly is made of parts. Out of
/// that come the list of all that a document needs, and where one is used.

import { csvText } from '../../../base/csv';
import { lastPart } from '../../../shell/files/host-file';
import { type Doc, type DocState, folded, type Reference } from './log';

export interface Use extends Reference {
  doc: Doc | null; // null when the vault has no such document
}

interface Known {
  paths: Map<string, Doc>;
  names: Map<string, Doc[]>;
  numbers: Map<string, Doc[]>;
}
/// A vault has thousands of documents, and each may be asked for its references.
const known = new WeakMap<readonly Doc[], Known>();

function indexOf(docs: readonly Doc[]): Known {
  let index = known.get(docs);
  if (index) return index;
  index = { paths: new Map(docs.toReversed().map((doc) => [folded(doc.path), doc])), names: new Map(), numbers: new Map() };
  const add = (to: Map<string, Doc[]>, key: string, doc: Doc) => void (to.get(key)?.push(doc) ?? to.set(key, [doc]));
  for (const doc of docs) {
    add(index.names, folded(lastPart(doc.path)), doc);
    if (doc.number) add(index.numbers, folded(doc.number), doc);
  }
  known.set(docs, index);
  return index;
}

/// A part is known by its number, a file by its place. One from another computer is known by its name, where only one
/// document has that.
export function linkTarget(docs: readonly Doc[], { kind, number, path, ref }: Reference): Doc | null {
  const { paths, names, numbers } = indexOf(docs);
  if (kind === 'part') {
    const numbered = (number && numbers.get(folded(number))) || [];
    return numbered.find((doc) => doc.kind !== 'assembly') ?? numbered[0] ?? null;
  }
  const exact = path === null ? undefined : paths.get(folded(path));
  const named = names.get(folded(lastPart(ref))) ?? [];
  return exact ?? (named.length === 1 ? named[0] : null);
}

export const usesOf = (docs: readonly Doc[], { uses }: Doc): Use[] => uses.map((use) => ({ ...use, doc: linkTarget(docs, use) }));

export const whereUsed = (docs: readonly Doc[], id: string): Doc[] => docs.filter((doc) => doc.id !== id && doc.uses.some((use) => linkTarget(docs, use)?.id === id));

// ---- the parts list

export interface BomRow {
  level: number;
  item: string; // "2.1"
  id: string | null;
  path: string | null;
  name: string;
  number: string;
  rev: string;
  state: DocState | '';
  kind: Reference['kind'];
  qty: number;
  total: number; // of all that stand above it
  missing: boolean;
  cycle: boolean; // it is made of itself
  cut: boolean; // what would follow is left out: the list is long enough
}

const DEEPEST = 20;
const LONGEST = 5000; // rows: assemblies that repeat each other would multiply them

/// All that a document is made of, each with its own parts below it.
export function bom(docs: readonly Doc[], id: string, { depth = DEEPEST, longest = LONGEST } = {}): BomRow[] {
  const rows: BomRow[] = [];
  const add = (of: Doc, above: Pick<BomRow, 'item' | 'level' | 'total'>, chain: readonly string[]) => {
    let count = 0;
    for (const use of usesOf(docs, of)) {
      const { kind, doc, ref, path } = use;
      const qty = kind === 'part' ? Math.max(0, Math.trunc(use.qty ?? 0)) : 1;
      if (!qty) continue;
      if (rows.length >= longest) {
        rows.at(-1)!.cut = true;
        break;
      }
      const item = `${above.item && `${above.item}.`}${++count}`;
      const row: BomRow = {
        level: above.level + 1, item, id: doc?.id ?? null, path: doc?.path ?? path, name: use.name || lastPart(doc?.path ?? ref),
        number: doc?.number ?? use.number ?? '', rev: doc?.rev ?? '', state: doc?.state ?? '', kind, qty, total: qty * above.total,
        missing: !doc, cycle: !!doc && chain.includes(doc.id), cut: false,
      };
      rows.push(row);
      if (!doc || row.cycle || !doc.uses.length) continue;
      row.cut = row.level >= depth || rows.length >= longest;
      if (!row.cut) add(doc, row, [...chain, doc.id]);
    }
  };
  const root = docs.find((doc) => doc.id === id);
  if (root) add(root, { item: '', level: 0, total: 1 }, [root.id]);
  return rows;
}

export interface BomWords {
  head: readonly string[];
  missing?: string;
  cycle?: string;
  cut?: string;
  state?: (state: DocState) => string;
}

/// Item, level, number, name, path, revision, state, quantity, total and a note.
export const bomTable = (rows: readonly BomRow[], { missing = 'not in the vault', cycle = 'uses itself', cut = 'more is left out', state = String }: Omit<BomWords, 'head'> = {}): string[][] =>
  rows.map((row) => [row.item, String(row.level), row.number, row.name, row.path ?? '', row.rev, row.state && state(row.state), String(row.qty), String(row.total), row.missing ? missing : row.cycle ? cycle : row.cut ? cut : '']);

export const bomCsv = (rows: readonly BomRow[], { head, ...words }: BomWords): string => `\ufeff${csvText([[...head], ...bomTable(rows, words)])}`;

// ---- title blocks

export interface TitleBlockWords {
  stateLabel?: (state: DocState) => string;
  date?: (iso: string) => string;
}

/// What title blocks say of a document, under each of the names by which they ask for it.
export function titleBlockValues(doc: Doc | null, { stateLabel = String, date = (iso) => iso.slice(0, 10) }: TitleBlockWords = {}): Record<string, string> {
  if (!doc) return {};
  const { id, rev, state, revs } = doc;
  const at = revs.at(-1)?.at;
  const values = {
    'VAULT.REV,VAULT_REV,REV,REVISION,REV_NO': rev,
    'VAULT.STATE,VAULT_STATE': stateLabel(state),
    'VAULT.DATE,VAULT_DATE,REV_DATE,REVDATE': at ? date(at) : '',
    'VAULT.APPROVER,VAULT_APPROVER,APPROVED_BY': revs.findLast(({ approver }) => approver)?.approver ?? '',
    'VAULT.ID,VAULT_ID': id,
  };
  return Object.fromEntries(Object.entries(values).flatMap(([names, value]) => names.split(',').map((name) => [name, value])));
}
