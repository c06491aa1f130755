/// Compresses pages for R2007: the counterpart of the decompressor in `file/lz2007.ts`.

import { unshuffle } from '../file/lz2007';
import { tokens } from './matches';

const RULES = { first: 8, farthest: 0xffff, shortest: (distance: number) => (distance <= 8192 ? 3 : 5) };

export function compress2007(source: Uint8Array): Uint8Array {
  const out: number[] = [];
  let [length, distance] = [0, 0]; // of the match before
  let behindMatch = false;
  for (const token of tokens(source, RULES)) {
    const count = token.to - token.from;
    if (length) writeMatch(out, length, distance, count < 8 ? count : 0, behindMatch);
    else if (count < 8) out.push(0x20, 0, 0, count); // only when there is no more than that
    if (count > 7) writeCount(out, count);
    literals(out, source, token.from, token.to);
    behindMatch = length > 0 && !count;
    ({ length, distance } = token);
  }
  return Uint8Array.from(out);
}

function writeCount(out: number[], count: number): void {
  if (count < 0x17) {
    out.push(count - 8);
    return;
  }
  out.push(15);
  let more = count - 0x17;
  if (more < 0xff) {
    out.push(more);
    return;
  }
  out.push(0xff);
  for (more -= 0xff; more >= 0xffff; more -= 0xffff) out.push(0xff, 0xff);
  out.push(more & 255, more >> 8);
}

/// Up to seven literals are told by the match before them. A match right behind another one cannot begin with a 0,
/// which would be a literal run.
function writeMatch(out: number[], length: number, distance: number, count: number, behindMatch: boolean): void {
  const offset = distance - 1;
  if (length <= 14 && offset < 0x200) out.push((length << 4) | (offset & 15), ((offset >> 4) << 3) | count);
  else if (length <= 18 && offset < 0x2000) out.push(0x10 | (length - 3), offset & 255, ((offset >> 8) << 3) | count);
  else if (length >= 19 && length <= 50 && offset < 0x1000) {
    const more = length - 19;
    out.push((behindMatch ? 0xf0 : 0) | (more & 15), offset & 255, ((more & 16) << 3) | ((offset >> 8) << 3) | count);
  } else if (length < 0x100) out.push(0x20 | (length & 7), distance & 255, distance >> 8, (length & 0xf8) | count);
  else {
    const more = length - 0x100;
    out.push(0x28 | (more & 7), offset & 255, offset >> 8, (more >> 3) & 255, ((more >> 11) << 3) | count);
  }
}

/// Literal bytes are stored in another order, which depends on their number.
function literals(out: number[], source: Uint8Array, from: number, to: number): void {
  const count = to - from;
  const places = new Uint32Array(count);
  unshuffle(Uint32Array.from({ length: count }, (_, i) => i), 0, places, 0, count);
  const start = out.length;
  for (let i = 0; i < count; i++) out.push(0);
  places.forEach((place, i) => (out[start + place] = source[from + i]));
}
