/// The plan of the storey shown, kept in step with the model. What an edit didn't touch stays as it is; a large model's
/// parts come one after the other, and the page gets a turn between them.

import { boxOf } from '../../../base/plane';
import { whenIdle } from '../../../shell/workspace/soon';
import type { ModelEntry } from '../../core/state';
import { getDisplayUnits, isMetric } from '../../core/units';
import { nextTurn } from '../../ifc/api';
import type { EditorChange } from '../../model/editor';
import { readLevels, levelAbove, type Level } from '../../model/levels';
import type { Touched } from '../../model/touched';
import { ModelWriter } from '../../write/writer';
import { FOOT } from '../canvas/grid';
import { draftingScene, ModelScenes } from '../scene/model-scene';
import { inWhole } from '../scene/pick-scene';
import { emptyScene, type PlanScene } from '../scene/scene';
import { defaultRange, type ViewRange } from '../scene/view-range';
import type { DrawKit } from './kit';
import type { Snapping } from './snapping';
import type { Surface } from './surface';

type Members = Pick<
  DrawKit,
  'kb' | 'level' | 'levelAbove' | 'viewRange' | 'annoKey' | 'writer' | 'storeyMatrix' | 'sceneFor' | 'buildScene' | 'unfinished' | 'cameLater' | 'refresh' | 'prepareWorkspace'
>;

export interface Showing {
  members: Members;
  entry(): ModelEntry | null;
  /// Reads the model again, or with what an edit touched only that.
  refresh(touched?: Touched, change?: EditorChange): Promise<void>;
  /// Another storey or kind of view is shown.
  turned(): void;
  /// The display units changed.
  units(): void;
  settled(): void;
}

