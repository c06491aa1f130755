/// When and where the sun shines on a model. Hours are those of the sun: at 12 it stands highest.

import { dayOfYear, sunAt } from '../../engines/solar';
import type { Vec3 } from '../geometry/vec';

export interface SunTime {
  lat: number; // degrees
  month: number;
  day: number;
  hour: number;
}

export const MIDSUMMER: SunTime = { lat: 48, month: 6, day: 21, hour: 10 };

export function cleanSun(given: unknown): SunTime | null {
  const { lat, month, day, hour } = (typeof given === 'object' && given !== null ? given : {}) as Partial<Record<keyof SunTime, unknown>>;
  const within = (value: unknown, from: number, to: number): value is number => typeof value === 'number' && value >= from && value <= to;
  const whole = Number.isInteger(month) && Number.isInteger(day);
  return whole && within(lat, -90, 90) && within(month, 1, 12) && within(day, 1, 31) && within(hour, 0, 24) ? { lat, month, day, hour } : null;
}

/// The way to the sun, with north along y; null while it is down.
export const wayToSun = ({ lat, month, day, hour }: SunTime): Vec3 | null => sunAt({ lat, north: [0, 1] }, dayOfYear(month, day), hour)?.dir ?? null;
