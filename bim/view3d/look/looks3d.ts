/// How the 3D view looks and how it is lit: the names of the looks, the sun for an hour of the local solar
/// day, and the light, sky and background it gives. Plain calculations; the viewer applies them.

export type Look = 'shaded' | 'clay' | 'wireframe' | 'soft' | 'ink';

/// The looks that a render pass of its own draws.
export const PASS_LOOKS: readonly Look[] = ['soft', 'ink'];
const LOOKS: readonly Look[] = ['shaded', 'clay', 'wireframe', ...PASS_LOOKS];

/// Early afternoon: one side of a building in the sun, the next in the shade, and its shadow on the ground.
export const DEFAULT_TIME = 14;

export type Rgb = [number, number, number]; // each 0 to 1

/// Where the building stands: its latitude, and how far true north is turned from the model's +Y.
export interface SitePlace {
  lat: number; // degrees, -90 to 90
  turn: number; // degrees, clockwise
}

export interface SunPosition {
  elevation: number; // degrees
  azimuth: number; // degrees clockwise from north, 0 up to 360
}

export interface MoodLight extends SunPosition {
  night: boolean;
  moon?: SunPosition; // at night only
  color: Rgb;
  intensity: number; // of the sun or moon
  sky: Rgb;
  ground: Rgb;
  hemi: number; // strength of the fill from sky and ground
  background: Rgb;
}

const DEFAULT_LAT = 48;
const DEFAULT_DAY = 80; // the equinox in March

export function cleanLook(value: unknown): Look {
  return LOOKS.find((look) => look === value) ?? 'shaded';
}

/// An hour of the day in steps of a quarter of an hour.
export function cleanTime(value: unknown): number {
  const hour = value === null || value === '' ? NaN : Number(value);
  if (!Number.isFinite(hour)) return DEFAULT_TIME;
  return Math.round(Math.min(24, Math.max(0, hour)) * 4) / 4;
}

export function mix(a: Rgb, b: Rgb, f: number): Rgb {
  return [a[0] + (b[0] - a[0]) * f, a[1] + (b[1] - a[1]) * f, a[2] + (b[2] - a[2]) * f];
}

export function sunAt(hour: unknown, { lat = DEFAULT_LAT, doy = DEFAULT_DAY } = {}): SunPosition {
  const declination = rad(23.44) * Math.sin((2 * Math.PI * (doy - 81)) / 365);
  const latitude = rad(lat);
  const angle = rad(15 * (cleanTime(hour) - 12));
  const height =
    Math.sin(latitude) * Math.sin(declination) + Math.cos(latitude) * Math.cos(declination) * Math.cos(angle);
  const azimuth = Math.atan2(
    -Math.sin(angle) * Math.cos(declination),
    Math.sin(declination) * Math.cos(latitude) - Math.cos(declination) * Math.sin(latitude) * Math.cos(angle),
  );
  return { elevation: deg(Math.asin(clamp(height, -1, 1))), azimuth: round360(deg(azimuth)) };
}

export function placeOf(site: { lat?: number | null; north?: unknown } | null | undefined): SitePlace | null {
  const lat = site?.lat;
  if (typeof lat !== 'number' || !(Math.abs(lat) <= 90)) return null;
  const [x, y] = Array.isArray(site?.north) ? site.north : [0, 1];
  const usable = Number.isFinite(x) && Number.isFinite(y) && Math.hypot(x, y) > 1e-9;
  return { lat, turn: usable ? deg(Math.atan2(x, y)) : 0 };
}

export function moodLight(hour: unknown, lat = DEFAULT_LAT, doy = DEFAULT_DAY, turn = 0): MoodLight {
  const sun = sunAt(hour, { lat, doy });
  const azimuth = round360(sun.azimuth + turn);
  const { elevation } = sun;
  if (elevation > 0) {
    const low = clamp((35 - elevation) / 30, 0, 1);
    return {
      elevation,
      azimuth,
      night: false,
      color: mix([1, 1, 1], [1, 0.62, 0.34], low),
      intensity: 1.6 - 0.5 * low,
      sky: mix([1, 1, 1], [1, 0.78, 0.6], low),
      ground: [0.54, 0.56, 0.59],
      hemi: 2.2 - low,
      background: mix([0.953, 0.965, 0.973], [0.96, 0.66, 0.46], low),
    };
  }
  const dusk = Math.max(0, 1 + elevation / 12);
  return {
    elevation: Math.max(-90, elevation),
    azimuth,
    night: true,
    moon: { elevation: 38, azimuth: round360(azimuth + 180) },
    color: [0.42, 0.52, 0.78],
    intensity: 0.35 + 0.2 * dusk,
    sky: [0.32, 0.4, 0.62],
    ground: [0.1, 0.11, 0.16],
    hemi: 0.55 + 0.3 * dusk,
    background: mix([0.03, 0.045, 0.1], [0.45, 0.28, 0.3], dusk * 0.6),
  };
}

export function moodOfTime(hour: unknown): MoodLight {
  return moodLight(hour);
}

/// How a saved view keeps its look and hour: an empty text for the plain view.
export function encodeLook({ look, time }: { look?: unknown; time?: unknown }): string {
  const name = cleanLook(look);
  const hour = cleanTime(time ?? DEFAULT_TIME);
  return name === 'shaded' && hour === DEFAULT_TIME ? '' : `${name} ${hour}`;
}

export function decodeLook(text: string): { look: Look; time: number; mood: MoodLight } | null {
  const parts = text.trim().split(/\s+/);
  if (parts.length !== 2) return null;
  const look = cleanLook(parts[0]);
  const time = cleanTime(parts[1]);
  return look === 'shaded' && time === DEFAULT_TIME ? null : { look, time, mood: moodOfTime(time) };
}

function rad(degrees: number): number {
  return (degrees * Math.PI) / 180;
}
function deg(radians: number): number {
  return (radians * 180) / Math.PI;
}
function clamp(value: number, low: number, high: number): number {
  return Math.min(high, Math.max(low, value));
}
function round360(degrees: number): number {
  return ((degrees % 360) + 360) % 360;
}
