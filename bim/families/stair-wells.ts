/// Floors open over stairs of families as over others. What is stepped on are their boxes and whatever repeats: flights
/// and strings are single solids, and railings are metal.

import { turned, type Point } from '../../base/plane';
import { evaluateFamily, planBounds, solidZ, type Evaluation, type FamilyRecipe } from '../../engines/family';
import { t } from '../../shell/texts/i18n';
import { headroomKinds, syncCut } from '../floors/headroom';
import { readLevels, topLevelChoices } from '../model/levels';
import { STAIR_LIMITS } from '../stairs/stair-layout';
import { readFamilyElements } from './family-elements';
import { evalCtx, familyFor } from './family-store';

const SET = 'Orvane_FamilyStairCut';
const PASSED = 600; // mm above a floor's underside: steps higher up leave it whole
const RISER = 300; // mm at most from the last step to the floor

interface Step {
  poly: Point[];
  z: number;
}

/**
 * Repeated solids come out of the evaluation with '#' and a number after their id, which is cut
 * off to find the drawn one. A hidden solid, or one without bounds in plan, gives no step.
 */
export function stepsOf(family: FamilyRecipe, ev: Pick<Evaluation, 'solids'>): Step[] {
  const steps = new Set(family.solids.flatMap(({ id, op, array, style }) => ((array || op === 'box') && style !== 'metal' ? id : [])));
  return [...ev.solids.values()].flatMap((solid): Step[] => {
    const bounds = solid.visible && steps.has(solid.id.replace(/#\d+$/, '')) ? planBounds(solid) : null;
    if (!bounds) return [];
    const [x0, y0, x1, y1] = bounds;
    return [{ poly: [[x0, y0], [x1, y0], [x1, y1], [x0, y1]], z: solidZ(solid)[1] }];
  });
}

// Added when the module loads, so it has to be imported for these stairs to open floors.
headroomKinds.push({
  set: SET,
  prop: 'Stair',
  sync(w, floors, known) {
    const stairs = readFamilyElements(w).filter(({ category }) => category === 'stair');
    const levels = stairs.length ? readLevels(w) : [];
    // A stair whose storey or family is not found is left out, both of the cuts and of the guids
    // returned.
    return stairs.flatMap(({ guid, storey, family: key, values, instance, x, y, z, rot }) => {
      const base = levels.find(({ id }) => id === storey);
      const family = familyFor(w, key);
      if (!base || !family) return [];
      const steps = stepsOf(family, evaluateFamily(family, { ...values, ...instance }, evalCtx(w)));
      // Highest floor the stair can serve: at elevation 0 with its last step at 2625 this is 2925,
      // so a floor at 2800 counts.
      const reach = base.elevation + z + steps.reduce((most, step) => Math.max(most, step.z), 0) + RISER;
      // Turn first, then move: the other order would swing the stair around the model's origin.
      const at = (p: Point): Point => {
        const [u, v] = turned(p, (rot * Math.PI) / 180);
        return [x + u, y + v];
      };
      syncCut(w, {
        owner: guid, set: SET, prop: 'Stair', name: t('fam.stair.well'), storey: base.id, levels, headroom: STAIR_LIMITS.headroom, floors,
        targets: topLevelChoices(levels, base.id).filter(({ elevation }) => elevation <= reach),
        // Only steps within a band of heights open the floor, its lower limit excluded and its
        // upper one included. Outlines stay in the family's own axes until they are placed here.
        surface: (above) => steps.flatMap((step) => (step.z + z > above && step.z + z <= above + STAIR_LIMITS.headroom + PASSED ? [step.poly.map(at)] : [])),
        known: known.filter(({ set }) => set === SET),
      });
      return [guid];
    });
  },
});
