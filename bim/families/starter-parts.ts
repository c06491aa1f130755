/// What ready-made families are put together from.

import type { Param, Solid } from '../../engines/family';

type Corners = readonly [x0: string, x1: string, y0: string, y1: string, z0: string, z1: string];
type More = Partial<Pick<Solid, 'array' | 'visible' | 'detail'>>;

export interface Starter {
  key: string; // its name stands under "fam.starter." and the key
  category: string;
  base?: string;
  params: readonly (readonly [key: string, value: number, kind?: Param['kind']])[];
  solids: readonly Omit<Solid, 'id'>[];
}

export const box = (style: string, [x0, x1, y0, y1, z0, z1]: Corners, more: More = {}) => ({ op: 'box' as const, style, x0, x1, y0, y1, z0, z1, ...more });
/**
 * The count includes the box itself; dx and dz are the distances from one copy to the next.
 */
export const row = (count: string, dx: string, dz = '0'): More => ({ array: { count, dx, dy: '0', dz } });
/**
 * For parts 60 wide that stand inset from both ends: Width 1600 and inset 40 put the second 1460
 * further.
 */
export const both = (inset: string): More => row('2', `Width - 2 * ${inset} - 60`);
/**
 * A full turn about an upright axis; each profile pair is the distance from that axis, then the
 * height.
 */
export const turned = (style: string, profile: [string, string][]) => ({ op: 'revolve' as const, style, plane: 'xz' as const, at: 'Width / 2', profile, axis: ['0', '0', '0', '1'] as [string, string, string, string], angle: '360' });

/**
 * Two posts and the head between them, with the depth centred on y = 0. The lower edge is left to
 * the caller.
 */
export const frame = (depth: string): ReturnType<typeof box>[] => [
  box('white', ['0', 'Frame', `-${depth} / 2`, `${depth} / 2`, '0', 'Height'], row('2', 'Width - Frame')),
  box('white', ['Frame', 'Width - Frame', `-${depth} / 2`, `${depth} / 2`, 'Height - Frame', 'Height']),
];
