/// Grid lines with their bubbles, and the beams overhead, in the plan. Grid lines and their crossings catch the
/// pointer.

import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { dimFmt } from '../walls/dimension-text';
import type { OwnKind } from '../plan/tools/owned-ui';
import { beamArcShape, BEAM_PSET, removeBeams, straightPoly } from './beams';
import { removeColumns } from './column-ops';
import { COLUMN_PSET } from './columns';
import { FOOTING_PSET, PILE_PSET, removeFootings, removePiles } from './footings';
import { gridDims, gridSnap } from '../model/grid-lines';
import { isOwnAxis, removeGridAxes } from '../model/grids';
import { sectionSize } from './sections';
import { ownGridOf, type Structure } from './structure-here-ui';

/**
 * Of these kinds, only the grid line has no property set. Its entry brings isOwnAxis as a test
 * instead, and reads its name from AxisTag, empty where the tag is missing.
 */
export const structureKinds: OwnKind[] = [
  { kind: 'column', className: 'IFCCOLUMN', pset: COLUMN_PSET, label: 'model.col', remove: removeColumns },
  { kind: 'beam', className: 'IFCBEAM', pset: BEAM_PSET, label: 'model.beam', remove: removeBeams },
  { kind: 'footing', className: 'IFCFOOTING', pset: FOOTING_PSET, label: 'model.footing', remove: removeFootings },
  { kind: 'pile', className: 'IFCPILE', pset: PILE_PSET, label: 'model.pile', remove: removePiles },
  { kind: 'grid', className: 'IFCGRIDAXIS', pset: null, label: 'model.grid', mine: isOwnAxis, remove: removeGridAxes, nameOf: (w, id) => w.read.str(w.read.a(id, 'AxisTag')) ?? '' },
];

export function structurePicture(kit: () => DrawKit, structure: Structure): DrawExtension {
  return {
    tools: [],
    scene(scene) {
      const { kb, S, units } = kit();
      const { grids, beams } = structure();
      for (const { axes, bubbles } of grids) for (const { id, tag, a, b } of axes) scene.grids.push({ key: kb + id, tag, a, b, bubbles });
      const own = ownGridOf(structure());
      // Dimensions between the axes appear in plans only, and only while the own grid has them
      // switched on. Their keys count up from grid:0 by position and name no element.
      if (own?.dims && S.kind === 'plan') scene.dims.push(...gridDims(own.axes, (mm) => dimFmt(mm, {}, units)).map((dim, i) => ({ ...dim, key: `grid:${i}` })));
      // The writer is fetched only when there are beams, which is why w! holds in the loop: an
      // empty list never reaches it.
      const w = beams.length ? kit().writer() : null;
      for (const beam of beams) {
        const { width, depth } = sectionSize(w!, beam);
        // With its top at 3000 and a depth of 500 the underside is at 2500, so a cut at 1200 gets
        // the dashed outline and a cut at 2500 or higher doesn't.
        if (beam.top - depth <= scene.cutZ) continue; // its own body is drawn
        const poly = beam.bulge ? beamArcShape(beam.a, beam.b, beam.bulge, width).poly : straightPoly(beam.a, beam.b, width);
        // Each corner is joined to the next, and the modulo joins the last to the first: four
        // corners give four edges.
        const edges = poly.map((p, i) => [...p, ...poly[(i + 1) % poly.length]]);
        scene.symbols.push({ key: kb + beam.id, dashed: edges, pickLines: edges, poly });
      }
    },
    snapCtx(context) {
      const { lines, points } = gridSnap(structure().grids.flatMap(({ axes }) => axes));
      context.lines.push(...lines.map((line) => ({ ...line, grid: true })));
      context.points.push(...points);
    },
  };
}
