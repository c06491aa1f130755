/// Curtains and blinds: which windows have them, and what has to be sewn or ordered for each. What was chosen is one
/// document of the project. Lengths are millimetres, heights are above the floor of the room.

import { refuse } from '../../base/refusal';
import { op, type OpResult, type Operation } from '../write/operation';
import { ownSet } from '../write/own-sets';
import { parsed, recordOf } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import type { DocError } from './wall-finishes';

export const CURTAIN_FORMAT = 'orvane-curtains';
export const CURTAIN_PSET = 'Orvane_Curtains';
/**
 * A window with "both" is counted among the curtains and among the blinds.
 */
export const CHOICES = ['none', 'curtain', 'blind', 'both'] as const;
export type CurtainChoice = (typeof CHOICES)[number];
export const ENDS = ['floor', 'sill', 'below'] as const;
export const FITS = ['inside', 'outside'] as const;
/**
 * The most that a length may be, in mm.
 */
const LEN = 10_000;

export const CURTAIN_DEFAULTS = {
  past: 150, // how far the rod runs past the opening
  above: 100, // the rod over the opening
  end: 'floor' as (typeof ENDS)[number],
  floorGap: 10,
  below: 150, // how far under the sill a curtain ends that does
  fullness: 2, // fabric to rod
  fabricWidth: 1400,
  hem: 100,
  heading: 80,
  sideHem: 40,
  hookSpacing: 80,
  shareGap: 300, // openings nearer than this share a rod
  pair: true,
  blind: { fit: 'inside' as (typeof FITS)[number], side: 50, top: 50, inset: 5 },
};
/**
 * The defaults are also the type: a setting added there has to be cleaned below as well, or it is
 * lost on reading.
 */
export type CurtainSettings = typeof CURTAIN_DEFAULTS;
export const LENGTHS = ['past', 'above', 'floorGap', 'below', 'fabricWidth', 'hem', 'heading', 'sideHem', 'hookSpacing', 'shareGap'] as const;
/**
 * curtainFor divides by these two, and 0 would give endless widths or hooks.
 */
const ABOVE_ZERO = new Set(['fabricWidth', 'hookSpacing']);

export interface CurtainsDoc {
  format: typeof CURTAIN_FORMAT;
  version: 1;
  settings: CurtainSettings;
  windows: Record<string, CurtainChoice>; // by the opening's GlobalId
}

export function cleanCurtainSettings(raw: unknown): CurtainSettings {
  const given = recordOf(raw);
  const blind = recordOf(given.blind);
  // Out of range means the usual value, not the nearest limit: 12,000 for a length isn't cut to
  // 10,000. NaN fails the comparisons and strings the type test. With some set, 0 is refused too.
  const within = (value: unknown, usual: number, most = LEN, some = false) => (typeof value === 'number' && value >= 0 && value <= most && !(some && value === 0) ? value : usual);
  const one = <T extends string>(all: readonly T[], value: unknown, usual: T): T => all.find((each) => each === value) ?? usual;
  const usual = CURTAIN_DEFAULTS;
  return {
    ...(Object.fromEntries(LENGTHS.map((key) => [key, within(given[key], usual[key], LEN, ABOVE_ZERO.has(key))])) as Pick<CurtainSettings, (typeof LENGTHS)[number]>),
    end: one(ENDS, given.end, usual.end),
    fullness: within(given.fullness, usual.fullness, 10, true),
    pair: given.pair === undefined ? usual.pair : given.pair === true,
    blind: { fit: one(FITS, blind.fit, usual.blind.fit), side: within(blind.side, usual.blind.side), top: within(blind.top, usual.blind.top), inset: within(blind.inset, usual.blind.inset) },
  };
}

