/// The model's luminaires over its rooms: how bright it is where people work, by direct light alone.

import { checkTargets, computeGrid, DEFAULT_LLF, evenPhoto, frame, parsePhotometry, type Grid, type Luminaire, type Photo, type TargetCheck, type Targets } from '../../../engines/light';
import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import { turnOf } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { CALC_PSET } from './loads';
import { isWithin, roomsFor, type CheckRoom, type CheckRooms } from './rooms-for';

const LONGEST = 400_000; // characters of a file
const EFFICACY = 100; // lm/W, where nobody said how a luminaire shines
const USUAL = 800; // lm, where its power isn't known either

export interface Lamp extends Luminaire {
  id: number;
  guid: string;
  storey: number | null;
  assumed: boolean; // it is taken to shine evenly
}

/// Whether an element is a luminaire, also one that IFC2X3 only tells by its type.
export function isLuminaire(w: ModelWriter, id: number): boolean {
  if (w.file.schema.entity('IFCLIGHTFIXTURE')) return w.file.type(id) === 'IFCLIGHTFIXTURE';
  const type = w.file.type(id) === 'IFCFLOWTERMINAL' ? w.relationsOf(id, 'IFCRELDEFINESBYTYPE', 'RelatedObjects').map((relation) => w.read.r(relation, 'RelatingType')) : [];
  return type.some((each) => each !== undefined && w.file.type(each) === 'IFCLIGHTFIXTURETYPE');
}

export function wattsOf(w: ModelWriter, id: number): number {
  for (const [set, name] of [['Orvane_Electrical', 'Load'], ['Pset_LightFixtureTypeCommon', 'TotalWattage']] as const) {
    const watts = ownSet(w, id, set)?.number(name) ?? 0;
    if (watts > 0) return watts;
  }
  return 0;
}

export function readLuminaires(w: ModelWriter): Lamp[] {
  const parsed = new Map<string, Photo | null>();
  const photoOf = (text: string, name: string) => {
    if (!parsed.has(text)) {
      const read = parsePhotometry(text, name);
      parsed.set(text, read.ok ? read.photo : null);
    }
    return parsed.get(text)!;
  };
  const ids = w.file.schema.entity('IFCLIGHTFIXTURE') ? w.index.ofType('IFCLIGHTFIXTURE') : w.index.ofType('IFCFLOWTERMINAL').filter((id) => isLuminaire(w, id));
  return ids.flatMap((id): Lamp[] => {
    const storey = w.storeyOfId(id);
    const [own, base] = [w.read.r(id, 'ObjectPlacement'), w.read.r(storey ?? 0, 'ObjectPlacement')];
    const matrix = own === undefined || base === undefined ? null : w.relMatrix(base, own);
    if (!matrix) return [];
    const set = ownSet(w, id, CALC_PSET);
    const text = set?.text('Photometry').trim() ?? '';
    const photo = text ? photoOf(text, set!.text('PhotoName')) : null;
    const watts = wattsOf(w, id);
    return [{ id, guid: w.guidOf(id) ?? '', storey, p: [matrix[12], matrix[13], matrix[14]], f: frame([0, 0, -1], -turnOf(matrix)), photo: photo ?? evenPhoto(watts ? watts * EFFICACY : USUAL, watts), assumed: !photo }];
  });
}

export interface LitRoom extends Pick<CheckRoom, 'name' | 'level' | 'key' | 'link'> {
  lamps: Lamp[];
  res: Grid;
  checks: TargetCheck[];
}

export interface LightingOptions {
  height?: number; // of the plane where people work, above the floor
  spacing?: number;
  margin?: number;
  llf?: number;
  targets?: Targets;
  rooms?: CheckRooms; // the model's own when absent
}

export type Lighting = { ok: true; areas: LitRoom[]; assumed: number; from: CheckRooms } | { ok: false; key: string };

/// A room is lit by the luminaires in it: light of the next one doesn't come through the wall.
export function calcLighting(w: ModelWriter, { height = 800, spacing = 500, margin = 0, llf = DEFAULT_LLF.value, targets = {}, rooms: from = roomsFor(w, 'model') }: LightingOptions = {}): Lighting {
  const all = readLuminaires(w);
  if (!all.length) return { ok: false, key: 'mepc.light.none' };
  const areas = from.rooms.map((room): LitRoom => {
    const { key, name, level, link, poly, floor } = room;
    const lamps = all.filter(({ storey, p }) => isWithin(room, storey, [p[0], p[1]]));
    const res = computeGrid({ luminaires: lamps, polygon: poly, spacing: spacing || 500, height: floor + height, margin, llf });
    return { name, level, key, link, lamps, res, checks: lamps.length ? checkTargets(res, targets) : [] };
  });
  if (!areas.length) return { ok: false, key: 'mepc.light.norooms' };
  return { ok: true, areas, assumed: all.filter(({ assumed }) => assumed).length, from };
}

/// Keeps a maker's file on luminaires. A text that can't be read refuses with the reader's reason.
export const setPhotometry = (guids: readonly string[], name: string, text: string) =>
  op((w) => {
    const read = text ? parsePhotometry(text, name) : null;
    if (read && !read.ok) refuse(`mepc.${read.key}`);
    if (text.length > LONGEST) refuse('mepc.photo.big');
    const ids = guids.map((guid) => w.productByGuid(guid) ?? refuse('model.err.gone'));
    const own = (name || (read?.ok ? read.photo.name : '')).slice(0, 120);
    // an empty text would leave the old one standing
    for (const id of ids) w.upsertPset(id, CALC_PSET, [['PhotoName', 'IFCLABEL', own || ' '], ['Photometry', 'IFCTEXT', text || ' ']]);
    return { id: ids[0] ?? null, ids };
  });
