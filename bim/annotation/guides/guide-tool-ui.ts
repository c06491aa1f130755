/// The tool for construction guides: it lays them in one of several ways, moves and turns them, and deletes them. They
/// show in the plans they belong to, and every drawing tool catches them.

import { along, cross, distance, dot, left, mix, segmentDistance, sub, type Point } from '../../../base/plane';
import { ask } from '../../../shell/dialogs/dialog';
import type { HalvynContext } from '../../core/state';
import { createOptions, type OptionField } from '../../plan/tools/options-ui';
import { reading } from '../../plan/tools/reading-ui';
import type { PlanView } from '../../plan/canvas/plan-view';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { SnapResult } from '../../plan/snap/snap';
import { lenMark } from '../../core/units';
import { ICONS } from '../drafting-tools';
import {
  atAngle, bisector, DASH, DEFAULT_STYLE, dragged, gripsOf, isCircle, isShown, nearest, newId, readGuides, saveGuides, snapLines, twoPoints,
  type Guide, type GuideLine, type Guides,
} from '../../plan/guides';

export const WAYS = ['two', 'level', 'upright', 'angle', 'parallel', 'bisector', 'circle', 'edit', 'remove'] as const;
type Way = (typeof WAYS)[number];
/**
 * A line without ends, given by a point on it and a direction. `segmentsOf` cuts it to what the
 * view shows.
 */
type Line = Pick<GuideLine, 'p' | 'd'>;

const COLOURS = ['#b5478f', '#2f6fd0', '#2f8a5b', '#c8691d', '#8a8d91'];
/**
 * This and the two grip sizes are turned into millimetres at the view's scale when used, so that
 * they stay the same on screen at any zoom.
 */
const REACH = 8; // px
const GRIP = 9;
const GRIP_AWAY = 60;
const CLICK = 4;
const STEP = 15; // degrees
/**
 * Walls and grid lines no longer than this have no usable direction, and circles no larger than
 * this are not laid.
 */
const LEAST = 1e-6;

