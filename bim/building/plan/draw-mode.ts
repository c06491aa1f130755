/// The plan editor: it keeps the plan of the storey shown in step with the model, lets tool modules plug in, and
/// writes their changes, each as one undo step. What tools may rely on stands in `kit.ts`.

import { dispose, type Dispose } from '../../../base/dispose';
import { boxOf, distance, type Box, type Point } from '../../../base/plane';
import { onUnitsChange } from '../../../shell/units/preferences';
import { say } from '../../../shell/dialogs/message';
import { openViewMenu } from '../../core/context-menu';
import { wordsOf } from '../../core/words-of';
import type { HalvynContext, ModelEntry, Tool } from '../../core/state';
import type { Touched } from '../../model/touched';
import { levelAbove, readLevels, type Level } from '../../model/levels';
import { nextTurn } from '../../ifc/api';
import type { EditorChange, IfcEditor } from '../../model/editor';
import type { Wall } from '../../walls/wall';
import { wallType } from '../../walls/wall-types';
import { mergeJournals, type Journal } from '../../write/journal';
import type { OpResult } from '../../write/operation';
import { FOOT } from '../../plan/canvas/grid';
import { PlanView } from '../../plan/canvas/plan-view';
import { rehearsal } from './rehearsal';
import { draftingScene, ModelPlans } from '../../walls/plan/model-plans';
import { emptyScene, type PlanScene } from '../../plan/scene/scene';
import { defaultRange, type ViewRange } from '../../plan/scene/view-range';
import { regsSource } from '../../checks/regulations';
import { gatherSchedules } from '../../plan/schedules/schedules';
import { ceilingZ } from '../../floors/ceilings/ceiling-height';
import { loopsOf } from '../../walls/loops/kept-loops';
import { liveSnapshot } from './snapshot';
import { readSnaps } from '../../plan/snap/snap-settings';
import { createSnapSettings } from '../../plan/snap/settings-form';
import { snapPoint, SnapIndex, snapWalls, type SnapContext, type SnapResult } from '../../plan/snap/snap';
import { Tracker } from '../../plan/snap/tracker';
import { keepWallChoices, readWallChoices } from '../../walls/tools/wall-settings';
import { getDisplayUnits, isMetric } from '../../core/units';
import { keepTracking, listAids, onAidsChange, readAids, trackingKept } from '../../plan/draw/aids';
import type { CommitMeta, DrawExtension, DrawKit, DrawState, ModelUi, ToolFace } from '../../plan/draw/kit';
import { drawOverlayRecord, emptyOverlay } from '../../plan/draw/overlay';
import { followPointer } from '../../plan/draw/pointer';
import { deletePicked, pickedRecord, pickSnapshot } from './picking';
import { createPlanStatus } from '../../plan/draw/plan-status';

/**
 * Matches a single character, so "4", "-" and "'" are taken while key names such as "Enter" are
 * not. It decides in `press` which keys go to the tool that owns a running drag.
 */
