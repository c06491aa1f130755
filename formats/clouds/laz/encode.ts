/// Compresses point records as LAZ does.
///
///   const writer = new LazChunkWriter(format, recordLength);
///   writer.write(record, 0);                     // for every point
///   const parts = writer.finish(pointsStart);    // stand in the file from byte `pointsStart`

import { lazItems, makeCoders, type ItemCoder, type LazItem } from './items';
import { CHUNK_SIZE, writeChunkTable } from './layout';
import { ArithmeticEncoder } from './range-coder';

/**
 * Gathers a compressed point section in memory, as parts to be written one after the other. The
 * first point of a chunk is kept raw and seeds new coders; the points after it go through these
 * into one encoder. A full chunk is closed only when another point arrives, so finish must follow
 * the last write to close the open one and add the chunk table.
 */
export class LazChunkWriter {
  private readonly items: LazItem[];
  private readonly parts: Uint8Array[] = [new Uint8Array(8)];
  private readonly sizes: number[] = [];
  private encoder = new ArithmeticEncoder();
  private coders: ItemCoder[] = [];
  private held = 0; // points of the open chunk

  constructor(
    format: number,
    private readonly recordLength: number,
    private readonly chunkSize = CHUNK_SIZE,
  ) {
    this.items = lazItems(format, recordLength);
  }

  write(record: Uint8Array, at: number): void {
    if (this.held === this.chunkSize) this.endChunk();
    if (this.held++) {
      for (const coder of this.coders) coder.write(this.encoder, record, at);
      return;
    }
    // A copy, so that the caller may reuse its array.
    this.parts.push(new Uint8Array(record.subarray(at, at + this.recordLength)));
    this.encoder = new ArithmeticEncoder();
    this.coders = makeCoders(this.items, record, at);
  }

  finish(start: number): Uint8Array[] {
    this.endChunk();
    // With a start of 1000 and chunks of 300 and 200 bytes the table stands at 1508.
    const table = start + 8 + this.sizes.reduce((sum, size) => sum + size, 0);
    new DataView(this.parts[0].buffer).setBigInt64(0, BigInt(table), true);
    return [...this.parts, writeChunkTable(this.sizes)];
  }

  private endChunk(): void {
    if (!this.held) return;
    const coded = this.encoder.finish();
    this.parts.push(coded);
    this.sizes.push(this.recordLength + coded.length);
    this.held = 0;
  }
}
