/// The arithmetic coder of LAZ: every symbol narrows an interval of 32 bits by its share, and a byte leaves or
/// enters whenever the interval is narrower than 2^24. The reader follows the writer bit by bit.

import type { BitModel, SymbolModel } from './models';

const NARROW = 2 ** 24;
/**
 * The longest interval, one short of 2^32, so that it still fits an unsigned number of 32 bits.
 */
const WHOLE = 2 ** 32 - 1;

export class ArithmeticDecoder {
  /// The next byte to take. Behind the end there are zeros.
  at: number;
  /**
   * The coded number less the lower end of the interval, so it has to stay below `length`.
   */
  private value = 0;
  private length = WHOLE;

  constructor(
    private readonly bytes: Uint8Array,
    start = 0,
  ) {
    this.at = start;
    // Multiplied, not shifted: a shift would turn numbers from 2^31 on negative.
    for (let k = 0; k < 4; k++) this.value = this.value * 256 + this.next();
  }

  symbol(model: SymbolModel): number {
    const { below } = model;
    const part = this.length >>> 15;
    // Which of the 2^15 parts the value lies in. The search below then finds the last symbol that
    // begins at or before it.
    const share = (this.value / part) >>> 0;
    let low = 0;
    let high = model.size;
    while (high - low > 1) {
      const middle = (low + high) >>> 1;
      if (below[middle] <= share) low = middle;
      else high = middle;
    }
    const from = below[low] * part;
    // The last symbol also gets what the division into parts left over. The writer must do the
    // same, or the two drift apart.
    this.length = (high < model.size ? below[high] * part : this.length) - from;
    this.value -= from;
    if (this.length < NARROW) this.widen();
    model.counts[low]++;
    if (--model.left === 0) model.update();
    return low;
  }

  bit(model: BitModel): number {
    const zeros = (this.length >>> 13) * model.probability;
    const bit = this.value >= zeros ? 1 : 0;
    if (bit) {
      this.value -= zeros;
      this.length -= zeros;
    } else {
      this.length = zeros;
      model.zeros++;
    }
    if (this.length < NARROW) this.widen();
    if (--model.left === 0) model.update();
    return bit;
  }

  /// Up to 32 bits that follow no pattern.
  bits(count: number): number {
    // The interval may be as short as 2^24, so many bits at once would leave parts too small. 27
    // bits go as the lower 16, then the upper 11.
    if (count > 19) {
      const low = this.bits(16);
      return ((this.bits(count - 16) << 16) | low) >>> 0;
    }
    this.length >>>= count;
    const bits = (this.value / this.length) >>> 0;
    this.value -= bits * this.length;
    if (this.length < NARROW) this.widen();
    return bits;
  }

  private widen(): void {
    do {
      this.value = this.value * 256 + this.next();
      this.length *= 256;
    } while (this.length < NARROW);
  }

  private next(): number {
    const { at, bytes } = this;
    this.at = at + 1;
    return at < bytes.length ? bytes[at] : 0;
  }
}

export class ArithmeticEncoder {
  private bytes = new Uint8Array(1 << 16);
  private at = 0;
  private base = 0;
  private length = WHOLE;

  symbol(model: SymbolModel, symbol: number): void {
    const { below } = model;
    const part = this.length >>> 15;
    const from = below[symbol] * part;
    const length = (symbol + 1 < model.size ? below[symbol + 1] * part : this.length) - from;
    this.narrow(from, length);
    model.counts[symbol]++;
    if (--model.left === 0) model.update();
  }

  bit(model: BitModel, bit: number): void {
    const zeros = (this.length >>> 13) * model.probability;
    if (bit) this.narrow(zeros, this.length - zeros);
    else {
      this.narrow(0, zeros);
      model.zeros++;
    }
    if (--model.left === 0) model.update();
  }

  bits(count: number, bits: number): void {
    if (count > 19) {
      this.bits(16, bits & 0xffff);
      this.bits(count - 16, bits >>> 16);
      return;
    }
    const length = this.length >>> count;
    this.narrow(bits * length, length);
  }

  /// The coded bytes. The last four fix the interval whatever a reader finds behind them.
  finish(): Uint8Array {
    // Moves the base up to a multiple of 2^16: 0x12345678 becomes 0x12350000. That is less than
    // 2^16 further and so still inside the interval, which is at least 2^24 long.
    this.narrow((0x10000 - (this.base % 0x10000)) % 0x10000, this.length);
    for (let k = 0; k < 4; k++) this.put(k < 2 ? (this.base >>> (24 - 8 * k)) & 255 : 0);
    return this.bytes.slice(0, this.at);
  }

  private narrow(from: number, length: number): void {
    this.base += from;
    // The sum went past 32 bits, so one is carried into the bytes already put out: 12 ff ff
    // becomes 13 00 00. The interval never leaves the first one, so a byte below 255 stands before
    // such a run.
    if (this.base > WHOLE) {
      this.base -= WHOLE + 1;
      let k = this.at - 1;
      while (this.bytes[k] === 255) this.bytes[k--] = 0;
      this.bytes[k]++;
    }
    this.length = length;
    while (this.length < NARROW) {
      this.put(this.base >>> 24);
      // The shift drops the byte just put out, and >>> 0 makes the result unsigned again.
      this.base = (this.base << 8) >>> 0;
      this.length *= 256;
    }
  }

  private put(byte: number): void {
    if (this.at === this.bytes.length) {
      const grown = new Uint8Array(this.at * 2);
      grown.set(this.bytes);
      this.bytes = grown;
    }
    this.bytes[this.at++] = byte;
  }
}
