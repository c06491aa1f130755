/// The schedules of finishes: what rooms have on their floors, walls and ceilings, the zones on walls, and what has to be
/// ordered.

import { fmtArea, lenMark } from '../core/units';
import { measureCtx, readMethodSetting } from '../model/measuring/setting';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { Schedule, Schedules } from '../plan/schedules/schedules';
import { loopReader } from '../walls/loops/storey-loops';
import { revealLength } from '../walls/openings/heads';
import type { Wall } from '../walls/wall';
import { inUse } from '../write/own-sets';
import { curtainRows, CURTAIN_PSET, readCurtains } from './curtains';
import { casingsOf } from './paint';
import { casingInputs, dressedRooms, finishData, FINISH_PSET as ROOM_PSET, readFinishes } from './room-finish-model';
import { coverings, FINISH_PSET, readWallFinishes, wallFinishRows } from './wall-finish-model';
import { byFinish, byRoom, type FinishRow } from './wall-finishes';

/**
 * Takes mm³, of which 1e9 make 1 m³. Four decimals keep thin layers visible: 2 m² of a 3 mm layer
 * is 6,000,000 mm³ and reads 0.0060 m³.
 */
export const cubic = (mm3: number): string => `${(mm3 / 1e9).toFixed(4)} m³`;

/**
 * Takes a function and not the kit itself, so that schedules() works with the kit of the moment
 * whenever it is asked.
 */
export const finishSchedules = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  schedules(): Schedules {
    const w = kit().writer();
    // A group is built only where its property set is in use. The one for rooms comes also when
    // some opening has a reveal, because a reveal names its finish without any entry for a room.
    // Keys must differ between the groups, since a later spread overwrites an equal key.
    return { ...(inUse(w, ROOM_PSET) || kit().S.data?.walls.some(({ holes = [] }) => holes.some(({ reveal }) => reveal)) ? roomSchedules(kit()) : {}), ...(inUse(w, FINISH_PSET) ? wallSchedules(kit()) : {}), ...(inUse(w, CURTAIN_PSET) ? curtainSchedules(kit()) : {}) };
  },
});

/// The finishes of reveals, which openings name themselves.
export function revealFinishes(walls: readonly Pick<Wall, 'id' | 't' | 'holes'>[]): { finish: string; area: number; walls: number[] }[] {
  // Gathers by finish. Walls are kept as a set, so a wall with three openings of the same finish
  // is listed once, while the areas of all three are added.
  const found = new Map<string, { area: number; walls: Set<number> }>();
  for (const { id, t: thick, holes = [] } of walls) {
    for (const { reveal, head, width, height } of holes) {
      if (!reveal) continue;
      const one = found.get(reveal.finish) ?? { area: 0, walls: new Set() };
      found.set(reveal.finish, one);
      // In mm². A reveal without a depth of its own is as deep as the wall: a length of 5000 in a
      // wall of 200 gives 1,000,000 mm², or 1 m². A depth of 0 counts as given and adds nothing.
      one.area += revealLength(head, width, height) * (reveal.depth ?? thick);
      one.walls.add(id);
    }
  }
  return [...found].map(([finish, { area, walls: of }]) => ({ finish, area, walls: [...of] })).sort((a, b) => a.finish.localeCompare(b.finish));
}

/**
 * Builds its tables from one run of finishData and one of casingsOf, so that room rows, totals and
 * wallpaper rest on the same measuring.
 */
