/// Keys for map services. A person gets them for herself, so they never go into the project's file with the address:
/// the browser keeps them by server and adds them when one is asked.

import { originOf } from './map-consent';

const KEY = 'halvyn.maps.keys';
const IS_KEY = /^(api|key|api[-_]?key|access[-_]?(key|token)|token|auth(key)?|app[-_]?(id|code)|client[-_]?id|subscription-key)$/i;

type Keys = Record<string, string>; // parameter to value

function read(): Record<string, Keys> {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    return typeof kept === 'object' && kept !== null ? (kept as Record<string, Keys>) : {};
  } catch {
    return {};
  }
}

/// The address without the keys in it, which are kept here.
export function keepKeys(address: string): string {
  const [path, query] = cut(address, '?');
  const keys: Keys = {};
  const rest = query.split('&').filter((part) => {
    const [name, value] = cut(part, '=');
    if (!IS_KEY.test(name) || !value) return true;
    keys[name] = value;
    return false;
  });
  if (!Object.keys(keys).length) return address;
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...read(), [originOf(address)]: keys }));
  } catch {
    return address; // nowhere to keep them: without its key the service would be of no use
  }
  return rest.join('&') ? `${path}?${rest.join('&')}` : path;
}

/// The address with the keys that its server wants.
export function withKeys(address: string): string {
  const keys = Object.entries(read()[originOf(address)] ?? {});
  const more = keys.map(([name, value]) => `${name}=${value}`).join('&');
  return more ? `${address}${address.includes('?') ? '&' : '?'}${more}` : address;
}

function cut(text: string, mark: string): [string, string] {
  const place = text.indexOf(mark);
  return place < 0 ? [text, ''] : [text.slice(0, place), text.slice(place + 1)];
}
