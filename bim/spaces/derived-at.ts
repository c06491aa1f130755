/// When the rooms of each storey were last derived. Most operations on walls and floors do that themselves, and
/// what follows every change asks here, so as not to do it twice.

import type { IfcFile } from '../ifc/model';

const versions = new WeakMap<IfcFile, Map<number, number>>();

export function noteDerived(file: IfcFile, storey: number): void {
  const known = versions.get(file);
  if (known) known.set(storey, file.version);
  else versions.set(file, new Map([[storey, file.version]]));
}

export const derivedSince = (file: IfcFile, storey: number, version: number): boolean => (versions.get(file)?.get(storey) ?? -1) > version;
