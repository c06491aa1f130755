/// Switches the coordinates on and off, and keeps them in step with the model and the plan. Nothing of them is loaded
/// for people who never ask.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import { keptChoice } from './kept';
import type { Coords } from './coords-ui';

declare module '../../core/state' {
  interface State {
    /**
     * Undefined until load has mounted it, which is why the plan handlers reach it through
     * optional calls.
     */
    coords?: Coords;
  }
}

export function installCoords(app: HalvynContext): Dispose {
  const { ST, stage, commands, ribbon } = app;
  const modelUi = ST.modelUi!;
  // Set once load has wired its listeners. The returned disposer reads it only when called, so it
  // also undoes what was wired later.
  let stop: Dispose | null = null;

  const markPlan = () => {
    const { kit } = modelUi;
    const markers = kit.viewRange.drafting ? [] : (ST.coords?.planMarkers(kit.S.planM) ?? []);
    // With no markers before or after there is nothing to redraw. When the list has just become
    // empty the render still runs, to wipe the old marks.
    if (!markers.length && !kit.pv.markers.length) return;
    kit.pv.markers = markers;
    kit.pv.render();
  };
  const overPlan = (event: PointerEvent) => {
    const { kit } = modelUi;
    const { hovered } = kit.pv;
    const key = typeof hovered === 'number' ? hovered : null;
    ST.coords?.plan(modelUi.planPoint(event.clientX, event.clientY), kit.level, kit.S.planM, key);
  };
  const leavePlan = () => ST.coords?.plan(null, modelUi.kit.level, modelUi.kit.S.planM);

  const load = async (): Promise<Coords> => {
    const { mountCoords } = await import('./coords-ui');
    // Two calls may wait on the import together, say a press of the button during the load that a
    // kept choice began. The later one finds the first one's coords here, so nothing is mounted
    // twice.
    if (ST.coords) return ST.coords;
    const coords = mountCoords({
      viewer: ST.viewer,
      plan: stage.plan,
      view3d: stage.view3d,
      entry: app.cur,
      levels: () => modelUi.kit.S.data?.levels ?? [],
      what: app.nameOf,
      onToggle() {
        markPlan();
        leavePlan();
        ST.workspace?.refresh();
      },
    });
    const follow = () => {
      coords.modelChanged();
      markPlan();
      leavePlan();
    };
    modelUi.extend({ tools: [], refresh: markPlan });
    const { element } = modelUi.kit.pv;
    element.addEventListener('pointermove', overPlan);
    element.addEventListener('pointerleave', leavePlan);
    stop = dispose(
      coords.dispose,
      app.on('edit', follow),
      app.on('active', follow),
      () => element.removeEventListener('pointermove', overPlan),
      () => element.removeEventListener('pointerleave', leavePlan),
    );
    ST.coords = coords;
    // Has to come after ST.coords is set, because markPlan takes the markers from there and would
    // find none.
    follow();
    return coords;
  };

  return dispose(
    commands.add({
      id: 'view.coords',
      label: 'coords.marks.title',
      tip: 'coords.marks.tip',
      icon: 'crosshair',
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      pressed: () => !!ST.coords?.on,
      run: async () => {
        const coords = await load();
        coords.toggle();
      },
    }),
    ribbon.add({ id: 'view.coords', group: 'site' }),
    app.on('active', (entry) => {
      // Null, for no choice yet, counts like off here, so only a stored on starts the load by
      // itself.
      if (entry && !ST.coords && keptChoice()) void load();
    }),
    () => stop?.(),
  );
}
