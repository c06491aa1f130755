/// Loads as the panel lists and changes them: those that are alike but for their member are one row.

import type { Direction, Vec3 } from '../../../engines/structure';
import type { AnalysisCombo, AnalysisSettings, CaseLoad } from './settings';

/**
 * The numbers in at are positions in the loads of that case, so they hold only until its list of
 * loads changes.
 */
export interface LoadRow {
  case: string;
  load: CaseLoad; // the first of them
  at: number[]; // their places in the case
  members: string[];
}

export function loadRows({ cases }: AnalysisSettings): LoadRow[] {
  return cases.flatMap(({ id, loads }) => {
    const rows = new Map<string, LoadRow>();
    loads.forEach((load, at) => {
      // Member loads share a key when all but the member is equal: 5 kN/m on three beams is one
      // row with three places. Other loads are keyed by their position, which cannot clash with a
      // JSON text, so each keeps a row of its own.
      const key = load.type === 'udl' || load.type === 'point' ? JSON.stringify({ ...load, member: '' }) : String(at);
      const row = rows.get(key) ?? { case: id, load, at: [], members: [] };
      row.at.push(at);
      if (load.type === 'udl' || load.type === 'point') row.members.push(load.member);
      if (load.type === 'total') row.members.push(...load.members);
      rows.set(key, row);
    });
    return [...rows.values()];
  });
}

/// Forces in kN and kN/m, positive in the way that the words say: a downward load reads positive.
/// Floor loads are kN/m².
export const DIRECTIONS = ['down', 'X', 'Y', 'Z', 'y', 'z'] as const;
export type Way = (typeof DIRECTIONS)[number];

/**
 * Gives a position, not a value. Of equal sizes the first wins, and an empty list gives 0.
 */
const largest = (F: readonly number[]): number => F.reduce((best, value, k) => (Math.abs(value) > Math.abs(F[best]) ? k : best), 0);

/**
 * Stored loads are in N and mm: N/mm equals kN/m and needs no factor, forces are divided by 1000,
 * and N/mm² times 1000 is kN/m². A node load is told by its largest component alone: F of [0,
 * -5000, 2000] reads as Y, -5.
 */
export function wayOf(load: CaseLoad): { way: Way | Direction; value: number } {
  const [dir, value] =
    load.type === 'node' ? [(['X', 'Y', 'Z'] as const)[largest(load.F) % 3], load.F[largest(load.F)] / 1000]
    : load.type === 'floor' ? (['Z', load.p * 1000] as const)
    : load.type === 'settle' ? [load.dir, load.by]
    : load.type === 'udl' ? [load.dir, load.w]
    : [load.dir, (load.type === 'point' ? load.P : load.F) / 1000];
  // A Z load of -5 reads as down, 5. Zero stays Z, since it has no side.
  return dir === 'Z' && value < 0 ? { way: 'down', value: -value } : { way: dir, value };
}

/**
 * Turns the words back into a stored direction and sign, undoing the last step of wayOf: down, 5
 * becomes Z, -5.
 */
const signed = (way: Way | Direction, value: number): { dir: Direction; value: number } => (way === 'down' ? { dir: 'Z', value: -value } : { dir: way, value });

/// The same load with another size; the two ends of a sloping one keep their ratio.
export function resized(load: CaseLoad, value: number): CaseLoad {
  // The value is meant in the way that the load reads now: a beam load of -5 along Z reads as
  // down, so 8 is stored as -8.
  const { way } = wayOf(load);
  const next = signed(way, value).value;
  switch (load.type) {
    case 'udl':
      // From w -4 and w2 -2, a new w of -8 gives w2 -4. With w at zero there is no ratio to keep,
      // and w2 stays as it is.
      return { ...load, w: next, ...(load.w2 === undefined || !load.w ? {} : { w2: (load.w2 * next) / load.w }) };
    case 'settle':
      return { ...load, by: next };
    case 'floor':
      return { ...load, p: next / 1000 };
    case 'point':
      return { ...load, P: next * 1000 };
    case 'total':
      return { ...load, F: next * 1000 };
    case 'node': {
      // Only the component that wayOf shows is changed; the others stay.
      const k = largest(load.F);
      return { ...load, F: load.F.map((each, at) => (at === k ? next * 1000 : each)) };
    }
  }
}

