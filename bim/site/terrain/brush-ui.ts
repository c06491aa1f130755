/// Shaping the ground by hand, in the plan and in the 3D view. A stroke is one undo step; what it dug and piled up is
/// counted while the tool is in hand. Ground under pads and paving stays.

import { brushed, dabsAlong, inside, near, refined, strokeCutFill, type BrushMode, type Surface } from '../../../engines/terrain';
import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { apply, applyDir, pointThrough, type Vec3 } from '../../ifc/geometry/math';
import type { HalvynContext } from '../../core/state';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { modelSpace, type PlanSpace } from '../../plan/plan-space';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import type { ModelWriter } from '../../write/writer';
import { heightMark, type Ground } from './ground-here-ui';
import { toWorld } from './ground-tools-ui';
import { readHardscape } from './hardscape';
import { finishedSurface, groundSurface, readTerrain, shapeTerrain, type Terrain } from './terrain';

const [brushIcon] = iconNames('shovel');

const MODES: readonly BrushMode[] = ['raise', 'lower', 'smooth', 'flatten', 'slope'];
const DAB = 0.4; // of the radius, between two dabs
const CLICK = 4; // px
const MOVED = 0.5; // mm by which a pad's grading has changed a point that it holds
/**
 * With a radius of 3000 mm the stroke asks for ground refined to 3000 / 5 = 600 mm.
 */
const FINE = 5; // points across half the brush

/// Whether a point must stay where it is: in the grading of a pad, or under paving.
export function lockedBy(w: ModelWriter, terrain: Terrain, ground: Surface): (x: number, y: number) => boolean {
  const finished = finishedSurface(w, terrain);
  const paved = readHardscape(w).filter(({ points }) => points.length > 2);
  return (x, y) => {
    // When no grading applies, the finished surface is the very same object as the ground, and the
    // two lookups for each point are spared.
    const [after, before] = finished === ground ? [0, 0] : [finished.elevationAt(x, y), ground.elevationAt(x, y)];
    // A point off either surface has no height to compare, so only paving can hold it. A pad that
    // takes 1000 mm to 1000.4 leaves the point free; 1000.6 holds it.
    return (after !== null && before !== null && Math.abs(after - before) > MOVED) || paved.some(({ points }) => inside(points, x, y));
  };
}

