/*
 * Holds the wording of the OpenUSD export: button, dialog, kinds of file and messages. The parts
 * in braces are places for values, and 'usd.done' has two forms, chosen by number, so both need
 * the same places when a text is changed.
 */
import { texts } from '../../../base/texts';

export default texts({
  'usd.title': 'OpenUSD',
  'usd.tip': 'Saves the open models for 3D and rendering programs, with their structure and properties.',
  'usd.why.hidden': 'All open models are hidden.',
  'usd.dialog': 'Export as OpenUSD',
  'usd.format': 'Kind of file',
  'usd.usdz': 'Package',
  'usd.usdz.for': 'for phones, headsets and sending on',
  'usd.usdc': 'Binary',
  'usd.usdc.for': 'for rendering and 3D programs',
  'usd.usda': 'Text',
  'usd.usda.for': 'to read and compare',
  'usd.go': 'Export',
  'usd.done': { one: '{file} is saved, with {n} element.', other: '{file} is saved, with {n} elements.' },
  'usd.stopped': 'The export of {file} was stopped.',
  'usd.long': 'The scene is too large for a text file. Choose another kind.',
  'usd.large': 'The scene is too large for a package. Choose "Binary".',
});
