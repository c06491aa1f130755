/// Colours as DWG files store them: an index, a word with a method in its top byte, or both.

import type { Color } from '../colors';

/// The colour of a stored index and colour word.
export function colourFromRgbWord(index: number, word: number): Color {
  switch (word >>> 24) {
    case 0xc2:
      return { rgb: word & 0xffffff };
    case 0xc3:
      return { index: word & 255 };
    case 0xc0:
      return { index: 256 };
    case 0xc1:
      return { index: 0 };
    case 0xc8:
      return { index: 257 };
    default:
      return { index: index & 0x1ff };
  }
}

/// A colour as it can be written: nothing is by layer, a number is an index.
export function normColor(color: Color | number | null | undefined): Color {
  if (typeof color === 'number') return { index: clampIndex(color) };
  if (!color) return { index: 256 };
  const kept: Color = {};
  if (color.rgb !== undefined) kept.rgb = color.rgb & 0xffffff;
  if (color.rgb === undefined || color.index !== undefined) kept.index = clampIndex(color.index);
  if (color.name) kept.name = color.name;
  if (color.book) kept.book = color.book;
  return kept;
}

/// 0 to 257 stay; a negative index (a layer that is off in DXF) gives its colour, anything else is by layer.
function clampIndex(index = 256): number {
  const whole = Math.abs(Math.trunc(index));
  return whole <= 257 ? whole : 256;
}
