/// A point of a model in another coordinate system than the model's own.

import type { Vec } from '../../ifc/geometry/math';
import { dms, gridPoint, siteLonLat, type GeorefRecord } from '../georef/ifc-geo';
import { loadCatalog, transformer, WGS84 } from '../systems/crs';
import { georefSystem, systemFor } from '../systems/crs-pick';
import { t } from '../../../shell/texts/i18n';

/// Gives the text of a point in file units, or null where the model or the setting names no system.
export async function alsoIn(georef: GeorefRecord, value: string): Promise<((at: Vec) => string) | null> {
  await loadCatalog();
  const system = systemFor(value);
  const own = georef.kind === 'map' ? georefSystem(georef) : { ...WGS84, unit: 'deg' as const };
  if (!system || !own || own.proj4 === system.proj4) return null;
  const convert = transformer(own, system);
  return (at) => {
    const [x, y] = georef.kind === 'map' ? gridPoint(georef, own, at) : siteLonLat(georef, at);
    const [a, b] = convert(x, y);
    if (!Number.isFinite(a) || !Number.isFinite(b)) return '';
    if (system.unit === 'deg') return `${dms(b, 'lat')}, ${dms(a, 'lon')}`;
    return `${t('coords.map', { e: a.toFixed(3), n: b.toFixed(3), unit: system.unit === 'm' ? 'm' : 'ft' })} (${system.name})`;
  };
}
