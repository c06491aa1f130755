/// PTX files: scans one after the other, each a grid of points as its scanner saw them, with the matrix that
/// places it. Directions that met nothing stand as 0 0 0.

import { bytesOf, eachLine, type Reading } from './bytes';
import { isPlace, type CloudFile, type CloudInfo } from './cloud';
import type { Keeper } from './keeper';
import { numbersOf } from './numbers';

const HEAD = 10; // lines above the points of a scan

export async function readPtxInfo(file: CloudFile): Promise<Partial<CloudInfo>> {
  const text = new TextDecoder().decode(await bytesOf(file, 0, 65536));
  const lines = text.split(/\r?\n/).slice(HEAD, -1).filter(Boolean);
  const length = lines.reduce((sum, line) => sum + line.length + 1, 0) / (lines.length || 1);
  return { count: Math.round(file.size / (length || 30)), estimate: true, color: lines.some((line) => line.trim().split(/\s+/).length >= 7), intensity: true, classes: false };
}

export async function scanPtx(file: CloudFile, keeper: Keeper, { signal, progress }: Reading): Promise<number> {
  const values = new Float64Array(16);
  let matrix: number[] = [];
  let line = 0; // of the scan
  let points = 0; // of the scan, by its head
  let read = 0;
  await eachLine(
    file,
    0,
    (text) => {
      const n = numbersOf(text, values);
      if (!n) return;
      line++;
      if (line === 1) points = values[0];
      else if (line === 2) points *= values[0];
      else if (line > 6 && line <= HEAD) matrix.push(values[0], values[1], values[2], values[3]);
      else if (line > HEAD) {
        const [x, y, z, intensity] = values;
        const m = matrix;
        const px = x * m[0] + y * m[4] + z * m[8] + m[12];
        const py = x * m[1] + y * m[5] + z * m[9] + m[13];
        const pz = x * m[2] + y * m[6] + z * m[10] + m[14];
        if ((x || y || z) && isPlace(px, py, pz)) {
          read++;
          keeper.bounds.add(px, py, pz);
          if (keeper.wants()) keeper.put(px, py, pz, n >= 7 ? values[4] : 0, n >= 7 ? values[5] : 0, n >= 7 ? values[6] : 0, intensity);
        }
      }
      if (line < HEAD + points || line < HEAD) return;
      line = 0;
      matrix = [];
    },
    signal,
    progress,
  );
  return read;
}
