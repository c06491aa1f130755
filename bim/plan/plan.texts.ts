/*
 * Gathers the wording of the plan's canvas, its drawing aids, typed values and schedules in one
 * flat record, and exports what `texts` makes of it.
 */
import { texts } from '../../base/texts';

/**
 * Some keys start with `model.` instead of `plan.`, so a search for the plan's prefix alone misses
 * them. `{n}` in the total is a plain part of the string; no number is put in here.
 */
export default texts({
  'plan.canvas': 'Plan',
  'model.err.nolevels': 'This model has no storeys, so there is no plan of it.',

  'plan.aid.snap': 'Snap',
  'plan.aid.snap.tip': 'Catch ends, middles and lines',
  'plan.aid.straight': 'Straight',
  'plan.aid.straight.tip': 'Draw level and upright. Shift turns it round',
  'plan.aid.track': 'Track',
  'plan.aid.track.tip': 'Rest on a point to follow lines from it',
  'plan.aid.grid': 'Grid',
  'plan.aid.grid.tip': 'Show the background grid',

  'plan.typed.length': 'Length',
  'plan.typed.angle': 'Angle',

  'plan.sched.rooms': 'Rooms',
  'plan.sched.doors': 'Doors',
  'plan.sched.windows': 'Windows',
  'plan.sched.number': 'Number',
  'plan.sched.name': 'Name',
  'plan.sched.level': 'Level',
  'plan.sched.area': 'Area',
  'plan.sched.perimeter': 'Perimeter',
  'plan.sched.type': 'Type',
  'plan.sched.width': 'Width',
  'plan.sched.height': 'Height',
  'plan.sched.marks': 'Marks',
  'plan.sched.count': 'Count',
  'plan.sched.total': 'Total {n}',
  'model.otrack.on': 'Tracking is on: rest on a point to follow lines from it.',
  'model.otrack.off': 'Tracking is off.',
});
