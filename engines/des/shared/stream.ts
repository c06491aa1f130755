/// Random numbers that come out the same for one seed and name. Each stream is its own, so that one draws the
/// same when others come or go. An engine stands alone, so each that needs this file holds the same copy.

export class Stream {
  #a: number;
  #b: number;
  #c: number;
  #count = 1;

  constructor(seed: number, name: string) {
    const word = hash(`${seed}:${name}`);
    [this.#a, this.#b, this.#c] = [word(), word(), word()];
    for (let i = 0; i < 12; i++) this.next(); // lets the seed reach every bit
  }

  /// A uniform number in [0, 1).
  next(): number {
    // sfc32, Chris Doty-Humphrey's small fast counting generator
    const sum = (this.#a + this.#b + this.#count) | 0;
    this.#count = (this.#count + 1) | 0;
    this.#a = this.#b ^ (this.#b >>> 9);
    this.#b = (this.#c + (this.#c << 3)) | 0;
    this.#c = (((this.#c << 21) | (this.#c >>> 11)) + sum) | 0;
    return (sum >>> 0) / 4294967296;
  }
}

/// Gives as many 32-bit words as wanted from a text (FNV-1a, then the finisher of MurmurHash3).
function hash(text: string): () => number {
  let state = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) state = Math.imul(state ^ text.charCodeAt(i), 0x01000193);
  return () => {
    state = (state + 0x9e3779b9) | 0;
    let word = Math.imul(state ^ (state >>> 16), 0x85ebca6b);
    word = Math.imul(word ^ (word >>> 13), 0xc2b2ae35);
    return word ^ (word >>> 16);
  };
}
