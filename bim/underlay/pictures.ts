/// Pictures that lie under a level's plan, or behind an elevation or section. Each is an annotation of a level that says where it lies;
/// the picture itself is kept inside the file, so a saved model and its recovery copies carry it along.

import { add, distance, sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { addElement, storeyId } from '../write/elements';
import { ownSet } from '../write/own-sets';
import { op } from '../write/operation';
import type { Row } from '../write/line-writer';
import type { ModelWriter } from '../write/writer';
import { DRAWING_MIME } from './drawings';
import { matrix, six } from './placed';

export { matrix };

export const PICTURE_PSET = 'Orvane_Picture';
const DATA_PSET = 'Orvane_PictureData'; // IFC2X3 has no place for long addresses
export const LIMITS = { minOpacity: 0.05, keepBytes: 4_000_000, drawingBytes: 16_000_000, pixels: 5000, perLevel: 20 };
const USUAL_WIDTH = 20_000; // mm, until it is scaled

export interface Picture {
  name: string;
  mime: string;
  w: number; // pixels
  h: number;
  x: number; // of its middle, mm
  y: number;
  mmPerPx: number;
  angle: number; // degrees
  opacity: number;
  locked: boolean;
  scaled: boolean; // from a known length
  hidden: boolean;
  in3d: boolean; // it stands in the 3D view, too
  view: string; // key of the elevation or section that it stands in, whose axes its place counts in; empty in plan
}

export interface StoredPicture extends Picture {
  layersOff: string[]; // keys of a drawing's groups
  id: number;
  guid: string;
  storey: number | null;
}

const finite = (value: unknown, usual = 0) => (typeof value === 'number' && Number.isFinite(value) ? six(value) : usual);

/// A record made fit for use, whatever it is made from.
export function makePicture(given: Partial<Record<keyof Picture, unknown>>): Picture {
  const pixels = (value: unknown) => Math.max(1, Math.round(finite(value, 1)));
  const w = pixels(given.w);
  const perPixel = finite(given.mmPerPx);
  return {
    name: String(given.name || 'picture').slice(0, 120),
    mime: String(given.mime || 'image/png'),
    w,
    h: pixels(given.h),
    x: finite(given.x),
    y: finite(given.y),
    mmPerPx: perPixel > 0 ? perPixel : six(USUAL_WIDTH / w),
    angle: six(((finite(given.angle) % 360) + 360) % 360),
    opacity: Math.min(1, Math.max(LIMITS.minOpacity, finite(given.opacity, 1))),
    locked: given.locked === true,
    scaled: given.scaled === true,
    hidden: given.hidden === true,
    in3d: given.in3d === true,
    view: String(given.view || '').slice(0, 80),
  };
}

export const pictureCorners = (picture: Picture): Point[] => {
  const [a, b, c, d, e, f] = matrix(picture);
  return [[0, 0], [picture.w, 0], [picture.w, picture.h], [0, picture.h]].map(([u, v]): Point => [a * u + c * v + e, b * u + d * v + f]);
};

/// What makes the distance between two points of the plan as long as it is in truth. The first point stays.
export function scaleByPoints(picture: Picture, a: Point, b: Point, mm: number): Pick<Picture, 'mmPerPx' | 'x' | 'y' | 'scaled'> {
  if (picture.locked) refuse('pic.err.locked', { name: picture.name });
  if (distance(a, b) <= 1e-6) refuse('pic.err.samepoint');
  if (!(mm > 0) || !Number.isFinite(mm)) refuse('pic.err.distance');
  const k = mm / distance(a, b);
  const [dx, dy] = sub([picture.x, picture.y], a);
  const [x, y] = add(a, [dx * k, dy * k]);
  return { mmPerPx: six(picture.mmPerPx * k), x: six(x), y: six(y), scaled: true };
}

/// The type and size of a picture by its first bytes; null for what is none that can be shown.
export function sniff(bytes: Uint8Array): { mime: string; w: number; h: number } | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length > 24 && view.getUint32(0) === 0x89504e47) return { mime: 'image/png', w: view.getUint32(16), h: view.getUint32(20) };
  if (bytes.length < 4 || view.getUint16(0) !== 0xffd8) return null;
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; ) {
    const mark = bytes[at + 1];
    // the frame's head, which comes in several kinds
    if (mark >= 0xc0 && mark <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(mark)) return { mime: 'image/jpeg', w: view.getUint16(at + 7), h: view.getUint16(at + 5) };
    at += 2 + view.getUint16(at + 2);
  }
  return null;
}

