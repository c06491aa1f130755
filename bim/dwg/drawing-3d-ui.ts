/// The 3D tab of the drawing window: the view with its bar, the section panel, and the dynamic blocks of the drawing.

import { Quaternion, Vector3 } from 'three';
import { dispose, type Dispose } from '../../base/dispose';
import { dynamicBlocks, type DynamicBlock } from '../../formats/dwg/dynamic-blocks';
import type { Entity } from '../../formats/dwg/entities';
import type { DrawingModel } from '../../formats/dwg/model';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { onSpaceChange } from '../../shell/look/space';
import { t } from '../../shell/texts/i18n';
import type { HalvynContext } from '../core/state';
import { getDisplayUnits, lengthHooks } from '../core/units';
import { applySection, type SectionCut, sectionOff, toggleSection } from '../view3d/section/section-cut';
import { mountSectionPanel } from '../view3d/section/section-ui';
import type { Stage } from '../view3d/stage';
import { mountViewCube } from '../view3d/view-cube-ui';
import { DrawingView3D, VIEWS } from './drawing-view-3d';
import { compileScene } from './scene3d';

/**
 * `pick` finds entities of the drawing opened last, so `open` has to come first.
 */
export interface Drawing3D {
  view: DrawingView3D;
  open(model: DrawingModel, units: string): void;
  pick(entity: Entity | null): void;
  dispose: Dispose;
}

const [section, perspective, maximize] = iconNames('section', 'perspective', 'maximize');

/// Puts the 3D view over the sheet. `picked` is told what the person clicks. Taking it away ends a section that cuts the drawing and gives the model its own
/// back.
export function mountDrawing3D(app: HalvynContext, pane: HTMLElement, picked: (entity: Entity | null) => void): Drawing3D {
  const { ST } = app;
  const canvas = h('canvas', { class: 'drawing-canvas', tabIndex: 0, role: 'img', 'aria-label': t('dwg.3d') });
  const tool = (name: string, action: string, run: () => void, pressed?: boolean) =>
    h('button', { type: 'button', class: 'icon-button', 'data-action': action, 'aria-label': t(`dwg.3d.${action}`), 'data-tip': t(`dwg.3d.${action}`), 'aria-pressed': pressed, onclick: run }, icon(name));
  const cutting = tool(section, 'section', () => toggleSection(ST), false);
  // `view` and `persp` are declared further on or still being assigned here; that works because
  // this runs at a click, after the mount is done.
  const persp = tool(perspective, 'persp', () => {
    view.setPersp(!view.cam.persp);
    persp.setAttribute('aria-pressed', String(view.cam.persp));
  }, true);
  const sides = h('select', { class: 'select', 'aria-label': t('dwg.3d.view') }, h('option', { value: '' }, t('dwg.3d.view')), Object.keys(VIEWS).map((name) => h('option', { value: name }, t(`dwg.3d.${name}`))));
  // Falls back to the empty option, which serves as the title. Otherwise choosing the same view
  // twice in a row would raise no change event, and a person who had turned the view could not
  // return to it.
  sides.onchange = () => {
    view.standard(sides.value);
    sides.value = '';
  };
  const bar = h('div', { class: 'bar-3d', role: 'toolbar', 'aria-label': t('dwg.3d') }, cutting, persp, tool(maximize, 'extents', () => view.extents()), sides);
  const element = h('div', { class: 'pane-3d' }, canvas, bar);
  pane.append(element);
  const view = new DrawingView3D(canvas);

  // the panel is the one of the 3D view of models, which gets its section back at the end
  const { viewer } = ST;
  // Taken before the lines below and the mounting of the panel put other values in the shared
  // state; `dispose` gives these back.
  const held: { cut: SectionCut | null | undefined; changed: typeof ST.cutChanged; grip: typeof viewer.onGrip } = { cut: ST.cut, changed: ST.cutChanged, grip: viewer.onGrip };
  // Set aside directly, without `sectionOff`, because the model's cut is meant to come back and
  // not to end.
  ST.cut = null;
  ST.view3d = view;
  ST.view3dOn = true;
  const panel = mountSectionPanel(app, element, { lengths: lengthHooks(getDisplayUnits), buildingTurn: () => 0, boxMargin: () => 0 });
  // Read after the panel is mounted, so that a handler set by it is kept and called from the new
  // one. The button follows `ST.cut` here and not in its own click, which keeps it right when the
  // cut changes elsewhere.
  const sync = ST.cutChanged;
  ST.cutChanged = () => {
    sync?.();
    cutting.setAttribute('aria-pressed', String(!!ST.cut));
  };

  const sized = new ResizeObserver(() => view.resize());
  sized.observe(canvas);
  const cube = mountViewCube(cubeView(view), element, t);
  // The view knows an entity by its position in this list. `open` therefore replaces the list
  // together with the scene.
  let entities: readonly Entity[] = [];
  view.onClick = (x, y) => {
    // Compared with null, since 0 is the first entity and not a miss.
    const found = view.pick(x, y);
    picked(found === null ? null : entities[found]);
  };
  return {
    view,
    open(model, units) {
      // A cut placed for the previous drawing is ended before the scene changes.
      if (ST.cut) sectionOff(ST);
      const scene = compileScene(model);
      entities = scene.entities;
      view.open(scene, units);
    },
    pick(entity) {
      // Found by identity, so an equal copy or an entity of another model gives -1 and clears the
      // highlight, as null does.
      const at = entity ? entities.indexOf(entity) : -1;
      view.highlight(at < 0 ? null : at);
    },
    dispose: dispose(
      () => ST.cut && sectionOff(ST),
      panel.dispose,
      cube,
      () => sized.disconnect(),
      onSpaceChange(() => view.applyTheme()),
      () => {
        ST.view3dOn = false;
        ST.view3d = null;
        Object.assign(ST, { cut: held.cut, cutChanged: held.changed });
        viewer.onGrip = held.grip;
        // Comes after the held cut and its handler are back, as `applySection` is given nothing
        // but `ST`. By then `view3d` is null, so the shared state no longer leads to the view that
        // is disposed of next.
        if (held.cut) applySection(ST);
        view.dispose();
        element.remove();
      },
    ),
  };
}

