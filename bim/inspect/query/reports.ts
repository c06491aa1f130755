/// Queries that the project keeps under a name. They are one text in a property set on the IFC project.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';

export interface SavedReport {
  name: string;
  text: string;
}

export const MAX_REPORTS = 100;
export const MAX_NAME = 80;
export const MAX_TEXT = 2000;

const REPORTS_PSET = 'Orvane_Reports';
const REPORTS_FORMAT = 'orvane-reports-1';

export const sameName = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase();

const tidy = (text: unknown, longest: number, gaps = /\s+/g) => (typeof text === 'string' ? text.replace(gaps, ' ').trim().slice(0, longest) : '');

/// The reports in a stored text or list; whatever isn't one is left out.
export function cleanReports(stored: unknown): SavedReport[] {
  let list = stored;
  if (typeof list === 'string') {
    try {
      list = JSON.parse(list);
    } catch {
      return [];
    }
  }
  if (typeof list === 'object' && list !== null && 'reports' in list) list = list.reports;
  if (!Array.isArray(list)) return [];
  const clean: SavedReport[] = [];
  for (const each of list.slice(0, MAX_REPORTS) as (Partial<SavedReport> | null)[]) {
    // blanks in a query may belong to a value
    const report = { name: tidy(each?.name, MAX_NAME), text: tidy(each?.text, MAX_TEXT, /[\r\n]+/g) };
    if (report.name && report.text && !clean.some(({ name }) => sameName(name, report.name))) clean.push(report);
  }
  return clean;
}

export function readReports(w: ModelWriter): SavedReport[] {
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined ? [] : cleanReports(w.readPset(project, REPORTS_PSET)?.Reports);
}

/// Writes the list in place of the one before.
export const saveReportsOp = (reports: readonly SavedReport[]) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('query.err.noproject');
    const text = JSON.stringify({ reports });
    w.upsertPset(project, REPORTS_PSET, [['Reports', 'IFCTEXT', text], ['Format', 'IFCLABEL', REPORTS_FORMAT]]);
    return { id: project, ids: [project], reports: cleanReports(text) };
  });
