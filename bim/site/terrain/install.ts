/// The ground: its tools, its picture in the plan, what the properties panel says of it. Walls that follow the ground
/// follow this one where a model has it.

import { dispose, type Dispose } from '../../../base/dispose';
import { pointThrough } from '../../ifc/geometry/math';
import type { Point } from '../../../base/plane';
import type { HalvynContext } from '../../core/state';
import { SPEC_MOVERS, within } from '../../edit/transform/kinds';
import { ownedElements } from '../../plan/tools/owned-ui';
import { drawnSection } from '../../plan/tools/section-ui';
import { addTool } from '../../plan/tools/tool-command-ui';
import { terrain as wallGround } from '../../walls/shapes/ground';
import { siteGround } from '../../walls/shapes/site-ground';
import { changePlanting, moveTreesIn, PLANTING_PSET, readPlantings, readTrees, TREE_PSET } from '../planting/planting-model';
import { plantingTool, plantKinds, plantPicture, plantSection, plantsHere, treeTool } from '../planting/planting-ui';
import { brushTool } from './brush-ui';
import { exportLandXml } from './ground-file-ui';
import { groundGrips } from './ground-grips-ui';
import { groundHere, groundPicture } from './ground-here-ui';
import { groundKinds, groundSection } from './ground-section-ui';
import { GROUND_TOOLS, padTool, pavingTool, regionTool, terrainTool } from './ground-tools-ui';
import { readHardscape, xformHardscapeIn } from './hardscape';
import { HARD_PSET, PAD_PSET, REGION_PSET, TERRAIN_PSET } from './marked';
import { readRegions, reshapeRegionIn } from './regions';
import { groundLookup, readTerrain } from './terrain';

// Walls ask here for their ground. The terrain answers first, and the site's own ground steps in
// where groundLookup gives nothing.
wallGround.groundOf = (w, storey) => groundLookup(w, storey) ?? siteGround(w, storey);

// Tells the general transform tools how to move each kind of ground element. Terrain and pads stay
// put: their move does nothing, and stays names the text that says why. The others take their
// stored world points through the transform.
SPEC_MOVERS.push(
  { kind: 'laid', className: 'IFCGEOGRAPHICELEMENT', pset: TERRAIN_PSET, move: () => {}, stays: 'res.err.stays' },
  { kind: 'laid', className: 'IFCGEOGRAPHICELEMENT', pset: PAD_PSET, move: () => {}, stays: 'res.err.padstays' },
  {
    kind: 'planting',
    className: 'IFCGEOGRAPHICELEMENT',
    pset: PLANTING_PSET,
    move(w, ids, { world }) {
      // changePlanting is an operation of its own, so within runs it on the writer that the
      // surrounding move already uses.
      for (const { id, guid, rec } of readPlantings(w)) if (ids.has(id)) within(w, changePlanting(guid, { points: rec.points.map(pointThrough(world)) }));
    },
  },
  {
    kind: 'paving',
    className: 'IFCSLAB',
    pset: HARD_PSET,
    move(w, ids, { world }) {
      // Without a new guid the paving is moved in place and keeps its identity. Its slab is
      // rebuilt on the ground at its new place, and the move is refused if there is none.
      for (const { id, guid } of readHardscape(w)) if (ids.has(id)) xformHardscapeIn(w, guid, { pt: pointThrough(world) });
    },
  },
  {
    kind: 'region',
    className: 'IFCGEOGRAPHICELEMENT',
    pset: REGION_PSET,
    move(w, ids, { world }) {
      // The region's record is handed over whole, with the new outline beside it.
      for (const region of readRegions(w)) if (ids.has(region.id)) reshapeRegionIn(w, region, region.points.map(pointThrough(world)));
    },
  },
);

/**
 * Only declares groundAt to the compiler. The function itself is supplied through members in
 * installTerrain, so the two must be kept in step.
 */
declare module '../../plan/draw/kit' {
  interface DrawKit {
    /// The finished ground's height above the storey shown, or null beside it.
    groundAt(p: Point): number | null;
  }
}

// Trees go to moveTreesIn in one call, unlike the kinds above, which are moved one by one.
SPEC_MOVERS.push({
  kind: 'tree',
  className: 'IFCGEOGRAPHICELEMENT',
  pset: TREE_PSET,
  move: (w, ids, { world }) => moveTreesIn(w, readTrees(w).filter(({ id }) => ids.has(id)), pointThrough(world)),
});

