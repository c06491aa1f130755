/// The tools that work on planes in space: choosing the work plane by a face or a line of the plan, and drawing
/// reference planes, lines and solid texts on it, in the plan, in 3D or face-on.

import { distance, segmentDistance, type Point } from '../../../base/plane';
import { acrossPlane, arcPoints, arcThrough, fromPlane, isUpright, toPlane, type Frame, type Vector, planeOfFace } from '../../../base/plane-frame';
import { iconNames } from '../../../shell/icons/icon';
import { classLabel } from '../../core/class-names';
import type { HalvynContext } from '../../core/state';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { createPen } from '../../plan/tools/pen-ui';
import { reading } from '../../plan/tools/reading-ui';
import { apply, invert } from '../../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { wallGeom } from '../../walls/wall-geometry';
import { lenMark } from '../../core/units';
import { modelSpace, type PlanSpace } from '../../plan/plan-space';
import { DrawnIn3D, type Extent } from './drawn-3d-ui';
import { loadFonts } from './fonts-ui';
import { textPolygons } from './glyphs';
import {
  addModelLine, addModelText, addRefPlane, changeModelText, cornersOfRef, curvePoints, CURVES, readModelLines, readModelTexts, readRefPlanes, readWorkPlane, setWorkPlane, TEXT_DEFAULTS,
  type Curve, type ModelLine, type ModelText, type ModelTextChange, type RefPlane, type WorkPlane,
} from './plane-records';
import { levelPlane, onRay, planeOnLine, traceOf, underPlan } from './work-plane';

/**
 * Turns clicks in the plan and in 3D into a choice of work plane, reference planes, model lines
 * and solid texts. Plan points are dropped onto the plane in use and 3D clicks are cast onto it as
 * rays; both become u, v pairs in one shared list, which is written once the tool has enough of
 * them. Reference planes drawn in the plan go another way: their first point waits in the plan's
 * snapping chain. The plane in use is the stored one, or else that of the shown level. Listeners
 * on the canvas stay until dispose is called.
 */
export const WP_TOOLS = ['workplane', 'refplane', 'modelline', 'modeltext'] as const;
type WpTool = (typeof WP_TOOLS)[number];
/**
 * Same order as WP_TOOLS: the extension finds an icon by the index of its tool, so a tool added in
 * one list needs its place in the other.
 */
export const WP_ICONS = iconNames('square-rotated', 'separator-vertical', 'model-line', 'text-size');

const CLICK = 4; // px
/**
 * Points closer than this count as one: it drops repeated clicks, closes a polyline on its first
 * point and turns away reference planes that are too short.
 */
const CLOSE = 1; // mm
const REACH = 10; // px from a line of the plan
const ON = 1; // mm off the work plane that a corner of the model may lie
/**
 * Added on all four sides of an extent, so content 4000 wide gives a plane drawn 6000 wide.
 */
const MARGIN = 1000; // mm
const NEAR = 5000; // mm from the work plane that still counts for its extent

/**
 * What is read back from the model. A null `stored` means that no plane has been set, and the
 * level's plane takes over.
 */
export interface OnPlanes {
  refs: readonly RefPlane[];
  lines: readonly ModelLine[];
  texts: readonly ModelText[];
  stored: WorkPlane | null;
}

/**
 * The options bar edits this object in place, and the tools read it when they write. A change made
 * between two clicks therefore still counts for what is being drawn.
 */
export interface PlaneSettings {
  lineKind: Curve;
  refName: string;
  refH: number;
  text: string;
  height: number;
  depth: number;
}

export interface WorkPlanes {
  extension: DrawExtension;
  settings: PlaneSettings;
  here(): OnPlanes;
  plane(): WorkPlane | null;
  planeLabel(plane?: WorkPlane | null): string;
  space(): PlanSpace | null;
  extent(F: Frame): Extent;
  /// Draws on the work plane; false when it was refused.
  line(kind: Curve, pts: readonly Point[], closed: boolean): boolean;
  ref(p: Point, q: Point): boolean;
  textAt(uv: Point): Promise<void>;
  retext(text: ModelText, change: ModelTextChange): Promise<void>;
  lookAt(): void;
  dispose(): void;
}

