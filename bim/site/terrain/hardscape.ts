/// Paving: slabs laid on the finished ground inside an outline, such as walks, drives and terraces. They follow the
/// ground when it changes.

import { cropped, type Surface } from '../../../engines/terrain';
import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { pinGuard } from '../../model/pins';
import { rename } from '../../write/elements';
import { op, type OpResult } from '../../write/operation';
import { choice, fieldRows, identifier, ownSet, points, readFields, size } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { addToSite, HARD_PSET, markedWith } from './marked';
import { closedBody, setGroundBody } from './ground-body';
import { finishedSurface, onGround, readTerrain } from './terrain';

/**
 * The one list of kinds: the type, the stored choice and the menus derive from it. A kind added
 * here also needs an entry in KINDS, which the compiler demands, and a text under res.hard.
 */
export const HARD_KINDS = ['walk', 'drive', 'terrace', 'steps', 'gravel'] as const;
export type HardKind = (typeof HARD_KINDS)[number];
/// Thickness in mm, and how the kind looks.
const KINDS: Record<HardKind, { thickness: number; colour: readonly number[] }> = {
  walk: { thickness: 80, colour: [0.8, 0.78, 0.73] },
  drive: { thickness: 120, colour: [0.66, 0.66, 0.65] },
  terrace: { thickness: 100, colour: [0.84, 0.78, 0.69] },
  steps: { thickness: 150, colour: [0.76, 0.75, 0.72] },
  gravel: { thickness: 60, colour: [0.83, 0.8, 0.72] },
};
const PROUD = 30; // mm by which paving stands over the ground

/**
 * How a record is kept in its property set, for reading and writing alike. Changing a name here
 * would leave sets that are already stored unread.
 */
const FIELDS = {
  level: identifier('Level'),
  kind: choice('Kind', ...HARD_KINDS),
  thickness: size('Thickness', 0),
  points: points('Points'), // world plan
};

/**
 * Paving as read from the model. The id, guid and storey come from the element itself, the rest
 * from its property set.
 */
export interface Hardscape {
  id: number;
  guid: string;
  storey: number | null;
  level: string;
  kind: HardKind;
  thickness: number;
  points: Point[];
}

export interface HardscapeSpec {
  points: readonly Point[]; // world plan, mm
  kind: HardKind;
  level: string;
  /**
   * When left out, the kind's usual thickness is taken.
   */
  thickness?: number;
  guid?: string;
}

/**
 * The outline in the property set is the source from which the body can be rebuilt; the body
 * itself is not read. An element that is marked but has no set is passed over.
 */
export function readHardscape(w: ModelWriter): Hardscape[] {
  return markedWith(w, HARD_PSET, 'IFCSLAB').flatMap((id) => {
    const set = ownSet(w, id, HARD_PSET);
    return set ? [{ ...readFields(set, FIELDS), id, guid: w.guidOf(id) ?? '', storey: w.storeyOf(id) }] : [];
  });
}

/// Lays the slab on the ground. False when its outline doesn't lie on it.
function writeHardscape(w: ModelWriter, { id, points, thickness, kind }: Pick<Hardscape, 'id' | 'points' | 'thickness' | 'kind'>, ground: Surface | null): boolean {
  // Cuts the piece of ground under the outline, whose shape the slab then takes on. On failure
  // nothing has been written yet, so an existing body stays as it was.
  const part = ground && cropped(ground, points);
  if (!part) return false;
  setGroundBody(w, id, closedBody(w, part, 0, PROUD, thickness), `Paving ${kind}`, KINDS[kind].colour);
  const { area2d, area3d } = part.stats();
  // The gross area is measured in plan, the net area along the slope, so on sloping ground the net
  // figure is the larger. The volume is plan area times thickness: 10 m² of walk at 80 mm make 0.8
  // m³.
  w.upsertQto(id, 'Qto_SlabBaseQuantities', [['GrossArea', 'area', area2d], ['NetArea', 'area', area3d], ['GrossVolume', 'volume', area2d * thickness]]);
  return true;
}

/**
 * The ground after shaping, on which paving lies, or null when the model has no terrain.
 */
const groundOf = (w: ModelWriter): Surface | null => {
  const terrain = readTerrain(w);
  return terrain && finishedSurface(w, terrain);
};

