/// Building services: drawing pipes, ducts and trays, and what files hold of them.

import { dispose, type Dispose } from '../../base/dispose';
import type { Point } from '../../base/plane';
import type { HalvynContext, ModelEntry } from '../core/state';
import { servicesOf } from '../annotation/notes/plan-context';
import { modelSpace } from '../plan/plan-space';
import { apply, type Vec3 } from '../ifc/geometry/math';
import { lenMark, fmtLen, getDisplayUnits } from '../core/units';
import type { RunEnd } from '../view3d/measure/measure-ui';
import type { ServiceEnd } from './run-ends';
import { checkPanel } from '../core/check-panel';
import { loadsSection } from './calc/loads-ui';
import { connectorsHere } from './equipment/connectors-ui';
import { familyChoices, installEquipment } from './equipment/equipment-ui';
import { SLABS } from '../library/overhead';
import { undersideAt } from '../library/overhead-ui';
import { installRuns } from './runs/runs-ui';
import { installFloorHeating } from './floorheat/floorheat-ui';
import { installSolarRows } from './solar/rows-tool-ui';
import { installConnect } from './routing/connect-ui';
import './specs/specs-in-model';
import './equipment/move-equipment';
import './fixtures/move-fixtures';
import './floorheat/move-loops';
import { taggedServices } from './tagged';
import { modelFamilies } from './families/families-in-model';

/**
 * A model with at least one element of these classes gets the measuring between ends and the
 * display of runs; for others neither module is loaded.
 */
const CLASSES = ['IFCDISTRIBUTIONPORT', 'IFCPIPESEGMENT', 'IFCDUCTSEGMENT', 'IFCCABLECARRIERSEGMENT', 'IFCCABLESEGMENT', 'IFCFLOWSEGMENT'];

export function install(app: HalvynContext): Dispose {
  const { ST } = app;

  // Set before the import is awaited, so that a second model opened meanwhile doesn't extend the
  // model's interface twice.
  let others = false;
  const showOthers = async () => {
    if (others) return;
    others = true;
    const { runsOfOthers } = await import('./runs-of-others');
    ST.modelUi!.extend(runsOfOthers(kit, () => app.cur()?.model));
    // The scene is built again because the extension came after it was first drawn.
    kit().buildScene();
  };
  /// Measuring between open ends is offered while the model has any.
  const follow = async (entry: ModelEntry | null) => {
    // Cleared at once, so that the ends of the model before aren't offered while the module loads
    // or when the new model has none.
    ST.runEndSource = undefined;
    if (!entry || !CLASSES.some((name) => entry.ifc.api.file(entry.ifc.mid).ofType(name).length)) return;
    // Not awaited: measuring doesn't have to wait until the other runs are shown.
    void showOthers();
    const ends = await import('./run-ends');
    // Another model may have become active during the import. Its own call sets the source, and
    // this late one must not overwrite it.
    if (entry !== app.cur()) return;
    ST.runEndSource = {
      collectEnds: ends.collectEnds,
      // The space is looked up for each point rather than kept from when the model became active.
      toViewer: (point) => apply(modelSpace(ST.viewer, entry)!.toViewer, ...(point as Vec3)),
      compareEnds: (a, b) => ends.compareEnds(a as ServiceEnd, b as ServiceEnd),
      heightDifference: (a, b) => ends.heightDifference(a as ServiceEnd, b as ServiceEnd),
      nearestEnd: (all, cursor, project, px) => ends.nearestEnd(all as (RunEnd & { p?: Vec3 })[], cursor, project, px),
      sizeText: (end) => sizeText(end as ServiceEnd),
      systemLabel: (_, system) => system,
    };
  };
  // A function, not a value: the model's interface is looked up when something needs it, so it
  // need not be there yet while install runs.
  const kit = () => ST.modelUi!.kit;
  // Offers families with the equipment role as pairs of id and name, and an empty list while no
  // model is open.
  familyChoices.read = () => (app.cur() ? [...modelFamilies(kit().writer()).values()].filter(({ role }) => role === 'equipment').map(({ id, name }) => [id, name]) : []);
  const connectors = connectorsHere(kit);
  const around = {
    connectors,
    // Takes a point in the plan of the current storey, at floor height, and carries it over with
    // the storey's matrix before looking for the slab above. Without a matrix there is no answer.
    underside([x, y]: Point) {
      const matrix = kit().storeyMatrix(kit().S.level);
      return matrix && undersideAt(app, apply(matrix, x, y, 0), SLABS);
    },
  };
  // This list is shared with the annotations, so the entry has to be taken out again on dispose;
  // it is found by identity, which leaves the entries of others in place.
  servicesOf.push(taggedServices);
  return dispose(
    () => void servicesOf.splice(servicesOf.indexOf(taggedServices), 1),
    app.on('active', (entry) => void follow(entry)), installRuns(app, around), installEquipment(app), installConnect(app, kit, connectors), installFloorHeating(app), installSolarRows(app),
    app.commands.add({
      id: 'specs.open', label: 'mep.spec.title', tip: 'mep.spec.tip', icon: 'list-details',
      // The window's code is loaded when the command runs, as with the two commands below.
      run: () => import('./specs/specs-ui').then(({ openSpecs }) => openSpecs(app, kit)),
      // An empty text means that the command can be used; any other is the reason shown for why it
      // can't.
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'specs.open', group: 'services' }),
    app.commands.add({
      id: 'families.open', label: 'mep.oem.title', tip: 'mep.oem.tip', icon: 'packages',
      run: () => import('./families/families-ui').then(({ openFamilies }) => openFamilies(app, kit)),
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'families.open', group: 'services' }),
    app.commands.add({
      id: 'linesets.open', label: 'hvac.lines', tip: 'hvac.lines.tip', icon: 'snowflake',
      run: () => import('./cooling/line-sets-ui').then(({ openLineSets }) => openLineSets(kit)),
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
    }),
    app.ribbon.add({ id: 'linesets.open', group: 'services', more: true }),
    loadsSection(app, kit),
    checkPanel(app, {
      id: 'mepcalc', label: 'mepc.title', tip: 'mepc.tip', icon: 'calculator', side: 'right', with: 'panel', guest: true, group: 'services',
      // Loaded on demand, so that installing the services doesn't bring in the calculations.
      load: async () => (await import('./calc/calc-panel-ui')).createCalcPanel(app),
    }),
    checkPanel(app, {
      id: 'solar', label: 'pv.title', tip: 'pv.tip', icon: 'solar-panel', side: 'right', with: 'panel', guest: true, group: 'services',
      load: async () => (await import('./solar/solar-panel-ui')).createSolarPanel(app),
    }),
  );
}

/// "⌀ 110 mm", "400 × 200 mm", or nothing.
function sizeText({ shape, w, h = w }: ServiceEnd): string {
  const units = getDisplayUnits();
  // The height falls back to the width, so a round end that has just one size passes. A size of 0
  // or none gives an empty text.
  if (!w || !h) return '';
  // A width of 400 without a height reads "400 × 400 mm": the unit stands once, after the second
  // number.
  return shape === 'round' ? `⌀ ${lenMark(w, units)}` : `${fmtLen(w, units)} × ${lenMark(h, units)}`;
}
