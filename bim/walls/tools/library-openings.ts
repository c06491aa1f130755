/// Doors and windows of the library in the hand of the Door and Window tools. Over a wall they are placed in it, in the
/// open on their own.

import { turned, type Point } from '../../../base/plane';
import { sha256 } from '../../../base/sha256';
import { storeyId } from '../../write/elements';
import type { Matrix } from '../../ifc/geometry/math';
import { apply } from '../../ifc/geometry/math';
import { openingType } from '../openings/opening-types';
import type { OpeningSpec } from '../openings/opening-writer';
import { libraryFrame, type LibraryFrame } from '../../write/item-frames';
import { cleanItem, FORMAT, type LibraryItem } from '../../write/library-item';
import { op, type Operation, type OpResult } from '../../write/operation';
import type { ItemOptions } from '../../write/placer';

/// An item as the library or a file hands it over.
export interface LibraryEntry {
  item: LibraryItem;
  library?: string;
  sha256?: string;
  sourceFile?: string;
  stretch?: readonly string[]; // axes along which it may be resized: "x" its width, "z" its height
  typeKey?: string; // the built-in type that it opens like
  /// Makes it itself, instead of a type of the item.
  place?(spec: OpeningSpec): Operation<OpResult>;
}

export interface HeldItem {
  item: LibraryItem;
  frame: LibraryFrame;
  stretch: readonly string[];
  opts: ItemOptions;
  typeKey?: string;
  place?: LibraryEntry['place'];
}

/// The model's own families of doors and windows, told by those who keep them.
export const wallFamilies: { list: (kind: 'door' | 'window') => (readonly [key: string, name: string])[]; entry: (key: string) => LibraryEntry | null } = { list: () => [], entry: () => null };

const DOUBLE = 1300; // mm, from which a door is taken for one of two leaves

/// What a tool holds of an entry, or null when the item has no body that could stand in a wall.
export function held({ item, library = 'bestwyn', sha256: hash = '', sourceFile = '', stretch = [], typeKey, place }: LibraryEntry): HeldItem | null {
  const frame = libraryFrame(item.body);
  return frame && { item, frame, stretch, opts: { library, sha256: hash, sourceFile, stretch }, typeKey, place };
}

/// The built-in type whose symbol stands for an item.
export function baseTypeOf(kind: 'door' | 'window', { width }: Pick<LibraryFrame, 'width'>): string {
  const key = kind === 'window' ? 'win-fixed' : width > DOUBLE ? 'door-double' : 'door-single';
  return openingType(key)!.key;
}

/// Reads an item file; null when it holds none.
export function entryOf(text: string, name: string): LibraryEntry | null {
  let raw: unknown;
  try {
    raw = JSON.parse(text);
  } catch {
    return null;
  }
  if (typeof raw !== 'object' || raw === null || (raw as { format?: unknown }).format !== FORMAT) return null;
  const { stretch } = raw as { stretch?: unknown };
  return {
    item: cleanItem(raw),
    library: 'file',
    sha256: sha256(new TextEncoder().encode(text)),
    sourceFile: name,
    stretch: Array.isArray(stretch) ? stretch.filter((axis): axis is string => axis === 'x' || axis === 'z') : [],
  };
}

/// From an item's insertion point to the middle of its foot, once it is turned so that its width lies along x.
export function toMiddle({ turn, dx, dy, width }: LibraryFrame): Point {
  const own: Point = turn ? [dy, width / 2 - dx] : [width / 2 - dx, -dy];
  return turned(own, (turn * Math.PI) / 180);
}

/// Places an item on its own, with its middle on a point of the storey's plan. The storey is told by its GlobalId.
export const placeFree = ({ item, frame, opts }: HeldItem, storey: string, matrix: Matrix, middle: Point, z: number) =>
  op((w) => {
    const [dx, dy] = toMiddle(frame);
    const [x, y] = apply(matrix, middle[0] - dx, middle[1] - dy, 0);
    const { id } = w.place(item, { storey: storeyId(w, storey), x, y, z, rot: frame.turn, itemNumber: w.nextItemNumber(), ...opts });
    return { id, ids: [id] };
  });
