/// What an instance of a model group holds, written so that two instances can be compared: positions are
/// relative to the group's origin, and what names a single element is left out.

import type { Point } from '../../base/plane';

export type Content = Record<string, unknown>;

/// The fields that belong to one element, not to its likeness.
const IDENTITY = new Set(['id', 'guid', 'storey', 'lp', 'parts', 'mark', 'openingId', 'wall', 'wallGuid', 'joins', 'wallId', 'key']);

export function groupContent(members: readonly Content[], origin: Point = [0, 0]): Content[] {
  const round = (value: number) => Math.round(value * 1e4) / 1e4 || 0;
  const moved = (point: unknown) => (Array.isArray(point) ? point.map((value, i) => round(Number(value) - (origin[i] ?? 0))) : point);
  const plain = (value: unknown) => (typeof value === 'number' ? round(value) : value);
  const fields = (record: Content, each: (name: string, value: unknown) => unknown) =>
    Object.fromEntries(
      Object.entries(record)
        .filter(([name, value]) => !IDENTITY.has(name) && value !== undefined && value !== null)
        .map(([name, value]) => [name, each(name, value)]),
    );
  return members.map((member) =>
    fields(member, (name, value) => {
      if (name === 'a' || name === 'b' || name === 'at') return moved(value);
      if (name === 'points' && Array.isArray(value)) return value.map(moved);
      if (name === 'openings' && Array.isArray(value)) return value.map((opening: Content) => fields(opening, (_, inner) => plain(inner)));
      return plain(value);
    }),
  );
}

/// Whether two contents are the same within a tolerance. Lists of records may come in any order.
export function alike(x: unknown, y: unknown, tolerance: number): boolean {
  if (typeof x === 'number' && typeof y === 'number') return Math.abs(x - y) <= tolerance;
  if (Array.isArray(x) && Array.isArray(y)) {
    if (x.length !== y.length) return false;
    if (!isRecord(x[0])) return x.every((value, i) => alike(value, y[i], tolerance));
    const left = [...y];
    return x.every((value) => {
      const at = left.findIndex((other) => alike(value, other, tolerance));
      if (at >= 0) left.splice(at, 1);
      return at >= 0;
    });
  }
  if (isRecord(x) && isRecord(y)) {
    const names = Object.keys(x);
    return names.length === Object.keys(y).length && names.every((name) => name in y && alike(x[name], y[name], tolerance));
  }
  return x === y;
}

const isRecord = (value: unknown): value is Content => typeof value === 'object' && value !== null && !Array.isArray(value);