const TYPED = /^[\d."'-]$/; // begins a length
/**
 * Turned into plan millimetres by `view.pxToMm` at each use, so the catch distance on the screen
 * stays the same at every zoom.
 */
const REACH = 9; // px that the pointer is caught from

/**
 * What the rest of the program holds of the editor. `extensions` is the live list, which `extend`
 * appends to; `dispose` takes away the listeners.
 */
export interface DrawMode extends ModelUi {
  readonly extensions: readonly DrawExtension[];
  dispose: Dispose;
}

/**
 * Builds the editor once for the app. The closures below refer freely to `kit`, which is declared
 * near the end, so nothing that reads it may run during setup before that declaration. Extensions
 * join later through `extend`, which is why they are looked up anew at each call.
 */
export function createDrawMode(app: HalvynContext): DrawMode {
  const { ST, stage } = app;
  const view = new PlanView(stage.plan);
  view.element.tabIndex = 0;
  view.element.setAttribute('role', 'application');
  view.element.setAttribute('aria-label', app.t('plan.canvas'));
  const choices = readWallChoices();
  const extensions: DrawExtension[] = [];
  const tracker = new Tracker();
  tracker.on = trackingKept();
  const aids = readAids();
  let snapping = readSnaps();
  view.gridShown = aids.grid;
  // Changes in `turnTo` alone, together with `plans`. The asynchronous steps compare against it
  // after waiting, to notice that another model has become active.
  let entry: ModelEntry | null = null;
  let plans: ModelPlans | null = null;
  let growing = false; // the model began empty, and the 3D view keeps it in sight until the person turns it
  // When false, the next `refresh` loads the records again. `turnTo` clears it for a new model,
  // and `refresh` does when the records can't take in an edit.
  let known = true; // the records have all walls, or are being read
  // Belongs to the scene on view: `showScene` drops it and `snapIndex` builds it again when it is
  // next needed.
  let snaps: SnapIndex | null = null;
  let tool: Tool | null = null;
  let box: { from: Point; to: Point } | null = null;
  let ghost: Parameters<ModelUi['setDropGhost']>[0] = null;

  const S: DrawState = {
    on: false, layout: 'split', tool: 'select', level: 0, kind: 'plan', callout: '', data: null, planM: null,
    cut: { cut: [], below: [], above: [] }, units: getDisplayUnits(), busy: false, reloading: false, chain: [], last: null, raw: null,
    hover: null, drag: null, wallFrom: choices.from, dims: choices.dims === 'all', outlines: new Map(), reselect: null,
    // `kit` does not exist yet when this object is made. A getter works because it is evaluated
    // when somebody reads it.
    get loops() {
      return kit.loopsOf(S.level);
    },
  };

  // Extensions

  const has = <K extends string>(name: K) => extensions.filter((each): each is DrawExtension & Record<K, (...args: unknown[]) => unknown> => typeof each[name] === 'function');
  /// In a view without the model, only tools that draw there take part.
  const drawing = <K extends 'scene' | 'snapCtx'>({ drafting }: ViewRange, name: K) => has(name).filter((each) => !drafting || each.draftingViews);
  // Null when no extension lists the current tool, so callers use `?.` and fall back to plain
  // selecting.
  const owner = () => extensions.find(({ tools }) => tools.includes(S.tool)) ?? null;
  // Asks the extensions in the order they were added and stops at the first truthy answer. An
  // extension that returns false, 0 or an empty string counts as not having answered, and the next
  // one is asked.
  const first = (name: string, ...args: unknown[]): unknown => {
    for (const each of has(name)) {
      const answer = each[name](...args);
      if (answer) return answer;
    }
    return undefined;
  };

  // The model

  const levelOf = (id: number): Level | null => S.data?.levels.find((level) => level.id === id) ?? null;
  const viewRangeOwn = (level: number, kind: 'plan' | 'rcp', callout: string): ViewRange =>
    (first('viewRange', level, kind, callout) as ViewRange | undefined) ?? defaultRange(kind, levelOf(level));
  // Collects the keys that are passed to the scene as `own`. Extensions add theirs to the same set
  // in place, so what they return is ignored. A storey that is not in the snapshot counts as
  // elevation 0.
  const ownKeys = (level: number, { cut }: ViewRange): Set<number> => {
    const keys = plans?.drawnByRecords(level, cut, (storey) => levelOf(storey)?.elevation ?? 0) ?? new Set<number>();
    for (const each of has('ownKeys')) each.ownKeys!(keys, kit.kb);
    return keys;
  };

  // Makes a scene without showing it, so that it serves both the page and `sceneFor`. `more` is
  // handed on to the model's plans for parts that come later.
  const sceneOf = (level: number, kind: 'plan' | 'rcp', callout: string, more: () => void): PlanScene => {
    const range = viewRangeOwn(level, kind, callout);
    // Runs while the scene is being made. The outlines are replaced just for the level on view;
    // otherwise a scene made for another storey would leave tools with the wrong walls' outlines.
    const add = (scene: PlanScene) => {
      if (level === S.level && plans) S.outlines = plans.outlines(level);
      for (const each of drawing(range, 'scene')) each.scene!(scene);
    };
    // A drafting view needs neither a storey nor a model's plans, so it is settled before those
    // are asked for. An extension's range may replace the finished scene through `drawn`.
    if (range.drafting) {
      const scene = draftingScene(range);
      add(scene);
      return range.drawn?.(scene) ?? scene;
    }
    const shown = levelOf(level);
    if (!shown || !plans) return emptyScene();
    return plans.scene(shown, { range, own: ownKeys(level, range), units: S.units, lengths: S.dims ? S.wallFrom : undefined, add, more });
  };

  /// Parts of the drawing that took longer have come. The page gets a turn before each step.
  const more = async () => {
    // Takes a number for this run. Each wait is followed by `turn`, which fails once a newer scene
    // has been started. If this run is 5 and `buildScene` then makes it 6, this one ends at its
    // next check and does not cover the newer picture.
    const run = ++scenes;
    const turn = async () => (await nextTurn(), run === scenes && S.on && entry !== null);
    if (!(await turn())) return;
    await plans?.meshes.ahead(nextTurn);
    if (!(await turn())) return;
    const scene = sceneOf(S.level, S.kind, S.callout, more);
    if (await turn()) showScene(scene);
    else return;
    // Late parts may make the drawing larger. The view follows them until the person has moved it
    // or taken up a tool, so the plan does not jump under a running drawing.
    if (!view.userMoved && S.tool === 'select') view.fit();
    await view.prepare(nextTurn);
  };
  let scenes = 0; // made so far: an older one is not shown after a newer one
  // The direct way to a new picture, without waiting. Raising the count also stops any run of
  // `more` that is still under way.
  const buildScene = () => {
    if (!S.on || !entry) return;
    scenes++;
    showScene(sceneOf(S.level, S.kind, S.callout, more));
  };
  // Puts a scene on the page. The cut and the emptied index go first, because snapping is derived
  // from both; the selection is set again after the scene, and the overlay is drawn last.
  const showScene = (scene: PlanScene) => {
    S.cut = { cut: scene.cut, below: scene.below, above: scene.above };
    snaps = null;
    // The index reads `view.scene`, which is replaced two lines further down. Idle work runs after
    // this function has ended, so it sees the new scene. A pointer that moves earlier builds the
    // index itself.
    whenIdle(() => snapIndex().prepare());
    // With metric units a drafting view gets a grid ten times finer than a plan, 100 against 1000.
    // Other units use a foot in both.
    view.gridUnit = !isMetric(S.units) ? FOOT : scene.draftingView ? 100 : 1000;
    view.setScene(scene);
    view.setSelection(ST.viewer.selection);
    redrawOverlay();
  };

  // Handed to the loading of the records. Tools are told before the drawing is made, since they
  // add to the scene; `more` is used so that the page keeps getting its turns.
  const wallsCame = () => {
    if (!S.on) return;
    for (const each of has('refresh')) each.refresh!();
    void more();
  };

  // `kit` is passed as a function because the constant is declared further down; reading it here
  // would throw.
  const checkRules = regsSource(app, () => kit, () => has('ruleStairs').flatMap((each) => (each.ruleStairs() as unknown[] | undefined) ?? []));

  /// Prepares in idle time what the first click and the first edit need, while the person still looks round. Each
  /// step waits for a pause of its own.
  const warmPicks = (of: ModelEntry | null, steps: (() => unknown)[]) => {
    // Takes one step off the list and calls itself with the rest once that is done, so steps don't
    // run side by side. An empty list ends it.
    const [step, ...rest] = steps;
    if (!step) return;
    whenIdle(async () => {
      if (entry !== of) return; // closed meanwhile
      // A step that fails is logged and the next one still gets its turn. Warming up is a gain in
      // speed, and whoever needs the result later works it out then.
      try {
        await step();
      } catch (error) {
        console.error(error);
      }
      warmPicks(of, rest);
    }, 4000);
  };

  let drawn: ModelEntry | null = null; // whose plan was on the page
  /// Turns to the active model, of which nothing is read yet.
  const turnTo = (now: ModelEntry | null) => {
    // The old model's meshes must be dropped before `plans` is replaced, as nothing here refers to
    // them afterwards. Level 0 and empty data make `refresh` choose a storey anew.
    plans?.meshes.drop();
    entry = now;
    plans = now && new ModelPlans(now);
    growing = !!now && !now.model.batches.length;
    known = false;
    S.level = 0;
    S.data = null;
    view.fitted = false;
  };

  let warmed: ModelEntry | null = null;
  /// Reads the model again. With what an edit touched, everything that it did not touch stays.
  const refresh = async (touched?: Touched, change?: EditorChange) => {
    const now = app.cur();
    // What an edit touched matters when the model is still the same. After a change of model
    // everything is read anyway. A call without `touched` on the same model keeps the records as
    // they are.
    if (now !== entry) turnTo(now);
    else if (touched) {
      plans?.meshes.changed(touched);
      // The records try to bring themselves up to date. Where they can't, `known` falls and the
      // load below reads them again.
      if (!plans?.records.change(touched, change)) known = false;
    }
    ST.workspace?.context.places.status.replaceChildren(...(entry && S.on ? [planStatus.element] : []));
    if (!entry) return;
    S.data = liveSnapshot(entry.editor, plans!.records);
    const { levels } = S.data;
    // A model without storeys is an error worth telling when the plan is on view. In 3D it passes
    // silently.
    if (!levels.length && !S.on) return;
    if (!levels.length) {
      view.setScene(emptyScene());
      return app.status(app.t('model.err.nolevels'), true);
    }
    // Keeps the storey while it still exists. Otherwise it takes the first within 1 of elevation
    // 0, or else the first listed: of -3000, 0 and 3000 it takes the second, of 500 and 3500 the
    // first.
    if (!levelOf(S.level)) S.level = (levels.find(({ elevation }) => Math.abs(elevation) <= 1) ?? levels[0]).id;
    if (!known) {
      // The load is not awaited: the picture starts with what is there, and `wallsCame` adds to
      // it. The warm-up follows the first load of a model and not later loads of the same one.
      const read = plans!.records.load(S.level, nextTurn, wallsCame);
      if (warmed !== now) void read.then(() => warmPicks(now, [
        () => kit.loopsOf(S.level), // which an edit then only brings up to date
        () => S.data && pickSnapshot(S.data),
        ...rehearsal(),
        ...has('warm').map((each) => () => each.warm!()),
        () => plans?.meshes.rehearse(),
      ]));
    }
    // Set while the load may still be running, so that a refresh in the meantime does not start a
    // second one.
    known = true;
    warmed = now;
    // With the plan hidden, the snapshot and records are kept up to date, but nothing is drawn and
    // no tool is refreshed.
    if (!S.on) return;
    const w = plans!.meshes.writer();
    S.planM = w.storeyWorld(S.level);
    plans!.materials.read(w);
    S.units = getDisplayUnits();
    for (const each of has('refresh')) each.refresh!();
    checkRules();
    if (drawn !== now) {
      // a large model's first picture takes its time
      drawn = now;
      return more();
    }
    // On later refreshes the scene is made at once, so an edit shows without the pauses that
    // `more` puts between its steps.
    buildScene();
    // while something is drawn, the plan stays where it is, unless a typed length led out of it
    const end = S.chain.at(-1);
    // With a chain under way, the view is fitted if its last point has left the page, and stays
    // put otherwise. Without one, it is fitted only under the select tool, while the person has
    // not moved it and `outsideView` holds.
    if (end ? view.outside(boxOf([view.toPage(end)])) : S.tool === 'select' && !view.userMoved && view.outsideView()) view.fit();
  };

  /// What went wrong is said until the person goes on.
  let erred = false;
  const status = (text: string, isError = false) => {
    erred = isError;
    if (isError) app.status(text, true);
    else say(text);
  };
  // Clears the line only if an error stands there, so an ordinary hint survives a change of tool.
  const goOn = () => {
    if (erred) status('');
  };

  // Runs an operation on the model and returns its result at once, before the views have caught
  // up. Null means it was refused. A caller must check for that before using the result, and must
  // not expect the scene to show the change yet.
  const commit = <R extends OpResult & { journal: Journal }>(operation: (editor: IfcEditor) => R, meta: CommitMeta = {}): R | null => {
    const { editor } = ST;
    // Each way of being refused ends here. With `onError` the caller takes over the telling and
    // nothing is put in the status line.
    const refused = (error: unknown) => {
      const text = wordsOf(error);
      if (meta.onError) meta.onError(error, text);
      else status(text, true);
      return null;
    };
    if (!editor || !entry) return refused(new Error(app.t('app.why.nomodel')));
    // Being busy does not refuse an edit while the views are following an earlier one. Without
    // that exception, drawing wall after wall would stall on each reload.
    if (ST.busy && !S.reloading) return refused(new Error(app.t('busy.wait')));
    let result: R;
    try {
      result = editor.modelChange(operation, { label: meta.label, verb: meta.verb, by: meta.by });
    } catch (error) {
      return refused(error);
    }
    status(''); // what was said before is over
    // The newest entry of the editor's changes is the one just made; it is read now because a
    // later commit would put another behind it.
    follow(editor.changes.at(-1)!, meta.select);
    return result;
  };

  /// The views follow changes one after the other, while the person already draws on.
  const waiting: { change: IfcEditor['changes'][number]; select?: Iterable<number> }[] = [];
  // Queues a change and starts the loop unless one is running. A commit made during `afterEdit`
  // lands in the same queue and is picked up by that loop, so changes reach the views in the order
  // they were made.
  const follow = (change: IfcEditor['changes'][number], select?: Iterable<number>) => {
    waiting.push({ change, select });
    if (S.reloading) return;
    S.reloading = true;
    void app.guard(async () => {
      try {
        while (waiting.length) {
          const { change: next, select: keys } = waiting.shift()!;
          await app.afterEdit('done', next);
          if (keys) app.select(keys);
        }
      } finally {
        // Cleared even when a step throws. Otherwise later commits would only be queued, with no
        // loop to take them out.
        S.reloading = false;
      }
      // Runs once, after the whole queue, and takes precedence over the selections of the single
      // changes. It is then emptied so that the next edit does not select the same again.
      if (S.reselect) app.select(S.reselect());
      S.reselect = null;
      if (growing) ST.viewer.view('iso');
      for (const each of has('settled')) each.settled!();
    });
  };

  // Tools

  const setTool = (name: string) => {
    // Taking the tool in hand again changes nothing, so a chain that has been begun is not lost.
    if (name === S.tool) return;
    if (name === 'select') return app.take(null);
    const own = extensions.find(({ tools }) => tools.includes(name));
    if (!own) return;
    const why = kit.whyTool(name);
    if (why) return status(why, true);
    if (!S.on) show(true);
    // Asked anew at each reading of label, icon, hint or options, so these follow the tool's state
    // without the `Tool` object being replaced.
    const face = (): ToolFace => own.face?.(name) ?? { label: name };
    const next: Tool = {
      id: name,
      get label() {
        return face().label;
      },
      get icon() {
        return face().icon;
      },
      get hint() {
        return face().hint;
      },
      get options() {
        return face().options;
      },
      end: () => changeTool('select'),
      typed: (character) => own.typed?.(character),
    };
    // The order matters: ending the former tool runs its `end`, which sets `tool` to null and the
    // state to 'select'. Setting the new tool before this call would lose it again.
    app.take(next); // ends the tool before
    tool = next;
    changeTool(name);
  };
  // The common step for taking up and giving up a tool. Chain, tracking and hover belong to the
  // tool before and are emptied before the extensions hear of the change, so they start from a
  // clean state.
  const changeTool = (name: string) => {
    goOn();
    S.tool = name;
    view.drawing = name !== 'select';
    S.chain = [];
    if (name === 'select') tool = null;
    tracker.clear();
    view.hovered = null;
    view.element.classList.toggle('draws', name !== 'select');
    for (const each of has('toolChanged')) each.toolChanged!(name);
    redrawOverlay();
  };

  // Snapping

  const snapIndex = () => (snaps ??= new SnapIndex(view.scene.draftingView ? [] : plans?.records.on(S.level), [...S.cut.cut, ...(view.scene.underlay ? [view.scene.underlay] : [])].map(({ segs }) => segs)));
  // The chain is copied twice, since extensions push into these lists; sharing the array would add
  // their points to the line being drawn.
  const snapCtx = (): SnapContext => {
    const context: SnapContext = { index: snapIndex(), lines: [], points: [...S.chain], anchors: [...S.chain] };
    for (const each of drawing(kit.viewRange, 'snapCtx')) each.snapCtx!(context);
    return context;
  };
  const snapWith = (p: Point, event: Pick<MouseEvent, 'shiftKey'>, from: Point | null, trackBase?: Point): SnapResult => {
    const tol = view.pxToMm(REACH);
    // Shift reverses the straight-lines aid: with the aid on, holding it frees the direction; with
    // the aid off, it holds the line straight.
    const ortho = event.shiftKey !== aids.straight;
    const { kinds, steps, angle } = snapping;
    const options = { tol, from, ortho, round: from ? kit.round : 0, align: S.tool === 'wall', turn: view.turn, kinds, step: steps ? angle : 0 };
    // With snapping off, the point is tested against nothing, but straight lines, rounding and
    // angle steps still apply. Tracking is left out.
    if (!aids.snap) return snapPoint(p, { index: new SnapIndex(), lines: [], points: [], anchors: [] }, options);
    return tracker.snap(p, snapPoint(p, snapCtx(), options), { from: trackBase ?? from, tol, shift: ortho, turn: view.turn });
  };

  // Inside this function `say` is the flag, which hides the imported function of that name; the
  // message therefore goes through `app.status`.
  const setTrack = (on: boolean, say = false) => {
    tracker.set(on);
    keepTracking(on);
    planStatus.refresh();
    if (say) app.status(app.t(on ? 'model.otrack.on' : 'model.otrack.off'), false, true);
    if (S.on) redrawOverlay();
  };
  const planStatus = createPlanStatus(
    listAids({
      state: aids,
      tracking: tracker,
      setTrack,
      changed() {
        view.gridShown = aids.grid;
        view.render();
      },
      dims: {
        get on() {
          return S.dims;
        },
        // The lengths are part of the scene, so it must be made again. For the grid above,
        // rendering is enough.
        set on(on) {
          S.dims = on;
          keepWallChoices({ dims: on ? 'all' : 'selected' });
          buildScene();
        },
      },
      t: app.t,
    }),
    createSnapSettings(),
  );
  /// The aids may be changed from elsewhere: the settings, another page.
  const aidsChanged = () => {
    // Written into the same object, because the status bar's list of aids was given it at the
    // start. A new object would leave the two apart.
    Object.assign(aids, readAids());
    snapping = readSnaps();
    tracker.set(trackingKept());
    view.gridShown = aids.grid;
    planStatus.refresh();
    const all = readWallChoices().dims === 'all';
    if (all !== S.dims) {
      S.dims = all;
      buildScene();
    } else if (S.on) view.render();
  };

  // Drawing over the plan

  const redrawOverlay = () => view.renderOver();
  view.overlays.push((ctx, _, colours) => {
    const overlay = emptyOverlay();
    for (const each of has('overlay')) each.overlay!(overlay);
    // Without an outline of its own, the ghost is a square of 300 around its point: at 1000, 2000
    // it runs from 850 to 1150 and from 1850 to 2150. Its text takes the place of any that a tool
    // has set.
    if (ghost) {
      const { at: [x, y], poly = [[x - 150, y - 150], [x + 150, y - 150], [x + 150, y + 150], [x - 150, y + 150]] as Point[], text } = ghost;
      overlay.walls.push(poly);
      overlay.hud = { p: ghost.at, text };
    }
    drawOverlayRecord(ctx, view, colours, overlay);
    if (box) drawPickBox(ctx, view, box, colours);
  });

  // The pointer

  const hoverAt = (event: MouseEvent) => {
    // While a tool draws, the key is null, which also clears a highlight left from before. An
    // unchanged key returns early, so moving within one element costs no redraw.
    const key = S.tool === 'select' ? view.hit(event.clientX, event.clientY) : null;
    if (key === view.hovered) return;
    view.hovered = key;
    redrawOverlay();
  };
  const tell = (p: Point) => {
    S.last = p;
    planStatus.show(p, S.units);
  };
  // String keys are dropped, as the selection takes numbers. A plain click replaces the selection,
  // and one on nothing empties it.
  const pickKeys = (keys: (number | string)[], event: MouseEvent) => {
    const found = keys.filter((key): key is number => typeof key === 'number');
    const picked = new Set(ST.viewer.selection);
    if (!event.shiftKey && !event.ctrlKey && !event.metaKey) return app.select(found);
    // A single key is toggled, several are added. With 5 and 7 picked, Ctrl-clicking 5 leaves 7,
    // while a box around 5 and 9 gives 5, 7 and 9: 5 is taken out and put back.
    for (const key of found) if (!picked.delete(key) || found.length > 1) picked.add(key);
    app.select(picked);
  };
  const pointer = followPointer(view, {
    move(p, event) {
      tell(p);
      hoverAt(event);
      for (const each of has('move')) if (S.tool === 'select' || each.tools.includes(S.tool)) each.move!(p, event);
    },
    down: (p, event) => {
      // The first extension whose `down` returns exactly true owns the drag until `up`, and those
      // after it are not asked. If none does, false goes back to the pointer.
      const taken = has('down').find((each) => each.down!(p, event) === true);
      S.drag = taken ? { kind: 'ext', x: taken } : null;
      return !!taken;
    },
    drag(p, event) {
      tell(p);
      (S.drag as { x: DrawExtension } | null)?.x.move?.(p, event);
      redrawOverlay();
    },
    up: function onUp(p, event, end) {
      const { x } = S.drag as { x: DrawExtension };
      // Ended before the tool's `up` runs, so that whatever it commits or redraws finds no drag
      // under way.
      S.drag = null;
      tracker.clear();
      x.up?.(p, event, end);
      redrawOverlay();
    },
    click(p, event) {
      if (S.tool !== 'select') owner()?.click?.(p, event);
      else if (!first('selectClick', p, event)) {
        const key = view.hit(event.clientX, event.clientY);
        pickKeys(key === null ? [] : [key], event);
      }
      redrawOverlay();
    },
    double: () => owner()?.dbl?.(),
    whole: () => view.fit(),
    context(_, event) {
      // a right click ends what is being drawn, the next one the tool
      if (S.tool !== 'select') return void (owner()?.escape?.() ? redrawOverlay() : app.take(null));
      const key = view.hit(event.clientX, event.clientY);
      const hit = typeof key === 'number' ? key : null;
      const extra = hit === null ? [] : has('rclick').flatMap((each) => each.rclick!(hit));
      openViewMenu(app, { x: event.clientX, y: event.clientY }, hit, 'plan', extra);
    },
    leave() {
      view.hovered = null;
      planStatus.show(null, S.units);
      redrawOverlay();
    },
    space(event) {
      owner()?.key?.(event, ' ');
      redrawOverlay();
    },
    picks: () => S.tool === 'select',
    boxing(from, to) {
      // A null `from` marks the end of the box and clears it.
      box = from && { from, to };
      redrawOverlay();
    },
    // Left and right are compared on the screen, so the rule also holds when the plan is turned.
    pickBox(from, to, event) {
      // drawn towards the left, the box takes what it touches
      pickKeys(view.inside(boxOf([from, to]), view.toScreen(to)[0] < view.toScreen(from)[0]), event);
    },
  });

  // Keys: Enter, Backspace and Escape belong to the tool before anybody else

  const press = (event: KeyboardEvent) => {
    if (!S.on || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.isComposing) return;
    const target = event.target as Element;
    // Keys typed into a field or while a dialog is open are left alone; without this, Backspace in
    // a text box would reach the tool.
    if (document.querySelector('dialog[open]') || target.closest?.('input, textarea, select, [contenteditable], dialog')) return;
    // looking at all of it or at what is picked means the view under the pointer, too
    if (event.shiftKey && /^[fz]$/i.test(event.key) && view.element.matches(':hover')) app.commands.execute(event.key.toLowerCase() === 'f' ? 'plan.fit' : 'plan.zoom');
    const dragged = (S.drag as { x: DrawExtension } | null)?.x;
    if (dragged && TYPED.test(event.key) && dragged.typed?.(event.key)) return taken(event);
    if (event.key !== 'Enter' && event.key !== 'Backspace' && event.key !== 'Escape') return;
    const own = owner();
    // With a tool in hand, Escape goes to its owner alone; without one, the extensions are asked
    // in turn. If nobody takes the key, it goes on to other listeners.
    if (event.key === 'Escape' ? (own ? own.escape?.() : first('escape')) : own?.key?.(event, event.key.toLowerCase())) taken(event);
  };
  const taken = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    redrawOverlay();
  };
  // Listens in the capture phase, which comes before handlers on elements of the page. The same
  // `true` is needed to remove it again.
  addEventListener('keydown', press, true);

  // Showing

  const show = (on: boolean) => {
    // Just asks the stage for a layout. `S.on` changes in `staged`, when the stage reports it, so
    // the stage's own controls take the same path.
    stage.show(on ? S.layout : '3d');
  };
  const staged = () => {
    const on = stage.layout !== '3d';
    // Remembered so that coming back from 3D opens the layout used last. Going between split and
    // plan ends at the comparison below, as the plan stays on view.
    if (stage.layout !== '3d') S.layout = stage.layout;
    if (on === S.on) return;
    S.on = on;
    if (on) void refresh();
    else if (tool) app.take(null);
  };
  const showKind = (level: number, kind: 'plan' | 'rcp' = 'plan', callout = '') => {
    // Compared before the state is overwritten. A mere change of storey keeps the view where it
    // is, so floors can be compared in place.
    const turned = kind !== S.kind || callout !== S.callout;
    Object.assign(S, { level, kind, callout });
    if (turned) view.fitNext = true;
    // `kit.viewRange` reads the state just assigned, so this can't come earlier. A tool that does
    // not draw in drafting views is put down.
    if (kit.viewRange.drafting && !owner()?.draftingViews) setTool('select');
    if (!S.on) show(true);
    else {
      S.planM = plans?.meshes.writer().storeyWorld(level) ?? null;
      for (const each of has('refresh')) each.refresh!();
      buildScene();
    }
    ST.workspace?.refresh();
  };

  const picked = () => pickedRecord(kit, extensions, app.nameOf);

  // What extensions work with. Much of it is getters over the current state, so a value read once
  // and kept grows stale after an edit or a change of storey.
  const kit: DrawKit = {
    S,
    get ed() {
      return ST.editor;
    },
    pv: view,
    get kb() {
      return entry?.model.keyBase ?? 0;
    },
    get units() {
      return S.units;
    },
    get level() {
      return levelOf(S.level);
    },
    get levelAbove() {
      return S.data && levelAbove(S.data.levels, S.level);
    },
    get wallsHere() {
      return kit.wallsOn(S.level);
    },
    get viewRange() {
      return viewRangeOwn(S.level, S.kind, S.callout);
    },
    tracker,
    get round() {
      return snapping.length === 'auto' ? roundingStep(view.scale, isMetric(S.units)) : snapping.length;
    },
    get annoKey() {
      // A callout has a key of its own. Otherwise it is the kind and the storey's guid, so a
      // storey's floor plan and ceiling plan keep theirs apart.
      return S.callout || `${S.kind}:${levelOf(S.level)?.guid ?? ''}`;
    },
    commit,
    mergeJournals,
    // Needs a model: without one this throws, where `wallsOn` and `openingsIn` give an empty list.
    writer: () => plans!.meshes.writer(),
    status,
    t: app.t,
    select: (keys) => app.select(keys),
    // Leaves out elements of other models, whose keys would give wrong line ids once this model's
    // base is subtracted.
    selectedKeys: () => [...ST.viewer.selection].filter((key) => app.entryOf(key) === entry),
    pickedElements: picked,
    openingsIn: (wall) => plans?.records.openingsIn(wall) ?? [],
    projectWallType: (key) => wallType(key, plans!.meshes.writer()),
    ceilingZ: (storey, x, y) => (ST.editor ? ceilingZ(ST.editor, storey, x, y) : null),
    wallsOn: (level) => plans?.records.on(level) ?? [],
    loopsOf: (level) => (entry && levelOf(level) ? loopsOf(entry.editor, level) : null),
    storeyMatrix: (level) => plans?.meshes.writer().storeyWorld(level) ?? null,
    // For a view that need not be on the page. It waits for the meshes in full, so the scene is
    // complete when returned and the callback for late parts does nothing.
    async sceneFor(level, kind = 'plan', callout = '') {
      await kit.prepareWorkspace();
      const shown = levelOf(level);
      const range = viewRangeOwn(level, kind, callout);
      if (shown) await plans?.meshes.whole(shown, range, ownKeys(level, range));
      return sceneOf(level, kind, callout, () => {});
    },
    buildScene,
    refresh: () => refresh(),
    async prepareWorkspace() {
      if (!S.data) await refresh();
    },
    renderProps: () => app.properties.refresh(),
    drawOverlay: () => view.draw(),
    redrawOverlay,
    setTool,
    // An empty string means the tool may be used; `setTool` shows any other text as the reason and
    // stops.
    whyTool: (name) => (entry && kit.viewRange.drafting && !extensions.some(({ tools, draftingViews }) => draftingViews && tools.includes(name)) ? app.t('plan.why.drafting') : ''),
    faceChanged: () => ST.workspace?.refresh(),
    undo: () => void app.commands.execute('edit.undo'),
    showKind,
    fitPlan: () => view.fit(),
    snapCtx,
    snapAt: (p, event, trackBase) => snapWith(p, event, S.chain.at(-1) ?? null, trackBase),
    snapFrom: (p, event, from) => snapWith(p, event, from),
    // Snaps to the other walls of the storey, leaving out this one and those with an end within 1
    // of either of its ends. A wall ending at 5000.4 beside an end at 5000 counts as joined.
    snapBeside(p, event, wall) {
      const ends = [wall.a, wall.b];
      const joined = ({ a, b }: Wall) => [a, b].some((end) => ends.some((own) => distance(own, end) <= 1));
      const others = kit.wallsHere.filter((each) => each.guid !== wall.guid && !joined(each));
      const tol = view.pxToMm(REACH);
      const result = snapPoint(p, snapWalls(others), { tol, turn: view.turn });
      return tracker.snap(p, result, { tol, shift: event.shiftKey, turn: view.turn });
    },
    schedules() {
      if (!entry || !plans) return null;
      // With the plan hidden or no snapshot yet, the storeys are read straight from the model, so
      // schedules don't depend on the editor being shown.
      const levels = (S.on && S.data?.levels) || readLevels(plans.meshes.writer());
      const rooms = (level: Level) => plans!.meshes.rooms(level, defaultRange('plan', level).cut);
      return gatherSchedules({ entry, levels, units: getDisplayUnits(), rooms, t: app.t }, extensions);
    },
    ask: (question, ...args) => first(question, ...args),
  };

  // Once the person turns the model, edits no longer reset the 3D view.
  ST.viewer.controls.addEventListener('start', () => (growing = false));

  const stop = dispose(
    pointer,
    () => removeEventListener('keydown', press, true),
    stage.onChange(staged),
    app.on('active', () => void refresh()),
    app.on('edit', ({ touched, change }) => refresh(touched, change)),
    app.on('selection', ({ keys }) => view.setSelection(keys)),
    onUnitsChange(() => {
      planStatus.refresh();
      if (app.cur() === entry) void refresh();
      else turnTo(app.cur()); // it is read when everybody hears of it
    }),
    onAidsChange(aidsChanged),
  );
  // Comes after everything is declared, because a plan already on view leads straight to
  // `refresh`, which reads `kit`.
  staged();

  return {
    kit,
    extensions,
    extend(extension) {
      // Order counts: where one answer is enough, an extension added earlier is asked first.
      extensions.push(extension);
      return kit;
    },
    show,
    get level() {
      return S.level;
    },
    planPoint: (x, y) => (S.on ? view.toPlan(x, y) : null),
    planRect: () => view.element.getBoundingClientRect(),
    setDropGhost(next) {
      ghost = next ?? null;
      redrawOverlay();
    },
    redrawOverlay,
    placeLibrary: (entry) => first('placeLibrary', entry) === true,
    ceilingZ: kit.ceilingZ,
    ensure3d: () => stage.layout === 'plan' && stage.show('split'),
    need3d: () => stage.layout === 'plan' && stage.show('split'),
    wallsPicked: () => picked().walls,
    pickedElements: picked,
    edit(command) {
      // False hands the command back as not dealt with. True means it was taken up, even if the
      // deletion is then refused or waits for an answer.
      if (command !== 'delete' || !ST.viewer.selection.size) return false;
      deletePicked(kit, picked());
      return true;
    },
    dispose: stop,
  };
}

