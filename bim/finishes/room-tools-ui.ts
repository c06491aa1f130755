/// Tools that work on whole rooms: drawing one with its walls, making one of two, and lining one.

import { loopAt } from '../../base/loops';
import type { Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { FLOOR_THICKNESS } from '../floors/loop-floors';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { outlineTool } from '../plan/tools/outline-tool-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import type { Room } from '../spaces/spaces';
import { readWallOpenings } from '../walls/openings/holes';
import { drawTop } from '../walls/tools/wall-tool';
import { wallGeom } from '../walls/wall-geometry';
import { typeName, typeThickness, wallType, wallTypes } from '../walls/wall-types';
import { lenMark } from '../core/units';
import { wordsOf } from '../core/words-of';
import { finishPlan, nearestSide } from './finish-plan';
import { addFinishWalls, finishWallsOf, flipFinishWall, LINING } from './linings';
import { drawRoom, joinRooms } from './room-ops';
import { planRoom, ROOM_MODES, type RoomMode } from './room-plan';

const [drawIcon, joinIcon, liningIcon] = iconNames('room', 'arrows-join', 'texture');

/// The wall types of the file, each with its thickness.
const typeChoices = ({ writer, units }: DrawKit) =>
  wallTypes(writer()).map((type) => [type.key, `${typeName(type)} (${lenMark(typeThickness(type), units)})`] as const);

/**
 * The kit is fetched anew in each handler, so level, walls and writer are those of the moment,
 * while the settings live as long as the tool. A finished outline is first tried with planRoom and
 * only then committed as drawRoom.
 */
export function drawRoomTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { shape: 'rect' as 'rect' | 'poly', mode: 'inside' as RoomMode, typeKey: 'generic-100', floor: true };
  const options = createOptions(kit, () => {
    const { choice, flag } = fieldsOf(settings);
    return [
      choice('shape', t('roomdraw.shape'), (['rect', 'poly'] as const).map((each) => [each, t(`roomdraw.shape.${each}`)])),
      choice('mode', t('roomdraw.mode'), ROOM_MODES.map((each) => [each, t(`roomdraw.mode.${each}`)])),
      choice('typeKey', t('wall.type'), typeChoices(kit())),
      flag('floor', t('model.floor')),
    ];
  });
  // The 100 is only a stand-by for the trial in finish when the type is not found; drawRoom itself
  // refuses an unknown type.
  const thickness = () => {
    const type = wallType(settings.typeKey, kit().writer());
    return type ? typeThickness(type) : 100;
  };
  return outlineTool(kit, {
    tool: 'drawroom',
    options,
    rectangle: () => settings.shape === 'rect',
    refused: 'roomdraw.err.small',
    face() {
      const n = kit().S.chain.length;
      // The hint follows the points set so far: a rectangle changes it after its first corner, a
      // polygon from the third point on, when there is enough to enclose an area.
      return { label: t('tool.drawroom'), icon: drawIcon, hint: t(`roomdraw.hint.${settings.shape === 'rect' ? (n ? 'rect2' : 'rect') : n > 2 ? 'poly3' : 'poly'}`) };
    },
    finish(points) {
      const { level, levelAbove, commit, status, wallsHere } = kit();
      if (!level) return false;
      const { mode, typeKey, floor } = settings;
      try {
        // The result is dropped. The call is made for its refusals, so that an outline too small,
        // or one whose walls all stand already, is told in the status line and nothing is
        // committed.
        planRoom(points, { mode, t: thickness(), walls: wallsHere });
      } catch (error) {
        status(wordsOf(error), true);
        return false;
      }
      const top = drawTop({ top: 'level', height: 0 }, levelAbove ? [levelAbove] : [], level.height);
      // What drawTop gives is spread last, so it would win over a field of the same name.
      const spec = { storey: level.guid, points, mode, typeKey, floor: floor ? { kind: 'concrete', thickness: FLOOR_THICKNESS } : null, ...top };
      return !!commit(drawRoom(spec), { label: t('tool.drawroom'), verb: t('model.verb.drew'), select: [] });
    },
  });
}

/// The room under a point of the storey shown, with its outline.
function roomAt({ S }: DrawKit, p: Point): { room: Room; poly: Point[] } | null {
  // Until loops have been worked out the list is empty, and no room is found.
  const loop = loopAt([...(S.loops?.rooms ?? [])], p);
  // loopAt with a single loop serves as the test whether a seed lies in it. The storey is compared
  // too, since rooms on different storeys can have seeds at the same place.
  const room = loop && S.data?.derived.spaces.find(({ storey, seed }) => storey === S.level && loopAt([loop], seed));
  return loop && room ? { room, poly: loop.poly } : null;
}