/// A document with what is wrong in it left out. It never throws.
export function cleanCurtains(raw: unknown): { doc: CurtainsDoc; errors: DocError[] } {
  const given = recordOf(raw);
  // A document that names no format is taken as one of ours. One with a foreign format loses its
  // settings as well as its windows.
  const known = given.format === undefined || given.format === CURTAIN_FORMAT;
  const doc: CurtainsDoc = { format: CURTAIN_FORMAT, version: 1, settings: cleanCurtainSettings(known ? given.settings : {}), windows: {} };
  if (!known) return { doc, errors: [{ code: 'format', at: 'format' }] };
  const errors: DocError[] = [];
  for (const [key, value] of Object.entries(recordOf(given.windows))) {
    const choice = CHOICES.find((each) => each === value);
    // The key is judged before the value, so an entry with both wrong is told as a window. Only
    // the first 40 characters of a key that is too long are repeated.
    if (!key || key.length > 64) errors.push({ code: 'window', at: key.slice(0, 40) });
    else if (!choice) errors.push({ code: 'choice', at: key });
    else if (choice !== 'none') doc.windows[key] = choice;
  }
  return { doc, errors };
}

/**
 * Only the record's own keys count, so that a key such as "constructor" doesn't pick up something
 * inherited. Cleaning leaves "none" out without an error because a missing key means the same
 * here.
 */
export const choiceFor = ({ windows }: Pick<CurtainsDoc, 'windows'>, key: string): CurtainChoice => (Object.hasOwn(windows, key) ? windows[key] : 'none');

// In the model

const storedText = (w: ModelWriter): string => {
  const [project] = w.index.ofType('IFCPROJECT');
  return project === undefined ? '' : (ownSet(w, project, CURTAIN_PSET)?.text('Curtains').trim() ?? '');
};

/**
 * The errors are dropped here, so a reader can't tell a faulty document from a clean one. That is
 * why saving looks at the stored text itself.
 */
export const readCurtains = (w: ModelWriter): CurtainsDoc => cleanCurtains(parsed(storedText(w))).doc;

export const saveCurtainsOp = (doc: CurtainsDoc): Operation<OpResult> =>
  op((w) => {
    const project = w.index.ofType('IFCPROJECT')[0] ?? refuse('sched.err.noproject');
    const stored = storedText(w);
    // Text that can't be parsed might still be rescued, and writing would destroy it. Empty text
    // means that nothing was saved yet and is no obstacle.
    if (stored && parsed(stored) === undefined) refuse('cur.err.damaged');
    w.upsertPset(project, CURTAIN_PSET, [['Curtains', 'IFCTEXT', JSON.stringify(doc)]]);
    return { id: project, ids: [] };
  });

// Measuring

/// An opening as a side of a room has it, from the side's start.
export interface DressedOpening {
  key: string;
  offset: number;
  width: number;
  sill: number;
  height: number;
}

export interface DressedRoom {
  name: string;
  height: number;
  sides: readonly { openings: readonly DressedOpening[] }[];
}

interface Rod {
  keys: string[];
  rod: number; // its length
  top: number; // of the highest opening
  sill: number; // of the lowest
}

/// Openings side by side that hang on one rod.
export function groupRods(openings: readonly DressedOpening[], { shareGap, past }: Pick<CurtainSettings, 'shareGap' | 'past'>): Rod[] {
  const groups: { keys: string[]; from: number; to: number; top: number; sill: number }[] = [];
  // Sorting comes first because an opening is compared with the last group only. It works on a
  // copy, so the caller's list keeps its order.
  for (const { key, offset, width, sill, height } of openings.toSorted((a, b) => a.offset - b.offset)) {
    const last = groups.at(-1);
    // The gap runs from the end of the group to the start of the opening: 2000 to 2150 is 150 and
    // joins at 300, while a gap of exactly 300 doesn't. Overlapping openings have a negative gap
    // and join.
    if (last && offset - last.to < shareGap) {
      // The end is the larger of the two, as a narrow opening may end before a wide one that began
      // earlier.
      Object.assign(last, { keys: [...last.keys, key], to: Math.max(last.to, offset + width), top: Math.max(last.top, sill + height), sill: Math.min(last.sill, sill) });
    } else groups.push({ keys: [key], from: offset, to: offset + width, top: sill + height, sill });
  }
  // The rod runs past at both ends: 1000 to 3150 with 150 each is 2450.
  return groups.map(({ keys, from, to, top, sill }) => ({ keys, rod: Math.round(to - from + 2 * past), top, sill }));
}

