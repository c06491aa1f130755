/// Reading a drawing, against decompressing its sections and running the checksum over them, and against
/// reading half as much.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { CRC_SEED, crc16 } from '../formats/dwg/bits/crc';
import { readContainer } from '../formats/dwg/file/container';
import { readDwg } from '../formats/dwg/read';
import { timed } from './tools/timed';

const sample = join(process.cwd(), '../shared/data/dwg/sample_AC1032.dwg');

export default function measure(): Record<string, number> {
  if (!existsSync(sample)) return {};
  const bytes = new Uint8Array(readFileSync(sample));
  const sections = () => {
    let sum = 0;
    for (const section of readContainer(bytes).sections.values()) sum += crc16(CRC_SEED, section);
    return sum;
  };
  let [read, bare] = [Infinity, Infinity];
  for (let round = 0; round < 40; round++) {
    read = Math.min(read, timed(() => readDwg(bytes), 1));
    bare = Math.min(bare, timed(sections, 1));
  }
  return { 'read a drawing, against decompressing and checking its sections': read / bare };
}
