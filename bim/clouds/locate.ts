/// Where on the earth a point of a cloud lies. The catalogue of coordinate systems comes with the first question.

import type { CloudInfo, LoadedCloud } from '../../formats/clouds/cloud';
import type { SystemRecord } from '../site/systems/system';

export interface Located {
  lon: number; // degrees, WGS 84
  lat: number;
  e: number; // in the cloud's own system and unit
  n: number;
  h: number;
  crs: string; // its name
  code: number | null;
  per: number; // m in one unit of the system
}

/// `at` are the file's own coordinates. Null for a cloud without a projected system.
export async function locateInFile({ crs, code }: Pick<CloudInfo, 'crs' | 'code'>, at: readonly number[]): Promise<Located | null> {
  if (!crs && !code) return null;
  const { byCode, crsFromEntry, loadCatalog, lonLatOf, METRES_PER } = await import('../site/systems/crs');
  await loadCatalog();
  const entry = byCode(code);
  const system = entry ? crsFromEntry(entry) : await stated(crs);
  if (!system || system.unit === 'deg') return null;
  const [e, n, h] = at;
  const [lon, lat] = lonLatOf(system, [e, n]);
  return { lon, lat, e, n, h, crs: system.name, code: system.code, per: METRES_PER[system.unit] ?? 1 };
}

/// A file that names its system by number only is in the unit of that system.
export async function takeUnit(info: Pick<CloudInfo, 'code' | 'unstated' | 'unit' | 'zUnit'>, cloud: Pick<LoadedCloud, 'unit' | 'zUnit'>): Promise<void> {
  const { code, unstated } = info;
  if (!code || !unstated?.includes('unit')) return;
  const { byCode, loadCatalog } = await import('../site/systems/crs');
  await loadCatalog();
  const unit = byCode(code)?.unit;
  if (!unit) return;
  info.unit = cloud.unit = unit;
  if (unstated.includes('zUnit') && unit !== 'deg') info.zUnit = cloud.zUnit = unit;
}

async function stated(wkt: string | undefined): Promise<SystemRecord | null> {
  if (!wkt) return null;
  try {
    return (await import('../site/systems/crs-prj')).crsFromPrj(wkt).crs;
  } catch {
    return null; // a name only, or a system that nobody knows
  }
}
