/// Quantities stand in a file in its own units. Tables show them in metres or in feet, as the person reads them.

import { isMetric } from '../../shell/units/display';
import { displayUnit } from '../core/lengths';
import { unitsOfModel } from '../model/length-unit';
import type { ModelEntry } from '../core/state';
import type { ValueKind } from '../model/index/property-index';
import type { GroupedTotals } from './tables';

export interface ShownUnit {
  factor: number; // from the file's unit
  mark: string;
}

const FOOT = 0.3048; // m

export function shownUnits({ ifc }: Pick<ModelEntry, 'ifc'>): Record<ValueKind, ShownUnit> {
  const { length, area, volume } = unitsOfModel(ifc.api, ifc.mid);
  const metric = isMetric(displayUnit());
  const unit = (size: number, power: number, mark: string): ShownUnit => ({ factor: metric ? size : size / FOOT ** power, mark: (metric ? 'm' : 'ft') + mark });
  const plain = { factor: 1, mark: '' };
  return { text: plain, number: plain, length: unit(length / 1000, 1, ''), area: unit(area, 2, '²'), volume: unit(volume, 3, '³') };
}

/// The same totals with their sums in other units, one for each summed field.
export function scaleTotals(totals: GroupedTotals, units: readonly ShownUnit[]): GroupedTotals {
  const scaled = <T extends { sums: number[] }>(row: T): T => ({ ...row, sums: row.sums.map((sum, at) => Number((sum * units[at].factor).toPrecision(12))) });
  return { ...totals, rows: totals.rows.map(scaled), total: scaled(totals.total) };
}
