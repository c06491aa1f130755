/// What placed views draw: plans and callouts from the plan editor's scenes, elevations and sections from their
/// projections, schedules from their tables. Each is made once for a state of the model and kept.

import { turned, type Box, type Point } from '../../base/plane';
import { runInSlices, runThrough } from '../../base/slices';
import type { DrawItem } from '../../formats/pdf/draw-list';
import { marksInView } from '../annotation/marks/marks-in-view';
import { officeTextHeight } from '../core/office/store';
import type { HalvynContext, ModelEntry } from '../core/state';
import { displayUnit } from '../core/lengths';
import { lenMark } from '../core/units';
import { nextTurn } from '../ifc/api';
import type { DrawKit } from '../plan/draw/kit';
import { annoState, keeps, OFF } from '../plan/scene/pick-scene';
import { readTrueNorth } from '../plan/scene/true-north';
import { facesSeen, jointsSeen, zonesSeen } from '../finishes/faces-seen';
import { drawing } from '../views/drawings/draw-view';
import { viewFrameOf } from '../views/drawings/view-frame';
import { splitKey, type PlanKind } from '../views/keys';
import { pageOfCrop } from '../views/plans/page-turn';
import type { ProjectViews } from '../views/project-views';
import { AXONOMETRY, placedViewTarget, type PlacedView } from '../views/records/sheets';
import type { DrawingCell } from './compose';
import { axonometry, isCorner } from './drawing/axonometry';
import { drawingPlan, planBounds, planItems, type Style } from './drawing/plan';
import type { Place } from './drawing/strokes';
import { picturesUnder } from './pictures';
import { columnsFor, tableColumns, tableItems } from './drawing/table';
import { drawnInView } from '../views/elevations/on-paper';
import { BESIDE, uprightItems, type LevelMark } from './drawing/upright';

/// What is drawn anew for each scale; others only get other pens.
const SCALED = new Set(['plan', 'rcp', 'callout', 'drafting']);
const SLICE = 12; // ms
const HEIGHTS = { text: 2.5, note: 2.5, dimension: 2.2, tag: 2.5, title: 3.5 }; // mm
const BASEMENT = -600; // mm: what reaches deeper stands in the ground, not on it
const LEAST_TILE = 0.8; // mm: joints that lie closer would be a grey field
const BUBBLES = 9; // mm beyond the ends of grid lines

/**
 * `load` makes cells and waits for them; after that `cellOf` answers at once from `ready`. `load`
 * and `has` first compare the model with the remembered state and empty both maps when it differs.
 * `cellOf` doesn't compare, so call `load` after a change before reading cells.
 */
export class Sources {
  asShown = false; // with only its annotations, where a view shows no more than them
  private entry: ModelEntry | null = null;
  /**
   * The state for which the maps were filled, as text from `stateOf`.
   */
  private at = '';
  /**
   * Promises, so that a second `load` that comes while a cell is being made waits for the same
   * work.
   */
  private cells = new Map<string, Promise<DrawingCell | null>>();
  /**
   * Finished cells. A null is an answer, too: a view that is gone or failed isn't tried again
   * until the state changes or `forget` drops it.
   */
  private ready = new Map<string, DrawingCell | null>();

  constructor(
    private readonly app: HalvynContext,
    private readonly views: ProjectViews,
    private readonly kit: () => DrawKit,
    /// The pens and colours that were chosen for a view at a scale.
    private readonly pensOf: (key: string, ratio: number) => Pick<Style, 'pens' | 'palette'>,
  ) {}

  /// Drops what an older state of the model drew. True when there was something to drop.
  private settle(): boolean {
    const entry = this.app.cur();
    const at = this.stateOf(entry);
    // The entry is compared as well as the text, since two models may have the same revision
    // number.
    if (entry === this.entry && at === this.at) return false;
    [this.entry, this.at] = [entry, at];
    // New maps instead of emptied ones: a `load` that is still waiting holds the old pair, so its
    // late results land there and not among the new cells.
    this.cells = new Map();
    this.ready = new Map();
    return true;
  }

  /// After a change of the project that no view draws: what was made stays.
  carryOver(): void {
    // Takes the present state for the remembered one, so the next `settle` finds no difference.
    // With another model open the cells belong to the former one, and nothing is carried over.
    if (this.entry === this.app.cur()) this.at = this.stateOf(this.entry);
  }