export function brushTool(app: HalvynContext, kit: () => DrawKit, ground: Ground): DrawExtension {
  const { t } = kit();
  // Lengths are in millimetres. The options write into this object and the strokes read it, so it
  // must stay the same object.
  const settings = { mode: 'raise' as BrushMode, r: 3000, amount: 300, z: 0, z2: 0, in3d: false };
  const total = { cut: 0, fill: 0 };
  let from: Point | null = null; // where a slope begins, in the world
  let at: Point | null = null; // in the plan
  let path: Point[] | null = null;

  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, flag } = fieldsOf(settings);
    const { mode } = settings;
    // The setter is replaced below because 3D may be refused: the switch takes what set3d answers,
    // not what was asked for.
    const in3d = flag('in3d', t('res.br.3d')) as Extract<OptionField, { kind: 'switch' }>;
    return [
      choice('mode', t('res.br.mode'), MODES.map((each) => [each, t(`res.br.mode.${each}`)])),
      length('r', t('res.br.size'), 100),
      ...(mode === 'raise' || mode === 'lower' ? [length('amount', t('res.br.amount'))] : []),
      ...(mode === 'flatten' || mode === 'slope' ? [length('z', t('res.br.z'), -Infinity)] : []),
      ...(mode === 'slope' ? [length('z2', t('res.br.z2'), -Infinity)] : []),
      { ...in3d, set: (on: boolean) => void (settings.in3d = set3d(on)) },
      { kind: 'note', id: 'total', label: t('res.br.total', { cut: total.cut.toFixed(2), fill: total.fill.toFixed(2) }) },
    ];
  });

  /// Dabs, or the two ends of a slope, in the world.
  const stroke = (dabs: readonly Point[]): void => {
    const { commit, status } = kit();
    const w = kit().writer();
    const terrain = readTerrain(w);
    if (!terrain) return status(t('res.err.noterrain'), true);
    const { mode, r } = settings;
    const before = groundSurface(terrain);
    // For a slope the dabs are just its two ends. The points between them serve to refine and to
    // count, while the brush itself gets the ends.
    const covered = mode === 'slope' ? dabsAlong(dabs, r * DAB) : dabs;
    const surface = refined(before, covered, r, r / FINE);
    const held = lockedBy(w, terrain, before);
    // The surface keeps X and Y relative to its origin, and the lock asks in world coordinates, so
    // the origin is added back.
    const heights = brushed(surface, { ...settings, dabs }, (v) => held(surface.X[v] + surface.ox, surface.Y[v] + surface.oy));
    if (!heights.size) return status(t('res.br.none'), true);
    const edits = [...heights].map(([i, z]) => ({ i, z }));
    if (!commit(shapeTerrain(terrain.guid, { surface, edits }), { label: t('res.brush'), verb: t('model.verb.changed') })) return undefined;
    // Neighbouring dabs overlap. The set keeps a triangle that several of them reach from being
    // counted more than once.
    const triangles = new Set(covered.flatMap(([x, y]) => near(surface, x, y, 2 * r).triangles));
    const { cut, fill } = strokeCutFill(surface, (v) => heights.get(v) ?? surface.Z[v], triangles);
    // From cubic millimetres to cubic metres: 2.5e9 is shown as 2.50. A refused commit has
    // returned before this, so the totals hold only what was written.
    total.cut += cut / 1e9;
    total.fill += fill / 1e9;
    options.refresh();
    return undefined;
  };
  const clicked = (world: Point) => {
    if (settings.mode !== 'slope') return stroke([world]);
    if (!from) {
      from = world;
      kit().faceChanged();
      return kit().status(t('res.br.slope2'));
    }
    // The start is cleared before the stroke runs, so that a stroke that fails does not leave half
    // a slope waiting for its end.
    const ends = [from, world];
    from = null;
    kit().faceChanged();
    return stroke(ends);
  };
  // A slope takes the first and last point and ignores the way between. Other modes are laid out
  // anew, 1200 mm apart at a radius of 3000.
  const dragged = (points: readonly Point[]) => (settings.mode === 'slope' ? stroke([points[0], points[points.length - 1]]) : stroke(dabsAlong(points, settings.r * DAB)));

  // In the 3D view

  let space: PlanSpace | null = null;
  // Null while no stroke is under way; the handlers tell a stroke from a mere hover by this.
  let hits: Vec3[] | null = null;
  let hit: Vec3 | null = null;
  const { viewer } = app.ST;
  const groundHit = (event: PointerEvent): Vec3 | null => {
    const { surface } = ground();
    if (!surface || !space) return null;
    const { o, d } = viewer.sceneRay(event.clientX, event.clientY);
    // The origin goes through the whole matrix, the direction without its translation; the hit is
    // then in the world, as the ground is.
    return meet(surface, apply(space.fromViewer, ...o), applyDir(space.fromViewer, d));
  };
  const drawCircle = () => {
    const { surface } = ground();
    if (!settings.in3d || !space || !surface) return;
    const { toViewer } = space;
    const there = (x: number, y: number, z: number) => apply(toViewer, x, y, z);
    // The ring follows the ground 30 mm above it, so that the surface does not cover it. Beyond
    // the edge it keeps the height of the hit.
    const ring = hit ? circle([hit[0], hit[1]], settings.r).map(([x, y]) => there(x, y, (surface.elevationAt(x, y) ?? hit![2]) + 30)) : [];
    const way = (hits ?? []).map(([x, y, z]) => there(x, y, z + 40));
    // Every other side of the ring is left out, which makes 24 dashes of 48 sides. Without a hit
    // the list is empty and the old ring disappears.
    viewer.setMeasureOverlay({ lines: [...ring.map((p, i) => [p, ring[(i + 1) % ring.length]] as const).filter((_, i) => i % 2 === 0), ...way.slice(1).map((p, i) => [way[i], p] as const)] });
  };
  const pointer3d = (event: PointerEvent) => {
    // A move reports no button of its own, so only presses and releases are tested for the main
    // one.
    if (event.type !== 'pointermove' && event.button !== 0) return;
    const found = groundHit(event);
    if (event.type === 'pointerdown') {
      if (!found) return; // the view turns
      hits = [found];
      // With the pointer captured, the release arrives here even when it happens outside the
      // canvas, and the stroke can end.
      viewer.canvas.setPointerCapture(event.pointerId);
    } else if (event.type === 'pointermove') {
      hit = found;
      const last = hits?.at(-1);
      // Points closer than half a dab, 600 mm at a radius of 3000, are dropped, and a path stops
      // growing at 4000.
      if (found && last && hits!.length < 4000 && Math.hypot(found[0] - last[0], found[1] - last[1]) >= (settings.r * DAB) / 2) hits!.push(found);
    }
    // nothing else under the pointer is meant, unless the view is being turned
    if (hits || (found && !event.buttons && event.type === 'pointermove')) event.stopImmediatePropagation();
    if (event.type === 'pointerup' && hits) {
      const points = [...hits, ...(found ? [found] : [])].map(([x, y]): Point => [x, y]);
      // Here a click is judged on the ground, not in pixels: a path that stays within half a dab
      // of its start counts as one.
      const long = points.some((p) => distance(p, points[0]) >= (settings.r * DAB) / 2);
      hits = null;
      if (long) dragged(points);
      else clicked(points[0]);
    }
    drawCircle();
  };
  const EVENTS = ['pointerdown', 'pointermove', 'pointerup'] as const;
  const set3d = (on: boolean): boolean => {
    // Listeners go first in either case, so switching off and switching on again share this path.
    // The capture flag must match the one used for adding, or they would stay.
    for (const name of EVENTS) viewer.canvas.removeEventListener(name, pointer3d, true);
    hits = hit = null;
    const entry = app.cur();
    space = on && entry ? modelSpace(viewer, entry) : null;
    if (!space) {
      if (on) kit().status(t('res.br.3d.need'), true);
      // The setting still has its old value here, as callers assign the result afterwards. An
      // overlay is thus cleared only if this tool had been showing in 3D.
      if (settings.in3d) viewer.setMeasureOverlay({});
      return false;
    }
    app.ST.modelUi!.need3d();
    for (const name of EVENTS) viewer.canvas.addEventListener(name, pointer3d, true);
    return true;
  };

  const inWorld = (p: Point) => toWorld(kit(), [p])[0];
  return {
    tools: ['brush'],
    face: () => ({ label: t('res.brush'), icon: brushIcon, hint: t(settings.mode !== 'slope' ? 'res.br.hint' : from ? 'res.br.slope2' : 'res.br.hint.slope'), options: options.element }),
    refresh: () => kit().S.tool === 'brush' && options.refresh(),
    toolChanged(name) {
      from = at = path = null;
      // The totals start afresh each time the tool is taken up. The object is changed in place
      // because the options and strokes hold on to it.
      if (name === 'brush') Object.assign(total, { cut: 0, fill: 0 });
      else if (settings.in3d) settings.in3d = set3d(false);
      options.refresh();
    },
    down(p, event) {
      if (kit().S.tool !== 'brush' || event.button !== 0) return false;
      path = [p];
      return true;
    },
    move(p) {
      at = p;
      if (kit().S.tool !== 'brush') return;
      const last = path?.at(-1);
      // Thinned as in 3D; the points stay in plan coordinates until the button is released.
      if (last && distance(last, p) >= (settings.r * DAB) / 2) path!.push(p);
      kit().redrawOverlay();
    },
    up(p, _, { moved, cancel }) {
      const points = path;
      path = null;
      if (!points || cancel) return;
      if (moved <= CLICK) clicked(inWorld(p));
      else dragged([...points, p].map(inWorld));
      kit().redrawOverlay();
    },
    escape() {
      // The answer tells whether there was a slope's start to give up.
      const had = !!from;
      from = null;
      kit().faceChanged();
      return had;
    },
    overlay(overlay) {
      if (kit().S.tool !== 'brush' || !at) return;
      const { surface, toPlan } = ground();
      const ring = circle(at, settings.r);
      overlay.dashed.push(...ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]]));
      if (from) {
        // The start is kept in the world and has to be brought into the plan, where the pointer
        // already is.
        const start = pointThrough(toPlan)(from);
        overlay.points.push(start);
        overlay.lines.push([...start, ...at]);
      }
      if (path) overlay.lines.push(...path.slice(1).map((p, i) => [...path![i], ...p]));
      const z = surface?.elevationAt(...inWorld(at)) ?? null;
      overlay.hud = { p: at, text: t(`res.br.hud.${settings.mode}`, { z: z === null ? '–' : heightMark(z, kit().units) }) };
    },
  };
}

