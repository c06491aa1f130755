/// The formulas of room tags: "area / 1.5", "round(volume / 30)". A plain number beside a size counts in metres, or in
/// feet where the file does. Names that are no field of a room are names of its properties.

import { compileFormula, FormulaError, plainText, type FormulaProblem, type FormulaScope, type FormulaValue } from '../../base/formula';
import { fmtArea, fmtVolMm3, lenMark } from '../../shell/units/display';

export const ROOM_FORMULA_FIELDS = ['name', 'number', 'area', 'perimeter', 'height', 'volume'] as const;

/// What a formula reads of a room. Sizes are in mm, mm² and mm³.
export interface FormulaRoom {
  name: string;
  number: string;
  area: number;
  perimeter: number;
  height: number;
  volume: number;
  property: (name: string) => string | number | undefined;
}

/// What keeps a formula from being used, or null.
export function roomFormulaProblem(formula: string): FormulaProblem | null {
  const sizes: Record<string, FormulaValue> = { name: { text: '1' }, number: { text: '1' }, perimeter: { number: 1, power: 1 }, height: { number: 1, power: 1 }, area: { number: 1, power: 2 }, volume: { number: 1, power: 3 } };
  try {
    compileFormula(formula, 1)((name) => sizes[name.toLowerCase()] ?? { text: '1' });
    return null;
  } catch (error) {
    if (!(error instanceof FormulaError)) throw error;
    // these two hang on the room's own values
    return error.problem.code === 'zero' || error.problem.code === 'value' ? null : error.problem;
  }
}

/// The formula's text for a room, with sizes in metres or in feet; empty where it can't be worked out.
export function roomFormulaText(formula: string, room: FormulaRoom, metric = true): string {
  const powers: Record<string, number> = { perimeter: 1, height: 1, area: 2, volume: 3 };
  const scope = (name: string): FormulaValue => {
    const field = ROOM_FORMULA_FIELDS.find((each) => each === name.toLowerCase());
    if (field && powers[field]) return { number: room[field] as number, power: powers[field] };
    if (field) return { text: String(room[field]) };
    const value = room.property(name);
    return typeof value === 'number' ? { number: value, power: 0 } : { text: value ?? '' };
  };
  return formulaText(formula, scope, metric);
}

/// A formula's result as a tag shows it; empty where it can't be worked out.
export function formulaText(formula: string, scope: FormulaScope, metric: boolean, length = metric ? 'm' : 'ftin'): string {
  try {
    const value = compileFormula(formula, metric ? 1000 : 304.8)(scope);
    const unit = metric ? 'm' : 'ftin';
    if (!('number' in value) || !value.power) return plainText(value).replace(/\s+/g, ' ').trim();
    if (value.power === 1) return lenMark(value.number, length);
    return value.power === 2 ? fmtArea(value.number, unit) : fmtVolMm3(value.number, unit);
  } catch (error) {
    if (error instanceof FormulaError) return '';
    throw error;
  }
}
