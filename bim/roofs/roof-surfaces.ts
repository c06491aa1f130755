/// Walls go up to the undersides of roofs.

import { t } from '../../shell/texts/i18n';
import { levelsFor, loopsFor, onLevel, seenOn, surfaceSources, type SurfaceFace } from '../walls/shapes/surfaces';
import type { Height } from '../walls/shapes/cell-mesh';
import { faceHeight } from './roof-geometry';
import { placedRoof, readRoofs } from './roofs';

surfaceSources.push({
  find(w, guid, cache) {
    const roof = readRoofs(w).find((each) => each.guid === guid);
    const placed = roof && placedRoof(roof, levelsFor(w, cache), loopsFor(w, cache));
    // An unknown GUID and a roof without a placement both end here.
    if (!placed) return null;
    const { plan, plate, wallsLv } = placed;
    // Thickness counts square to the slope, heights count upright: 200 mm at a slope of 1 is about
    // 283 mm deep.
    const depth = roof.thickness * Math.hypot(1, plan.s);
    const faces = plan.pieces.map((face): SurfaceFace => {
      // Face heights start at the eave line, so `plate` is added to lift them.
      const over: Height = (p) => plate + faceHeight(plan, face, p);
      return { poly: face.poly, over, under: (p) => over(p) - depth };
    });
    return { kind: 'roof', frame: wallsLv.id, ...seenOn(faces), polys: plan.faces.map(({ poly }) => poly), faces };
  },
  // Offered as a top for walls, not as a base.
  choices: (w, levels) =>
    readRoofs(w).map(({ guid, walls }) => ({ guid, kind: 'roof', label: onLevel(t('model.roof'), levels.find((level) => level.guid === walls)), top: true, base: false })),
});
