/// The profile of a swept solid as parameters, and its resizing in place.

import type { IfcFile } from '../../ifc/model';
import { setLine } from '../../write/lines';
import { attributes } from '../index/attributes';
import { refOf } from '../index/values';

export type ProfileInfo = { id: number; cls: string } & (
  | { shape: 'rectangle'; xDim: number; yDim: number }
  | { shape: 'circle'; radius: number }
  | { shape: 'outline' | 'other' }
);

/// Lengths are in the file's unit. Nothing for an id without a line.
export function profileInfo(file: IfcFile, id: number): ProfileInfo | null {
  const cls = file.type(id);
  if (!cls) return null;
  const value = attributes(file, id);
  const number = (name: string) => Number(value(name) ?? NaN);
  // hollow and rounded profiles are of these classes, too, but have more to them
  if (cls === 'IFCRECTANGLEPROFILEDEF') return { id, cls, shape: 'rectangle', xDim: number('XDim'), yDim: number('YDim') };
  if (cls === 'IFCCIRCLEPROFILEDEF') return { id, cls, shape: 'circle', radius: number('Radius') };
  return { id, cls, shape: file.schema.isA(cls, 'IFCARBITRARYCLOSEDPROFILEDEF') ? 'outline' : 'other' };
}

export interface ProfileSize {
  xDim?: number;
  yDim?: number;
  radius?: number;
}

export const profileOf = (file: IfcFile, solid: number): number | undefined => refOf(attributes(file, solid)('SweptArea'));

/// Resizes the profile of a swept solid, and so that of every solid that shares it. False when nothing changed.
/// Inside a writer's run the profile's line must be remembered first.
export function setProfileSize(file: IfcFile, solid: number, { xDim = 0, yDim = 0, radius = 0 }: ProfileSize): boolean {
  const id = profileOf(file, solid);
  const type = id === undefined ? undefined : file.type(id);
  if (id === undefined || !type) return false;
  const sizes: Record<string, number> | null =
    type === 'IFCRECTANGLEPROFILEDEF' && xDim > 0 && yDim > 0 ? { XDim: xDim, YDim: yDim } : type === 'IFCCIRCLEPROFILEDEF' && radius > 0 ? { Radius: radius } : null;
  const params = file.readable(id);
  if (!sizes || !params || !Object.values(sizes).every(Number.isFinite)) return false;
  const places = file.schema.entity(type)!.index;
  const next = [...params];
  for (const [name, size] of Object.entries(sizes)) next[places[name]] = size;
  setLine(file, id, type, next);
  return true;
}