function roomSchedules({ t, units, writer, S }: DrawKit): Schedules {
  const w = writer();
  const data = S.data;
  const doc = readFinishes(w);
  if (!data) return {};
  const { rooms, result } = finishData(w, doc, data, loopReader(w, data.levels), measureCtx(data, readMethodSetting(w).method, t));
  const ids = new Map(rooms.map(({ guid, id }) => [guid, id]));
  // Results name rooms by guid, while a schedule row points at elements by number. A guid without
  // a room in the result of finishData is dropped and leaves no gap.
  const idsOf = (guids: readonly string[]) => guids.flatMap((guid) => ids.get(guid) ?? []);
  const casings = casingsOf(casingInputs(data), doc.casings);
  const reveals = revealFinishes(data.walls);
  const walls = new Map(data.walls.map((wall) => [wall.guid, wall]));
  const pieces = new Map<string, number>(); // cut from each roll so far
  // Returns the count after adding one, which works because Map.set returns the map. It has to be
  // called once per row and in sorted order. The key holds the finish's name too, so roll 1 of one
  // paper is counted apart from roll 1 of another.
  const piece = (roll: string) => pieces.set(roll, (pieces.get(roll) ?? 0) + 1).get(roll)!;
  // By name, then roll, then place on the roll. The piece numbers depend on it: with cuts at 5300,
  // 0 and 2650 on one roll, the one at 0 becomes piece 1 and the one at 5300 piece 3.
  const papers = result.totals.flatMap(({ name, rolls }) => (rolls?.cuts ?? []).map((cut) => ({ name, ...cut }))).sort((a, b) => a.name.localeCompare(b.name) || a.roll - b.roll || a.from - b.from);
  const marks = new Map(data.openings.map(({ id, mark, name }) => [id, mark || name]));
  // Within a table, rows, nums and ids run in parallel, so a change of order or filter in one has
  // to be made in the others. In finishtotals the reveals follow the finishes in all three, their
  // three cells filled up with seven empty ones to match ten headings. Adhesive and grout are
  // rounded up: 12.1 becomes 13.
  const found: Record<string, Schedule> = {
    roomfinishes: {
      title: t('fin.sch.rooms'),
      head: ['room', 'surface', 'finish', 'area', 'tiles', 'paint'].map((key) => t(`fin.sch.${key}`)),
      rows: result.rows.map(({ roomName, surface, name, area, tiles, paint }) => [roomName, t(`fin.surface.${surface}`), name, fmtArea(area, units), tiles ? String(tiles.tiles) : '', paint ? paint.litres.toFixed(1) : '']),
      nums: result.rows.map(({ area, tiles, paint }) => ({ area, tiles: tiles?.tiles ?? 0, paint: paint?.litres ?? 0 })),
      ids: result.rows.map(({ room }) => idsOf([room])),
    },
    finishtotals: {
      title: t('fin.sch.totals'),
      head: ['finish', 'kind', 'area', 'tiles', 'paint', 'cans', 'adhesive', 'grout', 'rolls', 'reveals'].map((key) => t(`fin.sch.${key}`)),
      rows: [...result.totals.map(({ name, kind, area, tiles, paint, materials, rolls, reveals: long }) => [
        name, t(`fin.kind.${kind}`), fmtArea(area, units), tiles ? String(tiles) : '', paint ? paint.litres.toFixed(1) : '',
        paint ? paint.cans.map(({ size, count }) => `${count} × ${size} l`).join(', ') : '',
        materials?.adhesive ? String(Math.ceil(materials.adhesive)) : '', materials?.groutKg ? String(Math.ceil(materials.groutKg)) : '',
        rolls?.rolls ? String(rolls.rolls) : '', long ? lenMark(long, units) : '',
      ]), ...reveals.map(({ finish, area }) => [finish, t('fin.sch.reveals.of'), fmtArea(area, units), ...Array.from({ length: 7 }, () => '')])],
      nums: [...result.totals.map(({ area, tiles }) => ({ area, tiles })), ...reveals.map(({ area }) => ({ area, tiles: 0 }))],
      ids: [...result.totals.map(({ finish }) => idsOf([...new Set(result.rows.filter((row) => row.finish === finish).map(({ room }) => room))])), ...reveals.map(({ walls }) => walls)],
    },
    wallpaper: {
      title: t('fin.sch.paper'),
      head: ['finish', 'roll', 'piece', 'room', 'wall', 'length', 'from'].map((key) => t(`fin.sch.${key}`)),
      rows: papers.map(({ name, roll, from, strip }) => [name, String(roll), String(piece(`${name} ${roll}`)), strip.roomName, walls.get(strip.wall)?.mark || walls.get(strip.wall)?.name || String(strip.side), lenMark(strip.length, units), lenMark(from, units)]),
      nums: papers.map(({ roll, from, strip: { length } }) => ({ roll, length, from })),
      ids: papers.map(({ strip }) => (walls.has(strip.wall) ? [walls.get(strip.wall)!.id] : [])),
    },
    casings: {
      title: t('fin.sec.casings'),
      head: ['opening', 'sides', 'length', 'pieces', 'jamb'].map((key) => t(`fin.sch.${key}`)),
      rows: casings.rows.map(({ id, sides, length, cuts, jamb }) => [marks.get(id) ?? '', String(sides), lenMark(length, units), cuts.map((cut) => lenMark(cut, units)).join(', '), jamb ? `${lenMark(jamb.length, units)} × ${lenMark(jamb.width, units)}` : '']),
      nums: casings.rows.map(({ sides, length }) => ({ sides, length })),
      ids: casings.rows.map(({ id }) => [id]),
      total: [t('model.sch.total'), '', lenMark(casings.length, units), t('fin.sch.stock', { n: casings.pieces }), lenMark(casings.jambLength, units)],
    },
  };
  // Drops tables without rows, so a project with painted rooms alone shows no empty table of
  // wallpaper.
  return Object.fromEntries(Object.entries(found).filter(([, { rows }]) => rows.length));
}

