/// The plan editor: a surface that shows the storeys of the model, lets tool modules plug in, and writes their changes.
/// It knows no walls; what a building has, its rooms bring. What tools may rely on stands in `kit.ts`.

import { dispose, type Dispose } from '../../../base/dispose';
import { onUnitsChange } from '../../../shell/units/preferences';
import type { HalvynContext } from '../../core/state';
import { getDisplayUnits } from '../../core/units';
import { PlanView } from '../canvas/plan-view';
import { gatherSchedules } from '../schedules/schedules';
import { planCommits } from './commits';
import type { DrawKit, DrawState, ModelUi } from './kit';
import { planPointing } from './pointing';
import { planShowing } from './showing';
import { planSnapping } from './snapping';
import { addMembers, Extensions, type Surface } from './surface';
import { toolInHand } from './tool-in-hand';

/**
 * Builds the plan editor around one state object and one kit, which the parts for snapping,
 * showing, committing, tools and pointing share through the surface. Each part adds its members to
 * the kit, and extensions add theirs later. The layout of the stage decides whether the editor is
 * on: `show` only asks the stage for a layout, and `staged` answers its changes by refreshing the
 * plan or dropping the tool. Changes of the model, the selection and the units reach the parts
 * through listeners that one dispose ends.
 */
export function createDrawMode(app: HalvynContext): ModelUi & { dispose: Dispose } {
  const { ST, stage } = app;
  const view = new PlanView(stage.plan);
  view.element.tabIndex = 0;
  view.element.setAttribute('role', 'application');
  view.element.setAttribute('aria-label', app.t('plan.canvas'));
  // the fields of other rooms join it with their tools
  const S = {
    on: false, layout: 'split', tool: 'select', level: 0, kind: 'plan', callout: '', levels: [], planM: null,
    cut: { cut: [], below: [], above: [] }, units: getDisplayUnits(), busy: false, reloading: false, chain: [], last: null, raw: null,
    hover: null, drag: null, reselect: null,
  } as unknown as DrawState;
  const extensions = new Extensions();
  const redrawOverlay = () => view.renderOver();
  // The kit starts incomplete. Its functions name `showing`, `show` and `setTool`, which come
  // further down, so none of them may be called before the parts are joined.
  const kit = {
    S,
    get ed() {
      return ST.editor;
    },
    pv: view,
    get units() {
      return S.units;
    },
    t: app.t,
    select: (keys) => app.select(keys),
    // The viewer's selection may hold elements of other models. Only keys of the model that the
    // plan shows are passed on.
    selectedKeys: () => [...ST.viewer.selection].filter((key) => app.entryOf(key) === showing.entry()),
    renderProps: () => app.properties.refresh(),
    drawOverlay: () => view.draw(),
    redrawOverlay,
    fitPlan: () => view.fit(),
    showKind(level, kind = 'plan', callout = '') {
      // Compared before the new values are written, or nothing would ever seem turned. Going to
      // another storey alone leaves the view where it is.
      const turned = kind !== S.kind || callout !== S.callout;
      Object.assign(S, { level, kind, callout });
      if (turned) view.fitNext = true;
      const owner = extensions.owner(S.tool);
      // In a drafting view a tool stays only if its extension says it works there. Elsewhere it
      // ends when its extension is bound to the other kind: one bound to 'rcp' gives way to
      // "select" when a 'plan' is shown.
      if (kit.viewRange.drafting ? !owner?.draftingViews : owner?.kind && owner.kind !== kind) kit.setTool('select');
      if (S.on) showing.turned();
      else show(true);
      ST.workspace?.refresh();
    },
    schedules: () => gatherSchedules(extensions.list),
    ask: (question, ...args) => extensions.ask(question, ...args),
  } as DrawKit;

  const surface: Surface = { app, view, S, kit, extensions };
  // Switching on brings back the last layout that had a plan in it, split or plan alone.
  const show = (on: boolean) => stage.show(on ? S.layout : '3d');
  const snapping = planSnapping(surface);
  const showing = planShowing(surface, snapping);
  const commits = planCommits(surface, () => showing.settled());
  const hand = toolInHand(surface, () => S.on || show(true), () => {
    commits.goOn();
    snapping.members.tracker.clear();
  });
  for (const { members } of [snapping, showing, commits, hand]) addMembers(kit, members);
  // Made last, so that the kit it gets through the surface already has the members of the other
  // four parts.
  const pointing = planPointing(surface, snapping);
  addMembers(kit, pointing.members);

  const staged = () => {
    const on = stage.layout !== '3d';
    if (stage.layout !== '3d') S.layout = stage.layout;
    // Going between split and plan alone ends here: the new layout is remembered, but the plan
    // isn't read again and the tool stays in hand.
    if (on === S.on) return;
    S.on = on;
    if (on) void showing.refresh();
    else hand.drop();
  };
  const stop = dispose(
    pointing.dispose,
    snapping.dispose,
    stage.onChange(staged),
    app.on('active', () => void showing.refresh()),
    app.on('edit', ({ touched, change }) => showing.refresh(touched, change)),
    app.on('selection', () => view.setSelection(ST.viewer.selectedWhole)),
    onUnitsChange(() => {
      snapping.status().refresh();
      showing.units();
    }),
  );
  // Takes over the layout that the stage already has. It has to follow the making of the parts,
  // since it may refresh the plan or drop the tool.
  staged();
  const ensure3d = () => stage.layout === 'plan' && stage.show('split');

  // what the building's rooms add to it stands with them
  return {
    kit,
    extensions: extensions.list,
    // An extension may come when a model is already in front. It is then told at once, after its
    // members have joined the kit.
    extend(extension) {
      extensions.list.push(extension);
      if (extension.members) addMembers(kit, extension.members);
      if (extension.aid) snapping.switches();
      if (showing.entry()) extension.turned?.(showing.entry());
      return kit;
    },
    show,
    get level() {
      return S.level;
    },
    // While the 3D view stands alone there is no plan to point at, so callers must reckon with
    // null.
    planPoint: (x, y) => (S.on ? view.toPlan(x, y) : null),
    planRect: () => view.element.getBoundingClientRect(),
    setDropGhost: pointing.setDropGhost,
    redrawOverlay,
    ensure3d,
    need3d: ensure3d,
    dispose: stop,
  } as Partial<ModelUi> as ModelUi & { dispose: Dispose };
}
