/// A model's plan in its coordinate system, as map layers need it. Project coordinates are the model's own x and y, in
/// its file's length unit. A model that only knows the longitude and latitude of its site gets a system of its own
/// round that place, on which distances are true.

import { apply } from '../../ifc/geometry/math';
import { gridUnits, type GeorefRecord } from '../georef/ifc-geo';
import { frame, type Frame } from '../systems/crs';
import { georefSystem } from '../systems/crs-pick';
import { isLinear, type SystemRecord } from '../systems/system';

/// Null when the model has no place, or names a system that nobody knows. The catalogue must be loaded.
export function frameOf(georef: GeorefRecord | null): Frame | null {
  const system = georef && placedSystem(georef);
  return system ? frame(system) : null;
}

function placedSystem(georef: GeorefRecord): SystemRecord | null {
  const degrees = 180 / Math.PI;
  if (georef.kind === 'site') {
    const { lat, lon, north: [nx, ny], origin: [x, y], fileUnitM } = georef;
    const proj4 = `+proj=tmerc +lat_0=${lat} +lon_0=${lon} +k=1 +x_0=0 +y_0=0 +datum=WGS84 +units=m`;
    return { code: null, name: '', proj4, unit: 'm', local: { scale: fileUnitM, rotation: 90 - Math.atan2(ny, nx) * degrees, from: [x, y], to: [0, 0] } };
  }
  const system = georefSystem(georef);
  if (!system || !isLinear(system.unit)) return null;
  const k = gridUnits(georef, system);
  const { matrix } = georef;
  const [e, n] = apply(matrix, 0, 0, 0);
  return { ...system, local: { scale: Math.hypot(matrix[0], matrix[1]) * k, rotation: Math.atan2(matrix[1], matrix[0]) * degrees, from: [0, 0], to: [e * k, n * k] } };
}
