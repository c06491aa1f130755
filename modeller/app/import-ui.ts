/// Bringing meshes and drawings of other programs into the open model.

import { busy } from '../../shell/busy/busy';
import { resolveUnit } from '../../shell/dialogs/unit-question';
import type { HostFile } from '../../shell/files/host-file';
import { t } from '../../shell/texts/i18n';
import { addDrawing, DRAWING_ENDINGS, readDrawing } from '../exchange/drawings';
import { addMeshes, MESH_ENDINGS, readMeshes, trianglesOf } from '../exchange/mesh-files';
import type { Item } from '../geometry/selection';
import type { Model } from '../model/model';

export const IMPORTED = [...MESH_ENDINGS, ...DRAWING_ENDINGS];
export const isImported = (name: string): boolean => IMPORTED.some((ending) => name.toLowerCase().endsWith(ending));

const METRES: Readonly<Record<string, number>> = { mm: 0.001, cm: 0.01, m: 1, in: 0.0254, ft: 0.3048 };

export interface Imported {
  item: Item;
  said: string;
}

/// What puts a file into a model, and how that is called when it takes long.
export interface Import {
  put(model: Model): Imported;
  long?: string;
}

const MANY = 30_000; // triangles that take a moment

/// Reads a file, and gives what puts it into a model; nothing when the person closed the question for its unit.
export async function importFile(file: HostFile): Promise<Import | null> {
  const name = file.name.replace(/\.[^.]+$/, '');
  const ask = async (suggest: string) => {
    const answer = await resolveUnit({ file: file.name, format: file.name.split('.').at(-1)!.toUpperCase(), choices: Object.keys(METRES), suggest });
    return answer && METRES[answer.unit];
  };
  const reading = <T>(work: () => Promise<T>) => busy({ title: t('wexlan.import.reading', { file: file.name }) }, work);
  if (DRAWING_ENDINGS.some((ending) => file.name.toLowerCase().endsWith(ending))) {
    const drawing = await reading(async () => readDrawing(file.name, await file.bytes()));
    const { minX, maxX } = drawing.space.bounds;
    const metres = drawing.metres ?? (await ask(maxX - minX > 1000 ? 'mm' : 'm'));
    if (!metres) return null;
    return {
      put(model) {
        const { item, moved, textsLeft } = addDrawing(model, drawing, name, metres);
        return { item, said: [t('wexlan.import.done', { file: file.name }), moved && t('wexlan.import.moved'), textsLeft && t('wexlan.import.texts', { n: textsLeft })].filter(Boolean).join(' ') };
      },
    };
  }
  const scene = await reading(async () => readMeshes(file.name, await file.bytes()));
  scene.metres ??= (await ask(scene.up === 'z' ? 'mm' : 'm')) || null;
  if (!scene.metres) return null;
  return {
    ...(trianglesOf(scene) > MANY && { long: t('wexlan.import.reading', { file: file.name }) }),
    put(model) {
      const { item, notes } = addMeshes(model, scene, name);
      return { item, said: [t('wexlan.import.done', { file: file.name }), ...notes.map(({ key, fill }) => t(key, fill))].join(' ') };
    },
  };
}
