/// Compresses pages for R2004, R2010, R2013 and R2018: the counterpart of the decompressor in `file/lz.ts`.

const MIN_MATCH = 3;
const MAX_DIST = 0x7fff;
const HASH_BITS = 15;
const MAX_CHAIN = 64;

const heads = new Int32Array(1 << HASH_BITS);

/// `literal` writes everything as it is, in one run.
export function compress(given: Uint8Array, literal = false): Uint8Array {
  // a stream cannot begin with a run of 1 to 3 bytes
  const source = given.length < 4 ? Uint8Array.from({ length: 4 }, (_, i) => given[i] ?? 0) : given;
  const out: number[] = [];
  const links = new Int32Array(source.length);
  heads.fill(-1);
  const hash = (i: number) => ((source[i] * 0x9e5f + source[i + 1] * 0x3d1 + source[i + 2] * 0x17) >>> 3) & ((1 << HASH_BITS) - 1);
  const enter = (i: number) => {
    if (i + MIN_MATCH > source.length) return;
    const key = hash(i);
    links[i] = heads[key];
    heads[key] = i;
  };
  const longest = (i: number): { length: number; distance: number } => {
    const best = { length: 0, distance: 0 };
    if (literal || i + MIN_MATCH > source.length) return best;
    for (let at = heads[hash(i)], tries = MAX_CHAIN; at >= 0 && tries > 0; at = links[at], tries--) {
      const distance = i - at;
      if (distance > MAX_DIST) break;
      let length = 0;
      while (i + length < source.length && source[at + length] === source[i + length]) length++;
      if (length > best.length && length >= (distance > 0x4000 ? 4 : MIN_MATCH)) Object.assign(best, { length, distance });
    }
    return best;
  };

  let i = 0;
  let run = 0; // where the open literals begin
  let pending: { length: number; distance: number } | null = null;
  const flush = (end: number) => {
    const count = end - run;
    // up to three literals are told by the match before them
    if (pending) writeMatch(out, pending, count < 4 ? count : 0);
    if (count > 3) writeRun(out, count);
    for (let k = run; k < end; k++) out.push(source[k]);
  };
  while (i < source.length) {
    const match: { length: number; distance: number } = i < 4 ? { length: 0, distance: 0 } : longest(i);
    if (!match.length) {
      enter(i++);
      continue;
    }
    flush(i);
    pending = match;
    for (const end = i + match.length; i < end; ) enter(i++);
    run = i;
  }
  flush(source.length);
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

function writeMatch(out: number[], { length, distance }: { length: number; distance: number }, literals: number): void {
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
