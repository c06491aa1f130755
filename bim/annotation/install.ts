/// Drafting views, and what is drawn on them and on plans: lines, hatches, notes, dimensions. The tools are loaded when
/// somebody first draws, or opens a model in which something is drawn.

import { dispose, type Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext, ModelEntry } from '../core/state';
import { wordsOf } from '../core/words-of';
import { inUse } from '../write/own-sets';
import { nextTurn } from '../ifc/api';
import { PLAN_CUT } from '../plan/scene/view-range';
import { prepareLineIndex } from '../write/line-index';
import { DRAFTING_COMMANDS, ICONS, MODEL_TOOLS } from './drafting-tools';
import { annoState } from '../plan/scene/pick-scene';
import { toolRuns } from '../plan/tools/tool-command-ui';
import type { AnnotationRoom } from './room-ui';
import { draftingKey, isDraftingId, type DraftingView } from '../views/records/draft-records';
import './annotation.css';
import './views/drafting-seam';

const [outsideIcon] = iconNames('border-outer');

/// Text keys of the tools that aren't named by their own.
const LABELS: Partial<Record<string, string>> = { guide: 'guides.tool', text: 'annos.text', dim: 'annos.dim', spot: 'annos.spot', chain: 'annos.chain', dimAngle: 'annos.angle', mark: 'annos.mark', tagAll: 'annos.tagall', symbol: 'plansym.tool' };

const SETS = ['Orvane_Drafting', 'Orvane_PlanAnnotation', 'Orvane_Guides', 'Orvane_PlanSymbol'];

