/// Bytes on their way into a file. Large arrays are kept as they are until the file is put together, so that
/// nothing is copied while it grows.


const PIECE = 1 << 18;
const OWN = 1 << 12; // bytes from which an array is a part of its own
const COPIED = 1 << 20; // bytes between two steps

export class Bytes {
  private readonly parts: Uint8Array[] = [];
  private piece = new Uint8Array(PIECE);
  private view = new DataView(this.piece.buffer);
  private at = 0; // in the piece

  /// `position` is where in the file the next byte stands.
  constructor(public position = 0) {}

  done(): Uint8Array[] {
    this.cut();
    return this.parts;
  }

  /// Numbers of 64 bits stand where processors like to read them.
  align(to = 8): void {
    while (this.position % to) this.u8(0);
  }

  // `room` may begin a new piece, so it is asked first
  u8(value: number): void {
    const at = this.room(1);
    this.piece[at] = value;
  }
  u16(value: number): void {
    const at = this.room(2);
    this.view.setUint16(at, value, true);
  }
  u32(value: number): void {
    const at = this.room(4);
    this.view.setUint32(at, value, true);
  }
  /// A whole number that isn't negative.
  u64(value: number): void {
    this.u32(value);
    this.u32(value / 2 ** 32);
  }
  f32(value: number): void {
    const at = this.room(4);
    this.view.setFloat32(at, value, true);
  }
  f64(value: number): void {
    const at = this.room(8);
    this.view.setFloat64(at, value, true);
  }

  /// Large data is kept, not copied: it must not change afterwards.
  add(data: ArrayBufferView): void {
    const bytes = new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
    if (bytes.length < OWN) {
      const at = this.room(bytes.length);
      this.piece.set(bytes, at);
    } else {
      this.cut();
      this.parts.push(bytes);
      this.position += bytes.length;
    }
  }

  private room(more: number): number {
    if (this.at + more > this.piece.length) {
      this.cut();
      this.piece = new Uint8Array(PIECE);
      this.view = new DataView(this.piece.buffer);
      this.at = 0;
    }
    const { at } = this;
    this.at += more;
    this.position += more;
    return at;
  }

  /// Ends the part that is being written. The rest of its piece goes on with the next one.
  private cut(): void {
    if (this.at) this.parts.push(this.piece.subarray(0, this.at));
    this.piece = this.piece.subarray(this.at);
    this.view = new DataView(this.piece.buffer, this.piece.byteOffset);
    this.at = 0;
  }
}

export const lengthOf = (parts: readonly Uint8Array[]): number => parts.reduce((sum, { length }) => sum + length, 0);

/// The parts as one, copied in steps.
export function* joined(parts: readonly Uint8Array[]): Generator<void, Uint8Array> {
  const whole = new Uint8Array(lengthOf(parts));
  let to = 0;
  let copied = 0;
  for (const part of parts) {
    for (let from = 0; from < part.length; from += COPIED) {
      const some = part.subarray(from, from + COPIED);
      whole.set(some, to);
      to += some.length;
      if ((copied += some.length) < COPIED) continue;
      copied = 0;
      yield;
    }
  }
  return whole;
}
