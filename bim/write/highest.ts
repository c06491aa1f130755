/// The highest number that anything of a kind has, as the next one needs it. It is kept from one question to the next, so
/// that the thousandth element costs what the first did.

import type { IfcPlacer } from './placer';
import { perFile } from './readings';

interface Known {
  version: number;
  lastId: number; // the newest line then
  top: number;
}

const kept = perFile(() => new Map<string, Known>());

/// The highest whole number of a property in all property sets of a name, 0 without any.
export function highestNumber(w: IfcPlacer, set: string, property: string): number {
  const { file, index } = w;
  const key = `${set}.${property}`;
  const known = kept(file).get(key);
  const numberOf = (id: number): number => {
    const text = String(w.propsOf(id)[property]?.value ?? '');
    return /^\d{1,9}$/.test(text) ? Number(text) : 0;
  };
  let top = 0;
  const changed = known ? index.changedSince(known.version) : null;
  // new lines can only raise it; a line that was there and changed, or went, may have had it
  if (known && changed && [...changed].every((id) => file.has(id) && (id > known.lastId || !isNumber(id)))) {
    top = known.top;
    for (const id of changed) if (id > known.lastId && file.type(id) === 'IFCPROPERTYSET' && w.psetName(id) === set) top = Math.max(top, numberOf(id));
  } else {
    for (const id of index.withText('IFCPROPERTYSET', 'Name', set)) top = Math.max(top, numberOf(id));
  }
  kept(file).set(key, { version: file.version, lastId: file.maxId, top });
  return top;

  function isNumber(id: number): boolean {
    const type = file.type(id);
    return type === 'IFCPROPERTYSET' ? w.psetName(id) === set : type === 'IFCPROPERTYSINGLEVALUE' && w.read.str(w.read.a(id, 'Name')) === property;
  }
}