  private stateOf(entry: ModelEntry | null): string {
    // other models stand in the drawings, too: one may have been read anew
    const beside = this.app.models.map(({ tag, visible }) => tag + visible).join();
    // Whatever changes a drawing without a new revision has to be in this text, such as the
    // display unit in which heights are written, or another model shown or hidden.
    return `${entry?.editor.revision} ${displayUnit()} ${this.asShown} ${beside}`;
  }

  private nameOf({ kind, ref, ratio }: Pick<PlacedView, 'kind' | 'ref' | 'ratio'>): string {
    return `${kind}:${ref}@${SCALED.has(kind) ? ratio : 1}`;
  }

  /// Makes what the views need and what isn't there yet. `progress` hears of each before it is made, and throws to end
  /// the work. False when the model changed meanwhile.
  async load(placed: readonly Pick<PlacedView, 'kind' | 'ref' | 'ratio'>[], progress?: (done: number, total: number) => void): Promise<boolean> {
    this.settle();
    // Held from here on, because `settle` may put other maps in place during an await.
    const { cells, ready } = this;
    // Keyed by name, so a view that is placed twice is made and counted once.
    const missing = [...new Map(placed.map((view) => [this.nameOf(view), view]))].filter(([name]) => !ready.has(name));
    for (const [done, [name, view]] of missing.entries()) {
      // When this throws, the cells finished so far stay in `ready`, and a later `load` goes on
      // from there.
      progress?.(done, missing.length);
      let cell = cells.get(name);
      // Stored before it is awaited; otherwise a call in between would start the same work again.
      if (!cell) cells.set(name, (cell = this.make(view)));
      // A view that fails becomes null with a warning, so the other views of the sheet are still
      // made.
      ready.set(name, await cell.catch((error: unknown) => (console.warn('[sheets]', error), null)));
    }
    // Different maps mean that another call has settled a newer state in the meantime, and these
    // cells went into the old ones.
    return cells === this.cells;
  }

  /// What a view draws, once it was loaded; null when there is no such view any more.
  cellOf(view: Pick<PlacedView, 'kind' | 'ref' | 'ratio'>): DrawingCell | null {
    return this.ready.get(this.nameOf(view)) ?? null;
  }

  /// Lets go what views draw, except for others that are still to come.
  forget(placed: readonly Pick<PlacedView, 'kind' | 'ref' | 'ratio'>[], still: readonly Pick<PlacedView, 'kind' | 'ref'>[]): void {
    // Names without a scale: a view that is still to come keeps its cells at every ratio, and one
    // that goes loses them at every ratio.
    const kept = new Set(still.map(({ kind, ref }) => `${kind}:${ref}`));
    const gone = new Set(placed.map(({ kind, ref }) => `${kind}:${ref}`).filter((name) => !kept.has(name)));
    // Cuts at the last `@`, so `plan:3@50` is compared as `plan:3`. Deleting from a Map while
    // going through its keys is allowed in JavaScript.
    for (const all of [this.cells, this.ready]) for (const name of all.keys()) if (gone.has(name.slice(0, name.lastIndexOf('@')))) all.delete(name);
  }

  has(view: Pick<PlacedView, 'kind' | 'ref' | 'ratio'>): boolean {
    // When `settle` has dropped something the maps are empty, so the answer is false without
    // looking.
    return !this.settle() && this.ready.has(this.nameOf(view));
  }

  titleOf(view: Pick<PlacedView, 'kind' | 'ref'>): string {
    // The ref goes into a translation key, so it's checked to be a corner first.
    if (view.kind === AXONOMETRY) return isCorner(view.ref) ? this.app.t(`sheet.axo.${view.ref}`) : '';
    const target = placedViewTarget(view);
    if (!('key' in target)) return '';
    return view.kind === 'schedule' ? (this.app.ST.schedules?.list().find(({ key }) => key === view.ref)?.name ?? '') : this.views.anyName(target.key);
  }