export function install(app: HalvynContext): Dispose {
  const { ST, commands, ribbon, t } = app;
  const kit = () => ST.modelUi!.kit;
  const views = () => ST.views?.now.dviews ?? [];
  let asked = ''; // key of the view whose scene is being built: its range is asked for first
  let back: typeof app.stage.layout | null = null; // the panes before a drafting view was shown
  let room: AnnotationRoom | null = null;
  let loading: Promise<AnnotationRoom | null> | null = null;

  const load = () =>
    (loading ??= import('./room-ui').then(
      ({ annotationRoom }) => {
        room = annotationRoom(app, kit, () => asked, open);
        kit().buildScene();
        ST.workspace?.refresh();
        return room;
      },
      (error: unknown) => {
        loading = null;
        app.status(wordsOf(error), true);
        return null;
      },
    ));

  /// The level that a view hangs on; the lowest where that is gone.
  const levelOf = ({ level }: DraftingView) => {
    const levels = ST.views?.now.levels ?? [];
    return levels.find(({ guid }) => guid === level) ?? levels.at(0);
  };
  const open = (id: string): boolean => {
    const view = views().find((each) => each.id === id);
    const level = view && levelOf(view);
    if (!level) {
      app.status(t('model.err.dv.gone'), true);
      return false;
    }
    ST.drawing?.close();
    kit().setTool('select');
    app.select([]); // nobody deletes what can't be seen
    const before = isDraftingId(kit().S.callout) ? null : app.stage.layout;
    kit().showKind(level.id, 'plan', id);
    // nothing of the model belongs beside it; its panes come back afterwards
    if (before) back = before;
    app.stage.show('plan');
    ST.workspace?.refresh(); // the tab of the 3D view is not one of those shown any more
    void load().then(() =>
      requestAnimationFrame(() => {
        const { pv } = kit();
        pv.resize();
        pv.fit();
        pv.userMoved = true; // the first lines of a detail would otherwise fill the canvas
      }),
    );
    return true;
  };
  ST.drafting = {
    open,
    change(id, change) {
      const view = views().find((each) => each.id === id);
      if (!view) return t('model.err.dv.gone');
      const next = { ...view, ...change };
      const entry = app.cur();
      // what is refused then is said on the status line; another model may have a view of this id
      void import('./views/drafting-views').then(({ saveDraftingView }) => app.cur() === entry && kit().commit(saveDraftingView(next), { label: next.name, verb: t('model.verb.changed') }));
      return null;
    },
    sheetInput: () =>
      views().flatMap((view) => {
        const level = levelOf(view);
        return level ? [{ ref: view.id, title: view.name, look: draftingKey(view.id), scene: () => load().then(() => kit().sceneFor(level.id, 'plan', view.id)) }] : [];
      }),
    takeSymbol: (set, key) => void load().then(() => kit().ask('takeSymbol', set, key)),
    edit: (id) => void load().then((loaded) => loaded?.dialogs.edit(id)),
    duplicate: (id) => void load().then((loaded) => loaded?.dialogs.duplicate(id)),
    askDelete: (id) => void load().then((loaded) => loaded?.dialogs.askDelete(id)),
  };

  ST.modelUi!.extend({
    tools: [],
    draftingViews: true,
    refresh() {
      const drafting = isDraftingId(kit().S.callout);
      app.stage.plan.classList.toggle('shows-drafting', drafting);
      if (!back || drafting) return;
      const layout = back;
      back = null;
      if (app.stage.layout === 'plan') app.stage.show(layout);
    },
    viewRange(level, kind, callout) {
      asked = ST.views?.annotationKey(ST.views.keyOf(level, kind, callout)) ?? '';
      const view = isDraftingId(callout) && views().find(({ id }) => id === callout);
      if (!view) return null;
      const key = asked;
      return { drafting: true, cut: PLAN_CUT, top: null, bottom: 0, depth: 0, hiddenClasses: new Set(), hiddenGuids: new Set(), scale: view.scale, drawn: (scene) => ST.viewLooks?.scene(scene, key) ?? scene };
    },
  });

  let marks = false;
  ST.drawing?.join({
    shown() {
      const { drawing } = ST;
      if (marks || !drawing?.frame?.line?.title) return;
      marks = true;
      void import('./marks/marks-in-view-ui').then(({ interiorMarks }) => {
        drawing.join(interiorMarks(app, kit, drawing));
        drawing.redraw();
      });
    },
  });

  const noModel = () => (app.cur() ? '' : t('app.why.nomodel'));
  /// For what works on drawn things: some of them must be selected.
  const drawnOnly = () => {
    if (!app.cur()) return noModel();
    const keys = new Set<number | string>(kit().selectedKeys());
    const { drafting, annos } = kit().pv.scene;
    return [...drafting, ...annos].some(({ key }) => keys.has(key)) ? '' : t('app.why.noselection');
  };
  const tools = DRAFTING_COMMANDS.flatMap(({ tool, id, keys, ...place }) => [
    commands.add({
      id,
      keys,
      label: LABELS[tool] ?? `model.tool.${tool}`,
      ...(tool === 'chain' && { tip: 'annos.chain.tip' }),
      icon: ICONS[tool],
      run: () => kit().bring(async () => (await load()) && kit().setTool(toolRuns(app, kit, tool) ? 'select' : tool)),
      pressed: () => toolRuns(app, kit, tool),
      why: () => noModel() || (MODEL_TOOLS.includes(tool) ? kit().whyTool(tool) : ''),
    }),
    ribbon.add({ id, ...place }),
  ]);

  /// A model with something drawn in it shows it soon after it opened.
  const look = () => {
    const w = app.cur() && !loading ? ST.views?.writer() : null;
    if (w && SETS.some((set) => inUse(w, set))) void load();
  };
  const opened = async ({ ifc }: ModelEntry) => {
    await prepareLineIndex(ifc.api.file(ifc.mid), nextTurn); // else the question would hold up the page
    if (app.cur()?.ifc === ifc) look();
  };
  return dispose(
    commands.add({ id: 'drafting.view', label: 'model.dv.command', tip: 'model.dv.tip', icon: 'ruler-2', why: noModel, run: async () => (await load())?.dialogs.create() }),
    ribbon.add({ id: 'drafting.view', group: 'drafting', big: true }),
    ribbon.add({ id: 'drafting.view', group: 'views' }),
    commands.add({ id: 'drafting.bring', label: 'model.dv.bring.more', tip: 'model.dv.bring.tip', icon: 'package-import', why: noModel, run: async () => (await load()) && (await import('./views/bring-ui')).openBring(app, kit, open) }),
    ribbon.add({ id: 'drafting.bring', group: 'drafting', more: true }),
    ...tools,
    commands.add({
      id: 'wall.dimension.outside',
      label: 'walls.dim.auto',
      tip: 'walls.dim.auto.tip',
      icon: outsideIcon,
      async run() {
        if (!(await load())) return;
        const { dimensionOutside } = await import('./notes/outside-ui');
        await kit().prepareWorkspace();
        dimensionOutside(kit());
      },
      why: noModel,
    }),
    ribbon.add({ id: 'wall.dimension.outside', group: 'dimensions' }),
    commands.add({
      id: 'annotations.only',
      label: 'annoonly.title',
      tip: 'annoonly.tip',
      icon: 'message-2',
      run: async () => (await load())?.only(),
      pressed: () => annoState(ST.drawing?.key ?? kit().annoKey).mode !== 'off',
      why: () => noModel() || (!ST.drawing?.key && isDraftingId(kit().S.callout) ? t('annoonly.why.drafting') : ''),
    }),
    ribbon.add({ id: 'annotations.only', group: 'notes' }),
    commands.add({ id: 'drafting.front', label: 'model.dr.front', icon: 'stack-front', keyOnly: true, why: drawnOnly, run: () => room?.order('front') }),
    commands.add({ id: 'drafting.back', label: 'model.dr.back', icon: 'stack-back', keyOnly: true, why: drawnOnly, run: () => room?.order('back') }),
    commands.add({ id: 'drafting.copy-to', label: 'model.dv.copy.more', icon: 'copy-plus', keyOnly: true, why: drawnOnly, run: () => room?.copyTo() }),
    commands.add({ id: 'drafting.explode', label: 'model.dp.explode', icon: 'package-off', keyOnly: true, why: drawnOnly, run: () => room?.explode() }),
    app.on('active', (entry) => void (entry && !loading && opened(entry))),
    app.on('edit', look),
    () => room?.dispose(),
  );
}