/// The view cube's side of the view. It knows scenes with Y up, and uses nothing of a stage but these members.
function cubeView(view: DrawingView3D): Stage {
  // A quarter turn about X that takes (x, y, z) to (x, z, -y), so the drawing's up (0, 0, 1)
  // becomes the cube's up (0, 1, 0).
  const upright = new Quaternion().setFromAxisAngle(new Vector3(1, 0, 0), -Math.PI / 2);
  const afterFrame = new Set<() => void>();
  const camera = { quaternion: new Quaternion() };
  view.onRender = () => {
    // `premultiply` applies the turn after the camera's own rotation. The quaternion is brought up
    // to date before the callbacks run, so they see the frame just drawn.
    camera.quaternion.setFromRotationMatrix(view.camera.matrixWorld).premultiply(upright);
    for (const run of afterFrame) run();
  };
  const members: Pick<Stage, 'view' | 'lookFrom' | 'afterFrame'> = {
    view: (name) => view.standard(name),
    lookFrom([x, y, z]) {
      // The way back from the cube's axes: (x, y, z) becomes (x, -z, y). With z at 0 the tiny
      // -1e-4 steps in, so the cube's top (0, 1, 0) gives (0, -1e-4, 1) and not an exactly
      // vertical view, where the sideways axis would be undetermined.
      view.cam.fit(view.box, [x, -z || -1e-4, y]);
      view.render();
    },
    afterFrame,
  };
  return { ...members, camera, controls: { enabled: true } } as unknown as Stage;
}

/// The dynamic blocks of a drawing with the states that their references show; nothing when it has none.
export function dynamicBlockPanel(model: DrawingModel): HTMLElement | null {
  const blocks = dynamicBlocks(model);
  if (!blocks.length) return null;
  return h('details', { class: 'section', open: true }, h('summary', null, t('dwg.dyn.title')), blocks.map(dynamicBlock), h('p', { class: 'note' }, t('dwg.dyn.note')));
}

function dynamicBlock({ name, count, states, shown, label }: DynamicBlock): HTMLElement {
  // References whose state is empty are left out of the list; if none remains, a dash stands in
  // its place. A block without states gets a single line saying so.
  const told = shown.flatMap(([state, n]) => (state ? [t('dwg.dyn.shown.one', { state, n })] : []));
  const rows = states.length
    ? [t('dwg.dyn.shown', { list: told.join(', ') || '—' }), t('dwg.dyn.states', { label: label || t('dwg.dyn.label'), list: states.join(', ') })]
    : [t('dwg.dyn.nostates')];
  return h('div', { class: 'dynamic-block' }, h('b', null, name), ' ', h('span', { class: 'muted' }, t('dwg.dyn.count', { n: count })), rows.map((row) => h('p', null, row)));
}