  private async make({ kind, ref, ratio }: Pick<PlacedView, 'kind' | 'ref' | 'ratio'>): Promise<DrawingCell | null> {
    // Schedules and axonometries are settled first, as they have no place among the project's
    // views, where the rest are looked up by key.
    if (kind === 'schedule') return this.tableCell(ref);
    if (kind === AXONOMETRY) return this.axonometryCell(ref);
    const key = `${kind}:${ref}`;
    const draft = this.views.draftingOf(key);
    if (draft) {
      const input = this.app.ST.drafting?.sheetInput().find((each) => each.ref === draft.id);
      await input?.scene(); // brings what draws there
      // A plan cell needs a level. When the drafting view's own one is gone the first level stands
      // in, and a project without levels gives no cell.
      const level = this.views.levelOf(draft.level) ?? this.views.now.levels.at(0);
      return level ? this.planCell(key, draft.name, level.id, 'plan', draft.id, ratio || draft.scale) : null;
    }
    const root = this.views.rootOf(key);
    if (!root) return null;
    // A callout of a section passes both keys: its own for name, crop and settings, the root's for
    // the plane that it looks at.
    if (root.kind === 'elevation' || root.kind === 'section') return this.uprightCell(key, `${root.kind}:${root.ref}`);
    const level = this.views.levelOf(root.ref);
    const name = this.views.anyName(key);
    // A callout keeps its own name and hands its ref to the scene. Other plans are titled by their
    // kind and the name of the level's plan, and pass no callout.
    return level ? this.planCell(key, splitKey(key)!.kind === 'callout' ? name : this.app.t(`sheet.title.${root.kind}`, { name: this.views.anyName(`plan:${root.ref}`) }), level.id, root.kind as PlanKind, splitKey(key)!.kind === 'callout' ? ref : '', ratio) : null;
  }

  private style(key: string, ratio: number, cad = false): Style {
    const entry = this.app.cur()!;
    const classOf = (element: number) => {
      const model = this.app.entryOf(element)?.model;
      // Element keys run on across the open models. Less the model's `keyBase` they become its own
      // numbers: with a base of 1000, key 1042 is element 42.
      return model?.classOf.get(element - model.keyBase) ?? '';
    };
    // The office's text heights win; `HEIGHTS` fills in those that it hasn't set.
    const heights = Object.fromEntries((Object.keys(HEIGHTS) as (keyof typeof HEIGHTS)[]).map((kind) => [kind, officeTextHeight(entry, kind) ?? HEIGHTS[kind]])) as Style['heights'];
    return { ...this.pensOf(key, ratio), cad, classOf, heights };
  }

  private async planCell(key: string, title: string, level: number, kind: PlanKind, callout: string, ratio: number): Promise<DrawingCell | null> {
    const settings = this.views.planSettings(key);
    // The scale comes from the placed view, then from the view's settings, then 1:100. A ratio of
    // 0 counts as none.
    const scene = await this.kit().sceneFor(level, kind, callout, ratio || settings?.scale || 100, this.asShown);
    // The crop is turned with the scene, so that it can serve as bounds and as the edge for
    // cutting in the same page coordinates.
    const kept = settings?.crop ? pageOfCrop(settings.crop, scene.turn) : null;
    const bounds = kept ?? planBounds(scene);
    if (!bounds) return null;
    // Room for the bubbles at the ends of the grid lines, needed just where no crop sets the edge.
    const pad = scene.grids.length && !kept ? ([BUBBLES, BUBBLES, BUBBLES, BUBBLES] as const) : undefined;
    const matrix = scene.draftingView ? null : this.kit().storeyMatrix(level);
    const [x, y] = readTrueNorth(this.views.writer()!).north;
    // The dot products with the matrix's first two axes bring north into the storey's own
    // directions; then it is turned as the scene is. Drafting views have no matrix and so no
    // north.
    const north = matrix ? turned([matrix[0] * x + matrix[1] * y, matrix[4] * x + matrix[5] * y], (scene.turn * Math.PI) / 180) : undefined;
    const pictures = scene.draftingView ? [] : await picturesUnder(this.views.writer()!, level);
    // One generator for both ways of drawing below, so that they can't differ in what they draw.
    const steps = function* (place: Place, style: Style): Generator<void, DrawItem[]> {
      const items = yield* drawingPlan(scene, place, style, kept && onPaper(kept, place.at), pictures);
      const { x0, y0, x1, y1 } = onPaper(bounds, place.at);
      // a scan may be larger than the drawing, and would lie over other views
      return pictures.length ? items.map((item) => (item.t === 'image' ? { ...item, clip: [x0, y0, x1, y1] as const } : item)) : items;
    };
    const { walls, through, cut, below, above, drafting, symbols } = scene;
    // Marks and callout frames alone don't make a plan count as drawn on, but annotations,
    // pictures and other symbols do.
    const stands = [walls, through, cut, below, above, drafting].some((list) => list.length > 0) || symbols.some(({ mark, callout: part }) => !mark && !part);
    return {
      north,
      title,
      empty: !stands && !pictures.length && !scene.annos.length,
      bounds,
      pad,
      // Runs the steps to their end in one go, while `drawing` hands them out so that the caller
      // can pause between them.
      draw: (place, at, cad) => runThrough(steps(place, this.style(key, at, cad))),
      drawing: (place, at) => steps(place, this.style(key, at)),
    };
  }

