/// Puts the plan beside the 3D view, and a tab for each storey above them. Its tools come from other rooms.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { boxOfNumbers } from './canvas/paths';
import { createDrawMode } from './draw/draw-mode';
import type { DrawKit } from './draw/kit';
import { onPlanOverlays, paintOverlays } from './overlays';
import { MEASURE, planMeasure } from './tools/measure-tool-ui';
import './plan.css';

/**
 * The draw mode comes first, because the measuring tool, the overlay layer, the commands and the
 * view list all work through its kit.
 */
export function install(app: HalvynContext): Dispose {
  const mode = createDrawMode(app);
  const { S } = mode.kit;
  app.ST.modelUi = mode;
  mode.extend(planMeasure(() => mode.kit));
  // The storey is asked for anew through the function, so the layer follows a change of level.
  // Null stands for no storey: outside plans, in drafting views and while no level is set.
  mode.kit.pv.layers.push(paintOverlays(() => (S.kind === 'plan' && !mode.kit.pv.scene.draftingView ? (mode.kit.level?.guid ?? null) : null)));
  app.ST.measureInPlan = () => mode.kit.setTool(S.tool === MEASURE ? 'select' : MEASURE);
  return dispose(
    onPlanOverlays(() => mode.kit.pv.render()),
    mode.dispose,
    ...levels(app, mode.kit),
    app.views.add({
      // Keys hold what guidOf returns, and show and current build them the same way, so all three
      // must change together.
      list: () => (app.cur()?.model.storeys ?? []).map(({ id, name }) => ({ key: `plan:${guidOf(app, id)}`, name: S.levels.find((level) => level.id === id)?.title ?? name, kind: 'plan' })),
      show: (key) => {
        const storey = app.cur()?.model.storeys.find(({ id }) => `plan:${guidOf(app, id)}` === key);
        if (storey) mode.kit.showKind(storey.id);
      },
      // An open callout counts as no storey plan, so null is returned although its level is set.
      current: () => (S.on && S.level && S.kind === 'plan' && !S.callout ? `plan:${guidOf(app, S.level)}` : null),
    }),
  );
}

/// Looking at the plan: all of it, what is picked, the next storey up or down.
function levels(app: HalvynContext, kit: DrawKit): Dispose[] {
  const { S, pv } = kit;
  // Gives the reason why a command cannot run; an empty string means that it can.
  const open = () => (app.cur() ? '' : app.t('app.why.nomodel'));
  // Collects flat coordinate lists of the selection for the zoom box. Set lookup is strict, so the
  // keys of walls, symbols, drafting and notes are turned into numbers first.
  const picked = () => {
    const keys = app.ST.viewer.selectedWhole;
    const { cut, below, walls, symbols, drafting, annos } = pv.scene;
    const numbers = [...cut, ...below].flatMap((each) => (keys.has(each.key) ? [each.segs] : []));
    const outlines = [...walls, ...symbols].flatMap((each) => (keys.has(Number(each.key)) && each.poly ? [each.poly.flat()] : []));
    const drawn = drafting.flatMap(({ key, lines }) => (keys.has(Number(key)) ? lines : []));
    const notes = annos.flatMap(({ key, pick }) => (keys.has(Number(key)) ? [pick] : []));
    return [...numbers, ...outlines, ...drawn, ...notes];
  };
  // Steps through the levels in list order and keeps the kind of view. Past either end there is no
  // next level, so nothing happens.
  const go = (way: number) => {
    const all = S.levels;
    const next = all[all.findIndex(({ id }) => id === S.level) + way];
    if (next) kit.showKind(next.id, S.kind);
  };
  return [
    app.commands.add({ id: 'plan.fit', label: 'plan.fit', icon: 'maximize', keys: 'F', run: () => pv.fit(), why: open }),
    app.commands.add({ id: 'plan.zoom', label: 'plan.zoom', icon: 'zoom-in-area', keys: 'Z', run: () => pv.fit(boxOfNumbers(...picked())), why: () => open() || (picked().length ? '' : app.t('app.why.noselection')) }),
    app.commands.add({ id: 'plan.up', label: 'plan.up', icon: 'chevron-up', keys: 'PageUp', run: () => go(1), why: open }),
    app.commands.add({ id: 'plan.down', label: 'plan.down', icon: 'chevron-down', keys: 'PageDown', run: () => go(-1), why: open }),
    app.ribbon.add({ id: 'plan.fit', group: 'views' }),
    app.ribbon.add({ id: 'plan.up', group: 'views' }),
    app.ribbon.add({ id: 'plan.down', group: 'views' }),
  ];
}

/**
 * Needs an open model. An element without a GlobalId falls back to its number, so it still gets a
 * key.
 */
function guidOf(app: HalvynContext, id: number): string {
  const { ifc } = app.cur()!;
  return String(ifc.api.file(ifc.mid).attr(id, 'GlobalId') ?? id);
}