export function planShowing({ app, view, S, extensions, kit }: Surface, snapping: Pick<Snapping, 'anew' | 'status'>): Showing {
  const { ST } = app;
  let entry: ModelEntry | null = null;
  let scenes: ModelScenes | null = null;
  let growing = false; // the model began empty, and the 3D view keeps it in sight until the person turns it
  let drawn: ModelEntry | null = null; // whose plan was on the page
  let warmed: ModelEntry | null = null;
  let run = 0; // scenes made so far: an older one is not shown after a newer one
  let making = 0; // the run that is still at it
  let reading = 0; // readings of the model that have not ended
  ST.viewer.controls.addEventListener('start', () => (growing = false));

  const levelOf = (id: number): Level | null => S.levels.find((level) => level.id === id) ?? null;
  const rangeOf = (level: number, kind: 'plan' | 'rcp', callout: string): ViewRange =>
    (extensions.ask('viewRange', level, kind, callout) as ViewRange | undefined) ?? defaultRange(kind, levelOf(level));
  const ownKeys = (level: Level, range: ViewRange): Set<number> => {
    const keys = new Set<number>();
    for (const each of extensions.with('ownKeys')) each.ownKeys(keys, kit.kb, { level, range });
    return keys;
  };

  /// Sheets and underlays ask for views that are not on the page: what tools add is then that view's.
  const inView = <T>(level: number, kind: 'plan' | 'rcp', callout: string, make: () => T): T => {
    const shown = { level: S.level, kind: S.kind, callout: S.callout, planM: S.planM };
    if (level !== S.level) S.planM = scenes?.meshes.writer().storeyWorld(level) ?? null;
    Object.assign(S, { level, kind, callout });
    try {
      return make();
    } finally {
      Object.assign(S, shown);
    }
  };

  const sceneOf = (at: number, kind: 'plan' | 'rcp', callout: string, more: () => void, scale?: number): PlanScene => {
    const own = rangeOf(at, kind, callout);
    const range = scale ? { ...own, scale } : own;
    const level = levelOf(at);
    const add = (scene: PlanScene) => {
      for (const each of extensions.drawingIn(range, 'scene')) each.scene(scene, level ? { level, range } : undefined);
    };
    if (range.drafting) {
      const scene = draftingScene(range);
      add(scene);
      return range.drawn?.(scene) ?? scene;
    }
    if (!level || !scenes) return emptyScene();
    const hides = (gone: Set<number | string>) => extensions.with('hides').forEach((each) => each.hides(gone));
    return scenes.scene(level, { range, own: ownKeys(level, range), units: S.units, add, hides, more });
  };

  /// Parts of the drawing that took longer have come.
  const more = async () => {
    const own = (making = ++run);
    try {
      const turn = async () => (await nextTurn(), own === run && S.on && entry !== null);
      if (!(await turn())) return;
      await scenes?.meshes.ahead(nextTurn);
      if (!(await turn())) return;
      const scene = sceneOf(S.level, S.kind, S.callout, more);
      if (!(await turn())) return;
      showScene(scene);
      bringIn();
      await view.prepare(nextTurn);
    } finally {
      if (making === own) making = 0;
    }
  };
  const bringIn = () => {
    if (!view.userMoved && S.tool === 'select') view.fit();
  };
  const buildScene = () => {
    if (!S.on || !entry) return;
    run++;
    showScene(sceneOf(S.level, S.kind, S.callout, more));
    if (!making) return;
    making = 0; // it gives way to this one
    bringIn();
  };
  const showScene = (scene: PlanScene) => {
    S.cut = { cut: scene.cut, below: scene.below, above: scene.above };
    view.gridUnit = !isMetric(S.units) ? FOOT : scene.draftingView ? 100 : 1000;
    view.setScene(scene);
    view.setSelection(ST.viewer.selectedWhole);
    snapping.anew();
    kit.redrawOverlay();
  };

  /// Turns to the active model, of which nothing is read yet.
  const turnTo = (now: ModelEntry | null) => {
    scenes?.meshes.drop();
    entry = now;
    scenes = now && new ModelScenes(now);
    growing = !!now && !now.model.batches.length;
    S.level = 0;
    S.levels = [];
    view.fitted = false;
    for (const each of extensions.with('turned')) each.turned(now);
  };

  const refresh = async (touched?: Touched, change?: EditorChange) => {
    const now = app.cur();
    if (now !== entry) turnTo(now);
    else if (touched) scenes?.meshes.changed(touched);
    ST.workspace?.context.places.status.replaceChildren(...(entry && S.on ? [snapping.status().element] : []));
    if (!entry || !scenes) return;
    const w = scenes.meshes.writer();
    S.levels = readLevels(w);
    if (!levelOf(S.level)) S.level = (S.levels.find(({ elevation }) => Math.abs(elevation) <= 1) ?? S.levels[0])?.id ?? 0;
    const readings = extensions.with('readModel').map((each) => each.readModel(touched, change));
    reading++;
    void Promise.allSettled(readings).then(() => reading--);
    if (!S.levels.length) {
      if (!S.on) return;
      view.setScene(emptyScene());
      return app.status(app.t('model.err.nolevels'), true);
    }
    if (warmed !== now) {
      warmed = now;
      void Promise.all(readings).then(() => warm(now, [...extensions.with('warm').map((each) => () => each.warm()), () => scenes?.meshes.rehearse()]));
    }
    if (!S.on) return;
    S.planM = w.storeyWorld(S.level);
    scenes.materials.read(w);
    S.units = getDisplayUnits();
    for (const each of extensions.with('refresh')) each.refresh();
    if (drawn !== now) {
      // a large model's first picture takes its time
      drawn = now;
      return more();
    }
    buildScene();
    // while something is drawn, the plan stays where it is, unless a typed length led out of it
    const end = S.chain.at(-1);
    if (end ? view.outside(boxOf([view.toPage(end)])) : S.tool === 'select' && !view.userMoved && view.outsideView()) view.fit();
  };

  /// Prepares in idle time what the first click and the first edit need, while the person still looks round. Each
  /// step waits for a pause of its own.
  const warm = (of: ModelEntry | null, [step, ...rest]: (() => unknown)[]) => {
    if (!step) return;
    whenIdle(async () => {
      if (entry !== of) return; // closed meanwhile
      let further: unknown;
      try {
        further = await step();
      } catch (error) {
        console.error(error);
      }
      warm(of, [...(Array.isArray(further) ? (further as (() => unknown)[]) : []), ...rest]);
    }, 4000);
  };

  const writer = (): ModelWriter => scenes!.meshes.writer();
  return {
    members: {
      get kb() {
        return entry?.model.keyBase ?? 0;
      },
      get level() {
        return levelOf(S.level);
      },
      get levelAbove() {
        return levelAbove(S.levels, S.level);
      },
      get viewRange() {
        return rangeOf(S.level, S.kind, S.callout);
      },
      get annoKey() {
        return S.callout || `${S.kind}:${levelOf(S.level)?.guid ?? ''}`;
      },
      writer,
      storeyMatrix: (level) => scenes?.meshes.writer().storeyWorld(level) ?? null,
      async sceneFor(at, kind = 'plan', callout = '', scale, asShown = false) {
        await kit.prepareWorkspace();
        const level = levelOf(at);
        const range = rangeOf(at, kind, callout);
        if (level) await scenes?.meshes.whole(level, range, inView(at, kind, callout, () => ownKeys(level, range)));
        await Promise.all(inView(at, kind, callout, () => extensions.with('whole').map((each) => each.whole())));
        const make = () => inView(at, kind, callout, () => sceneOf(at, kind, callout, () => {}, scale));
        return asShown ? make() : inWhole(make);
      },
      buildScene,
      get unfinished() {
        return S.on && (making > 0 || reading > 0 || !!scenes?.meshes.cutting);
      },
      cameLater() {
        if (!S.on) return;
        for (const each of extensions.with('refresh')) each.refresh();
        void more();
      },
      refresh: () => refresh(),
      async prepareWorkspace() {
        if (!S.levels.length) await refresh();
      },
    },
    entry: () => entry,
    refresh,
    turned() {
      S.planM = scenes?.meshes.writer().storeyWorld(S.level) ?? null;
      for (const each of extensions.with('refresh')) each.refresh();
      buildScene();
    },
    units() {
      if (app.cur() === entry) void refresh();
      else turnTo(app.cur()); // it is read when everybody hears of it
    },
    settled() {
      if (growing) ST.viewer.view('iso');
    },
  };
}
