/// Sloping planes: where they face, the light that they get, and how far apart rows of them stand.

import { dayOfYear, deg, east, rad, sunAt, type Light, type SolarSite } from './sun';
import { dot, type Vector } from './vectors';

const LEVEL = 0.5; // degrees

export interface Facing {
  tilt: number; // degrees
  azimuth: number | null; // from north over east; null for a level plane
}

export function tiltAzimuthOf(n: Vector, site: SolarSite): Facing {
  const tilt = deg(Math.acos(Math.max(-1, Math.min(1, n[2]))));
  if (tilt < LEVEL) return { tilt, azimuth: null };
  const e = east(site);
  return { tilt, azimuth: (deg(Math.atan2(n[0] * e[0] + n[1] * e[1], n[0] * site.north[0] + n[1] * site.north[1])) + 360) % 360 };
}

export interface Basis {
  n: Vector;
  u: Vector; // level, along the rows
  v: Vector; // up the slope
}

export function basisOf(tilt: number, azimuth: number | null, site: SolarSite): Basis {
  const [e, { north }] = [east(site), site];
  if (tilt < LEVEL || azimuth === null) return { n: [0, 0, 1], u: [e[0], e[1], 0], v: [north[0], north[1], 0] };
  const [s, c] = [Math.sin(rad(azimuth)), Math.cos(rad(azimuth))];
  const [x, y] = [e[0] * s + north[0] * c, e[1] * s + north[1] * c];
  const [sin, cos] = [Math.sin(rad(tilt)), Math.cos(rad(tilt))];
  return { n: [x * sin, y * sin, cos], u: [-y, x, 0], v: [-x * cos, -y * cos, sin] };
}

export interface PlaneLight {
  beam: number; // W/m² from the sun, less what the glass throws back
  sky: number;
  ground: number;
  total: number;
  open: number; // the total before the glass
}

export function poa({ sun, ghi, dni, dhi }: Light, normal: Vector, { albedo = 0.2, b0 = 0.05 } = {}): PlaneLight {
  if (!sun) return { beam: 0, sky: 0, ground: 0, total: 0, open: 0 };
  const cosI = Math.max(0, dot(sun.dir, normal));
  const direct = dni * cosI;
  const beam = cosI > 0 ? direct * Math.max(0, 1 - b0 * (1 / cosI - 1)) : 0;
  const sky = (dhi * (1 + normal[2])) / 2;
  const ground = (ghi * albedo * (1 - normal[2])) / 2;
  return { beam, sky, ground, total: beam + sky + ground, open: direct + sky + ground };
}

/// How far apart rows stand so that at noon of the shortest day, and some hours before and after it, none shades the next.
/// Null where the sun stays too low then.
export function winterPitch({ slantMm, tilt, azimuth, site, hours = 0 }: { slantMm: number; tilt: number; azimuth: number; site: SolarSite; hours?: number }): { pitchMm: number; shadowMm: number } | null {
  const n = site.lat >= 0 ? dayOfYear(12, 21) : dayOfYear(6, 21);
  const rise = slantMm * Math.sin(rad(tilt));
  const shadows = (hours ? [12 - Math.abs(hours), 12 + Math.abs(hours)] : [12]).map((hour) => {
    const sun = sunAt(site, n, hour);
    return sun && sun.alt > 1 ? (rise / Math.tan(rad(sun.alt))) * Math.max(0, Math.cos(rad(sun.az - azimuth))) : NaN;
  });
  const shadowMm = Math.max(...shadows);
  return Number.isFinite(shadowMm) ? { shadowMm, pitchMm: slantMm * Math.cos(rad(tilt)) + shadowMm } : null;
}
