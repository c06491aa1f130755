/// Looking for clashes between two models of 20,000 elements each: what it costs when nothing touches, and how the
/// search grows with the number of elements that stand close together.

import { type ClashElement, clashes } from '../engines/clash';
import { timed } from './tools/timed';

export default function clashSpeeds(): Record<string, number> {
  const [A, B] = [storeys(20_000, 0), storeys(20_000, 0.6)];
  const sorting = timed(() => [...A, ...B].sort((a, b) => a.box[0] - b.box[0]));
  const apart = timed(() => clashes(A, B, { tolerance: 0.01 }));
  const [few, many] = [5_000, 20_000].map((count) => timed(() => clashes(storeys(count, 0), storeys(count, 0.3), { tolerance: 0.01 }), 2));
  return {
    '20,000 elements against 20,000 that touch none, against sorting their boxes': apart / sorting,
    'clashes of 20,000 elements against those of 5,000 (4 is in step)': many / few,
  };
}

const FACES = [[0, 2, 6, 4], [1, 5, 7, 3], [0, 4, 5, 1], [2, 3, 7, 6], [0, 1, 3, 2], [4, 6, 7, 5]];

/// Boxes of half a metre, a metre apart, on floors of 40 × 50.
function storeys(count: number, moved: number): ClashElement[] {
  return Array.from({ length: count }, (_, key) => {
    const low = [(key % 40) + moved, Math.floor(key / 2000) * 3 + moved / 10, (Math.floor(key / 40) % 50) + moved / 10];
    const high = [low[0] + 0.35, low[1] + 0.5, low[2] + 0.5];
    const corner = (k: number) => [0, 1, 2].map((axis) => (k & (1 << axis) ? high : low)[axis]);
    return { key: key + moved * 1e6, box: Float32Array.from([...low, ...high]), tris: Float32Array.from(FACES.flatMap(([a, b, c, d]) => [a, b, c, a, c, d].flatMap(corner))) };
  });
}
