/// The symbol tables of R10 to R12. Each reader takes one entry: its address, and the size of the table's
/// entries.

import type { Layer, Linetype, TextStyle } from '../model';
import { nameAt, type Context } from './context';

/**
 * Twelve dashes of 8 bytes end an entry at byte 187, or 189 in AC1009, the least size that the
 * caller accepts.
 */
const MOST_DASHES = 12;

/**
 * Must be called in table order, for the place of a name in the context's list is the number by
 * which layers find it. The handles are kept by upper-case name; of two equal names the later one
 * counts.
 */
export function linetype(context: Context, at: number): Linetype {
  const { bytes, view, v9 } = context;
  const name = nameAt(context, at + 1);
  const text = at + 33 + (v9 ? 2 : 0);
  const numbers = text + 48;
  const count = Math.min(bytes[numbers + 1], MOST_DASHES);
  const handle = context.newHandle();
  context.linetypes.push(name);
  context.linetypeHandles.set(name.toUpperCase(), handle);
  return {
    handle,
    name,
    flags: bytes[at] & 16,
    description: nameAt(context, text, 48),
    alignment: bytes[numbers],
    patternLength: view.getFloat64(numbers + 2, true),
    elements: Array.from({ length: count }, (_, i) => ({
      length: view.getFloat64(numbers + 10 + i * 8, true),
      shape: 0,
      offset: { x: 0, y: 0 },
      scale: 1,
      rotation: 0,
      flags: 0,
    })),
  };
}

export function layer(context: Context, at: number): Layer {
  const { bytes, view, v9 } = context;
  const flags = bytes[at];
  const name = nameAt(context, at + 1);
  const values = at + 33 + (v9 ? 2 : 0);
  const color = view.getInt16(values, true);
  // A number beyond the list gives undefined, and the layer then has neither linetype name nor
  // handle.
  const linetypeName = context.linetypes[view.getUint16(values + 2, true)];
  context.layers.push(name);
  return {
    handle: context.newHandle(),
    name,
    flags: flags & (1 | 4 | 16 | 64),
    color: { index: Math.abs(color) || 7 },
    off: color < 0,
    frozen: (flags & 1) !== 0,
    locked: (flags & 4) !== 0,
    frozenInNewViewports: false,
    plot: true,
    lineweight: -3,
    linetypeName,
    linetype: linetypeName === undefined ? undefined : context.linetypeHandles.get(linetypeName.toUpperCase()),
  };
}

/**
 * Adds its name to the context's styles in table order, as the other readers do with theirs. The
 * height used last stands at an odd offset, which a DataView can read. The second font name ends
 * the entry at byte 194, or 196 in AC1009.
 */
export function textStyle(context: Context, at: number): TextStyle {
  const { bytes, view, v9 } = context;
  const flags = bytes[at];
  const name = nameAt(context, at + 1);
  const values = at + 33 + (v9 ? 2 : 0);
  context.styles.push(name);
  return {
    handle: context.newHandle(),
    name,
    flags: flags & (1 | 4 | 16 | 64),
    height: view.getFloat64(values, true),
    widthFactor: view.getFloat64(values + 8, true),
    oblique: view.getFloat64(values + 16, true),
    generation: bytes[values + 24],
    lastHeight: view.getFloat64(values + 25, true),
    font: nameAt(context, values + 33, 64),
    bigFont: nameAt(context, values + 97, 64),
    shapeFile: (flags & 1) !== 0,
  };
}
