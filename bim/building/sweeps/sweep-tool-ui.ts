/// Running a profile along what is clicked: round a room, along walls, a roof's eaves or a floor's edge, or along a
/// drawn path. The preview shows where it will be, with its gaps at doors.

import { distance, inPolygon, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext, SectionContent } from '../../core/state';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { allProfiles } from '../../walls/profiles';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { createPen } from '../../plan/tools/pen-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { readLevels } from '../../model/levels';
import { placedRoof, roofsOver } from '../../roofs/roofs';
import { roomAt, boundaryWallAt } from '../../spaces/room-tools';
import { readRooms } from '../../spaces/spaces';
import { openProfiles } from './profiles-ui';
import { lengthOf, planOutlines, type Point3, type SweepRun } from './sweep-geometry';
import { sweepContext, sweepRuns, type SweepContext } from './sweep-runs';
import { addSweep, changeSweep, cleanSpec, MODES, readSweeps, removeSweeps, SWEEP_PSET, WHERE, type HostWall, type Sweep, type SweepMode, type SweepSpec } from './sweeps';

const [sweepIcon, profileIcon] = iconNames('border-corner-ios', 'vector-spline');
/**
 * Measured on the screen and turned into millimetres for each search, so it feels the same at any
 * zoom.
 */
const REACH = 8; // px beyond a wall
/**
 * The places that a mode offers. A mode with a single place shows no choice for it, and the
 * default comes from WHERE and not from the order here.
 */
const PLACES: Record<SweepMode, readonly string[]> = { room: ['foot', 'head'], walls: ['foot', 'head'], roof: ['eave'], floor: ['top', 'bottom'], path: ['foot'] };

export const sweepKinds: OwnKind[] = [{ kind: 'sweep', className: 'IFCCOVERING', pset: SWEEP_PSET, label: 'sweep.tool', remove: removeSweeps }];
export const sweepsHere = (kit: () => DrawKit) => reading(kit, (w, level): Sweep[] => readSweeps(w, level), []);

/**
 * Keeps the settings and the walls clicked so far, while the points of a path live in the kit's
 * chain. A room, roof or floor is placed with one click; walls and paths are gathered first and
 * placed by finish, on Enter or a double-click. Preview and placing both go through hostAt and
 * spec, so what is shown is built from the same values as what is made.
 */
