/// Equipment, fixtures and devices of the open model, as add-ons place and change them, and the frame that the structural
/// analysis sees. Each change is one undo step, named after the add-on.

import type { DeviceChanges, EquipmentChanges, Fixture, HalvynAnalysis, NewEquipment, NewFixture, Placed } from '../../shell/addons/api';
import type { OwnAddon } from '../../shell/addons/loader';
import { t } from '../../shell/texts/i18n';
import { changeDevice, readDevices, removeDevices } from '../electrical/devices';
import { categoryFor } from '../families/hosts';
import { readFamilyElements } from '../families/family-elements';
import { placeFamily } from '../families/family-ops';
import { familyFor, familyGroups } from '../families/family-store';
import { starters } from '../families/starters';
import { readLevels } from '../model/levels';
import { connectorsOf } from '../services/equipment/connectors';
import { changeEquipment, placeEquipment, readEquipment, removeEquipment } from '../services/equipment/equipment';
import { EQUIPMENT } from '../services/equipment/kinds';
import { fixtureKind } from '../services/fixtures/fixtures';
import { asksFor, jobsOf, runsFor } from '../services/routing/connect';
import { placeRuns } from '../services/runs/run-ops';
import type { OpResult } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import type { Commit } from './services-side';

/**
 * Counted on the list as given, before repeated GlobalIds fall together.
 */
const MOST_GUIDS = 5000;
const [TAG, DEVICE_TAG, NAME, LABEL] = [40, 20, 120, 200]; // letters

/**
 * Refuses NaN, the infinities and numbers written as text, which typeof alone would partly let
 * through.
 */
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
/**
 * Gives a shallow copy, so adding or replacing fields in the caller's object later has no effect
 * here. Arrays and null count as not given.
 */
const recordOf = (value: unknown) => (typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...(value as Record<string, unknown>) } : undefined);
/**
 * Undefined and null stay undefined, so that given() can drop them. An empty text is kept and
 * counts as a change.
 */
const cut = (value: unknown, most: number) => (value === undefined || value === null ? undefined : String(value).slice(0, most));

/// The numbers among some changes. A text with a number in it counts as that number.
function numbersOf<K extends string>(changes: Partial<Record<K, unknown>>, keys: readonly K[], call: string): Partial<Record<K, number>> {
  const found: Partial<Record<K, number>> = {};
  for (const key of keys) {
    const given = changes[key];
    // Null means the same as leaving the field out, not zero.
    if (given === undefined || given === null) continue;
    // A blank text is not converted, since Number(' ') would be 0; it stays a text and fails the
    // check below. So ' 12 ' gives 12, while '12 mm' becomes NaN and is refused.
    const value = typeof given === 'string' && given.trim() ? Number(given) : given;
    if (!isNumber(value)) throw new Error(`${call}: ${key} is a number`);
    found[key] = value;
  }
  return found;
}

/// Drops what was not given.
const given = <T extends object>(values: T): Partial<T> => Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as Partial<T>;

function guidsOf(guids: unknown, call: string): Set<string> {
  // One bad entry refuses the whole list, so a removal is never carried out for part of a
  // malformed request.
  if (!Array.isArray(guids) || !guids.length || guids.length > MOST_GUIDS || guids.some((guid) => typeof guid !== 'string' || !guid)) throw new Error(`${call}: a list of 1 to ${MOST_GUIDS} GlobalIds`);
  return new Set(guids as string[]);
}

