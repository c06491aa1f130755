/// GlobalIds: 128 bits written as 22 digits in base 64, the form in which IFC files name what they hold.

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_$';

export function newGlobalId(): string {
  const bytes = randomBytes();
  // the bits of a random UUID (version 4, variant 1), so that it can be turned into one
  bytes[6] = (bytes[6] & 0x0f) | 0x40;
  bytes[8] = (bytes[8] & 0x3f) | 0x80;
  let text = digits(bytes[0], 2);
  for (let i = 1; i < 16; i += 3) text += digits((bytes[i] << 16) | (bytes[i + 1] << 8) | bytes[i + 2], 4);
  return text;
}

/// Asking for random bytes costs more than making them, so they are drawn for many ids at once.
const pool = new Uint8Array(16 * 256);
let used = pool.length;

function randomBytes(): Uint8Array {
  if (used === pool.length) {
    crypto.getRandomValues(pool);
    used = 0;
  }
  return pool.subarray(used, (used += 16));
}

function digits(value: number, count: number): string {
  let text = '';
  for (let i = 0; i < count; i++, value >>>= 6) text = DIGITS[value & 63] + text;
  return text;
}

/// The GlobalIds that one change hands out, in order. Run again after an undo, it hands out the same ones,
/// so that a redo makes the same elements.
export class GuidTape {
  private given: string[] = [];
  private at = 0;

  next(): string {
    return (this.given[this.at++] ??= newGlobalId());
  }

  /// Runs one change whose new GlobalIds come from this tape, from its start. Inside another such change the
  /// other's tape goes on.
  play<T>(engine: TapeHolder, change: () => T): T {
    if (engine.wjGuids) return change();
    this.at = 0;
    engine.wjGuids = this;
    try {
      return change();
    } finally {
      delete engine.wjGuids;
    }
  }
}

/// The engine interface carries the tape of the change under way, so that every writer finds it.
export interface TapeHolder {
  wjGuids?: GuidTape;
}

declare module '../ifc/api' {
  interface IfcAPI extends TapeHolder {}
}
