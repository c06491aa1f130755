/// A file that is being written, kept in blocks of one size: growing it never copies what is there.

const BLOCK = 4 << 20; // bytes

export class BlockOut {
  pos = 0;
  private full: Uint8Array[] = [];
  private block = new Uint8Array(BLOCK);
  private fill = 0;

  raw(bytes: Uint8Array): this {
    for (let at = 0; at < bytes.length; ) {
      const part = bytes.subarray(at, at + this.room());
      this.block.set(part, this.fill);
      this.fill += part.length;
      at += part.length;
    }
    this.pos += bytes.length;
    return this;
  }
  RC(value: number): this {
    this.room();
    this.block[this.fill++] = value;
    this.pos++;
    return this;
  }
  zeros(count: number): this {
    for (let left = count; left > 0; ) {
      const part = Math.min(left, this.room());
      this.fill += part;
      left -= part;
    }
    this.pos += count;
    return this;
  }
  /// The whole file, with a head over its first bytes. The blocks are given free, so this works once.
  bytes(...heads: Uint8Array[]): Uint8Array<ArrayBuffer> {
    const whole = new Uint8Array(this.pos);
    this.full.forEach((block, i) => whole.set(block, i * BLOCK));
    whole.set(this.block.subarray(0, this.fill), this.full.length * BLOCK);
    let at = 0;
    for (const head of heads) {
      whole.set(head, at);
      at += head.length;
    }
    this.full = [];
    this.block = new Uint8Array(0);
    return whole;
  }

  /// Begins another block when this one is full. Gives how much fits in.
  private room(): number {
    if (this.fill === BLOCK) {
      this.full.push(this.block);
      this.block = new Uint8Array(BLOCK);
      this.fill = 0;
    }
    return BLOCK - this.fill;
  }
}