export function guideTool(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const { t } = app;
  const here = reading<Guides>(kit, (w) => readGuides(w), { list: [], style: DEFAULT_STYLE, hidden: [] });
  // These choices outlast a change of tool, while the picks below are cleared by it. Lengths are
  // in millimetres and the angle in degrees.
  const state = { way: 'two' as Way, scope: 'level', angle: 45, dist: 1000, radius: 1000 };
  let pend: Point | null = null; // the first point, or a circle's centre
  let first: { line: Line; at: Point } | null = null; // a picked reference
  // The guide that shows its grips, held by id because a save puts new objects in the list. Empty
  // means none.
  let sel = '';
  // `guide` stays as it was when the drag began, and `now` is null until the pointer moves. The
  // kind "none" is a drag that began on empty ground.
  let drag: { kind: 'at' | 'turn' | 'slide' | 'none'; from: Point; now: Point | null; guide: Guide | null } | null = null;
  let pointer: Point | null = null;
  let snap: SnapResult | null = null;

  const mine = () => kit().S.tool === 'guide';
  const level = () => kit().level?.guid ?? '';
  const drafting = () => !!kit().pv.scene.draftingView;
  // Hiding goes by view: the list holds the keys of the views in which guides are not shown.
  const hidden = () => here().hidden.includes(kit().annoKey);
  /// A drafting view has guides of its own.
  const shown = (): Guide[] => (hidden() ? [] : here().list.filter((guide) => (drafting() ? guide.scope === 'view' && guide.view === kit().annoKey : isShown(guide, level(), kit().annoKey))));
  // Drops a half-finished guide but keeps the chosen way and its numbers.
  const forget = () => {
    pend = first = null;
    options.refresh();
    kit().faceChanged();
    kit().redrawOverlay();
  };

  // Changing the list

  const save = (list: readonly Guide[], verb: string, said = '', values = {}) => {
    const done = kit().commit(saveGuides({ list }), { label: t('guides.tool'), verb: t(`model.verb.${verb}`), select: kit().selectedKeys() });
    if (done && said) kit().status(t(said, values));
    return !!done;
  };
  // Lays a finished shape. Null, from a click that does not yet make one, changes nothing and
  // keeps the first pick, so the user can click again.
  const put = (shape: Line | { c: Point; r: number } | null) => {
    if (!shape || !level()) return;
    const { list } = here();
    // In a drafting view the guide belongs to that view, whatever scope was chosen in a plan.
    // Elsewhere it belongs to the whole model or to the current level.
    const place = drafting() ? { scope: 'view' as const, level: '', view: kit().annoKey } : state.scope === 'model' ? { scope: 'model' as const, level: '' } : { scope: 'level' as const, level: level() };
    const guide: Guide = { id: newId(list.map(({ id }) => id)), ...place, ...shape };
    // The new guide is selected at once, so its grips show when the user goes on to edit.
    if (save([...list, guide], 'drew')) sel = guide.id;
    forget();
  };
  const removeAll = async (which: 'level' | 'all') => {
    // "all" reaches guides of other levels and views too, shown or not. "level" means the view
    // itself when that is a drafting view, and spares guides that hold for the whole model.
    const gone = here().list.filter(({ scope, level: at, view }) => which === 'all' || (drafting() ? scope === 'view' && view === kit().annoKey : scope === 'level' && at === level()));
    if (!gone.length) return kit().status(t('guides.err.none'), true);
    const n = gone.length;
    const answer = await ask(t(`guides.ask.${which}.title`), t('guides.ask.lead', { n }), [{ id: '', label: t('model.gp.cancel') }, { id: 'yes', label: t('guides.ask.yes') }]);
    if (answer === 'yes') save(here().list.filter((guide) => !gone.includes(guide)), 'deleted', 'guides.deleted', { n });
  };

  // References: guides, and the lines of walls and grids

  const refAt = (q: Point): Line | null => {
    // Finds the line under a point, starting from the nearest guide and replacing it by a wall or
    // grid line only if that is strictly nearer.
    const { wallsHere, pv } = kit();
    const tolerance = pv.pxToMm(REACH);
    const own = nearest(q, shown().filter((guide): guide is GuideLine => !isCircle(guide)), tolerance);
    let best: { line: Line; d: number } | null = own && { line: own.guide, d: own.d };
    // Walls with a bulge are left out, as they have no single direction. In drafting views walls
    // are not looked at.
    const walls = drafting() ? [] : wallsHere.filter(({ bulge }) => !bulge);
    for (const { a, b, t: thick } of [...walls, ...pv.scene.grids.map((grid) => ({ ...grid, t: 0 }))]) {
      const line = distance(a, b) > LEAST ? twoPoints(a, b) : null;
      // Measured from the face of the wall and not from its axis: 130 from the axis of a wall 200
      // thick gives 30. Inside the wall the value is negative, so the wall goes before a guide
      // that runs there. Grid lines have no thickness.
      const d = line ? segmentDistance(q, a, b) - thick / 2 : Infinity;
      if (line && d <= tolerance && (!best || d < best.d)) best = { line, d };
    }
    return best?.line ?? null;
  };
  const parallel = (line: Line, q: Point): Line => {
    // The new line goes to the side of the reference where the point lies. A point exactly on the
    // line gives 0 and counts as the left side.
    const side = cross(line.d, sub(q, line.p)) < 0 ? -1 : 1;
    return { p: along(line.p, left(line.d), side * state.dist), d: line.d };
  };

  /// What a click at a point would lay now.
  const next = (p: Point): Line | { c: Point; r: number } | null => {
    switch (state.way) {
      case 'two':
        return pend && twoPoints(pend, p);
      case 'level':
        return atAngle(p, 0);
      case 'upright':
        return atAngle(p, 90);
      case 'angle':
        return atAngle(p, state.angle);
      case 'parallel':
        return first && parallel(first.line, p);
      case 'bisector': {
        // The second reference is looked up afresh for each point. Where there is none the result
        // is null, and the first one stays picked.
        const other = first && refAt(p);
        // half way between the two clicks lies the angle that is meant
        return other && bisector(first!.line, other, mix(first!.at, p, 0.5));
      }
      case 'circle':
        return pend && distance(pend, p) > LEAST ? { c: pend, r: distance(pend, p) } : null;
      default:
        return null;
    }
  };
  // `p` is the caught point and `free` the bare pointer. Deleting and picking references go by the
  // bare one, because catching could move the point off the line that is meant.
  const click = (p: Point, free: Point) => {
    const { way } = state;
    if (way === 'remove') {
      const found = nearest(free, shown(), kit().pv.pxToMm(REACH));
      if (found) save(here().list.filter(({ id }) => id !== found.guide.id), 'deleted');
    } else if ((way === 'parallel' || way === 'bisector') && !first) {
      const line = refAt(free);
      if (!line) return kit().status(t('guides.err.ref'), true);
      first = { line, at: free };
      kit().faceChanged();
    } else if ((way === 'two' || way === 'circle') && !pend) {
      pend = p;
      kit().faceChanged();
    } else put(next(way === 'parallel' || way === 'bisector' ? free : p));
  };

  // The options bar

  const set = (change: Partial<typeof state>) => {
    Object.assign(state, change);
    forget();
  };
  const options = createOptions(kit, (): OptionField[] => {
    const { way, angle, dist, radius, scope } = state;
    const { list, style } = here();
    // Style and hidden views are saved with the guides through a commit, unlike the way and its
    // numbers, which live only in this tool.
    const keep = (change: Partial<Guides>) => void kit().commit(saveGuides(change), { label: t('guides.tool'), verb: t('model.verb.changed') });
    const ways = WAYS.filter((each) => each !== 'circle' || !drafting());
    // Decides whether the button that clears this level or view has anything to delete.
    const own = list.some((guide) => (drafting() ? guide.view === kit().annoKey : guide.scope === 'level' && guide.level === level()));
    // what is set once and holds for all stands with the way that changes guides
    const colours = [...new Set([...COLOURS, style.color])].map((value, i) => [value, i < COLOURS.length ? t(`guides.color.${i}`) : value] as const);
    const looks: OptionField[] = [
      { kind: 'choice', id: 'color', label: t('guides.color'), value: style.color, choices: colours, set: (color) => keep({ style: { ...style, color } }) },
      { kind: 'choice', id: 'dash', label: t('guides.dash'), value: style.dash, choices: Object.keys(DASH).map((value) => [value, t(`guides.dash.${value}`)]), set: (dash) => keep({ style: { ...style, dash } }) },
    ];
    return [
      { kind: 'choice', id: 'way', label: t('guides.way'), value: way, choices: ways.map((each) => [each, t(`guides.way.${each}`)]), set: (value) => set({ way: value as Way }) },
      ...(way === 'angle' ? [{ kind: 'number' as const, id: 'angle', label: t('guides.angle'), value: angle, least: -360, most: 360, unit: '°', set: (value: number) => set({ angle: value }) }] : []),
      ...(way === 'parallel' ? [{ kind: 'length' as const, id: 'dist', label: t('guides.dist'), value: dist, set: (value: number) => void (state.dist = value) }] : []),
      ...(way === 'circle'
        ? [{
            kind: 'length' as const, id: 'radius', label: t('guides.radius'), value: radius,
            set(value: number) {
              // With a centre already picked, setting the radius lays the circle at once. Without
              // one, the number is only kept for the field.
              state.radius = value;
              if (pend) put({ c: pend, r: value });
            },
          }]
        : []),
      ...(drafting() || way === 'edit' || way === 'remove'
        ? []
        : [{ kind: 'choice' as const, id: 'scope', label: t('guides.scope'), value: scope, choices: ['level', 'model'].map((each) => [each, t(`guides.scope.${each}`)] as const), set: (value: string) => set({ scope: value }) }]),
      ...(way === 'edit' ? looks : []),
      {
        kind: 'switch', id: 'hidden', label: t('guides.hide'), value: hidden(),
        set: (on) => keep({ hidden: on ? [...here().hidden, kit().annoKey] : here().hidden.filter((key) => key !== kit().annoKey) }),
      },
      ...(way === 'remove' && own ? [{ kind: 'button' as const, id: 'clear', label: t(drafting() ? 'guides.clear.view' : 'guides.clear.level'), run: () => void removeAll('level') }] : []),
      ...(way === 'remove' && list.length ? [{ kind: 'button' as const, id: 'clearall', label: t('guides.clear.all'), run: () => void removeAll('all') }] : []),
    ];
  });

  // Worked out from the guide at the start of the drag each time, so small moves do not add up to
  // an error. Null until the pointer has moved.
  const inDrag = (): Guide | null => (drag?.guide && drag.now && drag.kind !== 'none' ? dragged(drag.guide, drag.kind, drag.from, drag.now, STEP) : null);

  // Added once, when the tool is made, and without asking which tool is in hand: guides are
  // painted while other tools work as well.
  kit().pv.layers.push((ctx, view) => paint(ctx, view, shown(), here().style));

  return {
    tools: ['guide'],
    draftingViews: true,
    face() {
      const { way } = state;
      const second = (pend || first) && ['two', 'parallel', 'bisector', 'circle'].includes(way);
      return { label: t('guides.tool'), icon: ICONS.guide, hint: t(`guides.hint.${way}${second ? '2' : ''}`), options: options.element };
    },
    refresh: () => mine() && options.refresh(),
    toolChanged() {
      // Cleared before the test below, so that leaving the tool also ends a drag or a
      // half-finished guide.
      pend = first = pointer = snap = null;
      drag = null;
      if (!mine()) return;
      if (drafting() && state.way === 'circle') state.way = 'two';
      options.refresh();
    },
    snapCtx(context) {
      // Not limited to this tool, which is how the others catch guides. Hidden guides are not
      // caught, as `shown` leaves them out.
      for (const { a, b } of snapLines(shown())) context.lines.push({ a, b });
    },

    down(p) {
      if (!mine() || state.way !== 'edit') return false;
      const { pv } = kit();
      const own = shown().find(({ id }) => id === sel);
      const grips = own && gripsOf(own, pv.pxToMm(GRIP_AWAY));
      // Grips are tested before lines, and only those of the selected guide. Where both grips are
      // in reach, "at" is taken.
      const kind = grips && (['at', 'turn'] as const).find((each) => distance(grips[each], p) <= pv.pxToMm(GRIP));
      const found = kind ? own : nearest(p, shown(), pv.pxToMm(REACH))?.guide;
      sel = found?.id ?? '';
      drag = { kind: kind ?? (found ? 'slide' : 'none'), from: p, now: null, guide: found ?? null };
      // The press is taken even when it hits nothing. It then clears the selection, and the drag
      // of kind "none" changes no guide.
      return true;
    },
    move(p, event) {
      if (!mine()) return;
      pointer = p;
      // Turning follows the bare pointer, with the angle step passed to `dragged`. Moving goes by
      // caught points.
      if (drag) drag.now = drag.kind === 'turn' ? p : kit().snapAt(p, event).p;
      else snap = state.way === 'edit' || state.way === 'remove' ? null : pend ? kit().snapFrom(p, event, pend) : kit().snapAt(p, event);
      kit().redrawOverlay();
    },
    up(_, __, { moved: px, cancel }) {
      // Has to come before `drag` is cleared, as it is worked out from it.
      const changed = inDrag();
      const kind = drag?.kind;
      drag = null;
      const before = here().list.find(({ id }) => id === changed?.id);
      // A press that moved 4 pixels or less is a click, not a drag. Comparing the contents avoids
      // a commit when the guide ends up as it was.
      if (cancel || px <= CLICK || !changed || !before || JSON.stringify(before) === JSON.stringify(changed)) return;
      const turned = kind === 'turn' && !isCircle(changed);
      save(here().list.map((guide) => (guide === before ? changed : guide)), turned ? 'changed' : 'moved');
    },
    click(p, event) {
      // The caught point and the bare one are both passed on. Once a first point is set, catching
      // starts from it, as it does in `move`.
      click((pend ? kit().snapFrom(p, event, pend) : kit().snapAt(p, event)).p, p);
    },
    escape() {
      if (!pend && !first) return false;
      forget();
      return true;
    },
    key(_, key) {
      if (key !== 'backspace' || (!pend && !first)) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      if (!mine()) return;
      const { pv, units } = kit();
      const changed = inDrag();
      // During a drag the changed guide is drawn with its grips, though nothing is saved until the
      // button is released.
      const own = changed ?? shown().find(({ id }) => id === sel);
      if (state.way === 'edit' && own) {
        const { at, turn } = gripsOf(own, pv.pxToMm(GRIP_AWAY));
        overlay.lines.push(...segmentsOf(pv, own));
        overlay.grips.push({ p: at }, { p: turn, kind: 'side' });
      }
      if (!pointer || drag) return;
      if (snap) {
        overlay.snap = snap;
        overlay.dashed.push(...snap.guides);
      }
      if (pend) overlay.points.push(pend);
      // The same choice between bare and caught point as in `click`, without which the preview
      // could differ from what is laid.
      const shape = next(state.way === 'parallel' || state.way === 'bisector' ? pointer : (snap?.p ?? pointer));
      if (shape) overlay.lines.push(...segmentsOf(pv, shape));
      if (shape && 'r' in shape) overlay.hud = { p: pointer, text: lenMark(shape.r, units) };
      // Marks what a click would pick now: the guide to be deleted, or the first reference for a
      // parallel or bisector.
      const under = state.way === 'remove' ? nearest(pointer, shown(), pv.pxToMm(REACH))?.guide : !first && (state.way === 'parallel' || state.way === 'bisector') ? refAt(pointer) : null;
      if (under) overlay.lines.push(...segmentsOf(pv, under));
    },
  };
}

