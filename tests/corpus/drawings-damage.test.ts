/// Damaged drawings that can still be read are compiled for both views, in the plane and in space, and never take long.

import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../base/random';
import { compileScene } from '../../bim/dwg/scene3d';
import type { DrawingModel } from '../../formats/dwg/model';
import { readDwg } from '../../formats/dwg/read';
import { readDxfModel } from '../../formats/dxf/read';
import { compileDrawing } from '../../shell/drawing/compile';
import { dataFolder, hasData } from './data';

const files = hasData ? readdirSync(join(dataFolder, 'dwg')).filter((name) => /\.dwg$|ascii\.dxf$/.test(name)) : [];
const ROUNDS = 4;

/// Null for a file that is refused.
function opened(name: string, bytes: Uint8Array): DrawingModel | null {
  try {
    return name.endsWith('.dwg') ? readDwg(bytes) : readDxfModel(new TextDecoder('windows-1252').decode(bytes));
  } catch {
    return null;
  }
}

/// What wrong bits in a record come to: numbers of any size where the file had others.
function spoil(data: unknown, random: () => number): void {
  if (!data || typeof data !== 'object' || ArrayBuffer.isView(data)) return;
  for (const [key, value] of Object.entries(data)) {
    if (typeof value !== 'number') spoil(value, random);
    else if (random() < 0.05) (data as Record<string, number>)[key] = Number.isInteger(value) && !/^[xyz]$/.test(key) ? Math.floor(random() * 70_000) : WRONG[Math.floor(random() * WRONG.length)];
  }
}
const WRONG = [0, -1, 1e-300, 1e-9, 0.1, 7, 1e6, 1e15, -1e15, 1e200, -1e300];

describe.skipIf(!hasData)('damaged drawings are shown', () => {
  test.each(files)('%s', (name) => {
    const whole = new Uint8Array(readFileSync(join(dataFolder, 'dwg', name)));
    const random = randomFrom(whole.length);
    for (let round = 0; round < ROUNDS; round++) {
      const bytes = whole.slice();
      for (let i = 0; i < [3, 30, 300][round % 3]; i++) bytes[Math.floor(random() * bytes.length)] = random() * 256;
      const model = opened(name, bytes) ?? opened(name, whole)!;
      if (round % 2) spoil(model.blocks, random);
      const start = performance.now();
      compileDrawing(model);
      compileScene(model);
      expect(performance.now() - start).toBeLessThan(4000);
    }
  }, 60_000);
});
