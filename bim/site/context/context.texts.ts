/*
 * Supplies the wording about site context files and the neighbours taken from them, under keys
 * that start with "ctx.". Names in braces are places for values, and "ctx.done" has separate
 * wordings for no building, one and several.
 */
import { texts } from '../../../base/texts';

export default texts({
  'ctx.title': 'Neighbours',
  'ctx.tip': 'Neighbouring buildings and the plot, from a site context file.',
  'ctx.file': 'Site context',
  'ctx.buildings': 'Buildings',
  'ctx.assumed': '{height} assumed',
  'ctx.guessed': 'about {height}, by its levels',
  'ctx.plot': 'Plot boundary',
  'ctx.plot.none': 'Leave as it is',
  'ctx.add': 'Add to the model',
  'ctx.done': { '=0': 'The plot boundary is drawn.', one: 'One neighbouring building stands in the model.', other: '{n} neighbouring buildings stand in the model.' },
  'ctx.err.size': '{name} is too large.',
  'ctx.err.format': '{name} is no site context file.',
  'ctx.err.newer': '{name} comes from a newer version.',
  'ctx.err.empty': '{name} holds neither buildings nor parcels.',
});
