/// Panes beside the view that show the model from other cameras: from above, from the sides, or as a scene kept it.

import { iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { type Box3, Camera, type SavedCamera, sub, unit, type Vec3, VIEWS } from '../../shell/view/camera';
import type { Stage } from '../../shell/workspace/stage';
import type { Model } from '../model/model';
import type { Mode, Pane, View3D } from '../view/view3d';
import { iconButton, more } from './fields-ui';

/**
 * The order matters twice: it is the order of the choices in a pane's list, and a new pane takes
 * the first side here that no open pane shows. With top and front open, the next one is right.
 */
const SIDES = ['top', 'front', 'right', 'back', 'left', 'iso'];
export const MODES: readonly Mode[] = ['shaded', 'plain', 'xray', 'wire'];
const MOST = 4;
iconNames('x', 'eye');

export interface PanesHost {
  stage: Stage;
  view: View3D;
  model: Model;
  /// Lets the view itself look from there.
  lookFrom(side: string): void;
  goTo(scene: number): void;
}

export interface Panes {
  readonly isOpen: boolean;
  toggle(): void;
  refresh(): void;
}

interface Beside {
  from: string; // one of the sides, or "scene:" and its name
  mode: Mode;
}

/// A parallel camera that sees a whole box from one side, as large as the pane lets it.
export function sideCamera(box: Box3 | null, from: Vec3, w: number, height: number): SavedCamera {
  // The camera is fitted first, which gives it a target and a direction; then the eye slides along
  // that same line until the box fills the pane. Without a box the fitted camera is returned as it
  // is.
  const cam = new Camera();
  cam.persp = false;
  cam.setSize(w, height);
  cam.fit(box, from);
  if (box) {
    const { x, y } = cam.axes();
    // How long the box looks along one axis of the screen: each edge adds its share in that
    // direction. A box of 10 by 5 seen along the axis (0.6, 0.8, 0) reaches 6 + 4 = 10. This also
    // holds for slanted views such as iso, where a single edge would be too short a measure.
    const reach = (axis: Vec3) => [0, 1, 2].reduce((sum, i) => sum + Math.abs(axis[i]) * (box.max[i] - box.min[i]), 0);
    // Half the height to be seen, with 0.58 in place of 0.5 for a margin. A box that looks 4 wide
    // and 3 high in a pane of aspect 2 gives max(3, 4 / 2) = 3, so half is 1.74 and 3.48 is seen
    // in height. The floor of 0.01 keeps a box without extent from putting the eye on its target.
    const half = Math.max(reach(y), reach(x) / cam.aspect, 0.01) * 0.58;
    const away = unit(sub(cam.eye, cam.target));
    const far = half / cam.tan;
    cam.eye = [cam.target[0] + away[0] * far, cam.target[1] + away[1] * far, cam.target[2] + away[2] * far];
  }
  return cam.saved();
}

/**
 * What is open lives in `shown`. `build` makes the elements and `view.panes` anew from it, so
 * whatever adds, removes or replaces entries must call it afterwards. Another side or style in an
 * open pane changes its entry in place and needs no more than a new drawing.
 */
export function createPanes({ stage, view, model, lookFrom, goTo }: PanesHost): Panes {
  const list = h('div', { class: 'wexlan-panes' });
  const add = more(t('wexlan.panes.add'), () => {
    shown.push({ from: SIDES.find((side) => !shown.some(({ from }) => from === side)) ?? 'iso', mode: 'shaded' });
    build();
  });
  const element = h('section', { class: 'wexlan-beside', 'aria-label': t('wexlan.panes') }, list, add);
  stage.plan.append(element);
  let shown: Beside[] = [];
  // Scene names as of the last build, by which `refresh` tells whether the lists of choices are
  // out of date.
  let names = '';

  // A side, or a scene that is gone, gives -1. Of two scenes with the same name the first is
  // found.
  const sceneOf = (from: string) => (from.startsWith('scene:') ? model.scenes.findIndex(({ name }) => `scene:${name}` === from) : -1);
  // Index -1 finds no scene, so the side's camera takes over; a name that is no side either is
  // seen from the top.
  const cameraOf = (from: string, canvas: HTMLCanvasElement): SavedCamera => model.scenes[sceneOf(from)]?.cam ?? sideCamera(model.box(), VIEWS[from] ?? VIEWS.top, canvas.width, canvas.height);

  // An observer also reports when it begins to observe, so this gives new canvases their first
  // size too. The ratio stops at 2: a canvas 300 wide on a screen of ratio 3 gets 600 pixels, not
  // 900.
  const sizes = new ResizeObserver((entries) => {
    for (const { target } of entries) {
      const canvas = target as HTMLCanvasElement;
      const ratio = Math.min(2, devicePixelRatio || 1);
      [canvas.width, canvas.height] = [Math.round(canvas.clientWidth * ratio), Math.round(canvas.clientHeight * ratio)];
    }
    for (const pane of view.panes) pane.shown = undefined; // a canvas that takes another size is empty
    view.invalidate();
  });

  const build = () => {
    // The canvases observed so far are about to be replaced, so the observer lets go of them
    // first.
    sizes.disconnect();
    const panes: Pane[] = [];
    list.replaceChildren(
      ...shown.map((beside) => {
        const canvas = h('canvas', { class: 'wexlan-pane-view', title: t('wexlan.panes.go') });
        // The camera is a function, so each call reads the entry's present side, the model's
        // present box and the canvas's present size.
        const pane: Pane = { g: canvas.getContext('2d')!, camera: () => cameraOf(beside.from, canvas), mode: beside.mode };
        panes.push(pane);
        const look = () => {
          const scene = sceneOf(beside.from);
          if (scene >= 0) goTo(scene);
          else lookFrom(beside.from);
        };
        canvas.onclick = look;
        const from = h('select', { class: 'quiet-select', 'aria-label': t('wexlan.panes.from') }, [
          ...SIDES.map((side) => h('option', { value: side, selected: side === beside.from }, t(`wexlan.view.${side}`))),
          ...model.scenes.map(({ name }) => h('option', { value: `scene:${name}`, selected: `scene:${name}` === beside.from }, name)),
        ]);
        from.onchange = () => {
          beside.from = from.value;
          view.invalidate();
        };
        const mode = h('select', { class: 'quiet-select', 'aria-label': t('wexlan.panes.style') }, MODES.map((each) => h('option', { value: each, selected: each === beside.mode }, t(`wexlan.style.${each}`))));
        mode.onchange = () => {
          // Both must be set: the pane is what is drawn now, the entry is what the next build
          // starts from.
          beside.mode = pane.mode = mode.value as Mode;
          view.invalidate();
        };
        const close = () => {
          // Compared by identity, so of two panes that show the same side just the one clicked
          // goes.
          shown = shown.filter((each) => each !== beside);
          build();
        };
        return h('div', { class: 'wexlan-pane' }, h('header', null, from, mode, iconButton('eye', t('wexlan.panes.go'), look), iconButton('x', t('wexlan.panes.close'), close)), canvas);
      }),
    );
    add.hidden = shown.length >= MOST;
    for (const canvas of list.querySelectorAll('canvas')) sizes.observe(canvas);
    view.panes = panes;
    stage.show(shown.length ? 'split' : '3d');
    names = model.scenes.map(({ name }) => name).join('\n');
    view.invalidate();
  };

  return {
    get isOpen() {
      return shown.length > 0;
    },
    toggle() {
      // Closing forgets the chosen sides and styles; opening starts again with top and front.
      shown = shown.length ? [] : [{ from: 'top', mode: 'shaded' }, { from: 'front', mode: 'shaded' }];
      build();
    },
    /// Scenes come and go.
    refresh() {
      // Rebuilding replaces the lists and canvases, so it is left out while the names are the
      // same. A renamed scene counts as gone: its pane turns to the top, and does so before the
      // build, which selects the option from the entry.
      if (!shown.length || names === model.scenes.map(({ name }) => name).join('\n')) return;
      for (const beside of shown) if (beside.from.startsWith('scene:') && sceneOf(beside.from) < 0) beside.from = 'top';
      build();
    },
  };
}
