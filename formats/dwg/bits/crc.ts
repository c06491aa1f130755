/// The checksum of object records, object map pages and the header and classes sections: CRC-16 with the
/// reflected polynomial 0xA001. The format always starts it from `CRC_SEED`.

export const CRC_SEED = 0xc0c1;

const TABLE = Uint16Array.from({ length: 256 }, (_, byte) => {
  let crc = byte;
  for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? (crc >> 1) ^ 0xa001 : crc >> 1;
  return crc;
});

/// The checksum of the bytes from `first` up to `end`.
export function crc16(seed: number, bytes: Uint8Array, first = 0, end = bytes.length): number {
  let crc = seed;
  for (let i = first; i < end; i++) crc = (crc >> 8) ^ TABLE[(crc ^ bytes[i]) & 255];
  return crc;
}
