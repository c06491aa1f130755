/// What columns and beams share: heights that follow the storeys, their sections, and how the sections' names
/// and materials are written.

import { pinGuardProps } from '../model/pins';
import type { ModelWriter } from '../write/writer';
import type { Level } from '../model/levels';
import { choice, identifier, label, length, size } from '../write/own-sets';
import { sectionArea, type Sectioned } from './sections';

export interface Topped {
  storey: number | null;
  topLevel: string; // GlobalId of the storey that sets the top, or empty
  topOffset: number; // mm above it, or above the fixed height
  height: number; // fixed top above the own storey, used without a top storey
}

export const MEMBER_FIELDS = {
  section: label('Section'),
  profileId: identifier('ProfileId'),
  profileKey: identifier('ProfileKey'), // of the drawn profile it was last written with
  width: size('Width', 0),
  depth: size('Depth', 0),
  material: label('Material'),
  topLevel: identifier('TopLevel'),
  topOffset: length('TopOffset', 0),
  height: length('Height', null),
};
export const shapes = choice('Shape', 'rect', 'round', 'steel', 'profile');

/// A member's top above its own storey, as the storeys stand now.
export function topOf(levels: readonly Level[], { storey, topLevel, topOffset, height }: Topped, missing = 3000): number {
  const own = levels.find(({ id }) => id === storey);
  const top = topLevel ? levels.find(({ guid }) => guid === topLevel) : undefined;
  if (own && top && top.elevation > own.elevation) return top.elevation - own.elevation + topOffset;
  return (Number.isFinite(height) ? height : missing) + (topLevel ? 0 : topOffset);
}

/// Refuses a change of a pinned member's heights.
export function guardHeights(w: ModelWriter, id: number, old: Topped & { baseOffset?: number }, change: Partial<Topped & { baseOffset: number }>): void {
  const names = (['baseOffset', 'topOffset', 'height'] as const).filter((name) => {
    const value = change[name];
    return value !== undefined && Math.abs(value - (old[name] ?? 0)) > 1e-6;
  });
  const bound = change.topLevel !== undefined && (change.topLevel || '') !== (old.topLevel || '');
  pinGuardProps(w, id, bound ? ['topLevel', ...names] : names);
}

/// Writes what other programs read of a member: its material, its section's name and its quantities.
export function writeMemberData(w: ModelWriter, id: number, kind: 'Beam' | 'Column' | 'Member', member: Sectioned & { material: string }, long: number): void {
  const material = w.material(member.material || 'concrete');
  w.associateMaterial(id, material);
  w.upsertPset(id, `Pset_${kind}Common`, [
    ['Reference', 'IFCIDENTIFIER', member.shape === 'steel' ? member.section : `${Math.round(member.width)} × ${Math.round(member.depth)}`],
    ['LoadBearing', 'IFCBOOLEAN', true],
  ]);
  const area = sectionArea(w, member);
  w.upsertQto(id, `Qto_${kind}BaseQuantities`, [
    ['Length', 'length', long],
    ['CrossSectionArea', 'area', area],
    ['NetVolume', 'volume', area * long],
  ]);
}
