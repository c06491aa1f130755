/// Where the sun stands over a place, and the light of a typical day of each month. Hours are solar time: at 12 the sun
/// stands in the south, or the north.

import type { Point, Vector } from './vectors';

export interface SolarSite {
  lat: number; // degrees
  north: Point; // unit vector in the model's plan
}

export interface Sun {
  alt: number; // degrees
  az: number; // degrees from north over east
  dir: Vector; // to the sun, in the model's axes
  cosZ: number;
  omega: number; // hour angle, degrees
}

export const rad = (degrees: number): number => (degrees * Math.PI) / 180;
export const deg = (angle: number): number => (angle * 180) / Math.PI;
export const east = ({ north: [x, y] }: SolarSite): Point => [y, -x];

const SOLAR_CONSTANT = 1367; // W/m²
const DAYS = [31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];
/// The day of each month whose light outside the air comes nearest to the month's mean.
const TYPICAL = [17, 16, 16, 15, 15, 11, 17, 16, 15, 15, 14, 10];

export const daysOf = (month: number): number => DAYS[month - 1];
export const dayOfYear = (month: number, day: number): number => DAYS.slice(0, month - 1).reduce((sum, days) => sum + days, day);
export const declination = (n: number): number => 23.45 * Math.sin(rad((360 * (284 + n)) / 365));

/// Null while the sun is down.
export function sunAt(site: SolarSite, n: number, hour: number): Sun | null {
  const [phi, delta, omega] = [rad(site.lat), rad(declination(n)), rad(15 * (hour - 12))];
  const up = Math.sin(phi) * Math.sin(delta) + Math.cos(phi) * Math.cos(delta) * Math.cos(omega);
  if (up <= 0) return null;
  const toEast = -Math.cos(delta) * Math.sin(omega);
  const toNorth = Math.sin(delta) * Math.cos(phi) - Math.cos(delta) * Math.sin(phi) * Math.cos(omega);
  const [e, { north }] = [east(site), site];
  return {
    alt: deg(Math.asin(Math.min(1, up))),
    az: (deg(Math.atan2(toEast, toNorth)) + 360) % 360,
    dir: [e[0] * toEast + north[0] * toNorth, e[1] * toEast + north[1] * toNorth, up],
    cosZ: up,
    omega: 15 * (hour - 12),
  };
}

/// The hour angle of the sunset, degrees.
export const sunset = (lat: number, n: number): number => deg(Math.acos(Math.max(-1, Math.min(1, -Math.tan(rad(lat)) * Math.tan(rad(declination(n)))))));

/// What reaches a square metre across the sun's rays outside the air.
export const outside = (n: number): number => SOLAR_CONSTANT * (1 + 0.033 * Math.cos(rad((360 * n) / 365)));

/// What reaches a level square metre in a day there, kWh.
export function outsideDay(lat: number, n: number): number {
  const [phi, delta, ws] = [rad(lat), rad(declination(n)), sunset(lat, n)];
  return (24 / Math.PI / 1000) * outside(n) * (Math.cos(phi) * Math.cos(delta) * Math.sin(rad(ws)) + rad(ws) * Math.sin(phi) * Math.sin(delta));
}

/// An hour's shares of a day's light: of all of it, and of that from the sky. After Collares-Pereira and Rabl, and Liu and Jordan.
export function cpr(omega: number, ws: number): { rt: number; rd: number } {
  const [w, s] = [rad(omega), rad(ws)];
  const d = Math.sin(s) - s * Math.cos(s);
  const t = Math.cos(w) - Math.cos(s);
  if (d <= 1e-9 || t <= 0) return { rt: 0, rd: 0 };
  const a = 0.409 + 0.5016 * Math.sin(s - rad(60));
  const b = 0.6609 - 0.4767 * Math.sin(s - rad(60));
  const rd = ((Math.PI / 24) * t) / d;
  return { rt: Math.max(0, rd * (a + b * Math.cos(w))), rd };
}

/// The sky's share of a month's light by how clear the month is. After Erbs and others, 1982.
export const monthlyDiffuseFraction = (kt: number, ws: number): number =>
  ws <= 81.4 ? 1.391 - 3.56 * kt + 4.189 * kt ** 2 - 2.137 * kt ** 3 : 1.311 - 3.022 * kt + 3.427 * kt ** 2 - 1.821 * kt ** 3;

/// The same for an hour.
function hourlyDiffuseFraction(kt: number): number {
  if (kt <= 0.22) return 1 - 0.09 * kt;
  return kt > 0.8 ? 0.165 : 0.9511 - 0.1604 * kt + 4.388 * kt ** 2 - 16.638 * kt ** 3 + 12.336 * kt ** 4;
}

/// A clear sky, or a share of it; or each month's mean day on a level square metre, kWh.
export type Sky = { mode: 'clear'; factor?: number } | { mode: 'monthly'; ghi: readonly number[] };

export interface Light {
  sun: Sun | null;
  ghi: number; // W/m² on level ground
  dni: number; // straight from the sun, across its rays
  dhi: number; // from the sky, on level ground
}

export interface MonthDay {
  month: number; // 1 to 12
  hours: Light[]; // 24
  ghi: number; // kWh/m² in the day
  toobright: boolean; // more was stated than the sun brings
}

const CLEAREST = 0.82; // of the light outside the air, a month's most

export function dayIrradiance(site: SolarSite, month: number, sky: Sky): MonthDay {
  const n = dayOfYear(month, TYPICAL[month - 1]);
  const most = outsideDay(site.lat, n) * CLEAREST;
  const stated = sky.mode === 'monthly' ? Math.max(0, Number(sky.ghi[month - 1]) || 0) : 0;
  const total = Math.min(stated, most);
  const ws = sunset(site.lat, n);
  const diffuse = total && total * Math.min(1, Math.max(0, monthlyDiffuseFraction(Math.max(0.3, (total / most) * CLEAREST), ws)));
  const hours = Array.from({ length: 24 }, (_, hour): Light => {
    const sun = sunAt(site, n, hour + 0.5);
    if (!sun) return { sun, ghi: 0, dni: 0, dhi: 0 };
    let [ghi, dhi] = [0, 0];
    if (sky.mode === 'monthly') {
      const { rt, rd } = cpr(sun.omega, ws);
      ghi = 1000 * total * rt;
      dhi = Math.min(ghi, 1000 * diffuse * rd);
    } else {
      ghi = (sky.factor ?? 1) * 1098 * sun.cosZ * Math.exp(-0.057 / sun.cosZ); // after Haurwitz
      dhi = ghi * hourlyDiffuseFraction(ghi / (outside(n) * sun.cosZ));
    }
    return { sun, ghi, dhi, dni: Math.min((ghi - dhi) / sun.cosZ, outside(n)) };
  });
  return { month, hours, ghi: hours.reduce((sum, { ghi }) => sum + ghi, 0) / 1000, toobright: stated > most * 1.001 };
}

export const skyYear = (site: SolarSite, sky: Sky): MonthDay[] => DAYS.map((_, i) => dayIrradiance(site, i + 1, sky));
