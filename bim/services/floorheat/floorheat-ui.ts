/// Underfloor heating in the plan: rooms are picked with a click each, Enter lays their loops from the manifold. What is
/// laid shows as bent lines, in the properties and in a schedule.

import { busy } from '../../../shell/busy/busy';
import { centroidOf, inPolygon, type Point } from '../../../base/plane';
import { dispose, type Dispose } from '../../../base/dispose';
import { filletPath, type HeatRoom } from '../../../engines/floorheat';
import { iconNames } from '../../../shell/icons/icon';
import { mul, scaling } from '../../ifc/geometry/math';
import type { HalvynContext, SectionContent } from '../../core/state';
import { fmtAreaMm2, isMetric, lenMark } from '../../core/units';
import { planSpace } from '../../plan/plan-space';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { reading } from '../../plan/tools/reading-ui';
import { drawnSection } from '../../plan/tools/section-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import { together } from '../../write/together';
import { roomOpenings } from '../../spaces/level-rooms';
import { readEquipment } from '../equipment/equipment';
import { obstaclesIn } from '../routing/obstacles';
import { systemKind } from '../runs/systems';
import { askOf, findLoops, freeOutlets, manifoldsOn, roomsToHeat } from './layout';
import { FLOOR_PIPES, LOOP_PSET, loopDefaults, placeLoops, readLoops, removeLoops, type FloorLoop, type LoopSettings } from './loops';

const [heatIcon] = iconNames('temperature-plus');
const TOOL = 'floorheat';
const STORE = 'halvyn.ufh';
const STANDING = /^Ifc(Column|Stair|Chimney|Wall|Member|Tank|Boiler)/; // on the floor for good; walls in a room are free ones

/**
 * Clicks fill picked, Enter runs lay, and lay commits loops to the model, from where loops() reads
 * them back for drawing, picking and properties. Without a model UI nothing is installed, and the
 * answer is a dispose that does nothing.
 */