  private async uprightCell(key: string, base: string): Promise<DrawingCell | null> {
    const { app, views } = this;
    // Taken from the root view: a callout looks from the same place and differs in its settings.
    const frame = viewFrameOf(base, views.now);
    const entry = app.cur();
    if (!frame || !entry) return null;
    await this.kit().prepareWorkspace();
    const { data } = this.kit().S;
    const settings = views.projectedSettings(key);
    // Asked once and used three times: for what to leave out, for the beside models and for the
    // looks, which therefore agree.
    const asked = app.ST.viewLooks!.asked(key);
    const looks = await app.ST.viewLooks!.ready();
    const links = app.ST.linksInView;
    const work = drawing({ loaded: entry.model, w: views.writer()!, walls: data?.walls, openings: data?.openings, skip: looks?.leftOut(asked), beside: links?.beside(asked.key) }, frame, settings);
    // The projection can take long, so it works for 12 ms at a time and then gives the page a
    // turn.
    const seen = await runInSlices(work, nextTurn, SLICE);
    const looked = looks?.view(seen, asked) ?? seen;
    // The looks are laid on first and the linked models' drawing on the result. Where either is
    // missing the view passes through unchanged.
    const view = links?.drawn(looked, asked.key) ?? looked;
    if (!view.bounds) return null;
    const { crop } = settings;
    const kept = crop && { x0: crop[0], y0: crop[1], x1: crop[2], y1: crop[3] };
    const bounds = kept ?? view.bounds;
    const levels = views.now.levels.flatMap(({ name, elevation }): LevelMark[] => {
      // Heights in the drawing count from the frame's base: a level at 3000 over a base of -200
      // stands at y = 3200. The text beside it still gives the level's own elevation.
      const y = elevation - frame.base;
      const height = elevation ? `${elevation > 0 ? '+' : '−'}${lenMark(Math.abs(elevation), displayUnit()).replace(/\s*mm$/, '')}` : '±0';
      // A level outside the crop is left out; one exactly on its edge stays.
      return kept && (y < kept.y0 || y > kept.y1) ? [] : [{ name, height, y }];
    });
    const elevations = new Map(views.now.levels.map(({ id, elevation }) => [id, elevation]));
    // `OFF` means the whole view is drawn. Otherwise the view's annotation state decides what is
    // kept and whether the rest is faded or absent.
    const only = this.asShown ? annoState(key) : OFF;
    const tiles = zonesSeen(views.writer()!, facesSeen(frame, data?.walls ?? [], (storey) => elevations.get(storey) ?? frame.base));
    // Ground is drawn in elevations, not in sections, and at the lowest point of the view. With a
    // lowest point of -800 there is a basement and no ground line; at -300 there is one.
    const ground = !frame.line && view.bounds.y0 > BASEMENT ? view.bounds.y0 : null;
    const pictures = only.mode === 'off' ? await picturesUnder(views.writer()!, frame.key) : [];
    return {
      title: frame.line || key !== base ? views.anyName(key) : app.t('sheet.title.elevation', { name: views.anyName(key) }),
      bounds,
      pad: levels.length ? [0, 0, BESIDE, 0] : undefined,
      draw: (place, ratio, cad) => {
        // This `crop` is in paper millimetres and hides the outer one, which is in model
        // millimetres.
        const [style, crop] = [this.style(key, ratio, cad), kept && onPaper(kept, place.at)];
        // Made anew at each draw, because it depends on the ratio and the height of notes, and
        // because the lines below change it.
        const written = drawnInView(views.writer()!, key, base, ratio, displayUnit(), style.heights.note);
        if (!keeps(only, 'text')) written.annos = [];
        if (!keeps(only, 'dims')) Object.assign(written, { dims: [], symbols: [] });
        // The least distance is meant on paper: 0.8 mm at 1:50 are 40 mm in the model, so a
        // coarser scale drops more joints.
        const joints = jointsSeen(tiles, LEAST_TILE * ratio);
        // Must come after the symbols were emptied above, or the marks would vanish whenever
        // dimensions are hidden. The tag height is scaled up to the model: 2.5 mm at 1:50 are 125.
        if (keeps(only, 'marks')) written.symbols.push(...marksInView(views.writer()!, frame, { walls: data?.walls ?? [], openings: data?.openings ?? [], elevationOf: (storey) => elevations.get(storey) ?? frame.base }, style.heights.tag * ratio, displayUnit()));
        if (joints.length && only.mode === 'off') written.symbols.push({ key: 'tiles', thin: [joints] });
        const { x0, y0, x1, y1 } = onPaper(bounds, place.at);
        const behind = pictures.map(({ jpeg, px, corners: [a, b, c] }): DrawItem => ({ t: 'image', jpeg, px, corners: [place.at(a), place.at(b), place.at(c)], clip: [x0, y0, x1, y1] }));
        // Later items cover earlier ones, so pictures go first and what is written goes last.
        if (only.mode === 'off') return [...behind, ...uprightItems({ view, levels, ground }, place, style, crop), ...planItems(written, place, style, crop)];
        // Levels are left out here, so that they don't fade with the building; the next line adds
        // them at full strength.
        const faded = only.mode === 'fade' ? uprightItems({ view, levels: [], ground }, place, style, crop).map(fadedItem) : [];
        // With lines and cuts emptied, the same function draws the levels alone.
        const marks = keeps(only, 'marks') ? uprightItems({ view: { ...view, lines: [], cuts: [] }, levels, ground: null }, place, style, crop) : [];
        return [...faded, ...marks, ...planItems(written, place, style, crop)];
      },
    };
  }

