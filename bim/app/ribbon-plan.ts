/// The ribbon's tabs and groups. Features put their commands into a group with `app.ribbon.add`; those that a
/// group's `order` names stand first and in that order, with a star for a big button. Groups without a command
/// don't show.

import type { RibbonPlan } from '../../shell/workspace/ribbon-content';

/**
 * Lays out the ribbon as plain data: tabs hold groups, and a group holds an empty `tools` list
 * and, where the sequence matters, an `order` of command ids. Nothing here runs or checks the ids,
 * so one that is renamed elsewhere has to be renamed here as well to keep its place. This group
 * stands apart because the build and modify tabs both refer to it. They share one object, not two
 * copies, so a change to its order or its tools shows in both. The two spread lists only break up
 * a long line: they make one sequence, in which 'modify.split' comes ninth, right after
 * 'modify.corner'.
 */
const modify = {
  id: 'modify',
  label: 'ribbon.modify',
  tools: [],
  order: [
    ...['modify.move*', 'modify.copy*', 'modify.rotate', 'modify.mirror', 'modify.array', 'modify.offset', 'modify.trim', 'modify.corner'],
    ...['modify.split', 'wall.align', 'edit.delete', 'modify.align', 'modify.distribute', 'wall.stretch'],
  ],
};

/**
 * Group ids aren't unique across tabs: 'structure' names a group in the build tab and another,
 * with a different label and order, in the structure tab, so a group is told apart by its tab as
 * well. A command may also be named in several groups, and its star counts for that group alone:
 * 'drafting.view' is big under drafting and small under views, and 'model.compare' is big under
 * check and small under models. Moving or resizing a button in one group therefore leaves its
 * other places as they are. Of all the tabs, only build carries `first`.
 */
