/// Stairs in the plan: up to the cut on their own level with the rest dashed, and whole on the levels that they reach,
/// as the view's stair settings say. A picked one has grips.

import { add, along, angleOf, direction, distance, mul, sub, turned, unit, type Point } from '../../base/plane';
import type { HalvynContext } from '../core/state';
import { levelsBeside, readLevels } from '../model/levels';
import { planMap, type PlanMap } from '../model/storey-frames';
import type { Overlay } from '../plan/canvas/plan-view';
import { lenMark } from '../core/units';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { SceneSymbol } from '../plan/scene/scene';
import type { Schedule, Schedules } from '../plan/schedules/schedules';
import { reading } from '../plan/tools/reading-ui';
import type { ModelWriter } from '../write/writer';
import { arrowSegs, breakLine, edgesOf, frontEdge, nosing, stairDetailFor, stringers, treadList, type TreadEntry } from './stair-graphics';
import { stairLayout, type StairLayout } from './stair-layout';
import { stairRailing } from './stair-rails';
import { cleanStairs, type StairSettings } from './stair-settings';
import { showStair } from './stair-tool-ui';
import { profileOf, readSteelStairs, steelOf } from './steel/steel-model';
import { cutList, treadDetail } from './steel/steel-stair';
import { changeStair, layoutOf, readStairs, removeStairs, stairHeight, type Stair, type StairSpec } from './stairs';

/// A stair as one level sees it.
export interface SeenStair {
  stair: Stair;
  layout: StairLayout;
  up: number; // mm that the level lies above the stair's own
  map: PlanMap; // from the stair's plan into the level's
}

/// The stairs that stand on a level, that pass it, and that arrive there.
function seenFrom(w: ModelWriter, storey: number): SeenStair[] {
  // With no stairs the levels aren't read at all, and the empty list carries through to an empty
  // result.
  const all = readStairs(w);
  const levels = all.length ? readLevels(w) : [];
  const here = levels.find(({ id }) => id === storey);
  return all.flatMap((stair) => {
    const layout = layoutOf(stair, levels);
    // A stair that has no layout or stands on no storey is left out here, so whatever uses the
    // result can count on both.
    if (!layout || stair.storey === null) return [];
    // On its own level the stair's plan is the level's plan, so the points pass through unchanged.
    if (stair.storey === storey) return [{ stair, layout, up: 0, map: (p: Point) => p }];
    const { top } = stairHeight(stair, stair.storey, levels);
    const own = levels.find(({ id }) => id === stair.storey);
    // The level must be one of those beside the stair's own, more than 1 mm above it and no more
    // than 1 mm above the stair's top. For a rise from 0 to 3000, a level at 1500 or 3000 passes
    // and one at 3200 doesn't.
    const reaches = top && own && here && levelsBeside(levels, own.id).includes(here) && here.elevation > own.elevation + 1 && here.elevation <= top.elevation + 1;
    return reaches ? [{ stair, layout, up: here.elevation - own.elevation, map: planMap(w, own.id, here.id) }] : [];
  });
}

export const stairsSeen = (kit: () => DrawKit) => reading(kit, seenFrom, []);

const REACH = 9; // px
const RAIL_DETAIL = 'full';