  private async axonometryCell(corner: string): Promise<DrawingCell | null> {
    const entry = this.app.cur();
    if (!isCorner(corner) || !entry) return null;
    const view = await runInSlices(axonometry(entry.model, this.views.writer()!, corner), nextTurn, SLICE);
    // Nothing drawn means no bounds, and that becomes the null of a view that can't be shown.
    return view.bounds && { title: this.titleOf({ kind: AXONOMETRY, ref: corner }), bounds: view.bounds, bare: true, draw: (place, ratio, cad) => uprightItems({ view, levels: [], ground: null }, place, this.style('', ratio, cad)) };
  }

  private async tableCell(key: string): Promise<DrawingCell | null> {
    const table = await this.app.ST.schedules?.table(key);
    if (!table) return null;
    const capital = (officeTextHeight(this.app.cur(), 'text') ?? HEIGHTS.text) * 0.72;
    // Layouts by their number of columns, shared by the cells made below, so trying a room twice
    // doesn't lay the table out again.
    const made = new Map<number, DrawingCell>();
    const inColumns = (n: number): DrawingCell => {
      const columns = tableColumns(table, capital, n);
      // As wide as the right edge of the last column and as high as the tallest one.
      const [width, high] = [columns.reduce((right, { x, size }) => Math.max(right, x + size.width), 0), Math.max(...columns.map(({ size }) => size.height))];
      return {
        title: table.title,
        bounds: { x0: 0, y0: -high, x1: width, y1: 0 },
        paper: true,
        empty: !table.rows.length,
        draw({ at }) {
          const [left, top] = at([0, 0]);
          return columns.flatMap(({ part, x, size }) => tableItems(part, left + x, top, size).items);
        },
        fitted(room) {
          // The room decides the number of columns. Each layout has this method too, so a cell in
          // three columns can go back to one when the room grows.
          const wanted = columnsFor(table, capital, room);
          if (!made.has(wanted)) made.set(wanted, inColumns(wanted));
          return made.get(wanted)!;
        },
      };
    };
    made.set(1, inColumns(1));
    return made.get(1)!;
  }
}

/// In the light grey of what only helps to read something else. Areas that hide what lies behind them stay.
const fadedItem = (item: DrawItem): DrawItem => (item.t === 'line' ? { ...item, color: undefined, g: 0.75 } : item.t === 'fill' && !item.color && (item.g ?? 0) < 1 ? { ...item, g: 0.95 } : item);

/**
 * Two opposite corners are enough as long as `at` shifts and scales without turning or mirroring;
 * otherwise left and right or top and bottom would change places.
 */
function onPaper({ x0, y0, x1, y1 }: Box, at: (p: Point) => readonly [number, number]): Box {
  const [[left, bottom], [right, top]] = [at([x0, y0]), at([x1, y1])];
  return { x0: left, y0: bottom, x1: right, y1: top };
}
