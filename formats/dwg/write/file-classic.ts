/// Puts an R2000 file together: a header that says where each section lies, and the sections one after the other.

import { CRC_SEED, crc16 } from '../bits/crc';
import { ByteWriter } from '../bits/writer';
import { BlockOut } from './block-out';
import { objectMap, secondHeader } from './sections';

const END_OF_HEADER = [0x95, 0xa0, 0x4e, 0x28, 0x99, 0x82, 0x1a, 0xe5, 0x5e, 0x41, 0xe0, 0x5f, 0x9d, 0x3a, 0x4d, 0x00];
const RECORDS = 6;
const START = 0x19 + RECORDS * 9 + 2 + END_OF_HEADER.length;

export interface ClassicParts {
  version: string;
  header: Uint8Array;
  classes: Uint8Array;
  template: Uint8Array;
  aux: Uint8Array;
  preview: (address: number) => Uint8Array;
  handles: readonly number[];
  objects: readonly Uint8Array[]; // in the order of their handles
  roots: readonly number[]; // handles that the second header lists
}

export function classicFile({ version, header, classes, template, aux, preview, handles, objects, roots }: ClassicParts): Uint8Array {
  const out = new BlockOut().zeros(START);
  const places: [number, number][] = [];
  const section = (number: number, data: Uint8Array) => {
    places[number] = [out.pos, data.length];
    out.raw(data);
  };
  section(5, aux);
  const picture = out.pos;
  out.raw(preview(picture));
  section(0, header);
  section(1, classes);
  const offsets = objects.map((record) => {
    const at = out.pos;
    out.raw(record);
    return at;
  });
  section(2, objectMap(handles, offsets));
  places[3] = places[4] = [0, 0]; // no list of free space
  out.raw(secondHeader(version, out.pos, places, roots));
  section(4, template);

  const head = new ByteWriter(START);
  head.raw(Uint8Array.from(version, (character) => character.charCodeAt(0))).zeros(5).RC(0, 1);
  head.RL(picture).RC(0x1b, 0).RS(30).RL(RECORDS);
  places.forEach(([address, size], number) => head.RC(number).RL(address, size));
  const start = head.bytes();
  head.RS(crc16(CRC_SEED, start, 0, start.length)).raw(END_OF_HEADER);
  return out.bytes(head.bytes());
}