export function elementsSide(w: () => ModelWriter, commit: Commit) {
  // The limit covers the whole label, so a long add-on name leaves less room for the text after
  // it.
  const step = (own: OwnAddon, text: unknown) => `${own.manifest.name}: ${String(text)}`.slice(0, LABEL);
  // Callers await the commit before this runs, so w() is asked for the GlobalId after the change.
  // The created list holds every element made, not only the main one.
  const placed = ({ id, made }: OpResult & { made: Map<string, number> }): Placed => ({ guid: w().guidOf(id ?? 0) ?? '', created: [...made.keys()] });
  const isFixture = (writer: ModelWriter, key: string): boolean => {
    const family = familyFor(writer, key);
    // An unknown key finds no family and counts as no fixture. Families hosted by walls are left
    // out, as placeFixture gives a storey and a point but no wall.
    return !!family && family.host !== 'wall' && categoryFor(family).kind === 'fixture';
  };

  return {
    async placeEquipment(own: OwnAddon, piece: NewEquipment): Promise<Placed> {
      // A missing piece becomes an empty object and so ends in the message about kind, not in a
      // TypeError.
      const { kind, x, y, z, rot, storey, values, tag, name, label = kind } = piece ?? {};
      // Looks at the table's own keys only, so that an inherited name such as 'toString' does not
      // pass as a kind.
      if (!Object.hasOwn(EQUIPMENT, String(kind))) throw new Error(`mep.placeEquipment: kind is one of ${Object.keys(EQUIPMENT).join(', ')}`);
      if (!isNumber(x) || !isNumber(y)) throw new Error('mep.placeEquipment: x and y in mm (the storey’s plan)');
      // Only x and y are required. A z or rot that is not a finite number becomes 0.
      const spec = { storey: String(storey ?? ''), kind, values: recordOf(values) ?? {}, x, y, z: isNumber(z) ? z : 0, rot: isNumber(rot) ? rot : 0, tag: cut(tag, TAG), name: cut(name, NAME) };
      return placed(await commit(own, step(own, label), placeEquipment(spec)));
    },
    async changeEquipment(own: OwnAddon, guid: string, changes: EquipmentChanges): Promise<{ guid: string }> {
      const { values, tag, label = 'equipment changed' } = changes ?? {};
      // The label is not part of what is changed, so a call that gives nothing but a label is
      // refused below.
      const to = given({ ...numbersOf(changes ?? {}, ['x', 'y', 'z', 'rot'], 'mep.changeEquipment'), values: recordOf(values), tag: cut(tag, TAG) });
      if (typeof guid !== 'string' || !Object.keys(to).length) throw new Error('mep.changeEquipment: (guid, { values, x, y, z, rot, tag })');
      await commit(own, step(own, label), changeEquipment(guid, to));
      return { guid };
    },
    async removeEquipment(own: OwnAddon, guids: readonly string[]): Promise<{ n: number }> {
      const wanted = guidsOf(guids, 'mep.removeEquipment');
      // GlobalIds that no equipment has are passed over without an error; the returned count tells
      // how many were found.
      const gone = readEquipment(w()).filter(({ guid }) => wanted.has(guid)).map(({ guid }) => guid);
      // With nothing found there is no commit, and so no empty undo step.
      if (gone.length) await commit(own, step(own, `${gone.length} equipment removed`), removeEquipment(gone));
      return { n: gone.length };
    },
    async placeLineSet(own: OwnAddon, a: string, b: string): Promise<{ guids: string[]; created: string[] }> {
      const writer = w();
      const all = readEquipment(writer);
      // Unknown GlobalIds drop out here, which the length check below notices. The same one given
      // twice yields two entries, hence the separate comparison of a and b.
      const pair = [a, b].flatMap((guid) => all.find((eq) => eq.guid === guid) ?? []);
      if (pair.length < 2 || a === b) throw new Error('mep.placeLineSet: two equipment GlobalIds (split / VRF units or refnets)');
      const [{ storey }, other] = pair;
      const level = readLevels(writer).find(({ id }) => id === storey);
      if (!level || other.storey !== storey) throw new Error('mep.placeLineSet: both on one level');
      // Sorting by role makes the direction independent of the order of the arguments:
      // 'split-wall' has role 2 and 'split-outdoor' 0, so the outdoor unit comes first. Units of
      // equal role keep the order given. Only connectors of the systems refl and refg take part.
      const refrigerant = pair.sort((one, two) => roleOf(one.kind) - roleOf(two.kind)).map((eq) => ({ id: eq.id, kind: eq.kind, ports: connectorsOf(writer, eq).filter(({ system }) => /^ref[lg]$/.test(system)) }));
      const jobs = jobsOf(refrigerant);
      if (!jobs.length) throw new Error(`mep.placeLineSet: ${t('mep.connect.nofit')}`);
      const { routeAll } = await import('../../engines/route');
      // No obstacles are passed to the router; the lines are bound only to the height between the
      // floor of the level and its full height.
      const rooms = { obstacles: [], crossable: [], low: 0, high: level.height };
      const ways = routeAll(asksFor(jobs, rooms));
      // If a single target is missed, the whole set is refused before anything is written.
      if (ways.some(({ missed }) => missed.length)) throw new Error(`mep.placeLineSet: ${t('mep.connect.noway')}`);
      // Each job is matched with its route by index, so the router's results must stay in the
      // order of the jobs. All runs go into one commit and are undone together.
      const { made } = await commit(own, step(own, 'line set'), placeRuns(jobs.flatMap((job, i) => runsFor(job, ways[i], rooms, level.guid, () => 0))));
      const created = [...made.keys()];
      return { guids: created, created };
    },

    fixtureFamilies(): string[] {
      const writer = w();
      // Joins the families grouped in the model with the starters; the set lists a key found in
      // both once.
      return [...new Set([...familyGroups(writer).keys(), ...starters().map(({ key }) => key)])].filter((key) => isFixture(writer, key));
    },
    fixtures(): Fixture[] {
      const writer = w();
      // An element without a storey, or whose storey has no GlobalId, is listed with an empty text
      // there.
      return readFamilyElements(writer).filter(({ family }) => isFixture(writer, family)).map(({ id, guid, family, storey, x, y, z, rot, size }) => ({
        guid, family, fixture: fixtureKind(writer, id), storey: (storey !== null && writer.guidOf(storey)) || '', x, y, z, rot, size,
      }));
    },
    async placeFixture(own: OwnAddon, fixture: NewFixture): Promise<Placed> {
      const { family, x, y, rot, storey, values, label = 'fixture' } = fixture ?? {};
      if (!isFixture(w(), String(family))) throw new Error('fixtures.place: family is the key of a fixture family (fixtures.families())');
      if (!isNumber(x) || !isNumber(y)) throw new Error('fixtures.place: x and y in mm (the storey’s plan)');
      return placed(await commit(own, step(own, label), placeFamily({ storey: String(storey ?? ''), family, values: { ...values }, x, y, rot: isNumber(rot) ? rot : 0 })));
    },

    async changeDevice(own: OwnAddon, guid: string, changes: DeviceChanges): Promise<{ guid: string }> {
      const { tag, circuit, at, label = 'device changed' } = changes ?? {};
      // The angle is taken out because add-ons give degrees and the operation gets radians: 90
      // becomes about 1.571. Load and height pass as they are.
      const { angle, ...numbers } = numbersOf(changes ?? {}, ['load', 'height', 'angle'], 'elec.changeDevice');
      // A point needs two finite numbers; otherwise it is dropped as if not given, and the other
      // changes still go through. Anything after the second number is left off.
      const to = given({
        ...numbers, angle: angle === undefined ? undefined : (angle * Math.PI) / 180, tag: cut(tag, DEVICE_TAG), circuit: cut(circuit, DEVICE_TAG),
        at: Array.isArray(at) && isNumber(at[0]) && isNumber(at[1]) ? ([at[0], at[1]] as [number, number]) : undefined,
      });
      if (typeof guid !== 'string' || !Object.keys(to).length) throw new Error('elec.changeDevice: (guid, { tag, circuit, load, height, at, angle })');
      await commit(own, step(own, label), changeDevice(guid, to));
      return { guid };
    },
    async removeDevices(own: OwnAddon, guids: readonly string[]): Promise<{ n: number }> {
      const wanted = guidsOf(guids, 'elec.removeDevices');
      const gone = readDevices(w()).filter(({ guid }) => wanted.has(guid)).map(({ guid }) => guid);
      // Counts only devices that were found, so the label and the returned number agree.
      if (gone.length) await commit(own, step(own, `${gone.length} device${gone.length > 1 ? 's' : ''} removed`), removeDevices(gone));
      return { n: gone.length };
    },

    async analysis(): ReturnType<HalvynAnalysis['read']> {
      // Both readers are loaded together, and only once an analysis is asked for.
      const [{ readAnalysis }, { readFrameElements }] = await Promise.all([import('../structure/analysis/settings'), import('../structure/analysis/read-elements')]);
      const writer = w();
      const settings = readAnalysis(writer, { dead: t('frame.case.dead'), live: t('frame.case.live'), both: t('frame.case.dl') });
      const elements = readFrameElements(writer).elements.map(({ gid, cls, type, name, a, b, size, sec }) => ({ gid, cls, type, name, a, b, size, section: sec.name ?? '' }));
      // The add-on gets a deep copy, so whatever it does to the points or sizes cannot reach
      // objects that the readers may still hold. Settings that are absent stay null.
      return structuredClone({ settings: settings && { ...settings }, elements });
    },
  };
}

/// Lines are led from the outdoor unit by the branch kits to the rooms.
const roleOf = (kind: string): number => (kind.endsWith('outdoor') ? 0 : kind === 'refnet' ? 1 : 2);
