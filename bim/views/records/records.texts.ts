/*
 * Gives the wording that people see for refusals, headings and view names in this part of the
 * program, each under a fixed key. Code that refuses a step passes only the key, which becomes the
 * message of the error, and the sentence is looked up here when it is shown. A key is therefore a
 * contract: renaming one means changing each place that raises it and the tests that compare it,
 * while the wording can change freely.
 */
import { texts } from '../../../base/texts';

/**
 * Words in braces, such as {name}, are places to be filled in and must keep their spelling in any
 * new wording. Sentences that state a limit, such as 100 mm or 0 to 100, only repeat what is
 * checked elsewhere, so a changed limit has to be changed here as well.
 */
export default texts({
  'views.err.noproject': 'This file has no project, so nothing can be kept with it.',

  'model.err.vr.order': 'These settings do not fit together. The top lies above the cut, and the cut above the bottom.',
  'model.err.vr.crop': 'This is too small. Draw a rectangle of at least 100 mm each way.',
  'model.err.vr.turn': 'True north cannot be set: type an angle, in a model that has a shape.',
  'model.err.vr.template': 'This view template is not in the project any more.',
  'model.err.vr.tplname': 'Type a name for the template.',
  'model.err.co.gone': 'This callout is not in the project any more.',
  'model.err.co.name': 'Type a name.',
  'model.err.copy.gone': 'This view is not in the project any more.',
  'model.err.copy.linked': 'This view shows what its source shows. Give it settings of its own first.',
  'model.err.sh.gone': 'This sheet is not in the project any more.',

  'model.err.priority': 'Type a cut priority of 0 to 100.',

  'model.err.ns.name': 'Type a name for the notes.',
  'model.err.ns.many': 'The project has as many sets of notes as it can hold.',
  'model.err.ns.gone': 'These notes are not in the project any more.',
  'model.err.cs.name': 'Type a name for the calculation.',
  'model.err.cs.many': 'The project has as many calculations as it can hold.',
  'model.err.cs.gone': 'This calculation is not in the project any more.',

  'model.err.vf.name': 'Type a name for the folder.',
  'model.err.vf.gone': 'This folder is not in the project any more.',
  'model.err.vf.depth': 'Folders cannot be nested this way.',
  'model.err.vf.max': 'The project has as many folders as it can hold.',
  'model.err.vf.view': 'This cannot be put into a folder.',

  'model.err.vs.name': 'Type a name for the arrangement.',
  'model.err.vs.max': 'The project has as many arrangements as it can hold.',
  'model.err.vs.dup': 'There is an arrangement of this name already.',
  'model.err.vs.view': 'Only views and sheets can have these properties.',
  'model.err.vs.gone': 'This arrangement is not in the project any more.',

  'model.vs.ready.level': 'By level',
  'model.vs.ready.discipline': 'By discipline',
  'model.vs.ready.stage': 'By stage',
  'model.vs.ready.unplaced': 'Not on a sheet yet',
  'model.vs.none': 'Without',
  'model.vs.kind.plan': 'Plans',
  'model.vs.kind.rcp': 'Ceiling plans',
  'model.vs.kind.callout': 'Callouts',
  'model.vs.kind.copy': 'Copies',
  'model.vs.kind.drafting': 'Drafting views',
  'model.vs.kind.elevation': 'Elevations',
  'model.vs.kind.section': 'Sections',
  'model.vs.kind.sheet': 'Sheets',
  'model.vs.kind.schedule': 'Schedules',

  'res.err.sectionshort': 'A section line must be at least 100 mm long.',
  'res.err.elevationshort': 'Click at least 100 mm away, in the direction the elevation looks.',
  'res.sec.gone': 'Missing section',
  'res.sec.section': 'Section {name}',
  'res.sec.elevation': 'Elevation {name}',
});