// In the model

const rowsOf = (picture: Picture): Row[] => [
  ['Name', 'IFCLABEL', picture.name],
  ['Mime', 'IFCLABEL', picture.mime],
  ['Width', 'IFCINTEGER', picture.w],
  ['Height', 'IFCINTEGER', picture.h],
  ['X', 'IFCREAL', picture.x],
  ['Y', 'IFCREAL', picture.y],
  ['MmPerPx', 'IFCREAL', picture.mmPerPx],
  ['Angle', 'IFCREAL', picture.angle],
  ['Opacity', 'IFCREAL', picture.opacity],
  ['Locked', 'IFCBOOLEAN', picture.locked],
  ['Scaled', 'IFCBOOLEAN', picture.scaled],
  ['Hidden', 'IFCBOOLEAN', picture.hidden],
  ['In3D', 'IFCBOOLEAN', picture.in3d],
  ...(picture.view ? [['View', 'IFCLABEL', picture.view] satisfies Row] : []),
];

/// A text that no key could be written as stands for itself.
const keyOf = (written: string): string => {
  try {
    return decodeURIComponent(written);
  } catch {
    return written;
  }
};

export function readPictures(w: ModelWriter): StoredPicture[] {
  const storeys = w.storeyOf();
  return w.index.withText('IFCANNOTATION', 'ObjectType', PICTURE_PSET).flatMap((id) => {
    const set = ownSet(w, id, PICTURE_PSET);
    if (!set) return [];
    const number = (name: string) => set.number(name, NaN);
    const picture = makePicture({
      name: set.text('Name'), mime: set.text('Mime'), w: number('Width'), h: number('Height'), x: number('X'), y: number('Y'),
      mmPerPx: number('MmPerPx'), angle: number('Angle'), opacity: number('Opacity'), locked: set.yes('Locked'), scaled: set.yes('Scaled'), hidden: set.yes('Hidden'), in3d: set.yes('In3D'), view: set.text('View'),
    });
    const layersOff = (set.text('LayersOff') ?? '').split(',').filter(Boolean).map(keyOf);
    return [{ ...picture, layersOff, id, guid: w.guidOf(id) ?? '', storey: storeys.get(id) ?? null }];
  });
}

const find = (w: ModelWriter, guid: string): StoredPicture => readPictures(w).find((each) => each.guid === guid) ?? refuse('pic.err.gone');

/// The reference that names a picture's file.
function docRef(w: ModelWriter, id: number): number | null {
  for (const relation of w.relationsOf(id, 'IFCRELASSOCIATESDOCUMENT', 'RelatedObjects')) {
    const ref = w.read.r(relation, 'RelatingDocument');
    const name = w.read.str(w.read.a(ref, w.v4 ? 'Identification' : 'ItemReference'));
    if (ref !== undefined && name?.startsWith('pic-')) return ref;
  }
  return null;
}

/// The picture itself as base64 text, or nothing when the file lacks it.
export function pictureData(w: ModelWriter, id: number): string | null {
  const ref = docRef(w, id);
  const text = ref === null ? null : w.read.str(w.read.a(ref, 'Location'));
  const [, inside] = text?.match(/^data:[^,]*;base64,([^]*)$/) ?? [];
  return inside ?? (String(w.readPset(id, DATA_PSET)?.Data ?? '') || null);
}