/**
 * Connects the ground to the plan, the properties panel, the commands and the ribbon. Returns what
 * takes the sections, tools and ribbon entries away again, or undefined when there is no model
 * view to install into.
 */
export function installTerrain(app: HalvynContext): Dispose | undefined {
  const ui = app.ST.modelUi;
  if (!ui) return undefined;
  // Asked anew at each use, so that the tools see the present kit and not the one from
  // installation.
  const kit = () => ui.kit;
  // The shared reading of the ground: pictures, grips, the brush and the panel all draw on this
  // one. It must exist before the plants, which are built on it.
  const ground = groundHere(kit);
  const group = 'ground';
  // True while one of the ground or planting tools is active; both pictures are given this test.
  const working = () => GROUND_TOOLS.includes(kit().S.tool);
  ui.extend(groundPicture(kit, ground, working));
  const plants = plantsHere(kit, ground);
  ui.extend(plantPicture(kit, plants, working));
  ui.extend(groundGrips(kit, ground, plants));
  ui.extend(ownedElements(kit, plantKinds));
  // Adds deletion of ground elements and the groundAt lookup in one extension. A missing level is
  // turned into null for groundLookup, and a point beside the ground, or a model without terrain,
  // gives null.
  ui.extend({ ...ownedElements(kit, groundKinds), members: { groundAt: (p: Point) => groundLookup(kit().writer(), kit().S.level || null)?.(p) ?? null } });
  // Gives the reason why a command cannot run. The open model is checked first, because the
  // terrain can only be read from a writer.
  const whyGround = () => (!app.cur() ? app.t('app.why.nomodel') : readTerrain(kit().writer()) ? '' : app.t('res.err.noterrain'));
  // told before the drawing, not after it
  const whySchema = () => (kit().writer().v4 ? '' : app.t('res.err.schema'));
  // The schema's reason goes before the missing terrain: making a terrain needs the right schema
  // too, so it is the first obstacle to clear.
  const whyBare = () => whySchema() || whyGround();
  // The terrain tool asks for the schema only, since it is what creates the ground. Pads, brush,
  // paving and regions need a terrain to work on as well. The LandXML export needs the terrain but
  // not the schema, as it writes nothing into the model.
  return dispose(
    drawnSection(app, kit, 'ground', (ids) => groundSection(kit(), ground(), ids)),
    drawnSection(app, kit, 'plants', (ids) => plantSection(kit(), plants(), ids)),
    addTool(app, kit, treeTool(kit), { tool: 'tree', id: 'plant.tree', label: 'trp.name', tip: 'trp.tip', icon: 'tree', group: 'planting', big: true, why: whySchema }),
    addTool(app, kit, plantingTool(kit), { tool: 'planting', id: 'plant.area', label: 'planting.name', tip: 'planting.tip', icon: 'trees', group: 'planting', big: true, why: whySchema }),
    addTool(app, kit, terrainTool(app, kit), { tool: 'terrain', id: 'terrain.make', label: 'res.terrain', tip: 'res.terrain.tip', icon: 'mountain', group, big: true, why: whySchema }),
    addTool(app, kit, padTool(kit), { tool: 'pad', id: 'terrain.pad', label: 'res.pad', tip: 'res.pad.tip', icon: 'square-rounded', group, big: true, why: whyBare }),
    addTool(app, kit, brushTool(app, kit, ground), { tool: 'brush', id: 'terrain.brush', label: 'res.brush', tip: 'res.brush.tip', icon: 'shovel', group, big: true, why: whyBare }),
    addTool(app, kit, pavingTool(kit), { tool: 'paving', id: 'terrain.paving', label: 'res.paving', tip: 'res.paving.tip', icon: 'grid-pattern', group, why: whyBare }),
    addTool(app, kit, regionTool(kit), { tool: 'region', id: 'terrain.region', label: 'res.region', tip: 'res.region.tip', icon: 'polygon', group, why: whyBare }),
    app.commands.add({ id: 'terrain.landxml', label: 'res.tr.xml', tip: 'res.tr.xml.tip', icon: 'file-export', why: whyGround, run: () => exportLandXml(app, kit()) }),
    app.ribbon.add({ id: 'terrain.landxml', group }),
  );
}