export function sweepTool(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const { t } = app;
  // The fields write straight into this object. Here profile is an id, which spec swaps for the
  // profile itself; out has no field in the tool and can be set afterwards in the properties.
  const settings = { mode: 'room' as SweepMode, where: 'foot', profile: 'start-skirting', up: 0, out: 0, flip: false, stop: true };
  let walls: HostWall[] = []; // clicked so far
  // The last runs worked out, with the spec and level that they belong to.
  let preview: { key: string; runs: SweepRun[] } | null = null;
  const context = reading(kit, (w): SweepContext | null => sweepContext(w), null);
  const profiles = reading(kit, (w) => allProfiles(w), []);
  // Falls back to the first profile when the chosen one has been taken off the list.
  const profile = () => profiles().find(({ id }) => id === settings.profile) ?? profiles()[0];

  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, flag } = fieldsOf(settings);
    const places = PLACES[settings.mode];
    // A change of mode can leave a place that the new mode lacks: 'head' of a room turns into
    // 'top' on going over to floors.
    if (!places.includes(settings.where)) settings.where = WHERE[settings.mode];
    return [
      choice('mode', t('sweep.along'), MODES.map((mode) => [mode, t(`sweep.mode.${mode}`)])),
      ...(places.length > 1 ? [choice('where', t('sweep.where'), places.map((where) => [where, t(`sweep.where.${where}`)]))] : []),
      choice('profile', t('sweep.profile'), profiles().map(({ id, name }) => [id, name])),
      length('up', t('sweep.up'), -Infinity),
      flag('flip', t('sweep.flip')),
      ...(settings.where === 'foot' && settings.mode !== 'path' ? [flag('stop', t('sweep.stop'))] : []),
      { kind: 'button', id: 'profiles', label: t('sweep.profiles'), icon: profileIcon, run: () => openProfiles(app, kit(), settings.profile, (id) => ((settings.profile = id), options.refresh())) },
    ];
  });

  // The part of a spec that depends on the point. It runs on each redraw of the overlay as well as
  // on a click, so it must not change the walls gathered so far; it returns a new list, and only
  // click keeps that.
  const hostAt = (p: Point): Partial<SweepSpec> | null => {
    const { S, writer, wallsHere, pv } = kit();
    const w = writer();
    if (settings.mode === 'room') {
      const found = S.loops && roomAt(S.loops, readRooms(w, S.level), p)?.room;
      return found ? { host: found.guid } : null;
    }
    if (settings.mode === 'walls') {
      const found = boundaryWallAt(wallsHere, p, { reach: pv.pxToMm(REACH), onFace: true });
      const wall: HostWall | null = found && { guid: found.wall.guid, side: found.face === 'right' ? 'R' : 'L' };
      // The two faces of a wall count as different hosts, so both can be picked, but the same face
      // goes in only once.
      const taken = wall && walls.some((each) => each.guid === wall.guid && each.side === wall.side);
      // Off any wall, or on one already taken, the walls gathered so far are given back, so their
      // preview stays. Null comes only when there is neither a wall here nor an earlier one.
      return wall || walls.length ? { hosts: wall && !taken ? [...walls, wall] : walls } : null;
    }
    if (settings.mode === 'floor') {
      // Where floors overlap, the last in the list wins.
      const floor = readDrawnFloors(w, S.level).findLast(({ points }) => inPolygon(points, p));
      return floor ? { host: floor.guid } : null;
    }
    const levels = readLevels(w);
    // A roof is hit anywhere inside its eaves and not just near an edge. It can be placed only
    // once the loops of the storey are known.
    const roof = roofsOver(w, S.level, levels).find((each) => {
      const placed = S.loops && placedRoof(each, levels, () => S.loops!);
      return placed && inPolygon(placed.plan.eave, p);
    });
    return roof ? { host: roof.guid } : null;
  };
  const spec = (host: Partial<SweepSpec>): SweepSpec => {
    const { profile: _, ...rest } = settings;
    // Only a path needs a storey of its own; the other modes take it from their host. cleanSpec
    // refuses a profile that can't be used, so this can throw.
    return cleanSpec({ ...rest, ...host, profile: profile(), storey: settings.mode === 'path' ? kit().level?.guid : null });
  };
  // True only when the commit gave a result, which tells finish whether it may clear what was
  // gathered.
  const place = (host: Partial<SweepSpec>) => !!kit().commit(addSweep(spec(host)), { label: profile().name, verb: t('model.verb.added') });

  // paths
  const pen = createPen(kit, (p) => {
    const { S, faceChanged } = kit();
    const last = S.chain.at(-1);
    // A second click on the same spot would add a segment without length, so points less than a
    // millimetre from the last are ignored.
    if (last && distance(last, p) < 1) return;
    S.chain = [...S.chain, p];
    faceChanged();
  });
  // Drawn points lie on the floor of the storey; the setting up lifts the sweep from there.
  const path = (points: readonly Point[]): Partial<SweepSpec> => ({ points: points.map(([x, y]): Point3 => [x, y, 0]) });

  const finish = () => {
    const { S, faceChanged } = kit();
    // Cleared only after placing worked, so that a refused path or set of walls is still there to
    // be changed. With too little gathered nothing happens and the answer is false.
    if (settings.mode === 'path' && S.chain.length > 1 && place(path(S.chain))) S.chain = [];
    else if (settings.mode === 'walls' && walls.length && place({ hosts: walls })) walls = [];
    else return false;
    pen.rest();
    faceChanged();
    return true;
  };
  // Throws away what was gathered, on Escape or when another tool is taken, and tells whether
  // there was anything.
  const drop = () => {
    const { S, faceChanged } = kit();
    const had = S.chain.length + walls.length > 0;
    S.chain = [];
    walls = [];
    pen.rest();
    if (had) faceChanged();
    return had;
  };

  const show = (overlay: OverlayRecord, host: Partial<SweepSpec>, at: Point) => {
    const full = spec(host);
    const read = context();
    const key = JSON.stringify([full, kit().S.level]);
    // Moving the pointer over the same host gives the same key, so the runs are worked out only
    // when the host, a setting or the level changes.
    if (read && preview?.key !== key) preview = { key, runs: sweepRuns(kit().writer(), full, read).pieces };
    const runs = preview?.runs ?? [];
    // After slice(1) the index i points at the point before, so each line goes from pts[i] to the
    // next. A closed run gets its first point again at the end to draw the last side.
    for (const { pts, closed } of runs) overlay.lines.push(...(closed ? [...pts, pts[0]] : pts).slice(1).map(([x, y], i) => [pts[i][0], pts[i][1], x, y]));
    // The length is that of the pieces, so gaps at doors are already taken off.
    overlay.hud = { p: at, text: lenMark(runs.reduce((sum, run) => sum + lengthOf(run), 0), kit().units) };
  };
  let at: Point | null = null;

  return {
    tools: ['sweep'],
    // The hint has a second form, with '2' after its name, once something has been gathered.
    face: () => ({ label: t('sweep.tools'), icon: sweepIcon, hint: t(`sweep.hint.${settings.mode}${walls.length || kit().S.chain.length ? '2' : ''}`), options: options.element }),
    refresh: () => kit().S.tool === 'sweep' && options.refresh(),
    toolChanged(name) {
      if (name === 'sweep') options.refresh();
      else drop();
      // Forgets the pointer, so no preview shows until it moves over the plan again.
      at = null;
    },
    move(p, event) {
      at = p;
      if (settings.mode === 'path') pen.move(p, event);
      else kit().redrawOverlay();
    },
    click(p, event) {
      if (settings.mode === 'path') return pen.click(p, event);
      const host = hostAt(p);
      if (!host) return kit().status(t('sweep.err.nohost'), true);
      // Only the walls mode gives a list. The click gathers, and nothing is written to the model
      // until finish.
      if (host.hosts) {
        walls = host.hosts;
        return kit().faceChanged();
      }
      place(host);
      return undefined;
    },
    dbl: finish,
    typed: (character) => settings.mode === 'path' && pen.typed(character),
    key: (_, key) => key === 'enter' && finish(),
    escape: drop,
    overlay(overlay) {
      const { S } = kit();
      if (S.tool !== 'sweep' || !at) return;
      if (settings.mode !== 'path') {
        const host = hostAt(at);
        if (host) show(overlay, host, at);
        return;
      }
      pen.overlay(overlay);
      // The point that the pen aims at is shown as the next one, though it isn't in the chain yet.
      const points = [...S.chain, ...(pen.aim ? [pen.aim] : [])];
      overlay.lines.push(...points.slice(1).map((p, i) => [...points[i], ...p]));
    },
  };
}

