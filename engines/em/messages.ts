/// What this engine says, in English. Keys begin with "wjem.".

import { wording, type Text } from './shared/wording';

/**
 * The middle of a key names the area that reports it, such as `table` or `power`. Names in braces
 * are places for values, so a reworded text has to keep them. Tests compare some of these
 * sentences word for word.
 */
export const MESSAGES: Readonly<Record<string, Text>> = {
  'wjem.k.two_inductors': 'A coupling needs two different inductors of the circuit.',
  'wjem.k.range': 'A coupling factor lies between -1 and 1.',
  'wjem.digital.pulse_fit': 'The pulse does not fit into its period: check frequency, duty and edges.',
  'wjem.digital.coupling_range': 'The coupling of a transformer lies above 0 and below 1.',
  'wjem.spread.needs_tolerance': '"{rule}" needs a tolerance after the name, such as 5%.',
  'wjem.power.bad_value': '{name} needs a value above 0, not {value}.',
  'wjem.power.no_ground': 'No part touches ground.',
  'wjem.power.no_ground_fix': 'Connect one node to 0.',
  'wjem.power.bad_gate': 'The gate signal of {name} needs a period above 0.',
  'wjem.table.not_row': '"{text}" is not a row: it begins with a temperature and a colon.',
  'wjem.table.no_points': 'The row at {at} °C has no points.',
  'wjem.table.other_points': 'The row at {at} °C has other currents than the first row.',
  'wjem.table.empty': 'The table is empty.',
};

/**
 * Both come from a single call and belong to this catalogue; solve2d, for one, gets the text of
 * its problem through msg.
 */
export const { msg, setTranslator } = wording(MESSAGES);