/// The symbol of a stair where the plan is cut `cutZ` above its level.
export function stairSymbol({ stair, layout, up, map }: SeenStair, cutZ: number, settings: StairSettings, scale: number, words: (key: string, values: Record<string, unknown>) => string): Omit<SceneSymbol, 'key'> {
  // All that follows is worked out in the stair's own plan and heights, and put into the level's
  // plan only at the end.
  const detail = stairDetailFor({ stairs: settings, scale });
  // The cut is given above the level being drawn, and adding `up` turns it into a height above the
  // stair's foot. A cut of 1200 on a level 3000 higher becomes 4200, so a stair that rises 3000
  // lies wholly under it.
  const all = treadList(layout, cutZ + up);
  const [lines, dashed, thin]: number[][][] = [[], [], []];
  const texts: NonNullable<SceneSymbol['texts']> = [];
  let before: TreadEntry | null = null;
  for (const tread of all) {
    const { poly, at, landing, pc } = tread;
    // The step that is cut counts as high too, so its edges are dashed like those above it.
    const high = at !== 'below';
    const flight = all.filter((each) => each.pc === pc);
    const last = tread === flight[flight.length - 1];
    const front = frontEdge(poly, before?.poly ?? null, layout.walk[0]);
    // Corners are compared by identity, not by place, so this holds only while `frontEdge` and
    // `edgesOf` hand out the polygon's own points and no copies.
    const isFront = (a: Point, b: Point) => (a === front.a && b === front.b) || (a === front.b && b === front.a);
    // This has to come before the early exits below, so that the next step finds its front edge
    // from the step just before it even when that one isn't drawn.
    before = tread;
    // Without the part above the cut, the cut step itself still gets drawn.
    if (high && !settings.above && at === 'above') continue;
    // the sides of a flight and its end; the steps between them are thinner
    const next = last ? null : flight[tread.k + 1];
    // A step ends where the next one of its flight begins. The last step and a landing have no
    // next, so their far edge is drawn with the outline.
    const back = next && frontEdge(next.poly, poly, layout.walk[0]);
    for (const [a, b] of edgesOf(poly)) {
      if (!landing && isFront(a, b) && tread.k) continue;
      // The edge shared with the next step is left out, as that step draws it as its front. Its
      // ends may run in either order, and both together may be off by 2 mm.
      if (back && distance(a, back.a) + distance(b, back.b) > 2 && distance(a, back.b) + distance(b, back.a) > 2) (high ? dashed : lines).push([...a, ...b]);
      else if (!back) (high ? dashed : lines).push([...a, ...b]);
    }
    if (landing) continue;
    // The front of step 0 is already among the flight's outer lines, so only later steps get one
    // here.
    if (detail !== 'outline' && tread.k) (high ? dashed : thin).push([...front.a, ...front.b]);
    const nose = !high && (detail === 'full' || detail === 'scale-now') && tread.k ? nosing(tread, flight) : null;
    if (nose) thin.push(nose);
    if (at === 'cut' && settings.breakLine) lines.push(...breakLine(tread, flight));
    // numbers stand beside the walk line
    const shown = detail !== 'outline' && !high && !up && (settings.numbers === 'all' || (settings.numbers === 'ends' && (tread.i === 0 || all.find((each) => each.i === tread.i + 1)?.at !== 'below')));
    // With "ends", the numbered steps are the first and the one whose follower isn't below the
    // cut. If there is no follower, the last step gets its number the same way.
    if (!shown) continue;
    const middle = poly.reduce((sum, p) => add(sum, mul(p, 1 / poly.length)), [0, 0] as Point);
    // The number moves off the middle by 0.22 of the front edge, which is 220 mm on a step 1000 mm
    // wide.
    const side = mul(sub(front.b, front.a), distance(sub(front.a, middle), [0, 0]) > 0 ? 0.22 : 0);
    // Height over riser counts landings as well: after seven steps the landing is the eighth
    // surface, so the next step reads 9. The text is half a tread high up to 140 mm, so 125 for a
    // tread of 250.
    texts.push({ at: add(middle, side), text: String(Math.round(tread.z / layout.riser)), size: Math.min(layout.tread * 0.5, 140) });
  }
  if (detail === RAIL_DETAIL || detail === 'scale-now') {
    // Stringers take the place of railings here, and are drawn just for the steps below the cut.
    if (stair.built === 'strings') for (const pc of layout.pieces) thin.push(...stringers(all.filter((each) => each.pc === pc && each.at === 'below' && !each.landing)));
    else if (stair.railings !== 'none') {
      for (const side of ['left', 'right'] as const) {
        // On the side a spiral stair turns to stands its post, so no railing is drawn there.
        if ((stair.railings !== 'both' && stair.railings !== side) || (stair.kind === 'spiral' && side === stair.turn)) continue;
        const { parts } = stairRailing(layout, stair, side, stair.railHeight);
        // Taking the rail height off the higher end gives roughly the height walked on, which may
        // pass the cut by one riser. With a cut at 1200 and risers of 175, a 900 rail is drawn up
        // to 2275.
        for (const [a, b] of parts.flatMap(({ rails }) => rails)) if (Math.max(a[2], b[2]) - stair.railHeight <= cutZ + up + layout.riser) thin.push([a[0], a[1], b[0], b[1]]);
      }
    }
  }
  // the arrow points up where one goes up, and down where one goes down
  const walk = up ? layout.walk.toReversed() : layout.walk;
  thin.push(...arrowSegs(walk));
  if (settings.text && detail !== 'outline') {
    const text = words(up ? 'stair.down' : 'stair.up', { n: layout.risers });
    const size = Math.min(layout.tread * 0.6, 160);
    const u = unit(sub(walk[1], walk[0])) ?? [1, 0];
    // clear of the first step, whichever way the stair lies
    const off = size * (0.8 + Math.abs(u[0]) * 0.28 * text.length);
    // The text sits before the first point of the walk line, further off the more the stair lies
    // across the page. Five letters of size 150 stand 330 mm away on a level line, but 120 on an
    // upright one.
    texts.push({ at: along(walk[0], u, -off), text, size });
  }
  const put = (segs: number[][]) => segs.map((list) => [...map([list[0], list[1]]), ...map([list[2], list[3]])]);
  // `done` gives one outline for each landing, straight flight or wedge, so a fill area exists
  // only for a stair with a single outline. Dashed lines can be picked as well.
  return {
    lines: put(lines), dashed: put(dashed), thin: put(thin), pickLines: put(dashed),
    texts: texts.map((text) => ({ ...text, at: map(text.at) })),
    poly: layout.outline.length === 1 ? layout.outline[0].map(map) : undefined,
  };
}

