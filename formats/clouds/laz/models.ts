/// What the LAZ coders learn while they read or write: how often each symbol and each bit came so far, and the
/// middle of the last five values. Reader and writer learn alike, so nothing of it stands in the file. All of it
/// is whole-number arithmetic of 32 bits; a difference of one anywhere garbles everything behind it.

const MOST_COUNTS = 1 << 15;
const MOST_BITS = 1 << 13;

/// Frequencies of an alphabet. `below[k]` is the share of all symbols before k, in parts of 2^15.
export class SymbolModel {
  readonly below: Uint32Array;
  readonly counts: Uint32Array;
  cycle: number;
  left: number; // symbols until the next update
  private total = 0;

  constructor(readonly size: number) {
    this.below = new Uint32Array(size);
    this.counts = new Uint32Array(size).fill(1);
    this.cycle = size;
    this.left = 0;
    this.update();
    this.cycle = this.left = (size + 6) >>> 1;
  }

  update(): void {
    const { counts, below, size } = this;
    this.total += this.cycle;
    if (this.total > MOST_COUNTS) {
      this.total = 0;
      for (let k = 0; k < size; k++) this.total += counts[k] = (counts[k] + 1) >>> 1;
    }
    const scale = (2 ** 31 / this.total) >>> 0;
    let sum = 0;
    for (let k = 0; k < size; k++) {
      below[k] = (scale * sum) >>> 16; // at most 2^31
      sum += counts[k];
    }
    this.cycle = this.left = Math.min((5 * this.cycle) >>> 2, (size + 6) * 8);
  }
}

/// The share of zeros among bits, in parts of 2^13.
export class BitModel {
  zeros = 1;
  probability = 4096;
  cycle = 4;
  left = 4;
  private total = 2;

  update(): void {
    this.total += this.cycle;
    if (this.total > MOST_BITS) {
      this.total = (this.total + 1) >>> 1;
      this.zeros = (this.zeros + 1) >>> 1;
      if (this.zeros === this.total) this.total++;
    }
    this.probability = (((2 ** 31 / this.total) >>> 0) * this.zeros) >>> 18;
    this.cycle = this.left = Math.min((5 * this.cycle) >>> 2, 64);
  }
}

/// The middle of five sorted values. A new value takes the place of the largest while `high` is set, else of the
/// smallest; the flag turns when the value falls on the other side of the middle.
export class Median5 {
  private readonly sorted = new Int32Array(5);
  private high = true;

  get value(): number {
    return this.sorted[2];
  }

  add(value: number): void {
    const { sorted, high } = this;
    const middle = sorted[2];
    let at: number;
    if (high) {
      for (at = 4; at > 0 && sorted[at - 1] > value; at--) sorted[at] = sorted[at - 1];
      this.high = value < middle;
    } else {
      for (at = 0; at < 4 && sorted[at + 1] < value; at++) sorted[at] = sorted[at + 1];
      this.high = value <= middle;
    }
    sorted[at] = value;
  }
}