export function installFloorHeating(app: HalvynContext): Dispose {
  const ui = app.ST.modelUi;
  if (!ui) return () => {};
  const kit = () => ui.kit;
  const { t } = app;

  // what a person set stays for the next time, for each system of units by itself
  let settings: LoopSettings | null = null;
  let metric = true;
  // Hands out the live settings object, which the option fields change in place. When the system
  // of units changes it starts again from the defaults, and what is stored counts only if it was
  // kept under the same system.
  const now = (): LoopSettings => {
    const own = isMetric(kit().units);
    if (settings && metric === own) return settings;
    metric = own;
    settings = loopDefaults(own);
    try {
      const kept = JSON.parse(localStorage.getItem(STORE) ?? 'null') as { metric: boolean; settings: LoopSettings } | null;
      // Laid over the defaults, so a setting that the stored text lacks keeps its default.
      if (kept?.metric === own) Object.assign(settings, kept.settings);
    } catch {
      // nothing kept that can be read
    }
    // A stored size may not be in the table, and the fields and askOf look the pipe up by it.
    if (!Object.hasOwn(FLOOR_PIPES, settings.size)) settings.size = loopDefaults(own).size;
    return settings;
  };
  const keep = () => localStorage.setItem(STORE, JSON.stringify({ metric, settings }));

  const rooms = reading(kit, (w, level) => roomsToHeat(w, level), [] as HeatRoom[]);
  const manifolds = reading(kit, (w, level) => manifoldsOn(w, level).map((eq) => ({ eq, outlets: freeOutlets(w, eq) })), []);
  const loops = reading(kit, (w, level) => readLoops(w).filter(({ storey }) => storey === level), []);
  // Keys and not rooms, because roomsToHeat builds new room objects each time it runs.
  const picked = new Set<string>();
  let manifold = '';
  let hover: HeatRoom | undefined;

  // The manifold a person chose counts while it is on this level. Otherwise it is the first one
  // with a free outlet, then the first at all, so that a full one still shows by name. Undefined
  // means the level has none.
  const chosen = () => manifolds().find(({ eq }) => eq.guid === manifold) ?? manifolds().find(({ outlets }) => outlets.length) ?? manifolds()[0];
  const fields = (): OptionField[] => {
    const own = now();
    const { length } = fieldsOf(own);
    // Without a manifold there is nothing to set, so the only option is to place one, after which
    // this tool is taken up again.
    if (!manifolds().length) return [{ kind: 'button', id: 'place', label: t('mep.ufh.place'), icon: heatIcon, run: () => void kit().ask('placeKind', 'manifold', () => kit().setTool(TOOL)) }];
    // Wraps the setter of a length field, so that each change is stored as soon as it is made.
    const set = (field: OptionField): OptionField => ({ ...field, set: (value: never) => ((field as { set(value: never): void }).set(value), keep()) }) as OptionField;
    return [
      { kind: 'choice', id: 'manifold', label: t('mep.eq.kind.manifold'), value: chosen()?.eq.guid ?? '', choices: manifolds().map(({ eq, outlets }) => [eq.guid, t('mep.ufh.free', { name: eq.tag || eq.name, n: outlets.length })]), set: (guid) => void (manifold = guid) },
      { kind: 'choice', id: 'size', label: t('mep.ufh.size'), value: own.size, choices: Object.entries(FLOOR_PIPES).map(([key, { label }]) => [key, label]), set(size) {
        // The bend radius follows the pipe: five times its outer diameter, rounded to a tenth. An
        // od of 16 gives 800 / 10 = 80.
        Object.assign(own, { size, radius: Math.round(50 * FLOOR_PIPES[size].od) / 10 });
        keep();
      } },
      set(length('spacing', t('mep.ufh.spacing'), 100)),
      set(length('clearance', t('mep.ufh.clearance'), 50)),
      set(length('maxLength', t('mep.ufh.longest'), 20_000)),
      set(length('z', t('mep.ufh.height'), -500)),
    ];
  };
  const options = createOptions(kit, fields);

  // Checks for a manifold, picked rooms and free outlets, collects what stands in the way,
  // searches in the worker and commits the result at once. Nothing is written before the commit,
  // and each way out before it leaves the rooms picked, so that Enter can be pressed again with
  // other settings.
  const lay = async () => {
    const { level, commit, ed, S } = kit();
    const from = chosen();
    if (!from || !level || !ed) return app.status(t('mep.ufh.nomanifold.yet'), true);
    const heated = rooms().filter(({ key }) => picked.has(key));
    if (!heated.length) return app.status(t('mep.ufh.pick'), true);
    // rooms that are heated already are laid again
    const roomOf = ({ room, points }: FloorLoop) => rooms().find(({ key }) => key === room) ?? rooms().find(({ poly }) => inPolygon(poly, points[Math.floor(points.length / 2)].slice(0, 2) as Point));
    // A loop is matched by its room key first. An unnamed room has its centroid in the key, so the
    // key changes when its walls move; then the room that holds the middle point of the loop
    // counts. A loop in no room matches none of the heated ones and stays.
    const old = loops().filter((loop) => heated.includes(roomOf(loop)!));
    // The outlets of the old loops count as free here, since these loops go when the new ones
    // come. A full manifold can therefore still have its own rooms laid again.
    if (!freeOutlets(kit().writer(), from.eq, old).length) return app.status(t('mep.ufh.full'), true);
    const { viewer, model } = app.ST;
    const entry = app.cur()!;
    const space = planSpace(viewer, entry, S.level);
    const all = rooms().flatMap(({ poly }) => poly);
    // The least or greatest coordinate of all room corners on one axis. Obstacles are asked for
    // within this box in plan and from 20 to 200 in height.
    const range = (axis: 0 | 1, pick: (...values: number[]) => number) => pick(...all.map((p) => p[axis]));
    const standing = space && model
      ? obstaclesIn(model, mul(space.fromViewer, viewer.modelMatrix(entry.mi) ?? scaling(1)), { min: [range(0, Math.min), range(1, Math.min), 20], max: [range(0, Math.max), range(1, Math.max), 200] }, new Set(), STANDING).solid
      : [];
    // walls lie between the rooms anyway
    const blocks = standing.filter(({ min, max }) => rooms().some(({ poly }) => inPolygon(poly, [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2]))).map(({ min, max }): Point[] => [[min[0], min[1]], [max[0], min[1]], [max[0], max[1]], [min[0], max[1]]]);
    const own = now();
    const { doors } = roomOpenings(ed, level.guid);
    // Rooms that are not wanted may still be passed through by leads. Loops in going neither block
    // the way nor hold their outlets, while all other loops do both.
    const search = (wanted: readonly HeatRoom[], going: readonly FloorLoop[], signal: AbortSignal) =>
      findLoops(askOf(own, from.eq, {
        rooms: wanted, passable: rooms().filter(({ key }) => !wanted.some((room) => room.key === key)), doors, blocks,
        pipes: loops().filter((loop) => !going.includes(loop)).map(({ points }) => points), outlets: freeOutlets(kit().writer(), from.eq, going),
      }), signal);
    let found: Awaited<ReturnType<typeof findLoops>> | undefined;
    // Changes only together with the answer that is returned, because the commit removes exactly
    // these loops. If it named loops that were not laid again, their rooms would lose their
    // heating.
    let going = old;
    await app.guard(async () => {
      try {
        found = await busy({ title: t('mep.ufh.running'), cancel: true }, async ({ signal }) => {
          // The first search touches only the picked rooms, so that loops elsewhere stay as they
          // are whenever that is enough.
          const first = await search(heated, old, signal);
          // where the loops that are there leave no way, those of this manifold are laid anew, all together
          const mine = loops().filter((loop) => loop.manifold === from.eq.guid && !old.includes(loop) && roomOf(loop));
          if (!first.missed.length || !mine.length) return first;
          // The other rooms on this manifold are asked for again with the spacing they were laid
          // with, not the one set now.
          const others = rooms().filter((room) => !heated.includes(room)).flatMap((room): HeatRoom[] => {
            const loop = mine.find((one) => roomOf(one) === room);
            return loop ? [{ ...room, spacing: loop.spacing }] : [];
          });
          const all = await search([...heated, ...others], [...old, ...mine], signal);
          // The second layout must give each of the other rooms a loop and miss fewer rooms than
          // the first. If the first misses 2 and the second 1, the second is taken; at 2 and 2 the
          // first stays and no other loop is touched.
          const lost = others.some(({ key }) => !all.loops.some(({ room }) => room === key));
          if (lost || all.missed.length >= first.missed.length) return first;
          going = [...old, ...mine];
          return all;
        });
      } catch (error) {
        if (!(error instanceof DOMException)) throw error; // else it was stopped
      }
    });
    // Stopping the search leaves nothing found, and the tool ends without a word and with the
    // model unchanged.
    if (!found) return undefined;
    if (found.low) return app.status(t('mep.ufh.err.low', { height: lenMark(own.z + own.radius + 20 + 60, kit().units) }), true);
    if (!found.loops.length) return app.status(t('mep.ufh.noway'), true);
    const place = placeLoops({ manifold: from.eq.guid, loops: found.loops, settings: { ...own } });
    // Removing and placing go into one commit, the removal first, since the new loops may sit on
    // outlets that the old ones still hold.
    if (!commit(going.length ? together([removeLoops(going.map(({ guid }) => guid)), place]) : place, { label: t('mep.ufh'), verb: t('model.verb.drew') })) return undefined;
    picked.clear();
    const { loops: { length: n }, missed, partly } = found;
    // The loops that were found are in the model by now. These messages only say which rooms got
    // none or not enough, and missed rooms are named before partly covered ones.
    if (missed.length) app.status(t('mep.ufh.missed', { rooms: missed.join(', ') }), true);
    else if (partly.length) app.status(t('mep.ufh.partly', { rooms: partly.join(', ') }), true);
    else app.status(t('mep.ufh.done', { n }), false, true);
    kit().faceChanged();
    return undefined;
  };

  // Bending a path takes work and the scene asks for each line twice. The line is kept by loop
  // object and goes when that object does.
  const drawn = new WeakMap<FloorLoop, number[]>();
  const lineOf = (loop: FloorLoop): number[] => {
    let line = drawn.get(loop);
    if (!line) {
      const { pts } = filletPath(loop.points, loop.radius, Math.PI / 6);
      // Segments as x1, y1, x2, y2 in one flat list. The slice shifts the index by one, so p is
      // the end and pts[i] the start: three points give two segments, or eight numbers.
      drawn.set(loop, (line = pts.slice(1).flatMap((p, i) => [pts[i][0], pts[i][1], p[0], p[1]])));
    }
    return line;
  };

  const group = 'services';
  return dispose(
    addTool(app, kit, {
      tools: [TOOL],
      kind: 'plan',
      face: () => ({ label: t('mep.ufh'), icon: heatIcon, options: options.element, hint: t(manifolds().length ? (picked.size ? 'mep.ufh.hint.more' : 'mep.ufh.hint') : 'mep.ufh.nomanifold.yet') }),
      refresh: () => void (kit().S.tool === TOOL && options.refresh()),
      // Runs on leaving the tool as well as on taking it up, so picked rooms never carry over to
      // the next use.
      toolChanged(name) {
        picked.clear();
        hover = undefined;
        if (name === TOOL) options.refresh();
      },
      move(p) {
        const before = hover;
        hover = rooms().find(({ poly }) => inPolygon(poly, p));
        // The pointer moves far more often than it enters another room, and only the latter
        // changes the picture.
        if (hover !== before) kit().redrawOverlay();
      },
      click(p) {
        const room = rooms().find(({ poly }) => inPolygon(poly, p));
        if (!room) return app.status(t('mep.ufh.noroom'), true);
        // Deleting answers false when the room was not picked, so a second click on a room takes
        // it out again.
        if (!picked.delete(room.key)) picked.add(room.key);
        kit().faceChanged();
        return kit().redrawOverlay();
      },
      key(event, key) {
        if (key !== 'enter' || event.type !== 'keydown') return false;
        void lay();
        return true;
      },
      // The first Escape only drops the picked rooms. With none picked it answers false and leaves
      // the key to others.
      escape() {
        if (!picked.size) return false;
        picked.clear();
        kit().faceChanged();
        kit().redrawOverlay();
        return true;
      },
      overlay(overlay) {
        if (kit().S.tool !== TOOL) return;
        for (const room of rooms()) if (picked.has(room.key)) overlay.walls.push([...room.poly] as Point[]);
        // The outline as flat segments. The remainder closes the ring: of four corners, the last
        // is joined to corner 0.
        if (hover && !picked.has(hover.key)) overlay.lines.push(hover.poly.flatMap((p, i) => [...p, ...hover!.poly[(i + 1) % hover!.poly.length]]));
        // The count stands in the first picked room in the order of rooms(). If none of the picked
        // keys has a room any more, a single point at the origin takes its place.
        if (picked.size) overlay.hud = { p: centroidOf(rooms().find(({ key }) => picked.has(key))?.poly as Point[] ?? [[0, 0]]), text: t('mep.ufh.rooms', { n: picked.size }) };
      },
      scene(scene) {
        const { S, kb } = kit();
        if (S.kind !== 'plan') return;
        const pen = { w: 0, dash: 'solid' as const, color: systemKind('pipe', 'hhw')?.pen ?? '' };
        // The key is the id of the loop shifted by kb. ownKeys must build it in the same way, and
        // pick subtracts kb again to find the loop.
        for (const loop of loops()) scene.symbols.push({ key: kb + loop.id, lines: [lineOf(loop)], pickLines: [lineOf(loop)], pen });
      },
      ownKeys(keys, kb) {
        for (const { id } of loops()) keys.add(kb + id);
      },
      pick(key) {
        const loop = loops().find(({ id }) => id === key - kit().kb);
        return loop ? { kind: TOOL, guid: loop.guid, label: t('mep.ufh.loopname', { n: loop.number, room: loop.roomName }) } : null;
      },
      // The items may belong to other tools too, so only those that pick marked as loops are
      // removed.
      remove: (items) => removeLoops(items.filter(({ kind }) => kind === TOOL).map(({ guid }) => guid)),
      schedules() {
        const { writer, units } = kit();
        const w = writer();
        // All storeys go into the schedule, while loops() holds only those of the level shown.
        const all = readLoops(w);
        if (!all.length) return {};
        const names = new Map(readEquipment(w).map(({ guid, tag, name }) => [guid, tag || name]));
        // Areas are kept in square metres but formatted from square millimetres, hence the factor
        // in the rows and the total: 4 becomes 4,000,000.
        const sum = (value: (loop: FloorLoop) => number) => all.reduce((total, loop) => total + value(loop), 0);
        return {
          ufh: {
            title: t('mep.ufh'),
            head: ['loop', 'outlet', 'room', 'area', 'spacing', 'size', 'length'].map((key) => t(`mep.ufh.col.${key}`)),
            rows: all.map((loop) => [String(loop.number), `${names.get(loop.manifold) ?? t('mep.ufh.nomanifold')}, ${loop.outlet}`, loop.roomName, fmtAreaMm2(loop.area * 1e6, units), lenMark(loop.spacing, units), FLOOR_PIPES[loop.size]?.label ?? loop.size, lenMark(loop.length, units)]),
            nums: all.map(({ area, length }) => ({ area, length })),
            ids: all.map(({ id }) => [id]),
            total: ['', '', '', fmtAreaMm2(sum(({ area }) => area) * 1e6, units), '', '', lenMark(sum(({ length }) => length), units)],
          },
        };
      },
    }, { tool: TOOL, id: 'floorheat.draw', label: 'mep.ufh', icon: 'temperature-plus', group, tip: 'mep.ufh.tip' }),
    drawnSection(app, kit, TOOL, (ids): SectionContent[] | null => {
      const own = loops().filter(({ id }) => ids.has(id));
      // The section shows for exactly one loop. With a second loop, or anything else selected
      // beside it, the sizes differ or are not 1 and there is no section.
      if (own.length !== ids.size || own.length !== 1) return null;
      const [loop] = own;
      const { units } = kit();
      // The manifold may have been deleted since. The loop then still shows, with a text in place
      // of the name.
      const from = readEquipment(kit().writer()).find(({ guid }) => guid === loop.manifold);
      const row = (key: string, value: string) => ({ label: t(key), value });
      return [{
        id: LOOP_PSET, title: t('mep.ufh.loopname', { n: loop.number, room: loop.roomName }),
        rows: [
          row('mep.ufh.col.outlet', `${from ? from.tag || from.name : t('mep.ufh.nomanifold')}, ${loop.outlet}`),
          row('mep.ufh.col.room', loop.roomName),
          row('mep.ufh.col.area', fmtAreaMm2(loop.area * 1e6, units)),
          row('mep.ufh.spacing', lenMark(loop.spacing, units)),
          row('mep.ufh.size', FLOOR_PIPES[loop.size]?.label ?? loop.size),
          row('mep.ufh.radius', lenMark(loop.radius, units)),
          row('mep.ufh.col.length', lenMark(loop.length, units)),
          row('mep.ufh.covered', `${Math.round(loop.covered * 100)} %`),
        ],
      }];
    }),
  );
}
