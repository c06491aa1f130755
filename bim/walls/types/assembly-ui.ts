/// The editor of wall types: the layers of one type from its outer face inwards, with a preview. It is saved for
/// all walls of the type, or as a new type, which the picked walls may take.

import { openDialog } from '../../../shell/dialogs/dialog';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import { wordsOf } from '../../core/words-of';
import { lengths } from '../../core/lengths';
import type { HalvynContext } from '../../core/state';
import { materialBackground, type ProjectMaterial } from '../../model/project/material';
import { materialOf, readMaterials } from '../../model/project/materials';
import { lengthInput, selectInput } from '../../plan/draw/fields';
import { ModelWriter } from '../../write/writer';
import { assertAssembliesEditable, LAYER_FUNCTIONS } from '../assemblies';
import { typeThickness } from '../location-line';
import type { WallLayer, WallType } from '../wall';
import { readWalls } from '../wall-model';
import { saveWallAssembly } from '../wall-ops';
import { isLod, lodLabel, LODS } from '../type-swap';
import { typeName, wallTypes } from '../wall-types';
import './assembly.css';

/**
 * Edits a working copy of one type's layers, held with the chosen source type and the duplicate
 * flag in variables that the inner functions share. Each change to the layers goes through draw,
 * which builds the rows, the preview bar and the totals anew from them. Name, switches and level
 * stay in their own controls until save reads them. The model is written only there, as one recipe
 * inside app.edit.
 */
const [upIcon, downIcon, removeIcon, addIcon] = iconNames('chevron-up', 'chevron-down', 'trash', 'plus');
const AIR = 'air';
const USUAL_THICKNESS = 100; // mm, of a layer whose material has none

