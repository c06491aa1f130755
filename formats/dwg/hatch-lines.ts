/// Damaged pattern lines: where one is so fine against its hatch that numbers cannot count its strokes, counting
/// them would never end. Such a pattern is left out, and the hatch shows as a tone.

import type { HatchLine, HatchLoop } from './entities';

const MOST = 1e12;

export function soundLines(lines: HatchLine[], loops: readonly HatchLoop[]): HatchLine[] {
  const size = reach(loops);
  const sound = lines.every(({ angle, base, offset, dashes }) => {
    const step = Math.abs(offset.y * Math.cos(angle) - offset.x * Math.sin(angle));
    const far = size + Math.abs(base.x) + Math.abs(base.y);
    const count = step > 1e-9 ? far / step : 0;
    const period = dashes.reduce((sum, dash) => sum + Math.abs(dash), 0);
    return count < MOST && (!period || (far + count * Math.hypot(offset.x, offset.y)) / period < MOST);
  });
  return sound ? lines : [];
}

/// The largest number in some data.
function reach(data: unknown): number {
  if (typeof data === 'number') return Math.abs(data);
  let most = 0;
  if (data && typeof data === 'object') for (const value of Object.values(data)) most = Math.max(most, reach(value));
  return most;
}
