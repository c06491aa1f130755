/// What the solvers say, in English. Keys begin with "wjnet.".

import { wording, type Text } from './shared/wording';

/**
 * The names in braces must match what the solvers pass to `msg`; one without a value stays in the
 * text, braces and all. `{amount}` brings its own unit, while `{peak}` and `{rating}` are bare
 * numbers in kA.
 */
export const MESSAGES: Readonly<Record<string, Text>> = {
  'wjnet.nobus': 'There is no bus "{id}".',
  'wjnet.noslack': 'One bus has to hold the voltage for the others.',
  'wjnet.noconverge': 'The load flow did not converge in {n} steps.',
  'wjnet.singular': 'Bus "{id}" has no way to a source.',
  'wjnet.zero': 'The system has no zero-sequence data, so faults to earth can’t be worked out.',
  'wjnet.type': 'There is no fault of the kind "{type}".',
  'wjnet.nomachine': 'The study needs a machine with an inertia.',
  'wjnet.sc.dutybreak': 'Bus {id}: the fault current of {amount} ({type}) is above the {rating} kA that its gear can break.',
  'wjnet.sc.dutypeak': 'Bus {id}: the peak current of {peak} kA is above the {rating} kA that its gear stands.',
};

/**
 * Both share one translator, so setting it changes the words of later messages.
 */
export const { msg, setTranslator } = wording(MESSAGES);
