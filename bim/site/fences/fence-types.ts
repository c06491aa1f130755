/// Fence types: library items that say how a fence is built. They come from the library service, or from a file.

import { line, recordOf } from '../../write/rows';
import { FENCE_SLOPES, FENCE_STYLES, type Fence } from './fence-layout';
import { sizesIn } from './fences';

export type FenceType = Partial<Pick<Fence, 'style' | 'terrain' | 'height' | 'postSpacing' | 'sizes'>> & { type: string };

/// What an item sets of a fence, or null when it is no fence type. Older ones are in metres.
export function fenceTypeOf(raw: unknown): FenceType | null {
  const { kind, name, type, params } = recordOf(raw);
  const { element, barrier } = recordOf(type);
  const newer = kind === 'type' && element === 'barrier' && recordOf(barrier).subtype === 'fence';
  if (!newer && kind !== 'fence-type') return null;
  const given = recordOf(newer ? barrier : params);
  const factor = newer ? 1 : 1000;
  const length = (key: 'height' | 'postSpacing', least: number) => {
    const value = given[key];
    return typeof value === 'number' && value * factor >= least && value * factor < 1e6 ? { [key]: value * factor } : {};
  };
  const one = <T extends string>(key: string, all: readonly T[]) => {
    const found = all.find((each) => each === given[key]);
    return found ? { [key]: found } : {};
  };
  return { type: line(name, 120), ...one('style', FENCE_STYLES), ...one('terrain', FENCE_SLOPES), ...length('height', 300), ...length('postSpacing', 300), ...sizesIn(given, factor) };
}