/**
 * The first click remembers a room, the second joins the other one to it. Clicking the same room
 * twice is left to joinRooms, which refuses it.
 */
export function joinRoomsTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  let first: Room | null = null;
  return spotTool(kit, {
    tool: 'joinrooms',
    face: () => ({ label: t('tool.joinrooms'), icon: joinIcon, hint: t(first ? 'roomdraw.hint.join2' : 'roomdraw.hint.join') }),
    click(p) {
      const { level, commit, status, faceChanged } = kit();
      const found = roomAt(kit(), p);
      // A click beside any room leaves the first choice as it was, so the second room can be tried
      // again.
      if (!found || !level) return status(t('roomdraw.err.noroom'), true);
      const one = first;
      // Cleared before the commit, so the next click starts a new pair whether or not the join
      // went through.
      first = one ? null : found.room;
      if (one) commit(joinRooms(level.guid, one.guid, found.room.guid), { label: t('tool.joinrooms'), verb: t('model.verb.changed') });
      return faceChanged();
    },
    show(overlay, p) {
      const here = roomAt(kit(), p);
      // The remembered room is looked up again by its seed, so its outline comes from the present
      // loops and not from those of the first click.
      const one = first && roomAt(kit(), first.seed);
      for (const each of [one, here]) if (each) overlay.walls.push(each.poly);
    },
    dropped() {
      // Read before it is cleared, since the answer tells whether there was a choice to drop.
      const had = !!first;
      first = null;
      kit().faceChanged();
      return had;
    },
  });
}

/**
 * With 'all', a click lines the whole room at once. With 'pick', clicks gather sides of one room
 * until the button or Enter hands them to take, which passes them to line.
 */
export function finishWallsTool(kit: () => DrawKit): DrawExtension {
  const { t } = kit();
  const settings = { finSides: 'all' as 'all' | 'pick', finType: LINING };
  let finRoom = '';
  // Indices of sides in the outline of finRoom; they mean nothing for another room, so the two are
  // reset together.
  let picked = new Set<number>();
  // Null for sides stands for the whole room, a list for the picked ones. The picks are dropped
  // after the commit, whatever came of it.
  const line = (room: Room, sides: number[] | null) => {
    const { level, commit } = kit();
    if (!level) return;
    const roomName = `${room.number} ${room.name}`.trim();
    commit(addFinishWalls({ storey: level.guid, room: room.guid, roomName, seed: room.seed, sides, typeKey: settings.finType }), { label: t('tool.finishwalls'), verb: t('model.verb.drew') });
    drop();
  };
  const drop = () => {
    const had = picked.size > 0;
    [finRoom, picked] = ['', new Set()];
    kit().faceChanged();
    return had;
  };
  // The room is found again by its guid, as the derived spaces may have been renewed since the
  // picks. The answer says whether the room is still there, not whether anything was lined.
  const take = () => {
    const room = kit().S.data?.derived.spaces.find(({ guid }) => guid === finRoom);
    if (room && picked.size) line(room, [...picked]);
    return !!room;
  };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice } = fieldsOf(settings);
    const lining = wallType(LINING)!;
    // The button is there only while something is picked, which is why a click on a side refreshes
    // the options.
    return [
      choice('finSides', t('roomdraw.sides'), [['all', t('roomdraw.sides.all')], ['pick', t('roomdraw.sides.pick')]]),
      choice('finType', t('wall.type'), [[LINING, `${t('roomdraw.lining')} (${lenMark(typeThickness(lining), kit().units)})`], ...typeChoices(kit())]),
      ...(picked.size ? [{ kind: 'button' as const, id: 'line', label: t('roomdraw.line'), icon: liningIcon, run: () => void take() }] : []),
    ];
  });
  const tool = spotTool(kit, {
    tool: 'finishwalls',
    options,
    face: () => ({ label: t('tool.finishwalls'), icon: liningIcon, hint: t(settings.finSides === 'all' ? 'roomdraw.hint.finish' : 'roomdraw.hint.sides') }),
    click(p) {
      const found = roomAt(kit(), p);
      if (!found) return kit().status(t('roomdraw.err.noroom'), true);
      if (settings.finSides === 'all') return line(found.room, null);
      if (found.room.guid !== finRoom) [finRoom, picked] = [found.room.guid, new Set()];
      const side = nearestSide(found.poly, p);
      // Set.delete answers false for a side that was not picked, so one line both adds a side and
      // takes it away again.
      if (!picked.delete(side)) picked.add(side);
      options.refresh();
      return kit().redrawOverlay();
    },
    show(overlay, p) {
      const { writer, wallsHere } = kit();
      const here = roomAt(kit(), p);
      // One side as four numbers in a row, x and y of both ends. The remainder closes the outline:
      // side 3 of a rectangle runs from corner 3 back to corner 0.
      const edge = (poly: Point[], i: number) => [...poly[i], ...poly[(i + 1) % poly.length]];
      const room = kit().S.data?.derived.spaces.find(({ guid }) => guid === finRoom);
      const chosen = room && roomAt(kit(), room.seed);
      // The picked sides stay drawn even when the pointer is outside every room, so this comes
      // before the return below.
      if (chosen) overlay.lines.push(...[...picked].map((i) => edge(chosen.poly, i)));
      if (!here) return;
      if (settings.finSides === 'pick') return void overlay.lines.push(edge(here.poly, nearestSide(here.poly, p)));
      const type = wallType(settings.finType, writer());
      // Holds the guids of the room's present linings together with those of their hosts;
      // finishPlan gets it along with the walls.
      const lined = new Set(finishWallsOf(writer(), here.room.guid, wallsHere).flatMap(({ guid, hosts }) => [guid, ...hosts]));
      if (type) for (const { a, b } of finishPlan(here.poly, wallsHere, typeThickness(type), null, lined)) overlay.lines.push([...a, ...b]);
      return undefined;
    },
    dropped: drop,
  });
  // Enter is taken only while sides are picked; otherwise the key goes on to the spot tool's own
  // handler, if it has one.
  return { ...tool, key: (event, key) => (key === 'enter' && picked.size > 0 ? take() : tool.key?.(event, key)) };
}

