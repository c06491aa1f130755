/// The rules by which ramps for people are laid out: how steep, how high without a landing, how wide. The set
/// called "own" belongs to the project, whose people may change it.

import type { ModelWriter } from '../../write/writer';
import { fieldRows, length, ownSet, readFields, real } from '../../write/own-sets';

export interface RampRules {
  slope: number; // steepest gradient, run per rise
  flightRise: number; // mm that one flight may rise
  landing: number; // mm long
  width: number; // mm, least clear width
  handrailRise: number; // mm from which handrails are needed
  handrailLength: number; // mm; 0 for any
  edge: number; // mm that the edges stand above the surface
}

export interface RuleSet {
  id: 'us' | 'intl' | 'own';
  nameKey: string;
  sourceKey: string;
  values: RampRules;
  own?: true;
}

const INCH = 25.4; // mm
const US: RampRules = { slope: 12, flightRise: 30 * INCH, landing: 60 * INCH, width: 36 * INCH, handrailRise: 6 * INCH, handrailLength: 0, edge: 2 * INCH };
const set = (id: RuleSet['id'], values: RampRules): RuleSet => ({ id, nameKey: `model.ramp.rules.${id}`, sourceKey: `model.ramp.rules.source.${id}`, values });

export const RULE_SETS: readonly RuleSet[] = [
  set('us', US),
  set('intl', { slope: 12, flightRise: 500, landing: 1200, width: 1000, handrailRise: 150, handrailLength: 0, edge: 100 }),
  { ...set('own', US), own: true },
];

const PSET = 'Orvane_RampRules'; // on the project
const FIELDS = {
  slope: real('Slope'),
  flightRise: length('FlightRise', 0),
  landing: length('Landing', 0),
  width: length('Width', 0),
  handrailRise: length('HandrailRise', 0),
  handrailLength: length('HandrailLength', 0),
  edge: length('Edge', 0),
};

export function rulesFor(w: ModelWriter, id: string): RampRules {
  const found = RULE_SETS.find((each) => each.id === id) ?? RULE_SETS[0];
  const stored = found.own ? ownSet(w, w.index.ofType('IFCPROJECT')[0] ?? 0, PSET) : null;
  if (!stored) return found.values;
  const values = readFields(stored, FIELDS);
  return { ...values, slope: values.slope > 0 ? values.slope : US.slope, flightRise: values.flightRise > 0 ? values.flightRise : US.flightRise };
}

export function writeOwnRules(w: ModelWriter, changes: Partial<RampRules>): void {
  const [project] = w.index.ofType('IFCPROJECT');
  w.upsertPset(project, PSET, fieldRows(w, FIELDS, { ...rulesFor(w, 'own'), ...changes }));
}
