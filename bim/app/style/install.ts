/// The working style, for the settings.

import { changeSnaps } from '../../plan/snap/snap-settings';
import { setPreset } from './work-style';

export { createStyleForm } from './work-style-ui';

/**
 * The template that new buildings start from survives this, because a preset changes nothing but
 * the views in the stored record.
 */
export function resetStyle(): void {
  changeSnaps({ kinds: { end: true, mid: true, cross: true, line: true }, steps: true, angle: 45, length: 'auto' });
  setPreset('draw');
}