export const addPicture = (given: Partial<Picture>, base64: string, storey: string) =>
  op((w) => {
    const { id, guid } = addPictureIn(w, given, base64, storey);
    return { id, ids: [id], guid };
  });

/// Inside another operation.
export function addPictureIn(w: ModelWriter, given: Partial<Picture>, base64: string, storey: string): { id: number; guid: string } {
  const picture = makePicture(given);
  const level = storeyId(w, storey);
  if (readPictures(w).filter((each) => each.storey === level).length >= LIMITS.perLevel) refuse('pic.err.many', { n: LIMITS.perLevel });
  const { id, guid } = addElement(w, { className: 'IFCANNOTATION', storey: level, name: picture.name, objectType: PICTURE_PSET });
  w.upsertPset(id, PICTURE_PSET, rowsOf(picture));
  const extension = ({ 'image/jpeg': 'jpg', [DRAWING_MIME]: 'json' } as Record<string, string>)[picture.mime] ?? 'png';
  const identifier = w.L(`pic-${guid}`);
  const ref = w.makeNamed('IFCDOCUMENTREFERENCE', {
    Location: w.L(w.v4 ? `data:${picture.mime};base64,${base64}` : `pictures/${guid}.${extension}`),
    Identification: identifier,
    ItemReference: identifier,
    Name: w.L(picture.name),
  });
  if (!w.v4) w.upsertPset(id, DATA_PSET, [['Data', 'IFCTEXT', base64]]);
  w.makeNamed('IFCRELASSOCIATESDOCUMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: [w.H(id)], RelatingDocument: w.H(ref) });
  return { id, guid };
}

const MOVES: readonly (keyof Picture)[] = ['x', 'y', 'angle', 'mmPerPx'];

function changeIn(w: ModelWriter, picture: StoredPicture, patch: Partial<Picture>): void {
  if (picture.locked && MOVES.some((name) => name in patch)) refuse('pic.err.locked', { name: picture.name });
  w.upsertPset(picture.id, PICTURE_PSET, rowsOf(makePicture({ ...picture, ...patch })));
}

export const changePicture = (guid: string, patch: Partial<Picture>) =>
  op((w) => {
    const picture = find(w, guid);
    changeIn(w, picture, patch);
    return { id: picture.id, ids: [picture.id] };
  });

/// Which groups of a drawing are switched off.
export const changeLayers = (guid: string, off: readonly string[]) =>
  op((w) => {
    const picture = find(w, guid);
    if (picture.mime !== DRAWING_MIME) refuse('pic.err.gone');
    w.upsertPset(picture.id, PICTURE_PSET, [['LayersOff', 'IFCTEXT', off.map(encodeURIComponent).join(',')]]);
    return { id: picture.id, ids: [picture.id] };
  });

/// Inside another operation: takes a picture along with what is moved.
export function movePictureIn(w: ModelWriter, guid: string, motion: { pt(p: Point): Point; ang(degrees: number): number; k: number }): number {
  const picture = find(w, guid);
  const [x, y] = motion.pt([picture.x, picture.y]);
  changeIn(w, picture, { x, y, angle: motion.ang(picture.angle), mmPerPx: picture.mmPerPx * motion.k });
  return picture.id;
}

export const removePictures = (guids: readonly string[]) =>
  op((w) => {
    const gone = readPictures(w).filter(({ guid }) => guids.includes(guid));
    const refs = gone.flatMap(({ id }) => docRef(w, id) ?? []);
    w.dropProduct(gone.map(({ id }) => id));
    // a copied picture shows the same file
    for (const ref of new Set(refs)) if (w.file.has(ref) && !w.relationsOf(ref, 'IFCRELASSOCIATESDOCUMENT', 'RelatingDocument').length) w.remove(ref);
    return { id: null, ids: [] };
  });
