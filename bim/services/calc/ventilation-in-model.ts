/// The model's rooms with the air that they need and get. Rules go by the use of a room, which is its name; they and the
/// people in a room are kept on the project.

import { airNeed, terminalsIn, type AirRoom, type AirRule, type AirTerminal } from '../../../engines/flow';
import { inPolygon, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { readLevels } from '../../model/levels';
import { namedRooms } from '../../walls/loops/named-rooms';
import { loopReader } from '../../walls/loops/storey-loops';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { portsAt, readEquipment } from '../equipment/equipment';
import { readFixturePorts } from '../fixtures/ports-in-file';
import { readLoads } from './loads';

const VENT_PSET = 'Orvane_Ventilation';
const USUAL = 'default';

export interface VentSettings {
  rules: Record<string, AirRule>; // by use, in lower case
  limits: Record<string, number>; // m/s by system
  people: Record<string, number>; // by room
}

/// Starting values: half a change an hour, and more where it is damp.
const RULES: Record<string, AirRule> = {
  [USUAL]: { mode: 'ach', ach: 0.5 },
  bathroom: { mode: 'ach', ach: 4 },
  kitchen: { mode: 'ach', ach: 3 },
  office: { mode: 'people', perPersonLps: 10, perM2Lps: 0, areaPerPersonM2: 10 },
  'meeting room': { mode: 'people', perPersonLps: 10, perM2Lps: 0, areaPerPersonM2: 2 },
};

export function readVentSettings(w: ModelWriter): VentSettings {
  const [project] = w.index.ofType('IFCPROJECT');
  const set = project === undefined ? null : ownSet(w, project, VENT_PSET);
  const part = <T>(name: string): Record<string, T> | null => {
    try {
      const value: unknown = JSON.parse(set?.text(name) || 'null');
      return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, T>) : null;
    } catch {
      return null;
    }
  };
  const rules = part<AirRule>('Rates');
  return { rules: rules?.[USUAL] ? rules : { ...RULES, ...rules }, limits: part<number>('Limits') ?? {}, people: part<number>('People') ?? {} };
}

export const saveVentSettings = ({ rules, limits, people }: VentSettings) =>
  op((w) => {
    const project = w.index.ofType('IFCPROJECT')[0] ?? refuse('vent.err.noproject');
    w.upsertPset(project, VENT_PSET, [['Rates', 'IFCTEXT', JSON.stringify(rules)], ['Limits', 'IFCTEXT', JSON.stringify(limits)], ['People', 'IFCTEXT', JSON.stringify(people)]]);
    return { id: project, ids: [project] };
  });

export interface VentRoom extends AirRoom {
  name: string;
  levelName: string;
  use: string;
  key: string; // of its people
}

export const usual = USUAL;

export function readVentRooms(w: ModelWriter, { rules, people }: VentSettings): VentRoom[] {
  const levels = readLevels(w);
  const loops = loopReader(w, levels);
  return levels.flatMap((level) => {
    const names = namedRooms(w, level.id);
    const found = loops(level.id).rooms.map(({ poly, holes, area, centroid }) => {
      const room = names.find(({ seed }) => inPolygon(poly, seed) && !holes.some((hole) => inPolygon(hole, seed)));
      return { poly, area, name: room?.name.trim() ?? '', seed: room?.seed ?? centroid };
    });
    return found.map(({ poly, area, name, seed }, i): VentRoom => {
      // a room without a name, or one of several with it, is told by where it lies
      const alone = name && found.filter((one) => one.name === name).length === 1;
      const key = `${level.guid}|${name}${alone ? '' : `|${seed.map((value) => Math.round(value / 100)).join()}`}`;
      const use = name.toLowerCase();
      return {
        id: `${level.id}#${i}`, key, level: level.id, levelName: level.name, name: name || t('vent.room', { n: i + 1 }),
        use: use && Object.hasOwn(rules, use) ? use : USUAL,
        areaM2: area / 1e6, volumeM3: (area * level.height) / 1e9, people: Object.hasOwn(people, key) ? people[key] : 0, poly,
      };
    });
  });
}

/// Air terminals whose airflow is known, at their place in the storey's plan.
export function readTerminals(w: ModelWriter): AirTerminal[] {
  const own = readEquipment(w).flatMap((eq): AirTerminal[] => {
    const lps = readLoads(w, eq.id).airflowLps ?? 0;
    const port = lps > 0 ? portsAt(eq).find(({ kind }) => kind === 'duct') : undefined;
    return port ? [{ id: eq.guid, p: [eq.x, eq.y] as Point, level: eq.storey, lps, system: port.system }] : [];
  });
  const foreign = readFixturePorts(w).filter(({ domain, id }) => domain === 'duct' && id).flatMap((port): AirTerminal[] => {
    const lps = readLoads(w, port.owner).airflowLps ?? 0;
    return lps > 0 ? [{ id: port.ownerGuid, p: [port.p[0], port.p[1]], level: port.storey, lps, system: port.system }] : [];
  });
  return [...own, ...foreign];
}

export interface VentRow {
  room: VentRoom;
  needLps: number;
  people: number;
  supply: number;
  exhaust: number;
  shortLps: number;
  notes: string[];
}

export function ventilation(w: ModelWriter, settings: VentSettings = readVentSettings(w)): VentRow[] {
  const rooms = readVentRooms(w, settings);
  const air = terminalsIn(rooms, readTerminals(w)).rooms;
  return rooms.map((room) => {
    const { lps, people, notes } = airNeed(room, settings.rules[room.use]);
    const { supply, exhaust } = air.get(room.id)!;
    // a bathroom gets its air by what is taken out of it
    return { room, needLps: lps, people, supply, exhaust, shortLps: Math.max(0, lps - Math.max(supply, exhaust)), notes };
  });
}