export function placeHardscapeIn(w: ModelWriter, { points: outline, kind, level, thickness = KINDS[kind].thickness, guid }: HardscapeSpec): Required<OpResult> & { id: number } {
  // Both refusals come before an element is made. As refuse does not return, the ground is known
  // to exist from the next step on.
  if (outline.length < 3) refuse('res.err.hardscape');
  const ground = groundOf(w) ?? refuse('res.err.noterrain');
  const made = addToSite(w, { className: 'IFCSLAB', name: t(`res.hard.${kind}`), objectType: 'Paving', predefined: 'USERDEFINED', guid });
  // The outline is copied, so the record does not share the caller's array.
  const record = { id: made.id, level, kind, thickness, points: [...outline] };
  w.upsertPset(made.id, HARD_PSET, fieldRows(w, FIELDS, record));
  if (!writeHardscape(w, record, ground)) refuse('res.err.hardscapeoff');
  return { id: made.id, ids: [made.id], made: new Map([[made.guid, made.id]]) };
}

/**
 * Looks the paving up afresh by guid, so that callers work on the present state of the model.
 * Refuses when it is gone.
 */
const find = (w: ModelWriter, guid: string) => readHardscape(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');

/**
 * Stores a new outline and rebuilds the body on the ground under it; kind and thickness stay. Only
 * the points are passed to the property set. An outline that is off the ground is refused.
 */
function reshape(w: ModelWriter, record: Hardscape, outline: readonly Point[]): number {
  const next = { ...record, points: [...outline] };
  w.upsertPset(record.id, HARD_PSET, fieldRows(w, FIELDS, { points: next.points }));
  if (!writeHardscape(w, next, groundOf(w))) refuse('res.err.hardscapeoff');
  return record.id;
}

/**
 * Shifts the outline in plan only; the height follows from the ground at the new place.
 */
export const moveHardscapeIn = (w: ModelWriter, guid: string, dx: number, dy: number): number => {
  const record = find(w, guid);
  return reshape(w, record, record.points.map(([x, y]) => [x + dx, y + dy]));
};

/// Takes the outline through a transform; with a new GlobalId it makes a copy.
export function xformHardscapeIn(w: ModelWriter, guid: string, f: { pt(p: Point): Point }, newGuid?: string): { id: number; guid: string } {
  const record = find(w, guid);
  const outline = record.points.map((p) => f.pt(p));
  if (!newGuid) return { id: reshape(w, record, outline), guid };
  // The copy takes kind, level and thickness from the original and gets its own element. The
  // original's id is in the spread too, but placeHardscapeIn does not use it.
  const { id } = placeHardscapeIn(w, { ...record, points: outline, guid: newGuid });
  return { id, guid: newGuid };
}

export const placeHardscape = (spec: HardscapeSpec) => op((w) => placeHardscapeIn(w, spec));

export const reshapeHardscape = (guid: string, outline: readonly Point[]) =>
  op((w) => {
    const id = reshape(w, find(w, guid), outline);
    return { id, ids: [id] };
  });

/**
 * Changes thickness, kind or both. A thickness of zero or less and an unknown kind are ignored. A
 * new kind brings its name and colour but keeps the present thickness, so a walk of 80 mm turned
 * into a drive stays at 80, not 120.
 */
export const changeHardscape = (guid: string, { thickness, kind }: { thickness?: number; kind?: string }) =>
  op((w) => {
    const record = find(w, guid);
    // Stands before the first write, so that a pinned element is stopped while still unchanged.
    pinGuard(w, record.id);
    const next = { ...record };
    if (thickness !== undefined && thickness > 0) next.thickness = thickness;
    // Narrows the free text from the panel to one of the known kinds.
    const known = HARD_KINDS.find((each) => each === kind);
    if (known && known !== record.kind) {
      next.kind = known;
      rename(w, record.id, t(`res.hard.${known}`));
      const painted = w.bodyItemsOf(record.id).flatMap((item) => w.styledOf(item));
      for (const each of painted) w.dropTree(each); // in the new kind's colour
    }
    w.upsertPset(record.id, HARD_PSET, fieldRows(w, FIELDS, { thickness: next.thickness, kind: next.kind }));
    // The result is not checked here, unlike in reshape: the new values are kept in the property
    // set even when there is no ground under the outline to build a body on.
    writeHardscape(w, next, groundOf(w));
    return { id: record.id, ids: [record.id] };
  });

export const removeHardscape = (guids: readonly string[]) =>
  op((w) => {
    // A guid that matches no paving is passed over without a refusal.
    const gone = readHardscape(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

// Called when the ground changes, with a test for the outlines concerned. The ground is worked out
// once for all of them, and not at all when no paving is touched. A slab whose outline no longer
// lies on the ground keeps its last body.
onGround.push((w, touches) => {
  const all = readHardscape(w).filter(({ points }) => touches(points));
  const ground = all.length ? groundOf(w) : null;
  for (const each of all) writeHardscape(w, each, ground);
});
