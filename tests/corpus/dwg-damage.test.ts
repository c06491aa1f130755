/// Damaged drawings: they give what can still be read, or say that they cannot be, and never take long.

import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../base/random';
import { UnsupportedDwg, readDwg } from '../../formats/dwg/read';
import { writeDwg } from '../../formats/dwg/write/write';
import { dataFolder, hasData } from './data';

const files = hasData ? readdirSync(join(dataFolder, 'dwg')).filter((name) => name.endsWith('.dwg')) : [];

/// How many entities come out; 0 for a file that is refused. Any other error is the reader's own fault, or the
/// writer's: what can be opened can be saved.
function entities(bytes: Uint8Array, save = false): number {
  const start = performance.now();
  try {
    const model = readDwg(bytes);
    if (save) writeDwg(model, { version: model.version < 'AC1015' ? 'AC1015' : model.version });
    return Object.values(model.report.counts).reduce((sum, count) => sum + count, 0);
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
      entities(whole.slice(0, random() * whole.length), true);
      const kept = entities(changed(1));
      if (whole.length > 1e6) expect(kept).toBeGreaterThan(all / 2); // one byte costs a page at most
    }
  });
});
