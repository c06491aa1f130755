/// Calculations with what the open model and the project give them: "[sum Net floor area of IfcSpace]", "[site.area]".

import { FORMULA_LENGTH } from '../../../base/formula';
import { mdEscape, mdTable } from '../../../formats/documents/markdown';
import { fmtM2, fmtM3, lenMark } from '../../../shell/units/display';
import { t } from '../../../shell/texts/i18n';
import { displayUnit, lengths } from '../../core/lengths';
import { calcRows, type CalcRow } from '../calc';
import { countOf, numbersOf, type DocSource } from './template';

const SUMS: Readonly<Record<string, (numbers: readonly number[]) => number>> = {
  sum: (numbers) => numbers.reduce((sum, each) => sum + each, 0),
  average: (numbers) => numbers.reduce((sum, each) => sum + each, 0) / numbers.length,
  smallest: (numbers) => numbers.reduce((a, b) => Math.min(a, b), Infinity),
  largest: (numbers) => numbers.reduce((a, b) => Math.max(a, b), -Infinity),
};

export const calculated = (text: string, source: DocSource): CalcRow[] =>
  calcRows(text, {
    unit: lengths.parse('1') || 1,
    // schedules say the same of theirs
    problem: ({ code, at }) => t(`sched.fx.err.${code}`, { at, n: FORMULA_LENGTH }),
    find(name) {
      // "sum Net floor area of IfcSpace" splits into "sum" and "Net floor area of IfcSpace". A
      // name without a blank, such as "site.area", leaves both parts empty and is looked up as a
      // fact.
      const [, how = '', rest = ''] = /^(\w+)\s+(.*)$/.exec(name) ?? [];
      const word = how.toLowerCase();
      // An own key is required, or "constructor" would pass as a way to sum.
      const found = Object.hasOwn(SUMS, word) ? numbersOf(rest, source) : null;
      // No numbers give 0; the functions themselves would return NaN for an average and an
      // infinity for the smallest or largest.
      if (found) return { number: found.numbers.length ? SUMS[word](found.numbers) : 0, power: found.power };
      const count = word === 'count' ? countOf(rest.replace(/^of\s+/i, ''), source) : null;
      if (count !== null) return { number: count, power: 0 };
      const fact = source.facts[name.toLowerCase()];
      return fact ? { text: fact } : null;
    },
    show(value) {
      if (!('number' in value)) return 'yes' in value ? t(value.yes ? 'prop.yes' : 'prop.no') : value.text;
      const { number, power } = value;
      if (power === 1) return lenMark(number, displayUnit());
      // Areas and volumes come in millimetres: 12,500,000 becomes 12.5 m². Plain numbers are
      // rounded to three places.
      if (power === 2) return fmtM2(number / 1e6, displayUnit());
      return power === 3 ? fmtM3(number / 1e9, displayUnit()) : String(Math.round(number * 1000) / 1000);
    },
  });

export function calcMarkdown(rows: readonly CalcRow[]): string {
  let out = '';
  let table: string[][] = [];
  // Puts out the rows gathered so far as one table. It must run before a heading or text and once
  // at the end, or rows would land in the wrong place or be lost.
  const close = () => {
    if (table.length) out += `${mdTable([t('sheet.calc.row'), t('sheet.calc.value')], table, [false, true])}\n`;
    table = [];
  };
  for (const { kind, name, value } of rows) {
    if (kind === 'value' || kind === 'bad') table.push([name, value]);
    else {
      close();
      out += `\n${kind === 'heading' ? '### ' : ''}${mdEscape(name)}\n\n`;
    }
  }
  close();
  return out;
}
