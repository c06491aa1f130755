/// Lists of solar modules as CSV.

import { csvText, parseCsv, readCsvCell } from '../../../base/csv';
import { cleanModules, type ModuleError, type PvModule } from '../../../engines/solar';

/**
 * Rows after this many are left out without an error.
 */
const MOST = 2000;
/// Columns with the fields they fill; those in percent hold a hundred times the field.
const COLUMNS: [column: string, field: keyof PvModule, percent?: true][] = [
  ['id', 'id'], ['name', 'name'], ['wp', 'wp'], ['voc', 'voc'], ['vmp', 'vmp'], ['isc', 'isc'], ['imp', 'imp'], ['length_mm', 'lengthMm'], ['width_mm', 'widthMm'], ['thickness_mm', 'thicknessMm'], ['noct', 'noct'],
  ['beta_voc_pct', 'betaVoc', true], ['beta_vmp_pct', 'betaVmp', true], ['gamma_pmax_pct', 'gammaPmax', true], ['alpha_isc_pct', 'alphaIsc', true],
];
/**
 * Columns a list can't do without. The others, such as the name or the temperature coefficients,
 * may be missing.
 */
const REQUIRED = ['id', 'wp', 'voc', 'vmp', 'isc', 'imp', 'length_mm', 'width_mm', 'noct'];

export function parseModulesCsv(text: string): { modules: PvModule[]; errors: ModuleError[] } {
  const [head = [], ...rows] = parseCsv(text);
  const columns = head.map((cell) => cell.trim().toLowerCase());
  // The key `columns` marks a fault of the whole file, and the panel asks for it by that word. A
  // file with a heading but no rows counts as one too.
  if (!rows.length || REQUIRED.some((name) => !columns.includes(name))) return { modules: [], errors: [{ index: 0, id: '', keys: ['columns'] }] };
  return cleanModules(
    rows.slice(0, MOST).map((row) => {
      const filled = COLUMNS.flatMap(([column, field, percent]): [string, unknown][] => {
        // For a missing column indexOf gives -1, the cell is undefined and the field is left out,
        // so cleanModules sees it as absent.
        const cell = row[columns.indexOf(column)];
        if (cell === undefined || cell === '') return [];
        // A cell of -0.27 percent becomes -0.0027. Text that is no number becomes NaN and is left
        // for cleanModules to judge.
        return [[field, field === 'id' || field === 'name' ? readCsvCell(cell) : percent ? Number(cell) / 100 : Number(cell)]];
      });
      return Object.fromEntries(filled);
    }),
  );
}

/**
 * The way back from parseModulesCsv: -0.0027 becomes -2700 and then -0.27, which keeps four
 * decimals and drops floating-point noise.
 */
export const modulesCsv = (modules: readonly PvModule[]): string =>
  csvText([COLUMNS.map(([column]) => column), ...modules.map((module) => COLUMNS.map(([, field, percent]) => (percent ? Math.round((module[field] as number) * 1e6) / 1e4 : (module[field] as string | number))))]);
