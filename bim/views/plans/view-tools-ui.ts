/// The views' part of the plan editor: it answers what a view of a storey shows, draws callouts and the underlay, and
/// brings three tools. Callout and Crop draw a rectangle on the page of the view, Square turns the view to a line.

import { distance, segmentDistance, turned, type Box, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { invert, mul } from '../../ifc/geometry/math';
import type { PlanView } from '../../plan/canvas/plan-view';
import type { PlanColours } from '../../plan/canvas/colours';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import type { ViewRange } from '../../plan/scene/view-range';
import { lenMark } from '../../core/units';
import type { Operation } from '../../write/operation';
import type { PlanKind } from '../keys';
import type { PlanTarget, ProjectViews } from '../project-views';
import { saveCallout } from '../records/callouts';
import { saveCopy } from '../records/copies';
import { setElements, type DisplaySetting } from '../../plan/scene/display';
import { cropOf, type Crop, type ViewSettings } from '../records/plan-settings';
import { setPlanView, UNCHANGED } from '../records/plan-views';
import { sheetsOfView } from '../records/sheets';
import { cropScene } from './crop-scene';
import { cropOfPage, pageOfCrop, pageRect, planCorners, turnForLine } from './page-turn';
import { moved, readUnderlay, underlaySegments } from './underlay';

const [calloutIcon, cropIcon, squareIcon] = iconNames('capture', 'crop', 'angle');
const BUBBLE = 4.5; // mm on paper, radius
const NEW_SCALE = 50;
const REACH = 10; // px
const LEAST = 100; // mm each way

export interface ViewTools extends DrawExtension {
  startCallout(edit?: string): void;
  startCrop(target: PlanTarget): void;
  startSquare(target: PlanTarget): void;
  /// Keeps a change of a plan's settings, with the view or with its copy. The refusal in words, or nothing.
  change(target: PlanTarget, change: Partial<ViewSettings>): boolean;
  /// Shows elements in another way, in the open view only; null gives them back to their category.
  display(keys: readonly number[], setting: DisplaySetting | 'hidden' | null): void;
  /// The key under which what is drawn on the view shown is kept: a linked copy has that of its source.
  viewKey(): string;
  /// What sheets can show of callouts and copies. Scenes are built when they are first asked for.
  calloutInput(): SheetInput[];
}

export interface SheetInput {
  ref: string; // id
  title: string;
  look: string; // key of the view whose look it has
  scene(): Promise<PlanScene>;
}

/**
 * The tools share one set of variables for the drawing in progress, which `toolChanged` clears.
 * Whoever needs `edit` or `target` across a change of tool must read it before, or set it after.
 */
export function viewTools(app: HalvynContext, views: ProjectViews, kit: () => DrawKit, open: (key: string) => unknown): ViewTools {
  const { t } = app;
  let edit: string | null = null; // the callout whose rectangle is drawn again
  let target: PlanTarget | null = null;
  // The first corner of a rectangle. Null means that the next click sets it; otherwise the next
  // click finishes.
  let first: Point | null = null;
  let at: Point | null = null;
  let line: { a: Point; b: Point } | null = null;
  let asked = ''; // key of the view whose scene is being built: its range is asked for first
  // Holds the lines of one underlay, the last one cut, with the model data and the key they were
  // cut for. `busy` is set while a scene for it is being built.
  const under = { data: null as unknown, key: '', segs: [] as number[], level: 0, busy: false };

  const shownKey = () => views.keyOf(kit().S.level, kit().S.kind, kit().S.callout);
  // Differs from `shownKey` on a linked copy, whose callouts are kept under the key of its source.
  const viewKey = () => views.annotationKey(shownKey());

  // True when the kit took the change. A copy stores it in its own range, a level in the record of
  // its plan or ceiling plan; the label in the history names the crop when that is among the
  // settings.
  const change: ViewTools['change'] = ({ level, kind, copy }, settings) => {
    const name = views.levelOf(level)?.name ?? '';
    const label = copy ? views.viewName(`callout:${copy}`) : 'crop' in settings ? t('model.pv.crop.what', { level: name }) : t(kind === 'rcp' ? 'model.pv.rcpwhat' : 'model.pv.what', { level: name });
    const operation = copy ? saveCopy(copy, { range: settings }) : setPlanView(level, settings, kind, UNCHANGED);
    return !!kit().commit(operation as Operation, { label, verb: t('model.verb.changed') });
  };

  const start = (tool: string, wanted: PlanTarget) => {
    if (!views.levelOf(wanted.level)) return;
    open(wanted.copy ? `callout:${wanted.copy}` : `${wanted.kind}:${wanted.level}`);
    kit().setTool('select');
    kit().setTool(tool);
    // Comes last, since a change of tool clears `target`.
    target = wanted;
  };
  const done = () => kit().setTool('select');

  // Needs `first` to be set. The box is laid along the turned page, not along the axes of the
  // plan. Sides of exactly 100 mm pass; at 99 mm the user is told and null comes back, with the
  // first corner kept, so that another click can finish.
  const rectangle = (q: Point): { page: Box; crop: Crop } | null => {
    const { turn } = kit().pv;
    const page = pageRect(first!, q, turn);
    if (page.x1 - page.x0 < LEAST || page.y1 - page.y0 < LEAST) {
      kit().status(t('model.err.vr.crop'), true);
      return null;
    }
    return { page, crop: cropOfPage(page, turn) };
  };

  const calloutClick = (p: Point) => {
    if (!first) {
      first = p;
      return kit().faceChanged();
    }
    const found = rectangle(p);
    if (!found) return;
    // Looked up before `done()`, which leaves the tool and with it clears `edit`.
    const known = edit && views.now.callouts.find(({ id }) => id === edit);
    const parent = viewKey();
    done();
    // Only the crop is sent, so the callout is changed in place rather than made again.
    if (known) return void kit().commit(saveCallout({ id: known.id, crop: found.crop }), { label: known.name, verb: t('model.verb.changed') });
    const name = views.freeName(t('model.co.new'));
    const made = kit().commit(saveCallout({ name, parent, crop: found.crop, scale: NEW_SCALE }), { label: name, verb: t('model.verb.made') });
    if (made) kit().status(t('model.co.made', { name }));
  };
  const cropClick = (p: Point) => {
    if (!first) {
      first = p;
      return kit().faceChanged();
    }
    const found = rectangle(p);
    // Held here because `done()` clears `target` before the change is made.
    const wanted = target;
    if (!found || !wanted) return;
    done();
    change(wanted, { crop: found.crop });
  };

  /// The nearest straight line within reach: walls by their faces, then grid lines, then drafting lines.
  const lineAt = (p: Point): { a: Point; b: Point } | null => {
    const { pv, wallsHere, units: _ } = kit();
    // Walls that the scene does not draw are no candidates, and curved walls are left out as they
    // have no single direction.
    const shown = new Set(pv.scene.walls.map(({ guid }) => guid));
    const lines = [
      ...wallsHere.filter(({ guid, bulge }) => !bulge && shown.has(guid)).map(({ a, b, t: thick }) => ({ a, b, off: thick / 2 })),
      ...pv.scene.grids.map(({ a, b }) => ({ a, b, off: 0 })),
      ...pv.scene.drafting.flatMap((item) => segmentsOf(item)).map(({ a, b }) => ({ a, b, off: 0 })),
    ];
    let best: { a: Point; b: Point } | null = null;
    // The reach is set in pixels and converted, so it feels the same at each zoom.
    let least = pv.pxToMm(REACH);
    for (const { a, b, off } of lines) {
      // A line without length has no direction to turn to.
      if (distance(a, b) < 1e-6) continue;
      // Measured to the face of a wall, not its axis. For a wall 200 thick, a pointer 130 from the
      // axis is 30 away, and one 80 from it is inside and counts as 0.
      const away = Math.max(0, segmentDistance(p, a, b) - off);
      // A later line must be strictly nearer to win, so on a tie walls come before grids and grids
      // before drafting. The second half lets in a line at exactly the reach, as long as nothing
      // was found.
      if (away < least || (!best && away === least)) [best, least] = [{ a, b }, away];
    }
    return best;
  };
  const squareClick = (p: Point) => {
    const found = lineAt(p);
    const wanted = target;
    if (!found || !wanted) return kit().status(t('model.pv.turn.noline'), true);
    // Checked before the tool is left, so after a refusal the user can still click. With a
    // template the turn would not come from the view's own settings.
    const template = views.planSettings(wanted.copy ? `callout:${wanted.copy}` : `${wanted.kind}:${wanted.level}`)?.template;
    if (template) return kit().status(t('model.pv.tpl.note', { name: template }), true);
    const turnDeg = turnForLine(found.a, found.b);
    kit().pv.fitNext = true;
    done();
    // `turnBy` marks the angle as taken from a line, apart from one typed in the range dialog.
    // Rounding is for the message only; the stored angle is exact.
    if (change(wanted, { turnBy: 'wall', turnDeg })) kit().status(t('model.pv.turn.done', { a: Math.round(turnDeg * 100) / 100 }));
  };

  /// The rectangle that is being drawn, with its size at the pointer.
  const rubberBand = (overlay: OverlayRecord, lines: number[][]) => {
    if (!first || !at) return;
    const { pv, units } = kit();
    const page = pageRect(first, at, pv.turn);
    // Makes four edges out of four corners; the remainder joins the last corner to the first.
    lines.push(...planCorners(page, pv.turn).map((p, i, corners) => [...p, ...corners[(i + 1) % 4]]));
    overlay.hud = { p: at, text: `${lenMark(page.x1 - page.x0, units)} × ${lenMark(page.y1 - page.y0, units)}` };
  };
  const calloutOverlay = (overlay: OverlayRecord) => kit().S.tool === 'callout' && rubberBand(overlay, overlay.lines);
  const cropOverlay = (overlay: OverlayRecord) => kit().S.tool === 'crop' && rubberBand(overlay, overlay.dashed);

  // The scene

  const addCallouts = (scene: PlanScene, key: string) => {
    // Paper size times scale gives the size in the model: 4.5 mm at 1:50 is a radius of 225 mm. A
    // scene without a scale counts as 1:100, which gives 450 mm.
    const r = BUBBLE * (scene.scale || 100);
    for (const { id, name, parent, crop } of key ? views.now.callouts : []) {
      // Callouts of other views are passed over, and so are those whose chain of parents leads to
      // no view.
      if (parent !== key || !views.rootOf(`callout:${id}`)) continue;
      const page = pageOfCrop(crop, scene.turn);
      const [p0, p1, p2, p3] = planCorners(page, scene.turn);
      // The bubble is placed in page coordinates and turned back into the plan, so it stands at
      // the upper right of the rectangle whatever the turn of the page.
      const back = (x: number, y: number): Point => turned([x, y], (-scene.turn * Math.PI) / 180);
      // The centre lies 1.6 radii beyond the corner both ways; with a radius of 225 mm that is 360
      // mm to the right and up.
      const centre = back(page.x1 + 1.6 * r, page.y1 + 1.6 * r);
      // The point of the circle nearest the corner, one radius back along the diagonal, so the
      // leader stops at the circle and does not run into the bubble.
      const end = back(page.x1 + 1.6 * r - r * Math.SQRT1_2, page.y1 + 1.6 * r - r * Math.SQRT1_2);
      const sides = [[p0, p1], [p1, p2], [p2, p3], [p3, p0], [p2, end]].map(([a, b]) => [...a, ...b]);
      const own = `callout:${id}`;
      scene.symbols.push({ key: own, callout: id, lines: [], thin: sides, arcs: [{ c: centre, r, a0: 0, a1: 2 * Math.PI }], pickLines: sides });
      // Only the first sheet that carries the callout is named in the bubble, by its number or,
      // without one, by its name.
      const [placed] = sheetsOfView(views.now.sheets, own);
      const corners: Point[] = [[-r, -r], [r, -r], [r, r], [-r, r]].map(([x, y]) => [centre[0] + x, centre[1] + y]);
      // The label goes in as a room with a square around the bubble, under the same key as the
      // symbol, so both stand for one callout.
      scene.rooms.push({ key: own, callout: id, at: centre, poly: corners, label: [name, ...(placed ? [placed.number || placed.name] : [])] });
    }
  };

  /// Another view as lines in the plan of a level. Nothing while it is being cut: this one shows already, and is drawn
  /// once more when it has come.
  const underlaySegs = (view: string, level: number, kind: PlanKind, shown: number): number[] | null => {
    // Lines are used again only for the same data object and the same pair of views. The offset is
    // not in the key, because `addUnderlay` applies it after this.
    const { data } = kit().S;
    const key = `${view} ${shown}`;
    if (under.data === data && under.key === key) return under.segs;
    // Takes points from the storey of the underlay to the world, then into the storey shown. If
    // the first is shifted by 1000 in x and the second by 400, the lines move by 600.
    const [from, to] = [kit().storeyMatrix(level), kit().storeyMatrix(shown)];
    const inverse = to && invert(to);
    if (!from || !inverse) return null;
    under.busy = true;
    // The 8 characters cut off are those of `callout:`, which leaves the id; a plan passes an
    // empty one. A failure is only logged, and the plan is drawn without its underlay.
    void kit()
      .sceneFor(level, kind, view.startsWith('callout:') ? view.slice(8) : '')
      .then((scene) => Object.assign(under, { data, key, segs: underlaySegments(scene, mul(inverse, from)) }))
      .catch((error: unknown) => console.warn('[views]', error))
      .finally(() => {
        // Has to be cleared before the scene is built again, as `addUnderlay` gives up while it is
        // set and the new lines would not be drawn.
        under.busy = false;
        if (under.key === key) kit().buildScene();
      });
    return null;
  };
  const addUnderlay = (scene: PlanScene, shown: string) => {
    const setting = readUnderlay(views.planSettings(shown)?.underlay ?? '');
    // A view set as its own underlay counts as none.
    const root = setting.view && setting.view !== shown ? views.rootOf(setting.view) : null;
    const level = root && (root.kind === 'plan' || root.kind === 'rcp') ? views.levelOf(root.ref) : undefined;
    // an underlay has none of its own
    if (under.busy || !level) return;
    const segs = underlaySegs(setting.view, level.id, root!.kind as PlanKind, kit().S.level);
    if (segs?.length) scene.underlay = { segs: moved(segs, setting), level: level.id };
  };

  const tools: Record<string, { label: string; icon: string; hints: [string, string]; click(p: Point): void }> = {
    callout: { label: 'model.co', icon: calloutIcon, hints: ['model.hint.callout', 'model.hint.callout2'], click: calloutClick },
    crop: { label: 'model.pv.crop', icon: cropIcon, hints: ['model.hint.crop', 'model.hint.callout2'], click: cropClick },
    turnline: { label: 'model.pv.square', icon: squareIcon, hints: ['model.hint.square', 'model.hint.square'], click: squareClick },
  };

  // Keys in the plan are element ids raised by `kb`. Tells whether the element has a setting of
  // its own in the view shown.
  const changedHere = (key: number) => {
    const guid = views.writer()?.guidOf(key - kit().kb);
    return !!guid && !!views.planSettings(shownKey())?.display.byElement[guid];
  };
  // One scene for each callout or copy, used until the model's data is another object.
  const scenes = new Map<string, { data: unknown; scene: Promise<PlanScene> }>();

  return {
    tools: Object.keys(tools),
    // The second hint shows once a corner is set. Square sets none, so both of its hints are the
    // same.
    face: (name) => ({ label: t(tools[name].label), icon: tools[name].icon, hint: t(tools[name].hints[first ? 1 : 0]) }),

    startCallout(id) {
      const known = id && views.now.callouts.find((each) => each.id === id);
      // The rectangle of an existing callout belongs to its parent, so that view is opened before
      // the tool starts.
      if (known) open(known.parent);
      kit().setTool('select');
      kit().setTool('callout');
      edit = known ? known.id : null;
    },
    startCrop: (wanted) => start('crop', wanted),
    startSquare: (wanted) => start('turnline', wanted),
    change,
    viewKey,
    display(keys, setting) {
      const key = shownKey();
      const wanted = views.planOf(key);
      const settings = wanted && views.planSettings(key);
      const w = views.writer();
      if (!wanted || !settings || !w) return;
      // Keys that lead to no GlobalId are dropped, as settings are stored by GlobalId.
      const guids = keys.flatMap((each) => w.guidOf(each - kit().kb) ?? []);
      const hidden = new Set(settings.hiddenGuids);
      for (const guid of guids) {
        // Any setting but hiding brings a hidden element back, null included.
        if (setting === 'hidden') hidden.add(guid);
        else hidden.delete(guid);
      }
      // Hiding leaves the display settings alone, so an element that was faded is still stored as
      // faded while it is hidden.
      change(wanted, setting === 'hidden' ? { hiddenGuids: [...hidden] } : { display: setElements(settings.display, guids, setting), hiddenGuids: [...hidden] });
    },
    calloutInput: () =>
      [...views.now.callouts, ...views.now.copies].flatMap(({ id, name }): SheetInput[] => {
        const key = `callout:${id}`;
        const root = views.rootOf(key);
        // Callouts whose root is not a plan or ceiling plan give no entry.
        const level = root && (root.kind === 'plan' || root.kind === 'rcp') ? views.levelOf(root.ref) : undefined;
        if (!root || !level) return [];
        const scene = () => {
          const { data } = kit().S;
          let known = scenes.get(id);
          // The promise is stored, not its result, so a second request during the build waits for
          // the same scene.
          if (known?.data !== data) scenes.set(id, (known = { data, scene: kit().sceneFor(level.id, root.kind as PlanKind, id) }));
          return known!.scene;
        };
        return [{ ref: id, title: name, look: views.annotationKey(key), scene }];
      }),
    // Offered for keys above `kb` only, and where the view shown is a plan. The way back to the
    // category appears only for an element that has a setting of its own.
    rclick: (key) => (key > kit().kb && views.planOf(shownKey()) ? ['view.halftone', 'view.seethrough', 'view.hidehere', ...(changedHere(key) ? ['view.asusual'] : [])] : []),

    viewRange(level, kind, callout): ViewRange | null {
      const key = (asked = views.keyOf(level, kind, callout));
      const view = views.planSettings(key);
      // Scale 0 means fitting, and is passed on as no scale at all.
      return view && { ...view, scale: view.scale || undefined, turn: view.turnDeg, drawn: (scene) => app.ST.viewLooks?.scene(scene, key) ?? scene };
    },
    scene(scene) {
      // The key set by the last `viewRange`, as the scene does not tell which view it is for. The
      // range and its scene must therefore follow each other without another view between them.
      const key = asked;
      const crop = scene.crop && cropOf([...scene.crop]);
      const cutOut = isCutOut(views, key);
      // Cuts before the callouts and the underlay are added, so those are not clipped here.
      if (crop && cutOut) cropScene(scene, planCorners(pageOfCrop(crop, scene.turn), scene.turn));
      if (cutOut) scene.crop = null; // hidden, not veiled: `drawOverPlan`
      addCallouts(scene, views.annotationKey(key));
      // Scenes built for sheets, or to lie under this one, get no underlay unless they are of the
      // view shown.
      if (key === shownKey()) addUnderlay(scene, key);
    },
    toolChanged() {
      first = at = line = target = null;
      edit = null;
    },
    move(p) {
      if (!(kit().S.tool in tools)) return;
      at = p;
      line = kit().S.tool === 'turnline' ? lineAt(p) : null;
      kit().redrawOverlay();
    },
    click: (p) => tools[kit().S.tool]?.click(p),
    boxes: (tool) => tool !== 'turnline' && !first,
    // True means that the key was used to drop the first corner. With no corner set, false leaves
    // it to the caller.
    escape() {
      if (!first) return false;
      first = null;
      kit().faceChanged();
      return true;
    },
    overlay(overlay) {
      if (kit().S.tool === 'turnline' && line) overlay.lines.push([...line.a, ...line.b]);
      calloutOverlay(overlay);
      cropOverlay(overlay);
    },
  };
}

/// Whether a view shows only what lies in its crop: callouts do, and copies of them. Others veil the rest.
export function isCutOut({ now }: ProjectViews, key: string): boolean {
  let at = key;
  // Goes from copy to source, as a copy may have been made from another copy. A copy of a copy of
  // a callout ends at `callout:` and gives true, one of a plan false. The limit of 60 steps ends a
  // chain that runs in a circle.
  for (let step = 0; step < 60; step++) {
    const copy = now.copies.find(({ id }) => `callout:${id}` === at);
    if (!copy) return at.startsWith('callout:');
    at = copy.of;
  }
  return false;
}

function segmentsOf({ lines, closed }: PlanScene['drafting'][number]): { a: Point; b: Point }[] {
  return lines.flatMap((segs) => {
    // Four numbers make one segment, so eight give two. A closed line gets one more, from its last
    // end to its first start; a single segment has nothing to close.
    const found = Array.from({ length: segs.length / 4 }, (_, i) => ({ a: [segs[i * 4], segs[i * 4 + 1]] as Point, b: [segs[i * 4 + 2], segs[i * 4 + 3]] as Point }));
    return closed && found.length > 1 ? [...found, { a: found[found.length - 1].b, b: found[0].a }] : found;
  });
}

/// Covers what a callout leaves out, with all that is drawn on it there.
export function drawOverPlan(ctx: CanvasRenderingContext2D, view: PlanView, colours: PlanColours, views: ProjectViews, key: string): void {
  const crop = isCutOut(views, key) ? views.planSettings(key)?.crop : null;
  if (!crop) return;
  const { x0, y0, x1, y1 } = pageOfCrop(crop, view.scene.turn);
  // On the page y grows upwards and on the screen downwards, so y1 gives the top edge.
  const [[left, top], [right, bottom]] = [view.pageToScreen([x0, y1]), view.pageToScreen([x1, y0])];
  ctx.beginPath();
  ctx.rect(0, 0, view.w, view.h2);
  ctx.rect(left, top, right - left, bottom - top);
  ctx.fillStyle = colours.sheet;
  // With the rectangle inside the full canvas, the even-odd rule fills what lies between the two
  // and leaves the crop open.
  ctx.fill('evenodd');
  ctx.strokeStyle = colours.ink3;
  ctx.lineWidth = 1;
  ctx.strokeRect(left, top, right - left, bottom - top);
}
