/// Colours of a drawing: an index into the fixed table `ACI`, a true colour, or both.

export interface Color {
  index?: number; // 0 by block, 1 to 255 in the table, 256 by layer, 257 none
  rgb?: number; // 0xRRGGBB; wins over the index wherever the colour is shown
  name?: string;
  book?: string; // the colour book that the name is from
}

/// The colour table, 256 entries of 0xRRGGBB. Entry 0 stands for "by block".
export const ACI: readonly number[] = Array.from({ length: 256 }, (_, i) => paletteEntry(i));

/// The index from 1 to 255 whose colour is nearest to `rgb`; the lowest of equally near ones.
export function nearestAci(rgb: number): number {
  let [best, least] = [7, Infinity];
  for (let i = 1; i < 256; i++) {
    const [dr, dg, db] = [16, 8, 0].map((shift) => ((rgb >> shift) & 255) - ((ACI[i] >> shift) & 255));
    const distance = dr * dr + dg * dg + db * db;
    if (distance < least) [best, least] = [i, distance];
  }
  return best;
}

function paletteEntry(i: number): number {
  if (i < 10) return [0, 0xff0000, 0xffff00, 0x00ff00, 0x00ffff, 0x0000ff, 0xff00ff, 0xffffff, 0x808080, 0xc0c0c0][i];
  if (i >= 250) return [0x33, 0x50, 0x69, 0x82, 0xbe, 0xff][i - 250] * 0x010101;
  // 24 hues in steps of 15 degrees; five brightnesses, each at full and at half saturation
  const sector = (Math.floor(i / 10) - 1) / 4;
  const value = [1, 0.65, 0.5, 0.3, 0.15][(i % 10) >> 1];
  const saturation = i % 2 ? 0.5 : 1;
  const f = sector - Math.floor(sector);
  const p = value * (1 - saturation);
  const q = value * (1 - saturation * f);
  const t = value * (1 - saturation * (1 - f));
  const channels = [[value, t, p], [q, value, p], [p, value, t], [p, q, value], [t, p, value], [value, p, q]][Math.floor(sector)];
  return channels.reduce((rgb, channel) => rgb * 256 + Math.floor(channel * 255), 0);
}
