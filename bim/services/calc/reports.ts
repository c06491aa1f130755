/// The checks as tables for spreadsheets: what was asked, what each piece carries, and what arrives at the ends.

import type { Cell } from '../../../base/csv';
import type { CableRow, DemandCurve, DuctResult, GasResult, PipeResult } from '../../../engines/flow';
import { t } from '../../../shell/texts/i18n';
import { nameOfRun } from '../runs/store';
import { markOf, shown, type Quantity } from './calc-units';
import type { CheckOf, DuctOptions, GasOptions, PipeOptions } from './checks';

/**
 * One line of the settings block: label, value in the unit shown to the user, and that unit's
 * mark.
 */
const setting = (key: string, quantity: Quantity, value: number): Cell[] => [t(`mepc.report.${key}`), shown(quantity, value), markOf(quantity)];
const head = (system: string): Cell[][] => [[t('mepc.report.setting'), t('mepc.report.value'), t('mepc.report.unit')], [t('mepc.report.system'), system, '']];
/**
 * The unit stands in the heading, so the cells below can hold bare values.
 */
const column = (key: string, quantity: Quantity) => `${t(`mepc.c.${key}`)} (${markOf(quantity)})`;

/**
 * Cuts the index off a piece's id to find its run, so the pieces of one run share a name. An id
 * that matches no run is shown as it is.
 */
const pieceName = ({ network }: CheckOf<unknown>, id: string): string => {
  const run = network.runs.find(({ run: { guid } }) => guid === id.split(':')[0]);
  return run ? nameOfRun(run.run) : id;
};

/**
 * Settings, pieces and ends follow each other with an empty row between them. Results are brought
 * to the units that the settings use: a flow of 0.0005 becomes 0.5 l/s, and 3200 of friction with
 * 800 of fittings becomes 4 kPa, before shown() turns them into the user's units.
 */
export function pipeReport(check: CheckOf<PipeResult>, system: string, opts: PipeOptions, curve: DemandCurve): Cell[][] {
  const { segs, loads } = check.res;
  return [
    ...head(system),
    setting('vmax', 'speed', opts.vmax), setting('avail', 'pressure', opts.availKpa), setting('minp', 'pressure', opts.minKpa),
    [t('mepc.report.curve'), curve.key ? t(`mepc.curve.${curve.key}`) : curve.label, ''],
    [],
    [t('mepc.c.piece'), t('mepc.c.long'), t('mepc.c.units'), column('flow', 'flow'), column('speed', 'speed'), column('loss', 'pressure')],
    ...segs.map(({ id, long, units, flow, V, friction, fittings }): Cell[] => [pieceName(check, id), Math.round(long * 100) / 100, Math.round(units * 10) / 10, shown('flow', flow * 1000), shown('speed', V), shown('pressure', (friction + fittings) / 1000)]),
    [],
    [t('mepc.c.end'), column('loss', 'pressure'), column('left', 'pressure'), t('mepc.c.fits')],
    ...loads.map(({ label, reached, dpKpa, leftKpa, short }): Cell[] => [label, reached ? shown('pressure', dpKpa) : '', reached ? shown('pressure', leftKpa) : '', t(short ? 'mepc.no' : 'mepc.yes')]),
  ];
}

/**
 * Here the system's name comes from the chosen gas. Pressures need no factor, since the loss of a
 * piece is the difference between its two ends: 2.1 to 1.9 kPa is 0.2. An end that was not reached
 * still shows its heat but leaves the pressure blank.
 */
export function gasReport(check: CheckOf<GasResult>, opts: GasOptions): Cell[][] {
  const { segs, loads } = check.res;
  return [
    ...head(t(`mepc.gas.${opts.gas}`)),
    setting('avail', 'gaspressure', opts.supplyKpa), setting('minp', 'gaspressure', opts.minKpa),
    [],
    [t('mepc.c.piece'), column('heat', 'heat'), column('loss', 'gaspressure')],
    ...segs.map(({ id, kw, from, to }): Cell[] => [pieceName(check, id), shown('heat', kw), shown('gaspressure', from - to)]),
    [],
    [t('mepc.c.end'), column('heat', 'heat'), column('left', 'gaspressure'), t('mepc.c.fits')],
    ...loads.map(({ label, kw, reached, leftKpa, short }): Cell[] => [label, shown('heat', kw), reached ? shown('gaspressure', leftKpa) : '', t(short ? 'mepc.no' : 'mepc.yes')]),
  ];
}

/**
 * Passes results on without a factor. The fan's pressure is a result of the check, though it is
 * listed among the settings. Ends show what their damper has to take up instead of whether they
 * fit, and stay blank where not reached.
 */
export function ductReport(check: CheckOf<DuctResult>, system: string, opts: DuctOptions): Cell[][] {
  const { segs, terminals, fanPa } = check.res;
  return [
    ...head(system),
    setting('rate', 'friction', opts.rate), setting('vmax', 'airspeed', opts.vmax), setting('equip', 'airpressure', opts.equipDp), setting('fan', 'airpressure', fanPa),
    [],
    [t('mepc.c.piece'), t('mepc.c.long'), column('flow', 'airflow'), column('speed', 'airspeed'), column('friction', 'friction'), column('loss', 'airpressure')],
    ...segs.map(({ id, long, flow, V, rate, dp }): Cell[] => [pieceName(check, id), Math.round(long * 100) / 100, shown('airflow', flow), shown('airspeed', V), shown('friction', rate), shown('airpressure', dp)]),
    [],
    [t('mepc.c.end'), column('loss', 'airpressure'), column('damper', 'airpressure')],
    ...terminals.map(({ label, reached, dp, damperPa }): Cell[] => [label, reached ? shown('airpressure', dp) : '', reached ? shown('airpressure', damperPa) : '']),
  ];
}

export const cableReport = (rows: readonly CableRow[]): Cell[][] => {
  // Sets the order of the columns for headings and rows alike. Text keys are in lower case, so
  // odMm looks up "mepc.cable.odmm"; a column added here needs such a text. Values go out as they
  // are, without a change of unit.
  const keys = ['tag', 'circuit', 'type', 'size', 'odMm', 'n', 'from', 'to', 'lengthM', 'note'] as const;
  return [keys.map((key) => t(`mepc.cable.${key.toLowerCase()}`)), ...rows.map((row) => keys.map((key) => row[key]))];
};
