/// What this engine says, in English. Keys begin with "wjrisk.".

import { wording, type Text } from './shared/wording';

/**
 * Most keys here are put together at run time, so a renamed or missing one passes the type check:
 * `methodOf('ft')` asks for "wjrisk.ft.m.name" and "wjrisk.ft.m.ref", and `rollUpRates` puts
 * "wjrisk.rates." before its short codes. Of the notes, `methodOf` tries just l1, l2 and l3 and
 * keeps those that are `in` this table, so a note l4 would stay unseen. The names in braces have
 * to match the fields handed to `msg`: the text for an unknown quality needs `line`, `quality` and
 * `class`, which is how `rollUpRates` passes them.
 */
export const MESSAGES: Readonly<Record<string, Text>> = {
  'wjrisk.file.m.name': 'Threat analysis and risk assessment',
  'wjrisk.file.m.ref': 'Risk value from the impact and the feasibility of each threat, by the matrix of the project',
  'wjrisk.file.m.l1': 'The starting scales are an example. The project sets its own before it relies on them.',
  'wjrisk.file.m.l2': 'Levels are judged by people; the matrix only combines them.',
  'wjrisk.file.m.l3': 'A risk value orders threats. It is not a probability.',

  'wjrisk.ft.node': 'The node at {path} is neither an event nor a gate.',
  'wjrisk.ft.eventmissing': 'There is no "{id}" in the list of events.',
  'wjrisk.ft.gateempty': 'The gate "{kind}" at {path} has no inputs.',
  'wjrisk.ft.koon': 'The gate at {path} needs a whole number from 1 to {max}, not {k}.',
  'wjrisk.ft.eventp': 'The probability of "{id}" lies between 0 and 1, not at {p}.',
  'wjrisk.ft.size': 'The events repeat in too many combinations for an exact result. Work out parts of the tree on their own.',
  'wjrisk.ft.cutsets': 'Only the {n} most probable cut sets are listed.',
  'wjrisk.ft.m.name': 'Fault tree analysis',
  'wjrisk.ft.m.ref': 'Exact probability of the top event from a binary decision diagram (IEC 61025)',
  'wjrisk.ft.m.l1': 'Different events are taken as independent of each other.',

  'wjrisk.rbd.r': 'The reliability of "{id}" lies between 0 and 1, not at {r}.',
  'wjrisk.rbd.koon': 'A block that needs some of its parts says how many: a whole number from 1 to their count.',
  'wjrisk.rbd.horizon': 'At {horizon} hours the reliability still is {r}, so the true mean time is longer.',
  'wjrisk.rbd.m.name': 'Reliability block diagram',
  'wjrisk.rbd.m.ref': 'Exact reliability from the diagram as a fault tree (IEC 61078); mean time to failure as its integral over time',
  'wjrisk.rbd.m.l1': 'Components fail independently and are not repaired.',

  'wjrisk.quality.m.name': 'Part quality factors',
  'wjrisk.quality.m.ref': 'After MIL-HDBK-217F, Notice 2',
  'wjrisk.quality.m.l1': 'The factors were entered from general knowledge of the handbook. Compare them with its text before a result is relied on.',

  'wjrisk.rates.empty': 'The table has no rows.',
  'wjrisk.rates.norate': 'The table has no column with a failure rate. It looks for "rate", "lambda", "failure rate", "fit" or "mtbf".',
  'wjrisk.rates.rate': 'Line {line}: "{value}" is no failure rate in {unit}.',
  'wjrisk.rates.quantity': 'Line {line}: "{value}" is no quantity.',
  'wjrisk.rates.quality': 'Line {line}: there is no quality "{quality}" for the class "{class}".',
  'wjrisk.rates.m.name': 'Failure rate roll-up',
  'wjrisk.rates.m.ref': 'Sum of quantity × failure rate × quality factor of every part',
  'wjrisk.rates.m.l1': 'Every part is taken as needed: the first that fails counts as a failure of the whole.',

  'wjrisk.weibull.few': 'A fit needs at least two failures at different times.',
  'wjrisk.weibull.time': 'Time {n} is {value}; it must be above 0.',
  'wjrisk.weibull.censored': 'There are {found} marks for censored units and {req} times.',
  'wjrisk.weibull.poorfit': 'The times fit a Weibull distribution badly (r² = {r2}).',
  'wjrisk.weibull.m.name': 'Weibull fit by median-rank regression',
  'wjrisk.weibull.m.ref': "Benard's median ranks with Johnson's adjustment for censored units; least squares of Y on X",
  'wjrisk.weibull.m.l1': 'With few failures the result is uncertain, whatever r² says.',
};

/**
 * Both functions are made from the one table above, so it has to be complete before this line
 * runs. Callers use `msg` at the moment they report something and store the outcome as the `text`
 * of a `Problem`; a translator set afterwards leaves the problems already made as they were.
 * `methodOf` goes another way and passes on bare keys instead of finished texts.
 */
export const { msg, setTranslator } = wording(MESSAGES);