/// Opens on the type of the picked walls, else on the first one.
export async function openWallTypes(app: HalvynContext, picked: readonly string[]): Promise<void> {
  // Kept for the whole life of the dialog: save compares it with the current model before it
  // writes.
  const entry = app.cur();
  if (!entry) return;
  const { api, mid, W } = entry.editor;
  const w = new ModelWriter(W, api, mid!);
  const problem = h('p', { class: 'problem', role: 'alert' });
  try {
    // Checked before anything is built, so a model that can't be edited gives a status message and
    // no dialog.
    assertAssembliesEditable(w);
  } catch (error) {
    return app.status(wordsOf(error), true);
  }
  const types = wallTypes(w);
  const walls = readWalls(w);
  const materials = readMaterials(w, types.flatMap(({ layers }) => layers.map((layer) => ({ ...layer, mat: layer.mat ?? '', function: layer.function ?? '', core: !!layer.core, ventilation: 'unspecified' as const }))));
  const chosen = walls.filter(({ guid }) => picked.includes(guid));

  // With walls of several types picked, the first in the order of readWalls decides, not the first
  // one picked.
  let source: WallType = types.find(({ key }) => key === chosen[0]?.typeKey) ?? types[0];
  let layers: WallLayer[] = [];
  let duplicate = false;
  const instances = () => walls.filter(({ typeKey }) => typeKey === source.key).length;
  // Only a new type is handed walls. Saving for the whole type passes none, as its walls are found
  // by their key.
  const assigned = () => (duplicate ? chosen : []);

  const name = h('input', { class: 'input', autocomplete: 'off', maxLength: 100 });
  const exterior = h('input', { type: 'checkbox', class: 'switch' });
  const varies = h('input', { type: 'checkbox', class: 'switch' });
  // The handler is empty because nothing in the preview depends on the level; save reads the
  // value.
  const level = selectInput([['', t('assembly.lod.none')], ...LODS.map((each) => [String(each), lodLabel(each)] as const)], '', 'as-lod', () => {});
  const rows = h('div', { class: 'layers', role: 'list' });
  const bar = h('div', { class: 'layer-bar' });
  const total = h('p', { class: 'total' });
  const effects = h('p', { class: 'effects' });
  const membranes = h('p', { class: 'muted', hidden: true }, t('assembly.membranes'));

  const materialIn = (layer: WallLayer): ProjectMaterial | undefined => (layer.kind === 'material' ? materialOf({ materialId: layer.materialId, mat: layer.mat ?? '' }, materials) : undefined);
  const nameOf = (layer: WallLayer) => (layer.kind === 'cavity' ? t('assembly.cavity') : (materialIn(layer)?.name ?? layer.mat ?? ''));

  // Copies the layers, so that moving, adding or removing them leaves the entries of types as they
  // were. Edits made to the type shown before are dropped. The source is set first because newName
  // and draw read it.
  const open = (type: WallType) => {
    source = type;
    layers = type.layers.map((layer) => ({ ...layer }));
    name.value = duplicate ? newName() : typeName(type);
    exterior.checked = type.exterior;
    varies.checked = type.mayVary !== false;
    level.value = isLod(type.lod) ? String(type.lod) : '';
    draw();
  };
  // Counts up from 2 to the first free name: with "Brick" and "Brick 2" taken, a copy of "Brick"
  // becomes "Brick 3".
  const newName = () => {
    const taken = new Set(types.map(typeName));
    for (let n = 2; ; n++) if (!taken.has(`${typeName(source)} ${n}`)) return `${typeName(source)} ${n}`;
  };
  const set = (i: number, changes: Partial<WallLayer>) => {
    layers[i] = { ...layers[i], ...changes };
    draw();
  };
  // The target index holds after the removal: moving A down in A, B, C leaves B, C, and inserting
  // at 1 gives B, A, C. The buttons are disabled at both ends, since an index of -1 would count
  // from the end of the array.
  const move = (i: number, by: number) => {
    const [layer] = layers.splice(i, 1);
    layers.splice(i + by, 0, layer);
    draw();
  };

  // Changing between air and a material keeps the thickness. A cavity loses its material and can't
  // be core. On the way back its use becomes "finish", because "cavity" is not offered for a
  // material.
  const made = (i: number, value: string) => {
    if (value === AIR) return set(i, { kind: 'cavity', materialId: undefined, mat: undefined, core: false, function: 'cavity' });
    const material = materials.find(({ id }) => id === value);
    if (material) set(i, { kind: 'material', materialId: material.id, mat: material.legacyName, function: layers[i].kind === 'cavity' ? 'finish' : layers[i].function });
  };
  const rowOf = (layer: WallLayer, i: number) => {
    const button = (name: string, label: string, action: () => void, disabled = false) =>
      h('button', { type: 'button', class: 'icon-button small', 'aria-label': t(label), 'data-tip': t(label), disabled, onclick: action }, icon(name, 'small'));
    const choices = [...materials.map(({ id, name: each }) => [id, each] as const), [AIR, t('assembly.cavity')] as const];
    const material = selectInput(choices, layer.kind === 'cavity' ? AIR : (materialIn(layer)?.id ?? ''), `as-material-${i}`, (value) => made(i, value));
    material.setAttribute('aria-label', t('assembly.material'));
    // A cavity is offered only the use "cavity", and a material every use but that one.
    const functions = LAYER_FUNCTIONS.filter((each) => (each === 'cavity') === (layer.kind === 'cavity')).map((each) => [each, t(`assembly.function.${each}`)] as const);
    // Choosing "structure" also marks the layer as core, and another use clears the mark. The core
    // switch can still be set by itself afterwards.
    const use = selectInput(functions, layer.kind === 'cavity' ? 'cavity' : (layer.function ?? 'finish'), `as-use-${i}`, (value) => set(i, { function: value, core: value === 'structure' }));
    use.setAttribute('aria-label', t('assembly.use'));
    const thickness = lengthInput(layer.t, `as-t-${i}`, (mm) => set(i, { t: mm }), { zero: true, refused: () => (problem.textContent = t('model.err.length')) });
    thickness.querySelector('input')!.ariaLabel = t('assembly.thickness');
    const core = h('input', { type: 'checkbox', class: 'switch', checked: !!layer.core, disabled: layer.kind === 'cavity', 'aria-label': t('assembly.core'), onchange: () => set(i, { core: core.checked }) });
    return h(
      'div',
      { class: 'layer', role: 'listitem' },
      h('i', { class: 'swatch', style: `background: ${materialBackground(materialIn(layer))}` }),
      material, use, thickness, core,
      h('span', { class: 'line' }, button(upIcon, 'assembly.up', () => move(i, -1), !i), button(downIcon, 'assembly.down', () => move(i, 1), i === layers.length - 1), button(removeIcon, 'assembly.remove', () => {
        // The button is disabled for a single layer, so a type keeps at least one.
        layers.splice(i, 1);
        draw();
      }, layers.length === 1)),
    );
  };

  // Replaces all the rows, which gives their handlers the right index after a move or removal. It
  // also clears the problem line, so a message lasts until the next change.
  const draw = () => {
    // the field that has the focus is another element afterwards
    const marker = document.activeElement?.getAttributeNames().find((each) => each.startsWith('data-mp-as-'));
    rows.replaceChildren(
      h('div', { class: 'layer head', 'aria-hidden': 'true' }, h('i'), ...['material', 'use', 'thickness', 'core'].map((each) => h('span', null, t(`assembly.${each}`))), h('span')),
      ...layers.map(rowOf),
    );
    // The marker holds the row's number, so the focus stays at the position, not with a layer that
    // moved.
    if (marker) rows.querySelector<HTMLElement>(`[${marker}]`)?.focus();
    const whole = typeThickness({ layers });
    // Core layers need not touch to be summed: 100 core, 50 plain and 80 core give 180.
    const core = layers.reduce((sum, layer) => sum + (layer.core ? layer.t : 0), 0);
    bar.replaceChildren(
      ...layers.map((layer, i) => {
        const title = `${i + 1}: ${nameOf(layer)} · ${lengths.text(layer.t)}`;
        // Thickness is the share of the bar: layers of 100 and 300 take a quarter and three
        // quarters. A layer of 0 would have no width, so it gets a class of its own instead.
        const look = `flex: ${layer.t} 0 0; background: ${materialBackground(materialIn(layer))}`;
        return h('i', { class: layer.t > 0 ? (layer.core ? 'core' : '') : 'membrane', style: layer.t > 0 ? look : '', 'data-tip': title });
      }),
    );
    total.textContent = `${t('assembly.total')} ${lengths.text(whole)} · ${t('assembly.core')} ${lengths.text(core)}`;
    const n = duplicate ? assigned().length : instances();
    // Walls of the type that were not picked: 10 in the model with 3 of them picked leave 7.
    const rest = Math.max(0, instances() - chosen.filter(({ typeKey }) => typeKey === source.key).length);
    effects.textContent = t(duplicate ? 'assembly.effects.duplicate' : 'assembly.effects.typewide', { n, rest, name: typeName(source) });
    membranes.hidden = layers.every((layer) => layer.t > 0);
    problem.textContent = '';
  };

  const choose = selectInput(types.map((type) => [type.key, typeName(type)]), source.key, 'as-type', (key) => open(types.find((type) => type.key === key) ?? source));
  // Switching the scope fills in the name again, over whatever was typed.
  const scope = selectInput([['type', t('assembly.save.type')], ['new', t('assembly.save.new')]], 'type', 'as-scope', (value) => {
    duplicate = value === 'new';
    name.value = duplicate ? newName() : typeName(source);
    draw();
  });
  const add = h('button', {
    type: 'button',
    class: 'button',
    onclick() {
      const [material] = materials;
      // A default thickness of 0 or none becomes 100. The new layer goes last, on the inner face.
      if (material) layers.push({ kind: 'material', materialId: material.id, mat: material.legacyName, t: material.defaultThickness || USUAL_THICKNESS, function: 'finish' });
      draw();
    },
  }, icon(addIcon, 'small'), t('assembly.add'));
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);

  // Tells the dialog whether it may close; on false it stays open with the reason in the problem
  // line.
  const save = async (): Promise<boolean> => {
    // Another model may have become current meanwhile, and app.edit would not be working on the
    // one these layers were read from.
    if (app.cur() !== entry) {
      problem.textContent = t('assembly.changed');
      return false;
    }
    // Stands as the answer if app.edit returns without having run the callback, so that this does
    // not count as saved.
    let failed = t('busy.wait');
    await app.edit((editor) => {
      try {
        // Spreading the source keeps fields that the dialog does not show. A new type needs a key
        // of its own, or it would replace its source. Only false is stored for mayVary, as open
        // reads a missing value as true.
        const recipe = { ...source, key: duplicate ? `wall-${crypto.randomUUID()}` : source.key, name: name.value, exterior: exterior.checked, layers, custom: true, lod: level.value ? Number(level.value) : undefined, mayVary: varies.checked ? undefined : false };
        editor.modelChange(saveWallAssembly(recipe, assigned().map(({ guid }) => guid)), { label: name.value, verb: t('model.verb.changed') });
        // the next wall is drawn with it
        if (app.ST.wallSettings) app.ST.wallSettings.typeKey = recipe.key;
        failed = '';
      } catch (error) {
        failed = wordsOf(error);
        // Thrown again so that app.edit also learns of the failure.
        throw error;
      }
    });
    problem.textContent = failed;
    return !failed;
  };

  // Fills the controls and draws once before the dialog shows them.
  open(source);
  await openDialog({
    title: t('assembly.title'),
    size: 'wide',
    class: 'assembly',
    content: [
      h('div', { class: 'fields' }, field('assembly.type', choose), field('assembly.save', scope), field('assembly.name', name), field('assembly.exterior', exterior), field('assembly.varies', varies), field('assembly.lod', level)),
      h('div', { class: 'preview' }, h('span', null, t('assembly.outside')), bar, h('span', null, t('assembly.inside'))),
      total, rows, add, membranes, effects, problem,
    ],
    buttons: [{ id: 'cancel', label: t('shell.cancel'), kind: 'plain' }, { id: 'save', label: t('assembly.go') }],
    // Cancel closes at once; the save button waits for the result of save.
    accept: (button) => button !== 'save' || save(),
  }).closed;
}
