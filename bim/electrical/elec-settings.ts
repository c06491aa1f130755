/// What a project's cables are worked out with: limits and factors, the table of what sizes carry, and named makeups of
/// cables. All of it stands on the project.

import { MATERIALS, parseAmpacity, sizeLabel, type Metal, type SizeFamily } from '../../engines/conductors';
import { refuse } from '../../base/refusal';
import { op, type OpResult, type Operation } from '../write/operation';
import type { Row } from '../write/line-writer';
import { ownSet } from '../write/own-sets';
import { listOf, parsed, recordOf } from '../write/rows';
import type { ModelWriter } from '../write/writer';

export const SETTINGS_PSET = 'Orvane_ElecSettings';
export const MAKEUP_PSET = 'Orvane_CableMakeups';

export interface ElecSettings {
  maxDropPct: number; // the most that a cable may lose, in percent of the circuit's voltage
  tempC: number; // of the conductors
  loadFactor: number; // how much of the load is drawn at once
  pf: number;
  factor: number; // of the resistance; 1 for solid conductors
  xMohmPerM: number;
  sizes: SizeFamily;
  ampacityName: string;
  ampacityText: string; // as typed: a size and its amperes in each line
}

export const SETTINGS_DEFAULTS = { maxDropPct: 3, tempC: 70 };

/// The numbers with their property and what is taken for them.
const NUMBERS = {
  maxDropPct: ['MaxDropPct', 0.1, 50],
  tempC: ['ConductorTempC', -50, 250],
  loadFactor: ['LoadFactor', 0.1, 1],
  pf: ['PowerFactor', 0.1, 1],
  factor: ['ResistanceFactor', 0.5, 3],
  xMohmPerM: ['ReactanceMohmPerM', 0, 10],
} as const;

/**
 * With no IFCPROJECT in the index this is undefined. The readers below then give defaults or an
 * empty list, while the writers refuse with 'elc.err.noproject'.
 */
const projectOf = (w: ModelWriter): number | undefined => w.index.ofType('IFCPROJECT')[0];

/**
 * Reading corrects where writing refuses: a stored power factor of 1.2 is read as 1 and a negative
 * reactance as 0. The upper limits in NUMBERS other than 1 aren't applied here, only in
 * setElecSettings.
 */
export function readElecSettings(w: ModelWriter): ElecSettings {
  const project = projectOf(w);
  const set = project === undefined ? null : ownSet(w, project, SETTINGS_PSET);
  const number = (key: keyof typeof NUMBERS) => set?.number(NUMBERS[key][0]);
  // Missing, zero and negative all give the fallback. The temperature doesn't come through here,
  // because 0 °C and frost are valid settings, nor does the reactance, for which 0 is the default.
  const positive = (key: keyof typeof NUMBERS, missing: number) => ((number(key) ?? 0) > 0 ? number(key)! : missing);
  return {
    maxDropPct: positive('maxDropPct', SETTINGS_DEFAULTS.maxDropPct),
    tempC: number('tempC') ?? SETTINGS_DEFAULTS.tempC,
    loadFactor: Math.min(1, positive('loadFactor', 1)),
    pf: Math.min(1, positive('pf', 1)),
    factor: positive('factor', 1),
    xMohmPerM: Math.max(0, number('xMohmPerM') ?? 0),
    sizes: set?.text('Sizes') === 'awg' ? 'awg' : 'metric',
    ampacityName: set?.text('AmpacityName').trim() ?? '',
    ampacityText: set?.text('Ampacity') ?? '',
  };
}

/**
 * Only the keys present in the change are written, so the others keep their stored values. Rows
 * are gathered first and stored in one go at the end, so a refusal at any key leaves the set as it
 * was.
 */
export const setElecSettings = (change: Partial<ElecSettings>): Operation<OpResult> =>
  op((w) => {
    const project = projectOf(w) ?? refuse('elc.err.noproject');
    const rows: Row[] = [];
    for (const [key, [name, least, most]] of Object.entries(NUMBERS)) {
      const value = change[key as keyof typeof NUMBERS];
      if (value === undefined) continue;
      // The test is negated so that NaN is refused too, since every comparison with NaN is false.
      // A power factor of 0.05 is refused with the limits 0.1 and 1 for the message.
      if (!(value >= least && value <= most)) refuse('elc.err.setting', { least, most });
      rows.push([name, 'IFCREAL', w.round(value, 6)]);
    }
    // an empty text would leave the old one standing, so it is stored as a blank
    if (change.sizes !== undefined) rows.push(['Sizes', 'IFCLABEL', change.sizes === 'awg' ? 'awg' : 'metric']);
    if (change.ampacityName !== undefined) rows.push(['AmpacityName', 'IFCLABEL', change.ampacityName.trim().slice(0, 120) || ' ']);
    if (change.ampacityText !== undefined) {
      // The text is cut before it is parsed, so what was checked is what gets stored. A blank text
      // skips the parser, which is how the table is cleared.
      const text = change.ampacityText.slice(0, 20_000);
      if (text.trim() && !parseAmpacity(text).ok) refuse('elc.err.ampacity');
      rows.push(['Ampacity', 'IFCTEXT', text.trim() ? text : ' ']);
    }
    if (rows.length) w.upsertPset(project, SETTINGS_PSET, rows);
    return { id: null, ids: [] };
  });

