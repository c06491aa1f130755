/// Putting drains into sketched floors, which gives them falls, and how the falls look in the plan.

import { along, distance, inPolygon, sub, unit, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import { labelAt } from '../../plan/tools/label-ui';
import { reading } from '../../plan/tools/reading-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { readDrawnFloors, type DrawnFloor } from '../drawn-floors';
import { drainOnFloor, FALL_RANGE, FALLS_DEFAULTS, fallsOf, LEAST_RANGE, openFloor, readFalls, setFalls, type FallsRecord } from './falls';
import type { Drain, Falls } from './falls-mesh';

const [drainIcon] = iconNames('droplet-down');
const SHORT = 50; // mm, of a channel

export interface FloorsHere {
  floors: DrawnFloor[];
  falls: FallsRecord[];
}

/**
 * Floors and falls come from one reading of the same storey, so a record's host can be looked up
 * among the floors beside it.
 */
export const floorsHere = (kit: () => DrawKit) =>
  reading(kit, (w, level): FloorsHere => ({ floors: readDrawnFloors(w, level), falls: readFalls(w, level) }), { floors: [], falls: [] });

export function drainTool(kit: () => DrawKit, here: () => FloorsHere): DrawExtension {
  const { t } = kit();
  // The option fields and click share this object. Its fall is in percent while Falls holds a
  // gradient: the default 0.0125 becomes 1.25 here, and click divides by 100 again before it
  // writes.
  const settings = { kind: 'point' as Drain['kind'], fall: FALLS_DEFAULTS.fall * 100, least: FALLS_DEFAULTS.least };
  const options = createOptions(kit, () => {
    const { choice, number, length } = fieldsOf(settings);
    return [
      choice('kind', t('falls.drain'), (['point', 'channel'] as const).map((kind) => [kind, t(`falls.${kind}`)])),
      number('fall', t('falls.fall'), FALL_RANGE[0] * 100, FALL_RANGE[1] * 100, '%'),
      length('least', t('falls.least'), LEAST_RANGE[0]),
    ];
  });
  // Only the outline is tested, so a point inside an opening still finds its floor; lies turns it
  // down afterwards.
  const floorAt = (p: Point) => here().floors.find(({ points }) => inPolygon(points, p)) ?? null;
  // Null means that no drain is complete yet: a channel needs a start in S.chain and an end at
  // least SHORT away from it.
  const drainTo = (p: Point): Drain | null => {
    if (settings.kind === 'point') return { kind: 'point', at: p };
    const from = kit().S.chain.at(-1);
    return from && distance(from, p) >= SHORT ? { kind: 'channel', a: from, b: p } : null;
  };
  // Tests against the openings drawn in the floor. Cuts made by shafts come in when setFalls
  // checks the drain against openFloor.
  const lies = (floor: DrawnFloor | null, drain: Drain) => !!floor && drainOnFloor(drain, floor.points, floor.openings.map(({ points }) => points));

  return spotTool(kit, {
    tool: 'drain',
    snaps: true,
    face: () => ({ label: t('falls.drain'), icon: drainIcon, hint: t(settings.kind === 'point' ? 'falls.hint' : kit().S.chain.length ? 'falls.hint.channel2' : 'falls.hint.channel') }),
    options,
    click(p) {
      const { S, status, commit, kb, faceChanged } = kit();
      // A started channel belongs to the floor under its first point, wherever the second one
      // falls; an end on a neighbouring floor therefore fails in lies.
      const floor = floorAt(S.chain[0] ?? p);
      if (!floor) return status(t('falls.nofloor'), true);
      const drain = drainTo(p);
      if (!drain) {
        if (!S.chain.length) S.chain = [p];
        return faceChanged();
      }
      // A refused end leaves S.chain as it is, so another end can be picked for the same start.
      if (!lies(floor, drain)) return status(t('model.err.falls.drain'), true);
      S.chain = [];
      // setFalls replaces the whole set of drains, so the present ones must go in with the new
      // one. For a floor without falls, limit and grid are left to FALLS_DEFAULTS.
      const present = here().falls.find(({ host }) => host === floor.guid)?.falls;
      // falls that the floor has already keep their gradient
      const falls = { ...(present ?? { fall: settings.fall / 100, least: settings.least }), drains: [...(present?.drains ?? []), drain] };
      commit(setFalls(floor.guid, falls), { label: t('model.falls'), verb: t('model.verb.changed'), select: [kb + floor.id] });
      return faceChanged();
    },
    show(overlay, p) {
      const { S } = kit();
      const floor = floorAt(S.chain[0] ?? p);
      // Until a channel has both ends, the preview and its test fall back to a point at p.
      const drain = drainTo(p) ?? { kind: 'point' as const, at: p };
      overlay.bad = !lies(floor, drain);
      overlay.lines.push(...drainLines(drain));
    },
    dropped() {
      const had = kit().S.chain.length > 0;
      kit().S.chain = [];
      return had;
    },
  });
}

/// A gully as a crossed square, a channel as a narrow strip.
function drainLines(drain: Drain): number[][] {
  const ring = (points: Point[]) => points.map((p, i) => [...p, ...points[(i + 1) % points.length]]);
  if (drain.kind === 'point') {
    const [x, y] = drain.at;
    const square: Point[] = [[x - 75, y - 75], [x + 75, y - 75], [x + 75, y + 75], [x - 75, y + 75]];
    return [...ring(square), [...square[0], ...square[2]], [...square[1], ...square[3]]];
  }
  const u = unit(sub(drain.b, drain.a)) ?? [1, 0];
  // This is u turned by a quarter; 35 mm to either side of the axis gives a strip 70 mm wide.
  const n: Point = [-u[1], u[0]];
  return ring([along(drain.a, n, 35), along(drain.b, n, 35), along(drain.b, n, -35), along(drain.a, n, -35)]);
}

/// Dashes and dots along a line.
export function dashDot(a: Point, b: Point): number[][] {
  const long = distance(a, b);
  const u = long >= 1 ? unit(sub(b, a)) : null;
  if (!u) return [];
  const piece = (from: number, to: number) => [...along(a, u, from), ...along(a, u, to)];
  // The pattern repeats every 260 mm: a dash of 150, a gap of 45, a dot of 20 and a gap of 45. A
  // line of 400 mm gets a dash from 0 to 150, a dot from 195 to 215 and a last dash cut to 260 to
  // 400; its second dot would end at 475, past the line, and is left out.
  return Array.from({ length: Math.ceil(long / 260) }, (_, i) => i * 260).flatMap((s) => [piece(s, Math.min(long, s + 150)), ...(s + 215 <= long ? [piece(s + 195, s + 215)] : [])]);
}

/// Whether the screed gets thicker than its limit somewhere.
const isThick = ({ limit }: Pick<Falls, 'limit'>, { thickest }: { thickest: number }): boolean => thickest > limit + 0.5;

/// Drains and ridges instead of the mesh of the screed. After an edit it tells of drains that went, and of a screed that
/// became too thick.
export function fallsPicture(kit: () => DrawKit, here: () => FloorsHere): DrawExtension {
  interface State {
    drains: number;
    shape: string;
    thick: boolean;
  }
  /// The floors of the storeys shown, as they were before the edit.
  const before = new Map<string, State>();
  // Floors without falls get a state too, with no drains and not thick, so falls that are too
  // thick when first set count as a change in settled. Meshes come through the store in fallsOf,
  // so an unchanged floor is not meshed again while its entry is kept.
  const states = (): [string, State][] => {
    const falls = new Map(here().falls.map((each) => [each.host, each.falls]));
    return here().floors.map((floor) => {
      const { guid, points, openings } = floor;
      const own = falls.get(guid);
      const thick = !!own && isThick(own, fallsOf(openFloor(kit().writer(), floor), own).stats);
      return [guid, { drains: own?.drains.length ?? 0, shape: JSON.stringify([points, openings.map((opening) => opening.points)]), thick }];
    });
  };
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { id } of here().falls) keys.add(keyBase + id);
    },
    scene(scene) {
      const { kb, t, units, writer } = kit();
      for (const { id, host, falls } of here().falls) {
        const floor = here().floors.find(({ guid }) => guid === host);
        if (!floor) continue;
        const { ridges, stats } = fallsOf(openFloor(writer(), floor), falls);
        const drains = falls.drains.flatMap(drainLines);
        scene.symbols.push({ key: kb + id, thin: [...drains, ...ridges.flatMap(([a, b]) => dashDot(a, b))] });
        // readFalls leaves out records without drains, so there is a first one to hang the label
        // on.
        const [first] = falls.drains;
        const at = first.kind === 'point' ? first.at : first.a;
        const over = isThick(falls, stats) ? [t('falls.over', { limit: lenMark(falls.limit, units) })] : [];
        scene.rooms.push({ key: kb + id, ...labelAt([at[0], at[1] - 700]), label: [`${Math.round(falls.fall * 10000) / 100} %`, `${lenMark(stats.atDrain, units)} – ${lenMark(stats.thickest, units)}`, ...over] });
      }
      // the picture is drawn anew before an edit has settled: what is known stays until then
      for (const [guid, state] of states()) if (!before.has(guid)) before.set(guid, state);
    },
    settled() {
      const { t, units, status } = kit();
      let [dropped, limit] = [0, 0];
      for (const [guid, state] of states()) {
        const old = before.get(guid);
        // Drains count as dropped only where the floor's shape changed as well; taking them off an
        // unchanged floor gives no message.
        if (old && old.shape !== state.shape) dropped += Math.max(0, old.drains - state.drains);
        // Only the step from not thick to thick is told. A thick state implies falls on that
        // floor, so the lookup finds a record.
        if (old && !old.thick && state.thick) limit = here().falls.find(({ host }) => host === guid)!.falls.limit;
        before.set(guid, state);
      }
      if (dropped) status(t(dropped === 1 ? 'falls.dropped.one' : 'falls.dropped', { n: dropped }), true);
      else if (limit) status(t('falls.thick', { limit: lenMark(limit, units) }), true);
    },
  };
}
