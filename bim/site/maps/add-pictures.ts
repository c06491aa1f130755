/// Aerial pictures of the person's own: each comes with a world file that places it, and perhaps with a projection
/// file that says in which system. Without one it is in the building's own.

import { t } from '../../../shell/texts/i18n';
import type { HostFile } from '../../../shell/files/host-file';
import { wordsOf } from '../../core/words-of';
import { crsFromPrj } from '../systems/crs-prj';
import type { SystemRecord } from '../systems/system';
import { packPicture, type StoredPicture } from './map-pictures';
import { record, systemFields } from './map-records';
import type { BimMaps } from './maps-bim';
import { parseWorldFile, worldFileFor } from './placing';

const TYPES: Record<string, string> = { png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', webp: 'image/webp' };

const endingOf = (name: string) => name.slice(name.lastIndexOf('.') + 1).toLowerCase();
const stemOf = (name: string) => name.slice(0, name.lastIndexOf('.')).toLowerCase();

/// Adds the pictures among the chosen files, each as one undo step. Gives what there is to say.
export async function addPictures(files: readonly HostFile[], maps: BimMaps): Promise<string[]> {
  const said: string[] = [];
  const byName = new Map(files.map((file) => [file.name.toLowerCase(), file]));
  for (const file of files) {
    const type = TYPES[endingOf(file.name)];
    if (!type) continue;
    const { name } = file;
    try {
      const world = worldFileFor(name).map((each) => byName.get(each)).find((each) => each);
      if (!world) {
        said.push(t('mapl.pic.noworld', { name }));
        continue;
      }
      const place = parseWorldFile(await world.text());
      const projection = byName.get(`${stemOf(name)}.prj`);
      const system: SystemRecord | null = projection ? crsFromPrj(await projection.text()).crs : maps.place?.kind === 'map' ? (maps.frame?.crs ?? null) : null;
      if (!system) {
        said.push(t('mapl.pic.nocrs', { name }));
        continue;
      }
      const packed = await packPicture(new Blob([(await file.bytes()) as BlobPart], { type }));
      if (!packed) {
        said.push(t('mapl.pic.bad', { name }));
        continue;
      }
      const { url, width, height } = packed;
      const picture: StoredPicture = { id: freePicture(maps), name, url };
      const [a0, a1, a2, a3, a4, a5] = place;
      const layer = record({ kind: 'image', name, image: picture.id, width, height, a0, a1, a2, a3, a4, a5, ...systemFields(system) }, maps.layers);
      const problem = await maps.change([...maps.layers, layer], { label: name, verb: 'mapl.verb.added' }, [picture]);
      const away = problem ? 0 : maps.distanceTo(layer) / 1000;
      said.push(problem || (away > 1 ? t('mapl.pic.far', { name, km: Math.round(away) }) : t('mapl.added', { name })));
    } catch (error) {
      said.push(`${name}: ${wordsOf(error)}`);
    }
  }
  return said;
}

function freePicture({ layers }: BimMaps): string {
  const used = new Set(layers.map(({ image }) => image));
  let number = 1;
  while (used.has(`map-picture-${number}`)) number++;
  return `map-picture-${number}`;
}
