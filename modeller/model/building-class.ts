/// What groups are in a building model, and how large they are in their own axes.

import type { Def } from '../geometry/def';
import { apply, IDENT, type Matrix, mmul, type Vec3 } from '../geometry/vec';
import type { Model } from './model';

/// The classes to choose from.
export const IFC_CLASSES = ['IfcWall', 'IfcSlab', 'IfcRoof', 'IfcColumn', 'IfcBeam', 'IfcDoor', 'IfcWindow', 'IfcStair', 'IfcRamp', 'IfcRailing', 'IfcCovering', 'IfcFooting', 'IfcFurniture', 'IfcBuildingElementProxy'] as const;

/// What becomes of an element, as IFC says it.
export const STATUSES = ['NEW', 'EXISTING', 'DEMOLISH', 'TEMPORARY'];

/// The text of a class or a status as files may hold it; empty for anything else.
export const cleanClass = (value: unknown): string => (typeof value === 'string' && /^Ifc[A-Za-z]{2,60}$/.test(value) ? value : '');
export const cleanStatus = (value: unknown): string => STATUSES.find((status) => status === value) ?? '';

/// Gives placements of a definition a class, a status or both; an empty text takes it away. Gives how many there are.
export function setBuildingClass(def: Def, ids: readonly number[], { cls, status }: { cls?: string; status?: string }): number {
  const found = ids.flatMap((id) => def.insts.get(id) ?? []);
  for (const inst of found) {
    for (const [key, value, clean] of [['ifcClass', cls, cleanClass], ['ifcStatus', status, cleanStatus]] as const) {
      if (value === undefined) continue;
      if (clean(value)) inst[key] = clean(value);
      else delete inst[key];
    }
  }
  return found.length;
}

const DEEPEST = 12;

/// The box around all faces that a definition shows, in its own axes; null when there are none.
export function localBox(model: Model, def: Def): { min: Vec3; max: Vec3 } | null {
  const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  const take = (each: Def, m: Matrix, level: number) => {
    for (const v of new Set([...each.faces.values()].flatMap(({ loops }) => loops.flat()))) {
      apply(m, each.verts.get(v)!).forEach((value, k) => {
        min[k] = Math.min(min[k], value);
        max[k] = Math.max(max[k], value);
      });
    }
    if (level >= DEEPEST) return;
    for (const inst of each.insts.values()) {
      const own = model.def(inst.def);
      if (own) take(own, mmul(m, inst.m), level + 1);
    }
  };
  take(def, IDENT, 0);
  return min[0] <= max[0] ? { min: min as unknown as Vec3, max: max as unknown as Vec3 } : null;
}
