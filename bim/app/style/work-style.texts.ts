/*
 * Gives the words of the working style form, which looks most of them up by keys put together at
 * run time from the names of presets, views and switches.
 */
import { texts } from '../../../base/texts';

/**
 * A new preset needs an entry under style.preset. and one under ws9.hint., and a new switch needs
 * one under style.
 */
export default texts({
  'style.title': 'Working style',
  'style.preset.draw': 'Drawing',
  'style.preset.exact': 'Setting out',
  'style.preset.review': 'Looking through',
  'style.preset.custom': 'My own',
  'ws9.hint.draw': 'Plan and 3D side by side, with all drawing aids at hand.',
  'ws9.hint.exact': 'Lines stay level and upright, and every wall shows its length.',
  'ws9.hint.review': 'Models open in 3D. The plan is one click away.',
  'ws9.hint.custom': 'These are your own choices.',
  'style.views': 'A model opens with',
  'style.views.split': 'Plan and 3D',
  'style.views.plan': 'Plan alone',
  'style.views.3d': '3D alone',
  'style.snap': 'Catch ends, middles and lines',
  'style.straight': 'Draw level and upright',
  'style.track': 'Follow lines from points',
  'style.lengths': 'Show the length of every wall',
  'style.grid': 'Show the background grid',
});