/**
 * `kit` is a function and is asked again at each use, so no handler works on an old one. Calling
 * this adds listeners to the canvas at once, so each call needs its own dispose.
 */
export function workPlanes(app: HalvynContext, kit: () => DrawKit, faceOn: (tool: 'line' | 'polyline' | 'arc' | 'text') => void): WorkPlanes {
  const { t, ST } = app;
  const { viewer } = ST;
  const settings: PlaneSettings = { lineKind: 'line', refName: '', refH: 3000, text: '', height: TEXT_DEFAULTS.height, depth: TEXT_DEFAULTS.depth };
  const none: OnPlanes = { refs: [], lines: [], texts: [], stored: null };
  const here = reading(kit, (w): OnPlanes => ({ refs: readRefPlanes(w), lines: readModelLines(w), texts: readModelTexts(w), stored: readWorkPlane(w) }), none);
  const in3d = new DrawnIn3D(viewer);
  // Replaced by a new array at each change, never altered in place; finish relies on this to keep
  // the old points after clearing.
  let pts: Point[] = []; // of the plane
  let hover: Point | null = null; // in plan
  let press: { x: number; y: number } | null = null;

  // Null while a tool from elsewhere is active, which is how the handlers below know to keep out.
  const tool = (): WpTool | null => WP_TOOLS.find((each) => each === kit().S.tool) ?? null;
  // Null only when nothing is stored and no level is shown.
  const plane = (): WorkPlane | null => here().stored ?? (kit().level ? levelPlane(kit().level!) : null);
  const storey = () => kit().storeyMatrix(kit().S.level);
  // Shows the error and gives false, so that a caller can refuse and report in one return.
  const bad = (key: string) => (app.status(t(key), true), false);
  const planeLabel = (wp = plane()): string => {
    if (!wp) return '';
    const level = kit().S.data?.levels.find(({ guid }) => guid === wp.ref);
    // Levels and reference planes are looked up by guid, so a new name shows at once. The stored
    // label serves when the guid is no longer found, and for planes taken from a face or a line.
    const name = wp.kind === 'level' ? (level?.name ?? wp.label) : wp.kind === 'reference' ? (here().refs.find(({ guid }) => guid === wp.ref)?.name ?? wp.label) : wp.label;
    return t(`wp.kind.${wp.kind}`, { name });
  };
  const space = () => {
    const entry = app.cur();
    return entry ? modelSpace(viewer, entry) : null;
  };
  // Goes back through the storey's matrix and drops the height, so points above one another land
  // on the same plan point. Null when the matrix has no inverse.
  const toPlan = (p: Vector): Point | null => {
    const back = invert(storey() ?? []);
    return back ? (apply(back, ...(p as [number, number, number])).slice(0, 2) as Point) : null;
  };

  // Writing

  const use = (next: WorkPlane): boolean => {
    // The selection is handed over as it stands, so that choosing a plane does not change it. The
    // options and the 3D view are refreshed even after a refusal, which puts the choice field back
    // to the plane in force.
    const set = kit().commit(setWorkPlane(next), { label: planeLabel(next), verb: t('wp.verb.set'), select: kit().selectedKeys() });
    if (set) app.status(t('wp.set', { name: planeLabel(next) }), false, true);
    options.refresh();
    refresh3d();
    return !!set;
  };
  const line = (kind: Curve, points: readonly Point[], closed: boolean): boolean =>
    !!kit().commit(addModelLine({ frame: plane()!.frame, kind, pts: points, closed }), { label: t('wp.line'), verb: t('model.verb.drew') });
  const putRef = (frame: Frame | null, length: number, base: number): boolean => {
    const { level, commit } = kit();
    // A null frame is planeOnLine's answer to a line that is too short, so it shares the message
    // with the length test.
    if (!frame || length < CLOSE || !level) return bad('model.err.wp.short');
    const spec = { storey: level.guid, frame, length, height: settings.refH, base, name: settings.refName, baseName: t('wp.ref.base') };
    const made = commit(addRefPlane(spec), { label: t('wp.ref'), verb: t('model.verb.drew') });
    // Cleared only after a successful write: the next plane does not take the same name, and a
    // refused one keeps what was typed.
    if (made) settings.refName = '';
    options.refresh();
    return !!made;
  };
  // The new plane stands across the work plane, with its base half its height back from the drawn
  // line: a height of 3000 gives a base of -1500. A height of 0 counts as 3000 for this base.
  const ref = (p: Point, q: Point) => putRef(acrossPlane(plane()!.frame, p, q), distance(p, q), -(settings.refH || 3000) / 2);

  // Gives nothing when the fonts fail to load. Characters without a glyph are only reported and
  // the rest is still made, so callers also have to test for an empty list of polygons.
  const polygons = async (text: string, height: number) => {
    const fonts = await loadFonts().catch(() => null);
    if (!fonts) return void bad('wp.font.failed');
    const made = textPolygons(fonts, text, { height });
    if (made.missing.length) app.status(t('wp.font.missing', { chars: made.missing.join(' ') }), true);
    return made;
  };
  const textAt = async (uv: Point) => {
    const text = settings.text.trim();
    // Taken before the wait for the fonts, so the text lands on the plane that was clicked even if
    // another one is chosen meanwhile.
    const frame = plane()?.frame;
    if (!text || !frame) return void bad('model.err.wp.text');
    const made = await polygons(text, settings.height);
    if (!made?.polys.length) return;
    const { height, depth } = settings;
    kit().commit(addModelText({ frame, at: uv, text, font: TEXT_DEFAULTS.font, height, depth, polys: made.polys, width: made.width }), { label: t('wp.text'), verb: t('model.verb.placed') });
  };
  // The outlines depend on both text and height, so they are made anew for any change, with the
  // old value where the change names none. A text of blanks is refused, not stored.
  const retext = async (old: ModelText, change: ModelTextChange) => {
    const text = (change.text ?? old.text).trim();
    if (!text) return void bad('model.err.wp.text');
    const made = await polygons(text, change.height ?? old.height);
    if (!made?.polys.length) return;
    kit().commit(changeModelText(old.guid, { ...change, text, polys: made.polys, width: made.width }), { label: t('wp.text'), verb: t('model.verb.changed'), select: [kit().kb + old.id] });
  };

  // Points of the work plane

  const chain = () => {
    // the plan's own snapping and typed lengths go from the last point
    const F = plane()?.frame;
    // Seen from above, an upright plane squeezes its points onto one line, so it gets an empty
    // chain. This has to run after each change of the points, or snapping and typed lengths would
    // start from an old one.
    kit().S.chain = F && !isUpright(F) ? pts.map(([u, v]) => toPlan(fromPlane(F, u, v))).filter((p) => p !== null) : [];
  };
  const clear = () => {
    pts = [];
    chain();
    kit().faceChanged();
  };
  // The points are set aside and the list is emptied before anything is written, so a refused
  // write leaves no half-drawn line behind. Too few points, fewer than 3 for an arc or 2
  // otherwise, write nothing.
  const finish = (closed: boolean) => {
    const points = pts;
    clear();
    if (tool() === 'refplane') ref(points[0], points[1]);
    else if (points.length >= (settings.lineKind === 'arc' ? 3 : 2)) line(settings.lineKind, points, closed);
  };
  const addPoint = (uv: Point | null) => {
    if (!uv) return;
    // A text needs a single point and never enters the list.
    if (tool() === 'modeltext') return void textAt(uv);
    const last = pts.at(-1);
    // The second click of a double click falls on the last point and is dropped here.
    if (last && distance(last, uv) < CLOSE) return;
    // After (0, 0), (4000, 0) and (4000, 3000), a click at (0, 0.5) is 0.5 from the start and
    // closes the polyline. The start is not added again; only the flag tells that it is closed.
    if (tool() === 'modelline' && settings.lineKind === 'polyline' && pts.length > 2 && distance(pts[0], uv) < CLOSE) return finish(true);
    pts = [...pts, uv];
    // The reference plane is tested first because lineKind keeps its value from the line tool. A
    // polyline has no count and ends by a closing click or by Enter.
    const enough = tool() === 'refplane' || settings.lineKind === 'line' ? 2 : settings.lineKind === 'arc' ? 3 : Infinity;
    if (pts.length >= enough) finish(false);
    else {
      chain();
      kit().faceChanged();
    }
  };

  // The plan

  const pen = createPen(kit, (p) => {
    const matrix = storey();
    const F = plane()?.frame;
    if (!matrix || !F) return;
    if (tool() === 'refplane') {
      // in the plan, a reference plane stands upright on the line that is drawn
      const { S } = kit();
      // The first point is kept as a plan point in the chain, not in the list of plane points,
      // because this plane does not depend on the work plane's own coordinates.
      const from = S.chain[0];
      if (!from) S.chain = [p];
      else {
        // Emptied before the write, so the next click starts a new plane even when this one was
        // refused.
        S.chain = [];
        const upright = planeOnLine(matrix, from, p);
        putRef(upright, distance(from, p), 0);
      }
      return kit().faceChanged();
    }
    // A plan point fixes no height on an upright plane, so drawing goes on in the face-on view
    // instead.
    if (isUpright(F)) return openFaceOn();
    addPoint(underPlan(F, matrix, p));
  });

  // `plane` is set only for a reference plane, whose own frame is then used. `ref` is empty for a
  // grid line.
  interface PlanLine {
    a: Point;
    b: Point;
    label: string;
    ref: string;
    plane?: RefPlane;
  }
  const planLines = (): PlanLine[] => {
    const { wallsHere, pv } = kit();
    const flat = (p: Vector) => toPlan(p);
    const { refs, lines } = here();
    // both faces of a wall: what is drawn on one is seen from there
    const found: PlanLine[] = wallsHere.filter(({ bulge }) => !bulge).flatMap((wall) => {
      const g = wallGeom(wall);
      return [1, -1].map((side) => {
        // planeOnLine turns the normal to one side of the direction from a to b. The ends are
        // swapped for one of the two faces, so that their normals point opposite ways.
        const [a, b] = [g.at(0, (side * wall.t) / 2), g.at(g.L, (side * wall.t) / 2)];
        return { ...(side > 0 ? { a: b, b: a } : { a, b }), label: classLabel('IfcWall'), ref: wall.guid };
      });
    });
    for (const { a, b } of pv.scene.grids) found.push({ a, b, label: t('wp.pick.grid'), ref: '' });
    for (const each of refs) {
      const [a, b] = traceOf(each).map(flat);
      // A trace that shrinks to a point in plan gives no line to pick.
      if (a && b && distance(a, b) > CLOSE) found.push({ a, b, label: each.name, ref: each.guid, plane: each });
    }
    for (const each of lines.filter(({ kind }) => kind !== 'arc')) {
      const points = curvePoints(each).map(([u, v]) => flat(fromPlane(each.frame, u, v)));
      // Each stretch of a polyline can be picked by itself. As the slice drops the first point,
      // points[i] is the one before b.
      points.slice(1).forEach((b, i) => {
        const a = points[i];
        if (a && b && distance(a, b) > CLOSE) found.push({ a, b, label: t('wp.line'), ref: each.guid });
      });
    }
    return found;
  };
  const lineUnder = (p: Point): PlanLine | null => {
    // Converted from pixels at each call, so the reach on screen stays the same at any zoom.
    const reach = kit().pv.pxToMm(REACH);
    // The sort is stable: at equal distance the order of planLines decides, with walls before
    // grids, reference planes and model lines.
    const near = planLines().map((each) => ({ each, d: segmentDistance(p, each.a, each.b) })).filter(({ d }) => d <= reach).sort((x, y) => x.d - y.d);
    return near[0]?.each ?? null;
  };
  const takeLine = (p: Point) => {
    const found = lineUnder(p);
    const matrix = storey();
    // A click away from every line is the way back to the level's plane.
    if (!found || !matrix) return kit().level ? use(levelPlane(kit().level!)) : false;
    const { a, b, label: name, ref: from, plane: own } = found;
    // A reference plane may lean, so its own frame is kept; any other line gets an upright plane.
    const frame = own?.frame ?? planeOnLine(matrix, a, b);
    return frame ? use({ kind: own ? 'reference' : 'line', ref: from || '-', label: name, frame }) : false;
  };

  // 3D

  const faceAt = (x: number, y: number) => {
    const own = space();
    const found = viewer.measureAt(x, y);
    // Nine numbers are the three corners of one triangle; with fewer there is no plane to find.
    if (!own || !found?.face || found.face.tris.length < 9) return null;
    const model = (p: readonly number[]): Vector => apply(own.fromViewer, p[0], p[1], p[2]);
    // The flat list is cut into threes: 18 numbers make 6 corners, each moved into model space.
    const tris = Array.from({ length: found.face.tris.length / 3 }, (_, i) => model(found.face!.tris.slice(i * 3, i * 3 + 3))).flat();
    const frame = planeOfFace(tris, model(found.point), model(viewer.camera.position.toArray()));
    // The triangles go back in viewer coordinates, because the highlight hands them straight to
    // the viewer.
    return frame && { frame, key: found.key, tris: found.face.tris };
  };
  const uvAt = (x: number, y: number): Point | null => {
    const own = space();
    const F = plane()?.frame;
    if (!own || !F) return null;
    const model = (p: readonly number[]): Vector => apply(own.fromViewer, p[0], p[1], p[2]);
    const corner = viewer.measureAt(x, y);
    // A snapped corner wins over the ray if it lies on the plane: 0.4 off is taken as it is, 300
    // off falls through to the ray, which would otherwise be replaced by a point that is not on
    // the plane.
    if (corner && corner.snap !== 'face') {
      const [u, v, w] = toPlane(F, model(corner.point));
      if (Math.abs(w) <= ON) return [u, v];
    }
    const { o, d } = viewer.sceneRay(x, y);
    const from = model(o);
    // The matrix may also shift, so a direction cannot be sent through it alone. Two points of the
    // ray are converted and subtracted. The result need not have length 1.
    const to = model(o.map((value, i) => value + d[i]));
    const uv = onRay(F, from, to.map((value, i) => value - from[i]) as unknown as Vector);
    // Free points are rounded to whole mm, 1234.4 to 1234; snapped corners above keep their exact
    // place.
    return uv && [Math.round(uv[0]), Math.round(uv[1])];
  };
  const click3d = (x: number, y: number) => {
    if (tool() !== 'workplane') return addPoint(uvAt(x, y));
    const found = faceAt(x, y);
    if (!found) return void bad('wp.pick.noface');
    // Present for sure: faceAt finds nothing without a current entry.
    const entry = app.cur()!;
    // Viewer keys are shifted per model: key 1042 with a keyBase of 1000 is element 42. A hit
    // without a key still gives a plane, with a general label and '-' as its ref.
    const id = found.key === null ? null : found.key - entry.model.keyBase;
    const cls = id === null ? '' : entry.ifc.className(id);
    use({ kind: 'face', ref: (id !== null && kit().writer().guidOf(id)) || '-', label: cls ? classLabel(cls) : t('wp.pick.face'), frame: found.frame });
  };
  const marks = (x: number, y: number) => {
    // Off any face the list is empty, which takes away the last highlight.
    if (tool() === 'workplane') return viewer.setMeasureOverlay({ faces: [faceAt(x, y)?.tris ?? []].filter(({ length }) => length) });
    const F = plane()?.frame;
    const own = space();
    const uv = uvAt(x, y);
    if (!F || !own || !uv) return viewer.setMeasureOverlay({});
    const seen = ([u, v]: Point) => apply(own.toViewer, ...(fromPlane(F, u, v) as [number, number, number]));
    // The pointer counts as the next click, so an arc bends as soon as two points are set.
    const points = drawing([...pts, uv]).map(seen);
    viewer.setMeasureOverlay({ lines: points.slice(1).map((p, i) => [points[i], p] as const), points: pts.map(seen), hover: { point: seen(uv) } });
  };
  /// What would be drawn through some points, in the plane.
  const drawing = (points: readonly Point[]): readonly Point[] => {
    // Serves both views, with plane points in 3D and plan points in the overlay. Where three
    // points give no arc, they are joined straight.
    const arc = tool() === 'modelline' && settings.lineKind === 'arc' && points.length === 3 ? arcThrough(points[0], points[1], points[2]) : null;
    return arc ? arcPoints(arc, 20) : points;
  };
  // One object for the whole life of the tools: comparing with it tells whether the viewer's
  // placing is ours, so follow never clears that of another tool.
  const placing = { move: (_: unknown, event: PointerEvent) => marks(event.clientX, event.clientY) };
  const follow = () => {
    if (tool()) viewer.placing = placing;
    else if (viewer.placing === placing) {
      viewer.placing = null;
      viewer.setMeasureOverlay({});
    }
  };
  const down = (event: PointerEvent) => {
    // Any other press sets null, so the release after it cannot count as a click.
    press = viewer.placing === placing && !viewer.measuring && event.button === 0 ? { x: event.clientX, y: event.clientY } : null;
  };
  const up = (event: PointerEvent) => {
    const from = press;
    press = null;
    // Moving from (100, 100) to (103, 102) is 3.6 px and still a click; 5 px is a drag.
    if (from && Math.hypot(event.clientX - from.x, event.clientY - from.y) <= CLICK) click3d(event.clientX, event.clientY);
  };
  // dispose has to pass the same capture flag, or this listener would stay on the canvas.
  viewer.canvas.addEventListener('pointerdown', down, true);
  viewer.canvas.addEventListener('pointerup', up);

  const extent = (F: Frame): Extent => {
    const own = space();
    const { lines, refs } = here();
    const points: Point[] = [];
    const { min, max } = viewer.box;
    // The bits of i choose min or max per axis: 5 is 101 in binary, so max x, min y and max z.
    const corners = own && !viewer.box.isEmpty() ? [0, 1, 2, 3, 4, 5, 6, 7].map((i) => apply(own.fromViewer, i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z)) : [];
    for (const p of corners) points.push(toPlane(F, p).slice(0, 2) as unknown as Point);
    // Lines and reference planes count only near the plane, whereas the corners of the model's box
    // above count at any distance.
    for (const p of [...lines.flatMap((each) => curvePoints(each).map(([u, v]) => fromPlane(each.frame, u, v))), ...refs.flatMap(cornersOfRef)]) {
      const [u, v, w] = toPlane(F, p);
      if (Math.abs(w) <= NEAR) points.push([u, v]);
    }
    if (!points.length) return { u0: -NEAR, v0: -NEAR, u1: NEAR, v1: NEAR };
    const [us, vs] = [points.map(([u]) => u), points.map(([, v]) => v)];
    return { u0: Math.min(...us) - MARGIN, v0: Math.min(...vs) - MARGIN, u1: Math.max(...us) + MARGIN, v1: Math.max(...vs) + MARGIN };
  };
  const refresh3d = () => {
    // The work plane and the reference planes show only while one of these tools is active; model
    // lines stay visible.
    const wp = tool() ? plane() : null;
    const { lines, refs } = here();
    in3d.show(space(), { lines, refs: tool() ? refs : [], work: wp && { frame: wp.frame, extent: extent(wp.frame) } });
  };

  const lookAt = () => {
    const wp = plane();
    const own = space();
    if (!wp || !own) return;
    const F = wp.frame;
    ST.modelUi!.need3d();
    const { u0, v0, u1, v1 } = extent(F);
    const { camera, controls } = viewer;
    const seen = (p: Vector) => apply(own.toViewer, ...(p as [number, number, number]));
    // Half the larger side over the tangent of half the field of view, with a tenth to spare;
    // dividing by 360 halves the angle and turns degrees into radians. For 10000 at 60 degrees:
    // 5000 / 0.577 = 8660, times 1.1 is about 9526.
    const far = (Math.max(u1 - u0, v1 - v0) / 2 / Math.tan((camera.fov * Math.PI) / 360)) * 1.1;
    const middle: Point = [(u0 + u1) / 2, (v0 + v1) / 2];
    const level = Math.abs(F.n[2]) > 0.999 ? far * 1e-4 : 0; // never straight along the camera's up
    viewer.onUserMove?.();
    controls.target.fromArray(seen(fromPlane(F, ...middle)));
    camera.position.fromArray(seen(fromPlane(F, middle[0], middle[1] - level, far)));
    camera.near = Math.max(far / 1e6, 0.01);
    // Only ever raised, so that what was visible before is not cut off.
    camera.far = Math.max(camera.far, (far / 1000) * 20);
    // three.js takes up new near and far values only through this call.
    camera.updateProjectionMatrix();
    controls.jumped = true;
    controls.update();
    viewer.render();
    app.status(t('wp.looking', { name: planeLabel(wp) }));
  };

  // The options bar

  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, text } = fieldsOf(settings);
    const wp = plane();
    const look: OptionField[] = [
      { kind: 'button', id: 'look', label: t('wp.look'), run: lookAt },
      { kind: 'button', id: 'face', label: t('wp.faceon'), run: () => openFaceOn() },
    ];
    switch (tool()) {
      case 'workplane': {
        // Written as kind and guid, the same form as `now` below, so the plane in use finds its
        // own entry.
        const levels = (kit().S.data?.levels ?? []).map((each) => [`level ${each.guid}`, t('wp.kind.level', { name: each.name })] as const);
        const refs = here().refs.map((each) => [`reference ${each.guid}`, t('wp.kind.reference', { name: each.name })] as const);
        const now = wp ? `${wp.kind} ${wp.ref}` : '';
        // A plane from a face or a line is in neither list and gets an entry of its own, or the
        // field would have nothing to show. Choosing that entry changes nothing.
        const own = [...levels, ...refs].some(([value]) => value === now) || !wp ? [] : [[now, planeLabel(wp)] as const];
        const set = (value: string) => {
          const level = kit().S.data?.levels.find(({ guid }) => value === `level ${guid}`);
          const found = here().refs.find(({ guid }) => value === `reference ${guid}`);
          if (level) use(levelPlane(level));
          else if (found) use({ kind: 'reference', ref: found.guid, label: found.name, frame: found.frame });
        };
        return [{ kind: 'choice', id: 'plane', label: t('wp.plane'), value: now, choices: [...own, ...levels, ...refs], set }, ...look];
      }
      case 'refplane':
        return [text('refName', t('prop.name'), t('wp.ref.free')), length('refH', t('struct.height'), 0)];
      case 'modelline':
        return [choice('lineKind', t('wp.curve'), CURVES.map((kind) => [kind, t(`wp.curve.${kind}`)])), { kind: 'note', id: 'on', label: planeLabel(wp) }, ...look];
      default:
        return [text('text', t('wp.text')), length('height', t('struct.height')), length('depth', t('wp.depth')), { kind: 'note', id: 'on', label: planeLabel(wp) }, ...look];
    }
  });
  const standsUpright = () => {
    const F = plane()?.frame;
    return !!F && isUpright(F);
  };
  // Any tool but the text tool opens the face-on view with the current kind of line.
  const openFaceOn = () => faceOn(tool() === 'modeltext' ? 'text' : settings.lineKind);
  const hint = (name: string): string => {
    const upright = standsUpright();
    switch (name) {
      case 'workplane':
        return t('wp.hint.workplane');
      case 'refplane':
        // The first point waits in the chain when drawn in the plan and in `pts` when drawn in 3D,
        // so both are asked.
        return t(kit().S.chain.length || pts.length ? 'wp.hint.ref2' : 'wp.hint.ref');
      case 'modeltext':
        return t(upright ? 'wp.hint.upright' : 'wp.hint.text');
      default:
        if (upright) return t('wp.hint.upright');
        // With 0, 1 and 2 points set, this asks for the texts arc1, arc2 and arc3.
        if (settings.lineKind === 'arc') return t(`wp.hint.arc${Math.min(pts.length, 2) + 1}`);
        return t(`wp.hint.${settings.lineKind === 'polyline' ? 'poly' : 'line'}${pts.length ? 2 : ''}`);
    }
  };

  const extension: DrawExtension = {
    tools: [...WP_TOOLS],
    face(name) {
      const at = WP_TOOLS.indexOf(name as WpTool);
      return { label: t(`wp.tool.${name}`), icon: WP_ICONS[at], hint: hint(name), options: options.element };
    },
    refresh() {
      if (tool()) options.refresh();
      refresh3d();
    },
    toolChanged() {
      pts = [];
      hover = null;
      pen.rest();
      follow();
      if (tool()) options.refresh();
      refresh3d();
      // the plan shows no more than the edge of an upright plane
      if ((tool() === 'modelline' || tool() === 'modeltext') && standsUpright()) openFaceOn();
    },
    move(p, event) {
      if (!tool()) return;
      hover = p;
      // The work plane tool picks by the bare pointer position, so the pen, with its snapping,
      // stays out of it.
      if (tool() !== 'workplane') pen.move(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      if (tool() === 'workplane') takeLine(p);
      else pen.click(p, event);
    },
    typed: (character) => tool() !== 'workplane' && pen.typed(character),
    key(event, key) {
      if (event.type !== 'keydown') return false;
      // Enter ends an open polyline; true tells the caller that the key was used.
      if (key === 'enter' && tool() === 'modelline' && settings.lineKind === 'polyline' && pts.length > 1) return (finish(false), true);
      if (key !== 'backspace' || !pts.length) return false;
      pts = pts.slice(0, -1);
      chain();
      kit().faceChanged();
      return true;
    },
    escape() {
      // With nothing drawn, false leaves the key to others.
      if (!pts.length && !kit().S.chain.length) return false;
      clear();
      return true;
    },
    scene(scene) {
      const { kb } = kit();
      const flat = (points: readonly Vector[]): number[][] => {
        const plan = points.map(toPlan);
        // A stretch is left out when either of its ends has no plan point.
        return plan.slice(1).flatMap((p, i) => (plan[i] && p ? [[...plan[i], ...p]] : []));
      };
      const { refs, lines } = here();
      for (const each of lines.filter((one) => one.storey === kit().S.level)) scene.symbols.push({ key: kb + each.id, lines: flat(curvePoints(each).map(([u, v]) => fromPlane(each.frame, u, v))) });
      for (const each of refs.filter((one) => one.storey === kit().S.level)) scene.symbols.push({ key: kb + each.id, dashed: flat(traceOf(each)) });
    },
    overlay(overlay) {
      if (!tool()) return;
      if (tool() === 'workplane') {
        const found = hover && lineUnder(hover);
        if (found) overlay.lines.push([...found.a, ...found.b]);
        return;
      }
      pen.overlay(overlay);
      const to = pen.aim;
      const { S, units } = kit();
      // The chain stays empty on an upright plane, so no preview is drawn for it here.
      if (!to || !S.chain.length) return;
      const all = drawing([...S.chain, to]);
      for (const [i, p] of all.slice(1).entries()) overlay.lines.push([...all[i], ...p]);
      overlay.points.push(...S.chain);
      // Measures only the stretch from the last point to the aim, not the whole line.
      overlay.hud = { p: to, text: lenMark(distance(S.chain[S.chain.length - 1], to), units) };
    },
  };

  return {
    extension, settings, here, plane, planeLabel, space, extent, line, ref, textAt, retext, lookAt,
    dispose() {
      viewer.canvas.removeEventListener('pointerdown', down, true);
      viewer.canvas.removeEventListener('pointerup', up);
      in3d.dispose();
    },
  };
}
