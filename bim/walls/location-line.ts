/// The line of a wall that the person draws and that stays in place when the wall gets thicker: its centre, one
/// of its faces, or a line of its core.

import { worded } from '../model/project/material';
import type { LocationLine, Side, WallLayer, WallType } from './wall';

const LINES: readonly LocationLine[] = ['center', 'exterior', 'interior', 'left', 'right', 'coreCenter', 'coreExterior', 'coreInterior'];

export const isLocationLine = (value: unknown): value is LocationLine => LINES.includes(value as LocationLine);

export const typeThickness = ({ layers }: Pick<WallType, 'layers'>): number => layers.reduce((sum, { t }) => sum + t, 0);

/// How far the line lies to the left of the wall's axis; null for a core line when no layer is core.
export function locationOffset(line: LocationLine, t: number, extSide: Side, type?: { layers: readonly Pick<WallLayer, 't' | 'core'>[] } | null): number | null {
  const sign = extSide === 'right' ? -1 : 1;
  if (line.startsWith('core')) {
    const layers = type?.layers ?? [];
    const [first, last] = [layers.findIndex(({ core }) => core), layers.findLastIndex(({ core }) => core)];
    if (first < 0) return null;
    const upTo = (end: number) => layers.slice(0, end).reduce((sum, layer) => sum + layer.t, 0);
    const [outer, inner] = [upTo(first), upTo(last + 1)];
    const across = line === 'coreExterior' ? outer : line === 'coreInterior' ? inner : (outer + inner) / 2;
    return sign * (t / 2 - across) || 0;
  }
  if (line === 'left') return t / 2;
  if (line === 'right') return -t / 2;
  if (line === 'exterior') return (sign * t) / 2;
  return line === 'interior' ? (-sign * t) / 2 : 0;
}

export interface PlacementReference {
  justification: LocationLine;
  thickness: number;
  axisOffset: number; // how far the axis lies to the left of the line drawn
}

/// The location line that a choice of the wall tool stands for. The error's text says why it can't be used.
export function placementReference(reference: string, type: WallType | null | undefined, side: Side): PlacementReference {
  const justification = reference === 'outside' ? 'exterior' : reference === 'inside' ? 'interior' : reference;
  if (!isLocationLine(justification) || (side !== 'left' && side !== 'right')) return worded('wall.err.location_line');
  if (!type) return worded('wall.err.type_missing');
  const thickness = typeThickness(type);
  const offset = locationOffset(justification, thickness, side, type);
  return offset === null ? worded('wall.err.no_core') : { justification, thickness, axisOffset: -offset || 0 };
}
