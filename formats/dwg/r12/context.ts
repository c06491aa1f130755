/// What reading a drawing of R10 to R12 shares. These files are byte records: tables of entries of one size,
/// and areas of entities that each say their size. References are places in tables, so the handles of tables
/// and blocks are made here.

import type { Decode } from '../bits/codepages';
import type { Handle } from '../model';

export interface Context {
  bytes: Uint8Array;
  view: DataView;
  decode: Decode;
  v9: boolean; // R11 and R12; R10 lacks some fields
  newHandle(): Handle;
  linetypes: string[]; // names in table order
  layers: string[];
  styles: string[];
  applications: string[];
  linetypeHandles: Map<string, Handle>; // by upper-case name
  anomaly(what: string): void; // something that was stepped over
}

/// Names are fields of fixed size that end at their first zero.
export function nameAt({ bytes, decode }: Context, at: number, size = 32): string {
  const field = bytes.subarray(at, at + size);
  const end = field.indexOf(0);
  return decode(end < 0 ? field : field.subarray(0, end));
}

/// Reads the values of one record in order, never past its end: what is missing counts as 0.
export class Cursor {
  constructor(
    private readonly context: Context,
    public at: number,
    readonly end: number,
  ) {}

  get left(): number {
    return Math.max(0, this.end - this.at);
  }

  private take(size: number): number {
    const at = this.at;
    this.at += size;
    return this.at <= this.end ? at : -1;
  }

  RC(): number {
    const at = this.take(1);
    return at < 0 ? 0 : this.context.bytes[at];
  }

  RS(): number {
    const at = this.take(2);
    return at < 0 ? 0 : this.context.view.getInt16(at, true);
  }

  RL(): number {
    const at = this.take(4);
    return at < 0 ? 0 : this.context.view.getInt32(at, true);
  }

  RD(): number {
    const at = this.take(8);
    return at < 0 ? 0 : this.context.view.getFloat64(at, true);
  }

  RD2 = () => ({ x: this.RD(), y: this.RD() });
  RD3 = () => ({ x: this.RD(), y: this.RD(), z: this.RD() });

  bytes(size: number): Uint8Array {
    const at = this.take(size);
    return at < 0 ? new Uint8Array() : this.context.bytes.subarray(at, at + size);
  }

  text(size = this.RS()): string {
    return this.context.decode(this.bytes(Math.max(0, size)));
  }
}
