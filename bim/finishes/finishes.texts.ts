/*
 * Gives the words of the countertop tool by key: its label and tip, which install passes to
 * addTool, its hints, and the reasons for refusing a top.
 */
import { texts } from '../../base/texts';

export default texts({
  'res.counter': 'Countertop',
  'res.counter.tip': 'Lays one top over a run of kitchen cabinets. It follows them.',
  'res.counter.hint': 'Click a run of cabinets. [Esc] ends.',
  'res.counter.none': 'This level has no cabinets yet. They are in the library, under Kitchen.',
  'res.counter.nohere': 'No cabinets here',
  'res.counter.overhang': 'Overhang',
  'res.err.nocabinet': 'There are no cabinets here that a top could lie on.',
  'res.err.countertop': 'These cabinets have a top already.',
});
