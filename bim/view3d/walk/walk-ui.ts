/// Starts a walk through the model: the person picks a floor, sets the eye's height and goes.

import { h } from '../../../shell/look/h';
import type { HalvynContext, Tool } from '../../core/state';
import { getDisplayUnits, lengthHooks } from '../../core/units';
import { readAllDoors } from './walk-doors';

const EYE = 1650; // mm
const HIGHEST = 10_000; // mm

declare module '../../core/state' {
  interface State {
    walking?: boolean;
  }
}

export interface WalkTools {
  walkOn(): void;
}

export function mountWalking(app: Pick<HalvynContext, 'ST' | 't' | 'status' | 'take' | 'models' | 'cur'>): WalkTools {
  const { ST, t } = app;
  const { viewer } = ST;
  const lengths = lengthHooks(getDisplayUnits);
  const plain = (text: string) => text.replace(/[[\]]/g, '');
  const height = h('input', { class: 'input', value: lengths.text(EYE) });
  let typed = false; // by the person; until then it follows the display unit
  height.oninput = () => (typed = true);
  /// The typed height in metres, or a refusal.
  const eyeHeight = (): number | null => {
    const eye = lengths.parse(height.value);
    if (eye > 0 && eye < HIGHEST) return eye / 1000;
    app.status(t('walk.badheight'), true);
    return null;
  };
  height.onchange = () => {
    const eye = viewer.walking ? eyeHeight() : null;
    if (eye === null) return;
    viewer.setEyeHeight(eye);
    viewer.canvas.focus({ preventScroll: true });
  };
  const bar = h('label', { class: 'ws-field' }, h('span', null, t('walk.height')), height);

  const tool = (hint: string): Tool => ({
    id: 'walk',
    label: t('walk.title'),
    icon: 'walk',
    hint,
    options: bar,
    end() {
      ST.walking = false;
      app.status(''); // the keys of the walk
      viewer.stopWalk();
    },
  });

  viewer.walkDoorList = () => readAllDoors(app.models);

  function walkOn(): void {
    if (!viewer || ST.mode !== 'ifc') return;
    // whatever held the pointer ends, measuring and placing among it
    if (!typed) height.value = lengths.text(EYE);
    const walk = tool(t('walk.pick'));
    app.take(walk);
    app.status(plain(t('walk.pick')));
    ST.walking = true;
    viewer.walkPick = (point) => {
      if (!point) return app.status(t('walk.nofloor'), true);
      const eye = eyeHeight();
      if (eye === null) return;
      viewer.walkPick = null;
      viewer.onWalkNote = (kind) => app.status(t(`walk.${kind}`));
      const hint = t(matchMedia('(pointer: coarse)').matches ? 'walk.on.touch' : 'walk.on');
      app.status(plain(hint));
      walk.hint = hint;
      viewer.startWalk(point, { height: eye });
      // only now can the walk be recorded
      ST.workspace?.refresh();
    };
  }

  return { walkOn };
}
