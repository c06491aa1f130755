/// Walls go up to the undersides of floors and ceilings, and stand on their upper sides.

import { t } from '../../shell/texts/i18n';
import { triangulate } from '../ifc/geometry/faces/triangulate';
import { levelsFor, loopsFor, onLevel, seenOn, surfaceSources, type SurfaceFace } from '../walls/shapes/surfaces';
import { readCeilings } from './ceilings/ceilings';
import { hostsOf, type Host } from './hosts';
import { readLoopFloors } from './loop-floors';

/**
 * Adds a slot to the cache the surface sources share, so that the hosts are worked out once for a
 * cache and not again for each guid looked up.
 */
declare module '../walls/shapes/surfaces' {
  interface SurfaceCache {
    hosts?: Host[];
  }
}

surfaceSources.push({
  find(w, guid, cache) {
    const host = (cache.hosts ??= hostsOf(w, levelsFor(w, cache), loopsFor(w, cache))).find((each) => each.guid === guid && each.kind !== 'roof');
    if (!host) return null;
    // The outline comes first and the holes after it, in the same order as they go to triangulate,
    // because the indices it returns count through `corners`.
    const { poly, holes } = host.outline;
    const [low, high] = host.zRel;
    const corners = [poly, ...holes].flat();
    const triangles = triangulate(...([[...poly], holes.map((hole) => [...hole])] as const));
    // Three indices make one face. Floors and ceilings are level here, so `under` and `over` give
    // the same height at any point.
    const faces = Array.from({ length: triangles.length / 3 }, (_, i): SurfaceFace => ({
      poly: triangles.slice(3 * i, 3 * i + 3).map((corner) => corners[corner]),
      under: () => low,
      over: () => high,
    }));
    return { kind: host.kind === 'ceiling' ? 'ceiling' : 'floor', frame: host.storey, ...seenOn(faces), polys: [poly, ...holes], faces };
  },
  choices(w, levels) {
    // A storey that is null or not among the levels gives undefined, which onLevel has to accept.
    const on = (storey: number | null) => levels.find(({ id }) => id === storey);
    return [
      ...readLoopFloors(w).map(({ guid, kind, storey }) => ({ guid, kind: 'floor' as const, label: onLevel(t(kind === 'concrete' ? 'model.floor.concrete' : 'model.floor.wood'), on(storey)), top: true, base: true })),
      ...readCeilings(w).map(({ guid, storey }) => ({ guid, kind: 'ceiling' as const, label: onLevel(t('model.ceiling'), on(storey)), top: true, base: true })),
    ];
  },
});
