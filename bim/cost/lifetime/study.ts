/// The years after the building is built: what wears out is replaced, which costs money and carbon again.

import { csvText } from '../../../base/csv';
import { kindAndSize, type MeasuredElement } from '../../quantities/measured/elements';
import { plainClass } from '../../quantities/measured/match';

/// Years until an element is replaced. What isn't here and isn't equipment stays as long as the building.
export const LIVES: Readonly<Record<string, number>> = {
  IFCDOOR: 30, IFCWINDOW: 30, IFCCOVERING: 25, IFCCURTAINWALL: 40, IFCSHADINGDEVICE: 20, IFCFURNITURE: 15, IFCFURNISHINGELEMENT: 15,
  IFCPUMP: 20, IFCFAN: 20, IFCFLOWMOVINGDEVICE: 20, IFCBOILER: 25, IFCCHILLER: 20, IFCUNITARYEQUIPMENT: 15, IFCENERGYCONVERSIONDEVICE: 15,
  IFCTANK: 25, IFCFLOWSTORAGEDEVICE: 25, IFCVALVE: 25, IFCFLOWCONTROLLER: 25, IFCFLOWTERMINAL: 25, IFCAIRTERMINAL: 25, IFCSANITARYTERMINAL: 30,
  IFCFIRESUPPRESSIONTERMINAL: 25, IFCLIGHTFIXTURE: 15, IFCOUTLET: 25, IFCSWITCHINGDEVICE: 25, IFCELECTRICDISTRIBUTIONBOARD: 40,
  IFCELECTRICAPPLIANCE: 15, IFCTRANSPORTELEMENT: 25,
};
const EQUIPMENT = /^IFC(.*(TERMINAL|FIXTURE|APPLIANCE|CONTROLLER|SENSOR|ALARM|UNIT|EXCHANGER|COIL|DAMPER|FILTER|COMPRESSOR|ACTUATOR|GENERATOR|MOTOR|METER|TRANSFORMER)|FLOW(MOVING|STORAGE|TREATMENT)DEVICE)$/;
const OF_EQUIPMENT = 20;

export const lifeOf = (cls: string): number => LIVES[plainClass(cls)] ?? (EQUIPMENT.test(plainClass(cls)) ? OF_EQUIPMENT : 0);

export interface LifePart {
  key: string;
  name: string;
  ids: number[];
  qty: number;
  life: number; // years, 0 for as long as the building
  cost: number | null; // cents, all of them once
  carbon: number | null; // kg, all of them once
}

export interface LifeRow extends LifePart {
  years: number[]; // in which they are replaced
  replacing: number; // cents over the study
  worth: number; // cents today
  again: number; // kg
}

export interface Study {
  years: number;
  rows: LifeRow[]; // what is replaced, by what it costs
  byYear: { year: number; cents: number; worth: number; sum: number; n: number }[]; // from 0 to the last
  replacing: number;
  worth: number;
  again: number;
}

export const LIMIT = { years: 150, interest: 30 };

/// Like elements are one part. `stated` are the lives that the file names, `chosen` those that people typed, by key.
export function lifeParts(items: readonly MeasuredElement[], costs: ReadonlyMap<number, number>, carbon: ReadonlyMap<number, number>, stated: ReadonlyMap<number, number> = new Map(), chosen: Readonly<Record<string, number>> = {}): LifePart[] {
  const parts = new Map<string, LifePart>();
  for (const { id, label, cls } of items) {
    const { kind } = kindAndSize(label);
    const key = `${plainClass(cls).slice(3).toLowerCase()}:${kind}`;
    let part = parts.get(key);
    if (!part) parts.set(key, (part = { key, name: kind, ids: [], qty: 0, life: Object.hasOwn(chosen, key) ? chosen[key] : (stated.get(id) ?? lifeOf(cls)), cost: null, carbon: null }));
    part.ids.push(id);
    part.qty++;
    const [cents, kg] = [costs.get(id), carbon.get(id)];
    if (cents !== undefined) part.cost = (part.cost ?? 0) + cents;
    if (kg !== undefined) part.carbon = (part.carbon ?? 0) + kg;
  }
  return [...parts.values()];
}

/// What is due in the last year is left to whoever comes after.
export function study(parts: readonly LifePart[], { years, interest }: { years: number; interest: number }): Study {
  const byYear = Array.from({ length: years + 1 }, (_, year) => ({ year, cents: 0, worth: 0, sum: 0, n: 0 }));
  const rows = parts.filter(({ life }) => life > 0).map((part): LifeRow => {
    const due: number[] = [];
    for (let year = part.life; year < years; year += part.life) due.push(Math.round(year));
    let worth = 0;
    for (const year of due) {
      const today = (part.cost ?? 0) / (1 + interest / 100) ** year;
      worth += today;
      const at = byYear[year];
      at.cents += part.cost ?? 0;
      at.worth += today;
      at.n++;
    }
    return { ...part, years: due, replacing: (part.cost ?? 0) * due.length, worth: Math.round(worth), again: (part.carbon ?? 0) * due.length };
  });
  let sum = 0;
  for (const each of byYear) {
    each.worth = Math.round(each.worth);
    sum += each.worth;
    each.sum = sum;
  }
  rows.sort((a, b) => b.replacing - a.replacing || b.again - a.again || a.name.localeCompare(b.name));
  const total = (value: (row: LifeRow) => number) => rows.reduce((all, row) => all + value(row), 0);
  return { years, rows, byYear, replacing: total((row) => row.replacing), worth: sum, again: total((row) => row.again) };
}

const money = (cents: number) => Number((cents / 100).toFixed(2));

export function studyCsv({ rows, byYear }: Study): string {
  return csvText([
    ['component', 'quantity', 'unit', 'life years', 'cost per unit', 'replaced in years', 'cost', 'present value', 'carbon per unit kgCO2e', 'carbon kgCO2e'],
    ...rows.map(({ name, qty, life, cost, carbon, years, replacing, worth, again }) => [name, qty, 'item', life, cost === null ? '' : money(cost / qty), years.join(' '), money(replacing), money(worth), carbon === null ? '' : Number((carbon / qty).toFixed(3)), Number(again.toFixed(1))]),
    [],
    ['year', 'cost', 'present value', 'running present value'],
    ...byYear.filter(({ cents }) => cents > 0).map(({ year, cents, worth, sum }) => [year, money(cents), money(worth), money(sum)]),
  ]);
}