export function stairPicture(app: HalvynContext, kit: () => DrawKit, seen: () => readonly SeenStair[]): DrawExtension {
  // Keys are model ids shifted by the kit's base. The id of any part finds the whole stair.
  const find = (key: number): SeenStair | undefined => seen().find(({ stair: { id, parts } }) => id === key - kit().kb || parts.includes(key - kit().kb));
  /// Only on its own level a stair can be dragged.
  const picked = (): Stair | null => {
    const { S, selectedKeys } = kit();
    const keys = S.tool === 'select' ? selectedKeys() : [];
    const found = keys.length === 1 ? find(keys[0]) : undefined;
    return found && !found.up ? found.stair : null;
  };
  type Grip = 'foot' | 'way' | 'through' | 'end';
  // Set by `down`, kept current by `move` and emptied by `up`. Until then the model stays as it
  // was, and `stair` is the state at the start of the drag.
  let drag: { stair: Stair; grip: Grip; to: Point } | null = null;
  // The direction grip lies 400 mm behind the foot, clear of the steps. A curved stair with its
  // own points shows those instead, since they decide its course.
  const gripsOf = ({ start, angle, kind, through, end }: Stair): Partial<Record<Grip, Point>> => ({
    foot: start,
    ...(kind === 'curved' && through && end ? { through, end } : { way: add(start, mul(direction((angle * Math.PI) / 180), -400)) }),
  });
  const changes = ({ stair, grip, to }: NonNullable<typeof drag>): Partial<StairSpec> => {
    const { start, through, end } = stair;
    // The points of a bent stair are places in the plan, not offsets from its foot, so they must
    // move and turn along with it or the arc would change shape.
    const bent = (move: (p: Point) => Point) => (through && end ? { through: move(through), end: move(end) } : {});
    if (grip === 'through' || grip === 'end') return { [grip]: to };
    if (grip === 'foot') return { start: to, ...bent((p) => add(p, sub(to, start))) };
    // With the grip on the foot there is no direction to take, so nothing changes.
    if (distance(start, to) < 1) return {};
    // The grip is behind the foot, so the stair faces from the grip to the foot: dragged to
    // straight below it, the angle becomes 90 degrees.
    const angle = angleOf(sub(start, to));
    return { angle: (angle * 180) / Math.PI, ...bent((p) => add(start, turned(sub(p, start), angle - (stair.angle * Math.PI) / 180))) };
  };

  const paint: Overlay = (ctx, view, { ink2, font }) => {
    ctx.fillStyle = ink2;
    ctx.textAlign = 'center';
    ctx.textBaseline = 'middle';
    for (const { texts = [] } of view.scene.symbols) {
      for (const { at, text, size } of texts) {
        const px = size / view.pxToMm(1);
        // Sizes are in mm of the plan, so text shrinks as one zooms out and is dropped below 6 px.
        // At 20 mm to the pixel a size of 140 gives 7 px and is drawn, at 25 it gives 5.6 and
        // isn't.
        if (px < 6) continue;
        ctx.font = `${px}px ${font}`;
        ctx.fillText(text, ...view.toScreen(at));
      }
    }
  };
  // Each call adds a layer, so calling this twice on one plan would paint the texts twice.
  kit().pv.layers.push(paint);

  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { stair } of seen()) for (const id of stair.parts) keys.add(keyBase + id);
    },
    scene(scene, view) {
      const { kb, t, annoKey } = kit();
      // Settings of the view's own range win over those stored for the plan.
      const settings = cleanStairs(view?.range.stairs ?? app.ST.views?.planSettings(annoKey)?.stairs);
      for (const each of seen()) scene.symbols.push({ key: kb + each.stair.id, ...stairSymbol(each, scene.cutZ, settings, scene.scale, t) });
    },
    pick(key) {
      const found = find(key);
      return found ? { kind: 'stair', guid: found.stair.guid, label: kit().t('res.stair') } : null;
    },
    // Several picked items may belong to one stair, so each guid is passed on once.
    remove: (items) => removeStairs([...new Set(items.map(({ guid }) => guid))]),
    schedules: (): Schedules => {
      const steel = steelSchedule(kit());
      return steel.rows.length ? { steelstairs: steel } : {};
    },
    ruleStairs: () => seen().flatMap(({ stair, up }) => (up ? [] : [stair])),
    down(p) {
      const stair = picked();
      // The reach is turned from pixels into mm, which keeps the grips equally easy to hit at any
      // zoom.
      const near = Object.entries(stair ? gripsOf(stair) : {}).find(([, at]) => distance(at, p) <= kit().pv.pxToMm(REACH));
      drag = stair && near ? { stair, grip: near[0] as Grip, to: p } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = kit().snapAt(p, event).p;
    },
    up(_, __, { moved, cancel }) {
      // This relies on `down` having returned true, which it does only with a drag set.
      const done = drag!;
      drag = null;
      const { commit, t, kb } = kit();
      // A press that hardly moved counts as a click and writes nothing.
      if (!cancel && moved > 4) commit(changeStair(done.stair.guid, changes(done)), { label: t('res.stair'), verb: t('model.verb.moved'), select: [kb + done.stair.id] });
    },
    overlay(overlay) {
      const stair = drag?.stair ?? picked();
      if (!stair) return;
      if (drag) {
        const moved = { ...stair, ...changes(drag) };
        // The preview is laid out afresh from the changed stair, and may be an error instead of a
        // layout, which `showStair` is handed as it is.
        showStair(overlay, stairLayout(moved, stairHeight(moved, stair.storey, kit().S.data?.levels ?? []).height), drag.to, kit());
      }
      for (const [name, p] of Object.entries(gripsOf(stair))) overlay.grips.push({ p, kind: name === 'foot' || name === 'end' ? 'end' : 'side' });
    },
  };
}

