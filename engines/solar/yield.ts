/// What arrays deliver in a year: the light on them less shadows, heat and losses, through an inverter.

import type { PvModule } from './module';
import { poa } from './plane';
import { daysOf, type MonthDay } from './sun';
import type { Vector } from './vectors';

/// Shares that are lost, and the inverter's efficiency. They are a beginning: a project has its own.
export interface Losses {
  soiling: number;
  wiring: number;
  mismatch: number;
  availability: number;
  inverter: number;
}

export const DEFAULT_LOSSES: Losses = { soiling: 0.02, wiring: 0.02, mismatch: 0.02, availability: 0.01, inverter: 0.97 };

/**
 * noct is the cell's temperature at 800 W/m² in air of 20 °C: with 45 and g = 400, the cell is
 * 12.5 °C above the air.
 */
export const cellTemperature = (air: number, g: number, noct: number): number => air + ((noct - 20) / 800) * g;
/**
 * wp holds at 1000 W/m² and 25 °C. For 400 W, gammaPmax −0.004 and a cell at 50 °C, full light
 * gives 400 · 0.9 = 360 W. The floor keeps extreme heat from making the output negative.
 */
export const moduleDc = (g: number, cell: number, { wp, gammaPmax }: PvModule): number => Math.max(0, ((wp * g) / 1000) * (1 + gammaPmax * (cell - 25)));

export interface YieldArray {
  id: string;
  name: string;
  module: PvModule;
  count: number;
  n: Vector;
}

export interface YieldAsk {
  arrays: readonly YieldArray[];
  months: readonly MonthDay[];
  shade?: ReadonlyMap<string, number[][]>;
  air?: number | readonly number[]; // °C, one or for each month
  albedo?: number;
  losses?: Losses;
  pacKw?: number; // the inverters' most
}

export interface YieldFigures {
  kwp: number;
  acKwh: number;
  monthly: number[]; // kWh
  specific: number; // kWh for each kWp
  pr: number; // of what the light would give without any loss
  shadeLossPct: number; // of the light
}

export interface YieldResult {
  total: YieldFigures & { clippedPct: number };
  arrays: (YieldFigures & { id: string; name: string })[];
}

export function yieldOf({ arrays, months, shade, air = 20, albedo = 0.2, losses = DEFAULT_LOSSES, pacKw = Infinity }: YieldAsk): YieldResult {
  // The first four are shares lost, but inverter is a share kept and goes in as it is. The
  // defaults leave 0.98³ · 0.99 · 0.97 ≈ 0.904.
  const kept = (1 - losses.soiling) * (1 - losses.wiring) * (1 - losses.mismatch) * (1 - losses.availability) * losses.inverter;
  const sums = arrays.map(() => ({ monthly: months.map(() => 0), light: 0, lit: 0, shaded: 0 }));
  let [clipped, made] = [0, 0];
  months.forEach(({ month, hours }, m) => {
    const days = daysOf(month);
    const warm = typeof air === 'number' ? air : (air[m] ?? 20);
    hours.forEach((light, hour) => {
      if (!light.sun) return;
      const kw = arrays.map(({ id, module, count, n }, i) => {
        const { beam, total, open } = poa(light, n, { albedo, b0: module.iamB0 });
        // The table goes by position in `months`, then by hour. An array without a table counts as
        // unshaded, but a table needs a row for each month. Only the beam is reduced.
        const lost = beam * (shade?.get(id)?.[m][hour] ?? 0);
        // In thousands, because pr multiplies it by kWp to get kWh; lit and shaded only meet as a
        // ratio and need no scaling.
        sums[i].light += (open * days) / 1000;
        sums[i].lit += total * days;
        sums[i].shaded += lost * days;
        const g = total - lost;
        return (moduleDc(g, cellTemperature(warm, g, module.noct), module) * count * kept) / 1000;
      });
      const all = kw.reduce((sum, each) => sum + each, 0);
      // The arrays share one limit: 12 kW against 10 scales each by 10/12, and the 2 kW that are
      // cut count as clipped. `made` keeps the uncut sum.
      const part = all > pacKw ? pacKw / all : 1;
      made += all * days;
      clipped += all * (1 - part) * days;
      kw.forEach((each, i) => (sums[i].monthly[m] += each * part * days));
    });
  });
  const figures = arrays.map(({ id, name, module, count }, i) => {
    const { monthly, light, lit, shaded } = sums[i];
    const kwp = (count * module.wp) / 1000;
    const acKwh = monthly.reduce((sum, each) => sum + each, 0);
    // The && guards give 0 instead of a division by zero, as for an array without modules or
    // light. `light` rides along for the total and is dropped from the result.
    return { id, name, kwp, acKwh, monthly, specific: kwp && acKwh / kwp, pr: kwp * light && acKwh / (kwp * light), shadeLossPct: lit && (100 * shaded) / lit, light };
  });
  const sum = (value: (each: (typeof figures)[number]) => number) => figures.reduce((total, each) => total + value(each), 0);
  // `full` weighs each array's light by its kWp, so the overall pr is not a plain mean of the
  // arrays' own.
  const [kwp, acKwh, full] = [sum((each) => each.kwp), sum((each) => each.acKwh), sum((each) => each.kwp * each.light)];
  return {
    total: {
      kwp, acKwh, monthly: months.map((_, m) => sum(({ monthly }) => monthly[m])),
      specific: kwp && acKwh / kwp, pr: full && acKwh / full, shadeLossPct: kwp && sum((each) => each.shadeLossPct * each.kwp) / kwp, clippedPct: made && (100 * clipped) / made,
    },
    arrays: figures.map(({ light: _, ...each }) => each),
  };
}
