/// Device data by temperature and current, as a data sheet's curves are typed in: "25: 0 0, 10 1.1; 125: 0 0, 10 1.5".

import { msg } from '../messages';

export interface DeviceTable {
  temps: number[]; // °C, rising
  i: number[]; // amperes, the same for all temperatures
  rows: number[][]; // by temperature, at those currents
}

export function parseTable(text: string): { table: DeviceTable | null; problems: string[] } {
  const problems: string[] = [];
  const rows: { at: number; points: [number, number][] }[] = [];
  for (const written of text.split(/[;\r\n]+/).map((row) => row.trim()).filter(Boolean)) {
    const [, at, body] = /^([^:]+):(.*)$/.exec(written) ?? [];
    if (at === undefined || !Number.isFinite(Number(at))) {
      problems.push(msg('wjem.table.not_row', { text: written.slice(0, 40) }));
      continue;
    }
    const points = body
      .split(',')
      .map((point) => point.trim().split(/\s+/).map((word) => (word === '' ? NaN : Number(word))))
      .filter((point): point is [number, number] => point.length === 2 && point.every(Number.isFinite))
      .sort(([a], [b]) => a - b);
    const first = rows[0]?.points;
    if (!points.length) problems.push(msg('wjem.table.no_points', { at: Number(at) }));
    else if (first && (first.length !== points.length || first.some(([i], k) => i !== points[k][0]))) problems.push(msg('wjem.table.other_points', { at: Number(at) }));
    else rows.push({ at: Number(at), points });
  }
  if (!rows.length) return { table: null, problems: problems.length ? problems : [msg('wjem.table.empty')] };
  rows.sort((a, b) => a.at - b.at);
  const table = { temps: rows.map(({ at }) => at), i: rows[0].points.map(([i]) => i), rows: rows.map(({ points }) => points.map(([, value]) => value)) };
  return { table, problems };
}

/// The value at a temperature and current: linear in both, straight on beyond the currents, held beyond the temperatures.
export function tableAt({ temps, i, rows }: DeviceTable, temp: number, current: number): number {
  const values = rows.map((row) => along(i, row, current));
  return along(temps, values, Math.min(Math.max(temp, temps[0]), temps.at(-1)!));
}

function along(at: readonly number[], values: readonly number[], x: number): number {
  if (at.length === 1) return values[0];
  let k = at.findIndex((each, index) => index > 0 && x <= each);
  if (k < 0) k = at.length - 1;
  const [a, b] = [at[k - 1], at[k]];
  return b === a ? values[k] : values[k - 1] + ((values[k] - values[k - 1]) * (x - a)) / (b - a);
}