function curtainSchedules({ t, units, writer, S }: DrawKit): Schedules {
  const w = writer();
  const data = S.data;
  if (!data) return {};
  const rows = curtainRows(dressedRooms(data, loopReader(w, data.levels)), readCurtains(w));
  const known = new Map(data.openings.map((opening) => [opening.guid, opening]));
  // Falls back from the mark to the name and then to the word for unmarked. The keys must be guids
  // found in data.openings: any other would throw here, and in ids below.
  const marks = (keys: readonly string[]) => keys.map((key) => known.get(key)!.mark || known.get(key)!.name || t('cur.unmarked')).join(', ');
  const ids = (of: readonly { keys: string[] }[]) => of.map(({ keys }) => keys.map((key) => known.get(key)!.id));
  // Split by kind because the tables differ: a curtain has fabric, tape and hooks to add up, a
  // blind just its width and height.
  const [curtains, blinds] = [rows.filter((row) => row.kind === 'curtain'), rows.filter((row) => row.kind === 'blind')];
  const long = (mm: number) => lenMark(mm, units);
  const sum = (key: 'fabric' | 'tape' | 'hooks') => curtains.reduce((all, { curtain }) => all + curtain[key], 0);
  const head = (...keys: string[]) => keys.map((key) => t(`cur.sch.${key}`));
  const found: Record<string, Schedule> = {
    curtains: {
      title: t('cur.sch.curtains'),
      head: head('room', 'openings', 'rod', 'drop', 'panels', 'widths', 'cut', 'fabric', 'tape', 'hooks'),
      rows: curtains.map(({ room, keys, curtain: c }) => [room, marks(keys), long(c.rod), long(c.drop), String(c.panels), String(c.widths), long(c.cut), long(c.fabric), long(c.tape), String(c.hooks)]),
      nums: curtains.map(({ curtain: { rod, drop, panels, widths, fabric, tape, hooks } }) => ({ rod, drop, panels, widths, fabric, tape, hooks })),
      ids: ids(curtains),
      total: [t('model.sch.total'), '', '', '', '', '', '', long(sum('fabric')), long(sum('tape')), String(sum('hooks'))],
    },
    blinds: {
      title: t('cur.sch.blinds'),
      head: head('room', 'openings', 'width', 'height'),
      rows: blinds.map(({ room, keys, width, height }) => [room, marks(keys), long(width), long(height)]),
      nums: blinds.map(({ width, height }) => ({ width, height })),
      ids: ids(blinds),
    },
  };
  return Object.fromEntries(Object.entries(found).filter(([, { rows: own }]) => own.length));
}

