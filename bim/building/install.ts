/// The building as a whole: its elements in the plan and in the properties, levels, trims, massing and panels.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { outlineGrips } from '../floors/floor-grips-ui';
import { planeOutline } from '../roofs/roof-plane-tool-ui';
import { ownedElements } from '../plan/tools/owned-ui';
import { drawnSection } from '../plan/tools/section-ui';
import { addTool } from '../plan/tools/tool-command-ui';
import { installLevels } from './levels-ui';
import { massKinds, massesHere, massOutline, massPicture, massSection } from './massing/masses-here-ui';
import { installMassing, othersHidden } from './massing/massing-panel-ui';
import { installPanels } from './panels/panels-ui';
import { buildingInPlan } from './plan/building-in-plan';
import { planSections } from './plan/properties-ui';
import { buildingSchedules } from './schedules-ui';
import { tellSameHeights } from './same-height';
import { showTrims, trimsHidden } from './sweeps/trims-view';
import { sweepKinds, sweepPicture, sweepSection, sweepsHere, sweepTool } from './sweeps/sweep-tool-ui';
import './building.css';

/**
 * Must run after the plan editor has set `modelUi`, and throws otherwise. `sweeps` and `masses`
 * are each read through one shared function, so picture and section work on the same elements.
 */
export function install(app: HalvynContext): Dispose {
  const { modelUi } = app.ST;
  if (!modelUi) throw new Error('The building tools need the plan editor.');
  // Asked anew at each call, so nothing below holds on to the kit of install time.
  const kit = () => modelUi.kit;
  const extensions = () => modelUi.extensions;
  modelUi.extend(buildingInPlan(app, modelUi));
  const sweeps = sweepsHere(kit);
  const masses = massesHere(kit);
  // Plan data is tested first, so no writer is asked for without it; the trims then count as
  // shown.
  const trimsOff = () => !!kit().S.data && trimsHidden(kit().writer(), kit().annoKey);
  modelUi.extend(sweepPicture(kit, sweeps, trimsOff));
  // The current mass is exempt: `othersHidden()` counts for the rest.
  modelUi.extend(massPicture(kit, masses, ({ current }) => !current && othersHidden()));
  // Masses get the first try; an id that is none of them goes on to the roof planes.
  modelUi.extend(outlineGrips(kit, (id) => massOutline(kit, masses, id) ?? planeOutline(kit(), id)));
  modelUi.extend(ownedElements(kit, [...sweepKinds, ...massKinds]));
  modelUi.extend(buildingSchedules(kit));
  // In the last entry, sweeps answer for a selection first, and masses when those give nothing.
  return dispose(
    app.properties.section({ id: 'plan', order: 10, content: planSections(app, kit, extensions) }),
    app.commands.add({
      id: 'edit.delete',
      label: 'plan.delete',
      icon: 'trash',
      keys: 'Delete',
      run: () => modelUi.edit('delete'),
      // An empty text lets the command run. When the plan has no selected keys but the viewer has
      // a selection, the reason is `fed.why.other`, so that the user is not told that nothing is
      // selected.
      why() {
        if (!app.cur()) return app.t('app.why.nomodel');
        if (kit().selectedKeys().length) return '';
        return app.t(app.ST.viewer.selection.size ? 'fed.why.other' : 'app.why.noselection');
      },
    }),
    app.ribbon.add({ id: 'edit.delete', group: 'modify' }),
    addTool(app, kit, sweepTool(app, kit), { tool: 'sweep', id: 'trim.draw', label: 'sweep.tools', icon: 'border-corner-ios', group: 'building', more: true }),
    app.commands.add({
      id: 'trim.show',
      label: 'sweep.showtrims',
      icon: 'border-corner-ios',
      // Passing `trimsOff()` makes this a switch: hidden trims give true and are shown, shown ones
      // give false and are hidden.
      run: () => void kit().commit(showTrims(kit().annoKey, trimsOff()), { label: app.t('sweep.showtrims'), verb: app.t('model.verb.changed') }),
      pressed: () => !trimsOff(),
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'trim.show', group: 'look', more: true }),
    installLevels(app, kit),
    tellSameHeights(app),
    installMassing(app, kit, masses),
    installPanels(app, kit),
    drawnSection(app, kit, 'building', (ids) => sweepSection(kit(), sweeps(), ids) ?? massSection(kit(), masses(), ids)),
  );
}