/**
 * Corners stand 7.5° apart; at a radius of 3000 mm a side is about 390 mm long.
 */
const circle = (centre: Point, r: number): Point[] => Array.from({ length: 48 }, (_, i) => [centre[0] + r * Math.cos((i * Math.PI) / 24), centre[1] + r * Math.sin((i * Math.PI) / 24)]);

const STRIDE = 150; // mm
/**
 * Together with the stride this reaches 6000 × 150 mm = 900 m from the ray's origin.
 */
const STRIDES = 6000;

/// Where a ray first meets the ground: walked in strides, then halved down.
export function meet(surface: Pick<Surface, 'elevationAt'>, o: Vec3, towards: Vec3): Vec3 | null {
  const long = Math.hypot(...towards);
  if (!long) return null;
  const d = towards.map((each) => each / long);
  const point = (s: number): Vec3 => [o[0] + d[0] * s, o[1] + d[1] * s, o[2] + d[2] * s];
  // Three answers: true at or below the ground, false above it, null where there is no ground. The
  // walk passes over null, and the halving treats it as not yet under.
  const under = (s: number): boolean | null => {
    const [x, y, z] = point(s);
    const on = surface.elevationAt(x, y);
    return on === null ? null : z <= on;
  };
  let above: number | null = null;
  for (let i = 0; i <= STRIDES; i++) {
    const s = i * STRIDE;
    const here = under(s);
    if (here === false) above = s;
    if (!here) continue;
    // If the ray was never seen above the ground, as when it comes in below the edge, the search
    // starts 200 mm back, more than one stride.
    let [low, high] = [above ?? Math.max(0, s - 200), s];
    // Above at 900 and under at 1050 leaves 150 mm, which 24 halvings bring below a thousandth of
    // a millimetre.
    for (let round = 0; round < 24; round++) {
      const middle = (low + high) / 2;
      if (under(middle)) high = middle;
      else low = middle;
    }
    // The upper end has always tested as under, so it lies on the surface; the height is then read
    // from the ground rather than from the ray.
    const [x, y] = point(high);
    const z = surface.elevationAt(x, y);
    return z === null ? null : [x, y, z];
  }
  return null;
}

