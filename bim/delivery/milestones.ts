/// Which level each kind of element must have reached at each milestone of the project. Rows are found by
/// classification code first, then by class.

import { csvText, readCsvCell, separatorOf } from '../../base/csv';
import { csvRecords } from '../../base/csv-records';
import { parseLod, type LodEntry } from './lod';

/**
 * The order matters: the starter rows give their levels by position in this list, and the CSV
 * columns are written in the same order.
 */
export const MILESTONES = ['concept', 'design', 'tender', 'construction', 'handover'] as const;
export type Milestone = (typeof MILESTONES)[number];

/**
 * A milestone absent from required asks nothing of the row's elements.
 */
export interface MilestoneRow {
  name: string;
  ifc: string[];
  codes: { system: string; code: string }[];
  required: Partial<Record<Milestone, number>>;
}

export interface MilestoneTable {
  name: string;
  rows: MilestoneRow[];
}

/**
 * Classes are parted by spaces and levels matched to milestones by position. A null leaves its
 * milestone out, so doors with null, 200 ask nothing at concept and 200 at design.
 */
const row = (name: string, ifc: string, ...levels: (number | null)[]): MilestoneRow => ({
  name, ifc: ifc.split(' '), codes: [], required: Object.fromEntries(MILESTONES.flatMap((milestone, at) => (levels[at] ? [[milestone, levels[at]]] : []))),
});
/// A beginning that a project fits to itself.
export const STARTER: MilestoneTable = {
  name: '',
  rows: [
    row('Walls', 'IfcWall IfcCurtainWall', 100, 200, 300, 350, 500),
    row('Floors and roofs', 'IfcSlab IfcRoof', 100, 200, 300, 350, 500),
    row('Structure', 'IfcColumn IfcBeam IfcMember IfcFooting IfcPile', 100, 200, 300, 400, 500),
    row('Doors and windows', 'IfcDoor IfcWindow', null, 200, 300, 350, 500),
    row('Stairs and ramps', 'IfcStair IfcRamp IfcRailing', 100, 200, 300, 350, 500),
    row('Finishes', 'IfcCovering', null, 200, 300, 300, 300),
    row('Rooms', 'IfcSpace', 100, 200, 300, 300, 500),
    row('Services', 'IfcFlow IfcPipe IfcDuct IfcCable IfcDistribution', null, 200, 300, 400, 500),
    row('Furniture', 'IfcFurniture IfcFurnishingElement', null, 100, 200, 200, 200),
  ],
};

export interface TableProblem {
  code: string;
  line: number;
  value?: string;
}

/**
 * An empty cell, a dash or "none" means no requirement and isn't reported as a problem.
 */
const NONE = /^(|-|none)$/i;

/// Columns name, ifc, system and code, then one for each milestone.
export function parseMilestones(text: string, name = ''): { table: MilestoneTable | null; problems: TableProblem[] } {
  const [head, ...records] = csvRecords(text, separatorOf(text));
  const titles = head?.cells.map((cell) => cell.trim().toLowerCase()) ?? [];
  // Without a name column and at least one milestone column the text is refused as a whole; later
  // problems leave the table usable.
  if (!titles.includes('name') || !MILESTONES.some((each) => titles.includes(each))) return { table: null, problems: [{ code: 'lod.table.head', line: 1 }] };
  const problems: TableProblem[] = [];
  const rows = records.map(({ cells, line }): MilestoneRow => {
    // Columns are found by title, so their order is free. A missing column has index -1, which
    // finds no cell and reads as empty text.
    const cell = (title: string) => readCsvCell(cells[titles.indexOf(title)] ?? '').trim();
    const required: MilestoneRow['required'] = {};
    for (const milestone of MILESTONES) {
      if (NONE.test(cell(milestone))) continue;
      const level = parseLod(cell(milestone));
      // A level that can't be read is reported with its line, and the row is kept without a
      // requirement for that milestone.
      if (level === null) problems.push({ code: 'lod.table.level', line, value: cell(milestone).slice(0, 20) });
      else required[milestone] = level;
    }
    return { name: cell('name'), ifc: cell('ifc').split(';').map((each) => each.trim()).filter(Boolean), codes: cell('code') ? [{ system: cell('system').toLowerCase(), code: cell('code') }] : [], required };
  });
  return { table: { name, rows }, problems };
}

export const milestonesCsv = ({ rows }: MilestoneTable): string =>
  csvText([['name', 'ifc', 'system', 'code', ...MILESTONES], ...rows.map(({ name, ifc, codes: [code], required }) => [name, ifc.join(';'), code?.system, code?.code, ...MILESTONES.map((milestone) => required[milestone])])]);

/**
 * Lets codes match however they are spaced: "EF_25 10" and "ef2510" come out the same.
 */
const plainCode = (code: string) => code.replace(/[\s_]+/g, '').toLowerCase();

/// The row that speaks of an element; the longest code or class wins.
export function rowFor({ rows }: MilestoneTable, { cls, codes }: Pick<LodEntry, 'cls' | 'codes'>): MilestoneRow | null {
  let best: MilestoneRow | null = null;
  let longest = 0;
  const offer = (row: MilestoneRow, length: number) => {
    // The comparison is strict, so of two equally long matches the earlier row holds.
    if (length > longest) [best, longest] = [row, length];
  };
  for (const row of rows) {
    for (const { system, code } of row.codes) {
      // The system is looked up in lower case, so the keys of codes have to be in lower case too.
      const own = codes[system.toLowerCase()]?.code;
      // A row's code covers the codes beneath it: "25" fits an element coded "25_10", but a row
      // with "25_10" wins by 4 characters to 2. The check for an empty code matters because every
      // text starts with an empty one.
      if (own && plainCode(code) && plainCode(own).startsWith(plainCode(code))) offer(row, plainCode(code).length);
    }
  }
  // Any match by code settles it, even where a class name would have been longer.
  if (best) return best;
  // Classes also match by their beginning, so IfcWall takes in IfcWallStandardCase and IfcFlow
  // takes in IfcFlowSegment.
  for (const row of rows) for (const name of row.ifc) if (cls.toLowerCase().startsWith(name.toLowerCase())) offer(row, name.length);
  return best;
}

export interface MilestoneResult extends LodEntry {
  required: number | null;
  state: 'reached' | 'not-reached' | 'untagged' | 'free';
}

export function checkMilestone(list: readonly LodEntry[], table: MilestoneTable, milestone: Milestone): { results: MilestoneResult[]; reached: number; checked: number } {
  const results = list.map((entry): MilestoneResult => {
    const required = rowFor(table, entry)?.required[milestone] ?? null;
    // The absence of a requirement is tested first, so an element without a level is 'untagged'
    // only where one is asked for. Meeting the level exactly counts as reached.
    return { ...entry, required, state: required === null ? 'free' : entry.lod === null ? 'untagged' : entry.lod >= required ? 'reached' : 'not-reached' };
  });
  // Free elements are left out of both counts: of ten with four free and three reached, the result
  // is 3 of 6.
  const checked = results.filter(({ state }) => state !== 'free');
  return { results, reached: checked.filter(({ state }) => state === 'reached').length, checked: checked.length };
}
