/// Placed library items: placing one, changing its number, quantity or notes, and where it stands best.

import { sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { numberCreated } from '../model/element-numbers';
import { storeyId } from '../write/elements';
import type { Row } from '../write/line-writer';
import type { LibraryItem, XY } from '../write/library-item';
import { bodyBox } from '../write/library-item';
import { snapToWall, type WallFace } from '../write/item-frames';
import { op } from '../write/operation';
import { PSETS, type ItemOptions, type Placement } from '../write/placer';
import type { ModelWriter } from '../write/writer';
import { joinIn } from './blocks';
import type { End } from './joins';

/// An item in the hand, with what its type remembers of where it came from.
export interface HeldItem {
  item: LibraryItem;
  meta: ItemOptions;
  ceiling?: boolean; // it hangs from there
  free?: boolean; // it stands in the room rather than against a wall
  colour?: { name: string; rgb: readonly [number, number, number] };
  faces?: { colours: readonly (readonly [number, number, number])[]; of: readonly number[] }; // each triangle's, where there are several
}

export interface ItemPlace {
  storey: string; // GlobalId
  x: number; // model mm
  y: number;
  z: number; // mm above the storey
  rot: number; // degrees
}

/// Places an item under the next free number.
function place(w: ModelWriter, held: HeldItem, { storey, ...at }: ItemPlace): { id: number; itemNumber: string } {
  const itemNumber = w.nextItemNumber();
  const { id, typeId } = w.place(held.item, { ...at, ...held.meta, storey: storeyId(w, storey), itemNumber });
  nameKind(w, typeId, held);
  colourType(w, typeId, held);
  numberCreated(w, { created: [id] });
  return { id, itemNumber };
}
export const placeItem = (held: HeldItem, at: ItemPlace, joined?: { connector: string; to: End } | null) =>
  op((w) => {
    const { id, itemNumber } = place(w, held, at);
    if (joined) joinIn(w, [{ a: { item: w.guidOf(id)!, connector: joined.connector }, b: joined.to }]);
    return { id, ids: [id], itemNumber };
  });
export const placeItems = (items: readonly { held: HeldItem; at: ItemPlace }[]) =>
  op((w) => {
    const ids = items.map(({ held, at }) => place(w, held, at).id);
    return { id: ids[0], ids };
  });

/// Puts another item in the place of a placed one.
export const swapItem = (guid: string, held: HeldItem, oldName: string) =>
  op((w) => {
    const id = w.productByGuid(guid) ?? refuse('model.err.gone');
    const { typeId, classChanged, purchase } = w.swap(id, held.item, { ...held.meta, oldName });
    nameKind(w, typeId, held);
    colourType(w, typeId, held);
    return { id, ids: [id], classChanged, purchase };
  });

/// A type of a kind that IFC has no word for says its kind itself.
function nameKind(w: ModelWriter, typeId: number, { item }: HeldItem): void {
  if (w.read.enm(w.read.a(typeId, 'PredefinedType')) !== 'USERDEFINED' || w.read.str(w.read.a(typeId, 'ElementType'))) return;
  w.write({ ...w.touch(typeId), ElementType: w.L(item.name) });
}

/// Gives the body of a type its colour, unless it has one.
function colourType(w: ModelWriter, typeId: number, { colour, faces }: HeldItem): void {
  if (!colour) return;
  const shapes = w.read.refs(w.read.a(typeId, 'RepresentationMaps')).flatMap((map) => w.read.r(map, 'MappedRepresentation') ?? []);
  const body = shapes.find((shape) => w.read.str(w.read.a(shape, 'RepresentationIdentifier')) === 'Body');
  const plain = body === undefined ? [] : w.read.refs(w.read.a(body, 'Items')).filter((item) => !w.styledOf(item).length);
  for (const item of plain) {
    w.styleItem(item, w.surfaceStyle(colour.name, colour.rgb));
    if (!w.v4 || !faces || faces.colours.length < 2 || w.file.type(item) !== 'IFCTRIANGULATEDFACESET') continue;
    const colours = w.makeNamed('IFCCOLOURRGBLIST', { ColourList: faces.colours.map((rgb) => [...rgb]) });
    w.makeNamed('IFCINDEXEDCOLOURMAP', { MappedTo: w.H(item), Colours: w.H(colours), ColourIndex: faces.of.map((at) => at + 1) });
  }
}

export type PlacedChange = Partial<Pick<Placement, 'itemNumber' | 'quantity' | 'notes'>>;

/// Changes what a placed item is listed by.
export const changePlaced = (guid: string, { itemNumber, quantity, notes }: PlacedChange) =>
  op((w) => {
    const id = w.productByGuid(guid);
    if (id === null) return {};
    const rows: Row[] = [
      ...(itemNumber === undefined ? [] : [['ItemNumber', 'IFCLABEL', itemNumber] as Row]),
      ...(quantity === undefined ? [] : [['Quantity', 'IFCCOUNTMEASURE', quantity] as Row]),
      ...(notes === undefined ? [] : [['Notes', 'IFCTEXT', notes] as Row]),
    ];
    w.upsertPset(id, PSETS.placement, rows);
    return { id, ids: [id] };
  });

/// How high an item hangs: its top at the ceiling, or on the floor where it is taller than the room.
export const hangingHeight = (item: LibraryItem, ceiling: number): number => {
  const box = bodyBox(item.body);
  return Math.max(0, ceiling - (box ? box.z + box.h : 0));
};

/// The faces of walls in a plan, from their outlines, which run anticlockwise.
export const facesOf = (outlines: Iterable<readonly Point[]>): WallFace[] =>
  [...outlines].flatMap((outline) =>
    outline.flatMap((a, i): WallFace[] => {
      const b = outline[(i + 1) % outline.length];
      const [dx, dy] = sub(b, a);
      const length = Math.hypot(dx, dy);
      return length < SHORT ? [] : [{ a: a as XY, b: b as XY, n: [dy / length, -dx / length] }];
    }),
  );

const SHORT = 300; // mm: the ends of walls
const REACH = 600; // mm from a wall, within which an item goes to it
const BESIDE = 120; // mm of a gap that closes

/// An item's sides as another one meets them.
export function sidesOf({ x, y, rot }: { x: number; y: number; rot: number }, width: number, depth: number): WallFace[] {
  const angle = (rot * Math.PI) / 180;
  const [u, v]: XY[] = [[Math.cos(angle), Math.sin(angle)], [Math.sin(angle), -Math.cos(angle)]];
  return [-1, 1].map((side): WallFace => {
    const a: XY = [x + (u[0] * side * width) / 2, y + (u[1] * side * width) / 2];
    return { a, b: [a[0] + v[0] * depth, a[1] + v[1] * depth], n: [u[0] * side, u[1] * side] };
  });
}

/// Stands an item with its back to the wall near a point, and flush with what it nearly touches beside it. Nothing
/// when no wall is near.
export function againstWall(p: Point, item: LibraryItem, walls: readonly WallFace[], beside: readonly WallFace[] = []): { p: Point; turn: number } | null {
  const snap = snapToWall(p as XY, item, walls);
  if (!snap || snap.distance > REACH) return null;
  const angle = (snap.rot * Math.PI) / 180;
  const along: XY = [Math.cos(angle), Math.sin(angle)];
  const box = bodyBox(item.body);
  let shift = 0;
  let least = BESIDE;
  if (box) {
    const middle: XY = [snap.x + along[1] * (box.d / 2), snap.y - along[0] * (box.d / 2)]; // halfway to its front
    for (const { a, b, n } of [...walls, ...beside]) {
      const facing = along[0] * n[0] + along[1] * n[1];
      if (Math.abs(facing) < 0.999) continue; // it stands square to the item's side
      const [u, length] = [sub(b, a), Math.hypot(b[0] - a[0], b[1] - a[1])];
      const at = ((middle[0] - a[0]) * u[0] + (middle[1] - a[1]) * u[1]) / length;
      if (at < -box.d / 2 || at > length + box.d / 2) continue;
      // how far the item's near side is in front of the face
      const side = facing > 0 ? box.x : -(box.x + box.w);
      const gap = (middle[0] - a[0]) * n[0] + (middle[1] - a[1]) * n[1] + side;
      if (Math.abs(gap) >= least) continue;
      least = Math.abs(gap);
      shift = -gap * Math.sign(facing);
    }
  }
  return { p: [snap.x + along[0] * shift, snap.y + along[1] * shift], turn: snap.rot };
}
