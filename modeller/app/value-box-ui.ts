/// The box that shows the length, angle or factor of what is being done, and takes another one. It needs no click: the
/// first digit typed goes into it. Beside it stand the few settings that a tool has.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { BRUSHES, type BrushKind } from '../geometry/sculpt';
import { LIGHT_KINDS } from '../model/lights';
import type { Tools } from '../tools/controller';
import { placeable } from '../tools/place';
import { thumbnail, tileOf } from './pictures';

export interface ValueBox {
  element: HTMLElement;
  /**
   * An empty label hides the box but not the tool's settings beside it.
   */
  show(label: string, value: string): void;
  /// Begins a typed value with a character.
  type(character: string): void;
  /**
   * Puts up the settings of the named tool; without `tools` that part stays empty.
   */
  tool(name: string, tools: Tools | undefined): void;
}

const [pictureIcon] = iconNames('photo');
const MOST_PICTURES = 8;
const COLOURS = ['#f4f1ea', '#c9c4b8', '#8d8f90', '#46494c', '#b5533c', '#d98f4e', '#e6c65c', '#7f9a5b', '#3f7d7a', '#5c87b2', '#3d5a8a', '#8a5a83', '#a9714b', '#6d4a33'];

export interface ValueBoxHost {
  /**
   * Returns false for a text it can't take, which keeps the person in the box to correct it.
   */
  value(text: string): boolean;
  left(): void;
  /// Asks for a picture to paint with, from a file.
  picture(): void;
}