export interface Curtain {
  rod: number;
  rodHeight: number;
  hangsTo: number;
  drop: number;
  panels: number;
  widths: number; // of fabric
  cut: number; // length of each
  fabric: number;
  tape: number;
  hooks: number;
}

export function curtainFor({ rod, top, sill }: Omit<Rod, 'keys'>, roomHeight: number, set: CurtainSettings, asked?: number): Curtain {
  // A number that is asked for goes before the setting for pairs.
  const panels = asked ?? (set.pair ? 2 : 1);
  // The rod can't hang above the ceiling. A room height of 0 counts as not known and sets no
  // limit.
  const rodHeight = Math.round(Math.min(top + set.above, roomHeight > 0 ? roomHeight : Infinity));
  const hangsTo = Math.round(set.end === 'floor' ? set.floorGap : set.end === 'sill' ? sill : Math.max(0, sill - set.below));
  // With a high sill and a low room the lower edge can come out above the rod. The drop is then 0
  // and not negative.
  const drop = Math.max(0, rodHeight - hangsTo);
  // Every panel has a hem on both sides, hence 2 × sideHem for each. There is at least one width
  // to a panel, however short the rod.
  const needed = Math.max(panels, Math.ceil((rod * set.fullness + 2 * set.sideHem * panels) / set.fabricWidth));
  // Panels are alike and made of whole widths: 3 needed for 2 panels become 4.
  const widths = Math.ceil(needed / panels) * panels;
  const cut = drop + set.hem + set.heading;
  const tape = widths * set.fabricWidth;
  // Tape runs over the full width of the fabric before it is gathered. The hooks divide it into
  // spaces, and one more for each panel closes its end.
  return { rod, rodHeight, hangsTo, drop, panels, widths, cut, fabric: widths * cut, tape, hooks: Math.ceil(tape / set.hookSpacing) + panels };
}

/// A blind in the opening is a little smaller than it, one in front of it covers its edges.
export function blindFor({ width, height }: Pick<DressedOpening, 'width' | 'height'>, { blind: { fit, side, top, inset } }: Pick<CurtainSettings, 'blind'>): { width: number; height: number } {
  // Inside, the inset comes off at both sides and the height stays: 1000 wide with 5 becomes 990.
  // Outside, it grows by side at both edges but by top only once.
  return fit === 'inside' ? { width: Math.max(0, width - 2 * inset), height } : { width: width + 2 * side, height: height + top };
}

export type CurtainRow = { room: string; keys: string[] } & ({ kind: 'curtain'; curtain: Curtain } | { kind: 'blind'; width: number; height: number });

export const curtainRows = (rooms: readonly DressedRoom[], doc: CurtainsDoc): CurtainRow[] =>
  rooms.flatMap(({ name: room, height: roomHeight, sides }) =>
    sides.flatMap(({ openings }): CurtainRow[] => {
      // Called once for curtains and once for blinds, so an opening with "both" gives a row in
      // each. As it sees one side of a room only, a rod never goes round a corner, and a door
      // between two rooms can be listed in both.
      const chosen = (...wanted: CurtainChoice[]) => openings.filter(({ key }) => wanted.includes(choiceFor(doc, key)));
      return [
        ...groupRods(chosen('curtain', 'both'), doc.settings).map((rod): CurtainRow => ({ room, kind: 'curtain', keys: rod.keys, curtain: curtainFor(rod, roomHeight, doc.settings) })),
        ...chosen('blind', 'both').toSorted((a, b) => a.offset - b.offset).map((opening): CurtainRow => ({ room, kind: 'blind', keys: [opening.key], ...blindFor(opening, doc.settings) })),
      ];
    }),
  );