// Makeups

export interface Conductor {
  size: string;
  material: Metal;
}

export const KINDS = ['cable', 'conduit', 'armoured'] as const;

export interface Makeup {
  name: string;
  kind: (typeof KINDS)[number];
  sets: number; // run in parallel
  phase: Conductor & { count: number };
  neutral: Conductor | null;
  earth: Conductor | null;
}

/**
 * Null means that the makeup has no such conductor: a missing value, 'none' or a blank size. A
 * size or metal that is given but unknown is refused instead. A size may be a number, so { size:
 * 2.5 } is looked up as '2.5' and, with no material, becomes copper.
 */
export function cleanCond(value: unknown): Conductor | null {
  if (value === undefined || value === null || value === 'none') return null;
  const { size, material } = recordOf(value);
  const text = typeof size === 'string' ? size.trim() : typeof size === 'number' ? String(size) : '';
  if (!text) return null;
  const metal = material === undefined || material === null || material === '' ? 'cu' : material;
  // Own keys only, or a name that objects inherit, such as 'toString', would pass as a metal.
  if (typeof metal !== 'string' || !Object.hasOwn(MATERIALS, metal)) return refuse('elc.err.material');
  return { size: sizeLabel(text) ?? refuse('elc.err.size', { size: text }), material: metal as Metal };
}

/**
 * Used on stored entries as well, so tightening a rule here makes readMakeups drop makeups that
 * were accepted before. The name is settled first because the refusals for kind, sets, count and a
 * missing phase quote it.
 */
export function cleanMakeup(value: unknown): Makeup {
  const given = recordOf(value);
  const name = (typeof given.name === 'string' ? given.name.trim().slice(0, 80) : '') || refuse('elc.err.mk.name');
  const kind = KINDS.find((each) => each === (given.kind ?? 'cable')) ?? refuse('elc.err.mk.kind', { name });
  const sets = Number(given.sets ?? 1);
  if (!Number.isInteger(sets) || sets < 1 || sets > 20) refuse('elc.err.mk.sets', { name });
  // Unlike the sets, the count has no default: a missing one becomes NaN, which is no integer, and
  // is refused.
  const count = Number(recordOf(given.phase).count);
  if (!Number.isInteger(count) || count < 1 || count > 3) refuse('elc.err.mk.count', { name });
  const phase = cleanCond(given.phase) ?? refuse('elc.err.mk.phase', { name });
  return { name, kind, sets, phase: { count, ...phase }, neutral: cleanCond(given.neutral), earth: cleanCond(given.earth) };
}

/**
 * Empty stands for no project, no set and an emptied list alike, since trimming removes the blank
 * that writeMakeups stores for no makeups.
 */
const makeupText = (w: ModelWriter): string => {
  const project = projectOf(w);
  return project === undefined ? '' : (ownSet(w, project, MAKEUP_PSET)?.text('Makeups').trim() ?? '');
};

/// Damaged makeups are passed over, and of two with one name the first one holds.
export function readMakeups(w: ModelWriter): Makeup[] {
  const found = new Map<string, Makeup>();
  for (const each of listOf(parsed(makeupText(w)))) {
    try {
      const makeup = cleanMakeup(each);
      // Names are compared after cleaning, so two that differ only after their 80th character
      // count as one.
      if (!found.has(makeup.name)) found.set(makeup.name, makeup);
    } catch {
      continue;
    }
  }
  return [...found.values()];
}

/// A list that can't be read is never written over.
export function writeMakeups(w: ModelWriter, list: readonly Makeup[]): void {
  const project = projectOf(w) ?? refuse('elc.err.noproject');
  const stored = makeupText(w);
  if (stored && !Array.isArray(parsed(stored))) refuse('elc.err.damaged');
  w.upsertPset(project, MAKEUP_PSET, [['Makeups', 'IFCTEXT', list.length ? JSON.stringify(list) : ' ']]);
}

/// "3 × 2.5 mm² + N + PE 1.5 mm² Cu"
export function makeupShort({ sets, phase, neutral, earth }: Makeup, t: (key: string, values?: Record<string, unknown>) => string): string {
  const metric = (size: string) => /^[\d.]+$/.test(size);
  const shown = (size: string) => (metric(size) ? `${size} mm²` : /awg|kcmil/i.test(size) ? size : `${size} AWG`);
  const metal = ({ material }: Conductor) => (material === 'al' ? ' Al' : ' Cu');
  // With one metal throughout it is named once at the end; otherwise each conductor names its own,
  // as in "3 × 2.5 mm² Cu + N Cu + PE 1.5 mm² Al". An absent conductor doesn't count as different.
  const alike = [neutral, earth].every((each) => !each || each.material === phase.material);
  const own = (one: Conductor | null, word: string) => (one ? ` + ${word}${one.size === phase.size ? '' : ` ${shown(one.size)}`}${alike ? '' : metal(one)}` : '');
  const first = `${sets > 1 ? `${t('elc.mk.short.sets', { n: sets })} ` : ''}${phase.count} × ${shown(phase.size)}${alike ? '' : metal(phase)}`;
  return `${first}${own(neutral, 'N')}${own(earth, metric(phase.size) ? 'PE' : 'G')}${alike ? metal(phase) : ''}`;
}
