/// Compresses pages for R2004, R2010, R2013 and R2018: the counterpart of the decompressor in `file/lz.ts`.

import { tokens } from './matches';

/// A match of three bytes cannot be farther away than 0x4000: it would read as the end.
const RULES = { first: 4, farthest: 0x7fff, shortest: (distance: number) => (distance > 0x4000 ? 4 : 3) };

export function compress(given: Uint8Array): Uint8Array {
  // a stream cannot begin with a run of 1 to 3 bytes
  const source = given.length < 4 ? Uint8Array.from({ length: 4 }, (_, i) => given[i] ?? 0) : given;
  const out: number[] = [];
  let [length, distance] = [0, 0]; // of the match before
  for (const token of tokens(source, RULES)) {
    const count = token.to - token.from;
    // up to three literals are told by the match before them
    if (length) writeMatch(out, length, distance, count < 4 ? count : 0);
    if (count > 3) writeRun(out, count);
    for (let i = token.from; i < token.to; i++) out.push(source[i]);
    ({ length, distance } = token);
  }
  out.push(0x11, 0, 0);
  return Uint8Array.from(out);
}

function writeRun(out: number[], count: number): void {
  if (count <= 18) out.push(count - 3);
  else {
    out.push(0);
    writeLong(out, count - 18);
  }
}

/// A count that goes on in zeros for every 255.
function writeLong(out: number[], count: number): void {
  let left = count;
  for (; left > 255; left -= 255) out.push(0);
  out.push(left);
}

function writeMatch(out: number[], length: number, distance: number, literals: number): void {
  const offset = distance - 1;
  if (length <= 14 && offset < 0x400) {
    out.push(((length + 1) << 4) | ((offset & 3) << 2) | literals, offset >> 2);
    return;
  }
  if (offset < 0x4000) {
    if (length <= 33) out.push(0x1e + length);
    else {
      out.push(0x20);
      writeLong(out, length - 33);
    }
    out.push(((offset & 0x3f) << 2) | literals, offset >> 6);
    return;
  }
  const far = offset - 0x3fff;
  if (length <= 9) out.push(0x10 | (length - 2));
  else {
    out.push(0x10);
    writeLong(out, length - 9);
  }
  out.push(((far & 0x3f) << 2) | literals, far >> 6);
}
