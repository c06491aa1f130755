/// The bar of a view for two eyes: how deep it looks, and for which glasses.

import { iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { StereoTone } from '../view/stereo-pass';
import type { View3D } from '../view/view3d';
import { iconButton } from './fields-ui';

iconNames('x');

/**
 * The controls write straight into view.stereo and ask the view for a new frame, so what is set
 * here takes no undo step and leaves the model alone. The cross just calls close; the bar itself
 * hides when refresh() finds view.style.stereo off.
 */
export function createStereoBar(view: View3D, close: () => void): { element: HTMLElement; refresh(): void } {
  const { stereo } = view;
  // One slider for one number of view.stereo: key names the field that it reads when made and
  // writes while the thumb moves, as oninput fires during the drag.
  const slider = (label: string, key: 'depth' | 'strength', min: number, max: number) => {
    const input = h('input', { type: 'range', min: String(min), max: String(max), step: '0.05', value: String(stereo[key]) });
    input.oninput = () => {
      stereo[key] = input.valueAsNumber;
      view.invalidate();
    };
    return h('label', { class: 'line' }, h('span', null, label), input);
  };
  const tone = h('select', { class: 'quiet-select', 'aria-label': t('wexlan.stereo.tone') }, (['colour', 'grey'] as const).map((each) => h('option', { value: each }, t(`wexlan.stereo.${each}`))));
  tone.onchange = () => {
    stereo.tone = tone.value as StereoTone;
    view.invalidate();
  };
  const flat = h('span', { class: 'muted', hidden: true }, t('wexlan.stereo.parallel'));
  const element = h(
    'div',
    { class: 'wexlan-stereo', role: 'group', 'aria-label': t('wexlan.view.stereo'), hidden: true },
    slider(t('wexlan.stereo.strength'), 'strength', 0, 3),
    slider(t('wexlan.stereo.depth'), 'depth', 0.3, 2),
    tone,
    flat,
    iconButton('x', t('wexlan.stereo.off'), close),
  );
  return {
    element,
    // The muted note belongs to a camera without perspective, so it hides while cam.persp holds.
    refresh() {
      element.hidden = !view.style.stereo;
      flat.hidden = view.cam.persp;
    },
  };
}
