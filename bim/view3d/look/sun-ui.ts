/// Sets the hour by which the 3D view is lit, and says where the sun stands then.

import { h } from '../../../shell/look/h';
import type { HalvynContext, Tool } from '../../core/state';
import { DEFAULT_TIME, placeOf } from './looks3d';
import { readSite } from './site-place';

export interface SunTools {
  open(): void;
  /// Takes the place on earth from the active model.
  follow(): void;
}

/**
 * The slider, the reset button and open() all go through show(), so the readouts are written in
 * one place.
 */
export function mountSun(app: Pick<HalvynContext, 'ST' | 't' | 'take' | 'cur'>): SunTools {
  const { ST, t } = app;
  const { viewer } = ST;
  const slider = h('input', { type: 'range', min: '0', max: '24', step: '0.25', style: 'width:24rem', 'aria-label': t('sun.hour'), oninput: () => show(slider.valueAsNumber) });
  const hour = h('output', { style: 'width:5rem;font-variant-numeric:tabular-nums' });
  const place = h('output', { style: 'color:var(--ink-2)' });
  const back = h('button', { type: 'button', class: 'button quiet small', onclick: () => show(DEFAULT_TIME) }, t('sun.default'));
  const tool: Tool = {
    id: 'view.sun',
    label: t('view.sun'),
    icon: 'sun',
    hint: t('sun.hint'),
    options: h('div', { class: 'measure-bar' }, slider, hour, place, back),
    end() {},
  };

  function show(time: number): void {
    viewer.setTime(time);
    const { elevation, azimuth, placed, lat } = viewer.sunInfo();
    // Read back from the viewer, so that slider and text show the hour it holds, not the one asked
    // for.
    slider.valueAsNumber = viewer.time;
    // Quarter hours keep the minutes below 60: 7.25 gives 7 and 0.25 * 60, so 7:15.
    hour.textContent = `${Math.floor(viewer.time)}:${String(Math.round((viewer.time % 1) * 60)).padStart(2, '0')}`;
    const where = placed ? t('view.sun.placed', { lat: Math.abs(lat).toFixed(1), ns: lat < 0 ? 'S' : 'N' }) : t('view.sun.default');
    place.textContent = `${t('view.sun.out', { el: elevation.toFixed(1), az: Math.round(azimuth) })} · ${where}`;
    back.hidden = viewer.time === DEFAULT_TIME;
  }

  return {
    open() {
      show(viewer.time);
      app.take(tool);
    },
    follow() {
      const entry = app.cur();
      const at = entry && placeOf(readSite(entry.ifc));
      // placeOf() builds a new object for each call, so the places are compared as text. An
      // unchanged place leaves the light alone.
      if (JSON.stringify(at) === JSON.stringify(viewer.place)) return;
      viewer.place = at;
      // The hour stays as it is, but the light depends on the place too, so it is set again after
      // the place.
      viewer.setTime(viewer.time);
    },
  };
}
