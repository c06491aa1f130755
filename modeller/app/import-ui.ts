/// Bringing meshes and drawings of other programs into the open model.

import { busy } from '../../shell/busy/busy';
import { resolveUnit } from '../../shell/dialogs/unit-question';
import type { HostFile } from '../../shell/files/host-file';
import { t } from '../../shell/texts/i18n';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import type { TextAs } from '../exchange/drawings';
import { addMeshes, MESH_ENDINGS, readMeshes, trianglesOf } from '../exchange/mesh-files';
import type { Item } from '../geometry/selection';
import type { Model } from '../model/model';

const DRAWING_ENDINGS = ['.dwg', '.dxf'];
export const IMPORTED = [...MESH_ENDINGS, ...DRAWING_ENDINGS];
export const isImported = (name: string): boolean => IMPORTED.some((ending) => name.toLowerCase().endsWith(ending));

const METRES: Readonly<Record<string, number>> = { mm: 0.001, cm: 0.01, m: 1, in: 0.0254, ft: 0.3048 };

const TEXTS: readonly TextAs[] = ['lines', 'faces', 'labels', 'leave'];
let textsLast: TextAs = 'lines'; // who imports a second drawing mostly wants the same

/// Asks how the texts of a drawing shall come. Null when the question was closed.
async function askTexts(): Promise<TextAs | null> {
  const boxes = TEXTS.map((id) => h('input', { type: 'radio', name: 'texts', value: id, checked: id === textsLast, autofocus: id === textsLast }));
  const choices = TEXTS.map((id, i) => h('label', { class: 'item' }, boxes[i], h('span', null, t(`wexlan.texts.${id}`)), h('em', null, t(`wexlan.texts.${id}.about`))));
  const content = h('div', { class: 'choices', role: 'radiogroup', 'aria-label': t('wexlan.texts') }, choices);
  if ((await openDialog({ title: t('wexlan.texts'), size: 'small', content, buttons: [{ id: 'ok', label: t('wexlan.import') }] }).closed) !== 'ok') return null;
  return (textsLast = TEXTS[boxes.findIndex((box) => box.checked)]);
}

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
    const { addDrawing, hasTexts, readDrawing } = await import('../exchange/drawings');
    const drawing = await reading(async () => readDrawing(file.name, await file.bytes()));
    const { minX, maxX } = drawing.space.bounds;
    const metres = drawing.metres ?? (await ask(maxX - minX > 1000 ? 'mm' : 'm'));
    const texts = !metres ? null : hasTexts(drawing) ? await askTexts() : 'leave';
    if (!metres || !texts) return null;
    return {
      put(model) {
        const { item, moved, textsLeft } = addDrawing(model, drawing, name, metres, texts);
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