/// As much of a guide as the canvas shows.
function segmentsOf(view: PlanView, shape: Line | { c: Point; r: number }): number[][] {
  // Circles come as the short lines that are also used for catching, and are not cut to the view.
  // The empty id serves only to fill the type.
  if ('r' in shape) return snapLines([{ id: '', scope: 'model', level: '', ...shape }]).map(({ a, b }) => [...a, ...b]);
  const { x0, y0, x1, y1 } = view.shown();
  const middle: Point = [(x0 + x1) / 2, (y0 + y1) / 2];
  // The point of the line nearest the middle of the view, which holds only if the direction has
  // length one. In a view from (0, 0) to (4000, 3000), a level line through the origin has its
  // foot at (2000, 0).
  const foot = along(shape.p, shape.d, dot(sub(middle, shape.p), shape.d));
  // The diagonal of the view, 5000 in that example, so the line runs from -3000 to 7000 and passes
  // both edges. A line whose foot lies farther off than this can't cross the view and gives
  // nothing.
  const reach = Math.hypot(x1 - x0, y1 - y0);
  return distance(foot, middle) > reach ? [] : [[...along(foot, shape.d, -reach), ...along(foot, shape.d, reach)]];
}

function paint(ctx: CanvasRenderingContext2D, view: PlanView, guides: readonly Guide[], { color, dash }: Guides['style']): void {
  if (!guides.length) return;
  // Draws in screen pixels and not in plan millimetres, so that line width and dashes look the
  // same at any zoom. Points must therefore go through `toScreen`.
  ctx.setTransform(view.dpr, 0, 0, view.dpr, 0, 0);
  ctx.strokeStyle = color;
  ctx.lineWidth = 1;
  ctx.setLineDash([...DASH[dash]]);
  ctx.beginPath();
  for (const guide of guides) {
    if (isCircle(guide)) {
      const [x, y] = view.toScreen(guide.c);
      // Moves to where the arc begins, at angle 0. Otherwise the path would join the circle to the
      // guide before it with a line.
      ctx.moveTo(x + guide.r * view.scale, y);
      ctx.arc(x, y, guide.r * view.scale, 0, 2 * Math.PI);
      continue;
    }
    for (const [ax, ay, bx, by] of segmentsOf(view, guide)) {
      ctx.moveTo(...view.toScreen([ax, ay]));
      ctx.lineTo(...view.toScreen([bx, by]));
    }
  }
  // All guides share one path and one style, so a single stroke at the end is enough.
  ctx.stroke();
}
