/// The service that knows how strong the ground shakes at a place. It is asked when a person says so, and its address is
/// a setting of this browser: an office may have its own.

import { refuse } from '../../../base/refusal';
import { parseUsgs, USGS, usgsUrl, type UsgsValues } from '../../../engines/structure';

const KEY = 'halvyn.seismic-service';
const PATIENCE = 20_000; // ms

export function serviceAddress(): string {
  try {
    return localStorage.getItem(KEY) || USGS;
  } catch {
    return USGS;
  }
}

/// Whether it is one.
export function setServiceAddress(address: string): boolean {
  if (address && !/^https?:$/.test(URL.canParse(address) ? new URL(address).protocol : '')) return false;
  if (!address || address === USGS) localStorage.removeItem(KEY);
  else localStorage.setItem(KEY, address);
  return true;
}

export async function askService(place: { latitude: number; longitude: number; riskCategory: string; siteClass: string }): Promise<UsgsValues> {
  const answer = await fetch(usgsUrl({ host: serviceAddress(), edition: '7-22', ...place }), { credentials: 'omit', referrerPolicy: 'no-referrer', signal: AbortSignal.timeout(PATIENCE) }).catch(() => refuse('frame.site.err.server'));
  const values = answer.ok ? parseUsgs(await answer.json().catch(() => null)) : { error: 'usgs' as const };
  return 'error' in values ? refuse('frame.site.err.usgs') : values;
}
