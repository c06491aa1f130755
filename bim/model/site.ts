/// Where a model's file says that the building stands on the earth.

import type { IfcAPI } from '../ifc/api';
import type { StepValue } from '../ifc/types';

export interface SiteLocation {
  lat: number; // degrees
  lon: number;
  north: [number, number]; // unit vector in the model's plan
  elevation: number; // m
}

/// Nothing when the first site has no usable latitude or longitude.
export function siteOf(api: IfcAPI, mid: number): SiteLocation | null {
  try {
    const file = api.file(mid);
    const numbers = (value: StepValue | undefined): number[] => (Array.isArray(value) ? value.filter((each) => typeof each === 'number') : []);
    const ref = (value: StepValue | undefined) => (value && typeof value === 'object' && 'ref' in value ? value.ref : 0);
    const [site] = file.ofType('IFCSITE');
    if (site === undefined) return null;
    // degrees, minutes, seconds and millionths, all with the same sign
    const angle = (name: string) => {
      const parts = numbers(file.attr(site, name));
      return parts.length < 3 ? NaN : parts[0] + parts[1] / 60 + (parts[2] + (parts[3] ?? 0) / 1e6) / 3600;
    };
    const [lat, lon] = [angle('RefLatitude'), angle('RefLongitude')];
    if (!(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) return null;
    const north = file
      .ofType('IFCGEOMETRICREPRESENTATIONCONTEXT')
      .map((id) => numbers(file.attr(ref(file.attr(id, 'TrueNorth')), 'DirectionRatios')))
      .find(([x, y]) => Math.hypot(x, y) > 1e-9);
    const size = north ? Math.hypot(north[0], north[1]) : 1;
    const height = file.attr(site, 'RefElevation');
    return {
      lat, lon,
      north: north ? [north[0] / size, north[1] / size] : [0, 1],
      elevation: typeof height === 'number' ? height * api.geometry(mid).g.lengthUnit : 0,
    };
  } catch {
    return null; // a file that reads badly still has a plan
  }
}