export const ribbonPlan: RibbonPlan[] = [
  {
    id: 'file',
    label: 'ribbon.tab.file',
    groups: [
      { id: 'file', label: 'ribbon.file', tools: [] },
      { id: 'import', label: 'ribbon.import', tools: [], order: ['underlay.picture*', 'cloud.open*', 'cloud.register', 'file.fixups'] },
      { id: 'export', label: 'ribbon.export', tools: [] },
      { id: 'project', label: 'ribbon.project', tools: [] },
    ],
  },
  {
    id: 'build',
    label: 'ribbon.tab.build',
    first: true,
    groups: [
      { id: 'walls', label: 'ribbon.walls', tools: [], order: ['wall.draw*', 'door.place*', 'window.place*', 'wall.opening', 'wall.curtain', 'wall.types', 'wall.arc', 'wall.shape', 'roof.window'] },
      { id: 'building', label: 'ribbon.building', tools: [], order: ['floor.place*', 'roof.place*', 'stair.draw', 'ceiling.place', 'floor.opening', 'floor.draw', 'floor.shaft', 'ramp.draw'] },
      { id: 'rooms', label: 'ribbon.rooms', tools: [] },
      { id: 'structure', label: 'ribbon.structure', tools: [] },
      { id: 'place', label: 'ribbon.place', tools: [] },
      { id: 'levels', label: 'ribbon.levels', tools: [] },
      modify,
    ],
  },
  {
    id: 'modify',
    label: 'ribbon.tab.modify',
    groups: [
      { id: 'clipboard', label: 'ribbon.clipboard', tools: [] },
      modify,
      { id: 'edit', label: 'ribbon.edit', tools: [], order: ['edit.match-props*', 'edit.create-similar', 'edit.set-material', 'edit.move-level'] },
      { id: 'groups', label: 'ribbon.groups', tools: [] },
      { id: 'select', label: 'ribbon.select', tools: [] },
      { id: 'show', label: 'ribbon.show', tools: [] },
    ],
  },
  {
    id: 'site',
    label: 'ribbon.tab.site',
    groups: [
      { id: 'ground', label: 'ribbon.ground', tools: [], order: ['terrain.make*', 'terrain.pad*', 'terrain.brush*', 'terrain.paving', 'terrain.region'] },
      { id: 'planting', label: 'ribbon.planting', tools: [] },
      { id: 'plot', label: 'ribbon.plot', tools: [] },
      { id: 'site', label: 'ribbon.site', tools: [], order: ['site.position*', 'view.maps', 'view.coords', 'view.north'] },
    ],
  },
  {
    id: 'structure',
    label: 'ribbon.structure',
    groups: [
      {
        id: 'structure',
        label: 'ribbon.members',
        tools: [],
        order: ['column.place*', 'beam.draw*', 'footing.place*', 'foundation.place', 'column.crossings', 'framing.place', 'structure.portal', 'panels.open'],
      },
      { id: 'analyse', label: 'ribbon.analyse', tools: [] },
    ],
  },
  {
    id: 'services',
    label: 'ribbon.services',
    groups: [
      { id: 'services', label: 'ribbon.runs', tools: [], order: ['pipe.draw*', 'duct.draw*', 'equipment.place*', 'valve.place', 'equipment.connect', 'floorheat.draw', 'check.systems', 'check.mepcalc', 'check.solar', 'specs.open', 'families.open'] },
      { id: 'electrical', label: 'ribbon.electrical', tools: [], order: ['electrical.socket*', 'electrical.switch*', 'electrical.light*', 'electrical.board*', 'electrical.link', 'check.circuits'] },
    ],
  },
  {
    id: 'annotate',
    label: 'ribbon.tab.annotate',
    groups: [
      { id: 'dimensions', label: 'ribbon.dimensions', tools: [], order: ['note.dimension*', 'note.chain*', 'wall.dimension.outside', 'note.angle', 'note.level', 'wall.dimension'] },
      { id: 'notes', label: 'ribbon.notes', tools: [], order: ['note.text*', 'note.tag*', 'room.tag*', 'note.tag-all'] },
      {
        id: 'drafting',
        label: 'ribbon.drafting',
        tools: [],
        order: [
          ...['drafting.view*', 'drafting.line*', 'drafting.polyline', 'drafting.rectangle', 'drafting.circle', 'drafting.arc', 'drafting.hatch', 'drafting.mask'],
          ...['drafting.guide', 'plane.modelline', 'plane.modeltext'],
        ],
      },
    ],
  },
  {
    id: 'views',
    label: 'ribbon.tab.views',
    groups: [
      {
        id: 'views',
        label: 'ribbon.views',
        tools: [],
        order: ['section.place*', 'elevation.place*', 'view.callout', 'drafting.view', 'view.crop', 'view.fit', 'plan.fit', 'view.four', 'plan.up', 'plan.down', 'view.parent'],
      },
      { id: 'section', label: 'ribbon.section', tools: [] },
      { id: 'walk', label: 'ribbon.walk', tools: [], order: ['view.walk*', 'view.headset', 'view.ar', 'views.save', 'views.tour', 'views.record'] },
      { id: 'look', label: 'ribbon.look', tools: [], order: ['look.edges*', 'look.shaded', 'look.wireframe', 'look.soft', 'look.clay', 'look.ink', 'view.sun', 'view.explode', 'model.colors'] },
    ],
  },
  {
    id: 'sheets',
    label: 'ribbon.sheets',
    groups: [
      { id: 'sheets', label: 'ribbon.sheets', tools: [] },
      { id: 'issue', label: 'ribbon.issue', tools: [] },
      { id: 'pens', label: 'ribbon.pens', tools: [] },
    ],
  },
  {
    id: 'model',
    label: 'ribbon.tab.model',
    groups: [
      { id: 'models', label: 'ribbon.models', tools: [], order: ['model.links*', 'model.compare', 'model.receipt'] },
      { id: 'data', label: 'ribbon.data', tools: [], order: ['model.colors*', 'project.materials*', 'query*', 'model.find', 'model.findtable', 'model.number', 'model.ownsets', 'sheet.save', 'sheet.open'] },
      { id: 'quantities', label: 'ribbon.quantities', tools: [] },
    ],
  },
  {
    id: 'check',
    label: 'ribbon.tab.check',
    groups: [
      { id: 'measure', label: 'ribbon.measure', tools: [], order: ['view.measure*', 'view.measure.area*'] },
      { id: 'check', label: 'ribbon.check', tools: [], order: ['model.compare*', 'model.roundtrip', 'model.solids'] },
      { id: 'coordinate', label: 'ribbon.coordinate', tools: [] },
    ],
  },
  { id: 'addons', label: 'ribbon.tab.addons', groups: [{ id: 'addons', label: 'ribbon.addons', tools: [] }] },
];
