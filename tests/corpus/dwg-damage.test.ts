/// Damaged drawings: they give what can still be read, or say that they cannot be, and never take long.

import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../base/random';
import { UnsupportedDwg, readDwg } from '../../formats/dwg/read';
import { dataFolder, hasData } from './data';

const files = hasData ? readdirSync(join(dataFolder, 'dwg')).filter((name) => name.endsWith('.dwg')) : [];

/// How many entities come out; 0 for a file that is refused. Any other error is the reader's own fault.
function entities(bytes: Uint8Array): number {
  const start = performance.now();
  try {
    return Object.values(readDwg(bytes).report.counts).reduce((sum, count) => sum + count, 0);
  } catch (error) {
    expect(error).toBeInstanceOf(UnsupportedDwg);
    return 0;
  } finally {
    expect(performance.now() - start).toBeLessThan(5000);
  }
}

describe.skipIf(!hasData)('damaged drawings', () => {
  test.each(files)('%s', (name) => {
    const whole = new Uint8Array(readFileSync(join(dataFolder, 'dwg', name)));
    const random = randomFrom(whole.length);
    const changed = (count: number) => {
      const bytes = whole.slice();
      for (let i = 0; i < count; i++) bytes[Math.floor(random() * bytes.length)] = random() * 256;
      return bytes;
    };
    const all = entities(whole);
    for (let round = 0; round < 3; round++) {
      entities(changed(1000));
      entities(whole.slice(0, random() * whole.length));
      const kept = entities(changed(1));
      if (whole.length > 1e6) expect(kept).toBeGreaterThan(all / 2); // one byte costs a page at most
    }
  });
});
