/// Wexlan's own file: a zip with the document's records, how the view stood, and a small picture for file lists.

import { strFromU8, strToU8, unzip, zip, type Unzipped } from 'fflate';
import { Refusal } from '../../base/refusal';
import type { SavedCamera } from '../../shell/view/camera';
import { usedImages } from './images';
import type { Model } from './model';
import { isPoint } from './stored';

export const ENDING = '.wexlan';
/**
 * Goes into each file; `readFile` refuses a file with a higher number as newer.
 */
const FORM = 1;
const LARGEST = 1 << 30; // bytes of one record, so that a small file can't fill the page's memory

export interface FileView {
  cam?: SavedCamera;
  units?: string;
}

/**
 * Turns the records into JSON texts and zips them. Pictures are added just when something in the
 * model uses one, and the small preview when the caller gives it; `readFile` doesn't unpack that
 * preview again.
 */
export async function writeFile(model: Model, view: FileView, picture?: Uint8Array): Promise<Uint8Array> {
  const images = usedImages(model);
  const parts = {
    'wexlan.json': strToU8(JSON.stringify({ form: FORM, ...view })),
    'model.json': strToU8(JSON.stringify(model.toJSON())),
    ...(images.length > 0 && { 'images.json': strToU8(JSON.stringify(images)) }),
    ...(picture && { 'picture.png': picture }),
  };
  return new Promise((resolve, reject) => zip(parts, { level: 6 }, (error, bytes) => (error ? reject(error) : resolve(bytes))));
}

/**
 * `json` and `images` are parsed but otherwise unchecked, while `view` holds checked values.
 */
export interface Read {
  json: unknown;
  view: FileView;
  images: unknown;
}

/// Reads a file. What isn't one is refused, in words.
export async function readFile(bytes: Uint8Array): Promise<Read> {
  // Entries with other names or above the size limit are not unpacked. A required record that is
  // too large therefore counts as absent and the file is refused below; without `images.json` it
  // still opens.
  const parts = await new Promise<Unzipped>((resolve, reject) =>
    unzip(bytes, { filter: ({ name, originalSize }) => (name === 'wexlan.json' || name === 'model.json' || name === 'images.json') && originalSize <= LARGEST }, (error, found) => (error ? reject(new Refusal('wexlan.file.foreign')) : resolve(found))),
  );
  if (!parts['model.json'] || !parts['wexlan.json']) throw new Refusal('wexlan.file.foreign');
  const about = parse(parts['wexlan.json']) as { form?: unknown; cam?: unknown; units?: unknown };
  if (typeof about?.form !== 'number') throw new Refusal('wexlan.file.foreign');
  // Tested before `model.json` is parsed, so that a newer file is reported as newer and not as
  // damaged.
  if (about.form > FORM) throw new Refusal('wexlan.file.newer');
  const cam = about.cam as Partial<SavedCamera> | undefined;
  // A camera or unit that doesn't fit is dropped without refusing the file. The field of view is
  // held between 5 and 120, so 170 becomes 120, and perspective is on unless it is exactly false.
  const view: FileView = {
    ...(cam && isPoint(cam.eye) && isPoint(cam.target) && typeof cam.fov === 'number' && { cam: { eye: cam.eye, target: cam.target, fov: Math.max(5, Math.min(120, cam.fov)), persp: cam.persp !== false, ...(isPoint(cam.up) && { up: cam.up }) } }),
    ...(typeof about.units === 'string' && { units: about.units }),
  };
  return { json: parse(parts['model.json']), view, images: parts['images.json'] && parse(parts['images.json']) };
}

function parse(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(strFromU8(bytes));
  } catch {
    throw new Refusal('m3d.model.damaged');
  }
}
