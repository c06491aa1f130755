/// The coordinate system in which a person reads map coordinates, whatever the open model's own is: "file" for the
/// model's, an EPSG code, or "my:" and the id of an own system.

import { appKey } from '../../../shell/dialogs/settings';

const KEY = appKey('halvyn');
const CHANGED = 'halvyn-geocrs';

function record(): Record<string, unknown> {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    return typeof kept === 'object' && kept ? { ...kept } : {};
  } catch {
    return {};
  }
}

export function readGeoCrs(): string {
  const { geoCrs } = record();
  return typeof geoCrs === 'string' && /^(\d{1,6}|my:\w{1,64})$/.test(geoCrs) ? geoCrs : 'file';
}

export function keepGeoCrs(value: string): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...record(), geoCrs: value === 'file' ? undefined : value }));
  } catch {
    // a private window keeps no settings
  }
  dispatchEvent(new Event(CHANGED));
}

export function onGeoCrs(changed: () => void): () => void {
  addEventListener(CHANGED, changed);
  return () => removeEventListener(CHANGED, changed);
}
