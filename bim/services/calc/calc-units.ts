/// The units in which services are calculated, as the project shows them. Values are kept in SI.

import { typedNumber } from '../../../base/typed-number';
import { t } from '../../../shell/texts/i18n';
import { getDisplayUnits, isMetric } from '../../core/units';

export type Quantity = 'speed' | 'pressure' | 'friction' | 'airspeed' | 'airpressure' | 'flow' | 'airflow' | 'gaspressure' | 'heat';

/// SI unit; how many of it the imperial unit is; decimals of both.
const QUANTITIES: Record<Quantity, readonly [si: string, imperial: string, factor: number, decimals: number, decimals2: number]> = {
  speed: ['m/s', 'ft/s', 0.3048, 2, 1],
  pressure: ['kPa', 'psi', 6.894757, 1, 1],
  friction: ['Pa/m', 'in. w.g./100 ft', 249.08891 / 30.48, 2, 3],
  airspeed: ['m/s', 'fpm', 0.00508, 1, 0],
  airpressure: ['Pa', 'in. w.g.', 249.08891, 0, 2],
  flow: ['L/s', 'gpm', 0.0630902, 2, 1],
  airflow: ['L/s', 'cfm', 0.4719474, 0, 0],
  gaspressure: ['kPa', 'in. w.c.', 0.24908891, 2, 2],
  heat: ['kW', 'Btu/h', 0.00029307107, 1, 0],
};

const metric = () => isMetric(getDisplayUnits());

export const markOf = (quantity: Quantity): string => QUANTITIES[quantity][metric() ? 0 : 1];

/// The number alone, in the project's units.
export function shown(quantity: Quantity, si: number): number {
  const [, , factor, decimals, decimals2] = QUANTITIES[quantity];
  const [value, places] = metric() ? [si, decimals] : [si / factor, decimals2];
  return Math.round(value * 10 ** places) / 10 ** places || 0;
}

export const withMark = (quantity: Quantity, si: number): string => t('mepc.value', { value: shown(quantity, si), unit: markOf(quantity) });

/// A typed number in SI, or not-a-number.
export const typedIn = (quantity: Quantity, text: string): number => typedNumber(text) * (metric() ? 1 : QUANTITIES[quantity][2]);
