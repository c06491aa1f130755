/// Aerial pictures that belong to the project. Each is a document reference of the IFC project whose location holds the
/// picture itself, so that it travels with the file and other programs can open it, too.

import type { ModelWriter } from '../../write/writer';

/// A picture as it is kept. `url` is a data address.
export interface StoredPicture {
  id: string; // "map-picture-1"
  name: string;
  url: string;
}

export const PICTURE_FILES = ['.png', '.jpg', '.jpeg', '.webp', '.pgw', '.jgw', '.pngw', '.jpgw', '.jpegw', '.wpw', '.wld', '.prj'];

const PICTURE_ID = /^map-picture-\d+$/;
const DATA = /^data:image\/(png|jpeg|webp);base64,[a-z0-9+/]+=*$/i;
const LARGEST = { bytes: 4 * 1024 * 1024, side: 4096 }; // larger ones are kept smaller

const references = (w: ModelWriter): { id: string; ref: number; rel: number }[] =>
  w.index.ofType('IFCRELASSOCIATESDOCUMENT').flatMap((rel) => {
    const ref = w.read.r(rel, 'RelatingDocument');
    if (ref === undefined || !/documentreference/i.test(w.file.type(ref) ?? '')) return [];
    const id = w.read.str(w.read.a(ref, w.v4 ? 'Identification' : 'ItemReference')) ?? '';
    return PICTURE_ID.test(id) ? [{ id, ref, rel }] : [];
  });

export const pictureIds = (w: ModelWriter): Set<string> => new Set(references(w).map(({ id }) => id));

export function readPicture(w: ModelWriter, id: string): Blob | null {
  const found = references(w).find((each) => each.id === id);
  const url = (found && w.read.str(w.read.a(found.ref, 'Location'))) ?? '';
  if (!DATA.test(url)) return null;
  const [head, data] = url.split(',');
  return new Blob([Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))], { type: head.slice(5, head.indexOf(';')) });
}

/// Part of an operation: adds new pictures, and takes away those that no layer shows any more.
export function keepPictures(w: ModelWriter, used: ReadonlySet<string>, fresh: readonly StoredPicture[]): void {
  for (const { id, ref, rel } of references(w)) {
    if (used.has(id)) continue;
    w.remove(rel);
    w.dropTree(ref);
  }
  const [project] = w.index.ofType('IFCPROJECT');
  for (const { id, name, url } of fresh) {
    const ref = w.makeNamed('IFCDOCUMENTREFERENCE', {
      Location: w.T(w.v4 ? 'IFCURIREFERENCE' : 'IFCLABEL', url),
      [w.v4 ? 'Identification' : 'ItemReference']: w.T('IFCIDENTIFIER', id),
      Name: w.L(name),
    });
    w.makeNamed('IFCRELASSOCIATESDOCUMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatedObjects: [w.H(project)], RelatingDocument: w.H(ref) });
  }
}

/// A chosen picture in the size in which it is kept, and the size that it came in. Null when it can't be read.
export async function packPicture(file: Blob): Promise<{ url: string; width: number; height: number } | null> {
  const img = await createImageBitmap(file).catch(() => null);
  if (!img) return null;
  const { width, height } = img;
  const k = Math.min(1, LARGEST.side / Math.max(width, height));
  let kept = file;
  if (k < 1 || file.size > LARGEST.bytes || !/^image\/(png|jpeg|webp)$/.test(file.type)) {
    const canvas = new OffscreenCanvas(Math.round(width * k), Math.round(height * k));
    canvas.getContext('2d')!.drawImage(img, 0, 0, canvas.width, canvas.height);
    // what lies round a turned picture is see-through, which a JPEG can't be
    kept = await canvas.convertToBlob({ type: file.type === 'image/jpeg' ? 'image/jpeg' : 'image/webp', quality: 0.85 });
  }
  img.close();
  const bytes = new Uint8Array(await kept.arrayBuffer());
  let text = '';
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return { url: `data:${kept.type};base64,${btoa(text)}`, width, height };
}
