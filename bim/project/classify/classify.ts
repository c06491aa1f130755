/// Classification systems and tables of their codes. A table comes from a spreadsheet that the person loads; what it
/// holds is only searched, never needed: any code can be typed.

import { parseCsv, separatorOf } from '../../../base/csv';
import { line, listOf, recordOf } from '../../write/rows';

export interface System {
  id: string;
  name: string;
  ifcName: string; // as the file names it
  publisher: string;
  example: string;
  shape: RegExp; // of its codes
  named: RegExp; // the names that files give it
}

export const SYSTEMS: readonly System[] = [
  { id: 'uniclass', name: 'Uniclass 2015', ifcName: 'Uniclass 2015', publisher: 'NBS', example: 'Ss_25_10_30', shape: /^[A-Z][A-Za-z](_\d\d){1,5}$/, named: /uniclass/i },
  { id: 'omniclass', name: 'OmniClass', ifcName: 'OmniClass', publisher: 'CSI', example: '23-17 11 00', shape: /^\d\d-\d\d( \d\d){0,5}$/, named: /omni ?class/i },
  { id: 'uniformat', name: 'UniFormat', ifcName: 'UniFormat', publisher: 'CSI', example: 'B2010', shape: /^[A-Z]\d{0,8}(\.\d{1,3})*$/, named: /uni ?format/i },
  { id: 'masterformat', name: 'MasterFormat', ifcName: 'MasterFormat', publisher: 'CSI', example: '08 14 16', shape: /^\d\d( ?\d\d){0,2}(\.\d\d)?$/, named: /master ?format/i },
  { id: 'din276', name: 'DIN 276', ifcName: 'DIN 276', publisher: 'DIN', example: '344', shape: /^\d{3}(\.\d+)*$/, named: /din[ _-]*276/i },
  { id: 'nlsfb', name: 'NL-SfB', ifcName: 'NL-SfB', publisher: 'BIM Loket', example: '21.12', shape: /^\(?\d\d(\.\d{1,2}){0,2}\)?$/, named: /nl[ /_-]*sfb/i },
  { id: 'coclass', name: 'CoClass', ifcName: 'CoClass', publisher: 'Svensk Byggtjänst', example: 'QQA10', shape: /^[A-Z]{1,3}\d{0,3}$/, named: /co ?class/i },
];

export const SYSTEM_IDS = SYSTEMS.map(({ id }) => id);
export const systemById = (id: string): System | undefined => SYSTEMS.find((system) => system.id === id);

/// The system that a classification's name means.
export const systemOf = (name: string): System | undefined => SYSTEMS.find(({ ifcName }) => ifcName === name) ?? SYSTEMS.find(({ named }) => named.test(name));

export const codeLooksRight = (system: string, code: string): boolean => systemById(system)?.shape.test(code) ?? false;
export const cleanCode = (value: unknown): string => line(value, 60);
export const cleanTitle = (value: unknown): string => line(value, 200);

// ---- tables of codes

export interface Pack {
  id: string;
  system: string;
  edition: string;
  rows: [code: string, title: string][];
}

const MOST_ROWS = 60_000;
const CODE = /^(code|number|notation|item|kg|kostengruppe|classification)\b/i;
const TITLE = /^(title|name|description|label|text|bezeichnung|omschrijving|benämning)\b/i;

/// A table from the text of a spreadsheet: columns with a telling heading, else the first two.
export function packFromCsv(text: string, { id, system, edition }: Omit<Pack, 'rows'>): Pack | null {
  const all = parseCsv(text, separatorOf(text), true);
  const [head = []] = all;
  const [code, title] = [CODE, TITLE].map((form) => head.findIndex((cell) => form.test(cell.trim())));
  const headed = code >= 0;
  const [from, to] = headed ? [code, title >= 0 ? title : code ? 0 : 1] : [0, 1];
  const rows = all.slice(headed ? 1 : 0, MOST_ROWS).flatMap((cells): Pack['rows'] => {
    const own = cleanCode(cells[from]);
    return own ? [[own, cleanTitle(cells[to])]] : [];
  });
  // a table of other things has no codes that look like the system's
  return rows.some(([each]) => codeLooksRight(system, each)) ? { id, system, edition: line(edition, 80), rows } : null;
}

/// Tables as they were stored.
export const cleanPacks = (value: unknown): Pack[] =>
  listOf(value).flatMap((each) => {
    const { id, system, edition, rows } = recordOf(each);
    if (typeof id !== 'string' || typeof system !== 'string' || !SYSTEM_IDS.includes(system)) return [];
    const pairs = listOf(rows).flatMap((row): Pack['rows'] => {
      const [code, title] = listOf(row);
      return cleanCode(code) ? [[cleanCode(code), cleanTitle(title)]] : [];
    });
    return [{ id, system, edition: line(edition, 80), rows: pairs }];
  });

export interface CodeRow {
  code: string;
  title: string;
  pack: string;
}

export type PackIndex = ReturnType<typeof packIndex>;

export function packIndex(packs: readonly Pack[]) {
  const systems = new Map<string, Map<string, CodeRow>>();
  for (const { id, system, rows } of packs) {
    const known = systems.get(system) ?? new Map<string, CodeRow>();
    systems.set(system, known);
    for (const [code, title] of rows) {
      const key = code.toLowerCase();
      if (!known.has(key)) known.set(key, { code, title, pack: id });
    }
  }
  return {
    has: (system: string): boolean => systems.has(system),
    count: (system: string): number => systems.get(system)?.size ?? 0,
    find: (system: string, code: string): CodeRow | undefined => systems.get(system)?.get(code.trim().toLowerCase()),
    /// Codes that begin with the text, then those whose code and title have all its words.
    search(system: string, text: string, limit = 30): CodeRow[] {
      const wanted = text.trim().toLowerCase();
      const begin: CodeRow[] = [];
      const worded: CodeRow[] = [];
      if (!wanted) return begin;
      const words = wanted.split(/\s+/);
      for (const [key, row] of systems.get(system) ?? []) {
        if (key.startsWith(wanted)) begin.push(row);
        else if (worded.length < limit) {
          const all = `${key} ${row.title.toLowerCase()}`;
          if (words.every((word) => all.includes(word))) worded.push(row);
        }
        if (begin.length >= limit) break;
      }
      return [...begin, ...worded].slice(0, limit);
    },
  };
}

// ---- which code counts

export interface Code {
  code: string;
  title: string;
}
export type Codes = Record<string, Code>; // by system
export type EffectiveCode = Code & { from: 'element' | 'type' | 'default' };

/// An element's own code counts before that of its type, and that before the project's default.
export function effective(own: Codes, type: Codes, fallback: Codes): Record<string, EffectiveCode> {
  const found: Record<string, EffectiveCode> = {};
  for (const [from, codes] of [['element', own], ['type', type], ['default', fallback]] as const) {
    for (const [system, { code, title }] of Object.entries(codes)) if (code) found[system] ??= { code, title: title || '', from };
  }
  return found;
}
