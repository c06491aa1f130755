/// Ramps in the model: one IfcRamp for each, with its flights, landings and railings as parts. The ramp keeps the
/// whole definition; its parts are made anew when that or its levels change.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { pinGuard } from '../../model/pins';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { addElement, addPart, elementsOf, partsOf, storeyId } from '../../write/elements';
import { headroomKinds, syncCut, type FloorsAbove, type HeadroomCut } from '../../floors/headroom';
import { levelAbove, readLevels, topLevelChoices, type Level } from '../../model/levels';
import { choice, fieldRows, flag, identifier, inUse, length, ownSet, readFields, real, shapeKey, size, type ValuesOf } from '../../write/own-sets';
import { pieceItems, railItems, type Strip } from './ramp-body';
import { rampLayout, surfaceAbove, type RampLayout, type RampShape } from './ramp-layout';
import { rulesFor, writeOwnRules, type RampRules } from './ramp-rules';

export const RAMP_PSET = 'Orvane_Ramp';
/**
 * Ties each field to its property name, for reading and writing alike. A ramp's start is stored as
 * x and y, and the last four are results of the latest write, not choices.
 */
const FIELDS = {
  shape: choice('Shape', 'straight', 'curved'),
  x: length('StartX', 0),
  y: length('StartY', 0),
  angle: real('Angle', 0, 6),
  radius: length('Radius', 0),
  dir: choice('Direction', 'ccw', 'cw'),
  sweep: real('Sweep', 0, 6),
  width: size('Width', 0),
  topLevel: identifier('TopLevel'),
  rise: length('Rise', 0),
  mode: choice('Mode', 'slope', 'length', 'angle'),
  slope: real('Slope', 0, 6),
  length: length('Length', 0),
  kind: choice('Kind', 'access', 'drive'),
  ruleSet: identifier('RuleSet'),
  driveMax: real('DriveMax', 0, 6),
  cut: flag('Cut'),
  headroom: length('Headroom', 0),
  runUsed: length('RunUsed', 0),
  riseUsed: length('RiseUsed', 0),
  steep: flag('Steep'),
  key: identifier('ShapeKey'),
};

export interface RampSpec extends RampShape {
  topLevel: string; // GlobalId of the level it rises to, or empty
  rise: number; // mm, without one
  ruleSet: string;
  cut: boolean; // opens the floors above it
  headroom: number; // mm
}

export interface Ramp extends RampSpec {
  id: number;
  guid: string;
  /**
   * Null when the ramp stands on no storey; writing it again needs one.
   */
  storey: number | null;
  parts: number[];
  runUsed: number; // mm, landings included
  /**
   * The rise that the parts were built with, which may differ from rise when a top level is set.
   */
  riseUsed: number;
  steep: boolean;
  /**
   * Fingerprint of the rules and rise at the last write; syncRamps compares it to find ramps that
   * are out of date.
   */
  key: string;
}

export const RAMP_DEFAULTS: Omit<RampSpec, 'start'> = {
  shape: 'straight', angle: 0, radius: 0, dir: 'ccw', sweep: 0, width: 1200, topLevel: '', rise: 500, mode: 'slope', slope: 12, length: 0,
  kind: 'access', ruleSet: 'intl', driveMax: 6.67, cut: true, headroom: 2100,
};

const SLAB = 150; // mm thick
const CURB = 50; // mm wide
export const RAMP_CUT = 'Orvane_RampCut';

export function readRamps(w: ModelWriter, storey: number | null = null): Ramp[] {
  if (!inUse(w, RAMP_PSET)) return [];
  return elementsOf(w, 'IFCRAMP', storey).flatMap((id) => {
    const set = ownSet(w, id, RAMP_PSET);
    // A ramp without this property set carries no definition to rebuild it from, so it is left out
    // of the list.
    if (!set) return [];
    const { x, y, ...fields } = readFields(set, FIELDS);
    return [{ ...fields, id, guid: w.guidOf(id) ?? '', storey: storey ?? w.storeyOf(id), start: [x, y] as Point, parts: partsOf(w, id) }];
  });
}

/**
 * The climb from the ramp's own storey to its top level, such as 3000 between levels at 0 and
 * 3000. The fixed rise steps in when no top level is named, when either level is not found, or
 * when the top is not above the foot.
 */
export function riseOf(levels: readonly Level[], { topLevel, rise }: Pick<RampSpec, 'topLevel' | 'rise'>, storey: number | null): number {
  const own = levels.find(({ id }) => id === storey);
  const top = topLevel ? levels.find(({ guid }) => guid === topLevel) : undefined;
  return own && top && top.elevation > own.elevation ? top.elevation - own.elevation : rise;
}

