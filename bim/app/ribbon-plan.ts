/// The ribbon's tabs and groups. Features put their commands into a group with `app.ribbon.add`; those that a
/// group's `order` names stand first and in that order, with a star for a big button. Groups without a command
/// don't show.

import type { RibbonPlan } from '../../shell/workspace/ribbon-content';

const modify = {
  id: 'modify',
  label: 'ribbon.modify',
  tools: [],
  order: [
    ...['modify.move*', 'modify.copy*', 'modify.rotate', 'modify.mirror', 'modify.array', 'modify.align', 'modify.distribute', 'modify.scale'],
    ...['modify.offset', 'modify.trim', 'modify.corner', 'modify.split', 'edit.delete'],
  ],
};

export const ribbonPlan: RibbonPlan[] = [
  {
    id: 'file',
    label: 'ribbon.tab.file',
    groups: [
      { id: 'file', label: 'ribbon.file', tools: [] },
      { id: 'import', label: 'ribbon.import', tools: [] },
      { id: 'export', label: 'ribbon.export', tools: [] },
      { id: 'project', label: 'ribbon.project', tools: [] },
    ],
  },
  {
    id: 'build',
    label: 'ribbon.tab.build',
    first: true,
    groups: [
      { id: 'walls', label: 'ribbon.walls', tools: [], order: ['wall.draw*', 'door.place*', 'window.place*'] },
      { id: 'building', label: 'ribbon.building', tools: [] },
      { id: 'rooms', label: 'ribbon.rooms', tools: [] },
      { id: 'structure', label: 'ribbon.structure', tools: [] },
      { id: 'place', label: 'ribbon.place', tools: [] },
      { id: 'levels', label: 'ribbon.levels', tools: [] },
      modify,
      { id: 'underlay', label: 'ribbon.underlay', tools: [] },
    ],
  },
  {
    id: 'modify',
    label: 'ribbon.tab.modify',
    groups: [
      { id: 'clipboard', label: 'ribbon.clipboard', tools: [] },
      modify,
      { id: 'edit', label: 'ribbon.edit', tools: [] },
      { id: 'groups', label: 'ribbon.groups', tools: [] },
      { id: 'select', label: 'ribbon.select', tools: [] },
      { id: 'show', label: 'ribbon.show', tools: [] },
    ],
  },
  {
    id: 'annotate',
    label: 'ribbon.tab.annotate',
    groups: [
      { id: 'dimensions', label: 'ribbon.dimensions', tools: [] },
      { id: 'notes', label: 'ribbon.notes', tools: [] },
      { id: 'drafting', label: 'ribbon.drafting', tools: [], order: ['drafting.view*', 'drafting.line*', 'drafting.polyline', 'drafting.rectangle', 'drafting.circle', 'drafting.arc', 'drafting.hatch', 'drafting.mask'] },
    ],
  },
  {
    id: 'views',
    label: 'ribbon.tab.views',
    groups: [
      { id: 'views', label: 'ribbon.views', tools: [] },
      { id: 'section', label: 'ribbon.section', tools: [] },
      { id: 'walk', label: 'ribbon.walk', tools: [] },
      // last, because the last groups are the first to fold
      { id: 'look', label: 'ribbon.look', tools: [] },
      { id: 'sheets', label: 'ribbon.sheets', tools: [] },
    ],
  },
  {
    id: 'model',
    label: 'ribbon.tab.model',
    groups: [
      { id: 'models', label: 'ribbon.models', tools: [], order: ['model.links*'] },
      { id: 'data', label: 'ribbon.data', tools: [] },
      { id: 'quantities', label: 'ribbon.quantities', tools: [] },
      { id: 'materials', label: 'ribbon.materials', tools: [] },
      { id: 'site', label: 'ribbon.site', tools: [] },
    ],
  },
  {
    id: 'check',
    label: 'ribbon.tab.check',
    groups: [
      { id: 'measure', label: 'ribbon.measure', tools: [] },
      { id: 'check', label: 'ribbon.check', tools: [] },
      { id: 'coordinate', label: 'ribbon.coordinate', tools: [] },
      { id: 'analyse', label: 'ribbon.analyse', tools: [] },
    ],
  },
  { id: 'addons', label: 'ribbon.tab.addons', groups: [{ id: 'addons', label: 'ribbon.addons', tools: [] }] },
];