/// Sweeps below the cut as the lines that they draw on the floor; those above it only on ceiling plans.
export function sweepPicture(kit: () => DrawKit, sweeps: () => readonly Sweep[], hidden: () => boolean): DrawExtension {
  // Outlines already worked out. The key holds the sweep's shape key and state, so a sweep that
  // was rebuilt or lost gets a new entry.
  const known = new Map<string, { segs: number[][]; z: number }>();
  const outlineSegs = (sweep: Sweep) => {
    const key = `${sweep.guid}:${sweep.key}:${sweep.state}`;
    let found = known.get(key);
    if (!found && sweep.profile) {
      // A Map keeps the order of insertion, so its first key is the oldest entry; this holds the
      // store at 200.
      if (known.size >= 200) known.delete(known.keys().next().value!);
      // Set before the attempt, so that a sweep that fails is stored as empty and isn't tried, nor
      // warned about, on each redraw.
      found = { z: 0, segs: [] };
      try {
        // A stored sweep has the id of its storey where a spec wants the GlobalId, so the level
        // shown is put in its place.
        const runs = sweepRuns(kit().writer(), cleanSpec({ ...sweep, profile: sweep.profile, storey: kit().level?.guid }));
        const rings = runs.lost ? [] : planOutlines(sweep.profile, runs.pieces, sweep).flatMap((outline) => (outline.closed ? [outline.outer, outline.inner] : [outline.poly]));
        found = { z: runs.band[0], segs: rings.flatMap((ring) => ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]])) };
      } catch (error) {
        // one that was stored with a profile nobody can sweep must not take the plan with it
        console.warn('[trims] A trim could not be drawn.', error);
      }
      known.set(key, found);
    }
    return found;
  };
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      // The same key as in scene below, the base and the sweep's id; the two must stay alike.
      for (const { id } of sweeps()) keys.add(keyBase + id);
    },
    scene(scene) {
      const { kb, S } = kit();
      if (hidden()) return;
      for (const sweep of sweeps()) {
        const outline = outlineSegs(sweep);
        // The comparison with the cut comes first and its result is compared with the kind of
        // plan. With the cut at 1200, a skirting at 0 shows on a floor plan and a cornice whose
        // lower edge is at 2910 only on the other kind.
        if (outline && outline.z < scene.cutZ === (S.kind === 'plan')) scene.symbols.push({ key: kb + sweep.id, thin: outline.segs });
      }
    },
  };
}

/**
 * Gives null unless everything selected is a sweep, so a mixed selection doesn't get this section.
 */
export function sweepSection(kit: DrawKit, sweeps: readonly Sweep[], ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, units, writer } = kit;
  const found = sweeps.filter(({ id }) => ids.has(id));
  if (!found.length || found.length !== ids.size) return null;
  const rows = rowsOf<Sweep, Partial<SweepSpec>>(kit, found, found[0].profile?.name ?? t('sweep.tool'), ({ guid }, changes) => changeSweep(guid, changes));
  const profiles = allProfiles(writer());
  // The profile row works with ids but hands on the whole profile, since that is what changeSweep
  // takes. The length is the sum over the selection, and the lost row appears as soon as one of
  // them has lost its host.
  return [{
    id: SWEEP_PSET,
    title: t('sweep.tool'),
    rows: [
      rows.choice('sweep.profile', ({ profileId }) => profileId, profiles.map(({ id, name }) => [id, name]), (id) => ({ profile: profiles.find((each) => each.id === id) })),
      rows.length('sweep.up', ({ up }) => up, (up) => ({ up }), -Infinity),
      rows.length('sweep.out', ({ out }) => out, (out) => ({ out }), -Infinity),
      rows.flag('sweep.flip', ({ flip }) => flip, (flip) => ({ flip })),
      rows.flag('sweep.stop', ({ stop }) => stop, (stop) => ({ stop })),
      rows.text('struct.material', ({ material }) => material, (material) => ({ material })),
      { label: t('struct.length'), value: lenMark(found.reduce((sum, { length }) => sum + length, 0), units) },
      ...(found.some(({ state }) => state === 'lost') ? [{ label: t('sweep.state'), value: t('sweep.lost') }] : []),
    ],
  }];
}