export function wallSchedules({ t, units, writer }: DrawKit): Schedules {
  const w = writer();
  const rows = wallFinishRows(readWallFinishes(w), w);
  // Lost zones count in no table. The note under the last one tells how many there are; if all are
  // lost there are no schedules, and so no note either.
  const there = rows.filter(({ lost }) => !lost);
  if (!there.length) return {};
  const covered = coverings(w);
  // Rows know their zone, and the map of coverings turns it into an element number. A zone without
  // a covering adds nothing, so a row can have fewer ids than zones.
  const idsOf = (own: readonly FinishRow[]) => own.flatMap(({ zone }) => covered.get(zone)?.id ?? []);
  const net = there.reduce((sum, row) => sum + row.net, 0);
  const head = (...keys: string[]) => keys.map((key) => t(`fin.sch.${key}`));
  // Stands in wherever a row has an empty room name.
  const outside = t('evfin.side.out');
  const [finishes, rooms] = [byFinish(there), byRoom(there)];
  const layers = finishes.flatMap((of) => of.layers.map((layer) => ({ of, layer })));
  const lost = rows.length - there.length;
  // The layers table comes only when some finish has more than one layer; otherwise false is
  // spread, which adds no key. Its total of area stays blank because the area repeats for each
  // layer: 10 m² in three layers would add up to 30. A count of 0 lost rows spreads nothing in the
  // same way.
  return {
    wallfinishtotals: {
      title: t('fin.sch.wall.totals'),
      head: head('finish', 'zones', 'area', 'tiles', 'volume', 'inrooms'),
      rows: finishes.map((each) => [each.name, String(each.count), fmtArea(each.net, units), each.tiles ? String(each.tiles) : '', cubic(each.volume), each.rooms.map((room) => room || outside).join(', ')]),
      nums: finishes.map(({ net: area, tiles, volume }) => ({ area, tiles, volume })),
      ids: finishes.map((each) => idsOf(each.rows)),
      total: [t('model.sch.total'), String(there.length), fmtArea(net, units), '', '', ''],
    },
    ...(finishes.some(({ layers: own }) => own.length > 1) && {
      wallfinishlayers: {
        title: t('fin.sch.wall.layers'),
        head: [t('fin.sch.finish'), t('fin.layer'), t('fin.f.material'), t('fin.f.thickness'), t('fin.sch.area'), t('fin.sch.volume')],
        rows: layers.map(({ of, layer }) => [of.name, t(`fin.layer.${layer.role}`), layer.material, lenMark(layer.thickness, units), fmtArea(of.net, units), cubic(layer.volume)]),
        nums: layers.map(({ of, layer: { thickness, volume } }) => ({ thickness, area: of.net, volume })),
        ids: layers.map(({ of }) => idsOf(of.rows)),
        total: [t('model.sch.total'), '', '', '', '', cubic(layers.reduce((sum, { layer }) => sum + layer.volume, 0))],
      },
    }),
    wallfinishrooms: {
      title: t('fin.sch.wall.rooms'),
      head: head('room', 'zones', 'area', 'finishes'),
      rows: rooms.map((each) => [each.room || outside, String(each.count), fmtArea(each.net, units), each.finishes.map(({ name, net: area }) => `${name} ${fmtArea(area, units)}`).join(', ')]),
      nums: rooms.map(({ net: area }) => ({ area })),
      ids: rooms.map((each) => idsOf(each.rows)),
      total: [t('model.sch.total'), String(there.length), fmtArea(net, units), ''],
    },
    wallfinishes: {
      title: t('fin.sch.wall.zones'),
      head: head('wall', 'room', 'finish', 'area', 'tiles', 'volume'),
      rows: there.map((row) => [row.wallName, row.room || outside, row.typeName, fmtArea(row.net, units), row.tiles ? String(row.tiles.tiles) : '', cubic(row.volume)]),
      nums: there.map(({ net: area, tiles, volume }) => ({ area, tiles: tiles?.tiles ?? 0, volume })),
      ids: there.map((row) => idsOf([row])),
      total: [t('model.sch.total'), '', '', fmtArea(net, units), '', ''],
      ...(lost && { note: t('fin.sch.lost', { n: lost }) }),
    },
  };
}