/// Work that the next question of the person will need, done before it comes.
function whenIdle(work: () => void, timeout = 1000): void {
  // The timeout makes the work run even if the page is never idle. Where the browser has no idle
  // callback, a short delay lets the current event finish first.
  if (typeof requestIdleCallback === 'function') requestIdleCallback(work, { timeout });
  else setTimeout(work, 50);
}

/// A step that is a few pixels wide, so that free lengths come out round at every scale.
export function roundingStep(scale: number, metric: boolean): number {
  // The other row is in sixteenths of an inch, given in millimetres: 1 is 1.5875 and 192 is 304.8,
  // a foot.
  const steps = metric ? [1, 5, 10, 50, 100, 500] : [1, 2, 4, 8, 12, 24, 48, 96, 192].map((sixteenths) => (sixteenths * 25.4) / 16);
  // Takes the smallest step at least 1.5 px wide. At 0.1 px per millimetre, 10 gives 1 px and 50
  // gives 5, so lengths go by 50. Far zoomed out, where none is wide enough, the largest is used.
  return steps.find((step) => step * scale >= 1.5) ?? steps.at(-1)!;
}

function drawPickBox(ctx: CanvasRenderingContext2D, view: PlanView, { from, to }: { from: Point; to: Point }, colours: { action: string; actionSoft: string }): void {
  const [p, q] = [view.toScreen(from), view.toScreen(to)];
  const { x0, y0, x1, y1 }: Box = boxOf([p, q]);
  ctx.fillStyle = colours.actionSoft;
  ctx.fillRect(x0, y0, x1 - x0, y1 - y0);
  ctx.strokeStyle = colours.action;
  ctx.lineWidth = 1;
  // Dashed when drawn towards the left, by the same comparison as in `pickBox`, so the line shows
  // beforehand which way of picking will apply.
  ctx.setLineDash(q[0] < p[0] ? [5, 4] : []);
  // Half a pixel puts a line of width 1 on one row of pixels where the corners are whole numbers;
  // without it the line would blur over two.
  ctx.strokeRect(x0 + 0.5, y0 + 0.5, x1 - x0, y1 - y0);
}
