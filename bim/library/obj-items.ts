/// A mesh in an OBJ file as a library item.

import { t } from '../../shell/texts/i18n';
import { baseItem, LIMITS, type LibraryItem } from '../write/library-item';
import { outlineOf } from './from-model';
import type { ItemFiles } from './item-files';

/**
 * Three positions for each point and three indices for each triangle, counted from 0. Unit and
 * axes are still those of the file.
 */
export interface ObjMesh {
  positions: number[];
  indices: number[];
  name: string;
}

/// The faces as triangles. Notes say what was left out.
export function readObj(text: string, notes: string[]): ObjMesh | null {
  const positions: number[] = [];
  const indices: number[] = [];
  let name = '';
  let skipped = 0;
  for (const raw of text.split(/\r\n|\r|\n/)) {
    const [word, ...rest] = raw.trim().split(/\s+/);
    // A missing coordinate becomes NaN, which rejects the mesh at the end; values after the third
    // are ignored.
    if (word === 'v') positions.push(...[0, 1, 2].map((k) => Number(rest[k] ?? NaN)));
    else if ((word === 'o' || word === 'g') && !name) name = rest.join(' ');
    else if (word === 'f') {
      // Only points read so far count, so a face can't use one that comes later. With four points,
      // -1 is corner 3.
      const count = positions.length / 3;
      const corners = rest.map((each) => {
        // Of "5/2/1" only the 5 matters. An empty part would turn into 0 as a number, hence the
        // NaN.
        const k = Number(each.split('/')[0] || NaN);
        return k < 0 ? count + k : k - 1;
      });
      // A face with a bad corner is left out whole. Others are cut into a fan from their first
      // corner, which suits convex faces: 0 1 2 3 gives 0 1 2 and 0 2 3.
      if (corners.length < 3 || corners.some((corner) => !Number.isInteger(corner) || corner < 0 || corner >= count)) skipped++;
      else for (let i = 1; i + 1 < corners.length; i++) indices.push(corners[0], corners[i], corners[i + 1]);
    }
  }
  if (skipped) notes.push(t('library.obj.skipped', { n: skipped }));
  // One unreadable coordinate spoils the whole mesh, even at a point that no face uses.
  if (indices.length && positions.every(Number.isFinite)) return { positions, indices, name };
  notes.push(t('library.obj.none'));
  return null;
}

/// What people place is a few centimetres to a few metres long, which tells the unit that such a file doesn't name.
const UNITS = [['m', 1000], ['cm', 10], ['mm', 1]] as const;
const LONGEST = 12_000; // mm

/**
 * Reads the mesh, measures it, picks a unit by its longest side and turns it to the library's
 * axes. If there is nothing to place, the items are empty and the notes say why.
 */
export function objItem(text: string, fileName: string): { items: LibraryItem[]; notes: string[] } {
  const notes: string[] = [];
  const mesh = readObj(text, notes);
  if (!mesh) return { items: [], notes };
  if (mesh.indices.length / 3 > LIMITS.triangles) return { items: [], notes: [t('library.obj.large', { n: LIMITS.triangles })] };
  // Points that no face uses must not stretch the measures.
  const used = new Set(mesh.indices);
  const range = [0, 1, 2].map((k): [number, number] => {
    let [low, high] = [Infinity, -Infinity];
    for (const corner of used) {
      low = Math.min(low, mesh.positions[corner * 3 + k]);
      high = Math.max(high, mesh.positions[corner * 3 + k]);
    }
    return [low, high];
  });
  const longest = Math.max(...range.map(([low, high]) => high - low));
  // The largest unit that fits wins: 0.9 is metres, 90 is centimetres, 2000 is millimetres. What
  // is too long even then stays in millimetres.
  const [unit, mm] = UNITS.find(([, each]) => longest * each <= LONGEST) ?? UNITS[2];
  notes.push(t('library.obj.unit', { unit }));
  // such files stand upright along y and look along z
  const fine = (value: number) => Math.round(value * mm * 1e4) / 1e4 || 0;
  const positions: number[] = [];
  // Unused points are converted too, since the indices count them.
  for (let i = 0; i < mesh.positions.length; i += 3) {
    const [x, y, z] = mesh.positions.slice(i, i + 3);
    // Centred in x, back at y = 0, lowest point at z = 0. Taking x, -z, y is a plain rotation, so
    // the triangles keep their winding.
    positions.push(fine(x - (range[0][0] + range[0][1]) / 2), fine(range[2][0] - z), fine(y - range[1][0]));
  }
  // The ranges are in the file's order x, y, z, so height comes before depth.
  const [width, height, depth] = range.map(([low, high]) => fine(high - low));
  const item: LibraryItem = {
    ...baseItem(mesh.name || fileName.replace(/\.obj$/i, '')),
    plan: { layers: [{ name: 'EQUIP', color: 7 }], entities: outlineOf(positions, mesh.indices) },
    body: { type: 'mesh', positions, indices: mesh.indices },
    params: { width, depth, height },
  };
  return { items: [item], notes };
}

/**
 * Gives one item for a file, or none with notes that tell the reason.
 */
export const objFiles: ItemFiles = {
  extensions: ['.obj'],
  async read(file) {
    const { items, notes } = objItem(await file.text(), file.name);
    return { notes, items: items.map((item) => ({ item, meta: { library: 'file', sourceFile: file.name }, free: true })) };
  },
};