/// Linings in the plan and in the properties panel. Walls that touch are drawn as one, so a lining shows where its back is.
export const liningPicture = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  scene(scene) {
    const { kb, wallsHere, writer } = kit();
    const linings = wallsHere.filter(({ lining }) => lining);
    if (!linings.length) return;
    const holes = readWallOpenings(writer(), linings);
    for (const wall of linings) {
      const { at, L } = wallGeom(wall);
      // An opening breaks the line only if the cut plane passes between its sill and its top, so a
      // window wholly above the cut leaves it unbroken. The order along the wall matters for the
      // pairs formed next.
      const open = holes.filter((hole) => hole.wall === wall.id && hole.sill < scene.cutZ && hole.sill + hole.height > scene.cutZ).sort((p, q) => p.offset - q.offset);
      // Stops alternate between the start and end of a drawn stretch. A 4000 wall with a 900
      // opening at 1000 gives 0, 1000, 1900, 4000: lines from 0 to 1000 and from 1900 to 4000.
      const stops = [0, ...open.flatMap(({ offset, width }) => [offset, offset + width]), L];
      // Even places begin a stretch. Those of 1 or less are left out, which also drops the
      // negative ones that overlapping openings would give.
      const thin = stops.flatMap((s, i) => (i % 2 === 0 && stops[i + 1] - s > 1 ? [[...at(s, -wall.t / 2), ...at(stops[i + 1], -wall.t / 2)]] : []));
      // A lining that ends below the cut or starts above it gets no line.
      if (wall.baseOffset < scene.cutZ && wall.baseOffset + wall.height > scene.cutZ) scene.symbols.push({ key: kb + wall.id, thin });
    }
  },
  wallProps(wall, rows) {
    if (!wall.lining) return;
    const { t, commit, kb, writer, select } = kit();
    const own = finishWallsOf(writer(), wall.lining);
    const mark = own.find(({ guid }) => guid === wall.guid);
    // The lining field of a wall holds the guid of its room. When that room is no longer among the
    // spaces, the name kept with the lining is shown, and failing that a dash.
    const room = kit().S.data?.derived.spaces.find(({ guid }) => guid === wall.lining);
    rows.field(t('prop.finishof'), rows.el('span', null, (room ? `${room.number} ${room.name}`.trim() : mark?.roomName) || '–'));
    rows.field('', rows.button(t('prop.flip'), 'flip', () => void commit(flipFinishWall(wall.guid), rows.one())));
    rows.field('', rows.button(t('prop.selectall'), 'linings', () => select(own.map(({ id }) => kb + id))));
  },
});