export interface LoadForm {
  kind: 'udl' | 'point' | 'total' | 'floor' | 'settle';
  way: Way;
  value: number; // kN/m or kN
  at: number | null; // mm along each member; the middle when absent
}

/**
 * What comes back depends on the kind: a floor load is one load without members, a total is one
 * load that names them all, and the rest give one load for each member. With no members those last
 * kinds give an empty list.
 */
export function newLoads({ kind, way, value, at }: LoadForm, members: readonly { gid: string; long: number; foot: Vec3 }[]): CaseLoad[] {
  const { dir, value: size } = signed(way, value);
  // Floor loads press down whatever the way and the sign that were given.
  if (kind === 'floor') return [{ type: 'floor', p: -Math.abs(value) / 1000 }];
  // A support moves along the axes of the building only, so the local y and z fall back to Z.
  if (kind === 'settle') return members.map(({ foot }) => ({ type: 'settle', at: foot, dir: /[XY]/.test(dir) ? (dir as 'X' | 'Y') : 'Z', by: size }));
  if (kind === 'total') return [{ type: 'total', members: members.map(({ gid }) => gid), dir, F: size * 1000, share: 'length' }];
  // A place beyond the end moves to the end: 5000 on a member 3000 long becomes 3000.
  return members.map(({ gid, long }) => (kind === 'udl' ? { type: 'udl', member: gid, dir, w: size } : { type: 'point', member: gid, dir, P: size * 1000, a: Math.min(at ?? long / 2, long) }));
}

export const changeCase = (settings: AnalysisSettings, id: string, change: (loads: readonly CaseLoad[]) => readonly CaseLoad[]): AnalysisSettings => ({
  ...settings,
  cases: settings.cases.map((each) => (each.id === id ? { ...each, loads: change(each.loads) } : each)),
});

// ---- combinations, written as "1.35 D + 1.5 L"

export const comboText = (factors: AnalysisCombo['factors'], decimal = '.'): string =>
  factors
    .map(({ case: id, f }, at) => {
      // Rounded to four decimals, and a factor of 1 is left out: 1.35 and -1 give "1.35 D − W".
      // The minus is the typographic one, which comboOf reads again.
      const size = Math.abs(f) === 1 ? '' : `${String(Math.round(Math.abs(f) * 1e4) / 1e4).replace('.', decimal)} `;
      return `${f < 0 ? '− ' : at ? '+ ' : ''}${size}${id}`;
    })
    .join(' ');

/// Null when something in it is neither a factor nor a case.
export function comboOf(text: string, cases: readonly string[]): AnalysisCombo['factors'] | null {
  // Longer names come first, so that "W left" is tried before "W", which would match its start.
  // Signs with a meaning in patterns are escaped, as the person may use them in a name.
  const names = [...cases].sort((a, b) => b.length - a.length).map((id) => id.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
  // One term from the start of the text: sign, number, multiplication sign and case, all but the
  // case optional. The last part refuses a letter or digit after the name, so L is not found in
  // L2.
  const term = new RegExp(`^\\s*([+−–-]?)\\s*(\\d*[.,]?\\d*)\\s*[·*×]?\\s*(${names.join('|')})(?![\\p{L}\\d])`, 'iu');
  const factors: { case: string; f: number }[] = [];
  let rest = text;
  while (rest.trim()) {
    const found = term.exec(rest);
    // Only the first term may lack a sign: "D + L" is read, "D L" is not.
    if (!found || (factors.length && !found[1])) return null;
    // "1,5" counts as 1.5 and no number as 1. A lone point becomes NaN, which the check below
    // turns away.
    const f = (found[2] ? Number(found[2].replace(',', '.')) : 1) * (found[1] && found[1] !== '+' ? -1 : 1);
    // The exact spelling wins, so cases named L and l can stand side by side while "d" still finds
    // D.
    const id = cases.find((each) => each === found[3]) ?? cases.find((each) => each.toLowerCase() === found[3].toLowerCase());
    if (!Number.isFinite(f) || !id) return null;
    factors.push({ case: id, f });
    rest = rest.slice(found[0].length);
  }
  return factors.length ? factors : null;
}