/// A ramp's layout as it was written, or null when it has none.
export function layoutOf(w: ModelWriter, ramp: Ramp): RampLayout | null {
  // Uses the stored riseUsed instead of working out the rise from the levels, so the layout fits
  // the parts as they stand.
  const layout = rampLayout(ramp, ramp.riseUsed, rulesFor(w, ramp.ruleSet));
  return 'error' in layout ? null : layout;
}

// Writing

function writeRamp(w: ModelWriter, id: number, storey: number, spec: RampSpec, levels = readLevels(w)): void {
  const rules = rulesFor(w, spec.ruleSet);
  const rise = riseOf(levels, spec, storey);
  const layout = rampLayout(spec, rise, rules);
  // Must come before the old parts are dropped, so that a refused shape does not cost an existing
  // ramp its parts.
  if ('error' in layout) refuse(layout.error);
  const old = partsOf(w, id);
  if (old.length) w.dropProduct(old);
  const curved = spec.shape === 'curved';
  const half = spec.width / 2;
  const access = spec.kind === 'access';
  // Heights are measured from the walking surface, so the deck hangs below it. A width of 1200
  // gives −600 to 600.
  const strips: Strip[] = [{ from: -half, to: half, low: -SLAB, high: 0 }];
  // Curbs stand outside the clear width: at 1200 they fill 600 to 650 on either side, from the
  // deck's underside up to the height that the rules ask for.
  if (access && rules.edge > 0) for (const side of [-1, 1]) strips.push({ from: side > 0 ? half : -half - CURB, to: side > 0 ? half + CURB : -half, low: -SLAB, high: rules.edge });
  for (const piece of layout.pieces) {
    // Only a landing starts and ends at the same height; this decides between a slab and a ramp
    // flight.
    const level = piece.z0 === piece.z1;
    const { type, items } = pieceItems(w, layout, piece, strips, curved);
    const part = addPart(w, id, level ? { className: 'IFCSLAB', name: t('model.ramp.landing'), predefined: 'LANDING' } : { className: 'IFCRAMPFLIGHT', name: t('model.ramp.flight'), predefined: curved ? 'SPIRAL' : 'STRAIGHT' });
    w.setShape(part, [w.rep('body', 'Body', type, items)]);
    w.associateMaterial(part, w.material('concrete'));
    // Compares the rise of the whole ramp, not of the piece, so landings get handrails along with
    // the flights.
    if (!access || rise < rules.handrailRise) continue;
    for (const side of [-1, 1]) {
      const rail = addPart(w, id, { className: 'IFCRAILING', name: t('model.ramp.railing'), predefined: 'HANDRAIL' });
      // The rail runs over the middle of the curb, at 600 + 25 = 625 from the centre line for a
      // width of 1200.
      w.setShape(rail, [w.rep('body', 'Body', 'SweptSolid', railItems(w, layout, piece, side * (half + CURB / 2)))]);
    }
  }
  const { start, ...fields } = spec;
  const used = { runUsed: layout.run, riseUsed: rise, steep: layout.steep, key: keyOf(spec, rise, rules) };
  // The fresh results are spread last because changeRamp and syncRamps pass a whole Ramp, whose
  // old runUsed, riseUsed, steep and key would otherwise be written back.
  w.upsertPset(id, RAMP_PSET, fieldRows(w, FIELDS, { ...(fields as Partial<ValuesOf<typeof FIELDS>>), x: start[0], y: start[1], ...used }));
}

/**
 * Holds only what can change from outside the ramp, plus its kind. Width or slope need no place
 * here, since changeRamp always writes the parts anew.
 */
const keyOf = ({ ruleSet, kind }: RampSpec, rise: number, rules: RampRules): string => shapeKey(ruleSet, kind, rise, Object.values(rules).map((value) => value * 100));

export interface NewRamp extends Partial<RampSpec> {
  storey: string; // GlobalId
  start: Point;
  guid?: string;
}

export function writeRampIn(w: ModelWriter, { storey, guid, ...spec }: NewRamp): { id: number; guid: string } {
  const on = storeyId(w, storey);
  const made = addElement(w, { className: 'IFCRAMP', storey: on, guid, name: t('model.ramp'), predefined: 'STRAIGHT_RUN_RAMP' });
  // Given fields win over the defaults. A field passed as undefined wins too, so leave it out
  // instead.
  writeRamp(w, made.id, on, { ...RAMP_DEFAULTS, ...spec });
  return made;
}

const findRamp = (w: ModelWriter, guid: string): Ramp => readRamps(w).find((ramp) => ramp.guid === guid) ?? refuse('model.err.ramp.none');

