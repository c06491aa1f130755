/// Calculations on sheets and in documents, one line after the other:
///
///   # Parking
///   Floor area = [sum Net floor area of IfcSpace]
///   Places = ceil(number([Floor area]) / 80)
///   Enough = Places <= 4
///
/// A line sees the ones above it, the facts of the project, and in brackets what elements of the model come to.

import { compileFormula, fail, FormulaError, type FormulaProblem, type FormulaValue } from '../../base/formula';
import { pointsFor, runOf, capitalOf } from './drawing/sketch';
import { COLUMN_W, wrapText, type CalcLayout } from './own-notes';

export interface CalcRow {
  kind: 'heading' | 'text' | 'value' | 'bad';
  name: string;
  value: string; // in words; what is wrong, of a bad one
}

export interface CalcGiven {
  /// What a name stands for that no line above has; nothing when it is unknown.
  find(name: string): FormulaValue | null;
  unit: number; // mm that a plain number counts in beside a length
  show(value: FormulaValue): string;
  problem(problem: FormulaProblem): string;
}

const MOST_LINES = 300;

export function calcRows(text: string, { find, unit, show, problem }: CalcGiven): CalcRow[] {
  const known = new Map<string, FormulaValue>();
  const scope = (name: string) => known.get(name.trim().toLowerCase()) ?? find(name.trim()) ?? fail('name');
  return text.split(/\r\n?|\n/).slice(0, MOST_LINES).flatMap((raw): CalcRow[] => {
    const line = raw.replace(/\p{Cc}/gu, ' ').trim();
    if (!line) return [];
    if (line.startsWith('#')) return [{ kind: 'heading', name: line.replace(/^#+\s*/, ''), value: '' }];
    const [, name, formula] = /^([^=<>]+?)\s*=\s*(.+)$/.exec(line) ?? [];
    if (!name) return [{ kind: 'text', name: line, value: '' }];
    try {
      const value = compileFormula(formula, unit)(scope);
      known.set(name.toLowerCase(), value);
      return [{ kind: 'value', name, value: show(value) }];
    } catch (error) {
      if (!(error instanceof FormulaError)) throw error;
      return [{ kind: 'bad', name, value: problem(error.problem) }];
    }
  });
}

// On paper

const CAPITAL = 1.8;
const LEADING = 1.75;
const ROW = { pad: 1.1, heading: 3 };

/// Names at the left, results in line at the right.
export function layoutCalc(rows: readonly CalcRow[], width = COLUMN_W): CalcLayout & { height: number } {
  const made: CalcLayout = { rules: [], lines: [] };
  let y = 0;
  const rule = (w: number, g: number) => made.rules.push({ pts: [[0, y], [width, y]], w, g });
  const write = (lines: readonly string[], right: string, bold = false) => {
    const size = pointsFor(bold ? CAPITAL * 1.2 : CAPITAL);
    y += ROW.pad;
    lines.forEach((s, i) => {
      const dy = y + capitalOf(size);
      made.lines.push({ s, dx: 0, dy, size, bold });
      if (!i && right) made.lines.push({ s: right, dx: width - runOf(right, size), dy, size });
      y += capitalOf(size) * LEADING;
    });
    y += ROW.pad - capitalOf(size) * (LEADING - 1);
  };
  for (const { kind, name, value } of rows) {
    const size = pointsFor(CAPITAL);
    if (kind === 'heading') {
      if (y) y += ROW.heading;
      write(wrapText(name, width, pointsFor(CAPITAL * 1.2), runOf, true), '', true);
      rule(0.25, 0);
    } else if (kind === 'text') write(wrapText(name, width, size), '');
    else {
      const room = width - runOf(value, size) - 4;
      // a result that leaves its name no room stands below it
      if (room < width / 4) {
        write(wrapText(name, width, size), '');
        write(wrapText(value, width, size), '');
      } else write(wrapText(name, room, size), value);
      rule(0.1, 0.6);
    }
  }
  return { ...made, height: y + 0.5 };
}
