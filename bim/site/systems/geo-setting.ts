/// The coordinate system in which a person reads map coordinates, whatever the open model's own is: "file" for the
/// model's, an EPSG code, or "my:" and the id of an own system.

import { keepSetting, readSetting } from '../../../shell/dialogs/settings';

const CHANGED = 'halvyn-geocrs';

export function readGeoCrs(): string {
  const kept = readSetting('halvyn', 'geoCrs');
  return typeof kept === 'string' && /^(\d{1,6}|my:\w{1,64})$/.test(kept) ? kept : 'file';
}

export function keepGeoCrs(value: string): void {
  keepSetting('halvyn', 'geoCrs', value === 'file' ? undefined : value);
  dispatchEvent(new Event(CHANGED));
}

export function onGeoCrs(changed: () => void): () => void {
  addEventListener(CHANGED, changed);
  return () => removeEventListener(CHANGED, changed);
}