export function createValueBox({ value, left, picture }: ValueBoxHost): ValueBox {
  const name = h('span');
  const input = h('input', { class: 'input wexlan-value', type: 'text', autocomplete: 'off', spellcheck: false, 'aria-label': t('wexlan.value') });
  const box = h('label', { class: 'ws-field' }, name, input);
  const own = h('div', { class: 'line' });
  const element = h('div', { class: 'line' }, box, own);
  // The last value given from outside. Whatever is typed is only a draft, and leaving the box puts
  // this back.
  let shown = '';
  const leave = () => {
    input.value = shown;
    left();
  };
  input.onkeydown = (event) => {
    // Keeps the keys typed here from handlers further up the page.
    event.stopPropagation();
    if (event.key === 'Enter') {
      const text = input.value;
      // A refused text stays, selected, and the box isn't left. A blank one never reaches `value`;
      // Enter then just leaves.
      if (text.trim() && !value(text)) return input.select();
      leave();
    } else if (event.key === 'Escape') leave();
    else if (event.key !== 'Tab') return;
    // Enter and Escape end here. Tab does too, but keeps its default, so the focus moves on and
    // the blur handler drops the draft.
    if (event.key !== 'Tab') event.preventDefault();
  };
  input.onblur = () => (input.value = shown);
  return {
    element,
    show(label, text) {
      name.textContent = label;
      box.hidden = !label;
      shown = text;
      // While someone types, the draft isn't overwritten; only `shown` moves on, so leaving brings
      // the newest value.
      if (document.activeElement !== input) input.value = text;
    },
    type(character) {
      input.focus({ preventScroll: true });
      input.value = character;
      // The caret goes behind the first character, so that the next digits follow it: "1" and then
      // "2" make "12".
      input.setSelectionRange(1, 1);
    },
    tool(tool, tools) {
      // The settings are built anew on each call, so they start from what `tools` holds now.
      own.replaceChildren();
      if (!tools) return;
      // The cast only quiets the type checker; the `in` test on the next line decides whether the
      // tool has sides.
      const kind = tool as 'circle' | 'polygon' | 'arc';
      if (kind in tools.sides) {
        const sides = h('input', { class: 'input', type: 'number', min: '3', max: '500', value: String(tools.sides[kind]) });
        sides.onchange = () => {
          // Whole numbers from 3 to 500: 6.6 becomes 7, 2 becomes 3 and 900 becomes 500. An empty
          // field counts as 0 and so gives 24.
          tools.sides[kind] = Math.max(3, Math.min(500, Math.round(Number(sides.value)) || 24));
          tools.tool.relock();
        };
        own.append(h('label', { class: 'ws-field' }, t('wexlan.info.sides'), sides));
      }
      if (tool === 'move' || tool === 'push') {
        const collide = h('input', { type: 'checkbox', checked: tools.collide });
        collide.onchange = () => {
          tools.collide = collide.checked;
          tools.tool.relock();
        };
        own.append(h('label', { class: 'line' }, collide, t('wexlan.collide')));
      }
      if (tool === 'rotate') {
        const about = h('select', { class: 'select' }, (['auto', 'edge', 'two'] as const).map((each) => h('option', { value: each, selected: each === tools.rotAxis }, t(`wexlan.about.${each}`))));
        about.onchange = () => {
          tools.rotAxis = about.value as Tools['rotAxis'];
          tools.set('rotate');
        };
        own.append(h('label', { class: 'ws-field' }, t('wexlan.about'), about));
      }
      if (tool === 'place') {
        // Only what can be placed in the definition being worked in is offered.
        const able = placeable(tools.host.model, tools.ctx().def);
        const which = h('select', { class: 'select' }, able.map(({ id, name }) => h('option', { value: id, selected: id === tools.placing }, name)));
        which.onchange = () => {
          tools.placing = which.value;
          tools.tool.relock();
        };
        const fit = h('input', { type: 'checkbox', checked: tools.fit });
        fit.onchange = () => {
          tools.fit = fit.checked;
          tools.tool.relock();
        };
        if (able.length) own.append(h('label', { class: 'ws-field' }, t('wexlan.component'), which));
        // The choice to fit appears only when at least one of the offered components has `stands`
        // set.
        if (able.some(({ stands }) => stands)) own.append(h('label', { class: 'line', 'data-tip': t('wexlan.tip.fit') }, fit, t('wexlan.fit')));
      }
      if (tool === 'light') {
        const kind = h('select', { class: 'select' }, LIGHT_KINDS.map((each) => h('option', { value: each, selected: each === tools.lamp }, t(`wexlan.light.${each}`))));
        kind.onchange = () => void (tools.lamp = kind.value as (typeof LIGHT_KINDS)[number]);
        own.append(h('label', { class: 'ws-field' }, t('wexlan.light.kind'), kind));
      }
      if (tool === 'sculpt') {
        // This is the object that `tools` holds, not a copy, so the two handlers below change the
        // brush itself.
        const { brush } = tools;
        const kind = h('select', { class: 'select' }, BRUSHES.map((each) => h('option', { value: each, selected: each === brush.kind }, t(`wexlan.brush.${each}`))));
        kind.onchange = () => void (brush.kind = kind.value as BrushKind);
        const strength = h('input', { type: 'range', min: '0.05', max: '1', step: '0.05', value: String(brush.strength) });
        strength.oninput = () => void (brush.strength = strength.valueAsNumber);
        own.append(h('label', { class: 'ws-field' }, t('wexlan.brush'), kind), h('label', { class: 'ws-field' }, t('wexlan.brush.strength'), strength));
      }
      if (tool === 'paint') {
        // A colour and a picture exclude each other, so taking a colour clears the picture. The
        // empty colour stands for plain. `mark` is declared further down, which works because this
        // runs only on a later click or input.
        const take = (colour: string) => {
          [tools.paintColor, tools.picture] = [colour, null];
          mark();
        };
        const swatches = ['', ...COLOURS].map((colour) => h('button', { type: 'button', class: 'wexlan-swatch', style: `--swatch: ${colour || 'transparent'}`, 'data-colour': colour, 'aria-label': colour || t('wexlan.info.plain'), 'data-tip': colour || t('wexlan.info.plain'), onclick: () => take(colour) }));
        // A colour field can't be empty, so with no paint colour it starts from a fixed red. That
        // red isn't taken until the person picks something.
        const free = h('input', { type: 'color', value: tools.paintColor || '#c0392b', 'aria-label': t('wexlan.info.colour') });
        free.oninput = () => take(free.value);
        // Presses the button of the paint in use. With a picture chosen no colour is pressed, and
        // a free colour that isn't among the swatches presses none either.
        const mark = () => {
          for (const each of swatches) each.setAttribute('aria-pressed', String(!tools.picture && each.dataset.colour === tools.paintColor));
          for (const each of pictures) each.setAttribute('aria-pressed', String(each.dataset.picture === tools.picture?.id));
        };
        const { images } = tools.host.model;
        // The last eight entries of the model's images: of eleven, the fourth to the eleventh.
        const pictures = [...images].slice(-MOST_PICTURES).map(([id, image]) => {
          const button = h('button', { type: 'button', class: 'wexlan-swatch', 'data-picture': id, 'aria-label': image.name, 'data-tip': image.name });
          // The button stands there at once with its name, and its picture follows when the
          // thumbnail is ready.
          void thumbnail(image).then((address) => button.style.setProperty('--swatch', `center / cover url("${address}")`));
          button.onclick = async () => {
            // The tile must be there before the tool is set, or painting would start with the
            // paint from before.
            tools.picture = await tileOf(images, id);
            tools.set('paint');
          };
          return button;
        });
        // Must come after `pictures` is set, because `mark` goes through both lists.
        mark();
        const more = h('button', { type: 'button', class: 'button small', onclick: picture }, icon(pictureIcon, 'small'), t('wexlan.paint.picture'));
        own.append(h('div', { class: 'line wexlan-swatches', role: 'group', 'aria-label': t('wexlan.info.colour') }, swatches, free, pictures, more));
      }
    },
  };
}
