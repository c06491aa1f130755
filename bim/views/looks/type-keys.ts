/// What names the type of an element in records that speak of all its elements.

import { WALL_TYPE_PSET } from '../../walls/assemblies';
import { FILL_PSET } from '../../walls/openings/opening-records';
import { typesOfElements } from '../../walls/wall-model';
import type { ModelWriter } from '../../write/writer';

/// The key that this program gave the type, else its GlobalId; empty for an element without a type.
export function typeKeyOf(w: ModelWriter, id: number): string {
  const key = (of: number, set: string, name: string) => {
    const value = w.readPset(of, set)?.[name];
    return typeof value === 'string' ? value : '';
  };
  const type = typesOfElements(w).get(id);
  return key(id, FILL_PSET, 'TypeKey') || (type === undefined ? '' : key(type, WALL_TYPE_PSET, 'Key') || (w.guidOf(type) ?? ''));
}
