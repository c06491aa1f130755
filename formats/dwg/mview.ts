/// R12 to R14 keep what a viewport shows in its extended data, under the name MVIEW.

import type { Viewport } from './entities';
import type { ExtendedData, Point3 } from './model';

/**
 * Picked from Viewport rather than declared again, so a change of a field's type there reaches
 * this reader as a type error.
 */
export type ViewFields = Pick<
  Viewport,
  | 'viewTarget'
  | 'viewDirection'
  | 'twist'
  | 'viewHeight'
  | 'viewCenter'
  | 'lensLength'
  | 'frontClip'
  | 'backClip'
  | 'viewMode'
  | 'circleZoom'
  | 'snapAngle'
  | 'snapBase'
  | 'snapSpacing'
  | 'gridSpacing'
  | 'frozenLayers'
>;

export function mviewXdata(data: ExtendedData[string] | undefined): ViewFields {
  const start = data?.findIndex(([code, value]) => code === 1000 && value === 'MVIEW') ?? -1;
  // No view gives an empty object, not one of zeros, so spreading it over a viewport changes
  // nothing.
  if (!data || start < 0) return {};
  // With MVIEW at item 0, item 3 becomes `values[0]`, the target; the places used below count from
  // there.
  const values = data.slice(start + 3).map(([, value]) => value); // behind an opening brace and a version
  // A missing item or one of another type becomes the origin, and 0 in `number`, so a list cut
  // short still yields its first fields.
  const point = (i: number): Point3 => (typeof values[i] === 'object' ? values[i] : { x: 0, y: 0, z: 0 });
  const number = (i: number): number => (typeof values[i] === 'number' ? values[i] : 0);
  // Layers are found by code 1003, not by place, so their number is free.
  return {
    viewTarget: point(0),
    viewDirection: point(1),
    twist: number(2),
    viewHeight: number(3),
    viewCenter: { x: number(4), y: number(5) },
    lensLength: number(6),
    frontClip: number(7),
    backClip: number(8),
    viewMode: number(9),
    circleZoom: number(10),
    snapAngle: number(17),
    snapBase: { x: number(18), y: number(19) },
    snapSpacing: { x: number(20), y: number(21) },
    gridSpacing: { x: number(22), y: number(23) },
    frozenLayers: data.slice(start).flatMap(([code, value]) => (code === 1003 ? [String(value)] : [])),
  };
}
