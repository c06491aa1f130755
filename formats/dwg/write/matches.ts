/// Finds what repeats in the data that is to be compressed. Both compressions of the format are made of literal
/// bytes and of matches, which repeat earlier bytes; they only spell them differently.

const HASH_BITS = 15;
const MAX_CHAIN = 64;
const LONGEST = 0xffff;

/// Literal bytes from `from` to `to`, and the match that follows them; its length is 0 behind the last.
export interface Token {
  from: number;
  to: number;
  length: number;
  distance: number;
}

export interface MatchRules {
  first: number; // bytes at the start that must be literal
  farthest: number;
  shortest(distance: number): number; // length that is worth a match; at least 3
}

const heads = new Int32Array(1 << HASH_BITS);

export function* tokens(source: Uint8Array, { first, farthest, shortest }: MatchRules): Generator<Token> {
  const links = new Int32Array(source.length);
  heads.fill(-1);
  const hash = (i: number) => ((source[i] * 0x9e5f + source[i + 1] * 0x3d1 + source[i + 2] * 0x17) >>> 3) & ((1 << HASH_BITS) - 1);
  const enter = (i: number) => {
    if (i + 3 > source.length) return;
    const key = hash(i);
    links[i] = heads[key];
    heads[key] = i;
  };
  let from = 0;
  for (let i = 0; i < source.length; ) {
    const most = Math.min(LONGEST, source.length - i);
    let [length, distance] = [0, 0];
    if (i >= first && i + 3 <= source.length) {
      for (let at = heads[hash(i)], tries = MAX_CHAIN; at >= 0 && i - at <= farthest && tries > 0; at = links[at], tries--) {
        let same = 0;
        while (same < most && source[at + same] === source[i + same]) same++;
        if (same > length && same >= shortest(i - at)) [length, distance] = [same, i - at];
      }
    }
    if (!length) {
      enter(i++);
      continue;
    }
    const to = i;
    for (const end = i + length; i < end; ) enter(i++);
    yield { from, to, length, distance };
    from = i;
  }
  yield { from, to: source.length, length: 0, distance: 0 };
}