/// The cut lists of all steel stairs, each row with the stairs that it is for.
function steelSchedule({ t, units, writer }: DrawKit): Schedule {
  const all = readSteelStairs(writer()).map(({ id, rec }) => ({ id, steel: steelOf(rec) }));
  // Parts of all stairs go into one list, so the counts and weights are for the whole model.
  const list = cutList({ parts: all.flatMap(({ steel }) => steel.parts) }, { profileOf });
  const treads = all.map(({ steel }) => treadDetail(steel)).filter(({ bolted }) => bolted);
  const shown = (mm: number) => lenMark(mm, units);
  // A row is traced back to its stairs by section and role.
  const users = (section: string, role: string) => all.flatMap(({ id, steel }) => (steel.parts.some((part) => part.profileName === section && part.role === role) ? [id] : []));
  // `rows`, `nums` and `ids` run in the same order, one entry to a row, and must stay in step:
  // shown text, plain numbers and the stairs concerned.
  return {
    title: t('steel.list'),
    head: [t('steel.list.group'), t('steel.list.part'), t('struct.section'), t('struct.length'), t('plan.sched.count'), t('steel.list.each'), t('steel.list.total')],
    rows: list.rows.map(({ group, role, section, length, qty, unitKg, totalKg }) => [group, role, section, shown(length), String(qty), unitKg.toFixed(2), totalKg.toFixed(2)]),
    nums: list.rows.map(({ length, qty, unitKg, totalKg }) => ({ length, qty, unitKg, totalKg })),
    ids: list.rows.map(({ section, role }) => users(section, role)),
    total: [t('plan.sched.total', { n: list.rows.length }), '', '', '', String(list.count), '', list.totalKg.toFixed(1)],
    ...(treads.length && { note: [...new Set(treads.map(({ width, depth, holeD, holeAt }) => t('steel.list.holes', { width: shown(width), depth: shown(depth), hole: shown(holeD), at: holeAt.map(shown).join(', ') })))].join(' ') }),
  };
}
