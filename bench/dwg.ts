/// Reading drawings, against decompressing their sections and running the checksum over them, and against
/// reading half as much.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { CRC_SEED, crc16 } from '../formats/dwg/bits/crc';
import { readContainer } from '../formats/dwg/file/container';
import { readDwg } from '../formats/dwg/read';
import { smallDrawing, type SmallRecord } from '../formats/dwg/small-drawing';
import { timed } from './tools/timed';

const sample = join(process.cwd(), '../shared/data/dwg/sample_AC1032.dwg');

/// How much longer one thing takes than another. Both run in turns, so that what else the machine does
/// disturbs them alike.
function ratio(work: () => unknown, against: () => unknown, rounds: number): number {
  let [a, b] = [Infinity, Infinity];
  for (let i = 0; i < rounds; i++) {
    a = Math.min(a, timed(work, 1));
    b = Math.min(b, timed(against, 1));
  }
  return a / b;
}

function lines(count: number): Uint8Array {
  const records = Array.from({ length: count }, (_, i): SmallRecord => ({
    type: 'CIRCLE',
    handle: 0x100 + i,
    entity: true,
    write(w) {
      w.BD3({ x: i / 7, y: i / 3, z: 0 });
      w.BD(2.5);
      w.BT(0);
      w.BE({ x: 0, y: 0, z: 1 });
    },
  }));
  return smallDrawing(records);
}

export default function measure(): Record<string, number> {
  const [whole, half] = [lines(60_000), lines(30_000)];
  const ratios: Record<string, number> = { 'read per entity, 60,000 against 30,000': ratio(() => readDwg(whole), () => readDwg(half), 8) / 2 };
  if (!existsSync(sample)) return ratios;
  const bytes = new Uint8Array(readFileSync(sample));
  const sections = () => {
    let sum = 0;
    for (const section of readContainer(bytes).sections.values()) sum += crc16(CRC_SEED, section);
    return sum;
  };
  ratios['read a drawing, against decompressing and checking its sections'] = ratio(() => readDwg(bytes), sections, 40);
  return ratios;
}