export const placeRamp = (spec: NewRamp) =>
  op((w) => {
    const { id } = writeRampIn(w, spec);
    return { id, ids: [id] };
  });

export const changeRamp = (guid: string, changes: Partial<RampSpec>) =>
  op((w) => {
    const ramp = findRamp(w, guid);
    // The guard has to run before writeRamp, which starts replacing parts.
    pinGuard(w, ramp.id);
    // The element keeps its id and GlobalId; its parts are made anew, so ids of parts do not
    // outlast a change.
    writeRamp(w, ramp.id, ramp.storey!, { ...ramp, ...changes });
    return { id: ramp.id, ids: [ramp.id] };
  });

/**
 * GlobalIds that match no ramp are passed over without refusal. Parts are dropped together with
 * their ramp.
 */
export const removeRamps = (guids: readonly string[]) =>
  op((w) => {
    const gone = readRamps(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.flatMap(({ id, parts }) => [id, ...parts]));
    return { id: null, ids: [] };
  });

/**
 * A movement in plan, given as one function for points and one for angles. Both must describe the
 * same movement, or the ramp turns away from its start.
 */
export interface RampMotion {
  pt: (p: Point) => Point;
  ang: (degrees: number) => number;
  flip?: boolean; // a mirror
}

/// Moves a ramp, or makes a moved copy under a new GlobalId.
export function xformRampIn(w: ModelWriter, guid: string, { pt, ang, flip }: RampMotion, copy?: string): { id: number; guid: string } {
  const ramp = findRamp(w, guid);
  // Seen in a mirror, a left turn is a right turn. Straight ramps have the direction swapped as
  // well, which shows only if they are curved later.
  const dir = flip ? (ramp.dir === 'cw' ? ('ccw' as const) : ('cw' as const)) : ramp.dir;
  const moved = { ...ramp, start: pt(ramp.start), angle: ang(ramp.angle), dir };
  if (copy === undefined) {
    writeRamp(w, ramp.id, ramp.storey!, moved);
    return { id: ramp.id, guid };
  }
  // Takes the identity and parts off, so the copy gets its own. What is left of the old results is
  // overwritten by writeRamp.
  const { id: _, parts: __, storey, guid: ___, ...spec } = moved;
  return writeRampIn(w, { ...spec, storey: w.guidOf(storey!) ?? '', guid: copy });
}

/// Writes the ramps again whose levels or rules have changed, and gives how many.
export function syncRamps(w: ModelWriter): number {
  const ramps = readRamps(w);
  const levels = ramps.length ? readLevels(w) : [];
  let count = 0;
  for (const ramp of ramps) {
    const rise = riseOf(levels, ramp, ramp.storey);
    const rules = rulesFor(w, ramp.ruleSet);
    // a level that sank to the ramp's foot leaves it as it was
    if (keyOf(ramp, rise, rules) === ramp.key || 'error' in rampLayout(ramp, rise, rules)) continue;
    // Hands on the levels already read, so they are not read again for each ramp.
    writeRamp(w, ramp.id, ramp.storey!, ramp, levels);
    count++;
  }
  return count;
}

/// Changes the project's own rules, with the ramps that follow them.
export const setOwnRules = (changes: Partial<RampRules>) =>
  op((w) => {
    // The rules must be written first, because syncRamps reads them back to compare keys.
    writeOwnRules(w, changes);
    syncRamps(w);
    return { id: null, ids: [] };
  });

// Headroom: the floors above a ramp open over it

headroomKinds.push({
  set: RAMP_CUT,
  prop: 'Ramp',
  sync(w: ModelWriter, floors: FloorsAbove, known: readonly HeadroomCut[]) {
    const ramps = readRamps(w).filter(({ cut }) => cut);
    const levels = ramps.length ? readLevels(w) : [];
    return ramps.flatMap((ramp) => {
      const layout = layoutOf(w, ramp);
      // Ramps without a valid layout, a storey or a level above have nothing to open, and their
      // GlobalIds stay out of the result.
      if (!layout || ramp.storey === null || !levelAbove(levels, ramp.storey)) return [];
      syncCut(w, {
        owner: ramp.guid,
        set: RAMP_CUT,
        prop: 'Ramp',
        name: t('model.ramp.opening'),
        storey: ramp.storey,
        levels,
        targets: topLevelChoices(levels, ramp.storey),
        headroom: ramp.headroom,
        // Lets the cut ask for the part of the ramp that matters at a given height, over the full
        // width.
        surface: (above) => surfaceAbove(layout, ramp.width, above),
        floors,
        known: known.filter(({ set }) => set === RAMP_CUT),
      });
      return [ramp.guid];
    });
  },
});
