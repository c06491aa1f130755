/// The layers of a build-up as rows to edit, and as a picture of their thicknesses, the top one first.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { materialBackground, type ProjectMaterial } from '../model/project/material';
import { materialOf } from '../model/project/materials';
import { lengthInput, selectInput } from '../plan/draw/fields';
import { getDisplayUnits, lenMark } from '../core/units';
import { LAYER_FUNCTIONS } from '../walls/assemblies';
import type { WallLayer } from '../walls/wall';
import './layers.css';

const [upIcon, downIcon, removeIcon, addIcon] = iconNames('chevron-up', 'chevron-down', 'trash', 'plus');
/**
 * Stands in the material list for a cavity. It shares that list with the ids of the materials, so
 * no material may have it as its id.
 */
const AIR = 'air';
const USUAL_THICKNESS = 100; // mm, of a layer whose material has none

/**
 * The array behind `layers` is replaced with each edit, so read it anew instead of keeping it.
 */
export interface LayersEditor {
  element: HTMLElement;
  readonly layers: readonly WallLayer[];
  open(layers: readonly WallLayer[]): void;
}

/**
 * Holds the layers in a closure. Each edit through the rows ends in `changed`, while `open` does
 * not call it; `refused` is handed to the thickness fields.
 */
export function createLayers(materials: readonly ProjectMaterial[], changed: () => void, refused: () => void): LayersEditor {
  let layers: WallLayer[] = [];
  const picture = h('div', { class: 'layers-picture', 'aria-hidden': 'true' });
  const rows = h('div', { class: 'layers-rows', role: 'list' });

  const materialIn = (layer: WallLayer) => (layer.kind === 'material' ? materialOf({ materialId: layer.materialId, mat: layer.mat ?? '' }, materials) : undefined);
  // The new array is set first, because both `draw` and a `changed` that reads `layers` need to
  // find it there.
  const edit = (next: WallLayer[]) => {
    layers = next;
    draw();
    changed();
  };
  // Copies the list and the layer instead of writing into them, as the layer objects still belong
  // to the type that was opened.
  const change = (i: number, changes: Partial<WallLayer>) => edit(layers.with(i, { ...layers[i], ...changes }));
  // A cavity loses its material and its core mark. Turned back into a material it becomes a
  // finish, since 'cavity' is not among the uses offered for materials; a layer that was a
  // material already keeps its use.
  const made = (i: number, value: string) => {
    if (value === AIR) return change(i, { kind: 'cavity', materialId: undefined, mat: undefined, core: false, function: 'cavity' });
    const { id, legacyName } = materials.find((each) => each.id === value)!;
    return change(i, { kind: 'material', materialId: id, mat: legacyName, function: layers[i].kind === 'cavity' ? 'finish' : layers[i].function });
  };

  const rowOf = (layer: WallLayer, i: number) => {
    const named = <E extends HTMLElement>(label: string, control: E): E => {
      control.setAttribute('aria-label', `${t(label)} ${i + 1}`);
      return control;
    };
    const button = (name: string, label: string, next: () => WallLayer[], disabled: boolean) =>
      named(label, h('button', { type: 'button', class: 'icon-button small', 'data-tip': t(label), disabled, onclick: () => edit(next()) }, icon(name, 'small')));
    // With layers A, B, C, moving B up (i = 1, by = -1) first gives A, A, C and then B, A, C. The
    // neighbour must exist, which is why the buttons at both ends are disabled.
    const swapped = (by: number) => () => layers.with(i, layers[i + by]).with(i + by, layer);
    const air = layer.kind === 'cavity';
    // A cavity is offered 'cavity' alone, a material everything but that.
    const uses = LAYER_FUNCTIONS.filter((each) => (each === 'cavity') === air).map((each) => [each, t(`assembly.function.${each}`)] as const);
    return h(
      'div',
      { class: 'layers-row', role: 'listitem' },
      h('i', { style: `background: ${materialBackground(materialIn(layer))}` }),
      named('assembly.material', selectInput([...materials.map(({ id, name }) => [id, name] as const), [AIR, t('assembly.cavity')]], air ? AIR : (materialIn(layer)?.id ?? ''), `la-material-${i}`, (value) => made(i, value))),
      named('assembly.use', selectInput(uses, air ? 'cavity' : (layer.function ?? 'finish'), `la-use-${i}`, (use) => change(i, { function: use, core: use === 'structure' }))),
      lengthInput(layer.t, `la-t-${i}`, (mm) => change(i, { t: mm }), { zero: true, label: t('assembly.thickness'), refused }),
      h('span', null, button(upIcon, 'eltype.up', swapped(-1), !i), button(downIcon, 'eltype.down', swapped(1), i === layers.length - 1), button(removeIcon, 'assembly.remove', () => layers.toSpliced(i, 1), layers.length === 1)),
    );
  };
  const draw = () => {
    // the field that has the focus is another element afterwards
    const marker = document.activeElement?.getAttributeNames().find((each) => each.startsWith('data-mp-la-'));
    // The handlers of a row hold its index and its layer, so all rows are made anew after each
    // change. The focus then goes to the field with the same marker, if there still is one.
    rows.replaceChildren(...layers.map(rowOf));
    if (marker) rows.querySelector<HTMLElement>(`[${marker}]`)?.focus();
    picture.replaceChildren(
      ...layers.map((layer) => {
        const name = layer.kind === 'cavity' ? t('assembly.cavity') : (materialIn(layer)?.name ?? layer.mat ?? '');
        // Thickness is the share of the free space: layers of 100 and 300 take a quarter and three
        // quarters. The unit does not matter, only the ratio.
        return h('i', { style: `flex: ${layer.t} 0 0; background: ${materialBackground(materialIn(layer))}`, 'data-tip': `${name}, ${lenMark(layer.t, getDisplayUnits())}` });
      }),
    );
  };
  // Takes the first material of the list, so there has to be at least one. A default thickness of
  // 0 counts as none and gives 100.
  const add = () => {
    const [{ id, legacyName, defaultThickness }] = materials;
    edit([...layers, { kind: 'material', materialId: id, mat: legacyName, t: defaultThickness || USUAL_THICKNESS, function: 'finish' }]);
  };
  return {
    element: h('div', { class: 'layers-editor' }, picture, h('div', null, rows, h('button', { type: 'button', class: 'button small', onclick: add }, icon(addIcon, 'small'), t('assembly.add')))),
    // A getter, since `edit` and `open` put another array in the variable; a plain property would
    // keep the first one.
    get layers() {
      return layers;
    },
    // Copies the list and leaves `changed` alone, so whoever opens a type updates its own texts
    // afterwards.
    open(next) {
      layers = [...next];
      draw();
    },
  };
}
