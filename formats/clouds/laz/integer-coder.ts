/// Whole numbers that are close to what was expected. What is coded is the correction: first its size in bits,
/// then which correction of that size it is. Of long corrections only the upper eight bits are learnt.

import { BitModel, SymbolModel } from './models';
import type { ArithmeticDecoder, ArithmeticEncoder } from './range-coder';

const LEARNT = 8; // bits

export class IntegerCoder {
  /// Size of the last correction. Others choose their context by it.
  size = 0;
  private readonly sizes: SymbolModel[];
  private readonly corrections: SymbolModel[] = []; // by size
  private readonly single = new BitModel(); // corrections 0 and 1

  constructor(
    private readonly bits: 16 | 32,
    contexts = 1,
  ) {
    this.sizes = Array.from({ length: contexts }, () => new SymbolModel(bits + 1));
  }

  read(decoder: ArithmeticDecoder, expected: number, context = 0): number {
    const size = (this.size = decoder.symbol(this.sizes[context]));
    let correction: number;
    if (size === 0) correction = decoder.bit(this.single);
    else if (size === 32) correction = -(2 ** 31);
    else {
      correction = decoder.symbol(this.model(size));
      if (size > LEARNT) correction = (correction << (size - LEARNT)) | decoder.bits(size - LEARNT);
      // the lower half stands for the negative corrections of this size, the upper for the positive ones
      correction += correction >= 1 << (size - 1) ? 1 : (-1 << size) + 1;
    }
    const value = expected + correction;
    return this.bits === 32 ? value | 0 : value & 0xffff;
  }

  write(encoder: ArithmeticEncoder, expected: number, value: number, context = 0): void {
    const shift = 32 - this.bits;
    const correction = ((value - expected) << shift) >> shift; // the short way round
    const size = (this.size = 32 - Math.clz32(correction > 0 ? correction - 1 : -correction));
    encoder.symbol(this.sizes[context], size);
    if (size === 0) encoder.bit(this.single, correction);
    else if (size < 32) {
      const index = correction > 0 ? correction - 1 : correction - (-1 << size) - 1;
      if (size <= LEARNT) encoder.symbol(this.model(size), index);
      else {
        const rest = size - LEARNT;
        encoder.symbol(this.model(size), index >>> rest);
        encoder.bits(rest, index & ((1 << rest) - 1));
      }
    }
  }

  private model(size: number): SymbolModel {
    return (this.corrections[size] ??= new SymbolModel(2 ** Math.min(size, LEARNT)));
  }
}
