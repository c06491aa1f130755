/// The bars that a slab is given.

export const SLAB_LAYERS = ['bottomX', 'bottomY', 'topX', 'topY'] as const;
export type SlabLayer = (typeof SLAB_LAYERS)[number];

export interface SlabSettings extends Record<SlabLayer, { d: number; s: number }> {
  h: number; // mm; 0: as thick as the slab is drawn
  cover: number;
  fc: number;
  fy: number;
  lambda: number; // of light concrete
}

const within = (value: unknown, low: number, high: number, usual: number): number => (typeof value === 'number' && value >= low && value <= high ? value : usual);

/// Null when there is no record.
export function cleanSlab(x: unknown): SlabSettings | null {
  if (typeof x !== 'object' || x === null || Array.isArray(x)) return null;
  const given = x as Record<string, unknown>;
  const layers = SLAB_LAYERS.map((layer) => {
    const { d, s } = (typeof given[layer] === 'object' && given[layer] !== null ? given[layer] : {}) as Record<string, unknown>;
    return [layer, { d: within(d, 6, 40, 12), s: within(s, 50, 600, 200) }];
  });
  return {
    h: within(given.h, 0, 2000, 0), cover: within(given.cover, 10, 100, 25), fc: within(given.fc, 10, 120, 28), fy: within(given.fy, 200, 700, 420), lambda: within(given.lambda, 0.75, 1, 1),
    ...(Object.fromEntries(layers) as Record<SlabLayer, { d: number; s: number }>),
  };
}
